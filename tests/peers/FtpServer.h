#pragma once

#include <string>

#include "peers/PeerServer.h"

// A real FTP server with AUTH TLS and the certificate TestCa::shared().ecLeaf(). Both insist that a data connection
// resumes the TLS session of the control connection.
class FtpServer : public PeerServer {
  public:
    // `settings` are further lines of its configuration.
    bool startVsftpd(const std::string& settings = "");   // for "anonymous", with LIST only
    bool startProftpd(const std::string& settings = "");  // with MLSD, MFMT, MODE Z, XCRC and CCC

    const char* user() const { return m_user; }
    static constexpr const char* kPassword = "open-sesame";
    // Where a name is on the disk, below the directory that a session begins in.
    std::string served(const std::string& name = "") const { return path("root/" + name); }
    void serve(const std::string& name, const std::string& content) const;

  private:
    const char* m_user = "anonymous";
};
