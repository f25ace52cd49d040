#include <future>
#include <thread>

#include "net/LoopbackTunnel.h"
#include "net/socket/SocketPair.h"
#include "objects/ClsBinData.h"
#include "support/TempDir.h"
#include "support/Waiting.h"

struct Socket : SocketPair {
    void SetUp() override { connectPlain(); }
    // Sends bytes and lets them arrive in our read-ahead buffer.
    void deliver(const std::string& bytes) {
        send(*theirs, bytes);
        ASSERT_TRUE(waitUntil([&] { return ours->PollDataAvailable(nullptr); }));
    }
    void waitFor(ClsSocket& socket, ClsSocket::AsyncKind kind) {
        ASSERT_TRUE(waitUntil([&] { return socket.asyncFinished(kind); }));
    }

    XString out;
    DataBuffer bytes;
};

TEST_F(Socket, EachReceiveTakesItsPartAndLeavesTheRest) {
    ours->put_StringCharset(XString("utf-8"));
    ours->put_ReceivePacketSize(5);
    send(*theirs,
         "line\r\nx<end>ab;cd\xFF"
         "123\x01\x02"
         "maxrest");
    EXPECT_EQ(line(*ours), "line\r\n");
    EXPECT_TRUE(ours->ReceiveUntilMatch(XString("<end>"), out, nullptr));
    EXPECT_TRUE(ours->ReceiveStringUntilByte(';', out, nullptr));
    EXPECT_EQ(text(out), "x<end>ab");
    EXPECT_TRUE(ours->ReceiveUntilByte(300, bytes, nullptr));
    EXPECT_TRUE(ours->ReceiveBytesN(3, bytes, nullptr));
    EXPECT_EQ(text(bytes),
              "cd\xFF"
              "123");
    EXPECT_TRUE(ours->ReceiveNBytesENC(2, XString("hex"), out, nullptr));
    EXPECT_EQ(text(out), "0102");
    EXPECT_TRUE(ours->ReceiveStringMaxN(3, out, nullptr));
    EXPECT_EQ(text(out), "max");
    EXPECT_EQ(take(*ours, 4), "rest");
    EXPECT_EQ(ours->get_ReceivedCount(), 30);
    EXPECT_TRUE(says(*ours, "ReceiveBytesN"));
    EXPECT_TRUE(says(*ours, "Success."));
}

TEST_F(Socket, NumbersGoInTheOrderThatPeersKnow) {
    EXPECT_TRUE(ours->SendByte(0x1FF, nullptr));
    EXPECT_TRUE(ours->SendInt16(0x8001, true, nullptr));
    EXPECT_TRUE(ours->SendInt32(-2, false, nullptr));
    EXPECT_TRUE(ours->SendCount(1, nullptr));
    ours->put_BigEndian(false);
    EXPECT_TRUE(ours->SendCount(2, nullptr));
    const std::string wire = binary({255, 0x80, 1, 254, 255, 255, 255, 1, 0, 0, 0, 0, 0, 0, 2});
    EXPECT_EQ(take(*theirs, wire.size()), wire);

    send(*theirs, wire + binary({255, 255, 255, 255, 255}));
    const auto received = [&](bool ok) { return ok ? ours->get_ReceivedInt() : 0; };
    EXPECT_EQ(received(ours->ReceiveByte(false, nullptr)), -1);
    EXPECT_EQ(received(ours->ReceiveInt16(true, false, nullptr)), -32767);
    EXPECT_EQ(received(ours->ReceiveInt32(false, nullptr)), -2);
    EXPECT_EQ(ours->ReceiveCount(nullptr), 1 << 24);
    EXPECT_EQ(ours->ReceiveCount(nullptr), 2);
    EXPECT_EQ(received(ours->ReceiveByte(true, nullptr)), 255);
    EXPECT_EQ(ours->ReceiveCount(nullptr), -1);
    EXPECT_TRUE(ours->get_LastMethodFailed());
}

