#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/fsuid.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cstddef>
#include <filesystem>

#include "core/files/StandIn.h"
#include "core/files/ZelvaneHandle.h"
#include "core/log/LogNull.h"
#include "support/TempDir.h"

namespace {

constexpr StandIn::Kind kKinds[] = {StandIn::kNewFile, StandIn::kSameFile, StandIn::kSecret, StandIn::kSuccessor};

class StandIns : public testing::Test {
  protected:
    static bool write(const std::string& path, StandIn::Kind kind, const std::string& text) {
        LogNull log;
        StandIn file(kind);
        ZelvaneHandle handle;
        return file.beginOpen(path.c_str(), handle, &log) &&
               handle.writeFile64(text.data(), text.size(), nullptr, &log) && handle.closeHandle() && file.finish(&log);
    }
    struct stat status(const std::string& path) {
        struct stat found {};
        EXPECT_EQ(stat(path.c_str(), &found), 0);
        return found;
    }
    TempDir temp;
};

TEST_F(StandIns, KeepWhatAFileWas) {
    for (const StandIn::Kind kind : kKinds) {
        const std::string path = temp.write("f", "old"), other = temp.path("other");
        ASSERT_EQ(chmod(path.c_str(), 0640), 0);
        ASSERT_EQ(link(path.c_str(), other.c_str()), 0);
        ASSERT_TRUE(write(path, kind, "new"));
        EXPECT_EQ(TempDir::read(path), "new") << kind;
        EXPECT_EQ(status(path).st_mode & 07777, 0640u) << kind;
        const bool isOneFile = kind == StandIn::kSameFile || kind == StandIn::kSecret;
        EXPECT_EQ(TempDir::read(other), isOneFile ? "new" : "old") << kind;
        unlink(other.c_str());
    }
}

// As systemd does for services with SystemCallFilter=~@privileged.
bool endWhoSetsAnOwner() {
#ifdef SYS_chown
    constexpr unsigned int kByPath = SYS_chown;
#else
    constexpr unsigned int kByPath = SYS_fchownat;
#endif
    sock_filter filter[] = {
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, kByPath, 1, 0), BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_fchown, 0, 1),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_KILL_PROCESS), BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW)};
    const sock_fprog program{std::size(filter), filter};
    return prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) == 0 && prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program) == 0;
}

TEST_F(StandIns, SetNoOwnerThatAFileHas) {
    if (prctl(PR_GET_SECCOMP) < 0) GTEST_SKIP() << "no filters for system calls";
    const std::string path = temp.write("f", "old"), linked = temp.write("linked", "old");
    ASSERT_EQ(link(linked.c_str(), temp.path("other").c_str()), 0);
    const auto replace = [&] {
        const bool ok =
            endWhoSetsAnOwner() && write(path, StandIn::kNewFile, "new") && write(linked, StandIn::kNewFile, "new");
        _exit(ok ? 0 : 1);
    };
    EXPECT_EXIT(replace(), testing::ExitedWithCode(0), "");
}

TEST_F(StandIns, GiveAnotherGroupNoMoreThanEverybody) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can be somebody else";
    constexpr gid_t kOwn = 0, kOfDir = 4001, kForeign = 4002;
    ASSERT_EQ(chown(temp.dir().c_str(), 0, kOfDir), 0);
    ASSERT_EQ(chmod(temp.dir().c_str(), 02777), 0);
    const struct {
        gid_t group;
        mode_t before, after;
    } cases[] = {{kOwn, 0660, 0660}, {kForeign, 0660, 0600}, {kForeign, 0664, 0644}, {kForeign, 0646, 0646}};
    for (const auto& c : cases) {
        const std::string path = temp.write("f", "old");
        ASSERT_EQ(chown(path.c_str(), 1, c.group), 0);
        ASSERT_EQ(chmod(path.c_str(), c.before), 0);
        setfsuid(65534);  // for this thread's files only
        EXPECT_TRUE(write(path, StandIn::kNewFile, "new"));
        setfsuid(0);
        EXPECT_EQ(status(path).st_mode & 07777, c.after) << c.group;
        EXPECT_EQ(status(path).st_gid, c.group == kOwn ? kOwn : kOfDir);
        unlink(path.c_str());
    }
}

TEST_F(StandIns, WriteIntoWhatCannotBeReplaced) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can be somebody else";
    for (const mode_t rights : {0755, 01777}) {  // no new files, and those of others stay
        ASSERT_EQ(chmod(temp.dir().c_str(), rights), 0);
        for (const StandIn::Kind kind : kKinds) {
            const std::string path = temp.write("f", "old and long");
            ASSERT_EQ(chmod(path.c_str(), 0666), 0);
            setfsuid(65534);  // for this thread's files only
            EXPECT_TRUE(write(path, kind, "new")) << kind;
            setfsuid(0);
            EXPECT_EQ(TempDir::read(path), "new") << kind;
            EXPECT_EQ(status(path).st_uid, 0u) << kind;
        }
    }
    std::string left;
    for (const auto& entry : std::filesystem::directory_iterator(temp.dir())) left += entry.path().filename().string();
    EXPECT_EQ(left, "f");
}

}  // namespace
