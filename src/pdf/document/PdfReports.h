#pragma once

#include "pdf/document/_zvPdf.h"

// A document's structure, as text for people. All of them append.
class PdfReports {
  public:
    PdfReports(_zvPdf& doc, StringBuffer& out, LogBase& log) : m_doc(doc), m_out(out), m_log(log) {}

    bool reportCrossReferenceSections(bool withObjects);
    bool reportDictType(const char* typeName);  // an empty line for each object of that type
    bool reportUnusedObjects();                 // those that the trailer doesn't lead to
    bool reportAsJson();                        // the version, the objects, the entries and the trailers

  private:
    void reportEntry(PdfId id, const PdfXrefEntry& entry, bool withObject);
    void reportKind(const _zvPdfIndirectObj& object);
    void reportContents(_zvPdfIndirectObj& object);
    bool findAllAccessibleObjects(PdfMarks& accessible);
    void writeObjectsJson();
    void writeCrossRefJson();

    _zvPdf& m_doc;
    StringBuffer& m_out;
    LogBase& m_log;
};
