/*
 * Collects in m_settings what to sign, with which keys and how, and turns that into a signed XML
 * text. CreateXmlDSig, CreateXmlDSigSb and ConstructSignedInfo all go through createXmlDSig, which
 * adapts to the receiver that the document's text points to, fills in the objects, builds a draft,
 * signs it and adds a time stamp if one is wanted. At least one reference has to be added before
 * that. The settings outlive a call, including what signing itself puts there, such as a generated
 * signature ID.
 */
#include "xmlsig/create/ClsXmlDSigGen.h"

#include "core/base/MethodCall.h"
#include "json/ClsJsonObject.h"
#include "json/JsonSettings.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"
#include "pki/cert/ClsCert.h"
#include "pki/keys/ClsPrivateKey.h"
#include "pki/x509/Certificate.h"
#include "xml/ClsXml.h"
#include "xmlsig/create/SignatureDraft.h"
#include "xmlsig/create/Xades.h"
#include "xmlsig/verify/ClsXmlDSig.h"
#include "xmlsig/XmlSigHosts.h"

using Reference = _xmlSigReference;

static StringBuffer trimmed(const XString& text) {
    StringBuffer copy(text.getUtf8Sb());
    copy.trim2();
    return copy;
}

XmlSigSettings::XmlSigSettings() = default;
XmlSigSettings::~XmlSigSettings() = default;

ClsXmlDSigGen* ClsXmlDSigGen::createNewCls() { return new (std::nothrow) ClsXmlDSigGen; }

// ---- Properties ----

void ClsXmlDSigGen::get(const StringBuffer& property, XString& out) const {
    CritSecExitor lock(this);
    out.setFromSbUtf8(property);
}

void ClsXmlDSigGen::put(StringBuffer& property, const XString& text) {
    CritSecExitor lock(this);
    property.setString(text.getUtf8Sb());
}

void ClsXmlDSigGen::putTrimmed(StringBuffer& property, const XString& text) {
    CritSecExitor lock(this);
    property.setString(trimmed(text));
}

void ClsXmlDSigGen::put_CustomKeyInfoXml(const XString& xml) {
    putTrimmed(m_settings.customKeyInfoXml, xml);
    // Such a caller puts the encoded certificate into a token, where receivers take no line breaks. Which object gives
    // it can't be told here, so this holds for all.
    if (xml.containsSubstringUtf8("SecurityTokenReference")) ClsCert::m_getEncoded_as_singleLine = true;
}

void ClsXmlDSigGen::put_SigLocationMod(int mod) {
    CritSecExitor lock(this);
    m_settings.sigLocationMod =
        mod == XmlSigSettings::kBehind || mod == XmlSigSettings::kBefore ? mod : XmlSigSettings::kLastChild;
}

bool ClsXmlDSigGen::AddSignatureNamespace(const XString& nsPrefix, const XString& nsUri) {
    MethodCall call(*this, "AddSignatureNamespace");
    m_log.LogDataX("nsPrefix", nsPrefix);
    m_log.LogDataX("nsUri", nsUri);
    const StringBuffer uri = trimmed(nsUri);
    StringBuffer prefix(nsPrefix.getUtf8() + (nsPrefix.beginsWithUtf8("xmlns:", false) ? strlen("xmlns:") : 0));
    prefix.trim2();
    // Giving the signature namespace itself renames the signature's prefix. The next test then
    // matches, so the URI goes to the signature and not to the extra namespaces.
    if (uri.equalsIgnoreCase(xmlsig::kNamespace)) m_settings.sigNamespacePrefix = prefix;
    if (prefix.equals(m_settings.sigNamespacePrefix)) return m_settings.sigNamespaceUri.setString(uri);
    for (XmlSigSettings::Namespace& known : m_settings.extraNamespaces) {
        // A prefix given again gets the new URI in place of a second entry, since an element can't
        // declare one prefix twice.
        if (known.prefix.equals(prefix)) return known.uri.setString(uri);
    }
    m_settings.extraNamespaces.push_back({prefix, uri});
    return true;
}

// ---- References and objects ----

Reference& ClsXmlDSigGen::addReference(Reference::Kind kind, const XString& uri, const XString& digestMethod,
                                       const XString& refType) {
    Reference& reference = m_settings.references.emplace_back();
    reference.m_kind = kind;
    reference.m_uri = uri.getUtf8Sb();
    reference.m_digestMethod = digestMethod.getUtf8Sb();
    reference.m_refType = refType.getUtf8Sb();
    return reference;
}

