/*
 * Converts bytes and strings between two named charsets and checks whether data is valid in one.
 * The public conversions record their input with keepInput, pass through convert, which sets up an
 * EncodingConvert from the current properties, then report losses with logLoss and record the
 * result with keepOutput. UTF-16 is the fixed other side for strings, so toUtf16 and fromUtf16
 * serve two public calls each. A charset name that was refused stays on record and blocks
 * conversions until a known one is set.
 */
#include "objects/ClsCharset.h"

#include <initializer_list>
#include <new>

#include "core/base/MethodCall.h"
#include "core/codings/_zvUrlEncode.h"
#include "core/codings/ContentCoding.h"
#include "core/strings/XString.h"
#include "core/text/_zvUtf.h"
#include "core/text/CharsetNaming.h"
#include "core/text/CodePages.h"
#include "core/text/EncodingConvert.h"

// Null when memory runs out; the caller has to check.
ClsCharset* ClsCharset::createNewCls() { return new (std::nothrow) ClsCharset; }

// ---- Properties ----

bool ClsCharset::Charset::set(const XString& name) {
    // Code page 0 means that the name is unknown. The previous name and code page then stay in
    // force for the getters, but the refused name is remembered, which makes isKnown false and
    // lets knowsCharsets stop later conversions. A known name empties that record again.
    const int codePage = CharsetToCodePage(name);
    m_unknownName.setString(codePage == 0 ? name.getUtf8() : "");
    if (codePage == 0) return false;
    m_codePage = codePage;
    return m_name.setString(name.getUtf8Sb());
}

void ClsCharset::get_FromCharset(XString& out) const {
    CritSecExitor lock(this);
    out.setFromSbUtf8(m_from.m_name);
}

bool ClsCharset::put_FromCharset(const XString& name) {
    CritSecExitor lock(this);
    return m_from.set(name);
}

void ClsCharset::get_ToCharset(XString& out) const {
    CritSecExitor lock(this);
    out.setFromSbUtf8(m_to.m_name);
}

bool ClsCharset::put_ToCharset(const XString& name) {
    CritSecExitor lock(this);
    return m_to.set(name);
}

bool ClsCharset::get_AltToCharset(XString& out) const {
    out.clear();
    // The name is looked up from the code page, so it can differ in spelling from the one that was
    // set.
    return m_altToCodePage != 0 && CodePageToCharset(m_altToCodePage, out);
}

bool ClsCharset::put_AltToCharset(const XString& name) {
    const int codePage = CharsetToCodePage(name);
    // 0 stands for no alternative charset, so an unknown name isn't stored and an earlier choice
    // stays.
    if (codePage) m_altToCodePage = codePage;
    return codePage != 0;
}

bool ClsCharset::SetErrorBytes(const DataBuffer& bytes) {
    CritSecExitor lock(this);
    m_errorBytes.clear();
    return m_errorBytes.append(bytes);
}

bool ClsCharset::SetErrorBytes(const unsigned char* bytes, int n) {
    DataBuffer data;
    // With n of zero or less the buffer stays empty, and the call below then removes the error
    // bytes.
    if (n > 0) data.borrowData(bytes, static_cast<unsigned int>(n));
    return SetErrorBytes(data);
}

void ClsCharset::SetErrorString(const XString& text, const XString& charset) {
    CritSecExitor lock(this);
    m_errorBytes.clear();
    // The string is converted to the charset given here, not to ToCharset, and the resulting bytes
    // are what conversions get.
    text.getConverted(charset.getUtf8(), m_errorBytes);
}

bool ClsCharset::get_DefaultBytes(DataBuffer& out) const {
    CritSecExitor lock(this);
    out.clear();
    return !m_errorBytes.empty() && out.append(m_errorBytes);
}

// ---- The last input and output ----

static void asHex(const DataBuffer& data, XString& out) {
    out.clear();
    out.appendHexData(data.getData2(), static_cast<int>(data.getSize()));
}

