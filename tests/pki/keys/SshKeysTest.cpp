#include "core/log/LogNull.h"
#include "pki/keys/KeyTest.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/formats/SshKeyFormats.h"

namespace {

std::string field(const std::string& bytes) { return std::string(3, '\0') + static_cast<char>(bytes.size()) + bytes; }

const std::string kBlob = field("ssh-ed25519") + field(fromHex(kEdPublic));

std::string openSshFile(const std::string& cipher, const std::string& kdf, const std::string& options,
                        const std::string& seed) {
    return std::string("openssh-key-v1", 15) + field(cipher) + field(kdf) + field(options) + fromHex("00000001") +
           field(kBlob) +
           field("samesame" + kBlob + field(fromHex(seed + kEdPublic)) + field("me") + "\1\2\3\4\5\6\7\10\11\12\13");
}

TEST(SshKeys, PrivatePartMustBeThatOfThePublicOne) {
    LogNull log;
    _zvPublicKey key;
    StringBuffer comment;
    ASSERT_TRUE(
        SshKeyFormats::loadOpenSshKeyV1(Bytes(openSshFile("none", "none", "", kEdSeed)), Text(), key, comment, log));
    EXPECT_STREQ(comment.getString(), "me");
    EXPECT_FALSE(
        SshKeyFormats::loadOpenSshKeyV1(Bytes(openSshFile("none", "none", "", kEdPublic)), Text(), key, comment, log));
    EXPECT_TRUE(key.isEmpty());
}

TEST(SshKeys, RefusesEndlessRounds) {
    LogNull log;
    _zvPublicKey key;
    const std::string file = openSshFile("aes256-ctr", "bcrypt", field("salt") + fromHex("7fffffff"), kEdSeed);
    EXPECT_FALSE(key.loadOpenSshKeyV1(Bytes(file), Text("x"), log));
}

TEST(SshKeys, PublicTextsWithTheirComments) {
    LogNull log;
    _zvPublicKey key;
    StringBuffer comment, encoded;
    Bytes(kBlob).encodeDB("base64", encoded);
    const std::string base64 = encoded.getString();
    ASSERT_TRUE(
        SshKeyFormats::loadOpenSshLine(("ssh-ed25519 " + base64 + " me, here\r\nmore").c_str(), key, comment, log));
    EXPECT_STREQ(comment.getString(), "me, here");
    const std::string block =
        "---- BEGIN SSH2 PUBLIC KEY ----\r\nx-a: b\\\r\nAAAA\r\nComment: \"one \\\r\ntwo\"\r\n" + base64 + "\r\n";
    ASSERT_TRUE(SshKeyFormats::loadRfc4716((block + "---- END SSH2 PUBLIC KEY ----").c_str(), key, comment, log));
    EXPECT_STREQ(comment.getString(), "one two");
    EXPECT_FALSE(SshKeyFormats::loadRfc4716(block.c_str(), key, comment, log));
    EXPECT_FALSE(SshKeyFormats::loadPublicBlob(Bytes(kBlob + "x"), key, log));
}

}  // namespace
