#include "ssh/client/SshTextMatcher.h"

#include <algorithm>

#include "core/strings/XString.h"

static std::string utf8Of(const XString& text) { return {text.getUtf8(), text.getSizeUtf8()}; }

std::string SshTextMatcher::searchable(const std::string& text) const {
    DataBuffer bytes;
    bytes.append(text.data(), static_cast<unsigned int>(text.size()));
    if (m_stripsColors) bytes.stripTerminalColorCodes();
    bytes.removeByteValue(0);  // terminals send it behind a CR
    XString result;
    result.takeFromUtf8Db(bytes);
    if (!m_caseSensitive) result.toLowerCase();
    return utf8Of(result);
}

void SshTextMatcher::addPattern(const XString& pattern) {
    Search search;
    search.parts.emplace_back();
    for (const char c : searchable(utf8Of(pattern))) {
        if (c == '*')
            search.parts.emplace_back();
        else
            search.parts.back() += c;
    }
    std::reverse(search.parts.begin(), search.parts.end());
    m_searches.push_back(std::move(search));
}

// Of "a*b", "a" is the first part. A part that isn't found keeps as much of the text as may be its beginning.
bool SshTextMatcher::Search::advance(const std::string& text) {
    carried += text;
    for (; !parts.empty(); parts.pop_back()) {
        const std::string& part = parts.back();
        const size_t at = carried.find(part);
        if (at == std::string::npos) {
            carried.erase(0, carried.size() - std::min(carried.size(), part.size() - 1));
            return false;
        }
        carried.erase(0, at + part.size());
    }
    return true;
}

bool SshTextMatcher::advanceAll(std::vector<Search>& searches, const std::string& text) {
    return std::any_of(searches.begin(), searches.end(), [&](Search& search) { return search.advance(text); });
}

bool SshTextMatcher::feed(const XString& piece) {
    constexpr size_t kLongestCode = 24;
    std::string text = m_unsettled + utf8Of(piece);
    const size_t escape = text.find('\x1B', text.size() - std::min(text.size(), kLongestCode));
    m_unsettled = m_stripsColors && escape != std::string::npos ? text.substr(escape) : "";
    text.resize(text.size() - m_unsettled.size());
    if (advanceAll(m_searches, searchable(text))) return true;
    if (m_unsettled.empty()) return false;
    std::vector<Search> trial = m_searches;  // if this doesn't match, the same bytes come again with the next piece
    return advanceAll(trial, searchable(m_unsettled));
}
