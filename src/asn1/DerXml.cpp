/*
 * Turns DER into XML text, and XML back into DER. On the way to XML, DerReader drives a
 * DerXmlWriter, which appends each element to the output as it arrives, while a string in pieces
 * is first gathered by a DerItemBuilder and then written as one item. On the way back, the XML
 * becomes an Asn1 tree, which is encoded and released.
 */
#include <cstring>
#include <memory>

#include "asn1/Asn1.h"
#include "asn1/AsnItem.h"
#include "asn1/Der.h"
#include "asn1/DerReader.h"
#include "core/buffers/DataBuffer.h"
#include "core/containers/ExtPtrArray.h"
#include "core/log/LogBase.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "core/text/CodePages.h"
#include "core/text/EncodingConvert.h"
#include "xml/tree/TreeNode.h"

// ---- DER to XML ----

// Writes the text as the elements come. Only strings in pieces are collected first.
class DerXmlWriter : public DerTarget {
  public:
    DerXmlWriter(StringBuffer& out, ExtPtrArray* extData) : m_out(out), m_extData(extData), m_pieces(m_items, true) {
        m_items.m_ownsObjects = true;
    }

    bool add(AsnItem& item) override {
        // Pieces of an open string aren't counted or written one by one; close() does both once
        // for the whole string.
        if (m_pieces.isOpen()) return m_pieces.add(item);
        return countTop() && item.toXmlUtf8(m_out, m_extData);
    }
    bool open(const BerHeader& header) override {
        const bool isString = header.tag == Asn1::kOctetString || !AsnItem::hasXmlParts(header.asnClass, header.tag);
        if (m_pieces.isOpen() || isString) return m_pieces.open(header);
        // Has to come before m_depth grows, since countTop() counts only while the depth is zero.
        if (!countTop()) return false;
        // No more than Asn1::kMostLevels elements may be open at once, the size of m_open.
        m_open[m_depth++] = {header.asnClass, header.tag};
        return AsnItem::openXml(m_out, header.asnClass, header.tag);
    }
    bool close() override;
    // False when there was nothing. Several elements become the parts of one sequence.
    bool finish() { return m_count > 0 && (m_count == 1 || m_out.append("</sequence>")); }

  private:
    // With a single element nothing is wrapped. At the second one m_count goes from 1 to 2, and
    // "<sequence>" is put in front of the text written so far; finish() adds the end tag.
    bool countTop() { return m_depth || ++m_count != 2 || m_out.prepend("<sequence>"); }

    StringBuffer& m_out;
    ExtPtrArray* m_extData;
    // Declared before m_pieces, which gets a reference to it in the constructor.
    ExtPtrArray m_items;
    DerItemBuilder m_pieces;
    struct {
        int asnClass;
        unsigned int tag;
    } m_open[Asn1::kMostLevels];
    int m_depth = 0, m_count = 0;
};

bool DerXmlWriter::close() {
    if (!m_pieces.isOpen()) {
        --m_depth;
        return AsnItem::closeXml(m_out, m_open[m_depth].asnClass, m_open[m_depth].tag);
    }
    if (!m_pieces.close()) return false;
    // Only an inner piece has ended; the string around it goes on.
    if (m_pieces.isOpen()) return true;
    // The finished string leaves the list here and is freed once it is written.
    const std::unique_ptr<AsnItem> item(static_cast<AsnItem*>(m_items.pop()));
    return countTop() && item->toXmlUtf8(m_out, m_extData);
}

bool Der::der_to_xml(const DataBuffer& der, bool failOnBadHeader, bool firstOnly, StringBuffer& out,
                     ExtPtrArray* extData, LogBase& log) {
    LogContextExitor context(log, "der_to_xml");
    out.clear();
    if (der.empty()) return failWith(log, "Failed to decode DER -- number of bytes in DER is zero.");
    // A guess at the room needed, 2000 bytes for 1000 of DER; the limit keeps the doubling within
    // 32 bits.
    if (!extData && der.getSize() < UINT32_MAX / 2) out.expectNumBytes(2 * der.getSize());
    DerXmlWriter writer(out, extData);
    unsigned int consumed;
    if (!DerReader(writer, failOnBadHeader, log)
             .decode_sequence_flexi(der.getData2(), der.getSize(), firstOnly, consumed)) {
        out.clear();
        return false;
    }
    // Reading may succeed without a single element, as damage is no failure, so that case is
    // caught here.
    if (writer.finish()) return true;
    return failWith(log, "DER contains no ASN.1 nodes.");
}

// ---- XML to DER ----

static bool encode(Asn1* node, DataBuffer& out, LogBase& log) {
    out.clear();
    if (!node) return failWith(log, "Failed to convert XML to DER.");
    const bool ok = node->EncodeToDer(out, false, log);
    // The node's reference is given up whether or not the encoding worked.
    node->decRefCount();
    return ok;
}

bool Der::xml_to_der(const TreeNode& element, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "xml_to_der");
    return encode(Asn1::xml_to_asn(element, log), out, log);
}

bool Der::xmlStrToDer(const StringBuffer& xml, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "xml_to_der");
    return encode(Asn1::xmlStr_to_asn(xml, log), out, log);
}

bool Der::getBmpString(const TreeNode& element, StringBuffer& out) {
    constexpr int kUtf16BigEndian = 1201;
    out.clear();
    const char* tag = element.attributeValue("tag");
    // A BMPString has no element name of its own: it comes as "universal" with tag 30 and its
    // UTF-16 octets in base64.
    if (strcmp(element.getTag(), "universal") != 0 || !tag || strcmp(tag, "30") != 0) return false;
    DataBuffer units, utf8;
    LogNull log;
    element.decodeContentBase64(units);
    EncodingConvert converter;
    converter.m_copyPdf = false;
    converter.EncConvert(kUtf16BigEndian, kUtf8, units.getData2(), units.getSize(), utf8, log);
    return out.append(utf8);
}
