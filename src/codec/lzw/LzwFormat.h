#pragma once

// What both directions of the Unix compress format know.
//
// Codes are packed from the least significant bit upwards, in groups of eight of one width, so that a group fills whole
// bytes. Where the width changes and after a clear code the rest of the group is left unused.
namespace LzwFormat {

constexpr unsigned char kMagic[] = {0x1F, 0x9D};
constexpr unsigned int kWidthBits = 0x1F;  // of the flags byte: the largest width
constexpr unsigned int kBlockMode = 0x80;  // of the flags byte: code 256 clears the table

constexpr unsigned int kFirstWidth = 9, kLastWidth = 16;
constexpr unsigned int kMaxCodes = 1u << kLastWidth;
constexpr unsigned int kClear = 256;
constexpr unsigned int kFirstFree = 257;  // in block mode
constexpr unsigned int kGroup = 8;

}  // namespace LzwFormat
