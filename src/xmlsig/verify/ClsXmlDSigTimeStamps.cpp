// XAdES signature time stamps: an RFC 3161 token over the canonical SignatureValue element.
#include <algorithm>

#include "objects/ClsStringBuilder.h"
#include "pki/cms/Pkcs7.h"
#include "pki/cms/timestamp/TstInfo.h"
#include "xmlsig/verify/ClsXmlDSigState.h"
#include "xmlsig/XmlSigWriter.h"

namespace {

constexpr int kNone = XmlSigMap::kNone;
// Compared as a substring, so that the namespaces of the different XAdES versions all match.
constexpr char kXadesStandard[] = "uri.etsi.org/01903";

// The last one at any depth, but not inside a countersignature.
int findOwnPart(const XmlSigMap& map, int signature, const char* name) {
    // This list must be in ascending order for the binary search below.
    const std::vector<int>& nested = map.signatureLikes();
    int found = kNone;
    for (int element = signature + 1; map.contains(signature, element);) {
        if (map.name(element).isNamed(name)) found = element;
        // Elements are numbered in document order, with descendants right after their ancestor. At
        // a nested signature the walk jumps behind its whole subtree: if element 9 is one and its
        // "behind" is 15, then 10 to 14 are never looked at.
        element = std::binary_search(nested.begin(), nested.end(), element) ? map[element].behind : element + 1;
    }
    return found;
}

// Where a stamp goes, and how many of the elements around it aren't there yet.
struct Place {
    int element;
    bool inside;  // at the start of that element, or behind it
    int numMissing;
};

// Goes from the innermost possible container outwards, so as few elements as possible are added.
// SignedProperties is never entered, because its content is normally signed; the new
// UnsignedProperties goes behind it, which is also the order that XAdES wants. With nothing found,
// all four containers are missing, the Object included.
Place findPlace(const XmlSigMap& map, int signature) {
    static constexpr struct {
        const char* name;
        bool inside;
        int numMissing;
    } kParts[] = {{"UnsignedSignatureProperties", true, 0},
                  {"UnsignedProperties", true, 1},
                  {"SignedProperties", false, 2},
                  {"QualifyingProperties", true, 2}};
    for (const auto& part : kParts) {
        const int element = findOwnPart(map, signature, part.name);
        if (element != kNone) return {element, part.inside, part.numMissing};
    }
    // An Object of its own, since those that are there may be signed.
    int last = std::max(map.child(signature, "SignatureValue"), map.child(signature, "KeyInfo"));
    // Since numbers grow in document order, the greatest is the last of these children: with
    // SignatureValue 10, KeyInfo 11 and an Object 20, the new Object goes behind 20.
    for (int object = map.child(signature, "Object"); object != kNone; object = map.nextNamed(object, "Object"))
        last = std::max(last, object);
    return {last, false, 4};
}

StringBuffer newId(const char* kind) {
    StringBuffer id(kind);
    _clsXmlDSigBase::genRandomId(id);
    return id;
}

void writeStamp(const XmlSigMap& map, int signature, const Place& place, const StringBuffer& token, StringBuffer& out) {
    static const char* const kLevels[] = {"SignatureTimeStamp", "UnsignedSignatureProperties", "UnsignedProperties",
                                          "QualifyingProperties"};
    const int parent = place.inside ? place.element : map.parent(place.element);
    // Levels count from the stamp outwards, so numMissing is also the highest level to write. With
    // 2, UnsignedProperties, UnsignedSignatureProperties and SignatureTimeStamp are started in
    // that order. The Object would be a fifth element, but it isn't XAdES and takes the
    // signature's own prefix, hence the limit of 3.
    const int outermost = std::min(place.numMissing, 3);
    StringBuffer prefix, uri;
    map.name(signature).prefix().appendTo(prefix);
    XmlSigWriter own(out, prefix.getString()), xades(out, "xades"), ds(out, "ds");

    if (place.numMissing > outermost) own.start("Object").attribute("Id", newId("signature-object-")).open();
    for (int level = outermost; level >= 0; --level) {
        xades.start(kLevels[level]);
        if (level == outermost && !(map.namespaceOf(parent, "xades", uri) && uri.containsSubstring(kXadesStandard))) {
            // If the parent is a XAdES element under another prefix, its namespace is taken over,
            // so that the new elements belong to the same version as those around them. The
            // declarations go on the outermost new element only and are inherited from there.
            const bool isInXades =
                map.namespaceOf(parent, map.name(parent).prefix(), uri) && uri.containsSubstring(kXadesStandard);
            xades.declare("xades", isInXades ? uri : "http://uri.etsi.org/01903/v1.3.2#");
        }
        if (level == outermost && !(map.namespaceOf(parent, "ds", uri) && uri.equals(xmlsig::kNamespace)))
            xades.declare("ds", xmlsig::kNamespace);
        // QualifyingProperties points back to its signature by Id; a signature without one gets no
        // Target.
        if (level == 3 && map.attribute(signature, "Id", uri) && uri.prepend("#")) xades.attribute("Target", uri);
        if (level == 0) xades.attribute("Id", newId("signature-timestamp-"));
        xades.open();
    }
    // Must name the method with which addEncapsulatedTimeStamp canonicalizes, as a verifier
    // repeats what stands here.
    ds.start("CanonicalizationMethod").attribute("Algorithm", xmlsig::kExclusive).raw("/>");
    xades.start("EncapsulatedTimeStamp")
        .attribute("Encoding", "http://uri.etsi.org/01903/v1.2.2#DER")
        .open()
        .raw(token)
        .end("EncapsulatedTimeStamp");
    // Closes from the inside out, the reverse of the loop that opened them.
    for (int level = 0; level <= outermost; ++level) xades.end(kLevels[level]);
    if (place.numMissing > outermost) own.end("Object");
}

// Used both for making a stamp and for checking one, so that the two agree on the bytes, ends of
// lines included.
bool canonicalSignatureValue(const SignedText& document, int signature, const xmlsig::Canonicalization& method,
                             StringBuffer& out, LogBase& log) {
    if (!document.canonicalize(document.map().child(signature, "SignatureValue"), kNone, method, out, log))
        return false;
    out.toLF();
    return true;
}

// Some have stamped it with their own ends of lines.
bool stamps(const TstInfo& info, StringBuffer& text) {
    DataBuffer bytes, withCrLf;
    // The text itself is converted for the second attempt, so a caller that gets false may find
    // CRLF in it.
    return (bytes.append(text) && info.stamps(bytes)) ||
           (text.toCRLF() && withCrLf.append(text) && info.stamps(withCrLf));
}

}  // namespace

