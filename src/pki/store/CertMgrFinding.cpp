#include <memory>

#include "core/log/LogNull.h"
#include "core/strings/chars/CStrings.h"
#include "pki/store/CertMgrEntry.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/CertificateHolder.h"
#include "pki/x509/ZelvaneX509.h"
#include "pki/x509/ZelvaneX509Holder.h"
#include "xml/XmlHandle.h"

// ---- Entries ----

static bool inflateDer(const ClsXml& cert, DataBuffer& der, LogBase& log) {
    der.clear();
    const XmlHandle compressed(cert.searchForTag(nullptr, "compressedDer"));
    return compressed && compressed->getBinaryContent(true, false, "", der, log) && !der.empty();
}

bool CertMgr::extractCertDerFromXml(const StringBuffer& certXml, DataBuffer& der, LogBase& log) {
    ClsXml cert;
    cert.loadXml(certXml, true);
    return inflateDer(cert, der, log);
}

CertMgr::Entry::~Entry() {
    if (element) element->deleteSelf();
    if (parsed) parsed->decRefCount();
}

ZelvaneX509* CertMgr::Entry::x509(LogBase& log) {
    if (parsed) return parsed;
    DataBuffer der;
    if (!inflateDer(*element, der, log)) {
        log.LogError("Certificate XML did not contain compressed DER.");
        return nullptr;
    }
    const ZelvaneX509Holder holder;
    if (!holder.getX509Ptr() || !holder.getX509Ptr()->loadX509Der(der, log)) return nullptr;
    parsed = holder.getX509Ptr();
    parsed->incRefCount();
    return parsed;
}

bool CertMgr::getDer(Entry* entry, DataBuffer& der, LogBase& log) {
    der.clear();
    return entry && entry->x509(log) && entry->parsed->getCertDer(der);
}

CertMgr::Entry* CertMgr::entryAt(int index) const { return static_cast<Entry*>(m_entries.elementAt(index)); }

CertMgr::Entry* CertMgr::lookUp(Index index, const char* text) const {
    StringBuffer key, trimmed(text);
    trimmed.trim2();  // as a document loses blanks when it is loaded
    key.appendChar(index);
    key.append(trimmed);
    const auto* found = static_cast<const Link*>(m_links.hashLookupSb(key));
    return found ? found->entry : nullptr;
}

CertMgr::Entry* CertMgr::lookUpVaultKey(const char* serialHex, const char* issuerCN, LogBase& log) const {
    StringBuffer key(serialHex), cn(issuerCN);
    cn.trim2();
    key.append2(":", cn.getString());
    if (log.m_verboseLogging) log.LogDataSb("findCert", key);
    Entry* entry = lookUp(kByVaultKey, key.getString());
    return !entry && key.beginsWith("00") ? lookUp(kByVaultKey, key.getString() + 2) : entry;
}

CertMgr::Entry* CertMgr::lookUpCert(const ZelvaneX509& x509, LogBase& log) const {
    XString serial, issuerCN;
    x509.get_SubjectSerial(serial);
    x509.get_IssuerCN(issuerCN, log);
    Entry* entry = lookUpVaultKey(serial.getUtf8(), issuerCN.getUtf8(), log);
    while (entry && !(entry->x509(log) && entry->parsed->der().equals(x509.der()))) entry = entry->nextWithVaultKey;
    return entry;
}

CertificateHolder* CertMgr::newHolder(Entry* entry, bool withKey, LogBase& log) {
    CertificateHolder* holder = entry ? CertificateHolder::createFromZelvaneX509(entry->x509(log), log) : nullptr;
    DataBuffer keyDer;
    if (holder && withKey && entry->hasPrivateKey() && findPrivateKeyInner(entry, keyDer, log))
        holder->getCertPtr(log)->setPrivateKeyDer2(keyDer, log);
    return holder;
}

// ---- By number ----

int CertMgr::getNumEntries() const {
    CritSecExitor lock(this);
    return m_entries.getSize();
}

