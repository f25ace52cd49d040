// Against a server that lies, stalls and breaks off.

#include <arpa/inet.h>
#include <unistd.h>

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <set>

#include "codec/deflate/ZelvaneDeflate.h"
#include "core/log/LogNull.h"
#include "ftp/FtpClient.h"
#include "peers/PeerServer.h"
#include "peers/ScriptedServer.h"
#include "peers/TestCa.h"
#include "support/AnsiCodePage.h"
#include "support/Texts.h"

namespace {

// Answers what a login and a passive transfer need, but for the commands that a test takes over.
class FakeServer {
  public:
    using Handler = std::function<void(Conversation& control, const std::string& argument)>;

    void on(const std::string& command, Handler handler) { m_handlers[command] = std::move(handler); }
    void on(const std::string& command, const std::string& reply) {
        on(command, [reply](Conversation& c, const std::string&) { c.send(reply + "\r\n"); });
    }
    // Plays the data connection between the two replies.
    void onTransfer(const std::string& command, const std::string& first, ScriptedServer::Script play,
                    const std::string& last = "226 done") {
        on(command, [this, first, play, last](Conversation& c, const std::string&) {
            c.send(first + "\r\n");
            playData(play);
            c.send(last + "\r\n");
        });
    }
    static ScriptedServer::Script sends(const std::string& bytes) {
        return [bytes](Conversation& data) { data.send(bytes); };
    }
    void playData(const ScriptedServer::Script& play) {
        std::unique_lock lock(m_mutex);
        m_script = &play;
        m_changed.notify_all();
        m_changed.wait(lock, [this] { return !m_script; });
    }
    ~FakeServer() {
        std::lock_guard lock(m_mutex);
        m_ends = true;
        m_changed.notify_all();
    }

    int port() const { return m_control.port(); }
    std::string commands(int connection = 0) const { return m_control.received(connection); }
    void awaitEnd() const { m_control.receivedInAll(); }  // of the first connection
    std::string greeting = "220 hello\r\n", pasvHost = "127,0,0,1";

  private:
    void playControl(Conversation& c) {
        c.send(greeting);
        for (std::string line; (line = c.readLine()).size() > 2;) {
            line.resize(line.size() - 2);
            const std::string command = line.substr(0, line.find(' '));
            const int port = m_data.port();
            if (m_handlers.count(command))
                m_handlers[command](c, line.substr(std::min(line.size(), command.size() + 1)));
            else if (command == "PASV")
                c.send("227 (" + pasvHost + "," + std::to_string(port / 256) + "," + std::to_string(port % 256) +
                       ")\r\n");
            else
                c.send(command == "USER" ? "331 more\r\n" : command == "PWD" ? "257 \"/\"\r\n" : "200 fine\r\n");
        }
    }
    void awaitScript(Conversation& data) {
        std::unique_lock lock(m_mutex);
        m_changed.wait(lock, [this] { return m_script || m_ends; });
        if (m_script) (*m_script)(data);
        m_script = nullptr;
        m_changed.notify_all();
    }

