/*
 * Gives tests a WebSocket over a REST connection.
 */
#pragma once

#include "http/websocket/ClsWebSocket.h"
#include "RestClient.h"

// Offers the protocols "a" and "b".
struct WebSocketClient : Own<ClsWebSocket> {
    // The temporary ClsRest lives until the other constructor has finished, and the WebSocket has
    // to work without it afterwards.
    explicit WebSocketClient(int port, bool tls = false) : WebSocketClient(*Own<ClsRest>(), port, tls) {}
    WebSocketClient(ClsRest& rest, int port, bool tls = false) {
        rest.Connect(x("127.0.0.1"), port, tls, false, nullptr);
        rest.addHeader("Sec-WebSocket-Protocol", "a, b");
        XString body;
        // The order is fixed: the connection is taken over first, then the handshake headers go
        // into the same rest object, whose GET sends them, and the answer is validated last.
        EXPECT_TRUE((*this)->UseConnection(rest));
        EXPECT_TRUE((*this)->AddClientHeaders());
        EXPECT_TRUE(rest.FullRequestNoBody(x("GET"), x("/"), body, nullptr));
        (*this)->ValidateServerHandshake();
    }

    // The next frame's kind and text, or "false".
    std::string read() const {
        if (!(*this)->ReadFrame(nullptr)) return "false";
        return text(&ClsWebSocket::get_FrameOpcode) + " " + text(&ClsWebSocket::GetFrameData);
    }
};
