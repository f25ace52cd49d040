#include <future>
#include <thread>

#include "crypto/hash/_zvHash.h"
#include "http/signing/SigningText.h"
#include "support/Mutations.h"
#include "support/Waiting.h"
#include "WebSocketClient.h"

using std::string;
using namespace std::string_literals;

namespace {

// `frames` follow the header in one write.
void accept(Conversation& c, const string& frames, const string& extraFields = "", const char* salt = "") {
    const string request = c.readHttpMessage();
    const string key = request.substr(request.find("Key: ") + 5, 24) + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11" + salt;
    DataBuffer digest;
    _zvHash::doHash(key.data(), static_cast<unsigned int>(key.size()), _zvHash::idSha1, digest);
    StringBuffer answer;
    appendPlainBase64(digest, answer);
    c.send("HTTP/1.1 101 Go\r\nUpgrade: WebSocket\r\nConnection: keep-alive, upgrade\r\nSec-WebSocket-Accept: "s +
           answer.getString() + "\r\n" + extraFields + "\r\n" + frames);
}

// The first byte and the payload of each of the client's short frames.
string unmasked(const string& received) {
    string plain;
    for (size_t at = received.find("\r\n\r\n") + 4; at < received.size(); at += 6 + (received[at + 1] & 127)) {
        plain += received[at];
        for (int i = 0; i < (received[at + 1] & 127); ++i)
            plain += char(received[at + 6 + i] ^ received[at + 2 + i % 4]);
    }
    return plain;
}

}  // namespace

TEST(WebSocketPeer, RefusesAHandshakeThatIsNotItsOwn) {
    const struct {
        const char *fields, *salt;
        bool isValid;
    } cases[] = {{"Sec-WebSocket-Protocol: b\r\n", "", true},
                 {"Sec-WebSocket-Protocol: c\r\n", "", false},
                 {"Sec-WebSocket-Extensions: permessage-deflate\r\n", "", false},
                 {"", "another key", false}};
    for (const auto& test : cases) {
        ScriptedServer server([&](Conversation& c) { accept(c, "", test.fields, test.salt), c.readToEnd(); });
        WebSocketClient ws(server.port());
        EXPECT_EQ(ws->get_IsConnected(), test.isValid) << test.fields;
        EXPECT_EQ(ws->SendFrame(x("a"), true, nullptr), test.isValid);
    }
}

TEST(WebSocketPeer, OneRestObjectServesManyConnections) {
    ScriptedServer server([](Conversation& c) { accept(c, ""), c.readToEnd(); });
    const Own<ClsRest> rest;
    for (int i = 0; i < 2; ++i) {
        EXPECT_TRUE(WebSocketClient(*rest, server.port())->get_IsConnected());
        EXPECT_EQ(rest->get_ResponseStatusCode(), 101);
    }
}

TEST(WebSocketPeer, OnlyARefusalForGoodRemovesTheHeaders) {
    ScriptedServer server(ScriptedServer::httpResponses({response("502 No"), response("403 No"), response("403 No")}));
    const Own<ClsRest> rest;
    const Own<ClsWebSocket> ws;
    EXPECT_TRUE(ws->UseConnection(*rest) && ws->AddClientHeaders());
    EXPECT_FALSE(ws->ValidateServerHandshake());  // nobody has answered yet
    EXPECT_TRUE(rest->Connect(x("127.0.0.1"), server.port(), false, false, nullptr));
    for (const bool isAsked : {true, true, false}) {
        XString out;
        EXPECT_TRUE(rest->FullRequestNoBody(x("GET"), x("/"), out, nullptr));
        rest->get_LastRequestHeader(out);
        EXPECT_EQ(out.getUtf8Sb().indexOfNoCase("upgrade") >= 0, isAsked) << out.getUtf8();
        EXPECT_FALSE(ws->ValidateServerHandshake());
    }
}

TEST(WebSocketPeer, HostileFramesEndTheConnection) {
    const struct {
        string frames;
        int status;
    } cases[] = {{"\x81\x81mask.", 1002},
                 {"\xC1\x01x", 1002},
                 {"\x83\x01x", 1002},
                 {"\x8B\x01x", 1002},
                 {"\x09\x01x", 1002},
                 {"\x89\x7E", 1002},
                 {"\x80\x01x", 1002},
                 {"\x01\x01x\x81\x01x", 1002},
                 {"\x88\x01x", 1002},
                 {"\x88\x02\x03\xED", 1002},
                 {"\x88\x03\x03\xE8\xFF", 1007},
                 {"\x81\x01\xC3", 1007},
                 {"\x81\x03\xED\xA0\x80", 1007},
                 {"\x81\x02\xC0\x80", 1007},
                 {"\x81\x04\xF4\x90\x80\x80", 1007},
                 {"\x01\x01\xC3\x80\x01x", 1007},
                 {"\x82\x7F\0\0\0\0\x80\0\0\0"s, 1009},
                 {"\x82\x7F\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF", 1009}};
    for (const auto& test : cases) {
        ScriptedServer server([&](Conversation& c) { accept(c, test.frames), c.endSending(), c.readToEnd(); });
        WebSocketClient ws(server.port());
        while (ws->ReadFrame(nullptr)) {
        }
        EXPECT_EQ(ws->get_ReadFrameFailReason(), ClsWebSocket::kProtocolError) << testing::PrintToString(test.frames);
        EXPECT_FALSE(ws->get_IsConnected());
        EXPECT_EQ(unmasked(server.receivedInAll()), "\x88"s + char(test.status >> 8) + char(test.status));
    }
}

