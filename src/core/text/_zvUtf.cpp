/*
 * Judges whether bytes are UTF-8 at several levels of strictness, rewrites UTF-8 for readers with
 * narrower rules, and converts it to and from UTF-32. The checking loops share one pattern: the
 * lead byte gives a length, that length is compared with what is left, and then the following
 * bytes are tested. announcedLength can answer 5 or 6, which isLegalUtf8 refuses. The converters
 * append in blocks as they go, so output may be there even when they return false.
 */
#include "core/text/_zvUtf.h"

#include <algorithm>
#include <cstring>

#include "core/buffers/DataBuffer.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"
#include "core/text/CodePages.h"
#include "core/text/kernels/UtfKernels.h"

std::atomic<bool> g_allow_4byte_utf8{true};

// ---- Byte-order marks ----

// That of UTF-32 begins as the one of UTF-16 does, which no zero character follows.
static constexpr _zvUtf::Mark kMarks[] = {
    {kUtf8, "\xEF\xBB\xBF", 3},       {kUtf32, "\xFF\xFE\0\0", 4}, {kUtf32BigEndian, "\0\0\xFE\xFF", 4},
    {65005, "\xFF\xFE\0\0", 4},       {65006, "\0\0\xFE\xFF", 4},  {kUtf16, "\xFF\xFE", 2},
    {kUtf16BigEndian, "\xFE\xFF", 2},
};

const _zvUtf::Mark* _zvUtf::markOf(int codePage) {
    for (const Mark& mark : kMarks) {
        if (mark.codePage == codePage) return &mark;
    }
    return nullptr;
}

const _zvUtf::Mark* _zvUtf::markAt(const void* text, unsigned int n) {
    const unsigned char first = n ? *static_cast<const unsigned char*>(text) : 'a';
    if (first && first < 0xEF) return nullptr;  // as nearly always
    for (const Mark& mark : kMarks) {
        if (n >= mark.size && !memcmp(text, mark.bytes, mark.size)) return &mark;
    }
    return nullptr;
}

// ---- UTF-8 ----

static bool isContinuation(unsigned char b) { return (b & 0xC0) == 0x80; }

// The same with the long sequences that UTF-8 once had, so that one of them is passed over as a whole.
static unsigned int announcedLength(unsigned char lead) {
    if (lead < 0xF8) return _zvUtf::lengthByLead(lead);
    return lead < 0xFC ? 5 : 6;
}

static bool isAsciiWord(const unsigned char* p) {
    uint64_t word;
    // Copied, since p need not be aligned. The mask picks the top bit of each byte, so byte order
    // makes no difference; eight bytes have to be readable.
    memcpy(&word, p, sizeof word);
    return !(word & 0x8080808080808080u);
}

bool _zvUtf::isWellFormedUtf8(const unsigned char* data, unsigned int n) {
    constexpr unsigned int kWord = 8;
    for (unsigned int at = static_cast<unsigned int>(passUtf8(data, data + n) - data), length; at < n; at += length) {
        const unsigned char lead = data[at];
        if (lead < 0x80) {
            length = n - at >= kWord && isAsciiWord(data + at) ? kWord : 1;
            continue;
        }
        length = lengthByLead(lead);
        // The length is compared first, so that isLegalUtf8 doesn't read past the end. A stray
        // continuation byte has length 1 and fails there on its lead value.
        if (length > n - at || !isLegalUtf8(data + at, length)) return false;
        // isLegalUtf8 lets these through for the six-byte form: ED A0 80 would be U+D800.
        if (lead == 0xED && data[at + 1] >= 0xA0) return false;  // a surrogate
    }
    return true;
}

// The caller passes the length that the lead byte announces; n isn't compared with it here.
bool _zvUtf::isLegalUtf8(const unsigned char* p, unsigned int n) {
    if (n < 1 || n > 4 || !p) return false;
    for (unsigned int i = 1; i < n; ++i) {
        if (!isContinuation(p[i])) return false;
    }
    const unsigned char lead = p[0];
    if (n > 1) {
        // Overlong forms and values out of range show in the second byte: E0 9F BF would be
        // U+07FF, which fits two bytes, F0 8F BF BF would be U+FFFF, and F4 90 80 80 would be
        // 0x110000.
        if (lead == 0xE0 && p[1] < 0xA0) return false;
        if (lead == 0xF0 && p[1] < 0x90) return false;
        if (lead == 0xF4 && p[1] > 0x8F) return false;
    }
    return lead < 0x80 || (lead >= 0xC2 && lead <= 0xF4);
}

unsigned int _zvUtf::NumUtf8Bytes(const unsigned char* p, unsigned int available) {
    if (!p || !available) return 0;
    const unsigned int n = announcedLength(*p);
    if (available < n) return available;
    return isLegalUtf8(p, n) ? n : 1;
}

