/*
 * Computes BLAKE2b digests in two ways: through tables for fixed sizes without a key, and through
 * a class that takes a key and an output length from 1 to 64 bytes. Both feed HashState, which
 * hands whole blocks to compressBlocks. The final block needs a special mark, so the latest block
 * is held back inside the hash words until more data or finish shows what it is. With the class,
 * initialize must succeed before data is added, and final ends the message.
 */
#include "crypto/hash/_zvBlake2b.h"

#include <cstring>
#include <new>

#include "core/base/Wipe.h"
#include "core/buffers/DataBuffer.h"
#include "crypto/ByteOrder.h"
#include "crypto/hash/HashState.h"

// The initial values of SHA-512.
static constexpr uint64_t kInitial[8] = {0x6a09e667f3bcc908, 0xbb67ae8584caa73b, 0x3c6ef372fe94f82b,
                                         0xa54ff53a5f1d36f1, 0x510e527fade682d1, 0x9b05688c2b3e6c1f,
                                         0x1f83d9abfb41bd6b, 0x5be0cd19137e2179};

// There are twelve rounds but ten rows, so rounds 10 and 11 use rows 0 and 1 again.
static constexpr unsigned char kWordOrder[10][16] = {
    {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15}, {14, 10, 4, 8, 9, 15, 13, 6, 1, 12, 0, 2, 11, 7, 5, 3},
    {11, 8, 12, 0, 5, 2, 15, 13, 10, 14, 3, 6, 7, 1, 9, 4}, {7, 9, 3, 1, 13, 12, 11, 14, 2, 6, 5, 10, 4, 0, 15, 8},
    {9, 0, 5, 7, 2, 4, 10, 15, 14, 1, 11, 12, 6, 8, 3, 13}, {2, 12, 6, 10, 0, 11, 8, 3, 4, 13, 7, 5, 15, 14, 1, 9},
    {12, 5, 1, 15, 14, 13, 4, 10, 0, 7, 6, 3, 9, 2, 8, 11}, {13, 11, 7, 14, 12, 1, 3, 9, 5, 0, 15, 4, 8, 6, 2, 10},
    {6, 15, 14, 9, 11, 3, 0, 8, 12, 2, 13, 7, 1, 4, 10, 5}, {10, 2, 8, 4, 7, 6, 1, 5, 15, 11, 9, 14, 3, 12, 13, 0}};

static inline void mix(uint64_t& a, uint64_t& b, uint64_t& c, uint64_t& d, uint64_t x, uint64_t y) {
    a += b + x;
    d = rotateRight(d ^ a, 32);
    c += d;
    b = rotateRight(b ^ c, 24);
    a += b + y;
    d = rotateRight(d ^ a, 16);
    c += d;
    b = rotateRight(b ^ c, 63);
}

// The count is that of the message's bytes up to the end of this block.
static void compressBlock(uint64_t* h, uint64_t count, const unsigned char* block, bool last) {
    uint64_t m[16], v[16];
    for (int i = 0; i < 16; ++i) m[i] = loadLe64(block + 8 * i);
    for (int i = 0; i < 8; ++i) {
        v[i] = h[i];
        v[8 + i] = kInitial[i];
    }
    // The count's upper 64 bits would go into v[13]; with a 64-bit count they are zero and that
    // word stays as it is.
    v[12] ^= count;
    // Without this mark a final block would be compressed just like one in the middle of a longer
    // message.
    if (last) v[14] = ~v[14];

#pragma GCC unroll 12
    for (int round = 0; round < 12; ++round) {
        const unsigned char* order = kWordOrder[round % 10];
        // Four calls mix the columns of the 4 by 4 matrix and the next four its diagonals, so that
        // a change spreads across the whole of it.
        mix(v[0], v[4], v[8], v[12], m[order[0]], m[order[1]]);
        mix(v[1], v[5], v[9], v[13], m[order[2]], m[order[3]]);
        mix(v[2], v[6], v[10], v[14], m[order[4]], m[order[5]]);
        mix(v[3], v[7], v[11], v[15], m[order[6]], m[order[7]]);
        mix(v[0], v[5], v[10], v[15], m[order[8]], m[order[9]]);
        mix(v[1], v[6], v[11], v[12], m[order[10]], m[order[11]]);
        mix(v[2], v[7], v[8], v[13], m[order[12]], m[order[13]]);
        mix(v[3], v[4], v[9], v[14], m[order[14]], m[order[15]]);
    }
    for (int i = 0; i < 8; ++i) h[i] ^= v[i] ^ v[8 + i];
}

// Puts both lengths into the starting state, so a shorter digest is not a prefix of a longer one.
// For 32 bytes and a key of 64 the value XORed in is 0x01014020.
static constexpr uint64_t firstWord(unsigned int outlen, unsigned int keylen) {
    return kInitial[0] ^ 0x01010000 ^ keylen << 8 ^ outlen;
}

