#include <gtest/gtest.h>
#include <sys/stat.h>

#include <regex>

#include "core/files/_zvFilePath.h"
#include "core/files/FileSys.h"
#include "core/log/LogNull.h"
#include "core/platform/Portable.h"
#include "core/strings/XString.h"
#include "support/TempDir.h"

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

TEST(TempNames, HaveStemAndExtensionOfTheBase) {
    TempDir dir;
    LogNull log;
    static const struct {
        const char *base, *pattern;
    } cases[] = {
        {"report.pdf", "report_[A-Z0-9]{4}\\.pdf"},
        {"", "x_[A-Z0-9]{4}\\.tmp"},
        {"README", "README_[A-Z0-9]{4}\\.tmp"},
        {"../a.b/c", "c_[A-Z0-9]{4}\\.tmp"},
    };
    for (const auto& c : cases) {
        XString out;
        EXPECT_TRUE(FileSys::GetTempFilename3(XString(c.base), XString(dir.dir().c_str()), out, log));
        EXPECT_TRUE(std::regex_match(out.getUtf8(), std::regex(dir.path(c.pattern)))) << out.getUtf8();
    }
}

TEST(TempNames, AFileWrittenIsItsOwnersAlone) {
    TempDir dir;
    XString a, b, folder(dir.dir().c_str());
    EXPECT_TRUE(FileSys::WriteTempFile(folder, XString("a"), "text", 4, a, nullptr));
    EXPECT_TRUE(FileSys::WriteTempFile(folder, XString("a"), nullptr, 0, b, nullptr));
    EXPECT_EQ("text", TempDir::read(a.getUtf8()));
    EXPECT_FALSE(a.equalsX(b));
    struct stat st;
    ASSERT_EQ(0, stat(a.getUtf8(), &st));
    EXPECT_TRUE(kIsWindows || (st.st_mode & 0777) == 0600);
    EXPECT_FALSE(FileSys::WriteTempFile(XString("/no/such/folder"), XString("a"), "text", 4, a, nullptr));
    EXPECT_TRUE(a.isEmpty());
}

}  // namespace
