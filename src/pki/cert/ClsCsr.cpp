/*
 * Builds, signs, reads and verifies PKCS #10 requests by working on their DER. Setters edit the
 * Name in m_subject and AddSan queues names in two parallel lists; generate checks key, hashes and
 * subject, then writeRequest joins the parts, has them signed and swaps the result into m_request.
 * A load fills m_request and m_subject from a PEM and drops the queued names. Attributes for the
 * next request are taken from m_request, which is how loaded extensions live on. Slices point into
 * these buffers, so a buffer must not change while slices of it are in use.
 */
#include "pki/cert/ClsCsr.h"

#include <cstring>
#include <new>

#include "asn1/Asn1.h"
#include "asn1/Asn1Build.h"
#include "asn1/BerSlice.h"
#include "asn1/DistinguishedName.h"
#include "asn1/OidText.h"
#include "core/base/ClsRef.h"
#include "core/base/MethodCall.h"
#include "core/strings/names/Spelling.h"
#include "crypto/CryptDefs.h"
#include "crypto/hash/_zvHash.h"
#include "objects/ClsBinData.h"
#include "pki/cert/CsrSigner.h"
#include "pki/cms/DerFrame.h"
#include "pki/keys/ClsPem.h"
#include "pki/keys/ClsPrivateKey.h"
#include "pki/keys/ClsPublicKey.h"
#include "pki/x509/X509Oids.h"
#include "pki/x509/X509Signature.h"
#include "pki/x509/ZelvaneX509.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/rsa/rsa_key.h"

