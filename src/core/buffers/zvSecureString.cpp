#include "core/buffers/zvSecureString.h"

#include "core/strings/XString.h"

bool zvSecureString::setSecString(DataBuffer& key, const char* text, LogBase& log) {
    return m_data.setSecData2(key, text, text ? static_cast<unsigned int>(strlen(text)) : 0, log);
}

bool zvSecureString::getSecString(DataBuffer& key, StringBuffer& out, LogBase& log) const {
    out.setSecureBuf(true);
    out.clear();
    DataBuffer plain;
    return m_data.getSecData(key, plain, log) && out.append(plain);
}

bool zvSecureString::getSecStringX(DataBuffer& key, XString& out, LogBase& log) const {
    out.setSecureX(true);
    out.secureClear();
    DataBuffer plain;
    if (!m_data.getSecData(key, plain, log)) return false;
    return plain.empty() || out.appendUtf8N(reinterpret_cast<const char*>(plain.getData2()), plain.getSize());
}

bool zvSecureString::getSecBytesUtf8(DataBuffer& key, DataBuffer& out, LogBase& log) const {
    key.m_secure = true;
    out.m_secure = true;
    return isEmpty() || m_data.getSecData(key, out, log);
}
