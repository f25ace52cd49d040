#include <algorithm>
#include <climits>
#include <cmath>

#include "core/buffers/DataBuffer.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/chars/HexDigit.h"
#include "core/strings/StringBuffer.h"

// ---- Numbers read ----

int StringBuffer::intValue() const { return zvIntValue(m_text); }

unsigned int StringBuffer::uintValue() const { return zvUIntValue(m_text); }

long long StringBuffer::int64Value() const {
    long long value = 0;
    if (m_length != 0) zvParseDecimalInt64(m_text, m_text + m_length - 1, value);
    return value;
}

double StringBuffer::doubleValue() const { return m_length ? zv_atof(m_text) : 0.0; }

unsigned int StringBuffer::hexValueUint32(const char* s) {
    unsigned int value = 0;
    for (; s && hexDigitValue(*s) >= 0; ++s) value = value << 4 | static_cast<unsigned int>(hexDigitValue(*s));
    return value;
}

// ---- Numbers written ----

bool StringBuffer::append(int v) { return appendInt64(v); }

bool StringBuffer::append(unsigned int v) { return appendInt64(v); }

bool StringBuffer::appendInt64(long long v) {
    char digits[24];
    char* p = digits + sizeof digits;
    unsigned long long rest = v < 0 ? 0 - static_cast<unsigned long long>(v) : static_cast<unsigned long long>(v);
    do {
        *--p = static_cast<char>('0' + rest % 10);
        rest /= 10;
    } while (rest != 0);
    if (v < 0) *--p = '-';
    return appendBytes(p, digits + sizeof digits - p);
}

bool StringBuffer::appendHex(unsigned int v, bool lowerCase, unsigned int width) {
    char digits[9];
    switch (width) {
        case 8:
            (lowerCase ? zv_08x : zv_08X)(v, digits);
            break;
        case 4:
            (lowerCase ? zv_04x : zv_04X)(v, digits);
            break;
        case 2:
            (lowerCase ? zv_02x : zv_02X)(v, digits);
            break;
        default:
            (lowerCase ? zv_x : zv_X)(v, digits);
            break;
    }
    return append(digits);
}

bool StringBuffer::appendNameIntValue(const char* name, int v) { return append(name) && appendChar('=') && append(v); }

bool StringBuffer::appendNameValue(const char* name, const char* value) {
    if (!append2(name, "=\"")) return false;
    for (const char* p = value; p && *p; ++p) {
        if (*p == '"' && !appendChar('\\')) return false;
        if (!appendChar(*p)) return false;
    }
    return appendChar('"');
}

bool StringBuffer::append_d(const char* fmt, int v) {
    StringBuffer digits;
    digits.append(v);
    const char* place = fmt ? strstr(fmt, "%d") : nullptr;
    if (!place) return append(fmt);
    return appendBytes(fmt, place - fmt) && append(digits) && append(place + 2);
}

bool StringBuffer::append_s(const char* fmt, const char* s) {
    const char* place = fmt ? strstr(fmt, "%s") : nullptr;
    if (!place) return append(fmt);
    return appendBytes(fmt, place - fmt) && append(s) && append(place + 2);
}

void zv_ftoa(double x, int decimals, StringBuffer& out) {
    if (x < 0) out.appendChar('-');
    double size = std::fabs(x);
    if (!(size <= INT_MAX)) size = INT_MAX;
    auto whole = static_cast<unsigned int>(size);
    out.append(whole);
    out.appendChar('.');
    unsigned int scale = 1;
    for (int i = 0; i < decimals && i < 4; ++i) scale *= 10;
    auto fraction = static_cast<unsigned int>((size - whole) * scale);
    for (scale /= 10; scale > 0; scale /= 10) out.appendChar(static_cast<char>('0' + fraction / scale % 10));
}

// ---- Hex text to bytes ----

bool StringBuffer::hexStringToBinary(DataBuffer& out) const { return hexStringToBinary2(m_text, m_length, out); }