namespace {

constexpr char kExtensionRequest[] = "1.2.840.113549.1.9.14";
constexpr char kRsaEncryption[] = "1.2.840.113549.1.1.1", kEcPublicKey[] = "1.2.840.10045.2.1";
// The attributes are tagged [0], context-specific and constructed, which is 0xA0 in DER.
constexpr unsigned char kAttributes = BerSlice::constructedTag(0);

// The kinds of a GeneralName. The types of AddSan are those of RFC 5280, or shorter, as `openssl` has them.
enum : unsigned char { kRfc822Name = 1, kDnsName = 2, kDirectoryName = 4, kUri = 6, kIpAddress = 7, kRegisteredId = 8 };
// AddSan stores types in lower case, so the match with these words must not depend on case. A kind
// of 0 can't be listed, since 0 is the answer for an unknown word.
constexpr Spelling::Word kNameTypes[] = {{"dnsName", kDnsName},
                                         {"dns", kDnsName},
                                         {"ipAddress", kIpAddress},
                                         {"ip", kIpAddress},
                                         {"rfc822Name", kRfc822Name},
                                         {"email", kRfc822Name},
                                         {"uniformResourceIdentifier", kUri},
                                         {"uniformResourceIndicator", kUri},
                                         {"uri", kUri},
                                         {"registeredId", kRegisteredId},
                                         {"directoryName", kDirectoryName}};

// SEQUENCE { SEQUENCE { version, subject, key, [0] attributes }, algorithm, signature }
BerSlice subjectOf(const DataBuffer& request) { return BerSlice(request).first().find(BerSlice::kSequence); }
// The version is an INTEGER, so among the SEQUENCEs the subject has index 0 and the key index 1.
BerSlice keyInfoOf(const DataBuffer& request) { return BerSlice(request).first().find(BerSlice::kSequence, 1); }
BerSlice attributesOf(const DataBuffer& request) { return BerSlice(request).first().find(kAttributes); }

// The first part of a list that begins with the identifier.
BerSlice findByOid(const BerSlice& list, const char* oid) {
    // Works for attributes, extensions and the parts of an RDN alike, since each is a SEQUENCE
    // that starts with its OID. Without a match the empty slice tests false, which callers use as
    // "none".
    for (const BerSlice& part : list) {
        if (part.first().isOid(oid)) return part;
    }
    return {};
}

// Makes `der` the list in which it takes the place of `old`, or stands last when that is none. The list may be none.
bool putInto(const BerSlice& list, unsigned char identifier, const BerSlice& old, DataBuffer& der) {
    // With the list A, B, C and `old` at B, a `der` of X gives A, X, C, and an empty `der` gives
    // A, C. The result grows in a buffer of its own because `der` is still needed as input.
    DataBuffer content;
    for (const BerSlice& part : list) {
        // Compares addresses, not contents, so `old` must be a slice of this very list; an equal
        // part elsewhere in it stays.
        const bool isOld = old && part.data() == old.data();
        if (!(isOld ? content.append(der) : part.appendTo(content))) return false;
    }
    // An empty `der` without an `old` adds nothing, and the list is just wrapped anew;
    // writeAttributes uses that to copy attributes.
    if (!old && !content.append(der)) return false;
    der.swapData(content);
    return DerFrame(der).wrap(identifier).finish();
}

// A name from a list of alternative names.
bool appendReadable(const BerSlice& name, StringBuffer& out) {
    // The context tag replaces the usual OID tag, so the content is the bare octets of the OID.
    if (name.is(BerSlice::primitiveTag(kRegisteredId)))
        return oidOctetsToText(name.content(), name.contentSize(), false, out);
    if (name.is(BerSlice::primitiveTag(kIpAddress))) return ZelvaneX509::appendIpAddress(name, out);
    return name.getText(out);
}

bool parseIpv4(const char* text, DataBuffer& out) {
    for (const char end : {'.', '.', '.', '\0'}) {
        constexpr unsigned int kLargest = 255;
        const char* start = text;
        unsigned int number = 0;
        // Stops as soon as the number passes 255, so a long run of digits can't overflow: "9999"
        // stops at 999 and is refused below.
        for (; *text >= '0' && *text <= '9' && number <= kLargest; ++text) number = number * 10 + (*text - '0');
        if (text == start || number > kLargest || *text != end) return false;
        if (!out.appendChar(static_cast<unsigned char>(number))) return false;
        ++text;
    }
    return true;
}

// Also with a "*" for any name at that level, and with underscores, which some have.
bool isDnsName(const char* text) {
    constexpr size_t kLongestLabel = 63, kLongest = 253;
    if (strlen(text) > kLongest) return false;
    for (;;) {
        const size_t size = strspn(text, "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789-_*");
        // A size of 0 catches an empty name, a leading dot, two dots in a row and a dot at the
        // end; readName takes one final dot off beforehand.
        if (size == 0 || size > kLongestLabel) return false;
        text += size;
        if (*text == 0) return true;
        if (*text != '.') return false;
        ++text;
    }
}

bool isMailAddress(const StringBuffer& text) {
    const char* const at = strrchr(text.getString(), '@');
    return at && at != text.getString() && isDnsName(at + 1) && !strpbrk(text.getString(), " \t\r\n,;<>");
}

bool isUri(const StringBuffer& text) {
    const char* const colon = strchr(text.getString(), ':');
    // Needs at least one character on each side of the first colon: "mailto:jo" passes, "http:"
    // doesn't.
    return colon && colon != text.getString() && colon[1] && !strpbrk(text.getString(), " \t\r\n<>\"");
}

// Null, or why the value is no name of that kind.
const char* readName(int kind, const StringBuffer& value, DataBuffer& out, LogBase& log) {
    // Only the kinds that are kept as text use the trimmed copy. The first three cases read
    // `value` as given, and parseIpv4 refuses a blank in front of an address.
    StringBuffer text(value);
    text.trim2();
    switch (kind) {
        case kIpAddress:
            // Kinds with a binary form return at once, because the ASCII check at the end is meant
            // for text.
            return parseIpv4(value.getString(), out) ? nullptr : "is no IPv4 address, such as 10.0.0.1.";
        case kRegisteredId:
            return oidTextToOctets(value.getString(), out) ? nullptr : "is no OID, such as 1.2.3.4.";
        case kDirectoryName:
            return DistinguishedName::stringToDer(value.getString(), out, log) && BerSlice(out).first()
                       ? nullptr
                       : "is no directory name, such as \"CN=Jo, C=DE\".";
        case kUri:
            if (!isUri(text)) return "is no URI, such as \"https://example.com/\".";
            break;
        case kRfc822Name:
            if (!isMailAddress(text)) return "is no e-mail address.";
            break;
        case kDnsName:
            // "example.com." is stored as "example.com".
            if (text.lastChar() == '.') text.shorten(1);
            if (!isDnsName(text.getString()))
                return "is no host name in ASCII, or has a URL, a port or another name around it.";
    }
    // Still needed after the checks above: the part of an address before the "@", and a URI, may
    // have passed them with other letters.
    return text.is7bit(0) && out.append(text) ? nullptr : "isn't ASCII.";
}

bool appendGeneralName(const StringBuffer& type, const StringBuffer& value, DataBuffer& out, LogBase& log) {
    const int kind = Spelling(type.getString()).find(kNameTypes, 0);
    if (!kind)
        return failWithName(
            log, type.getString(), "type for AddSan",
            "dnsName, ipAddress, rfc822Name, uniformResourceIdentifier, registeredId and directoryName");
    DataBuffer name;
    // `name` holds only the content; the tag is put around it after the check. `out` gets whole
    // names, one after another, with no list around them.
    if (const char* const fault = readName(kind, value, name, log)) {
        StringBuffer sentence("AddSan was given \"");
        sentence.append3(value.getString(), "\", which ", fault);
        if (kind != kIpAddress) return failWith(log, sentence.getString());
        log.LogDataSb("IPAddress", value);
        return failWith(log, "Invalid IPv4 SAN address", sentence.getString());
    }
    // A directory name is a CHOICE, so it keeps its own SEQUENCE inside a constructed tag, 0xA4.
    // For the other kinds the tag replaces that of the type, as 0x82 does for a DNS name.
    const auto identifier = static_cast<unsigned char>(kind == kDirectoryName ? BerSlice::constructedTag(kind)
                                                                              : BerSlice::primitiveTag(kind));
    return DerFrame(name).wrap(identifier).finish() && out.append(name);
}

bool isCountryCode(const char* text) {
    // "DE" has a run of exactly two letters and then ends; "DEU" has a run of three and "D1" one
    // of one.
    return strspn(text, "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ") == 2 && !text[2];
}

// An RSA key is read from its bits, whatever the parameters say; an EC key needs its curve.
bool loadKey(const BerSlice& keyInfo, _zvPublicKey& key, LogBase& log) {
    const BerSlice oid = keyInfo.first().first();
    DataBuffer der;
    // These keys are loaded from the whole key info, algorithm included, while the RSA branch
    // passes on only what is in the bit string.
    if (oid.isOid(kEcPublicKey) || oid.isOid(X509Oids::kEd25519))
        return keyInfo.appendTo(der) && key.loadAnyDer(der, log) && !key.isRsa();
    return (oid.isOid(kRsaEncryption) || oid.isOid(X509Oids::kRsaPss)) && keyInfo.part(1).getBits(der) &&
           key.loadAnyDer(der, log) && key.isRsa();
}

}  // namespace

