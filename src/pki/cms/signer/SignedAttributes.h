#pragma once

#include "core/buffers/DataBuffer.h"

class Asn1;
class ClsJsonObject;
class StringBuffer;
class ZelvaneX509;
class _clsCades;

// Writes the attributes that one signer signs, as the options choose them.
class SignedAttributes {
  public:
    // What they tell of.
    struct Subject {
        const ZelvaneX509& cert;
        const char* contentType;
        const DataBuffer& contentDigest;
        const DataBuffer& digestAlgorithm;  // DER, as the next
        const DataBuffer& signatureAlgorithm;
    };

    // The SET in DER's order, which some verifiers restore before they hash it; nothing when no attribute is chosen.
    // Any attribute brings the content's type and digest with it: without them the signature would cover no content.
    static bool createAuthenticatedAttributes(const Subject& subject, ClsJsonObject& choice, const _clsCades& options,
                                              DataBuffer& out, LogBase& log);
    // The IssuerSerial of RFC 5035; the caller's.
    static Asn1* createIssuerSerial(const ZelvaneX509& cert);

  private:
    static constexpr int kMost = 12;

    SignedAttributes(const Subject& subject, ClsJsonObject& choice, const _clsCades& options, LogBase& log)
        : m_subject(subject), m_choice(choice), m_options(options), m_log(log) {}

    bool authAttrEnabled(const char* name) const;
    bool anyMemberIsOne() const;
    StringBuffer trimmedMember(const char* path) const;

    void addChosen();
    void addRevocationInfo();
    void addAlgorithmProtection();
    void addPolicyId();
    void addLegacyPolicyId();
    void addPolicy(const char* oid, int hashId, const DataBuffer& hash, const char* uri);
    void addContentHint();
    void addSigningCertificate();
    void addSigningCertificateV2();
    void addSmimeCapabilities();
    void add(const char* oid, Asn1* value);
    void addEncoded(const char* oid, DataBuffer& value);
    bool writeSorted(DataBuffer& out) const;

    const Subject& m_subject;
    ClsJsonObject& m_choice;
    const _clsCades& m_options;
    LogBase& m_log;
    DataBuffer m_attributes[kMost];
    int m_count = 0;
    bool m_ok = true;
};
