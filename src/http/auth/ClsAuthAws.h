#pragma once

#include "http/auth/_clsAuth.h"

class _zvAwsS3;

// How requests to an AWS-style service are signed. Accessors of texts take the lock.
class ClsAuthAws : public _clsAuth {
  public:
    static ClsAuthAws* createNewCls();

    void get_AccessKey(XString& out) const { copyText(m_accessKey, out); }
    void put_AccessKey(const XString& key) { copyTrimmed(key, m_accessKey); }
    void get_SecretKey(XString& out) const { copyText(m_secretKey, out); }
    void put_SecretKey(const XString& key) { copyTrimmed(key, m_secretKey); }
    void get_Region(XString& out) const { copyText(m_region, out); }
    void put_Region(const XString& region) { copyTrimmed(region, m_region); }
    void get_ServiceName(XString& out) const { copyText(m_serviceName, out); }
    void put_ServiceName(const XString& name) { copyTrimmed(name, m_serviceName); }
    int get_SignatureVersion() const { return m_signatureVersion; }
    void put_SignatureVersion(int version) { m_signatureVersion = version <= 2 ? 2 : 4; }
    void get_PrecomputedSha256(XString& out) const { copyText(m_precomputedSha256, out); }
    void put_PrecomputedSha256(const XString& hex) { copyText(hex, m_precomputedSha256); }
    void get_PrecomputedMd5(XString& out) const { copyText(m_precomputedMd5, out); }
    void put_PrecomputedMd5(const XString& base64) { copyText(base64, m_precomputedMd5); }
    void get_CanonicalizedResourceV2(XString& out) const { copyText(m_canonicalizedResourceV2, out); }
    void put_CanonicalizedResourceV2(const XString& resource) { copyText(resource, m_canonicalizedResourceV2); }

    // Signature Version 4, for the service that is named here.
    bool GenPresignedUrl(const XString& verb, bool https, const XString& domain, const XString& path, int numSeconds,
                         const XString& service, XString& out);

    // ---- For the REST object ----
    void to_zvAwsS3(_zvAwsS3& engine) const;  // the keys, the version, the region and the service
    bool isS3() const;
    static bool isAlibaba(const char* host);
    void setRegionUtf8(const char* region) { copyText(XString(region), m_region); }
    void setServiceUtf8(const char* name) { put_ServiceName(XString(name)); }

  private:
    XString m_accessKey;
    XBurnAfterUsing m_secretKey;
    XString m_region{"us-east-1"};
    XString m_serviceName;
    std::atomic<int> m_signatureVersion{4};
    XString m_precomputedSha256;
    XString m_precomputedMd5;
    XString m_canonicalizedResourceV2;
};
