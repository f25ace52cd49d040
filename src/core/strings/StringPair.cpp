/*
 * Keeps a key and a value in two owned buffers that are created only once there is something to
 * hold, so an absent one reads as an empty string. It also finds and adds such pairs in pointer
 * arrays.
 */
#include "core/strings/StringPair.h"

#include <new>

#include "core/containers/ExtPtrArray.h"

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

bool StringPair::findInExtPtrArray(const ExtPtrArray& pairs, const char* key, StringBuffer& out) {
    // The key must not point into the result, which is emptied first.
    out.clear();
    for (int i = 0; i < pairs.getSize(); ++i) {
        auto* pair = static_cast<const StringPair*>(pairs.elementAt(i));
        // Among duplicates the first one wins. A null key matches a pair whose key is empty.
        if (pair && strcmp(pair->getKey(), key ? key : "") == 0) return out.append(pair->getValue());
    }
    return false;
}

bool ExtPtrArray::appendStringPair(const char* name, const char* value) {
    StringPair* pair = StringPair::createNewObject2(name, value);
    if (!pair) return false;
    if (appendPtr(pair)) return true;
    // The array hasn't taken the pair, so it still has to be freed here.
    delete pair;
    return false;
}
