/*
 * Lists the signed attributes of one signer of a DER signature as JSON. getSignedAttributes walks
 * from the outer sequence through its [0] to SignedData, takes the signer by index and passes the
 * attributes to appendList, which writes the JSON by hand and looks up names in the table. The
 * result is appended to what the caller's string already has, and only after the whole list was
 * built.
 */
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"
#include "pki/cms/_clsCades.h"
#include "pki/cms/CmsOid.h"
#include "pki/cms/signer/SignerInfo.h"

namespace {

constexpr struct {
    const char* oid;
    const char* name;
} kNames[] = {
    {"1.2.840.113549.1.9.1", "Email Address"},
    {"1.2.840.113549.1.9.2", "PKCS8 Unstructured Name"},
    {CmsOid::kContentType, "Content Type"},
    {CmsOid::kMessageDigest, "Message Digest"},
    {CmsOid::kSigningTime, "Signing Time"},
    {"1.2.840.113549.1.9.6", "Counter Signature"},
    {"1.2.840.113549.1.9.7", "Challenge Password"},
    {"1.2.840.113549.1.9.8", "PKCS9 Unstructured Address"},
    {"1.2.840.113549.1.9.9", "Extended Certificate Attributes"},
    {"1.2.840.113549.1.9.13", "Signing Description"},
    {"1.2.840.113549.1.9.14", "PKCS9 Extension Request"},
    {CmsOid::kSmimeCapabilities, "S/MIME Capabilities"},
    {"1.2.840.113549.1.9.16", "S/MIME Object Identifier Registry"},
    {"1.2.840.113549.1.9.20", "Friendly Name"},
    {"1.2.840.113549.1.9.21", "Local Key ID"},
    {"1.2.840.113549.1.9.22", "Cert Types"},
    {"1.2.840.113549.1.9.23", "CRL Types"},
    {"1.2.840.113549.1.9.16.2.1", "Receipt Request"},
    {"1.2.840.113549.1.9.16.2.2", "Security Label"},
    {"1.2.840.113549.1.9.16.2.3", "ML Expansion History"},
    {CmsOid::kSigningCertificate, "Signing Certificate"},
    {CmsOid::kTimestampToken, "id-aa-timeStampToken"},
    {CmsOid::kSigningCertificateV2, "Signing Certificate V2"},
};

void appendList(const BerSlice& attributes, StringBuffer& json) {
    json.append("{\r\n  \"signedAttributes\": [");
    // The first separator has no comma. It changes only after an attribute was written, so one
    // that is skipped for an unreadable identifier leaves no stray comma.
    const char* separator = "\r\n";
    for (const BerSlice& attribute : attributes) {
        StringBuffer oid;
        if (!attribute.first().getOid(oid)) continue;
        json.append3(separator, "    {\r\n      \"oid\": \"", oid.getString());
        // The string of the identifier is still open here. A matching row closes it and opens the
        // name, and the append after the loop closes whichever is open: 1.2.840.113549.1.9.3 gets
        // the name "Content Type", an unknown identifier gets no name. There is no break, so an
        // identifier must stand in the table only once.
        for (const auto& row : kNames) {
            if (oid.equals(row.oid)) json.append2("\",\r\n      \"name\": \"", row.name);
        }
        json.append("\"\r\n    }");
        separator = ",\r\n";
    }
    json.append("\r\n  ]\r\n}");
}

}  // namespace

bool _clsCades::getSignedAttributes(int signerIndex, const ClsBinData& der, ClsStringBuilder& out, LogBase& log) {
    LogContextExitor context(log, "getSignedAttributes");
    const BerSlice root(der.m_data);
    if (!root) return failWith(log, "Failed to decode DER.");
    if (!root.is(BerSlice::kSequence)) return failWith(log, "Expected PKCS7 to begin with a sequence tag.");
    const BerSlice signedData = root.find(BerSlice::constructedTag(0)).find(BerSlice::kSequence);
    if (!signedData) return failWith(log, "Failed to find XML path to SignedData");

    // The signers are the last part of SignedData, whether or not the optional certificates and
    // revocation lists stand before them, so they are counted from the end.
    const BerSlice signers = signedData.part(signedData.numParts() - 1), signer = signers.part(signerIndex);
    log.LogDataLong("numSigners", signers.numParts());
    if (!signer) {
        log.LogError("signerIndex out of range");
        log.LogDataLong("signerIndex", signerIndex);
        return false;
    }
    if (!signer.part(3)) {
        log.LogInfo("No authenticated attributes");
        return out.m_str.appendUtf8("{}");
    }
    StringBuffer json;
    // Part 3 follows the version, the signer's identifier and the digest algorithm. Without signed
    // attributes the signature algorithm stands there, so the tag [0] is asked for.
    appendList(signer.part(3).as(BerSlice::constructedTag(0)), json);
    // The appends to json aren't checked one by one; this one question answers for them all.
    return !json.isIncomplete() && out.m_str.appendSbUtf8(json);
}
