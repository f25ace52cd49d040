/*
 * Generates candidates for a signature's secret number with HMAC-SHA-256. The constructor mixes
 * key, hash and random bytes into the state K and V, next() draws bytes from it, and the
 * destructor wipes it, since whoever has the state can recompute the numbers.
 */
#include "publickey/SignatureNonce.h"

#include <cstring>

#include "core/base/Wipe.h"
#include "crypto/hash/HmacState.h"

SignatureNonce::SignatureNonce(int orderBits, const unsigned char* key, const unsigned char* hash,
                               const DataBuffer& random)
    : m_bits(orderBits) {
    memset(m_key, 0, sizeof m_key);
    memset(m_value, 1, sizeof m_value);
    mix(key, hash, &random);
}

SignatureNonce::~SignatureNonce() {
    wipeMemory(m_key, sizeof m_key);
    wipeMemory(m_value, sizeof m_value);
}

// K = HMAC(K, V ‖ round ‖ inputs), V = HMAC(K, V); a second round only with inputs.
void SignatureNonce::mix(const unsigned char* key, const unsigned char* hash, const DataBuffer* random) {
    // Uses m_bits, which the constructor must therefore set before it calls mix.
    const size_t n = (size_t)(m_bits + 7) / 8;
    for (unsigned char round = 0; round < (key ? 2 : 1); round++) {
        HmacState mac(kSha256, m_key, sizeof m_key);
        mac.add(m_value, sizeof m_value);
        mac.add(&round, 1);
        if (key) {
            mac.add(key, n);
            mac.add(hash, n);
            mac.add(random->getData2(), random->getSize());
        }
        mac.finish(m_key);
        HmacState next(kSha256, m_key, sizeof m_key);
        next.add(m_value, sizeof m_value);
        next.finish(m_value);
    }
}

void SignatureNonce::next(unsigned char* candidate) {
    // The first call draws from the state as the constructor left it. Later calls stir it first,
    // without inputs, so that a refused candidate is followed by a different one.
    if (m_used) mix(nullptr, nullptr, nullptr);
    m_used = true;
    // For an order of 521 bits n is 66 and spare is 7: three blocks give 32, 32 and 2 bytes.
    const int n = (m_bits + 7) / 8, spare = 8 * n - m_bits;
    HmacState mac(kSha256, m_key, sizeof m_key);
    for (int done = 0; done < n; done += (int)sizeof m_value) {
        mac.add(m_value, sizeof m_value);
        mac.finish(m_value);
        int take = n - done < (int)sizeof m_value ? n - done : (int)sizeof m_value;
        memcpy(candidate + done, m_value, (size_t)take);
    }
    // The leftmost bits count.
    if (spare)
        for (int i = n - 1; i >= 0; i--)
            candidate[i] = (unsigned char)(candidate[i] >> spare | (i ? candidate[i - 1] << (8 - spare) : 0));
}
