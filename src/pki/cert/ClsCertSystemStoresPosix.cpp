// What only Windows can answer, as other systems do.

#include "pki/cert/ClsCertCall.h"

static const char kNoRevocation[] =
    "Not implemented on non-Windows.  This property is deprecated and will be replaced with an appropriate method that "
    "allows for OCSP functionality.";

bool ClsCert::get_Revoked() { return false; }

int ClsCert::CheckRevoked() {
    // Kept apart from a yes or no: the state of the certificate is unknown, whether or not one is
    // there.
    constexpr int kUnknown = -1;
    const Call cert(*this, "CheckRevoked");
    // The explanation is logged only when `cert` tests true; the result is logged and returned
    // either way.
    if (cert) m_log.LogError(kNoRevocation);
    m_log.LogDataLong("revokedResult", kUnknown);
    return kUnknown;
}

int ClsCert::CheckSmartCardPin() {
    const Call call(*this, "CheckSmartCardPin", nullptr);
    return -1;
}

// ---- Key containers ----

bool ClsCert::get_HasKeyContainer() { return false; }
bool ClsCert::get_MachineKeyset() { return false; }
bool ClsCert::get_Silent() { return false; }
// The caller's string may still hold text from before, so it is emptied to say that there is no
// container.
void ClsCert::get_KeyContainerName(XString& out) { out.clear(); }
void ClsCert::get_CspName(XString& out) { out.clear(); }

bool ClsCert::LinkPrivateKey(const XString&, bool, bool) {
    // None of the arguments is read: the call is opened only to be finished as failed.
    return Call(*this, "LinkPrivateKey", nullptr).finish(false);
}

// ---- Searches in the system's stores, which find nothing ----

bool ClsCert::LoadByCommonName(const XString& commonName) {
    const Call call(*this, "LoadByCommonName", nullptr);
    m_log.LogDataX("commonName", commonName);
    // No store is searched; null goes to hold before the failure is reported.
    hold(nullptr);
    return call.finish(failWith(m_log, "Failed to find certificate."));
}

bool ClsCert::LoadByEmailAddress(const XString& emailAddress) {
    const Call call(*this, "LoadByEmailAddress", nullptr);
    m_log.LogDataX("emailAddress", emailAddress);
    beginLoad();
    return call.finish(failWith(m_log, "Certificate not found."));
}

bool ClsCert::LoadByIssuerAndSerialNumber(const XString&, const XString&) {
    const Call call(*this, "LoadByIssuerAndSerialNumber", nullptr);
    // The issuer and the serial number are neither used nor logged.
    beginLoad();
    return call.finish(failWith(m_log, "Certificate not found."));
}

bool ClsCert::LoadBySubjectOid(const XString& oid, const XString& value) {
    const Call call(*this, "LoadBySubjectOid", nullptr);
    m_log.LogDataX("oid", oid);
    m_log.LogDataX("value", value);
    beginLoad();
    return call.finish(failWith(m_log, "Certificate not found."));
}

bool ClsCert::LoadByThumbprint(const XString& thumbprint, const XString& encoding) {
    constexpr unsigned int kMd5 = 16, kSha1 = 20;
    const Call call(*this, "LoadByThumbprint", nullptr);
    m_log.LogDataX("hash", thumbprint);
    m_log.LogDataX("encoding", encoding);
    DataBuffer hash;
    // The decoded size decides, whatever the encoding: 40 hex digits make 20 bytes and pass as
    // SHA-1, 32 make 16 and pass as MD5.
    hash.appendEncoded(thumbprint.getUtf8(), encoding.getUtf8(), m_log);
    if (hash.getSize() != kMd5 && hash.getSize() != kSha1)
        return call.finish(failWith(m_log, "Hash must be 16 bytes (md5) or 20 bytes (sha1)"));
    // Comes after the size check, so a hash of another length returns before hold is called.
    hold(nullptr);
    return call.finish(failWith(m_log, "Failed to find certificate."));
}
