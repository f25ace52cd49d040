#include "core/buffers/DataBuffer.h"
#include "core/platform/Psdk.h"
#include "core/strings/ConvertText.h"
#include "core/strings/StringBuffer.h"
#include "core/text/_zvUtf.h"
#include "core/text/CodePages.h"

namespace {

constexpr int kDos = 437;

// What could be converted replaces the text, also when the conversion fails.
bool convertInPlace(StringBuffer& text, int from, int to, LogBase* log = nullptr) {
    DataBuffer converted;
    converted.m_secure = text.getSecureBuf();
    bool ok = convertText(from, to, text.getString(), text.getSize(), converted, log);
    return text.takeFromDb(converted) && ok;
}

}  // namespace

bool StringBuffer::cvAnsiToUtf8() { return convertFromAnsi(kUtf8); }

bool StringBuffer::cvUtf8ToAnsi() { return convertToAnsi(kUtf8); }

bool StringBuffer::convertToAnsi(int codePage) { return convertInPlace(*this, codePage, Psdk::getAnsiCodePage()); }

bool StringBuffer::convertFromAnsi(int codePage) { return convertInPlace(*this, Psdk::getAnsiCodePage(), codePage); }

bool StringBuffer::convertToOem(int codePage) { return convertInPlace(*this, codePage, Psdk::getOemCodePage()); }

bool StringBuffer::convertFromOem(int codePage) { return convertInPlace(*this, Psdk::getOemCodePage(), codePage); }

bool StringBuffer::convertEncoding(int fromCodePage, int toCodePage, LogBase& log) {
    if (m_length == 0 || fromCodePage == 0 || toCodePage == 0 || fromCodePage == toCodePage) return true;
    if (fromCodePage == kUsAscii && (toCodePage == kUtf8 || isWindowsOrIso8859(toCodePage))) return true;
    bool keepsAscii = toCodePage == 1252 || toCodePage == 28591 || toCodePage == kUtf8;
    if (fromCodePage == kDos && keepsAscii && is7bit(0)) return true;
    return convertInPlace(*this, fromCodePage, toCodePage, &log);
}

bool StringBuffer::cvAnsiToUnicode(DataBuffer& out) const {
    out.clear();
    return m_length == 0 || convertText(Psdk::getAnsiCodePage(), kUtf16, m_text, m_length, out);
}

bool StringBuffer::cvUtf8ToUnicode(DataBuffer& out) const {
    out.clear();
    return m_length == 0 || convertText(kUtf8, kUtf16, m_text, m_length, out);
}

bool StringBuffer::appendNullTerminatedUnicodeAsUtf8(const unsigned short* w) {
    if (!w) return true;
    size_t units = 0;
    while (w[units] != 0) ++units;
    if (units > UINT32_MAX / sizeof *w) return false;
    DataBuffer utf8;
    utf8.m_secure = m_secure;
    convertText(kUtf16, kUtf8, w, static_cast<unsigned int>(units * sizeof *w), utf8);
    return append(utf8);
}

bool StringBuffer::isValidUtf8() const {
    return _zvUtf::isValidUtf8(reinterpret_cast<const unsigned char*>(m_text), m_length, m_length);
}
