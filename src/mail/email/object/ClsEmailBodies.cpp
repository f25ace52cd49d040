// The texts of the message.
#include "core/containers/ExtPtrArraySb.h"
#include "core/strings/ConvertText.h"
#include "mail/email/object/ClsEmailCall.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringArray.h"

using namespace mimetext;

// Zero bytes become spaces.
static bool appendBodyText(const Email2& part, StringBuffer& out) {
    if (!part.getEffectiveText(out)) return false;
    if (contains(textOf(out), '\0')) out.replaceNullsWithSpaces();
    return true;
}

static bool appendBodyLines(const Email2& part, StringBuffer& out) {
    if (!appendBodyText(part, out)) return false;
    out.toCRLF();
    return true;
}

static bool hasTypeOrNone(const Email2& part, const char* type) {
    return part.equalsContentType(type) || !*part.getContentType();
}

// ---- Reading ----

bool ClsEmail::getHtmlBodyUtf8(StringBuffer& out, LogBase& log) const {
    CritSecExitor lock(this);
    const bool isHtmlOnly = m_root->equalsContentType("text/html");
    if (isHtmlOnly) log.LogInfo("This is an HTML-only email.  It is not multipart/alternative.");
    const Email2* part = isHtmlOnly ? m_root : m_root->getHtmlAlternative();
    if (!part) log.LogInfo("No HTML alternative.");
    return part && appendBodyLines(*part, out);
}

static bool appendLeadingText(const Email2& mixed, StringBuffer& out) {
    const Email2& letter = *mixed.getPart(0);
    bool ok = appendBodyText(letter, out);
    for (int i = 1; i < mixed.getNumParts(); i++) {
        if (mixed.getPart(i)->continues(letter))
            ok = ok && out.append("\r\n") && appendBodyText(*mixed.getPart(i), out);
    }
    out.toCRLF();
    return ok;
}

bool ClsEmail::getTextBodyUtf8(const char* contentType, StringBuffer& out, LogBase& log) const {
    CritSecExitor lock(this);
    const Email2* first = m_root->getPart(0);
    const Email2* found = nullptr;
    if (m_root->isMultipartReport() && first) {
        log.LogInfo("This is a multipart/report email.");
        found = first;
    } else if (hasTypeOrNone(*m_root, contentType)) {
        found = m_root;
    } else if (m_root->isMultipartMixed() && first && hasTypeOrNone(*first, contentType) &&
               !first->isStrictAttachment()) {
        return appendLeadingText(*m_root, out);
    } else {
        found = m_root->getAlternativeByContentType(contentType);
    }
    if (!found && m_root->isMultipartMixed() && first && first->isMultipartReport()) found = first->getPart(0);
    if (found) return appendBodyLines(*found, out);
    log.LogError("Did not find alternative based on content-type");
    log.LogData("ContentType", contentType);
    return false;
}

void ClsEmail::get_Body(XString& out) {
    const PropertyRead read(*this);
    StringBuffer& text = emptiedText(out);
    const Email2* html = m_root->getHtmlOfLetter();
    if (html && appendBodyLines(*html, text)) return;
    if (getTextBodyUtf8("text/plain", text, m_log) && text.getSize()) return;
    if (getHtmlBodyUtf8(text, m_log)) return;
    appendBodyText(*m_root, text);
}

void ClsEmail::warnOfMoreHtml() {
    int count;
    m_root->getNthPartOfType(-1, "text/html", false, true, count);
    if (count > 1)
        m_log.LogData("warning", "This is only the first of several HTML texts: GetNthTextPartOfType gets the others.");
}

bool ClsEmail::GetHtmlBody(XString& out) {
    MethodCall call(*this, "GetHtmlBody");
    warnOfMoreHtml();
    return call.ends(getHtmlBodyUtf8(emptiedText(out), m_log) || failWith(m_log, "The e-mail has no HTML body."));
}

