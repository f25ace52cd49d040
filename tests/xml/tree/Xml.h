/*
 * Gives tests a parsed tree through a Document and its text through written(), so that a test can
 * compare strings.
 */
#pragma once

#include <string>

#include "core/strings/StringBuffer.h"
#include "xml/tree/TreeNode.h"

// A document for the length of a test.
class Document {
  public:
    explicit Document(const std::string& text, const TreeNode::ParseOptions& options = {})
        : Document(TreeNode::customParse(text.data(), text.size(), options)) {}
    explicit Document(TreeNode* root) : m_root(root), m_owner(root) {}

    TreeNode* operator->() const { return m_root; }
    TreeNode* root() const { return m_root; }

  private:
    TreeNode* m_root;
    TreeOwner m_owner;
};

// Without the declaration.
inline std::string written(const TreeNode* node, bool compact = true) {
    StringBuffer out;
    // Failure turns into a text of its own, so a comparison with expected XML fails instead of
    // passing on partial output.
    return node->createXML(compact, out, true) ? out.getString() : "(failed)";
}
inline std::string written(const Document& document) { return written(document.root()); }
