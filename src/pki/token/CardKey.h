#pragma once

#include "pki/token/ClsPkcs11.h"

// The key of a certificate that was found through a card's module, which only Windows has.
namespace CardKey {

enum EcdsaForm { kDer, kSideBySide };

// Whether the certificate has such a key, and the options allow its use.
bool serves(const Certificate& cert, LogBase& log);
// After a login with the certificate's PIN, if one is needed. The signature replaces `out`.
bool sign(const Certificate& cert, const ClsPkcs11::Signing& how, EcdsaForm form, const DataBuffer& digest,
          DataBuffer& out, LogBase& log);

}  // namespace CardKey
