#include "net/dns/DnsCache.h"

#include <initializer_list>
#include <new>

#include "core/base/Lasting.h"
#include "core/base/ProcessLock.h"
#include "core/containers/_zvHashMap.h"
#include "core/platform/Psdk.h"
#include "core/strings/StringBuffer.h"

std::atomic<bool> DnsCache::m_dnsCachingEnabled{false};
std::atomic<unsigned int> DnsCache::m_timeToLiveMs{0};

namespace {

constexpr int kNumBuckets = 1000;
constexpr int kMaxInsertions = 800;

struct DnsCacheRecord : NonRefCountedObj {
    StringBuffer m_ipAddress;
    unsigned int m_insertTick = Psdk::getTickCount();
};

struct Generations {
    ProcessLock m_lock;
    _zvHashMap* m_new = nullptr;
    _zvHashMap* m_old = nullptr;
    int m_newCount = 0;  // insertions, not hosts
    bool m_finalized = false;

    void roll() {
        ZelvaneObject::deleteObject(m_old);
        m_old = m_new;
        m_new = nullptr;
        m_newCount = 0;
    }
    void clear() {
        roll();
        roll();
    }
};

std::atomic<bool> used{false};

Generations& generations() {
    used = true;
    return lasting<Generations>();
}

bool hasExpired(const DnsCacheRecord& record) {
    unsigned int timeToLive = DnsCache::m_timeToLiveMs;
    return timeToLive != 0 && Psdk::getTickCount() - record.m_insertTick > timeToLive;
}

}  // namespace

void DnsCache::dnsCacheInsert(const StringBuffer& host, const char* ipAddress) {
    if (!m_dnsCachingEnabled) return;
    Generations& all = generations();
    const std::lock_guard<std::mutex> lock(all.m_lock);
    if (all.m_finalized) return;
    if (host.getSize() == 0 || all.m_newCount >= kMaxInsertions) all.roll();
    if (!all.m_new) all.m_new = _zvHashMap::createNewObject(kNumBuckets);
    if (!all.m_new || host.getSize() == 0 || !ipAddress) return;

    auto* record = new (std::nothrow) DnsCacheRecord;
    if (!record) return;
    if (record->m_ipAddress.append(ipAddress) && all.m_new->hashInsertSb(host, record)) {
        ++all.m_newCount;
    } else {
        ZelvaneObject::deleteObject(record);
    }
}

bool DnsCache::dnsCacheLookup(const StringBuffer& host, StringBuffer& ipAddress) {
    ipAddress.clear();
    if (!m_dnsCachingEnabled) return false;
    Generations& all = generations();
    const std::lock_guard<std::mutex> lock(all.m_lock);
    for (_zvHashMap* generation : {all.m_new, all.m_old}) {
        auto* record = generation ? static_cast<DnsCacheRecord*>(generation->hashLookupSb(host)) : nullptr;
        if (!record) continue;
        if (!hasExpired(*record)) return ipAddress.append(record->m_ipAddress);
        generation->hashDeleteSb(host);
        if (generation == all.m_new && all.m_newCount > 0) --all.m_newCount;
        return false;
    }
    return false;
}

void DnsCache::dnsCacheClear() {
    Generations& all = generations();
    const std::lock_guard<std::mutex> lock(all.m_lock);
    all.clear();
}

bool DnsCache::isDnsCachingReady() {
    Generations& all = generations();
    const std::lock_guard<std::mutex> lock(all.m_lock);
    return !all.m_finalized;
}

void DnsCache::cleanupMemory() {
    if (!used) return;
    Generations& all = generations();
    const std::lock_guard<std::mutex> lock(all.m_lock);
    all.m_finalized = true;
    all.clear();
}