Reference& ClsXmlDSigGen::addSameDocRef(const XString& id, const XString& digestMethod, const XString& refType) {
    Reference& reference = addReference(Reference::kSameDocument, id, digestMethod, refType);
    reference.m_uri.trim2();
    if (reference.m_uri.equals("EBICS")) reference.m_kind = Reference::kEbics;
    // The flag keeps a left-out URI apart from an empty one: `_OMIT_` gives an empty m_uri with
    // the flag set, while an empty ID gives an empty m_uri without it.
    reference.m_uriOmitted = reference.m_uri.equals("_OMIT_");
    if (reference.m_uriOmitted) reference.m_uri.clear();
    return reference;
}

static bool setCanonicalization(Reference& reference, const XString& method, const XString& prefixList) {
    return reference.m_canonMethod.append(method.getUtf8Sb()) && reference.m_prefixList.append(prefixList.getUtf8Sb());
}

static bool setTransforms(Reference& reference, ClsXml& transforms) {
    // The declaration is switched off only while the text is taken, because the transforms go
    // inside a larger document, where none may stand. The lock keeps other threads from changing
    // the setting meanwhile, and it is put back even if getXml fails.
    CritSecExitor lock(&transforms);
    const bool hadDeclaration = transforms.get_EmitXmlDecl();
    transforms.put_EmitXmlDecl(false);
    const bool ok = transforms.getXml(true, reference.m_transformsXml);
    transforms.put_EmitXmlDecl(hadDeclaration);
    return ok;
}

bool ClsXmlDSigGen::AddSameDocRef(const XString& id, const XString& digestMethod, const XString& canonMethod,
                                  const XString& prefixList, const XString& refType) {
    MethodCall call(*this, "AddSameDocRef");
    return setCanonicalization(addSameDocRef(id, digestMethod, refType), canonMethod, prefixList);
}

bool ClsXmlDSigGen::AddSameDocRef2(const XString& id, const XString& digestMethod, ClsXml& transforms,
                                   const XString& refType) {
    MethodCall call(*this, "AddSameDocRef2");
    return setTransforms(addSameDocRef(id, digestMethod, refType), transforms);
}

bool ClsXmlDSigGen::AddObjectRef(const XString& id, const XString& digestMethod, const XString& canonMethod,
                                 const XString& prefixList, const XString& refType) {
    MethodCall call(*this, "AddObjectRef");
    return call.ends(
        setCanonicalization(addReference(Reference::kObject, id, digestMethod, refType), canonMethod, prefixList));
}

bool ClsXmlDSigGen::AddObjectRef2(const XString& id, const XString& digestMethod, ClsXml& transforms,
                                  const XString& refType) {
    MethodCall call(*this, "AddObjectRef2");
    return call.ends(setTransforms(addReference(Reference::kObject, id, digestMethod, refType), transforms));
}

static bool namesRegistry(const StringBuffer& content) {
    const char* domain = XmlSigHosts::table().polishRegistry;
    // The slashes make the domain count only as a whole host name: with a domain D, "//D/x"
    // matches and "D.other" doesn't. An empty domain is ruled out first, since the marker would
    // then be "//", which is common in web addresses.
    StringBuffer framed;
    return *domain && framed.append3("/", domain, "/") && mentions(content, framed.getString());
}

bool ClsXmlDSigGen::addObject(const XString& id, const XString& content, const XString& mimeType,
                              const XString& encoding) {
    // Content goes inside an element, where an XML declaration isn't allowed, so everything up to
    // the declaration's end is dropped, including what stands before it. If it has no end, the
    // content is kept whole.
    const char* declaration = strstr(content.getUtf8(), "<?xml");
    const char* declarationEnd = declaration ? strstr(declaration, "?>") : nullptr;
    _xmlSigObject object{trimmed(id), trimmed(mimeType), trimmed(encoding), {}};
    if (!object.m_content.append(declarationEnd ? declarationEnd + 2 : content.getUtf8())) return false;
    // Once one object has named the registry, compactRegistry stays set, and objects added later
    // are compacted without naming it. It also reaches detectProfile, which then turns on
    // encodedNameOrder.
    if (m_settings.compactRegistry || namesRegistry(object.m_content)) {
        m_log.LogInfo("Making everything as compact as possible for the Polish registry.");
        m_settings.compactRegistry = true;
        if (!m_settings.behaves("CompactSignedXml"))
            m_settings.behaviors.append2(m_settings.behaviors.getSize() ? "," : "", "CompactSignedXml");
        if (!Xades::compact(object.m_content)) return false;
    }
    m_settings.objects.push_back(object);
    return true;
}

