#pragma once

#include <iterator>
#include <random>
#include <string>
#include <vector>

// Damaged copies of what a reader is given, the same in every run: it may answer what it likes, but comes back
// unharmed.
//     Mutations damaged(2000, "<>&");
//     while (damaged.next()) read(damaged.copyOf(text));
class Mutations {
  public:
    // MUTATIONS in the environment is their number instead. Characters or longer pieces that mean something to the
    // reader come in more often than others.
    explicit Mutations(int usualCount, const std::string& telling = "");
    Mutations(int usualCount, std::vector<std::string> pieces);

    bool next();  // also false once the test has failed
    std::string copyOf(const std::string& original);

    // For what else is left to chance
    unsigned int below(size_t n) { return static_cast<unsigned int>(m_random() % n); }
    template <class List>
    const auto& anyOf(const List& list) {
        return list[below(std::size(list))];
    }

    // Uses every copy, of one original or another.
    template <class Use>
    void of(const std::vector<std::string>& originals, Use use) {
        while (next()) use(copyOf(anyOf(originals)));
    }

    unsigned int m_fewest = 1, m_most = 4;  // changes in a copy
    bool m_mostlyInPlace = false;           // for formats with offsets: few changes move what is behind them

  private:
    void change(std::string& copy);

    int m_left;
    std::vector<std::string> m_pieces;
    std::mt19937 m_random{1};
};
