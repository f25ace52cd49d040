#include "http/rest/RestBody.h"

#include <new>

#include "core/base/ClsRef.h"
#include "core/log/LogNull.h"
#include "core/streams/OutputDataBuffer.h"
#include "core/text/CharsetNaming.h"
#include "core/text/CodePages.h"
#include "core/text/EncodingConvert.h"
#include "mime/header/MimeHeader.h"
#include "objects/stream/ClsStream.h"

// Bytes, and perhaps a stream behind them.
class RestBody::Segment : public ZelvaneObject {
  public:
    ~Segment() override {
        if (!stream) return;
        LogNull quiet;
        if ((wasRead || isPumped) && !ended) stream->abandonSource(quiet);
        stream->closeSourceIfFile();
        if (isPumped) stream->cls_closeSink(quiet);
    }

    DataBuffer bytes;
    ClsRef<ClsStream> stream;
    int64_t streamSize = 0;
    int64_t numRead = 0;
    DataBuffer piece;  // read, and not written yet
    bool isPumped = false, wasRead = false, ended = false;
};

RestBody::RestBody(int idleTimeoutMs) : m_idleTimeoutMs(idleTimeoutMs > 0 ? idleTimeoutMs : INT32_MAX) {
    m_segments.m_ownsObjects = true;
}

RestBody::Segment& RestBody::segmentAt(int i) const { return *static_cast<Segment*>(m_segments.elementAt(i)); }

// ---- Putting it together ----

RestBody::Segment* RestBody::openSegment() {
    const int count = m_segments.getSize();
    if (count > 0 && !segmentAt(count - 1).stream) return &segmentAt(count - 1);
    auto* const segment = new (std::nothrow) Segment;
    if (segment && m_segments.appendPtr(segment)) return segment;
    delete segment;
    return nullptr;
}

bool RestBody::append(const void* data, unsigned int n) {
    Segment* const segment = openSegment();
    return segment && segment->bytes.append(data, n);
}

bool RestBody::lend(const void* data, unsigned int n) {
    if (isPresent()) return append(data, n);
    Segment* const segment = openSegment();
    if (segment) segment->bytes.borrowData(data, n);
    return segment != nullptr;
}

bool RestBody::appendText(const XString& text, const MimeHeader& fields, LogBase& log) {
    StringBuffer charset;
    fields.getSubFieldUtf8("Content-Type", "charset", charset);
    const int codePage = charset.getSize() > 0 ? CharsetNaming::GetCodePage(charset) : kUtf8;
    if (codePage == kUtf8 || text.isEmpty()) return lend(text.getUtf8(), text.getSizeUtf8());
    DataBuffer converted;
    if (codePage != 0 &&
        EncodingConvert().EncConvert(kUtf8, codePage, reinterpret_cast<const unsigned char*>(text.getUtf8()),
                                     text.getSizeUtf8(), converted, log))
        return append(converted.getData2(), converted.getSize());
    log.LogDataSb("charset", charset);
    return failWith(log, "The text can't be written in the charset that its Content-Type names.");
}

bool RestBody::appendStream(ClsStream& stream, LogBase& log) {
    stream.returnLeftover();
    if (stream.hasSourceEnded()) return failWith(log, "The stream has been read to its end already.");
    for (int i = 0; i < m_segments.getSize(); ++i) {
        if (segmentAt(i).stream.get() == &stream) return failWith(log, "One stream can't be the body of two parts.");
    }
    Segment* const segment = openSegment();
    if (!segment) return false;
    segment->isPumped = stream.isFedByApplication();
    if (segment->isPumped && !stream.beginPump(log)) return failWith(log, "Stream is already running.");
    segment->stream = ClsRef<ClsStream>::sharing(&stream);
    segment->streamSize = stream.getStreamSize();
    return true;
}

// ---- Asking ----

int64_t RestBody::size() const {
    int64_t total = 0;
    for (int i = 0; i < m_segments.getSize(); ++i) {
        const Segment& segment = segmentAt(i);
        if (segment.streamSize < 0 || segment.streamSize > INT64_MAX - UINT32_MAX - total) return -1;
        total += segment.bytes.getSize() + segment.streamSize;
    }
    return total;
}

bool RestBody::hasStream() const { return isPresent() && segmentAt(0).stream; }

const DataBuffer& RestBody::bytes() const { return isPresent() ? segmentAt(0).bytes : m_nothing; }

// ---- Sending ----

// The piece that completes the announced size is given out only when the stream has ended there.
bool RestBody::readStream(Segment& segment, SocketParams& params, LogBase& log) {
    m_hasReadStream = segment.wasRead = true;
    do {
        const unsigned int before = segment.piece.getSize();
        if (!segment.stream->cls_readBytes(segment.piece, true, m_idleTimeoutMs, segment.ended, params, log))
            return failWith(log, "Failed to read the stream of the request body.");
        if (segment.piece.getSize() == before && !segment.ended)
            return failWith(log, "The stream of the request body has given nothing in time.");
        segment.numRead += segment.piece.getSize() - before;
    } while (segment.numRead == segment.streamSize && !segment.ended);
    const bool isWrong = segment.ended ? segment.numRead != segment.streamSize : segment.numRead > segment.streamSize;
    if (segment.streamSize < 0 || !isWrong) return true;
    log.LogDataInt64("announcedSize", segment.streamSize);
    return failWith(log, "The stream of the request body doesn't have the size that it announced.");
}

bool RestBody::readAhead(SocketParams& params, LogBase& log) {
    return !hasStream() || segmentAt(0).wasRead || readStream(segmentAt(0), params, log);
}

bool RestBody::writePiece(const DataBuffer& piece, _zvOutput& out, SocketParams& params, LogBase& log) {
    if (!chunked || piece.empty()) return out.writeDb(piece, params, log);
    StringBuffer sizeLine;
    sizeLine.appendHex(piece.getSize(), true, 0);
    m_chunk.clear();
    return m_chunk.append(sizeLine) && m_chunk.appendStr("\r\n") && m_chunk.append(piece) &&
           m_chunk.appendStr("\r\n") && out.writeDb(m_chunk, params, log);
}

bool RestBody::writeStream(Segment& segment, _zvOutput& out, SocketParams& params, LogBase& log) {
    while (writePiece(segment.piece, out, params, log)) {
        segment.piece.clear();
        if (segment.ended) return true;
        if (!readStream(segment, params, log)) break;
    }
    return false;
}

bool RestBody::writeBody(_zvOutput& out, SocketParams& params, LogBase& log) {
    for (int i = 0; i < m_segments.getSize(); ++i) {
        Segment& segment = segmentAt(i);
        if (!writePiece(segment.bytes, out, params, log) || (segment.stream && !writeStream(segment, out, params, log)))
            return false;
    }
    return !chunked || out.writeString("0\r\n\r\n", params, log);
}

bool RestBody::loadIntoMemory(SocketParams& params, LogBase& log) {
    if (!hasStream()) return true;
    DataBuffer all;
    OutputDataBuffer sink(&all);
    chunked = false;
    if (!writeBody(sink, params, log)) return false;
    m_segments.removeAllObjects();
    Segment* const segment = openSegment();
    if (segment) segment->bytes.takeData(all);
    return segment != nullptr;
}
