#pragma once

#include "peers/PeerServer.h"

// OpenSSH's server with one made-up account, whose home is home(). It takes the password, by itself or by keyboard,
// and the keys given to authorize; it has SFTP, and forwards ports.
//
//     SshServer server;
//     ASSERT_TRUE(server.start("Ciphers aes128-ctr\n"));
class SshServer {
  public:
    static constexpr char kUser[] = "tester", kPassword[] = "open sesame";

    SshServer();

    // Before the start. Without one it has an Ed25519 key. Types are those of ssh-keygen: "rsa", "ecdsa -b 384", …
    std::string addHostKey(const std::string& type);
    void authorize(const std::string& publicKeyLine);

    // The lines go before the usual ones, and so overrule them. "UsePAM yes" brings the login by keyboard.
    bool start(const std::string& config = "");
    // The same, with a shell command in place of the SFTP server.
    bool startWithSubsystem(const std::string& command, const std::string& config = "");
    void stop() { m_server.stop(); }

    int port() const { return m_server.port(); }
    std::string home(const std::string& name = "") const { return m_server.path("home/" + name); }
    // Writes a file that the account owns, makes the folders on its way, and answers its path.
    std::string write(const std::string& name, const std::string& content) const;
    std::string read(const std::string& name) const { return TempDir::read(home(name)); }
    const PeerServer& peer() const { return m_server; }

  private:
    PeerServer m_server;
    std::string m_hostKeyLines, m_authorizedKeys;
    int m_numHostKeys = 0;
};
