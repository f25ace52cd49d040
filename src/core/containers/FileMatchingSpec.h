#pragma once

#include "core/containers/ExtPtrArraySb.h"
#include "core/strings/XString.h"

// Which files and directories an operation on a tree visits. Each text is a list of patterns separated by ";", in which
// "*" stands for any run of characters and case doesn't count. They take effect with rebuildMustMatchArrays.
class FileMatchingSpec {
  public:
    FileMatchingSpec();
    virtual ~FileMatchingSpec() = default;

    FileMatchingSpec(const FileMatchingSpec&) = delete;
    FileMatchingSpec& operator=(const FileMatchingSpec&) = delete;

    void rebuildMustMatchArrays();
    // The texts only: the copy's patterns stay as they are until they are rebuilt.
    void copyFileMatchingSpec(const FileMatchingSpec& src);

    // By the last part of the path. A list that holds nothing but empty patterns, as ";" makes, lets no name through.
    // Where files are deleted, those that must match "*.*" have a dot on Windows, too.
    bool skipFile(const StringBuffer& name, bool deletes = false) const;
    bool skipDirectory(const StringBuffer& name, bool deletes = false) const;

    XString m_mustMatch;
    XString m_mustNotMatch;
    XString m_mustMatchDir;
    XString m_mustNotMatchDir;
    bool m_createAllLocalDirs = true;  // kept here for tree downloads

  private:
    ExtPtrArraySb m_mustMatchPatterns;
    ExtPtrArraySb m_mustNotMatchPatterns;
    ExtPtrArraySb m_mustMatchDirPatterns;
    ExtPtrArraySb m_mustNotMatchDirPatterns;
};
