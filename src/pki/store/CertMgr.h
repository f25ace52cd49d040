#pragma once

#include "core/base/RefCountedObject.h"
#include "core/buffers/DataBuffer.h"
#include "core/buffers/zvSecureString.h"
#include "core/containers/_zvHashMap.h"
#include "core/containers/ExtPtrArray.h"

class _zvPublicKey;
class Certificate;
class CertificateHolder;
class ClsPem;
class ClsXml;
class LogBase;
class Pkcs12;
class StringBuffer;
class XString;
class ZelvaneX509;

// A vault: certificates and private keys in one XML document, which applications save and load again.
//
//   <vault><certFiles><cert>…</cert></certFiles>
//          <pfxFiles><pfx><encryptedPassword>…</encryptedPassword><certs><cert>…</cert></certs></pfx></pfxFiles></vault>
//
// - Keys and passwords are encrypted under the master password, which is set before anything is added or looked up.
// - A load replaces the document, but what was there before is still found.
// - Holders that it returns are the caller's, each with a new Certificate; null means that there is none. Outputs are
//   replaced. Names are texts without tags; serial numbers are in upper case.
// - Threads may share it.
class CertMgr : public RefCountedObject {
  public:
    ~CertMgr() override;
    static CertMgr* createRcNew_refcount1();  // null when memory is short

    // What a new vault begins with. It is no secret, but stored vaults depend on it.
    static const char* m_defaultMasterPassword;
    void setMasterPassword(const char* utf8, LogBase& log);  // null is ignored
    bool getMasterPassword(StringBuffer& out, LogBase& log);

    // ---- The document. A load is also false when a part of it can't be used. ----
    bool loadXml(const XString& xml, LogBase& log);
    bool loadXmlFile(const char* path, LogBase& log);
    bool saveXmlFile(const XString& path, LogBase& log) const;  // a new file is its owner's alone
    bool getXml(XString& out, LogBase& log) const;

    // ---- Adding. Where `primary` isn't null, it gets a certificate of the source that has its private key. ----
    bool importCertificate(Certificate* cert, LogBase& log);
    bool importPfxFile2(const char* path, const char* password, CertificateHolder** primary, LogBase& log);
    bool importPfxData(const DataBuffer& pfx, const char* password, CertificateHolder** primary, LogBase& log);
    bool importPkcs12(Pkcs12& pkcs12, const char* password, CertificateHolder** primary, LogBase& log);
    // A text without "-----BEGIN" is a path for the first, and never for the second.
    bool importPemFile2(const XString& pemOrPath, const char* password, CertificateHolder** primary, LogBase& log);
    bool importPemText(const char* pem, const char* password, CertificateHolder** primary, LogBase& log);
    bool removeCertificate(const Certificate& cert, LogBase& log);  // with its private key; false when it isn't there

    // ---- Every certificate, with its private key ----
    int getNumEntries() const;
    CertificateHolder* getEntryCert(int index, LogBase& log);
    // The first one of each subject.
    int getNumCerts() const;
    CertificateHolder* getNthCert(int index, LogBase& log);
    bool getNthCertDer(int index, DataBuffer& der, DataBuffer& keyDer, LogBase& log);

    // ---- Finding certificates, with their private keys: the first that fits, but by e-mail the last ----
    CertificateHolder* findBySubjectDN(const char* subjectDN, LogBase& log);
    CertificateHolder* findCertByEmailAddress(const XString& address, LogBase& log);
    CertificateHolder* findBySubjectPart_iter(const char* part, const XString& value, LogBase& log);
    CertificateHolder* findBySerial_iter(const XString& serialHex, LogBase& log);
    CertificateHolder* findByThumbprint_iter(const XString& sha1Hex, LogBase& log);
    CertificateHolder* findIssuer(const Certificate& cert, LogBase& log);  // by its name; without a key

