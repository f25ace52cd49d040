#include <gtest/gtest.h>

#include "core/files/_zvFilePath.h"
#include "core/strings/XString.h"

namespace {

TEST(FilePath, TakesPathsApart) {
    static const struct {
        const char *path, *name, *directory, *up;
    } cases[] = {
        {"a/b/c.txt", "c.txt", "a/b/", "a/b/"},
        {"c.txt", "c.txt", "", "c.txt"},
        {"a/b/", "", "a/b/", "a/"},
        {"/x", "x", "/", "/"},
        {" a/b \n", "b \n", " a/", "a/"},
        {"", "", "", ""},
        {"/", "", "/", ""},
    };
    for (const auto& c : cases) {
        XString path(c.path), out;
        _zvFilePath::GetFinalFilenamePart(path, out);
        EXPECT_STREQ(c.name, out.getUtf8()) << c.path;
        _zvFilePath::RemoveFilenamePart(path);
        EXPECT_STREQ(c.directory, path.getUtf8()) << c.path;
        path.setFromUtf8(c.path);
        EXPECT_TRUE(_zvFilePath::UpOneDir(path));
        EXPECT_STREQ(c.up, path.getUtf8()) << c.path;
    }
}

TEST(FilePath, JoinsDirectoryAndRest) {
    static const struct {
        const char *dir, *rest, *withName, *withPath, *withRelative;
    } cases[] = {
        {"", "x/y.txt", "y.txt", "x/y.txt", "x/y.txt"},
        {"a/", "y.txt", "a/y.txt", "a/y.txt", "a/y.txt"},
        {" /base ", "../y", "/base/y", "/base/../y", "/base/../y"},
        {"/base/sub", "..", "/base/sub/..", "/base/", "/base/"},
        {"/base", ".", "/base/.", "/base", "/base"},
        {"", "..", "..", "", ""},
        {"/base", "/abs/z", "/base/z", "/base/abs/z", "/abs/z"},
    };
    for (const auto& c : cases) {
        XString dir(c.dir), rest(c.rest), out;
        _zvFilePath::CombineDirAndFilename(dir, rest, out);
        EXPECT_STREQ(c.withName, out.getUtf8());
        _zvFilePath::CombineDirAndFilepath(dir, rest, out);
        EXPECT_STREQ(c.withPath, out.getUtf8());
        _zvFilePath::CombineDirAndFilepathSkipAbs(dir, rest, dir);
        EXPECT_STREQ(c.withRelative, dir.getUtf8());
    }
    EXPECT_TRUE(_zvFilePath::IsAbsolutePath(" \\x"));
    EXPECT_FALSE(_zvFilePath::IsAbsolutePath("x/"));
    EXPECT_FALSE(_zvFilePath::IsAbsolutePath(nullptr));
}

TEST(FilePath, TellsWhatLeavesTheDirectory) {
    for (const char* inside : {"", "a", "a/../b", "./a/..", "/a//b", "..a/b..", "a\\..\\b", "..."}) {
        EXPECT_TRUE(_zvFilePath::staysBelow(inside)) << inside;
    }
    for (const char* outside : {"..", "../a", "a/../../b", "a/./../..", "/../a", "..\\a", "a\\..\\../b", "//.."}) {
        EXPECT_FALSE(_zvFilePath::staysBelow(outside)) << outside;
    }
}

}  // namespace
