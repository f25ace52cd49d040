/*
 * Converts text between code pages. The calls by name and those for the process's code pages end
 * in EncConvert, which copies where nothing is to be done and first decodes text with shift states
 * and Mac Arabic. convertTo then makes a halfway text for targets that need one, while convert_a
 * drops a byte-order mark and chooses the way by source and target. m_hadErrors and m_hadLoss
 * gather what went wrong on the way; as EncConvert clears them at its start, they speak of the
 * last call alone.
 */
#include "core/text/EncodingConvert.h"

#include <algorithm>
#include <cstring>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogContextExitor.h"
#include "core/platform/Psdk.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"
#include "core/text/_zvUtf.h"
#include "core/text/CharsetNaming.h"
#include "core/text/CodePages.h"
#include "core/text/CodePageTables.h"
#include "core/text/HzText.h"
#include "core/text/Japanese.h"
#include "core/text/Korean.h"
#include "core/text/MacArabic.h"
#include "zelvane/ZvSettings.h"

static constexpr int kEbcdicUsCanada = 37;
static constexpr int kGsm = 55000;

static bool isIso2022Jp(int codePage) { return codePage >= 50220 && codePage <= 50222; }
static bool isUtf32(int codePage) { return codeUnitSize(codePage) == 4; }
static bool isBigEndian(int codePage) {
    // Of the two further numbers for UTF-32, 65006 is big-endian and 65005 little-endian.
    return codePage == kUtf16BigEndian || codePage == kUtf32BigEndian || codePage == 65006;
}

// The numbers below 100 are content encodings, but for one old code page.
static bool isCodePage(int number) { return number > 99 || number == kEbcdicUsCanada; }

void EncodingConvert::setDefBytes(const unsigned char* bytes, int n) {
    // Bytes beyond the size of m_defBytes are cut off; null or a length of 0 or less leaves no
    // default bytes.
    m_numDefBytes = bytes && n > 0 ? std::min<int>(n, sizeof m_defBytes) : 0;
    if (m_numDefBytes) memcpy(m_defBytes, bytes, m_numDefBytes);
}

// The tables are shared by all converters, so no thread may be converting meanwhile. A later
// conversion builds them again.
void EncodingConvert::cleanupMemory() { releaseCodePageTables(); }

// ---- By name, and from and to the process's code pages ----

bool EncodingConvert::EncConvertWithPreamble(int from, int to, const unsigned char* data, unsigned int n,
                                             DataBuffer& out, LogBase& log) {
    // 0 stands for the source's own code page here, so that its mark can be found.
    if (to == 0) to = from;
    m_hadErrors = false;
    // The mark is written before the conversion and therefore also stands in front of empty text.
    if (const _zvUtf::Mark* const mark = _zvUtf::markOf(to)) out.append(mark->bytes, mark->size);
    return EncConvert(from, to, data, n, out, log);
}

bool EncodingConvert::ChConvert(StringBuffer& from, StringBuffer& to, const unsigned char* data, unsigned int n,
                                DataBuffer& out, LogBase& log) {
    // Cleared here as well, because EncConvert isn't reached when one of the names is unknown.
    m_hadErrors = false;
    const int fromCodePage = CharsetNaming::GetCodePage(from);
    const int toCodePage = CharsetNaming::GetCodePage(to);
    return fromCodePage && toCodePage && EncConvert(fromCodePage, toCodePage, data, n, out, log);
}

bool EncodingConvert::ChConvert2(StringBuffer& from, int to, const unsigned char* data, unsigned int n, DataBuffer& out,
                                 LogBase& log) {
    int fromCodePage = CharsetNaming::GetCodePage(from);
    // An unknown source is logged and read as UTF-8, whereas ChConvert fails on it.
    if (!fromCodePage) {
        log.LogError("Unrecognized fromCharset");
        log.LogDataSb("charsetName", from);
        fromCodePage = kUtf8;
    }
    return EncConvert(fromCodePage, to, data, n, out, log);
}

