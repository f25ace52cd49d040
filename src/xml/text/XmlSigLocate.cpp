/*
 * Finds a signature in an XML text, by its Id or by a digest in it, and records where its parts
 * lie. During the parse, startElement(), characters() and endElement() keep m_depth, the number of
 * open elements, and m_open, a stack of the signatures around the current place. The innermost
 * signature collects its own parts and notes whether it matched. When a matched one closes, its
 * parts become the result and the parse is told to stop.
 */
#include "xml/text/XmlSigLocate.h"

#include <new>

#include "xml/text/_zvXmlDtd.h"

// What is known of an open signature.
class XmlSigLocate::Signature : public ZelvaneObject {
  public:
    Signature(unsigned int offset, unsigned int depth) : m_depth(depth) { m_parts.m_signatureLoc = offset; }

    void recordChild(const XmlSlice& name, unsigned int offset) {
        XmlSigParts& parts = m_parts;
        // The first SignedInfo, SignatureValue and KeyInfo count, while a further Object replaces
        // the one before. An offset of 0 can stand for none, as the signature's own tag comes
        // before its children.
        if (name.isNamed("SignedInfo") && !parts.m_signedInfoLoc) {
            openChild(offset, parts.m_signedInfoLoc, &parts.m_signedInfoLen);
        } else if (name.isNamed("SignatureValue") && !parts.m_signatureValueLoc) {
            parts.m_signatureValueLoc = offset;
        } else if (name.isNamed("KeyInfo") && !parts.m_keyInfoLoc) {
            openChild(offset, parts.m_keyInfoLoc, &parts.m_keyInfoLen);
        } else if (name.isNamed("Object")) {
            openChild(offset, parts.m_objectLoc, &parts.m_objectLen);
        }
    }

    void recordXadesPart(const XmlSlice& name, unsigned int offset, unsigned int depth) {
        if (name.isNamed("QualifyingProperties")) {
            m_parts.m_qualifyingPropertiesLoc = offset;
        } else if (name.isNamed("UnsignedProperties")) {
            m_parts.m_unsignedPropertiesLoc = offset;
        } else if (name.isNamed("UnsignedSignatureProperties")) {
            m_parts.m_unsignedSignaturePropertiesLoc = offset;
        } else if (name.isNamed("SignedProperties")) {
            m_parts.m_signedPropertiesLoc = offset;
            m_signedPropertiesDepth = depth;
        }
    }

    void close(unsigned int depth, unsigned int last) {
        // Direct children lie at m_depth + 1, and m_childLength is null for those that aren't
        // measured.
        if (depth == m_depth + 1 && m_childLength) {
            *m_childLength = last - m_childLoc + 1;
            m_childLength = nullptr;
        }
        if (m_signedPropertiesDepth && depth == m_signedPropertiesDepth) {
            // Both ends belong to it: from 10 to 19 makes a length of 10.
            m_parts.m_signedPropertiesLen = last - m_parts.m_signedPropertiesLoc + 1;
            m_signedPropertiesDepth = 0;
        }
        if (depth == m_depth) m_parts.m_signatureLen = last - m_parts.m_signatureLoc + 1;
    }

    XmlSigParts m_parts;
    const unsigned int m_depth;
    bool m_matched = false;

  private:
    void openChild(unsigned int offset, unsigned int& loc, unsigned int* length) {
        loc = m_childLoc = offset;
        m_childLength = length;
    }

    unsigned int m_childLoc = 0;
    unsigned int* m_childLength = nullptr;  // of the open child, when it matters
    unsigned int m_signedPropertiesDepth = 0;
};

bool XmlSigLocate::FindXmlSigById(const StringBuffer& id, const StringBuffer& xml, _zvXmlDtd& dtd, LogBase& log) {
    // The other criterion is cleared, or one from an earlier search could still match.
    m_idToFind.setString(id);
    m_refDigestToFind.clear();
    return find(xml, dtd, log);
}

bool XmlSigLocate::FindXmlSigByRefDigest(const StringBuffer& digest, const StringBuffer& xml, _zvXmlDtd& dtd,
                                         LogBase& log) {
    m_idToFind.clear();
    m_refDigestToFind.setString(digest);
    return find(xml, dtd, log);
}

bool XmlSigLocate::find(const StringBuffer& xml, _zvXmlDtd& dtd, LogBase& log) {
    static_cast<XmlSigParts&>(*this) = {};
    // A search that ended at an inner signature leaves the outer ones in here.
    m_open.removeAllObjects();
    m_depth = 0;
    m_inDigestValue = false;
    saxParse(xml, dtd, log);
    // The lengths are set at end tags, so a signature or SignedInfo that was never closed doesn't
    // count.
    return m_signatureLen && m_signedInfoLen;
}

XmlSigLocate::Signature* XmlSigLocate::innermost() const { return static_cast<Signature*>(m_open.lastElement()); }

bool XmlSigLocate::startElement(unsigned int offset, const _zvXmlTag& tag, LogBase&) {
    m_inDigestValue = false;
    // It isn't counted in m_depth, which stays right as long as endElement() isn't called for it.
    if (tag.m_isEmpty) return true;
    Signature* signature = innermost();
    // A nested signature becomes the innermost, so that its contents don't overwrite the parts of
    // the outer one.
    if (tag.isNamed("Signature") || tag.isNamed("AuthSignature")) {
        auto* opened = new (std::nothrow) Signature(offset, m_depth);
        if (!opened || !m_open.appendPtr(opened)) {
            delete opened;
            return false;
        }
        const _zvXmlTag::Attribute* id = tag.m_attributes.find("Id");
        // With an empty id nothing matches here, which is the case in a search by digest.
        opened->m_matched = m_idToFind.getSize() && id && id->value.equals(m_idToFind.getString());
    } else if (signature) {
        m_inDigestValue = tag.isNamed("DigestValue");
        if (m_depth == signature->m_depth + 1) signature->recordChild(tag.m_name, offset);
        if (m_recordXadesParts) signature->recordXadesPart(tag.m_name, offset, m_depth);
    }
    ++m_depth;
    return true;
}

bool XmlSigLocate::characters(unsigned int, const char* text, unsigned int size, LogBase&) {
    Signature* signature = m_inDigestValue && m_refDigestToFind.getSize() ? innermost() : nullptr;
    if (!signature) return true;
    StringBuffer digest;
    digest.appendN(text, size);
    digest.removeFws();
    if (digest.equals(m_refDigestToFind)) signature->m_matched = true;
    return true;
}

bool XmlSigLocate::endElement(unsigned int, unsigned int last, const char*, LogBase&) {
    m_inDigestValue = false;
    // Counted down first, so that the element has the same depth here as in startElement().
    --m_depth;
    Signature* signature = innermost();
    if (!signature) return true;
    signature->close(m_depth, last);
    if (m_depth != signature->m_depth) return true;
    if (signature->m_matched) static_cast<XmlSigParts&>(*this) = signature->m_parts;
    // Read before the signature is deleted.
    bool goOn = !signature->m_matched;
    ZelvaneObject::deleteObject(m_open.pop());
    return goOn;
}
