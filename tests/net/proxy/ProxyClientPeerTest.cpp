/*
 * Checks connects through SOCKS and HTTP proxies, with tinyproxy and microsocks as real servers
 * and with scripted ones that fix each byte of the exchange. A test sets the options with useSocks
 * or useHttp and then calls greetingOf, which shows by the first line received whether the way to
 * the destination was opened. The scripted proxies put "hi\n" right behind their reply, so a
 * client that reads too much or too little of the reply loses or garbles that line.
 */
#include "net/NetTest.h"
#include "peers/PeerServer.h"
#include "peers/ScriptedServer.h"

struct ProxyClientPeer : NetTest {
    void useSocks(int version, int port, const char* name = "", const char* password = "") {
        XString secret(password);
        options.put_SocksVersion(version);
        options.put_SocksHostname(XString("127.0.0.1"));
        options.put_SocksPort(port);
        options.put_SocksUsername(XString(name));
        options.put_SocksPassword(secret);
    }
    void useHttp(int port, const char* method = "", const char* name = "", const char* password = "") {
        options.setProxyHostnameAndPort(("127.0.0.1:" + std::to_string(port)).c_str());
        // Makes the client ask for a tunnel with CONNECT; with true it talks to the proxy
        // directly.
        options.put_HttpProxyForHttp(false);
        options.put_HttpProxyAuthMethod(XString(method));
        options.put_HttpProxyUsername(XString(name));
        options.put_HttpProxyPassword(XString(password));
    }
    // The destination's first line.
    std::string greetingOf(const std::string& host, int port) {
        const Ref<Socket2> connection = newConnection();
        return connect(*connection, host, port) ? line(*connection) : "refused";
    }
    // A proxy that says everything at once, and then no more.
    static ScriptedServer::Script saying(const std::string& bytes) {
        return [=](Conversation& c) {
            c.send(bytes);
            // Ends only its own direction, then reads on, so the request is recorded in full and
            // no unread bytes turn the close into a reset.
            c.endSending();
            c.readToEnd();
        };
    }

    ScriptedServer destination{saying("220 hi\n")};
};

TEST_F(ProxyClientPeer, Tinyproxy) {
    PeerServer proxy;
    proxy.write("conf", "Port {port}\nListen 127.0.0.1\nBasicAuth joe sesame\n");
    ASSERT_TRUE(proxy.start("{unpacked}/usr/bin/tinyproxy -d -c conf"));
    // Without a method, or with "auto", the client has to arrive at Basic by itself.
    for (const char* method : {"Basic", "", "auto"}) {
        useHttp(proxy.port(), method, "joe", "sesame");
        EXPECT_EQ(greetingOf("127.0.0.1", destination.port()), "220 hi\n") << method;
    }
    // The log has gathered all three logins by now.
    EXPECT_FALSE(logged("sesame") || logged("am9lOnNlc2FtZQ"));
    EXPECT_EQ(greetingOf("127.0.0.1", proxy.port(2)), "refused");
    EXPECT_TRUE(logged("cause: The HTTP proxy doesn't connect to the server: HTTP/1."));
    useHttp(proxy.port(), "", "joe", "wrong");
    EXPECT_EQ(greetingOf("127.0.0.1", destination.port()), "refused");
    EXPECT_TRUE(logged("cause: The HTTP proxy doesn't connect to the server: HTTP/1.0 401 Unauthorized") ||
                logged("cause: The HTTP proxy wants a valid login: "));  // newer versions answer 407
    // Without a login the proxy's demand is passed on to the log.
    useHttp(proxy.port());
    EXPECT_EQ(greetingOf("127.0.0.1", destination.port()), "refused");
    EXPECT_TRUE(logged("cause: The HTTP proxy wants a valid login: Basic "));
    // The proxy offers only Basic, so insisting on NTLM must end as a failed login.
    useHttp(proxy.port(), "NTLM", "joe", "sesame");
    EXPECT_EQ(greetingOf("127.0.0.1", destination.port()), "refused");
    EXPECT_TRUE(logged("Error response from CONNECT request. (2)"));
    EXPECT_EQ(params.m_connectFailReason, kConnectProxyLoginFailed);
}

TEST_F(ProxyClientPeer, Microsocks) {
    PeerServer proxy;
    ASSERT_TRUE(proxy.start("{unpacked}/usr/bin/microsocks -i 127.0.0.1 -p {port} -u joe -P sesame"));
    useSocks(5, proxy.port(), "joe", "sesame");
    EXPECT_EQ(greetingOf("localhost", destination.port()), "220 hi\n");
    EXPECT_EQ(greetingOf("127.0.0.1", proxy.port(2)), "refused");
    EXPECT_EQ(params.m_connectFailReason, kConnectRejected);
    for (const char* password : {"wrong", ""}) {
        useSocks(5, proxy.port(), "joe", password);
        EXPECT_EQ(greetingOf("127.0.0.1", destination.port()), "refused");
    }
}

