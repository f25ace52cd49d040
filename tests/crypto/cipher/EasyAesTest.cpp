/*
 * Compares password-based AES string encryption with fixed Base64 results and checks the holders
 * that keep a string or bytes encrypted. The string tests encrypt and decrypt one buffer in place.
 * The holder tests hand a key buffer along: the first store fills it, and later reads must use
 * that same buffer.
 */
#include <gtest/gtest.h>

#include "core/buffers/zvSecureString.h"
#include "core/log/LogNull.h"
#include "core/strings/XString.h"
#include "crypto/cipher/EasyAes.h"

namespace {

TEST(EasyAes, KeepsTheStoredForm) {
    LogNull log;
    // openssl enc -aes-256-cbc -base64 with an IV of zeros and the key MD5("secret") + MD5("c2VjcmV0").
    const struct {
        int keyBits;
        const char *plain, *stored;
    } cases[] = {{256, "hello", "9x1qea7s8oLufUzCrGN6SQ=="},
                 {300, "0123456789abcdef", "QNSQy8PBHB3FuoQ6Q1SHPAWSqBsJhMsQdGFzAyjSXZQ="},
                 {0, "hello", "2q5F128ykWVinYOfDH8Anw=="},
                 {256, "", ""}};
    for (const auto& c : cases) {
        StringBuffer text(c.plain);
        EXPECT_TRUE(EasyAes::aesEncryptString(c.keyBits, "secret", text, log));
        // The 16-character text is stored as 32 bytes, because padding adds a whole block when the
        // length is already a multiple of 16.
        EXPECT_STREQ(c.stored, text.getString());
        EXPECT_TRUE(EasyAes::aesDecryptString(c.keyBits, "secret", text, log));
        EXPECT_STREQ(c.plain, text.getString());
    }
    StringBuffer text("text");
    // A failure must also empty the buffer, so that a caller who ignores the result doesn't take
    // plain text for the stored form.
    EXPECT_FALSE(EasyAes::aesEncryptString(256, nullptr, text, log));
    EXPECT_EQ(0u, text.getSize());
    text.append("?!");
    EXPECT_FALSE(EasyAes::aesDecryptString(256, "secret", text, log));
    EXPECT_EQ(0u, text.getSize());
}

TEST(SecureHolders, KeepSecretsEncrypted) {
    LogNull log;
    DataBuffer key, otherKey, bytes;
    zvSecureString holder;
    EXPECT_TRUE(holder.setSecString(key, "", log));
    EXPECT_TRUE(holder.isEmpty());
    EXPECT_EQ(32u, key.getSize());
    EXPECT_TRUE(holder.setSecString(key, "a secret", log));
    // Eight characters are padded to one AES block of 16 bytes.
    EXPECT_EQ(16u, holder.encryptedSize());

    StringBuffer text("before");
    XString other;
    EXPECT_TRUE(holder.getSecString(key, text, log));
    EXPECT_STREQ("a secret", text.getString());
    EXPECT_TRUE(holder.getSecStringX(key, other, log));
    EXPECT_STREQ("a secret", other.getUtf8());

    zvSecureData data, copy;
    bytes.appendStr("bytes");
    EXPECT_TRUE(data.setSecData(key, bytes));
    EXPECT_TRUE(key.m_secure && bytes.m_secure);
    copy.setFromSecureData(otherKey, key, data);
    EXPECT_TRUE(copy.getSecData(otherKey, bytes, log));
    EXPECT_TRUE(bytes.equals2("bytes", 5));
    copy.setFromSecureData(otherKey, key, zvSecureData());
    EXPECT_TRUE(copy.isEmpty());
    // The buffer still holds the previous secret here, so reading an empty holder has to clear it.
    EXPECT_TRUE(copy.getSecData(otherKey, bytes, log));
    EXPECT_TRUE(bytes.empty());
}

}  // namespace
