/*
 * Checks the digest algorithms against fixed values and against each other's routes to the same
 * result. Most algorithms run through HashState, which is given an algorithm table, takes the
 * message in pieces and writes the digest at the end; the class wrappers, HAVAL and BLAKE2b are
 * driven through their own calls. The choice between processor instructions and portable code is a
 * process-wide switch, so a test that sets it must also set it back. Digests are compared as
 * lowercase hex, which keeps failures readable.
 */
#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/platform/CpuFeatures.h"
#include "core/strings/XString.h"
#include "crypto/hash/_zvBlake2b.h"
#include "crypto/hash/_zvMd2.h"
#include "crypto/hash/_zvMd4.h"
#include "crypto/hash/_zvMd5.h"
#include "crypto/hash/_zvSha1.h"
#include "crypto/hash/_zvSha2.h"
#include "crypto/hash/_zvSha3.h"
#include "crypto/hash/Haval2.h"
#include "crypto/hash/Ripemd128.h"
#include "crypto/hash/Ripemd160.h"
#include "crypto/hash/Ripemd256.h"
#include "crypto/hash/Ripemd320.h"
#include "crypto/hash/ShaBlocks.h"

namespace {

// The length is given by the caller, since raw digests carry none; two hex digits come out for
// each byte.
std::string hex(const void* bytes, size_t n) {
    StringBuffer out;
    _zvMd5::toLowercaseHex(static_cast<const unsigned char*>(bytes), static_cast<int>(n), out);
    return out.getString();
}

// Finishes the state it is given, so a caller must restart that state before hashing another
// message with it. The buffer has room for the longest digest, and the algorithm's own size
// decides how much of it is shown.
std::string finished(HashState& state) {
    unsigned char digest[HashState::kMaxDigest];
    state.finish(digest);
    return hex(digest, state.algorithm().digestSize);
}

// Refers to the algorithm instead of copying it, so the algorithm objects must outlive the table.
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
    // The parameter is true for the portable run. Setting it before the test body matters, because
    // the states are created and used there.
    void SetUp() override { CpuFeatures::forcePortable(GetParam()); }
    // The switch outlives the test, so without this reset later tests would silently run on the
    // portable code alone.
    void TearDown() override { CpuFeatures::forcePortable(false); }
};
// Bool() supplies false and true, which become the suffixes Processor and Portable in the test
// names.
INSTANTIATE_TEST_SUITE_P(, Digests, testing::Bool(),
                         [](const auto& info) { return info.param ? "Portable" : "Processor"; });

TEST_P(Digests, GiveThePublishedValues) {
    const std::string message(1000000, 'a');
    for (const Vector& v : kVectors) {
        // The vectors have no name field, so the digest of the empty message identifies the
        // algorithm in a failure.
        SCOPED_TRACE(v.ofNothing);
        HashState state(v.algorithm);
        EXPECT_EQ(v.ofNothing, finished(state));
        // The state was finished just above; restarting shows that nothing of the first digest
        // leaks into the second.
        state.restart();
        state.add(message.data(), message.size());
        EXPECT_EQ(v.ofMillionA, finished(state));
    }
}

TEST_P(Digests, DoNotDependOnHowTheMessageIsCut) {
    std::string message;
    // Multiplication comes before the shift, and the cast keeps the low eight bits: i = 20 gives
    // 400 >> 3 = 50, and i = 50 gives 312, kept as 56. The bytes vary, so a block that is skipped,
    // repeated or swapped is likely to change the digest.
    for (unsigned int i = 0; i < 700; ++i) message += static_cast<char>(i * i >> 3);
    for (const Vector& v : kVectors) {
        SCOPED_TRACE(v.ofNothing);
        // Every length has its own padding; every cut its own way through the kept block.
        for (size_t length = 0; length <= 300; ++length) {
            HashState whole(v.algorithm), cut(v.algorithm);
            whole.add(message.data(), length);
            // Adding single bytes makes the state collect each block itself, whereas the whole
            // message can be taken in long runs.
            for (size_t i = 0; i < length; ++i) cut.add(message.data() + i, 1);
            ASSERT_EQ(finished(whole), finished(cut)) << length;
        }
        HashState whole(v.algorithm);
        whole.add(message.data(), message.size());
        const std::string expected = finished(whole);
        // 700 is a multiple of 7, so the cuts run from 0 to 700 inclusive and both ends have an
        // empty piece.
        for (size_t at = 0; at <= message.size(); at += 7) {
            HashState cut(v.algorithm);
            cut.add(message.data(), at);
            // Copying in mid-message must carry over the chaining values, the length so far and
            // the partly filled block. With a cut at 7, for example, the fork has to remember
            // seven bytes that no block has consumed yet.
            HashState fork(cut);
            fork.add(message.data() + at, message.size() - at);
            ASSERT_EQ(expected, finished(fork)) << at;
        }
    }
}

