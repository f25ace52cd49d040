#include "windows/formats/CardKeyBlobs.h"

#include <initializer_list>

#include "core/base/MethodCall.h"
#include "crypto/bigint/ZelvaneMp.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/ec/_zvEccKey.h"
#include "publickey/rsa/rsa_key.h"

namespace {

constexpr unsigned int kPrivateBlobVersion2 = 0x0207, kRsaSign = 0x2400, kRsaExchange = 0xA400, kRsa2 = 0x32415352;
constexpr unsigned int kRsaHeaderSize = 20, kEccHeaderSize = 8;

// The magics are "ECK1", "ECS1" and so on; that of a private key has the next digit.
constexpr unsigned int kNextDigit = 0x01000000;
constexpr struct Curve {
    unsigned int magic, length;
    KeyUse use;
    const char* name;
} kCurves[] = {
    {0x314B4345, 32, KeyUse::kExchange, "ecdhe_p256"},  {0x334B4345, 48, KeyUse::kExchange, "ecdhe_p384"},
    {0x354B4345, 66, KeyUse::kExchange, "ecdhe_p521"},  {0x31534345, 32, KeyUse::kSignature, "ecdsa_p256"},
    {0x33534345, 48, KeyUse::kSignature, "ecdsa_p384"}, {0x35534345, 66, KeyUse::kSignature, "ecdsa_p521"},
};

bool appendLittleEndian(const mp_int& number, unsigned int length, DataBuffer& out) {
    SecretBytes bytes;
    return ZelvaneMp::mpint_to_db_fixed(number, length, bytes) && out.appendReverse(bytes.getData2(), length, true);
}

bool readLittleEndian(const unsigned char* bytes, unsigned int length, mp_int& number) {
    DataBuffer reversed;
    return reversed.appendReverse(bytes, length, true) &&
           ZelvaneMp::mpint_from_bytes(number, reversed.getData2(), length);
}

unsigned int wordAt(const DataBuffer& blob, unsigned int offset) {
    unsigned int word = 0;
    return blob.parseUint32(offset, true, word) ? word : 0;
}

bool encodeRsa(const rsa_key& key, KeyUse use, DataBuffer& blob, LogBase& log) {
    log.LogDataUint32("modulusBitLen", key.get_ModulusBitLen());
    const unsigned int whole = key.getModulusByteLen(), half = (whole + 1) / 2;
    bool ok = blob.appendUint32_le(kPrivateBlobVersion2) &&
              blob.appendUint32_le(use == KeyUse::kSignature ? kRsaSign : kRsaExchange) &&
              blob.appendUint32_le(kRsa2) && blob.appendUint32_le(8 * whole) && appendLittleEndian(key.e, 4, blob) &&
              appendLittleEndian(key.n, whole, blob);
    for (const mp_int* number : {&key.p, &key.q, &key.dP, &key.dQ, &key.qInv})
        ok = ok && appendLittleEndian(*number, half, blob);
    return (ok && appendLittleEndian(key.d, whole, blob)) ||
           failWith(log, "The numbers of this RSA key don't fit the fields of a key blob.");
}

bool encodeEcc(const _zvEccKey& key, KeyUse use, DataBuffer& blob, LogBase& log) {
    // The blob tells the curve by its size alone, so another curve of that size would become a wrong key.
    StringBuffer name;
    key.getJwkCurveName(name, log);
    for (const Curve& curve : kCurves) {
        if (curve.use != use || curve.length != key.getCurveByteSize() || !name.beginsWith("P-")) continue;
        DataBuffer point;
        return blob.appendUint32_le(curve.magic + kNextDigit) && blob.appendUint32_le(curve.length) &&
               key.exportEccPoint(point, log) && blob.append(point.getData2() + 1, 2 * curve.length) &&
               key.exportPrivateValue(blob, log);
    }
    log.LogError("Invalid ECC curve size");
    log.LogDataUint32("curveSize", key.getCurveByteSize());
    log.LogDataSb("curve", name);
    return false;
}

bool decodeRsa(const DataBuffer& blob, _zvPublicKey& key, LogBase& log) {
    const uint64_t length = (uint64_t{wordAt(blob, 12)} + 7) / 8;
    if (length == 0 || kRsaHeaderSize + length > blob.getSize()) return failWith(log, "unexpected key data len");
    rsa_key numbers;
    DataBuffer der;
    return readLittleEndian(blob.getData2() + 16, 4, numbers.e) &&
           readLittleEndian(blob.getData2() + kRsaHeaderSize, static_cast<unsigned int>(length), numbers.n) &&
           numbers.toRsaPkcs1PublicKeyDer(der, log) && key.loadAnyDer(der, log);
}

bool decodeEcc(const DataBuffer& blob, const Curve& curve, _zvPublicKey& key, LogBase& log) {
    log.LogData("keyType", curve.name);
    const unsigned int length = blob.getSize() < kEccHeaderSize ? 0 : (blob.getSize() - kEccHeaderSize) / 2;
    if (length != curve.length) {
        log.LogError("unexpected key data len");
        log.LogDataUint32("keyDataLen", length);
        return false;
    }
    constexpr unsigned char kUncompressed = 4;
    DataBuffer point;
    return point.appendChar(kUncompressed) && point.append(blob.getData2() + kEccHeaderSize, 2 * length) &&
           key.loadEccPublicRaw(point, log);
}

}  // namespace

bool encodeToMsPrivateKeyBlob(const _zvPublicKey& key, KeyUse use, DataBuffer& blob, LogBase& log) {
    blob.m_secure = true;
    blob.secureClear();
    if (key.isRsa()) return encodeRsa(*key.getRsaKey_careful(), use, blob, log);
    if (key.isEcc()) return encodeEcc(*key.getEccKey_careful(), use, blob, log);
    return failWith(log, "Only RSA and ECC keys supported for encoding to MS BLOB format.");
}

bool decodeMsPublicKeyBlob(const DataBuffer& blob, _zvPublicKey& key, LogBase& log) {
    const unsigned int magic = wordAt(blob, 0), algorithm = wordAt(blob, 4);
    if (algorithm == kRsaSign || algorithm == kRsaExchange) return decodeRsa(blob, key, log);
    for (const Curve& curve : kCurves)
        if (curve.magic == magic) return decodeEcc(blob, curve, key, log);
    log.LogError("unknown key type");
    log.LogHex("dwMagic", magic);
    return false;
}
