#include <sys/resource.h>

#include "net/socket/SocketPair.h"

using SlowManySockets = SocketPair;

TEST_F(SlowManySockets, AThousandInOneSet) {
    constexpr int kCount = 1000;
    rlimit files;
    getrlimit(RLIMIT_NOFILE, &files);
    files.rlim_cur = 3 * kCount;
    if (setrlimit(RLIMIT_NOFILE, &files) != 0) GTEST_SKIP() << "This machine allows too few open files.";

    std::vector<Ref<ClsSocket>> peers;
    const Ref<ClsSocket> set = newSocket();
    for (int i = 0; i < kCount; ++i) {
        connectPlain();
        ASSERT_TRUE(set->TakeSocket(*ours));
        peers.push_back(std::move(theirs));
    }
    EXPECT_EQ(set->SelectForWriting(kPatientMs, nullptr), kCount);
    send(*peers.back(), "last\r\n");
    ASSERT_EQ(set->SelectForReading(kPatientMs, nullptr), 1);
    set->put_SelectorReadIndex(0);
    EXPECT_EQ(line(*set), "last\r\n");
    set->put_MaxReadIdleMs(kBriefMs);
    EXPECT_EQ(line(*set), "failed");
    EXPECT_EQ(set->get_ReceiveFailReason(), ClsSocket::kTimedOut);
}
