#include "core/strings/chars/CStrings.h"
#include "core/strings/chars/Utf8Char.h"
#include "core/text/CaseMapping.h"

static unsigned char fold(char c) { return static_cast<unsigned char>(zv_toupper(static_cast<unsigned char>(c))); }

static bool equalsFolded(const char* a, const char* b, size_t n) {
    while (n > 0 && fold(*a) == fold(*b)) ++a, ++b, --n;
    return n == 0;
}

// No letter beyond ASCII becomes one of ASCII, as the Kelvin sign would. Bytes that are no UTF-8 come last.
static uint32_t nextFolded(const char*& p, const char* end) {
    const auto byte = static_cast<unsigned char>(*p);
    const uint32_t c = nextUtf8Char(p, end);
    if (c < 0x80) return c >= 'A' && c <= 'Z' ? c | 0x20 : c;
    if (c == kNoUtf8Char) return 0x110000 + byte;
    const uint32_t folded = c > 0xFFFF ? c : CaseMapping::fold(static_cast<uint16_t>(c));
    return folded < 0x80 ? c : folded;
}

int zvTextNICmp(const char* a, size_t sizeOfA, const char* b, size_t sizeOfB) {
    const char *const endOfA = a + sizeOfA, *const endOfB = b + sizeOfB;
    while (a < endOfA && b < endOfB) {
        const uint32_t x = nextFolded(a, endOfA), y = nextFolded(b, endOfB);
        if (x != y) return x < y ? -1 : 1;
    }
    return (a < endOfA) - (b < endOfB);
}

int zvTextICmp(const char* a, const char* b) { return zvTextNICmp(a, strlen(a), b, strlen(b)); }

namespace {

// Compilers turn this into one vector register, or into a few plain ones.
constexpr size_t kBlock = 16;
typedef unsigned char Block __attribute__((vector_size(kBlock)));

// Finds one byte in both its cases, in 16 places at a time.
struct FoldedByte {
    Block upper, lower;

    explicit FoldedByte(char c) {
        unsigned char up = fold(c);
        bool isLetter = (up >= 'A' && up <= 'Z') || (up >= 0xC0 && up <= 0xDE);
        unsigned char low = isLetter ? up | 0x20 : up;
        upper = Block{} + up;
        lower = Block{} + low;
    }
    Block matches(const char* p) const {
        Block bytes;
        memcpy(&bytes, p, sizeof bytes);
        return reinterpret_cast<Block>((bytes == upper) | (bytes == lower));
    }
};

bool any(const Block& block) {
    uint64_t halves[2];
    memcpy(halves, &block, sizeof halves);
    return (halves[0] | halves[1]) != 0;
}

}  // namespace

// Looks only where both the first and the last byte fit.
static const char* find(const char* s, size_t n, const char* t, size_t size) {
    if (size > n) return nullptr;
    const char* end = s + (n - size) + 1;  // of the places where t could begin
    FoldedByte first(t[0]), last(t[size - 1]);
    for (; end - s >= static_cast<ptrdiff_t>(kBlock); s += kBlock) {
        Block candidates = first.matches(s) & last.matches(s + size - 1);
        if (!any(candidates)) continue;
        for (size_t i = 0; i < kBlock; ++i) {
            if (candidates[i] && equalsFolded(s + i, t, size)) return s + i;
        }
    }
    for (; s < end; ++s) {
        if (equalsFolded(s, t, size)) return s;
    }
    return nullptr;
}

const char* stristrN(const char* s, size_t n, const char* t) {
    return s && t && *t ? find(s, n, t, strlen(t)) : nullptr;
}

// Measures the text piece by piece: callers search on behind each match, and measuring it whole each time would make
// that quadratic.
const char* stristr(const char* s, const char* t) {
    constexpr size_t kLargestPiece = 65536;
    if (!s || !t || !*t) return nullptr;
    size_t size = strlen(t);
    for (size_t piece = 256;; piece = piece < kLargestPiece ? piece * 4 : piece) {
        size_t wanted = piece + size - 1;
        size_t available = strnlen(s, wanted);
        const char* found = find(s, available, t, size);
        if (found || available < wanted) return found;
        s += piece;
    }
}

const uint16_t* stristrU(const uint16_t* s, unsigned int n, const uint16_t* t, unsigned int m) {
    if (!s || !t || m == 0 || m > n) return nullptr;
    uint16_t first = CaseMapping::fold(t[0]);
    for (const uint16_t* last = s + (n - m); s <= last; ++s) {
        if (*s != t[0] && CaseMapping::fold(*s) != first) continue;
        unsigned int i = 1;
        while (i < m && CaseMapping::fold(s[i]) == CaseMapping::fold(t[i])) ++i;
        if (i == m) return s;
    }
    return nullptr;
}
