/*
 * Holds the settings and keys for DKIM and DomainKeys signatures and leaves the work on the
 * message itself to ZelvaneDkim. The public methods for keys, signing and verifying name
 * themselves to shared helpers, which run the work inside a MethodCall frame. Signing uses the
 * settings and the private key of its scheme; verifying hands over m_preloadedKeys, which the
 * methods for public keys fill beforehand. The two schemes take the same path and part only where
 * the settings, the key or the ZelvaneDkim function is chosen.
 */
#include "mail/dkim/ClsDkim.h"

#include <memory>
#include <new>

#include "core/base/MethodCall.h"
#include "core/codings/ContentCoding.h"
#include "core/strings/XString.h"
#include "objects/ClsBinData.h"
#include "pki/keys/ClsPrivateKey.h"

static constexpr auto kDkim = ZelvaneDkim::kDkim;
static constexpr auto kDomainKeys = ZelvaneDkim::kDomainKeys;

ClsDkim::ClsDkim() {
    m_clsType = 49;
    m_dkim.canon.append("relaxed");
    m_dkim.algorithm.append("rsa-sha256");
    m_dkim.headers.append("mime-version:date:message-id:subject:from:to:content-type");
    m_domainKeys.canon.append("nofws");
    m_domainKeys.algorithm.append("rsa-sha1");
    // The lists are equal only at the start; setting one later doesn't change the other.
    m_domainKeys.headers.append(m_dkim.headers);
}

// Gives null instead of throwing when there is no memory for the object.
ClsDkim* ClsDkim::createNewCls() { return new (std::nothrow) ClsDkim; }

void ClsDkim::dotNetDispose() {
    CritSecExitor lock(this);
    m_preloadedKeys.hashClear();
}

template <typename Work>
bool ClsDkim::call(const char* method, Work work) {
    // The frame is built before the work starts and lives until its result has gone through
    // ends(), so the lambdas run wholly within it.
    MethodCall frame(*this, method);
    return frame.ends(work());
}

// ---- Settings ----

void ClsDkim::get(const StringBuffer& setting, XString& out) const {
    // Held while the text is copied, so that a setter on another thread can't change it halfway.
    CritSecExitor lock(this);
    out.setFromSbUtf8(setting);
}

void ClsDkim::put(StringBuffer& setting, const XString& value) {
    CritSecExitor lock(this);
    setting.setString(value.getUtf8Sb());
}

void ClsDkim::put_DkimCanon(const XString& name) {
    // Works on a copy, so the caller's text stays as it is. " SIMPLE " is stored as "simple", and
    // "nofws" as "relaxed".
    StringBuffer given(name.getUtf8Sb());
    given.trim2();
    put(m_dkim.canon, XString(given.equalsIgnoreCase("simple") ? "simple" : "relaxed"));
}

int ClsDkim::get_DkimBodyLengthCount() const {
    CritSecExitor lock(this);
    return static_cast<int>(m_dkim.bodyLimit);
}

void ClsDkim::put_DkimBodyLengthCount(unsigned int numBytes) {
    CritSecExitor lock(this);
    m_dkim.bodyLimit = numBytes;
}

// ---- Signing keys ----

// Other keys would fail only when they sign.
bool ClsDkim::keepRsaKey(_zvPublicKey& key, bool isLoaded) {
    // A failed load passes through as false and an RSA key as true. Only a key of another kind
    // goes on, to be cleared so that the object doesn't keep it.
    if (!isLoaded || key.isRsa()) return isLoaded;
    m_log.LogData("keyType", key.keyTypeStr());
    key.clearPublicKey();
    return failWith(m_log, "Only an RSA key can make these signatures.");
}

bool ClsDkim::loadKeyText(const char* method, _zvPublicKey& key, const XString& text, const XString& password) {
    // The load is an argument, so it has already filled the key when keepRsaKey asks for its type.
    return call(method,
                [&] { return keepRsaKey(key, key.loadAnyStringPw(true, secret(text), secret(password), m_log)); });
}

bool ClsDkim::loadKeyBytes(_zvPublicKey& key, const DataBuffer& bytes, const XString& password) {
    return keepRsaKey(key, key.loadAnyOptionalPw(true, bytes, &secret(password), m_log));
}

bool ClsDkim::loadKeyFile(const char* method, _zvPublicKey& key, const XString& path, const XString& password) {
    return call(method, [&] {
        // The address tells which of the two keys is meant, and only the name of the log entry
        // depends on it.
        m_log.LogDataX(&key == &m_dkimPrivKey ? "filePath" : "path", path);
        DataBuffer bytes;
        // Set before the file is read, since its content is a private key.
        bytes.m_secure = true;
        // If the file can't be read, loadKeyBytes isn't reached, and without this line the
        // previous key would stay in use.
        key.clearPublicKey();
        return bytes.loadFileX(path, m_log) && loadKeyBytes(key, bytes, password);
    });
}

