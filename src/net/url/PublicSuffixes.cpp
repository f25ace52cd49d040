/*
 * Answers by searching one text table: the last label finds a line, and the labels before it are
 * tried as rules there.
 */
#include "net/url/PublicSuffixes.h"

#include <cstring>
#include <string>

bool isPublicSuffix(std::string_view name) {
    if (!name.empty() && name.back() == '.') name.remove_suffix(1);
    const size_t lastDot = name.rfind('.');
    if (lastDot == name.npos) return true;
    // The newline before and the space behind make a whole label match, so "co" doesn't find the
    // line of "com".
    const char* const line = strstr(kPublicSuffixRules, ("\n" + std::string(name.substr(lastDot + 1)) + " ").c_str());
    if (!line) return false;
    const std::string_view rules(line, 1 + strcspn(line + 1, "\n"));
    const auto has = [&](const std::string& rule) { return rules.find(" " + rule + " ") != rules.npos; };
    const std::string rest(name.substr(0, lastDot));
    const size_t firstDot = rest.find('.');
    // Exceptions go first, since a wildcard may cover the same name.
    if (has("!" + rest)) return false;
    // "*.x" stands for x too.
    return has(rest) || has("*." + rest) || has(firstDot == rest.npos ? "*" : "*" + rest.substr(firstDot));
}
