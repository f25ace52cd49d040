#include "core/text/AnsiText.h"

#include <algorithm>

#include "core/buffers/DataBuffer.h"
#include "core/platform/Psdk.h"
#include "core/strings/chars/AsciiText.h"
#include "core/strings/chars/Utf8Char.h"
#include "core/text/_zvUtf.h"
#include "core/text/CodePages.h"
#include "core/text/EncodingConvert.h"

static constexpr int kWestern = 1252;

static bool hasOnlyInvalidUtf8BeyondAscii(const char* p, const char* end) {
    bool found = false;
    while (p != end) {
        const uint32_t c = nextUtf8Char(p, end);
        if (c >= 0x80 && c != kNoUtf8Char) return false;
        found |= c == kNoUtf8Char;
    }
    return found;
}

int ansiCodePageOf(const void* bytes, unsigned int n) {
    const auto* text = static_cast<const unsigned char*>(bytes);
    const bool isUtf8 = text && !asciiOnly(text, n) && _zvUtf::isWellFormedUtf8(text, n) &&
                        std::any_of(text, text + n, [](unsigned char b) { return b >= 0x80; });
    const int ansi = isUtf8 ? kUtf8 : Psdk::getAnsiCodePage();
    if (isUtf8 || ansi != kUtf8 || !text) return ansi;
    const auto* const p = static_cast<const char*>(bytes);
    return hasOnlyInvalidUtf8BeyondAscii(p, p + n) ? kWestern : kUtf8;
}

bool toAnsi(int from, const void* text, unsigned int n, DataBuffer& out, LogBase& log) {
    const int ansi = Psdk::getAnsiCodePage();
    const auto* bytes = static_cast<const unsigned char*>(text);
    EncodingConvert converter;
    converter.m_copyPdf = false;
    DataBuffer converted;
    converted.m_secure = out.m_secure;
    const bool isExact = converter.EncConvert(from, ansi, bytes, n, converted, log) && !converter.m_hadErrors;
    if (converted.isIncomplete()) return out.fail();
    if (isExact && (ansi == kUtf8 || ansiCodePageOf(converted.getData2(), converted.getSize()) == ansi))
        return out.append(converted);
    return converter.EncConvert(from, kUtf8, bytes, n, out, log);
}
