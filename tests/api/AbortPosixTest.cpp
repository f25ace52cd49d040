/*
 * Checks that long calls can be ended from outside: by a flag that another thread sets, and by a
 * handler that ends the very thread it runs on. The calls read an endless device, so they don't
 * finish by themselves.
 */
#include <gtest/gtest.h>
#include <pthread.h>

#include <atomic>
#include <functional>
#include <memory>
#include <thread>

#include "zelvane/ZvBaseProgressU.h"
#include "zelvane/ZvByteData.h"
#include "zelvane/ZvBz2U.h"
#include "zelvane/ZvCrypt2U.h"
#include "zelvane/ZvGlobalU.h"
#include "zelvane/ZvGzipU.h"
#include "zelvane/ZvTaskU.h"
#include "zelvane/ZvText.h"
#include "zelvane/ZvUnixCompressU.h"

namespace {

const uint16_t* const endless = zvText(u"/dev/zero");
const uint16_t* const nowhere = zvText(u"/dev/null");

// Whether the call fails once another thread wants it to. Nobody listens to events.
template <class Object>
bool stops(Object& object, const std::function<bool()>& call) {
    // The flag is set again and again, so it doesn't matter how far the call has come when the
    // other thread starts.
    std::atomic<bool> done{false};
    std::thread other([&] {
        while (!done) {
            object.put_AbortCurrent(true);
            std::this_thread::yield();
        }
    });
    const bool ok = call();
    // Must come before join, or the other thread would loop forever.
    done = true;
    other.join();
    return !ok;
}

TEST(AbortCurrent, NeedsNoEvents) {
    ZvBz2U bz2;
    ZvGzipU gzip;
    ZvUnixCompressU compress;
    ZvCrypt2U crypt;
    ZvByteData hash;
    crypt.put_CryptAlgorithm(zvText(u"aes"));
    crypt.SetEncodedKey(zvText(u"000102030405060708090A0B0C0D0E0F"), zvText(u"hex"));
    EXPECT_TRUE(stops(bz2, [&] { return bz2.CompressFile(endless, nowhere); }));
    EXPECT_TRUE(stops(gzip, [&] { return gzip.CompressFile(endless, nowhere); }));
    EXPECT_TRUE(stops(compress, [&] { return compress.CompressFile(endless, nowhere); }));
    EXPECT_TRUE(stops(crypt, [&] { return crypt.HashFile(endless, hash); }));
    // CrcFile returns a number, so 0 is taken as the failure.
    EXPECT_TRUE(stops(crypt, [&] { return crypt.CrcFile(zvText(u"crc32"), endless) != 0; }));
    EXPECT_TRUE(stops(crypt, [&] { return crypt.ZvEncryptFile(endless, nowhere); }));
}

// As interpreters do that shut down.
TEST(Threads, EndWithinAHandler) {
    struct : ZvBaseProgressU {
        void AbortCheck(bool*) override { pthread_exit(nullptr); }
    } ending;
    ZvBz2U bz2;
    bz2.put_EventCallbackObject(&ending);
    // A short heartbeat makes AbortCheck come soon.
    bz2.put_HeartbeatMs(1);
    const std::unique_ptr<ZvTaskU> task(bz2.CompressFileAsync(endless, nowhere));
    ASSERT_TRUE(task && task->Run() && task->Wait(10000));
    EXPECT_EQ(task->get_StatusInt(), 6);
    // The same without a task, on a thread made for it, since the handler would otherwise end the
    // test's own thread.
    std::thread([&] { bz2.CompressFile(endless, nowhere); }).join();

    // The handler has to go before the next call, which runs on the test's thread.
    bz2.put_EventCallbackObject(nullptr);
    ZvByteData bytes, packed;
    bytes.appendStr("a");
    EXPECT_TRUE(bz2.CompressMemory(bytes, packed));  // nothing holds it any more
    EXPECT_TRUE(ZvGlobalU().FinalizeThreadPool());
}

}  // namespace
