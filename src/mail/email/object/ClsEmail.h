/*
 * Wraps a tree of Email2 nodes in one lockable object that programs, bundles and mail clients can
 * share. Content comes in through loading, which swaps the whole tree, or through setters that
 * change the current one, and leaves as MIME, XML, single fields or files. Merge patterns and
 * S/MIME choices are kept beside the tree, so sending starts from a copy in which the patterns are
 * replaced, and the original can be merged again with other values. Capitalised members use the
 * object's own log and XString; their lower-case counterparts take the caller's log and often
 * UTF-8.
 */
#pragma once

#include "core/base/ClsBase.h"
#include "mail/email/tree/Email2.h"
#include "pki/store/SystemCertsHolder.h"

// The class uses these only by pointer or reference, so their names suffice here. A source that
// calls their members has to include their headers.
class ClsBinData;
class ClsCert;
class ClsCertChain;
class ClsDateTime;
class ClsPrivateKey;
class ClsStringBuilder;
class ClsXmlCertVault;

// The e-mail object: a tree of Email2 nodes, which it always has, and what belongs to the object rather than to the
// message: the patterns of mail merge, the algorithms of S/MIME, and the certificates and keys that it knows.
//
// - Outputs are replaced unless the exported class says otherwise. Members that return an object give the caller a
//   reference; null means failure.
// - Every member takes the lock, the lower-case ones for other objects too; those write into the caller's log. Who
//   works on the tree itself holds the lock meanwhile. It comes after that of a bundle or a mail client.
class ClsEmail : public ClsBase, public SystemCertsHolder {
  public:
    // Deletes the tree too, so a node obtained through get_email2_careful must not outlive the
    // object.
    ~ClsEmail() override;
    // Null if either the first node or the object around it cannot be allocated; nothing is left
    // behind in either case.
    static ClsEmail* createNewCls();
    // After the call the tree must be neither used nor deleted through the old pointer, even when
    // the result is null.
    static ClsEmail* createNewClsEm(Email2* tree);  // takes it over in any case; null for null
    bool _toString(XString& out) const override;    // as GetMime
    // The option name is looked for as written, in capitals, whereas ApplyFixups ignores case.
    void put_UncommonOptions(const XString& keywords) override;

    // ---- The whole ----
    void Clear();
    // Takes along the patterns, the S/MIME choices, the two unpacking and header flags and verbose
    // logging. It merges no certificates; cloneForBundle does that.
    ClsEmail* Clone();
    // A reply keeps only the texts of the message, a forward skips that step. Both begin with no
    // patterns and with the default Security, since they are new objects around a converted tree.
    ClsEmail* CreateReply();
    ClsEmail* CreateForward();
    int get_Size();
    void get_Language(XString& out);
    bool ComputeGlobalKey(const XString& encoding, bool fold, XString& out);
    bool ComputeGlobalKey2(const XString& encoding, bool fold, XString& out);
    // Always true, so the result carries no information.
    bool GenerateFilename(XString& out);
    // Reads a file from disk and does not consult the tree. The buffer is emptied first, so old
    // content does not survive a failed load.
    bool GetFileContent(const XString& path, DataBuffer& out);
    // Works on this e-mail itself, not on a copy. The key comes from the password alone, so
    // AesDecrypt needs exactly the same one.
    bool AesEncrypt(const XString& password);
    bool AesDecrypt(const XString& password);
    // True even if no keyword is recognised, so it does not tell whether the tree was changed.
    bool ApplyFixups(const XString& keywords);

    // ---- Loading. It replaces the tree and its common record, or after a failure nothing. ----
    bool SetFromMimeText(const XString& mime);
    bool SetFromMimeSb(ClsStringBuilder& mime);
    // The buffer is not const, so a caller who still needs its bytes afterwards should not count
    // on them.
    bool SetFromMimeBytes(DataBuffer& mime);
    bool SetFromMimeBytes2(DataBuffer& mime, const XString& charset);
    bool SetFromMimeBd(ClsBinData& mime);
    bool LoadEml(const XString& pathOrMime);
    bool LoadXml(const XString& path);
    bool LoadXmlString(const XString& xml);
    bool SetFromXmlText(const XString& xml);