static void asQuotedPrintable(const DataBuffer& data, XString& out) {
    // A line length this large keeps shorter output on one line, without soft line breaks.
    constexpr unsigned int kOneLine = 9999999;
    ContentCoding coding;
    StringBuffer text;
    coding.setLineLength(kOneLine);
    coding.encodeQuotedPrintable(data.getData2(), data.getSize(), text);
    out.takeFromUtf8Sb(text);
}

void ClsCharset::get_LastInputAsHex(XString& out) const {
    CritSecExitor lock(this);
    asHex(m_lastInput, out);
}

void ClsCharset::get_LastOutputAsHex(XString& out) const {
    CritSecExitor lock(this);
    asHex(m_lastOutput, out);
}

void ClsCharset::get_LastInputAsQP(XString& out) const {
    CritSecExitor lock(this);
    asQuotedPrintable(m_lastInput, out);
}

void ClsCharset::get_LastOutputAsQP(XString& out) const {
    CritSecExitor lock(this);
    asQuotedPrintable(m_lastOutput, out);
}

// Clears both buffers even when saving is off, so a kept output never stands beside the input of
// another call. It must run before keepOutput, which only appends.
void ClsCharset::keepInput(const DataBuffer& in) {
    m_lastInput.clear();
    m_lastOutput.clear();
    if (m_saveLast) m_lastInput.append(in);
}

void ClsCharset::keepOutput(const DataBuffer& out) {
    if (m_saveLast) m_lastOutput.append(out);
}

// ---- Converting ----

bool ClsCharset::needsBstrCheck() const {
    // Tells by name whether FromCharset is one whose text can't contain zero bytes: these three,
    // or one of the families below.
    for (const char* name : {"utf-8", "ascii", "us-ascii"}) {
        if (m_from.m_name.equals(name)) return true;
    }
    return m_from.m_name.beginsWith("iso-2022-") || m_from.m_name.beginsWith("iso-8859-") ||
           m_from.m_name.beginsWith("windows-");
}

void ClsCharset::narrow(DataBuffer& text) const {
    // Turns 41 00 42 00 into 41 42 when the source charset is one of those above. Data without
    // that pattern stays as it is.
    if (needsBstrCheck() && text.altBytesNull()) text.dropNullBytes();
}

// Windows writes more Korean syllables under the name EUC-KR than that has.
int ClsCharset::pageToRead(int to) const {
    // EUC-KR is read with the larger UHC table, except when the target is EUC-KR as well: both
    // sides then keep the same code page.
    return m_from.m_codePage == kEucKr && to != kEucKr ? kUhc : m_from.m_codePage;
}

// Copies the error settings into a converter. Each conversion makes a new one, so a changed
// property takes effect with the next call.
void ClsCharset::setUp(EncodingConvert& converter) const {
    converter.setErrorAction(m_errorAction);
    converter.setAltDestCodepage(m_altToCodePage);
    converter.setDefBytes(m_errorBytes.getData2(), static_cast<int>(m_errorBytes.getSize()));
    converter.m_allowHalfPairs = false;
}

// Both sides: whoever misspells a name gets no file in another charset.
bool ClsCharset::knowsCharsets() {
    // FromCharset is looked at first; if both names were refused, the log shows only that one.
    // Both sides count even where one isn't used: a misspelled ToCharset also stops
    // ConvertToUtf16.
    const Charset& charset = m_from.isKnown() ? m_to : m_from;
    return charset.isKnown() || failWithName(m_log, charset.m_unknownName.getString(), "charset");
}

void ClsCharset::logLoss(int kind, const XString* path) {
    StringBuffer message("Non-convertable characters may have been dropped or substituted (");
    message.append(kind);
    message.appendChar(')');
    m_log.LogDataSb("from_charset", m_from.m_name);
    m_log.LogDataSb("to_charset", m_to.m_name);
    if (path) m_log.LogDataX("filename", *path);
    m_log.LogError(message.getString());
}

// Bytes that are no character fail no conversion: VerifyData finds them.
bool ClsCharset::hasAllLetters(int to, bool converted, const EncodingConvert& converter) {
    // UTF-8 can hold every character, so errors on the way to it come from bad source bytes and
    // not from a character the target lacks. They don't count as a failure. A conversion that
    // fails without such errors still does.
    return converted || (to == kUtf8 && converter.m_hadErrors);
}

