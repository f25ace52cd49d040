#include "windows/capi/CryptoAlg.h"

#include "core/strings/StringBuffer.h"
#include "windows/capi/WinCrypt32.h"

CryptoAlg::Kind CryptoAlg::kind() const {
    switch (GET_ALG_CLASS(algId)) {
        case ALG_CLASS_DATA_ENCRYPT:
        case ALG_CLASS_MSG_ENCRYPT:
            return kEncryption;
        case ALG_CLASS_HASH:
            return kHash;
        case ALG_CLASS_KEY_EXCHANGE:
            return kKeyExchange;
        case ALG_CLASS_SIGNATURE:
            return kSignature;
    }
    return kOther;
}

bool CryptoAlg::isNamed(const char* other) const { return StringBuffer(name.c_str()).equalsIgnoreCase(other); }

const char* CryptoAlg::cipherOid() const {
    const StringBuffer text(name.c_str());
    if (isNamed("des")) return szOID_OIWSEC_desCBC;
    if (isNamed("3des") || isNamed("3DES TWO KEY")) return szOID_RSA_DES_EDE3_CBC;
    if (isNamed("rc2")) return szOID_RSA_RC2CBC;
    if (text.endsWith("c4") || text.endsWith("C4")) return szOID_RSA_RC4;
    if (isNamed("GOST 28147-89")) return "1.2.643.2.2.21";
    if (!text.beginsWithIgnoreCase("aes")) return nullptr;
    if (numBits == 128) return szOID_NIST_AES128_CBC;
    return numBits == 192 ? szOID_NIST_AES192_CBC : szOID_NIST_AES256_CBC;
}
