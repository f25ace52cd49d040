// A server that holds the keys of the connection, and breaks the protocol.
#include "core/log/LogNull.h"
#include "crypto/hash/HashState.h"
#include "peers/ScriptedServer.h"
#include "ssh/kex/SshKeyAgreement.h"
#include "ssh/kex/SshSignature.h"
#include "ssh/transport/SshPackets.h"
#include "SshTesting.h"
#include "support/Mutations.h"

namespace {

using Msg = SshMessage;
using std::string;

// Copies the bytes, so the string stays valid whatever becomes of the memory behind the SshBytes.
string asString(SshBytes bytes) { return {bytes.chars(), bytes.size}; }
// Most significant byte first, as SSH writes its integers: number(7) is the bytes 0, 0, 0, 7.
string number(unsigned int n) { return {char(n >> 24), char(n >> 16), char(n >> 8), char(n)}; }
// A length of four bytes and then the bytes themselves, so field("x11") takes seven bytes.
string field(const string& bytes) { return number(static_cast<unsigned int>(bytes.size())) + bytes; }
// The type is the first byte of a payload, which is why fields are looked for from offset 1 on.
string message(int type, const string& fields = "") { return char(type) + fields; }

// Plays the server's side of one connection by hand. The steps build on each other: admit() calls
// exchangeKeys(), which calls greet(), so a test calls just the last one it needs and then sends
// what it likes. Packets go through m_in and m_out, which work without keys until exchangeKeys()
// gives them some.
class Server {
  public:
    explicit Server(Conversation& client, const string& name = "SSH-2.0-hostile") : m_client(client), m_name(name) {}

    bool send(const string& payload) {
        Bytes packet;
        // False once the client no longer takes data, which is what ends the loop of a flood.
        return m_out.seal(Bytes(payload), {}, packet) && m_client.send(packet.str());
    }
    // Empty at the end of the connection.
    string receive() {
        SshBytes payload;
        // Any result but a whole packet leads to another read, so bytes that never become a packet
        // end the loop only when the client hangs up.
        while (m_in.readPacket(payload) != SshPacketReader::kWhole) {
            const Bytes more(m_client.readSome());
            if (more.empty()) return "";
            m_in.input().append(more);
        }
        return asString(payload);
    }
    // Drops messages of other types on the way. An empty result means that the connection has
    // ended first, so callers test for it before they go on.
    string await(int type) {
        string payload;
        do payload = receive();
        while (!payload.empty() && payload[0] != char(type));
        return payload;
    }

