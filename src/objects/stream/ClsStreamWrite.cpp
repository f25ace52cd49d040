// Bringing bytes to the sink, and what applications write into the stream.
#include <algorithm>

#include "core/codings/_clsEncode.h"
#include "core/files/FileSys.h"
#include "core/text/CodePages.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"
#include "objects/stream/OutputStream.h"
#include "objects/stream/StreamCall.h"

// ---- The sink ----

void ClsStream::countWritten(unsigned int n) {
    m_numSent += n;
    if (!m_running) m_numReceived += n;
}

bool ClsStream::failWrite(int reason, const char* message, LogBase& log) {
    m_writeFailReason = reason;
    if (message) log.LogError(message);
    return false;
}

bool ClsStream::openSinkFile(LogBase& log) {
    if (m_openSink.isOpen()) return true;
    XString path, source;
    get_SinkFile(path);
    get_SourceFile(source);
    if (m_hasSourceFile && !m_sinkFileAppend && FileSys::isSameFile(source.getUtf8(), path.getUtf8()))
        return failWith(log, "The sink file is the source file.");
    return m_openSink.open(path, m_sinkFileAppend || m_continuesSink, log);
}

bool ClsStream::writeSinkIo(_zvStreamIo& io, const void* data, unsigned int n, _zvIoParams& params, LogBase& log) {
    const auto* from = static_cast<const unsigned char*>(data);
    while (n > 0) {
        const unsigned int piece = std::min(n, chunkSize());
        if (!io.sio_writeBytes(from, piece, m_writeTimeoutMs, params, log)) return false;
        countWritten(piece);
        from += piece;
        n -= piece;
    }
    return true;
}

bool ClsStream::failDeposit(const _zvStreamBuf& queue, LogBase& log) {
    if (!queue.refusesMore()) return failWrite(kInternal, nullptr, log);
    return failWrite(kFailed, "The stream's reader failed before the end of the data.", log);
}

void ClsStream::awaitSink(_zvIoParams& params, LogBase& log) {
    constexpr unsigned int kMostMs = 5000;
    if (!m_sinkClosed) awaitEndpoint(&ClsStream::hasSink, kMostMs, params, log);
}

bool ClsStream::writeSink(const void* data, unsigned int n, DataBuffer* toTake, _zvIoParams& params, LogBase& log) {
    m_writeFailReason = kNoFailure;
    if (m_sinkClosed) return failWrite(kEnded, "Stream already closed.", log);
    const IoInUse io(*this, m_sinkIo);
    if (!m_hasSinkFile && !io) {
        LockedStreamBuf queue(m_sink);
        if (!queue) return failWrite(kFailed, "No stream sink.", log);
        const bool ok =
            toTake ? queue->depositDb(*toTake, true, params, log) : queue->depositData(data, n, params, log);
        if (!ok) return failDeposit(*queue, log);
        countWritten(n);
        return true;
    }
    if (m_hasSinkFile ? openSinkFile(log) && m_openSink.write(data, n, params, log)
                      : writeSinkIo(*io, data, n, params, log)) {
        if (m_hasSinkFile) countWritten(n);
        return true;
    }
    const bool wasAborted = params.iop_wasAborted(log);
    return failWrite(reasonOf(params.iop_timedOut(), wasAborted), nullptr, log);
}

bool ClsStream::cls_writeBytes(const void* data, unsigned int n, _zvIoParams& params, LogBase& log) {
    awaitSink(params, log);
    return writeSink(data, n, nullptr, params, log);
}

bool ClsStream::cls_closeSink(LogBase& log) {
    CritSecExitor lock(this);
    m_sinkClosed = true;
    LockedStreamBuf queue(m_sink);
    if (queue) queue->setEndOfStream(log);
    if (m_sinkIo) {
        m_sinkIo->sio_close(log);
        m_sinkIo->decRefCount();
        m_sinkIo = nullptr;
    }
    return m_openSink.close(log);
}

// ---- What the application writes: to the sink, or to the pump ----

bool ClsStream::appWriteBytes(const void* data, unsigned int n, _zvIoParams& params, LogBase& log) {
    if (!m_running && !m_outputDriven) awaitSink(params, log);
    if (writesPlainly(n)) return writeSink(data, n, nullptr, params, log);

    m_writeFailReason = kNoFailure;
    if (m_isWriteClosed) return failWrite(kEnded, "Stream has already ended.", log);
    if (m_hasSourceFile || IoInUse(*this, m_sourceIo)) return failWrite(kFailed, "The stream has another source.", log);
    LockedStreamBuf queue(m_source.ensureStreamBuf(log));
    if (!queue) return failWrite(kInternal, "Fatal internal error.", log);
    if (queue->isComplete()) return failWrite(kEnded, "Stream has already ended.", log);
    m_countedAhead += n;
    m_numReceived += n;
    return queue->depositData(data, n, params, log) || failDeposit(*queue, log);
}

