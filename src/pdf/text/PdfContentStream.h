#pragma once

#include "core/containers/ExtPtrArraySb.h"
#include "pdf/text/PdfTextState.h"

class _zvPdf;
class _zvPdfCmap;
class _zvPdfPage;

// Takes the text out of one page's content stream, and tells paragraphs and lines apart by how its position moves.
// Each font needs a map among those of the document. Comments, property lists and inline images end it with a failure.
class PdfContentStream : public ZelvaneObject {
  public:
    PdfContentStream(_zvPdf& doc, _zvPdfPage& page, LogBase& log);

    bool loadContentStream(PdfText content);  // once

    ExtPtrArraySb m_paragraphs;  // UTF-8; after a failure, those before it

  private:
    // ---- Steps. False ends the scan. ----
    bool step();
    bool showLiteralString();
    bool showHexString();
    bool endArray();
    bool pushNumber();
    bool runTextOperator();
    bool runOtherOperator();
    bool setFont();
    void setMatrix();
    bool moveLine(bool setsLeading);
    void setTextStateItem(const char* op, float& target);
    bool beginText();
    bool stop(const char* message);

    // ---- The text ----
    void checkNewParagraph();
    bool startsParagraph();
    void startLine();
    void commit();
    void injectSpace();
    bool pushRawToUtf16();
    void pushUtf16ToNewParagraph();

    _zvPdf& m_doc;
    _zvPdfPage& m_page;
    LogBase& m_log;

    PdfText m_content;
    PdfScanner m_scanner{{}};
    PdfArgStack m_args;
    PdfTextState m_committed, m_current;  // of the text before, and of what comes
    const _zvPdfCmap* m_map = nullptr;
    int m_arrayDepth = 0, m_textDepth = 0, m_openSections = 0;
    bool m_sawRectangle = false, m_sawName = false;
    bool m_lostText = false;  // to codes that a map lacks

    DataBuffer m_accumOnDeck;  // codes whose line isn't decided yet
    DataBuffer m_accumRaw;     // codes of the current line
    DataBuffer m_accumUtf16;   // the current paragraph
};
