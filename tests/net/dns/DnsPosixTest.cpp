#include <signal.h>

#include "net/dns/HostnameResolve.h"
#include "net/NetTest.h"

using DnsPosixTest = NetTest;

static int checkThread(const char*, NetAddress::Family, NetAddressList&, StringBuffer*) {
    sigset_t blocked;
    pthread_sigmask(SIG_BLOCK, nullptr, &blocked);
    return sigismember(&blocked, SIGTERM) == 1 ? 0 : 1;
}

TEST_F(DnsPosixTest, TheThreadOfALookupTakesNoSignals) {
    StringBuffer name;
    EXPECT_TRUE(HostnameResolve::officialName("a.test", 0, name, params, log, checkThread));
}
