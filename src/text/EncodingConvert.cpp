#include "text/EncodingConvert.h"

#include <algorithm>
#include <cstring>

#include "core/base/ZvSettings.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogContextExitor.h"
#include "core/strings/StringBuffer.h"
#include "text/CharsetNaming.h"
#include "text/CodePageTables.h"
#include "text/Japanese.h"
#include "text/Korean.h"
#include "text/MacArabic.h"
#include "text/_zvUtf.h"

static constexpr int kEbcdicUsCanada = 37;
static constexpr int kAscii = 20127;

static bool isIso2022Jp(int codePage) { return codePage >= 50220 && codePage <= 50222; }
static bool isUtf32(int codePage) {
    return codePage == 12000 || codePage == 12001 || codePage == 65005 || codePage == 65006;
}
static bool isBigEndian(int codePage) { return codePage == 1201 || codePage == 12001 || codePage == 65006; }

// The numbers below 100 are content encodings, but for one old code page.
static bool isCodePage(int number) { return number > 99 || number == kEbcdicUsCanada; }

void EncodingConvert::setDefBytes(const unsigned char* bytes, int n) {
    m_numDefBytes = bytes && n > 0 ? std::min<int>(n, sizeof m_defBytes) : 0;
    if (m_numDefBytes) memcpy(m_defBytes, bytes, m_numDefBytes);
}

void EncodingConvert::cleanupMemory() { releaseCodePageTables(); }

// ---- By name, and from and to the process's code pages ----

bool EncodingConvert::EncConvertWithPreamble(int from, int to, const unsigned char* data, unsigned int n,
                                             DataBuffer& out, LogBase& log) {
    if (to == 0) to = from;
    m_hadErrors = false;
    if (to == 65001) out.append("\xEF\xBB\xBF", 3);
    if (to == 1201) out.append("\xFE\xFF", 2);
    if (to == 1200) out.append("\xFF\xFE", 2);
    return EncConvert(from, to, data, n, out, log);
}

bool EncodingConvert::ChConvert(StringBuffer& from, StringBuffer& to, const unsigned char* data, unsigned int n,
                                DataBuffer& out, LogBase& log) {
    m_hadErrors = false;
    const int fromCodePage = CharsetNaming::GetCodePage(from);
    const int toCodePage = CharsetNaming::GetCodePage(to);
    return fromCodePage && toCodePage && EncConvert(fromCodePage, toCodePage, data, n, out, log);
}

