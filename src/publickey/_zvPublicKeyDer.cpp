/*
 * Reads a public or private key from DER into the one key object that _zvPublicKey holds, and
 * writes that key back as DER, PEM or raw hex. Loading runs from loadAnyDer through loadAnyAsn to
 * readAnyForm, which picks a reader by the types of the outermost elements. The reader calls
 * initNewKey first and then fills the member for its algorithm, so a failure can leave a
 * half-filled key, which the entry points clear. Writing goes the other way: small builders make a
 * tree of Asn1 nodes, encodeAndRelease turns it into bytes, and the PEM functions wrap those.
 */
#include <cstring>
#include <initializer_list>

#include "asn1/Asn1Build.h"
#include "asn1/Asn1Owner.h"
#include "asn1/Der.h"
#include "core/buffers/DataBuffer.h"
#include "core/codings/ContentCoding.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "crypto/bigint/ZelvaneMp.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/curve25519/_zvCurve25519b.h"
#include "publickey/curve25519/_zvEd25519Key.h"
#include "publickey/dsa/_zvDsa.h"
#include "publickey/dsa/dsa_key.h"
#include "publickey/ec/_zvEccKey.h"
#include "publickey/rsa/rsa_key.h"

// The last of these names no key algorithm but the prime field type inside curve parameters that
// are spelled out.
static const char kRsaOid[] = "1.2.840.113549.1.1.1", kRsaPssOid[] = "1.2.840.113549.1.1.10",
                  kDsaOid[] = "1.2.840.10040.4.1", kEcOid[] = "1.2.840.10045.2.1", kEd25519Oid[] = "1.3.101.112",
                  kPrimeFieldOid[] = "1.2.840.10045.1.1";

// ---- Reading: the shape of the outermost elements tells the form ----

static bool isIntegerAt(const Asn1& node, int index) {
    // Class 0 is the universal one. INTEGER has tag number 2, so a context tag [2] shares its
    // number and differs in the class.
    const Asn1* part = asnPartOf(&node, index);
    return part && part->isInteger() && !part->getClass();
}

// A null node gives false, so callers can pass on what asnPartOf returns without a test of their
// own.
static bool oidIs(const Asn1* node, const char* oid) {
    StringBuffer text;
    return node && node->GetOid(text) && text.equals(oid);
}

// Consecutive integers. Some makers forget the octet that keeps a number positive, so all are taken as unsigned.
static bool readNumbers(const Asn1& sequence, int from, std::initializer_list<mp_int*> numbers) {
    // Starting at from = 1, three numbers come from elements 1, 2 and 3. A failure on the third
    // leaves the first two filled, so on false the caller has to discard the key.
    for (mp_int* number : numbers) {
        // The test and the read use the same index, since from moves on after the second use.
        if (!isIntegerAt(sequence, from) || !asnPartOf(&sequence, from++)->GetMpInt(*number)) return false;
    }
    return true;
}

// ---- Curves ----

static bool equalsHex(const mp_int& number, const char* hex) {
    // mpint_from_radix reports success as 0, unlike the helpers here that return a bool. Hex that
    // can't be parsed counts as unequal.
    mp_int expected;
    return ZelvaneMp::mpint_from_radix(expected, hex, 16) == 0 && ZelvaneMp::mp_cmp(number, expected) == 0;
}

