/*
 * Puts a growing byte buffer through its ways of getting, sharing and giving up memory, and
 * through edits, searches and number formats. Content and block are watched apart: getSize counts
 * the bytes in use, getBufSize the room, and a changed address shows that the block moved. Many
 * cases concern sources inside the buffer itself or memory it merely borrows, where growing or
 * freeing too early would destroy bytes still needed.
 */
#include <gtest/gtest.h>

#include <string>

#include "core/buffers/DataBuffer.h"
#include "support/Hex.h"

static void set(DataBuffer& b, const std::string& bytes) {
    b.clear();
    b.append(bytes.data(), bytes.size());
}

TEST(DataBuffer, GrowsBySteps) {
    DataBuffer one, few, some, many, large;
    one.appendChar('x');
    few.append("0123456789", 10);
    some.append(std::string(5000, 'y').data(), 5000);
    many.appendCharN('x', 60000);
    // Trims the spare room, so that the next append has to grow the block and shows the step taken
    // from this size.
    many.minimizeMemoryUsage();
    many.append(std::string(30000, 'y').data(), 30000);
    large.appendCharN('x', 200000);
    large.minimizeMemoryUsage();
    large.append("0123456789", 10);
    EXPECT_EQ(one.getBufSize(), 64u);
    EXPECT_EQ(few.getBufSize(), 84u);
    EXPECT_EQ(some.getBufSize(), 20000u);
    EXPECT_EQ(many.getBufSize(), 110000u);
    EXPECT_EQ(large.getBufSize(), 600000u);
    EXPECT_EQ(many.getSize(), 90000u);
}

TEST(DataBuffer, MovesSeldomHoweverItGrows) {
    unsigned int capacity = 0, moves = 0;
    DataBuffer b;
    // Each round adds 1 + 2 + 5 = 8 bytes, so there are 2.5 million rounds. Staying below 60 moves
    // takes steps that grow with the buffer.
    while (b.getSize() < 20000000) {
        b.appendChar('x');
        b.appendCharN('x', 2);
        // getAppendPtr only makes room. The bytes become content when addToSize counts them.
        if (b.getAppendPtr(5)) b.addToSize(5);
        moves += b.getBufSize() != capacity;
        capacity = b.getBufSize();
    }
    EXPECT_LT(moves, 60u);

    // As a reader does it whose peer sends little at a time.
    DataBuffer received;
    // Up to 100000 rounds ask for 256 KB each but use 10 bytes. Room left over from one round must
    // serve the next, and the bound on moves ends a failing run early.
    for (moves = 0; received.getSize() < 1000000 && moves < 60; received.addToSize(10)) {
        const unsigned char* const before = received.getData2();
        // The pointer returned lies just behind the content, so less the size it gives the start
        // of the block. Another start than before means a move.
        moves += received.getAppendPtr(256 * 1024) - received.getSize() != before;
    }
    EXPECT_LT(moves, 60u);
}

TEST(DataBuffer, RefusesSizesBeyond32Bits) {
    DataBuffer b;
    ASSERT_TRUE(b.appendStr("abc"));
    EXPECT_FALSE(b.appendRange2(b, 0, UINT32_MAX));
    EXPECT_FALSE(b.expandBuffer(UINT32_MAX));
    // 3 + 4294967293 is exactly 2^32, which would wrap to a size of 0 in 32 bits.
    EXPECT_FALSE(b.appendCharN('x', UINT32_MAX - 2));
    EXPECT_EQ(b.getAppendPtr(UINT32_MAX - 2), nullptr);
    // Two bytes of room cannot hold the three in use, so the call must refuse and not cut them.
    EXPECT_FALSE(b.reallocate(2));
    EXPECT_EQ(stringOf(b), "abc");
}

TEST(DataBuffer, SourcesMayLieInsideTheBuffer) {
    DataBuffer b;
    b.append("abcdef", 6);
    // Without spare room the append must move to a new block while the old one is still its
    // source.
    b.minimizeMemoryUsage();
    ASSERT_TRUE(b.append(b));
    EXPECT_EQ(stringOf(b), "abcdefabcdef");
    b.shorten(6);
    // The source "bcde" lies across the insertion point: making the gap moves its last three
    // bytes, yet they must arrive as they were.
    ASSERT_TRUE(b.insertAt(2, b.getData2() + 1, 4));
    EXPECT_EQ(stringOf(b), "abbcdecdef");
    ASSERT_TRUE(b.prepend(b.getData2() + 8, 2));
    EXPECT_EQ(stringOf(b), "efabbcdecdef");
    b.copyData(b.getData2() + 2, 3);
    EXPECT_EQ(stringOf(b), "abb");
    b.takeData(b);
    b.copy(b);
    EXPECT_EQ(stringOf(b), "abb");
    // The memory borrowed is part of the buffer's own block, so its bytes must still be there
    // afterwards.
    b.borrowData(b.getData2() + 1, 2);
    EXPECT_EQ(stringOf(b), "bb");
}