// A wrapper that passed on the wrong algorithm could still return a plausible digest, so each one
// is compared with digestOf for the algorithm named beside it.
TEST(DigestClasses, GiveTheAlgorithmOfTheirName) {
    const struct {
        const HashAlgorithm& algorithm;
        std::function<void(const unsigned char*, unsigned int, unsigned char*)> digest;
    } cases[] = {
        {kMd2, _zvMd2::md2_bytes},
        {kRipemd128, Ripemd128::ripemd128_bytes},
        {kRipemd160, Ripemd160::ripemd160_bytes},
        {kRipemd256, Ripemd256::ripemd256_bytes},
        {kRipemd320, Ripemd320::ripemd320_bytes},
        {kSha3_224, _zvSha3::calcSha3_224_bytes},
        {kSha3_256, _zvSha3::calcSha3_256_bytes},
        {kSha3_384, _zvSha3::calcSha3_384_bytes},
        {kSha3_512, _zvSha3::calcSha3_512_bytes},
    };
    for (const auto& c : cases) {
        // Both buffers have the maximum size, because the wrappers are given no length and write
        // as many bytes as their algorithm has.
        unsigned char expected[HashState::kMaxDigest], digest[HashState::kMaxDigest];
        digestOf(c.algorithm, "abc", 3, expected);
        c.digest(reinterpret_cast<const unsigned char*>("abc"), 3, digest);
        EXPECT_EQ(hex(expected, c.algorithm.digestSize), hex(digest, c.algorithm.digestSize));
    }
}

#if defined(__x86_64__)
// Processors that have the newer instructions never choose this variant.
TEST(Sha512, HasTheSameRoundsInItsOlderVariant) {
    const CpuFeatures& cpu = CpuFeatures::get();
    // The variant is called directly below, without the usual choice by processor, so running it
    // where these instructions are lacking would crash the test program.
    if (!cpu.avx2 || !cpu.bmi2) GTEST_SKIP() << "no AVX2 here";
    unsigned char blocks[5 * 128];
    for (unsigned int i = 0; i < sizeof blocks; ++i) blocks[i] = static_cast<unsigned char>(i * i >> 3);
    // Counts from 1 to 5 cover odd and even numbers of blocks, which matters to code that may
    // prepare more than one block at a time.
    for (size_t count = 1; count <= 5; ++count) {
        // The starting words are arbitrary; they just have to be equal on both sides, since both
        // functions update them in place.
        uint64_t variant[8] = {1, 2, 3, 4, 5, 6, 7, 8}, usual[8] = {1, 2, 3, 4, 5, 6, 7, 8};
        sha512BlocksAvx2(variant, blocks, count);
        // Forced so that the comparison runs against the portable rounds, and undone right after
        // the call so that the next pass and later tests choose normally again.
        CpuFeatures::forcePortable(true);
        sha512Blocks(usual, blocks, count);
        CpuFeatures::forcePortable(false);
        EXPECT_EQ(hex(usual, sizeof usual), hex(variant, sizeof variant)) << count;
    }
}
#endif