// Parameters from strangers count only when all of them are those of a curve that we know: with a generator of his own
// choice, anybody can sign for a known public key.
static const EcCurve* curveOfExplicit(const Asn1& params, LogBase& log) {
    // The elements are version, { field type, p }, { a, b }, generator and order, hence the
    // indices 1 to 4.
    const Asn1 *field = params.getAsnPart(1), *coefficients = params.getAsnPart(2), *base = params.getAsnPart(3);
    mp_int p, a, b, n;
    DataBuffer point;
    // The order of the tests matters. A generator at index 3 means that elements 1 and 2 exist
    // too, so both may be dereferenced, and a second coefficient means that there is a first.
    if (!base || !oidIs(asnPartOf(field, 0), kPrimeFieldOid) || !readNumbers(*field, 1, {&p}) ||
        !readNumbers(params, 4, {&n}) || !asnPartOf(coefficients, 1) ||
        !coefficients->getAsnPart(0)->GetMpIntFromOctetStr(a, log) ||
        !coefficients->getAsnPart(1)->GetMpIntFromOctetStr(b, log) || !base->getAsnContent(point))
        return nullptr;
    // EcCurve::at ends the loop with null after the last known curve.
    for (int i = 0; const EcCurve* curve = EcCurve::at(i); ++i) {
        const EcParameters& known = *curve->parameters;
        if (!equalsHex(p, known.p) || !equalsHex(a, known.a) || !equalsHex(b, known.b) || !equalsHex(n, known.n))
            continue;
        // The generator is loaded and exported again, so that the form compared is 04, x, y as
        // exportEccPoint writes it, and not the bytes that came in.
        _zvEccPoint given;
        DataBuffer bytes;
        StringBuffer hex, expected("04");
        // This is compared as text, so gx and gy need their leading zeros: for a 256-bit curve
        // that makes 2 + 64 + 64 = 130 digits.
        expected.append2(known.gx, known.gy);
        // With p, a, b and n matched the curve is settled, so a bad generator ends the search
        // instead of moving on to the next curve.
        if (!given.loadEccPoint(*curve, point.getData2(), point.getSize(), log) || !given.exportEccPoint(bytes, log))
            return nullptr;
        bytes.toHexString(hex);
        return hex.equals(expected) ? curve : nullptr;
    }
    return nullptr;
}

// Takes parameters in either form, an OID or a sequence that spells the curve out. Absent
// parameters, an unknown OID and an unknown explicit curve end in the same error.
static const EcCurve* readCurve(const Asn1* params, LogBase& log) {
    StringBuffer oid;
    const EcCurve* curve = nullptr;
    if (params && params->GetOid(oid))
        curve = EcCurve::byOid(oid.getString());
    else if (params && params->isSequence())
        curve = curveOfExplicit(*params, log);
    if (!curve) {
        log.LogError("Unsupported ECC curve..");
        log.LogDataSb("oid", oid);
    }
    return curve;
}

// ---- Private keys ----

bool _zvPublicKey::readRsaPrivate(const Asn1& sequence, LogBase& log) {
    // The first element is dereferenced below without a test, so callers must have made sure that
    // it is an integer. After that version come the eight numbers in PKCS #1 order.
    if (!initNewKey(kRsa)) return false;
    m_rsa->isPrivate = true;
    // A version above 0 has more than two primes.
    return asnPartOf(&sequence, 0)->asnIntValue() == 0 &&
           readNumbers(sequence, 1,
                       {&m_rsa->n, &m_rsa->e, &m_rsa->d, &m_rsa->p, &m_rsa->q, &m_rsa->dP, &m_rsa->dQ, &m_rsa->qInv}) &&
           m_rsa->completePrivateKey(log);
}

// { 1, OCTET STRING, [0] curve, [1] point }, of which the last two may be missing. The point is computed anyway.
bool _zvPublicKey::readEccPrivate(const Asn1& sequence, const Asn1* outerParams, LogBase& log) {
    // A curve named inside the key goes before the one from the PKCS #8 wrapper. A bare key has no
    // wrapper and gets null for outerParams, so it has to name its own.
    const Asn1* own = asnTaggedPartOf(&sequence, 0);
    const EcCurve* curve = readCurve(own ? own->getAsnPart(0) : outerParams, log);
    DataBuffer k;
    k.m_secure = true;
    // The curve is tested first because it is dereferenced in the last call, and initNewKey has to
    // run before m_ecc is used.
    return curve && sequence.getAsnChildContent(1, k) && initNewKey(kEcc) &&
           m_ecc->loadPrivateValue(*curve, k.getData2(), k.getSize(), log);
}

// Makes the DSA key and sets p, q and g. The caller adds x or y afterwards, and not before, since
// m_dsa doesn't exist until then.
bool _zvPublicKey::readDsaParams(const Asn1* params) {
    return params && initNewKey(kDsa) && readNumbers(*params, 0, {&m_dsa->p, &m_dsa->q, &m_dsa->g});
}

