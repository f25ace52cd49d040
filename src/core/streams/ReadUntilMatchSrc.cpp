#include "core/streams/ReadUntilMatchSrc.h"

#include <algorithm>
#include <cstring>

#include "core/base/CritSecExitor.h"
#include "core/buffers/DataBuffer.h"
#include "core/buffers/DataBufferView.h"
#include "core/log/LogBase.h"
#include "core/log/LogContextExitor.h"
#include "core/platform/Portable.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/_zvStreamIo.h"
#include "core/strings/StringBuffer.h"
#include "objects/stream/ClsStream.h"

bool _zvStreamIo::sio_writeBytes(const unsigned char*, unsigned int, unsigned int, _zvIoParams&, LogBase&) {
    return false;
}
bool _zvStreamIo::sio_receiveBytes(DataBuffer&, unsigned int, unsigned int, _zvIoParams&, LogBase&) { return false; }
void _zvStreamIo::sio_close(LogBase&) {}

DataBufferView* ReadUntilMatchSrc::rumGetBuffer() { return nullptr; }
bool ReadUntilMatchSrc::rumReceiveBytes(DataBuffer&, unsigned int, unsigned int, bool& eof, _zvIoParams&, LogBase&) {
    eof = false;
    return false;
}
bool ReadUntilMatchSrc::rumIsConnected(LogBase&) { return false; }

unsigned int ReadUntilMatchSrc::toWaitMs(unsigned int waitMs) {
    constexpr unsigned int kSixHours = 21600000;
    if (waitMs == kNoWait) return 0;
    return waitMs == 0 ? kSixHours : waitMs;
}

// The buffer of what has arrived; null, with the message, when the receiver has none.
static DataBufferView* bufferOf(ReadUntilMatchSrc& src, const char* message, LogBase& log) {
    DataBufferView* buffer = src.rumGetBuffer();
    if (!buffer) log.LogError(message);
    return buffer;
}

static bool takeAll(DataBufferView& buffer, DataBuffer& out) {
    const unsigned int n = buffer.getViewSize();
    return n == 0 || buffer.takeNBytes(n, out);
}

static void reportProgress(unsigned int n, _zvIoParams& params, LogBase& log) {
    if (params.m_progressMonitor) params.m_progressMonitor->consumeProgressNoAbort(n, log);
}

bool ReadUntilMatchSrc::rumReceive(ReadUntilMatchSrc& src, DataBuffer& out, unsigned int maxBytes, unsigned int waitMs,
                                   _zvIoParams& params, LogBase& log) {
    DataBufferView* buffer = bufferOf(src, "No buffer for reading bytes.", log);
    if (!buffer) return false;
    if (buffer->getViewSize() > 0) return takeAll(*buffer, out);
    bool eof = false;
    return src.rumReceiveBytes(out, maxBytes, toWaitMs(waitMs), eof, params, log);
}

bool ReadUntilMatchSrc::rumReceiveN(ReadUntilMatchSrc& src, unsigned int n, DataBuffer& out, unsigned int maxBytes,
                                    unsigned int waitMs, _zvIoParams& params, LogBase& log) {
    DataBufferView* buffer = bufferOf(src, "No buffer for reading N bytes.", log);
    if (!buffer) return false;
    const unsigned int held = std::min(n, buffer->getViewSize());
    if (held > 0 && !buffer->takeNBytes(held, out)) return false;
    n -= held;
    if (n == 0) {
        if (held) reportProgress(held, params, log);
        return true;
    }

    for (bool eof = false;;) {
        const unsigned int before = out.getSize();
        if (!src.rumReceiveBytes(out, maxBytes, toWaitMs(waitMs), eof, params, log)) return false;
        const unsigned int got = out.getSize() - before;
        if (got == 0) return failWith(log, "NumRead = 0");
        if (got >= n) {
            const unsigned int surplus = got - n;
            if (surplus && !buffer->append(out.getDataAt2(out.getSize() - surplus), surplus)) return false;
            out.shorten(surplus);
            return true;
        }
        n -= got;
        if (eof) return false;
    }
}