bool EncodingConvert::ChConvert2(StringBuffer& from, int to, const unsigned char* data, unsigned int n, DataBuffer& out,
                                 LogBase& log) {
    int fromCodePage = CharsetNaming::GetCodePage(from);
    if (!fromCodePage) {
        log.LogError("Unrecognized fromCharset");
        log.LogDataSb("charsetName", from);
        fromCodePage = 65001;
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
    return codePage ? codePage : 65001;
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
static unsigned int asSize(int n) { return n > 0 ? static_cast<unsigned int>(n) : 0; }

bool EncodingConvert::AnsiToMultiByte(int to, const char* data, int n, DataBuffer& out, LogBase& log) {
    return EncConvert(ZvSettings::getAnsiCodePage(), to, asBytes(data), asSize(n), out, log);
}

bool EncodingConvert::MultiByteToAnsi(int from, const unsigned char* data, int n, DataBuffer& out, LogBase& log) {
    return EncConvert(from, ZvSettings::getAnsiCodePage(), data, asSize(n), out, log);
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
    m_hadErrors = false;
    if (!data || n == 0) return true;
    if (m_copyPdf && n > 6 && !memcmp(data, "%PDF-1", 6)) return out.append(data, n);

    LogContextExitor context(log, "EncConvert");
    if (log.m_verboseLogging) {
        log.LogDataLong("fromCodePage", from);
        log.LogDataLong("toCodePage", to);
    }
    const bool splitsPairs = from == 65001 && !m_allow4ByteUtf8;
    if (from == 0 || to == 0 || (from == to && !splitsPairs)) return out.append(data, n);
    if (!isCodePage(from) || !isCodePage(to)) return false;

    if (isIso2022Jp(from) || from == 50225) return convertFromIso2022(from, to, data, n, out, log);
    if (from == 10004) {
        DataBuffer visual;
        if (!visual.append(data, n)) return false;
        reorderMacArabic(visual.getData2(), n);
        return convertTo(from, to, visual.getData2(), n, out, log);
    }
    return convertTo(from, to, data, n, out, log);
}

bool EncodingConvert::convertFromIso2022(int from, int to, const unsigned char* data, unsigned int n, DataBuffer& out,
                                         LogBase& log) {
    DataBuffer decoded;
    decoded.m_secure = out.m_secure;
    if (from == 50225) {
        Korean().Iso2022ToKsc(data, n, decoded);
        return EncConvert(949, to, decoded.getData2(), decoded.getSize(), out, log);
    }
    if (log.m_verboseLogging) log.LogInfo("Converting from iso-2022-*");
    Japanese().Iso2022ToShiftJis(data, n, decoded, log);
    return EncConvert(932, to, decoded.getData2(), decoded.getSize(), out, log);
}

// The targets that are made from another one.
bool EncodingConvert::convertTo(int from, int to, const unsigned char* data, unsigned int n, DataBuffer& out,
                                LogBase& log) {
    int by = 0;
    if (to == 65000) by = 1200;
    if (isUtf32(to)) by = 65001;
    if (isIso2022Jp(to)) by = 932;
    if (to == 50225) by = 949;
    if (!by) {
        const bool ok = convert_a(from, to, data, n, out, log);
        if (to != 1201) return ok;
        if (!ok) m_hadErrors = true;
        return true;  // callers count on it
    }

    DataBuffer text;
    text.m_secure = out.m_secure;
    bool ok = true;
    if (by == 65001 && from == 65001) {
        text.borrowData(data, n);
    } else {
        ok = convert_a(from, by, data, n, text, log);
    }
    if (by == 932 && !text.empty()) Japanese().ShiftJisToIso2022(text.getData2(), text.getSize(), out, log);
    if (by == 949 && !text.empty()) ok &= Korean().KscToIso2022(text.getData2(), text.getSize(), out);
    if (ok && by == 1200) ok = _zvUtf::Utf16XEToUtf7(text, out);
    if (ok && by == 65001) ok = _zvUtf::Utf8toUtf32(isBigEndian(to), text, out);
    if (!ok) m_hadErrors = true;
    return ok;
}

// Skips the byte-order mark of Unicode text. One for the other byte order turns bigEndian round.
static void skipByteOrderMark(int codePage, bool& bigEndian, const unsigned char*& data, unsigned int& n) {
    unsigned int length = 0;
    if (codePage == 65001) {
        if (_zvUtf::hasUtf8Preamble(data, n)) length = 3;
    } else if (codePage == 1200 || codePage == 1201) {
        if (n >= 2 && (!memcmp(data, "\xFE\xFF", 2) || !memcmp(data, "\xFF\xFE", 2))) length = 2;
        if (length) bigEndian = data[0] == 0xFE;
    } else if (isUtf32(codePage)) {
        if (n >= 4 && (!memcmp(data, "\0\0\xFE\xFF", 4) || !memcmp(data, "\xFF\xFE\0\0", 4))) length = 4;
        if (length) bigEndian = data[0] == 0;
    }
    data += length;
    n -= length;
}

static bool containsAscii(int codePage) {
    return codePage == 65001 || (codePage >= 1250 && codePage <= 1258) || (codePage >= 28591 && codePage <= 28605);
}

static bool appendAscii(const unsigned char* data, unsigned int n, bool only7Bit, DataBuffer& out) {
    if (!only7Bit) return out.append(data, n);
    unsigned char* end = out.getAppendPtr(n);
    if (!end) return false;
    unsigned int kept = 0;
    for (unsigned int i = 0; i < n; ++i) {
        if (data[i] - 1u < 0x7F) end[kept++] = data[i];
    }
    out.addToSize(kept);
    return true;
}

bool EncodingConvert::convert_a(int from, int to, const unsigned char* data, unsigned int n, DataBuffer& out,
                                LogBase& log) {
    LogContextExitor context(log, "convert_a");
    bool bigEndian = isBigEndian(from);
    skipByteOrderMark(from, bigEndian, data, n);
    if (n == 0) return true;

    if (from == to && bigEndian == isBigEndian(from) && (from != 65001 || m_allow4ByteUtf8)) return out.append(data, n);
    if (from == kAscii && containsAscii(to)) return appendAscii(data, n, to == 65001, out);

    // The alphabet of text messages is converted by way of UTF-8.
    if (to == 55000) {
        if (from == 65001) return _zvUtf::utf8_to_gsm(data, n, out, log);
        DataBuffer utf8;
        return convert_a(from, 65001, data, n, utf8, log) &&
               _zvUtf::utf8_to_gsm(utf8.getData2(), utf8.getSize(), out, log);
    }
    DataBuffer unicode;
    unicode.m_secure = out.m_secure;
    if (from == 55000) {
        if (to == 65001) return _zvUtf::gsm_to_utf8(data, n, out, log);
        _zvUtf::gsm_to_utf8(data, n, unicode, log);
        return convert_a(65001, to, unicode.getData2(), unicode.getSize(), out, log);
    }

    // All other Unicode forms are made UTF-8 or UTF-16LE first.
    if (from == 65000 || isUtf32(from) || bigEndian) {
        if (!makeNative(from, bigEndian, data, n, unicode)) return false;
        from = isUtf32(from) ? 65001 : 1200;
        data = unicode.getData2();
        n = unicode.getSize();
        if (n == 0) return true;
    }
    if (from == to && (from != 65001 || m_allow4ByteUtf8)) return out.append(data, n);
    return convertByUtf16(from, to, data, n, out, log);
}

bool EncodingConvert::makeNative(int from, bool bigEndian, const unsigned char* data, unsigned int n, DataBuffer& out) {
    if (from == 65000) {
        DataBuffer utf7;
        utf7.borrowData(data, n);
        if (!_zvUtf::Utf7ToUtf16_xe(utf7, out)) m_hadErrors = true;
        return true;
    }
    if (!isUtf32(from)) {
        if (n >= 2 && !out.append(data, n & ~1u)) return false;
        out.byteSwap21();
        return true;
    }
    DataBuffer utf32;
    if (n >= 4 && !utf32.append(data, n & ~3u)) return false;
    if (bigEndian) utf32.byteSwap4321();
    return _zvUtf::Utf32ToUtf8(utf32, out);
}
