/*
 * Adds entries from XML to a map: each child of the root is an entry, with the key in its first
 * child and the value in its second. The texts pass through readText, which decodes their
 * references, and then go in one by one with hashInsertString. A key that occurs again therefore
 * replaces the earlier value, and a failure midway leaves the entries before it in the map.
 */
#include "core/containers/_zvHashMap.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/chars/HtmlEntities.h"
#include "core/strings/chars/Utf8Char.h"
#include "core/strings/chars/Windows1252.h"
#include "core/strings/XString.h"
#include "xml/tree/TreeNode.h"
#include "xml/XmlText.h"

// Named references stand for characters, or for bytes: tables were once written with a name for each byte beyond ASCII,
// so that "&Atilde;&copy;" is one letter.
static void decodeReferences(const StringBuffer& stored, bool asBytes, StringBuffer& out) {
    const char* p = stored.getString();
    const char* const end = p + stored.getSize();
    while (const char* next = zvStrChr(p, '&')) {
        out.appendN(p, static_cast<unsigned int>(next - p));
        uint32_t character = 0;
        if (const char* after = xmlReference(next, end, XmlReferences::kAll, character)) {
            appendUtf8Char(out, character);
            p = after;
            continue;
        }
        const int byte = htmlEntityByte(next + 1);
        if (byte < 0) {  // no name that we know
            out.appendChar('&');
            // Only the ampersand is used up; what follows it is copied as plain text in the next
            // round.
            p = next + 1;
            continue;
        }
        p = strchr(next, ';') + 1;
        if (asBytes) {
            out.appendUChar(static_cast<unsigned char>(byte));
        } else {
            appendUtf8Char(out, windows1252ToUnicode(static_cast<unsigned char>(byte)));
        }
    }
    out.append(p);
}

static void readText(const TreeNode& element, StringBuffer& out) {
    StringBuffer stored;
    element.copyExactContent(stored);
    // In CDATA an ampersand is just an ampersand, so the content is taken as it is.
    if (element.getCdata()) return out.takeSb(stored);
    // Bytes are tried first: "&Atilde;&copy;" gives C3 A9, which is valid UTF-8. A lone "&eacute;"
    // gives E9, which isn't, and so is decoded again as a character.
    decodeReferences(stored, true, out);
    if (out.isValidUtf8()) return;
    // So the names stood for characters.
    out.clear();
    decodeReferences(stored, false, out);
}

bool _zvHashMap::fromXmlSb(const XString& xml) {
    if (!isUsable() || m_numBuckets == 0) return false;
    TreeNode::ParseOptions options;
    // Spaces at the ends of keys and values belong to them.
    options.trim = false;
    TreeNode* root = TreeNode::customParseString(xml.getUtf8Sb(), options);
    if (!root) return xml.isEmpty();
    TreeOwner document(root);
    // Refused before the first insertion, so a truncated document changes nothing.
    if (root->getInfo()->m_isCutOff) return false;
    for (const TreeNode* entry = root->getFirstChild(); entry; entry = entry->getNextSibling()) {
        const TreeNode* first = entry->getFirstChild();
        StringBuffer key, value;
        if (first) readText(*first, key);
        if (key.getSize() == 0) continue;
        if (const TreeNode* second = first->getNextSibling()) readText(*second, value);
        if (!hashInsertString(key.getString(), value.getString())) return false;
    }
    return true;
}
