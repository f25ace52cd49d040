// TLS as the protocols reach it: through a connection.
#include <future>

#include "net/connection/Socket2.h"
#include "net/tls/TlsEnd.h"

namespace {

// Joins a server of ours to a Socket2 that trusts the test root. Tests connect it with TLS at
// once, or plainly and then call startTls().
struct TlsOverSocket2Peer : testing::Test {
    TlsOverSocket2Peer() {
        server.serve(TestCa::shared().ecLeaf());
        client.trust(TestCa::shared().root());
    }
    // Runs before the members are destroyed, so the log is still there for the closing.
    ~TlsOverSocket2Peer() override { connection->sockClose(Farewell::kNone, 0, client.log); }

    bool connect(bool useTls) {
        return connection->socket2Connect("localhost", server.port, useTls, client.options, kPatienceMs, client.params,
                                          client.log);
    }
    bool acceptPlain() {
        return server.listener.acceptNextConnection(plain, true, kPatienceMs, server.params, server.log);
    }
    bool sendPlain(ZelvaneSocket& socket, const char* text) {
        return socket.tcpSendString(text, 0, false, kPatienceMs, server.log, server.params);
    }
    std::string readLine() {
        StringBuffer line;
        connection->receiveUntilMatchSb("\n", line, kPatienceMs, client.params, client.log);
        return line.getString();
    }
    bool startTls() {
        // Each side of the handshake waits for the other, so the server's needs a thread of its
        // own.
        auto started = std::async(std::launch::async, [&] {
            return server.channel.convertToTls("", server.options, plain, DataBuffer(), kPatienceMs, server.params,
                                               server.log);
        });
        const bool converted = connection->convertToTls("", client.options, kPatienceMs, client.params, client.log);
        // get() stands first so that the server's side is waited for even when the client's has
        // failed.
        return started.get() && converted;
    }

    TlsEnd server, client;  // of the client only the options and the log
    ZelvaneSocket plain;
    const ClsRef<Socket2> connection = ClsRef<Socket2>::sharing(Socket2::createNewSocket2());
};

TEST_F(TlsOverSocket2Peer, TriesAgainWithoutTls13) {
    // The first connection is dropped before any TLS, and the second gets a handshake. The single
    // connect() below has to live through both.
    auto served =
        std::async(std::launch::async, [&] { return acceptPlain() && (plain.ensureSocketClosed(), server.accept()); });
    EXPECT_TRUE(connect(true)) << client.text();
    EXPECT_TRUE(connection->getRemoteServerCertVerified()) << client.text();
    EXPECT_TRUE(served.get());
    EXPECT_TRUE(client.logged("Retry without TLS 1.3"));
    // The failure of the first try must not be left behind as the reason.
    EXPECT_EQ(client.reason(), Reason::kNone);
}

TEST_F(TlsOverSocket2Peer, StartsTlsAndLeavesIt) {
    ASSERT_TRUE(connect(false)) << client.text();
    ASSERT_TRUE(acceptPlain()) << client.text();
    ASSERT_TRUE(startTls()) << client.text();
    EXPECT_TRUE(connection->getRemoteServerCertVerified());
    ASSERT_TRUE(server.send("inside\n"));
    ASSERT_TRUE(server.channel.sendCloseNotify(kPatienceMs, server.params, server.log));
    // Goes out on the bare socket behind the close_notify. The client has read nothing yet, so
    // convertFromTls() must keep the line from inside and leave this one undecrypted.
    ASSERT_TRUE(sendPlain(*server.channel.getUnderlyingZelvaneSocket2(), "outside\n"));
    ASSERT_TRUE(connection->convertFromTls(kPatienceMs, client.params, client.log)) << client.text();
    EXPECT_EQ(readLine(), "inside\n");
    EXPECT_EQ(readLine(), "outside\n");
}

TEST_F(TlsOverSocket2Peer, LinesBehindTheAnswerToStartTlsFailTheHandshake) {
    ASSERT_TRUE(connect(false));
    ASSERT_TRUE(acceptPlain());
    // Both lines go out in one send, so the second is waiting when TLS starts. Were it kept, text
    // from before the encryption would pass for an answer from within it.
    ASSERT_TRUE(sendPlain(plain, "220 go on\n250 forged\n"));
    EXPECT_EQ(readLine(), "220 go on\n");
    EXPECT_FALSE(startTls());
    // The forged line is gone after the failure, too.
    EXPECT_EQ(readLine(), "");
}

}  // namespace
