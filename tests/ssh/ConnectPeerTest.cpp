/*
 * Tests how a ClsSsh client connects and logs in: handshake, host key check, each kind of
 * authentication, jump host and proxies. Most tests start a real server with the options they
 * need. Where the server must misbehave, a ScriptedServer takes its place, either as a silent peer
 * or, through tampering, as a relay that changes packets on their way to the client. The helpers
 * newKey and authorized make a user key and register it with the server.
 */
#include <thread>

#include "crypto/ByteOrder.h"
#include "peers/ScriptedServer.h"
#include "SshTesting.h"
#include "support/Command.h"

namespace {

const Text kUser(SshServer::kUser), kPassword(SshServer::kPassword);

// Gives the same key back, so that it can be made, registered and used in one expression. It is
// called before the server starts as well as while it runs.
ClsRef<ClsSshKey> authorized(SshServer& server, ClsRef<ClsSshKey> key) {
    Text line;
    EXPECT_TRUE(key->ToOpenSshPublicKey(line));
    server.authorize(line.str());
    return key;
}

// A type other than rsa, dsa and ed25519 is taken as the name of an ECDSA curve, such as P-256.
ClsRef<ClsSshKey> newKey(const std::string& type = "ed25519") {
    auto key = make<ClsSshKey>();
    EXPECT_TRUE(type == "rsa"       ? key->GenerateRsaKey(1024, 65537)
                : type == "dsa"     ? key->GenerateDsaKey(1024)
                : type == "ed25519" ? key->GenerateEd25519Key()
                                    : key->GenerateEcdsaKey(Text(type)));
    return key;
}

TEST(SshConnectPeer, LogsInAndSaysWhoTheServerIs) {
    SshServer server;
    const std::string hostKey = server.addHostKey("ed25519");
    server.write("banner", "Be \x1B good\n");
    ASSERT_TRUE(server.start("Banner " + server.home("banner") + "\n"));
    const auto ssh = make<ClsSsh>();
    // Without a connection this fails with reason 1. The other reasons below are 2 for a key
    // object that holds no key and 6 for a second login.
    EXPECT_FALSE(ssh->AuthenticatePw(kUser, kPassword, nullptr));
    EXPECT_EQ(ssh->get_AuthFailReason(), 1);
    ssh->put_KeepSessionLog(true);
    ASSERT_TRUE(connects(ssh, server.port()));
    std::string theirs;
    runCommand("ssh-keygen -l -E md5 -f " + hostKey + ".pub", &theirs);
    // ssh-keygen prints "256 MD5:" first, 8 characters, and then 16 bytes in hex with colons
    // between them, 16 * 2 + 15 = 47.
    EXPECT_EQ(textOf(ssh, &ClsSsh::get_HostKeyFingerprint), "ssh-ed25519 256 " + theirs.substr(8, 47));
    EXPECT_PRED2(has, textOf(ssh, &ClsSsh::get_ServerIdentifier), "SSH-2.0-OpenSSH");

    Text methods;
    EXPECT_TRUE(ssh->GetAuthMethods(methods, nullptr)) << logOf(ssh);
    EXPECT_PRED2(has, methods.str(), "publickey,password");
    // Neither a key change nor a channel is allowed before the login.
    EXPECT_FALSE(ssh->ReKey(nullptr) || ssh->OpenSessionChannel(nullptr) >= 0);
    EXPECT_FALSE(ssh->AuthenticatePk(kUser, *make<ClsSshKey>(), nullptr));
    EXPECT_EQ(ssh->get_AuthFailReason(), 2);
    // A good key that the server doesn't know. The refusal must leave the connection open for the
    // password.
    EXPECT_FALSE(ssh->AuthenticatePk(kUser, *newKey(), nullptr));
    ssh->put_VerboseLogging(true);
    ASSERT_TRUE(ssh->AuthenticatePw(kUser, kPassword, nullptr)) << logOf(ssh);
    // Even verbose logging must not write down the password.
    EXPECT_FALSE(has(logOf(ssh), "sesame"));
    EXPECT_EQ(textOf(ssh, &ClsSsh::get_UserAuthBanner), "Be \x1B good\n");
    EXPECT_FALSE(ssh->AuthenticatePw(kUser, kPassword, nullptr));
    EXPECT_EQ(ssh->get_AuthFailReason(), 6);

    EXPECT_TRUE(ssh->ReKey(nullptr)) << logOf(ssh);
    EXPECT_TRUE(ssh->SendIgnore(nullptr)) << logOf(ssh);
    EXPECT_EQ(run(ssh, "echo hi"), "hi\n");
    ssh->Disconnect();
    EXPECT_FALSE(ssh->get_IsConnected());
    // The session log can still be read after Disconnect.
    EXPECT_PRED2(has, textOf(ssh, &ClsSsh::get_SessionLog), "SSH< Received USERAUTH_SUCCESS\r\n");
    // The server writes its log in its own time, so the test waits for the line.
    EXPECT_TRUE(server.peer().waitForOutput("disconnect by application"));
}

TEST(SlowSshConnectPeer, KeepsWhyTheServerDisconnected) {
    SshServer server;
    ASSERT_TRUE(server.start("MaxAuthTries 1\n"));
    const auto ssh = make<ClsSsh>();
    ASSERT_TRUE(connects(ssh, server.port()));
    // One wrong password uses up the single try, and the server closes. Code and reason must still
    // be there afterwards.
    EXPECT_FALSE(ssh->AuthenticatePw(kUser, Text("wrong"), nullptr) || ssh->get_IsConnected());
    EXPECT_EQ(ssh->get_DisconnectCode(), 2);
    EXPECT_EQ(textOf(ssh, &ClsSsh::get_DisconnectReason), "Too many authentication failures");
}

TEST(SlowSshConnectPeer, ThroughAJumpHost) {
    SshServer server;
    ASSERT_TRUE(server.start());
    const auto jump = make<ClsSsh>(), ssh = make<ClsSsh>();
    ASSERT_TRUE(logsIn(jump, server.port()));
    // The second connection runs inside a channel of the first, here to the same server.
    ASSERT_TRUE(ssh->ConnectThroughSsh(*jump, Text("127.0.0.1"), server.port(), nullptr)) << logOf(ssh);
    ASSERT_TRUE(ssh->AuthenticatePw(kUser, kPassword, nullptr)) << logOf(ssh);
    EXPECT_EQ(run(ssh, "yes | head -c 3000000").size(), 3000000u);
    ssh->Disconnect();
    // Ending the inner connection must leave the outer one working. Once the outer one is gone, it
    // can carry nothing new.
    EXPECT_EQ(run(jump, "echo still"), "still\n");
    jump->Disconnect();
    EXPECT_FALSE(ssh->ConnectThroughSsh(*jump, Text("127.0.0.1"), server.port(), nullptr));
    EXPECT_LOGGED(ssh, "No SSH transport exists");
}

TEST(SshConnectPeer, SettingsThatCannotWorkSendNothing) {
    ScriptedServer server([](Conversation& c) { c.readToEnd(); });
    const auto ssh = make<ClsSsh>();
    ssh->put_ForceCipher(Text("arcfour"));
    EXPECT_FALSE(connects(ssh, server.port()));
    // Accepted in spite of the spaces and capitals. The next failure is due to the line break in
    // the identifier, which would end the line early on the wire.
    ssh->put_ForceCipher(Text(" AES256-CTR "));
    ssh->put_ClientIdentifier(Text("SSH-2.0-a\r\nb"));
    EXPECT_FALSE(connects(ssh, server.port()));
    // Both settings were turned down before a connection was made.
    EXPECT_EQ(server.connectionCount(), 0);
    ssh->put_ClientIdentifier(Text("SSH-2.0-a"));
    ssh->put_ConnectTimeoutMs(50);
    EXPECT_FALSE(connects(ssh, server.port()));
    EXPECT_LOGGED(ssh, "sent nothing for 50 milliseconds");
    // What the client did send may offer only the cipher that was forced.
    EXPECT_FALSE(has(server.receivedInAll(), "aes128"));
}

// Stands between client and server. It is shown the server's packets up to NEWKEYS, and then each piece as it comes.
ScriptedServer::Script tampering(int port, std::function<void(int number, std::string& bytes)> change) {
    // Captures by value, since the script runs after this function has returned.
    return [=](Conversation& client) {
        const auto server = Conversation::connectTo(port);
        // This thread copies client to server while the script's own copies server to client;
        // either side may send at any time.
        std::thread forward([&] {
            for (std::string bytes; !(bytes = client.readSome()).empty();) server->send(bytes);
            server->endSending();
        });
        client.send(server->readLine());
        for (int number = 0;; ++number) {
            // Packets 0 to 2 are not yet encrypted, so the four-byte length in front tells how
            // much to read. After NEWKEYS the bounds can't be seen, and the pieces are whatever
            // arrives.
            std::string bytes = number < 3 ? server->read(4) : server->readSome();
            if (bytes.empty()) break;
            if (number < 3) bytes += server->read(loadBe32(bytes.data()));
            change(number, bytes);
            client.send(bytes);
        }
        // Must come before the join: forward ends when the client closes its side, and the client
        // has to learn first that the server is done.
        client.endSending();
        forward.join();
    };
}

TEST(SshConnectPeer, TamperingEndsTheConnection) {
    // Both strings contain zero bytes, so their length must be given: 4 bytes that hold the number
    // 12, and the 12 bytes they count.
    const std::string ignore("\0\0\0\x0C\x06\x02\0\0\0\0padpad", 16), success("\0\0\0\x0C\x0A\x34padpadpadp", 16);
    // The number says which packet is changed. Byte 8 of packet 0 lies in the random cookie: the
    // algorithms are still agreed on, but the two sides hash different bytes and the signature no
    // longer fits. In packet 1 the signature comes last, before the padding, whose length is in
    // p[4]; 40 bytes back from there is inside the signature. Piece 3 is the first encrypted one.
    const struct {
        int number;
        std::function<void(std::string&)> change;
        const char* logged;
    } cases[] = {
        {0, [&](std::string& p) { p = ignore + p; }, "Unexpected message before the key exchange."},
        {2, [&](std::string& p) { p = ignore + p; }, "Unexpected message in the key exchange."},
        {0, [&](std::string& p) { p = success + p; }, "Unexpected message in the key exchange."},
        {0, [](std::string& p) { p[8] ^= 1; }, "The signature of the host key is not valid."},
        {1, [](std::string& p) { p[p.size() - p[4] - 40] ^= 1; }, "The signature of the host key is not valid."},
        {3, [](std::string& p) { p[9] ^= 1; }, "its MAC is wrong"},
    };
    SshServer server;
    ASSERT_TRUE(server.start());
    for (const auto& c : cases) {
        ScriptedServer relay(tampering(server.port(), [&](int number, std::string& bytes) {
            if (number == c.number) c.change(bytes);
        }));
        const auto ssh = make<ClsSsh>();
        EXPECT_FALSE(logsIn(ssh, relay.port()) || ssh->get_IsConnected());
        EXPECT_LOGGED(ssh, c.logged);
    }
}

TEST(SlowSshConnectPeer, EveryAlgorithm) {
    SshServer server;
    for (const char* type : {"rsa -b 2048", "dsa", "ecdsa -b 256", "ecdsa -b 384", "ecdsa -b 521", "ed25519"})
        server.addHostKey(type);
    // Each option gets one name at a time, so that the client can't fall back on another. The last
    // entry makes two lines of configuration, because a GCM cipher would leave the MAC unused.
    const struct {
        std::string option;
        std::vector<std::string> names;
    } kinds[] = {
        {"KexAlgorithms",
         {"curve25519-sha256@libssh.org", "ecdh-sha2-nistp256", "ecdh-sha2-nistp384", "ecdh-sha2-nistp521",
          "diffie-hellman-group-exchange-sha256", "diffie-hellman-group16-sha512", "diffie-hellman-group14-sha256",
          "diffie-hellman-group14-sha1", "diffie-hellman-group-exchange-sha1"}},
        {"HostKeyAlgorithms",
         {"rsa-sha2-512", "rsa-sha2-256", "ssh-ed25519", "ecdsa-sha2-nistp256", "ecdsa-sha2-nistp384",
          "ecdsa-sha2-nistp521", "ssh-rsa", "ssh-dss"}},
        {"Ciphers", {"aes256-gcm@openssh.com", "aes128-ctr", "aes192-ctr", "aes256-ctr"}},
        {"Ciphers aes128-ctr\nMACs", {"hmac-sha2-512-etm@openssh.com", "hmac-sha2-256", "hmac-sha2-512", "hmac-sha1"}},
    };
    for (const auto& kind : kinds) {
        for (const std::string& name : kind.names) {
            // Newer builds of OpenSSH have no DSA and would not start with this name.
            if (name == "ssh-dss" && !openSshKnowsDsa()) continue;
            ASSERT_TRUE(server.start(kind.option + " " + name + "\n"));
            const auto ssh = make<ClsSsh>();
            ASSERT_TRUE(connects(ssh, server.port())) << name;
            EXPECT_LOGGED(ssh, name);
            ASSERT_TRUE(ssh->AuthenticatePw(kUser, kPassword, nullptr)) << name << logOf(ssh);
            // The new keys are then used for 100000 bytes, so a wrong key from the second exchange
            // shows as well.
            ASSERT_TRUE(ssh->ReKey(nullptr)) << name << logOf(ssh);
            EXPECT_EQ(run(ssh, "yes | head -c 100000").size(), 100000u) << name;
        }
    }
    ASSERT_TRUE(server.start("Ciphers chacha20-poly1305@openssh.com\n"));
    const auto ssh = make<ClsSsh>();
    // The server offers nothing but a cipher that the client lacks, and the log must name it.
    EXPECT_FALSE(connects(ssh, server.port()));
    EXPECT_LOGGED(ssh, "chacha20-poly1305@openssh.com");
}

// A secret, an r or an s with a leading zero comes once in 256 times.
TEST(SlowSshConnectPeer, AThousandHandshakes) {
    SshServer server;
    server.addHostKey("ecdsa");
    ASSERT_TRUE(server.start());
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            const auto ssh = make<ClsSsh>();
            // Four threads with 250 each make 1000 handshakes, so about four of them meet such a
            // zero in any one of these values.
            for (int k = 0; k < 250; ++k) ASSERT_TRUE(connects(ssh, server.port()));
        });
    }
    for (std::thread& thread : threads) thread.join();
}

