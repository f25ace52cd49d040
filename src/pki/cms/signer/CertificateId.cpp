/*
 * Turns the identifier of a signer or recipient into texts to search with, and builds the form
 * with issuer and serial number from a certificate. The tag [0] selects the key identifier, which
 * must not be empty; anything else has to be a sequence.
 */
#include "pki/cms/signer/CertificateId.h"

#include "asn1/Asn1Build.h"
#include "asn1/DistinguishedName.h"
#include "core/codings/ContentCoding.h"
#include "pki/cms/DerFrame.h"
#include "pki/x509/ZelvaneX509.h"

bool CertificateId::load(const BerSlice& identifier, LogBase& log) {
    if (identifier.isContext(0)) {
        DataBuffer keyId;
        return identifier.getOctets(keyId) && !keyId.empty() &&
               ContentCoding::encodeBase64_noCrLf(keyId.getData2(), keyId.getSize(), subjectKeyId);
    }
    const BerSlice issuer = identifier.as(BerSlice::kSequence).first().as(BerSlice::kSequence);
    // The serial number follows the issuer, and without it loading fails. The results for the two
    // issuer texts aren't checked, so a name without a common name still loads.
    if (!issuer.next().as(BerSlice::kInteger).appendContentHex(serialNumber)) return false;
    DistinguishedName::getNameValue(issuer, "2.5.4.3", issuerCN);
    DistinguishedName::nameToText(issuer, false, 0, issuerDN, log);
    return true;
}

Asn1* CertificateId::createIssuerAndSerialNumber(const ZelvaneX509& cert) {
    return sequenceOf({asnCopyOf(cert.issuerName()), asnCopyOf(cert.serialNumber())});
}
