/*
 * Runs RC4 as a stream cipher whose whole state, a permutation of 256 bytes and two indexes, lives
 * in the caller's context and not in the object. _initCrypt mixes the key into the permutation and
 * must come first. After that, each call of streamEncrypt or streamDecrypt goes on with the key
 * stream where the last one on that context stopped, so data has to be passed in order.
 */
#include "crypto/cipher/legacy/_zvCryptArc4.h"

#include <algorithm>
#include <new>

#include "core/log/LogBase.h"

static constexpr unsigned int kNumDropped = 1536;

_zvCryptArc4::_zvCryptArc4() {
    m_cryptAlgorithm = kArc4;
    m_cryptName.append("arc4");
    m_blockSize = m_chunkUnit = 1;
}

_zvCryptArc4* _zvCryptArc4::createNewObject() { return new (std::nothrow) _zvCryptArc4; }

// XORs the key stream into n bytes; null only moves it on.
static void applyKeyStream(_zvArc4Context& state, const unsigned char* in, unsigned char* out, unsigned int n) {
    unsigned char* s = state.m_state;
    unsigned char x = state.m_x, y = state.m_y;
    for (unsigned int i = 0; i < n; i++) {
        // The indexes are unsigned chars and wrap from 255 to 0 by themselves, so they can't leave
        // the table.
        const unsigned char a = s[++x];
        y = static_cast<unsigned char>(y + a);
        const unsigned char b = s[y];
        s[x] = b;
        s[y] = a;
        if (out) out[i] = in[i] ^ s[static_cast<unsigned char>(a + b)];
    }
    state.m_x = x;
    state.m_y = y;
}

bool _zvCryptArc4::_initCrypt(bool, _zvSymSettings& settings, _zvCryptContext* context, LogBase& log) {
    if (!context) return failWith(log, "RC4 needs a context.");
    _zvArc4Context& state = context->m_arc4;
    state.resetArcModeContext();
    state.m_keyed = true;
    unsigned char* s = state.m_state;
    for (int i = 0; i < 256; i++) s[i] = static_cast<unsigned char>(i);
    // The length is given in bits: 128 makes 16 bytes. The lower bound of 1 also keeps the modulo
    // below from dividing by zero.
    const unsigned int keyLength = static_cast<unsigned int>(std::clamp(settings.m_keyLength / 8, 1, 256));
    unsigned char j = 0;
    for (unsigned int i = 0; i < 256; i++) {
        j = static_cast<unsigned char>(j + s[i] + settings.m_secretKey.byteAt(i % keyLength));
        std::swap(s[i], s[j]);
    }
    if (settings.m_rc4Drop1536) applyKeyStream(state, nullptr, nullptr, kNumDropped);
    return true;
}

bool _zvCryptArc4::streamEncrypt(_zvCryptContext* context, const unsigned char* data, unsigned int n, DataBuffer& out,
                                 LogBase& log) {
    // Comes before the check for a key, so empty input succeeds even without a context.
    if (!data || n == 0) return true;
    if (!context || !context->m_arc4.m_keyed) return failWith(log, "RC4 has no key.");
    unsigned char* to = reserveOutput(n, out, log);
    if (!to) return false;
    applyKeyStream(context->m_arc4, data, to, n);
    // The size grows only once the reserved bytes are filled.
    out.addToSize(n);
    return true;
}

bool _zvCryptArc4::streamDecrypt(_zvCryptContext* context, const unsigned char* data, unsigned int n, DataBuffer& out,
                                 LogBase& log) {
    // XOR with the same key stream undoes itself, so both directions are one.
    return streamEncrypt(context, data, n, out, log);
}
