// What the ciphers have in common: padding, authentication, records, chunks and streams.
#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <string>

#include "core/log/LogNull.h"
#include "core/platform/CpuFeatures.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/_zvMemoryDataSource.h"
#include "core/streams/OutputDataBuffer.h"
#include "crypto/cipher/_zvCrypt.h"
#include "support/Command.h"
#include "support/Hex.h"
#include "support/OwnStack.h"
#include "support/TempDir.h"

namespace {

// Reproducible noise from a linear congruential generator. The top byte of x is taken, because the
// low bits of such a generator repeat after short periods. The first step gives 1015568748, whose
// top byte is 0x3C. The start value is fixed, so a shorter sample is the beginning of a longer
// one, and the key sample(32) equals the first 32 bytes of a longer plaintext.
std::string sample(size_t n) {
    std::string s(n, 0);
    unsigned int x = 1;
    for (char& c : s) c = static_cast<char>((x = x * 1664525 + 1013904223) >> 24);
    return s;
}

void put(DataBuffer& b, const std::string& s) {
    // append adds to what is there, so buffers used again are emptied first.
    b.clear();
    b.append(s.data(), static_cast<unsigned int>(s.size()));
}

using Settings = _zvSymSettings;

// One cipher with its settings; every call returns its output, or "failed".
struct Box {
    Box(int algorithm, int mode, int keyBits = 256) : crypt(_zvCrypt::createNewCrypt(algorithm)) {
        settings.m_cipherMode = mode;
        // Rounds the wish to a length the algorithm has: the default of 256 becomes 168 for
        // algorithm 7, for example.
        settings.setKeyLength(keyBits, algorithm);
        // The key buffer has 32 bytes whatever the key length is. The cipher takes the first
        // m_keyLength bits' worth, which the OpenSSL test relies on.
        put(settings.m_secretKey, sample(32));
        // The authenticated modes, from kGcm on, get an IV of 12 bytes and the others one of 16.
        settings.setIV2(reinterpret_cast<const unsigned char*>("0123456789abcdef"), mode < Settings::kGcm ? 16 : 12);
    }
    std::string encrypt(const std::string& plain) {
        DataBuffer in, out;
        put(in, plain);
        // A byte already in the output shows two things: that the call appends and does not
        // overwrite, and that a failing call takes back what it had written. If more than this
        // byte is left after a failure, the result is "not taken back".
        out.appendChar('x');
        if (!crypt->encryptAll(settings, in, out, log)) return out.getSize() == 1 ? "failed" : "not taken back";
        // The input must be unchanged after the call.
        EXPECT_EQ(plain, stringOf(in));
        return stringOf(out).substr(1);
    }
    // Works with the settings the encryption left behind, so in the authenticated modes it checks
    // against the tag of the last encrypt call unless a test has replaced m_authTag.
    std::string decrypt(const std::string& encrypted) {
        DataBuffer in, out;
        put(in, encrypted);
        out.appendChar('x');
        if (!crypt->decryptAll(settings, in, out, log)) return out.getSize() == 1 ? "failed" : "not taken back";
        return stringOf(out).substr(1);
    }
    // In chunks of the given size; the last one may be shorter.
    std::string chunks(bool encrypting, const std::string& input, size_t size) {
        _zvCryptContext context;
        // Keys the cipher once for the whole message. What passes from chunk to chunk lives in
        // context.
        if (!crypt->_initCrypt(encrypting, settings, &context, log)) return "failed";
        context.loadInitialIv(crypt->m_blockSize, settings);
        DataBuffer in, out;
        for (size_t i = 0;; i += size) {
            // The chunk that reaches the end is the last one, also when it ends there exactly, and
            // an empty input still gives one empty last chunk. With 1000 bytes in chunks of 333
            // the fourth starts at 999 and has one byte.
            const bool last = i + size >= input.size();
            // in is replaced for each chunk while out collects the whole output.
            put(in, input.substr(i, size));
            const bool ok = encrypting ? crypt->encryptChunk(context, settings, last, in, out, log)
                                       : crypt->decryptChunk(context, settings, last, in, out, log);
            if (!ok) return "failed";
            if (last) return stringOf(out);
        }
    }
    // Valid after an encryption, which stores the tag in the settings and not in the output.
    std::string tag() const { return stringOf(settings.m_authTag); }

