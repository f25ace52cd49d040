/*
 * Does the arithmetic modulo p = 2^255 − 19 that is more than a few additions: products, inverses,
 * a fixed power and the change to and from bytes. get picks the pair of product routines, and
 * invert and power build on numbers that may be anywhere below 2^256. Where the least form
 * matters, for bytes, comparison with zero and inversion, reduce makes it.
 */
#include "publickey/curve25519/Field25519.h"

#include "crypto/ByteOrder.h"
#include "publickey/ec/EcAdx.h"
#include "publickey/ec/EcField.h"

static void mulPortable(uint64_t* r, const uint64_t* a, const uint64_t* b) {
    uint64_t t[8];
    ecProduct<4>(t, a, b);
    // 2^256 is 38 modulo p, so the upper half times 38 is added to the lower one. The product lies
    // in t, which lets r be a or b.
    scale25519(r, t + 4, 38, t);
}

static void sqrPortable(uint64_t* r, const uint64_t* a) {
    uint64_t t[8];
    ecSquare<4>(t, a);
    scale25519(r, t + 4, 38, t);
}

const Field25519& Field25519::get() {
    static constexpr Field25519 portable = {mulPortable, sqrPortable};
#if EC_ADX
    static constexpr Field25519 adx = {ecNative<ecMul25519Adx>, ecNative<ecSqr25519Adx>};
    if (EcField::hasFastProducts()) return adx;
#endif
    return portable;
}

// The least number that stands for the same remainder.
static void reduce(uint64_t* r, const uint64_t* a) {
    static const uint64_t modulus[4] = {(uint64_t)-19, ~0ull, ~0ull, ~0ull >> 1};
    // The shift binds before the &, so this drops bit 255. Its worth, 2^255, is 19 modulo p and is
    // added below: 2^255 itself becomes 19. The sum is at most 2^255 + 18, so subtracting p once
    // is enough.
    uint64_t s[4] = {a[0], a[1], a[2], a[3] & ~0ull >> 1};
    unsigned char carry = 0;
    s[0] = ecAddLimb(s[0], 19 * (a[3] >> 63), carry);
    for (int i = 1; i < 4; i++) s[i] = ecAddLimb(s[i], 0, carry);
    ecReduceOnce<4>(r, s, 0, modulus);
}

void Field25519::invert(uint64_t* r, const uint64_t* a) const {
    static const uint64_t modulus[4] = {(uint64_t)-19, ~0ull, ~0ull, ~0ull >> 1};
    uint64_t least[4];
    // Operands may be p or more, so the inversion gets the least form.
    reduce(least, a);
    ecInverse(r, least, modulus, 0x86BCA1AF286BCA1B, 4, 255);
}

void Field25519::power(uint64_t* r, const uint64_t* a) const {
    // (p − 5)/8 = 2^252 − 3: from runs of ones, whose length doubles.
    Number25519 x, run;
    // Squaring n times shifts the exponent left by n bits. n must be at least 1, as the first
    // squaring comes before the count.
    auto squares = [&](uint64_t* out, const uint64_t* in, int n) {
        sqr(out, in);
        while (--n) sqr(out, out);
    };
    Number25519 one, five, ten, twenty, fifty, hundred;
    // The last product needs a again, and r may be the same number.
    for (int i = 0; i < 4; i++) one[i] = a[i];
    squares(x, one, 1);
    mul(x, x, one);  // 2 ones
    // a^3 squared twice is a^12, and times a^3 it is a^15: two ones have become four.
    squares(run, x, 2);
    mul(run, run, x);  // 4
    squares(run, run, 1);
    mul(five, run, one);
    squares(run, five, 5);
    mul(ten, run, five);
    squares(run, ten, 10);
    mul(twenty, run, ten);
    squares(run, twenty, 20);
    mul(run, run, twenty);  // 40
    squares(run, run, 10);
    mul(fifty, run, ten);
    squares(run, fifty, 50);
    mul(hundred, run, fifty);
    squares(run, hundred, 100);
    mul(run, run, hundred);  // 200
    squares(run, run, 50);
    mul(run, run, fifty);  // 250
    // The 250 ones move up by two places and the last factor adds 1: 4·(2^250 − 1) + 1 = 2^252 −
    // 3.
    squares(run, run, 2);
    mul(r, run, one);
}

// Numbers from p to 2^255 − 1 stay as they are; a caller that must refuse them compares with
// toBytes, as Ed25519Group::decode does.
void Field25519::fromBytes(uint64_t* r, const uint8_t* in) {
    for (int i = 0; i < 4; i++) r[i] = loadLe64(in + 8 * i);
    r[3] &= ~0ull >> 1;
}

void Field25519::toBytes(uint8_t* out, const uint64_t* a) {
    uint64_t least[4];
    reduce(least, a);
    for (int i = 0; i < 4; i++) storeLe64(out + 8 * i, least[i]);
}

bool Field25519::isZero(const uint64_t* a) {
    uint64_t least[4];
    // 0, p and 2p all fit in four limbs and all stand for zero.
    reduce(least, a);
    return ecIsZero<4>(least) != 0;
}
