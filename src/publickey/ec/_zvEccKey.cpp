/*
 * Keeps an elliptic-curve key, private or public only, and loads, exports and uses it. Every load
 * clears the old key first and sets the curve only once the number or point has been accepted.
 * Private values, whether drawn, decoded or given, end in loadPrivateValue, which computes the
 * public point itself; public ones end in loadPublicPoint. Signing and verifying pass plain
 * numbers to Ecdsa and convert between these and raw or DER signatures. Copies of secret values on
 * the stack are wiped after use.
 */
#include "publickey/ec/_zvEccKey.h"

#include <cstring>
#include <new>

#include "asn1/Asn1Build.h"
#include "core/base/Wipe.h"
#include "core/buffers/DataBuffer.h"
#include "core/codings/_clsEncode.h"
#include "core/codings/ContentCoding.h"
#include "core/log/LogBase.h"
#include "core/strings/StringBuffer.h"
#include "crypto/random/_zvPrng.h"
#include "publickey/ec/Ecdsa.h"
#include "publickey/SignatureNonce.h"
#include "publickey/SignaturePair.h"

static constexpr unsigned int kMostBytes = 8 * kEcLimbs;

// A big-endian number of any length as a plain number of the curve. False when it has too many bytes.
static bool readNumber(const EcCurve& c, uint64_t* r, const unsigned char* data, unsigned int n) {
    // Leading zeros don't count as length: a DER integer of 33 bytes, 00 and then 32 more, still
    // fits a 32-byte curve. The result can be 0 or exceed the order, so callers must still check
    // its range.
    for (; n && !*data; n--) data++;
    const unsigned int size = (unsigned int)c.bytes();
    if (n > size) return false;
    unsigned char padded[kMostBytes] = {};
    // Aligned to the right, since the number is big-endian: 2 bytes for a 32-byte curve go to
    // offset 30.
    if (n) memcpy(padded + size - n, data, n);
    c.order.fromBytes(r, padded);
    wipeMemory(padded, sizeof padded);
    return true;
}

// Gives null when memory runs out, so the caller has to check.
_zvEccKey* _zvEccKey::createNewObject() { return new (std::nothrow) _zvEccKey; }

void _zvEccKey::clearEccKey() {
    m_curve.m_curve = nullptr;
    m_pubkey.m_curve = nullptr;
    m_isPrivate = false;
    wipeMemory(m_k, sizeof m_k);
}

void _zvEccKey::copyFromEccKey(const _zvEccKey& other) {
    m_curve = other.m_curve;
    m_pubkey = other.m_pubkey;
    m_isPrivate = other.m_isPrivate;
    // memmove allows a copy of the key onto itself.
    memmove(m_k, other.m_k, sizeof m_k);
}

// ---- Making and loading ----

bool _zvEccKey::loadPrivateValue(const EcCurve& curve, const unsigned char* k, unsigned int n, LogBase& log) {
    // This wipes m_k before k is read, so k must not point into this key.
    clearEccKey();
    if (!readNumber(curve, m_k, k, n) || !curve.isScalar(m_k)) {
        clearEccKey();
        return failWith(log, "The ECC private value is out of range.");
    }
    // The public point is derived here and not taken from the caller, so it belongs to the private
    // value.
    curve.multiplyBase(m_pubkey.m_point, m_k);
    m_curve.m_curve = m_pubkey.m_curve = &curve;
    m_isPrivate = true;
    return true;
}

