#include <future>

#include "net/NetTest.h"
#include "net/proxy/SocksProxyServer.h"
#include "peers/ScriptedServer.h"
#include "support/Command.h"
#include "support/Mutations.h"

struct SocksServerPeer : NetTest {
    void SetUp() override {
        options.m_clientIpAddress.setString("127.0.0.1");
        ASSERT_TRUE(listener->bindAndListen(options, port, 5, params, log));
    }
    // Plays the handshake with the next client, and tells where that wants to go.
    std::string serve(const std::string& password, int failReason = 0) {
        client.reset(listener->acceptNextConnectionHB(false, options, false, kPatientMs, params, log));
        SocksProxyServer server;
        server.m_allowNoAuth = password.empty();
        bool noMethod = false;
        if (!client || !server.initConnection(*client, params, log, noMethod))
            return noMethod ? "no method" : "refused";
        if (server.m_socks5State == SocksProxyServer::kLoginReceived) {
            if (text(server.m_password) != password)
                return server.rejectConnection(*client, params, kPatientMs, log) ? "wrong password" : "failed";
            if (!server.proceedSocks5(*client, params, kPatientMs, log)) return "refused";
        }
        params.m_connectFailReason = failReason;
        if (!server.sendFinalSocksResponse(failReason == 0, *client, params, kPatientMs, log)) return "failed";
        return text(server.m_username) + "@" + text(server.m_destHost) + ":" + std::to_string(server.m_destPort);
    }
    std::string exchange(const std::string& request, const std::string& password, int failReason, std::string& reply) {
        const auto peer = Conversation::connectTo(port);
        peer->send(request);
        peer->endSending();
        const std::string result = serve(password, failReason);
        client->sockClose(Farewell::kTcp, kPatientMs, log);
        reply = peer->readToEnd();
        return result;
    }

    Ref<Socket2> listener = newConnection(), client;
    int port = 0;
};

TEST_F(SocksServerPeer, Curl) {
    const struct {
        const char *proxy, *password, *host, *expected;
    } cases[] = {
        {"socks4://joe@", "", "10.0.0.9", "joe@10.0.0.9:81"},
        {"socks5://", "", "10.0.0.9", "@10.0.0.9:81"},
        {"socks5h://joe:pw@", "pw", "a.test", "joe@a.test:81"},
        {"socks5h://joe:no@", "pw", "a.test", "wrong password"},
        {"socks5h://", "pw", "a.test", "no method"},
        {"socks4://joe@", "pw", "10.0.0.9", "refused"},
    };
    for (const auto& c : cases) {
        std::string output;
        auto curl = std::async(std::launch::async, [&] {
            return runCommand("curl -s --noproxy '' -x " + (c.proxy + ("127.0.0.1:" + std::to_string(port))) +
                                  " http://" + c.host + ":81/",
                              &output);
        });
        const std::string result = serve(c.password);
        EXPECT_EQ(result, c.expected);
        const bool isOpen = result.find('@') != std::string::npos;
        if (isOpen) {
            EXPECT_EQ(line(*client), "GET / HTTP/1.1\r\n");
            send(*client, "HTTP/1.0 200 OK\r\nContent-Length: 2\r\n\r\nhi");
        }
        client->sockClose(Farewell::kTcp, kPatientMs, log);
        EXPECT_EQ(curl.get() == 0, isOpen) << c.proxy;
        EXPECT_EQ(output, isOpen ? "hi" : "");
    }
}

TEST_F(SocksServerPeer, WhatCannotBeDoneIsRefused) {
    const std::string offer = binary({5, 1, 0}), chosen = binary({5, 0}), place = binary({0, 81, 10, 0, 0, 9});
    const struct {
        std::string request;
        int failReason;
        std::string reply, result;
    } cases[] = {
        {binary({4, 2}) + place + binary({0}), 0, binary({0, 91}) + place, "refused"},
        {binary({4, 1}) + place + std::string(256, 'u') + binary({0}), 0, binary({0, 91}) + place, "refused"},
        {offer + binary({5, 2, 0, 1, 1, 2, 3, 4, 0, 81}), 0, chosen, "refused"},
        {offer + binary({5, 1, 0, 3, 3, 'a', 0, 'b', 0, 81}), 0, chosen, "refused"},
        {offer + binary({5, 1, 0, 3, 1, 'a', 0, 81}), kConnectRejected, chosen + binary({5, 5, 0, 3, 1, 'a', 0, 81}),
         "@a:81"},
        {"GET / HTTP/1.1\r\n", 0, "", "refused"},
    };
    for (const auto& c : cases) {
        std::string reply;
        EXPECT_EQ(exchange(c.request, "", c.failReason, reply), c.result) << &c - cases;
        EXPECT_EQ(reply, c.reply) << &c - cases;
    }
}

TEST_F(SocksServerPeer, NoMutatedRequestPassesWithoutThePassword) {
    const std::string request = binary({5, 2, 0, 2, 1, 1, 'j', 3, 'b', 'a', 'd', 5, 1, 0, 3, 1, 'a', 0, 81});
    Mutations(200).of({request}, [&](const std::string& changed) {
        std::string reply;
        log.ClearLog();
        ASSERT_EQ(exchange(changed, "sesame", 0, reply).find('@'), std::string::npos);
    });
}
