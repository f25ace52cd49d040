/*
 * Turns payloads into SSH binary packets and received bytes back into payloads. Outgoing, a
 * payload is compressed if that was agreed, then padded, numbered and either sealed by the cipher
 * or appended in the clear. Incoming, bytes gather in a queue; the length is read first, and once
 * the whole packet is there it is opened, stripped of its padding and inflated. Cipher, sequence
 * number and compression state run on from packet to packet, so packets must pass through in the
 * order of the wire, and the caller must keep threads apart.
 */
#include "ssh/transport/SshPackets.h"

#include "codec/deflate/InflateState.h"
#include "codec/deflate/ZelvaneDeflate.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/_zvOutput.h"
#include "crypto/ByteOrder.h"
#include "crypto/random/ZelvaneRand.h"
#include "ssh/kex/SshAlgorithms.h"
#include "ssh/transport/SshCipherState.h"

static constexpr unsigned int kLengthSize = 4, kLeastPadding = 4, kClearBlockSize = 8;
// The most that frame() can choose: 3 bytes are one too few and get a whole block more. It sizes
// the buffer on the stack there.
static constexpr unsigned int kMostPadding = kLeastPadding + SshCipherState::kBlockSize - 1;

static unsigned int blockSizeOf(const SshCipherState* cipher) {
    return cipher ? SshCipherState::kBlockSize : kClearBlockSize;
}

// What of a packet of that length must be whole blocks.
static unsigned int alignedPart(const SshCipherState* cipher, unsigned int length) {
    // A length that travels readable beside a cipher stays outside the blocks; otherwise its four
    // bytes count as part of the first block.
    return !cipher || cipher->hidesLength() ? kLengthSize + length : length;
}

SshPacketStream::SshPacketStream() = default;
SshPacketStream::~SshPacketStream() = default;

bool SshPacketStream::useKeys(const SshKeys& keys, bool restartsNumbering) {
    // Made before anything is replaced, so a failure leaves the old keys, numbering and
    // compression in force.
    std::unique_ptr<SshCipherState> cipher = SshCipherState::create(keys);
    if (!cipher) return false;
    m_cipher = std::move(cipher);
    m_compressesAtOnce = keys.suite.compression->begins == SshCompression::kAtOnce;
    m_compressesAfterLogin = keys.suite.compression->begins == SshCompression::kAfterLogin;
    // The next compressed packet then begins a new zlib stream.
    endCompression();
    if (restartsNumbering) m_sequenceNumber = 0;
    return true;
}

// ---- Sealing ----

SshPacketWriter::SshPacketWriter() { m_plain.m_secure = m_compressed.m_secure = true; }
SshPacketWriter::~SshPacketWriter() = default;

void SshPacketWriter::endCompression() { m_deflate.reset(); }

bool SshPacketWriter::seal(SshBytes head, SshBytes body, DataBuffer& out) {
    if (!isCompressed()) return frame(head, body, out);
    const bool sealed = compress(head, body) && frame(m_compressed, {}, out);
    // Reads the message type, so with compression `head` must have at least one byte. Channel data
    // is left until the next packet overwrites it, which spares the wiping of bulk traffic.
    if (head.data[0] != SshMessage::kChannelData) {  // it may have held a password
        m_plain.secureClear();
        m_compressed.secureClear();
    }
    return sealed;
}

bool SshPacketWriter::compress(SshBytes head, SshBytes body) {
    m_plain.clear();
    m_compressed.clear();
    // One deflate state serves all packets until the next keys. Whatever its start writes lands in
    // m_compressed ahead of the first packet's data, so the buffer is cleared before this.
    if (!m_deflate) {
        m_deflate.reset(ZelvaneDeflate::createZelvaneDeflate());
        if (!m_deflate || !m_deflate->zlibStartCompress(m_compressed)) return false;
    }
    LogNull quiet;
    return head.appendTo(m_plain) && body.appendTo(m_plain) &&
           m_deflate->zlibMoreCompress(m_plain, false, m_compressed, quiet, nullptr);
}

