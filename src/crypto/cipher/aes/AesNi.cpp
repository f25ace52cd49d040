// AES with the processor's instructions for it, several blocks at a time: as one passes through the unit, the others
// follow. While it works on the key stream of GCM, the hash of the blocks before runs beside it.
#include "crypto/cipher/aes/Aes.h"

#if defined(__x86_64__)
#include <cstring>

#include "core/base/Wipe.h"
#include "crypto/ByteOrder.h"
#include "crypto/cipher/aes/GhashClmul.h"

// Lets the compiler use these instructions here whatever the rest of the program is built for. A
// processor without them can't run these functions, so they may be reached only after a check.
#define AESNI __attribute__((target("aes,pclmul,sse4.1")))
// The helpers need the same target as their callers, or the compiler could not inline them.
#define AESNI_INLINE static inline __attribute__((always_inline, target("aes,pclmul,sse4.1")))
#define UNROLL _Pragma("GCC unroll 8")

namespace {

// The round keys are read through this pointer directly, which needs the 16-byte alignment that
// AesKey gives its schedule.
const __m128i* encryptionKeys(const AesKey& key) { return reinterpret_cast<const __m128i*>(key.schedule); }
const __m128i* decryptionKeys(const AesKey& key) { return encryptionKeys(key) + 15; }

// Data, chains and counters come from callers with no promise of alignment, hence the unaligned
// forms.
AESNI_INLINE __m128i load(const unsigned char* p) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(p)); }
AESNI_INLINE void store(unsigned char* p, __m128i x) { _mm_storeu_si128(reinterpret_cast<__m128i*>(p), x); }

// ---- The cipher over N blocks in registers ----

template <int N>
AESNI_INLINE void encryptN(const __m128i* keys, int rounds, __m128i* b) {
    // AESENC adds its key at the end of the round, so the first key has to be added beforehand.
    // With 10 rounds, keys 1 to 9 go through AESENC and key 10 through the last round, which mixes
    // no columns.
    UNROLL for (int i = 0; i < N; i++) b[i] = _mm_xor_si128(b[i], keys[0]);
    for (int round = 1; round < rounds; round++) {
        const __m128i k = keys[round];
        UNROLL for (int i = 0; i < N; i++) b[i] = _mm_aesenc_si128(b[i], k);
    }
    UNROLL for (int i = 0; i < N; i++) b[i] = _mm_aesenclast_si128(b[i], keys[rounds]);
}

// Needs the keys from decryptionKeys: they are in reverse order, and the inner ones have been
// through the inverse column mix, as AESDEC expects.
template <int N>
AESNI_INLINE void decryptN(const __m128i* keys, int rounds, __m128i* b) {
    UNROLL for (int i = 0; i < N; i++) b[i] = _mm_xor_si128(b[i], keys[0]);
    for (int round = 1; round < rounds; round++) {
        const __m128i k = keys[round];
        UNROLL for (int i = 0; i < N; i++) b[i] = _mm_aesdec_si128(b[i], k);
    }
    UNROLL for (int i = 0; i < N; i++) b[i] = _mm_aesdeclast_si128(b[i], keys[rounds]);
}

// ---- Keys ----

AESNI uint32_t subWord(uint32_t word) {
    // With all four words alike and a constant of 0, the lowest word of the result is the
    // substituted word without rotation or constant.
    return static_cast<uint32_t>(
        _mm_cvtsi128_si32(_mm_aeskeygenassist_si128(_mm_set1_epi32(static_cast<int>(word)), 0)));
}

