/*
 * Loads the public key of a certificate, derives identifiers and pins from it, and verifies
 * certificate signatures with it. loadPublicKey picks the DER form that the key container needs,
 * and the comparisons by number and the signature check build on it; pins hash the raw
 * SubjectPublicKeyInfo instead. verifyCertSignature ties the parts together: isSignedBy proves the
 * signature, then either the issuer's right to issue or the list of trusted roots decides.
 */
#include "core/containers/ExtPtrArraySb.h"
#include "core/log/LogContextExitor.h"
#include "core/strings/XString.h"
#include "crypto/hash/_zvHash.h"
#include "pki/store/TrustedRoots.h"
#include "pki/system/SystemStores.h"
#include "pki/x509/X509Oids.h"
#include "pki/x509/X509Signature.h"
#include "pki/x509/ZelvaneX509.h"
#include "publickey/_zvPublicKey.h"
#include "zelvane/ZvSettings.h"

// SubjectPublicKeyInfo ::= SEQUENCE { SEQUENCE { OBJECT IDENTIFIER, parameters }, BIT STRING }

// ---- The public key ----

bool ZelvaneX509::getPublicKeyBits(DataBuffer& out) const {
    out.clear();
    return m_fields.keyInfo.part(1).getBits(out) && !out.empty();
}

bool ZelvaneX509::get_PublicKey(DataBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "x509_getPublicKey");
    out.clear();
    StringBuffer algorithm;
    m_fields.keyInfo.first().first().getOid(algorithm);
    // The domain parameters or the curve stand in the algorithm identifier beside the bits, so the
    // bits alone would not describe the key. An RSAPublicKey is complete in itself.
    if (algorithm.equals(X509Oids::kDsaKey) || algorithm.equals(X509Oids::kEcKey)) {
        if (log.m_verboseLogging) log.LogInfo("Returning DSA or ECDSA public key from X.509 cert...");
        return m_fields.keyInfo.appendTo(out);
    }
    if (!algorithm.equals(X509Oids::kGostKey)) return getPublicKeyBits(out);
    LogContextExitor unsupported(log, "unsupportedAlgorithm");
    log.LogDataSb("oid", algorithm);
    log.LogData("algorithmName", "Gost34310WithGost34311");
    return failWith(log, "Zelvane does not support Gost34310WithGost34311");
}

bool ZelvaneX509::loadPublicKey(_zvPublicKey& out, LogBase& log) const {
    // Cleared first, so that a failure leaves no earlier key in the container.
    out.clearPublicKey();
    DataBuffer der;
    // The bare bits of an Ed25519 key are just 32 octets that don't tell their kind, so the loader
    // gets the whole SubjectPublicKeyInfo here, unlike from get_PublicKey.
    const bool isEd25519 = m_fields.keyInfo.first().first().isOid(X509Oids::kEd25519);
    if (StringBuffer oid; !isEd25519 && m_fields.keyInfo.first().first().getOid(oid) && oid.beginsWith("1.3.101.")) {
        log.LogDataSb("oid", oid);
        return failWith(log, "Keys of this kind are not supported.");
    }
    return (isEd25519 ? m_fields.keyInfo.appendTo(der) : get_PublicKey(der, log)) && out.loadAnyDer(der, log);
}

// The parameters count: with a generator of his own, anybody has the private key of a given point.
bool ZelvaneX509::hasSameKey(const ZelvaneX509& other) const {
    const BerSlice &ours = m_fields.keyInfo, &theirs = other.m_fields.keyInfo;
    const BerSlice ourParameters = ours.first().part(1), theirParameters = theirs.first().part(1);
    // Some encoders write NULL for missing parameters and others leave them out; both mean the
    // same, so such a pair still counts as equal.
    auto isAbsent = [](const BerSlice& parameters) { return !parameters || parameters.is(BerSlice::kNull); };
    // This compares encodings and needs no loaded key. The same EC point in compressed and
    // uncompressed form therefore differs here.
    return ours.part(1).equals(theirs.part(1)) && ours.first().first().equals(theirs.first().first()) &&
           (ourParameters.equals(theirParameters) || (isAbsent(ourParameters) && isAbsent(theirParameters)));
}

bool ZelvaneX509::isKeyOf(const _zvPublicKey& key, LogBase& log) const {
    _zvPublicKey ours;
    StringBuffer ourId, theirId;
    // The types are compared first, so that identifiers are only matched between keys of one kind.
    return loadPublicKey(ours, log) && ours.getKeyType() == key.getKeyType() && ours.getZelvaneKeyId64(ourId, log) &&
           key.getZelvaneKeyId64(theirId, log) && ourId.equals(theirId);
}

bool ZelvaneX509::getZelvaneKeyId64(StringBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "x509GetKeyModulus");
    out.clear();
    _zvPublicKey key;
    return loadPublicKey(key, log) && key.getZelvaneKeyId64(out, log);
}

// ---- Pins ----

bool ZelvaneX509::getSpkiFingerprint(const char* hashName, const char* encoding, XString& out, LogBase& log) const {
    LogContextExitor context(log, "getSpkiFingerprint");
    if (!m_fields.keyInfo) return failWith(log, "No SubjectPublicKeyInfo found in ASN.1");
    DataBuffer digest;
    StringBuffer text;
    // The hash covers the whole element with its tag and length, not just the key bits. A renewed
    // certificate with the same key and parameters therefore keeps its fingerprint.
    return _zvHash::hashByName(hashName, m_fields.keyInfo.data(), m_fields.keyInfo.size(), digest, log) &&
           digest.encodeDB(encoding, text, log) && out.appendSbUtf8(text);
}

