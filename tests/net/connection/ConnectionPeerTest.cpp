/*
 * Runs Socket2 and LoggedSocket2 against a scripted server, first directly and then through
 * LoopbackTunnel, and checks how reads and writes end: by a close, a reset, a time-out, a size
 * limit or the loss of the tunnel. The scripts decide what the server says and when it hangs up;
 * several wait for a line from the client, which lets a test choose the moment. TunnelPeer hands
 * the tunnel to the connection of ConnectionPeer, so the same helpers then work on channels.
 */
#include "codec/deflate/ZelvaneDeflate.h"
#include "core/streams/_zvMemoryDataSource.h"
#include "core/streams/OutputDataBuffer.h"
#include "net/connection/LoggedSocket2.h"
#include "net/LoopbackTunnel.h"
#include "net/NetTest.h"
#include "peers/ScriptedServer.h"
#include "support/TempDir.h"

using Script = ScriptedServer::Script;

static Script saying(const std::string& bytes) {
    return [=](Conversation& c) { c.send(bytes); };
}
// Waits for a line before the reset, so that the bytes have arrived.
static Script sayingThenResetting(const std::string& bytes) {
    return [=](Conversation& c) {
        c.send(bytes);
        c.readLine();
        c.reset();
    };
}
static void echo(Conversation& c) {
    for (std::string bytes; !(bytes = c.readSome()).empty();) c.send(bytes);
}

struct ConnectionPeer : NetTest {
    bool connect(const ScriptedServer& server) { return NetTest::connect(*connection, "127.0.0.1", server.port()); }
    bool connectLogged(int port, const char* host = "127.0.0.1") {
        return logged.socket2Connect(host, port, false, options, kPatientMs, params, log);
    }
    // Reads until the far end stops and adds the bytes to received through sink. An orderly close
    // gives true, a reset or a lost tunnel false.
    bool receiveRest() {
        bool sinkFailed = false;
        unsigned int rate = 0;
        int64_t total = 0;
        return connection->receiveToOutput(sink, 4096, kPatientMs, nullptr, params, sinkFailed, rate, total, log);
    }

    Ref<Socket2> connection = newConnection();
    LoggedSocket2 logged;
    DataBuffer received;
    OutputDataBuffer sink{&received};
};

TEST_F(ConnectionPeer, AReplyThatComesWithTheCloseIsWhole) {
    ScriptedServer server(saying("one\ntwo\nthree"));
    ASSERT_TRUE(connect(server));
    EXPECT_EQ(line(*connection), "one\n");
    // Waits on the socket itself, which becomes readable by further bytes or by the close. With
    // the close at hand, unread data must still count as connected.
    connection->getUnderlyingZelvaneSocket2()->waitReadableMsHB(kPatientMs, params, log);
    EXPECT_TRUE(connection->isSock2Connected(true, log));
    EXPECT_TRUE(connection->pollDataAvailable(params, log));
    EXPECT_EQ(line(*connection), "two\n");
    // "three" has no line end, so no line can be completed. The failed call must leave the bytes
    // for receiveRest.
    EXPECT_EQ(line(*connection), "failed");
    EXPECT_TRUE(receiveRest());
    EXPECT_EQ(text(received), "three");
    EXPECT_FALSE(connection->isSock2Connected(true, log));
}

TEST_F(ConnectionPeer, AResetIsNeverTheEndOfTheData) {
    ScriptedServer server(sayingThenResetting("head\ncut"));
    long long copied = 0;
    // Three ways to read to the end. Each must deliver "cut" and still fail, or a truncated
    // transfer would pass for a whole one.
    const std::function<bool()> readers[] = {
        [&] { return receiveRest(); },
        [&] { return connection->copyToOutput(sink, copied, params, kPatientMs, log); },
        [&] { return logged.readNToOutput(1000, sink, false, true, kPatientMs, params, log); },
    };
    for (const auto& readToEnd : readers) {
        ASSERT_TRUE(connect(server));
        // The third reader goes through logged, so it has to share the connection just made.
        logged.adoptSocket(connection.get());
        EXPECT_EQ(line(*connection), "head\n");
        // This line is what the script waits for before it resets.
        send(*connection, "\n");
        connection->getUnderlyingZelvaneSocket2()->waitReadableMsHB(kPatientMs, params, log);
        EXPECT_FALSE(readToEnd());
        EXPECT_TRUE(params.m_fatalError);
    }
    // Each of the three passes added its "cut" before it failed.
    EXPECT_EQ(text(received), "cutcutcut");
}

