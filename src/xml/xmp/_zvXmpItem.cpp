#include "xml/xmp/_zvXmpItem.h"

#include <initializer_list>

#include "core/containers/ExtPtrArray.h"
#include "core/log/LogBase.h"
#include "core/log/LogNull.h"
#include "xml/ClsXml.h"
#include "xml/text/_zvXmlTag.h"
#include "xml/text/XmlMarkup.h"

_zvXmpItem::~_zvXmpItem() {
    if (m_xml) m_xml->deleteSelf();
}

// ---- Elements in a packet ----

// From the start tag to behind the end tag. `end` is null when there is no end, and `begin` too without such an
// element.
static XmlSlice findElement(const DataBuffer& packet, const char* tag) {
    const XmlSlice none{nullptr, nullptr};
    if (packet.empty()) return none;
    const char* p = reinterpret_cast<const char*>(packet.getData2());
    const char* end = p + packet.getSize();
    StringBuffer opening("<"), closing("</");
    opening.append(tag);
    closing.append2(tag, ">");
    do p = xmlSkipPast(p, end, opening.getString());
    while (p && p != end && isXmlNameByte(*p));
    if (!p) return none;

    const char* begin = p - opening.getSize();
    LogNull log;
    _zvXmlTag startTag;
    p = startTag.captureElementTag(begin, end, log);
    return {begin, !p || startTag.m_isEmpty ? p : xmlSkipPast(p, end, closing.getString())};
}

// The first of these that is there.
static XmlSlice findElement(const DataBuffer& packet, std::initializer_list<const char*> tags) {
    for (const char* tag : tags) {
        XmlSlice found = findElement(packet, tag);
        if (found.begin) return found;
    }
    return {nullptr, nullptr};
}

// ---- Packet and document ----

bool _zvXmpItem::cacheXml(LogBase& log) {
    if (m_xml) return true;
    if (m_packet.empty()) return false;
    XmlSlice element = findElement(m_packet, "x:xmpmeta");
    const char* problem = "Failed to find </x:xmpmeta>";
    if (!element.begin) {
        element = findElement(m_packet, "rdf:RDF");
        problem = element.begin ? "Failed to find </rdf:RDF>" : "Failed to find start of XMP document";
    }
    if (!element.end) {
        log.LogError(problem);
        return false;
    }
    StringBuffer text;
    m_xml = element.appendTo(text) ? ClsXml::createNewCls() : nullptr;
    return m_xml && m_xml->loadXml(text, true);
}

// With room for editors that must not change the size of the file.
static bool setEmptyPacket(DataBuffer& packet) {
    constexpr int kPaddingLines = 40, kLineLength = 100;
    bool ok = packet.appendStr(
        "<?xpacket begin='' id='W5M0MpCehiHzreSzNTczkc9d'?><x:xmpmeta xmlns:x=\"adobe:ns:meta/\">"
        "<rdf:RDF xmlns:rdf=\"http://www.w3.org/1999/02/22-rdf-syntax-ns#\"></rdf:RDF></x:xmpmeta>");
    for (int i = 0; ok && i < kPaddingLines; ++i) ok = packet.appendCharN(' ', kLineLength) && packet.appendChar('\n');
    return ok && packet.appendStr("<?xpacket end='w'?>");
}

bool _zvXmpItem::renderToXmpPacket(LogBase& log) {
    if (!m_xml) return true;
    StringBuffer tag, text;
    m_xml->get_Tag(tag);
    bool isMeta = tag.equals("x:xmpmeta") || tag.equals("xmp:xmpmeta");
    if (!isMeta && !tag.equals("rdf:RDF")) {
        log.LogError("Cannot render XMP packet, XML is missing x:xmpmeta");
        return false;
    }
    if (!m_xml->getXml(true, text)) return false;
    tag.prepend("<");
    text.removeBefore(tag.getString(), false);

    if (m_packet.empty() && !setEmptyPacket(m_packet)) return false;
    XmlSlice old = isMeta ? findElement(m_packet, {"x:xmpmeta", "xmp:xmpmeta", "x:xapmeta", "rdf:RDF"})
                          : findElement(m_packet, "rdf:RDF");
    if (!old.end) {
        log.LogError(old.begin ? "Cannot render XMP packet, old XML is missing /x:xmpmeta"
                               : "Cannot render XMP packet, old XML is missing x:xmpmeta");
        return false;
    }
    const char* packet = reinterpret_cast<const char*>(m_packet.getData2());
    DataBuffer updated;
    if (!updated.append(packet, static_cast<unsigned int>(old.begin - packet)) || !updated.append(text) ||
        !updated.append(old.end, static_cast<unsigned int>(packet + m_packet.getSize() - old.end))) {
        return false;
    }
    m_packet.takeData(updated);
    return true;
}

// ---- Dealing ----

XmpDealer::XmpDealer(const ExtPtrArray& items) : m_items(items) {
    for (int i = 0; i < items.getSize(); ++i) {
        if (itemAt(i)->m_inImage && !itemAt(i)->m_removed) m_endOfOld = i + 1;
    }
}

_zvXmpItem* XmpDealer::itemAt(int i) const { return static_cast<_zvXmpItem*>(m_items.elementAt(i)); }

_zvXmpItem* XmpDealer::nextOld() {
    while (m_nextOld < m_items.getSize()) {
        _zvXmpItem* item = itemAt(m_nextOld++);
        if (item->m_inImage) return item->m_removed ? nullptr : item;
    }
    return nullptr;
}

_zvXmpItem* XmpDealer::nextNew() {
    while (m_nextNew < m_items.getSize()) {
        _zvXmpItem* item = itemAt(m_nextNew++);
        if (!item->m_inImage && !item->m_removed) return item;
    }
    return nullptr;
}

int XmpDealer::numNew() const {
    XmpDealer rest = *this;
    int count = 0;
    while (rest.nextNew()) ++count;
    return count;
}
