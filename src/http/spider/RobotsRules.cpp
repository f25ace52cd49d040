/*
 * Turns the bytes of a robots.txt into a flat list of signed patterns for one user agent, and
 * judges paths by that list. Both patterns and paths pass through the same canonical spelling, so
 * matching can compare plain bytes. The longest matching pattern decides, whatever the order in
 * the file.
 */
#include "http/spider/RobotsRules.h"

#include <algorithm>
#include <string_view>

#include "core/strings/chars/HexDigit.h"
#include "core/strings/StringBuffer.h"

using std::string_view;

namespace {

bool isUnreserved(int c) {
    // The test of c keeps a zero byte out, because strchr would find the terminator.
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || (c && strchr("-._~", c));
}

// One spelling for all that mean the same. "*" and "$" stand for themselves only as escapes.
void appendCanonical(string_view text, bool isPattern, StringBuffer& out) {
    for (size_t i = 0; i < text.size(); ++i) {
        int c = static_cast<unsigned char>(text[i]);
        bool staysPlain = isUnreserved(c) || (c && strchr("!&'()+,/:;=?@[]", c)) ||
                          (isPattern && (c == '*' || (c == '$' && i + 1 == text.size())));
        if (c == '%' && i + 2 < text.size() && hexDigitValue(text[i + 1]) >= 0 && hexDigitValue(text[i + 2]) >= 0) {
            c = hexDigitValue(text[i + 1]) * 16 + hexDigitValue(text[i + 2]);
            staysPlain = isUnreserved(c);
            i += 2;
        }
        out.appendChar(staysPlain ? static_cast<char>(c) : '%');
        if (!staysPlain) out.appendHex(static_cast<unsigned int>(c), false, 2);
    }
}

// The pattern must not be empty, which load ensures by dropping such rules. Pieces between stars
// are taken at their leftmost place, which leaves the most text for the pieces after them.
bool matchesStart(string_view pattern, string_view path) {
    const bool mustEnd = pattern.back() == '$';
    pattern.remove_suffix(mustEnd);
    size_t star = pattern.find('*');
    if (star == pattern.npos) return mustEnd ? path == pattern : path.substr(0, pattern.size()) == pattern;
    if (path.substr(0, star) != pattern.substr(0, star)) return false;
    for (path.remove_prefix(star); star != pattern.npos;) {
        pattern.remove_prefix(star + 1);
        star = pattern.find('*');
        const string_view piece = pattern.substr(0, star);
        // The last piece before "$" is sought from the end. For "/a*b$" and "/axbxb" the rest is
        // "xbxb"; the last "b" uses it up and matches, whereas the first would leave "xb" and
        // fail.
        const size_t at = star == pattern.npos && mustEnd ? path.rfind(piece) : path.find(piece);
        if (at == path.npos) return false;
        path.remove_prefix(at + piece.size());
    }
    return !mustEnd || path.empty();
}

StringBuffer trimmedCopy(string_view text) {
    StringBuffer copy;
    copy.appendN(text.data(), static_cast<unsigned int>(text.size()));
    copy.trim2();
    return copy;
}

StringBuffer tokenOf(string_view userAgent) {
    return trimmedCopy(userAgent.substr(0, userAgent.find_first_of("/ \t")));
}

}  // namespace

void RobotsRules::load(const char* bytes, unsigned int size, const char* userAgent) {
    constexpr unsigned int kMostRead = 512 * 1024;
    string_view text(bytes, std::min(size, kMostRead));
    // If the part that is read has no line break at all, find_last_of gives npos, the sum wraps to
    // 0 and no rule is loaded.
    if (size > kMostRead) text = text.substr(0, text.find_last_of("\r\n") + 1);  // half a rule is another rule
    if (text.substr(0, 3) == "\xEF\xBB\xBF") text.remove_prefix(3);
    const StringBuffer token = tokenOf(userAgent);
    m_rules.removeAllSbs();
    bool isNamed = false, groupCounts = false, groupHasRules = false;
    while (!text.empty()) {
        string_view line = text.substr(0, text.find_first_of("\r\n"));
        // The minimum covers a last line without a break. A CR LF pair yields an empty line in
        // between, which is skipped for want of a colon.
        text.remove_prefix(std::min(line.size() + 1, text.size()));
        line = line.substr(0, line.find('#'));
        const size_t colon = line.find(':');
        if (colon == line.npos) continue;
        const StringBuffer name = trimmedCopy(line.substr(0, colon)), value = trimmedCopy(line.substr(colon + 1));
        if (name.equalsIgnoreCase("user-agent")) {
            // Agent lines in a row share the rules that follow; the first agent line after a rule
            // opens a new group.
            if (groupHasRules) groupCounts = groupHasRules = false;
            const bool namesUs = token.getSize() > 0 && tokenOf(value.getString()).equalsIgnoreCase(token);
            // The first group that names us throws out what was gathered for "*", and isNamed
            // keeps later "*" groups out. Further groups that name us add to the rules.
            if (namesUs && !isNamed) m_rules.removeAllSbs();
            isNamed |= namesUs;
            groupCounts |= namesUs || (!isNamed && value.equals("*"));
        } else if (name.equalsIgnoreCase("allow") || name.equalsIgnoreCase("disallow")) {
            groupHasRules = true;
            StringBuffer rule(name.equalsIgnoreCase("allow") ? "+" : "-");
            appendCanonical(value.getString(), true, rule);
            // An empty value leaves only the sign, so "Disallow:" forbids nothing. It has still
            // ended the list of agents above.
            if (groupCounts && rule.getSize() > 1) m_rules.appendString(rule.getString());
        }
    }
}

bool RobotsRules::allows(const char* pathAndQuery) const {
    StringBuffer path;
    appendCanonical(pathAndQuery, false, path);
    if (path.equals("/robots.txt")) return true;
    unsigned int longest = 0;
    bool isAllowed = true;
    for (int i = 0; i < m_rules.getSize(); ++i) {
        const StringBuffer& rule = *m_rules.sbAt(i);
        const bool allowsIt = rule.charAt(0) == '+';
        // Adding 1 for an allowing rule lets it win a tie in either order. After "-/a" with length
        // 3, "+/a" counts as 4 and replaces it; the other way round, "-/a" is not above 3 and is
        // skipped.
        if (rule.getSize() + allowsIt <= longest || !matchesStart(rule.getString() + 1, path.getString())) continue;
        longest = rule.getSize();
        isAllowed = allowsIt;
    }
    return isAllowed;
}
