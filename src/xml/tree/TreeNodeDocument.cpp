/*
 * Reads and writes what stands before the root element: the XML declaration, the document type and
 * the style sheet instructions. It lies in the TreeProlog of the node's document, so it doesn't
 * matter which node of a tree is asked. Setters ask for it with prolog() and fail on null, while
 * getters use existingProlog() and take null as nothing declared. Declared values are written by
 * setDeclared, which first sees to the version.
 */
#include "core/strings/chars/CStrings.h"
#include "xml/tree/TreeNode.h"

// ---- Declaration ----

static bool addDeclared(AttributeSet& declaration, const char* name, const char* value) {
    return declaration.addAttribute2(name, zvStrLen(name), value, zvStrLen(value));
}

static bool appendDeclared(const AttributeSet& from, AttributeSet& to) {
    StringBuffer name, value;
    for (int i = 0; i < from.numAttributes(); ++i) {
        from.getAttribute(i, name, value);
        if (!to.addAttributeSb(name, value.getString(), value.getSize())) return false;
    }
    return true;
}

// It has to be the first one there.
bool TreeNode::ensureDocVersion() {
    TreeProlog* prolog = info()->prolog();
    if (!prolog) return false;
    AttributeSet& declaration = prolog->m_declaration;
    if (declaration.hasAttribute("version")) return true;
    AttributeSet others;
    // The others are copied out so that the version can go into an empty set, and then they follow
    // it.
    if (!appendDeclared(declaration, others)) return false;
    declaration.clear();
    return addDeclared(declaration, "version", "1.0") && appendDeclared(others, declaration);
}

bool TreeNode::setDeclared(const char* name, const char* value) {
    if (!ensureDocVersion()) return false;
    StringBuffer copy(value);  // it may be the old one
    AttributeSet& declaration = info()->prolog()->m_declaration;
    declaration.removeAttribute(name);
    // With null the work ends here: the old value is gone, but the version was ensured all the
    // same.
    return !value || addDeclared(declaration, name, copy.getString());
}

bool TreeNode::getDeclared(const char* name, StringBuffer& out, bool& found) const {
    const TreeProlog* prolog = info()->existingProlog();
    // An absent value is no failure: out is then empty, found is false and the result is true.
    out.weakClear();
    found = prolog && prolog->m_declaration.hasAttribute(name);
    return !found || prolog->m_declaration.getAttributeValue(name, out);
}

bool TreeNode::setDocEncoding(const char* name) { return setDeclared("encoding", name); }

bool TreeNode::checkSetDocEncoding(const char* name) {
    const TreeProlog* prolog = info()->existingProlog();
    return (prolog && prolog->m_declaration.hasAttribute("encoding")) || setDocEncoding(name);
}

bool TreeNode::getDocEncoding(StringBuffer& out, bool& found) const { return getDeclared("encoding", out, found); }
bool TreeNode::getDocStandalone(StringBuffer& out, bool& found) const { return getDeclared("standalone", out, found); }
bool TreeNode::setDocStandalone(const char* value) { return setDeclared("standalone", value); }

// ---- The rest of the prolog ----

bool TreeNode::getDocType(StringBuffer& out) const {
    const TreeProlog* prolog = info()->existingProlog();
    // Appends to what out holds, unlike getDeclared, which clears it first.
    return !prolog || out.append(prolog->m_docType);
}

bool TreeNode::setDocType(const char* text) {
    TreeProlog* prolog = info()->prolog();
    return prolog && prolog->m_docType.setString(text);
}

bool TreeNode::addStyleSheet(const char* instruction) {
    TreeProlog* prolog = instruction ? info()->prolog() : nullptr;
    if (!prolog) return false;
    StringBuffer trimmed(instruction);
    trimmed.trim2();
    return prolog->m_styleSheets.appendString(trimmed.getString());
}

int TreeNode::removeStyleSheet(const char* name, const char* value) {
    TreeProlog* prolog = info()->prolog();
    if (!prolog) return -1;
    // The pieces make a text to look for inside an instruction: href and a.css give href="a.css",
    // href and * give href=, and * and a.css give ="a.css".
    StringBuffer wanted;
    bool anyName = zvStrCmp(name, "*") == 0;
    bool anyValue = zvStrCmp(value, "*") == 0;
    if (!anyName) wanted.append(name);
    if (!anyName || !anyValue) wanted.append("=");
    if (!anyValue) wanted.append3("\"", value, "\"");

    int count = 0;
    // Goes backwards, because removeAt moves the later entries down. The removed entry has to be
    // deleted here. A result of 0 means that none fitted, -1 that there was no prolog.
    for (int i = prolog->m_styleSheets.getSize() - 1; i >= 0; --i) {
        if (!prolog->m_styleSheets.sbAt(i)->containsSubstring(wanted.getString())) continue;
        ZelvaneObject::deleteObject(prolog->m_styleSheets.removeAt(i));
        ++count;
    }
    return count;
}
