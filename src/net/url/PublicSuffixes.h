#pragma once

#include <string_view>

// Whether anybody may register names below this one, as below ac.uk and github.io, so that they have nothing in common.
// The name is in lower case, without a dot at either end. Every name without a dot is such a suffix.
bool isPublicSuffix(std::string_view name);

// For each top-level name a line: that name, then what makes a public suffix in front of it. "*" is any label, and "!"
// an exception. A space follows each.
extern const char kPublicSuffixRules[];
