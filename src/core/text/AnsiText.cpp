#include "core/text/AnsiText.h"

#include <algorithm>

#include "core/buffers/DataBuffer.h"
#include "core/platform/Psdk.h"
#include "core/strings/chars/AsciiText.h"
#include "core/strings/ConvertText.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"
#include "core/text/_zvUtf.h"
#include "core/text/CodePages.h"

// Words in the code pages of Asia may be well-formed UTF-8, too, but hardly with these letters.
static bool showsUtf8(const unsigned char* text, unsigned int n, int ansi) {
    const unsigned char* const end = text + n;
    const auto isThai = [](unsigned char b, unsigned char next) { return b == 0xE0 && (next == 0xB8 || next == 0xB9); };
    if (ansi == 874) return std::adjacent_find(text, end, isThai) != end;
    const unsigned char least = ansi == kShiftJis || ansi == kGbk || ansi == kUhc || ansi == kBig5 ? 0xE0 : 0x80;
    return std::any_of(text, end, [=](unsigned char b) { return b >= least; });
}

int ansiCodePageOf(const void* bytes, unsigned int n) {
    const auto* const text = static_cast<const unsigned char*>(bytes);
    const int ansi = Psdk::getAnsiCodePage();
    const bool isUtf8 = text && !asciiOnly(text, n) && _zvUtf::isWellFormedUtf8(text, n) && showsUtf8(text, n, ansi);
    return isUtf8 ? kUtf8 : ansi;
}

int ansiCodePageOfFile(const DataBuffer& file) {
    const unsigned char* const text = file.getData2();
    const unsigned int n = file.getSize();
    const int codePage = ansiCodePageOf(text, n);
    const bool isOther = codePage == kUtf8 && !asciiOnly(text, n) && !_zvUtf::isMostlyUtf8(text, n);
    return isOther ? kWindows1252 : codePage;
}

bool setUnnamed(const DataBuffer& bytes, XString& out) {
    return out.setFromDb_cp(ansiCodePageOf(bytes.getData2(), bytes.getSize()), bytes);
}

bool toAnsi(const StringBuffer& utf8, DataBuffer& out) {
    const int ansi = Psdk::getAnsiCodePage();
    DataBuffer converted;
    converted.m_secure = utf8.getSecureBuf();
    const bool isWhole = convertText(kUtf8, ansi, utf8.getString(), utf8.getSize(), converted);
    if (converted.isIncomplete()) return out.fail();
    const bool isReadAsWritten = isWhole && ansiCodePageOf(converted.getData2(), converted.getSize()) == ansi;
    return isReadAsWritten ? out.append(converted) : out.append(utf8);
}