TEST_F(ProxyClientPeer, SocksOnTheWire) {
    // The proxy's choice of method 0, no login, and the client's offer of just that one. With a
    // name but no password, nothing else is offered.
    const std::string noLogin = binary({5, 0}), offer = binary({5, 1, 0});
    // A connect to a name of 6 bytes, at port 1 * 256 + 2 = 258.
    const std::string toName = offer + binary({5, 1, 0, 3, 6}) + "a.test" + binary({1, 2});
    const std::string toAddress4 = binary({4, 1, 1, 2, 10, 0, 0, 9, 'j', 0});
    const struct {
        int version;
        std::string host, reply, request, result;
    } cases[] = {
        {4, "10.0.0.9", binary({0, 90, 0, 0, 0, 0, 0, 0}), toAddress4, "hi\n"},
        {4, "10.0.0.9", binary({0, 91, 0, 0, 0, 0, 0, 0}), toAddress4, "refused"},
        {5, "a.test", noLogin + binary({5, 0, 0, 3, 1, 'p', 0, 1}), toName, "hi\n"},
        {5, "a.test", noLogin + binary({5, 0, 0, 4}) + std::string(18, 'x'), toName, "hi\n"},
        {5, "a.test", noLogin + binary({5, 5, 0, 1, 0, 0, 0, 0, 0, 0}), toName, "refused"},
        {5, "a.test", noLogin + binary({5, 0, 0, 4}), toName, "refused"},
        {5, "a.test", binary({5, 2}), offer, "refused"},
        {5, "a.test", binary({5, 255}), offer, "refused"},
    };
    for (const auto& c : cases) {
        ScriptedServer proxy(saying(c.reply + "hi\n"));
        useSocks(c.version, proxy.port(), "j");
        EXPECT_EQ(greetingOf(c.host, 258), c.result) << &c - cases;
        EXPECT_EQ(proxy.receivedInAll(), c.request) << &c - cases;
    }
    EXPECT_TRUE(logged("SOCKS5 server rejected connection request") && logged("No acceptable SOCKS5 methods"));
}

TEST_F(ProxyClientPeer, OnlyA200OpensTheTunnel) {
    // The body of a 200 has to be skipped before "hi\n", whether counted or in chunks with an
    // extension and a trailer. The chunk size 100000000 is hexadecimal for 2^32, which 32 bits
    // would turn into 0. A body of 9 bytes that ends after 3 is refused, as is a status that
    // merely contains 200.
    const std::pair<std::string, const char*> cases[] = {
        {"HTTP/1.0 200\r\n\r\n", "hi\n"},
        {"HTTP/1.1 200 OK\r\ncontent-length: 5000\r\n\r\n" + std::string(5000, '\n'), "hi\n"},
        {"HTTP/1.1 200 OK\r\nTransfer-Encoding: Chunked\r\n\r\n2\r\na\n\r\n1;x\r\nb\r\n0\r\nT: 1\r\n\r\n", "hi\n"},
        {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n100000000\r\n\r\n", "refused"},
        {"HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\n", "refused"},
        {"HTTP/1.1 403 not 200 at all\r\n\r\n", "refused"},
        {"HTTP/1.1 2000 OK\r\n\r\n", "refused"},
        {"SSH-2.0 200 OK\r\n\r\n", "refused"},
    };
    for (const auto& [response, result] : cases) {
        ScriptedServer proxy(saying(response + "hi\n"));
        useHttp(proxy.port());
        EXPECT_EQ(greetingOf("::1", 80), result) << response.substr(0, 70);
        EXPECT_EQ(proxy.receivedInAll(),
                  "CONNECT [::1]:80 HTTP/1.1\r\nConnection: Keep-Alive\r\nProxy-Connection: Keep-Alive\r\nHost: "
                  "[::1]\r\n\r\n");
    }
}

TEST_F(ProxyClientPeer, WhatARequestCannotCarryIsNotSent) {
    // The destination plays the proxy here, so its count of 0 connections shows that each request
    // was turned down before connecting.
    useHttp(destination.port());
    // The line break would add a header line of the host's making to the request.
    EXPECT_EQ(greetingOf("a.test\r\nX:1", 80), "refused");
    useSocks(5, destination.port());
    // Cut to 16 bits, this port would be 80.
    EXPECT_EQ(greetingOf("a.test", 65536 + 80), "refused");
    // 251 + 5 = 256 bytes, one more than the length byte of a SOCKS5 name can tell.
    EXPECT_EQ(greetingOf(std::string(251, 'a') + ".test", 80), "refused");
    EXPECT_EQ(greetingOf("1.2.3", 80), "refused");
    EXPECT_EQ(destination.connectionCount(), 0);
}

TEST_F(ProxyClientPeer, PlainHttpGoesToTheProxyWithoutATunnel) {
    useHttp(destination.port());
    options.put_HttpProxyForHttp(true);
    // The greeting is the proxy's own, and it has received nothing: no CONNECT was sent.
    EXPECT_EQ(greetingOf("a.test", 80), "220 hi\n");
    EXPECT_EQ(destination.receivedInAll(), "");
}
