#include "asn1/Der.h"
#include "core/base/ClsRef.h"
#include "core/buffers/DataBuffer.h"
#include "crypto/hash/_zvHash.h"
#include "pki/system/SystemKeys.h"
#include "pki/token/ClsPkcs11.h"
#include "pki/x509/Certificate.h"

using namespace cryptoki;

namespace {

// The hash's mechanism, its mask function, and a salt of its length.
PssParams pssParamsFor(int hashId) {
    switch (hashId) {
        case _zvHash::idSha1:
            return {0x220, 1, 20};
        case _zvHash::idSha384:
            return {0x260, 3, 48};
        case _zvHash::idSha512:
            return {0x270, 4, 64};
        case _zvHash::idSha3_256:
            return {0x2B0, 7, 32};
        case _zvHash::idSha3_384:
            return {0x2C0, 8, 48};
        case _zvHash::idSha3_512:
            return {0x2D0, 9, 64};
        default:
            return {0x250, 2, 32};
    }
}

// The mechanism may point to `pss`.
bool chooseMechanism(int keyType, const ClsPkcs11::Signing& how, PssParams& pss, Mechanism& out, LogBase& log) {
    log.LogDataLong("certKeyType", keyType);
    if (keyType == _zvPublicKey::kEcc || keyType == _zvPublicKey::kDsa) {
        out = {keyType == _zvPublicKey::kEcc ? kEcdsa : kDsa, nullptr, 0};
        return true;
    }
    if (keyType != _zvPublicKey::kRsa) return failWith(log, "PKCS11 signing not supported for this key type");
    const bool usePss = how.padding == ClsPkcs11::kPss;
    log.LogDataBool("rsaPss", usePss);
    log.LogDataLong("pssHashAlg", how.hashId);
    pss = pssParamsFor(how.hashId);
    out = usePss ? Mechanism{kRsaPkcsPss, &pss, sizeof pss} : Mechanism{kRsaPkcs, nullptr, 0};
    return true;
}

bool wrapDigest(int hashId, const DataBuffer& digest, DataBuffer& out, LogBase& log) {
    if (Der::encodeDigestInfo(hashId, true, digest.getData2(), digest.getSize(), out)) return true;
    StringBuffer name;
    _zvHash::hashName(hashId, name);
    log.LogError("No OID available for selected hash algorithm");
    log.LogDataSb("pkcsv15_hashAlg", name);
    return false;
}

void logHints(Ulong rv, const Mechanism& mechanism, int hashId, LogBase& log) {
    if (rv == kDataLenRange && mechanism.type == kRsaPkcsPss) {
        log.LogInfo("Try using PKCSv15 padding instead of PSS");
        log.LogInfo("It may be that your smart card does not support RSA PSS padding.");
    } else if (rv == kFunctionFailed && hashId != _zvHash::idSha1) {
        StringBuffer hint;
        _zvHash::hashName(hashId, hint);
        hint.prepend("Try using SHA1 instead of ");
        log.LogInfo(hint.getString());
    }
}

}  // namespace

bool ClsPkcs11::doesNotSupportRsaPss() const {
    CritSecExitor lock(this);
    return m_moduleInfo.m_manufacturerId.equals("bit4id srl") ||
           m_moduleInfo.m_libraryDescription.beginsWith("AKD eID Middleware");
}

// Some cards want a PIN between the start of a signature and its data. One that they refuse is never sent again.
bool ClsPkcs11::authenticateForKey(LogBase& log) {
    const auto sendKept = [&](int userType, XString& pin) {
        const bool ok = sendLogin(userType, pin.getUtf8(), pin.getSizeUtf8(), log);
        if (m_pinRefused) pin.secureClear();
        return ok;
    };
    if (m_moduleInfo.m_libraryDescription.beginsWith("Portugal eID")) {
        log.LogInfo("PIN authenticating after the signing operation has been initialized...");
        if (m_userPin.isEmpty() || !sendKept(kUser, m_userPin))
            log.LogError("Context specific user PIN authentication failed.");
        return true;
    }
    if (m_contextSpecificPin.isEmpty()) return true;
    LogContextExitor context(log, "contextSpecificPinAuth");
    return sendKept(kContextSpecific, m_contextSpecificPin) ||
           failWith(log, "Context specific PIN authentication failed.");
}

