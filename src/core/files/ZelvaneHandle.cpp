#include "core/files/ZelvaneHandle.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>
#include <utility>

#include "core/log/LogBase.h"
#include "core/log/LogContextExitor.h"
#include "core/platform/FileStatus.h"
#include "core/platform/Portable.h"
#include "core/platform/Psdk.h"
#include "core/platform/SystemFiles.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"
#include "core/time/ZelvaneFileTime.h"
#include "core/time/ZelvaneSysTime.h"

static void logOsError(LogBase* log) {
    if (!log) return;
    StringBuffer cause("The system can't go on with the open file: ");
    cause.appendLastOsErrorText();
    log->LogLastErrorOS();
    log->LogDataSb("cause", cause);
}

ZelvaneHandle::~ZelvaneHandle() { closeHandle(); }

ZelvaneHandle* ZelvaneHandle::createNewObject() { return new (std::nothrow) ZelvaneHandle; }

bool ZelvaneHandle::closeHandle() {
    // Not every C library tells at the close that the last bytes were lost.
    bool ok = m_use != kWriting || flushHandle(nullptr);
    ok = (!m_stream || fclose(m_stream) == 0) && ok;
    m_stream = nullptr;
    delete[] m_buffer;
    m_buffer = nullptr;
    m_use = kUnused;
    m_refusesCopies = false;
    return ok;
}

bool ZelvaneHandle::closeHandle2(LogBase& log) {
    { LogContextExitor context(log, "closeHandle"); }
    return closeHandle();
}

void ZelvaneHandle::takeFp(FILE* stream) {
    if (stream == m_stream) return;
    closeHandle();
    m_stream = stream;
}

void ZelvaneHandle::takeHandle(ZelvaneHandle& other) {
    if (&other == this) return;
    closeHandle();
    std::swap(m_stream, other.m_stream);
    std::swap(m_buffer, other.m_buffer);
    std::swap(m_use, other.m_use);
}

void ZelvaneHandle::useLargeBuffer() {
    constexpr size_t kBufferSize = 65536;
    if (!m_stream || m_buffer) return;
    m_buffer = new (std::nothrow) char[kBufferSize];
    if (m_buffer) setvbuf(m_stream, m_buffer, _IOFBF, kBufferSize);
}

// ---- Position ----

bool ZelvaneHandle::seek(long long offset, int whence, const char* failure, LogBase* log) {
    if (!m_stream) return false;
    if (fseeko(m_stream, offset, whence) == 0) return true;
    if (log) {
        logOsError(log);  // what is buffered is written first, and may find the disk full
        log->LogError(failure);
        if (whence != SEEK_END || offset != 0) log->LogDataInt64("position", offset);
    }
    return false;
}

bool ZelvaneHandle::setFilePointerToEnd(LogBase* log) {
    return seek(0, SEEK_END, "Failed to fseek to end of file", log);
}

bool ZelvaneHandle::setFilePointerAbsolute(long long pos, LogBase* log) {
    return seek(pos, SEEK_SET, "Failed to fseek to absolute file position", log);
}

bool ZelvaneHandle::setFilePointerRelative(long long offset, LogBase* log, bool fromEnd) {
    return seek(offset, fromEnd ? SEEK_END : SEEK_CUR, "Failed to fseek to relative file position", log);
}

long long ZelvaneHandle::ftell64(LogBase*) const { return m_stream ? ftello(m_stream) : -1; }

int ZelvaneHandle::ftell32(LogBase* log) const {
    if (!m_stream) return -1;
    long long pos = ftello(m_stream);
    if (pos < 0) logOsError(log);
    return static_cast<int>(pos);
}

// ---- Data ----

// Between reading and writing a stream must be positioned, even where it stands.
void ZelvaneHandle::turnTo(Use use) {
    if (m_use != use && m_use != kUnused) fseeko(m_stream, 0, SEEK_CUR);
    m_use = use;
}

