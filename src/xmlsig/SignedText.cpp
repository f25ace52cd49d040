/*
 * Computes the digest that a signature's reference asks for, over a document that load has
 * scanned. digest first turns the transforms into a Plan of cuts and canonicalizations, then finds
 * the targets, and then streams their canonical form into a hash. Elements are handled as indices
 * in document order, so an element's descendants directly follow it. Results are cached per
 * document and dropped by load. The passes add what they cost to m_work, and mayGoOn stops them at
 * the limit that limitWork sets.
 */
#include "xmlsig/SignedText.h"

#include <algorithm>

#include "core/codings/ContentCoding.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "crypto/hash/HashState.h"
#include "xmlsig/_clsXmlDSigBase.h"
#include "xmlsig/XmlSigHosts.h"
#include "xmlsig/XPathCuts.h"

using xmlsig::Canonicalization;

namespace {

// Has to be lower than the index of every element: findTargets and transform use std::max to
// prefer a real element to none.
constexpr int kNone = XmlSigMap::kNone;

std::string_view viewOf(const XmlSlice& name) { return {name.begin, name.size()}; }

// Whether XML signatures, or the XAdES properties in them, have elements of that name.
bool isNameInSignatures(const XmlSlice& localName) {
    // Local names only, without prefix. A name in this list proves nothing by itself, so callers
    // also check the namespace.
    static const std::set<std::string_view> names{
        "Signature", "SignedInfo", "CanonicalizationMethod", "InclusiveNamespaces", "SignatureMethod",
        "HMACOutputLength", "RSAPSSParams", "MaskGenerationFunction", "SaltLength", "TrailerField", "Reference",
        "Transforms", "Transform", "XPath", "DigestMethod", "DigestValue", "SignatureValue", "KeyInfo", "KeyName",
        "KeyValue", "RSAKeyValue", "Modulus", "Exponent", "DSAKeyValue", "P", "Q", "G", "Y", "J", "Seed", "PgenCounter",
        "ECKeyValue", "NamedCurve", "PublicKey", "ECDSAKeyValue", "DomainParameters", "X", "DEREncodedKeyValue",
        "RetrievalMethod", "KeyInfoReference", "X509Data", "X509IssuerSerial", "X509IssuerName", "X509SerialNumber",
        "X509SKI", "X509SubjectName", "X509Certificate", "X509CRL", "X509Digest", "OCSPResponse", "PGPData", "PGPKeyID",
        "PGPKeyPacket", "SPKIData", "SPKISexp", "MgmtData", "Object", "Manifest", "SignatureProperties",
        "SignatureProperty",
        // XAdES
        "QualifyingProperties", "QualifyingPropertiesReference", "SignedProperties", "SignedSignatureProperties",
        "SigningTime", "SigningCertificate", "SigningCertificateV2", "Cert", "CertDigest", "IssuerSerial",
        "IssuerSerialV2", "SignaturePolicyIdentifier", "SignaturePolicyId", "SignaturePolicyImplied", "SigPolicyId",
        "SigPolicyHash", "SigPolicyQualifiers", "SigPolicyQualifier", "SPURI", "SPUserNotice", "NoticeRef",
        "Organization", "NoticeNumbers", "int", "ExplicitText", "Identifier", "Description", "DocumentationReferences",
        "DocumentationReference", "SignatureProductionPlace", "SignatureProductionPlaceV2", "City", "StreetAddress",
        "StateOrProvince", "PostalCode", "CountryName", "SignerRole", "SignerRoleV2", "ClaimedRoles", "ClaimedRole",
        "CertifiedRoles", "CertifiedRolesV2", "CertifiedRole", "X509AttributeCertificate", "OtherAttributeCertificate",
        "SignedAssertions", "SignedAssertion", "SignedDataObjectProperties", "DataObjectFormat", "ObjectIdentifier",
        "MimeType", "Encoding", "CommitmentTypeIndication", "CommitmentTypeId", "ObjectReference",
        "AllSignedDataObjects", "CommitmentTypeQualifiers", "CommitmentTypeQualifier", "AllDataObjectsTimeStamp",
        "IndividualDataObjectsTimeStamp", "Include", "HashDataInfo", "ReferenceInfo", "UnsignedProperties",
        "UnsignedSignatureProperties", "UnsignedDataObjectProperties", "UnsignedDataObjectProperty", "CounterSignature",
        "SignatureTimeStamp", "EncapsulatedTimeStamp", "XMLTimeStamp", "CompleteCertificateRefs",
        "CompleteCertificateRefsV2", "CertRefs", "CompleteRevocationRefs", "CRLRefs", "CRLRef", "DigestAlgAndValue",
        "CRLIdentifier", "Issuer", "IssueTime", "Number", "OCSPRefs", "OCSPRef", "OCSPIdentifier", "ResponderID",
        "ByName", "ByKey", "ProducedAt", "OtherRefs", "OtherRef", "AttributeCertificateRefs",
        "AttributeCertificateRefsV2", "AttributeRevocationRefs", "SigAndRefsTimeStamp", "SigAndRefsTimeStampV2",
        "RefsOnlyTimeStamp", "RefsOnlyTimeStampV2", "CertificateValues", "EncapsulatedX509Certificate",
        "OtherCertificate", "RevocationValues", "CRLValues", "EncapsulatedCRLValue", "OCSPValues",
        "EncapsulatedOCSPValue", "OtherValues", "OtherValue", "AttrAuthoritiesCertValues", "AttributeRevocationValues",
        "ArchiveTimeStamp", "TimeStampValidationData", "RenewedDigests", "RenewedDigestsV2", "RecomputedDigestValue",
        "SignaturePolicyStore", "SPDocSpecification", "SignaturePolicyDocument", "SigPolDocLocalURI"};
    return names.count(viewOf(localName)) > 0;
}

// The namespaces of those.
bool isOfSignatures(const StringBuffer& uri) {
    // Compared as beginnings, so the last entry, which ends in a slash, matches whatever version
    // follows it.
    for (const char* known :
         {"http://www.w3.org/2000/09/xmldsig#", "http://www.w3.org/2009/xmldsig11#",
          "http://www.w3.org/2001/04/xmldsig-more#", "http://www.w3.org/2007/05/xmldsig-more#",
          "http://www.w3.org/2002/06/xmldsig-filter2", xmlsig::kExclusive, "http://uri.etsi.org/01903/"}) {
        if (uri.beginsWith(known)) return true;
    }
    return false;
}

// Whatever a decoder would skip could be added to signed data, so there must be none of it.
bool isOnlyBase64(const StringBuffer& text) {
    // A remainder of one digit can't make up a byte: "QUJDR" has 5 digits, 5 % 4 is 1, and it
    // fails. "QUI=" passes with 3 digits and 1 padding character, which add up to its size of 4.
    // Comparing with the size also catches text behind a "=" or an embedded null, where strspn
    // stops. Padding may be missing, and empty text passes.
    const char* p = text.getString();
    const size_t digits = strspn(p, "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/");
    const size_t padding = strspn(p + digits, "=");
    return digits % 4 != 1 && padding <= 2 && digits + padding == text.getSize();
}

bool decodeContent(const StringBuffer& canonical, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "base64Transform");
    const XmlSigMap map(canonical, log);
    // The map counts the root too, so exactly one element means a root without children. Its text
    // is then the whole base64, which may be broken into lines; removeFws has to come before the
    // strict check.
    if (map.size() != 1) {
        log.LogError("Expected 0 XML children.");
        log.LogDataLong("numChildren", map.size() - 1);
        return false;
    }
    StringBuffer text;
    map.content(0, text);
    text.removeFws();
    log.LogDataUint32("base64_string_length", text.getSize());
    if (!isOnlyBase64(text) || !xmlsig::decodeBase64(text, out)) {
        log.LogError("base64 decoding failed.  Maybe this was not actually base64?");
        log.LogDataSbN("base64_string", text, 200);
        return false;
    }
    log.LogDataUint32("decodedSize", out.getSize());
    return true;
}

