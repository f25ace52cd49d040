// Objects, reports and pages.

#include "core/base/MethodCall.h"
#include "json/ClsJsonObject.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringArray.h"
#include "objects/ClsStringBuilder.h"
#include "pdf/appearance/PdfImages.h"
#include "pdf/ClsPdf.h"
#include "pdf/document/_zvPdfPage.h"
#include "pdf/document/PdfJson.h"
#include "pdf/document/PdfReports.h"
#include "pdf/document/PdfWriter.h"
#include "pdf/text/PdfContentStream.h"

// ---- Objects ----

PdfObject ClsPdf::objectOrLog(int objNum, int genNum) {
    const PdfId id{static_cast<uint32_t>(objNum), static_cast<uint32_t>(genNum)};
    LogNull quiet;
    const PdfObject object = m_pdf.fetchPdfObject(id, m_pdf.xref().exists(id) ? mlog() : quiet);
    if (!object) {
        m_log.LogError("Indirect object not found.");
        id.logNumbers(m_log);
    }
    return object;
}

bool ClsPdf::GetObjectJson(int objNum, int genNum, ClsJsonObject& out) {
    MethodCall call(*this, "GetObjectJson");
    const PdfObject object = m_pdf.hasKey(m_log) ? objectOrLog(objNum, genNum) : PdfObject();
    StringBuffer text;
    return call.ends(object && PdfJson(m_pdf, PdfJson::kFieldValues, text, m_log).toJsonObject(object->token()) &&
                     out.load(text.getString(), text.getSize(), m_log));
}

bool ClsPdf::GetObjectType(int objNum, int genNum, XString& out) {
    MethodCall call(*this, "GetObjectType");
    const PdfObject object = objectOrLog(objNum, genNum);
    return call.ends(out.setFromUtf8(object ? object->getObjectTypeStr() : "error") && object);
}

bool ClsPdf::GetStreamData(int objNum, int genNum, ClsBinData& out) {
    MethodCall call(*this, "GetStreamData");
    out.m_data.clear();
    const PdfObject object = m_pdf.hasKey(m_log) ? objectOrLog(objNum, genNum) : PdfObject();
    const bool isStream = object && object->m_objType == PdfKind::kStream;
    if (object && !isStream) {
        m_log.LogError("Not a PDF stream object.");
        object->logPdfObjectType("objectType", m_log);
    }
    return call.ends(isStream && (object->easyGetStreamData(m_pdf, out.m_data, m_log) ||
                                  failWith(m_log, "Failed to get decoded stream data.")));
}

bool ClsPdf::GetObjectInfo(const XString&, XString& out) {
    MethodCall call(*this, "GetObjectInfo");
    out.clear();
    return call.ends(true);
}

// ---- Reports ----

bool ClsPdf::writeReport(const XString& key, StringBuffer& out) {
    PdfReports reports(m_pdf, out, m_log);
    if (key.equalsIgnoreCaseUtf8("CrossReferenceType"))
        return out.append(m_pdf.m_xrefType == _zvPdf::kXrefStream ? "stream" : "standard");
    if (key.equalsIgnoreCaseUtf8("CrossReferenceSections")) return reports.reportCrossReferenceSections(false);
    if (key.equalsIgnoreCaseUtf8("AllObjectsInfo")) return reports.reportCrossReferenceSections(true);
    if (key.equalsIgnoreCaseUtf8("FindUnusedObjects")) return reports.reportUnusedObjects();
    return !key.beginsWithUtf8("/", false) || reports.reportDictType(key.getUtf8());
}

bool ClsPdf::GetPdfInfo(const XString& key, XString& out) {
    MethodCall call(*this, "GetPdfInfo");
    return call.ends(writeReport(key, emptiedText(out)));
}

bool ClsPdf::ToJsonSb(ClsStringBuilder& out) {
    MethodCall call(*this, "ToJsonSb");
    StringBuffer& text = emptiedText(out.m_str);
    return call.ends(m_pdf.hasKey(m_log) && PdfReports(m_pdf, text, m_log).reportAsJson());
}

// ---- Rewriting ----

bool ClsPdf::writeOptimized(PdfOutput& out) {
    const _zvPdf::XrefType type = m_log.hasOption("WriteStandardXref") ? m_pdf.m_xrefType : _zvPdf::kXrefStream;
    return PdfWriter(m_pdf, out, m_log).writeOptimizedWithConsolidatedXref(type);
}

bool ClsPdf::WriteOptimized(ClsJsonObject&, const XString& path) {
    MethodCall call(*this, "WriteOptimized");
    PdfOutput file;
    return call.ends(writeOptimized(file) && file.saveToFile(path.getUtf8(), m_log));
}

bool ClsPdf::WriteOptimizedBd(ClsJsonObject&, ClsBinData& out) {
    MethodCall call(*this, "WriteOptimizedBd");
    PdfOutput file;
    out.m_data.clear();
    return call.ends(writeOptimized(file) && file.appendTo(out.m_data));
}

// ---- Pages ----

bool ClsPdf::addJpg(int pageIndex, const XString& jpgPath) {
    DataBuffer jpeg;
    PdfJpegImage image;
    if (!jpeg.loadFileX(jpgPath, m_log)) return failWith(m_log, "Failed to load JPEG file.");
    if (!image.createJpgImageResource(m_pdf, jpeg, PdfJpegImage::kKeepMetadata, m_log)) return false;
    const PdfObject page = m_pages.getPageObject(pageIndex, m_log);
    if (!page) return failWith(m_log, "Failed to get page object.");
    const PdfOwnedObject copy = page->makePdfObjectCopy(m_pdf, m_log);
    _zvPdfDict* dict = copy ? copy->editDict(m_log) : nullptr;
    if (!dict) return failWith(m_log, "Failed to copy page object.");
    StringBuffer name;
    return image.addJpgToPageResources(m_pdf, *dict, name, m_log) && m_pdf.addPdfObjectToUpdates(image.object);
}

bool ClsPdf::AddJpgToPageResources(int pageIndex, const XString& jpgPath) {
    MethodCall call(*this, "AddJpgToPageResources");
    return call.ends(addJpg(pageIndex, jpgPath));
}

bool ClsPdf::getPageContentsDb(int pageIndex, DataBuffer& out) {
    LogContextExitor context(m_log, "getPageContentsSb");
    out.clear();
    return pageIndex >= 0 || failWith(m_log, "page index is negative.");
}

bool ClsPdf::GetPageContents(int pageIndex, XString& out) {
    MethodCall call(*this, "GetPageContents");
    out.clear();
    DataBuffer content;
    return call.ends(getPageContentsDb(pageIndex, content) && (content.empty() || out.setFromDb_cp(1252, content)));
}

bool ClsPdf::ExtractPageTextSa(int pageNum, ClsStringArray& out) {
    MethodCall call(*this, "ExtractPageTextSa");
    const int pageIndex = pageNum > 0 ? pageNum - 1 : -1;
    DataBuffer content;
    if (!getPageContentsDb(pageIndex, content)) return call.ends(false);
    _zvPdfPage page;
    page.takePage(m_pdf, m_pages.getPageObject(pageIndex, m_log), m_log);
    PdfContentStream text(m_pdf, page, m_log);
    return call.ends(text.loadContentStream(textOf(content)) && out.appendPtrArray(text.m_paragraphs));
}
