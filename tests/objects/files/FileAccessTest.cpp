/*
 * Checks ClsFileAccess on real files. One group of its calls works on the single file the object
 * holds open, where reads, writes and seeks share a position. Another takes paths and needs no
 * open file. The tests prepare and inspect files through TempDir, so that the object's answers are
 * compared with what is really on disk.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <string>

#include "core/platform/Portable.h"
#include "objects/ClsBinData.h"
#include "objects/ClsDateTime.h"
#include "objects/files/ClsFileAccess.h"
#include "support/Hex.h"
#include "support/Skip.h"
#include "support/TempDir.h"
#include "support/Texts.h"

namespace {

using X = XString;

// Members are destroyed in reverse order, so the file object goes before the directory its file
// lies in.
class FileAccessObject : public testing::Test {
  protected:
    X path(const std::string& name) const { return X(dir.path(name).c_str()); }
    // Expects success even if fewer than n bytes are left, so callers compare the text to see how
    // much came.
    std::string read(int n) {
        DataBuffer out;
        EXPECT_TRUE(file.FileRead(n, out));
        return stringOf(out);
    }
    bool write(const std::string& text) {
        DataBuffer bytes;
        bytes.append(text.data(), static_cast<unsigned int>(text.size()));
        return file.FileWrite(bytes);
    }
    std::string log() const { return lastErrorText(file); }
    TempDir dir;
    ClsFileAccess file;
};

TEST_F(FileAccessObject, TellsWhyAnOpenFailed) {
    // The successful open stands last to show that it clears the code and message of the failure
    // before it.
    static const struct {
        const char* path;
        int code;
        const char* message;
    } cases[] = {
        {"missing", 2, "File not found."},
#ifndef _WIN32
        {"f/x", 13, "A component used as a directory in pathname is not, in fact, a directory."},
#endif
        {"f", 0, "Success."},
    };
    dir.write("f", "");
    for (const auto& c : cases) {
        EXPECT_EQ(file.OpenForRead(path(c.path)), c.code == 0);
        X message;
        file.get_FileOpenErrorMsg(message);
        EXPECT_EQ(file.get_FileOpenError(), c.code);
        EXPECT_STREQ(message.getUtf8(), c.message);
    }
    // The loop has left f open. A failing open closes the earlier file too, which the reads below
    // rely on.
    EXPECT_FALSE(file.FileOpen(path("f"), 0, 0, 0, 0));
    DataBuffer out;
    EXPECT_FALSE(file.FileRead(1, out));  // the file that was open is closed
    // Reading zero bytes succeeds even with no file open.
    EXPECT_TRUE(file.FileRead(0, out));
    EXPECT_FALSE(write("x"));
    EXPECT_NE(log().find("File not open"), std::string::npos);
}

TEST_F(FileAccessObject, ReadsAndWritesInTurn) {
    dir.write("f", "0123456789");
    ASSERT_TRUE(file.OpenForReadWrite(path("f")));
    // Reading and writing move the same position: after three bytes read, "ab" replaces bytes 3
    // and 4, and the next read starts at 5.
    EXPECT_EQ(read(3), "012");
    EXPECT_TRUE(write("ab"));
    EXPECT_EQ(TempDir::read(dir.path("f")), "012ab56789");  // nothing waits for the close
    EXPECT_EQ(read(2), "56");
    EXPECT_FALSE(file.get_EndOfFile());
    EXPECT_EQ(read(-1), "789");
    EXPECT_TRUE(file.get_EndOfFile());
    // Origin 2 counts from the end and 1 from the current position: 10 - 4 = 6, then 6 + 1 = 7,
    // which leaves "789".
    EXPECT_TRUE(file.FileSeek(-4, 2));
    EXPECT_TRUE(file.FileSeek(1, 1));
    EXPECT_EQ(read(9), "789");
    // The unknown origin 7 counts from the start, so the file is cut behind "012ab".
    EXPECT_TRUE(file.FileSeek(5, 7));
    EXPECT_TRUE(file.Truncate());
    ClsBinData data;
    data.m_data.appendStr("vwxyz");
    // A count of 0 means all that follows the offset, here "xyz". The offset -1 is taken as 0 and
    // yields "v", while an offset of 5 is already behind the five bytes and fails.
    EXPECT_TRUE(file.FileWriteBd(data, 2, 0));
    EXPECT_TRUE(file.FileWriteBd(data, -1, 1));
    EXPECT_FALSE(file.FileWriteBd(data, 5, 1));
    file.FileClose();
    EXPECT_EQ(TempDir::read(dir.path("f")), "012abxyzv");

    ASSERT_TRUE(file.OpenForAppend(path("f")));
    // A file opened for appending is read from its start, yet the writes after this read still go
    // to the end, at byte 9.
    EXPECT_EQ(read(1), "0");
    EXPECT_TRUE(file.AppendUnicodeBOM());
    EXPECT_TRUE(file.AppendText(X("\xC3\xA4"), X("utf-16le")));
    EXPECT_EQ(TempDir::read(dir.path("f")).substr(9), std::string("\xFF\xFE\xE4\0", 4));
}

TEST_F(FileAccessObject, ReportsAFullDisk) {
    // This Linux device can be opened, but writing to it fails for lack of space, so the error has
    // to be noticed at the write or close.
    ASSERT_TRUE(file.OpenForWrite(X("/dev/full")));
    EXPECT_FALSE(write("x"));
    EXPECT_FALSE(file.WriteEntireTextFile(X("/dev/full"), X("x"), X("utf-8"), false));
    dir.write("f", "text");
    EXPECT_FALSE(file.FileCopy(path("f"), X("/dev/full"), false));
}

TEST_F(FileAccessObject, ReadsBlocks) {
    dir.write("f", std::string(2500, 'x'));
    ASSERT_TRUE(file.OpenForRead(path("f")));
    // The last block may be short: 2500 bytes make three blocks of 1000. A block size of 0 gives
    // -1 instead of a division by zero.
    EXPECT_EQ(file.GetNumBlocks(1000), 3);
    EXPECT_EQ(file.GetNumBlocks(0), -1);
    ClsBinData block;
    block.m_data.appendStr("old");
    // Blocks count from 0, so block 2 starts at byte 2000 and holds 500 bytes. The size also shows
    // that "old" was replaced, not added to.
    EXPECT_TRUE(file.ReadBlockBd(2, 1000, block));
    EXPECT_EQ(block.m_data.getSize(), 500u);
    EXPECT_FALSE(file.ReadBlockBd(3, 1000, block));
    EXPECT_NE(log().find("Position beyond end of file."), std::string::npos);
    // The start must be computed in 64 bits. Cut to 32 bits this product would be 1, a position
    // inside the file.
    EXPECT_FALSE(file.ReadBlockBd(INT32_MAX, INT32_MAX, block));
}

TEST_F(FileAccessObject, CopiesComparesAndDeletes) {
    // The files have the same size and differ in their last byte alone, so a comparison has to
    // read them to the end.
    dir.write("a", std::string(100000, 'x') + "1");
    dir.write("b", std::string(100000, 'x') + "2");
    EXPECT_FALSE(file.FileContentsEqual(path("a"), path("b")));
    // The last argument forbids replacing a file that exists.
    EXPECT_FALSE(file.FileCopy(path("a"), path("b"), true));
    EXPECT_TRUE(file.FileCopy(path("a"), path("b"), false));
    EXPECT_TRUE(file.FileContentsEqual(path("a"), path("b")));
    // Copying a file onto itself succeeds and must not empty it, as the size checked below shows.
    EXPECT_TRUE(file.FileCopy(path("a"), path("a"), false));
    EXPECT_FALSE(file.FileCopy(path("."), path("a"), false));
    // A plain file in the way is an error, but a directory that is already there counts as
    // success.
    EXPECT_FALSE(file.DirCreate(path("a")));
    EXPECT_FALSE(file.DirEnsureExists(path("a")));
    EXPECT_TRUE(file.DirCreate(path(".")));
    EXPECT_EQ(file.FileSize64(path("a")), 100001);

    // The last component is taken as a file name, so just the directories before it are made. A
    // backslash separates components as well.
    EXPECT_TRUE(file.DirAutoCreate(path("t\\u/v/file")));
    EXPECT_EQ(file.FileType(path("t/u/v")), 2);
    EXPECT_FALSE(file.DirDelete(path("t")));
    EXPECT_TRUE(file.TreeDelete(path("t")));
    EXPECT_TRUE(file.FileExists(path("b")));
    EXPECT_FALSE(file.FileExists(path("t")));

    skipOnWindows("Wine makes no links.");
    EXPECT_TRUE(file.SymlinkCreate(X("a"), path("link")));
    X out;
    EXPECT_TRUE(file.SymlinkTarget(path("link"), out));
    EXPECT_STREQ(out.getUtf8(), "a");
    // A failed call empties the output, so the target read before can't be mistaken for this
    // file's.
    EXPECT_FALSE(file.SymlinkTarget(path("a"), out));
    EXPECT_TRUE(out.isEmpty());
    EXPECT_EQ(file.FileType(path("link")), 1);
    EXPECT_TRUE(file.FileDelete(path("a")));
    EXPECT_TRUE(file.DirCreate(path("empty")));
    EXPECT_TRUE(file.FileDelete(path("empty")));
    // FileType follows links. With its target deleted, the link counts as nothing there, though
    // the link itself remains.
    EXPECT_EQ(file.FileType(path("link")), 0);
    EXPECT_EQ(file.FileExists3(path("link")), 0);
}

TEST_F(FileAccessObject, SetsAndReadsTimes) {
    dir.write("f", "");
    ClsDateTime create, access, modified;
    access.SetFromUnixTime64(false, 1000000000);
    // This time lies beyond 32 bits, signed or unsigned, so a narrowed value would show.
    modified.SetFromUnixTime64(false, 5000000000);
    EXPECT_TRUE(file.SetFileTimes(path("f"), create, access, modified));
    // Only 1 selects the access time; 0, 2 and the odd value 5 all give the modification time
    // here.
    for (int which : {0, 1, 2, 5}) {
        // Under Wine a file's access time becomes now when an open handle is asked for the file's status.
        if (kIsWindows && which == 1) continue;
        ClsDateTime* time = file.GetFileTime(path("f"), which);
        ASSERT_TRUE(time);
        EXPECT_EQ(time->GetAsUnixTime64(false), which == 1 ? 1000000000 : 5000000000) << which;
        // The caller owns the returned object and has to release it.
        time->deleteSelf();
    }
    EXPECT_EQ(file.GetLastModified(path("missing")), nullptr);
}

TEST_F(FileAccessObject, TakesPathsApart) {
    // Only the last dot of the name counts, and dots in directories don't. A name without a dot is
    // its own extension as well as its own stem.
    static const struct {
        const char *path, *dir, *name, *extension, *stem;
    } cases[] = {
        {"a/b/file.tar.gz", "a/b/", "file.tar.gz", ".gz", "file.tar"},
        {"a.d/README", "a.d/", "README", "README", "README"},
        {"", "", "", "", ""},
    };
    for (const auto& c : cases) {
        const X whole(c.path);
        X out;
        EXPECT_TRUE(file.GetDirectoryName(whole, out));
        EXPECT_STREQ(out.getUtf8(), c.dir);
        EXPECT_TRUE(file.GetFileName(whole, out));
        EXPECT_STREQ(out.getUtf8(), c.name);
        EXPECT_TRUE(file.GetExtension(whole, out));
        EXPECT_STREQ(out.getUtf8(), c.extension);
        EXPECT_TRUE(file.GetFileNameWithoutExtension(whole, out));
        EXPECT_STREQ(out.getUtf8(), c.stem);
    }
}

TEST_F(FileAccessObject, KeepsAFileWhenItsTextCannotBeWritten) {
    dir.write("f", "old");
    // ISO 8859-2 has no such character. The conversion must fail before the file is opened for
    // writing, or the old text would be lost.
    EXPECT_FALSE(file.WriteEntireTextFile(path("f"), X("\xE4\xB8\xAD"), X("iso-8859-2"), false));
    EXPECT_EQ(TempDir::read(dir.path("f")), "old");
    EXPECT_TRUE(file.WriteEntireTextFile(path("f"), X("a"), X("utf-16"), true));
    EXPECT_EQ(TempDir::read(dir.path("f")), std::string("\xFF\xFE"
                                                        "a\0",
                                                        4));
    X out;
    // Reading drops the byte order mark that the hex form below still shows.
    EXPECT_TRUE(file.ReadEntireTextFile(path("f"), X("utf-16"), out));
    EXPECT_STREQ(out.getUtf8(), "a");
    EXPECT_TRUE(file.ReadBinaryToEncoded(path("f"), X("hex"), out));
    EXPECT_STREQ(out.getUtf8(), "FFFE6100");
}

// As `find -print0` writes them.
TEST_F(FileAccessObject, ZeroBytesMakeNoOtherText) {
    // The two zero bytes are dropped, and the umlaut behind them shows that the text is still
    // decoded to its end in the given charset.
    const std::pair<const char*, const char*> umlauts[] = {
        {"utf-8", "\xC3\xBC"}, {"utf-8-verify", "\xC3\xBC"}, {"windows-1252", "\xFC"}};
    for (const auto& [charset, umlaut] : umlauts) {
        dir.write("f", std::string("hello\0world\0", 12) + umlaut);
        X out;
        EXPECT_TRUE(file.ReadEntireTextFile(path("f"), X(charset), out));
        EXPECT_STREQ(out.getUtf8(), "helloworld\xC3\xBC");
    }
}

}  // namespace
