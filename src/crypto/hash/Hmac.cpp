#include "crypto/hash/Hmac.h"

#include <cstring>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/hash/HmacState.h"

static constexpr char kNoHmac[] = "There is no HMAC with this hash algorithm.";

static void mac(const HashAlgorithm& algorithm, const void* data, unsigned int n, const void* key,
                unsigned int keyLength, unsigned char* out) {
    if (!out) return;
    HmacState state(algorithm, key, keyLength);
    state.add(data, n);
    state.finish(out);
}

bool Hmac::doHMAC(const void* data, unsigned int n, const void* key, unsigned int keyLength, int hashId,
                  unsigned char* out) {
    const HashAlgorithm* const algorithm = _zvHash::algorithmOf(hashId);
    if (!algorithm || !out) return false;
    Digest whole;
    mac(*algorithm, data, n, key, keyLength, whole);
    memcpy(out, whole, _zvHash::hashLen(hashId));
    return true;
}

bool Hmac::doHMAC(const void* data, unsigned int n, const void* key, unsigned int keyLength, int hashId,
                  DataBuffer& out, LogBase& log) {
    Digest whole;
    if (!doHMAC(data, n, key, keyLength, hashId, whole)) return failWith(log, kNoHmac);
    return out.append(whole, _zvHash::hashLen(hashId));
}

bool Hmac::doHMAC_bs(const _zvBufferSet& pieces, const void* key, unsigned int keyLength, int hashId, DataBuffer& out,
                     LogBase& log) {
    const HashAlgorithm* const algorithm = _zvHash::algorithmOf(hashId);
    if (!algorithm) return failWith(log, kNoHmac);
    HmacState state(*algorithm, key, keyLength);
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
