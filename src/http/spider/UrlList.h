#pragma once

#include "core/containers/ExtPtrArraySb.h"

class StringSeen;

// URLs in order, which are counted in a set that several lists may share. Two spellings of one URL count as the same.
class UrlList {
  public:
    explicit UrlList(StringSeen* known) : m_known(known) { m_urls.m_ownsObjects = true; }

    int size() const { return m_urls.getSize() - m_first; }
    const char* at(int index) const;      // null when there is none
    bool isKnown(const char* url) const;  // in any of the lists

    void append(const char* url);
    void prepend(const char* url);
    void removeAt(int index);  // the first one goes without moving the others
    void remove(const char* url, int amongFirst);
    void clear();

  private:
    StringSeen* const m_known;
    ExtPtrArraySb m_urls;
    int m_first = 0;  // the slots before it are empty
};
