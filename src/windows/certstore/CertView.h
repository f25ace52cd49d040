#pragma once

#include "asn1/BerSlice.h"
#include "windows/capi/WinCrypt32.h"

// What the searches ask of a certificate context, which it doesn't own. Names are read from their DER, attribute by
// attribute: their text could be made to look like any other.
class CertView {
  public:
    explicit CertView(PCCERT_CONTEXT context) : m_context(context) {}

    PCCERT_CONTEXT context() const { return m_context; }
    BerSlice der() const { return {m_context->pbCertEncoded, m_context->cbCertEncoded}; }

    // ---- Names ----
    BerSlice subject() const { return sliceOf(info().Subject); }
    BerSlice issuer() const { return sliceOf(info().Issuer); }
    bool isSelfIssued() const { return subject().equals(issuer()); }
    // In the order and with the labels of Windows, but "ST" for "S".
    std::string subjectText() const { return textOf(info().Subject); }
    std::string issuerText() const { return textOf(info().Issuer); }
    // A part is "CN", "E" and so on, or a dotted identifier. Only "E" is compared in any case. A null value is any.
    static bool hasPart(const BerSlice& name, const char* part, const char* value);
    static bool readsWithoutTags(const BerSlice& name, const char* text);

    // ---- The rest ----
    std::string serialHex() const;          // in lower case; Windows leaves the sign octet out, and Wine doesn't
    bool hasSerial(const char* hex) const;  // in any case, with the sign octet or without
    bool isCurrent() const;
    // Their content counts; none without the extension.
    BerSlice subjectKeyId() const;
    BerSlice authorityKeyId() const;
    std::string rfc822Name() const;  // the first one, trimmed
    bool allowsEmail() const;        // it has no extended key usages, or that of e-mail protection
    bool hasPolicy(const char* oid) const;
    bool getProperty(DWORD id, DataBuffer& out) const;  // false, with the last error, when it hasn't that one

  private:
    const CERT_INFO& info() const { return *m_context->pCertInfo; }
    static BerSlice sliceOf(const CRYPT_DATA_BLOB& blob) { return {blob.pbData, blob.cbData}; }
    static std::string textOf(CERT_NAME_BLOB name);
    BerSlice extension(const char* oid) const;

    PCCERT_CONTEXT m_context;
};
