#include "pki/x509/Certificate.h"

#include <initializer_list>
#include <new>

#include "core/codings/ContentCoding.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/strings/chars/CStrings.h"
#include "core/time/_zvDateParser.h"
#include "core/time/ZelvaneSysTime.h"
#include "pki/store/SystemCerts.h"
#include "pki/system/SystemKeys.h"
#include "pki/x509/PkiPath.h"
#include "pki/x509/X509Oids.h"
#include "pki/x509/ZelvaneX509.h"
#include "pki/x509/ZelvaneX509Holder.h"

Certificate::Certificate(ZelvaneX509& x509) : m_x509(&x509) { x509.incRefCount(); }

Certificate::~Certificate() {
    unlinkFromPkcs11Session();
    setScMinidriver(nullptr, 0, false);
    SystemKeys::release(m_msCert);
    m_x509->decRefCount();
}

Certificate* Certificate::createFromZelvaneX509_2(ZelvaneX509* x509) {
    return x509 ? new (std::nothrow) Certificate(*x509) : nullptr;
}

Certificate* Certificate::createNewCert() { return createFromZelvaneX509_2(ZelvaneX509Holder().getX509Ptr()); }

// ---- Names ----

bool Certificate::getSubjectDN(XString& out, LogBase& log) const {
    return m_x509->getDN(ZelvaneX509::kSubject, ZelvaneX509::kLabelled, out, log);
}

bool Certificate::getIssuerDN(XString& out, LogBase& log) const {
    return m_x509->getDN(ZelvaneX509::kIssuer, ZelvaneX509::kLabelled, out, log);
}

bool Certificate::getSubjectDN_noTags(XString& out, LogBase& log) const {
    return m_x509->getDN(ZelvaneX509::kSubject, ZelvaneX509::kValuesOnly, out, log);
}

bool Certificate::getIssuerDN_noTags(XString& out, LogBase& log) const {
    return m_x509->getDN(ZelvaneX509::kIssuer, ZelvaneX509::kValuesOnly, out, log);
}

bool Certificate::getDN_ordered(Part name, bool reverse, int mode, XString& out, LogBase& log) const {
    const auto whose = name == kSubjectName ? ZelvaneX509::kSubject : ZelvaneX509::kIssuer;
    return reverse ? m_x509->getDN_reverseOrder(whose, ZelvaneX509::kLabelled, mode, out, log)
                   : m_x509->getDN(whose, ZelvaneX509::kLabelled, out, log, mode);
}

Asn1* Certificate::getSubjectDnAsn(LogBase& log) const { return m_x509->getDnAsn(ZelvaneX509::kSubject, log); }
Asn1* Certificate::getIssuerDnAsn(LogBase& log) const { return m_x509->getDnAsn(ZelvaneX509::kIssuer, log); }

// Null for what is no short name.
static const char* oidOfPart(const char* part) {
    static const struct {
        const char *name, *oid;
    } kParts[] = {{"CN", "2.5.4.3"},  {"C", "2.5.4.6"}, {"L", "2.5.4.7"},  {"O", "2.5.4.10"},
                  {"OU", "2.5.4.11"}, {"S", "2.5.4.8"}, {"ST", "2.5.4.8"}, {"E", "1.2.840.113549.1.9.1"}};
    for (const auto& known : kParts) {
        if (!zvStrCmp(part, known.name)) return known.oid;
    }
    return nullptr;
}

static bool failWithPart(const char* message, const char* part, LogBase& log) {
    log.LogError(message);
    log.LogData("part", part);
    return false;
}

bool Certificate::getSubjectPart(const char* part, XString& out, LogBase& log) const {
    out.clear();
    if (!part) return false;
    const char* oid = zvStrCmp(part, "SERIALNUMBER") ? oidOfPart(part) : X509Oids::kSerialNumberAttribute;
    if (oid) return m_x509->get_SubjectValue(oid, out, log);
    return m_x509->get_SubjectValue(part, out, log) || failWithPart("Unrecognized certificate subject part", part, log);
}

// "SERIALNUMBER" has always been an unknown name here. getIssuerSerial has that part.
bool Certificate::getIssuerPart(const char* part, XString& out, LogBase& log) const {
    out.clear();
    if (!part) return false;
    if (const char* oid = oidOfPart(part)) return m_x509->get_IssuerValue(oid, out, log);
    return m_x509->get_IssuerValue(part, out, log) || failWithPart("Unrecognized certificate issuer part", part, log);
}

