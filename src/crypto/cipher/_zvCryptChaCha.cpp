#include "crypto/cipher/_zvCryptChaCha.h"

#include <algorithm>
#include <new>

#include "core/log/LogBase.h"
#include "crypto/ByteOrder.h"
#include "crypto/cipher/XorBytes.h"

static constexpr unsigned int kBlock = ChaCha20::kBlockSize;
static constexpr unsigned int kNonceSize = 12;

_zvCryptChaCha::_zvCryptChaCha() {
    m_cryptAlgorithm = kChaCha;
    m_cryptName.append("chacha20");
    m_blockSize = 1;
    m_chunkUnit = kBlock;
}

_zvCryptChaCha::~_zvCryptChaCha() { wipeMemory(&m_cipher, sizeof m_cipher); }

_zvCryptChaCha* _zvCryptChaCha::createNewObject() { return new (std::nothrow) _zvCryptChaCha; }

// The context's counter block holds the block counter, in little-endian order, and the nonce.
bool _zvCryptChaCha::_initCrypt(bool encrypt, _zvSymSettings& settings, _zvCryptContext* context, LogBase& log) {
    if (!context) {
        log.LogError("ChaCha20 needs a context.");
        return false;
    }
    const unsigned int keySize = settings.m_secretKey.getSize();
    if (keySize != 16 && keySize != 32) {
        log.LogError("ChaCha20 needs 256-bit or 128-bit secret key.");
        log.LogDataUint32("secretKeyLen", keySize);
        return false;
    }
    if (settings.m_iv.getSize() < kNonceSize) {
        log.LogError("ChaCha20 needs an 12-byte IV.");
        return false;
    }
    _zvCrypt::_initCrypt(encrypt, settings, context, log);
    if (settings.m_cipherMode == _zvSymSettings::kAead) settings.m_initialCounter = 1;
    m_cipher.setKey(settings.m_secretKey.getData2(), keySize);
    CtrModeContext& state = context->m_ctr;
    state.resetCtrModeContext();
    storeLe32(state.m_counter, static_cast<uint32_t>(settings.m_initialCounter));
    memcpy(state.m_counter + 4, settings.m_iv.getData2(), kNonceSize);
    return true;
}

void _zvCryptChaCha::crypt(CtrModeContext& state, const unsigned char* in, unsigned char* out, unsigned int n) {
    const unsigned int fromLast = std::min(n, state.m_left);
    xorBytes(in, state.m_keyStream + kBlock - state.m_left, out, fromLast);
    state.m_left -= fromLast;
    in += fromLast;
    out += fromLast;
    n -= fromLast;
    if (n == 0) return;

    const unsigned int rest = n % kBlock, whole = n - rest;
    m_cipher.start(loadLe32(state.m_counter), state.m_counter + 4);
    m_cipher.crypt(in, out, whole / kBlock);
    if (rest) {
        memset(state.m_keyStream, 0, kBlock);
        m_cipher.crypt(state.m_keyStream, state.m_keyStream, 1);
        xorBytes(in + whole, state.m_keyStream, out + whole, rest);
        state.m_left = kBlock - rest;
    }
    storeLe32(state.m_counter, m_cipher.words[ChaCha20::kCounter]);
}

bool _zvCryptChaCha::streamEncrypt(_zvCryptContext* context, const unsigned char* data, unsigned int n, DataBuffer& out,
                                   LogBase& log) {
    if (!data || n == 0) return true;
    if (!context) return false;
    unsigned char* to = reserveOutput(n, out, log);
    if (!to) return false;
    crypt(context->m_ctr, data, to, n);
    out.addToSize(n);
    return true;
}

bool _zvCryptChaCha::streamDecrypt(_zvCryptContext* context, const unsigned char* data, unsigned int n, DataBuffer& out,
                                   LogBase& log) {
    return streamEncrypt(context, data, n, out, log);
}
