#pragma once

#include <cstddef>
#include <cstdint>

class _zvGcmContextTables;

// An expanded AES key, in the form of the code that expanded it.
struct AesKey {
    alignas(16) uint64_t schedule[15][8];
    int rounds;
};

// The block cipher and its modes for one kind of processor. All work on whole blocks; `out` may be `in`. Chains,
// counters and hashes have 16 bytes and are moved on.
struct AesCode {
    // 16, 24 or 32 key bytes.
    void (*expandKey)(AesKey& key, const unsigned char* bytes, unsigned int numBytes);
    void (*encrypt)(const AesKey& key, const unsigned char* in, unsigned char* out, size_t numBlocks);
    void (*decrypt)(const AesKey& key, const unsigned char* in, unsigned char* out, size_t numBlocks);
    void (*cbcEncrypt)(const AesKey& key, unsigned char* chain, const unsigned char* in, unsigned char* out,
                       size_t numBlocks);
    void (*cbcDecrypt)(const AesKey& key, unsigned char* chain, const unsigned char* in, unsigned char* out,
                       size_t numBlocks);
    // The counter is one big-endian number.
    void (*ctr)(const AesKey& key, unsigned char* counter, const unsigned char* in, unsigned char* out,
                size_t numBlocks);
    // Only the counter's last four bytes count. Null where GHASH can't be woven into the cipher.
    void (*gcm)(bool encrypt, const AesKey& key, _zvGcmContextTables& hashKey, unsigned char* counter,
                unsigned char* hash, const unsigned char* in, unsigned char* out, size_t numBlocks);
};

extern const AesCode aesPortable;
extern const AesCode aesNi;    // the AES instructions with SSE4.1 and the carry-less multiplication
extern const AesCode aesVaes;  // four blocks an instruction, with AVX-512
extern const AesCode aesArm;   // the AES instructions of ARMv8

// The fastest that this processor runs.
const AesCode& aesCode();
