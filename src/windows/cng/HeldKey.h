#pragma once

#include "core/base/CritSecExitor.h"
#include "pki/system/SystemKeys.h"
#include "windows/certstore/MsCertificate.h"

// One use of the private key that Windows holds for a certificate, through CNG or else through CryptoAPI. The
// certificate is locked meanwhile.
//
// Its PIN is sent once to each handle, and never again after it was refused. That ends the operation only when dialogs
// are forbidden; otherwise the provider may ask the user.
class HeldKey {
  public:
    HeldKey(const Certificate& cert, LogBase& log);

    // r and s come side by side.
    bool sign(const SystemKeys::Signing& how, const DataBuffer& digest, DataBuffer& signature);

    // Only a key of CNG decrypts. What the second says of a block goes to its own log.
    bool openForDecrypting();
    bool decrypt(const SystemKeys::Decrypting& how, const DataBuffer& block, DataBuffer& out, LogBase& log) const;

    enum PinCheck { kNotAsked = -1, kRefused = 0, kAccepted = 1 };
    PinCheck checkPin();

  private:
    bool findKey(MsCertificate::Dialogs dialogs);

    // ---- CNG ----
    MsCertificate::PinAnswer presentPinToCng();
    bool openCngKey();
    bool signByCng(const SystemKeys::Signing& how, const DataBuffer& digest, DataBuffer& signature, bool& wasReset);

    // ---- CryptoAPI ----
    ALG_ID capiAlgorithm(const SystemKeys::Signing& how, const DataBuffer& digest);
    bool presentPinToCapi(HCRYPTPROV provider, int place);
    bool signByCapi(const SystemKeys::Signing& how, const DataBuffer& digest, DataBuffer& signature);

    CritSecExitor m_lock;
    LogBase& m_log;
    MsCertificate* const m_half;  // null when it couldn't be built
    XBurnAfterUsing m_pin;
    const bool m_noDialog;
    int m_keyBits = 0;
    const bool m_isRsa;
    ULONG_PTR m_cngKey = 0;  // lent
};
