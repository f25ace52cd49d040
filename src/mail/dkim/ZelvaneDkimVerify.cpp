/*
 * Checks one signature field of a message and writes what it finds into a JSON report. A verifier
 * object is made for each call: it parses the message, finds the field by its index and splits it
 * into tags. Reading the common tags comes first, since it finds the public key and the algorithm
 * that the later steps use. The DKIM and DomainKeys paths then rebuild the digest by their own
 * rules and share the RSA check. A "verified" member is written once the signature has been
 * judged; errors before that return false without one.
 */
#include <algorithm>
#include <charconv>

#include "core/buffers/DataBuffer.h"
#include "core/codings/ContentCoding.h"
#include "core/containers/_zvHashMap.h"
#include "core/log/LogContextExitor.h"
#include "crypto/hash/_zvHash.h"
#include "mail/dkim/DkimDigests.h"
#include "mail/dkim/ZelvaneDkim.h"
#include "mime/header/MimeParser.h"
#include "net/dns/ZelvaneResolve.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/rsa/Rsa2.h"

using namespace mimetext;
using dkim::Canon;

int ZelvaneDkim::countSignatures(Scheme scheme, const DataBuffer& message) {
    return DkimMessage(message).count(fieldName(scheme));
}

void ZelvaneDkim::keyName(const StringBuffer& selector, const StringBuffer& domain, StringBuffer& out) {
    out.setString(selector);
    // Selector "s1" and domain "example.com" give "s1._domainkey.example.com"; with an empty
    // selector it is "_domainkey.example.com".
    out.append2(selector.getSize() ? "._domainkey." : "_domainkey.", domain.getString());
}

bool ZelvaneDkim::lookUpKey(const StringBuffer& name, StringBuffer& base64, LogBase& log) {
    StringBuffer record;
    if (!zv_dkimLookup(name, record, log)) {
        log.LogError("Failed to DNS lookup public key.");
        log.LogDataSb("fullDomain", name);
        return false;
    }
    log.LogDataSb("dnsText", record);
    // The tag is a view into `record`, so it has to be copied out before the return. A record
    // without p= leaves `base64` empty.
    return assign(base64, TagList(textOf(record))["p"]);
}

namespace {

// Of one signature field.
class Verifier {
  public:
    Verifier(ZelvaneDkim::Scheme scheme, int index, const DataBuffer& bytes, StringBuffer& report, LogBase& log)
        : m_fieldName(ZelvaneDkim::fieldName(scheme)),
          m_message(bytes),
          m_field(m_message.nth(m_fieldName, index)),
          m_tags(m_field ? m_field->value() : Text("")),
          m_report(report),
          m_reportStart(report.getSize()),
          m_log(log) {}

    bool readCommonTags(const _zvHashMap& keys);
    bool verifyDkim();
    bool verifyDomainKeys();

  private:
    bool fail(const char* before, const char* fieldName = "", const char* after = "");
    void report(const char* name, Text value);
    bool conclude(bool verified);
    bool findKey(const _zvHashMap& keys);
    bool meetsDkimRules();
    bool bodyHashFits(Text body, int hashId);
    bool verifyBytes(const DataBuffer& digest, int hashId);

