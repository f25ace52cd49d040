#pragma once

#include <cstdint>

// A whole number of any size, negative ones included: zero at first, wiped when it goes. ZelvaneMp calculates with it.
//
// Its layout is the one that the arithmetic library uses, and its memory comes from malloc for the same reason: the
// library may grow it.
class mp_int {
  public:
    static constexpr int kDigitBits = 60;
    static constexpr uint64_t kDigitMask = (uint64_t{1} << kDigitBits) - 1;

    mp_int() = default;
    // When memory is short, copies are zero.
    mp_int(const mp_int& other) { copyFrom(other); }
    mp_int& operator=(const mp_int& other) {
        copyFrom(other);
        return *this;
    }
    ~mp_int() { clear(); }

    bool copyFrom(const mp_int& other);
    void swap(mp_int& other);
    void clear();  // wipes and frees
    // Room for so many digits. The digits there stay, and nothing of them is left elsewhere.
    bool reserve(int digits);
    // Drops leading zero digits; zero is never negative.
    void trim();

    bool isZero() const { return used == 0; }
    bool isNegative() const { return sign != 0; }
    bool isOdd() const { return used && (dp[0] & 1); }
    int bitLength() const;  // 0 for zero
    bool bitAt(int i) const { return i / kDigitBits < used && (dp[i / kDigitBits] >> i % kDigitBits & 1); }
    int byteLength() const { return (bitLength() + 7) / 8; }

    int used = 0;
    int alloc = 0;
    int sign = 0;            // 1: negative
    uint64_t* dp = nullptr;  // the digits, least significant first
};
