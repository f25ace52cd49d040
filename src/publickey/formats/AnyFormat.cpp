// Keys in a form that nobody has named. It is told by words that occur in it, in an order that callers rely on.

#include "core/codings/ContentCoding.h"
#include "core/strings/XString.h"
#include "pki/keys/ClsPem.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/formats/SshKeyFormats.h"

static bool isXml(const StringBuffer& text) {
    return text.containsSubstringNoCase("KeyValue") || text.containsSubstringNoCase("PublicKey");
}

static bool isJwk(const StringBuffer& text) { return text.containsSubstringNoCase("\"kty\""); }

static bool isPutty(const StringBuffer& text) { return text.containsSubstring(SshKeyFormats::kPuttyMarker); }

static bool namesRsaOrDss(const StringBuffer& text) {
    return text.containsSubstring("ssh-dss") || text.containsSubstring("ssh-rsa");
}

static bool namesSshKey(const StringBuffer& text) {
    return namesRsaOrDss(text) || text.containsSubstring("ssh-ed25519") || text.containsSubstring("ecdsa-");
}

static bool isRawPoint(const DataBuffer& bytes) {
    const unsigned int size = bytes.getSize();
    return bytes.firstByte() == 4 && (size == 65 || size == 97 || size == 133);
}

static bool loadSshText(const StringBuffer& text, const XString* password, _zvPublicKey& key, LogBase& log) {
    const XString none;
    StringBuffer comment;
    if (isPutty(text))
        return SshKeyFormats::loadPutty(text.getString(), password ? *password : none, key, comment, log);
    return SshKeyFormats::loadOpenSshLine(text.getString(), key, comment, log);
}

static bool loadDer(const DataBuffer& der, const XString* password, _zvPublicKey& key, LogBase& log) {
    return password ? key.loadAnyDerPw(der, *password, log) : key.loadAnyDer(der, log);
}

static bool failAsNoKey(bool wantPrivate, LogBase& log) {
    return failWith(
        log, wantPrivate ? "The data has no private key in a known format." : "The data has no key in a known format.");
}

static bool loadPemText(bool wantPrivate, const StringBuffer& text, const XString* password, _zvPublicKey& key,
                        LogBase& log) {
    key.clearPublicKey();
    StringBuffer comment;
    if (text.containsSubstring("BEGIN SSH")) return SshKeyFormats::loadRfc4716(text.getString(), key, comment, log);
    if (isPutty(text) || namesRsaOrDss(text)) return loadSshText(text, password, key, log);
    const XString none;
    ClsPem pem;
    if (!pem.loadPem(text.getString(), password ? *password : none, nullptr, log)) {
        return failWith(log, "Failed to load PEM");
    }
    const bool isFound = wantPrivate ? pem.getFirstValidPrivateKey(key) : pem.getFirstValidPublicKey(key, log);
    return isFound || failAsNoKey(wantPrivate, log) ||
           failWith(log, wantPrivate ? "Failed to find a valid private key." : "Failed to find a valid public key.");
}

bool _zvPublicKey::loadPem(bool wantPrivate, const XString& text, LogBase& log) {
    return loadPemText(wantPrivate, text.getUtf8Sb(), nullptr, *this, log);
}

bool _zvPublicKey::loadPem2(bool wantPrivate, const XString& password, const XString& text, LogBase& log) {
    return loadPemText(wantPrivate, text.getUtf8Sb(), &password, *this, log);
}

static bool loadText(bool wantPrivate, const StringBuffer& text, const XString* password, _zvPublicKey& key,
                     LogBase& log) {
    if (text.containsSubstringNoCase("BEGIN") && text.containsSubstring("----"))
        return loadPemText(wantPrivate, text, password, key, log);
    if (isJwk(text)) return key.loadAnyJwk(text, log);
    if (isXml(text)) return key.loadAnyXml(text, log);
    if (isPutty(text) || namesSshKey(text)) return loadSshText(text, password, key, log);
    DataBuffer der;
    der.m_secure = true;
    ContentCoding::decodeBase64ToDb(text.getString(), text.getSize(), der);
    if (isRawPoint(der)) {
        log.LogDataUint32("szDer", der.getSize());
        return key.loadEccPublicRaw(der, log);
    }
    return loadDer(der, password, key, log) || failAsNoKey(wantPrivate, log);
}

bool _zvPublicKey::loadAnyString(bool wantPrivate, const XString& text, LogBase& log) {
    return loadText(wantPrivate, text.getUtf8Sb(), nullptr, *this, log);
}

bool _zvPublicKey::loadAnyStringPw(bool wantPrivate, const XString& text, const XString& password, LogBase& log) {
    return loadText(wantPrivate, text.getUtf8Sb(), &password, *this, log);
}

bool _zvPublicKey::loadAnyFormat(bool wantPrivate, const DataBuffer& bytes, LogBase& log) {
    return loadAnyOptionalPw(wantPrivate, bytes, nullptr, log);
}

bool _zvPublicKey::loadAnyOptionalPw(bool wantPrivate, const DataBuffer& bytes, const XString* password, LogBase& log) {
    clearPublicKey();
    StringBuffer text;
    text.setSecureBuf(true);
    if (!text.append(bytes)) return false;
    if (text.containsSubstringNoCase("BEGIN")) return loadPemText(wantPrivate, text, password, *this, log);
    if (isXml(text)) return loadAnyXml(text, log);
    if (isJwk(text)) return loadAnyJwk(text, log);
    if (isPutty(text) || namesSshKey(text)) return loadSshText(text, password, *this, log);
    DataBuffer decoded;
    decoded.m_secure = true;
    if (bytes.is7bit(0) && ContentCoding::decodeBase64ToDb(bytes.getData2(), bytes.getSize(), decoded) &&
        decoded.getSize() && loadDer(decoded, password, *this, log))
        return true;
    return loadDer(bytes, password, *this, log) || failAsNoKey(wantPrivate, log);
}