    std::unique_ptr<_zvCrypt> crypt;
    Settings settings;
    LogNull log;
};

// Pairs of algorithm and mode. Several tests below run over all of them, so a pair added here must
// work whole, in chunks and with input and output in one buffer.
const std::pair<int, int> kAll[] = {{2, 0}, {2, 1}, {2, 2}, {2, 3}, {2, 5}, {2, 6}, {4, 0},  {4, 6},
                                    {5, 0}, {6, 0}, {7, 3}, {7, 2}, {8, 0}, {9, 0}, {12, 0}, {12, 7}};

class Crypt : public testing::TestWithParam<bool> {
  protected:
    // Set before the test body creates a cipher, and set back afterwards because the switch is
    // shared by the whole process.
    void SetUp() override { CpuFeatures::forcePortable(GetParam()); }
    void TearDown() override { CpuFeatures::forcePortable(false); }
};
INSTANTIATE_TEST_SUITE_P(, Crypt, testing::Bool(),
                         [](const auto& info) { return info.param ? "Portable" : "Processor"; });

// ---- Padding ----

TEST(CryptPadding, AddsAndRemovesBytes) {
    const struct {
        int algorithm, mode, scheme;
        // The length of the plaintext and the length expected of the ciphertext.
        size_t size, encrypted;
        // False where the padding cannot be told from the data and stays: with scheme 3, 5 bytes
        // come back as 16.
        bool comesBack;
    } cases[] = {
        {2, 0, 0, 0, 16, true},  {2, 0, 0, 5, 16, true},  {2, 0, 0, 16, 32, true}, {2, 0, 1, 16, 32, true},
        {2, 1, 1, 5, 16, true},  {2, 0, 2, 5, 16, false}, {2, 0, 2, 16, 16, true}, {2, 0, 3, 0, 0, true},
        {2, 0, 3, 5, 16, false}, {2, 0, 4, 5, 16, false}, {2, 2, 0, 5, 5, true},   {2, 5, 0, 21, 21, true},
        {2, 3, 0, 5, 5, true},   {7, 0, 0, 8, 16, true},  {3, 1, 0, 5, 8, true},   {3, 1, 0, 8, 16, true},
        {3, 1, 0, 16, 32, true}, {3, 1, 1, 16, 32, true}, {3, 0, 3, 8, 8, true},   {12, 0, 0, 5, 5, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.algorithm << ' ' << c.mode << ' ' << c.scheme << ' ' << c.size);
        Box box(c.algorithm, c.mode);
        box.settings.m_paddingScheme = c.scheme;
        const std::string plain = sample(c.size), encrypted = box.encrypt(plain), back = box.decrypt(encrypted);
        EXPECT_EQ(c.encrypted, encrypted.size());
        // Compares just the beginning, since padding that stays follows the data.
        EXPECT_TRUE(back.compare(0, c.size, plain) == 0);
        EXPECT_EQ(c.comesBack ? c.size : c.encrypted, back.size());
    }
}

TEST(CryptPadding, KeepsDataWhosePaddingIsWrong) {
    Box box(2, 0);
    box.settings.m_paddingScheme = Settings::kZeros;
    std::string plain(32, 'a');
    // The last byte claims three bytes of padding, but the two before it are 'a'. The 32 bytes
    // fill two blocks, so zero padding adds nothing and the claim stands at the end of the
    // ciphertext.
    plain[31] = 3;
    const std::string encrypted = box.encrypt(plain);
    box.settings.m_paddingScheme = Settings::kPkcs7;
    // Wrong padding is no error: the whole 32 bytes come back.
    EXPECT_TRUE(plain == box.decrypt(encrypted));
    // 31 bytes are not a whole number of blocks, which is an error.
    EXPECT_EQ("failed", box.decrypt(encrypted.substr(1)));
}

TEST(CryptPadding, LegacyBlowfishKnowsNoStreamModes) {
    // This algorithm takes whole blocks of 8 bytes even in a stream mode and does not pad there,
    // so 5 bytes fail and 8 work.
    Box box(3, Settings::kCfb);
    EXPECT_EQ("failed", box.encrypt("12345"));
    EXPECT_TRUE("12345678" == box.decrypt(box.encrypt("12345678")));
}

TEST(CryptAll, AppendsToItsInput) {
    for (const auto& [algorithm, mode] : kAll) {
        SCOPED_TRACE(testing::Message() << algorithm << ' ' << mode);
        Box box(algorithm, mode);
        const std::string plain = sample(100), encrypted = box.encrypt(plain);
        DataBuffer buffer;
        // Asks for just the room the plaintext needs, so that appending has to grow the buffer
        // that is still being read.
        buffer.reallocate(100);
        put(buffer, plain);
        EXPECT_TRUE(box.crypt->encryptAll(box.settings, buffer, buffer, box.log));
        // The plaintext stays in front. The ciphertext equals that of the first call, so no state
        // of one message reaches the next.
        EXPECT_TRUE(plain + encrypted == stringOf(buffer));
    }
}

// ---- Authentication ----

const char kGcmKey[] = "feffe9928665731c6d6a8f9467308308";
// 60 bytes, so the last block has just 12 of its 16.
const char kGcmPlain[] =
    "d9313225f88406e5a55909c5aff5269a86a7a9531534f7da2e4c303d8a318a721c3c0c95956809532fcf0e2449a6b525b16aedf5aa0de657ba"
    "637b39";
const char kGcmAad[] = "feedfacedeadbeeffeedfacedeadbeefabaddad2";

// One published GCM case, all in hex, with the tag kept apart from the ciphertext.
struct Sealed {
    const char *key, *iv, *aad, *plain, *cipher, *tag;
};

// The IVs have 12, 8 and 60 bytes. GCM uses one of 12 bytes directly and hashes any other length
// into its first counter, so both ways are covered. The first case has no data at all and checks
// the tag alone.
const Sealed kGcmVectors[] = {
    {"00000000000000000000000000000000", "000000000000000000000000", "", "", "", "58e2fccefa7e3061367f1d57a4e7455a"},
    {kGcmKey, "cafebabefacedbaddecaf888", kGcmAad, kGcmPlain,
     "42831ec2217774244b7221b784d0d49ce3aa212f2c02a4e035c17e2329aca12e21d514b25466931c7d8f6a5aac84aa051ba30b396a0aac973"
     "d"
     "58e091",
     "5bc94fbc3221a5db94fae95ae7121a47"},
    {kGcmKey, "cafebabefacedbad", kGcmAad, kGcmPlain,
     "61353b4c2806934a777ff51fa22a4755699b2a714fcdc6f83766e5f97b6c742373806900e49f24b22b097544d4896b424989b5e1ebac0f07c"
     "2"
     "3f4598",
     "3612d2e79e3b0785561be14aaca2fccb"},
    {kGcmKey,
     "9313225df88406e555909c5aff5269aa6a7a9538534f7da1e4c303d2a318a728c3c0c95156809539fcf0e2429a6b525416aedbf5a0de6a57a"
     "6"
     "37b39b",
     kGcmAad, kGcmPlain,
     "8ce24998625615b603a033aca13fb894be9112a5c3a211a8ba262a3cca7e2ca701e4a9a4fba43c90ccdcb281d48c7c6fd62875d2aca417034"
     "c"
     "34aee5",
     "619cc5aefffe0bfa462af43c1699d050"},
    {"feffe9928665731c6d6a8f9467308308feffe9928665731c6d6a8f9467308308", "cafebabefacedbaddecaf888", kGcmAad, kGcmPlain,
     "522dc1f099567d07f47f37a32a84427d643a8cdcbfe5c0c97598a2bd2555d1aa8cb08e48590dbb3da7b08b1056828838c5f61e6393ba7a0ab"
     "c"
     "c9f662",
     "76fc6ece0f4e1768cddf8853bb2d551b"}};

TEST_P(Crypt, SealsWithGcm) {
    LogNull log;
    for (const Sealed& v : kGcmVectors) {
        SCOPED_TRACE(v.tag);
        DataBuffer key, iv, aad, plain, cipher, tag, back;
        put(key, fromHex(v.key));
        put(iv, fromHex(v.iv));
        put(aad, fromHex(v.aad));
        put(plain, fromHex(v.plain));
        // Unlike encryptAll, this call replaces the output. The call below with plain as input and
        // output shows it: plain then equals the ciphertext, with nothing in front.
        ASSERT_TRUE(_zvCrypt::aesGcmEncrypt(key, iv, aad, plain, cipher, tag, log));
        EXPECT_TRUE(fromHex(v.cipher) == stringOf(cipher));
        EXPECT_TRUE(fromHex(v.tag) == stringOf(tag));
        EXPECT_TRUE(_zvCrypt::aesGcmDecrypt(key, iv, aad, cipher, tag, back, log));
        EXPECT_TRUE(back.equals(plain));
        EXPECT_TRUE(_zvCrypt::aesGcmEncrypt(key, iv, aad, plain, plain, tag, log));
        EXPECT_TRUE(plain.equals(cipher));
        // Cuts the tag from 16 bytes to 12, the shortest accepted. One byte less is refused even
        // though the bytes left are right.
        tag.shorten(4);
        EXPECT_TRUE(_zvCrypt::aesGcmDecrypt(key, iv, aad, cipher, tag, back, log));
        tag.shorten(1);
        EXPECT_FALSE(_zvCrypt::aesGcmDecrypt(key, iv, aad, cipher, tag, back, log));
        // back still held the plaintext of the call before, and a refusal must empty it.
        EXPECT_TRUE(back.empty());
    }
}

TEST_P(Crypt, SealsWithChaCha20Poly1305) {
    // Algorithm 12 in this mode is the AEAD of RFC 8439, and the key, nonce, additional data and
    // text are its example.
    Box box(12, Settings::kAead);
    put(box.settings.m_secretKey, fromHex("80843d7cfac1582c4b10a3d91a15ca33626c820eb794b6c91c3c1e49eaad21a3"));
    const std::string nonce = fromHex("070000004041424344454647");
    box.settings.setIV2(reinterpret_cast<const unsigned char*>(nonce.data()), 12);
    put(box.settings.m_aad, fromHex("50515253c0c1c2c3c4c5c6c7"));
    const std::string encrypted = box.encrypt(
        "Ladies and Gentlemen of the class of '99: If I could offer you only one tip for the future, sunscreen would "
        "be "
        "it.");
    EXPECT_TRUE(
        fromHex("d31a8d34648e60db7b86afbc53ef7ec2a4aded51296e08fea9e2b5a736ee62d63dbea45e8ca9671282fafb69da92728b"
                "1a71de0a9e060b2905d6a5b67ecd3b3692ddbd7f2d778b8c9803aee328091b58fab324e4fad675945585808b4831d7bc"
                "3ff4def08e4b7a9de576d26586cec64b6116") == encrypted);
    // The tag is left in the settings, so the ciphertext above is exactly as long as the text.
    EXPECT_TRUE(fromHex("1ae10b594f09e26a7e902ecbd0600691") == box.tag());
}

TEST_P(Crypt, RefusesWhatWasChanged) {
    for (const auto& [algorithm, mode] : {std::pair{2, 6}, {4, 6}, {12, 7}}) {
        SCOPED_TRACE(algorithm);
        Box box(algorithm, mode);
        put(box.settings.m_aad, "header");
        // The declarations run from left to right, so the tag is read after the encryption that
        // made it. The copy is needed because m_authTag is overwritten below.
        const std::string plain = sample(100), encrypted = box.encrypt(plain), tag = box.tag();
        EXPECT_TRUE(plain == box.decrypt(encrypted));
        // The first, a middle and the last byte, so no part of the message escapes the tag. Box
        // also reports a failure that left decrypted bytes in the output.
        for (size_t i : {0, 50, 99}) {
            std::string forged = encrypted;
            forged[i] ^= 1;
            EXPECT_EQ("failed", box.decrypt(forged));
        }
        // Tags that are too short, missing, of the right length but unrelated, too long though
        // they begin correctly, and wrong in one bit of the last byte.
        for (const std::string& wrong : {tag.substr(0, 11), std::string(), std::string(16, '\xFF'), tag + "x",
                                         tag.substr(0, 15) + static_cast<char>(tag[15] ^ 1)}) {
            put(box.settings.m_authTag, wrong);
            EXPECT_EQ("failed", box.decrypt(encrypted));
            // An empty message needs its tag checked too, although there is nothing to decrypt.
            EXPECT_EQ("failed", box.decrypt(""));
        }
        // The right tag goes back first, so the changed header alone can cause the failure.
        put(box.settings.m_authTag, tag);
        put(box.settings.m_aad, "Header");
        EXPECT_EQ("failed", box.decrypt(encrypted));
    }
}

TEST(CryptGcm, TakesTwelveZeroBytesWithoutAnIv) {
    Box box(2, Settings::kGcm), same(2, Settings::kGcm);
    box.settings.m_iv.clear();
    box.settings.m_ivLength = 0;
    // The eleven zeros written here and the one that ends the literal make twelve.
    same.settings.setIV2(reinterpret_cast<const unsigned char*>("\0\0\0\0\0\0\0\0\0\0\0"), 12);
    EXPECT_TRUE(box.encrypt("text") == same.encrypt("text"));
    // The encryption wrote the IV it chose into the settings, where 16 bytes are stored although
    // 12 count.
    EXPECT_EQ(12u, box.settings.m_ivLength);
    EXPECT_EQ(16u, box.settings.m_iv.getSize());
}

// As a connection does it: keyed once, with a new IV for every record.
TEST_P(Crypt, SealsRecordByRecord) {
    for (const auto& [algorithm, mode] : {std::pair{2, 6}, {12, 7}}) {
        // box is keyed once and runs through both records, while whole encrypts each record afresh
        // for comparison.
        Box box(algorithm, mode), whole(algorithm, mode);
        _zvCryptContext context;
        ASSERT_TRUE(box.crypt->_initCrypt(true, box.settings, &context, box.log));
        for (const char* iv : {"first record", "next  record"}) {
            DataBuffer out;
            // Data is refused until the setup for a record has run. In the second round this shows
            // that the finalizing call ended the first record and that its state cannot be used
            // on.
            EXPECT_FALSE(box.crypt->encryptSegment(&context, box.settings,
                                                   reinterpret_cast<const unsigned char*>("text"), 4, out, box.log));
            for (Box* b : {&box, &whole}) b->settings.setIV2(reinterpret_cast<const unsigned char*>(iv), 12);
            // Has to follow the new IV, which it takes from the settings. GCM and the AEAD mode
            // have their own setup and finalizing calls.
            EXPECT_TRUE(mode == 6 ? box.crypt->gcm_encrypt_setup(context, box.settings, box.log)
                                  : box.crypt->aead_encrypt_setup(context, box.settings, box.log));
            // Pieces of 20 bytes end inside a block of 16, so the rest of the key stream and of
            // the authentication must be carried over.
            for (int i = 0; i < 3; i++) {
                EXPECT_TRUE(box.crypt->encryptSegment(&context, box.settings,
                                                      reinterpret_cast<const unsigned char*>("twenty bytes of text"),
                                                      20, out, box.log));
            }
            EXPECT_TRUE(mode == 6 ? box.crypt->gcm_encrypt_finalize(context, box.settings)
                                  : box.crypt->aead_encrypt_finalize(context, box.settings, box.log));
            // Encrypts with whole first, so that the tags compared next belong to the same record.
            EXPECT_TRUE(whole.encrypt("twenty bytes of texttwenty bytes of texttwenty bytes of text") == stringOf(out));
            EXPECT_TRUE(whole.tag() == box.tag());
        }
    }
}

// ---- Long messages ----

// Every length around the steps of the fast code gives what the portable code gives, and comes back.
TEST(CryptVariants, GiveTheSame) {
    for (const auto& [algorithm, mode] : {std::pair{2, 0}, {2, 1}, {2, 2}, {2, 3}, {2, 6}, {12, 0}, {12, 7}}) {
        SCOPED_TRACE(testing::Message() << algorithm << ' ' << mode);
        Box box(algorithm, mode);
        // The counter's lower half overflows on the way.
        box.settings.setIV2(reinterpret_cast<const unsigned char*>("iv______\xff\xff\xff\xff\xff\xff\xff\xfc"), 16);
        // The lengths lie around multiples of 16 up to 1024, with some long ones added. In counter
        // mode the IV ends in fc, so the blocks use fc, fd, fe and ff, and the fifth block carries
        // into the upper half. Lengths from 65 on reach it.
        for (size_t n : {1,   15,  16,  17,  63,  64,   65,   127,  128,  129,  255,
                         256, 257, 511, 512, 513, 1023, 1024, 1025, 1536, 3000, 20011}) {
            const std::string plain = sample(n);
            CpuFeatures::forcePortable(true);
            // The portable tag is copied here because the second encryption replaces the one in
            // the settings.
            const std::string encrypted = box.encrypt(plain), tag = box.tag();
            // Switched back before the first assertion, so a test that ends early does not leave
            // the portable code forced.
            CpuFeatures::forcePortable(false);
            ASSERT_TRUE(encrypted == box.encrypt(plain)) << n;
            ASSERT_TRUE(tag == box.tag()) << n;
            // Decrypts the portable ciphertext with the processor's code, so the two also
            // understand each other.
            ASSERT_TRUE(plain == box.decrypt(encrypted)) << n;
        }
    }
}

TEST_P(Crypt, ChunksMakeTheWholeMessage) {
    const std::string plain = sample(1000);
    for (const auto& [algorithm, mode] : kAll) {
        Box box(algorithm, mode);
        std::string encrypted = box.encrypt(plain);
        // In chunks this mode puts the tag behind the ciphertext, while GCM leaves it in the
        // settings.
        if (mode == Settings::kAead) encrypted += box.tag();
        // Sizes below, at and between the block lengths, and one above the message, which makes a
        // single last chunk.
        for (size_t size : {1, 7, 16, 30, 64, 333, 999, 2000}) {
            SCOPED_TRACE(testing::Message() << algorithm << ' ' << mode << " in chunks of " << size);
            // Goes before the decryption, which needs the tag this encryption leaves in the
            // settings.
            EXPECT_TRUE(encrypted == box.chunks(true, plain, size));
            EXPECT_TRUE(plain == box.chunks(false, encrypted, size));
        }
        // Without authentication a changed byte gives changed text and no failure.
        if (!box.settings.isAeadMode()) continue;
        encrypted[500] ^= 1;
        EXPECT_EQ("failed", box.chunks(false, encrypted, 30));
        // Five bytes are less than a tag, so there is no message to take from them.
        EXPECT_EQ("failed", box.chunks(false, "short", 3));
    }
}

TEST(CryptChunks, AnEmptyLastOneHasThePadding) {
    Box box(2, Settings::kCbc);
    _zvCryptContext context;
    // The IV goes in before the key here and after it in Box::chunks, so both orders have to work.
    context.loadInitialIv(16, box.settings);
    box.crypt->_initCrypt(true, box.settings, &context, box.log);
    DataBuffer in, out, nothing;
    put(in, sample(30));
    // The bytes that do not fill a block after each chunk of 30: 30 = 16 + 14, 60 = 48 + 12, 90 =
    // 80 + 10 and 120 = 112 + 8.
    const unsigned int held[] = {14, 12, 10, 8};
    for (unsigned int n : held) {
        EXPECT_TRUE(box.crypt->encryptChunk(context, box.settings, false, in, out, box.log));
        EXPECT_EQ(n, context.m_carry.getSize());
    }
    // Eight bytes are left, which complete the block being held: 128 bytes in all.
    in.shorten(22);
    EXPECT_TRUE(box.crypt->encryptChunk(context, box.settings, false, in, out, box.log));
    EXPECT_TRUE(box.crypt->encryptChunk(context, box.settings, true, nothing, out, box.log));
    // 128 bytes of data and one block made of padding alone.
    EXPECT_EQ(144u, out.getSize());
}

// Gives few bytes at a time, and none at every other read; fails at a position.
class HaltingSource : public _zvMemoryDataSource {
  public:
    bool _readSource(char* buf, unsigned int max, unsigned int& got, bool& eof, _zvIoParams& params,
                     unsigned int waitMs, LogBase& log) override {
        // Set before the early returns, so a pause is seen as no bytes and not as a leftover
        // count.
        got = 0;
        if (_getCurIdx64() >= failAt) return false;
        // Alternates between true and false. A pausing read succeeds without data and leaves eof
        // alone, so the caller must not take it for the end.
        if ((m_pauses = !m_pauses)) return true;
        // 9999 is no multiple of 16, so reads end inside blocks.
        return _zvMemoryDataSource::_readSource(buf, max < 9999 ? max : 9999, got, eof, params, waitMs, log);
    }
    // 2^40 lies far behind the end of these sources, so nothing fails unless a test sets it.
    long long failAt = 1LL << 40;

