#pragma once

#include <cstddef>
#include <memory>
#include <vector>

#include "core/strings/StringBuffer.h"

class TreeNode;
class TreeWriter;

// Hands over a document while it is being built, and deletes what was handed over: a tree takes much more memory than
// its text. For documents without handles that only grow at their end.
class TreeStream {
  public:
    // Gets the elements in document order. Of the earlier ones, the parents and the last sibling of each are still
    // there.
    class Reader {
      public:
        virtual ~Reader() = default;
        // False when what is in the element doesn't count; it isn't closed then, either.
        virtual bool open(TreeNode& element) = 0;
        virtual void close(const TreeNode& element) = 0;
    };

    TreeStream(TreeNode& root, Reader& reader) : m_root(root), m_reader(reader) {}

    // To be called now and then while the document grows. `current` is the element that gets children now: it, its
    // parents and its last child may still change, and everything before them goes to the reader. What advance or
    // finish has handed over is deleted, but for the parents and the last sibling of each.
    // Returns the depth of `current`. A call costs so many steps besides the new elements, so callers can limit it.
    size_t advance(TreeNode& current);
    // To be called once, when the document is complete. Only the root is left of it.
    void finish();

  private:
    void handOver(const TreeNode* growing);
    bool grows(const TreeNode* node, size_t depth) const { return depth < m_path.size() && m_path[depth] == node; }
    void enter(TreeNode& element);
    void leave();

    TreeNode& m_root;
    Reader& m_reader;
    std::vector<const TreeNode*> m_path;  // from the root to the current element
    TreeNode* m_open = nullptr;           // the innermost element that the reader is in
    TreeNode* m_last = nullptr;           // the last one of its children that the reader had
    size_t m_depth = 0;                   // of m_open
    const TreeNode* m_skipped = nullptr;  // the outermost one that doesn't count
};

// Writes what it gets as TreeNode::createXML would have written the document, with lines and indentation.
class TreeXml : public TreeStream::Reader {
  public:
    explicit TreeXml(StringBuffer& out);
    ~TreeXml() override;
    bool open(TreeNode& element) override;
    void close(const TreeNode& element) override;
    bool isComplete() const { return m_isComplete; }  // false when memory was short

  private:
    StringBuffer& m_out;
    std::unique_ptr<TreeWriter> m_writer;
    unsigned int m_depth = 0;
    bool m_isComplete = true;
};