bool ClsXmlDSigGen::AddObject(const XString& id, const XString& content, const XString& mimeType,
                              const XString& encoding) {
    MethodCall call(*this, "AddObject");
    return call.ends(addObject(id, content, mimeType, encoding));
}

bool ClsXmlDSigGen::AddEnvelopedRef(const XString& id, const ClsStringBuilder& content, const XString& digestMethod,
                                    const XString& canonMethod, const XString& refType) {
    MethodCall call(*this, "AddEnvelopedRef");
    // The object and the reference are given the same ID, which ties them together. If the object
    // can't be added, no reference is made to it.
    const XString none;
    return call.ends(
        (addObject(id, content.m_str, none, none) &&
         setCanonicalization(addReference(Reference::kObject, id, digestMethod, refType), canonMethod, none)) ||
        failWith(m_log, "Failed to add object ref."));
}

bool ClsXmlDSigGen::AddExternalXmlRef(const XString& uri, const ClsStringBuilder& xml, const XString& digestMethod,
                                      const XString& canonMethod, const XString& refType) {
    MethodCall call(*this, "AddExternalXmlRef");
    Reference& reference = addReference(Reference::kExternalXml, uri, digestMethod, refType);
    return setCanonicalization(reference, canonMethod, XString()) &&
           reference.m_textContent.append(xml.m_str.getUtf8Sb());
}

bool ClsXmlDSigGen::AddExternalTextRef(const XString& uri, const ClsStringBuilder& text, const XString& charset,
                                       bool includeBom, const XString& digestMethod, const XString& refType) {
    MethodCall call(*this, "AddExternalTextRef");
    DataBuffer bytes;
    // Converted before the reference is added, so a failure leaves no half-made entry for
    // createXmlDSig to sign. The charset and the byte order mark decide the bytes, so they must
    // match what receivers will read.
    if (!text.m_str.toStringBytes(charset.getUtf8(), includeBom, bytes))
        return failWith(m_log, "Failed to convert the text to the charset.");
    addReference(Reference::kExternalBytes, uri, digestMethod, refType).m_binaryData.takeData(bytes);
    return true;
}

bool ClsXmlDSigGen::AddExternalFileRef(const XString& uri, const XString& path, const XString& digestMethod,
                                       const XString& refType) {
    MethodCall call(*this, "AddExternalFileRef");
    // Just the path is kept, in m_textContent. The file isn't opened here, so a missing one can't
    // be reported yet.
    return addReference(Reference::kExternalFile, uri, digestMethod, refType).m_textContent.append(path.getUtf8Sb());
}

bool ClsXmlDSigGen::AddExternalBinaryRef(const XString& uri, const ClsBinData& data, const XString& digestMethod,
                                         const XString& refType) {
    MethodCall call(*this, "AddExternalBinaryRef");
    DataBuffer bytes;
    if (!bytes.append(data.m_data)) return false;
    addReference(Reference::kExternalBytes, uri, digestMethod, refType).m_binaryData.takeData(bytes);
    return true;
}

bool ClsXmlDSigGen::SetRefIdAttr(const XString& uriOrId, const XString& value) {
    MethodCall call(*this, "SetRefIdAttr");
    // The first match gets the ID, and later references with the same URI stay as they are. URIs
    // are compared as stored: a reference made with `_OMIT_` is found by an empty string, not by
    // that word.
    for (Reference& reference : m_settings.references) {
        if (reference.m_uri.equals(uriOrId.getUtf8Sb())) return call.ends(reference.m_id.setString(value.getUtf8Sb()));
    }
    return call.ends(failWith(m_log, "No reference has this URI or ID."));
}

// ---- Keys ----

bool ClsXmlDSigGen::SetPrivateKey(const ClsPrivateKey& key) {
    MethodCall call(*this, "SetPrivateKey");
    m_settings.privateKey.reset(key.clonePrivateKey());
    _zvPublicKey own;
    return m_settings.privateKey && key.toPrivateKey(own) &&
           (own.isPrivateKey() || failWith(m_log, "There is no private key in the object."));
}

