/*
 * Gives callers a handle on one node of an Asn1 tree, to load, inspect, extend and encode it.
 * m_node holds a counted reference: hold() takes over a new one and lets the old one go, and
 * handles on parts share the nodes of the tree instead of copying them. Loading replaces the node,
 * appending puts parts under it, and the output methods go through appendDer. An object without a
 * node is valid, and methods that need one create it or report failure.
 */
#include "asn1/ClsAsn.h"

#include <algorithm>
#include <new>
#include <utility>

#include "asn1/Asn1Build.h"
#include "asn1/Asn1Owner.h"
#include "asn1/Der.h"
#include "core/base/MethodCall.h"
#include "core/codings/_clsEncode.h"
#include "core/text/_zvUtf.h"
#include "objects/ClsBinData.h"

namespace {

// `name` is what AppendString accepts, without regard to case; `charset` serves get_ContentStr
// alone, as writing goes through textToContent.
constexpr struct StringType {
    const char* name;
    unsigned int tag;
    const char* charset;
} kStringTypes[] = {{"ia5", Asn1::kIa5String, "utf-8"},         {"printable", Asn1::kPrintableString, "utf-8"},
                    {"utf8", Asn1::kUtf8String, "utf-8"},       {"t61", Asn1::kT61String, "x-cp20261"},
                    {"visible", Asn1::kVisibleString, "utf-8"}, {"numeric", Asn1::kNumericString, "utf-8"},
                    {"bmp", Asn1::kBmpString, "utf-16be"},      {"universal", Asn1::kUniversalString, "utf-32be"}};

// A BMPString has no characters above U+FFFF.
bool hasSurrogate(const DataBuffer& utf16Be) {
    // Looks at the high octet of each two-octet unit. Surrogates have D8 to DF there, which the
    // mask reduces to D8: U+1F600 is D8 3D DE 00.
    for (unsigned int i = 0; i < utf16Be.getSize(); i += 2)
        if ((utf16Be.byteAt(i) & 0xF8) == 0xD8) return true;
    return false;
}

// The content that a node with this tag has for a text; UTF-8 in what is no string. False when characters that the type
// lacks had to be left out.
bool textToContent(unsigned int tag, const XString& text, DataBuffer& out) {
    StringBuffer kept;
    // Appends what could be kept even when something was lost, and reports the loss afterwards.
    // put_ContentStr uses the shortened text, AppendString refuses it.
    const auto take = [&](bool isWhole) { return out.append(kept) && isWhole; };
    switch (tag) {
        case Asn1::kIa5String:
            return take(Asn1::utf8_to_ia5(text.getUtf8(), kept));
        case Asn1::kPrintableString:
            return take(Asn1::utf8_to_printable(text.getUtf8(), kept));
        case Asn1::kVisibleString:
            return take(Asn1::utf8_to_visible(text.getUtf8(), kept));
        case Asn1::kNumericString:
            return take(Asn1::utf8_to_numeric(text.getUtf8(), kept));
        case Asn1::kT61String:
            return Asn1::utf8_to_t61(text.getUtf8(), out);
        case Asn1::kBmpString:
            return text.getConverted("utf-16be", out) && !hasSurrogate(out);
        case Asn1::kUniversalString:
            return text.getConverted("utf-32be", out);
        default:
            return out.append(text.getUtf8Sb());
    }
}

bool decode(const XString& encoded, const XString& encoding, DataBuffer& out, LogBase& log) {
    // Empty input is empty output and a success, before the encoding is looked at.
    return encoded.isEmpty() || _clsEncode(encoding).decodeBinary(encoded, out, false, log) ||
           failWith(log, "Failed to decode input.");
}

}  // namespace

ClsAsn* ClsAsn::createNewCls() { return new (std::nothrow) ClsAsn; }

// m_node has its new value before the old reference is let go at the end of the statement's scope.
// The reference in `node` belongs to this object from here on; null empties it.
void ClsAsn::hold(Asn1* node) { const Asn1Owner old(std::exchange(m_node, node)); }

void ClsAsn::dotNetDispose() {
    CritSecExitor lock(this);
    hold(nullptr);
}

// An empty object becomes a SEQUENCE, so that parts can be appended without further preparation.
// put_ContentStr and SetEncodedContent choose a UTF8String and an OCTET STRING instead.
bool ClsAsn::ensureDefault() {
    if (!m_node) hold(Asn1::newSequence());
    return m_node != nullptr;
}

