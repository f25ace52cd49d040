// Exchange with strings, and hexadecimal text.
#include "core/buffers/DataBuffer.h"
#include "core/strings/chars/HexDigit.h"
#include "core/strings/StringBuffer.h"

bool DataBuffer::append(const StringBuffer& src) { return append(src.getString(), src.getSize()); }

void DataBuffer::takeString(StringBuffer& sb) {
    unsigned int length = 0, capacity = 0;
    char* block = sb.extractString2(length, capacity);
    takeData2(block, length, capacity);
}

bool DataBuffer::parseString(unsigned int& pos, unsigned int n, StringBuffer& out) const {
    if (!alive()) return false;
    if (n == 0) return true;
    if (pos >= m_size || n > m_size - pos) return false;
    if (!out.appendN(reinterpret_cast<const char*>(m_data + pos), n)) return false;
    pos += n;
    return true;
}

bool DataBuffer::toHexString2(const void* p, unsigned int n, bool colons, StringBuffer& out, bool lowerCase) {
    if (!p || n == 0) return true;
    const auto* bytes = static_cast<const unsigned char*>(p);
    const uint64_t size = uint64_t{n} * (colons ? 3 : 2) - (colons ? 1 : 0);
    char* to = size <= UINT32_MAX ? out.getAppendPtr(static_cast<unsigned int>(size)) : nullptr;
    if (!to) return false;
    for (unsigned int i = 0; i < n; i++) {
        if (colons && i) *to++ = ':';
        to = writeHexByte(to, bytes[i], lowerCase);
    }
    out.addToSize(static_cast<unsigned int>(size));
    return true;
}

void DataBuffer::toHexString(StringBuffer& out) const {
    if (alive()) toHexString2(m_data, m_size, false, out);
}

void DataBuffer::toHexLines(StringBuffer& out, unsigned int perLine) const {
    if (!alive() || perLine == 0) return;
    for (uint64_t start = 0; start < m_size; start += perLine) {
        toHexString2(m_data + start, calcSegmentSize(static_cast<unsigned int>(start), perLine), false, out);
        out.append("\r\n");
    }
}
