/*
 * Reads a stream object chunk by chunk, runs the chunks through the compressor as one sequence of
 * Begin, More and End, and writes the results to the same object's sink. The two public methods
 * differ in a flag and a name. convertStream claims the stream, sets up progress and releases the
 * stream again, while pumpStream holds the loop.
 */
#include <algorithm>

#include "codec/ClsCompression.h"
#include "core/base/MethodCall.h"
#include "core/progress/ProgressMonitor.h"
#include "core/progress/ProgressMonitorPtr.h"
#include "core/progress/SocketParams.h"
#include "objects/stream/ClsStream.h"

// A stream object's source, chunk by chunk, to its sink.

bool ClsCompression::pumpStream(bool compressing, ClsStream& stream, _zvIoParams& params) {
    // Refused before a byte is read. Decompression goes on, since some names serve that direction
    // alone.
    if (compressing && !knowsAlgorithm()) return false;
    constexpr int kLeastWaitMs = 1000;  // with a time-out of 0 the loop would spin
    // A time-out of 0 becomes 1000 ms; 5000 stays 5000.
    const auto waitMs = static_cast<unsigned int>(std::max(stream.get_ReadTimeoutMs(), kLeastWaitMs));
    DataBuffer in, out;
    bool started = false;
    bool abort = false;
    int64_t numRead = 0;
    for (bool eof = false; !eof;) {
        in.clear();
        out.clear();
        if (!stream.cls_readBytes(in, true, waitMs, eof, params, m_log) || params.iop_wasAborted(m_log)) return false;
        if (in.empty() && !eof) continue;
        // The codecs begin with data: a stream of nothing is converted whole.
        if (in.empty() && !started) {
            if (!runStep(compressing, kWhole, in, out, params)) return false;
        } else {
            if (!runStep(compressing, started ? kMore : kBegin, in, out, params)) return false;
            // Two chunks, the second one empty at eof, give Begin, More with nothing, and End. A
            // stream that is cut off still gets its End, but then fails without its last output
            // being written.
            const bool isCutOff = eof && !compressing && m_compressor.lacksZlibEnd();
            if (eof && (!runStep(compressing, kEnd, in, out, params) || isCutOff)) return false;
            started = true;
        }
        if (!out.empty() && !stream.cls_writeBytes(out.getData2(), out.getSize(), params, m_log)) return false;
        // Some codecs have counted it already.
        numRead += in.getSize();
        if (params.m_progressMonitor) params.m_progressMonitor->setAmountConsumed(numRead, abort, m_log);
        if (abort) return false;
    }
    return true;
}

bool ClsCompression::convertStream(const char* method, bool compressing, ClsStream& stream, ProgressEvent* event) {
    MethodCall call(*this, method);
    bool ok = stream.beginPump(m_log);
    if (ok) {
        ProgressMonitorPtr monitor(event, m_heartbeatMs, m_percentDoneScale, std::max(0LL, stream.getStreamSize()));
        SocketParams params(monitor.getPm());
        // A successful beginPump is matched by endPump, whether or not the pumping went well; a
        // stream that was already running is left alone.
        ok = stream.endPump(pumpStream(compressing, stream, params), m_log);
        if (ok) monitor.consumeRemaining(m_log);
    } else {
        m_log.LogError("Stream already running.");
    }
    return call.ends(ok);
}

bool ClsCompression::CompressStream(ClsStream& stream, ProgressEvent* event) {
    return convertStream("CompressStream", true, stream, event);
}

bool ClsCompression::DecompressStream(ClsStream& stream, ProgressEvent* event) {
    return convertStream("DecompressStream", false, stream, event);
}
