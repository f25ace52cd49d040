#pragma once

#include <string>
#include <vector>

class XString;

// Looks for patterns in a text that arrives in pieces, and goes on where it stopped. "*" stands for any run.
class SshTextMatcher {
  public:
    SshTextMatcher(bool caseSensitive, bool stripsColors)
        : m_caseSensitive(caseSensitive), m_stripsColors(stripsColors) {}

    void addPattern(const XString& pattern);
    // Whether the text so far contains one of them.
    bool feed(const XString& piece);

  private:
    struct Search {
        bool advance(const std::string& text);

        std::vector<std::string> parts;  // what is still to be found, the next one last
        std::string carried;             // the end of the text, where that one may have begun
    };

    std::string searchable(const std::string& text) const;
    static bool advanceAll(std::vector<Search>& searches, const std::string& text);

    const bool m_caseSensitive, m_stripsColors;
    std::vector<Search> m_searches;
    std::string m_unsettled;  // begins with what may turn out to be a colour code
};
