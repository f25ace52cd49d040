#pragma once

#include "crypto/hash/HashObject.h"

class XString;

// MD4 (RFC 1320), 16 bytes: for NTLM and old one-time passwords only.
class _zvMd4 : private HashObject {
  public:
    _zvMd4() : HashObject(kMd4) {}
    static _zvMd4* createNewObject() { return new (std::nothrow) _zvMd4; }  // for delete; null: no memory

    using HashObject::initialize;
    void update(const unsigned char* data, unsigned int length) { process(data, length); }
    void final(unsigned char* out) { finalize(out); }

    static bool md4_db(const DataBuffer& data, DataBuffer& out);  // appends
    static void md4_db2(const DataBuffer& data, unsigned char* out) { digestOf(kMd4, data, out); }
    // Appends the digest of the text's UTF-16LE form, which is what NTLM keeps of a password.
    static void hashUtf16_le(XString& text, DataBuffer& out);
    // Reads the source to its end, also into `copy` when there is one. False when a read fails or the monitor asks to
    // stop; `out` then has the digest of what was read.
    static bool digestDataSource(_zvDataSource& source, ProgressMonitor* monitor, LogBase& log, unsigned char* out,
                                 DataBuffer* copy) {
        return digestOfSource(kMd4, source, monitor, log, copy, out);
    }
};
