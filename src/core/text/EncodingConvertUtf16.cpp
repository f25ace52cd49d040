// The way by UTF-16, which every conversion between two tables takes.
#include <algorithm>
#include <cstring>

#include "core/base/Wipe.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/chars/Windows1252.h"
#include "core/text/_zvUtf.h"
#include "core/text/CodePages.h"
#include "core/text/CodePageTable.h"
#include "core/text/CodePageTables.h"
#include "core/text/EncodingConvert.h"
#include "core/text/kernels/CodePageKernels.h"
#include "core/text/kernels/UtfKernels.h"
#include "core/text/LongCodes.h"

struct EncodingConvert::Side {
    int codePage;
    const CodePageTable* table = nullptr;  // null for Unicode

    bool isUnicode() const { return codePage == kUtf8 || codePage == kUtf16 || codePage == kUtf16BigEndian; }
};

static const char* describeWay(int from, int to) {
    if (from == kUtf16 && to == kUtf8) return "converting from utf-16 to utf-8";
    if (from == kUtf8 && to == kUtf16) return "converting from utf-8 to utf-16";
    if (from == kUtf8) return "Converting from utf-8 using utf-16 as a pivot table...";
    if (to == kUtf8) return "Converting to utf-8 using utf-16 as a pivot table...";
    return "Converting by using utf-16 as a pivot table...";
}

bool EncodingConvert::convertByUtf16(int fromCodePage, int toCodePage, const unsigned char* data, unsigned int n,
                                     DataBuffer& out, LogBase& log) {
    Side from{fromCodePage}, to{toCodePage};
    if (!from.isUnicode() && !ensureTableToUnicode(fromCodePage, from.table)) {
        if (log.m_verboseLogging) log.LogError("ensureHashToUnicode failed.");
        return out.fail();
    }
    if (!to.isUnicode() && !ensureTableFromUnicode(toCodePage, to.table)) return out.fail();
    if ((!from.isUnicode() && !from.table) || (!to.isUnicode() && !to.table)) return false;
    if (log.m_verboseLogging) log.LogInfo(describeWay(fromCodePage, toCodePage));

    if (fromCodePage != kUtf16) return readBytes(from, to, data, data + n, out, log);
    if (n % 2) m_hadErrors = m_hadLoss = true;
    if (n == 1) return false;
    return writeUnits(from, to, data, data + n, out) && (toCodePage != kUtf8 || n % 2 == 0);
}

// Where to write at least `needed` more bytes. What doesn't fit makes the buffer grow by `wanted`, if it can.
static unsigned char* reserve(DataBuffer& out, uint64_t needed, uint64_t wanted) {
    if (needed > out.getBufSize() - out.getSize()) {
        const uint64_t most = UINT32_MAX - out.getSize();
        const auto n = static_cast<unsigned int>(std::min(wanted, most));
        const bool grown = needed <= most && (out.empty() ? out.ensureBuffer(n) : out.expandBuffer(n));
        if (!grown) return out.getAppendPtr(static_cast<unsigned int>(std::min<uint64_t>(needed, UINT32_MAX)));
    }
    return out.getData2() + out.getSize();
}

static unsigned int storeCharacter(unsigned char* units, char32_t c) {
    if (c < 0x10000) {
        storeUnit(units, c);
        return 2;
    }
    storeUnit(units, 0xD7C0 + (c >> 10));
    storeUnit(units + 2, 0xDC00 | (c & 0x3FF));
    return 4;
}

static bool isPairAt(const unsigned char* p, const unsigned char* end) {
    return end - p >= 4 && (loadUnit(p) & 0xFC00) == 0xD800 && (loadUnit(p + 2) & 0xFC00) == 0xDC00;
}

// Where half a surrogate pair stands alone; without one, the end.
static const unsigned char* findHalfPair(const unsigned char* p, const unsigned char* end) {
    for (; end - p >= 2; p += 2) {
        if ((loadUnit(p) & 0xF800) != 0xD800) continue;
        if (!isPairAt(p, end)) return p;
        p += 2;
    }
    return end;
}

// The same in UTF-8, where each half has three bytes.
static const unsigned char* findHalfPairUtf8(const unsigned char* p, const unsigned char* end) {
    const auto halfAt = [end](const unsigned char* at) {
        return end - at >= 3 && at[0] == 0xED && (at[1] & 0xE0) == 0xA0 && (at[2] & 0xC0) == 0x80 ? at[1] & 0xF0 : 0;
    };
    while (p < end && (p = static_cast<const unsigned char*>(memchr(p, 0xED, static_cast<size_t>(end - p))))) {
        const int half = halfAt(p);
        const bool isPair = half == 0xA0 && halfAt(p + 3) == 0xB0;
        if (half && !isPair) return p;
        p += isPair ? 6 : 1;
    }
    return end;
}

