// WebSockets, uploads, the spider and feeds before programs that others have written.
#include <set>
#include <sstream>

#include "http/ClientSupport.h"
#include "http/feeds/ClsAtom.h"
#include "http/feeds/ClsRss.h"
#include "http/spider/ClsSpider.h"
#include "http/upload/ClsUpload.h"
#include "peers/PeerServer.h"
#include "peers/TestCa.h"
#include "support/Command.h"
#include "WebSocketClient.h"

using std::string;

static string python(const TempDir& dir, const string& script) {
    string output;
    runCommand("cd " + dir.dir() + " && PYTHONUTF8=1 /usr/bin/python3 " + dir.write("judge.py", script) + " 2>&1",
               &output);
    return output;
}

TEST(SlowWebSocketPeer, WebsocketsEchoes) {
    const int isTooOld = 3;
    const int judge = runCommand(
        "/usr/bin/python3 -c 'import sys, websockets.version as w; "
        "sys.exit(3 if sys.version_info >= (3, 10) and int(w.version.split(\".\")[0]) < 10 else 0)'");
    if (judge == isTooOld) GTEST_SKIP() << "This machine's python3-websockets is too old for its Python.";
    const ActiveRoot trusted;
    PeerServer server;
    const TestCert& cert = TestCa::shared().ecLeaf();
    server.write("echo.py", R"(
import asyncio, ssl, sys, websockets
async def echo(ws):
    async for message in ws:
        if message == 'ping me': await (await ws.ping('p'))
        await ws.send(['in ', 'pieces'] if message == 'cut' else message)
async def main():
    tls = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
    tls.load_cert_chain(*sys.argv[1:])
    await websockets.serve(echo, '127.0.0.1', {port2}, max_size=None, ping_interval=None, ssl=tls)
    await websockets.serve(echo, '127.0.0.1', {port}, max_size=None, ping_interval=None, subprotocols=['b'])
    await asyncio.Future()
asyncio.run(main())
)");
    ASSERT_TRUE(server.start("/usr/bin/python3 echo.py " + cert.chainFile + " " + cert.keyFile));
    for (const bool tls : {false, true}) {
        const WebSocketClient ws(server.port(tls ? 2 : 1), tls);
        EXPECT_FALSE(ws->PollDataAvailable());
        for (const unsigned int size : {0, 125, 126, 65535, 65536, 3000001}) {
            const Own<ClsBinData> sent, received;
            for (unsigned int i = 0; i < size; ++i) sent->m_data.appendChar(static_cast<unsigned char>(i % 251));
            ASSERT_TRUE(ws->SendFrameBd(*sent, true, nullptr)) << ws.log();
            while (size % 2 && !ws->PollDataAvailable()) {
            }
            ASSERT_TRUE(ws->ReadFrame(nullptr)) << ws.log();
            ASSERT_TRUE(ws->GetFrameDataBd(*received)) << ws.log();
            EXPECT_TRUE(received->m_data.equals(sent->m_data)) << size;
            EXPECT_TRUE(ws->get_FrameOpcodeInt() == 2) << size;
        }
        EXPECT_TRUE(ws->SendFrame(x("c"), false, nullptr));
        EXPECT_TRUE(ws->SendPing(x("é"), nullptr));
        EXPECT_FALSE(ws->SendFrameBd(*Own<ClsBinData>(), true, nullptr));
        EXPECT_TRUE(ws->SendFrame(x("ut"), true, nullptr));
        EXPECT_TRUE(ws->SendFrame(x("ping me"), true, nullptr));
        for (const char* frame :
             {"Pong é", "Text in ", "Continuation pieces", "Continuation ", "Ping p", "Text ping me"})
            EXPECT_EQ(ws.read(), frame);

        string reason;
        while (reason.size() < 130) reason += "é";
        EXPECT_TRUE(ws->SendClose(true, 4001, x(reason), nullptr));
        EXPECT_FALSE(ws->SendFrame(x("late"), true, nullptr));
        EXPECT_TRUE(ws->ReadFrame(nullptr));
        EXPECT_TRUE(ws->get_CloseStatusCode() == 4001);
        EXPECT_FALSE(ws->get_IsConnected());
        EXPECT_EQ(ws.text(&ClsWebSocket::get_CloseReason), reason.substr(0, 122));
    }
}

TEST(SlowUploadPeer, WerkzeugReadsTheForm) {
    const TempDir dir;
    ScriptedServer server(serving([](const string&) { return response("200 OK"); }));
    const Own<ClsUpload> upload;
    upload->put_Hostname(x("127.0.0.1"));
    upload->put_Port(server.port());
    upload->AddCustomHeader(x("Content-Type"), x("text/plain"));
    upload->AddFileReference(x("f"), x(dir.write("é \"1\".txt", string("\r\n--\0\xFF", 6))));
    upload->AddFileReference(x("f"), x(dir.write("empty", "")));
    upload->AddParam(x("p"), x("é\r\n"));
    upload->AddParam(x("p"), x(""));
    ASSERT_TRUE(upload->BlockingUpload(nullptr)) << upload.log();
    dir.write("request", server.receivedInAll());
    EXPECT_EQ(python(dir, R"(
import http.client, werkzeug.formparser
wire = open('request', 'rb'); wire.readline(); head = http.client.parse_headers(wire)
_, form, files = werkzeug.formparser.parse_form_data({'wsgi.input': wire, 'REQUEST_METHOD': 'POST',
    'CONTENT_TYPE': head['Content-Type'], 'CONTENT_LENGTH': head['Content-Length']})
print(form.getlist('p'), [(f.filename.replace('%22', '"'), f.read()) for f in files.getlist('f')], end='')
)"),
              R"(['é\r\n', ''] [('é "1".txt', b'\r\n--\x00\xff'), ('empty', b'')])");
}

