/*
 * Tests password-protected PKCS #8 keys, in both directions against the openssl tool and with
 * structures built node by node. Opened does the reading: its constructor decodes the DER,
 * decrypts it and keeps the result, the names of the algorithms and the error texts, so a test can
 * ask why a file was refused. underAes128 makes cheap files with one round and a fixed IV, in
 * which only the password and the salt vary. The last tests compare the PKCS #12 key derivation
 * with openssl and with a value worked out by hand.
 */
#include "asn1/Asn1Build.h"
#include "asn1/Asn1Owner.h"
#include "core/base/InputLimits.h"
#include "core/base/PasswordRounds.h"
#include "core/log/LogNull.h"
#include "crypto/cipher/_zvCrypt.h"
#include "crypto/hash/HashState.h"
#include "pki/keys/KeyTest.h"
#include "pki/pkcs/AlgorithmIdentifier.h"
#include "pki/pkcs/PbeSchemes.h"
#include "pki/pkcs/Pkcs12Pbe.h"
#include "pki/pkcs/Pkcs8.h"
#include "publickey/_zvPublicKey.h"
#include "support/AnsiCodePage.h"

namespace {

// Joins all error texts into one string, so that a test can search for the reason of a refusal.
struct Errors : LogBase {
    bool LogError(const char* text) override {
        texts += text;
        return true;
    }
    std::string texts;
};

struct Opened {
    // Asks for the failure as well as the text, since an error may also be logged on a path that
    // succeeds in the end.
    bool says(const char* part) const { return !ok && has(log.texts, part); }

    Opened(const std::string& der, const std::string& password) {
        unsigned int consumed;
        const Asn1Owner top(Asn1::DecodeToAsn(bytesOf(der), static_cast<unsigned int>(der.size()), consumed, log));
        // The check of top comes first because bytes that don't decode leave no node to pass on.
        // No new budget of password rounds begins here, so the rounds of successive Opened objects
        // add up.
        ok = top && Pkcs8::pkcs8_decrypt2(*top, Text(password), false, plaintext, nullptr, prf, cipher, log);
    }
    bool ok;
    Bytes plaintext;
    StringBuffer prf, cipher;
    Errors log;
};

// The node is released along with everything under it, so a tree can be encoded only once and
// callers build a new one each time.
std::string encoded(Asn1* node) {
    LogNull log;
    Bytes der;
    EXPECT_TRUE(encodeAndRelease(node, der, log));
    return der.str();
}

std::string underAes128(const char* password, const std::string& salt) {
    LogNull log;
    Bytes der;
    EXPECT_TRUE(Pkcs8::encapsulatePbes2(Bytes(kEdPkcs8), password, _zvCrypt::kAes, 128, Bytes(std::string(16, 'v')),
                                        Bytes(salt), 1, der, log));
    return der.str();
}

TEST(Pkcs8, ReadsTheSchemesOfPeer) {
    // The Cyrillic letters don't exist in this code page, so the password must reach the key
    // derivation in another form than ANSI.
    const AnsiCodePage codePage(1252);
    const struct {
        const char *options, *prf, *cipher;
    } cases[] = {
        {"-v2 aes256", "hmacWithSha256", "aes256-cbc"},
        {"-v2 aes192 -v2prf hmacWithSHA224", "hmacWithSha224", "aes192-cbc"},
        {"-v2 aes128 -v2prf hmacWithSHA512", "hmacWithSha512", "aes128-cbc"},
        {"-v2 des3 -v2prf hmacWithSHA1", "hmacWithSha1", "3des-cbc"},
        {"-v2 des -v2prf hmacWithSHA384", "hmacWithSha384", "des-cbc"},
        {"-v2 rc2-40-cbc", "hmacWithSha256", "rc2-cbc"},
        {"-v1 PBE-MD5-DES", "", ""},
        {"-v1 PBE-SHA1-RC2-64", "", ""},
        {"-v1 PBE-SHA1-RC4-40", "", ""},
        {"-v1 PBE-SHA1-3DES", "", ""},
        {"-v1 PBE-SHA1-2DES", "", ""},
        {"-v1 PBE-SHA1-RC2-40", "", ""},
    };
    Workshop shop;
    shop.write("key", kEdPkcs8);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.options);
        const std::string der = shop.run(
            "openssl pkcs8 -provider legacy -provider default -topk8 -inform DER -in key -outform DER -iter 3 "
            "-passout pass:пароль1 " +
            std::string(c.options));
        // The two passwords differ in the last character only, so a reader that looked at the
        // letters before it alone would open both.
        const Opened right(der, "пароль1"), wrong(der, "пароль2");
        EXPECT_TRUE(right.ok);
        EXPECT_EQ(right.plaintext.str(), kEdPkcs8);
        // The names are filled in for PBES2, where the file states hash and cipher separately. For
        // the older -v1 schemes both stay empty.
        EXPECT_STREQ(right.prf.getString(), c.prf);
        EXPECT_STREQ(right.cipher.getString(), c.cipher);
        EXPECT_FALSE(wrong.ok);
        // A failed attempt must not leave half-decrypted bytes in the output.
        EXPECT_TRUE(wrong.plaintext.empty());
    }
}

