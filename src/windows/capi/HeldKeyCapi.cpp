// Signing with a key that only CryptoAPI reaches.

#include <algorithm>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogContextExitor.h"
#include "crypto/hash/_zvHash.h"
#include "windows/cng/HeldKey.h"

using SystemKeys::Signing;

namespace {

constexpr unsigned int kShaMd5Size = 36;

bool isSha2(ALG_ID algorithm) {
    return algorithm == CALG_SHA_256 || algorithm == CALG_SHA_384 || algorithm == CALG_SHA_512;
}

struct HashToSign {
    ALG_ID algorithm;
    DWORD flags;
    const DataBuffer& digest;

    // With the last error. The signature has its least significant byte first.
    bool signIn(HCRYPTPROV provider, DWORD keySpec, DataBuffer& signature, LogBase& log) const {
        CapiHash hash;
        if (!CryptCreateHash(provider, algorithm, 0, 0, hash.receive()))
            return failWithOsError(log, "Failed to create HCRYPTHASH");
        if (!CryptSetHashParam(hash, HP_HASHVAL, digest.getData2(), 0))
            return failWithOsError(log, "Failed to CryptSetHashParam");
        return fetchSized(
                   signature,
                   [&](BYTE* to, DWORD* size) { return CryptSignHashA(hash, keySpec, nullptr, flags, to, size); }) ||
               failWithOsError(log, "CryptSignHash failed.");
    }
};

}  // namespace

// 0 when there is none of the digest's length: the provider would read as many bytes as it expects.
ALG_ID HeldKey::capiAlgorithm(const Signing& how, const DataBuffer& digest) {
    static const std::pair<int, ALG_ID> kAlgorithms[] = {{_zvHash::idSha1, CALG_SHA1},
                                                         {_zvHash::idSha256, CALG_SHA_256},
                                                         {_zvHash::idSha384, CALG_SHA_384},
                                                         {_zvHash::idSha512, CALG_SHA_512},
                                                         {_zvHash::idMd5, CALG_MD5}};
    const bool isBare = m_isRsa && how.padding == ClsPkcs11::kBare;
    if (isBare && digest.getSize() == kShaMd5Size) return CALG_SSL3_SHAMD5;
    for (const auto& [hashId, algorithm] : kAlgorithms) {
        if ((isBare || hashId == how.hashId) && digest.getSize() == _zvHash::hashLen(hashId)) return algorithm;
    }
    m_log.LogError("CryptoAPI has no hash algorithm for this digest.");
    return 0;
}

bool HeldKey::presentPinToCapi(HCRYPTPROV provider, int place) {
    auto send = [&] { return CryptoSP::setPin(provider, m_pin, place, m_log); };
    return m_pin.isEmpty() || m_half->presentPin(provider, m_pin, send) != MsCertificate::kRefused || !m_noDialog;
}

// With the handle that Windows gives for the certificate; then with the container by its name, under its own provider
// and under the one that knows SHA-2.
bool HeldKey::signByCapi(const Signing& how, const DataBuffer& digest, DataBuffer& signature) {
    LogContextExitor context(m_log, "legacyProvider");
    const ALG_ID algorithm = capiAlgorithm(how, digest);
    if (!algorithm) return false;
    const bool withoutOid = m_isRsa && how.padding == ClsPkcs11::kBare && algorithm != CALG_SSL3_SHAMD5;
    const HashToSign hash{algorithm, DWORD(withoutOid ? CRYPT_NOHASHOID : 0), digest};
    const KeyProvInfo* info = m_half->keyProvInfo(m_log);

    const HCRYPTPROV held = m_half->acquireCapiKey(m_log);
    if (held && !presentPinToCapi(held, 3)) return false;
    bool isSigned = held && hash.signIn(held, m_half->keySpec(), signature, m_log);
    if (const CryptoSP* csp = isSigned ? nullptr : m_half->provider(m_log)) {
        if (!presentPinToCapi(csp->handle(), 2)) return false;
        isSigned = hash.signIn(csp->handle(), info->keySpec, signature, m_log);
        if (!isSigned && GetLastError() == DWORD(NTE_BAD_ALGID) && isSha2(algorithm)) {
            csp = m_half->switchToAesProvider(m_log);
            isSigned = csp && hash.signIn(csp->handle(), info->keySpec, signature, m_log);
            if (!isSigned) {
                m_log.LogError("The Microsoft CSP does not support SHA256, SHA384, or SHA512.");
                m_log.LogInfo(
                    "Re-install your certificate + private key such that the private key is exportable to allow "
                    "Zelvane "
                    "to do the signing instead of being restricted by Microsoft's CSP.");
            }
        }
    }
    if (!isSigned) return false;
    signature.reverseBytes();
    BYTE* const bytes = signature.getData2();
    if (!m_isRsa) std::rotate(bytes, bytes + signature.getSize() / 2, bytes + signature.getSize());  // r before s
    return true;
}
