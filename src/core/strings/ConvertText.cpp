#include "core/strings/ConvertText.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/strings/chars/AsciiText.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/chars/Utf8Char.h"
#include "core/strings/chars/Windows1252.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"
#include "core/text/_zvUtf.h"
#include "core/text/CodePages.h"
#include "core/text/EncodingConvert.h"

// ---- Bytes that are no UTF-8 ----

int actionForBadBytes(int fromCodePage) {
    return fromCodePage == kUtf8 ? EncodingConvert::kWidenByte : EncodingConvert::kSkip;
}

// The next byte that is no UTF-8, or the end.
static const char* findBadByte(const char* p, const char* end) {
    static_assert(zvIsLittleEndian());
    while (p != end) {
        uint64_t eight = 0;
        if (end - p >= 8) {  // over ASCII
            memcpy(&eight, p, 8);
            eight &= 0x8080808080808080u;
            p += eight ? __builtin_ctzll(eight) / 8 : 8;
            if (!eight) continue;
        }
        const char* const at = p;
        if (nextUtf8Char(p, end) == kNoUtf8Char) return at;
    }
    return end;
}

// Halves of surrogate pairs belong to it here.
static bool isSoundUtf8(const void* text, unsigned int n) {
    constexpr unsigned int kLong = 64;  // from here on a look at all of it is quicker
    const auto* const p = static_cast<const char*>(text);
    return (n >= kLong && (asciiOnly(p, n) || _zvUtf::isWellFormedUtf8(static_cast<const unsigned char*>(text), n))) ||
           findBadByte(p, p + n) == p + n;
}

static bool isPdf(const StringBuffer& text) { return text.beginsWith("%PDF-1"); }

bool mendUtf8(StringBuffer& text, LogBase* log) {
    if (isSoundUtf8(text.getString(), text.getSize())) return true;
    if (log) warnOfBadBytes(kUtf8, text.getString(), text.getSize(), *log);
    if (isPdf(text)) return true;
    const char* p = text.getString();
    const char* const end = p + text.getSize();
    StringBuffer out;
    out.setSecureBuf(text.getSecureBuf());
    bool ok = true;
    while (p != end && ok) {
        const char* const bad = findBadByte(p, end);
        ok = out.appendN(p, static_cast<unsigned int>(bad - p));
        p = bad;
        if (p != end) ok = ok && appendUtf8Char(out, windows1252ToUnicode(static_cast<unsigned char>(*p++)));
    }
    if (ok) text.takeSb(out);
    return ok;
}

// The byte that has become the character; 0 for one below 80, or for another character.
static char byteReadAs(uint32_t character) {
    for (unsigned int byte = 0xFF; byte >= 0x80; --byte) {
        if (windows1252ToUnicode(static_cast<unsigned char>(byte)) == character) return static_cast<char>(byte);
    }
    return 0;
}

// Who appends a text in pieces may cut a character. Its first bytes, which have become letters, are taken back from the
// end of the text into `begun` when what follows completes it.
static void takeBackCutCharacter(XString& text, const char* next, unsigned int n, StringBuffer& begun) {
    constexpr int kMostBegun = 3;
    const StringBuffer& utf8 = text.getUtf8Sb();
    const char* const end = utf8.getString() + utf8.getSize();
    const char* p = end;
    char bytes[2 * kMostBegun];
    for (int count = 1; count <= kMostBegun && p != utf8.getString(); ++count) {
        do --p;
        while (p != utf8.getString() && (*p & 0xC0) == 0x80);
        const char* character = p;
        const char byte = byteReadAs(nextUtf8Char(character, end));
        if (!byte) return;
        memmove(bytes + 1, bytes, static_cast<size_t>(count) - 1);
        bytes[0] = byte;
        if ((byte & 0xC0) == 0x80) continue;
        const unsigned int more = std::min<unsigned int>(n, kMostBegun);
        memcpy(bytes + count, next, more);
        const char* joined = bytes;
        if (nextUtf8Char(joined, bytes + count + more) == kNoUtf8Char || joined <= bytes + count) return;
        begun.appendN(bytes, static_cast<unsigned int>(count));
        text.shortenNumUtf8Bytes(static_cast<int>(end - p));
        return;
    }
}

bool appendForeignUtf8(const void* text, unsigned int n, XString& out, LogBase* log) {
    const auto* const bytes = static_cast<const char*>(text);
    if (isSoundUtf8(text, n) || isPdf(out.getUtf8Sb())) return out.appendUtf8N(bytes, n);
    StringBuffer mended;
    mended.setSecureBuf(out.getSecureX());
    if ((*bytes & 0xC0) == 0x80) takeBackCutCharacter(out, bytes, n, mended);
    return mended.appendN(bytes, n) && mendUtf8(mended, log) && out.appendSbUtf8(mended);
}

bool takeForeignUtf8(DataBuffer& bytes, XString& out, LogBase* log) {
    return out.takeFromUtf8Db(bytes) && mendUtf8(out.getUtf8Sb_rw(), log);
}

bool setForeignUtf8(const StringBuffer& text, XString& out) {
    return out.setFromSbUtf8(text) && mendUtf8(out.getUtf8Sb_rw());
}

