#pragma once

#include "core/strings/XString.h"

// Which entries an archive gets, or gives. An empty pattern lets all through. In one that has a "*", this stands for
// any characters; one that is a mere name matches files of that name in every directory.
class PathFilter {
  public:
    bool excludeByMatch(const XString& path) const;
    bool isUnwanted(const XString& path) const { return !m_mustNotMatch.isEmpty() && matches(path, m_mustNotMatch); }

    XString m_mustMatch;
    XString m_mustNotMatch;
    bool m_caseSensitive = false;

  private:
    bool matches(const XString& path, const XString& pattern) const;
};
