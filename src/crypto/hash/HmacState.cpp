#include "crypto/hash/HmacState.h"

#include <cstring>

#include "core/base/Wipe.h"

HmacState::HmacState(const HashAlgorithm& algorithm, const void* key, size_t keyLength) : m_state(algorithm) {
    const unsigned int blockSize = algorithm.blockSize;
    unsigned char block[HashState::kMaxBlock] = {};
    if (keyLength > blockSize) {
        digestOf(algorithm, key, keyLength, block);
    } else if (key) {
        memcpy(block, key, keyLength);
    }

    for (unsigned int i = 0; i < blockSize; ++i) block[i] ^= 0x5C;
    m_state.add(block, blockSize);
    m_outer = m_state.words();

    for (unsigned int i = 0; i < blockSize; ++i) block[i] ^= 0x5C ^ 0x36;
    m_state.restart();
    m_state.add(block, blockSize);
    m_inner = m_state.words();
    wipeMemory(block, sizeof block);
}

HmacState::~HmacState() {
    wipeMemory(&m_inner, sizeof m_inner);
    wipeMemory(&m_outer, sizeof m_outer);
    wipeStack();
}

void HmacState::finish(unsigned char* mac) {
    const HashAlgorithm& algorithm = m_state.algorithm();
    m_state.finish(mac);
    m_state.resume(m_outer, algorithm.blockSize);
    m_state.add(mac, algorithm.digestSize);
    m_state.finish(mac);
    startMessage();
}
