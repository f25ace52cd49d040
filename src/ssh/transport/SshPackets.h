#pragma once

#include <memory>

#include "core/strings/StringBuffer.h"
#include "ssh/transport/SshByteQueue.h"

class InflateState;
class SshCipherState;
class ZelvaneDeflate;
struct SshKeys;

// The binary packets of RFC 4253: one class seals them, one opens them. Bytes in, bytes out, and no locks.

// What both directions keep.
class SshPacketStream {
  public:
    static constexpr unsigned int kLongestPacket = 263168;

    // The next packet is the first under these keys. A strict exchange numbers the packets anew.
    bool useKeys(const SshKeys& keys, bool restartsNumbering);
    // Compression that was agreed for the time after the login begins with the next packet.
    void noteLogin() { m_loggedIn = true; }

    unsigned int sequenceNumber() const { return m_sequenceNumber; }  // of the next packet

  protected:
    SshPacketStream();
    virtual ~SshPacketStream();

    bool isCompressed() const { return m_compressesAtOnce || (m_compressesAfterLogin && m_loggedIn); }
    virtual void endCompression() = 0;

    std::unique_ptr<SshCipherState> m_cipher;  // null before the first keys
    unsigned int m_sequenceNumber = 0;

  private:
    bool m_compressesAtOnce = false, m_compressesAfterLogin = false, m_loggedIn = false;
};

class SshPacketWriter : public SshPacketStream {
  public:
    SshPacketWriter();
    ~SshPacketWriter() override;

    // Appends the packet whose payload is `head` and `body`. After a failure the stream is broken.
    bool seal(SshBytes head, SshBytes body, DataBuffer& out);

  private:
    void endCompression() override;
    bool compress(SshBytes head, SshBytes body);
    bool frame(SshBytes head, SshBytes body, DataBuffer& out);
    bool drawPadding(unsigned char* out, unsigned int n);

    std::unique_ptr<ZelvaneDeflate> m_deflate;
    DataBuffer m_plain, m_compressed;
    SshByteQueue m_random;  // drawn ahead, for the padding of many packets
};

class SshPacketReader : public SshPacketStream {
  public:
    enum Result { kWhole, kIncomplete, kFault };

    SshPacketReader();
    ~SshPacketReader() override;

    // Where the bytes from the server go.
    DataBuffer& input() { return m_input.tail(); }

    // The server's first line, without its end. Lines before it are skipped.
    Result readIdentification(StringBuffer& line);
    const StringBuffer& firstSkippedLine() const { return m_firstSkippedLine; }
    // The payload is checked, has one byte at least, and is good until the next call.
    Result readPacket(SshBytes& payload);

    const char* fault() const { return m_fault; }  // after kFault nothing more can be read

  private:
    Result fail(const char* text);
    void endCompression() override;
    // Once a packet: it may decrypt the first block, which moves the cipher on. m_length tells that it was called.
    Result readLength();
    Result openPacket();
    Result inflate(SshBytes& payload);

    SshByteQueue m_input;
    unsigned int m_numSkipped = 0;
    StringBuffer m_firstSkippedLine;
    unsigned int m_length = 0;  // of the packet that has begun; 0 until that is known
    DataBuffer m_packet;        // in the clear, from its length on
    std::unique_ptr<InflateState> m_inflate;
    DataBuffer m_inflated;
    const char* m_fault = nullptr;
};
