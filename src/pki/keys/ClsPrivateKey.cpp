#include "pki/keys/ClsPrivateKey.h"

#include <initializer_list>
#include <new>

#include "core/base/MethodCall.h"
#include "core/files/FileSys.h"
#include "crypto/cipher/_zvCrypt.h"
#include "crypto/CryptDefs.h"
#include "objects/ClsStringBuilder.h"
#include "pki/keys/ClsPublicKey.h"
#include "pki/pkcs/Pkcs8.h"

static constexpr int kClassId = 16;

ClsPrivateKey::ClsPrivateKey() { m_clsType = kClassId; }

ClsPrivateKey* ClsPrivateKey::createNewCls() { return new (std::nothrow) ClsPrivateKey; }

void ClsPrivateKey::get_KeyType(XString& out) const {
    CritSecExitor lock(this);
    out.setFromUtf8(m_key.keyTypeStr());
}

int ClsPrivateKey::get_BitLength() const {
    CritSecExitor lock(this);
    return static_cast<int>(m_key.getBitLength());
}

bool ClsPrivateKey::get_IsLoaded() const {
    CritSecExitor lock(this);
    return !m_key.isEmpty();
}

void ClsPrivateKey::get_Pkcs8EncryptAlg(XString& out) const {
    CritSecExitor lock(this);
    out.copyFromX(m_pkcs8EncryptAlg);
}

void ClsPrivateKey::put_Pkcs8EncryptAlg(const XString& name) {
    CritSecExitor lock(this);
    m_pkcs8EncryptAlg.copyFromX(name);
}

void ClsPrivateKey::Clear() {
    CritSecExitor lock(this);
    m_key.clearPublicKey();
}

// ---- Plain forms ----

bool ClsPrivateKey::getDer(const char* method, Form form, DataBuffer& out) {
    MethodCall call(*this, method);
    return call.ends(m_key.toPrivKeyDer(form == kTraditional, out, m_log));
}

bool ClsPrivateKey::getEncoded(const char* method, Form form, const XString& encoding, XString& out) {
    MethodCall call(*this, method);
    StringBuffer& text = emptiedSecret(out);
    DataBuffer der;
    return call.ends(m_key.toPrivKeyDer(form == kTraditional, der, m_log) &&
                     der.encodeDB(encoding.getUtf8(), text, m_log));
}

bool ClsPrivateKey::getPem(const char* method, Form form, XString& out) {
    MethodCall call(*this, method);
    return call.ends(m_key.toPrivateKeyPem(form == kTraditional, emptiedSecret(out), m_log));
}

bool ClsPrivateKey::GetXml(XString& out) {
    MethodCall call(*this, "GetXml");
    return call.ends(getXml(out, m_log));
}

bool ClsPrivateKey::GetJwk(XString& out) {
    MethodCall call(*this, "GetJwk");
    return call.ends(getJwk(out, m_log));
}

bool ClsPrivateKey::GetJwkThumbprint(const XString& hashName, XString& out) {
    MethodCall call(*this, "GetJwkThumbprint");
    return call.ends(m_key.getJwkThumbprint(hashName.getUtf8(), emptiedText(out), m_log));
}

bool ClsPrivateKey::GetRawHex(ClsStringBuilder& outPublic, XString& out) {
    MethodCall call(*this, "GetRawHex");
    return m_key.toRawHex(emptiedSecret(out), emptiedText(outPublic.m_str), m_log);
}

ClsPublicKey* ClsPrivateKey::GetPublicKey() {
    MethodCall call(*this, "GetPublicKey");
    if (m_key.isEmpty()) m_log.LogError("No private key is loaded.");
    return call.ends(m_key.isEmpty() ? nullptr : ClsPublicKey::createFromKey(m_key, m_log));
}

bool ClsPrivateKey::saveDer(const char* method, Form form, const XString& path) {
    MethodCall call(*this, method);
    DataBuffer der;
    return call.ends(m_key.toPrivKeyDer(form == kTraditional, der, m_log) &&
                     FileSys::writePrivateFile(path, der.getData2(), der.getSize(), &m_log));
}

