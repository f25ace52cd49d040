#pragma once

#include <cstddef>

#include "core/base/InputLimits.h"

// The blanks in front of the lines of a text that is being written. Few levels and many short lines could make it a
// hundred times as long.
class Indentation {
  public:
    // How many of the blanks to write, when the text has so many bytes.
    size_t take(size_t blanks, uint64_t textSize) {
        if (m_blanks + blanks > InputLimits::kBlanks + InputLimits::kBlanksForEachByte * (textSize - m_blanks))
            return 0;
        m_blanks += blanks;
        return blanks;
    }

  private:
    uint64_t m_blanks = 0;  // so far
};
