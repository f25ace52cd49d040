/*
 * Reads the extensions of a certificate directly from its DER and answers questions about key
 * identifiers, usages, authority and alternative names. Lookups by identifier go through
 * findExtension, which yields the OCTET STRING; extension() then opens it to the value inside. A
 * missing extension is a none slice, over which the loops run zero times. Nothing is cached: a
 * lookup walks the list again, so the order of calls doesn't matter.
 */
#include <set>
#include <string_view>

#include "asn1/Asn1.h"
#include "asn1/BerSliceXml.h"
#include "asn1/OidText.h"
#include "core/containers/ExtPtrArraySb.h"
#include "core/log/LogContextExitor.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/XString.h"
#include "pki/x509/X509Oids.h"
#include "pki/x509/ZelvaneX509.h"

// Extension ::= SEQUENCE { OBJECT IDENTIFIER, critical BOOLEAN OPTIONAL, OCTET STRING }

BerSlice ZelvaneX509::findExtension(const BerSlice& extensions, const char* oid) {
    DataBuffer wanted;
    if (!extensions || !oid || !oidTextToOctets(oid, wanted)) return {};
    for (const BerSlice& extension : extensions) {
        // The first match wins. The octets are sought by tag and not by position, since the
        // optional BOOLEAN may stand before them.
        if (extension.first().as(BerSlice::kOid).contentEquals(wanted.getData2(), wanted.getSize()))
            return extension.find(BerSlice::kOctetString);
    }
    return {};
}

bool ZelvaneX509::hasCriticalExtensionBeside(const char* const* knownOids) const {
    for (const BerSlice& extension : m_fields.extensions) {
        const char* const* known = knownOids;
        while (*known && !extension.first().isOid(*known)) ++known;
        // The scan stopped at the closing null, so the extension is unknown. Where critical is
        // left out, which means false, part(1) is the OCTET STRING instead.
        if (!*known && extension.part(1).isTrue()) return true;
    }
    return false;
}

bool ZelvaneX509::hasRepeatedExtension() const {
    // The views point into the certificate's own DER, which outlives the set, so no identifier is
    // copied.
    std::set<std::string_view> seen;
    for (const BerSlice& extension : m_fields.extensions) {
        const BerSlice oid = extension.first();
        if (!seen.emplace(reinterpret_cast<const char*>(oid.content()), oid.contentSize()).second) return true;
    }
    return false;
}

bool ZelvaneX509::getExtensionDerDataByOid(const char* oid, DataBuffer& out) const {
    out.clear();
    return extensionOctets(oid).appendContent(out);
}

bool ZelvaneX509::getExtensionAsnXmlByOid(const char* oid, StringBuffer& out, LogBase& log) const {
    return sliceToXml(extension(oid), out, log);
}

// The octets come undecoded, with any inner tag and length: an IA5String "ab" gives 16 02 61 62.
bool ZelvaneX509::getExtensionTextByOid(const char* oid, StringBuffer& out) const {
    const BerSlice value = extensionOctets(oid);
    return value && out.appendN(reinterpret_cast<const char*>(value.content()), value.contentSize());
}

// ---- Key identifiers and usages ----

bool ZelvaneX509::getSubjectKeyIdentifier(StringBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "getSubjectKeyIdentifier");
    out.clear();
    // The identifier is an OCTET STRING within the extension's OCTET STRING, hence the second
    // unwrapping. An empty one counts as missing.
    return extension(X509Oids::kSubjectKeyId).as(BerSlice::kOctetString).appendContentBase64(out) && out.getSize();
}

BerSlice ZelvaneX509::authorityKeyId() const {
    // The key identifier is the optional element [0]. An extension that names the authority only
    // by issuer and serial number gives none.
    return extension(X509Oids::kAuthorityKeyId).find(BerSlice::primitiveTag(0));
}

bool ZelvaneX509::getAuthorityKeyIdentifier(StringBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "getAuthorityKeyIdentifier");
    out.clear();
    if (authorityKeyId().appendContentBase64(out) && out.getSize()) return true;
    logAsXml("authKeyIdXml", extension(X509Oids::kAuthorityKeyId), log);
    return false;
}

int ZelvaneX509::keyUsage() const {
    const BerSlice octets = extensionOctets(X509Oids::kKeyUsage);
    // The -1 keeps a missing extension apart from one that allows nothing, which gives 0.
    if (!octets) return -1;
    DataBuffer bits;
    octets.encapsulated().getBits(bits);
    return bits.firstByte();
}

// Only the exact identifier counts. Whoever also accepts anyExtendedKeyUsage has to ask for that
// separately.
bool ZelvaneX509::hasExtendedKeyUsage(const char* oid) const {
    for (const BerSlice& usage : extension(X509Oids::kExtendedKeyUsage)) {
        if (usage.isOid(oid)) return true;
    }
    return false;
}

