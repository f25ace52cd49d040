/*
 * Computes the ChaCha20 key stream and XORs it into whole blocks. setKey fills words 0 to 11 and
 * start fills the counter and the nonce behind them; both must have run before crypt. crypt hands
 * as many blocks as it can to the variants for wide registers, which read the same words, and does
 * the rest one by one with cryptBlock. The counter in the words goes forward with the blocks done,
 * so the next call carries on where this one ended.
 */
#include "crypto/cipher/chacha/ChaCha20.h"

#include "core/platform/CpuFeatures.h"
#include "crypto/ByteOrder.h"

void ChaCha20::setKey(const unsigned char* key, size_t keySize) {
    const char* constants = keySize == 32 ? "expand 32-byte k" : "expand 16-byte k";
    for (int i = 0; i < 4; i++) words[i] = loadLe32(constants + 4 * i);
    // A key of 16 bytes is used twice: for i = 4 the offset is 16 % 16 = 0 again.
    for (size_t i = 0; i < 8; i++) words[4 + i] = loadLe32(key + 4 * i % keySize);
}

void ChaCha20::start(uint32_t counter, const unsigned char* nonce) {
    words[kCounter] = counter;
    for (int i = 0; i < 3; i++) words[kCounter + 1 + i] = loadLe32(nonce + 4 * i);
}

static inline void quarterRound(uint32_t& a, uint32_t& b, uint32_t& c, uint32_t& d) {
    a += b;
    d = rotateLeft(d ^ a, 16);
    c += d;
    b = rotateLeft(b ^ c, 12);
    a += b;
    d = rotateLeft(d ^ a, 8);
    c += d;
    b = rotateLeft(b ^ c, 7);
}

static void cryptBlock(const uint32_t* words, const unsigned char* in, unsigned char* out) {
    uint32_t x[16];
    memcpy(x, words, sizeof x);
    for (int i = 0; i < 10; i++) {
        quarterRound(x[0], x[4], x[8], x[12]);
        quarterRound(x[1], x[5], x[9], x[13]);
        quarterRound(x[2], x[6], x[10], x[14]);
        quarterRound(x[3], x[7], x[11], x[15]);
        quarterRound(x[0], x[5], x[10], x[15]);
        quarterRound(x[1], x[6], x[11], x[12]);
        quarterRound(x[2], x[7], x[8], x[13]);
        quarterRound(x[3], x[4], x[9], x[14]);
    }
    // The starting words are added because the rounds alone could be run backwards. Each input
    // word is read before its place in the output is written, so both may be the same buffer.
    for (int i = 0; i < 16; i++) storeLe32(out + 4 * i, loadLe32(in + 4 * i) ^ (x[i] + words[i]));
}

void ChaCha20::crypt(const unsigned char* in, unsigned char* out, size_t numBlocks) {
    size_t done = 0;
#if defined(__x86_64__)
    const CpuFeatures& cpu = CpuFeatures::get();
    if (cpu.avx512) {
        done = chaCha20Avx512(words, in, out, numBlocks);
        // The counter must move before the next variant runs, since that one starts from the
        // words. With both features, 30 blocks split into 16 here, 8 for AVX2 and 6 for the loop
        // below.
        words[kCounter] += static_cast<uint32_t>(done);
    }
    if (cpu.avx2) {
        const size_t more = chaCha20Avx2(words, in + kBlockSize * done, out + kBlockSize * done, numBlocks - done);
        words[kCounter] += static_cast<uint32_t>(more);
        done += more;
    }
#endif
    for (; done < numBlocks; done++, words[kCounter]++) {
        cryptBlock(words, in + kBlockSize * done, out + kBlockSize * done);
    }
}
