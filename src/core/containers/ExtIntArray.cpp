#include "core/containers/ExtIntArray.h"

#include <climits>
#include <cstdint>
#include <new>

#include "core/base/MemoryWatch.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"

ExtIntArray::~ExtIntArray() {
    delete[] m_values;
    m_values = nullptr;
    m_count = m_capacity = m_growBy = 0;
}

ExtIntArray* ExtIntArray::createNewObject() { return new (std::nothrow) ExtIntArray; }

static int* newValues(int64_t n) { return n <= INT_MAX ? new (std::nothrow) int[static_cast<size_t>(n)] : nullptr; }

bool ExtIntArray::initAfterConstruct(int initialCapacity, int growBy) {
    m_growBy = growBy;
    if (m_values) return true;
    int capacity = initialCapacity > 0 ? initialCapacity : 2;
    m_values = newValues(capacity);
    m_capacity = m_values ? capacity : 0;
    return m_values != nullptr;
}

// The step doubles with the capacity, so that appending takes constant time on average; large arrays grow by half.
bool ExtIntArray::enlarge() {
    constexpr int kLargeStep = 500000;
    constexpr int kSmallStep = 20;
    if (m_growBy < 4) m_growBy = 4;
    int* values = newValues(int64_t{m_capacity} + m_growBy);
    if (!values && m_growBy > 1000) {
        m_growBy = kSmallStep;  // near the end of memory a few more may still fit
        values = newValues(int64_t{m_capacity} + m_growBy);
    }
    if (!MemoryWatch::noted(values)) return false;
    zvMemCpy(values, m_values, static_cast<size_t>(m_count) * sizeof *values);
    delete[] m_values;
    m_values = values;
    m_capacity += m_growBy;
    if (m_growBy < kLargeStep)
        m_growBy = m_capacity < kLargeStep ? m_capacity : kLargeStep;
    else if (m_growBy < m_capacity / 2)
        m_growBy = m_capacity / 2;
    return true;
}

bool ExtIntArray::extendTo(int i) {
    if (i < 0) return false;
    while (i >= m_count) {
        if (!append(0)) return false;
    }
    return true;
}

int ExtIntArray::findNext(int value, int start) const {
    for (int i = start > 0 ? start : 0; i < m_count; ++i) {
        if (m_values[i] == value) return i;
    }
    return -1;
}

int ExtIntArray::numGreaterThan(int value) const {
    int greater = 0;
    for (int i = 0; i < m_count; ++i) greater += m_values[i] > value;
    return greater;
}

bool ExtIntArray::insertAt(int i, int value) {
    if (!append(0)) return false;
    if (i < 0) i = 0;
    if (i >= m_count) i = m_count - 1;
    memmove(m_values + i + 1, m_values + i, static_cast<size_t>(m_count - 1 - i) * sizeof *m_values);
    m_values[i] = value;
    return true;
}

bool ExtIntArray::setAt(int i, int value) {
    if (!extendTo(i)) return false;
    m_values[i] = value;
    return true;
}

bool ExtIntArray::addToValue(int i, int delta) {
    if (!extendTo(i)) return false;
    m_values[i] = static_cast<int>(static_cast<unsigned int>(m_values[i]) + static_cast<unsigned int>(delta));
    return true;
}

void ExtIntArray::deleteAt(int i) {
    if (i < 0 || i >= m_count) return;
    --m_count;
    memmove(m_values + i, m_values + i + 1, static_cast<size_t>(m_count - i) * sizeof *m_values);
}

void ExtIntArray::removeVal(int value) {
    int kept = 0;
    for (int i = 0; i < m_count; ++i) {
        if (m_values[i] != value) m_values[kept++] = m_values[i];
    }
    m_count = kept;
}

void ExtIntArray::copyTo(int* dst) const { zvMemCpy(dst, m_values, static_cast<size_t>(m_count) * sizeof *m_values); }

bool ExtIntArray::copyIntArray(const ExtIntArray& src) {
    if (&src == this) return true;
    if (m_capacity < src.m_count) {
        int* values = newValues(src.m_capacity);
        if (!values) return false;
        delete[] m_values;
        m_values = values;
        m_capacity = src.m_capacity;
    }
    m_growBy = src.m_growBy;
    m_count = src.m_count;
    src.copyTo(m_values);
    return true;
}

void ExtIntArray::loadDelimited(const char* text, char delimiter) {
    while (text && *text) {
        append(zvIntValue(text));
        text = zvStrChr(text, delimiter);
        if (text) ++text;
    }
}

void ExtIntArray::toDelimited(StringBuffer& out, char delimiter) const {
    for (int i = 0; i < m_count; ++i) {
        if (i > 0) out.appendChar(delimiter);
        out.append(m_values[i]);
    }
}
