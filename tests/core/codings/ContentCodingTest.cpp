/*
 * Checks the codings of ContentCoding against known vectors, by round trips and with malformed
 * input. Base64 gets the most attention, since several implementations of it must agree, digit by
 * digit and also on bytes that are not digits. The helpers turn results into std::string with
 * their full length, so zero bytes take part in the comparisons.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "core/buffers/DataBuffer.h"
#include "core/codings/ContentCoding.h"
#include "core/log/LogNull.h"
#include "core/platform/CpuFeatures.h"
#include "core/strings/StringBuffer.h"
#include "support/Hex.h"

static std::string text(const DataBuffer& b) { return stringOf(b); }
static std::string text(const StringBuffer& s) { return std::string(s.getString(), s.getSize()); }

static std::string base64(const std::string& data) {
    StringBuffer out;
    ContentCoding::encodeBase64_noCrLf(data.data(), data.size(), out);
    return text(out);
}

static std::string fromBase64(const std::string& encoded) {
    DataBuffer out;
    ContentCoding::decodeBase64ToDb(encoded.data(), encoded.size(), out);
    return text(out);
}

// Every length and byte value, in an order without a pattern.
static std::string sample(size_t n) {
    std::string s;
    // The unsigned product wraps modulo 2^32, and the top byte is taken because the low bits of
    // such a generator repeat quickly. Each call starts again at x = 1, so a shorter sample is a
    // prefix of a longer one, and the first byte is 0.
    for (unsigned int i = 0, x = 1; i < n; i++, x = x * 1664525 + 1013904223) s += static_cast<char>(x >> 24);
    return s;
}

TEST(Base64, AgreesWithTheStandard) {
    const char* const vectors[][2] = {{"", ""},
                                      {"f", "Zg=="},
                                      {"fo", "Zm8="},
                                      {"foo", "Zm9v"},
                                      {"foob", "Zm9vYg=="},
                                      {"fooba", "Zm9vYmE="},
                                      {"foobar", "Zm9vYmFy"}};
    for (auto& v : vectors) {
        EXPECT_EQ(base64(v[0]), v[1]);
        EXPECT_EQ(fromBase64(v[1]), v[0]);
    }
    StringBuffer urlSafe;
    ContentCoding::encodeModBase64_noCrLf("\xFB\xFF", 2, urlSafe);
    EXPECT_STREQ(urlSafe.getString(), "-_8=");
}

TEST(Base64, FastAndPortableCodeAgree) {
    for (size_t n = 0; n < 300; n++) {
        const std::string encoded = base64(sample(n));
        // The switches act on the calls that follow, not on one call, so each is set back before
        // the next variant runs.
        CpuFeatures::forcePortable(true);
        ASSERT_EQ(base64(sample(n)), encoded);
        ASSERT_EQ(fromBase64(encoded), sample(n)) << n;
        CpuFeatures::forcePortable(false);
        ASSERT_EQ(fromBase64(encoded), sample(n)) << n;
        CpuFeatures::leaveOutAvx512(true);
        ASSERT_EQ(base64(sample(n)), encoded);
        ASSERT_EQ(fromBase64(encoded), sample(n)) << n;
        CpuFeatures::leaveOutAvx512(false);
    }
    // Every byte value at every place of a block: only digits count.
    const std::string text = base64(sample(72));
    // One counter covers both loops: c / 256 is the place, and the cast keeps the low eight bits
    // as the value. So 300 puts byte 44 at place 1. The text has 96 digits, of which the first 64
    // are changed in turn.
    for (int c = 0; c < 256 * 64; c++) {
        std::string changed = text;
        changed[c / 256] = static_cast<char>(c);
        const std::string fast = fromBase64(changed);
        CpuFeatures::forcePortable(true);
        ASSERT_EQ(fast, fromBase64(changed)) << c;
        CpuFeatures::forcePortable(false);
        CpuFeatures::leaveOutAvx512(true);
        ASSERT_EQ(fast, fromBase64(changed)) << c;
        CpuFeatures::leaveOutAvx512(false);
    }
}

TEST(Base64, DecodesTolerantly) {
    const std::string clean = base64(sample(90));
    for (size_t at = 0; at <= clean.size(); at++) {
        std::string dirty = clean;
        dirty.insert(at, at % 2 ? "\r\n" : " .-\xFF");
        // What stands between the digits is passed over, but the first "=" ends the data, so the
        // four digits after it must not show up.
        ASSERT_EQ(fromBase64(dirty + "=AAAA"), sample(90)) << at;
    }
    DataBuffer own;
    own.append(clean.data(), clean.size());
    // Source and target are the same buffer here, so the digits must survive until they have been
    // read.
    ContentCoding::decodeBase64ToDb(own.getData2(), own.getSize(), own);
    EXPECT_EQ(text(own), sample(90));
    EXPECT_EQ(fromBase64("=AAAA"), "");
    EXPECT_EQ(fromBase64("Zg"), "f");
    EXPECT_EQ(fromBase64(std::string("Zm9v\0Zm9v", 9)), "foo");
}

TEST(Base64, BreaksLines) {
    auto lines = [](unsigned int n, unsigned int lineLength) {
        ContentCoding coding;
        coding.setLineLength(lineLength);
        StringBuffer out("x");
        coding.encodeBase64(sample(n).data(), n, out);
        std::string expected = "x", encoded = base64(sample(n));
        // The width is at least 10 and is rounded up to a multiple of four, so that no group of
        // four digits is split: 5 becomes 12, while 76 and 5000 stay. The last line ends with a
        // line break too.
        const size_t width = (std::max(lineLength, 10u) + 3) / 4 * 4;
        for (size_t i = 0; i < encoded.size(); i += width) expected += encoded.substr(i, width) + "\r\n";
        EXPECT_EQ(text(out), expected) << n << " bytes, " << lineLength;
    };
    for (unsigned int n : {1u, 56u, 57u, 58u, 114u, 3071u, 3072u, 3073u, 20000u}) {
        lines(n, 76);
        lines(n, 5);
        lines(n, 5000);
    }
    StringBuffer entities;
    ContentCoding().encodeBase64_crEntity(sample(114).data(), 114, entities);
    // The first line can be computed from sample(57) because that is a prefix of sample(114) and
    // 57 is a multiple of three. The entity stands between the lines, not after the last.
    EXPECT_EQ(text(entities), base64(sample(57)) + "&#xD;\r\n" + base64(sample(114)).substr(76) + "\r\n");
}

TEST(Base64, Recognises) {
    EXPECT_TRUE(ContentCoding::isBase64("Zm9v\r\nYg==", 10));
    EXPECT_FALSE(ContentCoding::isBase64("Zm-v", 4));
    // validateBase64 also lets the URL-safe digits pass, which isBase64 refuses.
    EXPECT_TRUE(ContentCoding::validateBase64("Zm-v", 4));
    EXPECT_FALSE(ContentCoding::validateBase64("Zm\x80v", 4));
    EXPECT_TRUE(ContentCoding::isBase64_utf16LE("\xFF\xFEZ\0m\0", 6));
    EXPECT_FALSE(ContentCoding::isBase64_utf16LE("\xFF\xFEZ\1m\0", 6));
}

TEST(Base32, EncodesAndDecodes) {
    const char* const vectors[][2] = {{"f", "MY======"},    {"fo", "MZXQ===="},    {"foo", "MZXW6==="},
                                      {"foob", "MZXW6YQ="}, {"fooba", "MZXW6YTB"}, {"foobar", "MZXW6YTBOI======"}};
    for (auto& v : vectors) {
        StringBuffer encoded;
        DataBuffer decoded;
        ContentCoding::encodeBase32_noCrLf(v[0], strlen(v[0]), encoded);
        EXPECT_STREQ(encoded.getString(), v[1]);
        ContentCoding::decodeBase32(v[1], decoded);
        EXPECT_EQ(text(decoded), v[0]);
    }
    DataBuffer loose;
    // Small letters count as digits, and the hyphen, the line break and the 1, which is no base32
    // digit, change nothing. The second call appends its "f".
    ContentCoding::decodeBase32("mzxw6-YTB\r\nO1I", loose);
    ContentCoding::decodeBase32("MY=======", loose);  // one "=" too many
    EXPECT_EQ(text(loose), "foobarf");
}

TEST(Base58, EncodesAndDecodes) {
    LogNull log;
    // Each leading zero byte is written as a "1" of its own, since the number alone would lose it;
    // the value 1 is the digit "2".
    const std::string vectors[][2] = {
        {std::string("\0\0\1", 3), "112"},
        {std::string(4, '\0'), "1111"},
        {"Hello World!", "2NEpo7TZRRrLZSi2U"},
        {"The quick brown fox jumps over the lazy dog.",
         "USm3fpXnKG5EUBx2ndxBDMPVciP5hGey2Jh4NDv6gmeo1LkMeiKrLJUUBk6Z"},
    };
    for (auto& v : vectors) {
        StringBuffer encoded;
        DataBuffer decoded;
        EXPECT_TRUE(ContentCoding::encodeBase58(v[0].data(), v[0].size(), encoded));
        EXPECT_EQ(text(encoded), v[1]);
        EXPECT_TRUE(ContentCoding::decodeBase58(v[1].c_str(), decoded, log));
        EXPECT_EQ(text(decoded), v[0]);
    }
    for (size_t n = 1; n < 200; n++) {
        StringBuffer encoded;
        DataBuffer decoded;
        ContentCoding::encodeBase58(sample(n).data(), n, encoded);
        ContentCoding::decodeBase58(encoded.getString(), decoded, log);
        ASSERT_EQ(text(decoded), sample(n)) << n;
    }
    DataBuffer out;
    EXPECT_FALSE(ContentCoding::decodeBase58("20", out, log));
    EXPECT_FALSE(ContentCoding::decodeBase58("2\xC3\xA9", out, log));
    // The "2" before the wrong character must not leave a byte behind.
    EXPECT_TRUE(out.empty());
}

TEST(Ascii85, EncodesAndDecodes) {
    LogNull log;
    auto decode = [&log](const char* encoded, DataBuffer& out) {
        return ContentCoding::decodeAscii85(StringBuffer(encoded), out, log);
    };
    for (size_t n = 1; n < 300; n++) {
        StringBuffer encoded;
        DataBuffer decoded;
        ContentCoding::encodeAscii85(sample(n).data(), n, encoded);
        ASSERT_TRUE(decode(encoded.getString(), decoded));
        ASSERT_EQ(text(decoded), sample(n)) << n;
    }
    DataBuffer out;
    EXPECT_TRUE(decode(" <~9jqo^ Bl\nbD-z~>rest", out));
    EXPECT_EQ(text(out), std::string("Man is d\0\0\0\0", 12));
    // The reasons differ: "v" lies beyond the last digit "u", "~" lacks its closing bracket, and z
    // may not stand inside a group. The third text is one more than the largest 32-bit value, and
    // "uuuu" also exceeds it once filled up to five digits.
    for (const char* wrong : {"v", "~", "s8W-\"", "uuuu", "abz"}) EXPECT_FALSE(decode(wrong, out)) << wrong;
}

TEST(Base43, EncodesAndDecodes) {
    for (size_t n = 1; n < 300; n++) {
        StringBuffer encoded;
        DataBuffer decoded;
        ContentCoding::encodeEda(sample(n).data(), n, encoded);
        // Two bytes take three characters and a single last byte takes two, so three bytes give
        // five.
        ASSERT_EQ(encoded.getSize(), (3 * n + 1) / 2);
        ContentCoding::decodeEda(encoded.getString(), encoded.getSize(), decoded);
        ASSERT_EQ(text(decoded), sample(n)) << n;
    }
}
