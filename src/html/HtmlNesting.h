#pragma once

#include <initializer_list>

#include "html/HtmlTag.h"
#include "html/HtmlTagType.h"

class TreeNode;

// Decides which element takes what comes next, by rules of thumb for tags that are missing or misplaced. They aren't
// those of browsers: a misplaced end tag closes only the innermost element.
//
// The stack of open types and the current element are repaired separately, so the stack isn't as deep as the tree.
class HtmlNesting {
  public:
    explicit HtmlNesting(TreeNode& root) : m_current(&root) {}

    TreeNode& current() const { return *m_current; }
    bool isInScript() const { return m_inScript; }
    bool isInStyle() const { return m_inStyle; }
    bool isInPre() const { return m_inPre; }

    // Before a visible text: a head that nobody has closed ends there.
    void leaveHead();
    // Before each piece of markup: closes what is open beyond a limit.
    void limitDepth();
    // Closes and adds what the tag implies, also for one that is dropped. False when memory is short.
    bool meet(HtmlTagType type, HtmlTag::Kind kind, bool isDropped);
    // After an opening tag that isn't dropped: its element, a child of the current one; null when it has none.
    void enter(HtmlTagType type, TreeNode* element);

  private:
    using T = HtmlTagType;
    static constexpr int kMostOpen = 500;

    T top() const { return m_size > 0 ? m_stack[m_size - 1] : T::kNothing; }
    void push(T type);
    T pop();
    bool isOpen(T type) const { return m_numOpen[static_cast<int>(type)] > 0; }
    // The one of these that is nearest to the top, which is left out on request; kNothing when there is none.
    T nearest(std::initializer_list<T> types, int skipped = 0) const;

    bool isIn(const char* name) const;
    bool goUp();
    bool leave();
    bool closeTop();
    void closeDownTo(T type);

    bool repairBefore(T type, HtmlTag::Kind kind);
    void repairCell(T type);
    enum class Ending { kNone, kAtTheTop, kAfterOthers };
    Ending prepareEnd(T type);
    void repairItems(T type, HtmlTag::Kind kind, bool closedOthers);
    void noteOpenItems(T type, bool isOpening);
    bool leaveByEndTag(T type);

    TreeNode* m_current;
    T m_stack[kMostOpen + 2];  // a cell may bring its row
    int m_size = 0;
    uint16_t m_numOpen[kNumHtmlTagTypes] = {};

    bool m_inScript = false, m_inStyle = false, m_inPre = false;
    bool m_inOption = false, m_inDd = false, m_inDt = false;
    bool m_formHasEnded = false;  // while elements inside it are still open
};
