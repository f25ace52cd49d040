/*
 * Computes the Poly1305 tag of a message that may arrive in pieces of any length. The constructor
 * splits the key into the multiplier r and the pad; add gathers bytes into blocks of 16, and
 * addBlocks sends long runs to a vector routine where it can and the remainder through
 * addAndMultiply. Both paths work on the same sum in m_sum, so one can go on where the other
 * stopped. finish takes in a last partial block, reduces the sum and adds the pad; it changes the
 * sum in place, so it must come last and only once.
 */
#include "crypto/hash/Poly1305.h"

#include "core/base/Wipe.h"
#include "core/platform/CpuFeatures.h"
#include "crypto/ByteOrder.h"

typedef unsigned __int128 uint128;

Poly1305::Poly1305(const unsigned char* key) {
    m_sum = {};
    // Clearing the top four bits of each half leaves room for the carries in multiply, and the two
    // lowest bits of r[1] must be 0 for its shift by 2 to be exact.
    m_sum.r[0] = loadLe64(key) & 0x0FFFFFFC0FFFFFFF;
    m_sum.r[1] = loadLe64(key + 8) & 0x0FFFFFFC0FFFFFFC;
    m_pad[0] = loadLe64(key + 16);
    m_pad[1] = loadLe64(key + 24);
}

Poly1305::~Poly1305() { wipeMemory(this, sizeof *this); }

// h becomes h * r. As r[1] is a multiple of 4, what overflows 2^130 comes back as 5/4 of it without a division.
static inline void multiply(uint64_t* h, const uint64_t* r) {
    const uint64_t folded = r[1] + (r[1] >> 2);
    const uint128 low = static_cast<uint128>(h[0]) * r[0] + static_cast<uint128>(h[1]) * folded;
    const uint128 high =
        static_cast<uint128>(h[0]) * r[1] + static_cast<uint128>(h[1]) * r[0] + h[2] * folded + (low >> 64);
    const uint64_t top = h[2] * r[0] + static_cast<uint64_t>(high >> 64);
    // The part of top above its two low bits counts 2^130 and is worth 5 times as much at the
    // bottom. With top = 13 the two terms are 3 and 12, together 5 * 3, and 13 & 3 = 1 stays in
    // h[2].
    uint128 sum = static_cast<uint128>(static_cast<uint64_t>(low)) + (top >> 2) + (top & ~uint64_t{3});
    h[0] = static_cast<uint64_t>(sum);
    sum = (sum >> 64) + static_cast<uint64_t>(high);
    h[1] = static_cast<uint64_t>(sum);
    h[2] = (top & 3) + static_cast<uint64_t>(sum >> 64);
}

// `end` is the bit behind the block: 1 for a whole one.
static inline void addAndMultiply(uint64_t* h, const uint64_t* r, const unsigned char* block, uint64_t end) {
    uint128 sum = static_cast<uint128>(h[0]) + loadLe64(block);
    h[0] = static_cast<uint64_t>(sum);
    sum = (sum >> 64) + h[1] + loadLe64(block + 8);
    h[1] = static_cast<uint64_t>(sum);
    h[2] += static_cast<uint64_t>(sum >> 64) + end;
    multiply(h, r);
}

void Poly1305::Accumulator::computePowers(unsigned int count) {
    if (numPowers == 0) {
        powers[0][0] = r[0];
        powers[0][1] = r[1];
        powers[0][2] = 0;
        numPowers = 1;
    }
    // Powers from earlier calls are kept, so a later request computes just the ones still lacking.
    for (; numPowers < count; ++numPowers) {
        memcpy(powers[numPowers], powers[numPowers - 1], sizeof powers[0]);
        multiply(powers[numPowers], r);
    }
}

void Poly1305::Accumulator::setSum(uint64_t low, uint128 high) {
    const uint64_t top = static_cast<uint64_t>(high >> 64);
    uint128 total = static_cast<uint128>(low) + (top >> 2) * 5;
    h[0] = static_cast<uint64_t>(total);
    total = (total >> 64) + static_cast<uint64_t>(high);
    h[1] = static_cast<uint64_t>(total);
    h[2] = (top & 3) + static_cast<uint64_t>(total >> 64);
}