bool ClsXmlDSig::hasEncapsulatedTimeStamp() {
    m_log.LogDataLong("numSignatures", get_NumSignatures());
    m_log.LogDataLong("selector", m_selector);
    if (selected() == kNone) return failWith(m_log, "No signature at the selector index.");
    if (m_state->document.map().descendant(selected(), "EncapsulatedTimeStamp") != kNone) return true;
    m_log.LogInfo("No EncapsulatedTimestamp.");
    return false;
}

bool ClsXmlDSig::HasEncapsulatedTimeStamp() {
    Call call(*this, "hasEncapsulatedTimeStamp");
    return hasEncapsulatedTimeStamp();
}

bool ClsXmlDSig::verifyEncapsulatedTimeStamp() {
    LogContextExitor context(m_log, "verifyEncapsulatedTimeStamp");
    const XmlSigMap& map = m_state->document.map();
    const int stamp = map.descendant(selected(), "SignatureTimeStamp");
    int element = map.child(stamp, "EncapsulatedTimeStamp");
    // A token inside SignatureTimeStamp is preferred, since other kinds of XAdES stamps cover
    // other data. Any token will do if there is none. Without a token there is nothing to check,
    // and the answer is true.
    if (element == kNone) element = map.descendant(selected(), "EncapsulatedTimeStamp");
    if (element == kNone) return true;

    StringBuffer text;
    DataBuffer der, content;
    Pkcs7 token;
    bool isGost = false;
    SystemCerts* repository = getSystemCertsPtr();
    if (!repository || !map.content(element, text) || !xmlsig::decodeBase64(text, der) ||
        !token.loadPkcs7Der(der, nullptr, Pkcs7::kSignedData, isGost, repository, m_log))
        return failWith(m_log, "Failed to parse ASN.1 of encapsulated timestamp.");
    // This call also fills "content" with the TSTInfo that the token encloses, so it has to come
    // before the decoding. At this point the token is only known to be consistent in itself;
    // whether it belongs to this signature is decided by the hash below.
    if (!token.verifyOpaqueSignature(content, *this, *repository, m_log)) return false;
    m_log.LogDataHexDb("extractedAsn", content);
    const TstInfo info(content);
    if (!info) return failWith(m_log, "Failed to decoded ASN.1 extracted from the encapsulated timestamp signature.");

    map.attribute(map.child(stamp, "CanonicalizationMethod"), "Algorithm", text);
    m_log.LogDataSb("encapsulatedTimestampCanonMethod", text);
    xmlsig::Canonicalization method;
    if (text.getSize() && !method.setUri(text, m_log)) return false;
    const auto isStamped = [&](bool formerForm) {
        StringBuffer canonical;
        method.formerForm = formerForm;
        const bool ok = canonicalSignatureValue(m_state->document, selected(), method, canonical, m_log);
        m_log.LogDataSb("sbCanonSigValue", canonical);
        return ok && stamps(info, canonical);
    };
    // With the two kinds of line ends in stamps, up to four variants are hashed: standard and
    // former form, each with LF and with CRLF.
    if (!isStamped(false) && !isStamped(true)) return failWith(m_log, "Computed hash not equal to the expected hash.");
    m_log.LogInfo("The computed hash is equal to the expected hash.");
    return true;
}

