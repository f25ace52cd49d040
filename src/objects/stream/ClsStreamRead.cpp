// Taking bytes from the source, and what applications and engines read from the stream.
#include <algorithm>

#include "core/codings/_clsEncode.h"
#include "core/platform/Psdk.h"
#include "core/progress/ProgressMonitor.h"
#include "core/text/WholeCharacters.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"
#include "objects/stream/StreamCall.h"

unsigned int ClsStream::chunkSize() const {
    constexpr unsigned int kDefault = 65536;
    const unsigned int size = m_chunkSize;
    return size ? size : kDefault;
}

// AbortCurrent is set in the object's log; the monitor knows the wishes of event handlers and cancelled tasks.
bool ClsStream::isAborted(_zvIoParams& params, LogBase& log) {
    if (&log != &m_log && m_log.takeAbortRequest()) log.m_abortCurrent = true;
    return params.m_progressMonitor ? params.m_progressMonitor->abortCheck(log) : log.takeAbortRequest();
}

// An endpoint may still be on its way when streams are connected on one thread and used on another; and a pump that
// starts meanwhile decides anew where the application's bytes go.
void ClsStream::awaitEndpoint(bool (ClsStream::*isThere)() const, unsigned int waitMs, _zvIoParams& params,
                              LogBase& log) {
    constexpr int kStepMs = 2;
    const bool wasRunning = m_running;
    const unsigned int start = Psdk::getTickCount();
    while (!(this->*isThere)() && m_running == wasRunning) {
        if (Psdk::getTickCount() - start >= waitMs || isAborted(params, log)) return;
        Psdk::sleepMs(kStepMs);
    }
}

// ---- The source ----

// Each byte counts as received once, though a writer's bytes are already counted when they enter the queue.
void ClsStream::countRead(unsigned int n) {
    const uint64_t ahead = std::min<uint64_t>(n, m_countedAhead);
    m_countedAhead -= ahead;
    m_numReceived += n - ahead;
    if (!m_running) m_numSent += n;
}

bool ClsStream::openSourceFile(LogBase& log) {
    if (m_openSource.isOpen()) return true;
    XString path;
    get_SourceFile(path);
    return m_openSource.open(path, m_sourceFilePart, m_sourceFilePartSize, log);
}

bool ClsStream::readSourceFile(DataBuffer& out, _zvIoParams& params, LogBase& log) {
    if (isAborted(params, log)) {
        m_readFailReason = kAborted;
        return false;
    }
    const unsigned int before = out.getSize();
    if (!openSourceFile(log) || !m_openSource.read(chunkSize(), out, params, log)) {
        m_readFailReason = kFailed;
        return false;
    }
    m_sourceEnded = m_openSource.getRemaining() == 0;
    if (out.getSize() == before) m_readFailReason = kEnded;
    return true;
}

bool ClsStream::readSourceIo(_zvStreamIo& io, unsigned int waitMs, DataBuffer& out, _zvIoParams& params, LogBase& log) {
    const bool ok = io.sio_receiveBytes(out, chunkSize(), std::max(waitMs, 1u), params, log);
    const bool aborted = !ok && params.iop_wasAborted(log);
    m_sourceEnded = !aborted && io.sio_atEof();
    if (m_sourceEnded && log.m_verboseLogging) log.LogInfo("Reached end-of-stream.");
    if (ok) return true;
    m_readFailReason = m_sourceEnded ? kEnded : reasonOf(params.iop_timedOut(), aborted);
    if (log.m_verboseLogging) log.LogDataLong("readFailReason", m_readFailReason);
    return m_sourceEnded;
}

// Waits in steps, between which a request to stop is heard. A pump that comes meanwhile takes over.
bool ClsStream::readQueue(_zvStreamBuf& queue, unsigned int maxBytes, unsigned int waitMs, DataBuffer& out, bool& ended,
                          _zvIoParams& params, LogBase& log) {
    constexpr unsigned int kStepMs = 100;
    const unsigned int before = out.getSize();
    const unsigned int start = Psdk::getTickCount();
    bool ok = true, timedOut = false, aborted = false;
    for (unsigned int waited = 0; ok && !aborted;) {
        ok = queue.waitAndWithdraw(std::min(waitMs - waited, kStepMs), timedOut, maxBytes, out, log);
        if (out.getSize() > before) {
            ended = queue.getStreamHasEnded();
            return true;
        }
        waited = Psdk::getTickCount() - start;
        if (queue.getStreamHasEnded() || waited >= waitMs || (m_running && m_plainReads > 0)) break;
        aborted = isAborted(params, log);
    }
    if (queue.meetsBreak()) {
        log.LogError("The stream's writer failed before the end of the data.");
        m_readFailReason = kFailed;
        return false;
    }
    ended = queue.getStreamHasEnded();
    if (ended) {
        m_readFailReason = kEnded;
        return true;
    }
    if (ok && !aborted) return true;
    if (timedOut) params.iop_setTimedOut();
    m_readFailReason = reasonOf(timedOut, aborted);
    return false;
}

