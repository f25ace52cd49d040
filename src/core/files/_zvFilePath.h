#pragma once

#include <cstddef>

class LogBase;
class StringBuffer;
class XString;

// Paths as text: taken apart and put together without a look at the disk, but for the last three. The separator is '/'.
// On Windows '\' is one, too, and a path may begin with a drive or a share. `out` is replaced, and may be one of the
// arguments.
class _zvFilePath {
  public:
    virtual ~_zvFilePath() = default;

    static bool isSeparator(char c);
    // Of what stands before the first name: separators, and on Windows "C:/" or "//server/share/".
    static size_t rootLength(const char* path);
    static const char* finalPart(const char* path);  // what follows the last separator, inside the path
    static void GetFinalFilenamePart(const XString& path, XString& out);
    static void RemoveFilenamePart(XString& path);  // keeps that separator
    static bool UpOneDir(XString& path);            // a/b/c and a/b/ become a/b/ and a/
    static void AbsoluteToRelative(XString& path);
    static bool IsAbsolutePath(const char* path);  // '\' counts, too

    // Both as they are, with one separator between. Here `out` is none of them.
    static void join(const char* dir, const char* name, StringBuffer& out);
    // Drops what directories the name has.
    static void CombineDirAndFilename(const XString& dir, const XString& name, XString& out);
    // Always appends, also an absolute path. ".." within a longer path stays: a name that comes from outside, as in an
    // archive or a mail, has to pass staysBelow first.
    static void CombineDirAndFilepath(const XString& dir, const XString& relPath, XString& out);
    static void CombineDirAndFilepathSkipAbs(const XString& dir, const XString& path, XString& out);
    // False when a path that is appended to a directory would lead out of it. Both separators count.
    static bool staysBelow(const char* relPath);

    // Absolute, without links, "." and ".."; the path as it is when it can't be resolved. The second tells which.
    static void GetFullPathname(const XString& path, XString& out);
    static bool getFullPathname_x(const XString& path, XString& out);
    static void buildLongPath(const XString& path, XString& out, LogBase* log);  // has a long form only on Windows
};
