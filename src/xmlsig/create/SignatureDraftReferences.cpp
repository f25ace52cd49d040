// Which transforms each reference gets, and its digest.
#include "core/log/LogContextExitor.h"
#include "crypto/hash/_zvHash.h"
#include "xmlsig/_clsXmlDSigBase.h"
#include "xmlsig/create/SignatureDraft.h"

using Reference = _xmlSigReference;
using xmlsig::Canonicalization;

static constexpr int kNone = XmlSigMap::kNone;
static constexpr char kXPath[] = "http://www.w3.org/TR/1999/REC-xpath-19991116";
static constexpr char kXPathFilter[] = "http://www.w3.org/2002/06/xmldsig-filter2";

// True for what lies in the signature itself: an Object, or the KeyInfo by its Id. The test for an
// empty URI is needed because that means the whole document and would otherwise equal a keyInfoId
// that isn't set.
bool SignatureDraft::isInSignature(const Reference& reference) const {
    return reference.m_kind == Reference::kObject ||
           (reference.m_kind == Reference::kSameDocument && reference.m_uri.getSize() &&
            reference.m_uri.equals(m_settings.keyInfoId));
}

// Instead of a canonicalization.
static bool isBase64(const Reference& reference) {
    StringBuffer name(reference.m_canonMethod);
    name.trim2();
    return name.equalsIgnoreCase("Base64");
}

// ---- Transforms ----

SignatureDraft::Flags SignatureDraft::flagsOf(const Reference& reference, int element) const {
    const auto behaves = [&](const char* keyword) { return m_settings.behaves(keyword); };
    // What is outside the document or inside the signature has no signature to leave out, so of
    // all flags such a reference can get only ebXml, and an external one not even that.
    const bool isOfDocument = !reference.isExternal() && !isInSignature(reference);
    const bool forced = behaves("ForceAddEnvelopedSignatureTransform");
    Flags flags{};
    flags.ebXml = !reference.isExternal() && behaves("ebXmlTransform");
    if (!isOfDocument) return flags;
    // If the signed element will contain the signature, the signature must be left out of the
    // digest: it holds that digest, and its value is made later. Forcing adds the transform even
    // where the element doesn't contain the signature.
    flags.enveloped = (forced || map().contains(element, m_parent)) && !behaves("NoEnvelopedSignatureTransform") &&
                      !m_quirks.m_cmaStpDocument;
    flags.subtractSignature = flags.enveloped && behaves("TransformSubtractSignature");
    // At most one of subtractSignature and ublSignatures is set. The enveloped flag stays true
    // beside them, and writeTransforms then writes the special form in place of the plain one.
    flags.ublSignatures = flags.enveloped && !flags.subtractSignature && behaves("UBLDocumentSignatures");
    flags.signatureXPath = behaves("TransformSignatureXPath");
    flags.notAncestorOrSelf = behaves("NotAncestorSelfSignature");
    // These two leave out signatures by themselves. It has to come after the lines that derive
    // subtractSignature and ublSignatures from the flag, which keep their values.
    if (!forced && (flags.signatureXPath || flags.notAncestorOrSelf)) flags.enveloped = false;
    return flags;
}

// The two that leave out all signatures. An XPath can't name an element of the default namespace, so it needs a prefix.
void SignatureDraft::writeXPathTransform(XmlSigWriter& writer, bool subtract) const {
    const bool hasPrefix = m_settings.sigNamespacePrefix.getSize();
    const char* prefix = hasPrefix ? m_settings.sigNamespacePrefix.getString() : "dsig";
    if (subtract) {
        writer.start("Transform")
            .attribute("Algorithm", kXPathFilter)
            .raw("><dsig-xpath:XPath")
            .declare("dsig-xpath", kXPathFilter);
        // "dsig" is a stand-by prefix that nothing around declares, so it is declared where it is
        // used. A prefix from the settings is left to the tags around.
        if (!hasPrefix) writer.declare(prefix, xmlsig::kNamespace);
        writer.raw(" Filter=\"subtract\">/descendant::").raw(prefix).raw(":Signature</dsig-xpath:XPath>");
    } else {
        writer.line(4)
            .start("Transform")
            .attribute("Algorithm", kXPath)
            .open()
            .start("XPath")
            .declare(prefix, xmlsig::kNamespace);
        // The raw text starts with the ">" of the XPath start tag, which had to stay open for the
        // declaration. The filter keeps the nodes that neither are a Signature nor lie in one.
        writer.raw(">not(ancestor-or-self::").raw(prefix).raw(":Signature)").end("XPath");
    }
    writer.end("Transform");
}