  private:
    bool m_pauses = false;
};

TEST(CryptStreams, EqualWholeMessages) {
    for (const auto& [algorithm, mode] : {std::pair{2, 0}, {2, 6}, {12, 7}, {5, 0}}) {
        // No data, one byte, and lengths around multiples of 64000, where the expected output
        // changes below.
        for (size_t n : {0, 1, 63999, 64000, 64001, 128000, 200000}) {
            SCOPED_TRACE(testing::Message() << algorithm << ' ' << mode << ", " << n << " bytes");
            Box box(algorithm, mode);
            const std::string plain = sample(n);
            // An empty source gives empty output without authentication, although encryptAll would
            // write a block of padding in CBC. The authenticated modes still have to produce a
            // tag.
            std::string expected = n || mode >= Settings::kGcm ? box.encrypt(plain) : "";
            // This mode writes the tag behind the ciphertext only above 64000 bytes. Up to that
            // length it stays in the settings, and decrypting must manage both.
            if (mode == Settings::kAead && n > 64000) expected += box.tag();
            HaltingSource source;
            source.initializeMemSource(plain.data(), static_cast<unsigned int>(n));
            DataBuffer encrypted, back;
            OutputDataBuffer encryptedOut(&encrypted), backOut(&back);
            _zvIoParams io;
            // The size given is far above what the source has, so the end of the source must end
            // the message.
            EXPECT_TRUE(box.crypt->encryptSourceToOutput(box.settings, source, 1 << 30, encryptedOut, io, box.log));
            EXPECT_TRUE(expected == stringOf(encrypted));

            // The bytes behind the ciphertext stand for other data in the same source. Decrypting
            // is told where to stop, and the position checked at the end shows that it read
            // nothing further.
            const std::string stored = stringOf(encrypted) + "what follows";
            source.initializeMemSource(stored.data(), static_cast<unsigned int>(stored.size()));
            EXPECT_TRUE(
                box.crypt->decryptSourceToOutput(box.settings, source, encrypted.getSize(), backOut, io, box.log));
            EXPECT_TRUE(plain == stringOf(back));
            EXPECT_EQ(encrypted.getSize(), source._getCurIdx64());
        }
    }
}

class FullDisk : public _zvOutput {
  public:
    // Refuses every write, as a full disk would.
    bool _writeBytes(const char*, unsigned int, _zvIoParams&, LogBase&) override { return false; }
};

TEST(CryptStreams, TellFailures) {
    Box box(2, Settings::kCbc);
    const std::string plain = sample(200000);
    HaltingSource source;
    // Lies inside the 200000 bytes, so reading fails after part of the message has been handled.
    source.failAt = 150000;
    source.initializeMemSource(plain.data(), 200000);
    DataBuffer out;
    OutputDataBuffer sink(&out);
    FullDisk fullDisk;
    _zvIoParams io;
    EXPECT_FALSE(box.crypt->encryptSourceToOutput(box.settings, source, 200000, sink, io, box.log));
    // Out of reach again, so the next failure can come from the output alone. The source has to be
    // rewound, since the first attempt left it in the middle.
    source.failAt = 1 << 30;
    source._rewindDataSource();
    EXPECT_FALSE(box.crypt->encryptSourceToOutput(box.settings, source, 200000, fullDisk, io, box.log));
}

// ---- Settings ----

TEST(SymSettings, RoundTheKeyLength) {
    // The length asked for, the algorithm and the length chosen. Algorithms 2 and 4 go up to the
    // next size (129 to 192). Algorithm 6 goes down to 96 from 100 and stays within 32 and 448.
    // Algorithms 7 and 777 go down to 56, 112 or 168, so 167 gives 112.
    const int cases[][3] = {{0, 2, 128},   {129, 2, 192}, {193, 4, 256},   {100, 6, 96},  {20, 6, 32},
                            {500, 3, 448}, {111, 7, 56},  {167, 777, 112}, {168, 7, 168}, {1000, 8, 1000}};
    for (const auto& c : cases) {
        _zvSymSettings settings;
        EXPECT_EQ(c[2], settings.setKeyLength(c[0], c[1]));
        EXPECT_EQ(c[2], settings.m_keyLength);
    }
}

TEST(SymSettings, KeepSixteenBytesOfTheIv) {
    _zvSymSettings settings;
    DataBuffer iv;
    // Before an IV is set there is nothing to point to.
    EXPECT_EQ(nullptr, settings.getIv64(1));
    for (size_t n : {0, 5, 16, 20}) {
        put(iv, sample(n));
        settings.setIV(iv);
        // Zeros fill a short IV and a long one is cut: 5 bytes are followed by 11 zeros, and of 20
        // the first 16 stay.
        EXPECT_TRUE((sample(n) + std::string(16, '\0')).substr(0, 16) == stringOf(settings.m_iv));
        // Keeps the length that was given, so it is 20 even though 16 bytes are stored.
        EXPECT_EQ(n, settings.m_ivLength);
    }
}

TEST(SymSettings, DropTheFirstBytesOfRc4) {
    Box box(9, Settings::kCbc), dropping(9, Settings::kCbc);
    dropping.settings.m_rc4Drop1536 = true;
    // The first message uses up 1536 bytes of the key stream before "text", which is what the
    // setting skips, so "text" meets the same key stream in both.
    EXPECT_TRUE(box.encrypt(std::string(1536, 'x') + "text").substr(1536) == dropping.encrypt("text"));
}

// ---- Key wrap ----

TEST(KeyWrap, WrapsThePublishedKeys) {
    const char kek[] = "000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f";
    const char data[] = "00112233445566778899aabbccddeeff000102030405060708090a0b0c0d0e0f";
    const struct {
        // How much of kek and data a case uses, in bytes.
        unsigned int kekSize, dataSize;
        // Eight bytes longer than the data: 16 give 24, and 32 give 40.
        const char* wrapped;
    } cases[] = {{16, 16, "1fa68b0a8112b447aef34bd8fb5a7b829d3e862371d2cfe5"},
                 {24, 24, "031d33264e15d33268f24ec260743edce1c6c7ddee725a936ba814915c6762d2"},
                 {32, 32, "28c9f404c4b810f4cbccb35cfb87f8263f5786e2d80ed326cbc7f0e71a99f43bfb988b9b7a02dd21"}};
    LogNull log;
    for (const auto& c : cases) {
        DataBuffer key, plain, wrapped, back;
        put(key, fromHex(kek).substr(0, c.kekSize));
        put(plain, fromHex(data).substr(0, c.dataSize));
        EXPECT_TRUE(_zvCrypt::aesKeyWrap(key, plain, wrapped, log));
        EXPECT_TRUE(fromHex(c.wrapped) == stringOf(wrapped));
        EXPECT_TRUE(_zvCrypt::aesKeyUnwrap(key, wrapped, back, log));
        EXPECT_TRUE(back.equals(plain));
        // One buffer is input and output in both directions, so each call has to finish reading
        // before it replaces the content.
        EXPECT_TRUE(_zvCrypt::aesKeyWrap(key, back, back, log));
        EXPECT_TRUE(_zvCrypt::aesKeyUnwrap(key, back, back, log));
        EXPECT_TRUE(back.equals(plain));
        // One changed bit must break the integrity check of the unwrapping and leave back empty.
        wrapped.getData2()[9] ^= 1;
        EXPECT_FALSE(_zvCrypt::aesKeyUnwrap(key, wrapped, back, log));
        EXPECT_TRUE(back.empty());
    }
    DataBuffer key, bytes, out;
    put(key, sample(16));
    // Data to wrap must be a multiple of 8 bytes and not empty.
    for (size_t n : {0, 7, 12}) {
        put(bytes, sample(n));
        EXPECT_FALSE(_zvCrypt::aesKeyWrap(key, bytes, out, log));
    }
    put(bytes, sample(8));
    // Eight bytes are too few to unwrap, since a single wrapped unit of 8 already takes 16.
    EXPECT_FALSE(_zvCrypt::aesKeyUnwrap(key, bytes, out, log));
    EXPECT_TRUE(_zvCrypt::aesKeyWrap(key, bytes, out, log));
    EXPECT_EQ(16u, out.getSize());
}

// ---- ZIP's counter mode ----

TEST_P(Crypt, CountsInLittleEndianForZip) {
    Box box(2, Settings::kZipCtr);
    // The zip calls below keep their own counter and key stream, so no context is passed.
    box.crypt->_initCrypt(true, box.settings, nullptr, box.log);
    const std::string plain = sample(5000);
    std::string expected = plain;
    // The counter starts at 0xFFFE, low byte first, and is raised before use. The first block gets
    // 255, 255 and the second 0, 0, with nothing carried into the third byte.
    unsigned char counter[16] = {254, 255}, keyStream[16];
    for (size_t i = 0; i < expected.size(); i++) {
        if (i % 16 == 0) {
            // Only the two bytes of the counter carry.
            if (++counter[0] == 0) ++counter[1];
            box.crypt->encryptOneBlock(counter, keyStream);
        }
        expected[i] ^= static_cast<char>(keyStream[i % 16]);
    }
    std::string data = plain;
    unsigned char counter2[16] = {254, 255}, stream[16];
    // 16 says that the key stream block is used up, so the first byte makes a new one.
    unsigned int position = 16;
    // The sizes are 1, 4, 13, 40, 121 and so on, and the last is what remains. i moves on before
    // the next size is worked out. Since the calls end inside blocks, counter2, stream and
    // position must carry the state between them.
    for (size_t i = 0, size = 1; i < data.size(); i += size, size = std::min(size * 3 + 1, data.size() - i)) {
        box.crypt->inPlaceZipCtrEncryptOrDecrypt(reinterpret_cast<unsigned char*>(&data[i]),
                                                 static_cast<unsigned int>(size), counter2, 2, stream, position);
    }
    EXPECT_TRUE(expected == data);
}

// ---- Secrets ----

// Neither the key nor the text, nor the key stream, which is as good as the text.
TEST_P(Crypt, LeavesNoSecretsOnTheStack) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    // The search below needs the data where the compiler normally puts it.
    GTEST_SKIP() << "the sanitizers spread the stack";
#endif
    const std::string plain = sample(2003), key = sample(32);
    for (const auto& [algorithm, mode] : kAll) {
        if (algorithm == 5) continue;
        SCOPED_TRACE(testing::Message() << algorithm << ' ' << mode);
        DataBuffer in, encrypted;
        put(in, plain);
        for (int i = 0; i < 2; i++) {  // the dynamic linker saves registers at a function's first call
            // encryptAll appends, and the key stream is worked out from the start of the buffer.
            encrypted.clear();
            // The copies id and m are needed because a lambda cannot capture structured bindings
            // in C++17. Box is made inside, so that setting the key runs on the watched stack as
            // well.
            runOnOwnStack([&, id = algorithm, m = mode] {
                Box box(id, m);
                EXPECT_TRUE(box.crypt->encryptAll(box.settings, in, encrypted, box.log));
            });
        }
        std::string keyStream = plain;
        // For a stream cipher or a counter mode, plaintext XOR ciphertext is the key stream. For
        // the others the string has no special meaning, and looking for it does no harm.
        for (size_t i = 0; i < plain.size(); i++) keyStream[i] ^= encrypted.byteAt(static_cast<unsigned int>(i));
        EXPECT_FALSE(isOnOwnStack(key.data(), key.size()));
        EXPECT_FALSE(isOnOwnStack(plain.data(), plain.size()));
        EXPECT_FALSE(isOnOwnStack(keyStream.data(), keyStream.size()));
    }
}

