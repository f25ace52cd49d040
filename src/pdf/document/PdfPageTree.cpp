#include "pdf/document/PdfPageTree.h"

#include "core/log/LogContextExitor.h"
#include "pdf/syntax/PdfStrings.h"

namespace {
enum Mark : uint8_t { kNew, kPage, kNode, kKids };
constexpr char kLoop[] = "A node of the page tree is met twice.";
}  // namespace

struct PdfPageTree::Walk {
    uint32_t pageLimit, count = 0;
    PdfMarks marks = {};

    bool isDone() const { return pageLimit && count >= pageLimit; }
};

void PdfPageTree::clear() {
    m_pages.clear();
    m_pageTreeWalked = false;
}

bool PdfPageTree::walkPageTree(uint32_t pageLimit, LogBase& log) {
    LogContextExitor context(log, "walkPageTree");
    if (m_pageTreeWalked) return true;
    _zvPdfDict catalog, pages;
    const bool hasRoot = m_doc.getTrailerDictionary("/Root", catalog, log);
    if (!catalog.getSubDictionary(m_doc, "/Pages", pages, log)) {
        log.LogInfo(hasRoot ? "No /Pages" : "No /Root");
        return true;
    }
    Walk walk{pageLimit};
    if (!walkPageTree2(pages, 0, walk, log)) return false;
    m_pageTreeWalked = !walk.isDone();
    return true;
}

bool PdfPageTree::walkPageTree2(const _zvPdfDict& node, int depth, Walk& walk, LogBase& log) {
    constexpr int kMaxDepth = 200;
    if (depth > kMaxDepth) return failWith(log, "The page tree is too deep.");
    PdfList<PdfId> kids;
    const PdfObject array = node.getDictIndirectObjRef(m_doc, "/Kids", log);
    const PdfObject shared = m_doc.followRefRecursive(array, log);
    if (shared && (walk.marks.get(shared->id().objNum) || !walk.marks.set(shared->id().objNum, kKids)))
        return failWith(log, kLoop);
    if (!node.getDictArrayRefValues(m_doc, "/Kids", _zvPdfDict::kRefuseOthers, kids, log))
        return failWith(log, depth ? "No /Kids in /Pages dictionary." : "No /Kids found in /Pages dictionary.");
    for (const PdfId kid : kids) {
        if (walk.isDone()) break;
        if (!visit(kid, depth, walk, log)) return false;
    }
    return true;
}

bool PdfPageTree::visit(PdfId kid, int depth, Walk& walk, LogBase& log) {
    const PdfObject object = m_doc.fetchPdfObject(kid, log);
    if (!object) return true;
    if (walk.marks.get(kid.objNum) != kPage) {
        const _zvPdfDict* dict = object->m_objType == PdfKind::kDictionary ? object->checkCacheDict(log) : nullptr;
        if (!dict) return failWith(log, "Page tree node not a dictionary.");
        if (walk.marks.get(kid.objNum)) return failWith(log, kLoop);
        const PdfText type = dict->getDictNameValue("/Type");
        if (type.empty()) return failWith(log, "Page tree node missing /Type entry.");
        if (type == "/Pages") return walk.marks.set(kid.objNum, kNode) && walkPageTree2(*dict, depth + 1, walk, log);
        if (type != "/Page") {
            log.LogError("Page tree node not /Page or /Pages");
            logRawPdfBytesQP("type", type, 64, log);
            return false;
        }
        walk.marks.set(kid.objNum, kPage);
    }
    ++walk.count;
    return walk.count <= m_pages.size() || m_pages.append(kid);  // a shorter walk may have listed it
}

bool PdfPageTree::getPageId(int pageIndex, PdfId& id, LogBase& log) {
    if (pageIndex < 0) return failWith(log, "page index is negative.");
    const auto index = static_cast<uint32_t>(pageIndex);
    if (index >= size() && !walkPageTree(index + 1, log))
        return failWith(log, "Failed to walk the page tree to the desired page number.");
    if (index >= size()) {
        log.LogError("Page number too large.  The PDF document does not have that many pages.");
        log.LogDataUint32("numPageObjectNumbers", size());
        log.LogDataUint32("pageNum", index + 1);
        return false;
    }
    id = m_pages[index];
    return true;
}

PdfObject PdfPageTree::getPageObject(int pageIndex, LogBase& log) {
    LogContextExitor context(log, "getPageObject");
    PdfId id;
    return getPageId(pageIndex, id, log) ? m_doc.fetchPdfObject(id, log) : PdfObject();
}
