#pragma once

#include <algorithm>

#include "pdf/syntax/PdfTypes.h"

class ZelvaneHandle;

// A file that is being written: new bytes, and between them ranges of a document's image, which aren't copied. It is
// good until that document is loaded again.
class PdfOutput {
  public:
    DataBuffer& newBytes() { return m_new; }  // to append to
    void appendStored(PdfText range);
    uint64_t size() const { return m_storedSize + m_new.getSize(); }
    bool isComplete() const { return !m_new.isIncomplete(); }
    void clear();

    // A place that is both in the file and among the new bytes.
    struct Position {
        uint64_t inFile = 0;
        uint32_t inNewBytes = 0;
    };
    Position position() const { return {size(), m_new.getSize()}; }

    // Hands the file's bytes from `from` up to `to` over in pieces, until take(piece) is false.
    template <class Take>
    bool forEachPiece(uint64_t from, uint64_t to, Take take) const {
        uint64_t at = 0;
        auto offer = [&](PdfText piece) {
            const uint64_t start = std::exchange(at, at + piece.size());
            const uint64_t first = std::max(start, from), end = std::min(at, to);
            return first >= end || take(piece.substr(first - start, end - first));
        };
        uint32_t numNew = 0;
        for (const Stored& stored : m_stored) {
            if (!offer(textOf(m_new).substr(numNew, stored.numNewBefore - numNew)) ||
                !offer({stored.data, stored.size}))
                return false;
            numNew = stored.numNewBefore;
        }
        return offer(textOf(m_new).substr(numNew));
    }

    bool appendTo(DataBuffer& out) const;
    // A file that exists stays as it is until its successor is whole.
    bool saveToFile(const char* path, LogBase& log) const;

  private:
    struct Stored {
        const char* data;
        uint32_t size, numNewBefore;
    };

    bool writeTo(ZelvaneHandle& file, LogBase& log) const;

    DataBuffer m_new;
    PdfList<Stored> m_stored;
    uint64_t m_storedSize = 0;
};
