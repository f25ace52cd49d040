/*
 * Builds one signature as pieces of text and splices them into the document at a byte offset.
 * build settles the algorithms, loads the document, finds the offset, and fills m_startTag, m_rest
 * and m_signedInfo, ending with the canonical form of SignedInfo. signInto then signs that form
 * and joins the pieces with the SignatureValue between m_signedInfo and m_rest, so it needs a
 * build that succeeded. The offset and the element indexes belong to the text last loaded into
 * m_document, which is either the caller's or m_changedText.
 */
#include "xmlsig/create/SignatureDraft.h"

#include "core/codings/ContentCoding.h"
#include "core/log/LogContextExitor.h"
#include "crypto/CryptDefs.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/random/_zvPrngR250.h"
#include "pki/cert/ClsCert.h"
#include "pki/keys/ClsPrivateKey.h"
#include "pki/x509/Certificate.h"
#include "publickey/dsa/_zvDsa.h"
#include "publickey/ec/_zvEccKey.h"
#include "publickey/rsa/Rsa2.h"
#include "publickey/rsa/RsaExponent.h"
#include "xml/ClsXml.h"
#include "xml/XmlText.h"
#include "xmlsig/_clsXmlDSigBase.h"
#include "xmlsig/XmlSigHosts.h"

using xmlsig::KeyKind;
static constexpr int kNone = XmlSigMap::kNone;

SignatureDraft::SignatureDraft(const XmlSigSettings& settings, const XmlSigProfile& profile, const XmlSigQuirks& quirks,
                               const DataBuffer& hmacKey, LogBase& log)
    : m_settings(settings), m_profile(profile), m_quirks(quirks), m_hmacKey(hmacKey), m_log(log), m_document(quirks) {
    // One EBICS reference is enough to turn the whole signature into an AuthSignature element,
    // whatever the other references are.
    for (const _xmlSigReference& reference : settings.references)
        m_isEbics |= reference.m_kind == _xmlSigReference::kEbics;
}

// The order of steps matters. The document must be loaded before a place can be found in it, and
// SignedInfo comes after the reference digests because it contains them. Without withKeyInfo the
// KeyInfo is left out and the rest is built the same way.
bool SignatureDraft::build(const StringBuffer& text, const std::deque<_xmlSigObject>& objects, bool withKeyInfo) {
    if (!arePrefixesLegal() || !chooseMethod() || !prepareDocument(text) || !findLocation()) return false;
    writeStartTag();
    if (withKeyInfo && !buildKeyInfo()) return failWith(m_log, "Failed to build KeyInfo.");
    writeObjects(objects);
    XmlSigWriter writer = writerTo(m_rest).line(0);
    // Has to mirror the choice in writeStartTag. The EBICS name is written raw, so it gets no
    // namespace prefix at either end.
    m_isEbics ? writer.raw("</AuthSignature>") : writer.end("Signature");
    if (!computeReferenceDigests()) return failWith(m_log, "Failed to compute reference digests...");
    writeSignedInfo();
    // The writers return no result, so text that couldn't be stored is noticed here.
    // Canonicalizing comes last, so that a truncated piece is not signed.
    return !m_startTag.isIncomplete() && !m_signedInfo.isIncomplete() && !m_rest.isIncomplete() &&
           canonicalizeSignedInfo();
}

bool SignatureDraft::arePrefixesLegal() const {
    std::vector<const StringBuffer*> prefixes{&m_settings.sigNamespacePrefix, &m_settings.incNamespacePrefix};
    for (const XmlSigSettings::Namespace& extra : m_settings.extraNamespaces) prefixes.push_back(&extra.prefix);
    for (const StringBuffer* prefix : prefixes) {
        StringBuffer legal;
        // An empty prefix passes, as it stands for the default namespace. Otherwise a true result
        // from replaceXmlName means refusal, and so does a colon: "ds" can pass, "ds:x" can't. XML
        // reserves xml and xmlns, which is why they are named one by one.
        if (!prefix->getSize() || !(replaceXmlName(prefix->getString(), legal) || prefix->containsChar(':') ||
                                    prefix->equals("xml") || prefix->equals("xmlns")))
            continue;
        m_log.LogDataSb("prefix", *prefix);
        return failWith(m_log, "A namespace in the signature has a prefix that XML doesn't allow.");
    }
    return true;
}

