#include "http/feeds/ClsAtom.h"

#include <new>

#include "core/time/_zvDateParser.h"
#include "http/EventCall.h"
#include "http/feeds/AtomMarkup.h"
#include "http/feeds/FeedXml.h"
#include "objects/ClsDateTime.h"

using namespace feedxml;

namespace {

constexpr char kFeed[] = "*:feed", kEntry[] = "*:entry";
constexpr char kHtml[] = "html", kXhtml[] = "application/xhtml+xml", kXml[] = "application/xml";

ClsXml* newAtom(const char* rootTag) { return newDocument(rootTag, "xmlns", "http://www.w3.org/2005/Atom"); }

ClsXml* parseAtom(const char* text, std::initializer_list<const char*> rootTags, LogBase& log) {
    StringBuffer safe;
    return atommarkup::protect(text, safe) ? parse(safe, rootTags, log) : nullptr;
}

bool copyNamespaces(const ClsXml& from, ClsXml& to) {
    for (int i = 0; i < from.get_NumAttributes(); ++i) {
        StringBuffer name, value;
        from.getAttributeName(i, name);
        if ((!name.equals("xmlns") && !name.beginsWith("xmlns:")) || to.hasAttribute(name.getString())) continue;
        if (!from.getAttrValue(name.getString(), value) || !to.addAttribute(name.getString(), value.getString()))
            return false;
    }
    return true;
}

// In the namespace of its parent.
StringBuffer tagBelow(const ClsXml& parent, const char* name) {
    StringBuffer tag;
    parent.getTagNamespace(tag);
    tag.append(name);
    return tag;
}

bool setPerson(const XmlHandle& person, const XString& name, const XString& uri, const XString& email, LogBase& log) {
    const auto setPart = [&](const char* part, const XString& value) {
        const StringBuffer tag = tagBelow(*person, part);
        if (!value.isEmpty()) return setText(XmlHandle(childOrNext(*person, tag.getString(), 0, log)), value.getUtf8());
        removeChild(*person, tag.getString(), 0, nullptr);
        return true;
    };
    return person && setPart("name", name) && setPart("uri", uri) && setPart("email", email);
}

}  // namespace

// What an element is to hold. It is checked before the document is touched.
class ClsAtom::Content {
  public:
    explicit Content(const XString& text, const char* type = nullptr) : m_given(text.getUtf8()), m_type(type) {}
    explicit Content(const ZelvaneSysTime& time) : m_isDate(true) { m_time.copyFrom(time); }
    explicit Content(ClsDateTime& time) : m_isDate(true) {
        CritSecExitor lock(&time);
        m_time.copyFrom(*time.getZelvaneSysTime());
    }
    static Content ofDateText(const XString& text) {
        ZelvaneSysTime time;
        takeDate(text.getUtf8(), time);
        return Content(time);
    }

    bool prepare(LogBase& log) {
        if (isMarkup()) return atommarkup::markFirstElement(m_given, m_made, log);
        if (!m_isDate) return true;
        if (!isDate(m_time, log)) return false;
        _zvDateParser::SysTimeToAtomDate(m_time, m_made, false);
        return true;
    }

    bool putInto(const XmlHandle& element) const {
        if (!setText(element, m_isDate ? m_made.getString() : isMarkup() ? "" : m_given)) return false;
        element->removeAttribute("type");
        return (!isMarkup() || element->put_ContentUtf8(m_made.getString())) &&
               (!m_type || element->addAttribute("type", m_type));
    }

  private:
    bool isMarkup() const { return m_type && strstr(m_type, "xml"); }

    const char* const m_given = "";
    const char* const m_type = nullptr;
    const bool m_isDate = false;
    ZelvaneSysTime m_time;
    StringBuffer m_made;
};

ClsAtom::ClsAtom(ClsXml* root) : m_xml(root) {
    constexpr int kClassId = 2;
    m_clsType = kClassId;
}

ClsAtom::~ClsAtom() { m_xml->deleteSelf(); }