// Whether a single-byte code page has neither the byte nor the control character of that number.
static bool isUndefinedControl(int codePage, char32_t c) {
    constexpr int kFirstOfSevenBits = 20105, kLastOfSevenBits = 20127;
    if (c < 0x80 || c >= 0xA0 || (codePage >= kFirstOfSevenBits && codePage <= kLastOfSevenBits)) return false;
    const CodePageTable *units = nullptr, *codes = nullptr;
    return ensureTableToUnicode(codePage, units) && ensureTableFromUnicode(codePage, codes) && units && codes &&
           !units->isDoubleByte() && !units->lookup(c) && !codes->lookup(c);
}

// What the quick loops stop at: a longer code, or bytes that are no character. Answers how many bytes that was.
unsigned int EncodingConvert::readOther(const Side& from, const Side& to, const unsigned char* p,
                                        const unsigned char* end, DataBuffer& out, LogBase& log, bool& isLacking) {
    unsigned int length = 0;
    if (const char32_t character = from.table ? readLongCode(from.codePage, p, end, length) : 0) {
        unsigned char units[4];
        const unsigned int size = storeCharacter(units, character);
        if (!writeUnits(from, to, units, units + size, out)) isLacking = true;
        return length;
    }
    if (!m_hadErrors && log.m_verboseLogging) {
        log.LogError(from.table ? "imperfect conversion in convertToUnicodeHCVar"
                                : "Found invalid utf-8 when trying to convert to utf-16.");
        log.LogDataLong("m_errorAction", m_errorAction);
    }
    return handleBadBytes(from, to, p, end, out);
}

// From UTF-8 or a code page. On the way to another code page the text passes through a small block, so that what stands
// for a bad byte goes straight to its place in the output.
bool EncodingConvert::readBytes(const Side& from, const Side& to, const unsigned char* in, const unsigned char* end,
                                DataBuffer& out, LogBase& log) {
    static constexpr ptrdiff_t kBlock = 1024;
    unsigned char block[2 * kBlock + 2];
    const bool direct = to.codePage == kUtf16;
    const bool mayHaveHalves = !from.table && !m_allowHalfPairs;
    const unsigned char* half = mayHaveHalves ? findHalfPairUtf8(in, end) : end;
    bool isLacking = false, reserved = false;
    while (in < end) {
        if (half < in) half = findHalfPairUtf8(in, end);
        const unsigned char* limit = end;
        unsigned char* units = block;
        if (direct) {
            // Once something longer has been put in the place of bad bytes, more of it may follow.
            const uint64_t needed = 2 * uint64_t(end - in) + 2;
            units = reserve(out, needed, reserved ? 2 * needed : needed);
            if (!units) return false;
            reserved = true;
        } else {
            limit = in + std::min(end - in, kBlock);
        }
        limit = std::min(limit, half);
        unsigned char* unitsEnd =
            from.table ? codePageToUtf16(*from.table, in, limit, end, units) : utf8ToUtf16(in, limit, end, units);
        bool stoppedEarly = in < limit || (in == half && in < end);
        if (direct) {
            out.addToSize(static_cast<unsigned int>(unitsEnd - units));
        } else {
            // The other half of a pair may come next, in three bytes of its own: then this one waits for it.
            const bool endsInHalf = unitsEnd - units > 2 && (loadUnit(unitsEnd - 2) & 0xFC00) == 0xD800;
            if (endsInHalf && in >= limit && in < end) {
                unitsEnd -= 2;
                in -= 3;
                stoppedEarly = false;
            }
            if (!writeUnits(from, to, units, unitsEnd, out)) isLacking = true;
        }
        if (stoppedEarly) in += readOther(from, to, in, end, out, log, isLacking);
    }
    if (out.m_secure) wipeMemory(block, sizeof block);
    return !isLacking;
}

static unsigned char* copyUnits(const unsigned char*& in, const unsigned char* limit, unsigned char* out) {
    const size_t n = static_cast<size_t>(limit - in) & ~size_t{1};
    memcpy(out, in, n);
    in += n;
    return out + n;
}

static unsigned char* swapUnits(const unsigned char*& in, const unsigned char* limit, unsigned char* out) {
    for (; limit - in >= 2; in += 2, out += 2) storeUnit(out, __builtin_bswap16(loadUnit(in)));
    return out;
}

