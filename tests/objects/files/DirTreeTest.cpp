/*
 * Runs ClsDirTree over real temporary directories and checks the order of its entries, their paths
 * and their sizes. BeginIterate moves to the first entry, the getters describe the current one,
 * and AdvancePosition goes on until it returns false. The walk helper follows that protocol and
 * compares the tree's answers with stat.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <string>

#include "core/files/FileSys.h"
#include "core/files/ZelvaneHandle.h"
#include "core/platform/Portable.h"
#include "core/strings/XString.h"
#include "objects/files/ClsDirTree.h"
#include "support/TempDir.h"

namespace {

// The relative paths in the order met, directories with a slash behind them.
std::string walk(ClsDirTree& tree) {
    std::string all;
    XString path, full;
    for (bool more = tree.BeginIterate(); more; more = tree.AdvancePosition()) {
        tree.get_RelativePath(path);
        tree.get_FullPath(full);
        struct stat st;
        // The full path must lead to an existing file, whatever base directory and separators it
        // was built from.
        EXPECT_EQ(stat(full.getUtf8(), &st), 0);
        EXPECT_EQ(tree.get_FileSize64(), st.st_size);
        all += std::string(path.getUtf8()) + (tree.get_IsDirectory() ? "/ " : " ");
    }
    EXPECT_TRUE(tree.get_DoneIterating());
    return all;
}

TEST(DirTree, WalksLevelByLevel) {
    const TempDir dir;
    ClsDirTree tree;
    EXPECT_TRUE(tree.get_DoneIterating());
    tree.put_BaseDir(XString((dir.dir() + "/.").c_str()));
    EXPECT_EQ(walk(tree), "");

    const std::string d = kIsWindows ? "d" : "d ";  // there a blank at the end is no part of a name
    for (const char* sub : {"", "/e"}) mkdir(dir.path(d + sub).c_str(), 0700);
    for (const char* file : {"/g", "/e/.h"}) dir.write(d + file, "x");
    // The link leads back to the base directory, so following it would never end. It is missing
    // from the expected text because the walk neither lists nor enters it.
    EXPECT_EQ(symlink(dir.dir().c_str(), dir.path("loop").c_str()), 0);
    const std::string all = walk(tree), top = d + "/ ", g = d + "/g ", e = d + "/e/ ", h = d + "/e/.h ";
    // The file system decides whether g or e comes first within d, so both orders pass. The file
    // .h lies one level deeper and must be last.
    EXPECT_TRUE(all == top + g + e + h || all == top + e + g + h) << all;
    tree.put_Recurse(false);
    EXPECT_EQ(walk(tree), top);

    // No entry is current once the walk has ended: the text getters empty their output and the
    // size is 0.
    XString text("old");
    tree.get_FullPath(text);
    EXPECT_TRUE(text.isEmpty());
    tree.get_FileSizeStr(text);
    EXPECT_TRUE(text.isEmpty());
    EXPECT_EQ(tree.get_FileSize64(), 0);
    tree.put_BaseDir(XString(dir.path("missing").c_str()));
    EXPECT_FALSE(tree.BeginIterate());
}

// Names of other systems, which aren't UTF-8.
TEST(DirTree, ItsPathsLeadToTheFiles) {
    if (kIsWindows) return;
    const TempDir dir;
    // The folder name mixes a valid UTF-8 character with the lone byte FC, which is invalid in
    // UTF-8.
    const std::string folder = "\xC3\xBC-\xFC", name = folder + "/latin\xE4.txt";
    ASSERT_EQ(mkdir(dir.path(folder).c_str(), 0700), 0);
    dir.write(name, "x");
    ClsDirTree tree;
    XString path, relative, wide;
    tree.put_BaseDir(XString(dir.dir().c_str()));
    ASSERT_TRUE(tree.BeginIterate());
    tree.get_FullPath(path);
    tree.put_BaseDir(path);
    ASSERT_TRUE(tree.BeginIterate());
    tree.get_FullPath(path);
    tree.get_RelativePath(relative);
    // The invalid byte E4 appears as the private character U+EFE4, so it can be turned back into
    // the same byte when the path is used.
    EXPECT_STREQ(relative.getUtf8(), "latin\xEE\xBF\xA4.txt");
    ASSERT_TRUE(wide.setFromUtf16_xe(path.getUtf16_xe()));  // as applications pass it
    StringBuffer content;
    EXPECT_TRUE(content.loadFromFile(wide, nullptr));
    EXPECT_STREQ(content.getString(), "x");
}

TEST(DirTree, TellsLargeSizes) {
    const TempDir dir;
    ZelvaneHandle big;
    int code;
    ASSERT_TRUE(FileSys::OpenForWrite3(big, XString(dir.path("big").c_str()), code, nullptr));
    // A length above 2147483647 is needed here, and truncate sets it without 3 GB being written.
    ASSERT_TRUE(big.truncate(3000000000, nullptr));
    ASSERT_TRUE(big.closeHandle());
    ClsDirTree tree;
    tree.put_BaseDir(XString(dir.dir().c_str()));
    ASSERT_TRUE(tree.BeginIterate());
    XString text;
    tree.get_FileSizeStr(text);
    EXPECT_STREQ(text.getUtf8(), "3000000000");
    // A size that doesn't fit 32 bits is told as 0, not as a wrapped number.
    EXPECT_EQ(tree.get_FileSize32(), 0);
    tree.put_BaseDir(XString("/"));  // counts from the next start on
    tree.get_RelativePath(text);
    EXPECT_STREQ(text.getUtf8(), "big");
}

}  // namespace