bool ZelvaneHandle::readBytesToBuf32(void* buf, unsigned int n, unsigned int& got, bool& eof, LogBase* log) {
    constexpr unsigned int kPiece = 65536;
    got = 0;
    eof = false;
    if (!buf) {
        if (log) log->LogError("NULL buf pointer.");
        return false;
    }
    while (got < n) {
        if (!m_stream) {
            if (log) log->LogError("No file is open.");
            return false;
        }
        turnTo(kReading);
        unsigned int wanted = std::min(n - got, kPiece);
        auto count = static_cast<unsigned int>(fread(static_cast<char*>(buf) + got, 1, wanted, m_stream));
        got += count;
        if (count == wanted) continue;
        if (ferror(m_stream)) {
            logOsError(log);
            return false;
        }
        eof = true;
        break;
    }
    return true;
}

bool ZelvaneHandle::readAgain(long long pos, void* buf, unsigned int n) const {
    return m_stream && SystemFiles::readAt(m_stream, pos, buf, n);
}

static constexpr unsigned int kLongBytes = 4;

const unsigned char* findEitherLong(const void* data, size_t n, unsigned int value1, unsigned int value2) {
    auto find = [data](unsigned int value, size_t length) {
        unsigned char bytes[kLongBytes];
        zvWriteLittleEndian32(true, value, bytes);
        return static_cast<const unsigned char*>(findBytes(data, length, bytes, kLongBytes));
    };
    const unsigned char* at = find(value1, n);
    if (value2 == value1) return at;
    // The other one counts when it begins earlier.
    const unsigned char* earlier =
        find(value2, at ? static_cast<size_t>(at - static_cast<const unsigned char*>(data)) + kLongBytes - 1 : n);
    return earlier ? earlier : at;
}

bool ZelvaneHandle::scanFor2Longs(unsigned int value1, unsigned int value2, unsigned char* match, long long& offset,
                                  long long& got, LogBase* log) {
    constexpr unsigned int kBlock = 65536, kOverlap = kLongBytes - 1;
    got = 0;
    std::unique_ptr<unsigned char[]> block(new (std::nothrow) unsigned char[kBlock]);
    if (!block) return false;
    for (unsigned int held = 0;;) {
        unsigned int n = 0;
        bool eof = false;
        if (!readBytesToBuf32(block.get() + held, kBlock - held, n, eof, log) || n == 0) return false;
        got += n;
        held += n;
        if (const unsigned char* at = findEitherLong(block.get(), held, value1, value2)) {
            memcpy(match, at, kLongBytes);
            offset = got - held + (at - block.get());
            return true;
        }
        // The value may straddle two blocks.
        const unsigned int kept = std::min(held, kOverlap);
        memmove(block.get(), block.get() + held - kept, kept);
        held = kept;
    }
}

bool ZelvaneHandle::writeFile64(const void* data, long long n, long long* written, LogBase* log) {
    constexpr long long kPiece = 10000000;
    if (!m_stream) {
        if (log) log->LogError("Failed to write because file is not open.");
        return false;
    }
    if (written) *written = 0;
    for (auto* p = static_cast<const char*>(data); n > 0;) {
        auto size = static_cast<size_t>(std::min(n, kPiece));
        turnTo(kWriting);
        if (fwrite(p, size, 1, m_stream) != 1) {
            logOsError(log);
            if (log) log->LogError("fwrite failed.");
            return false;
        }
        p += size;
        n -= static_cast<long long>(size);
        if (written) *written += static_cast<long long>(size);
    }
    return true;
}

unsigned int ZelvaneHandle::copyWithinSystem(ZelvaneHandle& from, unsigned int n) {
    if (!m_stream || !from.m_stream || m_refusesCopies) return 0;
    const long long copied = SystemFiles::copyWithin(from.m_stream, m_stream, n);
    m_refusesCopies = copied < 0;
    return copied > 0 ? static_cast<unsigned int>(copied) : 0;
}

