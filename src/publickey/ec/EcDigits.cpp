/*
 * Recodes a public scalar from its lowest bit upwards; a negative digit borrows 2^width, which the
 * carry pays back to the bits above.
 */
#include "publickey/ec/EcDigits.h"

// `count` bits from this one on.
static int bitsAt(const uint64_t* k, int limbs, int bit, int count) {
    int at = bit / 64, shift = bit % 64;
    if (at >= limbs) return 0;
    uint64_t bits = k[at] >> shift;
    if (shift && at + 1 < limbs) bits |= k[at + 1] << (64 - shift);
    return (int)(bits & ((1ull << count) - 1));
}

int ecSparseDigits(int8_t* digits, const uint64_t* k, int limbs, int width) {
    int used = 0, carry = 0;
    for (int bit = 0; bit <= 64 * limbs;) {
        digits[bit] = 0;
        if (bitsAt(k, limbs, bit, 1) == carry) {
            bit++;
            continue;
        }
        int digit = bitsAt(k, limbs, bit, width) + carry;
        // With width 3 and k = 7, the window 7 becomes −1 with a carry, and bit 3 then gives 1: 8
        // − 1.
        carry = digit >> (width - 1) & 1;
        digits[bit] = (int8_t)(digit - (carry << width));
        used = bit + 1;
        for (int i = 1; i < width && bit + i <= 64 * limbs; i++) digits[bit + i] = 0;
        bit += width;
    }
    return used;
}
