#pragma once

#include <atomic>

#include "core/base/ClsBase.h"
#include "crypto/hash/_zvHash.h"
#include "mime/entity/UnwrapInfo.h"
#include "pki/cms/_clsCades.h"
#include "pki/store/SystemCertsHolder.h"

class Certificate;
class ClsBinData;
class ClsCert;
class ClsCertChain;
class ClsPrivateKey;
class ClsStringArray;
class ClsStringBuilder;
class ClsXmlCertVault;
class MimeMessage2;
class SharedMime;
class ZelvaneSysTime;

// The MIME object: a handle on one entity of a tree, with the settings and certificates for S/MIME.
//
// - GetPart gives a handle into the same tree. Members work on the handle's entity and on what is below it.
// - Loading MIME, appending to an entity that isn't multipart, and a detached signature move the handle to a tree of
//   its own, and so does finding its entity gone. That forgets the results of unwrapping and the list of
//   AddEncryptCert; other handles keep the old tree.
// - Threads may share objects and trees. The object's lock comes first, then the tree's, and never those of two trees.
// - Members that return an object give the caller a reference; null means failure.
class ClsMime : public _clsCades, public SystemCertsHolder, public ClsBase {
  public:
    ClsMime();
    ~ClsMime() override;
    static ClsMime* createNewCls();
    bool _toString(XString& out) const override;  // as GetMime

    // ---- Properties of the entity ----
    void get_Boundary(XString& out);
    void put_Boundary(const XString& boundary);
    void get_Charset(XString& out);
    void put_Charset(const XString& charset);
    void get_ContentType(XString& out);
    void put_ContentType(const XString& type);
    void get_Disposition(XString& out);
    void put_Disposition(const XString& disposition);
    void get_Encoding(XString& out);
    void put_Encoding(const XString& encoding);
    void get_Filename(XString& out);
    void put_Filename(const XString& filename);
    void get_Micalg(XString& out);
    void put_Micalg(const XString& hash);  // sets SigningHashAlg, too
    void get_Name(XString& out);
    void put_Name(const XString& name);
    void get_Protocol(XString& out);
    void put_Protocol(const XString& protocol);
    bool get_UseMmDescription();
    void put_UseMmDescription(bool on);
    int get_NumHeaderFields();
    int get_NumParts();

    // ---- Properties of the object ----
    void get_CurrentDateTime(XString& out) const;
    bool get_UnwrapExtras() const { return m_unwrapExtras; }
    void put_UnwrapExtras(bool on) { m_unwrapExtras = on; }
    bool get_UseXPkcs7() const { return m_useXPkcs7; }
    void put_UseXPkcs7(bool on) { m_useXPkcs7 = on; }
    void get_SigningHashAlg(XString& out) const { getHashName(m_signingHashAlg, out); }
    void put_SigningHashAlg(const XString& name);
    void get_SigningAlg(XString& out) const;
    void put_SigningAlg(const XString& name);
    void get_Pkcs7CryptAlg(XString& out) const;
    void put_Pkcs7CryptAlg(const XString& name);
    int get_Pkcs7KeyLength() const { return m_pkcs7KeyLength; }
    void put_Pkcs7KeyLength(int bits) { m_pkcs7KeyLength = bits; }
    bool get_OaepPadding() const { return m_oaepPadding; }
    void put_OaepPadding(bool on) { m_oaepPadding = on; }
    void get_OaepHash(XString& out) const { getHashName(m_oaepHash, out); }
    void put_OaepHash(const XString& name);
    void get_OaepMgfHash(XString& out) const { getHashName(m_oaepMgfHash, out); }
    void put_OaepMgfHash(const XString& name);

    // ---- What the entity is ----
    bool IsApplicationData();
    bool IsAttachment();
    bool IsAudio();
    bool IsHtml();
    bool IsImage();
    bool IsMultipart();
    bool IsMultipartAlternative();
    bool IsMultipartMixed();
    bool IsMultipartRelated();
    bool IsPlainText();
    bool IsText();
    bool IsVideo();
    bool IsXml();
    bool IsSigned();
    bool IsEncrypted();
    bool ContainsSignedParts();
    bool ContainsEncryptedParts();

