#include <cstring>
#include <new>

#include "asn1/Asn1.h"
#include "asn1/AsnItem.h"
#include "asn1/OidText.h"
#include "core/buffers/DataBuffer.h"
#include "core/codings/ContentCoding.h"
#include "core/containers/ExtPtrArray.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"

// Text with the three characters escaped that XML needs. A zero byte would end it for the parser, and hide what follows
// from whoever checks a name: those at the end are dropped, others become the replacement character.
static bool appendText(StringBuffer& out, const unsigned char* text, unsigned int n) {
    while (n && text[n - 1] == 0) --n;
    if (!n) return true;
    auto isPlain = [](unsigned char c) { return c && c != '&' && c != '<' && c != '>'; };
    for (unsigned int i = 0; i < n;) {
        const unsigned int start = i;
        while (i < n && isPlain(text[i])) ++i;
        if (i > start && !out.appendN(reinterpret_cast<const char*>(text) + start, i - start)) return false;
        if (i == n) break;
        const unsigned char c = text[i++];
        if (!out.append(c == '&' ? "&amp;" : c == '<' ? "&lt;" : c == '>' ? "&gt;" : "\xEF\xBF\xBD")) return false;
    }
    return true;
}

static bool appendAnsiText(StringBuffer& out, const unsigned char* text, unsigned int n) {
    DataBuffer utf8;
    XString::ansiToUtf8DbN(reinterpret_cast<const char*>(text), n, utf8);
    return appendText(out, utf8.getData2(), utf8.getSize());
}

// Lines of so many characters with CR LF between them.
static bool appendBase64Lines(StringBuffer& out, const unsigned char* octets, unsigned int n, unsigned int perLine) {
    const unsigned int octetsPerLine = perLine / 4 * 3;
    for (unsigned int i = 0; i < n; i += octetsPerLine) {
        const unsigned int part = n - i < octetsPerLine ? n - i : octetsPerLine;
        if ((i && !out.append("\r\n")) || !ContentCoding::encodeBase64_noCrLf(octets + i, part, out)) return false;
    }
    return true;
}

static constexpr unsigned int kLargest = 256;  // what the text holds when there is a place for larger ones

static bool moveOut(const unsigned char* octets, unsigned int n, ExtPtrArray& extData, StringBuffer& out) {
    DataBuffer* copy = DataBuffer::createNewObject();
    if (!copy) return false;
    copy->m_secure = true;
    if (copy->append(octets, n) && extData.appendPtr(copy)) return out.append(extData.getSize() - 1);
    ZelvaneObject::deleteObject(copy);
    return false;
}

// Null for types that have no element of their own.
static const char* elementName(unsigned int tag) {
    switch (tag) {
        case Asn1::kBoolean:
            return "bool";
        case Asn1::kInteger:
            return "int";
        case Asn1::kBitString:
            return "bits";
        case Asn1::kOctetString:
            return "octets";
        case Asn1::kNull:
            return "null";
        case Asn1::kOid:
            return "oid";
        case Asn1::kUtf8String:
            return "utf8";
        case Asn1::kRelativeOid:
            return "relativeOid";
        case Asn1::kSequence:
            return "sequence";
        case Asn1::kSet:
            return "set";
        case Asn1::kPrintableString:
            return "printable";
        case Asn1::kT61String:
            return "t61";
        case Asn1::kIa5String:
            return "ia5";
        case Asn1::kUtcTime:
            return "utctime";
        default:
            return nullptr;
    }
}

// ---- Constructed items ----

static const char* const kClasses[] = {"universal", "application", "contextSpecific", "private"};

// <contextSpecific tag="0" constructed="1"
static bool openGeneral(StringBuffer& out, int asnClass, unsigned int tag, bool constructed) {
    return out.appendChar('<') && out.append2(kClasses[asnClass], " tag=\"") && out.append(tag) &&
           out.append2("\" constructed=\"", constructed ? "1\"" : "0\"");
}

bool AsnItem::hasXmlParts(int asnClass, unsigned int tag) {
    return asnClass || !elementName(tag) || tag == Asn1::kSequence || tag == Asn1::kSet;
}

bool AsnItem::openXml(StringBuffer& out, int asnClass, unsigned int tag) {
    if (!asnClass && tag == Asn1::kSequence) return out.append("<sequence>");
    if (!asnClass && tag == Asn1::kSet) return out.append("<set>");
    return openGeneral(out, asnClass, tag, true) && out.appendChar('>');
}

