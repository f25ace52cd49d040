/*
 * Maps a Windows-1252 byte to its code point and writes that in UTF-8, without a terminating zero.
 */
#include "core/strings/Windows1252.h"

unsigned int windows1252ToUtf8(unsigned char byte, char out[3]) {
    static const unsigned short kFrom80[32] = {
        0x20AC, 0x0081, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, 0x02C6, 0x2030, 0x0160,
        0x2039, 0x0152, 0x008D, 0x017D, 0x008F, 0x0090, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022,
        0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x009D, 0x017E, 0x0178,
    };
    // Only 0x80 to 0x9F differ from their code points. 0x80 becomes 0x20AC and takes three bytes,
    // E2 82 AC; 0xE9 stays 0xE9 and takes two, C3 A9.
    unsigned int code = byte >= 0x80 && byte < 0xA0 ? kFrom80[byte - 0x80] : byte;
    if (code < 0x80) {
        out[0] = static_cast<char>(code);
        return 1;
    }
    if (code < 0x800) {
        out[0] = static_cast<char>(0xC0 | code >> 6);
        out[1] = static_cast<char>(0x80 | (code & 0x3F));
        return 2;
    }
    out[0] = static_cast<char>(0xE0 | code >> 12);
    out[1] = static_cast<char>(0x80 | (code >> 6 & 0x3F));
    out[2] = static_cast<char>(0x80 | (code & 0x3F));
    return 3;
}