TEST(Haval, GivesThePublishedValues) {
    const struct {
        int rounds, bits;
        const char *ofAbc, *ofDigits;
    } cases[] = {
        {3, 128, "9e40ed883fb63e985d299b40cda2b8f2", "ab51ceae94b5bf5d20ab767384799775"},
        {3, 160, "b21e876c4d391e2a897661149d83576b5530a089", "1177f50addd19744965c1f5cbffd3c52b0d313c3"},
        {3, 192, "a7b14c9ef3092319b0e75e3b20b957d180bf20745629e8de",
         "69bc03f02a273a8dd089d18fe697391d5a36ae6e7513502d"},
        {3, 224, "5bc955220ba2346a948d2848eca37bdd5eca6ecca7b594bd32923fab",
         "5c78d92783ded58df0d2eeb90e8af9d95c509452e14e5272ea815ea4"},
        {3, 256, "8699f1e3384d05b2a84b032693e2b6f46df85a13a50d93808d6874bb8fb9e86c",
         "410070730eba96ed47eb6d6ce6d7f3d17ab2271e5b78e9d535c2643de070523c"},
        {4, 128, "6f2132867c9648419adcd5013e532fa2", "69e10ddec0d9149f60fbc2e09949d5d5"},
        {4, 160, "77aca22f5b12cc09010afc9c0797308638b1cb9b", "4a32fb6cc1ae0d702a425624b16446b1d03ddcea"},
        {4, 192, "7e29881ed05c915903dd5e24a8e81cde5d910142ae66207c",
         "00ad994d7427256a2547f03a526af3c2af51eb483d6c7ffa"},
        {4, 224, "124c43d2ba4884599d013e8c872bfea4c88b0b6bf6303974cbe04e68",
         "5884248d00dc08d2c79eddd700bf574ffefb1be6579a13d04f9beb79"},
        {4, 256, "8f409f1bb6b30c5016fdce55f652642261575bedca0b9533f32f5455459142b5",
         "1063178521019d28b8924a6685de13ec910707534d5119498d7034114c2000d3"},
        {5, 128, "d054232fe874d9c6c6dc8e6a853519ea", "0f2a292db846868a7d67c7d74eb211d6"},
        {5, 160, "ae646b04845e3351f00c5161d138940e1fa0c11c", "414f8c5a5564ed92b17eda3606b5e8d1ac1d810b"},
        {5, 192, "d12091104555b00119a8d07808a3380bf9e60018915b9025",
         "29cee32fcf54463828baae53cbf61c14cecad0d40adc12b9"},
        {5, 224, "8081027a500147c512e5f1055986674d746d92af4841abeb89da64ad",
         "176bb584b360676dac10324a2aa918148c9b91a4affaec98bd9b84e5"},
        {5, 256, "976cd6254c337969e5913b158392a2921af16fca51f5601d486e0a9de01156e7",
         "8ed4af88bab77e0ae3a006a0ba48b9ecf7abd6c8d43a7bf3a6d348cf6e42ca8d"},
    };
    std::string digits;
    // Gives 250 bytes, the ten digits repeated 25 times.
    for (int i = 0; i < 250; ++i) digits += static_cast<char>('0' + i % 10);
    for (const auto& c : cases) {
        Haval2 haval(c.rounds, c.bits);
        // 32 bytes hold the longest HAVAL digest, 256 bits.
        unsigned char out[32];
        haval.process(reinterpret_cast<const unsigned char*>("abc"), 3);
        haval.finalize(out);
        EXPECT_EQ(c.ofAbc, hex(out, haval.digestSize()));
        // An odd bit count is expected to round down to a multiple of 32: 128 + 31 = 159 must
        // still select 128 bits, and 256 + 31 = 287 must select 256.
        digestOf(Haval2::algorithm(c.rounds, c.bits + 31), digits.data(), digits.size(), out);
        EXPECT_EQ(c.ofDigits, hex(out, haval.digestSize()));
    }
}

// Hashes 7 digest sizes, 4 key sizes and 9 message lengths, 252 combinations, and feeds the
// digests into one outer hash. A single expected value thus covers them, but it depends on the
// order of the loops and of the sizes in them.
TEST(Blake2b, MatchesTheReferenceOverAllKindsOfInput) {
    unsigned char message[1000], key[64], digest[64], total[64];
    for (unsigned int i = 0; i < sizeof message; ++i) message[i] = static_cast<unsigned char>(i * i >> 3);
    for (unsigned int i = 0; i < sizeof key; ++i) key[i] = static_cast<unsigned char>(i);
    _zvBlake2b all, one;
    ASSERT_TRUE(all.initialize(64, nullptr, 0));
    for (unsigned int size : {1, 16, 20, 28, 32, 48, 64}) {
        for (unsigned int keySize : {0, 1, 32, 64}) {
            // The lengths lie just below, on and just above multiples of the 128-byte block, where
            // a final block is easily compressed too early or too late.
            for (unsigned int length : {0, 1, 127, 128, 129, 255, 256, 257, 1000}) {
                ASSERT_TRUE(_zvBlake2b::blake2_bytes(message, length, key, keySize, size, digest));
                all.update(digest, size);
                // The same in pieces, on an object that has been used.
                ASSERT_TRUE(one.initialize(size, key, keySize));
                // A length of 129 arrives as 50, 50 and 29 bytes. A length of 0 makes no update
                // call, so final must cope with a message that was never added to.
                for (unsigned int at = 0; at < length; at += 50) {
                    one.update(message + at, length - at < 50 ? length - at : 50);
                }
                // Serves as scratch space here; the outer digest overwrites it after the loops.
                one.final(total);
                ASSERT_EQ(hex(digest, size), hex(total, size));
            }
        }
    }
    all.final(total);
    // The digest of the reference implementation's digests.
    EXPECT_EQ(
        "eedece26191530bf11e83f925d9fbf64b37f552bb51b1478d153c285bc7d0c2d9a81ee779b867a7e1510ad2352848f0cb15047f32499cf"
        "02"
        "100d5f418c7b9079",
        hex(total, 64));

    DataBuffer out;
    EXPECT_FALSE(_zvBlake2b::blake2_db(message, 3, key, 0, 65, out));
    EXPECT_FALSE(_zvBlake2b::blake2_db(message, 3, key, 0, 0, out));
    // The message stands in as the key because the key array has just 64 bytes, and a 65-byte key
    // must be refused without reading past an array. Digest sizes of 65 and 0 are refused above,
    // and a refusal leaves the output empty.
    EXPECT_FALSE(_zvBlake2b::blake2_db(message, 3, message, 65, 64, out));
    EXPECT_TRUE(out.empty());
}

