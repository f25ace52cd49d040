#include "pdf/appearance/PdfSignatureWidget.h"

#include <algorithm>
#include <cmath>
#include <set>
#include <string>

#include "pdf/appearance/PdfAcroForm.h"
#include "pdf/appearance/PdfIcons.h"
#include "pdf/document/_zvPdfPage.h"
#include "pdf/signing/PdfLocks.h"
#include "pdf/signing/PdfSignatures.h"
#include "pdf/signing/PdfSigningOptions.h"
#include "pdf/syntax/PdfStrings.h"

namespace {

using Decimal = PdfSyntax::Decimal;

// Within what viewers can hold.
double numberIn(const StringBuffer& text) {
    constexpr double kLargest = 1e6;
    const double value = text.doubleValue();
    return std::isfinite(value) ? std::clamp(value, -kLargest, kLargest) : 0;
}

// A value that is no decimal number counts as missing.
double decimalOption(const PdfSigningOptions& options, const char* path, double otherwise) {
    const StringBuffer text = options.text(path);
    const StringBuffer digits(text.beginsWith("-") ? text.getString() + 1 : text.getString());
    return digits.getSize() && digits.isDecimalNumber(true) ? numberIn(text) : otherwise;
}

// Edges have one decimal.
double toTenths(double value) { return std::trunc(value * 10 + std::copysign(1e-6, value)) / 10; }
Decimal edge(double value) { return {toTenths(value) + std::copysign(1e-6, value), 1}; }

void setNumber(StringBuffer& text, double value) {
    text.clear();
    PdfSyntax(edge(value)).appendTo(text);
}

}  // namespace

PdfSignatureWidget::PdfSignatureWidget(const Job& job, LogBase& log)
    : m_job(job),
      m_doc(job.doc),
      m_options(job.options),
      m_log(log),
      m_fills(job.options.fillsField()),
      m_staysInPlace(m_fills && job.mayBeSigned),
      m_isInvisible(job.options.isOn("invisibleSignature")),
      m_view(job.page.getView(job.doc, log)),
      m_cropBox(m_view.box()) {}

bool PdfSignatureWidget::addVisualSignature() {
    LogContextExitor context(m_log, "addVisualSignature");
    if (!m_job.page.pageObject()) return pdfParseError(63001, m_log);
    if (!makeWidget()) return false;
    if (!m_fullName.getSize()) m_fullName = chooseLabel();
    if (!allowSignatureIn(m_fullName, m_doc, m_job.signatures, m_log) || (!m_fills && !addToPage())) return false;
    setEntries();
    m_hasFieldRect = m_fills && m_dict->getDictRect(m_doc, "/Rect", m_fieldRect, m_log);
    m_fieldRect = m_view.toShown(m_fieldRect);
    if (m_staysInPlace && !(m_fieldRect.width() > 0 && m_fieldRect.height() > 0)) {
        m_log.LogInfo("The field has no room on the page, so that the signature is invisible.");
        m_isInvisible = true;
    }
    return (m_isInvisible ? makeInvisible() : makeVisible()) && m_doc.addPdfObjectToUpdates(m_widget);
}

// ---- The field ----

bool PdfSignatureWidget::makeWidget() {
    if (m_fills) {
        const auto* const chosen = m_job.signatures.findUnsigned(m_options.text("unsignedSignatureField"), m_log);
        if (!chosen) return pdfParseError(63773, m_log);
        const PdfObject field = m_doc.fetchPdfObject(chosen->field, m_log);
        if (!field) return pdfParseError(63774, m_log);
        m_widget = field->makePdfObjectCopy(m_doc, m_log);
        m_fullName = m_job.signatures.getFullName(chosen->field, m_log);
    } else {
        m_widget = m_doc.newPdfDataObject("<<>>", m_log);
    }
    m_dict = m_widget ? m_widget->editDict(m_log) : nullptr;
    if (m_dict && m_fills) m_dict->logDict("existingAnnot", m_log);
    return m_dict || pdfParseError(m_fills ? 63775 : 63003, m_log);
}

