/*
 * Encrypts and decrypts with ChaCha20, alone or authenticated with Poly1305. _initCrypt sets the
 * key and puts counter and nonce into the context; stream then carries the text through crypt,
 * which picks up the key stream where the last call left it. For an authenticated message a set-up
 * call derives the MAC key and absorbs the additional data, stream feeds the ciphertext to the
 * MAC, and a finalize call makes or checks the tag. The MAC and the two byte counts live in the
 * object, not in the context, so one authenticated message has to be finished before the next is
 * set up.
 */
#include "crypto/cipher/_zvCryptChaCha.h"

#include <algorithm>
#include <new>

#include "core/log/LogBase.h"
#include "crypto/ByteOrder.h"
#include "crypto/cipher/XorBytes.h"
#include "crypto/ConstantTime.h"

static constexpr unsigned int kBlock = ChaCha20::kBlockSize;
static constexpr unsigned int kNonceSize = 12;
static constexpr unsigned int kPiece = 8192;
// More would use the key stream twice.
static constexpr uint64_t kMaxTextBytes = uint64_t{0xFFFFFFFF} * kBlock;

_zvCryptChaCha::_zvCryptChaCha() {
    m_cryptAlgorithm = kChaCha;
    m_cryptName.append("chacha20");
    m_blockSize = 1;
    m_chunkUnit = kBlock;
}

_zvCryptChaCha::~_zvCryptChaCha() { wipeMemory(&m_cipher, sizeof m_cipher); }

_zvCryptChaCha* _zvCryptChaCha::createNewObject() { return new (std::nothrow) _zvCryptChaCha; }

// The context's counter block holds the block counter, in little-endian order, and the nonce.
static bool startContext(const _zvSymSettings& settings, uint32_t counter, CtrModeContext& state, LogBase& log) {
    if (settings.m_iv.getSize() < kNonceSize) return failWith(log, "ChaCha20 needs an 12-byte IV.");
    storeLe32(state.m_counter, counter);
    memcpy(state.m_counter + 4, settings.m_iv.getData2(), kNonceSize);
    // Key stream left over from an earlier message belongs to another counter or nonce and must
    // not be used up here.
    state.m_left = 0;
    return true;
}

bool _zvCryptChaCha::_initCrypt(bool encrypt, _zvSymSettings& settings, _zvCryptContext* context, LogBase& log) {
    if (!context) return failWith(log, "ChaCha20 needs a context.");
    const unsigned int keySize = settings.m_secretKey.getSize();
    if (keySize != 16 && keySize != 32) {
        log.LogError("ChaCha20 needs 256-bit or 128-bit secret key.");
        log.LogDataUint32("secretKeyLen", keySize);
        return false;
    }
    _zvCrypt::_initCrypt(encrypt, settings, context, log);
    m_cipher.setKey(settings.m_secretKey.getData2(), keySize);
    // In the AEAD mode block 0 is reserved for the MAC key, so the settings' initial counter is
    // ignored.
    const int counter = settings.m_cipherMode == _zvSymSettings::kAead ? 1 : settings.m_initialCounter;
    return startContext(settings, static_cast<uint32_t>(counter), context->m_ctr, log);
}

void _zvCryptChaCha::crypt(CtrModeContext& state, const unsigned char* in, unsigned char* out, unsigned int n) {
    // The unused key stream is the last m_left bytes of m_keyStream. From a fresh start, 100 bytes
    // take one whole block and 36 bytes of a second, leaving 28; a following call with 10 bytes
    // takes offsets 36 to 45 and leaves 18.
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
        // Encrypting zeros yields the bare key stream, which is kept so that the next call can use
        // its tail.
        memset(state.m_keyStream, 0, kBlock);
        m_cipher.crypt(state.m_keyStream, state.m_keyStream, 1);
        xorBytes(in + whole, state.m_keyStream, out + whole, rest);
        state.m_left = kBlock - rest;
    }
    // A partly used block counts as spent, since its remainder is in m_keyStream; the next call's
    // whole blocks start behind it.
    storeLe32(state.m_counter, m_cipher.words[ChaCha20::kCounter]);
}

