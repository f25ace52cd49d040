#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

// Functions over C strings, numbers as text, unaligned memory and raw allocation. They keep no state, and the program's
// locale doesn't matter to them. A null string counts as empty unless a comment says otherwise; a search in null gives
// null.
//
// "Folded" comparisons treat the bytes a to z and E0 to FE as their upper-case forms 20 below. That is right for ASCII
// and Latin-1; in UTF-8 it reaches ASCII letters only, or mixes up a few rare characters.

// ---- Copies and lengths ----

inline unsigned int zvStrLen(const char* s) { return s ? static_cast<unsigned int>(strlen(s)) : 0; }
unsigned int zvStrLenW(const wchar_t* s);

void zvStrCpy(char* dst, const char* src);
// Fills up with zero bytes to n; adds no terminator when src has n bytes or more.
char* zvStrNCpy(char* dst, const char* src, unsigned int n);
void zvReverseString(char* s, int n);

// New copies, freed with c_zvDeleteChar. Null gives null in the first and an empty string in the second.
char* zvStrDup(const char* s);
char* c_zvCloneStr(const char* s);
void c_zvDeleteChar(void* s);

// ---- Comparisons ----

// Below 0, 0 or above 0, by unsigned bytes. The I forms ignore the case of ASCII letters.
int zvStrCmp(const char* a, const char* b);
int zvStrNCmp(const char* a, const char* b, size_t n);
int zvStrICmp(const char* a, const char* b);
int zvStrNICmp(const char* a, const char* b, size_t n);
// For what people read: ignores the case of all letters, by the code points of the small ones.
int zvTextICmp(const char* a, const char* b);
int zvTextNICmp(const char* a, size_t sizeOfA, const char* b, size_t sizeOfB);
inline int ZvMemCmp(const void* a, const void* b, size_t n) { return n ? memcmp(a, b, n) : 0; }

// Folded. False when either is null.
bool zvStrEqualsIgnoreCase(const char* a, const char* b);
bool zvStrEqualsIgnoreCaseN(const char* a, const char* b, unsigned int n);
// Folded, -1, 0 or 1. Bytes compare as signed numbers, which stored orderings rely on.
int zvStrCompareNoCase(const char* a, const char* b);
int zvStrNCompareNoCase(const char* a, const char* b, unsigned int n);

// ---- Searches and tests ----

const char* zvStrChr(const char* s, char c);
const char* zvStrrChr(const char* s, char c);
// The first c1; only when there is none, the first c2.
const char* zvStrChr2(const char* s, char c1, char c2);
const char* zvStrStr(const char* s, const char* t);
// Looks in exactly max bytes of s, zero bytes or not.
const char* zvStrStrN(const char* s, const char* t, unsigned int max);
const char* zv_binstrstr(const char* data, unsigned int len, const char* t);
// Folded. Null also when t is empty. The second looks in exactly n bytes, zero bytes or not.
const char* stristr(const char* s, const char* t);
const char* stristrN(const char* s, size_t n, const char* t);
// m UTF-16 units within n, without regard to the case of any script. Null also when m is 0.
const uint16_t* stristrU(const uint16_t* s, unsigned int n, const uint16_t* t, unsigned int m);

bool zvContainsXmlEnt3(const char* s);  // any of < > &
bool zv_is7bit(const char* s);
// "*" stands for any run of bytes and is the only wildcard. Null matches nothing.
bool wildcardMatch(const char* text, const char* pattern, bool caseSensitive);

inline int zv_toupper(int c) {  // folded
    return (c >= 'a' && c <= 'z') || (c >= 0xE0 && c <= 0xFE) ? c - 0x20 : c;
}
void zv_toLowerCase(char* s);  // in place: ASCII and the Latin-1 letters C0 to DF

// ---- Numbers read ----
// `used` is the distance from s to where reading stopped. Values that don't fit wrap around.

int zv_atoi(const char* s);
double zv_atof(const char* s);
long long zv_strtol(const char* s, char** end, int base);

int zvIntValue2(const char* s, unsigned int& used);
int zvIntValue(const char* s);
unsigned int zvUIntValue2(const char* s, unsigned int& used);
unsigned int zvUIntValue(const char* s);
// Read at most n digits; blanks and the sign aren't counted.
int zvIntValueN(const char* s, unsigned int n, unsigned int& used);
unsigned int zvUIntValueN(const char* s, unsigned int n, unsigned int& used);

