/*
 * Cuts signatures out of a copy by switching the scanner's copying off and on while saxParse walks
 * the text. The start handler switches it off before the start tag is passed, the end handler on
 * again after the end tag is. Elements inside a signature are counted, so an inner end tag doesn't
 * end the gap.
 */
#include "xml/text/XmlSigRemoval.h"

#include "xml/text/_zvXmlDtd.h"

static bool isSignature(const _zvXmlTag& tag) {
    if (!tag.isNamed("Signature")) return false;
    if (tag.m_name.equals("Signature") || tag.m_name.equals("ds:Signature")) return true;
    for (const auto& declaration : tag.m_declarations) {
        if (declaration.value.contains("xmldsig")) return true;
    }
    return false;
}

bool XmlSigRemoval::removeSignatures(const StringBuffer& xml, _zvXmlDtd& dtd, StringBuffer& out, LogBase& log) {
    out.clear();
    m_depthInSignature = 0;
    m_copyOut = &out;
    m_copyThrough = true;
    bool ok = saxParse(xml, dtd, log) && !stoppedAtError() && copyIsComplete();
    m_copyOut = nullptr;
    return ok;
}

bool XmlSigRemoval::startElement(unsigned int, const _zvXmlTag& tag, LogBase&) {
    // An element without an end tag of its own is reported to endElement2, not endElement, so
    // counting it would leave the depth above 0 for good.
    if (tag.m_isEmpty || (m_depthInSignature == 0 && !isSignature(tag))) return true;
    ++m_depthInSignature;
    m_copyThrough = false;
    return true;
}

// The scanner copies an end tag before it comes here; so that of the signature is left out.
bool XmlSigRemoval::endElement(unsigned int, unsigned int, const char*, LogBase&) {
    if (m_depthInSignature > 0 && --m_depthInSignature == 0) m_copyThrough = true;
    return true;
}
