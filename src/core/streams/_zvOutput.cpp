#include "core/streams/_zvOutput.h"

#include <algorithm>
#include <cstring>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "core/platform/Psdk.h"
#include "core/progress/PerformanceMon.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/Adler32.h"
#include "core/streams/DataTransform.h"
#include "core/strings/StringBuffer.h"

_zvOutput::~_zvOutput() { delete m_encoder; }

bool _zvOutput::_writeBytes(const char*, unsigned int, _zvIoParams&, LogBase&) { return true; }
bool _zvOutput::seekToEnd(LogBase&) { return true; }
bool _zvOutput::fseekAbsolute64(long long, LogBase&) { return true; }
bool _zvOutput::resetOutput(LogBase&) { return true; }
unsigned int _zvOutput::_copyFromFile(ZelvaneHandle&, unsigned int) { return 0; }
unsigned char* _zvOutput::_roomInPlace(unsigned int, unsigned int, unsigned int&, LogBase&) { return nullptr; }

void _zvOutput::setEncoder(DataTransform* encoder) {
    if (encoder == m_encoder) return;
    delete m_encoder;
    m_encoder = encoder;
}

// The step that all bytes take once they are encoded.
bool _zvOutput::writeDirect(const char* data, unsigned int n, bool quiet, _zvIoParams& params, LogBase& log) {
    rtPerfMonUpdate(n, params.m_progressMonitor, log);
    if (m_computeAdler) m_adler32 = Adler32::update_adler32(m_adler32, reinterpret_cast<const unsigned char*>(data), n);
    if (!_writeBytes(data, n, params, log)) {
        if (!quiet) log.LogError("Failed to write bytes.");
        m_failed = true;
        return false;
    }
    return countWritten(n, params, log);
}

// Also asks whether to go on.
bool _zvOutput::countWritten(unsigned int n, _zvIoParams& params, LogBase& log) {
    ProgressMonitor* monitor = params.m_progressMonitor;
    m_byteCount += n;
    bool isToStop;
    if (!monitor)
        isToStop = log.takeAbortRequest();
    else
        isToStop = m_consumeProgress ? monitor->consumeProgress(n, log) : monitor->abortCheck(log);
    if (!isToStop) return true;
    m_failed = true;
    return failWith(log, "Output aborted by application callback.");
}

unsigned int _zvOutput::copyFromFile(ZelvaneHandle& file, unsigned int n) {
    return m_encoder || m_computeAdler ? 0 : _copyFromFile(file, n);
}

bool _zvOutput::countCopied(unsigned int n, _zvIoParams& params, LogBase& log) {
    rtPerfMonUpdate(n, params.m_progressMonitor, log);
    return countWritten(n, params, log);
}

bool _zvOutput::writeEncodedBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) {
    return !data || n == 0 || writeDirect(data, n, true, params, log);
}

bool _zvOutput::writeBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) {
    if (!data || n == 0) return true;
    if (!m_encoder) return writeDirect(data, n, false, params, log);

    // Encoded in a copy: the caller's bytes stay as they are.
    constexpr unsigned int kPiece = 2048;
    char piece[kPiece];
    while (n > 0) {
        unsigned int size = std::min(n, kPiece);
        memcpy(piece, data, size);
        if (!m_encoder->_transformEncode(reinterpret_cast<unsigned char*>(piece), size, log))
            return failWith(log, "transform/encode failed.");
        if (!writeEncodedBytes(piece, size, params, log)) return failWith(log, "Failed to write encoded bytes.");
        if (params.m_progressMonitor && params.m_progressMonitor->get_Aborted(log))
            return failWith(log, "Output aborted by application callback.");
        data += size;
        n -= size;
    }
    return true;
}

bool _zvOutput::writeUBytes(const unsigned char* data, unsigned int n, _zvIoParams& params, LogBase& log) {
    return writeBytes(reinterpret_cast<const char*>(data), n, params, log);
}
bool _zvOutput::writeStringN(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) {
    return writeBytes(data, n, params, log);
}
bool _zvOutput::writeString(const char* text, _zvIoParams& params, LogBase& log) {
    return !text || writeBytes(text, static_cast<unsigned int>(strlen(text)), params, log);
}
bool _zvOutput::writeSb(const StringBuffer& sb, _zvIoParams& params, LogBase& log) {
    return writeBytes(sb.getString(), sb.getSize(), params, log);
}
bool _zvOutput::writeDb(const DataBuffer& db, _zvIoParams& params, LogBase& log) {
    return writeUBytes(db.getData2(), db.getSize(), params, log);
}

bool _zvOutput::putChar(int c, _zvIoParams& params, LogBase& log) {
    char byte = static_cast<char>(c);
    if (m_computeAdler)
        m_adler32 = Adler32::update_adler32(m_adler32, reinterpret_cast<const unsigned char*>(&byte), 1);
    rtPerfMonUpdate(1, params.m_progressMonitor, log);
    if (!_writeBytes(&byte, 1, params, log)) {
        m_failed = true;
        return false;
    }
    ++m_byteCount;
    return true;
}

