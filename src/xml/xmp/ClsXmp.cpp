/*
 * Gives an application access to the XMP packets of an image and keeps the namespace prefixes that
 * it adds. The packets are in m_container; most methods here log their arguments and hand the work
 * on to it. A changed packet reaches an image only through SaveAppFile or SaveToBuffer. A new one
 * takes two steps: NewXmp makes a document that belongs to no image yet, and Append adds it to the
 * container.
 */
#include "xml/xmp/ClsXmp.h"

#include <new>

#include "core/base/MethodCall.h"
#include "core/log/LogNull.h"
#include "core/strings/XString.h"
#include "core/time/_zvDateParser.h"
#include "core/time/ZelvaneSysTime.h"
#include "xml/ClsXml.h"

ClsXmp* ClsXmp::createNewCls() { return new (std::nothrow) ClsXmp; }

// ---- Images ----

bool ClsXmp::LoadAppFile(const XString& path) {
    MethodCall call(*this, "LoadAppFile");
    m_log.LogDataX("path", path);
    bool ok = m_container.loadFileUtf8(path.getUtf8(), m_log);
    return call.ends(ok);
}

bool ClsXmp::LoadFromBuffer(const DataBuffer& bytes, const XString& kind) {
    MethodCall call(*this, "LoadFromBuffer");
    bool ok = m_container.loadDataBuffer(bytes, kind.getUtf8(), m_log);
    return call.ends(ok);
}

bool ClsXmp::SaveAppFile(const XString& path) {
    MethodCall call(*this, "SaveAppFile");
    m_log.LogDataX("path", path);
    bool ok = m_container.writeFileAndClose(path.getUtf8(), m_log);
    return call.ends(ok);
}

bool ClsXmp::SaveToBuffer(DataBuffer& out) {
    MethodCall call(*this, "SaveToBuffer");
    bool ok = m_container.writeDataBuffer(out, m_log);
    return call.ends(ok);
}

// ---- Packets ----

int ClsXmp::get_NumEmbedded() const {
    CritSecExitor lock(this);
    return m_container.get_NumXmp();
}

ClsXml* ClsXmp::GetEmbedded(int index) {
    MethodCall call(*this, "GetEmbedded");
    m_log.LogDataLong("index", index);
    ClsXml* xml = m_container.getXmlObj(index, m_log);
    // The result is a pointer, so its success is logged separately instead of through call.ends.
    logSuccessFailure(xml != nullptr);
    return xml;
}

ClsXml* ClsXmp::NewXmp() {
    ClsXml* xml = ClsXml::createNewCls();
    // Without memory the caller gets null. Otherwise the document has an empty rdf:RDF, with no
    // description or property in it.
    if (xml) {
        xml->loadXml(
            "<?xml version=\"1.0\" encoding=\"utf-8\"?><x:xmpmeta xmlns:x=\"adobe:ns:meta/\">"
            "<rdf:RDF xmlns:rdf=\"http://www.w3.org/1999/02/22-rdf-syntax-ns#\"/></x:xmpmeta>",
            true);
    }
    return xml;
}

bool ClsXmp::Append(ClsXml& xml) {
    MethodCall call(*this, "Append");
    StringBuffer text;
    // The text is made only for a verbose log, as it takes a pass through the whole document.
    if (m_log.m_verboseLogging && xml.getXml(true, text)) m_log.LogDataSb("xmpXml", text);
    // The handle may point at an inner element, but a packet is a whole document, so the root is
    // taken.
    bool ok = m_container.appendXml(xml.GetRoot());
    return call.ends(ok);
}

bool ClsXmp::RemoveEmbedded(int index) {
    MethodCall call(*this, "RemoveEmbedded");
    // The packet is marked and not taken out of the list, so get_NumEmbedded still counts it.
    return m_container.markRemoved(index, m_log);
}

bool ClsXmp::RemoveAllEmbedded() {
    MethodCall call(*this, "RemoveAllEmbedded");
    m_container.markAllRemoved();
    return true;
}

// ---- Namespaces ----

void ClsXmp::AddNsMapping(const XString& prefix, const XString& uri) {
    MethodCall call(*this, "AddNsMapping");
    m_log.LogDataX("ns", prefix);
    m_log.LogDataX("uri", uri);
    StringBuffer name(prefix.getUtf8());
    name.trim2();
    name.replaceFirstOccurance("xmlns:", "", false);
    // An earlier mapping goes first, so that a prefix has one URI and the latest counts. "
    // xmlns:dc " was cut to "dc" above.
    m_namespaces.removeAttribute(name.getString());
    m_namespaces.addAttribute2(name.getString(), name.getSize(), uri.getUtf8(), uri.getSizeUtf8());
}

void ClsXmp::RemoveNsMapping(const XString& prefix) {
    MethodCall call(*this, "RemoveNsMapping");
    m_log.LogDataX("ns", prefix);
    StringBuffer name;
    int index = m_namespaces.numAttributes();
    // Searches from the end and stops at -1 when the prefix isn't there. The index is just for the
    // log, as the removal goes by name.
    do m_namespaces.getAttributeName(--index, name);
    while (index >= 0 && !name.equals(prefix.getUtf8()));
    m_log.LogDataLong("idx", index);
    m_namespaces.removeAttribute(prefix.getUtf8());
}

// ---- Dates ----

bool ClsXmp::DateToString(const ZelvaneSysTime& date, XString& out) {
    ZelvaneSysTime utc;
    // The conversion works on a copy, so the caller's date stays as it is.
    utc.copyFrom(date);
    StringBuffer text;
    _zvDateParser::SysTimeToAtomDate(utc, text, false);
    return out.takeFromUtf8Sb(text);
}

bool ClsXmp::StringToDate(const XString& text, ZelvaneSysTime& out) {
    _zvDateParser::AtomDateToSysTime(text.getUtf8Sb(), out, nullptr);
    return true;
}
