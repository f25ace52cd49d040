#include "windows/cng/HeldKey.h"

#include "core/log/LogContextExitor.h"
#include "crypto/hash/_zvHash.h"
#include "pki/x509/Certificate.h"
#include "publickey/rsa/Pkcs1.h"
#include "windows/cng/KeyStorage.h"
#include "windows/cng/WinNcrypt.h"

using SystemKeys::Signing;
using WinNcrypt::succeeded;

// Null for a hash that CNG has no padding for.
static const wchar_t* cngNameOf(int hashId) {
    static const std::pair<int, const wchar_t*> kNames[] = {
        {_zvHash::idSha1, BCRYPT_SHA1_ALGORITHM},     {_zvHash::idSha256, BCRYPT_SHA256_ALGORITHM},
        {_zvHash::idSha384, BCRYPT_SHA384_ALGORITHM}, {_zvHash::idSha512, BCRYPT_SHA512_ALGORITHM},
        {_zvHash::idMd5, BCRYPT_MD5_ALGORITHM},       {_zvHash::idMd2, BCRYPT_MD2_ALGORITHM},
        {_zvHash::idMd4, BCRYPT_MD4_ALGORITHM}};
    for (const auto& [id, name] : kNames) {
        if (id == hashId) return name;
    }
    return nullptr;
}

static BYTE* bytesOf(const DataBuffer& data) { return const_cast<BYTE*>(data.getData2()); }

HeldKey::HeldKey(const Certificate& cert, LogBase& log)
    : m_lock(&cert),
      m_log(log),
      m_half(MsCertificate::of(cert, log)),
      m_noDialog(cert.getSmartCardNoDialog()),
      m_isRsa(cert.getCertKeyType(m_keyBits, log) == _zvPublicKey::kRsa) {
    cert.getSmartCardPin(m_pin, log);
}

bool HeldKey::findKey(MsCertificate::Dialogs dialogs) {
    if (!m_half) return failWith(m_log, "Failed to get MS Certificate.");
    m_log.LogData("subjectDN", m_half->view().subjectText().c_str());
    if (const KeyProvInfo* info = m_half->keyProvInfo(m_log)) {
        m_log.LogData("keyContainerName", info->address.container.c_str());
        m_log.LogData("cspName", info->address.provider.c_str());
        m_log.LogDataBool("silent", info->silent);
    }
    return m_half->hasPrivateKey(dialogs, m_log) || failWith(m_log, "MS cert has no private key.");
}

// ---- The PIN ----

MsCertificate::PinAnswer HeldKey::presentPinToCng() {
    LogContextExitor context(m_log, "setSmartCardPin");
    const MsCertificate::PinAnswer answer = m_half->presentPin(m_cngKey, m_pin, [this] {
        m_log.LogInfo("setting smart card pin...");
        const DataBuffer& wide = m_pin.getUtf16Buffer_xe();
        return succeeded(WinNcrypt::NCryptSetProperty(m_cngKey, NCRYPT_PIN_PROPERTY, bytesOf(wide), wide.getSize(), 0),
                         "Failed to set the smartcard PIN. (1)", m_log);
    });
    if (answer == MsCertificate::kRefused) m_log.LogInfo("Incorrect Smartcard PIN");
    return answer;
}

bool HeldKey::openCngKey() {
    m_cngKey = m_half->acquireCngKey(m_log);
    return m_cngKey && (m_pin.isEmpty() || presentPinToCng() != MsCertificate::kRefused || !m_noDialog);
}

HeldKey::PinCheck HeldKey::checkPin() {
    LogContextExitor context(m_log, "msCngCheckSmartCardPin");
    m_log.LogInfo("Checking the smartcard PIN...");
    const auto cannotAsk = [this](const char* why) {
        m_log.LogError(why);
        return kNotAsked;
    };
    if (!WinNcrypt::load(m_log)) return cannotAsk("Unable to load NCrypt");
    if (!findKey(MsCertificate::kSilent)) return kNotAsked;
    if (!m_half->keyIsCng()) return cannotAsk("MS cert has no NCryptKeyHandle.");
    m_cngKey = m_half->acquireCngKey(m_log);
    if (!m_cngKey) return kNotAsked;
    if (m_pin.isEmpty()) return cannotAsk("no smart card PIN.");
    const MsCertificate::PinAnswer answer = presentPinToCng();
    if (answer == MsCertificate::kAcceptedBefore) return kNotAsked;
    return answer == MsCertificate::kAccepted ? kAccepted : kRefused;
}

// ---- Signing ----

