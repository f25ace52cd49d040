#include "net/connection/LoggedSocket2.h"

#include <algorithm>

#include "core/files/FileSys.h"
#include "core/log/LogContextExitor.h"
#include "core/streams/_zvFileDataSource.h"
#include "core/strings/chars/CStrings.h"
#include "net/options/_clsTls.h"

// ---- The session log ----

void LoggedSocket2::logSocketData(const void* data, unsigned int n) {
    if (!m_logToFile || n == 0) return;
    if (!m_logFile.isHandleOpen() || !m_logFilePath.equals(m_sessionLogPath.getUtf8())) {
        m_logFile.closeHandle();
        int error = 0;
        ZelvaneHandle* const opened = FileSys::openForAppend(m_sessionLogPath, error, nullptr);
        if (!opened) return;
        m_logFile.takeHandle(*opened);
        delete opened;
        m_logFilePath.setString(m_sessionLogPath.getUtf8());
    }
    m_logFile.writeFile64(data, n, nullptr, nullptr);
    m_logFile.flushHandle(nullptr);
}

void LoggedSocket2::writeDelimiter(Delimiter delimiter) {
    static constexpr const char* kLines[] = {"", "\r\n---- Sending ----\r\n", "\r\n---- Received ----\r\n",
                                             "\r\n---- Not Connected ----\r\n"};
    if (delimiter != m_lastDelim) logSocketData(kLines[delimiter], zvStrLen(kLines[delimiter]));
    m_lastDelim = delimiter;
}

void LoggedSocket2::logAsSent(const void* data, unsigned int n) {
    writeDelimiter(kSending);
    logSocketData(data, n);
}

// ---- The connection ----

void LoggedSocket2::discardSock2() {
    adoptSocket(nullptr);
    m_logFile.closeHandle();
}

bool LoggedSocket2::renewConnection() {
    adoptSocket(Socket2::createNewSocket2());
    return !isNullSocketPtr();
}

void LoggedSocket2::releaseUnlessTunnel() {
    if (!m_socket2 || !m_socket2->isSsh()) discardSock2();
}

bool LoggedSocket2::connectOnce(const StringBuffer& host, int port, bool useTls, _clsTls& options,
                                unsigned int idleTimeoutMs, SocketParams& params, LogBase& log) {
    releaseUnlessTunnel();
    if (!m_socket2 && !renewConnection()) return false;
    if (m_socket2->socket2Connect(host, port, useTls, options, idleTimeoutMs, params, log)) return true;
    releaseUnlessTunnel();
    return false;
}

bool LoggedSocket2::socket2Connect(const StringBuffer& host, int port, bool useTls, _clsTls& options,
                                   unsigned int idleTimeoutMs, SocketParams& params, LogBase& log) {
    const bool hadTunnel = m_socket2 && m_socket2->isSsh();
    if (connectOnce(host, port, useTls, options, idleTimeoutMs, params, log)) return true;
    if (!Socket2::shouldRetryWithTls12(options, params) || (hadTunnel && !m_socket2)) return false;
    const int protocol = options.m_sslProtocol;
    options.m_sslProtocol = _clsTls::kTls12Exactly;
    const bool ok = connectOnce(host, port, useTls, options, idleTimeoutMs, params, log);
    options.m_sslProtocol = protocol;
    return ok;
}

bool LoggedSocket2::sshTunnel(const StringBuffer& host, int port, _clsTcp& options, LogBase& log,
                              SocketParams& params) {
    return renewConnection() && m_socket2->sshTunnel(host, port, options, log, params);
}

void LoggedSocket2::takeSshTunnel(TunnelTransport* transport, int channelNum) {
    if (!transport) return;
    if (renewConnection()) {
        m_socket2->takeSshTunnel(transport, channelNum);
    } else {
        transport->decRefCount();
    }
}

bool LoggedSocket2::convertToTls(const StringBuffer& host, _clsTls& options, unsigned int idleTimeoutMs,
                                 SocketParams& params, LogBase& log) {
    return m_socket2 && m_socket2->convertToTls(host, options, idleTimeoutMs, params, log);
}

void LoggedSocket2::sockClose(Farewell farewell, unsigned int maxWaitMs, LogBase& log, ProgressMonitor* monitor) {
    constexpr unsigned int kPlainCloseMs = 5;
    if (!m_socket2) return;
    const bool isPlain = !m_socket2->isTls() && !m_socket2->isSsh();
    m_socket2->sockClose(farewell, isPlain ? kPlainCloseMs : maxWaitMs, log, monitor);
    releaseUnlessTunnel();
}

bool LoggedSocket2::isSock2Connected(bool checkChannel, LogBase& log) {
    return m_socket2 && m_socket2->isSock2Connected(checkChannel, log);
}

