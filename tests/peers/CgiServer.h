#pragma once

#include <sys/types.h>

#include <string>

#include "support/TempDir.h"

// A web server on a free port of this machine that runs one program as a CGI script, until the end of the scope.
class CgiServer {
  public:
    // `environment` holds assignments for the program's environment, as a shell takes them.
    CgiServer(const std::string& program, const std::string& environment);
    ~CgiServer();

    bool isRunning() const { return m_pid > 0; }
    std::string url() const { return "http://127.0.0.1:" + std::to_string(m_port) + "/script.cgi"; }

  private:
    TempDir m_dir;
    int m_port = 0;
    pid_t m_pid = 0;
};
