#include "pdf/document/PdfOutput.h"

#include "core/files/_zvFilePath.h"
#include "core/files/FileSys.h"
#include "core/files/StandIn.h"
#include "core/files/ZelvaneHandle.h"
#include "core/log/LogNull.h"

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

bool PdfOutput::writeTo(const XString& path, LogBase& log) const {
    ZelvaneHandle file;
    int code = 0;
    if (!FileSys::OpenForWrite3(file, path, code, &log)) return false;
    file.useLargeBuffer();
    auto write = [&](PdfText piece) { return FileSys::writeToOpenFile(file, piece.data(), sizeOf(piece), &log); };
    return forEachPiece(0, size(), write) && file.flushHandle(&log) && file.closeHandle2(log);
}

static void followLinks(XString& path) {
    constexpr int kMostLinks = 40;
    LogNull quiet;
    for (int i = 0; i < kMostLinks && FileSys::filePathType(path, true, quiet) == FileSys::kSymbolicLink; ++i) {
        XString target;
        if (!FileSys::symlinkTarget(path, target, quiet)) return;
        _zvFilePath::RemoveFilenamePart(path);
        if (_zvFilePath::IsAbsolutePath(target.getUtf8())) path.clear();
        path.appendX(target);
    }
}

bool PdfOutput::saveToFile(const char* path, LogBase& log) const {
    constexpr unsigned int kRights = 0777;
    XString target(path);
    LogNull quiet;
    const int type = FileSys::filePathType(target, false, quiet);
    if (type != FileSys::kRegularFile) {
        if (writeTo(target, log)) return true;
        if (type == FileSys::kMissing && FileSys::filePathType(target, true, quiet) == FileSys::kRegularFile)
            FileSys::deleteFileX(target, nullptr);
        return false;
    }

    followLinks(target);
    StandIn twin(StandIn::kSameFile), successor(StandIn::kNewFile);
    if (!twin.begin(target.getUtf8(), &log)) return false;
    if (!twin.path().equalsX(target)) return writeTo(twin.path(), log) && twin.finish(&log);

    // It can't be imitated in all, but it may be the only copy of the document: then its rights have to do.
    ZelvaneHandle writable;
    int code = 0;
    bool hasMode = false;
    const auto mode = static_cast<unsigned int>(FileSys::getUnixPerms(target, nullptr, hasMode));
    if (!FileSys::OpenForAppend3(writable, target, code, &log) || !writable.closeHandle() ||
        !successor.begin(target.getUtf8(), &log) || !writeTo(successor.path(), log))
        return false;
    if (hasMode) FileSys::setPerm(successor.path().getUtf8(), mode & kRights, nullptr);
    return successor.finish(&log);
}
