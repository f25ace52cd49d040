#include "windows/formats/KeyBlob.h"

#include <algorithm>
#include <cstdint>
#include <initializer_list>

#include "core/base/MethodCall.h"
#include "core/log/LogContextExitor.h"
#include "crypto/bigint/ZelvaneMp.h"
#include "crypto/cipher/_zvSymSettings.h"
#include "crypto/cipher/legacy/_zvCryptArc4.h"
#include "crypto/hash/_zvHash.h"
#include "publickey/rsa/rsa_key.h"

namespace KeyBlob {
namespace {

// A blob begins with its type, a version, two zeros and the algorithm; then come the magic, the bits and the exponent.
// The numbers behind them have their least significant byte first.
constexpr unsigned int kMagicAt = 8, kBitsAt = 12, kExponentAt = 16, kNumbersAt = 20;

struct Form {
    unsigned char type;
    uint32_t magic;
    bool isPrivate;
};
constexpr Form kPublic{6, 0x31415352, false}, kPrivate{7, 0x32415352, true};

uint32_t wordAt(const DataBuffer& bytes, unsigned int at) {
    uint32_t word = 0;
    for (unsigned int i = 4; i--;) word = word << 8 | bytes.byteAt(at + i);
    return word;
}

void appendWord(uint32_t word, DataBuffer& out) {
    for (int shift = 0; shift < 32; shift += 8) out.appendChar(static_cast<unsigned char>(word >> shift));
}

// Calls visit(number, size) in the order of a blob, while it answers true.
template <typename Key, typename Visit>
bool forEachNumber(Key& key, const Form& form, uint32_t bits, Visit visit) {
    const unsigned int whole = (bits + 7) / 8, half = (bits + 15) / 16;
    if (!visit(key.n, whole)) return false;
    if (!form.isPrivate) return true;
    for (auto* number : {&key.p, &key.q, &key.dP, &key.dQ, &key.qInv}) {
        if (!visit(*number, half)) return false;
    }
    return visit(key.d, whole);
}

bool read(const DataBuffer& blob, const Form& form, rsa_key& key) {
    constexpr uint32_t kMostBits = 65536;
    const uint32_t bits = wordAt(blob, kBitsAt);
    if (blob.getSize() < kNumbersAt || blob.firstByte() != form.type || wordAt(blob, kMagicAt) != form.magic || !bits ||
        bits > kMostBits)
        return false;
    key.isPrivate = form.isPrivate;
    unsigned int at = kNumbersAt;
    return ZelvaneMp::mp_set_int(key.e, wordAt(blob, kExponentAt)) &&
           forEachNumber(key, form, bits, [&](mp_int& number, unsigned int size) {
               SecretBytes bytes;
               if (size > blob.getSize() - at || !bytes.append(blob.getDataAt2(at), size)) return false;
               at += size;
               bytes.reverseBytes();
               return ZelvaneMp::mpint_from_bytes(number, bytes.getData2(), static_cast<int>(size));
           });
}

bool write(const rsa_key& key, const Form& form, Use use, DataBuffer& blob) {
    constexpr uint32_t kVersion = 2, kExchangeAlgorithm = 0xA400, kSignatureAlgorithm = 0x2400;
    auto append = [&blob](const mp_int& number, unsigned int size) {
        SecretBytes bytes;
        if (number.byteLength() > static_cast<int>(size) || !ZelvaneMp::mpint_to_db_fixed(number, size, bytes))
            return false;
        bytes.reverseBytes();
        return blob.append(bytes);
    };
    const uint32_t bits = 8 * key.getModulusByteLen();
    blob.secureClear();
    appendWord(form.type | kVersion << 8, blob);
    appendWord(use == kExchange ? kExchangeAlgorithm : kSignatureAlgorithm, blob);
    appendWord(form.magic, blob);
    appendWord(bits, blob);
    return bits && append(key.e, 4) && forEachNumber(key, form, bits, append) && !blob.isIncomplete();
}

// RC4 covers all but the first eight bytes, under the beginning of a hash of salt and password.
bool decrypt(const DataBuffer& salt, const XString& password, DataBuffer& blob, LogBase& log) {
    constexpr unsigned int kKeySize = 16;
    log.LogInfo("Creating a session key based on the hash of the password...");
    SecretBytes secret, hash, covered, plain;
    if (blob.getSize() < kNumbersAt || !secret.append(salt) || !secret.append(password.getAnsiSb())) return false;
    _zvHash::doHash(secret.getData2(), secret.getSize(), _zvHash::idSha1, hash);
    _zvSymSettings settings;
    settings.m_keyLength = 8 * kKeySize;
    if (!settings.m_secretKey.appendRange(hash, 0, kKeySize) ||
        !covered.appendRange(blob, kMagicAt, blob.getSize() - kMagicAt) ||
        !_zvCryptArc4().decryptAll(settings, covered, plain, log))
        return false;
    blob.setDataSize_CAUTION(kMagicAt);
    return blob.append(plain);
}

}  // namespace

bool privateToDer(const DataBuffer& blob, DataBuffer& der, LogBase& log) {
    der.m_secure = true;
    der.secureClear();
    rsa_key key;
    return read(blob, kPrivate, key) && key.toRsaPkcs1PrivateKeyDer(der, log);
}

bool publicToDer(const DataBuffer& blob, DataBuffer& der, LogBase& log) {
    der.clear();
    rsa_key key;
    return read(blob, kPublic, key) && key.toRsaPkcs1PublicKeyDer(der, log);
}

bool fromPrivateKey(const rsa_key& key, Use use, DataBuffer& blob) {
    blob.m_secure = true;
    return key.isPrivate && write(key, kPrivate, use, blob);
}

bool fromPublicKey(const rsa_key& key, Use use, DataBuffer& blob) { return write(key, kPublic, use, blob); }

bool pvkToDer(const DataBuffer& pvk, const XString& password, DataBuffer& der, LogBase& log) {
    constexpr unsigned int kEncryptedAt = 12, kSaltSizeAt = 16, kKeySizeAt = 20, kSaltAt = 24, kLeastSize = 28;
    LogContextExitor context(log, "PvkToRsaDer");
    der.secureClear();
    if (pvk.getSize() < kLeastSize) return failWith(log, "Not enough bytes to be a PVK");
    const uint32_t saltSize = wordAt(pvk, kSaltSizeAt), keySize = wordAt(pvk, kKeySizeAt);
    if (saltSize > pvk.getSize() - kSaltAt) return failWith(log, "Not enough bytes for PVK salt");
    if (keySize > pvk.getSize() - kSaltAt - saltSize) return failWith(log, "Not enough bytes for PVK key");
    SecretBytes salt, blob;
    salt.append(pvk.getDataAt2(kSaltAt), saltSize);
    blob.append(pvk.getDataAt2(kSaltAt + saltSize), keySize);
    if ((wordAt(pvk, kEncryptedAt) && !decrypt(salt, password, blob, log)) || !privateToDer(blob, der, log))
        return failWith(log, "Failed to import private key.");
    log.LogDataBool("pvkSuccess", true);
    return true;
}

}  // namespace KeyBlob
