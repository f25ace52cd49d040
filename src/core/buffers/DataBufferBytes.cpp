// Binary fields, searching and byte edits.
#include <algorithm>

#include "core/buffers/DataBuffer.h"
#include "core/platform/Portable.h"

// ---- Fixed-width integers ----

static bool appendInteger(DataBuffer& out, uint64_t v, unsigned int width, bool littleEndian) {
    unsigned char bytes[8];
    for (unsigned int i = 0; i < width; i++) {
        bytes[i] = static_cast<unsigned char>(v >> 8 * (littleEndian ? i : width - 1 - i));
    }
    return out.append(bytes, width);
}

bool DataBuffer::appendUint16_le(unsigned int v) { return appendInteger(*this, v, 2, true); }
bool DataBuffer::appendUint16_be(unsigned int v) { return appendInteger(*this, v, 2, false); }
bool DataBuffer::appendUint32_le(unsigned int v) { return appendInteger(*this, v, 4, true); }
bool DataBuffer::appendUint32_be(unsigned int v) { return appendInteger(*this, v, 4, false); }
bool DataBuffer::appendInt64_le(int64_t v) { return appendInteger(*this, static_cast<uint64_t>(v), 8, true); }
bool DataBuffer::appendInt64_be(int64_t v) { return appendInteger(*this, static_cast<uint64_t>(v), 8, false); }

bool DataBuffer::appendDouble_le(double v) {
    int64_t bits;
    memcpy(&bits, &v, sizeof bits);
    return appendInt64_le(bits);
}

bool DataBuffer::parseInteger(unsigned int& pos, unsigned int width, bool littleEndian, uint64_t& out) const {
    out = 0;
    if (!alive() || pos >= m_size || width > m_size - pos) return false;
    for (unsigned int i = 0; i < width; i++) {
        const unsigned int shift = 8 * (littleEndian ? i : width - 1 - i);
        out |= uint64_t{m_data[pos + i]} << shift;
    }
    pos += width;
    return true;
}

bool DataBuffer::parseUint16(unsigned int& pos, bool littleEndian, unsigned short& out) const {
    uint64_t value;
    const bool ok = parseInteger(pos, 2, littleEndian, value);
    out = static_cast<unsigned short>(value);
    return ok;
}

bool DataBuffer::parseUint32(unsigned int& pos, bool littleEndian, unsigned int& out) const {
    uint64_t value;
    const bool ok = parseInteger(pos, 4, littleEndian, value);
    out = static_cast<unsigned int>(value);
    return ok;
}

bool DataBuffer::parseInt64(unsigned int& pos, bool littleEndian, int64_t& out) const {
    uint64_t value;
    const bool ok = parseInteger(pos, 8, littleEndian, value);
    out = static_cast<int64_t>(value);
    return ok;
}

bool DataBuffer::parseByte(unsigned int& pos, unsigned char& out) const {
    if (!alive() || pos >= m_size) return false;
    out = m_data[pos++];
    return true;
}

bool DataBuffer::expectByte(unsigned int& pos, unsigned char b) const {
    if (!alive() || pos >= m_size || m_data[pos] != b) return false;
    pos++;
    return true;
}

bool DataBuffer::parseData(unsigned int& pos, unsigned int n, DataBuffer& out) const {
    if (!alive()) return false;
    if (n == 0) return true;
    if (!out.appendRange2(*this, pos, n)) return false;
    pos += n;
    return true;
}

bool DataBuffer::getLittleEndian40(bool hostIsLittleEndian, unsigned int offset, unsigned int n, void* dst) const {
    if (!alive() || !dst || n > 40 || offset >= m_size || n > m_size - offset) return false;
    unsigned char* out = static_cast<unsigned char*>(dst);
    if (hostIsLittleEndian) {
        memcpy(out, m_data + offset, n);
    } else {
        std::reverse_copy(m_data + offset, m_data + offset + n, out);
    }
    return true;
}

// ---- Searching ----

const unsigned char* DataBuffer::findBytes2(const void* hay, unsigned int hayLen, const void* needle,
                                            unsigned int needleLen) {
    if (needleLen == 0) return static_cast<const unsigned char*>(hay);
    if (!hay || !needle || needleLen > hayLen) return nullptr;
    return static_cast<const unsigned char*>(::findBytes(hay, hayLen, needle, needleLen));
}

const unsigned char* DataBuffer::findByte(unsigned char b) const {
    if (!alive() || m_size == 0) return nullptr;
    return static_cast<const unsigned char*>(memchr(m_data, b, m_size));
}

const unsigned char* DataBuffer::findBytes(const void* p, unsigned int n) const {
    return alive() ? findBytes2(m_data, m_size, p, n) : nullptr;
}

