/*
 * Shared helpers for the SSH tests: they create reference-held objects, read string properties and
 * logs as std::string, reach the test server on the local machine and make repeatable noise. When
 * a step fails, the helpers that connect, log in or run a command hand back the object's log, so a
 * failed expectation prints its reason.
 */
#pragma once

#include <gtest/gtest.h>

#include <random>
#include <string>

#include "core/base/ClsRef.h"
#include "core/progress/ProgressEvent.h"
#include "peers/SshServer.h"
#include "ssh/client/ClsSsh.h"
#include "ssh/keys/ClsSshKey.h"
#include "support/Texts.h"

template <typename Object>
ClsRef<Object> make() {
    return ClsRef<Object>(Object::createNewCls());
}

// Base is deduced apart from Object, because a pointer to an inherited getter has the type of the
// class that declares it, as with ClsBase::get_LastErrorText.
template <typename Object, typename Base>
std::string textOf(const ClsRef<Object>& object, void (Base::*get)(XString&) const) {
    Text text;
    ((*object).*get)(text);
    return text.str();
}

template <typename Object>
std::string logOf(const ClsRef<Object>& object) {
    return textOf(object, &ClsBase::get_LastErrorText);
}

#define EXPECT_LOGGED(object, part) EXPECT_PRED2(has, logOf(object), part)

// The same size and seed give the same bytes again, since the standard fixes the sequence of
// mt19937.
inline std::string noise(size_t n, unsigned int seed = 1) {
    std::mt19937 random(seed);
    std::string bytes(n, 0);
    for (char& byte : bytes) byte = static_cast<char>(random());
    return bytes;
}

template <typename Object>
testing::AssertionResult connects(const ClsRef<Object>& object, int port) {
    if (object->Connect(Text("127.0.0.1"), port, nullptr)) return testing::AssertionSuccess();
    return testing::AssertionFailure() << logOf(object);
}

template <typename Object>
testing::AssertionResult logsIn(const ClsRef<Object>& object, int port) {
    if (connects(object, port) && object->AuthenticatePw(Text(SshServer::kUser), Text(SshServer::kPassword), nullptr))
        return testing::AssertionSuccess();
    return testing::AssertionFailure() << logOf(object);
}

// The command's output, or the log.
inline std::string run(const ClsRef<ClsSsh>& ssh, const std::string& command) {
    Text out;
    return ssh->QuickCommand(Text(command), Text("utf-8"), out, nullptr) ? out.str() : logOf(ssh);
}

// Notes the percentage, and aborts from a given one on.
struct Watcher : ProgressEvent {
    // The percentage is stored before it is compared, so pevAbortCheck goes on asking for the
    // abort until percent is reset.
    void pevPercentDone(int now, bool& abort) override { abort = (percent = now) >= abortsAt; }
    void pevAbortCheck(bool& abort) override { abort = percent >= abortsAt; }
    void pevProgressInfo(const char* name, const char* value) override {
        infos += std::string(name) + "=" + value + "\n";
    }

    int percent = 0, abortsAt = 1000;
    std::string infos;
};
