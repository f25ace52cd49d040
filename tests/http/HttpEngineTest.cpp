/*
 * Tests an HTTP client against scripted servers, and some of its parts without one. Each script in
 * a server's list handles one connection, so the order of scripts and the connection count show
 * whether the client reused a connection, retried or fetched again. Several servers answer with
 * the request itself, which lets a test read in client.body what was sent. Downloads are judged by
 * the target file and the partial file beside it.
 */
#include <algorithm>
#include <filesystem>
#include <mutex>
#include <thread>

#include "codec/gzip/Gzip.h"
#include "core/log/LogNull.h"
#include "core/streams/OutputDataBuffer.h"
#include "core/strings/chars/CStrings.h"
#include "http/response/GunzipOutput.h"
#include "http/signing/_zvAwsS3.h"
#include "http/signing/HttpDigestMd5.h"
#include "TestClient.h"

using std::string;

static const string kChunked = "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n";

static string gzipped(const string& text) {
    DataBuffer in, out;
    LogNull log;
    in.append(text.data(), static_cast<unsigned int>(text.size()));
    Gzip::gzipDb(in, 6, out, log, nullptr);
    return string(reinterpret_cast<const char*>(out.getData2()), out.getSize());
}

// A null body: the request must fail. Either way the next one gets its own answer.
static void expectBody(const string& sent, const char* body) {
    // The first connection gets the odd response, the second a plain one. Bytes left over from the
    // first, such as the "stray" response behind a complete body, must not be read as the second
    // answer.
    ScriptedServer server(
        {ScriptedServer::httpResponses({sent}), ScriptedServer::httpResponses({response("200 OK", "", "next")})});
    TestClient client;
    // The limit counts decoded bytes: 101 equal letters packed by gzip are far fewer than 100
    // bytes on the wire, yet that row has to fail.
    client.control.MaxResponseSize = 100;
    EXPECT_EQ(client.get(server.url()), body != nullptr) << sent.substr(0, 200);
    EXPECT_TRUE(!body || client.body == body) << sent << client.body;
    EXPECT_TRUE(client.get(server.url())) << sent.substr(0, 200) << client.logText();
    EXPECT_EQ(client.body, "next") << sent.substr(0, 200) << client.logText();
}

TEST(HttpFramingPeer, OddAndHostileResponses) {
    const string ok = "HTTP/1.1 200 OK\r\n", gzip = "Content-Encoding: gzip\r\n";
    // Null stands for failure. The size 10000000000000000 is hexadecimal for 2^64, one more than
    // 64 bits can hold, and a chunk of size 1 followed by "ab" lacks its line end. Two equal
    // lengths count as one, while 2 and 3 contradict each other. A 304 has no body whatever its
    // length says. Junk after a complete gzip member is ignored, a member cut short fails, and a
    // body that never was gzip passes unchanged.
    const std::pair<string, const char*> rows[] = {
        {kChunked + "2;x=y\r\nab\r\n1\r\nc\r\n0\r\nT: 1\r\n\r\n", "abc"},
        {kChunked + "zz\r\n\r\n", nullptr},
        {kChunked + "10000000000000000\r\n\r\n", nullptr},
        {kChunked + "1\r\nab\r\n0\r\n\r\n", nullptr},
        {ok + "Content-Length: 2, 2\r\n\r\nab" + response("200 OK", "", "stray"), "ab"},
        {ok + "Content-Length: 2\r\nContent-Length: 3\r\n\r\nabc", nullptr},
        {ok + "Content-Length: -1\r\n\r\n", nullptr},
        {"HTTP/1.1 103 Early Hints\r\n\r\nHTTP/1.1 200\nContent-Length: 1\n\na", "a"},
        {"HTTP/1.1 304 Not Modified\r\nContent-Length: 9\r\n\r\n", ""},
        {"HTTP/1.0 404 No\r\n\r\nto the end", "to the end"},
        {ok + "\r\n" + string(101, 'a'), nullptr},
        {ok + "X: " + string(1 << 20, 'a') + "\r\n\r\n", nullptr},
        {response("200 OK", gzip, gzipped("ab") + gzipped("cd") + "??"), "abcd"},
        {response("200 OK", gzip, gzipped(string(101, 'a'))), nullptr},
        {response("200 OK", gzip, gzipped("abcdefgh").substr(0, 14)), nullptr},
        {response("200 OK", gzip, gzipped("abcdefgh").substr(0, 5)), nullptr},
        {response("200 OK", "Content-Encoding: gzip, x-gzip\r\n", gzipped(gzipped("ab"))), "ab"},
        {response("200 OK", gzip + gzip, gzipped("ab")), "ab"},
        {response("200 OK", gzip, "\x89PNG\r\n\x1A\n"), "\x89PNG\r\n\x1A\n"},
        {response("200 OK", gzip, "\xE9"), "\xE9"},
        {response("200 OK", "Transfer-Encoding: gzip\r\n", gzipped("ab")), nullptr},
    };
    for (const auto& [sent, body] : rows) expectBody(sent, body);
}

