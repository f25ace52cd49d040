#pragma once

#include <cstdint>

#include "core/base/RefCountedObject.h"
#include "core/strings/XString.h"
#include "pki/pkcs/SafeBagAttributes.h"
#include "publickey/_zvPublicKey.h"

class Asn1;
class ClsBase;
class ClsHttp;
class ClsJsonObject;
class ClsPem;
class MsCertificate;
class ProgressEvent;
class SystemCerts;
class ZelvaneSysTime;
class ZelvaneX509;

// A certificate as the library passes it around: the parsed one, and what may come with it, which is a private key in
// memory or on a token, a PIN, and the attributes that it had in a key store.
//
// - It is shared by counted references, mostly through a CertificateHolder. The loaders return a new one with a count
//   of 0, or null. They give the other certificates that they meet to the repository, which may be null.
// - What belongs to the parsed certificate never changes and takes no lock. The rest is under the object's lock, and no
//   other lock is taken while that is held.
// - Results tell whether the item is there. Outputs are replaced, unless a comment says that they are appended to.
class Certificate : public RefCountedObject {
  public:
    ~Certificate() override;

    // ---- Making and loading ----
    static Certificate* createNewCert();
    static Certificate* createFromZelvaneX509_2(ZelvaneX509* x509);  // shares it; null for null
    // A certificate, or the first of a PKCS #7 list.
    static Certificate* createFromDer2(const unsigned char* data, unsigned int n, SystemCerts* repository,
                                       LogBase& log);
    // DER, PEM or base64. Of several in PEM, the first whose private key is there too, or else the first.
    static Certificate* createFromBinary2(const unsigned char* data, unsigned int n, SystemCerts* repository,
                                          LogBase& log);
    static Certificate* createFromBinaryDetectFmt(const DataBuffer& data, SystemCerts* repository, LogBase& log);
    static Certificate* createFromFile2(const char* path, SystemCerts* repository, LogBase& log);
    static Certificate* createFromBase64_2(const char* text, unsigned int n, SystemCerts* repository, LogBase& log);
    static Certificate* createFromPemCertificate(const char* text, unsigned int n, SystemCerts* repository,
                                                 LogBase& log);  // the first block
    static Certificate* createFromPemPkcs7(const char* text, unsigned int n, SystemCerts* repository, LogBase& log);
    static Certificate* createFromPemMultiple(ClsPem& pem, SystemCerts* repository, LogBase& log);

    ZelvaneX509& x509() const { return *m_x509; }
    ZelvaneX509* getX509Ptr() const { return m_x509; }  // lent; never null

    // ---- Names ----
    bool getSubjectDN(XString& out, LogBase& log) const;
    bool getIssuerDN(XString& out, LogBase& log) const;
    bool getSubjectDN_noTags(XString& out, LogBase& log) const;
    bool getIssuerDN_noTags(XString& out, LogBase& log) const;
    enum Part { kIssuerName = 0, kSubjectName = 1, kPublicKey = 2 };
    bool getDN_ordered(Part name, bool reverse, int mode, XString& out, LogBase& log) const;  // of one of the names
    Asn1* getSubjectDnAsn(LogBase& log) const;  // the caller releases these
    Asn1* getIssuerDnAsn(LogBase& log) const;
    // "CN", "C", "L", "O", "OU", "S" or "ST", "E", for the subject also "SERIALNUMBER"; or a dotted identifier.
    bool getSubjectPart(const char* part, XString& out, LogBase& log) const;
    bool getIssuerPart(const char* part, XString& out, LogBase& log) const;
    bool getIssuerSerial(XString& out, LogBase& log) const;  // an attribute of the issuer's name
    bool getPartDer(Part which, DataBuffer& out, LogBase& log) const;
    bool getRfc822Name(XString& out, LogBase& log) const;
    bool getEmailAddress(XString& out, LogBase& log) const;
    bool getSubjectAlternativeNameXml(XString& out, LogBase& log) const;

    // ---- Other fields ----
    int getVersion() const;  // 0 when it doesn't say one
    bool getSerialNumber(XString& out, LogBase& log) const;
    bool getSerialDecimal(XString& out) const;
    bool getSha1Thumbprint(DataBuffer& out) const;
    void getSha1ThumbprintX(XString& out) const;
    void getValidFrom(ZelvaneSysTime& out, LogBase& log) const;  // these leave `out` alone when they fail
    void getValidTo(ZelvaneSysTime& out, LogBase& log) const;
    bool isCertExpired(LogBase& log) const;

    // ---- Extensions ----
    bool getExtensionXml(const char* oid, StringBuffer& out, LogBase& log) const;
    bool getExtensionText(const char* oid, StringBuffer& out) const;      // appends
    bool getSubjectKeyIdentifier(StringBuffer& out, LogBase& log) const;  // in base64
    bool getAuthorityKeyIdentifier(DataBuffer& out, XString* base64) const;
    bool getExtendedKeyUsage(XString& out) const;  // "serverAuth,clientAuth"
    unsigned int getIntendedKeyUsage(LogBase& log) const;
    // Only when it says so: a certificate without extended key usages is for none of these.
    bool forServerAuthentication(LogBase& log) const;
    bool forClientAuthentication(LogBase& log) const;
    bool forCodeSigning(LogBase& log) const;
    bool forTimeStamping(LogBase& log) const;
    bool forSecureEmail(LogBase& log) const;

    // ---- The issuer ----
    bool isIssuerSelf(LogBase& log) const;
    Certificate* findIssuerCertificate(SystemCerts& repository, LogBase& log);  // lent; of a root, the root itself
    bool verifyCertSignature(const Certificate* issuer, LogBase& log) const;    // as in ZelvaneX509

