#pragma once

#include "core/containers/ExtPtrArray.h"
#include "xml/text/_zvXmlSax.h"

// Where a signature and its parts lie in a document's text: bytes from the first one, a byte-order mark included. Of
// what isn't there, all is 0.
struct XmlSigParts {
    unsigned int m_signatureLoc = 0;
    unsigned int m_signatureLen = 0;
    unsigned int m_signedInfoLoc = 0;
    unsigned int m_signedInfoLen = 0;
    unsigned int m_signatureValueLoc = 0;
    unsigned int m_keyInfoLoc = 0;
    unsigned int m_keyInfoLen = 0;
    unsigned int m_objectLoc = 0;  // of the last one
    unsigned int m_objectLen = 0;
    // XAdES: of each, the last one at any depth
    unsigned int m_qualifyingPropertiesLoc = 0;
    unsigned int m_unsignedPropertiesLoc = 0;
    unsigned int m_unsignedSignaturePropertiesLoc = 0;
    unsigned int m_signedPropertiesLoc = 0;
    unsigned int m_signedPropertiesLen = 0;
};

// Finds one XML signature in a document's text, by its Id or by a digest that it holds.
//
// The parts of a signature are children of its own, the first of each name; so nothing that somebody puts deeper inside
// takes the place of what was signed.
class XmlSigLocate : public _zvXmlSax, public XmlSigParts {
  public:
    XmlSigLocate() { m_open.m_ownsObjects = true; }

    // False when there is no such signature with a SignedInfo.
    bool FindXmlSigById(const StringBuffer& id, const StringBuffer& xml, _zvXmlDtd& dtd, LogBase& log);
    // The digest as base64; white space in the document's doesn't count.
    bool FindXmlSigByRefDigest(const StringBuffer& digest, const StringBuffer& xml, _zvXmlDtd& dtd, LogBase& log);

    bool m_recordXadesParts = false;  // look for these, too

    bool startElement(unsigned int offset, const _zvXmlTag& tag, LogBase& log) override;
    bool endElement(unsigned int start, unsigned int last, const char* tag, LogBase& log) override;
    bool characters(unsigned int offset, const char* text, unsigned int size, LogBase& log) override;

  private:
    class Signature;

    bool find(const StringBuffer& xml, _zvXmlDtd& dtd, LogBase& log);
    Signature* innermost() const;

    StringBuffer m_idToFind;  // one of the two is empty
    StringBuffer m_refDigestToFind;
    ExtPtrArray m_open;  // signatures, the innermost last
    unsigned int m_depth = 0;
    bool m_inDigestValue = false;  // right behind its start tag
};