// Must run before the stamp is requested: the Id is part of the canonical SignatureValue element,
// and adding it later would change what was stamped. The loaded text keeps the new Id even if no
// stamp comes of it.
bool ClsXmlDSig::giveSignatureValueAnId(LogBase& log) {
    const XmlSigMap& map = m_state->document.map();
    const int value = map.child(selected(), "SignatureValue");
    StringBuffer attribute;
    if (map.attribute(value, "Id", attribute)) return true;
    if (map.isEmptyTag(value)) return failWith(log, "No SignatureValue found.");
    XmlSigWriter(attribute, "").attribute("Id", newId("signature-value-"));
    // The tree was built from the text as it was before the insertion.
    m_state->tree.reset();
    // The attribute goes right before the ">" of the start tag. If "<SignatureValue>" begins at
    // 100, its content begins at 116 and the ">" is at 115.
    const bool inserted = m_state->text.insertAt(attribute, map[value].contentBegin - 1);
    // Loading comes first in the condition, so that the map is rebuilt from the text even when the
    // insertion failed.
    return m_state->document.load(m_state->text, log) && inserted;
}

bool ClsXmlDSig::addEncapsulatedTimeStamp(ClsJsonObject& options, StringBuffer& out, LogBase& log) {
    LogContextExitor context(log, "addEncapsulatedTimeStamp");
    out.clear();
    if (selected() == kNone) return failWith(log, "No signature at the selector.");
    StringBuffer canonical, base64, stamp, result;
    DataBuffer stamped, token;
    xmlsig::Canonicalization method;
    method.method = XmlCanon::kExclusive;
    // The token is requested only after all local steps have succeeded, so a document that can't
    // be stamped costs no request.
    if (!checkDocument(log) || !giveSignatureValueAnId(log) ||
        !canonicalSignatureValue(m_state->document, selected(), method, canonical, log) || !stamped.append(canonical) ||
        !Pkcs7::getTimestampToken(options, stamped, *this, token, log) || !token.encodeDB("base64", base64))
        return false;

    // Looked up after the Id was inserted, since the offsets behind it have moved.
    const XmlSigMap& map = m_state->document.map();
    const Place place = findPlace(map, selected());
    writeStamp(map, selected(), place, base64, stamp);
    if (stamp.isIncomplete() || !result.append(m_state->text)) return false;
    unsigned int offset = place.inside ? map[place.element].contentBegin : map[place.element].end;
    // An empty tag such as "<a/>" has no inside, so it's first split into a start and an end tag
    // in the copy, which gives a new offset.
    if (place.inside && map.isEmptyTag(place.element))
        offset = xmlOpenEmptyTag(result, offset, map.name(place.element));
    // A stamp always goes behind some tag, so 0 can't be a real position and stands for failure.
    if (!offset || !result.insertAt(stamp, offset)) return false;
    out.takeSb(result);
    return true;
}

bool ClsXmlDSig::AddEncapsulatedTimeStamp(ClsJsonObject& options, ClsStringBuilder& out) {
    Call call(*this, "AddEncapsulatedTimeStamp");
    StringBuffer& text = emptiedText(out.m_str);
    // The refusal of a second stamp is made only here; addEncapsulatedTimeStamp doesn't look for
    // one when it's called directly.
    if (hasEncapsulatedTimeStamp()) return failWith(m_log, "Already has an EncapsulatedTimeStamp.");
    return call.ends(addEncapsulatedTimeStamp(options, text, m_log));
}
