// SHA-256 by the instructions of ARMv8's crypto extensions, four steps at a time.
#include "crypto/hash/ShaBlocks.h"

#if defined(__aarch64__)
#include <arm_neon.h>

// Any number of blocks, also zero, which stores the state back unchanged.
void sha256BlocksArm(uint32_t* state, const unsigned char* blocks, size_t count) {
    uint32x4_t abcd = vld1q_u32(state), efgh = vld1q_u32(state + 4);
    for (; count; --count, blocks += 64) {
        const uint32x4_t abcdBefore = abcd, efghBefore = efgh;
        uint32x4_t w[4];
#pragma GCC unroll 4
        for (int i = 0; i < 4; ++i) w[i] = vreinterpretq_u32_u8(vrev32q_u8(vld1q_u8(blocks + 16 * i)));
#pragma GCC unroll 16
        for (int i = 0; i < 16; ++i) {
            uint32x4_t& word = w[i % 4];
            // The second instruction needs abcd from before these four rounds, but the first
            // overwrites it.
            const uint32x4_t sum = vaddq_u32(word, vld1q_u32(kShaConstants.k256 + 4 * i)), previous = abcd;
            abcd = vsha256hq_u32(abcd, efgh, sum);
            efgh = vsha256h2q_u32(efgh, previous, sum);
            // The group with i = 11 makes words 60 to 63, the last ones needed, so the final four
            // groups only consume the ring.
            if (i >= 12) continue;
            word = vsha256su1q_u32(vsha256su0q_u32(word, w[(i + 1) % 4]), w[(i + 2) % 4], w[(i + 3) % 4]);
        }
        abcd = vaddq_u32(abcd, abcdBefore);
        efgh = vaddq_u32(efgh, efghBefore);
    }
    vst1q_u32(state, abcd);
    vst1q_u32(state + 4, efgh);
}

#endif
