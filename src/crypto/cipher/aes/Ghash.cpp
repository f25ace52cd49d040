/*
 * Carries a GHASH value forward over whole blocks: each block is XORed into the hash, which is
 * then multiplied by the hash key in GF(2^128). ghash chooses the code from the processor's
 * features at each call and falls back on integer arithmetic. On x86-64 the powers of the key are
 * computed on demand and kept in the key's tables, where GCM's cipher loops find them too, so a
 * call may write to the key.
 */
#include "crypto/cipher/aes/Ghash.h"

#include "core/platform/CpuFeatures.h"
#include "crypto/ByteOrder.h"
#include "crypto/cipher/_zvGcmContext.h"
#include "crypto/cipher/aes/GhashClmul.h"

// ---- Portable: integer multiplications of numbers with holes, into which the carries fall. No tables, so the time
// tells nothing about the key. ----

static uint64_t multiplyLow(uint64_t x, uint64_t y) {
    // With every fourth bit kept, at most 15 ones meet in a place below bit 60, and their sum fits
    // into the hole above it; at bit 60 a carry leaves the word. The mask then drops the carries.
    // So 3 times 3 gives 5, not 9.
    constexpr uint64_t kEveryFourth = 0x1111111111111111;
    uint64_t a[4], b[4], product = 0;
    for (int i = 0; i < 4; i++) {
        a[i] = x & kEveryFourth << i;
        b[i] = y & kEveryFourth << i;
    }
    for (int i = 0; i < 4; i++) {
        uint64_t sum = 0;
        for (int j = 0; j < 4; j++) sum ^= a[j] * b[(i - j) & 3];
        product |= sum & kEveryFourth << i;
    }
    return product;
}

// Swaps neighbouring bits, then pairs, then groups of four, and finally the bytes.
static uint64_t reverseBits(uint64_t x) {
    x = (x & 0x5555555555555555) << 1 | (x >> 1 & 0x5555555555555555);
    x = (x & 0x3333333333333333) << 2 | (x >> 2 & 0x3333333333333333);
    x = (x & 0x0F0F0F0F0F0F0F0F) << 4 | (x >> 4 & 0x0F0F0F0F0F0F0F0F);
    return __builtin_bswap64(x);
}

static void ghashPortable(const _zvGcmContextTables& key, unsigned char* hash, const unsigned char* data,
                          size_t numBlocks) {
    const uint64_t h1 = loadBe64(key.m_h), h0 = loadBe64(key.m_h + 8);
    const uint64_t h0Reversed = reverseBits(h0), h1Reversed = reverseBits(h1);
    uint64_t y1 = loadBe64(hash), y0 = loadBe64(hash + 8);
    for (; numBlocks; numBlocks--, data += 16) {
        y1 ^= loadBe64(data);
        y0 ^= loadBe64(data + 8);
        // Karatsuba's three products. The upper halves come from the reversed factors.
        const uint64_t y0Reversed = reverseBits(y0), y1Reversed = reverseBits(y1);
        const uint64_t low = multiplyLow(y0, h0), high = multiplyLow(y1, h1);
        const uint64_t middle = multiplyLow(y0 ^ y1, h0 ^ h1) ^ low ^ high;
        const uint64_t lowUpper = multiplyLow(y0Reversed, h0Reversed), highUpper = multiplyLow(y1Reversed, h1Reversed);
        const uint64_t middleUpper =
            multiplyLow(y0Reversed ^ y1Reversed, h0Reversed ^ h1Reversed) ^ lowUpper ^ highUpper;
        uint64_t v0 = low;
        // multiplyLow gives only the lower 64 bits. The product of reversed factors is the
        // reversed 127-bit product, so reversing its lower half yields bits 63 to 126, and the
        // shift drops bit 63, which the lower half already has.
        uint64_t v1 = reverseBits(lowUpper) >> 1 ^ middle;
        uint64_t v2 = high ^ reverseBits(middleUpper) >> 1;
        uint64_t v3 = reverseBits(highUpper) >> 1;
        // GHASH numbers its bits the other way round, which leaves the product one place too low,
        // so all 256 bits move up by one.
        v3 = v3 << 1 | v2 >> 63;
        v2 = v2 << 1 | v1 >> 63;
        v1 = v1 << 1 | v0 >> 63;
        v0 <<= 1;
        // Modulo x^128 + x^7 + x^2 + x + 1.
        v2 ^= v0 ^ v0 >> 1 ^ v0 >> 2 ^ v0 >> 7;
        // v0 is folded before v1, because folding it changes v1.
        v1 ^= v0 << 63 ^ v0 << 62 ^ v0 << 57;
        y1 = v3 ^ v1 ^ v1 >> 1 ^ v1 >> 2 ^ v1 >> 7;
        y0 = v2 ^ v1 << 63 ^ v1 << 62 ^ v1 << 57;
    }
    storeBe64(hash, y1);
    storeBe64(hash + 8, y0);
}

