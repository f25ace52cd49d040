/*
 * Tests file uploads against a ScriptedServer: which answers count as success, how a login is
 * sent, and how a running upload can be aborted or sped up. The Upload helper prepares an object
 * with one temporary file. BlockingUpload returns the result directly, whereas after BeginUpload
 * the tests poll the object's properties and must wait for its end before they read the outcome.
 */
#include "core/progress/ProgressEvent.h"
#include "http/upload/ClsUpload.h"
#include "RestClient.h"
#include "support/Waiting.h"

using std::string;

namespace {

struct Upload : Own<ClsUpload> {
    // Members are initialized before this body runs, so dir can already take the file.
    Upload(int port, const string& content) {
        (*this)->put_Hostname(x("127.0.0.1"));
        (*this)->put_Port(port);
        (*this)->AddFileReference(x("f"), x(dir.write("file", content)));
    }
    void wait() const {
        EXPECT_TRUE(waitUntil([&] { return !(*this)->get_UploadInProgress(); }));
    }

    const TempDir dir;
};

}  // namespace

TEST(UploadPeer, OnlyAWholeGoodResponseIsSuccess) {
    const struct {
        string answer;
        bool succeeds;
    } cases[] = {{response("201 Made", "", "é"), true},
                 {response("303 There", "Location: /next\r\n", "é"), true},
                 {response("307 Elsewhere", "Location: /next\r\n", "é"), false},
                 {response("500 No", "", "é"), false},
                 {"HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\né", false}};
    // The 303 succeeds without being followed, while the 307 asks for the upload to be sent
    // elsewhere and fails. In the last case two of nine announced bytes arrive, which is a failure
    // although the status is 200.
    for (const auto& test : cases) {
        ScriptedServer server(ScriptedServer::httpResponses({test.answer}));
        const Upload upload(server.port(), "content");
        struct : ProgressEvent {
            void pevPercentDone(int percent, bool&) override { last = percent; }
            int last = 0;
        } events;
        EXPECT_EQ(upload->BlockingUpload(&events), test.succeeds) << test.answer;
        // The event for 100 percent is held back until the answer is known to be good;
        // get_PercentUploaded concerns the sending alone and reaches 100 in each case.
        EXPECT_EQ(events.last == 100, test.succeeds);
        EXPECT_EQ(has(upload.log(), "cause: The server has answered: 500 No"), has(test.answer, " 500 "));
        EXPECT_EQ(upload->get_UploadSuccess(), test.succeeds);
        EXPECT_EQ(upload.text(&ClsUpload::get_ResponseBodyStr), "é");
        // The count of sent bytes covers the request's body without its header.
        EXPECT_TRUE(
            has(server.receivedInAll(), "Content-Length: " + std::to_string(upload->get_NumBytesSent()) + "\r\n"));
        EXPECT_EQ(upload->get_PercentUploaded(), 100u);

        upload->AddFileReference(x("g"), x(upload.dir.path("missing")));
        // The missing file is noticed before connecting, so the server still counts one
        // connection. The status is back to 0 rather than left over from the previous upload.
        EXPECT_FALSE(upload->BlockingUpload(nullptr) || upload->BeginUpload() || upload->get_ResponseStatus());
        EXPECT_EQ(server.connectionCount(), 1);
    }
}

TEST(UploadPeer, AnswersABasicChallenge) {
    ScriptedServer server(serving([](const string& request) {
        return has(request, "Basic dTpw") ? response("200 OK") : response("401 Who", "WWW-Authenticate: Basic\r\n");
    }));
    const Upload upload(server.port(), "content");
    upload->put_Login(x("u"));
    upload->put_Password(x("p"));
    EXPECT_TRUE(upload->BlockingUpload(nullptr)) << upload.log();
    upload->put_Password(x("wrong"));
    // A login that is refused ends with the 401 and is not tried for ever.
    EXPECT_FALSE(upload->BlockingUpload(nullptr));
    EXPECT_TRUE(upload->get_ResponseStatus() == 401);
}

TEST(UploadPeer, IsSteeredWhileItRuns) {
    ScriptedServer server(serving([](const string&) { return response("200 OK"); }));
    const Upload upload(server.port(), string(2 << 20, 'a'));
    for (const int way : {0, 1, 2}) {
        upload->put_BandwidthThrottleUp(20000);
        // Small pieces and a low limit keep the 2 MiB under way long enough for the test to step
        // in.
        upload->put_ChunkSize(500);
        ASSERT_TRUE(upload->BeginUpload());
        EXPECT_FALSE(upload->BeginUpload() || upload->BlockingUpload(nullptr));
        // Two pieces of 500 are out by then, so the upload is really running when it is steered.
        EXPECT_TRUE(waitUntil([&] { return upload->get_NumBytesSent() >= 1000; }));
        EXPECT_EQ(upload.text(&ClsUpload::get_CurrentFilename), upload.dir.path("file"));
        EXPECT_GT(upload->get_TotalUploadSize(), 2u << 20);
        if (way == 0) upload->AbortUpload();
        if (way == 1) upload->put_AbortCurrent(true);
        // New values must take effect during the upload: without the limit it runs to its end.
        if (way == 2) upload->put_ChunkSize(0), upload->put_BandwidthThrottleUp(0);
        upload.wait();
        EXPECT_EQ(upload->get_UploadSuccess(), way == 2) << upload.log();
        EXPECT_EQ(upload->get_NumBytesSent() == upload->get_TotalUploadSize(), way == 2);
    }
}
