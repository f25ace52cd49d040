#include "core/strings/StringPair.h"

#include <new>

StringPair::StringPair(const char* key, const char* value) {
    if (key && *key) m_key = StringBuffer::createNewSB(key);
    if (value && *value) m_value = StringBuffer::createNewSB(value);
}

StringPair::~StringPair() {
    delete m_key;
    delete m_value;
}

StringPair* StringPair::createNewObject() { return new (std::nothrow) StringPair(); }

StringPair* StringPair::createNewObject2(const char* key, const char* value) {
    return new (std::nothrow) StringPair(key, value);
}

StringBuffer* StringPair::getKeyBuf() {
    if (!m_key) m_key = StringBuffer::createNewSB();
    return m_key;
}

StringBuffer* StringPair::getValueBuf() {
    if (!m_value) m_value = StringBuffer::createNewSB();
    return m_value;
}

bool StringPair::replaceValue(const char* v) {
    if (m_value) return m_value->setString(v);
    if (v && *v) m_value = StringBuffer::createNewSB(v);
    return m_value != nullptr;
}
