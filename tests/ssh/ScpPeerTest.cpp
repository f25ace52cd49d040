/*
 * Runs the SCP client against a real SSH server on this machine. connect() starts the server, logs
 * in and hands the session to scp, which refuses transfers before that. Tests then compare files
 * in the server's home with those in local, and synced() tells which files the last tree transfer
 * has moved.
 */
#include <filesystem>

#include "objects/ClsBinData.h"
#include "ssh/scp/ClsScp.h"
#include "SshTesting.h"
#include "support/AnsiCodePage.h"
#include "support/Command.h"

namespace {

namespace fs = std::filesystem;

class ScpPeer : public testing::Test {
  protected:
    // An ASSERT leaves only the function it stands in, so tests call this within
    // ASSERT_NO_FATAL_FAILURE to stop as well.
    void connect(const std::string& config = "") {
        ASSERT_TRUE(server.start(config));
        ASSERT_TRUE(logsIn(ssh, server.port())) << logOf(ssh);
        ASSERT_TRUE(scp->UseSsh(*ssh)) << logOf(ssh);
    }
    // Sorted, because the order of a transfer isn't fixed, and joined by xargs into one line such
    // as "sub/c sub/deep/d". The last character cut off is the line break.
    std::string synced() {
        std::string sorted;
        runCommand("sort " + notes.write("synced", textOf(scp, &ClsScp::get_SyncedFiles)) + " | xargs", &sorted);
        return sorted.substr(0, sorted.size() - 1);
    }

