#pragma once

#include "net/system/ZelvaneSSPI.h"

class LoginChallenges;
class StringBuffer;

// Answers the challenges of one request with the security packages of Windows.
class HttpSspi {
  public:
    // "NTLM", "Negotiate" or "Kerberos": the first that the server offers, or null. NTLM only without a login, since
    // with one it is done by ourselves. Always null on Linux.
    static const char* chooseScheme(const LoginChallenges& offered, const XString& login);

    // These append the value of an Authorization field.
    bool begin(const char* scheme, const char* host, const ZelvaneSSPI::Identity& identity, StringBuffer& value,
               LogBase& log);
    bool goOn(const LoginChallenges& offered, StringBuffer& value, LogBase& log);

    // Begun, and the server's next challenge is ours to answer.
    bool isUnderWay() const { return m_scheme && !m_sspi.isFinished(); }
    void forget() { m_scheme = nullptr; }

  private:
    bool appendValue(const DataBuffer& token, StringBuffer& value) const;

    const char* m_scheme = nullptr;
    ZelvaneSSPI m_sspi;
};
