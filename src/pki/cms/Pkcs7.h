#pragma once

#include "core/base/ZelvaneObject.h"
#include "json/JsonSettings.h"

class Asn1;
class BerSlice;
class CertMgr;
class Certificate;
class CertificateHolder;
class ClsJsonObject;
class DataBuffer;
class ExtPtrArray;
class LogBase;
class Pkcs7_Data;
class Pkcs7_EncryptedData;
class Pkcs7_EnvelopedData;
class Pkcs7_SignedData;
class StringBuffer;
class SystemCerts;
class ZelvaneX509;
class _clsCades;
class _zvDataSource;
class _zvIoParams;
class _zvOutput;

// CMS (PKCS #7, RFC 5652). An object holds one message that was loaded, and verifies or opens it; the static members
// make messages.
//
// - It reads BER and writes DER. Outputs are replaced, and empty after a failure unless a comment says otherwise.
// - A signature that verifies fits a certificate, usually one that came with the message. Whether that is trusted,
//   valid or meant for signing is the caller's to judge, for a time-stamp authority too.
// - One thread at a time.
class Pkcs7 : public ZelvaneObject {
  public:
    enum Type { kNothing, kData, kSignedData, kEnvelopedData, kSignedAndEnvelopedData, kDigestedData, kEncryptedData };

    Pkcs7() = default;
    ~Pkcs7() override { clear(); }
    void clear();

    // ---- Loading ----
    // What follows the message is ignored, and `der` isn't needed afterwards. The password opens EncryptedData; null is
    // "absent". A bare structure of version 0 is taken as defaultType. `isGost` tells that the load failed because of
    // that digest. The certificates of a signature go into the repository, if there is one, as received ones.
    bool loadPkcs7Der(const DataBuffer& der, const char* password, int defaultType, bool& isGost,
                      SystemCerts* repository, LogBase& log);
    // Before a load: the caller keeps `der` unchanged while the message is used, which saves a copy of an envelope.
    void borrowEnvelopes() { m_borrowsEnvelopes = true; }
    // Before a load: the content of an envelope goes there, as it is decrypted, and `out` of what opens it stays empty.
    // A wrong key sends nothing. Other contents, and those of GCM, still come in `out`.
    void sendContentTo(_zvOutput& sink, _zvIoParams& params) {
        m_sink = &sink;
        m_sinkParams = &params;
    }
    // A time-stamp token, whose findings go to that path in the last-JSON data.
    bool loadToken(const BerSlice& token, const char* reportPath, SystemCerts& repository, LogBase& log);
    // The type of a ContentInfo, and where its content lies; kNothing, with a message, for what is none.
    static Type readContentInfo(const BerSlice& contentInfo, BerSlice& content, LogBase& log);
    Type getType() const { return m_type; }
    void log_pkcs7_type(LogBase& log) const;
    // The content of Data and EncryptedData; nothing for the others.
    void getData(DataBuffer& out, LogBase& log) const;

    // ---- Verifying: true when every signer's digest is the content's, and his signature is right unless his
    // certificate can't be found, as it must be for one of them. The log's last-JSON data gets a report under
    // "pkcs7.verify". Signers' certificates are looked up in the repository. ---- `content` is what the message
    // carries, whatever the result.
    bool verifyOpaqueSignature(DataBuffer& content, _clsCades& options, SystemCerts& repository, LogBase& log);
    bool unOpaqueSign(_clsCades& options, SystemCerts& repository, DataBuffer& content, LogBase& log);
    // The same without a copy, for large contents: takeOriginalData then moves the content out.
    bool verifyOwnContent(_clsCades& options, SystemCerts& repository, LogBase& log);
    bool takeOriginalData(DataBuffer& out);  // false when this is no SignedData
    // A time-stamp token verifies for the data that it stamps.
    bool verifyDetachedSignature(_zvDataSource& data, _clsCades& options, SystemCerts& repository, LogBase& log);

    // The signers of the last verification: when it succeeded those that verified, else all whose certificate was
    // found.
    int numSignerCerts() const;
    ZelvaneX509* getSignerCert_DoNotDelete(int index) const;
    bool getSignerTime(int index, StringBuffer& out) const;  // the text of a UTCTime; empty when the signer has none
    // The last time-stamp token that it examined, with signers of its own; null when there was none.
    const Pkcs7* getTimestampCms() const;
    // By the signer's place in the message; needs no verification.
    bool getSignerSignature(int index, DataBuffer& out) const;
    const Pkcs7_SignedData* getSignedData() const { return m_signedData; }  // null for another type
    // What verifying has cost, and did before this message: there is a limit for all that came from one sender.
    uint64_t getKeyWork() const;
    void setKeyWork(uint64_t work);

