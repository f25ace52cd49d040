#pragma once

#include <cstddef>
#include <string_view>

class LogBase;

// What a lenient parser took otherwise than it stands in a text: one warning says where that begins, and whether
// something was lost.
struct TextFault {
    bool exists = false, isLoss = false;
    size_t at = 0;  // the first one's byte

    void note(size_t place, bool loses) {
        if (!exists) at = place;
        exists = true;
        isLoss |= loses;
    }
    // The text is empty when the parser hasn't kept it; then the place is a byte, not a line.
    void warn(const char* format, std::string_view text, LogBase& log) const;
};