TEST_F(Socket, ATimeOutLosesNothing) {
    ours->put_MaxReadIdleMs(1);
    deliver("ab");
    const std::function<bool()> receives[] = {
        [&] { return ours->ReceiveToCRLF(out, nullptr); },
        [&] { return ours->ReceiveStringMaxN(9, out, nullptr); },
        [&] { return ours->ReceiveStringUntilByte(';', out, nullptr); },
        [&] { return ours->ReceiveNBytesENC(9, XString("hex"), out, nullptr); },
        [&] { return ours->ReceiveInt32(true, nullptr); },
        [&] { return ours->ReceiveCount(nullptr) != -1; },
    };
    for (const auto& receive : receives) {
        EXPECT_FALSE(receive());
        EXPECT_EQ(ours->get_ReceiveFailReason(), ClsSocket::kTimedOut);
    }
    EXPECT_FALSE(ours->ReceiveBytesToFile(XString(TempDir().path("no/folder").c_str()), nullptr));
    EXPECT_FALSE(ours->ReceiveBytesN(0xFFFFFF00, bytes, nullptr));
    EXPECT_EQ(text(bytes), "ab");
    EXPECT_LT(bytes.getBufSize(), 20u << 20);
}

TEST_F(Socket, TheLastLineOfAPeerThatClosesIsNotLost) {
    const std::function<bool()> receives[] = {
        [&] { return ours->ReceiveToCRLF(out, nullptr); },
        [&] { return ours->ReceiveUntilMatch(XString("<end>"), out, nullptr); },
        [&] { return ours->ReceiveStringUntilByte(';', out, nullptr); },
    };
    for (const auto& receive : receives) {
        connectPlain();
        send(*theirs, "one\r\nlast line");
        theirs->Close(1, nullptr);
        EXPECT_EQ(line(*ours), "one\r\n");
        for (int i = 0; i < 2; ++i) EXPECT_FALSE(receive());
        EXPECT_EQ(ours->get_ReceiveFailReason(), ClsSocket::kClosed);
        EXPECT_TRUE(ours->ReceiveString(out, nullptr));
        EXPECT_EQ(text(out), "last line");
        EXPECT_FALSE(ours->ReceiveString(out, nullptr) || ours->get_IsConnected());
    }
    // Loops that receive lines while there is a connection come to an end.
    connectPlain();
    send(*theirs, "last line");
    theirs->Close(1, nullptr);
    EXPECT_FALSE(ours->ReceiveToCRLF(out, nullptr) || ours->get_IsConnected());
}

TEST_F(Socket, ACharacterMayLieAcrossTwoReads) {
    const struct {
        const char* charset;
        std::string wire;
    } cases[] = {
        {"utf-8", "a\xF0\x9F\x98\x80"},
        {"utf-16", binary({'a', 0, 0x3D, 0xD8, 0, 0xDE})},
        {"utf-16be", binary({0, 'a', 0xD8, 0x3D, 0xDE, 0})},
        {"utf-32", binary({'a', 0, 0, 0, 0, 0xF6, 1, 0})},
    };
    for (const auto& c : cases) {
        ours->put_StringCharset(XString(c.charset));
        deliver(c.wire.substr(0, c.wire.size() - 1));
        EXPECT_TRUE(ours->ReceiveString(out, nullptr));
        EXPECT_EQ(text(out), "a") << c.charset;
        send(*theirs, c.wire.substr(c.wire.size() - 1));
        EXPECT_TRUE(ours->ReceiveString(out, nullptr));
        EXPECT_EQ(text(out), "\xF0\x9F\x98\x80") << c.charset;
        EXPECT_TRUE(ours->SendString(XString("a\xF0\x9F\x98\x80"), nullptr));
        EXPECT_EQ(take(*theirs, c.wire.size()), c.wire);
    }
}

