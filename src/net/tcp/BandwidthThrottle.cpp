#include "net/tcp/BandwidthThrottle.h"

#include <algorithm>

#include "core/platform/Psdk.h"
#include "core/progress/ProgressMonitor.h"

static constexpr unsigned int kWindowMs = 5000;

void BandwidthThrottle::clearAll() {
    for (BandwidthBucket& bucket : m_buckets) {
        bucket.m_startTick = 0;
        bucket.m_byteCount = 0;
    }
}

long long BandwidthThrottle::getCurrentBytesPerSecond2(long long& totalBytes, unsigned int& oldestStart) {
    constexpr unsigned int kShortestMs = 20;  // a burst within less says nothing about a rate
    totalBytes = 0;
    oldestStart = 0;
    unsigned int now = Psdk::getTickCount();
    if (now < kWindowMs) return 0;
    for (BandwidthBucket& bucket : m_buckets) {
        if (bucket.m_startTick == 0 || bucket.m_byteCount == 0) continue;
        if (bucket.m_startTick < now - kWindowMs) {
            bucket.m_startTick = 0;
            bucket.m_byteCount = 0;
            continue;
        }
        totalBytes += bucket.m_byteCount;
        if (oldestStart == 0 || bucket.m_startTick < oldestStart) oldestStart = bucket.m_startTick;
    }
    if (totalBytes == 0 || now < oldestStart) return 0;
    return totalBytes * 1000 / std::max(now - oldestStart, kShortestMs);
}

long long BandwidthThrottle::getCurrentBytesPerSecond() {
    long long totalBytes;
    unsigned int oldestStart;
    return getCurrentBytesPerSecond2(totalBytes, oldestStart);
}

// The bucket of the current second, or null when the clock leaves none to take.
BandwidthBucket* BandwidthThrottle::takeBucket(unsigned int now) {
    constexpr unsigned int kSecond = 1000;
    for (BandwidthBucket& bucket : m_buckets) {
        if (bucket.m_startTick > now) {
            bucket.m_startTick = 0;
            bucket.m_byteCount = 0;
        }
        if (bucket.m_startTick != 0 && now - bucket.m_startTick <= kSecond) return &bucket;
    }
    for (BandwidthBucket& bucket : m_buckets) {
        if (bucket.m_startTick != 0) continue;
        bucket.m_startTick = now;
        return &bucket;
    }
    return nullptr;
}

bool BandwidthThrottle::waitForGo(unsigned int byteCount, ProgressMonitor* monitor, LogBase& log) {
    constexpr long long kLongestWaitMs = 10000;
    if (m_maxBytesPerSec <= 0 || byteCount == 0) return false;

    long long totalBytes;
    unsigned int oldestStart;
    getCurrentBytesPerSecond2(totalBytes, oldestStart);
    unsigned int now = Psdk::getTickCount();
    BandwidthBucket* bucket = now < oldestStart ? nullptr : takeBucket(now);
    if (!bucket) {
        clearAll();
        return false;
    }
    bucket->m_byteCount += byteCount;
    m_currentBucket = static_cast<unsigned int>(bucket - m_buckets);

    long long neededMs = (totalBytes + byteCount) * 1000 / m_maxBytesPerSec;
    long long passedMs = now - oldestStart;
    if (neededMs <= passedMs) return false;
    auto waitMs = static_cast<int>(std::min(neededMs - passedMs, kLongestWaitMs));

    int heartbeat = monitor ? static_cast<int>(std::min<unsigned int>(monitor->getHeartbeatMs(), 0x7FFFFFFF)) : 0;
    if (heartbeat == 0 || waitMs < heartbeat) {
        Psdk::sleepMs(waitMs);
        return false;
    }
    for (; waitMs > 0; waitMs -= heartbeat) {
        Psdk::sleepMs(std::min(waitMs, heartbeat));
        if (monitor->abortCheck(log)) return true;
    }
    return false;
}

void BandwidthThrottle::adjustLastBucket(int delta) {
    if (m_currentBucket >= kBuckets) return;
    long long& count = m_buckets[m_currentBucket].m_byteCount;
    count = std::max(count + delta, 0LL);
}
