/*
 * Keeps one certificate as DER and answers questions about it from slices of that. loadX509DerAlt
 * empties the object, then has take() copy a certificate into m_der and set m_fields to its parts;
 * from a PKCS #7 list, takeFirstOfList keeps the first and can hand the certificates to a
 * repository. The getters read m_fields, so without a loaded certificate they find empty slices.
 * The relations at the end compare names, key ids and serial numbers; of these, just isRoot may
 * also check a signature.
 */
#include "pki/x509/ZelvaneX509.h"

#include <iterator>
#include <new>

#include "asn1/Asn1.h"
#include "asn1/BerSliceXml.h"
#include "asn1/DistinguishedName.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/strings/XString.h"
#include "core/time/ZelvaneSysTime.h"
#include "crypto/hash/_zvHash.h"
#include "pki/store/SystemCerts.h"
#include "pki/x509/X509Oids.h"

// Certificate ::= SEQUENCE {
//     SEQUENCE { [0] version, serial, algorithm, issuer, validity, subject, key, [1], [2], [3] extensions },
//     algorithm, BIT STRING }

ZelvaneX509* ZelvaneX509::createNewX509() { return new (std::nothrow) ZelvaneX509; }

// ---- Loading ----

bool ZelvaneX509::take(const BerSlice& certificate, LogBase& log) {
    // The five are algorithm, issuer, validity, subject and key; find() counts from 0, so the
    // fifth is asked for with 4.
    constexpr int kNumSequences = 5;  // requests and revocation lists have fewer
    if (!certificate.is(BerSlice::kSequence) || certificate.numParts() != 3 ||
        !certificate.part(0).find(BerSlice::kSequence, kNumSequences - 1) ||
        !certificate.part(1).is(BerSlice::kSequence) || !certificate.part(2).is(BerSlice::kBitString))
        return failWith(log, "This is not an X.509 certificate.");
    // m_der has to be empty before this, which loadX509DerAlt sees to; otherwise the fields below
    // would be read from the older certificate.
    if (!certificate.appendTo(m_der)) return false;

    Fields& f = m_fields;
    f.signedPart = BerSlice(m_der).first();
    f.algorithm = f.signedPart.next();
    f.signature = f.algorithm.next();
    f.version = f.signedPart.first().as(BerSlice::constructedTag(0)).first();
    // The version's INTEGER lies inside [0], so the first one at this level is the serial number.
    f.serial = f.signedPart.find(BerSlice::kInteger);
    BerSlice* const sequences[] = {&f.innerAlgorithm, &f.issuer, &f.validity, &f.subject, &f.keyInfo};
    size_t found = 0;
    // Counting the SEQUENCEs alone makes up for the optional version: the issuer is the fourth
    // part with it and the third without, but the second SEQUENCE either way.
    for (const BerSlice& field : f.signedPart) {
        if (field.is(BerSlice::kSequence) && found < std::size(sequences)) *sequences[found++] = field;
    }
    f.extensions = f.signedPart.find(BerSlice::constructedTag(3)).find(BerSlice::kSequence);
    return true;
}

// SEQUENCE { type, [0] SEQUENCE { version, digests, content, [0] certificates, … } }
bool ZelvaneX509::takeFirstOfList(const BerSlice& contentInfo, SystemCerts* repository, LogBase& log) {
    const BerSlice list = contentInfo.find(BerSlice::constructedTag(0)).first().find(BerSlice::constructedTag(0));
    if (!list) return failWith(log, "Unrecognized PKCS7 cert format.");
    if (log.m_verboseLogging) log.LogDataLong("numPkcs7Certs", list.numParts());
    for (const BerSlice& certificate : list) {
        if (log.m_verboseLogging) log.LogInfo("Loading PKCS7 (p7b) certificate...");
        // A list may hold other forms of certificate under their own tags, which are passed over.
        // The first certificate goes to the repository like the rest.
        if (!repository || !certificate.is(BerSlice::kSequence)) continue;
        DataBuffer der;
        der.borrowData(certificate.data(), certificate.size());
        repository->addCertDer(der, log);
    }
    const bool ok = take(list.find(BerSlice::kSequence), log);
    if (log.m_verboseLogging) log.LogDataBool("success", ok);
    return ok;
}

