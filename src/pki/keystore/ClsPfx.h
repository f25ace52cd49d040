#pragma once

#include "core/base/ClsBase.h"
#include "pki/keys/ClsPem.h"
#include "pki/pkcs/Pkcs12.h"
#include "pki/store/SystemCertsHolder.h"

class ClsXmlCertVault;

// The PFX object: private keys and certificates as a PKCS #12 file holds them. Its certificates also go into its
// repository, which never lets go of them, and which the certificate objects that it hands out share.
//
// - Members that return an object give the caller a reference; null means failure.
// - Members with small initials serve the rest of the library. They take the lock too, and write to the caller's log.
class ClsPfx : public ClsBase, public SystemCertsHolder {
  public:
    static ClsPfx* createNewCls();

    int get_NumCerts() const;
    int get_NumPrivateKeys() const;
    void get_AlgorithmId(XString& out) const { getSetting(m_contents.m_algorithmId, out); }
    void put_AlgorithmId(const XString& name) { putSetting(m_contents.m_algorithmId, name); }
    void get_Pbes2CryptAlg(XString& out) const { getSetting(m_contents.m_pbes2CryptAlg, out); }
    void put_Pbes2CryptAlg(const XString& name) { putSetting(m_contents.m_pbes2CryptAlg, name); }
    void get_Pbes2HmacAlg(XString& out) const { getSetting(m_contents.m_pbes2HmacAlg, out); }
    void put_Pbes2HmacAlg(const XString& name) { putSetting(m_contents.m_pbes2HmacAlg, name); }

    // ---- Loading replaces the contents. Pkcs12 tells of the passwords. ----
    bool LoadPfxBytes(const DataBuffer& pfx, const XString& password);
    bool LoadPfxFile(const XString& path, const XString& password);
    bool LoadPfxEncoded(const XString& encoded, const XString& encoding, const XString& password);
    bool LoadPem(const XString& pem, const XString& password);

    // ---- Writing ----
    bool ToBinary(const XString& password, DataBuffer& out);
    bool ToFile(const XString& password, const XString& path);
    bool ToEncodedString(const XString& password, const XString& encoding, XString& out);
    bool ToPem(XString& out);
    bool ToPemEx(bool extendedAttrs, bool noKeys, bool noCerts, bool noCaCerts, const XString& encryptAlg,
                 const XString& password, XString& out);
    ClsJavaKeyStore* ToJavaKeyStore(const XString& alias, const XString& password);

    // ---- Items ----
    ClsCert* GetCert(int index);
    ClsCert* FindCertByLocalKeyId(const XString& localKeyId, const XString& encoding);
    ClsPrivateKey* GetPrivateKey(int index);
    bool AddCert(ClsCert& cert, bool includeChain);
    bool AddPrivateKey(ClsPrivateKey& key, ClsCertChain& chain);
    bool GetSafeBagAttr(bool forPrivateKey, int index, const XString& name, XString& out);
    bool SetSafeBagAttr(bool forPrivateKey, int index, const XString& name, const XString& value,
                        const XString& encoding);
    bool UseCertVault(ClsXmlCertVault& vault);
    bool ImportToWindows(bool exportable, bool userProtected, bool machineKeyset, bool allowOverwriteKey,
                         bool allowExport, const XString& leafStore, const XString& intermediateStore,
                         const XString& rootStore, const XString& reserved);

    // ---- For the rest of the library ----
    Pkcs12& getPkcs12_careful() { return m_contents; }  // the caller holds this object's lock
    bool loadPfx(const DataBuffer& pfx, const XString& password, LogBase& log);
    bool loadClsPem(ClsPem& pem, LogBase& log);  // its private keys, each with its chain
    bool pfxToDb(const XString& password, DataBuffer& out, LogBase& log) const;
    bool toPem(const ClsPem::Output& output, XString& out, LogBase& log) const;
    ClsCert* getCert(int index, LogBase& log) const;
    ClsPrivateKey* getPrivateKey(int index, LogBase& log) const;
    // The chain begins with the key's own certificate, which gets the key's local id. Both get
    // the friendly name, if there is one.
    bool addPrivateKey(ClsPrivateKey& key, ClsCertChain& chain, LogBase& log, const char* name = "");
    bool addCert(ClsCert& cert, bool includeChain, LogBase& log);  // with its private key
    // Without a private key, and as one that Java trusts under that name, unless it is that of a key.
    bool addTrustedCert(Certificate& cert, const StringBuffer& name, LogBase& log);

  private:
    void getSetting(const StringBuffer& setting, XString& out) const;
    void putSetting(StringBuffer& setting, const XString& value);
    ClsCert* wrap(Certificate* cert, LogBase& log) const;
    enum class Attributes { kNew, kKept };  // of the key's bag
    bool addUnshroudedKey(const _zvPublicKey& key, Attributes attributes, ExtPtrArray& chain, LogBase& log);
    bool addWithChain(const _zvPublicKey& key, Attributes attributes, const ClsCertChain& chain, LogBase& log);
    void updateSystemCerts(int first, LogBase& log);
    bool nameEntry(bool isKey, int index, const char* name, LogBase& log);

    Pkcs12 m_contents;
};