TEST_F(ConnectionPeer, ALineHasALimitAndOutlivesATimeOut) {
    // The server sends "a" at once and the second text only after a line from the client, so the
    // first two reads must run out of time.
    ScriptedServer server(ScriptedServer::lines({"a", "b\n" + std::string(100000, 'x')}));
    ASSERT_TRUE(connect(server));
    StringBuffer out;
    for (const unsigned int ms : {kBriefMs, Socket2::kNoWait}) {
        EXPECT_FALSE(connection->receiveUntilMatchSb("\n", out, ms, params, log));
        EXPECT_TRUE(params.hasOnlyTimeout());
    }
    send(*connection, "\n");
    // The "a" that came before the time-outs is still there and is joined with the "b\n" that
    // follows.
    EXPECT_EQ(line(*connection), "ab\n");
    // The rest is 100000 bytes without a line end, so the limit of 10000 stops the read. No error
    // flag is set, which tells this case from a time-out.
    EXPECT_FALSE(connection->receiveUntilMatchSb("\n", out, kPatientMs, params, log, 10000));
    EXPECT_FALSE(params.hasAnyError());
}

TEST_F(ConnectionPeer, SourcesAreSentAsTheyAreOrDeflated) {
    ScriptedServer server([](Conversation& c) { c.readToEnd(); });
    std::string data(8000, 'x');
    data += "end";
    DataBuffer last;
    // The order matters below: the server's connection 0 gets the plain bytes and connection 1 the
    // deflated ones.
    for (const bool deflated : {false, true}) {
        _zvMemoryDataSource source;
        source.initializeMemSource(data.data(), static_cast<unsigned int>(data.size()));
        SourceSend transfer;
        transfer.chunkSize = 100;
        // The source has 8000 + 3 bytes and twice that is announced, so a complete plain send
        // stops at 50 percent. The deflating call isn't given transfer, which stays at 0.
        transfer.totalExpected = 2 * 8003;
        transfer.lastBytes = &last;
        ASSERT_TRUE(connect(server));
        EXPECT_TRUE(deflated ? connection->SendZlibOnSocketFromSource(source, log, params)
                             : connection->SendOnSocketFromSource(source, transfer, log, params));
        EXPECT_EQ(transfer.percentDone, deflated ? 0u : 50u);
        // Ends the connection so that the server's readToEnd returns and the next pass can connect
        // anew.
        connection->sockClose(Farewell::kTls, kPatientMs, log);
    }
    EXPECT_EQ(server.receivedInAll(0), data);
    // 8003 bytes in chunks of 100 leave a last chunk of just "end", so the x's before it must have
    // been kept from the chunk before.
    EXPECT_EQ(text(last), "xxxxxxxxxxxxxend");
    DataBuffer packed;
    packed.append(server.receivedInAll(1).data(), static_cast<unsigned int>(server.receivedInAll(1).size()));
    EXPECT_TRUE(ZelvaneDeflate::inflateDb(true, packed, received, false, params, log));
    EXPECT_EQ(text(received), data);
}

TEST_F(ConnectionPeer, TheSessionLogHasEachByteOnce) {
    ScriptedServer server(ScriptedServer::lines({"hello\n", "0123456789", "bye"}));
    TempDir folder;
    logged.m_sessionLogPath.setFromUtf8(folder.path("session").c_str());
    logged.m_logToFile = true;
    ASSERT_TRUE(connectLogged(server.port()));
    StringBuffer out;
    EXPECT_TRUE(logged.receiveUntilMatchSb("\n", out, kPatientMs, params, log));
    EXPECT_TRUE(logged.sendString("A", 0, kPatientMs, options, log, params));
    // With logging off, "secret" goes out but not into the file. The line end sent after it then
    // follows "A" under the same heading, as the direction hasn't changed.
    logged.m_logToFile = false;
    EXPECT_TRUE(logged.sendString("secret", 0, kPatientMs, options, log, params));
    logged.m_logToFile = true;
    EXPECT_TRUE(logged.sendString("\n", 0, kPatientMs, options, log, params));
    // Three reads share the ten digits: "012" up to the match, "345" into received, and "6789",
    // which the third argument keeps out of the output. The file must still show them as one run.
    EXPECT_TRUE(logged.receiveUntilMatchSb("2", out, kPatientMs, params, log));
    EXPECT_TRUE(logged.readNToDb(3, received, kPatientMs, params, log));
    EXPECT_TRUE(logged.readNToOutput(4, sink, true, false, kPatientMs, params, log));
    EXPECT_TRUE(logged.s2_sendFewBytes("\n", 1, kPatientMs, log, params));
    OutputDataBuffer appending(&received);
    // Asks for 100 bytes and gets 3 before the close. The fourth argument lets that count as
    // success, and the socket is let go.
    EXPECT_TRUE(logged.readNToOutput(100, appending, false, true, kPatientMs, params, log));
    EXPECT_EQ(text(received), "345bye");
    EXPECT_TRUE(logged.isNullSocketPtr());

    DataBuffer file;
    file.loadFileX(logged.m_sessionLogPath, log);
    EXPECT_EQ(text(file),
              "\r\n---- Received ----\r\nhello\n\r\n---- Sending ----\r\nA\n\r\n---- Received ----\r\n0123456789"
              "\r\n---- Sending ----\r\n\n\r\n---- Received ----\r\nbye\r\n---- Not Connected ----\r\n");
}

