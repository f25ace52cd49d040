#pragma once

#include "core/strings/StringBuffer.h"

class Asn1;
class BerSlice;
class ZelvaneX509;

// How a signer or a recipient names his certificate: by issuer and serial number, or by key identifier. The texts are
// those that a repository is searched with; the ones of the other form are empty.
struct CertificateId {
    bool load(const BerSlice& identifier, LogBase& log);
    // The first form, in the certificate's own octets. The node is the caller's; null means failure.
    static Asn1* createIssuerAndSerialNumber(const ZelvaneX509& cert);

    StringBuffer serialNumber;  // hexadecimal, with the sign octet where there is one
    StringBuffer issuerCN;
    StringBuffer issuerDN;      // without tags
    StringBuffer subjectKeyId;  // base64
};
