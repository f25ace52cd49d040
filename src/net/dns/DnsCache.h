#pragma once

#include <atomic>

class StringBuffer;

// Host names that have been resolved, with their addresses, for the whole process. Off until the application turns it
// on; switching it off and on again keeps the entries.
//
// Two generations of at most 800 insertions bound its size: when the newer is full, the older one goes. Host names are
// keys as they stand, upper and lower case apart.
class DnsCache {
  public:
    static void dnsCacheInsert(const StringBuffer& host, const char* ipAddress);
    // Replaces the text; empty when the host isn't there.
    static bool dnsCacheLookup(const StringBuffer& host, StringBuffer& ipAddress);
    static void dnsCacheClear();

    // False once cleanupMemory has run, which ends a cache that was used for good.
    static bool isDnsCachingReady();
    static void cleanupMemory();

    static std::atomic<bool> m_dnsCachingEnabled;
    static std::atomic<unsigned int> m_timeToLiveMs;  // 0: entries don't expire
};