bool EncodingConvert::ChConvert2p(const char* from, int to, const unsigned char* data, unsigned int n, DataBuffer& out,
                                  LogBase& log) {
    StringBuffer name(from);
    return ChConvert2(name, to, data, n, out, log);
}

static int codePageOrUtf8(StringBuffer& charset) {
    const int codePage = CharsetNaming::GetCodePage(charset);
    return codePage ? codePage : kUtf8;
}

bool EncodingConvert::ChConvert3(int from, StringBuffer& to, const unsigned char* data, unsigned int n, DataBuffer& out,
                                 LogBase& log) {
    return EncConvert(from, codePageOrUtf8(to), data, n, out, log);
}

bool EncodingConvert::ChConvert3p(int from, const char* to, const unsigned char* data, unsigned int n, DataBuffer& out,
                                  LogBase& log) {
    StringBuffer name(to);
    return ChConvert3(from, name, data, n, out, log);
}

bool EncodingConvert::ChConvert3_withPreamble(int from, StringBuffer& to, const unsigned char* data, unsigned int n,
                                              DataBuffer& out, LogBase& log) {
    return EncConvertWithPreamble(from, codePageOrUtf8(to), data, n, out, log);
}

static const unsigned char* asBytes(const char* text) { return reinterpret_cast<const unsigned char*>(text); }
// A negative length counts as empty; a bare cast would make it a huge one.
static unsigned int asSize(int n) { return n > 0 ? static_cast<unsigned int>(n) : 0; }

bool EncodingConvert::AnsiToMultiByte(int to, const char* data, int n, DataBuffer& out, LogBase& log) {
    return EncConvert(Psdk::getAnsiCodePage(), to, asBytes(data), asSize(n), out, log);
}

bool EncodingConvert::MultiByteToAnsi(int from, const unsigned char* data, int n, DataBuffer& out, LogBase& log) {
    return EncConvert(from, Psdk::getAnsiCodePage(), data, asSize(n), out, log);
}

bool EncodingConvert::OemToMultiByte(int to, const char* data, int n, DataBuffer& out, LogBase& log) {
    return EncConvert(ZvSettings::getOemCodePage(), to, asBytes(data), asSize(n), out, log);
}

bool EncodingConvert::MultiByteToOem(int from, const unsigned char* data, int n, DataBuffer& out, LogBase& log) {
    return EncConvert(from, ZvSettings::getOemCodePage(), data, asSize(n), out, log);
}

// ---- The conversion ----

bool EncodingConvert::EncConvert(int from, int to, const unsigned char* data, unsigned int n, DataBuffer& out,
                                 LogBase& log) {
    // Convertors that call EncConvert for a second step lose what they noted before, so they set
    // the flags after it.
    m_hadErrors = m_hadLoss = false;
    if (!data || n == 0) return true;
    if (m_copyPdf && n > 6 && !memcmp(data, "%PDF-1", 6)) return out.append(data, n);

    LogContextExitor context(log, "EncConvert", !log.isDiscarding());
    if (log.m_verboseLogging) {
        log.LogDataLong("fromCodePage", from);
        log.LogDataLong("toCodePage", to);
    }
    if (from == 20932) from = kEucJp;  // Windows has two numbers for it
    if (to == 20932) to = kEucJp;
    // Without m_allow4ByteUtf8 even UTF-8 to UTF-8 goes through the conversion, since a plain copy
    // would keep sequences of four bytes.
    const bool splitsPairs = from == kUtf8 && !m_allow4ByteUtf8;
    if (from == 0 || to == 0 || (from == to && !splitsPairs)) return out.append(data, n);
    // The number of a content encoding, such as the 3 of "hex", ends here, unless both were the
    // same and the data have been copied above.
    if (!isCodePage(from) || !isCodePage(to)) return false;
    // UHC has the codes of EUC-KR and more syllables, so these are converted instead of being
    // treated as errors.
    if (from == kEucKr && m_errorAction == kKeepByte) from = kUhc;
    m_fromCodePage = from;

    if (isIso2022Jp(from) || from == kIso2022Kr || from == kHz)
        return convertFromSevenBits(from, to, data, n, out, log);
    if (from == kMacArabic) {
        // The reordering works in place and the caller's data are constant, hence the copy. It
        // takes over m_secure from out, as the other temporary buffers do, so that the text is
        // handled there as in the result.
        DataBuffer visual;
        visual.m_secure = out.m_secure;
        if (!visual.append(data, n)) return false;
        reorderMacArabic(visual.getData2(), n);
        return convertTo(from, to, visual.getData2(), n, out, log);
    }
    return convertTo(from, to, data, n, out, log);
}

