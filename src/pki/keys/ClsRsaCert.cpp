#include "pki/keys/ClsRsa.h"
#include "pki/keys/MethodCall.h"

bool ClsRsa::SetX509Cert(ClsCert&, bool) {
    MethodCall call(*this, "SetX509Cert");
    m_log.LogError("Keys of certificates are not available yet.");
    return call.ends(false);
}
