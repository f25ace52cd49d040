// What only Windows can answer.

#include <optional>

#include "core/base/ClsRef.h"
#include "pki/cert/ClsCertCall.h"
#include "pki/store/SystemCerts.h"
#include "windows/certstore/WindowsCertStores.h"
#include "windows/cng/HeldKey.h"

using Stores = WindowsCertStores;

// No source is asked: CheckRevoked does that.
bool ClsCert::get_Revoked() {
    const Read cert(*this);
    return false;
}

int ClsCert::CheckRevoked() {
    const Call cert(*this, "CheckRevoked", nullptr);
    int answer = -1;
    if (!cert) return answer;
    CritSecExitor lock(&*cert);
    if (const MsCertificate* half = MsCertificate::of(*cert, m_log))
        answer = half->checkRevoked(m_log);
    else
        m_log.LogError("Failed to create MS certificate object.");
    m_log.LogDataLong("revokedResult", answer);
    return answer;
}

int ClsCert::CheckSmartCardPin() {
    const Call cert(*this, "CheckSmartCardPin", "No certificate has yet been loaded.");
    return cert ? HeldKey(*cert, m_log).checkPin() : HeldKey::kNotAsked;
}

// ---- Key containers ----

static std::optional<KeyProvInfo> keyProvInfoOf(const Certificate* cert, LogBase& log) {
    if (!cert) return {};
    CritSecExitor lock(cert);
    MsCertificate* half = MsCertificate::of(*cert, log);
    const KeyProvInfo* info = half ? half->keyProvInfo(log) : nullptr;
    return info ? std::optional(*info) : std::nullopt;
}

bool ClsCert::get_HasKeyContainer() {
    const Read call(*this);
    return keyProvInfoOf(m_cert, m_log).has_value();
}

bool ClsCert::get_MachineKeyset() {
    const Read call(*this);
    return keyProvInfoOf(m_cert, m_log).value_or(KeyProvInfo()).address.machineKeyset;
}

bool ClsCert::get_Silent() {
    const Read call(*this);
    return keyProvInfoOf(m_cert, m_log).value_or(KeyProvInfo()).silent;
}

void ClsCert::get_KeyContainerName(XString& out) {
    const Read call(*this);
    out.setFromUtf8(keyProvInfoOf(m_cert, m_log).value_or(KeyProvInfo()).address.container.c_str());
}

void ClsCert::get_CspName(XString& out) {
    const Read call(*this);
    out.setFromUtf8(keyProvInfoOf(m_cert, m_log).value_or(KeyProvInfo()).address.provider.c_str());
}

bool ClsCert::LinkPrivateKey(const XString&, bool, bool) {
    return Call(*this, "LinkPrivateKey", nullptr).finish(false);
}

// ---- Searches in the system's stores ----

// Takes a certificate of this object's repository.
bool ClsCert::finishSearch(Certificate* found, const char* message) {
    if (!found) return failWith(m_log, message);
    hold(found);
    checkPropagateSmartCardPin(m_log);
    return true;
}

bool ClsCert::LoadByCommonName(const XString& commonName) {
    const Call call(*this, "LoadByCommonName", nullptr);
    m_log.LogDataX("commonName", commonName);
    beginLoad();
    auto search = [&](const CertificateStore& store, Stores::Name) {
        return store.findBySubjectPart("CN", commonName.getUtf8());
    };
    const SystemCerts* repository = getSystemCertsPtr();
    return call.finish(repository && finishSearch(Stores::addTo(*repository, Stores::kStandardOrder, search, m_log),
                                                  "Failed to find certificate."));
}

bool ClsCert::LoadByThumbprint(const XString& thumbprint, const XString& encoding) {
    constexpr unsigned int kMd5 = 16, kSha1 = 20;
    const Call call(*this, "LoadByThumbprint", nullptr);
    m_log.LogDataX("hash", thumbprint);
    m_log.LogDataX("encoding", encoding);
    DataBuffer hash;
    hash.appendEncoded(thumbprint.getUtf8(), encoding.getUtf8(), m_log);
    if (hash.getSize() != kMd5 && hash.getSize() != kSha1)
        return call.finish(failWith(m_log, "Hash must be 16 bytes (md5) or 20 bytes (sha1)"));
    beginLoad();
    auto search = [&hash](const CertificateStore& store, Stores::Name) { return store.findByHash(hash); };
    const SystemCerts* repository = getSystemCertsPtr();
    return call.finish(repository && finishSearch(Stores::addTo(*repository, Stores::kStandardOrder, search, m_log),
                                                  "Failed to find certificate."));
}

bool ClsCert::LoadByEmailAddress(const XString& emailAddress) {
    const Call call(*this, "LoadByEmailAddress", nullptr);
    m_log.LogDataX("emailAddress", emailAddress);
    beginLoad();
    const SystemCerts* repository = getSystemCertsPtr();
    return call.finish(repository && finishSearch(repository->findByEmailAddr(emailAddress.getUtf8(), m_log),
                                                  "Certificate not found."));
}

bool ClsCert::LoadByIssuerAndSerialNumber(const XString& issuerCN, const XString& serialNumber) {
    const Call call(*this, "LoadByIssuerAndSerialNumber", nullptr);
    beginLoad();
    const SystemCerts* repository = getSystemCertsPtr();
    return call.finish(repository && finishSearch(repository->findCertificate(serialNumber.getUtf8(),
                                                                              issuerCN.getUtf8(), nullptr, m_log),
                                                  "Certificate not found."));
}

bool ClsCert::LoadBySubjectOid(const XString& oid, const XString& value) {
    const Call call(*this, "LoadBySubjectOid", nullptr);
    m_log.LogDataX("oid", oid);
    m_log.LogDataX("value", value);
    beginLoad();
    const SystemCerts* repository = getSystemCertsPtr();
    return call.finish(repository &&
                       finishSearch(repository->findBySubjectOid(oid, value, m_log), "Certificate not found."));
}