// Digests a canonical form while it is written, and counts that as work.
struct RunningDigest final : XmlCanon::Drain {
    // Holds a reference to the caller's counter, so that must outlive this object. Hashed bytes
    // count towards the work limit while they are being written.
    RunningDigest(int hashId, uint64_t& counter) : state(xmlsig::algorithmOf(hashId)), work(counter) {}
    void take(const char* text, size_t size) override {
        state.add(text, size);
        work += size;
    }

    HashState state;
    uint64_t& work;
};

// Takes the terminating null of each text along as a separator. Without it, "ab" and "c" would
// give the same key as "a" and "bc".
std::string keyOf(std::initializer_list<const StringBuffer*> texts) {
    std::string key;
    for (const StringBuffer* text : texts) key.append(text->getString(), text->getSize() + 1);
    return key;
}

}  // namespace

// The caches hold element indices and views into the former text, so they have to go before the
// new one is scanned. The work counter and its limit are left as they are.
bool SignedText::load(const StringBuffer& text, LogBase& log) {
    m_lastDte = kNone;
    m_cutsByXPath.clear();
    m_digests.clear();
    m_following.clear();
    m_ownNames.reset();
    const bool ok = m_map.scan(text, log);
    // The character behind the name decides which start tags qualify: ">" asks for a doda without
    // attributes, and the space for a Document that has something after its name.
    m_doda = m_quirks.m_dodaFragment ? findSingle("doda", '>') : Single();
    m_cmaDocument = m_quirks.m_cmaStpDocument ? findSingle("Document", ' ') : Single();
    return ok;
}

