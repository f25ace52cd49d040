/*
 * Runs known Blowfish keys of 1, 8 and 24 bytes over a single block of 8 bytes, encrypting and
 * decrypting within the same buffer, and compares the results as uppercase hex.
 */
#include <gtest/gtest.h>

#include "core/buffers/DataBuffer.h"
#include "core/strings/StringBuffer.h"
#include "crypto/cipher/Blowfish.h"

namespace {

TEST(Blowfish, EncryptsThePublishedVectors) {
    const struct {
        const char *key, *plain, *cipher;
    } cases[] = {{"0000000000000000", "0000000000000000", "4EF997456198DD78"},
                 {"0123456789ABCDEF", "1111111111111111", "61F9C3802281B096"},
                 {"F0", "FEDCBA9876543210", "F9AD597C49DB005E"},
                 {"F0E1D2C3B4A5968778695A4B3C2D1E0F0011223344556677", "FEDCBA9876543210", "05044B62FA52D080"}};
    for (const auto& c : cases) {
        DataBuffer key, block;
        StringBuffer hex;
        key.appendEncoded(c.key, "hex");
        block.appendEncoded(c.plain, "hex");
        Blowfish cipher;
        ASSERT_TRUE(cipher.setKey(key.getData2(), key.getSize()));
        cipher.encryptBlocks(block.getData2(), block.getData2(), 1);
        block.toHexString(hex);
        EXPECT_STREQ(c.cipher, hex.getString());
        // Works on the ciphertext that the encryption left in block, so it must give the plaintext
        // back.
        cipher.decryptBlocks(block.getData2(), block.getData2(), 1);
        // hex still holds the text of the ciphertext.
        hex.clear();
        block.toHexString(hex);
        EXPECT_STREQ(c.plain, hex.getString());
    }
}

}  // namespace
