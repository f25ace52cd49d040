/*
 * Checks the RSA object: encryption, signatures, and the exchange of keys with other objects,
 * using `openssl` and a certificate of TestCa as the other side. Every test starts with a fresh
 * object that holds the same 1024-bit key, so options set in one test don't reach the next. Most
 * of the numbers below follow from that key's block of 128 bytes. In the calls that encrypt or
 * decrypt, the flag chooses the private key when true and the public one when false.
 */
#include "crypto/hash/_zvHash.h"
#include "objects/ClsBinData.h"
#include "peers/TestCa.h"
#include "pki/algorithms/ClsRsa.h"
#include "pki/cert/ClsCert.h"
#include "pki/keys/ClsPrivateKey.h"
#include "pki/keys/ClsPublicKey.h"
#include "pki/keys/KeyTest.h"

namespace {

class RsaObject : public testing::Test {
  protected:
    void SetUp() override {
        // The key is made once per run, as that is slow, and imported from its XML for each test.
        // EXPECT is used within, since ASSERT returns without a value and this lambda must return
        // a string.
        static const std::string xml = [] {
            ClsRsa maker;
            Text text;
            // 1017 bits need 128 bytes, one more than 1016 would, and the size is rounded up to
            // whole bytes: hence the 1024 below.
            EXPECT_TRUE(maker.GenerateKey(1017));
            EXPECT_TRUE(maker.ExportPrivateKey(text));
            return text.str();
        }();
        ASSERT_TRUE(rsa.ImportPrivateKey(Text(xml)));
        ASSERT_EQ(rsa.get_NumBits(), 1024);
    }
    void giveKeyTo(const Workshop& shop) {
        const Owned<ClsPrivateKey> key(rsa.ExportPrivateKeyObj());
        // A failed ASSERT leaves only this helper; the calling test goes on.
        ASSERT_TRUE(key && key->SavePemFile(Text(shop.path("key"))));
    }

