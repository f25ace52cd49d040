/*
 * Turns a cipher id into a cipher object and carries whole messages or single segments through the
 * chosen mode. encryptAll and decryptAll build a context, initialise the cipher and run the set-up
 * and finalize steps of authenticated modes. Between these, a block cipher's data go to
 * encryptMessage or decryptMessage, which deal with padding and cut last blocks and pass the
 * pieces to cryptSegment, which picks the method for the mode. Callers with a context of their own
 * may start at the segment methods, but then set-up, padding and order are up to them.
 */
#include "crypto/cipher/_zvCrypt.h"

#include "core/log/LogNull.h"
#include "crypto/cipher/_zvCryptAes2.h"
#include "crypto/cipher/_zvCryptChaCha.h"
#include "crypto/cipher/_zvCryptNone.h"
#include "crypto/cipher/_zvCryptTwofish.h"
#include "crypto/cipher/AppendedOutput.h"
#include "crypto/cipher/legacy/_zvCryptArc4.h"
#include "crypto/cipher/legacy/_zvCryptBlowfish.h"
#include "crypto/cipher/legacy/_zvCryptDes.h"
#include "crypto/cipher/legacy/_zvCryptRc2.h"

static _zvCrypt* newCipher(int id) {
    switch (id) {
        case _zvCrypt::kAes:
            return _zvCryptAes2::createNewObject();
        case _zvCrypt::kOldBlowfish:
            return _zvCryptOldBlowfish::createNewObject();
        case _zvCrypt::kTwofish:
            return _zvCryptTwofish::createNewObject();
        case _zvCrypt::kNone:
            return _zvCryptNone::createNewObject();
        case _zvCrypt::kBlowfish:
            return _zvCryptBlowfish::createNewObject();
        case _zvCrypt::kDes:
        case _zvCrypt::kTripleDes:
            return _zvCryptDes::createNewObject();
        case _zvCrypt::kRc2:
            return _zvCryptRc2::createNewObject();
        case _zvCrypt::kArc4:
            return _zvCryptArc4::createNewObject();
        case _zvCrypt::kChaCha:
        case _zvCrypt::kChaCha2:
            return _zvCryptChaCha::createNewObject();
        // An unknown id gives null, which callers of createNewCrypt have to check.
        default:
            return nullptr;
    }
}

_zvCrypt* _zvCrypt::createNewCrypt(int id) {
    _zvCrypt* crypt = newCipher(id);
    // One class can serve two ids, as with kDes and kTripleDes, so the object must be told which
    // was asked for. The padding and segment code below branches on it too.
    if (crypt) crypt->m_cryptAlgorithm = id;
    return crypt;
}

// ---- The ground of the ciphers' own operations ----

bool _zvCrypt::_initCrypt(bool, _zvSymSettings& settings, _zvCryptContext* context, LogBase&) {
    // Without a context there is no running state to prepare, as in ECB.
    if (!context) return true;
    // A context that is used again must not keep the set-up of its last message.
    context->m_authStarted = false;
    if (settings.m_cipherMode == _zvSymSettings::kCtr || settings.m_cipherMode == _zvSymSettings::kZipCtr) {
        context->m_ctr.initCtrContext(settings.m_iv.getData2(), settings.m_iv.getSize());
    }
    return true;
}
// These two leave the output untouched, so a block cipher has to supply its own.
void _zvCrypt::encryptOneBlock(const unsigned char*, unsigned char*) {}
void _zvCrypt::decryptOneBlock(const unsigned char*, unsigned char*) {}
// Refusal is the default here and in the AEAD steps: a cipher that lacks them fails instead of
// passing data on unencrypted.
bool _zvCrypt::streamEncrypt(_zvCryptContext*, const unsigned char*, unsigned int, DataBuffer&, LogBase&) {
    return false;
}
bool _zvCrypt::streamDecrypt(_zvCryptContext*, const unsigned char*, unsigned int, DataBuffer&, LogBase&) {
    return false;
}
bool _zvCrypt::aead_encrypt_setup(_zvCryptContext&, _zvSymSettings&, LogBase&) { return false; }
bool _zvCrypt::aead_encrypt_finalize(_zvCryptContext&, _zvSymSettings&, LogBase&) { return false; }
bool _zvCrypt::aead_decrypt_setup(_zvCryptContext&, _zvSymSettings&, LogBase&) { return false; }
bool _zvCrypt::aead_decrypt_finalize(_zvCryptContext&, _zvSymSettings&, LogBase&) { return false; }

// ---- Padding ----

