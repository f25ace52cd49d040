/*
 * Converts text to Punycode and back, and whole domains to their ASCII form. Both directions write
 * the ASCII characters first and then, in ascending order of code points, one number for each
 * other character, which says how far to move on in code point and position. They must change the
 * bias in the same way after each number, or the digits would be read with other thresholds.
 * punyEncode gives no "xn--"; appendDomain puts it in front of each label it encodes.
 */
#include "core/text/_zvPunyCode.h"

#include <algorithm>

#include "core/base/InputLimits.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"
#include "core/text/_zvUtf.h"

// The parameters of RFC 3492 have their names from there.
static constexpr uint32_t kBase = 36, kTMin = 1, kTMax = 26, kSkew = 38, kDamp = 700, kInitialBias = 72;
static constexpr uint32_t kFirstNonAscii = 0x80;

// Estimates from the last number how long the next will be. The first is damped more strongly, as
// it also covers the way from 80 to the script's range.
static uint32_t adapt(uint32_t delta, uint32_t numPoints, bool firstTime) {
    delta = firstTime ? delta / kDamp : delta / 2;
    delta += delta / numPoints;
    uint32_t k = 0;
    for (; delta > (kBase - kTMin) * kTMax / 2; k += kBase) delta /= kBase - kTMin;
    return k + (kBase - kTMin + 1) * delta / (delta + kSkew);
}

// With a bias of 72 the thresholds are 1, 1 and then 26, for k = 36, 72 and 108.
static uint32_t threshold(uint32_t k, uint32_t bias) { return k <= bias ? kTMin : std::min(k - bias, kTMax); }

static char digitOf(uint32_t value) { return static_cast<char>(value < 26 ? 'a' + value : '0' + value - 26); }

// kBase for a character that is no digit.
static uint32_t valueOf(uint32_t c) {
    if (c >= 'a' && c <= 'z') return c - 'a';
    if (c >= 'A' && c <= 'Z') return c - 'A';
    return c >= '0' && c <= '9' ? c - '0' + 26 : kBase;
}

// The pointer leads into `buffer`, which must stay alive and unchanged while it is used. The count
// is in code points, not bytes.
static const uint32_t* getCodePoints(const XString& text, DataBuffer& buffer, uint32_t& count) {
    _zvUtf::utf8toUtf32(false, reinterpret_cast<const unsigned char*>(text.getUtf8()), text.getSizeUtf8(), buffer);
    count = buffer.getSize() / 4;
    return reinterpret_cast<const uint32_t*>(buffer.getData2());
}

static void appendNumber(uint32_t number, uint32_t bias, StringBuffer& out) {
    // The lowest digit comes first, and a digit below its threshold ends the number. 745 with a
    // bias of 72 gives 1 + 744 % 35 = 10, which is k, then 1 + 20 % 35 = 21, which is v, and 0,
    // which is a.
    for (uint32_t k = kBase;; k += kBase) {
        const uint32_t t = threshold(k, bias);
        if (number < t) break;
        out.appendChar(digitOf(t + (number - t) % (kBase - t)));
        number = (number - t) / (kBase - t);
    }
    out.appendChar(digitOf(number));
}

static bool isShort(uint32_t count, LogBase& log) {
    // Encoding goes through all points again for each different character, so the work can grow
    // with the square of the length.
    if (count <= InputLimits::kDomainName) return true;
    return failWith(log, "The text is too long for a domain name.");
}

bool _zvPunyCode::punyEncode(const XString& in, XString& out, LogBase& log) {
    DataBuffer buffer;
    uint32_t count;
    const uint32_t* const points = getCodePoints(in, buffer, count);
    if (!isShort(count, log)) return false;
    const uint32_t* const end = points + count;
    StringBuffer text;
    for (const uint32_t* p = points; p < end; ++p) {
        if (*p < kFirstNonAscii) text.appendChar(static_cast<char>(*p));
    }
    uint32_t handled = text.getSize();
    // Text without ASCII characters gets no hyphen, while text of nothing else ends in one.
    if (handled) text.appendChar('-');
    const uint32_t basic = handled;

    uint64_t delta = 0;
    for (uint32_t n = kFirstNonAscii, bias = kInitialBias; handled < count; ++n, ++delta) {
        uint32_t next = UINT32_MAX;
        for (const uint32_t* p = points; p < end; ++p) {
            if (*p >= n) next = std::min(next, *p);
        }
        // Each code point skipped counts once for every position in the text so far. For "bücher",
        // with five letters handled, this is (FC - 80) * 6 = 744. The b before the ü adds one
        // more, so 745 is written and the result is "bcher-kva".
        delta += uint64_t(next - n) * (handled + 1);
        n = next;
        for (const uint32_t* p = points; p < end; ++p) {
            if (*p < n) ++delta;
            // The sum has 64 bits, so an overflow of 32 is seen here before the number is cut down
            // for writing.
            if (delta > UINT32_MAX) return false;
            if (*p != n) continue;
            appendNumber(static_cast<uint32_t>(delta), bias, text);
            bias = adapt(static_cast<uint32_t>(delta), handled + 1, handled == basic);
            delta = 0;
            ++handled;
        }
    }
    return out.appendSbUtf8(text);
}

