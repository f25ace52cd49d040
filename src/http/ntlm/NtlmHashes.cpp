#include "http/ntlm/NtlmHashes.h"

#include <initializer_list>

#include "core/base/MethodCall.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "crypto/cipher/_zvSymSettings.h"
#include "crypto/cipher/legacy/_zvCryptDes.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/hash/Hmac.h"
#include "http/ntlm/NtlmMessage.h"

namespace {

constexpr unsigned int kHashSize = 16, kDesKeySize = 7, kDesBlockSize = 8;

void emptySecret(DataBuffer& out) {
    out.m_secure = true;
    out.secureClear();
}

// The MAC of the server's challenge and the message, followed by the message.
bool prove(const DataBuffer& key, const DataBuffer& serverChallenge, const DataBuffer& message, DataBuffer& out) {
    LogNull quiet;
    DataBuffer both(serverChallenge);
    out.clear();
    return both.append(message) &&
           Hmac::doHMAC(both.getData2(), both.getSize(), key.getData2(), key.getSize(), _zvHash::idMd5, out, quiet) &&
           out.append(message);
}

}  // namespace

bool NtlmHashes::DES(const unsigned char* key7, const void* block, DataBuffer& out) {
    uint64_t bits = 0;
    for (unsigned int i = 0; i < kDesKeySize; ++i) bits = bits << 8 | key7[i];
    _zvSymSettings settings;
    settings.m_cipherMode = _zvSymSettings::kEcb;
    settings.m_keyLength = 64;
    settings.m_secretKey.m_secure = true;
    for (int shift = 49; shift >= 0; shift -= 7)
        settings.m_secretKey.appendChar(static_cast<unsigned char>(bits >> shift << 1));

    LogNull quiet;
    _zvCryptDes cipher;
    unsigned char* const result = out.getAppendPtr(kDesBlockSize);
    if (!result || !cipher._initCrypt(true, settings, nullptr, quiet)) return false;
    cipher.encryptOneBlock(static_cast<const unsigned char*>(block), result);
    out.addToSize(kDesBlockSize);
    return true;
}

bool NtlmHashes::DESL(const DataBuffer& key, const DataBuffer& data, DataBuffer& out) {
    out.clear();
    SecretBytes keys;
    if (key.getSize() != kHashSize || data.getSize() != kDesBlockSize || !keys.append(key) ||
        !keys.resize(3 * kDesKeySize))
        return false;
    for (unsigned int at = 0; at < keys.getSize(); at += kDesKeySize) {
        if (!DES(keys.getData2() + at, data.getData2(), out)) return false;
    }
    return true;
}

void NtlmHashes::NTOWFv1(const XString& password, DataBuffer& out) {
    SecretBytes units;
    password.getUtf16_le(false, units);
    emptySecret(out);
    _zvHash::doHash(units.getData2(), units.getSize(), _zvHash::idMd4, out);
}

void NtlmHashes::LMOWFv1(const XString& password, int oemCodePage, DataBuffer& out) {
    XBurnAfterUsing upper;
    upper.copyFromX(password);
    upper.toUpperCase();
    SecretBytes keys;
    upper.getConverted_cp(oemCodePage, keys);
    emptySecret(out);
    if (!keys.resize(2 * kDesKeySize)) return;
    for (unsigned int at : {0u, kDesKeySize}) DES(keys.getData2() + at, "KGS!@#$%", out);
}

void NtlmHashes::NTOWFv2(const XString& password, const XString& user, const XString& domain, DataBuffer& out,
                         LogBase& log) {
    LogContextExitor context(log, "NTOWFv2");
    XString identity;
    identity.copyFromX(user);
    identity.toUpperCase();
    identity.appendX(domain);
    DataBuffer units, ntHash;
    identity.getUtf16_le(false, units);
    NTOWFv1(password, ntHash);
    emptySecret(out);
    Hmac::doHMAC(units.getData2(), units.getSize(), ntHash.getData2(), ntHash.getSize(), _zvHash::idMd5, out, log);
}

bool NtlmHashes::computeNtlmV1Response(uint32_t type2Flags, const XString& password, int oemCodePage,
                                       Challenges challenges, DataBuffer& nt, DataBuffer& lm, LogBase& log) {
    LogContextExitor context(log, "computeNtlmV1Response");
    DataBuffer ntHash, lmHash;
    NTOWFv1(password, ntHash);
    if (type2Flags & NtlmFlag::kSessionSecurity) {
        DataBuffer both(challenges.server), digest;
        both.append(challenges.client);
        _zvHash::doHash(both.getData2(), both.getSize(), _zvHash::idMd5, digest);
        lm.copy(challenges.client);
        return lm.appendCharN(0, 16) && digest.resize(kChallengeSize) && DESL(ntHash, digest, nt);
    }
    LMOWFv1(password, oemCodePage, lmHash);
    return DESL(ntHash, challenges.server, nt) &&
           DESL(type2Flags & NtlmFlag::kNtResponseOnly ? ntHash : lmHash, challenges.server, lm);
}

bool NtlmHashes::computeNtlmV2Response(const DataBuffer& key, Challenges challenges, const DataBuffer& timestamp,
                                       const DataBuffer& targetInfo, DataBuffer& nt, DataBuffer& lm) {
    DataBuffer blob;
    blob.appendChar2(1, 1);
    blob.appendCharN(0, 6);
    blob.append(timestamp);
    blob.append(challenges.client);
    blob.appendCharN(0, 4);
    blob.append(targetInfo);
    blob.appendCharN(0, 4);
    return !blob.isIncomplete() && prove(key, challenges.server, blob, nt) &&
           prove(key, challenges.server, challenges.client, lm);
}
