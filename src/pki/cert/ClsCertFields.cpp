#include "core/codings/_clsEncode.h"
#include "core/time/ZelvaneSysTime.h"
#include "crypto/hash/_zvHash.h"
#include "objects/ClsDateTime.h"
#include "pki/cert/ClsCertCall.h"
#include "pki/x509/ZelvaneX509.h"

// ---- Names ----

bool ClsCert::getSubjectDn(int mode, bool reversed, XString& out, LogBase& log) const {
    CritSecExitor lock(this);
    out.clear();
    return certOrLog(log) && m_cert->getDN_ordered(Certificate::kSubjectName, reversed, mode, out, log);
}

bool ClsCert::getIssuerDn(int mode, bool reversed, XString& out, LogBase& log) const {
    CritSecExitor lock(this);
    out.clear();
    return certOrLog(log) && m_cert->getDN_ordered(Certificate::kIssuerName, reversed, mode, out, log);
}

void ClsCert::get_SubjectDN(XString& out) {
    if (const Read call{*this, out}) getSubjectDn(0, false, out, m_log);
}

void ClsCert::get_SubjectDnRv(XString& out) {
    if (const Read call{*this, out}) getSubjectDn(0, true, out, m_log);
}

void ClsCert::get_IssuerDN(XString& out) {
    if (const Read call{*this, out}) getIssuerDn(0, false, out, m_log);
}

void ClsCert::get_IssuerDnRv(XString& out) {
    if (const Read call{*this, out}) getIssuerDn(0, true, out, m_log);
}

void ClsCert::readSubjectPart(const char* part, XString& out) {
    if (const Read cert{*this, out}) cert->getSubjectPart(part, out, m_log);
}

void ClsCert::readIssuerPart(const char* part, XString& out) {
    if (const Read cert{*this, out}) cert->getIssuerPart(part, out, m_log);
}

bool ClsCert::GetSubjectPart(const XString& name, XString& out) {
    const Call cert(*this, "GetSubjectPart", out);
    return cert.finish(cert && cert->getSubjectPart(name.getUtf8(), out, m_log));
}

void ClsCert::get_Rfc822Name(XString& out) {
    if (const Read cert{*this, out}) cert->getRfc822Name(out, m_log);
}

void ClsCert::get_SubjectAlternativeName(XString& out) {
    if (const Read cert{*this, out}) cert->getSubjectAlternativeNameXml(out, m_log);
}

bool ClsCert::getAlias(XString& out, LogBase& log) const {
    CritSecExitor lock(this);
    out.clear();
    if (!certOrLog(log)) return false;
    CritSecExitor certLock(m_cert);
    return out.setFromSbUtf8(m_cert->m_bagAttrs.friendlyName) && !out.isEmpty();
}

// ---- Numbers, hashes and extensions ----

int ClsCert::get_CertVersion() {
    const Read cert(*this);
    return cert ? cert->getVersion() : 0;
}

void ClsCert::get_SerialNumber(XString& out) {
    if (const Read cert{*this, out}) cert->getSerialNumber(out, m_log);
}

void ClsCert::get_SerialDecimal(XString& out) {
    if (const Read cert{*this, out}) cert->getSerialDecimal(out);
}

void ClsCert::get_Sha1Thumbprint(XString& out) {
    if (const Read cert{*this, out}) cert->getSha1ThumbprintX(out);
}

void ClsCert::get_SubjectKeyId(XString& out) {
    if (const Read cert{*this, out}) cert->getSubjectKeyIdentifier(out.getUtf8Sb_rw(), m_log);
}

void ClsCert::get_AuthorityKeyId(XString& out) {
    DataBuffer id;
    if (const Read cert{*this, out}) cert->getAuthorityKeyIdentifier(id, &out);
}

void ClsCert::get_OcspUrl(XString& out) {
    if (const Read cert{*this, out}) cert->getOcspUrl(out.getUtf8Sb_rw(), m_log);
}

static bool encodeHash(const unsigned char* data, unsigned int n, const XString& hashAlg, const XString& encoding,
                       XString& out, LogBase& log) {
    DataBuffer digest;
    return n && _zvHash::hashByName(hashAlg.getUtf8(), data, n, digest, log) &&
           _clsEncode(encoding).encodeBinary(digest, out, false, log);
}

bool ClsCert::GetSpkiFingerprint(const XString& hashAlg, const XString& encoding, XString& out) {
    const Call cert(*this, "GetSpkiFingerprint", out);
    if (m_log.m_verboseLogging) {
        m_log.LogDataX("hashAlg", hashAlg);
        m_log.LogDataX("encoding", encoding);
    }
    const BerSlice keyInfo = cert ? cert->x509().publicKeyInfo() : BerSlice();
    return cert.finish(encodeHash(keyInfo.data(), keyInfo.size(), hashAlg, encoding, out, m_log));
}

