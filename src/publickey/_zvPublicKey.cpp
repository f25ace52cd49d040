/*
 * Holds one key of four possible types and does the work that depends on the type: creating,
 * copying, describing, identifying and verifying. The four key pointers are the only record of the
 * type, so methods branch on which one is set. initNewKey clears the container before it creates a
 * key, which keeps at most one pointer set. The SSH blob is also the source of the fingerprint,
 * and the fingerprint in turn is the key id of a DSA key.
 */
#include "publickey/_zvPublicKey.h"

#include <new>

#include "asn1/Der.h"
#include "core/buffers/DataBuffer.h"
#include "core/codings/ContentCoding.h"
#include "core/log/LogBase.h"
#include "core/strings/StringBuffer.h"
#include "crypto/bigint/ZelvaneMp.h"
#include "crypto/ConstantTime.h"
#include "crypto/hash/_zvHash.h"
#include "publickey/curve25519/_zvEd25519Key.h"
#include "publickey/dsa/dsa_key.h"
#include "publickey/ec/_zvEccKey.h"
#include "publickey/formats/SshKeyFields.h"
#include "publickey/rsa/Rsa2.h"
#include "publickey/rsa/rsa_key.h"

_zvPublicKey* _zvPublicKey::createNewObject() { return new (std::nothrow) _zvPublicKey; }

// The pointers must become null after the deletes: getKeyType and the other methods read the type
// from them, and the destructor calls this once more.
void _zvPublicKey::clearPublicKey() {
    deleteObject(m_rsa);
    deleteObject(m_dsa);
    deleteObject(m_ecc);
    deleteObject(m_ed25519);
    m_rsa = nullptr;
    m_dsa = nullptr;
    m_ecc = nullptr;
    m_ed25519 = nullptr;
    clearAttributes();
}

bool _zvPublicKey::initNewKey(int type) {
    clearPublicKey();
    if (type == kRsa) m_rsa = rsa_key::createNewObject();
    if (type == kDsa) m_dsa = dsa_key::createNewObject();
    if (type == kEcc) m_ecc = _zvEccKey::createNewObject();
    if (type == kEd25519) m_ed25519 = _zvEd25519Key::createNewObject();
    // An unknown type, kNone or a failed allocation leaves the four pointers null, so this one
    // test reports them all.
    return !isEmpty();
}

bool _zvPublicKey::copyFromPubKey(const _zvPublicKey& other) {
    // Without this test, copying a key to itself would delete the source in the next step.
    if (this == &other) return true;
    clearPublicKey();
    // An empty source is a successful copy. It has to be handled here, because initNewKey returns
    // false for kNone.
    if (other.isEmpty()) return true;
    // Once initNewKey has succeeded, this object and the other hold the same type, so the pointer
    // tested on this side is also set on the other. A copy that fails partway is cleared below, so
    // no half-filled key remains.
    bool ok = initNewKey(other.getKeyType()) && copyAttributes(other);
    if (ok && m_rsa) ok = m_rsa->copyFromRsaKey(*other.m_rsa);
    if (ok && m_dsa) ok = m_dsa->copyFromDsaKey(*other.m_dsa);
    if (ok && m_ecc) m_ecc->copyFromEccKey(*other.m_ecc);
    if (ok && m_ed25519) ok = m_ed25519->copyFrom(*other.m_ed25519);
    if (!ok) clearPublicKey();
    return ok;
}

bool _zvPublicKey::copyPrivateKey(const _zvPublicKey& other, LogBase& log) {
    // The check stands before the copy, so that a refused source leaves the present key untouched.
    if (!other.isPrivateOrLog(log) || !copyFromPubKey(other)) return false;
    clearAttributes();
    return true;
}

// ---- What it holds ----

int _zvPublicKey::getKeyType() const {
    if (m_rsa) return kRsa;
    if (m_dsa) return kDsa;
    if (m_ecc) return kEcc;
    return m_ed25519 ? kEd25519 : kNone;
}

bool _zvPublicKey::isPrivateKey() const {
    return (m_rsa && m_rsa->isPrivate) || (m_dsa && m_dsa->isPrivate) || (m_ecc && m_ecc->isPrivate()) ||
           (m_ed25519 && m_ed25519->isPrivate());
}

