/*
 * Runs real loopback connections through connect, send, receive, close and reset, and checks how
 * each outcome is told apart: timeout, abort, orderly end or fatal error. The fixture holds a
 * listener and the two ends of one connection, with ours as the end mostly under test. The verdict
 * of a call lies in the shared params, so it has to be read before the next call. Most tests run
 * both ends on one thread and use heartbeats to act while a call is waiting.
 */
#include <thread>

#include "core/log/LogNull.h"
#include "core/platform/Portable.h"
#include "core/platform/Psdk.h"
#include "net/NetTest.h"
#include "net/tcp/SocketDataReceiver.h"

struct TcpTest : NetTest {
    void SetUp() override { connectAt("127.0.0.1", "127.0.0.1"); }
    // May be called again to replace the connection. An assertion that fails here returns from
    // this helper alone, not from the test that called it.
    void connectAt(const char* listenAt, const char* host) {
        _clsTcp listening;
        listening.m_clientIpAddress.setString(listenAt);
        listening.m_preferIpv6 = strchr(listenAt, ':');
        // Port 0 lets the system choose a free one, which listenOnPort writes back for the connect
        // below.
        port = 0;
        ASSERT_TRUE(listener.listenOnPort(listening, port, 5, params, log));
        // This can finish before anyone accepts, because the system completes the handshake for a
        // listening socket and queues the connection.
        ASSERT_TRUE(ours.connectSocket(host, port, options, params, log));
        ASSERT_TRUE(listener.acceptNextConnection(theirs, false, kPatientMs, params, log));
    }
    bool send(ZelvaneSocket& from, const std::string& bytes, unsigned int ms = kPatientMs, bool noWait = false) {
        return from.sockSend(bytes.data(), static_cast<unsigned int>(bytes.size()), 0, noWait, ms, numSent, log,
                             params);
    }
    std::string receive(unsigned int ms = kPatientMs) {
        char bytes[100];
        unsigned int n = sizeof bytes;
        // A failure comes back as the word itself, so no test may send "failed" as its data.
        return ours.sockRecv_nb(bytes, n, false, ms, params, log) ? std::string(bytes, n) : "failed";
    }
    void resetTheirs() {
        LogNull abortive;
        // The option travels in the log object and makes the close a reset instead of an orderly
        // end.
        abortive.setUncommonOptions("AbortiveClose");
        theirs.terminateConnection(true, 0, nullptr, abortive);
        // Waits until the reset has arrived, or the caller might still find a healthy connection.
        ours.waitReadableMsHB(kPatientMs, params, log);
    }
    void narrowThePipe() {
        // With small buffers at both ends the system cannot swallow the 4 MiB of kTooMuch, so a
        // send blocks while nobody reads.
        ours.setSoSndBuf(8192, log);
        theirs.setSoRcvBuf(8192, log);
    }

    ZelvaneSocket listener, ours, theirs;
    int port = 0;
    unsigned int numSent = 0;
    const std::string kTooMuch = std::string(4 << 20, 'x');
};

TEST_F(TcpTest, HostsAreTakenLeniently) {
    for (const char* host : {"LocalHost", " http://127.0.0.1/ ", "127.000.0.01"}) {
        connectAt("127.0.0.1", host);
        EXPECT_EQ(text(ours.m_lastConnectedIp), "127.0.0.1") << host;
    }
}

TEST_F(TcpTest, Ipv6) {
    options.m_preferIpv6 = true;
    options.m_clientIpAddress.setString("::1");
    // A trial listen finds out whether ::1 can be used at all; connectAt then opens a listener of
    // its own.
    if (!listener.NewSocketAndListen(options, log)) GTEST_SKIP() << "This machine has no IPv6 loopback.";
    connectAt("::1", "[::1]");
    StringBuffer ip;
    int peerPort = 0;
    EXPECT_TRUE(ours.GetPeerName(ip, peerPort));
    EXPECT_EQ(text(ip) + " " + std::to_string(peerPort), "::1 " + std::to_string(port));
}

TEST_F(TcpTest, FailedConnectsSayWhy) {
    // The host " / " is empty once trimmed. The port above 65535 must not wrap round to the
    // listener: 50000 + 65536 is 115536, whose low 16 bits are 50000 again, and that connect would
    // succeed.
    const struct {
        const char* host;
        int port;
        const char* from;
        int reason;
    } cases[] = {
        {" / ", port, "", kConnectEmptyHost},
        {"127.0.0.1", 1, "", kConnectRejected},
        {"127.0.0.1", port + 65536, "", kConnectRejected},
        {"a\r\nb", port, "", kConnectDnsFailed},
        {"127.0.0.1", port, "nonsense", kConnectInternalError},
    };
    for (const auto& c : cases) {
        ZelvaneSocket socket;
        options.m_clientIpAddress.setString(c.from);
        EXPECT_FALSE(socket.connectSocket(c.host, c.port, options, params, log));
        EXPECT_EQ(params.m_connectFailReason, c.reason) << c.host << c.port;
        EXPECT_TRUE(socket.isInvalidSocket());
    }
}