bool ZelvaneX509::loadX509DerAlt(const unsigned char* data, unsigned int n, SystemCerts* repository, LogBase& log) {
    LogContextExitor context(log, "loadX509DerAlt");
    DataBuffer previous;  // the data may lie in it
    previous.swapData(m_der);
    // From here on the former certificate is gone, also when the new data is refused.
    m_fields = Fields();
    const BerSlice root(data, n);
    if (!root.isWellFormed()) return failWith(log, "The data is no certificate, or has been cut off.");
    // A PKCS #7 wrapper begins with the OID of its content type, a certificate with the SEQUENCE
    // of its signed part.
    return root.first().is(BerSlice::kOid) ? takeFirstOfList(root, repository, log) : take(root, log);
}

bool ZelvaneX509::loadX509Der(const DataBuffer& der, LogBase& log) {
    LogContextExitor context(log, "loadX509Der");
    return loadX509DerAlt(der.getData2(), der.getSize(), nullptr, log);
}

// ---- Hashes ----

bool ZelvaneX509::get_Sha1Thumbprint(DataBuffer& out) const {
    out.clear();
    if (!m_der.empty()) _zvHash::doHash(m_der.getData2(), m_der.getSize(), _zvHash::idSha1, out);
    return !out.empty();
}

bool ZelvaneX509::get_Sha1ThumbprintX(XString& out) const {
    DataBuffer digest;
    return get_Sha1Thumbprint(digest) && out.appendHexDataNoWS(digest.getData2(), static_cast<int>(digest.getSize()));
}

// Unlike the thumbprint, which covers the whole DER, this is the hash of the signed part alone,
// the octets that the issuer signs.
bool ZelvaneX509::getCertHash(int hashId, DataBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "getCertHash");
    out.clear();
    if (!m_fields.signedPart) return failWith(log, "Failed to get certificate DER.");
    _zvHash::doHash(m_fields.signedPart.data(), m_fields.signedPart.size(), hashId, out);
    return !out.empty();
}

// ---- Fields ----

static bool getAlgorithm(const BerSlice& algorithm, XString& out) {
    out.clear();
    return algorithm.first().getOid(out.getUtf8Sb_rw());
}

// Gives the algorithm inside the signed part, and get_SignatureAlgorithm the one beside it; the
// octets of the signature come from get_SignatureValue.
bool ZelvaneX509::get_Signature(XString& out) const { return getAlgorithm(m_fields.innerAlgorithm, out); }
bool ZelvaneX509::get_SignatureAlgorithm(XString& out) const { return getAlgorithm(m_fields.algorithm, out); }
bool ZelvaneX509::get_PublicKeyAlgorithm(XString& out) const { return getAlgorithm(m_fields.keyInfo.first(), out); }

bool ZelvaneX509::get_SignatureValue(DataBuffer& out) const {
    out.clear();
    return m_fields.signature.getBits(out);
}

bool ZelvaneX509::get_Version(XString& out) const {
    out.clear();
    uint32_t version;
    // Versions are stored from 0, so a stored 2 gives 3.
    return m_fields.version.getUint32(version) && out.appendInt64(int64_t{version} + 1);
}

// Appends, so out must be empty unless a prefix is wanted; get_SubjectSerial empties it first.
bool ZelvaneX509::get_SerialNumber(XString& out) const { return m_fields.serial.appendContentHex(out.getUtf8Sb_rw()); }

bool ZelvaneX509::get_SubjectSerial(XString& out) const {
    out.clear();
    return get_SerialNumber(out);
}

bool ZelvaneX509::get_Valid_To_or_From_UTC(Bound which, ZelvaneSysTime& out, LogBase& log) const {
    const BerSlice bound = m_fields.validity.part(which == kFrom ? 0 : 1);
    if (!bound) return failWith(log, "Failed to get X509 certificate Valid-From date/timme");
    if (bound.getTime(out)) return true;
    log.LogError("Unexpected date/time content.");
    logAsXml("dateTimeXml", m_fields.validity, log);
    return false;
}

bool ZelvaneX509::isCertExpired(LogBase& log) const {
    ZelvaneSysTime from, to, now;
    // A certificate whose dates can't be read counts as expired. So does one that isn't valid yet;
    // the two bounds themselves still belong to the valid time.
    if (!get_Valid_To_or_From_UTC(kFrom, from, log) || !get_Valid_To_or_From_UTC(kTo, to, log)) return true;
    now.getCurrentGmt();
    return now.toUnixTime_gmt64() > to.toUnixTime_gmt64() || now.toUnixTime_gmt64() < from.toUnixTime_gmt64();
}

// ---- Names ----

bool ZelvaneX509::getDN(Whose whose, NameForm form, XString& out, LogBase& log, int mode) const {
    LogContextExitor context(log, "dn_getDN");
    DistinguishedName::nameToText(name(whose), form == kLabelled, mode, out.getUtf8Sb_rw(), log);
    return bool(name(whose));
}

