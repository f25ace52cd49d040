#pragma once

#include "core/base/ClsBase.h"
#include "pki/store/CertMgrHolder.h"

class Certificate;
class ClsCert;
class ClsCertChain;
class ClsPfx;

// The public face of a CertMgr: certificates and private keys that other objects search, and that can be kept as XML.
class ClsXmlCertVault : public ClsBase {
  public:
    static ClsXmlCertVault* createNewCls();
    bool _toString(XString& out) const override;

    void get_MasterPassword(XString& out);
    void put_MasterPassword(const XString& password);

    bool AddCert(ClsCert& cert);
    bool AddCertChain(ClsCertChain& chain);
    bool AddCertBinary(const DataBuffer& data);
    bool AddCertString(const XString& text);
    bool AddCertEncoded(const XString& encoded, const XString& encoding);
    bool AddCertFile(const XString& path);
    bool AddPemFile(const XString& path, const XString& password);
    bool AddPfx(ClsPfx& pfx);
    bool AddPfxBinary(const DataBuffer& data, const XString& password);
    bool AddPfxEncoded(const XString& encoded, const XString& encoding, const XString& password);
    bool AddPfxFile(const XString& path, const XString& password);

    bool LoadXml(const XString& xml);
    bool LoadXmlFile(const XString& path);
    bool GetXml(XString& out);
    bool SaveXml(const XString& path);

    // ---- For the rest of the library ----
    CertMgr* getCertMgr() const;  // lent as long as this object lives; null while nothing has been done with it
    bool addCertificate(Certificate* cert, LogBase& log);
    bool getXml(XString& out, LogBase& log) const;

  private:
    template <class Work>
    bool run(const char* method, Work work);
    bool addNew(Certificate* cert);
    bool decode(const XString& encoded, const XString& encoding, DataBuffer& out);

    mutable CertMgrHolder m_vault;
};
