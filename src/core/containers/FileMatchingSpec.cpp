/*
 * Decides by name which files and directories to leave out. The public texts are split into four
 * lists of patterns, and skipFile and skipDirectory pass their pair of lists to the same test,
 * which never looks at the texts.
 */
#include "core/containers/FileMatchingSpec.h"

#include "core/strings/names/FilePattern.h"

static void splitPatterns(const XString& text, ExtPtrArraySb& patterns) {
    // Emptied first, so that a rebuild replaces the old patterns instead of adding to them.
    patterns.removeAllSbs();
    text.getUtf8Sb().splitAndTrim(patterns, ';', true, true);
}

// An exclusion wins over a match: with "*.txt" wanted and "a*" unwanted, "b.txt" stays, while
// "a.txt" and "b.doc" are skipped. An empty mustMatch list wants every name. `deletes` changes
// only how the wanted patterns are read, not the unwanted ones.
static bool isSkipped(const StringBuffer& name, const ExtPtrArraySb& mustMatch, const ExtPtrArraySb& mustNotMatch,
                      bool deletes) {
    const bool isWanted = deletes ? zvMatchesAny(name, mustMatch, false) : matchesAnyFilePattern(name, mustMatch);
    return (mustMatch.getSize() > 0 && !isWanted) || matchesAnyFilePattern(name, mustNotMatch);
}

FileMatchingSpec::FileMatchingSpec() {
    m_mustMatchPatterns.m_ownsObjects = m_mustNotMatchPatterns.m_ownsObjects = true;
    m_mustMatchDirPatterns.m_ownsObjects = m_mustNotMatchDirPatterns.m_ownsObjects = true;
}

void FileMatchingSpec::rebuildMustMatchArrays() {
    splitPatterns(m_mustMatch, m_mustMatchPatterns);
    splitPatterns(m_mustNotMatch, m_mustNotMatchPatterns);
    splitPatterns(m_mustMatchDir, m_mustMatchDirPatterns);
    splitPatterns(m_mustNotMatchDir, m_mustNotMatchDirPatterns);
}

void FileMatchingSpec::copyFileMatchingSpec(const FileMatchingSpec& src) {
    m_mustMatch.copyFromX(src.m_mustMatch);
    m_mustNotMatch.copyFromX(src.m_mustNotMatch);
    m_mustMatchDir.copyFromX(src.m_mustMatchDir);
    m_mustNotMatchDir.copyFromX(src.m_mustNotMatchDir);
}

bool FileMatchingSpec::skipFile(const StringBuffer& name, bool deletes) const {
    return isSkipped(name, m_mustMatchPatterns, m_mustNotMatchPatterns, deletes);
}

bool FileMatchingSpec::skipDirectory(const StringBuffer& name, bool deletes) const {
    return isSkipped(name, m_mustMatchDirPatterns, m_mustNotMatchDirPatterns, deletes);
}
