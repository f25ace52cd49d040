// Every thread has a generator of its own, so that none waits for another: ChaCha20, whose key stream gives the next
// key and a buffer of random bytes, which are wiped as they are handed out. The key mixes the one before with bytes
// from the system and with a pool that all threads share.
#include "crypto/random/ZelvaneRand.h"

#include <algorithm>
#include <atomic>
#include <cstdint>

#include "core/base/Wipe.h"
#include "core/buffers/DataBuffer.h"
#include "core/codings/ContentCoding.h"
#include "core/log/LogNull.h"
#include "core/platform/ThreadSecret.h"
#include "core/strings/StringBuffer.h"
#include "crypto/cipher/chacha/ChaCha20.h"
#include "crypto/hash/_zvSha2.h"
#include "crypto/random/_zvEntropy.h"

namespace {

constexpr unsigned int kKeySize = 32;
constexpr unsigned int kBufferSize = 1024;
// A refill yields 1024 − 32 = 992 bytes to hand out, so one seed lasts for at most 1024 · 992 =
// 1015808 bytes of the buffer. A large request counts as 32 of them, since only its own key comes
// from there.
constexpr unsigned int kRefillsPerSeed = 1024;

// Set once by cleanupMemory and not reset.
std::atomic<bool> finished{false};
std::atomic<uint64_t> generation{1};  // counts the seeds from outside, which all threads take
std::atomic<uint64_t> pool[kKeySize / 8];

// XOR keeps what earlier seeds contributed and gives the same result in any order, so threads that
// reseed at once need no lock.
void mixIntoPool(const unsigned char* digest) {
    for (unsigned int i = 0; i < kKeySize / 8; i++) {
        uint64_t word;
        memcpy(&word, digest + 8 * i, 8);
        pool[i].fetch_xor(word);
    }
}

// One per thread, hence without locks. The global generation starts at 1, so a state with
// generation 0 is stale and gets seeded before its first byte goes out.
struct Generator {
    unsigned char key[kKeySize];
    unsigned char buffer[kBufferSize];
    unsigned int left;     // bytes at the buffer's end that were not handed out yet
    unsigned int refills;  // with this seed
    unsigned int forks;    // at this seed
    uint64_t generation;   // 0: never seeded

    bool isStale() const;
    bool seed();
    bool refill();
    bool read(unsigned char* out, size_t n);
};

bool readRandom(unsigned char* out, size_t n) {
    Generator* const generator = threadSecret<Generator>();
    return generator && generator->read(out, n);
}

// Writes n bytes of the ChaCha20 stream for this key. The nonce and the starting counter are
// fixed, so a key must serve for one call only: a second one would give the same bytes.
void keyStream(const unsigned char* key, unsigned char* out, size_t n) {
    static const unsigned char nonce[12] = {};
    ChaCha20 cipher;
    cipher.setKey(key, kKeySize);
    cipher.start(0, nonce);
    memset(out, 0, n);
    // Whole blocks go straight to the output; the rest is cut from a spare block. With 64-byte
    // blocks, n = 1100 gives 1088 bytes directly and 12 from the spare one.
    const size_t whole = n - n % ChaCha20::kBlockSize;
    cipher.crypt(out, out, whole / ChaCha20::kBlockSize);
    if (whole < n) {
        unsigned char last[ChaCha20::kBlockSize] = {};
        cipher.crypt(last, last, 1);
        memcpy(out + whole, last, n - whole);
        wipeMemory(last, sizeof last);
    }
    wipeMemory(&cipher, sizeof cipher);
    wipeStack();
}

// A changed fork count means that another process may hold a copy of this key and buffer. The
// relaxed load keeps this check cheap, as it runs on every read.
bool Generator::isStale() const {
    return generation != ::generation.load(std::memory_order_relaxed) || forks != _zvEntropy::numForks();
}

bool Generator::seed() {
    // Read before the pool. If another thread reseeds in between, the older number is stored below
    // and the next read seeds again; read afterwards, it could mark a seed as taken that isn't in
    // the key.
    const uint64_t current = ::generation.load();
    LogNull log;
    unsigned char entropy[kKeySize];
    // On failure nothing has changed yet, so a stale generator stays stale and the next read tries
    // again.
    if (!_zvEntropy::getEntropy(kKeySize, entropy, log)) return false;
    uint64_t shared[kKeySize / 8];
    for (unsigned int i = 0; i < kKeySize / 8; i++) shared[i] = pool[i].load();
    _zvSha2 hash(256);
    hash.AddData(key, sizeof key);
    hash.AddData(entropy, sizeof entropy);
    hash.AddData(shared, sizeof shared);
    hash.FinalDigest(key);
    wipeMemory(entropy, sizeof entropy);
    wipeMemory(shared, sizeof shared);
    // Drops the bytes still buffered from the old key, so that the next read must refill with the
    // new one.
    left = refills = 0;
    forks = _zvEntropy::numForks();
    generation = current;
    return true;
}

bool Generator::refill() {
    if (refills == kRefillsPerSeed && !seed()) return false;
    refills++;
    keyStream(key, buffer, sizeof buffer);
    // The first 32 bytes become the next key and are wiped from the buffer, never handed out. The
    // key that made this buffer is thereby gone, and output already given can't be computed again
    // from the present state.
    memcpy(key, buffer, kKeySize);
    wipeMemory(buffer, kKeySize);
    left = kBufferSize - kKeySize;
    return true;
}

bool Generator::read(unsigned char* out, size_t n) {
    if (finished.load(std::memory_order_relaxed)) return false;
    if (isStale() && !seed()) return false;
    if (n > kBufferSize) {
        // A key stream of its own, straight to its place.
        unsigned char ownKey[kKeySize];
        // Goes one level deep only, since 32 bytes are below the limit.
        if (!read(ownKey, sizeof ownKey)) return false;
        keyStream(ownKey, out, n);
        wipeMemory(ownKey, sizeof ownKey);
        return true;
    }
    while (n) {
        if (left == 0 && !refill()) return false;
        const unsigned int taken = static_cast<unsigned int>(std::min<size_t>(n, left));
        // Unused bytes lie at the end: right after a refill left is 992, and reading starts at
        // offset 32, behind the place of the key.
        unsigned char* from = buffer + kBufferSize - left;
        memcpy(out, from, taken);
        wipeMemory(from, taken);
        left -= taken;
        out += taken;
        n -= taken;
    }
    return true;
}

}  // namespace

