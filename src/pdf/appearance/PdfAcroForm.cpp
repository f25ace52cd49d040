#include "pdf/appearance/PdfAcroForm.h"

#include "core/log/LogContextExitor.h"
#include "pdf/syntax/PdfStrings.h"
#include "pdf/syntax/PdfSyntax.h"

static constexpr char kDefaultAppearance[] = "(/Helv 0 Tf 0 g)";

// That of text strings (ISO 32000, Annex D).
static constexpr char kPdfDocEncoding[] =
    "<</Differences[24/breve/caron/circumflex/dotaccent/hungarumlaut/ogonek/ring/tilde 39/quotesingle 96/grave 128"
    "/bullet/dagger/daggerdbl/ellipsis/emdash/endash/florin/fraction/guilsinglleft/guilsinglright/minus/perthousand"
    "/quotedblbase/quotedblleft/quotedblright/quoteleft/quoteright/quotesinglbase/trademark/fi/fl/Lslash/OE/Scaron"
    "/Ydieresis/Zcaron/dotlessi/lslash/oe/scaron/zcaron 160/Euro 164/currency 166/brokenbar 168/dieresis/copyright"
    "/ordfeminine 172/logicalnot/.notdef/registered/macron/degree/plusminus/twosuperior/threesuperior/acute/mu 183"
    "/periodcentered/cedilla/onesuperior/ordmasculine 188/onequarter/onehalf/threequarters 192/Agrave/Aacute"
    "/Acircumflex/Atilde/Adieresis/Aring/AE/Ccedilla/Egrave/Eacute/Ecircumflex/Edieresis/Igrave/Iacute/Icircumflex"
    "/Idieresis/Eth/Ntilde/Ograve/Oacute/Ocircumflex/Otilde/Odieresis/multiply/Oslash/Ugrave/Uacute/Ucircumflex"
    "/Udieresis/Yacute/Thorn/germandbls/agrave/aacute/acircumflex/atilde/adieresis/aring/ae/ccedilla/egrave/eacute"
    "/ecircumflex/edieresis/igrave/iacute/icircumflex/idieresis/eth/ntilde/ograve/oacute/ocircumflex/otilde/odieresis"
    "/divide/oslash/ugrave/uacute/ucircumflex/udieresis/yacute/thorn/ydieresis]/Type/Encoding>>";

static bool findFont(const _zvPdfDict& fonts, std::initializer_list<const char*> names, PdfId& font) {
    for (const char* name : names) {
        if (fonts.getDictIndirectObjRefNums(name, font)) return true;
    }
    return false;
}

// ---- New objects ----

bool PdfAcroForm::create(PdfText token, int failureCode, PdfId& id) {
    const PdfOwnedObject object = m_doc.newPdfDataObject(token, m_log);
    if (!m_doc.addPdfObjectToUpdates(object)) return pdfParseError(failureCode, m_log);
    id = object->id();
    return true;
}

bool PdfAcroForm::createHelv(PdfText encoding, PdfId& font) {
    return create(PdfSyntax("<</BaseFont/Helvetica/Encoding ", encoding, "/Name/Helv/Subtype/Type1/Type/Font>>"), 63779,
                  font);
}

bool PdfAcroForm::createFontAndEncoding(PdfId& font, PdfId& encoding) {
    return create(kPdfDocEncoding, 63778, encoding) && createHelv(PdfSyntax(encoding), font);
}

bool PdfAcroForm::createAddN0(PdfId& blank) {
    const PdfOwnedObject form =
        m_doc.newStreamObject("% DSBlank\n", _zvPdf::kUncompressed,
                              "/BBox[0.0 0.0 100.0 100.0]/Resources<<>>/Subtype/Form/Type/XObject", m_log);
    if (!m_doc.addPdfObjectToUpdates(form)) return pdfParseError(63022, m_log);
    blank = form->id();
    return true;
}

bool PdfAcroForm::isValidN0(const PdfObject& object) {
    const _zvPdfDict* dict = object && object->m_objType == PdfKind::kStream ? object->checkCacheDict(m_log) : nullptr;
    return dict && dict->hasDictKey("/BBox") && dict->dictKeyValueEquals("/Subtype", "/Form") &&
           dict->dictKeyValueEquals("/Type", "/XObject");
}

// ---- The form ----

bool PdfAcroForm::addOrUpdateAcroformForSig(PdfId field, Visibility visibility, bool onlyFields) {
    LogContextExitor context(m_log, "addOrUpdateAcroformForSig");
    if (m_doc.isUnreadable(m_catalog.getDictRawData("/AcroForm"), m_log)) return pdfParseError(63770, m_log);
    const PdfObject old = m_catalog.getKeyObj(m_doc, "/AcroForm", m_log);
    const PdfOwnedObject form = old ? m_doc.newVersionOf(*old, m_log) : m_doc.newPdfDataObject("<<>>", m_log);
    _zvPdfDict* dict = form ? form->editDict(m_log) : nullptr;
    if (!dict) return pdfParseError(old ? 63771 : 63776, m_log);
    m_catalog.addOrUpdateRef("/AcroForm", form->id());
    if (visibility == kVisible) keepAppearancesShown(*dict, onlyFields);
    if (!old || !onlyFields) {
        dict->addIfNotExistKeyValueStr("/DA", kDefaultAppearance);
        if (!(old ? updateForm(*dict, visibility) : fillNewForm(*dict, visibility))) return false;
    }
    dict->addOrUpdateKeyValue("/SigFlags", "3");
    return addField(*dict, field) && m_doc.addPdfObjectToUpdates(form);
}

