#pragma once

#include "pdf/syntax/_zvPdfDict.h"

// How a stream's data are encoded, by its dictionary. The library knows FlateDecode, alone or with the predictors of
// PNG. Data without a filter and JPEG pictures are as they are stored; all others are opaque.
class PdfFilter {
  public:
    PdfFilter(_zvPdf& doc, const _zvPdfDict& stream, LogBase& log);

    bool isOpaqueStreamData() const { return m_class == kOpaque; }
    bool isCompressed() const { return m_class == kFlate; }
    bool refuse(LogBase& log) const;  // what is opaque; false

    // Of compressed data; `out` is replaced. As viewers do, it checks no sum and takes what there is of data that are
    // cut off. It fails beyond the budget, which is made less by what has come.
    bool decode(PdfText stored, uint64_t& budget, DataBuffer& out, bool& isWhole, LogBase& log) const;
    // Appends.
    bool encode(const DataBuffer& data, DataBuffer& out, LogBase& log) const;

  private:
    bool getFilterInfo(PdfText parameters, LogBase& log);
    bool isPng() const;
    bool predictorDecode(DataBuffer& data, LogBase& log) const;
    bool predictorEncode(const DataBuffer& data, DataBuffer& out) const;

    enum { kPlain, kFlate, kOpaque } m_class = kOpaque;
    uint32_t m_predictor = 1;
    uint32_t m_pixelSize = 1, m_rowSize = 1;
};
