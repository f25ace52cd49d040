#include "pki/store/CertMgr.h"

#include <memory>
#include <new>
#include <utility>

#include "core/codings/ContentCoding.h"
#include "core/files/FileSys.h"
#include "core/log/LogNull.h"
#include "crypto/cipher/EasyAes.h"
#include "pki/store/CertMgrEntry.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/ZelvaneX509.h"
#include "xml/XmlHandle.h"

static constexpr int kAesBits = 256;

const char* CertMgr::m_defaultMasterPassword = "redizuz";

CertMgr::CertMgr() { m_entries.m_ownsObjects = true; }

CertMgr::~CertMgr() {
    if (m_document) m_document->deleteSelf();
}

CertMgr* CertMgr::createRcNew_refcount1() {
    auto* vault = new (std::nothrow) CertMgr;
    if (!vault) return nullptr;
    vault->incRefCount();
    LogNull quiet;
    vault->setMasterPassword(m_defaultMasterPassword, quiet);
    if (ClsXml* document = vault->m_document = ClsXml::createNewCls()) {
        document->put_TagUtf8("vault");
        document->put_EncodingUtf8("utf-8");
        if (document->appendNewChild2("certFiles", "") && document->appendNewChild2("pfxFiles", "")) return vault;
    }
    vault->decRefCount();
    return nullptr;
}

// ---- Secrets ----

void CertMgr::setMasterPassword(const char* utf8, LogBase& log) {
    CritSecExitor lock(this);
    if (utf8) m_masterPassword.setSecString(m_passwordKey, utf8, log);
}

bool CertMgr::getMasterPassword(StringBuffer& out, LogBase& log) {
    CritSecExitor lock(this);
    return m_masterPassword.getSecString(m_passwordKey, out, log);
}

bool CertMgr::encrypt(const DataBuffer& secret, StringBuffer& base64, LogBase& log) {
    if (secret.empty()) return true;
    StringBuffer password;
    DataBuffer encrypted;
    return getMasterPassword(password, log) &&
           EasyAes::encryptData(kAesBits, password.getString(), DataBuffer(), secret.getData2(), secret.getSize(),
                                encrypted, log) &&
           ContentCoding::encodeBase64_noCrLf(encrypted.getData2(), encrypted.getSize(), base64);
}

bool CertMgr::findPrivateKeyInner(const Entry* entry, DataBuffer& keyDer, LogBase& log) {
    LogContextExitor context(log, "findPrivateKeyInner");
    keyDer.m_secure = true;
    keyDer.secureClear();
    if (!entry || !entry->hasPrivateKey()) {
        if (log.m_verboseLogging) log.LogInfo("Key not found in hash map.");
        return false;
    }
    StringBuffer password;
    DataBuffer encrypted;
    const bool decrypted =
        getMasterPassword(password, log) &&
        ContentCoding::decodeBase64ToDb(entry->encryptedKey.getString(), entry->encryptedKey.getSize(), encrypted) &&
        EasyAes::decryptData(kAesBits, password.getString(), DataBuffer(), encrypted.getData2(), encrypted.getSize(),
                             keyDer, log);
    const BerSlice key = BerSlice(keyDer).as(BerSlice::kSequence);
    if (!decrypted || !key.isLast() || !key.isWellFormed()) {
        keyDer.secureClear();
        return failWith(log, "Failed to decrypt the private key. The master password may be wrong.");
    }
    if (log.m_verboseLogging) log.LogInfo("Key found!");
    return true;
}

// ---- The document ----

bool CertMgr::takeDocument(ClsXml& document, LogBase& log) {
    // The parser takes anything, and what isn't a vault mustn't take the place of one.
    if (!document.tagEquals("vault")) return failWith(log, "This is not the XML of a certificate vault.");
    CritSecExitor lock(this);
    m_document->takeXml(document);
    for (int i = 0; i < m_entries.getSize(); ++i) entryAt(i)->inDocument = false;
    return initializeHashMaps(log);
}

