/*
 * Checks lookups of mail, text and address records, and the connects that rest on them, against a
 * dnsmasq of its own. The one test runs twice: the outer run finds the variable kInside unset and
 * starts the same executable again in new namespaces, where the inner run starts dnsmasq and does
 * the checks. The outer run passes if the inner one exits with 0, and shows its output if not.
 */
#include <unistd.h>

#include "core/containers/ScoredStrings.h"
#include "net/dns/DnsCache.h"
#include "net/dns/ZelvaneResolve.h"
#include "net/NetTest.h"
#include "peers/PeerServer.h"
#include "peers/ScriptedServer.h"
#include "support/Command.h"

// The system's resolver asks port 53 of the servers in /etc/resolv.conf. So the test runs itself again in a network and
// a file tree of its own.
struct DnsPeer : NetTest {
    static constexpr char kInside[] = "DNS_TEST_IS_INSIDE";

    void runInside() {
        // A trial run, as unshare needs rights that not every machine grants.
        if (runCommand("unshare -nm ip link set lo up") != 0) GTEST_SKIP() << "This machine refuses unshare -nm.";
        PeerServer files;
        files.write("resolv.conf", "nameserver 127.0.0.1\n");
        files.write("hosts", "10.9.0.2 silent.hosts\n::1 silent.hosts\n");
        std::string output;
        EXPECT_EQ(runCommand(files.expand("unshare -nm sh -c 'ip link set lo up && ip route add 10.9.0.0/24 dev lo && "
                                          "mount --bind {dir}/hosts /etc/hosts && "
                                          "mount --bind {dir}/resolv.conf /etc/resolv.conf && ") +
                                 kInside + "=1 /proc/" + std::to_string(getpid()) + "/exe --gtest_filter=DnsPeer.*'",
                             &output),
                  0)
            << output;
    }

    void checkMailRecords(const std::string& key) {
        ScoredStrings all;
        StringBuffer value;
        EXPECT_TRUE(ZelvaneResolve::mxLookup("a.test", all, log));
        EXPECT_EQ(all.m_strings.getSize(), 3);
        // The domain is what follows the @, without the blanks. Of the preferences 20, 10 and 30
        // the lowest wins, which is neither the first nor the last record given to dnsmasq.
        EXPECT_TRUE(ZelvaneResolve::bestMxLookup("joe@ a.test ", value, log));
        EXPECT_EQ(text(value), "best.a.test");
        EXPECT_TRUE(zv_dkimLookup("s._domainkey.a.test", value, log));
        EXPECT_EQ(text(value), key);
        EXPECT_FALSE(ZelvaneResolve::mxLookup("nobody.test", all, log));
        EXPECT_TRUE(logged("Domain not found"));
    }

    void checkConnects() {
        ScriptedServer server([](Conversation&) {});
        ZelvaneSocket socket;
        DnsCache::m_dnsCachingEnabled = true;
        // Plants an outdated address. The connect must get past it and leave the address that
        // worked in the cache.
        DnsCache::dnsCacheInsert("many.test", "127.0.0.77");
        options.m_preferIpv6 = true;
        EXPECT_TRUE(socket.connectSocket("many.test", server.port(), options, params, log));
        EXPECT_TRUE(ZelvaneSocket::m_discoveredOnlyIpv4);
        StringBuffer cached;
        DnsCache::dnsCacheLookup("many.test", cached);
        EXPECT_EQ(text(cached), "127.0.0.1");

        EXPECT_FALSE(socket.connectSocket("many.test", 1, options, params, log));
        EXPECT_EQ(params.m_connectFailReason, kConnectRejected);
        EXPECT_FALSE(socket.connectSocket("b.test", server.port(), options, params, log));
        EXPECT_EQ(params.m_connectFailReason, kConnectDnsFailed);

        ZelvaneSocket listener;
        int port = 0;
        // Listens while m_preferIpv6 is still true, since the port has to be reached at ::1 below.
        ASSERT_TRUE(listener.listenOnPort(options, port, 5, params, log));
        options.m_preferIpv6 = false;
        options.m_connectTimeoutMs = 500;
        EXPECT_TRUE(socket.connectSocket("silent.hosts", port, options, params, log));
        EXPECT_EQ(text(socket.m_lastConnectedIp), "::1");
        EXPECT_FALSE(socket.connectSocket("silent.hosts", 1, options, params, log));
        EXPECT_EQ(params.m_connectFailReason, kConnectTimedOut);  // the silent one is tried again

        XString ip;
        EXPECT_TRUE(ZelvaneSocket::dnsLookup("<B.test>", 0, params, log, ip));
        EXPECT_EQ(text(ip), "10.1.2.3");
        // An IPv6 address gives no result here, and the old one must be wiped.
        EXPECT_FALSE(ZelvaneSocket::dnsLookup("::1", 0, params, log, ip));
        EXPECT_EQ(text(ip), "");
    }
};

TEST_F(DnsPeer, RecordsAndAddressesComeFromDnsmasq) {
    if (!getenv(kInside)) return runInside();
    // A string in a TXT record holds at most 255 bytes, so the key of 750 is split in three and
    // the lookup has to join them. It is also more than the 512 bytes of a classic UDP answer.
    const std::string part(250, 'k');
    PeerServer dnsmasq;
    dnsmasq.write(
        "hosts", "::1 many.test\n127.0.0.2 many.test\n127.0.0.1 many.test\n127.0.0.3 many.test\n10.1.2.3 www.b.test\n");
    ASSERT_TRUE(dnsmasq.start(
        "{unpacked}/usr/sbin/dnsmasq -d -C /dev/null --listen-address=127.0.0.1 --bind-interfaces --no-resolv "
        "--no-hosts "
        "--addn-hosts={dir}/hosts --local=/test/ --mx-host=a.test,far.a.test,20 --mx-host=a.test,best.a.test,10 "
        "--mx-host=a.test,last.a.test,30 --txt-record=s._domainkey.a.test," +
            part + "," + part + "," + part,
        "read "));
    checkMailRecords(part + part + part);
    checkConnects();
}
