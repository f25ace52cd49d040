#pragma once

#include <memory>

class DataBuffer;
class LogBase;
class MsSspi;
class XString;

// How a protocol carries the tokens of a login.
class PackageExchange3 {
  public:
    virtual ~PackageExchange3() = default;
    // Sends a token, and reads the server's into an empty buffer.
    virtual bool exchangePackage(DataBuffer& serverToken, const DataBuffer& clientToken) = 0;
    // Sends the last one; true when the server has accepted the login.
    virtual bool sendFinal(const DataBuffer& clientToken) = 0;
    // The server waits for a token that won't come.
    virtual void giveUp() = 0;
};

// One login by a security package of Windows: "NTLM", "Negotiate", "Kerberos" or "MSN". Linux has none of them.
class ZelvaneSSPI {
  public:
    // Without a user, or with "default" for user and password, it is whoever is logged on to Windows.
    struct Identity {
        const XString &domain, &user, &password;
    };

    static bool hasPackage(const char* package);
    // Whether a mail protocol's user name asks for the system's NTLM instead of ours: empty or "default", in any case.
    static bool isMeantBy(const XString& user);

    // The whole of a login. The server has agreed to the method, and waits for the first token.
    static bool authenticate(const char* package, const Identity& identity, PackageExchange3& exchange, LogBase& log);

    // ---- Step by step. Each replaces the token; sspiBegin starts anew. ----
    // The target names the service, as in "HTTP/host".
    bool sspiBegin(const char* package, const char* target, const Identity& identity, DataBuffer& token, LogBase& log);
    bool sspiNext(const DataBuffer& serverToken, DataBuffer& token, LogBase& log);
    bool isFinished() const { return m_isFinished; }  // the token that was made is the last

  private:
    std::shared_ptr<MsSspi> m_sspi;
    bool m_isFinished = true;
};
