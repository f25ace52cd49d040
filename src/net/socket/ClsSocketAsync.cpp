// The older background operations. Their threads hold a reference to the object and not its lock; what an operation
// writes is its own until it has finished.
#include <memory>
#include <new>
#include <utility>

#include "core/platform/Psdk.h"
#include "net/socket/ClsSocketCall.h"
#include "net/socket/SocketReader.h"

struct ClsSocket::AsyncOperation {
    std::atomic<bool> inProgress{false};
    std::atomic<bool> success{false};
    _zvLogger log;
    ProgressMonitorPtr monitor;
    // Its arguments, and then its results.
    XString text;
    DataBuffer bytes;
    ClsRef<Socket2> accepted;
};

struct ClsSocket::Async {
    AsyncOperation operations[kNumAsyncKinds];
};

void ClsSocket::deleteAsync() { delete m_async.exchange(nullptr); }

template <typename Work>
static bool runDetached(Work work) {
    auto* const own = new (std::nothrow) Work(std::move(work));
    const auto run = [](void* argument) -> void* {
        (*std::unique_ptr<Work>(static_cast<Work*>(argument)))();
        return nullptr;
    };
    if (own && Psdk::startThread(run, own)) return true;
    delete own;
    return false;
}

// Ready for its arguments; null when it may not start.
ClsSocket::AsyncOperation* ClsSocket::prepareAsync(AsyncKind kind, LogBase& log) {
    if (kind == kAsyncDns && isAsyncRunning(kind)) {
        log.LogError("Async DNS lookup already in progress.");
        return nullptr;
    }
    const Direction direction = kind == kAsyncSend ? kSending : kind == kAsyncReceive ? kReading : kBothWays;
    if (kind != kAsyncDns && !checkAsyncInProgress(direction, log)) return nullptr;
    if (!m_async) {
        auto* const fresh = new (std::nothrow) Async;
        if (!fresh) return nullptr;
        for (AsyncOperation& each : fresh->operations) each.monitor.newAsyncPm_careful(m_percentDoneScale, 0);
        m_async = fresh;
    }
    AsyncOperation& operation = m_async.load()->operations[kind];
    operation.success = false;
    operation.log.ClearLog();
    operation.monitor.clearAbort();
    operation.text.clear();
    operation.bytes.clear();
    operation.accepted.reset();
    return &operation;
}

// The body gets the params, and answers whether it succeeded.
template <typename Body>
bool ClsSocket::startAsync(AsyncOperation& operation, const char* name, LogBase& log, Body body) {
    operation.inProgress = true;
    incRefCount();
    const bool started = runDetached([this, &operation, name, body] {
        {
            LogContextExitor context(operation.log, name);
            SocketParams params(operation.monitor.getPm());
            operation.success = body(params);
        }
        operation.inProgress = false;
        deleteSelf();
    });
    if (!started) {
        log.LogError("Failed to create thread.");
        operation.inProgress = false;
        decRefCount();
    }
    logSuccessFailure2(started, log);
    return started;
}

static bool refuse(const char* text, LogBase& log) { return failWith(log, text); }

// ---- Starting ----

bool ClsSocket::AsyncDnsStart(const XString& host, int maxWaitMs) {
    Call call(*this, "AsyncDnsStart");
    AsyncOperation* const dns = call->prepareAsync(kAsyncDns, call.log);
    const StringBuffer name(host.getUtf8());
    return dns && call->startAsync(*dns, "asyncDnsLookup", call.log, [=](SocketParams& params) {
        return ZelvaneSocket::dnsLookup(name, static_cast<unsigned int>(maxWaitMs), params, dns->log, dns->text);
    });
}

bool ClsSocket::AsyncConnectStart(const XString& host, int port, bool ssl, int maxWaitMs) {
    Call call(*this, "AsyncConnectStart");
    ClsSocket* const socket = &*call;
    AsyncOperation* const connect = socket->prepareAsync(kAsyncConnect, call.log);
    if (!connect) return false;
    socket->m_connectTimeoutMs = maxWaitMs;
    const StringBuffer name(host.getUtf8());
    return socket->startAsync(*connect, "asyncConnect", call.log, [=](SocketParams& params) {
        connect->log.LogDataSb("hostname", name);
        connect->log.LogDataLong("port", port);
        connect->log.LogDataBool("ssl", ssl);
        return socket->connectOnce(name, port, ssl, params, connect->log);
    });
}

bool ClsSocket::AsyncAcceptStart(int maxWaitMs) {
    Call call(*this, "AsyncAcceptStart");
    ClsSocket* const socket = &*call;
    AsyncOperation* const accepting = socket->prepareAsync(kAsyncAccept, call.log);
    return accepting &&
           socket->startAsync(*accepting, "asyncAcceptNextConnection", call.log, [=](SocketParams& params) {
               accepting->accepted.reset(socket->accept(maxWaitMs, params, accepting->log));
               return accepting->accepted.get() != nullptr;
           });
}

bool ClsSocket::startAsyncSend(const DataBuffer& bytes, LogBase& log) {
    AsyncOperation* const sending = prepareAsync(kAsyncSend, log);
    if (!sending || !sending->bytes.append(bytes)) return false;
    const auto chunkSize = static_cast<unsigned int>(m_settings.sendPacketSize);
    const auto idleMs = sendIdleMs();
    return startAsync(*sending, "asyncSend", log, [this, sending, chunkSize, idleMs](SocketParams& params) {
        const ClsRef<Socket2> held = connection();
        if (!held) return refuse("No connection is established", sending->log);
        return held->s2_sendManyBytes(sending->bytes.getData2(), sending->bytes.getSize(), chunkSize, idleMs,
                                      sending->log, params);
    });
}

