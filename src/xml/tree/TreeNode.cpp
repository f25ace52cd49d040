/*
 * Creates and destroys nodes, changes their tags, and links them into their parent's list of
 * children. A node made under a parent gets the parent's document first and is linked afterwards,
 * because linking, unlinking and a change of tag are reported to the node's document. Each tag
 * written here lies directly behind its 32-bit length.
 */
#include "xml/tree/TreeNode.h"

#include <cstdlib>
#include <cstring>
#include <new>

#include "core/base/MemoryWatch.h"
#include "core/platform/Psdk.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/StringPair.h"
#include "xml/tree/TreeChunk.h"
#include "xml/tree/TreeIndex.h"
#include "xml/XmlText.h"

namespace {

// Has the layout that putTag writes, with the length directly before the text, so tagSize() reads
// 0 from a node with this tag.
struct EmptyTag {
    uint32_t size = 0;
    char text[4] = "";
};
const EmptyTag kEmptyTag;

// Writes a tag behind its length, without the bytes that no tag may have.
const char* putTag(void* block, const char* tag, size_t size) {
    char* text = static_cast<char*>(block) + sizeof(uint32_t);
    char* end = cleanXmlName(tag, size, text);
    *end = 0;
    auto cleanSize = static_cast<uint32_t>(end - text);
    memcpy(block, &cleanSize, sizeof cleanSize);
    return text;
}

}  // namespace

// ---- Life ----

TreeNode* TreeNode::create(TreeInfo* info, const char* tag, size_t tagSize, const char* content) {
    // Keeps the length within 32 bits, and the sum below from overflowing even where size_t has
    // only 32.
    if (tagSize > UINT32_MAX / 2) return nullptr;
    // Node, length and tag share one block, so kOwnsTag stays unset and the tag goes with the
    // node.
    void* memory = malloc(sizeof(TreeNode) + sizeof(uint32_t) + tagSize + 1);
    if (!MemoryWatch::noted(memory)) return nullptr;
    auto* node = new (memory) TreeNode;
    node->m_info.store(info, std::memory_order_relaxed);
    node->m_tag = putTag(node + 1, tag, tagSize);
    if (!content || node->setTnContentUtf8(content)) return node;
    destroyAll(node);
    return nullptr;
}

TreeNode* TreeNode::createRoot2(const char* tag, const char* content) {
    TreeInfo* info = TreeInfo::create();
    if (!info) return nullptr;
    info->m_root = create(info, tag, zvStrLen(tag), content);
    if (!info->m_root) info->destroy();
    return info->m_root;
}

TreeNode* TreeNode::createAt(TreeNode* parent, TreeNode* next, const char* tag, size_t tagSize, const char* content) {
    TreeNode* node = create(parent->info(), tag, tagSize, content);
    if (!node) return nullptr;
    parent->info()->forgetChunks();
    node->link(parent, next);
    return node;
}

TreeNode* TreeNode::createNode(TreeNode* parent, const char* tag) {
    return parent ? createAt(parent, nullptr, tag, zvStrLen(tag), nullptr) : createRoot(tag);
}

TreeNode* TreeNode::createNode2i(TreeNode* parent, int index, const char* tag, const char* content) {
    if (!parent) return createRoot2(tag, content);
    return createAt(parent, parent->getChild(index < 0 ? 0 : index), tag, zvStrLen(tag), content);
}

// With children a and c, the tag "a,b" gives a, b, c. If no a is found, or it is the last child,
// next is null and b goes to the end.
TreeNode* TreeNode::createNode2(TreeNode* parent, const char* tag, const char* content) {
    const char* comma = tag ? strchr(tag, ',') : nullptr;
    const char* name = comma ? comma + 1 : tag;
    if (!parent) return createRoot2(name, content);
    if (!comma) return createAt(parent, nullptr, name, zvStrLen(name), content);

    StringBuffer before;
    if (!before.appendN(tag, static_cast<unsigned int>(comma - tag))) return nullptr;
    TreeNode* next = parent->m_firstChild;
    if (!before.equals("*")) {
        TreeNode* previous = parent->getChild(before.getString());
        next = previous ? previous->m_next : nullptr;
    }
    return createAt(parent, next, name, zvStrLen(name), content);
}

// Stops at the first greater child, so the children must be in order already. Equal ones are
// passed: a new b without content among a, b, b, c goes right before c.
TreeNode* TreeNode::insertAscending(const char* tag, const char* content) {
    TreeNode* next = m_firstChild;
    for (; next; next = next->m_next) {
        int order = strcmp(next->m_tag, tag ? tag : "");
        if (order > 0 || (order == 0 && content && strcmp(next->getContentPtr(), content) > 0)) break;
    }
    return createAt(this, next, tag, zvStrLen(tag), content);
}

TreeNode* TreeNode::checkInsertAscending(const char* tag, const StringPair& attribute) {
    TreeNode* child = getChild(tag, attribute);
    if (child) return child;
    child = insertAscending(tag, nullptr);
    const char* name = attribute.getKey();
    const char* value = attribute.getValue();
    if (!child || child->addAttribute2(name, zvStrLen(name), value, zvStrLen(value))) return child;
    child->removeAndDrop();
    return nullptr;
}

void TreeNode::releaseTexts() {
    if (m_flags & kOwnsTag) free(const_cast<char*>(m_tag) - sizeof(uint32_t));
    dropContent();
    removeAllAttributes();
}

