#pragma once

#include <cstddef>
#include <cstdint>

#include "core/base/Wipe.h"

class DataBuffer;
class LogBase;
class ProgressMonitor;
class StringBuffer;
class _zvBufferSet;
class _zvDataSource;

class HashState;

// The chaining value of any algorithm, in words of its own width.
union HashWords {
    uint32_t w32[50];
    uint64_t w64[25];
};

// What a running digest needs to know of its algorithm.
struct HashAlgorithm {
    unsigned int blockSize;   // up to HashState::kMaxBlock
    unsigned int digestSize;  // up to HashState::kMaxDigest
    unsigned int stateSize;   // the bytes of HashWords that it uses
    const void* initial;      // their first contents; null for zeros
    void (*compress)(HashWords& words, const unsigned char* blocks, size_t count);
    void (*finish)(HashState& state, unsigned char* digest);  // pads, compresses what is left, writes the digest
    const char* abortMessage;                                 // logged when the monitor stops the reading of a source
};

extern const HashAlgorithm kMd2, kMd4, kMd5;
extern const HashAlgorithm kRipemd128, kRipemd160, kRipemd256, kRipemd320;
extern const HashAlgorithm kSha1, kSha224, kSha256, kSha384, kSha512;
extern const HashAlgorithm kSha3_224, kSha3_256, kSha3_384, kSha3_512;
extern const HashAlgorithm kBlake2b_128, kBlake2b_224, kBlake2b_256, kBlake2b_384, kBlake2b_512;

// A running digest, the common ground of the digest classes and of HMAC. It allocates nothing, and a copy of it forks
// the digest. Whole blocks are compressed where the caller has them; only the rest is kept here.
class HashState {
  public:
    static constexpr unsigned int kMaxBlock = 144;
    static constexpr unsigned int kMaxDigest = 64;

    explicit HashState(const HashAlgorithm& algorithm) : m_algorithm(&algorithm) { restart(); }
    HashState(const HashState& other) { *this = other; }
    HashState& operator=(const HashState& other);
    ~HashState();  // wipes the message's traces

    const HashAlgorithm& algorithm() const { return *m_algorithm; }

    void restart();
    // Goes on from a chaining value that was taken after so many bytes, a whole number of blocks.
    void resume(const HashWords& words, uint64_t length);
    const HashWords& words() const { return m_words; }

    void add(const void* data, size_t n);  // null: nothing
    // The pieces in order; a null or empty one adds nothing.
    void addSet(const _zvBufferSet& pieces);
    // All that the source still has, also appended to `copy` when there is one. False when a read fails, memory is
    // short, or the monitor asks to stop, which is logged; the digest then has what was read so far.
    bool addSource(_zvDataSource& source, ProgressMonitor* monitor, LogBase& log, DataBuffer* copy);
    // Writes digestSize bytes. Nothing can be added afterwards until a restart.
    void finish(unsigned char* digest) { m_algorithm->finish(*this, digest); }

    // ---- For algorithms: the ends of messages ----
    // Appends the byte, zeros, and the message's length in bits in the last lengthSize (8 or 16) bytes of a block.
    void padWithLength(unsigned char first, unsigned int lengthSize, bool bigEndian);
    // What the incomplete block holds, to pad it and compress it.
    unsigned char* block() { return m_block; }
    unsigned int fill() const { return m_fill; }
    uint64_t length() const { return m_length; }
    HashWords& words() { return m_words; }
    void compressBlock() { m_algorithm->compress(m_words, m_block, 1); }

    // Finish functions for the usual kinds: the length and the words of the digest in one byte order.
    static void finishLe32(HashState& state, unsigned char* digest);
    static void finishBe32(HashState& state, unsigned char* digest);
    static void finishBe64(HashState& state, unsigned char* digest);

  private:
    const HashAlgorithm* m_algorithm;
    uint64_t m_length;    // of the message so far, in bytes
    unsigned int m_fill;  // bytes in the incomplete block, always fewer than a whole one
    HashWords m_words;
    unsigned char m_block[kMaxBlock];
};

// Room for the digest of any algorithm. Many serve as keys, so it is wiped when it goes.
struct Digest {
    ~Digest() { wipeMemory(bytes, sizeof bytes); }
    operator unsigned char*() { return bytes; }

    unsigned char bytes[HashState::kMaxDigest] = {};
};

// One-shot digests. False, and nothing done, without a place for the digest.
bool digestOf(const HashAlgorithm& algorithm, const void* data, size_t n, unsigned char* digest);
bool digestOf(const HashAlgorithm& algorithm, const DataBuffer& data, unsigned char* digest);
bool digestOf(const HashAlgorithm& algorithm, const StringBuffer& text, unsigned char* digest);
bool digestOf(const HashAlgorithm& algorithm, const _zvBufferSet& pieces, unsigned char* digest);
// As HashState::addSource. A failure, too, writes a digest: that of what was read.
bool digestOfSource(const HashAlgorithm& algorithm, _zvDataSource& source, ProgressMonitor* monitor, LogBase& log,
                    DataBuffer* copy, unsigned char* digest);
// As above, but a failure leaves the digest untouched.
bool digestOfWholeSource(const HashAlgorithm& algorithm, _zvDataSource& source, ProgressMonitor* monitor, LogBase& log,
                         DataBuffer* copy, unsigned char* digest);