TEST(DataBuffer, BorrowedMemoryIsNeitherFreedNorWrittenWhenItGrows) {
    char memory[] = "borrowed";
    DataBuffer b, taker;
    b.borrowData(memory, 8);
    EXPECT_TRUE(b.append("!", 1));
    EXPECT_EQ(stringOf(b), "borrowed!");
    b.borrowData(memory, 8);
    // Cuts five bytes off and leaves "bor". The next byte would fit into the memory behind it, but
    // that is the caller's, so the append must go to a block of its own.
    b.shorten(5);
    EXPECT_TRUE(b.appendChar('n'));
    EXPECT_EQ(stringOf(b), "born");
    b.borrowData(memory, 8);
    // A replacement of the same length could be done in place, but here too the caller's memory
    // must stay as it is.
    EXPECT_EQ(b.replaceAllOccurances("r", 1, "R", 1), 2);
    EXPECT_EQ(stringOf(b), "boRRowed");
    b.borrowData(memory, 8);
    // The caller frees the result with delete[], so for borrowed memory it has to be a copy.
    unsigned char* copy = b.removeData();
    EXPECT_NE(static_cast<void*>(copy), memory);
    EXPECT_EQ(memcmp(copy, memory, 8), 0);
    delete[] copy;
    b.borrowData(memory, 8);
    taker.takeData(b);
    // Taking passes on the borrowed pointer itself: the taker has nothing on the heap, and
    // clearing it just forgets the pointer.
    EXPECT_EQ(taker.heapUsage(), 0);
    taker.clear();
    EXPECT_EQ(taker.getData2(), nullptr);
    EXPECT_STREQ(memory, "borrowed");
}

TEST(DataBuffer, TakingMovesBlocks) {
    DataBuffer a, b;
    a.appendStr("aaa");
    b.appendStr("bb");
    const unsigned char* blockOfA = a.getData2();
    const unsigned char* blockOfB = b.getData2();
    // The two blocks change places, and the source ends up empty with the old block for later use.
    // takeData below leaves its source without a block.
    a.takeData_kb(b);
    EXPECT_EQ(a.getData2(), blockOfB);
    EXPECT_EQ(b.getData2(), blockOfA);
    EXPECT_TRUE(b.empty());
    b.takeData(a);
    EXPECT_EQ(stringOf(b), "bb");
    EXPECT_EQ(a.getData2(), nullptr);
    b.takeData(a);  // from an empty buffer
    EXPECT_TRUE(b.empty());
}

TEST(DataBuffer, SecureBlocksAreWipedWhenGivenBack) {
    DataBuffer secret, other;
    secret.m_secure = true;
    secret.appendStr("password");
    // The length is now 0, so wiping must go by the block and not by the length to reach the
    // password.
    secret.shorten(8);
    other.appendStr("x");
    secret.takeData_kb(other);  // the old block, longer than its last length, leaves the secure buffer
    EXPECT_EQ(memcmp(other.getBufAt(0), "\0\0\0\0\0\0\0\0", 8), 0);
}

TEST(DataBuffer, RemovesAndInserts) {
    DataBuffer b;
    set(b, "12345");
    EXPECT_FALSE(b.removeChunk(-1, 1));
    // A start behind the end succeeds and removes nothing, and too long a count is cut at the end.
    // Only a negative start is refused.
    EXPECT_TRUE(b.removeChunk(9, 1));
    EXPECT_TRUE(b.removeChunk(1, 2));
    EXPECT_EQ(stringOf(b), "145");
    EXPECT_TRUE(b.removeChunk(2, 100));
    EXPECT_EQ(stringOf(b), "14");
    b.insertAt(1, "23", 2);
    // A position behind the end means an append.
    b.insertAt(99, "5", 1);
    EXPECT_EQ(stringOf(b), "12345");
    // Keeps the last three bytes, "345", of which the next call removes the first.
    b.slideTailToFront(3);
    b.removeHead(1);
    EXPECT_EQ(stringOf(b), "45");
    b.resize(4);
    // The null at the end counts as content from here on, which makes the size 3.
    b.prepForSbTake();
    EXPECT_EQ(stringOf(b), std::string("45\0", 3));
    b.appendSkipNulls("\0a\0b", 4);
    b.appendReverse("123", 3, true);
    EXPECT_EQ(stringOf(b), std::string("45\0ab321", 8));
}

