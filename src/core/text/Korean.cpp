/*
 * Converts EUC-KR to ISO-2022-KR and back by clearing or setting the high bit of each pair, with
 * shift-out and shift-in marking where runs of pairs begin and end.
 */
#include "core/text/Korean.h"

#include "core/buffers/DataBuffer.h"

static constexpr unsigned char kShiftOut = 0x0E;
static constexpr unsigned char kShiftIn = 0x0F;
static constexpr unsigned char kDesignation[] = {0x1B, '$', ')', 'C'};

static bool isEucByte(unsigned char b) { return b >= 0xA1 && b <= 0xFE; }

bool Korean::KscToIso2022(const unsigned char* data, unsigned int n, DataBuffer& out) {
    if (!data || !n) return true;
    // The designation stands once at the front, even when no Korean character follows.
    out.append(kDesignation, sizeof kDesignation);
    const unsigned char* const end = data + n;
    bool shifted = false, ok = true;
    while (data < end) {
        const bool isPair = *data >= 0x80;
        if (isPair && end - data < 2) break;
        // Syllables outside the standard's 94 by 94 codes have no place in seven bits.
        if (isPair && !(isEucByte(data[0]) && isEucByte(data[1]))) {
            ok = false;
            // A second byte up to 40 isn't skipped with the first, so a line end or space there
            // survives.
            data += data[1] > 0x40 ? 2 : 1;
            continue;
        }
        if (isPair != shifted) out.appendChar(isPair ? kShiftOut : kShiftIn);
        shifted = isPair;
        // Only the high bit goes: B0 A1 becomes 30 21.
        if (isPair) out.appendChar(*data++ & 0x7F);
        out.appendChar(*data++ & 0x7F);
    }
    return ok;
}

bool Korean::Iso2022ToKsc(const unsigned char* data, unsigned int n, DataBuffer& out) {
    if (!data) return true;
    const unsigned char* const end = data + n;
    bool shifted = false;
    while (data < end) {
        const unsigned char c = *data++;
        if (c == kDesignation[0]) {
            // Of any other escape sequence just the ESC is dropped, and the bytes behind it are
            // read as text.
            if (end - data < 3 || data[0] != '$' || data[1] != ')' || data[2] != 'C') continue;
            data += 3;
            // A designation also returns to single bytes.
            shifted = false;
        } else if (c == kShiftOut || c == kShiftIn) {
            shifted = c == kShiftOut;
        } else if (!shifted) {
            out.appendChar(c);
        } else if (data < end) {
            out.appendChar2(c + 0x80, *data++ + 0x80);
        } else {
            return false;
        }
    }
    return true;
}
