#include <gtest/gtest.h>

#include <string>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/strings/XString.h"
#include "crypto/kdf/PassPhrase.h"
#include "crypto/kdf/Pkcs5.h"

namespace {

std::string hex(const DataBuffer& bytes) {
    StringBuffer out;
    bytes.toHexString(out);
    out.toLowerCase();
    return out.getString();
}

TEST(Pkcs5, Pbkdf2GivesThePublishedValues) {
    const struct {
        const char *password, *hash, *salt;
        int iterations, length;
        const char* key;
    } cases[] = {
        {"password", "sha1", "salt", 1, 20, "0c60c80f961f0e71f3a9b524af6012062fe037a6"},
        {"password", "sha1", "salt", 4096, 20, "4b007901b765489abead49d926f721d065a429c1"},
        {"passwordPASSWORDpassword", "sha1", "saltSALTsaltSALTsaltSALTsaltSALTsalt", 4096, 25,
         "3d2eec4fe41c849b80c8d83662c0e44a8b291a964cf2f07038"},
        {"password", "SHA-256", "salt", 4096, 32, "c5e478d59288c841aa530db6845c4c8d962893a001ce4e11a4963873aa98134a"},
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
    DataBuffer salt, key;
    salt.appendEncoded("78578E5A5D63CB06", "hex");
    EXPECT_TRUE(Pkcs5::Pbkdf1("password", "sha1", salt, 1000, 16, key));
    EXPECT_EQ("dc19847e05c64d2faf10ebfb4a3d2a20", hex(key));
    EXPECT_TRUE(Pkcs5::Pbkdf1("password", "sha1", salt, 1000, 32, key));
    EXPECT_EQ(20u, key.getSize());
}

TEST(PassPhrase, JoinsTwoDigests) {
    // MD5 of "secret" and of "c2VjcmV0".
    DataBuffer key;
    key.appendStr("old");
    PassPhrase::str2Key("secret", key);
    EXPECT_EQ("5ebe2294ecd0e0f08eab7690d2a6ee699e9962d184ac052cd8cc4bac9633c848", hex(key));
    XString text;
    text.setFromUtf8("secret");
    DataBuffer same;
    PassPhrase::x2Key(text, "utf-8", same);
    EXPECT_TRUE(same.equals(key));
}

}  // namespace