// Grants a new allowance on top of the work already done, so the counter needs no reset. For a
// text of 1,048,576 bytes that is 268,435,456 + 64 * 1,048,576 = 335,544,320 units.
void SignedText::limitWork() {
    constexpr uint64_t kForAnyDocument = 256 << 20, kPerByte = 64;
    m_workLimit = m_work + kForAnyDocument + kPerByte * m_map.text().getSize();
}

bool SignedText::mayGoOn(LogBase& log) const {
    return m_work < m_workLimit || failWith(log, "The references ask for too much work.");
}

// ---- What a reference names ----

SignedText::Single SignedText::findSingle(const char* name, char behindName) const {
    // All elements that isNamed accepts are counted, but only one with exactly this name and the
    // right character behind it is picked. With <doda> and <doda x="1"> in a document, the first
    // is picked and isDoubled is set, because the count is 2. When none qualifies, isDoubled stays
    // false however many there are.
    const XmlSlice wanted(name);
    Single single;
    int count = 0;
    for (int element = 0; element < m_map.size(); ++element) {
        const XmlSlice found = m_map.name(element);
        if (!found.isNamed(wanted)) continue;
        ++count;
        if (found.equals(wanted) && *found.end == behindName) single.element = element;
    }
    single.isDoubled = count > 1 && single.element != kNone;
    return single;
}

// The answer depends on what was digested before: findTargets sets m_lastDte when a reference
// names a Documento in its DTE. That one takes precedence over doda.
int SignedText::topAround(int element) const {
    return m_map.contains(m_lastDte, element)        ? m_lastDte
           : m_map.contains(m_doda.element, element) ? m_doda.element
                                                     : kNone;
}

