#pragma once

class DataBuffer;
class LogBase;
class _zvBufferSet;

// HMAC (RFC 2104) in one call, with a hash by its id of _zvHash. Ids without an HMAC of their own (MD4, RIPEMD,
// BLAKE2b, the tree hashes …) are computed with SHA-1. The result has hashLen(id) bytes. Null is an empty message or
// key.
class Hmac {
  public:
    static void doHMAC(const void* data, unsigned int n, const void* key, unsigned int keyLength, int hashId,
                       unsigned char* out);
    // These append; false when memory is short.
    static bool doHMAC(const void* data, unsigned int n, const void* key, unsigned int keyLength, int hashId,
                       DataBuffer& out, LogBase& log);
    static bool doHMAC_bs(const _zvBufferSet& pieces, const void* key, unsigned int keyLength, int hashId,
                          DataBuffer& out, LogBase& log);

    // Here the key comes first. They write 16, 20, 32 and 48 bytes.
    static void md5_hmac(const void* key, unsigned int keyLength, const void* data, unsigned int n, unsigned char* out);
    static void sha1_hmac(const void* key, unsigned int keyLength, const void* data, unsigned int n,
                          unsigned char* out);
    static void sha256_hmac(const void* key, unsigned int keyLength, const void* data, unsigned int n,
                            unsigned char* out);
    static void sha384_hmac(const void* key, unsigned int keyLength, const void* data, unsigned int n,
                            unsigned char* out);
};
