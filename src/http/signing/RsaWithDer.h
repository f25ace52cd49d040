#pragma once

#include "core/codings/BinaryEncoding.h"
#include "crypto/hash/_zvHash.h"
#include "http/signing/SigningText.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/rsa/Rsa2.h"
#include "publickey/rsa/RsaExponent.h"

// Signs texts with an RSA key that the settings hold as DER.
class RsaWithDer {
  public:
    bool load(const DataBuffer& der, LogBase& log) { return m_key.loadAnyDer(der, log) && m_key.isRsa(); }

    // Appends Base64, or what another encoding makes of the signature.
    bool sign(const StringBuffer& text, int hashId, Rsa2::Padding padding, int saltLength, StringBuffer& out,
              LogBase& log, BinaryEncoding encoding = kEncodingBase64) const {
        DataBuffer hash, signature;
        _zvHash::doHash(text.getString(), text.getSize(), hashId, hash);
        return Rsa2::padAndSignHash(hash.getData2(), hash.getSize(), padding, hashId, saltLength,
                                    *m_key.getRsaKey_careful(), RsaExponent::kPrivate, signature, log) &&
               binaryToText(encoding, signature.getData2(), signature.getSize(), out);
    }

  private:
    _zvPublicKey m_key;
};
