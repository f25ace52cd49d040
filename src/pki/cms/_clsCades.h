#pragma once

#include <atomic>

#include "core/base/ZelvaneCritSec.h"
#include "core/containers/ExtPtrArray.h"
#include "core/containers/ExtPtrArrayRc.h"
#include "core/strings/StringBuffer.h"

class ClsBase;
class ClsBinData;
class ClsJsonObject;
class ClsStringBuilder;
class LogBase;
class ProgressEvent;
class XString;

// The options with which CMS signatures are made and verified: a base of every object that does so, which hands it to
// Pkcs7. Who has no such object passes a temporary one, with the defaults.
//
// The properties have a small lock of their own, so any thread may use them while a call runs. The public fields belong
// to the owner's locked calls.
class _clsCades {
  public:
    _clsCades();
    virtual ~_clsCades();
    _clsCades(const _clsCades&) = delete;
    _clsCades& operator=(const _clsCades&) = delete;

    // What SigningAttributes may have, each name between blanks.
    static constexpr char kAttributeNames[] =
        " contentType signingTime messageDigest cmsAlgorithmProtection signingCertificate signingCertificateV2 "
        "sMIMECapabilities microsoftRecipientInfo encrypKeyPref ltvOcsp policyId contentHint timestampToken ";

    // ---- Properties ----
    // JSON that chooses the signed attributes and asks for a time stamp. It may hold a password: never log it.
    void get_SigningAttributes(XString& out) const;
    void put_SigningAttributes(const XString& json);
    // JSON with the switches below. It reads back indented; empty when there are none.
    void get_CmsOptions(XString& out) const;
    void put_CmsOptions(const XString& json);
    bool get_CadesEnabled() const { return m_cadesEnabled; }
    void put_CadesEnabled(bool on) { m_cadesEnabled = on; }
    // The signature policy: a dotted identifier, the base64 of its document's digest, and where that is found.
    void get_CadesSigPolicyId(XString& out) const { get(m_policyId, out); }
    void put_CadesSigPolicyId(const XString& oid) { put(m_policyId, oid); }
    void get_CadesSigPolicyHash(XString& out) const { get(m_policyHash, out); }
    void put_CadesSigPolicyHash(const XString& base64) { put(m_policyHash, base64); }
    void get_CadesSigPolicyUri(XString& out) const { get(m_policyUri, out); }
    void put_CadesSigPolicyUri(const XString& uri) { put(m_policyUri, uri); }
    bool get_CadesEpesEnabled() const;  // CAdES is on, and the policy has its identifier and its URI

    // ---- The ClsHttp that fetches time stamps and revocation data; without one, each request makes its own ----
    void setTsaHttpObj(ClsBase& http);  // keeps a reference
    ClsBase* referenceTsaHttp() const;  // with a reference for the caller; null when there is none

    // ---- What the options say. In CmsOptions only true switches something on, not 1. ----
    // SigningAttributes as a document that nobody may change, with a reference for the caller. What isn't known there,
    // or can't be read, is off, with a warning. Null without memory.
    ClsJsonObject* referenceSigningAttributes(LogBase& log) const;
    bool isIcpBrasilPolicy() const;           // the policy's URI contains "icpbrasil"
    bool detectUseConstructedOctets() const;  // SigningAttributes does
    bool emitAlgorithmIdNull(LogBase& log) const;
    bool validateTimestampTokens() const { return cmsOption("ValidateTimestampTokens"); }
    bool pkcs7DigestData() const { return cmsOption("DigestData"); }
    bool cmsConstructedOctets() const { return cmsOption("ConstructedOctets"); }
    bool cmsOption(const char* name) const;

    // Appends JSON with the identifier and the name of each signed attribute of one signer of a signature.
    static bool getSignedAttributes(int signerIndex, const ClsBinData& der, ClsStringBuilder& out, LogBase& log);

    ProgressEvent* m_progressEvent = nullptr;  // of the signing call that is running; the owner sets and clears it

    // ---- For long-term validation; who fetched them fills them before signing ----
    bool m_ltvRevocationAllowed = false;  // "ltvOcsp" may put the two lists of DER into a signed attribute
    ExtPtrArray m_ocspResponses;          // of DataBuffer, owned
    ExtPtrArray m_crls;                   // of DataBuffer, owned
    ExtPtrArrayRc m_ocspCerts;            // of ZelvaneX509: the responders', which go into the signature

  private:
    void get(const StringBuffer& property, XString& out) const;
    void put(StringBuffer& property, const XString& value);

    ZelvaneCritSec m_optionsLock;
    StringBuffer m_signingAttributes;
    StringBuffer m_policyId;
    StringBuffer m_policyHash;
    StringBuffer m_policyUri;
    std::atomic<bool> m_cadesEnabled{false};
    // One reference each, or null.
    mutable ClsJsonObject* m_parsedAttributes = nullptr;  // made on first use
    ClsJsonObject* m_cmsOptions = nullptr;
    ClsBase* m_tsaHttp = nullptr;
};
