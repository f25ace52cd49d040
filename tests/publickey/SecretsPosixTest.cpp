/*
 * Runs elliptic curve, curve25519, modular power and RSA padding code under valgrind with the
 * secret bytes marked undefined, and counts the errors that valgrind reports. shownBy makes one
 * measurement; the disabled test calls it for each operation and expects 0, or 1 for the padding
 * decoders. That test needs valgrind, so the slow test starts this same executable again inside
 * valgrind with that one test selected, and goes by its exit code.
 */
#include <gtest/gtest.h>
#include <unistd.h>
#include <valgrind/memcheck.h>

#include <climits>
#include <functional>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/platform/CpuFeatures.h"
#include "crypto/bigint/Montgomery.h"
#include "crypto/bigint/ZelvaneMp.h"
#include "crypto/hash/_zvHash.h"
#include "publickey/curve25519/_zvCurve25519b.h"
#include "publickey/curve25519/_zvSignEd25519.h"
#include "publickey/ec/EcCurve.h"
#include "publickey/rsa/Pkcs1.h"
#include "support/Command.h"

namespace {

// How many branches and addresses depended on those bytes. To valgrind, undefined memory is what secret memory is to an
// attacker who measures: it follows what comes of it, and reports where the processor's path depends on it.
template <typename Secret>
unsigned int shownBy(Secret* secret, size_t count, const std::function<void()>& operation) {
    operation();  // what is made on first use may depend on anything
    // The count is for the whole process, so only the difference belongs to the second run.
    const unsigned int before = VALGRIND_COUNT_ERRORS;
    (void)VALGRIND_MAKE_MEM_UNDEFINED(secret, count * sizeof *secret);
    operation();
    (void)VALGRIND_MAKE_MEM_DEFINED(secret, count * sizeof *secret);
    return VALGRIND_COUNT_ERRORS - before;
}

TEST(Secrets, DISABLED_UnderValgrind) {
    // Outside valgrind the count stays 0, and the checks for 0 would pass with nothing measured.
    ASSERT_TRUE(RUNNING_ON_VALGRIND);
    LogNull log;
    for (const bool portable : {false, true}) {
        CpuFeatures::forcePortable(portable);
        for (int i = 0; const EcCurve* curve = EcCurve::at(i); ++i) {
            EcNumber k = {12345, 6, 7};
            EcPoint product;
            EXPECT_EQ(shownBy(k, kEcLimbs, [&] { curve->multiplyBase(product, k); }), 0u) << curve->parameters->name;
            EXPECT_EQ(shownBy(k, kEcLimbs, [&] { curve->multiply(product, k, curve->base); }), 0u)
                << curve->parameters->name;
        }
        unsigned char secret[32] = {1, 2, 3}, peer[32] = {9}, out[64], copy[32];
        EXPECT_EQ(shownBy(secret, 32, [&] { _zvCurve25519b::genSharedSecret(secret, peer, out, log); }), 0u);
        EXPECT_EQ(shownBy(secret, 32, [&] { _zvCurve25519b::genKeyAgreePair(secret, out, copy); }), 0u);
        EXPECT_EQ(shownBy(secret, 32, [&] { _zvSignEd25519::ed25519_sign_2(out, peer, 32, secret, peer); }), 0u);

        // The powers of RSA, DSA and Diffie-Hellman
        for (const int bits : {160, 1024}) {
            mp_int modulus;
            ZelvaneMp::mp_set_int(modulus, 1);
            ZelvaneMp::mp_shift_left(modulus, bits - 1, modulus);
            // Gives 2^(bits-1) + 7, for 160 bits 2^159 + 7: exactly that many bits long, and odd,
            // as Montgomery reduction needs.
            ZelvaneMp::mp_add_d(modulus, 7, modulus);
            Montgomery m(modulus);
            LimbArray base(m.limbs()), exponent(m.limbs()), result(m.limbs());
            base[0] = exponent[0] = exponent[1] = 0x123456789;
            const Montgomery::Power power = {&m, result, base, exponent};
            auto raise = [&] { Montgomery::power(&power, 1, bits); };
            EXPECT_EQ(shownBy(&exponent[0], m.limbs(), raise), 0u) << bits;
            EXPECT_EQ(shownBy(&base[0], m.limbs(), raise), 0u) << bits;
        }
    }
    // Whether the padding is right shows, nothing else: one branch.
    unsigned char block[128] = {0, 2, 3};
    DataBuffer message;
    // By PKCS #1 this padding is wrong: after 0, 2 comes one byte, 3, before the zero, and at
    // least eight are required.
    EXPECT_EQ(shownBy(block, 128, [&] { Pkcs1::v1_5_decode(block, 128, 2, message, log); }), 1u);
    EXPECT_EQ(shownBy(block, 128, [&] { Pkcs1::oaep_decode(block, 128, nullptr, 0, 1, 1, message); }), 1u);
}

TEST(SlowSecrets, ShowInNoBranchAndNoAddress) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "valgrind can't run this build";
#endif
    // readlink writes no terminating zero; the array is zeroed and its last byte kept back for
    // that.
    char self[PATH_MAX] = {};
    ASSERT_GT(readlink("/proc/self/exe", self, sizeof self - 1), 0);
    std::string output;
    // valgrind passes on the exit code of the tests, so a failed count in there fails here too,
    // with the reports in output.
    EXPECT_EQ(runCommand("valgrind -q '" + std::string(self) +
                             "' --gtest_also_run_disabled_tests --gtest_filter=Secrets.DISABLED_UnderValgrind 2>&1",
                         &output),
              0)
        << output;
}

}  // namespace