TEST_F(Socket, AtMostNBytesAreWholeCharacters) {
    const struct {
        const char* charset;
        std::string wire;
        int most;
        const char *first, *rest;
    } cases[] = {
        {"utf-8", "a\u20AC!", 3, "a", "\u20AC!"},          {"ansi", "a\u20AC!", 2, "a", "\u20AC!"},
        {"ansi", "\u00E9\u00E9!", 3, "\u00E9", "\u00E9!"}, {"utf-16", "a" + binary({0, '!', 0}), 3, "a", "!"},
        {"shift_jis", "a\x82\xA0!", 2, "a", "\u3042!"},    {"iso-2022-jp", "abc", 2, "ab", "c"},
    };
    for (const auto& c : cases) {
        ours->put_StringCharset(XString(c.charset));
        deliver(c.wire);
        EXPECT_TRUE(ours->ReceiveStringMaxN(c.most, out, nullptr)) << c.charset;
        EXPECT_EQ(text(out), c.first) << c.charset;
        EXPECT_TRUE(ours->ReceiveString(out, nullptr));
        EXPECT_EQ(text(out), c.rest) << c.charset;
    }
    ours->put_StringCharset(XString("utf-8"));
    deliver(binary({'a', 0, 'b'}));
    EXPECT_TRUE(ours->ReceiveString(out, nullptr));
    EXPECT_EQ(text(out), "a");
    EXPECT_TRUE(says(*ours, "warning: The text ends at a zero"));
    deliver("\u20AC");
    EXPECT_FALSE(ours->ReceiveStringMaxN(2, out, nullptr));
    EXPECT_EQ(ours->get_ReceiveFailReason(), ClsSocket::kBadArgument);
    EXPECT_EQ(take(*ours, 3), "\u20AC");
    deliver("end");
    theirs->Close(1, nullptr);
    EXPECT_TRUE(ours->ReceiveStringMaxN(9, out, nullptr));
    EXPECT_EQ(text(out), "end");
    EXPECT_FALSE(ours->ReceiveStringMaxN(9, out, nullptr));
}

TEST_F(Socket, CheckWriteableWithoutTimeLooksOnce) {
    EXPECT_EQ(ours->CheckWriteable(0, nullptr), 1);
    ours->put_MaxSendIdleMs(1);
    while (send(*ours, std::string(1 << 20, 'x'))) continue;
    EXPECT_EQ(ours->CheckWriteable(0, nullptr), 0);
    EXPECT_EQ(ours->CheckWriteable(1, nullptr), 0);
}

TEST_F(Socket, AWideMatchCountsOnlyBetweenCharacters) {
    ours->put_StringCharset(XString("utf-16"));
    send(*theirs, binary({1, 0x0D, 0, 0x0A, 0, 1, 0x0D, 0, 0x0A, 0}));
    EXPECT_EQ(line(*ours), "\u0D01\u0A00\u0100\r\n");
}

TEST_F(Socket, FailuresHaveTheirReasons) {
    Ref<ClsBinData> data(ClsBinData::createNewCls());
    data->m_data.appendStr("abc");
    EXPECT_FALSE(ours->SendBd(*data, 3, 0, nullptr));
    EXPECT_EQ(ours->get_SendFailReason(), ClsSocket::kBadArgument);
    EXPECT_FALSE(ours->ReceiveUntilMatch(XString(), out, nullptr));
    EXPECT_EQ(ours->get_ReceiveFailReason(), ClsSocket::kBadArgument);
    EXPECT_FALSE(ours->AcceptNextConnection(1, nullptr));
    EXPECT_EQ(ours->get_AcceptFailReason(), ClsSocket::kNotListening);
    EXPECT_FALSE(listener->AcceptNextConnection(1, nullptr));
    EXPECT_EQ(listener->get_AcceptFailReason(), ClsSocket::kTimedOut);

    theirs->put_UncommonOptions(XString("AbortiveClose"));
    theirs->Close(1, nullptr);
    ours->ReceiveBytes(bytes, nullptr);
    while (send(*ours, "x")) continue;
    EXPECT_TRUE(ours->get_LastMethodFailed());
    EXPECT_FALSE(send(*ours, "x"));
    EXPECT_EQ(ours->get_SendFailReason(), ClsSocket::kNotConnected);

    connectPlain();
    send(*theirs, "half");
    theirs->Close(1, nullptr);
    EXPECT_EQ(line(*ours), "failed");
    EXPECT_EQ(ours->get_ReceiveFailReason(), ClsSocket::kClosed);
    EXPECT_FALSE(ours->get_IsConnected());

    EXPECT_FALSE(ours->Connect(XString("http://"), 1, false, 50, nullptr));
    EXPECT_EQ(ours->get_ConnectFailReason(), kConnectMalformedUrl);
    EXPECT_FALSE(ours->Connect(XString("http://127.0.0.1:9/x"), 1, false, kPatientMs, nullptr));
    EXPECT_EQ(ours->get_ConnectFailReason(), kConnectRejected);
}

