/*
 * Checks elliptic curve keys, signatures and shared secrets against the openssl command and
 * against fixed values. A repeatable generator feeds the key and the nonce draws, and it can be
 * switched to failure in order to see what the key does then. The P-256 fixture holds one key and
 * one hash, and verdict sums up a verification in one word. eccVerifyHash reports two things: its
 * return value tells whether the input could be judged, and valid holds the judgement.
 */
#include <gtest/gtest.h>

#include <string>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "crypto/hash/_zvSha2.h"
#include "crypto/random/_zvPrng.h"
#include "publickey/ec/_zvEccKey.h"
#include "publickey/SignatureNonce.h"
#include "support/Command.h"
#include "support/Hex.h"
#include "support/TempDir.h"

namespace {

// Bytes that only look random, or none.
class TestPrng : public _zvPrng {
  public:
    // The same state gives the same bytes, so a failing run can be repeated exactly.
    explicit TestPrng(unsigned int state) : m_state(state) {}
    bool prng_read(unsigned int n, DataBuffer& out, LogBase&) override {
        // The top eight bits of the state are used because the low bits of such a generator repeat
        // after short periods. A broken generator appends nothing and returns false.
        for (; n > 0 && !m_broken; n--)
            out.appendChar((unsigned char)((m_state = m_state * 1664525 + 1013904223) >> 24));
        return !m_broken;
    }
    bool m_broken = false;

  private:
    unsigned int m_state;
};

void setHex(DataBuffer& db, const std::string& hex) {
    // appendEncoded adds to what is there, so a buffer used before has to be emptied.
    db.clear();
    db.appendEncoded(hex.c_str(), "hex");
}

std::string hex(const DataBuffer& db) {
    StringBuffer sb;
    db.encodeDB("hex", sb);
    return sb.getString();
}

// Keys, signatures and secrets go both ways with the openssl command, on every curve.
TEST(EccKey, WithOpenssl) {
    LogNull log;
    TempDir dir;
    for (int i = 0; const EcCurve* c = EcCurve::at(i); i++) {
        const char* name = c->parameters->name;
        SCOPED_TRACE(name);
        TestPrng prng(i);
        _zvEccKey own, peer;
        ASSERT_TRUE(own.generateNewKey(name, prng, log));
        ASSERT_TRUE(peer.generateNewKey(name, prng, log));
        DataBuffer der, sig, secret;
        own.toEccPkcs1PrivateKeyDer(der, log);
        dir.write("own.der", stringOf(der));
        peer.toEccPkcs1PrivateKeyDer(der, log);
        dir.write("peer.der", stringOf(der));
        unsigned char hash[64];
        const unsigned char message[] = {'a', 'b', 'c'};
        // The key gets all 64 bytes of the hash while openssl gets the first n. Both arrive at the
        // same number, as ECDSA uses only as many leading bits as the order has. secp192r1 takes
        // 24 bytes, and secp521r1 with its 66 takes all 64.
        _zvSha2::calcSha512_bytes(message, sizeof message, hash);
        // openssl wants no more hash than the curve has bytes.
        const unsigned int n = own.getCurveByteSize() < 64 ? own.getCurveByteSize() : 64;
        dir.write("hash", std::string((const char*)hash, n));

        ASSERT_TRUE(own.eccSignHash(hash, sizeof hash, prng, true, sig, log));
        dir.write("ours", stringOf(sig));
        std::string output;
        const std::string in = "cd " + dir.dir() + " && ";
        // In turn, openssl checks our signature, signs the same hash, extracts the peer's public
        // key, derives the secret, and writes our key anew for a comparison byte by byte. The
        // chain stops at the first command that fails, and the last status is that of cmp.
        EXPECT_EQ(
            runCommand(in + "openssl pkeyutl -verify -keyform DER -inkey own.der -in hash -sigfile ours && "
                            "openssl pkeyutl -sign -keyform DER -inkey own.der -in hash -out theirs && "
                            "openssl pkey -inform DER -in peer.der -pubout -out peer.pem && "
                            "openssl pkeyutl -derive -keyform DER -inkey own.der -peerkey peer.pem -out secret && "
                            "openssl ec -inform DER -in own.der -outform DER | cmp - own.der",
                       &output),
            0)
            << output;

        const std::string theirs = TempDir::read(dir.path("theirs"));
        bool valid = false;
        EXPECT_TRUE(own.eccVerifyHash((const unsigned char*)theirs.data(), (unsigned int)theirs.size(), false, hash,
                                      sizeof hash, valid, log, 0));
        EXPECT_TRUE(valid);
        DataBuffer rs;
        // The raw form is r and s one after the other without DER around them. A later argument of
        // eccVerifyHash says that no other form is allowed.
        ASSERT_TRUE(own.eccSignHash(hash, sizeof hash, prng, false, rs, log));
        EXPECT_TRUE(own.eccVerifyHash(rs.getData2(), rs.getSize(), true, hash, sizeof hash, valid, log, 0));
        EXPECT_TRUE(valid);
        // An empty hash cannot be judged at all, so the call itself fails.
        EXPECT_FALSE(own.eccVerifyHash(rs.getData2(), rs.getSize(), true, hash, 0, valid, log, 0));
        EXPECT_TRUE(own.sharedSecret(peer, secret, log));
        EXPECT_EQ(stringOf(secret), TempDir::read(dir.path("secret")));
    }
}

class P256 : public testing::Test {
  protected:
    // RFC 6979, A.2.5
    void SetUp() override {
        ASSERT_TRUE(m_key.generateNewKey2("p-256", "C9AFA9D845BA75166B5C215767B1D6934E50C3DB36E89B127B8A622B120F6721",
                                          "hex", m_log));
        _zvSha2::calcSha256_bytes((const unsigned char*)"sample", 6, m_hash);
    }

