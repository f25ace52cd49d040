#pragma once

#include "http/ClientSupport.h"
#include "peers/PeerServer.h"
#include "peers/TestCa.h"

// Speaks TLS in front of a scripted server.
struct TlsFront : PeerServer {
    explicit TlsFront(const ScriptedServer& back, const TestCert& cert = TestCa::shared().ecLeaf()) {
        write("n.conf",
              "daemon off; master_process off; pid n.pid; error_log stderr; events {} http { access_log off; "
              "underscores_in_headers on; "
              "client_body_temp_path t; proxy_temp_path t; fastcgi_temp_path t; uwsgi_temp_path t; scgi_temp_path t; "
              "server { listen 127.0.0.1:{port} ssl; ssl_protocols TLSv1.2 TLSv1.3; ssl_certificate " +
                  cert.chainFile + "; ssl_certificate_key " + cert.keyFile + "; location / { proxy_pass " +
                  back.url("") + "; } } }");
        start("{unpacked}/usr/sbin/nginx -p {dir} -c n.conf");
    }
    string url(const string& path) const { return "https://" + address() + path; }
};