// A context-specific [3] is no BIT STRING, and [6] no identifier.
bool ClsAsn::isUniversal(unsigned int tag) const {
    return m_node && m_node->getClass() == Asn1::kUniversal && m_node->getTag() == tag;
}

// ---- The node ----

void ClsAsn::get_Tag(XString& out) {
    CritSecExitor lock(this);
    // Reading the tag gives an empty object its default SEQUENCE, so "empty" appears just when
    // that can't be made. get_TagValue changes nothing and gives 0.
    out.setFromUtf8(ensureDefault() ? Asn1::getTagString(m_node->getTag()) : "empty");
}

int ClsAsn::get_TagValue() const {
    CritSecExitor lock(this);
    return m_node ? static_cast<int>(m_node->getTag()) : 0;
}

bool ClsAsn::get_Constructed() const {
    CritSecExitor lock(this);
    return m_node && m_node->isConstructed();
}

bool ClsAsn::get_BoolValue() const {
    CritSecExitor lock(this);
    return m_node && m_node->asnBoolValue();
}

void ClsAsn::put_BoolValue(bool value) {
    CritSecExitor lock(this);
    if (ensureDefault()) m_node->setAsnBoolValue(value);
}

int ClsAsn::get_IntValue() const {
    CritSecExitor lock(this);
    DataBuffer octets;
    if (!isUniversal(Asn1::kInteger) || !m_node->getAsnContent(octets)) return 0;
    // Starting from -1 extends the sign of a negative number: FF 7F goes from -1 to -1 * 256 + 255
    // = -1, then to -1 * 256 + 127 = -129.
    int64_t value = octets.firstByte() & 0x80 ? -1 : 0;
    for (unsigned int i = 0; i < octets.getSize(); ++i) {
        value = value * 256 + octets.byteAt(i);
        // Tested in each round, which also keeps the 64-bit value from overflowing. A number that
        // doesn't fit gives 0, as does a node that is no INTEGER.
        if (value < INT32_MIN || value > INT32_MAX) return 0;
    }
    return static_cast<int>(value);
}

void ClsAsn::put_IntValue(int value) {
    CritSecExitor lock(this);
    if (ensureDefault()) m_node->setAsnIntValue(value);
}

void ClsAsn::get_ContentStr(XString& out) const {
    CritSecExitor lock(this);
    out.clear();
    if (isUniversal(Asn1::kOid)) {
        m_node->GetOid(out.getUtf8Sb_rw());
        return;
    }
    const char* charset = "utf-8";
    for (const StringType& type : kStringTypes) {
        // The class counts too: a context-specific [30] is read as UTF-8, not as a BMPString.
        if (isUniversal(type.tag)) charset = type.charset;
    }
    DataBuffer content;
    if (m_node && m_node->getAsnContent(content)) out.appendFromEncodingDb(content, charset);
}

void ClsAsn::put_ContentStr(const XString& text) {
    CritSecExitor lock(this);
    // With no node yet, the text decides the type. A constructed node is left as it is, since its
    // content is its parts.
    if (!m_node) return hold(Asn1::newAsnString(Asn1::kUtf8String, text.getUtf8()));
    if (m_node->isConstructed()) return;
    if (isUniversal(Asn1::kOid)) {
        m_node->setOid(text.getUtf8());
        return;
    }
    DataBuffer content;
    // Tag 0 leads to the default case, plain UTF-8, for classes whose numbers name no string type.
    // The result isn't needed: characters that the type lacks are left out and the rest is stored.
    textToContent(m_node->getClass() == Asn1::kUniversal ? m_node->getTag() : 0, text, content);
    if (!content.isIncomplete()) m_node->replaceAsnContent(content.getData2(), content.getSize());
}

bool ClsAsn::GetEncodedContent(const XString& encoding, XString& out) {
    MethodCall call(*this, "GetEncodedContent");
    out.clear();
    // An object without a node has empty content, which is no error.
    if (!m_node) return call.ends(true);
    SecretBytes content;
    m_node->getAsnContent(content);
    // Drops the count of unused bits, so callers see the bits alone. SetEncodedContent puts a
    // count of 0 in front again, which means that what it stores is whole octets.
    if (isUniversal(Asn1::kBitString)) content.removeHead(1);
    return call.ends(!content.isIncomplete() && _clsEncode(encoding).encodeBinary(content, out, false, m_log));
}

