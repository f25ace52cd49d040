#pragma once

#include <cstdint>
#include <memory>

#include "crypto/cipher/_zvCryptContext.h"
#include "crypto/cipher/_zvSymSettings.h"
#include "net/tls/TlsCipherSuites.h"

class TlsRecordMac;

constexpr unsigned int kTlsHeaderSize = 5;

struct TlsTrafficKeys {
    TlsBytes macKey, key, iv;
};

// The protection of one direction of a connection: its keys and its sequence number, with the version and the suite
// that they were made for. It is keyed once; a record sets only its nonce. One thread at a time.
class TlsSecurityParams {
  public:
    enum Direction { kSealing, kOpening };
    // A record is at most so much longer than its content when we seal it.
    static constexpr unsigned int kMostOverhead = kTlsHeaderSize + 16 + 48 + 16;

    // Null when memory is short.
    static std::unique_ptr<TlsSecurityParams> create(unsigned int version, const TlsCipherSuite& suite,
                                                     const TlsTrafficKeys& keys, Direction direction, LogBase& log);
    ~TlsSecurityParams();

    // Appends a whole record.
    bool sealRecord(TlsContent type, TlsBytes content, DataBuffer& out, LogBase& log);
    // Appends the content of a whole record; after a failure `out` is as it was.
    TlsAlert openRecord(TlsBytes record, TlsContent& type, DataBuffer& out, LogBase& log);

    // For records that were sealed and of which no byte left. False where the cipher's state has moved on with them.
    bool takeBack(unsigned int numRecords);

    unsigned int version() const { return m_version; }
    // Whether the end of each record is the next one's vector, so that a record begins with what others have seen.
    bool chainsRecords() const { return m_suite.mode == TlsCipherSuite::kCbc && m_version < kTls11; }
    uint64_t sequenceNumber() const { return m_seqNum; }

  private:
    static constexpr unsigned int kNonceSize = 12, kTagSize = 16, kPseudoHeaderSize = 13;

    TlsSecurityParams(unsigned int version, const TlsCipherSuite& suite);

    bool hasExplicitIv() const { return m_suite.mode == TlsCipherSuite::kCbc && m_version >= kTls11; }
    unsigned int explicitNonceSize() const {
        return m_suite.mode == TlsCipherSuite::kGcm && m_version < kTls13 ? 8 : 0;
    }
    void makePseudoHeader(const unsigned char* header, unsigned int length, unsigned char* out) const;
    bool beginAead(const unsigned char* header, unsigned int length, const unsigned char* explicitNonce, LogBase& log);
    bool encrypt(TlsBytes plain, DataBuffer& out, LogBase& log);
    bool decrypt(TlsBytes sealed, DataBuffer& out, LogBase& log);

    unsigned int sealedSize(unsigned int contentSize) const;
    bool sealAead(const unsigned char* header, TlsContent type, TlsBytes content, DataBuffer& out, LogBase& log);
    bool sealWithMac(const unsigned char* header, TlsBytes content, DataBuffer& out, LogBase& log);
    TlsAlert openAead(const unsigned char* header, TlsBytes fragment, DataBuffer& out, LogBase& log);
    TlsAlert openWithMac(const unsigned char* header, TlsBytes fragment, DataBuffer& out, LogBase& log);

    const unsigned int m_version;
    const TlsCipherSuite& m_suite;
    uint64_t m_seqNum = 0;
    unsigned char m_fixedIv[kNonceSize] = {};
    std::unique_ptr<_zvCrypt> m_crypt;
    std::unique_ptr<TlsRecordMac> m_mac;  // null in the modes that authenticate
    _zvCryptContext m_context;
    _zvSymSettings m_settings;
};
