#include <utility>

#include "core/base/ClsBase.h"
#include "pki/system/SystemKeys.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/ZelvaneX509.h"
#include "publickey/rsa/rsa_key.h"

// ---- The public key ----

bool Certificate::getPublicKeyAsDER(DataBuffer& out, LogBase& log) const { return m_x509->get_PublicKey(out, log); }
bool Certificate::getPublicKeyBits(DataBuffer& out) const { return m_x509->getPublicKeyBits(out); }

bool Certificate::getZelvaneKeyId64(StringBuffer& out, LogBase& log) const {
    CritSecExitor lock(this);
    out.clear();
    return (m_keyId.getSize() || m_x509->getZelvaneKeyId64(m_keyId, log)) && out.append(m_keyId);
}

bool Certificate::getSpkiFingerprint(const char* hashName, const char* encoding, XString& out, LogBase& log) const {
    return m_x509->getSpkiFingerprint(hashName, encoding, out, log);
}

bool Certificate::getCertPublicKey(_zvPublicKey& out, LogBase& log) const {
    LogContextExitor context(log, "getCertPublicKey");
    out.clearPublicKey();
    DataBuffer der;
    if (!getPublicKeyAsDER(der, log)) return failWith(log, "Unable to get certificate's public key DER.");
    if (out.loadAnyDer(der, log)) return true;
    return failWith(log, "Unable to load public key DER.");
}

int Certificate::getCertKeyType2(int& bits, _zvPublicKey& key, LogBase& log) const {
    getCertPublicKey(key, log);
    bits = static_cast<int>(key.getBitLength());
    return key.getKeyType();
}

int Certificate::getCertKeyType(int& bits, LogBase& log) const {
    _zvPublicKey key;
    return getCertKeyType2(bits, key, log);
}

bool Certificate::getPublicKeyAsPkcs8DER(DataBuffer& out, LogBase& log) const {
    out.clear();
    _zvPublicKey key;
    return m_x509->loadPublicKey(key, log) && key.toPubKeyDer(false, out, log);
}

// ---- The private key ----

bool Certificate::setPrivateKeyDer2(DataBuffer& der, LogBase& log) {
    der.m_secure = true;
    _zvPublicKey key;
    if (!der.empty()) key.loadAnyDer(der, log);
    return setPrivateKeyFromObj(key, log);
}

bool Certificate::setPrivateKeyFromObj(const _zvPublicKey& key, LogBase& log) {
    CritSecExitor lock(this);
    m_privateKey.clearPublicKey();
    if (!key.isPrivateKey() || !m_privateKey.copyFromPubKey(key)) return false;
    // A certificate for PSS alone says so for its key, too.
    _zvPublicKey own;
    rsa_key* const rsa = m_privateKey.getRsaKey_careful();
    if (rsa && rsa->pssAlgorithm.empty() && m_x509->loadPublicKey(own, log) && own.isRsa())
        rsa->pssAlgorithm.copy(own.getRsaKey_careful()->pssAlgorithm);
    return true;
}

bool Certificate::hasPrivateKeyDer(LogBase&) const {
    CritSecExitor lock(this);
    return !m_privateKey.isEmpty();
}

bool Certificate::hasPrivateKey(LogBase& log) const {
    CritSecExitor lock(this);
    return m_privateKey.isEmpty() && !m_pkcs11 && !m_card ? SystemKeys::has(*this, log) : hasKnownPrivateKey(log);
}

bool Certificate::hasKnownPrivateKey(LogBase& log) const {
    CritSecExitor lock(this);
    if (!m_privateKey.isEmpty() || m_card) return true;
    if (!m_pkcs11) return SystemKeys::isLinked(*this);
    if (log.m_verboseLogging) {
        log.LogInfo("This certificate is on a smart card or USB token and accessed via PKCS11.");
        if (m_tokenKey.handle) log.LogInfo("Private key is available on smart card or USB token via PKCS11.");
    }
    return m_tokenKey.handle != 0;
}

bool Certificate::getPrivateKey(_zvPublicKey& out) const {
    CritSecExitor lock(this);
    out.clearPublicKey();
    return !m_privateKey.isEmpty() && out.copyFromPubKey(m_privateKey);
}

bool Certificate::getPrivateKeyAsDER_noCryptoAPI(DataBuffer& out, LogBase& log) const {
    CritSecExitor lock(this);
    out.m_secure = true;
    out.secureClear();
    return !m_privateKey.isEmpty() && m_privateKey.toPrivKeyDer(true, out, log);
}

