#pragma once

#include "core/base/Wipe.h"

// The running state of one RC4 key stream.
class _zvArc4Context {
  public:
    ~_zvArc4Context() { resetArcModeContext(); }

    void resetArcModeContext() {
        if (m_keyed) wipeMemory(m_state, sizeof m_state);
        m_keyed = false;
        m_x = m_y = 0;
    }

    bool m_keyed = false;
    unsigned char m_x = 0;
    unsigned char m_y = 0;
    unsigned char m_state[256];  // set by the key
};
