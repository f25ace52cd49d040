#include "http/feeds/ClsRss.h"

#include <new>

#include "core/time/_zvDateParser.h"
#include "core/time/ZelvaneSysTime.h"
#include "http/EventCall.h"
#include "http/feeds/FeedXml.h"

using namespace feedxml;

static ClsXml* newRss() { return newDocument("rss", "version", "2.0"); }

ClsRss::ClsRss(ClsXml* element) : m_xml(element) {
    constexpr int kClassId = 18;
    m_clsType = kClassId;
}

ClsRss::~ClsRss() { m_xml->deleteSelf(); }

ClsRss* ClsRss::createNewCls() { return standingOn(newRss()); }

ClsRss* ClsRss::standingOn(ClsXml* element) {
    ClsRss* const rss = element ? new (std::nothrow) ClsRss(element) : nullptr;
    if (element && !rss) element->deleteSelf();
    return rss;
}

// ---- The document ----

bool ClsRss::moveTo(ClsXml* element) {
    if (!element) return false;
    m_xml->deleteSelf();
    m_xml = element;
    return true;
}

bool ClsRss::load(const StringBuffer& text, LogBase& log) {
    return moveTo(parse(text, {"rss", "channel", "item", "*:RDF"}, log));
}

void ClsRss::NewRss() {
    EventCall call(*this, "NewRss");
    call.end(moveTo(newRss()));
}

bool ClsRss::LoadRssString(const XString& text) {
    EventCall call(*this, "LoadRssString");
    return call.end(load(text.getUtf8Sb(), call.log));
}

bool ClsRss::LoadRssFile(const XString& path) {
    EventCall call(*this, "LoadRssFile");
    call.log.LogDataX("path", path);
    DataBuffer bytes;
    StringBuffer text;
    return call.end(bytes.loadFileX(path, call.log) && toUtf8(bytes, "", text, call.log) && load(text, call.log));
}

bool ClsRss::DownloadRss(const XString& url, ProgressEvent* event) {
    EventCall call(*this, "DownloadRss", event);
    StringBuffer text;
    return call.end(download(*this, url, text, call.monitor(), call.log) && load(text, call.log));
}

bool ClsRss::ToXmlString(XString& out) {
    EventCall call(*this, "ToXmlString");
    out.clear();
    return call.end(m_xml->getXml(false, out.getUtf8Sb_rw()));
}

// ---- Channels, items and images ----

// A new handle on the element whose children these are.
ClsXml* ClsRss::holderOf(const char* tag) const {
    if (strcmp(tag, "channel") != 0 && m_xml->tagEquals("channel")) {
        XmlHandle parent(m_xml->GetParent());
        if (parent && parent->tagMatches("*:RDF", false)) return parent.release();
    }
    return m_xml->GetSelf();
}

int ClsRss::get_NumChannels() const {
    CritSecExitor lock(this);
    return count(*m_xml, "channel");
}

int ClsRss::get_NumItems() const {
    CritSecExitor lock(this);
    const XmlHandle holder(holderOf("item"));
    return holder ? count(*holder, "item") : 0;
}

ClsRss* ClsRss::getPart(const char* methodName, const char* tag, int index) {
    EventCall call(*this, methodName);
    const XmlHandle holder(holderOf(tag));
    ClsRss* const part = holder ? standingOn(child(*holder, tag, index, &call.log)) : nullptr;
    call.end(part != nullptr);
    return part;
}

ClsRss* ClsRss::addPart(const char* methodName, const char* tag) {
    EventCall call(*this, methodName);
    const XmlHandle holder(holderOf(tag));
    ClsRss* const part = holder ? standingOn(addChild(*holder, tag, call.log)) : nullptr;
    call.end(part != nullptr);
    return part;
}

ClsRss* ClsRss::GetChannel(int index) { return getPart("GetChannel", "channel", index); }
ClsRss* ClsRss::GetItem(int index) { return getPart("GetItem", "item", index); }
ClsRss* ClsRss::GetImage() { return getPart("GetImage", "image", 0); }
ClsRss* ClsRss::AddNewChannel() { return addPart("AddNewChannel", "channel"); }
ClsRss* ClsRss::AddNewItem() { return addPart("AddNewItem", "item"); }
ClsRss* ClsRss::AddNewImage() { return addPart("AddNewImage", "image"); }

// ---- Reading children ----

