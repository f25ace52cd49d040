#include "objects/stream/StreamSourceFile.h"

#include <algorithm>

#include "core/base/CritSecExitor.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "objects/stream/StreamSinkFile.h"

// Answers the size of the part; 0 when the file ends before it.
long long StreamSourceFile::seekToPart(int part, int partSize, LogBase& log) {
    const long long size = std::max(m_file.getFileSize64(&log), 0LL);
    if (partSize <= 0) return size;
    const long long offset = static_cast<long long>(part) * partSize;
    if (offset >= size) return 0;
    if (offset > 0 && !m_file.fseekAbsolute64(offset, log)) {
        log.LogError("Failed to skip forward to source file part.");
        return 0;
    }
    return std::min<long long>(size - offset, partSize);
}

bool StreamSourceFile::open(const XString& path, int part, int partSize, LogBase& log) {
    CritSecExitor lock(&m_lock);
    if (m_isOpen) return true;
    if (!m_file.openDataSourceFile(path, log)) return false;
    m_isOpen = true;
    m_remaining = seekToPart(part, partSize, log);
    if (m_remaining == 0) m_file.closeFileDataSource();
    return true;
}

void StreamSourceFile::close() {
    CritSecExitor lock(&m_lock);
    m_file.closeFileDataSource();
    m_isOpen = false;
    m_remaining = 0;
}

bool StreamSourceFile::isOpen() const {
    CritSecExitor lock(&m_lock);
    return m_isOpen;
}

long long StreamSourceFile::getRemaining() const {
    CritSecExitor lock(&m_lock);
    return m_remaining;
}

bool StreamSourceFile::read(unsigned int max, DataBuffer& out, _zvIoParams& params, LogBase& log) {
    CritSecExitor lock(&m_lock);
    if (m_remaining == 0) return true;
    const auto n = static_cast<unsigned int>(std::min<long long>(max, m_remaining));
    auto* to = reinterpret_cast<char*>(out.getAppendPtr(n));
    unsigned int got = 0;
    bool eof = false;
    if (!to || !m_file._readSource(to, n, got, eof, params, 0, log)) return false;
    out.addToSize(got);
    if (eof) m_remaining = got;  // the file got shorter
    countRead(got);
    return true;
}

unsigned int StreamSourceFile::copyTo(StreamSinkFile& sink, unsigned int max) {
    CritSecExitor lock(&m_lock);
    if (m_remaining == 0) return 0;
    const unsigned int copied = sink.copyFrom(m_file, static_cast<unsigned int>(std::min<long long>(max, m_remaining)));
    countRead(copied);
    return copied;
}

void StreamSourceFile::countRead(unsigned int n) {
    m_remaining -= n;
    if (m_remaining == 0) m_file.closeFileDataSource();
}
