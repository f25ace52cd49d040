#include "html/HtmlNesting.h"

#include <algorithm>

#include "xml/tree/TreeNode.h"

// ---- The stack and the current element ----

void HtmlNesting::push(T type) {
    m_stack[m_size++] = type;
    ++m_numOpen[static_cast<int>(type)];
}

HtmlTagType HtmlNesting::pop() {
    const T type = top();
    if (m_size == 0) return type;
    --m_size;
    --m_numOpen[static_cast<int>(type)];
    return type;
}

HtmlTagType HtmlNesting::nearest(std::initializer_list<T> types, int skipped) const {
    for (int i = m_size - skipped; i-- > 0;)
        if (std::find(types.begin(), types.end(), m_stack[i]) != types.end()) return m_stack[i];
    return T::kNothing;
}

bool HtmlNesting::isIn(const char* name) const { return m_current->tagEquals(name); }

bool HtmlNesting::goUp() {
    TreeNode* const parent = m_current->getParent();
    if (parent) m_current = parent;
    return parent != nullptr;
}

// Goes up from an element whose end tag won't come.
bool HtmlNesting::leave() {
    m_inDd = m_inDd && !isIn("dd");
    m_inDt = m_inDt && !isIn("dt");
    m_inOption = m_inOption && !isIn("option");
    m_inPre = m_inPre && !isIn("pre");
    return goUp();
}

// The outermost element stays open.
bool HtmlNesting::closeTop() {
    if (m_size < 2) return false;
    goUp();
    pop();
    return true;
}

void HtmlNesting::closeDownTo(T type) {
    for (bool isDone = false; !isDone;) {
        isDone = top() == type;
        if (!closeTop()) return;
    }
}

void HtmlNesting::limitDepth() {
    if (m_inScript || m_inStyle) return;  // whose text comes first
    while (m_size > kMostOpen) closeTop();
}

void HtmlNesting::leaveHead() {
    if (!isIn("head")) return;
    goUp();
    if (top() == T::kHead) pop();
}

static bool belongsToHead(HtmlTagType type) {
    using T = HtmlTagType;
    for (const T other : {T::kTitle, T::kMeta, T::kLink, T::kBase, T::kBasefont, T::kBgsound, T::kStyle, T::kScript,
                          T::kNoscript, T::kObject, T::kIsindex, T::kHead, T::kHtml, T::kCustom, T::kNothing})
        if (type == other) return true;
    return false;
}

// ---- Tables, paragraphs and forms ----

void HtmlNesting::repairCell(T type) {
    const T cell = nearest({T::kTable, T::kTr, T::kTd, T::kTh});
    if (cell == T::kTd || cell == T::kTh) closeDownTo(cell);
    if (type != T::kTd && nearest({T::kTable, T::kTr, T::kTd, T::kTh}) == T::kTr) closeDownTo(T::kTr);
}

bool HtmlNesting::repairBefore(T type, HtmlTag::Kind kind) {
    if (kind != HtmlTag::kEnd && !belongsToHead(type)) leaveHead();
    if (type == T::kForm && kind == HtmlTag::kEnd) m_formHasEnded = false;
    if (type == T::kTd && isOpen(T::kTable) && nearest({T::kTable, T::kTr}) == T::kTable) {
        TreeNode* const row = TreeNode::createNode(m_current, "tr");
        if (!row) return false;
        m_current = row;
        push(T::kTr);
    }
    const bool isOpening = kind == HtmlTag::kOpening;
    if (isOpening ? type == T::kTd || type == T::kTr : type == T::kTable && kind == HtmlTag::kEnd) repairCell(type);
    if (type == T::kP && isOpening && isIn("p")) closeTop();
    return true;
}

// Closes what an end tag ends besides its own element. With kNone the tag itself closes nothing.
HtmlNesting::Ending HtmlNesting::prepareEnd(T type) {
    constexpr int kMostRounds = 399;
    if (!isOpen(type)) return Ending::kNone;
    Ending ending = Ending::kAtTheTop;
    for (int round = 0; round < kMostRounds && top() != type && m_size >= 2; ++round) {
        const T inner = top();
        ending = Ending::kAfterOthers;
        if (inner == T::kP || (type == T::kTr && inner == T::kTd)) {
            closeTop();
            continue;
        }
        if (type == T::kOl || type == T::kUl) {
            while (!isIn(type == T::kOl ? "ol" : "ul") && leave()) continue;
            while (isOpen(type) && top() != type) pop();
        }
        if (inner == T::kForm && m_formHasEnded) {
            closeTop();
            m_formHasEnded = false;
            continue;
        }
        if (type != T::kForm) break;
        m_formHasEnded = true;
        return Ending::kNone;
    }
    return ending;
}

// ---- Options, and the items of lists ----

void HtmlNesting::repairItems(T type, HtmlTag::Kind kind, bool closedOthers) {
    const bool isOpening = kind == HtmlTag::kOpening, isEnd = kind == HtmlTag::kEnd;
    const auto close = [this](bool& isInside) {
        if (isInside) closeTop();
        isInside = false;
    };
    if (isOpening ? type == T::kOption : isEnd && type == T::kSelect) close(m_inOption);
    if (isOpening ? type == T::kDt || type == T::kDd : isEnd && type == T::kDl) {
        close(m_inDd);
        close(m_inDt);
    }
    const bool endsItem = type == T::kLi || (closedOthers && (type == T::kOl || type == T::kUl));
    if (!endsItem || !isOpen(T::kLi) || nearest({T::kLi, T::kOl, T::kUl}, isEnd ? 0 : 1) != T::kLi) return;
    for (bool wasItem = false; !wasItem; pop()) {
        wasItem = isIn("li");
        if (!leave()) return;
    }
}

void HtmlNesting::noteOpenItems(T type, bool isOpening) {
    if (type == T::kOption) m_inOption = isOpening;
    if (type == T::kDd) m_inDd = isOpening;
    if (type == T::kDt) m_inDt = isOpening;
    if (type == T::kScript) m_inScript = isOpening;
    if (type == T::kStyle) m_inStyle = isOpening;
    if (type == T::kPre) m_inPre = isOpening;
}

// ---- A tag ----

// The end tags that carry the page's frame close nothing but their own element.
bool HtmlNesting::leaveByEndTag(T type) {
    const char* const own = type == T::kBody    ? "body"
                            : type == T::kHtml  ? "html"
                            : type == T::kTable ? "table"
                            : type == T::kTr    ? "tr"
                            : type == T::kTd    ? "td"
                                                : nullptr;
    return (!own || isIn(own)) && goUp();
}

bool HtmlNesting::meet(HtmlTagType type, HtmlTag::Kind kind, bool isDropped) {
    if (!repairBefore(type, kind)) return false;
    if (!isDropped && kind == HtmlTag::kOpening) push(type);
    const Ending ending = !isDropped && kind == HtmlTag::kEnd ? prepareEnd(type) : Ending::kNone;
    const T ended = ending == Ending::kNone ? T::kNothing : pop();

    repairItems(type, kind, ending == Ending::kAfterOthers);
    if (kind != HtmlTag::kSelfClosing) noteOpenItems(type, kind == HtmlTag::kOpening);
    if (ended != T::kNothing && !leaveByEndTag(type)) push(ended);
    return true;
}

void HtmlNesting::enter(HtmlTagType type, TreeNode* element) {
    if (element && isContainer(type))
        m_current = element;
    else
        pop();
}
