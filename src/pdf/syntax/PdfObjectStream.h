#pragma once

#include "pdf/syntax/_zvPdfIndirectObj.h"

// The decoded data of an object stream, and where its members lie. A member is parsed when it is asked for.
class PdfObjectStream {
  public:
    bool load(_zvPdf& doc, _zvPdfIndirectObj& stream, LogBase& log);
    // Null unless the member at that index has that number, and fits the budget, which is made that much less.
    PdfObject getCompressedObject(uint32_t index, uint32_t objNum, uint64_t& budget, LogBase& log) const;

  private:
    struct Member {
        uint32_t objNum, offset;
    };

    bool readHeader(uint32_t first, uint32_t count, LogBase& log);

    PdfStreamData m_data;
    PdfList<Member> m_members;
};
