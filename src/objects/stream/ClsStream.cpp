#include "objects/stream/ClsStream.h"

#include <climits>
#include <initializer_list>
#include <new>

#include "core/base/MethodCall.h"
#include "core/log/LogNull.h"
#include "core/text/_zvCharset.h"
#include "core/text/CodePages.h"
#include "core/threads/_clsTaskBase.h"
#include "objects/stream/StreamCall.h"

ClsStream::ClsStream() {
    constexpr int kClassId = 35;
    m_clsType = kClassId;
}

ClsStream::~ClsStream() {
    dropSource();
    dropSink();
}

ClsStream* ClsStream::createNewCls() { return new (std::nothrow) ClsStream; }

// ---- Properties ----

void ClsStream::get_SourceFile(XString& out) const {
    CritSecExitor lock(this);
    out.copyFromX(m_sourceFile);
}

// A pump would go on in the middle of another file.
void ClsStream::noteChange(bool isInUse) {
    if (m_running && isInUse) m_obstacle = "The stream was given another source or sink meanwhile.";
}

void ClsStream::put_SourceFile(const XString& path) {
    CritSecExitor run(&m_runLock);
    CritSecExitor lock(this);
    m_isFileOfBefore = false;
    beginSourceFile(path);
}

// Another file is another source, and the same one begins anew, unless a pump has it.
void ClsStream::beginSourceFile(const XString& path) {
    if (path.equalsX(m_sourceFile)) {
        if (path.isEmpty() || m_running) return;
        if (m_isCopied) reopenEnds();  // it may be copied to the same place again
    }
    m_sourceFile.copyFromX(path);
    m_hasSourceFile = !path.isEmpty();
    noteChange(m_openSource.isOpen() && !m_sourceEnded);
    m_openSource.close();
    m_returned.clear();
    if (m_plainReader) m_leftover.clear();
    m_sourceEnded = false;
    m_plainReader = nullptr;
}

void ClsStream::get_SinkFile(XString& out) const {
    CritSecExitor lock(this);
    out.copyFromX(m_sinkFile);
}

// The same holds for a sink.
void ClsStream::put_SinkFile(const XString& path) {
    CritSecExitor run(&m_runLock);
    CritSecExitor lock(this);
    if (path.equalsX(m_sinkFile)) return;
    LogNull log;
    noteChange(m_openSink.isOpen());
    m_openSink.close(log);
    m_sinkFile.copyFromX(path);
    m_hasSinkFile = !path.isEmpty();
    m_continuesSink = m_isCopied = false;
    m_plainWriter = nullptr;
    if (m_hasSinkFile) m_sinkClosed = false;
}

void ClsStream::put_SourceFilePart(int part) {
    if (part < 0) return;
    CritSecExitor lock(this);
    m_sourceFilePart = part;
    beginSourceFile(m_sourceFile);
}

void ClsStream::put_SourceFilePartSize(int size) {
    if (size >= 0) m_sourceFilePartSize = size;
}

void ClsStream::get_StringCharset(XString& out) const {
    CritSecExitor lock(this);
    out.copyFromX(m_stringCharset);
}

void ClsStream::put_StringCharset(const XString& name) {
    CritSecExitor lock(this);
    m_stringCharset.copyFromX(name);
    _zvCharset charset;
    m_codePage = charset.setByName(name.getUtf8()) && charset.getCodePage() ? charset.getCodePage() : kUtf8;
}

bool ClsStream::knowsCharset(LogBase& log) const {
    XString name;
    get_StringCharset(name);
    return _zvCharset::isKnown(name.getUtf8(), log);
}

long long ClsStream::get_Length() {
    if (m_hasSourceFile) {
        LogNull log;
        if (!openSourceFile(log)) return m_length;
        const long long size = m_openSource.getRemaining();
        return size < 0 ? size : size + m_returned.getViewSize() + (m_running ? 0 : m_leftover.getViewSize());
    }
    if (m_length >= 0) return m_length;
    const IoInUse io(*this, m_sourceIo);
    return io ? io->sio_getSourceSize() : -1;
}

int ClsStream::get_Length32() {
    const long long length = get_Length();
    return length > INT_MAX ? 0 : static_cast<int>(length);
}

