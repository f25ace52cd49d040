/*
 * Drives the channels of a ClsSsh client against a running SSH server: commands, shells,
 * terminals, tunnels for sockets and mail, key changes under load, and threads that share one
 * connection. The fixture holds one server and one client, and connect must have succeeded before
 * its other helpers are of use. exec starts a command on a new channel, received takes out the
 * text that has come for it, and expectEcho sends data through cat and compares what returns. The
 * last test goes below ClsSsh and works on the transport itself.
 */
#include <algorithm>
#include <thread>

#include "core/log/LogNull.h"
#include "core/progress/SocketParams.h"
#include "mail/manager/ClsRadiZiv.h"
#include "net/socket/ClsSocket.h"
#include "objects/ClsStringArray.h"
#include "peers/ScriptedServer.h"
#include "ssh/transport/SshChannel.h"
#include "SshTesting.h"

namespace {

const Text kUtf8("utf-8");

class SshChannelsPeer : public testing::Test {
  protected:
    // An ASSERT in here returns from this helper alone, which is why the tests wrap the call in
    // ASSERT_NO_FATAL_FAILURE. The config holds extra server options, each line with its own
    // newline.
    void connect(const std::string& config = "") {
        ASSERT_TRUE(server.start(config));
        ASSERT_TRUE(logsIn(ssh, server.port())) << logOf(ssh);
    }
    int exec(const std::string& command) {
        const int channel = ssh->OpenSessionChannel(nullptr);
        EXPECT_TRUE(ssh->SendReqExec(channel, Text(command), nullptr)) << logOf(ssh);
        return channel;
    }
    // Takes the text out, so the next call gives what came since. An incomplete character at the
    // end stays behind for that call.
    std::string received(int channel) {
        Text text;
        EXPECT_TRUE(ssh->GetReceivedText(channel, kUtf8, text));
        return text.str();
    }
    // All the data is sent before the reply is asked for. With several megabytes the sending must
    // also take in what cat returns, or both sides would wait for each other with full windows.
    // The EOF is what makes cat end and the channel close.
    void expectEcho(const std::string& data) {
        const int channel = exec("cat");
        Bytes back;
        ASSERT_TRUE(ssh->ChannelSendData(channel, Bytes(data), nullptr)) << logOf(ssh);
        ASSERT_TRUE(ssh->ChannelSendEof(channel, nullptr)) << logOf(ssh);
        ASSERT_TRUE(ssh->ChannelReceiveToClose(channel, nullptr)) << logOf(ssh);
        ASSERT_TRUE(ssh->GetReceivedData(channel, back)) << logOf(ssh);
        // Compared outside the macro, so that a difference doesn't print megabytes of bytes.
        EXPECT_TRUE(back.str() == data);
    }

