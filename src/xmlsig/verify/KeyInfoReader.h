#pragma once

#include <memory>
#include <vector>

#include "core/base/ClsRef.h"
#include "pki/x509/Certificate.h"
#include "publickey/_zvPublicKey.h"

class SystemCerts;
class XmlSigMap;
struct SignatureValue;

// The keys that the KeyInfo of a signature holds or names. Where it has a certificate, bare keys don't count: else
// anybody could put a trusted certificate beside his own key.
class KeyInfoReader {
  public:
    struct Entry {
        std::unique_ptr<_zvPublicKey> key;  // empty for a certificate whose key can't be read
        ClsRef<Certificate> cert;           // may be null
    };

    KeyInfoReader(const XmlSigMap& map, SystemCerts* repository, LogBase& log)
        : m_map(map), m_repository(repository), m_log(log) {}
    // False when a security token is missing or of no use; the other keys are there.
    bool read(int signature);
    void putSignerFirst(const SignatureValue& signature);
    const std::vector<Entry>& entries() const { return m_entries; }

  private:
    void readKeyValue(int keyValue);
    void readX509Data(int data);
    void findByIssuerSerial(int issuerSerial);
    void findBySubjectName(int subjectName);
    void findByKeyId(int identifier);
    bool readTokenReference(int reference);
    bool readTokenByThumbprint(int identifier);
    std::vector<int> tokens() const;
    bool addToken(int token, bool isPath);
    bool addDer(const DataBuffer& der);
    void add(Certificate* cert);

    const XmlSigMap& m_map;
    SystemCerts* m_repository;  // may be null
    LogBase& m_log;
    std::vector<Entry> m_entries;
};
