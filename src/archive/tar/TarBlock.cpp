/*
 * Computes and checks the checksum of a tar header, and converts its number fields. putNumber
 * writes octal digits and turns to numToBase256 for what is too large; getNumber tells the two
 * forms apart by the top bit of the first byte. As the checksum covers the whole block,
 * setChecksum has to come after the other fields are filled.
 */
#include "archive/tar/TarBlock.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "core/strings/chars/CStrings.h"

int TarBlock::computeHeaderChecksum() const {
    const auto* bytes = reinterpret_cast<const unsigned char*>(this);
    int sum = 0;
    for (unsigned int i = 0; i < sizeof *this; ++i) sum += bytes[i];
    // Swaps the field's own bytes for blanks: a '0' was added as 48 above, and -16 here makes it
    // 32.
    for (const char c : chksum) sum += ' ' - static_cast<unsigned char>(c);
    return sum;
}

// As signed numbers, bytes from 0x80 on count 256 less.
bool TarBlock::hasChecksum(unsigned int sum) const {
    const int ofUnsigned = computeHeaderChecksum();
    if (sum == static_cast<unsigned int>(ofUnsigned)) return true;
    const auto isHigh = [](char c) { return (c & 0x80) != 0; };
    const auto* const bytes = reinterpret_cast<const char*>(this);
    // Bytes of the checksum field are taken out, since they were counted as blanks, which are the
    // same either way.
    const auto numHigh =
        std::count_if(bytes, bytes + sizeof *this, isHigh) - std::count_if(chksum, chksum + sizeof chksum, isHigh);
    return sum == static_cast<unsigned int>(ofUnsigned - 256 * numHigh);
}

bool TarBlock::hasOwnChecksum() const {
    int64_t sum = 0;
    return getNumber(chksum, sizeof chksum, sum) && sum == static_cast<unsigned int>(sum) &&
           hasChecksum(static_cast<unsigned int>(sum));
}

void TarBlock::setChecksum() {
    // Six digits suffice: 512 bytes of 255 make 130560, which is 377000 in octal. The zero byte
    // lands in chksum[6].
    snprintf(chksum, sizeof chksum, "%06o", static_cast<unsigned int>(computeHeaderChecksum()));
    chksum[7] = ' ';
}

void TarBlock::putNumber(char* field, unsigned int width, uint64_t value) {
    constexpr unsigned int kBitsOfDigit = 3;
    // A field of 12 has 11 digits, so 33 bits: 8589934591 is still octal, one more is binary.
    if (value >> (kBitsOfDigit * (width - 1)) != 0) {
        numToBase256(static_cast<int64_t>(value), field, width);
        return;
    }
    field[width - 1] = 0;
    for (unsigned int i = width - 1; i > 0; --i, value >>= kBitsOfDigit)
        field[i - 1] = static_cast<char>('0' + (value & 7));
}

void TarBlock::numToBase256(int64_t value, char* field, unsigned int width) {
    for (; width > 0; value >>= 8) field[--width] = static_cast<char>(value);
    field[0] = static_cast<char>(field[0] | 0x80);
}

bool TarBlock::getBase256(const char* field, unsigned int width, int64_t& value) {
    constexpr int64_t kLimit = INT64_MAX >> 8;
    value = (field[0] & 0x3F) - (field[0] & 0x40);  // the bit below the mark is the sign
    for (unsigned int i = 1; i < width; ++i) {
        // Tested before the multiplication, which could otherwise overflow.
        if (value > kLimit || value < -kLimit) return false;
        value = value * 256 + static_cast<unsigned char>(field[i]);
    }
    return true;
}

bool TarBlock::getNumber(const char* field, unsigned int width, int64_t& value) {
    if (field[0] & 0x80) return getBase256(field, width, value);
    value = 0;
    if (!_validOctal(field, static_cast<int>(width - 1))) return false;
    const char* const end = field + width;  // some writers put a digit there, too
    while (field < end && *field == ' ') ++field;
    for (; field < end && *field >= '0' && *field <= '7'; ++field) value = value * 8 + (*field - '0');
    return true;
}