bool ClsEmail::GetPlainTextBody(XString& out) {
    MethodCall call(*this, "GetPlainTextBody");
    return call.ends(getTextBodyUtf8("text/plain", emptiedText(out), m_log));
}

bool ClsEmail::GetAlternativeBodyByContentType(const XString& contentType, XString& out) {
    MethodCall call(*this, "GetAlternativeBodyByContentType");
    return call.ends(getTextBodyUtf8(contentType.getUtf8(), emptiedText(out), m_log));
}

bool ClsEmail::HasHtmlBody() {
    MethodCall call(*this, "HasHtmlBody");
    const bool has = m_root->getHtmlAlternative() != nullptr;
    m_log.LogDataLong("hasHtmlBody", has);
    return has;
}

const Email2* ClsEmail::findPlainText() const {
    if (m_root->isMultipartReport()) return m_root->getPart(0);
    return hasTypeOrNone(*m_root, "text/plain") ? m_root : m_root->getPlainTextAlternative();
}

bool ClsEmail::HasPlainTextBody() {
    MethodCall call(*this, "HasPlainTextBody");
    const bool has = findPlainText() != nullptr;
    m_log.LogDataLong("hasPlainTextBody", has);
    return has;
}

bool ClsEmail::GetMbPlainTextBody(const XString& charset, DataBuffer& out) {
    MethodCall call(*this, "GetMbPlainTextBody");
    out.clear();
    StringBuffer text;
    if (!getTextBodyUtf8("text/plain", text, m_log)) return failWith(m_log, "No plain-text body found. (2)");
    return appendInCharset(textOf(text), charset.getUtf8(), out, m_log);
}

bool ClsEmail::GetMbHtmlBody(const XString& charset, DataBuffer& out) {
    MethodCall call(*this, "GetMbHtmlBody");
    out.clear();
    const Email2* part = m_root->equalsContentType("text/html") ? m_root : m_root->getHtmlAlternative();
    StringBuffer html, name;
    if (!part) return failWith(m_log, "No HTML body found.");
    if (!appendBodyText(*part, html)) return call.ends(false);
    setLowerCase(name, charset.getUtf8());
    declareHtmlCharset(html, codePageOf(textOf(name)) ? name.getString() : "utf-8", m_log);
    return call.ends(appendInCharset(textOf(html), name.getString(), out, m_log));
}

int ClsEmail::get_NumAlternatives() {
    CritSecExitor lock(this);
    return m_root->getNumAlternatives();
}

const Email2* ClsEmail::findAlternative(int index) {
    const Email2* part = m_root->getAlternative(index);
    if (part) return part;
    m_log.LogError("Alternative body index out of range.");
    m_log.LogDataLong("index", index);
    m_log.LogDataLong("numAlternatives", m_root->getNumAlternatives());
    return nullptr;
}

bool ClsEmail::GetAlternativeContentType(int index, XString& out) {
    MethodCall call(*this, "GetAlternativeContentType");
    out.clear();
    const Email2* part = findAlternative(index);
    return call.ends(part && setText(out, part->getContentType()));
}

bool ClsEmail::GetAlternativeBody(int index, XString& out) {
    MethodCall call(*this, "GetAlternativeBody");
    StringBuffer& text = emptiedText(out);
    const Email2* part = findAlternative(index);
    return call.ends(part && appendBodyLines(*part, text));
}

bool ClsEmail::GetAlternativeBodyBd(int index, ClsBinData& out) {
    MethodCall call(*this, "GetAlternativeBodyBd");
    const Email2* part = findAlternative(index);
    StringBuffer text;
    return call.ends(part && part->getEffectiveText(text) && out.m_data.append(text));
}

