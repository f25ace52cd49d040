#pragma once

#include "crypto/hash/HashObject.h"

// SHA-1 (FIPS 180-4), 20 bytes.
class _zvSha1 : public HashObject {
  public:
    _zvSha1() : HashObject(kSha1) {}
    static _zvSha1* createNewObject() { return new (std::nothrow) _zvSha1; }  // for delete; null: no memory

    using HashObject::finalize;
    // With fold, only 8 bytes: the digest as one-time passwords (RFC 2289) shorten it.
    void finalize(unsigned char* out, bool fold);
    void copyFrom(const _zvSha1& other) { m_state = other.m_state; }  // forks a running digest

    static void sha1_bytes(const unsigned char* data, unsigned int length, unsigned char* out) {
        digestOf(kSha1, data, length, out);
    }
    static void sha1_db(const DataBuffer& data, unsigned char* out) { digestOf(kSha1, data, out); }
    static void sha1_db(const DataBuffer& data, DataBuffer& out);  // appends
    static void sha1_sb(const StringBuffer& text, unsigned char* out) { digestOf(kSha1, text, out); }
    static void sha1_bufferSet(const _zvBufferSet& pieces, unsigned char* out) { digestOf(kSha1, pieces, out); }
    // Reads the source to its end, also into `copy` when there is one. False when a read fails or the monitor asks to
    // stop; `out` then has the digest of what was read.
    static bool digestDataSource(_zvDataSource& source, ProgressMonitor* monitor, LogBase& log, unsigned char* out,
                                 DataBuffer* copy) {
        return digestOfSource(kSha1, source, monitor, log, copy, out);
    }
};