TEST(SlowSshConnectPeer, EveryKindOfUserKey) {
    SshServer server;
    const bool knowsDsa = openSshKnowsDsa();
    // A plus adds to what the server accepts by default, while the second list replaces it. With
    // that list only RSA keys get in, and only with SHA-2 signatures.
    for (const char* accepted : {knowsDsa ? "+ssh-dss" : "+ssh-rsa", "rsa-sha2-256,rsa-sha2-512"}) {
        ASSERT_TRUE(server.start("PubkeyAcceptedAlgorithms " + std::string(accepted) + "\n"));
        for (const std::string type : {"rsa", "dsa", "P-256", "P-384", "P-521", "ed25519"}) {
            const auto ssh = make<ClsSsh>();
            ASSERT_TRUE(connects(ssh, server.port()));
            EXPECT_EQ(ssh->AuthenticatePk(kUser, *authorized(server, newKey(type)), nullptr),
                      *accepted == '+' ? type != "dsa" || knowsDsa : type == "rsa")
                << type << logOf(ssh);
        }
    }
}

TEST(SlowSshConnectPeer, PasswordAndKeyInEitherOrder) {
    SshServer server;
    const auto key = authorized(server, newKey());
    const auto ssh = make<ClsSsh>();
    for (const std::string order : {"password,publickey", "publickey,password"}) {
        // The comma asks for both methods in this order, and AuthenticatePwPk has to follow
        // either.
        ASSERT_TRUE(server.start("AuthenticationMethods " + order + "\n"));
        ASSERT_TRUE(connects(ssh, server.port()));
        EXPECT_TRUE(ssh->AuthenticatePwPk(kUser, kPassword, *key, nullptr)) << logOf(ssh);
    }
    ASSERT_TRUE(connects(ssh, server.port()));
    // The server still wants publickey,password. The key alone is accepted but not enough, so the
    // call fails, and the password then completes the login.
    EXPECT_FALSE(ssh->AuthenticatePk(kUser, *key, nullptr));
    EXPECT_LOGGED(ssh, "cause: The server has accepted this, but wants more: password.  AuthenticatePwPk");
    EXPECT_TRUE(ssh->AuthenticatePw(kUser, kPassword, nullptr));
}