ClsCsr* ClsCsr::createNewCls() { return new (std::nothrow) ClsCsr; }

void ClsCsr::copy(const XString& from, XString& to) const {
    // Getters and setters both come here, one side being a member, so the object's lock covers the
    // reading and the writing of it.
    CritSecExitor lock(this);
    to.copyFromX(from);
}

// ---- The subject ----

bool ClsCsr::getField(const char* oid, XString& out) const {
    CritSecExitor lock(this);
    return DistinguishedName::getNameValue(BerSlice(m_subject), oid, emptiedText(out));
}

// Replaces the value inside its RDN, then the RDN inside the name, so the other fields keep their
// bytes and their places. When no RDN has the OID, `rdn` is empty and both steps append instead.
bool ClsCsr::setField(const char* oid, const XString& value, const char* typeName) {
    CritSecExitor lock(this);
    const BerSlice name(m_subject);
    BerSlice rdn = name.first();
    while (rdn && !findByOid(rdn, oid)) rdn = rdn.next();

    DataBuffer der;
    StringBuffer text(value.getUtf8());
    text.trim2();
    // Trimming only decides whether the value is blank; what gets stored is the value as given.
    // For a blank one `der` stays empty, and putInto takes the RDN out of the name.
    if (text.getSize() != 0) {
        const StringBuffer type(typeName);
        // Any type name without "Printable" or "IA5" in it, an empty one too, means UTF8String.
        unsigned int tag = Asn1::kUtf8String;
        if (type.containsSubstringNoCase("Printable")) tag = Asn1::kPrintableString;
        if (type.containsSubstringNoCase("IA5")) tag = Asn1::kIa5String;
        const bool converted =
            tag == Asn1::kUtf8String ? text.setString(value.getUtf8()) : Asn1::utf8_to_ia5(value.getUtf8(), text);
        if (!converted ||
            !DerFrame(der)
                 .append(sequenceOf({Asn1::newOid(oid), Asn1::newAsnString(tag, text.getString())}))
                 .finish() ||
            !putInto(rdn, BerSlice::kSet, findByOid(rdn, oid), der))
            return false;
    }
    // `name` and `rdn` point into m_subject, so it is swapped only when the new name is complete;
    // until then a failure leaves it as it was.
    if (!putInto(name, BerSlice::kSequence, rdn, der)) return false;
    m_subject.swapData(der);
    return true;
}

