#pragma once

#include "core/base/ClsBase.h"
#include "core/containers/ExtPtrArraySb.h"
#include "core/strings/XString.h"
#include "pki/store/SystemCertsHolder.h"

class _zvPublicKey;
class Certificate;
class ClsCert;
class ClsCertChain;
class ClsJavaKeyStore;
class ClsPfx;
class ClsPrivateKey;
class ClsPublicKey;
class ProgressEvent;
class ProgressMonitor;

// What PEM files and PKCS #7 bundles hold: private keys, public keys, certificates, requests and revocation lists, each
// kind in the order in which it came. It is the PEM reader of the whole library.
//
// - A block that can't be read makes a load false, and the others are read all the same.
// - Certificates also go into the object's repository, from which chains are built. Nothing takes them out of that.
// - Members that return an object give the caller a reference; null means failure.
// - Members with small initials serve the rest of the library. They take the lock too, and write to the caller's log.
class ClsPem : public ClsBase, public SystemCertsHolder {
  public:
    // What toPem writes.
    struct Output {
        bool extendedAttrs = false;  // bag and key attributes, and the names of certificates
        bool noKeys = false;
        bool noCerts = false;
        bool noCaCerts = false;               // of the certificates only the first
        const XString* encryptAlg = nullptr;  // as ClsPrivateKey reads it; null or empty: not encrypted
        const XString* password = nullptr;

        // What ToPemEx is asked for, which it logs. Both texts must outlive the result.
        static Output asked(bool extendedAttrs, bool noKeys, bool noCerts, bool noCaCerts, const XString& encryptAlg,
                            const XString& password, LogBase& log);
    };

    ClsPem();
    static ClsPem* createNewCls();
    bool _toString(XString& out) const override;

    bool get_AppendMode() const { return m_appendMode; }
    void put_AppendMode(bool on) { m_appendMode = on; }
    int get_NumPrivateKeys() const { return sizeOf(m_privateKeys); }
    int get_NumPublicKeys() const { return sizeOf(m_publicKeys); }
    int get_NumCerts() const { return sizeOf(m_certs); }
    int get_NumCsrs() const { return sizeOf(m_csrs); }
    int get_NumCrls() const { return sizeOf(m_crls); }
    void get_PrivateKeyFormat(XString& out) const { getFormat(m_privateKeyFormat, out); }
    void put_PrivateKeyFormat(const XString& name) { putFormat(m_privateKeyFormat, name); }
    void get_PublicKeyFormat(XString& out) const { getFormat(m_publicKeyFormat, out); }
    void put_PublicKeyFormat(const XString& name) { putFormat(m_publicKeyFormat, name); }

    // ---- Loading and writing ----
    bool LoadPem(const XString& text, const XString& password, ProgressEvent* progress);
    bool LoadPemFile(const XString& path, const XString& password, ProgressEvent* progress);
    bool LoadP7b(const DataBuffer& der, ProgressEvent* progress);
    bool LoadP7bFile(const XString& path, ProgressEvent* progress);
    bool ToPem(XString& out);
    bool ToPemEx(bool extendedAttrs, bool noKeys, bool noCerts, bool noCaCerts, const XString& encryptAlg,
                 const XString& password, XString& out);
    // These two stand with the key stores.
    ClsPfx* ToPfx();
    ClsJavaKeyStore* ToJks(const XString& alias, const XString& password);

    // ---- Items ----
    bool Clear();
    bool AddItem(const XString& itemType, const XString& encoding, const XString& encoded);
    bool GetEncodedItem(const XString& itemType, const XString& itemSubType, const XString& encoding, int index,
                        XString& out);
    bool AddPrivateKey(ClsPrivateKey& key);
    bool AddPrivateKey2(ClsPrivateKey& key, ClsCertChain& chain);
    bool AddPublicKey(ClsPublicKey& key);
    bool AddCert(ClsCert& cert, bool includeChain);
    ClsPrivateKey* GetPrivateKey(int index);
    ClsPublicKey* GetPublicKey(int index);
    ClsCert* GetCert(int index);
    bool RemovePrivateKey(int index) { return remove("RemovePrivateKey", m_privateKeys, index); }
    bool RemoveCert(int index) { return remove("RemoveCert", m_certs, index); }

