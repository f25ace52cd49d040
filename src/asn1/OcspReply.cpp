/*
 * Reads an OCSP response into a JSON object and answers its status, or -1 when it can't be read.
 * The outer structure holds the status and an octet string, whose content is DER again and is
 * decoded separately. From this inner structure come the responder, the time and one entry for
 * each certificate. ReplyWriter puts the values at their JSON paths and takes null for a missing
 * node, so gaps in the inner structure become empty strings and don't stop the reading.
 */
#include "asn1/Asn1Owner.h"
#include "asn1/Der.h"
#include "core/buffers/DataBuffer.h"
#include "core/codings/ContentCoding.h"
#include "core/log/LogBase.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "crypto/hash/_zvHash.h"
#include "json/ClsJsonObject.h"

// OCSPResponse ::= SEQUENCE { status ENUMERATED, [0] SEQUENCE { type OBJECT IDENTIFIER, response OCTET STRING } }
// The response of the one type that is in use is a BasicOCSPResponse (RFC 6960).

namespace {

// The first part of a class and tag, from an index on.
const Asn1* findPart(const Asn1* node, int asnClass, unsigned int tag, int from = 0) {
    for (int i = from; node && i < node->numAsnParts(); ++i) {
        const Asn1* part = node->getAsnPart(i);
        // The tag alone isn't enough: [2] and a universal INTEGER both have the number 2. A null
        // node has no parts to search and gives null.
        if (part->getClass() == asnClass && part->getTag() == tag) return part;
    }
    return nullptr;
}

void logReply(const char* name, const DataBuffer& reply, LogBase& log) {
    constexpr unsigned int kMostLogged = 7999;
    // Larger replies are left out of the log, even the verbose one.
    if (log.m_verboseLogging && reply.getSize() <= kMostLogged) log.LogDataBase64Db(name, reply);
}

// Writes values into the JSON object; what is missing is empty there.
class ReplyWriter {
  public:
    explicit ReplyWriter(ClsJsonObject& json) : m_json(json) {}

    void text(const char* path, const char* value) { m_json.updateString(path, value, m_log); }
    void number(const char* path, int value) { m_json.updateInt(path, value, m_log); }
    void time(const char* path, const Asn1* node) {
        StringBuffer value;
        DataBuffer content;
        // The octets of a time are characters already, so they are taken as they stand, without
        // conversion.
        if (node && node->getAsnContent(content)) value.append(content);
        text(path, value.getString());
    }
    void encoded(const char* path, const Asn1* node, const char* encoding, LogBase* log = nullptr) {
        StringBuffer value;
        DataBuffer content;
        if (node && node->getAsnContent(content)) content.encodeDB(encoding, value);
        text(path, value.getString());
        // The log gets the last part of the path as the name, "serialNumber" for
        // "response.cert[i].serialNumber", so a path that is logged must contain a dot.
        if (log) log->LogDataSb(strrchr(path, '.') + 1, value);
    }

