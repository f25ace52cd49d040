// Loading and saving files.
#include <algorithm>

#include "core/buffers/DataBuffer.h"
#include "core/files/FileSys.h"
#include "core/files/ZelvaneHandle.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/XString.h"

// Loads files into a buffer, whole, in part or split into header and body, and saves a buffer to a
// file. The loaders share InputFile, which takes the size once on opening and then reads on from
// the current position, so the calls must follow the layout of the file. A header begins with its
// own size, which counts these four bytes too. Once its first checks are passed, a loader empties
// the buffer, so the former contents are gone even if loading fails.
static constexpr unsigned int kHeaderSizeBytes = 4;

namespace {

// An open file and its size.
struct InputFile {
    ZelvaneHandle handle;
    // Negative until open has found the size.
    int64_t size = -1;

    bool open(const XString& path, LogBase& log) {
        int code = 0;
        if (!FileSys::OpenForRead3(handle, path, code, &log)) return failWith(log, "Failed to open for read.");
        // The loaders rely on this size even if the file changes afterwards, and so compare it
        // with what they really read.
        size = handle.fileSize64(&log);
        if (size < 0) log.LogError("Failed to get file size.");
        return size >= 0;
    }

    // `got` is less than n when the file ends early, which isn't a failure here.
    bool read(void* out, unsigned int n, unsigned int& got, LogBase& log) {
        // The end of the file isn't reported apart; callers see it when got is less than n.
        bool eof = false;
        return handle.readBytesToBuf32(out, n, got, eof, &log);
    }

    // The size of the header that the file begins with, itself included.
    bool readHeaderSize(unsigned int& headerSize, LogBase& log) {
        unsigned char bytes[kHeaderSizeBytes];
        unsigned int got = 0;
        if (!read(bytes, sizeof bytes, got, log) || got != sizeof bytes) return false;
        headerSize = zvGetUnaligned32(true, bytes);
        return true;
    }

    // The header behind its size. Other processes change dates in it while it is read, so that a read may catch half a
    // date: only what two reads have found alike counts.
    bool readHeader(unsigned char* out, unsigned int n, unsigned int& got, LogBase& log) {
        // The limit makes a file that never stops changing a failure instead of an endless loop.
        constexpr int kMostReads = 1000;
        // This read leaves the file at the start of the body. The repeats name their own offset
        // and must not disturb that position, as loadFileWithHeaderUtf8 reads the body from it.
        if (!read(out, n, got, log)) return false;
        DataBuffer again;
        if (!again.ensureBuffer(n)) return false;
        for (int i = 0; i < kMostReads; ++i) {
            if (!handle.readAgain(kHeaderSizeBytes, again.getBufAt(0), got)) return false;
            if (memcmp(out, again.getBufAt(0), got) == 0) return true;
            // The newer bytes become the ones to confirm. If the reads give A, B, B, the first
            // comparison fails, B is kept, and the second one accepts it.
            memcpy(out, again.getBufAt(0), got);
        }
        return false;
    }
};

}  // namespace

bool DataBuffer::loadFileX(const XString& path, LogBase& log) {
    LogContextExitor context(log, "loadFileX");
    if (!alive()) return false;
    // Freeing first avoids holding the old and the new contents in memory together.
    clearWithDeallocate();

    InputFile file;
    if (!file.open(path, log)) return false;
    // Some files report size 0 and still have contents, such as those in /proc on Linux, so they
    // are read until the end.
    if (file.size == 0) return FileSys::readToEnd(file.handle, *this, log);
    constexpr unsigned int kSpare = 32;
    // Leaves room for the spare bytes, so that the sum below stays within 32 bits.
    if (file.size > UINT32_MAX - kSpare) {
        log.LogError("Out of memory for data buffer");
        log.LogDataInt64("fileSize", file.size);
        return false;
    }
    const unsigned int size = static_cast<unsigned int>(file.size);
    if (!reallocate(size + kSpare)) {
        log.LogError("Out of memory");
        log.LogDataInt64("fileSize", file.size);
        return false;
    }
    unsigned int got = 0;
    const bool readOk = file.read(m_data, size, got, log);
    // Zeros follow the data up to the capacity. They aren't counted in m_size, but code that reads
    // on to a terminating zero finds one.
    memset(m_data + got, 0, m_capacity - got);
    m_size = size;
    if (!readOk) {
        // A relative path can't be understood in the log without the current directory.
        XString currentDir;
        FileSys::getCurrentDir(currentDir);
        log.LogDataX("path", path);
        log.LogDataX("current_dir", currentDir);
        clearWithDeallocate();
        return false;
    }
    // The file became shorter after its size was taken; a partial load isn't kept.
    if (got < size) {
        log.LogDataInt64("fileSize", file.size);
        log.LogDataUint32("numBytesRead", got);
        log.LogError("Failed to read the entire file (2)");
        clearWithDeallocate();
        return false;
    }
    return true;
}

bool DataBuffer::loadFileUtf8(const char* path, LogBase* log) {
    LogNull null;
    return loadFileX(XString(path), log ? *log : null);
}

