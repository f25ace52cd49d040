#include "net/tls/record/TlsRecordMac.h"

#include <algorithm>

#include "crypto/ConstantTime.h"
#include "net/tls/TlsMasks.h"

// Under CBC the padding, and with it where the MAC begins, is a secret that a peer could learn from the time of a
// check. So whatever the last byte says, the same bytes are read and as many blocks are hashed, and masks (TlsMasks.h)
// take the place of branches.

static constexpr unsigned int kPseudoHeaderSize = 13, kMostPadding = 256;

void addSsl3Secret(HashState& state, TlsBytes secret, Ssl3Pad pad) {
    unsigned char padding[48];
    memset(padding, pad, sizeof padding);
    state.add(secret.data, secret.size);
    state.add(padding, &state.algorithm() == &kMd5 ? 48 : 40);
}

TlsRecordMac::TlsRecordMac(unsigned int version, const HashAlgorithm& hash, TlsBytes key)
    : m_hash(hash),
      m_isSsl3(version == kSsl30),
      m_hmac(hash, key.data, key.size),
      m_ssl3Inner(hash),
      m_ssl3Outer(hash) {
    if (!m_isSsl3) return;
    addSsl3Secret(m_ssl3Inner, key, kSsl3InnerPad);
    addSsl3Secret(m_ssl3Outer, key, kSsl3OuterPad);
}

void TlsRecordMac::calculateMac(const unsigned char* pseudoHeader, TlsBytes content, unsigned char* mac) {
    if (!m_isSsl3) {
        m_hmac.add(pseudoHeader, kPseudoHeaderSize);
        m_hmac.add(content.data, content.size);
        m_hmac.finish(mac);
        return;
    }
    HashState inner(m_ssl3Inner), outer(m_ssl3Outer);
    inner.add(pseudoHeader, 9);  // without the version
    inner.add(pseudoHeader + 11, 2);
    inner.add(content.data, content.size);
    inner.finish(mac);
    outer.add(mac, m_hash.digestSize);
    outer.finish(mac);
}

// But for a constant. By shifting, as a division takes a time that depends on the number.
unsigned int TlsRecordMac::numBlocksHashed(unsigned int contentSize) const {
    const unsigned int before = m_isSsl3 ? m_ssl3Inner.fill() + kPseudoHeaderSize - 2 : kPseudoHeaderSize;
    const unsigned int lengthField = m_hash.blockSize / 8;
    return (before + contentSize + lengthField) >> (m_hash.blockSize == 64 ? 6 : 7);
}

// A mask of whether the padding is good. SSL 3.0 leaves all but its last byte to the sender.
static uint32_t checkPadding(TlsBytes plain, unsigned int macSize, unsigned int blockSize, bool isSsl3) {
    const uint32_t last = plain.data[plain.size - 1];
    const uint32_t fits = maskIfLess(last + macSize, plain.size);
    if (isSsl3) return fits & maskIfLess(last, blockSize);
    uint32_t difference = 0;
    for (unsigned int i = 0, n = std::min(plain.size, kMostPadding); i < n; ++i) {
        difference |= maskIfLess(i, last + 1) & (plain.data[plain.size - 1 - i] ^ last);
    }
    return fits & maskIfEqual(difference, 0);
}

// Reads every byte where the MAC could be, round and round into `mac`. So a MAC "abcd" may stand there as "cdab", with
// "a" at offset 2; then it is turned back by 1, 2, 4 ... bytes, as the offset's bits say.
static void fetchMac(TlsBytes plain, unsigned int secretStart, unsigned int macSize, unsigned char* mac) {
    const unsigned int first = plain.size - std::min(plain.size, macSize + kMostPadding);
    memset(mac, 0, macSize);
    uint32_t offset = 0;
    for (unsigned int i = first, j = 0; i < plain.size; ++i, j = j + 1 == macSize ? 0 : j + 1) {
        offset |= j & maskIfEqual(i, secretStart);
        mac[j] |= static_cast<unsigned char>(plain.data[i] & ~maskIfLess(i, secretStart) &
                                             maskIfLess(i, secretStart + macSize));
    }
    for (unsigned int step = 1; step < macSize; step *= 2) {
        const uint32_t stays = maskIfEqual(offset & step, 0);
        unsigned char turned[HashState::kMaxDigest];
        for (unsigned int j = 0; j < macSize; ++j) {
            turned[j] = static_cast<unsigned char>((mac[j] & stays) | (mac[(j + step) % macSize] & ~stays));
        }
        memcpy(mac, turned, macSize);
    }
}

bool TlsRecordMac::verify(unsigned char* pseudoHeader, TlsBytes plain, unsigned int blockSize,
                          unsigned int& contentSize) {
    const unsigned int macSize = m_hash.digestSize, mostContent = plain.size - macSize;
    const uint32_t good = blockSize ? checkPadding(plain, macSize, blockSize, m_isSsl3) : ~0u;
    contentSize = mostContent - (blockSize ? good & (plain.data[plain.size - 1] + 1u) : 0);

    unsigned char expected[HashState::kMaxDigest], received[HashState::kMaxDigest];
    pseudoHeader[11] = static_cast<unsigned char>(contentSize >> 8);
    pseudoHeader[12] = static_cast<unsigned char>(contentSize);
    calculateMac(pseudoHeader, {plain.data, contentSize}, expected);

    // As many blocks in all as without any padding.
    static const unsigned char kFiller[kMostPadding + 2 * HashState::kMaxBlock] = {};
    HashWords unused = {};
    m_hash.compress(unused, kFiller, 1 + numBlocksHashed(mostContent) - numBlocksHashed(contentSize));

    fetchMac(plain, contentSize, macSize, received);
    return (good & equalInConstantTime(expected, received, macSize)) != 0;
}