bool SignatureDraft::chooseMethod() {
    if (!m_method.setName(m_settings.signedInfoCanonAlg, m_log)) return false;
    // writeSignedInfo goes by m_method.prefixList when it decides on an InclusiveNamespaces
    // element, which belongs to exclusive canonicalization.
    if (m_method.isExclusive()) m_method.prefixList = m_settings.signedInfoPrefixList;
    m_method.attrSortingBug = m_quirks.sortsByName();
    m_method.emitNsDecls = !m_quirks.m_skXmlSignedDoc;
    // RSA is the starting value when there is neither a private key nor a certificate. A draft
    // without a key can thus still be built up to its SignedInfo, and it is sign that reports the
    // absence.
    int keyType = _zvPublicKey::kRsa, bits = 0;
    if (m_settings.privateKey) {
        if (!m_settings.privateKey->toPrivateKey(m_key)) return false;
        keyType = m_key.getKeyType();
    } else if (m_settings.cert) {
        // No private key is in memory here, but the type from the certificate is needed for the
        // SignatureMethod URI before a token does the signing.
        keyType = m_settings.cert->getCertificateDoNotDelete()->getCertKeyType2(bits, m_key, m_log);
    }
    if (keyType == _zvPublicKey::kEd25519) return failWith(m_log, "An Ed25519 key cannot make XML signatures.");
    // A private key rules out HMAC, while an HMAC key wins over a certificate that stands alone.
    // With an ECDSA certificate and an HMAC key, for example, the kind is kHmac.
    m_kind = !m_settings.privateKey && !m_hmacKey.empty() ? KeyKind::kHmac
             : keyType == _zvPublicKey::kDsa              ? KeyKind::kDsa
             : keyType == _zvPublicKey::kEcc              ? KeyKind::kEcdsa
             : m_settings.usesPss()                       ? KeyKind::kRsaPss
                                                          : KeyKind::kRsa;
    const bool isRsa = m_kind == KeyKind::kRsa || m_kind == KeyKind::kRsaPss;
    const int signingAlg = CryptDefs::signingAlg_strToInt(m_settings.signingAlg.getString());
    m_hashId = _zvHash::hashId(m_settings.signedInfoDigestMethod.getString(), m_log);
    // An unknown digest method gives a negative hash id. It skips this check so that the next
    // statement can refuse it by the name that was set.
    if (m_hashId >= 0 && isRsa && !CryptDefs::isSigningAlg(signingAlg, m_hashId, m_log)) return false;
    // A null URI means that this kind of key has no signature method with this hash, so
    // writeSignedInfo can rely on getting one.
    return xmlsig::signatureUri(m_kind, m_hashId) ||
           xmlsig::refuseDigestMethod(m_settings.signedInfoDigestMethod, m_log);
}

// ---- The document ----

bool SignatureDraft::reserialize(const StringBuffer& text, bool addSgntr) {
    static constexpr char kSgntr[] = "Body|AppHdr|Sgntr";
    const bool compact = m_settings.behaves("CompactSignedXml");
    const ClsRef<ClsXml> tree(ClsXml::createNewCls());
    if (!tree || !tree->loadXml(text, true)) return false;
    // The element is added if it is absent, so that there is a place for the signature. An
    // existing one is kept, and then the text is rewritten just for compact output.
    if (addSgntr && !ClsRef<ClsXml>(tree->findChild(kSgntr))) {
        m_log.LogInfo("Auto-creating Sgntr element...");
        if (!tree->updateChildContent(kSgntr, "")) return false;
    } else if (!compact) {
        // m_changedText stays empty, which tells prepareDocument to go on with the text it was
        // given, byte for byte.
        return true;
    }
    // Compact output keeps an XML declaration if the text had one and doesn't gain one otherwise.
    if (compact) tree->put_EmitXmlDecl(mentions(text, "<?xml"));
    return tree->getXml(compact, m_changedText);
}

