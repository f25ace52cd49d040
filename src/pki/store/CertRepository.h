#pragma once

#include "core/base/ZelvaneCritSec.h"
#include "core/containers/_zvHashMap.h"
#include "core/containers/ExtPtrArray.h"

class Certificate;
class LogBase;
class StringBuffer;
class XString;
class ZelvaneX509;

// The certificates of a SystemCerts, and the indexes that find them. Equal certificates are held once.
//
// - It only grows, so what a finder lends is good as long as the repository lives.
// - Where two certificates claim the same index entry, the first keeps a name or an address, and the last gets a serial
//   number or a key identifier. But none gives way to one of a lesser origin, or loses its private key that way.
// - Threads may share it. Under its lock it takes those of certificates, and no others.
class CertRepository : public ZelvaneCritSec {
  public:
    enum Origin {
        kReceived,    // anybody may have made it
        kCopiedRoot,  // from the roots of the process, which may be withdrawn again
        kOwn,         // the application's
    };

    CertRepository();

    bool addCertificate(Certificate* cert, Origin origin, LogBase& log);
    bool mergeCertRepository(const CertRepository& other, LogBase& log);

    int getNumCerts() const;
    Certificate* getNthRepositoryCert(int index) const;

    // ---- Finding: null when there is none. Names are texts without tags, but for crpFindCert's. ----
    // The serial number may have its sign octet or not; either name may be null.
    Certificate* crpFindCert(const char* serialHex, const char* issuerCN, const char* issuerDN, LogBase& log) const;
    Certificate* crpFindBySerialIssuerHashKey(const char* key) const;
    Certificate* crpFindBySubjectDN(const char* subjectDN, Origin* origin = nullptr) const;
    Certificate* crpFindNthBySubjectDN(const char* subjectDN, int n) const;  // of all that have it, from 0
    Certificate* crpFindBySubjectKeyId(const char* base64, Origin* origin = nullptr) const;
    Certificate* crpFindByEmailAddr(const XString& address) const;
    Certificate* crpFindIssuer0(const Certificate& cert, Origin* origin, LogBase& log) const;  // by its name
    Certificate* crpFindCopy(const Certificate& cert) const;  // the object that stands for it here
    // Whether the application has given a certificate with that subject and key.
    bool hasOwn(const ZelvaneX509& x509, LogBase& log) const;

    // "0A1B:Example CA"; replaces `key`.
    static bool constructSerialIssuerHashKey(const Certificate& cert, StringBuffer& key, LogBase& log);
    void logCertRepository(LogBase& log) const;

  private:
    struct Entry;
    struct Link;
    enum Index : char { kBySerial = 's', kByKeyId = 'k', kBySubject = 'n', kByEmail = 'e', kByContent = 'c' };

    bool add(Certificate& cert, const StringBuffer& digest, Origin origin, LogBase& log);
    bool update(Entry& entry, Certificate& cert, Origin origin, LogBase& log);
    bool index(Entry& entry, LogBase& log);
    bool claim(Index index, const char* text, Entry& entry, bool lastWins);
    Entry* lookUp(Index index, const char* text) const;
    Certificate* find(Index index, const char* text, Origin* origin) const;
    const Entry& preferSigner(const Certificate& cert, const Entry& issuer) const;
    Entry* entryAt(int index) const;

    ExtPtrArray m_entries;   // in the order in which they came
    ExtPtrArray m_replaced;  // holders of objects that a finder may have lent
    _zvHashMap m_links;      // an Index and a text, to the Link that leads to an entry
};