bool ReadUntilMatchSrc::rumReceiveToEnd(ReadUntilMatchSrc& src, DataBuffer& out, unsigned int maxBytes,
                                        unsigned int waitMs, _zvIoParams& params, LogBase& log) {
    DataBufferView* buffer = bufferOf(src, "No buffer for reading N bytes.", log);
    if (!buffer || !takeAll(*buffer, out)) return false;
    for (bool eof = false; !eof;) {
        const unsigned int before = out.getSize();
        if (!src.rumReceiveBytes(out, maxBytes, toWaitMs(waitMs), eof, params, log) || out.getSize() == before) break;
    }
    return true;
}

// ---- Into a stream ----

// A failed write is a hole in what the stream gets, so it always ends the call.
static bool passOn(const DataBuffer& bytes, ClsStream& stream, _zvIoParams& params, LogBase& log) {
    return stream.cls_writeBytes(bytes.getData2(), bytes.getSize(), params, log);
}

bool ReadUntilMatchSrc::rumRcvToStreamN(ReadUntilMatchSrc& src, long long n, ClsStream& stream, unsigned int maxBytes,
                                        unsigned int waitMs, _zvIoParams& params, LogBase& log) {
    DataBufferView* buffer = bufferOf(src, "No buffer for reading N bytes.", log);
    if (!buffer) return false;
    DataBuffer bytes;
    const auto held = static_cast<unsigned int>(std::min<long long>(n, buffer->getViewSize()));
    if (held > 0 && !(buffer->takeNBytes(held, bytes) && passOn(bytes, stream, params, log))) return false;
    n -= held;
    if (n <= 0) {
        if (held) reportProgress(held, params, log);
        return true;
    }

    for (bool eof = false; !eof;) {
        bytes.clear();
        if (!src.rumReceiveBytes(bytes, maxBytes, toWaitMs(waitMs), eof, params, log)) return false;
        if (bytes.empty()) return failWith(log, "num bytes received = 0");
        if (bytes.getSize() > n) {
            const auto surplus = static_cast<unsigned int>(bytes.getSize() - n);
            if (!buffer->append(bytes.getDataAt2(static_cast<unsigned int>(n)), surplus)) return false;
            bytes.shorten(surplus);
        }
        if (!passOn(bytes, stream, params, log)) return false;
        n -= bytes.getSize();
        if (n == 0) return true;
    }
    return false;
}

bool ReadUntilMatchSrc::rumRcvToStreamToEnd(ReadUntilMatchSrc& src, ClsStream& stream, unsigned int maxBytes,
                                            unsigned int waitMs, _zvIoParams& params, LogBase& log) {
    DataBufferView* buffer = bufferOf(src, "No buffer for reading stream to end.", log);
    DataBuffer bytes;
    if (!buffer || !takeAll(*buffer, bytes)) return false;
    if (!bytes.empty() && !passOn(bytes, stream, params, log)) return false;

    for (bool eof = false; !eof;) {
        bytes.clear();
        if (!src.rumReceiveBytes(bytes, maxBytes, toWaitMs(waitMs), eof, params, log))
            return !params.iop_wasAborted(log) && !params.iop_timedOut();
        if (bytes.empty()) break;
        if (!passOn(bytes, stream, params, log)) return false;
    }
    return true;
}

// ---- Up to a delimiter ----

namespace {

struct Delimiters {
    const char* text[2];
    unsigned int length[2];

    unsigned int longest() const { return std::max(length[0], length[1]); }

    // Where the first delimiter that occurs from start on ends, or 0. The first one goes before the second.
    unsigned int findEnd(const unsigned char* data, unsigned int n, unsigned int start) const {
        for (int i = 0; i < 2; ++i) {
            if (!text[i] || length[i] == 0 || start >= n) continue;
            auto* at = find(data + start, n - start, text[i], length[i]);
            if (at) return static_cast<unsigned int>(at - data) + length[i];
        }
        return 0;
    }

