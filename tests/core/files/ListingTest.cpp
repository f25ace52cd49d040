#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <string>

#include "core/containers/ExtPtrArrayXs.h"
#include "core/containers/FileMatchingSpec.h"
#include "core/files/_zvFileIterator.h"
#include "core/files/_zvFileList2.h"
#include "core/files/DirAutoCreate.h"
#include "core/files/FileSys.h"
#include "core/files/zvFileInfo.h"
#include "core/log/LogNull.h"
#include "support/Skip.h"
#include "support/TempDir.h"

namespace {

class Listing : public testing::Test {
  protected:
    void SetUp() override {
        outside = temp.path("outside");
        tree = temp.path("tree");
        ASSERT_TRUE(DirAutoCreate::ensureDirUtf8((tree + "\\sub/deeper").c_str(), log));
        mkdir(outside.c_str(), 0777);
        temp.write("outside/precious", "x");
        for (const char* name : {"tree/a.txt", "tree/README", "tree/.hidden", "tree/sub/b.txt", "tree/sub/deeper/c.txt",
                                 "tree/\xEF\xBB\xBFmark"})
            temp.write(name, "x");
        ASSERT_EQ(symlink(outside.c_str(), temp.path("tree/sub/link").c_str()), 0);
    }
    std::string list(_zvFileList2& files) {
        std::string all;
        XString name;
        for (files.reset(); files.hasMoreFiles(); files.advanceFileListPosition()) {
            files.getRelativeFilenameUtf8(name);
            all += std::string(files.isDirectory() ? "d:" : "") + name.getUtf8() + " ";
        }
        return all;
    }
    LogNull log;
    TempDir temp;
    std::string tree, outside;
    FileMatchingSpec spec;
    ExtPtrArrayXs none;
};

TEST_F(Listing, LevelByLevelWithoutLinks) {
    _zvFileList2 files;
    files.setBaseDir(XString(tree.c_str()));
    files.put_Recurse(true);
    files.setPatternUtf8("*.txt");
    ASSERT_TRUE(files.addFiles(spec, none, log));
    std::string all = list(files);
    EXPECT_TRUE(all == "a.txt d:sub sub/b.txt d:sub/deeper sub/deeper/c.txt " ||
                all == "d:sub a.txt sub/b.txt d:sub/deeper sub/deeper/c.txt " ||
                all == "a.txt d:sub d:sub/deeper sub/b.txt sub/deeper/c.txt " ||
                all == "d:sub a.txt d:sub/deeper sub/b.txt sub/deeper/c.txt ")
        << all;

    _zvFileList2 visible;
    visible.setBaseDir(XString(tree.c_str()));
    visible.put_IncludeHidden(false);
    ASSERT_TRUE(visible.addFiles(spec, none, log));
    EXPECT_EQ(list(visible), "a.txt ");  // README has no dot
}

TEST_F(Listing, DeletingATreeNeverLeavesIt) {
    EXPECT_FALSE(FileSys::deleteTreeUtf8((tree + "/*").c_str(), spec, log));
    EXPECT_FALSE(FileSys::deleteTreeUtf8(tree.c_str(), spec, log));  // the link keeps its directory
    EXPECT_EQ(TempDir::read(temp.path("outside/precious")), "x");
    EXPECT_NE(access(temp.path("tree/.hidden").c_str(), F_OK), 0);
    skipOnWindows("Wine can't remove a link to a directory.");
    unlink(temp.path("tree/sub/link").c_str());
    EXPECT_TRUE(FileSys::deleteTreeUtf8(tree.c_str(), spec, log));
    EXPECT_NE(access(tree.c_str(), F_OK), 0);
}

TEST_F(Listing, ABackslashInANameLeadsNowhere) {
    skipOnWindows("It separates names there.");
    const std::string name = temp.write("tree/..\\outside\\precious", "y"), twin = temp.path("tree/a\\b");
    EXPECT_TRUE(FileSys::deleteFileUtf8(name.c_str(), &log));
    EXPECT_NE(access(name.c_str(), F_OK), 0);
    temp.write("tree/..\\outside\\precious", "y");
    mkdir(twin.c_str(), 0777);
    mkdir(temp.path("tree/a").c_str(), 0777);
    unlink(temp.path("tree/sub/link").c_str());
    EXPECT_TRUE(FileSys::deleteTreeUtf8(tree.c_str(), spec, log));
    EXPECT_EQ(TempDir::read(temp.path("outside/precious")), "x");
}

TEST_F(Listing, CreatesMissingLevelsAndRecordsThem) {
    ExtPtrArraySb created;
    created.m_ownsObjects = true;
    StringBuffer dir;
    std::string file = temp.path("n1/n2/file");
    ASSERT_TRUE(DirAutoCreate::ensureFileUtf8_2(file.c_str(), dir, &created, log));
    ASSERT_EQ(created.getSize(), 2);
    EXPECT_EQ(created.strAt(1), temp.path("n1/n2") + "D");
    EXPECT_STREQ(dir.getString(), temp.path("n1/n2").c_str());
    EXPECT_FALSE(DirAutoCreate::ensureDirUtf8(temp.path("tree/a.txt/x").c_str(), log));
}

TEST_F(Listing, InformationOfOneEntry) {
    zvFileInfo info;
    EXPECT_FALSE(info.loadFileInfoUtf8(temp.path("nothing").c_str(), &log));
    EXPECT_TRUE(info.m_notFound);
    ASSERT_TRUE(info.loadFileInfoUtf8(tree.c_str(), &log));
    EXPECT_TRUE(info.m_isDirectory);
    EXPECT_EQ(info.m_size, 0);
    ASSERT_TRUE(info.loadFileInfoUtf8(temp.path("tree/a.txt").c_str(), &log));
    EXPECT_EQ(info.m_size, 1);

    _zvFileIterator it;
    ASSERT_TRUE(it.openDirectory(XString(outside.c_str()), log));
    int files = 0;
    for (; !it.noMoreDirEntries(); it.advanceToNext(log)) files += !it.isDirectory();
    EXPECT_EQ(files, 1);
}

}  // namespace