int ClsRss::GetCount(const XString& tag) {
    CritSecExitor lock(this);
    return count(*m_xml, tag.getUtf8());
}

bool ClsRss::getText(const char* methodName, const XString& tag, int index, XString& out) {
    EventCall call(*this, methodName);
    return call.end(feedxml::getText(XmlHandle(child(*m_xml, tag.getUtf8(), index, &call.log)), out));
}

bool ClsRss::GetString(const XString& tag, XString& out) { return getText("GetString", tag, 0, out); }
bool ClsRss::GetDateStr(const XString& tag, XString& out) { return getText("GetDateStr", tag, 0, out); }
bool ClsRss::MGetString(const XString& tag, int index, XString& out) { return getText("MGetString", tag, index, out); }

int ClsRss::GetInt(const XString& tag) {
    XString text;
    return getText("GetInt", tag, 0, text) ? text.intValue() : 0;
}

bool ClsRss::GetDate(const XString& tag, ZelvaneSysTime& out) {
    EventCall call(*this, "GetDate");
    XString text;
    feedxml::getText(XmlHandle(child(*m_xml, tag.getUtf8())), text);
    parseDate(text.getUtf8(), out);
    return call.end(true);
}

bool ClsRss::GetAttr(const XString& tag, const XString& name, XString& out) {
    EventCall call(*this, "GetAttr");
    return call.end(
        getAttribute(XmlHandle(child(*m_xml, tag.getUtf8(), 0, &call.log)), name.getUtf8(), out, &call.log));
}

bool ClsRss::MGetAttr(const XString& tag, int index, const XString& name, XString& out) {
    EventCall call(*this, "MGetAttr");
    return call.end(
        getAttribute(XmlHandle(child(*m_xml, tag.getUtf8(), index, &call.log)), name.getUtf8(), out, &call.log));
}

// ---- Writing children ----

bool ClsRss::setText(const char* methodName, const XString& tag, int index, const char* text) {
    EventCall call(*this, methodName);
    return call.end(feedxml::setText(XmlHandle(childOrNext(*m_xml, tag.getUtf8(), index, call.log)), text));
}

void ClsRss::SetString(const XString& tag, const XString& value) { setText("SetString", tag, 0, value.getUtf8()); }

bool ClsRss::MSetString(const XString& tag, int index, const XString& value) {
    return setText("MSetString", tag, index, value.getUtf8());
}

void ClsRss::SetInt(const XString& tag, int value) {
    StringBuffer text;
    text.append(value);
    setText("SetInt", tag, 0, text.getString());
}

void ClsRss::setDate(const char* methodName, const XString& tag, ZelvaneSysTime& time) {
    EventCall call(*this, methodName);
    StringBuffer text;
    if (isDate(time, call.log)) _zvDateParser::generateDateRFC822(time, text);
    call.end(text.getSize() > 0 &&
             feedxml::setText(XmlHandle(childOrNext(*m_xml, tag.getUtf8(), 0, call.log)), text.getString()));
}

void ClsRss::SetDate(const XString& tag, const ZelvaneSysTime& localTime) {
    ZelvaneSysTime time;
    time.copyFrom(localTime);
    time.m_local = true;
    setDate("SetDate", tag, time);
}

void ClsRss::SetDateNow(const XString& tag) {
    ZelvaneSysTime time;
    time.getCurrentLocal();
    setDate("SetDateNow", tag, time);
}

void ClsRss::SetDateStr(const XString& tag, const XString& date) {
    ZelvaneSysTime time;
    takeDate(date.getUtf8(), time);
    setDate("SetDateStr", tag, time);
}

void ClsRss::SetAttr(const XString& tag, const XString& name, const XString& value) {
    EventCall call(*this, "SetAttr");
    call.end(setAttribute(XmlHandle(childOrNext(*m_xml, tag.getUtf8(), 0, call.log)), name.getUtf8(), value.getUtf8(),
                          call.log));
}

bool ClsRss::MSetAttr(const XString& tag, int index, const XString& name, const XString& value) {
    EventCall call(*this, "MSetAttr");
    return call.end(setAttribute(XmlHandle(childOrNext(*m_xml, tag.getUtf8(), index, call.log)), name.getUtf8(),
                                 value.getUtf8(), call.log));
}

void ClsRss::Remove(const XString& tag) {
    EventCall call(*this, "Remove");
    call.end(removeChild(*m_xml, tag.getUtf8(), 0, &call.log));
}
