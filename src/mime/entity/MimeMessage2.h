#pragma once

#include "core/base/ZelvaneObjectWithId.h"
#include "core/buffers/DataBuffer.h"
#include "core/text/_zvCharset.h"
#include "mime/entity/EntitySource.h"
#include "mime/header/_zvContentType.h"
#include "mime/header/MimeHeader.h"

class _clsCades;
class ExtPtrArraySb;
class SystemCerts;
class UnwrapInfo;
class XString;

// One MIME entity: a header, a body, and the entities that are its parts. A tree of them is a MIME document in memory.
//
// - The body is kept without its transfer encoding. Text is kept as UTF-8, and goes back into its charset when it is
//   written. A loaded attachment is kept as the bytes that it came as, also one of text; it has no charset here.
// - A message/rfc822 part is a leaf.
// - Setters keep the header's fields and what is known about them (type, disposition, …) in step. Who changes m_header
//   or m_contentType directly calls refreshCaches or refreshContentTypeHeader.
// - Getters with `out` append unless they say otherwise. Names of fields and types compare without regard to case.
// - Input never makes a tree deeper than kMostLevels, so walks may recurse.
// - Threads: the tree's owner serialises access.
class MimeMessage2 : public ZelvaneObjectWithId, public HasSource<MimeMessage2> {
  public:
    static constexpr int kMostLevels = 100;
    static constexpr char kPreamble[] = "This is a multi-part message in MIME format.";

    MimeMessage2() { m_parts.m_ownsObjects = true; }
    static MimeMessage2* createNewObject();  // null when memory is short, as for the next
    MimeMessage2* cloneMimeMessage() const;  // with all below it, and with the signed bytes
    void clear();                            // keeps the charset
    // Takes the other's header, body and parts in place of its own. The other mustn't be part of this one.
    void takeMimeMessage(MimeMessage2& other);
    uint64_t getObjectId() const { return m_objectId; }

    _zvCharset m_charset;
    _zvContentType m_contentType;
    MimeHeader m_header;

    // ---- Parsing: replaces all. Damaged MIME is repaired; false only for what exceeds memory or all reason. ----
    // Text, whose line ends all become CR LF when it has an empty line of another kind. sourceIsUtf8: it is text
    // in the sense of MessageText.h, whose letters are in UTF-8 whatever the labels say.
    bool loadMimeComplete(const StringBuffer& text, LogBase& log, bool sourceIsUtf8);
    // Bytes, whose line ends are changed only when they are bare throughout.
    bool loadMimeCompleteDb(const DataBuffer& bytes, LogBase& log);
    bool loadMimeComplete2(const char* data, unsigned int length, bool mayNormalise, LogBase& log, bool sourceIsUtf8);
    // The same, faster for a large attachment. The buffer is empty afterwards; but it keeps a message with secured
    // parts, whose bytes nobody can make again.
    bool takeMimeComplete(DataBuffer& bytes, bool mayNormalise, LogBase& log, bool sourceIsUtf8);
    // From header text, a body in its transfer encoding, and finished entities, which are taken out of the list.
    bool loadMime(const StringBuffer& headerText, const char* body, unsigned int length, ExtPtrArray& children,
                  bool bodyIsUtf8, LogBase& log);
    // The first CR LF CR LF, else LF LF, else CR CR; or null.
    static const char* findEndOfHeader(const char* text);

