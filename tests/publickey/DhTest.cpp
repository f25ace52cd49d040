/*
 * Checks the Diffie-Hellman class against fixed digests of its primes, against a second object of
 * its own kind and against the openssl command. The tests choose a group first, then let create_E
 * make the own public number, and find_K combines the peer's number with what create_E left in the
 * object. Small numbers are built by a helper, and the SSH-1 text form serves to compare big ones.
 */
#include <gtest/gtest.h>

#include "asn1/Asn1.h"
#include "core/log/LogNull.h"
#include "crypto/bigint/PrimeNumbers.h"
#include "crypto/bigint/ZelvaneMp.h"
#include "crypto/hash/_zvHash.h"
#include "publickey/dh/ZelvaneDh.h"
#include "support/Command.h"
#include "support/Hex.h"
#include "support/TempDir.h"

namespace {

ZelvaneBignum number(unsigned int n) {
    ZelvaneBignum v;
    ZelvaneMp::mp_set_int(v.m_number, n);
    return v;
}

std::string ssh1(const ZelvaneBignum& v) {
    DataBuffer out;
    EXPECT_TRUE(v.ssh1_write_bignum(out));
    return toHex(out);
}

// One object takes each prime twice, by index and then by group number, and both ways have to give
// the same digest. Index 3, for example, is group 5 with 1536 bits, so p fills 192 bytes.
TEST(Dh, KnownGroups) {
    struct Case {
        int index, group;
        unsigned int bits;
        const char* digest;  // the first half of its SHA-256
    };
    for (const Case& c : {Case{1, 1, 768, "b52ba6a3026520a6"},
                          {2, 2, 1024, "3f35a3f5f6c4376a"},
                          {3, 5, 1536, "64fcc83ec403930b"},
                          {4, 14, 2048, "d66436f79bbd6b2e"},
                          {5, 15, 3072, "48cf8b092fbce435"},
                          {6, 16, 4096, "4ee95187682bcb23"},
                          {7, 17, 6144, "d1bfe6d0925ce7e4"},
                          {8, 18, 8192, "39ab4feab950a312"}}) {
        ZelvaneDh dh;
        for (const bool byGroup : {false, true}) {
            if (byGroup)
                EXPECT_TRUE(dh.useOakleyGroup(c.group));
            else
                dh.useKnownPrime(c.index);
            DataBuffer p, digest;
            ASSERT_TRUE(dh.getP().bignum_to_bytes(p));
            EXPECT_EQ(p.getSize(), c.bits / 8);
            _zvHash::doHash(p.getData2(), p.getSize(), _zvHash::idSha256, digest);
            EXPECT_EQ(toHex(digest).substr(0, 16), c.digest) << c.bits;
            EXPECT_EQ(dh.getG().bignum_to_uint32(), 2u);
        }
    }
    ZelvaneDh dh;
    // Before a group is chosen p is zero, which the SSH-1 form writes as a bit count of 1 and one
    // zero byte.
    EXPECT_EQ(ssh1(dh.getP()), "000100");
    EXPECT_FALSE(dh.useOakleyGroup(3));
    // An index past the last one gives a 1024-bit prime, whereas an unknown group number is
    // refused and reported.
    dh.useKnownPrime(9);
    EXPECT_EQ(dh.getP().m_number.bitLength(), 1024);
}

TEST(Dh, BothSidesFindTheSameSecret) {
    LogNull log;
    for (const unsigned int bits : {1u, 160u, 2046u, 2047u, 2048u, 60000u}) {
        ZelvaneDh a, b;
        a.useKnownPrime(4);
        b.useOakleyGroup(14);
        ASSERT_TRUE(a.create_E(bits, log));
        ASSERT_TRUE(b.create_E(256, log));
        ASSERT_TRUE(a.find_K(b.getE()));
        ASSERT_TRUE(b.find_K(a.getE()));
        // Two secrets of 0 or 1 would be equal as well, so the size is checked too. A secret that
        // is spread over 2048 bits practically never starts with 148 zero bits.
        EXPECT_GT(a.getK().m_number.bitLength(), 1900);
        EXPECT_EQ(ssh1(a.getK()), ssh1(b.getK()));
    }
    ZelvaneDh dh;
    EXPECT_FALSE(dh.create_E(0, log));
    EXPECT_FALSE(dh.create_E(60001, log));
}

TEST(Dh, PeerFindsTheSameSecret) {
    LogNull log;
    const TempDir dir;
    const std::string in = "cd " + dir.dir() + " && ";
    std::string output;
    ASSERT_EQ(runCommand(in + "(openssl genpkey -algorithm DH -pkeyopt group:modp_2048 -out key.pem && "
                              "openssl pkey -in key.pem -pubout -outform DER -out theirs) 2>&1",
                         &output),
              0)
        << output;
    // Their public key, in which our number takes the place of theirs.
    const std::string theirs = TempDir::read(dir.path("theirs"));
    unsigned int consumed;
    Asn1* key = Asn1::DecodeToAsn(bytesOf(theirs), static_cast<unsigned int>(theirs.size()), consumed, log);
    ASSERT_TRUE(key);
    ASSERT_TRUE(key->getAsnPart(1));
    ZelvaneBignum f;
    ZelvaneDh dh;
    // Part 1 of a DER public key is the BIT STRING that wraps the public number as an INTEGER;
    // part 0 names the algorithm and its group and stays as openssl wrote it.
    ASSERT_TRUE(key->getAsnPart(1)->GetMpIntFromBitstr(f.m_number, log));
    ASSERT_TRUE(dh.useOakleyGroup(14));
    ASSERT_TRUE(dh.create_E(256, log));
    ASSERT_TRUE(dh.find_K(f));
    Asn1* number = Asn1::newMpInt(dh.getE().m_number);
    DataBuffer bits, ours, secret;
    // The content of a BIT STRING begins with the count of unused bits, here 0. EncodeToDer has to
    // append the INTEGER behind that byte.
    bits.appendChar(0);
    EXPECT_TRUE(number->EncodeToDer(bits, false, log));
    key->getAsnPart(1)->replaceAsnContent(bits.getData2(), bits.getSize());
    EXPECT_TRUE(key->EncodeToDer(ours, false, log));
    // Both trees are released only after the last encoding, since ours is built from key.
    number->decRefCount();
    key->decRefCount();

    dir.write("ours", std::string(reinterpret_cast<const char*>(ours.getData2()), ours.getSize()));
    EXPECT_EQ(
        runCommand(in + "openssl pkeyutl -derive -inkey key.pem -peerkey ours -peerform DER -out secret 2>&1", &output),
        0)
        << output;
    EXPECT_TRUE(dh.getK().bignum_to_bytes(secret));
    EXPECT_EQ(toHex(secret), toHex(TempDir::read(dir.path("secret"))));
}

TEST(Dh, GroupsThatApplicationsAndPeersSet) {
    LogNull log;
    ZelvaneDh dh;
    dh.replacePG(number(2), number(5));
    EXPECT_TRUE(dh.create_E(10, log));
    dh.replacePG(number(23), number(5));
    ASSERT_TRUE(dh.create_E(3, log));
    // A group set by replacePG puts no range on the peer's number: 0 gives the secret 0, and 100
    // is taken although it is above p = 23.
    EXPECT_TRUE(dh.find_K(number(0)));
    EXPECT_TRUE(dh.getK().m_number.isZero());
    EXPECT_TRUE(dh.find_K(number(100)));

    struct Case {
        std::string p, g;
        bool good;
    };
    // The bytes are hexadecimal, so 17 is the prime 23 and 18 the even number 24. The last p has
    // 2049 bytes and 16385 bits.
    for (const Case& c : {Case{"17", "05", true},
                          {"18", "05", false},
                          {"17", "01", false},
                          {"", "05", false},
                          {"01" + std::string(4096, '1'), "05", false}}) {
        DataBuffer p, g;
        const std::string pBytes = fromHex(c.p), gBytes = fromHex(c.g);
        p.append(pBytes.data(), static_cast<unsigned int>(pBytes.size()));
        g.append(gBytes.data(), static_cast<unsigned int>(gBytes.size()));
        EXPECT_EQ(dh.replacePG_ssl(p, g, log), c.good) << c.p.substr(0, 10);
        if (!c.good) continue;
        ASSERT_TRUE(dh.create_E(4, log));
        // After replacePG_ssl a peer's number has to lie between 2 and p − 2. With p = 23 this
        // admits 2 and 21 but refuses 0, 1, 22, 23 and 100.
        for (const unsigned int f : {0u, 1u, 2u, 21u, 22u, 23u, 100u})
            EXPECT_EQ(dh.find_K(number(f)), f == 2 || f == 21) << f;
    }
}

TEST(Dh, MakesGroups) {
    LogNull log;
    struct Case {
        int bits, g;
        bool good;
    };
    // The refusal of 7 bits is a limit on the size, as 83 would fit. With g = 5 and 8 bits no
    // prime fits: 167, 179 and 227 end in 7 or 9, while 263 serves for 9 bits.
    for (const Case& c : {Case{7, 2, false},
                          {8, 2, true},
                          {8, 5, false},
                          {9, 5, true},
                          {64, 5, true},
                          {64, 7, true},
                          {256, 2, true},
                          {32001, 2, false}}) {
        ZelvaneDh dh;
        EXPECT_EQ(dh.genPG(c.bits, c.g, nullptr), c.good) << c.bits;
        if (!c.good) continue;
        const mp_int& p = dh.getP().m_number;
        mp_int q;
        // p is odd, so the shift gives q = (p − 1) / 2, which has to be prime as well.
        ZelvaneMp::mp_shift_right(p, 1, q);
        EXPECT_EQ(p.bitLength(), c.bits);
        EXPECT_TRUE(PrimeNumbers::isPrime(p, 8, log)) << c.bits;
        EXPECT_TRUE(PrimeNumbers::isPrime(q, 8, log)) << c.bits;
        EXPECT_EQ(dh.getG().bignum_to_uint32(), c.g == 5 ? 5u : 2u);
        // These remainders make g a non-square modulo p, so that it generates the whole group. For
        // g = 2, 179 fits because 179 = 7 · 24 + 11. A g of 7 is replaced by 2.
        EXPECT_EQ(ZelvaneMp::mp_mod_i(p, c.g == 5 ? 10 : 24), c.g == 5 ? 3u : 11u);
    }
}

TEST(Dh, Ssh1Form) {
    EXPECT_EQ(ssh1(number(2)), "000202");
    EXPECT_EQ(ssh1(number(0x1FF)), "000901ff");
    ZelvaneBignum v;
    const std::string bytes = fromHex("000901ff07");
    // The count 0009 asks for two bytes, so the fifth byte is left unread. With three bytes in all
    // one of the two is lacking, and a single byte does not even hold the count.
    EXPECT_TRUE(v.ssh1_read_bignum(bytesOf(bytes), 5));
    EXPECT_EQ(v.bignum_to_uint32(), 0x1FFu);
    EXPECT_FALSE(v.ssh1_read_bignum(bytesOf(bytes), 3));
    EXPECT_FALSE(v.ssh1_read_bignum(bytesOf(bytes), 1));
}

}  // namespace
