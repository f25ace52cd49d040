#include <gtest/gtest.h>

#include "core/buffers/DataBuffer.h"
#include "core/log/DataLog.h"
#include "core/strings/XString.h"

namespace {

TEST(DataLog, ShowsChunksUnderTheirNames) {
    DataLog log;
    DataBuffer data;
    data.appendStr("a b");
    log.append("Sent", data);
    log.append1(nullptr, data, 2);
    log.append1("Received", data, 3);  // nothing left
    log.append("Sent", data);
    XString out;
    log.toString(nullptr, out);
    EXPECT_STREQ(out.getUtf8(), "\r\nSent: a\\x20b\r\nunnamed: b\r\nSent: a\\x20b\r\n");
    log.clear();
    log.append1("unnamed", data, 2);
    out.clear();
    log.toString("HEX", out);
    EXPECT_STREQ(out.getUtf8(), "\r\nunnamed: 62\r\n");
}

TEST(DataLog, TextForms) {
    DataBuffer data;
    data.append("A\0\n \xFF?", 6);
    XString out;
    DataLog::toEscapedString(data, out, 99);
    EXPECT_STREQ(out.getUtf8(), "A\\0\\n\r\n\t\\x20\\xFF\\?");
    out.clear();
    DataLog::toEscapedString(data, out, 3);
    EXPECT_STREQ(out.getUtf8(), "A\\0\r\n\t\\n\r\n\t\\x20\r\n\t\\xFF\r\n\t\\?");
    out.clear();
    DataLog::toEscapedString2(data, out);
    EXPECT_STREQ(out.getUtf8(), "A\\0\n \\xFF?");
    out.clear();
    DataLog::toHex(data, out, 6);
    EXPECT_STREQ(out.getUtf8(), "41000A\r\n\t20FF3F\r\n\t");
}

TEST(DataLog, EscapedFormReadsBack) {
    DataBuffer data, back;
    for (int byte = 0; byte < 256; ++byte) {
        if (byte != '\n') data.appendChar(static_cast<unsigned char>(byte));
    }
    XString text;
    DataLog::toEscapedString(data, text, 10000);
    DataLog::fromEscapedString(text, back);
    EXPECT_TRUE(back.equals(data));
    for (const char* cut : {"\\", "\\x", "\\x4"}) {
        back.clear();
        DataLog::fromEscapedString(XString(cut), back);
        EXPECT_EQ(back.getSize(), 0u);
    }
}

}  // namespace
