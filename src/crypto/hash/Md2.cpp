#include <cstring>

#include "core/base/Wipe.h"
#include "crypto/hash/HashState.h"

// A permutation made from the decimal digits of pi.
static const unsigned char kSubstitution[256] = {
    41,  46,  67,  201, 162, 216, 124, 1,   61,  54,  84,  161, 236, 240, 6,   19,  98,  167, 5,   243, 192, 199,
    115, 140, 152, 147, 43,  217, 188, 76,  130, 202, 30,  155, 87,  60,  253, 212, 224, 22,  103, 66,  111, 24,
    138, 23,  229, 18,  190, 78,  196, 214, 218, 158, 222, 73,  160, 251, 245, 142, 187, 47,  238, 122, 169, 104,
    121, 145, 21,  178, 7,   63,  148, 194, 16,  137, 11,  34,  95,  33,  128, 127, 93,  154, 90,  144, 50,  39,
    53,  62,  204, 231, 191, 247, 151, 3,   255, 25,  48,  179, 72,  165, 181, 209, 215, 94,  146, 42,  172, 86,
    170, 198, 79,  184, 56,  210, 150, 164, 125, 182, 118, 252, 107, 226, 156, 116, 4,   241, 69,  157, 112, 89,
    100, 113, 135, 32,  134, 91,  207, 101, 230, 45,  168, 2,   27,  96,  37,  173, 174, 176, 185, 246, 28,  70,
    97,  105, 52,  64,  126, 15,  85,  71,  163, 35,  221, 81,  175, 58,  195, 92,  249, 206, 186, 197, 234, 38,
    44,  83,  13,  110, 133, 40,  132, 9,   211, 223, 205, 244, 65,  129, 77,  82,  106, 220, 55,  200, 108, 193,
    171, 250, 36,  225, 123, 8,   12,  189, 177, 74,  120, 136, 149, 139, 227, 99,  232, 109, 233, 203, 213, 254,
    59,  0,   29,  57,  242, 239, 183, 14,  102, 88,  208, 228, 166, 119, 114, 248, 235, 117, 75,  10,  49,  68,
    80,  180, 143, 237, 31,  26,  219, 153, 141, 51,  159, 17,  131, 20};

// The chaining value: 16 bytes of state, then the checksum of the blocks so far.
static unsigned char* stateOf(HashWords& words) { return reinterpret_cast<unsigned char*>(words.w32); }
static unsigned char* checksumOf(HashWords& words) { return stateOf(words) + 16; }

static void mixBlock(unsigned char* state, const unsigned char* block) {
    unsigned char x[48];
    memcpy(x, state, 16);
    memcpy(x + 16, block, 16);
    for (int i = 0; i < 16; ++i) x[32 + i] = x[i] ^ block[i];
    unsigned char t = 0;
    for (int pass = 0; pass < 18; ++pass) {
        for (unsigned char& b : x) t = b ^= kSubstitution[t];
        t = static_cast<unsigned char>(t + pass);
    }
    memcpy(state, x, 16);
    wipeMemory(x, sizeof x);
}

static void compressMd2(HashWords& words, const unsigned char* blocks, size_t count) {
    unsigned char* checksum = checksumOf(words);
    for (; count; --count, blocks += 16) {
        mixBlock(stateOf(words), blocks);
        unsigned char last = checksum[15];
        for (int i = 0; i < 16; ++i) last = checksum[i] ^= kSubstitution[blocks[i] ^ last];
    }
}

static void finishMd2(HashState& state, unsigned char* digest) {
    const unsigned int missing = 16 - state.fill();
    memset(state.block() + state.fill(), static_cast<int>(missing), missing);
    state.compressBlock();
    mixBlock(stateOf(state.words()), checksumOf(state.words()));
    memcpy(digest, stateOf(state.words()), 16);
}

const HashAlgorithm kMd2 = {16, 16, 32, nullptr, compressMd2, finishMd2, "Digest MD2 aborted by application"};
