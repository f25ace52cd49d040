/*
 * Runs the base class's cipher modes on the AES routines that aesCode() supplies. _initCrypt
 * expands the key into m_key and sets m_code; after that single blocks, CBC, counter and GCM runs
 * all go through m_code with that key, so keying has to come first. Chain block, counter and GCM
 * hash are passed in by the caller, and the object adds just the expanded key and the routines to
 * the base class's state.
 */
#include "crypto/cipher/_zvCryptAes2.h"

#include <algorithm>
#include <new>

#include "core/log/LogContextExitor.h"

static constexpr unsigned int kBlock = 16;
static constexpr unsigned int kMaxKey = 32;

_zvCryptAes2::_zvCryptAes2() {
    m_cryptAlgorithm = kAes;
    m_cryptName.append("aes");
    m_blockSize = m_chunkUnit = kBlock;
}

// The expanded key is as sensitive as the key itself, so it must not outlive the object.
_zvCryptAes2::~_zvCryptAes2() { wipeMemory(&m_key, sizeof m_key); }

_zvCryptAes2* _zvCryptAes2::createNewObject() { return new (std::nothrow) _zvCryptAes2; }

bool _zvCryptAes2::_initCrypt(bool encrypt, _zvSymSettings& settings, _zvCryptContext* context, LogBase& log) {
    LogContextExitor logContext(log, "initCrypt_aes2");
    _zvCrypt::_initCrypt(encrypt, settings, context, log);
    const int bits = settings.setKeyLength(settings.m_keyLength, kAes);

    unsigned char key[kMaxKey] = {};  // what a short key is filled up with: stored data are encrypted so
    // With a length of 128 bits, a 5-byte secret ends up with 11 zero bytes behind it; of a
    // 40-byte secret 32 bytes are copied, and expandKey is told to use 16.
    const unsigned int given = std::min(settings.m_secretKey.getSize(), kMaxKey);
    if (given) memcpy(key, settings.m_secretKey.getData2(), given);
    m_code = &aesCode();
    m_code->expandKey(m_key, key, static_cast<unsigned int>(bits / 8));
    wipeMemory(key, sizeof key);
    return true;
}

void _zvCryptAes2::encryptOneBlock(const unsigned char* in, unsigned char* out) { m_code->encrypt(m_key, in, out, 1); }

void _zvCryptAes2::decryptOneBlock(const unsigned char* in, unsigned char* out) { m_code->decrypt(m_key, in, out, 1); }

void _zvCryptAes2::encryptBlocks(const unsigned char* in, unsigned char* out, unsigned int numBlocks) {
    m_code->encrypt(m_key, in, out, numBlocks);
}

void _zvCryptAes2::decryptBlocks(const unsigned char* in, unsigned char* out, unsigned int numBlocks) {
    m_code->decrypt(m_key, in, out, numBlocks);
}

bool _zvCryptAes2::cbc_encrypt(_zvCryptContext& context, const unsigned char* data, unsigned int n, DataBuffer& out,
                               LogBase& log) {
    if (n == 0) return true;
    if (!data) return failWith(log, "NULL passed to CBC encryptor");
    // Padding has to be on already: 48 bytes pass as three blocks, 50 are refused before any
    // output is reserved.
    if (n % kBlock) return failWith(log, "AES CBC input not a multiple of the cipher block size.");
    unsigned char* to = reserveOutput(n, out, log);
    if (!to) return failWith(log, "Unable to allocate CBC encrypt output buffer.");
    m_code->cbcEncrypt(m_key, context.m_chainBlock, data, to, n / kBlock);
    out.addToSize(n);
    return true;
}

void _zvCryptAes2::cbcDecryptBlocks(unsigned char* chain, const unsigned char* in, unsigned char* out,
                                    unsigned int numBlocks) {
    m_code->cbcDecrypt(m_key, chain, in, out, numBlocks);
}

void _zvCryptAes2::ctrBlocks(unsigned char* counter, const unsigned char* in, unsigned char* out,
                             unsigned int numBlocks) {
    m_code->ctr(m_key, counter, in, out, numBlocks);
}

void _zvCryptAes2::gcmBlocks(bool encrypt, _zvGcmContext& gcm, const unsigned char* in, unsigned char* out,
                             unsigned int numBlocks) {
    // The combined counter-and-hash routine is optional; where the pointer is null, the base class
    // works on the same GCM context.
    if (!m_code->gcm) return _zvCrypt::gcmBlocks(encrypt, gcm, in, out, numBlocks);
    m_code->gcm(encrypt, m_key, gcm.m_tables, gcm.m_counter, gcm.m_hash, in, out, numBlocks);
}
