#pragma once

#include "core/base/RefCountedObject.h"
#include "pdf/syntax/PdfTypes.h"

// A font's ToUnicode map: from the codes in its strings, of one byte or of two, to UTF-16 in big-endian order.
class _zvPdfCmap : public RefCountedObject {
  public:
    // The sections bfchar and bfrange; any other is refused. After a failure the map is of no use.
    bool loadPdfCmap(const DataBuffer& cmapText, LogBase& log);
    // What counts while there are no tables.
    bool setEncoding(PdfText name, LogBase& log);
    void clear();

    // Appends. Where there are codes of one byte, all bytes are taken for such.
    bool convertRawToUtf16(PdfText raw, DataBuffer& out, LogBase& log) const;

  private:
    class Parser;
    struct Entry {
        uint32_t offset, length;  // in the destinations; no length for no mapping
    };

    bool define(bool oneByte, uint32_t code, PdfText destination);
    bool appendMapped(const PdfList<Entry>& table, uint32_t code, DataBuffer& out) const;

    int m_codePage = 0;
    PdfList<Entry> m_oneByte, m_twoByte;  // by code
    DataBuffer m_destinations;
};