// Old roots have no extensions, so a self-issued certificate may unless it says otherwise.
bool ZelvaneX509::mayIssueCertificates(LogBase& log) const {
    // Bits of a BIT STRING count from the top, and keyCertSign is bit 5: 0x80 >> 5 = 0x04.
    constexpr int kKeyCertSign = 0x04;
    const BerSlice constraints = extensionOctets(X509Oids::kBasicConstraints);
    // If the extension is there, its first element must be a true cA, even for a self-issued
    // certificate; an empty SEQUENCE means false.
    if (constraints ? !constraints.encapsulated().first().isTrue() : !isIssuerSelf(log)) {
        return failWith(log, "The issuer's certificate is not a CA certificate.");
    }
    // Without the extension keyUsage() is -1, which has every bit set, so the absence of a
    // restriction passes. 0x06 passes too, 0xA0 doesn't.
    if (keyUsage() & kKeyCertSign) return true;
    return failWith(log, "The issuer's key usage does not allow it to sign certificates.");
}

// ---- Alternative names ----

static constexpr unsigned char kRfc822Name = BerSlice::primitiveTag(1), kDnsName = BerSlice::primitiveTag(2),
                               kIpAddress = BerSlice::primitiveTag(7);

// Appends the entries of one kind in their order and skips other kinds and empty texts. True means
// that at least one was added.
static bool appendTexts(const BerSlice& names, unsigned char kind, ExtPtrArraySb& out) {
    bool any = false;
    for (const BerSlice& name : names) {
        StringBuffer text;
        if (name.as(kind).getText(text) && text.getSize() && out.appendString(text.getString())) any = true;
    }
    return any;
}

// Some old certificates have one bare address in the place of the list.
static bool appendRfc822Names(const BerSlice& names, ExtPtrArraySb& out) {
    if (names.isConstructed()) return appendTexts(names, kRfc822Name, out);
    StringBuffer text;
    return BerSlice::appendString(Asn1::kT61String, names.content(), names.contentSize(), text) && text.getSize() &&
           out.appendString(text.getString());
}

bool ZelvaneX509::getRfc822Name(XString& out, LogBase& log) const {
    LogContextExitor context(log, "getRfc822Name");
    out.clear();
    const BerSlice names = extension(X509Oids::kSubjectAltName);
    if (!names) return false;
    if (log.m_verboseLogging) logAsXml("SAN_xml", names, log);
    ExtPtrArraySb addresses;
    // The strings are only needed for joining, so the list frees them on return.
    addresses.m_ownsObjects = true;
    if (appendRfc822Names(names, addresses)) {
        addresses.toDelimitedString(",", out);
        return true;
    }
    // A list that holds only host names ends here as well.
    log.LogError("Unexpected SubjectAltName");
    logAsXml("SubjectAltNameXml", names, log);
    return false;
}

bool ZelvaneX509::getEmailAddress(XString& out, LogBase& log) const {
    return (get_SubjectE(out, log) && !out.isEmpty()) || getRfc822Name(out, log);
}

bool ZelvaneX509::getEmailAddresses(ExtPtrArraySb& addresses, LogBase& log) const {
    XString inSubject;
    // An address in the subject is the only one given; the alternative names are then not read.
    if (get_SubjectE(inSubject, log) && !inSubject.isEmpty()) return addresses.appendString(inSubject.getUtf8());
    return appendRfc822Names(extension(X509Oids::kSubjectAltName), addresses);
}

bool ZelvaneX509::appendIpAddress(const BerSlice& name, StringBuffer& text) {
    constexpr unsigned int kIpv4 = 4, kIpv6 = 16;
    const unsigned int n = name.contentSize();
    // An address in a name constraint carries a mask and has 8 or 32 octets, so it is refused
    // here. The text is untouched on failure.
    if (!name.is(kIpAddress) || (n != kIpv4 && n != kIpv6)) return false;
    for (unsigned int i = 0; i < n; i += n == kIpv4 ? 1 : 2) {
        if (i) text.appendChar(n == kIpv4 ? '.' : ':');
        if (n == kIpv4)
            text.append(static_cast<unsigned int>(name.content()[i]));
        else
            text.appendHex(zvGetUnaligned16(false, name.content() + i), true, 0);
    }
    return true;
}

bool ZelvaneX509::getDnsNames(ExtPtrArraySb& hosts, ExtPtrArraySb& addresses) const {
    const BerSlice names = extension(X509Oids::kSubjectAltName);
    // Host names are gathered first and addresses in a second pass, so the certificate's own order
    // between the two kinds is lost. The subject's common name is not consulted.
    bool any = appendTexts(names, kDnsName, hosts);
    for (const BerSlice& name : names) {
        StringBuffer address;
        if (appendIpAddress(name, address) && addresses.appendString(address.getString())) any = true;
    }
    return any;
}

// One list may serve as both, because the other overload only appends.
bool ZelvaneX509::getDnsNames(ExtPtrArraySb& names) const { return getDnsNames(names, names); }