bool ClsAsn::SetEncodedContent(const XString& encoded, const XString& encoding) {
    MethodCall call(*this, "SetEncodedContent");
    SecretBytes content;
    // Decoding comes before the node is touched, so bad input leaves the old content in place.
    if (!decode(encoded, encoding, content, m_log)) return call.ends(false);
    if (!m_node) hold(Asn1::newOctetString(nullptr, 0));
    if (!m_node || m_node->isConstructed()) return call.ends(failWith(m_log, "Only a primitive item has content."));
    const unsigned char unusedBits = 0;
    if (isUniversal(Asn1::kBitString) && !content.prepend(&unusedBits, 1)) return call.ends(false);
    m_node->replaceAsnContent(content.getData2(), content.getSize());
    // The size shows whether the node took the content over.
    return call.ends(m_node->getContentSize() == content.getSize());
}

// ---- Its parts ----

int ClsAsn::get_NumSubItems() const {
    CritSecExitor lock(this);
    // get_Constructed takes the same lock again, so the lock must allow its owner to enter twice.
    // It also covers the case without a node.
    return get_Constructed() ? m_node->numAsnParts() : 0;
}

// Under the node's lock, since another handle may delete the part.
Asn1* ClsAsn::sharePart(int index) const {
    if (!get_Constructed()) return nullptr;
    CritSecExitor lock(m_node);
    Asn1* part = m_node->getAsnPart(index);
    // This reference is the caller's, who passes it on to hold(). It keeps the part alive even
    // after its parent has dropped it.
    if (part) part->incRefCount();
    return part;
}

ClsAsn* ClsAsn::newHandleOn(int index) const {
    ClsAsn* handle = createNewCls();
    // sharePart is called once there is a handle to receive its reference; otherwise the reference
    // would be lost. The new handle stands for the same node, so changes through it show up in
    // this tree.
    if (handle) handle->hold(sharePart(index));
    return keptIf(handle && handle->m_node, handle);
}

// Makes this object stand for its own last part. The part has its extra reference before hold()
// lets the parent go, so it survives that. The parent lives on if something else holds it, so a
// caller who needs the whole tree later must have another handle on it.
bool ClsAsn::moveToLastPart() {
    Asn1* part = sharePart(get_NumSubItems() - 1);
    if (part) hold(part);
    return part != nullptr;
}

ClsAsn* ClsAsn::GetSubItem(int index) {
    MethodCall call(*this, "GetSubItem");
    ClsAsn* const item = newHandleOn(index);
    if (!item) notFoundAt(m_log, "item", index);
    return item;
}

ClsAsn* ClsAsn::GetLastSubItem() {
    MethodCall call(*this, "GetLastSubItem");
    ClsAsn* const item = newHandleOn(get_NumSubItems() - 1);
    if (!item) m_log.LogError("There are no items in this one.");
    return item;
}

bool ClsAsn::DeleteSubItem(int index) {
    MethodCall call(*this, "DeleteSubItem");
    // Handles that were given out for this part before keep their node, as they have their own
    // references.
    return (get_Constructed() && m_node->deletePart(index)) || notFoundAt(m_log, "item", index);
}

// ---- Appending ----

bool ClsAsn::append(Asn1* part) {
    ensureDefault();
    return appendOrRelease(m_node, part);
}

bool ClsAsn::AppendNull() {
    MethodCall call(*this, "AppendNull");
    return append(Asn1::newNull());
}

bool ClsAsn::AppendBool(bool value) {
    MethodCall call(*this, "AppendBool");
    return append(Asn1::newBoolean(value));
}

bool ClsAsn::AppendInt(int value) {
    MethodCall call(*this, "AppendInt");
    return append(Asn1::newInteger(value));
}

bool ClsAsn::AppendBigInt(const XString& encoded, const XString& encoding) {
    MethodCall call(*this, "AppendBigInt");
    SecretBytes bytes;
    if (!ensureDefault() || !decode(encoded, encoding, bytes, m_log)) return false;
    // No bytes is a success that appends nothing, though ensureDefault has by then turned an empty
    // object into a SEQUENCE.
    return bytes.empty() || append(Asn1::newUnsignedInteger2(bytes.getData2(), bytes.getSize()));
}

bool ClsAsn::AppendBits(const XString& encoded, const XString& encoding) {
    MethodCall call(*this, "AppendBits");
    SecretBytes bytes;
    return decode(encoded, encoding, bytes, m_log) && append(Asn1::newBitString(bytes.getDataSafe4(), bytes.getSize()));
}