bool ClsPrivateKey::savePem(const char* method, Form form, const XString& path) {
    MethodCall call(*this, method);
    StringBuffer pem;
    return call.ends(m_key.toPrivateKeyPem(form == kTraditional, pem, m_log) &&
                     FileSys::writePrivateFile(path, pem.getString(), pem.getSize(), &m_log));
}

bool ClsPrivateKey::SaveXmlFile(const XString& path) {
    MethodCall call(*this, "SaveXmlFile");
    XString xml;
    return call.ends(getXml(xml, m_log) && FileSys::writePrivateFile(path, xml.getUtf8(), xml.getSizeUtf8(), &m_log));
}

// ---- Under a password ----

bool ClsPrivateKey::parseEncryptAlg(const XString& name, int& cipherId, int& keyBits, LogBase& log) {
    keyBits = 0;
    cipherId = CryptDefs::cmsCipherOf(CryptDefs::cmsCipher_strToInt(name.isEmpty() ? "3des" : name.getUtf8()), keyBits);
    if (keyBits) return true;
    log.LogDataX("encryptAlg", name);
    return failWith(log, "Keys are encrypted with \"aes128\", \"aes192\", \"aes256\" or \"3des\".");
}

bool ClsPrivateKey::getPkcs8Encrypted(const XString& password, DataBuffer& out, LogBase& log) const {
    CritSecExitor lock(this);
    LogContextExitor context(log, "getPkcs8Encrypted");
    secret(password);
    out.secureClear();
    int cipherId, keyBits;
    DataBuffer der;
    return parseEncryptAlg(m_pkcs8EncryptAlg, cipherId, keyBits, log) && m_key.toPrivKeyDer(false, der, log) &&
           Pkcs8::getPkcs8Encrypted2(der, password, cipherId, keyBits, out, log);
}

bool ClsPrivateKey::getPkcs8EncryptedPem(const XString& password, StringBuffer& out) {
    DataBuffer der;
    return getPkcs8Encrypted(password, der, m_log) && _zvPublicKey::derToPem("ENCRYPTED PRIVATE KEY", der, out);
}

bool ClsPrivateKey::GetPkcs8Encrypted(const XString& password, DataBuffer& out) {
    MethodCall call(*this, "GetPkcs8Encrypted");
    return call.ends(getPkcs8Encrypted(password, out, m_log));
}

bool ClsPrivateKey::GetPkcs8EncryptedENC(const XString& encoding, const XString& password, XString& out) {
    MethodCall call(*this, "GetPkcs8EncryptedENC");
    StringBuffer& text = emptiedSecret(out);
    DataBuffer der;
    return call.ends(getPkcs8Encrypted(password, der, m_log) && der.encodeDB(encoding.getUtf8(), text, m_log));
}

bool ClsPrivateKey::GetPkcs8EncryptedPem(const XString& password, XString& out) {
    MethodCall call(*this, "GetPkcs8EncryptedPem");
    return call.ends(getPkcs8EncryptedPem(password, emptiedSecret(out)));
}

bool ClsPrivateKey::SavePkcs8EncryptedFile(const XString& password, const XString& path) {
    MethodCall call(*this, "SavePkcs8EncryptedFile");
    DataBuffer der;
    if (!getPkcs8Encrypted(password, der, m_log)) return call.ends(false);
    m_log.LogDataUint32("outFileSize", der.getSize());
    return call.ends(FileSys::writePrivateFile(path, der.getData2(), der.getSize(), &m_log));
}

bool ClsPrivateKey::SavePkcs8EncryptedPemFile(const XString& password, const XString& path) {
    MethodCall call(*this, "SavePkcs8EncryptedPemFile");
    StringBuffer pem;
    return call.ends(getPkcs8EncryptedPem(password, pem) &&
                     FileSys::writePrivateFile(path, pem.getString(), pem.getSize(), &m_log));
}

bool ClsPrivateKey::toJksProtectedKey(const XString& password, DataBuffer& out, LogBase& log) const {
    CritSecExitor lock(this);
    LogContextExitor context(log, "toJksProtectedKey");
    out.secureClear();
    DataBuffer der;
    if (m_key.toPrivKeyDer(false, der, log)) return Pkcs8::encapsulateJks(der, secret(password), out, log);
    return failWith(log, "Failed to get PKCS8 bytes.");
}

