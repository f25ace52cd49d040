#pragma once

#include "core/strings/parse/ExpressionTermSource.h"
#include "core/time/ZelvaneSysTime.h"
#include "mail/common/PartRoles.h"
#include "mail/email/tree/_zvEmailCommon.h"
#include "mime/entity/EntitySource.h"
#include "mime/header/_zvContentType.h"
#include "mime/header/_zvEmailAddress.h"
#include "mime/header/MimeHeader.h"

class _clsCades;
class _zvCrypt;
class _zvIoParams;
class _zvOutput;
class _zvSymSettings;
class ClsStringArray;
class ExtPtrArraySb;
class MimeMessage2;
class SystemCerts;
class UnwrapInfo;

// Where a search has found a node. For the node that the search began with there is no parent.
struct _zvParentEmailPtr {
    class Email2* m_parent = nullptr;
    int m_index = 0;
    int m_depth = 0;
};

// One part of an e-mail; the root of a tree of them stands for the message. Beside its header a node keeps what the
// fields mean (sender, recipients, date, type, …), and the setters keep both in step.
//
// - Bodies are kept without their transfer encoding, and text as UTF-8: the message's charset counts only when it is
//   written. Files, also those of text, are kept as the bytes that they are.
// - What is signed, and text that we can't read all of, is written as it came, until it is changed.
// - Fields whose names begin with "ZVX-" or "ZVZ-" are the library's own notes. Bcc recipients have no field.
// - Getters append to `out` unless they say otherwise. Names of fields and types compare without regard to case.
// - create…, clone… and extract… give the caller a node to delete, or null. Nodes that are added are taken over, also
//   on failure. All other nodes that are returned stay the tree's.
// - Threads: the tree's owner serialises access, also for reading.
class Email2 : public NonRefCountedObj, public ExpressionTermSource, public HasSource<Email2> {
  public:
    enum RecipientKind { kTo = 1, kCc = 2, kBcc = 3 };
    enum Enclosure { kMixed = 1, kAlternative = 2, kRelated = 3, kDigest = 4, kReport = 5 };

    static constexpr char kPrivatePrefix[] = "ZVX-";  // of the fields that are never sent
    static constexpr char kBounceAddressField[] = "ZVX-Bounce-Address";
    static constexpr char kReturnReceiptField[] = "ZVX-ReturnReceipt";
    static constexpr char kFileDistListField[] = "ZVX-FileDistList";
    static constexpr char kHeaderOnlyField[] = "ZVZ-HeaderOnly";  // with some lines of the body, perhaps

    ~Email2() override;
    // An empty plain text with MIME-Version, Date, Message-ID and X-Priority.
    static Email2* createNewObject(_zvEmailCommon& common);
    static Email2* createNewObject0(_zvEmailCommon& common);  // without any field

    // ---- What the whole message shares ----
    _zvEmailCommon& common() const { return m_common; }
    int get_charset_codepage() const { return m_common.m_charset.getCodePage(); }  // 0 while there is none
    const char* get_charset_name() const { return m_common.m_charset.getName(); }
    void use_codepage(int codePage);  // 0 changes nothing
    void forgetSources();             // here and below: texts go out in the message's charset, but for signed ones
    int getIdOnServer() const { return m_common.m_idOnServer; }
    void setIdOnServer(int id) { m_common.m_idOnServer = id; }
    bool getSendSigned() const { return m_common.m_sendSigned; }
    bool getSendEncrypted() const { return m_common.m_sendEncrypted; }
    bool getReceivedSigned() const;
    bool getReceivedEncrypted() const;

