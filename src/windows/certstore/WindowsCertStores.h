#pragma once

#include <initializer_list>

#include "core/base/CritSecExitor.h"
#include "core/base/ZelvaneCritSec.h"
#include "windows/certstore/CertificateStore.h"

class SystemCerts;

// The system stores in which a repository searches: of each name the user's, then the machine's. Each is opened when it
// is first reached, and stays open. Threads may share it.
class WindowsCertStores : ZelvaneCritSec {
  public:
    enum Name {
        kMy,
        kAddressBook,
        kCa,
        kRoot,
        kCertificationAuthority,
        kAuthRoot,
        kTrustedPeople,
        kTrustedPublisher,
        kDisallowed,  // what is there is trusted by nobody
        kNumNames
    };
    using Order = std::initializer_list<Name>;
    static constexpr Order kStandardOrder = {
        kMy, kAddressBook, kCa, kRoot, kCertificationAuthority, kAuthRoot, kTrustedPeople, kTrustedPublisher};
    using Search = std::function<CertificateStore::Found(const CertificateStore&, Name)>;

    // The first find. `where` may be null.
    CertificateStore::Found find(Order order, const Search& search, Name* where = nullptr);
    static CertificateStore::Found findCopy(const DataBuffer& der);

    // The same with the stores of a repository, into which the find goes; it is lent. Null when there is none.
    static Certificate* addTo(const SystemCerts& repository, Order order, const Search& search, LogBase& log);

  private:
    static WindowsCertStores& of(const SystemCerts& repository);

    CertificateStore::Owner m_stores[kNumNames][2];
};