ClsAtom* ClsAtom::createNewCls() { return standingOn(newAtom("feed")); }

ClsAtom* ClsAtom::standingOn(ClsXml* root) {
    ClsAtom* const atom = root ? new (std::nothrow) ClsAtom(root) : nullptr;
    if (root && !atom) root->deleteSelf();
    return atom;
}

// ---- The document ----

bool ClsAtom::moveTo(ClsXml* root) {
    if (!root) return false;
    m_xml->deleteSelf();
    m_xml = root;
    return true;
}

bool ClsAtom::NewFeed() {
    EventCall call(*this, "NewFeed");
    return call.end(moveTo(newAtom("feed")));
}

bool ClsAtom::NewEntry() {
    EventCall call(*this, "NewEntry");
    return call.end(moveTo(newAtom("entry")));
}

bool ClsAtom::LoadXml(const XString& text) {
    EventCall call(*this, "LoadXml");
    return call.end(moveTo(parseAtom(text.getUtf8(), {kFeed, kEntry}, call.log)));
}

bool ClsAtom::DownloadAtom(const XString& url, ProgressEvent* event) {
    EventCall call(*this, "DownloadAtom", event);
    StringBuffer text;
    const bool ok = download(*this, url, text, call.monitor(), call.log) &&
                    moveTo(parseAtom(text.getString(), {kFeed, kEntry}, call.log));
    if (!ok) moveTo(newAtom("feed"));
    return call.end(ok);
}

bool ClsAtom::ToXmlString(XString& out) {
    EventCall call(*this, "ToXmlString");
    out.clear();
    const bool ok = m_xml->getXml(false, out.getUtf8Sb_rw());
    atommarkup::restore(out.getUtf8Sb_rw());
    return call.end(ok);
}

bool ClsAtom::GetTopAttr(const XString& name, XString& out) {
    EventCall call(*this, "GetTopAttr");
    return call.end(getAttribute(XmlHandle(m_xml->GetSelf()), name.getUtf8(), out, &call.log));
}

bool ClsAtom::SetTopAttr(const XString& name, const XString& value) {
    EventCall call(*this, "SetTopAttr");
    return call.end(setAttribute(XmlHandle(m_xml->GetSelf()), name.getUtf8(), value.getUtf8(), call.log));
}

// ---- Entries and links ----

int ClsAtom::get_NumEntries() const {
    CritSecExitor lock(this);
    return count(*m_xml, kEntry);
}

ClsAtom* ClsAtom::GetEntry(int index) {
    EventCall call(*this, "GetEntry");
    const XmlHandle entry(child(*m_xml, kEntry, index, &call.log));
    StringBuffer text;
    XmlHandle copy(entry && entry->getXml2(text) ? parse(text, {kEntry}, call.log) : nullptr);
    ClsAtom* const atom = copy && copyNamespaces(*m_xml, *copy) ? standingOn(copy.release()) : nullptr;
    call.end(atom != nullptr);
    return atom;
}

bool ClsAtom::AddEntry(const XString& text) {
    EventCall call(*this, "AddEntry");
    const XmlHandle entry(parseAtom(text.getUtf8(), {kEntry}, call.log));
    return call.end(entry && m_xml->addChildTree(-1, *entry));
}

bool ClsAtom::GetLinkHref(const XString& rel, XString& out) {
    EventCall call(*this, "GetLinkHref");
    for (int i = 0; const XmlHandle link{child(*m_xml, "*:link", i)}; ++i) {
        XString own;
        if (!getAttribute(link, "rel", own)) own.setFromUtf8("alternate");
        if (own.equalsX(rel)) return call.end(getAttribute(link, "href", out, &call.log));
    }
    out.clear();
    return call.end(failWith(call.log, "There is no link with this rel."));
}