bool ClsDkim::LoadDkimPk(const XString& key, const XString& password) {
    return loadKeyText("LoadDkimPk", m_dkimPrivKey, key, password);
}

bool ClsDkim::LoadDomainKeyPk(const XString& key, const XString& password) {
    return loadKeyText("LoadDomainKeyPk", m_domainKeyPrivKey, key, password);
}

bool ClsDkim::LoadDkimPkBytes(const DataBuffer& key, const XString& password) {
    return call("LoadDkimPkBytes", [&] { return loadKeyBytes(m_dkimPrivKey, key, password); });
}

bool ClsDkim::LoadDomainKeyPkBytes(const DataBuffer& key, const XString& password) {
    return call("LoadDomainKeyPkBytes", [&] { return loadKeyBytes(m_domainKeyPrivKey, key, password); });
}

bool ClsDkim::LoadDkimPkFile(const XString& path, const XString& password) {
    return loadKeyFile("LoadDkimPkFile", m_dkimPrivKey, path, password);
}

bool ClsDkim::LoadDomainKeyPkFile(const XString& path, const XString& password) {
    return loadKeyFile("LoadDomainKeyPkFile", m_domainKeyPrivKey, path, password);
}

bool ClsDkim::SetDkimPrivateKey(const ClsPrivateKey& key) {
    // The copy goes straight into the member and is checked there; a key that isn't RSA is cleared
    // again, so the previous one is lost in that case too.
    return call("SetDkimPrivateKey", [&] { return keepRsaKey(m_dkimPrivKey, key.copyToPubKey(m_dkimPrivKey, m_log)); });
}

bool ClsDkim::SetDomainKeyPrivateKey(const ClsPrivateKey& key) {
    return call("SetDomainKeyPrivateKey",
                [&] { return keepRsaKey(m_domainKeyPrivKey, key.copyToPubKey(m_domainKeyPrivKey, m_log)); });
}

// ---- Signing ----

// Into an empty buffer.
bool ClsDkim::sign(Scheme scheme, const DataBuffer& message, DataBuffer& out) {
    StringBuffer field;
    const bool ok = scheme == kDkim
                        ? ZelvaneDkim::addDkimSig(message, m_dkim, m_dkimPrivKey, field, m_log)
                        : ZelvaneDkim::addDomainKeySig(message, m_domainKeys, m_domainKeyPrivKey, field, m_log);
    // One more line end: a message may lack its last one, and the signature doesn't cover those behind the text.
    const uint64_t size = uint64_t{field.getSize()} + message.getSize() + 2;
    // The size is summed in 64 bits and checked before it is narrowed. A message of 4294967290
    // bytes and a field of 500 need 4294967792, which 32 bits would turn into 496. Because `ok` is
    // tested first, nothing is written when the signature couldn't be made.
    return ok && size <= UINT32_MAX && out.ensureBuffer(static_cast<unsigned int>(size)) && out.append(field) &&
           out.append(message) && out.appendStr("\r\n");
}

bool ClsDkim::addSignature(const char* method, Scheme scheme, const DataBuffer& message, DataBuffer& out) {
    DataBuffer result;  // `out` may be the message
    const bool ok = call(method, [&] { return sign(scheme, message, result); });
    // This happens after a failure as well, so `out` doesn't keep its earlier content. It is empty
    // if the signature itself failed.
    out.takeData(result);
    return ok;
}

bool ClsDkim::signInPlace(const char* method, Scheme scheme, DataBuffer& message) {
    // A buffer of its own is needed because addSignature hands over its result even when it fails;
    // the early return then leaves the message as it was.
    DataBuffer result;
    if (!addSignature(method, scheme, message, result)) return false;
    message.takeData(result);
    return true;
}

bool ClsDkim::AddDkimSignature(const DataBuffer& message, DataBuffer& out) {
    return addSignature("AddDkimSignature", kDkim, message, out);
}

bool ClsDkim::AddDomainKeySignature(const DataBuffer& message, DataBuffer& out) {
    return addSignature("AddDomainKeySignature", kDomainKeys, message, out);
}

bool ClsDkim::DkimSign(ClsBinData& message) { return signInPlace("DkimSign", kDkim, message.m_data); }

bool ClsDkim::DomainKeySign(ClsBinData& message) { return signInPlace("DomainKeySign", kDomainKeys, message.m_data); }

// ---- Public keys ----

static StringBuffer keyName(const XString& selector, const XString& domain) {
    // The public key methods form their names here, so a selector given as " s1 " leads to the
    // same entry as "s1".
    StringBuffer trimmedSelector(selector.getUtf8Sb()), trimmedDomain(domain.getUtf8Sb()), name;
    trimmedSelector.trim2();
    trimmedDomain.trim2();
    ZelvaneDkim::keyName(trimmedSelector, trimmedDomain, name);
    return name;
}