    ClsRsa rsa;
    Bytes out;
};

TEST_F(RsaObject, EncryptionBothWaysWithPeer) {
    Workshop shop;
    giveKeyTo(shop);
    shop.write("plain", "a secret");
    rsa.put_OaepHash(Text("SHA-256"));
    rsa.put_VerboseLogging(true);
    for (const bool oaep : {false, true}) {
        const std::string command =
            std::string("openssl pkeyutl -inkey key ") +
            (oaep ? "-pkeyopt rsa_padding_mode:oaep -pkeyopt rsa_oaep_md:sha256 -pkeyopt rsa_mgf1_md:sha1 " : "");
        rsa.put_OaepPadding(oaep);
        ASSERT_TRUE(rsa.EncryptString(Text("a secret"), false, out));
        // Even a verbose log must not show the plain text, be it as it is, as hex ("6120736563" is
        // "a sec") or as hex with spaces.
        for (const char* trace : {"a secret", "6120736563", "61 20 73"}) EXPECT_FALSE(has(lastErrorText(rsa), trace));
        shop.write("ours", out.str());
        // The padding is random, so ciphertexts can't be compared. Each side decrypts what the
        // other has encrypted.
        EXPECT_EQ(shop.run(replaced(command, "-inkey", "-decrypt -in ours -inkey")), "a secret");
        Text text;
        EXPECT_TRUE(
            rsa.DecryptString(Bytes(shop.run(replaced(command, "-inkey", "-encrypt -in plain -inkey"))), true, text));
        EXPECT_EQ(text.str(), "a secret");
    }
}

TEST_F(RsaObject, SignaturesBothWaysWithPeer) {
    Workshop shop;
    giveKeyTo(shop);
    shop.write("data", "data");
    ASSERT_TRUE(rsa.SignBytes(Bytes("data"), Text("SHA-256"), out));
    // This padding has no random part, so equal input gives equal bytes. OpenSslSignString signs
    // the data itself, without hashing, as pkeyutl does.
    EXPECT_EQ(out.str(), shop.run("openssl dgst -sha256 -sign key data"));
    ASSERT_TRUE(rsa.OpenSslSignString(Text("data"), out));
    EXPECT_EQ(out.str(), shop.run("openssl pkeyutl -sign -inkey key -in data"));
    const std::string pss = "openssl dgst -sha384 -sigopt rsa_padding_mode:pss -sigopt rsa_pss_saltlen:7 ";
    // PSS is recognised although OaepPadding is still off and no salt length is set. For signing,
    // that same option selects PSS; its salt is random, so `openssl` has to verify rather than
    // compare.
    EXPECT_TRUE(rsa.VerifyBytes(Bytes("data"), Text("sha384"), Bytes(shop.run(pss + "-sign key data"))));
    rsa.put_OaepPadding(true);
    rsa.put_PssSaltLen(7);
    ASSERT_TRUE(rsa.SignString(Text("data"), Text("sha384"), out));
    shop.write("signature", out.str());
    shop.run(pss + "-prverify key -signature signature data");
}

TEST_F(RsaObject, LongInputIsCutIntoBlocks) {
    const struct {
        bool oaep, littleEndian, byPrivateKey;
        // A block of 128 bytes holds 128 - 11 = 117 bytes with the older padding, and 128 - 2 * 20
        // - 2 = 86 with OAEP and SHA-1. So 118 bytes take two blocks, and 173 = 2 * 86 + 1 take
        // three. Empty input succeeds and gives no block.
        unsigned int size, blocks;
    } cases[] = {{false, false, false, 0, 0},
                 {false, false, false, 117, 1},
                 {false, true, false, 118, 2},
                 {true, false, false, 86, 1},
                 {true, false, true, 173, 3}};
    for (const auto& c : cases) {
        rsa.put_OaepPadding(c.oaep);
        rsa.put_LittleEndian(c.littleEndian);
        ClsBinData data;
        data.m_data.appendCharN('x', c.size);
        ASSERT_TRUE(rsa.EncryptBd(data, c.byPrivateKey));
        EXPECT_EQ(data.m_data.getSize(), 128 * c.blocks);
        ASSERT_TRUE(rsa.DecryptBytes(data.m_data, !c.byPrivateKey, out));
        EXPECT_EQ(out.str(), std::string(c.size, 'x'));
    }
    // OAEP is still on from the last row. SHA-512 alone needs 2 * 64 + 2 = 130 bytes, more than a
    // block, so not even one byte fits.
    rsa.put_OaepHash(Text("sha512"));
    EXPECT_FALSE(rsa.EncryptBytes(Bytes("x"), false, out));
}

TEST_F(RsaObject, FailedDecryptionLeavesNothing) {
    ClsBinData data;
    ASSERT_TRUE(rsa.EncryptBytes(Bytes(std::string(200, 'x')), false, data.m_data));
    // 200 bytes fill two blocks, 117 + 83. Zeros decrypt to zeros, which is no valid padding, so
    // the second block fails after the first has succeeded; its 117 bytes must not be handed out.
    memset(data.m_data.getDataAt2(128), 0, 128);
    EXPECT_FALSE(rsa.DecryptBytes(data.m_data, true, out));
    EXPECT_TRUE(out.empty());
    EXPECT_FALSE(rsa.DecryptBd(data, true));
    // DecryptBd works in place, so a failure has to leave the ciphertext there.
    EXPECT_EQ(data.m_data.getSize(), 256u);
    Text text("before");
    EXPECT_FALSE(rsa.DecryptStringENC(Text("?!"), true, text));
    EXPECT_FALSE(rsa.SignHashENC(Text("AAAAA"), Text("sha256"), text));
    EXPECT_EQ(text.str(), "");
    ClsRsa noKey;
    EXPECT_FALSE(noKey.DecryptBytes(data.m_data, true, out));
    EXPECT_TRUE(has(lastErrorText(noKey), "Invalid modulus length"));
}

TEST_F(RsaObject, CiphertextMayLackItsLeadingZero) {
    Bytes encrypted;
    // The random padding changes the ciphertext each time, and at least one in 256 starts with a
    // zero byte, so this loop ends soon. One missing byte is then made up for; two are not.
    do {
        ASSERT_TRUE(rsa.EncryptBytes(Bytes("x"), false, encrypted));
    } while (encrypted.firstByte());
    ASSERT_TRUE(rsa.DecryptBytes(Bytes(encrypted.str().substr(1)), true, out));
    EXPECT_EQ(out.str(), "x");
    EXPECT_FALSE(rsa.DecryptBytes(Bytes(encrypted.str().substr(2)), true, out));
}

TEST_F(RsaObject, TextGoesByCharset) {
    const struct {
        // The string needs its length of 3 to keep the zero byte, at which the text then ends. FF
        // is one letter in windows-1251 but two bytes in UTF-8, and "hex" as a charset turns bytes
        // into digits.
        std::string charset, bytes, text;
    } cases[] = {{"UTF-8", std::string("a\0b", 3), "a"}, {"windows-1251", "\xFF", "я"}, {"hex", "\1\xAB", "01AB"}};
    for (const auto& c : cases) {
        Text encoded, text;
        rsa.put_Charset(Text(c.charset));
        ASSERT_TRUE(rsa.EncryptBytesENC(Bytes(c.bytes), false, encoded));
        ASSERT_TRUE(rsa.DecryptStringENC(encoded, true, text));
        EXPECT_EQ(text.str(), c.text);
        EXPECT_EQ(text.getSizeUtf8(), c.text.size());
    }
}

TEST_F(RsaObject, SearchForTheHashStopsAtSha) {
    const Bytes data("data");
    Bytes hash;
    _zvHash::doHash("data", 4, _zvHash::idSha256, hash);
    ASSERT_TRUE(rsa.SignBytes(data, Text("sha256"), out));
    // The signature was made with SHA-256, yet naming SHA-1 does no harm, as the right hash is
    // found. MD5 is left out of that search: below, it passes only when named.
    EXPECT_TRUE(rsa.VerifyBytes(data, Text("sha1"), out));
    EXPECT_TRUE(rsa.VerifyHash(hash, Text("sha256"), out));
    // VerifyBytes hashes its input, so given the digest it compares the hash of a hash.
    EXPECT_FALSE(rsa.VerifyBytes(hash, Text("sha256"), out));
    EXPECT_FALSE(rsa.VerifyBytes(Bytes("date"), Text("sha256"), out));
    EXPECT_FALSE(rsa.VerifyHash(Bytes(), Text("sha256"), out));
    EXPECT_FALSE(rsa.VerifyBytes(data, Text("sha256"), Bytes()));
    EXPECT_TRUE(has(lastErrorText(rsa), "cause: The signature is empty."));
    EXPECT_FALSE(ClsRsa().VerifyBytes(data, Text("sha256"), out));
    ASSERT_TRUE(rsa.SignBytes(data, Text("md5"), out));
    EXPECT_TRUE(rsa.VerifyBytes(data, Text("md5"), out));
    EXPECT_FALSE(rsa.VerifyBytes(data, Text("sha256"), out));
}

TEST_F(RsaObject, LittleEndianSignaturesAreReversedWhole) {
    Bytes forward, data;
    ASSERT_TRUE(rsa.OpenSslSignBytes(Bytes("data"), forward));
    rsa.put_LittleEndian(true);
    ASSERT_TRUE(rsa.OpenSslSignBytes(Bytes("data"), out));
    ASSERT_TRUE(rsa.OpenSslVerifyBytes(out, data));
    EXPECT_EQ(data.str(), "data");
    forward.reverseBytes();
    EXPECT_EQ(out.str(), forward.str());
    EXPECT_FALSE(rsa.OpenSslSignBytes(Bytes(std::string(118, 'x')), out));
    // 128 bytes of 78 hex stay below a 1024-bit modulus, whose top bit is set. The number is
    // therefore accepted, and it is the padding that fails.
    EXPECT_FALSE(rsa.OpenSslVerifyBytes(Bytes(std::string(128, 'x')), data));
    EXPECT_TRUE(has(lastErrorText(rsa), "PKCS v1.5 decode failed"));
    ClsRsa noKey;
    EXPECT_FALSE(noKey.OpenSslSignBytes(Bytes("data"), out));
    EXPECT_TRUE(has(lastErrorText(noKey), "No signature key."));
}

TEST_F(RsaObject, FailedImportKeepsTheKeyAndAPublicOneReplacesIt) {
    ClsPrivateKey other;
    ASSERT_TRUE(other.LoadPkcs8(Bytes(kEdPkcs8)));
    EXPECT_FALSE(rsa.ImportPrivateKeyObj(other));
    EXPECT_FALSE(rsa.GenerateKey(511));
    Text xml;
    // Signing still works, so neither the Ed25519 key nor the refused size has displaced the RSA
    // key.
    ASSERT_TRUE(rsa.SignBytes(Bytes("data"), Text("sha1"), out));
    ASSERT_TRUE(rsa.ExportPrivateKey(xml));
    EXPECT_TRUE(rsa.VerifyPrivateKey(xml));

    ClsPublicKey half;  // holds the private key, and must not pass it on
    ASSERT_TRUE(half.LoadXml(xml));
    ASSERT_TRUE(rsa.ImportPublicKeyObj(half));
    EXPECT_TRUE(rsa.VerifyBytes(Bytes("data"), Text("sha1"), out));
    EXPECT_FALSE(rsa.SignBytes(Bytes("data"), Text("sha1"), out));
    EXPECT_EQ(rsa.ExportPrivateKeyObj(), nullptr);
}

TEST_F(RsaObject, KeyOfAPeerCertificateReplacesTheOwn) {
    const TestCert& leaf = TestCa::shared().rsaLeaf();
    ClsCert cert;
    ASSERT_TRUE(cert.LoadPem(Text(leaf.pem())));
    // Asked for a private key that the certificate object doesn't have yet, the call fails and the
    // 1024-bit key stays.
    EXPECT_FALSE(rsa.SetX509Cert(cert, true));
    EXPECT_EQ(rsa.get_NumBits(), 1024);
    ASSERT_TRUE(cert.SetPrivateKeyPem(Text(leaf.keyPem())));
    ASSERT_TRUE(rsa.SetX509Cert(cert, true));
    ASSERT_TRUE(rsa.SignBytes(Bytes("data"), Text("sha256"), out));
    // The same certificate without its private key replaces the full one: the signature just made
    // still verifies, but no new one can be made.
    ASSERT_TRUE(rsa.SetX509Cert(cert, false));
    EXPECT_EQ(rsa.get_NumBits(), 2048);
    EXPECT_TRUE(rsa.VerifyBytes(Bytes("data"), Text("sha256"), out));
    EXPECT_FALSE(rsa.SignBytes(Bytes("data"), Text("sha256"), out));
}

}  // namespace