// In an array of the page's own: other pages may share the old one.
bool PdfSignatureWidget::addToPage() {
    const PdfOwnedObject page = m_job.page.pageObject()->makePdfObjectCopy(m_doc, m_log);
    _zvPdfDict* dict = page ? page->editDict(m_log) : nullptr;
    if (!dict) return pdfParseError(63008, m_log);
    if (m_doc.isUnreadable(dict->getDictRawData("/Annots"), m_log)) return pdfParseError(63005, m_log);
    const PdfObject old = dict->getKeyObj(m_doc, "/Annots", m_log);
    const PdfOwnedObject annotations = m_doc.newPdfDataObject(old ? old->token() : "[]", m_log);
    if (!annotations) return pdfParseError(old ? 63007 : 63004, m_log);
    if (!annotations->addRefToArray(m_widget->id(), m_log)) return pdfParseError(63006, m_log);
    dict->addOrUpdateRef("/Annots", annotations->id());
    return m_doc.addPdfObjectToUpdates(page) && m_doc.addPdfObjectToUpdates(annotations);
}

StringBuffer PdfSignatureWidget::chooseLabel() const {
    StringBuffer label = m_options.text("sigTextLabel");
    if (label.getSize()) return label;
    // Fields of one name are one field.
    _zvPdfDict form;
    PdfList<PdfId> fields;
    PdfMarks seen;
    std::set<std::string> taken;
    m_job.catalog.getSubDictionary(m_doc, "/AcroForm", form, m_log);
    form.getDictArrayRefValues(m_doc, "/Fields", _zvPdfDict::kSkipOthers, fields, m_log);
    for (const PdfId field : fields) {
        if (seen.isFirstVisit(field.objNum) && m_job.signatures.getFieldName(field, label, m_log))
            taken.emplace(label.getString());
    }
    int number = m_job.signatures.numSignatures() + 2;
    do {
        label.setString("Signature");
        label.append(number++);
    } while (taken.count(label.getString()));
    return label;
}

void PdfSignatureWidget::setEntries() {
    constexpr uint32_t kPrint = 4, kReadOnly = 64, kLocked = 128, kLockedContents = 512;
    const PdfSyntax name(PdfSyntax::TextString{m_fullName});
    setLock(name);
    m_dict->addOrUpdateRef("/V", m_job.signature);
    if (m_staysInPlace) return;
    m_dict->addIfNotExistKeyValueStr("/P", PdfSyntax(m_job.page.pageObject()->id()));
    m_dict->removeKey("/TU");
    m_dict->addOrUpdateKeyValueUint32("/F", kPrint | kLocked | (m_options.isOn("annotReadOnly") ? kReadOnly : 0) |
                                                (m_options.isOn("annotLockedContents") ? kLockedContents : 0));
    m_dict->addOrUpdateKeyValue("/FT", "/Sig");
    m_dict->addIfNotExistKeyValueStr("/Subtype", "/Widget");
    m_dict->addIfNotExistKeyValueStr("/T", name);
    m_dict->addOrUpdateKeyValue("/Type", "/Annot");
    m_dict->addIfNotExistKeyValueStr(
        "/MK", m_view.quarterTurns() ? PdfSyntax("<</R ", m_view.quarterTurns() * 90, ">>") : PdfSyntax("<<>>"));
}

// A prepared field may have a lock already, which only that of all fields replaces. A new field's stays out of the
// signature, where it would refuse the next signer.
void PdfSignatureWidget::setLock(const PdfSyntax& name) {
    const bool locksAll = m_options.isOn("lockAfterSigning");
    if (!locksAll && m_dict->getSubDictionary(m_doc, "/Lock", m_lock, m_log)) return;
    if (!locksAll && !m_options.isOn("lockSigAfterSigning")) return;
    const PdfSyntax lock = locksAll ? PdfSyntax("<</Action/All/P 1/Type/SigFieldLock>>")
                                    : PdfSyntax("<</Action/Include/Fields[", name, "]/Type/SigFieldLock>>");
    const PdfOwnedObject object = m_doc.newPdfDataObject(lock, m_log);
    if (m_fills) m_lock.parsePdfDict(lock, m_log);
    if (m_staysInPlace || !m_doc.addPdfObjectToUpdates(object)) return;
    m_dict->addOrUpdateKeyValue("/Ff", "1");
    m_dict->addOrUpdateRef("/Lock", object->id());
}

bool PdfSignatureWidget::makeInvisible() {
    // PDF/A-1 wants one of every field.
    const PdfOwnedObject nothing =
        m_doc.newStreamObject("", _zvPdf::kUncompressed, "/BBox[0 0 0 0]/Subtype/Form/Type/XObject", m_log);
    if (!m_doc.addPdfObjectToUpdates(nothing)) return false;
    m_dict->addOrUpdateKeyValue("/AP", PdfSyntax("<</N ", nothing->id(), ">>"));
    if (!m_staysInPlace) m_dict->addOrUpdateKeyValue("/Rect", "[0 0 0 0]");
    PdfAcroForm form(m_doc, m_job.catalog, m_log);
    return m_fills || addToForm(form, PdfAcroForm::kInvisible);
}

