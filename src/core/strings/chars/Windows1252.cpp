#include "core/strings/chars/Windows1252.h"

#include "core/text/tables/CodePages.h"

unsigned int windows1252ToUnicode(unsigned char byte) {
    if (byte < 0x80 || byte >= 0xA0) return byte;
    for (const char16_t* run = codePage1252; *run; run += 2 + run[1]) {
        if (byte >= run[0] && byte < run[0] + run[1]) return run[2 + byte - run[0]];
    }
    return byte;
}