bool SshPacketWriter::drawPadding(unsigned char* out, unsigned int n) {
    constexpr unsigned int kDrawnAtOnce = 512;
    // Without a cipher the padding has 4 to 11 bytes, so one draw lasts for at least 46 packets.
    if (m_random.size() < n && !ZelvaneRand::randomBytes(kDrawnAtOnce, m_random.tail())) return false;
    memcpy(out, m_random.data(), n);
    m_random.consume(n);
    return true;
}

bool SshPacketWriter::frame(SshBytes head, SshBytes body, DataBuffer& out) {
    const unsigned int blockSize = blockSizeOf(m_cipher.get()), unpadded = 1 + head.size + body.size;
    // Example without a cipher: a payload of 10 bytes gives unpadded = 11, and 4 + 11 = 15 leaves
    // 1 byte to the next multiple of 8. That is below the least padding, so it becomes 9: the
    // length field says 20 and the packet has 24 bytes.
    unsigned int numPadding = blockSize - alignedPart(m_cipher.get(), unpadded) % blockSize;
    if (numPadding < kLeastPadding) numPadding += blockSize;
    unsigned char lengthBytes[kLengthSize], paddingBytes[kMostPadding];
    storeBe32(lengthBytes, unpadded + numPadding);
    if (!drawPadding(paddingBytes, numPadding)) return false;

    const unsigned char paddingSize = static_cast<unsigned char>(numPadding);
    const SshBytes length(lengthBytes, kLengthSize), second(&paddingSize, 1), padding(paddingBytes, numPadding);
    // Clear packets count too, since the number must match the peer's own count when the first
    // keys come into use.
    const unsigned int number = m_sequenceNumber++;
    if (m_cipher) return m_cipher->seal(number, length, {second, head, body, padding}, out);
    return length.appendTo(out) && second.appendTo(out) && head.appendTo(out) && body.appendTo(out) &&
           padding.appendTo(out);
}

// ---- Opening ----

SshPacketReader::SshPacketReader() = default;
SshPacketReader::~SshPacketReader() = default;

void SshPacketReader::endCompression() { m_inflate.reset(); }

// Keeps only the pointer, so the text must be a literal. Once set, it makes each later
// readPacket() fail at once.
SshPacketReader::Result SshPacketReader::fail(const char* text) {
    m_fault = text;
    return kFault;
}

SshPacketReader::Result SshPacketReader::readIdentification(StringBuffer& line) {
    constexpr unsigned int kMostBytes = 65536;
    while (!line.beginsWith("SSH-")) {
        line.clear();
        const void* const end = m_input.empty() ? nullptr : memchr(m_input.data(), '\n', m_input.size());
        const auto length =
            end ? static_cast<unsigned int>(static_cast<const unsigned char*>(end) - m_input.data()) : m_input.size();
        // Without a line end, `length` is all that has arrived, so a line that never ends meets
        // the limit as well.
        if (m_numSkipped + length > kMostBytes) return fail("The server sends no SSH identification.");
        if (!end) return kIncomplete;
        line.appendN(m_input.bytes().chars(), length);
        m_input.consume(length + 1);
        m_numSkipped += length + 1;
        // Kept for the log, where it can show what else answers at this port. If it is empty, the
        // next line takes its place.
        if (m_firstSkippedLine.getSize() == 0 && !line.beginsWith("SSH-")) {
            m_firstSkippedLine.setString(line);
            m_firstSkippedLine.trim2();
        }
    }
    if (line.lastChar() == '\r') line.shorten(1);
    if (line.beginsWith("SSH-2.0-") || line.beginsWith("SSH-1.99-")) return kWhole;
    return fail("The server doesn't speak SSH 2.");
}