bool _zvPublicKey::isForPssOnly() const { return m_rsa && !m_rsa->pssAlgorithm.empty(); }

const char* _zvPublicKey::keyTypeStr() const {
    if (m_rsa) return "rsa";
    if (m_dsa) return "dsa";
    if (m_ecc) return "ecc";
    return m_ed25519 ? "ed25519" : "empty";
}

void _zvPublicKey::logKeyType(LogBase& log) const { log.LogData("keyType", keyTypeStr()); }

unsigned int _zvPublicKey::getBitLength() const {
    if (m_rsa) return m_rsa->get_ModulusBitLen();
    // The size of a DSA key is that of its prime p, not of the smaller q.
    if (m_dsa) return static_cast<unsigned int>(m_dsa->p.bitLength());
    if (m_ecc) return m_ecc->get_ModulusBitLen();
    return m_ed25519 ? 256 : 0;
}

bool _zvPublicKey::toEccKey(_zvEccKey& out) const {
    // For another type the output isn't touched and keeps what it held.
    if (m_ecc) out.copyFromEccKey(*m_ecc);
    return m_ecc != nullptr;
}

bool _zvPublicKey::toEd25519Key(_zvEd25519Key& out) const { return m_ed25519 && out.copyFrom(*m_ed25519); }

bool _zvPublicKey::isPublicOrLog(LogBase& log) const {
    if (isEmpty()) log.LogError("No public key.");
    return !isEmpty();
}

bool _zvPublicKey::isPrivateOrLog(LogBase& log) const {
    if (!isPrivateKey()) log.LogError(isEmpty() ? "No private key." : "This is a public key, and no private key.");
    return isPrivateKey();
}

// ---- Identifying texts ----

bool _zvPublicKey::getZelvaneKeyId64(StringBuffer& out, LogBase& log) const {
    out.clear();
    if (!isPublicOrLog(log)) return false;
    if (m_dsa) return calc_fingerprint(out, log);
    auto encode = [&out](const unsigned char* p, unsigned int n) {
        return ContentCoding::encodeBase64_noCrLf(p, n, out);
    };
    DataBuffer bytes;
    if (m_rsa) return ZelvaneMp::mpint_to_db(m_rsa->n, bytes) && encode(bytes.getData2(), bytes.getSize());
    if (m_ed25519) return encode(m_ed25519->m_public.getData2(), m_ed25519->m_public.getSize());
    const unsigned int n = m_ecc->getCurveByteSize();
    // The exported point is 04, X, Y. Offset 1 skips the 04; with n = 32 for P-256, X starts at 1
    // and Y at 33. The comma isn't a base64 character, so it parts the two clearly.
    return m_ecc->exportEccPoint(bytes, log) && encode(bytes.getDataAt2(1), n) && out.appendChar(',') &&
           encode(bytes.getDataAt2(1 + n), n);
}

bool _zvPublicKey::getJwkThumbprint(const char* hashName, StringBuffer& out, LogBase& log) const {
    out.clear();
    StringBuffer jwk;
    DataBuffer digest;
    // The hash runs over the exact bytes of the JSON text, so any change in how the thumbprint
    // form is written would change the result.
    return toPubKeyJwk(true, jwk, log) && _zvHash::hashByName(hashName, jwk.getString(), jwk.getSize(), digest, log) &&
           digest.encodeDB("base64url", out);
}

bool _zvPublicKey::calc_fingerprint(StringBuffer& out, LogBase& log) const {
    out.clear();
    if (!isPublicOrLog(log)) return false;
    constexpr unsigned int kMd5Size = 16;
    constexpr bool kLowerCase = true;
    unsigned char digest[64];
    if (m_ed25519) {  // without the number of bits and the colons, as callers know it
        _zvHash::doHash(m_ed25519->m_public.getData2(), m_ed25519->m_public.getSize(), _zvHash::idMd5, digest);
        out.append("ssh-ed25519 ");
        return DataBuffer::toHexString2(digest, kMd5Size, false, out, kLowerCase);
    }
    DataBuffer blob, name;
    unsigned int pos = 0, length = 0;
    // The blob starts with the length of its type name and then the name, so for RSA the length is
    // 7 and the name "ssh-rsa". Taking the name from the blob keeps the text in step with what was
    // hashed.
    if (!toSshPublicBlob(blob, log) || !blob.parseUint32(pos, false, length) || !blob.parseData(pos, length, name))
        return false;
    _zvHash::doHash(blob.getData2(), blob.getSize(), _zvHash::idMd5, digest);
    out.append(name);
    out.appendChar(' ');
    out.append(getBitLength());
    out.appendChar(' ');
    return DataBuffer::toHexString2(digest, kMd5Size, true, out, kLowerCase);
}

