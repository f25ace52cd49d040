#pragma once

#include <vector>

#include "xmlsig/create/XmlSigSettings.h"

class _clsCades;
class Certificate;
class ClsXml;

// Fills in the XAdES properties that the application has written as a template: the time, and what identifies the
// certificates and their revocation lists. What can't be had is logged and stays as it was written.
class Xades {
  public:
    Xades(const XmlSigSettings& settings, const XmlSigProfile& profile, const _clsCades& http, LogBase& log);

    // For the content of any Object; what isn't exactly one element stays as it is. False when memory is short.
    bool xadesSubstitute(StringBuffer& content);
    // Whether a template had a time stamp, which was taken out: a real one can only follow the signature.
    bool wantsTimeStamp() const { return m_wantsTimeStamp; }

    static bool compact(StringBuffer& content);

  private:
    // Names for new children of a list, after those that its template had.
    struct ListStyle {
        StringBuffer prefix, dsPrefix;  // with their colons
        StringBuffer dsDeclaration;     // "xmlns:ds", if the template had that on the DigestMethod itself
        StringBuffer algorithm;

        ClsRef<ClsXml> addDs(ClsXml* parent, const char* name, const StringBuffer& content) const;
    };

    bool hasCert(const char* what);
    const std::vector<Certificate*>& chain();
    void signingTime(ClsXml& root);
    void signingCert(ClsXml& root, const char* name);
    void issuerCertificate(ClsXml& root);
    void completeCertificateRefs(ClsXml& root);
    void crlRefs(ClsXml& root);
    void ocspRefs(ClsXml& root);
    void removeTimeStamp(ClsXml& root);

    ListStyle takeTemplate(ClsXml& list, const char* digestMethodPath);
    void addDigest(ClsXml* parent, const char* name, const ListStyle& style, const DataBuffer& der);
    StringBuffer computeDigest64(const StringBuffer& algorithm, const DataBuffer& der);
    StringBuffer issuerName(const Certificate& cert);
    StringBuffer serialNumber(const Certificate& cert);

    // Over HTTP, in XadesFetch.cpp.
    bool fetchCrl(const StringBuffer& url, DataBuffer& der);
    void checkByOcsp(Certificate& cert, const StringBuffer& url);

    const XmlSigSettings& m_settings;
    const XmlSigProfile& m_profile;
    const _clsCades& m_http;
    LogBase& m_log;
    std::vector<Certificate*> m_chain;  // the signer and his issuers; lent by his object
    bool m_wantsTimeStamp = false;
    bool m_hasUnknownDigest = false;  // a template names one
};
