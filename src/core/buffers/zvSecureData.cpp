#include "core/buffers/zvSecureData.h"

#include "core/log/LogNull.h"
#include "crypto/cipher/EasyAes.h"
#include "crypto/random/ZelvaneRand.h"

static constexpr int kKeyBits = 256;

bool zvSecureData::setSecData2(DataBuffer& key, const void* data, unsigned int n, LogBase& log) {
    key.m_secure = true;
    if (key.empty() && !(ZelvaneRand::randomBytes(kKeyBits / 8, key) && key.getSize() == kKeyBits / 8)) {
        key.secureClear();
        return failWith(log, "Failed to generate 32 random bytes.");
    }
    m_encrypted.secureClear();
    if (!data || n == 0) return true;
    const bool ok =
        EasyAes::encryptData(kKeyBits, nullptr, key, static_cast<const unsigned char*>(data), n, m_encrypted, log);
    if (!ok) m_encrypted.secureClear();
    return ok;
}

bool zvSecureData::setSecData(DataBuffer& key, DataBuffer& plain) {
    LogNull log;
    plain.m_secure = true;
    return setSecData2(key, plain.getData2(), plain.getSize(), log);
}

bool zvSecureData::getSecData(DataBuffer& key, DataBuffer& out, LogBase& log) const {
    key.m_secure = true;
    out.m_secure = true;
    out.clear();
    if (m_encrypted.empty()) return true;
    if (key.empty()) return false;
    return EasyAes::decryptData(kKeyBits, nullptr, key, m_encrypted.getData2(), m_encrypted.getSize(), out, log);
}

void zvSecureData::setFromSecureData(DataBuffer& key, DataBuffer& otherKey, const zvSecureData& other) {
    LogNull log;
    DataBuffer plain;
    other.getSecData(otherKey, plain, log);
    if (plain.empty()) {
        secureClear();
    } else {
        setSecData(key, plain);
    }
}
