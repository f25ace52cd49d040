#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <string>
#include <thread>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/_zvIoParams.h"
#include "objects/stream/_zvStreamBuf.h"

namespace {

class StreamBuf : public testing::Test {
  protected:
    StreamBuf() {
        queue->initStreamBufSem(log);
        stopped.forceAsyncAbort();
    }
    ~StreamBuf() override { queue->decRefCount(); }

    bool deposit(const std::string& s) {
        return queue->depositData(s.data(), static_cast<unsigned int>(s.size()), params, log);
    }
    bool take(unsigned int ms, unsigned int most = 0) {
        out.clear();
        return queue->waitAndWithdraw(ms, timedOut, most, out, log);
    }
    double msOf(const std::function<void()>& f) {
        const auto start = std::chrono::steady_clock::now();
        f();
        return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
    }

    LogNull log;
    _zvIoParams params;
    ProgressMonitor stopped;
    _zvIoParams withoutPause{&stopped};  // deposits that would pause fail
    _zvStreamBuf* queue = _zvStreamBuf::createNewStreamBuf();
    DataBuffer out;
    bool timedOut = false;
};

TEST_F(StreamBuf, Waits) {
    EXPECT_FALSE(take(0));
    EXPECT_TRUE(timedOut);
    EXPECT_GE(msOf([&] { EXPECT_TRUE(take(30)); }), 29);  // the time ran out, which is no failure
    EXPECT_TRUE(out.empty());

    // A wake-up that comes when the reader has gone doesn't cut the next wait short.
    std::thread writer([&] {
        for (int i = 0; i < 3; ++i) {
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            deposit("a");
            deposit("b");
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        queue->setEndOfStream(log);
    });
    std::string all;
    int emptyReads = 0;
    while (!queue->getStreamHasEnded()) {
        EXPECT_TRUE(take(10000));
        all.append(reinterpret_cast<const char*>(out.getData2()), out.getSize());
        emptyReads += out.empty();
    }
    writer.join();
    EXPECT_EQ(all, "ababab");
    EXPECT_LE(emptyReads, 1);  // for the end
    EXPECT_FALSE(take(10000));
    EXPECT_FALSE(timedOut);
}

TEST_F(StreamBuf, OneReaderWaitsAtATime) {
    std::atomic<int> refused{0};
    const auto read = [&] {
        DataBuffer mine;
        bool ranOut = false;
        if (queue->waitAndWithdraw(60000, ranOut, 0, mine, log)) return;
        ++refused;
        queue->setEndOfStream(log);  // which ends the other's wait
    };
    std::thread other(read);
    read();
    other.join();
    EXPECT_EQ(refused, 1);
}

TEST_F(StreamBuf, KeepsTheOrderWhateverTheSizes) {
    std::string in, got;
    DataBuffer taken;
    for (unsigned int i = 0; i < 400; ++i) {
        std::string piece(i * i % 3001 + 1, static_cast<char>(i));
        if (i % 50 == 7) piece.assign(70000 + i, static_cast<char>(i));
        in += piece;
        taken.append(piece.data(), static_cast<unsigned int>(piece.size()));
        EXPECT_TRUE(queue->depositDb(taken, i % 2, params, log));
        taken.clear();
        EXPECT_TRUE(take(0, i % 3 ? 10 : 66000));
        got.append(reinterpret_cast<const char*>(out.getData2()), out.getSize());
    }
    EXPECT_EQ(queue->numBytesAvailable(), in.size() - got.size());
    while (take(0, 12345)) got.append(reinterpret_cast<const char*>(out.getData2()), out.getSize());
    EXPECT_TRUE(got == in);
}

TEST_F(StreamBuf, HandsWholeBuffersOver) {
    DataBuffer bytes;
    bytes.appendCharN('x', 5000000);
    const unsigned char* block = bytes.getData2();
    EXPECT_TRUE(queue->depositDb(bytes, true, withoutPause, log));
    EXPECT_TRUE(bytes.empty());
    EXPECT_TRUE(take(0));
    EXPECT_EQ(out.getData2(), block);
    EXPECT_EQ(out.getSize(), 5000000u);
    EXPECT_FALSE(queue->depositDb(out, false, withoutPause, log));
}

// A writer waits for a slow reader, but not again and again for one that isn't there yet.
TEST_F(StreamBuf, PausesOnceForAnAbsentReader) {
    const std::string piece(5000000, 'x');
    const auto waitsForReader = [](_zvStreamBuf& full) {
        std::atomic<bool> hasRead{false};
        std::thread reader([&] {
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            hasRead = true;
            DataBuffer taken;
            full.withdrawAvailable(taken);
        });
        LogNull log;
        _zvIoParams params;
        const bool ok = full.depositData("y", 1, params, log) && hasRead;
        reader.join();
        return ok;
    };
    std::thread slow([&] {
        _zvStreamBuf* known = _zvStreamBuf::createNewStreamBuf();
        DataBuffer taken;
        known->withdrawAvailable(taken);
        LogNull log;
        _zvIoParams params;
        known->depositData(piece.data(), 5000000, params, log);  // which takes two seconds
        EXPECT_TRUE(waitsForReader(*known));
        known->decRefCount();
    });
    EXPECT_GE(msOf([&] { EXPECT_TRUE(deposit(piece)); }), 1900);
    EXPECT_TRUE(queue->depositData(piece.data(), 5000000, withoutPause, log));
    EXPECT_TRUE(take(0, 3000000));
    EXPECT_TRUE(waitsForReader(*queue));
    slow.join();
}

}  // namespace
