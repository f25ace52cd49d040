/*
 * Gathers events of entropy in hash pools, folds the pools into a key and turns that key into
 * output by encrypting a 128-bit counter. Entropy enters the pools in turn, a reseed hashes the
 * due ones together with the old key, and each read draws its blocks and then replaces the key.
 * Whoever changes m_key must call keyCipher afterwards, since blocks are made from m_expandedKey
 * alone. The private methods take no lock and count on their caller to hold it.
 */
#include "crypto/random/_zvPrngFortuna.h"

#include <algorithm>
#include <new>

#include "core/base/CritSecExitor.h"
#include "core/base/Wipe.h"
#include "core/buffers/DataBuffer.h"
#include "core/codings/ContentCoding.h"
#include "core/log/LogContextExitor.h"
#include "core/strings/StringBuffer.h"
#include "crypto/ByteOrder.h"
#include "crypto/hash/_zvSha2.h"
#include "crypto/random/_zvEntropy.h"

static constexpr unsigned int kBlock = 16;
static constexpr unsigned int kDigest = 32;       // also the most that an event brings
static constexpr unsigned int kEnoughBytes = 64;  // of new entropy in pool 0 for a reseed
static constexpr unsigned int kMaxReads = 10;

_zvPrngFortuna::~_zvPrngFortuna() {
    CritSecExitor lock(this);
    deletePools();
    wipeMemory(m_key, sizeof m_key);
    wipeMemory(&m_expandedKey, sizeof m_expandedKey);
    wipeMemory(m_counter, sizeof m_counter);
}

_zvPrngFortuna* _zvPrngFortuna::createNewObject() { return new (std::nothrow) _zvPrngFortuna; }

void _zvPrngFortuna::deletePools() {
    for (_zvSha2*& pool : m_pools) {
        if (pool) ZelvaneObject::deleteObject(pool);
        pool = nullptr;
    }
}

bool _zvPrngFortuna::prng_start(LogBase&) {
    CritSecExitor lock(this);
    deletePools();
    // With m_reseedCount at 0, the next prng_read takes the generator for unseeded and fetches
    // system entropy first.
    m_nextPool = m_pool0Bytes = m_readsSinceReseed = 0;
    m_reseedCount = 0;
    memset(m_key, 0, sizeof m_key);
    memset(m_counter, 0, sizeof m_counter);
    keyCipher();
    return true;
}

void _zvPrngFortuna::keyCipher() {
    m_aes = &aesCode();
    m_aes->expandKey(m_expandedKey, m_key, sizeof m_key);
}

// ---- Entropy ----

bool _zvPrngFortuna::prng_addEntropy(const unsigned char* data, unsigned int n, LogBase& log) {
    LogContextExitor logContext(log, "fortunaAddEntropy");
    if (!data || n == 0) return true;
    CritSecExitor lock(this);
    // Of a longer event only the first 32 bytes count, so its length fits into the single byte of
    // the header. The turn passes to the next pool only after a success.
    if (!addToPool(m_nextPool, data, std::min(n, kDigest))) return false;
    m_nextPool = (m_nextPool + 1) % kNumPools;
    return true;
}

bool _zvPrngFortuna::addToPool(unsigned int i, const unsigned char* data, unsigned int n) {
    if (!m_pools[i]) m_pools[i] = _zvSha2::createSha256();
    if (!m_pools[i]) return false;
    const unsigned char header[2] = {0, static_cast<unsigned char>(n)};  // source and length
    m_pools[i]->AddData(header, sizeof header);
    m_pools[i]->AddData(data, n);
    if (i == 0) m_pool0Bytes += n;
    return true;
}

// For a generator that nobody seeded, or that has a twin: another process gives the same bytes.
bool _zvPrngFortuna::addSystemEntropy(LogBase& log) {
    unsigned char entropy[kDigest];
    // Pool 0 takes part in every reseed, so these bytes reach the key at the very next one.
    const bool ok = _zvEntropy::getEntropy(kDigest, entropy, log) && addToPool(0, entropy, kDigest);
    wipeMemory(entropy, sizeof entropy);
    return ok;
}

// The pool's digest; the pool goes on from it.
static void drain(_zvSha2& pool, unsigned char* digest) {
    pool.FinalDigest(digest);
    pool.AddData(digest, kDigest);
}

bool _zvPrngFortuna::prng_ready(LogBase& log) {
    CritSecExitor lock(this);
    return reseed(log);
}

