/*
 * Turns IPv4 and IPv6 addresses from text into network-order bytes and back. NetAddress::parse
 * tries the IPv4 reader and then the IPv6 one. Both write their output only after the whole text
 * has been accepted, so a failed parse changes nothing. The writers append to the caller's buffer.
 * Each IPv6 function hands a dotted tail to its IPv4 counterpart.
 */
#include "net/system/NetAddress.h"

#include <cstring>

#include "core/strings/chars/HexDigit.h"
#include "core/strings/StringBuffer.h"

bool NetAddress::parse(const char* text) {
    unsigned char parsed[sizeof bytes] = {};
    if (inet_pton4(text, parsed)) {
        family = kIpv4;
    } else if (inet_pton6(text, parsed)) {
        family = kIpv6;
    } else {
        return false;
    }
    memcpy(bytes, parsed, sizeof bytes);
    scope = 0;
    return true;
}

void NetAddress::appendText(StringBuffer& out) const {
    if (family == kIpv6) {
        inet_ntop6(bytes, out);
    } else {
        inet_ntop4(bytes, out);
    }
}

bool inet_pton4(const char* text, unsigned char* out) {
    unsigned char octets[4];
    for (int i = 0; i < 4; ++i) {
        if (i > 0 && *text++ != '.') return false;
        const char* const first = text;
        unsigned int value = 0;
        // The range is checked after each digit, so `value` never gets beyond 2559 and can't
        // overflow, however many digits follow.
        for (; *text >= '0' && *text <= '9'; ++text) {
            value = value * 10 + static_cast<unsigned int>(*text - '0');
            if (value > 255) return false;
        }
        if (text == first) return false;
        octets[i] = static_cast<unsigned char>(value);
    }
    if (*text) return false;
    memcpy(out, octets, sizeof octets);
    return true;
}

bool inet_pton6(const char* text, unsigned char* out) {
    constexpr int kSize = 16;
    unsigned char bytes[kSize] = {};
    int used = 0;
    int gap = -1;  // where "::" stands
    if (text[0] == ':' && text[1] == ':') {
        gap = 0;
        text += 2;
    }
    while (*text) {
        if (used <= kSize - 4 && inet_pton4(text, bytes + used)) {
            used += 4;
            break;
        }
        const char* const first = text;
        unsigned int group = 0;
        for (; hexDigitValue(*text) >= 0; ++text) {
            group = group * 16 + static_cast<unsigned int>(hexDigitValue(*text));
            if (group > 0xFFFF) return false;
        }
        if (text == first || used == kSize) return false;
        bytes[used++] = static_cast<unsigned char>(group >> 8);
        bytes[used++] = static_cast<unsigned char>(group);
        if (!*text) break;
        if (*text++ != ':') return false;
        if (*text != ':') continue;
        if (gap >= 0) return false;
        gap = used;
        ++text;
    }
    if (gap < 0 && used != kSize) return false;

    // What follows the gap moves to the end. For 1::2:3, `used` is 6 and `gap` is 2: two bytes
    // stay in front, four go to offset 12, and memset has left zeros between them.
    const int head = gap < 0 ? used : gap;
    memset(out, 0, kSize);
    memcpy(out, bytes, static_cast<size_t>(head));
    memcpy(out + kSize - (used - head), bytes + head, static_cast<size_t>(used - head));
    return true;
}

void inet_ntop4(const unsigned char* address, StringBuffer& out) {
    for (int i = 0; i < 4; ++i) {
        if (i > 0) out.appendChar('.');
        out.append(static_cast<int>(address[i]));
    }
}

// Programs compare and store this text, so a single group of zeros goes on being shortened.
void inet_ntop6(const unsigned char* address, StringBuffer& out) {
    constexpr int kGroups = 8;
    unsigned int groups[kGroups];
    int runStart = -1, runLength = 0;
    for (int i = 0, zeros = 0; i < kGroups; ++i) {
        groups[i] = address[2 * i] * 256u + address[2 * i + 1];
        zeros = groups[i] == 0 ? zeros + 1 : 0;
        // Strictly greater, so the first of equally long runs wins. In 1:0:0:2:0:0:0:3 the run at
        // 1 gives way to the one at 4, with length 3.
        if (zeros > runLength) {
            runLength = zeros;
            runStart = i + 1 - zeros;
        }
    }

    const bool mapped = runLength == 5 && groups[5] == 0xFFFF;
    // The last condition keeps :: and ::1 out of the dotted form.
    const bool compatible = runLength >= 6 && (groups[6] != 0 || groups[7] > 1);
    if (runStart == 0 && (mapped || compatible)) {
        out.append(mapped ? "::ffff:" : "::");
        inet_ntop4(address + 12, out);
        return;
    }
    for (int i = 0; i < kGroups; ++i) {
        if (i == runStart) {
            out.append("::");
            i += runLength - 1;
            continue;
        }
        // The "::" already brings the colon for the group after it.
        if (i > 0 && i != runStart + runLength) out.appendChar(':');
        out.appendHex(groups[i], true, 0);
    }
}
