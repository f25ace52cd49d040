/*
 * Gives the network tests a common fixture, which owns the options, the socket parameters and the
 * log that connection calls take, and passes them on with a patient time-out. As these live as
 * long as the test, the flags of a call can be checked after it, and log lines gather until a test
 * clears them. The free functions turn buffers into std::string, so that results can be compared
 * with literals.
 */
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <string>

#include "core/log/_zvLogger.h"
#include "core/progress/ProgressMonitor.h"
#include "net/connection/Socket2.h"
#include "net/options/_clsTls.h"
#include "support/Owned.h"
#include "support/Texts.h"

// Longer than a busy machine ever needs; and for waits that are meant to run out.
constexpr unsigned int kPatientMs = 60000, kBriefMs = 20;

inline std::string text(const DataBuffer& bytes) { return stringOf(bytes); }
inline std::string text(const StringBuffer& value) { return value.getString(); }
inline std::string text(const XString& value) { return value.getUtf8(); }

// Takes ints so that bytes such as 0xC0 can be listed without a narrowing error. Zeros are kept,
// since std::string knows its length.
inline std::string binary(std::initializer_list<int> values) {
    std::string result;
    for (const int value : values) result += static_cast<char>(value);
    return result;
}

// Ref takes over a reference instead of adding one, so the count is raised first.
inline Ref<Socket2> newConnection() {
    Socket2* const connection = Socket2::createNewSocket2();
    connection->incRefCount();
    return Ref<Socket2>(connection);
}

// Runs a function at each heartbeat, which answers whether to abort.
struct Heartbeats : ProgressEvent {
    explicit Heartbeats(std::function<bool()> each) : m_each(std::move(each)) {}
    void pevAbortCheck(bool& abort) override { abort = m_each(); }
    std::function<bool()> m_each;
    // Is given the address of this object, which therefore has to outlive its use through params.
    ProgressMonitor monitor{this, 1, 100, 0};
};

// What every call of the connection layer is given.
struct NetTest : testing::Test {
    NetTest() { options.m_connectTimeoutMs = kPatientMs; }
    void TearDown() override {
        if (HasFailure()) printf("%s\n", logText().c_str());
    }
    std::string logText() const { return ::logText(log); }
    bool logged(const std::string& what) const { return has(logText(), what); }

    bool connect(Socket2& connection, const std::string& host, int port) {
        return connection.socket2Connect(host.c_str(), port, false, options, kPatientMs, params, log);
    }
    bool send(Socket2& connection, const std::string& bytes) {
        return connection.s2_sendFewBytes(bytes.data(), static_cast<unsigned int>(bytes.size()), kPatientMs, log,
                                          params);
    }
    // Gives the line with its line end, so a received line can't be mistaken for "failed".
    std::string line(Socket2& connection) {
        StringBuffer received;
        return connection.receiveUntilMatchSb("\n", received, kPatientMs, params, log) ? text(received) : "failed";
    }

    _clsTls options;
    SocketParams params{nullptr};
    _zvLogger log;
};
