#pragma once

#include "crypto/hash/HashObject.h"

// RIPEMD-128, 16 bytes.
class Ripemd128 : public HashObject {
  public:
    Ripemd128() : HashObject(kRipemd128) {}
    static Ripemd128* createNewObject() { return new (std::nothrow) Ripemd128; }  // for delete; null: no memory

    static void ripemd128_bytes(const unsigned char* data, unsigned int length, unsigned char* out) {
        digestOf(kRipemd128, data, length, out);
    }
    static void ripemd128_db(const DataBuffer& data, unsigned char* out) { digestOf(kRipemd128, data, out); }
    static void ripemd128_sb(const StringBuffer& text, unsigned char* out) { digestOf(kRipemd128, text, out); }
    // Reads the source to its end, also into `copy` when there is one. False when a read fails or the monitor asks to
    // stop; `out` then has the digest of what was read.
    static bool digestDataSource(_zvDataSource& source, ProgressMonitor* monitor, LogBase& log, unsigned char* out,
                                 DataBuffer* copy) {
        return digestOfSource(kRipemd128, source, monitor, log, copy, out);
    }
};