bool ClsStream::WriteBytes(const DataBuffer& bytes, ProgressEvent* progress) {
    Call call(*this, m_writeLog, "WriteBytes", progress);
    return call.end(appWriteBytes(bytes.getData2(), bytes.getSize(), call.params, call.log));
}

bool ClsStream::WriteBytes2(const DataBuffer& bytes) {
    Call call(*this, m_writeLog, "WriteBytes2", nullptr);
    return call.end(appWriteBytes(bytes.getData2(), bytes.getSize(), call.params, call.log));
}

bool ClsStream::WriteBd(const ClsBinData& bytes, ProgressEvent* progress) {
    Call call(*this, m_writeLog, "WriteBd", progress);
    return call.end(appWriteBytes(bytes.m_data.getData2(), bytes.m_data.getSize(), call.params, call.log));
}

bool ClsStream::WriteByte(int value, ProgressEvent* progress) {
    Call call(*this, m_writeLog, "WriteByte", progress);
    const auto byte = static_cast<unsigned char>(value);
    return call.end(appWriteBytes(&byte, 1, call.params, call.log));
}

bool ClsStream::writeText(const XString& text, Call& call) {
    if (!knowsCharset(call.log)) return false;
    if (m_codePage == kUtf8 && !m_stringBom)
        return appWriteBytes(text.getUtf8(), text.getSizeUtf8(), call.params, call.log);
    DataBuffer bytes;
    const bool converted =
        m_stringBom ? text.getConvertedWithPreamble_cp(m_codePage, bytes) : text.getConverted_cp(m_codePage, bytes);
    if (converted) return appWriteBytes(bytes.getData2(), bytes.getSize(), call.params, call.log);
    XString charset;
    get_StringCharset(charset);
    call.log.LogError("Failed to convert to StringCharset");
    call.log.LogDataX("StringCharset", charset);
    return false;
}

bool ClsStream::WriteString(const XString& text, ProgressEvent* progress) {
    Call call(*this, m_writeLog, "WriteString", progress);
    return call.end(writeText(text, call));
}

bool ClsStream::WriteSb(const ClsStringBuilder& text, ProgressEvent* progress) {
    Call call(*this, m_writeLog, "WriteSb", progress);
    return call.end(writeText(text.m_str, call));
}

bool ClsStream::WriteBytesENC(const XString& text, const XString& encoding, ProgressEvent* progress) {
    Call call(*this, m_writeLog, "WriteBytesENC", progress);
    DataBuffer bytes;
    if (_clsEncode(encoding).decodeBinary(text, bytes, false, call.log))
        return call.end(appWriteBytes(bytes.getData2(), bytes.getSize(), call.params, call.log));
    call.log.LogError("Decoding failed.");
    call.log.LogDataX("encoding", encoding);
    return call.end(false);
}

bool ClsStream::WriteClose() {
    Call call(*this, m_writeLog, "WriteClose", nullptr);
    bool ok = true;
    CritSecExitor lock(this);  // a pump that starts now makes its queues before this or after it
    if (m_running) {
        LockedStreamBuf queue(m_source.ensureStreamBuf(call.log));
        if (queue) queue->setEndOfStream(call.log);
    } else {
        ok = cls_closeSink(call.log);
    }
    m_isWriteClosed = true;
    return call.end(ok);
}

// ---- Engines that write ----

bool ClsStream::setupForOutputDriven(bool flowControl, LogBase& log) {
    if (takeReservation()) return true;
    m_outputDriven = true;
    if (m_wasAbandoned.exchange(false)) reopenEnds();
    if (m_continuesSink && !m_isWriteClosed) m_sinkClosed = false;
    if (hasSink()) return true;
    LockedStreamBuf queue(m_source.ensureStreamBuf(log));
    if (!queue) return false;
    queue->setFlowControl(flowControl);
    queue->reopen();
    m_sourceEnded = false;
    return true;
}

bool ClsStream::finalizeOutputDriven(bool succeeded, LogBase& log) {
    if (hasSink() && !m_running) {
        const bool ok = endPump(succeeded, log);
        m_continuesSink = ok && m_hasSinkFile;
        return ok;
    }
    if (LockedStreamBuf queue(m_source); queue) {
        if (!succeeded) queue->markBroken();
        queue->setEndOfStream(log);
    }
    return succeeded;
}

bool ClsStream::flushSink(LogBase& log) {
    return !m_hasSinkFile || m_sinkClosed || (openSinkFile(log) && m_openSink.flush(log));
}

OutputStream::OutputStream(ClsStream* stream) : m_stream(stream) {
    if (m_stream) m_stream->incRefCount();
}

OutputStream::~OutputStream() {
    if (m_stream) m_stream->decRefCount();
}

bool OutputStream::_writeBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) {
    return m_stream && m_stream->appWriteBytes(data, n, params, log);
}
