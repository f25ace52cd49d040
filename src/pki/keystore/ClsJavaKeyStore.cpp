#include "pki/keystore/ClsJavaKeyStore.h"

#include <new>

#include "core/base/ClsRef.h"
#include "core/base/MethodCall.h"
#include "core/log/LogNull.h"
#include "pki/cert/ClsCert.h"
#include "pki/cert/ClsCertChain.h"
#include "pki/keys/ClsPrivateKey.h"
#include "pki/keystore/ClsPfx.h"
#include "pki/keystore/JksEntry.h"
#include "pki/x509/Certificate.h"

ClsJavaKeyStore::ClsJavaKeyStore() {
    m_trustedCerts.m_ownsObjects = m_privateKeys.m_ownsObjects = m_secretKeys.m_ownsObjects = true;
}

ClsJavaKeyStore* ClsJavaKeyStore::createNewCls() { return new (std::nothrow) ClsJavaKeyStore; }

void ClsJavaKeyStore::dotNetDispose() {
    CritSecExitor lock(this);
    removeAllEntries();
}

// ---- The lists ----

int ClsJavaKeyStore::sizeOf(const ExtPtrArray& entries) const {
    CritSecExitor lock(this);
    return entries.getSize();
}

void ClsJavaKeyStore::removeAllEntries() {
    m_trustedCerts.removeAllObjects();
    m_privateKeys.removeAllObjects();
    m_secretKeys.removeAllObjects();
}

bool ClsJavaKeyStore::keep(JksEntry* entry) {
    ExtPtrArray* list = &m_secretKeys;
    if (entry->tag() == JksEntry::kTrustedCert) list = &m_trustedCerts;
    if (entry->tag() == JksEntry::kPrivateKey) list = &m_privateKeys;
    if (list->appendObject(entry)) return true;
    ZelvaneObject::deleteObject(entry);
    return false;
}

const JksTrustedCert* ClsJavaKeyStore::trustedCertAt(int index) const {
    return static_cast<const JksTrustedCert*>(m_trustedCerts.elementAt(index));
}

JksPrivateKey* ClsJavaKeyStore::privateKeyAt(int index) const {
    return static_cast<JksPrivateKey*>(m_privateKeys.elementAt(index));
}

const JksSecretKey* ClsJavaKeyStore::secretKeyAt(int index) const {
    return static_cast<const JksSecretKey*>(m_secretKeys.elementAt(index));
}

// -1 when no entry has it.
static int indexOfAlias(const ExtPtrArray& entries, const XString& alias, bool caseSensitive) {
    int similar = -1;
    for (int i = 0; i < entries.getSize(); ++i) {
        const char* held = static_cast<const JksEntry*>(entries.elementAt(i))->m_alias.getString();
        if (alias.equalsUtf8(held)) return i;
        if (!caseSensitive && similar < 0 && alias.equalsIgnoreCaseUtf8(held)) similar = i;
    }
    return similar;
}

static bool getAlias(const JksEntry* entry, XString& out) {
    out.clear();
    return entry && out.setFromSbUtf8(entry->m_alias);
}

// ---- Getting ----

template <typename Entry>
static Entry* foundOrLog(Entry* entry, LogBase& log) {
    if (!entry) log.LogError("There is no such entry.");
    return entry;
}

ClsCert* ClsJavaKeyStore::getTrustedCert(int index, LogBase& log) const {
    CritSecExitor lock(this);
    const JksTrustedCert* entry = foundOrLog(trustedCertAt(index), log);
    const ClsRef<Certificate> copy = entry ? entry->newCertificate(log) : ClsRef<Certificate>();
    ClsCert* cert = copy ? ClsCert::createFromCert(copy.get(), log) : nullptr;
    if (cert) cert->setSystemCerts(getSystemCertsPtr());
    return cert;
}

ClsPrivateKey* ClsJavaKeyStore::getPrivateKey(const XString& password, int index, LogBase& log) const {
    CritSecExitor lock(this);
    const JksPrivateKey* entry = foundOrLog(privateKeyAt(index), log);
    ClsPrivateKey* key = entry ? ClsPrivateKey::createNewCls() : nullptr;
    return keptIf(key && key->loadPkcs8Encrypted(entry->m_protectedKey, secret(password), log), key);
}

ClsCertChain* ClsJavaKeyStore::getCertChain(int index, LogBase& log) const {
    CritSecExitor lock(this);
    const JksPrivateKey* entry = foundOrLog(privateKeyAt(index), log);
    ClsCertChain* chain = entry ? ClsCertChain::createNewCls() : nullptr;
    return keptIf(chain && entry->getChain(*chain, log), chain);
}

