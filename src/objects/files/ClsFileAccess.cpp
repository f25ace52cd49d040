#include "objects/files/ClsFileAccess.h"

#include <algorithm>
#include <iterator>
#include <new>

#include "core/base/MethodCall.h"
#include "core/files/FileSys.h"
#include "core/strings/FileText.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"

ClsFileAccess* ClsFileAccess::createNewCls() { return new (std::nothrow) ClsFileAccess; }

// ---- Opening and closing ----

// Programs compare these texts, so that they keep their faults.
static const char* openErrorMessage(int code) {
    static const char* const messages[] = {
        "Success.",
        "Access denied.",
        "File not found.",
        "General (non-specific) open error.",
        "File aleady exists.",
        "Path refers to a directory and the access requested involves writing",
        "Too many symbolic links were encountered in resolving path.",
        "The process already has the maximum number of files open.",
        "Pathname is too long.",
        "The system limit on the total number of open files has been reached. ",
        "Pathname refers to a device special file and no corresponding device exists.",
        "Insufficient kernel memory was available. ",
        "Pathname was to be created but the device containing pathname has no room for the new file. ",
        "A component used as a directory in pathname is not, in fact, a directory.",
        "Pathname refers to a regular file, too large to be opened",
        "Pathname refers to a file on a read-only filesystem and write access was requested. ",
        "Pathname refers to an executable image which is currently being executed and write access was requested. ",
    };
    const bool known = code >= 0 && code < static_cast<int>(std::size(messages));
    return known ? messages[code] : "Unknown file open error.";
}

void ClsFileAccess::forgetFile() {
    m_file.closeHandle();
    m_endOfFile = false;
    m_openError = 0;
    m_openErrorMsg.clear();
    m_fragmentPos = 0;
}

bool ClsFileAccess::openFile(const char* method, const XString& path, Open open) {
    MethodCall call(*this, method);
    forgetFile();
    return endOpening(m_lockFileOnOpen ? openUnshared(path, open) : open(m_file, path, m_openError, &m_log, nullptr));
}

bool ClsFileAccess::endOpening(bool ok) {
    m_openErrorMsg.setFromUtf8(openErrorMessage(m_openError));
    logSuccessFailure(ok);
    return ok;
}

bool ClsFileAccess::OpenForRead(const XString& path) { return openFile("OpenForRead", path, FileSys::OpenForRead3); }
bool ClsFileAccess::OpenForWrite(const XString& path) { return openFile("OpenForWrite", path, FileSys::OpenForWrite3); }
bool ClsFileAccess::OpenForReadWrite(const XString& path) {
    return openFile("OpenForReadWrite", path, FileSys::OpenForReadWrite3);
}
bool ClsFileAccess::OpenForAppend(const XString& path) {
    return openFile("OpenForAppend", path, FileSys::OpenForAppend3);
}

void ClsFileAccess::FileClose() {
    MethodCall call(*this, "FileClose");
    m_file.closeHandle();
    m_endOfFile = false;
}

bool ClsFileAccess::get_EndOfFile() const {
    CritSecExitor lock(this);
    return m_endOfFile;
}

int ClsFileAccess::get_FileOpenError() const {
    CritSecExitor lock(this);
    return m_openError;
}

void ClsFileAccess::get_FileOpenErrorMsg(XString& out) const {
    CritSecExitor lock(this);
    out.copyFromX(m_openErrorMsg);
}

bool ClsFileAccess::get_LockFileOnOpen() const {
    CritSecExitor lock(this);
    return m_lockFileOnOpen;
}

void ClsFileAccess::put_LockFileOnOpen(bool lockFile) {
    CritSecExitor lock(this);
    m_lockFileOnOpen = lockFile;
}

// ---- Reading ----

// Appends. The buffer grows as bytes arrive, whatever number was asked for.
bool ClsFileAccess::readHeld(unsigned int n, DataBuffer& out) {
    constexpr unsigned int kFirstPiece = 65536;
    m_endOfFile = false;
    for (unsigned int piece = kFirstPiece; n > 0 && !m_endOfFile; piece = std::min(piece, UINT32_MAX / 2) * 2) {
        const unsigned int wanted = std::min(n, piece);
        unsigned char* to = out.getAppendPtr(wanted);
        if (!to) {
            m_log.MemoryAllocFailed(1064, wanted);
            return false;
        }
        unsigned int got = 0;
        const bool ok = m_file.readBytesToBuf32(to, wanted, got, m_endOfFile, &m_log);
        out.addToSize(got);
        if (!ok) return false;
        n -= got;
    }
    return true;
}

bool ClsFileAccess::FileRead(int maxBytes, DataBuffer& out) {
    MethodCall call(*this, "FileRead");
    out.clear();
    if (maxBytes == 0) m_log.LogInfo("Requested number of bytes is zero");
    return readHeld(static_cast<unsigned int>(maxBytes), out);
}

bool ClsFileAccess::FileReadBd(int maxBytes, ClsBinData& out) {
    MethodCall call(*this, "FileReadBd");
    if (maxBytes == 0) m_log.LogInfo("Requested number of bytes is zero");
    return readHeld(static_cast<unsigned int>(maxBytes), out.m_data);
}