bool AsnItem::closeXml(StringBuffer& out, int asnClass, unsigned int tag) {
    if (!asnClass && tag == Asn1::kSequence) return out.append("</sequence>");
    if (!asnClass && tag == Asn1::kSet) return out.append("</set>");
    return out.append3("</", kClasses[asnClass], ">");
}

// ---- Primitive items ----

// Lines are shorter here than in octet strings, and the last one ends, too: applications have stored this text.
bool AsnItem::generalToXml(StringBuffer& out, ExtPtrArray* extData) const {
    if (!openGeneral(out, m_class, m_tag, false)) return false;
    if (!m_size) return out.append(" />");
    if (extData && m_size > kLargest) {
        if (!out.append(" src=\"ext\">") || !moveOut(m_octets, m_size, *extData, out)) return false;
    } else if (!out.appendChar('>') || !appendBase64Lines(out, m_octets, m_size, 80) || !out.append("\r\n")) {
        return false;
    }
    return out.append3("</", kClasses[m_class], ">");
}

bool AsnItem::contentToXml(StringBuffer& out) const {
    const unsigned char* octets = get_uc();
    const unsigned int n = getOctetCount();
    switch (m_tag) {
        case Asn1::kBoolean:
            return out.appendChar(get_boolVal() ? '1' : '0');
        case Asn1::kInteger:
            return n ? out.appendHexDataNoWS(octets, n, false) : out.append("00");
        case Asn1::kOctetString:
            return appendBase64Lines(out, octets, n, 512);
        case Asn1::kOid:
        case Asn1::kRelativeOid:
            oidOctetsToText(octets, n, m_tag == Asn1::kRelativeOid, out);
            return true;
        case Asn1::kT61String:
            return appendAnsiText(out, octets, n);
        default:
            return appendText(out, octets, n);
    }
}

// <bits n="12">ABC0</bits>
static bool appendBitsElement(StringBuffer& out, const unsigned char* octets, unsigned int n, unsigned int count) {
    if (!out.append("<bits n=\"") || !out.append(count)) return false;
    if (!count) return out.append("\" />");
    const auto last = static_cast<unsigned char>(octets[n - 1] & 0xFF << (8 * n - count));
    return out.append("\">") && out.appendHexDataNoWS(octets, n - 1, false) && out.appendHexDataNoWS(&last, 1, false) &&
           out.append("</bits>");
}

bool AsnItem::toXmlUtf8(StringBuffer& out, ExtPtrArray* extData) const {
    if (m_constructed && hasXmlParts(m_class, m_tag)) {
        bool ok = openXml(out, m_class, m_tag);
        for (int i = 0; ok && i < m_parts->getSize(); ++i) ok = getSubItem_doNotDelete(i)->toXmlUtf8(out, extData);
        return ok && closeXml(out, m_class, m_tag);
    }
    const char* name = m_class ? nullptr : elementName(m_tag);
    if (!name) return generalToXml(out, extData);
    const unsigned char* octets = get_uc();
    const unsigned int n = getOctetCount();
    if (m_tag == Asn1::kNull) return out.append("<null />");
    if (m_tag == Asn1::kBitString) return appendBitsElement(out, octets, n, getDataCount());
    if (m_tag == Asn1::kOctetString && extData && n > kLargest)
        return out.append2("<octets src=\"ext\"", m_fromConstructed ? " fromConstructed=\"1\">" : ">") &&
               moveOut(octets, n, *extData, out) && out.append("</octets>");
    return out.append3("<", name, ">") && contentToXml(out) && out.append3("</", name, ">");
}

void AsnItem::outlineToXml(StringBuffer& out) const {
    const char* name = m_class ? nullptr : elementName(m_tag);
    StringBuffer tag(name ? name : "element");
    out.append2("<", tag.getString());
    if (!name) {
        out.append(" tag=\"");
        out.append(m_tag);
        out.append("\"");
    }
    if (!m_constructed && (name && m_tag == Asn1::kOid)) {
        out.append(">");
        oidOctetsToText(m_octets, m_size, false, out);
    } else if (!m_constructed) {
        out.append(" length=\"");
        out.append(m_size);
        out.append("\" />");
        return;
    } else {
        out.append(">");
        for (int i = 0; i < m_parts->getSize(); ++i) getSubItem_doNotDelete(i)->outlineToXml(out);
    }
    out.append3("</", tag.getString(), ">");
}
