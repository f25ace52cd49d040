#pragma once

#include "core/base/ZelvaneCritSec.h"
#include "core/containers/AttributeSet.h"
#include "core/containers/ExtPtrArraySb.h"
#include "core/strings/StringBuffer.h"

class TreeNode;
class TreeIndex;
class LevelWalk;
struct TreeChunk;

// What stands before the document element.
struct TreeProlog {
    TreeProlog() { m_styleSheets.m_ownsObjects = true; }

    AttributeSet m_declaration;             // version, encoding, standalone
    ExtPtrArraySb m_styleSheets;            // each a whole processing instruction
    StringBuffer m_processingInstructions;  // the others, each with a line feed
    StringBuffer m_docType;
};

// An XML document: its element tree, its prolog and its lock. It lives until the last handle on one of its nodes goes
// (TreeNode::decTreeRefCount), or until its maker destroys it when it never had any.
//
// Whoever shares a document with other threads holds its lock through a TreeLock. The memory of a destroyed document
// serves later ones and is freed by cleanupMemory alone: so a thread may wait for the lock of a document that another
// thread destroys.
class TreeInfo : public ZelvaneCritSec {
  public:
    // Deletes all nodes, whoever points at them. The caller may still hold the lock.
    void destroy();
    static void cleanupMemory();  // no other thread may use a document then
    bool isAlive() const { return m_validity == kAlive; }

    TreeNode* getRoot() const { return m_root; }
    int getTreeId() const { return m_treeId; }
    int getHandleCount() const { return m_handleCount; }

    // Made on first use; null when memory is short.
    TreeProlog* prolog();
    // Null when nothing was ever put there.
    const TreeProlog* existingProlog() const { return m_prolog; }
    void appendStyleInfoToString(StringBuffer& out) const;

    // A walk from `start` whose last node is `after` (null: a new walk); the document keeps it for the next search.
    // Null when it never comes there.
    LevelWalk* walkAfter(TreeNode* start, const TreeNode* after);

    bool m_emitBom = false;      // written as bytes, the document begins with a byte-order mark
    bool m_emitCompact = false;  // the document's preferred layout: no line breaks, no indentation
    bool m_isCutOff = false;     // it was parsed from a text that ends within its root

  private:
    friend class TreeNode;
    friend class TreeParser;
    friend class TreeSorter;
    friend class TreeWriter;

    static constexpr uint8_t kAlive = 0xCE;
    static constexpr uint8_t kDead = 0x31;

    TreeInfo() = default;
    ~TreeInfo() override = default;
    static TreeInfo* create();  // null when memory is short

    static TreeInfo* createLocked();
    // Makes a node that stands in no list here, with all below it, another document's; null: nobody's. Answers whether
    // the last handle went with it.
    bool handOver(TreeNode* node, TreeInfo* to);

    // From now on the nodes are released one by one.
    void forgetChunks() { m_chunks = nullptr; }

    // ---- What lookups remember. Every change of a child list is reported. ----
    TreeIndex* index();  // made on first use; null when memory is short
    void forgetWalk(const TreeNode* changed);
    void childLeaves(const TreeNode* child);    // before it does
    void childCame(TreeNode* child);            // after it did
    void childLosesTag(const TreeNode* child);  // before it does
    void childGotTag(TreeNode* child);          // after it did
    void childrenReordered(const TreeNode* parent);
    void forgetLookups();

    volatile uint8_t m_validity = kDead;
    TreeNode* m_root = nullptr;
    TreeProlog* m_prolog = nullptr;  // owned, as the next ones are
    TreeChunk* m_chunks = nullptr;   // all memory of the nodes, or null when they are to be released one by one
    TreeIndex* m_index = nullptr;
    LevelWalk* m_walk = nullptr;
    int m_treeId = 0;
    int m_handleCount = 0;        // the sum of the nodes' counts
    unsigned int m_textSize = 0;  // of the text that was parsed or written last
    TreeInfo* m_nextFree = nullptr;
};

// Destroys a document at the end of a scope, unless a handle points into it by then or its root stands in another one.
class TreeOwner {
  public:
    explicit TreeOwner(TreeNode* root) : m_root(root) {}
    ~TreeOwner();

    TreeOwner(const TreeOwner&) = delete;
    TreeOwner& operator=(const TreeOwner&) = delete;

  private:
    TreeNode* m_root;
};