bool Certificate::getPrivateKeyAsDER(DataBuffer& out, bool& usePkcs11, LogBase& log) const {
    LogContextExitor context(log, "certGetPrivateKeyAsDER");
    const bool staysWithSystem = privateKeyNotExportable(log);
    const bool inMemory = getPrivateKeyAsDER_noCryptoAPI(out, log);
    usePkcs11 = !inMemory && (staysWithSystem || hasPkcs11Session());
    if (usePkcs11 && !staysWithSystem)
        log.LogInfo("Will use the existing PKCS11 session for private key operations.");
    else if (log.m_verboseLogging)
        log.LogDataBool("status", inMemory);
    return inMemory;
}

bool Certificate::getPrivateKeyAsUnencryptedPEM_noCryptoAPI(StringBuffer& out, LogBase& log) const {
    CritSecExitor lock(this);
    out.setSecureBuf(true);
    out.clear();
    return m_privateKey.toPrivateKeyPem(true, out, log);
}

// ---- A key on a token ----

// A session that goes may unlink its certificates, so it is released outside the lock.
void Certificate::linkToPkcs11Session(ClsBase* session, int keyType, int signatureSize, uint64_t keyHandle,
                                      LogBase& log) {
    LogContextExitor context(log, "linkToPkcs11Session");
    if (session) session->incRefCount();
    {
        CritSecExitor lock(this);
        if (keyType) m_tokenKey.keyType = keyType;
        m_tokenKey.signatureSize = signatureSize;
        // A key may show only after a login, when the same session links again.
        if (session != m_pkcs11 || keyHandle) m_tokenKey.handle = keyHandle;
        std::swap(session, m_pkcs11);
    }
    if (session) session->decRefCount();
}

void Certificate::unlinkFromPkcs11Session() {
    ClsBase* session = nullptr;
    {
        CritSecExitor lock(this);
        m_tokenKey.handle = 0;
        std::swap(session, m_pkcs11);
    }
    if (session) session->decRefCount();
}

bool Certificate::hasPkcs11Session() const {
    CritSecExitor lock(this);
    return m_pkcs11 != nullptr;
}

ClsBase* Certificate::getPkcs11Session(TokenKey& key) const {
    CritSecExitor lock(this);
    key = m_tokenKey;
    if (m_pkcs11) m_pkcs11->incRefCount();
    return m_pkcs11;
}

void Certificate::setScMinidriver(ClsBase* card, int containerIndex, bool keyExchange) {
    if (card) card->incRefCount();
    {
        CritSecExitor lock(this);
        m_cardPlace = {containerIndex, keyExchange};
        std::swap(card, m_card);
    }
    if (card) card->decRefCount();
}

bool Certificate::hasScMinidriver() const {
    CritSecExitor lock(this);
    return m_card != nullptr;
}

ClsBase* Certificate::getScMinidriver(CardPlace& place) const {
    CritSecExitor lock(this);
    place = m_cardPlace;
    if (m_card) m_card->incRefCount();
    return m_card;
}

void Certificate::setSmartCardPin(const XString& pin, bool noDialog) {
    CritSecExitor lock(this);
    m_smartCardPin.copyFromX(pin);
    m_smartCardNoDialog = noDialog;
}

bool Certificate::getSmartCardPin(XString& out, LogBase&) const {
    CritSecExitor lock(this);
    out.setSecureX(true);
    return out.copyFromX(m_smartCardPin) && !out.isEmpty();
}

bool Certificate::getSmartCardNoDialog() const {
    CritSecExitor lock(this);
    return m_smartCardNoDialog;
}

// ---- A key that the system keeps ----

bool Certificate::fetchPrivateKey(LogBase& log) const {
    CritSecExitor lock(this);
    if (m_privateKey.isEmpty() && !m_pkcs11 && !m_card &&
        !(SystemKeys::exportKey(*this, m_privateKey, log) && m_x509->isKeyOf(m_privateKey, log)))
        m_privateKey.clearPublicKey();
    return !m_privateKey.isEmpty();
}

bool Certificate::privateKeyNotExportable(LogBase& log) const {
    return !fetchPrivateKey(log) && !hasPkcs11Session() && !hasScMinidriver() && SystemKeys::has(*this, log);
}
