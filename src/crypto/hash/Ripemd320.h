#pragma once

#include "crypto/hash/HashObject.h"

// RIPEMD-320, 40 bytes: no safer than RIPEMD-160.
class Ripemd320 : public HashObject {
  public:
    Ripemd320() : HashObject(kRipemd320) {}
    static Ripemd320* createNewObject() { return new (std::nothrow) Ripemd320; }  // for delete; null: no memory

    static void ripemd320_bytes(const unsigned char* data, unsigned int length, unsigned char* out) {
        digestOf(kRipemd320, data, length, out);
    }
    static void ripemd320_db(const DataBuffer& data, unsigned char* out) { digestOf(kRipemd320, data, out); }
    static void ripemd320_sb(const StringBuffer& text, unsigned char* out) { digestOf(kRipemd320, text, out); }
    // Reads the source to its end, also into `copy` when there is one. False when a read fails or the monitor asks to
    // stop; `out` then has the digest of what was read.
    static bool digestDataSource(_zvDataSource& source, ProgressMonitor* monitor, LogBase& log, unsigned char* out,
                                 DataBuffer* copy) {
        return digestOfSource(kRipemd320, source, monitor, log, copy, out);
    }
};