    // ---- Revocation ----
    bool getCrlDistPoint(StringBuffer& out, LogBase& log) const;
    bool getOcspUrl(StringBuffer& out, LogBase& log) const;
    // Asks the responder. True when `reply` is the issuer's answer to this question, whatever it says.
    bool doOcspCheck(ClsHttp& http, const char* url, SystemCerts& repository, DataBuffer& reply, LogBase& log,
                     ProgressEvent* progress);

    // ---- The public key ----
    bool getPublicKeyAsDER(DataBuffer& out, LogBase& log) const;  // in the forms of ZelvaneX509::get_PublicKey
    bool getPublicKeyAsPkcs8DER(DataBuffer& out, LogBase& log) const;
    bool getPublicKeyBits(DataBuffer& out) const;
    bool getCertPublicKey(_zvPublicKey& out, LogBase& log) const;  // RSA, DSA and EC
    // A _zvPublicKey::KeyType, and the key's length.
    int getCertKeyType(int& bits, LogBase& log) const;
    int getCertKeyType2(int& bits, _zvPublicKey& key, LogBase& log) const;
    bool getZelvaneKeyId64(StringBuffer& out, LogBase& log) const;
    bool getSpkiFingerprint(const char* hashName, const char* encoding, XString& out, LogBase& log) const;  // appends

    // ---- Exporting. All but toXml and saveCert append. ----
    bool getDEREncodedCert(DataBuffer& out) const;
    unsigned int getDEREncodedCertSize() const;
    bool getEncodedCertForPem(StringBuffer& out) const;  // base64 in lines
    bool getPem(StringBuffer& out) const;
    bool getX509PKIPathv1(StringBuffer& out, LogBase& log) const;
    bool appendDescriptiveJson(StringBuffer& out, LogBase& log) const;  // members, without braces
    bool toXml(XString& out) const;
    bool saveCert(const char* path, LogBase& log) const;

    // ---- The private key. The setters don't ask whose it is; when they fail there is none. ----
    bool setPrivateKeyPem(XString& pem, LogBase& log);  // these two mark their input as secret
    bool setPrivateKeyDer2(DataBuffer& der, LogBase& log);
    bool setPrivateKeyFromObj(const _zvPublicKey& key, LogBase& log);
    bool hasPrivateKey(LogBase& log) const;            // in memory, on a token, or with the system, which is asked
    bool hasKnownPrivateKey(LogBase& log) const;       // the same without asking
    bool hasPrivateKeyDer(LogBase& log) const;         // in memory
    bool fetchPrivateKey(LogBase& log) const;          // the same, after the system was asked to hand it out
    bool privateKeyNotExportable(LogBase& log) const;  // the system has it, and keeps it
    bool getPrivateKey(_zvPublicKey& out) const;       // a copy of the one in memory
    // In the traditional forms. For a key that stays on a token or with the system the first is false, and sets
    // usePkcs11.
    bool getPrivateKeyAsDER(DataBuffer& out, bool& usePkcs11, LogBase& log) const;
    bool getPrivateKeyAsDER_noCryptoAPI(DataBuffer& out, LogBase& log) const;
    bool getPrivateKeyAsUnencryptedPEM_noCryptoAPI(StringBuffer& out, LogBase& log) const;

    // ---- A key on a token ----
    struct TokenKey {
        int keyType = 0;
        int signatureSize = 0;
        uint64_t handle = 0;  // 0: the token doesn't have the private key
    };
    // The session is a ClsPkcs11, on which a reference is kept until the link ends.
    void linkToPkcs11Session(ClsBase* session, int keyType, int signatureSize, uint64_t keyHandle, LogBase& log);
    void unlinkFromPkcs11Session();
    bool hasPkcs11Session() const;
    // The session, with a reference for the caller to release; null without a link.
    ClsBase* getPkcs11Session(TokenKey& key) const;
    void setSmartCardPin(const XString& pin, bool noDialog);
    bool getSmartCardPin(XString& out, LogBase& log) const;  // true when there is one
    bool getSmartCardNoDialog() const;

    // ---- A key on a card that Windows has a module for ----
    struct CardPlace {
        int containerIndex = 0;
        bool keyExchange = false;
    };
    // The card is a ClsScMinidriver, on which a reference is kept; null ends the link.
    void setScMinidriver(ClsBase* card, int containerIndex, bool keyExchange);
    bool hasScMinidriver() const;
    ClsBase* getScMinidriver(CardPlace& place) const;  // with a reference for the caller; null without a link

    // Hold the certificate's lock for these, once it is shared.
    SafeBagAttributes m_bagAttrs;

  private:
    friend class MsCertificate;
    explicit Certificate(ZelvaneX509& x509);
    static Certificate* createFromPemBundle(const char* text, unsigned int n, SystemCerts* repository, LogBase& log);
    bool describeOcspRequest(const Certificate& issuer, const DataBuffer& nonce, ClsJsonObject& json,
                             LogBase& log) const;

    ZelvaneX509* const m_x509;     // one reference
    mutable StringBuffer m_keyId;  // once computed: keys are searched for by it
    mutable _zvPublicKey m_privateKey;
    XBurnAfterUsing m_smartCardPin;
    bool m_smartCardNoDialog = false;
    ClsBase* m_pkcs11 = nullptr;  // one reference
    TokenKey m_tokenKey;
    ClsBase* m_card = nullptr;  // one reference
    CardPlace m_cardPlace;
    mutable MsCertificate* m_msCert = nullptr;  // its Windows half, once that is needed; null on other systems
};
