// S/MIME: settings, certificates, and what loading has found. The mail manager does the signing and encrypting.
#include "crypto/CryptDefs.h"
#include "mail/email/object/ClsEmailCall.h"
#include "pki/cert/ClsCert.h"
#include "pki/cert/ClsCertChain.h"
#include "pki/keystore/ClsXmlCertVault.h"
#include "pki/store/SystemCerts.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/CertificateHolder.h"

// ---- Settings ----

ClsEmail::Security ClsEmail::getSecurity() const {
    // The caller gets a copy made under the lock, so the getters below can turn a value into text
    // after the lock has been released.
    CritSecExitor lock(this);
    return m_security;
}

// The setting must be one that this object's lock guards. Both arguments determine Value, so their
// types have to match exactly. The new value is worked out before the lock is taken.
template <typename Value>
void ClsEmail::setLocked(Value& setting, Value value) {
    CritSecExitor lock(this);
    setting = value;
}

// The flag is a pointer to a member, so one function serves all the bools in the common object.
// Those live there and not in m_security.
bool ClsEmail::readFlag(bool _zvEmailCommon::*flag) const {
    CritSecExitor lock(this);
    return common().*flag;
}

void ClsEmail::setFlag(bool _zvEmailCommon::*flag, bool on) {
    CritSecExitor lock(this);
    common().*flag = on;
}

bool ClsEmail::get_SendSigned() { return readFlag(&_zvEmailCommon::m_sendSigned); }
void ClsEmail::put_SendSigned(bool on) { setFlag(&_zvEmailCommon::m_sendSigned, on); }
bool ClsEmail::get_SendEncrypted() { return readFlag(&_zvEmailCommon::m_sendEncrypted); }
void ClsEmail::put_SendEncrypted(bool on) { setFlag(&_zvEmailCommon::m_sendEncrypted, on); }

void ClsEmail::get_SigningAlg(XString& out) {
    CryptDefs::signingAlg_intToStr(getSecurity().signingAlg, emptiedText(out));
}
void ClsEmail::put_SigningAlg(const XString& text) {
    // Algorithms are kept as numbers. What the getter returns is the name for that number, which
    // need not be the text that was set.
    setLocked(m_security.signingAlg, CryptDefs::signingAlg_strToInt(text.getUtf8()));
}
void ClsEmail::get_SigningHashAlg(XString& out) {
    CryptDefs::hashAlg_intToStr(getSecurity().signingHashAlg, emptiedText(out));
}

// setLocked isn't enough here, because the root's micalg must change together with the setting.
// One lock covers both, and getSecurity takes it again on the same thread, so it has to be
// re-entrant.
void ClsEmail::put_SigningHashAlg(const XString& text) {
    CritSecExitor lock(this);
    m_security.signingHashAlg = CryptDefs::hashAlg_strToInt(text.getUtf8());
    XString name;
    // The name is read back from the stored number, so micalg gets the usual spelling and not
    // whatever the caller typed.
    get_SigningHashAlg(name);
    m_root->setMicalg(name.getUtf8());
}

void ClsEmail::get_Pkcs7CryptAlg(XString& out) {
    CryptDefs::cmsCipher_intToStr(getSecurity().encrypting.cryptAlgorithm, emptiedText(out));
}
void ClsEmail::put_Pkcs7CryptAlg(const XString& text) {
    setLocked(m_security.encrypting.cryptAlgorithm, CryptDefs::cmsCipher_strToInt(text.getUtf8()));
}
int ClsEmail::get_Pkcs7KeyLength() { return getSecurity().encrypting.keyLength; }
// The cipher and the key length are set independently: neither setter adjusts the other.
void ClsEmail::put_Pkcs7KeyLength(int bits) { setLocked(m_security.encrypting.keyLength, bits); }
bool ClsEmail::get_OaepPadding() { return getSecurity().encrypting.oaep; }
void ClsEmail::put_OaepPadding(bool on) { setLocked(m_security.encrypting.oaep, on); }
void ClsEmail::get_OaepHash(XString& out) {
    CryptDefs::hashAlg_intToStr(getSecurity().encrypting.oaepHash, emptiedText(out));
}
void ClsEmail::put_OaepHash(const XString& text) {
    setLocked(m_security.encrypting.oaepHash, CryptDefs::hashAlg_strToInt(text.getUtf8()));
}
void ClsEmail::get_OaepMgfHash(XString& out) {
    CryptDefs::hashAlg_intToStr(getSecurity().encrypting.oaepMgfHash, emptiedText(out));
}
// OAEP uses one hash for its label and one for its mask generation. They are separate settings, so
// changing OaepHash leaves this one as it was.
void ClsEmail::put_OaepMgfHash(const XString& text) {
    setLocked(m_security.encrypting.oaepMgfHash, CryptDefs::hashAlg_strToInt(text.getUtf8()));
}