void ClsStream::awaitSource(unsigned int waitMs, _zvIoParams& params, LogBase& log) {
    constexpr unsigned int kLeastMs = 250;
    if (!m_sourceEnded) awaitEndpoint(&ClsStream::hasSource, std::max(waitMs, kLeastMs), params, log);
}

bool ClsStream::readSource(unsigned int waitMs, DataBuffer& out, bool& eof, _zvIoParams& params, LogBase& log) {
    eof = m_sourceEnded;
    if (eof) return true;
    m_readFailReason = kNoFailure;
    if (const unsigned int n = m_returned.getViewSize()) return m_returned.takeNBytes(n, out);
    const unsigned int before = out.getSize();
    bool ok = false;
    const IoInUse io(*this, m_sourceIo);
    if (m_hasSourceFile) {
        ok = readSourceFile(out, params, log);
    } else if (io) {
        ok = readSourceIo(*io, waitMs, out, params, log);
    } else if (LockedStreamBuf queue{m_source}) {
        bool ended = false;
        ok = readQueue(*queue, chunkSize(), waitMs, out, ended, params, log);
        if (ended) m_sourceEnded = true;
    } else {
        log.LogError("No stream source.");
        m_readFailReason = kInternal;
    }
    countRead(out.getSize() - before);
    eof = m_sourceEnded;
    return ok;
}

bool ClsStream::cls_readBytes(DataBuffer& out, bool useTimeout, unsigned int timeoutMs, bool& eof, _zvIoParams& params,
                              LogBase& log) {
    const unsigned int waitMs = useTimeout ? timeoutMs : m_readTimeoutMs.load();
    if (meetsObstacle(log)) return false;
    if (isAborted(params, log)) {
        m_readFailReason = kAborted;
        return false;
    }
    awaitSource(waitMs, params, log);
    return readSource(waitMs, out, eof, params, log);
}

void ClsStream::closeSourceIfFile() { m_openSource.close(); }

void ClsStream::abandonSource(LogBase& log) {
    m_sourceEnded = !m_hasSourceFile;
    if (LockedStreamBuf queue(m_source); queue) queue->refuseMore(log);
}

// ---- What the application reads: the source, or what a pump wrote ----

bool ClsStream::readPumped(unsigned int maxBytes, unsigned int waitMs, DataBuffer& out, bool& eof, _zvIoParams& params,
                           LogBase& log) {
    m_readFailReason = kNoFailure;
    LockedStreamBuf queue(m_sink.ensureStreamBuf(log));
    if (!queue) {
        log.LogError("No stream sink..");
        m_readFailReason = kInternal;
        return false;
    }
    const bool ok = readQueue(*queue, maxBytes, waitMs, out, eof, params, log);
    if (eof) m_sinkClosed = true;
    return ok;
}

bool ClsStream::beginPlainRead() {
    CritSecExitor lock(this);
    if (m_running) return false;
    ++m_plainReads;
    return true;
}

// False when a pump has the stream, also one that came while this waited for data.
bool ClsStream::readPlainly(unsigned int waitMs, DataBuffer& out, bool& eof, _zvIoParams& params, LogBase& log,
                            bool& ok) {
    if (!beginPlainRead()) return false;
    const unsigned int before = out.getSize();
    ok = readSource(waitMs, out, eof, params, log);
    const bool gotSome = out.getSize() > before;
    if (gotSome) m_plainReader = thisThread();
    --m_plainReads;
    return gotSome || !m_running;
}

bool ClsStream::receive(unsigned int maxBytes, unsigned int waitMs, DataBuffer& out, bool& eof, _zvIoParams& params,
                        LogBase& log) {
    if (!m_running && !hasPumped()) {
        awaitSource(waitMs, params, log);
        bool ok = false;
        if (readPlainly(waitMs, out, eof, params, log, ok)) return ok;
    }
    return readPumped(maxBytes, waitMs, out, eof, params, log);
}

