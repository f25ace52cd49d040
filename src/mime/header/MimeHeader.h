#pragma once

#include "core/containers/ExtPtrArray.h"
#include "core/containers/ItemIndex.h"
#include "mime/header/MimeControl.h"
#include "mime/header/MimeField.h"

// The header of a MIME entity, an e-mail or an HTTP message: its fields in order, where a name may occur many times.
//
// - Names compare without regard to case, and a lookup takes the first field. A null or empty name finds none.
// - Names and values are UTF-8. Getters append to `out` unless they say otherwise.
// - A code page of 0 stands for the one that loading detected, or else UTF-8.
// - Threads: its owner serialises access.
class MimeHeader : public ZelvaneObject {
  public:
    MimeHeader() { m_fields.m_ownsObjects = true; }
    ~MimeHeader() override { delete m_index; }
    MimeHeader(const MimeHeader&) = delete;
    MimeHeader& operator=(const MimeHeader&) = delete;

    MimeControl m_control;            // HTTP code sets m_httpHeader before the first field
    bool m_allowFieldFolding = true;  // off: emitSpecificMimeHeader and the HTTP forms fold nothing

    // ---- Loading and copying ----
    // Replaces the fields by those of raw text, up to the terminator (null: CR LF CR LF) or else the first empty line
    // of any kind. 8-bit bytes are read in the known code page; with 0 it is guessed, and when the text gives no hint,
    // the charset named by the clue is taken (null or empty: none). Of several Content-Type fields one remains, in the
    // first one's place with the last one's value.
    void loadMimeHeaderText(const char* text, const char* terminator, int knownCodePage, const char* charsetClue,
                            LogBase& log);
    // The same by length: a zero byte hides nothing.
    void loadMimeHeaderText(const char* text, unsigned int length, const char* terminator, int knownCodePage,
                            const char* charsetClue, LogBase& log);
    // For a header whose end the caller has found.
    void loadWholeText(const char* header, unsigned int length, int knownCodePage, const char* charsetClue,
                       LogBase& log);
    void clear();
    // The copies are false when memory is short.
    bool cloneMimeHeader(const MimeHeader& other);     // the fields, the switches and the detected code page
    bool copyMimeHeaderFrom(const MimeHeader& other);  // the fields only
    bool takeMimeHeader(MimeHeader& other);            // as cloneMimeHeader, but the other has no fields afterwards
    // Adds the fields whose names this header lacks, but not those about the other's own content, route or identity.
    bool copyMimeHeaderFrom2(const MimeHeader& other);
    void addFrom(const MimeHeader& other, LogBase& log);  // replaces or adds each of the other's fields

    // ---- Looking up ----
    int getNumFields() const { return m_index ? m_index->numItems() : m_fields.getSize(); }
    MimeField* getMimeField(int i) const { return fieldInSlot(m_index ? m_index->slotOf(i) : i); }  // or null
    MimeField* getMimeFieldByName(const char* name) const;                                          // or null
    bool hasField(const char* name) const { return getMimeFieldByName(name) != nullptr; }
    bool getFieldNameUtf8(int i, StringBuffer& out) const;
    bool getFieldValueUtf8(int i, StringBuffer& out) const;
    bool getMimeFieldUtf8(const char* name, StringBuffer& out) const;
    bool getMimeFieldUtf8_2(const char* name, unsigned int nameLength, StringBuffer& out) const;
    // These three look at all fields of the name. The prefix is compared exactly; "*" is the only wildcard.
    bool getMimeFieldStartingWith(const char* name, const char* prefix, StringBuffer& out) const;
    bool hasHeaderMatchingUtf8(const char* name, const char* pattern, bool ignoreCase) const;
    bool hasFieldWithValueIgnoreCaseUtf8(const char* name, const char* value) const;
    // Replaces `out` by a parameter of the field, without its quotes. Of its plain form and that with a "*", which
    // names a charset, the latter counts.
    bool getSubFieldUtf8(const char* name, const char* attribute, StringBuffer& out) const;
    int getDetectedCP() const { return m_detectedCP; }  // 0 when loading had nothing to decide
    unsigned int getMimeHeaderSize() const;
    unsigned int getSendCost() const { return 60u * static_cast<unsigned int>(getNumFields()); }