int zv_valHex2(const char* s, unsigned int& used);
int zv_valHex(const char* s);
// Read a field of n characters, 8 at most. `used` passes the whole field, whatever it holds.
int zv_valHexN2(const char* s, unsigned int n, unsigned int& used);
int zv_valHexN(const char* s, unsigned int n);
int zv_valOctal(const char* s);
int zv_valOctal2(const char* s, unsigned int& used);
bool _validOctal(const char* s, int n);

// Read from the bytes p to last, last included, past leading white space. They answer where reading stopped, or null
// when there is no number.
const char* zvParseDecimalUInt32(const char* p, const char* last, unsigned int& value);
const char* zvParseDecimalInt64(const char* p, const char* last, long long& value);
// The whole text up to `end` must be a number, with blanks around it at most. One that is too large becomes the
// largest.
bool zvReadIndex(const char* text, const char* end, int& index);

// n hex digits to bytes; an odd first digit makes a byte of its own. The digits aren't checked.
bool zv_hexStringToBinary(const char* hex, unsigned int n, unsigned char* out);

// ---- Numbers written ----
// Each writes a terminated text; a null buffer does nothing.

unsigned int zv_int_to_str(int v, char* buf);              // 12 bytes
unsigned int zv_uint32_to_str(unsigned int v, char* buf);  // 11 bytes
void zv_02x(unsigned int v, char* buf);
void zv_02X(unsigned int v, char* buf);
void zv_04x(unsigned int v, char* buf);
void zv_04X(unsigned int v, char* buf);
void zv_08x(unsigned int v, char* buf);
void zv_08X(unsigned int v, char* buf);
void zv_x(unsigned int v, char* buf);  // no leading zeros
void zv_X(unsigned int v, char* buf);
void zv_0o(unsigned int v, int minDigits, char* buf);  // octal, 12 bytes

// ---- Byte order ----

constexpr bool zvIsLittleEndian() { return __BYTE_ORDER__ == __ORDER_LITTLE_ENDIAN__; }
constexpr bool zvIsBigEndian() { return !zvIsLittleEndian(); }

// The pointers may have any alignment. Null is ignored, and reads as 0.
inline void zvWriteLittleEndian16(bool littleEndian, unsigned short v, void* out) {
    if (littleEndian != zvIsLittleEndian()) v = __builtin_bswap16(v);
    if (out) memcpy(out, &v, sizeof v);
}
inline void zvWriteLittleEndian32(bool littleEndian, unsigned int v, void* out) {
    if (littleEndian != zvIsLittleEndian()) v = __builtin_bswap32(v);
    if (out) memcpy(out, &v, sizeof v);
}
inline void zvWriteLittleEndian64(bool littleEndian, long long v, void* out) {
    if (littleEndian != zvIsLittleEndian()) v = static_cast<long long>(__builtin_bswap64(v));
    if (out) memcpy(out, &v, sizeof v);
}
inline unsigned short zvGetUnaligned16(bool littleEndian, const void* p) {
    unsigned short v = 0;
    if (p) memcpy(&v, p, sizeof v);
    return littleEndian == zvIsLittleEndian() ? v : __builtin_bswap16(v);
}
inline unsigned int zvGetUnaligned32(bool littleEndian, const void* p) {
    unsigned int v = 0;
    if (p) memcpy(&v, p, sizeof v);
    return littleEndian == zvIsLittleEndian() ? v : __builtin_bswap32(v);
}
inline long long zvGetUnaligned64(bool littleEndian, const void* p) {
    long long v = 0;
    if (p) memcpy(&v, p, sizeof v);
    return littleEndian == zvIsLittleEndian() ? v : static_cast<long long>(__builtin_bswap64(v));
}

// ---- Memory ----

inline void zvMemSet(void* p, int c, size_t n) {
    if (p && n) memset(p, c, n);
}
inline void zvMemCpy(void* dst, const void* src, size_t n) {
    if (dst && src && n) memcpy(dst, src, n);
}

// New arrays of n elements, freed with delete[]. Null for n = 0 and when memory is short; callers test for it.
char* zvNewChar(size_t n);
unsigned char* zvNewUnsignedChar(size_t n);
unsigned char* zvNewZeroedMemory(size_t n);
uint16_t* zvNewUint16(size_t n);
uint32_t* zvNewUint32(size_t n);
int64_t* zvNewInt64(size_t n);

// The C heap's malloc, realloc and free; a size of 0 gives null. Despite its name the first doesn't clear.
void* zvMallocZeroedMemory(size_t n);
void* zvReallocMemory(void* p, size_t n);
void zvFreeMemory(void* p);
bool zv_validate_heap();