  private:
    ClsJsonObject& m_json;
    // Swallows what the JSON object reports about the updates.
    LogNull m_log;
};

// { { hash algorithm, name hash, key hash, serial number }, status, thisUpdate, [0] nextUpdate, [1] extensions }
void writeSingleResponse(const Asn1& response, ReplyWriter& out, LogBase& log) {
    LogContextExitor context(log, "SingleResponse");
    const Asn1* id = response.getAsnPart(0);
    StringBuffer oid, hashName;
    if (const Asn1* algorithm = asnPartOf(asnPartOf(id, 0), 0)) algorithm->GetOid(oid);
    out.text("response.cert[i].hashOid", oid.getString());
    const int hashId = _zvHash::oidToHashAlg(oid);
    // Left out for an algorithm that isn't known, while its identifier has been written in any
    // case.
    if (hashId && _zvHash::hashName(hashId, hashName)) out.text("response.cert[i].hashAlg", hashName.getString());
    out.encoded("response.cert[i].issuerNameHash", asnPartOf(id, 1), "base64", &log);
    out.encoded("response.cert[i].issuerKeyHash", asnPartOf(id, 2), "base64", &log);
    out.encoded("response.cert[i].serialNumber", asnPartOf(id, 3), "hex", &log);

    constexpr unsigned int kRevoked = 1;
    const Asn1* status = response.getAsnPart(1);
    // The status is a choice, told apart by its context tag: 0 is good, 1 revoked and 2 unknown.
    // The tag number itself is what goes into the JSON.
    if (status && status->getClass() == Asn1::kContextSpecific) {
        log.LogDataUint32("certStatus", status->getTag());
        out.number("response.cert[i].status", static_cast<int>(status->getTag()));
        if (status->getTag() == kRevoked) {
            out.time("response.cert[i].revocationTime", status->getAsnPart(0));
            StringBuffer reason;
            // The reason is optional and sits inside a tag of its own. It is written as text, so a
            // missing one is empty and can't be mistaken for reason 0.
            if (const Asn1* code = asnPartOf(status->getAsnPart(1), 0)) reason.append(code->asnIntValue());
            out.text("response.cert[i].revocationReason", reason.getString());
        }
    }
    out.time("response.cert[i].thisUpdate", response.getAsnPart(2));
    // The search starts at 3, behind the certificate's id, its status and thisUpdate. From 0 it
    // would find the status "good" at index 1, which is tagged [0] as well.
    out.time("response.cert[i].nextUpdate", asnPartOf(findPart(&response, Asn1::kContextSpecific, 0, 3), 0));
}

// { { [0] version, responder, producedAt, SEQUENCE OF responses }, signature algorithm, signature, [0] certificates }
void writeBasicResponse(const Asn1& basic, ClsJsonObject& json, ReplyWriter& out, LogBase& log) {
    const Asn1* data = basic.getAsnPart(0);
    // The optional version in front shifts the positions, so the parts are found by tag: [2] is a
    // responder given by key hash, [1] one given by name.
    if (const Asn1* keyHash = findPart(data, Asn1::kContextSpecific, 2)) {
        out.text("response.responderIdChoice", "KeyHash");
        out.encoded("response.responderKeyHash", asnPartOf(keyHash, 0), "base64");
    } else if (findPart(data, Asn1::kContextSpecific, 1)) {
        out.text("response.responderIdChoice", "Name");
    }
    out.time("response.dateTime", findPart(data, Asn1::kUniversal, Asn1::kGeneralizedTime));
    // A responder's name is a sequence too, but it lies inside [1], so the first universal one at
    // this level is the list of responses.
    const Asn1* responses = findPart(data, Asn1::kUniversal, Asn1::kSequence);
    for (int i = 0; responses && i < responses->numAsnParts(); ++i) {
        // Sets the index that "cert[i]" stands for in the paths, so it must come before the entry
        // is written.
        json.put_I(i);
        writeSingleResponse(*responses->getAsnPart(i), out, log);
    }
}

}  // namespace

int Der::parseOcspReply(const DataBuffer& reply, ClsJsonObject& json, LogBase& log) {
    LogContextExitor context(log, "parseOcspReply");
    constexpr int kUnauthorized = 6, kUnreadable = -1;
    auto fail = [&log](const char* message) {
        log.LogError(message);
        return kUnreadable;
    };
    // Comes before any check, so a failure can't leave values of an earlier reply behind.
    json.clear(log);
    if (reply.empty()) return fail("Invalid OCSP reply (empty)");
    logReply("ocspReply", reply, log);
    unsigned int consumed;
    const Asn1Owner outer(Asn1::DecodeToAsn(reply.getData2(), reply.getSize(), consumed, log));
    if (!outer) return fail("Invalid OCSP reply (invalid ASN.1)");

    const Asn1* status = findPart(outer.get(), Asn1::kUniversal, Asn1::kEnumerated);
    if (!status) return fail("Failed to parse outer ASN.1");
    // The defined values go from 0 to 6, so a single octet is enough.
    if (status->getContentSize() != 1) return fail("Invalid OCSPResponseStatus");
    ReplyWriter out(json);
    const int value = static_cast<int>(status->asnIntValue());
    out.number("responseStatus", value);
    // Ends before the response bytes are looked for, with responseStatus as the only value in the
    // JSON.
    if (value == kUnauthorized) return value;

    const Asn1* response = asnPartOf(findPart(outer.get(), Asn1::kContextSpecific, 0), 0);
    const Asn1 *type = asnPartOf(response, 0), *bytes = asnPartOf(response, 1);
    StringBuffer typeOid;
    DataBuffer basic;
    // From here on a failure gives -1, but responseStatus stays in the JSON object.
    if (!type || !bytes || !type->GetOid(typeOid) || !bytes->getAsnContent(basic))
        return fail("Failed to parse outer ASN.1");
    out.text("responseTypeOid", typeOid.getString());
    if (typeOid.equals("1.3.6.1.5.5.7.48.1.1")) out.text("responseTypeName", "ocspBasic");
    logReply("innerResponse", basic, log);
    // The octet string's content is a complete DER structure, so it needs a tree and an owner of
    // its own.
    const Asn1Owner inner(Asn1::DecodeToAsn(basic.getData2(), basic.getSize(), consumed, log));
    if (!inner) return fail("Invalid inner OCSP reply (invalid ASN.1)");
    writeBasicResponse(*inner, json, out, log);
    log.LogDataLong("retval", value);
    return value;
}