bool CertMgr::loadXml(const XString& xml, LogBase& log) {
    LogContextExitor context(log, "CertMgrLoadXml");
    ClsXml document;
    return document.loadWhole(xml.getUtf8Sb(), true, log) && takeDocument(document, log);
}

bool CertMgr::loadXmlFile(const char* path, LogBase& log) {
    LogContextExitor context(log, "CertMgrLoadXmlFile");
    ClsXml document;
    DataBuffer bytes;
    StringBuffer trimmedPath(path);
    trimmedPath.trim2();
    if (bytes.loadFileUtf8(trimmedPath.getString(), &log) && document.loadWhole(bytes, log) &&
        takeDocument(document, log))
        return true;
    log.LogDataSb("failedPath", trimmedPath);
    return false;
}

bool CertMgr::saveXmlFile(const XString& path, LogBase& log) const {
    CritSecExitor lock(this);
    XString target(path.getUtf8());
    StringBuffer xml;
    target.trim2();
    m_document->put_EncodingUtf8("utf-8");
    return m_document->getXml(false, xml) && FileSys::writePrivateFile(target, xml.getString(), xml.getSize(), &log);
}

bool CertMgr::getXml(XString& out, LogBase&) const {
    CritSecExitor lock(this);
    out.clear();
    return m_document->getXml(false, out.getUtf8Sb_rw());
}

void CertMgr::logCertsWithPrivateKeys(LogBase& log) const {
    LogContextExitor context(log, "certsWithPrivateKeys");
    CritSecExitor lock(this);
    const XmlHandle sources(m_document->findChild("pfxFiles"));
    if (!sources) log.LogInfo("No PFX files loaded into CertMgr");
    if (sources && !sources->get_NumChildren()) log.LogInfo("Number of loaded PFX files is zero.");
    for (int i = 0; sources && i < sources->get_NumChildren(); ++i) {
        LogContextExitor sourceContext(log, "Pfx");
        const XmlHandle source(sources->getChild(i)), certs(source ? source->findChild("certs") : nullptr);
        for (int j = 0; certs && j < certs->get_NumChildren(); ++j) {
            const XmlHandle cert(certs->getChild(j));
            if (!cert || !cert->hasChildWithTag("encryptedPrivKey")) continue;
            LogContextExitor certContext(log, "cert");
            StringBuffer text;
            if (cert->getChildContentUtf8("subject|Serial", text, false)) log.LogDataSb("serialNum", text);
            if (cert->getChildContentUtf8("issuer|CN", text, false)) log.LogDataSb("issuerCN", text);
        }
    }
}

// ---- Indexing ----

static StringBuffer childText(const ClsXml& element, const char* tagPath) {
    StringBuffer text;
    element.getChildContentUtf8(tagPath, text, false);
    text.trim2();
    return text;
}

bool CertMgr::link(Index index, const char* text, Entry& entry, Winner winner) {
    StringBuffer key;
    key.appendChar(index);
    key.append(text);
    if (auto* held = static_cast<Link*>(m_links.hashLookupSb(key))) {
        if (winner == kLastWins) held->entry = &entry;
        return true;
    }
    auto* added = new (std::nothrow) Link;
    if (added) added->entry = &entry;
    if (added && m_links.hashInsertSb(key, added)) return true;
    ZelvaneObject::deleteObject(added);
    return false;
}

// May be repeated, as when the private key comes later.
bool CertMgr::linkEntry(Entry& entry) {
    const StringBuffer subject = childText(*entry.element, "subjectDN");
    const StringBuffer keyId = childText(*entry.element, "subjectKeyIdentifier");
    if (!lookUp(kBySubject, subject.getString()) && !m_subjects.appendPtr(&entry)) return false;
    bool ok = link(kBySubject, subject.getString(), entry, kFirstWins);
    if (keyId.getSize()) ok = ok && link(kByKeyId, keyId.getString(), entry, kFirstWins);
    if (keyId.getSize() && entry.hasPrivateKey()) ok = ok && link(kKeyByKeyId, keyId.getString(), entry, kLastWins);

    ExtPtrArraySb addresses;
    addresses.m_ownsObjects = true;
    childText(*entry.element, "email").split(addresses, ',', true, false);
    for (int i = 0; i < addresses.getSize(); ++i) ok = ok && link(kByEmail, addresses.strAt(i), entry, kLastWins);
    return ok;
}

