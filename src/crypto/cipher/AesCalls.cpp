// AES in one call: key wrap and GCM.
#include "core/log/LogContextExitor.h"
#include "crypto/ByteOrder.h"
#include "crypto/cipher/_zvCryptAes2.h"
#include "crypto/ConstantTime.h"

// Wraps key data under another key with six rounds of single-block AES, and takes a whole message
// through GCM by way of setup, segment and finalize, in that order. Each call has keep look after
// its input before it clears the output, since the two may be one buffer. The result is then built
// in the output, and the two decrypting calls wipe it again when their closing check fails.
static constexpr unsigned int kHalf = 8;  // of a block
static const unsigned char kWrapIv[kHalf] = {0xA6, 0xA6, 0xA6, 0xA6, 0xA6, 0xA6, 0xA6, 0xA6};

// What a call reads may be the buffer that it clears for its output; then `own` takes the bytes.
static const DataBuffer& keep(const DataBuffer& in, DataBuffer& out, DataBuffer& own) {
    // The result refers to `in` or `own`, so `own` must live as long as the result is read.
    if (&in != &out) return in;
    own.m_secure = true;
    own.takeData(out);
    return own;
}

static void useKey(const DataBuffer& key, _zvSymSettings& settings) {
    settings.m_secretKey.append(key);
    // The whole key is appended, but the length stops at 256 bits: 16 bytes give 128, and 40 bytes
    // give 256.
    settings.m_keyLength = static_cast<int>(key.getSize() > 32 ? 256 : 8 * key.getSize());
}

// ---- Key wrap ----

static bool startWrap(bool wrap, const DataBuffer& kek, unsigned int size, unsigned int minSize, _zvCryptAes2& aes,
                      LogBase& log) {
    // Unwrapping asks for at least 16 bytes, 8 for the constant and 8 of key data, so its later
    // subtraction of 8 can't fall below zero. 20 bytes are refused, as 20 % 8 is 4.
    if (size < minSize || size % kHalf) {
        log.LogError("Key data must be a multiple of 8 bytes in length.");
        log.LogDataUint32("keyDataLen", size);
        return false;
    }
    _zvSymSettings settings;
    settings.m_cipherMode = _zvSymSettings::kEcb;
    useKey(kek, settings);
    return aes._initCrypt(wrap, settings, nullptr, log);
}

// The running number of a step, added to the first half of the block.
static void addStep(unsigned char* half, uint64_t step) { storeBe64(half, loadBe64(half) ^ step); }

bool _zvCrypt::aesKeyWrap(const DataBuffer& kek, const DataBuffer& keyData, DataBuffer& out, LogBase& log) {
    DataBuffer own;
    const DataBuffer& plain = keep(keyData, out, own);
    out.clear();
    const unsigned int size = plain.getSize();
    _zvCryptAes2 aes;
    if (!startWrap(true, kek, size, kHalf, aes, log)) return false;
    if (!out.append(kWrapIv, kHalf) || !out.append(plain)) return failed("Output is not the expected size.", log);

    unsigned char block[2 * kHalf];
    memcpy(block, out.getData2(), kHalf);
    uint64_t step = 0;
    for (int round = 0; round < 6; round++) {
        // Offset 0 is kept for the running half, so the halves of key data lie at 8 to `size`
        // inclusive. With 16 bytes, i is 8 and 16, and six rounds number the steps 1 to 12.
        for (unsigned int i = kHalf; i <= size; i += kHalf) {
            unsigned char* r = out.getData2() + i;
            memcpy(block + kHalf, r, kHalf);
            aes.encryptOneBlock(block, block);
            addStep(block, ++step);
            memcpy(r, block + kHalf, kHalf);
        }
    }
    memcpy(out.getData2(), block, kHalf);
    return true;
}