    // ---- Loading. Damaged MIME is repaired, and a bad signature is no failure: the common record tells. ----
    struct Loading {
        SystemCerts* unwrapWith = nullptr;  // where S/MIME finds certificates and keys; null leaves its layers on
        bool clearInput = false;            // as soon as it is parsed, to have the message in memory only once
        bool sourceIsUtf8 = false;          // whatever its labels say
    };
    static Email2* createFromMimeText2(_zvEmailCommon& common, StringBuffer& text, const Loading& how, LogBase& log);
    // It always clears its input.
    static Email2* createFromMimeDb(_zvEmailCommon& common, DataBuffer& bytes, const Loading& how, LogBase& log);
    // From a retrieved message whose dots are no longer stuffed. It keeps its shape, and the bytes are used up.
    static Email2* createFromPop3(_zvEmailCommon& common, DataBuffer& bytes, SystemCerts* unwrapWith, LogBase& log);
    // Leaves nothing in the entity.
    static Email2* createFromMimeObject2(_zvEmailCommon& common, MimeMessage2& entity, SystemCerts* unwrapWith,
                                         LogBase& log);
    // Turn alternative or mixed inside related the right way round.
    void checkFixAltRelatedNesting(LogBase& log) { liftOutOfRelated(kAlternative, log); }
    void checkFixRelMixNesting(LogBase& log) { liftOutOfRelated(kMixed, log); }

    // ---- Writing. Text that the message's charset can't hold is written and labelled as UTF-8. False when memory is
    // short or the sink fails. ----
    struct Assembly {
        const char* skipPrefix = nullptr;  // fields whose names begin with it are left out, in all parts
        bool contentFieldsOnly = false;    // of the top header: type, transfer encoding and disposition
    };
    bool assembleMimeBody2(StringBuffer& out, const Assembly& how, LogBase& log);
    bool assembleMimeBody2(_zvOutput& out, const Assembly& how, _zvIoParams& io, LogBase& log);
    // A signature and an envelope can't be made again from the tree. So a message that came with them is stored as it
    // came, with our notes if they are wanted; new header fields don't matter. False when it had none, or when its
    // content has changed.
    bool getMimeAsReceived(bool withNotes, StringBuffer& out) const;
    // For a change to this node's header that the application hasn't asked for.
    template <typename Change>
    void changeUnasked(Change change) {
        const EntitySource::Ptr received = m_common.m_received;
        const bool wasChanged = m_isChanged;
        change();
        m_common.m_received = received;
        m_isChanged = wasChanged;
    }
    void safeguardBodies();  // here and below: a transfer encoding for what wouldn't survive without one
    void avoidEightBit();    // the same for 8-bit text alone
    bool getEmailXml(bool withDeclaration, StringBuffer& out, LogBase& log);
    unsigned int getEmailSize() const;  // an estimate of the MIME; of a mere header, what the server said
    unsigned int getSendCost() const;   // for progress

    // ---- Copies, each with a common record of its own ----
    // With borrowLargeBodies the copy mustn't outlive this tree, nor any change to it.
    Email2* clone_v3(bool borrowLargeBodies) const;
    Email2* cloneToMht2(const StringBuffer& html, LogBase& log) const;  // as HTML, with only what that refers to
    void convertToReply(LogBase& log) { convertToAnswer(true, log); }
    void convertToForward(LogBase& log) { convertToAnswer(false, log); }

    // ---- S/MIME: a new tree, with this one's common record, that carries this one. `partName` is the file name of the
    // signature or the envelope. ----
    struct Signing {
        bool embedCertChain = false;
        bool includeRootCert = false;
        int signingAlg = 0;  // of CryptDefs
        const char* partName = "smime.p7s";
    };
    // With the signing certificate, or else the sender's in `certs`; the hash is the one of setMicalg.
    Email2* createSignedData(const Signing& how, _clsCades& cades, SystemCerts& certs, LogBase& log);
    Email2* createMultipartSigned(const Signing& how, _clsCades& cades, SystemCerts& certs, LogBase& log);
    struct Encrypting {
        int cryptAlgorithm = 2;  // an id of _zvCrypt
        int keyLength = 128;
        bool oaep = false;
        int oaepHash = 7;  // ids of _zvHash
        int oaepMgfHash = 1;
    };
    // For the encryption certificates, or else for those that `certs` has and trusts of all recipients.
    Email2* createPkcs7Mime(const Encrypting& how, const char* partName, SystemCerts& certs, LogBase& log);
    // The bodies under a key. Both change all of them or none.
    bool aesStandardEncryptAnsi(_zvCrypt& aes, _zvSymSettings& settings, LogBase& log);
    bool aesStandardDecryptAnsi(_zvCrypt& aes, bool legacy, _zvSymSettings& settings, LogBase& log);

