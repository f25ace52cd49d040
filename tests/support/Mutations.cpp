#include "support/Mutations.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>

Mutations::Mutations(int usualCount, std::vector<std::string> pieces)
    : m_left(usualCount), m_pieces(std::move(pieces)) {
    if (const char* const wanted = getenv("MUTATIONS")) m_left = atoi(wanted);
}

Mutations::Mutations(int usualCount, const std::string& telling) : Mutations(usualCount, std::vector<std::string>()) {
    for (char c : telling) m_pieces.emplace_back(1, c);
}

bool Mutations::next() { return m_left-- > 0 && !testing::Test::HasFailure(); }

std::string Mutations::copyOf(const std::string& original) {
    std::string copy = original;
    for (unsigned int left = m_fewest + below(m_most - m_fewest + 1); left > 0 && !copy.empty(); --left) change(copy);
    if (below(8) == 0) copy.resize(below(copy.size() + 1));
    return copy;
}

void Mutations::change(std::string& copy) {
    constexpr size_t kHead = 40;  // what steers a reader often stands there
    const size_t at = below(below(4) ? copy.size() : std::min(copy.size(), kHead));
    const char other = static_cast<char>(m_random()), flipped = static_cast<char>(copy[at] ^ 1 << below(8));
    const std::string piece = m_pieces.empty() ? std::string(1, below(2) ? other : flipped) : anyOf(m_pieces);
    switch (below(m_mostlyInPlace && below(16) ? 5 : 8)) {
        case 0:
            copy[at] = other;
            break;
        case 1:
            copy[at] = flipped;
            break;
        case 5:
            copy.erase(at, below(16) ? 1 + below(12) : std::string::npos);
            break;
        case 6:
            copy.replace(at, below(10), piece);
            break;
        case 7:
            copy.replace(at, below(2) ? 0 : below(10), copy.substr(below(copy.size()), below(below(8) ? 40 : 300)));
            break;
        default:
            for (size_t i = 0; i < piece.size() && at + i < copy.size(); ++i) copy[at + i] = piece[i];
    }
}
