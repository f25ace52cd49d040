/*
 * Converts between integers and byte strings of a stated byte order, and rotates words, as ciphers
 * and hashes need it. A load copies the bytes with memcpy and then swaps them if the machine's
 * order is the other one; a store swaps first and copies after.
 */
#pragma once

#include <cstdint>
#include <cstring>

// Words as algorithms read and write them in byte strings, whatever the machine's own order. No alignment is needed.

constexpr bool kLittleEndianMachine = __BYTE_ORDER__ == __ORDER_LITTLE_ENDIAN__;

inline uint16_t loadLe16(const void* p) {
    uint16_t v;
    memcpy(&v, p, sizeof v);
    // The bytes 01 02 give 0x0201 everywhere: a little-endian machine reads that directly, a
    // big-endian one reads 0x0102 and swaps.
    return kLittleEndianMachine ? v : __builtin_bswap16(v);
}
inline uint32_t loadLe32(const void* p) {
    uint32_t v;
    memcpy(&v, p, sizeof v);
    return kLittleEndianMachine ? v : __builtin_bswap32(v);
}
inline uint32_t loadBe32(const void* p) {
    uint32_t v;
    memcpy(&v, p, sizeof v);
    return kLittleEndianMachine ? __builtin_bswap32(v) : v;
}
inline uint64_t loadLe64(const void* p) {
    uint64_t v;
    memcpy(&v, p, sizeof v);
    return kLittleEndianMachine ? v : __builtin_bswap64(v);
}
inline uint64_t loadBe64(const void* p) {
    uint64_t v;
    memcpy(&v, p, sizeof v);
    return kLittleEndianMachine ? __builtin_bswap64(v) : v;
}

inline void storeLe16(void* p, uint16_t v) {
    if (!kLittleEndianMachine) v = __builtin_bswap16(v);
    memcpy(p, &v, sizeof v);
}
inline void storeLe32(void* p, uint32_t v) {
    if (!kLittleEndianMachine) v = __builtin_bswap32(v);
    memcpy(p, &v, sizeof v);
}
inline void storeBe32(void* p, uint32_t v) {
    // v is the function's own copy, so the swap doesn't reach the caller. 0x01020304 is stored as
    // 01 02 03 04.
    if (kLittleEndianMachine) v = __builtin_bswap32(v);
    memcpy(p, &v, sizeof v);
}
inline void storeLe64(void* p, uint64_t v) {
    if (!kLittleEndianMachine) v = __builtin_bswap64(v);
    memcpy(p, &v, sizeof v);
}
inline void storeBe64(void* p, uint64_t v) {
    if (kLittleEndianMachine) v = __builtin_bswap64(v);
    memcpy(p, &v, sizeof v);
}

// n from 1 to the width less 1.
constexpr uint32_t rotateLeft(uint32_t v, int n) { return v << n | v >> (32 - n); }
constexpr uint32_t rotateRight(uint32_t v, int n) { return v >> n | v << (32 - n); }
// The type of v picks the width, so a 32-bit word that was widened before the call would rotate
// within 64 bits.
constexpr uint64_t rotateLeft(uint64_t v, int n) { return v << n | v >> (64 - n); }
constexpr uint64_t rotateRight(uint64_t v, int n) { return v >> n | v << (64 - n); }
