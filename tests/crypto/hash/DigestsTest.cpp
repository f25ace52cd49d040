#include <gtest/gtest.h>

#include <string>

#include "core/buffers/DataBuffer.h"
#include "core/platform/CpuFeatures.h"
#include "core/strings/XString.h"
#include "crypto/hash/_zvMd4.h"
#include "crypto/hash/_zvMd5.h"
#include "crypto/hash/_zvSha1.h"
#include "crypto/hash/_zvSha2.h"

namespace {

std::string hex(const void* bytes, size_t n) {
    StringBuffer out;
    _zvMd5::toLowercaseHex(static_cast<const unsigned char*>(bytes), static_cast<int>(n), out);
    return out.getString();
}

std::string finished(HashState& state) {
    unsigned char digest[HashState::kMaxDigest];
    state.finish(digest);
    return hex(digest, state.algorithm().digestSize);
}

struct Vector {
    const HashAlgorithm& algorithm;
    const char* ofNothing;
    const char* ofMillionA;
};

const Vector kVectors[] = {
    {kMd2, "8350e5a3e24c153df2275c9f80692773", "8c0a09ff1216ecaf95c8130953c62efd"},
    {kMd4, "31d6cfe0d16ae931b73c59d7e0c089c0", "bbce80cc6bb65e5c6745e30d4eeca9a4"},
    {kMd5, "d41d8cd98f00b204e9800998ecf8427e", "7707d6ae4e027c70eea2a935c2296f21"},
    {kRipemd128, "cdf26213a150dc3ecb610f18f6b38b46", "4a7f5723f954eba1216c9d8f6320431f"},
    {kRipemd160, "9c1185a5c5e9fc54612808977ee8f548b2258d31", "52783243c1697bdbe16d37f97f68f08325dc1528"},
    {kRipemd256, "02ba4c4e5f8ecd1877fc52d64d30e37a2d9774fb1e5d026380ae0168e3c5522d",
     "ac953744e10e31514c150d4d8d7b677342e33399788296e43ae4850ce4f97978"},
    {kRipemd320, "22d65d5661536cdc75c1fdf5c6de7b41b9f27325ebc61e8557177d705a0ec880151c3a32a00899b8",
     "bdee37f4371e20646b8b0d862dda16292ae36f40965e8c8509e63d1dbddecc503e2b63eb9245bb66"},
    {kSha1, "da39a3ee5e6b4b0d3255bfef95601890afd80709", "34aa973cd4c4daa4f61eeb2bdbad27316534016f"},
    {kSha256, "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855",
     "cdc76e5c9914fb9281a1c7e284d73e67f1809a48a497200e046d39ccc7112cd0"},
    {kSha384, "38b060a751ac96384cd9327eb1b1e36a21fdb71114be07434c0cc7bf63f6e1da274edebfe76f65fbd51ad2f14898b95b",
     "9d0e1809716474cb086e834e310a4a1ced149e9c00f248527972cec5704c2a5b07b8b3dc38ecc4ebae97ddd87f3d8985"},
    {kSha512,
     "cf83e1357eefb8bdf1542850d66d8007d620e4050b5715dc83f4a921d36ce9ce47d0d13c5d85f2b0ff8318d2877eec2f63b931bd47417a81a"
     "538327af927da3e",
     "e718483d0ce769644e2e42c7bc15b4638e1f98b13b2044285632a803afa973ebde0ff244877ea60a4cb0432ce577c31beb009c5c2c49aa2e4"
     "eadb217ad8cc09b"},
    {kSha3_224, "6b4e03423667dbb73b6e15454f0eb1abd4597f9a1b078e3f5b5a6bc7",
     "d69335b93325192e516a912e6d19a15cb51c6ed5c15243e7a7fd653c"},
    {kSha3_256, "a7ffc6f8bf1ed76651c14756a061d662f580ff4de43b49fa82d80a4b80f8434a",
     "5c8875ae474a3634ba4fd55ec85bffd661f32aca75c6d699d0cdcb6c115891c1"},
    {kSha3_384, "0c63a75b845e4f7d01107d852e4c2485c51a50aaaa94fc61995e71bbee983a2ac3713831264adb47fb6bd1e058d5f004",
     "eee9e24d78c1855337983451df97c8ad9eedf256c6334f8e948d252d5e0e76847aa0774ddb90a842190d2c558b4b8340"},
    {kSha3_512,
     "a69f73cca23a9ac5c8b567dc185a756e97c982164fe25859e0d1dcc1475c80a615b2123af1f5f94c11e3e9402c3ac558f500199d95b6d3e30"
     "1758586281dcd26",
     "3c3a876da14034ab60627c077bb98f7e120a2a5370212dffb3385a18d4f38859ed311d0a9d5141ce9cc5c66ee689b266a8aa18ace8282a0e0"
     "db596c90b0a7b87"},
};

// Each test runs with the processor's instructions and without.
class Digests : public testing::TestWithParam<bool> {
  protected:
    void SetUp() override { CpuFeatures::forcePortable(GetParam()); }
    void TearDown() override { CpuFeatures::forcePortable(false); }
};
INSTANTIATE_TEST_SUITE_P(, Digests, testing::Bool(),
                         [](const auto& info) { return info.param ? "Portable" : "Processor"; });

TEST_P(Digests, GiveThePublishedValues) {
    const std::string message(1000000, 'a');
    for (const Vector& v : kVectors) {
        SCOPED_TRACE(v.ofNothing);
        HashState state(v.algorithm);
        EXPECT_EQ(v.ofNothing, finished(state));
        state.restart();
        state.add(message.data(), message.size());
        EXPECT_EQ(v.ofMillionA, finished(state));
    }
}

TEST_P(Digests, DoNotDependOnHowTheMessageIsCut) {
    std::string message;
    for (unsigned int i = 0; i < 700; ++i) message += static_cast<char>(i * i >> 3);
    for (const Vector& v : kVectors) {
        SCOPED_TRACE(v.ofNothing);
        // Every length has its own padding; every cut its own way through the kept block.
        for (size_t length = 0; length <= 300; ++length) {
            HashState whole(v.algorithm), cut(v.algorithm);
            whole.add(message.data(), length);
            for (size_t i = 0; i < length; ++i) cut.add(message.data() + i, 1);
            ASSERT_EQ(finished(whole), finished(cut)) << length;
        }
        HashState whole(v.algorithm);
        whole.add(message.data(), message.size());
        const std::string expected = finished(whole);
        for (size_t at = 0; at <= message.size(); at += 7) {
            HashState cut(v.algorithm);
            cut.add(message.data(), at);
            HashState fork(cut);
            fork.add(message.data() + at, message.size() - at);
            ASSERT_EQ(expected, finished(fork)) << at;
        }
    }
}

TEST(Sha2, StartsAnewAfterADigest) {
    _zvSha2* sha = _zvSha2::createSha384();
    unsigned char first[48], second[48];
    sha->AddData("abc", 3);
    _zvSha2* copy = sha->createCopy();
    sha->FinalDigest(first);
    sha->AddData("abc", 3);
    sha->FinalDigest(second);
    EXPECT_EQ(hex(first, 48), hex(second, 48));
    copy->FinalDigest(second);
    EXPECT_EQ(hex(first, 48), hex(second, 48));
    ZelvaneObject::deleteObject(copy);
    ZelvaneObject::deleteObject(sha);
}

TEST(Sha1, FoldsForOneTimePasswords) {
    // RFC 2289: the seed "alpha1" with "AbCdEfGhIjK" and count 0.
    _zvSha1 sha;
    unsigned char out[8];
    sha.process(reinterpret_cast<const unsigned char*>("alpha1AbCdEfGhIjK"), 17);
    sha.finalize(out, true);
    EXPECT_EQ("ad85f658ebe383c9", hex(out, 8));
}

TEST(Md4, HashesPasswordsAsNtlmDoes) {
    XString password;
    password.setFromUtf8("password");
    DataBuffer out;
    out.appendChar('x');
    _zvMd4::hashUtf16_le(password, out);
    EXPECT_EQ("788846f7eaee8fb117ad06bdd830b7586c", hex(out.getData2(), out.getSize()));
}

TEST(TreeHash, CombinesTheDigestsOfMebibytes) {
    constexpr unsigned int kLeaf = 1 << 20;
    const std::string data(3 * kLeaf, 'z');
    const auto* bytes = reinterpret_cast<const unsigned char*>(data.data());
    unsigned char leaf[32], pair[64], three[64], expected[32], out[32];
    _zvSha2::calcSha256_bytes(bytes, kLeaf, leaf);
    EXPECT_TRUE(_zvSha2::glacier_tree_hash_raw(bytes, kLeaf, out));
    EXPECT_EQ(hex(leaf, 32), hex(out, 32));

    memcpy(pair, leaf, 32);
    memcpy(pair + 32, leaf, 32);
    _zvSha2::calcSha256_bytes(pair, 64, three);
    memcpy(three + 32, leaf, 32);
    _zvSha2::calcSha256_bytes(three, 64, expected);
    EXPECT_TRUE(_zvSha2::glacier_tree_hash_raw(bytes, 3 * kLeaf, out));
    EXPECT_EQ(hex(expected, 32), hex(out, 32));

    EXPECT_FALSE(_zvSha2::glacier_tree_hashes_combine(pair, 33, out));
    EXPECT_FALSE(_zvSha2::glacier_tree_hashes_combine(pair, 0, out));
}

}  // namespace