bool ClsXmlDSigGen::setX509Cert(ClsCert& given, bool usePrivateKey) {
    LogContextExitor context(m_log, "setX509Cert");
    // Cleared first, so a failure below leaves no certificate rather than an earlier one.
    m_settings.cert.reset();
    ClsRef<ClsCert> cert(given.cloneClsCert(false, m_log));
    if (!cert || !cert->getCertificateDoNotDelete()) return failWith(m_log, "No certificate.");
    if (usePrivateKey) {
        if (!cert->hasPrivateKey(m_log)) return failWith(m_log, "Certificate does not have a private key.");
        // Stays null for a smartcard or a key that can't be exported; signing must then go through
        // the certificate.
        ClsRef<ClsPrivateKey> key;
        if (cert->getCertificateDoNotDelete()->hasPkcs11Session()) {
            m_log.LogInfo("This certificate is on a smartcard.  Will use the Pkcs11 session to do the signing.");
        } else if (!cert->privateKeyExportable(m_log)) {
            m_log.LogInfo(
                "The cert's private key is not exportable.  This is not an error (yet).  Will attempt to use CryptoAPI "
                "to do the signing.");
        } else {
            // A key that doesn't belong to the certificate would give signatures that don't verify
            // against it, so the pair is tested before the export.
            if (!cert->verifyPublicMatchesPrivate(m_log)) return false;
            key.reset(cert->exportPrivateKey(m_log));
            if (!key) return failWith(m_log, "Cannot export the cert's private key.");
        }
        // Assigned even when null, which drops a key from SetPrivateKey in favour of the
        // certificate's. Without usePrivateKey, that earlier key stays.
        m_settings.privateKey = std::move(key);
    }
    m_settings.cert = std::move(cert);
    return true;
}

bool ClsXmlDSigGen::SetX509Cert(ClsCert& cert, bool usePrivateKey) {
    MethodCall call(*this, "SetX509Cert");
    m_log.LogDataBool("usePrivateKey", usePrivateKey);
    return call.ends(setX509Cert(cert, usePrivateKey));
}

bool ClsXmlDSigGen::SetTsa(ClsJsonObject& options) {
    MethodCall call(*this, "SetTsa");
    // The options are treated as secret: the buffer is marked secure before it is filled, and
    // earlier options are wiped. They are kept as JSON text, which addTimeStamp parses again.
    m_tsaJson.setSecureBuf(true);
    m_tsaJson.secureClear();
    return jsonSettings::areReadable(options, {}, m_log) && options.emitToSb(m_tsaJson, m_log);
}

// ---- Signing ----

XmlSigProfile ClsXmlDSigGen::detectProfile(const StringBuffer& text) {
    const XmlSigHosts& hosts = XmlSigHosts::table();
    const auto has = [&](const char* marker) { return mentions(text, marker); };
    XmlSigProfile profile;
    profile.basque = has("ticketbai");
    if (m_settings.behaves("IssuerSerialHex"))
        profile.serialForm =
            m_settings.behaves("IssuerSerialHexLower") ? XmlSigProfile::kHexLower : XmlSigProfile::kHexUpper;
    // Reset here because detectSpecial sets it for Peru and leaves it alone otherwise. The
    // AttributeSortingBug setting, in turn, has to follow that call, which clears the quirks.
    m_certDnFormat = 0;
    detectSpecial(text, m_log);
    if (m_settings.behaves("AttributeSortingBug")) m_attrSortingBug = true;

    // These cases may override what came before: for a text with both the Peruvian and a Colombian
    // marker, m_certDnFormat goes from 3 to 1.
    if (has(hosts.colombiaTax) || has(hosts.colombiaTax2)) {
        m_log.LogInfo("Signing for the Colombian tax authority.");
        profile.colombian = true;
        m_certDnFormat = 1;
    } else if (has(hosts.polishHealthInformation)) {
        m_log.LogInfo("Signing for the Polish health-information register.");
        m_attrSortingBug = true;
        m_certDnFormat = 2;
        profile.localSigningTime = !(has("UBLExtensions") && has("Invoice-2"));
        profile.encodedNameOrder = !has(hosts.polishHealthExtendedSchema);
    } else if (has(hosts.polishFinance) || has(hosts.polishRegistry)) {
        m_log.LogInfo("Signing for the Polish ministry of finance.");
        m_attrSortingBug = true;
        profile.serialForm = XmlSigProfile::kDecimal;
    }
    // detectSpecial stops at its first match, so a text that also names the Peruvian schema can
    // come here without the flag, though it has one of these markers. With the flag already set,
    // the e-health marker is still looked for.
    if (!m_attrSortingBug &&
        (has(hosts.polishFinanceApplications) || (has(hosts.italianHealthRecords) && has("ClinicalDocument")))) {
        m_attrSortingBug = true;
    } else if (has(hosts.polishEHealth)) {
        m_polishEHealth = true;
    }
    if (m_attrSortingBug) m_log.LogInfo(xmlsig::kSortingBugNotice);
    profile.polishEHealth = m_polishEHealth;
    profile.encodedNameOrder |= m_settings.behaves("DnReverseOrder") || m_settings.compactRegistry;
    profile.certDnFormat = m_certDnFormat;
    return profile;
}