bool _zvUtf::isValidUtf8(const unsigned char* data, unsigned int n, unsigned int maxBytes) {
    if (!data) return true;
    const unsigned char* const end = data + n;
    if (hasUtf8Preamble(data, n)) data += 3;
    if (!maxBytes) maxBytes = 131072;
    const unsigned char* const limit = data + std::min<ptrdiff_t>(end - data, maxBytes);
    data = passUtf8(data, limit);
    while (data < limit) {
        if (limit - data >= 8 && isAsciiWord(data)) {
            data += 8;
            continue;
        }
        const unsigned char lead = *data;
        const int length = static_cast<int>(announcedLength(lead));
        // Measured against the end of the text, not the limit: a character that straddles the
        // limit is checked in full, while one cut off by the end of the text fails.
        if (length > 4 || (length == 1 && lead >= 0x80) || end - data < length) return false;
        for (int i = 1; i < length; ++i) {
            if (!isContinuation(data[i])) return false;
        }
        data += length;
    }
    return true;
}

bool _zvUtf::isMostlyUtf8(const unsigned char* data, unsigned int n) {
    constexpr unsigned int kEnoughToTell = 10000;
    unsigned int sound = 0, stray = 0;
    for (unsigned int i = 0, length; i < n && sound + stray < kEnoughToTell; i += length) {
        length = 1;
        // ASCII speaks neither for nor against UTF-8, so it isn't counted; text of nothing else
        // ends with 0 > 0, which is false.
        if (data[i] < 0x80) continue;
        length = NumUtf8Bytes(data + i, n - i);
        (length > 1 && isLegalUtf8(data + i, length) ? sound : stray) += length;
    }
    // With 3 stray bytes, 9 sound ones are too few and 10 are enough. E2 82 at the very end counts
    // as 2 sound bytes, since isLegalUtf8 doesn't ask for the missing third.
    return sound > 3 * stray;
}

uint32_t _zvUtf::utf16FromUtf8(const unsigned char* p, unsigned int& index) {
    const uint32_t lead = p[index++];
    if (lead < 0x80) return lead;
    const int following = !(lead & 0x20) ? 1 : !(lead & 0x10) ? 2 : 3;
    uint32_t c = lead & (following == 1 ? 0x1F : 0x0F);
    for (int i = 0; i < following; ++i) {
        const unsigned char b = p[index++];
        if (!b) return 0;
        c = c << 6 | (b & 0x3F);
    }
    if (following < 3) return c;
    // 0xD7C0 is 0xD800 less 0x10000 >> 10, which takes off the offset of the pair in one addition.
    // U+1F600 has 0x7D above its low ten bits 0x200, so the halves are D83D and DE00 and the
    // result is 0xDE00D83D. Shorter characters leave the high half zero.
    return (0xDC00 | (c & 0x3FF)) << 16 | ((0xD7C0 + (c >> 10)) & 0xFFFF);
}

static bool isSurrogate(uint32_t c) { return (c & 0xFFFFF800) == 0xD800; }

static unsigned int writeThree(uint32_t c, char* out) {
    out[0] = static_cast<char>(0xE0 | c >> 12);
    out[1] = static_cast<char>(0x80 | (c >> 6 & 0x3F));
    out[2] = static_cast<char>(0x80 | (c & 0x3F));
    return 3;
}

bool _zvUtf::oneUtf32ToUtf8(uint32_t c, char* out, unsigned int& count) {
    count = 0;
    if (!out) return false;
    if (c > 0x1FFFFF || isSurrogate(c)) c = 0xFFFD;
    if (c < 0x80) {
        out[0] = static_cast<char>(c);
        count = 1;
    } else if (c < 0x800) {
        out[0] = static_cast<char>(0xC0 | c >> 6);
        out[1] = static_cast<char>(0x80 | (c & 0x3F));
        count = 2;
    } else if (c < 0x10000) {
        count = writeThree(c, out);
    } else if (g_allow_4byte_utf8.load(std::memory_order_relaxed)) {
        out[0] = static_cast<char>(0xF0 | c >> 18);
        out[1] = static_cast<char>(0x80 | (c >> 12 & 0x3F));
        out[2] = static_cast<char>(0x80 | (c >> 6 & 0x3F));
        out[3] = static_cast<char>(0x80 | (c & 0x3F));
        count = 4;
    } else if (c > 0x10FFFF) {
        // No pair exists for these: for 0x110000 the sum below would give 0xDC00, which is no
        // leading half.
        count = writeThree(0xFFFD, out);
    } else {
        // U+1F600 becomes ED A0 BD ED B8 80, the longest output, for which a caller has to leave
        // room.
        count = writeThree(0xD7C0 + (c >> 10), out);
        count += writeThree(0xDC00 | (c & 0x3FF), out + 3);
    }
    return true;
}