// A request without the value would be another than the one that was wanted, so the next one fails.
void ClsCsr::putAsciiField(const char* oid, const XString& value, const char* typeName) {
    CritSecExitor lock(this);
    if (setField(oid, value, typeName)) {
        // Only a good value for the same field lifts the refusal; a good country doesn't excuse a
        // bad e-mail address.
        if (m_refusedField && !strcmp(m_refusedField, oid)) m_refusedField = nullptr;
    } else {
        // Keeps the pointer, not a copy, so the OID must outlive the object, as the constants of
        // the class do.
        m_refusedField = oid;
    }
}

void ClsCsr::put_Country(const XString& value) {
    XString code;
    code.copyFromX(value);
    // checkSubject wants exactly two letters, so " DE " must lose its blanks before it is stored.
    code.trim2();
    putAsciiField(kCountry, code, "Printable");
}

bool ClsCsr::SetSubjectField(const XString& oid, const XString& value, const XString& asn1Type) {
    MethodCall call(*this, "SetSubjectField");
    // The caller learns of a refusal at once, so m_refusedField isn't set and later requests
    // aren't held back by it.
    return setField(oid.getUtf8(), value, asn1Type.getUtf8()) ||
           failWith(m_log, "The OID is invalid, or the value has characters that its type can't hold.");
}

bool ClsCsr::getExtensionNames(const char* oid, XString& out) {
    if (m_loadedExtensions.empty()) return false;
    m_log.LogInfo("Did not find the OID in the typical location.  Checking PKCS9 extensions...");
    const BerSlice extensions(m_loadedExtensions);
    m_log.LogDataLong("numExt", extensions.numParts());
    // The value of an extension is an OCTET STRING with more DER inside, here the list of names.
    const BerSlice names = findByOid(extensions, oid).find(BerSlice::kOctetString).encapsulated();
    const char* separator = "";
    for (const BerSlice& name : names) {
        // Skips directory names, whose tag is constructed, and anything that isn't tagged as an
        // alternative name.
        if (name.asnClass() != Asn1::kContextSpecific || name.isConstructed()) continue;
        StringBuffer text;
        if (!appendReadable(name, text)) continue;
        out.appendUtf8(separator);
        out.appendUtf8(text.getString());
        separator = ",";
    }
    // True as soon as the list has a name, even if none was readable and `out` stayed as it was.
    return static_cast<bool>(names.first());
}

bool ClsCsr::GetSubjectField(const XString& oid, XString& out) {
    MethodCall call(*this, "GetSubjectField");
    // The subject comes first; the extensions are asked only when it lacks the OID.
    return getField(oid.getUtf8(), out) || getExtensionNames(oid.getUtf8(), out) ||
           notFound(m_log, "field", oid.getUtf8());
}

