/*
 * Keeps five lists of keys, certificates, requests and revocation lists, and lets callers add,
 * remove, copy and encode their items by index. Keys and certificates are held as objects,
 * requests and revocation lists as base64 text. Members with capital initials open a MethodCall
 * and pass the object's own log to the ones with small initials, which do the work. Those take the
 * object's lock and call each other while they hold it, so it has to be one that the same thread
 * can take again.
 */
#include "pki/keys/ClsPem.h"

#include <new>

#include "core/base/ClsRef.h"
#include "core/base/MethodCall.h"
#include "core/codings/ContentCoding.h"
#include "core/strings/chars/AsciiText.h"
#include "core/strings/names/Spelling.h"
#include "pki/keys/ClsPrivateKey.h"
#include "pki/keys/ClsPublicKey.h"
#include "pki/x509/Certificate.h"

static constexpr int kClassId = 14;

ClsPem::ClsPem() {
    m_clsType = kClassId;
    // The lists delete what is left in them. What removeAt takes out belongs to its caller, as in
    // remove.
    m_privateKeys.m_ownsObjects = m_publicKeys.m_ownsObjects = m_certs.m_ownsObjects = true;
    m_csrs.m_ownsObjects = m_crls.m_ownsObjects = true;
}

ClsPem* ClsPem::createNewCls() { return new (std::nothrow) ClsPem; }

int ClsPem::sizeOf(const ExtPtrArray& items) const {
    CritSecExitor lock(this);
    return items.getSize();
}

void ClsPem::getFormat(const StringBuffer& format, XString& out) const {
    CritSecExitor lock(this);
    out.setFromSbUtf8(format);
}

// The words are compared with literals in lower case, so " PrivateKey " has to become "privatekey"
// first.
static StringBuffer plainWord(const XString& text) {
    StringBuffer word(text.getUtf8());
    word.trim2();
    asciiToLower(word.pCharAt(0), word.getSize());
    return word;
}

void ClsPem::putFormat(StringBuffer& format, const XString& name) {
    CritSecExitor lock(this);
    format.setString(plainWord(name));
}

bool ClsPem::isPkcs1(const StringBuffer& format) { return Spelling(format.getString()).is("pkcs1"); }

// ---- Removing ----

bool ClsPem::clearPem() {
    // Loading calls this too, unless append mode is on. The two key formats are settings and stay.
    CritSecExitor lock(this);
    m_privateKeys.removeAllObjects();
    m_publicKeys.removeAllObjects();
    m_certs.removeAllObjects();
    m_csrs.removeAllSbs();
    m_crls.removeAllSbs();
    return true;
}

bool ClsPem::Clear() {
    MethodCall call(*this, "Clear");
    return clearPem();
}

bool ClsPem::remove(const char* method, ExtPtrArray& items, int index) {
    MethodCall call(*this, method);
    // The item leaves the list before it is deleted, so the list never holds a dead pointer.
    // Pointers lent out by getPrivateKey and its like end here.
    ZelvaneObject* item = items.elementAt(index) ? items.removeAt(index) : nullptr;
    const bool found = item != nullptr;
    if (!found) m_log.LogError("No item at the given index.");
    ZelvaneObject::deleteObject(item);
    return call.ends(found);
}

// ---- Adding ----

bool ClsPem::keepKey(ExtPtrArray& keys, _zvPublicKey* key, bool loaded) {
    // A null key comes with loaded false, because callers compute it as "key && ...", so null is
    // never appended. If appending fails, the key is still ours and is deleted like one that
    // couldn't be loaded.
    if (loaded && keys.appendObject(key)) return true;
    ZelvaneObject::deleteObject(key);
    return false;
}

// loadAnyDer reads private keys as well, so an element of the public list may be a private key.
// loadPublicKey allows for that.
bool ClsPem::addPublicKeyDer(const DataBuffer& der, LogBase& log) {
    _zvPublicKey* key = _zvPublicKey::createNewObject();
    return keepKey(m_publicKeys, key, key && key->loadAnyDer(der, log));
}