bool _zvCrypt::aesKeyUnwrap(const DataBuffer& kek, const DataBuffer& wrapped, DataBuffer& out, LogBase& log) {
    DataBuffer own;
    const DataBuffer& in = keep(wrapped, out, own);
    out.secureClear();
    _zvCryptAes2 aes;
    if (!startWrap(false, kek, in.getSize(), 2 * kHalf, aes, log)) return false;
    const unsigned int size = in.getSize() - kHalf;
    if (!out.append(in.getData2() + kHalf, size)) return failed("Output is not the expected size.", log);

    unsigned char block[2 * kHalf];
    memcpy(block, in.getData2(), kHalf);
    // Unwrapping goes backwards from the last number that wrapping gave: 24 wrapped bytes leave a
    // size of 16, and 6 * 2 is 12.
    uint64_t step = uint64_t{6} * (size / kHalf);
    for (int round = 0; round < 6; round++) {
        for (unsigned int i = size; i; i -= kHalf) {
            unsigned char* r = out.getData2() + i - kHalf;
            // Wrapping added the number after it encrypted, so it comes off before decryption.
            addStep(block, step--);
            memcpy(block + kHalf, r, kHalf);
            aes.decryptOneBlock(block, block);
            memcpy(r, block + kHalf, kHalf);
        }
    }
    // The running half returns to the constant when key and data fit together; until then the
    // output is unchecked.
    const bool ok = equalInConstantTime(block, kWrapIv, kHalf);
    // The second half of the block still holds the first 8 bytes of key data.
    wipeMemory(block, sizeof block);
    if (ok) return true;
    out.secureClear();
    return failed("KEK is not the correct key.", log);
}

// ---- GCM ----

static void gcmSettings(const DataBuffer& key, const DataBuffer& iv, const DataBuffer& aad, _zvSymSettings& settings) {
    settings.m_cipherMode = _zvSymSettings::kGcm;
    settings.setIV(iv);
    useKey(key, settings);
    settings.m_aad.append(aad);
}

bool _zvCrypt::aesGcmEncrypt(const DataBuffer& key, const DataBuffer& iv, const DataBuffer& aad,
                             const DataBuffer& plain, DataBuffer& out, DataBuffer& tag, LogBase& log) {
    DataBuffer own;
    const DataBuffer& in = keep(plain, out, own);
    out.clear();
    tag.clear();
    _zvSymSettings settings;
    gcmSettings(key, iv, aad, settings);
    _zvCryptAes2 aes;
    _zvCryptContext context;
    if (!aes._initCrypt(true, settings, &context, log)) return false;
    if (!aes.gcm_encrypt_setup(context, settings, log)) return failed("gcm_encrypt_setup failed.", log);
    if (!aes.encryptSegment(&context, settings, in.getData2(), in.getSize(), out, log)) {
        return failed("AES GCM encryption failed.", log);
    }
    if (!aes.gcm_encrypt_finalize(context, settings)) return failed("AES GCM key wrap finalize failed.", log);
    if (settings.m_authTag.getSize() != 16) return failed("GCM auth tag is not 16 bytes.", log);
    return tag.append(settings.m_authTag);
}

bool _zvCrypt::aesGcmDecrypt(const DataBuffer& key, const DataBuffer& iv, const DataBuffer& aad,
                             const DataBuffer& cipherText, const DataBuffer& tag, DataBuffer& out, LogBase& log) {
    LogContextExitor logContext(log, "aesGcmDecrypt");
    DataBuffer own;
    const DataBuffer& in = keep(cipherText, out, own);
    out.secureClear();
    if (tag.empty()) return failed("Expected auth tag is empty.", log);
    _zvSymSettings settings;
    gcmSettings(key, iv, aad, settings);
    // gcm_decrypt_finalize gets the expected tag through the settings, so it must be there before
    // that call.
    settings.m_authTag.append(tag);
    _zvCryptAes2 aes;
    _zvCryptContext context;
    if (!aes._initCrypt(false, settings, &context, log)) return false;
    if (!aes.gcm_decrypt_setup(context, settings, log)) return failed("gcm_decrypt_setup failed.", log);
    if (!aes.decryptSegment(&context, settings, in.getData2(), in.getSize(), out, log)) {
        out.secureClear();
        return failed("AES GCM decryption failed.", log);
    }
    // Plaintext is already in `out` when the tag is checked, so a mismatch has to wipe it.
    if (aes.gcm_decrypt_finalize(context, settings, log)) return true;
    out.secureClear();
    return failed("AES GCM decrypt finalize failed.", log);
}
