#pragma once

#include "core/base/ClsRef.h"
#include "core/buffers/DataBuffer.h"
#include "core/containers/ExtPtrArray.h"
#include "core/strings/StringBuffer.h"

class Certificate;
class ClsCertChain;
class XString;

// The entries of a Java key store, and what follows the alias and the time of each in a file. `withTypes` says whether
// certificates have the name of their type in front, as they do from version 2 on.
class JksEntry : public NonRefCountedObj {
  public:
    enum Tag { kPrivateKey = 1, kTrustedCert = 2, kSecretKey = 3 };

    static JksEntry* createByTag(unsigned int tag);  // null for another tag
    virtual Tag tag() const = 0;
    virtual bool read(const DataBuffer& file, unsigned int& pos, bool withTypes, LogBase& log) = 0;
    virtual bool write(bool withTypes, DataBuffer& file, LogBase& log) const = 0;  // appends

    StringBuffer m_alias;
    bool m_aliasIsAsRead = false;
    int64_t m_created;  // milliseconds since 1970; at first now

  protected:
    JksEntry();
};

class JksTrustedCert : public JksEntry {
  public:
    JksTrustedCert() { m_cert.m_ownsObjects = true; }
    Tag tag() const override { return kTrustedCert; }
    bool read(const DataBuffer& file, unsigned int& pos, bool withTypes, LogBase& log) override;
    bool write(bool withTypes, DataBuffer& file, LogBase& log) const override;
    // Both copy it, for the reason given with the chain below. Null where nothing could be read.
    bool setCertificate(const Certificate& cert, LogBase& log);
    ClsRef<Certificate> newCertificate(LogBase& log) const;

    ExtPtrArray m_cert;   // one CertificateHolder
    StringBuffer m_type;  // empty: "X.509"
};

class JksPrivateKey : public JksEntry {
  public:
    JksPrivateKey() { m_chain.m_ownsObjects = true; }
    Tag tag() const override { return kPrivateKey; }
    bool read(const DataBuffer& file, unsigned int& pos, bool withTypes, LogBase& log) override;
    bool write(bool withTypes, DataBuffer& file, LogBase& log) const override;
    // Both copy the certificates: a shared one may have or get the private key, which only the password is to give.
    bool setChain(const ClsCertChain& chain, LogBase& log);
    bool getChain(ClsCertChain& out, LogBase& log) const;

    ExtPtrArray m_chain;        // of CertificateHolder, the key's own first
    DataBuffer m_protectedKey;  // an EncryptedPrivateKeyInfo, looked at only when the key is asked for
};

// A serialised javax.crypto.SealedObject, in which is a serialised SecretKeySpec.
class JksSecretKey : public JksEntry {
  public:
    Tag tag() const override { return kSecretKey; }
    bool read(const DataBuffer& file, unsigned int& pos, bool withTypes, LogBase& log) override;
    bool write(bool withTypes, DataBuffer& file, LogBase& log) const override;

    bool sealKey(const XString& password, const DataBuffer& key, const StringBuffer& algorithm, LogBase& log);
    bool unsealKey(const XString& password, DataBuffer& key, StringBuffer& algorithm, LogBase& log) const;  // replaces

  private:
    DataBuffer m_encodedParams;  // SEQUENCE { salt, iterations }
    DataBuffer m_encryptedContent;
    StringBuffer m_paramsAlg;
    StringBuffer m_sealAlg;
};
