/*
 * Holds one public key in m_key and translates between it and text, DER, PEM, XML, JWK and files.
 * The parsing and writing are left to _zvPublicKey; the methods here add the lock, the log
 * context, file access and the emptying of outputs. Public members run inside a MethodCall and log
 * to m_log, while those with small initials take the lock themselves and use the caller's log.
 * Some loaders clear the key before they start and others leave that to the parser, which decides
 * what is left when a file can't be read.
 */
#include "pki/keys/ClsPublicKey.h"

#include <new>

#include "core/base/MethodCall.h"
#include "objects/ClsBinData.h"
#include "publickey/curve25519/_zvEd25519Key.h"

static constexpr int kClassId = 17;

ClsPublicKey::ClsPublicKey() { m_clsType = kClassId; }

ClsPublicKey* ClsPublicKey::createNewCls() { return new (std::nothrow) ClsPublicKey; }

void ClsPublicKey::get_KeyType(XString& out) const {
    CritSecExitor lock(this);
    out.setFromUtf8(m_key.keyTypeStr());
}

int ClsPublicKey::get_KeySize() {
    const PropertyRead read(*this);
    // Rounds up to whole bytes: 521 bits become (521 + 7) / 8 = 66 bytes, so 528.
    return static_cast<int>((m_key.getBitLength() + 7) / 8 * 8);
}

bool ClsPublicKey::get_Empty() const {
    CritSecExitor lock(this);
    return m_key.isEmpty();
}

// ---- Loading ----

bool ClsPublicKey::loadText(const char* method, const XString& text) {
    MethodCall call(*this, method);
    return call.ends(m_key.loadAnyString(false, text, m_log));
}

bool ClsPublicKey::loadTextFile(const char* method, const XString& path) {
    MethodCall call(*this, method);
    m_log.LogDataX("path", path);
    // The file may hold a private key, so its text is kept in a string made to be wiped after use.
    XBurnAfterUsing text;
    // The parser runs only if the file was read; until then m_key keeps its earlier key.
    return call.endsFile(path,
                         text.loadFileUtf8(path.getUtf8(), "utf-8", &m_log) && m_key.loadAnyString(false, text, m_log));
}

bool ClsPublicKey::loadFile(const char* method, const XString& path) {
    MethodCall call(*this, method);
    m_log.LogDataX("path", path);
    // Unlike loadTextFile, this drops the old key first, so an unreadable file leaves the object
    // empty.
    m_key.clearPublicKey();
    SecretBytes bytes;
    return call.endsFile(path, bytes.loadFileUtf8(path.getUtf8(), &m_log) && m_key.loadAnyFormat(false, bytes, m_log));
}

bool ClsPublicKey::LoadBd(const ClsBinData& data) {
    MethodCall call(*this, "LoadBd");
    return call.ends(m_key.loadAnyFormat(false, data.m_data, m_log));
}

bool ClsPublicKey::loadDer(const char* method, const DataBuffer& der) {
    MethodCall call(*this, method);
    return m_key.loadAnyDer(der, m_log);
}

// Fails on text that isn't hexadecimal. "01FF" is appended as "Af8=".
static bool appendAsBase64(const XString& hex, StringBuffer& out) {
    DataBuffer bytes;
    return bytes.appendEncoded(hex.getUtf8(), "hex") && out.appendBase64(bytes.getData2(), bytes.getSize());
}

// Builds a JWK from the parts and loads that, so there is no separate path for bare coordinates.
// The old key is cleared first and is gone even if a part is refused.
bool ClsPublicKey::LoadEcdsa(const XString& curve, const XString& x, const XString& y) {
    MethodCall call(*this, "LoadEcdsa");
    m_log.LogDataX("curveName", curve);
    m_log.LogDataX("Qx", x);
    m_log.LogDataX("Qy", y);
    m_key.clearPublicKey();
    StringBuffer name(curve.getUtf8()), jwk;
    // The curve name is the one part that goes into the JSON as the caller wrote it, so it is
    // escaped: a quote in it would end the string early. The coordinates are Base64 by then and
    // need none.
    return call.ends(name.jsonEscape() && jwk.append3(R"({"kty":"EC","crv":")", name.getString(), R"(","x":")") &&
                     appendAsBase64(x, jwk) && jwk.append(R"(","y":")") && appendAsBase64(y, jwk) &&
                     jwk.append("\"}") && m_key.loadAnyJwk(jwk, m_log));
}

