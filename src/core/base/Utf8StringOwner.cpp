/*
 * Replaces the held text, fetching the new one from the StringBuffer before the old one is freed.
 */
#include "core/base/Utf8StringOwner.h"

#include "core/strings/StringBuffer.h"

void Utf8StringOwner::takeUtf8String(StringBuffer& text) {
    char* taken = text.extractString(nullptr);
    clear();
    m_text = taken;
}

void Utf8StringOwner::copyUtf8String(const StringBuffer& text) {
    char* copy = text.copyString(nullptr);
    clear();
    m_text = copy;
}
