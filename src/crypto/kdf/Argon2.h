#pragma once

#include <cstdint>

class DataBuffer;
class LogBase;

// Argon2, version 0x13 (RFC 9106): a key from a password at a price in memory. The lanes are computed one after the
// other, on the caller's thread.
struct Argon2 {
    enum Kind { kArgon2d = 0, kArgon2i = 1, kArgon2id = 2 };

    // Replaces `out` by `length` bytes, 4 at least. Files name their own costs: more than InputLimits allows is refused
    // before any work is done.
    bool derive(const DataBuffer& password, const DataBuffer& salt, unsigned int length, DataBuffer& out,
                LogBase& log) const;

    Kind kind = kArgon2id;
    uint32_t memoryKiB = 8192;  // 8 for each lane at least
    uint32_t passes = 16;
    uint32_t lanes = 1;
    const DataBuffer* secret = nullptr;
    const DataBuffer* associatedData = nullptr;
};
