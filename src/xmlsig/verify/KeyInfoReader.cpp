/*
 * Collects the public keys and certificates that the KeyInfo of a signature contains or names.
 * read goes from key values to X.509 data and then to WS-Security token references, and what it
 * finds ends up in m_entries, where an entry has a key object and perhaps a certificate. Names,
 * serial numbers and key identifiers are looked up in m_repository, if there is one.
 * putSignerFirst is of use only after read, because it reorders the entries by testing which key
 * made the signature.
 */
#include "xmlsig/verify/KeyInfoReader.h"

#include <algorithm>

#include "asn1/BerSlice.h"
#include "asn1/DistinguishedName.h"
#include "core/containers/ExtPtrArraySb.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "crypto/hash/_zvHash.h"
#include "pki/store/SystemCerts.h"
#include "pki/x509/ZelvaneX509.h"
#include "xmlsig/verify/SignatureValue.h"
#include "xmlsig/XmlSigMap.h"

namespace {

constexpr int kNone = XmlSigMap::kNone;

bool decodeContent(const XmlSigMap& map, int element, DataBuffer& out) {
    StringBuffer text;
    return map.content(element, text) && xmlsig::decodeBase64(text, out);
}

// Names are written in either direction, so "CN=A, O=B, C=C" becomes "C=C, O=B, CN=A". The last
// part written is number 0 and gets no comma.
void reverseName(const StringBuffer& name, StringBuffer& out) {
    ExtPtrArraySb parts;
    parts.m_ownsObjects = true;
    name.splitAndTrim(parts, ',', true, true);
    for (int i = parts.getSize() - 1; i >= 0; --i) out.append2(parts.strAt(i), i ? ", " : "");
}

}  // namespace

bool KeyInfoReader::read(int signature) {
    LogContextExitor context(m_log, "publicKeyFromKeyInfo");
    const int keyInfo = m_map.child(signature, "KeyInfo");
    // A missing element is passed on as kNone and its reader then does nothing, so no step needs a
    // test of its own.
    readKeyValue(m_map.child(keyInfo, "KeyValue"));
    readX509Data(m_map.child(keyInfo, "X509Data"));

    const int tokenReference = m_map.child(keyInfo, "SecurityTokenReference");
    const int identifier = m_map.child(tokenReference, "KeyIdentifier");
    findByKeyId(identifier);
    readX509Data(m_map.child(tokenReference, "X509Data"));
    // Only the token steps decide the result: a key value or certificate that can't be parsed is
    // logged and left out. When the reference fails, the thumbprint isn't tried.
    const bool ok = readTokenReference(m_map.child(tokenReference, "Reference")) && readTokenByThumbprint(identifier);

    const auto isBare = [](const Entry& entry) { return !entry.cert; };
    // Once there is a certificate, keys without one are dropped, as a KeyValue beside it usually
    // repeats its key. One key value and two certificates leave two entries, in their old order.
    if (!std::all_of(m_entries.begin(), m_entries.end(), isBare))
        m_entries.erase(std::remove_if(m_entries.begin(), m_entries.end(), isBare), m_entries.end());
    return ok;
}

// The rotation moves just the signer and keeps the order of the others: A, B, C with C as the
// signer becomes C, A, B. Without a match nothing changes. The attempts go to a silent log, since
// keys that don't fit are to be expected here.
void KeyInfoReader::putSignerFirst(const SignatureValue& signature) {
    LogNull quiet;
    const auto signer = std::find_if(m_entries.begin(), m_entries.end(),
                                     [&](const Entry& e) { return signature.isMadeWith(*e.key, quiet); });
    if (signer != m_entries.end()) std::rotate(m_entries.begin(), signer, signer + 1);
}

// Null is allowed, so that the result of a search can be passed in directly. Certificates with the
// same DER are kept once, because KeyInfo often has one and also names it.
void KeyInfoReader::add(Certificate* cert) {
    if (!cert) return;
    auto shared = ClsRef<Certificate>::sharing(cert);
    for (const Entry& entry : m_entries) {
        if (entry.cert && entry.cert->x509().der().equals(cert->x509().der())) return;
    }
    auto key = std::make_unique<_zvPublicKey>();
    if (cert->getCertPublicKey(*key, m_log)) {
        m_log.LogInfo("Loaded public key from X.509 certificate in KeyInfo.");
    } else {
        // The certificate is kept even without a usable key. Its key object is never null, which
        // putSignerFirst relies on when it dereferences it.
        m_log.LogError("Failed to get public key from X.509 certificate.");
    }
    m_entries.push_back({std::move(key), std::move(shared)});
}

