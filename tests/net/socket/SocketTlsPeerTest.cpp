#include <future>

#include "net/LoopbackTunnel.h"
#include "net/socket/SocketPair.h"
#include "net/tls/TlsCodes.h"
#include "peers/PeerServer.h"
#include "peers/ScriptedServer.h"
#include "peers/TestCa.h"
#include "pki/cert/ClsCert.h"

struct SocketTlsPeer : SocketPair {
    static const TestCert& leaf() { return ca().ecLeaf(); }
    static TestCa& ca() {
        static TestCa authority("Sockets", "P-256");
        return authority;
    }
    static Ref<ClsCert> withKey(const TestCert& cert) {
        const TempDir folder;
        XString password("pw");
        Ref<ClsCert> loaded(ClsCert::createNewCls());
        EXPECT_TRUE(loaded->LoadPfxFile(XString(folder.write("own.pfx", cert.pfx("pw")).c_str()), password));
        return loaded;
    }
    static std::string withChain() {
        return " -cert " + leaf().certFile + " -key " + leaf().keyFile + " -cert_chain " + ca().intermediate().certFile;
    }
    static std::string nameOf(ClsCert* cert) {
        XString name("none");
        if (cert) Ref<ClsCert>(cert)->get_SubjectCN(name);
        return text(name);
    }
    // Runs one end's part of a handshake beside the other's.
    static bool both(const std::function<bool()>& first, const std::function<bool()>& second) {
        auto other = std::async(std::launch::async, second);
        const bool ok = first();
        return other.get() && ok;
    }
    const ActiveRoot trusted{ca().root()};
    void listenTls() {
        static const Ref<ClsCert> cert = withKey(leaf());
        ASSERT_TRUE(listener->InitSslServer(*cert));
        listen();
    }
    bool connectTls() {
        return both([&] { return connect(*ours, true); }, [&] { return (theirs = accept()) != nullptr; });
    }
    bool startTls() {
        return theirs->InitSslServer(*withKey(leaf())) &&
               both([&] { return ours->ConvertToSsl(nullptr); }, [&] { return theirs->ConvertToSsl(nullptr); });
    }
};

TEST_F(SocketTlsPeer, OneThreadSendsWhileAnotherReceives) {
    listenTls();
    ASSERT_TRUE(connectTls());
    const std::string block(1 << 20, 'x');
    const Ref<ClsSocket> ourSender(ours->CloneSocket()), theirSender(theirs->CloneSocket());
    EXPECT_TRUE(both(
        [&] {
            return both([&] { return send(*ourSender, block); }, [&] { return take(*ours, block.size()) == block; });
        },
        [&] {
            return both([&] { return send(*theirSender, block); },
                        [&] { return take(*theirs, block.size()) == block; });
        }));
    EXPECT_TRUE(both([&] { return ourSender->Close(kPatientMs, nullptr); },
                     [&] {
                         const bool sawClose =
                             line(*theirs) == "failed" && theirs->get_ReceiveFailReason() == ClsSocket::kClosed;
                         return theirSender->Close(kPatientMs, nullptr) && sawClose;
                     }));
    EXPECT_FALSE(ours->get_IsConnected());
}

TEST_F(SocketTlsPeer, TlsIsStartedAndLeftOnOneConnection) {
    const Ref<LoopbackTunnel> tunnel(new LoopbackTunnel);
    for (const bool inTunnel : {false, true}) {
        SCOPED_TRACE(inTunnel);
        if (inTunnel) ours->useTunnel(*tunnel, ours->mlog());
        connectPlain();
        EXPECT_FALSE(theirs->ConvertToSsl(nullptr));
        EXPECT_TRUE(says(*theirs, "No server certificate has been specified."));
        ASSERT_TRUE(startTls());
        EXPECT_EQ(nameOf(ours->GetSslServerCert()) + nameOf(theirs->GetMyCert()), "localhostlocalhost");

        send(*theirs, "secret\r\n");
        EXPECT_TRUE(both([&] { return ours->ConvertFromSsl(nullptr) && send(*ours, "plain\r\n"); },
                         [&] { return theirs->ConvertFromSsl(nullptr); }));
        EXPECT_EQ(line(*ours), "secret\r\n");
        EXPECT_EQ(line(*theirs), "plain\r\n");
        EXPECT_EQ(nameOf(ours->GetSslServerCert()), "none");
    }
    ours.reset();
    EXPECT_EQ(tunnel->getRefCount(), 1);
}

TEST_F(SocketTlsPeer, LinesBehindTheAnswerToStartTlsAreNotBelieved) {
    connectPlain();
    send(*theirs, "220 go ahead\r\n250 forged\r\n");
    EXPECT_EQ(line(*ours), "220 go ahead\r\n");
    EXPECT_FALSE(startTls());
    EXPECT_EQ(line(*ours), "failed");
}

TEST_F(SocketTlsPeer, AServerThatNamesAnAuthorityGetsTheClientsCertificate) {
    EXPECT_FALSE(listener->AddSslAcceptableClientCaDn(XString("  ")));
    const Ref<ClsCert> root(ClsCert::createNewCls());
    XString rootName;
    ASSERT_TRUE(root->LoadFromFile(XString(ca().root().certFile.c_str())));
    root->get_SubjectDN(rootName);
    listener->mergeSysCerts(*root, listener->mlog());
    EXPECT_TRUE(listener->AddSslAcceptableClientCaDn(rootName));
    listenTls();
    CertOrder order;
    order.subject = "/CN=Joe";
    order.key = "RSA";
    ASSERT_TRUE(ours->SetSslClientCert(*withKey(ca().issue(order))));
    ASSERT_TRUE(connectTls());
    EXPECT_EQ(ours->get_NumSslAcceptableClientCAs(), 1);
    EXPECT_EQ(nameOf(theirs->GetReceivedClientCert(0)), "Joe");
    EXPECT_EQ(nameOf(theirs->GetReceivedClientCert(theirs->get_NumReceivedClientCerts())), "none");
}

