/*
 * Compresses 64-byte blocks into four 32-bit words by the MD5 rules, and writes bytes as
 * hexadecimal text. compressMd5 reads each block as sixteen words, runs 64 steps over a copy of
 * the chaining words and adds the result back to them. The descriptor kMd5 ties it to its sizes,
 * initial words and finishing routine.
 */
#include "core/base/Wipe.h"
#include "core/strings/StringBuffer.h"
#include "crypto/ByteOrder.h"
#include "crypto/hash/_zvMd5.h"

// |sin(i + 1)| in 32 bits behind the point.
static constexpr uint32_t kSines[64] = {
    0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501,
    0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821,
    0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8,
    0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a,
    0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
    0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665,
    0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
    0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391};

static void compressMd5(HashWords& words, const unsigned char* blocks, size_t count) {
    static constexpr unsigned char kShifts[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

    uint32_t* h = words.w32;
    uint32_t x[16];
    for (; count; --count, blocks += 64) {
        for (int i = 0; i < 16; ++i) x[i] = loadLe32(blocks + 4 * i);
        uint32_t a = h[0], b = h[1], c = h[2], d = h[3];
#pragma GCC unroll 64
        for (int i = 0; i < 64; ++i) {
            uint32_t f;
            int word;
            switch (i / 16) {
                // Each group of 16 steps visits all sixteen words once, since the factors 1, 5, 3
                // and 7 are odd. word may exceed 15 and is cut down where x is read: step 17 gives
                // 5 * 17 + 1 = 86, and 86 % 16 = 6.
                case 0:
                    f = d ^ (b & (c ^ d)), word = i;
                    break;
                case 1:
                    // The two terms have no set bit in common, so adding them gives the same as an
                    // OR.
                    f = (b & d) + (c & ~d), word = 5 * i + 1;
                    break;
                case 2:
                    f = b ^ c ^ d, word = 3 * i + 5;
                    break;
                default:
                    f = c ^ (b | ~d), word = 7 * i;
                    break;
            }
            const uint32_t next = b + rotateLeft(a + kSines[i] + x[word % 16] + f, kShifts[i / 16][i % 4]);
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
    wipeMemory(x, sizeof x);
}

static const uint32_t kInitial[4] = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476};
const HashAlgorithm kMd5 = {
    64, 16, sizeof kInitial, kInitial, compressMd5, HashState::finishLe32, "Digest MD5 aborted by application"};

// Appends two characters for each byte, the high half first, so 0xA3 becomes a3. An n of 0 adds
// nothing.
void _zvMd5::toLowercaseHex(const unsigned char* bytes, int n, StringBuffer& out) {
    static const char kDigits[] = "0123456789abcdef";
    for (int i = 0; i < n; ++i) {
        out.appendChar(kDigits[bytes[i] >> 4]);
        out.appendChar(kDigits[bytes[i] & 15]);
    }
}