bool ZelvaneRand::randomBytes(unsigned int n, DataBuffer& out) {
    if (n == 0) return true;
    unsigned char* to = out.getAppendPtr(n);
    if (!to || !readRandom(to, n)) return false;
    // The size grows only after success, so bytes of a failed request don't become part of the
    // buffer.
    out.addToSize(n);
    return true;
}

bool ZelvaneRand::randomBytes2(unsigned int n, DataBuffer& out, LogBase& log) {
    if (randomBytes(n, out)) return true;
    return failWith(log, "Failed to generate random bytes.");
}

bool ZelvaneRand::randomEncoded(unsigned int n, const char* encodingName, StringBuffer& out) {
    DataBuffer bytes;
    bytes.m_secure = true;
    StringBuffer text;  // an encoding that isn't known would clear what is there
    text.setSecureBuf(true);
    return randomBytes(n, bytes) && bytes.encodeDB(encodingName, text) && out.append(text);
}

// Can't report a failure: after cleanupMemory the result is 0.
unsigned int ZelvaneRand::randomUnsignedLong() {
    unsigned int value = 0;
    readRandom(reinterpret_cast<unsigned char*>(&value), sizeof value);
    return value;
}

int ZelvaneRand::randomInt(int low, int high) {
    if (low >= high) return low;
    // Computed in 64 bits, because high − low can exceed an int and the full int range has 2^32
    // values.
    const uint64_t range = static_cast<uint64_t>(int64_t{high} - low) + 1;
    // Values beyond the last whole multiple of the range would favour the lower numbers.
    const uint64_t whole = (uint64_t{1} << 32) / range * range;
    uint32_t value;
    // For 1 to 6 the range is 6 and whole is 4294967292, so the four highest values are drawn
    // again. Less than half of all values are ever refused, which keeps the loop short.
    do {
        if (!readRandom(reinterpret_cast<unsigned char*>(&value), sizeof value)) return low;
    } while (value >= whole);
    return static_cast<int>(low + static_cast<int64_t>(value % range));
}

unsigned int ZelvaneRand::getUniqueCounter32() {
    static std::atomic<unsigned int> last{0};
    if (finished.load()) return 0;
    const unsigned int value = ++last;
    // When the counter wraps to 0, that value is skipped, as 0 means that the generator is
    // finished.
    return value ? value : ++last;
}

// ---- Seeds ----

bool ZelvaneRand::prngReseed(const DataBuffer& seed) {
    if (finished.load()) return false;
    LogNull log;
    unsigned char entropy[kKeySize], digest[kKeySize];
    if (!_zvEntropy::getEntropy(kKeySize, entropy, log)) return false;
    _zvSha2 hash(256);
    hash.AddData(entropy, sizeof entropy);
    hash.AddData(seed.getData2(), seed.getSize());
    hash.FinalDigest(digest);
    // The pool must change before the generation does: a thread that sees the new number then also
    // finds the new seed in the pool.
    mixIntoPool(digest);
    wipeMemory(entropy, sizeof entropy);
    wipeMemory(digest, sizeof digest);
    generation.fetch_add(1);
    return true;
}

bool ZelvaneRand::prngImportEntropy(const StringBuffer& text, LogBase& log) {
    DataBuffer seed;
    seed.m_secure = true;
    const bool decoded = ContentCoding::decodeBase64ToDb(text.getString(), text.getSize(), seed);
    // Empty text is accepted and mixes in fresh entropy alone; text that decodes to nothing is
    // refused.
    if (!decoded || (seed.empty() && text.getSize())) return failWith(log, "Failed to import base64 entropy for R250");
    return prngReseed(seed);
}

bool ZelvaneRand::prngExportEntropy(StringBuffer& text, LogBase& log) {
    text.clear();
    DataBuffer bytes;
    bytes.m_secure = true;
    unsigned char digest[kKeySize];
    if (!randomBytes2(kKeySize, bytes, log)) return false;
    // Only the hash leaves, not the generator's own output. Its 32 bytes make 44 characters in
    // base64.
    _zvSha2::calcSha256(bytes, digest);
    const bool ok = ContentCoding::encodeBase64_noCrLf(digest, sizeof digest, text);
    wipeMemory(digest, sizeof digest);
    return ok;
}

void ZelvaneRand::cleanupMemory() {
    // The flag is set before the pool is cleared, and only the first call clears it.
    if (finished.exchange(true)) return;
    for (std::atomic<uint64_t>& word : pool) word = 0;
}
