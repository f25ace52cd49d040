#pragma once

#include "crypto/hash/HashObject.h"

// RIPEMD-256, 32 bytes: no safer than RIPEMD-128.
class Ripemd256 : public HashObject {
  public:
    Ripemd256() : HashObject(kRipemd256) {}
    static Ripemd256* createNewObject() { return new (std::nothrow) Ripemd256; }  // for delete; null: no memory

    static void ripemd256_bytes(const unsigned char* data, unsigned int length, unsigned char* out) {
        digestOf(kRipemd256, data, length, out);
    }
    static void ripemd256_db(const DataBuffer& data, unsigned char* out) { digestOf(kRipemd256, data, out); }
    static void ripemd256_sb(const StringBuffer& text, unsigned char* out) { digestOf(kRipemd256, text, out); }
    // Reads the source to its end, also into `copy` when there is one. False when a read fails or the monitor asks to
    // stop; `out` then has the digest of what was read.
    static bool digestDataSource(_zvDataSource& source, ProgressMonitor* monitor, LogBase& log, unsigned char* out,
                                 DataBuffer* copy) {
        return digestOfSource(kRipemd256, source, monitor, log, copy, out);
    }
};