// ---- SSH ----

bool _zvPublicKey::toSshPublicBlob(DataBuffer& out, LogBase& log) const {
    if (!isPublicOrLog(log)) return false;
    using Fields = SshKeyFields;
    // The order of the numbers is fixed by the SSH format, e before n for RSA and p, q, g, y for
    // DSA. Another order would be unreadable to SSH peers and would also change the fingerprints
    // made from this blob.
    if (m_rsa) return Fields::writeText("ssh-rsa", out) && Fields::writeNumbers({&m_rsa->e, &m_rsa->n}, out);
    if (m_dsa)
        return Fields::writeText("ssh-dss", out) &&
               Fields::writeNumbers({&m_dsa->p, &m_dsa->q, &m_dsa->g, &m_dsa->y}, out);
    if (m_ed25519) return Fields::writeText("ssh-ed25519", out) && Fields::writeString(m_ed25519->m_public, out);
    // "ecdsa-sha2-nistp256", "nistp256", the point. Other curves have no such name and get their size too.
    StringBuffer curve("nistp"), name("ecdsa-sha2-");
    DataBuffer point;
    curve.append(m_ecc->get_ModulusBitLen());
    name.append(curve);
    return m_ecc->exportEccPoint(point, log) && Fields::writeText(name, out) && Fields::writeText(curve, out) &&
           Fields::writeString(point, out);
}

// ---- TLS ----

bool _zvPublicKey::unpackCertVerifyAsn(const DataBuffer& digestInfo, DataBuffer& digest, LogBase& log) {
    int hashId;
    if (Der::readDigestInfo(digestInfo.getData2(), digestInfo.getSize(), hashId, digest)) return true;
    return failWith(log, "Invalid digest info.");
}

bool _zvPublicKey::verifyTls13Signature(int padding, int hashId, const DataBuffer& content, const DataBuffer& sig,
                                        bool& valid, LogBase& log) const {
    // Set before anything else, so that no early return leaves an old true behind.
    valid = false;
    DataBuffer hash;
    _zvHash::doHash(content.getData2(), content.getSize(), hashId, hash);
    if (m_ecc)
        return m_ecc->eccVerifyHash(sig.getData2(), sig.getSize(), false, hash.getData2(), hash.getSize(), valid, log,
                                    0);
    // DSA, Ed25519 and an empty container end here with false, as no check was made. For EC keys
    // the padding has been ignored.
    if (!m_rsa) return failWith(log, "Need to support non-RSA/EC keys...");
    if (padding == Rsa2::kPss) {
        // TLS 1.3 uses the same hash for the message and for the mask generation of PSS, so hashId
        // is passed twice. The outcome goes into valid, and the call itself counts as done.
        valid = Rsa2::verifyRsaPss(sig.getData2(), sig.getSize(), hash.getData2(), hash.getSize(), hashId, hashId,
                                   *m_rsa, log);
        return true;
    }
    DataBuffer info, digest;
    if (!Rsa2::unsignSslSig(sig.getData2(), sig.getSize(), nullptr, 0, *m_rsa, Rsa2::kPkcs15, hashId, info, log)) {
        return failWith(log, "Failed to unsign TLS 1.3 signature.");
    }
    if (!unpackCertVerifyAsn(info, digest, log)) return failWith(log, "Failed to unpack cert verify ASN.1.");
    // With PKCS #1 v1.5 the signature gives back a DigestInfo, and the digest inside must equal
    // the hash computed above from the content.
    valid = digest.equals(hash);
    return true;
}
