#include "html/HtmlNesting.h"

#include <algorithm>
#include <cstring>

#include "xml/tree/TreeNode.h"

static bool contains(std::initializer_list<HtmlTagType> types, HtmlTagType type) {
    return std::find(types.begin(), types.end(), type) != types.end();
}

// ---- The stack and the current element ----

void HtmlNesting::push(T type) {
    m_stack[m_size++] = type;
    ++m_numOpen[static_cast<int>(type)];
}

void HtmlNesting::pop() {
    --m_numOpen[static_cast<int>(top())];
    --m_size;
}

HtmlTagType HtmlNesting::nearest(std::initializer_list<T> types) const {
    for (int i = m_size; i-- > 0;)
        if (contains(types, m_stack[i])) return m_stack[i];
    return T::kNothing;
}

bool HtmlNesting::isIn(const char* name) const { return m_current->tagEquals(name); }

void HtmlNesting::close() {
    m_current = m_current->getParent();
    pop();
}

const char* HtmlNesting::endOfPlainText() const {
    return top() == T::kTitle ? "</title" : top() == T::kTextarea ? "</textarea" : nullptr;
}

void HtmlNesting::limitDepth() {
    if (m_inScript || m_inStyle) return;  // whose text comes first
    while (m_size > kMostOpen) close();
}

void HtmlNesting::leaveHead() {
    if (top() == T::kHead && isIn("head")) close();
}

static bool belongsToHead(HtmlTagType type, const char* name) {
    using T = HtmlTagType;
    if (type == T::kHead) return strcmp(name, "head") == 0;
    // Word processors put elements of their own there, such as "o:smarttagtype" and "xml".
    if (type == T::kCustom) return !*name || strchr(name, ':') || !strcmp(name, "xml") || !strcmp(name, "template");
    return contains({T::kTitle, T::kMeta, T::kLink, T::kBase, T::kBasefont, T::kBgsound, T::kStyle, T::kScript,
                     T::kNoscript, T::kIsindex, T::kHtml, T::kNothing},
                    type);
}

// ---- Opening tags ----

void HtmlNesting::closeItems(std::initializer_list<T> items, std::initializer_list<T> outer) {
    int size = m_size;
    for (int i = m_size; i-- > 0 && !contains(outer, m_stack[i]);)
        if (contains(items, m_stack[i])) size = i;
    while (m_size > size) close();
}

// No link holds another, so one that is open among words ends where the next begins.
void HtmlNesting::endLink() {
    int i = m_size;
    while (i-- > 0 && m_stack[i] != T::kA && m_stack[i] != T::kPre && isInline(m_stack[i])) continue;
    if (i < 0 || m_stack[i] != T::kA) return;
    while (m_size > i) close();
}

// Closes the items that the new one follows, for their end tags may be left out.
void HtmlNesting::endItemsBefore(T type) {
    switch (type) {
        case T::kA:
            return endLink();
        case T::kLi:
            return closeItems({T::kLi}, {T::kOl, T::kUl, T::kMenu, T::kDir, T::kTable});
        case T::kDt:
        case T::kDd:
            return closeItems({T::kDt, T::kDd}, {T::kDl, T::kTable});
        case T::kOption:
            return closeItems({T::kOption}, {T::kOptgroup, T::kSelect, T::kTable});
        case T::kOptgroup:
            return closeItems({T::kOption, T::kOptgroup}, {T::kSelect, T::kTable});
        case T::kTd:
        case T::kTh:
            return closeItems({T::kTd, T::kTh, T::kCaption, T::kColgroup}, {T::kTr, T::kTable});
        case T::kTr:
            return closeItems({T::kTr, T::kTd, T::kTh, T::kCaption, T::kColgroup},
                              {T::kThead, T::kTbody, T::kTfoot, T::kTable});
        case T::kThead:
        case T::kTbody:
        case T::kTfoot:
            return closeItems({T::kThead, T::kTbody, T::kTfoot, T::kTr, T::kCaption, T::kColgroup}, {T::kTable});
        default:
            if (type == T::kP && isIn("p") && m_size > 1) close();  // the outermost one stays open
    }
}

bool HtmlNesting::repairBefore(T type, HtmlTag::Kind kind) {
    if (type == T::kForm && kind == HtmlTag::kEnd) m_formHasEnded = false;
    if (kind == HtmlTag::kOpening) endItemsBefore(type);
    if ((type == T::kTd || type == T::kTh) && isOpen(T::kTable) && nearest({T::kTable, T::kTr}) == T::kTable) {
        TreeNode* const row = TreeNode::createNode(m_current, "tr");
        if (!row) return false;
        m_current = row;
        push(T::kTr);
    }
    return true;
}

// ---- End tags ----

// Whether an end tag also closes all that is open in its element.
static bool endsAll(HtmlTagType type) {
    using T = HtmlTagType;
    return contains({T::kLi, T::kOl, T::kUl, T::kMenu, T::kDir, T::kDt, T::kDd, T::kDl, T::kOption, T::kOptgroup,
                     T::kSelect, T::kTable},
                    type);
}

// Closes what an end tag ends besides its own element. False when the tag itself closes nothing.
bool HtmlNesting::prepareEnd(T type) {
    constexpr int kMostRounds = 399;
    if (!isOpen(type)) return false;
    if (endsAll(type)) {
        // The items of another list, and what is outside a table, stay open.
        const T found = type == T::kLi ? nearest({T::kLi, T::kOl, T::kUl, T::kMenu, T::kDir, T::kTable})
                                       : nearest({type, T::kTable});
        while (found == type && top() != type) close();
        return found == type;
    }
    for (int round = 0; round < kMostRounds && top() != type && m_size >= 2; ++round) {
        const T inner = top();
        if (inner == T::kP || (type == T::kTr && inner == T::kTd)) {
            close();
        } else if (inner == T::kForm && m_formHasEnded) {
            close();
            m_formHasEnded = false;
        } else {
            m_formHasEnded = m_formHasEnded || type == T::kForm;
            return type != T::kForm;
        }
    }
    return true;
}

// ---- A tag ----

// The end tags that carry the page's frame close nothing but their own element.
bool HtmlNesting::mayEndBy(T type) const {
    const char* const own = type == T::kBody    ? "body"
                            : type == T::kHtml  ? "html"
                            : type == T::kTable ? "table"
                            : type == T::kTr    ? "tr"
                            : type == T::kTd    ? "td"
                                                : nullptr;
    return !own || isIn(own);
}

bool HtmlNesting::meet(HtmlTagType type, const char* name, HtmlTag::Kind kind, bool isDropped) {
    const bool isOpening = kind == HtmlTag::kOpening;
    if (top() == T::kHead && kind != HtmlTag::kEnd && !belongsToHead(type, name)) leaveHead();
    if (!repairBefore(type, kind)) return false;
    if (kind != HtmlTag::kSelfClosing) {
        if (type == T::kScript) m_inScript = isOpening;
        if (type == T::kStyle) m_inStyle = isOpening;
        if (type == T::kPre) m_inDroppedPre = isOpening && isDropped;
    }
    if (isDropped) return true;
    if (isOpening) push(type);
    if (kind == HtmlTag::kEnd && prepareEnd(type) && mayEndBy(type)) close();
    return true;
}

void HtmlNesting::enter(HtmlTagType type, TreeNode* element) {
    if (element && isContainer(type) && !isEmptyHtmlElement(element->getTag()))
        m_current = element;
    else
        pop();
}
