#include "text/HashConvert.h"

void HashConvert::put_IsLowerAscii() {
    m_isLowerAscii = true;
    for (unsigned int c = 1; c < 0x80; ++c) hcInsert(c, c);
}

void HashConvert::finishToUnicode() {
    bool isLead[256] = {};
    for (unsigned int code = 0x100; code < 0x10000; ++code) {
        if (m_values[code]) isLead[code & 0xFF] = true;
    }
    Range& first = m_leadBytes[0];
    Range& second = m_leadBytes[1];
    for (int lead = 0; lead < 0x100; ++lead) {
        if (!isLead[lead]) continue;
        const bool continuesFirst = !second.high && (!first.high || first.high + 1 == lead);
        Range& range = continuesFirst ? first : second;
        if (!range.high) range.low = static_cast<unsigned char>(lead);
        range.high = static_cast<unsigned char>(lead);
    }
    if (!isDoubleByte()) return;
    for (unsigned int code = 0x100; code < 0x10000; ++code) {
        if (!isLead[code & 0xFF]) m_values[code] = m_values[code & 0xFF];
    }
}