    SshServer server;
    // notes is separate from local so that the lists of synced() don't turn up among the
    // transferred files, all of which the last test looks through.
    const TempDir local, notes;
    const ClsRef<ClsSsh> ssh = make<ClsSsh>();
    const ClsRef<ClsScp> scp = make<ClsScp>();
};
using SlowScpPeer = ScpPeer;

TEST_F(SlowScpPeer, FilesGoBothWays) {
    EXPECT_FALSE(scp->UploadBinary(Text("a"), Bytes("a"), nullptr));
    EXPECT_LOGGED(scp, "Must call UseSsh first.");
    ASSERT_NO_FATAL_FAILURE(connect());
    // The name would be read as an option, end a quotation, run a command or match other files if
    // it reached the server's shell unquoted. The "~/" before it must still mean the home
    // directory.
    const std::string data = noise(3000000), name = "-it's $(touch pwned) *";
    fs::permissions(local.write("f", data), fs::perms(0700));
    Watcher watcher;
    ASSERT_TRUE(scp->UploadFile(Text(local.path("f")), Text("~/" + name), &watcher)) << logOf(scp);
    EXPECT_EQ(watcher.percent, 100);
    // Not EXPECT_EQ, which would print both three-megabyte strings on a failure.
    EXPECT_TRUE(server.read(name) == data);
    EXPECT_EQ(fs::status(server.home(name)).permissions(), fs::perms(0700));
    EXPECT_FALSE(fs::exists(server.home("pwned")));
    ASSERT_TRUE(scp->DownloadFile(Text(name), Text(local.path("back")), nullptr)) << logOf(scp);
    EXPECT_TRUE(TempDir::read(local.path("back")) == data);
    Watcher aborter;
    aborter.abortsAt = 1;
    EXPECT_FALSE(scp->DownloadFile(Text(name), Text(local.path("back")), &aborter));

    scp->put_UnixPermOverride(Text("0640"));
    // In iso-8859-1 the ü is the single byte FC, which the two downloads below look for.
    ASSERT_TRUE(scp->UploadString(Text(name), Text("ü"), Text("iso-8859-1"), nullptr)) << logOf(scp);
    EXPECT_EQ(fs::status(server.home(name)).permissions(), fs::perms(0640));
    Text text;
    EXPECT_TRUE(scp->DownloadBinaryEncoded(Text(name), Text("hex"), text, nullptr));
    EXPECT_EQ(text.str(), "FC");
    const auto bd = make<ClsBinData>();
    bd->m_data.appendStr("x");
    EXPECT_TRUE(scp->DownloadBd(Text(name), *bd, nullptr));
    // The download is added after the "x" that was there, and doesn't replace it.
    EXPECT_TRUE(bd->m_data.equals2("x\xFC", 2));
    EXPECT_TRUE(scp->UploadBinary(Text("empty"), Bytes(), nullptr));
    EXPECT_TRUE(scp->DownloadString(Text("empty"), Text("utf-8"), text, nullptr));
    // Files in /proc report a size of 0 but have contents, so the upload can't rely on the
    // reported size.
    EXPECT_TRUE(scp->UploadFile(Text("/proc/version"), Text("unsized"), nullptr));
    EXPECT_EQ(server.read("unsized"), TempDir::read("/proc/version"));
}

TEST_F(ScpPeer, FailuresAreFalse) {
    ASSERT_NO_FATAL_FAILURE(connect());
    // A failed download must not leave an empty file behind.
    EXPECT_FALSE(scp->DownloadFile(Text("missing"), Text(local.path("f")), nullptr) || fs::exists(local.path("f")));
    EXPECT_LOGGED(scp, "No such file");
    // Every write to /dev/full fails for lack of space, here on the server and below on the
    // client's side.
    EXPECT_FALSE(scp->UploadBinary(Text("/dev/full"), Bytes("x"), nullptr));
    EXPECT_LOGGED(scp, "cause: The server has answered: scp: /dev/full: No space left");
    server.write("f", "x");
    EXPECT_FALSE(scp->DownloadFile(Text("f"), Text("/dev/full"), nullptr));
    // A directory as the target makes the download fail, and cleaning up must not remove it.
    fs::create_directory(local.path("dir"));
    EXPECT_FALSE(scp->DownloadFile(Text("f"), Text(local.path("dir")), nullptr));
    EXPECT_TRUE(fs::is_directory(local.path("dir")));
    // The protocol sends the name in a line of its own, which a line break would cut in two.
    EXPECT_FALSE(scp->UploadBinary(Text("a\nb"), Bytes("x"), nullptr));
    EXPECT_FALSE(scp->UploadString(Text("f"), Text("λ"), Text("iso-8859-1"), nullptr));
    scp->put_UnixPermOverride(Text("rw"));
    EXPECT_FALSE(scp->UploadBinary(Text("f"), Bytes("y"), nullptr));
    // Neither the text that the charset can't express nor the bad permissions have touched the
    // file.
    EXPECT_EQ(server.read("f"), "x");
}

TEST_F(ScpPeer, TreesByModeAndPattern) {
    ASSERT_NO_FATAL_FAILURE(connect());
    for (const char* dir : {"up/sub/deep", "up/private"}) fs::create_directories(local.path(dir));
    for (const char* name : {"a", "b.tmp", "sub/c", "sub/deep/d", "private/e"})
        local.write(std::string("up/") + name, name);
    // This file exists on both sides with different contents, which is what tells the modes apart.
    server.write("tree/a", "the server's");
    scp->put_SyncMustNotMatch(Text("*.tmp"));
    scp->put_SyncMustNotMatchDir(Text("private"));
    const Text up(local.path("up")), down(local.path("down")), remote("tree");
    EXPECT_FALSE(scp->SyncTreeUpload(up, Text("missing"), 0, true, nullptr));
    EXPECT_LOGGED(scp, "cause: The server has answered: scp: ");
    ASSERT_TRUE(scp->SyncTreeUpload(up, remote, 1, true, nullptr)) << logOf(scp);
    // Mode 1 sends just what the server lacks, so "a" stays. "b.tmp" and "private" are held back
    // by the patterns.
    EXPECT_EQ(synced(), "sub/c sub/deep/d");
    ASSERT_TRUE(scp->SyncTreeUpload(up, remote, 5, true, nullptr));
    // Mode 5 sends "a" because it differs, and leaves the two files that were just sent.
    EXPECT_EQ(synced(), "a");

    ASSERT_TRUE(scp->SyncTreeDownload(remote, down, 0, false, nullptr)) << logOf(scp);
    // Without recursion only the files at the top are fetched.
    EXPECT_EQ(synced(), "a");
    ASSERT_TRUE(scp->SyncTreeDownload(remote, down, 6, true, nullptr));
    // Mode 6 adds the files that are missing here, and "a" is already there.
    EXPECT_EQ(synced(), "sub/c sub/deep/d");
    EXPECT_EQ(TempDir::read(local.path("down/sub/deep/d")), "sub/deep/d");
    // Makes one local file older than the server's and removes another. Mode 3 then fetches the
    // older one again but not the missing one.
    runCommand("touch -d 2001-01-01 " + local.path("down/sub/c") + "; rm " + local.path("down/a"));
    ASSERT_TRUE(scp->SyncTreeDownload(remote, down, 3, true, nullptr));
    EXPECT_EQ(synced(), "sub/c");
    EXPECT_FALSE(scp->SyncTreeDownload(remote, down, 4, true, nullptr));
}

TEST_F(ScpPeer, TreesKeepTheBytesOfTheirNames) {
    const AnsiCodePage western(1252);
    ASSERT_NO_FATAL_FAILURE(connect());
    // An upload doesn't create the root of the tree on the server, so it has to be there.
    fs::create_directory(server.home("copy"));
    const Text down(local.path("down"));
    for (const char* charset : {"", "windows-1252"}) {
        ssh->put_ReqExecCharset(Text(charset));
        // The first literal is split because the "e" would otherwise be read as another digit of
        // the escape. The names mix valid UTF-8 with bytes that aren't, and a backslash that is
        // part of a name and no separator.
        const auto names = {
            "\xFC/Gr\x81"
            "e",
            "\xFC/Gre",
            "\uEFFC/Gre",
            "é",
            "文",
            "a\\b/c\\d"};
        // Each file contains its own name, so two names that were mixed up show in the contents.
        for (const std::string name : names) server.write("tree/" + name, name);
        ASSERT_TRUE(scp->SyncTreeDownload(Text("tree"), down, 0, true, nullptr)) << logOf(scp);
        ASSERT_TRUE(scp->SyncTreeUpload(down, Text("copy"), 0, true, nullptr)) << logOf(scp);
        for (const std::string name : names) {
            EXPECT_EQ(server.read("copy/" + name), name) << charset;
            // Local names are compared only without a charset, since with one they are converted
            // and differ from the server's bytes.
            EXPECT_TRUE(*charset || TempDir::read(local.path("down/" + name)) == name) << name;
        }
    }
}

TEST_F(SlowScpPeer, AHostileServerWritesNothingElse) {
    // Whatever command the client asks for, the server sends the file "script". The second cat
    // then has its output on /dev/null, so the client sees the end of the data while its answers
    // are still read.
    ASSERT_NO_FATAL_FAILURE(connect("ForceCommand cat script; exec cat >&- 3>/dev/null >&3 2>&3\n"));
    // Built by count, because a literal "\0" would end at once and give an empty string.
    const std::string zero(1, 0), good = "C0644 1 good\ng" + zero;
    // In turn: a second file where one was asked for, fewer bytes than announced, an error after
    // the data, a directory instead of a file, and text before the protocol starts.
    for (const std::string& script :
         {"C0644 1 f\nx" + zero + "C0644 1 second\ny" + zero, "C0644 5 f\nxy" + zero,
          "C0644 1 f\nx\1read error\n" + zero, "D0755 0 d\n" + good + "E\n", "Welcome!\n" + good}) {
        server.write("script", script);
        Bytes bytes;
        EXPECT_FALSE(scp->DownloadBinary(Text("f"), bytes, nullptr)) << script;
        EXPECT_TRUE(bytes.empty());
    }
    for (const std::string bad :
         {"C0644 1 ../out\n", "D0777 0 ..\n", "D0777 0 .\n", "C0644 1 a\tb\n", "\1unreadable\n"}) {
        // The bad entry comes before a good one, which shows that it is skipped and the rest still
        // fetched, though the call as a whole fails.
        server.write("script", "D0755 0 ../root\n" + bad + good + "E\n");
        EXPECT_FALSE(scp->SyncTreeDownload(Text("d"), Text(local.path("in")), 0, true, nullptr)) << bad;
        EXPECT_EQ(synced(), "good") << logOf(scp);
    }
    // Announces five bytes and sends two. The complete "good" from the earlier rounds must survive
    // this.
    server.write("script", "D0755 0 root\nC0644 5 good\nha");
    EXPECT_FALSE(scp->SyncTreeDownload(Text("d"), Text(local.path("in")), 0, true, nullptr));
    std::string found;
    // Prints each line of every file below local, so a file written outside "in" would appear as
    // well.
    runCommand("cd " + local.dir() + " && grep -r ''", &found);
    EXPECT_EQ(found, "in/good:g\n");
}

}  // namespace
