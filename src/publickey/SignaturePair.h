#pragma once

class DataBuffer;

// The numbers r and s of a DSA or an ECDSA signature, big-endian, in bytes that the caller keeps. Certificates,
// messages and TLS have them in DER; XML, JOSE and tokens side by side, each at its full length.
struct SignaturePair {
    struct Number {
        const unsigned char* data = nullptr;
        unsigned int n = 0;
    };
    Number r, s;

    // Two halves of one length. False for none.
    bool readHalves(const unsigned char* rs, unsigned int n);
    // SEQUENCE { r, s }, exactly as appendDer writes it: a second way of writing a signature would pass for another
    // one.
    bool readDer(const unsigned char* der, unsigned int n);
    bool appendDer(DataBuffer& out) const;  // false when memory is short
};