// Where two bytes of seven bits stand for a character, by shift states.
bool EncodingConvert::convertFromSevenBits(int from, int to, const unsigned char* data, unsigned int n, DataBuffer& out,
                                           LogBase& log) {
    DataBuffer decoded;
    decoded.m_secure = out.m_secure;
    if (isIso2022Jp(from) && log.m_verboseLogging) log.LogInfo("Converting from iso-2022-*");
    const bool isWhole = from == kHz          ? hzToGbk(data, n, decoded)
                         : from == kIso2022Kr ? Korean().Iso2022ToKsc(data, n, decoded)
                                              : Japanese().Iso2022ToShiftJis(data, n, decoded);
    // What is missing from the halfway text would be missing from the result, so this fails even
    // if the next step could go on.
    if (decoded.isIncomplete()) return out.fail();
    // This must name the charset that the decoder chosen above writes.
    const int plain = from == kHz ? kGbk : from == kIso2022Kr ? kUhc : kShiftJis;
    const bool ok = EncConvert(plain, to, decoded.getData2(), decoded.getSize(), out, log);
    // Has to come after EncConvert, which clears both flags. The return value still tells only how
    // the second step went.
    if (!isWhole) m_hadErrors = m_hadLoss = true;
    return ok;
}

// The code page that text for this one is made in first. 0 for none.
static int codePageBefore(int to) {
    if (to == kUtf7) return kUtf16;
    if (isUtf32(to)) return kUtf8;
    if (isIso2022Jp(to)) return kShiftJis;
    // HZ can hold no more than GB 2312, so text for it is made in EUC-CN, although HZ is read as
    // the wider GBK.
    if (to == kHz) return kEucCn;
    return to == kIso2022Kr ? kUhc : 0;
}

bool EncodingConvert::convertTo(int from, int to, const unsigned char* data, unsigned int n, DataBuffer& out,
                                LogBase& log) {
    // A target without a halfway code page is reached directly by convert_a.
    if (codePageBefore(to)) return convertInTwoSteps(from, to, data, n, out, log);
    const bool ok = convert_a(from, to, data, n, out, log);
    if (to != kUtf16BigEndian) return ok;
    // For big-endian UTF-16 a failure is only noted in m_hadErrors; just an incomplete result
    // makes the call fail.
    if (!ok) m_hadErrors = true;
    return !out.isIncomplete();  // callers count on success with characters that it lacks
}

bool EncodingConvert::convertInTwoSteps(int from, int to, const unsigned char* data, unsigned int n, DataBuffer& out,
                                        LogBase& log) {
    DataBuffer text;
    text.m_secure = out.m_secure;
    // Set only while the first step runs, and 0 again before the text is encoded.
    m_halfwayCodePage = codePageBefore(to);
    bool ok;
    if (from != m_halfwayCodePage) {
        ok = convert_a(from, m_halfwayCodePage, data, n, text, log);
    } else if (m_allowHalfPairs && (from != kUtf8 || m_errorAction == kSkip || _zvUtf::isWellFormedUtf8(data, n))) {
        // Text that is in the halfway code page already is copied if half pairs are allowed. UTF-8
        // must then be well-formed as well, unless the error action is kSkip.
        ok = text.append(data, n);
    } else {
        ok = convertByUtf16(from, from, data, n, text, log);  // so that bad bytes get their substitutes
    }
    m_halfwayCodePage = 0;
    if (text.isIncomplete()) return out.fail();

    // The encoders for ISO-2022 and HZ run even if the first step reported a failure, so that the
    // rest of the text comes out. UTF-7 and UTF-32 are written only after a success.
    if (isIso2022Jp(to)) {
        Japanese().ShiftJisToIso2022(text.getData2(), text.getSize(), out);
    } else if (to == kHz) {
        gb2312ToHz(text.getData2(), text.getSize(), out);
    } else if (to == kIso2022Kr) {
        const bool isWhole = Korean().KscToIso2022(text.getData2(), text.getSize(), out);
        if (!isWhole) m_hadLoss = true;
        ok = ok && isWhole;
    } else if (ok) {
        ok = to == kUtf7 ? _zvUtf::Utf16XEToUtf7(text, out) : _zvUtf::Utf8toUtf32(isBigEndian(to), text, out);
    }
    if (!ok) m_hadErrors = true;
    return ok && !out.isIncomplete();
}