// ---- Certificates that are given ----

// With the key, if there is one, and all that the object knows. The repository keeps the result alive; null on failure.
Certificate* ClsEmail::takeCert(ClsCert& cert, ClsPrivateKey* key) {
    // The callers already hold this e-mail's lock, so the order is the e-mail first and then the
    // certificate. FindIssuer keeps to the same order.
    CritSecExitor lock(&cert);
    // The pointer is borrowed from the certificate object. It may be kept only once the repository
    // holds it too.
    Certificate* held = cert.getCertificateDoNotDelete();
    if (!held) m_log.LogError("Certificate is empty.");
    // All that can be refused is tested before the repository is changed. A given key is put on
    // the caller's own certificate object, so that object is altered as well.
    if (!held || !getSystemCertsPtr() || (key && !cert.setPrivateKey(*key, m_log))) return nullptr;
    mergeSysCerts(cert, m_log);
    // If the repository doesn't take the certificate, null is returned, so no caller stores a
    // pointer that nothing keeps alive.
    return getSystemCertsPtr()->addCertificate(held, m_log) ? held : nullptr;
}

bool ClsEmail::setSigningCert(ClsCert& cert, ClsPrivateKey* key) {
    Certificate* held = takeCert(cert, key);
    // On failure the signing certificate set earlier stays in use.
    if (held) common().setSigningCert(held);
    return held != nullptr;
}

bool ClsEmail::SetSigningCert(ClsCert& cert) {
    MethodCall call(*this, "SetSigningCert");
    return call.ends(setSigningCert(cert, nullptr));
}

bool ClsEmail::SetSigningCert2(ClsCert& cert, ClsPrivateKey& privateKey) {
    MethodCall call(*this, "SetSigningCert2");
    return call.ends(setSigningCert(cert, &privateKey));
}

// This one adds to the list, so the e-mail can be encrypted for several recipients; SetEncryptCert
// starts the list anew.
bool ClsEmail::AddEncryptCert(ClsCert& cert) {
    MethodCall call(*this, "AddEncryptCert");
    Certificate* held = takeCert(cert, nullptr);
    return call.ends(held && CertificateHolder::appendNewCertHolder(held, common().m_encryptCerts, m_log));
}

bool ClsEmail::SetEncryptCert(ClsCert& cert) {
    MethodCall call(*this, "SetEncryptCert");
    Certificate* held = takeCert(cert, nullptr);
    // The old list is dropped only after the new certificate has been taken, so an empty
    // certificate object leaves the earlier recipients in place.
    if (held) common().m_encryptCerts.removeAllObjects();
    return call.ends(held && CertificateHolder::appendNewCertHolder(held, common().m_encryptCerts, m_log));
}

void ClsEmail::ClearEncryptCerts() {
    MethodCall call(*this, "ClearEncryptCerts");
    common().m_encryptCerts.removeAllObjects();
}

// No certificate is marked as the one for decrypting. Putting it into the repository is all that
// happens, and one given earlier isn't removed.
bool ClsEmail::SetDecryptCert(ClsCert& cert) {
    MethodCall call(*this, "SetDecryptCert");
    return call.ends(takeCert(cert, nullptr) != nullptr);
}

bool ClsEmail::SetDecryptCert2(ClsCert& cert, ClsPrivateKey& privateKey) {
    MethodCall call(*this, "SetDecryptCert2");
    return call.ends(takeCert(cert, &privateKey) != nullptr);
}

bool ClsEmail::AddPfxSourceData(const DataBuffer& data, const XString& password) {
    MethodCall call(*this, "AddPfxSourceData");
    return call.ends(addPfx(data, password, m_log));
}

bool ClsEmail::AddPfxSourceFile(const XString& path, const XString& password) {
    MethodCall call(*this, "AddPfxSourceFile");
    m_log.LogDataX("path", path);
    // A PFX can hold private keys, so the bytes of the file are read into SecretBytes and not into
    // a plain buffer.
    SecretBytes data;
    return call.ends(data.loadFileX(path, m_log) && addPfx(data, password, m_log));
}

bool ClsEmail::UseCertVault(ClsXmlCertVault& vault) {
    MethodCall call(*this, "UseCertVault");
    CertMgr* contents = vault.getCertMgr();
    return call.ends(addVault(contents, m_log));
}

ClsCert* ClsEmail::FindIssuer(ClsCert& cert) {
    MethodCall call(*this, "FindIssuer");
    CritSecExitor lock(&cert);
    // What the certificate object knows is merged first, so that the search covers it too. These
    // certificates stay in this e-mail's repository afterwards.
    mergeSysCerts(cert, m_log);
    return call.ends(cert.findClsCertIssuer2(getSystemCertsPtr(), m_log));
}

