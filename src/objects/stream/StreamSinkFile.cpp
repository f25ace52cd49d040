#include "objects/stream/StreamSinkFile.h"

#include <memory>
#include <new>

#include "core/base/CritSecExitor.h"
#include "core/files/FileSys.h"
#include "core/files/ZelvaneHandle.h"
#include "core/log/LogNull.h"
#include "core/streams/_zvFileDataSource.h"
#include "core/streams/OutputFile.h"

StreamSinkFile::~StreamSinkFile() {
    LogNull log;
    close(log);
}

bool StreamSinkFile::open(const XString& path, bool append, LogBase& log) {
    CritSecExitor lock(&m_lock);
    if (m_file) return true;
    std::unique_ptr<OutputFile> output(new (std::nothrow) OutputFile);  // before an old file is emptied
    ZelvaneHandle file;
    int code = 0;
    if (!output ||
        !(append ? FileSys::OpenForAppend3(file, path, code, &log) : FileSys::OpenForWrite3(file, path, code, &log)))
        return false;
    output->takeFile(path, file);
    m_file = output.release();
    return true;
}

bool StreamSinkFile::isOpen() const {
    CritSecExitor lock(&m_lock);
    return m_file != nullptr;
}

bool StreamSinkFile::write(const void* data, unsigned int n, _zvIoParams& params, LogBase& log) {
    CritSecExitor lock(&m_lock);
    return m_file && m_file->writeBytes(static_cast<const char*>(data), n, params, log);
}

unsigned int StreamSinkFile::copyFrom(_zvFileDataSource& file, unsigned int max) {
    CritSecExitor lock(&m_lock);
    return m_file ? file._copyFile(*m_file, max) : 0;
}

bool StreamSinkFile::flush(LogBase& log) {
    CritSecExitor lock(&m_lock);
    return m_file && m_file->flush(log);
}

bool StreamSinkFile::close(LogBase& log) {
    CritSecExitor lock(&m_lock);
    const bool ok = !m_file || m_file->closeHandle(&log);
    delete m_file;
    m_file = nullptr;
    return ok;
}
