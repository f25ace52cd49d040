#include "http/feeds/FeedXml.h"

#include "core/log/LogNull.h"
#include "core/text/CharsetNaming.h"
#include "core/time/_zvDateParser.h"
#include "core/time/ZelvaneSysTime.h"
#include "html/HtmlCharacters.h"
#include "http/client/_clsHttp.h"
#include "xml/text/XmlSlice.h"

namespace feedxml {

// Anything else would be read as a path, or make the document ill-formed.
static bool isPlainName(const char* name) {
    return XmlSlice(name).isName() && !needsXmlNamePrefix(*name) && !strchr(name, '!');
}
static bool isLookupTag(const char* tag) { return isPlainName(strncmp(tag, "*:", 2) == 0 ? tag + 2 : tag); }

static bool mayBeNamed(const char* name, LogBase& log) {
    return isPlainName(name) || failWith(log, "What was given is no name for an element or attribute.");
}

static StringBuffer allowedPart(const char* text) {
    StringBuffer allowed;
    appendAsXmlText(text, strlen(text), allowed);
    return allowed;
}

// ---- Documents ----

ClsXml* newDocument(const char* rootTag, const char* attribute, const char* value) {
    XmlHandle root(ClsXml::createNewCls());
    if (!root) return nullptr;
    root->put_TagUtf8(rootTag);
    root->put_EncodingUtf8("utf-8");
    return root->addAttribute(attribute, value) ? root.release() : nullptr;
}

ClsXml* parse(const StringBuffer& text, std::initializer_list<const char*> rootTags, LogBase& log) {
    XmlHandle root(ClsXml::createNewCls());
    if (root && root->loadXml(text, true, &log)) {
        root->put_EncodingUtf8("utf-8");
        for (const char* tag : rootTags) {
            if (root->tagMatches(tag, false)) return root.release();
        }
    }
    log.LogError("The text is no XML with the root element that is expected here.");
    return nullptr;
}

bool toUtf8(DataBuffer& bytes, const char* charset, StringBuffer& text, LogBase& log) {
    text.clear();
    if (bytes.empty()) return failWith(log, "The feed is empty: it has no byte.");
    const int codePage = *charset && !bytes.beginsWith("\xEF\xBB\xBF", 3) ? CharsetNaming::GetCodePage_p(charset) : 0;
    if (codePage == 0) return bytes.convertXmlToUtf8(log) && text.takeFromDb(bytes);
    XString converted;
    if (!ClsBase::dbToXStringLossy_cp(codePage, bytes, converted, log)) return false;
    bytes.clear();
    text.takeSb(converted.getUtf8Sb_rw());
    return true;
}

bool download(_clsHttp& http, const XString& url, StringBuffer& text, ProgressMonitor* monitor, LogBase& log) {
    XString fetched(url.getUtf8());
    DataBuffer bytes;
    if (!http.quickRequestBytes("GET", fetched, bytes, monitor, log)) return false;
    StringBuffer charset;
    http.lastResult().responseHeader.getCharset(charset);
    return toUtf8(bytes, charset.getString(), text, log);
}

// ---- Elements ----

int count(const ClsXml& parent, const char* tag) { return isLookupTag(tag) ? parent.numChildrenHavingTagUtf8(tag) : 0; }

ClsXml* child(const ClsXml& parent, const char* tag, int index, LogBase* log) {
    ClsXml* const found = isLookupTag(tag) && index >= 0 ? parent.getNthChildWithTagUtf8(tag, index) : nullptr;
    if (!found && log) notFound(*log, "element", strncmp(tag, "*:", 2) == 0 ? tag + 2 : tag, index);
    return found;
}

ClsXml* addChild(ClsXml& parent, const char* tag, LogBase& log) {
    return mayBeNamed(tag, log) ? parent.newChild(tag, "") : nullptr;
}

ClsXml* childOrNext(ClsXml& parent, const char* tag, int index, LogBase& log) {
    const bool isNext = index == count(parent, tag);
    return isNext ? addChild(parent, tag, log) : child(parent, tag, index, &log);
}

bool removeChild(ClsXml& parent, const char* tag, int index, LogBase* log) {
    const XmlHandle element(child(parent, tag, index, log));
    if (element) element->RemoveFromTree();
    return bool(element);
}

// ---- Values ----

bool getText(const XmlHandle& element, XString& out) {
    out.clear();
    return element && element->getContentSb(out.getUtf8Sb_rw());
}

bool getAttribute(const XmlHandle& element, const char* name, XString& out, LogBase* log) {
    out.clear();
    if (!element) return false;
    return element->getAttrValue(name, out.getUtf8Sb_rw()) || (log && notFound(*log, "attribute", name));
}

bool setText(const XmlHandle& element, const char* text) {
    if (!element) return false;
    element->removeAllChildren();
    element->put_Cdata(false);
    return element->put_ContentUtf8(allowedPart(text).getString());
}

bool setAttribute(const XmlHandle& element, const char* name, const char* value, LogBase& log) {
    return element && mayBeNamed(name, log) && element->updateAttribute(name, allowedPart(value).getString());
}

// ---- Dates ----

bool parseDate(const char* text, ZelvaneSysTime& out) {
    LogNull quiet;
    if (*text &&
        (_zvDateParser::AtomDateToSysTime(text, out, nullptr) || _zvDateParser::parseRFC822Date(text, out, quiet)))
        return true;
    out.clear();
    return false;
}

void takeDate(const char* text, ZelvaneSysTime& out) {
    if (parseDate(text, out) && out.m_unknownZone) out.clear();
}

bool isDate(const ZelvaneSysTime& time, LogBase& log) {
    return (time.m_year != 0 && time.m_month >= 1 && time.m_month <= 12 && time.m_day >= 1 &&
            time.m_day <= _zvDateParser::daysInMonth(time.m_year, time.m_month)) ||
           failWith(log, "What was given is no date, or its time zone isn't known.");
}

}  // namespace feedxml