    // ---- Changing ----
    // The first field of the name takes the value and later ones go; without one it is added. A null value removes all
    // of that name, and so does a blank one unless that is allowed.
    void replaceMimeFieldUtf8(const char* name, const char* value, LogBase& log) {
        replaceMimeFieldUtf8_a(name, value, false, false, log);
    }
    void replaceMimeFieldUtf8_a(const char* name, const char* value, bool atFront, bool allowEmpty, LogBase& log);
    void replaceMimeField(const MimeField& field, LogBase& log) {
        replaceMimeFieldUtf8(field.getName(), field.getValue(), log);
    }
    // One more field, also with an empty value; none for a null value.
    void addMimeField(const char* name, const char* value, bool atFront, LogBase& log);
    void addMimeFieldAllowEmpty(const char* name, const char* value, LogBase& log) {
        addMimeField(name, value ? value : "", false, log);
    }
    // These take the field over, also when they fail. Null is false.
    bool appendMimeField(MimeField* field) { return insertField(getNumFields(), field); }
    bool prependMimeField(MimeField* field) { return insertField(0, field); }

    void removeMimeField(const char* name, bool all);
    void removeMimeFieldAtIndex(int i);
    void removeHeadersBeginningWith(const char* prefix);
    void keepOnly(bool (*stays)(const MimeField&));
    void removeHeaderFieldsAfterSig();  // keeps Content-Type, Content-Disposition and Content-Transfer-Encoding
    static bool describesContent(const MimeField& field);  // is one of those three
    void removeEmpty();
    MimeField* getFirstAndRemoveDuplicates(const char* name);
    void moveToBottom(const char* name);
    void collapseMultiple(const char* name, LogBase& log);  // one field, with all the values joined by ","
    bool replacePattern(const char* pattern, const char* replacement, LogBase& log);  // in all values; whether in any
    void setAllowEncoding(bool allow);                                                // of the fields there are now
    // Replaces `out` by the boundary, which a multipart Content-Type gets when it has none. False for other types.
    bool getAddBoundary(StringBuffer& out, LogBase& log);

    // ---- Writing; all append ----
    // Lines with CR LF between them and none at the end. Leaves out names that begin with skipPrefix (may be null) and,
    // with contentOnly, all that removeHeaderFieldsAfterSig would remove.
    void getMimeHeader(StringBuffer& out, const char* skipPrefix, int codePage, bool contentOnly, LogBase& log) const;
    // The first field of the name, with its line end.
    bool emitSpecificMimeHeader(const char* name, StringBuffer& out, int codePage, LogBase& log) const;
    // Adds the element "header". The list holds _zvEmailAddress objects and may be null.
    bool mimeHeaderToXml(ClsXml& parent, int codePage, const ExtPtrArray* bccAddresses, LogBase& log) const;
    void logMimeHeader(LogBase& log) const;

    // ---- HTTP requests: the usual fields first, in the order of browsers. Every line has its line end, as the lines
    // given by the caller must; those may be null. Cookie lines stand in the place of the Cookie field. ----
    // For a request without a body. Content-Type is written only with contentTypeSet.
    void getHttpQuickRequestHdr(StringBuffer& out, const char* verb, int codePage, bool allowGzip, bool contentTypeSet,
                                const char* cookieLines, LogBase& log) const;
    enum Skip : unsigned int {
        kSkipNothing = 0,
        kSkipContentType = 1,
        kSkipContentLength = 2,
        kSkipExpect = 4,
        kSkipTransferEncoding = 8,
        kSkipContentEncoding = 16,
        kSkipContentTransferEncoding = 32,
    };
    void getMimeHeaderHttp2(StringBuffer& out, int codePage, unsigned int skip, LogBase& log) const;
    void getMimeHeaderHttp3(StringBuffer& out, int codePage, const char* cookieLines, const char* contentTypeLine,
                            const char* contentLengthLine, bool expect100, LogBase& log) const;

  private:
    class Loader;

    MimeField* fieldInSlot(int slot) const { return static_cast<MimeField*>(m_fields.elementAt(slot)); }
    MimeField& fieldAt(int i) const { return *getMimeField(i); }
    MimeField* findField(const char* name, size_t length) const;       // or null
    int indexOf(const char* name, size_t length, int from = 0) const;  // -1 when there is none
    // Whether there is an index that knows the names: not of a short header, nor when memory is short.
    bool isIndexed() const;
    // The list, as it is for whoever goes through it or changes its order.
    ExtPtrArray& fields() const {
        if (m_index) ItemIndex::drop(m_index);
        return m_fields;
    }
    bool insertField(int index, MimeField* field);
    template <typename Condition>
    void removeIf(int from, Condition goes);
    void copySettings(const MimeHeader& other);
    int emitCodePage(int codePage) const { return codePage ? codePage : m_detectedCP; }
    void emitLine(const MimeField& field, StringBuffer& out, int codePage, LogBase& log) const;
    template <typename Condition>
    void emitAllBut(Condition isLeftOut, StringBuffer& out, int codePage, LogBase& log) const;

    int m_detectedCP = 0;
    mutable ExtPtrArray m_fields;          // MimeFields, never null without an index
    mutable ItemIndex* m_index = nullptr;  // of a long header, from the first search on
};