// From the leaves up, so that no stack is needed. The nodes of a chunk mostly come one after the other.
void TreeNode::destroyAll(TreeNode* root) {
    TreeChunk* chunk = nullptr;
    uint32_t numOfChunk = 0;
    TreeNode* node = root;
    while (node) {
        if (node->m_firstChild) {
            node = node->m_firstChild;
            continue;
        }
        // Read before the node is freed. After the last sibling comes the parent, whose
        // m_firstChild is cleared so that it now counts as a leaf. With A1 below A, and A and B
        // below the root, the order is A1, A, B, root.
        TreeNode* next = node == root ? nullptr : node->m_next;
        if (!next && node != root) {
            next = node->m_parent;
            next->m_firstChild = nullptr;
        }
        node->releaseTexts();
        node->m_validity = kDead;
        if (node->m_chunkOffset == 0) {
            free(node);
        } else {
            char* begin = reinterpret_cast<char*>(node) - node->m_chunkOffset * TreeChunk::kAlign;
            auto* its = reinterpret_cast<TreeChunk*>(begin);
            // Nodes of one chunk are counted and handed back in a single call, when a node of
            // another chunk comes or after the loop.
            if (its != chunk && numOfChunk) chunk->releaseNodes(numOfChunk);
            numOfChunk = its == chunk ? numOfChunk + 1 : 1;
            chunk = its;
        }
        node = next;
    }
    if (numOfChunk) chunk->releaseNodes(numOfChunk);
}

// ---- Tag ----

bool TreeNode::setTag(const char* tag, size_t size) {
    const char* text = kEmptyTag.text;
    void* block = nullptr;
    if (size) {
        block = size < UINT32_MAX / 2 ? malloc(sizeof(uint32_t) + size + 1) : nullptr;
        if (!MemoryWatch::noted(block)) return false;
        // The new text is complete before the old block is freed, so the given tag may point into
        // the old one, and a failure leaves the node as it was.
        text = putTag(block, tag, size);
        info()->forgetChunks();
    }
    // Must come while m_tag is still the old tag, just as childGotTag must come after the change.
    info()->childLosesTag(this);
    if (m_flags & kOwnsTag) free(const_cast<char*>(m_tag) - sizeof(uint32_t));
    m_flags = static_cast<uint8_t>(block ? m_flags | kOwnsTag : m_flags & ~kOwnsTag);
    m_tag = text;
    info()->childGotTag(this);
    return true;
}

bool TreeNode::setTnTag(const char* tag) { return setTag(tag, zvStrLen(tag)); }

bool TreeNode::tagEquals(const char* tag) const { return strcmp(m_tag, tag ? tag : "") == 0; }

// "*:b" fits b and x:b. Only the first colon of a tag splits it, so x:y:b fits "*:y:b" but not
// "*:b".
bool TreeNode::tagMatches(const char* tag, bool ignoreCase) const {
    if (!tag) return false;
    auto compare = ignoreCase ? zvStrICmp : zvStrCmp;
    if (!hasAnyPrefix(tag)) return compare(m_tag, tag) == 0;
    const char* colon = strchr(m_tag, ':');
    return compare(m_tag, tag + 2) == 0 || (colon && compare(colon + 1, tag + 2) == 0);
}

void TreeNode::toLowercaseTag() {
    StringBuffer tag(m_tag);
    xmlToLower(tag.pCharAt(0), tag.getSize());
    if (!tagEquals(tag.getString())) setTag(tag.getString(), tag.getSize());
}

bool TreeNode::ensureLegalTag() {
    StringBuffer tag;
    return !replaceXmlName(m_tag, tag) || (!tag.isIncomplete() && setTag(tag.getString(), tag.getSize()));
}

void TreeNode::renameChildTag(const char* oldTag, const char* newTag) {
    for (TreeNode* child = m_firstChild; child; child = child->m_next) {
        if (child->tagEquals(oldTag)) child->setTnTag(newTag);
    }
}

// ---- The child list ----

void TreeNode::link(TreeNode* parent, TreeNode* next) {
    TreeNode* first = parent->m_firstChild;
    m_parent = parent;
    m_next = next;
    if (!first) {
        m_previous = this;
        parent->m_firstChild = this;
    } else {
        TreeNode* after = next ? next : first;  // its m_previous is the neighbour on the other side, or the last child
        m_previous = after->m_previous;
        after->m_previous = this;
        // With a, b, c, an x before b gets a as m_previous, and a's m_next becomes x. An x before
        // a changes the parent's pointer instead, since c's m_next must stay null to end the list.
        if (next == first) {
            parent->m_firstChild = this;
        } else {
            m_previous->m_next = this;
        }
    }
    ++parent->m_numChildren;
    info()->childCame(this);
}

void TreeNode::unlink() {
    // Comes first, while the node still has its parent and neighbours.
    info()->childLeaves(this);
    TreeNode* first = m_parent->m_firstChild;
    if (first == this) {
        m_parent->m_firstChild = m_next;
    } else {
        m_previous->m_next = m_next;
    }
    // Without a successor it is the first child that must learn of the new last one. An only child
    // writes to itself here, and is cleared below.
    TreeNode* after = m_next ? m_next : first;
    after->m_previous = m_previous;
    --m_parent->m_numChildren;
    m_parent = m_next = m_previous = nullptr;
}

TreeNode* TreeNode::nextAfterSubtree(const TreeNode* top) const {
    // The node must be top or lie below it, or the climb would run past the root into null.
    // Siblings of top don't count.
    for (const TreeNode* node = this; node != top; node = node->m_parent) {
        if (node->m_next) return node->m_next;
    }
    return nullptr;
}

int TreeNode::moveSubtreeTo(TreeInfo* info) {
    int numHandles = 0;
    for (TreeNode* node = this; node; node = node->nextBelow(this)) {
        // Pairs with the acquire load in TreeLock: a thread that reads the new document there also
        // sees what was written before this store.
        node->m_info.store(info, std::memory_order_release);
        numHandles += node->m_handleCount;
    }
    return numHandles;
}