// Every conversion here except the check in conforms goes through this method. The result is built
// in a separate buffer and handed over at the end, also when characters were lost, so out gets the
// partial result along with false.
bool ClsCharset::convert(int from, int to, const DataBuffer& in, DataBuffer& out) {
    if (!knowsCharsets()) return false;
    EncodingConvert converter;
    setUp(converter);
    if (m_log.m_verboseLogging) m_log.LogDataSize("incomingBytesQP", in.getSize());
    DataBuffer converted;  // the output may be the input
    converted.m_secure = out.m_secure;
    const bool ok =
        !in.isIncomplete() &&
        hasAllLetters(to, converter.EncConvert(from, to, in.getData2(), in.getSize(), converted, m_log), converter);
    // A failure without conversion errors and with a complete buffer leaves a missing table as the
    // explanation. The other cases aren't given this message.
    if (!ok && !converter.m_hadErrors && !converted.isIncomplete())
        m_log.LogError("One of the charsets is known by name only: there is no table for it.");
    out.takeData(converted);
    if (m_log.m_verboseLogging) m_log.LogDataSize("outputBytesQP", out.getSize());
    return ok;
}

bool ClsCharset::ConvertData(const DataBuffer& in, DataBuffer& out) {
    MethodCall call(*this, "ConvertData");
    m_log.LogDataLong("fromCodePage", m_from.m_codePage);
    m_log.LogDataLong("toCodePage", m_to.m_codePage);
    // A copy, because narrow may remove bytes and the caller's input is const.
    DataBuffer text(in);
    if (text.isIncomplete()) return false;
    narrow(text);
    // Kept after narrowing, so the last input shows the bytes that are really converted, not
    // necessarily those passed in.
    keepInput(text);

    m_log.LogDataUint32("numBytes", text.getSize());
    m_log.LogDataLong("errorAction", m_errorAction);
    m_log.LogDataLong("altToCodePage", m_altToCodePage);
    if (m_errorBytes.empty()) {
        m_log.LogInfo("No default bytes");
    } else {
        m_log.LogDataQP2("defaultBytesQP", m_errorBytes.getData2(), m_errorBytes.getSize());
    }
    // The page to read depends on the target: EUC-KR input is read as UHC unless it also goes to
    // EUC-KR.
    const bool ok = convert(pageToRead(m_to.m_codePage), m_to.m_codePage, text, out);
    m_log.LogDataUint32("outSizeInBytes", out.getSize());
    if (!ok) logLoss(1);
    keepOutput(out);
    return ok;
}

bool ClsCharset::toUtf16(const DataBuffer& in, DataBuffer& out) {
    keepInput(in);
    DataBuffer text;
    int codePage = pageToRead(kUtf16);
    // Has to come before the conversion, as it may change codePage to the byte order that the mark
    // shows. The mark's length is then skipped, so it doesn't turn up as a character: with a mark
    // of 3 bytes, 10 bytes of input leave 7 to convert. The kept input still includes it.
    const unsigned int mark = takeMark(in, codePage);
    text.borrowData(in.getData2() + mark, in.getSize() - mark);
    const bool ok = convert(codePage, kUtf16, text, out);
    if (!ok) logLoss(3);
    keepOutput(out);
    return ok;
}

bool ClsCharset::ConvertToUnicode(const DataBuffer& in, XString& out) {
    MethodCall call(*this, "ConvertToUnicode");
    DataBuffer units;
    bool ok = toUtf16(in, units);
    out.clear();
    // The append stands before ok so that it runs even after a loss: the caller gets the text that
    // could be converted, together with false. The division turns bytes into 16-bit units.
    ok = out.appendUtf16N_le(units.getData2(), units.getSize() / 2) && ok;
    return call.ends(ok);
}

bool ClsCharset::ConvertToUtf16(const DataBuffer& in, DataBuffer& out) {
    MethodCall call(*this, "ConvertToUtf16");
    return call.ends(toUtf16(in, out));
}