ClsCert* ClsJavaKeyStore::GetTrustedCert(int index) {
    MethodCall call(*this, "GetTrustedCert");
    return call.ends(getTrustedCert(index, m_log));
}

ClsCert* ClsJavaKeyStore::FindTrustedCert(const XString& alias, bool caseSensitive) {
    MethodCall call(*this, "FindTrustedCert");
    return call.ends(getTrustedCert(indexOfAlias(m_trustedCerts, alias, caseSensitive), m_log));
}

ClsPrivateKey* ClsJavaKeyStore::GetPrivateKey(const XString& password, int index) {
    MethodCall call(*this, "GetPrivateKey");
    return call.ends(getPrivateKey(password, index, m_log));
}

ClsPrivateKey* ClsJavaKeyStore::FindPrivateKey(const XString& password, const XString& alias, bool caseSensitive) {
    MethodCall call(*this, "FindPrivateKey");
    return call.ends(getPrivateKey(password, indexOfAlias(m_privateKeys, alias, caseSensitive), m_log));
}

ClsCertChain* ClsJavaKeyStore::GetCertChain(int index) {
    MethodCall call(*this, "GetCertChain");
    return call.ends(getCertChain(index, m_log));
}

ClsCertChain* ClsJavaKeyStore::FindCertChain(const XString& alias, bool caseSensitive) {
    MethodCall call(*this, "FindCertChain");
    return call.ends(getCertChain(indexOfAlias(m_privateKeys, alias, caseSensitive), m_log));
}

bool ClsJavaKeyStore::GetSecretKey(const XString& password, int index, const XString& encoding, XString& out) {
    MethodCall call(*this, "GetSecretKey");
    m_log.LogDataLong("index", index);
    StringBuffer& text = emptiedSecret(out);
    const JksSecretKey* entry = secretKeyAt(index);
    if (!entry) return failWith(m_log, "No secret key at the given index.");
    SecretBytes key;
    StringBuffer algorithm;
    if (!entry->unsealKey(secret(password), key, algorithm, m_log))
        return call.ends(failWith(m_log, "Failed to unseal key."));
    return call.ends(key.encodeDB(encoding.getUtf8(), text, m_log));
}

bool ClsJavaKeyStore::GetTrustedCertAlias(int index, XString& out) {
    MethodCall call(*this, "GetTrustedCertAlias");
    return call.ends(getAlias(trustedCertAt(index), out) || notFoundAt(m_log, "certificate", index));
}

bool ClsJavaKeyStore::GetPrivateKeyAlias(int index, XString& out) {
    MethodCall call(*this, "GetPrivateKeyAlias");
    return call.ends(getAlias(privateKeyAt(index), out) || notFoundAt(m_log, "private key", index));
}

bool ClsJavaKeyStore::GetSecretKeyAlias(int index, XString& out) {
    MethodCall call(*this, "GetSecretKeyAlias");
    m_log.LogDataLong("index", index);
    return getAlias(secretKeyAt(index), out) || notFoundAt(m_log, "secret key", index);
}

// ---- Changing ----

// What callers name the lists by. In files the numbers are the other way round.
enum EntryType { kCertificates = 1, kPrivateKeys = 2 };

// Null, with a line in the log, unless it has that entry.
ExtPtrArray* ClsJavaKeyStore::listToChange(int entryType, int index) {
    if (entryType != kCertificates && entryType != kPrivateKeys) {
        m_log.LogError("The entry type is 1 for a certificate and 2 for a private key.");
        m_log.LogDataLong("invalidEntryType", entryType);
        return nullptr;
    }
    ExtPtrArray& list = entryType == kCertificates ? m_trustedCerts : m_privateKeys;
    if (list.elementAt(index)) return &list;
    m_log.LogError("There is no such entry.");
    m_log.LogDataLong("indexOutOfRange", index);
    return nullptr;
}

bool ClsJavaKeyStore::SetAlias(int entryType, int index, const XString& alias) {
    MethodCall call(*this, "SetAlias");
    StringBuffer trimmed(alias.getUtf8());
    trimmed.trim2();
    if (!trimmed.getSize()) return call.ends(failWith(m_log, "Alias cannot be the empty string."));
    const ExtPtrArray* list = listToChange(entryType, index);
    if (!list) return call.ends(false);
    auto* entry = static_cast<JksEntry*>(list->elementAt(index));
    entry->m_alias.takeSb(trimmed);
    entry->m_aliasIsAsRead = false;
    return call.ends(true);
}

