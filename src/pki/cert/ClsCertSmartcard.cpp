#include "core/log/FailWith.h"
#include "pki/cert/ClsCertCall.h"

static const char kNotYet[] = "Certificates on smart cards are not available yet.";

bool ClsCert::LoadFromSmartcard(const XString&) {
    const Call call(*this, "LoadFromSmartcard", nullptr);
    return call.finish(failWith(m_log, kNotYet));
}

// Only LoadFromSmartcard opens one.
void ClsCert::closePkcs11Session(LogBase& log) { log.LogError(kNotYet); }
