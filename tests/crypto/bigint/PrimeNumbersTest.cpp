/*
 * Tests the primality check, the making of random primes and the search for the next prime along a
 * fixed step. Known primes and composites that fool weaker checks test isPrime first, and the test
 * of random primes then relies on it to judge what was found.
 */
#include <gtest/gtest.h>

#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "crypto/bigint/PrimeNumbers.h"
#include "crypto/bigint/ZelvaneMp.h"

namespace {

mp_int number(const char* text) {
    mp_int v;
    ZelvaneMp::mpint_from_radix(v, text, 10);
    return v;
}

TEST(PrimeNumbers, TellsPrimes) {
    LogNull log;
    int count = 0;
    for (unsigned int i = 0; i < 10000; ++i) {
        mp_int v;
        ZelvaneMp::mp_set_int(v, i);
        count += PrimeNumbers::isPrime(v, 1, log);
    }
    // There are 1229 primes below 10000, so 0 and 1 must not be counted.
    EXPECT_EQ(count, 1229);
    for (const char* prime : {"4294967291", "170141183460469231731687303715884105727", "18446744073709551557"})
        EXPECT_TRUE(PrimeNumbers::isPrime(number(prime), 8, log)) << prime;
    // The square of a prime; a Carmichael number; one that passes the test to the bases 2 to 37; the product of two
    // primes without small factors
    for (const char* composite : {"4294836225", "1590231231043178376951698401", "3825123056546413051",
                                  "340282366920938460843936948965011886881", "-7", ""})
        EXPECT_FALSE(PrimeNumbers::isPrime(number(composite), 8, log)) << composite;
}

TEST(PrimeNumbers, FindsPrimesOfEverySize) {
    LogNull log;
    for (const int bits : {5, 8, 16, 17, 32, 33, 64, 65, 256, 511}) {
        mp_int prime;
        ASSERT_TRUE(PrimeNumbers::randomPrime(bits, 3, prime, log)) << bits;
        EXPECT_EQ(prime.bitLength(), bits);
        EXPECT_TRUE(PrimeNumbers::isPrime(prime, 8, log)) << bits;
        // A remainder of 2 means that the prime less 1 leaves 1, so 3 has an inverse modulo it, as
        // an RSA exponent needs.
        EXPECT_EQ(ZelvaneMp::mp_mod_i(prime, 3), 2u) << "3 divides the prime less 1";
        mp_int top;
        // Leaves the top two bits, which must both be set. The product of two such primes then has
        // the full double length, since 3/4 times 3/4 is more than 1/2.
        ZelvaneMp::mp_shift_right(prime, bits - 2, top);
        EXPECT_EQ(ZelvaneMp::mp_get_int(top), 3u);
    }
}

TEST(PrimeNumbers, FindsNextOne) {
    LogNull log;
    struct Case {
        const char *start, *step;
        int bits;
        bool withDouble;
        const char* prime;
    };
    // With withDouble, 2p+1 must be prime too. From 65 the search passes 77 and stops at 89, as
    // 179 is prime; 101 is passed over because 203 is 7 times 29. After 125 comes 137, which no
    // longer fits in 7 bits. From 9 in steps of 6 every number is divisible by 3, so the search
    // has to give up.
    for (const Case& c : {Case{"65", "12", 7, true, "89"},
                          {"101", "12", 7, true, "113"},
                          {"125", "12", 7, true, ""},
                          {"9", "6", 100, false, ""},
                          {"1000000000000000000001", "2", 70, false, "1000000000000000000117"},
                          {"1000000000000000000001", "2", 70, true, "1000000000000000001063"}}) {
        mp_int prime;
        const bool found =
            PrimeNumbers::nextPrime(number(c.start), number(c.step), c.bits, c.withDouble, prime, nullptr, log);
        EXPECT_EQ(found, *c.prime != 0) << c.start;
        if (!found) continue;
        StringBuffer text;
        ZelvaneMp::mpint_to_radix(prime, text, 10);
        EXPECT_STREQ(text.getString(), c.prime);
    }
}

}  // namespace
