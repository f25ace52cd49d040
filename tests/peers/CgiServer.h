#pragma once

#include <string>

#include "peers/PeerServer.h"

// A web server on a free port of this machine that runs one program as a CGI script, until the end of the scope.
class CgiServer {
  public:
    // `environment` holds assignments for the program's environment, as a shell takes them.
    CgiServer(const std::string& program, const std::string& environment);

    bool isRunning() const { return m_server.isRunning(); }
    std::string url() const { return "http://" + m_server.address() + "/script.cgi"; }

  private:
    PeerServer m_server;
};
