// Both ends are ours; some tests stand between them and meddle with the records.
#include <future>
#include <thread>

#include "core/log/LogNull.h"
#include "net/tcp/SocketDataReceiver.h"
#include "net/tls/TlsEnd.h"
#include "peers/ScriptedServer.h"
#include "support/Hex.h"

namespace {

// The server takes SSL 3.0 and everything above, so the client's `protocol` alone decides the
// version, while both ends get the same `ciphers`. The server serves before the client exists in
// use, because shakeHands reads its port.
struct Pair {
    explicit Pair(const char* protocol = "", const char* ciphers = "")
        : server("SSL 3.0 or higher", ciphers), client(protocol, ciphers) {
        server.serve(TestCa::shared().rsaLeaf());
    }
    // Each end of a handshake waits for the other, so the server accepts on a thread of its own
    // while the client connects here. A `port` of 0 means straight to the server; a test passes
    // the port of its go-between instead. The result is true when both ends succeeded.
    bool shakeHands(int port = 0) {
        auto accepted = std::async(std::launch::async, [&] { return server.accept(); });
        const bool connected = client.connect(port ? port : server.port);
        return accepted.get() && connected;
    }
    TlsEnd server, client;
};

// Passes a connection on, and lets `meddle` send in place of each record of the server's. It ends when that says no.
ScriptedServer::Script between(int serverPort, std::function<bool(std::string record, Conversation& client)> meddle) {
    // The copies matter, since the script runs after this function has returned. What `meddle`
    // itself holds by reference must still outlive the go-between.
    return [=](Conversation& client) {
        const auto server = Conversation::connectTo(serverPort);
        // The client's bytes go up unchanged while records come down below. One thread doing both
        // in turn would hang whenever the other side was due to speak.
        std::thread upwards([&] {
            for (std::string bytes; !(bytes = client.readSome()).empty();) server->send(bytes);
            server->endSending();
        });
        // A record header is type, two bytes of version and two of length, the high byte first: 01
        // 02 at the end means 1 << 8 | 2 = 258 bytes to follow. Fewer than five bytes mean that
        // the server has ended.
        for (std::string header; (header = server->read(5)).size() == 5;) {
            if (!meddle(header + server->read(bytesOf(header)[3] << 8 | bytesOf(header)[4]), client)) break;
        }
        // This must precede the join. The upward thread runs until the client stops sending, and a
        // client that waits for the end of the data would not stop before it sees one.
        client.endSending();
        upwards.join();
    };
}

TEST(SlowTlsChannelPeer, CarriesRecordsOfEverySizeUnderEveryKindOfProtection) {
    using Sizes = std::vector<size_t>;
    // Where a record's last bytes are the next one's first vector, a write begins with a record of one byte.
    const Sizes chained = {1, 16384, 16384, 7231}, others = {16384, 16384, 7232};
    // Both lists of sizes add up to the 40000 bytes sent below: 1 + 16384 + 16384 + 7231 and 16384
    // + 16384 + 7232. The block ciphers of SSL 3.0 and TLS 1.0 are the chained ones; RC4 has no
    // blocks, and later versions give each record its own vector.
    const std::tuple<const char*, const char*, Sizes> rows[] = {
        {"SSL 3.0", "TLS_RSA_WITH_RC4_128_MD5", others},
        {"SSL 3.0", "TLS_DHE_RSA_WITH_DES_CBC_SHA", chained},
        {"TLS 1.0", "aes128", chained},
        {"TLS 1.1", "aes128", others},
        {"TLS 1.2", "TLS_ECDHE_RSA_WITH_AES_256_CBC_SHA384", others},
        {"TLS 1.2", "TLS_DHE_RSA_WITH_AES_256_GCM_SHA384", others},
        {"TLS 1.2", "", others}};
    for (const auto& [protocol, ciphers, sizes] : rows) {
        Pair pair(protocol, ciphers);
        ASSERT_TRUE(pair.shakeHands()) << pair.client.text() << pair.server.text();
        // Nineteen sizes in a row pass through every remainder of an 8 or 16 byte block, so each
        // length of padding up to a block occurs.
        for (size_t size = 1; size < 20; ++size) {
            ASSERT_TRUE(pair.client.send(someData(size)));
            ASSERT_EQ(pair.server.receive(size), someData(size)) << ciphers;
        }
        // Sending nothing has to succeed and leave no trace: the first size read below must
        // already belong to the 40000 bytes.
        ASSERT_TRUE(pair.server.send(""));
        ASSERT_TRUE(pair.server.send(someData(40000)));
        for (size_t size : sizes) EXPECT_EQ(pair.client.receive(1).size(), size) << protocol << ciphers;
    }
}

TEST(SlowTlsChannelPeer, DamagedRecordsAreNeverTheEndOfTheData) {
    // The first two rows cut the record, once in its body and once in its header. The next two
    // flip a bit in the last byte and in the version, which the MAC covers too. Setting 0x80 in
    // the length adds 32768, more than a record may hold. The last row puts an unprotected
    // farewell in the record's place, which must not pass for a real one.
    const struct {
        std::function<std::string(std::string)> change;
        const char* error;
    } rows[] = {{[](std::string r) { return r.substr(0, r.size() - 1); }, "in the middle of a TLS record"},
                {[](std::string r) { return r.substr(0, 3); }, "in the middle of a TLS record"},
                {[](std::string r) { return r.back() ^= 1, r; }, "bad record mac"},
                {[](std::string r) { return r[2] ^= 1, r; }, "bad record mac"},
                {[](std::string r) { return r[3] |= 0x80, r; }, "record overflow"},
                {[](std::string) { return fromHex("1503030002 0100"); }, "bad record mac"}};
    for (const char* ciphers : {"gcm", "aes128"}) {
        for (const auto& row : rows) {
            Pair pair("", ciphers);
            int numData = 0;
            ScriptedServer meddler(between(pair.server.port, [&](std::string record, Conversation& client) {
                // Type 23 is application data. Handshake records leave the count at 0 and pass,
                // "first" makes it 1 and passes, "second" makes it 2 and is changed.
                numData += record[0] == 23;
                // The send stands before the count, so the damaged record still goes out before
                // the false result ends the connection. For a shortened record that end is what
                // the client runs into.
                return client.send(numData == 2 ? row.change(record) : record) && numData < 2;
            }));
            ASSERT_TRUE(pair.shakeHands(meddler.port()));
            ASSERT_TRUE(pair.server.send("first"));
            ASSERT_TRUE(pair.server.send("second"));
            EXPECT_EQ(pair.client.receive(), "first");
            // Without the fatal error a caller could take "first" for the whole message.
            EXPECT_TRUE(pair.client.params.m_fatalError) << pair.client.text();
            EXPECT_TRUE(pair.client.logged(row.error)) << pair.client.text();
            EXPECT_FALSE(pair.client.send("more"));
        }
    }
}

TEST(TlsChannelPeer, ATimeOutInsideARecordLosesNothing) {
    Pair pair;
    std::promise<void> timedOut;
    ScriptedServer meddler(between(pair.server.port, [&](std::string record, Conversation& client) {
        // Handshake records go through untouched; the test is about the one data record.
        if (record[0] != 23) return client.send(record);
        // Nine bytes are the header and four bytes of the body, so the client knows how much is
        // missing.
        client.send(record.substr(0, 9));
        // A promise gives out its future once, so this works for a single data record, which is
        // what the test sends.
        timedOut.get_future().wait();
        return client.send(record.substr(9));
    }));
    ASSERT_TRUE(pair.shakeHands(meddler.port()));
    ASSERT_TRUE(pair.server.send("whole"));
    TlsEnd& client = pair.client;
    DataBuffer none;
    // Waiting first makes sure that part of the record has arrived. Otherwise the poll could time
    // out with nothing read, and the test would prove nothing.
    EXPECT_TRUE(client.channel.waitForDataHB(kPatienceMs, client.params, client.log));
    EXPECT_FALSE(client.channel.scReceiveBytes(none, ZelvaneSocket::kPollOnce, client.params, client.log));
    EXPECT_TRUE(client.params.hasOnlyTimeout());
    timedOut.set_value();
    // The server closes before the client reads on. The rest of the record must still be
    // delivered, followed by a close that is no error but had no farewell.
    pair.server.channel.scCloseSocket(pair.server.log, true);
    EXPECT_EQ(client.receive(), "whole");
    EXPECT_TRUE(client.params.m_connectionClosed);
    EXPECT_FALSE(client.params.m_fatalError);
    EXPECT_FALSE(client.params.m_tlsCloseNotifyReceived);
}

TEST(TlsChannelPeer, TakesMessagesInPiecesButNothingOutOfTurn) {
    using Change = std::function<std::string(const std::string&)>;
    // Puts the bytes of `hex` in front of the handshake message of the given type. A record's type
    // is byte 0, and 22 is a handshake; the message type is byte 5, the first after the header. 2
    // is ServerHello, 11 Certificate and 12 ServerKeyExchange.
    auto before = [](int type, const std::string& hex) -> Change {
        return [=](const std::string& r) { return r[0] == 22 && r[5] == type ? fromHex(hex) + r : r; };
    };
    std::string warnings;
    for (int i = 0; i < 33; ++i) warnings += "1503030002 0170";
    // A null text means that the handshake must succeed. The first row gives each byte a record of
    // its own, so a body of 4 bytes becomes 4 records of 6. In the "too long" row the message
    // announces 0x040001 = 262145 bytes. The last row writes over bytes 35 to 42, the end of the
    // server's random: 5 of record header, 4 of message header, 2 of version, then 24 of the
    // random.
    const std::pair<Change, const char*> rows[] = {
        {[](const std::string& r) {
             std::string pieces;
             for (char byte : r.substr(5)) pieces += r.substr(0, 3) + fromHex("0001") + byte;
             return pieces;
         },
         nullptr},
        {before(11, "1603030004 00000000 1503030002 0170"), nullptr},
        {before(11, "1703030002 6869"), "before the handshake was finished"},
        {before(12, "1403030001 01"), "Expected ServerKeyExchange"},
        {before(12, "1603030004 0e000000"), "Expected ServerKeyExchange"},
        {before(11, "1603030004 0b040001"), "too long"},
        {before(11, warnings), "Too many TLS records"},
        {[](std::string r) { return r[5] == 12 ? r.back() ^= 1, r : r; }, "signature was not valid"},
        {[](std::string r) { return r[5] == 2 ? r.replace(35, 8, "DOWNGRD\1") : r; }, "supports a higher TLS version"}};
    for (const auto& row : rows) {
        Pair pair;
        // After the server's ChangeCipherSpec the bodies are encrypted, and byte 5 no longer tells
        // a message type. From the first record that is no handshake on, all pass unchanged.
        bool isProtected = false;
        ScriptedServer meddler(between(pair.server.port, [&](std::string record, Conversation& client) {
            isProtected |= record[0] != 22;
            return client.send(isProtected ? record : row.first(record));
        }));
        EXPECT_EQ(pair.shakeHands(meddler.port()), !row.second) << pair.client.text();
        EXPECT_TRUE(!row.second || pair.client.logged(row.second)) << pair.client.text();
        // The go-between is destroyed before the pair and reads until the server's side ends, so
        // that end is brought about here.
        pair.server.channel.scCloseSocket(pair.server.log, true);
    }
}

TEST(TlsChannelPeer, WhatIsBrokenMustBeNamedAtBothEnds) {
    for (const auto& [protocol, ciphers] : {std::pair("SSL 3.0", ""), {"", "TLS_RSA_WITH_RC4_128_SHA"}}) {
        Pair pair(protocol, ciphers);
        EXPECT_TRUE(pair.shakeHands()) << pair.client.text();
        for (const bool byServer : {false, true}) {
            Pair half(protocol, ciphers);
            // Pair gives its server "SSL 3.0 or higher", which already names the old version. Here
            // each end gets the row's own text, and then one of them is emptied.
            half.server.options.put_SslProtocol(XString(protocol));
            TlsEnd& silent = byServer ? half.client : half.server;
            silent.options.put_SslProtocol(XString());
            silent.options.put_SslAllowedCiphers(XString());
            EXPECT_FALSE(half.shakeHands()) << protocol << ciphers << byServer;
        }
    }
}

TEST(TlsChannelPeer, AnUnknownVersionIsTheDefaultWithAWarning) {
    for (const auto& [name, isKnown] : {std::pair("TLSv1.2", true), {"TLS 1.4 or higher", false}}) {
        Pair pair("");
        pair.client.options.put_SslProtocol(XString(name));
        EXPECT_TRUE(pair.shakeHands()) << pair.client.text();
        // The handshake succeeds in both rows; the warning is what tells them apart.
        EXPECT_EQ(pair.client.logged("\"TLS 1.4 or higher\" names no TLS versions"), !isKnown) << pair.client.text();
    }
}

TEST(TlsChannelPeer, AServerThatCouldDoBetterSaysSoInItsRandom) {
    const std::tuple<const char*, const char*, bool> rows[] = {
        {"", "TLS 1.1", true}, {"", "TLS 1.2", false}, {"TLS 1.1 or lower", "TLS 1.1", false}};
    for (const auto& [ours, theirs, isMarked] : rows) {
        Pair pair(theirs);
        pair.server.options.put_SslProtocol(XString(ours));
        std::string end;
        ScriptedServer meddler(between(pair.server.port, [&](std::string record, Conversation& client) {
            // The server's first record is its ServerHello, whose random ends with the eight bytes
            // from 35 on.
            if (end.empty()) end = record.substr(35, 8);
            return client.send(record);
        }));
        EXPECT_TRUE(pair.shakeHands(meddler.port())) << pair.client.text();
        // The length of 8 takes in the literal's closing zero, which is the marker's last byte
        // when a server settles for TLS 1.1 or less. A server limited to TLS 1.1 did its best and
        // must not set it.
        EXPECT_EQ(end == std::string("DOWNGRD", 8), isMarked) << ours << theirs;
        pair.server.channel.scCloseSocket(pair.server.log, true);
    }
}

TEST(TlsChannelPeer, AnSsl3ClientSaysByAnAlertThatItHasNoCertificate) {
    Pair pair("SSL 3.0");
    // An accepted CA makes the server ask for a certificate. SSL 3.0 answers with an alert where
    // TLS sends an empty Certificate message.
    pair.server.channel.addAcceptedCA("CN=Some Root");
    EXPECT_FALSE(pair.shakeHands());
    EXPECT_EQ(pair.server.reason(), Reason::kClientCertificate);
    EXPECT_TRUE(pair.server.logged("descrip: no certificate")) << pair.server.text();
}

TEST(TlsChannelPeer, LeavesTlsWithAllThatCameBeforeAndBehind) {
    Pair pair;
    ASSERT_TRUE(pair.shakeHands());
    TlsEnd &client = pair.client, &server = pair.server;
    unsigned int numSent = 0;
    ASSERT_TRUE(server.send("secret, "));
    ASSERT_TRUE(server.channel.sendCloseNotify(kPatienceMs, server.params, server.log));
    // This goes through the endpoint below the TLS layer, so the five bytes travel unprotected
    // right behind the farewell.
    ASSERT_TRUE(
        server.channel.endpoint().tlsSendBytes2(bytesOf("plain"), 5, kPatienceMs, numSent, server.log, server.params));
    DataBuffer unread;
    ASSERT_TRUE(client.channel.leaveTls(unread, kPatienceMs, client.params, client.log)) << client.text();
    // "secret, " and "plain" are 8 + 5 = 13 bytes. leaveTls may have read some of the plain ones
    // along with the farewell, so the read asks for what is still missing.
    client.channel.endpoint().tlsRecvN(13 - unread.getSize(), unread, kPatienceMs, client.params, client.log);
    EXPECT_EQ(toHex(unread), toHex("secret, plain"));
    // The server finds the client's own farewell here, so leaving TLS has to answer as well as
    // read.
    EXPECT_EQ(server.receive(), "");
    EXPECT_TRUE(server.params.m_tlsCloseNotifyReceived);
    EXPECT_TRUE(server.params.m_connectionClosed);
    EXPECT_FALSE(server.params.m_fatalError);
}

TEST(TlsChannelPeer, AReaderAnswersTheFarewellBeforeItCloses) {
    for (const bool readsOn : {true, false}) {
        Pair pair;
        ASSERT_TRUE(pair.shakeHands());
        ASSERT_TRUE(pair.server.channel.sendCloseNotify(kPatienceMs, pair.server.params, pair.server.log));
        EXPECT_EQ(pair.client.receive(), "");
        // The answer must be sent either by another read or by the close, whichever the caller
        // does after the end of the data.
        if (readsOn) pair.client.receive();
        if (!readsOn) pair.client.channel.scCloseSocket(pair.client.log);
        EXPECT_EQ(pair.server.receive(), "");
        EXPECT_TRUE(pair.server.params.m_tlsCloseNotifyReceived) << pair.server.text();
    }
}

TEST(TlsChannelPeer, AReceiverHearsOfAnEarlyAnswerWhileSending) {
    struct Receiver : SocketDataReceiver {
        bool handleReceivedData(const unsigned char* data, unsigned int n, bool& abort, SocketParams&,
                                LogBase&) override {
            heard.append(data, data + n);
            return abort = aborts;
        }
        std::string heard;
        bool aborts = false;
    };
    enum End { kNone, kFarewell, kReset };
    for (const End end : {kNone, kFarewell, kReset}) {
        Receiver receiver;
        Pair pair;
        TlsEnd &client = pair.client, &server = pair.server;
        ASSERT_TRUE(pair.shakeHands());
        ASSERT_TRUE(client.send("unread, so that a close becomes a reset"));
        // The client's message has to lie unread in the server's socket before the endpoint goes,
        // or TCP would close it in the ordinary way.
        ASSERT_TRUE(server.channel.waitForDataHB(kPatienceMs, server.params, server.log));
        ASSERT_TRUE(server.send("too large"));
        if (end == kFarewell) server.channel.sendCloseNotify(kPatienceMs, server.params, server.log);
        if (end == kReset) server.channel.endpoint().initializeEndpoint();
        // The answer must have arrived before the client sends, or the receiver might hear nothing
        // of it.
        ASSERT_TRUE(client.channel.waitForDataHB(kPatienceMs, client.params, client.log));
        client.params.m_dataReceiver = &receiver;
        receiver.aborts = end == kNone;
        EXPECT_FALSE(client.send(someData(50000)));
        EXPECT_EQ(receiver.heard, "too large") << end;
        // A receiver that aborts makes the send fail without an error, whereas a farewell or a
        // reset counts as one. In all three cases the answer was heard first.
        EXPECT_EQ(client.params.hasAnyError(), end != kNone);
    }
}

TEST(TlsChannelPeer, OneThreadSendsWhileAnotherReceivesAndRenegotiates) {
    Pair pair("", "gcm");
    ASSERT_TRUE(pair.shakeHands());
    const std::string piece = someData(3000);
    constexpr size_t kPieces = 300;
    auto echo = std::async(std::launch::async, [&server = pair.server, total = kPieces * piece.size()] {
        for (size_t done = 0, round = 1; done < total; ++round) {
            const std::string data = server.receive(1);
            if (data.empty() || !server.send(data)) return false;
            done += data.size();
            // The new handshake falls amid the data, with 900000 bytes to echo and the client's
            // other thread still sending.
            if (round == 3 && !server.channel.tlsRenegotiate(server.options, kPatienceMs, server.log, server.params))
                return false;
        }
        return true;
    });
    auto sender = std::async(std::launch::async, [&] {
        LogNull log;
        // The sender has a log and params of its own, because the main thread uses the client's
        // for receiving at the same time.
        SocketParams params(nullptr);
        unsigned int numSent = 0;
        bool sent = true;
        for (size_t i = 0; i < kPieces; ++i)
            sent &= pair.client.channel.scSendBytes(bytesOf(piece), 3000, kPatienceMs, numSent, log, params);
        return sent;
    });
    std::string expected;
    for (size_t i = 0; i < kPieces; ++i) expected += piece;
    // Reading has to go on during the sending, or the echo would fill the buffers both ways and
    // all would wait. The plain comparison keeps a failure from printing 900000 bytes twice.
    EXPECT_TRUE(pair.client.receive(expected.size()) == expected) << pair.client.text();
    EXPECT_TRUE(sender.get()) << pair.server.text();
    EXPECT_TRUE(echo.get()) << pair.server.text();
    EXPECT_TRUE(pair.client.params.m_tlsRenegotiated);

    auto reader = std::async(std::launch::async, [&] { return pair.client.receive(); });
    LogNull log;
    // A close from another thread must end a read under way, and one that begins just after it,
    // with no data.
    pair.client.channel.scCloseSocket(log, true);
    EXPECT_EQ(reader.get(), "");
}

}  // namespace
