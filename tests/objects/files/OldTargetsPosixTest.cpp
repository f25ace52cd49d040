// What becomes of a file that a call is to replace.
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <functional>

#include "archive/tar/ClsTar.h"
#include "codec/gzip/ClsGzip.h"
#include "core/files/FileSys.h"
#include "objects/ClsCharset.h"
#include "objects/csv/ClsCsv.h"
#include "objects/files/ClsFileAccess.h"
#include "support/FullDiskPosix.h"
#include "support/TempDir.h"
#include "support/Umask.h"

namespace {

// Gives the tests a source, a target path and one object of each class that writes files. The
// directory is declared first because the source is written into it while the members are
// initialized.
class OldTargets : public testing::Test {
  protected:
    // The objects from createNewCls are held by plain pointers, so they are released by hand.
    ~OldTargets() override {
        tar->deleteSelf();
        gzip->deleteSelf();
        charset->deleteSelf();
    }
    XString path(const char* name) const { return XString(dir.path(name).c_str()); }
    // Counts the directory's entries, which reveals a temporary file left behind.
    auto numFiles() const { return std::distance(std::filesystem::directory_iterator(dir.dir()), {}); }

    const TempDir dir;
    const std::string content = std::string(200000, 'n');
    // The name p1.x lets the same file serve as the only part when ReassembleFile looks for prefix
    // p and extension x.
    const XString in{dir.write("p1.x", content).c_str()}, out = path("out");
    ClsFileAccess file;
    ClsCsv csv;
    ClsTar* const tar = ClsTar::createNewCls();
    ClsGzip* const gzip = ClsGzip::createNewCls();
    ClsCharset* const charset = ClsCharset::createNewCls();
};

TEST_F(OldTargets, StayWholeWhenTheDiskFillsUp) {
    ASSERT_TRUE(gzip->CompressFile(in, path("gz"), nullptr));
    tar->AddFile(in);
    // Each call replaces out with something that holds the content of in and tells whether it
    // succeeded, so one loop can check them all.
    const std::function<bool()> calls[] = {
        [&] { return file.FileCopy(in, out, false); },
        [&] { return file.ReassembleFile(path("."), XString("p"), XString("x"), out); },
        [&] { return csv.LoadFromString(XString(content.c_str())) && csv.SaveFile(out); },
        [&] { return charset->ConvertFileNoPreamble(in, out); },
        [&] { return FileSys::writePrivateFile(out, content.data(), content.size(), nullptr); },
        [&] { return tar->CreateDeb(in, in, out); },
        [&] { return tar->WriteTar(out, nullptr); },
        [&] { return gzip->UncompressFile(path("gz"), out, nullptr); },
    };
    for (const auto& call : calls) {
        SCOPED_TRACE(&call - calls);
        // An unusual mode, so that a target made anew with default permissions would be noticed.
        chmod(dir.write("out", "old").c_str(), 0654);
        // The temporary FullDisk lives until the end of this full expression, so the disk is full
        // during the call and no longer at the next line.
        EXPECT_FALSE((FullDisk(), call()));
        EXPECT_TRUE(TempDir::read(out.getUtf8()) == "old");
        // These are the source, the gz file and the target; a fourth would be a leftover of the
        // failed call.
        EXPECT_EQ(numFiles(), 3);

        EXPECT_TRUE(call());
        // Searches for the content instead of comparing, since the archives put headers around it.
        EXPECT_NE(TempDir::read(out.getUtf8()).find(content), std::string::npos);
        struct stat st;
        ASSERT_EQ(stat(out.getUtf8(), &st), 0);
        EXPECT_EQ(st.st_mode & 0777, 0654u);
        EXPECT_EQ(numFiles(), 3);
    }
}

TEST_F(OldTargets, ATextIsReplacedAsAWhole) {
    const std::string old = "old" + std::string(900, 'o');
    dir.write("out", old);
    const XString longer(std::string(500, 'x').c_str());
    // The new text is longer than the old, so writing it in place could destroy the file before
    // the lack of space shows.
    EXPECT_EQ((FullDisk(), file.ReplaceStrings(out, XString("utf-8"), XString("old"), longer)), -1);
    EXPECT_TRUE(TempDir::read(out.getUtf8()) == old);
}

TEST_F(OldTargets, NoHalfCopyStays) {
    EXPECT_FALSE((FullDisk(), file.FileCopy(in, out, false)));
    // There was no target before, so the source alone may remain.
    EXPECT_EQ(numFiles(), 1);
}

TEST_F(OldTargets, StayWholeWhenTheInputIsDamaged) {
    ASSERT_TRUE(gzip->CompressFile(in, path("gz"), nullptr));
    // The stream now ends early, which may show only after some output has been unpacked.
    std::filesystem::resize_file(dir.path("gz"), 100);
    dir.write("out", "old");
    EXPECT_FALSE(gzip->UncompressFile(path("gz"), out, nullptr));
    EXPECT_TRUE(TempDir::read(out.getUtf8()) == "old");
}

TEST_F(OldTargets, ANewCopyIsAsPrivateAsItsSource) {
    // Fixes the umask, so that the modes expected below don't depend on the caller's environment.
    const Umask usual(022);
    for (const mode_t mode : {0600, 0751, 0444, 0400}) {
        struct stat st;
        ASSERT_EQ(chmod(in.getUtf8(), mode), 0);
        ASSERT_TRUE(file.FileCopy(in, out, true));
        ASSERT_EQ(stat(out.getUtf8(), &st), 0);
        // The copy takes the source's permissions and adds writing for the owner: 0444 becomes
        // 0644 and 0400 becomes 0600.
        EXPECT_EQ(st.st_mode & 0777, mode | 0200);
        EXPECT_TRUE(TempDir::read(out.getUtf8()) == content);
        // The copy above refuses an existing target, so the next mode needs a free name.
        unlink(out.getUtf8());
    }
}

TEST_F(OldTargets, ACopyGoesThroughLinks) {
    // Both functions take the same arguments. Through a symbolic or a hard link, the new content
    // must arrive in the other file; renaming a finished copy over out would cut the link instead.
    for (const auto makeLink : {symlink, link}) {
        const std::string other = dir.write("other", "old");
        ASSERT_EQ(makeLink(other.c_str(), out.getUtf8()), 0);
        EXPECT_TRUE(file.FileCopy(in, out, false));
        EXPECT_TRUE(TempDir::read(other) == content);
        unlink(out.getUtf8());
    }
}

TEST_F(OldTargets, AnArchiveHoldsNeitherItselfNorTheOldOne) {
    dir.write("out", "old");
    // The target lies inside the directory being archived, so the archive could pick up its old
    // version or its own unfinished output.
    tar->AddDirRoot(XString(dir.dir().c_str()));
    ASSERT_TRUE(tar->WriteTar(out, nullptr));
    tar->put_UntarFromDir(path("unpacked"));
    // The source is the one file unpacked.
    EXPECT_EQ(tar->Untar(out, nullptr), 1);
}

}  // namespace