bool ClsAsn::AppendOctets(const XString& encoded, const XString& encoding) {
    MethodCall call(*this, "AppendOctets");
    SecretBytes bytes;
    return decode(encoded, encoding, bytes, m_log) && append(octetsOf(bytes));
}

bool ClsAsn::AppendOid(const XString& oid) {
    MethodCall call(*this, "AppendOid");
    return append(Asn1::newOid(oid.getUtf8())) || failWith(m_log, "This is no object identifier.");
}

bool ClsAsn::AppendString(const XString& stringType, const XString& text) {
    MethodCall call(*this, "AppendString");
    StringBuffer name(stringType.getUtf8());
    name.trim2();
    for (const StringType& type : kStringTypes) {
        if (!name.equalsIgnoreCase(type.name)) continue;
        DataBuffer content;
        // The append is reached if the text fits its type as a whole; "é" in a "printable" string
        // ends with the error and leaves the node without a new part.
        return (textToContent(type.tag, text, content) ||
                failWith(m_log, "The text has characters that its type can't hold.")) &&
               append(Asn1::newUniversal(type.tag, true, content.getData2(), content.getSize()));
    }
    return failWith(m_log, "Unknown string type.");
}

bool ClsAsn::AppendTime(const XString& timeType, const XString& dateTime) {
    MethodCall call(*this, "AppendTime");
    StringBuffer type(timeType.getUtf8()), value(dateTime.getUtf8());
    type.trim2();
    value.trim2();
    m_log.LogDataSb("type", type);
    m_log.LogDataSb("value", value);
    // Type names other than this one lead to a UTCTime.
    if (type.equalsIgnoreCase("generalized")) return failWith(m_log, "GeneralizedTime not yet supported.");
    return append(Asn1::newUtcTime2(value.getString()));
}

// Asked before the cast to unsigned, which would turn -1 into 4294967295.
static bool isTag(int tag, LogBase& log) { return tag >= 0 || failWith(log, "The number of a tag isn't negative."); }

bool ClsAsn::AppendContextConstructed(int tag) {
    MethodCall call(*this, "AppendContextConstructed");
    return isTag(tag, m_log) && append(Asn1::newContextSpecificContructed(static_cast<unsigned int>(tag)));
}

bool ClsAsn::AppendContextPrimitive(int tag, const XString& encoded, const XString& encoding) {
    MethodCall call(*this, "AppendContextPrimitive");
    SecretBytes bytes;
    if (!isTag(tag, m_log) || !decode(encoded, encoding, bytes, m_log)) return false;
    // Made without content and filled afterwards by pointer and size, so that zero octets in the
    // bytes count like others. append() gets the part even if it is null.
    Asn1* part = Asn1::newContextSpecificPrimitive(static_cast<unsigned int>(tag), nullptr);
    if (part) part->replaceAsnContent(bytes.getData2(), bytes.getSize());
    return append(part);
}

bool ClsAsn::AppendSequence() {
    MethodCall call(*this, "AppendSequence");
    return append(Asn1::newSequence());
}

ClsAsn* ClsAsn::AppendSequenceR() {
    MethodCall call(*this, "AppendSequenceR");
    // Of the three forms, AppendSequence leaves this object where it is, this one returns a handle
    // on the new part, and AppendSequence2 moves this object to it. The new part is found as the
    // last one. The methods for sets work alike.
    return append(Asn1::newSequence()) ? newHandleOn(get_NumSubItems() - 1) : nullptr;
}

bool ClsAsn::AppendSequence2() {
    MethodCall call(*this, "AppendSequence2");
    return append(Asn1::newSequence()) && moveToLastPart();
}

bool ClsAsn::AppendSet() {
    MethodCall call(*this, "AppendSet");
    return append(Asn1::newSet());
}

ClsAsn* ClsAsn::AppendSetR() {
    MethodCall call(*this, "AppendSetR");
    return append(Asn1::newSet()) ? newHandleOn(get_NumSubItems() - 1) : nullptr;
}

bool ClsAsn::AppendSet2() {
    MethodCall call(*this, "AppendSet2");
    return append(Asn1::newSet()) && moveToLastPart();
}

// ---- Loading ----

// A letter is an identifier too, and the next one a length: what tells text from an item is that it goes on as text.
static bool isText(const DataBuffer& data) {
    const unsigned char* const begin = data.getData2();
    // Octets from 80 up pass here and are left to the UTF-8 check. Control characters other than
    // tab to carriage return rule text out.
    const auto isTextByte = [](unsigned char c) { return c >= ' ' || (c >= '\t' && c <= '\r'); };
    return std::all_of(begin, begin + data.getSize(), isTextByte) && _zvUtf::isWellFormedUtf8(begin, data.getSize());
}