void ClsStream::put_VerboseLogging(bool verbose) {
    ClsBase::put_VerboseLogging(verbose);
    for (_zvLogger* log : {&m_readLog, &m_writeLog, &m_runLog}) log->m_verboseLogging = verbose;
}

void ClsStream::put_DebugLogFilePath(const XString& path) {
    ClsBase::put_DebugLogFilePath(path);
    for (_zvLogger* log : {&m_readLog, &m_writeLog, &m_runLog}) log->put_DebugLogFilePath(path);
}

// ---- The state of source and sink ----

bool ClsStream::hasSource() const {
    CritSecExitor lock(this);
    return m_hasSourceFile || m_sourceIo || !m_source.isEmpty();
}

bool ClsStream::hasSink() const {
    CritSecExitor lock(this);
    return m_hasSinkFile || m_sinkIo || !m_sink.isEmpty();
}

bool ClsStream::isFedByApplication() const {
    const _clsTaskBase* const task = m_reservedFor;
    return !hasSource() || (task && task == _clsTaskBase::current());
}

// What a pump wrote into the stream's own queue is for the application to read, also when the pump is done.
bool ClsStream::hasPumped() {
    LockedStreamBuf queue(m_sink);
    return queue && !queue->isShared() && (queue->dataAvailable() || queue->hasBreakAhead());
}

bool ClsStream::get_EndOfStream() {
    bool isRunning, closed;
    {
        CritSecExitor lock(this);
        isRunning = m_running;
        closed = m_sinkClosed;  // looked at first: what is written before the close is in the queue by then
    }
    if (m_outputDriven && hasSink()) return closed;
    if (m_leftover.getViewSize() > 0) return false;
    if (m_outputDriven) {
        LockedStreamBuf queue(m_source);
        return !queue || queue->getStreamHasEnded();
    }
    return (isRunning ? closed : m_sourceEnded.load()) && !hasPumped();
}

bool ClsStream::get_DataAvailable() {
    if (m_leftover.getViewSize() > 0 || hasPumped()) return true;
    const bool readsSink = m_running || (m_outputDriven && hasSink());
    if (!readsSink) {
        const IoInUse io(*this, m_sourceIo);
        if (io) return io->sio_dataAvailable();
    }
    LockedStreamBuf queue(readsSink ? m_sink : m_source);
    return queue && queue->dataAvailable();
}

bool ClsStream::get_CanRead() {
    const IoInUse io(*this, m_sourceIo);
    return m_hasSourceFile || (io && io->sio_canRead());
}

bool ClsStream::get_CanWrite() {
    const IoInUse io(*this, m_sinkIo);
    return m_hasSinkFile || (io && io->sio_canWrite());
}

bool ClsStream::ToDecimalStr(const XString& name, XString& out) {
    MethodCall call(*this, "ToInt32");
    out.clear();
    XString wanted;
    wanted.copyFromX(name);
    wanted.trim2();
    const struct {
        const char* name;
        long long value;
    } values[] = {{"Length", get_Length()}, {"NumReceived", get_NumReceived()}, {"NumSent", get_NumSent()}};
    for (const auto& value : values) {
        if (wanted.equalsIgnoreCaseUsAscii(value.name)) return out.appendInt64(value.value);
    }
    return false;
}

// ---- Source and sink ----

// A new source replaces the file that was there before Reset.
void ClsStream::forgetFileOfBefore() {
    CritSecExitor lock(this);
    if (!m_isFileOfBefore.exchange(false)) return;
    m_sourceFile.clear();
    m_hasSourceFile = false;
}

void ClsStream::dropSource() {
    CritSecExitor lock(this);
    LogNull log;
    if (LockedStreamBuf queue(m_source); queue) queue->refuseMore(log);  // nobody reads what another stream writes
    m_source.delStreamBuf();
    if (m_sourceIo) m_sourceIo->decRefCount();
    m_sourceIo = nullptr;
    m_openSource.close();
    m_returned.clear();
    m_sourceEnded = false;
    m_countedAhead = 0;
    m_plainReader = nullptr;
}

void ClsStream::dropSink() {
    CritSecExitor lock(this);
    LogNull log;
    if (LockedStreamBuf queue(m_sink); queue && queue->isShared() && !m_sinkClosed) {
        queue->markBroken();  // and nobody ends what another one reads
        queue->setEndOfStream(log);
    }
    m_sink.delStreamBuf();
    if (m_sinkIo) m_sinkIo->decRefCount();
    m_sinkIo = nullptr;
    m_openSink.close(log);
    m_plainWriter = nullptr;
    m_isCopied = false;
}

