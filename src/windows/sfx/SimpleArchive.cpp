#include "windows/sfx/SimpleArchive.h"

#include "core/base/Wipe.h"
#include "crypto/ByteOrder.h"
#include "crypto/hash/_zvMd5.h"

namespace SimpleArchive {

// The build of the runtime reads these two lines.
static const volatile uint32_t kMarkerTops[] = {0xC9000000, 0x8E000000};
static constexpr uint32_t kMarkerRests[] = {0x005A17D3, 0x00B46C21};

void getBeginMarker(unsigned char (&marker)[kMarkerSize]) {
    for (int i = 0; i < 2; ++i) storeLe32(marker + i * sizeof(uint32_t), kMarkerTops[i] | kMarkerRests[i]);
}

bool Cipher::setKey(const char* password, KeyLength length) {
    constexpr char kExtension = '7';
    constexpr unsigned int kDigestSize = 16;
    DataBuffer text;
    text.m_secure = true;
    if (!text.appendStr(password) || !text.appendChar(kExtension)) return false;
    unsigned char key[2 * kDigestSize];
    _zvMd5::digestBytes(text.getData2(), text.getSize() - 1, key);
    _zvMd5::digestBytes(text.getData2(), text.getSize(), key + kDigestSize);

    m_settings.m_keyLength = 128 + 64 * length;
    m_settings.m_secretKey.secureClear();
    const bool ok = m_settings.m_secretKey.append(key, m_settings.m_keyLength / 8);
    wipeMemory(key, sizeof key);
    return ok;
}

static void setZeroIv(_zvSymSettings& settings) {
    static constexpr unsigned char kZeros[16] = {};
    settings.setIV2(kZeros, sizeof kZeros);
}

bool Cipher::encrypt(const DataBuffer& in, DataBuffer& out, LogBase& log) {
    out.clear();
    setZeroIv(m_settings);
    return m_aes.encryptAll(m_settings, in, out, log);
}

bool Cipher::decrypt(const DataBuffer& in, DataBuffer& out, LogBase& log) {
    out.clear();
    setZeroIv(m_settings);
    // Wrong padding stays where it is.
    return in.getSize() % m_aes.m_blockSize == 0 && m_aes.decryptAll(m_settings, in, out, log) &&
           out.getSize() < in.getSize();
}

}  // namespace SimpleArchive
