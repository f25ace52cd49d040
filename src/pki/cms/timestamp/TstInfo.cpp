/*
 * Finds the fields of a time stamp's signed content by their places in its DER, and compares the
 * imprint with a digest of given data.
 */
#include "pki/cms/timestamp/TstInfo.h"

#include "core/buffers/DataBuffer.h"
#include "core/strings/StringBuffer.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/hash/HashState.h"

TstInfo::TstInfo(const DataBuffer& der) {
    const BerSlice root = BerSlice(der).as(BerSlice::kSequence);
    const BerSlice messageImprint = root.part(2).as(BerSlice::kSequence);
    policy = root.part(1).as(BerSlice::kOid);
    // The algorithm is a SEQUENCE of its own, in which the OID comes first.
    imprintAlgorithm = messageImprint.first().first().as(BerSlice::kOid);
    imprint = messageImprint.part(1).as(BerSlice::kOctetString);
    serialNumber = root.part(3).as(BerSlice::kInteger);
    time = root.part(4).as(BerSlice::kGeneralizedTime);
    // The 2 is how many INTEGERs to skip, not an index: optional fields may stand in between.
    nonce = root.find(BerSlice::kInteger, 2);  // behind the version and the serial number
}

int TstInfo::imprintHashId() const {
    StringBuffer oid;
    return imprintAlgorithm.getOid(oid) ? _zvHash::oidToHashAlg(oid) : 0;
}

bool TstInfo::stamps(const DataBuffer& data) const {
    const int hashId = imprintHashId();
    // Without a known algorithm nothing can be compared, which counts as no match.
    if (!hashId) return false;
    Digest digest;
    _zvHash::doHash(data.getData2(), data.getSize(), hashId, digest);
    return imprint.contentEquals(digest, _zvHash::hashLen(hashId));
}