static void writeEbXmlTransform(XmlSigWriter& writer) {
    writer.line(4).start("Transform").attribute("Algorithm", kXPath).open();
    writer.line(5).start("XPath").declare("SOAP-ENV", "http://schemas.xmlsoap.org/soap/envelope/").open();
    // Leaves out whatever is at or below an element with one of these two actors. Such SOAP header
    // parts are meant for stations on the way, which may change them after signing.
    writer.raw(
        "not(ancestor-or-self::node()[@SOAP-ENV:actor=\"urn:oasis:names:tc:ebxml-msg:actor:nextMSH\"] | "
        "ancestor-or-self::node()[@SOAP-ENV:actor=\"http://schemas.xmlsoap.org/soap/actor/next\"])");
    writer.line(4).end("XPath").end("Transform");
}

// The element around the signature declares "sig", if it has that prefix itself.
void SignatureDraft::writeUblTransform(XmlSigWriter& writer) const {
    StringBuffer uri, known;
    // Climbs from the signature's parent to the nearest UBLDocumentSignatures, to learn which
    // namespace its prefix stands for. The "sig" in the XPath must mean the same one.
    int around = m_parent;
    while (around != kNone && !map().name(around).isNamed("UBLDocumentSignatures")) around = map().parent(around);
    // Also true when no URI is found, since there is nothing to declare then. If "sig" is bound to
    // some other URI at the parent, this is false and the XPath declares its own.
    const bool isDeclared = !map().namespaceOf(around, map().name(around).prefix(), uri) ||
                            (map().namespaceOf(m_parent, "sig", known) && known.equals(uri));
    writer.start("Transform").attribute("Algorithm", kXPath).open().start("XPath");
    if (!isDeclared) writer.declare("sig", uri);
    // For a node outside the signatures element the counts are 1 and 0, so it is kept. For a node
    // inside, the union adds nothing new, 1 is not greater than 1, and the node is left out.
    writer.raw(
        ">count(ancestor-or-self::sig:UBLDocumentSignatures | here()/ancestor::sig:UBLDocumentSignatures[1]) &gt; "
        "count(ancestor-or-self::sig:UBLDocumentSignatures)");
    writer.end("XPath").end("Transform");
}

// The canonicalization comes last: what it gives is no longer this document, in which the others find the signature.
void SignatureDraft::writeTransforms(const Reference& reference, const Canonicalization& method, const Flags& flags,
                                     StringBuffer& out) {
    const bool endTags = !reference.isExternal() || m_settings.behaves("NoXmlShorthand");
    StringBuffer list;
    XmlSigWriter writer = writerTo(list);
    const auto begin = [&](const char* uri) -> XmlSigWriter& {
        return writer.line(4).start("Transform").attribute("Algorithm", uri);
    };
    // With signatureXPath this transform is written even though flagsOf may have cleared the
    // enveloped flag; the XPath then follows it.
    if ((flags.enveloped && !flags.ublSignatures && !flags.subtractSignature) || flags.signatureXPath)
        begin(xmlsig::kEnveloped).endEmpty("Transform", endTags);
    if (flags.notAncestorOrSelf || flags.signatureXPath) writeXPathTransform(writer, false);
    if (flags.ebXml) writeEbXmlTransform(writer);
    if (flags.ublSignatures) writeUblTransform(writer);
    if (flags.subtractSignature) writeXPathTransform(writer, true);
    // Decoding gives bytes and not nodes, so no canonicalization follows.
    if (isBase64(reference)) {
        begin(xmlsig::kBase64).raw("/>");
    } else if (method.prefixList.getSize()) {
        begin(method.uri()).open();
        // "_EMPTY_" asks for an InclusiveNamespaces element with an empty list, whereas an empty
        // setting writes no such element. The call appends to the same buffer as the writer,
        // between the start and the end tag.
        writeInclusiveNamespaces(list, method.prefixList.equals("_EMPTY_") ? "" : method.prefixList);
        writer.end("Transform");
    } else if (reference.m_canonMethod.getSize() || flags.signatureXPath ||
               reference.m_kind == Reference::kExternalXml) {
        // A reference into this document that names no method gets no Transform for it. By the XML
        // Signature standard a verifier then uses Canonical XML 1.0 to turn nodes into bytes.
        begin(method.uri()).endEmpty("Transform", endTags);
    }
    // Transforms must hold at least one Transform, so the list is made in a buffer of its own
    // first and the element is left out if that stays empty.
    if (list.getSize()) writerTo(out).line(3).start("Transforms").open().raw(list).line(3).end("Transforms");
}

