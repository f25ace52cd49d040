/*
 * Replaces numeric character references in UTF-8 text and converts the result to a code page.
 * DecodeEntities copies the text between references, gathers each run of references as UTF-16
 * units by means of readReference and appendUnits, and appends the run as UTF-8. The target code
 * page comes in only at the end, when the whole text is decoded.
 */
#include "html/_zvHtmlHelp.h"

#include <cstdint>
#include <cstring>

#include "core/buffers/DataBuffer.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/chars/HexDigit.h"
#include "core/strings/ConvertText.h"
#include "core/strings/StringBuffer.h"
#include "core/text/CodePages.h"

namespace {

constexpr uint32_t kLastCodePoint = 0x10FFFF;

// Reads the reference that begins with "&#" at p and answers its length, 0 when it is none. A reference without digits
// stands for nothing: `value` is 0 then.
size_t readReference(const char* p, uint32_t& value) {
    const char* digits = p + 2;
    const int base = (*digits | 0x20) == 'x' ? 16 : 10;
    if (base == 16) digits++;
    const char* end = digits;
    value = 0;
    for (int digit; (digit = hexDigitValue(*end)) >= 0 && digit < base; end++) {
        value = value * static_cast<uint32_t>(base) + static_cast<uint32_t>(digit);
        // Tested with each digit, so value can't overflow however many follow: 0x10FFFF times 16
        // plus 15 still fits in 32 bits.
        if (value > kLastCodePoint) return 0;
    }
    // So "&#;" is a reference and vanishes, while "&#0;" and "&#x;" stay as text.
    const bool isReference = *end == ';' && (value || (base == 10 && end == digits));
    return isReference ? static_cast<size_t>(end + 1 - p) : 0;
}

void appendUnits(uint32_t value, DataBuffer& units) {
    uint16_t pair[] = {static_cast<uint16_t>(value), 0};
    unsigned int n = 1;
    if (value > 0xFFFF) {
        // 0xD7C0 is 0xD800 less 0x40, which takes off the 0x10000 in the same step: 0x1F600 gives
        // 0xD83D and 0xDE00.
        pair[0] = static_cast<uint16_t>(0xD7C0 + (value >> 10));
        pair[1] = static_cast<uint16_t>(0xDC00 + (value & 0x3FF));
        n = 2;
    }
    units.append(pair, n * 2);
}

}  // namespace

void _zvHtmlHelp::DecodeEntities(const StringBuffer& utf8Text, DataBuffer& out, int codePage, LogBase& log) {
    out.clear();
    DataBuffer decoded;
    DataBuffer units;  // of references in a row: two may be the halves of one character
    const char* p = utf8Text.getString();
    const char* const end = p + utf8Text.getSize();
    while (p < end) {
        const char* reference = zv_binstrstr(p, static_cast<unsigned int>(end - p), "&#");
        if (!reference) reference = end;
        decoded.append(p, static_cast<unsigned int>(reference - p));
        p = reference;

        uint32_t value = 0;
        for (size_t n; p < end && !strncmp(p, "&#", 2) && (n = readReference(p, value)) > 0; p += n) {
            if (value) appendUnits(value, units);
        }
        // No reference was read here, so the "&" is copied as text; without this step p would
        // stand still and the loop wouldn't end.
        if (p == reference && p < end) decoded.append(p++, 1);
        // The run is converted as a whole, so 55357 and 56832 in a row, which are 0xD83D and
        // 0xDE00, become one character.
        convertText(kNativeUtf16, kUtf8, units.getData2(), units.getSize(), decoded);
        if (units.isIncomplete()) decoded.fail();
        units.clear();
    }
    if (codePage == kUtf8) {
        out.takeData(decoded);
    } else {
        convertHtmlText(kUtf8, codePage, decoded.getData2(), decoded.getSize(), out, &log);
        if (decoded.isIncomplete()) out.fail();
    }
}