bool ClsCsr::AddSan(const XString& type, const XString& value) {
    MethodCall call(*this, "AddSan");
    StringBuffer keyword(type.getUtf8());
    keyword.trim2();
    keyword.toLowerCase();
    // Type and value share an index in the two lists. Neither is checked yet: a wrong one makes
    // each generation fail in writeAttributes until a load empties the lists.
    return m_sanTypes.appendString(keyword.getString()) && m_sanValues.appendString(value.getUtf8());
}

// ---- Generating ----

static bool holds(const DataBuffer& names, const BerSlice& name) {
    // `names` is a bare row of names, so the walk goes from sibling to sibling and not into a
    // list.
    BerSlice at(names);
    while (at && !at.equals(name)) at = at.next();
    return static_cast<bool>(at);
}

// Those of the last request. Its alternative names come before those that were added; of equal ones the latter stay.
bool ClsCsr::writeAttributes(DataBuffer& out) {
    const BerSlice attributes = attributesOf(m_request);
    // Nothing was added, so the old attributes are taken over. Without any, this writes an empty
    // [0], which a request needs all the same.
    if (m_sanTypes.getSize() == 0) return putInto(attributes, kAttributes, {}, out);
    if (m_sanTypes.getSize() != m_sanValues.getSize()) return false;
    DataBuffer added;
    for (int i = 0; i < m_sanTypes.getSize(); ++i) {
        if (!appendGeneralName(*m_sanTypes.sbAt(i), *m_sanValues.sbAt(i), added, m_log)) return false;
    }
    // Goes down from the attribute through its SET to the extensions and the old names. Where a
    // level is absent its slice is empty, so the loop has nothing to do and putInto appends.
    const BerSlice attribute = findByOid(attributes, kExtensionRequest), extensions = attribute.part(1).first(),
                   old = findByOid(extensions, X509Oids::kSubjectAltName);
    for (const BerSlice& name : old.find(BerSlice::kOctetString).encapsulated()) {
        // With a.de and b.de in the last request and b.de and c.de added, the result is a.de,
        // b.de, c.de. Generating twice therefore doesn't double the names.
        if (!holds(added, name) && !name.appendTo(out)) return false;
    }
    // Built from the inside out: the names become an extension, which goes among the other
    // extensions; these become the attribute, which goes among the other attributes. The slices
    // point into m_request, which therefore must not change before this is done.
    return out.append(added) &&
           DerFrame(out)
               .wrap(BerSlice::kSequence)
               .wrap(BerSlice::kOctetString)
               .prepend(Asn1::newOid(X509Oids::kSubjectAltName))
               .wrap(BerSlice::kSequence)
               .finish() &&
           putInto(extensions, BerSlice::kSequence, old, out) &&
           DerFrame(out)
               .wrap(BerSlice::kSet)
               .prepend(Asn1::newOid(kExtensionRequest))
               .wrap(BerSlice::kSequence)
               .finish() &&
           putInto(attributes, kAttributes, attribute, out);
}

bool ClsCsr::checkSubject() {
    // Asked first, because the e-mail address has a message of its own. Only country and e-mail go
    // through putAsciiField, so a refusal that is left below is the country's.
    if (m_refusedField && !strcmp(m_refusedField, kEmail))
        return failWith(m_log, "EmailAddress must be ASCII. A domain in other letters has such a form, with \"xn--\".");
    XString country;
    // A request without a country passes. One that came from a loaded subject or SetSubjectField
    // is held to the same two letters.
    if (m_refusedField || (getField(kCountry, country) && !isCountryCode(country.getUtf8())))
        return failWith(m_log, "Country must have two letters, such as \"DE\".");
    return true;
}

