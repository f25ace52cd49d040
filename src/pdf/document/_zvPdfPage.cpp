/*
 * Holds one page object with its fonts, and works out how the page is shown, where its signature
 * widgets lie and which character map belongs to a font name. takePage() comes first, because it
 * fills the page object and the font dictionary that the other methods read. Boxes and rotation
 * are looked up through the page's ancestors and joined into a view. The searches for widgets
 * share one walk over the annotations and compare rectangles as the reader sees them, after
 * rotation.
 */
#include "pdf/document/_zvPdfPage.h"

#include <algorithm>

#include "core/log/LogContextExitor.h"
#include "pdf/document/_zvPdf.h"
#include "pdf/syntax/PdfStrings.h"
#include "pdf/syntax/PdfSyntax.h"
#include "pdf/text/_zvPdfCmap.h"

void _zvPdfPage::clear() {
    m_pageObj = {};
    m_fonts.clear();
    m_cmapKeys.clearAllParams();
}

bool _zvPdfPage::takePage(_zvPdf& doc, const PdfObject& page, LogBase& log) {
    // Taking the same page again keeps its fonts and the remembered map keys. No page at all
    // empties the object and counts as success.
    if (page.get() == m_pageObj.get()) return true;
    clear();
    if (!page) return true;
    const _zvPdfDict* dict = page->checkCacheDict(log);
    if (!dict) return pdfParseError(8440, log);
    // Set only once the dictionary is known to be readable; forEachSigAnnotation relies on that
    // and doesn't check again. Missing resources merely leave the fonts empty.
    m_pageObj = page;
    _zvPdfDict resources;
    if (dict->getSubDictionary(doc, "/Resources", resources, log))
        resources.getSubDictionary(doc, "/Font", m_fonts, log);
    return true;
}

// ---- Its place before the reader ----

// Quarter by quarter. What was the right edge lies at the bottom afterwards, so heights are counted from there.
PdfRect PdfPageView::turn(PdfRect rect, int from, int to) const {
    for (int i = from; i < to; ++i) {
        // After an odd number of quarters the page lies on its side, so its width is the original
        // height. On a part of 612 by 792 at the origin, the first quarter takes left 100, bottom
        // 200, right 150, top 220 to 200, 462, 220, 512.
        const double right = m_part.left + (i % 2 ? m_part.height() : m_part.width());
        rect = {m_part.left + rect.bottom - m_part.bottom, m_part.bottom + right - rect.right,
                m_part.left + rect.top - m_part.bottom, m_part.bottom + right - rect.left};
    }
    return rect;
}

// Until read(dictionary) is true.
template <class Read>
bool _zvPdfPage::findInherited(_zvPdf& doc, LogBase& log, Read read) const {
    // The limit ends the walk if the /Parent entries form a ring.
    constexpr int kMostAncestors = 200;
    PdfObject node = m_pageObj;
    for (int i = 0; i <= kMostAncestors && node && node->checkCacheDict(log); ++i) {
        const _zvPdfDict& dict = *node->checkCacheDict(log);
        if (read(dict)) return true;
        node = dict.getDictIndirectObjRef(doc, "/Parent", log);
    }
    return false;
}

PdfPageView _zvPdfPage::getView(_zvPdf& doc, LogBase& log) const {
    constexpr PdfRect kUsLetter{0, 0, 612, 792};
    auto find = [&](const char* key, PdfRect otherwise) {
        PdfRect box;
        const bool found = findInherited(doc, log, [&](const _zvPdfDict& dict) {
            // A box without width or height doesn't end the search, which goes on to the parent.
            return dict.getDictRect(doc, key, box, log) && box.width() > 0 && box.height() > 0;
        });
        return found ? box : otherwise;
    };
    const PdfRect media = find("/MediaBox", kUsLetter), crop = find("/CropBox", media);
    // The part shown is where the two boxes overlap. If they don't, the media box is used alone.
    const PdfRect both{std::max(media.left, crop.left), std::max(media.bottom, crop.bottom),
                       std::min(media.right, crop.right), std::min(media.top, crop.top)};
    int64_t degrees = 0;
    findInherited(doc, log, [&](const _zvPdfDict& dict) { return dict.getDictInt(doc, "/Rotate", degrees, log); });
    // The remainder of a negative number is negative in C++, hence the 4 added before the second
    // one. So -90 degrees become 3 quarters, and 450 become 1.
    return {both.width() > 0 && both.height() > 0 ? both : media, static_cast<int>((degrees / 90 % 4 + 4) % 4)};
}

// ---- Signature widgets ----

template <class Visit>
void _zvPdfPage::forEachSigAnnotation(_zvPdf& doc, LogBase& log, Visit visit) const {
    PdfList<PdfId> ids;
    PdfMarks seen;
    if (m_pageObj)
        m_pageObj->checkCacheDict(log)->getDictArrayRefValues(doc, "/Annots", _zvPdfDict::kSkipOthers, ids, log);
    for (const PdfId id : ids) {
        // An annotation listed twice is visited once, and one that can't be fetched is passed
        // over.
        const PdfObject annotation = seen.isFirstVisit(id.objNum) ? doc.fetchPdfObject(id, log) : PdfObject();
        const _zvPdfDict* dict = annotation ? annotation->checkCacheDict(log) : nullptr;
        if (dict && dict->dictKeyValueEquals("/FT", "/Sig")) visit(annotation, *dict);
    }
}

