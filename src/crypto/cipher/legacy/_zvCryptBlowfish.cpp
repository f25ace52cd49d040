/*
 * Connects the Blowfish cipher to the common cipher interface. _initCrypt prepares the key and
 * sets up m_cipher; the block methods then only pass their data on to it, so they need a
 * successful _initCrypt before them. The old variant shares all of this and differs in its
 * algorithm number and name.
 */
#include "crypto/cipher/legacy/_zvCryptBlowfish.h"

#include <algorithm>
#include <new>

static constexpr unsigned int kMaxKey = 64;

_zvCryptBlowfish::_zvCryptBlowfish() {
    m_cryptAlgorithm = kBlowfish;
    m_cryptName.append("blowfish2");
    m_blockSize = m_chunkUnit = Blowfish::kBlockSize;
}

_zvCryptBlowfish* _zvCryptBlowfish::createNewObject() { return new (std::nothrow) _zvCryptBlowfish; }

_zvCryptOldBlowfish::_zvCryptOldBlowfish() {
    m_cryptAlgorithm = kOldBlowfish;
    // The base constructor has already put "blowfish2" there, so the name is replaced here and not
    // appended to.
    m_cryptName.setString("blowfish");
}

_zvCryptOldBlowfish* _zvCryptOldBlowfish::createNewObject() { return new (std::nothrow) _zvCryptOldBlowfish; }

bool _zvCryptBlowfish::_initCrypt(bool encrypt, _zvSymSettings& settings, _zvCryptContext* context, LogBase& log) {
    _zvCrypt::_initCrypt(encrypt, settings, context, log);
    // The zeros fill up a short key. With a key length of 128 and 5 bytes given, 16 bytes count,
    // the last 11 of them zero.
    unsigned char key[kMaxKey] = {};
    const unsigned int given = std::min(settings.m_secretKey.getSize(), kMaxKey);
    if (given) memcpy(key, settings.m_secretKey.getData2(), given);
    const int length = std::clamp(settings.m_keyLength / 8, 1, static_cast<int>(kMaxKey));
    const bool ok = m_cipher.setKey(key, static_cast<size_t>(length));
    // Done before the result is looked at, so the copy of the key goes away on failure too.
    wipeMemory(key, sizeof key);
    return ok;
}

void _zvCryptBlowfish::encryptOneBlock(const unsigned char* in, unsigned char* out) {
    m_cipher.encryptBlocks(in, out, 1);
}

void _zvCryptBlowfish::decryptOneBlock(const unsigned char* in, unsigned char* out) {
    m_cipher.decryptBlocks(in, out, 1);
}

void _zvCryptBlowfish::encryptBlocks(const unsigned char* in, unsigned char* out, unsigned int numBlocks) {
    m_cipher.encryptBlocks(in, out, numBlocks);
}

void _zvCryptBlowfish::decryptBlocks(const unsigned char* in, unsigned char* out, unsigned int numBlocks) {
    m_cipher.decryptBlocks(in, out, numBlocks);
}
