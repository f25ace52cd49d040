/*
 * Reads and edits a name that is kept as an XML tree. Fields are found through getDnFieldXml,
 * which looks for the oid element and answers the element behind it; reading, setting and removing
 * a field all start from there. The object has one handle on the tree, exchanged by hold() and
 * given back by the destructor. Methods that read or edit the tree take a TreeLock, and these
 * locks nest when one method calls another.
 */
#include <cstring>

#include "asn1/Der.h"
#include "asn1/DistinguishedName.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "core/log/LogContextExitor.h"
#include "core/strings/StringBuffer.h"
#include "xml/tree/TreeLock.h"
#include "xml/tree/TreeNode.h"

// <sequence><set><sequence><oid>2.5.4.3</oid><utf8>Test</utf8></sequence></set> … </sequence>

DistinguishedName::DistinguishedName(TreeNode* name) { hold(name); }
DistinguishedName::~DistinguishedName() {
    if (m_name) m_name->releaseHandle();
}

void DistinguishedName::hold(TreeNode* name) {
    if (!name) name = TreeNode::createRoot("sequence");
    // The new handle is taken before the old one is released, so a node of the tree already held
    // doesn't lose it in between.
    if (name) name->incTreeRefCount();
    if (m_name) m_name->releaseHandle();
    m_name = name;
}

bool DistinguishedName::loadDnDer(const DataBuffer& der, LogBase& log) {
    StringBuffer xml;
    TreeNode::ParseOptions options;
    options.trim = false;  // blanks at the ends of values count
    TreeNode* name = nullptr;
    if (Der::der_to_xml(der, false, true, xml, nullptr, log)) name = TreeNode::customParseString(xml, options);
    // Also runs after a failure: null makes hold() put an empty sequence in place of the old name.
    hold(name);
    return name != nullptr;
}

bool DistinguishedName::toDnXml(StringBuffer& out) const {
    const TreeLock lock(m_name);
    return m_name && m_name->createXML(true, out, true);
}

void DistinguishedName::toDnString(StringBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "toDnString");
    constexpr int kMostRdns = 101;
    const TreeLock lock(m_name);
    const TreeNode* rdn = m_name ? m_name->getFirstChild() : nullptr;
    if (!rdn) log.LogError("Nothing in DistinguishedName");
    // `i` counts the RDNs passed, so one that appendToDN refuses still uses up one of the 101.
    for (int i = 0; rdn && i < kMostRdns; ++i, rdn = rdn->getNextSibling()) appendToDN(*rdn, true, 0, out, log);
}

TreeNode* DistinguishedName::getDnFieldXml(const char* oid, LogBase& log) const {
    const TreeLock lock(m_name);
    if (log.m_verboseLogging) {
        StringBuffer xml;
        toDnXml(xml);
        log.LogDataSb("dnXml", xml);
    }
    TreeNode* found = m_name && oid ? m_name->searchForMatchingNode(nullptr, "oid", oid) : nullptr;
    if (!found) return nullptr;
    if (log.m_verboseLogging) log.LogInfo("Found oid.");
    // The lock ends with this method, so a caller who goes on using the node needs a lock of its
    // own, as the methods below have.
    TreeNode* value = found->getNextSibling();
    if (!value) log.LogError("OID does not have a sibling.");
    return value;
}

bool DistinguishedName::getDnField(const char* oid, StringBuffer& out, LogBase& log) const {
    out.clear();
    const TreeLock lock(m_name);
    const TreeNode* value = getDnFieldXml(oid, log);
    if (value) appendText(*value, out);
    // A field with an empty value is still found; only a missing one gives false.
    return value != nullptr;
}

bool DistinguishedName::setDnField(const char* oid, const char* type, const char* value, LogBase& log) {
    if (!oid) return failWith(log, "NULL oid.");
    StringBuffer trimmed(value);
    // The trimmed copy only decides whether the value is empty. What is stored is `value` itself,
    // blanks at its ends included.
    trimmed.trim2();
    if (!trimmed.getSize()) return removeDnField(oid, log);
    if (!type) type = "utf8";
    const TreeLock lock(m_name);
    if (TreeNode* element = getDnFieldXml(oid, log)) {
        // Attributes such as the tag number of a "universal" element describe the old value and
        // would be wrong for the new one.
        element->removeAllAttributes();
        return element->setTnTag(type) && element->setTnContentUtf8(value);
    }
    // The new field gets an RDN of its own. The oid goes in before the value, because the lookup
    // expects the value right behind it.
    TreeNode* set = m_name ? TreeNode::createNode(m_name, "set") : nullptr;
    TreeNode* attribute = set ? TreeNode::createNode(set, "sequence") : nullptr;
    return attribute && TreeNode::createNode2(attribute, "oid", oid) && TreeNode::createNode2(attribute, type, value);
}

bool DistinguishedName::removeDnField(const char* oid, LogBase& log) {
    const TreeLock lock(m_name);
    const TreeNode* value = getDnFieldXml(oid, log);
    if (!value) return true;
    const TreeNode* attribute = value->getParent();
    if (!attribute || strcmp(attribute->getTag(), "sequence") != 0) {
        return failWith(log, "Expected sequence when removing DN field.");
    }
    TreeNode* set = attribute->getParent();
    if (!set || strcmp(set->getTag(), "set") != 0) return failWith(log, "Expected set when removing DN field.");
    // Takes out the whole RDN, so no empty set stays behind in the name.
    return set->removeAndDrop();
}