// The loop of utf16ToUtf8, with the zeros that it leaves out.
static unsigned char* utf16ToUtf8WithZeros(const unsigned char*& in, const unsigned char* limit,
                                           const unsigned char* end, unsigned char* out, bool allow4Byte) {
    while (limit - in >= 2) {
        const unsigned char* zero = in;
        while (limit - zero >= 2 && loadUnit(zero)) zero += 2;
        out = utf16ToUtf8(in, zero, end, out, allow4Byte);
        if (limit - zero < 2) break;
        *out++ = 0;
        in = zero + 2;
    }
    return out;
}

// The quick loops: up to the limit, or to a character that they don't know.
unsigned char* EncodingConvert::writeKnownUnits(const Side& to, const unsigned char*& in, const unsigned char* limit,
                                                const unsigned char* end, unsigned char* out) const {
    if (to.table) return utf16ToCodePage(*to.table, in, limit, out);
    if (to.codePage == kUtf16BigEndian) return swapUnits(in, limit, out);
    if (to.codePage == kUtf16) return copyUnits(in, limit, out);
    const bool allow4Byte = m_allow4ByteUtf8 && g_allow_4byte_utf8.load(std::memory_order_relaxed);
    auto* const toUtf8 = m_keepsZeros ? utf16ToUtf8WithZeros : utf16ToUtf8;
    return toUtf8(in, limit, end, out, allow4Byte);
}

// The character at which they stopped. Answers its length in bytes.
unsigned int EncodingConvert::writeOtherUnit(const Side& from, const Side& to, const unsigned char* p,
                                             const unsigned char* end, DataBuffer& out, bool& isLacking) {
    const unsigned int unit = loadUnit(p);
    const bool isPair = isPairAt(p, end);
    const char32_t character = isPair ? 0x10000 + ((unit & 0x3FF) << 10) + (loadUnit(p + 2) & 0x3FF) : unit;
    unsigned char code[4] = {static_cast<unsigned char>(character)};
    const bool isKept = m_errorAction == kKeepByte && isUndefinedControl(to.codePage, character);
    if (isKept) m_hadErrors = true;
    if (const unsigned int length = isKept ? 1 : writeLongCode(to.codePage, character, code)) {
        out.append(code, length);
        return isPair ? 4 : 2;
    }
    const bool isHalfPair = !isPair && (unit & 0xF800) == 0xD800;
    if (!isHalfPair) isLacking = true;  // half a pair is no character that the target could lack
    return handleBadUnit(from, to, p, end, out);
}

// To anything but UTF-16LE, which gets its units as they are.
bool EncodingConvert::writeUnits(const Side& from, const Side& to, const unsigned char* in, const unsigned char* end,
                                 DataBuffer& out) {
    static constexpr uint64_t kShort = 1024;
    const unsigned char* half = m_allowHalfPairs || from.table ? end : findHalfPair(in, end);
    if (to.codePage == kUtf16 && half == end) return out.append(in, static_cast<unsigned int>(end - in));

    bool isLacking = false, reserved = false;
    while (end - in >= 2) {
        if (half < in) half = findHalfPair(in, end);
        // Long texts get room for ASCII first, and for the longest output when that turns out to be too little.
        const uint64_t units = static_cast<uint64_t>(end - in) / 2;
        const uint64_t longest = 3 * units + 3;
        const uint64_t asAscii = std::min(units + 16, longest);
        const uint64_t needed = units <= kShort ? longest : asAscii;
        if (!reserve(out, needed, reserved ? longest : needed)) return false;
        reserved = true;
        const uint64_t room = out.getBufSize() - out.getSize();
        const unsigned char* limit = std::min(in + 2 * std::min(units, (room - 3) / 3), half);

        unsigned char* const start = out.getData2() + out.getSize();
        out.addToSize(static_cast<unsigned int>(writeKnownUnits(to, in, limit, end, start) - start));
        const bool stoppedEarly = in < limit || (in == half && end - in >= 2);
        if (stoppedEarly) in += writeOtherUnit(from, to, in, end, out, isLacking);
        if (out.isIncomplete()) return false;
    }
    return !isLacking;
}

// ---- What has no counterpart ----

// How many bytes the character is long that stands here and isn't one.
static unsigned int badLength(int codePage, const unsigned char* p, const unsigned char* end) {
    const unsigned int available = static_cast<unsigned int>(std::min<ptrdiff_t>(end - p, 8));
    switch (codePage) {
        case kUtf8: {
            // One that the end of the text cuts off counts as a whole.
            unsigned int n = 1;
            while (n < available && (p[n] & 0xC0) == 0x80) ++n;
            return p[0] >= 0xC2 && n == available && _zvUtf::NumUtf8Bytes(p, available) == n ? n : 1;
        }
        case kShiftJis:
        case kGbk:
        case kUhc:
        case kBig5:
        case kEucJp:
        case kEucCn:
        case kEucKr:
            // Control characters, digits and punctuation are never a second byte.
            return available >= 2 && p[1] >= 0x40 ? 2 : 1;
        default:
            return 1;
    }
}

