/*
 * Describes SHA-1 to the generic HashState as a record of sizes, initial words and functions, and
 * adds the shortened ending.
 */
#include "crypto/hash/_zvSha1.h"

#include "core/buffers/DataBuffer.h"
#include "crypto/ByteOrder.h"
#include "crypto/hash/ShaBlocks.h"

static void compressSha1(HashWords& words, const unsigned char* blocks, size_t count) {
    sha1Blocks(words.w32, blocks, count);
}

static const uint32_t kInitial[5] = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0};
const HashAlgorithm kSha1 = {
    64, 20, sizeof kInitial, kInitial, compressSha1, HashState::finishBe32, "Digest SHA1 aborted by application"};

void _zvSha1::finalize(unsigned char* out, bool fold) {
    if (!out) return;
    if (!fold) return finalize(out);
    Digest digest;
    finalize(digest);
    // Reads the state after finalize, which must therefore leave the final words in place. Five
    // words become two by XOR, stored with the low byte first.
    const uint32_t* h = m_state.words().w32;
    storeLe32(out, h[0] ^ h[2] ^ h[4]);
    storeLe32(out + 4, h[1] ^ h[3]);
}

void _zvSha1::sha1_db(const DataBuffer& data, DataBuffer& out) {
    Digest digest;
    digestOf(kSha1, data, digest);
    out.append(digest, kSha1.digestSize);
}
