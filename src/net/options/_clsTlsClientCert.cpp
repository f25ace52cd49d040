// The client certificate. Until there are certificate chains none can be set, so there is never one to hold.
#include "net/options/_clsTls.h"

void _clsTls::setClientCertChain(SharedCertChain* chain) { m_clientCertChain = chain; }

static bool refuse(_clsTls& object, const char* method) {
    CritSecExitor lock(&object);
    LogContextExitor context(object, method);
    object.mlog().LogError("Client certificates are not available yet.");
    object.logSuccessFailure(false);
    return false;
}

bool _clsTls::SetSslClientCert(ClsCert&) { return refuse(*this, "SetSslClientCert"); }
bool _clsTls::SetSslClientCertPem(const XString&, XString&) { return refuse(*this, "SetSslClientCertPem"); }
bool _clsTls::SetSslClientCertPfx(const XString&, XString&) { return refuse(*this, "SetSslClientCertPfx"); }