TEST(HttpFramingPeer, CutOffAtAnyByteIsAFailure) {
    for (const string& whole : {response("200 OK", "", "abc"), kChunked + "3\r\nabc\r\n0\r\n\r\n"}) {
        // Tries every proper prefix. With n = 0 the server closes without a byte; a retry would
        // reach the second script and return "next", so a request on a new connection must not be
        // repeated.
        for (size_t n = 0; n < whole.size(); ++n) expectBody(whole.substr(0, n), nullptr);
    }
}

TEST(HttpFramingPeer, TheLogTellsWhoGaveUp) {
    const string start = "HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nhalf";
    // Both scripts send 4 of the 9 announced bytes. The first then closes, while this one waits
    // until the client hangs up, so only the client's own timeout can end the read.
    ScriptedServer server({ScriptedServer::httpResponses({start}), [&](Conversation& peer) {
                               if (!peer.readHttpMessage().empty()) peer.send(start);
                               peer.readToEnd();
                           }});
    TestClient client;
    EXPECT_FALSE(client.get(server.url())) << client.logText();
    EXPECT_TRUE(has(client.logText(), "Socket connection closed.")) << client.logText();
    client.control.ReadTimeoutMs = 100;
    EXPECT_FALSE(client.get(server.url())) << client.logText();
    EXPECT_TRUE(has(client.logText(), "Socket operation timeout.")) << client.logText();
}

TEST(GunzipOutput, TakesAnythingInPiecesOfAnySize) {
    const string members = gzipped("first ") + gzipped(string(5000, 'x'));
    // The sizes are those of the decoded text: 6 + 5000 for the two members, packed once or twice.
    // The last text isn't gzip and passes through; its characters take 1 + 2 + 1 + 3 + 1 + 4 = 12
    // bytes.
    const struct {
        string data;
        int numCodings;
        unsigned int size;
    } cases[] = {{members, 1, 5006}, {gzipped(members), 2, 5006}, {"h\xC3\xA9 \xE2\x82\xAC \xF0\x9F\x98\x80", 1, 12}};
    for (const auto& c : cases) {
        // A gzip header has at least 10 bytes and the trailer 8, so these steps split both of
        // them, and characters of the plain text too.
        for (size_t step = 1; step < 20; ++step) {
            DataBuffer plain;
            OutputDataBuffer sink(&plain);
            GunzipOutput gunzip(sink, 0, c.numCodings);
            _zvIoParams params;
            LogNull log;
            for (size_t at = 0; at < c.data.size(); at += step)
                gunzip.writeBytes(&c.data[at], static_cast<unsigned int>(std::min(step, c.data.size() - at)), params,
                                  log);
            EXPECT_TRUE(gunzip.finish(params, log)) << c.numCodings << ' ' << step;
            EXPECT_EQ(plain.getSize(), c.size) << c.numCodings << ' ' << step;
        }
    }
}

