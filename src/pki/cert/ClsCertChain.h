#pragma once

#include "core/base/ClsBase.h"
#include "core/containers/ExtPtrArray.h"

class Certificate;
class ClsCert;
class ClsTrustedRoots;
class StringBuffer;
class SystemCerts;

// A certificate, followed by its issuer's and so on, up to the root if that was found. Every member takes the lock.
class ClsCertChain : public ClsBase {
  public:
    ClsCertChain();
    static ClsCertChain* createNewCls();

    int get_NumCerts() const;
    int get_NumExpiredCerts();
    bool get_ReachesRoot() const;
    ClsCert* GetCert(int index);
    bool GetCertBinary(int index, DataBuffer& out);
    bool VerifyCertSignatures();
    bool IsRootTrusted(ClsTrustedRoots& roots);
    bool X509PKIPathv1(XString& out);
    bool LoadX5C(ClsJsonObject& json);

    // ---- For the rest of the library ----
    // A new chain of what the repository finds by names and key identifiers; no signature is checked. Null when it
    // would be empty.
    static ClsCertChain* constructCertChain(Certificate* start, SystemCerts& repository, bool mustReachRoot,
                                            bool includeRoot, LogBase& log);
    // With lists of CertificateHolders. Each replaces what was there; the first leaves the list empty.
    bool injectChain(ExtPtrArray& holders);
    bool copyChain(const ExtPtrArray& holders);
    bool copyToChain(ExtPtrArray& holders) const;
    bool loadX5C(ClsJsonObject& json, LogBase& log);  // appends

    ClsCert* getCert(int index, LogBase& log) const;                  // a new object
    Certificate* getCert_doNotDelete(int index, LogBase& log) const;  // lent
    bool getCertBinary(int index, DataBuffer& out, LogBase& log) const;
    bool getPrivateKey(int index, DataBuffer& der, LogBase& log) const;
    // A key on a token sets onToken. Then it is true only with a tokenCert, which is lent the certificate.
    bool getPrivateKey2(int index, DataBuffer& der, Certificate** tokenCert, bool& onToken, LogBase& log) const;

    bool verifyCertSignatures(bool checkExpiry, LogBase& log) const;
    bool isRootTrusted(LogBase& log) const;  // the last certificate, by name and key, is an activated root

    void logCertChain(LogBase& log) const;
    void ljdCertChain(const char* prefix, LogBase& log) const;  // into the log's JSON data

  private:
    Certificate* lastCert(LogBase& log) const { return getCert_doNotDelete(m_holders.getSize() - 1, log); }
    Certificate* shareCert(int index, LogBase& log) const;
    bool appendEncoded(const StringBuffer& base64, LogBase& log);

    ExtPtrArray m_holders;
};
