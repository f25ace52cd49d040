/*
 * Looks up 0x80 to 0x9F in a table (0x80 gives U+20AC); other bytes map to themselves.
 */
#include "core/strings/chars/Windows1252.h"

unsigned int windows1252ToUnicode(unsigned char byte) {
    static constexpr char16_t kFrom80To9F[] = u"€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8DŽ\x8F\x90‘’“”•–—˜™š›œ\x9DžŸ";
    return byte >= 0x80 && byte < 0xA0 ? kFrom80To9F[byte - 0x80] : byte;
}
