/*
 * Gathers the contents of a subtree into one text or one run of bytes, and cleans attributes,
 * contents and names throughout a subtree. Collecting goes in document order with nextBelow or in
 * the order of a LevelWalk, and ContentCollector holds the rules that both ways of accumulating
 * text share. A failure can come in the middle of the work: what was already added or cleaned
 * stays so.
 */
#include <cstring>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "xml/tree/LevelWalk.h"
#include "xml/tree/TreeNode.h"
#include "xml/XmlText.h"

// ---- Collecting ----

bool TreeNode::getAllContent(StringBuffer& out, char separator) {
    LevelWalk walk(this);
    while (const TreeNode* node = walk.next()) {
        if (!node->copyDecodeContent(out) || !out.appendChar(separator)) return false;
    }
    // A separator follows each node, even one without content, and the last is taken off here:
    // "x", nothing and "y" with a comma give "x,,y".
    out.shorten(1);
    return true;
}

namespace {

// Which elements count, and what stands between their contents.
class ContentCollector {
  public:
    ContentCollector(const char* tag, const char* skipTags, bool separate, StringBuffer& out)
        : m_tag(tag), m_separate(separate), m_out(out) {
        m_tag.trim2();
        m_anyTag = m_tag.getSize() == 0 || m_tag.equals("*");
        m_skipTags.m_ownsObjects = true;
        if (skipTags && *skipTags) StringBuffer(skipTags).split(m_skipTags, '|', false, false);
    }

    bool add(const TreeNode& node) {
        // A node that doesn't count is a success, too; false is left for a failed append.
        if (!node.hasContent() || !(m_anyTag || node.tagEquals(m_tag.getString()))) return true;
        bool first = !m_hasPieces;
        m_hasPieces = true;
        // The space goes before a piece, so none is left at the end. The first piece gets none,
        // even if out already held text.
        return (first || !m_separate || m_out.appendChar(' ')) && node.copyDecodeContent(m_out);
    }
    // Concerns just what is below: the callers have offered the node's own content to add() before
    // they ask.
    bool skipsBelow(const TreeNode& node) const { return m_skipTags.containsString(node.getTag()); }

  private:
    StringBuffer m_tag;
    bool m_anyTag;
    bool m_separate;
    bool m_hasPieces = false;
    ExtPtrArraySb m_skipTags;
    StringBuffer& m_out;
};

}  // namespace

bool TreeNode::accumulateTagContent(const char* tag, StringBuffer& out, const char* skipTags, const LogBase& log) {
    ContentCollector collector(tag, skipTags, !log.hasOption("AccumNoAddSpace"), out);
    for (TreeNode *node = this, *next; node; node = next) {
        if (!collector.add(*node)) return false;
        next = collector.skipsBelow(*node) ? node->nextAfterSubtree(this) : node->nextBelow(this);
    }
    return true;
}

bool TreeNode::accumulateTagContent_bf(const char* tag, StringBuffer& out, const char* skipTags) {
    ContentCollector collector(tag, skipTags, true, out);
    LevelWalk walk(this);
    while (const TreeNode* node = walk.next()) {
        if (!collector.add(*node)) return false;
        if (collector.skipsBelow(*node)) walk.skipChildren();
    }
    return true;
}

bool TreeNode::accumulateBase64Content(DataBuffer& out, const ExtPtrArray* parts) {
    constexpr unsigned int kMaxIndexSize = 7;
    LevelWalk walk(this);
    while (const TreeNode* node = walk.next()) {
        if (!node->hasContent()) continue;
        bool isShort = node->m_contentSize <= kMaxIndexSize;
        // At most 7 bytes with src="ext" are taken as the number of an entry in parts, whose bytes
        // are added instead. Without parts such content is decoded like the rest.
        if (isShort && parts && node->hasAttributeWithValue("src", "ext")) {
            auto* part = static_cast<const DataBuffer*>(parts->elementAt(node->getContentIntValue()));
            if (part && !out.append(*part)) return false;
            continue;
        }
        // A buffer of its own for each node, so that a failed decoding adds nothing to out.
        DataBuffer decoded;
        bool isBase64 = node->decodeContentBase64(decoded);
        if (isBase64 ? !out.append(decoded) : isShort) return false;
    }
    return true;
}

// ---- Cleaning ----

int TreeNode::pruneAttribute(const char* name) {
    int count = 0;
    for (TreeNode* node = this; node; node = node->nextBelow(this)) {
        if (node->removeAttribute(name)) ++count;
    }
    return count;
}

namespace {

// What scrubXml does to a text.
struct Scrubbing {
    bool trimEnds;
    bool trimInside;
    bool removeCtrl;

    bool isNeeded() const { return trimEnds || trimInside || removeCtrl; }
    void apply(StringBuffer& text) const {
        if (trimEnds) text.trim2();
        if (trimInside) text.trimInsideSpaces();
        if (removeCtrl) text.removeCtrl();
    }
};

// Values change only when they become shorter.
void scrubValues(const Scrubbing& scrubbing, TreeAttributes& attributes) {
    char* to = reinterpret_cast<char*>(attributes.begin());
    StringBuffer value;
    for (TreeAttributes::Item *item = attributes.begin(), *end = attributes.end(), *next; item != end; item = next) {
        // Read before the item changes: the move may overwrite its header, and a smaller valueSize
        // would make next() stop too early.
        next = item->next();
        value.weakClear();
        value.appendN(item->value(), item->valueSize);
        scrubbing.apply(value);
        // The items close up towards the front. As values only shrink, the target doesn't pass the
        // source, but the two may overlap, which memmove allows.
        memmove(to, item, item->size());
        auto* moved = reinterpret_cast<TreeAttributes::Item*>(to);
        if (value.getSize() < moved->valueSize) {
            memcpy(const_cast<char*>(moved->value()), value.getString(), value.getSize() + 1);
            moved->valueSize = value.getSize();
        }
        // The size is asked for after valueSize was set, or the gap would remain behind the
        // shortened value.
        to += moved->size();
    }
    attributes.setEnd(to);
}

}  // namespace

bool TreeNode::scrubXml(const char* directives) {
    const StringBuffer keywords(directives);
    // A directive is found anywhere in the text and in any case, so it doesn't matter what
    // separates them.
    auto has = [&keywords](const char* keyword) { return keywords.containsSubstringNoCase(keyword); };
    const bool removeCtrl = has("RemoveCtrl");
    const Scrubbing ofContent{has("ContentTrimEnds"), has("ContentTrimInside"), removeCtrl};
    const Scrubbing ofValues{has("AttrTrimEnds"), has("AttrTrimInside"), removeCtrl};
    const bool lowercaseNames = has("LowerCaseAttrs");
    const bool lowercaseTags = has("LowerCaseTags");

    StringBuffer content;
    for (TreeNode* node = this; node; node = node->nextBelow(this)) {
        if (node->hasContent() && ofContent.isNeeded()) {
            content.weakClear();
            if (!node->copyExactContent(content)) return false;
            ofContent.apply(content);
            // The exact content is already in its stored form; escaping it again would turn &lt;
            // into &amp;lt;.
            if (!node->storeContent(content.getString(), content.getSize(), false, false)) return false;
        }
        if (node->m_attributes && (ofValues.trimEnds || ofValues.trimInside))
            scrubValues(ofValues, *node->m_attributes);
        if (node->m_attributes && lowercaseNames) node->m_attributes->lowercaseNames();
        if (lowercaseTags) node->toLowercaseTag();
    }
    return true;
}
