#pragma once

#include <set>

#include "publickey/_zvPublicKey.h"
#include "xmlsig/create/XmlSigSettings.h"
#include "xmlsig/SignedText.h"
#include "xmlsig/XmlSigWriter.h"

class Certificate;

// One signature while it is made. The document is scanned once, and copied only to put the finished signature in; what
// must be canonicalised in its place there is given the start tags of its ancestors.
class SignatureDraft {
  public:
    SignatureDraft(const XmlSigSettings& settings, const XmlSigProfile& profile, const XmlSigQuirks& quirks,
                   const DataBuffer& hmacKey, LogBase& log);

    // All but the SignatureValue. The text must outlive the draft.
    bool build(const StringBuffer& text, const std::deque<_xmlSigObject>& objects, bool withKeyInfo);
    const StringBuffer& canonicalSignedInfo() const { return m_canonicalSignedInfo; }
    bool signInto(StringBuffer& out);  // appends the document with the signature
    unsigned int offset() const { return m_offset; }

  private:
    // The transforms that a reference gets besides its canonicalisation.
    struct Flags {
        bool enveloped, ebXml, subtractSignature, ublSignatures, signatureXPath, notAncestorOrSelf;
    };
    struct Digested {
        int hashId = 0;
        StringBuffer transformsXml, value;
    };

    XmlSigWriter writerTo(StringBuffer& out) const {
        return {out, m_settings.sigNamespacePrefix.getString(), m_lineEnd};
    }
    const XmlSigMap& map() const { return m_document.map(); }
    bool arePrefixesLegal() const;
    bool chooseMethod();
    bool prepareDocument(const StringBuffer& text);
    bool reserialize(const StringBuffer& text, bool addSgntr);
    bool findLocation();
    void writeStartTag();
    void writeObjects(const std::deque<_xmlSigObject>& objects);
    void writeSignedInfo();
    void writeReference(XmlSigWriter& writer, const _xmlSigReference& reference, const Digested& digested) const;
    void writeInclusiveNamespaces(StringBuffer& out, const StringBuffer& prefixList) const;
    bool canonicalizeSignedInfo();

    // ---- SignatureDraftReferences.cpp ----
    bool isInSignature(const _xmlSigReference& reference) const;
    bool computeReferenceDigests();
    bool findTarget(const _xmlSigReference& reference, const SignedText& signature, int signatureElement,
                    bool& inSignature, int& element);
    Flags flagsOf(const _xmlSigReference& reference, int element) const;
    void writeTransforms(const _xmlSigReference& reference, const xmlsig::Canonicalization& method, const Flags& flags,
                         StringBuffer& out);
    void writeUblTransform(XmlSigWriter& writer) const;
    void writeXPathTransform(XmlSigWriter& writer, bool subtract) const;
    bool digestInternal(const _xmlSigReference& reference, SignedText& text, int parent, Digested& digested);
    bool digestExternal(const _xmlSigReference& reference, const xmlsig::Canonicalization& method, Digested& digested);

    // ---- SignatureDraftKeyInfo.cpp ----
    bool buildKeyInfo();
    bool writeKeyValue(const _zvPublicKey& key, XmlSigWriter& writer);
    bool writeX509Data(bool withKeyValue, XmlSigWriter& writer);
    void writeCertificates(XmlSigWriter& writer);
    bool writeName(const char* tag, bool subject, XmlSigWriter& writer);
    bool writeIssuerSerial(XmlSigWriter& writer);
    StringBuffer base64Of(const DataBuffer& bytes, bool forceLines) const;

    bool sign(DataBuffer& signature);
    bool signWithPrivateKey(const DataBuffer& digest, DataBuffer& signature);
    // With a key that isn't in memory, in SignatureDraftToken.cpp.
    bool signOnToken(Certificate& cert, const DataBuffer& digest, DataBuffer& signature);

    const XmlSigSettings& m_settings;
    const XmlSigProfile& m_profile;
    const XmlSigQuirks& m_quirks;
    const DataBuffer& m_hmacKey;
    LogBase& m_log;

    _zvPublicKey m_key;  // only the public one when the private one is not in memory
    xmlsig::KeyKind m_kind = xmlsig::KeyKind::kRsa;
    int m_hashId = 0;
    xmlsig::Canonicalization m_method;  // of the SignedInfo

    StringBuffer m_changedText;  // the document, if it had to be prepared
    SignedText m_document;
    const char* m_lineEnd = nullptr;  // null without indentation
    unsigned int m_offset = 0;        // of the signature
    int m_parent = XmlSigMap::kNone;
    bool m_isPrefixDeclared = false;  // by the document
    bool m_isEbics = false;
    std::set<std::string> m_usedIds;       // an element serves one reference
    std::set<std::string> m_referenceIds;  // of the Reference elements
    std::vector<Digested> m_digests;       // by reference

    StringBuffer m_startTag, m_signedInfo, m_rest;  // the SignatureValue goes before the last
    StringBuffer m_canonicalSignedInfo;
};
