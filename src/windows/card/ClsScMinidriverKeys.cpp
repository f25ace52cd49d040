// Key containers, and signing.
#include <algorithm>
#include <chrono>
#include <mutex>

#include "asn1/Der.h"
#include "core/log/LogNull.h"
#include "crypto/hash/_zvHash.h"
#include "objects/ClsBinData.h"
#include "pki/keys/ClsPrivateKey.h"
#include "pki/keys/ClsPublicKey.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/ZelvaneX509.h"
#include "publickey/ec/_zvEccKey.h"
#include "publickey/rsa/Pkcs1.h"
#include "windows/card/ScMinidriverMethod.h"
#include "windows/formats/CardKeyBlobs.h"

using namespace cardmod;

namespace {

Dword keySpecOf(KeyUse use, bool isEcc, int bits) {
    const bool signs = use == KeyUse::kSignature;
    if (!isEcc) return signs ? kRsaSignature : kRsaExchange;
    Dword curve = 0;  // P-256, whose specs those of P-384 and P-521 follow
    if (bits == 384) curve = 1;
    if (bits >= 500) curve = 2;
    return (signs ? kEcdsaP256 : kEcdhP256) + curve;
}

constexpr struct {
    int hashId;
    Dword algorithm;
} kHashes[] = {{_zvHash::idMd2, 0x8001},    {_zvHash::idMd5, 0x8003},    {_zvHash::idSha1, 0x8004},
               {_zvHash::idSha256, 0x800C}, {_zvHash::idSha384, 0x800D}, {_zvHash::idSha512, 0x800E}};

Dword algorithmOf(int hashId) {
    for (const auto& hash : kHashes)
        if (hash.hashId == hashId) return hash.algorithm;
    return 0;
}

// A module asks for the padding without saying for which key, so one RSA signature is made at a time.
struct RsaSlot {
    static RsaSlot& the() {
        static RsaSlot slot;
        return slot;
    }

    std::timed_mutex lock;
    unsigned int bits = 0;
    int hashId = _zvHash::idNone;
};

// A whole DigestInfo of SHA-1, or the two hashes of TLS 1.0, go as they are.
bool needsDigestInfo(int hashId, unsigned int size) { return hashId != _zvHash::idNone && size != 35 && size != 36; }

bool pad(const SigningInfo& info, const RsaSlot& slot, DataBuffer& block) {
    constexpr int kSaltOfHashLength = -1;
    LogNull quiet;
    if (info.padding == kNoPadding) return block.append(info.data, info.dataSize);
    if (info.padding == kPss)
        return Pkcs1::pss_encode(info.data, info.dataSize, slot.hashId, kSaltOfHashLength, slot.bits, block, quiet);
    if (info.padding != kPkcs1) return false;
    DataBuffer content;
    const bool hasContent = needsDigestInfo(slot.hashId, info.dataSize)
                                ? Der::encodeDigestInfo(slot.hashId, true, info.data, info.dataSize, content)
                                : content.append(info.data, info.dataSize);
    return hasContent &&
           Pkcs1::v1_5_encode(content.getData2(), content.getSize(), Pkcs1::kSignature, slot.bits, block, quiet);
}

// What would give a signature that nobody can verify is refused.
bool describeRsaPadding(const ClsScMinidriver::RsaPadding& padding, SigningInfo& info, LogBase& log) {
    info.padding = padding.scheme;
    info.hashAlgorithm = algorithmOf(padding.hashId);
    const bool namesHash =
        padding.scheme == kPss || (padding.scheme == kPkcs1 && needsDigestInfo(padding.hashId, info.dataSize));
    if (!namesHash) return true;
    if (padding.hashId == _zvHash::idNone || _zvHash::hashLen(padding.hashId) != info.dataSize)
        return failWith(log, "What is to be signed is no hash of the algorithm of the padding (RsaPaddingHash).");
    if (info.hashAlgorithm) return true;
    info.hashAlgorithm = algorithmOf(_zvHash::idSha256);
    return padding.scheme == kPss ||
           failWith(log, "A smart card can't sign this kind of hash with PKCS #1 v1.5 padding.");
}

bool signInSlot(CardData& card, SigningInfo& info, unsigned int bits, int hashId, Dword& status, LogBase& log) {
    RsaSlot& slot = RsaSlot::the();
    const std::unique_lock<std::timed_mutex> held(slot.lock, std::chrono::seconds(10));
    if (!held) {
        log.LogError("Another thread may have been busy with RSA signing on a smart card.");
        return failWith(log, "Timed out in thread safety wait.");
    }
    slot.bits = bits;
    slot.hashId = hashId;
    status = call(card, card.signData, &info);
    slot.bits = 0;
    return true;
}

// Modules differ in the order of the bytes of r and s.
bool orderEcdsa(const _zvEccKey& key, const DataBuffer& digest, DataBuffer& signature, LogBase& log) {
    LogNull quiet;
    for (int order = 0; order < 2; ++order, signature.reverseBytes()) {
        bool valid = false;
        key.eccVerifyHash(signature.getData2(), signature.getSize(), true, digest.getData2(), digest.getSize(), valid,
                          quiet, 0);
        if (valid) return true;
    }
    signature.clear();
    return failWith(log, "The card's signature doesn't fit its public key.");
}

}  // namespace

