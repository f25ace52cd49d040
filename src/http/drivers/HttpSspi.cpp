#include "http/drivers/HttpSspi.h"

#include "core/codings/ContentCoding.h"
#include "core/platform/Portable.h"
#include "core/strings/XString.h"
#include "net/proxy/LoginChallenges.h"

const char* HttpSspi::chooseScheme(const LoginChallenges& offered, const XString& login) {
    if (!kIsWindows) return nullptr;
    if (offered.has("NTLM")) return login.isEmpty() ? "NTLM" : nullptr;
    if (offered.has("Negotiate")) return "Negotiate";
    return offered.has("Kerberos") ? "Kerberos" : nullptr;
}

bool HttpSspi::appendValue(const DataBuffer& token, StringBuffer& value) const {
    return !token.empty() && value.append(m_scheme) && value.appendChar(' ') &&
           ContentCoding::encodeBase64_noCrLf(token.getData2(), token.getSize(), value);
}

bool HttpSspi::begin(const char* scheme, const char* host, const ZelvaneSSPI::Identity& identity, StringBuffer& value,
                     LogBase& log) {
    m_scheme = scheme;
    StringBuffer target("HTTP/");
    DataBuffer token;
    return target.append(host) && m_sspi.sspiBegin(scheme, target.getString(), identity, token, log) &&
           appendValue(token, value);
}

// A challenge without a token is a refusal.
bool HttpSspi::goOn(const LoginChallenges& offered, StringBuffer& value, LogBase& log) {
    StringBuffer challenge;
    if (!offered.getToken(m_scheme, challenge)) return false;
    DataBuffer serverToken, token;
    ContentCoding::decodeBase64ToDb(challenge.getString(), challenge.getSize(), serverToken);
    return !serverToken.empty() && m_sspi.sspiNext(serverToken, token, log) && appendValue(token, value);
}
