/*
 * Turns bytes in a charset into the string's text, and the text back into bytes. Charset names are
 * first resolved to code page numbers. Reading converts to UTF-8 and passes the result to setUtf8,
 * takeFromUtf8Db or appendUtf8N; writing starts from the wide form when that is valid and from
 * UTF-8 otherwise. The two directions share one convert function, which treats characters that got
 * lost differently for UTF-8 than for other targets.
 */
#include <cstring>

#include "core/codings/_clsEncode.h"
#include "core/log/LogNull.h"
#include "core/platform/Psdk.h"
#include "core/strings/chars/AsciiText.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/ConvertText.h"
#include "core/strings/XString.h"
#include "core/text/_zvCharset.h"
#include "core/text/_zvUtf.h"
#include "core/text/CodePages.h"
#include "core/text/EncodingConvert.h"

namespace {

constexpr int kEbcdic = 37;

// What an unknown name stands for differs between the operations: old texts with such labels are read like that.
int codePageOf(const char* charsetName, int unknown) {
    _zvCharset charset;
    charset.setByName(charsetName);
    return charset.getCodePage() ? charset.getCodePage() : unknown;
}

// The numbers up to 99 stand for base64, hex and the like, but for one old code page.
bool isBinaryEncoding(int codePage) { return codePage > 0 && codePage < 100 && codePage != kEbcdic; }

// A PDF file that somebody keeps in a string passes through charsets unharmed; only the wide ones must be what they
// say. Half a surrogate pair, which only texts can have, is a character that nearly all charsets lack.
bool convert(int from, int to, const void* data, unsigned int n, DataBuffer& out, LogBase* log,
             bool withPreamble = false) {
    EncodingConvert converter;
    converter.m_copyPdf = codeUnitSize(to) == 1;
    converter.setErrorAction(EncodingConvert::kKeepByte);
    LogNull discard;
    // Callers may pass a null log; the messages then go to the discarding one.
    LogBase& messages = log ? *log : discard;
    const auto* bytes = static_cast<const unsigned char*>(data);
    const bool ok = withPreamble ? converter.EncConvertWithPreamble(from, to, bytes, n, out, messages)
                                 : converter.EncConvert(from, to, bytes, n, out, messages);
    if (to == kUtf8 && converter.m_hadLoss) warnOfBadBytes(messages);
    // Loss on the way to UTF-8 gives a warning and still counts as success, while for other
    // targets it makes the result false. What the converter has written stays in out either way.
    return ok && (to == kUtf8 || !converter.m_hadLoss);
}

// Most who read a text would take a zero byte for its end. From some charsets the converter leaves them out.
bool getWithoutZeros(const unsigned char* data, unsigned int n, DataBuffer& out) {
    // Bytes without a zero are handed over as they are. The others are appended first, because
    // removeByteValue edits the buffer.
    if (!memchr(data, 0, n)) {
        out.borrowData(data, n);
        return true;
    }
    const bool ok = out.append(data, n);
    out.removeByteValue(0);
    return ok;
}

template <typename Unit>
bool hasZeroUnit(const unsigned char* data, unsigned int n) {
    // Whole units are looked at: of 5 bytes in 16-bit units, the first 4.
    for (unsigned int i = 0; i < n / sizeof(Unit); i++) {
        if (asciitext::unitAt<Unit>(data, i) == 0) return true;
    }
    return false;
}

bool hasZeros(int codePage, const unsigned char* data, unsigned int n) {
    const unsigned int size = codeUnitSize(codePage);
    // The wide charsets need a look at units instead of bytes: a UTF-16 "A" is 41 and 00, which
    // has a zero byte but no zero unit. Testing n first keeps empty input away from memchr.
    if (size == 1) return n && memchr(data, 0, n);
    return size == 2 ? hasZeroUnit<uint16_t>(data, n) : hasZeroUnit<uint32_t>(data, n);
}

// Of bytes that are called UTF-8: what they show themselves to be.
int codePageShownBy(const DataBuffer& bytes, bool withZeros) {
    // A mark at the start decides at once. Without one, detection is tried only for bytes with
    // zeros among them, and when it finds nothing the bytes stay UTF-8.
    if (const _zvUtf::Mark* const mark = _zvUtf::markAt(bytes.getData2(), bytes.getSize())) return mark->codePage;
    const int detected = withZeros ? bytes.detectObviousCodePage() : 0;
    return detected > 0 ? detected : kUtf8;
}

void warnOfZeros(int codePage, const unsigned char* data, unsigned int n, LogBase* log) {
    // The search for zeros may read all the data, so it comes last and is skipped when nobody
    // would see the warning.
    if (log && !log->isDiscarding() && hasZeros(codePage, data, n))
        log->LogData("warning", "Zero bytes were left out of the text.");
}

}  // namespace