    std::map<std::string, Handler> m_handlers;
    std::mutex m_mutex;
    std::condition_variable m_changed;
    const ScriptedServer::Script* m_script = nullptr;
    bool m_ends = false;
    ScriptedServer m_data{[this](Conversation& c) { awaitScript(c); }};
    ScriptedServer m_control{[this](Conversation& c) { playControl(c); }};
};

TEST(FtpHostilePeer, NoNameBecomesACommandOrAnotherName) {
    FakeServer server;
    server.on("DELE", "550 no");
    server.on("RNFR", "350 go on");
    server.on("RNTO", "550 already exists");
    server.on("FEAT", "211 SIZE");
    server.on("SIZE", [](Conversation& control, const std::string& name) {
        control.send(name == "é" ? "213 5\r\n" : "550 no\r\n");
    });
    FtpClient client(server.port());
    ASSERT_TRUE(client->Connect(nullptr));
    const XString evil("a\r\nEVIL b");
    XString out;
    EXPECT_FALSE(client->ChangeRemoteDir(evil, nullptr) || client->Quote(evil, nullptr) ||
                 client->Site(evil, nullptr) || client->SendCommand(evil, out, nullptr) ||
                 client->GetRemoteFileTextData(evil, out, nullptr));
    EXPECT_FALSE(client->RenameRemoteFile(x("a"), x("b"), nullptr));
    client->put_CommandCharset(x("windows-1252"));
    for (const char* name : {"/a", "é", "a文"}) EXPECT_FALSE(client->DeleteRemoteFile(x(name), nullptr));
    EXPECT_TRUE(has(server.commands(), "FEAT\r\nRNFR a\r\nRNTO b\r\nDELE /a\r\nDELE \xE9\r\nDELE a文\r\n"))
        << server.commands();
    EXPECT_EQ(client->GetSizeByName64(x("é"), nullptr), -1);

    client->put_DirListingCharset(x("utf-99"));
    EXPECT_FALSE(client->Quote(x("NOOP"), nullptr));
    EXPECT_TRUE(has(client.log(), "\"utf-99\" names no charset")) << client.log();
    client->put_DirListingCharset(x("utf-8"));

    client->put_VerboseLogging(true);
    EXPECT_TRUE(client->Quote(x(" pass sécret"), nullptr));
    EXPECT_FALSE(has(client.log(), "cret") || client.sent("cret"));
}

TEST(FtpHostilePeer, WhereTheServerChangesBlanksOnlyNewNamesAreRefused) {
    FakeServer server;
    server.greeting = "220 Welcome to Pure-FTPd\r\n";
    FtpClient client(server.port());
    ASSERT_TRUE(client->Connect(nullptr));
    EXPECT_TRUE(client->DeleteRemoteFile(x(" a"), nullptr) && client->ChangeRemoteDir(x("a "), nullptr));
    EXPECT_FALSE(client->CreateRemoteDir(x(" a"), nullptr) || client->RenameRemoteFile(x("a "), x("b "), nullptr));
    writeTree(client.local.path("tree"), {{" a", ""}, {"b ", ""}, {"behind/", ""}});
    EXPECT_FALSE(client->PutTree(x(client.local.path("tree")), nullptr));
    for (const char* line : {"DELE  a\r", "CWD a \r", "RNFR a \r", "MKD /behind\r"}) EXPECT_TRUE(client.sent(line));
    for (const char* line : {"MKD  a", "RNTO", "STOR"}) EXPECT_FALSE(client.sent(line));
}

TEST(FtpHostilePeer, ARefusalLeadsToTheOlderCommand) {
    for (const std::string code : {"500", "501", "502", "522", "550"}) {
        SCOPED_TRACE(code);
        FakeServer server;
        server.greeting = "120 ready in 1 minute\r\n220 hello\r\n";
        server.on("FEAT", "211-Features\r\n MLST type*;\r\n EPSV\r\n211 End");
        server.on("EPSV", code + " no");
        const auto refuses = [&server](const std::string& command, const std::string& reply) {
            server.on(command, [&server, reply](Conversation& control, const std::string&) {
                server.playData(FakeServer::sends(""));
                control.send(reply + "\r\n");
            });
        };
        refuses("MLSD", code + " no");
        server.onTransfer("LIST", "150 here", FakeServer::sends("-rw-r--r-- 1 a b 2 Jan 1 2020 f\r\n"));
        FtpClient client(server.port());
        client->put_UseEpsv(true);
        ASSERT_TRUE(client->Connect(nullptr));
        EXPECT_EQ(client->GetDirCount(nullptr), 1);
        client->ClearDirCache();
        refuses("LIST", "450 No files found");
        EXPECT_EQ(client->GetDirCount(nullptr), 0);
        client->ClearDirCache();
        refuses("LIST", "450 Disk is busy");
        EXPECT_EQ(client->GetDirCount(nullptr), -1);
        EXPECT_TRUE(has(client.log(), "Failed to get and cache directory listing...")) << client.log();
    }
}

TEST(FtpHostilePeer, AMachineListingThatIsCutOffFails) {
    FakeServer server;
    server.on("FEAT", "211-Features\r\n MLST type*;\r\n211 End");
    FtpClient client(server.port());
    ASSERT_TRUE(client->Connect(nullptr));
    server.onTransfer("MLSD", "150 here", FakeServer::sends("type=file; a\r\ntype=file; b.bak\r\n"));
    EXPECT_EQ(client->GetDirCount(nullptr), 2);
    XString time;
    EXPECT_FALSE(client->GetLastModifiedTimeStr(7, time, nullptr));
    EXPECT_TRUE(has(client.log(), "information (14)\n    Failed.\n    cause: There is no entry at")) << client.log();
    EXPECT_FALSE(client->GetCreateDtByName(x("zz"), nullptr));
    EXPECT_TRUE(has(client.log(), "Failed to get directory information (11)")) << client.log();
    server.onTransfer("MLSD", "150 here", FakeServer::sends("type=file; a\r\ntype=file; b"));
    client->ClearDirCache();
    EXPECT_EQ(client->GetDirCount(nullptr), -1);
    EXPECT_FALSE(client->SyncLocalTree(x(client.local.path("down")), 1, nullptr));
    EXPECT_TRUE(has(client.log(), "Failed to download directory listing")) << client.log();
    EXPECT_TRUE(client->Noop(nullptr));  // the server's thread has left the handler that gives way
    server.onTransfer("MLSD", "150 here", [](Conversation& data) { data.reset(); });
    EXPECT_EQ(client->GetDirCount(nullptr), -1);
    EXPECT_TRUE(has(client.log(), "LIST read fatal error")) << client.log();
}

TEST(FtpHostilePeer, ASizeThatTheListingCutsIsAskedForByName) {
    FakeServer server;
    server.on("FEAT", "211 SIZE");
    server.on("SIZE", "213 7516192768");
    server.onTransfer(
        "LIST", "150 here",
        FakeServer::sends("-rw-r--r-- 1 a b -1073741824 Jan 1 2020 a\r\n-rw-r--r-- 1 a b -1 Jan 1 2020 b\r\n"));
    FtpClient client(server.port());
    ASSERT_TRUE(client->Connect(nullptr));
    EXPECT_EQ(client->GetSize64(0, nullptr), 3221225472);
    XString size;
    EXPECT_TRUE(client->GetSizeStr(1, size, nullptr));
    EXPECT_STREQ(size.getUtf8(), "-1");
    for (const char* name : {"a", "b"}) EXPECT_EQ(client->GetSizeByName64(x(name), nullptr), 7516192768);
}

TEST(FtpHostilePeer, PatternsWorkWithoutTheServer) {
    FakeServer server;
    const auto lists = [&server](const std::string& lines) {
        return [&server, lines](Conversation& control, const std::string& argument) {
            const bool knowsIt = argument.empty();
            if (knowsIt) control.send("150 here\r\n");
            server.playData(FakeServer::sends(knowsIt ? lines : ""));
            control.send(knowsIt ? "226 done\r\n" : "550 No such file or directory.\r\n");
        };
    };
    std::string listing;
    for (const char* name : {"a.txt", "b.bin", "c.txt"})
        listing += "-rw-r--r-- 1 a b 2 Jan 1 2020 " + std::string(name) + "\r\n";
    server.on("LIST", lists(listing));
    server.on("NLST", lists("a.txt\r\nb.bin\r\n"));
    FtpClient client(server.port());
    ASSERT_TRUE(client->Connect(nullptr));
    client->put_ListPattern(x("*.txt"));
    EXPECT_EQ(client->GetDirCount(nullptr), 2);
    EXPECT_EQ(client->DeleteMatching(x("b*"), nullptr), 1);
    EXPECT_TRUE(client.sent("DELE b.bin"));
    EXPECT_FALSE(client.sent("DELE a"));
    EXPECT_FALSE(client.sent("DELE c"));
    XString out;
    EXPECT_TRUE(client->GetTextDirListing(x("?.txt"), out, nullptr)) << out.getUtf8();
    EXPECT_TRUE(out.matchesUtf8("-rw*a.txt\r\n-rw*c.txt\r\n", true)) << out.getUtf8();
    EXPECT_TRUE(client->NlstXml(x("*"), out, nullptr)) << out.getUtf8();
    EXPECT_TRUE(out.containsSubstringUtf8("b.bin")) << out.getUtf8();
    EXPECT_TRUE(client->NlstXml(x("b*"), out, nullptr)) << out.getUtf8();
    EXPECT_FALSE(out.containsSubstringUtf8("a.txt")) << out.getUtf8();
    EXPECT_TRUE(out.containsSubstringUtf8("b.bin")) << out.getUtf8();
    EXPECT_EQ(client->GetDirCount(nullptr), 2);  // of ListPattern, whatever else was listed
    client->put_PreferNlst(true);
    client->put_ListPattern(x("a*"));
    EXPECT_EQ(client->GetDirCount(nullptr), 1);
}

TEST(FtpHostilePeer, IndexesStayWhileFilesAreDeleted) {
    FakeServer server;
    std::set<std::string> files;
    server.on("LIST", [&](Conversation& control, const std::string&) {
        std::string lines;
        for (const std::string& name : files) lines += "-rw-r--r-- 1 a b 1 Jan 1 2020 " + name + "\r\n";
        control.send("150 here\r\n");
        server.playData(FakeServer::sends(lines));
        control.send("226 done\r\n");
    });
    server.on("DELE", [&](Conversation& control, const std::string& name) {
        control.send(files.erase(name) ? "250 gone\r\n" : "550 no such file\r\n");
    });
    FtpClient client(server.port());
    ASSERT_TRUE(client->Connect(nullptr));
    const std::vector<int> orders[] = {{0, 1, 2, 3, 4, 5, 6, 7}, {1, 3, 5}, {7, 2, 4}};
    for (const std::vector<int>& order : orders) {
        files = {"a", "b", "c", "d", "e", "f", "g", "h"};
        std::set<std::string> left = files;
        client->ClearDirCache();
        for (const int index : order) {
            XString name;
            EXPECT_EQ(client->GetDirCount(nullptr), 8);
            EXPECT_EQ(client->get_NumFilesAndDirs(), 8);
            ASSERT_TRUE(client->GetFilename(index, name, nullptr));
            ASSERT_TRUE(client->DeleteRemoteFile(name, nullptr));
            left.erase(std::string(1, static_cast<char>('a' + index)));
        }
        EXPECT_EQ(files, left);
    }
}

TEST(FtpHostilePeer, NoNameLeavesTheFolder) {
    FakeServer server;
    std::string listing;
    for (const char* name : {"../out", "..\\out", "a\rb", "ok"})
        listing += "-rw-r--r-- 1 a b 2 Jan 1 2020 " + std::string(name) + "\r\n";
    server.onTransfer("LIST", "150 here", FakeServer::sends(listing));
    server.onTransfer("RETR", "150 here", FakeServer::sends("hi"));
    FtpClient client(server.port());
    ASSERT_TRUE(client->Connect(nullptr));
    EXPECT_FALSE(client->DownloadTree(x(client.local.path("in")), nullptr));
    EXPECT_EQ(client->MGetFiles(x("*"), x(client.local.path("in")), nullptr), -1);
    const Tree good = {{"in/", ""}, {"in/..\\out", "hi"}, {"in/ok", "hi"}};  // a backslash is a letter here
    EXPECT_EQ(readTree(client.local.dir()), good);

    // What a walk can't fetch whole doesn't replace what is there.
    server.onTransfer("RETR", "150 (9 bytes)", FakeServer::sends("cut"));
    EXPECT_FALSE(client->DownloadTree(x(client.local.path("in")), nullptr));
    EXPECT_EQ(readTree(client.local.dir()), good);
}

TEST(SlowFtpHostilePeer, ACutDownloadIsNoSuccess) {
    DataBuffer plain, packed;
    LogNull log;
    plain.appendStr("compressed text");
    ZelvaneDeflate::deflateDb(true, plain, packed, 6, nullptr, log);
    const std::string z(reinterpret_cast<const char*>(packed.getData2()), packed.getSize());
    const auto stalls = [](Conversation& data) { data.send("ab") && data.readToEnd().empty(); };
    const struct {
        const char* first;
        ScriptedServer::Script play;
        const char *last, *result;
        bool modeZ = false;
    } cases[] = {
        {"150 (5 bytes)", FakeServer::sends("abc"), "226 done", "(failed)"},
        {"150 (2 bytes)", FakeServer::sends("abc"), "226 done", "abc"},
        {"150 (0 bytes)", FakeServer::sends("abc"), "226 done", "abc"},
        {"150 here", FakeServer::sends("abc"), "426 broken", "(failed)"},
        {"150 here", FakeServer::sends("abc"), "110 mark\r\n226 done", "abc"},
        {"150 here", FakeServer::sends("abc"), "150 0.5 seconds (measured here), 6.00 bytes per second", "(failed)"},
        {"150 for 5 seconds (measured here).txt (3 bytes).", FakeServer::sends("abc"), "226 done", "abc"},
        {"150 here", [](Conversation& data) { data.reset(); }, "226 done", "(failed)"},
        {"150 stalls", stalls, "226 done", "(failed)"},
        {"150 here", FakeServer::sends(z), "226 done", "compressed text", true},
        {"150 here", FakeServer::sends(z.substr(0, z.size() - 1)), "226 done", "(failed)", true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        FakeServer server;
        server.onTransfer("RETR", c.first, c.play, c.last);
        FtpClient client(server.port());
        if (has(c.first, "stalls")) client->put_ReadTimeout(1);
        ASSERT_TRUE(client->Connect(nullptr));
        ASSERT_TRUE(!c.modeZ || client->SetModeZ(nullptr));
        EXPECT_EQ(client.get("f"), c.result);
        EXPECT_EQ(client->get_PartialTransfer(), has(c.result, "failed"));
        EXPECT_TRUE(client->Noop(nullptr));
        EXPECT_EQ(client.text(&ClsFtp2::get_LastReply), "200 fine");
    }
}

// The server sends the argument of each command as its data, and ends without close_notify.
TEST(SlowFtpHostilePeer, WhatEndsWithoutTlsFarewellMustShowThatItIsWhole) {
    PeerServer server;
    server.folder().write("key.pem", TestCa::shared().ecLeaf().pem() + TestCa::shared().ecLeaf().keyPem());
    server.write("server.py", R"py(
import socket, ssl
tls = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
tls.load_cert_chain("key.pem")
listener, passive = (socket.create_server(("127.0.0.1", port)) for port in ({port}, {port2}))
print("ready")
control = tls.wrap_socket(listener.accept()[0], server_side=True)
control.sendall(b"220 hello\r\n")
for line in control.makefile("rb"):
    command, _, argument = line.strip().partition(b" ")
    if command in (b"RETR", b"LIST"):
        control.sendall(b"150 here\r\n")
        with tls.wrap_socket(passive.accept()[0], server_side=True) as data:
            data.sendall(argument.replace(b"|", b"\r\n"))
    replies = {b"FEAT": b"211 SIZE", b"SIZE": b"213 5", b"EPSV": b"229 (|||{port2}|)"}
    control.sendall(replies.get(command, b"200 fine") + b"\r\n")
)py");
    ASSERT_TRUE(server.start("/usr/bin/python3 server.py", "ready"));
    FtpClient client(server.port());
    client->put_Ssl(true);
    client->put_RequireSslCertVerify(false);
    client->put_UseEpsv(true);
    ASSERT_TRUE(client->Connect(nullptr));
    EXPECT_EQ(client.get("whole"), "whole");
    EXPECT_EQ(client.get("cut"), "(failed)");
    XString listing;
    EXPECT_TRUE(client->GetTextDirListing(x("a|a.bak|"), listing, nullptr));
    EXPECT_FALSE(client->GetTextDirListing(x("b|a"), listing, nullptr));
}

TEST(FtpHostilePeer, NoTransferSucceedsWithoutTheWholeFile) {
    const struct {
        const char* name;
        bool down, up;
    } cases[] = {
        {"says.226", true, true},
        {"size.226", true, true},
        {"226", true, true},
        {"size.250", true, true},
        {"size.200", true, true},
        {"200", true, true},
        {"says.half.226", false, false},
        {"size.half.226", false, false},
        {"size.none.226", false, false},
        {"size.half.early.226", false, false},
        {"reset.226", false, false},
        {"half.reset.226", false, false},
        {"size.fin.226", true, true},
        {"size.426", false, false},
        {"size.gone", false, false},
    };
    PeerServer server;
    server.folder().write("pem", TestCa::shared().ecLeaf().pem() + TestCa::shared().ecLeaf().keyPem());
    ASSERT_TRUE(server.start("/usr/bin/python3 '" TEST_DATA_DIR "/lying_ftp.py' {port} pem", "ready"));
    for (const bool tls : {false, true}) {
        FtpClient client(server.port());
        client->put_AuthTls(tls);
        client->put_RequireSslCertVerify(false);
        for (const auto& c : cases) {
            SCOPED_TRACE(c.name + std::string(tls ? " over TLS" : ""));
            ASSERT_TRUE(client->Connect(nullptr));
            EXPECT_EQ(client.get(c.name).size() == 300000, c.down);
            ASSERT_TRUE(client->get_IsConnected() || client->Connect(nullptr));
            EXPECT_EQ(client.put(c.name, std::string(300000, 'x')), c.up);
        }
        ASSERT_TRUE(client->Connect(nullptr));
        const XString old = x(client.local.write("f", "old"));
        EXPECT_FALSE(client->GetFile(x("size.none.226"), old, nullptr));
        client->put_RestartNext(true);
        EXPECT_TRUE(client->GetFile(x("226"), old, nullptr));
        EXPECT_EQ(std::filesystem::file_size(client.local.path("f")), 300000u);
        // Only TLS shows that nobody has heard the end.
        ASSERT_TRUE(client->Connect(nullptr));
        if (tls) {
            EXPECT_FALSE(client.put("half.fin.226", std::string(300000, 'x')));
        }
    }
}

TEST(FtpHostilePeer, AnUploadNeedsAllBytesAndAFinalYes) {
    const auto reads = [](Conversation& data) { data.readToEnd(); };
    for (const char* last : {"350 what now", "552 full"}) {
        FakeServer server;
        server.onTransfer("STOR", "150 go", reads, last);
        server.on("APPE", "250 done already");
        FtpClient client(server.port());
        ASSERT_TRUE(client->Connect(nullptr));
        EXPECT_FALSE(client.put("f", "abc"));
        EXPECT_FALSE(client->AppendFileFromTextData(x("f"), x("abc"), x("utf-8"), nullptr));
        EXPECT_TRUE(client->AppendFileFromTextData(x("f"), x(""), x("utf-8"), nullptr));
    }
}

TEST(FtpHostilePeer, AFileThatLosesItsEndMeanwhileIsNotUploaded) {
    FakeServer server;
    FtpClient client(server.port());
    const std::string path = client.local.write("f", "");
    server.onTransfer("STOR", "150 go", [&](Conversation& data) {
        data.read(1);
        std::filesystem::resize_file(path, 1);
        data.readToEnd();
    });
    std::filesystem::resize_file(path, 64 << 20);
    ASSERT_TRUE(client->Connect(nullptr));
    EXPECT_FALSE(client->PutFile(x(path), x("f"), nullptr));
    EXPECT_TRUE(has(client.log(), "has become shorter"));

    server.onTransfer("STOR", "150 go", [](Conversation& data) { data.readToEnd(); });
    EXPECT_TRUE(client->PutFile(x("/sys/devices/system/cpu/online"), x("f"), nullptr));  // it says 4,096 bytes
}

TEST(FtpHostilePeer, WhatNeverBeganIsNotResumedBehindAnOlderFile) {
    FakeServer server;
    const auto ends = [&server](const std::function<void(Conversation&)>& end) {
        server.on("RETR", [&server, end](Conversation& control, const std::string&) {
            server.playData(FakeServer::sends(""));
            end(control);
        });
    };
    FtpClient client(server.port());
    const XString path = x(client.local.write("f", "old"));
    ASSERT_TRUE(client->Connect(nullptr));
    ends([](Conversation& control) { control.send("550 no\r\n"); });
    EXPECT_FALSE(client->GetFile(x("f"), path, nullptr));
    EXPECT_EQ(readTree(client.local.dir()), (Tree{{"f", "old"}}));
    ends([](Conversation& control) { control.reset(); });
    EXPECT_FALSE(client->GetFile(x("f"), path, nullptr));
    EXPECT_EQ(TempDir::read(path.getUtf8()), "old");

    server.awaitEnd();  // its thread may still be in the handler that gives way
    server.onTransfer("RETR", "150 here", FakeServer::sends("newer"));
    client->put_RestartNext(true);
    EXPECT_TRUE(client->Connect(nullptr));
    EXPECT_TRUE(client->GetFile(x("f"), path, nullptr));
    EXPECT_EQ(readTree(client.local.dir()), (Tree{{"f", "newer"}}));
}

TEST(FtpHostilePeer, ATreeGoesOnBehindWhatIsRefused) {
    std::string refusal = "553 Could not create file.\r\n";
    FakeServer server;
    server.on("CWD", [](Conversation& control, const std::string& path) {
        control.send(path == "/b" ? "550 no\r\n" : "250 fine\r\n");  // also for "b" below another directory
    });
    server.on("STOR", [&](Conversation& control, const std::string& name) {
        const bool takes = name != "closed";
        if (takes) control.send("150 go\r\n");
        server.playData([takes](Conversation& data) {
            if (takes) data.readToEnd();
        });
        control.send(takes ? "226 done\r\n" : refusal);
    });
    FtpClient client(server.port());
    writeTree(client.local.dir(), {{"a/closed", ""}, {"a/one", "1"}, {"b/two", "2"}, {"c/three", "3"}});
    ASSERT_TRUE(client->Connect(nullptr));
    EXPECT_FALSE(client->PutTree(x(client.local.dir()), nullptr));
    EXPECT_TRUE(client.sent("STOR one"));
    EXPECT_FALSE(client.sent("STOR two"));
    EXPECT_TRUE(client.sent("STOR three"));
    for (const auto& [code, count] : {std::pair{"550", 1}, {"450", -1}, {"551", -1}, {"553", -1}}) {
        refusal = std::string(code) + " no\r\n";
        client->ClearSessionLog();
        EXPECT_EQ(client->MPutFiles(x(client.local.path("a")), nullptr), count) << code;
        EXPECT_TRUE(client.sent("STOR one")) << code;
    }

    server.onTransfer("LIST", "150 here",
                      FakeServer::sends("-rw-r--r-- 1 a b 2 Jan 1 2020 x\r\n-rw-r--r-- 1 a b 2 Jan 1 2020 y\r\n"));
    for (const char* command : {"RETR", "DELE"}) {
        server.on(command, [&server, command](Conversation& control, const std::string&) {
            if (std::string(command) == "RETR") server.playData(FakeServer::sends(""));
            control.send("550 x: Permission denied\r\n");
        });
    }
    EXPECT_FALSE(client->DownloadTree(x(client.local.dir()), nullptr) || client->DeleteTree(nullptr));
    EXPECT_TRUE(client.sent("RETR x"));
    EXPECT_TRUE(client.sent("RETR y"));
    EXPECT_TRUE(client.sent("DELE x"));
    EXPECT_TRUE(client.sent("DELE y"));
    for (const char* refusal : {"550 Access is denied.", "226 Transfer done (but failed to open directory)."}) {
        server.onTransfer("LIST", "150 here", FakeServer::sends(""), refusal);
        EXPECT_FALSE(client->DownloadTree(x(client.local.dir()), nullptr)) << refusal;
    }
}

TEST(FtpHostilePeer, AFailedUploadDeletesNothing) {
    FakeServer server;
    server.onTransfer(
        "STOR", "150 go", [](Conversation& data) { data.readToEnd(); }, "552 full");
    server.on("MDTM", "213 20991231000000");
    server.on("SIZE", "213 2");
    FtpClient client(server.port());
    writeTree(client.local.dir(), {{"f", "new"}});
    ASSERT_TRUE(client->Connect(nullptr));
    EXPECT_FALSE(client->PutTree(x(client.local.dir()), nullptr));
    EXPECT_TRUE(client.sent("STOR f")) << client.log();
    EXPECT_FALSE(client.sent("DELE")) << client.log();
}

TEST(FtpHostilePeer, ATreeTellsWhatTheServerLeavesOpen) {
    FakeServer server;
    const time_t farEast = time(nullptr) + 9 * 3600;
    char clock[40];
    strftime(clock, sizeof clock, "%b %e %H:%M", gmtime(&farEast));
    server.onTransfer("LIST", "150 here", FakeServer::sends("-rw-r--r-- 1 a b 2 " + std::string(clock) + " f\r\n"));
    server.on("STOR", [&server](Conversation& control, const std::string&) {
        control.send("150 go\r\n");
        server.playData([](Conversation& data) {
            data.read(1);
            data.reset();
        });
        control.reset();
    });
    FtpClient client(server.port());
    std::ofstream(client.local.path("f")) << std::string(5000000, 'x');
    ASSERT_TRUE(client->Connect(nullptr));
    EXPECT_TRUE(client->SyncRemoteTree(x(client.local.dir()), 2, nullptr));
    EXPECT_TRUE(has(client.log(), "Success.\n    warning: This server doesn't tell in which zone")) << client.log();
    EXPECT_FALSE(client->SyncRemoteTree(x(client.local.dir()), 0, nullptr));
    EXPECT_TRUE(has(client.log(), "/f: The connection is lost")) << client.log();
}

TEST(FtpHostilePeer, DataGoToTheServerAlone) {
    FakeServer server;
    server.pasvHost = "127,0,0,2";
    server.onTransfer("RETR", "150 here", FakeServer::sends("passive"));
    FtpClient client(server.port());
    ASSERT_TRUE(client->Connect(nullptr));
    EXPECT_EQ(client.get("f"), "passive");
    EXPECT_FALSE(has(client.log(), "hostname: 127.0.0.2"));

    int port = 0;
    server.on("PORT", [&](Conversation& c, const std::string& argument) {
        int high = 0;
        sscanf(argument.c_str(), "127,0,0,1,%d,%d", &high, &port);
        port += 256 * high;
        c.send("200 fine\r\n");
    });
    server.on("RETR", [&](Conversation& c, const std::string&) {
        const int stranger = socket(AF_INET, SOCK_STREAM, 0);
        const sockaddr_in from{AF_INET, 0, {inet_addr("127.0.0.2")}, {}},
            to{AF_INET, htons(port), {inet_addr("127.0.0.1")}, {}};
        EXPECT_EQ(bind(stranger, reinterpret_cast<const sockaddr*>(&from), sizeof from), 0);
        EXPECT_EQ(connect(stranger, reinterpret_cast<const sockaddr*>(&to), sizeof to), 0);
        send(stranger, "forged", 6, MSG_NOSIGNAL);
        close(stranger);
        if (const auto data = Conversation::connectTo(port)) data->send("active");
        c.send("150 here\r\n226 done\r\n");
    });
    client->put_Passive(false);
    EXPECT_EQ(client.get("f"), "active");
}

TEST(FtpHostilePeer, ALateReplyAnswersNoOtherCommand) {
    FakeServer server;
    std::mutex late;
    server.on("DELE", "550 no");
    server.on("NOOP", [&](Conversation& c, const std::string&) {
        std::lock_guard wait(late);
        c.send("200 late\r\n");
    });
    FtpClient client(server.port());
    ASSERT_TRUE(client->Connect(nullptr));
    late.lock();
    client->put_IdleTimeoutMs(20);
    EXPECT_FALSE(client->Noop(nullptr));
    client->put_IdleTimeoutMs(60000);
    late.unlock();
    EXPECT_FALSE(client->DeleteRemoteFile(x("a"), nullptr));
    EXPECT_EQ(client.text(&ClsFtp2::get_LastReply), "550 no");
}

TEST(SlowFtpHostilePeer, EndlessRepliesEnd) {
    for (const std::string& piece : {std::string(4000, 'x'), "220-" + std::string(60000, 'x') + "\r\n"}) {
        ScriptedServer server([&](Conversation& c) {
            while (c.send(piece)) continue;
        });
        FtpClient client(server.port());
        client->put_KeepSessionLog(false);
        EXPECT_FALSE(client->Connect(nullptr));
        EXPECT_EQ(client->get_ConnectFailReason(), 200);
    }
    FakeServer server;
    server.on("NOOP", [](Conversation& c, const std::string&) {
        while (c.send("150 wait\r\n")) continue;
    });
    FtpClient client(server.port());
    ASSERT_TRUE(client->Connect(nullptr));
    EXPECT_FALSE(client->Noop(nullptr) || client->Noop(nullptr) || client->get_IsConnected());
}

TEST(FtpHostilePeer, NothingSecretGoesWithoutTheTlsThatWasAskedFor) {
    for (const char* answer : {"500 no", "234 go\r\n230 logged in"}) {
        for (const int proxyMethod : {0, 2}) {
            FakeServer server;
            server.on("AUTH", answer);
            FtpClient client(server.port());
            client->put_ProxyMethod(proxyMethod);
            client->put_ProxyHostname(x("127.0.0.1"));
            client->put_ProxyPort(server.port());
            client->put_AuthTls(true);
            EXPECT_FALSE(client->ConnectOnly(nullptr));
            EXPECT_EQ(client->get_ConnectFailReason(), 201);
            EXPECT_FALSE(client->LoginAfterConnectOnly(nullptr) || has(server.commands(), "USER"));
        }
    }
    for (const char* answer : {"534 no", "200 Fallback to clear"}) {
        FakeServer server;
        server.on("PROT", answer);
        FtpClient client(server.port());
        client->put_DataProtection(x(" PRIVATE"));
        client->put_DataProtection(x("none"));  // means nothing, and changes nothing
        ASSERT_TRUE(client->Connect(nullptr));
        EXPECT_FALSE(client.put("f", "secret") || client.put("f", "secret") || has(server.commands(), "STOR"));
    }
}

TEST(FtpLoginPeer, ProxyMethods) {
    const char* const dialogues[] = {
        "USER pu|PASS pp|SITE far|USER u|PASS p|",
        "USER u@far:2121|PASS p|",
        "USER pu|PASS pp|USER u@far:2121|PASS p|",
        "USER u@far:2121 pu|PASS p|ACCT pp|",
        "USER pu|PASS pp|OPEN far|USER u|PASS p|",
        "USER pu@far|PASS|USER u|PASS p|",
        "USER pu|PASS pp|SITE far:2121|USER u|PASS p|",
        "USER u@pu@far:2121|PASS p@pp|",
        "USER pu|PASS pp|USER u|PASS p|",
    };
    FakeServer proxy;
    FtpClient client(2121, "u", "p");
    client->put_Hostname(x(" FTP://Far/path"));
    client->put_ProxyHostname(x("127.0.0.1"));
    client->put_ProxyPort(proxy.port());
    client->put_ProxyUsername(x("pu"));
    client->put_ProxyPassword(x("pp"));
    for (int method = 1; method <= 9; ++method) {
        proxy.on("PASS", method == 4 ? "332 account" : "230 in");
        client->put_ProxyMethod(method);
        ASSERT_TRUE(client->Connect(nullptr));
        StringBuffer seen(proxy.commands(method - 1).c_str());
        seen.replaceAllOccurances("\r\n", "|");
        EXPECT_EQ(seen.getString(), dialogues[method - 1] + std::string("TYPE I|SYST|FEAT|"));
    }
    proxy.on("USER", [](Conversation& c, const std::string& name) {
        c.send(name == "u@pu@far:2121" ? "331 ok\r\n" : "530 no\r\n");
    });
    EXPECT_EQ(client->DetermineProxyMethod(nullptr), 8);
    client->put_ProxyMethod(1);
    EXPECT_FALSE(client->Connect(nullptr));
    EXPECT_EQ(client->get_ConnectFailReason(), 301);
}

// With the environment's charset alone, a scheduled job would be refused where a terminal gets in.
TEST(FtpLoginPeer, LettersGoAsTheServerReadsThem) {
    const AnsiCodePage western(1252);
    const struct {
        const char *features, *charset, *password, *sent;
    } cases[] = {
        {"211-Features\r\n UTF8\r\n211 End", "", "é", "FEAT\r\nUSER jö\r\nPASS é\r\n"},
        {"530 first log in", "", "é", "FEAT\r\nUSER j\xF6\r\nPASS \xE9\r\n"},
        {"530 first log in", "", "é文", "FEAT\r\nUSER jö\r\nPASS é文\r\n"},
        {"530 first log in", "utf-8", "é", "USER jö\r\nPASS é\r\n"},
        {"211-Features\r\n UTF8\r\n211 End", "windows-1252", "é", "USER j\xF6\r\nPASS \xE9\r\n"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.sent);
        FakeServer server;
        server.on("FEAT", c.features);
        FtpClient client(server.port(), "jö", c.password);
        if (*c.charset) client->put_CommandCharset(x(c.charset));
        for (const int connection : {0, 1}) {  // what the last login has found out doesn't change the next one
            ASSERT_TRUE(client->Connect(nullptr));
            EXPECT_EQ(server.commands(connection).find(c.sent), 0u) << server.commands(connection);
        }
    }
}

TEST(FtpLoginPeer, OneTimePasswords) {
    FakeServer server;
    FtpClient client(server.port(), "u", "This is a test.");  // the example of RFC 2289
    server.on("USER", "331 Response to otp-md5 99 TeSt required for skey.");
    ASSERT_TRUE(client->Connect(nullptr));
    EXPECT_TRUE(StringBuffer(server.commands().c_str()).containsSubstringNoCase("PASS 50FE1962C4965880\r\n"))
        << server.commands();
    server.on("USER", "331 Response to otp-md5 2000000000 TeSt required for skey.");
    EXPECT_FALSE(client->Connect(nullptr) || has(server.commands(1), "PASS"));
}

}  // namespace