void ClsStream::Reset() {
    CritSecExitor run(&m_runLock);
    MethodCall call(*this, "Reset");
    dropSource();
    dropSink();
    m_leftover.clear();
    m_readFailReason = m_writeFailReason = kNoFailure;
    m_sinkClosed = m_isWriteClosed = m_running = m_outputDriven = m_wasAbandoned = m_continuesSink = false;
    m_reservedFor = nullptr;
    m_isFileOfBefore = true;
    m_numReceived = m_numSent = 0;
}

bool ClsStream::SetSourceIo(_zvStreamIo* io) {
    if (!io) return false;
    CritSecExitor run(&m_runLock);
    CritSecExitor lock(this);
    io->incRefCount();
    forgetFileOfBefore();
    dropSource();
    m_sourceIo = io;
    return true;
}

bool ClsStream::SetSinkIo(_zvStreamIo* io) {
    if (!io) return false;
    CritSecExitor run(&m_runLock);
    CritSecExitor lock(this);
    io->incRefCount();
    dropSink();
    m_sinkIo = io;
    return true;
}

// The queues of another stream are made before our own lock is taken: two streams that connect to each other at the
// same time never hold both.
_zvStreamBuf* ClsStream::lendSource() {
    CritSecExitor lock(this);
    forgetFileOfBefore();
    LogNull log;
    if (m_sourceIo) m_sourceIo->decRefCount();
    m_sourceIo = nullptr;
    if (!m_running) m_openSource.close();
    m_sourceEnded = false;
    return m_source.ensureStreamBuf(log);
}

_zvStreamBuf* ClsStream::lendSink() {
    CritSecExitor lock(this);
    LogNull log;
    if (m_sinkIo) m_sinkIo->decRefCount();
    m_sinkIo = nullptr;
    if (!m_running) m_openSink.close(log);
    return m_sink.ensureStreamBuf(log);
}

bool ClsStream::SetSourceStream(ClsStream& other) {
    LockedStreamBuf queue(other.lendSink());
    CritSecExitor run(&m_runLock);
    MethodCall call(*this, "SetSourceStream");
    if (queue) {
        forgetFileOfBefore();
        dropSource();
        m_source.shareStreamBuf(queue.get());
        queue->acceptMore();
    } else {
        m_log.LogError("Failed to create stream buf.");
    }
    return call.ends(bool(queue));
}

bool ClsStream::SetSinkStream(ClsStream& other) {
    LockedStreamBuf queue(other.lendSource());
    CritSecExitor run(&m_runLock);
    MethodCall call(*this, "SetSinkStream");
    if (queue) {
        dropSink();
        m_sink.shareStreamBuf(queue.get());
        if (!m_sinkClosed) queue->reopen();  // an earlier writer may have ended it
    } else {
        m_log.LogError("Failed to create stream buf.");
    }
    return call.ends(bool(queue));
}

bool ClsStream::setSourceData(DataBuffer& bytes) {
    forgetFileOfBefore();
    if (m_sourceIo) m_sourceIo->decRefCount();
    m_sourceIo = nullptr;
    m_openSource.close();
    LockedStreamBuf queue(m_source.ensureStreamBuf(m_log));
    if (!queue) return failWith(m_log, "Failed to create stream buf.");
    _zvIoParams params;
    m_sourceEnded = false;
    m_plainReader = nullptr;
    const bool ok = queue->depositDb(bytes, true, params, m_log);
    queue->setEndOfStream(m_log);
    return ok;
}

bool ClsStream::SetSourceBytes(const DataBuffer& bytes) {
    CritSecExitor run(&m_runLock);
    MethodCall call(*this, "SetSourceBytes");
    DataBuffer copy;
    return call.ends(copy.append(bytes) && setSourceData(copy));
}

bool ClsStream::SetSourceString(const XString& text, const XString& charset) {
    CritSecExitor run(&m_runLock);
    MethodCall call(*this, "SetSourceString");
    DataBuffer bytes;
    return call.ends(text.toStringBytes(charset.getUtf8(), m_stringBom, bytes) && setSourceData(bytes));
}