bool _zvCrypt::usesPadding(const _zvSymSettings& settings) const {
    if (m_blockSize <= 1) return false;
    switch (m_cryptAlgorithm) {
        case kNone:
        case kArc4:
        case kChaCha:
        case kChaCha2:
            return false;
        default:
            break;
    }
    switch (settings.m_cipherMode) {
        case _zvSymSettings::kCfb:
        case _zvSymSettings::kCtr:
        case _zvSymSettings::kZipCtr:
        case _zvSymSettings::kOfb:
            return false;
        // GCM and AEAD end up here as well and yield true, so callers have to ask isAeadMode()
        // too.
        default:
            return true;
    }
}

static bool alwaysPads(const _zvSymSettings& settings) {
    // These schemes add at least one byte even to whole blocks, so there is always padding to take
    // off. encryptMessage relies on this when it treats zero padding as a failure.
    return settings.m_paddingScheme == _zvSymSettings::kPkcs7 || settings.m_paddingScheme == _zvSymSettings::kFips81;
}

bool _zvCrypt::endsWithPadding(const _zvSymSettings& settings) const {
    return usesPadding(settings) && !settings.isAeadMode() && alwaysPads(settings);
}

void _zvCrypt::endingOf(const DataBuffer& message, DataBuffer& ending) {
    const unsigned int n = message.getSize() < kEndingSize ? message.getSize() : kEndingSize;
    ending.borrowData(message.getData2() + (message.getSize() - n), n);
}

unsigned int _zvCrypt::paddingBehind(_zvSymSettings& settings, const DataBuffer& ending) {
    // The padding is the number of bytes that decryption took off: an ending of 32 bytes that
    // yields 27 has 5. A failed trial counts as 0 and is kept out of the caller's log.
    LogNull quiet;
    DataBuffer plain;
    plain.m_secure = true;
    return decryptAll(settings, ending, plain, quiet) ? ending.getSize() - plain.getSize() : 0;
}

// The legacy Blowfish pads whole blocks to 16 bytes; stored data have it so.
unsigned int _zvCrypt::padBlockFor(const _zvSymSettings& settings, unsigned int n) const {
    // Here 8 bytes are padded to 16, and 16 bytes to 32. With 12 bytes the unit is the normal 8,
    // and 4 are added. When decrypting, n is the length of the cipher text.
    if (m_cryptAlgorithm == kOldBlowfish && alwaysPads(settings) && n % 8 == 0) return 16;
    return m_blockSize == 8 ? 8 : 16;
}

// Returns the place behind what out already holds, or null. The size is left alone, so callers add
// n themselves. Room for exactly n bytes is not enough: with 84 of 100 bytes used, n = 16 still
// expands the buffer.
unsigned char* _zvCrypt::reserveOutput(unsigned int n, DataBuffer& out, LogBase& log) {
    if (n < out.getBufSize() - out.getSize() || out.expandBuffer(n)) return out.getData2() + out.getSize();
    log.LogError("Unable to allocate the output buffer of a cipher.");
    log.LogDataUint32("numBytes", n);
    return nullptr;
}

// ---- A message that begins and ends here, under a context that is set up ----

bool _zvCrypt::encryptMessage(_zvCryptContext& context, const _zvSymSettings& settings, const DataBuffer& in,
                              DataBuffer& out, LogBase& log) {
    const unsigned char* data = in.getData2();
    const unsigned int n = in.getSize();
    const bool cutsLastBlock = settings.isBlockCipherStreamMode();
    if (settings.isAeadMode() || (!cutsLastBlock && !usesPadding(settings))) {
        return encryptSegment(&context, settings, data, n, out, log);
    }
    if (cutsLastBlock && m_cryptAlgorithm == kOldBlowfish && n % m_blockSize) {
        // It knows no stream modes, and a block that was cut can't be decrypted.
        return failWith(log, "This cipher needs whole blocks in the stream modes.");
    }

    // In CBC with blocks of 16 and PKCS 7, 20 bytes split into 16 and 4; the 4 get 12 bytes of
    // padding, and the output has 32. In a stream mode the 4 are filled up likewise, but the 12
    // extra bytes are cut off again at the end, which leaves 20.
    const unsigned int unit = cutsLastBlock ? m_blockSize : padBlockFor(settings, n);
    const unsigned int whole = n - n % unit, rest = n - whole;
    DataBuffer last;
    last.m_secure = true;
    if (!last.append(data + whole, rest)) return false;
    const int scheme = cutsLastBlock ? _zvSymSettings::kZeros : settings.m_paddingScheme;
    const unsigned int numPadding = static_cast<unsigned int>(last.padForEncryption(scheme, unit));
    if (numPadding == 0 && !cutsLastBlock && alwaysPads(settings)) return false;
    // The context carries the chain or counter from the whole blocks into the last one, so the
    // order of these two calls matters.
    if (!encryptSegment(&context, settings, data, whole, out, log)) return false;
    if (!encryptSegment(&context, settings, last.getData2(), last.getSize(), out, log)) return false;
    if (cutsLastBlock) out.shorten(numPadding);
    return true;
}