bool _zvPrngFortuna::reseed(LogBase& log) {
    LogContextExitor logContext(log, "fortunaReseed");
    // Events begin with pool 0, so if it is null, none has come at all. A failure here leaves the
    // key and the counts as they were.
    if (!m_pools[0] && !addSystemEntropy(log)) return false;
    m_reseedCount++;
    _zvSha2 hash(256);
    // The old key goes in too, so a reseed from poor entropy doesn't lose what the key already
    // held.
    hash.AddData(m_key, sizeof m_key);
    unsigned char digest[kDigest];
    for (unsigned int i = 0; i < kNumPools; i++) {
        if (m_pools[i]) {
            drain(*m_pools[i], digest);
            hash.AddData(digest, sizeof digest);
        }
        // The loop ends behind the lowest set bit of the count: reseed 1 drains pool 0 alone,
        // reseed 4 (binary 100) drains pools 0, 1 and 2.
        if (m_reseedCount >> i & 1) break;
    }
    wipeMemory(digest, sizeof digest);
    hash.FinalDigest(m_key);
    wipeStack();
    countUp();
    m_pool0Bytes = m_readsSinceReseed = 0;
    // A forked child sees another number than this one, by which prng_read knows that it must
    // reseed.
    m_forks = _zvEntropy::numForks();
    keyCipher();
    return true;
}

// ---- Output ----

void _zvPrngFortuna::countUp() {
    // Both words form one number: when the low one wraps round to 0, the high one takes the carry.
    if (++m_counter[0] == 0) ++m_counter[1];
}

// The counters are encrypted where they stand, some at a time.
void _zvPrngFortuna::nextBlocks(unsigned char* out, unsigned int count) {
    constexpr unsigned int kAtOnce = 64;
    for (unsigned int n; count; count -= n, out += kBlock * n) {
        // 100 blocks go in two rounds, of 64 and 36.
        n = std::min(count, kAtOnce);
        for (unsigned int i = 0; i < n; i++) {
            storeLe64(out + kBlock * i, m_counter[0]);
            storeLe64(out + kBlock * i + 8, m_counter[1]);
            countUp();
        }
        m_aes->encrypt(m_expandedKey, out, out, n);
    }
}

bool _zvPrngFortuna::prng_read(unsigned int n, DataBuffer& out, LogBase& log) {
    if (n == 0) return true;
    CritSecExitor lock(this);
    const bool isOwn = m_reseedCount > 0 && m_forks == _zvEntropy::numForks();
    if (!isOwn && !(addSystemEntropy(log) && reseed(log))) return false;
    m_readsSinceReseed++;
    // The tenth read since the last reseed begins with a new one; 64 bytes in pool 0 bring it
    // forward.
    if ((m_readsSinceReseed >= kMaxReads || m_pool0Bytes >= kEnoughBytes) && !reseed(log)) {
        return failWith(log, "Reseed failed.");
    }
    unsigned char* to = out.getAppendPtr(n);
    if (!to) return false;
    // For 40 bytes, two whole blocks go straight to the output and 8 bytes come from a third,
    // whose other 8 are wiped and not kept for the next read.
    const unsigned int rest = n % kBlock;
    nextBlocks(to, n / kBlock);
    if (rest) {
        unsigned char block[kBlock];
        nextBlocks(block, 1);
        memcpy(to + n - rest, block, rest);
        wipeMemory(block, sizeof block);
    }
    out.addToSize(n);

    // Two more blocks become the next key, so the key that made this output is gone before the
    // caller gets it.
    nextBlocks(m_key, sizeof m_key / kBlock);
    keyCipher();
    return true;
}

// ---- Entropy for another generator ----

bool _zvPrngFortuna::prng_exportEntropy(StringBuffer& text, LogBase&) {
    CritSecExitor lock(this);
    text.clear();
    DataBuffer digests;
    digests.m_secure = true;
    unsigned char digest[kDigest];
    bool ok = true;
    for (_zvSha2* pool : m_pools) {
        if (!pool) continue;
        // Draining moves the pool on, so an export changes what later reseeds mix in.
        drain(*pool, digest);
        ok = ok && digests.append(digest, sizeof digest);
    }
    wipeMemory(digest, sizeof digest);
    if (digests.empty()) return ok;
    return ok && ContentCoding::encodeBase64_noCrLf(digests.getData2(), digests.getSize(), text);
}

bool _zvPrngFortuna::prng_importEntropy(const StringBuffer& text, LogBase& log) {
    DataBuffer bytes;
    bytes.m_secure = true;
    ContentCoding::decodeBase64ToDb(text.getString(), text.getSize(), bytes);
    // Only whole pieces of 32 bytes count: 100 bytes make three events, and the last 4 are
    // dropped. With at most 32 pieces, one import goes round the pools once.
    const unsigned int numPieces = std::min(bytes.getSize() / kDigest, kNumPools);
    for (unsigned int i = 0; i < numPieces; i++) {
        if (!prng_addEntropy(bytes.getData2() + kDigest * i, kDigest, log)) return false;
    }
    return true;
}
