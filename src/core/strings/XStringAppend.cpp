/*
 * Adds text, numbers and hex digits to a string that can hold its text as UTF-8, ANSI and wide
 * characters, with one or more of these forms valid at a time. An append makes one form current,
 * edits it in place and then tells through appendedUtf8, changedAnsi or changed which form now
 * holds the text. Pieces that need converting end in appendUtf8N, so its rules for empty input and
 * byte-order marks apply to them too.
 */
#include <cstring>

#include "core/buffers/DataBuffer.h"
#include "core/platform/Psdk.h"
#include "core/strings/chars/AsciiText.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/XString.h"

namespace {

bool isUtf8Mark(const char* s, unsigned int n) { return n >= 3 && !memcmp(s, "\xEF\xBB\xBF", 3); }

}  // namespace

bool XString::appendUtf8(const char* s) {
    if (m_marker != kAlive) {
        Psdk::badObjectFound(nullptr);
        return false;
    }
    size_t n = s ? strlen(s) : 0;
    // A length beyond 32 bits fails here, since the cast would cut it down and append only a part.
    return n <= UINT32_MAX && appendUtf8N(s, static_cast<unsigned int>(n));
}

bool XString::appendUtf8N(const char* s, unsigned int n) {
    if (!s || n == 0) return true;
    // The mark belongs at the start of a whole text, and a piece may land in the middle of one.
    if (isUtf8Mark(s, n)) {
        s += 3;
        n -= 3;
    }
    if (!makeUtf8() || !m_utf8.appendN(s, n)) return false;
    appendedUtf8();
    return true;
}

bool XString::appendSbUtf8(const StringBuffer& s) { return appendUtf8N(s.getString(), s.getSize()); }

bool XString::appendAnsi(const char* s) {
    size_t n = s ? strlen(s) : 0;
    return n <= UINT32_MAX && appendAnsiN(s, static_cast<unsigned int>(n));
}

bool XString::appendAnsiN(const char* s, unsigned int n) {
    // A leading zero byte makes the piece count as empty, whatever n says.
    if (!s || n == 0 || !*s) return true;
    if (m_ansiValid) {
        if (!m_ansi.appendN(s, n)) return false;
        changedAnsi();
        return true;
    }
    DataBuffer utf8;
    utf8.m_secure = m_secure;
    ansiToUtf8DbN(s, n, utf8);
    return !utf8.isIncomplete() && appendUtf8N(reinterpret_cast<const char*>(utf8.getData2()), utf8.getSize());
}

bool XString::appendUsAscii(const char* s) {
    if (!s || !*s) return true;
    StringBuffer& text = utf8First();
    if (!isCurrent(text) || !text.append(s)) return false;
    // The address shows which form utf8First chose, and so which follow-up call is due.
    if (&text == &m_utf8) {
        appendedUtf8();
    } else {
        changedAnsi();
    }
    return true;
}

bool XString::appendX(const XString& other) {
    if (other.isEmpty()) return true;
    if (other.m_utf8Valid) return appendUtf8N(other.m_utf8.getString(), other.m_utf8.getSize());
    if (!other.m_wideValid) return appendAnsiN(other.m_ansi.getString(), other.m_ansi.getSize());
    // The size is in bytes and the count in units: 12 bytes are 6 units of UTF-16 or 3 of UTF-32.
    return appendWide(other.m_wide.getData2(), other.wideTextSize() / (other.m_wideIsUtf16 ? 2 : 4),
                      other.m_wideIsUtf16);
}

bool XString::appendInt(int n) { return appendInt64(n); }

// A long long holds the full unsigned range, so 4294967295 does not turn negative.
bool XString::appendUint32(unsigned int n) { return appendInt64(n); }

bool XString::appendInt64(long long n) {
    if (!makeUtf8() || !m_utf8.appendInt64(n)) return false;
    appendedUtf8();
    return true;
}

bool XString::appendHexData(const void* data, int n) {
    if (!data || n <= 0) return true;
    StringBuffer& text = utf8First();
    if (!isCurrent(text) || !text.appendHexData(static_cast<const unsigned char*>(data), static_cast<unsigned int>(n)))
        return false;
    changed(text);
    return true;
}

bool XString::appendHexDataNoWS(const void* data, int n) {
    if (!data || n <= 0) return true;
    StringBuffer& text = utf8First();
    if (!isCurrent(text) ||
        !text.appendHexDataNoWS(static_cast<const unsigned char*>(data), static_cast<unsigned int>(n), false))
        return false;
    changed(text);
    return true;
}

bool XString::appendMemoryAddress(const void* p) { return appendHexDataNoWS(&p, sizeof p); }

bool XString::prependUtf8(const char* s) {
    if (!s || !*s) return true;
    if (!makeUtf8()) return false;
    // At most three bytes are looked at, so a short string is not read past its end.
    if (!m_utf8.prepend(isUtf8Mark(s, static_cast<unsigned int>(strnlen(s, 3))) ? s + 3 : s)) return false;
    changedUtf8();
    return true;
}

bool XString::prependAnsi(const char* s) {
    if (!s || zv_is7bit(s)) return prependUtf8(s);
    DataBuffer utf8;
    utf8.m_secure = m_secure;
    ansiToUtf8Db(s, utf8);
    // prependUtf8 reads up to a zero byte, so one is put behind the converted bytes.
    return !utf8.isIncomplete() && utf8.appendChar(0) && prependUtf8(reinterpret_cast<const char*>(utf8.getData2()));
}
