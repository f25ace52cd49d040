/*
 * Checks that DataBuffer picks a coding by its name, both ways. encodeDB2 writes the text for a
 * named coding, and appendEncoded adds the decoded bytes to what the buffer holds. A name that is
 * no coding is tried as a charset there.
 */
#include <gtest/gtest.h>

#include <string>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"

static std::string encode(const char* name, const std::string& data) {
    StringBuffer out;
    EXPECT_TRUE(DataBuffer::encodeDB2(name, data.data(), data.size(), out)) << name;
    return out.getString();
}

TEST(EncodingNames, Encode) {
    // Read as one big-endian number, these bytes are 0x0102FF, which is the 66303 expected for
    // "decimal".
    const std::string data = "\x01\x02\xFF";
    const char* const cases[][2] = {
        {" Base64 ", "AQL/"},
        {"base64url", "AQL_"},
        {"hex", "0102FF"},
        {"HexLower", "0102ff"},
        {"fingerprint", "01:02:ff"},
        {"declist", "1,2,255"},
        {"decimal", "66303"},
        {"qp", "=01=02=FF"},
        {"url_oauth", "%01%02%FF"},
        {"Base32", "AEBP6==="},
        {"Q", "=?utf-8?Q?=01=02=FF?="},
    };
    for (auto& c : cases) EXPECT_EQ(encode(c[0], data), c[1]) << c[0];

    EXPECT_EQ(encode("base64url", "\xFB"), "-w");
    EXPECT_EQ(encode("qp-40", std::string(50, 'a')), std::string(39, 'a') + "=\r\n" + std::string(11, 'a'));
    // The number in the name is a line width with a lower limit of 10, and the "=" of the soft
    // break counts: nine letters fit.
    EXPECT_EQ(encode("qp-5", std::string(10, 'a')), "aaaaaaaaa=\r\na");
    EXPECT_EQ(encode("qp-x", std::string(75, 'a')), std::string(75, 'a') + "=\r\n");
    // The first 57 bytes fill 76 digits, so the rest starts with the line break and then holds the
    // last three bytes.
    EXPECT_EQ(encode("base64_cr13Entity", std::string(60, 'a')).substr(76), "&#13;\r\nYWFh\r\n");
    EXPECT_EQ(encode("json", "a\"b"), "a\\\"b");
    EXPECT_EQ(encode("decimal", std::string(2, '\0')), "0");
    EXPECT_EQ(encode("uu", "Cat"), "begin 644 file.dat\r\n#0V%T\r\n`\r\nend\r\n");

    StringBuffer out("before");
    EXPECT_FALSE(DataBuffer::encodeDB2("fungerprint", "a", 1, out));
    EXPECT_EQ(out.getSize(), 0u);
}

TEST(EncodingNames, DecodingAppendsWhatWasEncoded) {
    std::string data = "prefix \xC3\xA9 \"quoted\" 0123456789";
    for (const char* name : {"base64", "base64_mime", "modBase64", "base64url", "base32", "base58", "hex", "hexlower",
                             "fingerprint", "url", "qp", "declist", "decimal", "eda", "json", "ascii85", "ascii"}) {
        DataBuffer out;
        ASSERT_TRUE(out.appendEncoded(encode(name, data).c_str(), name)) << name;
        // The second round must leave the first one's bytes alone, hence data twice below.
        ASSERT_TRUE(out.appendEncoded(encode(name, data).c_str(), name)) << name;
        EXPECT_EQ(std::string(reinterpret_cast<const char*>(out.getData2()), out.getSize()), data + data) << name;
    }
}

TEST(EncodingNames, OtherNamesAreCharsets) {
    DataBuffer out;
    EXPECT_TRUE(out.appendEncoded("\xC3\xA9", " UTF-8"));
    EXPECT_TRUE(out.appendEncoded("\xC3\xA9", "windows-1252"));
    EXPECT_TRUE(out.equals2("\xC3\xA9\xE9", 3));
    EXPECT_TRUE(out.appendEncoded("00", "decimal"));
    // The fourth byte compared is the literal's own terminating zero, which matches the zero byte
    // decoded from "00".
    EXPECT_TRUE(out.equals2("\xC3\xA9\xE9", 4));
    EXPECT_FALSE(out.appendEncoded("a", nullptr));
    EXPECT_FALSE(out.appendEncoded("#0V%T", "uu"));
    LogNull log;
    EXPECT_FALSE(StringBuffer("a").decode("nosuchcoding", out, log));
    EXPECT_EQ(out.getSize(), 4u);
}