bool LoggedSocket2::isConnectedAndWriteable(SocketParams& params, LogBase& log) {
    return isSock2Connected(true, log) &&
           m_socket2->getUnderlyingZelvaneSocket2()->waitUntilReady(NetSystem::kWritable, 0, params, log);
}

// ---- Options ----

void LoggedSocket2::put_IdleTimeoutMs(unsigned int ms) {
    if (m_socket2) m_socket2->put_IdleTimeoutMs(ms);
}
void LoggedSocket2::setBulkSendBehavior(bool enable, bool slowStart) {
    if (m_socket2) m_socket2->setBulkSendBehavior(enable, slowStart);
}
void LoggedSocket2::setSoRcvBuf(unsigned int size, LogBase& log) {
    if (m_socket2) m_socket2->setSoRcvBuf(size, log);
}
void LoggedSocket2::setSoSndBuf(unsigned int size, LogBase& log) {
    if (m_socket2) m_socket2->setSoSndBuf(size, log);
}
void LoggedSocket2::SetTcpNoDelay(bool on, LogBase& log) {
    if (m_socket2) m_socket2->setTcpNoDelay(on, log);
}
void LoggedSocket2::put_EnablePerf(bool on) {
    if (m_socket2) m_socket2->put_EnablePerf(on);
}
void LoggedSocket2::put_BandwidthThrottleUp(int bytesPerSec) {
    if (m_socket2) m_socket2->setMaxSendBandwidth(bytesPerSec);
}
void LoggedSocket2::put_BandwidthThrottleDown(int bytesPerSec) {
    if (m_socket2) m_socket2->setMaxRecvBandwidth(bytesPerSec);
}
void LoggedSocket2::logSocketOptions(LogBase& log) {
    if (m_socket2) m_socket2->logSocketOptions(log);
}
void LoggedSocket2::beginPerformanceChunk(bool forReceive, LogBase& log) {
    if (m_socket2) m_socket2->beginPerformanceChunk(forReceive, log);
}
void LoggedSocket2::endPerformanceChunk(bool forReceive, ProgressMonitor* monitor, LogBase& log) {
    if (m_socket2) m_socket2->endPerformanceChunk(forReceive, monitor, log);
}

// ---- Sending ----

bool LoggedSocket2::_writeBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) {
    if (n == 0) return true;
    if (!m_socket2) return false;
    writeDelimiter(kSending);
    logSocketData(data, n);
    return m_socket2->_writeBytes(data, n, params, log);
}

bool LoggedSocket2::finishSend(bool ok, const void* data, unsigned int n, LogBase& log) {
    if (ok) {
        writeDelimiter(kSending);
        logSocketData(data, n);
    } else if (!isSock2Connected(true, log)) {
        writeDelimiter(kNotConnected);
        releaseUnlessTunnel();
    }
    return ok;
}

bool LoggedSocket2::s2_sendFewBytes(const void* data, unsigned int n, unsigned int timeoutMs, LogBase& log,
                                    SocketParams& params) {
    if (n == 0) return true;
    return m_socket2 && finishSend(m_socket2->s2_sendFewBytes(data, n, timeoutMs, log, params), data, n, log);
}

bool LoggedSocket2::sendBytes(const void* data, unsigned int n, unsigned int chunkSize, unsigned int timeoutMs,
                              const _clsTcp& options, LogBase& log, SocketParams& params) {
    if (n == 0) return true;
    put_BandwidthThrottleUp(options.m_bandwidthThrottleUp);
    return sendLogged(data, n, chunkSize, timeoutMs, log, params);
}

bool LoggedSocket2::sendLogged(const void* data, unsigned int n, unsigned int chunkSize, unsigned int timeoutMs,
                               LogBase& log, SocketParams& params) {
    return m_socket2 &&
           finishSend(m_socket2->s2_sendManyBytes(data, n, chunkSize, timeoutMs, log, params), data, n, log);
}

bool LoggedSocket2::sendString(const StringBuffer& text, unsigned int chunkSize, unsigned int timeoutMs,
                               const _clsTcp& options, LogBase& log, SocketParams& params) {
    return sendBytes(text.getString(), text.getSize(), chunkSize, timeoutMs, options, log, params);
}

bool LoggedSocket2::sendFile(const XString& path, int64_t offset, int64_t numBytes, unsigned int timeoutMs,
                             bool reportProgress, const _clsTcp& options, LogBase& log, SocketParams& params) {
    LogContextExitor context(log, "sendFile");
    log.LogDataX("filePath", path);
    if (!m_socket2) return failWith(log, "no socket connection.");
    put_BandwidthThrottleUp(options.m_bandwidthThrottleUp);
    _zvFileDataSource file;
    if (!file.openDataSourceFile(path, log) || (offset != 0 && !file.fseekAbsolute64(offset, log))) return false;
    file.m_consumeProgress = reportProgress;
    long long copied = 0;
    return numBytes != 0 ? file.copyNToOutput(*m_socket2, numBytes, params, timeoutMs, log)
                         : file.copyToOutput(*m_socket2, copied, params, timeoutMs, log);
}

