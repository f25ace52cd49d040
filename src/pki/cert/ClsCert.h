#pragma once

#include <atomic>

#include "core/base/ClsBase.h"
#include "core/strings/XString.h"
#include "pki/store/SystemCertsHolder.h"

class _zvPublicKey;
class Certificate;
class CertificateHolder;
class ClsBinData;
class ClsCertChain;
class ClsDateTime;
class ClsPrivateKey;
class ClsPublicKey;
class ClsXmlCertVault;
class ExtPtrArray;
class ExtPtrArraySb;
class ZelvaneSysTime;

// The certificate object: one Certificate or none, and the repository in which its issuers are looked for.
//
// - A load drops the certificate first and begins a new repository, which gets all that the source has.
// - Members that return an object give the caller a reference; null means failure.
// - Members with small initials serve the rest of the library. They take the lock too, and write to the caller's log.
class ClsCert : public ClsBase, public SystemCertsHolder {
  public:
    ClsCert();
    ~ClsCert() override;
    static ClsCert* createNewCls();
    bool _toString(XString& out) const override;

    // ---- Names ----
    void get_SubjectDN(XString& out);
    void get_SubjectDnRv(XString& out);
    void get_IssuerDN(XString& out);
    void get_IssuerDnRv(XString& out);
    void get_SubjectCN(XString& out) { readSubjectPart("CN", out); }
    void get_SubjectC(XString& out) { readSubjectPart("C", out); }
    void get_SubjectS(XString& out) { readSubjectPart("S", out); }
    void get_SubjectL(XString& out) { readSubjectPart("L", out); }
    void get_SubjectO(XString& out) { readSubjectPart("O", out); }
    void get_SubjectOU(XString& out) { readSubjectPart("OU", out); }
    void get_SubjectE(XString& out) { readSubjectPart("E", out); }
    void get_IssuerCN(XString& out) { readIssuerPart("CN", out); }
    void get_IssuerC(XString& out) { readIssuerPart("C", out); }
    void get_IssuerS(XString& out) { readIssuerPart("S", out); }
    void get_IssuerL(XString& out) { readIssuerPart("L", out); }
    void get_IssuerO(XString& out) { readIssuerPart("O", out); }
    void get_IssuerOU(XString& out) { readIssuerPart("OU", out); }
    void get_IssuerE(XString& out) { readIssuerPart("E", out); }
    bool GetSubjectPart(const XString& name, XString& out);
    void get_Rfc822Name(XString& out);
    void get_SubjectAlternativeName(XString& out);

    // ---- Numbers, hashes and extensions ----
    int get_CertVersion();
    void get_SerialNumber(XString& out);
    void get_SerialDecimal(XString& out);
    void get_Sha1Thumbprint(XString& out);
    void get_SubjectKeyId(XString& out);
    void get_AuthorityKeyId(XString& out);
    void get_OcspUrl(XString& out);
    bool GetSpkiFingerprint(const XString& hashAlg, const XString& encoding, XString& out);
    bool HashOf(const XString& part, const XString& hashAlg, const XString& encoding, XString& out);
    bool GetExtensionAsXml(const XString& oid, XString& out);
    bool GetExtensionAsText(const XString& oid, XString& out);

    // ---- Validity and usage ----
    void get_ValidFrom(ZelvaneSysTime& out);
    void get_ValidTo(ZelvaneSysTime& out);
    void get_ValidFromStr(XString& out);
    void get_ValidToStr(XString& out);
    ClsDateTime* GetValidFromDt();
    ClsDateTime* GetValidToDt();
    bool get_Expired();
    void get_ExtendedKeyUsage(XString& out);
    unsigned int get_IntendedKeyUsage();
    bool get_ForServerAuthentication();
    bool get_ForClientAuthentication();
    bool get_ForCodeSigning();
    bool get_ForTimeStamping();
    bool get_ForSecureEmail();

    // ---- Issuers and trust ----
    bool get_IsRoot();
    bool get_SelfSigned();
    bool get_TrustedRoot();
    bool get_SignatureVerified() { return VerifySignature(); }
    bool VerifySignature();
    ClsCert* FindIssuer();
    ClsCertChain* GetCertChain();
    bool UseCertVault(ClsXmlCertVault& vault);