bool ClsAtom::AddLink(const XString& rel, const XString& href, const XString& title, const XString& type) {
    EventCall call(*this, "AddLink");
    const XmlHandle link(addChild(*m_xml, tagBelow(*m_xml, "link").getString(), call.log));
    const auto setIfGiven = [&](const char* name, const XString& value) {
        return value.isEmpty() || setAttribute(link, name, value.getUtf8(), call.log);
    };
    return call.end(setIfGiven("rel", rel) && setAttribute(link, "href", href.getUtf8(), call.log) &&
                    setIfGiven("title", title) && setIfGiven("type", type));
}

// ---- Reading elements ----

int ClsAtom::GetElementCount(const XString& tag) {
    CritSecExitor lock(this);
    return count(*m_xml, tag.getUtf8());
}

bool ClsAtom::GetElement(const XString& tag, int index, XString& out) {
    EventCall call(*this, "GetElement");
    const XmlHandle element(child(*m_xml, tag.getUtf8(), index, &call.log));
    if (!element || *element->getContentPtr_careful() != atommarkup::kMark) return call.end(getText(element, out));
    StringBuffer markup;
    const bool ok = element->getContentSb(markup) && out.setFromUtf8(markup.getString() + 1);
    out.trim2();
    return call.end(ok);
}

bool ClsAtom::GetElementAttr(const XString& tag, int index, const XString& name, XString& out) {
    EventCall call(*this, "GetElementAttr");
    return call.end(
        getAttribute(XmlHandle(child(*m_xml, tag.getUtf8(), index, &call.log)), name.getUtf8(), out, &call.log));
}

bool ClsAtom::getDate(const XString& tag, int index, ZelvaneSysTime& out, LogBase& log) const {
    const XmlHandle element(child(*m_xml, tag.getUtf8(), index, &log));
    XString text;
    getText(element, text);
    return parseDate(text.getUtf8(), out) || (element && failWith(log, "The element holds no date."));
}

bool ClsAtom::GetElementDate(const XString& tag, int index, ZelvaneSysTime& out) {
    EventCall call(*this, "GetElementDate");
    return call.end(getDate(tag, index, out, call.log));
}

bool ClsAtom::GetElementDateStr(const XString& tag, int index, XString& out) {
    EventCall call(*this, "GetElementDateStr");
    out.clear();
    ZelvaneSysTime time;
    if (!getDate(tag, index, time, call.log)) return call.end(false);
    time.getRfc822StringX(out);
    return call.end(true);
}

ClsDateTime* ClsAtom::GetElementDt(const XString& tag, int index) {
    EventCall call(*this, "GetElementDt");
    ClsDateTime* const result = ClsDateTime::createNewCls();
    ZelvaneSysTime time;
    if (call.end(result && getDate(tag, index, time, call.log))) result->setFromZelvaneSysTime(time);
    return result;
}

bool ClsAtom::GetPersonInfo(const XString& tag, int index, const XString& name, XString& out) {
    EventCall call(*this, "GetPersonInfo");
    const XmlHandle person(child(*m_xml, tag.getUtf8(), index, &call.log));
    StringBuffer part(name.getUtf8());
    if (person && count(*person, part.getString()) == 0) part = tagBelow(*person, name.getUtf8());
    return call.end(getText(XmlHandle(person ? child(*person, part.getString(), 0, &call.log) : nullptr), out));
}

// ---- Adding ----

int ClsAtom::add(const char* methodName, const XString& tag, Content content) {
    EventCall call(*this, methodName);
    const bool ok = content.prepare(call.log) && content.putInto(XmlHandle(addChild(*m_xml, tag.getUtf8(), call.log)));
    return call.end(ok) ? count(*m_xml, tag.getUtf8()) - 1 : -1;
}