TEST(DataBuffer, IntegersInBothOrders) {
    DataBuffer b;
    b.appendUint32_be(0x01020304);
    b.appendUint32_le(0x01020304);
    b.appendInt64_be(-2);
    b.appendUint16_le(0xABCD);
    EXPECT_EQ(stringOf(b), "\1\2\3\4\4\3\2\1\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFE\xCD\xAB");
    unsigned int pos = 0, v32 = 0;
    unsigned short v16 = 0;
    int64_t v64 = 0;
    // Each successful read moves the position on, here from 0 to 4, 8, 16 and 18. The flag is true
    // for the lowest byte first.
    EXPECT_TRUE(b.parseUint32(pos, false, v32));
    EXPECT_EQ(v32, 0x01020304u);
    EXPECT_TRUE(b.parseUint32(pos, true, v32));
    EXPECT_EQ(v32, 0x01020304u);
    EXPECT_TRUE(b.parseInt64(pos, false, v64));
    EXPECT_EQ(v64, -2);
    EXPECT_TRUE(b.parseUint16(pos, true, v16));
    EXPECT_EQ(v16, 0xABCD);
    // One byte is left where two are needed: the read fails and must leave the position alone.
    pos = b.getSize() - 1;
    EXPECT_FALSE(b.parseUint16(pos, true, v16));
    EXPECT_EQ(pos, b.getSize() - 1);
}

TEST(DataBuffer, FindsAndReplaces) {
    DataBuffer b;
    set(b, "aaa");
    // The search goes on behind a match, so "aaa" holds "aa" once and its last byte stays.
    EXPECT_EQ(b.replaceAllOccurances("aa", 2, "b", 1), 1);
    EXPECT_EQ(stringOf(b), "ba");
    set(b, "one two one");
    bool found;
    // The search starts at 1 and misses the match at 0, but the index returned still counts from
    // the start of the buffer.
    EXPECT_EQ(b.findBytesIdx("one", 3, found, 1), 8u);
    EXPECT_TRUE(found);
    b.findBytesIdx("one", 3, found, 9);
    EXPECT_FALSE(found);
    // The number limits the search to the first bytes: "two" ends at byte 7 and no longer fits
    // into 6.
    EXPECT_TRUE(b.containsSubstring("two", 7));
    EXPECT_FALSE(b.containsSubstring("two", 6));
    EXPECT_TRUE(b.endsWithStr(" one"));
    EXPECT_EQ(b.replaceAllOccurances("one", 3, nullptr, 0), 2);
    EXPECT_EQ(stringOf(b), " two ");
}

TEST(DataBuffer, SwapsGroups) {
    DataBuffer b;
    set(b, "\1\2\3\4\5\6");
    // An incomplete group at the end is reversed by itself, so 5 6 becomes 6 5, and 5 6 7 becomes
    // 7 6 5.
    b.byteSwap4321();
    EXPECT_EQ(stringOf(b), "\4\3\2\1\6\5");
    set(b, "\1\2\3\4\5\6\7");
    b.byteSwap4321();
    EXPECT_EQ(stringOf(b), "\4\3\2\1\7\6\5");
    // Swaps pairs and leaves an odd last byte in its place.
    b.byteSwap21();
    EXPECT_EQ(stringOf(b), "\3\4\1\2\6\7\5");
}

TEST(DataBuffer, ReadsDecimalLists) {
    DataBuffer b;
    // Blanks, commas and letters all part the numbers, and the gap between two commas adds no
    // byte.
    EXPECT_TRUE(b.appendDecList("1, 2,,3 x 255"));
    EXPECT_EQ(stringOf(b), "\1\2\3\xFF");
    EXPECT_FALSE(b.appendDecList("256"));
    // Twenty digits go beyond 64 bits as well, so the value must be refused and not wrap into the
    // range of a byte.
    EXPECT_FALSE(b.appendDecList("99999999999999999999"));
}
