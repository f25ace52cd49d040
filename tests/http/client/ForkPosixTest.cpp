#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <thread>
#include <vector>

#include "http/TlsFront.h"
#include "pki/cert/ClsCert.h"
#include "pki/store/TrustedRoots.h"
#include "support/Skip.h"

namespace {

void skipUnderSanitizers() {
#if defined(__SANITIZE_THREAD__) || defined(__SANITIZE_ADDRESS__)
    skipTest("The sanitizers have locks of their own, which stay taken.");
#endif
}

// On the parent's, both would read each other's answers.
TEST(Fork, AChildHasConnectionsOfItsOwn) {
    skipUnderSanitizers();
    const ScriptedServer server([](Conversation& c) {
        while (!c.readHttpMessage().empty()) c.send(response("200 OK", "", std::to_string(c.number())));
    });
    ClsHttp http;
    http.put_MaxConnections(1);
    const auto connection = [&] {
        X body;
        return http.QuickGetStr(X(server.url()), body, nullptr) ? body.str() : "none";
    };
    EXPECT_EQ(connection(), "0");
    EXPECT_EXIT(_exit(connection() == "1" ? 0 : 1), testing::ExitedWithCode(0), "");
    EXPECT_EQ(connection(), "0");
}

// A child has none of the threads that held a lock when it was forked.
TEST(ForkPeer, TheChildsFirstRequestEndsWhileTheParentsThreadsVerify) {
    skipUnderSanitizers();
    constexpr int kForks = 12;
    constexpr unsigned int kMostSeconds = 60;
    const ScriptedServer back(echo());
    const TlsFront server(back);
    const ActiveRoot trusted;
    const auto gets = [&] {
        ClsHttp http;
        X body;
        return http.QuickGetStr(X(server.url("/")), body, nullptr);
    };
    ClsCert cert;
    ASSERT_TRUE(cert.LoadPem(X(TestCa::shared().intermediate().pem())));

    std::atomic<bool> ends{false};
    std::vector<std::thread> threads;
    const auto repeat = [&](auto call) {
        threads.emplace_back([&ends, call] {
            while (!ends) call();
        });
    };
    repeat([&] { EXPECT_TRUE(gets()); });
    repeat([&] { EXPECT_TRUE(cert.get_TrustedRoot()); });
    repeat([] {  // what both ask again and again
        DataBuffer der;
        TrustedRoots::getRoot("", 0, der);
    });
    for (int i = 0; i < kForks && !HasFailure(); ++i) {
        const pid_t child = fork();
        if (child == 0) {
            alarm(kMostSeconds);
            _exit(gets() ? 0 : 1);
        }
        int status = -1;
        EXPECT_EQ(waitpid(child, &status, 0), child);
        EXPECT_EQ(status, 0) << "fork " << i;
    }
    ends = true;
    for (std::thread& thread : threads) thread.join();
}

}  // namespace
