#pragma once

#include "net/tls/TlsWire.h"

class _zvPublicKey;

// A way to sign in a handshake. There is none with MD5 alone.
struct TlsSignatureScheme {
    enum Code : unsigned int {
        kRsaSha1 = 0x0201,
        kRsaSha256 = 0x0401,
        kRsaSha384 = 0x0501,
        kRsaSha512 = 0x0601,
        kPssSha256 = 0x0804,
        kPssSha384 = 0x0805,
        kPssSha512 = 0x0806,
        kPssKeySha256 = 0x0809,
        kPssKeySha384 = 0x080A,
        kPssKeySha512 = 0x080B,
        kEcdsaSha1 = 0x0203,
        kEcdsaSha256 = 0x0403,
        kEcdsaSha384 = 0x0503,
        kEcdsaSha512 = 0x0603
    };

    // Writes the list that a client offers.
    static void writeOffer(TlsWriter& writer);
    static const TlsSignatureScheme* find(unsigned int code);  // null when unknown
    // What versions before TLS 1.2 use, where the message names none.
    static const TlsSignatureScheme& impliedBy(int keyType);

    // Among those of a peer, in its order, but SHA-1 only when no other will do. Null when none fits the key.
    static const TlsSignatureScheme* choose(TlsBytes offered, const _zvPublicKey& key, unsigned int version);

    bool fits(const _zvPublicKey& key, unsigned int version) const;

    // These append.
    bool digest(TlsBytes data, DataBuffer& out) const;
    bool sign(const _zvPublicKey& key, TlsBytes digest, DataBuffer& signature, LogBase& log) const;
    bool verify(const _zvPublicKey& key, TlsBytes digest, TlsBytes signature, LogBase& log) const;

    unsigned int code;
    int keyType;  // of _zvPublicKey
    int hashId;   // of _zvHash
    bool isPss;
    unsigned int curveBits;    // TLS 1.3 ties ECDSA to one curve
    bool isForPssKey = false;  // only to sign with a key that makes no other signatures
};

// The end of a ServerKeyExchange, and all of a CertificateVerify.
struct TlsSignature {
    void read(TlsReader& reader, unsigned int version);
    void write(TlsWriter& writer, unsigned int version) const;
    // Null unless it is one that we offer and that goes with the key.
    const TlsSignatureScheme* schemeFor(const _zvPublicKey& key, unsigned int version) const;

    unsigned int code = 0;  // from TLS 1.2 on
    TlsBytes value;
};
