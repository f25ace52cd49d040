#pragma once

// The cipher suites that the engine knows, and how the SslAllowedCiphers setting picks among them.

#include "net/tls/TlsWire.h"

struct HashAlgorithm;

struct TlsCipherSuite {
    enum KeyExchange { kRsa, kDheRsa, kEcdheRsa, kEcdheEcdsa, kTls13Only };
    enum Mode { kCbc, kGcm, kChaChaPoly, kStream };

    unsigned int id;
    const char* name;
    KeyExchange keyExchange;
    int cipher;  // of _zvCrypt
    unsigned int keyLength;
    Mode mode;
    const HashAlgorithm* macHash;  // null in the modes that authenticate
    const HashAlgorithm* prfHash;  // of TLS 1.2 and 1.3

    bool isAead() const { return !macHash; }
    bool isEcdhe() const { return keyExchange == kEcdheRsa || keyExchange == kEcdheEcdsa; }
    bool isBroken() const;  // DES and RC4: only for those who name them
    bool isWeak() const;    // these and triple DES
    bool fitsVersion(unsigned int version) const;
    int certificateKeyType() const;  // of _zvPublicKey; not for TLS 1.3
    unsigned int macLength() const;
    unsigned int blockSize() const;      // in the CBC mode
    unsigned int fixedIvLength() const;  // what the key block has for it; not for TLS 1.3
};

const TlsCipherSuite* findCipherSuite(unsigned int id);  // null when unknown

// What a value of SslAllowedCiphers allows: all that aren't broken, "best-practices", or a list of keywords and names
// of suites.
class TlsSuitePolicy {
  public:
    // The log's options TLS_NO_GCM, TLS_NO_DHE and TLS_NO_ECDHE act on what a client offers from a list.
    TlsSuitePolicy(const char* allowedCiphers, LogBase& log) : m_text(allowedCiphers), m_log(log) {}

    // Appends the two-byte ids that a hello of this version offers, the favourite first.
    void buildOffer(unsigned int helloVersion, DataBuffer& ids) const;
    bool offersEcdhe() const;

    struct ServerMeans {
        unsigned int version;
        int keyType;    // of the certificate
        bool canSign;   // in a way that the client takes
        bool hasCurve;  // that the client takes, and the same for the next
        bool hasDhGroup;
    };
    // Our favourite among those that the client offered and that can work. Null when there is none.
    const TlsCipherSuite* pickCipherSuite(TlsBytes offered, const ServerMeans& means) const;

  private:
    template <class Visitor>
    void forEachAllowed(Visitor visit) const;
    bool isList() const;

    const char* m_text;
    LogBase& m_log;
};

void logCipherSuites(TlsBytes offered, LogBase& log);

// No suite: a client that has this among its offer can renegotiate safely.
constexpr unsigned int kEmptyRenegotiationInfoScsv = 0x00FF;