// A client that says only so much, and then waits.
static std::unique_ptr<Conversation> halting(int port, const std::string& bytes) {
    auto client = Conversation::connectTo(port);
    client->send(bytes);
    return client;
}

TEST_F(SocketTlsPeer, SilentClientsKeepNobodyOut) {
    listenTls();
    const int port = listener->get_ListenPort();
    std::vector<std::unique_ptr<Conversation>> silent;
    const auto connectBehindOthers = [&] {
        for (int i = 0; i < 50; ++i) silent.push_back(halting(port, i % 2 ? "" : binary({22, 3, 1, 1, 0, 1})));
        return connect(*ours, true);
    };
    ASSERT_TRUE(both(connectBehindOthers, [&] { return (theirs = accept()) != nullptr; }));
    ASSERT_TRUE(connectTls());
    EXPECT_FALSE(listener->PollDataAvailable(nullptr));
    listener->put_MaxReadIdleMs(kBriefMs);
    EXPECT_FALSE(listener->AcceptNextConnection(2 * kBriefMs, nullptr));
    EXPECT_EQ(listener->get_AcceptFailReason(), static_cast<int>(TlsFailReason::kReadClientHello));
    for (auto& client : silent) EXPECT_EQ(client->readSome(), "");
}

TEST_F(SocketTlsPeer, ASilentClientIsHeardWhenItSpeaksAtLast) {
    listenTls();
    const auto late = halting(listener->get_ListenPort(), "");
    ASSERT_TRUE(connectTls());
    const Ref<ClsSocket> set = newSocket();
    ASSERT_TRUE(set->TakeSocket(*listener));
    EXPECT_EQ(set->SelectForReading(kBriefMs, nullptr), 0);
    late->send("hello");
    EXPECT_EQ(set->SelectForReading(kPatientMs, nullptr), 1);
}

TEST_F(SocketTlsPeer, AFailedHandshakeDoesNotEndTheWait) {
    listenTls();
    const auto noTls = halting(listener->get_ListenPort(), "GET / HTTP/1.0\r\n\r\n");
    EXPECT_TRUE(connectTls());
    const auto another = halting(listener->get_ListenPort(), "GET / HTTP/1.0\r\n\r\n");
    EXPECT_FALSE(listener->AcceptNextConnection(kBriefMs, nullptr));
    EXPECT_GE(listener->get_AcceptFailReason(), static_cast<int>(TlsFailReason::kInternal));  // one of TLS
}

TEST_F(SocketTlsPeer, AClientHasItsTimeForTheWholeHandshake) {
    listen();
    const auto slow = Conversation::connectTo(listener->get_ListenPort());
    ASSERT_TRUE(theirs = accept());
    theirs->put_MaxReadIdleMs(50);
    ASSERT_TRUE(theirs->InitSslServer(*withKey(leaf())));
    auto trickling = std::async(std::launch::async, [&] {
        return slow->trickle(binary({22, 3, 1, 0x40, 0}) + std::string(16384, 1));
    });
    EXPECT_FALSE(theirs->ConvertToSsl(nullptr));
    EXPECT_EQ(theirs->get_ReceiveFailReason(), ClsSocket::kTimedOut);
    EXPECT_FALSE(trickling.get());
}

TEST_F(SocketTlsPeer, SessionTicketsAreNoData) {
    PeerServer server;
    ASSERT_TRUE(server.start("openssl s_server -accept 127.0.0.1:{port} -tls1_3" + withChain()));
    ASSERT_TRUE(ours->Connect(kHere, server.port(), true, kPatientMs, nullptr));
    send(*ours, "hello\n");
    ASSERT_TRUE(server.waitForOutput("hello"));
    const Ref<ClsSocket> set = newSocket();
    set->TakeSocket(*ours);
    EXPECT_EQ(set->SelectForReading(kBriefMs, nullptr), 0);
    set->put_SelectorIndex(0);
    EXPECT_FALSE(set->PollDataAvailable(nullptr));
    server.type("hi\r\n");
    EXPECT_EQ(set->SelectForReading(kPatientMs, nullptr), 1);
    EXPECT_EQ(line(*set), "hi\r\n");
}

TEST_F(SocketTlsPeer, TheNextConnectToTheHostResumesTheSession) {
    PeerServer server;
    ASSERT_TRUE(server.start("openssl s_server -accept 127.0.0.1:{port} -tls1_2 -www" + withChain()));
    for (const auto& [host, expected] :
         {std::pair{"127.0.0.1", "\nNew, "}, {"127.0.0.1", "\nReused, "}, {"localhost", "\nNew, "}}) {
        XString page;
        ASSERT_TRUE(ours->Connect(XString(host), server.port(), true, kPatientMs, nullptr));
        ours->BuildHttpGetRequest(XString("https://localhost/"), page);
        ours->SendString(page, nullptr);
        EXPECT_TRUE(ours->ReceiveUntilMatch(XString("Cipher is"), page, nullptr));
        EXPECT_TRUE(page.containsSubstringUtf8(expected)) << expected;
        ours->Close(kPatientMs, nullptr);
    }
}