    // ---- The tree ----
    int getNumParts() const { return m_parts.getSize(); }
    Email2* getPart(int i) const { return static_cast<Email2*>(m_parts.elementAt(i)); }  // or null
    bool insertSubPartAtIndex(Email2* node, int i);                                      // a negative i appends
    bool appendSubPart(Email2* node) { return insertSubPartAtIndex(node, -1); }
    Email2* extractSubpartByIndex(int i);
    bool takeSubpartsOf(Email2& other) { return editParts().transferPtrs(other.m_parts); }  // behind its own
    void removeAllSubparts();
    // What the node holds becomes its first part, unless that is an empty plain text.
    bool convertToMultipartX(const char* multipartType);
    // These begin with the node itself. The enclosures nearest to it go first, down to four levels.
    Email2* findContentType(const char* type);
    Email2* findMultipartEnclosure(Enclosure kind);
    Email2* findMultipartEnclosureV2(Enclosure kind, _zvParentEmailPtr& place);
    // Of the leaves, level by level; `count` gets the number that were met.
    Email2* getNthPartOfType(int index, const char* type, bool inlineOnly, bool excludeAttachments, int& count);

    // ---- What a node is ----
    bool equalsContentType(const char* type) const { return m_contentType.m_mediaType.equalsIgnoreCase(type); }
    bool typeBeginsWith(const char* lowerCase) const { return m_contentType.m_mediaType.beginsWith(lowerCase); }
    bool isMultipart() const { return typeBeginsWith("multipart"); }
    bool isMultipartMixed() const { return isMixedType(getContentType()); }  // also of a kind that nobody knows
    bool isMultipartAlternative() const { return hasType("multipart/alternative"); }
    bool isMultipartRelated() const { return hasType("multipart/related"); }
    bool isMultipartDigest() const { return hasType("multipart/digest"); }
    bool isMultipartReport() const { return hasType("multipart/report"); }
    bool isMessage() const { return hasType("message/rfc822"); }
    bool isReportPart() const;
    bool isEmailAttachment(bool underMixed) const {
        return judgePart(getFacts(), underMixed).kind == PartRole::kAttachment;
    }
    bool isStrictAttachment() const { return ::isStrictAttachment(getFacts()); }  // wherever it stands
    // Some mailers put files between the pieces of a plain text, all in one multipart/mixed.
    bool continues(const Email2& letter) const;
    bool isNotAlternativeBody() const;

    // ---- Header fields. Values lose CR and LF. Address fields keep their encoded words; others are decoded. ----
    const MimeHeader& header() const;
    bool getHeaderFieldUtf8(const char* name, StringBuffer& out) const;
    bool hasHeaderField(const char* name) const { return header().hasField(name); }
    void getSubjectUtf8(StringBuffer& out) const { getHeaderFieldUtf8("Subject", out); }
    void getUidlUtf8(StringBuffer& out) const { getHeaderFieldUtf8("X-UIDL", out); }
    void getQBEncodedMimeHeader(StringBuffer& out, LogBase& log) const;
    // Date, From, Reply-To, Content-ID, Content-Type and Content-Transfer-Encoding set what they mean, too, and are
    // never added twice. To and Cc add no recipient.
    void setHeaderField(const char* name, const char* value, bool atFront = false);
    void addHeaderField2(const char* name, const char* value, bool atFront = false);
    void removeHeaderField(const char* name);  // all of the name, and what they mean
    void clearBccFromHeader() {
        if (hasHeaderField("Bcc")) editHeader("Bcc").removeMimeField("Bcc", true);
    }
    // The library's own notes. In a message from outside they would steer what is sent and deleted.
    void removePrivateFields();
    void setPrivateFields(const char* lines);  // in the place of all that there are
    void setDate(const char* rfc822, bool writeHeader);
    void resetDate();
    void renewDate();                         // unless it was set, loaded or removed
    bool getDate(ZelvaneSysTime& out) const;  // false when no date could be read: it is when the node was made
    bool generateMessageID(LogBase& log);
    void supplyTermValue(const char* term, StringBuffer& out) override;  // a field, or "body"
    void logEmailStructure(LogBase& log) const;

