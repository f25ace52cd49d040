#pragma once

#include <atomic>

#include "core/base/ClsBase.h"
#include "core/containers/ExtPtrArray.h"
#include "pki/store/SystemCertsHolder.h"

class Certificate;
class ClsBinData;
class ClsCert;
class ClsCertChain;
class ClsPem;
class ClsPfx;
class ClsPrivateKey;
class ClsStringBuilder;
class ClsXmlCertVault;
class JksEntry;
class JksPrivateKey;
class JksSecretKey;
class JksTrustedCert;

// A Java key store, JKS or JCEKS: trusted certificates, private keys with their chains, and secret keys, each kind in a
// list of its own. The store's password only makes the digest at the file's end; each key has its own, and stays
// encrypted under it in memory.
//
// - Java looks aliases up in lower case and keeps one entry for each. So in a file, those that were made or changed
//   here are in lower case, and repeated ones end in "-2", "-3" and so on. In memory they stay as they are.
// - Members that return an object give the caller a reference; null means failure.
// - Members with small initials serve the rest of the library. They take the lock too, and write to the caller's log.
class ClsJavaKeyStore : public ClsBase, public SystemCertsHolder {
  public:
    ClsJavaKeyStore();
    static ClsJavaKeyStore* createNewCls();
    void dotNetDispose() override;

    int get_NumTrustedCerts() const { return sizeOf(m_trustedCerts); }
    int get_NumPrivateKeys() const { return sizeOf(m_privateKeys); }
    int get_NumSecretKeys() const { return sizeOf(m_secretKeys); }
    bool get_RequireCompleteChain() const { return m_requireCompleteChain; }
    void put_RequireCompleteChain(bool on) { m_requireCompleteChain = on; }
    bool get_VerifyKeyedDigest() const { return m_verifyKeyedDigest; }
    void put_VerifyKeyedDigest(bool on) { m_verifyKeyedDigest = on; }

    // ---- Files. A load that fails leaves the store empty. ----
    bool LoadFile(const XString& password, const XString& path);
    bool LoadBinary(const XString& password, const DataBuffer& data);
    bool LoadBd(const XString& password, ClsBinData& data);
    bool LoadEncoded(const XString& password, const XString& encoded, const XString& encoding);
    bool ToFile(const XString& password, const XString& path);
    bool ToBinary(const XString& password, DataBuffer& out);
    bool ToEncodedString(const XString& password, const XString& encoding, XString& out);

    // ---- Adding ----
    bool AddTrustedCert(ClsCert& cert, const XString& alias);
    bool AddPrivateKey(ClsCert& cert, const XString& alias, const XString& password);
    bool AddPfx(ClsPfx& pfx, const XString& alias, const XString& password);
    bool AddSecretKey(const XString& encoded, const XString& encoding, const XString& algorithm, const XString& alias,
                      const XString& password);
    bool UseCertVault(ClsXmlCertVault& vault);

    // ---- Getting ----
    ClsCert* GetTrustedCert(int index);
    ClsCert* FindTrustedCert(const XString& alias, bool caseSensitive);
    ClsPrivateKey* GetPrivateKey(const XString& password, int index);
    ClsPrivateKey* FindPrivateKey(const XString& password, const XString& alias, bool caseSensitive);
    ClsCertChain* GetCertChain(int index);
    ClsCertChain* FindCertChain(const XString& alias, bool caseSensitive);
    bool GetSecretKey(const XString& password, int index, const XString& encoding, XString& out);
    bool GetTrustedCertAlias(int index, XString& out);
    bool GetPrivateKeyAlias(int index, XString& out);
    bool GetSecretKeyAlias(int index, XString& out);

    // ---- Changing. Entry types: 1 a trusted certificate, 2 a private key. ----
    bool SetAlias(int entryType, int index, const XString& alias);
    bool RemoveEntry(int entryType, int index);
    bool ChangePassword(int index, const XString& oldPassword, const XString& newPassword);

    // ---- Conversions. Keys that have another password are passed over, with an error in the log. ----
    ClsPem* ToPem(const XString& password);
    ClsPfx* ToPfx(const XString& password);
    bool ToJwkSet(const XString& password, ClsStringBuilder& out);  // appends
    bool LoadJwkSet(const XString& password, ClsJsonObject& jwkSet);

    // ---- For the rest of the library ----
    bool loadJksBinary(const XString& password, const DataBuffer& file, LogBase& log);
    bool jksToDb(const XString& password, DataBuffer& out, LogBase& log) const;
    // The alias is for the first key; the others are named after their certificates.
    bool addPfx(ClsPfx& pfx, const XString& alias, const XString& password, LogBase& log);
    bool addClsPem(ClsPem& pem, const XString& alias, const XString& password,
                   LogBase& log);  // without keys, its certificates
    bool addTrustedCertificate(Certificate* cert, const XString& alias, LogBase& log);
    ClsCert* getTrustedCert(int index, LogBase& log) const;
    ClsPrivateKey* getPrivateKey(const XString& password, int index, LogBase& log) const;
    ClsCertChain* getCertChain(int index, LogBase& log) const;

  private:
    int sizeOf(const ExtPtrArray& entries) const;
    void removeAllEntries();
    bool keep(JksEntry* entry);  // takes it over
    const JksTrustedCert* trustedCertAt(int index) const;
    JksPrivateKey* privateKeyAt(int index) const;
    const JksSecretKey* secretKeyAt(int index) const;
    ExtPtrArray* listToChange(int entryType, int index);

    bool readHeader(const DataBuffer& file, unsigned int& pos, unsigned int& count, LogBase& log);
    bool readEntry(const DataBuffer& file, unsigned int& pos, LogBase& log);
    bool verifyDigest(const XString& password, const DataBuffer& file, unsigned int end, LogBase& log) const;

    bool addPrivateKey(ClsCert& cert, const XString& alias, const XString& password, LogBase& log);
    bool addPrivateKey2(ClsPrivateKey& key, ClsCertChain& chain, const XString& alias, const XString& password,
                        LogBase& log);
    bool addKeyEntry(ClsPrivateKey& key, ClsCertChain& chain, const XString& alias, const XString& password,
                     LogBase& log);
    bool trustUnderSubject(Certificate* cert, LogBase& log);
    bool addPemKeys(ClsPem& pem, const XString& alias, const XString& password, LogBase& log);
    bool addSecretKey(const XString& encoded, const XString& encoding, const XString& algorithm, const XString& alias,
                      const XString& password, LogBase& log);
    bool reKey(int index, const XString& oldPassword, const XString& newPassword, LogBase& log);

    template <typename AddKey, typename AddCert>
    bool copyEntries(const XString& password, AddKey addKey, AddCert addCert);
    static void logPassedOver(const JksEntry& entry, LogBase& log);
    bool addJwk(ClsJsonObject& jwk, const XString& password, LogBase& log);
    bool addPrivateJwk(ClsJsonObject& jwk, const XString& alias, const XString& password, LogBase& log);

    unsigned int m_version = 2;  // of the last file that was read, as the next
    bool m_isJceks = false;
    std::atomic<bool> m_verifyKeyedDigest{true};
    std::atomic<bool> m_requireCompleteChain{true};
    ExtPtrArray m_trustedCerts;  // these three own their entries
    ExtPtrArray m_privateKeys;
    ExtPtrArray m_secretKeys;
};