bool ClsStream::rumReceiveBytes(DataBuffer& out, unsigned int maxBytes, unsigned int waitMs, bool& eof,
                                _zvIoParams& params, LogBase& log) {
    const unsigned int before = out.getSize();
    if (!receive(maxBytes, waitMs, out, eof, params, log)) return false;
    // Who waits for a certain number of bytes or for a line mustn't do so for ever.
    if (out.getSize() == before && !eof) params.iop_setTimedOut();
    return true;
}

bool ClsStream::rumIsConnected(LogBase&) {
    const IoInUse io(*this, m_sourceIo);
    return m_hasSourceFile || !io || io->sio_isConnected();
}

// ---- Whole chunks ----

bool ClsStream::takeLeftover(DataBuffer& out) {
    const unsigned int n = m_leftover.getViewSize();
    return n > 0 && m_leftover.takeNBytes(n, out);
}

// Always false. Other reasons are logged where they are met.
bool ClsStream::failRead(LogBase& log) const {
    const int reason = m_readFailReason;
    if (reason == kTimedOut) log.LogError("Timed out while waiting for data.");
    if (reason == kAborted) log.LogError("Aborted by application.");
    if (reason == kEnded) log.LogError("The end of the stream has been reached.");
    return false;
}

// All that a pump has left behind comes at once.
bool ClsStream::readChunk(DataBuffer& out, Call& call) {
    constexpr unsigned int kNoLimit = 0;
    const unsigned int most = m_sinkClosed ? kNoLimit : chunkSize();
    bool eof = false;
    return takeLeftover(out) || receive(most, m_readTimeoutMs, out, eof, call.params, call.log) || failRead(call.log);
}

bool ClsStream::decode(const DataBuffer& bytes, XString& out, LogBase& log) const {
    return dbToXStringLossy_cp(m_codePage, bytes, out, log);
}

// A character that the end of a chunk cuts in two is left for the next read.
bool ClsStream::readText(XString& out, Call& call) {
    if (!knowsCharset(call.log)) return false;
    constexpr unsigned int kLongestCharacter = 4;
    DataBuffer bytes;
    while (true) {
        const unsigned int before = bytes.getSize();
        const bool ok = readChunk(bytes, call);
        unsigned int whole = bytes.getSize();
        if (!get_EndOfStream()) whole = wholeCharacters(bytes.getData2(), whole, m_codePage);
        const bool isMoreToCome = ok && bytes.getSize() > before;
        if (whole == 0 && isMoreToCome && bytes.getSize() < kLongestCharacter) continue;
        if (whole == 0 && bytes.getSize() >= kLongestCharacter) whole = bytes.getSize();

        const unsigned int rest = bytes.getSize() - whole;
        if (rest > 0 && !m_leftover.append(bytes.getDataAt2(whole), rest)) return false;
        bytes.shorten(rest);
        return decode(bytes, out, call.log) && ok;
    }
}

bool ClsStream::ReadBytes(DataBuffer& out, ProgressEvent* progress) {
    Call call(*this, m_readLog, "ReadBytes", progress);
    out.clear();
    return call.end(readChunk(out, call));
}

bool ClsStream::ReadBd(ClsBinData& out, ProgressEvent* progress) {
    Call call(*this, m_readLog, "ReadBd", progress);
    return call.end(readChunk(out.m_data, call));
}

bool ClsStream::ReadString(XString& out, ProgressEvent* progress) {
    Call call(*this, m_readLog, "ReadString", progress);
    out.clear();
    return call.end(readText(out, call));
}

bool ClsStream::ReadSb(ClsStringBuilder& out, ProgressEvent* progress) {
    Call call(*this, m_readLog, "ReadSb", progress);
    return call.end(readText(out.m_str, call));
}

bool ClsStream::ReadBytesENC(const XString& encoding, XString& out, ProgressEvent* progress) {
    Call call(*this, m_readLog, "ReadBytesENC", progress);
    out.clear();
    DataBuffer bytes;
    return call.end(readChunk(bytes, call) && _clsEncode(encoding).encodeBinary(bytes, out, false, call.log));
}

// ---- So many bytes, or up to a match ----

