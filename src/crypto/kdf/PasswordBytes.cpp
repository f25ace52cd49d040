#include "crypto/kdf/PasswordBytes.h"

#include "core/strings/XString.h"

PasswordBytes::PasswordBytes(const XString& password) {
    m_ansi.setSecureBuf(true);
    m_utf8.setSecureBuf(true);
    m_utf8.append(password.getUtf8());
    XString copy, back;
    copy.setSecureX(true);
    back.setSecureX(true);
    copy.setFromSbUtf8(m_utf8);
    m_ansi.append(copy.getAnsi());
    back.setFromAnsi(m_ansi.getString());
    m_ansiIsExact = m_utf8.equals(back.getUtf8()) || m_utf8.equals(m_ansi);
}

const char* PasswordBytes::forReading(int attempt) const {
    if (m_utf8.isIncomplete() || m_ansi.isIncomplete()) return nullptr;
    if (attempt == 0) return m_ansi.getString();
    return attempt == 1 && !m_utf8.equals(m_ansi) ? m_utf8.getString() : nullptr;
}
