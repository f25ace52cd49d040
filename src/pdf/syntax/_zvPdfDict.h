#pragma once

#include "core/base/NonRefCountedObj.h"
#include "pdf/syntax/PdfScanner.h"

class _zvPdf;
class _zvPdfIndirectObj;
class StringBuffer;

using PdfObject = PdfRef<_zvPdfIndirectObj>;

// A dictionary: keys, each with its "/", and the tokens of their values, in the order of the file. Values are
// interpreted when they are asked for. Of two equal keys the first counts.
//
// - Texts that it hands out are good until it changes.
// - Getters that take the document follow references. A missing key is false, or nothing, without a message.
// - An edit that fails is remembered, and the dictionary can't be written then. So a row of edits needs no checks.
class _zvPdfDict : public NonRefCountedObj {
  public:
    // These replace the entries.
    bool parsePdfDict(PdfText token, LogBase& log);
    bool copyFromDict(const _zvPdfDict& src);
    void clear();

    // ---- Entries ----
    uint32_t getSize() const { return m_entries.size(); }
    PdfText getDictKey(uint32_t index) const { return textAt(m_entries[index].key); }
    PdfText getDictRawDataByIndex(uint32_t index) const { return textAt(m_entries[index].value); }
    PdfText getDictRawData(PdfText key) const;
    bool hasDictKey(PdfText key) const { return findDictEntry(key, 0) < getSize(); }
    bool dictKeyValueEquals(PdfText key, PdfText value) const { return getDictRawData(key) == value; }
    PdfKind getDictKeyObjectType(PdfText key) const { return PdfScanner::kindOf(getDictRawData(key)); }
    void logDict(const char* name, LogBase& log) const;

    // ---- Direct values ----
    bool getDictIndirectObjRefNums(PdfText key, PdfId& id) const;
    PdfText getDictNameValue(PdfText key) const;  // as it is written
    bool getDictBool(PdfText key, bool& value) const;
    // These two append.
    bool getDecodedDictStringBytes(PdfText key, DataBuffer& out, LogBase& log) const;
    bool getDecodedDictString(PdfText key, StringBuffer& utf8, LogBase& log) const;
    bool getDictArrayIntValues(PdfText key, PdfList<int32_t>& values, LogBase& log) const;

    // ---- Values that may stand in objects of their own ----
    bool getDictInt(_zvPdf& doc, PdfText key, int64_t& value, LogBase& log) const;
    bool getDictUint32(_zvPdf& doc, PdfText key, uint32_t& value, LogBase& log) const;  // false for a negative one
    bool getDictRect(_zvPdf& doc, PdfText key, PdfRect& rect, LogBase& log) const;
    bool getSubDictionary(_zvPdf& doc, PdfText key, _zvPdfDict& out, LogBase& log) const;
    enum Others { kRefuseOthers, kSkipOthers };  // elements that are no references
    bool getDictArrayRefValues(_zvPdf& doc, PdfText key, Others others, PdfList<PdfId>& ids, LogBase& log) const;
    // Only for a reference.
    PdfObject getDictIndirectObjRef(_zvPdf& doc, PdfText key, LogBase& log) const;
    // A direct value comes as an object with the number 0. "null" is none.
    PdfObject getKeyObj(_zvPdf& doc, PdfText key, LogBase& log) const;

    // ---- Editing ----
    bool addOrUpdateKeyValue(PdfText key, PdfText value);  // the key is there only once afterwards
    bool addIfNotExistKeyValueStr(PdfText key, PdfText value);
    bool addOrUpdateKeyValueUint32(PdfText key, uint32_t value);
    bool addOrUpdateRef(PdfText key, PdfId id);
    bool addOrUpdateSubDict(PdfText key, const _zvPdfDict& sub, LogBase& log);
    void removeKey(PdfText key) { removeFrom(key, 0); }

    bool writeToDb(DataBuffer& out, LogBase& log) const;  // appends

  private:
    struct Range {
        uint32_t offset, length;
    };
    struct _zvPdfDictEntry {
        Range key, value;
    };

    PdfText textAt(Range range) const { return textOf(m_bytes).substr(range.offset, range.length); }
    uint32_t findDictEntry(PdfText key, uint32_t from) const;  // getSize() for none
    void removeFrom(PdfText key, uint32_t from);
    bool store(PdfText text, Range& range);
    bool fail();

    DataBuffer m_bytes;
    PdfList<_zvPdfDictEntry> m_entries;
    bool m_editFailed = false;
};