bool ZelvaneHandle::flushHandle(LogBase* log) {
    if (!m_stream) return false;
    if (m_use == kReading || fflush(m_stream) == 0) return true;  // else it would drop what is read ahead
    logOsError(log);
    return false;
}

bool ZelvaneHandle::syncToDisk(LogBase* log) {
    if (!flushHandle(log)) return false;
    if (SystemFiles::sync(m_stream)) return true;
    logOsError(log);
    return false;
}

bool ZelvaneHandle::claim(const char* path) const {
    FileStatus own, there;
    return m_stream && SystemFiles::lock(m_stream) && SystemFiles::statusOf(m_stream, own) &&
           Psdk::zv_stat(path, &there) == 0 && (!own.number || there.isSameFileAs(own));
}

bool ZelvaneHandle::truncate(long long size, LogBase* log) {
    if (!m_stream) return false;
    if (SystemFiles::truncate(m_stream, size)) return true;
    if (log) {
        log->LogError("Failed to truncate file");
        log->LogDataInt64("position", size);
    }
    return false;
}

bool ZelvaneHandle::resize(long long size, LogBase* log) {
    if (!m_stream) return false;
    if (SystemFiles::resize(m_stream, size)) return true;
    logOsError(log);
    return false;
}

// ---- What the system knows of the file ----

static bool statusOf(FILE* stream, FileStatus& st, LogBase* log) {
    if (!stream) return false;
    if (SystemFiles::statusOf(stream, st)) return true;
    logOsError(log);
    return false;
}

unsigned int ZelvaneHandle::fileSize32(LogBase* log) {
    FileStatus st;
    return statusOf(m_stream, st, log) ? static_cast<unsigned int>(st.size) : 0xFFFFFFFFu;
}

long long ZelvaneHandle::fileSize64(LogBase* log) {
    flushHandle(nullptr);
    FileStatus st;
    return statusOf(m_stream, st, log) ? st.size : -1;
}

static bool timeOf(FILE* stream, long long FileStatus::*which, ZelvaneFileTime& out, LogBase* log) {
    FileStatus st;
    if (!statusOf(stream, st, log)) return false;
    out.fromUnixTime64(st.*which);
    return true;
}

bool ZelvaneHandle::getFileLastModTime(ZelvaneFileTime& out, LogBase* log) const {
    return timeOf(m_stream, &FileStatus::modified, out, log);
}
bool ZelvaneHandle::getFileCreateTime(ZelvaneFileTime& out, LogBase* log) const {
    return timeOf(m_stream, &FileStatus::created, out, log);
}
bool ZelvaneHandle::getFileLastAccess(ZelvaneFileTime& out, LogBase* log) const {
    return timeOf(m_stream, &FileStatus::accessed, out, log);
}

bool ZelvaneHandle::getFileTime(ZelvaneFileTime& create, ZelvaneFileTime& access, ZelvaneFileTime& modified) const {
    FileStatus st;
    if (!statusOf(m_stream, st, nullptr)) return false;
    create.fromUnixTime64(st.created);
    access.fromUnixTime64(st.accessed);
    modified.fromUnixTime64(st.modified);
    return true;
}

bool ZelvaneHandle::setFileTime(const ZelvaneFileTime& create, const ZelvaneFileTime& access,
                                const ZelvaneFileTime& modified, LogBase* log) {
    if (!m_stream) return false;
    if (SystemFiles::setTimes(m_stream, access.toUnixTime64(), modified.toUnixTime64(), create.toUnixTime64()))
        return true;
    logOsError(log);
    return false;
}

bool ZelvaneHandle::getFileLastModSysTime(ZelvaneSysTime& out, LogBase* log) const {
    ZelvaneFileTime modified;
    if (!getFileLastModTime(modified, log)) return false;
    modified.toSystemTime_gmt(out);
    return true;
}

bool ZelvaneHandle::getUnixMode(unsigned int& mode) const {
    mode = 0644;
    FileStatus st;
    if (!statusOf(m_stream, st, nullptr)) return false;
    mode = st.mode;
    return true;
}