TEST(WebSocketPeer, AnUnfinishedFrameOutlastsATimeOut) {
    std::promise<void> goOn;
    ScriptedServer server([&](Conversation& c) {
        accept(c, "\x01\x02x\xC3\x89\x01p\x8A\0\x80\x03\xA9"s);
        goOn.get_future().wait();
        c.send(
            "yz\x82\x05"
            "cut");
        c.readUntil("never");
    });
    {
        WebSocketClient ws(server.port());
        ws->put_PingAutoRespond(false);
        ws->put_PongAutoConsume(true);
        EXPECT_EQ(ws.read(), "Text x");
        EXPECT_EQ(ws.read(), "Ping p");
        EXPECT_TRUE(ws->get_NeedSendPong());
        EXPECT_TRUE(ws->SendPong(nullptr));
        EXPECT_FALSE(ws->get_NeedSendPong());
        ws->put_IdleTimeoutMs(10);
        EXPECT_EQ(ws.read(), "false");
        EXPECT_TRUE(ws->get_ReadFrameFailReason() == ClsWebSocket::kTimedOut);
        EXPECT_TRUE(ws->get_PongConsumed());
        EXPECT_FALSE(ws->PollDataAvailable());
        goOn.set_value();
        EXPECT_TRUE(waitUntil([&] { return ws->PollDataAvailable(); }));
        EXPECT_EQ(ws.read(), "Continuation éyz");
        EXPECT_FALSE(ws->PollDataAvailable());
    }
    EXPECT_EQ(unmasked(server.receivedInAll()), "\x8Ap");
}

TEST(WebSocketPeer, TheEndIsReported) {
    ScriptedServer server({[](Conversation& c) {
                               accept(c,
                                      "\x82\x05"
                                      "cut");
                           },
                           [](Conversation& c) {
                               accept(c,
                                      "\x88\x05\x0F\xA0"
                                      "bye"),
                                   c.endSending(), c.readToEnd();
                           }});
    WebSocketClient cut(server.port());
    EXPECT_TRUE(waitUntil([&] { return cut->PollDataAvailable(); }));
    EXPECT_FALSE(cut->ReadFrame(nullptr));
    EXPECT_TRUE(cut->get_ReadFrameFailReason() == ClsWebSocket::kClosed);
    EXPECT_FALSE(cut->ReadFrame(nullptr));
    EXPECT_TRUE(cut->get_ReadFrameFailReason() == ClsWebSocket::kNoConnection);

    WebSocketClient closed(server.port());
    EXPECT_TRUE(closed->ReadFrame(nullptr));
    EXPECT_TRUE(closed->get_CloseStatusCode() == 4000);
    EXPECT_FALSE(closed->get_IsConnected());
    EXPECT_EQ(closed.text(&ClsWebSocket::get_CloseReason), "bye");
    EXPECT_EQ(unmasked(server.receivedInAll(1)), "\x88\x0F\xA0");
}

TEST(WebSocket, MutatedFramesStayInBoundedMemory) {
    const string good =
        "\x01\x03x\xE2\x82\x89\x01p\x80\x01\xAC\x82\x7E\0\x02xy\x82\x7F\0\0\0\0\0\0\0\x01z\x88\x02\x03\xE8"s;
    WebSocketFrameReader reader;
    Mutations damaged(3000);
    damaged.m_mostlyInPlace = true;
    damaged.m_fewest = 0;
    damaged.m_most = 3;
    while (damaged.next()) {
        const string bytes = damaged.copyOf(good);
        const auto framesOf = [&](size_t pieceSize) {
            reader.reset();
            string frames;
            WebSocketFrame frame;
            for (size_t at = 0; at < bytes.size(); at += pieceSize) {
                EXPECT_LE(reader.input().getBufSize(), 17u << 20);
                reader.input().append(Bytes(bytes.substr(at, pieceSize)));
                WebSocketFrameReader::Outcome outcome;
                while ((outcome = reader.next(frame)) == WebSocketFrameReader::kFrame)
                    frames += stringOf(frame.payload) + "|";
                if (outcome == WebSocketFrameReader::kBroken) return frames + reader.failure;
            }
            return frames;
        };
        ASSERT_EQ(framesOf(1), framesOf(bytes.size() + 1));
        if (bytes == good) {
            EXPECT_EQ(framesOf(3), "x\xE2\x82|p|\xAC|xy|z|\x03\xE8|");
        }
    }
}
