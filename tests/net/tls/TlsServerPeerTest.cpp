// Our server, judged by the clients of OpenSSL and GnuTLS, and by curl.
#include <future>
#include <regex>

#include "net/tls/TlsEnd.h"
#include "peers/PeerServer.h"
#include "pki/x509/ZelvaneX509.h"
#include "support/Command.h"

namespace {

TestCa& ca() { return TestCa::shared(); }

const std::string kPage = someData(40000);

// Lets the command fetch a page, and answers whether it got all of it and also printed what matches `expected`.
bool fetches(TlsEnd& server, const std::string& command, const std::string& expected = "") {
    std::string output;
    auto client = std::async(std::launch::async, [&] {
        return runCommand("PORT=" + std::to_string(server.port) + " ROOT=" + ca().root().certFile +
                              "; printf 'GET / HTTP/1.0\\r\\n\\r\\n' | " + command + " 2>&1",
                          &output);
    });
    if (server.accept() && server.receive(1).substr(0, 3) == "GET") {
        EXPECT_TRUE(server.send("HTTP/1.0 200 OK\r\n\r\n" + kPage));
        server.channel.shutdownChannel(kPatienceMs, server.log);
    }
    server.channel.endpoint().terminateEndpoint(kPatienceMs, nullptr, server.log);
    return client.get() == 0 && output.find(kPage) != std::string::npos &&
           std::regex_search(output, std::regex(expected));
}

std::string sClient(const std::string& arguments) {
    return "openssl s_client -connect 127.0.0.1:$PORT -CAfile $ROOT -verify_return_error -quiet -cipher "
           "ALL:@SECLEVEL=0 " +
           arguments;
}

std::string gnutlsCli(const std::string& priority) {
    return "gnutls-cli -p $PORT 127.0.0.1 --x509cafile $ROOT --priority " + kGnutlsPriority + priority;
}

TEST(SlowTlsServerPeer, ServesEverySuite) {
    for (const TlsCipherSuite* each : allSuites()) {
        const TlsCipherSuite& suite = *each;
        for (unsigned int version : {kTls10, kTls12}) {
            if (!suite.fitsVersion(version) || (!gnutlsHas(suite) && !opensslHas(suite))) continue;
            TlsEnd server(tlsVersionName(version), suite.name);
            server.serve(suite.keyExchange == TlsCipherSuite::kEcdheEcdsa ? ca().ecLeaf() : ca().rsaLeaf());
            EXPECT_TRUE(!gnutlsHas(suite) || fetches(server, gnutlsCli(""))) << suite.name << server.text();
            EXPECT_TRUE(!opensslHas(suite) || fetches(server, sClient(""))) << suite.name << server.text();
            EXPECT_EQ(server.suite(), suite.name);
            EXPECT_EQ(server.version(), tlsVersionName(version));
        }
    }
}

TEST(SlowTlsServerPeer, ChoosesWhatCanWork) {
    const char* const curl = "curl -sS --noproxy '*' --cacert $ROOT https://127.0.0.1:$PORT/";
    const struct {
        bool isEc;
        const char *protocol, *ciphers;
        std::string command;
        const char* suite;
        Reason reason = Reason::kNone;
    } rows[] = {{false, "", "", curl, "TLS_ECDHE_RSA_WITH_CHACHA20_POLY1305_SHA256"},
                {true, "TLS 1.3", "", curl, "TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256"},
                {false, "", "TLS_ECDHE_RSA_WITH_AES_128_CBC_SHA, TLS_RSA_WITH_AES_128_CBC_SHA",
                 sClient("-groups X25519"), "TLS_RSA_WITH_AES_128_CBC_SHA"},
                {false, "", "aes256", sClient("-groups P-521"), "TLS_ECDHE_RSA_WITH_AES_256_CBC_SHA"},
                {false, "TLS 1.1 or lower", "", sClient(""), "TLS_ECDHE_RSA_WITH_AES_128_CBC_SHA"},
                {true, "", "TLS_RSA_WITH_AES_128_CBC_SHA", sClient(""), "", Reason::kNoCommonSuite},
                {false, "", "best-practices", gnutlsCli(":-CIPHER-ALL:+3DES-CBC"), "", Reason::kNoCommonSuite},
                {false, "TLS 1.2 or higher", "", sClient("-tls1_1"), "", Reason::kNoCommonVersion}};
    for (const auto& row : rows) {
        TlsEnd server(row.protocol, row.ciphers);
        server.serve(row.isEc ? ca().ecLeaf() : ca().rsaLeaf());
        EXPECT_EQ(fetches(server, row.command), row.reason == Reason::kNone) << row.command << server.text();
        EXPECT_EQ(server.suite(), row.suite);
        EXPECT_EQ(server.reason(), row.reason);
    }
}

TEST(SlowTlsServerPeer, InsistsOnAClientCertificateOfAnAcceptableRoot) {
    CertOrder serverOnly, stranger;
    serverOnly.key = stranger.key = "RSA";
    serverOnly.extensions = "extendedKeyUsage=serverAuth";
    stranger.selfSigned = true;
    CertOrder partner, guest, admin;
    partner.subject = "/CN=Partner CA";
    partner.altNames = "";
    partner.isCa = true;
    partner.issuer = &ca().root();
    partner.extensions = "nameConstraints=critical,permitted;dirName:base\n[base]\nO=Partner";
    guest.key = admin.key = "RSA";
    guest.subject = "/O=Partner/CN=guest";
    admin.subject = "/O=Us/CN=admin";
    guest.issuer = admin.issuer = &ca().issue(partner);
    std::string rootName;
    runCommand("openssl x509 -noout -subject -nameopt sep_comma_plus_space -in " + ca().root().certFile, &rootName);
    rootName = rootName.substr(strlen("subject="));
    const std::string good = opensslCert(ca().rsaLeaf());
    const struct {
        std::string arguments, acceptable;
        bool isTaken;
        const char* refusal = "";
    } rows[] = {{good, rootName, true},
                {good + "-tls1", rootName, true},
                {good + "-client_sigalgs RSA+SHA1", rootName, true},
                {good, "CN=Another Root", false, "Client's root CA DN does not match any acceptable CA DN."},
                {"", rootName, false, "The server requires a valid client certificate, but the client provided none."},
                {opensslCert(ca().issue(serverOnly)), rootName, false},
                {opensslCert(ca().issue(guest)), rootName, true},
                {opensslCert(ca().issue(admin)), rootName, false},
                {opensslCert(ca().issue(stranger)), "O=Test, CN=localhost", false}};
    for (const auto& row : rows) {
        TlsEnd server;
        server.serve(ca().ecLeaf());
        server.trust(ca().root());
        server.channel.addAcceptedCA(row.acceptable.c_str());
        EXPECT_EQ(fetches(server, sClient(row.arguments)), row.isTaken) << row.arguments << server.text();
        EXPECT_EQ(server.reason(), row.isTaken ? Reason::kNone : Reason::kClientCertificate);
        EXPECT_EQ(server.channel.get_NumReceivedClientCerts(), row.isTaken ? 2 : 0);
        EXPECT_TRUE(server.logged(row.refusal)) << server.text();
    }
}

TEST(TlsServerPeer, SignsAsTheClientAsks) {
    const struct {
        bool isEc;
        const char *algorithms, *digest, *type, *suite;
    } rows[] = {{false, "RSA+SHA384", "SHA384", "(RSA|rsa_pkcs1_sha384)", "TLS_ECDHE_RSA_"},
                {false, "RSA-PSS+SHA256", "SHA256", "(RSA-PSS|rsa_pss_rsae_sha256)", "TLS_ECDHE_RSA_"},
                {false, "RSA+SHA1:ECDSA+SHA256:RSA-PSS+SHA512:RSA+SHA256", "SHA512", "(RSA-PSS|rsa_pss_rsae_sha512)",
                 "TLS_ECDHE_RSA_"},
                {false, "RSA+SHA1", "SHA1", "(RSA|rsa_pkcs1_sha1)", "TLS_ECDHE_RSA_"},
                {true, "ECDSA+SHA384", "SHA384", "(ECDSA|ecdsa_secp384r1_sha384)", "TLS_ECDHE_ECDSA_"},
                {true, "RSA+SHA256", "", "", ""}};
    for (const auto& row : rows) {
        TlsEnd server;
        server.serve(row.isEc ? ca().ecLeaf() : ca().rsaLeaf());
        const std::string how = *row.digest ? std::string("Peer signing digest: ") + row.digest +
                                                  "\nPeer signature type: " + row.type + "\n"
                                            : "";
        const std::string client =
            "openssl s_client -connect 127.0.0.1:$PORT -CAfile $ROOT -verify_return_error "
            "-ign_eof -cipher ALL:@SECLEVEL=0 -sigalgs ";
        EXPECT_EQ(fetches(server, client + row.algorithms, how), *row.suite != 0) << row.algorithms << server.text();
        EXPECT_EQ(server.suite().substr(0, strlen(row.suite)), row.suite) << row.algorithms;
    }
}

TEST(TlsServerPeer, TakesOnlyGroupsThatTheClientLists) {
    // Whatever the machine's policy says against Diffie-Hellman.
    const auto withGroup = [](const char* group) {
        return "GNUTLS_SYSTEM_PRIORITY_FILE=/dev/null " + gnutlsCli(":+DHE-RSA:-GROUP-ALL:+GROUP-") + group;
    };
    const struct {
        bool isEc;
        std::string command;
        const char* suite;
    } rows[] = {{true, sClient("-groups P-384"), ""},  // the certificate's curve counts, too
                {true, sClient("-groups P-384:P-256"), "TLS_ECDHE_ECDSA_"},
                {false, withGroup("SECP256R1"), "TLS_DHE_RSA_"},
                {false, withGroup("FFDHE2048"), "TLS_DHE_RSA_"},
                {false, withGroup("FFDHE3072"), "TLS_RSA_"}};
    for (const auto& row : rows) {
        TlsEnd server("", row.isEc ? "" : "TLS_DHE_RSA_WITH_AES_128_CBC_SHA, TLS_RSA_WITH_AES_128_CBC_SHA");
        server.serve(row.isEc ? ca().ecLeaf() : ca().rsaLeaf());
        EXPECT_EQ(fetches(server, row.command), *row.suite != 0) << row.command << server.text();
        EXPECT_EQ(server.suite().substr(0, strlen(row.suite)), row.suite) << row.command;
    }
}

TEST(TlsServerPeer, RenegotiatesWhoeverAsks) {
    TlsEnd server;
    server.serve(ca().ecLeaf());
    PeerServer client;
    ASSERT_TRUE(client.start("echo starting; exec openssl s_client -connect 127.0.0.1:" + std::to_string(server.port),
                             "starting"));
    ASSERT_TRUE(server.accept()) << server.text();
    ASSERT_TRUE(server.channel.tlsRenegotiate(server.options, kPatienceMs, server.log, server.params)) << server.text();
    ASSERT_TRUE(server.send("second\n"));
    ASSERT_TRUE(client.waitForOutput("second"));

    client.type("R\n");
    DataBuffer none;
    EXPECT_TRUE(server.channel.scReceiveBytes(none, kPatienceMs, server.params, server.log, true)) << server.text();
    EXPECT_TRUE(server.params.m_tlsRenegotiated);
    EXPECT_TRUE(server.send("third\n"));
    EXPECT_TRUE(client.waitForOutput("third"));
}

TEST(TlsServerPeer, DoesNotRenegotiateWithAClientThatCannotDoItSafely) {
    TlsEnd server;
    server.serve(ca().ecLeaf());
    EXPECT_TRUE(fetches(server, gnutlsCli(":%DISABLE_SAFE_RENEGOTIATION")));
    EXPECT_FALSE(fetches(server, gnutlsCli(":%DISABLE_SAFE_RENEGOTIATION --rehandshake")));
    EXPECT_FALSE(server.params.m_tlsRenegotiated);
}

}  // namespace