bool ClsJavaKeyStore::RemoveEntry(int entryType, int index) {
    MethodCall call(*this, "RemoveEntry");
    ExtPtrArray* list = listToChange(entryType, index);
    if (list) ZelvaneObject::deleteObject(list->removeAt(index));
    return call.ends(list != nullptr);
}

bool ClsJavaKeyStore::ChangePassword(int index, const XString& oldPassword, const XString& newPassword) {
    MethodCall call(*this, "ChangePassword");
    if (secret(oldPassword).isEmpty() || secret(newPassword).isEmpty())
        return call.ends(failWith(m_log, "Password cannot be the empty string."));
    if (!listToChange(kPrivateKeys, index)) return call.ends(false);
    // Earlier versions dropped the blanks around passwords here.
    XBurnAfterUsing trimmed;
    trimmed.copyFromX(oldPassword);
    trimmed.trim2();
    LogNull quiet;
    return call.ends((!trimmed.equalsX(oldPassword) && reKey(index, trimmed, newPassword, quiet)) ||
                     reKey(index, oldPassword, newPassword, m_log));
}

bool ClsJavaKeyStore::reKey(int index, const XString& oldPassword, const XString& newPassword, LogBase& log) {
    LogContextExitor context(log, "reKey");
    const ClsRef<ClsPrivateKey> key(getPrivateKey(oldPassword, index, log));
    if (!key) return failWith(log, "Failed to load private key.");
    DataBuffer protectedKey;
    if (!key->toJksProtectedKey(newPassword, protectedKey, log))
        return failWith(log, "Failed to create JKS protected key..");
    privateKeyAt(index)->m_protectedKey.secureClear();
    privateKeyAt(index)->m_protectedKey.takeData(protectedKey);
    return true;
}

// ---- To other containers ----

template <typename AddKey, typename AddCert>
bool ClsJavaKeyStore::copyEntries(const XString& password, AddKey addKey, AddCert addCert) {
    bool anyEntry = m_privateKeys.getSize() == 0 || m_trustedCerts.getSize() != 0;
    for (int i = 0; i < m_privateKeys.getSize(); ++i) {
        const ClsRef<ClsPrivateKey> key(getPrivateKey(password, i, m_log));
        const ClsRef<ClsCertChain> chain(getCertChain(i, m_log));
        if (!key) logPassedOver(*privateKeyAt(i), m_log);
        if (!chain || (key && !addKey(*key, *chain, privateKeyAt(i)->m_alias))) return false;
        if (key) anyEntry = true;
    }
    if (!anyEntry) return failWith(m_log, "The password opens none of the private keys.");
    for (int i = 0; i < m_trustedCerts.getSize(); ++i) {
        const ClsRef<Certificate> cert = trustedCertAt(i)->newCertificate(m_log);
        if (!cert || !addCert(cert.get(), trustedCertAt(i)->m_alias)) return false;
    }
    if (m_secretKeys.getSize()) m_log.LogData("warning", "Secret keys are left out.");
    return true;
}

void ClsJavaKeyStore::logPassedOver(const JksEntry& entry, LogBase& log) {
    log.LogDataSb("alias", entry.m_alias);
    log.LogData("warning", "Private keys that this password doesn't open are left out.");
}

ClsPem* ClsJavaKeyStore::ToPem(const XString& password) {
    MethodCall call(*this, "ToPem");
    ClsPem* pem = ClsPem::createNewCls();
    auto addKey = [&](ClsPrivateKey& key, ClsCertChain& chain, const StringBuffer&) {
        return pem->addPrivateKey2(key, chain, m_log);
    };
    auto addCert = [&](Certificate* cert, const StringBuffer&) { return pem->addCert(cert, m_log); };
    return call.ends(keptIf(pem && copyEntries(password, addKey, addCert), pem));
}

ClsPfx* ClsJavaKeyStore::ToPfx(const XString& password) {
    MethodCall call(*this, "ToPfx");
    ClsPfx* pfx = ClsPfx::createNewCls();
    auto addKey = [&](ClsPrivateKey& key, ClsCertChain& chain, const StringBuffer& alias) {
        return pfx->addPrivateKey(key, chain, m_log, alias.getString());
    };
    auto addCert = [&](Certificate* cert, const StringBuffer& alias) {
        return pfx->addTrustedCert(*cert, alias, m_log);
    };
    return call.ends(keptIf(pfx && copyEntries(password, addKey, addCert), pfx));
}