TEST(SlowSshConnectPeer, ByKeyboard) {
    SshServer server;
    ASSERT_TRUE(server.start("UsePAM yes\n"));
    const auto ssh = make<ClsSsh>();
    ASSERT_TRUE(connects(ssh, server.port()));
    Text xml;
    ASSERT_TRUE(ssh->StartKeyboardAuth(kUser, xml, nullptr)) << logOf(ssh);
    EXPECT_PRED2(has, xml.str(), "<infoRequest numPrompts=\"1\">");
    EXPECT_PRED2(has, xml.str(), "<prompt1 echo=\"0\">Password: </prompt1>");
    // A bare text counts as the answer to the prompt. After a failure the exchange must be started
    // anew.
    EXPECT_FALSE(ssh->ContinueKeyboardAuth(Text("wrong"), xml, nullptr));
    EXPECT_EQ(xml.str(), "<error>USERAUTH failure</error>");

    ASSERT_TRUE(ssh->StartKeyboardAuth(kUser, xml, nullptr));
    // Two answers to one prompt are refused without ending the exchange: the next call succeeds
    // with no new start.
    EXPECT_FALSE(ssh->ContinueKeyboardAuth(
        Text("<response><response1>a</response1><response2>b</response2></response>"), xml, nullptr));
    EXPECT_TRUE(
        ssh->ContinueKeyboardAuth(Text("<response><response1>open sesame</response1></response>"), xml, nullptr));
    EXPECT_EQ(xml.str(), "<success>USERAUTH success</success>");
    EXPECT_EQ(run(ssh, "echo in"), "in\n");
}

TEST(SlowSshConnectPeer, ThroughProxies) {
    SshServer server;
    PeerServer socks, http;
    http.write("proxy.conf", "Port {port}\nListen 127.0.0.1\n");
    ASSERT_TRUE(server.start());
    ASSERT_TRUE(socks.start("{unpacked}/usr/bin/microsocks -i 127.0.0.1 -p {port}"));
    ASSERT_TRUE(http.start("{unpacked}/usr/bin/tinyproxy -d -c proxy.conf"));
    const auto ssh = make<ClsSsh>();
    ssh->put_HttpProxyHostname(Text("127.0.0.1"));
    ssh->put_HttpProxyPort(http.port());
    EXPECT_TRUE(logsIn(ssh, server.port()));
    http.stop();
    // The server itself can still be reached, so this failure proves that the client went through
    // the proxy and doesn't go around it.
    EXPECT_FALSE(connects(ssh, server.port()));
    // The stopped HTTP proxy stays configured; SOCKS must take its place.
    ssh->put_SocksVersion(5);
    ssh->put_SocksHostname(Text("127.0.0.1"));
    ssh->put_SocksPort(socks.port());
    EXPECT_TRUE(logsIn(ssh, server.port()));
}

}  // namespace