bool ZelvaneX509::matchesPinSet(const XString& pinSet, LogBase& log) const {
    LogContextExitor context(log, "matchesPinSet");
    // Items 0 and 1 are the hash and the encoding, so a usable set has at least three: "sha256,
    // base64, pin" passes, "sha256, base64" fails.
    constexpr int kFirstPin = 2;
    ExtPtrArraySb items;
    items.m_ownsObjects = true;
    pinSet.getUtf8Sb().split(items, ',', true, false);
    if (items.getSize() <= kFirstPin) {
        log.LogError("Not enough strings in the pinset.");
        log.LogDataX("pinset", pinSet);
        return false;
    }
    // Blanks after the commas would otherwise become part of the names and pins, and nothing would
    // match.
    for (int i = 0; i < items.getSize(); ++i) items.sbAt(i)->trim2();
    auto logDetail = [&log](const char* name, const char* value) {
        if (log.m_verboseTls) log.LogData(name, value);
    };
    logDetail("hashAlg", items.strAt(0));
    logDetail("encoding", items.strAt(1));

    XString computed;
    // The result needs no check: a failure leaves the text empty, and the loop below then doesn't
    // run. So an empty pin can't match an empty fingerprint.
    getSpkiFingerprint(items.strAt(0), items.strAt(1), computed, log);
    const StringBuffer& fingerprint = computed.getUtf8Sb();
    logDetail("server_spki_fingerprint", fingerprint.getString());
    // Case means nothing in hexadecimal digits but distinguishes values in base64, so only the
    // former is compared without regard to it.
    const bool isHex = items.sbAt(1)->beginsWithIgnoreCase("hex");
    for (int i = kFirstPin; i < items.getSize() && fingerprint.getSize(); ++i) {
        const char* pin = items.strAt(i);
        logDetail("acceptablePin", pin);
        if (isHex ? !fingerprint.equalsIgnoreCase(pin) : !fingerprint.equals(pin)) continue;
        logDetail("spki_pinning_match", pin);
        return true;
    }
    // With m_verboseTls the fingerprint is already in the log; otherwise it is written here, so
    // that a failure shows which pin the server would have needed.
    if (!log.m_verboseTls) log.LogDataSb("server_spki_fingerprint", fingerprint);
    return failWith(log, "No SPKI pinning match found.");
}

// ---- The signature ----

bool ZelvaneX509::isSignedBy(const ZelvaneX509& issuer, LogBase& log) const {
    _zvPublicKey key;
    // Only the one inside is signed.
    if (!m_fields.innerAlgorithm.equals(m_fields.algorithm))
        return failWith(log, "The certificate names two signature algorithms.");
    if (!issuer.loadPublicKey(key, log)) return failWith(log, "Failed to get issuer public key.");
    return verifyX509Signature(BerSlice(m_der), key, log);
}

bool ZelvaneX509::passesAsRoot(const char* subjectDN, LogBase& log) const {
    DataBuffer rootDer;
    bool notListed;
    // There are three ways on. False leaves only the system's store, and that only if the settings
    // allow it. True with notListed accepts without comparison. True without it means that the
    // name is listed, and the certificate still has to be compared.
    if (!TrustedRoots::isTrustedRoot(subjectDN, rootDer, notListed))
        return (ZvSettings::m_trustSystemCaRoots && SystemStores::hasRoot(*this, log)) ||
               failWith(log, "This is not a trusted root certificate.");
    if (log.m_verboseLogging)
        log.LogInfo(notListed ? "This is an implicitly trusted root certificate."
                              : "This is an explicitly trusted root certificate.");
    if (notListed) return true;
    // The lookup went by the subject's name, which anybody can write into a certificate, so a
    // listed name alone is not enough.
    if (!TrustedRoots::contains(*this, log))
        return failWith(
            log,
            "The public key of the root cert in the chain is not the same as the public key of the explicitly "
            "trusted root cert.");
    log.LogInfo(
        "The public key was successfully validated against the public key of the explicitly trusted root cert.");
    return true;
}

bool ZelvaneX509::verifyCertSignature(const ZelvaneX509* issuer, LogBase& log) const {
    LogContextExitor context(log, "verifyX509CertSignature");
    XString subject;
    // Not only for the log: passesAsRoot looks the root up by this form of the name.
    getDN(kSubject, kValuesOnly, subject, log);
    if (log.m_verboseLogging) log.LogDataX("certSubject", subject);
    // This goes by names and identifiers, so it doesn't yet show which key made the signature.
    const bool selfIssued = isIssuerSelf(log);
    if (selfIssued) {
        if (log.m_verboseLogging) log.LogInfo("Verifying the signature of a self-signed/root certificate.");
        // A given issuer is kept even for a self-issued certificate, since the old key of an
        // authority may have signed its new one. Without one, the certificate's own key is tried.
        if (!issuer) issuer = this;
    } else if (!issuer) {
        return failWith(log, "Cannot verify certificate without issuer's public key.");
    } else if (log.m_verboseLogging) {
        XString text;
        issuer->getDN(kSubject, kValuesOnly, text, log);
        log.LogDataX("issuerDN", text);
        issuer->get_SubjectSerial(text);
        log.LogDataX("issuerSerialNumber", text);
    }
    if (!isSignedBy(*issuer, log)) return false;
    // Equal keys show that it really signed itself. A root checked against itself skips
    // mayIssueCertificates and goes to passesAsRoot. A link certificate has equal names but
    // another key, so its issuer must be allowed to issue, as for an ordinary certificate.
    const bool signedItself = selfIssued && hasSameKey(*issuer);
    if (!signedItself && !issuer->mayIssueCertificates(log)) return false;
    // For a certificate that didn't sign itself, true says nothing about trust in the issuer; the
    // caller has to verify the issuer in turn, up to a root.
    return !signedItself || passesAsRoot(subject.getUtf8(), log);
}
