/*
 * Reads pieces of a file at given offsets through one handle, and holds the small helpers that
 * open and close streams. m_position mirrors the place of the handle, so reading on in sequence
 * needs no seek; each read has to add what it got. The access methods share readAt, which reports
 * a failure as a text, or as null when memory ran out, and leaves it to them what to log. The
 * scans move the caller's offset to the place they found.
 */
#include "core/files/FileAccess.h"

#include <algorithm>

#include "core/buffers/DataBuffer.h"
#include "core/files/CF.h"
#include "core/files/FileSys.h"
#include "core/log/LogBase.h"
#include "core/platform/Psdk.h"
#include "core/strings/XString.h"

FILE* CF::cffopen(const char* path, const char* mode, LogBase* log) {
    if (!path || !*path || !mode || !*mode) return nullptr;
    FILE* stream = Psdk::zv_fopen(path, mode);
    if (!stream && log) {
        log->LogError("Failed to open file. (1)");
        log->LogData("filename", path);
    }
    return stream;
}

void CF::cffclose(FILE* stream) {
    if (stream) fclose(stream);
}

void CF::cfCloseHandle(ZelvaneHandle& handle, LogBase* log) {
    if (log)
        handle.closeHandle2(*log);
    else
        handle.closeHandle();
}

bool FileAccess::openFileUtf8(const char* path, LogBase* log) {
    if (!path || !*path) {
        if (log) log->LogError("The path is empty.");
        return false;
    }
    // The old file is closed even if the new one then can't be opened, and m_position is back at
    // 0, where a new handle starts.
    close();
    int code = 0;
    XString name(path);
    return FileSys::OpenForRead3(m_handle, name, code, log);
}

void FileAccess::close() {
    m_handle.closeHandle();
    m_position = 0;
}

bool FileAccess::setFilePointer64(long long pos, LogBase* log) {
    // Relies on m_position being right, which is why the reading methods add to it even when they
    // fail.
    if (pos == m_position) return true;
    if (!m_handle.setFilePointerAbsolute(pos, log)) return false;
    m_position = pos;
    return true;
}

bool FileAccess::readTo(long long pos, void* buf, unsigned int n, unsigned int& got, LogBase& log) {
    got = 0;
    if (!setFilePointer64(pos, &log)) return false;
    bool eof;
    const bool ok = m_handle.readBytesToBuf32(buf, n, got, eof, &log);
    m_position += got;
    return ok;
}

// Names in failure what went wrong when nobody has logged it yet.
bool FileAccess::readAt(long long pos, unsigned int n, DataBuffer& out, bool& eof, const char*& failure, LogBase& log) {
    failure = "File handle is already closed.";
    if (!isOpen()) return false;
    failure = "Failed to set file pointer.";
    if (!setFilePointer64(pos, &log)) return false;

    // Sizes come from archive headers: never reserve a lot more than the file can fill.
    constexpr unsigned int kHarmless = 65536;
    unsigned int room = n;
    // With 1,000,000 bytes wanted and 200,000 left, room is 200,000; with 10 left, or an offset
    // past the end, it is 65,536. The condition keeps the lower bound of the clamp below the upper
    // one.
    if (n > kHarmless) room = static_cast<unsigned int>(std::clamp<long long>(getSize64() - pos, kHarmless, n));
    out.clear();
    // Null tells the callers that it was memory that ran out.
    failure = nullptr;
    // A request for 0 bytes still needs a buffer to point to.
    if (!out.ensureBuffer(std::max(room, 1u))) return false;

    unsigned int got = 0;
    failure = "Failed to read file bytes to buffer.";
    bool ok = m_handle.readBytesToBuf32(out.getBufAt(0), room, got, eof, &log);
    m_position += got;
    if (!ok) return false;
    out.setDataSize_CAUTION(got);
    // When room was cut down, the read may fill it without noticing the end. Fewer bytes than
    // wanted therefore count as the end here.
    if (got < n) eof = true;
    return true;
}

bool FileAccess::access64_1(long long pos, unsigned int n, DataBuffer& out, LogBase& log) {
    bool eof = false;
    const char* failure;
    if (!readAt(pos, n, out, eof, failure, log)) {
        if (!failure) log.MemoryAllocFailed(1060, n);
        return false;
    }
    // At the end of the file out may hold fewer bytes; it keeps them, though the result is false.
    if (out.getSize() == n) return true;
    return failWith(log, "File access error: did not read full requested amount of data.");
}

bool FileAccess::access64_2(long long pos, unsigned int n, DataBuffer& out, bool& eof, LogBase& log) {
    const char* failure;
    if (readAt(pos, n, out, eof, failure, log)) return true;
    if (!failure) log.MemoryAllocFailed(1061, n);
    return false;
}

bool FileAccess::accessAMAP_64(long long pos, unsigned int n, DataBuffer& out, LogBase& log) {
    bool eof = false;
    const char* failure;
    if (readAt(pos, n, out, eof, failure, log)) return true;
    if (failure) log.LogError(failure);
    return false;
}

bool FileAccess::scanForLong_64(long long& pos, unsigned int value, DataBuffer& found) {
    // The same value twice makes the search for two a search for one.
    return scanFor2Longs_64(pos, value, value, found);
}

bool FileAccess::scanFor2Longs_64(long long& pos, unsigned int value1, unsigned int value2, DataBuffer& found) {
    if (!isOpen() || !setFilePointer64(pos, nullptr)) return false;
    found.clear();
    unsigned char match[4];
    long long offset = 0, got = 0;
    const bool ok = m_handle.scanFor2Longs(value1, value2, match, offset, got, nullptr);
    // The scan may read past the match, so the handle moves by got, while pos moves by offset:
    // from 100 with offset 40 to 140. To find the next match, the caller must first move pos on,
    // or it gets the same one again.
    m_position += got;
    if (!ok) return false;
    pos += offset;
    return found.append(match, sizeof match);
}
