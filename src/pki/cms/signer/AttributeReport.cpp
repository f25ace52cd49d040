/*
 * Puts one attribute of a signer, or the contents of a time stamp, into a JSON report. Both
 * attribute reports take the first value and add a name from the table; a signed attribute is then
 * decoded by its identifier, an unsigned one by the type of its value. The small put helpers check
 * the type or the result of reading first and put nothing when it doesn't fit. So a damaged or
 * absent part costs its own member, and the rest of the report still appears.
 */
#include "pki/cms/signer/AttributeReport.h"

#include "asn1/Asn1.h"
#include "asn1/Der.h"
#include "core/log/LogNull.h"
#include "crypto/hash/_zvHash.h"
#include "pki/cms/CmsOid.h"
#include "pki/cms/JsonReport.h"
#include "pki/cms/signer/SignerInfo.h"
#include "pki/cms/timestamp/TstInfo.h"

namespace {

// An identifier that isn't listed is reported without a name. putName goes through all the rows,
// so each identifier should be here once.
constexpr struct {
    const char* oid;
    const char* name;
} kNames[] = {
    {CmsOid::kContentType, "contentType"},
    {CmsOid::kMessageDigest, "messageDigest"},
    {CmsOid::kSigningTime, "signingTime"},
    {CmsOid::kPolicyId, "policyId"},
    {CmsOid::kSigningCertificateV2, "signingCertificateV2"},
    {CmsOid::kSigningCertificate, "signingCertificate"},
    {"1.2.840.113549.1.9.2", "unstructuredName"},
    {CmsOid::kTimestampToken, "timestampToken"},
    {"1.2.840.113549.1.9.16.2.48", "archiveTimestampV2"},
    {"0.4.0.1733.2.4", "archiveTimestampV3"},
    {"1.2.840.113549.1.9.16.2.21", "certificateRefs"},
    {"1.2.840.113549.1.9.16.2.22", "revocationRefs"},
    {"1.2.840.113549.1.9.16.2.23", "certValues"},
    {"1.2.840.113549.1.9.16.2.24", "revocationValues"},
    {"1.2.840.113549.1.9.16.2.25", "escTimeStamp"},
    {"1.2.840.113549.1.9.16.2.26", "certCRLTimestamp"},
    {"1.2.840.113549.1.9.16.2.27", "archiveTimeStamp"},
    {"1.3.6.1.4.1.311.88.2.2", "capicomDocumentDescription"},
    {"1.2.840.113549.1.9.16.2.7", "contentIdentifier"},
    {"1.2.840.113549.1.9.16.2.16", "commitmentType"},
    {"1.2.840.113549.1.9.16.2.17", "signerLocation"},
    {"1.2.840.113549.1.9.16.2.18", "signerAttr"},
    {"1.2.840.113549.1.9.16.2.19", "otherSigCert"},
    {"1.2.840.113549.1.9.16.2.20", "contentTimeStamp"},
    {"1.2.840.113549.1.9.6", "counterSignature"},
    {CmsOid::kContentHint, "contentHint"},
    {"0.4.0.1733.2.1", "mimeType"},
    {"1.2.840.113549.1.9.20", "friendlyName"},
    {"2.5.4.36", "userCertificate"},
    {"2.5.4.5", "serialNumber"},
    {"1.2.840.113549.1.9.16.2.10", "contentReference"},
};

void putName(const StringBuffer& oid, const JsonReport& report) {
    for (const auto& row : kNames) {
        if (oid.equals(row.oid)) report.put("name", row.name);
    }
}

void putOid(const char* name, const BerSlice& oid, const JsonReport& report) {
    StringBuffer text;
    if (oid.getOid(text)) report.put(name, text.getString());
}

void putText(const char* name, const BerSlice& string, const JsonReport& report) {
    StringBuffer text;
    if (string.getText(text)) report.putUnlessEmpty(name, text);
}

void putOctets(const char* name, const BerSlice& octets, const JsonReport& report) {
    // Only the content goes out, without the tag and length octets.
    if (octets.is(BerSlice::kOctetString)) report.putBase64(name, octets.content(), octets.contentSize());
}

// "SHA256"; the identifier itself for a hash that we don't have.
StringBuffer hashNameOf(const BerSlice& oid) {
    StringBuffer name;
    oid.getOid(name);
    // Zero means a hash that isn't known, and the dotted identifier stays. If there was no
    // identifier either, the name is empty, and putUnlessEmpty leaves the member out.
    if (const int hashId = _zvHash::oidToHashAlg(name)) {
        name.clear();
        _zvHash::hashNameNoHyphen(hashId, name);
    }
    return name;
}

void putPolicy(const BerSlice& policy, const JsonReport& report) {
    // A policy is a sequence of its identifier, then a sequence of hash algorithm and digest, then
    // optionally the qualifiers. The algorithm is a sequence too, so its identifier is two steps
    // down from the hash. Of the qualifiers, the first one is looked at, and it counts only if it
    // is a URI.
    const BerSlice hash = policy.part(1), qualifier = policy.part(2).first();
    putOid("id", policy.first(), report);
    report.putUnlessEmpty("hashAlg", hashNameOf(hash.first().first()));
    putOctets("hash", hash.part(1), report);
    if (qualifier.first().isOid(CmsOid::kPolicyUri)) putText("uri", qualifier.part(1), report);
}

// Under the name, and with the content, that it has in the XML form of Der.
void putAsInXml(const BerSlice& value, const JsonReport& report) {
    DataBuffer der;
    der.borrowData(value.data(), value.size());
    StringBuffer xml, name, content;
    LogNull silent;
    if (!Der::der_to_xml(der, true, true, xml, nullptr, silent)) return;
    // The name of the outermost element starts after its opening bracket. From <ia5>abc</ia5> come
    // the name ia5 and the content abc, which are reported as "value": "abc"; other types keep
    // their element name as the member.
    name.captureAlphaNum(xml.getString() + 1);
    if (xml.getBetween(">", "<", content)) {
        // Entities are decoded only after the cut. Decoded earlier, a &lt; in the text would
        // become a bracket and end the content too soon.
        content.decodePreDefinedXmlEntities(0);
        content.trim2();
    }
    report.put(name.equals("ia5") ? "value" : name.getString(), content.getString());
}

}  // namespace