bool ClsSocket::AsyncSendBytes(const DataBuffer& bytes) {
    Call call(*this, "AsyncSendBytes");
    return bytes.empty() ? refuse("Trying to send 0 bytes.", call.log) : call->startAsyncSend(bytes, call.log);
}

bool ClsSocket::AsyncSendString(const XString& text) {
    Call call(*this, "AsyncSendString");
    if (text.isEmpty()) return refuse("Sending 0 length string; nothing to send...", call.log);
    DataBuffer bytes;
    return call->toBytes(text, bytes, call.log) && call->startAsyncSend(bytes, call.log);
}

// The core gets a SocketReader and the operation.
template <typename Core>
bool ClsSocket::startAsyncReceive(const char* method, Core core) {
    Call call(*this, method);
    ClsSocket* const socket = &*call;
    AsyncOperation* const receiving = socket->prepareAsync(kAsyncReceive, call.log);
    if (!receiving) {
        socket->m_receiveFailReason = kAsyncInProgress;
        return false;
    }
    const StringBuffer charsetName(socket->m_stringCharset.getUtf8());
    const unsigned int packetSize = socket->receivePacketSize(), idleMs = socket->readIdleMs();
    return socket->startAsync(*receiving, "asyncReceive", call.log, [=](SocketParams& params) {
        const ClsRef<Socket2> held = socket->connection();
        if (!held) return refuse("No connection is established", receiving->log);
        const XString charset(charsetName.getString());
        SocketReader reader(*held, {packetSize, idleMs, charset, nullptr}, params, receiving->log);
        return core(reader, *receiving);
    });
}

bool ClsSocket::AsyncReceiveBytes() {
    return startAsyncReceive("AsyncReceiveBytes", [](SocketReader& reader, AsyncOperation& out) {
        return reader.receiveAvailable(out.bytes);
    });
}

bool ClsSocket::AsyncReceiveBytesN(unsigned int n) {
    return startAsyncReceive("AsyncReceiveBytesN", [n](SocketReader& reader, AsyncOperation& out) {
        return n == 0 ? refuse("Requested invalid number of bytes to receive", out.log) : reader.receiveN(n, out.bytes);
    });
}

bool ClsSocket::AsyncReceiveString() {
    return startAsyncReceive("AsyncReceiveString",
                             [](SocketReader& reader, AsyncOperation& out) { return reader.receiveString(out.text); });
}

bool ClsSocket::AsyncReceiveToCRLF() {
    return startAsyncReceive("AsyncReceiveToCRLF",
                             [](SocketReader& reader, AsyncOperation& out) { return reader.receiveToCRLF(out.text); });
}

bool ClsSocket::AsyncReceiveUntilMatch(const XString& match) {
    const StringBuffer text(match.getUtf8());
    return startAsyncReceive("AsyncReceiveUntilMatch", [text](SocketReader& reader, AsyncOperation& out) {
        if (text.getSize() == 0) return refuse("Match string is empty", out.log);
        return reader.receiveUntilMatch(XString(text.getString()), out.text);
    });
}

// ---- Asking and stopping ----

ClsSocket::AsyncOperation* ClsSocket::asyncOperation(AsyncKind kind) const {
    Async* const async = m_async;
    return async ? &async->operations[kind] : nullptr;
}

bool ClsSocket::isAsyncRunning(AsyncKind kind) const {
    const AsyncOperation* const operation = asyncOperation(kind);
    return operation && operation->inProgress;
}

void ClsSocket::abortOwnAsync(AsyncKind kind) {
    if (isAsyncRunning(kind)) asyncOperation(kind)->monitor.forceAsyncAbort();
}

void ClsSocket::asyncAbort(AsyncKind kind) { Selected(*this)->abortOwnAsync(kind); }
bool ClsSocket::asyncFinished(AsyncKind kind) const { return !Selected(*this)->isAsyncRunning(kind); }

bool ClsSocket::asyncSucceeded(AsyncKind kind) const {
    const Selected socket(*this);
    const AsyncOperation* const operation = socket->asyncOperation(kind);
    return operation && operation->success;
}

template <typename Read>
void ClsSocket::readAsyncResult(AsyncKind kind, Read read) const {
    const Selected socket(*this);
    CritSecExitor lock(&*socket);
    AsyncOperation* const operation = socket->asyncOperation(kind);
    if (operation && !operation->inProgress) read(*socket, *operation);
}

void ClsSocket::asyncLog(AsyncKind kind, XString& out) const {
    out.clear();
    readAsyncResult(kind, [&](ClsSocket&, AsyncOperation& operation) { operation.log.getText(out.getUtf8Sb_rw()); });
    out.toCRLF();
}

void ClsSocket::get_AsyncDnsResult(XString& out) const {
    out.clear();
    readAsyncResult(kAsyncDns, [&](ClsSocket&, AsyncOperation& operation) { out.copyFromX(operation.text); });
}

void ClsSocket::get_AsyncReceivedString(XString& out) const {
    out.clear();
    readAsyncResult(kAsyncReceive, [&](ClsSocket&, AsyncOperation& operation) { out.copyFromX(operation.text); });
}

void ClsSocket::get_AsyncReceivedBytes(DataBuffer& out) const {
    out.clear();
    readAsyncResult(kAsyncReceive, [&](ClsSocket&, AsyncOperation& operation) { out.append(operation.bytes); });
}

ClsSocket* ClsSocket::AsyncAcceptSocket() {
    ClsSocket* client = nullptr;
    readAsyncResult(kAsyncAccept, [&](ClsSocket& listener, AsyncOperation& operation) {
        const ClsRef<Socket2> accepted = std::move(operation.accepted);
        if (accepted) client = listener.wrapAccepted(accepted, operation.log);
    });
    return client;
}
