#pragma once

#include "core/containers/ExtPtrArray.h"
#include "http/connection/HttpConnectionRc.h"

class ClsStream;
class MimeHeader;

// The body of one REST request: bytes and streams in a row. It can be written once if it has a stream, else any number
// of times.
class RestBody : public HttpBodySource {
  public:
    explicit RestBody(int idleTimeoutMs);  // how long a stream may give nothing; 0: for ever

    // ---- Putting it together ----
    void clear() { m_segments.removeAllObjects(); }
    bool append(const void* data, unsigned int n);
    bool lend(const void* data, unsigned int n);  // the same, for bytes that outlive the body
    // In the charset that the Content-Type of `fields` names, else in UTF-8. The text must outlive the body.
    bool appendText(const XString& text, const MimeHeader& fields, LogBase& log);
    // Holds a reference while the body lives. False for a stream that has been read to its end. Where the application
    // writes the stream itself, another thread can do so from now on.
    bool appendStream(ClsStream& stream, LogBase& log);

    // ---- Asking ----
    bool isPresent() const { return m_segments.getSize() > 0; }  // an empty body is, too
    int64_t size() const;                                        // -1 when a stream doesn't tell
    bool hasStream() const;
    bool hasReadStream() const { return m_hasReadStream; }
    const DataBuffer& bytes() const;  // all of a body without streams

    // ---- Sending ----
    bool loadIntoMemory(SocketParams& params, LogBase& log);  // it has no stream afterwards
    // So that a stream that fails at once does so before anything is sent.
    bool readAhead(SocketParams& params, LogBase& log);
    // After a failure the server has got less than a whole body, and can't take it for one: either the last chunk or
    // the last of the announced bytes is missing.
    bool writeBody(_zvOutput& out, SocketParams& params, LogBase& log) override;

    bool chunked = false;  // to be set, with the header field, before the body is written

  private:
    class Segment;

    Segment& segmentAt(int i) const;
    Segment* openSegment();
    bool readStream(Segment& segment, SocketParams& params, LogBase& log);
    bool writeStream(Segment& segment, _zvOutput& out, SocketParams& params, LogBase& log);
    bool writePiece(const DataBuffer& piece, _zvOutput& out, SocketParams& params, LogBase& log);

    const unsigned int m_idleTimeoutMs;
    ExtPtrArray m_segments;
    DataBuffer m_chunk;
    const DataBuffer m_nothing{};
    bool m_hasReadStream = false;
};
