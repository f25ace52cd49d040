#include "http/auth/ClsAuthAws.h"
#include "http/s3/StandInService.h"
#include "objects/ClsDateTime.h"
#include "objects/ClsStringArray.h"
#include "support/Command.h"

namespace {

void expectGood(const std::vector<string>& texts, const char* kind) {
    TempDir dir;
    for (size_t i = 0; i < texts.size(); ++i) dir.write(std::to_string(i) + kind, texts[i]);
    string output;
    runCommand("/usr/bin/python3 '" TEST_DATA_DIR "/http/judge_aws.py' " + dir.dir() + " 2>&1", &output);
    EXPECT_EQ(output, std::to_string(texts.size()) + " good\n");
}

const char* const kNames[] = {"plain", "a b+c", "a?acl#x", "d//é/(1)&=;'~*", "%41"};

TEST(SlowS3Peer, BotocoreRecomputesRequests) {
    for (const int version : {2, 4}) {
        StandInService s3(version);
        ClsHttp& http = s3.http;
        TempDir dir;
        X text;
        ClsStringArray names;
        names.Append(X("a"));
        http.SetRequestHeader(X("x-amz-meta-long"), X(string(60, 'a') + " " + string(60, 'b')));
        for (const char* subResources : {"", "?acl"}) {
            http.put_AwsSubResources(X(subResources));
            EXPECT_TRUE(http.S3_ListBuckets(text, nullptr));
            EXPECT_TRUE(http.S3_ListBucketObjects(X("B?prefix=a/ b+&max-keys=1"), text, nullptr));
            EXPECT_TRUE(http.S3_CreateBucket(X("b"), nullptr));
            EXPECT_TRUE(http.S3_DeleteBucket(X("b"), nullptr));
            EXPECT_EQ(bodyOf(http.S3_DeleteMultipleObjects(X("b"), names, nullptr)), "");
            for (const X name : kNames) {
                EXPECT_TRUE(http.S3_UploadFile(X(dir.write("f", name.str())), X("a/b"), X("b"), name, nullptr));
                EXPECT_TRUE(http.S3_UploadFile(X(dir.write("f", "")), X(""), X("b"), name, nullptr));
                EXPECT_TRUE(http.S3_UploadBytes(Bytes("bytes"), X("a/b"), X("b"), name, nullptr));
                EXPECT_TRUE(http.S3_DownloadFile(X("b"), name, X(dir.path("g")), nullptr));
                EXPECT_EQ(http.S3_FileExists(X("b"), name, nullptr), 1);
                EXPECT_TRUE(http.S3_DeleteObject(X("b"), name, nullptr));
            }
        }
        EXPECT_TRUE(has(s3.requests.back(), "?acl HTTP"));
        expectGood(s3.requests, ".request");
    }
}

TEST(SlowS3Peer, BotocoreRecomputesUrls) {
    StandInService s3;
    ClsDateTime expiry;
    expiry.SetFromUnixTime64(false, 4102444800);
    ClsAuthAws auth;
    auth.put_AccessKey(X(" AKID "));
    auth.put_SecretKey(X("sesame\n"));
    std::vector<string> urls;
    X url;
    const auto keep = [&](bool ok) { urls.push_back(ok ? url.str() : "failed"); };
    for (const X name : kNames) {
        keep(auth.GenPresignedUrl(X("GET"), false, X("h.test"), name, 60, X("s3"), url));
        for (const X bucket : {"b", "my.b"}) {
            keep(s3.http.S3_GenerateUrlV4(true, bucket, name, 60, X("s3"), url));
            keep(s3.http.S3_GenerateUrl(bucket, name, expiry, url));
        }
    }
    s3.http.SetRequestHeader(X("X-Amz-Security-Token"), X("t+/="));
    keep(s3.http.S3_GenPresignedUrl(X("GET"), true, X("b"), X("o"), 60, X("s3"), url));
    EXPECT_TRUE(has(url.str(), "&X-Amz-Security-Token=t%2B%2F%3D&X-Amz-SignedHeaders="));
    EXPECT_EQ(between(urls.at(9), "", "&Sig"),
              "http://s3.test:9000/my.b/a%20b%2Bc?AWSAccessKeyId=AKID&Expires=4102444800");
    expectGood(urls, ".url");
}

}  // namespace
