#pragma once

#include <atomic>

#include "core/base/ClsBase.h"
#include "core/containers/ExtPtrArraySb.h"
#include "core/strings/XString.h"

class ClsBinData;
class ClsPrivateKey;
class ClsPublicKey;
class CsrSigner;

// A certificate signing request (PKCS #10). It keeps DER, so that whatever a loaded request has and nobody changes goes
// into the next one as it came. A load or a generation that fails changes nothing.
class ClsCsr : public ClsBase {
  public:
    ClsCsr() { m_sanTypes.m_ownsObjects = m_sanValues.m_ownsObjects = true; }
    static ClsCsr* createNewCls();

    // ---- The subject. Fields stand in the order in which they were first set; an empty value removes one. ----
    void get_CommonName(XString& out) const { getField(kCommonName, out); }
    void put_CommonName(const XString& value) { setField(kCommonName, value, ""); }
    void get_Company(XString& out) const { getField(kCompany, out); }
    void put_Company(const XString& value) { setField(kCompany, value, ""); }
    void get_CompanyDivision(XString& out) const { getField(kDivision, out); }
    void put_CompanyDivision(const XString& value) { setField(kDivision, value, ""); }
    void get_Country(XString& out) const { getField(kCountry, out); }
    void put_Country(const XString& value);  // without blanks around it
    void get_State(XString& out) const { getField(kState, out); }
    void put_State(const XString& value) { setField(kState, value, ""); }
    void get_Locality(XString& out) const { getField(kLocality, out); }
    void put_Locality(const XString& value) { setField(kLocality, value, ""); }
    void get_EmailAddress(XString& out) const { getField(kEmail, out); }
    void put_EmailAddress(const XString& value) { putAsciiField(kEmail, value, "IA5"); }
    bool SetSubjectField(const XString& oid, const XString& value, const XString& asn1Type);
    // Also an extension of a loaded request that is a list of names, which are joined by commas.
    bool GetSubjectField(const XString& oid, XString& out);
    bool AddSan(const XString& type, const XString& value);  // for all later requests, until one is loaded

    // ---- Generating. A hash that the key's kind doesn't have is SHA-256. ----
    void get_HashAlgorithm(XString& out) const { copy(m_hashAlgorithm, out); }
    void put_HashAlgorithm(const XString& name) { copy(name, m_hashAlgorithm); }
    void get_MgfHashAlg(XString& out) const { copy(m_mgfHashAlg, out); }
    void put_MgfHashAlg(const XString& name) { copy(name, m_mgfHashAlg); }
    bool get_PssPadding() const { return m_pssPadding; }
    void put_PssPadding(bool on) { m_pssPadding = on; }
    bool GenCsrPem(ClsPrivateKey& key, XString& out);
    bool GenCsrBd(ClsPrivateKey& key, ClsBinData& out);

    // ---- The request that was loaded or generated last ----
    bool LoadCsrPem(const XString& pem);
    bool VerifyCsr();  // RSA and ECDSA; false once the subject has been changed
    bool GetPublicKey(ClsPublicKey& out);

  private:
    static constexpr char kCommonName[] = "2.5.4.3", kCountry[] = "2.5.4.6", kLocality[] = "2.5.4.7",
                          kState[] = "2.5.4.8", kCompany[] = "2.5.4.10", kDivision[] = "2.5.4.11",
                          kEmail[] = "1.2.840.113549.1.9.1";

    void copy(const XString& from, XString& to) const;
    bool getField(const char* oid, XString& out) const;
    bool setField(const char* oid, const XString& value, const char* typeName);
    void putAsciiField(const char* oid, const XString& value, const char* typeName);
    bool getExtensionNames(const char* oid, XString& out);
    bool writeAttributes(DataBuffer& out);
    bool checkSubject();
    bool generate(ClsPrivateKey& key);
    bool writeRequest(const CsrSigner& signer);
    bool verify();

    DataBuffer m_subject;                  // a Name; empty at first
    DataBuffer m_request;                  // empty at first
    DataBuffer m_loadedExtensions;         // a SEQUENCE of them, or empty
    const char* m_refusedField = nullptr;  // the OID of one whose last value couldn't be set
    ExtPtrArraySb m_sanTypes, m_sanValues;
    XString m_hashAlgorithm{"SHA256"}, m_mgfHashAlg{"SHA256"};
    std::atomic<bool> m_pssPadding{false};
};