// Takes the handle over.
bool CertMgr::hashCert(ClsXml* element, LogBase& log) {
    LogContextExitor context(log, "hashCert2");
    XmlHandle handle(element);
    std::unique_ptr<Entry> owner(new (std::nothrow) Entry);
    Entry* const entry = owner.get();
    if (!entry || !handle) return false;
    entry->element = handle.release();
    entry->encryptedKey = childText(*element, "encryptedPrivKey");
    StringBuffer vaultKey = childText(*element, "subject|Serial");
    if (!vaultKey.getSize()) return failWith(log, "Failed to get certificate serial number");
    if (!element->hasChildWithTag("subjectDN")) return failWith(log, "Failed to get certificate subject DN");
    if (!element->hasChildWithTag("issuerDN")) return failWith(log, "Failed to get certificate issuer DN");
    vaultKey.canonicalizeHexString();
    vaultKey.append2(":", childText(*element, "issuer|CN").getString());
    if (log.m_verboseLogging) {
        log.LogDataSb("CommonName", childText(*element, "subject|CN"));
        log.LogDataSb("ValidFrom", childText(*element, "validFromUTC"));
        log.LogDataSb("ValidTo", childText(*element, "validToUTC"));
        log.LogDataSb("certHashEntryA", vaultKey);
        log.LogInfo(entry->hasPrivateKey() ? "This certificate has a private key."
                                           : "This certificate does not have a private key.");
    }

    Entry* first = lookUp(kByVaultKey, vaultKey.getString());
    const ZelvaneX509* x509 = first ? entry->x509(log) : nullptr;
    if (Entry* held = x509 ? lookUpCert(*x509, log) : nullptr) {
        if (!held->inDocument || entry->hasPrivateKey()) std::swap(held->element, entry->element);
        if (entry->hasPrivateKey()) held->encryptedKey = entry->encryptedKey;
        held->inDocument = true;
        return linkEntry(*held);
    }
    if (!m_entries.appendPtr(entry)) return false;
    owner.release();
    if (first) entry->nextWithVaultKey = std::exchange(first->nextWithVaultKey, entry);
    return link(kByVaultKey, vaultKey.getString(), *entry, kFirstWins) && linkEntry(*entry);
}

bool CertMgr::hashChildren(const ClsXml& parent, LogBase& log) {
    bool ok = true;
    for (int i = 0; i < parent.get_NumChildren(); ++i) ok = hashCert(parent.getChild(i), log) && ok;
    return ok;
}

bool CertMgr::initializeHashMaps(LogBase& log) {
    LogContextExitor context(log, "initializeHashMaps");
    bool ok = true;
    if (const XmlHandle sources(m_document->findChild("pfxFiles")); sources) {
        LogContextExitor section(log, "pfxFiles");
        for (int i = 0; i < sources->get_NumChildren(); ++i) {
            LogContextExitor sourceContext(log, "hashPfx");
            const XmlHandle source(sources->getChild(i)), certs(source ? source->findChild("certs") : nullptr);
            if (certs) log.LogDataLong("numCerts2", certs->get_NumChildren());
            ok = certs && hashChildren(*certs, log) && ok;
        }
    }
    LogContextExitor section(log, "certFiles");
    const XmlHandle certs(m_document->findChild("certFiles"));
    return (!certs || hashChildren(*certs, log)) && ok;
}

// ---- Adding ----

bool CertMgr::storePrivateKey(const _zvPublicKey& key, ClsXml& element, LogBase& log) {
    DataBuffer der;
    StringBuffer encrypted;
    if (!key.toPrivKeyDer(true, der, log) || !encrypt(der, encrypted, log)) return false;
    if (log.m_verboseLogging) log.LogInfo("Got encrypted private key.");
    return element.updateChildContent("encryptedPrivKey", encrypted.getString());
}

