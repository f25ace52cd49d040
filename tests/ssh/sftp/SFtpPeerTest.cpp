/*
 * Drives the SFTP client against a server on the local machine and compares the files on both
 * sides directly. The fixture holds the server, two temporary folders and one client; a test
 * starts the server, opens a session with begin and then works through the client. startBent puts
 * a script before the real SFTP server, and beginWith picks the fault for the next session, so
 * tests can also check what a failure leaves behind. Tree transfers are judged by synced(), the
 * sorted list of what the client says it has transferred.
 */
#include <filesystem>
#include <fstream>
#include <set>

#include "objects/ClsBinData.h"
#include "objects/ClsDateTime.h"
#include "objects/ClsStringBuilder.h"
#include "ssh/sftp/ClsSFtp.h"
#include "ssh/sftp/entries/ClsSFtpDir.h"
#include "ssh/sftp/entries/ClsSFtpFile.h"
#include "ssh/SshTesting.h"
#include "support/AnsiCodePage.h"
#include "support/Command.h"

namespace {

namespace fs = std::filesystem;

// Both macros need an object called sftp in scope and print its log on failure. ASSERT_WORKS also
// ends the test, for steps on which the rest builds.
#define EXPECT_WORKS(call) EXPECT_TRUE(sftp->call) << logOf(sftp)
#define ASSERT_WORKS(call) ASSERT_TRUE(sftp->call) << logOf(sftp)

class SFtpPeer : public testing::Test {
  protected:
    // Connects anew each time, so a test can call it again for a fresh session on the same object.
    bool begin() { return logsIn(sftp, server.port()) && sftp->InitializeSftp(nullptr); }
    // Each session misbehaves as the file "fault" says when it begins.
    bool startBent() {
        const std::string script = server.write("bend.py", TempDir::read(TEST_DATA_DIR "/bend_sftp.py"));
        return server.startWithSubsystem("/usr/bin/python3 " + script + " {unpacked}/usr/lib/openssh/sftp-server");
    }
    // The comma drops what write returns, so begin alone decides the result.
    bool beginWith(const std::string& fault) { return server.write("fault", fault), begin(); }

    Text here(const std::string& name) const { return Text(local.path(name)); }
    std::string readHere(const std::string& name) const { return TempDir::read(local.path(name)); }
    // Sorting makes the list independent of the order of transfer, and xargs joins the lines with
    // single spaces. An empty list still prints a newline, which the substr removes. Blanks at the
    // start of a name and backslashes don't survive xargs.
    std::string synced() const {
        std::string sorted;
        runCommand("sort " + notes.write("synced", textOf(sftp, &ClsSFtp::get_SyncedFiles)) + " | xargs", &sorted);
        return sorted.substr(0, sorted.size() - 1);
    }
    // Gives each name followed by a space, or the log if a step fails, so that a comparison with
    // the expected names prints the reason. The loop ends when GetFilename returns false behind
    // the last entry.
    std::string listing(const char* path) {
        Text handle, name;
        const ClsRef<ClsSFtpDir> dir(sftp->OpenDir(Text(path), handle, nullptr) ? sftp->ReadDir(handle, nullptr)
                                                                                : nullptr);
        if (!dir || !sftp->CloseHandle(handle, nullptr)) return logOf(sftp);
        dir->Sort(Text("name"), true);
        std::string names;
        for (int i = 0; dir->GetFilename(i, name); ++i) names += name.str() + " ";
        return names;
    }