bool EncodingConvert::isConvertible(int codePage) {
    // These need no table of their own: the Unicode forms are converted by rule, and EncConvert
    // replaces 20932 by kEucJp. The next line adds the targets with a halfway code page, and those
    // with a table.
    if (codePage == kUtf8 || codePage == kUtf16 || codePage == kUtf16BigEndian || codePage == 20932) return true;
    return codePage == kGsm || codePageBefore(codePage) || hasCodePageTable(codePage);
}

// Skips the byte-order mark of Unicode text. One for the other byte order turns bigEndian round.
static void skipByteOrderMark(int codePage, bool& bigEndian, const unsigned char*& data, unsigned int& n) {
    // Without a mark, length stays 0 and bigEndian keeps what the code page says. With code page
    // 1200 and the bytes FE FF 00 41, two bytes are skipped and bigEndian becomes true, so that 00
    // 41 is read as "A". In UTF-32 a first byte of 0 shows the big-endian mark.
    unsigned int length = 0;
    if (codePage == kUtf8) {
        if (_zvUtf::hasUtf8Preamble(data, n)) length = 3;
    } else if (codePage == kUtf16 || codePage == kUtf16BigEndian) {
        if (n >= 2 && (!memcmp(data, "\xFE\xFF", 2) || !memcmp(data, "\xFF\xFE", 2))) length = 2;
        if (length) bigEndian = data[0] == 0xFE;
    } else if (isUtf32(codePage)) {
        if (n >= 4 && (!memcmp(data, "\0\0\xFE\xFF", 4) || !memcmp(data, "\xFF\xFE\0\0", 4))) length = 4;
        if (length) bigEndian = data[0] == 0;
    }
    data += length;
    n -= length;
}

bool EncodingConvert::convertAscii(int to, const unsigned char* data, unsigned int n, DataBuffer& out) {
    // Other targets get the bytes unchanged, even those from 80 on.
    if (to != kUtf8) return out.append(data, n);
    unsigned char* end = out.getAppendPtr(n);
    if (!end) return false;
    unsigned char* const start = end;
    // The result can't be longer than the input, so n bytes are enough. Without m_keepsZeros, 41
    // 00 C9 42 becomes 41 42; as two of four bytes were kept, both flags are set.
    end = std::copy_if(data, data + n, end, [this](unsigned char b) { return (b || m_keepsZeros) && b < 0x80; });
    const unsigned int kept = static_cast<unsigned int>(end - start);
    out.addToSize(kept);
    if (kept < n) m_hadErrors = m_hadLoss = true;
    return true;
}

bool EncodingConvert::convert_a(int from, int to, const unsigned char* data, unsigned int n, DataBuffer& out,
                                LogBase& log) {
    LogContextExitor context(log, "convert_a", !log.isDiscarding());
    bool bigEndian = isBigEndian(from);
    skipByteOrderMark(from, bigEndian, data, n);
    // Text that consists of nothing but a mark is a success with nothing to write.
    if (n == 0) return true;

    const bool splitsPairs = from == kUtf8 && !m_allow4ByteUtf8;
    // The byte order is compared, too: text for 1200 whose mark says big-endian must still be
    // swapped, although both numbers are the same.
    if (from == to && bigEndian == isBigEndian(from) && !splitsPairs) return out.append(data, n);
    if (from == kUsAscii && (to == kUtf8 || isWindowsOrIso8859(to))) return convertAscii(to, data, n, out);
    if (from == kGsm || to == kGsm) return convertGsm(from, to, data, n, out, log);
    if (from == kUtf7 || isUtf32(from) || bigEndian) return convertUnicode(from, bigEndian, to, data, n, out, log);
    if (from == kUtf16BigEndian) from = kUtf16;  // its mark has said so
    return convertByUtf16(from, to, data, n, out, log);
}

