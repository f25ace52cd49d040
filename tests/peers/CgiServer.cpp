/*
 * Has lighttpd answer requests for script.cgi by running /bin/sh on a script that sets the
 * environment and then, by `exec`, becomes the program itself.
 */
#include "peers/CgiServer.h"

CgiServer::CgiServer(const std::string& program, const std::string& environment) {
    m_server.write("script.cgi", environment + " exec '" + program + "'\n");
    m_server.write("server.conf", R"(
server.modules = ("mod_cgi")
server.document-root = "{dir}"
server.bind = "127.0.0.1"
server.port = {port}
server.upload-dirs = ("{dir}")
server.stream-request-body = 2
cgi.assign = (".cgi" => "/bin/sh")
)");
    m_server.start("{unpacked}/usr/sbin/lighttpd -D -m {unpacked}/usr/lib/lighttpd -f server.conf");
}