// Writes the encryption keys a group of keyWords words at a time, then the decryption keys. The
// order matters: with 32 key bytes the last group fills words 56 to 63, and 60 to 63 are the place
// of the first decryption key, which is written over them afterwards.
AESNI void expandKey(AesKey& key, const unsigned char* bytes, unsigned int numBytes) {
    const unsigned int keyWords = numBytes / 4;
    key.rounds = static_cast<int>(keyWords + 6);
    uint32_t* words = reinterpret_cast<uint32_t*>(key.schedule);
    memcpy(words, bytes, numBytes);
    uint32_t roundConstant = 1;
    for (unsigned int i = keyWords; i < 4 * (keyWords + 7); i += keyWords) {
        // The first word of each group takes the rotation and the round constant. Words are
        // little-endian, so a turn to the right by 8 moves the first byte to the end.
        words[i] = words[i - keyWords] ^ rotateRight(subWord(words[i - 1]), 8) ^ roundConstant;
        // Doubling in AES's field: once bit 7 is set, the XOR with 0x11B brings the value back
        // into a byte, so 0x80 is followed by 0x1B.
        roundConstant = roundConstant << 1 ^ (roundConstant >> 7) * 0x11B;
        for (unsigned int j = i + 1; j < i + keyWords; j++) {
            // Only 32-byte keys have a second substitution, in the middle of the group of eight.
            words[j] = words[j - keyWords] ^ (keyWords == 8 && j == i + 4 ? subWord(words[j - 1]) : words[j - 1]);
        }
    }
    const __m128i* encryption = encryptionKeys(key);
    __m128i* decryption = reinterpret_cast<__m128i*>(key.schedule) + 15;
    // The first and last keys are just swapped. The ones between need the inverse column mix,
    // because AESDEC adds its key after that mix.
    decryption[0] = encryption[key.rounds];
    for (int i = 1; i < key.rounds; i++) decryption[i] = _mm_aesimc_si128(encryption[key.rounds - i]);
    decryption[key.rounds] = encryption[0];
}

// ---- The modes: eight blocks at a time, then four, then one ----

// What is still to do of a call.
struct Run {
    const unsigned char* in;
    unsigned char* out;
    // Counted in blocks, not bytes.
    size_t left;

    // n must not exceed left, which is unsigned and would wrap.
    void advance(size_t n) {
        in += 16 * n;
        out += 16 * n;
        left -= n;
    }
};

template <int N>
AESNI_INLINE void encryptStep(const __m128i* keys, int rounds, Run& run) {
    __m128i b[N];
    // All N blocks are in registers before the first store, so `out` may be `in`.
    UNROLL for (int i = 0; i < N; i++) b[i] = load(run.in + 16 * i);
    encryptN<N>(keys, rounds, b);
    UNROLL for (int i = 0; i < N; i++) store(run.out + 16 * i, b[i]);
    run.advance(N);
}

AESNI void encrypt(const AesKey& key, const unsigned char* in, unsigned char* out, size_t numBlocks) {
    const __m128i* keys = encryptionKeys(key);
    Run run = {in, out, numBlocks};
    while (run.left >= 8) encryptStep<8>(keys, key.rounds, run);
    // Fewer than eight are left here, so four fit at most once. 15 blocks go as 8, 4, 1, 1 and 1.
    if (run.left >= 4) encryptStep<4>(keys, key.rounds, run);
    while (run.left) encryptStep<1>(keys, key.rounds, run);
}

template <int N>
AESNI_INLINE void decryptStep(const __m128i* keys, int rounds, Run& run) {
    __m128i b[N];
    UNROLL for (int i = 0; i < N; i++) b[i] = load(run.in + 16 * i);
    decryptN<N>(keys, rounds, b);
    UNROLL for (int i = 0; i < N; i++) store(run.out + 16 * i, b[i]);
    run.advance(N);
}

AESNI void decrypt(const AesKey& key, const unsigned char* in, unsigned char* out, size_t numBlocks) {
    const __m128i* keys = decryptionKeys(key);
    Run run = {in, out, numBlocks};
    while (run.left >= 8) decryptStep<8>(keys, key.rounds, run);
    if (run.left >= 4) decryptStep<4>(keys, key.rounds, run);
    while (run.left) decryptStep<1>(keys, key.rounds, run);
}