    // Up to the client's value for the exchange.
    bool greet() {
        m_kexInit = message(Msg::kKexInit, string(16, 'c') + field("curve25519-sha256") + field("ssh-ed25519"));
        // Each list is added twice, once for each direction: ciphers, MACs, compression,
        // languages. The MAC list can be empty because the GCM cipher authenticates its packets
        // itself.
        for (const char* list : {"aes128-gcm@openssh.com", "", "none", ""}) m_kexInit += field(list) + field(list);
        // A zero byte for "no guessed packet follows" and four reserved ones.
        m_kexInit += string(5, 0);
        m_client.send(m_name + "\r\n");
        send(m_kexInit);
        const string line = m_client.readLine();
        // The hash takes both version lines without their CR LF, then both KEXINIT payloads, the
        // client's first each time. If the client has sent no line, size() - 2 wraps round to a
        // huge count and substr still gives an empty string.
        m_hashed = field(line.substr(0, line.size() - 2)) + field(m_name) + field(receive()) + field(m_kexInit);
        m_clientsValue = receive();
        // The type and the length take five bytes, so anything longer holds at least one byte of
        // the value.
        return m_clientsValue.size() > 5;
    }
    // With signsRightly false the signature is made over "x" instead of the exchange hash, so it
    // is well formed but doesn't verify. The host key is a new one in each call.
    bool exchangeKeys(bool signsRightly = true) {
        const auto generated = make<ClsSshKey>();
        _zvPublicKey key;
        Bytes blob, secret, signature;
        // greet() has to come first, as it fills m_clientsValue and m_hashed, which the rest uses.
        if (!greet() || !generated->GenerateEd25519Key() || !generated->toKey(key, m_log) ||
            !key.toSshPublicBlob(blob, m_log) || !m_agreement->agree(Bytes(m_clientsValue.substr(5)), secret, m_log))
            return false;
        // substr(1) keeps the length in front of the client's value, since the hash covers it,
        // while agree() above gets the bare value from offset 5. The secret is added as agree()
        // has written it, without another field().
        const string hash = sha256(m_hashed + field(blob.str()) + m_clientsValue.substr(1) +
                                   asString(m_agreement->publicField()) + secret.str());
        SshSignature::sign(*SshAlgorithms::findSignatureMethod("ssh-ed25519"), key, Bytes(signsRightly ? hash : "x"),
                           signature, m_log);
        send(message(Msg::kKexDhReply,
                     field(blob.str()) + asString(m_agreement->publicField()) + field(signature.str())));
        // NEWKEYS itself still travels under the old state in both directions. The keys may
        // therefore be set only after ours is sent and the client's has been read.
        return send(message(Msg::kNewKeys)) && !await(Msg::kNewKeys).empty() &&
               useKeys(secret.str(), hash, 'A', m_in) && useKeys(secret.str(), hash, 'B', m_out);
    }
    // Lets in whoever asks: the contents of the login request aren't looked at. Each answer waits
    // for its request, because the client refuses answers that come too early.
    bool admit() {
        return exchangeKeys() && !await(Msg::kServiceRequest).empty() && send(message(Msg::kServiceAccept)) &&
               !await(Msg::kUserAuthRequest).empty() && send(message(Msg::kUserAuthSuccess));
    }
    // The client's number of the next channel, as a field.
    string awaitChannel() {
        const string open = await(Msg::kChannelOpen);
        // The type byte, the length and the seven letters of "session" make 1 + 4 + 7 = 12 bytes,
        // and the channel number is the next four.
        return open.size() < 16 ? "" : open.substr(12, 4);
    }
    // Gives the client's channel number, then 7 as our own number for the channel, a window of 100
    // bytes and the largest packet.
    static string confirmation(const string& channel, unsigned int maxPacket = 32768) {
        return message(Msg::kChannelOpenConfirmation, channel + number(7) + number(100) + number(maxPacket));
    }

  private:
    static string sha256(const string& bytes) {
        Digest digest;
        digestOf(kSha256, Bytes(bytes), digest);
        return asString({digest, 32});
    }
    // Derives the keys of one direction. For 'A' the IV is made with 'A' and the key with 'C', for
    // 'B' with 'B' and 'D'. The hash stands in for the session identifier too, which holds only
    // for the first exchange of a connection. Of each digest, GCM takes 12 bytes as the IV and
    // AES-128 takes 16 as the key.
    static bool useKeys(const string& secret, const string& hash, char letter, SshPacketStream& stream) {
        static constexpr SshCipher kCipher{"", 16, true};
        static constexpr SshCompression kNone{"", SshCompression::kNever};
        SshKeys keys;
        keys.suite = {&kCipher, nullptr, &kNone};
        keys.iv.append(sha256(secret + hash + letter + hash).data(), 12);
        keys.key.append(sha256(secret + hash + char(letter + 2) + hash).data(), 16);
        return stream.useKeys(keys, false);
    }

