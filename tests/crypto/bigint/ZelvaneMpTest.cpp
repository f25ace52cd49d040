/*
 * Checks conversions of big integers to and from text, bytes, limbs and the SSH format, and then
 * arithmetic, against known decimal values or by converting back. Two helpers turn text into a
 * number and a number into text. They report a failed conversion themselves and let the calling
 * test go on. The functions under test write through an out parameter. The radix functions return
 * 0 for success, while calls such as mp_add return true.
 */
#include <gtest/gtest.h>

#include "core/strings/StringBuffer.h"
#include "crypto/bigint/ZelvaneMp.h"
#include "support/Hex.h"

namespace {

mp_int number(const char* text, int radix = 10) {
    mp_int v;
    EXPECT_EQ(ZelvaneMp::mpint_from_radix(v, text, radix), 0);
    return v;
}

std::string text(const mp_int& v, int radix = 10) {
    StringBuffer out;
    EXPECT_EQ(ZelvaneMp::mpint_to_radix(v, out, radix), 0);
    return out.getString();
}

// Zero is written as an empty string and loses its sign. Parsing stops at the first character that
// is no digit of the radix and still succeeds, so "12ab" gives 12. In radix 64 the digits run 0-9,
// A-Z, a-z, + and /, so "+/z" is 62*4096 + 63*64 + 61 = 258045.
TEST(ZelvaneMp, TextInAnyRadix) {
    struct Case {
        const char* given;
        int radix;
        const char *decimal, *written;
    };
    for (const Case& c : std::initializer_list<Case>{
             {"0", 10, "", ""},
             {"-0", 10, "", ""},
             {"-000000000000000000000123", 10, "-123", "-123"},
             {"12ab", 10, "12", "12"},
             {"fFfg", 16, "4095", "FFF"},
             {"100000000000000000", 10, "100000000000000000", "100000000000000000"},
             {"1000000000000000000000000000000000000", 10, "1000000000000000000000000000000000000",
              "1000000000000000000000000000000000000"},
             {"+/z", 64, "258045", "+/z"},
             {"1111111111111111111111111111111111111111111111111111111111111111111", 2, "147573952589676412927",
              "1111111111111111111111111111111111111111111111111111111111111111111"},
         }) {
        const mp_int v = number(c.given, c.radix);
        EXPECT_EQ(text(v), c.decimal) << c.given;
        EXPECT_EQ(text(v, c.radix), c.written) << c.given;
    }
    mp_int v;
    StringBuffer out;
    // A radix just above 64 and one just below 2 are refused, with a nonzero result.
    EXPECT_NE(ZelvaneMp::mpint_from_radix(v, "1", 65), 0);
    EXPECT_NE(ZelvaneMp::mpint_to_radix(number("1"), out, 1), 0);
}

TEST(ZelvaneMp, BytesOfEveryLength) {
    for (int n = 0; n <= 40; ++n) {
        // The two leading bytes differ in their top bit, which decides whether a signed form needs
        // a zero byte in front.
        for (const unsigned char first : {0x01, 0x80}) {
            std::string bytes(static_cast<size_t>(n), '\x5A');
            if (n) bytes[0] = static_cast<char>(first);
            mp_int v;
            // The three zero bytes in front must vanish from the minimal form and return in the
            // form of fixed length n + 3.
            const std::string padded = std::string(3, '\0') + bytes;
            ASSERT_TRUE(ZelvaneMp::mpint_from_bytes(v, bytesOf(padded), n + 3));
            DataBuffer minimal, positive, fixed, ssh;
            ASSERT_TRUE(ZelvaneMp::mpint_to_db(v, minimal));
            EXPECT_EQ(toHex(minimal), toHex(bytes));
            ASSERT_TRUE(ZelvaneMp::unsigned_mpint_to_db(v, positive));
            EXPECT_EQ(toHex(positive), (n && first == 0x80 ? "00" : "") + toHex(bytes));
            ASSERT_TRUE(ZelvaneMp::mpint_to_db_fixed(v, static_cast<unsigned int>(n + 3), fixed));
            EXPECT_EQ(toHex(fixed), toHex(padded));
            // A length one byte too short is refused instead of cutting the number. For n = 0 the
            // call is skipped, since n - 1 would become a huge unsigned length.
            EXPECT_TRUE(n == 0 || !ZelvaneMp::mpint_to_db_fixed(v, static_cast<unsigned int>(n - 1), fixed));

            // Six limbs of 64 bits hold 48 bytes, enough for the longest number of 40.
            uint64_t limbs[6];
            mp_int same;
            ZelvaneMp::mpint_to_limbs(v, limbs, 6);
            ASSERT_TRUE(ZelvaneMp::mpint_from_limbs(same, limbs, 6));
            EXPECT_EQ(ZelvaneMp::mp_cmp(v, same), 0);

            ASSERT_TRUE(ZelvaneMp::mpint_to_ssh2(v, ssh));
            // The SSH form is a length of four bytes followed by the positive form, and reading it
            // moves pos to just behind it.
            EXPECT_EQ(ssh.getSize(), 4 + positive.getSize());
            unsigned int pos = 0;
            ASSERT_TRUE(ZelvaneMp::mpint_from_ssh2(same, ssh, pos));
            EXPECT_EQ(pos, ssh.getSize());
            EXPECT_EQ(ZelvaneMp::mp_cmp(v, same), 0);
        }
    }
}

TEST(ZelvaneMp, RefusesWhatSshPeersMustNotSend) {
    // The length says 0x802 = 2050, and 2050 bytes do follow (the 01 and 2049 zeros), so the size
    // alone is the reason for refusing it. The others are a negative number, a length of 2 with
    // one byte present, and a length field of three bytes.
    const std::string tooLong = fromHex("00000802 01") + std::string(0x801, '\0');
    for (const std::string& bytes : {fromHex("00000001 80"), fromHex("00000002 01"), fromHex("000000"), tooLong}) {
        DataBuffer in;
        in.append(bytes.data(), static_cast<unsigned int>(bytes.size()));
        mp_int v;
        unsigned int pos = 0;
        EXPECT_FALSE(ZelvaneMp::mpint_from_ssh2(v, in, pos)) << toHex(bytes.substr(0, 8));
        // A refused number leaves the read position where it was.
        EXPECT_EQ(pos, 0u);
    }
}

TEST(ZelvaneMp, Arithmetic) {
    const mp_int a = number("123456789012345678901234567890"), b = number("-987654321098765432109");
    const mp_int zero, prime = number("170141183460469231731687303715884105727");
    mp_int r, q;
    ASSERT_TRUE(ZelvaneMp::mp_add(a, b, r));
    EXPECT_EQ(text(r), "123456788024691357802469135781");
    ASSERT_TRUE(ZelvaneMp::mp_mul(a, b, r));
    EXPECT_EQ(text(r), "-121932631137021795226076817523485749121223746380010");
    ASSERT_TRUE(ZelvaneMp::mp_div(a, b, &q, &r));
    // The quotient is cut towards zero: the exact value is about -124999998.86, and rounding down
    // would give -124999999.
    EXPECT_EQ(text(q), "-124999998");
    ASSERT_TRUE(ZelvaneMp::mp_mod(b, a, r));
    // The remainder of a negative number is not negative. Since |b| is less than a, it is b + a,
    // the sum found above.
    EXPECT_EQ(text(r), "123456788024691357802469135781");
    EXPECT_EQ(ZelvaneMp::mp_mod_i(a, 97), 52u);
    ASSERT_TRUE(ZelvaneMp::mp_mod_secret(a, number("987654321098765432109"), r));
    EXPECT_EQ(text(r), "850308642085140432108");
    // The divisor is above 2^31, so it must be taken as unsigned, and the quotient is above 2^64,
    // so it needs a second limb.
    ASSERT_TRUE(ZelvaneMp::mp_div_d(a, 4000000007u, r));
    EXPECT_EQ(text(r), "30864197199074074626");
    ASSERT_TRUE(ZelvaneMp::mp_invmod(a, prime, r));
    // r is a factor and the result at once. The product of a number and its inverse leaves 1
    // modulo the prime.
    ASSERT_TRUE(ZelvaneMp::mp_mul(r, a, r));
    ASSERT_TRUE(ZelvaneMp::mp_mod(r, prime, r));
    EXPECT_EQ(text(r), "1");

    // Numbers without any digits are zero to every operation.
    ASSERT_TRUE(ZelvaneMp::mp_add(zero, zero, r));
    EXPECT_TRUE(r.isZero());
    ASSERT_TRUE(ZelvaneMp::mp_sub_d(zero, 5, r));
    EXPECT_EQ(text(r), "-5");
    ASSERT_TRUE(ZelvaneMp::mp_exptmod(a, zero, prime, r));
    EXPECT_EQ(text(r), "1");
    // A zero modulus is refused, and so is the inverse of 6 modulo 9, which share the factor 3.
    EXPECT_FALSE(ZelvaneMp::mp_mod(a, zero, r));
    EXPECT_FALSE(ZelvaneMp::mp_exptmod(a, a, zero, r));
    EXPECT_FALSE(ZelvaneMp::mp_invmod(number("6"), number("9"), r));
}

}  // namespace