  private:
    static const unsigned char* find(const unsigned char* data, size_t n, const char* what, size_t length) {
        if (length != 2) return static_cast<const unsigned char*>(findBytes(data, n, what, length));
        // Most delimiters are line ends, which this finds faster.
        const unsigned char* const last = data + n - 1;
        while (data < last) {
            data = static_cast<const unsigned char*>(memchr(data, what[0], static_cast<size_t>(last - data)));
            if (!data || data[1] == static_cast<unsigned char>(what[1])) return data;
            ++data;
        }
        return nullptr;
    }
};

// Takes what has arrived, up to the first delimiter when there is one.
bool takeThrough(DataBufferView& buffer, const Delimiters& delimiters, DataBuffer& out, bool& found) {
    CritSecExitor lock(&buffer);
    const unsigned int end = delimiters.findEnd(buffer.getViewData(), buffer.getViewSize(), 0);
    found = end > 0;
    return found ? buffer.takeNBytes(end, out) : takeAll(buffer, out);
}

}  // namespace

bool ReadUntilMatchSrc::rumReceiveUntilMatchDb(ReadUntilMatchSrc& src, const char* match, unsigned int matchLen,
                                               const char* match2, unsigned int match2Len, DataBuffer& out,
                                               unsigned int maxBytes, unsigned int waitMs, unsigned int mostBytes,
                                               bool& reachedEof, _zvIoParams& params, LogBase& log) {
    LogContextExitor context(log, "rumReceiveUntilMatchDb");
    reachedEof = false;
    out.clear();
    DataBufferView* buffer = bufferOf(src, "No buffer for reading until match.", log);
    if (!buffer) return false;
    const Delimiters delimiters{{match, match2}, {matchLen, match2 ? match2Len : 0}};

    // A line is mostly there already.
    bool found = false;
    if (!takeThrough(*buffer, delimiters, out, found)) return failWith(log, "dbReceived.append failed.");
    if (found) return true;

    // What was received and not returned comes first at the next call; the caller sees a copy.
    auto putBack = [&] {
        buffer->append(out);
        return false;
    };
    constexpr unsigned int kLargestReceive = 65536;
    while (true) {
        if (!src.rumIsConnected(log)) {
            if (log.m_verboseLogging) log.LogInfo("No longer connected.");
            params.iop_setDisconnected();
            return putBack();
        }
        if (params.iop_endOfStream()) {
            if (log.m_verboseLogging) log.LogInfo("The EOF has been received on this connection.");
            return putBack();
        }

        const unsigned int before = out.getSize();
        bool eof = false;
        const bool ok = src.rumReceiveBytes(out, maxBytes, toWaitMs(waitMs), eof, params, log);
        if (params.iop_hasAnyError()) {
            if (log.m_verboseLogging && !out.empty()) {
                log.LogDataUint32("nReceived", out.getSize());
                log.LogDataQP2("receivedData", out.getData2(), std::min(out.getSize(), 2000u));
            }
            return putBack();
        }
        const unsigned int overlap = std::min(before, delimiters.longest());
        if (unsigned int end = delimiters.findEnd(out.getData2(), out.getSize(), before - overlap)) {
            const unsigned int rest = out.getSize() - end;
            if (rest && !buffer->append(out.getDataAt2(end), rest)) return false;
            out.shorten(rest);
            return true;
        }
        if (!ok) {
            log.LogError("Failed to receive more bytes.");
            return putBack();
        }
        if (mostBytes != 0 && out.getSize() > mostBytes) {
            log.LogError("Too many bytes were received without the expected delimiter.");
            log.LogDataUint32("nReceived", out.getSize());
            out.clearWithDeallocate();
            return false;
        }
        if (eof) {
            reachedEof = true;
            return false;
        }
        maxBytes = std::max(maxBytes, std::min(out.getSize() / 10, kLargestReceive));
    }
}

bool ReadUntilMatchSrc::rumReceiveUntilMatchSb(ReadUntilMatchSrc& src, const StringBuffer& match, StringBuffer& out,
                                               unsigned int maxBytes, unsigned int waitMs, unsigned int mostBytes,
                                               bool& reachedEof, _zvIoParams& params, LogBase& log) {
    DataBuffer received;
    bool ok = rumReceiveUntilMatchDb(src, match.getString(), match.getSize(), nullptr, 0, received, maxBytes, waitMs,
                                     mostBytes, reachedEof, params, log);
    out.weakClear();
    out.appendN(reinterpret_cast<const char*>(received.getData2()), received.getSize());
    return ok;
}
