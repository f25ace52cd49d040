#pragma once

class DataBuffer;
class LogBase;
class _zvBufferSet;

// HMAC (RFC 2104) in one call, with a hash by its id of _zvHash. The result has hashLen(id) bytes. False for an id
// without an algorithm, such as those of HAVAL and the tree hashes. Null is an empty message or key.
class Hmac {
  public:
    static bool doHMAC(const void* data, unsigned int n, const void* key, unsigned int keyLength, int hashId,
                       unsigned char* out);
    // These append.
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
