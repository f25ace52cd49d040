#include <mutex>

#include "asn1/DistinguishedName.h"
#include "core/base/ClsRef.h"
#include "core/containers/ExtPtrArray.h"
#include "core/log/LogNull.h"
#include "pki/store/TrustedRoots.h"
#include "pki/store/UnparsedCert.h"
#include "pki/system/SystemStores.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/ZelvaneX509.h"
#include "windows/certstore/WindowsCertStores.h"
#include "zelvane/ZvSettings.h"

namespace SystemStores {

using Stores = WindowsCertStores;
using Name = Stores::Name;

static ClsRef<Certificate> parse(const CertView& cert) {
    LogNull quiet;
    return ClsRef<Certificate>::sharing(
        Certificate::createFromDer2(cert.der().data(), cert.der().size(), nullptr, quiet));
}

// ---- Searches ----

Certificate* addBySerial(const SystemCerts& to, const char* serialHex, const char* issuerCN, const char* issuerDN,
                         LogBase& log) {
    for (const char* issuer : {issuerCN, issuerDN}) {
        if (!serialHex || trimmed(issuer).empty()) continue;
        auto search = [&](const CertificateStore& store, Name) {
            return store.findBySerialAndIssuer(serialHex, issuer);
        };
        if (Certificate* cert = Stores::addTo(to, Stores::kStandardOrder, search, log)) return cert;
    }
    return nullptr;
}

Certificate* addByKeyId(const SystemCerts& to, const char* base64, LogBase& log) {
    DataBuffer keyId;
    if (!base64 || !keyId.appendEncoded(base64, "base64") || keyId.empty()) return nullptr;
    auto search = [&keyId](const CertificateStore& store, Name name) {
        return store.findByKeyId(keyId, name != Stores::kMy && name != Stores::kAddressBook);
    };
    return Stores::addTo(to,
                         {Stores::kMy, Stores::kAddressBook, Stores::kCa, Stores::kTrustedPeople,
                          Stores::kTrustedPublisher, Stores::kRoot, Stores::kCertificationAuthority, Stores::kAuthRoot},
                         search, log);
}

Certificate* addBySubject(const SystemCerts& to, const char* nameWithoutTags, LogBase& log) {
    auto search = [nameWithoutTags](const CertificateStore& store, Name) {
        return store.findBest([nameWithoutTags](const CertView& cert) {
            return CertView::readsWithoutTags(cert.subject(), nameWithoutTags) ? !cert.isCurrent()
                                                                               : CertificateStore::kNoMatch;
        });
    };
    return Stores::addTo(to,
                         {Stores::kMy, Stores::kCa, Stores::kRoot, Stores::kCertificationAuthority, Stores::kAuthRoot,
                          Stores::kTrustedPeople, Stores::kTrustedPublisher},
                         search, log);
}

Certificate* addByEmail(const SystemCerts& to, const char* address, LogBase& log) {
    auto search = [address](const CertificateStore& store, Name) { return store.findByEmail(address); };
    return address && *address ? Stores::addTo(to, {Stores::kMy, Stores::kAddressBook}, search, log) : nullptr;
}

Certificate* addBySubjectOid(const SystemCerts& to, const XString& oid, const XString& value, LogBase& log) {
    for (const bool current : {true, false}) {
        auto search = [&](const CertificateStore& store, Name) {
            return store.findFirst([&](const CertView& cert) {
                return cert.isCurrent() == current && CertView::hasPart(cert.subject(), oid.getUtf8(), value.getUtf8());
            });
        };
        if (Certificate* cert =
                Stores::addTo(to, {Stores::kMy, Stores::kAddressBook, Stores::kTrustedPeople}, search, log))
            return cert;
    }
    return nullptr;
}

// Whoever has signed it comes first: authorities change their keys, and anybody can send a certificate with their name.
Certificate* addIssuerOf(const SystemCerts& to, const Certificate& cert, LogBase& log) {
    static constexpr Stores::Order kOrder = {Stores::kCa,
                                             Stores::kRoot,
                                             Stores::kMy,
                                             Stores::kAddressBook,
                                             Stores::kCertificationAuthority,
                                             Stores::kAuthRoot,
                                             Stores::kTrustedPeople,
                                             Stores::kTrustedPublisher};
    const ZelvaneX509& x509 = cert.x509();
    auto bySignature = [&x509](const CertificateStore& store, Name) {
        return store.findFirst([&x509](const CertView& candidate) {
            if (!candidate.subject().equals(x509.issuerName())) return false;
            LogNull quiet;
            const auto parsed = parse(candidate);
            return parsed && x509.isSignedBy(parsed->x509(), quiet);
        });
    };
    if (Certificate* issuer = Stores::addTo(to, kOrder, bySignature, log)) return issuer;

    // Not every signature can be checked.
    StringBuffer commonName;
    const bool hasCN = DistinguishedName::getNameValue(x509.issuerName(), szOID_COMMON_NAME, commonName);
    const BerSlice keyId = x509.authorityKeyId();
    auto byName = [&](const CertificateStore& store, Name name) {
        return store.findFirst([&](const CertView& candidate) {
            const BerSlice own = candidate.subjectKeyId();
            return candidate.subject().equals(x509.issuerName()) ||
                   (hasCN && CertView::hasPart(candidate.subject(), "CN", commonName.getString()) &&
                    (own && keyId ? own.contentEquals(keyId.content(), keyId.contentSize()) : !own && !keyId) &&
                    (name == Stores::kRoot || name == Stores::kMy || !candidate.isSelfIssued()));
        });
    };
    return Stores::addTo(to, kOrder, byName, log);
}

void release(WindowsCertStores* stores) { delete stores; }

// ---- Trust ----

// The user, or his administrator, has disabled it for all purposes or put it among the untrusted certificates.
static bool isWithdrawn(const CertView& root, Stores& stores) {
    DataBuffer purposes;
    if (root.getProperty(CERT_ENHKEY_USAGE_PROP_ID, purposes) && !BerSlice(purposes).first()) return true;
    return bool(stores.find({Stores::kDisallowed},
                            [&root](const CertificateStore& store, Name) { return store.findCopy(root.der()); }));
}

bool appendRootsFault(StringBuffer&) { return false; }

void loadRoots() {
    static std::once_flag once;
    if (!ZvSettings::m_autoSearchWinCertStores || SysTrustedRoots::isFilled()) return;
    std::call_once(once, [] {
        LogNull quiet;
        ExtPtrArray roots;
        roots.m_ownsObjects = true;
        Stores stores;
        stores.find({Stores::kRoot}, [&](const CertificateStore& store, Name) {
            return store.findFirst([&](const CertView& cert) {
                std::unique_ptr<UnparsedCert> root(isWithdrawn(cert, stores) ? nullptr
                                                                             : UnparsedCert::createNewObject());
                if (!root || !cert.der().appendTo(root->m_der)) return false;
                DistinguishedName::nameToText(cert.subject(), false, 0, root->m_subjectDN.getUtf8Sb_rw(), quiet);
                if (roots.appendPtr(root.get())) root.release();
                return false;
            });
        });
        SysTrustedRoots::setTrustedRoots(roots, quiet);
    });
}

bool hasRoot(const ZelvaneX509& x509, LogBase& log) {
    if (!ZvSettings::m_autoSearchWinCertStores) return false;
    Stores stores;
    auto isIt = [&](const CertView& root) {
        if (!root.subject().equals(x509.subjectName())) return false;
        const auto parsed = parse(root);
        return parsed && parsed->x509().hasSameKey(x509) && !isWithdrawn(root, stores);
    };
    if (!stores.find({Stores::kRoot}, [&](const CertificateStore& store, Name) { return store.findFirst(isIt); }))
        return false;
    if (log.m_verboseLogging) log.LogInfo("This cert was found in a trusted CA roots store on this Windows system.");
    return true;
}

bool leadsToRoot(const Certificate& cert, LogBase& log) {
    if (!ZvSettings::m_autoSearchWinCertStores) return false;
    CritSecExitor lock(&cert);
    MsCertificate* half = MsCertificate::of(cert, log);
    const bool trusted = half && half->hasTrustedRoot(log);
    log.LogDataBool("bTrustedRoot1", trusted);
    return trusted;
}

}  // namespace SystemStores