    // ---- Keys ----
    bool HasPrivateKey();
    bool get_PrivateKeyExportable();
    ClsPrivateKey* ExportPrivateKey();
    ClsPublicKey* ExportPublicKey();
    bool GetPrivateKeyPem(XString& out);
    bool SetPrivateKey(ClsPrivateKey& key);
    bool SetPrivateKeyPem(const XString& pem);

    // ---- Loading ----
    bool LoadFromFile(const XString& path);
    bool LoadPem(const XString& pem);
    bool LoadFromBase64(const XString& encoded);
    bool SetFromEncoded(const XString& encoded);  // keeps the repository
    bool LoadFromBinary(const DataBuffer& data);
    bool LoadFromBinary2(const DataBuffer& data);
    bool LoadFromBd(ClsBinData& data);
    bool LoadPfxFile(const XString& path, const XString& password);
    bool LoadPfxData(const DataBuffer& data, const XString& password);
    bool LoadPfxData2(const DataBuffer& data, const XString& password);
    bool LoadPfxBd(ClsBinData& data, const XString& password);

    // ---- Writing ----
    bool GetEncoded(XString& out);
    bool ExportCertDer(DataBuffer& out);
    bool ExportCertDerBd(ClsBinData& out);  // appends
    bool ExportCertDerFile(const XString& path);
    bool SaveToFile(const XString& path);
    bool ExportCertPem(XString& out);
    bool ExportCertPemFile(const XString& path);
    bool ExportCertXml(XString& out);
    bool X509PKIPathv1(XString& out);
    bool ExportToPfxData(const XString& password, bool includeChain, DataBuffer& out);
    bool ExportToPfxBd(const XString& password, bool includeChain, ClsBinData& out);
    bool ExportToPfxFile(const XString& path, const XString& password, bool includeChain);
    bool PemFileToDerFile(const XString& inPath, const XString& outPath);

    // ---- Smart cards and tokens ----
    void get_SmartCardPin(XString& out);
    void put_SmartCardPin(const XString& pin);
    bool get_SmartCardNoDialog();
    void put_SmartCardNoDialog(bool on);
    int CheckSmartCardPin();
    bool LoadFromSmartcard(const XString& selector);
    // Tries the modules in turn, then their bare file names, until one has a token that answers to the PIN. It is that
    // in the reader, if the module tells which one that is: a wrong PIN costs one of a card's few tries.
    enum TokenSearch { kFound, kNoToken, kPinRefused, kCertNotPresent };
    TokenSearch loadFromPkcs11Lib2(const ExtPtrArraySb& paths, const char* part, const char* value, LogBase& log,
                                   const char* reader = "");

    // ---- What only Windows can answer ----
    bool get_AvoidWindowsPkAccess() const { return m_avoidWindowsPkAccess; }
    void put_AvoidWindowsPkAccess(bool on) { m_avoidWindowsPkAccess = on; }
    bool get_Revoked();
    int CheckRevoked();
    bool get_HasKeyContainer();
    bool get_MachineKeyset();
    bool get_Silent();
    void get_KeyContainerName(XString& out);
    void get_CspName(XString& out);
    bool LinkPrivateKey(const XString& containerName, bool machineKeyset, bool forSigning);
    bool LoadByCommonName(const XString& commonName);
    bool LoadByEmailAddress(const XString& emailAddress);
    bool LoadByIssuerAndSerialNumber(const XString& issuerCN, const XString& serialNumber);
    bool LoadBySubjectOid(const XString& oid, const XString& value);
    bool LoadByThumbprint(const XString& thumbprint, const XString& encoding);

    // ---- For the rest of the library: the certificate ----
    static ClsCert* createFromCert(Certificate* cert, LogBase& log);            // shares it
    static ClsCert* createFromHolder(CertificateHolder* holder, LogBase& log);  // deletes the holder; null for null
    // With the same certificate and repository. Only one of the two can close a token's session.
    ClsCert* cloneClsCert(bool transferPkcs11, LogBase& log);
    Certificate* getCertificateDoNotDelete() const;             // lent until the next load; null when there is none
    Certificate* shareCertificate() const;                      // with a reference for the caller
    bool setFromCertificate(Certificate* cert, LogBase& log);   // shares it, and adds it to the repository
    bool injectCert(Certificate* cert, LogBase& log);           // shares it
    bool injectCertH(CertificateHolder* holder, LogBase& log);  // takes the holder over
    void clearCert(LogBase& log);
    bool loadFromBinary(const DataBuffer& data, LogBase& log);
    bool loadPfxData(const DataBuffer& data, const XString& password, LogBase& log);
    bool exportCertDer(DataBuffer& out, LogBase& log) const;  // appends
    bool exportToPfx(DataBuffer& out, const XString& password, bool includeChain, LogBase& log);
    bool getSubjectDn(int mode, bool reversed, XString& out, LogBase& log) const;  // modes as in DistinguishedName
    bool getIssuerDn(int mode, bool reversed, XString& out, LogBase& log) const;
    bool getAlias(XString& out, LogBase& log) const;  // the friendly name that it had in a key store
    void checkPropagateSmartCardPin(LogBase& log);