TEST(Pkcs8, PeerReadsOurs) {
    const AnsiCodePage codePage(1252);
    // The bytes column is what openssl needs as the password: "café" fits the code page and is
    // used in its ANSI form, while the Cyrillic one goes out as UTF-8. A request for RC2 gives
    // Triple DES. The line break stands for an empty password, because openssl reads the first
    // line of the file.
    const struct {
        int cipher, bits;
        const char *password, *bytes, *name;
    } cases[] = {
        {_zvCrypt::kAes, 256, "пароль1", "пароль1", "aes-256-cbc"},
        {_zvCrypt::kAes, 128, "café", "caf\xE9", "aes-128-cbc"},
        {_zvCrypt::kRc2, 40, "x", "x", "des-ede3-cbc"},
        {_zvCrypt::kAes, 256, "", "\n", "aes-256-cbc"},
    };
    Workshop shop;
    LogNull log;
    for (const auto& c : cases) {
        Bytes der;
        ASSERT_TRUE(Pkcs8::getPkcs8Encrypted2(Bytes(kEdPkcs8), Text(c.password), c.cipher, c.bits, der, log));
        shop.write("key", der.str());
        shop.write("password", c.bytes);
        EXPECT_EQ(shop.run("openssl pkcs8 -inform DER -in key -passin file:password -topk8 -nocrypt -outform DER"),
                  kEdPkcs8);
        EXPECT_TRUE(has(shop.run("openssl asn1parse -inform DER -in key"), c.name));
        EXPECT_TRUE(Opened(der.str(), c.password).ok);
    }
}

// Files from the time when the code page dropped characters, and salts without their leading zeros.
TEST(Pkcs8, OpensOldFiles) {
    const AnsiCodePage codePage(1252);
    // Dropping the Cyrillic letters of "пароль1" leaves "1", so the reader has to try that
    // shortened form as well.
    EXPECT_TRUE(Opened(underAes128("1", "saltsalt"), "пароль1").ok);
    EXPECT_TRUE(Opened(underAes128("x", "salt"), "x").ok);
    // Joins the header that names the salt "salt" to the ciphertext made with four zero bytes
    // before it. The file opens only if the reader also tries the salt filled up to 8 bytes.
    const std::string padded = underAes128("x", std::string("\0\0\0\0salt", 8)), plain = underAes128("x", "salt");
    constexpr size_t kCiphertext = 64;
    EXPECT_TRUE(
        Opened(plain.substr(0, plain.size() - kCiphertext) + padded.substr(padded.size() - kCiphertext), "x").ok);
}

TEST(Pkcs8, WrongPasswordsNeverGivePlaintext) {
    const std::string der = underAes128("right", "saltsalt");
    // About one wrong key in 256 yields valid padding by chance, some twenty in these 5000 tries.
    // Each of them must still be refused, so the padding can't be the only check.
    for (int i = 0; i < 5000; ++i) ASSERT_TRUE(Opened(der, std::to_string(i)).says("Password may be incorrect")) << i;
}

