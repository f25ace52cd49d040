#include "core/strings/names/FilePattern.h"

#include "core/strings/chars/CStrings.h"

StringBuffer filePatternHere(const char* pattern, bool isWindows) {
    StringBuffer here(pattern);
    if (isWindows) here.replaceCharAnsi('\\', '/');
    return here;
}

bool matchesFilePattern(const char* path, const char* pattern, bool caseSensitive) {
    if (!kIsWindows) return wildcardMatch(path, pattern, caseSensitive);
    StringBuffer slashed(path);  // in an archive from elsewhere '\\' may be a letter of a name, which still is found
    slashed.replaceCharAnsi('\\', '/');
    return wildcardMatch(slashed.getString(), filePatternHere(pattern).getString(), caseSensitive);
}