    // ---- Writing ----
    bool GetMime(XString& out);
    bool GetMimeSb(ClsStringBuilder& out);
    bool GetMimeBinary(DataBuffer& out);
    bool GetMimeBd(ClsBinData& out);
    bool SaveEml(const XString& path);
    bool GetXml(XString& out);
    bool SaveXml(const XString& path);

    // ---- Sender and recipients ----
    void get_From(XString& out);
    void put_From(const XString& text);
    void get_FromName(XString& out);
    void put_FromName(const XString& text);
    void get_FromAddress(XString& out);
    void put_FromAddress(const XString& text);
    void get_ReplyTo(XString& out);
    void put_ReplyTo(const XString& text);
    void get_Sender(XString& out);
    void put_Sender(const XString& text);
    void get_BounceAddress(XString& out);
    void put_BounceAddress(const XString& text);
    // To, CC and Bcc have the same set of members; the private helpers tell them apart by a Kind,
    // so a change to one list belongs in the helper, where it reaches the other two.
    int get_NumTo();
    int get_NumCC();
    int get_NumBcc();
    bool AddTo(const XString& name, const XString& address);
    bool AddCC(const XString& name, const XString& address);
    bool AddBcc(const XString& name, const XString& address);
    bool AddMultipleTo(const XString& addresses);
    bool AddMultipleCC(const XString& addresses);
    bool AddMultipleBcc(const XString& addresses);
    void ClearTo();
    void ClearCC();
    void ClearBcc();
    bool GetTo(int index, XString& out);
    bool GetCC(int index, XString& out);
    bool GetBcc(int index, XString& out);
    bool GetToAddr(int index, XString& out);
    bool GetCcAddr(int index, XString& out);
    bool GetBccAddr(int index, XString& out);
    bool GetToName(int index, XString& out);
    bool GetCcName(int index, XString& out);
    bool GetBccName(int index, XString& out);

    // ---- Header fields ----
    void get_Subject(XString& out);
    void put_Subject(const XString& text);
    void get_Mailer(XString& out);
    void put_Mailer(const XString& text);
    bool get_ReturnReceipt();
    void put_ReturnReceipt(bool on);
    void get_FileDistList(XString& out);
    void put_FileDistList(const XString& text);
    void get_Uidl(XString& out);
    // Two e-mails take part. Holding both locks while another thread makes the same call the other
    // way round would deadlock, which is just as true of AttachEmail.
    bool UidlEquals(ClsEmail& other);
    int GetImapUid();
    bool get_PrependHeaders();
    void put_PrependHeaders(bool on);
    void get_Header(XString& out);
    int get_NumHeaderFields();
    bool GetHeaderFieldName(int index, XString& out);
    bool GetHeaderFieldValue(int index, XString& out);
    bool GetHeaderField(const XString& name, XString& out);
    bool GetMbHeaderField(const XString& name, const XString& charset, DataBuffer& out);
    bool HasHeaderMatching(const XString& name, const XString& pattern, bool ignoreCase);
    void AddHeaderField(const XString& name, const XString& value);
    void AddHeaderField2(const XString& name, const XString& value);
    void RemoveHeaderField(const XString& name);
    bool QEncodeString(const XString& text, const XString& charset, XString& out);
    bool BEncodeString(const XString& text, const XString& charset, XString& out);
    bool QEncodeBytes(const DataBuffer& data, const XString& charset, XString& out);
    bool BEncodeBytes(const DataBuffer& data, const XString& charset, XString& out);

