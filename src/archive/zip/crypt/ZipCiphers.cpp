/*
 * Holds the two ZIP encryptions: the traditional stream cipher, and AES in counter mode with a
 * SHA-1 based authentication code. Each makes or checks a header, then transforms the data in
 * place, in pieces of whatever size, because the state carries over between calls. The header has
 * to come first: it moves the traditional keys on to where the data begins, and for AES it derives
 * the keys and creates the objects that the later calls use.
 */
#include "archive/zip/crypt/ZipCiphers.h"

#include <cstring>
#include <new>

#include "core/base/Wipe.h"
#include "core/log/LogBase.h"
#include "core/streams/ZipCRC.h"
#include "crypto/cipher/_zvCryptAes2.h"
#include "crypto/cipher/_zvCryptContext.h"
#include "crypto/cipher/_zvSymSettings.h"
#include "crypto/kdf/Pkcs5.h"
#include "crypto/random/ZelvaneRand.h"

// ---- Traditional ----

inline void ZipTraditionalCipher::Keys::mix(unsigned char plain) {
    // The order matters: b takes in the new a, and c the top byte of the new b.
    a = ZipCRC::step(a, plain);
    b = (b + (a & 0xFF)) * 134775813 + 1;
    c = ZipCRC::step(c, b >> 24);
}

inline unsigned char ZipTraditionalCipher::Keys::next() const {
    // Reads the keys without changing them, so each byte needs a mix() after it. If the low half
    // of c is 0x1234, t is 0x1236, and t * 0x1237 >> 8 leaves the byte 0xB5.
    const uint32_t t = (c & 0xFFFF) | 2;
    return t * (t ^ 1) >> 8;
}

ZipTraditionalCipher::ZipTraditionalCipher(const DataBuffer& password) {
    for (unsigned int i = 0; i < password.getSize(); ++i) m_keys.mix(password.byteAt(i));
}

ZipTraditionalCipher::~ZipTraditionalCipher() { wipeMemory(&m_keys, sizeof m_keys); }

bool ZipTraditionalCipher::makeHeader(uint32_t crc, DataBuffer& header, LogBase& log) {
    // The highest byte of the CRC comes last, where checkPassword() looks: 0x12345678 gives 0x34,
    // 0x12.
    const unsigned char check[] = {static_cast<unsigned char>(crc >> 16), static_cast<unsigned char>(crc >> 24)};
    // Encoding the header moves the keys on, so the data must be encoded next with this same
    // object.
    return ZelvaneRand::randomBytes(kHeaderSize - sizeof check, header) && header.append(check, sizeof check) &&
           _transformEncode(header.getData2(), kHeaderSize, log);
}

bool ZipTraditionalCipher::checkPassword(const unsigned char* header, unsigned char checkByte, LogBase& log) {
    // Decodes a copy, so the caller's header stays as it is. The keys do move on, so another
    // password needs a new object. One byte is compared, which about 1 in 256 wrong passwords will
    // match.
    unsigned char plain[kHeaderSize];
    memcpy(plain, header, kHeaderSize);
    return _transformDecode(plain, kHeaderSize, log) && plain[kHeaderSize - 1] == checkByte;
}

bool ZipTraditionalCipher::_transformDecode(unsigned char* data, unsigned int n, LogBase&) {
    Keys keys = m_keys;  // in registers
    for (unsigned int i = 0; i < n; ++i) {
        data[i] ^= keys.next();
        // The keys advance with the plain byte, which exists only after the XOR.
        keys.mix(data[i]);
    }
    m_keys = keys;
    return true;
}

bool ZipTraditionalCipher::_transformEncode(unsigned char* data, unsigned int n, LogBase&) {
    Keys keys = m_keys;
    for (unsigned int i = 0; i < n; ++i) {
        // Kept because the next line overwrites it, and the keys must advance with the plain byte
        // as they do in decoding.
        const unsigned char plain = data[i];
        data[i] ^= keys.next();
        keys.mix(plain);
    }
    m_keys = keys;
    return true;
}

// ---- AES ----

ZipAesCipher::ZipAesCipher(int keyBits) : m_keySize(keyBits == 256 || keyBits == 192 ? keyBits / 8 : 16) {}

ZipAesCipher::~ZipAesCipher() { wipeMemory(m_keyStream, sizeof m_keyStream); }

bool ZipAesCipher::deriveKeys(const DataBuffer& password, DataBuffer& saltThenVerifier, LogBase& log) {
    constexpr int kIterations = 1000;
    if (password.getSize() > kLongestPassword) return failWith(log, "Password too long");
    DataBuffer keys;
    keys.m_secure = true;
    // At this point the buffer holds the salt alone. The output is cut into cipher key,
    // authentication key and verifier: for 256 bits, bytes 0 to 31, 32 to 63, and the rest from
    // 64.
    if (!Pkcs5::Pbkdf2_bin(password, "sha1", saltThenVerifier, kIterations, 2 * m_keySize + kVerifierSize, keys, log))
        return false;
    m_mac.emplace(kSha1, keys.getData2() + m_keySize, m_keySize);
    _zvSymSettings settings;
    _zvCryptContext context;
    settings.m_keyLength = m_keySize * 8;
    m_aes.reset(new (std::nothrow) _zvCryptAes2);
    return m_aes && settings.m_secretKey.append(keys.getData2(), m_keySize) &&
           m_aes->_initCrypt(true, settings, &context, log) &&
           saltThenVerifier.append(keys.getData2() + 2 * m_keySize, kVerifierSize);
}

bool ZipAesCipher::makeHeader(const DataBuffer& password, DataBuffer& header, LogBase& log) {
    // The salt is half as long as the key: 8, 12 or 16 bytes.
    return ZelvaneRand::randomBytes(m_keySize / 2, header) && deriveKeys(password, header, log);
}

bool ZipAesCipher::checkPassword(const DataBuffer& password, const unsigned char* header, LogBase& log) {
    DataBuffer expected;
    // Builds the header anew from its salt and the password, then compares it with the given one.
    // On a match the keys are ready for decoding.
    return expected.append(header, m_keySize / 2) && deriveKeys(password, expected, log) &&
           expected.equals2(header, headerSize());
}

void ZipAesCipher::crypt(unsigned char* data, unsigned int n) {
    constexpr unsigned int kCounterSize = 8;
    // Counter, key stream and position are members, so a piece may end in the middle of a block
    // and the next call goes on from there.
    m_aes->inPlaceZipCtrEncryptOrDecrypt(data, n, m_counter, kCounterSize, m_keyStream, m_position);
}

bool ZipAesCipher::_transformDecode(unsigned char* data, unsigned int n, LogBase&) {
    // The code covers the encrypted bytes, so they are added before decryption here and after
    // encryption in _transformEncode().
    m_mac->add(data, n);
    m_numDecoded += n;
    crypt(data, n);
    return true;
}

bool ZipAesCipher::_transformEncode(unsigned char* data, unsigned int n, LogBase&) {
    crypt(data, n);
    m_mac->add(data, n);
    return true;
}

void ZipAesCipher::finish(unsigned char* code) {
    // SHA-1 yields 20 bytes, of which the first kCodeSize are handed out.
    unsigned char mac[20];
    m_mac->finish(mac);
    memcpy(code, mac, kCodeSize);
}
