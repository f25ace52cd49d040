/*
 * Holds certificates and private keys in two owning lists, and serves lookups by index or local
 * key id, a preferred certificate, copies of keys, and bag attributes read or changed in place.
 * The lists grow through a load, mergeAdditionalCerts or addUnshroudedKey. Pairing is a step of
 * its own: populateWithKeys hands the keys to their certificates, so it has to run once both lists
 * are filled. Pointers that the lookups return belong to the lists, and callers must not keep them
 * past the entries.
 */
#include "pki/pkcs/Pkcs12.h"

#include <memory>
#include <string>
#include <unordered_map>

#include "core/base/CritSecExitor.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "pki/pkcs/UnshroudedKey2.h"
#include "pki/store/CertMgr.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/CertificateHolder.h"
#include "pki/x509/ZelvaneX509.h"

// Both lists delete their entries, so a pointer from getUnshroudedKey_doNotDelete dangles once
// clearPkcs12 has run.
Pkcs12::Pkcs12() { m_certs.m_ownsObjects = m_keys.m_ownsObjects = true; }

void Pkcs12::clearPkcs12() {
    m_certs.removeAllObjects();
    m_keys.removeAllObjects();
}

// ---- Certificates ----

Certificate* Pkcs12::getPkcs12Cert(int index, LogBase& log) const {
    return CertificateHolder::getNthCert(m_certs, index, log);
}

// An empty id finds nothing; otherwise a key without an id would match the first certificate
// without one. If several certificates bear the same id, the first in the list wins.
Certificate* Pkcs12::findCertByLocalKeyId(const DataBuffer& localKeyId, LogBase& log) const {
    for (int i = 0; !localKeyId.empty() && i < get_NumCerts(); ++i) {
        Certificate* cert = getPkcs12Cert(i, log);
        // The certificate may be shared with other holders, as mergeAdditionalCerts doesn't copy
        // it, so its attributes are read under its lock.
        CritSecExitor lock(cert);
        if (cert->m_bagAttrs.localKeyId.equals(localKeyId)) return cert;
    }
    return nullptr;
}

// Although const, this can change a certificate: a key found in the vault is stored in the
// certificate object itself.
Certificate* Pkcs12::getPrimaryCert(CertMgr& vault, LogBase& log) const {
    LogContextExitor context(log, "getPrimaryCert");
    log.LogDataLong("numCerts", get_NumCerts());
    for (int i = 0; i < get_NumCerts(); ++i) {
        Certificate* cert = getPkcs12Cert(i, log);
        XString serial, issuerCN;
        cert->getSerialNumber(serial, log);
        cert->x509().get_IssuerCN(issuerCN, log);
        log.LogDataX("SerialNumber", serial);
        log.LogDataX("IssuerCN", issuerCN);
        DataBuffer keyDer;
        // The vault is asked only for a certificate that has no key yet. A key that is found but
        // can't be set doesn't count, and the search goes on.
        const bool hasKey =
            cert->hasKnownPrivateKey(log) || (vault.findPrivateKey(serial.getUtf8(), issuerCN.getUtf8(), keyDer, log) &&
                                              cert->setPrivateKeyDer2(keyDer, log));
        log.LogDataBool("HasPrivateKey", hasKey);
        if (hasKey) return cert;
    }
    return getPkcs12Cert(0, log);
}

// Compares the DER, so a renewed certificate with the same subject and key still counts as a
// different one.
bool Pkcs12::certAlreadyPresent(Certificate& cert, LogBase& log) const {
    for (int i = 0; i < get_NumCerts(); ++i) {
        if (getPkcs12Cert(i, log)->x509().der().equals(cert.x509().der())) return true;
    }
    return false;
}

