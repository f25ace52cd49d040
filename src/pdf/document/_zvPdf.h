#pragma once

#include "core/containers/HashMapRc.h"
#include "core/strings/StringBuffer.h"
#include "pdf/document/_zvPdfEncrypt.h"
#include "pdf/document/PdfXref.h"
#include "pdf/syntax/_zvPdfIndirectObj.h"

class _zvPdfPage;

// A PDF document: the whole file in memory, whose objects are parsed when they are asked for, and the changes that
// wait to be written. The file's own bytes never change.
//
// - Nothing is repaired, and whatever a file says, the work on it is bounded by its size.
// - Objects and texts that it hands out are good until the next load.
// - A failure inside leaves a number in the log, under "pdfParseError". One thread at a time.
class _zvPdf {
  public:
    static constexpr uint32_t kMaxFileSize = INT32_MAX;
    enum XrefType { kXrefTable = 1, kXrefStream = 2 };

    _zvPdf() = default;
    virtual ~_zvPdf() { clearPdf(); }

    // ---- Loading. After a failure the document is empty. ----
    bool initFromFile(const char* path, LogBase& log);
    bool initFromBuffer(const DataBuffer& bytes, LogBase& log);
    void clearPdf();

    PdfText image() const { return textOf(m_fileData); }
    const PdfXref& xref() const { return m_xref; }
    // The most that one stream may decode to, and all object and cross-reference streams together.
    uint64_t maxDecodedSize() const;
    // Without the key of an encrypted document its texts and streams can't be read, nor any be added.
    bool hasKey(LogBase& log) const;
    // Whether the last update is cut off, so that the document is as it was before it.
    bool endsInUpdate() const;

    // ---- Objects ----
    PdfObject fetchPdfObject(PdfId id, LogBase& log);
    // What is no reference stands for itself.
    PdfObject followRefRecursive(PdfObject object, LogBase& log);
    PdfText resolve(PdfText token, LogBase& log);
    // Whether it is a reference to an object that is there, and can't be read. Viewers may manage to.
    bool isUnreadable(PdfText token, LogBase& log);
    // Without the cache: where the object at that offset has its parts.
    bool parseIndirectObject(size_t offset, PdfObjectPlace& place, LogBase& log);
    bool getPage(PdfId id, _zvPdfPage& page, LogBase& log);

    // ---- Trailers: the newest one that has the key answers ----
    uint32_t numTrailers() const { return m_trailers.size(); }
    _zvPdfIndirectObj& trailerAt(uint32_t i) const { return *m_trailers[i]; }  // a dictionary or a stream
    PdfText getTrailerEntryRawData(PdfText key) const;
    PdfObject getTrailerIndirectObject(PdfText key, LogBase& log);
    bool getTrailerDictionary(PdfText key, _zvPdfDict& out, LogBase& log);

    // ---- Changes. New objects get the next number; they are null when memory or numbers are short. ----
    PdfOwnedObject newPdfDataObject(PdfText token, LogBase& log);
    // `entries` follow the filter and the length.
    enum Compression { kUncompressed, kFlate };
    PdfOwnedObject newStreamObject(PdfText data, Compression compression, PdfText entries, LogBase& log);
    // A copy to change. A direct value gets a number of its own, and the caller points its parent there.
    PdfOwnedObject newVersionOf(_zvPdfIndirectObj& object, LogBase& log);
    bool addPdfObjectToUpdates(const PdfOwnedObject& object);  // false for null
    const PdfList<_zvPdfIndirectObj3*>& updates() const { return m_updatedObjs; }

    // At its end the changes and the numbers are as they were at its beginning.
    class UpdateScope {
      public:
        explicit UpdateScope(_zvPdf& doc) : m_doc(doc), m_count(doc.updates().size()), m_counter(doc.m_nextObjNum) {}
        ~UpdateScope();

      private:
        _zvPdf& m_doc;
        const uint32_t m_count, m_counter;
    };

    // ---- What the load has found ----
    StringBuffer m_versionText;  // of the header
    uint32_t m_pdfMajorVersion = 1, m_pdfMinorVersion = 7;
    XrefType m_xrefType = kXrefTable;  // of the newest section
    uint32_t m_sectionOffset = 0;      // likewise
    bool m_xrefIsWhole = true;         // no section is cut off
    uint32_t m_linearizedObjNum = 0;
    uint32_t m_nextObjNum = 0;  // no object has a higher number
    DataBuffer m_fileId1, m_fileId2;
    _zvPdfEncrypt m_inputEncrypt;  // also for what is written; its passwords outlast loads
    uint64_t m_decodeBudget = 0;   // what object and cross-reference streams may still yield
    HashMapRc m_cmaps;             // of _zvPdfCmap

  private:
    class XrefReader;

    bool finishLoad(LogBase& log);
    bool initialParse(LogBase& log);
    void readVersion(PdfScanner& scanner, LogBase& log);
    void checkLinearized(PdfScanner scanner, LogBase& log);
    bool readXref(LogBase& log);
    void initFileIds(LogBase& log);
    bool initEncrypt(LogBase& log);

    bool parseNextObject(PdfScanner& scanner, PdfObjectPlace& place, LogBase& log);
    bool parseStream(PdfScanner& scanner, PdfObjectPlace& place, LogBase& log);
    bool scanIndirectObject(PdfScanner& scanner, PdfObjectPlace& place, LogBase& log);
    bool chargeScanning(size_t numBytes, LogBase& log);
    PdfObject readFromFile(PdfId id, uint32_t offset, LogBase& log);
    PdfObject readFromObjectStream(PdfId id, const PdfXrefEntry& entry, LogBase& log);
    void clearCache();
    bool takeNextNumber(PdfId& id, LogBase& log);

    DataBuffer m_fileData;
    PdfXref m_xref;
    // The lists hold a reference on each object.
    PdfList<_zvPdfIndirectObj*> m_trailers;  // the newest first
    PdfList<_zvPdfIndirectObj*> m_objCache;  // by number
    PdfList<_zvPdfIndirectObj3*> m_updatedObjs;
    PdfMarks m_fetchTried;
    int m_fetchDepth = 0;
    uint64_t m_scanBudget = 0;    // objects that lie inside each other must not be read again and again
    uint64_t m_memberBudget = 0;  // for members of object streams, which take many times their size once parsed
    uint32_t m_encryptObjNum = 0;
};
