/*
 * Checks key agreement and signatures of the DH, DSA, elliptic-curve and Ed25519 objects from the
 * outside, through their public calls. DSA and ECDSA are tried in both directions with `openssl`:
 * one side signs in a Workshop folder and the other verifies. DH is played between two objects,
 * and Ed25519 is held against fixed results. In between come inputs that must be refused, often
 * followed by a look at what the object still holds. Keys, signatures and output texts pass from
 * one step to the next, so the order of the calls matters.
 */
#include "objects/ClsBinData.h"
#include "pki/algorithms/ClsDh.h"
#include "pki/algorithms/ClsDsa.h"
#include "pki/algorithms/ClsEcc.h"
#include "pki/algorithms/ClsEdDSA.h"
#include "pki/keys/ClsPrivateKey.h"
#include "pki/keys/ClsPrng.h"
#include "pki/keys/ClsPublicKey.h"
#include "pki/keys/KeyTest.h"

namespace {

TEST(Dh, TwoSidesAgree) {
    ClsDh alice, bob;
    Text p, a, b, secret, sameSecret;
    alice.get_P(p);
    EXPECT_EQ(p.str(), "000100");
    EXPECT_FALSE(alice.CreateE(256, a));
    ASSERT_TRUE(alice.GenPG(64, 5));
    alice.get_P(p);
    ASSERT_TRUE(bob.SetPG(p, alice.get_G()));
    // Neither refusal may touch the group set before, so G still reads 5 afterwards.
    EXPECT_FALSE(bob.SetPG(Text("02"), 2));
    EXPECT_FALSE(bob.SetPG(Text("0002zz"), 2));
    EXPECT_EQ(bob.get_G(), 5);
    ASSERT_TRUE(alice.CreateE(40, a));
    // Bob has no exponent of his own before CreateE, and anything to the power of 0 is 1.
    EXPECT_FALSE(bob.FindK(a, secret));  // K would be 1
    ASSERT_TRUE(bob.CreateE(256, b));
    ASSERT_TRUE(alice.FindK(b, secret));
    ASSERT_TRUE(bob.FindK(a, sameSecret));
    EXPECT_EQ(secret.str(), sameSecret.str());
    // A value modulo a 64-bit prime has up to 16 hex digits. More than 8 rules out a trivial
    // secret such as 1, on which both sides would agree as well.
    EXPECT_GT(secret.str().size(), 8u);
    // From here on the numbers of the 64-bit group no longer serve: the same `a` that gave a
    // secret above is refused.
    bob.UseKnownPrime(4);
    EXPECT_FALSE(bob.FindK(a, secret));
    EXPECT_FALSE(bob.CreateE(-1, b));
}

TEST(Dsa, KeysAndSignaturesWithPeer) {
    Workshop shop;
    shop.run("openssl dsaparam -out params 1024");
    // Both sides take the digest ready-made and hash nothing themselves. It has 20 bytes, the
    // length of a SHA-1 digest.
    const std::string hash(20, 'h');
    shop.write("hash", hash);
    ClsDsa dsa, verifier;
    Text pem;
    ASSERT_TRUE(dsa.GenKeyFromParamsPemFile(Text(shop.path("params"))));
    ASSERT_TRUE(dsa.ToEncryptedPem(Text("word"), pem));
    EXPECT_TRUE(has(pem.str(), "DEK-Info: DES-EDE3-CBC,"));
    ASSERT_TRUE(dsa.SaveText(pem, Text(shop.path("key"))));
    // The key is there but no hash yet, so there is nothing to sign.
    EXPECT_FALSE(dsa.SignHash());
    dsa.put_Hash(Bytes(hash));
    Bytes signature;
    ASSERT_TRUE(dsa.SignHash());
    dsa.get_Signature(signature);
    shop.write("signature", signature.str());
    const std::string peer = "openssl pkeyutl -inkey key -passin pass:word -in hash ";
    shop.run(peer + "-verify -sigfile signature");

    // The verifier gets the public half only, which is why its SignHash fails at the end. Its hash
    // comes in as hex, so that this way in is tried as well as put_Hash.
    ASSERT_TRUE(verifier.FromPublicPem(Text(shop.run("openssl pkey -in key -passin pass:word -pubout"))));
    ASSERT_TRUE(verifier.SetEncodedHash(Text("hex"), Text(toHex(hash))));
    verifier.put_Signature(Bytes(shop.run(peer + "-sign")));
    EXPECT_TRUE(verifier.Verify());
    verifier.put_Hash(Bytes(std::string(20, 'i')));
    EXPECT_FALSE(verifier.Verify());
    EXPECT_TRUE(has(lastErrorText(verifier), "DSA signature is invalid."));
    // A DER signature starts with the byte 30 hex, and 'x' is 78, so this one fails in decoding.
    // The one before was well formed and failed only in the comparison with the hash.
    verifier.put_Signature(Bytes(std::string(40, 'x')));
    EXPECT_FALSE(verifier.Verify());
    EXPECT_TRUE(has(lastErrorText(verifier), "Failed to ASN.1 decode DSA signature"));
    EXPECT_FALSE(verifier.SignHash());
}

TEST(Dsa, KeyFromItsNumbers) {
    ClsDsa dsa, copy;
    Text p, q, g, x, xml, sameXml;
    ASSERT_TRUE(dsa.GenKey(512));
    dsa.get_HexP(p);
    dsa.get_HexQ(q);
    dsa.get_HexG(g);
    dsa.get_HexX(x);
    EXPECT_EQ(p.str().size(), 128u);
    EXPECT_EQ(q.str().size(), 40u);
    // The 20 is the length of q in bytes: 160 bits, or the 40 hex digits seen above. No public
    // value is passed, so the copy has to work it out from g, x and p to give the same XML.
    ASSERT_TRUE(copy.SetKeyExplicit(20, p, q, g, x));
    ASSERT_TRUE(copy.ToXml(false, sameXml));
    ASSERT_TRUE(dsa.ToXml(false, xml));
    EXPECT_EQ(xml.str(), sameXml.str());
    // With g = 1 every public value would be 1. The refusal also costs the copy the key it had, as
    // VerifyKey shows; a failed GenKey below does the same to `dsa`, which then has nothing to
    // export.
    EXPECT_FALSE(copy.GenKeyFromPQG(p, q, Text("01")));
    EXPECT_FALSE(copy.VerifyKey());
    dsa.put_GroupSize(256);
    EXPECT_FALSE(dsa.GenKey(1024));
    EXPECT_FALSE(dsa.ToPem(xml));
}

// DER integers are signed and as short as possible. 007F loses its zero and becomes 02 01 7F; 80
// has its top bit set and would read as negative, so it gains one: 02 02 00 80. Together that is 3
// + 4 = 7 bytes after the 30 07. The refused call with an empty number leaves the earlier
// signature in place.
TEST(Dsa, SignatureFromItsNumbers) {
    ClsDsa dsa;
    Text hex;
    ASSERT_TRUE(dsa.SetEncodedSignatureRS(Text("hex"), Text("007F"), Text("80")));
    EXPECT_FALSE(dsa.SetEncodedSignatureRS(Text("hex"), Text(), Text("01")));
    ASSERT_TRUE(dsa.GetEncodedSignature(Text("hex"), hex));
    EXPECT_EQ(hex.str(), "300702017F02020080");
}

TEST(Ecc, SignaturesAndSecretsWithPeer) {
    ClsEcc ecc;
    ClsPrng prng;
    ClsBinData data;
    data.m_data.appendStr("data");
    const Text hex("hex"), sha512("sha512");
    // The sizes differ on purpose of the arithmetic: a SHA-512 digest of 64 bytes is longer than
    // the order of the 256-bit and 320-bit curves and must be cut, but fits into 521 bits. A
    // secret on that curve takes 66 bytes, leading zeros included.
    for (const std::string curve : {"prime256v1", "secp521r1", "brainpoolP320r1"}) {
        SCOPED_TRACE(curve);
        Workshop shop;
        shop.write("data", "data");
        shop.run("openssl genpkey -algorithm EC -out theirs -pkeyopt ec_paramgen_curve:" + curve);
        const Owned<ClsPrivateKey> ours(ecc.GenEccKey(Text(curve), prng));
        ClsPublicKey theirs;
        ASSERT_TRUE(ours && ours->SavePemFile(Text(shop.path("ours"))) &&
                    theirs.LoadFromFile(Text(shop.path("theirs"))));
        Text out;
        ASSERT_TRUE(ecc.SignBd(data, sha512, hex, *ours, prng, out));
        shop.write("signature", fromHex(out.str()));
        shop.run("openssl dgst -sha512 -prverify ours -signature signature data");
        const Text signature(toHex(shop.run("openssl dgst -sha512 -sign theirs data")));
        EXPECT_EQ(ecc.VerifyBd(data, sha512, signature, hex, theirs), 1);
        // A sound signature that doesn't match gives 0. The answer -1, in the next test, means
        // that no comparison was possible.
        EXPECT_EQ(ecc.VerifyBd(data, Text("sha256"), signature, hex, theirs), 0);
        ASSERT_TRUE(ecc.SharedSecretENC(*ours, theirs, hex, out));
        // Each side combines its own private key with the other's public one, so `openssl` needs
        // only the public half of ours to reach the same secret.
        EXPECT_EQ(
            fromHex(out.str()),
            shop.run("openssl pkey -in ours -pubout -out half && openssl pkeyutl -derive -inkey theirs -peerkey half"));
    }
}

TEST(Ecc, WhatCannotBeTold) {
    ClsEcc ecc;
    ClsPrng prng;
    const Text hex("hex");
    EXPECT_EQ(ecc.GenEccKey(Text("P-255"), prng), nullptr);
    // A private number must be at least 1, so 00 is refused while 07 makes a key. The curve's name
    // may differ in case and have spaces around it.
    EXPECT_EQ(ecc.GenEccKey2(Text("P-256"), Text("00"), hex), nullptr);
    const Owned<ClsPrivateKey> key(ecc.GenEccKey2(Text(" p-256 "), Text("07"), hex)),
        larger(ecc.GenEccKey(Text("P-384"), prng));
    ASSERT_TRUE(key);
    ASSERT_TRUE(larger);
    const Owned<ClsPublicKey> half(key->GetPublicKey());
    Text signature, out;
    ASSERT_TRUE(ecc.SignHashENC(Text("00"), hex, *key, prng, signature));
    EXPECT_EQ(ecc.VerifyHashENC(Text("00"), signature, hex, *half), 1);
    EXPECT_EQ(ecc.VerifyHashENC(Text(), signature, hex, *half), -1);
    // These 126 digits are 63 bytes of 11 hex, which can't begin a DER signature.
    EXPECT_EQ(ecc.VerifyHashENC(Text("00"), Text(std::string(126, '1')), hex, *half), -1);
    EXPECT_TRUE(has(lastErrorText(ecc), "cause: This is no ECDSA signature"));
    EXPECT_FALSE(ecc.SignHashENC(Text(), hex, *key, prng, out));
    // The keys lie on different curves, P-384 and P-256, and have no secret in common.
    EXPECT_FALSE(ecc.SharedSecretENC(*larger, *half, hex, out));

    // Programs look for these sentences.
    ClsPrivateKey noKey;
    ClsPublicKey noHalf;
    // Braced values are evaluated from left to right, so each row makes its call first and then
    // copies the log, before the next row's call on the same `ecc`. Swapping the two members would
    // pair each result with the log of the call before.
    const struct {
        const char* sentence;
        bool failed;
        std::string log;
    } cases[] = {
        {"Invalid encoded hash.", !ecc.SignHashENC(Text("!!"), hex, *key, prng, out), lastErrorText(ecc)},
        {"Private key is invalid.", !ecc.SignHashENC(Text("00"), hex, noKey, prng, out), lastErrorText(ecc)},
        {"Invalid encoded hash.", ecc.VerifyHashENC(Text(), signature, hex, *half) == -1, lastErrorText(ecc)},
        {"Invalid encoded signature.", ecc.VerifyHashENC(Text("00"), Text(), hex, *half) == -1, lastErrorText(ecc)},
        {"Public key is invalid.", ecc.VerifyHashENC(Text("00"), signature, hex, noHalf) == -1, lastErrorText(ecc)},
        {"Private key is invalid.", !ecc.SharedSecretENC(noKey, *half, hex, out), lastErrorText(ecc)},
        {"Public key is invalid.", !ecc.SharedSecretENC(*key, noHalf, hex, out), lastErrorText(ecc)},
    };
    for (const auto& c : cases) EXPECT_TRUE(c.failed && has(c.log, c.sentence)) << c.sentence << "\n" << c.log;
}

TEST(EdDsa, VectorsOfRfc8032And7748) {
    ClsEdDSA eddsa;
    ClsPrivateKey key;
    ClsPublicKey half;
    ClsBinData data;
    const Text hex("hex_lower");
    Text out;
    ASSERT_TRUE(key.LoadEd25519(Text(kEdSeed), Text()));
    ASSERT_TRUE(half.LoadEd25519(Text(kEdPublic)));
    // `data` is still empty here: a signature over no bytes at all is valid. Ed25519 uses no
    // random number, so the result can be compared digit by digit.
    ASSERT_TRUE(eddsa.SignBdENC(data, hex, key, out));
    EXPECT_EQ(out.str(),
              "e5564300c360ac729086e2cc806e828a84877f1eb8e5d974d873e06522490155"
              "5fb8821590a33bacc61e39701cf9b46bd25bf5f0595bbe24655141438e7a100b");
    EXPECT_TRUE(eddsa.VerifyBdENC(data, out, hex, half));
    // Two hex digits less are one byte less, 63 instead of 64, which is refused for its length
    // before any arithmetic.
    EXPECT_FALSE(eddsa.VerifyBdENC(data, Text(out.str().substr(2)), hex, half));
    EXPECT_TRUE(has(lastErrorText(eddsa), "Ed25519 signature should be 64 bytes."));
    data.m_data.appendChar(0);
    EXPECT_FALSE(eddsa.VerifyBdENC(data, out, hex, half));
    EXPECT_TRUE(has(lastErrorText(eddsa), "Signature is not valid for the given data."));
    EXPECT_FALSE(eddsa.VerifyBdENC(data, out, hex, *Owned<ClsPublicKey>(ClsPublicKey::createNewCls())));
    EXPECT_TRUE(has(lastErrorText(eddsa), "Public key is not ED25519"));

    ClsPrng prng;
    ASSERT_TRUE(eddsa.GenEd25519Key(prng, key));
    ASSERT_TRUE(eddsa.SignBdENC(data, hex, key, out));
    EXPECT_TRUE(eddsa.VerifyBdENC(data, out, hex, *Owned<ClsPublicKey>(key.GetPublicKey())));

    // These are X25519 keys although they come in by the Ed25519 call. The expected secret belongs
    // to the numbers as they stand.
    ASSERT_TRUE(key.LoadEd25519(Text("77076d0a7318a57d3c16c17251b26645df4c2f87ebc0992ab177fba51db92c2a"), Text()));
    ASSERT_TRUE(half.LoadEd25519(Text("de9edb7d7b7dc1b4d35b61c2ece435373f8343c85b78674dadfc7e146f882b4f")));
    ASSERT_TRUE(eddsa.SharedSecretENC(key, half, hex, out));
    EXPECT_EQ(out.str(), "4a5d9d5ba4ce2de1728e3bf480350f25e07e21c947d19e3376f09b3c1e161742");

    // Ed25519 keys are converted, so that both owners get the same.
    ClsPrivateKey other;
    Text theirs;
    ASSERT_TRUE(eddsa.GenEd25519Key(prng, key));
    ASSERT_TRUE(eddsa.GenEd25519Key(prng, other));
    ASSERT_TRUE(eddsa.SharedSecretENC(key, *Owned<ClsPublicKey>(other.GetPublicKey()), hex, out));
    ASSERT_TRUE(eddsa.SharedSecretENC(other, *Owned<ClsPublicKey>(key.GetPublicKey()), hex, theirs));
    EXPECT_EQ(out.str(), theirs.str());
    ASSERT_TRUE(key.LoadEd25519(Text(kEdSeed), Text()));
    // Any 32 bytes can be a seed, so the public key of the first pair serves here as a second
    // private one. Both public halves must then be derived from the seeds.
    ASSERT_TRUE(other.LoadEd25519(Text(kEdPublic), Text()));
    ASSERT_TRUE(eddsa.SharedSecretENC(key, *Owned<ClsPublicKey>(other.GetPublicKey()), hex, out));
    ASSERT_TRUE(eddsa.SharedSecretENC(other, *Owned<ClsPublicKey>(key.GetPublicKey()), hex, theirs));
    EXPECT_EQ(out.str(), theirs.str()) << "keys that came without their public half";
}

}  // namespace