bool _zvOutput::writeInteger(unsigned long long value, unsigned int n, _zvIoParams& params, LogBase& log) {
    unsigned char bytes[8];
    for (unsigned int i = 0; i < n; ++i) bytes[i] = static_cast<unsigned char>(value >> (8 * i));
    if (m_encoder) m_encoder->_transformEncode(bytes, n, log);
    rtPerfMonUpdate(n, params.m_progressMonitor, log);
    if (m_computeAdler) m_adler32 = Adler32::update_adler32(m_adler32, bytes, n);
    if (!_writeBytes(reinterpret_cast<const char*>(bytes), n, params, log)) {
        m_failed = true;
        return false;
    }
    m_byteCount += n;
    return true;
}
bool _zvOutput::writeLittleEndianUInt16(unsigned short value, _zvIoParams& params, LogBase& log) {
    return writeInteger(value, 2, params, log);
}
bool _zvOutput::writeLittleEndianUInt32(unsigned int value, _zvIoParams& params, LogBase& log) {
    return writeInteger(value, 4, params, log);
}
bool _zvOutput::writeLittleEndianInt64(long long value, _zvIoParams& params, LogBase& log) {
    return writeInteger(static_cast<unsigned long long>(value), 8, params, log);
}

bool _zvOutput::writeBytesPM(const char* data, unsigned int n, ProgressMonitor* monitor, LogBase& log) {
    _zvIoParams params(monitor);
    return writeBytes(data, n, params, log);
}
bool _zvOutput::writeUBytesPM(const unsigned char* data, unsigned int n, ProgressMonitor* monitor, LogBase& log) {
    _zvIoParams params(monitor);
    return writeUBytes(data, n, params, log);
}
bool _zvOutput::writeStringPM(const char* text, ProgressMonitor* monitor, LogBase& log) {
    _zvIoParams params(monitor);
    return writeString(text, params, log);
}
bool _zvOutput::writeStringNPM(const char* data, unsigned int n, ProgressMonitor* monitor, LogBase& log) {
    _zvIoParams params(monitor);
    return writeBytes(data, n, params, log);
}
bool _zvOutput::writeSbPM(const StringBuffer& sb, ProgressMonitor* monitor, LogBase& log) {
    _zvIoParams params(monitor);
    return writeSb(sb, params, log);
}
bool _zvOutput::writeDbPM(const DataBuffer& db, ProgressMonitor* monitor, LogBase& log) {
    _zvIoParams params(monitor);
    return writeDb(db, params, log);
}
bool _zvOutput::writeLittleEndianUInt16PM(unsigned short value, ProgressMonitor* monitor, LogBase& log) {
    _zvIoParams params(monitor);
    return writeLittleEndianUInt16(value, params, log);
}
bool _zvOutput::writeLittleEndianUInt32PM(unsigned int value, ProgressMonitor* monitor, LogBase& log) {
    _zvIoParams params(monitor);
    return writeLittleEndianUInt32(value, params, log);
}
bool _zvOutput::writeLittleEndianInt64PM(long long value, ProgressMonitor* monitor, LogBase& log) {
    _zvIoParams params(monitor);
    return writeLittleEndianInt64(value, params, log);
}

void _zvOutput::rtPerfMonBegin(ProgressMonitor* monitor, LogBase& log) {
    m_rateStartTick = Psdk::getTickCount();
    if (m_performanceMon && monitor) m_performanceMon->beginPerformanceChunk(log);
    if (m_byteCountTarget) *m_byteCountTarget = 0;
    if (m_bytesPerSecTarget) *m_bytesPerSecTarget = 0;
    if (m_percentDoneTarget) *m_percentDoneTarget = 0;
}

void _zvOutput::rtPerfMonUpdate(unsigned int n, ProgressMonitor* monitor, LogBase& log) {
    if (m_byteCountTarget) *m_byteCountTarget += n;
    if (m_performanceMon && monitor) m_performanceMon->updatePerformance32(n, monitor, log);
    if (!m_byteCountTarget || !m_bytesPerSecTarget) return;
    const unsigned int elapsedMs = Psdk::getTickCount() - m_rateStartTick;
    if (elapsedMs == 0) return;

    uint64_t count = *m_byteCountTarget;
    double rate = static_cast<double>(count) / elapsedMs * 1000.0;
    *m_bytesPerSecTarget = rate < 4294967295.0 ? static_cast<unsigned int>(rate) : 0xFFFFFFFFu;

    if (!m_percentDoneTarget) return;
    if (m_expectedTotal <= 0) {
        *m_percentDoneTarget = 0;
        return;
    }
    auto total = static_cast<uint64_t>(m_expectedTotal);
    while (total > 1000000) {
        total /= 10;
        count /= 10;
    }
    *m_percentDoneTarget = static_cast<unsigned int>(count * 100 / total);
}

void _zvOutput::rtPerfMonEnd(ProgressMonitor* monitor, LogBase& log) {
    if (m_performanceMon && monitor) m_performanceMon->endPerformanceChunk(monitor, log);
}
