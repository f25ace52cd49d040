#include "core/streams/OutputFile.h"

#include <new>

#include "core/base/CritSecExitor.h"
#include "core/files/FileSys.h"
#include "core/files/StandIn.h"
#include "core/log/LogBase.h"
#include "core/platform/Portable.h"
#include "core/platform/SystemFiles.h"
#include "core/strings/StringBuffer.h"

static bool isReplaced(const char* path) { return StandIn::isReplaced(XString(path)); }

OutputFile::OutputFile(const char* path) : _zvOutput(kFile) { m_path.setFromUtf8(path); }

OutputFile::OutputFile(const char* path, FILE* stream) : OutputFile(path) { m_handle.takeFp(stream); }

OutputFile::OutputFile(const char* path, ZelvaneHandle& h) : OutputFile(path) { m_handle.takeHandle(h); }

OutputFile::OutputFile(const char* path, int mode, bool& ok, int& openError, LogBase& log, bool* refused)
    : OutputFile(path) {
    openError = 0;
    if (mode == kReplace || mode == kReplaceToo) {
        const bool stays = isReplaced(path) && !FileSys::deleteFileUtf8(path, &log);
        ok = FileSys::OpenForReadWrite3(m_handle, m_path, openError, &log, refused) &&
             (!stays || m_handle.truncate(0, &log));
    } else if (mode == kContinue) {
        ok = FileSys::OpenForReadWrite3(m_handle, m_path, openError, &log, refused) &&
             m_handle.setFilePointerToEnd(&log);
    } else {
        ok = FileSys::OpenForAppend3(m_handle, m_path, openError, &log, refused);
    }
}

OutputFile::~OutputFile() { closeHandle(); }

// ---- Factories ----

OutputFile* OutputFile::createNewObject() { return new (std::nothrow) OutputFile; }

static OutputFile* newSink(const char* path, const char* outOfMemory, LogBase& log) {
    auto* sink = new (std::nothrow) OutputFile(path);
    if (!sink) log.LogError(outOfMemory);
    return sink;
}

static OutputFile* keepIf(bool opened, OutputFile* sink) {
    if (opened) return sink;
    delete sink;
    return nullptr;
}

bool OutputFile::openNew(LogBase& log) {
    int code;
    return FileSys::OpenForReadWrite3(m_handle, m_path, code, &log);
}

bool OutputFile::createFileUtf8_CAREFUL(const char* path, LogBase& log) {
    CritSecExitor lock(this);
    m_path.setFromUtf8(path);
    closeHandle(&log);
    if (isReplaced(path) &&
        !(StandIn::mayReplace(m_path, StandIn::kNewFile, &log) && FileSys::deleteFileUtf8(path, &log)))
        return false;
    m_bytesWritten = 0;
    if (!openNew(log)) return false;
    m_handle.truncate(0, nullptr);  // what stayed
    return true;
}

bool OutputFile::takeFile(const XString& path, ZelvaneHandle& h) {
    CritSecExitor lock(this);
    m_handle.takeHandle(h);
    m_bytesWritten = 0;
    return m_path.copyFromX(path);
}

OutputFile* OutputFile::createFileUtf8(const char* path, LogBase& log) {
    OutputFile* sink = newSink(path, "OutputFile: out of memory for new object. (1)", log);
    return sink ? keepIf(sink->createFileUtf8_CAREFUL(path, log), sink) : nullptr;
}

OutputFile* OutputFile::openForWriteUtf8(const char* path, int& openError, LogBase& log, bool* refused) {
    if (isReplaced(path)) FileSys::deleteFileUtf8(path, &log);
    OutputFile* sink = newSink(path, "OutputFile: out of memory for new object. (1)", log);
    return sink ? keepIf(FileSys::OpenForWrite3(sink->m_handle, sink->m_path, openError, &log, refused), sink)
                : nullptr;
}