bool SignatureDraft::prepareDocument(const StringBuffer& given) {
    const bool compact = m_settings.behaves("CompactSignedXml");
    if (given.containsChar('<') && (compact || m_quirks.m_cmaStpDocument) &&
        !reserialize(given, m_quirks.m_cmaStpDocument))
        return false;
    // With no document, the signature follows a bare XML declaration of 38 characters and a line
    // end, so m_offset becomes 40. A nonzero offset at this stage is what makes findLocation skip
    // its search.
    if (!given.getSize())
        m_offset = m_changedText.append("<?xml version=\"1.0\" encoding=\"UTF-8\"?>\r\n") ? m_changedText.getSize() : 0;
    const StringBuffer& text = m_changedText.getSize() ? m_changedText : given;
    // The signature's line ends follow the document: "\n" if it has line feeds but no "\r\n",
    // otherwise "\r\n", also for a document on a single line. A compacted document gets no
    // indented signature.
    if (m_settings.behaves("IndentedSignature") && !(compact && given.containsChar('<')))
        m_lineEnd = !text.containsChar('\n') || mentions(text, "\r\n") ? "\r\n" : "\n";

    m_log.LogInfo("Doing first SAX parse...");
    m_document.load(text, m_log);
    StringBuffer uri;
    // Looks at the document element alone, index 0, and the size test keeps that index valid. When
    // true, writeStartTag and writeSignedInfo leave out the signature's own declaration.
    m_isPrefixDeclared = m_settings.behaves("OmitAlreadyDefinedSigNamespace") &&
                         m_settings.sigNamespacePrefix.getSize() && map().size() &&
                         map().declares(0, m_settings.sigNamespacePrefix.getString(), uri);
    return true;
}

bool SignatureDraft::findLocation() {
    if (m_offset) return true;  // there is no document
    if (map().isReadable() && map().size() && !map().isOneDocument())
        return failWith(m_log, "The XML is not one well-formed document.");
    if (map().isReadable() && !map().isForAllReaders(m_log)) return false;
    // Where several elements share the path, the last one is taken. An unreadable document ends in
    // the same error branch as a path that leads nowhere.
    const int element = map().isReadable() ? map().lastAtPath(m_settings.sigLocation.getString()) : kNone;
    if (element == kNone) {
        if (!map().isOneDocument()) m_log.LogError("The XML is not one well-formed document.");
        m_log.LogError(m_settings.sigLocation.getSize() ? "SigLocation leads to no element of the document."
                                                        : "SigLocation isn't set: it tells where the signature goes.");
        m_log.LogError("The location of where to insert the Signature was not found.");
        m_log.LogDataSb("SigLocation", m_settings.sigLocation);
        m_log.LogDataLong("SigLocationMod", m_settings.sigLocationMod);
        return false;
    }
    if (m_settings.sigLocationMod != XmlSigSettings::kLastChild) {
        // The signature becomes a sibling, so its context is the parent. Beside the document
        // element it would be a second root, which XML forbids. For b in <a><b/></a>, kBefore
        // gives offset 3 and the other case 7.
        m_parent = map().parent(element);
        if (m_parent == kNone) return failWith(m_log, "A signature cannot stand beside the document element.");
        m_offset = m_settings.sigLocationMod == XmlSigSettings::kBefore ? map()[element].begin : map()[element].end;
        return true;
    }
    m_parent = element;
    m_offset = map()[element].contentEnd;
    // A tag like <a/> has no inside to insert into, so it is first opened to <a></a>, which puts
    // the offset at 3.
    if (!map().isEmptyTag(element)) return true;
    LogContextExitor context(m_log, "expandEmptyElement");
    // The caller's text is const, so the tag is opened in a copy, unless an earlier step has
    // already made one.
    if (!m_changedText.getSize() && !m_changedText.append(map().text())) return false;
    m_offset = xmlOpenEmptyTag(m_changedText, m_offset, map().name(element));
    // Opening the tag shifts what follows it, so the document is loaded again to bring the map's
    // positions in line with the new text. An offset of zero counts as failure.
    return m_document.load(m_changedText, m_log) && m_offset;
}

// ---- The elements ----