Dword ClsScMinidriver::padData(SigningInfo* info, Dword, Dword* size, Byte** padded) {
    const RsaSlot& slot = RsaSlot::the();
    DataBuffer block;
    if (!info || !info->data || !pad(*info, slot, block) || block.empty()) return kInvalidData;
    *padded = static_cast<Byte*>(allocate(block.getSize()));
    if (!*padded) return kFailed;
    std::reverse_copy(block.getData2(), block.getData2() + block.getSize(), *padded);
    *size = block.getSize();
    return kOk;
}

KeyUse ClsScMinidriver::useOf(const XString& keySpec) {
    return keyword(keySpec.getUtf8()).beginsWith("s") ? KeyUse::kSignature : KeyUse::kExchange;
}

// The module gets one byte, in which 256 would be container 0.
bool ClsScMinidriver::isContainer(int index, LogBase& log) const {
    log.LogDataLong("containerIndex", index);
    const int count = static_cast<int>(std::min<Dword>(m_freeSpace.maxContainers, ContainerMap::kMaxRecords));
    if (index >= 0 && index < count) return true;
    log.LogError("containerIndex out of range");
    log.LogDataLong("maxKeyContainers", count);
    return false;
}

// ---- Containers ----

bool ClsScMinidriver::createContainer(int index, Creation how, Dword keySpec, Dword bits, const DataBuffer& blob,
                                      const XString& pinId, LogBase& log) {
    if (!isAcquired(m_card.createContainerEx || m_card.createContainer, log)) return false;
    log.LogDataUint32("dwKeySpec", keySpec);
    log.LogDataUint32("dwKeySize", bits);
    if (!isContainer(index, log)) return false;
    const Byte* key = blob.empty() ? nullptr : blob.getData2();
    return succeeded(m_card.createContainerEx ? call(m_card, m_card.createContainerEx, index, how, keySpec, bits, key,
                                                     roleOf(pinId.getUtf8()))
                                              : call(m_card, m_card.createContainer, index, how, keySpec, bits, key),
                     log);
}

bool ClsScMinidriver::GenerateKey(int containerIndex, const XString& keySpec, const XString& keyType, int keySize,
                                  const XString& pinId) {
    Method method(*this, "GenerateKey");
    const bool isEcc = keyword(keyType.getUtf8()).beginsWith("e");
    return method.ends(createContainer(containerIndex, kGenerateKey, keySpecOf(useOf(keySpec), isEcc, keySize),
                                       isEcc ? 0 : keySize, DataBuffer(), pinId, m_log));
}

bool ClsScMinidriver::importKey(int index, KeyUse use, const _zvPublicKey& key, const XString& pinId, LogBase& log) {
    if (!key.isPrivateKey()) return failWith(log, "The passed in private key object is empty.");
    if (!key.isRsa() && !key.isEcc())
        return failWith(log, "Only ECC and RSA keys are supported for import to a smart card.");
    const int bits = static_cast<int>(key.getBitLength());
    log.LogDataLong(key.isEcc() ? "eccKeySize" : "rsaKeySize", bits);
    DataBuffer blob;
    return encodeToMsPrivateKeyBlob(key, use, blob, log) &&
           createContainer(index, kImportKey, keySpecOf(use, key.isEcc(), bits), key.isEcc() ? 0 : bits, blob, pinId,
                           log);
}

bool ClsScMinidriver::ImportKey(int containerIndex, const XString& keySpec, ClsPrivateKey& key, const XString& pinId) {
    Method method(*this, "ImportKey");
    _zvPublicKey copy;
    key.toPrivateKey(copy);
    return method.ends(importKey(containerIndex, useOf(keySpec), copy, pinId, m_log));
}

bool ClsScMinidriver::deleteKeyContainer(int index, LogBase& log) {
    return isAcquired(m_card.deleteContainer, log) && isContainer(index, log) &&
           succeeded(call(m_card, m_card.deleteContainer, index, 0), log);
}

bool ClsScMinidriver::DeleteKeyContainer(int containerIndex) {
    Method method(*this, "DeleteKeyContainer");
    return method.ends(deleteKeyContainer(containerIndex, m_log));
}

bool ClsScMinidriver::getContainerKeys(int index, _zvPublicKey& sigKey, _zvPublicKey& kexKey, LogBase& log) {
    sigKey.clearPublicKey();
    kexKey.clearPublicKey();
    ContainerInfo info;
    if (!isAcquired(m_card.getContainerInfo, log) || !isContainer(index, log) ||
        !succeeded(call(m_card, m_card.getContainerInfo, index, 0, &info), log))
        return false;
    const auto take = [&](const Returned& returned, _zvPublicKey& key) {
        DataBuffer blob;
        return !returned.data || !returned.size ||
               (blob.append(returned.data, returned.size) && decodeMsPublicKeyBlob(blob, key, log));
    };
    const bool first = take({info.signatureKey, info.signatureKeySize}, sigKey);
    return take({info.exchangeKey, info.exchangeKeySize}, kexKey) && first;
}

