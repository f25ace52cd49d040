/*
 * Collects over many calls what a signature needs, then applies it to a document's text. The
 * string properties pass through to one XmlSigSettings, and their setters return nothing, so a
 * value that can't be used comes to light when a signature is made. SignatureDraft reads the same
 * settings to pick the algorithms, find the place and write the elements. Settings, references and
 * keys must therefore be in place before CreateXmlDSig, CreateXmlDSigSb or ConstructSignedInfo is
 * called.
 */
#pragma once

#include "xmlsig/_clsXmlDSigBase.h"
#include "xmlsig/create/XmlSigSettings.h"

class ClsBinData;
class ClsJsonObject;
class ClsStringBuilder;
class ClsXml;

// Makes XML signatures, also XAdES ones. The signature is put into the document's text, which otherwise stays byte for
// byte. References, objects and namespaces only ever add up; the object may sign any number of documents with them.
class ClsXmlDSigGen : public _clsXmlDSigBase {
  public:
    static ClsXmlDSigGen* createNewCls();

    // ---- Properties: XmlSigSettings has their first values ----
    void get_SigLocation(XString& out) const { get(m_settings.sigLocation, out); }
    void put_SigLocation(const XString& text) { put(m_settings.sigLocation, text); }
    void get_SigId(XString& out) const { get(m_settings.sigId, out); }
    // Ids go through putTrimmed, except SignedInfoId, which goes through put like the namespace
    // and algorithm properties.
    void put_SigId(const XString& text) { putTrimmed(m_settings.sigId, text); }
    void get_SigValueId(XString& out) const { get(m_settings.sigValueId, out); }
    void put_SigValueId(const XString& text) { putTrimmed(m_settings.sigValueId, text); }
    void get_SignedInfoId(XString& out) const { get(m_settings.signedInfoId, out); }
    void put_SignedInfoId(const XString& text) { put(m_settings.signedInfoId, text); }
    void get_KeyInfoId(XString& out) const { get(m_settings.keyInfoId, out); }
    void put_KeyInfoId(const XString& text) { putTrimmed(m_settings.keyInfoId, text); }
    void get_SigNamespacePrefix(XString& out) const { get(m_settings.sigNamespacePrefix, out); }
    // May be empty, which puts the signature's elements into a default namespace. A prefix with a
    // colon, or the reserved xml and xmlns, makes SignatureDraft::arePrefixesLegal refuse to sign.
    void put_SigNamespacePrefix(const XString& text) { put(m_settings.sigNamespacePrefix, text); }
    void get_SigNamespaceUri(XString& out) const { get(m_settings.sigNamespaceUri, out); }
    void put_SigNamespaceUri(const XString& text) { put(m_settings.sigNamespaceUri, text); }
    void get_IncNamespacePrefix(XString& out) const { get(m_settings.incNamespacePrefix, out); }
    void put_IncNamespacePrefix(const XString& text) { put(m_settings.incNamespacePrefix, text); }
    void get_IncNamespaceUri(XString& out) const { get(m_settings.incNamespaceUri, out); }
    void put_IncNamespaceUri(const XString& text) { put(m_settings.incNamespaceUri, text); }
    void get_SignedInfoCanonAlg(XString& out) const { get(m_settings.signedInfoCanonAlg, out); }
    void put_SignedInfoCanonAlg(const XString& text) { put(m_settings.signedInfoCanonAlg, text); }
    void get_SignedInfoPrefixList(XString& out) const { get(m_settings.signedInfoPrefixList, out); }
    // Counts with an exclusive canonicalization method; for an inclusive one
    // SignatureDraft::chooseMethod doesn't take the list over.
    void put_SignedInfoPrefixList(const XString& text) { put(m_settings.signedInfoPrefixList, text); }
    void get_SignedInfoDigestMethod(XString& out) const { get(m_settings.signedInfoDigestMethod, out); }
    // Settles the signature method too: the same hash id goes into the SignatureMethod URI and
    // into the signing call. References have digest methods of their own.
    void put_SignedInfoDigestMethod(const XString& text) { put(m_settings.signedInfoDigestMethod, text); }
    void get_SigningAlg(XString& out) const { get(m_settings.signingAlg, out); }
    // With an RSA key this is checked against the SignedInfo digest method, and a pair that
    // doesn't fit stops the signature. For DSA and ECDSA the type of the key settles the method.
    void put_SigningAlg(const XString& text) { put(m_settings.signingAlg, text); }
    void get_KeyInfoType(XString& out) const { get(m_settings.keyInfoType, out); }
    void put_KeyInfoType(const XString& text) { put(m_settings.keyInfoType, text); }
    void get_KeyInfoKeyName(XString& out) const { get(m_settings.keyInfoKeyName, out); }
    void put_KeyInfoKeyName(const XString& text) { putTrimmed(m_settings.keyInfoKeyName, text); }
    void get_X509Type(XString& out) const { get(m_settings.x509Type, out); }
    void put_X509Type(const XString& text) { putTrimmed(m_settings.x509Type, text); }
    void get_Behaviors(XString& out) const { get(m_settings.behaviors, out); }
    // Named switches in one string, such as IndentedSignature or CompactSignedXml. They are looked
    // up by name where they matter, so a name that no code asks for changes nothing.
    void put_Behaviors(const XString& text) { put(m_settings.behaviors, text); }
    void get_CustomKeyInfoXml(XString& out) const { get(m_settings.customKeyInfoXml, out); }
    void put_CustomKeyInfoXml(const XString& xml);
    int get_SigLocationMod() const { return m_settings.sigLocationMod; }
    // SignatureDraft::findLocation tells three cases apart: kLastChild puts the signature inside
    // the element at SigLocation, kBefore in front of it, another value behind it. The last two
    // need an element that has a parent, so the document element won't do.
    void put_SigLocationMod(int mod);
    // The declaration goes on the signature's start tag. One whose prefix equals
    // SigNamespacePrefix is passed over there, since a tag that declares a prefix twice isn't
    // well-formed.
    bool AddSignatureNamespace(const XString& prefix, const XString& uri);