PdfObject _zvPdfPage::findExistingSigAnnotation(_zvPdf& doc, LogBase& log) const {
    PdfObject first;
    forEachSigAnnotation(doc, log, [&](const PdfObject& annotation, const _zvPdfDict&) {
        if (!first) first = annotation;
    });
    return first;
}

template <class Measure>
bool _zvPdfPage::findFurthestWidget(_zvPdf& doc, Measure measure, PdfRect& furthest, LogBase& log) const {
    bool found = false;
    const PdfPageView view = getView(doc, log);
    forEachSigAnnotation(doc, log, [&](const PdfObject&, const _zvPdfDict& dict) {
        PdfRect rect;
        // Invisible signatures have a rectangle without area. They take no room on the page, so
        // nothing needs to be placed beside them.
        if (!dict.getDictRect(doc, "/Rect", rect, log) || rect.width() == 0 || rect.height() == 0) return;
        rect = view.toShown(rect);
        // The first one is always taken, since there is nothing yet to compare it with. Among
        // equals the earlier one stays.
        if (!found || measure(rect) > measure(furthest)) furthest = rect;
        found = true;
    });
    return found;
}

bool _zvPdfPage::findUnderSigLocation(_zvPdf& doc, double& x, double& y, LogBase& log) const {
    PdfRect lowest;
    const bool found = findFurthestWidget(
        doc, [](const PdfRect& rect) { return -rect.bottom; }, lowest, log);
    x = lowest.left;
    y = lowest.bottom;
    return found;
}

bool _zvPdfPage::findAfterSigLocation(_zvPdf& doc, double& x, double& y, LogBase& log) const {
    PdfRect rightmost;
    const bool found = findFurthestWidget(
        doc, [](const PdfRect& rect) { return rect.right; }, rightmost, log);
    // The upper right corner of the widget that reaches furthest right. Without any widget the
    // result is false, and the position has no meaning.
    x = rightmost.right;
    y = rightmost.top;
    return found;
}

// ---- Fonts ----

PdfObject _zvPdfPage::getNamedFont(_zvPdf& doc, const char* name, LogBase& log) const {
    LogContextExitor context(log, "getNamedFont");
    log.LogData("fontName", name);
    const PdfObject font = m_fonts.getDictIndirectObjRef(doc, name, log);
    if (!font) log.LogError("Named font not found.");
    return font;
}

_zvPdfCmap* _zvPdfPage::loadCMap(_zvPdf& doc, const char* fontName, LogBase& log) {
    LogContextExitor context(log, "loadCMap");
    StringBuffer key;
    // The key is worked out once for each font name and then remembered until the page changes. It
    // is made of the numbers of the /ToUnicode object, such as "12.0", so fonts that share a map
    // find the same one.
    if (!m_cmapKeys.getParam(fontName, key)) {
        const PdfObject font = getNamedFont(doc, fontName, log);
        const _zvPdfDict* dict = font ? font->checkCacheDict(log) : nullptr;
        if (!dict) {
            log.LogError(font ? "Named font not a dictionary" : "Named font not found");
            log.LogData("fontName", fontName);
            return nullptr;
        }
        if (dict->hasDictKey("/Encoding")) logRawPdfBytesQP("Encoding", dict->getDictNameValue("/Encoding"), 64, log);
        PdfId map;
        const bool hasMap = dict->getDictIndirectObjRefNums("/ToUnicode", map);
        if (hasMap) PdfSyntax(map.objNum, '.', map.genNum).appendTo(key);
        // A font without a map is remembered too, under its own name, which spares the next call
        // the way through its dictionary.
        m_cmapKeys.addParam(fontName, hasMap ? key.getString() : fontName, false);
    }
    // This only looks among the maps the document already has, and gives null if there is none.
    // The map remains the document's.
    return static_cast<_zvPdfCmap*>(doc.m_cmaps.hashLookupSb(key));
}

bool _zvPdfPage::examinePageFonts(_zvPdf& doc, LogBase& log) const {
    LogContextExitor context(log, "examinePageFonts");
    if (log.m_verboseLogging) m_fonts.logDict("font_dictionaries", log);
    PdfMarks shown;
    for (uint32_t i = 0; i < m_fonts.getSize(); ++i) {
        // The entry is wrapped in a temporary object, so that a font written directly and one
        // given by reference go the same way.
        const PdfObject font =
            doc.followRefRecursive(_zvPdfIndirectObj3::create({}, m_fonts.getDictRawDataByIndex(i)), log);
        const _zvPdfDict* dict = font ? font->checkCacheDict(log) : nullptr;
        // One font that can't be read as a dictionary fails the whole page.
        if (!dict) return pdfParseError(58203, log);
        if (log.m_verboseLogging && shown.isFirstVisit(font->id().objNum)) dict->logDict("font", log);
    }
    return true;
}