void SignatureDraft::writeStartTag() {
    XmlSigWriter writer = writerTo(m_startTag);
    m_isEbics ? writer.raw("<AuthSignature") : writer.start("Signature");
    // This profile has the Id in front of the namespace declarations, the others behind them. The
    // two tests on colombian exclude each other, so the Id is written once.
    if (m_profile.colombian) writer.attribute("Id", m_settings.sigId);
    if (!m_isPrefixDeclared) writer.declare(m_settings.sigNamespacePrefix.getString(), m_settings.sigNamespaceUri);
    for (const XmlSigSettings::Namespace& extra : m_settings.extraNamespaces) {
        // Declaring the signature's own prefix a second time would repeat an attribute, which
        // isn't well-formed.
        if (!extra.prefix.equals(m_settings.sigNamespacePrefix)) writer.declare(extra.prefix.getString(), extra.uri);
    }
    if (!m_profile.colombian) writer.attribute("Id", m_settings.sigId);
    writer.open();
}

void SignatureDraft::writeObjects(const std::deque<_xmlSigObject>& objects) {
    XmlSigWriter writer = writerTo(m_rest);
    for (const _xmlSigObject& object : objects) {
        writer.line(1).start("Object");
        // Repeats the ds declaration on the Object tag itself, for an object that has an Id and
        // mentions the registry host.
        if (m_settings.compactRegistry && object.m_objectId.getSize() && m_settings.sigNamespacePrefix.equals("ds") &&
            mentions(object.m_content, XmlSigHosts::table().polishRegistry))
            writer.declare("ds", xmlsig::kNamespace);
        writer.attributeIfSet("Id", object.m_objectId)
            .attributeIfSet("MimeType", object.m_mimeType)
            .attributeIfSet("Encoding", object.m_encoding)
            .open();
        const char* content = object.m_content.getString();
        // Markup may start on a line of its own, but in front of plain text or base64 a line break
        // would become part of the content. Leading blanks are skipped for the test; content of
        // blanks alone ends at the terminating zero and counts as text.
        if (content[strspn(content, " \t\r\n")] == '<') writer.line(2);
        writer.raw(content).end("Object");
    }
}

void SignatureDraft::writeInclusiveNamespaces(StringBuffer& out, const StringBuffer& prefixList) const {
    const char* prefix = m_settings.incNamespacePrefix.getString();
    // A second writer is needed because this element has a prefix of its own, which it also
    // declares itself.
    XmlSigWriter writer(out, prefix);
    writer.start("InclusiveNamespaces");
    if (m_profile.colombian) writer.attribute("PrefixList", prefixList);
    writer.declare(prefix, m_settings.incNamespaceUri);
    if (!m_profile.colombian) writer.attribute("PrefixList", prefixList);
    writer.raw("/>");
}

void SignatureDraft::writeReference(XmlSigWriter& writer, const _xmlSigReference& reference,
                                    const Digested& digested) const {
    writer.line(2).start("Reference").attributeIfSet("Id", reference.m_id);
    if (reference.m_refType.getSize() || m_settings.behaves("EmptyTypeAttrs"))
        writer.attribute("Type", reference.m_refType);
    StringBuffer uri;
    // A reference into the document is a fragment: the id "abc" becomes "#abc", and an empty id
    // stays empty, meaning the whole document. An external URI is written as given.
    if (!reference.isExternal() && reference.m_uri.getSize()) uri.appendChar('#');
    uri.append(reference.m_kind == _xmlSigReference::kEbics ? xmlsig::kEbicsFragment : reference.m_uri.getString());
    // An empty URI attribute and a missing one are different things in a signature. It is left out
    // just when the URI is empty, the reference is internal, and either the reference or the
    // document type asks for that.
    if (uri.getSize() || reference.isExternal() || !(reference.m_uriOmitted || m_quirks.m_cmaStpDocument))
        writer.attribute("URI", uri);
    // The transforms were stored as text together with the digest, so they are copied and not
    // worked out again.
    writer.open().raw(digested.transformsXml);
    writer.line(3)
        .start("DigestMethod")
        .attribute("Algorithm", xmlsig::digestUri(digested.hashId))
        .endEmpty("DigestMethod", m_settings.behaves("NoXmlShorthand"));
    writer.line(3).element("DigestValue", digested.value).line(2).end("Reference");
}