bool ZelvaneX509::getDN_reverseOrder(Whose whose, NameForm form, int mode, XString& out, LogBase& log) const {
    LogContextExitor context(log, "dn_getDN_reverseOrder");
    DistinguishedName::nameToReversedText(name(whose), form == kLabelled, mode, out.getUtf8Sb_rw(), log);
    return bool(name(whose));
}

bool ZelvaneX509::getDnJson(Whose whose, StringBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "getDnJson");
    DistinguishedName::appendNameJson(name(whose), 0, out, log);
    return bool(name(whose));
}

Asn1* ZelvaneX509::getDnAsn(Whose whose, LogBase& log) const {
    const BerSlice& dn = name(whose);
    unsigned int consumed;
    return dn ? Asn1::DecodeToAsn(dn.data(), dn.size(), consumed, log) : nullptr;
}

bool ZelvaneX509::get_IssuerValue(const char* oid, XString& out, LogBase& log) const {
    if (!m_fields.issuer) log.LogError("Cannot get certificate issuer value (1)");
    return DistinguishedName::getNameValue(m_fields.issuer, oid, out.getUtf8Sb_rw());
}

bool ZelvaneX509::get_SubjectValue(const char* oid, XString& out, LogBase& log) const {
    if (!m_fields.subject) log.LogError("Navigation to the certificate subject failed.");
    return DistinguishedName::getNameValue(m_fields.subject, oid, out.getUtf8Sb_rw());
}

// ---- Relations by name ----

bool ZelvaneX509::isIssuerSelf(LogBase& log) const {
    // Without a subject there is nothing to compare, and two missing names must not pass for equal
    // ones.
    if (!m_fields.subject) return false;
    if (m_fields.subject.equals(m_fields.issuer)) return true;
    // The octets can differ where the text doesn't, for instance with PrintableString in one name
    // and UTF8String in the other.
    StringBuffer subject, issuer;
    DistinguishedName::nameToText(m_fields.subject, false, 0, subject, log);
    DistinguishedName::nameToText(m_fields.issuer, false, 0, issuer, log);
    return subject.equals(issuer);
}

bool ZelvaneX509::isRoot(LogBase& log) const {
    const BerSlice issuersKey = authorityKeyId(), ownKey = extension(X509Oids::kSubjectKeyId);
    LogNull quiet(log);
    // The names come first, then the key ids if both are there, and the costly signature only when
    // the ids disagree. That check gets a quiet log, as its failure is just an answer here.
    return isIssuerSelf(log) &&
           (!issuersKey || !ownKey || issuersKey.contentEquals(ownKey.content(), ownKey.contentSize()) ||
            isSignedBy(*this, quiet));  // `openssl x509 -signkey` keeps the former issuer's key id
}

bool ZelvaneX509::isIssuedBy(const ZelvaneX509& candidate, LogBase& log) const {
    StringBuffer authorityId, subjectId;
    // When both ids are there they decide alone, for and against, and no name is looked at;
    // findPathFault compares the names for itself.
    if (getAuthorityKeyIdentifier(authorityId, log) && candidate.getSubjectKeyIdentifier(subjectId, log))
        return authorityId.equals(subjectId);
    XString wanted, found;
    // An issuer name with a serial number attribute needs a candidate with the same one; without
    // it, this sets no condition.
    if (get_IssuerSerial(wanted, log) &&
        !(candidate.get_SubjectValue(X509Oids::kSerialNumberAttribute, found, log) && wanted.equalsX(found)))
        return false;
    // Without a common name, only the whole name tells one issuer from another.
    if (get_IssuerCN(wanted, log)) return candidate.get_SubjectCN(found, log) && wanted.equalsX(found);
    return getDN(kIssuer, kValuesOnly, wanted, log) && candidate.getDN(kSubject, kValuesOnly, found, log) &&
           wanted.equalsX(found);
}

bool ZelvaneX509::matchesIssuerCnAndSerial(const char* issuerCN, const char* serialHex, LogBase& log) const {
    StringBuffer wanted(serialHex), serial;
    wanted.canonicalizeHexString();
    // The serial number is compared first and without regard to the case of its hex digits; the
    // common name has to agree too.
    if (!m_fields.serial.appendContentHex(serial) || !serial.equalsIgnoreCase(wanted)) return false;
    XString cn;
    get_IssuerCN(cn, log);
    return cn.getUtf8Sb().equals(issuerCN);
}