bool ClsAsn::load(const DataBuffer& der) {
    m_log.LogDataUint32("numBytesIn", der.getSize());
    // The old node goes first, so a failed load leaves the object empty and not with stale data.
    hold(nullptr);
    if (der.beginsWith("-----BEGIN ", 11)) return failWith(m_log, "This is PEM, not DER.");
    unsigned int consumed = 0;
    hold(Asn1::DecodeWholeToAsn(der.getData2(), der.getSize(), consumed, m_log));
    m_log.LogDataUint32("numBytesConsumed", consumed);
    // Octets behind the element are tolerated unless the whole input reads as text. Two zero
    // octets after the DER are accepted, as zero is no text byte. A text that starts with "0 "
    // looks like a SEQUENCE of 32 octets, and is refused if it goes on behind them.
    if (!m_node || consumed == der.getSize() || !isText(der)) return m_node != nullptr;
    hold(nullptr);
    return failWith(m_log, "This is text, not DER.");
}

bool ClsAsn::LoadBinary(const DataBuffer& der) {
    MethodCall call(*this, "LoadBinary");
    return call.ends(load(der));
}

bool ClsAsn::LoadBd(const ClsBinData& der) {
    MethodCall call(*this, "LoadBd");
    return call.ends(load(der.m_data));
}

bool ClsAsn::LoadEncoded(const XString& encoded, const XString& encoding) {
    MethodCall call(*this, "LoadEncoded");
    m_log.LogDataX("encoding", encoding);
    // Done here as well as in load(), which isn't reached when decoding fails. LoadBinaryFile does
    // the same for a file that can't be read.
    hold(nullptr);
    SecretBytes der;
    return call.ends(decode(encoded, encoding, der, m_log) && load(der));
}

bool ClsAsn::LoadBinaryFile(const XString& path) {
    MethodCall call(*this, "LoadBinaryFile");
    m_log.LogDataX("path", path);
    hold(nullptr);
    SecretBytes der;
    const bool isRead = der.loadFileX(path, m_log) || failWith(m_log, "Failed to load ASN.1 from file");
    return call.endsFile(path, isRead && load(der));
}

bool ClsAsn::LoadAsnXml(const XString& xml) {
    MethodCall call(*this, "LoadAsnXml");
    // XML that can't be parsed gives null, which empties the object.
    hold(Asn1::xmlStr_to_asn(xml.getUtf8Sb(), m_log));
    return call.ends(m_node != nullptr);
}

// ---- Writing ----

bool ClsAsn::appendDer(DataBuffer& out) {
    // The one way out for the output methods, and the place where a missing node is reported.
    return m_node ? m_node->EncodeToDer(out, false, m_log) : failWith(m_log, "There is no ASN.1 item in this object.");
}

bool ClsAsn::GetBinaryDer(DataBuffer& out) {
    MethodCall call(*this, "GetBinaryDer");
    out.clear();
    return call.ends(appendDer(out));
}

bool ClsAsn::WriteBd(ClsBinData& out) {
    MethodCall call(*this, "WriteBd");
    // `out` isn't cleared first, unlike in GetBinaryDer.
    return call.ends(appendDer(out.m_data));
}

bool ClsAsn::GetEncodedDer(const XString& encoding, XString& out) {
    MethodCall call(*this, "GetEncodedDer");
    out.clear();
    SecretBytes der;
    return call.ends(appendDer(der) && _clsEncode(encoding).encodeBinary(der, out, false, m_log));
}

bool ClsAsn::WriteBinaryDer(const XString& path) {
    MethodCall call(*this, "WriteBinaryDer");
    m_log.LogDataX("path", path);
    SecretBytes der;
    // The file is touched after the encoding has succeeded, so a node that can't be encoded leaves
    // an existing file alone.
    return call.ends(appendDer(der) && der.saveToFileUtf8(path.getUtf8(), &m_log));
}

bool ClsAsn::AsnToXml(XString& out) {
    MethodCall call(*this, "AsnToXml");
    StringBuffer& xml = emptiedText(out);
    SecretBytes der;
    // Takes the way over DER instead of walking the nodes, with the same Der call as sliceToXml,
    // so both give one form of XML.
    return call.ends(appendDer(der) && Der::der_to_xml(der, false, true, xml, nullptr, m_log));
}
