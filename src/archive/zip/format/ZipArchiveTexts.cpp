#include <algorithm>
#include <cstring>

#include "archive/zip/format/ZipArchive.h"
#include "core/log/LogNull.h"
#include "core/platform/Portable.h"
#include "core/text/CharsetNaming.h"
#include "core/text/EncodingConvert.h"
#include "core/text/NameBytes.h"

// Names and comments that aren't marked as UTF-8. They should be in the code page of DOS, but many programs write that
// of Windows, so the bytes have to tell which it is.

using namespace Zip;

static constexpr int kWindows = 1252, kDosWithEuro = 858;

// How many more of its bytes are common letters in Windows' Western code page than in those of DOS.
static int numWindowsLetters(std::string_view text) {
    int count = 0;
    for (const unsigned char c : text) {
        const auto within = [c](int low, int high) { return c >= low && c <= high; };
        const bool isEither = within(0xB5, 0xB7) || c == 0xC6 || c == 0xE1;  // "ß" of DOS is "á" of Windows
        const bool isMark = c == 0x85 || within(0x91, 0x97);                 // dashes and quotes of Windows
        if (c >= 0xA6 && !isEither) ++count;
        if (c >= 0x80 && c < 0xA6 && !isMark) --count;
    }
    return count;
}

// "Nº", "1½" and "n°" have the bytes of Windows' "§", "«" and "ø" there, so what stands in front tells which it is.
static bool isDosSign(char before, char c) {
    if (c == '\xF8') return before && strchr("0123456789Nn", before);
    return strchr("\xA6\xA7\xAB\xAC", c) && StringBuffer::isAlphaNumeric(before);
}

// What a byte from 0x80 on tells of a text that should have the code page of DOS: D and p are letters and punctuation
// there, and W would be a line or a sign, but is a letter of Windows.
static constexpr char kTells[] =
    ".D.D.DDDDDDDDDDD"
    "D....DDDDDDDDDDD"
    "pDppDDWWWWWWWWWW"
    "WWWWW....WWWW..W"
    "WWWWWW..WWWWWWWW"
    "................"
    "...............W"
    "WWWWWWWWWWWWWWWW";

// 0 when the text doesn't tell.
static int codePageOf(std::string_view text) {
    int letters = 0, punctuation = 0;
    char before = 0;
    for (const char c : text) {
        const char tells = c & 0x80 ? kTells[c & 0x7F] : '.';
        if (tells == 'D') return kDosWithEuro;
        if (tells == 'p') ++punctuation;
        if (tells == 'W' && !isDosSign(before, c)) ++letters;
        before = c;
    }
    if (letters < punctuation) return kDosWithEuro;
    return letters > 0 ? kWindows : 0;
}

int ZipArchive::checkFixPathCodePage(int codePage, bool isChosen) {
    if (!m_windowsLead) {
        m_windowsLead = Lead();
        for (const ZipEntryInfo& entry : m_entries) {
            for (const std::string_view text : {entry.rawName, entry.comment}) {
                if ((entry.record.flags & kUtf8) || isUtf8(text)) continue;
                m_windowsLead->letters += numWindowsLetters(text);
                const int codePageTold = codePageOf(text);
                if (codePageTold == kWindows) ++m_windowsLead->texts;
                if (codePageTold == kDosWithEuro) --m_windowsLead->texts;
            }
        }
    }
    const int lead = isChosen ? m_windowsLead->texts : m_windowsLead->letters;
    if (lead == 0) return codePage;
    return lead > 0 ? kWindows : kDosWithEuro;
}

std::string ZipArchive::getPathUtf8(const ZipEntryInfo& entry, int codePage, bool isChosen) {
    return entry.unicodePath.empty() ? toUtf8(entry, entry.rawName, codePage, isChosen)
                                     : std::string(entry.unicodePath);
}

// Bytes that the code page lacks stay apart, so that no two names become one.
static std::string utf8Of(std::string_view text, int codePage) {
    LogNull quiet;
    DataBuffer utf8;
    EncodingConvert converter;
    converter.m_copyPdf = false;
    converter.m_keepsZeros = true;
    if (converter.EncConvert(codePage, kUtf8CodePage, reinterpret_cast<const unsigned char*>(text.data()), text.size(),
                             utf8, quiet) &&
        !converter.m_hadErrors)
        return {reinterpret_cast<const char*>(utf8.getData2()), utf8.getSize()};
    StringBuffer bytes, name;
    bytes.appendN(text.data(), text.size());
    appendNameText(bytes, CharsetNaming::nameOf(codePage), name);
    return name.getString();
}

std::string ZipArchive::toUtf8(const ZipEntryInfo& entry, std::string_view text, int codePage, bool isChosen) {
    constexpr int kDos = 437, kWesternDos = 850;
    const bool isUnicode = codePage == kUtf8CodePage;
    const bool isSure = !isUnicode && codePage != kDos && codePage != kWesternDos;
    // Windows' own choice says nothing of Unix. Elsewhere the application has made it.
    const bool mayBeUtf8 = !isSure || (kIsWindows && !isChosen && entry.record.isMadeOnUnix());
    // On Unix a name is any bytes, and keeps them. Elsewhere what isn't UTF-8 has the format's own code page.
    if ((entry.record.flags & kUtf8) || (isUnicode && entry.record.isMadeOnUnix()) || (mayBeUtf8 && isUtf8(text)))
        return std::string(text);
    if (!isSure) codePage = checkFixPathCodePage(isUnicode ? kDos : codePage, isChosen && !isUnicode);
    std::string all;
    // Part by part, so that a directory has one name whatever stands behind it.
    for (size_t length; !text.empty(); text.remove_prefix(length)) {
        length = std::min(text.find('/'), text.size() - 1) + 1;
        const std::string part(text.substr(0, length));
        all += mayBeUtf8 && isUtf8(part) ? part : utf8Of(part, codePage);
    }
    return all;
}