// ---- With the carry-less multiplication ----
#if defined(__x86_64__)

__attribute__((target("pclmul,sse4.1"))) const __m128i* ghashPowers(_zvGcmContextTables& key, unsigned int count) {
    // The powers are filled in from the end: H is at end[-1] and H^n at end[-n], so any count
    // reads as a run from the highest down to H.
    __m128i* end = reinterpret_cast<__m128i*>(key.m_powers + _zvGcmContextTables::kMaxPowers);
    if (key.m_numPowers == 0) {
        const uint64_t high = loadBe64(key.m_h), low = loadBe64(key.m_h + 8), carry = 0 - (high >> 63);
        // H is stored already shifted by one bit, which spares each product that shift. The bit
        // that falls off is folded back through a mask, not a branch on the key.
        end[-1] = _mm_set_epi64x(static_cast<long long>((high << 1 | low >> 63) ^ (carry & 0xC200000000000000)),
                                 static_cast<long long>(low << 1 ^ (carry & 1)));
        key.m_numPowers = 1;
    }
    // Computes only what is missing: going from 1 to 8 takes seven multiplications, and a later
    // request for 4 takes none. count must not exceed kMaxPowers.
    for (; key.m_numPowers < count; key.m_numPowers++) {
        GhashSum product = {};
        __m128i* highest = end - key.m_numPowers;
        ghashAddProduct(product, highest[0], end[-1]);
        highest[-1] = ghashReduce(product);
    }
    return end - count;
}

__attribute__((target("pclmul,sse4.1"))) static void ghashClmul(_zvGcmContextTables& key, unsigned char* hash,
                                                                const unsigned char* data, size_t numBlocks) {
    __m128i y = ghashReverse(_mm_loadu_si128(reinterpret_cast<const __m128i*>(hash)));
    while (numBlocks) {
        const int n = numBlocks < 8 ? static_cast<int>(numBlocks) : 8;
        const __m128i* power = ghashPowers(key, n);
        GhashSum sum = {};
        for (int i = 0; i < n; i++, data += 16) {
            const __m128i block = ghashReverse(_mm_loadu_si128(reinterpret_cast<const __m128i*>(data)));
            // The hash so far goes into the first block of the group, which has the highest power.
            // 20 blocks go as 8, 8 and 4, with one reduction each.
            ghashAddProduct(sum, i ? block : _mm_xor_si128(y, block), power[i]);
        }
        y = ghashReduce(sum);
        numBlocks -= static_cast<size_t>(n);
    }
    _mm_storeu_si128(reinterpret_cast<__m128i*>(hash), ghashReverse(y));
}

#endif

void ghash(_zvGcmContextTables& key, unsigned char* hash, const unsigned char* data, size_t numBlocks) {
#if defined(__x86_64__)
    const CpuFeatures& cpu = CpuFeatures::get();
    if (cpu.pclmul && cpu.sse41) return ghashClmul(key, hash, data, numBlocks);
#elif defined(__aarch64__)
    if (CpuFeatures::get().pclmul) return ghashArm(key, hash, data, numBlocks);
#endif
    ghashPortable(key, hash, data, numBlocks);
}