TEST(GunzipOutput, ABombStopsOnItsWayIntoMemory) {
    struct Sink : _zvOutput {
        explicit Sink(int kind) : _zvOutput(kind) {}
        bool _writeBytes(const char*, unsigned int, _zvIoParams&, LogBase&) override { return true; }
    };
    constexpr unsigned int kMegabyte = 1 << 20;
    const string member = gzipped(string(kMegabyte, '0'));
    for (const bool inMemory : {true, false}) {
        Sink sink(inMemory ? _zvOutput::kMemory : _zvOutput::kFile);
        GunzipOutput gunzip(sink, 0);
        _zvIoParams params;
        LogNull log;
        unsigned int numGood = 0;
        // Each write adds a member that unpacks to 1 MiB. A memory sink takes 256 of them and
        // refuses the next; for a file sink the loop ends by its own bound of 300.
        while (numGood < 300 && gunzip.writeBytes(member.data(), static_cast<unsigned int>(member.size()), params, log))
            ++numGood;
        EXPECT_EQ(numGood, inMemory ? 256 : 300);
    }
}

TEST(HttpRedirectPeer, CredentialsStayAtHome) {
    std::string seen;
    std::mutex mutex;
    ScriptedServer away(serving([&](const string& request) {
        const std::lock_guard<std::mutex> lock(mutex);
        seen += request;
        return response("401 No", "WWW-Authenticate: Digest realm=\"r\", nonce=\"n\"\r\n");
    }));
    // Uses the address of away, which therefore has to be built first. A 307 keeps the method, so
    // the POST arrives there as a POST.
    ScriptedServer home(serving([&](const string&) { return response("307 Go", "Location: " + away.url() + "\r\n"); }));
    TempDir dir;
    for (const bool ownField : {false, true}) {
        TestClient client;
        client.logIn("joe", "SECRET");
        client.control.AuthMethod.setString("basic");
        client.put_AuthToken(XString("SECRET"));
        // In the first round the third name just repeats Cookie, so the token is the only source
        // of an Authorization field; in the second the caller sets that field too.
        for (const char* name : {"Cookie", "Host", ownField ? "Authorization" : "Cookie"}) {
            client.setQuickHeader(name, XString(*name == 'H' ? "own.test" : "SECRET"));
            client.request.setHeaderFieldUtf8(name, *name == 'H' ? "own.test" : "SECRET", false, client.mlog());
        }
        EXPECT_TRUE(client.get(home.url()));
        EXPECT_TRUE(client.download(home.url(), dir.path("f")));
        EXPECT_FALSE(client.send("POST", home.url()));
        EXPECT_EQ(client.status(), 401);
        // The token is withheld from the other host, not erased: the client must still hold it
        // after the redirect.
        EXPECT_FALSE(has(client.logText(), "SECRET") || client.control.AuthToken.isEmpty());
    }
    const std::lock_guard<std::mutex> lock(mutex);
    size_t arrived = 0;
    // Each request line ends in this text. Two rounds with a get, a download and a POST make 6
    // requests; an answer to the Digest challenge would add more.
    for (size_t at = 0; (at = seen.find(" HTTP/1.1\r\n", at)) != seen.npos; ++at) ++arrived;
    EXPECT_EQ(arrived, 6u);
    EXPECT_FALSE(has(seen, "Authorization") || has(seen, "Cookie") || has(seen, "own.test")) << seen;
    EXPECT_TRUE(has(home.received(0), "Authorization: Bearer SECRET"));
}

TEST(HttpRedirectPeer, SeeOtherBecomesAGetAndLoopsFail) {
    ScriptedServer server(serving([](const string& request) {
        if (has(request, " /loop")) return response("302 Go", "Location: loop\r\n");
        return has(request, "POST") ? response("303 Go", "Location: /done\r\n") : response("200 OK", "", request);
    }));
    TestClient client;
    client.request.addRequestDataUtf8("a", "1");
    ASSERT_TRUE(client.send("POST", server.url()));
    // Compares the whole echoed request, so no length, type or body of the POST may be left over.
    // The request object itself keeps its verb and parameter.
    EXPECT_EQ(client.body, "GET /done HTTP/1.1\r\nHost: " + server.address() + "\r\n\r\n");
    EXPECT_TRUE(client.request.verb.equals("POST"));
    EXPECT_EQ(client.request.get_NumParams(), 1);
    EXPECT_FALSE(client.get(server.url("/loop")));
    EXPECT_EQ(client.status(), 302);
}