bool HeldKey::signByCng(const Signing& how, const DataBuffer& digest, DataBuffer& signature, bool& wasReset) {
    const bool isPss = how.padding == ClsPkcs11::kPss;
    BCRYPT_PKCS1_PADDING_INFO pkcs1 = {how.padding == ClsPkcs11::kBare ? nullptr : cngNameOf(how.hashId)};
    if (m_isRsa && how.padding != ClsPkcs11::kBare && !pkcs1.pszAlgId)
        return failWith(m_log, "Windows doesn't sign with this hash algorithm.");
    BCRYPT_PSS_PADDING_INFO pss = {pkcs1.pszAlgId, isPss ? Pkcs1::pss_selectSaltLen(how.hashId, m_keyBits) : 0};
    void* padding = nullptr;
    DWORD flags = 0;
    if (m_isRsa) {
        padding = isPss ? static_cast<void*>(&pss) : &pkcs1;
        flags = isPss ? BCRYPT_PAD_PSS : BCRYPT_PAD_PKCS1;
    }
    if (m_log.hasOption("AlwaysSetCardPin")) m_half->forgetAcceptedPin();
    if (!openCngKey()) return false;
    if (m_isRsa) m_log.LogInfo(isPss ? "Using RSA PSS padding." : "Using RSA PCKS1 padding.");
    return fetchSized(signature, [&](BYTE* to, DWORD* size) {
        auto call = [&, room = *size] {
            return WinNcrypt::NCryptSignHash(m_cngKey, padding, bytesOf(digest), digest.getSize(), to, room, size,
                                             flags);
        };
        SECURITY_STATUS status = call();
        if (status == NTE_SILENT_CONTEXT) status = call();
        wasReset = status == SCARD_E_UNEXPECTED;
        return succeeded(status, to ? "Failed to sign." : "Failed to get the signature size.", m_log);
    });
}

bool HeldKey::sign(const Signing& how, const DataBuffer& digest, DataBuffer& signature) {
    LogContextExitor context(m_log, "msCngSignWithCert");
    signature.clear();
    if (how.padding != ClsPkcs11::kBare) _zvHash::logHashName(how.hashId, m_log);
    if (digest.empty() || !findKey(MsCertificate::kMayAsk)) return false;
    // CryptoAPI knows no PSS, and pads only what looks like a hash; for the rest CNG may take its key.
    const bool suitsCapi = how.padding == ClsPkcs11::kDigestInfo || how.hashId == _zvHash::idTlsShaMd5 || !m_isRsa;
    if (!WinNcrypt::load(m_log)) {
        m_log.LogInfo("No ncrypt.dll found on this system.  Cannot use Microsoft CNG.  Must use older Crypto API...");
        return (!m_isRsa || how.padding != ClsPkcs11::kPss) && signByCapi(how, digest, signature);
    }
    if (!m_half->keyIsCng() && suitsCapi) return signByCapi(how, digest, signature);

    bool wasReset = false;
    if (signByCng(how, digest, signature, wasReset)) return true;
    if (wasReset) {
        m_half->releaseKey();
        if (signByCng(how, digest, signature, wasReset)) return true;
    }
    m_log.pushVerboseLogging(true);
    KeyStorage::installed(m_log);
    m_log.popVerboseLogging();
    return false;
}

// ---- Decrypting ----

bool HeldKey::openForDecrypting() {
    LogContextExitor context(m_log, "msCngDecryptWithMsCert");
    return (WinNcrypt::load(m_log) || failWith(m_log, "No MS CNG available...")) && findKey(MsCertificate::kMayAsk) &&
           (m_half->keyIsCng() || failWith(m_log, "No MS CNG available (2)...")) && openCngKey();
}

bool HeldKey::decrypt(const SystemKeys::Decrypting& how, const DataBuffer& block, DataBuffer& out, LogBase& log) const {
    BCRYPT_OAEP_PADDING_INFO oaep = {cngNameOf(how.oaepHashId), how.label ? bytesOf(*how.label) : nullptr,
                                     how.label ? how.label->getSize() : 0};
    if (how.isOaep && !oaep.pszAlgId) return failWith(log, "Windows doesn't decrypt with this hash algorithm.");
    return fetchSized(out, [&](BYTE* to, DWORD* size) {
        return succeeded(
            WinNcrypt::NCryptDecrypt(m_cngKey, bytesOf(block), block.getSize(), how.isOaep ? &oaep : nullptr, to, *size,
                                     size, how.isOaep ? NCRYPT_PAD_OAEP_FLAG : NCRYPT_PAD_PKCS1_FLAG),
            to ? "msCngDecryptWithCert.NCryptDecrypt failed (2)." : "msCngDecryptWithCert.NCryptDecrypt failed (1).",
            log);
    });
}