TEST(Pkcs8, RefusesWhatWouldTakeTooLong) {
    // Eight bytes are one block of Triple DES, so the same value can serve as salt, IV and
    // ciphertext.
    const Bytes bytes("8 bytes.");
    auto pbes2 = [&](Asn1* count, int keySize) {
        Asn1* derivation =
            sequenceOf({Asn1::newOid(kPbkdf2Oid), sequenceOf({octetsOf(bytes), count, Asn1::newInteger(keySize)})});
        Asn1* scheme = sequenceOf({Asn1::newOid(kTripleDesCbcOid), octetsOf(bytes)});
        return encoded(
            sequenceOf({sequenceOf({Asn1::newOid(kPbes2Oid), sequenceOf({derivation, scheme})}), octetsOf(bytes)}));
    };
    // With one round and a fitting key size the file gets as far as the password check. The
    // refusals below therefore come from the one value that was changed.
    EXPECT_TRUE(Opened(pbes2(Asn1::newInteger(1), 24), "x").says("Password may be incorrect"));
    EXPECT_TRUE(Opened(pbes2(Asn1::newInteger(InputLimits::kPasswordRounds + 1), 24), "x")
                    .says("The iteration count is higher"));
    // The count is 4294967297, five bytes long. Cut to 32 bits it would be 1 and pass the limit.
    EXPECT_TRUE(Opened(pbes2(Asn1::newSignedInteger3(bytesOf(fromHex("0100000001")), 5), 24), "x")
                    .says("The iteration count is higher"));
    EXPECT_TRUE(Opened(pbes2(Asn1::newInteger(1), 129), "x").says("The key length is out of range"));
    // Sizes within the range need not fit the cipher. Each must end in a plain failure, including
    // 0.
    for (int keySize = 0; keySize <= 128; ++keySize) EXPECT_FALSE(Opened(pbes2(Asn1::newInteger(1), keySize), "x").ok);
    Asn1* older =
        sequenceOf({Asn1::newOid("1.2.840.113549.1.5.3"), sequenceOf({octetsOf(bytes), Asn1::newInteger(INT32_MAX)})});
    EXPECT_TRUE(Opened(encoded(sequenceOf({older, octetsOf(bytes)})), "x").says("The iteration count is higher"));

    // Many keys in one call, each with an honest number of rounds.
    LogNull log;
    EXPECT_TRUE(checkPbeIterations(3000000, log));
    PasswordRounds::beginCall();
    // Takes 250 * 50000 = 12500000 rounds and then exactly what is left, which is still granted.
    // After that even the single round of the next key is too much, until beginCall starts a new
    // budget.
    for (int i = 0; i < 250; ++i) EXPECT_TRUE(PasswordRounds::take(50000, log));
    EXPECT_TRUE(PasswordRounds::take(InputLimits::kPasswordRoundsOfCall - 250 * 50000, log));
    const std::string key = underAes128("x", "saltsalt");
    EXPECT_FALSE(Opened(key, "x").ok);
    PasswordRounds::beginCall();
    EXPECT_TRUE(Opened(key, "x").ok);
}

TEST(Pkcs8, ContentOfCmsInPieces) {
    LogNull log;
    AlgorithmIdentifier algorithm;
    ASSERT_TRUE(algorithm.setPbes2Algorithm(kTripleDesCbcOid, "1.2.840.113549.2.8", Bytes(std::string(16, 'v')),
                                            Bytes("salt"), 2));
    Bytes encrypted;
    ASSERT_TRUE(Pkcs8::encryptPbes2(algorithm, Text("x"), Bytes(kEdPkcs8), encrypted, log));
    // CMS may split the ciphertext into several OCTET STRINGs under the tag [0]. The cut after 5
    // bytes is inside a cipher block, so the pieces must be joined before they are decrypted.
    Asn1* pieces =
        taggedOf(0, {octetsOf(Bytes(encrypted.str().substr(0, 5))), octetsOf(Bytes(encrypted.str().substr(5)))});
    const Opened opened(
        encoded(sequenceOf({Asn1::newOid("1.2.840.113549.1.7.1"), algorithm.generateEncryptAsn(log), pieces})), "x");
    EXPECT_EQ(opened.plaintext.str(), kEdPkcs8);
    // An unknown cipher is accepted when it is set and refused only on use: encrypting fails, and
    // there is no node to encode.
    ASSERT_TRUE(algorithm.setPbes2Algorithm("1.2.3.4", "", Bytes(std::string(16, 'v')), Bytes("salt"), 2));
    EXPECT_FALSE(Pkcs8::encryptPbes2(algorithm, Text("x"), Bytes(kEdPkcs8), encrypted, log));
    EXPECT_EQ(algorithm.generateEncryptAsn(log), nullptr);
}