TEST(HttpRedirectPeer, ALocationOfAnotherSchemeIsKeptAndNotFetched) {
    for (const char* location : {"app://back?code=1", "mailto:a@b.test"}) {
        ScriptedServer server(
            ScriptedServer::httpResponses({response("302 Found", "Location: " + string(location) + "\r\n")}));
        TestClient client;
        XString target;
        EXPECT_FALSE(client.get(server.url())) << client.logText();
        EXPECT_EQ(client.status(), 302) << client.logText();
        client.get_FinalRedirectUrl(target);
        EXPECT_STREQ(target.getUtf8(), location);
    }
}

TEST(HttpRequestPeer, BodiesAndOutsideText) {
    ScriptedServer server(echo());
    TempDir dir;
    TestClient client;
    client.request.addRequestDataUtf8("a=1&b", "x y");
    // The line break in the path goes out as %0D%0A, so "X: 1" stays in the request line and never
    // becomes a header. The body a%3D1%26b=x%20y has the 15 bytes announced.
    ASSERT_TRUE(client.send("POST", server.url("/p\r\nX: 1")));
    EXPECT_EQ(client.body, "POST /p%0D%0AX:%201 HTTP/1.1\r\nHost: " + server.address() +
                               "\r\nContent-Length: 15\r\n\r\na%3D1%26b=x%20y");

    const string content(100000, 'c');
    client.request.contentType.setString("multipart/form-data; boundary=\"B\"");
    client.request.addUploadFile("f\"", dir.write("n.txt", content).c_str(), nullptr, client.mlog());
    ASSERT_TRUE(client.send("POST", server.url()));
    // The parameter of the first POST is still there and precedes the file. The quotes around B
    // aren't part of the boundary, and the one in the field name becomes %22 so that it can't end
    // the name.
    EXPECT_TRUE(has(client.body,
                    "x y\r\n--B\r\nContent-Disposition: form-data; name=\"f%22\"; filename=\"n.txt\"\r\nContent-Type: "
                    "text/plain\r\n\r\n" +
                        content + "\r\n--B--\r\n"));
    EXPECT_EQ(server.connectionCount(), 1);

    TestClient refused;
    EXPECT_FALSE(refused.send("GET / X", server.url()));
    refused.request.reqData.setBodyFile(dir.path("missing").c_str());
    EXPECT_FALSE(refused.send("PUT", server.url()));
    refused.put_AuthToken(XString("t\r\nX: 1"));
    EXPECT_FALSE(refused.get(server.url()));
    // Still 1: a verb with spaces, a missing body file and a token with a line break each fail
    // before a connection is opened.
    EXPECT_EQ(server.connectionCount(), 1);
}

TEST(HttpRequestPeer, RetriesOnlyWhenNothingWasAnswered) {
    for (const string begun : {"", "HTTP/1.1 2"}) {
        ScriptedServer server({ScriptedServer::httpResponses({response("200 OK"), begun}), echo()});
        TestClient client;
        ASSERT_TRUE(client.send("POST", server.url()));
        // The second POST goes out on the connection of the first. If that closes without a byte,
        // the client repeats the request on a new one; after the first bytes of an answer it must
        // fail instead.
        EXPECT_EQ(client.send("POST", server.url()), begun.empty()) << client.logText();
    }
    // Both servers have dropped their connection.
    ScriptedServer second({ScriptedServer::httpResponses({response("200 OK"), ""}), echo()});
    ScriptedServer first({ScriptedServer::httpResponses({response("200 OK"), ""}),
                          ScriptedServer::httpResponses({response("307 Go", "Location: " + second.url() + "\r\n")})});
    TestClient client;
    EXPECT_TRUE(client.get(second.url()));
    EXPECT_TRUE(client.get(first.url()));
    // Both kept connections end without an answer, so each leg needs its own retry: first
    // redirects on its second connection, and second answers on its second one. That makes 2 + 2 =
    // 4.
    EXPECT_TRUE(client.get(first.url())) << client.logText();
    EXPECT_EQ(client.status(), 200) << client.logText();
    EXPECT_EQ(first.connectionCount() + second.connectionCount(), 4);
}

