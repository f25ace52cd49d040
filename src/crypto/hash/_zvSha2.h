#pragma once

#include "core/base/ZelvaneObject.h"
#include "crypto/hash/HashState.h"

// SHA-256, SHA-384 and SHA-512 (FIPS 180-4), and SHA-1 as variant 160; the tree hash of the Glacier archive service.
// An object is ready for a message at any time. One object serves one thread at a time.
class _zvSha2 : public ZelvaneObject {
  public:
    explicit _zvSha2(int bits);  // 160, 256, 384 or 512; any other number is taken as 256
    // Null when memory is short. They are deleted by ZelvaneObject::deleteObject.
    static _zvSha2* createNewObject(int bits);
    static _zvSha2* createSha160() { return createNewObject(160); }
    static _zvSha2* createSha256() { return createNewObject(256); }
    static _zvSha2* createSha384() { return createNewObject(384); }
    static _zvSha2* createSha512() { return createNewObject(512); }
    _zvSha2* createCopy() const;  // forks the running digest

    void Reset() { m_state.restart(); }
    void AddData(const void* data, unsigned int length) { m_state.add(data, length); }  // null: nothing
    void FinalDigest(void* out);                                                        // and starts anew

    // ---- One-shot digests; false without a place for the digest ----
    static bool calcSha256_bytes(const unsigned char* data, unsigned int length, unsigned char* out) {
        return digestOf(kSha256, data, length, out);
    }
    static bool calcSha384_bytes(const unsigned char* data, unsigned int length, unsigned char* out) {
        return digestOf(kSha384, data, length, out);
    }
    static bool calcSha512_bytes(const unsigned char* data, unsigned int length, unsigned char* out) {
        return digestOf(kSha512, data, length, out);
    }
    static bool calcSha256(const DataBuffer& data, unsigned char* out) { return digestOf(kSha256, data, out); }
    static bool calcSha384(const DataBuffer& data, unsigned char* out) { return digestOf(kSha384, data, out); }
    static bool calcSha512(const DataBuffer& data, unsigned char* out) { return digestOf(kSha512, data, out); }
    static bool calcSha256_bufferSet(const _zvBufferSet& pieces, unsigned char* out) {
        return digestOf(kSha256, pieces, out);
    }
    static bool calcSha384_bufferSet(const _zvBufferSet& pieces, unsigned char* out) {
        return digestOf(kSha384, pieces, out);
    }
    static bool calcSha512_bufferSet(const _zvBufferSet& pieces, unsigned char* out) {
        return digestOf(kSha512, pieces, out);
    }
    // Read the source to its end, also into `copy` when there is one. False, with `out` untouched, when a read fails or
    // the monitor asks to stop.
    static bool calcSha256DataSource(_zvDataSource& source, unsigned char* out, ProgressMonitor* monitor, LogBase& log,
                                     DataBuffer* copy) {
        return digestOfWholeSource(kSha256, source, monitor, log, copy, out);
    }
    static bool calcSha384DataSource(_zvDataSource& source, unsigned char* out, ProgressMonitor* monitor, LogBase& log,
                                     DataBuffer* copy) {
        return digestOfWholeSource(kSha384, source, monitor, log, copy, out);
    }
    static bool calcSha512DataSource(_zvDataSource& source, unsigned char* out, ProgressMonitor* monitor, LogBase& log,
                                     DataBuffer* copy) {
        return digestOfWholeSource(kSha512, source, monitor, log, copy, out);
    }

    // ---- The tree hash: SHA-256 of each MiB, then of each two neighbours, until one is left ----
    static bool glacier_tree_hash_raw(const unsigned char* data, unsigned int length, unsigned char* out);
    // Of the 32-byte digests of the MiBs; false unless there is at least one and each is whole.
    static bool glacier_tree_hashes_combine(const unsigned char* digests, unsigned int length, unsigned char* out);
    // False also for an empty source.
    static bool calcGlacierTreeHashDataSource(_zvDataSource& source, unsigned char* out, ProgressMonitor* monitor,
                                              LogBase& log, DataBuffer* copy);

  private:
    HashState m_state;
};
