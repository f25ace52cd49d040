/*
 * Converts text between code pages through one helper, convert, whose error action and strictness
 * set the public functions apart. For text from outside, codePageMeantBy swaps a named code page
 * for the Windows one used under its name: convertAsMeant tries that and falls back on the named
 * one, while convertWebText settles on one code page beforehand. unicodeToUtf8 recognizes UTF-16
 * and UTF-32 by a byte-order mark or by zero bytes, and replaces the buffer's text.
 */
#include "core/strings/ConvertText.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "core/text/_zvUtf.h"
#include "core/text/CodePages.h"
#include "core/text/EncodingConvert.h"

// ---- Conversions ----

static bool convert(int fromCodePage, int toCodePage, const void* text, unsigned int n, DataBuffer& out, LogBase* log,
                    int errorAction, bool isStrict = false) {
    EncodingConvert converter;
    converter.m_copyPdf = false;
    converter.setErrorAction(errorAction);
    LogNull discard;
    // A strict conversion fails also when EncConvert succeeds but the converter has noted errors.
    return converter.EncConvert(fromCodePage, toCodePage, static_cast<const unsigned char*>(text), n, out,
                                log ? *log : discard) &&
           !(isStrict && converter.m_hadErrors);
}

bool convertText(int fromCodePage, int toCodePage, const void* text, unsigned int n, DataBuffer& out, LogBase* log) {
    return convert(fromCodePage, toCodePage, text, n, out, log, EncodingConvert::kKeepByte);
}

// Windows writes letters of its own under these names, where the code pages have none.
static int codePageMeantBy(int named) {
    static constexpr struct {
        int named, meant;
    } kPages[] = {{kLatin1, kWindows1252}, {28599, 1254}, {28601, 874}, {kEucKr, kUhc}};
    const auto* const page = std::find_if(std::begin(kPages), std::end(kPages),
                                          [=](const auto& candidate) { return candidate.named == named; });
    return page != std::end(kPages) ? page->meant : named;
}

bool convertAsMeant(int namedCodePage, const void* text, unsigned int n, DataBuffer& utf8, LogBase& log) {
    const int meant = codePageMeantBy(namedCodePage);
    const auto isBetween = [](unsigned char c) { return c >= 0x80 && c <= 0x9F; };
    const auto* const bytes = static_cast<const unsigned char*>(text);
    const auto read = [&](int codePage) {
        return convert(codePage, kUtf8, text, n, utf8, &log, EncodingConvert::kSkip, true);
    };
    // The single-byte Windows pages add their letters in bytes 0x80 to 0x9F, so without such a
    // byte the name is taken at its word. UHC has added letters outside that range too, and is
    // tried each time.
    if (meant != namedCodePage && (meant == kUhc || std::any_of(bytes, bytes + n, isBetween))) {
        const unsigned int start = utf8.getSize();
        if (read(meant)) return true;
        // A failed read may have appended part of the text. If utf8 held 10 bytes before and 25
        // now, 15 are cut off.
        utf8.shorten(utf8.getSize() - start);
    }
    return read(namedCodePage);
}

int webCodePage(int namedCodePage, const void* text, unsigned int n) {
    if (namedCodePage != kUsAscii) return codePageMeantBy(namedCodePage);
    // Pure ASCII counts as UTF-8 here. A lone byte 0xE9 isn't well formed, and makes the text
    // Windows-1252.
    return _zvUtf::isWellFormedUtf8(static_cast<const unsigned char*>(text), n) ? kUtf8 : kWindows1252;
}

bool convertWebText(int namedCodePage, const void* text, unsigned int n, DataBuffer& utf8, LogBase& log) {
    const int codePage = webCodePage(namedCodePage, text, n);
    const bool isWindows = (codePage >= 1250 && codePage <= 1258) || codePage == 874;
    return convert(codePage, kUtf8, text, n, utf8, &log,
                   isWindows ? EncodingConvert::kWidenByte : EncodingConvert::kKeepByte);
}

bool convertHtmlText(int fromCodePage, int toCodePage, const void* text, unsigned int n, DataBuffer& out,
                     LogBase* log) {
    return convert(fromCodePage, toCodePage, text, n, out, log, EncodingConvert::kReference);
}

void warnOfBadBytes(LogBase& log) {
    log.LogData("warning", "Bytes that are no character in the charset are missing from the text.");
}

bool isAsciiBased(int codePage) {
    // In UTF-16 these two bytes make a single unit, 0x613C or 0x3C61, so "<a" doesn't come back.
    DataBuffer utf8;
    return convertText(codePage, kUtf8, "<a", 2, utf8) && utf8.equals2("<a", 2);
}

// ---- Texts that show that they are Unicode ----

// Unicode text without a byte-order mark, by the zero bytes around its first character. 0 when it has none.
static int codePageByZeros(const unsigned char* p) {
    // UTF-32 must be tested first: 3C 00 00 00 would pass the UTF-16 test below as well, while 3C
    // 00 61 00 passes only that.
    if (!p[1] && !p[2] && !p[3]) return kUtf32;
    if (!p[0] && !p[1] && !p[2]) return kUtf32BigEndian;
    if (!p[1] && !p[3]) return kUtf16;
    return !p[0] && !p[2] ? kUtf16BigEndian : 0;
}

bool unicodeToUtf8(DataBuffer& text, LogBase& log) {
    constexpr unsigned int kFirstBytes = 4;
    const unsigned char* const p = text.getData2();
    const _zvUtf::Mark* const mark = _zvUtf::markAt(p, text.getSize());
    int codePage = mark ? mark->codePage : 0;
    if (codePage == kUtf8) return false;
    if (!codePage && text.getSize() >= kFirstBytes && memchr(p, 0, kFirstBytes)) codePage = codePageByZeros(p);
    if (!codePage) return false;
    DataBuffer utf8;
    utf8.m_secure = text.m_secure;
    // A partial conversion is accepted; one that yields nothing leaves the text alone. Since p
    // points into text, takeData has to wait until the conversion is over.
    if (!convertText(codePage, kUtf8, p, text.getSize(), utf8, &log) && utf8.empty()) return false;
    text.takeData(utf8);
    return true;
}
