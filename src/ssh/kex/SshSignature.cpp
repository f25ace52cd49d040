#include "ssh/kex/SshSignature.h"

#include "core/log/LogBase.h"
#include "crypto/bigint/ZelvaneMp.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/random/_zvPrngR250.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/curve25519/_zvEd25519Key.h"
#include "publickey/curve25519/_zvSignEd25519.h"
#include "publickey/dsa/_zvDsa.h"
#include "publickey/ec/_zvEccKey.h"
#include "publickey/formats/SshKeyFields.h"
#include "publickey/formats/SshKeyFormats.h"
#include "publickey/rsa/Rsa2.h"
#include "publickey/rsa/rsa_key.h"

static constexpr unsigned int kEd25519Size = 64, kDsaSize = 40;
static constexpr int kPublicExponent = 0, kPrivateExponent = 1;

static bool signEcdsa(const _zvEccKey& key, SshBytes hash, DataBuffer& out, LogBase& log) {
    constexpr bool kDer = false;
    _zvPrngR250 prng;
    DataBuffer raw;  // r and s, each half of it
    if (!key.eccSignHash(hash.data, hash.size, prng, kDer, raw, log)) return false;
    const int half = static_cast<int>(raw.getSize() / 2);
    mp_int r, s;
    return ZelvaneMp::mpint_from_bytes(r, raw.getData2(), half) &&
           ZelvaneMp::mpint_from_bytes(s, raw.getData2() + half, half) && ZelvaneMp::mpint_to_ssh2(r, out) &&
           ZelvaneMp::mpint_to_ssh2(s, out);
}

static bool signValue(int hashId, const _zvPublicKey& key, SshBytes message, DataBuffer& out, LogBase& log) {
    if (const _zvEd25519Key* const ed = key.getEd25519Key_careful()) {
        return out.resize(kEd25519Size) &&
               _zvSignEd25519::ed25519_sign_2(out.getData2(), message.data, message.size, ed->m_private.getData2(),
                                              ed->m_public.getData2());
    }
    DataBuffer hash;
    _zvHash::doHash(message.data, message.size, hashId, hash);
    if (const rsa_key* const rsa = key.getRsaKey_careful())
        return Rsa2::padAndSignHash(hash.getData2(), hash.getSize(), Rsa2::kPkcs15, hashId, 0, *rsa, kPrivateExponent,
                                    out, log);
    if (const dsa_key* const dsa = key.getDsaKey_careful()) {
        return _zvDsa::sign_hash_for_ssh(hash.getData2(), hash.getSize(), *dsa, out, log) &&
               (out.getSize() == kDsaSize || failWith(log, "SSH takes only DSA keys whose q has 160 bits."));
    }
    return signEcdsa(*key.getEccKey_careful(), hash, out, log);
}

bool SshSignature::sign(const SshSignatureMethod& method, const _zvPublicKey& key, SshBytes message, DataBuffer& out,
                        LogBase& log) {
    DataBuffer value;
    if (!signValue(method.hashId, key, message, value, log)) return failWith(log, "Failed to sign with the key.");
    out.clear();
    SshMessage::pack_string(method.name, out);
    SshMessage::pack_db(value, out);
    return !out.isIncomplete();
}

static bool verifyRsa(const rsa_key& key, int hashId, SshBytes hash, SshBytes value, LogBase& log) {
    constexpr unsigned int kLeastBits = 1024;
    if (key.get_ModulusBitLen() < kLeastBits) return failWith(log, "The RSA key has fewer than 1024 bits.");
    DataBuffer padded;  // some servers leave leading zeros out
    bool valid = false;
    return value.size <= key.getModulusByteLen() && padded.resize(key.getModulusByteLen() - value.size) &&
           value.appendTo(padded) &&
           Rsa2::verifyHash(padded.getData2(), padded.getSize(), hash.data, hash.size, hashId, Rsa2::kPkcs15, hashId,
                            valid, key, kPublicExponent, log) &&
           valid;
}

static bool verifyEcdsa(const _zvEccKey& key, SshBytes hash, SshBytes value, LogBase& log) {
    DataBuffer numbers, raw;
    numbers.borrowData(value.data, value.size);
    SshKeyFields fields(numbers);
    mp_int r, s;
    bool valid = false;
    return fields.numbers({&r, &s}) && fields.atEnd() && ZelvaneMp::mpint_to_db_fixed(r, key.getCurveByteSize(), raw) &&
           ZelvaneMp::mpint_to_db_fixed(s, key.getCurveByteSize(), raw) &&
           key.eccVerifyHash(raw.getData2(), raw.getSize(), true, hash.data, hash.size, valid, log, 0) && valid;
}

static bool verifyValue(int hashId, const _zvPublicKey& key, SshBytes message, SshBytes value, LogBase& log) {
    if (const _zvEd25519Key* const ed = key.getEd25519Key_careful()) {
        return value.size == kEd25519Size && _zvSignEd25519::ed25519_verify_signature(
                                                 value.data, message.data, message.size, ed->m_public.getData2());
    }
    DataBuffer hash;
    _zvHash::doHash(message.data, message.size, hashId, hash);
    if (const rsa_key* const rsa = key.getRsaKey_careful()) return verifyRsa(*rsa, hashId, hash, value, log);
    if (const _zvEccKey* const ecc = key.getEccKey_careful()) return verifyEcdsa(*ecc, hash, value, log);
    bool valid = false;
    return value.size == kDsaSize &&
           _zvDsa::dssVerifySig(*key.getDsaKey_careful(), value.data, value.size, hash.getData2(), hash.getSize(),
                                valid, log) &&
           valid;
}

bool SshSignature::verify(const SshSignatureMethod& method, const _zvPublicKey& key, SshBytes message,
                          SshBytes signature, LogBase& log) {
    const char* const keyName = SshKeyFormats::keyName(key, log);
    if (!keyName || strcmp(keyName, method.keyName) != 0) return failWith(log, "The key isn't of the agreed type.");
    SshMessage::Reader fields(signature);
    SshBytes name, value;
    if (!fields.parseBytes(name) || !fields.parseBytes(value) || !fields.atEnd() || !name.equals(method.name))
        return failWith(log, "The signature isn't of the agreed type.");
    return verifyValue(method.hashId, key, message, value, log);
}