// ---- For the rest of the library ----

ClsPrivateKey* ClsPrivateKey::createFromKey(const _zvPublicKey& key, LogBase& log) {
    ClsPrivateKey* object = createNewCls();
    return keptIf(object && object->setFromPrivateKey(key, log), object);
}

bool ClsPrivateKey::setFromPrivateKey(const _zvPublicKey& key, LogBase& log) {
    CritSecExitor lock(this);
    return m_key.copyPrivateKey(key, log);
}

ClsPrivateKey* ClsPrivateKey::clonePrivateKey() const {
    CritSecExitor lock(this);
    ClsPrivateKey* clone = createNewCls();
    return keptIf(clone && clone->m_key.copyFromPubKey(m_key) && clone->m_pkcs8EncryptAlg.copyFromX(m_pkcs8EncryptAlg),
                  clone);
}

bool ClsPrivateKey::toPrivateKey(_zvPublicKey& target) const {
    CritSecExitor lock(this);
    return target.copyFromPubKey(m_key);
}

bool ClsPrivateKey::copyToPubKey(_zvPublicKey& target, LogBase& log) const {
    LogContextExitor context(log, "copyToPubKey");
    return toPrivateKey(target);
}

bool ClsPrivateKey::matchesPubKey(const _zvPublicKey& publicKey, LogBase& log) const {
    CritSecExitor lock(this);
    LogContextExitor context(log, "matchesPubKey");
    auto fail = [&log](const char* message) { return failWith(log, message); };
    if (m_key.getKeyType() != publicKey.getKeyType()) {
        log.LogError("Key types are different (RSA, ECC, DSA)");
        log.LogDataLong("privateKeyType", m_key.getKeyType());
        log.LogDataLong("publicKeyType", publicKey.getKeyType());
        return false;
    }
    if (m_key.getBitLength() != publicKey.getBitLength()) return fail("Modulus bit lengths are different.");
    StringBuffer ours, theirs;
    if (!publicKey.calc_fingerprint(theirs, log)) return fail("Failed to get public key fingerprint.");
    if (!m_key.calc_fingerprint(ours, log)) return fail("Failed to get private key fingerprint.");
    if (ours.equals(theirs)) return true;
    log.LogDataSb("privKeyFingerprint", ours);
    log.LogDataSb("pubKeyFingerprint", theirs);
    return fail("Public key fingerprint differs from private key fingerprint.");
}

bool ClsPrivateKey::getKeyZelvaneId64(StringBuffer& out, LogBase& log) const {
    CritSecExitor lock(this);
    LogContextExitor context(log, "getKeyId64");
    return m_key.getZelvaneKeyId64(out, log);
}

bool ClsPrivateKey::getPrivateKeyDer(DataBuffer& out, LogBase& log) const {
    CritSecExitor lock(this);
    return m_key.toPrivKeyDer(true, out, log);
}

bool ClsPrivateKey::getPublicKeyDer(bool pkcs1, DataBuffer& out, LogBase& log) const {
    CritSecExitor lock(this);
    return m_key.toPubKeyDer(pkcs1, out, log);
}

bool ClsPrivateKey::getPkcs8(DataBuffer& out, LogBase& log) const {
    CritSecExitor lock(this);
    return m_key.toPrivKeyDer(false, out, log);
}

bool ClsPrivateKey::getXml(XString& out, LogBase& log) const {
    CritSecExitor lock(this);
    return m_key.toPrivKeyXml(emptiedSecret(out), log);
}

bool ClsPrivateKey::getJwk(XString& out, LogBase& log) const {
    CritSecExitor lock(this);
    return m_key.toPrivKeyJwk(emptiedSecret(out), log);
}

bool ClsPrivateKey::setKeyAttributes(const char* text, LogBase& log) {
    CritSecExitor lock(this);
    return m_key.setKeyAttributes(text, log);
}

bool ClsPrivateKey::exportPemAttributes(StringBuffer& out, LogBase& log) const {
    CritSecExitor lock(this);
    LogContextExitor context(log, "exportPemAttributes");
    return m_key.exportPemKeyAttributes(out);
}