bool DataBuffer::loadFileChunk(const char* path, int64_t offset, unsigned int maxBytes, LogBase& log) {
    LogContextExitor context(log, "loadFileChunk");
    if (!alive()) return false;
    clearWithDeallocate();
    if (!path || offset < 0 || maxBytes == 0) return false;

    InputFile file;
    if (!file.open(XString(path), log) || offset >= file.size) return false;
    if (offset && !file.handle.setFilePointerAbsolute(offset, &log)) return false;
    // Near the end the chunk is shorter than asked for: with 100 bytes in the file, offset 90 and
    // maxBytes 64 give 10. The minimum is taken in 64 bits and never exceeds maxBytes, so the cast
    // loses nothing.
    const unsigned int n = static_cast<unsigned int>(std::min<int64_t>(maxBytes, file.size - offset));
    unsigned int got = 0;
    if (!reallocate(n)) return false;
    if (!file.read(m_data, n, got, log) || got != n) {
        clearWithDeallocate();
        return false;
    }
    m_size = n;
    return true;
}

bool DataBuffer::loadFileWithHeaderUtf8(const char* path, DataBuffer& header, unsigned int maxHeader,
                                        LogBase* logOrNull) {
    LogNull null;
    LogBase& log = logOrNull ? *logOrNull : null;
    if (!alive() || &header == this) return false;
    clearWithDeallocate();

    InputFile file;
    if (!file.open(XString(path), log) || file.size > UINT32_MAX) return false;
    if (file.size < kHeaderSizeBytes) {
        log.LogError("File is empty or too small");
        // A file too short for the size field still counts as loaded: the buffer is empty and
        // header keeps its contents.
        return true;
    }
    unsigned int headerSize = 0, got = 0;
    if (!file.readHeaderSize(headerSize, log)) return false;
    // A header of nothing but its size is refused here, while loadCacheHeaderUtf8 accepts it.
    // maxHeader includes the four bytes of the size.
    if (headerSize <= kHeaderSizeBytes || headerSize > maxHeader) {
        log.LogError("Invalid header size");
        log.LogData("path", path);
        return false;
    }

    // Read into a local buffer, so that the caller's header is replaced only by a complete one.
    // That happens before the body is read, so it stays replaced if the body fails.
    DataBuffer headerBytes;
    const unsigned int n = headerSize - kHeaderSizeBytes;
    if (!headerBytes.reallocate(n)) return failWith(log, "Out of memory for header.");
    const bool headerOk = file.readHeader(headerBytes.m_data, n, got, log);
    // If the file has grown since it was opened, the header can be complete and still exceed the
    // known size. The subtraction for bodySize would then wrap around.
    if (!headerOk || got != n || file.size < headerSize) {
        if (headerOk) log.LogError("Failed to read the entire header");
        log.LogData("path", path);
        return false;
    }
    headerBytes.m_size = n;
    header.takeData(headerBytes);

    // A file of 1000 bytes with a header size of 200 gives 196 bytes of header and 800 of body.
    const unsigned int bodySize = static_cast<unsigned int>(file.size) - headerSize;
    // The sum can't overflow, because headerSize is more than 4 here.
    if (!reallocate(bodySize + 4)) return failWith(log, "Out of memory reading file after header");
    const bool bodyOk = file.read(m_data, bodySize, got, log);
    if (!bodyOk || got != bodySize) {
        if (bodyOk) log.LogError("Failed to read the entire file (1)");
        log.LogData("path", path);
        clearWithDeallocate();
        return false;
    }
    memset(m_data + bodySize, 0, m_capacity - bodySize);
    m_size = bodySize;
    return true;
}

// Loads only the header, without its size field, into this buffer; the body is left unread.
bool DataBuffer::loadCacheHeaderUtf8(const char* path, unsigned int maxHeader, LogBase* logOrNull) {
    LogNull null;
    LogBase& log = logOrNull ? *logOrNull : null;
    if (!alive()) return false;
    clearWithDeallocate();

    InputFile file;
    if (!file.open(XString(path), log)) return false;
    if (file.size < kHeaderSizeBytes) {
        log.LogError("File is empty or too small");
        return true;
    }
    unsigned int headerSize = 0, got = 0;
    if (!file.readHeaderSize(headerSize, log)) return false;
    if (headerSize < kHeaderSizeBytes || headerSize > maxHeader) {
        log.LogError("Invalid header size");
        log.LogData("filePath", path);
        return false;
    }
    const unsigned int n = headerSize - kHeaderSizeBytes;
    // The header consists of its size alone, which is valid and leaves the buffer empty.
    if (n == 0) return true;
    if (!reallocate(n)) return failWith(log, "Out of memory loading header.");
    const bool ok = file.readHeader(m_data, n, got, log);
    if (!ok || got != n) {
        if (ok) {
            log.LogError("Failed to read the entire header");
            log.LogDataUint32("numBytesRead", got);
            log.LogDataUint32("headerSize", headerSize);
        }
        log.LogData("filePath", path);
        clearWithDeallocate();
        return false;
    }
    m_size = n;
    return true;
}

bool DataBuffer::saveToFileUtf8(const char* path, LogBase* log) const {
    return alive() && FileSys::writeFileUtf8(path, *this, log);
}