TEST(Sha2, StartsAnewAfterADigest) {
    _zvSha2* sha = _zvSha2::createSha384();
    unsigned char first[48], second[48];
    sha->AddData("abc", 3);
    // Taken after the data was added, so the copy must yield the digest of "abc" by itself, even
    // though the original is finished and reused before the copy is.
    _zvSha2* copy = sha->createCopy();
    sha->FinalDigest(first);
    // There is no explicit restart: FinalDigest must have left the object ready for a new message.
    // Otherwise the second digest would differ from the first.
    sha->AddData("abc", 3);
    sha->FinalDigest(second);
    EXPECT_EQ(hex(first, 48), hex(second, 48));
    copy->FinalDigest(second);
    EXPECT_EQ(hex(first, 48), hex(second, 48));
    // Both the created object and its copy belong to the caller and have to be released
    // separately.
    ZelvaneObject::deleteObject(copy);
    ZelvaneObject::deleteObject(sha);
}

TEST(Sha1, FoldsForOneTimePasswords) {
    // RFC 2289: the seed "alpha1" with "AbCdEfGhIjK" and count 0.
    _zvSha1 sha;
    unsigned char out[8];
    sha.process(reinterpret_cast<const unsigned char*>("alpha1AbCdEfGhIjK"), 17);
    // With true, the 20-byte digest is folded to 8 bytes, so the small buffer suffices.
    sha.finalize(out, true);
    EXPECT_EQ("ad85f658ebe383c9", hex(out, 8));
}

TEST(Md4, HashesPasswordsAsNtlmDoes) {
    XString password;
    password.setFromUtf8("password");
    DataBuffer out;
    // The expected text starts with 78, the code of 'x', which shows that the hash is appended and
    // doesn't replace what the buffer holds.
    out.appendChar('x');
    _zvMd4::hashUtf16_le(password, out);
    EXPECT_EQ("788846f7eaee8fb117ad06bdd830b7586c", hex(out.getData2(), out.getSize()));
}

TEST(TreeHash, CombinesTheDigestsOfMebibytes) {
    constexpr unsigned int kLeaf = 1 << 20;
    // Three equal mebibytes have equal leaf digests, so one computed leaf serves for all three.
    const std::string data(3 * kLeaf, 'z');
    const auto* bytes = reinterpret_cast<const unsigned char*>(data.data());
    unsigned char leaf[32], pair[64], three[64], expected[32], out[32];
    _zvSha2::calcSha256_bytes(bytes, kLeaf, leaf);
    // With a single leaf there is nothing to combine, and the tree hash is the leaf's plain
    // SHA-256.
    EXPECT_TRUE(_zvSha2::glacier_tree_hash_raw(bytes, kLeaf, out));
    EXPECT_EQ(hex(leaf, 32), hex(out, 32));

    memcpy(pair, leaf, 32);
    memcpy(pair + 32, leaf, 32);
    _zvSha2::calcSha256_bytes(pair, 64, three);
    // The third leaf has no partner on the first level and moves up unchanged. The root is then
    // the hash of the pair's digest followed by that leaf.
    memcpy(three + 32, leaf, 32);
    _zvSha2::calcSha256_bytes(three, 64, expected);
    EXPECT_TRUE(_zvSha2::glacier_tree_hash_raw(bytes, 3 * kLeaf, out));
    EXPECT_EQ(hex(expected, 32), hex(out, 32));

    // The input must be a non-empty list of 32-byte digests: 33 bytes are no whole number of them,
    // and 0 bytes are none.
    EXPECT_FALSE(_zvSha2::glacier_tree_hashes_combine(pair, 33, out));
    EXPECT_FALSE(_zvSha2::glacier_tree_hashes_combine(pair, 0, out));
}

}  // namespace