    SshServer server;
    const TempDir local, notes;
    const ClsRef<ClsSFtp> sftp = make<ClsSFtp>();
    const Text f{"f"};
};
using SlowSFtpPeer = SFtpPeer;

TEST_F(SFtpPeer, PathsAndListings) {
    ASSERT_TRUE(server.start());
    ASSERT_TRUE(connects(sftp, server.port()));
    // Connected but not logged in, the client must refuse both calls.
    EXPECT_FALSE(sftp->InitializeSftp(nullptr) || sftp->CreateDir(f, nullptr));
    ASSERT_TRUE(begin()) << logOf(sftp);
    EXPECT_FALSE(sftp->InitializeSftp(nullptr));
    server.write("d/a.TXT", "a");
    server.write("d/\xE9.log", "b");
    sftp->put_FilenameCharset(Text("iso-8859-1"));
    EXPECT_WORKS(CreateDir(Text("d/sub"), nullptr));
    // The first fails because the folder is there already, the second because iso-8859-1 has no λ.
    EXPECT_FALSE(sftp->CreateDir(Text("d/sub"), nullptr) || sftp->CreateDir(Text("d/λ"), nullptr));
    // The target is stored as it is given and counts from the link's own folder, so "é.log" leads
    // to d/é.log.
    EXPECT_WORKS(SymLink(Text("é.log"), Text("d/soft"), nullptr));
    EXPECT_WORKS(HardLink(Text("d/a.TXT"), Text("d/hard"), nullptr));
    EXPECT_FALSE(sftp->RenameFileOrDir(Text("d/hard"), Text("d/a.TXT"), nullptr));
    // 4 is SFTP's general failure: the new name is taken, and a rename must not replace that file.
    EXPECT_EQ(sftp->get_LastStatusCode(), 4);
    EXPECT_WORKS(RenameFileOrDir(Text("d/hard"), Text("d/b.txt"), nullptr));
    // The backslash and the doubled slash must lead to the same folder as a plain "d".
    EXPECT_EQ(listing("d\\//"), "a.TXT b.txt soft sub é.log ");
    // Semicolons part the patterns, the blank and the empty last one don't matter, and neither
    // does case: a.TXT passes "*.txt". So does b.txt, which "b*" then takes out again.
    sftp->put_ReadDirMustMatch(Text("*.txt; s*;"));
    sftp->put_ReadDirMustNotMatch(Text("b*"));
    EXPECT_EQ(listing("d"), "a.TXT soft sub ");

    Text text;
    EXPECT_TRUE(sftp->ReadLink(Text("d/soft"), text, nullptr));
    EXPECT_EQ(text.str(), "é.log");
    EXPECT_TRUE(sftp->RealPath(Text("d/sub/.."), Text(), text, nullptr));
    EXPECT_EQ(text.str(), server.home("d"));
    // 3 is the answer for a link that isn't followed, and 0 for a name that isn't there.
    EXPECT_EQ(sftp->FileExists(Text("d/soft"), false, nullptr), 3);
    EXPECT_EQ(sftp->FileExists(Text("d/none"), true, nullptr), 0);
    EXPECT_WORKS(RemoveDir(Text("d/sub"), nullptr));
    // A path is also tried from home, but never to delete.
    const auto bd = make<ClsBinData>();
    EXPECT_WORKS(DownloadBd(Text("/d/b.txt"), *bd, nullptr));
    EXPECT_WORKS(UploadBd(*bd, Text("/d/new"), nullptr));
    EXPECT_FALSE(sftp->RemoveFile(Text("/d/new"), nullptr) || sftp->UploadBd(*bd, Text("/none/new"), nullptr));
    // 2 is SFTP's "no such file".
    EXPECT_EQ(sftp->get_LastStatusCode(), 2);
    EXPECT_EQ(server.read("d/new"), "a");
    sftp->put_UncommonOptions(Text("NoHomeAutoFix"));
    // With the option set, the path that worked above is no longer tried from home.
    EXPECT_FALSE(sftp->DownloadBd(Text("/d/b.txt"), *bd, nullptr));
    EXPECT_WORKS(SetPermissions(Text("d"), false, 0600, nullptr));
    // Without the right to enter the folder, the server can't tell whether the file exists; -1
    // keeps that apart from the 0 of a file that isn't there.
    EXPECT_EQ(sftp->FileExists(Text("d/a.TXT"), true, nullptr), -1);
    EXPECT_WORKS(SetPermissions(Text("d"), false, 0700, nullptr));
}

// Each file is fetched, and then deleted, by the name that was shown, as a program that knows only UTF-16 has it.
TEST_F(SFtpPeer, EveryNameThatIsShownLeadsToItsFile) {
    ASSERT_TRUE(server.start());
    ASSERT_TRUE(begin()) << logOf(sftp);
    // These names fall together as soon as something is lost: bytes that aren't UTF-8 beside the
    // name without them, é as one character and as two, a name with and without a byte-order mark,
    // and one that ends inside a character. One has a backslash as its last byte.
    const auto names = {
        "Gr\xFC\xDF"
        "e.txt",
        "Gre.txt",
        "Grüße.txt",
        "e\u0301",
        "é",
        "\uFEFFkept",
        "kept",
        "cut\xE6\x96",
        "cut",
        "\uEFFC",
        "x\x81\x5C",
        "\xFA\x54",
        "λ"};
    for (const char* charset : {"", "iso-8859-1", "windows-1252", "shift_jis"}) {
        sftp->put_FilenameCharset(Text(charset));
        server.write("d/" + std::string(*names.begin()), "");
        for (const std::string name : names) server.peer().folder().write("home/d/" + name, name);
        Text handle, shown;
        ASSERT_WORKS(OpenDir(Text("d"), handle, nullptr));
        const ClsRef<ClsSFtpDir> dir(sftp->ReadDir(handle, nullptr));
        ASSERT_TRUE(dir);
        // A name that is dropped or merged with another would already show in the count.
        ASSERT_EQ(dir->get_NumFilesAndDirs(), static_cast<int>(names.size()));
        std::set<std::string> fetched;
        for (int i = 0; dir->GetFilename(i, shown); ++i) {
            Text path, sent("d/");
            // The way through UTF-16 and back loses whatever can't be expressed there, and the
            // request would then miss its file.
            path.setFromUtf16_xe(shown.getUtf16_xe());
            sent.appendX(path);
            const auto bd = make<ClsBinData>();
            EXPECT_TRUE(sftp->DownloadBd(sent, *bd, nullptr)) << logOf(sftp);
            EXPECT_TRUE(sftp->RemoveFile(sent, nullptr)) << logOf(sftp);
            fetched.insert(stringOf(bd->m_data));
        }
        // Each file holds its own name, so the contents prove that every shown name led to a
        // different file. The empty folder proves the same for the deletions.
        EXPECT_EQ(fetched, std::set<std::string>(names.begin(), names.end())) << charset;
        EXPECT_TRUE(fs::is_empty(server.home("d")));
    }
}

TEST_F(SFtpPeer, AttributesAndTheirCache) {
    ASSERT_TRUE(server.start());
    ASSERT_TRUE(begin()) << logOf(sftp);
    server.write("f", "12345");
    sftp->put_UtcMode(true);
    sftp->put_EnableCache(true);
    // 08:08:09 at +0100 is 07:08:09 in UTC, which UtcMode makes the answer below.
    EXPECT_WORKS(SetLastModifiedTimeStr(f, false, Text("Tue, 05 Mar 2024 08:08:09 +0100"), nullptr));
    EXPECT_WORKS(SetLastAccessTimeStr(f, false, Text("Sat, 01 Jan 2050 00:00:00 GMT"), nullptr));
    Text text, group;
    EXPECT_TRUE(sftp->GetFileLastModifiedStr(f, true, false, text, nullptr));
    EXPECT_PRED2(has, text.str(), "05 Mar 2024 07:08:09");
    // The first second of 2050 is 2524608000, beyond the 2147483647 of a signed 32-bit number, so
    // the time must not turn negative on its way.
    EXPECT_EQ(ClsRef<ClsDateTime>(sftp->GetFileLastAccessDt(f, true, false, nullptr))->GetAsUnixTime64(false),
              2524608000);
    EXPECT_TRUE(sftp->GetFileOwner(f, true, false, text, nullptr));
    EXPECT_TRUE(sftp->GetFileGroup(f, true, false, group, nullptr));
    EXPECT_EQ(text.str(), server.peer().expand("{uid}"));
    // A user may give a file to himself, but not to root.
    EXPECT_WORKS(SetOwnerAndGroup(f, false, text, Text(server.peer().expand("{gid}")), nullptr));
    EXPECT_FALSE(sftp->SetOwnerAndGroup(f, false, Text("root"), group, nullptr));

    ASSERT_EQ(runCommand("touch -d @1000000000 " + local.path("old")), 0);
    EXPECT_WORKS(CopyFileAttr(here("old"), f, false, nullptr));
    EXPECT_EQ(ClsRef<ClsDateTime>(sftp->GetFileLastModifiedDt(f, true, false, nullptr))->GetAsUnixTime64(false),
              1000000000);
    // An empty path and a file that doesn't exist must both fail as the source.
    for (const Text& nothing : {Text(), here("none")}) EXPECT_FALSE(sftp->CopyFileAttr(nothing, f, false, nullptr));

    EXPECT_WORKS(SymLink(f, Text("link"), nullptr));
    // Unfollowed, the link is as long as its target "f", 1 byte; followed, it has the 5 bytes of
    // the file.
    EXPECT_EQ(sftp->GetFileSize64(Text("link"), false, false, nullptr), 1);
    EXPECT_EQ(sftp->GetFileSize64(Text("link"), true, false, nullptr), 5);
    // The file changes behind the client's back, and the cached 5 must still be given. Once the
    // client itself removes f, what was cached under the name "link" has to go too, or the next
    // query would still find a size.
    server.write("f", "123");
    EXPECT_EQ(sftp->GetFileSize32(Text("link"), true, false, nullptr), 5);
    EXPECT_WORKS(RemoveFile(f, nullptr));
    EXPECT_FALSE(sftp->GetFileSizeStr(Text("link"), true, false, text, nullptr));
    EXPECT_EQ(text.str(), "-1");
}

TEST_F(SFtpPeer, ReadingAndWritingThroughHandles) {
    ASSERT_TRUE(server.start());
    ASSERT_TRUE(begin()) << logOf(sftp);
    server.write("f", "old");
    Text handle, text;
    const Text latin("iso-8859-1");
    // createNew must not open a file that exists.
    EXPECT_FALSE(sftp->OpenFile(f, Text("writeOnly"), Text("createNew"), handle, nullptr));
    // Access and disposition stand the other way round than in the call above, and both orders
    // must be understood.
    ASSERT_WORKS(OpenFile(f, Text("openOrCreate"), Text("readWrite"), handle, nullptr));
    EXPECT_WORKS(WriteFileText(handle, latin, Text("-ü"), nullptr));  // the first write appends
    // λ has no byte in iso-8859-1, so the write fails and leaves nothing in the file, while an
    // empty text is a good write.
    EXPECT_FALSE(sftp->WriteFileText(handle, latin, Text("λ"), nullptr));
    EXPECT_WORKS(WriteFileText(handle, latin, Text(""), nullptr));
    EXPECT_FALSE(sftp->UploadFile(handle, here("none"), nullptr));
    EXPECT_LOGGED(sftp, "Failed to create data source");
    EXPECT_WORKS(UploadFile(handle, Text(local.write("more", "-more")), nullptr));
    // The offset comes as text. Writing L at 1 turns "old" into "oLd" and leaves the rest alone.
    EXPECT_WORKS(WriteFileBytes64s(handle, Text("1"), Bytes("L"), nullptr));
    EXPECT_WORKS(Fsync(handle, nullptr));
    EXPECT_FALSE(sftp->LastReadFailed(handle));
    EXPECT_EQ(server.read("f"), "oLd-\xFC-more");

    // Reading begins at the start of the file although the writes have gone to its end, so the two
    // can't share a position. The file has 10 bytes: 5 are read here, and the -1 below takes the
    // other 5.
    EXPECT_TRUE(sftp->ReadFileText(handle, 5, latin, text, nullptr));
    EXPECT_EQ(text.str(), "oLd-ü");
    EXPECT_FALSE(sftp->Eof(handle));
    EXPECT_EQ(sftp->AccumulateBytes(handle, -1, nullptr), 5);
    EXPECT_TRUE(sftp->Eof(handle));
    Bytes bytes;
    // A read at the end succeeds with no bytes; only Eof tells that there is nothing more.
    EXPECT_TRUE(sftp->ReadFileBytes(handle, 5, bytes, nullptr));
    EXPECT_TRUE(bytes.empty());
    // Reading from a given offset leaves the end again, so Eof has to turn false.
    EXPECT_TRUE(sftp->ReadFileBytes32(handle, 1, 2, bytes, nullptr));
    EXPECT_EQ(bytes.str(), "Ld");
    EXPECT_FALSE(sftp->Eof(handle));
    EXPECT_WORKS(DownloadFile(handle, here("copy"), nullptr));
    EXPECT_EQ(readHere("copy"), server.read("f"));
    EXPECT_WORKS(CloseHandle(handle, nullptr));
    EXPECT_FALSE(sftp->ReadFileBytes(handle, 5, bytes, nullptr));

    ASSERT_WORKS(OpenFile(f, Text("readOnly"), Text("openExisting"), handle, nullptr));
    // Nothing has been read through this handle, yet LastReadFailed must be true: the refused
    // write counts for it too.
    EXPECT_FALSE(sftp->WriteFileBytes32(handle, 0, Bytes("x"), nullptr) || !sftp->LastReadFailed(handle));
}

TEST_F(SFtpPeer, TextInPiecesLosesNoCharacter) {
    const AnsiCodePage western(1252);
    ASSERT_TRUE(server.start());
    ASSERT_TRUE(begin()) << logOf(sftp);
    const std::string latin = "caf\xE9 \xFC", utf8 = "aé文𝄞ü. ", utf16("a\0\xE9\0\x34\xD8\x1E\xDD", 8);
    // In the last case the file ends with the first byte of a two-byte character; that byte must
    // be left out of the text instead of appearing as something else.
    for (const auto& [charset, bytes, whole] : {std::tuple{"utf-8", utf8, utf8},
                                                {"", latin, std::string("café ü")},
                                                {"utf-16", utf16, std::string("aé𝄞")},
                                                {"shift_jis", std::string("a\x95\x5C\x95"), std::string("a表")}}) {
        server.write("f", bytes);
        // Pieces of 1 to 6 bytes cut the longer characters at each place, so ReadFileText has to
        // keep an unfinished character back for the next call.
        for (unsigned int size = 1; size < 7; ++size) {
            Text handle, piece;
            ASSERT_WORKS(OpenFile(f, Text("readOnly"), Text("openExisting"), handle, nullptr));
            std::string text;
            // The longest text has 14 bytes, so 20 pieces are enough even one byte at a time; the
            // bound ends the loop if Eof doesn't come.
            for (int n = 0; n < 20 && !sftp->Eof(handle); ++n, text += piece.str())
                ASSERT_WORKS(ReadFileText(handle, size, Text(charset), piece, nullptr));
            EXPECT_EQ(text, whole) << charset << " by " << size;
            EXPECT_WORKS(CloseHandle(handle, nullptr));
        }
    }
}

TEST_F(SFtpPeer, WholeFiles) {
    ASSERT_TRUE(server.start());
    ASSERT_TRUE(begin()) << logOf(sftp);
    sftp->put_PreserveDate(true);
    // The sizes cover an empty file, a single short request, exactly one read of 32755 bytes, and
    // many: at that size 3000001 makes 91 full reads and a last one of 19296 bytes.
    for (const size_t size : {0, 1, 32000, 32755, 3000001}) {
        const std::string data = noise(size);
        // The old date makes a kept time differ from the time of the transfer. It has to go up
        // with the file and come down again.
        runCommand("touch -d 2001-01-01 " + local.write("up", data));
        Watcher up, down;
        ASSERT_WORKS(UploadFileByName(f, here("up"), &up));
        ASSERT_WORKS(DownloadFileByName(f, here("down"), &down));
        EXPECT_TRUE(server.read("f") == data) << size;
        EXPECT_TRUE(readHere("down") == data) << size;
        EXPECT_EQ(sftp->get_XferByteCount(), size);
        // An empty file may finish without any percentage.
        EXPECT_TRUE(size == 0 || (up.percent == 100 && down.percent == 100));
        EXPECT_EQ(fs::last_write_time(local.path("down")), fs::last_write_time(local.path("up")));
    }
    const auto builder = make<ClsStringBuilder>();
    builder->m_str.setFromUtf8("ü");
    // The true asks for the byte-order mark, which arrives as FF FE before the text.
    EXPECT_WORKS(UploadSb(*builder, f, Text("utf-16"), true, nullptr));
    EXPECT_EQ(server.read("f"), std::string("\xFF\xFE\xFC\0", 4));
    EXPECT_WORKS(DownloadSb(f, Text("utf-16"), *builder, nullptr));
    // The mark is gone again after the download, and the text is added behind the "ü" that was
    // there.
    EXPECT_STREQ(builder->m_str.getUtf8(), "üü");

    const auto bd = make<ClsBinData>();
    bd->m_data.appendStr("x");
    // /dev/full can be opened, but each write to it fails for want of space, so the error comes
    // only after the transfer has begun.
    EXPECT_FALSE(sftp->UploadBd(*bd, Text("/dev/full"), nullptr));
    EXPECT_EQ(sftp->get_LastStatusCode(), 4);
    EXPECT_FALSE(sftp->DownloadFileByName(f, Text("/dev/full"), nullptr));
    fs::create_directory(local.path("dir"));
    // A folder in the place of the target must stay, and a folder as the source must not leave an
    // empty file behind.
    EXPECT_FALSE(sftp->DownloadFileByName(f, here("dir"), nullptr) || !fs::is_directory(local.path("dir")));
    EXPECT_FALSE(sftp->DownloadFileByName(Text("."), here("none"), nullptr) || fs::exists(local.path("none")));
    EXPECT_FALSE(sftp->UploadFileByName(f, here(""), nullptr));
    EXPECT_FALSE(sftp->UploadBd(*bd, Text("."), nullptr));
    EXPECT_WORKS(DownloadBd(f, *bd, nullptr));
    // f still has the 4 bytes of the UTF-16 text, so 5 shows that DownloadBd adds to the "x" and
    // that the failed uploads didn't touch f.
    EXPECT_EQ(bd->m_data.getSize(), 5u);
}

TEST_F(SFtpPeer, AFileThatLosesItsEndMeanwhileIsNotUploaded) {
    // Cuts the local file down to 1 byte while its upload is running, each time a percentage is
    // reported.
    struct Shortener : ProgressEvent {
        void pevPercentDone(int, bool&) override { fs::resize_file(path, 1); }
        std::string path;
    } shortener;
    shortener.path = local.write("up", noise(5000000));
    ASSERT_TRUE(server.start());
    ASSERT_TRUE(begin()) << logOf(sftp);
    EXPECT_FALSE(sftp->UploadFileByName(f, here("up"), &shortener));
    EXPECT_LOGGED(sftp, "has become shorter");
    // The local file has a single byte left, so the longer one on the server can't be a first part
    // of it.
    EXPECT_FALSE(sftp->ResumeUploadFileByName(f, here("up"), nullptr));
    EXPECT_LOGGED(sftp, "can't be the beginning");
}

TEST_F(SFtpPeer, ResumingBeyondFourGigabytes) {
    ASSERT_TRUE(server.start());
    ASSERT_TRUE(begin()) << logOf(sftp);
    // More than the 4294967296 that 32 bits can count, so an offset or size that is cut off on the
    // way shows up.
    constexpr int64_t kThere = 5000000000;
    const std::string tail = noise(100000);
    const auto tailOf = [](const std::string& path) {
        std::ifstream file(path);
        file.seekg(kThere);
        return std::string(std::istreambuf_iterator<char>(file), {});
    };
    // Growing an empty file this way normally takes no disk space, and makes all three begin with
    // the same zeros.
    for (const std::string& path : {local.write("up", ""), local.write("down", ""), server.write("f", "")})
        fs::resize_file(path, kThere);
    // Only the local file to be uploaded gets the tail; from there it has to travel to the server
    // and then into "down".
    std::ofstream(local.path("up"), std::ios::app) << tail;
    ASSERT_WORKS(ResumeUploadFileByName(f, here("up"), nullptr));
    // A second resume finds nothing left to send, which counts as success.
    ASSERT_WORKS(ResumeUploadFileByName(f, here("up"), nullptr));
    EXPECT_LOGGED(sftp, "Local file size already equal or larger than remote file size.");
    ASSERT_WORKS(ResumeDownloadFileByName(f, here("down"), nullptr));
    EXPECT_TRUE(tailOf(local.path("down")) == tail);
    EXPECT_TRUE(sftp->ResumeDownloadFileByName(f, here("down"), nullptr));
    EXPECT_EQ(sftp->get_XferByteCount64(), 0);

    // Cuts the file back to the zeros and the first 7 bytes of the tail, so the next download
    // starts inside the tail.
    fs::resize_file(local.path("down"), kThere + 7);
    sftp->put_UncommonOptions(Text("NoFetchFileAttributes"));
    ASSERT_WORKS(ResumeDownloadFileByName(f, here("down"), nullptr));
    EXPECT_TRUE(tailOf(local.path("down")) == tail);
    // With no file on the server, resuming sends the whole of it.
    EXPECT_WORKS(ResumeUploadFileByName(Text("new"), Text(local.write("small", "all")), nullptr));
    EXPECT_EQ(server.read("new"), "all");
}

TEST_F(SlowSFtpPeer, TreesByModeAndPattern) {
    ASSERT_TRUE(server.start());
    ASSERT_TRUE(begin()) << logOf(sftp);
    for (const char* dir : {"up/sub/empty", "up/private"}) fs::create_directories(local.path(dir));
    for (const char* name : {"a", "b.tmp", "sub/c&", "private/e"}) local.write(std::string("up/") + name, name);
    // A different content under a name that also exists locally, to tell the modes apart.
    server.write("tree/a", "the server's");
    sftp->put_SyncMustNotMatch(Text("*.tmp"));
    sftp->put_SyncMustNotMatchDir(Text("private"));
    const Text remote("tree");
    Watcher watcher;
    // The root on the server has to exist; it isn't created.
    EXPECT_FALSE(sftp->SyncTreeUpload(here("up"), Text("missing"), 0, true, nullptr));
    // Mode 1 sends only what the server doesn't have, so "a" is passed over. The patterns keep out
    // b.tmp and private, and empty folders are created and listed too.
    ASSERT_WORKS(SyncTreeUpload(here("up"), remote, 1, true, &watcher));
    EXPECT_EQ(synced(), "sub sub/c& sub/empty");
    EXPECT_PRED2(has, watcher.infos, "remotePath=\"tree/sub/c&amp;\"");
    // Mode 5 also sends a file that is there but differs, which leaves just "a".
    ASSERT_WORKS(SyncTreeUpload(here("up"), remote, 5, true, nullptr));
    EXPECT_EQ(synced(), "a");

    sftp->put_IncludeDotDirs(true);
    // This link leads back to its own folder, so the recursive downloads below would go round in
    // circles if they followed it.
    EXPECT_WORKS(SymLink(Text("."), Text("tree/loop"), nullptr));
    ASSERT_WORKS(SyncTreeDownload(Text("/tree"), here("down"), 0, false, nullptr));
    EXPECT_EQ(synced(), "a");
    sftp->put_SyncCreateAllLocalDirs(true);
    // With all folders asked for, created ones are listed with a slash at the end, even the empty
    // one.
    ASSERT_WORKS(SyncTreeDownload(remote, here("down"), 6, true, nullptr));
    EXPECT_EQ(synced(), "sub/ sub/c& sub/empty/");
    // Mode 3 has to fetch "a" again because the local one is now older, but must not bring back
    // the sub that was removed.
    runCommand("touch -d 2001-01-01 " + local.path("down/a") + "; rm -r " + local.path("down/sub"));
    sftp->put_SyncCreateAllLocalDirs(false);
    ASSERT_WORKS(SyncTreeDownload(remote, here("down"), 3, true, nullptr));
    EXPECT_EQ(synced(), "a");
    // Mode 4 isn't accepted for a download.
    EXPECT_FALSE(sftp->SyncTreeDownload(remote, here("down"), 4, true, nullptr));

    // Mode 99 deletes on the server what isn't found locally. A mistyped folder would therefore
    // empty the tree, so it must be refused, and not be created either.
    EXPECT_FALSE(sftp->SyncTreeDownload(remote, here("mistyped"), 99, true, nullptr) ||
                 fs::exists(local.path("mistyped")));
    ASSERT_WORKS(SyncTreeDownload(remote, here("down"), 99, true, nullptr));
    // Only sub/c& has no local counterpart, so it alone is deleted and listed, while "a" stays.
    EXPECT_EQ(synced(), "sub/c&");
    EXPECT_TRUE(fs::exists(server.home("tree/a")));
    EXPECT_FALSE(fs::exists(server.home("tree/sub/c&")));
}

TEST_F(SlowSFtpPeer, WhatStandsInTheWayOfATreeIsNotTheFileItself) {
    ASSERT_TRUE(server.start());
    ASSERT_TRUE(begin()) << logOf(sftp);
    // x and q are folders here but files on the server.
    fs::create_directories(local.path("up/x"));
    fs::create_directories(local.path("down/q"));
    for (const char* name : {"tree/x", "tree/q", "tree/shut/f"}) server.write(name, "");
    // Without the right to write, the folder can be listed and entered, but takes no new entry.
    fs::permissions(server.home("tree/shut"), fs::perms::owner_read | fs::perms::owner_exec);
    // Each cause has to name the path that is in the way, down to the root itself where that is a
    // file or doesn't exist.
    const std::tuple<const char*, const char*, const char*> uploads[] = {
        {"up", "tree", "cause: x: A file stands"},
        {"up", "tree/shut", "cause: x: The server has answered: Permission denied"},
        {"down", "tree", "cause: q: "},
        {"up", "tree/x", "cause: tree/x: The server has answered"},
        {"up", "none", "cause: none: The server has answered: No such file"},
        {"none", "tree", "/none: Local root directory not accessible"}};
    for (const auto& [from, to, cause] : uploads) {
        EXPECT_FALSE(sftp->SyncTreeUpload(here(from), Text(to), 1, true, nullptr)) << from << to;
        EXPECT_LOGGED(sftp, cause);
    }
    // The other way round: the local folder q stands where the file q should go.
    EXPECT_FALSE(sftp->SyncTreeDownload(Text("tree"), here("down"), 1, true, nullptr));
    EXPECT_LOGGED(sftp, "Is a directory");

    // Only what lies below it is left out.
    for (const char* dir : {"up/x/below", "up/shut/new", "up/z"}) {
        fs::create_directories(local.path(dir));
        local.write(dir + std::string("/f"), "");
    }
    EXPECT_FALSE(sftp->SyncTreeUpload(here("up"), Text("tree"), 1, true, nullptr));
    // The call as a whole fails, but z is still sent: a folder that can't be created costs only
    // its own contents.
    EXPECT_EQ(synced(), "z z/f");
    EXPECT_LOGGED(sftp, "failedPath: x");
    EXPECT_LOGGED(sftp, "cause: shut/new: The server has answered: Permission denied");
}

TEST_F(SFtpPeer, ATreeReachesAServerThatSetsNoTimes) {
    // -P makes the server refuse every setstat request, so files arrive but their times can't be
    // set. That has to remain a warning, or no tree could be sent to such a server.
    ASSERT_TRUE(server.startWithSubsystem("internal-sftp -P setstat"));
    ASSERT_TRUE(begin()) << logOf(sftp);
    for (const char* name : {"a", "b"}) local.write(name, name);
    ASSERT_WORKS(SyncTreeUpload(here(""), Text(""), 0, false, nullptr));
    EXPECT_EQ(synced(), "a b");
    EXPECT_LOGGED(sftp, "warning: The server refuses to set times");
}

TEST_F(SFtpPeer, ATreeGoesOnBehindAFileThatTheServerDoesNotOpen) {
    ASSERT_TRUE(server.start());
    ASSERT_TRUE(begin()) << logOf(sftp);
    for (const char* name : {"a", "b", "c"}) server.write(std::string("tree/") + name, name);
    // Without any rights b can't be opened, and a and c on both sides of it must still be
    // transferred.
    fs::permissions(server.home("tree/b"), fs::perms::none);
    EXPECT_FALSE(sftp->SyncTreeDownload(Text("tree"), here("in"), 0, false, nullptr));
    EXPECT_EQ(synced(), "a c");
    EXPECT_LOGGED(sftp, "cause: tree/b: The server has answered: Permission denied");
    // The download has left no b, so one is made here to let the upload meet the same refusal.
    local.write("in/b", "");
    EXPECT_FALSE(sftp->SyncTreeUpload(here("in"), Text("tree"), 0, false, nullptr));
    EXPECT_EQ(synced(), "a c");
    EXPECT_LOGGED(sftp, "cause: tree/b: The server has answered: Permission denied");
}

TEST_F(SlowSFtpPeer, ASynchronisationTouchesOnlyWhatIsReallyMissing) {
    ASSERT_TRUE(server.start());
    ASSERT_TRUE(begin()) << logOf(sftp);
    for (const char* name : {"tree/kept", "tree/pipe", "tree/unmounted/f"}) server.write(name, "the server's");
    fs::create_directories(local.path("in"));
    local.write("in/kept", "ours");
    // A pipe and a link that leads nowhere: both names are taken though neither is an ordinary
    // file. A check that follows the link would call it missing and write there.
    runCommand("cd " + local.path("in") + " && mkfifo pipe && ln -s nowhere unmounted");
    // A blank or carriage return behind the folder's name must not make it another folder, which
    // would then be filled with the whole tree.
    for (const char* dir : {"in", "in ", "in\r"}) {
        EXPECT_WORKS(SyncTreeDownload(Text("tree"), here(dir), 1, true, nullptr));
        EXPECT_EQ(synced(), "") << dir;
    }
    // Mode 99 may delete nothing here, since all three names exist locally in some form.
    EXPECT_WORKS(SyncTreeDownload(Text("tree"), here("in"), 99, true, nullptr));
    EXPECT_EQ(synced(), "");
    local.write("in/ new", "");
    EXPECT_WORKS(SyncTreeUpload(here("in"), Text("tree"), 1, true, nullptr));
    // Read directly, because synced() would lose the blank at the start of the name.
    EXPECT_EQ(textOf(sftp, &ClsSFtp::get_SyncedFiles), " new");

    // A byte-order mark is a part of the name.
    server.write("kept", "the server's");
    const std::string marked = server.write("\xEF\xBB\xBFkept", "another");
    sftp->put_SyncMustMatch(Text("*kept"));
    // The local folder has "kept" without a mark, so only the marked file on the server has no
    // counterpart and may be deleted.
    EXPECT_WORKS(SyncTreeDownload(Text(""), here("in"), 99, false, nullptr));
    EXPECT_TRUE(fs::exists(server.home("kept")));
    EXPECT_FALSE(fs::exists(marked));
}

TEST_F(SFtpPeer, TreesKeepTheBytesOfTheirNames) {
    const AnsiCodePage western(1252);
    ASSERT_TRUE(server.start());
    ASSERT_TRUE(begin()) << logOf(sftp);
    sftp->put_SyncCreateAllLocalDirs(true);
    const auto names = {
        "\xFC/Gr\xFC\xDF"
        "e",
        "\xFC/Gre",
        "\uEFFC/Gre",
        "e\u0301",
        "é",
        "a\\b/c\\d"};
    // The upload doesn't create its root folder, so it must be there beforehand.
    fs::create_directory(server.home("copy"));
    for (const std::string name : names) server.write("tree/" + name, name);
    ASSERT_WORKS(SyncTreeDownload(Text("tree"), here("tree"), 0, true, nullptr));
    ASSERT_WORKS(SyncTreeUpload(here("tree"), Text("copy"), 0, true, nullptr));
    for (const std::string name : names)
        EXPECT_TRUE(readHere("tree/" + name) == name && server.read("copy/" + name) == name) << name;
    // Only the é made of one character goes. The one made of two stays, and mode 99 must not
    // mistake it for the other.
    fs::remove(local.path("tree/é"));
    ASSERT_WORKS(SyncTreeDownload(Text("tree"), here("tree"), 99, true, nullptr));
    EXPECT_EQ(synced(), "é");
    // Here the backslash is part of an existing name, whereas in PathsAndListings "d\//" leads to
    // "d".
    EXPECT_EQ(listing("tree/a\\b"), "c\\d ");
}

TEST_F(SlowSFtpPeer, AFullDiskLeavesNothingThatLaterPassesForGood) {
    const std::string data = noise(1000001);
    local.write("up", data);
    ASSERT_TRUE(startBent());
    ASSERT_TRUE(beginWith("one write fails")) << logOf(sftp);
    EXPECT_FALSE(sftp->UploadFileByName(f, here("up"), nullptr) ||
                 sftp->ResumeUploadFileByName(f, here("up"), nullptr));
    EXPECT_EQ(sftp->get_LastStatusCode(), 4);
    EXPECT_FALSE(sftp->SyncTreeUpload(here(""), Text(""), 1, false, nullptr));
    // Mode 1 goes by what is there, so a half file left under its own name would later pass as
    // complete.
    EXPECT_EQ(sftp->FileExists(Text("up"), true, nullptr), 0);
    ASSERT_TRUE(beginWith("none")) << logOf(sftp);
    // Writes behind the failed one may have succeeded. If they left a gap, a resume that goes by
    // the size would skip it, which the comparison would reveal.
    EXPECT_WORKS(ResumeUploadFileByName(f, here("up"), nullptr));
    EXPECT_TRUE(server.read("f") == data);
}

TEST_F(SlowSFtpPeer, AbortsAndLostConnections) {
    ASSERT_TRUE(server.start());
    ASSERT_TRUE(begin()) << logOf(sftp);
    server.write("f", noise(20000000));
    Watcher aborter;
    aborter.abortsAt = 10;
    EXPECT_FALSE(sftp->DownloadFileByName(f, here("down"), &aborter));
    // The replies that were still under way answer nothing else.
    ASSERT_WORKS(ResumeDownloadFileByName(f, here("down"), nullptr));
    EXPECT_TRUE(readHere("down") == server.read("f"));
    // percent still holds the value that caused the abort, and would stop the upload at the first
    // check.
    aborter.percent = 0;
    // An aborted upload gives up the connection, unlike the download above, after which the same
    // session could go on.
    EXPECT_FALSE(sftp->UploadFileByName(Text("up"), here("down"), &aborter) || sftp->get_IsConnected());

    Text handle;
    ASSERT_TRUE(begin());
    ASSERT_TRUE(sftp->OpenFile(f, Text("readOnly"), Text("openExisting"), handle, nullptr));
    // Closes the connection beneath the client while the handle is still open.
    sftp->transport()->forcefulClose(sftp->getLogBase());
    Bytes bytes;
    // Eof must stay false: a caller that reads until Eof would otherwise take a broken transfer
    // for the whole file.
    EXPECT_FALSE(sftp->ReadFileBytes(handle, 10, bytes, nullptr) || sftp->Eof(handle));
    EXPECT_EQ(sftp->FileExists(f, true, nullptr), -1);
}

// Setting the property is a wish, and after connecting it reads as what was agreed. The wish
// itself is kept: the second server allows compression and gets it without another put.
TEST_F(SFtpPeer, EnableCompressionTellsWhatWasAgreed) {
    ASSERT_TRUE(server.start("Compression no\n"));
    sftp->put_EnableCompression(true);
    ASSERT_TRUE(connects(sftp, server.port()));
    EXPECT_FALSE(sftp->get_EnableCompression());
    server.stop();
    SshServer other;
    ASSERT_TRUE(other.start());
    ASSERT_TRUE(connects(sftp, other.port()));
    EXPECT_TRUE(sftp->get_EnableCompression());
}

TEST_F(SlowSFtpPeer, NewKeysCompressionAndCautiousSettings) {
    // 6000000 bytes are more than five times the limit, so new keys are agreed in the middle of
    // each transfer.
    ASSERT_TRUE(server.start("RekeyLimit 1M\n"));
    const std::string data = noise(6000000);
    local.write("up", data);
    sftp->put_EnableCompression(true);
    for (const char* options : {"", "SftpUploadProfile4", "TreadLightly"}) {
        sftp->put_UncommonOptions(Text(options));
        // Far more than a packet may carry, so the client can't simply use the value as it is.
        sftp->put_UploadChunkSize(999999);
        ASSERT_TRUE(begin()) << logOf(sftp);
        ASSERT_WORKS(UploadFileByName(f, here("up"), nullptr));
        ASSERT_WORKS(DownloadFileByName(f, here("down"), nullptr));
        EXPECT_TRUE(readHere("down") == data) << options;
        // Only the first round asks for compression.
        sftp->put_EnableCompression(false);
    }
}

TEST_F(SlowSFtpPeer, ABentServerGivesARightFileOrFalse) {
    ASSERT_TRUE(startBent());
    const std::string data = noise(1000001);
    local.write("up", data);
    // The two flags tell which direction must succeed in spite of the fault; the other has to
    // return false. Short and reordered replies are no error, and have to be put together rightly.
    const struct {
        const char* fault;
        bool uploads, downloads;
    } cases[] = {
        {"short and reordered", true, true},
        {"close fails", false, true},
        {"last write fails", false, true},
        {"read fails", true, false},
        {"too long", true, false},
        {"empty", true, false},
        {"dies", true, false},
        {"minds attributes", true, true},
        {"answers only with four under way", true, true},
    };
    for (const auto& c : cases) {
        // This fault holds its answers back until four requests are under way, and a client that
        // sends fewer would wait for nothing. It is the last case, so the option reaches no other.
        if (has(c.fault, "four")) sftp->put_UncommonOptions(Text("SftpUploadProfile4"));
        ASSERT_TRUE(beginWith(c.fault)) << logOf(sftp);
        EXPECT_EQ(sftp->UploadFileByName(f, here("up"), nullptr), c.uploads) << c.fault << logOf(sftp);
        EXPECT_TRUE(!c.uploads || server.read("f") == data) << c.fault;
        // The right content is put there directly, so that an upload that failed has no influence
        // on the download.
        server.write("f", data);
        EXPECT_EQ(sftp->DownloadFileByName(f, here("down"), nullptr), c.downloads) << c.fault << logOf(sftp);
        EXPECT_TRUE(!c.downloads || readHere("down") == data) << c.fault;
    }
    // Text before the protocol makes the session unusable: the connection is dropped, and the log
    // shows what was received.
    EXPECT_FALSE(beginWith("greets") || sftp->get_IsConnected());
    EXPECT_LOGGED(sftp, "Welcome");
}

TEST_F(SFtpPeer, AFailedDownloadLeavesTheOldFileAndWhatCanBeResumed) {
    const std::string data = noise(500001);
    ASSERT_TRUE(startBent());
    server.write("f", data);
    local.write("f", "old");
    EXPECT_FALSE(sftp->DownloadFileByName(f, here("f"), nullptr));  // without a connection
    // What is tried from home doesn't hide why the path that was given was refused.
    ASSERT_TRUE(beginWith("denies")) << logOf(sftp);
    EXPECT_FALSE(sftp->DownloadFileByName(Text("/secret"), here("f"), nullptr));
    // 3 is SFTP's "permission denied".
    EXPECT_EQ(sftp->get_LastStatusCode(), 3);
    EXPECT_LOGGED(sftp, "cause: /secret: The server has answered: Permission denied");
    ASSERT_TRUE(beginWith("none")) << logOf(sftp);
    // The local file still says "old", which isn't how the data begins, so the resume must not
    // simply go on from byte 3.
    ASSERT_WORKS(ResumeDownloadFileByName(f, here("f"), nullptr));
    EXPECT_TRUE(readHere("f") == data);

    const std::pair<std::string, const char*> faults[] = {
        {"read fails", "SSH_FXP_READ"}, {"ends early", "not equal to the expected"}, {"stalls", "IdleTimeoutMs"}};
    sftp->put_UncommonOptions(Text("ValidateExpectedSFtpSize"));
    for (const auto& [fault, reason] : faults) {
        ASSERT_TRUE(beginWith(fault)) << logOf(sftp);
        local.write("f", "old");
        Text handle;
        ASSERT_WORKS(OpenFile(f, Text("readOnly"), Text("openExisting"), handle, nullptr));
        // The stalled transfer goes through an open handle, which covers DownloadFile too; a
        // timeout of one second keeps the wait short.
        const bool byHandle = fault == "stalls";
        sftp->put_IdleTimeoutMs(byHandle ? 1000 : 30000);
        EXPECT_FALSE(byHandle ? sftp->DownloadFile(handle, here("f"), nullptr)
                              : sftp->DownloadFileByName(f, here("f"), nullptr));
        EXPECT_LOGGED(sftp, reason);
        // What arrived is kept in f.part, so the old file survives until the new one is complete.
        EXPECT_EQ(readHere("f"), "old");
        const std::string part = readHere("f.part");
        // Only the stalled case may break off with next to nothing received.
        EXPECT_TRUE(byHandle || part.size() > 50000) << part.size();
        // The part must be a true beginning without gaps, since the resume continues at its end.
        EXPECT_EQ(data.compare(0, part.size(), part), 0) << part.size();

        sftp->put_IdleTimeoutMs(30000);
        ASSERT_TRUE(beginWith("none"));
        ASSERT_WORKS(ResumeDownloadFileByName(f, here("f"), nullptr));
        EXPECT_TRUE(readHere("f") == data);
        EXPECT_FALSE(fs::exists(local.path("f.part")));
        // Only the rest may travel: a part of 100001 bytes leaves 400000 of the 500001.
        EXPECT_EQ(sftp->get_XferByteCount(), data.size() - part.size());
    }
    // With the size check off, a file may end before its stated size and still count as whole,
    // which the transfers below rely on.
    sftp->put_UncommonOptions(Text(""));
    // A local file that is already longer than the remote one is no error for a resume.
    local.write("f", data + "of a longer one");
    EXPECT_WORKS(ResumeDownloadFileByName(f, here("f"), nullptr));
    const Text shorterThanItsSize("/sys/devices/system/cpu/online");
    ASSERT_WORKS(DownloadFileByName(shorterThanItsSize, here("f"), nullptr));
    ASSERT_WORKS(UploadFileByName(f, shorterThanItsSize, nullptr));
    EXPECT_TRUE(has(readHere("f"), "0"));
    EXPECT_EQ(server.read("f"), readHere("f"));
    EXPECT_WORKS(DownloadFileByName(Text("/proc/version"), here("f"), nullptr));  // has a size of 0
    EXPECT_TRUE(has(readHere("f"), "Linux"));
}

TEST_F(SlowSFtpPeer, ALateReplyAnswersNoOtherRequest) {
    ASSERT_TRUE(startBent());
    ASSERT_TRUE(beginWith("late")) << logOf(sftp);
    server.write("tree/f", "the server's");
    local.write("f", "ours");
    // Too short for the late answer, so FileExists has to give up with -1. The answer may then
    // arrive while CreateDir waits for its own, and must not be taken for it.
    sftp->put_IdleTimeoutMs(100);
    EXPECT_EQ(sftp->FileExists(Text("missing"), true, nullptr), -1);
    sftp->put_IdleTimeoutMs(3000);
    EXPECT_WORKS(CreateDir(Text("new"), nullptr));
    EXPECT_FALSE(sftp->SyncTreeUpload(here(""), Text("tree"), 1, true, nullptr));
    // Mode 1 may send only what is surely missing, so a doubtful answer has to leave the server's
    // file alone.
    EXPECT_EQ(server.read("tree/f"), "the server's");
}

TEST_F(SlowSFtpPeer, ASynchronisationKeepsToItsFolderAndLeavesNoPart) {
    ASSERT_TRUE(startBent());
    ASSERT_TRUE(beginWith("bad names")) << logOf(sftp);
    server.write("out", "x");
    server.write("tree/good", "good");
    EXPECT_FALSE(sftp->SyncTreeDownload(Text("tree"), here("in"), 0, true, nullptr));
    EXPECT_LOGGED(sftp, "cause: ../out: No file can have this name here.");
    // Mode 99 with the same listing must not follow the name out of the tree and delete the file
    // there.
    EXPECT_FALSE(sftp->SyncTreeDownload(Text("tree"), here("in"), 99, true, nullptr));
    EXPECT_EQ(server.read("out"), "x");
    // A new content on the server, so that the failing download has something to replace.
    server.write("tree/good", noise(500000));
    ASSERT_TRUE(beginWith("read fails"));
    EXPECT_FALSE(sftp->SyncTreeDownload(Text("tree"), here("in"), 0, true, nullptr));
    std::string found;
    // grep prints each line behind its file name, so one comparison shows that "good" has kept its
    // first content and that no received part lies beside it.
    runCommand("cd " + local.dir() + " && grep -r ''", &found);
    EXPECT_EQ(found, "in/good:good\n");
}

}  // namespace