// Only the digits count: blanks, line ends and colons may stand between them.
bool StringBuffer::hexStringToBinary2(const char* s, unsigned int n, DataBuffer& out) {
    if (!s) return true;
    n = static_cast<unsigned int>(strnlen(s, n));
    if (n >= 2 && s[0] == '0' && s[1] == 'x') {
        s += 2;
        n -= 2;
    }
    unsigned int digits = 0;
    for (unsigned int i = 0; i < n; ++i) digits += hexDigitValue(s[i]) >= 0;
    if (digits == 0) return true;
    const unsigned int bytes = digits / 2 + digits % 2;
    unsigned char* to = out.getAppendPtr(bytes);
    if (!to) return false;

    auto nextDigit = [&s] {
        int value;
        do value = hexDigitValue(*s++);
        while (value < 0);
        return value;
    };
    if (digits % 2) *to++ = static_cast<unsigned char>(nextDigit());
    for (unsigned int pairs = digits / 2; pairs > 0; --pairs) {
        const int high = nextDigit();
        *to++ = static_cast<unsigned char>(high << 4 | nextDigit());
    }
    out.addToSize(bytes);
    return true;
}

void StringBuffer::canonicalizeHexString() {
    if (m_length % 2) prepend("0");
}

bool StringBuffer::isHexidecimal() const {
    for (unsigned int i = 0; i < m_length; ++i) {
        if (hexDigitValue(m_text[i]) < 0) return false;
    }
    return true;
}

bool StringBuffer::isBase64() const {
    bool ended = false;
    for (unsigned int i = 0; i < m_length; ++i) {
        char c = m_text[i];
        if (c == '=') {
            ended = true;
        } else if ((c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '+' || c == '/') {
            if (ended) return false;
        } else if (c != ' ' && c != '\t' && c != '\n' && c != '\r') {
            return false;
        }
    }
    return true;
}

// ---- Bytes to hex text ----

bool StringBuffer::appendHexData(const unsigned char* p, unsigned int n) {
    if (!p) return true;
    constexpr unsigned int kBytesPerLine = 16;
    for (unsigned int start = 0; start < n;) {
        unsigned int count = std::min(n - start, kBytesPerLine);
        char line[kBytesPerLine * 5 / 2 + 1];
        char* to = line;
        for (unsigned int k = 0; k < count; ++k) {
            to = writeHexByte(to, p[start + k]);
            if (k == kBytesPerLine - 1) {
                *to++ = '\n';
            } else if (k % 2) {
                *to++ = ' ';
            }
        }
        if (!appendBytes(line, to - line)) return false;
        start += count;
    }
    return true;
}

bool StringBuffer::appendHexDataNoWS(const unsigned char* p, unsigned int n, bool spaced) {
    if (!p || n == 0) return true;
    const uint64_t size = uint64_t{n} * (spaced ? 3 : 2);
    char* to = size <= UINT32_MAX ? getAppendPtr(static_cast<unsigned int>(size)) : nullptr;
    if (!to) return false;
    for (unsigned int i = 0; i < n; ++i) {
        if (spaced) *to++ = ' ';
        to = writeHexByte(to, p[i]);
    }
    addToSize(static_cast<unsigned int>(size));
    return true;
}

void StringBuffer::appendSmallDataAsSpacedHexString(const unsigned char* p, unsigned int n) {
    for (unsigned int i = 0; p && i < n; ++i) {
        appendHexDataNoWS(p + i, 1, false);
        appendChar(' ');
    }
}

// ---- Exchange with byte buffers ----

bool StringBuffer::append(const DataBuffer& db) {
    return appendN(reinterpret_cast<const char*>(db.getData2()), db.getSize());
}

bool StringBuffer::takeFromDb(DataBuffer& db) {
    const bool incomplete = db.isIncomplete();
    if (db.empty()) {
        clear();
        m_incomplete = incomplete;
        return true;
    }
    if (!db.prepForSbTake()) return false;
    unsigned int size = db.getSize();
    unsigned int capacity = db.getBufSize();
    auto* block = reinterpret_cast<char*>(db.removeData());
    if (!block) return false;
    clear();  // not before: the buffer may have borrowed this very text
    adoptBlock(block, capacity);
    m_length = size - 1;
    m_incomplete = incomplete;
    return true;
}
