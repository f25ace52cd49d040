/*
 * Tests the REST client from both ends: the bytes it writes for a request and what it makes of a
 * server's answers. Given a host name, RestClient hands back the request text itself, so the tests
 * named Rest compare it without a server. The RestPeer tests start a ScriptedServer, pass its port
 * to the client and compare results, logs and connection counts. The request helpers give the body
 * on success and "false" on failure, so one comparison covers both. Where threads take part,
 * promises fix the order of events, and a client that held data back would not get through.
 */
#include <future>
#include <random>
#include <thread>

#include "core/log/LogNull.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/OutputDataBuffer.h"
#include "http/rest/ClsServerSentEvent.h"
#include "http/rest/ClsUrl.h"
#include "http/rest/EventStreamOutput.h"
#include "net/socket/ClsSocket.h"
#include "RestClient.h"
#include "support/Waiting.h"

using std::string;

namespace {

// Copies the text of each call into a string, in order of arrival, so that the list can be
// compared after the read has ended.
struct EventList : ProgressEvent {
    void pevTextData(const char* text) override { events.push_back(text); }
    std::vector<string> events;
};

// The message must contain an empty line: without one, find returns npos, and npos + 4 wraps round
// to 3.
string bodyOf(const string& message) { return message.substr(message.find("\r\n\r\n") + 4); }

}  // namespace

TEST(Rest, WritesOnlyWhatItWasGiven) {
    RestClient rest("h.example");
    rest->AddPathParam(x("{id}"), x("a?b/c"));
    rest->AddQueryParam(x("page"), x("1"));
    // A name repeated within one call stays twice, as k does, but page=2 displaces the page=1
    // added before. The %20 is already an escape and is not escaped again.
    rest->AddQueryParams(x("?k=1&k=x%20y&page=2"));
    rest->AddQueryParam(x("a[]&b"), x("é+"));
    // This value does not reach the GET below, which has no body, whereas the header with an empty
    // value does.
    rest->AddHeader(x("Content-Length"), x("99"));
    rest->AddHeader(x("X-Empty"), x(""));
    // A line break in a value would begin a second header, and a header name cannot contain a
    // space, so each call has to refuse.
    EXPECT_FALSE(rest->AddHeader(x("X-A"), x("1\r\nX-B: 2")) || rest->AddHeader(x("X A"), x("1")));
    rest->SetAuthBasic(x("jö"), x("pw"));
    // Split around the brackets of a[]&b, because the URL writes them as %5B%5D while the form
    // body further down keeps them as they are.
    const string query = "k=1&k=x%20y&page=2&a", end = "%26b=%C3%A9%2B";
    // The path gains its leading slash. Inside the parameter's value the slash still separates
    // segments, but the question mark becomes %3F so that it cannot start the query. The login is
    // turned into UTF-8 before Base64: the bytes 6A C3 B6 3A 70 77 give asO2OnB3.
    EXPECT_EQ(rest.get("v/{id}/a b#%41\r\n?own=1"),
              "GET /v/a%3Fb/c/a%20b%23%41%0D%0A?own=1&" + query + "%5B%5D" + end +
                  " HTTP/1.1\r\nHost: h.example\r\nX-Empty: \r\nAuthorization: Basic asO2OnB3\r\n\r\n");
    EXPECT_EQ(rest.get("/", "GET /"), "false");
    EXPECT_EQ(rest.get("http://h.example/x"), "false");
    // A percent sign without two hex digits becomes %25, while the complete escape %2F passes
    // unchanged. The segment "..b" merely begins with dots and is therefore accepted.
    rest->AddPathParam(x("{id}"), x("100%/a%2Fb/..b"));
    EXPECT_TRUE(has(rest.get("/./{id}"), "GET /./100%25/a%2Fb/..b?"));
    // A parameter's value must not bring in a segment "." or "..", which would move the request to
    // another path. The escaped form .%2e counts as ".." too.
    for (const char* value : {"x/../../admin", "..", ".", ".%2e/admin"}) {
        rest->AddPathParam(x("{id}"), x(value));
        EXPECT_EQ(rest.get("/v/{id}?q"), "false") << value;
    }

    rest->ClearAllHeaders();
    rest->put_Authorization(x("Own"));
    // The request's own query stays in the URL and the parameters move into the body. Its length
    // is 20 for query, 2 for the brackets and 14 for end, which makes 36.
    EXPECT_EQ(rest.form("/?own"),
              "POST /?own HTTP/1.1\r\nHost: h.example\r\nAuthorization: Own\r\n"
              "Content-Type: application/x-www-form-urlencoded\r\nContent-Length: 36\r\n\r\n" +
                  query + "[]" + end);
    EXPECT_TRUE(has(rest.get("/", "PUT"), "Content-Length: 0\r\n"));
    // The charset decides the body's bytes: é becomes the single byte E9, and a character that
    // ISO-8859-1 lacks makes the request fail instead of being replaced.
    rest->AddHeader(x("Content-Type"), x("text/plain; charset=iso-8859-1"));
    EXPECT_EQ(bodyOf(rest.post("é")), "\xE9");
    EXPECT_EQ(rest.post("漢"), "false");
    rest->AddHeader(x("X-Name"), x("é"));
    rest->put_AllowHeaderQB(true);
    EXPECT_TRUE(has(rest.get(), "X-Name: =?utf-8?"));
}