// Handles three kinds of fragment: an empty one for the whole document or the element standing for
// it, the EBICS XPointer for all authenticated elements, and otherwise an Id. Each target pairs
// the element with the top around it; a top other than kNone makes canonicalize work on an
// excerpt.
SignedText::Reason SignedText::findTargets(const StringBuffer& fragment, const Single& document,
                                           std::vector<Target>& targets, LogBase& log) {
    const char* id = fragment.getString();
    // A doubled doda fails every reference, since it can be the top of any target. A doubled
    // Document matters only to an empty fragment, the one case that uses it.
    if (m_doda.isDoubled || (!*id && document.isDoubled)) {
        log.LogError("The element that stands for the document is there more than once.");
        return kOtherFailure;
    }
    if (m_doda.element != kNone) log.LogInfo("Canonicalizing fragment from <doda> to </doda>");
    const auto topOf = [&](int element) { return m_map.contains(m_doda.element, element) ? m_doda.element : kNone; };
    if (!*id) {
        // With both present, the higher index wins, which is the one that starts later. With
        // neither, the target is kNone, the whole document, and only then can text outside the
        // root be a concern.
        const int top = std::max(m_doda.element, document.element);
        if (top == kNone && m_map.hasTextAroundRoot()) {
            log.LogError("There is text around the document's root element, and no signature covers that.");
            return kOtherFailure;
        }
        targets.push_back({top, top});
    } else if (strstr(id, "xpointer") && strstr(id, "authenticate") && strstr(id, "true")) {
        log.LogInfo("Canonicalizeing for EBICS...");
        for (int element : m_map.authenticated()) targets.push_back({element, topOf(element)});
    } else {
        const std::vector<int> found = m_map.withId(id);
        const XmlSigMap& withDtd = m_map.withDtd(log);
        // The Id must be unique in both readings, because applying the DTD can give further
        // elements the same Id. An unreadable DTD reading fails below even when the plain one
        // found the element.
        if (found.size() > 1 || withDtd.withId(id).size() > 1) {
            log.LogError("More than one element has the Id.");
            log.LogData("fragmentId", id);
            return kOtherFailure;
        }
        if (found.empty() || !withDtd.isReadable()) {
            log.LogError(fragment.beginsWith("xpointer(") ? "Of all XPointers only that of EBICS is supported."
                                                          : "Fragment Id was not found.");
            log.LogData("fragmentId", id);
            return kNotCanonical;
        }
        const int element = found[0], parent = m_map.parent(element);
        // The index right after the parent's means that Documento is the first child element of
        // DTE. All the conditions must hold, or the ordinary top is used.
        const bool isInDte = m_quirks.m_dtePreprocess && element == parent + 1 &&
                             m_map.name(element).equals("Documento") && m_map.name(parent).equals("DTE") &&
                             !m_map.hasBareStartTag(parent) && m_map.hasAttribute(element, "ID", id);
        if (isInDte) {
            log.LogData("dteOfTaxAuthority", XmlSigHosts::table().chileTax);
            m_lastDte = parent;
        }
        targets.push_back({element, isInDte ? parent : topOf(element)});
    }
    // Gets here with no targets when the document has no authenticated elements for the EBICS
    // XPointer.
    return targets.empty() ? kNotCanonical : kOk;
}

// ---- What its transforms leave out ----

// False also when it takes too much work to tell.
bool SignedText::isInNamespaceOfSignatures(const XmlSigMap& map, int element) const {
    // The namespace may be declared on any ancestor, so the whole way up is charged before the
    // lookup: a start tag of 36 bytes costs 100. Deep nesting thus uses up the limit instead of
    // the time. Beyond the limit the answer is false, which makes isOnlySignature refuse the
    // element.
    constexpr unsigned int kWorkOfTag = 64;
    for (int around = element; around != kNone; around = map.parent(around))
        m_work += kWorkOfTag + (map[around].contentBegin - map[around].begin);
    StringBuffer uri;
    return m_work < m_workLimit && map.namespaceOf(element, map.name(element).prefix(), uri) && isOfSignatures(uri);
}

// Those of the signatures' names, as written, under which the document has elements of its own, too.
const std::set<std::string_view>& SignedText::ownNames() {
    // Collected at the first call and kept until load. The set holds views into the texts of both
    // readings, so those must stay in place as long as it does.
    if (m_ownNames) return *m_ownNames;
    m_ownNames.emplace();
    LogNull quiet;
    const XmlSigMap* const readings[] = {&m_map, &m_map.withDtd(quiet)};
    for (const XmlSigMap* map : readings) {
        m_work += map->text().getSize();
        for (int element = 0; element < map->size(); ++element) {
            const XmlSlice name = map->name(element);
            // The namespace check comes last because it walks up the ancestors; a name that is
            // already in the set doesn't need it again.
            if (isNameInSignatures(name.localName()) && !m_ownNames->count(viewOf(name)) &&
                !isInNamespaceOfSignatures(*map, element))
                m_ownNames->insert(viewOf(name));
        }
    }
    return *m_ownNames;
}

