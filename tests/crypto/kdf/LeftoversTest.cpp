/*
 * Runs key derivations, MACs and random generators on a separate stack and then searches that
 * stack for the password and for the result. Each case is a function that writes its result into a
 * buffer. It runs twice, and the second run's result is the one searched for, while the password
 * must be gone after both.
 */
#include <gtest/gtest.h>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/strings/XString.h"
#include "crypto/hash/_zvBlake2b.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/hash/_zvMd4.h"
#include "crypto/hash/Hmac.h"
#include "crypto/kdf/_zvBcrypt.h"
#include "crypto/kdf/OneTimePassword.h"
#include "crypto/kdf/PassPhrase.h"
#include "crypto/kdf/Pkcs5.h"
#include "crypto/random/_zvPrngFortuna.h"
#include "crypto/random/ZelvaneRand.h"
#include "support/OwnStack.h"

namespace {

const char kPassword[] = "CorrectHorseBatteryStaple";
// Without the terminating zero, so 25 bytes are hashed and searched for.
constexpr unsigned int kLength = sizeof kPassword - 1;

DataBuffer& salt() {
    static DataBuffer bytes;
    if (bytes.empty()) bytes.appendStr("saltsalt");
    return bytes;
}

// Whoever reads a process's memory later, from a core dump or through another fault, finds none of them.
TEST(Leftovers, NoSecretsStayOnTheStack) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "the sanitizers spread the stack";
#endif
    // Static, because the cases are plain function pointers: a lambda converts to one only if it
    // captures nothing, and statics can be used without a capture.
    static LogNull log;
    static XString text;
    text.setFromUtf8(kPassword);
    const struct {
        const char* name;
        void (*work)(DataBuffer& out);
    } cases[] = {
        {"HMAC", [](DataBuffer& out) { Hmac::doHMAC("data", 4, kPassword, kLength, _zvHash::idSha256, out, log); }},
        {"HMAC of SHA-384",
         [](DataBuffer& out) { Hmac::doHMAC("data", 4, kPassword, kLength, _zvHash::idSha384, out, log); }},
        {"PBKDF1", [](DataBuffer& out) { Pkcs5::Pbkdf1(kPassword, "sha1", salt(), 9, 20, out, log); }},
        {"PBKDF2", [](DataBuffer& out) { Pkcs5::Pbkdf2(kPassword, "sha512", salt(), 9, 99, out, log); }},
        {"pass phrase", [](DataBuffer& out) { PassPhrase::str2Key(kPassword, out); }},
        {"NTLM", [](DataBuffer& out) { _zvMd4::hashUtf16_le(text, out); }},
        {"BLAKE2b", [](DataBuffer& out) { _zvBlake2b::blake2_db("data", 4, kPassword, kLength, 32, out); }},
        {"OpenSSH",
         [](DataBuffer& out) {
             // The derivation writes through a bare pointer, so the room must exist before the
             // call.
             out.resize(48);
             _zvBcrypt::pbkdf(kPassword, kLength, "salt", 4, 2, out.getData2(), 48);
         }},
        {"one-time password",
         [](DataBuffer& out) {
             StringBuffer hex;
             OneTimePassword::calculateOtp(kPassword, "seed", 9, "md5", hex);
             out.appendEncoded(hex.getString(), "hex");
         }},
        {"random bytes", [](DataBuffer& out) { ZelvaneRand::randomBytes(3000, out); }},
        {"Fortuna",
         [](DataBuffer& out) {
             _zvPrngFortuna prng;
             prng.prng_start(log);
             // The password serves as entropy here, so the search below covers what the generator
             // was fed as well as what it gave out.
             prng.prng_addEntropy(reinterpret_cast<const unsigned char*>(kPassword), kLength, log);
             prng.prng_ready(log);
             prng.prng_read(100, out, log);
         }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        DataBuffer first, out;
        runOnOwnStack([&] { c.work(first); });  // the dynamic linker saves registers at a function's first call
        runOnOwnStack([&] { c.work(out); });
        // Shows that the work gave a result at all, and one long enough that finding it on the
        // stack is no accident. The one-time password sets the bound: its 16 hex digits are 8
        // bytes.
        EXPECT_GE(out.getSize(), 8u);
        EXPECT_FALSE(isOnOwnStack(out.getData2(), out.getSize()));
        EXPECT_FALSE(isOnOwnStack(kPassword, kLength));
    }
}

}  // namespace