CertificateHolder* CertMgr::getEntryCert(int index, LogBase& log) {
    CritSecExitor lock(this);
    return newHolder(entryAt(index), true, log);
}

int CertMgr::getNumCerts() const {
    CritSecExitor lock(this);
    return m_subjects.getSize();
}

CertificateHolder* CertMgr::getNthCert(int index, LogBase& log) {
    CritSecExitor lock(this);
    return newHolder(static_cast<Entry*>(m_subjects.elementAt(index)), true, log);
}

bool CertMgr::getDerAndKey(Entry* entry, DataBuffer& der, DataBuffer& keyDer, LogBase& log) {
    findPrivateKeyInner(entry, keyDer, log);
    return getDer(entry, der, log);
}

bool CertMgr::getNthCertDer(int index, DataBuffer& der, DataBuffer& keyDer, LogBase& log) {
    CritSecExitor lock(this);
    return getDerAndKey(static_cast<Entry*>(m_subjects.elementAt(index)), der, keyDer, log);
}

// ---- By name and identifier ----

CertificateHolder* CertMgr::findBySubjectDN(const char* subjectDN, LogBase& log) {
    CritSecExitor lock(this);
    return newHolder(lookUp(kBySubject, subjectDN), true, log);
}

CertificateHolder* CertMgr::findCertByEmailAddress(const XString& address, LogBase& log) {
    XString lowerCase;
    lowerCase.copyFromX(address);
    lowerCase.toLowerCase();
    CritSecExitor lock(this);
    return newHolder(lookUp(kByEmail, lowerCase.getUtf8()), true, log);
}

CertMgr::Entry* CertMgr::lookUpIssuer(const ZelvaneX509* x509, LogBase& log) const {
    XString issuer;
    return x509 && x509->getDN(ZelvaneX509::kIssuer, ZelvaneX509::kValuesOnly, issuer, log)
               ? lookUp(kBySubject, issuer.getUtf8())
               : nullptr;
}

CertificateHolder* CertMgr::findIssuer(const Certificate& cert, LogBase& log) {
    CritSecExitor lock(this);
    return newHolder(lookUpIssuer(cert.getX509Ptr(), log), false, log);
}

bool CertMgr::findIssuerDer(const Certificate& cert, DataBuffer& der, LogBase& log) {
    CritSecExitor lock(this);
    return getDer(lookUpIssuer(cert.getX509Ptr(), log), der, log);
}

bool CertMgr::findIssuerBySubjectDN_der(const char* subjectDN, DataBuffer& der, LogBase& log) {
    CritSecExitor lock(this);
    Entry* entry = lookUp(kBySubject, subjectDN);
    return getDer(lookUpIssuer(entry ? entry->x509(log) : nullptr, log), der, log);
}

bool CertMgr::findBySubjectDN_der(const char* subjectDN, DataBuffer& der, LogBase& log) {
    CritSecExitor lock(this);
    return getDer(lookUp(kBySubject, subjectDN), der, log);
}

bool CertMgr::findBySubjectDN_der2(const char* subjectDN, DataBuffer& der, DataBuffer& keyDer, LogBase& log) {
    CritSecExitor lock(this);
    return getDerAndKey(lookUp(kBySubject, subjectDN), der, keyDer, log);
}

bool CertMgr::findCertDer(const char* serialHex, const char* issuerCN, DataBuffer& der, LogBase& log) {
    CritSecExitor lock(this);
    return getDer(lookUpVaultKey(serialHex, issuerCN, log), der, log);
}

bool CertMgr::findCertDerBySubjectKeyId(const char* base64, DataBuffer& der, LogBase& log) {
    CritSecExitor lock(this);
    return getDer(lookUp(kByKeyId, base64), der, log);
}

bool CertMgr::findCert(const char* serialHex, const char* issuerCN, StringBuffer& certXml, LogBase& log) const {
    CritSecExitor lock(this);
    certXml.clear();
    const Entry* entry = lookUpVaultKey(serialHex, issuerCN, log);
    return entry && entry->element->getXml2(certXml);
}