// Programs that are to make the fields' appearances themselves make none for signatures.
void PdfAcroForm::keepAppearancesShown(_zvPdfDict& form, bool onlyFields) {
    bool isOn = false;
    if (!form.getDictBool("/NeedAppearances", isOn) || !isOn) return;
    const PdfObject fields = form.getKeyObj(m_doc, "/Fields", m_log);
    const bool hasFields = fields && PdfText(fields->token()).find_first_not_of("[] \t\r\n") != PdfText::npos;
    if (!hasFields && !onlyFields) return form.removeKey("/NeedAppearances");
    m_log.LogData("warning", "The document's form has /NeedAppearances: some programs don't show its signatures.");
}

bool PdfAcroForm::fillNewForm(_zvPdfDict& form, Visibility visibility) {
    PdfId encoding, symbols, blank;
    if (!createFontAndEncoding(m_font, encoding) ||
        !create("<</BaseFont/ZapfDingbats/Name/ZaDb/Subtype/Type1/Type/Font>>", 62779, symbols) ||
        (visibility == kVisible && !createAddN0(blank)))
        return false;
    PdfSyntax resources("<</Encoding<</PDFDocEncoding ", encoding, ">>/Font<</Helv ", m_font, "/ZaDb ", symbols, ">>");
    if (visibility == kVisible) resources.add("/XObject<</DSz ", blank, ">>");
    return form.addOrUpdateKeyValue("/DR", resources.add(">>"));
}

// False when something is there that would be lost.
bool PdfAcroForm::getOrEmpty(const _zvPdfDict& parent, const char* key, _zvPdfDict& out) {
    if (parent.getKeyObj(m_doc, key, m_log)) return parent.getSubDictionary(m_doc, key, out, m_log);
    return !m_doc.isUnreadable(parent.getDictRawData(key), m_log);
}

bool PdfAcroForm::updateForm(_zvPdfDict& form, Visibility visibility) {
    _zvPdfDict resources;
    if (!getOrEmpty(form, "/DR", resources)) return pdfParseError(63780, m_log);
    if (!updateFonts(resources) || (visibility == kVisible && !updateBlankForm(resources))) return false;
    if (!m_resourcesChanged) return true;
    m_log.LogInfo("Adding or updating /AcroForm/DR...");
    return form.addOrUpdateSubDict("/DR", resources, m_log);
}

// The fonts that are there stay: other fields use them.
bool PdfAcroForm::updateFonts(_zvPdfDict& resources) {
    _zvPdfDict fonts;
    if (!getOrEmpty(resources, "/Font", fonts)) return pdfParseError(63811, m_log);
    if (findFont(fonts, {"/MyriadPro-Regular", "/Helv"}, m_font)) return true;
    if (!createWithDocEncoding(resources, m_font)) return pdfParseError(63810, m_log);
    if (fonts.hasDictKey("/Helv")) return true;
    m_resourcesChanged = true;
    return fonts.addOrUpdateRef("/Helv", m_font) && resources.addOrUpdateSubDict("/Font", fonts, m_log);
}

bool PdfAcroForm::createWithDocEncoding(_zvPdfDict& resources, PdfId& font) {
    _zvPdfDict encodings;
    PdfId encoding;
    if (!getOrEmpty(resources, "/Encoding", encodings)) return createFontAndEncoding(font, encoding);
    if (encodings.hasDictKey("/PDFDocEncoding")) return createHelv(encodings.getDictRawData("/PDFDocEncoding"), font);
    m_resourcesChanged = true;
    return createFontAndEncoding(font, encoding) && encodings.addOrUpdateRef("/PDFDocEncoding", encoding) &&
           resources.addOrUpdateSubDict("/Encoding", encodings, m_log);
}

bool PdfAcroForm::updateBlankForm(_zvPdfDict& resources) {
    _zvPdfDict forms;
    PdfId blank;
    if (!getOrEmpty(resources, "/XObject", forms)) return pdfParseError(63813, m_log);
    if (isValidN0(forms.getDictIndirectObjRef(m_doc, "/DSz", m_log))) return true;
    m_resourcesChanged = true;
    return createAddN0(blank) && forms.addOrUpdateRef("/DSz", blank) &&
           resources.addOrUpdateSubDict("/XObject", forms, m_log);
}

bool PdfAcroForm::addField(_zvPdfDict& form, PdfId field) {
    if (m_doc.isUnreadable(form.getDictRawData("/Fields"), m_log)) return pdfParseError(68274, m_log);
    const PdfObject old = form.getKeyObj(m_doc, "/Fields", m_log);
    const PdfOwnedObject fields = _zvPdfIndirectObj3::create({}, old ? old->token() : "[]");
    if (fields && fields->addRefToArray(field, m_log)) return form.addOrUpdateKeyValue("/Fields", fields->token());
    if (old) logRawPdfBytesQP("sbArray", old->token(), 200, m_log);
    return pdfParseError(68273, m_log);
}

bool PdfAcroForm::getAcroformFontRefForSig(PdfId& font) {
    font = m_font;
    if (font.objNum) return true;
    LogContextExitor context(m_log, "getAcroformFontRefForSig");
    _zvPdfDict form, resources, fonts;
    PdfId encoding;
    m_catalog.getSubDictionary(m_doc, "/AcroForm", form, m_log);
    form.getSubDictionary(m_doc, "/DR", resources, m_log);
    resources.getSubDictionary(m_doc, "/Font", fonts, m_log);
    return findFont(fonts, {"/MyriadPro-Regular", "/Helv", "/ArialMT", "/CourierStd"}, font) ||
           createFontAndEncoding(font, encoding);
}
