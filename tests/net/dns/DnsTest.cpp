/*
 * Checks the reading of DNS messages and the ways a lookup can end. answer() and message() build
 * messages byte by byte and describe() turns the parsed result into one line of text, for fixed
 * cases and for mutated ones. The lookups are given resolver functions of the test's own, so that
 * it decides when an answer comes and whether it is an error.
 */
#include <future>

#include "net/dns/DnsResponse.h"
#include "net/dns/HostnameResolve.h"
#include "net/NetTest.h"
#include "support/Mutations.h"

using DnsTest = NetTest;

// The name is a pointer to offset 12, where the question's name starts right after the header.
// Type and length get one byte each here, so neither may exceed 255.
static std::string answer(int type, const std::string& data) {
    return binary({0xC0, 12, 0, type, 0, 1, 0, 0, 0, 9, 0, static_cast<int>(data.size())}) + data;
}

static std::string message(std::initializer_list<std::string> answers) {
    std::string all = binary({0, 0, 0x81, 0x80, 0, 1, 0, static_cast<int>(answers.size()), 0, 0, 0, 0}) +
                      binary({1, 'a', 4, 't', 'e', 's', 't', 0, 0, 15, 0, 1});
    for (const std::string& one : answers) all += one;
    return all;
}

// The preference is 1 * 256 + 2 = 258, and the name is "m" followed by a pointer to "a.test".
static const std::string kMx = answer(15, binary({1, 2, 1, 'm', 0xC0, 12}));
static const std::string kTxt = answer(16, binary({1, 'x', 0, 2, 'y', 'z'}));

static std::string describe(const std::string& bytes, LogBase& log) {
    // Exactly as long as the message, without the zero that ends a std::string, so that a memory
    // checker can notice a read past the end.
    const std::vector<unsigned char> exact(bytes.begin(), bytes.end());
    DnsResponse response;
    std::string all = response.loadResponse(exact.data(), static_cast<unsigned int>(exact.size()), log) ? "ok" : "bad";
    // Runs after a failed load too, which shows that answers read before the damage are kept.
    for (int i = 0; i < response.numAnswers(); ++i) {
        StringBuffer value;
        int preference = 0;
        if (response.getMxInfo(i, preference, value)) all += " " + std::to_string(preference);
        // Leaves value alone if the answer isn't a TXT record, so the mail host from getMxInfo is
        // still there to print.
        response.getTxtInfo(i, value);
        all += " '" + text(value) + "'";
    }
    return all;
}

TEST_F(DnsTest, AnswersAreRead) {
    const std::pair<std::string, const char*> cases[] = {
        {message({kMx, answer(1, "1234"), kTxt}), "ok 258 'm.a.test' '' 'xyz'"},
        {message({}).substr(0, 12), "ok"},
        {message({kTxt, kMx.substr(0, kMx.size() - 1)}), "bad 'xyz'"},
        {message({answer(15, binary({0, 1, 0xC0, 38}))}), "ok ''"},          // a pointer to itself
        {message({answer(15, binary({0, 1, 1, 'm', 0xC0, 99}))}), "ok ''"},  // beyond the end: no half name
        {message({answer(16, binary({1, 'x', 9, 'y'}))}), "ok 'x'"},
    };
    for (const auto& [bytes, expected] : cases) EXPECT_EQ(describe(bytes, log), expected);
}

TEST_F(DnsTest, MutatedAnswersDoNoHarm) {
    Mutations(20000).of({message({kMx, kTxt, kMx})}, [&](const std::string& bytes) {
        // Keeps the log from growing over 20000 messages. The size limit below catches names that
        // pointers would blow up.
        log.ClearLog();
        ASSERT_LT(describe(bytes, log).size(), 1000u);
    });
}

static std::shared_future<void> resolverMayAnswer;

static int slowResolver(const char*, NetAddress::Family family, NetAddressList& addresses, StringBuffer* officialName) {
    // Waits on its own copy, since the threads of several abandoned lookups wait at the same time.
    std::shared_future<void>(resolverMayAnswer).wait();
    if (officialName) officialName->setString("official.test");
    // A numeric address, so no DNS server is asked.
    return NetSystem::resolve("127.0.0.9", family, addresses, nullptr);
}

TEST_F(DnsTest, ALookupCanBeGivenUp) {
    std::promise<void> answerNow;
    resolverMayAnswer = answerNow.get_future();
    NetAddressList addresses;
    const auto resolve = [&](unsigned int ms) {
        return HostnameResolve::resolveHostname("a.test", NetAddress::kIpv4, ms, addresses, params, log, slowResolver);
    };
    StringBuffer name("a");
    const auto findName = [&](unsigned int ms) {
        return HostnameResolve::officialName("a.test", ms, name, params, log, slowResolver);
    };
    EXPECT_FALSE(resolve(kBriefMs));
    EXPECT_EQ(params.m_connectFailReason, kConnectDnsTimedOut);
    EXPECT_FALSE(findName(kBriefMs));

    // From here the lookups have no time limit, 0 meaning none, and only the heartbeat can end
    // them.
    Heartbeats abortAtOnce([] { return true; });
    params.m_progressMonitor = &abortAtOnce.monitor;
    EXPECT_FALSE(resolve(0));
    EXPECT_EQ(params.m_connectFailReason, kConnectAborted);
    EXPECT_FALSE(findName(0));
    // A lookup that was given up must not touch the caller's name.
    EXPECT_EQ(text(name), "a");

    params.m_progressMonitor = nullptr;
    // Also lets the threads of the four abandoned lookups finish.
    answerNow.set_value();
    ASSERT_TRUE(resolve(0));
    EXPECT_EQ(addresses.items[0].bytes[3], 9);
    EXPECT_TRUE(findName(0));
    EXPECT_EQ(text(name), "official.test");
}

TEST_F(DnsTest, TheLogHasTheResolversReason) {
    const auto failing = [](const char*, NetAddress::Family, NetAddressList&, StringBuffer*) { return 7; };
    NetAddressList addresses;
    EXPECT_FALSE(
        HostnameResolve::resolveHostname("a.test", NetAddress::kAnyFamily, 0, addresses, params, log, failing));
    EXPECT_EQ(params.m_connectFailReason, kConnectDnsFailed);
    EXPECT_TRUE(logged("gai_error: 7")) << logText();
}