TEST(Rest, PartsAndStreams) {
    const TempDir dir;
    RestClient rest("h.example");
    const auto multipart = [&] {
        return rest.result(rest->FullRequestMultipart(x("POST"), x("/"), rest.out, nullptr));
    };
    EXPECT_EQ(multipart(), "false");
    EXPECT_FALSE(rest->SetMultipartBodyString(x("no part is named")));
    rest->AddHeader(x("Content-Type"), x("multipart/related; boundary=B"));
    const Own<ClsStream> file, memory;
    file->put_SourceFile(x(dir.write("f", "file")));
    // Part 10 is filled before part 2, yet part 2 must be written first: parts are ordered by
    // number, neither by insertion nor as text.
    rest->put_PartSelector(x("10"));
    rest->SetMultipartBodyStream(*file);
    rest->put_PartSelector(x("2"));
    rest->AddHeader(x("A"), x("b"));
    rest->SetMultipartBodyString(x("text"));
    // Both parts have a known size, so a Content-Length is possible: 19 bytes for the first part,
    // 13 for the second and 7 for the closing boundary make 39.
    EXPECT_TRUE(has(multipart(), "Content-Length: 39\r\n\r\n--B\r\nA: b\r\n\r\ntext\r\n--B\r\n\r\nfile\r\n--B--\r\n"));
    EXPECT_EQ(multipart(), "false");  // the stream is used up

    memory->SetSourceBytes(Bytes("0123456789abcdef!"));
    // The chunk size is hexadecimal: 17 bytes are announced as 11.
    EXPECT_TRUE(has(rest.put(*memory), "Transfer-Encoding: chunked\r\n\r\n11\r\n0123456789abcdef!\r\n0\r\n\r\n"));
}

TEST(RestPeer, AStreamOfAnotherSizeThanAnnouncedNeverArrivesWhole) {
    // The stream holds 12 bytes and is read in pieces of 4. With 8 announced, two pieces would
    // already look like a complete body; with 13, one byte is lacking.
    for (const int announced : {8, 13}) {
        ScriptedServer server([](Conversation& c) { c.readToEnd(); });
        RestClient rest(server.port());
        const Own<ClsStream> stream;
        stream->SetSourceBytes(Bytes("0123456789ab"));
        stream->put_DefaultChunkSize(4);
        stream->put_Length(announced);
        EXPECT_EQ(rest.put(*stream), "false");
        // The server reads until the connection ends, so the client has to close it before the
        // received bytes are examined.
        rest->Disconnect(0, nullptr);
        const string received = server.receivedInAll();
        // The server may have got nothing or a part, but never as many body bytes as were
        // announced, since it would then take the request for complete.
        EXPECT_TRUE(received.empty() || bodyOf(received).size() < size_t(announced)) << received;
    }
}