bool _zvCrypt::decryptMessage(_zvCryptContext& context, const _zvSymSettings& settings, const DataBuffer& in,
                              DataBuffer& out, LogBase& log) {
    const unsigned char* data = in.getData2();
    // The buffer may hold earlier bytes. start marks where this message begins, so padding isn't
    // counted into them.
    const unsigned int n = in.getSize(), start = out.getSize();
    if (settings.isBlockCipherStreamMode()) {
        const unsigned int whole = n - n % m_blockSize, rest = n - whole;
        if (!decryptSegment(&context, settings, data, whole, out, log)) return false;
        if (rest == 0) return true;
        // Zeros stand in for the cut cipher bytes. In these modes a plain byte of the last block
        // depends on the key stream and the cipher byte in the same place, so the first rest bytes
        // come out right and the others are dropped.
        unsigned char last[16] = {};
        memcpy(last, data + whole, rest);
        if (!decryptSegment(&context, settings, last, m_blockSize, out, log)) return false;
        out.shorten(m_blockSize - rest);
        return true;
    }
    if (!decryptSegment(&context, settings, data, n, out, log)) return false;
    const unsigned int padBlock = padBlockFor(settings, n);
    // A single wrong block of the legacy Blowfish may name more padding than there are bytes.
    if (usesPadding(settings) && !settings.isAeadMode() && out.lastByte() <= out.getSize() - start) {
        out.unpadAfterDecryption(settings.m_paddingScheme, padBlock);
    }
    return true;
}

// ---- Whole messages ----

bool _zvCrypt::failed(const char* message, LogBase& log) { return failWith(log, message); }

bool _zvCrypt::encryptAll(_zvSymSettings& settings, const DataBuffer& in, DataBuffer& out, LogBase& log) {
    if (m_cryptAlgorithm == kNone) return out.append(in);
    AppendedOutput result(in, out);
    return result.settle(encryptWhole(settings, result.input(), out, log));
}

bool _zvCrypt::decryptAll(_zvSymSettings& settings, const DataBuffer& in, DataBuffer& out, LogBase& log) {
    // An empty input is an empty message, but in an authenticated mode its tag still has to be
    // checked.
    if (in.empty() && !settings.isAeadMode()) return true;
    if (m_cryptAlgorithm == kNone) return out.append(in);
    AppendedOutput result(in, out);
    return result.settle(decryptWhole(settings, result.input(), out, log));
}

bool _zvCrypt::encryptWhole(_zvSymSettings& settings, const DataBuffer& in, DataBuffer& out, LogBase& log) {
    _zvCryptContext context;
    const bool isAead = settings.m_cipherMode == _zvSymSettings::kAead;
    if (m_blockSize <= 1) {
        if (!_initCrypt(true, settings, &context, log)) return false;
        if (isAead && !aead_encrypt_setup(context, settings, log)) {
            return failed("stream aead_encrypt_setup failed.", log);
        }
        if (!streamEncrypt(&context, in.getData2(), in.getSize(), out, log)) return false;
        if (isAead && !aead_encrypt_finalize(context, settings, log)) {
            return failed("stream aead_encrypt_finalize failed.", log);
        }
        return true;
    }

    const bool isGcm = settings.m_cipherMode == _zvSymSettings::kGcm;
    // The order is fixed: gcm_encrypt_setup encrypts blocks, so the key must be in place, and
    // _initCrypt clears the flag that the set-up raises.
    context.loadInitialIv(m_blockSize, settings);
    if (!_initCrypt(true, settings, &context, log)) return false;
    if (isGcm && !gcm_encrypt_setup(context, settings, log)) return failed("gcm_encrypt_setup failed.", log);
    if (isAead && !aead_encrypt_setup(context, settings, log)) return failed("aead_encrypt_setup failed.", log);
    if (!encryptMessage(context, settings, in, out, log)) return failed("encrypt segment failed.", log);
    // The GCM tag goes into settings.m_authTag and not behind the cipher text, so the caller has
    // to pass it on.
    if (isGcm && !gcm_encrypt_finalize(context, settings)) return failed("gcm_encrypt_finalize failed.", log);
    if (!isAead) return true;
    if (!aead_encrypt_finalize(context, settings, log)) return failed("aead_encrypt_finalize failed.", log);
    return out.append(settings.m_authTag);
}

