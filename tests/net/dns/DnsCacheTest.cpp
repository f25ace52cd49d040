/*
 * Checks that the DNS cache answers only while it is enabled, forgets old entries as new ones
 * come, and honours a time to live. Its state is static and shared by the whole process, so the
 * fixture clears it before each test and resets the switches afterwards.
 */
#include <gtest/gtest.h>

#include <string>

#include "core/platform/Psdk.h"
#include "core/strings/StringBuffer.h"
#include "net/dns/DnsCache.h"

namespace {

std::string lookup(const char* host) {
    // Starts with a value so that a miss has to empty it, not just return false.
    StringBuffer ip("old");
    bool found = DnsCache::dnsCacheLookup(host, ip);
    EXPECT_EQ(found, ip.getSize() != 0);
    return ip.getString();
}

struct DnsCacheTest : testing::Test {
    DnsCacheTest() {
        DnsCache::m_dnsCachingEnabled = true;
        DnsCache::dnsCacheClear();
    }
    ~DnsCacheTest() override {
        DnsCache::m_dnsCachingEnabled = false;
        DnsCache::m_timeToLiveMs = 0;
    }
};

TEST_F(DnsCacheTest, AnswersOnlyWhileEnabled) {
    DnsCache::dnsCacheInsert("a", "::1");
    DnsCache::m_dnsCachingEnabled = false;
    DnsCache::dnsCacheInsert("b", "1.2.3.4");
    EXPECT_EQ(lookup("a"), "");
    DnsCache::m_dnsCachingEnabled = true;
    EXPECT_EQ(lookup("a"), "::1");
    // Names are compared with their case.
    EXPECT_EQ(lookup("A"), "");
    EXPECT_EQ(lookup("b"), "");
    DnsCache::dnsCacheClear();
    EXPECT_EQ(lookup("a"), "");
}

TEST_F(DnsCacheTest, KeepsTwoGenerations) {
    DnsCache::dnsCacheInsert("first", "1.1.1.1");
    // Repeats count as inserts. "first", 799 times "same" and "next generation" make 801, after
    // which "first" is still held; the 802nd pushes it out, though there were only four different
    // names.
    for (int i = 1; i < 800; ++i) DnsCache::dnsCacheInsert("same", "2.2.2.2");
    DnsCache::dnsCacheInsert("next generation", "3.3.3.3");
    EXPECT_EQ(lookup("first"), "1.1.1.1");
    DnsCache::dnsCacheInsert("", "4.4.4.4");
    EXPECT_EQ(lookup("first"), "");
    EXPECT_EQ(lookup("next generation"), "3.3.3.3");
}

TEST_F(DnsCacheTest, EntriesExpire) {
    DnsCache::dnsCacheInsert("a", "1.1.1.1");
    DnsCache::m_timeToLiveMs = 60000;
    EXPECT_EQ(lookup("a"), "1.1.1.1");
    // Makes the entry older than the limit of 1 ms set next.
    Psdk::sleepMs(5);
    DnsCache::m_timeToLiveMs = 1;
    EXPECT_EQ(lookup("a"), "");
    // A limit of 0 means that entries don't expire, so one that was merely hidden would show up
    // again.
    DnsCache::m_timeToLiveMs = 0;
    EXPECT_EQ(lookup("a"), "");  // gone, not just hidden
}

}  // namespace
