/*
 * Tests RSA from key generation through padding down to the bare exponentiation. The first test
 * exchanges ciphertexts and signatures with openssl in both directions; later ones put handmade
 * blocks through exptmod, whose second argument chooses the private (1) or public (0) exponent, to
 * see how the readers judge them. Most share one 1024-bit key, which is why blocks of 128 bytes
 * recur, and a test that changes a key works on a copy. Verifying gives two answers: the return
 * value tells whether the block could be read, and valid whether it fits the hash.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "core/log/LogNull.h"
#include "core/platform/CpuFeatures.h"
#include "crypto/bigint/ZelvaneMp.h"
#include "crypto/hash/_zvHash.h"
#include "publickey/rsa/Pkcs1.h"
#include "publickey/rsa/Rsa2.h"
#include "publickey/rsa/rsa_key.h"
#include "publickey/rsa/RsaExponent.h"
#include "support/Command.h"
#include "support/Hex.h"
#include "support/TempDir.h"

namespace {

unsigned int size(const std::string& s) { return static_cast<unsigned int>(s.size()); }

// A key for all tests that don't care which.
const rsa_key& sharedKey() {
    // Made on first use and kept for the rest of the process, since generating is slow. If
    // make_key leaves it empty, the next caller tries again.
    static rsa_key key;
    LogNull log;
    if (key.isEmpty()) Rsa2::make_key(128, 65537, key, log);
    return key;
}

TEST(Rsa, PeerAgrees) {
    LogNull log;
    const TempDir dir;
    const std::string in = "cd " + dir.dir() + " && ", message(30, 'm'), digest(32, '\x5A');
    dir.write("message", message);
    dir.write("digest", digest);
    // Sizes with limbs that are full, not full, and a modulus of an odd number of bytes
    for (const unsigned int bytes : {64u, 129u, 256u}) {
        rsa_key key;
        // The smallest key gets exponent 3, the others 65537, so both are met without another
        // loop.
        ASSERT_TRUE(Rsa2::make_key(bytes, bytes == 64 ? 3 : 65537, key, log));
        EXPECT_EQ(key.get_ModulusBitLen(), 8 * bytes);
        EXPECT_TRUE(Rsa2::verify_key(key, log));
        DataBuffer der;
        ASSERT_TRUE(key.toRsaPkcs1PrivateKeyDer(der, log));
        dir.write("key.der", stringOf(der));
        std::string output;
        // Besides checking the key, this writes key.pem, which the openssl commands below use.
        ASSERT_EQ(runCommand(in + "openssl rsa -inform DER -in key.der -check -noout && "
                                  "openssl rsa -inform DER -in key.der -out key.pem",
                             &output),
                  0)
            << output;

        struct Case {
            int padding, hash, mgf;
            const char* options;
        };
        for (const Case& c : {
                 Case{Rsa2::kPkcs15, 0, 0, "rsa_padding_mode:pkcs1"},
                 {Rsa2::kOaep, _zvHash::idSha1, _zvHash::idSha1, "rsa_padding_mode:oaep"},
                 {Rsa2::kOaep, _zvHash::idSha256, _zvHash::idSha512,
                  "rsa_padding_mode:oaep -pkeyopt rsa_oaep_md:sha256 -pkeyopt rsa_mgf1_md:sha512"},
             }) {
            // OAEP takes two hashes and 2 bytes from the block. With 64 bytes SHA-1 leaves 22, too
            // few for the message of 30, and SHA-256 doesn't fit at all. With 129 bytes and
            // SHA-256 there are 63.
            if (c.hash && bytes < 128) continue;
            DataBuffer out, back;
            // The 0 asks for the public exponent and true for big-endian output, the order that
            // openssl reads.
            ASSERT_TRUE(Rsa2::padAndEncrypt(bytesOf(message), size(message), nullptr, 0, c.hash, c.mgf, c.padding, key,
                                            0, true, out, log));
            dir.write("ours", stringOf(out));
            const std::string run = "openssl pkeyutl -inkey key.pem -pkeyopt " + std::string(c.options);
            EXPECT_EQ(runCommand(in + run + " -decrypt -in ours -out plain && cmp plain message && " + run +
                                     " -encrypt -in message -out theirs",
                                 &output),
                      0)
                << output;
            const std::string theirs = TempDir::read(dir.path("theirs"));
            ASSERT_TRUE(Rsa2::decryptAndUnpad(bytesOf(theirs), size(theirs), nullptr, 0, c.hash, c.mgf, c.padding,
                                              false, key, 1, true, back, log));
            EXPECT_EQ(stringOf(back), message);
        }
        for (const char* options : {"rsa_padding_mode:pkcs1", "rsa_padding_mode:pss -pkeyopt rsa_pss_saltlen:-1",
                                    "rsa_padding_mode:pss -pkeyopt rsa_pss_saltlen:7 -pkeyopt rsa_mgf1_md:sha512"}) {
            const bool isPss = strstr(options, "pss"), otherMask = strstr(options, "sha512");
            // A PSS block needs the hash, the salt and 2 bytes: 32 + 32 + 2 = 66 is more than 64.
            // The case with a salt of 7 would fit but is left out along with it.
            if (isPss && bytes < 128) continue;
            DataBuffer sig;
            // -1 lets the salt be as long as the hash where there is room, which openssl calls -1
            // as well.
            ASSERT_TRUE(Rsa2::padAndSignHash(bytesOf(digest), 32, isPss ? Rsa2::kPss : Rsa2::kPkcs15, _zvHash::idSha256,
                                             otherMask ? 7 : -1, key, 1, sig, log));
            dir.write("ours", stringOf(sig));
            const std::string run =
                "openssl pkeyutl -inkey key.pem -in digest -pkeyopt digest:sha256 -pkeyopt " + std::string(options);
            // padAndSignHash takes no separate hash for the mask. With sha512 as the mask our
            // signature wouldn't suit openssl's options, so true stands in for the check and only
            // openssl's signature is tested.
            EXPECT_EQ(
                runCommand(in + run + " -sign -out theirs && " + (otherMask ? "true" : run + " -verify -sigfile ours"),
                           &output),
                0)
                << output;
            const std::string theirs = TempDir::read(dir.path("theirs"));
            bool valid = false;
            // The hash of the mask is passed on its own, but no salt length: the reader has to
            // find the 7 or 32 bytes from the block itself.
            EXPECT_TRUE(Rsa2::verifyHash(bytesOf(theirs), size(theirs), bytesOf(digest), 32, _zvHash::idSha256,
                                         isPss ? Rsa2::kPss : Rsa2::kPkcs15,
                                         otherMask ? _zvHash::idSha512 : _zvHash::idSha256, valid, key, 0, log));
            EXPECT_TRUE(valid) << options;
        }
    }
}

// 4294967295 = 3·5·17·257·65537. If p - 1 shared one of these, e would have no inverse and there
// would be no private exponent, so such primes have to be passed over.
TEST(Rsa, LargestExponent) {
    LogNull log;
    rsa_key key;
    // It has five small factors, and the primes less 1 must have none of them.
    ASSERT_TRUE(Rsa2::make_key(64, 4294967295, key, log));
    EXPECT_TRUE(Rsa2::verify_key(key, log));
}

TEST(Rsa, CompletesKeys) {
    LogNull log;
    rsa_key key;
    key.n = sharedKey().n;
    key.e = sharedKey().e;
    key.d = sharedKey().d;
    key.isPrivate = true;
    // The zero in front keeps the block below the modulus.
    const std::string block = std::string(1, '\0') + std::string(127, 'x');
    DataBuffer without, with;
    // At this point the key has n, e and d but no primes, so the result comes from d alone. It is
    // the reference for the run after completion.
    ASSERT_TRUE(RsaExponent::exptmod(key, 1, bytesOf(block), 128, without, log));
    ASSERT_TRUE(key.completePrivateKey(log));
    EXPECT_TRUE(Rsa2::verify_key(key, log));
    // Factoring n could yield the primes in either order; they must come out in the order that
    // make_key uses.
    EXPECT_EQ(ZelvaneMp::mp_cmp(key.p, sharedKey().p), 0);
    ASSERT_TRUE(RsaExponent::exptmod(key, 1, bytesOf(block), 128, with, log));
    EXPECT_EQ(toHex(with), toHex(without));

    // One wrong number gives no result, since that would reveal the primes.
    for (mp_int rsa_key::*part : {&rsa_key::dP, &rsa_key::dQ, &rsa_key::qInv, &rsa_key::q}) {
        // A new copy for each round, so that just one number is wrong at a time. Adding 2 keeps q
        // odd, which leaves the damage to be found by the arithmetic and not by a look at the last
        // bit.
        rsa_key damaged;
        damaged.copyFromRsaKey(key);
        ZelvaneMp::mp_add_d(damaged.*part, 2, damaged.*part);
        EXPECT_FALSE(RsaExponent::exptmod(damaged, 1, bytesOf(block), 128, with, log));
        EXPECT_FALSE(Rsa2::verify_key(damaged, log));
    }
    // Without p the primes would have to be found from n, e and d again, and the changed d no
    // longer belongs to e.
    key.p.clear();
    ZelvaneMp::mp_add_d(key.d, 2, key.d);
    EXPECT_FALSE(key.completePrivateKey(log));

    // Nothing is found in a prime or its square, and soon, though every number to the power of e·d is itself there.
    for (const bool square : {false, true}) {
        // The prime is 2^2203 - 1. With e = 1, d is one more than the count of numbers coprime to
        // n: for 7 it would be 6 + 1 = 7, and for 49 it would be 42 + 1 = 43.
        rsa_key single;
        mp_int prime;
        ZelvaneMp::mp_set_int(prime, 1);
        ZelvaneMp::mp_shift_left(prime, 2203, prime);
        ZelvaneMp::mp_sub_d(prime, 1, prime);
        ZelvaneMp::mp_sub_d(prime, 1, single.d);
        // Has to come before the next line: d needs the prime itself as a factor, not its square.
        if (square) ZelvaneMp::mp_mul(single.d, prime, single.d);
        if (square) ZelvaneMp::mp_mul(prime, prime, prime);
        ZelvaneMp::mp_add_d(single.d, 1, single.d);
        ZelvaneMp::mp_set_int(single.e, 1);
        single.n = prime;
        single.isPrivate = true;
        EXPECT_FALSE(single.completePrivateKey(log));
    }
}

TEST(Rsa, RefusesWhatOnlyAnAttackerSends) {
    LogNull log;
    DataBuffer out;
    rsa_key key;
    key.copyFromRsaKey(sharedKey());
    DataBuffer modulus;
    // The modulus serves as its own input, the smallest number that is too large.
    ZelvaneMp::mpint_to_db(key.n, modulus);
    EXPECT_FALSE(RsaExponent::exptmod(key, 0, modulus.getData2(), 128, out, log)) << "not below the modulus";
    key.isPrivate = false;
    EXPECT_FALSE(RsaExponent::exptmod(key, 1, bytesOf("x"), 1, out, log)) << "no private key";
    // The same input passes with the public exponent as long as n is whole. The refusals below are
    // therefore due to the changed key and not to the input.
    EXPECT_TRUE(RsaExponent::exptmod(key, 0, bytesOf("x"), 1, out, log));
    ZelvaneMp::mp_sub_d(key.n, 1, key.n);
    EXPECT_FALSE(RsaExponent::exptmod(key, 0, bytesOf("x"), 1, out, log)) << "an even modulus";
    // The shift gives 1024 + 16384 = 17408 bits. The 1 added afterwards makes the number odd, so
    // that it isn't refused for being even like the one before.
    ZelvaneMp::mp_shift_left(sharedKey().n, 16384, key.n);
    ZelvaneMp::mp_add_d(key.n, 1, key.n);
    EXPECT_FALSE(RsaExponent::exptmod(key, 0, bytesOf("x"), 1, out, log)) << "a huge modulus";
    ZelvaneMp::mp_shift_left(sharedKey().n, 3000, key.n);
    ZelvaneMp::mp_add_d(key.n, 1, key.n);
    // The modulus has 4024 bits here and the exponent 1024.
    key.e = sharedKey().n;
    EXPECT_FALSE(RsaExponent::exptmod(key, 0, bytesOf("x"), 1, out, log)) << "a long exponent";
}

// Signatures whose block looks right to a careless reader, made with the private key.
TEST(Rsa, SignatureBlocksMustBeExact) {
    LogNull log;
    // Both are the DER that names SHA-256 and carries the digest. The second lacks the two bytes
    // of the null parameter, so its outer length is 2f instead of 31.
    const std::string digest(32, '\x11'), info = fromHex("3031300d060960864801650304020105000420") + digest,
                                          bare = fromHex("302f300b0609608648016503040201") + fromHex("0420") + digest;
    // Fills the middle with FF up to 128 bytes: for the right block 2 + 74 + 1 + 51. Start and end
    // together must not be longer than 128, or the count wraps.
    auto filled = [](const std::string& start, const std::string& end) {
        return start + std::string(128 - start.size() - end.size(), '\xFF') + end;
    };
    // The lengths are given because a zero comes first, where a plain C string would end.
    const std::string zero(1, '\0'), one("\0\1", 2);
    // decodes is the expected return value. A block may be readable and still not valid, as when
    // extra bytes stand in it.
    struct Case {
        const char* what;
        std::string block;
        bool decodes, valid;
    };
    for (const Case& c : {
             // The short padding has 7 bytes of FF where 8 are the least. Its 67 bytes of filler
             // at the end bring the block to 128, so the length gives nothing away.
             Case{"right", filled(one, zero + info), true, true},
             {"without the null parameter", filled(one, zero + bare), true, true},
             {"bytes behind the hash", filled(one, zero + info + "x"), true, false},
             {"hidden in the parameter",
              filled(one, zero + fromHex("3041301d06096086480165030402010410") + std::string(16, 'g') +
                              fromHex("0420") + digest),
              true, false},
             {"short padding", one + std::string(7, '\xFF') + zero + info + std::string(67, 'x'), false, false},
             {"a gap in the padding", filled(one + "\xFF\xFE", zero + info), false, false},
             {"block type 2", filled(std::string("\0\2", 2), zero + info), false, false},
             {"first byte", filled(std::string("\2\1", 2), zero + info), false, false},
             {"no end", filled(one, ""), false, false},
         }) {
        DataBuffer sig, reversed;
        if (!RsaExponent::exptmod(sharedKey(), 1, bytesOf(c.block), 128, sig, log)) continue;
        // The second round changes two things at once: no hash is named, and the signature is in
        // reversed byte order through the last line of the loop. The verdicts must stay the same.
        for (const int hashId : {int{_zvHash::idSha256}, 0}) {
            bool valid, wrongKey;
            EXPECT_EQ(Rsa2::verifyHashExt(sig.getData2(), 128, bytesOf(digest), 32, hashId, Rsa2::kPkcs15, hashId,
                                          valid, sharedKey(), 0, wrongKey, log),
                      c.decodes)
                << c.what;
            EXPECT_EQ(valid, c.valid) << c.what;
            // wrongKey reports a block in which no known padding was found, as decrypting with
            // another key would give. A readable block with the wrong contents doesn't count.
            EXPECT_EQ(wrongKey, !c.decodes) << c.what;
            sig.reverseBytes();
        }
    }
}

TEST(Rsa, WrongPaddingAndWrongHash) {
    LogNull log;
    const std::string digest(20, '\x22');
    const rsa_key& key = sharedKey();
    DataBuffer pkcs, pss;
    ASSERT_TRUE(Rsa2::padAndSignHash(bytesOf(digest), 20, Rsa2::kPkcs15, _zvHash::idSha1, 0, key, 1, pkcs, log));
    ASSERT_TRUE(Rsa2::signPss(bytesOf(digest), 20, key, _zvHash::idSha1, -1, pss, log));
    bool valid, wrongKey;
    // valid and wrongKey are shared by all calls, so they have to be checked before the next one.
    auto verify = [&](const DataBuffer& sig, int padding, int hash) {
        return Rsa2::verifyHashExt(sig.getData2(), sig.getSize(), bytesOf(digest), 20, hash, padding, hash, valid, key,
                                   0, wrongKey, log);
    };
    EXPECT_TRUE(verify(pkcs, Rsa2::kPkcs15, _zvHash::idSha1));
    EXPECT_TRUE(valid);
    // The block is sound but names SHA-1 while MD5 is asked for: readable, yet not valid.
    EXPECT_TRUE(verify(pkcs, Rsa2::kPkcs15, _zvHash::idMd5));
    EXPECT_FALSE(valid);
    // The padding isn't the one asked for, but it is recognised as the other kind. So the call
    // fails without blaming the key, and the same holds the other way round below.
    EXPECT_FALSE(verify(pkcs, Rsa2::kPss, _zvHash::idSha1));
    EXPECT_FALSE(wrongKey);
    EXPECT_TRUE(verify(pss, Rsa2::kPss, _zvHash::idSha1));
    EXPECT_TRUE(valid);
    EXPECT_FALSE(verify(pss, Rsa2::kPkcs15, _zvHash::idSha1));
    EXPECT_FALSE(wrongKey);
    pss.getData2()[100] ^= 1;
    // A changed signature gives a different block altogether. Either answer may reject it, as long
    // as they don't both accept.
    EXPECT_FALSE(verify(pss, Rsa2::kPss, _zvHash::idSha1) && valid);
    EXPECT_FALSE(Rsa2::padAndSignHash(bytesOf(digest), 20, Rsa2::kPkcs15, _zvHash::idBlake2b256, 0, key, 1, pss, log));
}

TEST(Rsa, EncryptionPadding) {
    LogNull log;
    const rsa_key& key = sharedKey();
    // Applies the public exponent to a finished block without padding it, so that the reader gets
    // exactly the bytes written in the test.
    auto decrypt = [&](const std::string& block, int padding, const char* label, DataBuffer& out) {
        DataBuffer sent;
        EXPECT_TRUE(RsaExponent::exptmod(key, 0, bytesOf(block), size(block), sent, log));
        return Rsa2::decryptAndUnpad(sent.getData2(), sent.getSize(), bytesOf(label), strlen(label), _zvHash::idSha1,
                                     _zvHash::idSha1, padding, false, key, 1, true, out, log);
    };
    const std::string two("\0\2", 2), zero(1, '\0');
    struct Case {
        std::string block;
        bool good;
        std::string message;
    };
    // The padding needs at least 8 bytes, which with the 3 fixed ones leaves 128 - 11 = 117 for
    // the message. The third case is just at that limit and the fourth one byte beyond it. The
    // fifth has no zero to end the padding.
    for (const Case& c : {Case{two + std::string(122, 'r') + zero + "abc", true, "abc"},
                          {two + std::string(125, 'r') + zero, true, ""},
                          {two + std::string(8, 'r') + zero + std::string(117, 'm'), true, std::string(117, 'm')},
                          {two + std::string(7, 'r') + zero + std::string(118, 'm'), false, ""},
                          {two + std::string(126, 'r'), false, ""},
                          {std::string("\0\1", 2) + std::string(122, 'r') + zero + "abc", false, ""}}) {
        DataBuffer out;
        EXPECT_EQ(decrypt(c.block, Rsa2::kPkcs15, "", out), c.good) << toHex(c.block);
        // A refused block must leave nothing in the output.
        EXPECT_EQ(stringOf(out), c.message);
    }

    DataBuffer block, out;
    // Encoded with SHA-384 and a SHA-256 mask, while decrypt asks for SHA-1 for both. The label is
    // part of the encoding, so the wrong one fails whatever hashes are tried.
    ASSERT_TRUE(
        Pkcs1::oaep_encode(bytesOf("abc"), 3, bytesOf("L"), 1, _zvHash::idSha384, _zvHash::idSha256, 1024, block, log));
    EXPECT_FALSE(decrypt(stringOf(block), Rsa2::kOaep, "l", out));
    EXPECT_TRUE(decrypt(stringOf(block), Rsa2::kOaep, "L", out)) << "other usual hashes are tried";
    EXPECT_EQ(stringOf(out), "abc");
    // The first byte of an OAEP block must be zero. Decoding directly, without exponentiation,
    // lets this byte be set at will.
    block.getData2()[0] = 1;
    EXPECT_FALSE(Pkcs1::oaep_decode(block.getData2(), 128, bytesOf("L"), 1, _zvHash::idSha384, _zvHash::idSha256, out));
    // SHA-256 leaves 128 - 64 - 2 = 62 bytes, one fewer than this message has.
    EXPECT_FALSE(Pkcs1::oaep_encode(bytesOf(std::string(63, 'm')), 63, nullptr, 0, _zvHash::idSha256, _zvHash::idSha256,
                                    1024, block, log));
}

TEST(Rsa, LittleEndianBlocksAndBareNumbers) {
    LogNull log;
    const rsa_key& key = sharedKey();
    DataBuffer sent, plain, raw;
    ASSERT_TRUE(Rsa2::padAndEncrypt(bytesOf("abc"), 3, nullptr, 0, 0, 0, Rsa2::kPkcs15, key, 0, false, sent, log));
    ASSERT_TRUE(
        Rsa2::decryptAndUnpad(sent.getData2(), 128, nullptr, 0, 0, 0, Rsa2::kPkcs15, false, key, 1, false, plain, log));
    EXPECT_EQ(stringOf(plain), "abc");
    // With true the padding stays on. The block begins with 0 and 2, but as a number it loses the
    // zero, so 127 bytes remain and 2 comes first.
    ASSERT_TRUE(
        Rsa2::decryptAndUnpad(sent.getData2(), 128, nullptr, 0, 0, 0, Rsa2::kPkcs15, true, key, 1, false, raw, log));
    EXPECT_EQ(raw.getSize(), 127u);
    EXPECT_EQ(raw.firstByte(), 2);
    sent.byteSwap4321();
    plain.clear();
    EXPECT_TRUE(
        Rsa2::decryptAndUnpad(sent.getData2(), 128, nullptr, 0, 0, 0, Rsa2::kPkcs15, false, key, 1, true, plain, log));
}

TEST(Rsa, BareSignatures) {
    LogNull log;
    const rsa_key& key = sharedKey();
    DataBuffer sig, data;
    ASSERT_TRUE(Rsa2::signSslSig(bytesOf("hello"), 5, key, sig, log));
    bool valid;
    EXPECT_TRUE(Rsa2::verifySslSig(sig.getData2(), 128, bytesOf("hello"), 5, valid, key, log));
    EXPECT_TRUE(valid);
    // Other data than was signed: the block is readable, so the call succeeds and only valid tells
    // the difference.
    EXPECT_TRUE(Rsa2::verifySslSig(sig.getData2(), 128, bytesOf("hell"), 4, valid, key, log));
    EXPECT_FALSE(valid);
    // From here the signature is little-endian, which openSslUnsign has to recognise unaided. A
    // zero added at this end is a leading zero of the number.
    sig.reverseBytes();
    EXPECT_TRUE(Rsa2::openSslUnsign(sig.getData2(), 128, data, key, 0, log));
    EXPECT_EQ(stringOf(data), "hello");
    // The same number with a zero more.
    ASSERT_TRUE(sig.appendChar(0));
    EXPECT_TRUE(Rsa2::openSslUnsign(sig.getData2(), 129, data, key, 0, log));
    sig.reverseBytes();
    EXPECT_TRUE(Rsa2::openSslUnsign(sig.getData2(), 129, data, key, 0, log));
    // Neither answer may be true for 129 bytes, although openSslUnsign takes them. The call comes
    // first because it sets valid.
    EXPECT_FALSE(Rsa2::verifySslSig(sig.getData2(), 129, bytesOf("hello"), 5, valid, key, log) || valid);
    sig.clear();
    // The signature is added behind this zero, giving 129 bytes that are the same number as the
    // usual 128.
    ASSERT_TRUE(sig.appendChar(0));
    ASSERT_TRUE(Rsa2::padAndSignHash(bytesOf("hello"), 5, Rsa2::kPkcs15, _zvHash::idSha1, 0, key, 1, sig, log));
    for (const int padding : {Rsa2::kPkcs15, Rsa2::kPss})
        EXPECT_FALSE(Rsa2::verifyHash(sig.getData2(), 129, bytesOf("hello"), 5, _zvHash::idSha1, padding,
                                      _zvHash::idSha1, valid, key, 0, log));
    // kNumber compares the value instead of the length, so leading zeros may be added or missing.
    // Without it the loop above demands exactly 128 bytes.
    const auto holdsAsNumber = [&](const std::string& hash, const unsigned char* number, unsigned int n) {
        return Rsa2::verifyHash(number, n, bytesOf(hash), 5, _zvHash::idSha1, Rsa2::kPkcs15, _zvHash::idSha1, valid,
                                key, 0, log, Rsa2::kNumber) &&
               valid;
    };
    EXPECT_TRUE(holdsAsNumber("hello", sig.getData2(), 129));
    std::string hash;
    // Tries hashes until a signature starts with a zero byte, which happens about once in 128 to
    // 256 times. Starting at 10000 keeps them at the five digits that the calls pass as length.
    // The empty hash forces the first round, when sig is still that of hello.
    for (int i = 10000; hash.empty() || sig.firstByte(); ++i) {
        hash = std::to_string(i);
        sig.clear();
        ASSERT_TRUE(Rsa2::padAndSignHash(bytesOf(hash), 5, Rsa2::kPkcs15, _zvHash::idSha1, 0, key, 1, sig, log));
    }
    // Skips that zero, so the number is given in 127 bytes.
    EXPECT_TRUE(holdsAsNumber(hash, sig.getData2() + 1, 127));
    // One byte more than the 117 that fit.
    EXPECT_FALSE(Rsa2::signSslSig(bytesOf(std::string(118, 'x')), 118, key, sig, log));
}

TEST(Rsa, SaltLengthsFit) {
    LogNull log;
    for (const unsigned int bits : {1024u, 1025u, 1026u, 1032u, 528u, 521u, 512u}) {
        for (const int hash : {int{_zvHash::idSha1}, int{_zvHash::idSha256}, int{_zvHash::idSha512}}) {
            // PSS uses one bit less than the modulus has, rounded up to bytes. So 1025 bits give
            // 128 although the modulus takes 129, and 1026 give 129.
            const unsigned int hashLen = _zvHash::hashLen(hash), room = (bits + 6) / 8;
            DataBuffer block;
            // Besides the hash there is one byte ahead of the salt and one at the end. SHA-512
            // needs 66: 528 bits give just that, with no salt, while 521 bits give 65 and must be
            // refused.
            const bool fits = room >= hashLen + 2;
            const std::string digest(hashLen, 'd');
            ASSERT_EQ(Pkcs1::pss_encode(bytesOf(digest), hashLen, hash, -1, bits, block, log), fits);
            if (!fits) continue;
            // The salt shrinks before the encoding fails. For SHA-256 it is 32 bytes at 528 bits,
            // 31 at 521 and 30 at 512, and the decoder below has to read each without being told.
            EXPECT_EQ(Pkcs1::pss_selectSaltLen(hash, bits), std::min(hashLen, room - hashLen - 2));
            bool valid;
            EXPECT_TRUE(Pkcs1::pss_decode(block.getData2(), block.getSize(), bytesOf(digest), hashLen, hash, hash, bits,
                                          valid));
            EXPECT_TRUE(valid);
        }
    }
}

}  // namespace
