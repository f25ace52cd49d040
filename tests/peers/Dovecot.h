#pragma once

#include <vector>

#include "peers/PeerServer.h"
#include "peers/ScriptedServer.h"

// A real POP3 and IMAP server with one user, until the end of the scope. It offers TLS with TestCa's rsaLeaf, and every
// kind of login that we have but NTLM; the password serves as the token of XOAUTH2, too. A mailbox holds 1 GB.
//
// Its programs look for each other below /usr, so it runs in a namespace in which the unpacked packages lie over that.
// Where the machine allows none, the test is skipped.
class Dovecot {
  public:
    static constexpr char kUser[] = "user", kPassword[] = "secret-pw";

    Dovecot();

    int pop3Port() const { return m_server.port(1); }
    int pop3TlsPort() const { return m_server.port(2); }
    int imapPort() const { return m_server.port(3); }
    int imapTlsPort() const { return m_server.port(4); }

    // Of the inbox, as they are stored, in the order of their delivery.
    void deliver(const std::string& message);
    std::vector<std::string> messages() const;

  private:
    ScriptedServer m_tokens;  // whom version 2.4 asks about those of XOAUTH2
    PeerServer m_server;
    int m_numDelivered = 0;
};