bool _zvEccKey::generateNewKey(const StringBuffer& curve, _zvPrng& prng, LogBase& log) {
    clearEccKey();
    _zvEccCurve wanted;
    if (!wanted.loadCurveByName(curve, log)) return failWith(log, "Failed to load curve by name.");
    // Half of the draws at worst are above the order; so many in a row come from a broken generator only.
    constexpr int kMostDraws = 200;
    const EcCurve& c = *wanted.m_curve;
    const unsigned int size = (unsigned int)c.bytes();
    DataBuffer random;
    random.m_secure = true;
    for (int i = 0; i < kMostDraws; i++) {
        random.secureClear();
        if (!prng.prng_read(size, random, log) || random.getSize() != size) break;
        // Clears the bits above the order's length, or most draws for some curves would be too
        // large. For P-521 that is 8·66 − 521 = 7 bits, and 0xFF >> 7 keeps one bit of the first
        // byte; for P-256 nothing is cut.
        random.getData2()[0] &= (unsigned char)(0xFF >> (8 * (int)size - c.order.bits));
        c.order.fromBytes(m_k, random.getData2());
        // A number out of range is drawn again, not reduced, because reduction would make some
        // keys likelier than others. m_k serves only for the test here: loadPrivateValue clears it
        // and reads the bytes again.
        if (c.isScalar(m_k)) return loadPrivateValue(c, random.getData2(), size, log);
    }
    clearEccKey();
    return failWith(log, "Failed to generate random private key.");
}

bool _zvEccKey::generateNewKey2(const StringBuffer& curve, const char* kText, const char* encoding, LogBase& log) {
    clearEccKey();
    _zvEccCurve wanted;
    if (!wanted.loadCurveByName(curve, log)) return failWith(log, "Failed to load curve by name.");
    DataBuffer k;
    k.m_secure = true;
    XString text;
    text.setSecureX(true);
    // Nothing is random here: the same text and encoding give the same key. A value out of range
    // is logged by loadPrivateValue first and then by the message below as well.
    if (text.appendUtf8(kText) && _clsEncode::decodeKey(text, XString(encoding), k, log) &&
        loadPrivateValue(*wanted.m_curve, k.getData2(), k.getSize(), log))
        return true;
    return failWith(log, "Failed to decode K.");
}

bool _zvEccKey::loadPublicPoint(const EcCurve& curve, const unsigned char* point, unsigned int n, LogBase& log) {
    clearEccKey();
    // The key stays public only, as clearEccKey has reset m_isPrivate.
    if (!m_pubkey.loadEccPoint(curve, point, n, log)) return false;
    m_curve.m_curve = &curve;
    return true;
}

bool _zvEccKey::loadEccPublicRaw(const DataBuffer& point, LogBase& log) {
    clearEccKey();
    // 4 marks an uncompressed point, with x and y in full after it.
    if (point.firstByte() != 4) return failWith(log, "Not a raw ECC public key.");
    // The raw form names no curve, so the length decides: 65 bytes mean P-256, although secp256k1
    // has points of that length too. Keys on such curves have to come in through loadSshPubKey
    // with a name.
    switch (point.getSize()) {
        case 1 + 2 * 32:
            return loadSshPubKey("secp256r1", point, log);
        case 1 + 2 * 48:
            return loadSshPubKey("secp384r1", point, log);
        case 1 + 2 * 66:
            return loadSshPubKey("secp521r1", point, log);
        default:
            return failWith(log, "Invalid ECC public key size.");
    }
}

bool _zvEccKey::loadSshPubKey(const char* curve, const DataBuffer& point, LogBase& log) {
    clearEccKey();
    _zvEccCurve named;
    return named.loadCurveByName(curve, log) && loadPublicPoint(*named.m_curve, point.getData2(), point.getSize(), log);
}

// ---- Reading ----

unsigned int _zvEccKey::get_ModulusBitLen() const { return isEmpty() ? 0 : (unsigned int)m_curve.m_curve->field.bits; }

unsigned int _zvEccKey::getCurveByteSize() const { return isEmpty() ? 0 : (unsigned int)m_curve.m_curve->bytes(); }

void _zvEccKey::getCurveOid(StringBuffer& out) const {
    out.clear();
    if (!isEmpty()) out.append(m_curve.m_curve->parameters->oid);
}

