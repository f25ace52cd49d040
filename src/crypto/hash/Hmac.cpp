#include "crypto/hash/Hmac.h"

#include <cstring>

#include "core/buffers/DataBuffer.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/hash/HmacState.h"

static void mac(const HashAlgorithm& algorithm, const void* data, unsigned int n, const void* key,
                unsigned int keyLength, unsigned char* out) {
    if (!out) return;
    HmacState state(algorithm, key, keyLength);
    state.add(data, n);
    state.finish(out);
}

void Hmac::doHMAC(const void* data, unsigned int n, const void* key, unsigned int keyLength, int hashId,
                  unsigned char* out) {
    Digest whole;
    mac(_zvHash::algorithmOfPieces(hashId), data, n, key, keyLength, whole);
    if (out) memcpy(out, whole, _zvHash::hashLen(hashId));
}

bool Hmac::doHMAC(const void* data, unsigned int n, const void* key, unsigned int keyLength, int hashId,
                  DataBuffer& out, LogBase&) {
    Digest whole;
    doHMAC(data, n, key, keyLength, hashId, whole);
    return out.append(whole, _zvHash::hashLen(hashId));
}

bool Hmac::doHMAC_bs(const _zvBufferSet& pieces, const void* key, unsigned int keyLength, int hashId, DataBuffer& out,
                     LogBase&) {
    HmacState state(_zvHash::algorithmOfPieces(hashId), key, keyLength);
    Digest whole;
    state.addSet(pieces);
    state.finish(whole);
    return out.append(whole, _zvHash::hashLen(hashId));
}

void Hmac::md5_hmac(const void* key, unsigned int keyLength, const void* data, unsigned int n, unsigned char* out) {
    mac(kMd5, data, n, key, keyLength, out);
}
void Hmac::sha1_hmac(const void* key, unsigned int keyLength, const void* data, unsigned int n, unsigned char* out) {
    mac(kSha1, data, n, key, keyLength, out);
}
void Hmac::sha256_hmac(const void* key, unsigned int keyLength, const void* data, unsigned int n, unsigned char* out) {
    mac(kSha256, data, n, key, keyLength, out);
}
void Hmac::sha384_hmac(const void* key, unsigned int keyLength, const void* data, unsigned int n, unsigned char* out) {
    mac(kSha384, data, n, key, keyLength, out);
}