// Whether nothing hides in it that a reader could take for the signed content, also one who knows no namespaces.
bool SignedText::isOnlySignature(const XmlSigMap& map, int signature) {
    // Visits the signature and all its descendants by counting up, as they are numbered
    // consecutively. Each must have a known name that the document doesn't use for itself, and be
    // in a namespace of signatures. Text beside child elements is accepted only in the three
    // containers named here.
    StringBuffer text;
    for (int element = signature; map.contains(signature, element); ++element) {
        const XmlSlice name = map.name(element), local = name.localName();
        const bool mayHaveText = map.firstChild(element) == kNone || local.equals("Object") ||
                                 local.equals("SignatureProperties") || local.equals("SignatureProperty");
        if (!isNameInSignatures(local) || ownNames().count(viewOf(name)) || !isInNamespaceOfSignatures(map, element) ||
            (!mayHaveText && map.content(element, text)))
            return false;
    }
    return true;
}

// Signatures that were added later, right behind this one, weren't there when it was made.
const std::vector<int>& SignedText::signatureAndFollowing(int signature) {
    // Beyond this many followers, only the signature itself is left out.
    constexpr size_t kMaxFollowing = 100;
    const auto known = m_following.find(signature);
    if (known != m_following.end()) return known->second;
    // The entry starts with just the signature, so each early return below leaves a valid cached
    // answer. The returned reference points into m_following and lasts until load clears that.
    std::vector<int>& cuts = m_following[signature] = {signature};
    // Siblings stand side by side in that list.
    const std::vector<int>& all = m_map.signatures();
    // The end of one must be the beginning of the other: even a line break between two signatures
    // ends the run. If A, B and C touch and D follows after a space, the run for B is B and C.
    const auto isNext = [&](int one, int other) { return m_map[one].end == m_map[other].begin; };
    const size_t own = std::find(all.begin(), all.end(), signature) - all.begin();
    size_t last = own;
    while (last + 1 < all.size() && isNext(all[last], all[last + 1])) ++last;
    if (last == own || last - own > kMaxFollowing) return cuts;

    // Some readers apply the DTD, and others don't.
    LogNull quiet;
    const XmlSigMap* const readings[] = {&m_map, &m_map.withDtd(quiet)};
    // The loop below uses the same positions in both lists, so they must be equally long.
    if (!readings[1]->isReadable() || readings[1]->signatures().size() != all.size()) return cuts;
    for (const XmlSigMap* map : readings) {
        for (size_t i = own + 1; i <= last; ++i) {
            if (!isOnlySignature(*map, map->signatures()[i])) return cuts;
        }
    }
    // The indices come from m_map, not from the DTD reading, since canonicalize cuts by m_map.
    // They ascend, as the binary search in cutsInside needs.
    cuts.assign(all.begin() + own, all.begin() + last + 1);
    return cuts;
}

// Gives the elements that the expression leaves out, or null on failure. Plan keeps the pointer
// while later transforms add entries, so m_cutsByXPath must be a container that doesn't move its
// values.
const std::vector<int>* SignedText::cutsOfXPath(const DSigReference::Transform& transform, const Owner& owner,
                                                LogBase& log) {
    if (!transform.hasXPath) {
        log.LogError("No XPath found in transform.");
        return nullptr;
    }
    log.LogDataSb("xPath", transform.xpath);
    // The key has everything that the result depends on. Only an expression with here() depends on
    // where the signature stands, so just that one gets the owner's parent; others are shared
    // between signatures.
    const std::string key =
        keyOf({&transform.algorithm, &transform.xpath, &transform.firstFilter, &transform.secondXPath}) +
        (m_quirks.m_formerForm ? "f" : "") +
        (transform.xpath.containsSubstring("here()") ? std::to_string(owner.parent) : "");
    const auto known = m_cutsByXPath.find(key);
    if (known != m_cutsByXPath.end()) return &known->second;
    if (!mayGoOn(log)) return nullptr;
    // Charged before the evaluation, and only for a result that isn't cached. Failures aren't
    // cached and are charged each time.
    m_work += m_map.text().getSize();
    std::vector<int> cuts;
    const bool ok = transformXPath(m_map, transform, owner.parent, m_quirks.m_formerForm, cuts, log);
    log.LogDataBool("transformXPathSuccess", ok);
    return ok ? &(m_cutsByXPath[key] = std::move(cuts)) : nullptr;
}

