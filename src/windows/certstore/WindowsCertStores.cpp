#include "windows/certstore/WindowsCertStores.h"

#include <mutex>

#include "core/base/ClsRef.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "pki/store/SystemCerts.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/ZelvaneX509.h"
#include "zelvane/ZvSettings.h"

CertificateStore::Found WindowsCertStores::find(Order order, const Search& search, Name* where) {
    static const char* const kNames[kNumNames] = {"MY",
                                                  "ADDRESSBOOK",
                                                  "CA",
                                                  "ROOT",
                                                  "CertificationAuthority",
                                                  "AuthRoot",
                                                  "TrustedPeople",
                                                  "TrustedPublisher",
                                                  "Disallowed"};
    CritSecExitor lock(this);
    LogNull quiet;  // few systems have all of them
    for (const Name name : order) {
        for (const auto location : {CertificateStore::kCurrentUser, CertificateStore::kLocalMachine}) {
            CertificateStore::Owner& store = m_stores[name][location];
            if (!store)
                store = CertificateStore::openSystemStore(location, kNames[name], CertificateStore::kRead, quiet);
            CertificateStore::Found found = store ? search(*store, name) : nullptr;
            if (!found) continue;
            if (where) *where = name;
            return found;
        }
    }
    return nullptr;
}

CertificateStore::Found WindowsCertStores::findCopy(const DataBuffer& der) {
    return WindowsCertStores().find(
        kStandardOrder, [&der](const CertificateStore& store, Name) { return store.findCopy(BerSlice(der)); });
}

WindowsCertStores& WindowsCertStores::of(const SystemCerts& repository) {
    static std::mutex first;
    const std::lock_guard<std::mutex> lock(first);
    if (!repository.m_windowsStores) repository.m_windowsStores = new WindowsCertStores;
    return *repository.m_windowsStores;
}

// Mail programs put what they receive into the other stores.
static bool isFilledOnPurpose(WindowsCertStores::Name name) {
    return name == WindowsCertStores::kRoot || name == WindowsCertStores::kAuthRoot || name == WindowsCertStores::kMy ||
           name == WindowsCertStores::kTrustedPeople;
}

Certificate* WindowsCertStores::addTo(const SystemCerts& repository, Order order, const Search& search, LogBase& log) {
    if (!ZvSettings::m_autoSearchWinCertStores) return nullptr;
    Name where = kAddressBook;
    CertificateStore::Found found = of(repository).find(order, search, &where);
    if (!found) return nullptr;
    LogContextExitor context(log, "msAddCert");
    const auto cert =
        ClsRef<Certificate>::sharing(MsCertificate::toCertificate(std::move(found), MsCertificate::kAvoidKey, log));
    // To its users a search changes nothing.
    auto& cache = const_cast<SystemCerts&>(repository);
    const bool isOwn = ZvSettings::m_trustSystemCaRoots && isFilledOnPurpose(where);
    if (!cert) return nullptr;
    const bool isAdded = isOwn ? cache.addCertificate(cert.get(), log) : cache.addReceivedCert(cert.get(), log);
    if (!isAdded) return nullptr;
    return repository.repository().crpFindCopy(*cert);
}