    // ---- The shape of the tree ----
    ClsMime* GetPart(int index);  // with the default settings, but for UseXPkcs7, and without certificates
    bool RemovePart(int index);
    bool AppendPart(ClsMime& other);  // a copy
    bool AppendPartFromFile(const XString& path);
    bool NewMultipartMixed();
    bool NewMultipartAlternative();
    bool NewMultipartRelated();
    bool NewMultipartReport(const XString& reportType);
    bool NewMessageRfc822(ClsMime& other);
    bool ConvertToMultipartMixed();
    bool ConvertToMultipartAlt();

    // ---- Loading. A multipart body without a header gets one. ----
    bool LoadMime(const XString& text);
    bool LoadMimeSb(const ClsStringBuilder& text);
    bool LoadMimeBytes(DataBuffer& bytes);  // "DropUtf16NullBytes" changes them, as in the next
    bool LoadMimeBd(ClsBinData& bytes);
    bool LoadMimeFile(const XString& path);
    bool LoadXml(const XString& xml);  // in the entity's place, as the next
    bool LoadXmlFile(const XString& path);

    // ---- Writing. Texts are Unicode under the old charset labels, with binary parts in base64. ----
    bool GetMime(XString& out);
    bool GetMimeSb(ClsStringBuilder& out);  // appends
    bool GetMimeBytes(DataBuffer& out);
    bool GetMimeBd(ClsBinData& out);  // appends
    bool GetEntireHead(XString& out);
    bool GetEntireBody(XString& out);
    bool GetXml(XString& out);
    bool GetStructure(const XString& format, XString& out);
    bool SaveMime(const XString& path);
    bool SaveXml(const XString& path);

    // ---- Header fields ----
    bool GetHeaderField(const XString& name, XString& out);
    bool GetHeaderFieldAttribute(const XString& name, const XString& attribute, XString& out);
    bool GetHeaderFieldName(int index, XString& out);  // true also when there is none, as the next
    bool GetHeaderFieldValue(int index, XString& out);
    bool SetHeaderField(const XString& name, const XString& value);
    bool AddHeaderField(const XString& name, const XString& value);
    bool RemoveHeaderField(const XString& name, bool all);
    bool AddContentLength();

    // ---- The body ----
    bool SetBody(const XString& text);
    bool SetBodyFromPlainText(const XString& text);
    bool SetBodyFromHtml(const XString& html);
    bool SetBodyFromXml(const XString& xml);
    bool SetBodyFromBinary(const DataBuffer& bytes);
    bool SetBodyFromEncoded(const XString& encoding, const XString& text);
    bool SetBodyFromFile(const XString& path);
    bool GetBodyBinary(DataBuffer& out);
    bool GetBodyBd(ClsBinData& out);  // appends
    bool GetBodyDecoded(XString& out);
    bool GetBodyEncoded(XString& out);
    bool SaveBody(const XString& path);
    bool AsnBodyToXml(XString& out);
    bool UrlEncodeBody(const XString& charset);
    bool Convert8Bit();
    ClsStringArray* ExtractPartsToFiles(const XString& dirPath);  // lists what was written; the log has the rest

    // ---- Certificates and keys ----
    bool AddEncryptCert(ClsCert& cert);
    void ClearEncryptCerts();
    bool AddDecryptCert(ClsCert& cert);
    bool SetVerifyCert(ClsCert& cert);
    bool AddPfxSourceData(const DataBuffer& pfx, const XString& password);
    bool AddPfxSourceFile(const XString& path, const XString& password);
    bool UseCertVault(ClsXmlCertVault& vault);
    ClsCert* FindIssuer(ClsCert& cert);

    // ---- Signing and encrypting; a failure changes nothing. A key that is given stays with the certificate. ----
    bool Encrypt(ClsCert& cert);
    bool EncryptN();
    bool ConvertToSigned(ClsCert& cert);
    bool ConvertToSignedPk(ClsCert& cert, ClsPrivateKey& key);
    bool AddDetachedSignature(ClsCert& cert);
    bool AddDetachedSignature2(ClsCert& cert, bool transferHeaders);
    bool AddDetachedSignaturePk(ClsCert& cert, ClsPrivateKey& key);
    bool AddDetachedSignaturePk2(ClsCert& cert, ClsPrivateKey& key, bool transferHeaders);

    // ---- Decrypting and verifying: see UnwrapInfo for what a valid signature says ----
    bool Decrypt();
    bool Decrypt2(ClsCert& cert, ClsPrivateKey& key);
    bool DecryptUsingCert(ClsCert& cert);
    bool DecryptUsingPfxData(const DataBuffer& pfx, const XString& password);
    bool DecryptUsingPfxFile(const XString& path, const XString& password);
    bool Verify();
    bool UnwrapSecurity();  // true also when nothing, or only a part, was signed