    // ---- What describes the content ----
    const char* getContentType() const { return m_contentType.m_mediaType.getString(); }  // in lower case
    const char* getName() const { return m_contentType.m_name.getString(); }
    const char* getMicalg() const { return m_contentType.m_micalg.getString(); }
    const char* getContentEncoding() const { return m_encoding.getString(); }
    const char* getContentId() const { return m_contentId.getString(); }  // with its angle brackets
    const char* getDisposition() const { return m_disposition.getString(); }
    const char* getStoredFilename() const { return m_filename.getString(); }
    void getBareContentId(StringBuffer& out) const;  // replaces `out`, as does the next
    void getFilenameUtf8(StringBuffer& out) const;   // from wherever there is one; or made up from the type
    struct TypeSettings {                            // null leaves one out
        const char* name = nullptr;
        const char* protocol = nullptr;
        const char* micalg = nullptr;
        const char* smimeType = nullptr;
    };
    void setContentTypeUtf8(const char* type, const TypeSettings& parameters);  // a multipart gets a new boundary
    void refreshContentTypeHeader();
    void setName(const char* name);
    void setMicalg(const char* hashName);
    void setOwnCodePage(int codePage);  // what a text attachment is labelled with
    void setContentEncodingNonRecursive(const char* encoding);
    void setContentEncodingRecursive(const char* encoding);  // of all text and EDIFACT parts
    void setContentId(const char* id);
    bool generateContentId(LogBase& log);
    void setContentDispositionUtf8(const char* disposition, const char* filename);
    void setContentDisposition1(const char* disposition) {
        setContentDispositionUtf8(disposition, getStoredFilename());
    }
    void setFilenameUtf8(const char* filename) { setContentDispositionUtf8(getDisposition(), filename); }
    static void getTypeFromExtension(const char* lowerCase, StringBuffer& out);  // nothing when it isn't known

    // ---- Sender and recipients. Names are decoded; a list or a control character is no address. ----
    bool setFromFullUtf8(const char* text);
    void setFromName(const char* name);
    bool setFromAddr(const char* address);
    void getFromFullUtf8(StringBuffer& out) const;
    void getFromNameUtf8(StringBuffer& out) const;
    void getFromAddrUtf8(StringBuffer& out) const { out.append(m_from.m_address.getString()); }
    void setReplyToUtf8(const char* text);  // what is no address removes it
    void getReplyToUtf8(StringBuffer& out) const;
    bool addRecipient(RecipientKind kind, const char* name, const char* address);
    int addMultipleRecip(RecipientKind kind, const char* list);  // answers how many it has added
    void clearRecipients(RecipientKind kind);

    int getNumRecipients(RecipientKind kind) const { return recipients(kind).getSize(); }
    // False when there is none.
    bool getRecipientFullUtf8(RecipientKind kind, int i, StringBuffer& out) const;
    bool getRecipientNameUtf8(RecipientKind kind, int i, StringBuffer& out) const;
    bool getRecipientAddrUtf8(RecipientKind kind, int i, StringBuffer& out) const;
    void getAllRecipients(RecipientKind kind, StringBuffer& out) const;  // as a field has them
    // Adds new strings, with the replacements made, for the addresses that the list lacks in any case.
    bool addRecipientsForType(RecipientKind kind, ExtPtrArraySb& list, const ExtPtrArray* replacements) const;
    bool getAllRecipientAddressesA(ExtPtrArraySb& list, const ExtPtrArray* replacements) const;
    void getSmtpReversePathUtf8(StringBuffer& out, LogBase& log) const;  // replaces `out`

