#pragma once

#include "pdf/syntax/_zvPdfIndirectObj.h"

// Shows PDF values as JSON; of a stream, its dictionary. Keys and names keep their "/". Numbers that JSON doesn't have
// are strings, and so are references that aren't followed: "12 0 R". The result is well-formed whatever the file has.
class PdfJson {
  public:
    enum Follow { kNoReferences, kFieldValues, kAllReferences };  // field values: all below a key "/V"
    enum Form { kBare, kWrapped };  // wrapped: what is no array or dictionary stands in an object that names its kind

    PdfJson(_zvPdf& doc, Follow follow, StringBuffer& out, LogBase& log)
        : m_doc(doc), m_follow(follow), m_out(out), m_log(log) {}

    // They append. False when memory is short, and beyond a number of values: what was left out then is missing.
    bool toJson(PdfText token, Form form = kBare);
    // Wrapped, and an array as the member "pdfArray".
    bool toJsonObject(PdfText token);

  private:
    struct Place {
        PdfText key;
        bool followRefs;
        int depth;
    };

    bool takeRoomForValue();
    void writeValue(PdfText token, const Place& place);
    void writeArray(PdfText token, const Place& place);
    void writeDictionary(PdfText token, const Place& place);
    void writeReference(PdfText token, const Place& place);
    void writeString(PdfText token, PdfText key);
    void writeNumber(PdfText token);
    void writeText(PdfText bytes);

    _zvPdf& m_doc;
    const Follow m_follow;
    StringBuffer& m_out;
    LogBase& m_log;
    PdfMarks m_marks;
    uint64_t m_repeatedBytes = 0;
    uint32_t m_numValues = 0;
};
