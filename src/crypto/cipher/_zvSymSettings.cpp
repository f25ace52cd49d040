/*
 * Holds the parameters of a symmetric operation and brings them into the form that ciphers expect.
 * setIV2 keeps 16 bytes of the IV for general use and a full copy of a longer one, between which
 * gcmIv chooses by the recorded length.
 */
#include "crypto/cipher/_zvSymSettings.h"

#include <algorithm>

#include "crypto/cipher/_zvCrypt.h"
#include "crypto/kdf/PassPhrase.h"

static constexpr unsigned int kStoredIvSize = 16;
static constexpr unsigned int kDefaultGcmIvSize = 12;

_zvSymSettings::_zvSymSettings() { m_secretKey.m_secure = m_iv.m_secure = true; }

int _zvSymSettings::setKeyLength(int bits, int cryptAlgorithm) {
    switch (cryptAlgorithm) {
        case _zvCrypt::kAes:
        case _zvCrypt::kTwofish:
            // Rounds up to a multiple of 64: 129 becomes 192, and 300 is cut to 256.
            bits = (std::clamp(bits, 128, 256) + 63) / 64 * 64;
            break;
        case _zvCrypt::kBlowfish:
        case _zvCrypt::kOldBlowfish:
            // Rounds down to whole bytes, so 45 becomes 40.
            bits = std::clamp(bits, 32, 448) / 8 * 8;
            break;
        case _zvCrypt::kDes:
        case _zvCrypt::kTripleDes:
            // Counts 56 bits for each key, so lengths that include parity bits fit too: 64 becomes
            // 56, 128 becomes 112 and 192 becomes 168.
            bits = std::clamp(bits / 56 * 56, 56, 168);
            break;
        default:
            break;
    }
    m_keyLength = bits;
    return bits;
}

void _zvSymSettings::setKeyByNullTerminated(const char* text) { PassPhrase::str2Key(text, m_secretKey); }

void _zvSymSettings::setIV(const DataBuffer& iv) { setIV2(iv.getDataSafe4(), iv.getSize()); }

void _zvSymSettings::setIV2(const unsigned char* iv, unsigned int length) {
    unsigned char stored[kStoredIvSize] = {};  // a copy, as the bytes may be those of m_iv
    if (iv) memcpy(stored, iv, std::min(length, kStoredIvSize));
    m_iv.secureClear();
    m_longIv.clear();
    if (!iv) return;
    m_ivLength = length;
    m_iv.append(stored, kStoredIvSize);
    if (length > kStoredIvSize) m_longIv.append(iv, length);
}

unsigned char* _zvSymSettings::getIv64(unsigned int n) {
    if (n < 2) return nullptr;
    if (m_iv.getSize() < n && !m_iv.resize(n)) return nullptr;
    return m_iv.getData2();
}

const unsigned char* _zvSymSettings::gcmIv(unsigned int& length) {
    if (m_ivLength == 0) m_ivLength = kDefaultGcmIvSize;
    length = m_ivLength;
    // Without a full copy of matching size, as after copySymSettings, the first 16 bytes serve.
    if (length > kStoredIvSize && length == m_longIv.getSize()) return m_longIv.getData2();
    length = std::min(length, kStoredIvSize);
    return getIv64(kStoredIvSize);
}

void _zvSymSettings::copySymSettings(const _zvSymSettings& other) {
    // Copying onto itself would clear the key and the IV before they are read.
    if (&other == this) return;
    m_keyLength = other.m_keyLength;
    m_cipherMode = other.m_cipherMode;
    m_paddingScheme = other.m_paddingScheme;
    m_rc2EffectiveKeyLength = other.m_rc2EffectiveKeyLength;
    m_secretKey.secureClear();
    m_secretKey.append(other.m_secretKey);
    m_iv.secureClear();
    m_iv.append(other.m_iv);
    m_longIv.clear();
}