bool CertMgr::findCertBySubjectKeyId(const char* base64, StringBuffer& certXml) const {
    CritSecExitor lock(this);
    certXml.clear();
    const Entry* entry = lookUp(kByKeyId, base64);
    return entry && entry->element->getXml2(certXml);
}

// ---- By what only the certificate tells ----

// Beside the parts of a subject.
static const char kSerial[] = "#serial", kThumbprint[] = "#thumbprint";

static bool getSearchedText(ZelvaneX509* x509, const char* what, XString& out) {
    LogNull quiet;
    if (!x509) return false;
    if (!zvStrCmp(what, kSerial)) return x509->get_SubjectSerial(out);
    if (!zvStrCmp(what, kThumbprint)) return x509->get_Sha1ThumbprintX(out);
    const std::unique_ptr<CertificateHolder> holder(CertificateHolder::createFromZelvaneX509(x509, quiet));
    return holder && holder->getCertPtr(quiet)->getSubjectPart(what, out, quiet);
}

// Each kind of search has an index, which grows as far as a search has had to look.
CertificateHolder* CertMgr::search(const char* what, const char* value, LogBase& log) {
    auto keyOf = [what](const char* text) {
        StringBuffer key(what);
        key.append3("=[", text, "]");
        return key;
    };
    CritSecExitor lock(this);
    const StringBuffer wanted = keyOf(value);
    StringBuffer count;
    m_numSearched.hashLookupString(what, count);
    int next = count.intValue();
    for (; !lookUp(kBySearch, wanted.getString()) && next < m_entries.getSize(); ++next) {
        Entry& entry = *entryAt(next);
        XString text;
        if (getSearchedText(entry.x509(log), what, text) &&
            !link(kBySearch, keyOf(text.getUtf8()).getString(), entry, kFirstWins))
            return nullptr;
    }
    count.clear();
    count.append(next);
    m_numSearched.hashInsertString(what, count.getString());
    return newHolder(lookUp(kBySearch, wanted.getString()), true, log);
}

CertificateHolder* CertMgr::findBySubjectPart_iter(const char* part, const XString& value, LogBase& log) {
    return part ? search(part, value.getUtf8(), log) : nullptr;
}

CertificateHolder* CertMgr::findBySerial_iter(const XString& serialHex, LogBase& log) {
    return search(kSerial, serialHex.getUtf8(), log);
}

CertificateHolder* CertMgr::findByThumbprint_iter(const XString& sha1Hex, LogBase& log) {
    StringBuffer hex(sha1Hex.getUtf8());
    hex.removeFws();
    hex.canonicalizeHexString();
    hex.toUpperCase();
    return search(kThumbprint, hex.getString(), log);
}

// ---- Private keys ----

bool CertMgr::findPrivateKey(const char* serialHex, const char* issuerCN, DataBuffer& keyDer, LogBase& log) {
    CritSecExitor lock(this);
    const Entry* entry = lookUpVaultKey(serialHex, issuerCN, log);
    while (entry && !entry->hasPrivateKey()) entry = entry->nextWithVaultKey;
    return findPrivateKeyInner(entry, keyDer, log);
}

bool CertMgr::findPrivateKeyBySubjectKeyId(const char* base64, DataBuffer& keyDer, LogBase& log) {
    CritSecExitor lock(this);
    if (log.m_verboseLogging) log.LogData("findPrivateKeyBySubjectId", base64);
    return findPrivateKeyInner(lookUp(kKeyByKeyId, base64), keyDer, log);
}

bool CertMgr::findPrivateKeyBySubjectDN(const char* subjectDN, DataBuffer& keyDer, LogBase& log) {
    CritSecExitor lock(this);
    return findPrivateKeyInner(lookUp(kBySubject, subjectDN), keyDer, log);
}

bool CertMgr::findPrivateKeyX509(const ZelvaneX509& x509, DataBuffer& keyDer, LogBase& log) {
    CritSecExitor lock(this);
    return findPrivateKeyInner(lookUpCert(x509, log), keyDer, log);
}
