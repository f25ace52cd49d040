#pragma once

#include <climits>
#include <vector>

#include "windows/certstore/MsCertificate.h"

// An open certificate store of CryptoAPI. Its owner's lock covers it. Null means failure, or that nothing was found;
// what is found may outlive the store.
class CertificateStore {
  public:
    using Owner = std::unique_ptr<CertificateStore>;
    using Found = MsCertificate::Owner;
    enum Location { kCurrentUser, kLocalMachine };
    enum Mode { kRead, kWrite, kCreate };  // the last also opens what exists

    // ---- Opening ----
    explicit CertificateStore(HCERTSTORE handle) : m_handle(handle) {}  // takes it over; null is an empty store
    ~CertificateStore();
    static Mode modeOf(bool readOnly) { return readOnly ? kRead : kWrite; }
    static Owner createMemoryStore(LogBase& log);
    static Owner openSystemStore(Location location, const char* name, Mode mode, LogBase& log);
    // A path has '/' between its keys. A hive is "CurrentUser" or "LocalMachine", in any case.
    static Owner openRegistryStore(Location location, const char* path, Mode mode, LogBase& log);
    static Owner openRegistryStore(const XString& hive, const XString& path, Mode mode, LogBase& log);
    static Owner openOutlookStore(Mode mode, LogBase& log);
    static Owner openZelvaneStore(Mode mode, LogBase& log);  // for writing, it is made when it is missing
    static Owner openFileStore(const char* path, Mode mode, LogBase& log);

    HCERTSTORE handle() const { return m_handle; }

    // ---- Listing ----
    int numCertificates() const;
    Found getNthCertificate(int index);  // quick in ascending order
    std::vector<Found> getAllCertificates() const;
    std::vector<Found> getEmailCertificates() const;
    void logCertificates(LogBase& log) const;

    // ---- Finding by name. Of several, one within its time is taken. Parts are those of CertView. ----
    Found findBySubjectPart(const char* part, const char* value) const;
    Found findByRfc822Name(const char* address) const;
    Found findByEmail(const char* address) const;         // the part "E", then the alternative name
    Found findForSecureEmail(const char* address) const;  // the same, but those first that allow e-mail
    Found findBySubject(const char* value) const;         // "CN", an address, "O", then "OU", "L", "ST" and "C"

    // ---- Finding whatever the time ----
    // The issuer by its common name, or by its whole name with tags or without.
    Found findBySerialAndIssuer(const char* serialHex, const char* issuer) const;
    Found findBySerial(const char* serialHex) const;
    Found findByKeyContainer(const char* name) const;
    Found findByKeyId(const DataBuffer& keyId, bool preferSelfCertified) const;
    Found findByPolicy(const char* oid, LogBase& log) const;
    Found findByHash(const DataBuffer& md5OrSha1) const;
    Found findCopy(const BerSlice& der) const;  // octet for octet

    // The first of those with the least rank; a rank of 0 ends the walk.
    static constexpr int kNoMatch = INT_MAX;
    Found findBest(const std::function<int(const CertView&)>& rank) const;
    Found findFirst(const std::function<bool(const CertView&)>& matches) const;

    // ---- Changing. A store in a file is written back at once. ----
    // The disposition is one of CERT_STORE_ADD_…; under one that keeps a copy which is there, that is a success.
    bool add(MsCertificate& cert, DWORD disposition, LogBase& log);
    bool remove(const BerSlice& der, LogBase& log);

  private:
    static Owner open(const char* provider, DWORD flags, const void* parameter, LogBase& log);
    void forEach(const std::function<bool(const CertView&)>& visit) const;
    Found find(DWORD how, const void* what) const;
    bool save(LogBase& log);

    HCERTSTORE m_handle;
    std::unique_ptr<Win32::File> m_file;
    Found m_cursor;  // what getNthCertificate gave last
    int m_cursorIndex = -1;
};
