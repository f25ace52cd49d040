// Both our roles against hostile_peer.py, whose handshakes are real but for one change each.
#include "net/tls/TlsEnd.h"
#include "peers/PeerServer.h"
#include "support/Command.h"

namespace {

// What the peer is to hear from us, our alert's number or its own "ping", for each of the changes.
struct Row {
    // Holds the peer's whole report, so "warning 100, ping" means that it heard a warning first
    // and its ping came back afterwards.
    std::string answer;
    std::vector<std::string> changes;
};

// Each case is one handshake on a connection of its own. attackClient and attackServer build our
// end and a line that orders one change; judge sends that line to the peer, runs our end and
// compares what the peer says it heard. Our alert goes out over the real connection, so the peer's
// report shows what was truly sent, not what our end believes.
class SlowTlsAttackPeer : public testing::Test {
  protected:
    void SetUp() override {
        CertOrder order;
        order.key = "RSA";
        order.issuer = &ca.root();
        // Being static, the certificates are made once and serve the later tests too, while the
        // peer process is started anew for each test. The second key and certificate come from the
        // same issuer, so a signature by the wrong key is the one thing amiss when the peer uses
        // them.
        static const TestCert &first = ca.issue(order), &other = ca.issue(order);
        leaf = &first;
        ASSERT_TRUE(peer.start("/usr/bin/python3 -B '" TEST_DATA_DIR "/../net/tls/hostile_peer.py' {port} " +
                                   first.keyFile + " " + first.certFile + " " + other.keyFile + " " + other.certFile,
                               "ready"));
    }

    // Our end sends back what it got. It tries to send after a failure too, which must not reach the peer.
    void judge(const std::string& order, const std::string& answer, TlsEnd& end, const std::function<bool()>& start) {
        const std::string number = std::to_string(++m_count), last = " (end of " + number + ")";
        // The order must be typed before our end starts, so that the peer knows which change to
        // make; this is why start comes in as a function.
        peer.type(number + " " + order + "\n");
        // Four bytes are the length of "ping". After a failed handshake nothing is read.
        const std::string got = start() ? end.receive(4) : "";
        // If "leak" got through after a failure, the peer would report it and the comparison of
        // its answer would fail.
        end.send(got.empty() ? "leak" : got);
        // Closing before the wait gives a peer that is still reading an end of stream, so that it
        // can finish its report.
        end.channel.scCloseSocket(end.log, true);
        ASSERT_TRUE(peer.waitForOutput(last)) << order;
        const std::string output = peer.output();
        // The report stands between "\n12: " and " (end of 12)". The line feed in the search keeps
        // case 2 from matching inside "12: ", and the 3 added covers the line feed, the colon and
        // the space.
        const size_t from = output.find("\n" + number + ": ") + number.size() + 3;
        EXPECT_EQ(output.substr(from, output.find(last) - from), answer) << order << "\n" << end.text();
        // Our end may hand over data in just those cases where the peer got its ping back, even if
        // that came after a warning.
        EXPECT_EQ(got, answer.find("ping") == std::string::npos ? "" : "ping") << order;
    }

    void attackClient(const std::string& settings, const std::vector<Row>& rows, const std::string& ciphers = "") {
        for (const Row& row : rows) {
            for (const std::string& change : row.changes) {
                // A new end for each change keeps one broken handshake from touching the next.
                TlsEnd client("", ciphers);
                client.trust(ca.root());
                // Empty settings or changes leave extra spaces in the order, so the peer must
                // split it at runs of spaces.
                const std::string order = "server " + settings + " " + change;
                // A fatal failure inside judge returns from judge alone; this macro stops the
                // remaining cases, which would otherwise each wait for a peer that may be gone.
                ASSERT_NO_FATAL_FAILURE(judge(order, row.answer, client, [&] { return client.connect(peer.port()); }));
            }
        }
    }

    void attackServer(const std::vector<Row>& rows, const std::string& acceptableCa = "") {
        for (const Row& row : rows) {
            for (const std::string& change : row.changes) {
                TlsEnd server;
                server.serve(*leaf);
                server.trust(ca.root());
                // Naming an acceptable authority is what makes our server ask the client for a
                // certificate.
                if (!acceptableCa.empty()) server.channel.addAcceptedCA(acceptableCa.c_str());
                // The peer plays the client here and has to be told where our server listens.
                const std::string order = "client port=" + std::to_string(server.port) + " " + change;
                ASSERT_NO_FATAL_FAILURE(judge(order, row.answer, server, [&] { return server.accept(); }));
            }
        }
    }

    TestCa& ca = TestCa::shared();
    const TestCert* leaf = nullptr;
    PeerServer peer;

