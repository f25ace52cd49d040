#pragma once

#include "crypto/hash/HmacState.h"
#include "net/tls/TlsWire.h"

// The MAC of records under CBC and RC4: HMAC, or its forerunner of SSL 3.0. A pseudo-header has 13 bytes: sequence
// number, type, version and length.
class TlsRecordMac {
  public:
    TlsRecordMac(unsigned int version, const HashAlgorithm& hash, TlsBytes key);

    void calculateMac(const unsigned char* pseudoHeader, TlsBytes content, unsigned char* mac);

    // Checks a decrypted fragment: content, MAC and, with a block size, padding; it has room for the MAC and one byte
    // of that. The length in the pseudo-header is filled in. Bad padding and a bad MAC can't be told apart, by time
    // either.
    bool verify(unsigned char* pseudoHeader, TlsBytes plain, unsigned int blockSize, unsigned int& contentSize);

  private:
    unsigned int numBlocksHashed(unsigned int contentSize) const;

    const HashAlgorithm& m_hash;
    const bool m_isSsl3;
    HmacState m_hmac;
    HashState m_ssl3Inner, m_ssl3Outer;  // after the key and the pad
};

// The constants that SSL 3.0 hashes behind a secret.
enum Ssl3Pad : unsigned char { kSsl3InnerPad = 0x36, kSsl3OuterPad = 0x5C };
void addSsl3Secret(HashState& state, TlsBytes secret, Ssl3Pad pad);