TEST_F(TcpTest, WaitsTimeOutAndCanBeAborted) {
    narrowThePipe();
    ZelvaneSocket next;
    const std::function<bool(unsigned int)> waits[] = {
        [&](unsigned int ms) { return receive(ms) != "failed"; },
        [&](unsigned int ms) { return send(ours, kTooMuch, ms); },
        [&](unsigned int ms) { return listener.acceptNextConnection(next, false, ms, params, log); },
    };
    for (const auto& wait : waits) {
        // The monitor of the previous round died with its Heartbeats object, so the pointer must
        // be cleared before the next wait.
        params.m_progressMonitor = nullptr;
        EXPECT_FALSE(wait(kBriefMs));
        EXPECT_TRUE(params.hasOnlyTimeout());
        Heartbeats abortAtOnce([] { return true; });
        params.m_progressMonitor = &abortAtOnce.monitor;
        // With 0 as the time, no timeout may end the wait before the abort does.
        EXPECT_FALSE(wait(0));
        EXPECT_TRUE(params.m_aborted);
    }
    params.m_progressMonitor = nullptr;
    // Without waiting, a full pipe is reported as would-block, and the connection must survive
    // that.
    EXPECT_FALSE(send(ours, kTooMuch, 0, true));
    EXPECT_TRUE(params.m_sendWouldBlock);
    EXPECT_TRUE(ours.sockIsConnected(log));
}

TEST_F(TcpTest, ACloseIsAnOrderlyEndHoweverItIsFound) {
    send(theirs, "last");
    theirs.ensureSocketClosed();
    // Bytes sent before the close are still delivered; the end shows after them.
    EXPECT_EQ(receive(), "last");
    ours.waitReadableMsHB(kPatientMs, params, log);
    EXPECT_FALSE(ours.sockIsConnected(log));
    EXPECT_EQ(receive(), "failed");
    EXPECT_TRUE(params.m_connectionClosed);
    EXPECT_FALSE(params.m_fatalError);
}

TEST_F(TcpTest, AResetNeverIs) {
    // Whichever call meets the reset first must notice it, and the receive that follows must still
    // report a reset, not an orderly end.
    const std::function<bool()> finders[] = {
        [&] { return receive() != "failed"; },
        [&] { return ours.sockIsConnected(log); },
        [&] { return send(ours, "x"); },
    };
    for (const auto& findsAllWell : finders) {
        // The trace shows the index of the finder, 0 to 2.
        SCOPED_TRACE(&findsAllWell - finders);
        connectAt("127.0.0.1", "127.0.0.1");
        resetTheirs();
        EXPECT_FALSE(findsAllWell());
        EXPECT_EQ(receive(), "failed");
        // Wine's recv answers a reset with 0 and no error, whoever sent it; only its send tells.
        if (kIsWindows && &findsAllWell != std::end(finders) - 1) continue;
        EXPECT_TRUE(params.m_fatalError);
        EXPECT_FALSE(params.m_connectionClosed);
        EXPECT_EQ(params.m_socketErrorKind, SocketParams::kReset);
    }
}

TEST_F(TcpTest, SendingToAPeerThatHasGoneRaisesNoSignal) {
    // The first sends may still succeed, since the peer's refusal comes back later, so the loop
    // goes on until one fails. On POSIX systems such a send raises SIGPIPE unless it is
    // suppressed, and that would end the whole test program.
    theirs.ensureSocketClosed();
    while (send(ours, "x")) continue;
    EXPECT_TRUE(params.m_fatalError);
    EXPECT_TRUE(logged("The connection is lost: ") && logged("Error sending on socket (1)"));
}

TEST_F(TcpTest, ACloseFromAnotherThreadEndsAWait) {
    std::thread closer;
    Heartbeats startCloser([&] {
        // Starting the thread from a heartbeat ensures that the receive is already waiting. Later
        // beats find the thread joinable and start no second one.
        if (!closer.joinable()) closer = std::thread([&] { ours.ensureSocketClosed(); });
        return false;
    });
    params.m_progressMonitor = &startCloser.monitor;
    EXPECT_EQ(receive(0), "failed");
    EXPECT_TRUE(params.m_fatalError);
    EXPECT_FALSE(params.m_connectionClosed);
    // A std::thread destroyed while still joinable terminates the program.
    closer.join();
}

TEST_F(TcpTest, LinesAreTakenToTheirEndAndNoFurther) {
    // The lone line feed after A ends nothing, so the first read takes "A\nB\r\n". The last read
    // is limited to 4 bytes: it takes "cdef", fails for want of a semicolon and leaves "rest" to
    // be received.
    send(theirs, "A\nB\r\nH: 1\r\nI: 2\r\n\r\nab;cdefrest");
    StringBuffer line, header, field, tooLong;
    EXPECT_TRUE(ours.ReadToNextCRLF(line, kPatientMs, log, params));
    EXPECT_TRUE(ours.ReadToDoubleCRLF(header, kPatientMs, log, params));
    EXPECT_TRUE(ours.ReadUntilByte(field, ';', kPatientMs, log, params));
    EXPECT_FALSE(ours.ReadUntilByte(tooLong, ';', kPatientMs, log, params, 4));
    EXPECT_EQ(text(line) + "|" + text(header) + "|" + text(field) + "|" + receive(),
              "A\nB\r\n|H: 1\r\nI: 2\r\n\r\n|ab;|rest");
}

