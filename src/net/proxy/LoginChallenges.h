#pragma once

#include "core/containers/ExtPtrArraySb.h"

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
    // Replaces `out` by a sentence on why a login fails. `who` offers these, and `method`, which may be empty, is set.
    void explainFailure(const char* who, bool hasLogin, const char* method, StringBuffer& out) const;

  private:
    void appendMethods(StringBuffer& out) const;
};