    // ---- Date and charset ----
    void get_EmailDate(ZelvaneSysTime& out);
    void put_EmailDate(const ZelvaneSysTime& time);
    void get_LocalDate(ZelvaneSysTime& out);
    void put_LocalDate(const ZelvaneSysTime& time);
    void get_EmailDateStr(XString& out);
    void put_EmailDateStr(const XString& text);
    void get_LocalDateStr(XString& out);
    void put_LocalDateStr(const XString& text);
    int get_NumDaysOld();
    ClsDateTime* GetDt();
    bool SetDt(ClsDateTime& dateTime);
    void get_Charset(XString& out);
    void put_Charset(const XString& text);
    void get_PreferredCharset(XString& out);
    void put_PreferredCharset(const XString& text);

    // ---- Mail merge: it changes only what is sent ----
    int get_NumReplacePatterns();
    // Setting a known pattern again moves it to the end, so indexes obtained before the call may
    // then name other pairs. An empty pattern is refused.
    bool SetReplacePattern(const XString& pattern, const XString& replacement);
    // Shares its index with GetReplaceString: after {city} has been set to Rome as the first
    // pattern, index 0 gives {city} here and Rome there.
    bool GetReplacePattern(int index, XString& out);
    bool GetReplaceString(int index, XString& out);
    // Finds the pair by its key, with regard to case, so it is not affected when indexes shift.
    bool GetReplaceString2(const XString& pattern, XString& out);

    // ---- Bodies ----
    void get_Body(XString& out);
    void put_Body(const XString& text);
    void AppendToBody(const XString& text);
    bool HasHtmlBody();
    bool HasPlainTextBody();
    bool GetHtmlBody(XString& out);
    bool GetPlainTextBody(XString& out);
    bool GetMbHtmlBody(const XString& charset, DataBuffer& out);
    bool GetMbPlainTextBody(const XString& charset, DataBuffer& out);
    int get_NumAlternatives();
    bool GetAlternativeBody(int index, XString& out);
    bool GetAlternativeBodyBd(int index, ClsBinData& out);
    bool GetAlternativeBodyByContentType(const XString& contentType, XString& out);
    bool GetAlternativeContentType(int index, XString& out);
    bool GetAltHeaderField(int index, const XString& name, XString& out);
    // An index for the two members below means something only with the same content type and flags
    // as were used for counting, because other filters number another set of parts.
    int GetNumPartsOfType(const XString& contentType, bool inlineOnly, bool excludeAttachments);
    bool GetNthTextPartOfType(int index, const XString& contentType, bool inlineOnly, bool excludeAttachments,
                              XString& out);
    bool GetNthBinaryPartOfType(int index, const XString& contentType, bool inlineOnly, bool excludeAttachments,
                                DataBuffer& out);
    ClsStringArray* GetLinkedDomains();
    void SetTextBody(const XString& text, const XString& contentType);
    void SetHtmlBody(const XString& html);
    bool SetMbPlainTextBody(const XString& charset, const DataBuffer& text);
    bool SetMbHtmlBody(const XString& charset, const DataBuffer& html);
    bool SetBinaryBody(const DataBuffer& data, const XString& contentType, const XString& disposition,
                       const XString& filename);
    void SetEdifactBody(const XString& text, const XString& name, const XString& filename, const XString& charset);
    bool AddPlainTextAlternativeBody(const XString& text);
    bool AddHtmlAlternativeBody(const XString& html);
    bool AddiCalendarAlternativeBody(const XString& text, const XString& method);
    void RemoveHtmlAlternative();
    void RemovePlainTextAlternative();
    void UnSpamify();