OutputFile* OutputFile::openForAppendUtf8(const char* path, LogBase& log) {
    int code;
    OutputFile* sink = newSink(path, "OutputFile: out of memory for new object. (2)", log);
    return sink ? keepIf(FileSys::OpenForAppend3(sink->m_handle, sink->m_path, code, &log), sink) : nullptr;
}

OutputFile* OutputFile::openExistingUtf8(const char* path, LogBase& log) {
    OutputFile* sink = newSink(path, "OutputFile: out of memory for new object. (3)", log);
    return sink ? keepIf(sink->openNew(log) && sink->m_handle.setFilePointerToEnd(&log), sink) : nullptr;
}

// ---- Writing ----

bool OutputFile::_writeBytes(const char* data, unsigned int n, _zvIoParams&, LogBase& log) {
    if (!data || n == 0) return true;
    CritSecExitor lock(this);
    if (!m_handle.writeFile64(data, n, nullptr, &log)) return false;
    m_bytesWritten += n;
    return true;
}

unsigned int OutputFile::_copyFromFile(ZelvaneHandle& file, unsigned int n) {
    CritSecExitor lock(this);
    const unsigned int copied = m_handle.copyWithinSystem(file, n);
    m_bytesWritten += copied;
    return copied;
}

// What is buffered is written before a file is positioned or cut, and may find the disk full.
bool OutputFile::noteFailure(bool ok) {
    m_failed |= !ok;
    return ok;
}

bool OutputFile::seekToEnd(LogBase& log) { return noteFailure(m_handle.setFilePointerToEnd(&log)); }
bool OutputFile::fseekAbsolute64(long long pos, LogBase& log) {
    return noteFailure(m_handle.setFilePointerAbsolute(pos, &log));
}
long long OutputFile::ftell64() { return m_handle.ftell64(nullptr); }

bool OutputFile::resetOutput(LogBase& log) {
    CritSecExitor lock(this);
    return m_bytesWritten == 0 || createFileUtf8_CAREFUL(StringBuffer(m_path.getUtf8()).getString(), log);
}

bool OutputFile::truncate(long long len, LogBase& log) {
    CritSecExitor lock(this);
    return noteFailure(m_handle.truncate(len, &log));
}

bool OutputFile::closeHandle(LogBase* log) {
    CritSecExitor lock(this);
    if (m_handle.closeHandle()) return true;
    m_failed = true;
    if (log) SystemFiles::logFailure("Failed to write the last bytes of the file.", "localFilePath", m_path, *log);
    return false;
}

bool OutputFile::isHandleOpen() {
    CritSecExitor lock(this);
    return m_handle.isHandleOpen();
}

long long OutputFile::fileSizeViaHandle64(LogBase* log) {
    CritSecExitor lock(this);
    return m_handle.fileSize64(log);
}

// ---- Times ----

bool OutputFile::setTime(const ZelvaneFileTime& t, const char* whichCall, LogBase* log) {
    CritSecExitor lock(this);
    const bool open = m_handle.isHandleOpen();
    if (!open && !m_path.isEmpty()) return FileSys::setFileTimeGmt(m_path, t, log);
    if (!log) return false;
    StringBuffer message(open ? "Cannot set file time because file is open. "
                              : "Cannot set file time because output file path is empty. ");
    message.append(whichCall);
    log->LogError(message.getString());
    if (open) log->LogDataX("localFilePath", m_path);
    return false;
}

bool OutputFile::setFileTimeUtc(const ZelvaneFileTime& t, LogBase* log) {
    CritSecExitor lock(this);
    return kIsWindows && m_handle.isHandleOpen() ? m_handle.setFileTime(t, t, t, log) : setTime(t, "(1)", log);
}

bool OutputFile::setFileTimeUtc_3(const ZelvaneFileTime& create, const ZelvaneFileTime& access,
                                  const ZelvaneFileTime& modify, LogBase* log) {
    CritSecExitor lock(this);
    if (kIsWindows && m_handle.isHandleOpen()) return m_handle.setFileTime(create, access, modify, log);
    return setTime(modify, "(2)", log);
}