// Translates the transforms into cuts and canonicalizations without running the latter. Some cuts
// point to plan.ownSignatures inside the same Plan, and that is filled only after the loop, so a
// Plan must not be copied or moved once it is built.
bool SignedText::plan(const DSigReference& reference, const StringBuffer& fragment, const Owner& owner, Plan& plan,
                      LogBase& log) {
    constexpr size_t kMaxTransforms = 30;  // each may cost a pass over the document
    if (reference.m_transforms.size() > kMaxTransforms) return failWith(log, "Too many transforms.");
    const bool isWhole = !fragment.getSize();
    bool isEnveloped = false;
    for (const DSigReference::Transform& transform : reference.m_transforms) {
        const auto is = [&](const char* marker) { return transform.algorithm.containsSubstring(marker); };
        log.LogDataSb("transformAlgorithm", transform.algorithm);
        if (is("REC-xpath") || is("2002/06/xmldsig-filter2")) {
            // The flag tells whether a canonicalization came earlier in the list. From then on, a
            // cut ancestor no longer removes the target; only a cut of the target itself does.
            plan.cuts.push_back({cutsOfXPath(transform, owner, log), !plan.methods.empty()});
            if (!plan.cuts.back().elements) return false;
        } else if (is("enveloped-signature")) {
            isEnveloped = true;
            plan.cuts.push_back({&plan.ownSignatures, !plan.methods.empty()});
        } else if (is("xml-c14n") || is("xml-exc-c14n")) {
            if (!plan.methods.emplace_back().setUri(transform.algorithm, log)) return false;
            plan.methods.back().prefixList = transform.prefixList;
        } else if (is("xmldsig#base64")) {
            plan.base64 = true;
        } else {
            log.LogDataSb("unrecognizedTransform", transform.algorithm);
            return failWithName(log, transform.algorithm.getString(), "transform");
        }
    }
    // Taken before the implied cut is added, because digest wants to know whether the reference
    // itself names any. A reference to the whole document leaves its own signature out even
    // without the enveloped-signature transform.
    plan.namesCuts = !plan.cuts.empty();
    if (isWhole && !isEnveloped) plan.cuts.push_back({&plan.ownSignatures, true});
    if ((isWhole || isEnveloped) && owner.signature != kNone) {
        plan.ownSignatures = {owner.signature};
        if (m_quirks.m_leavesOutFollowing) plan.ownSignatures = signatureAndFollowing(owner.signature);
    }
    // There is always at least one method, which transformWithout relies on for its first pass.
    // Comments are switched off just for that one, as it reads the selected elements; later
    // methods read what the one before has written.
    if (plan.methods.empty()) plan.methods.emplace_back();
    // Only a whole XPointer selects comments.
    if (!m_quirks.m_formerForm && !fragment.beginsWith("xpointer(")) plan.methods[0].withComments = false;
    for (Canonicalization& method : plan.methods) {
        method.formerForm = m_quirks.m_formerForm;
        method.attrSortingBug = m_quirks.sortsByName();
    }
    return true;
}

// In document order. False when nothing of the element would be left.
bool SignedText::cutsInside(int element, const Plan& plan, std::vector<int>& cuts) const {
    // Each list must be in ascending order. Take element 4 with descendants up to 9 and the cuts
    // 2, 6 and 12: upper_bound finds 6, so 2 is tested as a possible ancestor, then 6 is taken and
    // 12 ends the loop.
    for (const Cuts& list : plan.cuts) {
        const std::vector<int>& all = *list.elements;
        auto at = std::upper_bound(all.begin(), all.end(), element);
        if (at != all.begin() && m_map.contains(at[-1], element) && (!list.afterSelection || at[-1] == element))
            return false;
        for (; at != all.end() && m_map.contains(element, *at); ++at) cuts.push_back(*at);
    }
    // Several lists may name the same element or nested ones. Sorting puts the outer before the
    // inner, and canonicalize then skips the repeats.
    std::sort(cuts.begin(), cuts.end());
    return true;
}