namespace {

constexpr unsigned int kBlock = 128;

// In the words of HashWords: the chaining value, the bytes so far, and the latest block, which waits until it is known
// whether it is the last.
constexpr int kCount = 8, kWaiting = 9;

void releaseWaiting(HashWords& words, bool last) {
    compressBlock(words.w64, words.w64[kCount], reinterpret_cast<unsigned char*>(words.w64 + kWaiting), last);
}

// Needs at least one block, since the last is copied without a test. Three blocks on a fresh state
// are handled as two compressions with counts 128 and 256, while the third waits with count 384.
void compressBlocks(HashWords& words, const unsigned char* blocks, size_t count) {
    // A count of zero means that no block is waiting yet.
    if (words.w64[kCount]) releaseWaiting(words, false);
    for (; count > 1; --count, blocks += kBlock) {
        words.w64[kCount] += kBlock;
        compressBlock(words.w64, words.w64[kCount], blocks, false);
    }
    memcpy(words.w64 + kWaiting, blocks, kBlock);
    words.w64[kCount] += kBlock;
}

void finish(HashState& state, unsigned char* digest) {
    HashWords& words = state.words();
    // With 130 bytes, 2 are left over: they are padded with zeros and passed on, which releases
    // the first block as not final. An empty message gets one block of zeros. When the length is a
    // whole number of blocks, the waiting block is already the final one and gets no padding.
    if (state.fill() || state.length() == 0) {
        memset(state.block() + state.fill(), 0, kBlock - state.fill());
        state.compressBlock();
        // compressBlocks counted a full 128 bytes, but padding must not count: 256 goes back to
        // 130, or 128 to 0 for an empty message.
        words.w64[kCount] = state.length();
    }
    releaseWaiting(words, true);
    unsigned char whole[64];
    for (int i = 0; i < 8; ++i) storeLe64(whole + 8 * i, words.w64[i]);
    memcpy(digest, whole, state.algorithm().digestSize);
    wipeMemory(whole, sizeof whole);
}

struct InitialWords {
    explicit constexpr InitialWords(unsigned int outlen) {
        for (int i = 0; i < 8; ++i) words[i] = kInitial[i];
        words[0] = firstWord(outlen, 0);
    }
    // Eight chaining words, the count and 16 words for the waiting block make 25. The zeros
    // matter, as they say that nothing waits.
    uint64_t words[25] = {};
};

constexpr InitialWords kInitial128(16), kInitial224(28), kInitial256(32), kInitial384(48), kInitial512(64);

// The result keeps a pointer into initial, so that object must outlive it, as the static tables
// above do. Its length must equal digestSize.
constexpr HashAlgorithm algorithm(unsigned int digestSize, const InitialWords& initial) {
    return {kBlock,
            digestSize,
            sizeof initial.words,
            initial.words,
            compressBlocks,
            finish,
            "BLAKE2b aborted by application"};
}

}  // namespace

const HashAlgorithm kBlake2b_128 = algorithm(16, kInitial128);
const HashAlgorithm kBlake2b_224 = algorithm(28, kInitial224);
const HashAlgorithm kBlake2b_256 = algorithm(32, kInitial256);
const HashAlgorithm kBlake2b_384 = algorithm(48, kInitial384);
const HashAlgorithm kBlake2b_512 = algorithm(64, kInitial512);

// ---- With a key, and digests of any length ----

_zvBlake2b::~_zvBlake2b() { wipeStack(); }
_zvBlake2b* _zvBlake2b::createNewObject() { return new (std::nothrow) _zvBlake2b; }
void _zvBlake2b::copyFrom(const _zvBlake2b& other) { *this = other; }

// The key counts as the first block of the message.
bool _zvBlake2b::initialize(unsigned int outlen, const void* key, unsigned int keylen) {
    // Cleared first, so that after a refused call final copies no bytes.
    m_outlen = 0;
    if (outlen == 0 || outlen > 64 || keylen > 64 || (keylen && !key)) return false;
    m_outlen = outlen;
    m_state.restart();
    // Must follow restart, which would otherwise replace this word.
    m_state.words().w64[0] = firstWord(outlen, keylen);
    if (keylen) {
        // The key is padded with zeros to a full block and counts as 128 bytes. With an empty
        // message, it is therefore itself the final block.
        unsigned char block[kBlock] = {};
        memcpy(block, key, keylen);
        m_state.add(block, kBlock);
        wipeMemory(block, sizeof block);
    }
    return true;
}

void _zvBlake2b::final(unsigned char* out) {
    Digest digest;
    m_state.finish(digest);
    // A null out still ends the message, but the digest is dropped. Otherwise out needs room for
    // the length given to initialize.
    if (out) memcpy(out, digest.bytes, m_outlen);
}

bool _zvBlake2b::final_db(DataBuffer& out) {
    Digest digest;
    final(digest);
    // Adds the digest behind what the buffer already holds; the result is that of the append.
    return out.append(digest.bytes, m_outlen);
}

bool _zvBlake2b::blake2_db(const void* data, unsigned int length, const void* key, unsigned int keylen,
                           unsigned int outlen, DataBuffer& out) {
    _zvBlake2b state;
    if (!state.initialize(outlen, key, keylen)) return false;
    state.update(data, length);
    return state.final_db(out);
}

bool _zvBlake2b::blake2_bytes(const void* data, unsigned int length, const void* key, unsigned int keylen,
                              unsigned int outlen, unsigned char* out) {
    _zvBlake2b state;
    // A null out is refused before any hashing, unlike in final.
    if (!out || !state.initialize(outlen, key, keylen)) return false;
    state.update(data, length);
    state.final(out);
    return true;
}
