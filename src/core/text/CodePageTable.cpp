/*
 * Completes a code page's table: ASCII is entered as itself, and once the codes are in, the lead
 * bytes are derived from those of two bytes, and codes of one byte are spread over the keys that
 * begin with them.
 */
#include "core/text/CodePageTable.h"

void CodePageTable::put_IsLowerAscii() {
    m_isLowerAscii = true;
    for (unsigned int c = 1; c < 0x80; ++c) insert(c, c);
}

void CodePageTable::finishToUnicode() {
    bool isLead[256] = {};
    for (unsigned int code = 0x100; code < 0x10000; ++code) {
        if (m_values[code]) isLead[code & 0xFF] = true;
    }
    // Unused bytes don't end a range, but codes of one byte do.
    Range* range = nullptr;
    for (int b = 0; b < 0x100; ++b) {
        if (isLead[b]) {
            // The second range is taken once the first is in use. In Shift-JIS the one-byte
            // katakana A1 to DF part the lead bytes 81 to 9F from those from E0 on.
            if (!range) range = m_leadBytes[0].high ? &m_leadBytes[1] : &m_leadBytes[0];
            if (!range->high) range->low = static_cast<unsigned char>(b);
            range->high = static_cast<unsigned char>(b);
        } else if (m_values[b]) {
            range = nullptr;
        }
    }
    if (!isDoubleByte()) return;
    // Runs after the lead bytes are known, since the copies made here would look like codes of two
    // bytes.
    for (unsigned int code = 0x100; code < 0x10000; ++code) {
        if (!isLead[code & 0xFF]) m_values[code] = m_values[code & 0xFF];
    }
}