int ClsFileAccess::GetNumBlocks(int blockSize) {
    MethodCall call(*this, "GetNumBlocks");
    const char* problem = nullptr;
    long long size = 0;
    if (blockSize < 1) {
        problem = "Invalid blockSize (0 or negative)";
    } else if (!m_file.isHandleOpen()) {
        problem = "No file is open.";
    } else if ((size = m_file.fileSize64(&m_log)) < 0) {
        problem = "Unable to get file size.";
    }
    const long long count = problem ? 0 : (size + blockSize - 1) / blockSize;
    if (count > INT32_MAX) problem = "Too many blocks.";
    if (problem) m_log.LogError(problem);
    return problem ? -1 : static_cast<int>(count);
}

bool ClsFileAccess::readBlock(int index, int blockSize, DataBuffer& out) {
    const char* problem = nullptr;
    const long long pos = static_cast<long long>(index) * blockSize;
    long long size = 0;
    if (index < 0) {
        problem = "blockIndex cannot be negative.";
    } else if (blockSize < 1) {
        problem = "Invalid blockSize (0 or negative)";
    } else if (!m_file.isHandleOpen()) {
        problem = "No file is open.";
    } else if ((size = m_file.fileSize64(&m_log)) < 0) {
        problem = "Unable to get file size.";
    } else if (pos >= size) {
        problem = "Position beyond end of file.";
    } else if (!m_file.setFilePointerAbsolute(pos, &m_log)) {
        problem = "Unable to set file pointer";
        m_log.LogDataInt64("pos64", pos);
        m_log.LogDataInt64("sz64", size);
    }
    if (problem) return failWith(m_log, problem);
    const auto wanted = static_cast<unsigned int>(std::min<long long>(blockSize, size - pos));
    out.clear();
    if (readHeld(wanted, out) && out.getSize() == wanted) return true;
    m_log.LogDataLong("blockIndex", index);
    m_log.LogDataLong("blockSize", blockSize);
    m_log.LogDataUint32("szToRead32", wanted);
    m_log.LogDataUint32("numBytesRead", out.getSize());
    return failWith(m_log, "Did not read the entire block.");
}

bool ClsFileAccess::ReadBlock(int index, int blockSize, DataBuffer& out) {
    MethodCall call(*this, "ReadBlock");
    out.clear();
    return readBlock(index, blockSize, out);
}

bool ClsFileAccess::ReadBlockBd(int index, int blockSize, ClsBinData& out) {
    MethodCall call(*this, "ReadBlockBd");
    return readBlock(index, blockSize, out.m_data);
}

// ---- Writing ----

bool ClsFileAccess::writeHeld(const void* data, unsigned int n) {
    if (!m_file.isHandleOpen()) return failWith(m_log, "File not open");
    return m_file.writeFile64(data, n, nullptr, &m_log) && m_file.flushHandle(&m_log);
}

bool ClsFileAccess::FileWrite(const DataBuffer& bytes) {
    MethodCall call(*this, "FileWrite");
    return writeHeld(bytes.getData2(), bytes.getSize());
}

bool ClsFileAccess::FileWriteBd(const ClsBinData& data, int offset, int numBytes) {
    MethodCall call(*this, "FileWriteBd");
    const auto start = static_cast<unsigned int>(std::max(offset, 0));
    const unsigned int size = data.m_data.getSize();
    if (start >= size) return failWith(m_log, "The offset is not within the data.");
    const auto wanted = static_cast<unsigned int>(numBytes);
    return writeHeld(data.m_data.getDataAt2(start), numBytes < 1 ? size - start : std::min(wanted, size - start));
}

bool ClsFileAccess::AppendBd(const ClsBinData& data) {
    MethodCall call(*this, "AppendBd");
    return writeHeld(data.m_data.getData2(), data.m_data.getSize());
}

bool ClsFileAccess::convert(const XString& text, const char* charset, bool withMark, DataBuffer& bytes) {
    return textForFile(text, charset, withMark, bytes, &m_log);
}

bool ClsFileAccess::appendText(const XString& text, const char* charset) {
    DataBuffer bytes;
    return convert(text, charset, false, bytes) && writeHeld(bytes.getData2(), bytes.getSize());
}

bool ClsFileAccess::AppendAnsi(const XString& text) {
    MethodCall call(*this, "AppendAnsi");
    return appendText(text, "ansi");
}

bool ClsFileAccess::AppendText(const XString& text, const XString& charset) {
    MethodCall call(*this, "AppendText");
    return appendText(text, charset.getUtf8());
}

bool ClsFileAccess::AppendSb(const ClsStringBuilder& text, const XString& charset) {
    MethodCall call(*this, "AppendSb");
    return appendText(text.m_str, charset.getUtf8());
}

bool ClsFileAccess::AppendUtf8BOM() {
    MethodCall call(*this, "AppendUtf8BOM");
    return writeHeld("\xEF\xBB\xBF", 3);
}

bool ClsFileAccess::AppendUnicodeBOM() {
    MethodCall call(*this, "AppendUnicodeBOM");
    return writeHeld("\xFF\xFE", 2);
}

bool ClsFileAccess::FileSeek(int offset, int origin) {
    MethodCall call(*this, "FileSeek");
    constexpr int kFromHere = 1, kFromEnd = 2;
    if (!m_file.isHandleOpen()) return failWith(m_log, "File not open");
    if (origin != kFromHere && origin != kFromEnd) return m_file.setFilePointerAbsolute(offset, &m_log);
    return m_file.setFilePointerRelative(offset, &m_log, origin == kFromEnd);
}

bool ClsFileAccess::Truncate() {
    MethodCall call(*this, "Truncate");
    if (m_file.isHandleOpen()) return m_file.truncate(m_file.ftell64(&m_log), &m_log);
    return failWith(m_log, "File not open");
}
