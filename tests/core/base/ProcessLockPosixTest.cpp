/*
 * Forks while another thread is in the middle of guarded work, and lets the child take the same
 * locks and look at the same data. The work is one of two nested locks, taken in either order, or
 * the first making of a lasting object.
 */
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <thread>

#include "core/base/Lasting.h"
#include "core/base/ProcessLock.h"

namespace {

struct Two {
    ProcessLock first, second;
    int sum = 0;
};
Two& two() { return lasting<Two>(); }

std::atomic<bool> isBusy{false};
// Tells the main thread that the guarded work has begun, then stretches it so that the fork falls
// into it.
void beBusy() {
    isBusy = true;
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
}

struct Slow {
    Slow() { beBusy(); }
    int value = 2;
};

void takeBoth(ProcessLock& outer, ProcessLock& inner) {
    const std::lock_guard<std::mutex> first(outer);
    // A sum of 1 marks work half done: a child that sees it was forked in between.
    two().sum = 1;
    beBusy();
    const std::lock_guard<std::mutex> second(inner);
    two().sum = 2;
}

TEST(ProcessLock, AForkedChildFindsThemFreeAndWhatTheyGuardWhole) {
    void (*const busyParts[])() = {
        [] { takeBoth(two().first, two().second); },
        [] { takeBoth(two().second, two().first); },
        [] { lasting<Slow>(); },
    };
    for (const auto busyPart : busyParts) {
        two();
        isBusy = false;
        std::thread other(busyPart);
        while (!isBusy) std::this_thread::yield();
        const pid_t child = fork();
        if (child == 0) {
            // A lock that stayed held would block the child for good. The alarm then ends it, and
            // the parent sees a status other than 0.
            alarm(60);
            const std::lock_guard<std::mutex> first(two().first), second(two().second);
            // Leaves without the exit handlers and destructors the child inherited from the test
            // program. In the first two rounds the child makes its own Slow here.
            _exit(two().sum == 2 && lasting<Slow>().value == 2 ? 0 : 1);
        }
        int status = -1;
        EXPECT_EQ(waitpid(child, &status, 0), child);
        EXPECT_EQ(status, 0);
        other.join();
    }
}

}  // namespace
