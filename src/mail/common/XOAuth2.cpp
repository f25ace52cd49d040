/*
 * Builds the login response for XOAUTH2 and logs the decoded reason when a server refuses it.
 */
#include "mail/common/XOAuth2.h"

#include "core/codings/ContentCoding.h"
#include "core/log/LogBase.h"
#include "mail/common/SecretText.h"

bool appendXOAuth2Response(const char* username, const char* accessToken, StringBuffer& out) {
    constexpr char kScheme[] = "Bearer ";
    SecretText message;
    out.setSecureBuf(true);
    // strncmp stops at the end of a token shorter than the scheme, which then counts as a bare
    // one.
    const bool hasScheme = strncmp(accessToken, kScheme, strlen(kScheme)) == 0;
    // User "me" with token "abc" gives "user=me\001auth=Bearer abc\001\001" before the encoding.
    return message.append3("user=", username, "\001auth=") &&
           message.append3(hasScheme ? "" : kScheme, accessToken, "\001\001") &&
           ContentCoding::encodeBase64_noCrLf(message.getString(), message.getSize(), out);
}

void logXOAuth2Refusal(const char* challenge, LogBase& log) {
    StringBuffer details;
    ContentCoding::appendBase64(details, challenge);
    if (details.getSize()) log.LogDataTrimmed("xoauth2Refusal", details);
}
