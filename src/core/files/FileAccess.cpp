#include "core/files/FileAccess.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>

#include "core/buffers/DataBuffer.h"
#include "core/files/CF.h"
#include "core/files/FileSys.h"
#include "core/log/LogBase.h"
#include "core/platform/Psdk.h"
#include "core/strings/CStrings.h"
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

void CF::cffclose(FILE* stream, LogBase*) {
    if (stream) fclose(stream);
}

void CF::cfCloseHandle(ZelvaneHandle& handle, LogBase* log) {
    if (log)
        handle.closeHandle2(*log);
    else
        handle.closeHandle();
}

bool FileAccess::openFileUtf8(const char* path, LogBase* log) {
    if (!path || !*path) return false;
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
    if (pos == m_position) return true;
    if (!m_handle.setFilePointerAbsolute(pos, log)) return false;
    m_position = pos;
    return true;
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
    if (n > kHarmless) room = static_cast<unsigned int>(std::clamp<long long>(getSize64() - pos, kHarmless, n));
    out.clear();
    failure = nullptr;
    if (!out.ensureBuffer(std::max(room, 1u))) return false;

    unsigned int got = 0;
    failure = "Failed to read file bytes to buffer.";
    bool ok = m_handle.readBytesToBuf32(out.getBufAt(0), room, got, eof, &log);
    m_position += got;
    if (!ok) return false;
    out.setDataSize_CAUTION(got);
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
    if (out.getSize() == n) return true;
    log.LogError("File access error: did not read full requested amount of data.");
    return false;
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
    return scanFor2Longs_64(pos, value, value, found);
}

bool FileAccess::scanFor2Longs_64(long long& pos, unsigned int value1, unsigned int value2, DataBuffer& found) {
    constexpr unsigned int kBlock = 65536;
    constexpr unsigned int kValueBytes = 4;
    if (!isOpen() || !setFilePointer64(pos, nullptr)) return false;
    found.clear();
    std::unique_ptr<unsigned char[]> block(new (std::nothrow) unsigned char[kBlock]);
    if (!block) return false;

    unsigned char first[kValueBytes], other[kValueBytes];
    zvWriteLittleEndian32(true, value1, first);
    zvWriteLittleEndian32(true, value2, other);

    for (unsigned int held = 0;;) {
        unsigned int got = 0;
        bool eof = false;
        if (!m_handle.readBytesToBuf32(block.get() + held, kBlock - held, got, eof, nullptr)) return false;
        m_position += got;
        held += got;
        if (got == 0 || held < kValueBytes) return false;

        auto* begin = reinterpret_cast<const char*>(block.get());
        auto* at = static_cast<const char*>(memmem(begin, held, first, kValueBytes));
        size_t searched = at ? static_cast<size_t>(at - begin) + kValueBytes - 1 : held;
        if (value2 != value1)
            if (void* earlier = memmem(begin, searched, other, kValueBytes)) at = static_cast<const char*>(earlier);
        if (at) {
            pos = m_position - held + (at - begin);
            return found.append(at, kValueBytes);
        }
        // A value may straddle two blocks.
        constexpr unsigned int kOverlap = kValueBytes - 1;
        memmove(block.get(), block.get() + held - kOverlap, kOverlap);
        held = kOverlap;
    }
}
