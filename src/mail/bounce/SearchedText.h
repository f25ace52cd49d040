#pragma once

#include <cstdint>
#include <map>
#include <string_view>
#include <vector>

#include "core/strings/StringBuffer.h"

// A text in which hundreds of phrases are looked for. It is folded to lower case once, and a filter of all its runs of
// eight bytes rules most phrases out without a search. Only ASCII letters have a case.
class SearchedText {
  public:
    static constexpr size_t kAbsent = std::string_view::npos;

    void set(const StringBuffer& text);
    const StringBuffer& text() const { return m_text; }

    bool contains(const char* phrase) const;  // in its own case
    bool containsNoCase(const char* phrase) const { return findNoCase(phrase) != kAbsent; }
    size_t findNoCase(const char* phrase, size_t from = 0) const;
    // The first entry of the table that it contains in any case; or null. The answer is kept.
    const char* containsIndicator(const char* const* table) const;

  private:
    size_t slotOf(const char* run) const;
    bool mayContain(const StringBuffer& folded) const;

    StringBuffer m_text;
    StringBuffer m_folded;
    std::vector<bool> m_filter;
    unsigned int m_filterBits = 0;
    mutable std::map<const char* const*, const char*> m_answers;
};