bool ClsDkim::loadPublicKey(const StringBuffer& name, const DataBuffer& bytes) {
    std::unique_ptr<_zvPublicKey> key(_zvPublicKey::createNewObject());
    if (!key || !key->loadAnyFormat(false, bytes, m_log)) return failWith(m_log, "Invalid public key");
    // The map takes over the key only if the insertion succeeds, and release() then gives up
    // ownership without freeing it. Its pointer isn't null, which makes the result true. If the
    // insertion fails, the unique_ptr still frees the key.
    return m_preloadedKeys.hashInsertSb(name, key.get()) && key.release();
}

bool ClsDkim::LoadPublicKey(const XString& selector, const XString& domain, const XString& key) {
    return call("LoadPublicKey", [&] {
        DataBuffer bytes;
        // The text goes in as bytes, which lets it share loadPublicKey with keys from a file or
        // from the DNS.
        return bytes.append(key.getUtf8Sb()) && loadPublicKey(keyName(selector, domain), bytes);
    });
}

bool ClsDkim::LoadPublicKeyFile(const XString& selector, const XString& domain, const XString& path) {
    return call("LoadPublicKeyFile", [&] {
        m_log.LogDataX("path", path);
        DataBuffer bytes;
        return bytes.loadFileX(path, m_log) && loadPublicKey(keyName(selector, domain), bytes);
    });
}

bool ClsDkim::PrefetchPublicKey(const XString& selector, const XString& domain, ProgressEvent*) {
    return call("PrefetchPublicKey", [&] {
        m_log.LogDataX("selector", selector);
        m_log.LogDataX("domain", domain);
        const StringBuffer name = keyName(selector, domain);
        StringBuffer base64;
        DataBuffer der;
        // The steps run from left to right and stop at the first failure, so the map changes only
        // after the lookup and the decoding have worked. The key is stored under the very name
        // that was looked up.
        return ZelvaneDkim::lookUpKey(name, base64, m_log) &&
               ContentCoding::decodeBase64ToDb(base64.getString(), base64.getSize(), der) && loadPublicKey(name, der);
    });
}

// ---- Verifying ----

int ClsDkim::count(const char* method, Scheme scheme, const DataBuffer& message) {
    // The frame is set up directly because the template `call` returns a bool and a number is
    // wanted here. The local variable hides that member.
    MethodCall call(*this, method);
    return ZelvaneDkim::countSignatures(scheme, message);
}

int ClsDkim::NumDkimSignatures(const DataBuffer& message) { return count("NumDkimSignatures", kDkim, message); }

int ClsDkim::NumDkimSigs(const ClsBinData& message) { return count("NumDkimSigs", kDkim, message.m_data); }

int ClsDkim::NumDomainKeySignatures(const DataBuffer& message) {
    return count("NumDomainKeySignatures", kDomainKeys, message);
}

int ClsDkim::NumDomainKeySigs(const ClsBinData& message) {
    return count("NumDomainKeySigs", kDomainKeys, message.m_data);
}

bool ClsDkim::verify(const char* method, Scheme scheme, int index, const DataBuffer& message) {
    return call(method, [&] {
        const bool isDkim = scheme == kDkim;
        // Cleared before the checks, so that after an early return get_VerifyInfo doesn't give the
        // report of the previous call.
        m_verifyInfo.clear();
        const int numSignatures = ZelvaneDkim::countSignatures(scheme, message);
        if (numSignatures == 0) {
            m_log.LogError(isDkim ? "No DKIM-Signature header fields are present."
                                  : "No DomainKey-Signature header fields are present.");
            return false;
        }
        // Indexes start at 0: with two signatures, 1 is the last one and 2 is refused. The count
        // goes to the log to show the range.
        if (index >= numSignatures) {
            m_log.LogDataLong(isDkim ? "NumDkimSignatures" : "NumDomainKeySignatures", numSignatures);
            m_log.LogDataLong("index", index);
            return failWith(m_log, "Index out of range.");
        }
        m_verifyInfo.appendChar('{');
        // Both functions take the same arguments, so one pointer chosen by the scheme serves for
        // the call.
        const auto verifier = isDkim ? ZelvaneDkim::verifyDkimSignedMime : ZelvaneDkim::verifyDomainKeySignedMime;
        const bool verified = verifier(index, message, m_verifyInfo, m_preloadedKeys, m_log);
        // Added after a failed verification too, so the braces around what the verifier wrote are
        // always closed.
        m_verifyInfo.appendChar('}');
        return verified;
    });
}

bool ClsDkim::VerifyDkimSignature(int index, const DataBuffer& message, ProgressEvent*) {
    return verify("VerifyDkimSignature", kDkim, index, message);
}

bool ClsDkim::DkimVerify(int index, const ClsBinData& message) {
    return verify("DkimVerify", kDkim, index, message.m_data);
}

bool ClsDkim::VerifyDomainKeySignature(int index, const DataBuffer& message, ProgressEvent*) {
    return verify("VerifyDomainKeySignature", kDomainKeys, index, message);
}

bool ClsDkim::DomainKeyVerify(int index, const ClsBinData& message) {
    return verify("DomainKeyVerify", kDomainKeys, index, message.m_data);
}
