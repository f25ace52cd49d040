// Conversions between character sets.
#include <algorithm>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/ConvertText.h"
#include "core/strings/XString.h"
#include "core/text/_zvCharset.h"
#include "core/text/_zvUtf.h"
#include "core/text/CharsetNaming.h"
#include "core/text/CodePages.h"
#include "core/text/EncodingConvert.h"

// Converts the bytes of a buffer from one character set to another and replaces text held as
// UTF-16. Conversions write to a second buffer, which is handed to the caller or takes the place
// of the data at the end, so the source is never written while it is read. XML is tried in a fixed
// order: byte order mark, UTF-16, the declared charset, valid UTF-8, and windows-1252 as the last
// resort. An empty buffer gives no output.
bool DataBuffer::isReallyUtf8(int codePage) const {
    if (!alive()) return false;
    // The letters of Western Europe begin with C2 or C3.
    bool found = false;
    // Comparing i + 1 with m_size keeps the next byte inside the data, also when the size is 0.
    for (unsigned int i = 0; i + 1 < m_size && !found; i++) {
        found = (m_data[i] == 0xC2 || m_data[i] == 0xC3) && m_data[i + 1] >= 0x80;
    }
    if (!found) return false;
    LogNull log;
    EncodingConvert convert;
    DataBuffer utf8;
    // The pair alone proves little: C3 A9 is one letter in UTF-8 but two in windows-1252. Only
    // when the bytes don't convert cleanly from codePage do they count as UTF-8.
    return !convert.EncConvert(codePage, kUtf8, m_data, m_size, utf8, log) || convert.m_hadErrors;
}

void DataBuffer::cvUnicodeToUtf8(StringBuffer& out) const {
    DataBuffer utf8;
    out.clear();
    if (cvUnicodeToUtf8_db(utf8)) out.append(utf8);
}

bool DataBuffer::cvUnicodeToUtf8_db(DataBuffer& out) const {
    // Clearing out would destroy the source.
    if (&out == this) return false;
    out.clear();
    if (!alive() || m_size == 0) return false;
    convertText(kUtf16, kUtf8, m_data, m_size, out);
    return true;
}

void DataBuffer::toXString(const char* charsetName, XString& out) const {
    out.clear();
    if (!alive() || m_size == 0) return;
    _zvCharset charset;
    charset.setByName(charsetName);
    // A name without a code page is taken as UTF-8.
    const int codePage = charset.getCodePage() ? charset.getCodePage() : kUtf8;
    DataBuffer units;
    convertText(codePage, kNativeUtf16, m_data, m_size, units);
    // The size is in bytes but the count in units, so 6 bytes give 3.
    if (!units.empty()) out.setFromUtf16N_xe(units.getData2(), static_cast<int>(units.getSize() / 2));
}

// ---- XML ----

// The character set that the declaration of a document names, in lower case.
static bool declaredCharset(const char* text, size_t n, StringBuffer& charset) {
    constexpr size_t kMostBefore = 1024;  // further on it is that of a document within this one
    const char* start = stristrN(text, std::min(n, kMostBefore), "<?xml");
    const char* end = start ? static_cast<const char*>(memchr(start, '>', text + n - start)) : nullptr;
    if (!end) return false;
    StringBuffer declaration;
    declaration.appendN(start, static_cast<unsigned int>(end - start));
    declaration.removeFws();
    declaration.toLowerCase();
    const char* name = declaration.findSubstr("encoding=");
    if (!name) return false;
    name += strlen("encoding=");
    // The closing quote must be of the same kind as the opening one; a value without quotes counts
    // as no declaration. encoding="ISO-8859-1" gives iso-8859-1.
    const char* close = *name == '"' || *name == '\'' ? strchr(name + 1, *name) : nullptr;
    return close && charset.appendN(name + 1, static_cast<unsigned int>(close - name - 1));
}

bool DataBuffer::convertXmlToUtf8(LogBase& log) {
    LogContextExitor context(log, "convertXmlToUtf8");
    if (!alive() || m_size == 0) return false;
    if (beginsWith("\xEF\xBB\xBF", 3)) return removeChunk(0, 3);
    // This must come before the search for a declaration, which reads single bytes: in UTF-16 a
    // zero byte stands beside each letter of "<?xml".
    if (unicodeToUtf8(*this, log)) return true;

    StringBuffer charset;
    declaredCharset(reinterpret_cast<const char*>(m_data), m_size, charset);
    int codePage = charset.getSize() ? CharsetNaming::GetCodePage(charset) : kUtf8;
    // A declaration that was readable as ASCII can't be in a charset that isn't based on it, so
    // such a name is ignored like an unknown one.
    if (codePage == 0 || codePage == kUtf8 || !isAsciiBased(codePage)) {
        if (_zvUtf::isValidUtf8(m_data, m_size, m_size)) return true;
        codePage = kWindows1252;
        charset.setString("windows-1252");
    }
    if (log.m_verboseLogging) log.LogDataSb("convertFromCharset", charset);
    DataBuffer utf8;
    // A conversion with errors is still used if it produced text. If it produced none, the bytes
    // stay as they were.
    if (convertText(codePage, kUtf8, m_data, m_size, utf8, &log) || !utf8.empty()) takeData(utf8);
    return true;
}

// ---- Replacing text ----

int DataBuffer::replaceUnicodeString(const XString& find, const XString& replacement) {
    DataBuffer from, to;
    // The data is searched as little-endian bytes here, while the method below compares units in
    // the machine's own order.
    find.getUtf16_le(false, from);
    replacement.getUtf16_le(false, to);
    return replaceAllOccurances(from.m_data, from.m_size, to.m_data, to.m_size);
}

// Returns the number of replacements. On failure it is 0 and the text is unchanged, because the
// result is swapped in only after the last append.
int DataBuffer::replaceAllOccurancesUtf16NoCase(const XString& find, const XString& replacement) {
    if (!alive()) return 0;
    DataBuffer from, to, result;
    if (!find.getUtf16_xe(false, from) || !replacement.getUtf16_xe(false, to)) return 0;
    result.m_secure = m_secure;
    // Borrowed text may start at an odd address.
    if (reinterpret_cast<uintptr_t>(m_data) % alignof(uint16_t) && !reallocate(m_capacity)) return 0;
    auto unitsOf = [](const unsigned char* p) { return reinterpret_cast<const uint16_t*>(p); };
    const uint16_t* rest = unitsOf(m_data);
    unsigned int units = m_size / 2;
    const unsigned int findUnits = from.m_size / 2;
    int count = 0;
    while (const uint16_t* match = stristrU(rest, units, unitsOf(from.m_data), findUnits)) {
        const unsigned int before = static_cast<unsigned int>(match - rest);
        if (!result.append(rest, 2 * before) || !result.append(to)) return 0;
        // With 10 units left, a match at 3 and 2 units to find, 3 units are copied and 5 remain.
        units -= before + findUnits;
        rest = match + findUnits;
        count++;
    }
    // With the odd byte at the end, if there is one.
    if (count == 0 || !result.append(rest, 2 * units + m_size % 2)) return 0;
    swapData(result);
    return count;
}
