// What a card sends is as little to be trusted as a file.
#include <gtest/gtest.h>

#include <random>

#include "codec/deflate/ZelvaneDeflate.h"
#include "core/log/LogNull.h"
#include "publickey/_zvPublicKey.h"
#include "windows/formats/CardKeyBlobs.h"

namespace {

DataBuffer noise(unsigned int size) {
    std::mt19937 random(size);
    DataBuffer bytes;
    while (bytes.getSize() < size) bytes.appendChar(static_cast<unsigned char>(random() % 16 + 0x30));
    return bytes;
}

TEST(CardCertFile, IsWholeAndBounded) {
    LogNull log;
    DataBuffer file, back;
    const DataBuffer largest = noise(0xFFFF);
    ASSERT_TRUE(CardCertFile::pack(largest, file, log));
    EXPECT_TRUE(CardCertFile::unpack(file, back, log));
    EXPECT_TRUE(back.equals(largest));
    file.appendCharN(0xFF, 200);  // files are often larger than their content
    EXPECT_TRUE(CardCertFile::unpack(file, back, log));
    EXPECT_TRUE(back.equals(largest));
    file.shorten(300);
    EXPECT_FALSE(CardCertFile::unpack(file, back, log));

    EXPECT_TRUE(CardCertFile::unpack(noise(128), back, log));
    EXPECT_TRUE(back.equals(noise(128)));
    EXPECT_FALSE(CardCertFile::unpack(noise(127), back, log));
    EXPECT_FALSE(CardCertFile::pack(noise(0x10000), file, log));
    file.clear();
    file.appendUint32_le(1);
    ZelvaneDeflate::deflateDb(true, noise(0x10000), file, 6, nullptr, log);
    EXPECT_FALSE(CardCertFile::unpack(file, back, log));
}

TEST(CardKeyBlobs, LengthsAreChecked) {
    LogNull log;
    _zvPublicKey key;
    DataBuffer blob;
    for (unsigned int word : {0x0206, 0x2400, 0x31415352, 1024, 65537}) blob.appendUint32_le(word);
    blob.appendCharN(0xC3, 128);
    EXPECT_TRUE(decodeMsPublicKeyBlob(blob, key, log));
    EXPECT_EQ(key.getBitLength(), 1024);
    for (blob.shorten(1); !blob.empty(); blob.shorten(1)) EXPECT_FALSE(decodeMsPublicKeyBlob(blob, key, log));
    for (blob.append("ECS1", 4); blob.getSize() < 80; blob.appendChar(1))
        EXPECT_FALSE(decodeMsPublicKeyBlob(blob, key, log));
}

TEST(CardKeyBlobs, AnotherCurveOfTheSameSizeIsRefused) {
    LogNull log;
    _zvPublicKey key;
    DataBuffer blob;
    ASSERT_TRUE(key.loadEccPrivateRaw("secp256r1", noise(32), log));
    EXPECT_TRUE(encodeToMsPrivateKeyBlob(key, KeyUse::kSignature, blob, log));
    EXPECT_EQ(blob.getSize(), 8 + 3 * 32);
    ASSERT_TRUE(key.loadEccPrivateRaw("secp256k1", noise(32), log));
    EXPECT_FALSE(encodeToMsPrivateKeyBlob(key, KeyUse::kSignature, blob, log));
}

}  // namespace