// ---- Digests ----

bool SignatureDraft::digestExternal(const Reference& reference, const Canonicalization& method, Digested& digested) {
    // Bytes and files are hashed as they are. Any other kind that comes here is taken as XML text
    // and canonicalized first.
    if (reference.m_kind == Reference::kExternalBytes)
        return xmlsig::digest64(reference.m_binaryData.getData2(), reference.m_binaryData.getSize(), digested.hashId,
                                digested.value);
    if (reference.m_kind == Reference::kExternalFile) {
        bool opened;
        return xmlsig::digest64OfFile(XString(reference.m_textContent.getString()), digested.hashId, digested.value,
                                      opened, m_log);
    }
    StringBuffer canonical;
    return method.apply(reference.m_textContent, nullptr, 0, canonical, m_log) &&
           xmlsig::digest64(canonical.getString(), canonical.getSize(), digested.hashId, digested.value);
}

// From the Transforms as they are written, just as a verifier will.
bool SignatureDraft::digestInternal(const Reference& reference, SignedText& text, int parent, Digested& digested) {
    // Fills the structure that a parsed Reference element would give, so that SignedText::digest
    // needn't know that the signature is still being made.
    DSigReference written;
    written.m_uriOmitted = reference.m_uriOmitted || m_quirks.m_cmaStpDocument;
    written.m_digestMethod.append(xmlsig::digestUri(digested.hashId));
    // The URI is kept in its escaped form, as it goes into the XML, and has to be decoded before
    // it can match an Id. EBICS references use a fixed fragment in place of their own URI.
    xmlAppendDecoded(reference.m_kind == Reference::kEbics ? xmlsig::kEbicsFragment : reference.m_uri.getString(),
                     written.m_uri);
    if (digested.transformsXml.getSize()) {
        const XmlSigMap transforms(digested.transformsXml, m_log);
        // The Transforms may come from the caller as ready XML and so may be malformed.
        if (!transforms.isOneDocument()) {
            m_log.LogDataSb("rf_transformsXml", digested.transformsXml);
            return failWith(m_log, "Failed to load transforms XML");
        }
        written.parseTransforms(transforms, 0);
    }
    // The document doesn't contain the signature yet, so the transforms are told its future parent
    // instead. For the excerpt with the signature in it, the parent is kNone.
    if (text.digest(written, {kNone, parent}, digested.value, m_log) != SignedText::kOk) return false;
    m_log.LogDataSb("calculatedDigest", digested.value);
    return true;
}