// ---- A peer ----

TEST(CryptPeer, OpensslReadsAndWritesTheSame) {
    if (runCommand("openssl version") != 0) GTEST_SKIP() << "no openssl command";
    const struct {
        int algorithm, mode, keyBits;
        const char* name;
    } cases[] = {{2, 0, 192, "aes-192-cbc"}, {2, 1, 128, "aes-128-ecb"},  {2, 2, 256, "aes-256-cfb"},
                 {2, 3, 256, "aes-256-ctr"}, {7, 0, 168, "des-ede3-cbc"}, {7, 5, 112, "des-ede-ofb"},
                 {7, 0, 56, "des-cbc"},      {8, 0, 128, "rc2-cbc"},      {9, 0, 128, "rc4"},
                 {6, 0, 128, "bf-cbc"},      {12, 0, 256, "chacha20"}};
    TempDir dir;
    // 70001 is no multiple of 8 or 16, so the block modes have to pad just as OpenSSL does.
    const std::string plain = sample(70001), in = dir.write("plain", plain), encrypted = dir.path("encrypted");
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Box box(c.algorithm, c.mode, c.keyBits);
        // DES lengths leave out the parity bit of each byte, so 7 bits count per key byte: 168
        // bits are 24 bytes and 56 are 8. Elsewhere 256 bits are 32.
        const size_t keySize = static_cast<size_t>(c.algorithm == 7 ? c.keyBits / 7 : c.keyBits / 8);
        StringBuffer key, iv;
        box.settings.m_secretKey.getEncodedRange("hex", 0, static_cast<unsigned int>(keySize), key);
        // OpenSSL's IV for this cipher has 16 bytes: a counter of 4, here zero, and then the nonce
        // of 12.
        if (c.algorithm == 12) iv.append("00000000");  // the counter
        box.settings.m_iv.getEncodedRange("hex", 0, c.algorithm == 12 ? 12 : box.crypt->m_blockSize, iv);
        // OpenSSL 3 keeps ciphers such as RC4, RC2 and Blowfish in its legacy provider. Once one
        // provider is named, the default one is no longer loaded by itself, so it is named too.
        std::string command = std::string("openssl enc -provider legacy -provider default -") + c.name + " -K " +
                              key.getString() + " -in " + in + " -out " + encrypted;
        // ECB and RC4 have no IV to pass.
        if (c.mode != Settings::kEcb && c.algorithm != 9) command += std::string(" -iv ") + iv.getString();
        std::string printed;
        ASSERT_EQ(0, runCommand(command, &printed)) << printed;
        // The ciphertexts must agree byte for byte, and after that box has to read OpenSSL's own
        // file.
        EXPECT_TRUE(TempDir::read(encrypted) == box.encrypt(plain));
        EXPECT_TRUE(plain == box.decrypt(TempDir::read(encrypted)));
    }
}

}  // namespace