// Here every block waits for the one before. So the last round of each also adds the next plain block and the first
// round's key, and does the same work once more for the output, which nothing waits for. The last round ends with an
// XOR with its key, so c ^ keys[0] ^ next is that round with the key lastKey ^ keys[0] ^ next.
AESNI void cbcEncrypt(const AesKey& key, unsigned char* chain, const unsigned char* in, unsigned char* out,
                      size_t numBlocks) {
    // Needed because the first block is loaded before the loop; with no blocks the chain stays as
    // it was.
    if (numBlocks == 0) return;
    const __m128i* keys = encryptionKeys(key);
    const __m128i lastKey = keys[key.rounds], between = _mm_xor_si128(lastKey, keys[0]);
    // The chain, the first round's key and the first plain block go in together, so the loop can
    // start at round 1.
    __m128i b = _mm_xor_si128(_mm_xor_si128(load(chain), keys[0]), load(in));
    for (;; out += 16) {
        for (int round = 1; round < key.rounds; round++) b = _mm_aesenc_si128(b, keys[round]);
        const __m128i c = _mm_aesenclast_si128(b, lastKey);
        in += 16;
        // The count drops first, so nothing is loaded beyond the last block. The next plain block
        // is also read before c is stored.
        if (--numBlocks) b = _mm_aesenclast_si128(b, _mm_xor_si128(between, load(in)));
        store(out, c);
        // The last cipher block is the chain for the next call.
        if (numBlocks == 0) return store(chain, c);
    }
}

template <int N>
AESNI_INLINE void cbcDecryptStep(const __m128i* keys, int rounds, __m128i& previous, Run& run) {
    __m128i b[N];
    UNROLL for (int i = 0; i < N; i++) b[i] = load(run.in + 16 * i);
    // Taken before the stores, which may overwrite it, and handed to the next step as its previous
    // block.
    const __m128i last = b[N - 1];
    decryptN<N>(keys, rounds, b);
    // From the end, because `out` may be `in`.
    UNROLL for (int i = N - 1; i > 0; i--) { store(run.out + 16 * i, _mm_xor_si128(b[i], load(run.in + 16 * i - 16))); }
    // Block 0 comes last. Its predecessor lies outside this step and may already be overwritten in
    // memory, so it comes from the register.
    store(run.out, _mm_xor_si128(b[0], previous));
    previous = last;
    run.advance(N);
}

AESNI void cbcDecrypt(const AesKey& key, unsigned char* chain, const unsigned char* in, unsigned char* out,
                      size_t numBlocks) {
    const __m128i* keys = decryptionKeys(key);
    __m128i previous = load(chain);
    Run run = {in, out, numBlocks};
    while (run.left >= 8) cbcDecryptStep<8>(keys, key.rounds, previous, run);
    if (run.left >= 4) cbcDecryptStep<4>(keys, key.rounds, previous, run);
    while (run.left) cbcDecryptStep<1>(keys, key.rounds, previous, run);
    store(chain, previous);
}

// Nothing carries out of the counter's lower half.
template <int N>
AESNI_INLINE void ctrStep(const __m128i* keys, int rounds, __m128i& counter, Run& run) {
    __m128i b[N];
    // The counter is held as a number with the lower half in the lower lane, and its bytes are
    // reversed only for the cipher. The 64-bit addition drops a carry, so the caller has to end a
    // run where one occurs.
    UNROLL for (int i = 0; i < N; i++) b[i] = ghashReverse(_mm_add_epi64(counter, _mm_set_epi64x(0, i)));
    counter = _mm_add_epi64(counter, _mm_set_epi64x(0, N));
    encryptN<N>(keys, rounds, b);
    UNROLL for (int i = 0; i < N; i++) store(run.out + 16 * i, _mm_xor_si128(b[i], load(run.in + 16 * i)));
    run.advance(N);
}