bool ClsXmlDSigGen::addTimeStamp(StringBuffer& text, unsigned int signatureOffset) {
    LogContextExitor context(m_log, "addingEncapsulatedTimeStamp");
    const ClsRef<ClsXmlDSig> signedDocument(ClsXmlDSig::createNewCls());
    // The time stamp covers the finished signature value, so the signed text is loaded afresh into
    // the verifier's class, which then puts the stamp into `text`.
    if (!signedDocument || !signedDocument->load(text, m_log))
        return failWith(m_log, "Failed to load the signature we just created to apply the EncapsulatedTimeStamp..");
    // The offset singles out the new signature even when the document has others, perhaps with the
    // same ID.
    if (!signedDocument->selectSignatureAt(signatureOffset)) {
        m_log.LogError("Failed to select the signature by signature Id");
        m_log.LogDataSb("signatureId", m_settings.sigId);
        return false;
    }
    if (const ClsRef<ClsBase> http{referenceTsaHttp()}) signedDocument->setTsaHttpObj(*http);
    const ClsRef<ClsJsonObject> options(ClsJsonObject::createNewCls());
    SecretBytes json;
    return options && (m_tsaJson.getSize() ? json.append(m_tsaJson) : json.appendStr("{}")) &&
           options->loadJson(json, m_log) && signedDocument->addEncapsulatedTimeStamp(*options, text, m_log);
}

bool ClsXmlDSigGen::createXmlDSig(const StringBuffer& text, bool signedInfoOnly, StringBuffer& out) {
    if (m_settings.references.empty()) return failWith(m_log, "There are no references, so nothing would be signed.");
    const XmlSigProfile profile = detectProfile(text);
    // The generated ID, such as "signature-1234-5678-1234-5678", stays in the settings, so another
    // call on this object uses it again.
    if (!m_settings.sigId.getSize()) {
        m_settings.sigId.append("signature-");
        genRandomId(m_settings.sigId);
    }
    if (m_peruUblDocument) m_settings.signedInfoCanonAlg.setString("C14N");
    m_settings.keyInfoType.trim2();
    m_settings.incNamespacePrefix.trim2();
    m_settings.incNamespacePrefix.removeCharOccurances(':');

    // A copy, because xadesSubstitute works on the content itself. The settings keep the objects
    // as added, so a later call substitutes afresh.
    std::deque<_xmlSigObject> objects = m_settings.objects;
    Xades xades(m_settings, profile, *this, m_log);
    for (_xmlSigObject& object : objects) {
        if (!xades.xadesSubstitute(object.m_content)) return false;
    }
    SignatureDraft draft(m_settings, profile, *this, m_hmacKey, m_log);
    if (!draft.build(text, objects, !signedInfoOnly)) return false;
    // Leaves before signInto, so no time stamp is fetched either; the caller gets the exact text
    // that a signature value is computed over.
    if (signedInfoOnly) return out.append(draft.canonicalSignedInfo());
    // A time stamp needs the finished signature, so it comes after signInto, and offset() tells
    // where in `out` that signature begins.
    return draft.signInto(out) && (!xades.wantsTimeStamp() || addTimeStamp(out, draft.offset()));
}

bool ClsXmlDSigGen::CreateXmlDSig(const XString& xml, XString& out) {
    MethodCall call(*this, "CreateXmlDSig");
    StringBuffer result;
    const bool ok = createXmlDSig(xml.getUtf8Sb(), false, result);
    // Cleared only after signing, so `out` may be the same object as `xml`. After a failure it is
    // empty.
    out.clear();
    return call.ends(ok && out.takeFromUtf8Sb(result));
}

bool ClsXmlDSigGen::CreateXmlDSigSb(ClsStringBuilder& xml) {
    MethodCall call(*this, "CreateXmlDSigSb");
    StringBuffer result;
    // On a signing failure the caller keeps its document, since the result replaces it only at the
    // end.
    return call.ends(createXmlDSig(xml.m_str.getUtf8Sb(), false, result) && xml.m_str.takeFromUtf8Sb(result));
}

bool ClsXmlDSigGen::ConstructSignedInfo(const ClsStringBuilder& xml, XString& out) {
    MethodCall call(*this, "ConstructSignedInfo");
    return call.ends(createXmlDSig(xml.m_str.getUtf8Sb(), true, emptiedText(out)));
}