    // "valid", "invalid" or "error"
    std::string verdict(const std::string& sigHex, bool rawForm = false) {
        DataBuffer sig;
        setHex(sig, sigHex);
        // Starts as true, so "invalid" shows that eccVerifyHash has cleared it.
        bool valid = true;
        if (!m_key.eccVerifyHash(sig.getData2(), sig.getSize(), rawForm, m_hash, 32, valid, m_log, 0)) return "error";
        return valid ? "valid" : "invalid";
    }

    LogNull m_log;
    _zvEccKey m_key;
    unsigned char m_hash[32];
};

// r and s have their highest bit set, so DER puts a 00 before each: 33 bytes of value, 35 with tag
// and length, and 70 = 0x46 for the two together.
const std::string kR = "EFD48B2AACB6A8FD1140DD9CD45E81D69D2C877B56AAF991C34D0EA84EAF3716";
const std::string kS = "F7CB1C942D657C41D436C7A1B6E29F65F3E900DBB9AFF4064DC4AB2F843ACDA8";
const std::string kOrder = "FFFFFFFF00000000FFFFFFFFFFFFFFFFBCE6FAADA7179E84F3B9CAC2FC632551";
const std::string kZero(64, '0');

TEST_F(P256, SignatureForms) {
    // Numbers that are well encoded but wrong or out of range give "invalid"; bytes that are no
    // proper encoding give "error". A superfluous zero before r makes it 34 = 0x22 bytes and the
    // sequence 71 = 0x47. Without a leading 00 the numbers would be negative. The last entry has
    // 96 bytes where this curve wants 64.
    const struct {
        std::string sig;
        const char* verdict;
    } cases[] = {
        {kR + kS, "valid"},
        {"3046022100" + kR + "022100" + kS, "valid"},
        {kS + kR, "invalid"},
        // 0 and the order are no values, in either form.
        {kZero + kS, "invalid"},
        {kR + kZero, "invalid"},
        {kZero + kZero, "invalid"},
        {kOrder + kS, "invalid"},
        {kR + kOrder, "invalid"},
        {"3006020100020100", "invalid"},
        {"3026020100022100" + kS, "invalid"},
        {"3046022100" + kR + "022100" + kOrder, "invalid"},
        // The same numbers in more bytes than they need, or with something behind them.
        {"308146022100" + kR + "022100" + kS, "error"},
        {"304702220000" + kR + "022100" + kS, "error"},
        {"3046022100" + kR + "022100" + kS + "00", "error"},
        {"3048022100" + kR + "022100" + kS + "0500", "error"},
        // Negative ones.
        {"30440220" + kR + "0220" + kS, "error"},
        {"", "error"},
        {kR, "error"},
        {kR + kS + "00", "error"},
        {std::string(32, '0') + kR + std::string(32, '0') + kS, "error"},  // as long as those of P-384
    };
    for (const auto& c : cases) EXPECT_EQ(verdict(c.sig), c.verdict) << c.sig;
    // With rawForm set, a DER signature is refused even though its numbers are right.
    EXPECT_EQ(verdict("3046022100" + kR + "022100" + kS, true), "error");
    EXPECT_EQ(verdict(kR + kS, true), "valid");
    m_hash[31] ^= 1;
    EXPECT_EQ(verdict(kR + kS), "invalid");
}

// No nonce comes twice.
TEST_F(P256, SignaturesOfManyNonces) {
    TestPrng prng(1);
    std::string last;
    for (int i = 0; i < 50; i++) {
        DataBuffer sig, der;
        ASSERT_TRUE(m_key.eccSignHash(m_hash, 32, prng, false, sig, m_log));
        ASSERT_EQ(sig.getSize(), 64u);
        EXPECT_EQ(verdict(hex(sig)), "valid");
        // For one key r depends on the nonce alone, so a new first half means a new nonce. Each
        // signature is compared with the one before it.
        EXPECT_NE(hex(sig).substr(0, 64), last);
        last = hex(sig).substr(0, 64);
        // The wrapped signature has to hold the same r and s, since it is verified against the
        // same hash.
        ASSERT_TRUE(_zvEccKey::eccWrapSigAsn_forTls(sig, 0, der, m_log));
        EXPECT_EQ(verdict(hex(der)), "valid");
    }
    prng.m_broken = true;
    DataBuffer sig;
    // Without random bytes no signature may come out, not even part of one in the buffer.
    EXPECT_FALSE(m_key.eccSignHash(m_hash, 32, prng, false, sig, m_log));
    EXPECT_TRUE(sig.empty());
}

// RFC 6979, A.2.5; the second candidate and those of 521 bits by a separate program.
TEST(SignatureNonce, Candidates) {
    static const struct {
        int bits;
        const char *key, *first, *second;
    } cases[] = {
        {256, "C9AFA9D845BA75166B5C215767B1D6934E50C3DB36E89B127B8A622B120F6721",
         "A6E3C57DD01ABE90086538398355DD4C3B17AA873382B0F24D6129493D8AAD60",
         "8E83DC490BC5FC4D5992BD63CD87F254ADFFCB930F8A8011702A88870F638FDB"},
        {521,
         "00000123456789ABCDEF0123456789ABCDEF0123456789ABCDEF0123456789ABCDEF0123456789ABCDEF0123456789ABCDEF012345678"
         "9ABCDEF0123456789ABCDEF",
         "01126DA029AB15F0FE0166028297D81D8780CB5E3753FA869133C6449538D4F23EACF0C44A7F48209201183EC9F72387FAB8FC5846118"
         "DDD4C5AAE9AAFFE9CF76455",
         "00229CD3EB95C5CB5BC69C9B62251C356A67E012E948C891446DF42BAA9368022E721320EBAB0971732A8F2FE4C9DDC07EF42B13E4A3C"
         "0B14DC1F0D6A5E63025E325"},
    };
    for (const auto& c : cases) {
        DataBuffer key, hash, none, candidate;
        setHex(key, c.key);
        const unsigned int n = key.getSize();
        unsigned char digest[32];
        _zvSha2::calcSha256_bytes((const unsigned char*)"sample", 6, digest);
        // The hash is passed with the length of the key, filled up with zeros in front. At 256
        // bits nothing is added; at 521 bits the 32 bytes get 34 zeros before them.
        hash.appendCharN(0, n - 32);
        hash.append(digest, 32);
        // next writes through a bare pointer, so the buffer needs its n bytes beforehand.
        candidate.appendCharN(0, n);
        // The last argument is extra input for the nonces. It is empty here, since the expected
        // values are those without any.
        SignatureNonce nonces(c.bits, key.getData2(), hash.getData2(), none);
        nonces.next(candidate.getData2());
        EXPECT_EQ(hex(candidate), c.first);
        // The second call goes on from the state the first one left, as when a first candidate is
        // rejected.
        nonces.next(candidate.getData2());
        EXPECT_EQ(hex(candidate), c.second);
    }
}

TEST(EccKey, Loading) {
    LogNull log;
    _zvEccKey key;
    // A private value has to lie between 1 and the order less 1. Leading zeros do not count, so 36
    // bytes with the value 1 load, but 33 bytes with a leading 01 are refused and not cut to 32.
    const struct {
        const char *curve, *k;
        bool loads;
    } values[] = {
        {"secp256r1", "01", true},
        {"secp256r1", "000000000000000000000000000000000000000000000000000000000000000000000001", true},
        {"secp256r1", "00", false},
        {"secp256r1", "", false},
        {"secp256r1", "FFFFFFFF00000000FFFFFFFFFFFFFFFFBCE6FAADA7179E84F3B9CAC2FC632550", true},
        {"secp256r1", "FFFFFFFF00000000FFFFFFFFFFFFFFFFBCE6FAADA7179E84F3B9CAC2FC632551", false},
        {"secp256r1", "01FFFFFFFF00000000FFFFFFFFFFFFFFFFBCE6FAADA7179E84F3B9CAC2FC632550", false},
        {"secp255r1", "01", false},
    };
    for (const auto& v : values) {
        EXPECT_EQ(key.generateNewKey2(v.curve, v.k, "hex", log), v.loads) << v.k;
        EXPECT_EQ(key.isPrivate(), v.loads);
        // The same object is used throughout, so a failed load also has to remove the key that an
        // earlier line had loaded.
        EXPECT_EQ(key.isEmpty(), !v.loads);
    }

    // Half of the draws for this curve are above its order.
    TestPrng prng(7);
    // A draw that is not below the order has to be replaced by another one and must not make the
    // call fail.
    for (int i = 0; i < 20; i++) ASSERT_TRUE(key.generateNewKey("brainpoolP320r1", prng, log));
    ASSERT_TRUE(key.generateNewKey("secp521r1", prng, log));
    EXPECT_EQ(key.get_ModulusBitLen(), 521u);

    DataBuffer point, compressed, secret;
    ASSERT_TRUE(key.exportEccPoint(point, log));
    // One byte for the form, then 66 each for x and y.
    ASSERT_EQ(point.getSize(), 133u);
    _zvEccKey again;
    EXPECT_TRUE(again.loadEccPublicRaw(point, log));
    EXPECT_FALSE(again.isPrivate());
    // The object on which sharedSecret is called has to hold the private half; again has only the
    // public one.
    EXPECT_FALSE(again.sharedSecret(key, secret, log));
    // The compressed form starts with 2 for an even y and 3 for an odd one, followed by x alone.
    // Loading has to recover y, which the export of the full point then shows.
    compressed.appendChar((unsigned char)(2 + (point.lastByte() & 1)));
    compressed.append(point.getData2() + 1, 66);
    EXPECT_TRUE(again.loadSshPubKey("nistp521", compressed, log));
    DataBuffer exported;
    again.exportEccPoint(exported, log);
    EXPECT_EQ(stringOf(exported), stringOf(point));
    // A good point is refused under the name of another curve, and loadEccPublicRaw does not take
    // the compressed form.
    EXPECT_FALSE(again.loadSshPubKey("nistp384", point, log));
    EXPECT_FALSE(again.loadEccPublicRaw(compressed, log));
    // Byte 132 is the last of y. Changing it takes the point off the curve, and the failed load
    // leaves again empty, so it cannot serve as a peer either.
    point.getData2()[132] ^= 1;
    EXPECT_FALSE(again.loadEccPublicRaw(point, log));
    EXPECT_TRUE(again.isEmpty());
    EXPECT_FALSE(key.sharedSecret(again, secret, log));
    prng.m_broken = true;
    EXPECT_FALSE(key.generateNewKey("secp521r1", prng, log));
    // The failed draw also clears the good key that was there before.
    EXPECT_TRUE(key.isEmpty());
}

}  // namespace