    // ---- Attachments ----
    int get_NumAttachments();
    bool AddFileAttachment(const XString& path, XString& out);
    bool AddFileAttachment2(const XString& path, const XString& contentType);
    bool AddDataAttachment(const XString& filename, const DataBuffer& data);
    bool AddDataAttachment2(const XString& filename, const DataBuffer& data, const XString& contentType);
    bool AddAttachmentBd(const XString& filename, ClsBinData& data, const XString& contentType);
    bool AddStringAttachment(const XString& filename, const XString& text);
    bool AddStringAttachment2(const XString& filename, const XString& text, const XString& charset);
    bool GetAttachmentFilename(int index, XString& out);
    bool GetAttachmentContentType(int index, XString& out);
    bool GetAttachmentContentID(int index, XString& out);
    int GetAttachmentSize(int index);
    bool GetAttachmentHeader(int index, const XString& name, XString& out);
    bool GetAttachmentAttr(int index, const XString& name, const XString& attrName, XString& out);
    bool GetAttachmentData(int index, DataBuffer& out);
    bool GetAttachmentBd(int index, ClsBinData& out);
    bool GetAttachmentString(int index, const XString& charset, XString& out);
    bool GetAttachmentStringCrLf(int index, const XString& charset, XString& out);
    bool SetAttachmentFilename(int index, const XString& filename);
    bool SetAttachmentCharset(int index, const XString& charset);
    bool SetAttachmentDisposition(int index, const XString& disposition);
    void AddAttachmentHeader(int index, const XString& name, const XString& value);
    // Attachments are addressed by position, so an index kept from before a drop may name a
    // different one. To drop several, start with the highest.
    bool DropSingleAttachment(int index);
    void DropAttachments();
    void RemoveAttachmentPaths();
    bool ZipAttachments(const XString& filename);
    bool UnzipAttachments();

    // ---- Related items ----
    int get_NumRelatedItems();
    bool AddRelatedData(const XString& filename, const DataBuffer& data, XString& out);
    bool AddRelatedDataP(const XString& filename, const DataBuffer& data, XString& out) {
        return AddRelatedData(filename, data, out);
    }
    void AddRelatedData2(const DataBuffer& data, const XString& filename);
    // Data comes before the filename, as in AddRelatedData2, while AddRelatedDataP has them the
    // other way round.
    void AddRelatedData2P(const DataBuffer& data, const XString& filename) { AddRelatedData2(data, filename); }
    bool AddRelatedBd(const XString& filename, ClsBinData& data, XString& out);
    bool AddRelatedBd2(ClsBinData& data, const XString& filename);
    bool AddRelatedFile(const XString& path, XString& out);
    bool AddRelatedFile2(const XString& path, const XString& filename);
    bool AddRelatedString(const XString& filename, const XString& text, const XString& charset, XString& out);
    void AddRelatedString2(const XString& filename, const XString& text, const XString& charset);
    bool GetRelatedFilename(int index, XString& out);
    bool GetRelatedContentType(int index, XString& out);
    bool GetRelatedContentID(int index, XString& out);
    bool GetRelatedContentLocation(int index, XString& out);
    bool GetRelatedAttr(int index, const XString& name, const XString& attrName, XString& out);
    bool GetRelatedData(int index, DataBuffer& out);
    bool GetRelatedString(int index, const XString& charset, XString& out);
    bool GetRelatedStringCrLf(int index, const XString& charset, XString& out);
    bool SetRelatedFilename(int index, const XString& filename);
    void AddRelatedHeader(int index, const XString& name, const XString& value);
    void DropRelatedItem(int index);
    void DropRelatedItems();
    bool ConvertInlineImages();

    // ---- Parts as files. Whatever their names, nothing is written outside the directory. ----
    bool get_OverwriteExisting();
    void put_OverwriteExisting(bool on);
    bool SaveAttachedFile(int index, const XString& dirPath);
    bool SaveAllAttachments(const XString& dirPath);
    bool SaveRelatedItem(int index, const XString& dirPath);
    bool get_UnpackUseRelPaths();
    void put_UnpackUseRelPaths(bool on);
    bool UnpackHtml(const XString& dirPath, const XString& htmlFilename, const XString& partsDir);
    bool AspUnpack(const XString& prefix, const XString& dirPath, const XString& urlPath, bool cleanFiles);
    bool AspUnpack2(const XString& prefix, const XString& dirPath, const XString& urlPath, bool cleanFiles,
                    DataBuffer& out);
    bool CreateTempMht(const XString& path, XString& out);

