#include "pdf/document/PdfOutput.h"

#include "core/files/FileSys.h"
#include "core/files/StandIn.h"
#include "core/files/ZelvaneHandle.h"

void PdfOutput::appendStored(PdfText range) {
    if (!m_stored.append({range.data(), sizeOf(range), m_new.getSize()})) m_new.fail();
    m_storedSize += range.size();
}

void PdfOutput::clear() {
    m_new.clear();
    m_stored.clear();
    m_storedSize = 0;
}

bool PdfOutput::appendTo(DataBuffer& out) const {
    return out.getAppendPtr(static_cast<unsigned int>(size())) &&
           forEachPiece(0, size(), [&](PdfText piece) { return appendText(out, piece); });
}

bool PdfOutput::writeTo(ZelvaneHandle& file, LogBase& log) const {
    file.useLargeBuffer();
    auto write = [&](PdfText piece) { return FileSys::writeToOpenFile(file, piece.data(), sizeOf(piece), &log); };
    return forEachPiece(0, size(), write) && file.flushHandle(&log) && file.closeHandle2(log);
}

bool PdfOutput::saveToFile(const char* path, LogBase& log) const {
    StandIn file(StandIn::kSuccessor);  // the old one may be the only copy of the document
    ZelvaneHandle handle;
    return file.beginOpen(path, handle, &log, size()) && writeTo(handle, log) && file.finish(&log);
}
