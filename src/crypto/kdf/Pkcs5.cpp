#include "crypto/kdf/Pkcs5.h"

#include <cstring>

#include "core/base/Wipe.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "crypto/ByteOrder.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/hash/HmacState.h"

static bool pbkdf1(const char* password, int hashId, unsigned int digestSize, const DataBuffer& salt, int iterations,
                   int length, DataBuffer& out) {
    DataBuffer input;
    input.m_secure = true;
    if (!input.appendStr(password) || !input.append(salt)) return false;

    Digest digest;
    if (!_zvHash::doHash(input.getData2(), input.getSize(), hashId, digest)) return false;
    for (int i = 1; i < iterations; ++i) _zvHash::doHash(digest, digestSize, hashId, digest);

    const unsigned int wanted = length > 0 ? static_cast<unsigned int>(length) : 0;
    out.m_secure = true;
    out.secureClear();
    wipeStack();
    return out.append(digest, wanted < digestSize ? wanted : digestSize);
}

bool Pkcs5::Pbkdf1(const char* password, const char* hashName, const DataBuffer& salt, int iterations, int length,
                   DataBuffer& out, LogBase& log) {
    const int hashId = _zvHash::hashId(hashName, log);
    return hashId >= 0 && (pbkdf1(password, hashId, _zvHash::hashLen(hashId), salt, iterations, length, out) ||
                           failWith(log, "There is no key with this hash algorithm."));
}

bool Pkcs5::Pbkdf1Sha1(const char* password, unsigned int digestSize, const DataBuffer& salt, int iterations,
                       int length, DataBuffer& out) {
    return pbkdf1(password, _zvHash::idSha1, digestSize, salt, iterations, length, out);
}

static bool deriveKey(const void* password, size_t passwordLength, const HashAlgorithm& algorithm,
                      const DataBuffer& salt, int iterations, int length, DataBuffer& out) {
    const unsigned int digestSize = algorithm.digestSize;
    HmacState hmac(algorithm, password, passwordLength);
    DataBuffer key;
    key.m_secure = true;
    Digest u, sum;
    bool complete = true;
    for (unsigned int left = length > 0 ? length : 0, block = 1; left && complete; ++block) {
        unsigned char number[4];
        storeBe32(number, block);
        hmac.add(salt.getData2(), salt.getSize());
        hmac.add(number, sizeof number);
        hmac.finish(u);
        memcpy(sum, u, digestSize);
        for (int i = 1; i < iterations; ++i) {
            hmac.add(u, digestSize);
            hmac.finish(u);
            for (unsigned int j = 0; j < digestSize; ++j) sum.bytes[j] ^= u.bytes[j];
        }
        const unsigned int n = left < digestSize ? left : digestSize;
        complete = key.append(sum, n);
        left -= n;
    }
    out.m_secure = true;
    out.takeData(key);
    return complete;
}

static const HashAlgorithm* named(const char* hashName, LogBase& log) {
    const int hashId = _zvHash::hashId(hashName, log);
    const HashAlgorithm* const algorithm = hashId < 0 ? nullptr : _zvHash::algorithmOf(hashId);
    if (hashId >= 0 && !algorithm) log.LogError("There is no key with this hash algorithm.");
    return algorithm;
}

bool Pkcs5::Pbkdf2(const char* password, const char* hashName, const DataBuffer& salt, int iterations, int length,
                   DataBuffer& out, LogBase& log) {
    const HashAlgorithm* const prf = named(hashName, log);
    return prf && deriveKey(password, password ? strlen(password) : 0, *prf, salt, iterations, length, out);
}

bool Pkcs5::Pbkdf2_bin(const DataBuffer& password, const char* hashName, const DataBuffer& salt, int iterations,
                       int length, DataBuffer& out, LogBase& log) {
    const HashAlgorithm* const prf = named(hashName, log);
    return prf && deriveKey(password.getData2(), password.getSize(), *prf, salt, iterations, length, out);
}

bool Pkcs5::Pbkdf2(const char* password, const HashAlgorithm& prf, const DataBuffer& salt, int iterations, int length,
                   DataBuffer& out) {
    return deriveKey(password, password ? strlen(password) : 0, prf, salt, iterations, length, out);
}