    // ---- Attached messages, digests and reports ----
    int get_NumAttachedMessages();
    bool AttachMessage(const DataBuffer& mime);
    bool AttachEmail(ClsEmail& email);
    ClsEmail* GetAttachedMessage(int index);
    bool GetAttachedMessageAttr(int index, const XString& name, const XString& attrName, XString& out);
    bool GetAttachedMessageFilename(int index, XString& out);
    void RemoveAttachedMessage(int index);
    void RemoveAttachedMessages();
    int get_NumDigests();
    ClsEmail* GetDigest(int index);
    int get_NumReports();
    bool IsMultipartReport();
    bool GetReport(int index, XString& out);
    bool GetDeliveryStatusInfo(const XString& name, XString& out);
    ClsStringArray* GetDsnFinalRecipients();
    ClsEmail* CreateDsn(const XString& explanation, const XString& fieldsXml, bool headerOnly);
    ClsEmail* CreateMdn(const XString& explanation, const XString& fieldsXml, bool headerOnly);

    // ---- S/MIME: what the mail manager is to do when it sends ----
    bool get_SendSigned();
    void put_SendSigned(bool on);
    bool get_SendEncrypted();
    void put_SendEncrypted(bool on);
    void get_SigningAlg(XString& out);
    // The exported side speaks in names, Security keeps numbers, so getter and setter have to
    // agree on the translation.
    void put_SigningAlg(const XString& text);
    void get_SigningHashAlg(XString& out);
    void put_SigningHashAlg(const XString& text);
    void get_Pkcs7CryptAlg(XString& out);
    void put_Pkcs7CryptAlg(const XString& text);
    int get_Pkcs7KeyLength();
    void put_Pkcs7KeyLength(int bits);
    bool get_OaepPadding();
    void put_OaepPadding(bool on);
    void get_OaepHash(XString& out);
    void put_OaepHash(const XString& text);
    void get_OaepMgfHash(XString& out);
    void put_OaepMgfHash(const XString& text);
    bool SetSigningCert(ClsCert& cert);
    bool SetSigningCert2(ClsCert& cert, ClsPrivateKey& privateKey);
    ClsCert* GetSigningCert();
    bool AddEncryptCert(ClsCert& cert);
    bool SetEncryptCert(ClsCert& cert);
    void ClearEncryptCerts();
    ClsCert* GetEncryptCert();

    // ---- S/MIME: what loading may use, and what it has found ----
    bool SetDecryptCert(ClsCert& cert);
    bool SetDecryptCert2(ClsCert& cert, ClsPrivateKey& privateKey);
    bool AddPfxSourceFile(const XString& path, const XString& password);
    bool AddPfxSourceData(const DataBuffer& data, const XString& password);
    bool UseCertVault(ClsXmlCertVault& vault);
    ClsCert* FindIssuer(ClsCert& cert);
    bool get_ReceivedSigned();
    bool get_ReceivedEncrypted();
    bool get_SignaturesValid();
    bool get_Decrypted();
    void get_SignedBy(XString& out);
    void get_EncryptedBy(XString& out);
    ClsCert* GetSignedByCert();
    ClsCertChain* GetSignedByCertChain();
    ClsCert* GetEncryptedByCert();

