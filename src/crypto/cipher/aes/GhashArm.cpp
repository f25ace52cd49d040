// GHASH with the carry-less multiplication of ARMv8's crypto extensions, eight blocks to a reduction.
#include "crypto/cipher/aes/Ghash.h"

#if defined(__aarch64__)
#include <arm_neon.h>

#include "crypto/ByteOrder.h"
#include "crypto/cipher/_zvGcmContext.h"

namespace {

// Field elements stand with their bytes reversed, so their bits run against the order of the standard. The powers of
// the key are shifted by one bit to make up for that.

uint64x2_t swapHalves(uint64x2_t x) { return vextq_u64(x, x, 1); }

// vrev64q_u8 turns the bytes round within each 64-bit half only, so the halves must change places
// as well. Byte 0 of the block ends up as the top byte of the register.
uint64x2_t loadReversed(const unsigned char* p) { return swapHalves(vreinterpretq_u64_u8(vrev64q_u8(vld1q_u8(p)))); }

uint64x2_t multiplyLow(uint64x2_t a, uint64x2_t b) {
    const poly64_t x = static_cast<poly64_t>(vgetq_lane_u64(a, 0)), y = static_cast<poly64_t>(vgetq_lane_u64(b, 0));
    return vreinterpretq_u64_p128(vmull_p64(x, y));
}
uint64x2_t multiplyHigh(uint64x2_t a, uint64x2_t b) {
    return vreinterpretq_u64_p128(vmull_high_p64(vreinterpretq_p64_u64(a), vreinterpretq_p64_u64(b)));
}

// A sum of products that is not reduced yet.
struct Sum {
    uint64x2_t low = vdupq_n_u64(0), middle = low, high = low;

    void add(uint64x2_t a, uint64x2_t b) {
        // With the halves of b crossed, the same two helpers give low times high and high times
        // low, the two products that belong to the middle.
        const uint64x2_t crossed = swapHalves(b);
        low = veorq_u64(low, multiplyLow(a, b));
        middle = veorq_u64(middle, veorq_u64(multiplyLow(a, crossed), multiplyHigh(a, crossed)));
        high = veorq_u64(high, multiplyHigh(a, b));
    }

    uint64x2_t reduced() const {
        const uint64x2_t polynomial = vdupq_n_u64(0xC200000000000000);
        // Each of the two steps adds a multiple of the field's polynomial that cancels the lowest
        // 64 bits still standing, so what is left fits 128 bits. The second step needs the outcome
        // of the first and can't be moved before it.
        const uint64x2_t folded = veorq_u64(veorq_u64(middle, swapHalves(low)), multiplyLow(low, polynomial));
        return veorq_u64(veorq_u64(high, swapHalves(folded)), multiplyLow(folded, polynomial));
    }
};

unsigned char* place(_zvGcmContextTables& key, unsigned int power) {
    // The powers lie highest first and end at the array's end: power 1 is in the last slot, power
    // 8 seven slots before it. `power` must lie between 1 and kMaxPowers.
    return key.m_powers[_zvGcmContextTables::kMaxPowers - power];
}
uint64x2_t load(const unsigned char* place) { return vreinterpretq_u64_u8(vld1q_u8(place)); }
void store(unsigned char* place, uint64x2_t x) { vst1q_u8(place, vreinterpretq_u8_u64(x)); }

void needPowers(_zvGcmContextTables& key, unsigned int count) {
    if (key.m_numPowers == 0) {
        // carry is all ones if the top bit is set and zero otherwise, which spares a branch on the
        // key. With high = 0x8000000000000000 and low = 0, the bit shifted out comes back as
        // shifted = {1, 0xC200000000000000}.
        const uint64_t high = loadBe64(key.m_h), low = loadBe64(key.m_h + 8), carry = 0 - (high >> 63);
        const uint64_t shifted[2] = {low << 1 ^ (carry & 1), (high << 1 | low >> 63) ^ (carry & 0xC200000000000000)};
        store(place(key, 1), vld1q_u64(shifted));
        key.m_numPowers = 1;
    }
    // m_numPowers is also the highest power there is. The next one is that power times the first,
    // and a call that asks for no more than is there does nothing.
    for (; key.m_numPowers < count; key.m_numPowers++) {
        Sum product;
        product.add(load(place(key, key.m_numPowers)), load(place(key, 1)));
        store(place(key, key.m_numPowers + 1), product.reduced());
    }
}

}  // namespace

void ghashArm(_zvGcmContextTables& key, unsigned char* hash, const unsigned char* data, size_t numBlocks) {
    uint64x2_t y = loadReversed(hash);
    while (numBlocks) {
        const unsigned int n = numBlocks < 8 ? static_cast<unsigned int>(numBlocks) : 8;
        needPowers(key, n);
        Sum sum;
        for (unsigned int i = 0; i < n; i++, data += 16) {
            const uint64x2_t block = loadReversed(data);
            // For three blocks this sums (y ^ b0) * H^3, b1 * H^2 and b2 * H, the same as three
            // single steps but with one reduction. Only the first block of a group takes in the
            // hash so far.
            sum.add(i ? block : veorq_u64(y, block), load(place(key, n - i)));
        }
        y = sum.reduced();
        numBlocks -= n;
    }
    store(hash, vreinterpretq_u64_u8(vrev64q_u8(vreinterpretq_u8_u64(swapHalves(y)))));
}

#endif