TEST(HttpDownloadPeer, TheFileChangesOnlyForItsContent) {
    // The file holds "abc", so the client asks from byte 3. A 404 page isn't written, a part from
    // 3 is appended, one from 30 is refused, and a 200 replaces the file with its decoded content.
    const struct {
        string sent;
        bool ok;
        const char* content;
    } rows[] = {{response("404 No", "", "gone"), true, "abc"},
                {response("206 Part", "Content-Range: bytes 3-4/5\r\n", "de"), true, "abcde"},
                {response("206 Part", "Content-Range: bytes 30-31/50\r\n", "de"), false, "abc"},
                {response("200 OK", "Content-Encoding: gzip\r\n", gzipped("new")), true, "new"}};
    TempDir dir;
    for (const auto& row : rows) {
        ScriptedServer server(ScriptedServer::httpResponses({row.sent}));
        TestClient client;
        EXPECT_EQ(client.download(server.url(), dir.write("f", "abc"), HttpConnectionRc::kResumeFile), row.ok);
        EXPECT_EQ(TempDir::read(dir.path("f")), row.content);
        EXPECT_TRUE(has(server.received(), "Range: bytes=3-"));
        // Range offsets count encoded bytes, so an offset taken from the plain file fits only an
        // uncompressed answer.
        EXPECT_TRUE(has(server.received(), "identity"));
    }
    // Who asks for the whole gets it, or the file stays.
    const string whole = response("206 Part", "Content-Range: bytes 0-1/2\r\n", "de"),
                 bare = response("206 P", "", "all");
    // The file still holds "new" from the last row above. No range is asked for now, so bytes 3-4
    // of 5 are refused, while 0-1 of 2 and a 206 without Content-Range count as the whole.
    for (const auto& [sent, content] : {std::pair(rows[1].sent, "new"), {whole, "de"}, {bare, "all"}}) {
        ScriptedServer server(ScriptedServer::httpResponses({sent}));
        EXPECT_EQ(TestClient().download(server.url(), dir.path("f")), sent != rows[1].sent);
        EXPECT_EQ(TempDir::read(dir.path("f")), content);
    }
}

TEST(HttpDownloadPeer, TwoVersionsAreNeverMixed) {
    const string part = "Content-Range: bytes 3-4/5\r\n", later = "Last-Modified: Fri, 01 Jan 2100 00:00:00 GMT\r\n";
    // Announces 5 bytes and sends 3, so the download fails but leaves "abc" in the .part file. The
    // resumed request has to name this ETag in If-Range.
    const string broken = "HTTP/1.1 200 OK\r\nETag: \"1\"\r\nContent-Length: 5\r\n\r\nabc";
    // A 206 is joined to the part if ETag and total agree, even with a new Last-Modified. Another
    // ETag, a total of 6 or a 416 leads to a full fetch on the third connection. A total of 3
    // equals the part's size, but 5 bytes were announced, so the part isn't complete.
    const std::pair<string, const char*> rows[] = {
        {response("206 Part", part + "ETag: \"1\"\r\n" + later, "de"), "abcde"},
        {response("200 OK", "ETag: \"2\"\r\n", "new"), "new"},
        {response("206 Part", part + "ETag: \"2\"\r\n", "de"), "whole"},
        {response("206 Part", "Content-Range: bytes 3-4/6\r\n", "de"), "whole"},
        {response("416 No", "Content-Range: bytes */2\r\n"), "whole"},
        {response("416 No", "Content-Range: bytes */3\r\n"), "whole"}};
    TempDir dir;
    const string path = dir.path("f");
    for (const auto& [resumed, content] : rows) {
        ScriptedServer server(std::vector<ScriptedServer::Script>{
            ScriptedServer::httpResponses({broken}), ScriptedServer::httpResponses({resumed}),
            ScriptedServer::httpResponses({response("200 OK", "", "whole")})});
        EXPECT_FALSE(TestClient().download(server.url(), path));
        EXPECT_EQ(TempDir::read(path + ".part"), "abc");
        EXPECT_TRUE(TestClient().download(server.url(), path, HttpConnectionRc::kResumeFile));
        EXPECT_EQ(TempDir::read(path), content) << resumed;
        EXPECT_TRUE(has(server.received(1), "If-Range: \"1\"\r\n")) << server.received(1);
    }
}