    // ---- Mail merge, by a list of StringPairs: one after the other, in texts, fields and addresses ----
    void replaceStrings(const ExtPtrArray& replacements, LogBase& log);
    static void replaceStringsSb(const ExtPtrArray& replacements, StringBuffer& text);

    // ---- Reading bodies ----
    const DataBuffer& getNonMultipartBody3() const { return m_body; }  // the node's own
    // That as UTF-8. The code page counts for a file that names no charset; what is UTF-8 anyway is that.
    bool getOwnText(StringBuffer& out, int codePage = 1252) const;
    bool getEffectiveText(StringBuffer& out) const;                             // the text that a reader is shown first
    const DataBuffer& getEffectiveBodyObject3() { return firstLeaf().m_body; }  // of whatever type
    // The forms of the text to choose from, one of each type. The list doesn't own them.
    void enumerateAlternatives(ExtPtrArray& out);
    int getNumAlternatives();
    Email2* getAlternative(int i);
    Email2* getAlternativeByContentType(const char* type);
    Email2* getHtmlAlternative() { return getAlternativeByContentType("text/html"); }
    Email2* getPlainTextAlternative() { return getAlternativeByContentType("text/plain"); }
    // The HTML form of the text that comes first. Later HTML is a text of its own, such as a list's footer.
    Email2* getHtmlOfLetter();
    // Only where first parts lead to them.
    Email2* findHtmlPart() { return findFirstBody("text/html"); }
    Email2* findPlainTextPart() { return findFirstBody("text/plain"); }
    bool hasHtmlBody() { return findHtmlPart() != nullptr; }
    bool hasPlainTextBody() { return findPlainTextPart() != nullptr; }
    bool getHtmlBodyUtf8(StringBuffer& out);
    bool getPlainTextBodyUtf8(StringBuffer& out);  // of a report: its first part
    void captureHyperlinkUrls(ExtPtrArraySb& urls);

    // ---- Setting bodies. The bytes are taken over; text is UTF-8. The result is the node that holds them, or null.
    Email2* setBody(DataBuffer& body, bool isText, const char* type, LogBase& log);  // in place of the only one
    Email2* addAlternativeBody(DataBuffer& body, bool isText, const char* type, LogBase& log);
    Email2* addCalendarAlternative(DataBuffer& body, const char* method, LogBase& log);
    void setBodyDb(DataBuffer& body) { editBody().takeData(body); }  // the node's own, and nothing else
    void removeAlternative(const char* type, LogBase& log);
    void moveMtMixedPlainTextToAlt();  // so that an HTML body will go beside it
    void unSpamify();
    // Makes the message's charset one that has the characters of this text, too.
    void chooseCharsetIfNecessary(const DataBuffer& utf8, LogBase& log);
    void chooseCharsetIfNecessaryX(const XString& text, LogBase& log);
    bool updateHtmlMetaCharset(LogBase& log);

    // ---- Attachments. Each kind of part has one numbering, for counting, getting and removing. ----
    const ExtPtrArray& getAttachments(LogBase& log);  // good until the tree changes
    int getNumAttachments(LogBase& log) { return getAttachments(log).getSize(); }
    Email2* getAttachment(int i);
    bool dropSingleAttachment(int i, LogBase& log);  // false also for a message that is nothing but its attachment
    void dropAttachments();
    void warnOfMissingAttachments(LogBase& log);  // that a fetch has left on the server
    void dropAllButTexts();                       // and the pictures in them
    // Those of them that are below this one; `taken` gets them, for the caller to delete.
    void dropParts(const ExtPtrArray& nodes, ExtPtrArray* taken = nullptr);
    // Without a type (null or empty) the name's extension decides.
    static Email2* createAttachmentFromFileX(_zvEmailCommon& common, const XString& path, const char* type,
                                             LogBase& log);
    static Email2* createAttachmentFromDataUtf8(_zvEmailCommon& common, const char* filename, const char* type,
                                                const DataBuffer& data);
    bool addAttachment(Email2* node);  // null is false
    void removeAttachmentPaths();

