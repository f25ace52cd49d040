#include <algorithm>
#include <cstring>

#include "core/buffers/DataBuffer.h"
#include "core/files/FileSys.h"
#include "core/files/StandIn.h"
#include "core/files/ZelvaneHandle.h"
#include "core/log/LogBase.h"
#include "core/log/LogNull.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/_zvFileDataSource.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"
#include "crypto/hash/_zvHash.h"

// Writes and hands everything to the system, so that a full disk shows now.
static bool writeAndFlush(ZelvaneHandle& h, const char* data, unsigned int n, LogBase* log) {
    return (!data || n == 0 || h.writeFile64(data, n, nullptr, log)) && h.flushHandle(log);
}

static bool writeFailed(const XString& path, const char* message, LogBase* log) {
    if (log) {
        log->LogDataX("filename", path);
        log->LogError(message);
    }
    return false;
}

static bool writeWhole(const XString& path, const void* data, unsigned int n, StandIn::Kind kind, LogBase* log) {
    if (path.isEmpty()) return writeFailed(path, "The path is empty.", log);
    if (!data) n = 0;
    StandIn file(kind);
    ZelvaneHandle h;
    if (file.createWhole(path.getUtf8(), data, n)) return true;
    if (!file.beginOpen(path.getUtf8(), h, log, n)) return writeFailed(path, "Failed to write complete file (7)", log);
    return (writeAndFlush(h, static_cast<const char*>(data), n, log) && h.closeHandle() && file.finish(log)) ||
           writeFailed(path, "Failed to write complete file (1)", log);
}

bool FileSys::writeFileX(const XString& path, const void* data, unsigned int n, LogBase* log) {
    return writeWhole(path, data, n, StandIn::kSameFile, log);
}

bool FileSys::writeFileUtf8(const char* path, const char* data, unsigned int n, LogBase* log) {
    return writeFileX(XString(path), data, n, log);
}

bool FileSys::writeFileUtf8(const char* path, const DataBuffer& data, LogBase* log) {
    return writeFileUtf8(path, reinterpret_cast<const char*>(data.getData2()), data.getSize(), log);
}

bool FileSys::writePrivateFile(const XString& path, const void* data, unsigned int n, LogBase* log) {
    return writeWhole(path, data, n, StandIn::kSecret, log);
}

bool FileSys::writeFileWithHeaderX(const XString& path, const char* header, unsigned int headerLen, const char* data,
                                   unsigned int n, LogBase* log) {
    if (path.isEmpty()) return false;
    // Somebody who clears the directory meanwhile may take the new file, too.
    constexpr int kAttempts = 3;
    for (int attempt = 1; attempt <= kAttempts; ++attempt) {
        StandIn file(StandIn::kSameFile);
        ZelvaneHandle h;
        if (!file.beginOpen(path.getUtf8(), h, log, static_cast<long long>(headerLen) + n)) return false;
        if (header && headerLen && !h.writeFile64(header, headerLen, nullptr, log))
            return writeFailed(path, "Failed to write header", log);
        if (!writeAndFlush(h, data, n, log) || !h.closeHandle())
            return writeFailed(path, "Failed to write file data after header.", log);
        if (file.finish(attempt < kAttempts ? nullptr : log)) return true;
    }
    return false;
}

bool FileSys::appendFileX(const XString& path, const char* data, unsigned int n, LogBase* log) {
    if (!data || n == 0) return true;
    ZelvaneHandle h;
    int code;
    if (!OpenForReadWrite3(h, path, code, log) || !h.setFilePointerToEnd(log)) return false;
    return (writeAndFlush(h, data, n, log) && h.closeHandle()) ||
           writeFailed(path, "Failed to write complete file (2)", log);
}

bool FileSys::appendStringToFile(const char* path, const char* text, LogBase* log) {
    return !text || appendFileX(XString(path), text, static_cast<unsigned int>(strlen(text)), log);
}

bool FileSys::hashFile(int hashId, const char* path, DataBuffer& digest, ProgressMonitor* monitor, LogBase& log) {
    digest.clear();
    _zvFileDataSource file;
    if (!file.openDataSourceFileUtf8(path, log)) return false;
    if (monitor) monitor->progressReset(file.getFileSize64(&log), log);
    return _zvHash::hashDataSource(file, hashId, nullptr, digest, monitor, log);
}

bool FileSys::ReadBytes(ZelvaneHandle& h, unsigned int n, DataBuffer& out, LogBase& log) {
    out.clear();
    if (n == 0) return true;
    if (!out.ensureBuffer(n)) {
        log.MemoryAllocFailed(1063, n);
        return false;
    }
    unsigned int got = 0;
    bool eof = false;
    bool ok = h.readBytesToBuf32(out.getBufAt(0), n, got, eof, &log);
    out.setDataSize_CAUTION(got);
    return ok;
}

bool FileSys::readToEnd(ZelvaneHandle& h, DataBuffer& out, LogBase& log) {
    constexpr unsigned int kLeast = 256, kMost = 1 << 24;
    for (bool eof = false; !eof;) {
        const unsigned int wanted = std::clamp(out.getSize(), kLeast, kMost);
        unsigned char* const room = out.getAppendPtr(wanted);
        if (!room) return failWith(log, "Out of memory");
        unsigned int got = 0;
        if (!h.readBytesToBuf32(room, wanted, got, eof, &log)) return false;
        out.addToSize(got);
    }
    return true;
}

bool FileSys::WriteBytes(ZelvaneHandle& h, const unsigned char* data, unsigned int n, LogBase& log) {
    return n == 0 || (data && h.writeFile64(data, n, nullptr, &log));
}

bool FileSys::writeToOpenFile(ZelvaneHandle& h, const char* data, unsigned int n, LogBase* log) {
    if (!data || n == 0) return true;
    if (h.isHandleOpen()) return h.writeFile64(data, n, nullptr, log);
    if (log) log->LogError("File not open");
    return false;
}

bool FileSys::copyFileData(ZelvaneHandle& from, ZelvaneHandle& to, long long n, bool checkAbort,
                           ProgressMonitor* monitor, LogBase* log) {
    constexpr long long kPiece = 60000;
    if (!from.isHandleOpen() || !to.isHandleOpen()) return false;
    LogNull discard;
    LogBase& out = log ? *log : discard;
    DataBuffer piece;
    while (n > 0) {
        auto wanted = static_cast<unsigned int>(std::min(n, kPiece));
        if (!ReadBytes(from, wanted, piece, out)) return false;
        if (!WriteBytes(to, piece.getData2(), piece.getSize(), out)) return false;
        if (checkAbort && monitor && monitor->abortCheck(out)) {
            return failWith(out, "Copy file data aborted by application.");
        }
        if (piece.getSize() < wanted) break;  // the source ends here
        n -= wanted;
    }
    return true;
}

bool FileSys::CopyToHandle(const XString& path, long long offset, long long n, ZelvaneHandle& to, bool checkAbort,
                           ProgressMonitor* monitor, LogBase* log) {
    if (!to.isHandleOpen()) return false;
    ZelvaneHandle from;
    int code;
    if (!OpenForRead3(from, path, code, log)) return false;
    if (offset != 0 && !from.setFilePointerAbsolute(offset, log)) return false;
    return copyFileData(from, to, n, checkAbort, monitor, log);
}