// { version, { algorithm, parameters }, OCTET STRING }, and perhaps attributes and the public key.
bool _zvPublicKey::readPkcs8(const Asn1& sequence, LogBase& log) {
    const Asn1* algorithm = sequence.getAsnPart(1);
    // Ed25519 has no parameters, so params may be null here. The readers for EC and DSA check it
    // themselves.
    const Asn1 *id = asnPartOf(algorithm, 0), *params = asnPartOf(algorithm, 1);
    DataBuffer content;
    content.m_secure = true;
    unsigned int consumed;
    if (!sequence.getAsnChildContent(2, content) || content.empty()) return false;
    // The octet string holds a second DER element whose form depends on the algorithm: a sequence
    // for RSA and EC, a bare integer for DSA, another octet string for Ed25519.
    const Asn1Owner key(Asn1::DecodeToAsn(content.getData2(), content.getSize(), consumed, log));
    if (!key) return false;
    // The integer test protects readRsaPrivate, which reads the version without looking whether it
    // is there.
    if (oidIs(id, kRsaOid)) return isIntegerAt(*key, 0) && readRsaPrivate(*key, log);
    // The whole algorithm element is kept as DER beside the key, so that rsaAlgorithm can write
    // the PSS parameters back as they came.
    if (oidIs(id, kRsaPssOid))
        return isIntegerAt(*key, 0) && readRsaPrivate(*key, log) &&
               algorithm->EncodeToDer(m_rsa->pssAlgorithm, false, log);
    if (oidIs(id, kEcOid)) return readEccPrivate(*key, params, log);
    if (oidIs(id, kDsaOid)) {
        if (!readDsaParams(params)) return false;
        m_dsa->isPrivate = true;
        // The integer is x alone. As y isn't stored in this form, it has to be computed, which
        // needs p, q and g from readDsaParams first.
        return key->GetMpInt(m_dsa->x) && _zvDsa::computePublic(*m_dsa, log);
    }
    if (!oidIs(id, kEd25519Oid)) return failWith(log, "Keys of this algorithm aren't supported.");
    DataBuffer seed;
    seed.m_secure = true;
    unsigned char publicKey[32], copy[32];
    // The outer octet string has 34 bytes, 04 20 and the seed. This takes off the inner header and
    // must leave 32.
    if (!key->getAsnContent(seed) || seed.getSize() != 32) return false;
    // The public key is computed from the seed, even if the sequence carries one as a later
    // element.
    return _zvCurve25519b::genKeyAgreePair2(seed.getData2(), publicKey, copy) &&
           loadEd25519(publicKey, seed.getData2());
}

// ---- Public keys ----

bool _zvPublicKey::readRsaPublic(const Asn1& sequence) {
    // Serves both the bare { n, e } and the same sequence inside a BIT STRING.
    return initNewKey(kRsa) && readNumbers(sequence, 0, {&m_rsa->n, &m_rsa->e}) && !m_rsa->isEmpty();
}

// { { algorithm, parameters }, BIT STRING }
bool _zvPublicKey::readPublicKeyInfo(const Asn1& sequence, LogBase& log) {
    const Asn1* algorithm = sequence.getAsnPart(0);
    const Asn1 *id = asnPartOf(algorithm, 0), *params = asnPartOf(algorithm, 1), *bits = sequence.getAsnPart(1);
    DataBuffer content;
    if (!bits || !bits->getBitString(content)) return false;
    // For Ed25519 and EC the bit string holds the raw key or point and no DER, so both must be
    // dealt with before the decoding below.
    if (oidIs(id, kEd25519Oid)) return content.getSize() == 32 && loadEd25519Public(content.getData2());
    if (oidIs(id, kEcOid)) {
        const EcCurve* curve = readCurve(params, log);
        return curve && initNewKey(kEcc) && m_ecc->loadPublicPoint(*curve, content.getData2(), content.getSize(), log);
    }
    const bool isPss = oidIs(id, kRsaPssOid), isDsa = oidIs(id, kDsaOid);
    // Unknown algorithms are turned away before the content is decoded, so the log gives the
    // algorithm as the reason.
    if (!isPss && !isDsa && !oidIs(id, kRsaOid)) return failWith(log, "Keys of this algorithm aren't supported.");
    unsigned int consumed;
    const Asn1Owner key(Asn1::DecodeToAsn(content.getData2(), content.getSize(), consumed, log));
    if (!key) return false;
    // The bit string holds the integer y, while p, q and g stand in the parameters. readDsaParams
    // goes first because it creates m_dsa.
    if (isDsa) return readDsaParams(params) && key->GetMpInt(m_dsa->y);
    return readRsaPublic(*key) && (!isPss || algorithm->EncodeToDer(m_rsa->pssAlgorithm, false, log));
}

