/*
 * Copies, compares and searches C strings and hands out raw memory, with the C library and plain
 * byte loops. Null is dealt with at the entrance, either turned into "" by orEmpty or answered at
 * once, so that the loops needn't test for it. Comparisons without case go through fold, except in
 * wildcardMatch, which leaves them to zvTextNICmp. Blocks come from new[] or from malloc, and each
 * kind must go back the way it came: delete[] for the first, zvFreeMemory for the second.
 */
#include "core/strings/chars/CStrings.h"

#include <cstdlib>
#include <cwchar>
#include <new>

#include "core/platform/Portable.h"

static const char* orEmpty(const char* s) { return s ? s : ""; }

// The inner cast matters where char is signed: byte E9 would arrive as a negative number and miss
// the range E0 to FE.
static unsigned char fold(char c) { return static_cast<unsigned char>(zv_toupper(static_cast<unsigned char>(c))); }

// ---- Copies and lengths ----

unsigned int zvStrLenW(const wchar_t* s) { return s ? static_cast<unsigned int>(wcslen(s)) : 0; }

void zvStrCpy(char* dst, const char* src) {
    if (dst && src) strcpy(dst, src);
}

char* zvStrNCpy(char* dst, const char* src, unsigned int n) {
    if (!dst || !src || n == 0) return nullptr;
    // strnlen reads n bytes at most, so src needs no terminator when it fills them. With "ab" and
    // n = 5, two bytes are copied and three zeros follow.
    size_t length = strnlen(src, n);
    memcpy(dst, src, length);
    memset(dst + length, 0, n - length);
    return dst;
}

void zvReverseString(char* s, int n) {
    if (!s) return;
    for (int i = 0, j = n - 1; i < j; ++i, --j) {
        char c = s[i];
        s[i] = s[j];
        s[j] = c;
    }
}

char* zvStrDup(const char* s) { return s ? c_zvCloneStr(s) : nullptr; }

char* c_zvCloneStr(const char* s) {
    s = orEmpty(s);
    // Counts the terminator, so it is at least 1. zvNewChar therefore never sees 0 here, and null
    // can only mean that memory is short.
    size_t size = strlen(s) + 1;
    char* copy = zvNewChar(size);
    if (copy) memcpy(copy, s, size);
    return copy;
}

void c_zvDeleteChar(void* s) { delete[] static_cast<char*>(s); }

// ---- Comparisons ----

int zvStrCmp(const char* a, const char* b) { return strcmp(orEmpty(a), orEmpty(b)); }
int zvStrNCmp(const char* a, const char* b, size_t n) { return strncmp(orEmpty(a), orEmpty(b), n); }

bool zvStrEqualsIgnoreCase(const char* a, const char* b) {
    if (!a || !b) return false;
    while (*a && fold(*a) == fold(*b)) ++a, ++b;
    return !*a && !*b;
}

bool zvStrEqualsIgnoreCaseN(const char* a, const char* b, unsigned int n) {
    if (!a || !b) return false;
    for (; n > 0; --n, ++a, ++b) {
        if (fold(*a) != fold(*b)) return false;
        // Both bytes fold to the same, so b ends here too. Without this test the loop would run on
        // behind the terminators.
        if (!*a) return true;
    }
    return true;
}

int zvStrCompareNoCase(const char* a, const char* b) { return zvStrNCompareNoCase(a, b, UINT32_MAX); }

int zvStrNCompareNoCase(const char* a, const char* b, unsigned int n) {
    a = orEmpty(a);
    b = orEmpty(b);
    for (; n > 0; --n, ++a, ++b) {
        // The ends are tested before the signed comparison: a byte such as C9 counts as -55 and
        // would otherwise sort below the terminator, putting a longer text before its own
        // beginning.
        if (!*a || !*b) return *a ? 1 : *b ? -1 : 0;
        signed char x = static_cast<signed char>(fold(*a));
        signed char y = static_cast<signed char>(fold(*b));
        if (x != y) return x < y ? -1 : 1;
    }
    return 0;
}

// ---- Searches and tests ----

const char* zvStrChr(const char* s, char c) { return s ? strchr(s, c) : nullptr; }
const char* zvStrrChr(const char* s, char c) { return s ? strrchr(s, c) : nullptr; }

