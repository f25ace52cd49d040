/*
 * Turns a server's bytes into checked frames and a client's payloads into masked ones, without
 * touching a socket. For reading, the caller appends bytes to input() and calls next() until it no
 * longer gives kNeedsMore; peek() does the header's part of that and can be repeated. The reader
 * remembers the kind of an unfinished message and the bytes of a cut character, so frames must
 * pass through it in order. For writing, begin() prepares header and mask, and nextPiece() is
 * called until isDone().
 */
#include "http/websocket/WebSocketFrames.h"

#include <algorithm>

#include "core/text/_zvUtf.h"
#include "core/text/CodePages.h"
#include "core/text/WholeCharacters.h"
#include "crypto/random/ZelvaneRand.h"

namespace {

// The first header byte holds the final bit, the reserved bits and the opcode, the second the mask
// bit and the length: 81 05 begins a final text frame of 5 bytes.
constexpr unsigned char kFinalBit = 0x80, kReservedBits = 0x70, kOpcodeBits = 0x0F, kMaskBit = 0x80, kLengthBits = 0x7F;
constexpr unsigned char kLengthIn2Bytes = 126, kLengthIn8Bytes = 127;
constexpr unsigned int kMaskSize = 4;

}  // namespace

// Used for statuses in both directions. 1005 is among those left out because it stands for a Close
// without a status and never travels in a frame.
bool WebSocketFrame::isSendableStatus(int status) {
    return status >= 1000 && status <= 4999 && !(status >= 1004 && status <= 1006) && status != 1015;
}

void WebSocketFrame::clear() {
    opcode = kContinuation;
    isFinal = false;
    payload.clear();
    carriedIn.clear();
    numCarriedOut = 0;
}

// With "€" (E2 82 AC) spread over three frames, the second has E2 carried in, 82 as its payload
// and 2 bytes carried out, so its text is empty; the third gives the whole character. False also
// when memory is short.
bool WebSocketFrame::getText(DataBuffer& out) const {
    out.clear();
    if (!out.append(carriedIn) || !out.append(payload)) return false;
    out.shorten(numCarriedOut);
    return _zvUtf::isWellFormedUtf8(out.getData2(), out.getSize());
}

int WebSocketFrame::closeStatus() const {
    // The high byte comes first: 03 E8 is 3 * 256 + 232 = 1000. A single byte counts as no status.
    return payload.getSize() < 2 ? int{kNoStatus} : payload.byteAt(0) << 8 | payload.byteAt(1);
}

// ---- Reading ----

void WebSocketFrameReader::reset() {
    m_bytes.clearWithDeallocate();
    m_carried.clear();
    m_used = m_headerSize = m_payloadSize = 0;
    m_messageKind = 0;
}

DataBuffer& WebSocketFrameReader::input() {
    constexpr unsigned int kMostOnTrust = 16 << 20;
    // Frames already taken are removed only here, not in next(). Pointers into the buffer don't
    // outlive this call.
    if (m_used == m_bytes.getSize()) {
        m_bytes.clear();
    } else {
        m_bytes.removeHead(m_used);
    }
    m_used = 0;
    // The length is only the server's claim, so at most 16 MiB are reserved for it in advance. A
    // larger frame makes the buffer grow as its bytes really arrive.
    m_bytes.ensureBuffer(std::min(m_headerSize + m_payloadSize, kMostOnTrust));
    return m_bytes;
}

WebSocketFrameReader::Outcome WebSocketFrameReader::fail(int status, const char* reason) {
    failureStatus = status;
    failure = reason;
    return kBroken;
}