TEST_F(Socket, ARestartedServerGetsItsPortAgain) {
    const int port = listener->get_ListenPort();
    theirs->Close(1, nullptr);
    ours->Close(kPatientMs, nullptr);
    listener->Close(1, nullptr);
    EXPECT_TRUE(listener->BindAndListen(port, 5, nullptr));
}

TEST_F(Socket, AWaitingCallKeepsOthersOutAndCanBeStopped) {
    ours->put_HeartbeatMs(1);
    Heartbeats inside([&] {
        EXPECT_FALSE(ours->ReceiveBytes(bytes, nullptr));
        EXPECT_EQ(ours->get_ReceiveFailReason(), ClsSocket::kBusy);
        std::async(std::launch::async, [&] {
            EXPECT_TRUE(ours->get_IsConnected());
            EXPECT_FALSE(newSocket()->TakeConnection(*ours));
            ours->put_AbortCurrent(true);
        }).wait();
        return false;
    });
    EXPECT_FALSE(ours->ReceiveString(out, &inside));
    EXPECT_EQ(ours->get_ReceiveFailReason(), ClsSocket::kAborted);

    Heartbeats closing([&] { return !ours->Close(1, nullptr); });
    EXPECT_FALSE(ours->ReceiveString(out, &closing));
    EXPECT_FALSE(ours->get_IsConnected());
}

TEST_F(Socket, TheSessionLogShowsBothDirections) {
    ours->put_KeepSessionLog(true);
    ours->SendString(XString("ping"), nullptr);
    send(*theirs, "pong\r\n");
    line(*ours);
    ours->get_SessionLog(out);
    EXPECT_TRUE(out.matchesUtf8("*SendString: ping*ReceiveUntilMatch: pong*", true)) << text(out);
}

TEST_F(Socket, ASetFindsItsReadyMembersAndActsOnTheChosenOne) {
    const Ref<ClsSocket> set = newSocket();
    EXPECT_EQ(set->SelectForReading(0, nullptr), -1);
    std::vector<Ref<ClsSocket>> peers;
    for (const char* name : {"a", "b", "c", "d"}) {
        connectPlain();
        ours->put_UserData(XString(name));
        ASSERT_TRUE(set->TakeSocket(*ours));
        peers.push_back(std::move(theirs));
    }
    EXPECT_FALSE(ours->get_IsConnected());
    EXPECT_EQ(set->SelectForReading(kBriefMs, nullptr), 0);
    EXPECT_EQ(set->SelectForWriting(kPatientMs, nullptr), 4);

    send(*peers[3], "1\r\n2\r\n");
    peers[1]->Close(1, nullptr);
    while (set->SelectForReading(kPatientMs, nullptr) < 2) continue;
    set->put_SelectorReadIndex(1);
    EXPECT_EQ(line(*set), "1\r\n");
    set->put_SelectorReadIndex(0);
    EXPECT_EQ(line(*set), "failed");
    EXPECT_TRUE(says(*set, "Socket connection closed."));

    EXPECT_EQ(set->SelectForReading(0, nullptr), 1);
    set->get_UserData(out);
    EXPECT_EQ(text(out) + line(*set), "d2\r\n");
    EXPECT_EQ(set->SelectForReading(0, nullptr), 0);
    EXPECT_EQ(set->get_NumSocketsInSet(), 3);

    set->put_SelectorIndex(1);
    EXPECT_EQ(set->get_SelectorReadIndex(), -1);
    EXPECT_TRUE(set->Close(1, nullptr));
    set->get_UserData(out);
    EXPECT_EQ(text(out), "d");
}

