#pragma once

#include <cstddef>
#include <cstdint>

// Finds the ends of strings in a JSON text: the next quote without a backslash before it, which takes the next byte
// with it. The quotes of the next two thousand bytes are listed at once: so one search doesn't wait for the result of
// the one before it, which would take longer than the search itself.
class _zvJsonQuotes {
  public:
    _zvJsonQuotes(const char* text, size_t size) : m_text(text), m_size(size) { end(m_places); }

    // The quote that ends the string that begins at p, or null. Searches go from left to right.
    const char* closing(const char* p) {
        const auto from = static_cast<uint32_t>(p - m_text);
        if (m_next[1] + 1 == from) {  // as mostly: the next quote has opened this string
            m_next += 2;
        } else {
            while (*m_next < from) ++m_next;
        }
        return *m_next != kNoPlace ? m_text + *m_next : closingBehindList(from);
    }

  private:
    static constexpr size_t kListed = 2048, kBlock = 64, kWrittenAtOnce = 16;
    static constexpr uint32_t kNoPlace = UINT32_MAX;

    const char* closingBehindList(uint32_t from);
    bool list(size_t from);  // what comes from this place on; false at the end of the text
    // As many marks as closing() looks ahead.
    static void end(uint32_t* place) { place[0] = place[1] = place[2] = kNoPlace; }

    const char* m_text;
    size_t m_size;
    size_t m_listedTo = 0;
    uint64_t m_escapesNext = 0;         // 1 when a backslash takes the first byte behind the list with it
    const uint32_t* m_next = m_places;  // the quote that was found last, or the first one
    uint32_t m_places[kListed + kBlock + kWrittenAtOnce];  // the last block of a text may come on top
};