bool ClsPem::addItem(const StringBuffer& type, const DataBuffer& der, LogBase& log) {
    if (type.equals("publickey")) return addPublicKeyDer(der, log);
    if (type.equals("privatekey")) {
        _zvPublicKey* key = _zvPublicKey::createNewObject();
        return keepKey(m_privateKeys, key, key && key->loadAnyDer(der, log));
    }
    if (type.beginsWith("cert")) {
        // Parsed only to refuse what isn't a certificate, since addCertDer would give unreadable
        // bytes a place and answer true. The reference is dropped at the end of the block, and
        // addCertDer works from the bytes again.
        const auto readable =
            ClsRef<Certificate>::sharing(Certificate::createFromDer2(der.getData2(), der.getSize(), nullptr, log));
        return readable && addCertDer(der.getData2(), der.getSize(), nullptr, log);
    }
    if (!type.equals("csr") && !type.equals("crl")) return failWith(log, "Unrecognized item type");
    StringBuffer base64;
    // Kept as base64, the same form in which the bodies of PEM blocks go into these lists, so
    // getEncodedItem can treat both alike. The content isn't parsed.
    return der.encodeDB("base64", base64) && (type.equals("csr") ? m_csrs : m_crls).appendString(base64.getString());
}

bool ClsPem::AddItem(const XString& itemType, const XString& encoding, const XString& encoded) {
    MethodCall call(*this, "AddItem");
    SecretBytes der;
    der.appendEncoded(secret(encoded).getUtf8(), encoding.getUtf8(), m_log);
    return call.ends(addItem(plainWord(itemType), der, m_log));
}

bool ClsPem::addPrivateKey(ClsPrivateKey& source, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "addPrivateKey");
    _zvPublicKey given;
    _zvPublicKey* key = _zvPublicKey::createNewObject();
    // The list gets a copy of its own, by way of a key on the stack, so the caller's object can
    // change or go away later.
    return keepKey(m_privateKeys, key, key && source.toPrivateKey(given) && key->copyPrivateKey(given, log));
}

bool ClsPem::AddPrivateKey(ClsPrivateKey& key) {
    MethodCall call(*this, "AddPrivateKey");
    return call.ends(addPrivateKey(key, m_log));
}

bool ClsPem::AddPublicKey(ClsPublicKey& key) {
    MethodCall call(*this, "AddPublicKey");
    DataBuffer der;
    return call.ends(key.getPkcs1Der(der, m_log) && addPublicKeyDer(der, m_log));
}

// ---- Keys ----

_zvPublicKey* ClsPem::getPrivateKey(int index) const {
    // The lock ends with this call. Whoever goes on using the pointer must hold the lock, as
    // loadPrivateKey does, or another thread may remove the key meanwhile.
    CritSecExitor lock(this);
    return static_cast<_zvPublicKey*>(m_privateKeys.elementAt(index));
}

_zvPublicKey* ClsPem::getPublicKey(int index) const {
    CritSecExitor lock(this);
    return static_cast<_zvPublicKey*>(m_publicKeys.elementAt(index));
}

bool ClsPem::loadPrivateKey(int index, _zvPublicKey& out) const {
    CritSecExitor lock(this);
    // Cleared before the lookup, so a wrong index doesn't leave the caller with an earlier key.
    out.clearPublicKey();
    const _zvPublicKey* key = getPrivateKey(index);
    return key && out.copyFromPubKey(*key);
}

bool ClsPem::loadPublicKey(int index, _zvPublicKey& out, LogBase& log) const {
    CritSecExitor lock(this);
    out.clearPublicKey();
    const _zvPublicKey* key = getPublicKey(index);
    if (!key) return false;
    DataBuffer der;
    // A private key in the public list goes through the DER of its public half, so its secret part
    // doesn't reach the caller. Others are copied directly.
    return key->isPrivateKey() ? key->toPubKeyDer(true, der, log) && out.loadAnyDer(der, log)
                               : out.copyFromPubKey(*key);
}

bool ClsPem::getFirstValidPrivateKey(_zvPublicKey& out) const { return loadPrivateKey(0, out); }

