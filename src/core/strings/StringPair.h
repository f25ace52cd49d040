#pragma once

#include "core/strings/StringBuffer.h"

class ExtPtrArray;

// A name and its value: the element of attribute lists, query parameters and the like.
class StringPair : public ZelvaneObject {
  public:
    StringPair() = default;
    StringPair(const char* key, const char* value);
    ~StringPair() override;

    static StringPair* createNewObject();  // null when memory is short
    static StringPair* createNewObject2(const char* key, const char* value);

    const char* getKey() const { return m_key ? m_key->getString() : ""; }
    const char* getValue() const { return m_value ? m_value->getString() : ""; }
    // Made on demand; null when memory is short.
    StringBuffer* getKeyBuf();
    StringBuffer* getValueBuf();
    // False when the pair still has no value: an empty one isn't created.
    bool replaceValue(const char* v);

    // Replaces `out` by the value of the first pair with that key; false when there is none.
    static bool findInExtPtrArray(const ExtPtrArray& pairs, const char* key, StringBuffer& out);

  private:
    StringBuffer* m_key = nullptr;  // owned, as the value is
    StringBuffer* m_value = nullptr;
};