    // ---- Finding their DER, or their elements ----
    bool findBySubjectDN_der(const char* subjectDN, DataBuffer& der, LogBase& log);
    bool findBySubjectDN_der2(const char* subjectDN, DataBuffer& der, DataBuffer& keyDer, LogBase& log);
    bool findIssuerBySubjectDN_der(const char* subjectDN, DataBuffer& der, LogBase& log);
    bool findIssuerDer(const Certificate& cert, DataBuffer& der, LogBase& log);
    bool findCertDer(const char* serialHex, const char* issuerCN, DataBuffer& der, LogBase& log);
    bool findCertDerBySubjectKeyId(const char* base64, DataBuffer& der, LogBase& log);
    bool findCert(const char* serialHex, const char* issuerCN, StringBuffer& certXml, LogBase& log) const;
    bool findCertBySubjectKeyId(const char* base64, StringBuffer& certXml) const;
    static bool extractCertDerFromXml(const StringBuffer& certXml, DataBuffer& der, LogBase& log);

    // ---- Finding private keys, in their traditional DER. False under a wrong master password. ----
    bool findPrivateKey(const char* serialHex, const char* issuerCN, DataBuffer& keyDer, LogBase& log);
    bool findPrivateKeyBySubjectKeyId(const char* base64, DataBuffer& keyDer, LogBase& log);
    bool findPrivateKeyBySubjectDN(const char* subjectDN, DataBuffer& keyDer, LogBase& log);
    bool findPrivateKeyX509(const ZelvaneX509& x509, DataBuffer& keyDer, LogBase& log);

    void logCertsWithPrivateKeys(LogBase& log) const;

  private:
    struct Entry;
    struct Link;
    enum Index : char {
        kByVaultKey = 'v',
        kByKeyId = 'k',
        kKeyByKeyId = 'K',  // the last one with a private key
        kBySubject = 'n',
        kByEmail = 'e',
        kBySearch = 's',
    };

    CertMgr();

    // The caller of these holds the lock.
    bool takeDocument(ClsXml& document, LogBase& log);
    bool initializeHashMaps(LogBase& log);
    bool hashChildren(const ClsXml& parent, LogBase& log);
    bool hashCert(ClsXml* element, LogBase& log);
    bool linkEntry(Entry& entry);
    enum Winner { kFirstWins, kLastWins };  // of the entries that have the same text
    bool link(Index index, const char* text, Entry& entry, Winner winner);
    ClsXml* newSource(const char* password, LogBase& log);
    bool importZelvaneX509(ClsXml& parent, const ZelvaneX509& x509, const _zvPublicKey* key, LogBase& log);
    bool storePrivateKey(const _zvPublicKey& key, ClsXml& element, LogBase& log);
    bool importPem(ClsPem& pem, const char* password, CertificateHolder** primary, LogBase& log);
    bool encrypt(const DataBuffer& secret, StringBuffer& base64, LogBase& log);
    bool findPrivateKeyInner(const Entry* entry, DataBuffer& keyDer, LogBase& log);

    Entry* entryAt(int index) const;
    Entry* lookUp(Index index, const char* text) const;
    Entry* lookUpVaultKey(const char* serialHex, const char* issuerCN, LogBase& log) const;
    Entry* lookUpCert(const ZelvaneX509& x509, LogBase& log) const;
    Entry* lookUpIssuer(const ZelvaneX509* x509, LogBase& log) const;
    static bool getDer(Entry* entry, DataBuffer& der, LogBase& log);
    bool getDerAndKey(Entry* entry, DataBuffer& der, DataBuffer& keyDer, LogBase& log);
    CertificateHolder* newHolder(Entry* entry, bool withKey, LogBase& log);
    CertificateHolder* search(const char* what, const char* value, LogBase& log);

    ClsXml* m_document = nullptr;  // one reference
    DataBuffer m_passwordKey;
    zvSecureString m_masterPassword;
    ExtPtrArray m_entries;     // in the order in which they came
    ExtPtrArray m_subjects;    // the first of them for each subject
    _zvHashMap m_links;        // an Index and a text, to the Link that leads to an entry
    _zvHashMap m_numSearched;  // for each kind of search, how many entries are in its index
};