// ---- Certificates that are asked for ----

static Certificate* firstOf(const ExtPtrArray& holders) {
    // An empty list is normal for mail that isn't signed or encrypted, so this lookup is silent.
    // The overload below is for callers to whom it is an error.
    LogNull log;
    return CertificateHolder::getNthCert(holders, 0, log);
}

static Certificate* firstOf(const ExtPtrArray& holders, const char* whyNone, LogBase& log) {
    Certificate* cert = firstOf(holders);
    if (!cert) log.LogError(whyNone);
    return cert;
}

static constexpr char kNoSigner[] = "This email was not received signed, or its signature holds no certificate.";

// The certificate isn't added to the repository: that would make one that came with a message the application's own.
ClsCert* ClsEmail::newCertObject(Certificate* cert) {
    // A null certificate simply gives null, so callers can pass on a lookup that found nothing.
    // They have logged the reason by then.
    ClsCert* object = cert ? ClsCert::createNewCls() : nullptr;
    if (!object) return nullptr;
    object->injectCert(cert, m_log);
    // The new object gets this e-mail's repository to work with, although its certificate isn't
    // put there.
    object->setSystemCerts(getSystemCertsPtr());
    return object;
}

ClsCert* ClsEmail::GetSigningCert() {
    MethodCall call(*this, "GetSigningCert");
    // There is no return here: newCertObject turns the missing certificate into null, and
    // call.ends still sees the outcome.
    if (!common().getSigningCert()) m_log.LogError("No signing certificate has been set for this email.");
    return call.ends(newCertObject(common().getSigningCert()));
}

// Only the first certificate is returned, even when AddEncryptCert has added more.
ClsCert* ClsEmail::GetEncryptCert() {
    MethodCall call(*this, "GetEncryptCert");
    return call.ends(
        newCertObject(firstOf(common().m_encryptCerts, "No encrypt certificate has been set for this email.", m_log)));
}

ClsCert* ClsEmail::GetSignedByCert() {
    MethodCall call(*this, "GetSignedByCert");
    return call.ends(newCertObject(firstOf(common().m_signerCerts, kNoSigner, m_log)));
}

ClsCert* ClsEmail::GetEncryptedByCert() {
    MethodCall call(*this, "GetEncryptedByCert");
    return call.ends(newCertObject(
        firstOf(common().m_encryptedByCerts, "This email was not received encrypted, or wasn't decrypted.", m_log)));
}

ClsCertChain* ClsEmail::GetSignedByCertChain() {
    MethodCall call(*this, "GetSignedByCertChain");
    Certificate* signer = firstOf(common().m_signerCerts, kNoSigner, m_log);
    SystemCerts* repository = getSystemCertsPtr();
    ClsCertChain* const chain =
        signer && repository ? ClsCertChain::constructCertChain(signer, *repository, true, true, m_log) : nullptr;
    // A chain that can't be built gives null but is logged as information only. A missing signer
    // is left out here, because firstOf has already logged it as an error.
    if (signer && !chain) m_log.LogInfo("Chain not completed to root certificate (this is not an error).");
    return call.ends(chain);
}

// ---- What loading has found ----

bool ClsEmail::get_SignaturesValid() { return readFlag(&_zvEmailCommon::m_allSignaturesValid); }
// Nothing is checked or decrypted by reading these two; they return flags that are already set in
// the common object.
bool ClsEmail::get_Decrypted() { return readFlag(&_zvEmailCommon::m_allDataDecrypted); }

// This says nothing about whether the signature is good; SignaturesValid has a flag of its own for
// that.
bool ClsEmail::get_ReceivedSigned() {
    CritSecExitor lock(this);
    return m_root->getReceivedSigned();
}

bool ClsEmail::get_ReceivedEncrypted() {
    CritSecExitor lock(this);
    return m_root->getReceivedEncrypted();
}

// With no certificate in the list, the text is empty and nothing is logged. The list is passed by
// reference and no lock is taken here, so the caller must hold it.
static void getSubjectOfFirst(const ExtPtrArray& holders, XString& out) {
    LogNull log;
    out.clear();
    if (const Certificate* cert = firstOf(holders)) cert->getSubjectDN_noTags(out, log);
}

// For unsigned mail this is just empty, whereas GetSignedByCert logs an error and gives null.
void ClsEmail::get_SignedBy(XString& out) {
    CritSecExitor lock(this);
    getSubjectOfFirst(common().m_signerCerts, out);
}

void ClsEmail::get_EncryptedBy(XString& out) {
    CritSecExitor lock(this);
    getSubjectOfFirst(common().m_encryptedByCerts, out);
}
