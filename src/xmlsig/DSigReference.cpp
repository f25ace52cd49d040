/*
 * Reads one reference of a signature out of the parsed map into plain fields, and maps its digest
 * method to a hash id. parseReference is the entry: it fills the fields, hands the transforms to
 * parseTransforms, and logs the result when logging is verbose.
 */
#include "xmlsig/DSigReference.h"

#include "core/log/LogContextExitor.h"
#include "xmlsig/XmlSigAlgorithms.h"
#include "xmlsig/XmlSigMap.h"

void DSigReference::parseReference(const XmlSigMap& map, int reference, LogBase& log) {
    map.attribute(reference, "Id", m_id);
    // An absent URI and an empty one both leave m_uri empty, so the result of the lookup is kept:
    // SignedText::digest treats the two differently.
    m_uriOmitted = !map.attribute(reference, "URI", m_uri);
    map.attribute(map.child(reference, "DigestMethod"), "Algorithm", m_digestMethod);
    map.content(map.child(reference, "DigestValue"), m_digestValue);
    m_digestValue.removeFws();
    const int transforms = map.child(reference, "Transforms");
    if (transforms != XmlSigMap::kNone) parseTransforms(map, transforms);
    if (log.m_verboseLogging) logReference(log);
}

// Appends to m_transformsXml and m_transforms without clearing them, so it needs a fresh object.
// The list keeps document order, which is the order SignedText::plan applies.
void DSigReference::parseTransforms(const XmlSigMap& map, int transforms) {
    // The source text is kept whole because SignedText::digest uses it in the key of its cache.
    map.whole(transforms).appendTo(m_transformsXml);
    for (int element = map.firstChild(transforms); element != XmlSigMap::kNone; element = map.nextSibling(element)) {
        Transform& transform = m_transforms.emplace_back();
        map.attribute(element, "Algorithm", transform.algorithm);
        map.attribute(map.child(element, "InclusiveNamespaces"), "PrefixList", transform.prefixList);
        const int xpath = map.child(element, "XPath");
        transform.hasXPath = xpath != XmlSigMap::kNone;
        map.content(xpath, transform.xpath);
        map.attribute(map.firstChild(element), "Filter", transform.firstFilter);
        map.content(map.nextSibling(map.firstChild(element)), transform.secondXPath);
    }
}

int DSigReference::getHashAlg() const { return xmlsig::hashOfDigestUri(m_digestMethod); }

void DSigReference::logReference(LogBase& log) const {
    LogContextExitor context(log, "logDsigReference");
    log.LogDataSb("id", m_id);
    log.LogDataSb("uri", m_uri);
    if (!m_uri.getSize()) log.LogDataBool("uriOmitted", m_uriOmitted);
    log.LogDataSb("digestMethod", m_digestMethod);
    log.LogDataSb("digestValue", m_digestValue);
    log.LogDataSb("transforms", m_transformsXml);
}