  private:
    // Starts again at 1 in each test, together with a fresh peer, as the framework builds a new
    // fixture object every time.
    int m_count = 0;
};

TEST_F(SlowTlsAttackPeer, OurClientUnderTls12) {
    // The numbers are those of the TLS standard: 10 unexpected message, 20 bad record MAC, 22
    // record overflow, 40 handshake failure, 47 illegal parameter, 50 decode error, 51 decrypt
    // error, 70 protocol version, 71 insufficient security, 110 unsupported extension. Repetition
    // is tolerated up to a limit: 20 empty records before the ping pass, 40 end in alert 10. A
    // connection cut short gets no alert at all.
    attackClient(
        "", {{"ping",
              {"", "exchange=dhe", "exchange=rsa", "group=1d", "records=bytes", "records=joined", "Certificate=pause",
               "Ping=pause", "info=none", "before:Certificate:HelloRequest", "before:Ping:Empty*20", "marker=2"}},
             {"10",
              {"omit:ServerHello", "omit:Certificate", "omit:ServerKey", "instead:Done:CCS", "omit:CCS",
               "omit:Finished", "twice:ServerHello", "twice:Certificate", "twice:ServerKey", "twice:Done",
               "twice:Finished", "late:ServerHello", "late:Certificate", "late:ServerKey",
               "exchange=rsa before:Done:ServerKey", "before:ServerKey:Status", "before:CCS:Ticket"}},
             // For the other role or version.
             {"10",
              {"before:ServerHello:ClientHello", "before:Done:ClientKey", "before:Done:Verify",
               "before:Ping:ClientHello", "before:Ping:KeyUpdate", "before:Ping:Unknown"}},
             // Too early, or across the change of keys.
             {"10",
              {"before:ServerHello:CCS", "before:Certificate:CCS", "before:ServerHello:Data", "before:Done:Data",
               "before:CCS:Data", "before:Finished:Data", "before:CCS:Piece", "glue:Done:Piece", "before:Ping:CCS"}},
             {"10", {"before:Ping:Empty*40", "before:Ping:Warning*40", "before:Done:HelloRequest*40"}},
             {"20",
              {"twice:CCS", "Finished=tag", "Ping=tag", "Ping=clear", "exchange=rsa Ping=mac",
               "exchange=rsa Ping=padding", "exchange=rsa Ping=padding-length"}},
             {"22", {"before:Ping:Oversized", "before:Ping:Giant"}},
             {"40", {"info=wrong"}},
             {"47",
              {"suite=c0ff",
               "suite=00ff",
               "suite=1301",
               "version=0301",
               "compression=1",
               "marker=0",
               "marker=1",
               "point=off",
               "point=zero",
               "point=infinity",
               "point=short",
               "group=1d point=zero",
               "group=13",
               "scheme=0101",
               "scheme=0403",
               "exchange=dhe y=0",
               "exchange=dhe y=1",
               "exchange=dhe y=p-1",
               "exchange=dhe y=p",
               "before:Certificate:Huge",
               "extension=ff01000100"}},
             {"50", {"before:Ping:LongAlert", "instead:Certificate:Certificate"}},
             {"51", {"flip:Finished", "flip:ServerKey", "signer=other", "exchange=dhe signer=other"}},
             {"70", {"version=0200"}},
             {"71", {"exchange=dhe bits=512"}},
             {"110", {"extension=12340000"}},
             {"nothing", {"Ping=cut", "Finished=cut"}}});
    // With a single ECDHE suite on offer, a peer that picks the RSA exchange chooses something we
    // never proposed. The same change ends in a ping above, where the default list is offered.
    attackClient("", {{"ping", {""}}, {"47", {"exchange=rsa"}}}, "TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256");
}

TEST_F(SlowTlsAttackPeer, OurClientUnderTls13) {
    // The change of cipher spec carries no meaning in TLS 1.3, so leaving it out passes here while
    // it is alert 10 under TLS 1.2. One retry for another group passes, a second is refused. Three
    // tickets or key updates pass, and forty are too many.
    attackClient(
        "exchange=tls13",
        {{"ping",
          {"", "retry=0017", "omit:CCS", "records=bytes", "records=joined", "Verify=pause", "Ping=padded",
           "before:Ping:Ticket*3", "before:Ping:KeyUpdate*3"}},
         {"10",
          {"omit:Extensions", "omit:Certificate", "omit:Verify", "omit:Finished", "twice:ServerHello",
           "twice:Extensions", "twice:Certificate", "twice:Verify", "late:Extensions", "late:Certificate",
           "late:Verify", "retry=0017,0018", "before:Verify:ServerKey", "before:Ping:HelloRequest",
           "before:Ping:ClientHello", "before:Finished:KeyUpdate", "before:Finished:Ticket"}},
         {"10",
          {"before:Extensions:Data", "before:Finished:Data", "glue:ServerHello:Piece", "glue:Finished:Piece",
           "glue:Finished:Ticket", "Extensions=clear", "before:Ping:CCS", "instead:CCS:LongCCS", "Ping=no-type"}},
         {"10", {"instead:CCS:CCS*40", "before:Ping:Ticket*40", "before:Ping:KeyUpdate*40", "before:Ping:Empty*40"}},
         {"20", {"twice:Finished", "Extensions=tag", "Ping=tag", "Extensions=replay"}},
         {"22", {"before:Ping:Oversized", "before:Ping:Giant"}},
         {"47",
          {"suite=c02f", "selected=0303", "selected=0305", "session=other", "point=none", "point=zero", "point=short",
           "group=17", "retry=0017 point=off", "retry=001d", "retry=0013", "retry=0017 suite=1302", "scheme=0401",
           "scheme=0201", "scheme=0403", "before:Ping:BadKeyUpdate"}},
         {"50", {"chain=empty"}},
         {"51", {"flip:Finished", "flip:Verify", "signer=other"}},
         {"110", {"extension=12340000", "encrypted=12340000"}}});
}

TEST_F(SlowTlsAttackPeer, OurClientInARenegotiation) {
    // The order of the words counts. With "info=none renegotiate" we decline by warning 100 and
    // the connection lives on, whereas "renegotiate info=none" ends it with alert 40. A second
    // handshake is also refused if the peer comes with another identity.
    attackClient(
        "",
        {{"ping", {"renegotiate", "renegotiate exchange=rsa renegotiate exchange=dhe"}},
         {"warning 100, ping", {"info=none renegotiate"}},
         {"10", {"renegotiate before:Finished:Data", "renegotiate omit:ServerKey"}},
         {"40",
          {"renegotiate info=none", "renegotiate info=empty", "renegotiate info=wrong", "renegotiate identity=other"}},
         {"51", {"renegotiate flip:Finished"}}});
}

TEST_F(SlowTlsAttackPeer, OurServer) {
    // Our server answers 40 to an offer it can't agree to, such as suite=1301, group=13 or
    // compression=1, where our client answers 47 because there the peer has made a wrong choice.
    // An unknown higher version such as 0399 is no error and is negotiated down. The malformed RSA
    // blocks share alert 20 with a damaged Finished.
    attackServer(
        {{"ping",
          {"", "exchange=dhe", "exchange=rsa", "records=bytes", "records=joined", "ClientHello=pause", "info=none",
           "version=0399", "renegotiate"}},
         {"10",
          {"omit:ClientKey", "omit:CCS", "omit:Finished", "twice:ClientHello", "twice:ClientKey", "twice:Finished",
           "late:ClientKey", "before:ClientKey:Certificate", "before:CCS:Verify", "before:ClientHello:ServerHello",
           "before:ClientKey:HelloRequest", "before:Ping:HelloRequest", "before:Ping:KeyUpdate"}},
         {"10",
          {"before:ClientHello:CCS", "before:ClientKey:CCS", "before:ClientHello:Data", "before:ClientKey:Data",
           "before:CCS:Data", "before:Finished:Data", "glue:ClientKey:Piece", "before:Ping:Empty*40",
           "before:ClientKey:Warning*40"}},
         {"20",
          {"twice:CCS", "Finished=tag", "Ping=tag", "exchange=rsa Ping=mac", "exchange=rsa Ping=padding",
           "exchange=rsa Ping=padding-length"}},
         // No malformed RSA block may be told from a good one with another secret.
         {"20",
          {"exchange=rsa flip:ClientKey", "exchange=rsa block=first", "exchange=rsa block=type",
           "exchange=rsa block=unended", "exchange=rsa block=early", "exchange=rsa block=long",
           "exchange=rsa block=short", "exchange=rsa block=version", "exchange=rsa block=zero"}},
         {"22", {"before:Ping:Oversized", "before:ClientKey:Giant"}},
         {"40",
          {"info=wrong", "renegotiate info=none", "renegotiate info=empty", "renegotiate info=wrong", "suite=1301",
           "suite=c02b", "version=0301", "group=13", "compression=1"}},
         {"47",
          {"point=off", "point=zero", "point=infinity", "point=short", "exchange=dhe y=0", "exchange=dhe y=1",
           "exchange=dhe y=p-1", "exchange=dhe y=p", "before:ClientHello:Huge"}},
         {"51", {"flip:Finished"}},
         {"70", {"version=0200"}},
         {"warning 100, ping", {"info=none renegotiate"}},
         {"nothing", {"Ping=cut"}}});
}

TEST_F(SlowTlsAttackPeer, OurServerWhenItAsksForACertificate) {
    std::string rootName;
    // The tool prints "subject=" before the name; that prefix is cut off below, since
    // addAcceptedCA takes the bare name.
    runCommand("openssl x509 -noout -subject -nameopt sep_comma_plus_space -in " + ca.root().certFile, &rootName);
    // A missing certificate message is alert 10, as it breaks the sequence, while the replacement
    // for it is alert 40: the message came, but it does not satisfy the request. The scheme 0201
    // is accepted here, though our TLS 1.3 client answers it with 47.
    attackServer({{"ping", {"", "scheme=0201"}},
                  {"10",
                   {"omit:Certificate", "omit:Verify", "twice:Certificate", "twice:Verify", "late:Certificate",
                    "late:ClientKey"}},
                  {"40", {"instead:Certificate:Certificate"}},
                  {"47", {"scheme=0101", "scheme=0403"}},
                  {"51", {"flip:Verify", "signer=other"}}},
                 rootName.substr(strlen("subject=")));
}

}  // namespace
