#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/fsuid.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <filesystem>

#include "core/buffers/DataBuffer.h"
#include "core/files/ZelvaneHandle.h"
#include "core/log/LogNull.h"
#include "core/streams/EnclosedOutput.h"
#include "support/TempDir.h"

static int refusal = 0;
static bool isFull = false;

static int refuse(int error) {
    errno = error;
    return -1;
}

// In the place of the system's, for a volume that can't rename and has no links.
extern "C" int renameat(int fromDir, const char* from, int toDir, const char* to) noexcept {
    return refusal ? refuse(refusal) : static_cast<int>(syscall(SYS_renameat2, fromDir, from, toDir, to, 0));
}
extern "C" int linkat(int fromDir, const char* from, int toDir, const char* to, int flags) noexcept {
    return refusal ? refuse(refusal) : static_cast<int>(syscall(SYS_linkat, fromDir, from, toDir, to, flags));
}
extern "C" int fallocate(int fd, int mode, off_t start, off_t size) {
    return isFull ? refuse(ENOSPC) : static_cast<int>(syscall(SYS_fallocate, fd, mode, start, size));
}

namespace {

TEST(EnclosedDirs, ReplaceFilesOnVolumesThatCannotRename) {
    namespace fs = std::filesystem;
    LogNull log;
    DataBuffer text;
    text.appendStr("new");
    for (const int error : {ENOSYS, EOPNOTSUPP, EACCES}) {
        const TempDir temp;
        const std::string outside = temp.write("outside", "old"), inside = temp.path("dir/");
        fs::create_directory(inside);
        fs::copy(outside, inside + "file");
        fs::create_symlink(outside, inside + "link");
        fs::create_hard_link(outside, inside + "second name");
        EnclosedDir dir;
        ASSERT_TRUE(dir.open(inside.c_str(), log));
        const bool isReplaced = error != EACCES;
        for (const char* const name : {"file", "link", "second name"}) {
            refusal = error;
            EXPECT_EQ(EnclosedOutput(dir, name).writeAll(text, log), isReplaced) << name;
            refusal = 0;
            EXPECT_EQ(TempDir::read(inside + name), isReplaced ? "new" : "old") << name;
        }
        EXPECT_EQ(TempDir::read(outside), "old");

        refusal = error;
        isFull = true;
        EXPECT_FALSE(EnclosedOutput(dir, "file").writeAll(DataBuffer(), log));
        isFull = false;
        fs::permissions(inside, fs::perms::all);
        fs::permissions(inside + "file", fs::perms::owner_read);
        setfsuid(65534);  // root may write all
        EXPECT_FALSE(EnclosedOutput(dir, "file").writeAll(DataBuffer(), log));
        setfsuid(geteuid());
        StringBuffer draft;
        ZelvaneHandle file;
        EXPECT_TRUE(dir.createDraft("file", draft, file, log));
        file.closeHandle();
        EXPECT_EQ(dir.placeIfFree(draft.getString(), "file", log), EnclosedDir::kTaken);
        dir.discard(draft.getString(), log);
        fs::permissions(inside + "file", fs::perms(0750));
        EXPECT_EQ(dir.createLink("copy", "file", log), isReplaced);
        refusal = 0;
        EXPECT_EQ(fs::status(inside + "copy").permissions() == fs::perms(0750), isReplaced);
        fs::remove(inside + "copy");
        EXPECT_EQ(TempDir::read(inside + "file"), isReplaced ? "new" : "old");
        EXPECT_EQ(std::distance(fs::directory_iterator(inside), {}), 3);  // no draft is left
    }
}

}  // namespace
