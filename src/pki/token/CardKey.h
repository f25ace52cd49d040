#pragma once

#include "pki/system/SystemKeys.h"

// The key of a certificate that was found through a card's module, which only Windows has.
namespace CardKey {

using SystemKeys::EcdsaForm, SystemKeys::kDer, SystemKeys::kSideBySide;

// Whether the certificate has such a key, and the options allow its use.
bool serves(const Certificate& cert, LogBase& log);
// After a login with the certificate's PIN, if one is needed. The signature replaces `out`. When the card fails, but
// not for a refused PIN, the key that Windows holds for the certificate signs.
bool sign(const Certificate& cert, const ClsPkcs11::Signing& how, EcdsaForm form, const DataBuffer& digest,
          DataBuffer& out, LogBase& log);

}  // namespace CardKey
