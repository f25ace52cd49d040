/*
 * Sorts the children of a node by relinking them; the nodes and their texts stay where they are in
 * memory. The sort methods differ in the key that they read from a child, and TreeSorter collects
 * the keys in an array, sorts it and writes the sibling links anew. Text keys are pointers, so no
 * text may change until the sort is done. A missing record or attribute counts as an empty text or
 * as 0.
 */
#include <algorithm>
#include <new>

#include "core/strings/chars/CStrings.h"
#include "xml/tree/TreeNode.h"

// Sorts the children of a node by keys that are read once each. Equal ones keep their order.
class TreeSorter {
  public:
    template <class KeyOf>
    static bool byText(TreeNode& parent, KeyOf keyOf, bool ascending, bool ignoreCase) {
        auto compare = ignoreCase ? zvTextICmp : zvStrCmp;
        auto less = [=](const char* a, const char* b) { return compare(a, b) < 0; };
        return sort<const char*>(parent, keyOf, ascending, less);
    }

    template <class KeyOf>
    static bool byNumber(TreeNode& parent, KeyOf keyOf, bool ascending) {
        return sort<double>(parent, keyOf, ascending, [](double a, double b) { return a < b; });
    }

  private:
    template <class Key>
    struct Entry {
        Key key;
        TreeNode* child;
    };

    template <class Key, class KeyOf, class Less>
    static bool sort(TreeNode& parent, KeyOf keyOf, bool ascending, Less less) {
        uint32_t count = parent.m_numChildren;
        if (count < 2) return true;
        auto* entries = new (std::nothrow) Entry<Key>[count];
        // Without memory the sort fails before a link is changed.
        if (!entries) return false;
        Entry<Key>* end = entries;
        // The array has room for m_numChildren entries, so that count has to agree with the list.
        for (TreeNode* child = parent.m_firstChild; child; child = child->m_next) *end++ = {keyOf(child), child};
        std::stable_sort(entries, end, [=](const Entry<Key>& a, const Entry<Key>& b) {
            // Descending order swaps the arguments instead of negating the result: equal keys then
            // still compare as equal, which stable_sort needs to keep their order.
            return ascending ? less(a.key, b.key) : less(b.key, a.key);
        });

        parent.m_firstChild = entries[0].child;
        for (uint32_t i = 0; i < count; ++i) {
            // The list is a ring only backwards: the first child's m_previous is the last child,
            // while the last one's m_next is null. With three children, entry 0 gets entry 2 as
            // its previous one.
            entries[i].child->m_previous = entries[i > 0 ? i - 1 : count - 1].child;
            entries[i].child->m_next = i + 1 < count ? entries[i + 1].child : nullptr;
        }
        delete[] entries;
        parent.info()->childrenReordered(&parent);
        return true;
    }
};

// The number that the text begins with, with its decimals: prices have the same whole parts.
static double numberAt(const char* text) {
    const auto isDigit = [](char c) { return c >= '0' && c <= '9'; };
    while (*text == ' ' || *text == '\t') ++text;
    const bool isNegative = *text == '-';
    if (*text == '-' || *text == '+') ++text;
    double digits = 0, scale = 1;
    for (; isDigit(*text); ++text) digits = digits * 10 + (*text - '0');
    if (*text == '.') {
        constexpr double kFinest = 1e15;
        // At most 15 decimals are read. Scale stays finite, so the quotient can't become NaN,
        // which would upset the ordering.
        for (++text; isDigit(*text) && scale < kFinest; ++text, scale *= 10) digits = digits * 10 + (*text - '0');
    }
    return (isNegative ? -digits : digits) / scale;
}

static const char* attributeOf(const TreeNode* node, const char* name) {
    // Accepts a null node, so that sortRecordsByAttribute can pass on whatever getChild answers.
    const char* value = node ? node->attributeValue(name) : nullptr;
    return value ? value : "";
}

bool TreeNode::sortByTag(bool ascending, bool ignoreCase) {
    return TreeSorter::byText(
        *this, [](const TreeNode* child) { return child->m_tag; }, ascending, ignoreCase);
}

bool TreeNode::sortByContent(bool ascending, bool ignoreCase) {
    // The text is compared as it is stored, with its references not decoded.
    auto keyOf = [](const TreeNode* child) { return child->getContentPtr(); };
    return TreeSorter::byText(*this, keyOf, ascending, ignoreCase);
}

bool TreeNode::sortByAttribute(const char* name, bool ascending, bool ignoreCase) {
    auto keyOf = [=](const TreeNode* child) { return attributeOf(child, name); };
    return TreeSorter::byText(*this, keyOf, ascending, ignoreCase);
}

bool TreeNode::sortByAttributeInt(const char* name, bool ascending) {
    auto keyOf = [=](const TreeNode* child) { return numberAt(attributeOf(child, name)); };
    return TreeSorter::byNumber(*this, keyOf, !ascending);
}

bool TreeNode::sortRecordsByContent(const char* tag, bool ascending, bool ignoreCase) {
    auto keyOf = [=](const TreeNode* child) {
        const TreeNode* record = child->getChild(tag);
        return record ? record->getContentPtr() : "";
    };
    return TreeSorter::byText(*this, keyOf, ascending, ignoreCase);
}

bool TreeNode::sortRecordsByContentInt(const char* tag, bool ascending) {
    auto keyOf = [=](const TreeNode* child) {
        const TreeNode* record = child->getChild(tag);
        // A child without the record sorts as 0, among those whose text has no number.
        return record ? numberAt(record->getContentPtr()) : 0;
    };
    return TreeSorter::byNumber(*this, keyOf, ascending);
}

bool TreeNode::sortRecordsByAttribute(const char* tag, const char* name, bool ascending, bool ignoreCase) {
    auto keyOf = [=](const TreeNode* child) { return attributeOf(child->getChild(tag), name); };
    return TreeSorter::byText(*this, keyOf, ascending, ignoreCase);
}