bool ClsStream::readN(unsigned int n, DataBuffer& out, Call& call) {
    if (rumReceiveN(*this, n, out, chunkSize(), m_readTimeoutMs, call.params, call.log)) return true;
    // While the stream goes on, a later call finds what has come so far.
    if (get_EndOfStream()) {
        if (m_readFailReason != kFailed) m_readFailReason = kEnded;
        return failRead(call.log);
    }
    if (call.params.iop_timedOut()) m_readFailReason = kTimedOut;
    m_leftover.append(out);
    out.clear();
    return failRead(call.log);
}

bool ClsStream::ReadNBytes(unsigned int n, DataBuffer& out, ProgressEvent* progress) {
    Call call(*this, m_readLog, "ReadNBytes", progress);
    out.clear();
    return call.end(readN(n, out, call));
}

bool ClsStream::ReadNBytesENC(unsigned int n, const XString& encoding, XString& out, ProgressEvent* progress) {
    Call call(*this, m_readLog, "ReadNBytesENC", progress);
    out.clear();
    DataBuffer bytes;
    return call.end(readN(n, bytes, call) && _clsEncode(encoding).encodeBinary(bytes, out, false, call.log));
}

bool ClsStream::readUntil(const DataBuffer& match, XString& out, Call& call) {
    constexpr unsigned int kNoLimit = 0;
    if (!knowsCharset(call.log)) return false;
    DataBuffer received;
    bool reachedEnd = false;
    const bool found =
        rumReceiveUntilMatchDb(*this, reinterpret_cast<const char*>(match.getData2()), match.getSize(), nullptr, 0,
                               received, chunkSize(), m_readTimeoutMs, kNoLimit, reachedEnd, call.params, call.log);
    if (!found && !reachedEnd) {
        if (call.params.iop_timedOut()) m_readFailReason = kTimedOut;
        return failRead(call.log);
    }
    if (!received.empty()) return decode(received, out, call.log);
    m_readFailReason = kEnded;
    return failRead(call.log);
}

bool ClsStream::ReadToCRLF(XString& out, ProgressEvent* progress) {
    Call call(*this, m_readLog, "ReadToCRLF", progress);
    out.clear();
    DataBuffer match;
    XString("\r\n").getConverted_cp(m_codePage, match);
    return call.end(readUntil(match, out, call));
}

bool ClsStream::ReadUntilMatch(const XString& match, XString& out, ProgressEvent* progress) {
    Call call(*this, m_readLog, "ReadUntilMatch", progress);
    out.clear();
    if (match.isEmpty()) {
        call.log.LogError("Match string is zero length.");
        return call.end(false);
    }
    DataBuffer bytes;
    match.getConverted_cp(m_codePage, bytes);
    if (bytes.empty()) {
        XString charset;
        get_StringCharset(charset);
        call.log.LogDataX("charset", charset);
        call.log.LogDataX("matchString", match);
        call.log.LogError("Match string is zero length after converting to charset.");
        return call.end(false);
    }
    return call.end(readUntil(bytes, out, call));
}

// ---- The stream as the source of an engine ----

bool ClsStream::fillLeftover(_zvIoParams& params, LogBase& log) {
    if (m_leftover.getViewSize() > 0) return true;
    DataBuffer received;
    bool eof = false;
    if (!rumReceiveBytes(received, chunkSize(), toWaitMs(m_readTimeoutMs), eof, params, log)) return false;
    return m_leftover.appendTaking(received);
}

// The end of the stream is no failure, but a source that stays silent is.
bool ClsStream::_readSource(char* buf, unsigned int max, unsigned int& got, bool& eof, _zvIoParams& params,
                            unsigned int, LogBase& log) {
    got = 0;
    const bool ok = buf && max > 0 && fillLeftover(params, log);
    if (ok) got = std::min(max, m_leftover.getViewSize());
    if (got > 0) m_leftover.takeNBytesP(got, buf);
    eof = get_EndOfStream();
    return got > 0 || (ok && eof);
}

bool ClsStream::_readSourceDb(DataBuffer& out, bool& eof, _zvIoParams& params, unsigned int maxBytes, unsigned int,
                              LogBase& log) {
    const bool ok = fillLeftover(params, log);
    const unsigned int n = std::min(maxBytes ? maxBytes : chunkSize(), m_leftover.getViewSize());
    const bool taken = ok && n > 0 && m_leftover.takeNBytes(n, out);
    eof = get_EndOfStream();
    return taken || (ok && n == 0 && eof);
}