TEST_F(TcpTest, AnAnswerReachesASenderWhoIsStuck) {
    struct : SocketDataReceiver {
        bool handleReceivedData(const unsigned char* data, unsigned int n, bool& abort, SocketParams&,
                                LogBase&) override {
            answer.assign(data, data + n);
            // Sets the abort flag and returns true in one step; the abort is what ends the blocked
            // send.
            return abort = true;
        }
        std::string answer;
    } receiver;
    narrowThePipe();
    Heartbeats refuse([&] {
        // The blocked send is using params, so the peer's answer needs its own.
        SocketParams own(nullptr);
        // numSent is the count the running send keeps, so the answer goes out once some bytes have
        // left. Later beats may repeat it, hence the comparison of the first three characters.
        if (numSent > 0) theirs.tcpSendString("413", 0, false, kPatientMs, log, own);
        return false;
    });
    params.m_progressMonitor = &refuse.monitor;
    params.m_dataReceiver = &receiver;
    EXPECT_FALSE(send(ours, kTooMuch));
    EXPECT_EQ(receiver.answer.substr(0, 3), "413");
}

TEST_F(TcpTest, ThrottlesHoldBothDirectionsBack) {
    const std::string bytes(60000, 'x');
    std::string room = bytes;
    const auto msFor = [&](const std::function<bool()>& transfer) {
        const unsigned int start = Psdk::getTickCount();
        // A failed transfer counts as 0 ms and so misses the lower bound.
        return transfer() ? Psdk::getTickCount() - start : 0;
    };
    theirs.setMaxSendBandwidth(500000);
    ours.setMaxRecvBandwidth(200000);
    // 60,000 bytes take 120 ms at 500,000 a second, and 300 ms at the 200,000 allowed for
    // receiving. The send ends before the receive starts, so the bytes must fit into the system's
    // buffers, and neither time includes the other.
    EXPECT_GE(msFor([&] { return send(theirs, bytes); }), 80u);
    EXPECT_GE(msFor([&] { return ours.sockRecvN_buf(room.data(), 60000, kPatientMs, params, log); }), 150u);
}

TEST_F(TcpTest, PortsInUseArePassedOver) {
    options.m_clientIpAddress.setString("127.0.0.1");
    ZelvaneSocket second;
    int found = -1;
    // The fixture's listener holds this port, so a range of that one port has nothing to offer.
    EXPECT_FALSE(second.NewSocketAndListenAtPortRange(options, port, port, 1, found, log));
    EXPECT_TRUE(second.isInvalidSocket());
    ASSERT_TRUE(second.NewSocketAndListenAtPortRange(options, port - 40, port, 1, found, log));
    EXPECT_TRUE(found >= port - 40);
    EXPECT_TRUE(found < port);
}

TEST_F(TcpTest, WakeOnLanSendsTheMagicPacket) {
    NetHandle sleeper = kNoNetHandle;
    NetAddress address;
    address.parse("127.0.0.1");
    // These calls return 0 for success, so the chain stops at the first error. Binding leaves the
    // choice of port to the system, and ownAddress then writes it into address.
    ASSERT_FALSE(NetSystem::open(address.family, NetSystem::kDatagram, sleeper) || NetSystem::bind(sleeper, address) ||
                 NetSystem::ownAddress(sleeper, address));
    // Five bytes are too few for a hardware address, and below five are refused as a password. Had
    // either call sent something, it would be the first packet read and fail the comparison.
    EXPECT_FALSE(ZelvaneSocket::SendWakeOnLan("6162636465", address.port, "127.0.0.1", "", log));
    EXPECT_FALSE(ZelvaneSocket::SendWakeOnLan("616263646566", address.port, "127.0.0.1", "3132333435", log));
    EXPECT_TRUE(ZelvaneSocket::SendWakeOnLan("616263646566", address.port, "127.0.0.1", "31323334", log));

    NetWaitEntry entry{sleeper};
    int numReady = 0;
    char packet[200];
    unsigned int size = 0;
    NetSystem::wait(&entry, 1, NetSystem::kReadable, kPatientMs, numReady);
    NetSystem::receive(sleeper, packet, sizeof packet, size);
    NetSystem::close(sleeper);
    // Six bytes of FF, the address 16 times and the four of the password make 6 + 96 + 4 = 106
    // bytes.
    std::string expected(6, '\xFF');
    for (int i = 0; i < 16; ++i) expected += "abcdef";
    EXPECT_EQ(std::string(packet, size), expected + "1234");
}