    // ---- References into the document. An empty id, or "_OMIT_" for no URI, is all of it; "EBICS" is every element
    // with authenticate="true". ----
    bool AddSameDocRef(const XString& id, const XString& digestMethod, const XString& canonMethod,
                       const XString& prefixList, const XString& refType);
    bool AddSameDocRef2(const XString& id, const XString& digestMethod, ClsXml& transforms, const XString& refType);

    // ---- Objects inside the signature, and references to them ----
    bool AddObject(const XString& id, const XString& content, const XString& mimeType, const XString& encoding);
    bool AddObjectRef(const XString& id, const XString& digestMethod, const XString& canonMethod,
                      const XString& prefixList, const XString& refType);
    bool AddObjectRef2(const XString& id, const XString& digestMethod, ClsXml& transforms, const XString& refType);
    bool AddEnvelopedRef(const XString& id, const ClsStringBuilder& content, const XString& digestMethod,
                         const XString& canonMethod, const XString& refType);

    // ---- References to data outside ----
    bool AddExternalXmlRef(const XString& uri, const ClsStringBuilder& xml, const XString& digestMethod,
                           const XString& canonMethod, const XString& refType);
    // The same text has another digest in another charset or with a byte order mark, so both must
    // match the bytes that a verifier will get from the URI.
    bool AddExternalTextRef(const XString& uri, const ClsStringBuilder& text, const XString& charset, bool includeBom,
                            const XString& digestMethod, const XString& refType);
    bool AddExternalFileRef(const XString& uri, const XString& path, const XString& digestMethod,
                            const XString& refType);
    bool AddExternalBinaryRef(const XString& uri, const ClsBinData& data, const XString& digestMethod,
                              const XString& refType);
    bool SetRefIdAttr(const XString& uriOrId, const XString& value);

    // ---- Keys. A private key goes before an HMAC key, and that before a key that isn't in memory. ----
    bool SetPrivateKey(const ClsPrivateKey& key);
    // With no private key in memory and no HMAC key, the certificate settles the key type and
    // signing is tried on its token. With a private key, the two must match unless Behaviors has
    // NoVerifySameCert.
    bool SetX509Cert(ClsCert& cert, bool usePrivateKey);

    bool SetTsa(ClsJsonObject& options);
    void SetTsaHttpObj(ClsBase& http) { SetHttpObj(http); }

    bool CreateXmlDSig(const XString& xml, XString& out);
    bool CreateXmlDSigSb(ClsStringBuilder& xml);  // which stays as it was after a failure
    bool ConstructSignedInfo(const ClsStringBuilder& xml, XString& out);

  private:
    void get(const StringBuffer& property, XString& out) const;
    void put(StringBuffer& property, const XString& text);
    void putTrimmed(StringBuffer& property, const XString& text);

    // The entry comes back as a mutable reference, so what the arguments don't carry, such as
    // m_uriOmitted, can still be set on it.
    _xmlSigReference& addReference(_xmlSigReference::Kind kind, const XString& uri, const XString& digestMethod,
                                   const XString& refType);
    _xmlSigReference& addSameDocRef(const XString& id, const XString& digestMethod, const XString& refType);
    bool addObject(const XString& id, const XString& content, const XString& mimeType, const XString& encoding);
    bool setX509Cert(ClsCert& cert, bool usePrivateKey);
    XmlSigProfile detectProfile(const StringBuffer& text);
    bool createXmlDSig(const StringBuffer& text, bool signedInfoOnly, StringBuffer& out);
    bool addTimeStamp(StringBuffer& text, unsigned int signatureOffset);

    // Digests are paired with references by index when SignedInfo is written, so the order of the
    // references here is their order in the signature.
    XmlSigSettings m_settings;
    StringBuffer m_tsaJson;  // may hold a password
    bool m_polishEHealth = false;
};
