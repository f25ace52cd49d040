#include "http/drivers/HttpNtlm.h"

#include "http/ntlm/ClsNtlm.h"

bool appendNtlmMessage(const XString& login, const XString& password, const XString& domain, const char* challenge,
                       StringBuffer& out, LogBase& log) {
    ClsNtlm ntlm;
    ntlm.prepareLogin(login, password, domain);
    XString message;
    return (challenge ? ntlm.genType3(XString(challenge), message, log) : ntlm.genType1(message, log)) &&
           out.append(message.getUtf8());
}
