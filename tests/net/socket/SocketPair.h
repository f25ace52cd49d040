#pragma once

#include "net/NetTest.h"
#include "net/socket/ClsSocket.h"

inline Ref<ClsSocket> newSocket() {
    Ref<ClsSocket> socket(ClsSocket::createNewCls());
    socket->put_MaxReadIdleMs(kPatientMs);
    return socket;
}

inline bool says(const ClsSocket& socket, const char* what) {
    XString log;
    socket.get_LastErrorText(log);
    return log.containsSubstringUtf8(what);
}

// A listener, and both ends of a connection to it.
struct SocketPair : testing::Test {
    void listen() {
        listener->put_ClientIpAddress(kHere);
        ASSERT_TRUE(listener->BindAndListen(0, 25, nullptr));
    }
    bool connect(ClsSocket& socket, bool tls = false) {
        return socket.Connect(kHere, listener->get_ListenPort(), tls, kPatientMs, nullptr);
    }
    Ref<ClsSocket> accept() {
        Ref<ClsSocket> accepted(listener->AcceptNextConnection(kPatientMs, nullptr));
        if (accepted) accepted->put_MaxReadIdleMs(kPatientMs);
        return accepted;
    }
    void connectPlain() {
        if (listener->get_ListenPort() == 0) listen();
        ASSERT_TRUE(connect(*ours));
        ASSERT_TRUE(theirs = accept());
    }

    static bool send(ClsSocket& from, const std::string& bytes) {
        DataBuffer buffer;
        buffer.borrowData(bytes.data(), static_cast<unsigned int>(bytes.size()));
        return from.SendBytes(buffer, nullptr);
    }
    static std::string take(ClsSocket& at, size_t n) {
        DataBuffer bytes;
        return at.ReceiveBytesN(static_cast<unsigned int>(n), bytes, nullptr) ? text(bytes) : "failed";
    }
    static std::string line(ClsSocket& at) {
        XString received;
        return at.ReceiveToCRLF(received, nullptr) ? text(received) : "failed";
    }

    const XString kHere{"127.0.0.1"};
    Ref<ClsSocket> listener = newSocket(), ours = newSocket(), theirs;
};