// ---- Receiving ----

bool LoggedSocket2::rumReceiveBytes(DataBuffer& out, unsigned int maxBytes, unsigned int waitMs, bool& eof,
                                    _zvIoParams& params, LogBase& log) {
    eof = false;
    const unsigned int before = out.getSize();
    if (!m_socket2 || !m_socket2->rumReceiveBytes(out, maxBytes, waitMs, eof, params, log)) return false;
    writeDelimiter(kReceived);
    logSocketData(out.getDataAt2(before), out.getSize() - before);
    return true;
}

bool LoggedSocket2::beginReceive(SocketParams& params) {
    params.initFlags();
    if (m_socket2) writeDelimiter(kReceived);
    return !isNullSocketPtr();
}

bool LoggedSocket2::finishMatch(bool ok, const SocketParams& params) {
    if (params.m_connectionClosed) writeDelimiter(kNotConnected);
    return ok;
}

bool LoggedSocket2::receiveUntilMatchSb(const StringBuffer& match, StringBuffer& out, unsigned int timeoutMs,
                                        SocketParams& params, LogBase& log, unsigned int mostBytes) {
    out.weakClear();
    bool reachedEof = false;
    return match.getSize() > 0 && beginReceive(params) &&
           finishMatch(rumReceiveUntilMatchSb(*this, match, out, Socket2::kLineRead, timeoutMs, mostBytes, reachedEof,
                                              params, log),
                       params);
}

bool LoggedSocket2::readUntilMatch(const char* match, const char* altMatch, DataBuffer& out, unsigned int timeoutMs,
                                   SocketParams& params, LogBase& log, unsigned int mostBytes) {
    out.clear();
    bool reachedEof = false;
    return zvStrLen(match) > 0 && beginReceive(params) &&
           finishMatch(rumReceiveUntilMatchDb(*this, match, zvStrLen(match), altMatch, zvStrLen(altMatch), out,
                                              Socket2::kBlockRead, timeoutMs, mostBytes, reachedEof, params, log),
                       params);
}

// Appends at least one byte and at most `most`: what is buffered, else one read.
bool LoggedSocket2::receiveBlock(DataBuffer& out, unsigned int most, unsigned int timeoutMs, SocketParams& params,
                                 LogBase& log) {
    if (const unsigned int buffered = m_socket2->getRumAlreadyBufferedSize())
        return m_socket2->rumGetBuffer()->takeNBytes(std::min(buffered, most), out);

    const unsigned int before = out.getSize();
    if (!m_socket2->receiveSome(out, std::min(most, ZelvaneSocket::kBulkChunk), timeoutMs, params, log)) {
        params.logSocketResults("readNToOutput", log);
        if (params.m_fatalError) log.LogError("Received fatal socket error.  Closing the connection.");
        if (params.m_fatalError || params.m_connectionClosed) {
            writeDelimiter(kNotConnected);
            sockClose(Farewell::kNone, 0, log);
        }
        return false;
    }
    const unsigned int got = out.getSize() - before;
    logSocketData(out.getDataAt2(before), got);
    if (got <= most) return true;
    const bool kept = m_socket2->addRumBuffered(out.getDataAt2(before + most), got - most);
    out.shorten(got - most);
    return kept;
}

bool LoggedSocket2::readNToOutput(int64_t n, _zvOutput& sink, bool discard, bool closeEndsRead, unsigned int timeoutMs,
                                  SocketParams& params, LogBase& log) {
    params.initFlags();
    if (n <= 0) return true;
    if (!beginReceive(params)) return false;
    for (DataBuffer block; n > 0; n -= block.getSize()) {
        block.clear();
        if (!receiveBlock(block, static_cast<unsigned int>(std::min<int64_t>(n, UINT32_MAX)), timeoutMs, params, log))
            return closeEndsRead && params.m_connectionClosed && !params.m_fatalError;
        if (!discard && !sink.writeDb(block, params, log)) {
            return failWith(log, "Failed to send received bytes to the output.");
        }
    }
    return true;
}

bool LoggedSocket2::readNToDb(unsigned int n, DataBuffer& out, unsigned int timeoutMs, SocketParams& params,
                              LogBase& log) {
    params.initFlags();
    if (n > 0 && !beginReceive(params)) return false;
    for (const uint64_t end = uint64_t{out.getSize()} + n; out.getSize() < end;) {
        if (!receiveBlock(out, static_cast<unsigned int>(end - out.getSize()), timeoutMs, params, log)) return false;
    }
    return true;
}
