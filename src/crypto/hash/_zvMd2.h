#pragma once

#include "crypto/hash/HashObject.h"

// MD2 (RFC 1319), 16 bytes: for old certificates only.
class _zvMd2 : public HashObject {
  public:
    _zvMd2() : HashObject(kMd2) {}
    static _zvMd2* createNewObject() { return new (std::nothrow) _zvMd2; }  // for delete; null: no memory

    static void md2_bytes(const unsigned char* data, unsigned int length, unsigned char* out) {
        digestOf(kMd2, data, length, out);
    }
    static void md2_db(const DataBuffer& data, unsigned char* out) { digestOf(kMd2, data, out); }
    static void md2_sb(const StringBuffer& text, unsigned char* out) { digestOf(kMd2, text, out); }
    static void md2_bufferSet(const _zvBufferSet& pieces, unsigned char* out) { digestOf(kMd2, pieces, out); }
    // Reads the source to its end, also into `copy` when there is one. False when a read fails or the monitor asks to
    // stop; `out` then has the digest of what was read.
    static bool digestDataSource(_zvDataSource& source, ProgressMonitor* monitor, LogBase& log, unsigned char* out,
                                 DataBuffer* copy) {
        return digestOfSource(kMd2, source, monitor, log, copy, out);
    }
};