TEST(Pkcs8, AbsentPasswordIsNotTheEmptyOne) {
    LogNull log;
    Bytes encrypted;
    ASSERT_TRUE(Pkcs12Pbe::encryptPkcs12(nullptr, true, "sha1", _zvCrypt::kDes, 192, Bytes("salt"), 2, Bytes(kEdPkcs8),
                                         encrypted, log));
    AlgorithmIdentifier algorithm;
    // Salt and count must repeat those given to encryptPkcs12, as the reader derives the key from
    // what stands here.
    algorithm.setPbeAlgorithm("1.2.840.113549.1.12.1.3", bytesOf("salt"), 4, 2);
    const std::string der = encoded(sequenceOf({algorithm.generateEncryptAsn(log), octetsOf(encrypted)}));
    EXPECT_TRUE(Opened(der, kAbsentPassword).ok);
    // The empty password is hashed as a two-byte terminator, the absent one as nothing, so the
    // keys differ.
    EXPECT_FALSE(Opened(der, "").ok);
}

TEST(Pkcs8, JavaProtector) {
    LogNull log;
    Bytes der;
    ASSERT_TRUE(Pkcs8::encapsulateJks(Bytes(kEdPkcs8), Text("пароль"), der, log));
    EXPECT_EQ(Opened(der.str(), "пароль").plaintext.str(), kEdPkcs8);
    EXPECT_TRUE(Opened(der.str(), "").says("Password is incorrect"));
    // The last 20 bytes are the SHA-1 digest, so the byte 25 from the end belongs to the encrypted
    // key. The digest no longer fits, which reads the same as a wrong password.
    der.getData2()[der.getSize() - 25] ^= 1;
    EXPECT_TRUE(Opened(der.str(), "пароль").says("Password is incorrect"));
}

TEST(Pkcs12Pbe, DerivesAsPeer) {
    const std::string longPassword(40, 'a');
    std::string longUnits;
    for (int i = 0; i < 40; ++i) longUnits += "0061";
    // The units are big-endian UTF-16 with a zero unit at the end, and the emoji takes two of
    // them. Truncation keeps 64 bytes, 128 hex digits here, so the terminator of the long password
    // is cut off too.
    const struct {
        const char* hash;
        std::string password, units;
        bool truncate;
    } cases[] = {
        {"sha1", "", "0000", true},
        {"sha512", "я😀", "044fd83dde000000", true},
        {"sha256", longPassword, longUnits + "0000", false},
        {"md5", longPassword, longUnits.substr(0, 128), true},
    };
    Workshop shop;
    LogNull log;
    for (const auto& c : cases) {
        Bytes key;
        // 150 bytes are more than any of these hashes gives at once, so the step from one block to
        // the next is tested too: SHA-512 needs three blocks and MD5 ten.
        ASSERT_TRUE(Pkcs12Pbe::deriveKey_pfx(Text(c.password), c.truncate, false, Bytes("pepper"), Pkcs12Pbe::kMacKey,
                                             5, c.hash, 150, key, log));
        EXPECT_EQ(
            key.str(),
            shop.run("openssl kdf -binary -keylen 150 -kdfopt salt:pepper -kdfopt id:3 -kdfopt iter:5 -kdfopt digest:" +
                     std::string(c.hash) + " -kdfopt hexpass:" + c.units + " PKCS12KDF"))
            << c.hash;
    }
}

TEST(Pkcs12Pbe, NeitherSaltNorPassword) {
    LogNull log;
    Bytes key;
    Digest digest;
    // With neither salt nor password, the hash input is just the purpose byte, 1 for a key,
    // repeated over a 64-byte block. Nothing changes between the blocks, so the 24 bytes are the
    // 20-byte digest followed by its first 4 bytes again.
    digestOf(kSha1, std::string(64, '\1').data(), 64, digest);
    ASSERT_TRUE(Pkcs12Pbe::deriveKey_pfx(Text(), true, true, Bytes(), Pkcs12Pbe::kKey, 1, "sha1", 24, key, log));
    EXPECT_EQ(toHex(key), toHex(digest, 20) + toHex(digest, 4));
}

}  // namespace