bool KeyInfoReader::addDer(const DataBuffer& der) {
    Certificate* cert = Certificate::createFromDer2(der.getData2(), der.getSize(), nullptr, m_log);
    add(cert);
    // The pointer is only tested here, not used. A certificate that was there already counts as
    // success too.
    return cert || failWith(m_log, "Failed to parse X.509 certificate.");
}

void KeyInfoReader::readKeyValue(int keyValue) {
    static constexpr struct {
        const char *tag, *loaded, *failed;
    } kForms[] = {
        {"RSAKeyValue", "Loaded public key from RSA XML in KeyInfo.", "Failed to parse public key RSA XML"},
        {"DSAKeyValue", "Loaded public key from DSA XML in KeyInfo.", "Failed to parse public key DSA XML"},
        {"ECKeyValue", "Loaded public key from ECDSA XML in KeyInfo.", "Failed to parse public key ECDSA XML"}};
    for (const auto& form : kForms) {
        const int element = m_map.child(keyValue, form.tag);
        if (element == kNone) continue;
        StringBuffer xml;
        m_map.whole(element).appendTo(xml);
        // Some signers leave carriage returns in the Base64 text, and these are written as
        // character references. The element is taken as raw text, so they would otherwise stand
        // among the digits.
        for (const char* lineEnd : {"&#13;", "&#xD;"}) xml.replaceAllOccurances(lineEnd, "");
        auto key = std::make_unique<_zvPublicKey>();
        if (!key->loadAnyXml(xml, m_log)) {
            m_log.LogError(form.failed);
            continue;
        }
        m_log.LogInfo(form.loaded);
        m_entries.push_back({std::move(key), {}});
    }
}

// ---- Certificates, and names for them ----

void KeyInfoReader::readX509Data(int data) {
    if (data == kNone) return;
    constexpr int kMaxCerts = 1000;
    int count = 0;
    DataBuffer der;
    for (int cert = m_map.child(data, "X509Certificate"); cert != kNone && count < kMaxCerts;
         cert = m_map.nextNamed(cert, "X509Certificate"), ++count) {
        // A certificate that can't be decoded is skipped, but counts towards the limit and in the
        // logged number.
        if (decodeContent(m_map, cert, der)) addDer(der);
    }
    m_log.LogDataLong("numX509Certificates", count);
    // The searches come after the embedded certificates, so that they can skip the repository for
    // one that has been read already.
    findByIssuerSerial(m_map.child(data, "X509IssuerSerial"));
    findBySubjectName(m_map.child(data, "X509SubjectName"));
    findByKeyId(m_map.child(data, "X509SKI"));
}

void KeyInfoReader::findByIssuerSerial(int issuerSerial) {
    constexpr unsigned int kMaxDigits = 1000;
    StringBuffer issuer, decimal, hex, commonName;
    DataBuffer serial;
    // The length is checked before the conversion, so that a huge number in the document can't
    // make it expensive.
    if (!m_repository || !m_map.content(m_map.child(issuerSerial, "X509IssuerName"), issuer) ||
        !m_map.content(m_map.child(issuerSerial, "X509SerialNumber"), decimal) || decimal.getSize() > kMaxDigits)
        return;
    m_log.LogDataSb("sbSerialNumber_dec", decimal);
    if (!serial.appendEncoded(decimal.getString(), "decimal") ||
        !DistinguishedName::getDnPart(issuer.getString(), "CN", commonName))
        return;
    // XML has the serial number in decimal, while certificates are compared and searched by hex:
    // 4660 becomes 1234. Of the issuer only the CN is used, so an issuer name without one finds
    // nothing.
    serial.toHexString(hex);
    m_log.LogDataSb("sbSerialNumber_hex", hex);
    commonName.trim2();
    LogNull quiet;
    for (const Entry& entry : m_entries) {
        if (entry.cert && entry.cert->x509().matchesIssuerCnAndSerial(commonName.getString(), hex.getString(), quiet))
            return;
    }
    add(m_repository->findCertificate(hex.getString(), commonName.getString(), nullptr, m_log));
}

void KeyInfoReader::findBySubjectName(int subjectName) {
    StringBuffer name, wanted, seen;
    if (!m_repository || !m_map.content(subjectName, name)) return;
    // Both names are brought into the same comparable form, so that a mere difference in notation
    // doesn't lead to a search for a certificate that is already there.
    DistinguishedName::toZvCanonHashKey(name.getString(), wanted);
    for (const Entry& entry : m_entries) {
        XString subject;
        if (entry.cert && entry.cert->getSubjectDN(subject, m_log) &&
            DistinguishedName::toZvCanonHashKey(subject.getUtf8(), seen) && seen.equals(wanted))
            return;
    }
    StringBuffer reversed, withoutTags;
    reverseName(name, reversed);
    // The repository is asked with the reversed name first and then with the order as written; the
    // first hit ends the search.
    for (const StringBuffer* order : {&reversed, &name}) {
        DistinguishedName::removeDnTags(order->getString(), withoutTags);
        if (Certificate* cert = m_repository->findBySubjectDN2(XString(withoutTags.getString()), m_log))
            return add(cert);
    }
}

