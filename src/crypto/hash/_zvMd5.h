#pragma once

#include "crypto/hash/HashObject.h"

// MD5 (RFC 1321), 16 bytes: for protocols and formats that prescribe it.
class _zvMd5 : private HashObject {
  public:
    _zvMd5() : HashObject(kMd5) {}
    static _zvMd5* createNewObject() { return new (std::nothrow) _zvMd5; }  // for delete; null: no memory

    using HashObject::initialize;
    void update(const unsigned char* data, unsigned int length) { process(data, length); }
    void final(unsigned char* out) { finalize(out); }
    void copyFrom(const _zvMd5& other) { m_state = other.m_state; }  // forks a running digest

    static void digestBytes(const unsigned char* data, unsigned int length, unsigned char* out) {
        digestOf(kMd5, data, length, out);
    }
    static void digestData(const DataBuffer& data, unsigned char* out) { digestOf(kMd5, data, out); }
    static void digestString(const StringBuffer& text, unsigned char* out) { digestOf(kMd5, text, out); }
    static void digestBufferSet(const _zvBufferSet& pieces, unsigned char* out) { digestOf(kMd5, pieces, out); }
    // Reads the source to its end, also into `copy` when there is one. False when a read fails or the monitor asks to
    // stop; `out` then has the digest of what was read.
    static bool digestDataSource(_zvDataSource& source, ProgressMonitor* monitor, LogBase& log, unsigned char* out,
                                 DataBuffer* copy) {
        return digestOfSource(kMd5, source, monitor, log, copy, out);
    }

    static void toLowercaseHex(const unsigned char* bytes, int n, StringBuffer& out);  // appends
};