TEST(RestPeer, AnotherThreadFeedsTheBody) {
    // Set by the server once the first chunk is there. The feeder writes "two" only after that, so
    // a client that collected the body until the stream closes would block both sides.
    std::promise<void> firstArrived;
    ScriptedServer server([&](Conversation& c) {
        c.readUntil("one\r\n");
        firstArrived.set_value();
        c.send(response("200 OK", "", c.readUntil("0\r\n\r\n")));
    });
    RestClient rest(server.port());
    const Own<ClsStream> stream;
    // Declared after the promise and the stream it uses: the destructor of a future from
    // std::async waits for the thread, so both outlive it.
    const auto feeder = std::async(std::launch::async, [&] {
        EXPECT_TRUE(waitUntil([&] { return stream->hasSource(); }));
        stream->WriteString(x("one"), nullptr);
        firstArrived.get_future().wait();
        stream->WriteString(x("two"), nullptr);
        stream->WriteClose();
    });
    // The server answers with what it read after the first chunk, which shows that "two" came as a
    // chunk of its own, followed by the end mark.
    EXPECT_EQ(rest.put(*stream), "3\r\ntwo\r\n0\r\n\r\n");
}

TEST(RestPeer, RepeatsOnlyWhatTheServerCannotHaveAnswered) {
    const struct {
        const char* lastWords;
        bool autoReconnect, isRepeated;
    } cases[] = {{"", true, true},
                 {"", false, false},
                 {"HTTP/1.1 2", true, false},
                 {"HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nhalf", true, false}};
    // The first GET makes the connection a reused one, on which the server then ends with
    // lastWords. An order that met silence is sent again if reconnecting is allowed; even the
    // fragment "HTTP/1.1 2" proves that the server had begun to answer, so it is not.
    for (const auto& test : cases) {
        ScriptedServer server({ScriptedServer::httpResponses({response("200 OK"), test.lastWords}), echo()});
        RestClient rest(server.port(), test.autoReconnect);
        EXPECT_EQ(rest.get(), "");
        EXPECT_EQ(has(rest.post("order"), "order"), test.isRepeated) << test.lastWords;
        EXPECT_EQ(has(rest.log(), "Success.\n    warning: The request was sent twice"), test.isRepeated) << rest.log();
        EXPECT_EQ(server.connectionCount(), 1 + test.isRepeated);
        // Reconnecting for a new request is a different matter from repeating: after a failed
        // order the next GET still gets through if autoReconnect is set.
        EXPECT_EQ(has(rest.get("/next"), "/next"), test.autoReconnect);
    }
    // On a fresh connection silence does not point to an idle connection that was closed
    // meanwhile. Just the verbs that HTTP defines as idempotent are repeated here, since a second
    // POST or PATCH could act twice.
    const std::pair<const char*, bool> onANewConnection[] = {
        {"GET", true}, {"PUT", true}, {"POST", false}, {"PATCH", false}};
    for (const auto& [verb, isRepeated] : onANewConnection) {
        ScriptedServer server({ScriptedServer::httpResponses({""}), echo()});
        RestClient rest(server.port());
        EXPECT_EQ(has(rest.get("/", verb), verb), isRepeated) << verb;
        EXPECT_EQ(server.connectionCount(), 1 + isRepeated);
    }
    // Nor what was lost on a connection of its own.
    ScriptedServer server({ScriptedServer::httpResponses({response("200 OK", "Connection: close\r\n")}),
                           ScriptedServer::httpResponses({""}), echo()});
    RestClient rest(server.port());
    // The answer closes the connection, so the POST opens a second one and loses it without an
    // answer.
    rest.get();
    EXPECT_EQ(rest.post("order"), "false");
    // After an explicit Disconnect the client must not reconnect by itself, although the script
    // has an echo ready for a further connection.
    EXPECT_TRUE(rest->Disconnect(0, nullptr));
    EXPECT_EQ(rest.get(), "false");
}