// The alphabet of text messages, by way of UTF-8.
bool EncodingConvert::convertGsm(int from, int to, const unsigned char* data, unsigned int n, DataBuffer& out,
                                 LogBase& log) {
    // With UTF-8 on one side a single step is enough. Reading into UTF-8 succeeds even with
    // errors, which only the flags tell; writing the GSM alphabet fails on them.
    if (from == kUtf8 || to == kUtf8) {
        auto* convert = from == kUtf8 ? _zvUtf::utf8_to_gsm : _zvUtf::gsm_to_utf8;
        const bool ok = convert(data, n, out, log);
        if (!ok) m_hadErrors = m_hadLoss = true;
        return ok || to == kUtf8;
    }
    DataBuffer utf8;
    utf8.m_secure = out.m_secure;
    // Each of the two calls has UTF-8 on one side, so the one that comes back here ends in the
    // branch above.
    return convert_a(from, kUtf8, data, n, utf8, log) &&
           convert_a(kUtf8, to, utf8.getData2(), utf8.getSize(), out, log);
}

static bool holdsCodePoints(const DataBuffer& utf32) {
    for (unsigned int i = 0; i < utf32.getSize(); i += 4) {
        const unsigned int c = zvGetUnaligned32(true, utf32.getDataAt2(i));
        // Refuses numbers above 10FFFF and surrogates: the mask turns D800 to DFFF into D800,
        // while E000 stays E000. The values are read as little-endian, so big-endian text has to
        // be swapped before.
        if (c > 0x10FFFF || (c & 0xFFFFF800) == 0xD800) return false;
    }
    return true;
}

// The Unicode forms that are made UTF-8 or UTF-16LE first.
bool EncodingConvert::convertUnicode(int from, bool bigEndian, int to, const unsigned char* data, unsigned int n,
                                     DataBuffer& out, LogBase& log) {
    DataBuffer source, native;
    source.m_secure = native.m_secure = out.m_secure;
    const unsigned int unitSize = from == kUtf7 ? 1 : isUtf32(from) ? 4 : 2;
    // Bytes that don't fill a unit are dropped and noted: of 7 bytes of UTF-32, 4 are converted.
    // Fewer bytes than one unit give no text, but still success.
    if (n % unitSize) m_hadErrors = m_hadLoss = true;
    if (n < unitSize) return true;
    if (!source.append(data, n - n % unitSize)) return false;

    if (from == kUtf7) {
        if (!_zvUtf::Utf7ToUtf16_xe(source, native)) m_hadErrors = m_hadLoss = true;
    } else if (isUtf32(from)) {
        if (bigEndian) source.byteSwap4321();
        // Only notes the error; the text is converted all the same.
        if (!holdsCodePoints(source)) m_hadErrors = m_hadLoss = true;
        _zvUtf::Utf32ToUtf8(source, native);
    } else {
        // Only big-endian UTF-16 comes here, since convert_a sends little-endian text elsewhere.
        source.byteSwap21();
        native.takeData(source);
    }
    const int form = isUtf32(from) ? kUtf8 : kUtf16;
    // The text is finished if it has the target's form and nothing in it needs a further look: for
    // UTF-8 four-byte sequences must be allowed, for UTF-16 half pairs. Otherwise it goes through
    // convertByUtf16, even into the same form.
    const bool isReady = form == kUtf8 ? m_allow4ByteUtf8 : m_allowHalfPairs;
    if (form == to && isReady) return out.append(native);
    return native.empty() || convertByUtf16(form, to, native.getData2(), native.getSize(), out, log);
}
