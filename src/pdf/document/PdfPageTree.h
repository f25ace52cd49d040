#pragma once

#include "pdf/document/_zvPdf.h"

// The pages of a document in their order, as far as they have been asked for.
class PdfPageTree {
  public:
    explicit PdfPageTree(_zvPdf& doc) : m_doc(doc) {}
    void clear();  // after each load

    // Up to that many pages; 0 for all. Pages that can't be fetched don't count.
    bool walkPageTree(uint32_t pageLimit, LogBase& log);
    bool isWalked() const { return m_pageTreeWalked; }
    uint32_t size() const { return m_pages.size(); }

    // From 0. They walk as far as it takes.
    bool getPageId(int pageIndex, PdfId& id, LogBase& log);
    PdfObject getPageObject(int pageIndex, LogBase& log);

  private:
    struct Walk;
    bool walkPageTree2(const _zvPdfDict& node, int depth, Walk& walk, LogBase& log);
    bool visit(PdfId kid, int depth, Walk& walk, LogBase& log);

    _zvPdf& m_doc;
    PdfList<PdfId> m_pages;
    bool m_pageTreeWalked = false;
};
