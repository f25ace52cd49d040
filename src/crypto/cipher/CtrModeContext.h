#pragma once

#include <cstring>

#include "core/base/Wipe.h"

// The running state of a key stream that comes from a counter: of the block ciphers' counter mode and of ChaCha20.
class CtrModeContext {
  public:
    CtrModeContext() { resetCtrModeContext(); }
    ~CtrModeContext() { resetCtrModeContext(); }

    void resetCtrModeContext() {
        wipeMemory(m_counter, sizeof m_counter);
        wipeMemory(m_keyStream, sizeof m_keyStream);
        m_left = 0;
    }
    // The IV, of which 32 bytes count, becomes the first counter block.
    void initCtrContext(const unsigned char* iv, unsigned int ivLength) {
        resetCtrModeContext();
        if (iv) memcpy(m_counter, iv, ivLength < sizeof m_counter ? ivLength : sizeof m_counter);
    }

    unsigned char m_counter[32];    // the next block to encrypt
    unsigned char m_keyStream[64];  // the last one encrypted
    unsigned int m_left;            // how many of its last bytes are still unused
};