const Email2* ClsEmail::findNthPartOfType(int index, const XString& contentType, bool inlineOnly,
                                          bool excludeAttachments) {
    int count;
    const Email2* part = m_root->getNthPartOfType(index, contentType.getUtf8(), inlineOnly, excludeAttachments, count);
    if (part) return part;
    m_log.LogError("No part of that type at the given index.");
    m_log.LogDataX("contentType", contentType);
    m_log.LogDataLong("index", index);
    return nullptr;
}

int ClsEmail::GetNumPartsOfType(const XString& contentType, bool inlineOnly, bool excludeAttachments) {
    MethodCall call(*this, "GetNumPartsOfType");
    int count;
    m_root->getNthPartOfType(-1, contentType.getUtf8(), inlineOnly, excludeAttachments, count);
    return count;
}

bool ClsEmail::GetNthTextPartOfType(int index, const XString& contentType, bool inlineOnly, bool excludeAttachments,
                                    XString& out) {
    MethodCall call(*this, "GetNthTextPartOfType");
    out.clear();
    const Email2* part = findNthPartOfType(index, contentType, inlineOnly, excludeAttachments);
    return part && part->getOwnText(emptiedText(out));
}

bool ClsEmail::GetNthBinaryPartOfType(int index, const XString& contentType, bool inlineOnly, bool excludeAttachments,
                                      DataBuffer& out) {
    MethodCall call(*this, "GetNthBinaryPartOfType");
    out.clear();
    const Email2* part = findNthPartOfType(index, contentType, inlineOnly, excludeAttachments);
    return part && out.append(part->getNonMultipartBody3());
}

ClsStringArray* ClsEmail::GetLinkedDomains() {
    MethodCall call(*this, "GetLinkedDomains");
    ExtPtrArraySb urls;
    urls.m_ownsObjects = true;
    m_root->captureHyperlinkUrls(urls);
    ClsStringArray* domains = ClsStringArray::createNewCls();
    if (domains) domains->put_Unique(true);
    return keptIf(domains && domains->appendPtrArray(urls), domains);
}

// ---- Setting ----

bool ClsEmail::setMbTextBody(const char* charset, const DataBuffer& bytes, const char* contentType) {
    LogContextExitor context(m_log, "setMbTextBody");
    m_log.LogData("incomingCharset", charset);
    const int codePage = codePageOf(charset);
    DataBuffer utf8;
    convertText(codePage ? codePage : kUtf8, kUtf8, bytes.getData2(), bytes.getSize(), utf8, &m_log);
    if (utf8.isIncomplete() || (utf8.empty() && bytes.getSize() > 4))
        return failWith(m_log, "Failed to convert to internal utf-8 representation.");
    return m_root->setBody(utf8, true, contentType, m_log) != nullptr;
}

bool ClsEmail::setTextBody(const XString& text, const char* contentType) {
    DataBuffer utf8;
    return utf8.append(text.getUtf8Sb()) && m_root->setBody(utf8, true, contentType, m_log);
}

static bool looksLikeHtml(Text text) {
    return containsNoCase(text, "<html>") || containsNoCase(text, "<body>") ||
           beginsWithNoCase(trimmedLeft(text), "<html ") || beginsWithNoCase(trimmedLeft(text), "<!DOCTYPE html");
}

void ClsEmail::put_Body(const XString& text) {
    MethodCall call(*this, "Body");
    StringBuffer type("text/plain");
    if (looksLikeHtml(text.getUtf8())) {
        type.setString("text/html");
    } else if (m_root->typeBeginsWith("text/")) {
        type.setString(m_root->getContentType());
    }
    setTextBody(text, type.getString());
}

// To the part that Body reads: an HTML text isn't always known by its tags.
void ClsEmail::AppendToBody(const XString& text) {
    CritSecExitor lock(this);
    XString body;
    get_Body(body);
    if (!body.appendX(text)) return;
    if (m_root->getHtmlOfLetter()) {
        SetTextBody(body, XString("text/html"));
    } else {
        put_Body(body);
    }
}

