#pragma once

#include <cstdint>

#include "core/buffers/DataBuffer.h"

// The frames of RFC 6455 as a client reads and writes them, without extensions and without a socket.

struct WebSocketFrame {
    enum Opcode { kContinuation = 0, kText = 1, kBinary = 2, kClose = 8, kPing = 9, kPong = 10 };
    enum Status { kProtocolError = 1002, kNoStatus = 1005, kBadText = 1007, kTooBig = 1009 };
    static constexpr unsigned int kLargestControl = 125;
    static bool isSendableStatus(int status);

    void clear();
    // Replaces `out` by the payload in whole characters. False when that is no UTF-8.
    bool getText(DataBuffer& out) const;
    int closeStatus() const;

    int opcode = kContinuation;
    bool isFinal = false;
    DataBuffer payload;
    // In a text message, a character that the end of a frame cuts belongs to the next frame. When an "é" (C3 A9) is cut
    // so, C3 is the last byte of one payload, whose numCarriedOut is 1, and the carriedIn of the next.
    DataBuffer carriedIn;
    unsigned int numCarriedOut = 0;
};

// Takes a server's bytes as they come, and gives checked frames.
class WebSocketFrameReader {
  public:
    enum Outcome { kFrame, kNeedsMore, kBroken };

    void reset();
    // The buffer to append received bytes to.
    DataBuffer& input();
    Outcome peek();  // judges the header alone
    Outcome next(WebSocketFrame& frame);

    // After kBroken.
    int failureStatus = 0;
    const char* failure = "";

  private:
    Outcome fail(int status, const char* reason);
    Outcome checkKind(unsigned char first, unsigned char second);
    Outcome checkText(WebSocketFrame& frame);
    Outcome checkClose(const WebSocketFrame& frame);

    DataBuffer m_bytes;
    unsigned int m_used = 0;
    unsigned int m_headerSize = 0, m_payloadSize = 0;  // of the next frame, as far as peek has seen
    int m_messageKind = 0;                             // the opcode of a message that isn't finished
    DataBuffer m_carried;                              // the carriedIn of the next frame
};

// Writes masked frames piece by piece.
class WebSocketFrameWriter {
  public:
    // The payload must stay until the last piece. False when there are no random bytes.
    bool begin(int opcode, bool isFinal, const void* payload, unsigned int size);
    // At most 256 KiB, good until the next call. Null when memory is short.
    const DataBuffer* nextPiece();
    bool isDone() const { return m_numLeft == 0 && m_header.empty(); }

  private:
    DataBuffer m_keys;  // not used yet
    unsigned char m_mask[8] = {};
    DataBuffer m_header;
    DataBuffer m_piece;
    const unsigned char* m_rest = nullptr;
    unsigned int m_numLeft = 0;
};
