#pragma once

#include "core/containers/ExtPtrArraySb.h"
#include "pki/cms/signer/SignerInfo.h"
#include "pki/cms/timestamp/TstInfo.h"

class Pkcs7;
class SystemCerts;
class _clsCades;
class _zvDataSource;

// The elements of a SignedData, where they lie.
struct SignedDataParts {
    bool read(const BerSlice& signedData, LogBase& log);
    bool isDetached() const { return !encapsulated.part(1); }
    bool getContent(DataBuffer& out) const;  // appends the octets that signers hash

    BerSlice version, digestAlgorithms, encapsulated, signerInfos;
    BerSlice certificates, crls;  // none when it has none
};

// A signed message that was read: its content and its signers, and who of them verified. Pkcs7 is its face.
class Pkcs7_SignedData {
  public:
    static constexpr char kReportPath[] = "pkcs7.verify";

    // Findings go to that path in the last-JSON data. Only a message at the usual one has its time stamps examined, so
    // that tokens in tokens come to an end.
    explicit Pkcs7_SignedData(const char* reportPath);
    ~Pkcs7_SignedData();

    bool load(const BerSlice& signedData, bool& isGost, SystemCerts* repository, LogBase& log);
    const DataBuffer& content() const { return m_content; }
    void takeOriginalData(DataBuffer& out) { out.takeData(m_content); }
    // None unless the message and all its signers say that the content is one. It points into the content.
    TstInfo tstInfo() const;

    int numSigners() const { return m_signerInfos.getSize(); }
    const SignerInfo* signerAt(int index) const { return static_cast<SignerInfo*>(m_signerInfos.elementAt(index)); }

    bool canFindSigners(SystemCerts& repository, LogBase& log) const;  // all their certificates
    bool verifyCmsSignature(_zvDataSource& data, _clsCades& options, SystemCerts& repository, LogBase& log);
    bool verifyCmsSignedData(_clsCades& options, SystemCerts& repository, LogBase& log);  // over its own content

    // What public keys have cost so far. Messages that come together share one limit: each begins where the last ended.
    uint64_t m_keyWork = 0;

    // ---- What the last verification found ----
    int numSignerCerts() const { return m_signerCerts.getSize(); }
    ZelvaneX509* getSignerCert_DoNotDelete(int index) const;
    bool getSignerTime(int index, StringBuffer& out) const { return m_signerTimes.getStringSb(index, out); }
    const Pkcs7* timestampCms() const { return m_timestampCms; }

  private:
    class Verifier;

    bool loadDigestAlgorithms(const BerSlice& set, bool& isGost, LogBase& log);
    bool loadContent(const SignedDataParts& parts, LogBase& log);
    bool loadSigners(const BerSlice& set, LogBase& log);
    bool extractCertsFromSignedData(const BerSlice& certificates, SystemCerts* repository, LogBase& log) const;

    // Reports the attributes. False when a time stamp among them doesn't hold.
    bool processUnsignedAttributes(const SignerInfo& signer, const JsonReport& report, _clsCades& options,
                                   SystemCerts& repository, LogBase& log);
    bool validateTimestampToken(const BerSlice& token, const SignerInfo& signer, const JsonReport& report,
                                _clsCades& options, SystemCerts& repository, LogBase& log);
    void forgetTimestamp();

    StringBuffer m_reportPath;
    DataBuffer m_content;  // empty in a detached signature
    bool m_isTstInfo = false;
    bool m_isDetached = false;
    bool m_constructedOctets = false;
    ExtPtrArraySb m_digestAlgs;  // dotted identifiers
    ExtPtrArray m_signerInfos;
    ExtPtrArray m_signerCerts;        // of ZelvaneX509Holder
    ExtPtrArraySb m_signerTimes;      // one for each of them
    Pkcs7* m_timestampCms = nullptr;  // owned
};