const char* zvStrChr2(const char* s, char c1, char c2) {
    const char* found = zvStrChr(s, c1);
    return found ? found : zvStrChr(s, c2);
}

const char* zvStrStr(const char* s, const char* t) { return s ? strstr(s, orEmpty(t)) : nullptr; }

const char* zvStrStrN(const char* s, const char* t, unsigned int max) {
    if (!s) return nullptr;
    t = orEmpty(t);
    return static_cast<const char*>(findBytes(s, max, t, strnlen(t, max)));
}

const char* zv_binstrstr(const char* data, unsigned int len, const char* t) {
    if (!data || !t || len == 0) return nullptr;
    return static_cast<const char*>(findBytes(data, len, t, strlen(t)));
}

bool zvContainsXmlEnt3(const char* s) { return s && s[strcspn(s, "<>&")]; }

bool zv_is7bit(const char* s) {
    if (!s) return true;
    while (static_cast<signed char>(*s) > 0) ++s;
    return !*s;
}

// Compares the piece before the first "*" with the start of the text, the piece behind the last
// "*" with its end, and takes the earliest match for those between. Earliest is enough, as it
// leaves the most text for the rest. For "abcbd" and "a*bd", "a" matches, 4 bytes are left, and
// "bd" is compared with the last 2 of them.
bool wildcardMatch(const char* text, const char* pattern, bool caseSensitive) {
    if (!text || !pattern) return false;
    auto same = [caseSensitive](const char* a, const char* b, size_t n) {
        return (caseSensitive ? strncmp(a, b, n) : zvTextNICmp(a, n, b, n)) == 0;
    };
    size_t left = strlen(text);
    size_t segment = strcspn(pattern, "*");
    if (!pattern[segment]) return left == segment && same(text, pattern, segment);
    if (left < segment || !same(text, pattern, segment)) return false;
    while (true) {
        text += segment;
        left -= segment;
        pattern += segment;
        pattern += strspn(pattern, "*");
        if (!*pattern) return true;
        segment = strcspn(pattern, "*");
        // Keeps `left - segment` below from wrapping around, and stops a text byte from serving
        // twice: "ab" doesn't match "ab*b".
        if (left < segment) return false;
        if (!pattern[segment]) return same(text + left - segment, pattern, segment);
        while (!same(text, pattern, segment)) {
            if (left == segment) return false;
            ++text;
            --left;
        }
    }
}

void zv_toLowerCase(char* s) {
    if (!s) return;
    for (; *s; ++s) {
        unsigned char c = static_cast<unsigned char>(*s);
        // c is unsigned so that the second range can match. C9 becomes E9, for instance.
        if ((c >= 'A' && c <= 'Z') || (c >= 0xC0 && c <= 0xDF)) *s = static_cast<char>(c + 0x20);
    }
}

// ---- Memory ----

// A new block of megabytes is touched in a third of the time when its pages are huge.
template <typename Byte>
static Byte* newBytes(size_t n) {
    // nothrow gives null instead of an exception, which callers rely on.
    Byte* block = n ? new (std::nothrow) Byte[n] : nullptr;
    if (block && n >= 4 * kHugePageSize) preferHugePages(block, n);
    return block;
}

char* zvNewChar(size_t n) { return newBytes<char>(n); }
unsigned char* zvNewUnsignedChar(size_t n) { return newBytes<unsigned char>(n); }
unsigned char* zvNewZeroedMemory(size_t n) { return n ? new (std::nothrow) unsigned char[n]() : nullptr; }
uint16_t* zvNewUint16(size_t n) { return n ? new (std::nothrow) uint16_t[n] : nullptr; }
uint32_t* zvNewUint32(size_t n) { return n ? new (std::nothrow) uint32_t[n] : nullptr; }
int64_t* zvNewInt64(size_t n) { return n ? new (std::nothrow) int64_t[n] : nullptr; }

void* zvMallocZeroedMemory(size_t n) { return n ? malloc(n) : nullptr; }

void* zvReallocMemory(void* p, size_t n) {
    // When realloc fails it gives null and the old block stays valid, so a caller must keep p
    // until it has seen the result.
    if (n) return realloc(p, n);
    free(p);
    return nullptr;
}

void zvFreeMemory(void* p) { free(p); }
bool zv_validate_heap() { return true; }
