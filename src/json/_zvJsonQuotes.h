#pragma once

#include <cstddef>
#include <cstdint>

// Finds the ends of strings in a JSON text. The quotes of the next two thousand bytes that have no backslash before
// them are listed at once: so one search doesn't wait for the result of the one before it, which would take longer than
// the search itself.
class _zvJsonQuotes {
  public:
    using Place = const uint32_t*;  // where a search goes on; whoever searches keeps it

    _zvJsonQuotes(const char* text, size_t size) : m_text(text), m_size(size) { end(m_places); }

    Place first() const { return m_places; }

    // The quote that ends a text, or null. A backslash takes the next byte with it. Searches go from left to right, and
    // begin behind a quote.
    const char* closing(const char* p, Place& next) {
        const auto from = static_cast<uint32_t>(p - m_text);
        if (next[1] + 1 == from) {  // behind the end of the last text comes the beginning of this one
            next += 2;
        } else {
            while (*next < from) ++next;
        }
        return *next != kNoPlace ? m_text + *next : closingBehindList(from, next);
    }

  private:
    static constexpr size_t kListed = 2048, kBlock = 64, kWrittenAtOnce = 16;
    static constexpr uint32_t kNoPlace = UINT32_MAX;

    const char* closingBehindList(uint32_t from, Place& next);
    bool list(size_t from);  // what comes from this place on; false at the end of the text
    static void end(uint32_t* place) { place[0] = place[1] = place[2] = kNoPlace; }

    const char* m_text;
    size_t m_size;
    size_t m_listedTo = 0;
    uint64_t m_escapesNext = 0;  // 1 when a backslash takes the first byte behind the list with it
    uint32_t m_places[kListed + kBlock + kWrittenAtOnce];  // the last block of a text may come on top
};