void ClsEmail::SetTextBody(const XString& text, const XString& contentType) {
    MethodCall call(*this, "SetTextBody");
    m_log.LogDataX("contentType", contentType);
    const Text given = contentType.getUtf8();
    const StringBuffer type = stringOf(trimmed(given.substr(0, given.find(';'))));
    if (type.getSize() == 0) m_log.LogInfo("Using default text/plain content-type.");
    setTextBody(text, type.getSize() ? type.getString() : "text/plain");
}

bool ClsEmail::setHtmlBody(const XString& html) {
    m_root->moveMtMixedPlainTextToAlt();
    return setTextBody(html, "text/html");
}

void ClsEmail::SetHtmlBody(const XString& html) {
    MethodCall call(*this, "SetHtmlBody");
    setHtmlBody(html);
}

bool ClsEmail::SetMbPlainTextBody(const XString& charset, const DataBuffer& text) {
    MethodCall call(*this, "SetMbPlainTextBody");
    return call.ends(setMbTextBody(charset.getUtf8(), text, "text/plain"));
}

bool ClsEmail::SetMbHtmlBody(const XString& charset, const DataBuffer& html) {
    MethodCall call(*this, "SetMbHtmlBody");
    return call.ends(setMbTextBody(charset.getUtf8(), html, "text/html"));
}

bool ClsEmail::SetBinaryBody(const DataBuffer& data, const XString& contentType, const XString& disposition,
                             const XString& filename) {
    MethodCall call(*this, "SetBinaryBody");
    DataBuffer body;
    Email2* part = body.append(data) ? m_root->setBody(body, false, contentType.getUtf8(), m_log) : nullptr;
    if (part && !disposition.isEmpty()) part->setContentDispositionUtf8(disposition.getUtf8(), filename.getUtf8());
    return call.ends(part != nullptr);
}

void ClsEmail::SetEdifactBody(const XString& text, const XString& name, const XString& filename,
                              const XString& charset) {
    MethodCall call(*this, "SetEdifactBody");
    DataBuffer body;
    if (!appendInCharset(text.getUtf8(), charset.getUtf8(), body, m_log)) return;
    m_root->removeAllSubparts();
    m_root->setBodyDb(body);
    m_root->setContentEncodingNonRecursive("base64");
    m_root->setContentTypeUtf8("application/EDIFACT", {name.getUtf8()});
    m_root->setContentDispositionUtf8("attachment", filename.getUtf8());
}

bool ClsEmail::AddPlainTextAlternativeBody(const XString& text) {
    MethodCall call(*this, "AddPlainTextAlternativeBody");
    DataBuffer utf8;
    return call.ends(utf8.append(text.getUtf8Sb()) && m_root->addAlternativeBody(utf8, true, "text/plain", m_log));
}

bool ClsEmail::AddHtmlAlternativeBody(const XString& html) {
    MethodCall call(*this, "AddHtmlAlternativeBody");
    m_root->moveMtMixedPlainTextToAlt();
    DataBuffer utf8;
    return call.ends(utf8.append(html.getUtf8Sb()) && m_root->addAlternativeBody(utf8, true, "text/html", m_log));
}

bool ClsEmail::AddiCalendarAlternativeBody(const XString& text, const XString& method) {
    MethodCall call(*this, "AddiCalendarAlternativeBody");
    DataBuffer utf8;
    return call.ends(utf8.append(text.getUtf8Sb()) && m_root->addCalendarAlternative(utf8, method.getUtf8(), m_log));
}

void ClsEmail::RemoveHtmlAlternative() {
    MethodCall call(*this, "RemoveHtmlAlternative");
    m_root->removeAlternative("text/html", m_log);
}

void ClsEmail::RemovePlainTextAlternative() {
    MethodCall call(*this, "RemovePlainTextAlternative");
    m_root->removeAlternative("text/plain", m_log);
}

void ClsEmail::UnSpamify() {
    MethodCall call(*this, "UnSpamify");
    m_root->unSpamify();
}