TEST(RestPeer, ABorrowedConnectionStaysTheSocketObjects) {
    ScriptedServer server({ScriptedServer::httpResponses({response("200 OK"), ""}), echo()});
    const Own<ClsSocket> socket;
    {
        const Own<ClsRest> rest;
        // A socket that is not connected yet is refused; the same call succeeds after Connect.
        EXPECT_FALSE(rest->UseConnection(*socket, true));
        ASSERT_TRUE(socket->Connect(x("127.0.0.1"), server.port(), false, 60000, nullptr));
        ASSERT_TRUE(rest->UseConnection(*socket, true));
        XString out;
        // The second GET finds the connection ended without an answer and is repeated on a new
        // one, where the echo returns the request.
        for (int i = 0; i < 2; ++i) EXPECT_TRUE(rest->FullRequestNoBody(x("GET"), x("/"), out, nullptr)) << rest.log();
        EXPECT_TRUE(has(out.getUtf8(), "Host: " + server.address()));
    }
    // The new connection was made within the caller's socket object, so it remains open after the
    // ClsRest is gone.
    EXPECT_TRUE(socket->get_IsConnected());
    EXPECT_EQ(server.connectionCount(), 2);
}

TEST(RestPeer, OnlyForAnUnreadOrEarlyAnswerDoesItWaitUntilTheServerCloses) {
    ScriptedServer server([](Conversation& c) {
        c.readUntil("\r\n\r\n");
        c.send(response("200 OK", "", "text"));
        c.readToEnd();
        c.stall();
    });
    // Sums up ten destructions and times nothing else: use() does the connecting and the requests
    // before the clock starts.
    const auto timeToEnd = [&](auto use) {
        std::chrono::steady_clock::duration total{};
        for (int i = 0; i < 10; ++i) {
            auto object = use();
            const auto start = std::chrono::steady_clock::now();
            object.reset();
            total += std::chrono::steady_clock::now() - start;
        }
        return total;
    };
    const auto unread = timeToEnd([&] {
        auto rest = std::make_unique<RestClient>(server.port());
        EXPECT_TRUE((*rest)->SendReqNoBody(x("GET"), x("/"), nullptr));
        return rest;
    });
    const auto read = timeToEnd([&] {
        auto rest = std::make_unique<RestClient>(server.port());
        EXPECT_EQ(rest->get(), "text");
        return rest;
    });
    const auto pooled = timeToEnd([&] {
        auto client = std::make_unique<TestClient>();
        EXPECT_TRUE(client->get(server.url()));
        return client;
    });
    const string upload(16 << 20, 'a');
    // The answer is sent after the header alone, so it arrives while most of the 16 MiB are still
    // to be written.
    const auto early = timeToEnd([&] {
        auto rest = std::make_unique<RestClient>(server.port());
        EXPECT_EQ(rest->post(upload), "text");
        return rest;
    });
    // Here the system holds the upload's end when the answer comes.
    std::atomic<int> numSent{0};
    // Connection number n is answered once numSent exceeds n, that is after the client has handed
    // over its whole 1 MiB. The server never reads that body.
    ScriptedServer lazy([&](Conversation& c) {
        while (numSent <= c.number()) c.stall(1);
        c.send(response("200 OK", "", "text"));
        c.stall();
    });
    const auto buffered = timeToEnd([&] {
        auto rest = std::make_unique<RestClient>(lazy.port());
        EXPECT_TRUE((*rest)->SendReqStringBody(x("POST"), x("/"), x(upload.substr(0, 1 << 20)), nullptr));
        ++numSent;
        EXPECT_EQ(rest->result((*rest)->ReadRespBodyString(rest->out, nullptr)), "text");
        return rest;
    });
    // Durations are compared with each other and not with a fixed limit, so the result depends
    // less on the machine's speed. A factor of two separates closing at once from waiting.
    EXPECT_LT(read * 2, unread);
    EXPECT_LT(pooled * 2, unread);
    EXPECT_LT(read * 2, early);
    EXPECT_LT(read * 2, buffered);
}