TEST(HttpDownloadPeer, ChangesAndThenIsGone) {
    ScriptedServer server(std::vector<ScriptedServer::Script>{
        ScriptedServer::httpResponses({"HTTP/1.1 200 OK\r\nETag: \"1\"\r\nContent-Length: 5\r\n\r\nabc"}),
        ScriptedServer::httpResponses({response("206 Part", "ETag: \"2\"\r\nContent-Range: bytes 3-4/5\r\n", "de")}),
        [](Conversation& c) { c.readHttpMessage(); }});
    TempDir dir;
    const string path = dir.path("f");
    EXPECT_FALSE(TestClient().download(server.url(), path));
    EXPECT_FALSE(TestClient().download(server.url(), path, HttpConnectionRc::kResumeFile));
    // The first download, the resumption that finds ETag "2" and the fresh fetch make 3. The last
    // one closes without an answer and, being new, isn't retried.
    EXPECT_EQ(server.connectionCount(), 3);
}

// Another object, or program, resumes; the server has an older file now, and doesn't look at If-Range.
TEST(HttpDownloadPeer, AnotherObjectKnowsTheVersion) {
    const string former = "Last-Modified: Fri, 02 Jan 1998 00:00:00 GMT\r\n",
                 older = "Last-Modified: Thu, 01 Jan 1998 00:00:00 GMT\r\n";
    TempDir dir;
    const string path = dir.path("f");
    // Range and total are right both times, so the date alone decides. An equal date lets "de" be
    // appended; a different one, even an earlier one, leads to a full fetch.
    for (const string& date : {former, older}) {
        ScriptedServer server(std::vector<ScriptedServer::Script>{
            ScriptedServer::httpResponses({"HTTP/1.1 200 OK\r\n" + former + "Content-Length: 5\r\n\r\nabc"}),
            ScriptedServer::httpResponses({response("206 Part", "Content-Range: bytes 3-4/5\r\n" + date, "de")}),
            ScriptedServer::httpResponses({response("200 OK", "", "whole")})});
        EXPECT_FALSE(TestClient().download(server.url(), path));
        EXPECT_TRUE(TestClient().download(server.url(), path, HttpConnectionRc::kResumeFile));
        EXPECT_EQ(TempDir::read(path), date == former ? "abcde" : "whole");
        EXPECT_FALSE(std::filesystem::exists(path + ".part.info"));
    }
}