// ---- Its canonical form ----

bool SignedText::canonicalize(const Target& target, const std::vector<int>& cuts, const Canonicalization& method,
                              XmlCanon::Drain* drain, StringBuffer& out, LogBase& log) const {
    const bool isWhole = target.element == kNone;
    const unsigned int from = isWhole ? 0 : m_map[target.element].begin;
    const unsigned int end = isWhole ? m_map.text().getSize() : m_map[target.element].end;
    // With a drain, the text isn't collected in out, so no room is reserved.
    if (!drain && !out.expectNumBytes(end - from)) return false;
    // The canonicaliser reads all that stands before the element: no more than the element itself is cheaper than a
    // copy.
    const bool inPlace = isWhole || (target.top == kNone && from > 0 && from < end - from);
    StringBuffer excerpt;
    if (!inPlace && !m_map.appendContext(m_map.parent(target.element), target.top, excerpt)) return false;
    // Where the element begins in the text that the canonicaliser gets. An element at bytes 300 to
    // 1000 without a top is read in place, as 300 is less than 700, and the offset is 300. One at
    // 900 to 1000 is copied behind its context; if that has 80 bytes, the offset is 80.
    const unsigned int offset = inPlace ? from : excerpt.getSize();
    m_work += uint64_t{offset} + (end - from);
    if (!inPlace && !m_map.slice(from, end).appendTo(excerpt)) return false;

    std::vector<XmlCanon::Extent> leftOut;
    for (int cut : cuts) {
        // Moves the cut from document positions to those of the text in use. With the element at
        // 900 and an offset of 80, a cut from 920 to 940 becomes 100 to 120.
        const XmlCanon::Extent extent{m_map[cut].begin - from + offset, m_map[cut].end - from + offset};
        // Keeps the extents ascending and disjoint: after 100 to 200, a nested 120 to 150 is
        // dropped, while one that starts at 200 stays.
        if (leftOut.empty() || extent.begin >= leftOut.back().end) leftOut.push_back(extent);
    }
    return method.apply(inPlace ? m_map.text() : excerpt, nullptr, offset, out, log, leftOut, drain);
}

// Runs the methods as a chain. The first reads the document and applies the cuts; each later one
// reads the output before it, where the cuts are already gone. Only the last may write to the
// drain, or intermediate forms would be digested too.
bool SignedText::transformWithout(const Target& target, const std::vector<int>& cuts, const Plan& plan,
                                  XmlCanon::Drain* drain, StringBuffer& out, LogBase& log) const {
    out.clear();
    for (size_t i = 0; i < plan.methods.size(); ++i) {
        StringBuffer before;
        if (i) before.takeSb(out);
        XmlCanon::Drain* ifLast = i + 1 == plan.methods.size() ? drain : nullptr;
        const bool ok = mayGoOn(log) && (i ? plan.methods[i].apply(before, nullptr, 0, out, log, {}, ifLast)
                                           : canonicalize(target, cuts, plan.methods[0], ifLast, out, log));
        m_work += out.getSize();
        if (!ok) return false;
    }
    return true;
}

bool SignedText::transform(const Target& target, const Plan& plan, const Owner& owner, XmlCanon::Drain* drain,
                           StringBuffer& out, LogBase& log) const {
    if (m_map.size() == 0) return false;
    // The whole document has no element of its own, so the root stands in for it when the cuts are
    // chosen.
    const int element = std::max(target.element, 0);
    std::vector<int> cuts;
    if (!cutsInside(element, plan, cuts))
        return failWith(log, "The transforms leave nothing of the referenced element.");

    // SWIFT messages leave out the whole LAU element that holds their signature.
    int lau = owner.parent;
    while (lau > element && !m_map.name(lau).equals("LAU")) lau = m_map.parent(lau);
    // A higher index alone doesn't put the LAU inside the element; it could just as well stand
    // behind it.
    if (lau > element && m_map.contains(element, lau)) {
        std::vector<int> withLau = cuts;
        // Inserted at its sorted place, since canonicalize expects the cuts in document order.
        withLau.insert(std::lower_bound(withLau.begin(), withLau.end(), lau), lau);
        // This attempt gets no drain: whether it counts is known only once the output has been
        // searched for the SWIFT namespace. If it doesn't count, the digest is still untouched and
        // the ordinary pass below starts afresh.
        if (transformWithout(target, withLau, plan, nullptr, out, log) && mentions(out, "urn:swift:saa:xsd:saa.2.0")) {
            log.LogInfo("Adjusting XML to canonicalized by removing <LAU ... </LAU>");
            return true;
        }
    }
    return transformWithout(target, cuts, plan, drain, out, log);
}