TEST(RestPeer, AProxyThatForwardsGetsWholeUrlsAndItsLogin) {
    // Each successful answer repeats the request as its body and closes the connection, so both
    // the login and the whole URL have to be written again for the second request.
    ScriptedServer proxy(serving([](const string& request) {
        return has(request, "Proxy-Authorization: Basic am9lOnNlc2FtZQ==\r\n")
                   ? response("200 OK", "Connection: close\r\n", request)
                   : response("407 Login", "Proxy-Authenticate: Basic realm=\"a\"\r\n");
    }));
    const Own<ClsSocket> socket;
    socket->put_HttpProxyHostname(x("127.0.0.1"));
    socket->put_HttpProxyPort(proxy.port());
    socket->put_HttpProxyUsername(x("joe"));
    socket->put_HttpProxyPassword(x("sesame"));
    socket->put_HttpProxyForHttp(true);
    const Own<ClsRest> rest;
    // Names under .test do not resolve in public DNS, so the host name has to reach the proxy
    // unresolved.
    ASSERT_TRUE(socket->Connect(x("far.test"), 81, false, 60000, nullptr));
    ASSERT_TRUE(rest->UseConnection(*socket, true));
    XString out;
    for (int i = 0; i < 2; ++i) {  // the second time it connects anew
        EXPECT_TRUE(rest->FullRequestString(x("PUT"), x("/a?b"), x("text"), out, nullptr)) << rest.log();
        EXPECT_TRUE(has(out.getUtf8(), "PUT http://far.test:81/a?b HTTP/1.1\r\n")) << out.getUtf8();
        EXPECT_TRUE(has(out.getUtf8(), "Host: far.test:81\r\n"));
        EXPECT_TRUE(has(out.getUtf8(), "\r\n\r\ntext"));
    }
    // The log may not show the login, not even in its Base64 form.
    EXPECT_FALSE(has(rest.log(), "am9lOnNlc2FtZQ"));
}

TEST(RestPeer, AnEarlyAnswerIsTheResult) {
    ScriptedServer server([](Conversation& c) {
        c.readUntil("\r\n\r\n");
        c.send(response("413 Too Large", "Connection: close\r\n", "no"));
        // Resetting with most of the 30 MiB unread makes the client's writing fail. It must then
        // still deliver the 413 that arrived earlier, not the write error.
        c.read(100000);
        c.reset();
    });
    RestClient rest(server.port());
    EXPECT_EQ(rest.post(string(30 << 20, 'a')), "no") << rest.log();
    EXPECT_EQ(rest->get_ResponseStatusCode(), 413);
}

