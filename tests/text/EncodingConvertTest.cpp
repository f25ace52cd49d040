/*
 * Converts short texts from one code page to another and compares the bytes that come out with the
 * expected ones. The pairs cover UTF-8, UTF-16 and UTF-32 in both byte orders, single-byte and
 * double-byte pages, and encodings that switch their state by escape sequences. Every pair gets a
 * new converter, so no state passes from one to the next.
 */
#include "text/EncodingConvert.h"

#include <gtest/gtest.h>
#include <string>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"

namespace {

std::string toString(const DataBuffer& bytes) {
    return std::string(reinterpret_cast<const char*>(bytes.getData2()), bytes.getSize());
}

struct Result {
    std::string bytes;
    bool ok;
    bool hadErrors;
};

Result convert(EncodingConvert& converter, int from, int to, const std::string& text) {
    DataBuffer out;
    LogNull log;
    const bool ok = converter.EncConvert(from, to, reinterpret_cast<const unsigned char*>(text.data()),
                                         static_cast<unsigned int>(text.size()), out, log);
    return {toString(out), ok, converter.m_hadErrors};
}

std::string convert(int from, int to, const std::string& text) {
    EncodingConvert converter;
    return convert(converter, from, to, text).bytes;
}

TEST(EncodingConvert, ConvertsBetweenPages) {
    struct Case {
        int from, to;
        std::string text, expected;
    };
    // The length 6 is needed, as a C string would end at the first zero byte, behind the A.
    const std::string utf8 = "A\xC3\xA9\xE2\x82\xAC", utf16 = std::string("A\0\xE9\0\xAC\x20", 6);
    // U+1F600 needs four bytes in UTF-8; in UTF-32 it is 00 F6 01 00 with the low byte first, and
    // 00 01 F6 00 the other way round.
    for (const Case& c : {
             Case{65001, 1200, utf8, utf16},
             Case{1200, 65001, utf16, utf8},
             Case{65001, 1252, utf8, "A\xE9\x80"},
             Case{1252, 65001, "A\xE9\x80", utf8},
             Case{65001, 1201, utf8, std::string("\0A\0\xE9\x20\xAC", 6)},
             Case{65001, 12000, "\xF0\x9F\x98\x80", std::string("\0\xF6\x01\0", 4)},
             Case{12001, 65001, std::string("\0\x01\xF6\0", 4), "\xF0\x9F\x98\x80"},
             Case{65001, 932, "日本", "\x93\xFA\x96\x7B"},
             Case{65001, 50220, "日本", "\x1B$BF|K\\\x1B(B"},
             Case{50220, 65001, "\x1B$BF|K\\\x1B(B", "日本"},
             Case{65001, 65000, "日本", "+ZeVnLA-"},
         }) {
        EXPECT_EQ(convert(c.from, c.to, c.text), c.expected) << c.from << " to " << c.to;
    }
}

}  // namespace
