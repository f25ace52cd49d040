#pragma once

#include "asn1/BerSlice.h"

// What a time-stamp authority signs (RFC 3161), in data that the caller keeps. What it lacks is none.
struct TstInfo {
    TstInfo() = default;
    explicit TstInfo(const DataBuffer& der);
    explicit operator bool() const { return bool(imprint); }

    int imprintHashId() const;  // of _zvHash; 0 for one that we don't have
    bool stamps(const DataBuffer& data) const;

    BerSlice policy;
    BerSlice imprintAlgorithm;  // the OID
    BerSlice imprint;           // the OCTET STRING
    BerSlice serialNumber;
    BerSlice time;
    BerSlice nonce;
};