// The parts are those that an OCSP request names a certificate by.
bool ClsCert::getHashedPart(const XString& part, DataBuffer& out) {
    if (part.equalsIgnoreCaseUtf8("IssuerDN")) return m_cert->getPartDer(Certificate::kIssuerName, out, m_log);
    if (part.equalsIgnoreCaseUtf8("SubjectDN")) return m_cert->getPartDer(Certificate::kSubjectName, out, m_log);
    if (part.equalsIgnoreCaseUtf8("SubjectPublicKey")) return m_cert->getPublicKeyBits(out);
    if (!part.equalsIgnoreCaseUtf8("IssuerPublicKey")) return failWithName(m_log, part.getUtf8(), "part to hash");
    const Certificate* issuer = findIssuerCertificate(m_cert, m_log);
    return issuer ? issuer->getPublicKeyBits(out) : failWith(m_log, "Failed to get issuer cert.");
}

bool ClsCert::HashOf(const XString& part, const XString& hashAlg, const XString& encoding, XString& out) {
    const Call cert(*this, "HashOf", "No cert loaded.");
    out.clear();
    DataBuffer hashed;
    return cert.finish(cert && getHashedPart(part, hashed) &&
                       encodeHash(hashed.getData2(), hashed.getSize(), hashAlg, encoding, out, m_log));
}

bool ClsCert::GetExtensionAsXml(const XString& oid, XString& out) {
    const Call cert(*this, "GetExtensionAsXml", out);
    m_log.LogDataX("oid", oid);
    return cert.finish(cert && (cert->getExtensionXml(oid.getUtf8(), out.getUtf8Sb_rw(), m_log) ||
                                notFound(m_log, "extension", oid.getUtf8())));
}

bool ClsCert::GetExtensionAsText(const XString& oid, XString& out) {
    const Call cert(*this, "GetExtensionAsText", out);
    m_log.LogDataX("oid", oid);
    StringBuffer text;
    return cert.finish(cert &&
                       (cert->getExtensionText(oid.getUtf8(), text) || notFound(m_log, "extension", oid.getUtf8())) &&
                       out.setFromUtf8(text.getString()));
}

// ---- Validity ----

void ClsCert::getValidity(const char* context, Bound bound, ZelvaneSysTime& out) {
    const Call cert(*this, context, "No certificate, returning current date/time.");
    out.getCurrentGmt();
    if (cert) ((*cert).*bound)(out, m_log);
}

void ClsCert::get_ValidFrom(ZelvaneSysTime& out) {
    const PropertyRead read(*this);
    getValidity("ValidFrom", &Certificate::getValidFrom, out);
}

void ClsCert::get_ValidTo(ZelvaneSysTime& out) {
    const PropertyRead read(*this);
    getValidity("ValidTo", &Certificate::getValidTo, out);
}

void ClsCert::get_ValidFromStr(XString& out) {
    ZelvaneSysTime time;
    get_ValidFrom(time);
    time.getRfc822String(out.getUtf8Sb_rw());
}

void ClsCert::get_ValidToStr(XString& out) {
    ZelvaneSysTime time;
    get_ValidTo(time);
    time.getRfc822String(out.getUtf8Sb_rw());
}

ClsDateTime* ClsCert::newValidityDate(const char* context, Bound bound) {
    ClsDateTime* date = ClsDateTime::createNewCls();
    if (date) getValidity(context, bound, *date->getZelvaneSysTime());
    return date;
}

ClsDateTime* ClsCert::GetValidFromDt() { return newValidityDate("GetValidFromDt", &Certificate::getValidFrom); }
ClsDateTime* ClsCert::GetValidToDt() { return newValidityDate("GetValidToDt", &Certificate::getValidTo); }

// ---- What it is and is for ----

bool ClsCert::ask(bool (Certificate::*question)(LogBase&) const) {
    const Read cert(*this);
    return cert && ((*cert).*question)(m_log);
}

bool ClsCert::get_Expired() { return ask(&Certificate::isCertExpired); }
bool ClsCert::get_IsRoot() { return ask(&Certificate::isIssuerSelf); }
bool ClsCert::get_SelfSigned() { return ask(&Certificate::isIssuerSelf); }
bool ClsCert::get_ForCodeSigning() { return ask(&Certificate::forCodeSigning); }
bool ClsCert::get_ForTimeStamping() { return ask(&Certificate::forTimeStamping); }
bool ClsCert::get_ForSecureEmail() { return ask(&Certificate::forSecureEmail); }

bool ClsCert::get_ForServerAuthentication() { return ask(&Certificate::forServerAuthentication); }

bool ClsCert::get_ForClientAuthentication() { return ask(&Certificate::forClientAuthentication); }

void ClsCert::get_ExtendedKeyUsage(XString& out) {
    if (const Read cert{*this, out}) cert->getExtendedKeyUsage(out);
}

unsigned int ClsCert::get_IntendedKeyUsage() {
    const Read cert(*this);
    return cert ? cert->getIntendedKeyUsage(m_log) : 0;
}