bool ClsScMinidriver::GetContainerKeys(int containerIndex, ClsPublicKey& sigKey, ClsPublicKey& kexKey) {
    Method method(*this, "GetContainerKeys");
    _zvPublicKey signature, exchange;
    const bool ok = getContainerKeys(containerIndex, signature, exchange, m_log);
    return method.ends(sigKey.copyFrom(signature) && kexKey.copyFrom(exchange) && ok);
}

// ---- Signing ----

bool ClsScMinidriver::scSignData(const KeyPlace& place, const RsaPadding& padding, const DataBuffer& digest,
                                 DataBuffer& out, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "scSignData");
    log.LogInfo("Using ScMinidriver to sign...");
    out.clear();
    if (!isAcquired(m_card.signData, log)) return false;
    _zvPublicKey sigKey, kexKey;
    if (!getContainerKeys(place.containerIndex, sigKey, kexKey, log))
        return failWith(log, "Unable to get information about the key container.");
    if (sigKey.isEmpty() && kexKey.isEmpty())
        return failWith(log, "The key container exists but does not contain any keys.");
    KeyUse use = place.use;
    if (use == KeyUse::kSignature && sigKey.isEmpty()) {
        log.LogError("Warning: This key container has only a key-exchange key, so it will be used.");
        use = KeyUse::kExchange;
    } else if (use == KeyUse::kExchange && kexKey.isEmpty()) {
        log.LogError("Warning: This key container has only a signature key, so it will be used.");
        use = KeyUse::kSignature;
    }
    const _zvPublicKey& key = use == KeyUse::kSignature ? sigKey : kexKey;
    if (place.cert && !place.cert->x509().isKeyOf(key, log))
        return failWith(log, "The key on the card is no longer that of the certificate.");

    SigningInfo info;
    info.containerIndex = static_cast<Byte>(place.containerIndex);
    info.keySpec = keySpecOf(use, key.isEcc(), static_cast<int>(key.getBitLength()));
    info.data = digest.getData2();
    info.dataSize = digest.getSize();
    Dword status = kFailed;
    if (key.isEcc())
        status = call(m_card, m_card.signData, &info);
    else if (!describeRsaPadding(padding, info, log) ||
             !signInSlot(m_card, info, key.getBitLength(), padding.hashId, status, log))
        return false;

    if (status == kInvalidData) return failWith(log, "An error occurred in the CspPadData callback function...");
    if (!succeeded(status, log)) {
        if (status == kSecurityViolation) log.LogError("Did you forget to set the smartcard PIN?");
        return false;
    }
    const Returned signature(info.signature, info.signatureSize);
    if (!signature.data || !signature.size) return failWith(log, "No pbSignedData and/or cbSignedData.");
    return out.appendReverse(signature.data, signature.size, true) &&
           (key.isRsa() || orderEcdsa(*key.getEccKey_careful(), digest, out, log));
}

bool ClsScMinidriver::SignData(int containerIndex, const XString& keySpec, const XString& hashAlg, ClsBinData& data,
                               ClsBinData& out) {
    Method method(*this, "SignData");
    m_log.LogDataX("keyspec", keySpec);
    m_log.LogDataX("hashAlg", hashAlg);
    m_log.LogDataUint32("inDataSize", data.m_data.getSize());
    m_log.LogDataSb("rsaPaddingHash", m_rsaPaddingHash);
    m_log.LogDataSb("rsaPaddingScheme", m_rsaPaddingScheme);

    DataBuffer digest;
    const StringBuffer hashName = keyword(hashAlg.getUtf8());
    if (hashName.getSize() && !hashName.containsSubstring("none")) {
        const int hashId = _zvHash::hashId(hashName.getString(), m_log);
        if (hashId < 0 || !_zvHash::doHash(data.m_data.getData2(), data.m_data.getSize(), hashId, digest))
            return method.ends(false);
        m_log.LogDataLong("dataHashAlgId", hashId);
        m_log.LogDataUint32("hashSize", digest.getSize());
    } else if (!digest.append(data.m_data)) {
        return method.ends(false);
    }
    const int paddingHash = m_rsaPaddingHash.equalsIgnoreCase("none")
                                ? _zvHash::idNone
                                : _zvHash::hashId(m_rsaPaddingHash.getString(), m_log);
    if (paddingHash < 0) return method.ends(false);
    RsaPadding padding{kPkcs1, paddingHash};
    if (m_rsaPaddingScheme.containsSubstringNoCase("none")) padding.scheme = kNoPadding;
    if (m_rsaPaddingScheme.containsSubstringNoCase("pss")) padding.scheme = kPss;
    const KeyUse use = keySpec.getUtf8Sb().containsSubstringNoCase("sig") ? KeyUse::kSignature : KeyUse::kExchange;
    return method.ends(scSignData({containerIndex, use}, padding, digest, out.m_data, m_log));
}
