#pragma once

#include "core/streams/_zvDataSource.h"
#include "pdf/syntax/PdfTypes.h"

// Ranges of memory that somebody else keeps, read as one: the signed bytes of a document, where they lie.
class ByteRangeSource : public _zvDataSource {
  public:
    bool add(PdfText range) { return range.empty() || m_ranges.append(range); }

    bool _endOfStream() override { return m_next == m_ranges.size(); }
    const char* _takeInPlace(unsigned int max, unsigned int& got) override;
    bool _readSource(char* buf, unsigned int max, unsigned int& got, bool& eof, _zvIoParams& params,
                     unsigned int waitMs, LogBase& log) override;

  private:
    PdfList<PdfText> m_ranges;  // what is left of each
    uint32_t m_next = 0;
};
