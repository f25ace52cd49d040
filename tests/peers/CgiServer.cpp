#include "peers/CgiServer.h"

#include <arpa/inet.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

static sockaddr_in loopback(int port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    return address;
}

static int freePort() {
    const int s = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address = loopback(0);
    socklen_t size = sizeof address;
    bind(s, reinterpret_cast<sockaddr*>(&address), size);
    getsockname(s, reinterpret_cast<sockaddr*>(&address), &size);
    close(s);
    return ntohs(address.sin_port);
}

static bool accepts(int port) {
    const int s = socket(AF_INET, SOCK_STREAM, 0);
    const sockaddr_in address = loopback(port);
    const bool ok = connect(s, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
    close(s);
    return ok;
}

CgiServer::CgiServer(const std::string& program, const std::string& environment) : m_port(freePort()) {
    const std::string script = m_dir.write("script.cgi", "#!/bin/sh\n" + environment + " exec " + program + "\n");
    chmod(script.c_str(), 0755);
    const std::string config = m_dir.write("server.conf", R"(
server.modules = ("mod_cgi")
server.document-root = ")" + m_dir.dir() + R"("
server.bind = "127.0.0.1"
server.port = )" + std::to_string(m_port) + R"(
server.errorlog = ")" + m_dir.path("log") + R"("
server.upload-dirs = (")" + m_dir.dir() + R"(")
server.stream-request-body = 2
cgi.assign = (".cgi" => "")
)");
    m_pid = fork();
    if (m_pid == 0) {
        execl("/usr/sbin/lighttpd", "lighttpd", "-D", "-f", config.c_str(), nullptr);
        _exit(127);
    }
    for (int i = 0; i < 500 && !accepts(m_port); ++i) {
        int status;
        if (waitpid(m_pid, &status, WNOHANG) == m_pid) {
            m_pid = 0;
            return;
        }
        usleep(10000);
    }
}

CgiServer::~CgiServer() {
    if (m_pid <= 0) return;
    kill(m_pid, SIGTERM);
    waitpid(m_pid, nullptr, 0);
}