TEST_F(Socket, ChannelsShareATunnelThatOutlivesThem) {
    const Ref<LoopbackTunnel> tunnel(new LoopbackTunnel);
    const XString host("far.test");
    const int port = listener->get_ListenPort();
    EXPECT_FALSE(ours->SshOpenChannel(host, port, false, kPatientMs, nullptr));
    ASSERT_TRUE(ours->useTunnel(*tunnel, ours->mlog()));
    EXPECT_FALSE(ours->Connect(host, 1, false, kPatientMs, nullptr));
    ASSERT_TRUE(ours->Connect(host, port, false, kPatientMs, nullptr));
    theirs = accept();
    Ref<ClsSocket> channel(ours->SshOpenChannel(host, port, false, kPatientMs, nullptr));
    ASSERT_TRUE(channel);
    ours->Close(1, nullptr);
    send(*accept(), "hi\r\n");
    EXPECT_EQ(line(*channel), "hi\r\n");
    channel.reset();
    EXPECT_EQ(tunnel->getRefCount(), 2);
    EXPECT_TRUE(ours->SshCloseTunnel(nullptr));
    EXPECT_EQ(tunnel->getRefCount(), 1);
}

TEST_F(Socket, NothingGoesRoundALostTunnel) {
    const Ref<LoopbackTunnel> tunnel(new LoopbackTunnel);
    ASSERT_TRUE(ours->useTunnel(*tunnel, ours->mlog()));
    ASSERT_TRUE(connect(*ours));
    tunnel->isLost = true;
    EXPECT_EQ(line(*ours), "failed");
    EXPECT_FALSE(connect(*ours));
    EXPECT_FALSE(connect(*ours));
    ours->SshCloseTunnel(nullptr);
    EXPECT_TRUE(connect(*ours));
}

TEST_F(Socket, TheOlderBackgroundOperations) {
    ASSERT_TRUE(listener->AsyncAcceptStart(kPatientMs));
    EXPECT_FALSE(listener->AsyncReceiveBytes());
    ASSERT_TRUE(ours->AsyncConnectStart(kHere, listener->get_ListenPort(), false, kPatientMs));
    waitFor(*listener, ClsSocket::kAsyncAccept);
    waitFor(*ours, ClsSocket::kAsyncConnect);
    theirs.reset(listener->AsyncAcceptSocket());
    ASSERT_TRUE(theirs);

    ASSERT_TRUE(ours->AsyncReceiveToCRLF());
    EXPECT_FALSE(connect(*ours));
    EXPECT_EQ(ours->get_ConnectFailReason(), kConnectAsyncInProgress);
    ASSERT_TRUE(theirs->AsyncSendString(XString("hi\r\n")));
    waitFor(*ours, ClsSocket::kAsyncReceive);
    ours->get_AsyncReceivedString(out);
    EXPECT_EQ(text(out), "hi\r\n");

    ASSERT_TRUE(ours->AsyncReceiveBytesN(5));
    ours->asyncAbort(ClsSocket::kAsyncReceive);
    waitFor(*ours, ClsSocket::kAsyncReceive);
    EXPECT_FALSE(ours->asyncSucceeded(ClsSocket::kAsyncReceive));
    ours->asyncLog(ClsSocket::kAsyncReceive, out);
    EXPECT_TRUE(out.containsSubstringUtf8("aborted"));

    waitFor(*theirs, ClsSocket::kAsyncSend);  // its bytes may arrive before it has ended
    send(*theirs, "x");
    ASSERT_TRUE(ours->AsyncReceiveBytes());
    waitFor(*ours, ClsSocket::kAsyncReceive);
    ours->get_AsyncReceivedBytes(bytes);
    EXPECT_EQ(text(bytes), "x");
}
