#pragma once

#include "core/base/ClsBase.h"
#include "core/containers/_zvHashMap.h"
#include "mail/dkim/ZelvaneDkim.h"
#include "publickey/_zvPublicKey.h"

class ClsBinData;
class ClsPrivateKey;
class ProgressEvent;

// The DKIM object: the settings and the key for signing with each of the two schemes, and public keys that spare the
// DNS. See ZelvaneDkim for what a signature says. Every member takes the lock; none raises an event.
class ClsDkim : public ClsBase {
  public:
    ClsDkim();
    static ClsDkim* createNewCls();
    void dotNetDispose() override;

    // ---- Settings ----
    void get_DkimAlg(XString& out) const { get(m_dkim.algorithm, out); }
    void put_DkimAlg(const XString& name) { put(m_dkim.algorithm, name); }
    void get_DkimCanon(XString& out) const { get(m_dkim.canon, out); }
    void put_DkimCanon(const XString& name);  // all but "simple" is "relaxed"
    void get_DkimDomain(XString& out) const { get(m_dkim.domain, out); }
    void put_DkimDomain(const XString& domain) { put(m_dkim.domain, domain); }
    void get_DkimHeaders(XString& out) const { get(m_dkim.headers, out); }
    void put_DkimHeaders(const XString& names) { put(m_dkim.headers, names); }
    void get_DkimSelector(XString& out) const { get(m_dkim.selector, out); }
    void put_DkimSelector(const XString& selector) { put(m_dkim.selector, selector); }
    int get_DkimBodyLengthCount() const;
    void put_DkimBodyLengthCount(unsigned int numBytes);

    void get_DomainKeyAlg(XString& out) const { get(m_domainKeys.algorithm, out); }
    void put_DomainKeyAlg(const XString&) {}  // the scheme has only one
    void get_DomainKeyCanon(XString& out) const { get(m_domainKeys.canon, out); }
    void put_DomainKeyCanon(const XString& name) { put(m_domainKeys.canon, name); }
    void get_DomainKeyDomain(XString& out) const { get(m_domainKeys.domain, out); }
    void put_DomainKeyDomain(const XString& domain) { put(m_domainKeys.domain, domain); }
    void get_DomainKeyHeaders(XString& out) const { get(m_domainKeys.headers, out); }
    void put_DomainKeyHeaders(const XString& names) { put(m_domainKeys.headers, names); }
    void get_DomainKeySelector(XString& out) const { get(m_domainKeys.selector, out); }
    void put_DomainKeySelector(const XString& selector) { put(m_domainKeys.selector, selector); }

    // ---- Signing keys; a load that fails leaves none ----
    bool LoadDkimPk(const XString& key, const XString& password);
    bool LoadDkimPkBytes(const DataBuffer& key, const XString& password);
    bool LoadDkimPkFile(const XString& path, const XString& password);
    bool SetDkimPrivateKey(const ClsPrivateKey& key);
    bool LoadDomainKeyPk(const XString& key, const XString& password);
    bool LoadDomainKeyPkBytes(const DataBuffer& key, const XString& password);
    bool LoadDomainKeyPkFile(const XString& path, const XString& password);
    bool SetDomainKeyPrivateKey(const ClsPrivateKey& key);

    // ---- Signing: the field, the message, and one more line end ----
    bool AddDkimSignature(const DataBuffer& message, DataBuffer& out);  // written also when it fails, as the next
    bool AddDomainKeySignature(const DataBuffer& message, DataBuffer& out);
    bool DkimSign(ClsBinData& message);  // changed only when it succeeds, as the next
    bool DomainKeySign(ClsBinData& message);

    // ---- Public keys, which stay for the life of the object ----
    bool LoadPublicKey(const XString& selector, const XString& domain, const XString& key);
    bool LoadPublicKeyFile(const XString& selector, const XString& domain, const XString& path);
    bool PrefetchPublicKey(const XString& selector, const XString& domain, ProgressEvent* events);

    // ---- Verifying the signature at an index, from the top ----
    int NumDkimSignatures(const DataBuffer& message);
    int NumDkimSigs(const ClsBinData& message);
    int NumDomainKeySignatures(const DataBuffer& message);
    int NumDomainKeySigs(const ClsBinData& message);
    bool VerifyDkimSignature(int index, const DataBuffer& message, ProgressEvent* events);
    bool DkimVerify(int index, const ClsBinData& message);
    bool VerifyDomainKeySignature(int index, const DataBuffer& message, ProgressEvent* events);
    bool DomainKeyVerify(int index, const ClsBinData& message);
    void get_VerifyInfo(XString& out) const { get(m_verifyInfo, out); }

  private:
    using Scheme = ZelvaneDkim::Scheme;

    void get(const StringBuffer& setting, XString& out) const;
    void put(StringBuffer& setting, const XString& value);
    template <typename Work>
    bool call(const char* method, Work work);

    // Whole public methods, by their names.
    bool loadKeyText(const char* method, _zvPublicKey& key, const XString& text, const XString& password);
    bool loadKeyFile(const char* method, _zvPublicKey& key, const XString& path, const XString& password);
    bool addSignature(const char* method, Scheme scheme, const DataBuffer& message, DataBuffer& out);
    bool signInPlace(const char* method, Scheme scheme, DataBuffer& message);
    int count(const char* method, Scheme scheme, const DataBuffer& message);
    bool verify(const char* method, Scheme scheme, int index, const DataBuffer& message);

    bool keepRsaKey(_zvPublicKey& key, bool isLoaded);
    bool loadKeyBytes(_zvPublicKey& key, const DataBuffer& bytes, const XString& password);
    bool sign(Scheme scheme, const DataBuffer& message, DataBuffer& out);
    bool loadPublicKey(const StringBuffer& name, const DataBuffer& bytes);

    ZelvaneDkim::Settings m_dkim;
    ZelvaneDkim::Settings m_domainKeys;
    _zvPublicKey m_dkimPrivKey;
    _zvPublicKey m_domainKeyPrivKey;
    _zvHashMap m_preloadedKeys;  // _zvPublicKeys, under their names in the DNS
    StringBuffer m_verifyInfo;
};