TEST(RestPeer, ResponsesStepByStep) {
    // The length is given because the data contain zero bytes, at which a string built from the
    // pointer alone would end.
    const string gzip("\x1f\x8b\x08\0\0\0\0\0\0\x03\xcb\xc8\x04\0\xac\x2a\x93\xd8\x02\0\0\0", 22);
    ScriptedServer server({ScriptedServer::httpResponses({
                               "HTTP/1.1 103 Early\r\n\r\n" + response("302 Found", "Location: ../x?a=1\r\n", "unread"),
                               response("404 No", "Content-Type: application/x-y; charset=iso-8859-1\r\n", "\xE9"),
                               "HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\n",
                               response("200 OK", "Content-Encoding: gzip\r\n", gzip),
                               response("200 OK", "Content-Type: text/plain\r\n", "é"),
                               response("200 OK", "", "never asked for"),
                           }),
                           echo()});
    RestClient rest(server.port());
    // There is no request yet whose answer could be read.
    EXPECT_EQ(rest->ReadResponseHeader(nullptr), -1);
    rest->SendReqNoBody(x("GET"), x("/a/b/c"), nullptr);
    // The interim 103 is skipped. The relative Location is resolved against /a/b/c: its directory
    // is /a/b/, and ".." leads to /a/, hence /a/x?a=1.
    EXPECT_EQ(rest->ReadResponseHeader(nullptr), 302);
    const Own<ClsUrl> url(rest->RedirectUrl());
    ASSERT_TRUE(url);
    EXPECT_EQ(url.text(&ClsUrl::get_PathWithQueryParams), "/a/x?a=1");
    EXPECT_EQ(url->get_Port(), server.port());

    // The body "unread" of the previous answer has to be discarded first, or it would be taken for
    // the start of this one.
    rest->SendReqNoBody(x("GET"), x("/"), nullptr);
    EXPECT_EQ(rest.result(rest->ReadRespBodyString(rest.out, nullptr)), "é");
    EXPECT_FALSE(rest->ReadRespBodyString(rest.out, nullptr) || rest->RedirectUrl());
    // An answer to HEAD announces 5 bytes but has no body; waiting for them would block the
    // connection.
    EXPECT_EQ(rest.get("/", "HEAD"), "");
    EXPECT_EQ(rest.get(), "hi");
    EXPECT_EQ(rest.get(), "é");
    // This answer is never fetched. The next request must not receive it as its own, and gets the
    // echo of the second connection instead.
    rest->SendReqNoBody(x("GET"), x("/"), nullptr);
    EXPECT_TRUE(has(rest.get("/own"), "/own"));
    EXPECT_EQ(server.connectionCount(), 2);
}

TEST(RestPeer, OnlyTheExpectedStatusGoesToTheStream) {
    const TempDir dir;
    ScriptedServer server(
        ScriptedServer::httpResponses({response("404 No", "", "error"), response("206 Part", "", "one"),
                                       "HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\ntwo"}));
    RestClient rest(server.port());
    const Own<ClsStream> stream;
    stream->put_SinkFile(x(dir.write("f", "old")));
    // A negative status stands for its whole class: -200 lets the 206 through to the file, while
    // the 404 becomes the result and leaves the file's old content alone.
    rest->SetResponseBodyStream(-200, false, *stream);
    EXPECT_EQ(rest.get() + TempDir::read(dir.path("f")), "errorold");
    EXPECT_EQ(rest.get(), "OK");
    EXPECT_EQ(TempDir::read(dir.path("f")), "one");
    // Three of five announced bytes arrive, so the call fails even though the status fits.
    EXPECT_EQ(rest.get(), "false");
    EXPECT_STREQ(rest.out.getUtf8(), "FAIL");
}

TEST(RestPeer, EachEventArrivesBeforeTheNextIsSent) {
    // The second event ends in a bare CR. Its LF is sent only with the third event, so the client
    // must report the event without waiting for it and later drop the LF rather than count it as
    // another line end.
    const std::vector<string> sent = {"data: a\n\n", "event: e\r\ndata: b\r\n\r", "data: c\r\r"};
    std::vector<std::promise<void>> seen(sent.size());
    ScriptedServer server([&](Conversation& c) {
        c.readHttpMessage();
        c.send("HTTP/1.1 200 OK\r\nContent-Type: text/event-stream\r\n\r\n");
        for (size_t i = 0; i < sent.size(); ++i) {
            c.trickle((i == 2 ? "\n" : "") + sent[i]);
            seen[i].get_future().wait();
        }
        c.stall();
    });
    RestClient rest(server.port());
    const Own<ClsStream> stream;
    const auto reader = std::async(std::launch::async, [&] {
        for (size_t i = 0; i < sent.size(); ++i) {
            EXPECT_TRUE(waitUntil([&] { return stream->hasSource(); }));
            XString text;
            EXPECT_TRUE(stream->ReadUntilMatch(x(sent[i]), text, nullptr));
            seen[i].set_value();
        }
        // The response announces no length; closing the stream here lets ReadRespBodyStream end,
        // and it has to count as success.
        stream->WriteClose();
    });
    EventList list;
    rest->SendReqNoBody(x("GET"), x("/"), nullptr);
    EXPECT_TRUE(rest->ReadRespBodyStream(*stream, false, &list)) << rest.log();
    EXPECT_EQ(list.events, sent);
}