void SignatureDraft::writeSignedInfo() {
    const bool endTags = m_settings.behaves("NoXmlShorthand");
    XmlSigWriter writer = writerTo(m_signedInfo);
    writer.line(1).start("SignedInfo");
    // Declared again on SignedInfo although the start tag has it too, except where the document
    // element already declares the prefix and both leave it out.
    if (m_settings.compactRegistry && m_settings.sigNamespacePrefix.getSize() && !m_isPrefixDeclared)
        writer.declare(m_settings.sigNamespacePrefix.getString(), m_settings.sigNamespaceUri);
    writer.attributeIfSet("Id", m_settings.signedInfoId).open();

    writer.line(2).start("CanonicalizationMethod").attribute("Algorithm", m_method.uri());
    if (m_method.prefixList.getSize()) {
        // The start tag must be closed first, because writeInclusiveNamespaces appends to the same
        // m_signedInfo through another writer.
        writer.open();
        writeInclusiveNamespaces(m_signedInfo, m_method.prefixList);
        writer.end("CanonicalizationMethod");
    } else {
        writer.endEmpty("CanonicalizationMethod", endTags);
    }
    writer.line(2)
        .start("SignatureMethod")
        .attribute("Algorithm", xmlsig::signatureUri(m_kind, m_hashId))
        .endEmpty("SignatureMethod", endTags);
    // m_digests[i] belongs to references[i], so the two lists must keep the same order.
    for (size_t i = 0; i < m_digests.size(); ++i) writeReference(writer, m_settings.references[i], m_digests[i]);
    // The line end behind the end tag is stored here as well, since signInto appends the
    // SignatureValue directly after this piece.
    writer.line(1).end("SignedInfo").line(1);
}

bool SignatureDraft::canonicalizeSignedInfo() {
    LogContextExitor context(m_log, "canonicalizeSignedInfo");
    StringBuffer excerpt;
    // Canonical XML depends on the namespaces in scope, so SignedInfo is put behind the context of
    // its parent and the signature's start tag, not canonicalized by itself. A change to the start
    // tag after this point would make the signature invalid.
    if (!map().appendContext(m_parent, m_document.topAround(m_parent), excerpt) || !excerpt.append(m_startTag))
        return false;
    // Marks where SignedInfo's piece begins: what stands before it gives context and is not itself
    // what gets signed.
    const unsigned int offset = excerpt.getSize();
    return excerpt.append(m_signedInfo) && m_method.apply(excerpt, nullptr, offset, m_canonicalSignedInfo, m_log);
}

// ---- Signing ----

bool SignatureDraft::signWithPrivateKey(const DataBuffer& digest, DataBuffer& signature) {
    if (ClsCert* cert = m_settings.cert.get()) {
        XString name;
        // The name is wanted for the log, and failing to get it doesn't stop the signing.
        if (cert->getSubjectDn(m_profile.certDnFormat, !m_profile.encodedNameOrder, name, m_log))
            m_log.LogDataX("signingCertDN", name);
        // A certificate from another key pair would let signing succeed and verification fail, so
        // it is caught here unless the behavior turns the check off.
        if (!m_settings.behaves("NoVerifySameCert") && !cert->verifyKeyMatches(m_key, m_log))
            return failWith(m_log, "Trying to sign with a private key that does not match the certificate.");
    }
    const unsigned char* hash = digest.getData2();
    if (m_kind == KeyKind::kDsa) {
        return _zvDsa::sign_hash_for_ssh(hash, digest.getSize(), *m_key.getDsaKey_careful(), signature, m_log) ||
               failWith(m_log, "Unable to create DSA signature.");
    }
    if (m_kind == KeyKind::kEcdsa) {
        _zvPrngR250 random;
        return m_key.getEccKey_careful()->eccSignHash(hash, digest.getSize(), random, false, signature, m_log) ||
               failWith(m_log, "Unable to create ECDSA signature.");
    }
    // chooseMethod falls back to an RSA kind for a key type it doesn't name, so the key is tested
    // before its RSA part is dereferenced.
    if (!m_key.isRsa()) return failWith(m_log, "Not an RSA key.");
    return Rsa2::padAndSignHash(hash, digest.getSize(), m_kind == KeyKind::kRsaPss ? Rsa2::kPss : Rsa2::kPkcs15,
                                m_hashId, -1, *m_key.getRsaKey_careful(), RsaExponent::kPrivate, signature, m_log) ||
           failWith(m_log, "Failed to RSA sign.");
}

