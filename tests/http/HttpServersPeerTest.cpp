#include "peers/PeerServer.h"
#include "peers/TestCa.h"
#include "TestClient.h"

using std::string;

TEST(SlowHttpPeer, NginxPlainWithTlsAndThroughAProxy) {
    PeerServer server, proxy;
    const TestCert& cert = TestCa::shared().ecLeaf();
    server.write(
        "n.conf",
        "daemon off; master_process off; pid n.pid; error_log stderr; events {} http { access_log off; "
        "client_max_body_size 0; "
        "client_body_temp_path t; proxy_temp_path t; fastcgi_temp_path t; uwsgi_temp_path t; scgi_temp_path t; "
        "gzip on; gzip_types *; server { listen 127.0.0.1:{port}; listen 127.0.0.1:{port2} ssl; root {dir}; "
        "dav_methods PUT; ssl_protocols TLSv1.2 TLSv1.3; ssl_certificate " +
            cert.chainFile + "; ssl_certificate_key " + cert.keyFile + "; } }");
    proxy.write("conf", "Port {port}\nListen 127.0.0.1\nBasicAuth joe sesame\n");
    ASSERT_TRUE(server.start("{unpacked}/usr/sbin/nginx -p {dir} -c n.conf"));
    ASSERT_TRUE(server.waitForPort(2));
    ASSERT_TRUE(proxy.start("{unpacked}/usr/bin/tinyproxy -d -c conf"));
    string content;
    for (int i = 0; i < 300000; ++i) content += std::to_string(i * 31);
    TempDir dir;
    for (const string& url : {"http://" + server.address() + "/f", "https://" + server.address(2) + "/f"}) {
        for (const bool viaProxy : {false, true}) {
            TestClient client;
            client.put_RequireSslCertVerify(false);
            if (viaProxy) client.setProxyHostnameAndPort(proxy.address().c_str());
            client.put_ProxyLogin(XString("joe"));
            client.put_ProxyPassword(XString("sesame"));
            content += url;
            ASSERT_TRUE(client.get(url + "-missing")) << client.logText();
            ASSERT_EQ(client.status(), 404) << client.logText();
            client.request.reqData.setBodyFile(dir.write("up", content).c_str());
            if (!viaProxy) client.request.setHeaderFieldUtf8("Expect", "100-continue", false, client.mlog());
            ASSERT_TRUE(client.send("PUT", url)) << client.logText();
            ASSERT_TRUE(client.status() < 300) << client.logText();
            EXPECT_TRUE(client.get(url));
            EXPECT_EQ(client.body, content);
            EXPECT_TRUE(client.download(url, dir.path("down")));
            EXPECT_EQ(TempDir::read(dir.path("down")), content);
            EXPECT_TRUE(client.download(url, dir.path("f.gz")));
            EXPECT_EQ(TempDir::read(dir.path("f.gz")), content);
            EXPECT_TRUE(client.download(url, dir.write("down", content.substr(0, 999)), HttpConnectionRc::kResumeFile));
            EXPECT_EQ(client.status(), 206);
            EXPECT_EQ(TempDir::read(dir.path("down")), content);
            const string log = client.logText();
            EXPECT_TRUE(viaProxy || log.find("Opening connection") == log.rfind("Opening connection"));
            client.put_RequireSslCertVerify(true);  // which the pooled connection wasn't made under
            EXPECT_EQ(client.get(url), url[4] != 's');
        }
    }
}

TEST(SlowHttpPeer, LighttpdJudgesDigest) {
    PeerServer server;
    server.write("users", "joe:sesame\n");
    server.write("a b", "private");
    server.write(
        "conf",
        "server.document-root = \"{dir}\"\nserver.bind = \"127.0.0.1\"\nserver.port = {port}\n"
        "server.modules = (\"mod_auth\", \"mod_authn_file\")\nauth.backend = \"plain\"\n"
        "auth.backend.plain.userfile = \"{dir}/users\"\n"
        "auth.require = (\"/\" => (\"method\" => \"digest\", \"realm\" => \"a, b\", \"require\" => \"valid-user\"))\n");
    ASSERT_TRUE(server.start("{unpacked}/usr/sbin/lighttpd -D -f conf -m {unpacked}/usr/lib/lighttpd"));
    const string url = "http://" + server.address() + "/a b?x=1";
    TestClient client;
    client.logIn("joe", "sesame");
    EXPECT_TRUE(client.get(url)) << client.logText();
    EXPECT_EQ(client.body, "private") << client.logText();
    EXPECT_TRUE(client.send("GET", url));
    EXPECT_EQ(client.body, "private");
    client.logIn("joe", "wrong");
    EXPECT_TRUE(client.get(url));
    EXPECT_EQ(client.status(), 401);
}