// ---- In a tunnel, which alone knows the way to "far.test" ----

struct TunnelPeer : ConnectionPeer {
    TunnelPeer() {
        // takeSshTunnel takes over a reference, so one is added for it and the fixture keeps its
        // own. The -1 is a number that openTcpChannel never gives out.
        tunnel->incRefCount();
        connection->takeSshTunnel(tunnel.get(), -1);
    }
    // LoopbackTunnel ignores the host, while the name means nothing outside it. A connection to
    // "far.test" thus proves that the tunnel was used.
    bool connectFar(Socket2& which, const ScriptedServer& server) {
        return NetTest::connect(which, "far.test", server.port());
    }

    Ref<LoopbackTunnel> tunnel{new LoopbackTunnel};
};

TEST_F(TunnelPeer, ChannelsAreIndependentAndLeaveNothingBehind) {
    ScriptedServer server(echo);
    // No channel is open yet: with true the answer is no, while with false the tunnel alone is
    // enough.
    EXPECT_FALSE(connection->isSock2Connected(true, log));
    EXPECT_TRUE(connection->isSock2Connected(false, log));
    // The clone shares the tunnel but opens a channel of its own.
    Ref<Socket2> second(connection->cloneForNewSshChannel(log));
    ASSERT_TRUE(connectFar(*connection, server));
    ASSERT_TRUE(connectFar(*second, server));
    EXPECT_TRUE(send(*connection, "1\n"));
    EXPECT_TRUE(send(*second, "2\n"));
    EXPECT_EQ(line(*connection), "1\n");
    connection->sockClose(Farewell::kTls, kPatientMs, log);
    // The closed channel must refuse data, and closing the tunnel from this side must not end it
    // while second still uses it.
    EXPECT_FALSE(send(*connection, "x"));
    EXPECT_TRUE(connection->sshCloseTunnel(params, log));
    EXPECT_FALSE(tunnel->isLost);
    EXPECT_EQ(line(*second), "2\n");
    second.reset();
    // The one reference left is the fixture's own, so both connections have given theirs back.
    EXPECT_EQ(tunnel->getRefCount(), 1);
    EXPECT_TRUE(tunnel->channels.empty());
}

TEST_F(TunnelPeer, OnlyItsLossEndsTheTunnel) {
    // One script for each connection in turn: an orderly end, a reset, and an echo that stays
    // open.
    ScriptedServer server({saying("all"), sayingThenResetting(""), echo});
    ASSERT_TRUE(connectFar(*connection, server));
    EXPECT_TRUE(receiveRest());
    EXPECT_EQ(text(received), "all");

    ASSERT_TRUE(connectFar(*connection, server));
    ASSERT_TRUE(send(*connection, "\n"));
    EXPECT_EQ(line(*connection), "failed");
    // The reset costs the channel, which is released, but not the tunnel: the next connect still
    // goes through it.
    EXPECT_TRUE(tunnel->channels.empty());

    ASSERT_TRUE(connectFar(*connection, server));
    tunnel->isLost = true;
    EXPECT_FALSE(receiveRest());
    // After the loss the connection must drop the tunnel and its reference, or it would go on
    // using a dead one.
    EXPECT_FALSE(connection->isSsh());
    EXPECT_EQ(tunnel->getRefCount(), 1);
}

TEST_F(TunnelPeer, NeitherFailuresNorProxiesLeadRoundIt) {
    ScriptedServer server(saying("this is no TLS\n"));
    logged.adoptSocket(connection.get());
    // Both kinds of proxy are set, and neither may be used while there is a tunnel.
    options.put_SocksVersion(5);
    options.setProxyHostnameAndPort("127.0.0.1:1");
    EXPECT_FALSE(connectLogged(1, "far.test"));
    // Asks for TLS, which the server's plain text can't satisfy. Like the refused port before it,
    // this must leave the tunnel in place for the attempt that succeeds.
    EXPECT_FALSE(logged.socket2Connect("far.test", server.port(), true, options, kPatientMs, params, log));
    logged.sockClose(Farewell::kTls, kBriefMs, log);
    EXPECT_TRUE(connectLogged(server.port(), "far.test"));
    // Only the live channel remains, so the failed attempts have released theirs.
    EXPECT_EQ(tunnel->channels.size(), 1u);
}
