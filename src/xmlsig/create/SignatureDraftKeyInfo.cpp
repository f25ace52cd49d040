/*
 * Writes the KeyInfo element of a signature as text at the end of m_rest, with the content that
 * the keyInfoType setting asks for. buildKeyInfo opens the element, hands one XmlSigWriter to the
 * methods for a bare key or for certificate data, and closes it again. m_key and m_kind are read
 * here and must be set before. Where false is returned after the element was opened, m_rest holds
 * an unfinished KeyInfo, so the draft can't be used further.
 */
#include "core/log/LogContextExitor.h"
#include "pki/cert/ClsCert.h"
#include "pki/cert/ClsCertChain.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/ZelvaneX509.h"
#include "publickey/ec/_zvEccKey.h"
#include "xmlsig/create/SignatureDraft.h"

// An XML declaration may stand only at the start of a document, so XML that goes inside KeyInfo
// has to lose its own. If no "?>" ends the declaration, the text is kept whole, only trimmed.
static StringBuffer withoutDeclaration(const StringBuffer& xml) {
    const char* end = xml.beginsWithIgnoreCase("<?xml ") ? xml.findSubstr("?>") : nullptr;
    StringBuffer rest(end ? end + 2 : xml.getString());
    rest.trim2();
    return rest;
}

bool SignatureDraft::buildKeyInfo() {
    LogContextExitor context(m_log, "buildKeyInfo");
    const auto is = [&](const char* type) { return m_settings.keyInfoType.equalsIgnoreCase(type); };
    if (!m_settings.keyInfoType.getSize() || is("None")) return true;
    // An HMAC key is secret and can't be shown as a KeyValue, so with one this succeeds and writes
    // no KeyInfo at all.
    if (is("KeyValue") && (m_kind == xmlsig::KeyKind::kHmac || m_key.isEmpty()))
        return !m_hmacKey.empty() || failWith(m_log, "No private key, certificate or HMAC key has been set.");

    XmlSigWriter writer = writerTo(m_rest);
    writer.line(1).start("KeyInfo").attributeIfSet("Id", m_settings.keyInfoId).open();
    if (is("KeyName")) {
        if (!m_settings.keyInfoKeyName.getSize())
            return failWith(m_log, "The KeyInfoKeyName property needs to be set if the KeyInfoType equals \"KeyName\"");
        writer.line(2).start("KeyName").open().text(m_settings.keyInfoKeyName).end("KeyName");
    } else if (is("KeyValue")) {
        if (!writeKeyValue(m_key, writer)) return false;
    } else if (is("X509Data") || is("X509Data+KeyValue")) {
        if (!writeX509Data(!is("X509Data"), writer)) return false;
    } else if (is("Custom")) {
        if (!m_settings.customKeyInfoXml.getSize())
            return failWith(m_log,
                            "The CustomKeyInfoXml property needs to be set if the KeyInfoType equals \"Custom\"");
        // Goes in unescaped and unparsed. Whether it is well-formed shows when
        // computeReferenceDigests loads m_rest.
        writer.raw(withoutDeclaration(m_settings.customKeyInfoXml));
    } else {
        failWithName(m_log, m_settings.keyInfoType.getString(), "KeyInfoType",
                     "KeyValue, X509Data, X509Data+KeyValue, KeyName, Custom and None");
        m_log.LogDataSb("keyInfoType", m_settings.keyInfoType);
        return failWith(m_log, "Unrecognized KeyInfoType");
    }
    writer.line(1).end("KeyInfo");
    return true;
}

// The writer isn't touched before the key's XML is complete, so a false return leaves the output
// as it was. writeX509Data relies on this when it goes on without a KeyValue.
bool SignatureDraft::writeKeyValue(const _zvPublicKey& key, XmlSigWriter& writer) {
    StringBuffer xml;
    if (key.isEcc()) {
        if (!key.getEccKey_careful()->toEccPublicKeyXmlDSig(xml, m_log)) return false;
    } else {
        if ((!key.isRsa() && !key.isDsa()) || !key.toPubKeyXml(xml, m_log)) return false;
        xml.removeFws();
        // The first letter is left out of the pattern, so that it fits both RSAPublicKey and
        // DSAPublicKey, in start and end tags alike.
        xml.replaceAllOccurances("SAPublicKey>", "SAKeyValue>");
        const char* prefix = m_settings.sigNamespacePrefix.getString();
        StringBuffer start, wrongEnd, end;
        if (*prefix && start.append3("<", prefix, ":") && wrongEnd.append3("<", prefix, ":/") &&
            end.append3("</", prefix, ":")) {
            // The order matters: with the prefix "ds" the first pass also turns "</Modulus>" into
            // "<ds:/Modulus>", which the second pass then changes to "</ds:Modulus>".
            xml.replaceAllOccurances("<", start.getString());
            xml.replaceAllOccurances(wrongEnd.getString(), end.getString());
        }
    }
    writer.line(2).start("KeyValue").open().line(3).raw(xml).line(2).end("KeyValue");
    return true;
}