// ---- Conversions ----

static bool convert(int fromCodePage, int toCodePage, const void* text, unsigned int n, DataBuffer& out, LogBase* log,
                    int errorAction, bool isStrict = false) {
    EncodingConvert converter;
    converter.m_copyPdf = false;
    converter.setErrorAction(errorAction);
    LogNull discard;
    return converter.EncConvert(fromCodePage, toCodePage, static_cast<const unsigned char*>(text), n, out,
                                log ? *log : discard) &&
           !(isStrict && converter.m_hadErrors);
}

bool convertText(int fromCodePage, int toCodePage, const void* text, unsigned int n, DataBuffer& out, LogBase* log) {
    return convert(fromCodePage, toCodePage, text, n, out, log, actionForBadBytes(fromCodePage));
}

// Windows writes letters of its own under these names, where the code pages have none.
static int codePageMeantBy(int named) {
    static constexpr struct { int named, meant; } kPages[] = {{28591, 1252}, {28599, 1254}, {28601, 874}, {51949, 949}};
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
    if (meant != namedCodePage && (meant == 949 || std::any_of(bytes, bytes + n, isBetween))) {
        const unsigned int start = utf8.getSize();
        if (read(meant)) return true;
        utf8.shorten(utf8.getSize() - start);
    }
    return read(namedCodePage);
}

int webCodePage(int namedCodePage, const void* text, unsigned int n) {
    constexpr int kUsAscii = 20127, kWestern = 1252;
    if (namedCodePage != kUsAscii) return codePageMeantBy(namedCodePage);
    return _zvUtf::isWellFormedUtf8(static_cast<const unsigned char*>(text), n) ? kUtf8 : kWestern;
}

bool convertWebText(int namedCodePage, const void* text, unsigned int n, DataBuffer& utf8, LogBase& log) {
    const int codePage = webCodePage(namedCodePage, text, n);
    const bool isWindows = (codePage >= 1250 && codePage <= 1258) || codePage == 874;
    return convert(codePage, kUtf8, text, n, utf8, &log,
                   isWindows ? EncodingConvert::kWidenByte : actionForBadBytes(codePage));
}

bool convertHtmlText(int fromCodePage, int toCodePage, const void* text, unsigned int n, DataBuffer& out,
                     LogBase* log) {
    return convert(fromCodePage, toCodePage, text, n, out, log, EncodingConvert::kReference);
}

void warnOfBadBytes(int codePage, const void* text, unsigned int n, LogBase& log) {
    const bool isUtf8 = codePage == kUtf8;
    if (log.isDiscarding() || (isUtf8 && isSoundUtf8(text, n))) return;
    StringBuffer warning(isUtf8 ? "Bytes that are no UTF-8 are read as Windows-1252"
                                : "Bytes that are no character in the charset are missing from the text");
    if (isUtf8) {
        const char *const start = static_cast<const char*>(text), *const end = start + n;
        const char* const first = findBadByte(start, end);
        unsigned int count = 1;
        for (const char* p = first; (p = findBadByte(p + 1, end)) != end;) ++count;
        warning.append(": ");
        warning.append(count);
        warning.append(count > 1 ? ", the first in " : ", in ");
        appendPlace(start, static_cast<unsigned int>(first - start), warning);
    }
    warning.appendChar('.');
    log.LogDataSb("warning", warning);
}

void appendPlace(const void* text, unsigned int at, StringBuffer& out) {
    const auto* lineStart = static_cast<const char*>(text);
    const char* const place = lineStart + at;
    if (at >= 3 && !memcmp(text, "\xEF\xBB\xBF", 3)) lineStart += 3;
    unsigned int line = 1;
    while (const void* const lineEnd = memchr(lineStart, '\n', static_cast<size_t>(place - lineStart))) {
        lineStart = static_cast<const char*>(lineEnd) + 1;
        ++line;
    }
    const auto isLetter = [](char c) { return (c & 0xC0) != 0x80; };
    out.append("line ");
    out.append(line);
    out.append(", column ");
    out.append(static_cast<unsigned int>(std::count_if(lineStart, place, isLetter)) + 1);
}

bool isAsciiBased(int codePage) {
    DataBuffer utf8;
    return convertText(codePage, kUtf8, "<a", 2, utf8) && utf8.equals2("<a", 2);
}

// ---- Texts that show that they are Unicode ----

static constexpr int kUtf16le = 1200, kUtf16be = 1201, kUtf32le = 12000, kUtf32be = 12001;

// Unicode text without a byte-order mark, by the zero bytes around its first character. 0 when it has none.
static int codePageByZeros(const unsigned char* p) {
    if (!p[1] && !p[2] && !p[3]) return kUtf32le;
    if (!p[0] && !p[1] && !p[2]) return kUtf32be;
    if (!p[1] && !p[3]) return kUtf16le;
    return !p[0] && !p[2] ? kUtf16be : 0;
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
    if (!convertText(codePage, kUtf8, p, text.getSize(), utf8, &log) && utf8.empty()) return false;
    text.takeData(utf8);
    return true;
}