bool _zvPublicKey::readAnyForm(const Asn1& root, LogBase& log) {
    // If there is a second element there is a first one too, so testing second is enough for both.
    const Asn1 *first = root.getAsnPart(0), *second = root.getAsnPart(1);
    const int count = root.numAsnParts();
    if (!root.isSequence() || !second) return false;
    // A sequence in front means { algorithm, key }. The forms below start with an integer, and the
    // type of the second element or the count tells them apart.
    if (first->isSequence()) return second->isBitString() && readPublicKeyInfo(root, log);
    if (!first->isInteger()) return false;
    if (second->isSequence()) return readPkcs8(root, log);
    if (second->isOctetString()) return readEccPrivate(root, nullptr, log);
    // Two integers are n and e.
    if (count == 2) return readRsaPublic(root);
    // Nine are the version and eight RSA numbers. A tenth element holds further primes, and
    // readRsaPrivate refuses such a key by its version.
    if (count >= 9) return readRsaPrivate(root, log);
    // Six are a version, p, q, g, y and x. Reading starts at index 1, past the version.
    if (count != 6 || !initNewKey(kDsa)) return false;
    m_dsa->isPrivate = true;
    return readNumbers(root, 1, {&m_dsa->p, &m_dsa->q, &m_dsa->g, &m_dsa->y, &m_dsa->x});
}

bool _zvPublicKey::loadAnyAsn(const Asn1& root, LogBase& log) {
    // Cleared before reading so that no former key survives a failed load, and again below because
    // a reader may have stopped halfway.
    clearPublicKey();
    if (readAnyForm(root, log)) return true;
    clearPublicKey();
    return false;
}

bool _zvPublicKey::loadAnyDer(const DataBuffer& der, LogBase& log) {
    clearPublicKey();
    if (der.empty()) return failWith(log, "The key data is empty.");
    unsigned int consumed;
    // Complaints of the decoder go nowhere. A failure gets the single message below, while
    // loadAnyAsn still writes to the real log.
    LogNull quiet;
    const Asn1Owner root(Asn1::DecodeToAsn(der.getData2(), der.getSize(), consumed, quiet));
    if (root && loadAnyAsn(*root, log)) return true;
    log.LogError("The data are no key in a known format, or have been cut off.");
    Der::logDerAsXml(der, log);
    return false;
}

bool rsa_key::loadRsaDer(const DataBuffer& der, LogBase& log) {
    clearRsaKey();
    _zvPublicKey key;
    // A sound key of another kind gives false too, and this object then stays empty, as it was
    // cleared at the start.
    return key.loadAnyDer(der, log) && key.isRsa() && copyFromRsaKey(*key.getRsaKey_careful());
}

bool _zvPublicKey::loadEccPublicRaw(const DataBuffer& point, LogBase& log) {
    // No curve is passed, so the key has to find it from the point.
    if (initNewKey(kEcc) && m_ecc->loadEccPublicRaw(point, log)) return true;
    clearPublicKey();
    return false;
}

bool _zvPublicKey::loadEccPrivateRaw(const char* curve, const DataBuffer& k, LogBase& log) {
    _zvEccCurve named;
    // The curve is looked up before a key is made, and m_curve is used only after the lookup has
    // succeeded.
    if (named.loadCurveByName(curve, log) && initNewKey(kEcc) &&
        m_ecc->loadPrivateValue(*named.m_curve, k.getData2(), k.getSize(), log))
        return true;
    clearPublicKey();
    return false;
}

// Both pointers must lead to 32 bytes. No length is passed, so callers check the sizes first. Mind
// the order: public key, then seed.
bool _zvPublicKey::loadEd25519(const unsigned char* public32, const unsigned char* seed32) {
    if (initNewKey(kEd25519) && m_ed25519->m_public.append(public32, 32) && m_ed25519->m_private.append(seed32, 32))
        return true;
    clearPublicKey();
    return false;
}

bool _zvPublicKey::loadEd25519Public(const unsigned char* public32) {
    if (initNewKey(kEd25519) && m_ed25519->m_public.append(public32, 32)) return true;
    clearPublicKey();
    return false;
}

// ---- Writing ----

static Asn1* integerOf(const mp_int& number) { return number.isZero() ? Asn1::newInteger(0) : Asn1::newMpInt(number); }

// Others refuse keys that spell their curve out.
static Asn1* curveOid(const _zvEccKey& key) {
    StringBuffer oid;
    key.getCurveOid(oid);
    return Asn1::newOid(oid.getString());
}