bool SignatureDraft::sign(DataBuffer& signature) {
    DataBuffer digest;
    // What is hashed is the canonical form, not m_signedInfo as it stands in the document, because
    // a verifier canonicalizes before hashing.
    _zvHash::doHash(m_canonicalSignedInfo.getString(), m_canonicalSignedInfo.getSize(), m_hashId, digest);
    if (m_log.m_verboseLogging) {
        m_log.LogDataSb("canonSignedInfo", m_canonicalSignedInfo);
        m_log.LogDataHexDb("signedInfoHash", digest);
    }
    if (m_settings.privateKey) return signWithPrivateKey(digest, signature);
    // HMAC does its own hashing, so it gets the canonical text and not the digest.
    if (m_kind == KeyKind::kHmac)
        return xmlsig::hmac(m_canonicalSignedInfo, m_hmacKey, m_hashId, signature) || failWith(m_log, "HMAC failed.");
    // A token that fails to sign falls through to the general messages below, the same ones as for
    // having no key at all.
    if (m_settings.cert && signOnToken(*m_settings.cert->getCertificateDoNotDelete(), digest, signature)) return true;
    m_log.LogError("No signature was created because no certificate, private key, or HMAC key was provided.");
    m_log.LogError("If your application called SetX509Cert, make sure it returned a success status.");
    return failWith(m_log,
                    "Make sure all previous calls to Zelvane methods involving private keys, certificates, etc, "
                    "returned successful.");
}

StringBuffer SignatureDraft::base64Of(const DataBuffer& bytes, bool forceLines) const {
    StringBuffer text;
    // Three forms are possible: one unbroken line, lines of 76 characters with "&#xD;", or the
    // same with "&#13;". forceLines picks the second whatever the behaviors say. A 256-byte
    // signature has 344 base64 characters, so it makes four full lines and one of 40.
    const bool hexEntity = forceLines || m_settings.behaves("Base64CrEntity");
    if (!hexEntity && !m_settings.behaves("Base64Cr13Entity")) {
        ContentCoding::encodeBase64_noCrLf(bytes.getData2(), bytes.getSize(), text);
        return text;
    }
    ContentCoding coding;
    coding.setLineLength(76);
    coding.encodeBase64_crEntity(bytes.getData2(), bytes.getSize(), text);
    // Both spellings stand for a carriage return, so the decoded value is the same.
    if (!hexEntity) text.replaceAllOccurances("&#xD;", "&#13;");
    return text;
}

bool SignatureDraft::signInto(StringBuffer& out) {
    DataBuffer signature;
    if (!sign(signature)) return false;
    StringBuffer value;
    writerTo(value)
        .start("SignatureValue")
        .attributeIfSet("Id", m_settings.sigValueId)
        .open()
        .raw(base64Of(signature, m_profile.colombian))
        .end("SignatureValue");
    const unsigned int textSize = map().text().getSize();
    // Added up in 64 bits because the sum of 32-bit sizes could wrap around and pass the limit
    // below.
    const uint64_t size =
        uint64_t{textSize} + m_startTag.getSize() + m_signedInfo.getSize() + value.getSize() + m_rest.getSize();
    // The document's two slices meet at m_offset, so its text comes through unchanged around the
    // signature. If an append fails midway, out holds an unfinished document, which the caller
    // must not use.
    return size < UINT32_MAX && !value.isIncomplete() && out.expectNumBytes(static_cast<unsigned int>(size)) &&
           map().slice(0, m_offset).appendTo(out) && out.append(m_startTag) && out.append(m_signedInfo) &&
           out.append(value) && out.append(m_rest) && map().slice(m_offset, textSize).appendTo(out);
}
