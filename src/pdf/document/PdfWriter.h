#pragma once

#include "pdf/document/_zvPdf.h"
#include "pdf/document/PdfOutput.h"

// Writes a document in one of two ways: its bytes as they are, and behind them the changes as an incremental update; or
// anew, with only the newest version of each object, copied as it is stored, and one cross-reference section.
//
// Each call replaces the output, and leaves the document as it is.
class PdfWriter {
  public:
    PdfWriter(_zvPdf& doc, PdfOutput& out, LogBase& log) : m_doc(doc), m_out(out), m_log(log) {}

    bool writeOriginalWithUpdates();
    // They fail rather than lose an object that they can't read. A table can't list compressed objects. The second
    // leaves the changes out.
    bool writeWithConsolidatedXref(_zvPdf::XrefType type);
    bool writeOptimizedWithConsolidatedXref(_zvPdf::XrefType type);

    // Where the last call has written one of the changes.
    PdfOutput::Position positionOf(const _zvPdfIndirectObj3& update) const;

    // The header's, or 1.6 if that is lower.
    static void getOutputVersion(const _zvPdf& doc, uint32_t& major, uint32_t& minor);

  private:
    enum Mode { kIncremental, kConsolidated };
    struct _zvXrefRewriteEntry {
        uint32_t m_objNum;
        PdfXrefEntry m_entry;
    };

    void begin(Mode mode);
    bool list(uint32_t objNum, const PdfXrefEntry& entry);
    bool listHere(PdfId id);
    bool writeUpdates();
    void writeHeader();
    bool copyObjects();
    bool copyObject(uint32_t objNum, const PdfXrefEntry& entry, const PdfMarks& xrefStreams);
    bool finish(_zvPdf::XrefType type);

    template <class Visit>
    void forEachSubSection(Visit visit) const;
    bool makeTrailer(_zvPdfDict& trailer);
    bool writeXrefStandard();
    bool writeXrefStmObj(PdfId id);

    _zvPdf& m_doc;
    PdfOutput& m_out;
    LogBase& m_log;
    Mode m_mode = kIncremental;
    PdfList<_zvXrefRewriteEntry> m_entries;
    PdfMarks m_listed;
    PdfList<PdfOutput::Position> m_updatePositions;
    uint64_t m_numCopied = 0;
};
