#include "core/base/ClsRef.h"
#include "crypto/hash/_zvHash.h"
#include "pki/token/CardKey.h"
#include "pki/x509/Certificate.h"
#include "publickey/ec/_zvEccKey.h"
#include "windows/card/ClsScMinidriver.h"

bool CardKey::serves(const Certificate& cert, LogBase& log) {
    return cert.hasScMinidriver() && !log.hasOption("NoScMinidriver");
}

bool CardKey::sign(const Certificate& cert, const ClsPkcs11::Signing& how, EcdsaForm form, const DataBuffer& digest,
                   DataBuffer& out, LogBase& log) {
    Certificate::CardPlace place;
    const ClsRef<ClsBase> card(cert.getScMinidriver(place));
    if (!card) return false;
    XBurnAfterUsing pins;
    cert.getSmartCardPin(pins, log);
    const ClsScMinidriver::RsaPadding padding{how.padding == ClsPkcs11::kPss ? cardmod::kPss : cardmod::kPkcs1,
                                              how.padding == ClsPkcs11::kBare ? _zvHash::idNone : how.hashId};
    DataBuffer signature;
    out.clear();
    const KeyUse use = place.keyExchange ? KeyUse::kExchange : KeyUse::kSignature;
    auto& driver = static_cast<ClsScMinidriver&>(*card);
    if (!driver.loginAndSign(pins, {place.containerIndex, use, &cert}, padding, digest, signature, log))
        return !driver.pinWasRefused() && SystemKeys::signForCard(cert, how, digest, out, log, form);
    int bits;
    if (form == kDer && cert.getCertKeyType(bits, log) == _zvPublicKey::kEcc)
        return _zvEccKey::eccWrapSigAsn_forTls(signature, 0, out, log);
    return out.append(signature);
}