TEST(HttpCookiePeer, AreKeptSentAndEnded) {
    ScriptedServer server(serving([](const string& request) {
        string fields;
        if (has(request, "/in")) {
            // Three of the six come back. Odd names and values are accepted, while a foreign
            // domain, Secure over plain HTTP and a past expiry date keep the others out.
            for (const char* cookie : {"sid=<1&>; Partitioned", "!--=2", "1a=3", "x=4; Domain=other.test",
                                       "s=5; Secure", "old=6; Expires=Thu, 01-Jan-1970 00:00:01 GMT"})
                fields += "Set-Cookie: " + string(cookie) + "\r\n";
        }
        return response("200 OK", has(request, "/out") ? "Set-Cookie: sid=; Max-Age=0\r\n" : fields, request);
    }));
    TempDir dir;
    for (const string& place : {string("memory"), dir.dir()}) {
        TestClient client;
        client.control.CookieDir.setString(place.c_str());
        ASSERT_TRUE(client.get(server.url("/in")));
        ASSERT_TRUE(client.get(server.url("/out")));
        EXPECT_TRUE(has(client.body, "Cookie: sid=<1&>; !--=2; 1a=3\r\n")) << client.body;
        ASSERT_TRUE(client.get(server.url()));
        EXPECT_TRUE(has(client.body, "Cookie: !--=2; 1a=3\r\n")) << client.body;
    }
}

TEST(HttpCookiePeer, ObjectsThatShareADirectoryKeepAllOfThem) {
    constexpr int kObjects = 16;
    const ScriptedServer server(serving([](const string& request) {
        // "GET /" has 5 characters, so "GET /c3 HTTP/1.1" gives the text up to the next space,
        // "c3", as the cookie's name.
        const string name = request.substr(5, request.find(' ', 5) - 5);
        return response("200 OK", "Set-Cookie: " + name + "=1\r\n", request);
    }));
    const TempDir dir;
    // These directories don't exist yet, so the threads also compete to create them.
    const string place = dir.dir() + "/new/cookies";
    const auto visit = [&](const string& path, TestClient& client) {
        client.control.CookieDir.setString(place.c_str());
        EXPECT_TRUE(client.get(server.url("/" + path))) << client.logText();
    };
    std::vector<std::thread> threads;
    for (int i = 0; i < kObjects; ++i) {
        threads.emplace_back([&, i] {
            TestClient client;
            visit("c" + std::to_string(i), client);
        });
    }
    for (std::thread& thread : threads) thread.join();
    TestClient last;
    visit("last", last);
    for (int i = 0; i < kObjects; ++i) EXPECT_TRUE(has(last.body, "c" + std::to_string(i) + "=1")) << last.body;
}

TEST(HttpCachePeer, ServesRevalidatesAndKeepsNothingPrivate) {
    const string stale = "Expires: Mon, 01 Jan 2001 00:00:00 GMT\r\nETag: \"e\"\r\n";
    ScriptedServer server(serving([&](const string& request) {
        // A stale entry is asked about by its ETag. The 304 brings no content, yet the client must
        // present the stored one with status 200 and count a cache hit.
        if (has(request, "If-None-Match: \"e\"")) return response("304 Same");
        return response("200 OK",
                        has(request, "/stale")   ? stale
                        : has(request, "/never") ? "Cache-Control: a, no-store\r\n"
                                                 : "Cache-Control: public, max-age=600\r\n",
                        "the content");
    }));
    TempDir dir;
    TestClient client;
    client.AddCacheRoot(XString(dir.dir().c_str()));
    for (const string path : {"/fresh", "/stale", "/never", "/private"}) {
        // The token stays set on the client, so this path has to come last. Its answer is marked
        // public like that of /fresh, but with credentials in the request it must not come from
        // the cache.
        if (path == "/private") client.put_AuthToken(XString("t"));
        ASSERT_TRUE(client.get(server.url(path)));
        ASSERT_TRUE(client.get(server.url(path)));
        EXPECT_EQ(client.get_LastWasCacheHit(), path == "/fresh" || path == "/stale") << path;
        EXPECT_EQ(client.body, "the content");
        EXPECT_EQ(client.status(), 200);
    }
    EXPECT_TRUE(has(server.received(), "If-None-Match"));
}

