/*
 * Checks uuencoded blocks: the exact text written, a round trip over many lengths, and what the
 * reader accepts from loosely formed input. A Uu object keeps the file name of the block it
 * decoded, so the tests ask it after decoding. The functions for several blocks fill two parallel
 * arrays instead, one of data and one of names.
 */
#include <gtest/gtest.h>

#include <string>

#include "core/buffers/DataBuffer.h"
#include "core/codings/Uu.h"
#include "core/containers/ExtPtrArray.h"
#include "core/log/LogNull.h"

// Empty data writes nothing at all, not even a begin line. A blank mode and a missing name become
// 644 and file.dat. The first character of a data line is its byte count plus 32: "#" is 35, so 3
// bytes, and Cat gives the 6-bit values 16, 54, 5 and 52, written as 0V%T.
TEST(Uu, Encodes) {
    DataBuffer data;
    StringBuffer out;
    Uu::uu_encode(data, "", "", out);
    EXPECT_EQ(out.getSize(), 0u);
    data.appendStr("Cat");
    Uu::uu_encode(data, " ", nullptr, out);
    EXPECT_STREQ(out.getString(), "begin 644 file.dat\r\n#0V%T\r\n`\r\nend\r\n");
    out.clear();
    data.clear();
    // 46 bytes are one more than a line holds: "M" is 77 and so 45 bytes, in 15 groups of four,
    // and "!" announces the one left over. A 6-bit zero is written as a space at the start of a
    // group and as a backtick elsewhere.
    data.appendCharN(0, 46);
    Uu::uu_encode(data, "600", "a b", out);
    const std::string full = "M" + std::string(15 * 4, '`');
    std::string zeros = full;
    for (size_t i = 1; i < zeros.size(); i += 4) zeros[i] = ' ';
    EXPECT_EQ(out.getString(), "begin 600 a b\r\n" + zeros + "\r\n! ```\r\n`\r\nend\r\n");
}

// The data grows by one byte per pass, so the lengths cover each remainder modulo 3 and both sides
// of the 45-byte line limit.
TEST(Uu, RoundTripsEveryLength) {
    DataBuffer data, back;
    for (int n = 1; n < 200; n++) {
        data.appendChar(static_cast<unsigned char>(n * 37));
        StringBuffer text;
        Uu::uu_encode(data, "600", "a b.txt", text);
        Uu uu;
        back.clear();
        ASSERT_TRUE(uu.uu_decode(text, back));
        ASSERT_TRUE(back.equals(data)) << n;
        ASSERT_STREQ(uu.uu_getFilename(), "a b.txt");
    }
}

TEST(Uu, ReadsLooseBlocks) {
    const struct {
        const char* text;
        bool findBegin, ok;
        const char *data, *name;
    } cases[] = {
        {"#0V%T\n`\n", false, true, "Cat", ""},
        {"#0V%T\n`\n", true, false, "", ""},
        {"hello\nBEGIN\t0600\ta b\n#0V%T\n \nx", true, true, "Cat", "a b"},
        {"begin 600 x\n#0V%T\nend\n", false, true, "Cat", "x"},
        {"begin 600 x\r\n#0V\r\n", false, true, "C`", "x"},
        {"begin 600\n#0V%T\n`\n", true, false, "", ""},
        {"begin x y\n#0V%T\n`\n", true, false, "", ""},
    };
    for (auto& c : cases) {
        Uu uu;
        DataBuffer out;
        EXPECT_EQ(uu.uu_decode2(c.text, c.findBegin, out), c.ok) << c.text;
        out.prepForSbTake();
        EXPECT_STREQ(reinterpret_cast<const char*>(out.getData2()), c.data);
        EXPECT_STREQ(uu.uu_getFilename(), c.name);
    }
}

TEST(Uu, FindsEveryBlockOnce) {
    ExtPtrArray datas, names;
    datas.m_ownsObjects = names.m_ownsObjects = true;
    DataBuffer mail;
    // Only two blocks count: a begin in the middle of a line and one without a name are passed
    // over. The first block still gives its data although no end line of its own follows.
    mail.appendStr("we begin 644 here\nbegin 644 one\n#0V%T\nbegin 644\n`\nbegin 644 two\n#0V%T\n`\nend\n");
    EXPECT_EQ(Uu::uu_decodeMultipleDb(mail, datas, names), 2);
    ASSERT_EQ(datas.getSize(), 2);
    EXPECT_TRUE(static_cast<DataBuffer*>(datas.elementAt(0))->equals2("Cat", 3));
    EXPECT_STREQ(static_cast<StringBuffer*>(names.elementAt(1))->getString(), "two");
}

// Each tiny block carries one byte, so the limit allows less than 20 bytes of heap per data
// buffer. A decoder that reserved room for the rest of the mail at each begin would far exceed it.
TEST(Uu, ManyBeginsTakeLittleMemory) {
    ExtPtrArray datas, names;
    datas.m_ownsObjects = names.m_ownsObjects = true;
    std::string mail;
    for (int i = 0; i < 50000; i++) mail += "begin 1 a\n!  \n";
    EXPECT_EQ(Uu::uu_decodeMultiple(mail.c_str(), datas, names), 50000);
    int64_t bytes = 0;
    for (int i = 0; i < datas.getSize(); i++) bytes += datas.elementAt(i)->heapUsage();
    EXPECT_LT(bytes, 1000000);
}
