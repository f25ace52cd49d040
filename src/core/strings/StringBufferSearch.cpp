#include "core/strings/CStrings.h"
#include "core/strings/StringBuffer.h"

// ---- Comparing ----

bool StringBuffer::equals(const char* s) const { return s ? strcmp(m_text, s) == 0 : m_length == 0; }

bool StringBuffer::equals(const StringBuffer& other) const {
    return m_length == other.m_length && memcmp(m_text, other.m_text, m_length) == 0;
}

bool StringBuffer::equalsIgnoreCase(const char* s) const { return s ? zvStrICmp(m_text, s) == 0 : m_length == 0; }

bool StringBuffer::equalsIgnoreCase(const StringBuffer& other) const {
    return m_length == other.m_length && zvStrICmp(m_text, other.m_text) == 0;
}

// An empty text equals no text but null.
bool StringBuffer::equalsIgnoreCase2(const char* s, unsigned int n) const {
    if (n != m_length) return false;
    if (!s) return m_length == 0;
    return m_length != 0 && zvStrNICmp(m_text, s, n) == 0;
}

int StringBuffer::compare(const char* s) const { return zvStrCmp(m_text, s); }

int StringBuffer::compareNoCase(const char* s) const { return zvStrICmp(m_text, s); }