    // ---- For other objects: the tree and its copies ----
    Email2* get_email2_careful() const { return checkObjectValidity() ? m_root : nullptr; }  // good until a load
    // Null if the tree, the object or the merging of certificates fails, so a bundle never
    // receives an e-mail that lacks some of them.
    ClsEmail* cloneForBundle() const;  // with all that decides how it is signed and encrypted, and no patterns
    // cloneWithReplacements copies the tree even when this is false, so a caller who can do
    // without a copy should ask here first.
    bool hasReplaceStrings() const;
    // The caller's. One for sending borrows from the tree: hold the lock until it is deleted.
    Email2* cloneWithReplacements(bool forSending, LogBase& log) const;
    // Clone and cloneForBundle copy it by plain assignment, so a new member travels along by
    // itself, provided that it can be copied as a value. An owning raw pointer would end up in two
    // e-mails.
    struct Security {
        Email2::Encrypting encrypting;
        int signingHashAlg = 1;  // an id of _zvHash
        int signingAlg = 0;      // of CryptDefs
    };
    // Returned by value: the caller has a snapshot that later changes to the e-mail do not touch.
    Security getSecurity() const;
    unsigned int getSendCost() const;
    void getSmtpReversePath(StringBuffer& out, LogBase& log) const;  // with the patterns replaced, as the next
    bool getAllRecipientAddressesA(ExtPtrArraySb& out) const;
    bool hasRecipient(const StringBuffer& address) const;
    bool addBccUtf8(const char* name, const char* address, LogBase& log);

    // ---- For other objects: loading and writing. `certs` is where S/MIME finds certificates and keys. ----
    bool setFromMimeText(StringBuffer& text, bool clearInput, SystemCerts& certs, bool detect8bit, LogBase& log);
    static ClsEmail* createFromMime(DataBuffer& bytes, SystemCerts& certs, LogBase& log);  // uses them up; no fixes
    bool loadEml2(const XString& path, bool unwrap, SystemCerts& certs, LogBase& log);
    bool loadXml(const XString& path, LogBase& log);
    bool setFromXmlText(const XString& xml, LogBase& log);
    void checkFixAltRelatedNesting(LogBase& log);
    void checkFixRelMixNesting(LogBase& log);
    // These append. Fields whose names begin with the prefix, which may be null, are left out.
    bool getMimeSb3(StringBuffer& out, const char* skipPrefix, LogBase& log) const;
    // Not for delivery to recipients, who would see from it who else received the message in
    // secret.
    bool getSendersCopy(StringBuffer& out, const char* skipPrefix, LogBase& log) const;  // names the Bcc recipients
    bool getXmlSb(bool withDeclaration, StringBuffer& out, LogBase& log) const;

    // ---- For other objects: fields as they are kept. The getters append. ----
    bool hasHeaderField(const char* name) const;
    bool _getHeaderFieldUtf8(const char* name, StringBuffer& out) const;
    bool getHeaderFieldUtf8(const char* name, StringBuffer& out, LogBase& log) const;  // says when it is missing
    void addHeaderField(const char* name, const char* value, LogBase& log);            // or replaces it
    void removeHeaderField(const char* name);
    // Drops the result of the lookup, so a caller who must tell a missing field from an empty one
    // asks hasHeaderField. As the value is appended, a buffer with id= and a field of 17 gives
    // id=17.
    void get_UidlUtf8(StringBuffer& out) const { _getHeaderFieldUtf8("X-UIDL", out); }

    // ---- For other objects: bodies, which are appended, and attachments ----
    bool getHtmlBodyUtf8(StringBuffer& out, LogBase& log) const;
    bool getTextBodyUtf8(const char* contentType, StringBuffer& out, LogBase& log) const;
    int getNumAttachments() const;
    // Test for a negative value before adding sizes up, or each missing attachment takes one byte
    // off the total.
    int getAttachmentSize(int index, LogBase& log) const;  // -1 when there is none
    bool getAttachmentFilename(int index, XString& out, LogBase& log) const;
    bool getAttachmentData(int index, DataBuffer& out, StringBuffer& contentType, LogBase& log) const;
    bool getAttachmentString(int index, const XString& charset, bool crlf, XString& out, LogBase& log) const;
    bool saveAttachedFile(int index, const XString& dirPath, LogBase& log);
    // Has to run before saveBesideOthers, which expects a clean name.
    static void cleanFilename(StringBuffer& name, bool keepsDirectories);  // of what no file's name may hold
    // As without OverwriteExisting: `name`, which is clean, becomes the one that was free.
    static bool saveBesideOthers(const XString& dirPath, StringBuffer& name, const DataBuffer& bytes, LogBase& log);