void reportSignedAttribute(const CmsAttribute& attribute, const JsonReport& report) {
    const BerSlice value = attribute.values.first();
    putName(attribute.oid, report);
    if (attribute.oid.equals(CmsOid::kSigningTime)) {
        // The member promises a UTCTime, so the value is asked for as that type; a time of another
        // type must not go out under this name.
        putText("utctime", value.as(BerSlice::kUtcTime), report);
    } else if (attribute.oid.equals(CmsOid::kContentType)) {
        putOid("oid", value, report);
    } else if (attribute.oid.equals(CmsOid::kMessageDigest)) {
        putOctets("digest", value, report);
    } else if (attribute.oid.equals(CmsOid::kContentHint)) {
        // Both parts are found by type and not by position, because the text is optional and the
        // identifier comes first without it.
        putText("text", value.find(Asn1::kUtf8String), report);
        putOid("oid", value.find(BerSlice::kOid), report);
    } else if (attribute.oid.equals(CmsOid::kPolicyId)) {
        putPolicy(value, report);
    }
    // This comes in addition to the decoded members: a policyId has its id and hash and also the
    // whole value, header included. A content type, a digest or a signing time is no sequence and
    // has no "der".
    if (value.is(BerSlice::kSequence)) report.putBase64("der", value.data(), value.size());
}

void reportUnsignedAttribute(const CmsAttribute& attribute, const JsonReport& report) {
    const BerSlice value = attribute.values.first();
    putName(attribute.oid, report);
    // A sequence goes out whole, and any other value through its XML form. An attribute without a
    // value has at most its name in the report.
    if (value.is(BerSlice::kSequence)) {
        report.putBase64("der", value.data(), value.size());
    } else if (value) {
        putAsInXml(value, report);
    }
}

void reportTstInfo(const TstInfo& info, bool digestMatches, const JsonReport& report) {
    StringBuffer hashName = hashNameOf(info.imprintAlgorithm), serial;
    // The hash name is in lower case here, "sha256", while putPolicy reports the same hash as
    // "SHA256".
    hashName.toLowerCase();
    info.serialNumber.appendContentHex(serial);
    putOid("tstInfo.tsaPolicyId", info.policy, report);
    report.putUnlessEmpty("tstInfo.messageImprint.hashAlg", hashName);
    putOctets("tstInfo.messageImprint.digest", info.imprint, report);
    // The caller has compared the digests already. This member is put in either case, so false is
    // told apart from a part that couldn't be read.
    report.putBool("tstInfo.messageImprint.digestMatches", digestMatches);
    report.putUnlessEmpty("tstInfo.serialNumber", serial);
    putText("tstInfo.genTime", info.time, report);
}
