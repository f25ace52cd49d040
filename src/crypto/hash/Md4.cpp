/*
 * Compresses 64-byte blocks into four 32-bit words by the MD4 rules and offers two ways to hash
 * with it. The descriptor kMd4 ties compressMd4 to its sizes, initial words and finishing routine.
 * md4_db passes it with the data to digestOf and appends the digest to the output, and
 * hashUtf16_le turns text into UTF-16 first and then goes the same way.
 */
#include "core/base/Wipe.h"
#include "core/buffers/DataBuffer.h"
#include "core/strings/XString.h"
#include "crypto/ByteOrder.h"
#include "crypto/hash/_zvMd4.h"

static void compressMd4(HashWords& words, const unsigned char* blocks, size_t count) {
    static constexpr unsigned char kWordOrder[3][16] = {{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15},
                                                        {0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15},
                                                        {0, 8, 4, 12, 2, 10, 6, 14, 1, 9, 5, 13, 3, 11, 7, 15}};
    static constexpr unsigned char kShifts[3][4] = {{3, 7, 11, 19}, {3, 5, 9, 13}, {3, 9, 11, 15}};
    static constexpr uint32_t kConstants[3] = {0, 0x5A827999, 0x6ED9EBA1};

    uint32_t* h = words.w32;
    uint32_t x[16];
    for (; count; --count, blocks += 64) {
        for (int i = 0; i < 16; ++i) x[i] = loadLe32(blocks + 4 * i);
        uint32_t a = h[0], b = h[1], c = h[2], d = h[3];
#pragma GCC unroll 48
        for (int i = 0; i < 48; ++i) {
            const int round = i / 16;
            // Round 0 takes each bit from c where b has a 1 and from d elsewhere, round 1 takes
            // the majority of the three, round 2 their parity.
            const uint32_t f = round == 0 ? d ^ (b & (c ^ d)) : round == 1 ? (b & c) | (d & (b | c)) : b ^ c ^ d;
            const uint32_t next =
                rotateLeft(a + f + x[kWordOrder[round][i % 16]] + kConstants[round], kShifts[round][i % 4]);
            a = d;
            d = c;
            c = b;
            b = next;
        }
        h[0] += a;
        h[1] += b;
        h[2] += c;
        h[3] += d;
    }
    // Each block overwrites x in full, so one wipe after the loop removes the last message words.
    wipeMemory(x, sizeof x);
}

static const uint32_t kInitial[4] = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476};
const HashAlgorithm kMd4 = {
    64, 16, sizeof kInitial, kInitial, compressMd4, HashState::finishLe32, "MD4 aborted by application"};

void _zvMd4::hashUtf16_le(XString& text, DataBuffer& out) {
    DataBuffer units;
    units.m_secure = true;
    text.getUtf16_le(false, units);
    md4_db(units, out);
    wipeStack();
}

bool _zvMd4::md4_db(const DataBuffer& data, DataBuffer& out) {
    Digest digest;
    digestOf(kMd4, data, digest);
    return out.append(digest, kMd4.digestSize);
}
