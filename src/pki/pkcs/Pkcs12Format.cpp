/*
 * Computes the MAC that guards a PFX file, and strips the marker that asks for a password to be
 * used whole.
 */
#include "pki/pkcs/Pkcs12Format.h"

#include "crypto/hash/_zvHash.h"
#include "crypto/hash/Hmac.h"
#include "pki/pkcs/PbeSchemes.h"
#include "pki/pkcs/Pkcs12Pbe.h"

bool Pkcs12Mac::compute(const Pkcs7_EncryptedData::Password& password, const DataBuffer& authSafe, DataBuffer& out,
                        LogBase& log) const {
    const XString none;
    // The marker text becomes an empty password plus a flag, because deriveKey_pfx heeds the flag
    // for an empty password alone.
    const bool isAbsent = password.text.equalsUtf8(kAbsentPassword);
    DataBuffer key;
    key.m_secure = true;
    out.clear();
    return Pkcs12Pbe::deriveKey_pfx(isAbsent ? none : password.text, password.truncateLongPassword, isAbsent, salt,
                                    Pkcs12Pbe::kMacKey, iterations, _zvHash::algorithmOfPieces(hashId),
                                    static_cast<int>(_zvHash::hashLen(hashId)), key, log) &&
           Hmac::doHMAC(authSafe.getData2(), authSafe.getSize(), key.getData2(), key.getSize(), hashId, out, log);
}

bool removeNoTruncateSuffix(XString& password) {
    constexpr char kSuffix[] = ".NO_TRUNCATE_64";
    if (!password.endsWithUtf8(kSuffix, false)) return false;
    // sizeof counts the closing zero: 16 - 1 = 15 bytes go.
    password.shortenNumUtf8Bytes(sizeof kSuffix - 1);
    return true;
}