int ClsAtom::AddElement(const XString& tag, const XString& text) { return add("AddElement", tag, Content(text)); }
int ClsAtom::AddElementHtml(const XString& tag, const XString& html) {
    return add("AddElementHtml", tag, Content(html, kHtml));
}
int ClsAtom::AddElementXHtml(const XString& tag, const XString& xhtml) {
    return add("AddElementXHtml", tag, Content(xhtml, kXhtml));
}
int ClsAtom::AddElementXml(const XString& tag, const XString& xml) {
    return add("AddElementXml", tag, Content(xml, kXml));
}
int ClsAtom::AddElementDate(const XString& tag, const ZelvaneSysTime& time) {
    return add("AddElementDate", tag, Content(time));
}
int ClsAtom::AddElementDateStr(const XString& tag, const XString& date) {
    return add("AddElementDateStr", tag, Content::ofDateText(date));
}
int ClsAtom::AddElementDt(const XString& tag, ClsDateTime& time) { return add("AddElementDt", tag, Content(time)); }

bool ClsAtom::AddPerson(const XString& tag, const XString& name, const XString& uri, const XString& email) {
    EventCall call(*this, "AddPerson");
    return call.end(setPerson(XmlHandle(addChild(*m_xml, tag.getUtf8(), call.log)), name, uri, email, call.log));
}

// ---- Changing ----

ClsXml* ClsAtom::elementToUpdate(const XString& tag, int index, LogBase& log) {
    return index == 0 ? childOrNext(*m_xml, tag.getUtf8(), 0, log) : child(*m_xml, tag.getUtf8(), index, &log);
}

bool ClsAtom::update(const char* methodName, const XString& tag, int index, Content content) {
    EventCall call(*this, methodName);
    return call.end(content.prepare(call.log) && content.putInto(XmlHandle(elementToUpdate(tag, index, call.log))));
}

bool ClsAtom::UpdateElement(const XString& tag, int index, const XString& text) {
    return update("UpdateElement", tag, index, Content(text));
}
bool ClsAtom::UpdateElementHtml(const XString& tag, int index, const XString& html) {
    return update("UpdateElementHtml", tag, index, Content(html, kHtml));
}
bool ClsAtom::UpdateElementXHtml(const XString& tag, int index, const XString& xhtml) {
    return update("UpdateElementXHtml", tag, index, Content(xhtml, kXhtml));
}
bool ClsAtom::UpdateElementXml(const XString& tag, int index, const XString& xml) {
    return update("UpdateElementXml", tag, index, Content(xml, kXml));
}
bool ClsAtom::UpdateElementDate(const XString& tag, int index, const ZelvaneSysTime& time) {
    return update("UpdateElementDate", tag, index, Content(time));
}
bool ClsAtom::UpdateElementDateStr(const XString& tag, int index, const XString& date) {
    return update("UpdateElementDateStr", tag, index, Content::ofDateText(date));
}
bool ClsAtom::UpdateElementDt(const XString& tag, int index, ClsDateTime& time) {
    return update("UpdateElementDt", tag, index, Content(time));
}

bool ClsAtom::UpdatePerson(const XString& tag, int index, const XString& name, const XString& uri,
                           const XString& email) {
    EventCall call(*this, "UpdatePerson");
    return call.end(setPerson(XmlHandle(elementToUpdate(tag, index, call.log)), name, uri, email, call.log));
}

bool ClsAtom::SetElementAttr(const XString& tag, int index, const XString& name, const XString& value) {
    EventCall call(*this, "SetElementAttr");
    return call.end(setAttribute(XmlHandle(child(*m_xml, tag.getUtf8(), index, &call.log)), name.getUtf8(),
                                 value.getUtf8(), call.log));
}

bool ClsAtom::DeleteElementAttr(const XString& tag, int index, const XString& name) {
    EventCall call(*this, "DeleteElementAttr");
    const XmlHandle element(child(*m_xml, tag.getUtf8(), index, &call.log));
    return call.end(element && element->removeAttribute(name.getUtf8()));
}

bool ClsAtom::DeleteElement(const XString& tag, int index) {
    EventCall call(*this, "DeleteElement");
    return call.end(removeChild(*m_xml, tag.getUtf8(), index, &call.log));
}

bool ClsAtom::DeletePerson(const XString& tag, int index) {
    EventCall call(*this, "DeletePerson");
    return call.end(removeChild(*m_xml, tag.getUtf8(), index, &call.log));
}