void _zvEccKey::getJwkCurveName(StringBuffer& out, LogBase&) const {
    out.clear();
    // Without a curve this is an empty string and not null, so the comparisons work and nothing is
    // appended. Names other than these three go out unchanged.
    const char* name = m_curve.name();
    if (!strcmp(name, "secp256r1")) name = "P-256";
    if (!strcmp(name, "secp384r1")) name = "P-384";
    if (!strcmp(name, "secp521r1")) name = "P-521";
    out.append(name);
}

bool _zvEccKey::exportEccPoint(DataBuffer& out, LogBase& log) const { return m_pubkey.exportEccPoint(out, log); }

bool _zvEccKey::exportPrivateValue(DataBuffer& out, LogBase& log) const {
    if (!m_isPrivate) return failWith(log, "Must be a private key.");
    unsigned char k[kMostBytes];
    m_curve.m_curve->order.toBytes(k, m_k);
    // The width is fixed and leading zeros stay: the value 1 on a 32-byte curve gives 31 zero
    // bytes and then 01.
    bool ok = out.append(k, getCurveByteSize());
    wipeMemory(k, sizeof k);
    return ok;
}

bool _zvEccKey::toEccPkcs1PrivateKeyDer(DataBuffer& out, LogBase& log, bool withCurve) const {
    out.m_secure = true;
    out.secureClear();
    DataBuffer k, point;
    k.m_secure = true;
    // Both exports come before the first ASN.1 node is made, so this return leaves no node behind.
    if (!exportPrivateValue(k, log) || !exportEccPoint(point, log)) return false;
    Asn1* const publicKey = taggedOf(1, {Asn1::newBitString(point.getData2(), point.getSize())});
    Asn1* const version = Asn1::newInteger(1);
    // Without the curve, a reader must learn it from elsewhere. The order of the elements is that
    // of ECPrivateKey: version, private value, [0] curve, [1] public point.
    if (!withCurve) return encodeAndRelease(sequenceOf({version, octetsOf(k), publicKey}), out, log);
    Asn1* const curve = taggedOf(0, {Asn1::newOid(m_curve.m_curve->parameters->oid)});
    return encodeAndRelease(sequenceOf({version, octetsOf(k), curve, publicKey}), out, log);
}

bool _zvEccKey::toEccPublicKeyXmlDSig(StringBuffer& out, LogBase& log) const {
    out.clear();
    DataBuffer point;
    if (!exportEccPoint(point, log)) return false;
    return out.append3("<ECKeyValue xmlns=\"http://www.w3.org/2009/xmldsig11#\"><NamedCurve URI=\"urn:oid:",
                       m_curve.m_curve->parameters->oid, "\" /><PublicKey>") &&
           ContentCoding::encodeBase64_noCrLf(point.getData2(), point.getSize(), out) &&
           out.append("</PublicKey></ECKeyValue>");
}

// ---- Using ----

bool _zvEccKey::sharedSecret(const _zvEccKey& peer, DataBuffer& out, LogBase& log) const {
    if (!m_isPrivate) return failWith(log, "Must be a private key.");
    // Curves are compared by address, so both keys must point to the same EcCurve object. An empty
    // peer has a null curve and is turned away here, before its point is used.
    if (m_curve.m_curve != peer.m_curve.m_curve) {
        log.LogError("ECC curves are different");
        log.LogData("privKeyCurve", m_curve.name());
        log.LogData("pubKeyCurve", peer.m_curve.name());
        return false;
    }
    const EcCurve& c = *m_curve.m_curve;
    EcPoint product;
    unsigned char xy[2 * kMostBytes];
    c.multiply(product, m_k, peer.m_pubkey.m_point);
    c.pointToBytes(xy, product);
    // The secret is x alone, the first half of xy: 32 of 64 bytes for P-256. Leading zeros are
    // kept.
    bool ok = out.append(xy, getCurveByteSize());
    wipeMemory(&product, sizeof product);
    wipeMemory(xy, sizeof xy);
    if (!ok) log.LogError("Point multiply failed.");
    return ok;
}