unsigned int DataBuffer::findBytesIdx(const void* p, unsigned int n, bool& found, unsigned int start) const {
    found = false;
    if (!alive() || start > m_size || n > m_size - start) return 0;
    if (n == 0) {
        found = true;
        return start;
    }
    const unsigned char* at = findBytes2(m_data + start, m_size - start, p, n);
    found = at != nullptr;
    return found ? static_cast<unsigned int>(at - m_data) : 0;
}

bool DataBuffer::beginsWith(const void* p, int n) const {
    if (!alive() || n < 0) return false;
    if (n == 0) return true;
    return p && static_cast<unsigned int>(n) <= m_size && memcmp(m_data, p, n) == 0;
}

bool DataBuffer::endsWithStr(const char* text) const {
    if (!alive() || !text) return false;
    const size_t n = strlen(text);
    return n == 0 || (n <= m_size && memcmp(m_data + m_size - n, text, n) == 0);
}

bool DataBuffer::containsSubstring(const char* text, unsigned int span) const {
    unsigned int at;
    return containsSubstring2(text, 0, span, at);
}

bool DataBuffer::containsSubstring2(const char* text, unsigned int start, unsigned int span, unsigned int& at) const {
    if (!alive() || !text || start >= m_size) return false;
    span = calcSegmentSize(start, span);
    const size_t n = strlen(text);
    if (n > span) return false;
    const unsigned char* match = findBytes2(m_data + start, span, text, static_cast<unsigned int>(n));
    if (!match) return false;
    at = static_cast<unsigned int>(match - m_data);
    return true;
}

// ---- Byte edits ----

int DataBuffer::replaceAllOccurances(const void* from, unsigned int fromLen, const void* to, unsigned int toLen) {
    if (!alive() || !from || fromLen == 0) return 0;
    const unsigned char* match = findBytes2(m_data, m_size, from, fromLen);
    if (!match) return 0;

    DataBuffer result;
    result.m_secure = m_secure;
    if (!result.ensureBuffer(m_size)) return 0;
    const unsigned char* rest = m_data;
    const unsigned char* const end = m_data + m_size;
    int count = 0;
    for (; match; match = findBytes2(rest, static_cast<unsigned int>(end - rest), from, fromLen)) {
        if (!result.append(rest, static_cast<unsigned int>(match - rest)) || !result.append(to, toLen)) return 0;
        rest = match + fromLen;
        count++;
    }
    if (!result.append(rest, static_cast<unsigned int>(end - rest))) return 0;
    swapData(result);
    return count;
}

void DataBuffer::replaceChar(unsigned char from, unsigned char to) {
    if (alive()) std::replace(m_data, m_data + m_size, from, to);
}

void DataBuffer::removeByteValue(unsigned char b) {
    if (!alive() || m_size == 0) return;
    auto* const first = static_cast<unsigned char*>(memchr(m_data, b, m_size));
    if (first) m_size = static_cast<unsigned int>(std::remove(first, m_data + m_size, b) - m_data);
}

bool DataBuffer::exclusiveOr(const DataBuffer& a, const DataBuffer& b) {
    if (!alive() || a.m_size != b.m_size) return false;
    const unsigned int n = a.m_size;
    if (n == 0) {
        clear();
        return true;
    }
    DataBuffer result;
    result.m_secure = m_secure;
    if (!result.ensureBuffer(n)) return false;
    for (unsigned int i = 0; i < n; i++) result.m_data[i] = a.m_data[i] ^ b.m_data[i];
    result.m_size = n;
    swapData(result);
    return true;
}

void DataBuffer::applyMask(const void* mask, unsigned int n) {
    if (!alive() || !mask) return;
    const unsigned char* bits = static_cast<const unsigned char*>(mask);
    n = std::min(n, m_size);
    for (unsigned int i = 0; i < n; i++) m_data[i] &= bits[i];
}

void DataBuffer::reverseBytes() {
    if (alive()) std::reverse(m_data, m_data + m_size);
}

void DataBuffer::byteSwap21() {
    if (!alive()) return;
    for (unsigned int i = 0; i + 1 < m_size; i += 2) std::swap(m_data[i], m_data[i + 1]);
}

void DataBuffer::byteSwap4321() {
    if (!alive()) return;
    // A remainder of two or three bytes is reversed like a group.
    for (uint64_t i = 0; i < m_size; i += 4) std::reverse(m_data + i, m_data + std::min<uint64_t>(i + 4, m_size));
}

// ---- Text forms ----

bool DataBuffer::appendDecList(const char* text) {
    if (!alive()) return false;
    if (!text) return true;
    while (*text) {
        if (*text < '0' || *text > '9') {
            text++;
            continue;
        }
        unsigned int value = 0;
        for (; *text >= '0' && *text <= '9'; text++) {
            value = value * 10 + (*text - '0');
            if (value > 255) return false;
        }
        if (!appendChar(static_cast<unsigned char>(value))) return false;
    }
    return true;
}