bool ClsCsr::generate(ClsPrivateKey& source) {
    _zvPublicKey key;
    if (!source.toPrivateKey(key) || !(key.isRsa() || key.isEcc() || key.isEd25519()))
        return failWith(m_log, "Private key must be an RSA, ECC, or EdDSA private key.");
    // The kind of key was accepted above; this asks for the private half, without which nothing
    // can be signed.
    if (!key.isPrivateKey())
        return failWith(m_log, key.isEd25519() ? "No Ed25519 private key.." : "Failed to sign certificateRequestInfo.");
    int hashId = CryptDefs::hashAlg_strToInt(m_hashAlgorithm.getUtf8());
    // Authorities refuse ECDSA with SHA-1.
    if (hashId == _zvHash::idNone || (key.isEcc() && hashId == _zvHash::idSha1)) hashId = _zvHash::idSha256;
    const int mgfHashId = CryptDefs::hashAlg_strToInt(m_mgfHashAlg.getUtf8());
    // Ed25519 has its hash built in, so the chosen one doesn't matter for it.
    if (!key.isEd25519() && !CsrSigner::takesHash(hashId, m_log)) return false;
    // An RSA key that carries PSS parameters is used with PSS even when the property is off. The
    // hash for the mask is checked only if PSS is on.
    const bool usePss = m_pssPadding || (key.isRsa() && !key.getRsaKey_careful()->pssAlgorithm.empty());
    if (usePss && !CsrSigner::takesHash(mgfHashId, m_log)) return false;
    return checkSubject() && writeRequest(CsrSigner(key, hashId, usePss, mgfHashId));
}

bool ClsCsr::writeRequest(const CsrSigner& signer) {
    DataBuffer attributes, request, signature;
    // Without any field the subject must still be there, as an empty SEQUENCE, the bytes 30 00. It
    // is stored in m_subject itself, where verify later compares it with the request.
    if (!writeAttributes(attributes) || (m_subject.empty() && !DerFrame(m_subject).wrap(BerSlice::kSequence).finish()))
        return false;
    if (!DerFrame(request)
             .append(Asn1::newInteger(0))
             .append(m_subject)
             .append(signer.publicKeyInfo(m_log))
             .append(attributes)
             .wrap(BerSlice::kSequence)
             .finish())
        return failWith(m_log, "Failed to get DER to sign.");
    // At this point `request` is just the inner SEQUENCE, and those are the bytes that the
    // signature covers. The algorithm and the signature are added to the same buffer afterwards.
    if (!signer.sign(request, signature, m_log)) return failWith(m_log, "Failed to sign certificateRequestInfo.");
    if (!DerFrame(request)
             .append(signer.signatureAlgorithm())
             .append(Asn1::newBitString(signature.getData2(), signature.getSize()))
             .wrap(BerSlice::kSequence)
             .finish())
        return false;
    // Last, so that a failure above keeps the former request, whose attributes the next try needs.
    m_request.swapData(request);
    return true;
}

bool ClsCsr::GenCsrPem(ClsPrivateKey& key, XString& out) {
    MethodCall call(*this, "GenCsrPem");
    StringBuffer& pem = emptiedText(out);
    // The order counts: generate fills m_request, and after a failure the former request must not
    // be given out as the new one.
    return call.ends(generate(key) && _zvPublicKey::derToPem("CERTIFICATE REQUEST", m_request, pem));
}

bool ClsCsr::GenCsrBd(ClsPrivateKey& key, ClsBinData& out) {
    MethodCall call(*this, "GenCsrBd");
    out.m_data.clear();
    return call.ends(generate(key) && out.m_data.append(m_request));
}

// ---- Reading ----

bool ClsCsr::LoadCsrPem(const XString& text) {
    MethodCall call(*this, "LoadCsrPem");
    const ClsRef<ClsPem> pem(ClsPem::createNewCls());
    XString base64;
    StringBuffer usual(text.getUtf8());  // keytool calls it a new request
    usual.replaceFirstOccurance("BEGIN NEW CERTIFICATE REQUEST", "BEGIN CERTIFICATE REQUEST", false);
    DataBuffer request, subject;
    const bool isRead = pem && pem->loadPem(usual.getString(), XString(), nullptr, m_log) &&
                        pem->getEncodedItem(XString("csr"), XString(), XString("base64"), 0, base64, m_log) &&
                        request.appendEncoded(base64.getUtf8(), "base64");
    const BerSlice whole(request);
    // Nothing may follow the request: trailing bytes count as damage.
    const bool isDecoded = whole.isWellFormed() && whole.isLast();
    if (!isRead || !isDecoded || !whole.is(BerSlice::kSequence) || !subjectOf(request).appendTo(subject)) {
        m_log.LogError("The PEM has no certificate request, or a damaged one.");
        if (isRead && !isDecoded) m_log.LogError("Failed to decode DER.");
        return false;
    }

    // All checks were made on local buffers, so from here on the members change together.
    m_request.swapData(request);
    m_subject.swapData(subject);
    m_loadedExtensions.clear();
    // Names that were queued before the load don't belong to this request.
    m_sanTypes.removeAllSbs();
    m_sanValues.removeAllSbs();
    const BerSlice attribute = attributesOf(m_request).first();
    if (attribute.first().isOid(kExtensionRequest) && attribute.part(1).first().appendTo(m_loadedExtensions))
        m_log.LogInfo("Found PKCS9 extensions..");
    return true;
}

