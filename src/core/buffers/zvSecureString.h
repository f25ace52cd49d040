#pragma once

#include "core/buffers/zvSecureData.h"

// A text kept as zvSecureData keeps bytes. Strings that get the plain text are made secure, too.
class zvSecureString : public ZelvaneObject {
  public:
    zvSecureString() = default;

    bool isEmpty() const { return m_data.isEmpty(); }
    unsigned int encryptedSize() const { return m_data.encryptedSize(); }
    void secureClear() { m_data.secureClear(); }

    bool setSecString(DataBuffer& key, const char* text, LogBase& log);
    // These replace what `out` holds, but for getSecBytesUtf8 of an empty holder, which leaves it alone.
    bool getSecString(DataBuffer& key, StringBuffer& out, LogBase& log) const;
    bool getSecStringX(DataBuffer& key, XString& out, LogBase& log) const;
    bool getSecBytesUtf8(DataBuffer& key, DataBuffer& out, LogBase& log) const;

  private:
    zvSecureData m_data;
};
