/*
 * Turns the text of an XPath transform into numbers of elements to be left out, by testing it for
 * known substrings and wildcard patterns. transformXPath picks the case and lets a helper append
 * to the caller's `cuts`. The helpers that search go through the map in document order and pass
 * over what lies inside an element already cut, so the list stays sorted and free of nesting.
 * Where no case fits, unhandled logs a number for the branch that gave up, and the result is
 * false.
 */
#include "xmlsig/XPathCuts.h"

#include <algorithm>

#include "core/containers/ExtPtrArraySb.h"
#include "core/log/LogBase.h"
#include "xmlsig/XmlSigMap.h"

namespace {

// cutWhere compares these limits with the size of the whole list. Elements that would match after
// that stay in the text.
constexpr size_t kMaxChunks = 100, kMaxEbXmlBlocks = 13;

// Adds the outermost elements that pass, until there are so many cuts.
template <class Test>
void cutWhere(const XmlSigMap& map, size_t most, std::vector<int>& cuts, Test passes) {
    // `behind` is the number of the first element after the subtree. If element 4 holds 5 to 7 and
    // is cut, 8 is tested next; if it isn't cut, 5 is.
    for (int element = 0; element < map.size() && cuts.size() < most;) {
        const bool cut = passes(element);
        if (cut) cuts.push_back(element);
        element = cut ? map[element].behind : element + 1;
    }
}

// Elements with that name as it is written, and without attributes.
struct Chunks {
    const XmlSigMap& map;
    bool formerRules;
    std::vector<int>& cuts;

    void cut(const char* name, const char* mustContain, size_t most) const;
};

void Chunks::cut(const char* name, const char* mustContain, size_t most) const {
    const XmlSlice wanted(name), required(mustContain);
    cutWhere(map, most, cuts, [&](int element) {
        if (!map.name(element).equals(wanted)) return false;
        // The former rule wants '>' right behind the name, so a namespace declaration or even a
        // blank there rules the element out. The other rule asks only for attributes, and
        // declarations are listed apart from those.
        if (formerRules ? !map.hasBareStartTag(element) : map.hasAttributes(element)) return false;
        // With nothing required, the name alone decides. Otherwise a direct child has to equal the
        // required text byte for byte, tags included.
        bool found = required.empty();
        for (int inner = map.firstChild(element); !found && inner != XmlSigMap::kNone; inner = map.nextSibling(inner))
            found = map.whole(inner).equals(required);
        return found;
    });
}

void cutSignatures(const XmlSigMap& map, std::vector<int>& cuts) {
    // An outer signature comes before those inside it, so a comparison with the last cut is enough
    // to keep nested ones out.
    for (int element : map.signatureLikes()) {
        if (cuts.empty() || !map.contains(cuts.back(), element)) cuts.push_back(element);
    }
}

void removeEbXmlFragments(const XmlSigMap& map, std::vector<int>& cuts) {
    cutWhere(map, kMaxEbXmlBlocks, cuts, [&](int element) {
        // Looking for the bare word first spares most tags from being parsed again, which each
        // hasAttribute call does.
        return map.slice(map[element].begin, map[element].contentBegin).contains("actor") &&
               (map.hasAttribute(element, "actor", "http://schemas.xmlsoap.org/soap/actor/next") ||
                map.hasAttribute(element, "actor", "urn:oasis:names:tc:ebxml-msg:actor:nextMSH"));
    });
}

// The one around the signature, whatever its prefix. Some signatures lie elsewhere.
void cutUblSignatures(const Chunks& chunks, int signatureParent) {
    int around = signatureParent;
    // The walk starts with the signature's parent itself. If it ends at kNone, the first element
    // with the fixed prefix that Chunks::cut accepts is taken instead.
    while (around != XmlSigMap::kNone && !chunks.map.name(around).isNamed("UBLDocumentSignatures"))
        around = chunks.map.parent(around);
    if (around != XmlSigMap::kNone && !chunks.formerRules) {
        chunks.cuts.push_back(around);
    } else {
        chunks.cut("sig:UBLDocumentSignatures", "", 1);
    }
}

// not(//ancestor-or-self::P:L[Q:N='V'])
void cutChunksWithId(const Chunks& chunks, const StringBuffer& xpath, LogBase& log) {
    ExtPtrArraySb tokens;
    tokens.m_ownsObjects = true;
    xpath.tokenize(tokens, ":[=]");
    // The separators count as tokens too. In not(//ancestor-or-self::a:B[c:ID='x']), 1 and 2 are
    // the colons, 3 is a, 5 is B, 7 is c, 9 is ID and 11 is 'x'. So a:B is cut where it has a
    // child c:ID that holds exactly x.
    const auto token = [&](int index) { return index < tokens.getSize() ? tokens.strAt(index) : "_QR_"; };
    StringBuffer name, idName, value(token(11)), mustContain;
    name.append3(token(3), ":", token(5));
    idName.append3(token(7), ":", token(9));
    value.removeCharOccurances('\'');
    mustContain.append3("<", idName.getString(), ">");
    mustContain.append(value);
    mustContain.append3("</", idName.getString(), ">");
    log.LogDataSb("tag", name);
    log.LogDataSb("mustContain", mustContain);
    chunks.cut(name.getString(), mustContain.getString(), kMaxChunks);
}

bool unhandled(int which, LogBase& log) {
    log.LogDataLong("unhandledXPath", which);
    return failWith(log, "The signature's XPath isn't supported: only those of some standards are known.");
}

}  // namespace