  private:
    using Kind = Email2::RecipientKind;
    // Nested, so it can reach the private members of the e-mail. Only its name is needed here.
    class Saver;
    // What the MHT unpacker is told.
    struct Unpacking {
        StringBuffer unpackDir, htmlFilename, partsDir, htmlPartsDir, partPrefix;
        // Starts as false although m_unpackUseRelPaths starts as true, so the e-mail's setting has
        // to be carried over explicitly.
        bool relPartUrlPaths = false;
    };

    // Private, so that other code has to go through the factories, which deal with failed
    // allocation and a null tree.
    explicit ClsEmail(Email2& tree);
    // Reached through the current root each time. A reference kept across a load would point to
    // the record of the old tree.
    _zvEmailCommon& common() const { return m_root->common(); }
    // The type of the loader is left open, so that a plain function, such as the one Clear passes,
    // and a lambda with captured arguments both fit. Sources that call it must see its body.
    template <typename Load>
    bool replaceTree(Load load);
    bool loadText(const XString& text);
    // Being a pointer, unwrapWith can be null, and then there is nothing to unwrap S/MIME with.
    // The public loaders take a reference instead.
    bool setFromMimeBytes(DataBuffer& bytes, const char* charset, SystemCerts* unwrapWith, LogBase& log);
    bool loadXmlText(const StringBuffer& xml, SystemCerts* unwrapWith, LogBase& log);
    bool getMimeText(XString& out, LogBase& log) const;
    bool getMimeBinary(DataBuffer& out, LogBase& log);
    bool getMimeToEnclose(StringBuffer& out) const;
    // The method name is passed in so that the shared code logs under the name the program called.
    // The other helpers with such a parameter use it likewise.
    ClsEmail* createAnswer(const char* method, bool isReply);
    bool cryptBodies(const char* method, bool encrypt, const XString& password);
    // Takes no lock of its own and relies on the caller's. The index, or -1 for an unknown
    // pattern, is good only until the patterns change.
    int findPattern(const char* pattern) const;
    // With value true it gives the replacement, otherwise the pattern. An index without a pair
    // leaves the output empty and the result false.
    bool getReplacement(const char* method, int index, bool value, XString& out);

    bool addRecipient(Kind kind, const char* name, const char* address, LogBase& log);
    bool addMultipleRecip(const char* method, Kind kind, const XString& addresses);
    void clearRecipients(Kind kind);
    int getNumRecipients(Kind kind) const;
    bool getRecipientFull(const char* method, Kind kind, int index, XString& out);
    bool getRecipientName(const char* method, Kind kind, int index, XString& out);
    bool getRecipientAddr(Kind kind, int index, XString& out) const;
    bool getField(const char* name, XString& out) const;
    void setField(const char* name, const char* value);
    void addField(const char* name, const char* value, bool replace, LogBase& log);
    void getDate(const char* method, bool local, ZelvaneSysTime& out);
    // Has no local flag as getDate does, so whatever distinguishes local time from UTC must come
    // with the time itself.
    void setDate(const char* method, const ZelvaneSysTime& time);
    void getDateText(const char* method, bool local, XString& out);
    void setDateText(const char* method, const XString& text);

    const Email2* findPlainText() const;
    bool setMbTextBody(const char* charset, const DataBuffer& bytes, const char* contentType);
    bool setTextBody(const XString& text, const char* contentType);
    // Differs from the exported SetHtmlBody only in the case of its first letter, and unlike it
    // reports success.
    bool setHtmlBody(const XString& html);
    void warnOfMoreHtml();