static bool describe(const ZelvaneX509& x509, const XString& subject, ClsXml& element, LogBase& log) {
    XString text;
    if (!x509.getDN(ZelvaneX509::kIssuer, ZelvaneX509::kValuesOnly, text, log))
        return failWith(log, "Failed to get issuer DN");
    if (!element.appendNewChild2("subjectDN", subject.getUtf8()) ||
        !element.appendNewChild2("issuerDN", text.getUtf8()))
        return false;
    LogNull quiet;
    if (x509.getEmailAddress(text, quiet) && !(text.toLowerCase() && element.appendNewChild2("email", text.getUtf8())))
        return false;
    return x509.toXmlInfo(element, log);
}

bool CertMgr::importZelvaneX509(ClsXml& parent, const ZelvaneX509& x509, const _zvPublicKey* key, LogBase& log) {
    LogContextExitor context(log, "importZelvaneX509");
    XString subject;
    if (!x509.getDN(ZelvaneX509::kSubject, ZelvaneX509::kValuesOnly, subject, log))
        return failWith(log, "Failed to get subject DN");
    if (Entry* held = lookUpCert(x509, log); held && held->inDocument) {
        log.LogDataX("certAlreadyCached", subject);
        if (!key || held->element->hasChildWithTag("encryptedPrivKey")) return true;
        if (!storePrivateKey(*key, *held->element, log)) return false;
        held->encryptedKey = childText(*held->element, "encryptedPrivKey");
        return linkEntry(*held);
    }
    log.LogDataX("cachingCert", subject);
    XmlHandle element(parent.newChild("cert", ""));
    if (!element) return false;
    if (x509.serialNumber().contentSize() && describe(x509, subject, *element, log) &&
        (!key || storePrivateKey(*key, *element, log)))
        return hashCert(element.release(), log);
    element->RemoveFromTree();  // half an element would make every later load fail
    return false;
}

bool CertMgr::importCertificate(Certificate* cert, LogBase& log) {
    if (!cert) return false;
    _zvPublicKey key;
    const bool hasKey = cert->getPrivateKey(key);
    CritSecExitor lock(this);
    const XmlHandle section(m_document->findChild("certFiles"));
    if (!section) return failWith(log, "No certFiles child found.");
    return importZelvaneX509(*section, cert->x509(), hasKey ? &key : nullptr, log);
}

// What is left is indexed anew: another certificate may have to take the place of the one that goes.
bool CertMgr::removeCertificate(const Certificate& cert, LogBase& log) {
    CritSecExitor lock(this);
    const Entry* const gone = lookUpCert(cert.x509(), log);
    if (!gone) return false;
    gone->element->RemoveFromTree();
    ExtPtrArray entries;
    entries.m_ownsObjects = true;
    entries.transferPtrs(m_entries);
    m_subjects.removeAll();
    m_links.hashClear();
    m_numSearched.hashClear();
    bool ok = true;
    for (int i = 0; i < entries.getSize(); ++i) {
        auto& entry = *static_cast<Entry*>(entries.elementAt(i));
        if (&entry == gone) continue;
        ok = hashCert(std::exchange(entry.element, nullptr), log) && ok;
        if (m_entries.getSize()) entryAt(m_entries.getSize() - 1)->inDocument = entry.inDocument;
    }
    return ok;
}

// The element for the certificates of a PFX or PEM file; the caller releases it.
ClsXml* CertMgr::newSource(const char* password, LogBase& log) {
    const XmlHandle section(m_document->findChild("pfxFiles"));
    if (!section) {
        log.LogError("No pfxFiles child found.");
        return nullptr;
    }
    DataBuffer secret;
    secret.m_secure = true;
    StringBuffer encrypted;
    if (!secret.appendStr(password ? password : "") || !encrypt(secret, encrypted, log)) return nullptr;
    const XmlHandle source(section->newChild("pfx", ""));
    const bool ok = source && source->appendNewChild2("encryptedPassword", encrypted.getString());
    ClsXml* certs = ok ? source->newChild("certs", "") : nullptr;
    if (!certs) log.LogError("Failed to create 'certs' node");
    return certs;
}
