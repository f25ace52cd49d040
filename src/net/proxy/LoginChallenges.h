#pragma once

#include "core/containers/ExtPtrArraySb.h"

class LogBase;

// The logins that a server or a proxy offers, in the order of its WWW-Authenticate or Proxy-Authenticate fields, each
// of which may hold several. A challenge is its text from the scheme on, such as "Basic realm="a"" or "NTLM".
class LoginChallenges : public ExtPtrArraySb {
  public:
    LoginChallenges() { m_ownsObjects = true; }
    void addField(const char* value);
    bool has(const char* scheme) const { return firstOf(scheme, scheme) != nullptr; }  // whatever its case
    const char* firstOf(const char* scheme, const char* other) const;                  // null when neither is offered
    // What stands behind the scheme, as in the second message of NTLM. Replaces `token`; false when there is none.
    bool getToken(const char* scheme, StringBuffer& token) const;
    // As the cause of a failure: `who` wants one of these. Nothing when there are none.
    void logRefusal(const char* who, LogBase& log) const;
};

// Appends "Basic " and what stands behind it in an Authorization field.
bool appendBasicLogin(const char* name, const char* password, StringBuffer& value);
