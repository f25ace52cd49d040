#pragma once

#include "core/buffers/DataBuffer.h"
#include "core/strings/StringBuffer.h"

class Asn1;
class Certificate;
class ClsJsonObject;
class _clsCades;
class _zvPublicKey;

// Makes the SignerInfos of one message. The fields say what they sign, and how.
class SignerInfoWriter {
  public:
    explicit SignerInfoWriter(_clsCades& options) : m_options(options) {}

    // Signs with the certificate's key, fetches a time stamp if the options ask for one, and appends the DER.
    bool addSignerInfo(Certificate& signer, DataBuffer& signerInfos, LogBase& log) const;
    Asn1* digestAlgorithm() const;  // the caller's
    // Whether the certificate's token, if its key is on one, can make such signatures.
    bool suitsToken(const Certificate& signer, LogBase& log) const;

    StringBuffer m_contentType;
    DataBuffer m_contentDigest;
    int m_hashAlg = 0;
    int m_signingAlg = 0;      // of CryptDefs, for RSA keys
    bool m_nullParams = true;  // in the identifiers of the message

  private:
    bool usesPss() const;
    bool suitsPssKey(const _zvPublicKey& key, LogBase& log) const;
    Asn1* getSignatureAlgorithm(const _zvPublicKey& key, LogBase& log) const;
    bool sign(Certificate& signer, const _zvPublicKey& key, const DataBuffer& digest, DataBuffer& signature,
              LogBase& log) const;
    bool signWithRsa(const _zvPublicKey& key, const DataBuffer& digest, DataBuffer& signature, LogBase& log) const;
    bool signWithEd25519(const _zvPublicKey& key, const DataBuffer& signedAttrs, DataBuffer& signature,
                         LogBase& log) const;
    bool createUnauthenticatedAttributes(ClsJsonObject& choice, const DataBuffer& signature, DataBuffer& out,
                                         LogBase& log) const;

    // With a key that isn't in memory; in SignerInfoWriterToken.cpp.
    static bool tokenLacksPss(const Certificate& signer);
    bool signOnToken(Certificate& signer, int keyType, const DataBuffer& digest, DataBuffer& signature,
                     LogBase& log) const;

    _clsCades& m_options;
};
