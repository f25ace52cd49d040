#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "core/buffers/DataBuffer.h"
#include "core/files/FileAccess.h"
#include "core/files/FileSys.h"
#include "core/files/ZelvaneHandle.h"
#include "core/log/_zvLogger.h"
#include "core/log/LogNull.h"
#include "core/platform/FileStatus.h"
#include "core/platform/Portable.h"
#include "core/platform/Psdk.h"
#include "core/progress/ProgressMonitor.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"
#include "crypto/hash/_zvHash.h"
#include "support/AnsiCodePage.h"
#include "support/Skip.h"
#include "support/TempDir.h"
#include "support/Texts.h"

namespace {

class Files : public testing::Test {
  protected:
    LogNull log;
    TempDir temp;
};

TEST_F(Files, WritesAppendsAndReplaces) {
    std::string path = temp.path("f");
    EXPECT_TRUE(FileSys::appendFileX(XString(path.c_str()), nullptr, 0, &log));
    EXPECT_FALSE(FileSys::fileExistsUtf8(path.c_str(), &log, nullptr));
    EXPECT_TRUE(FileSys::appendStringToFile(path.c_str(), "one", &log));
    EXPECT_TRUE(FileSys::appendStringToFile(path.c_str(), "two", &log));
    EXPECT_EQ(TempDir::read(path), "onetwo");
    EXPECT_TRUE(FileSys::writeFileUtf8(path.c_str(), "x", 1, &log));
    EXPECT_EQ(TempDir::read(path), "x");
    EXPECT_FALSE(FileSys::writeFileUtf8("/dev/full", "lost", 4, &log));
}

TEST_F(Files, Digest) {
    DataBuffer digest, expected;
    digest.appendStr("old");
    std::string path = temp.write("f", std::string(100000, 'x'));
    ProgressMonitor monitor(nullptr, 0, 100, 1);
    EXPECT_TRUE(FileSys::hashFile(_zvHash::idSha256, path.c_str(), digest, &monitor, log));
    _zvHash::doHash(std::string(100000, 'x').data(), 100000, _zvHash::idSha256, expected);
    EXPECT_TRUE(digest.equals(expected));
    EXPECT_EQ(monitor.amountConsumed_64(), 100000);
    EXPECT_FALSE(FileSys::hashFile(_zvHash::idSha256, temp.path("none").c_str(), digest, nullptr, log));
    EXPECT_TRUE(digest.empty());
}

TEST_F(Files, CopyNeverDestroysItsSource) {
    std::string a = temp.write("a", "content");
    std::string link = temp.path("link");
    ASSERT_EQ(symlink(a.c_str(), link.c_str()), 0);
    EXPECT_TRUE(FileSys::copyFileX(XString(a.c_str()), XString(link.c_str()), false, &log));  // the same file
    EXPECT_EQ(TempDir::read(a), "content");
    EXPECT_FALSE(FileSys::copyFileX(XString(a.c_str()), XString("/dev/full"), false, &log));
    EXPECT_TRUE(FileSys::copyFileX(XString(a.c_str()), XString(temp.path("b").c_str()), true, &log));
    EXPECT_FALSE(FileSys::copyFileX(XString(a.c_str()), XString(temp.path("b").c_str()), true, &log));
    EXPECT_EQ(TempDir::read(temp.path("b")), "content");
}

TEST_F(Files, MovesToAnotherFileSystem) {
    struct stat here, there;
    if (stat("/dev/shm", &there) != 0 || stat(temp.dir().c_str(), &here) != 0 || here.st_dev == there.st_dev)
        GTEST_SKIP() << "one file system only";
    std::string a = temp.write("a", "content");
    std::string name = "zvmove" + std::to_string(getpid());
    name.resize(kIsWindows ? 200 : 250, 'x');  // with room for no ending; a path there has 260
    const std::string target = "/dev/shm/" + name;
    ASSERT_TRUE(FileSys::moveFileUtf8(a.c_str(), target.c_str(), &log));
    EXPECT_EQ(TempDir::read(target), "content");
    EXPECT_NE(access(a.c_str(), F_OK), 0);
    unlink(target.c_str());
}

TEST_F(Files, OpenFailuresHaveTheirCodes) {
    temp.write("file", "");
    const struct {
        std::string path;
        const char* mode;
        int code;
    } cases[] = {{temp.path("none"), "r", 2}, {temp.path("file/x"), "r", kIsWindows ? 2 : 13}, {temp.dir(), "w", 5}};
    for (const auto& c : cases) {
        int code = 0;
        EXPECT_EQ(FileSys::openFileLinux(XString(c.path.c_str()), c.mode, code, &log), nullptr);
        EXPECT_EQ(code, c.code) << c.path;
    }
    bool refused = false;
    EXPECT_EQ(FileSys::openErrorCode(EACCES, &refused), 3);
    EXPECT_TRUE(refused);
}

TEST_F(Files, FindsNamesWrittenInTheAnsiCodePage) {
    skipOnWindows("Names have one encoding.");
    AnsiCodePage latin(1252);
    temp.write("caf\xE9", "latin");
    std::string utf8 = temp.path("caf\xC3\xA9");
    EXPECT_TRUE(FileSys::fileExistsUtf8(utf8.c_str(), &log, nullptr));
    FileStatus st;
    StringBuffer found;
    int codePage = 0;
    ASSERT_EQ(Psdk::zv_lstat(utf8.c_str(), &st, found, codePage), 0);
    EXPECT_EQ(codePage, 1252);
    EXPECT_STREQ(found.getString(), temp.path("caf\xE9").c_str());
    // What the code page lacks is no reason to take another file.
    EXPECT_FALSE(FileSys::fileExistsUtf8(temp.path("caf\xC3\xA9\xE6\x97\xA5").c_str(), &log, nullptr));
}

TEST_F(Files, TruncateDropsWhatIsStillBuffered) {
    ZelvaneHandle h;
    int code;
    std::string path = temp.path("t");
    ASSERT_TRUE(FileSys::OpenForReadWrite3(h, XString(path.c_str()), code, &log));
    ASSERT_TRUE(h.writeFile64("0123456789", 10, nullptr, &log));
    ASSERT_TRUE(h.truncate(4, &log));
    h.closeHandle();
    EXPECT_EQ(TempDir::read(path), "0123");
    struct stat st;
    stat(path.c_str(), &st);
    EXPECT_TRUE(kIsWindows || (st.st_mode & 0777) == 0600);
}

TEST_F(Files, SyncingSaysWhyItFails) {
    skipOnWindows("The device is Linux's.");
    ZelvaneHandle device;
    int code;
    ASSERT_TRUE(FileSys::OpenForReadWrite3(device, XString("/dev/null"), code, &log));
    _zvLogger errors;
    EXPECT_FALSE(device.syncToDisk(&errors));
    EXPECT_PRED2(has, logText(errors), "cause: The system can't go on with the open file: Invalid argument");
}

TEST_F(Files, RandomAccessBoundsWhatItReserves) {
    FileAccess file;
    ASSERT_TRUE(file.openFileUtf8(temp.write("r", std::string(100, 'x')).c_str(), &log));
    DataBuffer out;
    EXPECT_FALSE(file.access64_1(95, 0xFFFFFFF0u, out, log));
    EXPECT_LT(out.getBufSize(), 100000u);
    bool eof = false;
    EXPECT_TRUE(file.access64_2(95, 10, out, eof, log));
    EXPECT_TRUE(eof);
    EXPECT_EQ(out.getSize(), 5u);
}

}  // namespace
