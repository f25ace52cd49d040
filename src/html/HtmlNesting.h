#pragma once

#include <initializer_list>

#include "html/HtmlTag.h"
#include "html/HtmlTagType.h"

class TreeNode;

// Decides which element takes what comes next, by rules of thumb for tags that are missing or misplaced. They aren't
// those of browsers: but for lists and tables, a misplaced end tag closes only the innermost element.
class HtmlNesting {
  public:
    explicit HtmlNesting(TreeNode& root) : m_current(&root) {}

    TreeNode& current() const { return *m_current; }
    bool isInScript() const { return m_inScript; }
    bool isInStyle() const { return m_inStyle; }
    // The end tag of an element that holds text only, also where that looks like tags; else null.
    const char* endOfPlainText() const;
    bool isInPre() const { return m_inDroppedPre || isOpen(T::kPre); }

    // Before a visible text: a head that nobody has closed ends there.
    void leaveHead();
    // Before each piece of markup: closes what is open beyond a limit.
    void limitDepth();
    // Closes and adds what the tag implies, also for one that is dropped. False when memory is short.
    bool meet(HtmlTagType type, const char* name, HtmlTag::Kind kind, bool isDropped);
    // After an opening tag that isn't dropped: its element, a child of the current one; null when it has none.
    void enter(HtmlTagType type, TreeNode* element);

  private:
    using T = HtmlTagType;
    static constexpr int kMostOpen = 500;

    T top() const { return m_size > 0 ? m_stack[m_size - 1] : T::kNothing; }
    void push(T type);
    void pop();
    bool isOpen(T type) const { return m_numOpen[static_cast<int>(type)] > 0; }
    T nearest(std::initializer_list<T> types) const;  // to the top; kNothing when there is none

    bool isIn(const char* name) const;
    void close();  // the innermost element
    // Closes the outermost of `items`, looking no further than to the first of `outer`.
    void closeItems(std::initializer_list<T> items, std::initializer_list<T> outer);
    void endItemsBefore(T type);
    void endLink();

    bool repairBefore(T type, HtmlTag::Kind kind);
    bool prepareEnd(T type);
    bool mayEndBy(T type) const;

    TreeNode* m_current;       // its ancestors are the elements on the stack
    T m_stack[kMostOpen + 2];  // a cell may bring its row
    int m_size = 0;
    uint16_t m_numOpen[kNumHtmlTagTypes] = {};

    bool m_inScript = false, m_inStyle = false;
    bool m_inDroppedPre = false;  // which isn't on the stack
    bool m_formHasEnded = false;  // while elements inside it are still open
};
