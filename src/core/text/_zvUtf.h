#pragma once

#include <atomic>
#include <cstdint>

class DataBuffer;
class LogBase;
class StringBuffer;

// Off: characters above U+FFFF are written to UTF-8 as two three-byte sequences, one for each half of their surrogate
// pair. The exported layer switches it off for good when the application's language needs that form.
extern std::atomic<bool> g_allow_4byte_utf8;

// The Unicode forms that need no table: UTF-8, UTF-16, UTF-32, UTF-7, and the GSM 03.38 alphabet of text messages.
//
// UTF-8 is as the standard has it, but for surrogate values: their three-byte sequences are read, so that text in the
// six-byte form comes back.
class _zvUtf {
  public:
    // ---- Byte-order marks, which only the code pages of Unicode have ----
    struct Mark {
        int codePage;
        const char* bytes;
        unsigned int size;
    };
    static const Mark* markOf(int codePage);                      // null for one without
    static const Mark* markAt(const void* text, unsigned int n);  // null when the text begins with none

    // ---- UTF-8 ----
    static bool hasUtf8Preamble(const unsigned char* data, unsigned int n) {
        return data && n >= 3 && data[0] == 0xEF && data[1] == 0xBB && data[2] == 0xBF;
    }
    // Whether the first maxBytes bytes (0: 131,072) have the structure of UTF-8; values aren't checked.
    static bool isValidUtf8(const unsigned char* data, unsigned int n, unsigned int maxBytes = 0);
    // All of them, strictly: no surrogates, no overlong forms, nothing above U+10FFFF.
    static bool isWellFormedUtf8(const unsigned char* data, unsigned int n);
    // Whether text that isn't sound was UTF-8 all the same: cut inside a character, or with a little else in it.
    static bool isMostlyUtf8(const unsigned char* data, unsigned int n);
    // How long a character is, by its first byte; 1 for one that begins none.
    static unsigned int lengthByLead(unsigned char lead) {
        return lead < 0xC0 ? 1 : lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
    }
    // Whether the n bytes are one well-formed sequence.
    static bool isLegalUtf8(const unsigned char* p, unsigned int n);
    // The length of the character at the start: 1 for an ill-formed one, what there is when it is cut off.
    static unsigned int NumUtf8Bytes(const unsigned char* p, unsigned int available);

    // The character at p + index as a pair of UTF-16 units, the leading one in the low half; the index moves past it.
    // Trusts the lead byte; a zero byte inside a sequence ends it with 0.
    static uint32_t utf16FromUtf8(const unsigned char* p, unsigned int& index);
    static uint16_t leadingUtf16Char(uint32_t pair) { return static_cast<uint16_t>(pair); }
    static uint16_t trailingUtf16Char(uint32_t pair) { return static_cast<uint16_t>(pair >> 16); }

    // Writes at most 6 bytes; U+FFFD for what is no character, half a surrogate pair too. False for a null `out` only.
    static bool oneUtf32ToUtf8(uint32_t codePoint, char* out, unsigned int& count);

    // Rewrites four-byte sequences as two three-byte ones.
    static bool ensureModifiedUtf8(StringBuffer& text, bool& changed);
    // Copies the well-shaped sequences only, and a terminating zero: `out` has room for n + 1 bytes.
    static void toObjcSafeUtf8(const unsigned char* data, unsigned int n, unsigned char* out);

    // ---- UTF-32: all append ----
    // False when bytes had to be skipped, since they begin no character.
    static bool utf8toUtf32(bool bigEndian, const unsigned char* data, unsigned int n, DataBuffer& out);
    static bool Utf8toUtf32(bool bigEndian, const DataBuffer& in, DataBuffer& out);
    // From little-endian units.
    static bool utf32ToUtf8(const unsigned char* data, unsigned int numCodePoints, DataBuffer& out);
    static bool Utf32ToUtf8(const DataBuffer& in, DataBuffer& out);

    // ---- UTF-7, from and to UTF-16 in the machine's byte order. The decoders are false for input that breaks the
    // rules, and decode what they can. The IMAP pair is for mailbox names. ----
    static bool Utf16XEToUtf7(const DataBuffer& in, DataBuffer& out);
    static bool Utf7ToUtf16_xe(const DataBuffer& in, DataBuffer& out);
    static bool ImapUtf16XEToUtf7(const DataBuffer& in, DataBuffer& out);
    static bool ImapUtf7ToUtf16_xe(const DataBuffer& in, DataBuffer& out);

    // ---- GSM 03.38, a septet a byte. What the alphabet lacks is replaced by its nearest letter; false when there was
    // none, so that something is missing. ----
    static bool utf8_to_gsm(const unsigned char* data, unsigned int n, DataBuffer& out, LogBase& log);
    static bool gsm_to_utf8(const unsigned char* data, unsigned int n, DataBuffer& out, LogBase& log);
};
