/*
 * Describes four SHA-2 digests to HashState and wraps one running digest in an object whose
 * variant is chosen by a number of bits. Two block functions serve all four: 32-bit words in
 * 64-byte blocks, and 64-bit words in 128-byte blocks.
 */
#include "crypto/hash/_zvSha2.h"

#include <new>

#include "crypto/hash/ShaBlocks.h"

static void compressSha256(HashWords& words, const unsigned char* blocks, size_t count) {
    sha256Blocks(words.w32, blocks, count);
}
static void compressSha512(HashWords& words, const unsigned char* blocks, size_t count) {
    sha512Blocks(words.w64, blocks, count);
}

static const uint32_t kInitial224[8] = {0xc1059ed8, 0x367cd507, 0x3070dd17, 0xf70e5939,
                                        0xffc00b31, 0x68581511, 0x64f98fa7, 0xbefa4fa4};
static const uint32_t kInitial256[8] = {0x6a09e667, 0xbb67ae85, 0x3c6ef372, 0xa54ff53a,
                                        0x510e527f, 0x9b05688c, 0x1f83d9ab, 0x5be0cd19};
static const uint64_t kInitial384[8] = {0xcbbb9d5dc1059ed8, 0x629a292a367cd507, 0x9159015a3070dd17, 0x152fecd8f70e5939,
                                        0x67332667ffc00b31, 0x8eb44a8768581511, 0xdb0c2e0d64f98fa7, 0x47b5481dbefa4fa4};
static const uint64_t kInitial512[8] = {0x6a09e667f3bcc908, 0xbb67ae8584caa73b, 0x3c6ef372fe94f82b, 0xa54ff53a5f1d36f1,
                                        0x510e527fade682d1, 0x9b05688c2b3e6c1f, 0x1f83d9abfb41bd6b, 0x5be0cd19137e2179};

// SHA-256 with other initial words, cut to 28 of its 32 bytes.
const HashAlgorithm kSha224 = {
    64, 28, sizeof kInitial224, kInitial224, compressSha256, HashState::finishBe32, "SHA-224 aborted by application"};
const HashAlgorithm kSha256 = {
    64, 32, sizeof kInitial256, kInitial256, compressSha256, HashState::finishBe32, "SHA-256 aborted by application"};
// SHA-512 with other initial words, cut to 48 of its 64 bytes.
const HashAlgorithm kSha384 = {
    128, 48, sizeof kInitial384, kInitial384, compressSha512, HashState::finishBe64, "SHA-384 aborted by application"};
const HashAlgorithm kSha512 = {
    128, 64, sizeof kInitial512, kInitial512, compressSha512, HashState::finishBe64, "SHA-512 aborted by application"};

// 224 isn't a choice here: like any unlisted number it gives SHA-256.
static const HashAlgorithm& algorithmOf(int bits) {
    if (bits == 160) return kSha1;
    if (bits == 384) return kSha384;
    return bits == 512 ? kSha512 : kSha256;
}

_zvSha2::_zvSha2(int bits) : m_state(algorithmOf(bits)) {}

_zvSha2* _zvSha2::createNewObject(int bits) { return new (std::nothrow) _zvSha2(bits); }

_zvSha2* _zvSha2::createCopy() const {
    // 256 is only a start: the assignment has to bring the source's algorithm along with its
    // words, so that a copy of a SHA-512 object goes on as SHA-512.
    _zvSha2* copy = createNewObject(256);
    if (copy) copy->m_state = m_state;
    return copy;
}

void _zvSha2::FinalDigest(void* out) {
    m_state.finish(static_cast<unsigned char*>(out));
    // Must follow finish, which still needs the state. The next AddData then begins a new message
    // without a Reset.
    m_state.restart();
}
