#include "objects/stream/StreamSourceFile.h"

#include <algorithm>

#include "core/base/CritSecExitor.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "core/streams/_zvIoParams.h"
#include "objects/stream/StreamSinkFile.h"

// Answers the size of the part; 0 when the file ends before it.
long long StreamSourceFile::seekToPart(int part, int partSize, LogBase& log) {
    const long long size = std::max(m_file.getFileSize64(&log), 0LL);
    m_isSizeKnown = size > 0;
    if (!m_isSizeKnown) return readUpToPart(part, partSize, log);
    if (partSize <= 0) return size;
    const long long offset = static_cast<long long>(part) * partSize;
    if (offset >= size) return 0;
    if (offset > 0 && !m_file.fseekAbsolute64(offset, log)) {
        log.LogError("Failed to skip forward to source file part.");
        return 0;
    }
    return std::min<long long>(size - offset, partSize);
}

// For a file that says it is empty, as pipes and those of /proc do. Answers the most that the part can have.
long long StreamSourceFile::readUpToPart(int part, int partSize, LogBase& log) {
    constexpr long long kPiece = 65536;
    _zvIoParams params;
    for (long long toSkip = static_cast<long long>(part) * partSize;; toSkip -= m_ahead.getSize()) {
        bool eof = false;
        m_ahead.clear();
        const auto wanted = static_cast<unsigned int>(std::clamp(toSkip, 1LL, kPiece));
        if (!m_file._readSourceDb(m_ahead, eof, params, wanted, 0, log)) return -1;
        if (eof) return 0;
        if (toSkip == 0) return partSize > 0 ? partSize : INT64_MAX;
    }
}

bool StreamSourceFile::open(const XString& path, int part, int partSize, LogBase& log) {
    CritSecExitor lock(&m_lock);
    if (m_isOpen) return true;
    if (!m_file.openDataSourceFile(path, log)) return false;
    m_ahead.clear();
    const long long size = seekToPart(part, partSize, log);
    m_isOpen = size >= 0;
    m_remaining = std::max(size, 0LL);
    if (m_remaining == 0) m_file.closeFileDataSource();
    return m_isOpen;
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
    return m_isSizeKnown || m_remaining == 0 ? m_remaining : -1;
}

bool StreamSourceFile::read(unsigned int max, DataBuffer& out, _zvIoParams& params, LogBase& log) {
    CritSecExitor lock(&m_lock);
    if (m_remaining == 0) return true;
    if (!m_ahead.empty()) {
        if (!out.append(m_ahead)) return false;
        max -= m_ahead.getSize();
        countRead(m_ahead.getSize());
        m_ahead.clear();
        if (max == 0 || m_remaining == 0) return true;
    }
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
    if (m_remaining == 0 || !m_isSizeKnown) return 0;
    const unsigned int copied = sink.copyFrom(m_file, static_cast<unsigned int>(std::min<long long>(max, m_remaining)));
    countRead(copied);
    return copied;
}

void StreamSourceFile::countRead(unsigned int n) {
    m_remaining -= n;
    if (m_remaining == 0) m_file.closeFileDataSource();
}
