#include "pki/keystore/JavaData.h"

#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "core/strings/StringBuffer.h"
#include "core/text/_zvUtf.h"

namespace {

constexpr unsigned int kLongestText = 0xFFFF;
constexpr unsigned int kPairSize = 6;  // Java writes a character above U+FFFF as two of three bytes each

bool isSurrogatePair(const unsigned char* p) {
    return p[0] == 0xED && (p[1] & 0xF0) == 0xA0 && p[3] == 0xED && (p[4] & 0xF0) == 0xB0;
}

bool appendJoinedPair(const unsigned char* p, StringBuffer& out) {
    const unsigned int high = (p[1] & 0x0F) << 6 | (p[2] & 0x3F), low = (p[4] & 0x0F) << 6 | (p[5] & 0x3F);
    const unsigned int c = 0x10000 + (high << 10 | low);
    return out.appendUChar(0xF0 | c >> 18) && out.appendUChar(0x80 | (c >> 12 & 0x3F)) &&
           out.appendUChar(0x80 | (c >> 6 & 0x3F)) && out.appendUChar(0x80 | (c & 0x3F));
}

}  // namespace

bool JavaData::parseUtf8(const DataBuffer& data, unsigned int& pos, StringBuffer& out, LogBase& log) {
    unsigned short length;
    if (!data.parseUint16(pos, false, length)) return failWith(log, "Failed to utf-8 length.");
    if (length > data.getSize() - pos) return failWith(log, "Failed to copy utf-8 string.");
    for (const unsigned int end = pos + length; pos < end;) {
        const unsigned char* p = data.getData2() + pos;
        if (end - pos >= kPairSize && isSurrogatePair(p)) {
            if (!appendJoinedPair(p, out)) return false;
            pos += kPairSize;
        } else {
            if (!out.appendUChar(*p)) return false;
            ++pos;
        }
    }
    return true;
}

bool JavaData::appendUtf8(const StringBuffer& text, DataBuffer& out) {
    StringBuffer modified(text);
    bool rewritten = false;
    _zvUtf::ensureModifiedUtf8(modified, rewritten);
    return modified.getSize() <= kLongestText && out.appendUint16_be(modified.getSize()) && out.append(modified);
}

bool JavaData::parseArray(const DataBuffer& data, unsigned int& pos, DataBuffer& out) {
    unsigned int length;
    if (!data.parseUint32(pos, false, length) || length > data.getSize() - pos) return false;
    pos += length;
    return out.append(data.getData2() + pos - length, length);
}

bool JavaData::appendArray(const DataBuffer& bytes, DataBuffer& out) {
    return out.appendUint32_be(bytes.getSize()) && out.append(bytes);
}
