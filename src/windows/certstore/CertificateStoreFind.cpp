#include <algorithm>
#include <initializer_list>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "crypto/hash/_zvHash.h"
#include "windows/certstore/CertificateStore.h"

using Found = CertificateStore::Found;

namespace {

constexpr int kNoMatch = CertificateStore::kNoMatch;

// The place of the first part that has the value; those out of their time come behind all others. "@" stands for the
// alternative name.
int rankByParts(const CertView& cert, std::initializer_list<const char*> parts, const char* value) {
    int rank = 0;
    for (const char* part : parts) {
        const bool matches = *part == '@' ? *value && StringBuffer(value).equalsIgnoreCase(cert.rfc822Name().c_str())
                                          : CertView::hasPart(cert.subject(), part, value);
        if (matches) return cert.isCurrent() ? rank : rank + int(parts.size());
        ++rank;
    }
    return kNoMatch;
}

int behind(int others, int rank) { return rank == kNoMatch ? rank : others + rank; }

}  // namespace

Found CertificateStore::findFirst(const std::function<bool(const CertView&)>& matches) const {
    return findBest([&](const CertView& cert) { return matches(cert) ? 0 : kNoMatch; });
}

// ---- By name ----

Found CertificateStore::findBySubjectPart(const char* part, const char* value) const {
    if (strcmp(part, "DN")) return findBest([&](const CertView& cert) { return rankByParts(cert, {part}, value); });
    return findBest([value](const CertView& cert) {
        return cert.subjectText().find(value) == std::string::npos ? kNoMatch : !cert.isCurrent();
    });
}

Found CertificateStore::findByRfc822Name(const char* address) const {
    return findBest([address](const CertView& cert) { return rankByParts(cert, {"@"}, address); });
}

Found CertificateStore::findByEmail(const char* address) const {
    return findBest([address](const CertView& cert) { return rankByParts(cert, {"E", "@"}, address); });
}

Found CertificateStore::findForSecureEmail(const char* address) const {
    return findBest([address](const CertView& cert) {
        return behind(cert.allowsEmail() ? 0 : 4, rankByParts(cert, {"E", "@"}, address));
    });
}

Found CertificateStore::findBySubject(const char* value) const {
    return findBest([value](const CertView& cert) {
        return std::min({rankByParts(cert, {"CN"}, value), behind(2, rankByParts(cert, {"E", "@"}, value)),
                         behind(6, rankByParts(cert, {"O"}, value)),
                         behind(8, rankByParts(cert, {"OU", "L", "ST", "C"}, value))});
    });
}

// ---- By numbers ----

Found CertificateStore::findBySerialAndIssuer(const char* serialHex, const char* issuer) const {
    const StringBuffer wholeName(trimmed(issuer).c_str());
    return findFirst([&](const CertView& cert) {
        return cert.hasSerial(serialHex) &&
               (CertView::hasPart(cert.issuer(), "CN", issuer) || CertView::readsWithoutTags(cert.issuer(), issuer) ||
                wholeName.equalsIgnoreCase(cert.issuerText().c_str()));
    });
}

Found CertificateStore::findBySerial(const char* serialHex) const {
    return findFirst([serialHex](const CertView& cert) { return cert.hasSerial(serialHex); });
}

Found CertificateStore::findByKeyContainer(const char* name) const {
    return findFirst([name](const CertView& cert) {
        DataBuffer info;
        return cert.getProperty(CERT_KEY_PROV_INFO_PROP_ID, info) &&
               utf8Of(reinterpret_cast<CRYPT_KEY_PROV_INFO*>(info.getData2())->pwszContainerName) == name;
    });
}

Found CertificateStore::findByKeyId(const DataBuffer& keyId, bool preferSelfCertified) const {
    auto isIt = [&](const BerSlice& id) { return id && id.contentEquals(keyId.getData2(), keyId.getSize()); };
    return findBest([&](const CertView& cert) {
        return !isIt(cert.subjectKeyId()) ? kNoMatch : preferSelfCertified && !isIt(cert.authorityKeyId());
    });
}

Found CertificateStore::findByPolicy(const char* oid, LogBase& log) const {
    LogContextExitor context(log, "findCertByPolicyOid");
    log.LogData("policyOid", oid);
    const std::string wanted = trimmed(oid);
    Found found = findFirst([&](const CertView& cert) { return cert.hasPolicy(wanted.c_str()); });
    if (!found) log.LogInfo("No certs with the desired policy OID found.");
    return found;
}

// ---- What Windows finds itself ----

Found CertificateStore::find(DWORD how, const void* what) const {
    if (!m_handle) return nullptr;
    return MsCertificate::adopt(
        WinCrypt32::CertFindCertificateInStore(m_handle, WinCrypt32::kEncoding, 0, how, what, nullptr));
}

Found CertificateStore::findByHash(const DataBuffer& hash) const {
    const CRYPT_HASH_BLOB blob = {hash.getSize(), const_cast<BYTE*>(hash.getData2())};
    if (hash.getSize() == _zvHash::hashLen(_zvHash::idMd5)) return find(CERT_FIND_MD5_HASH, &blob);
    return hash.getSize() == _zvHash::hashLen(_zvHash::idSha1) ? find(CERT_FIND_SHA1_HASH, &blob) : nullptr;
}

Found CertificateStore::findCopy(const BerSlice& der) const {
    DataBuffer hash;
    _zvHash::doHash(der.data(), der.size(), _zvHash::idSha1, hash);
    Found found = findByHash(hash);
    return found && found->view().der().equals(der) ? std::move(found) : nullptr;
}
