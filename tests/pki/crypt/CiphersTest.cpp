/*
 * Compares encryption, key derivation, password hashes and one-time passwords with what the
 * openssl command prints or with known answers. The same bytes are sent through a Crypt object as
 * a whole, in pieces, as a file and as a stream, and the results have to be equal. Settings,
 * authentication tag and chunk flags stay in the object from one call to the next, so many steps
 * depend on those before them. The helpers report a failed operation as the text "failed", which
 * lets one comparison cover both outcomes. Tests of file rights and links are left out on Windows.
 */
#ifndef _WIN32
#include <sys/fsuid.h>
#include <sys/stat.h>
#include <unistd.h>
#endif

#include "objects/ClsBinData.h"
#include "objects/ClsSecureString.h"
#include "objects/ClsStringBuilder.h"
#include "pki/crypt/CryptTest.h"

namespace {

const string kKey = "000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f";
const string kIv = "f0f1f2f3f4f5f6f7f8f9fafbfcfdfeff";
// Naming a provider stops OpenSSL from loading the default one by itself, so it is named beside
// the legacy one, which has RC2, RC4, Blowfish and single DES.
const string kLegacy = " -provider legacy -provider default";

// Multiples of 7 alone would repeat after 256 bytes. The second term shifts them: byte 0 is 0, but
// byte 256 is 1. Blocks that were swapped or left out therefore show.
string sample(size_t n) {
    string data(n, 0);
    for (size_t i = 0; i < n; ++i) data[i] = static_cast<char>(i * 7 + i / 251);
    return data;
}

// Sizes are in bytes, two digits each. The key's digits are doubled because a test asks for 40
// bytes, 80 digits, and kKey has only 64. An ivSize of 0 sets an empty IV.
void set(const Crypt& crypt, const string& cipher, const string& mode, size_t keySize = 32, size_t ivSize = 16) {
    crypt->put_CryptAlgorithm(Text(cipher));
    crypt->put_CipherMode(Text(mode));
    crypt->SetEncodedKey(Text((kKey + kKey).substr(0, 2 * keySize)), "hex"_x);
    crypt->SetEncodedIV(Text(kIv.substr(0, 2 * ivSize)), "hex"_x);
}

// Marks the first and the last piece, so that the object starts afresh and ends with the padding.
// 96 bytes in pieces of 7 are 14 calls, the last with 5 bytes. Empty input makes no call at all
// and gives an empty string.
string inPieces(const Crypt& crypt, bool encrypt, const string& in, size_t size) {
    string out;
    for (size_t at = 0; at < in.size(); at += size) {
        crypt->put_FirstChunk(at == 0);
        crypt->put_LastChunk(at + size >= in.size());
        out += encrypt ? crypt.encrypt(in.substr(at, size)) : crypt.decrypt(in.substr(at, size));
    }
    // The last round has left LastChunk set, so with this the next call is a whole message again.
    crypt->put_FirstChunk(true);
    return out;
}

}  // namespace