TEST(Rest, EventsDoNotDependOnHowTheyAreCut) {
    std::mt19937 random(1);
    for (int round = 0; round < 500; ++round) {
        string text;
        // Four of the six characters are line ends, so empty lines and CR LF pairs cut in two are
        // frequent. The fixed seed makes a failure repeatable.
        for (int i = 0; i < 30; ++i) text += "\r\n\r\nd:"[random() % 6];
        const auto eventsOf = [&](size_t pieceSize) {
            EventList list;
            ProgressMonitor monitor(&list, 0, 100, 0);
            DataBuffer passed;
            OutputDataBuffer sink(&passed);
            EventStreamOutput events(sink);
            LogNull log;
            for (size_t at = 0; at < text.size(); at += pieceSize)
                events.writeStringPM(text.substr(at, pieceSize).c_str(), &monitor, log);
            EXPECT_EQ(stringOf(passed), text);
            // How many line ends belong to an event may depend on the cut, for example when an LF
            // arrives apart from its CR, so they are left out of the comparison.
            for (string& event : list.events) event.erase(event.find_last_not_of("\r\n") + 1);
            return list.events;
        };
        ASSERT_EQ(eventsOf(1), eventsOf(30));
    }
}

TEST(Rest, EventsAndUrlsInTheirPieces) {
    const Own<ClsServerSentEvent> event;
    // Mixes the three line ends. The value of data loses its surrounding spaces, a bare data adds
    // an empty line, and both the comment and the unknown field are ignored.
    event->LoadEvent(x("event: e\r: comment\ndata:  a: b \r\ndata\nid:7\nretry: 250\nother: 1\n\n"));
    EXPECT_EQ(event.text(&ClsServerSentEvent::get_Data), "a: b\r\n\r\n");
    EXPECT_EQ(event.text(&ClsServerSentEvent::get_EventName) + event.text(&ClsServerSentEvent::get_LastEventId), "e7");
    EXPECT_EQ(event->get_Retry(), 250);

    const Own<ClsUrl> url;
    EXPECT_TRUE(url->ParseUrl(x("https://u:p@[::1]:8/a?b#c")));
    EXPECT_TRUE(url->get_Ssl());
    EXPECT_EQ(url.text(&ClsUrl::get_HostType) + url.text(&ClsUrl::get_Password) + url.text(&ClsUrl::get_Frag),
              "ipv6pc");
    // A URL without a host fails and also clears what the previous one had set: the port returns
    // to 80 and the path is empty.
    EXPECT_FALSE(url->ParseUrl(x("https://:9/a")));
    EXPECT_TRUE(url->get_Port() == 80);
    EXPECT_TRUE(url.text(&ClsUrl::get_Path).empty());
    // The scheme supplies the port, whatever its case and after a leading space, but an explicit
    // :80 takes precedence over the 21 of ftp. An unknown scheme gets 80.
    for (const auto& [text, port] : {std::pair{"ftp://h/x", 21},
                                     {" SFTP://h/x", 22},
                                     {"ftp://h:80/x", 80},
                                     {"wss://h/x", 443},
                                     {"gopher://h/x", 80}}) {
        EXPECT_TRUE(url->ParseUrl(x(text))) << text;
        EXPECT_EQ(url.text(&ClsUrl::get_Host), "h") << text;
        EXPECT_EQ(url->get_Port(), port) << text;
    }
}