    // ---- Who has signed, and for whom it was encrypted ----
    int get_NumSignerCerts() const;
    int get_NumEncryptCerts() const;
    ClsCert* GetSignerCert(int index);
    ClsCert* GetEncryptCert(int index);
    ClsCertChain* GetSignerCertChain(int index);
    bool HasSignatureSigningTime(int index);
    bool GetSignatureSigningTime(int index, ZelvaneSysTime& out);  // the current time when there is none
    bool GetSignatureSigningTimeStr(int index, XString& out);

    // ---- For the rest of the library; these write to the caller's log ----
    bool loadMimeBinary(DataBuffer& bytes, LogBase& log);
    bool getMimeBytes(DataBuffer& out, LogBase& log);  // appends

  private:
    // How members begin; in ClsMimeCall.h.
    class Entity;
    template <typename Work>
    bool withEntity(const char* method, Work work);
    template <typename Work>
    bool changeEntity(const char* method, Work work);
    template <typename Question>
    bool ask(const char* method, Question question);
    using Getter = const char* (*)(const MimeMessage2& entity);
    using Setter = void (MimeMessage2::*)(const char* value, LogBase& log);
    void getText(Getter getter, bool inLowerCase, XString& out);
    void putText(Setter setter, const XString& value);
    static bool isBodyEncoding(const XString& name, LogBase& log);
    static void getHashName(int id, XString& out);

    // The object's lock is held for all of these.
    void point(SharedMime& tree, MimeMessage2& entity);  // the tree's lock too, unless the tree is new
    bool initNew();
    void dispose();
    bool appendPart(MimeMessage2* part);  // takes it over
    bool prepareToAddPart();
    bool convertToMultipart(const char* method, void (MimeMessage2::*become)(LogBase&));
    bool loadText(const StringBuffer& text, LogBase& log);
    bool loadXml(const StringBuffer& xml);
    bool appendMimeText(bool bodyOnly, XString& out, LogBase& log);

    bool addPfxFile(const XString& path, const XString& password);
    bool mergeCertsOf(ClsCert& cert);
    bool takeCert(ClsCert& cert, ClsPrivateKey* key, ExtPtrArray& holders);
    bool encryptFor(const ExtPtrArray& recipients);
    bool createSignature(const DataBuffer& content, bool detached, const ExtPtrArray& signers, DataBuffer& out);
    bool signOpaque(const char* method, ClsCert& cert, ClsPrivateKey* key);
    bool signDetached(const char* method, ClsCert& cert, ClsPrivateKey* key, bool transferHeaders);
    bool wrapInDetachedSignature(const ExtPtrArray& signers, bool transferHeaders);
    void forgetUnwrapResults();
    bool recordSigner(const ExtPtrArray& signers);
    bool beginUnwrapping();
    bool decrypt();
    bool decryptWith(ClsCert& cert);
    void writeResultFields(MimeMessage2& entity);
    void logUnwrapResults();
    ClsCert* newCertObject(const char* method, const ExtPtrArray& holders, int index);
    const StringBuffer* signingTimeText(int index);
    bool getSigningTime(int index, ZelvaneSysTime& out);

    std::atomic<bool> m_unwrapExtras{true};
    std::atomic<bool> m_useXPkcs7{true};
    std::atomic<int> m_signingAlg{0};  // of CryptDefs
    std::atomic<bool> m_oaepPadding{false};
    std::atomic<int> m_signingHashAlg{_zvHash::idSha1};  // partners of callers that name none expect it
    std::atomic<int> m_oaepHash{_zvHash::idSha256};
    std::atomic<int> m_oaepMgfHash{_zvHash::idSha1};
    std::atomic<int> m_pkcs7CryptAlg;
    std::atomic<int> m_pkcs7KeyLength{128};

    UnwrapInfo m_unwrapInfo;           // its lists also record for whom the object has signed and encrypted
    bool m_unwrapResultsHeld = false;  // they are UnwrapSecurity's, and go before that is recorded
    ExtPtrArray m_encryptCerts;        // CertificateHolders

    SharedMime* m_sharedMime = nullptr;  // one reference; null only when memory was short
    uint64_t m_partId = 0;
    MimeMessage2* m_part = nullptr;  // where it was in that generation of the tree
    uint64_t m_generation = 0;
};