SshPacketReader::Result SshPacketReader::readLength() {
    const bool isHidden = m_cipher && m_cipher->hidesLength();
    // May reach past what has arrived; nothing is read through it before the size check below.
    const SshBytes first(m_input.data(), isHidden ? SshCipherState::kBlockSize : kLengthSize);
    if (m_input.size() < first.size) return kIncomplete;
    m_packet.clear();
    const bool isRead = isHidden ? m_cipher->crypt(first, m_packet) : first.appendTo(m_packet);
    if (!isRead) return fail("Out of memory.");
    const unsigned int length = loadBe32(m_packet.getData2());
    // Bounds the length before anything waits or reserves memory for it. Without a cipher 12
    // passes, as 4 + 12 is a multiple of 8, and 13 fails. It also can't be 0, which in m_length
    // means unknown.
    if (length <= kLeastPadding || length > kLongestPacket ||
        alignedPart(m_cipher.get(), length) % blockSizeOf(m_cipher.get()))
        return fail("Invalid length of an SSH packet.");
    m_length = length;
    return kWhole;
}

SshPacketReader::Result SshPacketReader::openPacket() {
    const SshBytes sealed(m_input.data(), kLengthSize + m_length);
    const unsigned int total = sealed.size + (m_cipher ? m_cipher->tagSize() : 0);
    // Nothing is consumed yet and m_length stays set, so the next call resumes here and not at the
    // length.
    if (m_input.size() < total) return kIncomplete;
    // Reserved beforehand because a failure of open() below is reported as a wrong MAC.
    if (!m_packet.ensureBuffer(sealed.size)) return fail("Out of memory.");
    if (!m_cipher)
        m_packet.append(sealed.data + kLengthSize, m_length);
    else if (!m_cipher->open(m_sequenceNumber, sealed, m_packet))
        return fail("An SSH packet was changed on its way: its MAC is wrong.");
    m_input.consume(total);
    m_length = 0;
    ++m_sequenceNumber;
    return kWhole;
}

SshPacketReader::Result SshPacketReader::readPacket(SshBytes& payload) {
    if (m_fault) return kFault;
    Result result = m_length ? kWhole : readLength();
    if (result == kWhole) result = openPacket();
    if (result != kWhole) return result;

    // The length is above 4, so this can't wrap. A packet of 24 bytes has a rest of 19; with 9
    // bytes of padding the payload has 10.
    const unsigned int numPadding = m_packet.byteAt(kLengthSize), rest = m_packet.getSize() - kLengthSize - 1;
    if (numPadding < kLeastPadding || numPadding > rest) return fail("Invalid padding of an SSH packet.");
    payload = {m_packet.getData2() + kLengthSize + 1, rest - numPadding};
    if (isCompressed() && inflate(payload) == kFault) return kFault;
    return payload.size ? kWhole : fail("An SSH packet is empty.");
}

namespace {

// Stops a small packet from inflating without bound: a write that would pass kLongestPacket fails,
// and the inflating with it.
class PacketOutput : public _zvOutput {
  public:
    explicit PacketOutput(DataBuffer& out) : m_out(out) {}
    bool _writeBytes(const char* data, unsigned int n, _zvIoParams&, LogBase&) override {
        // Compared by subtraction, which can't wrap because m_out never grows past the limit.
        return n <= SshPacketStream::kLongestPacket - m_out.getSize() && m_out.append(data, n);
    }

  private:
    DataBuffer& m_out;
};

}  // namespace

SshPacketReader::Result SshPacketReader::inflate(SshBytes& payload) {
    // Kept from packet to packet, because later packets may refer back to data of earlier ones.
    if (!m_inflate) m_inflate.reset(new (std::nothrow) InflateState(InflateDecoder::kZlib));
    m_inflated.clear();
    PacketOutput output(m_inflated);
    _zvIoParams params;
    LogNull quiet;
    unsigned int left = 0;
    if (!m_inflate || !m_inflate->inflateBlock(payload.data, payload.size, left, output, params, quiet))
        return fail("A compressed SSH packet is damaged or too long.");
    payload = m_inflated;
    return kWhole;
}
