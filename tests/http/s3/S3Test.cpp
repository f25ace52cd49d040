#include "http/s3/StandInService.h"
#include "objects/ClsStringArray.h"
#include "support/Hex.h"

namespace {

TEST(S3, NamesCannotChangeTheRequest) {
    StandInService s3;
    X text;
    EXPECT_FALSE(s3.http.S3_DeleteObject(X("b"), X("//"), nullptr) || s3.http.S3_DeleteBucket(X(""), nullptr));
    EXPECT_FALSE(s3.http.S3_CreateBucket(X("evil.test/"), nullptr) ||
                 s3.http.S3_GenerateUrlV4(true, X("a@b"), X("o"), 1, X("s3"), text));
    for (const int numSeconds : {0, 1, 604800, 604801})
        EXPECT_EQ(s3.http.S3_GenPresignedUrl(X("GET"), true, X("b"), X("o"), numSeconds, X("s3"), text),
                  numSeconds == 1 || numSeconds == 604800);
    EXPECT_TRUE(s3.requests.empty());
    EXPECT_TRUE(s3.http.S3_DeleteObject(X("B"), X("/a?acl#//{$v}"), nullptr));
    EXPECT_EQ(between(s3.requests.at(0), " ", " "), "http://b.s3.test:9000/a%3Facl%23//%7B%24v%7D");

    EXPECT_TRUE(s3.http.S3_DeleteObject(X("b"), X("y%20.txt"), nullptr));
    EXPECT_EQ(between(s3.requests.at(1), " ", " "), "http://b.s3.test:9000/y%2520.txt");

    ClsStringArray names;
    for (const char* name : {"c;x=1&amp;", "a;b;VersionId=\"v2\""}) names.Append(X(name));
    EXPECT_EQ(bodyOf(s3.http.S3_DeleteMultipleObjects(X("b"), names, nullptr)), "");
    EXPECT_TRUE(has(s3.requests.at(2), "<Key>c;x=1&amp;amp;</Key>\r\n    </Object>"));
    EXPECT_TRUE(has(s3.requests.at(2), "<Key>a;b</Key>\r\n        <VersionId>v2</VersionId>"));
}

TEST(S3, AnUploadWithoutANameOnlyCreatesItsBucket) {
    StandInService s3;
    TempDir dir;
    const struct {
        const char* content;
        bool isSent;
    } cases[] = {{"<CreateBucketConfiguration/>", true}, {"", false}, {"<a/>", false}};
    for (const auto& [content, isSent] : cases) {
        s3.requests.clear();
        EXPECT_EQ(s3.http.S3_UploadBytes(Bytes(content), X(""), X("b"), X(""), nullptr), isSent) << content;
        EXPECT_EQ(s3.http.S3_UploadFile(X(dir.write("f", content)), X(""), X("b"), X("/"), nullptr), isSent) << content;
        EXPECT_EQ(s3.requests.size(), isSent ? 2u : 0u);
        for (const string& request : s3.requests) {
            EXPECT_EQ(between(request, " ", " "), "http://b.s3.test:9000/");
            EXPECT_EQ(payloadOf(request), content);
        }
    }
}

TEST(S3, RegionsHaveHostsOfTheirOwn) {
    const auto hostOf = [](const char* region, const char* endpoint = nullptr) {
        ClsHttp http;
        X url;
        http.put_AwsRegion(X(region));
        if (endpoint) http.put_AwsEndpoint(X(endpoint));
        EXPECT_TRUE(http.S3_GenerateUrlV4(true, X("b"), X("o"), 60, X("s3"), url));
        return between(url.str(), "https://b.", "/");
    };
    EXPECT_EQ(hostOf("us-east-1"), "s3.amazonaws.com");
    EXPECT_EQ(hostOf("eu-west-1"), "s3.eu-west-1.amazonaws.com");
    EXPECT_EQ(hostOf("cn-north-1"), "s3.cn-north-1.amazonaws.com.cn");
    EXPECT_EQ(hostOf("eu-west-1", "s3.amazonaws.com"), "s3.amazonaws.com");
}

TEST(S3, ABucketWithADotStandsInThePathWhereNoCertificateWouldFit) {
    StandInService s3;
    s3.http.setProxyHostnameAndPort("127.0.0.1:1");  // nobody answers there
    const auto urlOf = [&](bool tls, bool verifies) {
        s3.http.put_S3Ssl(tls);
        s3.http.put_RequireSslCertVerify(verifies);
        s3.http.S3_DeleteObject(X("my.b"), X("o"), nullptr);
        return between(lastErrorText(s3.http), "getURL: ", "\n");
    };
    EXPECT_EQ(urlOf(true, true), "https://s3.test:9000/my.b/o");
    EXPECT_EQ(urlOf(true, false), "https://my.b.s3.test:9000/o");
    EXPECT_EQ(urlOf(false, true), "http://my.b.s3.test:9000/o");
}

TEST(S3, AnOldFileOutlivesABrokenDownload) {
    StandInService s3;
    TempDir dir;
    const X path(dir.write("f", "old"));
    s3.willAnswer(
        {"HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: 9\r\n\r\nhalf", response("200 OK", "", "new")});
    EXPECT_FALSE(s3.http.S3_DownloadFile(X("b"), X("o"), path, nullptr));
    EXPECT_EQ(TempDir::read(path.str()), "old");
    EXPECT_TRUE(s3.http.S3_DownloadFile(X("b"), X("o"), path, nullptr));
    EXPECT_EQ(TempDir::read(path.str()), "new");
}

TEST(S3, OutcomesAndWhatIsLeftBehind) {
    StandInService s3;
    ClsHttp& http = s3.http;
    http.SetRequestHeader(X("Authorization"), X("own"));
    http.SetRequestHeader(X("Content-MD5"), X("own"));
    X before, after, text;
    Bytes bytes;
    http.RenderGet(X("http://h/a+b"), before);
    const string packed = fromHex("1f8b08000000000000034b4c4a0600c241243503000000");
    s3.willAnswer({response("200 OK", "Content-Type: application/gzip\r\n", packed), response("404 No", "", "<Error/>"),
                   response("403 No"), response("200 OK"),
                   "HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: 9\r\n\r\nhalf"});
    EXPECT_TRUE(http.S3_DownloadBytes(X("b"), X("o"), bytes, nullptr));
    EXPECT_EQ(stringOf(bytes), packed);
    EXPECT_FALSE(has(lastErrorText(http), "Signature=") || has(s3.requests.at(0), "own"));
    EXPECT_FALSE(http.S3_DownloadString(X("b"), X("o"), X("utf-8"), text, nullptr));
    EXPECT_TRUE(text.isEmpty());
    EXPECT_TRUE(get(http, &ClsHttp::get_LastResponseBody) == "<Error/>");
    EXPECT_TRUE(has(lastErrorText(http), "has answered: 404 No"));
    EXPECT_EQ(http.S3_FileExists(X("b"), X("o"), nullptr), 0);
    EXPECT_FALSE(http.S3_DeleteObject(X("b"), X("o"), nullptr));
    EXPECT_TRUE(has(lastErrorText(http), "has answered: 200 OK"));
    EXPECT_FALSE(http.S3_DownloadBytes(X("b"), X("o"), bytes, nullptr));
    EXPECT_EQ(http.S3_FileExists(X("b"), X("o"), nullptr), 1);
    EXPECT_EQ(http.S3_FileExists(X("?"), X("o"), nullptr), -1);
    for (const char* unclear : {"500 No", "301 There", "400 What"}) {
        s3.willAnswer({response(unclear)});
        EXPECT_EQ(http.S3_FileExists(X("b"), X("o"), nullptr), -1) << unclear;
    }
    EXPECT_TRUE(http.RenderGet(X("http://h/a+b"), after));
    EXPECT_TRUE(after.equalsX(before));
}

TEST(S3, AnUploadFollowsOne307) {
    StandInService s3;
    s3.http.put_FollowRedirects(false);
    const string moved = response("307 There", "Location: http://b.region.test/o\r\n");
    const auto upload = [&](const std::vector<string>& answers) {
        s3.willAnswer(answers);
        return s3.http.S3_UploadString(X("text"), X("utf-8"), X("a/b"), X("b"), X("o"), nullptr);
    };
    EXPECT_TRUE(upload({moved}));
    EXPECT_EQ(payloadOf(s3.requests.at(1)), "text");
    for (const char* name : {"Authorization", "Host"})
        EXPECT_EQ(fieldOf(s3.requests.at(1), name), fieldOf(s3.requests.at(0), name));
    EXPECT_FALSE(upload({moved, moved}));
    EXPECT_EQ(s3.requests.size(), 2u);
    EXPECT_FALSE(upload({response("302 There", "Location: /p\r\n")}));
    EXPECT_EQ(s3.requests.size(), 1u);
    EXPECT_FALSE(s3.http.get_FollowRedirects());
}

TEST(S3, ARedirectThatIsNotFollowedHasDoneNothing) {
    StandInService s3;
    s3.http.put_FollowRedirects(false);
    X text;
    const std::function<bool()> calls[] = {[&] { return s3.http.S3_ListBuckets(text, nullptr); },
                                           [&] { return s3.http.S3_ListBucketObjects(X("b"), text, nullptr); },
                                           [&] { return s3.http.S3_CreateBucket(X("b"), nullptr); }};
    for (const auto& call : calls) {
        s3.willAnswer({response("301 There", "Location: http://region.test/\r\n")});
        EXPECT_FALSE(call());
        EXPECT_TRUE(call());
    }
}

TEST(S3, ClockSkewAddsUp) {
    StandInService s3;
    const string skewed = response("403 No", "",
                                   "<Code>RequestTimeTooSkewed</Code><RequestTime>20240305T091203Z</RequestTime>"
                                   "<ServerTime>2024-03-05T09:07:03Z</ServerTime>");
    s3.willAnswer({skewed, skewed});
    EXPECT_FALSE(s3.http.S3_CreateBucket(X("b"), nullptr) ||
                 s3.http.S3_UploadBytes(Bytes("x"), X(""), X("b"), X("o"), nullptr));
    EXPECT_EQ(s3.http.mlog().amzClockSkew, 600);
}

}  // namespace