bool _zvPunyCode::punyDecode(const XString& in, XString& out, LogBase& log) {
    DataBuffer buffer, decoded;
    uint32_t length;
    const uint32_t* p = getCodePoints(in, buffer, length);
    if (!isShort(length, log)) return false;
    const uint32_t* const end = p + length;
    // The last hyphen ends the ASCII characters, unless it is the first character.
    for (const uint32_t* hyphen = end; hyphen - p > 1;) {
        if (*--hyphen != '-') continue;
        decoded.append(p, static_cast<unsigned int>(hyphen - p) * 4);
        p = hyphen + 1;
        break;
    }

    uint32_t n = kFirstNonAscii, bias = kInitialBias;
    uint64_t i = 0;
    while (p < end) {
        const uint64_t before = i;
        uint64_t weight = 1;
        for (uint32_t k = kBase;; k += kBase) {
            // The end of the text counts as no digit, so a number that breaks off fails like one
            // with a wrong character.
            const uint32_t digit = p < end ? valueOf(*p++) : kBase;
            if (digit == kBase) return false;
            i += digit * weight;
            if (i > UINT32_MAX) return false;
            const uint32_t t = threshold(k, bias);
            if (digit < t) break;
            weight *= kBase - t;
            if (weight > UINT32_MAX) return false;
        }
        const uint32_t count = decoded.getSize() / 4 + 1;
        // `before` is 0 only for the first number, since each round ends by adding 1 to `i`.
        bias = adapt(static_cast<uint32_t>(i - before), count, before == 0);
        // Undoes the encoder's product: the quotient moves the code point on, the remainder is the
        // position. 745 / 6 is 124 with 1 left, so FC goes in at position 1.
        const uint64_t point = n + i / count;
        // Numbers beyond Unicode and halves of surrogate pairs are no characters.
        if (point > 0x10FFFF || (point & 0xFFFFF800) == 0xD800) return false;
        n = static_cast<uint32_t>(point);
        i %= count;
        if (!decoded.insertAt(static_cast<unsigned int>(i) * 4, &n, 4)) return false;
        // The next number counts from behind the character just inserted.
        ++i;
    }
    DataBuffer utf8;
    if (!_zvUtf::Utf32ToUtf8(decoded, utf8)) return false;
    return out.appendUtf8N(reinterpret_cast<const char*>(utf8.getData2()), utf8.getSize());
}

void _zvPunyCode::appendDomain(const char* domain, unsigned int n, StringBuffer& out) {
    constexpr unsigned int kLongestLabel = 63 * 4;  // in UTF-8; what is longer is none
    const char* const end = domain + n;
    LogNull log;
    for (const char *label = domain, *dot; label < end; label = dot + 1) {
        dot = std::find(label, end, '.');
        const auto size = static_cast<unsigned int>(dot - label);
        const bool isAscii = std::all_of(label, dot, [](char c) { return static_cast<unsigned char>(c) < 0x80; });
        XString unicode, encoded;
        // Lowered first, as capitals would get other numbers. "Bücher.de" becomes
        // "xn--bcher-kva.de". ASCII labels, and those that can't be encoded, are copied unchanged.
        if (!isAscii && size <= kLongestLabel && unicode.appendUtf8N(label, size) && unicode.toLowerCase() &&
            punyEncode(unicode, encoded, log)) {
            out.append2("xn--", encoded.getUtf8());
        } else {
            out.appendN(label, size);
        }
        if (dot < end) out.appendChar('.');
    }
}