static Asn1* dsaParameters(const dsa_key& key) {
    // The same order in which readDsaParams takes them.
    return sequenceOf({integerOf(key.p), integerOf(key.q), integerOf(key.g)});
}

static Asn1* rsaAlgorithm(const rsa_key& key, LogBase& log) {
    // An empty pssAlgorithm marks an ordinary RSA key, whose parameters are an explicit NULL.
    // Otherwise the element kept at loading is decoded into a new tree.
    if (key.pssAlgorithm.empty()) return sequenceOf({Asn1::newOid(kRsaOid), Asn1::newNull()});
    unsigned int consumed;
    return Asn1::DecodeToAsn(key.pssAlgorithm.getData2(), key.pssAlgorithm.getSize(), consumed, log);
}

// { { algorithm, parameters }, BIT STRING }
static bool writePublicKeyInfo(Asn1* algorithm, const DataBuffer& content, DataBuffer& out, LogBase& log) {
    // The algorithm node becomes part of the new sequence, so callers don't use it afterwards.
    return encodeAndRelease(sequenceOf({algorithm, Asn1::newBitString(content.getData2(), content.getSize())}), out,
                            log);
}

// { 0, { algorithm, parameters }, OCTET STRING }
static bool writePkcs8(Asn1* algorithm, const DataBuffer& content, DataBuffer& out, LogBase& log) {
    return encodeAndRelease(
        sequenceOf({Asn1::newInteger(0), algorithm, Asn1::newOctetString(content.getData2(), content.getSize())}), out,
        log);
}

bool _zvPublicKey::toPubKeyDer(bool pkcs1, DataBuffer& out, LogBase& log) const {
    out.clear();
    // The last line uses m_ed25519 without a test, so it relies on this check to turn away an
    // object without a key.
    if (!isPublicOrLog(log)) return false;
    DataBuffer content;
    if (m_rsa) {
        // The pkcs1 flag matters for RSA alone; the other kinds have one public form here.
        if (pkcs1) return m_rsa->toRsaPkcs1PublicKeyDer(out, log);
        return m_rsa->toRsaPkcs1PublicKeyDer(content, log) &&
               writePublicKeyInfo(rsaAlgorithm(*m_rsa, log), content, out, log);
    }
    if (m_dsa)
        return encodeAndRelease(integerOf(m_dsa->y), content, log) &&
               writePublicKeyInfo(sequenceOf({Asn1::newOid(kDsaOid), dsaParameters(*m_dsa)}), content, out, log);
    if (m_ecc)
        return m_ecc->exportEccPoint(content, log) &&
               writePublicKeyInfo(sequenceOf({Asn1::newOid(kEcOid), curveOid(*m_ecc)}), content, out, log);
    // Ed25519 has an OID and no parameters. With 7 bytes of algorithm, 35 of bit string and 2 of
    // header, the result has 44 bytes.
    return writePublicKeyInfo(sequenceOf({Asn1::newOid(kEd25519Oid)}), m_ed25519->m_public, out, log);
}

bool _zvPublicKey::toPrivKeyDer(bool traditional, DataBuffer& out, LogBase& log) const {
    // The flag is set before anything secret goes in, and clearing comes before the check, so a
    // refused call leaves no earlier key in out.
    out.m_secure = true;
    out.secureClear();
    if (!isPrivateOrLog(log)) return false;
    DataBuffer content;
    content.m_secure = true;
    if (m_rsa) {
        if (traditional) return m_rsa->toRsaPkcs1PrivateKeyDer(out, log);
        return m_rsa->toRsaPkcs1PrivateKeyDer(content, log) && writePkcs8(rsaAlgorithm(*m_rsa, log), content, out, log);
    }
    if (m_dsa) {
        // Version, p, q, g, y, x: the six integers by which readAnyForm knows this form.
        if (traditional)
            return encodeAndRelease(sequenceOf({Asn1::newInteger(0), integerOf(m_dsa->p), integerOf(m_dsa->q),
                                                integerOf(m_dsa->g), integerOf(m_dsa->y), integerOf(m_dsa->x)}),
                                    out, log);
        // y is left out here, and readPkcs8 computes it again.
        return encodeAndRelease(integerOf(m_dsa->x), content, log) &&
               writePkcs8(sequenceOf({Asn1::newOid(kDsaOid), dsaParameters(*m_dsa)}), content, out, log);
    }
    if (m_ecc) {
        if (traditional) return m_ecc->toEccPkcs1PrivateKeyDer(out, log);
        // The curve goes into the algorithm element, from which readPkcs8 hands it to
        // readEccPrivate.
        return m_ecc->toEccPkcs1PrivateKeyDer(content, log, false) &&
               writePkcs8(sequenceOf({Asn1::newOid(kEcOid), curveOid(*m_ecc)}), content, out, log);
    }
    // The seed is wrapped twice: 32 bytes become 34 here, and writePkcs8 puts these into its own
    // octet string, which gives 48 bytes in total.
    return encodeAndRelease(Asn1::newOctetString(m_ed25519->m_private.getData2(), 32), content, log) &&
           writePkcs8(sequenceOf({Asn1::newOid(kEd25519Oid)}), content, out, log);
}