    SshServer server;
    // Declared after the server and so destroyed before it: the client lets go while the server
    // still runs.
    const ClsRef<ClsSsh> ssh = make<ClsSsh>();
};
using SlowSshChannelsPeer = SshChannelsPeer;

TEST_F(SshChannelsPeer, CommandWithBothStreamsAndItsStatus) {
    ASSERT_NO_FATAL_FAILURE(connect());
    EXPECT_EQ(run(ssh, "echo oops >&2; exit 3"), "oops\n");
    // run gave the stderr text as its result. With this off the two streams are kept apart, and
    // stderr is fetched by its own method below.
    ssh->put_StderrToStdout(false);
    const int channel = ssh->OpenSessionChannel(nullptr);
    EXPECT_TRUE(ssh->SendReqSetEnv(channel, Text("TEST_A"), Text("one;two;"), nullptr));
    // The server refuses this variable, and the channel must remain usable for the exec that
    // follows.
    EXPECT_FALSE(ssh->SendReqSetEnv(channel, Text("OTHER"), Text("x"), nullptr));
    ASSERT_TRUE(ssh->SendReqExec(channel, Text("echo $TEST_A; echo oops >&2; exit 3"), nullptr));
    ASSERT_TRUE(ssh->ChannelReceiveToClose(channel, nullptr));
    EXPECT_FALSE(ssh->ChannelIsOpen(channel) || ssh->ChannelSendData(channel, Bytes("x"), nullptr));
    ssh->Disconnect();

    // What a channel has received outlives both its close and the connection, until
    // ChannelRelease.
    Text text;
    EXPECT_EQ(ssh->GetChannelExitStatus(channel), 3);
    EXPECT_EQ(ssh->ChannelRead(channel, nullptr), 0);
    EXPECT_TRUE(ssh->GetReceivedStderrText(channel, kUtf8, text));
    EXPECT_EQ(text.str(), "oops\n");
    // A delimiter that isn't there gives success and an empty text, and takes nothing away. Of
    // "one;two;" and its newline, 9 bytes, the next call takes the 4 up to and including the first
    // semicolon; the peek leaves the other 5 in place.
    EXPECT_TRUE(ssh->GetReceivedTextS(channel, Text("?"), kUtf8, text));
    EXPECT_TRUE(text.isEmpty());
    EXPECT_TRUE(ssh->GetReceivedTextS(channel, Text(";"), kUtf8, text));
    EXPECT_EQ(text.str(), "one;");
    EXPECT_TRUE(ssh->PeekReceivedText(channel, kUtf8, text));
    EXPECT_EQ(text.str(), "two;\n");
    EXPECT_EQ(ssh->GetReceivedNumBytes(channel), 5);
    ssh->ChannelRelease(channel);
    EXPECT_EQ(ssh->GetReceivedNumBytes(channel), -1);
    EXPECT_LOGGED(ssh, "Channel not found");
}

TEST_F(SshChannelsPeer, ReadsStopWhereTheyAreTold) {
    ASSERT_NO_FATAL_FAILURE(connect());
    ssh->put_StripColorCodes(true);
    // Each read x holds the command back until the test sends a line or EOF. The pieces are cut in
    // bad places: \303 and \274 are the two bytes of ü, and \033[3 with 1m is one colour code.
    const int channel = exec("printf 'abc\\303'; read x; printf '\\274z\\033[3'; read x; printf 1m.");
    // Four bytes are written, abc and \303. The limit of 2 leaves c and \303 for the next read,
    // which returns 2 as well.
    EXPECT_EQ(ssh->ChannelReadAndPoll2(channel, 60000, 2, nullptr), 2);
    EXPECT_EQ(ssh->ChannelRead(channel, nullptr), 2);
    EXPECT_EQ(received(channel), "abc");  // half a character stays
    // The command now waits for input, so nothing comes: the polls report that as -2,
    // WaitForChannelMessage as -1.
    EXPECT_EQ(ssh->ChannelPoll(channel, 0, nullptr), -2);
    EXPECT_EQ(ssh->ChannelReadAndPoll(channel, 10, nullptr), -2);
    EXPECT_EQ(ssh->WaitForChannelMessage(0, nullptr), -1);

    ssh->put_ReadTimeoutMs(20);
    EXPECT_FALSE(ssh->ChannelReceiveToClose(channel, nullptr));
    ssh->put_ReadTimeoutMs(0);
    Watcher aborter;
    aborter.abortsAt = 0;
    ssh->put_HeartbeatMs(10);
    // No data and no timeout ends this read. The watcher does, getting its turn through the
    // heartbeat, and the result is -1 and not the -2 of a poll that ran out of time.
    EXPECT_EQ(ssh->ChannelRead(channel, &aborter), -1);

    ASSERT_TRUE(ssh->ChannelSendString(channel, Text("\n"), kUtf8, nullptr));
    EXPECT_EQ(ssh->WaitForChannelMessage(60000, nullptr), channel);
    EXPECT_EQ(received(channel), "üz");  // and half a colour code
    // EOF ends the second read x, and the last printf completes the colour code, which is then
    // stripped and leaves the dot. The failed match below keeps what it has read.
    ASSERT_TRUE(ssh->ChannelSendEof(channel, nullptr));
    EXPECT_FALSE(ssh->ChannelSendString(channel, Text("x"), kUtf8, nullptr));
    EXPECT_FALSE(ssh->ChannelReceiveUntilMatch(channel, Text("never"), kUtf8, true, nullptr));
    EXPECT_EQ(received(channel), ".");
    while (!ssh->ChannelReceivedClose(channel)) ASSERT_EQ(ssh->ChannelRead(channel, nullptr), 0);
}

// The suite is the same fixture under a second name, so that a filter can tell the slow tests
// apart.
TEST_F(SlowSshChannelsPeer, ShellAndQuickCommands) {
    ASSERT_NO_FATAL_FAILURE(connect());
    const int shell = ssh->QuickShell(nullptr),
              slow = ssh->QuickCmdSend(Text("until [ -e go ]; do sleep 0.02; done; echo slow"), nullptr);
    const int fast = ssh->QuickCmdSend(Text("echo fast"), nullptr);
    EXPECT_EQ(ssh->QuickCmdCheck(60000, nullptr), fast);
    // -1 means that commands are running but none has finished; -2, at the end, that none is left.
    EXPECT_EQ(ssh->QuickCmdCheck(0, nullptr), -1);
    EXPECT_EQ(ssh->get_NumOpenChannels(), 2);
    EXPECT_EQ(ssh->GetChannelNumber(1), slow);

    ssh->put_CaretControl(true);
    ssh->put_StripColorCodes(true);
    // ^j goes out as a newline, which makes the shell run the line, while ^1 is no control
    // character and stays as it is. The colour code splits RESULT, so the pattern matches only if
    // codes are stripped before the search.
    ASSERT_TRUE(ssh->ChannelSendString(shell, Text("touch go; printf 'R\\033[1m%s\\n' ESULT^1^j"), kUtf8, nullptr));
    const auto patterns = make<ClsStringArray>();
    patterns->Append(Text("nothing"));
    patterns->Append(Text("result^1"));
    EXPECT_TRUE(ssh->ChannelReceiveUntilMatchN(shell, *patterns, kUtf8, false, nullptr)) << logOf(ssh);
    EXPECT_PRED2(has, received(shell), "RESULT^1");
    EXPECT_EQ(ssh->QuickCmdCheck(60000, nullptr), slow);
    EXPECT_EQ(received(slow), "slow\n");
    EXPECT_EQ(ssh->QuickCmdCheck(0, nullptr), -2);
}

TEST_F(SlowSshChannelsPeer, TerminalAndSignal) {
    ASSERT_NO_FATAL_FAILURE(connect());
    EXPECT_FALSE(ssh->SetTtyMode(Text("ECHOO"), 0));
    ASSERT_TRUE(ssh->SetTtyMode(Text("ECHO"), 1));
    // Names match in either case, and the later value wins: stty must show -echo. The modes have
    // to be set before SendReqPty, which asks for the terminal.
    ASSERT_TRUE(ssh->SetTtyMode(Text("echo"), 0));
    const int channel = ssh->OpenSessionChannel(nullptr);
    ASSERT_TRUE(ssh->SendReqPty(channel, Text("vt100"), 80, 24, 0, 0, nullptr)) << logOf(ssh);
    ASSERT_TRUE(ssh->SendReqWindowChange(channel, 99, 33, 0, 0, nullptr));
    ASSERT_TRUE(ssh->SendReqExec(channel, Text("echo $TERM; stty -a; echo done; exec cat"), nullptr));
    ASSERT_TRUE(ssh->ChannelReceiveUntilMatch(channel, Text("done"), kUtf8, true, nullptr));
    const std::string settings = received(channel);
    // The space after -echo matters, because stty also lists longer names such as echoe.
    for (const char* part : {"vt100", "rows 33; columns 99", "-echo "}) EXPECT_PRED2(has, settings, part);
    // exec has put cat in the place of the shell, so the signal ends the command itself. A command
    // ended by a signal has no exit status, hence the -1.
    ASSERT_TRUE(ssh->SendReqSignal(channel, Text("SIGTERM"), nullptr));
    ASSERT_TRUE(ssh->ChannelReceiveToClose(channel, nullptr));
    EXPECT_LOGGED(ssh, "exitSignal: TERM");
    EXPECT_EQ(ssh->GetChannelExitStatus(channel), -1);
}

TEST_F(SlowSshChannelsPeer, RefusedChannelsLeaveTheConnection) {
    ASSERT_NO_FATAL_FAILURE(connect());
    EXPECT_EQ(ssh->OpenDirectTcpIpChannel(Text("127.0.0.1"), server.peer().port(2), nullptr), -1);
    EXPECT_EQ(ssh->get_ChannelOpenFailCode(), 2);
    EXPECT_EQ(textOf(ssh, &ClsSsh::get_ChannelOpenFailReason), "Connection refused");
    EXPECT_EQ(ssh->OpenCustomChannel(Text("odd"), nullptr), -1);
    EXPECT_FALSE(ssh->get_LastMethodSuccess());
    // More than a window of a channel that nobody reads stops no other.
    const int unread = exec("yes");
    expectEcho(noise(5000000));
    // The command is still writing at this point; what arrives for a released channel must not
    // disturb the next one.
    ssh->ChannelRelease(unread);
    EXPECT_EQ(run(ssh, "echo on"), "on\n");
}

TEST_F(SlowSshChannelsPeer, LostConnectionGivesWhatHadCome) {
    ASSERT_NO_FATAL_FAILURE(connect());
    const int channel = exec("echo last; read x");
    ASSERT_TRUE(ssh->ChannelReceiveUntilMatch(channel, Text("last"), kUtf8, true, nullptr));
    // The parent of this shell is the server's process for the connection, so the kill also cuts
    // off run, whose result is ignored.
    run(ssh, "kill -9 $PPID");
    // A lost connection must not look like an orderly end: the read fails and no EOF is reported.
    EXPECT_FALSE(ssh->ChannelReceiveToClose(channel, nullptr) || ssh->get_IsConnected() ||
                 ssh->ChannelReceivedEof(channel));
    EXPECT_EQ(received(channel), "last\n");
}

TEST_F(SshChannelsPeer, SocketsUseTheConnection) {
    ASSERT_NO_FATAL_FAILURE(connect());
    // The script answers one line and ends, which is why the second ReceiveToCRLF has to fail.
    ScriptedServer far([](Conversation& c) { c.send("got " + c.readLine()); });
    const auto key = make<ClsSshKey>();
    Text line;
    ASSERT_TRUE(key->GenerateEd25519Key());
    ASSERT_TRUE(key->ToOpenSshPublicKey(line));
    server.authorize(line.str());
    // First the socket borrows the connection of ssh, then it opens one of its own and logs in
    // with the key. Neither may change the settings of ssh or close it.
    for (const bool sharesObject : {true, false}) {
        const auto socket = make<ClsSocket>();
        EXPECT_FALSE(socket->UseSsh(*make<ClsSsh>()));
        ASSERT_TRUE(sharesObject ? socket->UseSsh(*ssh)
                                 : socket->SshOpenTunnel(Text("127.0.0.1"), server.port(), nullptr) &&
                                       socket->SshAuthenticatePk(Text(SshServer::kUser), *key, nullptr))
            << logOf(socket);
        ASSERT_TRUE(socket->Connect(Text("127.0.0.1"), far.port(), false, 60000, nullptr)) << logOf(socket);
        ASSERT_TRUE(socket->SendString(Text("it\r\n"), nullptr)) << logOf(socket);
        ASSERT_TRUE(socket->ReceiveToCRLF(line, nullptr)) << logOf(socket);
        EXPECT_EQ(line.str(), "got it\r\n");
        EXPECT_FALSE(socket->ReceiveToCRLF(line, nullptr));
    }
    EXPECT_FALSE(ssh->get_StderrToStdout());
    EXPECT_TRUE(ssh->get_IsConnected());
}

TEST_F(SlowSshChannelsPeer, TlsAndMailInsideTheConnection) {
    ASSERT_NO_FATAL_FAILURE(connect());
    PeerServer tls;
    ASSERT_TRUE(
        tls.start("openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=x -keyout k -out c\n"
                  "exec openssl s_server -rev -key k -cert c -accept 127.0.0.1:{port}"));
    const auto socket = make<ClsSocket>();
    socket->put_RequireSslCertVerify(false);
    Text line;
    ASSERT_TRUE(socket->UseSsh(*ssh)) << logOf(socket);
    ASSERT_TRUE(socket->Connect(Text("127.0.0.1"), tls.port(), true, 60000, nullptr)) << logOf(socket);
    ASSERT_TRUE(socket->SendString(Text("abc\n"), nullptr)) << logOf(socket);
    ASSERT_TRUE(socket->ReceiveUntilMatch(Text("\n"), line, nullptr)) << logOf(socket);
    EXPECT_EQ(line.str(), "cba\n");

    ScriptedServer pop3(ScriptedServer::lines({"+OK\r\n"}));
    const auto mail = make<ClsRadiZiv>();
    mail->put_MailHost(Text("127.0.0.1"));
    mail->put_MailPort(pop3.port());
    ASSERT_TRUE(mail->UseSsh(*ssh));
    // Switched on after the TLS socket has connected, so the confirmation found below can come
    // only from the mail connection.
    ssh->put_KeepSessionLog(true);
    EXPECT_TRUE(mail->VerifyPopConnection(nullptr)) << logOf(mail);
    EXPECT_PRED2(has, textOf(ssh, &ClsSsh::get_SessionLog), "CHANNEL_OPEN_CONFIRMATION");
}

TEST_F(SlowSshChannelsPeer, NewKeysUnderTrafficBothWays) {
    for (const bool compresses : {false, true}) {
        // Compression is agreed on in the handshake, so it must be set before connect.
        ssh->put_EnableCompression(compresses);
        ssh->put_KeepSessionLog(true);
        ASSERT_NO_FATAL_FAILURE(connect("RekeyLimit 1M\n"));
        // Removes the NEWKEYS of the first key exchange. The one found later then proves an
        // exchange during the 15,000,000 bytes of the echo.
        ssh->ClearSessionLog();
        expectEcho(noise(12000000) + std::string(3000000, 'x'));
        EXPECT_PRED2(has, textOf(ssh, &ClsSsh::get_SessionLog), "SSH< Received NEWKEYS");
        StringBuffer cipher, mac, compression;
        ssh->transport()->getCurrentAlgs(cipher, mac, compression);
        EXPECT_STREQ(compression.getString(), compresses ? "zlib@openssh.com" : "none");
    }
}

TEST_F(SlowSshChannelsPeer, AnswersTheServerThatAsksWhetherWeLive) {
    ASSERT_NO_FATAL_FAILURE(connect("ClientAliveInterval 1\nClientAliveCountMax 2\n"));
    // The server gives up on a client that leaves two questions in a row unanswered, one second
    // apart; 4.5 seconds of silence outlast that.
    EXPECT_EQ(run(ssh, "sleep 4.5; echo alive"), "alive\n");
    // Its questions don't count as life on the channel.
    ssh->put_IdleTimeoutMs(2500);
    EXPECT_PRED2(has, run(ssh, "sleep 100"), "timed out");
}

// One thread has a channel that it never reads, and one has a whole connection inside.
TEST_F(SlowSshChannelsPeer, EightThreadsOnOneConnection) {
    ASSERT_NO_FATAL_FAILURE(connect("RekeyLimit 4M\n"));
    const SshTransportRef transport = ssh->transport();
    const auto echo = [&](unsigned int seed) {
        SocketParams params(nullptr);
        LogNull log;
        SshReadParams read;
        read.setIdleTimeoutMs(120000);
        SshTransport::OpenResult opened;
        StringBuffer reason;
        Bytes command, back;
        // The payload of an exec request is the command as an SSH string, with its length in
        // front.
        SshMessage::pack_string(seed ? "cat" : "yes", command);
        ASSERT_TRUE(transport->openChannel(SshChannel::createNewObject(), opened, reason, read, params, log));
        ASSERT_TRUE(transport->sendChannelRequest(opened.channelNum, "exec", true, command, read, params, log));
        if (!seed) return;
        const std::string data = noise(5000000, seed);
        // Set before the first send, since the sends get the same read and data may come back
        // while they run.
        read.m_target = &back;
        // The sizes go 1, 3, 9 up to 531441, then 1594323 % 700001 = 194321, and so on, to hit
        // many packet and window boundaries. 3 and 700001 share no factor, so n becomes 0 only
        // when all is sent.
        for (size_t at = 0, n = 1; at < data.size(); at += n, n = std::min(n * 3 % 700001, data.size() - at))
            ASSERT_TRUE(transport->channelSendData2(opened.channelNum, data.data() + at, n, read, params, log));
        ASSERT_TRUE(transport->sendChannelEof(opened.channelNum, read, params, log));
        while (!read.m_eof) ASSERT_TRUE(transport->readChannelData2(opened.channelNum, true, read, params, log));
        EXPECT_TRUE(back.str() == data);
        transport->releaseChannel(opened.channelNum);
    };
    std::vector<std::thread> threads;
    for (unsigned int seed = 0; seed < 7; ++seed) threads.emplace_back(echo, seed);
    const auto inner = make<ClsSsh>();
    // EXPECT and not ASSERT from here to the join: an early return would destroy running threads,
    // and that ends the whole process.
    EXPECT_TRUE(inner->ConnectThroughSsh(*ssh, Text("127.0.0.1"), server.port(), nullptr));
    EXPECT_TRUE(inner->AuthenticatePw(Text(SshServer::kUser), Text(SshServer::kPassword), nullptr));
    const int channel = inner->OpenSessionChannel(nullptr);
    EXPECT_TRUE(inner->SendReqExec(channel, Text("cat"), nullptr)) << logOf(inner);
    EXPECT_TRUE(inner->ChannelSendData(channel, Bytes(noise(9000000)), nullptr)) << logOf(inner);
    EXPECT_TRUE(inner->ChannelSendEof(channel, nullptr)) << logOf(inner);
    EXPECT_TRUE(inner->ChannelReceiveToClose(channel, nullptr)) << logOf(inner);
    EXPECT_EQ(inner->GetReceivedNumBytes(channel), 9000000);
    for (std::thread& thread : threads) thread.join();
}

}  // namespace
