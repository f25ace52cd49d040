#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <functional>
#include <memory>
#include <random>
#include <string>

#include "core/log/_zvLogger.h"
#include "core/progress/ProgressMonitor.h"
#include "net/connection/Socket2.h"
#include "net/options/_clsTls.h"

// Longer than a busy machine ever needs; and for waits that are meant to run out.
constexpr unsigned int kPatientMs = 60000, kBriefMs = 20;

inline std::string text(const DataBuffer& bytes) {
    return {reinterpret_cast<const char*>(bytes.getDataSafe4()), bytes.getSize()};
}
inline std::string text(const StringBuffer& value) { return value.getString(); }
inline std::string text(const XString& value) { return value.getUtf8(); }

inline std::string binary(std::initializer_list<int> values) {
    std::string result;
    for (const int value : values) result += static_cast<char>(value);
    return result;
}

struct Release {
    void operator()(RefCountedObject* object) const { object->decRefCount(); }
};
template <typename Object>
using Ref = std::unique_ptr<Object, Release>;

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
    ProgressMonitor monitor{this, 1, 100, 0};
};

// Calls `use` with the sample, each time with a few bytes changed, added or cut off. MUTATIONS raises the count.
inline void forMutationsOf(const std::string& sample, int count, const std::function<void(const std::string&)>& use) {
    if (const char* const wanted = getenv("MUTATIONS")) count = atoi(wanted);
    std::mt19937 random(17);
    while (count-- > 0) {
        std::string changed = sample;
        for (unsigned int edits = 1 + random() % 3; edits > 0 && !changed.empty(); --edits) {
            const size_t at = random() % changed.size();
            const unsigned int kind = random() % 8;
            if (kind == 0) changed.resize(at);
            if (kind == 1 || kind == 2) changed.insert(at, 1, sample[random() % sample.size()]);
            if (kind > 2) changed[at] = static_cast<char>(random());
        }
        use(changed);
    }
}

// What every call of the connection layer is given.
struct NetTest : testing::Test {
    NetTest() { options.m_connectTimeoutMs = kPatientMs; }
    void TearDown() override {
        if (HasFailure()) printf("%s\n", logText().c_str());
    }
    std::string logText() const {
        StringBuffer all;
        log.getText(all);
        return text(all);
    }
    bool logged(const std::string& what) const { return logText().find(what) != std::string::npos; }

    bool connect(Socket2& connection, const std::string& host, int port) {
        return connection.socket2Connect(host.c_str(), port, false, options, kPatientMs, params, log);
    }
    bool send(Socket2& connection, const std::string& bytes) {
        return connection.s2_sendFewBytes(bytes.data(), static_cast<unsigned int>(bytes.size()), kPatientMs, log,
                                          params);
    }
    std::string line(Socket2& connection) {
        StringBuffer received;
        return connection.receiveUntilMatchSb("\n", received, kPatientMs, params, log) ? text(received) : "failed";
    }

    _clsTls options;
    SocketParams params{nullptr};
    _zvLogger log;
};