bool ClsPkcs11::pkcs11_sign(Ulong key, int keyType, int signatureSize, const Signing& how, const DataBuffer& data,
                            DataBuffer& out, LogBase& log) {
    constexpr unsigned int kSlack = 32;  // for modules that write a little more than they were offered
    CritSecExitor lock(this);
    LogContextExitor context(log, "pkcs11_sign");
    log.LogDataSb("cardManufacturer", m_moduleInfo.m_manufacturerId);
    log.LogDataSb("cardLibDesc", m_moduleInfo.m_libraryDescription);
    log.LogDataBool("asnEncode", how.padding == kDigestInfo);
    log.LogDataUint32("szData", data.getSize());
    out.clear();
    const unsigned int size = signatureSize > 0 ? static_cast<unsigned int>(signatureSize) : 0;
    Byte* const signature = out.getAppendPtr(size + kSlack);
    if (!signature) return failWith(log, "Out of memory error.");
    if (!requireSession(log)) return false;
    if (!key) return failWith(log, "No PKCS11 private key handle.");

    // All that can fail here comes before the token starts an operation, which only C_Sign ends.
    PssParams pss{};
    Mechanism mechanism{};
    if (!has(log, m_module.signInit, m_module.sign) || !chooseMechanism(keyType, how, pss, mechanism, log))
        return false;
    DataBuffer digestInfo;
    const bool wrap = keyType == _zvPublicKey::kRsa && how.padding == kDigestInfo;
    if (wrap && !wrapDigest(how.hashId, data, digestInfo, log)) return false;
    const DataBuffer& input = wrap ? digestInfo : data;
    log.LogDataUint32(wrap ? "asn_size" : "data_size", input.getSize());

    if (!check(m_module.signInit.call(m_hSession, &mechanism, key), "C_SignInit failed.", log)) return false;
    const bool authenticated = authenticateForKey(log);
    Ulong length = size;
    const Ulong rv = m_module.sign.call(m_hSession, input.getDataSafe4(), input.getSize(), signature, &length);
    if (!authenticated) return false;
    if (!check(rv, "C_Sign failed.", log)) {
        logHints(rv, mechanism, how.hashId, log);
        return false;
    }
    log.LogDataInt64("sigSize", length);
    if (length == 0 || length > size + kSlack) return failWith(log, "The signature has an impossible size.");
    out.addToSize(static_cast<unsigned int>(length));
    return true;
}

bool ClsPkcs11::loginAndSign(const Certificate& cert, const Signing& how, const DataBuffer& data, DataBuffer& out,
                             LogBase& log) {
    CritSecExitor lock(this);
    m_pinRefused = false;  // by this call
    // Read under the lock: a handle from before it may belong to a session that has been closed since.
    Certificate::TokenKey key;
    const auto readKey = [&] {
        const ClsRef<ClsBase> link(cert.getPkcs11Session(key));
        return link.get() == this || failWith(log, "No PKCS11 session is open.");
    };
    if (!readKey()) return false;

    XBurnAfterUsing pin;
    const bool hasPin = cert.getSmartCardPin(pin, log);
    if (m_userLoggedIn) {
        log.LogInfo("Already PIN authenticated with the smart card.");
        if (!hasPin) log.LogInfo("Warning: Smart card PIN is not set.");
    } else if (hasPin) {
        log.LogInfo("Smart card PIN authentication by PKCS11...");
        if (!C_Login(kUser, pin.getUtf8(), false, log) && m_pinRefused) return false;
    } else {
        log.LogInfo("Not logging in, smart card PIN is empty.");
    }
    if (!m_atr.isEmpty()) log.LogDataX("ATR", m_atr);

    const auto sign = [&] {  // a login gives the key another handle
        return readKey() &&
               pkcs11_sign(static_cast<Ulong>(key.handle), key.keyType, key.signatureSize, how, data, out, log);
    };
    m_lastRv = kOk;
    if (sign()) return true;
    if (!how.retryLogin || !hasPin || m_lastRv != kUserNotLoggedIn) return false;
    LogContextExitor context(log, "retryLogin");
    if (!C_Login(kUser, pin.getUtf8(), true, log)) return failWith(log, "Login retry failed.");
    log.LogInfo("Login retry succeeded.  Trying to sign again.");
    return sign();
}

bool ClsPkcs11::signWithCert(const Certificate& cert, const Signing& how, const DataBuffer& data, DataBuffer& out,
                             LogBase& log) {
    Certificate::TokenKey key;
    const ClsRef<ClsBase> session(cert.getPkcs11Session(key));
    auto* const token = static_cast<ClsPkcs11*>(session.get());
    if (!token) log.LogError("No PKCS11 session is open.");
    return (token && (token->loginAndSign(cert, how, data, out, log) ||
                      (!token->pinWasRefused() &&
                       SystemKeys::signForCard(cert, how, data, out, log, SystemKeys::kSideBySide)))) ||
           failWith(log, "Failed to sign using the PKCS11 session.");
}