// The input is taken as UTF-16 whatever FromCharset says, and a byte-order mark isn't skipped
// here. The kept input is the UTF-16 bytes, also when the caller passed a string.
bool ClsCharset::fromUtf16(const DataBuffer& in, DataBuffer& out) {
    keepInput(in);
    const bool ok = convert(kUtf16, m_to.m_codePage, in, out);
    if (!ok) logLoss(4);
    keepOutput(out);
    return ok;
}

bool ClsCharset::ConvertFromUnicode(const XString& in, DataBuffer& out) {
    MethodCall call(*this, "ConvertFromUnicode");
    DataBuffer units;
    // If the string can't be turned into UTF-16, fromUtf16 isn't reached and the previously kept
    // input and output stay.
    return call.ends(in.getUtf16_le(false, units) && fromUtf16(units, out));
}

bool ClsCharset::ConvertFromUtf16(const DataBuffer& in, DataBuffer& out) {
    MethodCall call(*this, "ConvertFromUtf16");
    return call.ends(fromUtf16(in, out));
}

// Checks data by converting it to UTF-16 and discarding the output. UTF-16 itself goes to
// big-endian UTF-16 instead, so that the two code pages differ.
bool ClsCharset::conforms(int codePage, const DataBuffer& data) {
    EncodingConvert converter;
    setUp(converter);
    converter.m_copyPdf = false;
    auto isClean = [&](int from, int to, const DataBuffer& in, DataBuffer& out) {
        // Both conditions are needed: a conversion can report success although it met bad bytes,
        // which only m_hadErrors shows.
        return converter.EncConvert(from, to, in.getData2(), in.getSize(), out, m_log) && !converter.m_hadErrors;
    };
    DataBuffer utf16;
    // Between equal code pages nothing would be looked at.
    return isClean(codePage, codePage == kUtf16 ? kUtf16BigEndian : kUtf16, data, utf16);
}

bool ClsCharset::VerifyData(const XString& charset, const DataBuffer& data) {
    MethodCall call(*this, "VerifyData");
    m_log.LogDataX("charset", charset);
    // Kept before the name is checked, so the last input is replaced even when the charset is
    // invalid. The last output stays empty, as nothing is converted for the caller.
    keepInput(data);
    m_log.LogDataSize("hexSample", data.getSize());
    const int codePage = CharsetToCodePage(charset);
    if (codePage == 0) return failWith(m_log, "Invalid charset name");
    if (!conforms(codePage, data)) return failWith(m_log, "Data does not conform to charset");
    m_log.LogInfo("Success.");
    return true;
}

// ---- Helpers ----

int ClsCharset::CharsetToCodePage(const XString& name) { return CharsetNaming::numberOf(name.getUtf8()); }

bool ClsCharset::CodePageToCharset(int codePage, XString& out) {
    StringBuffer name;
    const bool known = CharsetNaming::GetCharsetName(codePage, name);
    // The name is handed over before known is tested, so out is replaced for an unknown number
    // too.
    return out.takeFromUtf8Sb(name) && known;
}

bool ClsCharset::UrlDecodeStr(const XString& in, XString& out) {
    StringBuffer text(in.getUtf8Sb());
    _zvUrlEncode::urlDecodeSb(text);
    // The decoded bytes are taken as UTF-8 if they are valid as such: %C3%A9 gives C3 A9, which is
    // é. A lone %E9 isn't valid UTF-8, so the decoding starts again from the ANSI form of the
    // input and the bytes are read in the ANSI code page.
    if (text.isValidUtf8()) return out.setFromSbUtf8(text);
    text.setString(in.getAnsiSb());
    _zvUrlEncode::urlDecodeSb(text);
    DataBuffer bytes;
    return bytes.append(text) && out.setFromDb("ansi", bytes);
}

// The case change works in place, so it is done on the copy in out and the input stays as it was.
bool ClsCharset::LowerCase(const XString& in, XString& out) { return out.copyFromX(in) && out.toLowerCase(); }

bool ClsCharset::UpperCase(const XString& in, XString& out) { return out.copyFromX(in) && out.toUpperCase(); }