// Also used by ClsPrivateKey::LoadEd25519, which first removes a leading byte and doesn't call
// this for an empty key.
bool ClsPublicKey::checkEd25519Size(const DataBuffer& publicKey, LogBase& log) {
    if (publicKey.getSize() == 32) return true;
    log.LogError("The ed25519 public key must be 32 bytes in length.");
    log.LogDataUint32("pubKeyLen", publicKey.getSize());
    return false;
}

bool ClsPublicKey::LoadEd25519(const XString& publicKey) {
    MethodCall call(*this, "LoadEd25519");
    StringBuffer hex(publicKey.getUtf8());
    hex.trim2();
    DataBuffer bytes;
    bytes.appendEncoded(hex.getString(), "hex");
    // The result of the decoding isn't checked above; wrong text shows here by its size, before
    // m_key is touched.
    if (!checkEd25519Size(bytes, m_log) || !m_key.loadEd25519Public(bytes.getData2())) return call.ends(false);
    // 32 bare bytes look the same for Ed25519 and X25519, so the question is left open.
    m_key.getEd25519Key_careful()->m_mayBeX25519 = true;
    return call.ends(true);
}

// ---- Writing ----

bool ClsPublicKey::getDer(const char* method, bool pkcs1, DataBuffer& out) {
    MethodCall call(*this, method);
    return m_key.toPubKeyDer(pkcs1, out, m_log);
}

// The DER goes to a local first, so out gets nothing but the encoded text, and stays empty if the
// key can't be written.
bool ClsPublicKey::getEncoded(const char* method, bool pkcs1, const XString& encoding, XString& out) {
    MethodCall call(*this, method);
    StringBuffer& text = emptiedText(out);
    DataBuffer der;
    return call.ends(m_key.toPubKeyDer(pkcs1, der, m_log) && der.encodeDB(encoding.getUtf8(), text, m_log));
}

bool ClsPublicKey::getPem(const char* method, bool pkcs1, XString& out) {
    MethodCall call(*this, method);
    // toPublicKeyPem appends, so the output must be emptied here.
    return m_key.toPublicKeyPem(pkcs1, emptiedText(out), m_log);
}

bool ClsPublicKey::GetXml(XString& out) {
    MethodCall call(*this, "GetXml");
    return m_key.toPubKeyXml(emptiedText(out), m_log);
}

bool ClsPublicKey::GetJwk(XString& out) {
    MethodCall call(*this, "GetJwk");
    return m_key.toPubKeyJwk(false, emptiedText(out), m_log);
}

bool ClsPublicKey::GetJwkThumbprint(const XString& hashName, XString& out) {
    MethodCall call(*this, "GetJwkThumbprint");
    return call.ends(m_key.getJwkThumbprint(hashName.getUtf8(), emptiedText(out), m_log));
}

bool ClsPublicKey::saveDer(const char* method, bool pkcs1, const XString& path) {
    MethodCall call(*this, method);
    DataBuffer der;
    // The file is written only once the DER is complete, so a key that can't be written leaves an
    // existing file alone. savePem and SaveXmlFile keep the same order.
    return call.ends(m_key.toPubKeyDer(pkcs1, der, m_log) && der.saveToFileUtf8(path.getUtf8(), &m_log));
}

bool ClsPublicKey::savePem(const char* method, bool pkcs1, const XString& path) {
    MethodCall call(*this, method);
    StringBuffer pem;
    return call.ends(m_key.toPublicKeyPem(pkcs1, pem, m_log) && pem.saveToFileUtf8(path.getUtf8(), &m_log));
}

bool ClsPublicKey::SaveXmlFile(const XString& path) {
    MethodCall call(*this, "SaveXmlFile");
    StringBuffer xml;
    return call.ends(m_key.toPubKeyXml(xml, m_log) && xml.saveToFileUtf8(path.getUtf8(), &m_log));
}