// Returns false at the first entry that can't be added, and those added before it stay. Example:
// with a key, a chain of leaf and issuer, and the issuer held already, the leaf is appended and
// the issuer skipped.
bool Pkcs12::mergeAdditionalCerts(const UnshroudedKey2* key, const ExtPtrArray& chain, LogBase& log) {
    LogContextExitor context(log, "mergeAdditionalCerts");
    for (int i = 0; i < chain.getSize(); ++i) {
        Certificate* cert = CertificateHolder::getNthCert(chain, i, log);
        if (!cert) return false;
        const bool isOfKey = key && i == 0;
        // A key without a local id leaves the certificate's own id alone. Otherwise the id is
        // overwritten in the shared object, which lets findCertByLocalKeyId lead from the key to
        // this certificate.
        if (isOfKey && !key->key.getBagAttrs().localKeyId.empty()) {
            CritSecExitor lock(cert);
            cert->m_bagAttrs.localKeyId.copy(key->key.getBagAttrs().localKeyId);
        }
        if (!isOfKey && certAlreadyPresent(*cert, log)) continue;
        if (!CertificateHolder::appendNewCertHolder(cert, m_certs, log)) return false;
    }
    return true;
}

// ---- Private keys ----

UnshroudedKey2* Pkcs12::getUnshroudedKey_doNotDelete(int index) const {
    return static_cast<UnshroudedKey2*>(m_keys.elementAt(index));
}

UnshroudedKey2* Pkcs12::cloneUnshroudedKey(int index) const {
    const UnshroudedKey2* key = getUnshroudedKey_doNotDelete(index);
    return key ? key->cloneUnshroudedKey() : nullptr;
}

// On failure the copies appended so far stay in the caller's list; just the one that couldn't be
// appended is deleted here.
bool Pkcs12::getAllPrivateKeys(ExtPtrArray& out) const {
    for (int i = 0; i < get_NumPrivateKeys(); ++i) {
        UnshroudedKey2* copy = cloneUnshroudedKey(i);
        if (copy && out.appendObject(copy)) continue;
        ZelvaneObject::deleteObject(copy);
        return false;
    }
    return true;
}

bool Pkcs12::addUnshroudedKey(UnshroudedKey2* added, LogBase& log) {
    // Ownership is taken before the first check, so the early returns, the one for a duplicate
    // included, delete the key.
    std::unique_ptr<UnshroudedKey2> key(added);
    DataBuffer der, held;
    if (!key || !key->key.toPrivKeyDer(true, der, log)) return false;
    for (int i = 0; i < get_NumPrivateKeys(); ++i) {
        // Two keys are the same when their private key DER is equal; bag attributes play no part,
        // so those of the duplicate are lost.
        if (getUnshroudedKey_doNotDelete(i)->key.toPrivKeyDer(true, held, log) && held.equals(der)) return true;
    }
    if (!m_keys.appendObject(key.get())) return false;
    // The list owns the key from here on; without the release it would be deleted twice.
    key.release();
    return true;
}

// ---- Pairing ----

// The same for a private key and its certificates; empty when there is none for that kind of key.
template <typename KeyOrCert>
static std::string keyIdOf(const KeyOrCert& keyOrCert) {
    LogNull silent;
    StringBuffer id;
    return keyOrCert.getZelvaneKeyId64(id, silent) ? id.getString() : "";
}

// The local id alone proves nothing: some writers give every key the same.
static bool mayOwn(const Certificate& cert, const _zvPublicKey& key) {
    // A certificate whose public key can't be loaded gets the benefit of the doubt. The answer is
    // false just when the public key loads and isn't that of the private key.
    LogNull silent;
    _zvPublicKey publicKey;
    return !cert.x509().loadPublicKey(publicKey, silent) || cert.x509().isKeyOf(key, silent);
}