bool PdfSignatureWidget::addToForm(PdfAcroForm& form, PdfAcroForm::Visibility visibility) {
    return form.addOrUpdateAcroformForSig(m_widget->id(), visibility, m_job.mayBeSigned) || pdfParseError(63027, m_log);
}

// As the page's first signature has it.
void PdfSignatureWidget::setDefaultAppearance() {
    const PdfObject model = m_job.page.findExistingSigAnnotation(m_doc, m_log);
    const PdfText theirs = model ? model->checkCacheDict(m_log)->getDictRawData("/DA") : PdfText();
    const bool follows = beginsWith(theirs, "(");
    if (m_log.m_verboseLogging && follows) logRawPdfBytesQP("useExisting_DA", theirs, 200, m_log);
    if (m_log.m_verboseLogging && !follows) m_log.LogInfo("Using /Helvetica for /DA.");
    m_dict->addOrUpdateKeyValue("/DA", follows ? theirs : "(/Helv 0 Tf 0 Tz 0 g)");
    if (follows && theirs.find("Myriad") != PdfText::npos) m_n2.m_fontKind = _zvPdfN2::kMyriadPro;
}

// ---- Its place and its appearance ----

bool PdfSignatureWidget::makeVisible() {
    if (!m_fills) setDefaultAppearance();
    readPlace();
    readSize();
    if (!readTextLines() || !m_n2.doTextSubstitutions(m_job.time, m_job.signer, m_log) || !readImage()) return false;

    PdfAcroForm form(m_doc, m_job.catalog, m_log);
    PdfSyntax fonts;
    if (!(m_fills || addToForm(form, PdfAcroForm::kVisible)) || !chooseFonts(form, fonts)) return false;
    m_n2.doN2Calcs();
    setRect();
    return addAppearance(fonts);
}

bool PdfSignatureWidget::chooseFonts(PdfAcroForm& form, PdfSyntax& fonts) {
    if (m_n2.m_fonts.areNeeded()) return m_n2.m_fonts.create(m_doc, fonts, m_log);
    PdfId font;
    if (!form.getAcroformFontRefForSig(font)) return pdfParseError(63067, m_log);
    fonts.add("/T1_0 ", font);
    return true;
}

// A single one may stand there without an array.
bool PdfSignatureWidget::readTextLines() {
    LogNull quiet;
    ExtPtrArraySb& lines = m_n2.m_textTemplates;
    const int count = m_options.json().sizeOfArray("appearance.text", quiet);
    if (count == 0) return lines.appendString("cert_cn") && lines.appendString("current_dt");
    const StringBuffer single = m_options.text("appearance.text");
    if (count < 0) return !single.getSize() || lines.appendString(single.getString());
    for (int i = 0; i < count; ++i) {
        StringBuffer path, line;
        path.append_d("appearance.text[%d]", i);
        m_options.json().sbOfPathUtf8(path.getString(), line, quiet);
        if (!lines.appendString(line.getString())) return false;
    }
    return true;
}

bool PdfSignatureWidget::readImage() {
    const StringBuffer name = m_options.text("appearance.image"),
                       placement = m_options.text("appearance.imagePlacement");
    m_n2.m_icon = PdfIcon::find(name.getString());
    m_n2.m_hasImage = m_n2.m_icon || (name.getSize() && !m_job.jpeg.empty());
    if (name.getSize() && !m_n2.m_hasImage)
        m_log.LogData("warning",
                      "\"appearance.image\" names no built-in icon, and SetSignatureJpeg has set no picture.");
    if (placement.equalsIgnoreCase("right")) m_n2.m_imagePlacement = _zvPdfN2::kRight;
    if (placement.equalsIgnoreCase("center")) m_n2.m_imagePlacement = _zvPdfN2::kCenter;
    m_n2.m_imageOpacity =
        static_cast<int>(std::min(std::fabs(decimalOption(m_options, "appearance.imageOpacity", 100)), 100.0));
    // A picture that isn't shown stays out of the document: it is mostly somebody's handwriting.
    if (m_n2.m_hasImage && !m_n2.m_icon &&
        !(m_jpeg.createJpgImageResource(m_doc, m_job.jpeg, PdfJpegImage::kStripMetadata, m_log) &&
          m_doc.addPdfObjectToUpdates(m_jpeg.object)))
        return pdfParseError(63798, m_log);
    m_n2.m_imagePixelWidth = m_n2.m_icon ? m_n2.m_icon->pixelWidth : m_jpeg.width;
    m_n2.m_imagePixelHeight = m_n2.m_icon ? m_n2.m_icon->pixelHeight : m_jpeg.height;
    return true;
}