unsigned int EncodingConvert::handleBadBytes(const Side& from, const Side& to, const unsigned char* p,
                                             const unsigned char* end, DataBuffer& out) {
    m_hadErrors = true;
    const unsigned int before = out.getSize();
    const bool isOne = m_errorAction == kSkip || m_errorAction == kReference || m_errorAction == kKeepByte;
    const unsigned int n = isOne ? 1 : badLength(from.codePage, p, end);
    const bool isKept = m_errorAction == kKeepByte && (!from.table || isUndefinedControl(from.codePage, p[0]));
    if (isKept || (m_errorAction == kWidenByte && n == 1 && from.table)) {
        unsigned char unit[2];
        storeUnit(unit, from.table ? p[0] : windows1252ToUnicode(p[0]));
        writeUnits(from, to, unit, unit + sizeof unit, out);
    } else if (!isOne) {
        writeSubstitute(from.codePage, to.codePage, p, n, out);
    }
    if (out.getSize() == before) m_hadLoss = true;
    return n;
}

unsigned int EncodingConvert::handleBadUnit(const Side& from, const Side& to, const unsigned char* p,
                                            const unsigned char* end, DataBuffer& out) {
    const unsigned int before = out.getSize();
    const unsigned int length = replaceBadUnit(from, to, p, end, out);
    if (out.getSize() == before) m_hadLoss = true;
    return length;
}

unsigned int EncodingConvert::replaceBadUnit(const Side& from, const Side& to, const unsigned char* p,
                                             const unsigned char* end, DataBuffer& out) {
    m_hadErrors = true;
    const bool isPair = isPairAt(p, end);
    const bool wantsInput = m_errorAction == kHexEscape || m_errorAction == kPassThrough;
    if (from.codePage == kUtf16 || !wantsInput) {
        const bool isWhole = m_errorAction == kAlternate || m_errorAction == kReference;
        const unsigned int n = isPair && isWhole ? 4 : 2;
        writeSubstitute(kUtf16, to.codePage, p, n, out);
        return n;
    }
    // The bytes that the character had in the source.
    const unsigned int n = isPair ? 4 : 2;
    DataBuffer source;
    LogNull log;
    EncodingConvert().EncConvert(kUtf16, m_fromCodePage, p, n, source, log);
    if (!source.empty()) writeSubstitute(from.codePage, to.codePage, source.getData2(), source.getSize(), out);
    return n;
}

// On the way to a form that is made from other text, a substitute is text, too: raw bytes would spoil what follows
// them.
void EncodingConvert::writeSubstitute(int codePage, int target, const unsigned char* p, unsigned int n,
                                      DataBuffer& out) {
    if (!m_halfwayCodePage) return appendSubstitute(codePage, target, p, n, out);
    DataBuffer utf8;
    LogNull log;
    appendSubstitute(codePage, target, p, n, utf8);
    EncodingConvert().convertByUtf16(kUtf8, m_halfwayCodePage, utf8.getData2(), utf8.getSize(), out, log);
}

// Appends what the error action puts in the place of n bytes of a code page.
void EncodingConvert::appendSubstitute(int codePage, int target, const unsigned char* p, unsigned int n,
                                       DataBuffer& out) {
    switch (m_errorAction) {
        case kSubstitute:
            out.append(m_defBytes, static_cast<unsigned int>(m_numDefBytes));
            break;
        case kHexEscape: {
            char digits[3];
            out.append("&#x", 3);
            for (unsigned int i = 0; i < n; ++i) {
                zv_02X(p[i], digits);
                out.append(digits, 2);
            }
            out.appendChar(';');
            break;
        }
        case kAlternate: {
            LogNull log;
            EncodingConvert().EncConvert(codePage, m_altDestCodePage ? m_altDestCodePage : target, p, n, out, log);
            break;
        }
        case kPassThrough:
            out.append(p, n);
            break;
        case kReference: {
            char digits[12];
            const unsigned int unit = loadUnit(p);
            zv_uint32_to_str(n == 4 ? ((unit & 0x3FF) << 10) + (loadUnit(p + 2) & 0x3FF) + 0x10000 : unit, digits);
            out.append("&#", 2);
            out.append(digits, zvStrLen(digits));
            out.appendChar(';');
            break;
        }
        default:
            break;
    }
}