bool _zvPublicKey::toDer(bool traditional, DataBuffer& out, LogBase& log) const {
    // For a public key, traditional takes the place of pkcs1.
    return isPrivateKey() ? toPrivKeyDer(traditional, out, log) : toPubKeyDer(traditional, out, log);
}

// ---- PEM ----

bool _zvPublicKey::derToPem(const char* label, const DataBuffer& der, StringBuffer& out, const char* headers) {
    constexpr unsigned int kLine = 64;
    ContentCoding coding;
    coding.setLineLength(kLine);
    // The block is added to what out already holds, so several can follow one another. BEGIN has
    // to start a line of its own, hence the break if one is missing.
    if (out.getSize() && !out.endsWith("\r\n") && !out.append("\r\n")) return false;
    // Headers go in as they are, so they must bring their own line ends and blank line. END
    // follows the base64 directly and relies on encodeBase64 to finish the last line.
    return out.append3("-----BEGIN ", label, "-----\r\n") && out.append(headers) &&
           coding.encodeBase64(der.getData2(), der.getSize(), out) && out.append3("-----END ", label, "-----\r\n");
}

bool _zvPublicKey::toPublicKeyPem(bool pkcs1, StringBuffer& out, LogBase& log) const {
    DataBuffer der;
    // Only RSA changes its label, since toPubKeyDer ignores the flag for other kinds and gives
    // them the general form.
    return toPubKeyDer(pkcs1, der, log) && derToPem(m_rsa && pkcs1 ? "RSA PUBLIC KEY" : "PUBLIC KEY", der, out);
}

bool _zvPublicKey::toPrivateKeyPem(bool traditional, StringBuffer& out, LogBase& log) const {
    DataBuffer der;
    const char* label = "PRIVATE KEY";
    // An Ed25519 key has no traditional form, so it keeps the general label whatever the flag
    // says.
    if (traditional && m_rsa) label = "RSA PRIVATE KEY";
    if (traditional && m_dsa) label = "DSA PRIVATE KEY";
    if (traditional && m_ecc) label = "EC PRIVATE KEY";
    out.setSecureBuf(true);
    // der needs no secure flag here because toPrivKeyDer sets it.
    return toPrivKeyDer(traditional, der, log) && derToPem(label, der, out);
}

bool _zvPublicKey::toPem(bool traditional, StringBuffer& out, LogBase& log) const {
    return isPrivateKey() ? toPrivateKeyPem(traditional, out, log) : toPublicKeyPem(traditional, out, log);
}

bool _zvPublicKey::toRawHex(StringBuffer& privateHex, StringBuffer& publicHex, LogBase& log) const {
    privateHex.clear();
    publicHex.clear();
    if (!m_ecc && !m_ed25519) return failWith(log, "Must be an Ed25519 or EC key to get as raw hex.");
    privateHex.setSecureBuf(true);
    DataBuffer secret, point;
    secret.m_secure = true;
    // A public EC key skips the private export, which leaves secret empty and is no failure.
    if (m_ecc &&
        (!m_ecc->exportEccPoint(point, log) || (m_ecc->isPrivate() && !m_ecc->exportPrivateValue(secret, log))))
        return false;
    // EC values were exported into the local buffers, while an Ed25519 key already holds its
    // bytes. A P-256 point has 65 bytes and gives 130 digits, an Ed25519 public key 64.
    const DataBuffer &k = m_ecc ? secret : m_ed25519->m_private, &q = m_ecc ? point : m_ed25519->m_public;
    return DataBuffer::encodeDB2("hex_lower", k.getData2(), k.getSize(), privateHex) &&
           DataBuffer::encodeDB2("hex_lower", q.getData2(), q.getSize(), publicHex);
}
