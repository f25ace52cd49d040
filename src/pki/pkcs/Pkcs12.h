#pragma once

#include "core/containers/ExtPtrArray.h"
#include "core/strings/StringBuffer.h"

class CertMgr;
class Certificate;
class DataBuffer;
class LogBase;
class UnshroudedKey2;
class XString;

// What a PFX file (PKCS #12, RFC 7292) holds: certificates and private keys, each with its bag attributes. It reads and
// writes such files. What it hands out stays its own unless a comment says otherwise. Its owner serialises access.
class Pkcs12 {
  public:
    Pkcs12();
    void clearPkcs12();  // the settings stay

    // Replaces the contents, and gives each certificate its private key; a failure leaves what was read before it. A
    // file without a MAC loads with any password, and so does a bare certificate. A null password checks no MAC. The
    // password may be JSON with "integrity" for the MAC (without it none is checked), "privKeys" for the rest, and
    // "skipPrivateKeys" to pass over what can't be decrypted.
    bool pkcs12FromDb(const DataBuffer& pfx, const char* password, LogBase& log);
    // Replaces `out`; needs a certificate. Earlier versions cut passwords of more than 31 characters, unless they ended
    // in ".NO_TRUNCATE_64", which is no part of one.
    bool pkcs12ToDb(const XString& password, DataBuffer& out, LogBase& log) const;

    // ---- Certificates ----
    int get_NumCerts() const { return m_certs.getSize(); }
    Certificate* getPkcs12Cert(int index, LogBase& log) const;  // null when there is none, as for the next two
    Certificate* findCertByLocalKeyId(const DataBuffer& localKeyId, LogBase& log) const;
    // The first one that has its private key or gets it from the vault; else the very first.
    Certificate* getPrimaryCert(CertMgr& vault, LogBase& log) const;
    bool certAlreadyPresent(Certificate& cert, LogBase& log) const;  // the very same octets
    // Shares the certificates of the CertificateHolders, but for those that are here already. With a key, the first is
    // that key's: it gets the key's local id and is always added.
    bool mergeAdditionalCerts(const UnshroudedKey2* key, const ExtPtrArray& chain, LogBase& log);

    // ---- Private keys ----
    int get_NumPrivateKeys() const { return m_keys.getSize(); }
    UnshroudedKey2* getUnshroudedKey_doNotDelete(int index) const;
    UnshroudedKey2* cloneUnshroudedKey(int index) const;  // the caller's
    bool getAllPrivateKeys(ExtPtrArray& out) const;       // appends copies
    // Takes the key over; one that is here already is deleted, with true.
    bool addUnshroudedKey(UnshroudedKey2* key, LogBase& log);

    // ---- The bag attributes of the key, or else the certificate, at an index; see SafeBagAttributes ----
    bool getSafeBagAttribute(bool ofKey, int index, const XString& name, XString& value, LogBase& log) const;
    bool setSafeBagAttribute(bool ofKey, int index, const XString& name, const XString& value, const XString& encoding,
                             LogBase& log);
    bool exportPemBagAttributes(bool ofKey, int index, StringBuffer& out, LogBase& log) const;  // appends

    // ---- How it is encrypted when it is written; a load takes them from the file's keys ----
    static constexpr char kDefaultAlgorithmId[] = "pbeWithSHAAnd3_KeyTripleDES_CBC";
    StringBuffer m_algorithmId{kDefaultAlgorithmId};  // with "pbes2" in it, the next two count
    StringBuffer m_pbes2CryptAlg{"aes256-cbc"};
    StringBuffer m_pbes2HmacAlg{"hmacWithSha256"};

  private:
    class Reader;
    class Writer;

    void populateWithKeys(LogBase& log);

    ExtPtrArray m_certs;  // of CertificateHolder
    ExtPtrArray m_keys;   // of UnshroudedKey2
};