bool _zvEccKey::eccSignHash(const unsigned char* hash, unsigned int n, _zvPrng& prng, bool der, DataBuffer& sig,
                            LogBase& log) const {
    if (!m_isPrivate) return failWith(log, "Must be a private key.");
    const EcCurve& c = *m_curve.m_curve;
    const unsigned int size = getCurveByteSize();
    DataBuffer random;
    random.m_secure = true;
    if (!prng.prng_read(size, random, log) || random.getSize() != size) {
        return failWith(log, "Failed to generate random nonce.");
    }
    struct {
        unsigned char key[kMostBytes], hash[kMostBytes], nonce[kMostBytes];
        EcNumber e, k;
    } w;
    Ecdsa::fromHash(c, w.e, hash, n);
    // The number and not the caller's hash goes into the nonce, so its width is the curve's
    // whatever the length of the hash.
    c.order.toBytes(w.hash, w.e);
    c.order.toBytes(w.key, m_k);
    // Two different hashes signed with one nonce would give the private key away, so the nonce
    // depends on the key, the hash and fresh random bytes.
    SignatureNonce nonces(c.order.bits, w.key, w.hash, random);
    EcNumber r, s;
    bool isSigned;
    do {
        nonces.next(w.nonce);
        c.order.fromBytes(w.k, w.nonce);
        // Ecdsa::sign needs a k in range, hence the check before it. A k out of range, or an r or
        // s of 0, leads to the next candidate.
        isSigned = c.isScalar(w.k) && Ecdsa::sign(c, m_k, w.k, w.e, r, s);
    } while (!isSigned);
    wipeMemory(&w, sizeof w);

    unsigned char rs[2 * kMostBytes];
    c.order.toBytes(rs, r);
    c.order.toBytes(rs + size, s);
    // The raw form is r and s at full width, 64 bytes for P-256. Both forms are appended to what
    // sig already holds.
    if (!der) return sig.append(rs, 2 * size);
    SignaturePair pair;
    return pair.readHalves(rs, 2 * size) && pair.appendDer(sig);
}

bool _zvEccKey::eccVerifyHash(const unsigned char* sig, unsigned int n, bool rawForm, const unsigned char* hash,
                              unsigned int hashLength, bool& valid, LogBase& log, int) const {
    // The result tells whether the check could be carried out, and `valid` how it ended. A
    // readable signature that doesn't match returns true with `valid` false, so callers must look
    // at both.
    valid = false;
    if (isEmpty()) return failWith(log, "No ECC public key.");
    if (!hash || hashLength == 0) {  // anybody can sign that
        return failWith(log, "The hash is empty.");
    }
    SignaturePair pair;
    // Unless the raw form is asked for, DER is tried first; what isn't DER may still be raw, but
    // only at exactly twice the curve's size.
    if (rawForm || !pair.readDer(sig, n)) {
        if (n != 2 * getCurveByteSize() || !pair.readHalves(sig, n)) {
            log.LogError(n ? "This is no ECDSA signature by a key of this length, or it is cut off."
                           : "The signature is empty.");
            log.LogDataUint32("sigSize", n);
            return false;
        }
    }
    const EcCurve& c = *m_curve.m_curve;
    EcNumber e, r, s;
    Ecdsa::fromHash(c, e, hash, hashLength);
    // An r or s too long for the curve or out of range makes the signature invalid and isn't
    // reported as an error.
    valid = readNumber(c, r, pair.r.data, pair.r.n) && readNumber(c, s, pair.s.data, pair.s.n) &&
            Ecdsa::verify(c, m_pubkey.m_point, e, r, s);
    return true;
}

bool _zvEccKey::eccWrapSigAsn_forTls(const DataBuffer& rawRs, unsigned int, DataBuffer& der, LogBase& log) {
    SignaturePair pair;
    // No key is consulted: the limit is that of the largest curve, and the halves are split by
    // length, 96 bytes into 48 and 48.
    if (rawRs.getSize() <= 2 * kMostBytes && pair.readHalves(rawRs.getData2(), rawRs.getSize()))
        return pair.appendDer(der);
    return failWith(log, "Unexpected size for R,S signature.");
}
