/*
 * Works on names written as text: finds a component, makes a key for comparison, strips labels, or
 * builds the RDNSequence. DnComponents splits the text at its commas and hands out name and value
 * by index until get() answers false; the lookup and the encoder both loop over it that way.
 * removeDnTags edits the text directly instead. For ASN.1, dnAttributeOid translates the name and
 * stringTypeFor picks the type of the value.
 */
#include "asn1/DistinguishedName.h"

#include <cstring>
#include <initializer_list>

#include "asn1/Asn1.h"
#include "asn1/DnAttributes.h"
#include "core/buffers/DataBuffer.h"
#include "core/containers/ExtPtrArraySb.h"
#include "core/log/LogBase.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"

// ---- Components ----

struct DnComponents : ExtPtrArraySb {
    explicit DnComponents(const char* text) {
        // The list frees its strings, so a component is good only as long as this object.
        m_ownsObjects = true;
        StringBuffer(text).split(*this, ',', true, true);
    }
    // False beyond the last.
    bool get(int i, StringBuffer& name, StringBuffer& value) const;
};

bool DnComponents::get(int i, StringBuffer& name, StringBuffer& value) const {
    const char* component = strAt(i);
    if (!component) return false;
    // The first equals sign counts: "CN=a=b" gives the name "CN" and the value "a=b". Without one,
    // the whole component is the name and the value is empty.
    const char* equals = strchr(component, '=');
    name.clear();
    value.clear();
    if (!equals) {
        name.append(component);
    } else {
        name.appendN(component, static_cast<unsigned int>(equals - component));
        value.append(equals + 1);
    }
    name.trim2();
    value.trim2();
    // The outer blanks must be gone before this test, or the quote wouldn't be the first
    // character. O = "Example, Inc" ends as the name O and the value Example, Inc.
    if (value.charAt(0) == '"') value.removeChunk(0, 1);
    value.trim2();
    if (value.lastChar() == '"') value.shorten(1);
    return true;
}

bool DistinguishedName::getDnPart(const char* text, const char* name, StringBuffer& out) {
    const DnComponents components(text);
    StringBuffer found;
    // `out` takes the value of each component in turn, so it has to be cleared when no name
    // matches.
    for (int i = 0; components.get(i, found, out); ++i)
        if (found.equals(name)) return true;
    out.clear();
    return false;
}

bool DistinguishedName::toZvCanonHashKey(const char* text, StringBuffer& out) {
    out.clear();
    StringBuffer value;
    // "C=US, CN=Test, O=Example Org" becomes "CN=Test,O=Example Org,C=US".
    for (const char* name : {"CN", "O", "OU", "L", "ST", "C"}) {
        if (!getDnPart(text, name, value)) continue;
        if (out.getSize()) out.appendChar(',');
        out.append3(name, "=", value.getString());
    }
    return out.getSize() != 0;
}

void DistinguishedName::removeDnTags(const char* text, StringBuffer& out) {
    // "DC=" has to be removed before "C=", which is a part of it: the other way round, "DC=test"
    // would become "Dtest".
    out.setString(text);
    for (const char* tag : {"CN=", "ST=", "OU=", "SN=", "DC=", "SERIALNUMBER=", "C=", "S=", "E=", "L=", "O="})
        out.replaceFirstOccurance(tag, "", false);
}

// ---- To ASN.1 ----

static unsigned int stringTypeFor(const char* oid, const StringBuffer& value) {
    static const char kDomainComponent[] = "0.9.2342.19200300.100.1.25", kCountry[] = "2.5.4.6";
    // Tested first, as the other two types can't hold characters beyond 7 bits, whatever the
    // attribute is.
    if (!value.is7bit(0)) return Asn1::kUtf8String;
    if (!strcmp(oid, kDomainComponent) || value.containsAnyOf("@&")) return Asn1::kIa5String;
    return strcmp(oid, kCountry) ? Asn1::kUtf8String : Asn1::kPrintableString;
}

// SET { SEQUENCE { OBJECT IDENTIFIER, value } }
static bool appendRdn(Asn1& names, const char* oid, const StringBuffer& value) {
    Asn1 *set = Asn1::newSet(), *attribute = Asn1::newSequence();
    bool ok = set && attribute && attribute->AppendPart(Asn1::newOid(oid)) &&
              attribute->AppendPart(Asn1::newAsnString(stringTypeFor(oid, value), value.getString()));
    // A part that was appended belongs to its parent. Null marks that, so a later failure releases
    // the attribute through the set and not twice.
    if (ok && set->AppendPart(attribute)) attribute = nullptr;
    ok = ok && !attribute && names.AppendPart(set);
    if (attribute) attribute->decRefCount();
    if (set && !ok) set->decRefCount();
    return ok;
}

Asn1* DistinguishedName::stringToAsn(const char* text, LogBase& log) {
    Asn1* names = Asn1::newSequence();
    const DnComponents components(text);
    StringBuffer name, value;
    for (int i = 0; names && components.get(i, name, value); ++i) {
        // May point into `name`, so it must be used before the next get() overwrites that.
        const char* oid = dnAttributeOid(name.getString());
        if (oid) {
            appendRdn(*names, oid, value);
            continue;
        }
        log.LogError("Unrecognized distinguished name attribute.");
        log.LogDataSb("dnAttr", name);
        log.LogDataSb("dnValue", value);
    }
    return names;
}

bool DistinguishedName::stringToDer(const char* text, DataBuffer& out, LogBase& log) {
    out.clear();
    Asn1* names = stringToAsn(text, log);
    if (!names) return false;
    const bool ok = names->EncodeToDer(out, false, log);
    names->decRefCount();
    return ok;
}
