// Keys under a password, for which the container calls on PKCS #8, a floor above.

#include "asn1/Asn1Owner.h"
#include "core/log/LogBase.h"
#include "core/log/LogNull.h"
#include "core/strings/XString.h"
#include "pki/pkcs/Pkcs8.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/formats/PemBody.h"
#include "publickey/formats/SshKeyFormats.h"

static bool isEncryptedDer(const DataBuffer& der) {
    LogNull quiet;
    unsigned int consumed;
    const Asn1Owner top(Asn1::DecodeToAsn(der.getData2(), der.getSize(), consumed, quiet));
    return top && Pkcs8::isEncrypted(*top, quiet);
}

bool _zvPublicKey::loadDerPw(const DataBuffer& der, const XString& password, LogBase& log) {
    return isEncryptedDer(der) ? Pkcs8::derToKey(der, password, *this, log) : loadAnyDer(der, log);
}

bool _zvPublicKey::loadAnyDerPw(const DataBuffer& bytes, const XString& password, LogBase& log) {
    const unsigned int size = bytes.getSize();
    if (size == 32) {
        const bool isKoblitz = password.equalsIgnoreCaseUtf8("bitcoin") || password.equalsIgnoreCaseUtf8("secp256k1");
        return loadEccPrivateRaw(isKoblitz ? "secp256k1" : "secp256r1", bytes, log);
    }
    if ((size == 48 || size == 66) && !Pkcs8::isOneSequence(bytes))
        return loadEccPrivateRaw(size == 48 ? "secp384r1" : "secp521r1", bytes, log);
    return loadDerPw(bytes, password, log);
}

bool _zvPublicKey::loadOpenSshKeyV1(const DataBuffer& bytes, const XString& password, LogBase& log) {
    StringBuffer comment;
    return SshKeyFormats::loadOpenSshKeyV1(bytes, password, *this, comment, log);
}

bool _zvPublicKey::toPrivateKeyEncryptedPem(bool traditional, const XString& password, int cipherId, int keyBits,
                                            StringBuffer& out, LogBase& log) const {
    if (!isPrivateKey()) return failWith(log, "Not a private key.");
    const bool withHeaders = traditional && (m_rsa || m_dsa);
    DataBuffer der, encrypted;
    if (!toPrivKeyDer(withHeaders, der, log)) return false;
    if (withHeaders)
        return PemBody::writeEncrypted(m_rsa ? "RSA PRIVATE KEY" : "DSA PRIVATE KEY", der, password, out, log);
    return Pkcs8::getPkcs8Encrypted2(der, password, cipherId, keyBits, encrypted, log) &&
           derToPem("ENCRYPTED PRIVATE KEY", encrypted, out);
}
