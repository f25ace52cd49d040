// The peers themselves: a fault here would look like one of the library in many other tests.
#include <gtest/gtest.h>

#include "peers/PeerServer.h"
#include "peers/ScriptedServer.h"
#include "peers/TestCa.h"
#include "support/Command.h"

namespace {

// The shell starts lighttpd in the background, answers one typed line with that line and its user
// id, then waits. So stop() has two processes to end: if only the shell went, lighttpd would still
// accept the last connection.
TEST(PeerServer, RunsUnprivilegedAndEndsAllThatItStarted) {
    PeerServer server;
    server.write("conf/lighttpd",
                 "server.document-root = \"{dir}\"\nserver.bind = \"127.0.0.1\"\nserver.port = {port}");
    ASSERT_TRUE(
        server.startUnprivileged("{unpacked}/usr/sbin/lighttpd -D -m {unpacked}/usr/lib/lighttpd -f conf/lighttpd & "
                                 "read line; echo $line $(id -u); wait"));
    server.type("user\n");
    EXPECT_TRUE(server.waitForOutput(server.expand("user {uid}\n")));
    EXPECT_TRUE(Conversation::connectTo(server.port()));
    server.stop();
    EXPECT_FALSE(Conversation::connectTo(server.port()));
}

// Scripts are handed out in the order of the connections: the first client gets the lines, the
// second meets the stall. What the first one sent can still be read under its index, 0, once
// `first` has moved on.
TEST(ScriptedPeer, PlaysAScriptForEachConnection) {
    const ScriptedServer server({ScriptedServer::lines({"hi\n", "ok\n"}), [](Conversation& c) { c.stall(); }});
    auto first = Conversation::connectTo(server.port());
    first->send("one\ntwo\n");
    EXPECT_EQ(first->readToEnd(), "hi\nok\n");
    first = Conversation::connectTo(server.port());
    EXPECT_EQ(server.receivedInAll(0), "one\ntwo\n");
}

TEST(SlowPeerAuthority, OpensslAcceptsWhatItMakes) {
    TestCa& ca = TestCa::shared();
    CertOrder order;
    order.withUrls = true;
    const TestCert& revoked = ca.issue(order);
    ca.revoke(revoked);

    const TempDir dir;
    const std::string trust = " -CAfile " + ca.root().certFile + " ";
    const std::string verify = "verify -x509_strict -untrusted " + ca.intermediate().certFile + trust;
    const std::string ocsp = "ocsp -issuer " + ca.intermediate().certFile + trust;
    // Each row has arguments for `openssl` and a text its output must contain. `-crl_download`
    // fetches the list from the address in the certificate, hence withUrls above. In the last row
    // `tr` removes spaces, as openssl releases differ in them; finding the root's name shows that
    // the PKCS#12 file holds the chain up to its end.
    const std::string cases[][2] = {
        {verify + "-verify_ip 127.0.0.1 -purpose sslserver " + ca.rsaLeaf().certFile, ": OK"},
        {verify + "-verify_hostname localhost -purpose smimesign " + ca.ecLeaf().certFile, ": OK"},
        {verify + "-crl_check -crl_download " + revoked.certFile, "certificate revoked"},
        {ocsp + "-cert " + revoked.certFile + " -url " + ca.url("/ocsp/" + ca.intermediate().serial), ": revoked"},
        {ocsp + "-no_nonce -respin " + dir.write("ocsp", ca.ocspReplyFor(ca.ecLeaf())), "Response verify OK"},
        {"ts -verify -token_in -in " + dir.write("token", ca.timeStampTokenFor("text")) + trust + "-data " +
             dir.write("data", "text"),
         "Verification: OK"},
        {"pkcs12 -passin pass:pw -nokeys -in " + dir.write("pfx", ca.rsaLeaf().pfx("pw")) + " | tr -d ' '",
         "subject=O=Test,CN=TestRoot"},
    };
    for (const auto& [arguments, expected] : cases) {
        std::string printed;
        runCommand("no_proxy=127.0.0.1 openssl " + arguments, &printed);
        EXPECT_NE(printed.find(expected), std::string::npos) << arguments << "\n" << printed;
    }
}

}  // namespace