bool ClsPem::getFirstValidPublicKey(_zvPublicKey& out, LogBase& log) const {
    CritSecExitor lock(this);
    // The length of the list decides, not success: if the first public key can't be copied, the
    // answer is false, and no private key takes its place. The private key is copied whole, secret
    // part included.
    return m_publicKeys.getSize() ? loadPublicKey(0, out, log) : loadPrivateKey(0, out);
}

ClsPrivateKey* ClsPem::getClsPrivateKey(int index, LogBase& log) const {
    CritSecExitor lock(this);
    LogContextExitor context(log, "getClsPrivateKey");
    const _zvPublicKey* key = getPrivateKey(index);
    return key ? ClsPrivateKey::createFromKey(*key, log) : nullptr;
}

ClsPrivateKey* ClsPem::GetPrivateKey(int index) {
    MethodCall call(*this, "GetPrivateKey");
    m_log.LogDataLong("index", index);
    ClsPrivateKey* key = getClsPrivateKey(index, m_log);
    if (!key) m_log.LogError("No private key at the given index.");
    return call.ends(key);
}

ClsPublicKey* ClsPem::GetPublicKey(int index) {
    MethodCall call(*this, "GetPublicKey");
    m_log.LogDataLong("index", index);
    const _zvPublicKey* key = getPublicKey(index);
    if (!key) m_log.LogError("No public key at the given index.");
    return call.ends(key ? ClsPublicKey::createFromKey(*key, m_log) : nullptr);
}

// ---- Items as encoded text ----

// Of a key or a certificate.
bool ClsPem::getItemDer(const StringBuffer& type, const StringBuffer& subType, int index, DataBuffer& der,
                        LogBase& log) const {
    // What is neither public nor private counts as a certificate, so the caller has to sort out
    // other types before.
    if (type.containsSubstring("public")) {
        const _zvPublicKey* key = getPublicKey(index);
        return key && key->toPubKeyDer(isPkcs1(subType), der, log);
    }
    if (!type.containsSubstring("private")) return getCertDer(index, der, log);
    const _zvPublicKey* key = getPrivateKey(index);
    // The defaults differ: with an empty subtype a private key isn't written as PKCS #8, but a
    // public key is, since there only "pkcs1" changes the form.
    return key && key->toPrivKeyDer(!Spelling(subType.getString()).is("pkcs8"), der, log);
}

bool ClsPem::getEncodedItem(const XString& itemType, const XString& itemSubType, const XString& encodingName, int index,
                            XString& out, LogBase& log) const {
    CritSecExitor lock(this);
    LogContextExitor context(log, "getEncodedItem");
    log.LogDataLong("index", index);
    log.LogDataX("itemType", itemType);
    log.LogDataX("itemSubType", itemSubType);
    log.LogDataX("encoding", encodingName);
    const StringBuffer type = plainWord(itemType), encoding = plainWord(encodingName);
    StringBuffer& text = emptiedSecret(out);
    SecretBytes der;
    // Types match by a part of the word, and these three come before "csr" and "crl": a type with
    // both "cert" and "csr" in it means a certificate.
    if (type.containsSubstring("public") || type.containsSubstring("private") || type.containsSubstring("cert"))
        return getItemDer(type, plainWord(itemSubType), index, der, log) &&
               der.encodeDB(encoding.getString(), text, m_log);
    if (!type.containsSubstring("csr") && !type.containsSubstring("crl")) {
        return failWith(log, "Unrecognized item type");
    }
    const StringBuffer* base64 = (type.containsSubstring("csr") ? m_csrs : m_crls).sbAt(index);
    if (!base64) return false;
    // Given back as it was stored, line ends included. Any other encoding needs the bytes, so the
    // text is decoded first.
    if (encoding.equals("base64")) return text.append(*base64);
    return ContentCoding::decodeBase64ToDb(base64->getString(), base64->getSize(), der) &&
           der.encodeDB(encoding.getString(), text, m_log);
}

bool ClsPem::GetEncodedItem(const XString& itemType, const XString& itemSubType, const XString& encoding, int index,
                            XString& out) {
    MethodCall call(*this, "GetEncodedItem");
    return call.ends(getEncodedItem(itemType, itemSubType, encoding, index, out, m_log));
}