    // ---- The tree. Entities that are added are taken over, and deleted when that fails. ----
    int getNumParts() const { return m_parts.getSize(); }
    MimeMessage2* getPart(int i) const { return static_cast<MimeMessage2*>(m_parts.elementAt(i)); }  // or null
    bool addPart(MimeMessage2* part) { return insertPart(getNumParts(), part); }
    bool insertPart(int index, MimeMessage2* part);
    MimeMessage2* extractPart(int i);  // the caller's; or null
    void removePart(int i) { delete extractPart(i); }
    void replacePart(int i, MimeMessage2* part);  // the old one is the caller's; nothing happens without one
    // They are the caller's; behind what `out` has. False when memory is short.
    bool extractParts(ExtPtrArray& out) { return getNumParts() == 0 || out.transferPtrs(m_parts); }
    void removeSubparts() { m_parts.removeAllObjects(); }
    MimeMessage2* findByZelvaneObjectId(uint64_t id);
    // These two look below this entity only. `parent` may be null.
    MimeMessage2* findContentType(MimeMessage2** parent, const char* type);
    MimeMessage2* findMultipartRelated() { return findContentType(nullptr, "multipart/related"); }
    MimeMessage2* getHtmlBodyObject();         // the HTML form of a message; or null
    bool getHtmlBody(DataBuffer& out) const;   // the same, but only where first parts lead to it
    MimeMessage2* getAppleDoubleAttachment();  // extracts the data fork of multipart/appledouble

    // ---- The header ----
    // Both replace `out`. Decoded address fields are for showing: parse the raw value.
    bool getHeaderFieldUtf8(const char* name, StringBuffer& out, LogBase& log) const {
        return getHeaderFieldUtf8_2(name, true, out, log);
    }
    bool getHeaderFieldUtf8_2(const char* name, bool decode, StringBuffer& out, LogBase& log) const;
    int getNumHeaderFields() const { return m_header.getNumFields(); }
    bool getHeaderFieldName(int i, StringBuffer& out) const { return m_header.getFieldNameUtf8(i, out); }
    bool getHeaderFieldValue(int i, bool decode, StringBuffer& out, LogBase& log) const;
    bool getSubFieldUtf8(const char* name, const char* attribute, StringBuffer& out) const {  // replaces `out`
        return m_header.getSubFieldUtf8(name, attribute, out);
    }
    int getHeaderDetectedCP() const { return m_header.getDetectedCP(); }
    void addHeaderFieldUtf8(const char* name, const char* value, LogBase& log);         // also an empty one
    void addReplaceHeaderFieldUtf8(const char* name, const char* value, LogBase& log);  // an empty value removes
    void removeHeaderField(const char* name, bool all, LogBase& log);
    void collapseMultiple(const char* name, LogBase& log);
    void moveHeaderToBottom(const char* name) { m_header.moveToBottom(name); }
    void removeHeaderFieldsAfterSig();  // all that don't describe the content
    // Moves those to the end of another header.
    bool moveOuterFieldsTo(MimeHeader& target);
    // Append _zvEmailAddress objects, whose names are decoded.
    void getEmailAddresses(const char* name, ExtPtrArray& list, LogBase& log) const;
    void getAndRemoveBccAddresses(ExtPtrArray& list, LogBase& log);
    void refreshCaches(LogBase& log);

    // ---- Content type and charset. Setters rebuild the field when they change something; null is empty. ----
    const char* getContentType() const { return m_contentType.m_mediaType.getString(); }  // in lower case
    const char* getCharset() const { return m_charset.getName(); }
    void getCharset(StringBuffer& out) const;  // of text and messages only
    void getCharset2(StringBuffer& out) const { out.setString(getCharset()); }
    int getCharsetCodePage() const { return m_charset.getCodePage(); }
    bool getFormatFlowed() const { return m_contentType.m_formatFlowed; }

    // Without `refresh` the field waits for the next rebuild. Plain types drop the parameters of S/MIME.
    void setContentType(const char* type, bool refresh, LogBase& log);
    struct TypeSettings {  // null leaves one as it is; but only a multipart keeps its boundary
        const char* type = nullptr;
        const char* name = nullptr;
        const char* protocol = nullptr;
        const char* micalg = nullptr;
        const char* boundary = nullptr;
        const char* smimeType = nullptr;
        const char* typeParameter = nullptr;
    };
    void setContentType(const TypeSettings& settings, LogBase& log);
    void setBoundary(const char* value, LogBase& log) { setParameter(m_contentType.m_boundary, value, log); }
    void setNameUtf8(const char* value, LogBase& log) { setParameter(m_contentType.m_name, value, log); }
    void setProtocol(const char* value, LogBase& log) { setParameter(m_contentType.m_protocol, value, log); }
    void setMicalg(const char* value, LogBase& log) { setParameter(m_contentType.m_micalg, value, log); }
    void setSMimeType(const char* value, LogBase& log) { setParameter(m_contentType.m_smimeType, value, log); }
    void setSubType(const char* value, LogBase& log) { setParameter(m_contentType.m_type, value, log); }
    void setNewBoundary(LogBase& log);
    void setCharset(const _zvCharset& charset, LogBase& log);
    bool setCharset(const char* name, LogBase& log);  // false for an unknown name; an empty one clears
    void clearCharset(LogBase& log) { setCharset(_zvCharset(), log); }
    void refreshContentTypeHeader(LogBase& log);

