#include "http/drivers/HttpSspi.h"

#include "core/codings/ContentCoding.h"
#include "core/platform/Portable.h"
#include "core/strings/XString.h"
#include "http/response/HttpResponseHeader.h"

static constexpr char kChallengeField[] = "WWW-Authenticate";

const char* HttpSspi::chooseScheme(const HttpResponseHeader& header, const XString& login) {
    if (!kIsWindows) return nullptr;
    if (header.hasHeaderMatchingUtf8(kChallengeField, "NTLM*")) return login.isEmpty() ? "NTLM" : nullptr;
    if (header.hasHeaderMatchingUtf8(kChallengeField, "Negotiate*")) return "Negotiate";
    return header.hasHeaderMatchingUtf8(kChallengeField, "Kerberos*") ? "Kerberos" : nullptr;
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
bool HttpSspi::goOn(const HttpResponseHeader& header, StringBuffer& value, LogBase& log) {
    StringBuffer prefix(m_scheme), challenge;
    prefix.appendChar(' ');
    if (!header.fields().getMimeFieldStartingWith(kChallengeField, prefix.getString(), challenge)) return false;
    challenge.chopAtFirstChar(',');
    DataBuffer serverToken, token;
    ContentCoding::decodeBase64ToDb(challenge.getString() + prefix.getSize(), challenge.getSize() - prefix.getSize(),
                                    serverToken);
    return !serverToken.empty() && m_sspi.sspiNext(serverToken, token, log) && appendValue(token, value);
}