// ---- For the rest of the library ----

ClsPublicKey* ClsPublicKey::createFromKey(const _zvPublicKey& key, LogBase& log) {
    DataBuffer der;  // which leaves the private part behind
    if (!key.toPubKeyDer(false, der, log)) {
        log.LogError("Failed to get public key DER.");
        return nullptr;
    }
    ClsPublicKey* object = createNewCls();
    const bool loaded = object && object->m_key.loadAnyDer(der, log);
    if (!loaded) log.LogError("Failed to load public key DER.");
    // DER has no place for m_mayBeX25519, so it is carried over by hand. It is dropped when the
    // source pair proves to be Ed25519, as the new object no longer has the private half to tell
    // by.
    if (loaded && key.isEd25519()) {
        const _zvEd25519Key& pair = *key.getEd25519Key_careful();
        object->m_key.getEd25519Key_careful()->m_mayBeX25519 = pair.m_mayBeX25519 && !pair.isEd25519Pair();
    }
    return keptIf(loaded, object);
}

ClsPublicKey* ClsPublicKey::clonePublicKey() const {
    // Only this object is locked; nobody else can know the clone yet.
    CritSecExitor lock(this);
    ClsPublicKey* clone = createNewCls();
    return keptIf(clone && clone->m_key.copyFromPubKey(m_key), clone);
}

bool ClsPublicKey::copyFrom(const _zvPublicKey& publicKey) {
    CritSecExitor lock(this);
    m_key.clearPublicKey();
    // An empty source counts as success and leaves this object empty too.
    return publicKey.isEmpty() || m_key.copyFromPubKey(publicKey);
}

// Locks this object but not target, which the caller must keep to itself meanwhile.
bool ClsPublicKey::copyTo(_zvPublicKey& target, LogBase& log) const {
    CritSecExitor lock(this);
    LogContextExitor context(log, "copyPublicKeyTo");
    return target.copyFromPubKey(m_key);
}

bool ClsPublicKey::loadAnyDer(const DataBuffer& der, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "loadAnyDer");
    return m_key.loadAnyDer(der, log);
}

bool ClsPublicKey::loadXml(const XString& text, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "loadXml");
    // The same parser as for the public text loaders, but without a MethodCall, so the caller's
    // log gets the lines.
    return m_key.loadAnyString(false, text, log);
}

bool ClsPublicKey::loadEccPublicRaw(const DataBuffer& point, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "loadEccPublicRaw");
    return m_key.loadEccPublicRaw(point, log);
}

bool ClsPublicKey::getPkcs1Der(DataBuffer& out, LogBase& log) const {
    CritSecExitor lock(this);
    // true asks toPubKeyDer for the PKCS #1 form, false in getPkcs8Der for the other.
    return m_key.toPubKeyDer(true, out, log);
}

bool ClsPublicKey::getPkcs8Der(DataBuffer& out, LogBase& log) const {
    CritSecExitor lock(this);
    return m_key.toPubKeyDer(false, out, log);
}

bool ClsPublicKey::getPkcs1Pem(StringBuffer& out, LogBase& log) const {
    CritSecExitor lock(this);
    LogContextExitor context(log, "getPkcs1Pem");
    // Goes straight to out, without emptiedText, so a caller can collect several PEMs in one
    // buffer.
    return m_key.toPublicKeyPem(true, out, log);
}

bool ClsPublicKey::getPkcs8Pem(StringBuffer& out, LogBase& log) const {
    CritSecExitor lock(this);
    LogContextExitor context(log, "getPkcs8Pem");
    return m_key.toPublicKeyPem(false, out, log);
}

bool ClsPublicKey::getXml(XString& out, LogBase& log) const {
    CritSecExitor lock(this);
    LogContextExitor context(log, "getXml");
    // Emptied first, unlike the PEM outputs above, so the text holds this key alone.
    return m_key.toPubKeyXml(emptiedText(out), log);
}

bool ClsPublicKey::getJwk(XString& out, LogBase& log) const {
    CritSecExitor lock(this);
    LogContextExitor context(log, "getJwk");
    return m_key.toPubKeyJwk(false, emptiedText(out), log);
}
