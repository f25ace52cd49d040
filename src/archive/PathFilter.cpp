/*
 * Compares an entry's path with the wanted and the unwanted pattern; where both match, the
 * unwanted one wins.
 */
#include "archive/PathFilter.h"

#include <cstring>

#include "core/files/_zvFilePath.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/names/FilePattern.h"

bool PathFilter::matches(const XString& path, const XString& pattern) const {
    const char* const text = pattern.getUtf8();
    // The pattern "a.txt" also finds "docs/a.txt" by its last part.
    return matchesFilePattern(path.getUtf8(), text, m_caseSensitive) ||
           (!strpbrk(text, "*/\\") && wildcardMatch(_zvFilePath::finalPart(path.getUtf8()), text, m_caseSensitive));
}

bool PathFilter::excludeByMatch(const XString& path) const {
    return (!m_mustMatch.isEmpty() && !matches(path, m_mustMatch)) || isUnwanted(path);
}
