#pragma once

#include <cstddef>
#include <cstdint>

// The key stream of ChaCha20 (RFC 8439): 20 rounds over a block of 16 words, which hold four constants, the key, the
// block counter and the nonce. Only additions, rotations and XOR, so the time tells nothing about the key.
struct ChaCha20 {
    static constexpr int kCounter = 12;  // its place among the words
    static constexpr size_t kBlockSize = 64;

    // 16 or 32 key bytes, 12 nonce bytes.
    void setKey(const unsigned char* key, size_t keySize);
    void start(uint32_t counter, const unsigned char* nonce);

    // XORs the key stream into whole blocks and moves the counter on. `out` may be `in`.
    void crypt(const unsigned char* in, unsigned char* out, size_t numBlocks);

    uint32_t words[16];
};

// Variants for some processors. They answer how many blocks they did, and leave the counter alone.
size_t chaCha20Avx2(const uint32_t* words, const unsigned char* in, unsigned char* out, size_t numBlocks);
size_t chaCha20Avx512(const uint32_t* words, const unsigned char* in, unsigned char* out, size_t numBlocks);