    Conversation& m_client;
    const string m_name;
    LogNull m_log;
    // Has to stay below m_log, which is passed to begin(): members are initialized in the order of
    // their declaration.
    const std::unique_ptr<SshKeyAgreement> m_agreement =
        SshKeyAgreement::begin({"", SshKexMethod::kX25519, &kSha256, nullptr, 0}, {}, {}, m_log);
    string m_kexInit, m_hashed, m_clientsValue;
    SshPacketReader m_in;
    SshPacketWriter m_out;
};

// Each case sends a message that is valid in itself, but at the wrong moment. The client has to
// log the reason and drop the connection.
TEST(SshHostileServer, NothingCountsBeforeItsTime) {
    const std::pair<string, const char*> cases[] = {
        {message(Msg::kUserAuthSuccess), "a login request that wasn't made"},
        {Server::confirmation(number(100)), "belongs after the login"},
        {message(Msg::kNewKeys), "Unexpected message in the key exchange"}};
    for (const auto& c : cases) {
        const ScriptedServer peer([&](Conversation& client) {
            Server server(client);
            // Sent in place of the SERVICE_ACCEPT that the client is waiting for.
            if (server.exchangeKeys() && !server.await(Msg::kServiceRequest).empty()) server.send(c.first);
            // Empty means that the client has hung up without ever sending its login request.
            EXPECT_EQ(server.await(Msg::kUserAuthRequest), "");
        });
        const auto ssh = make<ClsSsh>();
        EXPECT_FALSE(logsIn(ssh, peer.port()) || ssh->get_IsConnected());
        EXPECT_LOGGED(ssh, c.second);
    }
}

TEST(SlowSshHostileServer, FloodsFillNoMemory) {
    using Flood = string (*)(const string& channel);
    // The first flood sends 30000 bytes of data at a time and ignores the window. The second asks
    // for channels, each of which needs a reply that this server never reads.
    const std::pair<Flood, const char*> cases[] = {
        {[](const string& c) { return message(Msg::kChannelData, c + field(string(30000, 'x'))); },
         "more than a channel's window allows"},
        {[](const string&) { return message(Msg::kChannelOpen, field("x11") + number(1)); },
         "doesn't read the replies"}};
    for (const auto& c : cases) {
        const ScriptedServer peer([&](Conversation& client) {
            Server server(client);
            // channel is declared first because the flood is built from it.
            const string channel = server.admit() ? server.awaitChannel() : "", flood = c.first(channel);
            server.send(Server::confirmation(channel));
            server.await(Msg::kChannelRequest);
            // Nothing is read here, so replies can only pile up. The loop ends when the client
            // gives up the connection.
            while (server.send(flood)) {
            }
        });
        const auto ssh = make<ClsSsh>();
        ssh->put_IdleTimeoutMs(0);
        // Without window scaling. With it, Linux can refuse the client's acknowledgements while the server's buffer is
        // full, and both ends wait for minutes.
        ssh->put_SoRcvBuf(32768);
        ASSERT_TRUE(logsIn(ssh, peer.port()));
        EXPECT_PRED2(has, run(ssh, "true"), c.second);
    }
}

// A channel that reports two exit signals gets only the first into the log, so a server can't fill
// the log by repeating them.
TEST(SshHostileServer, OneSignalIsLoggedOfAChannel) {
    const ScriptedServer peer([&](Conversation& client) {
        Server server(client);
        const string channel = server.admit() ? server.awaitChannel() : "";
        server.send(Server::confirmation(channel));
        server.await(Msg::kChannelRequest);
        for (const char* name : {"KILL", "AGAIN"})
            server.send(message(Msg::kChannelRequest, channel + field("exit-signal") + '\0' + field(name)));
    });
    const auto ssh = make<ClsSsh>();
    ASSERT_TRUE(logsIn(ssh, peer.port()));
    const string log = run(ssh, "true");
    EXPECT_TRUE(has(log, "KILL")) << log;
    EXPECT_FALSE(has(log, "AGAIN")) << log;
}

// A first line that isn't an SSH version is often the server's reason for refusing, so the log has
// to show it.
TEST(SshHostileServer, WhoIsNoSshServerIsQuoted) {
    const ScriptedServer peer([](Conversation& client) { client.send("Exceeded MaxStartups\r\n"); });
    const auto ssh = make<ClsSsh>();
    EXPECT_FALSE(connects(ssh, peer.port()));
    EXPECT_LOGGED(ssh, "It has said: Exceeded MaxStartups");
}

// Counts how many connections one failing connect makes, where 1 means no second try. The server
// either hangs up after the client's key exchange value or answers with a wrong signature. The
// result depends on the server's name, the preferred host key and the way of failing.
TEST(SlowSshHostileServer, WhichFailedConnectsAreTriedAgain) {
    const struct {
        const char *name, *hostKeyAlg;
        bool hangsUp;
        int numConnections;
    } cases[] = {{"SSH-2.0-other", "RSA", false, 1},
                 {"SSH-2.0-mod_sftp", "RSA", false, 4},
                 {"SSH-2.0-other", "RSA", true, 1},
                 {"SSH-2.0-other", "DSS", true, 2},
                 {"SSH-2.0-dropbear_2022.83", "RSA", true, 2},
                 {"SSH-2.0-dropbear_2022.83", "DSS", true, 3},
                 {"SSH-2.0-other", "any", false, 1}};
    for (const auto& c : cases) {
        const ScriptedServer peer([&](Conversation& client) {
            Server server(client, c.name);
            c.hangsUp ? server.greet() : server.exchangeKeys(false);
        });
        const auto ssh = make<ClsSsh>();
        ssh->put_HostKeyAlg(Text(c.hostKeyAlg));
        EXPECT_FALSE(connects(ssh, peer.port()));
        EXPECT_EQ(peer.connectionCount(), c.numConnections) << c.name << c.hostKeyAlg;
        // Exactly one of the two must hold: the last connection offers "rsa-sha2" unless the
        // server calls itself dropbear. Connections are counted from 0, hence the - 1.
        EXPECT_NE(has(peer.received(c.numConnections - 1), "rsa-sha2"), has(c.name, "dropbear"));
    }
}

TEST(SlowSshHostileServer, MutatedMessages) {
    // With "####" for the channel, and a length byte before each.
    string script;
    // The order matters: the confirmation opens the channel that the later messages use, and the
    // disconnect ends it all. The first length byte is 17, for the type, the placeholder and three
    // numbers: 1 + 4 + 12.
    for (const string& each :
         {Server::confirmation("####"), message(Msg::kChannelSuccess, "####"),
          message(Msg::kGlobalRequest, field("ping") + '\1'), message(Msg::kChannelWindowAdjust, "####" + number(~0u)),
          message(Msg::kChannelData, "####" + field("out")), message(Msg::kChannelOpen, field("x11") + number(1)),
          message(Msg::kChannelExtendedData, "####" + number(1) + field("err")), message(Msg::kChannelEof, "####"),
          message(Msg::kChannelRequest, "####" + field("exit-status") + '\1' + number(3)),
          message(Msg::kChannelClose, "####"), message(Msg::kDisconnect, number(2) + field("bye"))})
        script += char(each.size()) + each;
    // Sends the messages of a script to a client that logs in and runs a command. A script may be
    // damaged anywhere, its length bytes included.
    const auto play = [](const string& bytes) {
        const ScriptedServer peer([&](Conversation& client) {
            Server server(client);
            const string channel = server.admit() ? server.awaitChannel() : "";
            for (size_t at = 0, n; at + 1 < bytes.size(); at += n + 1) {
                // The mask keeps a mutated length within 0 to 127, and substr stops at the end of
                // the script, so a wrong length only shifts where the next message starts.
                string payload = bytes.substr(at + 1, n = bytes[at] & 0x7F);
                if (payload.find("####") == 1) payload.replace(1, 4, channel);
                if (n) server.send(payload);
                // Waits only after an intact confirmation. After a damaged one the client may
                // never send a request, and both sides would wait.
                if (payload == Server::confirmation(channel)) server.await(Msg::kChannelRequest);
            }
        });
        const auto ssh = make<ClsSsh>();
        EXPECT_TRUE(logsIn(ssh, peer.port()));
        return run(ssh, "true");
    };
    // Unchanged, the script delivers "out" as data and "err" as extended data, and both arrive in
    // this order.
    EXPECT_PRED2(has, play(script), "outerr");
    Mutations(300).of({script}, play);
}

}  // namespace
