#pragma once

#include "core/buffers/DataBuffer.h"
#include "core/strings/XString.h"

class LogBase;
class SourceReader;

// What the header of a gzip member tells beside the data. Empty fields are left out of it.
struct GzipHeader {
    DataBuffer extra;  // at most 65,535 bytes
    XString filename;
    XString comment;
    unsigned int mtime = 0;  // of the file, in seconds since 1970; 0 when it isn't stated

    void write(DataBuffer& out) const;  // appends

    // ---- Reading one that a source brings next ----
    enum Problem { kNone, kNoFixedPart, kBadId, kBadMethod, kNoExtraLength, kNoExtra, kNoFilename, kNoComment, kNoCrc };
    static constexpr unsigned int kFixedSize = 10;
    // The caller may have read the first `known` bytes already, and has put them into m_fixed then.
    Problem read(SourceReader& source, unsigned int known = 0);
    // Logs the problem, in words that tell whether the header's fields were wanted, and answers false.
    enum Use { kKept, kSkipped };
    bool refuse(Problem problem, Use use, const SourceReader& source, LogBase& log) const;

    unsigned char m_fixed[kFixedSize];  // magic number, method, flags and times, as read
    unsigned int m_size = 0;            // of the header that was read
    bool m_hasCrc = false;              // stated, but never compared
    unsigned short m_crc = 0;
};
