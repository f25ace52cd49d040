#pragma once

#include "crypto/hash/HashObject.h"

// RIPEMD-160, 20 bytes.
class Ripemd160 : public HashObject {
  public:
    Ripemd160() : HashObject(kRipemd160) {}
    static Ripemd160* createNewObject() { return new (std::nothrow) Ripemd160; }  // for delete; null: no memory

    static void ripemd160_bytes(const unsigned char* data, unsigned int length, unsigned char* out) {
        digestOf(kRipemd160, data, length, out);
    }
    static void ripemd160_db(const DataBuffer& data, unsigned char* out) { digestOf(kRipemd160, data, out); }
    static void ripemd160_sb(const StringBuffer& text, unsigned char* out) { digestOf(kRipemd160, text, out); }
    // Reads the source to its end, also into `copy` when there is one. False when a read fails or the monitor asks to
    // stop; `out` then has the digest of what was read.
    static bool digestDataSource(_zvDataSource& source, ProgressMonitor* monitor, LogBase& log, unsigned char* out,
                                 DataBuffer* copy) {
        return digestOfSource(kRipemd160, source, monitor, log, copy, out);
    }
};