bool _zvCrypt::decryptWhole(_zvSymSettings& settings, const DataBuffer& in, DataBuffer& out, LogBase& log) {
    _zvCryptContext context;
    if (m_blockSize <= 1) {
        const bool isAead = settings.m_cipherMode == _zvSymSettings::kAead;
        if (!_initCrypt(false, settings, &context, log)) return false;
        if (isAead && !aead_decrypt_setup(context, settings, log)) {
            return failed("stream aead_decrypt_setup failed.", log);
        }
        if (!streamDecrypt(&context, in.getData2(), in.getSize(), out, log)) return false;
        if (isAead && !aead_decrypt_finalize(context, settings, log)) {
            return failed("stream aead_decrypt_finalize failed.", log);
        }
        return true;
    }

    const bool isGcm = settings.m_cipherMode == _zvSymSettings::kGcm;
    context.loadInitialIv(m_blockSize, settings);
    if (!_initCrypt(false, settings, &context, log)) return failed("initCrypt failed.", log);
    if (isGcm && !gcm_decrypt_setup(context, settings, log)) return false;
    if (!decryptMessage(context, settings, in, out, log)) return failed("decryptSegment failed.", log);
    // The tag can be judged only after the last byte, when out already has the plain text. That
    // text counts only if this is true.
    return !isGcm || gcm_decrypt_finalize(context, settings, log);
}

// ---- Records ----

// Without it a record would go out unprotected, or under the nonce of the one before.
static bool lacksSetup(const _zvSymSettings& settings, const _zvCryptContext& context) {
    // GCM isn't tested here because gcm_process makes that check itself.
    return settings.m_cipherMode == _zvSymSettings::kAead && !context.m_authStarted;
}

// Takes one piece of a message and adds no padding. Successive calls with the same context
// continue each other.
bool _zvCrypt::encryptSegment(_zvCryptContext* context, const _zvSymSettings& settings, const unsigned char* data,
                              unsigned int n, DataBuffer& out, LogBase& log) {
    return cryptSegment(true, context, settings, data, n, out, log);
}

bool _zvCrypt::decryptSegment(_zvCryptContext* context, const _zvSymSettings& settings, const unsigned char* data,
                              unsigned int n, DataBuffer& out, LogBase& log) {
    return cryptSegment(false, context, settings, data, n, out, log);
}

bool _zvCrypt::cryptSegment(bool encrypt, _zvCryptContext* context, const _zvSymSettings& settings,
                            const unsigned char* data, unsigned int n, DataBuffer& out, LogBase& log) {
    // Null data count as empty. Empty input is done at once, except in an authenticated mode,
    // where a stream cipher's missing set-up is still reported.
    if (!data) n = 0;
    if (n == 0 && !settings.isAeadMode()) return true;
    if (m_cryptAlgorithm == kNone) return out.append(data, n);
    if (m_blockSize <= 1) {
        if (!context) {
            return failed(encrypt ? "Context missing for stream encryption." : "Context missing for stream decryption.",
                          log);
        }
        if (lacksSetup(settings, *context)) return failed("No set-up of the AEAD mode.", log);
        return encrypt ? streamEncrypt(context, data, n, out, log) : streamDecrypt(context, data, n, out, log);
    }
    // The legacy Blowfish runs as ECB whatever mode is set. This comes before the test of the
    // context, as ECB needs none.
    if (settings.m_cipherMode == _zvSymSettings::kEcb || m_cryptAlgorithm == kOldBlowfish) {
        return encrypt ? ecb_encrypt(data, n, out, log) : ecb_decrypt(data, n, out, log);
    }
    if (!context) return failed("No context for cipher mode", log);
    switch (settings.m_cipherMode) {
        case _zvSymSettings::kCbc:
            return encrypt ? cbc_encrypt(*context, data, n, out, log) : cbc_decrypt(*context, data, n, out, log);
        case _zvSymSettings::kCfb:
            return encrypt ? cfb_encrypt(*context, data, n, out, log) : cfb_decrypt(*context, data, n, out, log);
        case _zvSymSettings::kCtr:
            // Counter mode xors the same key stream both ways, so the direction doesn't matter.
            return sshCtrEncryptOrDecrypt(*context, data, n, out, log);
        case _zvSymSettings::kOfb:
            return encrypt ? ofb_encrypt(*context, data, n, out, log) : ofb_decrypt(*context, data, n, out, log);
        case _zvSymSettings::kGcm:
            return gcm_process(encrypt, *context, data, n, out, log);
        // A block cipher in kZipCtr ends here too; that mode is the work of
        // inPlaceZipCtrEncryptOrDecrypt, with a counter that the caller holds.
        default:
            return failed(
                encrypt ? "No valid cipher mode found for encryption." : "No valid cipher mode found for decryption.",
                log);
    }
}