// ---- Bytes to text ----

bool XString::setFromDb_cp(int codePage, const DataBuffer& bytes, LogBase* log) {
    if (codePage == kUtf8) {
        const bool withZeros = hasZeros(kUtf8, bytes.getData2(), bytes.getSize());
        // Bytes that turn out to be in another code page leave this branch and take the conversion
        // below, with the code page they showed.
        codePage = codePageShownBy(bytes, withZeros);
        if (codePage == kUtf8) {
            if (!setUtf8(reinterpret_cast<const char*>(bytes.getData2()), bytes.getSize())) return false;
            if (!withZeros) return true;
            m_utf8.removeCharOccurances(0);  // as in every other charset
            warnOfZeros(kUtf8, bytes.getData2(), bytes.getSize(), log);
            return true;
        }
    }
    DataBuffer utf8;
    utf8.m_secure = m_secure;
    bool ok = convert(codePage, kUtf8, bytes.getData2(), bytes.getSize(), utf8, log);
    warnOfZeros(codePage, bytes.getData2(), bytes.getSize(), log);
    // takeFromUtf8Db stands before ok so that it runs in any case. The other way round, a failed
    // conversion would leave the old text in place.
    return takeFromUtf8Db(utf8) && ok;
}

bool XString::setFromDb(const char* charsetName, const DataBuffer& bytes, LogBase* log) {
    return setFromDb_cp(codePageOf(charsetName, Psdk::getAnsiCodePage()), bytes, log);
}

bool XString::takeFromEncodingDb(DataBuffer& bytes, const char* charsetName, LogBase* log) {
    // The old text is gone even when the conversion fails, and bytes is emptied in both cases, so
    // the caller cannot try again with the same buffer.
    weakClear();
    const bool ok = appendFromEncodingN(bytes.getData2(), bytes.getSize(), charsetName, log);
    bytes.secureClear();
    return ok;
}

bool XString::appendFromEncoding(const char* text, const char* charsetName) {
    return appendFromEncodingN(reinterpret_cast<const unsigned char*>(text), zvStrLen(text), charsetName);
}

bool XString::appendFromEncodingDb(const DataBuffer& bytes, const char* charsetName, LogBase* log) {
    // Names may come in quotes, like "iso-8859-1" with its quotes from a header. Only those are
    // copied to have the quotes taken out.
    if (!charsetName || !strchr(charsetName, '"'))
        return appendFromEncodingN(bytes.getData2(), bytes.getSize(), charsetName, log);
    StringBuffer name(charsetName);
    name.removeCharOccurances('"');
    return appendFromEncodingN(bytes.getData2(), bytes.getSize(), name.getString(), log);
}