TEST(SlowSpiderPeer, FetchesWhatWgetFetches) {
    PeerServer server;
    server.write(
        "n.conf",
        "daemon off; master_process off; pid n.pid; error_log stderr; events {} http { log_format short "
        "'$http_user_agent $request_uri'; "
        "access_log access short; default_type text/html; client_body_temp_path t; proxy_temp_path t; "
        "fastcgi_temp_path t; uwsgi_temp_path t; scgi_temp_path t; server { listen 127.0.0.1:{port}; root {dir}/site; "
        "} }");
    server.write("site/robots.txt", "User-agent: *\nDisallow: /private/\n");
    server.write(
        "site/index.html",
        "<a href=d>d</a> <A class='a>b' HREF='a b.html#f'> <a\nhref=\"q.html?a=1&amp;b=2\"> <a href=/private/p.html>"
        "<img src=i.html> <!-- <a href=c.html> --> <a href='javascript:f()'> <a href=missing> <a href=\" based.html "
        "\">");
    server.write("site/d/index.html", "<a href='../d/./e.html'> <a href=/> <a href=http://other.invalid/> <a href=?x>");
    server.write("site/based.html", "<a href=d/f.html>");
    for (const char* name : {"a b.html", "q.html", "private/p.html", "i.html", "c.html", "d/e.html", "d/f.html"})
        server.write(string("site/") + name, "leaf");
    ASSERT_TRUE(server.start("{unpacked}/usr/sbin/nginx -p {dir} -c n.conf"));
    runCommand(server.expand("wget -q --no-proxy -U wget -r --follow-tags=a -P {dir}/copy http://127.0.0.1:{port}/"));
    const Own<ClsSpider> spider;
    spider->Initialize(x("http://" + server.address() + "/"));
    while (spider->get_NumUnspidered() > 0) spider->CrawlNext(nullptr);
    server.stop();

    std::set<string> ours, theirs;
    std::istringstream lines(TempDir::read(server.path("access")));
    for (string agent, path; lines >> agent >> path;) (agent == "wget" ? theirs : ours).insert(path);
    EXPECT_EQ(ours, theirs);
    EXPECT_GE(ours.size(), 10u);
}

TEST(SlowFeedsPeer, FeedparserAgrees) {
    const TempDir dir;
    const Own<ClsRss> rss;
    ASSERT_TRUE(
        rss->LoadRssFile(x(dir.write("in",
                                     "<?xml version='1.0' encoding='ISO-8859-1'?><rss version='2.0'><channel><item>"
                                     "<title>caf\xE9 It&#8217;s</title><description><![CDATA[<p>a &amp; "
                                     "b</p>]]></description></item></channel></rss>"))));
    const Own<ClsRss> channel(rss->GetChannel(0)), item(channel->GetItem(0));
    XString title, description;
    item->GetString(x("title"), title);
    item->GetString(x("description"), description);
    item->SetDateStr(x("pubDate"), x("5 Mar 2024 07:08:09 +0100"));
    dir.write("rss", rss.text(&ClsRss::ToXmlString));

    const Own<ClsAtom> feed, entry;
    entry->NewEntry();
    entry->AddElement(x("title"), title);
    entry->AddElementHtml(x("summary"), description);
    entry->AddElementXHtml(x("content"),
                           x("<div xmlns='http://www.w3.org/1999/xhtml'>Hello <b>big</b> &amp; wide</div>"));
    entry->AddElementDateStr(x("published"), x("5 Mar 2024 07:08:09 +0100"));
    entry->AddPerson(x("author"), x("N"), x(""), x("n@h.example"));
    entry->AddLink(x("alternate"), x("http://h.example/?a&b"), x(""), x(""));
    feed->AddEntry(x(entry.text(&ClsAtom::ToXmlString)));
    dir.write("atom", feed.text(&ClsAtom::ToXmlString));

    const string read = string("False ") + title.getUtf8() + " " + description.getUtf8();
    EXPECT_EQ(python(dir, R"(
import feedparser
for name in 'in', 'rss', 'atom':
    feed = feedparser.parse(name); entry = feed.entries[0]
    print(bool(feed.bozo), entry.title, entry.summary, *entry.get('published_parsed', ())[2:4])
print(entry.content[0].value, entry.author, entry.link)
)"),
              read + "\n" + read + " 5 6\n" + read +
                  " 5 6\nHello <b>big</b> &amp; wide N (n@h.example) http://h.example/?a&b\n");
}
