#include "core/platform/Portable.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"

// ---- Comparing ----

bool StringBuffer::equals(const StringBuffer& other) const {
    return m_length == other.m_length && memcmp(m_text, other.m_text, m_length) == 0;
}

bool StringBuffer::equalsIgnoreCase(const char* s) const { return s ? zvStrICmp(m_text, s) == 0 : m_length == 0; }

bool StringBuffer::equalsIgnoreCase(const StringBuffer& other) const {
    return m_length == other.m_length && zvStrICmp(m_text, other.m_text) == 0;
}

// An empty text equals no text but null.
bool StringBuffer::equalsIgnoreCase2(const char* s, unsigned int n) const {
    if (n != m_length) return false;
    if (!s) return m_length == 0;
    return m_length != 0 && zvStrNICmp(m_text, s, n) == 0;
}

int StringBuffer::compare(const char* s) const { return zvStrCmp(m_text, s); }

int StringBuffer::compareNoCase(const char* s) const { return zvStrICmp(m_text, s); }

bool StringBuffer::beginsWith(const char* s) const { return s && strncmp(m_text, s, strlen(s)) == 0; }

bool StringBuffer::beginsWithN(const char* s, unsigned int n) const { return s && strncmp(m_text, s, n) == 0; }

bool StringBuffer::beginsWithIgnoreCase(const char* s) const { return s && zvStrNICmp(m_text, s, strlen(s)) == 0; }

bool StringBuffer::beginsWithIgnoreCaseN(const char* s, unsigned int n) const {
    return s && zvStrNICmp(m_text, s, n) == 0;
}

bool StringBuffer::endsWith(const char* s) const {
    if (!s) return false;
    size_t n = strlen(s);
    return n <= m_length && memcmp(m_text + m_length - n, s, n) == 0;
}

bool StringBuffer::endsWithIgnoreCase(const char* s) const {
    if (!s) return false;
    size_t n = strlen(s);
    return n <= m_length && zvStrNICmp(m_text + m_length - n, s, n) == 0;
}

bool StringBuffer::matches(const char* pattern, bool caseSensitive) const {
    return wildcardMatch(m_text, pattern, caseSensitive);
}

// ---- Searching ----

const char* StringBuffer::findSubstr(const char* s) const { return s ? strstr(m_text, s) : nullptr; }

bool StringBuffer::containsSubstring(const char* s) const { return findSubstr(s) != nullptr; }

bool StringBuffer::containsSubstringNoCase(const char* s) const { return stristr(m_text, s) != nullptr; }

int StringBuffer::indexOf(const char* s) const {
    const char* found = findSubstr(s);
    return found ? static_cast<int>(offsetOf(found)) : -1;
}

int StringBuffer::indexOfNoCase(const char* s) const {
    const char* found = stristr(m_text, s);
    return found ? static_cast<int>(offsetOf(found)) : -1;
}

const char* StringBuffer::findFinal(const char* s) const {
    if (!s || !*s) return nullptr;
    size_t n = strlen(s);
    const char* last = nullptr;
    for (const char* p = strstr(m_text, s); p; p = strstr(p + n, s)) last = p;
    return last;
}

const char* StringBuffer::findFirstChar(char c) const {
    return static_cast<const char*>(memchr(m_text, static_cast<unsigned char>(c), m_length));
}

const char* StringBuffer::findLastChar(char c) const {
    return static_cast<const char*>(findLastByte(m_text, static_cast<unsigned char>(c), m_length));
}

bool StringBuffer::containsChar(char c) const { return c != 0 && strchr(m_text, c) != nullptr; }

bool StringBuffer::containsAnyOf(const char* set) const {
    for (const char* c = set; c && *c; ++c) {
        if (findFirstChar(*c)) return true;
    }
    return false;
}

bool StringBuffer::containsCharInRange(char lo, char hi) const {
    auto low = static_cast<unsigned char>(lo);
    auto high = static_cast<unsigned char>(hi);
    for (unsigned int i = 0; i < m_length; ++i) {
        auto c = static_cast<unsigned char>(m_text[i]);
        if (c >= low && c <= high) return true;
    }
    return false;
}

unsigned int StringBuffer::countCharOccurances(char c) const {
    unsigned int count = 0;
    for (unsigned int i = 0; i < m_length; ++i) count += m_text[i] == c;
    return count;
}

// ---- Extracting relative to a marker ----