WebSocketFrameReader::Outcome WebSocketFrameReader::checkKind(unsigned char first, unsigned char second) {
    const auto refuse = [this](const char* reason) { return fail(WebSocketFrame::kProtocolError, reason); };
    const int opcode = first & kOpcodeBits;
    const bool isControl = opcode >= WebSocketFrame::kClose;
    if (second & kMaskBit) return refuse("The server has masked a frame.");
    if (first & kReservedBits) return refuse("A frame has a reserved bit set.");
    // Opcodes 3 to 7 fail against kBinary, 11 to 15 against kPong.
    if (opcode > (isControl ? WebSocketFrame::kPong : WebSocketFrame::kBinary))
        return refuse("A frame has a reserved opcode.");
    // The mask bit has been ruled out above, so second is the bare length. The marks 126 and 127
    // for longer lengths are over 125 too.
    if (isControl && (!(first & kFinalBit) || second > WebSocketFrame::kLargestControl))
        return refuse("A control frame is too long, or isn't final.");
    // Control frames may come between the frames of a message, so the rules on its order don't
    // apply to them.
    if (isControl) return kFrame;
    const bool continues = opcode == WebSocketFrame::kContinuation, isInside = m_messageKind != 0;
    if (isInside && !continues) return refuse("A message begins inside another one.");
    if (!isInside && continues) return refuse("A frame continues no message.");
    return kFrame;
}

WebSocketFrameReader::Outcome WebSocketFrameReader::peek() {
    const unsigned int available = m_bytes.getSize() - m_used;
    m_headerSize = m_payloadSize = 0;
    if (available < 2) return kNeedsMore;
    const unsigned char* const header = m_bytes.getData2() + m_used;
    if (checkKind(header[0], header[1]) == kBroken) return kBroken;
    uint64_t length = header[1] & kLengthBits;
    m_headerSize = 2;
    if (length == kLengthIn2Bytes) m_headerSize += 2;
    if (length == kLengthIn8Bytes) m_headerSize += 8;
    if (available < m_headerSize) return kNeedsMore;
    // 126 and 127 only say where the length is, and must not be mixed into it. After 126, the
    // bytes 01 2C give 1 * 256 + 44 = 300.
    if (m_headerSize > 2) length = 0;
    for (unsigned int i = 2; i < m_headerSize; ++i) length = length << 8 | header[i];
    // Tested while the length still has 64 bits. Below this limit, header and payload together fit
    // an unsigned int.
    if (length > INT32_MAX) return fail(WebSocketFrame::kTooBig, "A frame is too large.");
    m_payloadSize = static_cast<unsigned int>(length);
    return available - m_headerSize < m_payloadSize ? kNeedsMore : kFrame;
}

WebSocketFrameReader::Outcome WebSocketFrameReader::checkText(WebSocketFrame& frame) {
    frame.carriedIn.takeData(m_carried);
    DataBuffer joined;  // only where a character was cut: most payloads are looked at in their place
    if (!frame.carriedIn.empty() && !(joined.append(frame.carriedIn) && joined.append(frame.payload)))
        return fail(WebSocketFrame::kTooBig, "A frame is too large for the memory.");
    const DataBuffer& text = joined.empty() ? frame.payload : joined;
    // No later frame can complete a character after the final one, so there everything counts as
    // whole, and a cut character fails the UTF-8 check.
    const unsigned int whole = frame.isFinal ? text.getSize() : wholeCharacters(text.getData2(), text.getSize(), kUtf8);
    frame.numCarriedOut = text.getSize() - whole;
    if (!m_carried.append(text.getDataAt2(whole), frame.numCarriedOut))
        return fail(WebSocketFrame::kTooBig, "A frame is too large for the memory.");
    if (_zvUtf::isWellFormedUtf8(text.getData2(), whole)) return kFrame;
    return fail(WebSocketFrame::kBadText, "A text message is no UTF-8.");
}

WebSocketFrameReader::Outcome WebSocketFrameReader::checkClose(const WebSocketFrame& frame) {
    if (frame.payload.empty()) return kFrame;
    // A payload of one byte fails here, as closeStatus gives 1005 for it.
    if (!WebSocketFrame::isSendableStatus(frame.closeStatus()))
        return fail(WebSocketFrame::kProtocolError, "A Close frame has no valid status.");
    if (_zvUtf::isWellFormedUtf8(frame.payload.getDataAt2(2), frame.payload.getSize() - 2)) return kFrame;
    return fail(WebSocketFrame::kBadText, "The reason in a Close frame is no UTF-8.");
}