    // ---- Related items: what the HTML refers to, by a new Content-ID or by name (NoCid) ----
    int getNumRelatedItems();
    Email2* getRelatedItem(int i);
    void dropRelatedItem(int i);  // never the part that holds the body
    void dropRelatedItems();
    static Email2* createRelatedFromFileUtf8(_zvEmailCommon& common, const char* path, LogBase& log);
    static Email2* createRelatedFromFileNoCid(_zvEmailCommon& common, const char* path, const char* name, LogBase& log);
    static Email2* createRelatedFromDataUtf8(_zvEmailCommon& common, const char* name, const DataBuffer& data,
                                             LogBase& log);
    static Email2* createRelatedFromDataNoCid(_zvEmailCommon& common, const char* name, const DataBuffer& data);
    bool addRelatedContent(Email2* item);  // null is false
    void fixRelated(LogBase& log);         // attachments that the HTML shows become related items

    // ---- Attached messages and digests. The loaded ones have a common record of their own, and no private fields.
    bool attachMessage(const DataBuffer& mime);
    int getNumAttachedMessages();
    Email2* getAttachedMessagePart(int index);
    Email2* getAttachedMessage(int index, SystemCerts* unwrapWith, LogBase& log);  // the caller's
    bool removeAttachedMessage(int index);
    void removeAttachedMessages();
    int getNumDigests() const;                                                     // of multipart/digest itself
    Email2* getNthDigest(int index, SystemCerts* unwrapWith, LogBase& log) const;  // the caller's

    // ---- Reports about delivery, reading and abuse. The getters replace `out`. ----
    int getNumReports();
    bool getReport(int index, StringBuffer& out);
    bool getDeliveryStatusContent(XString& out, LogBase& log);
    bool getDeliveryStatusInfo(const char* fieldName, StringBuffer& out, LogBase& log);
    bool getDsnFinalRecipients(ClsStringArray& addresses, LogBase& log);  // appends

    // ---- Names and encoded words ----
    static void genEmailFilename2(const ZelvaneSysTime& date, StringBuffer& out);  // e_20240102_030405_….eml
    void genEmailFilename(StringBuffer& out) const { genEmailFilename2(m_date, out); }
    static void bEncodeData(const DataBuffer& data, const char* charset, StringBuffer& out);
    static void qEncodeData(const DataBuffer& data, const char* charset, StringBuffer& out);

  private:
    class Loader;
    class Writer;
    using Test = bool (Email2::*)() const;

    explicit Email2(_zvEmailCommon& common);
    bool hasType(const char* lowerCase) const { return m_contentType.m_mediaType.equals(lowerCase); }
    bool hasDisposition(const char* disposition) const { return m_disposition.equalsIgnoreCase(disposition); }
    bool isEnclosure(Enclosure kind) const;
    // inContent: of more than the header fields that say nothing of the content.
    void noteChange(bool inContent);
    static Email2* asItCame(Email2* root, DataBuffer& received);
    MimeHeader& editHeader(const char* fieldName);
    ExtPtrArray& editParts();
    DataBuffer& editBody();
    DataBuffer& editText();                                  // of a file, too: its body is UTF-8 from then on
    void replaceField(const char* name, const char* value);  // an empty value removes it
    bool setMeaningfulField(const char* name, const char* value, bool atFront);
    void setEncodingViaCodePage(int codePage);
    void setTypeField(const _zvCharset& charset, bool usAsciiDefault);
    bool copyHeader(const Email2& source);
    Email2* clone_v3_inner(_zvEmailCommon& common, bool borrowLargeBodies) const;
    bool getEmailXmlR(ClsXml& element, LogBase& log);
    uint64_t estimateSize() const;
    uint64_t estimateSendCost() const;

    const ExtPtrArray& recipients(RecipientKind kind) const { return m_recipients[kind - kTo]; }
    ExtPtrArray& recipients(RecipientKind kind) { return m_recipients[kind - kTo]; }
    const _zvEmailAddress* recipient(RecipientKind kind, int i) const;
    void noteRecipients(RecipientKind kind, const char* fieldName);
    void writeRecipientFields() const;
    void updateFromInHeader();
    void replaceInHeader(const char* pattern, const char* replacement, LogBase& log);

