/*
 * Checks X25519 key agreement and Ed25519 signatures against published vectors, against the
 * openssl tool and against inputs that must be refused. Every test runs twice, once with the
 * processor's special instructions allowed and once with portable code forced, and both runs must
 * give the same results. Keys, secrets and signatures are raw octets, 32 or 64 long, with numbers
 * stored low octet first.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

#include "core/log/LogNull.h"
#include "core/platform/CpuFeatures.h"
#include "publickey/curve25519/_zvCurve25519b.h"
#include "publickey/curve25519/_zvSignEd25519.h"
#include "support/Command.h"
#include "support/Hex.h"
#include "support/TempDir.h"

namespace {

typedef std::vector<unsigned char> Bytes;

// Takes two digits at a time; an odd last digit is dropped, and an empty string gives an empty
// vector, as the first signature case needs.
Bytes bytes(const std::string& hex) {
    Bytes b;
    for (size_t i = 0; i + 1 < hex.size(); i += 2) b.push_back((unsigned char)std::stoi(hex.substr(i, 2), nullptr, 16));
    return b;
}

// With the processor's help and without it.
class Curve25519 : public testing::TestWithParam<bool> {
  protected:
    void SetUp() override { CpuFeatures::forcePortable(GetParam()); }
    // The switch is global to the process, so it is set back here lest later tests run with
    // portable code unasked.
    void TearDown() override { CpuFeatures::forcePortable(false); }
    LogNull log;
};
INSTANTIATE_TEST_SUITE_P(Processor, Curve25519, testing::Values(false, true));

// RFC 7748, section 5.2: each result becomes the next scalar, and each scalar the next point.
TEST_P(Curve25519, SharedSecrets) {
    Bytes scalar(32), u(32), out(32);
    scalar[0] = u[0] = 9;
    for (int i = 1; i <= 1000; i++) {
        // The first scalar is a plain 9, not a clamped key. The published results come out only
        // because genSharedSecret adjusts the scalar's bits itself.
        ASSERT_TRUE(_zvCurve25519b::genSharedSecret(scalar.data(), u.data(), out.data(), log));
        if (i == 1) {
            EXPECT_EQ(out, bytes("422c8e7a6227d7bca1350b3e2bb7279f7897b87bb6854b783c60e80311ae3079"));
        }
        // The order matters: u must take the old scalar before the result overwrites it.
        u = scalar;
        scalar = out;
    }
    EXPECT_EQ(out, bytes("684cf59ba83309552800ef566f2f4d3c1c3887c49360e3875f2eb94d99532c51"));
}

TEST_P(Curve25519, KeyPairs) {
    Bytes random(32), publicKey(32), privateKey(32), expected(32), nine(32);
    nine[0] = 9;
    for (int i = 0; i < 64; i++) {
        // The first round uses all zeros and the second all FF, the extremes for clamping. Later
        // rounds derive their octets from the round before, so a failure can be repeated.
        for (int j = 0; j < 32; j++) random[j] = i < 2 ? (unsigned char)-i : (unsigned char)(random[j] * 5 + i + j);
        ASSERT_TRUE(_zvCurve25519b::genKeyAgreePair(random.data(), publicKey.data(), privateKey.data()));
        // A public key is the shared secret with the base point 9. The unadjusted random octets go
        // in here, so this also shows that both calls clamp alike.
        ASSERT_TRUE(_zvCurve25519b::genSharedSecret(random.data(), nine.data(), expected.data(), log));
        ASSERT_EQ(publicKey, expected);
        // The low three bits are clear, bit 255 is clear and bit 254 is set. All FF thus ends in
        // 7F, and 7F >> 6 is 1; all zeros ends in 40, which gives 1 too.
        EXPECT_EQ(privateKey[0] & 7, 0);
        EXPECT_EQ(privateKey[31] >> 6, 1);
    }
}

// Points whose order divides 8, in all their spellings: no secret comes of them.
TEST_P(Curve25519, PeersOfSmallOrder) {
    // With p = 2^255 - 19, these are 0, 1, two points of order 8, p - 1, p and p + 1. The last
    // also has its top bit set, which is ignored, so it means 1 again. A clamped scalar is a
    // multiple of 8 and takes each of them to the neutral point.
    for (const char* peer : {"0000000000000000000000000000000000000000000000000000000000000000",
                             "0100000000000000000000000000000000000000000000000000000000000000",
                             "e0eb7a7c3b41b8ae1656e3faf19fc46ada098deb9c32b1fd866205165f49b800",
                             "5f9c95bca3508c24b1d0b1559c83ef5b04445cc4581c8e86d8224eddd09f1157",
                             "ecffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff7f",
                             "edffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff7f",
                             "eeffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffff"}) {
        Bytes privateKey(32, 0x5A), out(32, 1);
        EXPECT_FALSE(_zvCurve25519b::genSharedSecret(privateKey.data(), bytes(peer).data(), out.data(), log)) << peer;
    }
}

// RFC 8032, section 7.1.
TEST_P(Curve25519, Signatures) {
    static const struct {
        const char *seed, *publicKey, *message, *signature;
    } cases[] = {
        {"9d61b19deffd5a60ba844af492ec2cc44449c5697b326919703bac031cae7f60",
         "d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a", "",
         "e5564300c360ac729086e2cc806e828a84877f1eb8e5d974d873e065224901555fb8821590a33bacc61e39701cf9b46bd25bf5f0595bb"
         "e24"
         "655141438e7a100b"},
        {"4ccd089b28ff96da9db6c346ec114e0f5b8a319f35aba624da8cf6ed4fb8a6fb",
         "3d4017c3e843895a92b70aa74d1b7ebc9c982ccf2ec4968cc0cd55f12af4660c", "72",
         "92a009a9f0d4cab8720e820b5f642540a2b27b5416503f8fb3762223ebdb69da085ac1e43e15996e458f3613d0f11d8c387b2eaeb4302"
         "aee"
         "b00d291612bb0c00"},
        {"c5aa8df43f9f837bedb7442f31dcb7b166d38535076f094b85ce3a2e0b4458f7",
         "fc51cd8e6218a1a38da47ed00230f0580816ed13ba3303ac5deb911548908025", "af82",
         "6291d657deec24024827e69c3abe01a30ce548a284743a445e3680d7db5ac3ac18ff9b538d16f290ae67f760984dc6594a7c15e9716ed"
         "28d"
         "c027beceea1ec40a"},
    };
    for (const auto& c : cases) {
        Bytes seed = bytes(c.seed), msg = bytes(c.message), publicKey(32), copy(32), sig(64);
        unsigned int n = (unsigned int)msg.size();
        ASSERT_TRUE(_zvCurve25519b::genKeyAgreePair2(seed.data(), publicKey.data(), copy.data()));
        EXPECT_EQ(publicKey, bytes(c.publicKey));
        // Unlike the key agreement pair, the signing pair returns the seed unchanged: clamping it
        // here would give other signatures.
        EXPECT_EQ(copy, seed);
        // The public key that comes along has no say.
        ASSERT_TRUE(_zvSignEd25519::ed25519_sign_2(sig.data(), msg.data(), n, seed.data(), Bytes(32, 7).data()));
        EXPECT_EQ(sig, bytes(c.signature));
        EXPECT_TRUE(_zvSignEd25519::ed25519_verify_signature(sig.data(), msg.data(), n, publicKey.data()));

        // Steps of 37 flip 14 of the 512 bits, seven in R (the first 32 octets) and seven in s, at
        // varying places within the octet. Bit 259, for example, is bit 3 of octet 32.
        for (size_t bit = 0; bit < 512; bit += 37) {
            Bytes changed = sig;
            changed[bit / 8] ^= (unsigned char)(1 << bit % 8);
            EXPECT_FALSE(_zvSignEd25519::ed25519_verify_signature(changed.data(), msg.data(), n, publicKey.data()))
                << bit;
        }
        // The signature covers the length too: even one zero octet more makes another message.
        msg.push_back(0);
        EXPECT_FALSE(_zvSignEd25519::ed25519_verify_signature(sig.data(), msg.data(), n + 1, publicKey.data()));
    }
}

TEST_P(Curve25519, PeerAgrees) {
    const TempDir dir;
    // Puts a fixed DER header before the raw key so that openssl can read it. In the first one
    // below, 2e is 46: the 14 header octets after it plus the 32 of the key.
    auto write = [&](const char* name, const char* head, const Bytes& key) {
        dir.write(name, fromHex(head) + std::string(key.begin(), key.end()));
    };
    const Bytes seed(32, 0x5A), message(100, 'm');
    Bytes own(32), ownPublic(32), peer(32), peerPublic(32), secret(32), sig(64);
    _zvCurve25519b::genKeyAgreePair(seed.data(), ownPublic.data(), own.data());
    _zvCurve25519b::genKeyAgreePair(Bytes(32, 0x77).data(), peerPublic.data(), peer.data());
    write("own", "302e020100300506032b656e04220420", own);
    write("peer", "302a300506032b656e032100", peerPublic);
    write("signer", "302e020100300506032b657004220420", seed);
    write("message", "", message);
    _zvSignEd25519::ed25519_sign_2(sig.data(), message.data(), 100, seed.data(), nullptr);
    write("ours", "", sig);
    std::string output;
    // Ed25519 signatures have no random part, so the two files must agree octet for octet and cmp
    // can judge them. The output is collected to explain a failure.
    EXPECT_EQ(runCommand("cd " + dir.dir() +
                             " && (openssl pkeyutl -derive -keyform DER -inkey own -peerform DER -peerkey peer "
                             "-out secret && openssl pkeyutl -sign -rawin -keyform DER -inkey signer -in message "
                             "-out theirs && cmp ours theirs) 2>&1",
                         &output),
              0)
        << output;
    ASSERT_TRUE(_zvCurve25519b::genSharedSecret(own.data(), peerPublic.data(), secret.data(), log));
    EXPECT_EQ(std::string(secret.begin(), secret.end()), TempDir::read(dir.path("secret")));
}

TEST_P(Curve25519, RefusesSecondSpellings) {
    Bytes seed(32, 3), publicKey(32), sig(64);
    _zvSignEd25519::publicKey(seed.data(), publicKey.data());
    _zvSignEd25519::ed25519_sign_2(sig.data(), nullptr, 0, seed.data(), publicKey.data());
    ASSERT_TRUE(_zvSignEd25519::ed25519_sign_open(sig.data(), nullptr, 0, publicKey.data()));
    // s plus the group's order
    const Bytes order = bytes("edd3f55c1a631258d69cf7a2def9de1400000000000000000000000000000010");
    int carry = 0;
    // Adds two numbers of 32 octets from the low end: F0 + ED = 1DD stores DD and carries 1. As s
    // is below the order, the sum still fits. The signature equation holds for it as well, so only
    // a range check on s can refuse it.
    for (int i = 0; i < 32; i++, carry >>= 8) sig[32 + i] = (unsigned char)(carry += sig[32 + i] + order[i]);
    EXPECT_FALSE(_zvSignEd25519::ed25519_sign_open(sig.data(), nullptr, 0, publicKey.data()));

    // The neutral point as a key makes R = s·B valid for every message; written with y + p, or with the sign of x = 0,
    // it is no key at all.
    Bytes neutral(32), forged(64);
    neutral[0] = 1;
    forged[0] = 1;  // R neutral, s = 0
    // The plain spelling is accepted with this signature, so the refusals below can only come from
    // how the key is written.
    EXPECT_TRUE(_zvSignEd25519::ed25519_sign_open(forged.data(), nullptr, 0, neutral.data()));
    // The encoding is still y = 1, whose x is 0, but now has the sign bit set.
    neutral[31] = 0x80;
    EXPECT_FALSE(_zvSignEd25519::ed25519_sign_open(forged.data(), nullptr, 0, neutral.data()));
    // EE, thirty times FF, then 7F is p + 1, which is 1 again once reduced.
    neutral = Bytes(32, 0xFF);
    neutral[0] = 0xEE;
    neutral[31] = 0x7F;
    EXPECT_FALSE(_zvSignEd25519::ed25519_sign_open(forged.data(), nullptr, 0, neutral.data()));
}

}  // namespace