SignedText::Reason SignedText::digestTargets(const std::vector<Target>& targets, const Plan& plan, const Owner& owner,
                                             int hashId, StringBuffer& out, LogBase& log) const {
    // One digest runs over all targets, in their order, as if their canonical forms were one text.
    RunningDigest running(hashId, m_work);
    for (const Target& target : targets) {
        StringBuffer rest;
        // Base64 can only be decoded once the text is complete, so in that case nothing is
        // streamed.
        if (!transform(target, plan, owner, plan.base64 ? nullptr : &running, rest, log)) {
            log.LogError("Failed to canonicalize XML fragment.");
            return kNotCanonical;
        }
        DataBuffer bytes;
        if (!plan.base64) bytes.borrowData(rest.getString(), rest.getSize());
        if (plan.base64 && !decodeContent(rest, bytes, log)) return kOtherFailure;
        // Adds what didn't go through the drain: decoded base64, or the text of the SWIFT case.
        // What the drain has taken must not be in rest as well, or it would be digested twice.
        running.state.add(bytes.getData2(), bytes.getSize());
    }
    Digest digest;
    running.state.finish(digest);
    out.clear();
    return ContentCoding::encodeBase64_noCrLf(digest.bytes, running.state.algorithm().digestSize, out) ? kOk
                                                                                                       : kOtherFailure;
}

SignedText::Reason SignedText::digest(const DSigReference& reference, const Owner& owner, StringBuffer& out,
                                      LogBase& log) {
    StringBuffer fragment(reference.m_uri);
    fragment.trim2();
    // Without a "#", the URI is looked up as an Id just as it stands, so a reference for which
    // isExternal is true doesn't belong here.
    if (fragment.charAt(0) == '#') fragment.removeChunk(0, 1);
    Plan steps;
    if (!plan(reference, fragment, owner, steps, log)) return kOtherFailure;
    std::vector<Target> targets;
    // Anybody can put a signed Document into what looks like a CMA message. But the signer of one writes neither a URI
    // nor a transform that leaves his signature out.
    const bool isOrdinary = !reference.m_uriOmitted && steps.namesCuts;
    // Runs before the cache is consulted, because it also refuses ambiguous targets and sets
    // m_lastDte, which topAround needs after a cached result too.
    const Reason found = findTargets(fragment, isOrdinary ? Single() : m_cmaDocument, targets, log);
    if (found == kNotCanonical) log.LogError("Failed to canonicalize XML fragment.");
    if (found != kOk) return found;

    // Each setting that can change the digest needs its mark here, or a result made under another
    // one would be returned. The signature is part of the key because its own element may be cut
    // out.
    const std::string key = keyOf({&fragment, &reference.m_transformsXml, &reference.m_digestMethod}) +
                            (m_quirks.sortsByName() ? "n" : "u") + (m_quirks.m_formerForm ? "f" : "") +
                            (m_quirks.m_leavesOutFollowing ? "l" : "") + (isOrdinary ? "o" : "") +
                            std::to_string(owner.signature);
    const auto known = m_digests.find(key);
    if (known != m_digests.end()) return out.setString(known->second.c_str()) ? kOk : kOtherFailure;

    const Reason reason = digestTargets(targets, steps, owner, reference.getHashAlg(), out, log);
    if (reason != kOk) return reason;
    // Only successes are stored, so a failing reference is worked through and logged again each
    // time.
    m_digests[key] = out.getString();
    return kOk;
}