bool StringBuffer::getBefore(const char* marker, bool remove, StringBuffer& out) {
    if (&out == this) return false;
    const char* found = marker && *marker ? findSubstr(marker) : nullptr;
    if (!found) {
        if (out.append(*this) && remove) clear();
        return false;
    }
    unsigned int size = zvStrLen(marker);
    if (!out.appendN(m_text, offsetOf(found))) return false;
    if (remove) removeChunk(0, offsetOf(found) + size);
    return true;
}

bool StringBuffer::getAfterFinal(const char* marker, bool remove, StringBuffer& out) {
    if (&out == this) return false;
    const char* found = findFinal(marker);
    if (!found) {
        if (out.append(*this) && remove) clear();
        return false;
    }
    const char* after = found + strlen(marker);
    if (!out.appendN(after, m_length - offsetOf(after))) return false;
    if (remove) chopAt(offsetOf(found));
    return true;
}

bool StringBuffer::getBetween(const char* begin, const char* end, StringBuffer& out) const {
    return getDelimited(begin, end, false, out);
}

bool StringBuffer::getDelimited(const char* begin, const char* end, bool includeMarkers, StringBuffer& out) const {
    if (!begin || !*begin || !end || !*end) return false;
    const char* first = strstr(m_text, begin);
    if (!first) return false;
    // With the markers, the end marker may overlap the begin marker.
    const char* from = includeMarkers ? first + 1 : first + strlen(begin);
    const char* last = strstr(from, end);
    if (!last) return false;
    if (includeMarkers) {
        from = first;
        last += strlen(end);
    }
    return out.appendN(from, static_cast<unsigned int>(last - from));
}

bool StringBuffer::getNamedValue(const char* name, StringBuffer& out) const {
    StringBuffer pattern(name);
    pattern.trim2();
    pattern.appendChar('=');
    const char* found = strstr(m_text, pattern.m_text);
    if (!found) {
        out.weakClear();
        return false;
    }
    StringBuffer value;
    value.m_secure = m_secure;
    found += pattern.m_length;
    value.appendN(found, static_cast<unsigned int>(strcspn(found, ";")));
    return out.setString(value);
}

bool StringBuffer::separate(char c, StringBuffer& before, StringBuffer& after) const {
    const char* found = findFirstChar(c);
    if (!found) return false;
    unsigned int pos = offsetOf(found);
    unsigned int rest = m_length - pos - 1;
    return before.appendN(m_text, pos) && after.appendN(m_text + pos + 1, rest);
}

bool StringBuffer::pop(char c, StringBuffer& out) {
    const char* found = findLastChar(c);
    if (!found) return false;
    unsigned int pos = offsetOf(found);
    if (!out.appendN(found + 1, m_length - pos - 1)) return false;
    chopAt(pos);
    return true;
}

bool StringBuffer::copyUntil(const char* pattern, unsigned int start, unsigned int& offset, StringBuffer& out) const {
    offset = 0;
    if (!pattern || start >= m_length) return false;
    const char* found = strstr(m_text + start, pattern);
    if (!found) return false;
    offset = offsetOf(found) - start;
    return out.appendN(m_text + start, offset);
}

bool StringBuffer::chopAtSubstr(const char* s, bool keepSubstr) {
    const char* found = s && *s ? findSubstr(s) : nullptr;
    if (!found) return false;
    chopAt(offsetOf(found) + (keepSubstr ? zvStrLen(s) : 0));
    return true;
}

bool StringBuffer::chopAtFirstChar(char c) {
    const char* found = findFirstChar(c);
    if (found) chopAt(offsetOf(found));
    return found != nullptr;
}

bool StringBuffer::chopAtLastChar(char c) {
    const char* found = findLastChar(c);
    if (found) chopAt(offsetOf(found));
    return found != nullptr;
}

bool StringBuffer::trimBefore(char c, bool dropChar) {
    const char* found = findFirstChar(c);
    if (found) removeChunk(0, offsetOf(found) + (dropChar ? 1 : 0));
    return found != nullptr;
}

void StringBuffer::trimAfter(char c, bool dropChar) {
    const char* found = findLastChar(c);
    if (found) chopAt(offsetOf(found) + (dropChar ? 0 : 1));
}

bool StringBuffer::removeBefore(const char* marker, bool inclusive) {
    const char* found = marker && *marker ? findSubstr(marker) : nullptr;
    if (!found) return false;
    removeChunk(0, offsetOf(found) + (inclusive ? zvStrLen(marker) : 0));
    return true;
}
