// Our client, judged by the servers of OpenSSL and GnuTLS.
#include "net/tls/TlsEnd.h"
#include "peers/PeerServer.h"
#include "peers/ScriptedServer.h"
#include "pki/x509/Certificate.h"
#include "support/Command.h"

namespace {

TestCa& ca() { return TestCa::shared(); }

// Security level 0 lets OpenSSL use the old versions, suites and short keys that these tests ask
// for. `arguments` follows the certificate's options directly, so the blank between them has to
// come from opensslCert.
bool startOpenssl(PeerServer& server, const std::string& arguments, const TestCert& cert = ca().ecLeaf()) {
    return server.start("openssl s_server -accept 127.0.0.1:{port} -cipher ALL:@SECLEVEL=0" + opensslCert(cert) +
                        arguments);
}

// Makes one connection for each suite in each version that it fits and the server has. The client
// offers just that pair, and the checks after `talk` show that nothing else was agreed.
// Expectations instead of assertions let one bad suite fail without hiding the rest.
void trySuites(int port, bool (*serverHas)(const TlsCipherSuite&), const std::function<bool(TlsEnd&)>& talk) {
    for (const TlsCipherSuite* suite : allSuites()) {
        for (unsigned int version : {kTls10, kTls11, kTls12, kTls13}) {
            if (!suite->fitsVersion(version) || !serverHas(*suite)) continue;
            TlsEnd client(tlsVersionName(version), suite->name);
            client.trust(ca().root());
            EXPECT_TRUE(client.connect(port)) << suite->name << client.text();
            EXPECT_TRUE(talk(client)) << suite->name << client.text();
            EXPECT_EQ(client.version(), tlsVersionName(version));
            EXPECT_EQ(client.suite(), suite->name);
            // s_server serves one connection at a time, so this one must go before the next can be
            // answered.
            client.channel.scCloseSocket(client.log, true);
        }
    }
}

TEST(SlowTlsClientPeer, SpeaksEveryVersionAndSuiteOfOpenssl) {
    PeerServer server;
    // The second certificate, given by -dcert and -dkey, is an RSA one beside the usual EC one,
    // since the suites need a server that can sign or decrypt with either kind. With -rev the
    // server returns each line reversed, which `isReversed` checks.
    ASSERT_TRUE(startOpenssl(server, "-rev" + opensslCert(ca().rsaLeaf(), "-d")));
    trySuites(server.port(), opensslHas, &TlsEnd::isReversed);
}

// gnutls-serv listens on every address, so the test runs once more in a network of its own.
TEST(SlowTlsClientPeer, SpeaksEveryVersionAndSuiteOfGnutls) {
    // The variable marks the inner run. Without it the test starts its own binary again and
    // reports that run's result; with it the test does the work below.
    if (!getenv("IN_OWN_NETWORK")) {
        // Tries whether a namespace can be had at all, so that a machine without them skips the
        // test instead of failing it.
        if (runCommand("unshare -rn true") != 0) GTEST_SKIP() << "This machine allows no network namespace.";
        std::string output;
        // The loopback interface of a new network namespace is down, so it is brought up before
        // the binary starts. The filter picks this one test.
        EXPECT_EQ(runCommand("IN_OWN_NETWORK=1 unshare -rn sh -c 'PATH=$PATH:/usr/sbin:/sbin; ip link set lo up && \"" +
                                 testing::internal::GetArgvs()[0] + "\" --gtest_filter=*SuiteOfGnutls' 2>&1",
                             &output),
                  0)
            << output;
        fputs(output.c_str(), stdout);
        return;
    }
    PeerServer server;
    std::string command =
        "certtool --get-dh-params --bits 2048 > dh.pem && gnutls-serv -p {port} --dhparams dh.pem --echo --crlf "
        "--priority " +
        kGnutlsPriority;
    // Both kinds of key are served, as the suites call for RSA and for ECDSA.
    for (const TestCert* cert : {&ca().rsaLeaf(), &ca().ecLeaf()}) {
        command += " --x509certfile " + cert->chainFile + " --x509keyfile " + cert->keyFile;
    }
    ASSERT_TRUE(server.start(command, "...done"));
    // The server echoes by the line, so the text must end in a line break to come back.
    auto talk = [](TlsEnd& client) { return client.isEchoed(someData(700) + "\n"); };
    trySuites(server.port(), gnutlsHas, talk);

    PeerServer small;
    // A line of 701 bytes exceeds the 512 given here, so it cannot fit in one record of that size.
    ASSERT_TRUE(small.start(command + " --recordsize 512", "...done"));
    for (const char* protocol : {"TLS 1.2", "TLS 1.3"}) {
        TlsEnd client(protocol);
        EXPECT_TRUE(client.connect(small.port())) << client.text();
        EXPECT_TRUE(talk(client)) << client.text();
    }
}

TEST(SlowTlsClientPeer, DownloadsFromNginx) {
    PeerServer server;
    // Three million bytes need at least 184 records of 16384, and so many reads in a row.
    const std::string file = someData(3000000);
    server.write("file", file);
    // Without daemon and master process nginx stays the one process that was started. The
    // temporary paths are relative, which keeps it out of system directories that need more
    // rights.
    server.write(
        "n.conf",
        "daemon off; master_process off; pid n.pid; error_log stderr; events {} http { access_log off; "
        "client_body_temp_path t; proxy_temp_path t; fastcgi_temp_path t; uwsgi_temp_path t; scgi_temp_path t; "
        "server { listen 127.0.0.1:{port} ssl; ssl_protocols TLSv1.2 TLSv1.3; root {dir}; ssl_certificate " +
            ca().rsaLeaf().chainFile + "; ssl_certificate_key " + ca().rsaLeaf().keyFile + "; } }");
    ASSERT_TRUE(server.start("{unpacked}/usr/sbin/nginx -p {dir} -c n.conf"));
    for (const char* protocol : {"TLS 1.2", "TLS 1.3"}) {
        TlsEnd client(protocol);
        client.trust(ca().root());
        ASSERT_TRUE(client.connect(server.port())) << client.text();
        // A request without a version is HTTP/0.9: the answer is the bare file, with no header,
        // and ends with the connection. That is why it can be compared whole.
        ASSERT_TRUE(client.send("GET /file\r\n")) << client.text();
        EXPECT_TRUE(client.receive() == file) << client.text();
        // As no length is announced, the farewell is the proof that the file was not cut short.
        EXPECT_TRUE(client.params.m_tlsCloseNotifyReceived);
        EXPECT_FALSE(client.params.m_fatalError);
    }
}

TEST(SlowTlsClientPeer, AgreesOnEveryGroupAndSignature) {
    CertOrder p384, p521;
    p384.key = "P-384";
    p521.key = "P-521";
    // The references stay good because `issue` hands out certificates that the shared CA keeps.
    // TLS 1.3 allows no RSA+SHA512 signature in a handshake, so that row also names a PSS one.
    // With -verify 1 the server asks for a client certificate but goes on without it.
    const struct {
        const TestCert& cert;
        const char* arguments;
    } rows[] = {{ca().ecLeaf(), "-groups P-256"},  // in TLS 1.3 by a HelloRetryRequest
                {ca().issue(p384), "-groups P-384"},
                {ca().issue(p521), "-groups P-521"},
                {ca().rsaLeaf(), "-sigalgs rsa_pss_rsae_sha384"},
                {ca().rsaLeaf(), "-sigalgs rsa_pss_rsae_sha512 -record_padding 512"},
                {ca().rsaLeaf(), "-sigalgs RSA+SHA512:rsa_pss_rsae_sha256 -serverpref -no_middlebox"},
                {ca().rsaLeaf(), "-verify 1 -alpn h2"}};
    for (const auto& row : rows) {
        PeerServer server;
        ASSERT_TRUE(startOpenssl(server, std::string("-rev ") + row.arguments, row.cert));
        for (const char* protocol : {"TLS 1.2", "TLS 1.3"}) {
            TlsEnd client(protocol);
            // The client offers h2 in every row, though just the last server is told of it; the
            // others must still connect.
            client.options.m_alpnProtocol.setFromUtf8("h2");
            EXPECT_TRUE(client.connect(server.port())) << row.arguments << client.text();
            EXPECT_TRUE(client.isReversed()) << row.arguments << client.text();
        }
    }
}

TEST(TlsClientPeer, ReturnsTheCookieOfAStatelessServerAndFollowsItsKeyUpdates) {
    PeerServer server;
    // A stateless server keeps nothing of the first ClientHello. It sends a cookie in a
    // HelloRetryRequest, and without it in the second hello there would be no connection. -msg
    // prints the messages that are looked for below.
    ASSERT_TRUE(startOpenssl(server, "-stateless -msg"));
    TlsEnd client;
    ASSERT_TRUE(client.connect(server.port())) << client.text();
    EXPECT_EQ(client.version(), "TLS 1.3");
    ASSERT_TRUE(client.send("before\n"));
    ASSERT_TRUE(server.waitForOutput("before"));
    // TLS 1.3 knows no renegotiation. The refusal must leave the connection usable for what
    // follows.
    EXPECT_FALSE(client.channel.tlsRenegotiate(client.options, kPatienceMs, client.log, client.params));

    // A capital K makes s_server change its keys and ask the client to change its own too.
    server.type("K\n");
    // Waiting keeps the next line from being read together with the command.
    ASSERT_TRUE(server.waitForOutput("KeyUpdate"));
    server.type("under new keys\n");
    EXPECT_EQ(client.receive(15), "under new keys\n") << client.text();
    EXPECT_TRUE(client.send("after\n"));
    EXPECT_TRUE(server.waitForOutput("after"));
    // "<<<" marks what the server received, so this is the client's own KeyUpdate: 4 bytes of
    // message header and 1 of body. It came before "after", which the server could then read with
    // the new keys.
    EXPECT_NE(server.output().find("<<< TLS 1.3, Handshake [length 0005], KeyUpdate"), std::string::npos);
}

TEST(TlsClientPeer, RenegotiatesWhoeverAsks) {
    PeerServer server;
    ASSERT_TRUE(startOpenssl(server, "-client_renegotiation -no_tls1_3 -msg"));
    TlsEnd client;
    ASSERT_TRUE(client.connect(server.port())) << client.text();
    // Other ciphers than before make the renegotiation visible in the suite, which a mere success
    // would not.
    client.options.m_sslAllowedCiphers.setFromUtf8("aes256");
    ASSERT_TRUE(client.channel.tlsRenegotiate(client.options, kPatienceMs, client.log, client.params)) << client.text();
    EXPECT_EQ(client.suite(), "TLS_ECDHE_ECDSA_WITH_AES_256_CBC_SHA");
    ASSERT_TRUE(client.send("second\n"));
    ASSERT_TRUE(server.waitForOutput("second"));

    // At s_server's input "r" asks the client to renegotiate.
    server.type("r\n");
    DataBuffer none;
    // No data is on its way, so this read has just the server's request to deal with. It must
    // carry out the whole handshake and still report success with an empty buffer.
    EXPECT_TRUE(client.channel.scReceiveBytes(none, kPatienceMs, client.params, client.log, true)) << client.text();
    EXPECT_TRUE(client.params.m_tlsRenegotiated);
    EXPECT_TRUE(client.send("third\n"));
    EXPECT_TRUE(server.waitForOutput("third"));
}

TEST(SlowTlsClientPeer, GoesOnWhenTheServerDeclinesToRenegotiate) {
    PeerServer server;
    // Here -client_renegotiation is missing, so OpenSSL declines when the client asks.
    ASSERT_TRUE(startOpenssl(server, "-rev -no_tls1_3"));
    TlsEnd client;
    ASSERT_TRUE(client.connect(server.port()));
    EXPECT_FALSE(client.channel.tlsRenegotiate(client.options, kPatienceMs, client.log, client.params));
    // The refused handshake must not have touched the keys in use, or the exchange would fail.
    EXPECT_TRUE(client.isReversed()) << client.text();
    EXPECT_TRUE(client.channel.shutdownChannel(kPatienceMs, client.log));
}

TEST(TlsClientPeer, ResumesASessionAndChecksItsServerAgain) {
    PeerServer server;
    ASSERT_TRUE(startOpenssl(server, "-rev -no_tls1_3"));
    TlsSessionInfo session;
    // Offers `session`, applies `setUp`, connects, and checks the reason, the resumption and the
    // exchange of data. On success `session` is filled again for the next call; on failure there
    // must be none to take.
    auto connectsWith = [&](const std::function<void(TlsEnd&)>& setUp, const char* host, Reason reason, bool resumed) {
        TlsEnd client;
        client.offer(session);
        setUp(client);
        EXPECT_EQ(client.connect(server.port(), host), reason == Reason::kNone) << client.text();
        EXPECT_EQ(client.reason(), reason);
        EXPECT_EQ(client.channel.sessionWasReused(), resumed);
        EXPECT_EQ(client.isReversed(), reason == Reason::kNone);
        EXPECT_EQ(client.channel.getSslSessionInfo(session), reason == Reason::kNone);
        client.channel.shutdownChannel(kPatienceMs, client.log);
    };
    auto plain = [](TlsEnd&) {};
    auto trusting = [](TlsEnd& client) { client.trust(ca().root()); };
    // The session comes from a connection that demanded no checks, so each row shows what a later
    // client makes of it. One that trusts the root may resume for the right host. A wrong host, a
    // missing root or a wrong pin must still fail, and the last three rows connect by a full
    // handshake.
    const struct {
        std::function<void(TlsEnd&)> setUp;
        const char* host;
        Reason reason;
        bool resumed;
    } rows[] = {
        {trusting, "localhost", Reason::kNone, true},
        {trusting, "other.test", Reason::kServerCertNotVerified, false},
        {[](TlsEnd& client) { client.options.put_RequireSslCertVerify(true); }, "localhost",
         Reason::kServerCertNotVerified, false},
        {[](TlsEnd& client) { client.options.m_tlsPinSet.setFromUtf8("sha256, hex, 00"); }, "localhost",
         Reason::kNoPinMatches, false},
        {[](TlsEnd& client) { client.log.setUncommonOptions("TlsNoReuseSession"); }, "localhost", Reason::kNone, false},
        {[](TlsEnd& client) { client.options.m_sslAllowedCiphers.setFromUtf8("aes256"); }, "localhost", Reason::kNone,
         false},
        {[](TlsEnd& client) { client.present(ca().ecLeaf()); }, "localhost", Reason::kNone, false}};
    for (const auto& row : rows) {
        // Clearing comes first, so the plain connection has nothing to offer and makes a new
        // session. The row then finds that session and not one left by the row before.
        session.clearSessionInfo();
        connectsWith(plain, "localhost", Reason::kNone, false);
        connectsWith(row.setUp, row.host, row.reason, row.resumed);
    }
}

TEST(TlsClientPeer, HoldsTheServerToNamesPinsAndRequirements) {
    PeerServer server;
    ASSERT_TRUE(startOpenssl(server, "-rev"));
    // The pin is the SHA-256 of the public key in DER. Its 32 bytes make 44 characters of base64,
    // and a line break follows them, hence the substr(0, 44) below.
    std::string pin;
    runCommand(
        "openssl pkey -pubout -outform der -in " + ca().ecLeaf().keyFile + " | openssl dgst -sha256 -binary | base64",
        &pin);
    std::string thumbprint;
    // sed drops everything up to the equals sign and tr the line break, so "Fingerprint=AB:CD"
    // would leave "AB:CD".
    runCommand(
        "openssl x509 -noout -fingerprint -sha1 -in " + ca().ecLeaf().certFile + " | sed 's/.*=//' | tr -d '\\n'",
        &thumbprint);
    const auto expect = [&](const char* host, Reason reason, const std::function<void(TlsEnd&)>& setUp) {
        TlsEnd client;
        client.trust(ca().root());
        setUp(client);
        EXPECT_EQ(client.connect(server.port(), host), reason == Reason::kNone) << client.text();
        EXPECT_EQ(client.reason(), reason) << client.text();
        EXPECT_EQ(client.channel.scIsConnected(client.log), reason == Reason::kNone);
    };

    // One matching pin in a set is enough, so AAAA does no harm beside the right one. The third
    // row has the right pin and the wrong host, and the name still decides.
    const std::tuple<const char*, std::string, Reason> pins[] = {
        {"127.0.0.1", "sha256, base64, AAAA, " + pin.substr(0, 44), Reason::kNone},
        {"localhost", "sha256, base64, AAAA", Reason::kNoPinMatches},
        {"other.test", "sha256, base64, " + pin.substr(0, 44), Reason::kServerCertNotVerified}};
    for (const auto& [host, set, reason] : pins) {
        // A lambda may not capture a structured binding in C++17, so the pointer gets a name of
        // its own. `set` outlives the call that uses it.
        const char* const text = set.c_str();
        expect(host, reason, [=](TlsEnd& client) { client.options.m_tlsPinSet.setFromUtf8(text); });
    }

    // A certificate host name outweighs the host: "localhost" fails once "other.test" is set. The
    // SNI name stands in when the host is an address, as in the fourth row, but not when the host
    // is another name, as in the last. With no name at all the check fails.
    const struct {
        const char *host, *sniHostname, *certHostName;
        Reason reason;
    } names[] = {{"", "", "", Reason::kServerCertNotVerified},
                 {"", "", "localhost", Reason::kNone},
                 {"localhost", "", "other.test", Reason::kServerCertNotVerified},
                 {"192.0.2.1", "localhost", "", Reason::kNone},
                 {"other.test", "localhost", "", Reason::kServerCertNotVerified}};
    for (const auto& row : names) {
        expect(row.host, row.reason, [&](TlsEnd& client) {
            client.options.m_sniHostname.setFromUtf8(row.sniHostname);
            client.channel.setCertHostName(row.certHostName);
        });
    }

    // The case of a property's name does not matter, as "subjectcn" shows. That of its value does
    // for the subject, where LOCALHOST fails, but not for a SAN, where LocalHost is met. An
    // unknown property such as Colour counts as not met instead of being passed over.
    const struct {
        const char *name, *pattern;
        bool isMet;
    } requirements[] = {{"subjectcn", "*.localhost", true},
                        {"SubjectCN", "LOCALHOST", false},
                        {"SAN", "*@example.test", true},
                        {"SAN", "LocalHost", true},
                        {"SAN", "127.0.0.1", true},
                        {"SAN", "other.test", false},
                        {"CN", "localhost", true},
                        {"CN", "other", false},
                        {"Issuer", "Test Intermediate", true},
                        {"Issuer", "Other", false},
                        {"thumbprint", thumbprint.c_str(), true},
                        {"Thumbprint", "00", false},
                        {"IssuerDN", "Other*", false},
                        {"Colour", "green", false}};
    for (const auto& row : requirements) {
        expect("localhost", row.isMet ? Reason::kNone : Reason::kServerCertRequirement, [&](TlsEnd& client) {
            client.options.m_certReqName.setString(row.name);
            client.options.m_certReqValue.setString(row.pattern);
        });
    }
}

TEST(TlsClientPeer, KeepsToItsVersionsAndKeySizes) {
    PeerServer server;
    CertOrder order;
    order.key = "RSA:1024";
    ASSERT_TRUE(startOpenssl(server, "-rev", ca().issue(order)));
    // A null version means that the client must refuse. TLS 1.3 has no suites with RSA key
    // exchange, so the fourth row comes down to TLS 1.2. The sixth leaves no version at all, and
    // the last two ask for 2048 bits where the server's key has 1024.
    const struct {
        const char *protocol, *ciphers, *options, *version;
    } rows[] = {{"", "", "", "TLS 1.3"},
                {"", "", "DisableTls13", "TLS 1.2"},
                {"", "aes128-cbc", "Tls13KeyShareSecp256r1", "TLS 1.3"},
                {"", "TLS_RSA_WITH_AES_128_CBC_SHA", "", "TLS 1.2"},
                {"TLS 1.1 or lower", "secure-renegotiation", "", "TLS 1.1"},
                {"TLS 1.3 or higher", "", "DisableTls13", nullptr},
                {"TLS 1.3", "rsa2048", "", nullptr},
                {"TLS 1.2", "rsa2048", "", nullptr}};
    for (const auto& row : rows) {
        TlsEnd client(row.protocol, row.ciphers);
        client.log.setUncommonOptions(row.options);
        EXPECT_EQ(client.connect(server.port()), row.version != nullptr) << client.text();
        if (row.version) {
            EXPECT_EQ(client.version(), row.version);
        } else {
            // Of the rows that must fail, those with ciphers fail for the key's size and the one
            // without for its version.
            EXPECT_TRUE(*row.ciphers ? client.logged("RSA key size is too small.")
                                     : client.reason() == Reason::kVersionNotAllowed)
                << client.text();
        }
    }
}

TEST(SlowTlsClientPeer, PresentsItsCertificate) {
    PeerServer server;
    // -Verify makes a client certificate compulsory, and -verify_return_error ends the handshake
    // when its chain does not check out, so a connection shows that it was accepted. The CA file
    // also gives the server the names it sends to the client.
    ASSERT_TRUE(startOpenssl(server, "-rev -Verify 5 -verify_return_error -CAfile " + ca().root().certFile));
    CertOrder p521;
    p521.key = "P-521";
    for (const TestCert* cert : {&ca().rsaLeaf(), &ca().ecLeaf(), &ca().issue(p521)}) {
        for (const char* protocol : {"TLS 1.0", ""}) {
            TlsEnd client(protocol, "aes");
            client.present(*cert);
            EXPECT_TRUE(client.connect(server.port())) << client.text();
            EXPECT_TRUE(client.isReversed()) << client.text();
            StringBuffer name, json;
            EXPECT_TRUE(client.channel.getAcceptedCA(0, name));
            // The names that the server accepts must be in the log's JSON too, where the one taken
            // from the channel is looked up.
            EXPECT_TRUE(client.log.emitLastJsonData(json));
            EXPECT_TRUE(name.containsSubstring("CN=")) << json.getString();
            EXPECT_TRUE(json.containsSubstring(name.getString())) << json.getString();
        }
    }
    // TLS 1.2 matters here. In TLS 1.3 the client is done before the server judges its
    // certificate, so connect could succeed and the alert come later.
    TlsEnd without("TLS 1.2");
    EXPECT_FALSE(without.connect(server.port()));
    EXPECT_TRUE(without.logged("Aborting handshake because of fatal alert.")) << without.text();
}

TEST(TlsClientPeer, SignsAsTheServerAsks) {
    CertOrder pss;
    pss.key = "RSA-PSS";
    // The client must take an algorithm that its key can use, even if it isn't the server's first.
    // An RSA key passes over ECDSA+SHA256 for RSA+SHA512, and a key of the RSA-PSS kind passes
    // over RSA+SHA256.
    const std::pair<const TestCert*, const char*> rows[] = {{&ca().rsaLeaf(), "RSA-PSS+SHA384"},
                                                            {&ca().issue(pss), "RSA+SHA256:rsa_pss_pss_sha512"},
                                                            {&ca().rsaLeaf(), "ECDSA+SHA256:RSA+SHA512"},
                                                            {&ca().ecLeaf(), "RSA+SHA256:ECDSA+SHA384"}};
    for (const auto& [cert, algorithms] : rows) {
        PeerServer server;
        // Without TLS 1.3, as it would not allow the RSA+SHA256 and RSA+SHA512 signatures of these
        // rows.
        ASSERT_TRUE(startOpenssl(server, "-rev -no_tls1_3 -Verify 5 -verify_return_error -CAfile " +
                                             ca().root().certFile + " -client_sigalgs " + algorithms));
        TlsEnd client;
        client.present(*cert);
        EXPECT_TRUE(client.connect(server.port())) << algorithms << client.text();
        EXPECT_TRUE(client.isReversed()) << algorithms << client.text();
    }
}

TEST(TlsClientPeer, SaysWhatIsWrongWithTheServer) {
    // A mail server speaks first and in plain text. Reading to the end before closing keeps the
    // ClientHello from lying unread, which could turn the close into a reset and lose the
    // greeting.
    ScriptedServer mail([](Conversation& c) {
        c.send("220 mail.test\r\n");
        c.endSending();
        c.readToEnd();
    });
    PeerServer usual, strict, modern, lone;
    const TestCert& leaf = ca().ecLeaf();
    ASSERT_TRUE(startOpenssl(usual, "-rev"));
    ASSERT_TRUE(startOpenssl(strict, "-no_tls1_3 -Verify 1"));
    ASSERT_TRUE(startOpenssl(modern, "-tls1_3"));
    // Started directly, this server gets its leaf certificate alone. Without the intermediate the
    // client cannot get from the leaf to the root it trusts.
    ASSERT_TRUE(
        lone.start("openssl s_server -accept 127.0.0.1:{port} -cert " + leaf.certFile + " -key " + leaf.keyFile));
    // "220 m" is five bytes, as many as a record header, which is where the client finds out that
    // this is no TLS. `presents` is false where a row leaves it out. Two rows use the lone server,
    // one for the missing issuer and one for the verdict that follows from it.
    const struct {
        int port;
        const char *host, *text;
        bool presents = false;
    } rows[] = {
        {mail.port(), "localhost", "receivedText: 220 m"},
        {usual.port(), "other.test", "isn't for other.test, but for localhost"},
        {strict.port(), "localhost", "asked for a client certificate"},
        {modern.port(), "localhost", "client certificates need TLS 1.2", true},
        {lone.port(), "localhost", "Test Intermediate\" is neither a trusted root nor among those that were sent"},
        {lone.port(), "localhost", "Server certificate verification failed. ("}};
    for (const auto& row : rows) {
        TlsEnd client;
        client.trust(ca().root());
        if (row.presents) client.present(leaf);
        EXPECT_FALSE(client.connect(row.port, row.host));
        EXPECT_TRUE(client.logged(row.text)) << client.text();
    }
}

}  // namespace