    // ---- Opening envelopes. A wrong key and damaged content fail alike. ----
    // With a recipient's key from the repository, or from the vault; recipientCertDer is that one's certificate.
    // `keyOnToken`: it failed, and a recipient's key is on a token.
    bool unEnvelopeEncrypted(SystemCerts& repository, DataBuffer& out, DataBuffer& recipientCertDer, bool& keyOnToken,
                             LogBase& log);
    bool unEnvelope1(CertMgr& vault, DataBuffer& out, DataBuffer& recipientCertDer, LogBase& log);
    // With the key of the recipient that is named, or else of the last one.
    bool unEnvelope2(const StringBuffer& serialHex, const StringBuffer& issuerCN, const DataBuffer& privateKeyDer,
                     DataBuffer& out, LogBase& log);
    // With a key that only the operating system can use; where it keeps none, this logs the recipients and fails.
    // `cert` gets a new holder of the certificate whose key was tried, also when the envelope didn't open.
    bool decryptNonExportable(SystemCerts& repository, DataBuffer& out, CertificateHolder** cert, LogBase& log);

    // ---- Signing ----
    struct Signing {
        int hashAlg = 1;  // an id of _zvHash; a co-signer takes the first signer's
        bool detached = false;
        int signingAlg = 0;  // of CryptDefs, for RSA keys
        bool includeChain = true;
        bool includeRoot = true;
    };
    // One signer for each CertificateHolder, whose certificate has a private key in memory or on a token. A
    // precomputedDigest that isn't empty stands for the data, and makes the signature detached.
    static bool createPkcs7Signature(_zvDataSource& data, const DataBuffer& precomputedDigest, const Signing& how,
                                     _clsCades& options, const ExtPtrArray& signingCerts, SystemCerts& repository,
                                     DataBuffer& out, LogBase& log);
    // The message with one more signer, who signs the first signer's digest. `out` may be `existingCms`.
    static bool coSign(const DataBuffer& existingCms, const Signing& how, _clsCades& options, Certificate& signer,
                       SystemCerts& repository, DataBuffer& out, LogBase& log);
    // ---- Time stamps, for which the members of "timestampToken" ask ----
    static constexpr jsonSettings::Names kTimestampNames = {
        "timestampToken", " enabled tsaUrl policyOid hashAlg requestTsaCert addNonce tsaUsername tsaPassword "};
    // A token for the data, from the authority that "tsaUrl" names.
    static bool getTimestampToken(ClsJsonObject& attrs, const DataBuffer& data, _clsCades& options, DataBuffer& token,
                                  LogBase& log);
    // The IssuerSerial (RFC 5035) of a certificate, with one reference for the caller; null on failure.
    static Asn1* createSigningCertV2_content(Certificate& cert);

    // ---- Enveloping ----
    struct Enveloping {
        int cipher = 2;  // an id of CryptDefs: AES, DES, RC2 or RC4
        int keyBits = 256;
        bool useV15 = true;  // else OAEP with these hashes
        int oaepHash = 1;
        int oaepMgfHash = 1;
    };
    // For the RSA certificates of the CertificateHolders. closeSource disposes of the source once it is read.
    static bool createPkcs7Enveloped(_zvDataSource& source, long long sourceSize, bool closeSource,
                                     const Enveloping& how, const ExtPtrArray& recipientCerts, DataBuffer& out,
                                     LogBase& log);
    // The same message, written while the source is read: for contents too large to hold.
    static bool writePkcs7Enveloped(_zvDataSource& source, long long sourceSize, const Enveloping& how,
                                    const ExtPtrArray& recipientCerts, _zvOutput& out, _zvIoParams& params,
                                    LogBase& log);

  private:
    bool loadContent(Type type, const BerSlice& content, const char* password, bool& isGost, SystemCerts* repository,
                     LogBase& log);
    bool isSignedOrLog(const char* failure, LogBase& log) const;

    Type m_type = kNothing;
    bool m_borrowsEnvelopes = false;
    _zvOutput* m_sink = nullptr;  // both the caller's
    _zvIoParams* m_sinkParams = nullptr;
    // Owned; only the one of that type is there.
    Pkcs7_Data* m_data = nullptr;
    Pkcs7_EncryptedData* m_encryptedData = nullptr;
    Pkcs7_EnvelopedData* m_envelopedData = nullptr;
    Pkcs7_SignedData* m_signedData = nullptr;
};