    const char* const m_fieldName;
    const DkimMessage m_message;
    const DkimMessage::Field* const m_field;
    const TagList m_tags;
    StringBuffer& m_report;
    const unsigned int m_reportStart;
    LogBase& m_log;
    StringBuffer m_algorithm;
    _zvPublicKey m_fetchedKey;
    const _zvPublicKey* m_key = nullptr;
};

bool Verifier::fail(const char* before, const char* fieldName, const char* after) {
    StringBuffer text;
    text.append3(before, fieldName, after);
    return failWith(m_log, text.getString());
}

void Verifier::report(const char* name, Text value) {
    StringBuffer text;
    append(text, value);
    m_log.LogDataSb(name, text);
    // The first argument tells whether this run has added a member already. Text that was in the
    // report before doesn't count, so joining the two is up to the caller.
    m_report.appendJsonMember(m_report.getSize() > m_reportStart, name, text.getString());
}

bool Verifier::conclude(bool verified) {
    report("verified", verified ? "yes" : "no");
    return verified;
}

bool Verifier::findKey(const _zvHashMap& keys) {
    StringBuffer selector, domain, name, base64;
    append(selector, m_tags["s"]);
    append(domain, m_tags["d"]);
    ZelvaneDkim::keyName(selector, domain, name);
    m_log.LogDataSb("hashKey", name);
    // A key from the table is borrowed, so the table must outlive the verifier. A fetched key
    // belongs to the verifier itself, and it alone is written to the report.
    if ((m_key = static_cast<const _zvPublicKey*>(keys.hashLookupSb(name)))) {
        m_log.LogInfo("Using pre-loaded public key.  No DNS lookup necessary.");
        return true;
    }
    m_log.LogInfo("Pre-loaded public key not found, DNS lookup will be used.");
    if (!ZelvaneDkim::lookUpKey(name, base64, m_log)) return false;
    report("publicKey", textOf(base64));
    DataBuffer der;
    m_key = &m_fetchedKey;
    return ContentCoding::decodeBase64ToDb(base64.getString(), base64.getSize(), der) &&
           m_fetchedKey.loadAnyFormat(false, der, m_log);
}

bool Verifier::readCommonTags(const _zvHashMap& keys) {
    // With fewer fields than the index asks for, there is nothing to read and the report stays as
    // it was.
    if (!m_field) return false;
    // Either would let the name that is looked up differ from the one that somebody else reads here.
    if (m_tags.hasRepeats() || contains(m_field->whole, '\0')) return fail("Malformed ", m_fieldName, " header.");
    if (m_tags["d"].empty()) return fail("No domain found in ", m_fieldName, " header.");
    // Reported ahead of the key search, so that the report names the domain and selector even when
    // no key turns up.
    report("domain", m_tags["d"]);
    report("selector", m_tags["s"]);
    if (!findKey(keys)) return false;
    report("canonicalization", m_tags.has("c") ? m_tags["c"] : "default");
    setLowerCase(m_algorithm, m_tags["a"]);
    report("algorithm", m_tags.has("a") ? textOf(m_algorithm) : "default");
    // verifyDkim() relies on this check: it computes where the value of b= stands in the field,
    // which takes a tag that exists.
    return m_tags.has("b") || fail("No signature found in ", m_fieldName, " header.");
}

bool Verifier::verifyBytes(const DataBuffer& digest, int hashId) {
    LogContextExitor context(m_log, "dkimVerifyBytes");
    if (!m_key->isRsa()) return fail("Not an RSA public key..");
    DataBuffer signature;
    if (!ContentCoding::decodeExactBase64(m_tags["b"].data(), sizeOf(m_tags["b"]), signature))
        return fail("The signature is no base64.");
    m_log.LogDataUint32("SignatureSize", signature.getSize());
    m_log.LogDataHexDb("hashToVerify", digest);
    // PSS is tried when verifyHash() returns false for the first padding. Once it returns true,
    // `valid` is the verdict and the loop ends, even if that is a no.
    for (int padding : {Rsa2::kPkcs15, Rsa2::kPss}) {
        constexpr int kPublicExponent = 0;
        if (padding == Rsa2::kPss) m_log.LogInfo("Retry with PSS padding...");
        bool valid = false;
        if (Rsa2::verifyHash(signature.getData2(), signature.getSize(), digest.getData2(), digest.getSize(), hashId,
                             padding, hashId, valid, *m_key->getRsaKey_careful(), kPublicExponent, m_log)) {
            return valid;
        }
    }
    return false;
}

// ---- DKIM ----

bool Verifier::meetsDkimRules() {
    constexpr unsigned int kLeastKeyBits = 1024;  // RFC 8301
    const std::vector<std::string> names = DkimMessage::namesIn(m_tags["h"]);
    if (std::find(names.begin(), names.end(), "from") == names.end()) return fail("The From field is not signed.");
    // A key of exactly 1024 bits passes. Keys of other kinds go on to verifyBytes(), which refuses
    // them.
    if (m_key->isRsa() && m_key->getBitLength() < kLeastKeyBits) return fail("The RSA key is too short.");
    return m_message.isUnambiguous(m_log);
}

bool Verifier::bodyHashFits(Text body, int hashId) {
    uint64_t limit = dkim::kWholeBody;
    if (m_tags.has("l")) {
        const Text digits = m_tags["l"];
        const auto read = std::from_chars(digits.data(), digits.data() + digits.size(), limit);
        // The number has to fill the whole tag: "12x" stops at the "x", an empty tag has no
        // digits, and a number beyond 64 bits is out of range. All three fail.
        if (read.ec != std::errc() || read.ptr != digits.data() + digits.size())
            return fail("Invalid body length count.");
        m_log.LogDataInt64("bodyLengthCount", static_cast<int64_t>(limit));
    }
    const Text forms = m_tags["c"];
    // The form for the body stands after the slash. "relaxed" alone means a relaxed header and a
    // simple body.
    const bool isRelaxed = contains(forms, '/') && equalsNoCase(trimmed(forms.substr(forms.find('/') + 1)), "relaxed");
    StringBuffer computed, claimed;
    const uint64_t length =
        dkim::computeBodyHash(body, isRelaxed ? Canon::Relaxed : Canon::Simple, hashId, limit, computed);
    // With l=100, a canonical body of 60 bytes fails here. One of 150 passes this test, and its
    // first 100 bytes are hashed.
    if (m_tags.has("l") && length < limit) return fail("The body is shorter than its signature says.");
    m_log.LogDataSb("computedBodyHash", computed);
    // A signer may have folded the value of bh=, so white space is taken out before comparing.
    MimeParser::dkimNoFws(m_tags["bh"].data(), m_tags["bh"].size(), claimed);
    return computed.equals(claimed) || fail("The body is not the one that was signed.");
}

bool Verifier::verifyDkim() {
    if (!m_tags.has("h")) return fail("Missing DKIM-Signature 'h' sub-header.");
    report("signedHeaders", m_tags["h"]);
    Text body;
    if (!m_message.getBody(body, m_log)) return false;
    const bool isSha1 = m_algorithm.endsWith("-sha1");
    // The name is in lower case already. A missing a= tag leaves it empty and ends here, whereas
    // DomainKeys falls back to SHA-1.
    if (!isSha1 && !m_algorithm.endsWith("-sha256")) return fail("Unrecognized hash algorithm");
    const int hashId = isSha1 ? _zvHash::idSha1 : _zvHash::idSha256;
    if (!meetsDkimRules() || !bodyHashFits(body, hashId)) return conclude(false);

    m_log.LogInfo("Verifying canonicalized message...");
    // Needs raw(), whose view is untrimmed and lies in the same bytes as the field, so the
    // difference of the pointers is an offset. In "DKIM-Signature: a=x; b=QUJD; d=e" it is 23, and
    // erasing 4 characters leaves "b=; d=e" at the end, as it was when signed.
    const Text whole = m_field->whole, value = m_tags.raw("b");
    std::string unsignedField(whole);
    unsignedField.erase(static_cast<size_t>(value.data() - whole.data()), value.size());
    const bool isSimple = !m_tags.has("c") || beginsWithNoCase(m_tags["c"], "simple");
    DataBuffer digest;
    // The field is recognised by its address, so it must come from this same m_message. If h=
    // lists DKIM-Signature, the name takes another signature's field and not the one being
    // checked.
    dkim::computeDkimMessageHash(m_message, isSimple ? Canon::Simple : Canon::Relaxed, hashId, m_tags["h"],
                                 unsignedField, m_field, digest, m_log);
    return conclude(
        verifyBytes(digest, hashId) ||
        fail("The signature doesn't fit: what was signed has changed, or the public key isn't the signer's."));
}

// ---- DomainKeys: only what stands below the signature is signed ----

bool Verifier::verifyDomainKeys() {
    const std::vector<DkimMessage::Field>& fields = m_message.fields();
    // The pointer lies in this vector, so the difference is its index, and the fields to hash
    // begin one below it.
    const size_t firstField = static_cast<size_t>(m_field - fields.data()) + 1;
    std::string names(m_tags["h"]);
    // Without an h= tag, all fields below the signature count as signed. If From and To follow it,
    // the names become "From:To".
    for (size_t i = firstField; !m_tags.has("h") && i < fields.size(); i++) {
        names.append(i == firstField ? "" : ":").append(fields[i].name);
    }
    report("signedHeaders", names);
    Text body;
    if (!m_message.getBody(body, m_log)) return false;
    if (!m_message.isUnambiguous(m_log)) return conclude(false);

    const int hashId = m_algorithm.endsWith("-sha256") ? _zvHash::idSha256 : _zvHash::idSha1;
    // A missing c= tag means nofws here, while verifyDkim() takes it as simple.
    const Canon canon = equalsNoCase(m_tags["c"], "simple") ? Canon::Simple : Canon::NoFws;
    DataBuffer digest;
    dkim::computeDomainKeyMessageHash(m_message, firstField, body, canon, hashId, names, digest);
    return conclude(
        verifyBytes(digest, hashId) ||
        fail("The signature doesn't fit: what was signed has changed, or the public key isn't the signer's."));
}

}  // namespace

bool ZelvaneDkim::verifyDkimSignedMime(int index, const DataBuffer& message, StringBuffer& report,
                                       const _zvHashMap& keys, LogBase& log) {
    Verifier verifier(kDkim, index, message, report, log);
    // The order matters: the second call uses the key and the field pointer, which are known to be
    // there only when the first one succeeds.
    return verifier.readCommonTags(keys) && verifier.verifyDkim();
}

bool ZelvaneDkim::verifyDomainKeySignedMime(int index, const DataBuffer& message, StringBuffer& report,
                                            const _zvHashMap& keys, LogBase& log) {
    Verifier verifier(kDomainKeys, index, message, report, log);
    return verifier.readCommonTags(keys) && verifier.verifyDomainKeys();
}
