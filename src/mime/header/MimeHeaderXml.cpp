// Headers, fields and addresses as XML elements.
#include "core/base/ClsRef.h"
#include "core/containers/ExtPtrArraySb.h"
#include "mime/header/_zvEmailAddress.h"
#include "mime/header/MimeHeader.h"
#include "mime/header/MimeText.h"
#include "xml/ClsXml.h"

using namespace mimetext;

// Names come from outside: they must be neither markup nor a path of tags.
static void makeXmlName(StringBuffer& name) {
    for (char* p = name.pCharAt(0); *p; p++) {
        if (!isLetter(*p) && !isDigit(*p) && !(*p & 0x80) && !strchr("-_.", *p)) *p = '-';
    }
    if (name.getSize() == 0) name.appendChar('_');
}

bool _zvEmailAddress::toAddrXml(ClsXml& parent) const {
    const ClsRef<ClsXml> element(parent.newChild("address", ""));
    return element && element->appendNewChild2("addr", m_address.getString()) &&
           element->appendNewChild2("name", m_friendlyName.getString());
}

static bool addressesToXml(const ExtPtrArray& addresses, ClsXml& parent) {
    for (int i = 0; i < addresses.getSize(); i++) {
        const auto* address = static_cast<const _zvEmailAddress*>(addresses.elementAt(i));
        if (address && !address->toAddrXml(parent)) return false;
    }
    return true;
}

bool MimeField::mimeFieldAttrsXml(ClsXml& element) const {
    constexpr int kMostParameters = 1000;  // each is compared with those before it
    Text rest = textOf(m_value);
    size_t end = findUnquoted(rest, ';');
    StringBuffer name, value;
    append(value, rest.substr(0, end));
    if (!element.put_ContentUtf8(value.getString())) return false;
    for (int i = 0; i < kMostParameters && end != npos; i++) {
        rest.remove_prefix(end + 1);
        end = findUnquoted(rest, ';');
        const Text piece = rest.substr(0, end);
        const size_t equals = piece.find('=');
        assign(name, trimmed(piece.substr(0, equals)));
        if (equals == npos || name.getSize() == 0) continue;
        name.replaceAllOccurances("*", "__ASTERISK__");  // as in "filename*", which XML doesn't allow
        makeXmlName(name);
        value.weakClear();
        captureAttrValue(piece.substr(equals + 1), value);
        if (!element.addAttribute(name.getString(), value.getString())) return false;
    }
    return true;
}

bool MimeField::mimeFieldToXml(ClsXml& parent, int codePage, const MimeControl& control, LogBase& log) const {
    StringBuffer tag;
    setLowerCase(tag, textOf(m_mfName));
    makeXmlName(tag);
    const ClsRef<ClsXml> element(parent.createChildAtUtf8(parent.get_NumChildren(), tag.getString(), ""));
    if (!element) return false;

    const Text name = textOf(tag);
    const bool namesSender = isOneOf(name, {"return-path", "zvx-bounce-address", "from", "sender", "reply-to"});
    if (namesSender || isOneOf(name, {"to", "cc", "bcc", "x-rcpt-to"})) {
        ExtPtrArray list;
        list.m_ownsObjects = true;
        _zvEmailAddress::parseAndLoadList(getValue(), list, 0, log);
        if (name == "return-path" && trimmed(textOf(m_value)) == "<>") return _zvEmailAddress().toAddrXml(*element);
        // Recipients that are no addresses, such as "undisclosed-recipients:;", stay as a text.
        if (!namesSender && list.getSize() == 0) return element->appendNewChild2("description", getValue());
        return addressesToXml(list, *element);
    }
    if (isOneOf(name, {"content-type", "content-disposition"})) return mimeFieldAttrsXml(*element);
    StringBuffer value;
    emitMfEncodedValue(value, codePage, control, log);
    return element->put_ContentUtf8(value.getString());
}

bool MimeHeader::mimeHeaderToXml(ClsXml& parent, int codePage, const ExtPtrArray* bccAddresses, LogBase& log) const {
    const ClsRef<ClsXml> header(parent.newChild("header", ""));
    if (!header) return false;
    for (int i = 0; i < getNumFields(); i++) {
        if (!fieldAt(i).mimeFieldToXml(*header, emitCodePage(codePage), m_control, log)) return false;
    }
    if (!bccAddresses || bccAddresses->getSize() == 0) return true;
    const ClsRef<ClsXml> bcc(header->newChild("bcc", ""));
    return bcc && addressesToXml(*bccAddresses, *bcc);
}