    // The finders return nodes that still belong to the tree. Don't delete them, and don't keep
    // them beyond the lock or a load.
    Email2* findAttachment(int index, LogBase& log) const;
    bool addFileAttachment(const XString& path, const char* contentType, XString& typeOut);
    bool addDataAttachment(const char* filename, const char* contentType, int codePage, const DataBuffer& data);
    bool getPartAttr(const Email2* part, const XString& name, const XString& attrName, XString& out);
    // The files and both totals are references, so they can run on from one archive to the next
    // and be judged for the whole call rather than for each archive.
    bool unzipAttachment(const Email2& archive, ExtPtrArray& files, uint64_t& numBytes, int& numEntries);
    // Without a log parameter, unlike findAttachment, it suits the exported members, which write
    // to the object's own log.
    Email2* findRelatedItem(int index);
    const Email2* findAlternative(int index);
    const Email2* findNthPartOfType(int index, const XString& contentType, bool inlineOnly, bool excludeAttachments);
    // The content ID goes through a pointer so that exported forms that return it and those that
    // don't can share this code.
    bool addRelated(Email2* item, const char* failure, XString* contentId);
    bool addRelatedData(const char* filename, const DataBuffer& data, XString* contentId);
    bool addRelatedString(const XString& filename, const XString& text, const XString& charset, XString* contentId);
    template <typename Read>
    bool readRelatedItem(const char* method, int index, XString& out, Read read);
    bool getRelatedString(int index, const XString& charset, bool crlf, XString& out);
    // A pointer for the HTML lets AspUnpack, which has no output, and AspUnpack2, which has one,
    // use the same routine.
    bool unpackForWeb(const XString& prefix, const XString& dirPath, const XString& urlPath, bool cleanFiles,
                      DataBuffer* html);
    bool unpackMht(const Unpacking& how, DataBuffer* html);
    bool getAttachedMessageAttr(const char* method, int index, const XString& name, const XString& attrName,
                                XString& out);
    // The report type is what separates CreateDsn from CreateMdn, whose other parameters are the
    // same.
    ClsEmail* createReport(const char* reportType, const XString& explanation, const XString& fieldsXml,
                           bool headerOnly);

    // Value is deduced from both parameters, so they must have the same type: an int setting with
    // a long value does not compile.
    template <typename Value>
    void setLocked(Value& setting, Value value);
    // The parameter is a pointer to a member: it names a bool field of the common record rather
    // than an address. One helper thus serves any such field, and the name stays good when a load
    // replaces the record.
    bool readFlag(bool _zvEmailCommon::*flag) const;
    void setFlag(bool _zvEmailCommon::*flag, bool on);
    // The key is a pointer because it is optional: SetSigningCert and SetDecryptCert have none to
    // give, their variants ending in 2 do.
    Certificate* takeCert(ClsCert& cert, ClsPrivateKey* key);
    bool setSigningCert(ClsCert& cert, ClsPrivateKey* key);
    ClsCert* newCertObject(Certificate* cert);

    // Owned, and never null, since the constructor takes a reference. Members therefore use it
    // without a test.
    Email2* m_root;
    // Atomic, so that it can be read and set without waiting for the lock, for instance while
    // another thread is busy with the tree.
    std::atomic<bool> m_prependHeaders{false};
    std::atomic<bool> m_unpackUseRelPaths{true};
    // Kept in the order in which they were last set. SetReplacePattern preserves the uniqueness by
    // removing before it appends; code that appends directly, as Clone does, must start from an
    // empty list.
    ExtPtrArray m_replacements;  // StringPairs, no two with the same key
    // Not part of the tree, so handing over or cloning only the tree loses it. Whoever makes a new
    // object from a clone has to copy it separately.
    Security m_security;
};
