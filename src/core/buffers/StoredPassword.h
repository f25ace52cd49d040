#pragma once

#include "core/buffers/zvSecureString.h"
#include "core/log/LogNull.h"
#include "core/strings/XString.h"

// A secret text that is kept enciphered in memory.
class StoredPassword {
  public:
    bool isEmpty() const { return m_text.isEmpty(); }
    void clear() { m_text.secureClear(); }

    void set(const char* utf8) {
        LogNull log;
        clear();
        if (*utf8) m_text.setSecString(m_key, utf8, log);
    }
    // Replaces `out`, which becomes secure.
    void get(XString& out) const {
        LogNull log;
        out.setSecureX(true);
        out.clear();
        if (!isEmpty()) m_text.getSecStringX(m_key, out, log);
    }

  private:
    mutable DataBuffer m_key;
    zvSecureString m_text;
};