bool Certificate::getIssuerSerial(XString& out, LogBase& log) const { return m_x509->get_IssuerSerial(out, log); }

bool Certificate::getPartDer(Part which, DataBuffer& out, LogBase& log) const {
    out.clear();
    if (which == kIssuerName) return m_x509->issuerName().appendTo(out);
    return which == kSubjectName ? m_x509->subjectName().appendTo(out) : getPublicKeyAsDER(out, log);
}

bool Certificate::getRfc822Name(XString& out, LogBase& log) const { return m_x509->getRfc822Name(out, log); }
bool Certificate::getEmailAddress(XString& out, LogBase& log) const { return m_x509->getEmailAddress(out, log); }

bool Certificate::getSubjectAlternativeNameXml(XString& out, LogBase& log) const {
    return m_x509->getSubjectAlternativeNameXml(out, log);
}

// ---- Other fields ----

int Certificate::getVersion() const {
    XString version;
    return m_x509->get_Version(version) ? version.intValue() : 0;
}

bool Certificate::getSerialNumber(XString& out, LogBase&) const { return m_x509->get_SubjectSerial(out); }

bool Certificate::getSerialDecimal(XString& out) const {
    out.clear();
    return m_x509->serialNumber().appendContentDecimal(out.getUtf8Sb_rw());
}

bool Certificate::getSha1Thumbprint(DataBuffer& out) const { return m_x509->get_Sha1Thumbprint(out); }

void Certificate::getSha1ThumbprintX(XString& out) const {
    out.clear();
    m_x509->get_Sha1ThumbprintX(out);
}

void Certificate::getValidFrom(ZelvaneSysTime& out, LogBase& log) const {
    m_x509->get_Valid_To_or_From_UTC(ZelvaneX509::kFrom, out, log);
}

void Certificate::getValidTo(ZelvaneSysTime& out, LogBase& log) const {
    m_x509->get_Valid_To_or_From_UTC(ZelvaneX509::kTo, out, log);
}

bool Certificate::isCertExpired(LogBase& log) const { return m_x509->isCertExpired(log); }

// ---- Extensions ----

bool Certificate::getExtensionXml(const char* oid, StringBuffer& out, LogBase& log) const {
    return m_x509->getExtensionAsnXmlByOid(oid, out, log);
}

bool Certificate::getExtensionText(const char* oid, StringBuffer& out) const {
    return m_x509->getExtensionTextByOid(oid, out);
}

bool Certificate::getSubjectKeyIdentifier(StringBuffer& out, LogBase& log) const {
    return m_x509->getSubjectKeyIdentifier(out, log);
}

bool Certificate::getAuthorityKeyIdentifier(DataBuffer& out, XString* base64) const {
    const BerSlice id = m_x509->authorityKeyId();
    out.clear();
    if (base64) {
        base64->clear();
        id.appendContentBase64(base64->getUtf8Sb_rw());
    }
    return id.appendContent(out) && !out.empty();
}

bool Certificate::getExtendedKeyUsage(XString& out) const {
    static const struct {
        const char *oid, *name;
    } kUsages[] = {{X509Oids::kServerAuth, "serverAuth"},     {X509Oids::kClientAuth, "clientAuth"},
                   {X509Oids::kCodeSigning, "codeSigning"},   {X509Oids::kEmailProtection, "emailProtection"},
                   {X509Oids::kTimeStamping, "timeStamping"}, {X509Oids::kOcspSigning, "OCSPSigning"}};
    out.clear();
    for (const auto& usage : kUsages) {
        if (m_x509->hasExtendedKeyUsage(usage.oid)) out.getUtf8Sb_rw().append2(out.isEmpty() ? "" : ",", usage.name);
    }
    return m_x509->hasExtension(X509Oids::kExtendedKeyUsage);
}

unsigned int Certificate::getIntendedKeyUsage(LogBase& log) const {
    const int usage = m_x509->keyUsage();
    if (usage < 0) return 0;
    log.LogHex("intendedKeyUsage", static_cast<unsigned int>(usage));
    return static_cast<unsigned int>(usage);
}

