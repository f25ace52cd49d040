#include <gtest/gtest.h>

#include <memory>

#include "peers/ScriptedServer.h"
#include "zelvane/ZvAuthAwsU.h"
#include "zelvane/ZvAuthAzureADU.h"
#include "zelvane/ZvAuthAzureSASU.h"
#include "zelvane/ZvAuthAzureStorageU.h"
#include "zelvane/ZvAuthGoogleU.h"
#include "zelvane/ZvAuthUtilU.h"
#include "zelvane/ZvHttpProgressU.h"
#include "zelvane/ZvHttpRequestU.h"
#include "zelvane/ZvHttpResponseU.h"
#include "zelvane/ZvHttpU.h"
#include "zelvane/ZvNtlmU.h"
#include "zelvane/ZvOAuth1U.h"
#include "zelvane/ZvOAuth2U.h"
#include "zelvane/ZvSocketU.h"
#include "zelvane/ZvString.h"
#include "zelvane/ZvTaskU.h"
#include "zelvane/ZvText.h"

namespace {

struct Listener : ZvHttpProgressU {
    void AbortCheck(bool* abort) override { *abort = stops; }
    void PercentDone(int percent, bool*) override { last = percent; }
    bool stops = false;
    int last = 0;
};

TEST(Http, InTheForegroundAndTheBackground) {
    const std::string answer = "HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nhi";
    ScriptedServer server([&](Conversation& c) {
        for (int i = 0; i < 2 && !c.readHttpMessage().empty(); ++i) c.send(answer);
        c.stall();
    });
    const ZvString url(server.url().c_str());
    ZvHttpU http;
    ZvHttpRequestU form;
    form.AddParam(zvText(u"k"), zvText(u"v"));
    const std::unique_ptr<ZvTaskU> task(http.PostUrlEncodedAsync(url.getUtf16(), form));
    ZvHttpResponseU response;
    ZvString text;
    ASSERT_TRUE(task && task->Run() && task->Wait(60000) && response.LoadTaskResult(*task));
    response.get_BodyStr(text);
    EXPECT_STREQ(text.getAnsi(), "hi");

    Listener listener;
    http.put_EventCallbackObject(&listener);
    http.put_HeartbeatMs(5);
    EXPECT_TRUE(http.QuickGetStr(url.getUtf16(), text) && listener.last == 100);
    listener.stops = true;
    EXPECT_FALSE(http.QuickGetStr(url.getUtf16(), text));
}

TEST(Http, ObjectsThatSign) {
    ZvString text;
    EXPECT_TRUE(ZvNtlmU().GenType1(text));
    EXPECT_STREQ(text.getAnsi(), "TlRMTVNTUAABAAAAB4IIAAAAAAAAAAAAAAAAAAAAAAA=");
    ZvOAuth1U oauth;
    oauth.put_OauthUrl(zvText(u"http://h/"));
    EXPECT_TRUE(oauth.Generate());
    EXPECT_TRUE(
        ZvAuthAwsU().GenPresignedUrl(zvText(u"GET"), true, zvText(u"h"), zvText(u"//a b"), 9, zvText(u"s3"), text));
    EXPECT_EQ(std::string(text.getAnsi()).substr(0, 16), "https://h/a%20b?");
    EXPECT_TRUE(ZvAuthAzureSASU().GenerateToken(text));
    ZvAuthAzureStorageU().get_XMsVersion(text);
    EXPECT_STREQ(text.getAnsi(), "2014-02-14");
    EXPECT_FALSE(ZvAuthUtilU().WalmartSignature(zvText(u"u"), zvText(u"c"), zvText(u"no key"), zvText(u"GET"), text));
}

TEST(Http, ObjectsThatGetTokens) {
    ZvOAuth2U oauth;
    ZvString url;
    ASSERT_TRUE(oauth.StartAuth(url));
    const std::unique_ptr<ZvTaskU> task(oauth.MonitorAsync());
    EXPECT_TRUE(task && task->Run() && oauth.Cancel() && task->Wait(60000) && oauth.get_AuthFlowState() == 5);
    ZvSocketU socket;
    EXPECT_FALSE(ZvAuthAzureADU().ObtainAccessToken(socket) || ZvAuthGoogleU().ObtainAccessToken(socket));
}

}  // namespace
