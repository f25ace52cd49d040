#include "pki/x509/PkiPath.h"

#include "asn1/Asn1Owner.h"
#include "asn1/BerSlice.h"
#include "core/buffers/DataBuffer.h"
#include "core/codings/ContentCoding.h"
#include "core/log/LogBase.h"

// The header is that of an OCTET STRING with another identifier, so that the certificates keep their very octets.
bool appendPkiPath(const DataBuffer& certificates, StringBuffer& out, LogBase& log) {
    if (certificates.empty()) return false;
    const Asn1Owner wrapper(Asn1::newOctetString(certificates.getData2(), certificates.getSize()));
    DataBuffer path;
    if (!wrapper || !wrapper->EncodeToDer(path, false, log)) {
        return failWith(log, "Failed to wrap certs in ASN.1 Sequence.");
    }
    *path.getData2() = BerSlice::kSequence;
    return ContentCoding::encodeBase64_noCrLf(path.getData2(), path.getSize(), out);
}
