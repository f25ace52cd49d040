/*
 * Turns the XML form of ASN.1 into DER, and reads one BMPString element as UTF-8. Both converters
 * parse into a tree of Asn1 nodes and pass it to one helper, which encodes it.
 */
#include <cstring>

#include "core/buffers/DataBuffer.h"
#include "core/codings/ContentCoding.h"
#include "core/log/LogBase.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "pki/Asn1.h"
#include "pki/Der.h"
#include "text/EncodingConvert.h"
#include "xml/TreeNode.h"

// Takes over the caller's reference to `node`, so a freshly parsed tree can be passed straight in.
// Null means that parsing failed; `out` is then left empty.
static bool encode(Asn1* node, DataBuffer& out, LogBase& log) {
    out.clear();
    if (!node) {
        log.LogError("Failed to convert XML to DER.");
        return false;
    }
    const bool ok = node->EncodeToDer(out, false, log);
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
    constexpr int kUtf16BigEndian = 1201, kUtf8 = 65001;
    out.clear();
    const char* tag = element.attributeValue("tag");
    // Universal tag 30 is BMPString, whose content is UTF-16 big-endian: "AEE=" decodes to 00 41
    // and gives "A".
    if (strcmp(element.getTag(), "universal") != 0 || !tag || strcmp(tag, "30") != 0) return false;
    DataBuffer units, utf8;
    LogNull log;
    ContentCoding::decodeBase64ToDb(element.getContentPtr(), element.getContentSize(), units);
    EncodingConvert converter;
    converter.m_copyPdf = false;
    converter.EncConvert(kUtf16BigEndian, kUtf8, units.getData2(), units.getSize(), utf8, log);
    return out.append(utf8);
}
