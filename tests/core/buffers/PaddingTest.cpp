/*
 * Checks the padding that fills data up to whole cipher blocks, its removal, and the check of TLS
 * padding. Schemes are plain numbers here, and their rules show in the tables.
 */
#include <gtest/gtest.h>

#include <string>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"

TEST(Padding, SchemesPad) {
    const struct {
        int scheme;
        unsigned int blockSize, size;
        // Schemes 0 and 1 add a whole block when the size already fits, so the last byte can be
        // read as a count. Schemes 2 and 3 add nothing then.
        int added;
        int last;  // -1: any
    } cases[] = {
        {0, 16, 16, 16, 16}, {0, 16, 5, 11, 11}, {0, 12, 5, 11, 11}, {0, 8, 5, 3, 3},
        {1, 8, 7, 1, 1},     {1, 16, 0, 16, 16}, {2, 16, 5, 11, -1}, {2, 16, 16, 0, -1},
        {3, 16, 32, 0, -1},  {3, 16, 31, 1, 0},  {4, 8, 5, 3, ' '},  {5, 8, 5, 0, -1},
    };
    for (auto& c : cases) {
        DataBuffer b;
        b.appendCharN('x', c.size);
        EXPECT_EQ(b.padForEncryption(c.scheme, c.blockSize), c.added);
        EXPECT_EQ(b.getSize(), c.size + c.added);
        if (c.last >= 0) {
            EXPECT_EQ(b.lastByte(), c.last);
        }
    }
}

TEST(Padding, UnpadsWhatWasPadded) {
    for (int scheme : {0, 1}) {
        for (unsigned int size = 0; size < 40; size++) {
            DataBuffer plain, padded;
            plain.appendCharN('x', size);
            padded.copyAndPadForEncryption(plain, scheme, 16);
            EXPECT_EQ(padded.getSize() % 16, 0u);
            EXPECT_EQ(padded.getBufSize(), padded.getSize());
            padded.unpadAfterDecryption(scheme, 16);
            ASSERT_TRUE(padded.equals(plain)) << scheme << " " << size;
        }
    }
}

TEST(Padding, WrongPaddingStays) {
    const struct {
        std::string data;
        int scheme;
        unsigned int left;
    } cases[] = {{"ab\3\3\2", 0, 5}, {"ab\2\2", 0, 2}, {"ab\1", 0, 2}, {"\5\5", 0, 2},   {std::string("ab\0", 3), 0, 3},
                 {"ab\x11", 0, 3},   {"abc\2", 1, 2},  {"a\5", 1, 0},  {"ab\2\2", 3, 4}, {"", 0, 0}};
    for (auto& c : cases) {
        DataBuffer b;
        b.append(c.data.data(), c.data.size());
        // The call returns true even when nothing is removed. Scheme 0 compares all the padding
        // bytes, so 3 3 2 stays whole; scheme 1 trusts the last byte alone, and a count above the
        // size empties the buffer.
        EXPECT_TRUE(b.unpadAfterDecryption(c.scheme, 16));
        EXPECT_EQ(b.getSize(), c.left) << c.data;
    }
}

TEST(Padding, Tls) {
    LogNull log;
    // The last byte gives the number of equal bytes before it. For 0xFF that means 255 more, 256
    // in all, so one byte fewer has to fail.
    const std::string longest(256, '\xFF');
    const struct {
        std::string record;
        bool ok;
    } cases[] = {
        {std::string(1, '\0'), true},
        {"", false},
        {"\1\5", false},
        {"\1\2\1", false},
        {"a\2\2\2", true},
        {"a\3\2\2\2", true},
        {"a\2\3\2\2", false},
        {"a\3\2\2", false},
        {longest, true},
        {"a" + longest, true},
        {"a" + longest.substr(1), false},
        {longest.substr(1), false},
    };
    for (auto& c : cases) {
        DataBuffer b;
        b.append(c.record.data(), c.record.size());
        EXPECT_EQ(b.verifyTlsPadding(log), c.ok) << c.record.size();
    }
}