    // Each clears the entity first.
    void newMultipartMixed(LogBase& log) { newMultipart("multipart/mixed", nullptr, log); }
    void newMultipartRelated(LogBase& log) { newMultipart("multipart/related", nullptr, log); }
    void newMultipartAlternative(LogBase& log) { newMultipart("multipart/alternative", nullptr, log); }
    void newMultipartReport(const char* reportType, LogBase& log) { newMultipart("multipart/report", reportType, log); }
    void newMessageRfc822(const XString& mime, LogBase& log);
    void newMessageRfc822Sb(const StringBuffer& mime, LogBase& log);

    // ---- Disposition, file name and transfer encoding ----
    const char* getDisposition() const { return m_disposition.getString(); }
    const char* getContentEncoding() const { return m_encoding.getString(); }
    const char* getMimeFilename() const { return m_filename.getString(); }  // of the disposition only
    const char* getContentId() const { return m_contentId.getString(); }    // with its angle brackets
    void getDisposition(StringBuffer& out) const { out.append(m_disposition); }
    void getContentEncoding(StringBuffer& out) const { out.append(m_encoding); }
    void getMimeFilename(StringBuffer& out) const { out.append(m_filename); }
    void getContentId(StringBuffer& out) const { out.append(m_contentId); }
    void setContentDisposition(const char* disposition, const char* filename, LogBase& log);
    void setDisposition(const char* disposition, LogBase& log);  // an empty one takes the file name with it
    void setFilenameUtf8(const char* filename, LogBase& log);    // without a disposition: an attachment
    void makeAttachmentFilenamesRelative(LogBase& log);          // here and below
    void setContentEncoding(const char* encoding, LogBase& log) {
        addReplaceHeaderFieldUtf8("Content-Transfer-Encoding", encoding, log);
    }

    // ---- What it is ----
    bool hasType(const char* lowerCase) const { return m_contentType.m_mediaType.equals(lowerCase); }
    bool typeBeginsWith(const char* lowerCase) const { return m_contentType.m_mediaType.beginsWith(lowerCase); }
    bool isMultipart() const { return typeBeginsWith("multipart"); }
    bool isMultipartMixed() const { return hasType("multipart/mixed"); }
    bool isMultipartRelated() const { return hasType("multipart/related"); }
    bool isMultipartAlternative() const { return hasType("multipart/alternative"); }
    bool isMultipartVoiceMessage() const { return hasType("multipart/voice-message"); }
    bool isAttachment() const { return m_disposition.equalsIgnoreCase("attachment"); }
    // An attachment, or a file that a form uploads: its bytes are nobody's to convert.
    bool isFile() const {
        return isAttachment() || (m_disposition.equalsIgnoreCase("form-data") && m_filename.getSize());
    }
    bool isSignaturePart() const;
    bool isMultipartSigned() const;  // not for PGP
    bool isSignedData() const;       // the content is inside the signature
    bool isEnvelopedData() const;
    bool isSmimeEncrypted() const;
    bool containsSignedParts() const;  // here or below, as the next
    bool containsEncryptedParts() const;
    bool containsSecuredParts() const;  // either, and what PGP has signed