bool Certificate::forServerAuthentication(LogBase&) const { return m_x509->hasExtendedKeyUsage(X509Oids::kServerAuth); }
bool Certificate::forClientAuthentication(LogBase&) const { return m_x509->hasExtendedKeyUsage(X509Oids::kClientAuth); }
bool Certificate::forCodeSigning(LogBase&) const { return m_x509->hasExtendedKeyUsage(X509Oids::kCodeSigning); }
bool Certificate::forTimeStamping(LogBase&) const { return m_x509->hasExtendedKeyUsage(X509Oids::kTimeStamping); }

bool Certificate::forSecureEmail(LogBase& log) const {
    if (!m_x509->hasExtension(X509Oids::kExtendedKeyUsage)) return false;
    XString address;
    return m_x509->hasExtendedKeyUsage(X509Oids::kEmailProtection) ||
           (m_x509->get_SubjectE(address, log) && address.containsSubstringUtf8("@"));
}

// ---- The issuer ----

bool Certificate::isIssuerSelf(LogBase& log) const { return m_x509->isIssuerSelf(log); }

Certificate* Certificate::findIssuerCertificate(SystemCerts& repository, LogBase& log) {
    LogContextExitor context(log, "findIssuerCertificate");
    return isIssuerSelf(log) ? this : repository.sysCertsFindIssuer(*this, log);
}

bool Certificate::verifyCertSignature(const Certificate* issuer, LogBase& log) const {
    return m_x509->verifyCertSignature(issuer ? issuer->m_x509 : nullptr, log);
}

// ---- Exporting ----

bool Certificate::getDEREncodedCert(DataBuffer& out) const { return m_x509->getCertDer(out); }
unsigned int Certificate::getDEREncodedCertSize() const { return m_x509->getCertDerSize(); }
bool Certificate::toXml(XString& out) const { return m_x509->getXml(out); }

bool Certificate::getEncodedCertForPem(StringBuffer& out) const {
    constexpr unsigned int kLine = 64;
    ContentCoding coding;
    coding.setLineLength(kLine);
    const DataBuffer& der = m_x509->der();
    return !der.empty() && coding.encodeBase64(der.getData2(), der.getSize(), out);
}

bool Certificate::getPem(StringBuffer& out) const {
    return !m_x509->der().empty() && _zvPublicKey::derToPem("CERTIFICATE", m_x509->der(), out);
}

bool Certificate::getX509PKIPathv1(StringBuffer& out, LogBase& log) const {
    return appendPkiPath(m_x509->der(), out, log);
}

bool Certificate::saveCert(const char* path, LogBase& log) const {
    if (!m_x509->der().empty()) return m_x509->der().saveToFileUtf8(path, &log);
    return failWith(log, "Empty certificate.");
}

static void appendJsonText(const char* name, StringBuffer text, StringBuffer& out) {
    text.jsonEscape();
    out.append3("\"", name, "\":\"");
    out.append2(text.getString(), "\"");
}

bool Certificate::appendDescriptiveJson(StringBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "cert_appendDescriptiveJson");
    XString text;
    if (getSerialNumber(text, log)) {
        appendJsonText("serial", text.getUtf8Sb(), out);
        out.appendChar(',');
    }
    for (const auto bound : {ZelvaneX509::kFrom, ZelvaneX509::kTo}) {
        ZelvaneSysTime time;
        StringBuffer date;
        if (m_x509->get_Valid_To_or_From_UTC(bound, time, log))
            _zvDateParser::SysTimeToRfc3339(time, true, false, date, true);
        appendJsonText(bound == ZelvaneX509::kFrom ? "validFrom" : "validTo", date, out);
        out.appendChar(',');
    }
    out.append3("\"expired\":", isCertExpired(log) ? "true" : "false", ",\"subject\": {");
    m_x509->getDnJson(ZelvaneX509::kSubject, out, log);
    out.append("}, \"issuer\": {");
    m_x509->getDnJson(ZelvaneX509::kIssuer, out, log);
    out.appendChar('}');

    LogNull quiet;
    if (getRfc822Name(text, quiet)) {
        out.appendChar(',');
        appendJsonText("san", text.getUtf8Sb(), out);
    }
    if (_zvPublicKey key; getCertPublicKey(key, quiet)) {
        out.append3(",\"keyType\":\"", key.keyTypeStr(), "\",\"keySize\":\"");
        out.append(key.getBitLength());
        out.appendChar('"');
    }
    return true;
}
