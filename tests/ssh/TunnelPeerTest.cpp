/*
 * Sends plain TCP clients through an SSH tunnel to scripted destinations on the local machine. The
 * fixture starts the server and logs the tunnel in; forwardTo then names the destination and
 * starts accepting, and newClient connects to the port that the tunnel reports. So the tunnel has
 * to be accepting before newClient is called.
 */
#include <thread>

#include "net/tcp/ZelvaneSocket.h"
#include "peers/ScriptedServer.h"
#include "ssh/tunnel/ClsSshTunnel.h"
#include "SshTesting.h"
#include "support/Command.h"

namespace {

class SshTunnelPeer : public testing::Test {
  protected:
    void SetUp() override { ASSERT_TRUE(server.start() && logsIn(tunnel, server.port())); }
    // An ASSERT in here leaves only this helper, so callers wrap it in ASSERT_NO_FATAL_FAILURE to
    // end the test as well.
    void forwardTo(const ScriptedServer& destination) {
        tunnel->put_DestHostname(Text("127.0.0.1"));
        tunnel->put_DestPort(destination.port());
        ASSERT_TRUE(tunnel->BeginAccepting(0, nullptr)) << logOf(tunnel);
    }
    std::unique_ptr<Conversation> newClient() { return Conversation::connectTo(tunnel->get_ListenPort()); }

    SshServer server;
    const ClsRef<ClsSshTunnel> tunnel = make<ClsSshTunnel>();
};
using SlowSshTunnelPeer = SshTunnelPeer;

void echo(Conversation& c) {
    for (std::string bytes; !(bytes = c.readSome()).empty();) c.send(bytes);
}

bool echoes(Conversation& c) { return c.send("ping") && c.read(4) == "ping"; }

TEST_F(SshTunnelPeer, EachDirectionEndsByItself) {
    EXPECT_FALSE(tunnel->BeginAccepting(0, nullptr));  // no destination
    const std::string data = noise(3000000);
    // The first script answers only after it has seen the client's end, so the data comes back
    // just if a half-close passes the tunnel while the other direction stays open. The second ends
    // its own sending first and still reads.
    ScriptedServer destination(
        {[](Conversation& c) { c.send(c.readToEnd()); }, [](Conversation& c) { c.endSending(), c.readToEnd(); }});
    tunnel->put_KeepTunnelLog(true);
    ASSERT_NO_FATAL_FAILURE(forwardTo(destination));
    auto client = newClient();
    client->send(data);
    client->endSending();
    EXPECT_TRUE(client->readToEnd() == data);

    client = newClient();
    EXPECT_EQ(client->readToEnd(), "");
    client->send("after the other's end");
    client->endSending();
    EXPECT_EQ(destination.receivedInAll(1), "after the other's end");
    ASSERT_TRUE(tunnel->DisconnectAllClients(true));
    EXPECT_PRED2(has, textOf(tunnel, &ClsSshTunnel::get_TunnelLog), "opened");
}

TEST_F(SshTunnelPeer, StoppingAndClosing) {
    ScriptedServer destination(echo);
    ASSERT_NO_FATAL_FAILURE(forwardTo(destination));
    // While the tunnel is accepting, a second start is refused.
    EXPECT_FALSE(tunnel->BeginAccepting(0, nullptr));
    auto client = newClient();
    ASSERT_TRUE(echoes(*client));
    Text state;
    ASSERT_TRUE(tunnel->GetCurrentState(state));
    EXPECT_PRED2(has, state.str(), "<clients count=\"1\">");
    EXPECT_PRED2(has, state.str(), "destHost=\"127.0.0.1\"");

    // This ends the listening only: a new client gets no connection, while the one already there
    // goes on until DisconnectAllClients.
    EXPECT_TRUE(tunnel->StopAccepting(true));
    EXPECT_FALSE(tunnel->get_IsAccepting());
    EXPECT_FALSE(newClient());
    EXPECT_TRUE(echoes(*client));
    EXPECT_TRUE(tunnel->DisconnectAllClients(false));
    EXPECT_EQ(client->readToEnd(), "");

    ASSERT_NO_FATAL_FAILURE(forwardTo(destination));
    client = newClient();
    ASSERT_TRUE(echoes(*client));
    EXPECT_TRUE(tunnel->CloseTunnel(false));
    EXPECT_FALSE(tunnel->IsSshConnected());
    EXPECT_EQ(client->readToEnd(), "");
    // The listener outlives the SSH connection: a client still gets in, but nothing answers it.
    // After the new login the same port serves again without another BeginAccepting.
    EXPECT_FALSE(echoes(*newClient()));
    ASSERT_TRUE(logsIn(tunnel, server.port()));
    client = newClient();
    EXPECT_TRUE(echoes(*client));
    // The socket is closed beneath the transport, as when a connection is lost; the client must
    // see an end instead of waiting.
    tunnel->transport()->getUnderlyingZelvaneSocket2()->ensureSocketClosed();
    EXPECT_EQ(client->readToEnd(), "");
}

TEST_F(SlowSshTunnelPeer, AsASocksProxy) {
    ScriptedServer web(ScriptedServer::httpResponses({"HTTP/1.0 200 OK\r\n\r\npage"}));
    tunnel->put_DynamicPortForwarding(true);
    ASSERT_TRUE(tunnel->BeginAccepting(0, nullptr));
    const auto fetch = [&](const std::string& scheme, int port) {
        std::string printed;
        // The empty --noproxy keeps the environment from leading curl past the proxy, and 2>&1
        // brings its error message into the compared text.
        runCommand("curl -sS --noproxy '' -x " + scheme + "127.0.0.1:" + std::to_string(tunnel->get_ListenPort()) +
                       " http://127.0.0.1:" + std::to_string(port) + "/ 2>&1",
                   &printed);
        return printed;
    };
    EXPECT_EQ(fetch("socks4://", web.port()), "page");
    EXPECT_EQ(fetch("socks5h://", web.port()), "page");
    EXPECT_PRED2(has, fetch("socks5h://", server.peer().port(2)), "(5)");  // refused
    // With only a password set, any user name will do. Once a name is set too, both must match,
    // and socks4 fails even with the right name because its request carries no password.
    tunnel->put_InboundSocksPassword(Text("secret"));
    EXPECT_EQ(fetch("socks5h://anyone:secret@", web.port()), "page");
    tunnel->put_InboundSocksUsername(Text("jo"));
    for (const char* scheme : {"socks4://jo@", "socks5h://", "socks5h://jo:wrong@", "socks5h://anyone:secret@"})
        EXPECT_NE(fetch(scheme, web.port()), "page") << scheme;
    // Only the three fetched pages count; a refused request must not reach the web server.
    EXPECT_EQ(web.connectionCount(), 3);
}

TEST_F(SlowSshTunnelPeer, AHundredClientsAtOnce) {
    ScriptedServer destination(echo);
    ASSERT_NO_FATAL_FAILURE(forwardTo(destination));
    std::vector<std::thread> threads;
    for (unsigned int seed = 0; seed < 100; ++seed) {
        // The seed is captured by value, as the loop changes it while threads start. Each client
        // has its own bytes, so data that strays between clients shows up as a mismatch.
        threads.emplace_back([&, seed] {
            const auto client = newClient();
            const std::string data = noise(100000, seed);
            for (int i = 0; i < 10; ++i) ASSERT_TRUE(client->send(data) && client->read(data.size()) == data);
        });
    }
    for (std::thread& thread : threads) thread.join();
}

}  // namespace
