/*
 * Checks how passwords become keys, hashes and ciphers, and how the names of algorithms become
 * numbers. Most tests walk a table of fixed inputs and expected text, then try inputs at or past a
 * limit that must be refused. The encryption test builds ciphers through factory functions and
 * sends one plaintext there and back. The numbers it passes for ciphers are those that the tests
 * of names at the end read from text.
 */
#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <tuple>

#include "core/base/InputLimits.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/strings/XString.h"
#include "crypto/cipher/_zvCrypt.h"
#include "crypto/CryptDefs.h"
#include "crypto/kdf/_zvBcrypt.h"
#include "crypto/kdf/OneTimePassword.h"
#include "crypto/kdf/PassPhrase.h"
#include "crypto/kdf/Pkcs5.h"

namespace {

// Lowered so that results compare with the tables below as plain text.
std::string hex(const DataBuffer& bytes) {
    StringBuffer out;
    bytes.toHexString(out);
    out.toLowerCase();
    return out.getString();
}

TEST(Pkcs5, Pbkdf2GivesThePublishedValues) {
    // The lengths matter: 25 bytes are more than one SHA-1 digest of 20, and 100 more than one
    // SHA-512 digest of 64, so a second block must be computed and cut. The spellings of the
    // hashes vary too.
    const struct {
        const char *password, *hash, *salt;
        int iterations, length;
        const char* key;
    } cases[] = {
        {"password", "sha1", "salt", 1, 20, "0c0420aeb2698345cf5eac70bf2d83c965ad8ee6"},
        {"password", "sha1", "salt", 4096, 20, "4b26e5f19ecd8cad1b1bff6b7839d8b12183b633"},
        {"passwordPASSWORDpassword", "sha1", "saltSALTsaltSALTsaltSALTsaltSALTsalt", 4096, 25,
         "3d2eec4fe41c849b80c8d83662c0e44a8b291a964cf2f07038"},
        {"password", "SHA-256", "salt", 4096, 32, "c5e99f135ad1f1ab1a7a8b1647f2e6c444cbc2788dc83cdd2b05aa5405d79f43"},
        {"password", "sha512", "salt", 3, 100,
         "b6b07cb2cebf4ad84468391a543824fccffe0e0769dbe6bddf10a65673c4b648e612d44918f9ce9a19a1294cf5140628084ba994c3b2"
         "1a4ef4741220b811c633cfc0641fccbcc4164f1bbfcb1f33f595ae9aa4a33ddcce570157775980362c0ee28aa340"},
    };
    LogNull log;
    for (const auto& c : cases) {
        DataBuffer salt, key;
        salt.appendStr(c.salt);
        EXPECT_TRUE(Pkcs5::Pbkdf2(c.password, c.hash, salt, c.iterations, c.length, key, log));
        EXPECT_EQ(c.key, hex(key));
    }
}

TEST(Pkcs5, Pbkdf1EndsWithItsDigest) {
    LogNull log;
    DataBuffer salt, key;
    salt.appendEncoded("78578E5A5D63CB06", "hex");
    // The key is the front of one digest. 16 bytes are cut from SHA-1's 20, but 32 can't be had:
    // the second call still returns true and gives 20, so a caller has to check the size. It also
    // replaces the 16 bytes of the first call, or there would be 36.
    EXPECT_TRUE(Pkcs5::Pbkdf1("password", "sha1", salt, 1000, 16, key, log));
    EXPECT_EQ("dc19847e05c64d2faf10ebfb4a3d2a20", hex(key));
    EXPECT_TRUE(Pkcs5::Pbkdf1("password", "sha1", salt, 1000, 32, key, log));
    EXPECT_EQ(20u, key.getSize());
}

// The expected values come from the Java platform, and that of RC2 from openssl.
TEST(Pkcs5, EncryptsUnderPasswords) {
    LogNull log;
    DataBuffer salt, sameHalves, iv, plain, out, back;
    salt.appendEncoded("0102030405060708", "hex");
    sameHalves.appendEncoded("0102030401020304", "hex");
    iv.appendStr("0123456789abcdef");
    // 13 bytes, which padding brings to 16. That is a whole number of blocks for ciphers of 8-byte
    // and of 16-byte blocks, so the expected values are equally long.
    plain.appendStr("a private key");
    const struct {
        const char* hash;
        int cipher;
        const char* expected;
    } ofPbes1[] = {{"md5", 7, "404073355ec7293da1867095cd0d5090"}, {"sha1", 8, "b76fb0e572e8c940eac7fb0387e2bf2c"}};
    // Encrypts with one cipher and decrypts with a second one that has its own settings, so
    // nothing left over from encrypting can help. The factory gets null for encrypting and the
    // ciphertext for decrypting. A failed ASSERT leaves just this lambda, and the test goes on
    // with its next case.
    const auto check = [&](const char* expected, const auto& newCipher) {
        _zvSymSettings settings, again;
        const std::unique_ptr<_zvCrypt> encrypting(newCipher(nullptr, settings));
        out.clear();
        back.clear();
        ASSERT_TRUE(encrypting);
        ASSERT_TRUE(encrypting->encryptAll(settings, plain, out, log));
        EXPECT_EQ(expected, hex(out));
        const std::unique_ptr<_zvCrypt> decrypting(newCipher(&out, again));
        ASSERT_TRUE(decrypting);
        EXPECT_TRUE(decrypting->decryptAll(again, out, back, log));
        EXPECT_TRUE(back.equals(plain));
    };
    for (const auto& c : ofPbes1) {
        check(c.expected, [&](const DataBuffer* ending, _zvSymSettings& settings) {
            return Pkcs5::newPbes1Cipher("secret", c.hash, c.cipher, salt, 20, ending, settings, log);
        });
        // Works on the ciphertext that check left in out. The call must replace what is in back,
        // which still holds the plaintext of the round before.
        EXPECT_TRUE(Pkcs5::Pbes1Decrypt("secret", c.hash, c.cipher, salt, 20, out, back, log));
        EXPECT_TRUE(back.equals(plain));
    }
    const auto pbes2 = [&](int cipher, int bits, const DataBuffer* ending, _zvSymSettings& settings) {
        return Pkcs5::newPbes2Cipher("secret", "sha256", cipher, bits, 0, salt, 20, iv, ending, settings, log);
    };
    for (const auto& [bits, expected] :
         {std::pair{128, "81b7572e89cbc9f9aaf8d02a75a15792"}, std::pair{256, "3f4d3fa8dabb069e87644d5a4cb724e6"}}) {
        check(expected, [&, keyBits = bits](const DataBuffer* ending, _zvSymSettings& settings) {
            return pbes2(2, keyBits, ending, settings);
        });
    }
    _zvSymSettings none;
    // 11 is what the name "pbes2" reads as. It stands for a scheme and not for a cipher that could
    // encrypt, so the factory returns null.
    EXPECT_FALSE(pbes2(11, 128, nullptr, none));

    // The scheme hashes the two halves of the salt separately, and equal halves would give equal
    // parts of the key. The Java platform alters the first half in that case, so the second salt
    // takes a path of its own.
    for (const auto& [s, expected] : {std::pair{&salt, "42c0c4f3d6badb0932aef10967c0c1ef"},
                                      std::pair{&sameHalves, "8967e223cda92e85fdd1292036813559"}}) {
        EXPECT_TRUE(Pkcs5::PBEWithMD5AndTripleDES_crypt(true, "secret", *s, 20, plain, out, log));
        EXPECT_EQ(expected, hex(out));
        EXPECT_TRUE(Pkcs5::PBEWithMD5AndTripleDES_crypt(false, "secret", *s, 20, out, back, log));
        EXPECT_TRUE(back.equals(plain));
        // Only the case of one letter differs. back still holds the plaintext from the call
        // before, so finding it empty proves that a failure clears it.
        EXPECT_FALSE(Pkcs5::PBEWithMD5AndTripleDES_crypt(false, "Secret", *s, 20, out, back, log));
        EXPECT_TRUE(back.empty());
    }
    // Used as a salt, iv is 16 bytes long where the scheme takes 8.
    EXPECT_FALSE(Pkcs5::PBEWithMD5AndTripleDES_crypt(true, "secret", iv, 20, plain, out, log));
}

TEST(PassPhrase, JoinsTwoDigests) {
    // MD5 of "secret" and of "c2VjcmV0".
    DataBuffer key;
    // Old content must disappear: the result is exactly two MD5 digests, 32 bytes.
    key.appendStr("old");
    PassPhrase::str2Key("secret", key);
    EXPECT_EQ("5ebe2294ecd0e0f08eab7690d2a6ee699e9962d184ac052cd8cc4bac9633c848", hex(key));
    XString text;
    text.setFromUtf8("secret");
    DataBuffer same;
    PassPhrase::x2Key(text, "utf-8", same);
    EXPECT_TRUE(same.equals(key));
}

TEST(Bcrypt, GivesThePublishedHashes) {
    LogNull log;
    // The second password isn't valid UTF-8, so its bytes must be taken as they are. Its literal
    // is split because the digits 345 would otherwise be read as part of the \xA3 escape. The
    // third is longer than the 72 bytes bcrypt looks at, so "ignored" changes nothing.
    const struct {
        std::string password;
        const char* hash;
    } cases[] = {{"", "$2a$06$DCq7YPn5Rq63x1Lad4cll.TV4S6ytwfsfvkgY8jIucDrjc8deX1s."},
                 {"\xFF\xA3"
                  "345",
                  "$2a$05$/OK.fbVrR/bpIqNJ5ianF.nRht2l/HRhr6zmCp9vYUvvsqynflf9e"},
                 {std::string(72, 'a') + "ignored", "$2b$04$abcdefghijklmnopqrstuuBzzIgyKkz7xMWYSzkIjUSnxEQFQ0WNe"}};
    for (const auto& c : cases) {
        StringBuffer out;
        EXPECT_TRUE(_zvBcrypt::bcrypt2(c.password.c_str(), c.hash, out, log));
        EXPECT_STREQ(c.hash, out.getString());
        // The stored hash supplies the version, cost and salt. A wrong password is no error: the
        // call returns true with a different hash, so the caller must compare the two strings
        // itself.
        EXPECT_TRUE(_zvBcrypt::bcrypt2("wrong", c.hash, out, log));
        EXPECT_STRNE(c.hash, out.getString());
    }
}

TEST(Bcrypt, SaltsEachHashAndReadsItBack) {
    LogNull log;
    _zvBcrypt bcrypt;
    // Set before hashing, since it decides the prefix checked below.
    bcrypt.m_version2b = true;
    StringBuffer first, second, again;
    EXPECT_TRUE(bcrypt.bcrypt("secret", 5, first, log));
    EXPECT_TRUE(bcrypt.bcrypt("secret", 5, second, log));
    EXPECT_TRUE(first.beginsWith("$2b$05$"));
    // The prefix takes 7 characters, the salt 22 and the digest 31.
    EXPECT_EQ(60u, first.getSize());
    // Same password and cost, so just the fresh salt can make them differ.
    EXPECT_FALSE(first.equals(second));
    EXPECT_TRUE(_zvBcrypt::bcrypt2("secret", first.getString(), again, log));
    EXPECT_STREQ(first.getString(), again.getString());
    // Costs are powers of two and run from 4 to 31, so these are the nearest values outside.
    EXPECT_FALSE(bcrypt.bcrypt("secret", 3, first, log));
    EXPECT_FALSE(bcrypt.bcrypt("secret", 32, first, log));
}

TEST(Bcrypt, RefusesMalformedHashes) {
    LogNull log;
    StringBuffer out;
    // Headers that stop early come first, then an unknown version, a cost of one digit, costs
    // below 4 and above 31, a salt of 21 characters instead of 22, and one with a character
    // outside bcrypt's alphabet.
    for (const char* hash :
         {"", "$", "$1$05$abcdefghijklmnopqrstuu", "$2", "$2a", "$2a$", "$2x$05$abcdefghijklmnopqrstuu",
          "$2a$5$abcdefghijklmnopqrstuu", "$2a$03$abcdefghijklmnopqrstuu", "$2a$99$abcdefghijklmnopqrstuu",
          "$2a$05$abcdefghijklmnopqrstu", "$2a$05$abcdefghijk=mnopqrstuu"}) {
        EXPECT_FALSE(_zvBcrypt::bcrypt2("x", hash, out, log)) << hash;
    }
    EXPECT_FALSE(_zvBcrypt::bcrypt2("x", nullptr, out, log));
}

TEST(Bcrypt, DerivesTheKeysOfOpenSshFiles) {
    const struct {
        const char *password, *salt;
        unsigned int rounds, length;
        const char* key;
    } cases[] = {
        {"password", "salt", 4, 32, "5bbc74b59ca91f2ec64fa1bf91352b2dd3eaf925994e28acf772f46e658aa8c1"},
        {"pass", "saltsaltsaltsalt", 2, 100,
         "1467128412cb22492dcceb39dab7318b3511b391182147a4cc9ebe563495cd74528a2d219738c2fbfe4f2e91ce820d19bc3d7c9a759f"
         "996cc2d1d8a84c085350cea22bef49bfd0f4388c7a1579f348f458df3156a587236541ce9ad5f85d2035487bfd33"}};
    for (const auto& c : cases) {
        DataBuffer key;
        // The length is the caller's to set: pbkdf fills the buffer it is given. 100 bytes need
        // several of its 32-byte blocks.
        key.resize(c.length);
        EXPECT_TRUE(_zvBcrypt::pbkdf(c.password, strlen(c.password), c.salt, strlen(c.salt), c.rounds, key.getData2(),
                                     c.length));
        EXPECT_EQ(c.key, hex(key));
    }
    unsigned char unused[48];
    // Zero rounds would derive nothing, and the largest count would keep a processor busy
    // practically without end, so both are refused, as is the first count above the limit.
    for (const unsigned int rounds : {0u, InputLimits::kBcryptRounds + 1, UINT32_MAX})
        EXPECT_FALSE(_zvBcrypt::pbkdf("x", 1, "salt", 4, rounds, unused, sizeof unused));
}

TEST(OneTimePassword, GivesThePublishedValues) {
    const struct {
        const char* hash;
        int count;
        const char* password;
    } cases[] = {{"md4", 0, "D1854218EBBB0B51"},  {"md4", 99, "C5E612776E6C237A"}, {"md5", 0, "9E876134D90499DD"},
                 {"md5", 99, "50FE1962C4965880"}, {"sha1", 0, "BB9E6AE1979D8FF4"}, {"sha1", 99, "87FEC7768B73CCF9"}};
    for (const auto& c : cases) {
        StringBuffer out;
        // The seed's case doesn't matter in the standard, so "TeSt" has to be lowered before it is
        // hashed. With count 0 the digest is only folded to 64 bits, and a higher count hashes
        // that again as many times. 64 bits give the 16 hex digits.
        OneTimePassword::calculateOtp("This is a test.", "TeSt", c.count, c.hash, out);
        EXPECT_STREQ(c.password, out.getString()) << c.hash << c.count;
    }
}

TEST(CryptDefs, ReadNamesOfCiphers) {
    // Case and outer spaces don't count, but the rest must be a known spelling: "aes-256" gives
    // -1. "blowfish2" and "blowfish" are different numbers, so they can't be exchanged.
    const std::pair<const char*, int> cases[] = {{" AES", 2},      {"Rijndael-128", 2}, {"Triple-DES", 7},
                                                 {"blowfish2", 6}, {"blowfish", 13},    {"Blowfish_Old", 3},
                                                 {"ChaCha20", 12}, {"arcfour", 9},      {"none", 5},
                                                 {"pbes2", 11},    {"aes-256", -1},     {"desede", -1}};
    for (const auto& [name, id] : cases) EXPECT_EQ(id, CryptDefs::encryptAlg_strToInt(name)) << name;
    // Messages name their cipher themselves.
    for (const auto& [name, id, bits] :
         {std::tuple("aes", 2, 0), {"aes256-cbc", 2, 256}, {"des3", 7, 192}, {"", 2, 0}}) {
        int keyBits = 0;
        // One number carries both the cipher and its key size, and cmsCipherOf takes them apart.
        // "aes" names no size and gives 0 bits, and an empty name reads the same way.
        EXPECT_EQ(id, CryptDefs::cmsCipherOf(CryptDefs::cmsCipher_strToInt(name), keyBits)) << name;
        EXPECT_EQ(bits, keyBits) << name;
    }
    LogNull log;
    EXPECT_FALSE(CryptDefs::isCmsCipher(CryptDefs::cmsCipher_strToInt("aes-256-gcm"), log));
}

TEST(CryptDefs, NamesOfHashesReadBack) {
    for (int id = 1; id < 28; ++id) {
        StringBuffer name;
        // Numbers without a name are passed over; those with one must survive the way to text and
        // back.
        if (CryptDefs::hashAlg_intToStr(id, name)) {
            EXPECT_EQ(id, CryptDefs::hashAlg_strToInt(name.getString()));
        }
    }
    const struct {
        const char* name;
        int id;
    } cases[] = {{" SHA-256 ", 7}, {"sha384", 2}, {"SHA3", 20},    {"sha3-384", 21}, {"gost", 13},
                 {"Blake2b", 25},  {"none", 0},   {"sha-224", 28}, {"", 1},          {nullptr, 1}};
    for (const auto& c : cases) EXPECT_EQ(c.id, CryptDefs::hashAlg_strToInt(c.name)) << (c.name ? c.name : "null");
    // An unknown name gives a negative number, so a caller can tell it from the empty or null
    // name, which gives 1. readAs turns the negative number into that same 1 for callers who go on
    // regardless.
    const int unknown = CryptDefs::hashAlg_strToInt("sha-2");
    EXPECT_LT(unknown, 0);
    EXPECT_EQ(1, CryptDefs::readAs(unknown));
    StringBuffer name;
    // The name is filled in even on failure, so only the return value tells that 99 is unknown.
    EXPECT_FALSE(CryptDefs::hashAlg_intToStr(99, name));
    EXPECT_STREQ("sha1", name.getString());
}

}  // namespace