    // ---- The body as it is kept ----
    const DataBuffer& getMimeBodyDb() const { return m_body; }
    void takeMimeBody(DataBuffer& bytes);
    void extractMimeBody(DataBuffer& out) { out.takeData(m_body); }  // replaces `out`
    bool setMimeBodyBinary2(const void* bytes, unsigned int n);
    bool setMimeBodyString(const StringBuffer& utf8) { return setMimeBodyBinary2(utf8.getString(), utf8.getSize()); }
    bool setMimeBodyString_UnencodedX(const XString& text);
    // Also sets the type, and a charset and a transfer encoding where they are needed and missing.
    bool setBodyFromText(const XString& text, const char* type, LogBase& log);
    bool setBodyFromPlainText(const XString& text, LogBase& log) { return setBodyFromText(text, "text/plain", log); }
    // How this entity came, if that is kept. Of the first part of multipart/signed it is until a change of the part or
    // of something in it is noted, of a text until it gets another body or charset.
    const EntitySource::Ptr& getSource() const { return m_source; }
    void setSource(EntitySource::Ptr source);
    void noteChange() { m_isChanged = true; }
    void setUseMmMessage(bool on) { m_useMmMessage = on; }  // kPreamble goes before the parts
    bool getUseMmMessage() const { return m_useMmMessage; }

    // ---- Bodies that come encoded. With isText they are converted from the charset, unless they are plainly in
    // another. False when memory is short. ----
    // `relabelled` (may be null) tells that text which claimed ISO-8859-1 was read as Windows-1252.
    bool setMimeBodyByEncoding(const char* encoding, const char* data, unsigned int length, const _zvCharset& charset,
                               bool isText, bool sourceIsUtf8, bool* relabelled, LogBase& log);
    bool setMimeBodyByEncoding_Careful(const char* encoding, const StringBuffer& text, const _zvCharset& charset,
                                       bool isText, LogBase& log);
    bool setMimeBodyBase64(const char* text, unsigned int length, const _zvCharset& charset, bool isText, LogBase& log);
    bool setMimeBodyQP(const char* text, unsigned int length, const _zvCharset& charset, bool isText, bool* relabelled,
                       LogBase& log);
    bool setMimeBody8Bit_2(const void* data, unsigned int length, const _zvCharset& charset, bool isText, LogBase& log);
    bool setMimeBodyString_Unencoded(const StringBuffer& text, const _zvCharset& charset, LogBase& log);

    // ---- Writing; false when memory is short. Text that its charset can't hold is written and labelled as UTF-8. ----
    bool getMimeTextDb(DataBuffer& out, bool bodyOnly, LogBase& log) const;
    bool getMimeTextSb(StringBuffer& out, bool bodyOnly, LogBase& log) const;
    // For a Unicode string: 8-bit text stays UTF-8 under its old label, and bytes that are no text become base64.
    bool getMimeTextUtf8(StringBuffer& out, bool bodyOnly, LogBase& log) const;
    bool getMimeBodyAll(DataBuffer& out, LogBase& log) const;        // all behind the empty line, the preamble too
    bool getQBEncodedHeader(StringBuffer& out, LogBase& log) const;  // without a line end behind it
    bool getMimeHeader(StringBuffer& out, LogBase& log) const { return getQBEncodedHeader(out, log); }
    // This entity's own body, in its charset and transfer encoding.
    bool getMimeBodyEncodedDb(DataBuffer& out, LogBase& log) const;
    bool getMimeBodyEncoded2(StringBuffer& out, LogBase& log) const;
    bool getMimeBodyEncodedUtf8(StringBuffer& out, LogBase& log) const;  // as in getMimeTextUtf8
    // As a file should have it: text in its charset.
    bool getMimeBodyForFile(DataBuffer& out) const;
    // As it is kept; but a file of text that is no UTF-8 is converted from the charset that it names, or Windows-1252.
    bool getMimeBodyAsUtf8(DataBuffer& out) const;
    // In a code page of the caller's choice; 0 means as it is kept.
    bool getMimeBody8Bit(DataBuffer& out, int codePage, LogBase& log) const;
    bool getMimeBodyQP(StringBuffer& out, int codePage, LogBase& log) const;
    bool getMimeBodyBase64(StringBuffer& out, int codePage, LogBase& log) const;
    enum StructureFormat { kStructureAsText = 0, kStructureAsXml = 1 };
    void getMimeStructure(StructureFormat format, unsigned int indent, StringBuffer& out) const;

