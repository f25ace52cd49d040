/*
 * Multiplies a point, given by its u alone, by a secret scalar. The ladder takes the same steps
 * for each of 255 bits and uses masks in place of branches; a single inversion at the end turns
 * the fraction x2/z2 into the result. What depends on the scalar is kept in one struct, which is
 * wiped in one go.
 */
#include "publickey/curve25519/X25519.h"

#include "core/base/Wipe.h"
#include "crypto/ByteOrder.h"
#include "publickey/curve25519/Field25519.h"

// Swaps the two where the mask is all ones.
EC_INLINE void swapWhere(uint64_t* a, uint64_t* b, uint64_t mask) {
    EC_UNROLL for (int i = 0; i < 4; i++) {
        // x is the difference of the limbs or 0, so the same writes happen either way.
        uint64_t x = (a[i] ^ b[i]) & mask;
        a[i] ^= x;
        b[i] ^= x;
    }
}

bool x25519(uint8_t* out32, const uint8_t* scalar32, const uint8_t* u32) {
    const Field25519& f = Field25519::get();
    Number25519 x1;
    f.fromBytes(x1, u32);
    // Montgomery's ladder: x2/z2 and x3/z3 are neighbouring multiples of the point, n and n + 1 times it.
    struct {
        uint8_t bytes[32];
        uint64_t scalar[4];
        Number25519 x2, z2, x3, z3, sum, difference, sum3, difference3;
    } w = {};
    // Both inputs have been read once this copy is made, so out32 may be either of them.
    memcpy(w.bytes, scalar32, sizeof w.bytes);
    setFixedBits(w.bytes);
    for (int i = 0; i < 4; i++) w.scalar[i] = loadLe64(w.bytes + 8 * i);
    // The start is n = 0: x2/z2 = 1/0 is the neutral point and x3/z3 = u/1 the point itself.
    w.x2[0] = w.z3[0] = 1;
    ecCopy<4>(w.x3, x1);

    uint64_t swapped = 0;
    for (int i = 254; i >= 0; i--) {
        // bit is all ones or 0. The pairs aren't swapped back after a step; instead they are
        // swapped only where this bit differs from the last.
        uint64_t bit = 0 - (w.scalar[i / 64] >> i % 64 & 1), swap = ecOpaque(bit ^ swapped);
        swapped = bit;
        swapWhere(w.x2, w.x3, swap);
        swapWhere(w.z2, w.z3, swap);
        add25519(w.sum, w.x2, w.z2);
        sub25519(w.difference, w.x2, w.z2);
        add25519(w.sum3, w.x3, w.z3);
        sub25519(w.difference3, w.x3, w.z3);
        f.mul(w.sum3, w.sum3, w.difference);
        f.mul(w.difference3, w.difference3, w.sum);
        f.sqr(w.sum, w.sum);
        f.sqr(w.difference, w.difference);
        // From here x3/z3 becomes the sum of both points. Their difference is the input point,
        // which is why x1 enters z3.
        add25519(w.x3, w.difference3, w.sum3);
        sub25519(w.z3, w.difference3, w.sum3);
        f.sqr(w.x3, w.x3);
        f.sqr(w.z3, w.z3);
        f.mul(w.z3, w.z3, x1);
        f.mul(w.x2, w.sum, w.difference);
        sub25519(w.difference, w.sum, w.difference);
        // Doubling: with E as the difference of the two squares, z2 is E·((x2 + z2)² + 121665·E),
        // where 121665 is (486662 − 2)/4 from the curve's equation.
        scale25519(w.sum, w.difference, 121665, w.sum);
        f.mul(w.z2, w.difference, w.sum);
    }
    swapWhere(w.x2, w.x3, swapped);
    swapWhere(w.z2, w.z3, swapped);
    // For the neutral point z2 is 0, whose inverse is given as 0, so the output is all zeros.
    f.invert(w.z2, w.z2);
    f.mul(w.x2, w.x2, w.z2);
    f.toBytes(out32, w.x2);
    wipeMemory(&w, sizeof w);

    uint8_t any = 0;
    // All bytes are gathered before the test, with no early end.
    for (int i = 0; i < 32; i++) any |= out32[i];
    return any != 0;
}
