/*
 * Checks _zvFileList in two roles: adding up the sizes of a tree, and listing the entries of one
 * directory. The fixture builds a small tree with a hidden file, an empty directory and a link
 * back to the root. Sizing can be stopped by a callback or through a progress monitor.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <string>

#include "core/log/LogNull.h"
#include "core/progress/ProgressMonitor.h"
#include "objects/files/_zvFileList.h"
#include "support/TempDir.h"

namespace {

struct Stopper : _zvTreeSizeCb {
    bool _treeSize_cb(LogBase&) override { return false; }
};

struct Aborter : ProgressEvent {
    void pevAbortCheck(bool& abort) override { abort = true; }
};

class FileList : public testing::Test {
  protected:
    FileList() {
        dir.write("a.txt", "0123456789");
        dir.write(".hidden", "01234");
        for (const char* sub : {"z", "b"}) mkdir(dir.path(sub).c_str(), 0700);
        dir.write("b/b.txt", "0123456");
        EXPECT_EQ(symlink(dir.dir().c_str(), dir.path("b/loop").c_str()), 0);
    }
    // Returns bytes, files and directories as one text, so that a mismatch shows all three
    // numbers.
    std::string size(const std::string& root, bool recurse, const char* mustMatch = "") {
        FileMatchingSpec spec;
        spec.m_mustMatch.setFromUtf8(mustMatch);
        TreeSize size;
        EXPECT_TRUE(_zvFileList::treeSize(XString(root.c_str()), recurse, spec, size, nullptr, nullptr, log));
        return std::to_string(size.numBytes) + " " + std::to_string(size.numFiles) + " " + std::to_string(size.numDirs);
    }
    TempDir dir;
    LogNull log;
};

TEST_F(FileList, SizesTrees) {
    // 10 + 5 + 7 bytes in three files. The loop counts neither as a file nor as a directory and
    // isn't entered.
    EXPECT_EQ(size(dir.dir(), true), "22 3 2");
    EXPECT_EQ(size(dir.dir() + "/ ", false), "15 2 0");
    EXPECT_EQ(size(dir.dir() + "\\b", true), "7 1 0");
    // The pattern ignores case and leaves out the five hidden bytes, but directories are counted
    // whether they match or not.
    EXPECT_EQ(size(dir.dir(), true, "*.TXT"), "17 2 2");
    EXPECT_EQ(size(dir.path("missing"), true), "0 0 0");
}

TEST_F(FileList, StopsOnRequest) {
    const XString root(dir.dir().c_str());
    TreeSize size;
    Stopper stopper;
    EXPECT_FALSE(_zvFileList::treeSize(root, true, FileMatchingSpec(), size, &stopper, nullptr, log));
    // The root's two files were counted before the callback's false ended the walk, so b.txt is
    // missing from the sum.
    EXPECT_EQ(size.numFiles, 2u);
    Aborter aborter;
    ProgressMonitor monitor(&aborter, 1, 100, 0);
    EXPECT_FALSE(_zvFileList::treeSize(root, true, FileMatchingSpec(), size, nullptr, &monitor, log));
    EXPECT_TRUE(monitor.get_Aborted(log));
}

TEST_F(FileList, ListsOneDirectory) {
    _zvFileList list;
    list.put_AppendFromDirUtf8(dir.dir().c_str());
    ExtPtrArraySb found;
    // Makes the array delete the strings that the calls put into it.
    found.m_ownsObjects = true;
    // Directories aren't filtered by the pattern. Both calls add to the same array, which ends up
    // sorted as a whole: a.txt comes before b although it was found later.
    EXPECT_TRUE(list.getDirsInDirectory_3(XString("none"), found, log));
    EXPECT_TRUE(list.getFilesInDirectory_3(XString("*.t*"), found, log));
    ASSERT_EQ(found.getSize(), 3);
    EXPECT_EQ(found.strAt(0), dir.path("a.txt"));
    EXPECT_EQ(found.strAt(1), dir.path("b"));
    EXPECT_EQ(found.strAt(2), dir.path("z"));
    list.put_AppendFromDirUtf8(dir.path("missing").c_str());
    // A missing directory is a failure here, whereas treeSize reports success with zeros.
    EXPECT_FALSE(list.getFilesInDirectory_3(XString("*"), found, log));
}

}  // namespace