    // ---- Changing bodies ----
    void convert8Bit(LogBase& log);         // here and below, to quoted-printable or base64
    void uuDecodeAttachment(LogBase& log);  // when the transfer encoding is X-UUencode
    void urlEncodeBody(const char* charsetName, LogBase& log);

    // ---- Files ----
    // Saves the leaves that have a file name, here and below, and adds their paths to the list as new strings. Nothing
    // is written outside the directory, and no part over another. False when one couldn't be written.
    bool extractPartsToFiles(ExtPtrArraySb& paths, const XString& directory, LogBase& log) const;
    // Both replace `out`: by nothing when the extension isn't known.
    static void getTypeFromExtension(const char* extension, StringBuffer& out);
    static void getTypeFromFilename(const char* name, StringBuffer& out);
    // File systems take 255 bytes. Some are left for the letters that tell files of one name apart.
    static void shortenFilename(StringBuffer& name);

    // ---- The XML form: an element with the children "header" and "body" ----
    bool getMimeXml(StringBuffer& out, LogBase& log) const;  // a document whose root is "mime_message"
    bool getMimeXmlR(ClsXml& element, LogBase& log) const;
    // The results are the caller's; null when there is no such element. withPreamble: a multipart gets it as its body.
    static MimeMessage2* createMimeFromXml(const StringBuffer& xml, const char* tag, bool withPreamble, LogBase& log);
    static MimeMessage2* createMimeFromTree(const ClsXml& element, bool withPreamble, LogBase& log);
    // One for each element with the tag (null: "mime_message") that lies in no other.
    static bool createMultipleFromXml(const StringBuffer& xml, const char* tag, ExtPtrArray& list, bool withPreamble,
                                      LogBase& log);

    // ---- S/MIME: each layer is replaced by what it holds, also when its signature is bad. The entity keeps its
    // identity and its outer fields, which nobody has signed. What came of it is in `info`. ----
    // All layers, here and below. Resets the results first. False when there were too many.
    bool unwrapSecurity3(UnwrapInfo& info, _clsCades& cades, SystemCerts& certs, LogBase& log);
    // One signed layer of this entity.
    void unwrapSignedNoRecursion(UnwrapInfo& info, _clsCades& cades, SystemCerts& certs, LogBase& log);
    // One application/pkcs7-mime layer of either kind.
    bool unwrapMime(UnwrapInfo& info, _clsCades& cades, SystemCerts& certs, bool& wasSigned, LogBase& log);

  private:
    class Parser;
    class Writer;
    class Unwrapper;

    bool takePartsFrom(ExtPtrArray& parts);
    void copyTypedFieldsFrom(const MimeMessage2& other);
    MimeMessage2* htmlAlternative() const;
    void refreshCache(const char* fieldName, LogBase& log);
    void cacheContentType(LogBase& log);
    void cacheDisposition(LogBase& log);
    void setParameter(StringBuffer& parameter, const char* value, LogBase& log);
    void setParameter(CompactText& parameter, const char* value, LogBase& log);
    void newMultipart(const char* type, const char* reportType, LogBase& log);
    bool isTextType() const { return typeBeginsWith("text/") || typeBeginsWith("application/xml"); }
    void keepBodyAsBytes();
    bool convertBodyToUtf8(int codePage, LogBase& log);
    bool isPkcs7Mime() const;
    bool isFromGroupWise() const;
    bool isGroupWiseSigned() const;
    // For what a layer held, `level` entities below the root.
    bool loadNested(const DataBuffer& bytes, int level, LogBase& log);

    DataBuffer m_body;
    ExtPtrArray m_parts;      // MimeMessage2s, never null
    int m_labelCodePage = 0;  // what the field says of text that is kept as bytes; a rebuild mustn't lose it
    bool m_useMmMessage = false;
    bool m_settingContentType = false;  // the field is rebuilt once, at the end
    StringBuffer m_disposition;
    StringBuffer m_encoding;
    StringBuffer m_filename;
    StringBuffer m_contentId;
};
