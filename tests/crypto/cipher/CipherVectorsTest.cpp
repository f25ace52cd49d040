// Published values of every cipher and mode, with the processor's instructions and without.
#include <gtest/gtest.h>

#include "core/log/LogNull.h"
#include "core/platform/CpuFeatures.h"
#include "crypto/cipher/_zvCrypt.h"
#include "support/Hex.h"

namespace {

// Four AES blocks, so the chaining modes and the counter have to carry their state from block to
// block.
const char kPlain[] =
    "6bc1bee22e409f96e93d7e117393172aae2d8a571e03ac9c9eb76fac45af8e5130c81c46a35ce411e5fbc1191a0a52eff69f2445df4f9b17ad"
    "2b417be66c3710";
const char kKey128[] = "2b7e151628aed2a6abf7158809cf4f3c";
const char kKey192[] = "8e73b0f7da0e6452c810f32b809079e562f8ead2522c6b7b";
const char kKey256[] = "603deb1015ca71be2b73aef0857d77811f352c073b6108d72d9810a30914dff4";
const char kIv[] = "000102030405060708090a0b0c0d0e0f";
// 29 bytes, which is three Blowfish blocks and five bytes more, so the stream modes must deal with
// a partial last block.
const char kBlowfishPlain[] = "37363534333231204e6f77206973207468652074696d6520666f722000";
// The last byte is ff, so the step to the second block already carries: ...fdfeff becomes
// ...fdff00.
const char kCounter[] = "f0f1f2f3f4f5f6f7f8f9fafbfcfdfeff";

struct Vector {
    // The numbers are passed to the cipher factory and the settings as they are. The OpenSSL test
    // in CryptTest.cpp shows which is which: mode 0 is CBC, 1 ECB, 2 CFB, 3 CTR and 5 OFB.
    int algorithm, mode, keyBits;
    // All four are lowercase hex, because they are compared as text with what toHex returns. The
    // iv is empty where the cipher or mode takes none.
    const char *key, *iv, *plain, *cipher;
};

// No row needs padding: the block modes get whole blocks, and the stream modes and stream ciphers
// take any length. Where a stream cipher encrypts zeros, the expected output is the key stream
// itself, since XOR with zero changes nothing.
const Vector kVectors[] = {
    // NIST SP 800-38A
    {2, 1, 128, kKey128, "", kPlain,
     "3ad77bb40d7a3660a89ecaf32466ef97f5d3d58503b9699de785895a96fdbaaf43b1cd7f598ece23881b00e3ed0306887b0c785e27e8ad3f8"
     "223207104725dd4"},
    {2, 0, 128, kKey128, kIv, kPlain,
     "7649abac8119b246cee98e9b12e9197d5086cb9b507219ee95db113a917678b273bed6b8e3c1743b7116e69e222295163ff1caa1681fac091"
     "20eca307586e1a7"},
    {2, 2, 128, kKey128, kIv, kPlain,
     "3b3fd92eb72dad20333449f8e83cfb4ac8a64537a0b3a93fcde3cdad9f1ce58b26751f67a3cbb140b1808cf187a4f4dfc04b05357c5d1c0ee"
     "ac4c66f9ff7f2e6"},
    {2, 5, 128, kKey128, kIv, kPlain,
     "3b3fd92eb72dad20333449f8e83cfb4a7789508d16918f03f53c52dac54ed8259740051e9c5fecf64344f7a82260edcc304c6528f659c7786"
     "6a510d9c1d6ae5e"},
    {2, 3, 128, kKey128, kCounter, kPlain,
     "874d6191b620e3261bef6864990db6ce9806f66b7970fdff8617187bb9fffdff5ae4df3edbd5d35e5b4f09020db03eab1e031dda2fbe03d17"
     "92170a0f3009cee"},
    {2, 0, 192, kKey192, kIv, kPlain,
     "4f021db243bc633d7178183a9fa071e8b4d9ada9ad7dedf4e5e738763f69145a571b242012fb7ae07fa9baac3df102e008b0e27988598881d"
     "920a9e64f5615cd"},
    {2, 3, 192, kKey192, kCounter, kPlain,
     "1abc932417521ca24f2b0459fe7e6e0b090339ec0aa6faefd5ccc2c6f4ce8e941e36b26bd1ebc670d1bd1d665620abf74f78a7f6d29809585"
     "a97daec58c6b050"},
    {2, 0, 256, kKey256, kIv, kPlain,
     "f58c4c04d6e5f1ba779eabfb5f7bfbd69cfc4e967edb808d679f777bc6702c7d39f23369a9d9bacfa530e26304231461b2eb05e2c39be9fcd"
     "a6c19078c6a9d1b"},
    {2, 2, 256, kKey256, kIv, kPlain,
     "dc7e84bfda79164b7ecd8486985d386039ffed143b28b1c832113c6331e5407bdf10132415e54b92a13ed0a8267ae2f975a385741ab9cef82"
     "031623d55b1e471"},
    {2, 3, 256, kKey256, kCounter, kPlain,
     "601ec313775789a5b7a7f504bbf3d228f443e3ca4d62b59aca84e990cacaf5c52b0930daa23de94ce87017ba2d84988ddfc9c58db67aada61"
     "3c2dd08457941a6"},
    // FIPS 81, and NIST SP 800-67
    {7, 0, 56, "0123456789abcdef", "1234567890abcdef", "4e6f77206973207468652074696d6520666f7220616c6c20",
     "e5c7cdde872bf27c43e934008c389c0f683788499a7c05f6"},
    {7, 2, 56, "0123456789abcdef", "1234567890abcdef", "4e6f77206973207468652074696d6520666f7220616c6c20",
     "f3096249c7f46e51a69e839b1a92f78403467133898ea622"},
    {777, 1, 168, "0123456789abcdef23456789abcdef01456789abcdef0123", "",
     "54686520717566636b2062726f776e20666f78206a756d70", "a826fd8ce53b855fcce21c8112256fe668d5c05dd9b6b900"},
    // RFC 2268
    {8, 1, 56, "88bca90e90875a", "", "0000000000000000", "6ccf4308974c267f"},
    {8, 1, 128, "88bca90e90875a7f0f79c384627bafb2", "", "0000000000000000", "1a807d272bbe5db1"},
    // RFC 6229
    {9, 0, 40, "0102030405", "", "00000000000000000000000000000000", "b2396305f03dc027ccc3524a0a1118a8"},
    {9, 0, 128, "0102030405060708090a0b0c0d0e0f10", "", "00000000000000000000000000000000",
     "9ac7cc9a609d1ef7b2932899cde41b97"},
    // The last of the 49 steps in the submission's tables
    {4, 1, 128, "bca724a54533c6987e14aa827952f921", "", "6b459286f3ffd28d49f15b1581b08e42",
     "5d9d4eeffa9151575524f115815a12e0"},
    {4, 1, 192, "fb66522c332fcc4c042abe32fa9e902fdea4f3da75ec7a8e", "", "f0ab73301125fa21ef70be5385fb76b6",
     "e75449212beef9f4a390bd860a640941"},
    {4, 1, 256, "248a7f3528b168acfdd1386e3f51e30c2e2158bc3e5fc714c1eeeca0ea696d48", "",
     "431058f4dbc7f734da4f02f04cc4f459", "37fe26ff1cf66175f5ddf4c33b97a205"},
    // The authors' tables
    {6, 1, 64, "0123456789abcdef", "", "1111111111111111", "61f9c3802281b096"},
    {6, 2, 128, "0123456789abcdeff0e1d2c3b4a59687", "fedcba9876543210", kBlowfishPlain,
     "e73214a2822139caf26ecf6d2eb9e76e3da3de04d1517200519d57a6c3"},
    {6, 5, 128, "0123456789abcdeff0e1d2c3b4a59687", "fedcba9876543210", kBlowfishPlain,
     "e73214a2822139ca62b343cc5b65587310dd908d0c241b2263c2cf80da"},
    // RFC 8439, and a key of half the length
    {12, 0, 256, "0000000000000000000000000000000000000000000000000000000000000000", "000000000000000000000000",
     "00000000000000000000000000000000", "76b8e0ada0f13d90405d6ae55386bd28"},
    {12, 0, 128, "00000000000000000000000000000000", "000000000000000000000000", "00000000000000000000000000000000",
     "89670952608364fd00b2f90936f031c8"},
};

// The parameter tells whether the portable code is forced, so each test of this fixture runs once
// with it and once with what the processor offers.
class Ciphers : public testing::TestWithParam<bool> {
  protected:
    void SetUp() override { CpuFeatures::forcePortable(GetParam()); }
    // The switch is static and outlives the fixture, so it is set back for the tests that follow.
    void TearDown() override { CpuFeatures::forcePortable(false); }
    LogNull log;
};
INSTANTIATE_TEST_SUITE_P(, Ciphers, testing::Bool(),
                         [](const auto& info) { return info.param ? "Portable" : "Processor"; });

TEST_P(Ciphers, GiveThePublishedValues) {
    for (const Vector& v : kVectors) {
        // The loop goes on after a failed expectation, so each message has to name its row.
        SCOPED_TRACE(testing::Message() << "algorithm " << v.algorithm << ", mode " << v.mode << ", " << v.keyBits);
        std::unique_ptr<_zvCrypt> crypt(_zvCrypt::createNewCrypt(v.algorithm));
        // Ends the test if the factory gives nothing, since crypt is dereferenced below.
        ASSERT_TRUE(crypt);
        _zvSymSettings settings;
        settings.m_cipherMode = v.mode;
        // Adds nothing to whole blocks, so the ciphertext is as long as the published one.
        // Decrypting does not strip zeros either: the RC2 rows, whose plaintext is all zeros, must
        // come back whole.
        settings.m_paddingScheme = _zvSymSettings::kZeros;
        settings.m_keyLength = v.keyBits;
        settings.m_secretKey.appendEncoded(v.key, "hex");
        // The two RC2 rows are published for 64 effective bits, although their keys have 56 and
        // 128. The setting is made for all rows, which spares a special case.
        settings.m_rc2EffectiveKeyLength = 64;
        DataBuffer iv, plain, encrypted, decrypted;
        iv.appendEncoded(v.iv, "hex");
        // An empty IV is set as well, for the rows that have none.
        settings.setIV(iv);
        plain.appendEncoded(v.plain, "hex");
        EXPECT_TRUE(crypt->encryptAll(settings, plain, encrypted, log));
        EXPECT_EQ(v.cipher, toHex(encrypted));
        // Decrypting uses the same crypt and settings straight after encrypting, so it must start
        // again from the key and the IV and not from where the encryption ended.
        EXPECT_TRUE(crypt->decryptAll(settings, encrypted, decrypted, log));
        EXPECT_EQ(v.plain, toHex(decrypted));
    }
}

}  // namespace