#if defined(__x86_64__)
// Takes what it can of the start, and answers how many blocks that was.
static size_t addManyBlocks(Poly1305::Accumulator& sum, const unsigned char* blocks, size_t count) {
    // Below these the powers of r cost more than they save.
    constexpr size_t kMinimumIfma = 24, kMinimumAvx2 = 64;
    const CpuFeatures& cpu = CpuFeatures::get();
    if (count >= kMinimumIfma && cpu.ifma) {
        sum.computePowers(8);
        // Whole groups of eight only: of 30 blocks 24 go here, and addBlocks handles the other 6
        // singly.
        poly1305BlocksIfma(sum, blocks, count & ~size_t{7});
        return count & ~size_t{7};
    }
    if (count >= kMinimumAvx2 && cpu.avx2) {
        sum.computePowers(4);
        poly1305BlocksAvx2(sum, blocks, count & ~size_t{3});
        return count & ~size_t{3};
    }
    return 0;
}
#endif

void Poly1305::addBlocks(const unsigned char* blocks, size_t count) {
#if defined(__x86_64__)
    const size_t done = addManyBlocks(m_sum, blocks, count);
    blocks += 16 * done;
    count -= done;
#endif
    uint64_t h[3] = {m_sum.h[0], m_sum.h[1], m_sum.h[2]};
    for (; count; --count, blocks += 16) addAndMultiply(h, m_sum.r, blocks, 1);
    memcpy(m_sum.h, h, sizeof h);
}

void Poly1305::add(const void* data, size_t n) {
    if (!data || n == 0) return;
    const unsigned char* p = static_cast<const unsigned char*>(data);
    // With 10 bytes waiting, 30 new ones first give 6 to complete the block; of the other 24, one
    // block goes straight from the input and 8 bytes wait in m_block.
    if (m_fill) {
        const size_t missing = 16 - m_fill;
        const size_t taken = n < missing ? n : missing;
        memcpy(m_block + m_fill, p, taken);
        m_fill += static_cast<unsigned int>(taken);
        if (m_fill < 16) return;
        addBlocks(m_block, 1);
        p += taken;
        n -= taken;
    }
    addBlocks(p, n / 16);
    m_fill = n % 16;
    memcpy(m_block, p + n / 16 * 16, m_fill);
}

void Poly1305::padToBlock() {
    static const unsigned char kZeros[16] = {};
    if (m_fill) add(kZeros, 16 - m_fill);
}

void Poly1305::finish(unsigned char* tag) {
    uint64_t* h = m_sum.h;
    if (m_fill) {
        memset(m_block + m_fill, 0, 16 - m_fill);
        // The closing 1 stands inside the block, right behind the data, so nothing is added at bit
        // 128.
        m_block[m_fill] = 1;
        addAndMultiply(h, m_sum.r, m_block, 0);
    }
    // Less 2^130 - 5 where that leaves something, without a branch.
    uint128 sum = static_cast<uint128>(h[0]) + 5;
    const uint64_t reduced0 = static_cast<uint64_t>(sum);
    sum = (sum >> 64) + h[1];
    const uint64_t reduced1 = static_cast<uint64_t>(sum);
    // Adding 5 carries into bit 130 exactly when the sum is at least 2^130 - 5. The shift then
    // gives 1 and the mask is all ones; otherwise both are 0 and h stays.
    const uint64_t mask = 0 - ((h[2] + static_cast<uint64_t>(sum >> 64)) >> 2);
    h[0] ^= mask & (h[0] ^ reduced0);
    h[1] ^= mask & (h[1] ^ reduced1);

    // The tag is the sum modulo 2^128, so h[2] and the last carry are dropped.
    sum = static_cast<uint128>(h[0]) + m_pad[0];
    storeLe64(tag, static_cast<uint64_t>(sum));
    sum = (sum >> 64) + h[1] + m_pad[1];
    storeLe64(tag + 8, static_cast<uint64_t>(sum));
}

void zv_poly1305(const unsigned char* key, const unsigned char* data, unsigned int n, unsigned char* tag) {
    Poly1305 mac(key);
    mac.add(data, n);
    mac.finish(tag);
}