bool _zvUtf::ensureModifiedUtf8(StringBuffer& text, bool& changed) {
    changed = false;
    const unsigned char* p = reinterpret_cast<const unsigned char*>(text.getString());
    const unsigned char* const end = p + text.getSize();
    if (std::none_of(p, end, [](unsigned char b) { return b >= 0xF0; })) return true;

    StringBuffer result;
    while (p < end) {
        unsigned int n = std::min<unsigned int>(announcedLength(*p), static_cast<unsigned int>(end - p));
        if (*p < 0xF0) {
            if (!result.appendN(reinterpret_cast<const char*>(p), n)) return false;
        } else if (n == 4 && isLegalUtf8(p, 4)) {
            unsigned int index = 0;
            const uint32_t pair = utf16FromUtf8(p, index);
            char halves[6];
            writeThree(leadingUtf16Char(pair), halves);
            writeThree(trailingUtf16Char(pair), halves + 3);
            if (!result.appendN(halves, 6)) return false;
        } else {
            n = 1;  // begins no character, so that what follows is not lost with it
        }
        p += n;
    }
    changed = true;
    // The text is replaced only here, so a failed append above leaves it as it was.
    return text.setString(result);
}

void _zvUtf::toObjcSafeUtf8(const unsigned char* data, unsigned int n, unsigned char* out) {
    if (!data || !out || !n) return;
    const unsigned char* const end = data + n;
    while (data < end) {
        const ptrdiff_t length = announcedLength(*data);
        if (*data >= 0x80 && (*data < 0xC2 || *data > 0xF4)) {
            ++data;
            continue;
        }
        if (length > end - data) break;
        if (std::all_of(data + 1, data + length, isContinuation)) {
            out = std::copy(data, data + length, out);
            data += length;
        } else {
            // Only the lead byte goes; the next ones are looked at afresh, so E2 41 42 keeps its
            // two letters.
            ++data;
        }
    }
    *out = 0;
}

// ---- UTF-32 ----

static uint32_t codePointOf(const unsigned char* p, unsigned int length) {
    // Indexed by the length, 1 to 4. E2 82 AC gives 2, then 0x82, then 0x20AC.
    static constexpr unsigned char leadBits[] = {0, 0x7F, 0x1F, 0x0F, 0x07};
    uint32_t c = p[0] & leadBits[length];
    for (unsigned int i = 1; i < length; ++i) c = c << 6 | (p[i] & 0x3F);
    return c;
}

bool _zvUtf::utf8toUtf32(bool bigEndian, const unsigned char* data, unsigned int n, DataBuffer& out) {
    if (!data) return true;
    const unsigned char* const end = data + n;
    bool ok = true;
    uint32_t units[128];
    unsigned int count = 0;
    while (data < end) {
        const unsigned int length = announcedLength(*data);
        // Surrogate sequences pass, so a six-byte pair becomes two units, which utf32ToUtf8 joins
        // again on the way back.
        if (end - data < static_cast<ptrdiff_t>(length) || !isLegalUtf8(data, length)) {
            ok = false;
            ++data;
            continue;
        }
        zvWriteLittleEndian32(!bigEndian, codePointOf(data, length), &units[count++]);
        data += length;
        if (count == 128) {
            if (!out.append(units, sizeof units)) return false;
            count = 0;
        }
    }
    // The append comes first, so that the last units are written even when something was skipped
    // before.
    return out.append(units, count * 4) && ok;
}

bool _zvUtf::Utf8toUtf32(bool bigEndian, const DataBuffer& in, DataBuffer& out) {
    return utf8toUtf32(bigEndian, in.getData2(), in.getSize(), out);
}

bool _zvUtf::utf32ToUtf8(const unsigned char* data, unsigned int numCodePoints, DataBuffer& out) {
    char text[200];
    unsigned int length = 0;
    for (; numCodePoints; --numCodePoints, data += 4) {
        unsigned int count;
        uint32_t c = zvGetUnaligned32(true, data);
        // Pairs, too, are written by some.
        const uint32_t next = isSurrogate(c) && numCodePoints > 1 ? zvGetUnaligned32(true, data + 4) : 0;
        // The next unit is nonzero only when c is a surrogate, so c just has to be below 0xDC00
        // here. D83D and DE00 give 0x10000 + (0x3D << 10 | 0x200) = 0x1F600. The loop's own step
        // then takes the second unit.
        if (c < 0xDC00 && isSurrogate(next) && next >= 0xDC00) {
            c = 0x10000 + ((c & 0x3FF) << 10 | (next & 0x3FF));
            --numCodePoints;
            data += 4;
        }
        oneUtf32ToUtf8(c, text + length, count);
        length += count;
        // Keeps six bytes free, the most that one character takes: at 194 it still fits, at 195
        // the block goes out.
        if (length > sizeof text - 6) {
            if (!out.append(text, length)) return false;
            length = 0;
        }
    }
    return out.append(text, length);
}

bool _zvUtf::Utf32ToUtf8(const DataBuffer& in, DataBuffer& out) {
    if (in.empty()) return true;
    return in.getSize() >= 4 && utf32ToUtf8(in.getData2(), in.getSize() / 4, out);
}