    // ---- For the rest of the library: the whole. Monitors may be null. ----
    bool loadPem(const char* text, const XString& password, ProgressMonitor* monitor, LogBase& log);
    bool loadP7b(const DataBuffer& der, ProgressMonitor* monitor, LogBase& log);
    bool toPem(const Output& output, XString& out, LogBase& log) const;
    bool clearPem();

    // ---- Its items. Pointers that aren't objects are lent for as long as the item stays. ----
    _zvPublicKey* getPrivateKey(int index) const;  // with its bag attributes
    _zvPublicKey* getPublicKey(int index) const;
    Certificate* getCertificate(int index, LogBase& log) const;
    bool loadPrivateKey(int index, _zvPublicKey& out) const;  // these four copy
    bool loadPublicKey(int index, _zvPublicKey& out, LogBase& log) const;
    bool getFirstValidPrivateKey(_zvPublicKey& out) const;
    bool getFirstValidPublicKey(_zvPublicKey& out, LogBase& log) const;  // without one, the first private key
    ClsPrivateKey* getClsPrivateKey(int index, LogBase& log) const;
    // When its private key is here, the certificate itself gets that and keeps it, for all who share it.
    ClsCert* getCert(int index, LogBase& log);
    ClsCertChain* getPrivateKeyChain(int index, LogBase& log);
    bool getEncodedItem(const XString& itemType, const XString& itemSubType, const XString& encoding, int index,
                        XString& out, LogBase& log) const;
    bool addPrivateKey(ClsPrivateKey& key, LogBase& log);
    bool addPrivateKey2(ClsPrivateKey& key, ClsCertChain& chain, LogBase& log);
    bool addCert(Certificate* cert, LogBase& log);  // shares it

    // ---- Single items as toPem writes them, for other containers. These append. ----
    static bool writePrivateKey(const _zvPublicKey& key, bool traditional, const Output& output, StringBuffer& out,
                                LogBase& log);
    static bool writeCertificate(Certificate& cert, bool extendedAttrs, StringBuffer& out, LogBase& log);
    static void modifyDnForPem(XString& dn);  // "C=US, O=Us" becomes "C=US/O=Us"

  private:
    struct Block;

    int sizeOf(const ExtPtrArray& items) const;
    void getFormat(const StringBuffer& format, XString& out) const;
    void putFormat(StringBuffer& format, const XString& name);
    bool remove(const char* method, ExtPtrArray& items, int index);
    bool addItem(const StringBuffer& type, const DataBuffer& der, LogBase& log);
    static bool isPkcs1(const StringBuffer& format);  // any other is PKCS #8
    bool getItemDer(const StringBuffer& type, const StringBuffer& subType, int index, DataBuffer& der,
                    LogBase& log) const;
    // Takes the key over, which may be null, and appends it if it could be loaded.
    static bool keepKey(ExtPtrArray& keys, _zvPublicKey* key, bool loaded);

    bool addPemItem(const Block& block, const XString& password, LogBase& log);
    bool addPrivateKeyBlock(const Block& block, const XString& password, LogBase& log);
    bool addBareBase64(const char* text, LogBase& log);
    bool addPublicKeyDer(const DataBuffer& der, LogBase& log);

    bool addCertDer(const unsigned char* der, unsigned int n, const char* bagAttributes, LogBase& log);
    bool addP7bCerts(const DataBuffer& der, ProgressMonitor* monitor, LogBase& log);
    bool addChain(ClsCertChain& chain, LogBase& log);
    bool getCertDer(int index, DataBuffer& der, LogBase& log) const;
    bool writeKeys(const Output& output, StringBuffer& out, LogBase& log) const;
    bool writeCerts(const Output& output, StringBuffer& out, LogBase& log) const;
    static bool isAborted(ProgressMonitor* monitor, LogBase& log);

    std::atomic<bool> m_appendMode{false};
    ExtPtrArray m_privateKeys;  // of _zvPublicKey, as the next; all five own their elements
    ExtPtrArray m_publicKeys;
    ExtPtrArray m_certs;   // of CertificateHolder
    ExtPtrArraySb m_csrs;  // in base64, with the line ends that they came with, as the next
    ExtPtrArraySb m_crls;
    StringBuffer m_publicKeyFormat{"pkcs8"};
    StringBuffer m_privateKeyFormat{"pkcs8"};
};