    Email2& firstLeaf();
    Email2* findFirstBody(const char* type);
    bool isHtmlOf(const Email2& text) const;
    void collectAlternatives(ExtPtrArray& out);
    void labelUtf8();  // a file of text that has no label: readers would take another charset
    void replaceEmailBody(DataBuffer& body, bool isText, const char* type);
    Email2* replaceOrAddNonMultipart(bool htmlFirst, DataBuffer& body, bool isText, const char* type);
    Email2* ensureAlternativeEnclosure();
    Email2* findPlainTextInRelated();
    Email2* findRelatedForHtml();
    Email2* findPlainTextBeside();
    int chooseFirstCharset(const DataBuffer& utf8, LogBase& log) const;
    void prepHtmlBody(DataBuffer& body, LogBase& log);
    void safeguardBody();
    void reshapeToAnswer(bool isReply);
    void convertToAnswer(bool isReply, LogBase& log);
    void joinThread(bool isReply);
    void dropSignatures();
    void becomeItsOnlyPart();
    void quoteHeaderInBodies(const StringBuffer& subject, LogBase& log);
    void liftOutOfRelated(Enclosure kind, LogBase& log);
    void mergeRelatedSiblings();
    void putTextFirst();  // where pictures, files or messages stand in front of it
    void gatherText();    // the same, and what continues it joins it
    void moveFirstHtmlTo(Email2& other, int index);
    Email2* findMixedWithHtml();
    void removeTextsOf(Email2& mixed, const char* type);

    PartFacts getFacts(bool withParts = false) const;
    void logAttachmentReason(const char* reason, LogBase& log) const;
    void collectEnclosed(Test isWanted, bool inReportsOfReports, ExtPtrArray& out);
    Email2* detach(const Email2* node, int guess = 0);  // which of its parts that may be
    void noteFormerText(const char* type = nullptr);
    void unwrapLoneText();
    void dropAttachmentsForTempMht(const StringBuffer& html, LogBase& log);
    Email2* loadMessageInside(SystemCerts* unwrapWith, LogBase& log) const;
    const DataBuffer* findDeliveryStatus(int callerNumber, LogBase& log);
    static Email2* createEmptyMultipart(_zvEmailCommon& common, const char* type);
    static Email2* createNamedPart(_zvEmailCommon& common, const char* name, const StringBuffer& type);

    bool sign(const StringBuffer& content, bool detached, const Signing& how, _clsCades& cades, SystemCerts& certs,
              DataBuffer& out, LogBase& log);
    bool findRecipientCerts(SystemCerts& certs, ExtPtrArray& holders, LogBase& log) const;
    Email2* createCmsCarrier(DataBuffer& der, const char* partName, const TypeSettings& type) const;

    _zvEmailCommon& m_common;  // one reference
    int m_ownCodePage = 0;     // of a file
    bool m_isFile = false;     // its body isn't text in UTF-8
    bool m_isFormer = false;   // the text of a letter whose files were dropped, until the next one comes, or its item
    bool m_isRemoved = false;  // a former text that was to be removed itself: any form takes its place
    DataBuffer m_body;
    ExtPtrArray m_parts;  // never null; changed through editParts
    // Read through header() and changed through editHeader(), which write the recipients' fields when they are due:
    // adding many recipients one by one would take quadratic time otherwise.
    mutable MimeHeader m_header;
    mutable const char* m_dueFields[2] = {};  // their names, for To and Cc
    ExtPtrArray m_recipients[3];              // _zvEmailAddresses
    _zvEmailAddress m_from;
    ZelvaneSysTime m_date;
    bool m_isDated = false;
    bool m_isOwnDate = false;  // from resetDate
    StringBuffer m_disposition;
    StringBuffer m_encoding;
    StringBuffer m_contentId;
    StringBuffer m_filename;
    _zvContentType m_contentType;
    ExtPtrArray m_attachments;  // not owned; as of this many changes:
    uint64_t m_attachmentsAsOf = UINT64_MAX;
};