bool XString::appendFromEncodingN(const unsigned char* data, unsigned int n, const char* charsetName, LogBase* log) {
    if (!data || n == 0) return true;
    StringBuffer name(charsetName);
    name.trim2();
    const bool isUtf8 = name.getSize() == 0 || name.equalsIgnoreCase("utf-8");
    // An unknown name means UTF-8 here, as does one that is empty after trimming, whereas
    // setFromDb falls back on the ANSI code page.
    const int codePage = isUtf8 ? kUtf8 : codePageOf(name.getString(), kUtf8);
    // ASCII bytes are the same in UTF-8 and need neither a buffer nor a conversion.
    if (codePage == kUtf8 && asciiOnly(data, n)) return appendUtf8N(reinterpret_cast<const char*>(data), n);
    warnOfZeros(codePage, data, n, log);
    DataBuffer utf8;
    utf8.m_secure = m_secure;
    if (codePage == kUtf8) {
        if (!getWithoutZeros(data, n, utf8)) return false;
    } else {
        convert(codePage, kUtf8, data, n, utf8, log);
        utf8.removeByteValue(0);
    }
    return !utf8.isIncomplete() && appendUtf8N(reinterpret_cast<const char*>(utf8.getData2()), utf8.getSize());
}

int XString::charsetToCodePage(const XString& charsetName) {
    return codePageOf(charsetName.getUtf8(), Psdk::getAnsiCodePage());
}

// ---- Text to bytes ----

bool XString::getConverted_cp(int codePage, DataBuffer& out) const {
    // When a valid form is already in the wanted code page, its bytes are appended as they stand.
    // Requests for a preamble go to convertTo directly, past these shortcuts.
    if (codePage == kUtf8 && m_utf8Valid) return out.append(m_utf8);
    if (m_wideValid && codePage == (m_wideIsUtf16 ? kNativeUtf16 : kNativeUtf32))
        return out.append(m_wide.getData2(), wideTextSize());
    return convertTo(codePage, false, out);
}

bool XString::convertTo(int codePage, bool withPreamble, DataBuffer& out) const {
    // For such a number the text is taken as the encoded side, so out receives the decoded bytes:
    // with base64, the text "QUI=" gives 41 42.
    if (isBinaryEncoding(codePage)) {
        if (!makeUtf8()) return out.fail();
        LogNull log;
        return _clsEncode::decodeBinary(codePage, m_utf8, out, true, log);
    }
    if (m_wideValid)
        return convert(m_wideIsUtf16 ? kNativeUtf16 : kNativeUtf32, codePage, m_wide.getData2(), wideTextSize(), out,
                       nullptr, withPreamble);
    if (!makeUtf8()) return out.fail();
    return convert(kUtf8, codePage, m_utf8.getString(), m_utf8.getSize(), out, nullptr, withPreamble);
}

bool XString::getConverted(const char* charsetName, DataBuffer& out) const {
    return getConverted_cp(codePageOf(charsetName, kUtf8), out);
}

bool XString::getConverted(const _zvCharset& charset, DataBuffer& out) const {
    return getConverted_cp(charset.getCodePage(), out);
}

bool XString::getConvertedWithPreamble(const char* charsetName, DataBuffer& out) const {
    return getConvertedWithPreamble_cp(codePageOf(charsetName, kUtf8), out);
}

bool XString::getConvertedWithPreamble(const _zvCharset& charset, DataBuffer& out) const {
    return getConvertedWithPreamble_cp(charset.getCodePage(), out);
}

bool XString::getConvertedWithPreamble_cp(int codePage, DataBuffer& out) const {
    return convertTo(codePage, true, out);
}

bool XString::toStringBytes(const char* charsetName, bool withPreamble, DataBuffer& out) const {
    // An unknown name is passed on as 0 here, unlike in getConverted, which reads it as UTF-8.
    int codePage = codePageOf(charsetName, 0);
    return withPreamble ? getConvertedWithPreamble_cp(codePage, out) : getConverted_cp(codePage, out);
}

bool XString::extractToDb(const char* charsetName, DataBuffer& out) {
    out.clear();
    if (m_utf8Valid && codePageOf(charsetName, kUtf8) == kUtf8) {
        out.takeString(m_utf8);
    } else {
        // After a failure the text is still there, and extractForCoding relies on that to try
        // again in UTF-8. Only success clears the string.
        if (!getConverted(charsetName, out)) return false;
    }
    strongClear();
    return true;
}