TEST(HttpSigning, PublishedValues) {
    LogNull log;
    StringBuffer ha1, value, md5;
    HttpDigestMd5::digestCalcHA1("", "Mufasa", "testrealm@host.com", "Circle Of Life", "", "", ha1);
    HttpDigestMd5::digestCalcResponse(ha1.getString(), "dcd98b7102dd2f0e8b11d0f600bfb0c093", "00000001", "0a4f113b",
                                      "auth", "GET", "/dir/index.html", value);
    EXPECT_STREQ(value.getString(), "6629fae49393a05397450978507c4ef1");

    OAuth1Params oauth;  // RFC 5849, section 1.2
    oauth.OauthMethod = "GET";
    oauth.OauthUrl = "http://photos.example.net/photos";
    oauth.ConsumerKey = "dpf43f3p2l4k3l03";
    oauth.ConsumerSecret = "kd24iq12o263ja94";
    oauth.Token = "nnpp935s01sl7vtp";
    oauth.TokenSecret = "pfsferu6ol9j7j98";
    oauth.SignatureMethod = "HMAC-SHA1";
    oauth.Timestamp = "137131202";
    oauth.Nonce = "chapoH";
    oauth.addField("file", "vacation.jpg");
    oauth.addField("size", "original");
    ASSERT_TRUE(oauth.oauth1_generate(log));
    EXPECT_STREQ(oauth.Signature.getString(), "MdpQcU8iPSUjWoN/UDMsK2sui9I=");

    _zvAwsS3 aws;
    aws.accessKey = "ID";
    aws.secretKey = "wJalrXUtnFEMI/K7MDENG/bPxRfiCYEXAMPLEKEY";
    aws.awsAuthHeaderV2("GET", MimeHeader(), "/johnsmith/photos/puppy.jpg", nullptr, 0, nullptr, nullptr,
                        "Tue, 27 Mar 2007 19:36:42 +0000", md5, value, log);
    EXPECT_STREQ(value.getString(), "AWS ID:bWq2s1WEIj+Ydj0vQ697zp+IXMU=");
    value.clear();
    // The order goes by name, not by the whole text, where "Id.10=" would precede "Id.1=" because
    // 0 sorts before =. Escapes get capital digits, and a name without a value gets an =.
    _zvAwsS3::uriEncodeQueryStr("Id.10=a b&Id.1=%2f&acl", value);
    EXPECT_STREQ(value.getString(), "Id.1=%2F&Id.10=a%20b&acl=");
}

// Beside a look at every parameter.
TEST(HttpRequest, ManyParametersAreFoundByName) {
    _zvHttpRequest request;
    std::vector<std::pair<string, string>> params;
    unsigned int seed = 1;
    // The fixed start makes every run take the same choices. The unsigned arithmetic may wrap, and
    // dividing by 65536 drops the low 16 bits before the reduction to 0..n-1.
    const auto below = [&seed](size_t n) { return n ? (seed = seed * 1103515245 + 12345) / 65536 % n : 0; };
    for (int round = 0; round < 3000; ++round) {
        const string name = (below(2) ? "name" : "NAME") + std::to_string(below(150)), value = std::to_string(round);
        // The vector is the model for the request. Lookup takes the first name that matches in
        // either case, while removal takes the first exact match.
        const auto find = [&](bool anyCase) {
            return std::find_if(params.begin(), params.end(), [&](const auto& param) {
                return anyCase ? zvStrICmp(param.first.c_str(), name.c_str()) == 0 : param.first == name;
            });
        };
        if (round % 4 == 0 || params.size() < 100) {
            request.addRequestDataUtf8(name.c_str(), value.c_str());
            params.emplace_back(name, value);
        } else if (round % 4 == 1) {
            request.removeRequestDataUtf8(name.c_str());
            if (const auto found = find(false); found != params.end()) params.erase(found);
        }
        StringBuffer text;
        const auto found = find(true);
        ASSERT_EQ(request.getParamUtf8(name.c_str(), text), found != params.end());
        ASSERT_EQ(text.getString(), found == params.end() ? "" : found->second) << round;
    }
    request.removeAllParams();
    StringBuffer text;
    // A removal needs 100 parameters and takes one, so the model never ends below 99 and index 70
    // exists.
    EXPECT_FALSE(request.getParamUtf8(params[70].first.c_str(), text));
}
