/*
 * Tests Montgomery exponentiation against the plain mp_exptmod on random numbers of many sizes. A
 * Side holds one modulus with its base and exponent, brings the base into Montgomery form when it
 * is built and takes the outcome back out in result(). The parameterized tests run twice, once
 * with the processor's special code allowed and once with the portable code forced.
 */
#include <gtest/gtest.h>

#include <random>

#include "core/platform/CpuFeatures.h"
#include "core/strings/StringBuffer.h"
#include "crypto/bigint/Montgomery.h"
#include "crypto/bigint/ZelvaneMp.h"

namespace {

// The fixed seed makes a run repeatable. The tests share the generator, so the numbers a test gets
// depend on what ran before it.
std::mt19937_64 generator(1);

// Of exactly so many bits; now and then with long runs of ones or zeros, where carries go wrong.
mp_int randomNumber(int bits, bool odd = false) {
    LimbArray limbs(bits / 64 + 1);
    const int kind = static_cast<int>(generator() % 4);
    for (int i = 0; i <= bits / 64; ++i) limbs[i] = kind == 0 ? ~0ull : kind == 1 ? 0 : generator();
    // Clears the bits above the wanted length. For 64 bits there are two limbs and the mask is 0,
    // which empties the upper one; the next line then sets bit 63 of the lower.
    limbs[bits / 64] &= (1ull << bits % 64) - 1;
    limbs[(bits - 1) / 64] |= 1ull << (bits - 1) % 64;
    if (odd) limbs[0] |= 1;
    mp_int v;
    EXPECT_TRUE(ZelvaneMp::mpint_from_limbs(v, limbs, bits / 64 + 1));
    return v;
}

std::string hex(const mp_int& v) {
    StringBuffer out;
    ZelvaneMp::mpint_to_radix(v, out, 16);
    return out.getString();
}

struct Side {
    Side(int bits, int minLimbs) : modulus(randomNumber(bits, true)), m(modulus, minLimbs), x(m.limbs()), e(m.limbs()) {
        base = randomNumber(bits);
        exponent = randomNumber(bits - static_cast<int>(generator() % 3));
        ZelvaneMp::mpint_to_limbs(base, x, m.limbs());
        // Only the base is converted; the exponent stays a plain number.
        m.enter(x, x);
        ZelvaneMp::mpint_to_limbs(exponent, e, m.limbs());
    }
    std::string result() {
        mp_int v;
        // Converts x in place, so a second call would give a different number.
        m.leave(x, x);
        ZelvaneMp::mpint_from_limbs(v, x, m.limbs());
        return hex(v);
    }
    std::string expected() const {
        mp_int v;
        EXPECT_TRUE(ZelvaneMp::mp_exptmod(base, exponent, modulus, v));
        return hex(v);
    }

    // Members are built in this order, and m needs the modulus, while x and e need the limb count
    // of m.
    mp_int modulus, base, exponent;
    Montgomery m;
    LimbArray x, e;
};

class MontgomeryPowers : public testing::TestWithParam<bool> {
  protected:
    void SetUp() override { CpuFeatures::forcePortable(GetParam()); }
    // The switch outlives the test, so it is turned off again for those that follow.
    void TearDown() override { CpuFeatures::forcePortable(false); }
};
INSTANTIATE_TEST_SUITE_P(Processor, MontgomeryPowers, testing::Values(false, true));

TEST_P(MontgomeryPowers, OfEverySize) {
    for (const int bits : {3, 63, 64, 160, 511, 512, 513, 1023, 1024, 1030, 1536, 2047, 2048, 3072, 4096, 4200}) {
        for (int round = 0; round < (bits < 1100 ? 20 : 2); ++round) {
            // The second modulus is a quarter shorter but padded to the limbs of the first, as
            // both go through one call: for 2048 bits it has 1536.
            Side a(bits, 0), b(bits - bits / 4, Montgomery::limbsFor(bits));
            ASSERT_TRUE(a.m.isReady());
            ASSERT_TRUE(b.m.isReady());
            const Montgomery::Power both[] = {{&a.m, a.x, a.x, a.e}, {&b.m, b.x, b.x, b.e}};
            const int count = 1 + round % 2;
            ASSERT_TRUE(Montgomery::power(both, count, bits));
            ASSERT_EQ(a.result(), a.expected()) << bits << " bits, modulus " << hex(a.modulus);
            if (count == 2) {
                ASSERT_EQ(b.result(), b.expected()) << bits << " bits, second modulus " << hex(b.modulus);
            }
        }
    }
}

TEST_P(MontgomeryPowers, PublicExponentsAndDifferences) {
    for (const int bits : {64, 1024, 2048, 3072, 4096, 5000}) {
        for (const char* text : {"", "1", "3", "65537", "123456789012345678901234567890"}) {
            Side a(bits, 0);
            ZelvaneMp::mpint_from_radix(a.exponent, text, 10);
            LimbArray less(a.m.limbs());
            // publicPower gets its base in ordinary form, unlike power, so x leaves before the
            // call and enters again after it.
            a.m.leave(a.x, a.x);
            ASSERT_TRUE(a.m.publicPower(a.x, a.x, a.exponent));
            a.m.enter(a.x, a.x);
            // Taking x from one and the result from one again must give back x. One of the steps
            // usually goes below zero and has to wrap around the modulus.
            a.m.sub(less, a.m.one(), a.x);
            a.m.sub(a.x, a.m.one(), less);
            EXPECT_EQ(a.result(), a.expected()) << text;
        }
    }
}

TEST(Montgomery, RefusesEvenModuli) {
    mp_int v;
    EXPECT_FALSE(Montgomery(v).isReady());
    // 1 is odd but is refused too, as is the number without a value above.
    for (const unsigned int n : {1u, 2u, 65536u}) {
        ZelvaneMp::mp_set_int(v, n);
        EXPECT_FALSE(Montgomery(v).isReady()) << n;
    }
}

}  // namespace
