/*
 * Keeps an XMP packet as bytes and, once asked for, as an XML document, and brings the bytes up to
 * date when the document was changed. cacheXml finds the XMP element, remembers its place, and
 * keeps a rendering of the fresh document; renderToXmpPacket compares with that rendering and
 * replaces only the element, so the wrapper and padding around it survive. XmpDealer hands the
 * items to the writers in list order, old ones separately from new ones.
 */
#include "xml/xmp/_zvXmpItem.h"

#include <algorithm>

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

// Null when there is none. What looks like one in a CDATA section or a comment is text.
static const char* skipPastEndTag(const char* p, const char* end, const StringBuffer& tag) {
    // `p` becomes null when a comment or CDATA section never closes, and the search then ends
    // without a result.
    while (p && (p = xmlFind(p, end, '<')) != end) {
        if (xmlIsAt(p, end, tag.getString())) return p + tag.getSize();
        const char* textEnd = xmlIsAt(p, end, "<![CDATA[") ? "]]>" : xmlIsAt(p, end, "<!--") ? "-->" : nullptr;
        p = textEnd ? xmlSkipPast(p, end, textEnd) : p + 1;
    }
    return nullptr;
}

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
    // A name byte right behind the match means a longer name, such as rdf:RDFx for rdf:RDF, so the
    // search goes on.
    do p = xmlSkipPast(p, end, opening.getString());
    while (p && p != end && isXmlNameByte(*p));
    if (!p) return none;

    const char* begin = p - opening.getSize();
    LogNull log;
    _zvXmlTag startTag;
    p = startTag.captureElementTag(begin, end, log);
    // An empty element ends with its start tag, and has no end tag to look for.
    return {begin, !p || startTag.m_isEmpty ? p : skipPastEndTag(p, end, closing)};
}

// ---- Packet and document ----

void _zvXmpItem::setPlace(const XmlSlice& element) {
    // Positions, not pointers, because renderToXmpPacket replaces the packet's memory. The element
    // has to lie in m_packet.
    m_xmlAt = static_cast<unsigned int>(element.begin - reinterpret_cast<const char*>(m_packet.getData2()));
    m_xmlSize = static_cast<unsigned int>(element.size());
}

bool _zvXmpItem::cacheXml(LogBase& log) {
    if (m_xml) return true;
    if (m_packet.empty()) return false;
    XmlSlice element = findElement(m_packet, "x:xmpmeta");
    const char* problem = "Failed to find </x:xmpmeta>";
    if (!element.begin) {
        // Tried only when no x:xmpmeta begins. One that begins but doesn't end is an error.
        element = findElement(m_packet, "rdf:RDF");
        problem = element.begin ? "Failed to find </rdf:RDF>" : "Failed to find start of XMP document";
    }
    if (!element.end) {
        constexpr unsigned int kShown = 2000;
        log.LogError(problem);
        if (log.m_verboseLogging) log.LogDataQP2("packet", m_packet.getData2(), std::min(m_packet.getSize(), kShown));
        return false;
    }
    setPlace(element);
    StringBuffer text;
    m_xml = element.appendTo(text) ? ClsXml::createNewCls() : nullptr;
    if (!m_xml || !m_xml->loadXml(text, true)) return false;
    LogNull quiet;
    // Rendered from the unchanged document, so that mere differences in layout from the original
    // bytes don't count as a change later.
    render(m_rendered, quiet);
    return true;
}

// With room for editors that must not change the size of the file.
static bool setEmptyPacket(DataBuffer& packet) {
    constexpr int kPaddingLines = 40, kLineLength = 100;
    bool ok = packet.appendStr(
        "<?xpacket begin='' id='W5M0MpCehiHzreSzNTczkc9d'?><x:xmpmeta xmlns:x=\"adobe:ns:meta/\">"
        "<rdf:RDF xmlns:rdf=\"http://www.w3.org/1999/02/22-rdf-syntax-ns#\"></rdf:RDF></x:xmpmeta>");
    // Adds 40 * 101 = 4040 bytes of white space.
    for (int i = 0; ok && i < kPaddingLines; ++i) ok = packet.appendCharN(' ', kLineLength) && packet.appendChar('\n');
    if (ok && packet.appendStr("<?xpacket end='w'?>")) return true;
    // Leaves the packet empty, as renderToXmpPacket takes an empty one for new.
    packet.clear();
    return false;
}

bool _zvXmpItem::render(StringBuffer& text, LogBase& log) const {
    StringBuffer tag;
    m_xml->get_Tag(tag);
    if (!tag.equals("x:xmpmeta") && !tag.equals("xmp:xmpmeta") && !tag.equals("rdf:RDF")) {
        return failWith(log, "Cannot render XMP packet, XML is missing x:xmpmeta");
    }
    if (!m_xml->getXml(true, text)) return false;
    tag.prepend("<");
    // The text goes into the middle of a packet, so nothing may stand before the root element.
    text.removeBefore(tag.getString(), false);
    return true;
}

bool _zvXmpItem::renderToXmpPacket(LogBase& log) {
    if (!m_xml) return true;
    StringBuffer text;
    if (!render(text, log)) return false;
    // An unchanged document leaves the packet as it is, byte for byte.
    if (text.equals(m_rendered)) return true;

    if (m_packet.empty()) {
        log.LogInfo("Inserting a new XMP packet...");
        if (!setEmptyPacket(m_packet)) return false;
        // With rdf:RDF as root only the inner element is replaced, and the x:xmpmeta around it
        // stays.
        setPlace(findElement(m_packet, text.beginsWith("<rdf:RDF") ? "rdf:RDF" : "x:xmpmeta"));
    }
    const char* packet = reinterpret_cast<const char*>(m_packet.getData2());
    const unsigned int behind = m_xmlAt + m_xmlSize;
    // Built aside, so a failed append leaves the packet whole. With 1000 bytes and an element of
    // 300 at 60, a text of 350 gives 60 + 350 + 640 = 1050.
    DataBuffer updated;
    if (!updated.append(packet, m_xmlAt) || !updated.append(text) ||
        !updated.append(packet + behind, m_packet.getSize() - behind)) {
        return false;
    }
    m_packet.takeData(updated);
    // The start stays the same, but the next call needs the new size, and the new text to compare
    // with.
    m_xmlSize = text.getSize();
    m_rendered.takeSb(text);
    return true;
}

// ---- Dealing ----

XmpDealer::XmpDealer(const ExtPtrArray& items) : m_items(items) {
    for (int i = 0; i < items.getSize(); ++i) {
        // Ends up one behind the last old item that is kept, or unchanged if there is none.
        if (itemAt(i)->m_inImage && !itemAt(i)->m_removed) m_endOfOld = i + 1;
    }
}

_zvXmpItem* XmpDealer::itemAt(int i) const { return static_cast<_zvXmpItem*>(m_items.elementAt(i)); }

_zvXmpItem* XmpDealer::nextOld() {
    while (m_nextOld < m_items.getSize()) {
        _zvXmpItem* item = itemAt(m_nextOld++);
        // Null can mean a removed item as well as the end of the list. Either way the caller's
        // current entry has no old packet, and a removed item is used up by the call.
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
    // Counts on a copy, so its own position doesn't move. Only new items not yet dealt are
    // counted.
    XmpDealer rest = *this;
    int count = 0;
    while (rest.nextNew()) ++count;
    return count;
}
