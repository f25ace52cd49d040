// Text in 16-bit units of the machine's byte order.
#include "core/buffers/DataBuffer.h"
#include "core/text/CaseMapping.h"

// The data may lie anywhere in borrowed memory, so it isn't read as an array of units.
static uint16_t unitAt(const unsigned char* data, unsigned int i) {
    uint16_t unit;
    memcpy(&unit, data + 2 * size_t{i}, 2);
    return unit;
}

static void setUnit(unsigned char* data, unsigned int i, uint16_t unit) { memcpy(data + 2 * size_t{i}, &unit, 2); }

void DataBuffer::replaceCharW(unsigned short from, unsigned short to) {
    if (!alive() || from == 0 || to == 0) return;
    for (unsigned int i = 0; i < m_size / 2; i++) {
        if (unitAt(m_data, i) == from) setUnit(m_data, i, to);
    }
}

void DataBuffer::removeCharOccurancesW(unsigned short unit) {
    if (!alive() || unit == 0) return;
    unsigned int kept = 0;
    for (unsigned int i = 0; i < m_size / 2; i++) {
        const uint16_t u = unitAt(m_data, i);
        if (u != unit) setUnit(m_data, kept++, u);
    }
    m_size = 2 * kept;
}

bool DataBuffer::chopAtFirstCharW(unsigned short unit) {
    if (!alive()) return false;
    m_size &= ~1u;
    for (unsigned int i = 0; unit && i < m_size / 2; i++) {
        if (unitAt(m_data, i) != unit) continue;
        setUnit(m_data, i, 0);
        m_size = 2 * (i + 1);
        return true;
    }
    return false;
}

bool DataBuffer::chopAtLastCharW(unsigned short unit) {
    if (!alive()) return false;
    m_size &= ~1u;
    for (unsigned int i = m_size / 2; unit && i-- > 0;) {
        if (unitAt(m_data, i) != unit) continue;
        setUnit(m_data, i, 0);
        m_size = 2 * (i + 1);
        return true;
    }
    return false;
}

void DataBuffer::toUppercaseW() {
    if (!alive()) return;
    for (unsigned int i = 0; i < m_size / 2; i++) setUnit(m_data, i, CaseMapping::lowerToUpper(unitAt(m_data, i)));
}

void DataBuffer::toLowercaseW() {
    if (!alive()) return;
    for (unsigned int i = 0; i < m_size / 2; i++) setUnit(m_data, i, CaseMapping::upperToLower(unitAt(m_data, i)));
}