// Places beside other signatures become numbers.
void PdfSignatureWidget::readPlace() {
    m_x = m_options.text("appearance.x", "left");
    m_y = m_options.text("appearance.y", "top");
    auto placeBeside = [&](auto find, StringBuffer& keyword, const char* otherwise) {
        double x, y;
        keyword.setString(otherwise);
        if (!m_job.signatures.numSignatures() || !(m_job.page.*find)(m_doc, x, y, m_log)) return;
        setNumber(m_x, x);
        setNumber(m_y, y);
    };
    if (m_y.equalsIgnoreCase("under") || m_y.equalsIgnoreCase("after") || m_y.equalsIgnoreCase("below"))
        placeBeside(&_zvPdfPage::findUnderSigLocation, m_y, "top");
    if (m_x.equalsIgnoreCase("after")) placeBeside(&_zvPdfPage::findAfterSigLocation, m_x, "left");
}

// With one size given, the other is as much as the page has; the layout takes what it needs of that.
void PdfSignatureWidget::readSize() {
    constexpr double kLeastWidth = 20, kLeastHeight = 14;
    const StringBuffer width = m_options.text("appearance.width", "auto"),
                       height = m_options.text("appearance.height", "auto");
    const bool widthIsAuto = width.equalsIgnoreCase("auto"), heightIsAuto = height.equalsIgnoreCase("auto");
    m_n2.m_sizeAuto = widthIsAuto && heightIsAuto && !m_hasFieldRect;
    m_n2.m_fontSize = decimalOption(m_options, "appearance.fontScale", 12);
    const bool growsLeftward = m_x.equalsIgnoreCase("right") || m_x.equalsIgnoreCase("middle");
    const double room = growsLeftward ? m_cropBox.width() : m_cropBox.right - leftEdge();
    double boxWidth = widthIsAuto ? room : numberIn(width);
    double boxHeight = heightIsAuto ? m_cropBox.height() : numberIn(height);
    if (m_hasFieldRect) {
        boxWidth = m_fieldRect.width();
        boxHeight = m_fieldRect.height();
    }
    m_n2.m_bboxWidth = std::max(boxWidth, kLeastWidth);
    m_n2.m_bboxHeight = std::max(boxHeight, kLeastHeight);
}

double PdfSignatureWidget::leftEdge() const {
    constexpr double kLeastMargin = 2;
    const double margin = toTenths(numberIn(m_options.text("appearance.margin_x", "10.0")));
    const double spare = m_cropBox.width() - m_n2.m_bboxWidth;
    if (m_x.equalsIgnoreCase("left")) return m_cropBox.left + margin;
    if (m_x.equalsIgnoreCase("right")) return m_cropBox.left + std::max(spare - margin, kLeastMargin);
    if (m_x.equalsIgnoreCase("middle")) return m_cropBox.left + std::max(spare / 2, kLeastMargin);
    return numberIn(m_x);
}

double PdfSignatureWidget::topEdge() const {
    constexpr double kMiddle = 400;  // whatever the page's height: the layouts of callers rely on it
    const double margin = toTenths(numberIn(m_options.text("appearance.margin_y", "20.0")));
    if (m_y.equalsIgnoreCase("top")) return m_cropBox.top - margin;
    if (m_y.equalsIgnoreCase("bottom")) return m_cropBox.bottom + margin + m_n2.m_bboxHeight;
    return m_y.equalsIgnoreCase("middle") ? kMiddle : numberIn(m_y);
}