// `signature` holds the signature so far inside its ancestors, which are the document's.
bool SignatureDraft::findTarget(const Reference& reference, const SignedText& signature, int signatureElement,
                                bool& inSignature, int& element) {
    // There is no Id to look up. The element stays kNone and inSignature false, so the digest is
    // taken from the document.
    if (reference.m_kind == Reference::kEbics) return true;
    StringBuffer id;
    xmlAppendDecoded(reference.m_uri.getString(), id);
    // An empty URI means the whole document, which is element 0, or nothing if the text is empty.
    std::vector<int> found = id.getSize() ? map().withId(id.getString()) : std::vector<int>(map().size() ? 1 : 0, 0);
    for (int inner : signature.map().withId(id.getString())) {
        // The ancestors in the excerpt are copies of the document's and were already looked up
        // there; counted again, they would pass for duplicates. If the signature is element 3, an
        // Id on element 1 is skipped and one on element 5 is taken.
        if (inner < signatureElement || !id.getSize()) continue;
        inSignature = true;
        found.push_back(inner);
    }
    // SignatureValue, SignedInfo and the Reference elements are not in the excerpt, so their Ids
    // are compared by value.
    const bool isOwnId = id.getSize() && (id.equals(m_settings.sigValueId) || id.equals(m_settings.signedInfoId) ||
                                          m_referenceIds.count(id.getString()));
    const bool wantsSignature = isInSignature(reference);
    const char* const missing =
        wantsSignature ? "Did not find Object or KeyInfo Reference Id" : "Did not find same-document Reference Id";
    const char* problem = nullptr;
    // A shared Id would leave open which element was signed. An Id that only belongs to one of the
    // signature's own parts gives 0 + 1, passes here, and is reported as missing below because
    // nothing was found.
    if (found.size() + isOwnId > 1) {
        problem = "More than one element has the Id.";
    } else if (!map().size() && !wantsSignature) {
        problem = "There is no XML to sign: the text is empty.";
    } else if (found.empty() || (wantsSignature ? !id.getSize() : inSignature)) {
        problem = missing;
    } else if (!m_usedIds.insert(id.getString()).second) {
        m_log.LogError("Two references have the same Id.");
        problem = missing;
    } else if (wantsSignature && (inSignature ? found[0] == signatureElement : map().contains(found[0], m_parent))) {
        problem = "An Object reference cannot cover the signature itself.";
    } else {
        element = found[0];
        return true;
    }
    m_log.LogError(problem);
    m_log.LogDataSb("referenceId", reference.m_uri);
    return false;
}

// The signature so far is put between the start and end tags of its future ancestors and parsed,
// so that KeyInfo and Objects inherit the namespaces they will have in the finished document.
// m_parent, m_startTag and m_rest must be complete before; a later change to them would not be in
// the digests.
bool SignatureDraft::computeReferenceDigests() {
    LogContextExitor context(m_log, "computeReferenceDigests");
    StringBuffer excerpt;
    map().appendContext(m_parent, kNone, excerpt);
    // Taken before the start tag is appended, so it is where the Signature element begins in the
    // excerpt.
    const unsigned int offset = excerpt.getSize();
    SignedText signature(m_quirks);
    if (!excerpt.append(m_startTag) || !excerpt.append(m_rest) || !map().appendEndTags(m_parent, excerpt) ||
        !signature.load(excerpt, m_log))
        return failWith(m_log, "The KeyInfo or an Object is not well-formed XML.");
    const int signatureElement = signature.map().elementAt(offset);
    // Collected before the loop, since a reference may carry the Id of one that comes later.
    for (const Reference& reference : m_settings.references) m_referenceIds.insert(reference.m_id.getString());

    // A missing target or failed digest doesn't end the loop, so one run logs the problems of all
    // such references. An unknown digest or canonicalization method ends it at once.
    bool ok = true;
    for (const Reference& reference : m_settings.references) {
        LogContextExitor referenceContext(m_log, "reference");
        m_log.LogDataSb("URI", reference.m_uri);
        // Added even if the target turns out to be missing, which keeps m_digests in step with the
        // references. The C++ reference is good only for this round, as the next emplace_back may
        // move the elements.
        Digested& digested = m_digests.emplace_back();
        digested.hashId = _zvHash::hashId(reference.m_digestMethod.getString(), m_log);
        if (!xmlsig::digestUri(digested.hashId)) return xmlsig::refuseDigestMethod(reference.m_digestMethod, m_log);
        bool inSignature = false;
        int element = kNone;
        if (!reference.isExternal() && !findTarget(reference, signature, signatureElement, inSignature, element)) {
            ok = false;
            continue;
        }
        Canonicalization method;
        if (!isBase64(reference) && !method.setName(reference.m_canonMethod, m_log)) return false;
        if (method.isExclusive()) method.prefixList = reference.m_prefixList;
        method.attrSortingBug = m_quirks.sortsByName();
        // Transforms given by the caller are taken as they are and the flags are not consulted.
        // Otherwise flagsOf needs the element that findTarget has just found.
        digested.transformsXml = reference.m_transformsXml;
        if (!digested.transformsXml.getSize())
            writeTransforms(reference, method, flagsOf(reference, element), digested.transformsXml);
        ok &= reference.isExternal() ? digestExternal(reference, method, digested)
              : inSignature          ? digestInternal(reference, signature, kNone, digested)
                                     : digestInternal(reference, m_document, m_parent, digested);
    }
    return ok;
}
