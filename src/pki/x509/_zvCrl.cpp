/*
 * Reads from the DER of a revocation list what names it: issuer, time of issue and number.
 * loadCrlDer takes a copy of the bytes into m_der, readFields walks the signed part over that
 * buffer, and readNumber finishes with the extensions. Both return a CrlError, which loadCrlDer
 * logs before it empties the object again, so the readers may stop halfway without tidying up.
 */
#include "pki/x509/_zvCrl.h"

#include "asn1/BerSliceXml.h"
#include "asn1/DistinguishedName.h"
#include "core/log/LogContextExitor.h"
#include "core/time/_zvDateParser.h"
#include "core/time/ZelvaneSysTime.h"
#include "pki/x509/X509Oids.h"
#include "pki/x509/ZelvaneX509.h"

// SEQUENCE { SEQUENCE { version OPTIONAL, algorithm, issuer, thisUpdate, nextUpdate OPTIONAL, revoked OPTIONAL,
//                       [0] extensions OPTIONAL }, algorithm, signature }

// What the log shows as "errorNum".
enum CrlError {
    // Success is -1 because 0 is already the number of an error.
    kNoError = -1,
    kNoSignedPart = 0,
    kNotDer = 1,
    kNotThreeParts = 3,
    kDamagedSignedPart = 4,
    kNoThisUpdate = 5,
    kNotATime = 6,
    kUnreadableTime = 8,
    kNoIssuer = 9,
    kUnreadableNumber = 19,
};

void _zvCrl::clear() {
    m_der.clearWithDeallocate();
    m_issuerName.clear();
    m_thisUpdate.clear();
    m_crlNumberDecimal.clear();
    m_crlNumber = 0;
}

int _zvCrl::readNumber(const BerSlice& extensions, LogBase& log) {
    logAsXml("sbExtensionsXml", extensions, log);
    const BerSlice octets = ZelvaneX509::findExtension(extensions.first(), X509Oids::kCrlNumber);
    // The number is an optional extension, so its absence is no error and gives "0", while
    // m_crlNumber keeps the 0 from clear().
    if (!octets) return m_crlNumberDecimal.append("0") ? kNoError : kUnreadableNumber;
    const BerSlice number = octets.encapsulated().as(BerSlice::kInteger);
    if (!number.appendContentDecimal(m_crlNumberDecimal)) return kUnreadableNumber;
    // Big-endian bytes are shifted in one by one: 01 02 gives 1 and then 1 * 256 + 2 = 258. With
    // more than four bytes the high ones fall out of the 32 bits; the decimal text is made from
    // the whole content.
    for (unsigned int i = 0; i < number.contentSize(); ++i) m_crlNumber = m_crlNumber << 8 | number.content()[i];
    return kNoError;
}

int _zvCrl::readFields(const BerSlice& list, LogBase& log) {
    if (!list) return kNotDer;
    if (list.numParts() != 3) return kNotThreeParts;
    const BerSlice signedPart = list.first().as(BerSlice::kSequence);
    if (!signedPart) return kNoSignedPart;
    if (signedPart.part(signedPart.numParts()).isDamaged()) return kDamagedSignedPart;
    // The issuer is the second SEQUENCE, index 1, after the algorithm. Searching by type makes the
    // optional version, an INTEGER, irrelevant to the position.
    const BerSlice issuer = signedPart.find(BerSlice::kSequence, 1), thisUpdate = issuer.next();
    if (!issuer) return kNoIssuer;
    if (!thisUpdate) return kNoThisUpdate;
    if (!thisUpdate.is(BerSlice::kUtcTime) && !thisUpdate.is(BerSlice::kGeneralizedTime)) return kNotATime;
    ZelvaneSysTime time;
    if (!thisUpdate.getTime(time)) return kUnreadableTime;
    _zvDateParser::SysTimeToRfc3339(time, false, true, m_thisUpdate, true);

    logAsXml("sbXml", issuer, log);
    DistinguishedName::nameToReversedText(issuer, true, 0, m_issuerName, log);
    log.LogDataSb("issuerName", m_issuerName);
    return readNumber(signedPart.find(BerSlice::constructedTag(0)), log);
}

bool _zvCrl::loadCrlDer(const DataBuffer& der, LogBase& log) {
    LogContextExitor context(log, "loadCrlDer");
    // Copied before clear(), because the caller may pass this object's own m_der, which clear()
    // empties.
    DataBuffer copy(der);
    clear();
    m_der.takeData(copy);
    const int error = readFields(BerSlice(m_der), log);
    if (error == kNoError) return true;
    log.LogError("Error decoding CRL ASN.1");
    log.LogDataLong("errorNum", error);
    clear();
    return false;
}