void PdfSignatureWidget::setRect() {
    const double width = m_n2.m_bboxWidth, height = m_n2.m_bboxHeight;
    m_frameWidth = m_staysInPlace ? m_fieldRect.width() : width + 1;
    m_frameHeight = m_staysInPlace ? m_fieldRect.height() : height + 1;
    if (m_staysInPlace) return;
    const double left = m_hasFieldRect ? m_fieldRect.left : toTenths(leftEdge());
    if (m_hasFieldRect) {
        const double bottom = std::max(m_fieldRect.bottom, m_fieldRect.top - height);
        const PdfRect rect = m_view.toPage({left, bottom, left + width + 1, bottom + height - 1});
        m_dict->addOrUpdateKeyValue("/Rect", PdfSyntax('[', Decimal{rect.left}, ' ', Decimal{rect.bottom}, ' ',
                                                       Decimal{rect.right}, ' ', Decimal{rect.top}, ']'));
        return;
    }
    const double top = toTenths(topEdge());
    const PdfRect shown{left, top - height - 1, left + width + 1, top};
    constexpr double kHardlyVisible = 2;
    if (shown.left < m_cropBox.left - kHardlyVisible || shown.right > m_cropBox.right + kHardlyVisible ||
        shown.bottom < m_cropBox.bottom - kHardlyVisible || shown.top > m_cropBox.top + kHardlyVisible)
        m_log.LogData("warning", "The visible signature lies beyond the edge of the page, wholly or in part.");
    const PdfRect rect = m_view.toPage(shown);
    // Any two opposite corners will do (ISO 32000, section 7.9.5).
    m_dict->addOrUpdateKeyValue("/Rect", PdfSyntax('[', edge(rect.left), ' ', edge(rect.top), ' ', Decimal{rect.right},
                                                   ' ', Decimal{rect.bottom}, ']'));
}

PdfOwnedObject PdfSignatureWidget::newLayer(const PdfSyntax& operators, const PdfSyntax& resources) {
    const PdfSyntax entries("/BBox[0 0 ", Decimal{m_n2.m_bboxWidth}, ' ', Decimal{m_n2.m_bboxHeight}, "]/Resources<<",
                            resources, ">>/Subtype/Form/Type/XObject");
    if (!operators.isComplete() || !entries.isComplete()) return {};
    return m_doc.newStreamObject(operators, _zvPdf::kFlate, entries, m_log);
}

PdfOwnedObject PdfSignatureWidget::newFrame(PdfText operators, const PdfSyntax& forms, PdfText more) {
    const PdfSyntax entries("/BBox[0 0 ", Decimal{m_frameWidth}, ' ', Decimal{m_frameHeight},
                            "]/Subtype/Form/Type/XObject/Resources<</XObject<<", forms, ">>>>", more);
    return entries.isComplete() ? m_doc.newStreamObject(operators, _zvPdf::kUncompressed, entries, m_log)
                                : PdfOwnedObject();
}

bool PdfSignatureWidget::addAppearance(const PdfSyntax& fonts) {
    // What turns the appearance back on a page that is turned.
    static constexpr const char* kMatrices[] = {"", "/Matrix[0 1 -1 0 0 0]", "/Matrix[-1 0 0 -1 0 0]",
                                                "/Matrix[0 -1 1 0 0 0]"};
    PdfSyntax picture, pictureResources, text;
    m_n2.generateN0Ops(picture);
    m_n2.generateN2Ops(text, m_log);
    if (m_jpeg.object) pictureResources.add("/XObject<</Im0 ", m_jpeg.object->id(), ">>");
    const Decimal opacity{(m_n2.m_imageOpacity + 0.5) / 100};
    if (m_n2.m_hasImage && m_n2.m_imageOpacity < 100)
        pictureResources.add("/ExtGState<</GS0<</CA ", opacity, " /Type/ExtGState /ca ", opacity, ">>>>");

    const PdfOwnedObject n0 = newLayer(picture, pictureResources);
    if (!m_doc.addPdfObjectToUpdates(n0)) return pdfParseError(63063, m_log);
    const PdfOwnedObject n2 = newLayer(text, PdfSyntax("/Font<<", fonts, ">>/ProcSet[/PDF/Text]"));
    if (!m_doc.addPdfObjectToUpdates(n2)) return pdfParseError(63023, m_log);
    // In a field that is higher than the text, that stands at the top.
    const double spare = m_staysInPlace ? std::max(m_frameHeight - m_n2.m_bboxHeight, 0.0) : 0;
    const PdfSyntax place("q 1 0 0 1 0 ", spare > 0 ? PdfSyntax(Decimal{spare}) : PdfSyntax('0'), " cm ");
    const PdfOwnedObject frame =
        newFrame(PdfSyntax(place, "/n0 Do Q\n", place, "/n2 Do Q\n"), PdfSyntax("/n0 ", n0->id(), "/n2 ", n2->id()));
    if (!m_doc.addPdfObjectToUpdates(frame)) return pdfParseError(63021, m_log);
    const PdfOwnedObject normal =
        newFrame("/FRM Do", PdfSyntax("/FRM ", frame->id()), kMatrices[m_view.quarterTurns()]);
    if (!m_doc.addPdfObjectToUpdates(normal)) return pdfParseError(63016, m_log);
    return m_dict->addOrUpdateKeyValue("/AP", PdfSyntax("<</N ", normal->id(), ">>"));
}
