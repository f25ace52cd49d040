#include <gtest/gtest.h>

#include <memory>

#include "peers/ScriptedServer.h"
#include "zelvane/ZvAtomU.h"
#include "zelvane/ZvByteData.h"
#include "zelvane/ZvRestU.h"
#include "zelvane/ZvRssU.h"
#include "zelvane/ZvServerSentEventU.h"
#include "zelvane/ZvSpiderU.h"
#include "zelvane/ZvString.h"
#include "zelvane/ZvTaskU.h"
#include "zelvane/ZvText.h"
#include "zelvane/ZvUploadU.h"
#include "zelvane/ZvUrlU.h"
#include "zelvane/ZvWebSocketU.h"

namespace {

std::string narrow(const uint16_t* text) {
    ZvString copy;
    copy.setStringUtf16(text);
    return copy.getUtf8();
}

ScriptedServer::Script always(const std::string& fields, const std::string& body) {
    return [=](Conversation& c) {
        while (!c.readHttpMessage().empty())
            c.send("HTTP/1.1 200 OK\r\n" + fields + "Content-Length: " + std::to_string(body.size()) + "\r\n\r\n" +
                   body);
    };
}

TEST(WebPeer, FeedsAndPagesAreFetchedByTasks) {
    ScriptedServer server(
        always("Content-Type: text/html\r\n", "<rss><channel><title>t</title><a href=/b></a></channel></rss>"));
    const ZvString url(server.url().c_str());
    ZvRssU rss;
    ZvSpiderU spider;
    ZvAtomU atom;
    spider.Initialize(url.getUtf16());
    int numSucceeded = 0;
    for (ZvTaskU* made :
         {rss.DownloadRssAsync(url.getUtf16()), spider.CrawlNextAsync(), atom.DownloadAtomAsync(url.getUtf16())}) {
        const std::unique_ptr<ZvTaskU> task(made);
        ASSERT_TRUE(task->Run() && task->Wait(0));
        numSucceeded += task->GetResultBool();
    }
    EXPECT_EQ(numSucceeded, 2);
    EXPECT_EQ(narrow(std::unique_ptr<ZvRssU>(rss.GetChannel(0))->getString(zvText(u"title"))), "t");
    EXPECT_EQ(narrow(spider.getUnspideredUrl(0)), server.url("/b"));
    EXPECT_EQ(atom.AddElementHtml(zvText(u"title"), zvText(u"<b>")), 0);
    EXPECT_EQ(narrow(atom.getElement(zvText(u"title"), 0)), "<b>");
}

TEST(WebPeer, RestCalls) {
    ScriptedServer server(always("Location: /next\r\n", "é"));
    ZvRestU rest;
    ASSERT_TRUE(rest.Connect(zvText(u"127.0.0.1"), server.port(), false, true));
    EXPECT_EQ(narrow(rest.fullRequestString(zvText(u"POST"), zvText(u"/"), zvText(u"a"))), "é");
    const std::unique_ptr<ZvTaskU> task(rest.FullRequestNoBodyAsync(zvText(u"GET"), zvText(u"/")));
    ASSERT_TRUE(task->Run() && task->Wait(0));
    EXPECT_EQ(narrow(task->getResultString()), "é");
    EXPECT_EQ(narrow(std::unique_ptr<ZvUrlU>(rest.RedirectUrl())->path()), "/next");
}

TEST(WebPeer, AnUploadOutlivesItsObject) {
    ScriptedServer server(always("", ""));
    {
        ZvUploadU upload;
        upload.put_Hostname(zvText(u"127.0.0.1"));
        upload.put_Port(server.port());
        upload.AddParam(zvText(u"name"), zvText(u"value"));
        ZvByteData request;
        EXPECT_TRUE(upload.UploadToMemory(request) && request.beginsWith2("POST / HTTP/1.1\r\n", 17));
        ASSERT_TRUE(upload.BeginUpload());
    }
    EXPECT_NE(server.receivedInAll().find("\r\n\r\nvalue\r\n--"), std::string::npos);
}

TEST(Web, UrlsEventsAndAWebSocketWithoutConnection) {
    ZvUrlU url;
    EXPECT_TRUE(url.ParseUrl(zvText(u"https://10.0.0.1/a?b")) && url.get_Port() == 443);
    EXPECT_EQ(narrow(url.hostType()) + narrow(url.query()), "ipv4b");
    ZvServerSentEventU event;
    event.LoadEvent(zvText(u"data: é"));
    EXPECT_EQ(narrow(event.data()), "é\r\n");
    ZvWebSocketU webSocket;
    EXPECT_TRUE(!webSocket.ReadFrame() && webSocket.get_ReadFrameFailReason() == 2);
}

}  // namespace