bool _zvCryptChaCha::stream(bool encrypt, _zvCryptContext* context, const unsigned char* data, unsigned int n,
                            DataBuffer& out, LogBase& log) {
    if (!data || n == 0) return true;
    if (!context) return false;
    const bool authenticates = context->m_authStarted;
    // Checked before output is reserved or the count changes, so a refused call leaves the message
    // as it stood.
    if (authenticates && m_textBytes + n > kMaxTextBytes) {
        return failWith(log, "Too much data for one ChaCha20-Poly1305 message.");
    }
    unsigned char* to = reserveOutput(n, out, log);
    if (!to) return false;
    if (!authenticates) {
        crypt(context->m_ctr, data, to, n);
        out.addToSize(n);
        wipeStack();  // of words that the compiler had no registers for
        return true;
    }
    m_textBytes += n;
    out.addToSize(n);
    // In pieces that are still in the cache for the second step.
    while (n) {
        // 20,000 bytes go as 8192, 8192 and 3616. The MAC covers the ciphertext, which is the
        // input when decrypting and the output when encrypting; hence its place before or after
        // crypt.
        const unsigned int piece = std::min(n, kPiece);
        if (!encrypt) m_mac.add(data, piece);
        crypt(context->m_ctr, data, to, piece);
        if (encrypt) m_mac.add(to, piece);
        data += piece;
        to += piece;
        n -= piece;
    }
    return true;
}

bool _zvCryptChaCha::streamEncrypt(_zvCryptContext* context, const unsigned char* data, unsigned int n, DataBuffer& out,
                                   LogBase& log) {
    return stream(true, context, data, n, out, log);
}

bool _zvCryptChaCha::streamDecrypt(_zvCryptContext* context, const unsigned char* data, unsigned int n, DataBuffer& out,
                                   LogBase& log) {
    return stream(false, context, data, n, out, log);
}

// ---- With Poly1305 ----

bool _zvCryptChaCha::aead_encrypt_setup(_zvCryptContext& context, _zvSymSettings& settings, LogBase& log) {
    // Both directions derive the same MAC key and differ just here: when decrypting, the tag in
    // the settings is the expected one and has to survive the set-up.
    settings.m_authTag.clear();
    return aead_decrypt_setup(context, settings, log);
}

// Every message has its own nonce in the settings. Block 0 of its key stream is the MAC's key; the text begins with
// block 1.
bool _zvCryptChaCha::aead_decrypt_setup(_zvCryptContext& context, _zvSymSettings& settings, LogBase& log) {
    if (!startContext(settings, 1, context.m_ctr, log)) return false;
    unsigned char block[kBlock] = {};
    // Takes the nonce from the context but passes 0 directly, so the context's counter stays at 1
    // for the text.
    m_cipher.start(0, context.m_ctr.m_counter + 4);
    m_cipher.crypt(block, block, 1);
    m_mac = Poly1305(block);
    wipeMemory(block, sizeof block);

    m_aadBytes = settings.m_aad.getSize();
    m_textBytes = 0;
    m_mac.add(settings.m_aad.getData2(), settings.m_aad.getSize());
    m_mac.padToBlock();
    context.m_authStarted = true;
    return true;
}

void _zvCryptChaCha::finishTag(_zvCryptContext& context, unsigned char* tag) {
    unsigned char lengths[16];
    storeLe64(lengths, m_aadBytes);
    storeLe64(lengths + 8, m_textBytes);
    // Text and additional data are each zero-filled to 16 bytes, and the lengths tell filling from
    // real zeros. With 20 bytes of additional data and 100 of text the MAC runs over 32 + 112 + 16
    // = 160 bytes.
    m_mac.padToBlock();
    m_mac.add(lengths, sizeof lengths);
    m_mac.finish(tag);
    // From here on stream would treat data as unauthenticated, so another message needs a new
    // set-up.
    context.m_authStarted = false;
    wipeStack();
}

bool _zvCryptChaCha::aead_encrypt_finalize(_zvCryptContext& context, _zvSymSettings& settings, LogBase&) {
    unsigned char tag[Poly1305::kTagSize];
    finishTag(context, tag);
    settings.m_authTag.clear();
    return settings.m_authTag.append(tag, sizeof tag);
}

bool _zvCryptChaCha::aead_decrypt_finalize(_zvCryptContext& context, _zvSymSettings& settings, LogBase& log) {
    unsigned char tag[Poly1305::kTagSize];
    finishTag(context, tag);
    const DataBuffer& expected = settings.m_authTag;
    // A full 16-byte tag is required, and the size is tested first so that the comparison stays
    // within the expected tag. The plaintext has been output by now; callers must not rely on it
    // until this returns true.
    if (expected.getSize() == sizeof tag && equalInConstantTime(tag, expected.getData2(), sizeof tag)) return true;
    return refuseTag(expected, "AEAD chacha20_poly1305 decrypt authentication tag not equal to the expected value.",
                     log);
}