AESNI void ctr(const AesKey& key, unsigned char* counterBytes, const unsigned char* in, unsigned char* out,
               size_t numBlocks) {
    const __m128i* keys = encryptionKeys(key);
    uint64_t high = loadBe64(counterBytes), low = loadBe64(counterBytes + 8);
    while (numBlocks) {
        // The number of blocks until the lower half wraps to 0. With low = 2^64 - 3 and 10 blocks,
        // the first run has 3 blocks, then high goes up by one, and the second run has the other
        // 7.
        const uint64_t untilCarry = 0 - low;  // 0 stands for 2^64
        const size_t n = untilCarry && untilCarry < numBlocks ? untilCarry : numBlocks;
        __m128i counter = _mm_set_epi64x(static_cast<long long>(high), static_cast<long long>(low));
        Run run = {in, out, n};
        while (run.left >= 8) ctrStep<8>(keys, key.rounds, counter, run);
        if (run.left >= 4) ctrStep<4>(keys, key.rounds, counter, run);
        while (run.left) ctrStep<1>(keys, key.rounds, counter, run);
        low += n;
        // A run ends at the wrap at the latest, so one check after it is enough.
        if (low == 0) ++high;
        in = run.in;
        out = run.out;
        numBlocks -= n;
    }
    storeBe64(counterBytes, high);
    storeBe64(counterBytes + 8, low);
}

// The hash and the counter stand in GHASH's own order.
template <int N>
AESNI_INLINE void gcmStep(bool encrypting, const __m128i* keys, int rounds, const __m128i* powers, __m128i& counter,
                          __m128i& hash, Run& run) {
    __m128i b[N];
    // The 32-bit addition wraps within the last four bytes of the counter and leaves the other
    // twelve alone, as GCM requires.
    UNROLL for (int i = 0; i < N; i++) b[i] = ghashReverse(_mm_add_epi32(counter, _mm_set_epi32(0, 0, 0, i)));
    counter = _mm_add_epi32(counter, _mm_set_epi32(0, 0, 0, N));
    encryptN<N>(keys, rounds, b);
    GhashSum sum = {};
    UNROLL for (int i = 0; i < N; i++) {
        const __m128i text = load(run.in + 16 * i), result = _mm_xor_si128(b[i], text);
        store(run.out + 16 * i, result);
        // The hash covers the cipher text in both directions: the result when encrypting, the
        // input when decrypting. The input was read before the store, so working in place does no
        // harm.
        const __m128i c = ghashReverse(encrypting ? result : text);
        // The hash so far joins the first block, which gets the highest power. For N = 4 the sum
        // is (hash ^ c0)·H^4 ^ c1·H^3 ^ c2·H^2 ^ c3·H, reduced just once.
        ghashAddProduct(sum, i ? c : _mm_xor_si128(c, hash), powers[i]);
    }
    hash = ghashReduce(sum);
    run.advance(N);
}

AESNI void gcm(bool encrypting, const AesKey& key, _zvGcmContextTables& hashKey, unsigned char* counterBytes,
               unsigned char* hashBytes, const unsigned char* in, unsigned char* out, size_t numBlocks) {
    const __m128i* keys = encryptionKeys(key);
    // Asks for no more powers than the largest step of this call uses, so a short message doesn't
    // pay for eight.
    const unsigned int numPowers = numBlocks >= 8 ? 8 : numBlocks >= 4 ? 4 : 1;
    // The powers lie with the highest first and H itself last, so from the end, `end - N` is where
    // a step of N blocks has to begin.
    const __m128i* end = ghashPowers(hashKey, numPowers) + numPowers;
    __m128i counter = ghashReverse(load(counterBytes)), hash = ghashReverse(load(hashBytes));
    Run run = {in, out, numBlocks};
    while (run.left >= 8) gcmStep<8>(encrypting, keys, key.rounds, end - 8, counter, hash, run);
    if (run.left >= 4) gcmStep<4>(encrypting, keys, key.rounds, end - 4, counter, hash, run);
    while (run.left) gcmStep<1>(encrypting, keys, key.rounds, end - 1, counter, hash, run);
    // Both go back in the byte order of the caller, so that the next call, or the code for another
    // block count, can go on from here.
    store(counterBytes, ghashReverse(counter));
    store(hashBytes, ghashReverse(hash));
}

}  // namespace

const AesCode aesNi = {expandKey, encrypt, decrypt, cbcEncrypt, cbcDecrypt, ctr, gcm};

#endif