// Serves X509SKI as well as the KeyIdentifier of a token reference. The text is handed over as it
// stands in the document, without decoding.
void KeyInfoReader::findByKeyId(int identifier) {
    StringBuffer keyId;
    if (m_repository && m_map.content(identifier, keyId))
        add(m_repository->findBySubjectKeyId(keyId.getString(), m_log));
}

// ---- WS-Security tokens ----

std::vector<int> KeyInfoReader::tokens() const {
    const XmlSlice wanted("BinarySecurityToken");
    std::vector<int> found;
    // Goes through the whole document, because WS-Security tokens usually stand in a header
    // outside the signature. The result is in document order, and both callers rely on that when
    // they fall back to the first.
    for (int element = 0; element < m_map.size(); ++element) {
        if (m_map.name(element).isNamed(wanted)) found.push_back(element);
    }
    return found;
}

bool KeyInfoReader::addToken(int token, bool isPath) {
    if (token == kNone) return failWith(m_log, "Failed to find the wsse:BinarySecurityToken element");
    DataBuffer der, last;
    // The result isn't tested: content that can't be decoded fails in the parsing below, with its
    // own message.
    decodeContent(m_map, token, der);
    if (isPath) {
        const BerSlice path(der);
        if (!path.isWellFormed()) return failWith(m_log, "Invalid binary security token content.");
        if (!path.first()) return failWith(m_log, "Invalid binary security token content..");
        m_log.LogInfo("Getting last cert from X509PKIPathv1...");
        // A PKIPath runs from the authority down to the end entity, so the last part is the
        // certificate of the signer. The check for a first part ensures that numParts() - 1 isn't
        // negative.
        path.part(path.numParts() - 1).appendTo(last);
    }
    return addDer(isPath ? last : der) || failWith(m_log, "Failed to get public key from cert.");
}

bool KeyInfoReader::readTokenReference(int reference) {
    // No reference isn't an error; true lets read go on to the thumbprint.
    if (reference == kNone) return true;
    StringBuffer uri, valueType;
    m_map.attribute(reference, "URI", uri);
    m_map.attribute(reference, "ValueType", valueType);
    if (uri.charAt(0) != '#' || !valueType.containsSubstring("#X509")) {
        m_log.LogError("Unhandled security token reference.");
        m_log.LogDataSb("uri", uri);
        m_log.LogDataSb("valueType", valueType);
        return false;
    }
    m_log.LogInfo("Need to locate BinarySecurityToken within XML...");
    m_log.LogDataSb("URI", uri);
    const bool isPath = valueType.containsSubstring("X509PKIPathv1");
    // The "#" is cut off for the search. An Id may occur on several elements, so the first
    // BinarySecurityToken among them is taken and others are passed over.
    for (int element : m_map.withId(uri.getString() + 1)) {
        if (m_map.name(element).isNamed("BinarySecurityToken")) return addToken(element, isPath);
    }
    m_log.LogInfo("Did not find a BinarySecurityToken with the specified URI.  Looking for any BinarySecurityToken...");
    const std::vector<int> all = tokens();
    return addToken(all.empty() ? kNone : all[0], isPath);
}

bool KeyInfoReader::readTokenByThumbprint(int identifier) {
    StringBuffer valueType;
    if (!m_map.attribute(identifier, "ValueType", valueType) || !valueType.containsSubstring("ThumbprintSHA1"))
        return true;
    m_log.LogInfo("Need to find the cert from the binary security token with a given SHA1 thumbprint...");
    DataBuffer wanted, der;
    decodeContent(m_map, identifier, wanted);
    int first = kNone;
    for (int token : tokens()) {
        if (!m_map.attribute(token, "ValueType", valueType) || !valueType.endsWith("#X509v3") ||
            !decodeContent(m_map, token, der))
            continue;
        DataBuffer thumbprint;
        // The thumbprint is the SHA-1 of the whole DER certificate, 20 bytes, and is compared in
        // binary form, so line breaks in the Base64 text don't matter.
        _zvHash::doHash(der.getData2(), der.getSize(), _zvHash::idSha1, thumbprint);
        if (thumbprint.equals(wanted)) return addToken(token, false);
        if (first == kNone) first = token;
    }
    // No thumbprint fitted, so the first X509v3 token that could be decoded is used. If there was
    // none, "first" is still kNone and addToken reports the failure.
    return addToken(first, false);
}