void SignatureDraft::writeCertificates(XmlSigWriter& writer) {
    const auto write = [&](const Certificate* cert) {
        if (cert) writer.line(3).element("X509Certificate", base64Of(cert->x509().der(), false));
    };
    const ClsRef<ClsCertChain> chain(
        m_settings.x509Type.containsSubstringNoCase("Chain") ? m_settings.cert->getCertChain(false, m_log) : nullptr);
    // If no chain was asked for or none could be had, the signing certificate is written alone.
    if (!chain) return write(m_settings.cert->getCertificateDoNotDelete());
    for (int i = 0; i < chain->get_NumCerts(); ++i) write(chain->getCert_doNotDelete(i, m_log));
}

bool SignatureDraft::writeName(const char* tag, bool subject, XmlSigWriter& writer) {
    const bool reversed = !m_profile.encodedNameOrder && !m_profile.polishEHealth;
    XString name;
    const bool found = subject ? m_settings.cert->getSubjectDn(m_profile.certDnFormat, reversed, name, m_log)
                               : m_settings.cert->getIssuerDn(m_profile.certDnFormat, reversed, name, m_log);
    if (!found || name.isEmpty()) return failWith(m_log, "The certificate's name is empty.");
    StringBuffer& text = name.getUtf8Sb_rw();
    text.replaceXMLSpecial();
    // The subject stands directly in X509Data, the issuer one level deeper in X509IssuerSerial.
    writer.line(subject ? 3 : 4).element(tag, text);
    return true;
}

bool SignatureDraft::writeIssuerSerial(XmlSigWriter& writer) {
    XString serial;
    writer.line(3).start("X509IssuerSerial").open();
    if (!writeName("X509IssuerName", false, writer) ||
        !m_settings.cert->getCertificateDoNotDelete()->getSerialDecimal(serial))
        return false;
    writer.line(4).element("X509SerialNumber", serial.getUtf8Sb()).line(3).end("X509IssuerSerial");
    return true;
}

bool SignatureDraft::writeX509Data(bool withKeyValue, XmlSigWriter& writer) {
    if (!m_settings.cert)
        return failWith(m_log, "The SetX509Cert method needs to be called to provide a certificate for the KeyInfo.");
    const Certificate& cert = *m_settings.cert->getCertificateDoNotDelete();
    const auto wants = [&](const char* part) { return m_settings.x509Type.containsSubstringNoCase(part); };
    _zvPublicKey key;
    // A certificate whose public key can't be read only loses the KeyValue; X509Data is still
    // written.
    if (withKeyValue) withKeyValue = cert.getCertPublicKey(key, m_log);
    if (withKeyValue && !m_profile.basque) writeKeyValue(key, writer);

    writer.line(2).start("X509Data").open();
    // Taken after the start tag, so that an unchanged size further down means that X509Data would
    // be empty.
    const unsigned int begin = m_rest.getSize();
    if (wants("Certificate") || wants("CertChain")) writeCertificates(writer);
    // This profile wants the issuer and serial before the subject name, the others after it. The
    // two conditions exclude each other, so the element is written once at most.
    if (m_profile.polishEHealth && wants("IssuerSerial") && !writeIssuerSerial(writer)) return false;
    if (wants("SubjectName") && !writeName("X509SubjectName", true, writer)) return false;
    if (!m_profile.polishEHealth && wants("IssuerSerial") && !writeIssuerSerial(writer)) return false;
    if (m_settings.x509Type.containsSubstring("SKI")) {
        StringBuffer keyId;
        cert.getSubjectKeyIdentifier(keyId, m_log);
        writer.line(3).element("X509SKI", keyId);
    }
    if (m_rest.getSize() == begin) return failWith(m_log, "The X509Type names nothing that X509Data can hold.");
    writer.line(2).end("X509Data");

    if (withKeyValue && m_profile.basque) writeKeyValue(key, writer);
    return true;
}
