// Against vsftpd and ProFTPD.

#include <sys/fsuid.h>
#include <unistd.h>

#include <algorithm>
#include <functional>
#include <random>
#include <set>
#include <thread>

#include "ftp/FtpClient.h"
#include "peers/FtpServer.h"
#include "peers/TestCa.h"
#include "pki/cert/ClsCert.h"
#include "support/Waiting.h"
#include "support/Zone.h"

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {

// The seed is fixed, so the same size gives the same bytes in each run, and a shorter noise is the
// beginning of a longer one. The values 0 to 22 include zero, line feed and carriage return: a
// transfer that ended at a zero or converted line ends would change the content. With so few
// values it can also be compressed.
std::string noise(size_t size) {
    std::mt19937 random(7);
    std::string bytes(size, 0);
    for (char& byte : bytes) byte = static_cast<char>(random() % 23);
    return bytes;
}

// Records the progress and can interfere in two ways: it aborts a transfer at a given percentage,
// or it keeps one file from being deleted.
struct Listener : ProgressEvent {
    void pevPercentDone(int percent, bool& abort) override {
        // The value is stored before the decision, so the percentage that led to the abort is in
        // the list, too.
        percents.push_back(percent);
        abort = percent >= abortAt;
    }
    void pevFtpVerifyDeleteFile(const char* path, bool& skip) override { skip = spared == path; }
    std::vector<int> percents;
    // Above 100, so by default no percentage reaches it and nothing is aborted.
    int abortAt = 101;
    std::string spared;
};

// False both if the task doesn't finish while we wait and if it finishes without success. The
// success is asked for second because it says nothing before the end.
bool asyncSucceeds(const FtpClient& client) {
    return waitUntil([&] { return client->get_AsyncFinished(); }) && client->get_AsyncSuccess();
}

TEST(SlowFtpPeer, FilesGoBothWaysInEveryMode) {
    // Has to live as long as the connections: it makes the authority of the test certificate
    // known, without which the client refuses the server.
    const ActiveRoot trusted;
    // Implicit TLS begins before the server's greeting, so a single port can't offer both kinds
    // and a second server is needed.
    FtpServer server, implicit;
    ASSERT_TRUE(server.startVsftpd());
    ASSERT_TRUE(implicit.startVsftpd("implicit_ssl=YES\n"));
    // An odd number, so the last block is not a full one for any buffer of even size.
    const std::string large = noise(3000001);
    for (const std::string tls : {"none", "explicit", "implicit"}) {
        for (const std::string way : {"PASV", "EPSV", "PORT"}) {
            SCOPED_TRACE(tls + " " + way);
            const FtpServer& peer = tls == "implicit" ? implicit : server;
            FtpClient client(peer.port());
            client->put_AuthTls(tls == "explicit");
            client->put_Ssl(tls == "implicit");
            client->put_Passive(way != "PORT");
            client->put_UseEpsv(way == "EPSV");
            ASSERT_TRUE(client->Connect(nullptr));
            // The order matters: the empty content has to replace the large one completely, and a
            // leftover would show at once. "x" comes last because the checks below expect it in
            // the local file.
            for (const std::string& content : {large, std::string(), std::string("x")}) {
                ASSERT_TRUE(client.put("f", content));
                // Compared within ASSERT_TRUE, so that a failure doesn't print megabytes of noise.
                ASSERT_TRUE(TempDir::read(peer.served("f")) == content);
                ASSERT_TRUE(client->GetFile(x("f"), x(client.local.path("f")), nullptr));
                ASSERT_TRUE(TempDir::read(client.local.path("f")) == content);
            }
            EXPECT_FALSE(client->GetFile(x("missing"), x(client.local.path("f")), nullptr));
            // The failed download must leave alone what the local file held before.
            EXPECT_EQ(TempDir::read(client.local.path("f")), "x");
            EXPECT_FALSE(client.put("missing/f", "x"));
            // Only "f" is there; the refused upload into a missing directory has created nothing.
            EXPECT_EQ(client->GetDirCount(nullptr), 1);
            EXPECT_TRUE(client.sent(way));
            // Data connections must be encrypted just when the control connection is, for explicit
            // and implicit TLS alike.
            EXPECT_EQ(client.sent("PROT P"), tls != "none");
            // Looks for the password in the log of what was sent, where it must not appear.
            EXPECT_FALSE(client.sent(FtpServer::kPassword));
            EXPECT_TRUE(client->Disconnect(nullptr));
            EXPECT_FALSE(client->get_IsConnected());
        }
    }
}

TEST(SlowFtpPeer, ResumesCompressesAndChecks) {
    const std::string whole = noise(700000);
    // The two servers differ in what they offer: the client sends XCRC only to ProFTPD, and only
    // there compressed transfers are tried.
    for (const bool isProftpd : {false, true}) {
        FtpServer server;
        // The server already has the first 300000 of 700000 bytes.
        server.serve("half", whole.substr(0, 300000));
        ASSERT_TRUE(isProftpd ? server.startProftpd() : server.startVsftpd());
        FtpClient client(server.port(), server.user());
        client->put_AutoXcrc(true);
        ASSERT_TRUE(client->Connect(nullptr));

        // Holds for the next transfer only, which is why it is set again before each one that is
        // to resume.
        client->put_RestartNext(true);
        ASSERT_TRUE(client.put("half", whole));
        // 700000 - 300000: only what the server lacks was sent.
        EXPECT_EQ(client->get_AsyncBytesSent64(), 400000);
        EXPECT_EQ(client.sent("XCRC half"), isProftpd);
        client->put_RestartNext(true);
        EXPECT_FALSE(client.put("half", whole));  // nothing is left to send
        client->put_RestartNext(true);
        // One byte shorter than the remote file, so it can't be its continuation.
        EXPECT_FALSE(client.put("half", whole.substr(1)));
        client->put_RestartNext(true);
        // With no remote file to go on from, the upload starts at the beginning and as an ordinary
        // STOR.
        EXPECT_TRUE(client.put("new", "abc"));
        EXPECT_TRUE(client.sent("STOR new"));
        // The directory doesn't exist either, so this path can be neither read nor written.
        const XString missing = x(client.local.path("missing/f"));
        // Calls that fail on the local side. They must use up the wish to resume all the same.
        const std::function<bool()> failures[] = {
            [&] { return client->PutFile(missing, x("new"), nullptr); },
            [&] { return client->GetFile(x("new"), missing, nullptr); },
            [&] { return client->PutTree(missing, nullptr); },
            [&] { return client->AsyncPutFileStart(missing, x("new")) && asyncSucceeds(client); },
        };
        for (const auto& fails : failures) {
            client->put_RestartNext(true);
            EXPECT_FALSE(fails());
            // If the flag had outlived the failure, then with "xyz" on the server only the fourth
            // byte would be sent, and the file would end as "xyzd".
            EXPECT_TRUE(client.put("new", "abcd"));
            EXPECT_EQ(client.get("new"), "abcd");
            ASSERT_TRUE(client.put("new", "xyz"));
        }
        // The two checks further down need these three bytes: one as a file shorter than the local
        // one, the other to skip its first byte.
        ASSERT_TRUE(client.put("new", "abc"));

        Listener listener;
        const std::string path = client.local.write("part", whole.substr(0, 350000));
        client->put_RestartNext(true);
        ASSERT_TRUE(client->GetFile(x("half"), x(path), &listener));
        EXPECT_TRUE(TempDir::read(path) == whole);
        // 350000 of 700000 bytes are there already, so the progress starts at 50 and not at 0.
        EXPECT_EQ(listener.percents.front(), 50);
        EXPECT_EQ(listener.percents.back(), 100);
        client->put_RestartNext(true);
        EXPECT_FALSE(client->GetFile(x("new"), x(path), nullptr));  // it is shorter than what we have
        XString reply;
        // Makes the next download start at offset 1, so "abc" arrives as "bc".
        ASSERT_TRUE(client->SendCommand(x("NextDownloadStartLoc 1"), reply, nullptr));
        EXPECT_EQ(client.get("new"), "bc");

        // Exactly two chunks with nothing left over, the case where an extra empty chunk or a lost
        // last one would show.
        ASSERT_TRUE(client->LargeFileUpload(x(path), x("chunks"), 350000, nullptr));
        EXPECT_TRUE(client.get("chunks") == whole);
        // An empty file has no chunk at all, yet it must replace the 700000 bytes that are on the
        // server.
        ASSERT_TRUE(client->LargeFileUpload(x(client.local.write("empty", "")), x("chunks"), 10, nullptr));
        EXPECT_EQ(client.get("chunks"), "");
        if (!isProftpd) continue;

        ASSERT_TRUE(client->get_HasModeZ());
        ASSERT_TRUE(client->SetModeZ(nullptr));
        ASSERT_TRUE(client->SetTypeBinary(nullptr));
        for (const std::string& content : {whole.substr(0, 40000), std::string()}) {  // ProFTPD pauses between reads
            ASSERT_TRUE(client.put("z", content));
            // Read from the server's disk, so this tells that the data was unpacked there, while
            // the download below tests the other direction.
            EXPECT_TRUE(TempDir::read(server.served("z")) == content);
            EXPECT_TRUE(client.get("z") == content);
        }
        // "half", "new", "chunks" and "z"; no temporary file is left over from the uploads.
        EXPECT_EQ(client->GetDirCount(nullptr), 4);
    }
}

TEST(SlowFtpPeer, CommandsTextsAndTimes) {
    FtpServer server;
    // TLS is required for the login and for data, but not for later commands, or else the control
    // channel could not go back to clear text below.
    ASSERT_TRUE(server.startProftpd("TLSOptions AllowClientRenegotiations\nTLSRequired auth+data\n"));
    // The password is wrong, too, so both the verification and the password have to be changed
    // before the second Connect.
    FtpClient client(server.port(), server.user(), "wrong");
    client->put_AuthTls(true);
    EXPECT_FALSE(client->Connect(nullptr));  // nobody has told it of our authority
    EXPECT_EQ(client->get_ConnectFailReason(), 201);
    client->put_RequireSslCertVerify(false);
    client->put_Password(x(FtpServer::kPassword));
    ASSERT_TRUE(client->Connect(nullptr));
    ClsCert* const cert = client->GetSslServerCert();
    ASSERT_TRUE(cert);
    // The certificate belongs to the caller, who has to release it.
    cert->deleteSelf();
    ASSERT_TRUE(client->ClearControlChannel(nullptr));

    XString out;
    // Quotes in a name are the hard case for the reply to PWD, where the server doubles them.
    ASSERT_TRUE(client->CreateRemoteDir(x("a \"b\""), nullptr));
    ASSERT_TRUE(client->ChangeRemoteDir(x("a \"b\""), nullptr));
    EXPECT_TRUE(client->GetCurrentRemoteDir(out, nullptr));
    EXPECT_TRUE(out.endsWithUtf8("/root/a \"b\"", false));
    ASSERT_TRUE(client->PutFileFromTextData(x("t"), x("é\n"), x("utf-16be"), nullptr));
    ASSERT_TRUE(client->AppendFileFromTextData(x("t"), x("z"), x("utf-16be"), nullptr));
    ASSERT_TRUE(client->RenameRemoteFile(x("t"), x("u"), nullptr));
    EXPECT_TRUE(client->GetRemoteFileTextC(x("u"), x("utf-16be"), out, nullptr));
    EXPECT_TRUE(out.equalsUtf8("é\nz"));
    // Three characters of two bytes each: "é" and the line feed from the first call, "z" from the
    // second. Neither call has written a byte order mark.
    EXPECT_EQ(client->GetSizeByName(x("u"), nullptr), 6);

    // 05:05:06 at +0100 is 04:05:06 GMT, which is 981173106 in Unix time. The time is then read
    // back by index in GMT and by name as local time, and both have to mean this same moment.
    ASSERT_TRUE(client->SetRemoteFileDateTimeStr(x("Sat, 03 Feb 2001 05:05:06 +0100"), x("u"), nullptr));
    ZelvaneFileTime time;
    ZelvaneSysTime local;
    EXPECT_TRUE(client->GetLastModifiedFTime(0, time, nullptr));
    EXPECT_EQ(time.toUnixTime64(), 981173106);
    EXPECT_TRUE(client->GetLastModifiedTimeByName(x("u"), local, nullptr));
    EXPECT_EQ(local.toUnixTime_gmt64(), 981173106);
    EXPECT_TRUE(client->GetXmlDirListing(x("*"), out, nullptr));
    EXPECT_TRUE(out.containsSubstringUtf8("<size>6</size>"));
    // The listing has one entry, at index 0; the index behind the last one fails.
    EXPECT_FALSE(client->GetFilename(1, out, nullptr));
    ASSERT_TRUE(client->CreateRemoteDir(x("dir"), nullptr));
    ASSERT_TRUE(client.put("dir/inside", "1"));
    // A directory's name as the pattern lists what is in it, not the directory itself.
    client->put_ListPattern(x("dir"));
    EXPECT_EQ(client->GetDirCount(nullptr), 1);
    EXPECT_TRUE(client->GetFilename(0, out, nullptr));
    EXPECT_TRUE(out.equalsUtf8("inside"));

    // Sent before the switch to ASCII, so the server's file has bare line feeds. In ASCII mode it
    // sends them as CR and LF, which the first download keeps and mode 3 turns into a lone CR.
    ASSERT_TRUE(client.put("lines", "1\n2\n"));
    ASSERT_TRUE(client->SetTypeAscii(nullptr));
    EXPECT_EQ(client.get("lines"), "1\r\n2\r\n");
    client->put_CrlfMode(3);
    EXPECT_EQ(client.get("lines"), "1\r2\r");
}

TEST(FtpPeer, FilesMoveAwayWhileTheListingIsGoneThrough) {
    FtpServer server;
    fs::create_directories(server.served("done"));
    ASSERT_TRUE(server.startVsftpd());
    // Once with FEAT, from which the client learns that the server has SIZE, and once without,
    // where it has to find the sizes another way.
    for (const bool hasSize : {true, false}) {
        for (const std::string name : {"a", "b", "c", "d"}) server.serve(name, name);
        FtpClient client(server.port());
        client->put_AutoFeat(hasSize);
        ASSERT_TRUE(client->Connect(nullptr));
        const auto size = [&](const XString& name) { return client->GetSizeByName(name, nullptr); };
        // Files leave the directory while the index goes up and the count is asked for each time.
        // If the listing were read anew after a rename, the entries would move down and every
        // other file would be skipped.
        for (int i = 0; i < client->GetDirCount(nullptr); ++i) {
            XString name;
            ASSERT_TRUE(client->GetFilename(i, name, nullptr));
            if (name.equalsUtf8("done")) continue;
            // Each file holds its own name, one letter.
            EXPECT_EQ(size(name), 1);
            EXPECT_TRUE(client->RenameRemoteFile(name, x(std::string("done/") + name.getUtf8()), nullptr));
        }
        EXPECT_EQ(readTree(server.served()),
                  (Tree{{"done/", ""}, {"done/a", "a"}, {"done/b", "b"}, {"done/c", "c"}, {"done/d", "d"}}));

        // From here on the sizes must follow the client's own changes: after the second upload 2
        // and not the listed 1, and after the rename the new name has the size while the old one
        // is unknown.
        ASSERT_TRUE(client.put("a", "1"));
        client->ClearDirCache();
        EXPECT_EQ(client->GetDirCount(nullptr), 2);
        ASSERT_TRUE(client.put("a", "22"));
        EXPECT_EQ(size(x("a")), 2);
        ASSERT_TRUE(client->RenameRemoteFile(x("a"), x("b"), nullptr));
        EXPECT_EQ(size(x("a")), -1);
        EXPECT_EQ(size(x("b")), 2);
        // Leaves only "done" for the second pass, whose renames replace the files in there.
        ASSERT_TRUE(client->DeleteRemoteFile(x("b"), nullptr));
    }
}

// What a program that moves files away asks for. A name is empty behind the last one.
struct FtpSteps {
    std::function<int()> count;
    std::function<std::string(int)> name;
    std::function<void(const std::string&)> move;
};

// The loops ask for opposite things. Those that count upwards need the indexes to stay as they
// were while files move away; those that take the first or the last one "while there are any" need
// moved files to vanish from the listing. The client has to serve both without being told which
// kind is running.
const struct {
    const char* name;
    void (*run)(const FtpSteps& ftp);
    bool mustEmpty = false;  // ends only when nothing is listed
} kMovingLoops[] = {
    {"names first",
     [](const FtpSteps& ftp) {
         std::vector<std::string> names;
         // Counted once, and all names are read before anything moves, so this is the simplest
         // case.
         for (int i = 0, n = ftp.count(); i < n; ++i) names.push_back(ftp.name(i));
         for (const std::string& name : names) ftp.move(name);
     }},
    {"upwards",
     [](const FtpSteps& ftp) {
         // Here files move between two names, and index i must still mean the i-th entry of the
         // listing that was counted.
         for (int i = 0, n = ftp.count(); i < n; ++i) ftp.move(ftp.name(i));
     }},
    {"upwards, counted each time, all shown before",
     [](const FtpSteps& ftp) {
         // Reading all names first must not make the client believe that a new pass has begun when
         // index 0 comes again.
         for (int i = 0; i < ftp.count(); ++i) ftp.name(i);
         for (int i = 0; i < ftp.count(); ++i) ftp.move(ftp.name(i));
     }},
    {"downwards",
     [](const FtpSteps& ftp) {
         for (int i = ftp.count() - 1; i >= 0; --i) ftp.move(ftp.name(i));
     }},
    {"downwards, counted each time",
     [](const FtpSteps& ftp) {
         // Needs the count to stay above 0 until the last name was given out, or files at the
         // lower indexes would be left behind.
         for (int i = ftp.count() - 1; i >= 0 && ftp.count() > 0; --i) ftp.move(ftp.name(i));
     }},
    {"downwards, each name asked for twice, all shown before",
     [](const FtpSteps& ftp) {
         for (int i = 0, n = ftp.count(); i < n; ++i) ftp.name(i);
         // The name is asked for once to look at it and once to move it; both calls have to give
         // the same one.
         for (int i = ftp.count() - 1; i >= 0; --i)
             if (!ftp.name(i).empty()) ftp.move(ftp.name(i));
     }},
    {"upwards until there is none",
     [](const FtpSteps& ftp) {
         std::string name;
         // Relies on an empty name behind the last entry; there is no count to stop it.
         for (int i = 0; !(name = ftp.name(i)).empty(); ++i) ftp.move(name);
     }},
    {"the last one while there are any",
     [](const FtpSteps& ftp) {
         // If moved files stayed in the listing, this would ask for the same last one over and
         // over.
         for (int n; (n = ftp.count()) > 0;) ftp.move(ftp.name(n - 1));
     },
     true},
    {"the first one while there are any",
     [](const FtpSteps& ftp) {
         while (ftp.count() > 0) ftp.move(ftp.name(0));
     },
     true},
    {"the first one until there is none",
     [](const FtpSteps& ftp) {
         for (std::string name; !(name = ftp.name(0)).empty();) ftp.move(name);
     },
     true},
};

TEST(FtpPeer, FilesMoveAwayRoundAfterRound) {
    // The limit for calls in one round. It turns a loop that would not end into a failed
    // expectation.
    constexpr int kMostSteps = 50;
    FtpServer server;
    for (const char* dir : {"in/25", "in/done", "away"}) fs::create_directories(server.served(dir));
    ASSERT_TRUE(server.startVsftpd());
    for (const auto& loop : kMovingLoops) {
        // Into a directory below the current one, to an absolute path elsewhere, and to a new name
        // in the same place, which the pattern "*" goes on listing.
        for (const std::string way : {std::string("done/"), server.served("away/"), std::string(".bak")}) {
            for (const std::string pattern : {"*", "*.csv"}) {
                if (loop.mustEmpty && pattern == "*") continue;  // which lists directories, too
                SCOPED_TRACE(std::string(loop.name) + ", " + way + ", " + pattern);
                FtpClient client(server.port());
                ASSERT_TRUE(client->Connect(nullptr) && client->ChangeRemoteDir(x("in"), nullptr));
                client->put_ListPattern(x(pattern));
                int round = 0, numSteps = 0;
                const auto count = [&] {
                    // Past the limit the count is 0 and, below, the names are empty, so that all
                    // kinds of loops come to an end.
                    if (++numSteps > kMostSteps) return 0;
                    // Both ways to count take turns: rounds 1 and 3 call the method, rounds 2 and
                    // 4 read the property. A new listing must come from either.
                    return round % 2 ? client->get_NumFilesAndDirs() : client->GetDirCount(nullptr);
                };
                const auto name = [&](int index) {
                    XString found;
                    if (++numSteps <= kMostSteps) client->GetFilename(index, found, nullptr);
                    return std::string(found.getUtf8());
                };
                const auto move = [&](const std::string& from) {
                    // With "*" the directories and the files already renamed to ".bak" are listed
                    // as well; those stay where they are.
                    if (fs::path(from).extension() != ".csv") return;
                    const std::string to = way == ".bak" ? from + way : way + from;
                    EXPECT_TRUE(client->RenameRemoteFile(x(from), x(to), nullptr)) << from;
                };
                // Three files, one, none, then two, all for the same client, so a listing kept
                // from the round before would give wrong names. "20" sorts in front of the
                // directory "25", which changes the indexes against the first round.
                for (const auto& files : {std::vector{"30", "31", "32"}, {"20"}, {}, {"40", "41"}}) {
                    ++round;
                    for (const std::string file : files) server.serve("in/" + file + ".csv", "x");
                    numSteps = 0;
                    loop.run({count, name, move});
                    EXPECT_LE(numSteps, kMostSteps);
                    for (const auto& entry : fs::directory_iterator(server.served("in")))
                        EXPECT_NE(entry.path().extension(), ".csv") << "round " << round << ": " << entry.path();
                }
                // The next client starts from a clean directory, without the ".bak" files and the
                // contents of "done".
                fs::remove_all(server.served("in"));
                for (const char* dir : {"in/25", "in/done"}) fs::create_directories(server.served(dir));
            }
        }
    }
}

TEST(FtpPeer, SizesByIndexBetweenRenames) {
    FtpServer server;
    fs::create_directories(server.served("away"));
    ASSERT_TRUE(server.startVsftpd());
    // The name tells the size: "333.csv" has three bytes.
    for (const std::string content : {"1", "22", "333", "4444"}) server.serve(content + ".csv", content);
    FtpClient client(server.port());
    client->put_ListPattern(x("*.csv"));
    ASSERT_TRUE(client->Connect(nullptr));
    for (int size = 1; size <= 2; ++size) {
        ASSERT_GT(client->GetDirCount(nullptr), 0);
        // The count has begun a new pass, so index 0 is the first file still there: 1 byte in the
        // first round, 2 in the second.
        EXPECT_EQ(client->GetSize(0, nullptr), size);  // of the file that is named next
        XString name;
        ASSERT_TRUE(client->GetFilename(0, name, nullptr));
        ASSERT_TRUE(client->RenameRemoteFile(name, x(server.served("away/") + name.getUtf8()), nullptr));
        EXPECT_EQ(client->GetSize(0, nullptr), size);  // of the one that has just moved
    }
    EXPECT_GT(client->GetDirCount(nullptr), 0);
    EXPECT_EQ(client->GetSize(0, nullptr), 3);
    // From here on the log shows whether the answers come from the listing the client has or from
    // new questions to the server.
    client->ClearSessionLog();
    EXPECT_EQ(client->GetDirCount(nullptr), 2);
    EXPECT_FALSE(client.sent("LIST"));  // for each entry

    // Who deletes an older file of a listed name elsewhere keeps the listing, and its sizes.
    server.serve("away/333.csv", "");
    // The first pass deletes the file of the same name elsewhere, the second only asks again. In
    // both, index 0 must still be "333.csv" in the current directory.
    for (const bool isThere : {true, false}) {
        XString name;
        ASSERT_TRUE(client->GetFilename(0, name, nullptr));
        EXPECT_TRUE(name.equalsUtf8("333.csv"));
        if (isThere) ASSERT_TRUE(client->DeleteRemoteFile(x(server.served("away/333.csv")), nullptr));
    }
    EXPECT_EQ(client->GetSizeByName(x("4444.csv"), nullptr), 4);
    // So the size of 4 came from the listing.
    EXPECT_FALSE(client.sent("SIZE"));
}

TEST(FtpPeer, WhatComesBehindTheDownloadsIsNotMovedWithThem) {
    FtpServer server;
    fs::create_directories(server.served("away"));
    ASSERT_TRUE(server.startVsftpd());
    FtpClient client(server.port());
    client->put_ListPattern(x("*.csv"));
    ASSERT_TRUE(client->Connect(nullptr));
    const auto moves = [&](const std::string& name) {
        return client->RenameRemoteFile(x(name), x(server.served("away/") + name), nullptr);
    };
    for (const std::string round : {"1", "2", "3", "4"}) {
        // What this round has downloaded, the only files it may move.
        std::set<std::string> fetched;
        server.serve(round + ".csv", "x");
        for (int i = 0; i < client->GetDirCount(nullptr); ++i) {
            XString name;
            ASSERT_TRUE(client->GetFilename(i, name, nullptr));
            ASSERT_TRUE(client->AsyncGetFileStart(name, x(client.local.path("f"))) && asyncSucceeds(client));
            fetched.insert(name.getUtf8());
        }
        // Arrives between the downloads and the moves. If the second loop saw it, a file would be
        // moved away that nobody has fetched. It belongs to the next round.
        server.serve("late" + round + ".csv", "x");
        if (round == "3") {  // by the names that it has; the next round must not get them again
            // The count must not have grown by the late file.
            EXPECT_EQ(client->GetDirCount(nullptr), static_cast<int>(fetched.size()));
            for (const std::string& name : fetched) ASSERT_TRUE(moves(name));
            continue;
        }
        for (int i = 0; i < client->GetDirCount(nullptr); ++i) {
            XString name;
            ASSERT_TRUE(client->GetFilename(i, name, nullptr));
            EXPECT_EQ(fetched.count(name.getUtf8()), 1u) << name.getUtf8();
            ASSERT_TRUE(moves(name.getUtf8()));
        }
    }
}

// Has what is easily lost: a comma, an accent with a blank, an empty directory and an empty file.
// Directories end with a slash and have no content.
const Tree kTree = {{"a,b.txt", "1"},  {"empty/", ""},    {"sub/", ""},
                    {"sub/é x", "22"}, {"sub/deep/", ""}, {"sub/deep/zero", ""}};

TEST(SlowFtpPeer, TreesGoBothWaysAndStayInStep) {
    const ActiveRoot trusted;
    // The two kinds differ in what they tell: vsftpd lists with LIST, ProFTPD with MLSD.
    for (const std::string kind : {"LIST", "MLSD"}) {
        SCOPED_TRACE(kind);
        FtpServer server;
        ASSERT_TRUE(kind == "LIST" ? server.startVsftpd() : server.startProftpd());
        FtpClient client(server.port(), server.user());
        client->put_AuthTls(true);
        ASSERT_TRUE(client->Connect(nullptr));
        client->put_CommandCharset(x("utf-8"));
        client->put_DirListingCharset(x("utf-8"));
        const std::string up = client.local.path("up"), down = client.local.path("down");
        const auto synced = [&] { return client.text(&ClsFtp2::get_SyncedFiles); };
        writeTree(up, kTree);
        // Whichever zone the times of LIST are taken for, the server's files are newer.
        for (const auto& entry : kTree)
            fs::last_write_time(up + "/" + entry.first, fs::file_time_type::clock::now() - std::chrono::hours(48));

        // A leftover of this kind is passed over by the upload, and the one put on the server
        // below by the download, as the comparisons with kTree show.
        writeTree(up, {{"sub/zvz_a.tmp", "what a killed program has left"}});
        ASSERT_TRUE(client->PutTree(x(up), nullptr));
        EXPECT_EQ(readTree(server.served()), kTree);
        fs::remove(up + "/sub/zvz_a.tmp");
        ASSERT_TRUE(client.put("zvz_b.tmp", "the same"));
        ASSERT_TRUE(client->DownloadTree(x(down), nullptr));
        EXPECT_EQ(readTree(down), kTree);
        // Right after both copies the three trees are the same, so neither direction may find
        // anything to do.
        EXPECT_TRUE(client->SyncRemoteTree(x(up), 5, nullptr)) << synced();
        EXPECT_EQ(synced(), "");
        EXPECT_TRUE(client->SyncLocalTree(x(down), 6, nullptr)) << synced();
        EXPECT_EQ(synced(), "");

        // One real change, from two bytes to three, and two files that the patterns below exclude.
        writeTree(up, {{"sub/é x", "333"}, {"new.tmp", "4"}, {"cache/c", "5"}});
        client->put_SyncMustNotMatch(x("*.tmp"));
        client->put_SyncMustNotMatchDir(x("cache"));
        // Just lists what would be sent, with local paths. That nothing was uploaded shows in the
        // next call, which still has this file to send.
        ASSERT_TRUE(client->SyncRemoteTree2(x(up), 4, true, true, nullptr));
        EXPECT_EQ(client.text(&ClsFtp2::get_SyncPreview), up + "/sub/é x\r\n");
        EXPECT_TRUE(client->SyncRemoteTree(x(up), 4, nullptr));
        EXPECT_EQ(synced(), "sub/é x");
        EXPECT_TRUE(client->SyncLocalTree(x(down), 5, nullptr));
        EXPECT_EQ(synced(), "sub/é x");
        XString xml;
        EXPECT_TRUE(client->DirTreeXml(xml, nullptr)) << xml.getUtf8();
        EXPECT_TRUE(xml.matchesUtf8("*<dir name=\"sub\">*<file sz=\"3\" dt=*>é x<*", true)) << xml.getUtf8();

        // A local directory that doesn't exist must be an error. Taken for an empty one, it would
        // have the whole remote tree deleted.
        EXPECT_FALSE(client->SyncDeleteRemote(x(down + "typo"), nullptr));
        fs::remove(down + "/sub/deep/zero");
        EXPECT_TRUE(client->SyncDeleteRemote(x(down), nullptr));
        EXPECT_EQ(synced(), "sub/deep/zero");
        Listener listener;
        // The listener gets the full path from the server's root, unlike the lists of synced
        // files, which are relative.
        listener.spared = "/sub/é x";
        EXPECT_TRUE(client->DeleteTree(&listener));
        // The directory stays because the spared file is in it, and this doesn't count as a
        // failure.
        EXPECT_EQ(readTree(server.served()), (Tree{{"sub/", ""}, {"sub/é x", "333"}}));
    }
}

TEST(FtpPeer, NamesThatTheCharsetLacksComeBackAsTheyWent) {
    // Windows-1252 has "é" but neither the Chinese nor the Cyrillic letters.
    const Tree tree = {{"a文", "1"}, {"é", "2"}, {"Ёж/", ""}, {"Ёж/x", "3"}};
    FtpServer server;
    ASSERT_TRUE(server.startVsftpd());
    FtpClient client(server.port());
    ASSERT_TRUE(client->Connect(nullptr));
    client->put_CommandCharset(x("windows-1252"));
    client->put_DirListingCharset(x("windows-1252"));
    const std::string up = client.local.path("up"), down = client.local.path("down");
    writeTree(up, tree);
    ASSERT_TRUE(client->PutTree(x(up), nullptr));
    ASSERT_TRUE(client->DownloadTree(x(down), nullptr));
    EXPECT_EQ(readTree(down), tree);
    // No file is sent again, so the names that the server lists are recognised as those of the
    // local files.
    EXPECT_TRUE(client->SyncRemoteTree(x(up), 1, nullptr));
    EXPECT_TRUE(client.text(&ClsFtp2::get_SyncedFiles).empty());
    fs::remove_all(down + "/é");
    EXPECT_TRUE(client->SyncLocalTree(x(down), 4, nullptr));
    // Mode 4 doesn't bring back a file that is missing here, whereas mode 1 below does.
    EXPECT_FALSE(fs::exists(down + "/é"));
    // The blank behind the path is dropped. Taken for a new directory, it would have had all the
    // files fetched and not just "é".
    EXPECT_TRUE(client->SyncLocalTree(x(down + " "), 1, nullptr));
    EXPECT_EQ(client.text(&ClsFtp2::get_SyncedFiles), "é");

    server.serve("x\x81", "no character");
    XString listing;
    EXPECT_TRUE(client->GetTextDirListing(x("x*"), listing, nullptr));
    // The charset has no character for the byte 0x81. It is shown as U+EF81, whose low byte is the
    // original one, so nothing is lost and the name can be sent back.
    EXPECT_TRUE(listing.containsSubstringUtf8("x\uEF81"));
}

// Names that look alike, or would if a byte were lost. Each file holds the bytes of its name.
const char* const kNames[] = {"e\u0301", "é",         "Gr\xFC\xDF\x65.txt",
                              "Gre.txt", "Grüße.txt", "x\x81",
                              "x",       "文\xE6",    "文",
                              "\uEFFC",  "\xFC",      "lead",
                              "  lead",  "lead ",     "a -> b",
                              "100%",    "a;b",       "\"q\"",
                              "[a]",     "_q_"};

TEST(FtpPeer, TheNameThatIsShownFindsTheFileAndNoOther) {
    // The first charset is for names in commands, the second for names in listings. They may
    // differ, and a name from the listing must still reach its file.
    const struct {
        const char *command, *listing;
    } charsets[] = {{"utf-8", "utf-8"}, {"ansi", "ansi"}, {"ansi", "utf-8"}, {"utf-8", "windows-1251"}};
    for (const bool isProftpd : {false, true}) {
        FtpServer server;
        ASSERT_TRUE(isProftpd ? server.startProftpd() : server.startVsftpd());
        for (const auto& charset : charsets) {
            if (isProftpd && &charset != charsets) break;
            SCOPED_TRACE(charset.command + std::string(" and ") + charset.listing);
            std::set<std::string> left;
            for (const std::string name : kNames) {
                // The content is the name's own bytes, so whatever is downloaded tells which file
                // it was, however the name was shown or saved locally.
                server.serve(*left.insert(name).first, name);
                fs::permissions(server.served(name), fs::perms::all);  // ProFTPD isn't root
            }
            FtpClient client(server.port(), server.user());
            ASSERT_TRUE(client->Connect(nullptr));
            client->put_CommandCharset(x(charset.command));
            client->put_DirListingCharset(x(charset.listing));
            const int count = static_cast<int>(left.size());
            // As many files as names: had two of them been saved under one local name, one would
            // be missing from the contents compared below.
            EXPECT_EQ(client->MGetFiles(x("*"), x(client.local.dir()), nullptr), count);
            std::set<std::string> fetched;
            for (const auto& file : readTree(client.local.dir())) fetched.insert(file.second);
            EXPECT_EQ(fetched, left);
            ASSERT_EQ(client->GetDirCount(nullptr), count);
            for (int i = 0; i < count; ++i) {
                XString name;
                ASSERT_TRUE(client->GetFilename(i, name, nullptr));
                // Gives the true name on the server for the name that was shown.
                const std::string bytes = client.get(name.getUtf8());
                EXPECT_EQ(client->GetSizeByName64(name, nullptr), static_cast<int64_t>(bytes.size()));
                ASSERT_TRUE(client->PutFileFromTextData(name, x("new"), x("utf-8"), nullptr)) << name.getUtf8();
                EXPECT_EQ(TempDir::read(server.served(bytes)), "new") << name.getUtf8();
                // Erased exactly once, so no two shown names have led to the same file.
                ASSERT_EQ(left.erase(bytes), 1) << name.getUtf8();
                ASSERT_TRUE(client->DeleteRemoteFile(name, nullptr)) << name.getUtf8();
                std::set<std::string> found;
                for (const auto& entry : fs::directory_iterator(server.served())) found.insert(entry.path().filename());
                // Checked after each deletion and not only at the end, to catch the moment when a
                // wrong file goes.
                ASSERT_EQ(found, left);
            }
        }
    }
}

// What one side writes as a letter and its accent, the other has as one character.
TEST(FtpPeer, TreesStayInStepWhateverTheAccents) {
    // "č" and "ú" are split on the server and whole here; the Korean syllable is the other way
    // round. The last name is no valid UTF-8 and has to match byte by byte.
    const Tree remote = {{"c\u030C가", "1"}, {"u\u0301/", ""}, {"u\u0301/o\u0301", "2"}, {"Gr\xFC", "3"}},
               local = {{"č\u1100\u1161", "1"}, {"ú/", ""}, {"ú/ó", "2"}, {"Gr\xFC", "3"}};
    FtpServer server;
    for (const auto& [name, content] : remote)
        if (name.back() != '/') server.serve(name, content);
    ASSERT_TRUE(server.startVsftpd());
    FtpClient client(server.port());
    ASSERT_TRUE(client->Connect(nullptr));
    client->put_DirListingCharset(x("utf-8"));
    const auto synced = [&] { return client.text(&ClsFtp2::get_SyncedFiles); };
    const std::string same = client.local.path("same"), other = client.local.path("other");
    ASSERT_TRUE(client->DownloadTree(x(same), nullptr));
    // Into an empty place the names come as the server writes them.
    EXPECT_EQ(readTree(same), remote);
    writeTree(other, local);
    for (const std::string& tree : {same, other}) {
        SCOPED_TRACE(tree);
        // Deletion comes first, as it does the most harm: a file whose name wasn't matched with
        // its local twin would be removed from the server.
        EXPECT_TRUE(client->SyncDeleteRemote(x(tree), nullptr)) << synced();
        EXPECT_EQ(synced(), "");
        EXPECT_TRUE(client->SyncLocalTree(x(tree), 1, nullptr)) << synced();
        EXPECT_EQ(synced(), "");
        EXPECT_TRUE(client->SyncRemoteTree(x(tree), 1, nullptr)) << synced();
        EXPECT_EQ(synced(), "");
    }
    EXPECT_EQ(readTree(server.served()), remote);
    ASSERT_TRUE(client->DownloadTree(x(other), nullptr));
    // Existing files are written under the names they have here, without a second set in the
    // server's spelling.
    EXPECT_EQ(readTree(other), local);
}

// LIST has the server's clock, no seconds, and no name that begins with a dot.
TEST(FtpPeer, TreesStayInStepWhateverTheListingLacks) {
    const Tree tree = {{".htaccess", "1"}, {".config/", ""}, {".config/x", "2"}, {"a", "price 100"}};
    FtpServer server;
    ASSERT_TRUE(server.startVsftpd());
    FtpClient client(server.port());
    ASSERT_TRUE(client->Connect(nullptr));
    const auto synced = [&] { return client.text(&ClsFtp2::get_SyncedFiles); };
    // At least two minutes back, so the seconds that are added below still lie in the past.
    const auto minute = std::chrono::floor<std::chrono::minutes>(fs::file_time_type::clock::now()) - 2min;
    // Listings show files this old with a year in place of the time, so only the date is known.
    const auto day = minute - minute.time_since_epoch() % 24h, lastYear = day - 400 * 24h;  // listed without a time
    for (const std::string zone : {"America/New_York", "Europe/Berlin"}) {
        SCOPED_TRACE(zone);
        const Zone ours(zone.c_str());
        // The first six letters of the zone, which has a slash that would otherwise make a
        // directory.
        const std::string local = client.local.path(zone.substr(0, 6)), old = local + "old";
        writeTree(server.served(), {{"early", ""}, {"late", ""}});
        fs::last_write_time(server.served("early"), lastYear + 10min);
        // Ten minutes from either end of the day: with an offset to the west the early file falls
        // on the day before, with one to the east the late file on the day after. Neither may look
        // changed in the second pass.
        fs::last_write_time(server.served("late"), lastYear + 23h + 50min);
        EXPECT_TRUE(client->SyncLocalTree(x(old), 2, nullptr)) << synced();
        EXPECT_NE(synced(), "");
        EXPECT_TRUE(client->SyncLocalTree(x(old), 2, nullptr)) << synced();
        EXPECT_EQ(synced(), "");
        EXPECT_TRUE(client->SyncRemoteTree(x(old), 5, nullptr)) << synced();
        EXPECT_EQ(synced(), "");
        ASSERT_TRUE(client->DeleteTree(nullptr));

        writeTree(server.served(), tree);
        fs::last_write_time(server.served("a"), minute + 10s);
        ASSERT_TRUE(client->SyncLocalTree(x(local), 2, nullptr));
        EXPECT_EQ(readTree(local), tree);
        // The listing has no seconds, yet the local file gets the exact time.
        EXPECT_EQ(fs::last_write_time(local + "/a"), minute + 10s);

        // As long as before and within the same minute, so neither the size nor the listed time
        // tells that the file is new; only the seconds do.
        writeTree(server.served(), {{"a", "price 200"}});
        fs::last_write_time(server.served("a"), minute + 20s);
        EXPECT_TRUE(client->SyncLocalTree(x(local), 2, nullptr)) << synced();
        EXPECT_EQ(synced(), "a");
        EXPECT_TRUE(client->SyncLocalTree(x(local), 2, nullptr)) << synced();
        EXPECT_EQ(synced(), "");
        writeTree(local, {{"a", "price 300"}});
        // The same in the other direction: ten seconds newer than the server's file and of equal
        // size.
        fs::last_write_time(local + "/a", minute + 30s);
        EXPECT_TRUE(client->SyncRemoteTree(x(local), 5, nullptr)) << synced();
        EXPECT_EQ(synced(), "a");
        EXPECT_TRUE(client->SyncRemoteTree(x(local), 5, nullptr)) << synced();
        EXPECT_EQ(synced(), "");
        EXPECT_EQ(TempDir::read(server.served("a")), "price 300");
        // What isn't listed isn't deleted.
        writeTree(server.served(), {{"sub/.hidden", "5"}, {"sub/b", "6"}});
        // The hidden file keeps "sub" from being empty, so the server won't remove it. The rest
        // that is listed goes, but the call reports that it wasn't complete.
        EXPECT_FALSE(client->DeleteTree(nullptr));
        EXPECT_EQ(readTree(server.served()),
                  (Tree{{".htaccess", "1"}, {".config/", ""}, {".config/x", "2"}, {"sub/", ""}, {"sub/.hidden", "5"}}));
        fs::remove_all(server.served("sub"));
    }
}

// In this charset the last letter of the Russian alphabet is the byte that begins a Telnet command.
TEST(FtpPeer, NoLetterIsATelnetCommand) {
    // The letter is the byte 0xFF in windows-1251, which Telnet requires to be doubled in a
    // command. One at the beginning and two in a row test that none is lost or added.
    const Tree tree = {{"ясень/", ""}, {"ясень/яя", "1"}};
    for (const bool isProftpd : {false, true}) {
        FtpServer server;
        ASSERT_TRUE(isProftpd ? server.startProftpd() : server.startVsftpd());
        FtpClient client(server.port(), server.user());
        ASSERT_TRUE(client->Connect(nullptr));
        client->put_CommandCharset(x("windows-1251"));
        client->put_DirListingCharset(x("windows-1251"));
        const std::string up = client.local.path("up"), down = client.local.path("down");
        writeTree(up, tree);
        ASSERT_TRUE(client->PutTree(x(up), nullptr));
        ASSERT_TRUE(client->DownloadTree(x(down), nullptr));
        EXPECT_EQ(readTree(down), tree);
        EXPECT_TRUE(client->DeleteTree(nullptr));
        EXPECT_TRUE(fs::is_empty(server.served()));
    }
}

TEST(FtpPeer, AWalkThatIsStoppedEndsWhereItBegan) {
    // Aborts through the object's property and not through the callback's argument, at the first
    // file a walk comes to.
    struct Stopper : ProgressEvent {
        void pevFtpBeginUpload(const char*, bool&) override { ftp->put_AbortCurrent(true); }
        void pevFtpBeginDownload(const char*, bool&) override { ftp->put_AbortCurrent(true); }
        void pevFtpVerifyDeleteFile(const char*, bool&) override { ftp->put_AbortCurrent(true); }
        ClsFtp2* ftp = nullptr;
    } stopper;
    FtpServer server;
    // The files lie two directories deep, on the server and locally, so each walk has left its
    // start when it is stopped.
    server.serve("a/b/1", "1");
    server.serve("a/b/2", "2");
    ASSERT_TRUE(server.startVsftpd());
    FtpClient client(server.port());
    stopper.ftp = &client.ftp;
    writeTree(client.local.dir(), {{"a/b/3", "3"}, {"a/b/4", "4"}});
    const XString local = x(client.local.dir());
    XString start, now;
    ASSERT_TRUE(client->Connect(nullptr));
    ASSERT_TRUE(client->GetCurrentRemoteDir(start, nullptr));
    // Asks the server, which also shows that the abort doesn't carry over to the next command.
    const auto isAtStart = [&] { return client->GetCurrentRemoteDir(now, nullptr) && now.equalsX(start); };
    EXPECT_FALSE(client->PutTree(local, &stopper));
    EXPECT_TRUE(isAtStart());
    EXPECT_FALSE(client->DownloadTree(local, &stopper));
    EXPECT_TRUE(isAtStart());
    EXPECT_FALSE(client->DeleteTree(&stopper));
    EXPECT_TRUE(isAtStart());
}

TEST(FtpPeer, PatternsAndPlans) {
    FtpServer server;
    // The server refuses names that end with ".no", which makes single uploads fail further down.
    ASSERT_TRUE(server.startVsftpd("deny_file=*.no\n"));
    FtpClient client(server.port());
    ASSERT_TRUE(client->Connect(nullptr));
    const std::string up = client.local.path("up"), down = client.local.path("down"), done = client.local.path("done");
    writeTree(up, {{"a,1.txt", "1"}, {"b.dat", "2"}, {"sub/a,1.txt", "3"}, {"sub/c:d.txt", "4"}});

    XString plan;
    ASSERT_TRUE(client->CreatePlan(x(up), plan, nullptr));
    // A plan's line separates its fields by commas, so those within names have a backslash in
    // front, in the local path and in the remote one.
    EXPECT_TRUE(plan.containsSubstringUtf8(("\r\np," + up + "/a\\,1.txt,a\\,1.txt\r\n").c_str()));
    ASSERT_TRUE(client->PutPlan(plan, x(done), nullptr));
    EXPECT_EQ(readTree(server.served()), readTree(up));
    client->ClearSessionLog();
    // The log of finished steps lets the second run succeed without sending a file.
    EXPECT_TRUE(client->PutPlan(plan, x(done), nullptr));
    EXPECT_FALSE(client.sent("STOR"));

    EXPECT_FALSE(client->PutTree(x(up + "/none"), nullptr));
    EXPECT_TRUE(has(client.log(), "Directory not accessible. Check to make sure the local")) << client.log();

    const Tree uploaded = readTree(up);
    writeTree(up, {{"sub/new/deep/f", "5"}});
    client->put_RestartNext(true);
    for (const int mode : {0, 1}) {
        EXPECT_TRUE(client->SyncRemoteTree2(x(up), mode, true, true, nullptr));
        const std::string preview = client.text(&ClsFtp2::get_SyncPreview);
        // Mode 0 would send all five files, mode 1 only the one that the server lacks.
        EXPECT_EQ(std::count(preview.begin(), preview.end(), '\n'), mode ? 1 : 5) << preview;
        EXPECT_NE(preview.find(up + "/sub/new/deep/f\r\n"), std::string::npos);
    }
    // The preview hasn't even created the new directories.
    EXPECT_EQ(readTree(server.served()), uploaded);
    EXPECT_TRUE(client->get_RestartNext());  // it waits for a transfer
    client->put_RestartNext(false);
    fs::remove_all(up + "/sub/new");

    // The local directory doesn't exist yet, and it isn't created but reported with -1, unlike 0
    // for no match.
    EXPECT_EQ(client->MGetFiles(x("sub/*.txt"), x(down), nullptr), -1);
    fs::create_directory(down);
    EXPECT_EQ(client->MGetFiles(x("sub/*.txt"), x(down), nullptr), 2);
    // Files arrive without their remote directory, and the colon becomes an underscore in the
    // local name.
    EXPECT_EQ(readTree(down), (Tree{{"a,1.txt", "3"}, {"c_d.txt", "4"}}));
    EXPECT_EQ(client->DeleteMatching(x("sub"), nullptr), 0);  // though the server lists what is in it
    EXPECT_EQ(client->DeleteMatching(x("sub/a*"), nullptr), 1);
    EXPECT_EQ(readTree(server.served()), (Tree{{"a,1.txt", "1"}, {"b.dat", "2"}, {"sub/", ""}, {"sub/c:d.txt", "4"}}));

    ASSERT_TRUE(client->DeleteTree(nullptr));
    writeTree(up, {{"data1/f", "5"}, {"data1/more/f", "6"}});
    // "sub" doesn't match and is left out. Neither is "more" taken, although its parent matches:
    // each level is tested by its own name.
    client->put_SyncMustMatchDir(x("data*;docs"));
    // The directory that the call names is not tested itself, so this pattern doesn't stop the
    // upload.
    client->put_SyncMustNotMatchDir(x("up"));  // only what is below it has to match
    EXPECT_TRUE(client->PutTree(x(up), nullptr));
    EXPECT_EQ(readTree(server.served()), (Tree{{"a,1.txt", "1"}, {"b.dat", "2"}, {"data1/", ""}, {"data1/f", "5"}}));
    client->put_SyncMustMatchDir(x(""));
    client->put_SyncMustNotMatchDir(x("up;*/data1/more"));  // a path, and not only a name
    EXPECT_TRUE(client->PutTree(x(up), nullptr));
    EXPECT_TRUE(fs::exists(server.served("sub")) && !fs::exists(server.served("data1/more")));
    client->put_SyncMustNotMatchDir(x("up"));
    EXPECT_TRUE(client->PutTree(x(up), nullptr));
    EXPECT_EQ(readTree(server.served()), readTree(up));

    writeTree(up, {{"a.no", "refused"}});
    // Two files match; the count has only the one that the server took.
    EXPECT_EQ(client->MPutFiles(x(up + "/a*"), nullptr), 1);
    EXPECT_FALSE(client->PutTree(x(up), nullptr));
    EXPECT_TRUE(fs::exists(server.served("sub/a,1.txt")));

    // One that has gone meanwhile is left out, too. One that can't be read is missed, but keeps no other back.
    struct Remover : ProgressEvent {
        void pevFtpBeginUpload(const char* path, bool&) override {
            // Deletes the file after it was found but before it is read.
            if (has(path, "gone")) fs::remove(path);
        }
    } remover;
    writeTree(up, {{"a gone", "1"}, {"a1", "2"}, {"sub/a1", "3"}});
    // Four files match: one is refused by the server, one has just gone, two are sent.
    EXPECT_EQ(client->MPutFiles(x(up + "/a*"), &remover), 2);
    client->ClearSessionLog();
    fs::permissions(up + "/a,1.txt", fs::perms::none);
    // Opens the directory for other users, so that after the switch below only the one file is out
    // of reach.
    fs::permissions(client.local.dir(), fs::perms::all);
    setfsuid(65534);  // for this thread's files only; root may read all
    // A local file that can't be read makes the result -1 and no count, but "a1" is still sent.
    EXPECT_EQ(client->MPutFiles(x(up + "/a*"), nullptr), -1);
    EXPECT_TRUE(has(client.log(), "Not all files transferred")) << client.log();
    EXPECT_TRUE(client.sent("STOR a1"));
    EXPECT_FALSE(client->PutTree(x(up), nullptr));
    // Back to the former user before the test looks at files again.
    setfsuid(geteuid());
    EXPECT_TRUE(fs::exists(server.served("sub/a1")));
}

TEST(FtpPeer, ALinkIsDeletedButNotWhatItLeadsTo) {
    FtpServer server;
    server.serve("tree/dir/f", "1");
    server.serve("tree/~/f", "1");  // for the server "~" is where a session begins
    server.serve("precious/deep/f", "2");
    // The target is relative to "tree", so it leads out of the directory that is going to be
    // deleted.
    fs::create_directory_symlink("../precious/deep", server.served("tree/link"));
    ASSERT_TRUE(server.startVsftpd());
    FtpClient client(server.port());
    client->put_PreferNlst(true);  // so that only trying tells what a name is
    ASSERT_TRUE(client->Connect(nullptr));
    ASSERT_TRUE(client->ChangeRemoteDir(x("tree"), nullptr));
    writeTree(client.local.dir(), {{"dir/f", "1"}, {"~/f", "1"}});
    // Both directories are here as well, so nothing may go. This fails if "~" is followed to the
    // start of the session instead of into the directory.
    EXPECT_TRUE(client->SyncDeleteRemote(x(client.local.dir()), nullptr));
    EXPECT_EQ(client.text(&ClsFtp2::get_SyncedFiles), "");
    // Clears the current directory but keeps "tree" itself. The link goes, and the file behind it
    // must still be there.
    EXPECT_TRUE(client->DeleteTree(nullptr));
    EXPECT_EQ(readTree(server.served()),
              (Tree{{"precious/", ""}, {"precious/deep/", ""}, {"precious/deep/f", "2"}, {"tree/", ""}}));
}

TEST(FtpPeer, AbortsAndFullDisksLeaveTheConnectionUsable) {
    const ActiveRoot trusted;
    FtpServer server;
    server.serve("large", noise(8000000));
    server.serve("small", "s");
    ASSERT_TRUE(server.startVsftpd());
    for (const bool tls : {false, true}) {
        FtpClient client(server.port());
        client->put_AuthTls(tls);
        ASSERT_TRUE(client->Connect(nullptr));
        Listener listener;
        listener.abortAt = 10;
        EXPECT_FALSE(client->GetFile(x("large"), x(client.local.write("f", "old")), &listener));
        // An aborted download doesn't touch the earlier content.
        EXPECT_EQ(TempDir::read(client.local.path("f")), "old");
        client->put_RestartNext(true);
        // The next one goes on from what has arrived. It sends REST, ends with the full size and
        // leaves no partial file beside it.
        EXPECT_TRUE(client->GetFile(x("large"), x(client.local.path("f")), nullptr));
        EXPECT_TRUE(client.sent("REST "));
        EXPECT_EQ(fs::file_size(client.local.path("f")), 8000000u);
        EXPECT_FALSE(fs::exists(client.local.path("f.part")));
        EXPECT_FALSE(client->GetFile(x("large"), x(client.local.path("new")), &listener));
        EXPECT_TRUE(client->get_PartialTransfer());
        EXPECT_TRUE(has(client.log(), "cause: The FTP download was aborted in an event callback.")) << client.log();
        // A small download after each abort shows that no late reply or data of the stopped
        // transfer is taken for the next one's.
        EXPECT_EQ(client.get("small"), "s");
        EXPECT_FALSE(client->PutFile(x(server.served("large")), x("copy"), &listener));
        EXPECT_TRUE(has(client.log(), "cause: The FTP upload was aborted in an event callback.")) << client.log();
        EXPECT_EQ(client.get("small"), "s");
        fs::create_directory(client.local.path("tree"));
        // The large file serves as the source, since the listener needs a transfer that passes
        // through ten percent.
        fs::rename(client.local.path("f"), client.local.path("tree/f"));
        client->put_AutoGetSizeForProgress(true);
        EXPECT_FALSE(client->SyncRemoteTree(x(client.local.path("tree")), 0, &listener));
        EXPECT_TRUE(client.sent("STOR f")) << client.log();
        // The upload was begun and then stopped, but nothing may be deleted on the server for it.
        EXPECT_FALSE(client.sent("DELE")) << client.log();
        // Writing to this device fails as on a full disk. The small file is tried as well, because
        // a write that fails only at the end must be noticed, too.
        for (const char* name : {"small", "large"}) EXPECT_FALSE(client->GetFile(x(name), x("/dev/full"), nullptr));
        // The fault is local, so the log must not blame the server.
        EXPECT_FALSE(client.log().find("cause: The server has answered") != std::string::npos) << client.log();
        EXPECT_EQ(client.get("small"), "s");
        fs::create_directory(client.local.path("dir"));
        EXPECT_FALSE(client->GetFile(x("small"), x(client.local.path("dir")), nullptr));
        EXPECT_TRUE(fs::is_directory(client.local.path("dir")));
    }
}

// Stops an upload at its last step, when the data is sent and only the server's reply is still to
// come.
struct StopsAtTheEnd : ProgressEvent {
    explicit StopsAtTheEnd(ClsFtp2& ftp) : ftp(ftp) {}
    void pevProgressInfo(const char*, const char* value) override {
        if (!has(value, "Closing data connection")) return;
        m_abortRequested = true;
        // Shortens the wait to 50 milliseconds; otherwise the client would sit out its normal
        // timeout. The caller has to set the timeout back afterwards.
        ftp.put_IdleTimeoutMs(50);  // no reply comes
    }
    ClsFtp2& ftp;
};

// ProFTPD drops the TLS session when an upload ends so, and refuses data connections that don't resume it.
TEST(FtpPeer, AConnectionWhoseTlsSessionIsGoneCountsAsLost) {
    const ActiveRoot trusted;
    FtpServer server;
    server.serve("f", "1");
    ASSERT_TRUE(server.startProftpd());
    FtpClient client(server.port(), server.user());
    client->put_AuthTls(true);
    XString names;
    // The three kinds that need a data connection: sending, receiving and listing. Each is the
    // first to run after the stopped upload.
    const std::function<bool()> transfers[] = {
        [&] { return client.put("f", "1"); },
        [&] { return client.get("f") == "1"; },
        [&] { return client->GetTextDirListing(x("*"), names, nullptr); },
    };
    for (const auto& succeeds : transfers) {
        ASSERT_TRUE(client->Connect(nullptr));
        StopsAtTheEnd listener(client.ftp);
        ASSERT_FALSE(client->PutFile(x(client.local.write("up", "2")), x("stopped"), &listener));
        client->put_IdleTimeoutMs(60000);
        // The control connection still looks fine; the loss shows when the next transfer is tried.
        EXPECT_TRUE(client->get_IsConnected());
        EXPECT_FALSE(succeeds());
        // The failure must tell the user what to do, and the client must then count as
        // disconnected, so that a program that checks this connects again.
        EXPECT_TRUE(has(client.log(), "connect again")) << client.log();
        EXPECT_FALSE(client->get_IsConnected());
        ASSERT_TRUE(client->Connect(nullptr));
        EXPECT_TRUE(succeeds());
    }
}

TEST(FtpPeer, TheServerIsNotAskedWhereTheLocalPathIsNoPlace) {
    FtpServer server;
    server.serve("f", "old");
    ASSERT_TRUE(server.startProftpd());
    FtpClient client(server.port(), server.user());
    ASSERT_TRUE(client->Connect(nullptr));
    EXPECT_FALSE(client->PutFile(x(client.local.dir()), x("f"), nullptr));
    EXPECT_FALSE(client->AppendFile(x(client.local.dir()), x("f"), nullptr));
    // Once the directory itself in place of a file, once a file in a directory that doesn't exist.
    for (const char* path : {"", "/missing/f"})
        EXPECT_FALSE(client->GetFile(x("f"), x(client.local.dir() + path), nullptr));
    // Local paths are checked before any command goes out. A STOR sent too early would already
    // have emptied the remote file.
    EXPECT_FALSE(client.sent("STOR") || client.sent("APPE") || client.sent("RETR"));
    EXPECT_EQ(client.get("f"), "old");
}

TEST(FtpPeer, OneFileInTheBackground) {
    const ActiveRoot trusted;
    FtpServer server;
    server.serve("large", noise(2000000));
    ASSERT_TRUE(server.startVsftpd());
    FtpClient client(server.port());
    client->put_AuthTls(true);
    ASSERT_TRUE(client->Connect(nullptr));
    // Fetches the listing now, so that the count further down can be answered while the connection
    // is busy.
    ASSERT_EQ(client->GetDirCount(nullptr), 1);
    const auto finishes = [&] { return asyncSucceeds(client); };
    const std::string path = client.local.path("f");
    ASSERT_TRUE(client->AsyncGetFileStart(x("large"), x(path)));
    ASSERT_TRUE(finishes());
    EXPECT_EQ(client->get_AsyncPercentDone(), 100);
    ASSERT_TRUE(client->AsyncAppendFileStart(x(path), x("large")));
    ASSERT_TRUE(finishes());
    // Two million bytes were there, and the same two million were added behind them.
    EXPECT_EQ(fs::file_size(server.served("large")), 4000000u);

    // Slows the download of four million bytes so much that it is still running while the next
    // lines are tried.
    client->put_BandwidthThrottleDown(20000);
    ASSERT_TRUE(client->AsyncGetFileStart(x("large"), x(path)));
    // One task at a time: neither a second task nor an ordinary download may use the connection
    // meanwhile. Both fail at once and leave the running one alone.
    EXPECT_FALSE(client->AsyncPutFileStart(x(path), x("other")));
    EXPECT_EQ(client.get("large"), "(failed)");
    EXPECT_TRUE(client->get_IsConnected());
    // Answered from the listing that is already there, without a command.
    EXPECT_EQ(client->GetDirCount(nullptr), 1);
    client->put_CommandCharset(x("utf-8"));
    client->AsyncAbort();
    // The aborted task ends, but not with success.
    EXPECT_FALSE(finishes());
}

TEST(SlowFtpPeer, ThroughSocksAndHttpProxies) {
    const ActiveRoot trusted;
    FtpServer server;
    PeerServer socks, http;
    http.write("conf", "Port {port}\nListen 127.0.0.1\n");
    ASSERT_TRUE(server.startVsftpd());
    ASSERT_TRUE(socks.start("{unpacked}/usr/bin/microsocks -i 127.0.0.1 -p {port}"));
    ASSERT_TRUE(http.start("{unpacked}/usr/bin/tinyproxy -d -c conf"));
    for (const bool bySocks : {true, false}) {
        FtpClient client(server.port());
        client->put_AuthTls(true);
        // The version decides whether SOCKS is used, so its host and port may stay set in the pass
        // that goes through the HTTP proxy.
        client->put_SocksVersion(bySocks ? 5 : 0);
        client->put_SocksHostname(x("127.0.0.1"));
        client->put_SocksPort(socks.port());
        client->put_HttpProxyHostname(x(bySocks ? "" : "127.0.0.1"));
        client->put_HttpProxyPort(http.port());
        // Through an HTTP proxy the server can't connect back to the client, so active mode is
        // impossible there. The client switches by itself, which the last check confirms.
        client->put_Passive(bySocks);  // an HTTP proxy turns it on
        ASSERT_TRUE(client->Connect(nullptr));
        // Needs a data connection as well, so it is not only the login that goes through the
        // proxy.
        ASSERT_TRUE(client.put("f", "by proxy"));
        EXPECT_EQ(client.get("f"), "by proxy");
        EXPECT_TRUE(client->get_Passive());
    }
}

}  // namespace