bool transformXPath(const XmlSigMap& map, const DSigReference::Transform& transform, int signatureParent,
                    bool formerRules, std::vector<int>& cuts, LogBase& log) {
    static constexpr char kNotAncestor[] = "not(//ancestor-or-self::";
    const Chunks chunks{map, formerRules, cuts};
    const StringBuffer& xpath = transform.xpath;
    const auto has = [&](const char* text) { return xpath.containsSubstring(text); };
    // These tests overlap, so their order matters. "UBLDocumentSignatures" contains "Signature" as
    // well, and such an expression gets to its own branch only if it has no not( before
    // ancestor-or-self.
    if (has("Signature") && (has("not(ancestor-or-self") || has("not(//ancestor-or-self"))) {
        if (has("cac:Signature")) {
            chunks.cut("cac:Signature", "", kMaxChunks);
        } else {
            log.LogInfo("removing all Signatures from the XML to be canonicalized");
            cutSignatures(map, cuts);
        }
    } else if (has("ebxml-msg:actor:next")) {
        removeEbXmlFragments(map, cuts);
    } else if (has("ancestor-or-self::sig:UBLDocumentSignatures")) {
        log.LogInfo("Found UBLDocumentSignatures transform.");
        cutUblSignatures(chunks, signatureParent);
    } else if (transform.algorithm.containsSubstring("http://www.w3.org/2002/06/xmldsig-filter2")) {
        // A list of cuts can only take elements away, so a filter with another operation can't be
        // expressed by it.
        const bool subtracts = transform.firstFilter.equals("subtract");
        if (xpath.matches("*/descendant::*:Signature*", true)) {
            if (!subtracts) return unhandled(1, log);
            cutSignatures(map, cuts);
        } else {
            if (!subtracts || !transform.secondXPath.containsSubstring("ancestor::ext:UBLExtensions/ext:UBLExtension"))
                return unhandled(3, log);
            chunks.cut("ext:UBLExtensions", "", 1);
        }
    } else if (xpath.matches("not(//ancestor-or-self::*[*ID='*'])", true)) {
        // Has to be tried before the next pattern, which matches these expressions too and would
        // take the predicate for a part of the name.
        log.LogInfo("Matched not(//ancestor-or-self::*[*ID='*'])");
        cutChunksWithId(chunks, xpath, log);
    } else if (xpath.matches("not(//ancestor-or-self::*)", true)) {
        log.LogInfo("Matched not(//ancestor-or-self::*)");
        // What is left between the fixed beginning and the closing parenthesis is the name:
        // not(//ancestor-or-self::a:B) gives a:B.
        StringBuffer name(xpath.getString() + strlen(kNotAncestor));
        name.shorten(1);
        chunks.cut(name.getString(), "", kMaxChunks);
    } else {
        return unhandled(2, log);
    }
    return true;
}