// Tries two ways for each key: first the key id computed from the key itself, then the local id
// from the bag attributes. Both run, so one key can go to two certificates.
void Pkcs12::populateWithKeys(LogBase& log) {
    LogContextExitor context(log, "populateWithKeys");
    log.LogDataLong("numPrivateKeys", get_NumPrivateKeys());
    std::unordered_map<std::string, Certificate*> byKeyId;
    for (int i = 0; get_NumPrivateKeys() > 0 && i < get_NumCerts(); ++i) {
        Certificate* cert = getPkcs12Cert(i, log);
        // emplace keeps the first certificate for a key id. A later one with the same public key
        // can get the private key through its local id alone.
        byKeyId.emplace(keyIdOf(*cert), cert);
        if (log.m_verboseLogging) log.LogDataHexDb("localKeyId", cert->m_bagAttrs.localKeyId);
    }
    // Without this, a key that yields no id would be paired with the first certificate that yields
    // none.
    byKeyId.erase("");

    for (int i = 0; i < get_NumPrivateKeys(); ++i) {
        LogContextExitor keyContext(log, "privateKey");
        const _zvPublicKey& key = getUnshroudedKey_doNotDelete(i)->key;
        const DataBuffer& localKeyId = key.getBagAttrs().localKeyId;
        key.logKeyType(log);
        if (log.m_verboseLogging) log.LogDataHexDb("privateKeyLocalKeyId", localKeyId);
        const auto found = byKeyId.find(keyIdOf(key));
        if (found != byKeyId.end() && found->second->setPrivateKeyFromObj(key, log))
            log.LogInfo("Assigned private key to certificate based on public key bytes.");
        Certificate* named = findCertByLocalKeyId(localKeyId, log);
        if (named && mayOwn(*named, key) && named->setPrivateKeyFromObj(key, log))
            log.LogInfo("Assigned private key to certificate based on matching local key ID.");
    }
}

// ---- Bag attributes ----

static bool noSuchEntry(bool ofKey, int index, LogBase& log) {
    log.LogError(ofKey ? "No private key at the given index." : "No certificate at the given index.");
    log.LogDataLong("index", index);
    return false;
}

bool Pkcs12::getSafeBagAttribute(bool ofKey, int index, const XString& name, XString& value, LogBase& log) const {
    LogContextExitor context(log, "getSafeBagAttribute");
    value.clear();
    const UnshroudedKey2* key = ofKey ? getUnshroudedKey_doNotDelete(index) : nullptr;
    const Certificate* cert = ofKey ? nullptr : getPkcs12Cert(index, log);
    // Exactly one of the two pointers can be set, depending on ofKey, so the code below tests key
    // to tell which.
    if (!key && !cert) return noSuchEntry(ofKey, index, log);
    CritSecExitor lock(cert);
    return (key ? key->key.getBagAttrs() : cert->m_bagAttrs).getSafeBagAttribute(name, value, log);
}

bool Pkcs12::setSafeBagAttribute(bool ofKey, int index, const XString& name, const XString& value,
                                 const XString& encoding, LogBase& log) {
    LogContextExitor context(log, "setSafeBagAttribute");
    UnshroudedKey2* key = ofKey ? getUnshroudedKey_doNotDelete(index) : nullptr;
    Certificate* cert = ofKey ? nullptr : getPkcs12Cert(index, log);
    if (!key && !cert) return noSuchEntry(ofKey, index, log);
    CritSecExitor lock(cert);
    // The attributes are edited in place, so a change to a shared certificate shows to its other
    // holders too.
    SafeBagAttributes* attributes = key ? key->key.editBagAttrs() : &cert->m_bagAttrs;
    return attributes && attributes->setSafeBagAttribute(name, value, encoding, log);
}

// A key that isn't there, or has no attributes, is a success that appends nothing, while a missing
// certificate gives false.
bool Pkcs12::exportPemBagAttributes(bool ofKey, int index, StringBuffer& out, LogBase& log) const {
    if (ofKey) {
        const UnshroudedKey2* entry = getUnshroudedKey_doNotDelete(index);
        if (!entry || !entry->key.getBagAttrs().hasSafeBagAttrs()) return true;
        return entry->key.getBagAttrs().exportPemBagAttributes(out, log) && entry->key.exportPemKeyAttributes(out);
    }
    const Certificate* cert = getPkcs12Cert(index, log);
    CritSecExitor lock(cert);
    return cert && cert->m_bagAttrs.exportPemBagAttributes(out, log);
}
