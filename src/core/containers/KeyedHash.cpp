/*
 * Hashes bytes under one key shared by the whole process. The key is mixed into four state words,
 * the data goes in eight bytes at a time, the rest goes in together with the length, and the state
 * is folded into one word.
 */
#include "core/containers/KeyedHash.h"

#include <cstring>
#include <ctime>

#include "core/base/Lasting.h"
#include "core/platform/Psdk.h"

// SipHash with one round a word and three at the end, by Aumasson and Bernstein.

namespace {

struct Key {
    uint64_t k0 = 0, k1 = 0;
    Key() {
        // Fills k0 and k1 in one go, as the struct holds nothing else.
        if (Psdk::getRandomBytes(this, sizeof *this, false)) return;
        // Early at boot there may be no random bytes yet.
        k0 = reinterpret_cast<uintptr_t>(this);
        k1 = static_cast<uint64_t>(time(nullptr)) << 32 ^ static_cast<uint64_t>(clock());
    }
};

struct State {
    uint64_t v0, v1, v2, v3;

    static uint64_t rotate(uint64_t x, int bits) { return x << bits | x >> (64 - bits); }
    void round() {
        v0 += v1, v2 += v3;
        v1 = rotate(v1, 13) ^ v0, v3 = rotate(v3, 16) ^ v2;
        v0 = rotate(v0, 32);
        v2 += v1, v0 += v3;
        v1 = rotate(v1, 17) ^ v2, v3 = rotate(v3, 21) ^ v0;
        v2 = rotate(v2, 32);
    }
    // The word goes into v3 before the round and into v0 after it; the order is part of the
    // algorithm.
    void add(uint64_t word) {
        v3 ^= word;
        round();
        v0 ^= word;
    }
};

}  // namespace

uint64_t zvKeyedHash(const void* data, size_t n) {
    const Key& key = lasting<Key>();
    State state{key.k0 ^ 0x736f6d6570736575, key.k1 ^ 0x646f72616e646f6d, key.k0 ^ 0x6c7967656e657261,
                key.k1 ^ 0x7465646279746573};
    const char* p = static_cast<const char*>(data);
    uint64_t word;
    for (size_t left = n; left >= sizeof word; left -= sizeof word, p += sizeof word) {
        // Copied, since the data needn't be aligned for a uint64_t.
        memcpy(&word, p, sizeof word);
        state.add(word);
    }
    word = 0;
    if (n % sizeof word) memcpy(&word, p, n % sizeof word);
    // At most 7 bytes are left, so on little-endian machines the top byte is free for the length
    // modulo 256: 11 bytes make one full word, then 3 bytes with an 11 on top. This tells apart
    // data that differ only in zero bytes at the end.
    state.add(word | static_cast<uint64_t>(n) << 56);
    state.v2 ^= 0xff;
    for (int i = 0; i < 3; ++i) state.round();
    return state.v0 ^ state.v1 ^ state.v2 ^ state.v3;
}
