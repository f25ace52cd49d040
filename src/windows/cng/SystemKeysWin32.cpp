#include "pki/system/SystemKeys.h"
#include "pki/x509/Certificate.h"
#include "publickey/dsa/_zvDsa.h"
#include "publickey/ec/_zvEccKey.h"
#include "publickey/rsa/Rsa2.h"
#include "publickey/rsa/RsaExponent.h"
#include "publickey/SignaturePair.h"
#include "windows/certstore/CardProviders.h"
#include "windows/cng/HeldKey.h"
#include "zelvane/ZvSettings.h"

namespace SystemKeys {

static MsCertificate* halfOf(const Certificate& cert, LogBase& log) {
    return ZvSettings::m_autoSearchWinCertStores ? MsCertificate::of(cert, log) : MsCertificate::ifBuilt(cert);
}

bool isLinked(const Certificate& cert) {
    CritSecExitor lock(&cert);
    const MsCertificate* half = MsCertificate::ifBuilt(cert);
    DataBuffer info;
    return half && half->view().getProperty(CERT_KEY_PROV_INFO_PROP_ID, info);
}

bool has(const Certificate& cert, LogBase& log) {
    CritSecExitor lock(&cert);
    MsCertificate* half = halfOf(cert, log);
    return half && half->hasPrivateKey(MsCertificate::kSilent, log);
}

bool exportKey(const Certificate& cert, _zvPublicKey& out, LogBase& log) {
    CritSecExitor lock(&cert);
    DataBuffer der;
    der.m_secure = true;
    MsCertificate* half = halfOf(cert, log);
    if (!half || !half->exportPrivateKey(der, log) || !out.loadAnyDer(der, log)) return false;
    const ContainerAddress& address = half->keyProvInfo(log)->address;
    SafeBagAttributes* names = out.editBagAttrs();
    return names && names->friendlyName.setString(address.container.c_str()) &&
           names->storageProvider.setString(address.provider.c_str());
}

bool isInHardware(const Certificate& cert, LogBase& log) {
    CritSecExitor lock(&cert);
    MsCertificate* half = cert.hasPrivateKeyDer(log) ? nullptr : halfOf(cert, log);
    const KeyProvInfo* info = half ? half->keyProvInfo(log) : nullptr;
    return info && CardProviders::isHardware(info->address.provider);
}

bool serves(const Certificate& cert, LogBase& log) { return !cert.hasPkcs11Session() && has(cert, log); }

// A container is known by its name only, and may have been given another key since.
static bool isByKeyOf(const Certificate& cert, const Signing& how, const DataBuffer& digest, const DataBuffer& raw,
                      LogBase& log) {
    _zvPublicKey key;
    if (!cert.getCertPublicKey(key, log)) return false;
    const BYTE *signature = raw.getData2(), *hash = digest.getData2();
    const unsigned int n = raw.getSize(), hashSize = digest.getSize();
    bool valid = false;
    if (key.isEcc()) {
        key.getEccKey_careful()->eccVerifyHash(signature, n, true, hash, hashSize, valid, log, 0);
    } else if (key.isDsa()) {
        _zvDsa::dssVerifySig(*key.getDsaKey_careful(), signature, n, hash, hashSize, valid, log);
    } else if (how.padding == ClsPkcs11::kBare) {
        Rsa2::verifySslSig(signature, n, hash, hashSize, valid, *key.getRsaKey_careful(), log);
    } else {
        Rsa2::verifyHash(signature, n, hash, hashSize, how.hashId,
                         how.padding == ClsPkcs11::kPss ? Rsa2::kPss : Rsa2::kPkcs15, how.hashId, valid,
                         *key.getRsaKey_careful(), RsaExponent::kPublic, log);
    }
    return valid || failWith(log, "Windows has signed with another key than that of the certificate.");
}

bool sign(const Certificate& cert, const Signing& how, const DataBuffer& digest, DataBuffer& signature, LogBase& log,
          EcdsaForm form) {
    log.LogInfo("The private key is not exportable, will use MS CNG...");
    DataBuffer raw;
    signature.clear();
    if (!HeldKey(cert, log).sign(how, digest, raw) || !isByKeyOf(cert, how, digest, raw, log)) return false;
    log.LogInfo("Successfully signed using MS CNG.");
    int bits;
    const bool wraps = form == kDer && cert.getCertKeyType(bits, log) != _zvPublicKey::kRsa;
    if (!wraps) return signature.append(raw);
    SignaturePair pair;
    return (pair.readHalves(raw.getData2(), raw.getSize()) && pair.appendDer(signature)) ||
           failWith(log, "Unexpected size for R,S signature.");
}

bool decrypt(const Certificate& cert, const Decrypting& how, const DataBuffer& block, DataBuffer& out, LogBase& log) {
    HeldKey key(cert, log);
    return key.openForDecrypting() && key.decrypt(how, block, out, log);
}

void release(MsCertificate* half) { delete half; }

}  // namespace SystemKeys
