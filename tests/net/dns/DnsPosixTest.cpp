/*
 * Checks the thread on which a lookup runs: it must block signals, and after a fork it must not
 * inherit resolver state from a thread of the parent. The parent gives up a lookup whose thread
 * stays in waitOnThread, then forks; the child runs checkThread on a lookup of its own and reports
 * through its exit code.
 */
#include <resolv.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <future>

#include "net/dns/HostnameResolve.h"
#include "net/NetTest.h"

using DnsPosixTest = NetTest;

static std::promise<void> threadWaits;
static std::shared_future<void> threadMayEnd;

static int waitOnThread(const char*, NetAddress::Family, NetAddressList&, StringBuffer*) {
    _res.options = RES_INIT;  // as the system's resolver leaves it while it waits
    threadWaits.set_value();
    threadMayEnd.wait();
    return 0;
}

static int checkThread(const char*, NetAddress::Family, NetAddressList&, StringBuffer*) {
    sigset_t blocked;
    pthread_sigmask(SIG_BLOCK, nullptr, &blocked);
    // Gives 0, a success, only if SIGTERM is blocked and _res, which is separate for each thread,
    // is untouched.
    return sigismember(&blocked, SIGTERM) == 1 && _res.options == 0 ? 0 : 1;
}

TEST_F(DnsPosixTest, TheThreadOfALookupTakesNoSignalsAndNothingOfAForkedParents) {
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "The thread sanitizer allows no threads after a fork.";
#endif
    std::promise<void> endNow;
    threadMayEnd = endNow.get_future();
    StringBuffer name;
    EXPECT_FALSE(HostnameResolve::officialName("a.test", kBriefMs, name, params, log, waitOnThread));
    // The fork must not come before the abandoned thread has changed its _res.
    threadWaits.get_future().wait();
    const pid_t child = fork();
    if (child == 0) {
        // Ends a child whose lookup hangs, as waitpid has no time limit. _exit keeps the child
        // from running the parent's exit handlers.
        alarm(60);
        _exit(HostnameResolve::officialName("a.test", 0, name, params, log, checkThread) ? 0 : 1);
    }
    int status = -1;
    EXPECT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0);
    endNow.set_value();
}