bool ClsCsr::verify() {
    if (m_request.empty()) return failWith(m_log, "No CSR has been loaded.");
    const BerSlice request(m_request);
    if (request.numParts() < 3) return failWith(m_log, "Invalid CSR ASN.1. Must have 3 SEQUENCE children.");
    StringBuffer algorithm;
    if (!request.part(1).first().getOid(algorithm))
        return failWith(m_log, "Invalid CSR.  No signatureAlgorithm OID found.");
    m_log.LogDataSb("signatureAlgorithmOid", algorithm);
    const BerSlice keyInfo = keyInfoOf(m_request);
    if (!keyInfo.part(1).is(BerSlice::kBitString)) return failWith(m_log, "Invalid CSR. No public key bits found.");

    // The prefixes stand for families: sha256WithRSAEncryption, 1.2.840.113549.1.1.11, falls under
    // the first, and ecdsa-with-SHA256, 1.2.840.10045.4.3.2, under the one below.
    const bool isRsa = algorithm.beginsWith("1.2.840.113549.1.1."), isEd25519 = algorithm.equals(X509Oids::kEd25519);
    if (!isRsa && !isEd25519 && !algorithm.beginsWith("1.2.840.10045.4."))
        return failWith(m_log, "Public key is not RSA, ECDSA or Ed25519.");
    const char* name = "ECDSA";
    if (isRsa) name = "RSA";
    if (isEd25519) name = "Ed25519";
    auto say = [name](const char* format) {
        StringBuffer message;
        message.append_s(format, name);
        return message;
    };
    _zvPublicKey key;
    // The key must be of the kind that the signature algorithm names. When it is neither RSA nor
    // Ed25519, both comparisons leave ECDSA.
    if (!loadKey(keyInfo, key, m_log) || key.isRsa() != isRsa || key.isEd25519() != isEd25519)
        return failWith(m_log, say("Invalid %s public key contained in CSR.").getString());
    // Setters change m_subject but not m_request, so the two are compared first, byte for byte;
    // the signature alone would still match the old subject.
    if (!subjectOf(m_request).equals(BerSlice(m_subject)) || !verifyX509Signature(request, key, m_log))
        return failWith(m_log, say("%s signature does not match.").getString());
    m_log.LogInfo(say("%s signature verified.").getString());
    return true;
}

bool ClsCsr::VerifyCsr() {
    MethodCall call(*this, "VerifyCsr");
    return call.ends(verify());
}

bool ClsCsr::GetPublicKey(ClsPublicKey& out) {
    MethodCall call(*this, "GetPublicKey");
    if (m_request.empty()) return failWith(m_log, "No CSR is loaded.");
    const BerSlice keyInfo = keyInfoOf(m_request), oid = keyInfo.first().first();
    if (StringBuffer text; oid.getOid(text)) m_log.LogDataSb("key_type_oid", text);
    // The first octet of a BIT STRING counts its unused bits, so a content of one octet holds no
    // key.
    if (keyInfo.part(1).contentSize() <= 1) return failWith(m_log, "Failed to get the public key bits.");
    DataBuffer der;
    // `out` gets the whole key info, with the algorithm and, for EC, the curve, and not just the
    // bits.
    return ((oid.isOid(kRsaEncryption) || oid.isOid(kEcPublicKey) || oid.isOid(X509Oids::kEd25519)) &&
            keyInfo.appendTo(der) && out.loadAnyDer(der, m_log)) ||
           failWith(m_log, "Failed to load DER.");
}
