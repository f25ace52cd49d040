/*
 * Files copies of private keys under an id computed from the key, and finds one again by computing
 * the same kind of id from a certificate.
 */
#include "pki/x509/PrivateKeysById.h"

#include "pki/keys/ClsPem.h"
#include "pki/pkcs/Pkcs12.h"
#include "pki/pkcs/UnshroudedKey2.h"
#include "pki/x509/ZelvaneX509.h"

bool PrivateKeysById::add(const _zvPublicKey& key, LogBase& log) {
    StringBuffer id;
    _zvPublicKey* copy = _zvPublicKey::createNewObject();
    if (log.m_verboseLogging) key.logKeyType(log);
    // Until the insert succeeds, the copy has to be deleted here; after that the map holds it.
    if (copy && key.getZelvaneKeyId64(id, log) && copy->copyFromPubKey(key) && m_keys.hashInsertSb(id, copy))
        return true;
    ZelvaneObject::deleteObject(copy);
    return false;
}

bool PrivateKeysById::addAll(const ClsPem& pem, LogBase& log) {
    for (int i = 0; i < pem.get_NumPrivateKeys(); ++i) {
        const _zvPublicKey* key = pem.getPrivateKey(i);
        // A missing key is skipped, but a failed one ends the loop; the keys added before it stay.
        if (key && !add(*key, log)) return false;
    }
    return true;
}

bool PrivateKeysById::addAll(const Pkcs12& pkcs12, LogBase& log) {
    for (int i = 0; i < pkcs12.get_NumPrivateKeys(); ++i) {
        if (!add(pkcs12.getUnshroudedKey_doNotDelete(i)->key, log)) return false;
    }
    return true;
}

const _zvPublicKey* PrivateKeysById::keyOf(const ZelvaneX509& x509, LogBase& log) const {
    if (!m_keys.getNumEntries()) return nullptr;
    StringBuffer id;
    if (x509.getZelvaneKeyId64(id, log)) return static_cast<const _zvPublicKey*>(m_keys.hashLookupSb(id));
    log.LogError("Unable to get the certificate public key information...");
    return nullptr;
}