TEST(CryptCiphers, EveryWayAgreesWithThePeer) {
    const struct {
        const char *cipher, *mode, *peer;
        size_t keySize, ivSize;
    } cases[] = {{"aes", "cbc", "aes-256-cbc", 32, 16},  {"Rijndael", "E C B", "aes-128-ecb", 16, 0},
                 {"aes", "CTR", "aes-192-ctr", 24, 16},  {"aes", "cfb", "aes-128-cfb", 16, 16},
                 {"aes", "ofb", "aes-128-ofb", 16, 16},  {"Triple-DES", "c b", "des-ede3-cbc", 24, 8},
                 {"des", "cbc", "des-cbc", 8, 8},        {"blowfish2", "cbc", "bf-cbc", 16, 8},
                 {"rc2", "cbc", "rc2-cbc", 16, 8},       {"arc4", "cbc", "rc4", 16, 0},
                 {"chacha20", "cbc", "chacha20", 32, 12}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.peer);
        Crypt crypt;
        set(crypt, c.cipher, c.mode, c.keySize, c.ivSize);
        // 96 is a multiple of both 8 and 16, so the block modes add a whole block of padding: AES
        // gives 112 bytes. For chacha20 the peer's IV begins with four bytes of counter, here
        // zero, before the 12 of ours.
        const string iv = (c.ivSize == 12 ? "00000000" : "") + kIv.substr(0, 2 * c.ivSize), plain = sample(96);
        const string expected = openssl(string("enc -") + c.peer + " -K " + kKey.substr(0, 2 * c.keySize) +
                                            (c.ivSize ? " -iv " + iv : "") + kLegacy,
                                        plain);
        for (const bool encrypt : {true, false}) {
            const string &in = encrypt ? plain : expected, &out = encrypt ? expected : plain;
            // 1000 is more than the input, so this is a single call with both flags set.
            EXPECT_EQ(inPieces(crypt, encrypt, in, 1000), out);
            // 7 divides no block size, so the object has to carry incomplete blocks over from one
            // call to the next.
            EXPECT_EQ(inPieces(crypt, encrypt, in, 7), out);
            EXPECT_EQ(asFile(crypt, encrypt, in), out);
            EXPECT_EQ(asStream(crypt, encrypt, in, 16), out);
        }
    }
}