WebSocketFrameReader::Outcome WebSocketFrameReader::next(WebSocketFrame& frame) {
    frame.clear();
    if (const Outcome outcome = peek(); outcome != kFrame) return outcome;
    const unsigned char* const header = m_bytes.getData2() + m_used;
    frame.opcode = header[0] & kOpcodeBits;
    frame.isFinal = header[0] & kFinalBit;
    // Copied out, because input() later moves or drops the bytes in the buffer.
    if (!frame.payload.append(header + m_headerSize, m_payloadSize))
        return fail(WebSocketFrame::kTooBig, "A frame is too large for the memory.");
    m_used += m_headerSize + m_payloadSize;
    m_headerSize = m_payloadSize = 0;
    if (frame.opcode >= WebSocketFrame::kClose)
        return frame.opcode == WebSocketFrame::kClose ? checkClose(frame) : kFrame;
    // A continuation takes the kind of its message: a text frame that isn't final and a final
    // continuation both count as text, and m_messageKind goes from 1 back to 0.
    const int kind = m_messageKind ? m_messageKind : frame.opcode;
    m_messageKind = frame.isFinal ? 0 : kind;
    return kind == WebSocketFrame::kText ? checkText(frame) : kFrame;
}

// ---- Writing ----

bool WebSocketFrameWriter::begin(int opcode, bool isFinal, const void* payload, unsigned int size) {
    constexpr unsigned int kKeysAtOnce = 1024;
    if (m_keys.getSize() < kMaskSize && !ZelvaneRand::randomBytes(kKeysAtOnce, m_keys)) return false;
    // The four key bytes are written twice, so that nextPiece can mask eight bytes at a time. They
    // then leave m_keys, and no key serves two frames; 1024 bytes last for 256.
    for (unsigned int i = 0; i < sizeof m_mask; ++i) m_mask[i] = m_keys.byteAt(m_keys.getSize() - 1 - i % kMaskSize);
    m_keys.shorten(kMaskSize);

    m_header.clear();
    m_header.appendChar(static_cast<unsigned char>((isFinal ? kFinalBit : 0) | opcode));
    // The shortest form is used: 5 bytes give 85, 300 give FE 01 2C, and 70000 give FF with eight
    // length bytes.
    if (size < kLengthIn2Bytes) {
        m_header.appendChar(static_cast<unsigned char>(kMaskBit | size));
    } else if (size <= UINT16_MAX) {
        m_header.appendChar(kMaskBit | kLengthIn2Bytes);
        m_header.appendUint16_be(size);
    } else {
        m_header.appendChar(kMaskBit | kLengthIn8Bytes);
        m_header.appendInt64_be(size);
    }
    m_rest = static_cast<const unsigned char*>(payload);
    m_numLeft = size;
    return m_header.append(m_mask, kMaskSize) && !m_header.isIncomplete();
}

const DataBuffer* WebSocketFrameWriter::nextPiece() {
    // A payload of 600000 bytes goes out in pieces of 262128, 262128 and 75744. As 262128 is
    // divisible by 4, each piece starts again at the mask's first byte.
    constexpr unsigned int kMostPayload = 256 * 1024 - 16;  // a multiple of the mask's size, with room for the header
    const unsigned int n = std::min(m_numLeft, kMostPayload);
    m_piece.clear();
    unsigned char* const to = m_piece.append(m_header) ? m_piece.getAppendPtr(n) : nullptr;
    if (!to) return nullptr;
    // Later pieces carry payload alone, and isDone needs the header to be gone.
    m_header.clear();
    uint64_t mask, word;
    // Copying with memcpy keeps the mask's bytes in their order on any processor, and the payload
    // needs no alignment.
    memcpy(&mask, m_mask, sizeof mask);
    const unsigned char* const from = m_rest;
    unsigned int i = 0;
    for (; i + sizeof word <= n; i += sizeof word) {
        memcpy(&word, from + i, sizeof word);
        word ^= mask;
        memcpy(to + i, &word, sizeof word);
    }
    // i is a multiple of 8 here, so the mask goes on in step: with 13 bytes, the last five take
    // its bytes 0, 1, 2, 3 and 0.
    for (; i < n; ++i) to[i] = from[i] ^ m_mask[i % kMaskSize];
    m_piece.addToSize(n);
    m_rest += n;
    m_numLeft -= n;
    return &m_piece;
}
