/*
 * Brings file patterns into the form of the system and matches paths against them with
 * wildcardMatch. On Windows, path and pattern both get "/" for '\\' first; elsewhere they are
 * compared as they are.
 */
#include "core/strings/names/FilePattern.h"

#include "core/containers/ExtPtrArraySb.h"
#include "core/strings/chars/CStrings.h"

StringBuffer filePatternHere(const char* pattern, bool isWindows) {
    StringBuffer here(pattern);
    if (!isWindows) return here;
    here.replaceCharAnsi('\\', '/');
    if (here.equals("*.*") || here.endsWith("/*.*")) here.shorten(2);
    return here;
}

bool matchesFilePattern(const char* path, const char* pattern, bool caseSensitive) {
    if (!kIsWindows) return wildcardMatch(path, pattern, caseSensitive);
    StringBuffer slashed(path);  // in an archive from elsewhere '\\' may be a letter of a name, which still is found
    slashed.replaceCharAnsi('\\', '/');
    return wildcardMatch(slashed.getString(), filePatternHere(pattern).getString(), caseSensitive);
}

bool matchesAnyFilePattern(const StringBuffer& name, const ExtPtrArraySb& patterns) {
    for (int i = 0; i < patterns.getSize(); ++i) {
        const char* const pattern = patterns.strAt(i);
        if (pattern && *pattern && matchesFilePattern(name.getString(), pattern, false)) return true;
    }
    return false;
}