TEST(CryptCiphers, EmptyInput) {
    Crypt crypt;
    set(crypt, "aes", "cbc");
    // CBC pads even nothing, with one full block of 16 bytes.
    const string padding = crypt.encrypt("");
    EXPECT_EQ(padding.size(), 16u);
    EXPECT_EQ(asFile(crypt, true, ""), padding);
    EXPECT_EQ(asStream(crypt, true, "", 16), padding);
#ifndef _WIN32
    const TempDir dir;
    const Text in(dir.write("empty", "")), out(dir.path("out"));
    struct stat status;
    // Empty input still has to make an output file, one that only its owner can read and write.
    EXPECT_TRUE(crypt->ZvEncryptFile(in, out, nullptr));
    EXPECT_EQ(stat(out.getUtf8(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600u) << "as of any other file";
#endif
    // Neither no data at all nor a lone block of padding is an error. The three results are
    // joined, so a "failed" in any of them would show.
    for (const string& in : {string(), padding})
        EXPECT_EQ(crypt.decrypt(in) + asFile(crypt, false, in) + asStream(crypt, false, in, 16), "");
}

TEST(CryptCiphers, AnEmptyLastPieceHasThePadding) {
    Crypt crypt;
    set(crypt, "aes", "cbc");
    const string plain = sample(32), whole = crypt.encrypt(plain);
    // FirstChunk is still set from the start. The 32 bytes fill two blocks, so the padding is all
    // that is left for the empty last call, which therefore must not be skipped.
    crypt->put_LastChunk(false);
    string pieces = crypt.encrypt(plain);
    crypt->put_FirstChunk(false);
    crypt->put_LastChunk(true);
    pieces += crypt.encrypt("");
    EXPECT_EQ(pieces, whole);
}

TEST(CryptCiphers, GcmVectorAndItsNonce) {
    Crypt crypt;
    crypt->put_CipherMode("gcm"_x);
    // 32 digits are a key of 16 bytes, and the 24 of the IV are the 12 bytes usual for GCM.
    crypt->SetEncodedKey(Text(string(32, '0')), "hex"_x);
    crypt->SetEncodedIV(Text(string(24, '0')), "hex"_x);
    EXPECT_EQ(toHex(crypt.encrypt(string(16, 0))), "0388dace60b6a392f328c2b971b2fe78");
    XString out;
    crypt->GetEncodedAuthTag("hexlower"_x, out);
    EXPECT_STREQ(out.getUtf8(), "ab6e47d42cec13bdf53a67b21257bddf");
    // Encrypting must leave the IV as it was set, not as a counter moved on.
    crypt->GetEncodedIV("hex"_x, out);
    EXPECT_EQ(out.getUtf8(), string(24, '0'));
    crypt->put_CryptAlgorithm("chacha"_x);
    crypt->put_CipherMode("aead"_x);
    // The IV has to get the length that the cipher takes, 12 bytes or 24 digits. The last 11 bytes
    // must not all be zero, so a random first byte alone wouldn't do.
    crypt->RandomizeIV();
    crypt->GetEncodedIV("hex"_x, out);
    EXPECT_EQ(out.getSizeUtf8(), 24u);
    EXPECT_NE(string(out.getUtf8()).substr(2), string(22, '0'));
}

TEST(CryptCiphers, ForgedDataLeavesNothing) {
    const struct {
        const char *cipher, *mode, *sentence;
    } cases[] = {
        {"aes", "gcm", "GCM decrypt authentication tag not equal to the expected value."},
        {"chacha", "aead", "AEAD chacha20_poly1305 decrypt authentication tag not equal to the expected value."}};
    for (const auto& [cipher, mode, sentence] : cases) {
        // 64000 is a multiple of the 16-byte block and 64001 is one more, so the data ends both on
        // a block's border and behind it.
        for (const size_t size : {100, 64000, 64001}) {
            SCOPED_TRACE(mode + std::to_string(size));
            Crypt crypt;
            set(crypt, cipher, mode, 32, 12);
            crypt->SetEncodedAad("0102"_x, "hex"_x);
            const string plain = sample(size);
            // The tag isn't in the result but stays in the object, where the decryptions below
            // find it. Key, IV and additional data don't change, so the stream's encryption leaves
            // the same tag.
            string sealed = asFile(crypt, true, plain);
            EXPECT_TRUE(asStream(crypt, true, plain, 4000) == sealed);
            EXPECT_TRUE(asStream(crypt, false, sealed, 4000) == plain);
            EXPECT_TRUE(asFile(crypt, false, sealed) == plain);
            // The tag belongs to other data, so an empty message must not pass as authentic.
            EXPECT_EQ(asStream(crypt, false, "", 4000), "failed");
            // One changed bit has to be noticed in each of the three ways. This comes after the
            // good decryptions, which need the data intact.
            sealed[5] ^= 1;
            EXPECT_EQ(asFile(crypt, false, sealed), "failed");
            EXPECT_EQ(asStream(crypt, false, sealed, 4000), "failed");
            EXPECT_EQ(crypt.decrypt(sealed), "failed");
            EXPECT_TRUE(crypt.logged(sentence));
            // A failed decryption must not leave a counter behind that would shift the next one.
            EXPECT_EQ(crypt->get_InitialCount(), 0);
        }
    }
}

// A key of the wrong length is cut or filled up the same way in both directions, so the text comes
// back. isWarned is about the key alone: the IV of 12 bytes, 4 short of a block, logs no such
// sentence.
TEST(CryptCiphers, KeysAndIvsOfOtherLengthsCount) {
    const struct {
        const char *cipher, *mode;
        size_t keySize, ivSize;
        bool isWarned;
    } cases[] = {{"aes", "cbc", 2, 16, true},
                 {"aes", "cbc", 31, 16, true},
                 {"aes", "cbc", 40, 16, true},
                 {"3des", "cbc", 32, 8, false},
                 {"aes", "cbc", 32, 12, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(string(c.cipher) + std::to_string(c.keySize));
        Crypt crypt;
        set(crypt, c.cipher, c.mode, c.keySize, c.ivSize);
        const string sealed = crypt.encrypt("text");
        EXPECT_EQ(crypt.logged("warning: The secret key was cut or filled up"), c.isWarned);
        EXPECT_EQ(crypt.decrypt(sealed), "text");
    }
}

TEST(CryptCiphers, RefusesWhatWouldBeUnsafe) {
    Crypt crypt;
    // Nothing has been set on this object yet, so the key is missing.
    EXPECT_EQ(crypt.encrypt("a"), "failed");
    EXPECT_EQ(asFile(crypt, true, "a"), "failed");
    EXPECT_TRUE(crypt.logged("No secret key has been set."));
    // The first two pair a cipher with the authenticated mode of another, and "blowfish" isn't the
    // name that is taken, which is "blowfish2". They must not be replaced by something else, not
    // even to decrypt.
    for (const auto& [cipher, mode] : {std::pair{"chacha", "gcm"}, {"arc4", "aead"}, {"blowfish", "cbc"}}) {
        set(crypt, cipher, mode);
        EXPECT_EQ(crypt.decrypt(sample(16)), "failed") << cipher;
        EXPECT_EQ(asFile(crypt, false, sample(16)), "failed") << cipher;
    }
    set(crypt, "aes", "cbc");
    const TempDir dir;
    const Text path(dir.write("file", "data"));
    // Input and output are the same path, so writing could destroy what is still to be read.
    EXPECT_FALSE(crypt->ZvEncryptFile(path, path, nullptr));
    EXPECT_EQ(TempDir::read(path.getUtf8()), "data");
    set(crypt, "aes", "gcm");
    // The forged data is written under another name, and the target is a file that exists. It has
    // to keep its content when the tag doesn't fit.
    EXPECT_FALSE(crypt->ZvDecryptFile(Text(dir.write("forged", sample(40))), path, nullptr));
    EXPECT_EQ(TempDir::read(path.getUtf8()), "data");
    set(crypt, "aes", "cbc");
    // The old content must not be taken for a result after the failure.
    XString out("old");
    crypt->put_EncodingMode("base64");
    EXPECT_FALSE(crypt->DecryptStringENC("!!!"_x, out));
    EXPECT_TRUE(out.isEmpty());
    set(crypt, "aes", "ctr");  // nothing tells afterwards that something was lost
    // Line breaks within base64 are no loss and are skipped.
    EXPECT_TRUE(crypt->DecryptStringENC("AAEC\r\nAwQF"_x, out));
    // Nine characters are two groups of four and one left over, whose 6 bits are no whole byte, so
    // the end must be missing. CTR has no padding that would reveal it.
    EXPECT_FALSE(crypt->DecryptStringENC("AAECwQFBA"_x, out));
    EXPECT_FALSE(crypt->EncryptEncoded("AAECwQFBA"_x, out));
    // 21 characters again leave one over. The call reports that, yet keeps what it could read as a
    // key for decryption only.
    EXPECT_FALSE(crypt->SetEncodedKey("AAECAwQFBgcICQoLDA0OD"_x, "base64"_x));
    EXPECT_EQ(crypt.encrypt("a"), "failed");
    EXPECT_NE(crypt.decrypt("a"), "failed") << "what was encrypted so is still read";
}

TEST(CryptCiphers, TextsAndObjectsStayOutOfTheLog) {
    Crypt crypt;
    set(crypt, "aes", "cbc");
    crypt->put_VerboseLogging(true);
    crypt->put_Charset("windows-1252"_x);
    XString sealed, out;
    ASSERT_TRUE(crypt->EncryptStringENC("caf\xC3\xA9"_x, sealed));
    // Even the verbose log may have neither the text nor the first digits of the key.
    EXPECT_FALSE(crypt.logged("caf"));
    EXPECT_FALSE(crypt.logged("00010203"));
    // In windows-1252 the last letter is the single byte E9, while the UTF-8 given above has two.
    EXPECT_EQ(sealed.getUtf8(), toHex(crypt.encrypt("caf\xE9")));
    // The charset has no such letter, and a replacement would lose it silently, so the call fails.
    EXPECT_FALSE(crypt->EncryptStringENC("\xD0\x96"_x, out));

    Held<ClsSecureString> secure;
    ASSERT_TRUE(crypt->DecryptSecureENC(sealed, *secure));
    ASSERT_TRUE(crypt->EncryptSecureENC(*secure, out));
    EXPECT_STREQ(out.getUtf8(), sealed.getUtf8());
    Held<ClsBinData> data;
    Held<ClsStringBuilder> text;
    text->m_str.appendUtf8("ab");
    ASSERT_TRUE(crypt->EncryptSb(*text, *data));
    // The decrypted text is appended to what the builder holds: "ab" becomes "abab". The encrypted
    // bytes stay in data for the next call, which replaces them by "ab".
    ASSERT_TRUE(crypt->DecryptSb(*data, *text));
    ASSERT_TRUE(crypt->DecryptBd(*data));
    EXPECT_STREQ(text->m_str.getUtf8(), "abab");
    crypt->put_CipherMode("gcm"_x);
    // Two bytes without a fitting tag are refused, and the object keeps what it had.
    EXPECT_FALSE(crypt->DecryptBd(*data));
    EXPECT_EQ(str(data->m_data), "ab");
}

TEST(CryptPasswords, SaltedDataOfThePeerNeedsAPassword) {
    // With a password openssl writes "Salted__" and 8 bytes of salt before the data. 50 bytes
    // become 64 with padding, so this is 80 in all.
    const string plain = sample(50), salted = openssl("enc -aes-256-cbc -md sha256 -pass pass:secret", plain);
    Crypt crypt;
    crypt->put_HashAlgorithm("sha256"_x);
    crypt->SetSecretKeyViaPassword("secret"_x);
    crypt->SetEncodedIV(Text(kIv), "hex"_x);
    const string own = crypt.encrypt(plain);
    EXPECT_EQ(crypt.decrypt(salted), plain);
    EXPECT_EQ(asStream(crypt, false, salted, 5), plain);
    EXPECT_EQ(inPieces(crypt, false, salted, 16), plain);  // the first is no more than the header
    // The salt's key and IV were for that message only. Afterwards those of the object have to be
    // in force again, for both directions.
    EXPECT_EQ(crypt.decrypt(own), plain);
    EXPECT_EQ(crypt.encrypt(plain), own);
    // 12 bytes are the marker and half of the salt.
    EXPECT_EQ(crypt.decrypt(salted.substr(0, 12)), "failed");
    for (const size_t size : {16, 48}) {  // the padding is missing
        EXPECT_EQ(crypt.decrypt(salted.substr(0, size)), "failed");
        EXPECT_EQ(asStream(crypt, false, salted.substr(0, size), 5), "failed");
    }

    set(crypt, "aes", "cbc");
    // The result doesn't matter here. With a key that was set directly, a salted message must not
    // put another in its place.
    crypt.decrypt(salted);
    DataBuffer key;
    crypt->get_SecretKey(key);
    EXPECT_EQ(toHex(key), kKey);
}

TEST(CryptPasswords, KnownAnswers) {
    Crypt crypt;
    XString out;
    const auto got = [&](bool ok) { return ok ? string(out.getUtf8()) : "failed"; };
    // The digits are "password" in hex, so both rows have to give the same keys. Blanks and
    // capitals in the charset's name don't count.
    for (const auto& [password, charset] : {std::pair{"password", "utf-8"}, {"70617373776f7264", " HEX "}}) {
        EXPECT_EQ(got(crypt->Pbkdf2(Text(password), Text(charset), "sha1"_x, "73616c74"_x, 2, 160, "hex"_x, out)),
                  "EA6C014DC72D6F8CCD1ED92ACE1D41F0D8DE8957");
        EXPECT_EQ(
            got(crypt->Pbkdf1(Text(password), Text(charset), "sha1"_x, "7884010CBC1B66C5"_x, 1000, 128, "hex"_x, out)),
            "DC19847E05C64D2FAF10EBFB4A3D2A20");
    }
    XString asText;
    ASSERT_TRUE(crypt->Pbkdf2("xyz"_x, "utf-8"_x, "sha1"_x, ""_x, 1, 64, "hex"_x, asText));
    // "xyz" isn't hex, so it is taken as text despite the charset.
    EXPECT_EQ(got(crypt->Pbkdf2("xyz"_x, "hex"_x, "sha1"_x, ""_x, 1, 64, "hex"_x, out)), asText.getUtf8());
    // The length has to be whole bytes, and 100 bits are 12 and a half. At least one iteration is
    // needed.
    for (const auto& [iterations, numBits] : {std::pair{1, 7}, {1, 100}, {0, 64}, {-5, 64}})
        EXPECT_EQ(got(crypt->Pbkdf2("xyz"_x, "utf-8"_x, "sha1"_x, ""_x, iterations, numBits, "hex"_x, out)), "failed");
    // Wrapping adds 8 bytes for the check: 16 bytes become 24. That check is how the wrong key
    // below is noticed.
    const Text kek(kKey.substr(0, 32)), wrapped("1FA68B0A8112B447AEF34BD8FB5A7B829D3E862371D2CFE5");
    EXPECT_EQ(got(crypt->AesKeyWrap(kek, "00112233445566778899AABBCCDDEEFF"_x, "hex"_x, out)), wrapped.getUtf8());
    EXPECT_EQ(got(crypt->AesKeyUnwrap(kek, wrapped, "hex"_x, out)), "00112233445566778899AABBCCDDEEFF");
    EXPECT_EQ(got(crypt->AesKeyUnwrap(Text(kIv), wrapped, "hex"_x, out)), "failed");
    EXPECT_EQ(got(crypt->AesKeyWrap("0011"_x, "00112233445566778899AABBCCDDEEFF"_x, "hex"_x, out)), "failed");
    crypt->put_KeyLength(128);
    // With 128 bits the key is the MD5 of the text, here the well-known one of "abc".
    EXPECT_EQ(got(crypt->GenEncodedSecretKey("abc"_x, "hexlower"_x, out)), "9098b617171e5464c43a69093fed6963");
    EXPECT_EQ(got(crypt->GenEncodedSecretKey("abc"_x, "ASCII"_x, out)), "failed");
}

TEST(CryptPasswords, PbesAndMySqlAgreeWithThePeer) {
    Crypt crypt;
    crypt->put_PbesPassword("password"_x);
    crypt->put_CryptAlgorithm("pbes1"_x);
    crypt->SetEncodedSalt("7884010CBC1B66C5"_x, "hex"_x);
    crypt->put_IterationCount(1000);
    const string plain = sample(40);
    // PBKDF1 gives 16 bytes, the first 8 as the DES key and the rest as the IV. They are the two
    // halves of the value in the test of known answers.
    EXPECT_EQ(crypt.encrypt(plain), openssl("enc -des-cbc -K DC19847E05C64D2F -iv AF10EBFB4A3D2A20" + kLegacy, plain));

    set(crypt, "pbes2", "cbc", 16);
    crypt->put_PbesAlgorithm("aes"_x);
    crypt->put_Salt(Bytes("salt"));
    crypt->put_IterationCount(2);
    // The key is the first 16 bytes of the PBKDF2 value for the same password, salt and 2
    // iterations. The IV isn't derived but is the one that was set.
    const string sealed = openssl("enc -aes-128-cbc -K EA6C014DC72D6F8CCD1ED92ACE1D41F0 -iv " + kIv, plain);
    EXPECT_EQ(asStream(crypt, true, plain, 5), sealed);
    EXPECT_EQ(asFile(crypt, false, sealed), plain);
    EXPECT_EQ(asStream(crypt, false, sealed, 5), plain);
    // The charset for texts must not change the password's bytes, or older data couldn't be
    // opened.
    crypt->put_Charset("utf-16"_x);
    EXPECT_EQ(crypt.decrypt(sealed), plain);
    // 40 bytes become 48 when padded. The first 32 lack the block with the padding, and 40 end
    // within a block.
    for (const string& damaged : {sealed.substr(0, 32), sealed.substr(0, 40)})
        EXPECT_EQ(crypt.decrypt(damaged) + asFile(crypt, false, damaged) + asStream(crypt, false, damaged, 5),
                  "failedfailedfailed");
    for (const char* algorithm : {"pbes1", "pbes2"}) {
        crypt->put_CryptAlgorithm(Text(algorithm));
        crypt->put_PbesAlgorithm("des"_x);
        // The round before has left the wrong password behind, so it is set again.
        crypt->put_PbesPassword("password"_x);
        const string large = sample(200000), own = asFile(crypt, true, large);
        EXPECT_TRUE(own == asStream(crypt, true, large, 5000));
        EXPECT_EQ(asFile(crypt, false, own), large);
        crypt->put_PbesPassword("passwort"_x);
        EXPECT_EQ(crypt.decrypt(own) + asFile(crypt, false, own), "failedfailed");
        EXPECT_TRUE(crypt.logged("cause: The padding is wrong: the password"));
    }
    crypt->put_KeyLength(0);
    EXPECT_EQ(crypt.encrypt(plain), "failed") << "the key would be no secret";

    // Goes back from utf-16, so that "text" is the same four bytes that openssl gets.
    crypt->put_Charset("utf-8"_x);
    XString hex, text;
    // The password is folded into 16 bytes by XOR. The 17th, "b" or 62, falls on the first "a" or
    // 61 and makes 03; the other 15 stay as they are.
    const Text password(string(16, 'a') + "b");
    ASSERT_TRUE(crypt->MySqlAesEncrypt("text"_x, password, hex));
    ASSERT_TRUE(crypt->MySqlAesDecrypt(hex, password, text));
    EXPECT_EQ(fromHex(hex.getUtf8()), openssl("enc -aes-128-ecb -K 03" + toHex(string(15, 'a')), "text"));
    EXPECT_STREQ(text.getUtf8(), "text");
    EXPECT_FALSE(crypt->MySqlAesDecrypt("xyz"_x, password, text));
    EXPECT_FALSE(crypt->MySqlAesDecrypt(hex, "another"_x, text));
}

#ifndef _WIN32
TEST(CryptPasswords, AFileKeepsItsPlaceLinksAndRights) {
    const TempDir dir;
    const string plain = sample(1000);
    const Text path(dir.write("file", plain)), link(dir.path("link"));
    Crypt crypt;
    crypt->put_CryptAlgorithm("pbes2"_x);
    crypt->put_PbesPassword("password"_x);
    crypt->put_Salt(Bytes("salt"));
    // Another user will write this file below, so everybody gets the right to.
    chmod(path.getUtf8(), 0666);
    ASSERT_EQ(symlink("file", link.getUtf8()), 0);
    for (const int rights : {0777, 0555}) {  // without a right to make files, only the old one can be written
        SCOPED_TRACE(rights);
        chmod(dir.dir().c_str(), rights);
        // Root could write even in a directory without write permission, which would make the
        // second round pointless.
        setfsuid(65534);  // for this thread's files only; root may write all
        EXPECT_TRUE(crypt->ZvEncryptFile(path, link, nullptr));
        // 1000 bytes are padded to 1008, a multiple of 16.
        EXPECT_EQ(TempDir::read(path.getUtf8()).size(), 1008u);
        EXPECT_TRUE(crypt->ZvDecryptFile(link, path, nullptr));
        // Comes before the next chmod, which needs the owner's rights again.
        setfsuid(geteuid());
        EXPECT_TRUE(TempDir::read(path.getUtf8()) == plain);
    }
    struct stat status;
    // lstat looks at the link itself, which must not have been replaced by a regular file.
    EXPECT_EQ(lstat(link.getUtf8(), &status), 0);
    EXPECT_TRUE(S_ISLNK(status.st_mode));
    chmod(dir.dir().c_str(), 0700);
    const Text fresh(dir.path("new"));
    EXPECT_TRUE(crypt->ZvEncryptFile(path, fresh, nullptr));
    EXPECT_EQ(stat(fresh.getUtf8(), &status), 0);
    // The mask can only be read by setting it, so it is put back at once. With 022 a new file gets
    // 0644.
    const mode_t mask = umask(0);
    umask(mask);
    EXPECT_EQ(status.st_mode & 0777, 0666 & ~mask);
}
#endif

TEST(CryptPasswords, WhatTheCharsetLacksStillCounts) {
    const AnsiCodePage western(1252);
    const Text password("\xD0\x96\xD0\xB8");
    // Joins the results of three ways a password becomes a key, so that one comparison covers
    // them.
    const auto keysUnder = [&](const char* charset) {
        Crypt crypt;
        crypt->put_Charset(Text(charset));
        XString a, b, c;
        EXPECT_TRUE(crypt->GenEncodedSecretKey(password, "hex"_x, a));
        EXPECT_TRUE(crypt->SetMacKeyString(password));
        EXPECT_TRUE(crypt->HmacStringENC("a"_x, b));
        EXPECT_TRUE(crypt->Pbkdf2(password, Text(charset), "sha1"_x, ""_x, 1, 64, "hex"_x, c));
        return string(a.getUtf8()) + b.getUtf8() + c.getUtf8();
    };
    // The ANSI code page is 1252 during this test and has neither letter. The UTF-8 bytes are used
    // then; question marks would give unlike passwords the same key.
    EXPECT_EQ(keysUnder("ansi"), keysUnder("utf-8"));
    // 1251 has both letters, one byte each, so here the charset does count.
    EXPECT_NE(keysUnder("windows-1251"), keysUnder("utf-8"));
}

TEST(CryptPasswords, Bcrypt) {
    Crypt crypt;
    EXPECT_TRUE(crypt->BCryptVerify("U*U"_x, "$2a$05$CCCCCCCCCCCCCCCCCCCCC.E5YPO9kmyuRGyh0XouQYb4YMJKvyOeW"_x));
    // This is only the prefix and the salt. Without a digest there is nothing to compare, and that
    // must not pass.
    EXPECT_FALSE(crypt->BCryptVerify("U*U"_x, "$2a$05$CCCCCCCCCCCCCCCCCCCCC."_x));
    crypt->put_BCryptWorkFactor(2);
    XString hash;
    ASSERT_TRUE(crypt->BCryptHash("$2b$word"_x, hash));
    // A factor of 2 is raised to 4, bcrypt's least. The "$2b$" before the password picks the
    // prefix of the hash and isn't part of the password, as "word" alone verifies.
    EXPECT_EQ(string(hash.getUtf8()).substr(0, 7), "$2b$04$");
    EXPECT_TRUE(crypt->BCryptVerify("word"_x, hash));
    EXPECT_FALSE(crypt->BCryptVerify("Word"_x, hash));
}

TEST(CryptPasswords, OneTimePasswords) {
    Crypt crypt;
    const Text key(toHex("12345678901234567890")), longKey(toHex("12345678901234567890123456789012"));
    XString out;
    const auto hotp = [&](const char* counter, int digits, int offset) {
        return crypt->Hotp(key, "hex"_x, Text(counter), digits, offset, "sha1"_x, out) ? string(out.getUtf8())
                                                                                       : "failed";
    };
    EXPECT_EQ(hotp("00", 6, -1), "755224");
    // An offset outside 0 to 15 is treated like -1: the last digest byte picks the place. A
    // counter with a single digit is fine.
    EXPECT_EQ(hotp("9", 6, 16), "520489");
    // The four bytes at offset 0 are 1973717529. Ten digits are asked for, but only the last eight
    // are given.
    EXPECT_EQ(hotp("01", 10, 0), "73717529");  // 0x75a48a19
    EXPECT_EQ(hotp("zz", 6, -1), "failed");
    EXPECT_FALSE(crypt->Hotp(""_x, "hex"_x, "00"_x, 6, -1, "sha1"_x, out));
    // 18 digits are 9 bytes, and the counter has 8. It is refused though its value is only 1.
    EXPECT_EQ(hotp("000000000000000001", 6, -1), "failed");
    const auto totp = [&](const Text& secret, const char* now, int step, const char* hash) {
        return crypt->Totp(secret, "hex"_x, "0"_x, Text(now), step, 8, -1, Text(hash), out) ? string(out.getUtf8())
                                                                                            : "failed";
    };
    EXPECT_EQ(totp(key, "1111111109", 30, "sha1"), "07081804");
    // This time needs more than 32 bits. Divided by 30 it gives the counter 666666666.
    EXPECT_EQ(totp(longKey, "20000000000", 30, "sha256"), "77737706");
    EXPECT_EQ(totp(key, "2026-12-28", 30, "sha1"), "failed");
    // A step of 0 counts as 1, so the time itself is the counter: 4294967297 is 0100000001 in hex.
    EXPECT_EQ(totp(key, "4294967297", 0, "sha1"), hotp("0100000001", 8, -1));
}