    // ---- Its issuers. For a root the first two return this very object. ----
    ClsCert* findClsCertIssuer(LogBase& log);
    ClsCert* findClsCertIssuer2(SystemCerts* searchedFirst, LogBase& log);
    Certificate* findIssuerCertificate(Certificate* cert, LogBase& log);  // lent
    ClsCertChain* getCertChain(bool mustReachRoot, LogBase& log);
    bool constructCertChain(ExtPtrArray& holders, LogBase& log);

    // ---- Its keys ----
    bool hasPrivateKey(LogBase& log) const;
    bool privateKeyExportable(LogBase& log) const;
    ClsPrivateKey* exportPrivateKey(LogBase& log) const;
    ClsPublicKey* exportPublicKey(LogBase& log) const;
    // False for a key that isn't this certificate's.
    bool setPrivateKey(ClsPrivateKey& key, LogBase& log);
    bool setPrivateKey(const _zvPublicKey& key, LogBase& log);
    bool verifyKeyMatches(const _zvPublicKey& key, LogBase& log) const;
    bool verifyPublicMatchesPrivate(LogBase& log) const;

    // For the whole process: GetEncoded gives one line.
    static std::atomic<bool> m_getEncoded_as_singleLine;

  private:
    class Call;  // how public members begin; in ClsCertCall.h
    class Read;

    Certificate* certOrLog(LogBase& log, const char* message = "No certificate") const;
    void hold(Certificate* cert);
    void dropCachedChain();
    void beginLoad();
    bool finishLoad(Certificate* cert, LogBase& log);
    bool finishLoadWithPin(Certificate* cert, LogBase& log);
    bool loadBytes(const char* method, const DataBuffer& data);
    bool loadPfx(const char* method, const DataBuffer& data, const XString& password);
    Certificate* parsePem(const XString& pem);
    Certificate* parseEncoded(const XString& encoded);
    ClsCert* createRelative(Certificate* cert, SystemCerts* repository) const;
    ClsCert* findIssuerIn(SystemCerts* repository, LogBase& log);
    bool copyPrivateKey(_zvPublicKey& out, LogBase& log) const;
    bool ask(bool (Certificate::*question)(LogBase&) const);
    void readSubjectPart(const char* part, XString& out);
    void readIssuerPart(const char* part, XString& out);
    using Bound = void (Certificate::*)(ZelvaneSysTime&, LogBase&) const;  // getValidFrom or getValidTo
    void getValidity(const char* context, Bound bound, ZelvaneSysTime& out);
    ClsDateTime* newValidityDate(const char* context, Bound bound);
    bool getHashedPart(const XString& part, DataBuffer& out);
    bool finishSearch(Certificate* found, const char* message);  // on Windows only, as the next two
    bool findLoadCertFromScMinidriver(const XString& selector, LogBase& log);
    TokenSearch searchModules(const XString& selector, LogBase& log);
    bool searchCards(const XString& selector, LogBase& log);  // in all the ways that this system has
    TokenSearch findLoadCertFromSmartcard(const XString& selector, LogBase& log);
    TokenSearch loadFromPkcs11Lib2a(const char* path, const char* part, const char* value, LogBase& log,
                                    const char* reader);
    void closePkcs11Session(LogBase& log);

    Certificate* m_cert = nullptr;          // one reference
    ClsCertChain* m_cachedChain = nullptr;  // of the last VerifySignature; one reference
    bool m_cachedVerified = false;
    unsigned int m_cachedRoots = 0;  // stands for the trusted roots that it went by
    std::atomic<bool> m_avoidWindowsPkAccess{false};
    bool m_smartCardNoDialog = false;
    XBurnAfterUsing m_smartCardPin;
    XString m_cardAtr;
    ClsBase* m_pkcs11 = nullptr;  // the ClsPkcs11 whose session this object closes; one reference
};
