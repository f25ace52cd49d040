/*
 * Tests the random source that the whole process shares: the range of its numbers, bytes that
 * don't repeat across threads, and its behaviour after fork and after its end. Tests that need
 * another process run a function in a forked child, which sends its result back through a pipe.
 * That function can't capture anything, so what it uses is static or made inside it.
 */
#include <gtest/gtest.h>
#ifndef _WIN32
#include <sys/wait.h>
#endif
#include <unistd.h>

#include <climits>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "crypto/random/_zvPrngFortuna.h"
#include "crypto/random/ZelvaneRand.h"

namespace {

TEST(ZelvaneRand, DrawsWithinTheRange) {
    int seen[3] = {};
    for (int i = 0; i < 300; i++) {
        int v = ZelvaneRand::randomInt(-1, 1);
        ASSERT_TRUE(v >= -1 && v <= 1);
        seen[v + 1]++;
    }
    // About 100 are expected of each, with a standard deviation near 8, so a sound generator
    // practically never falls to 40.
    for (int count : seen) EXPECT_GT(count, 40);
    EXPECT_EQ(7, ZelvaneRand::randomInt(7, 7));
    // The range has 2^32 values, a count that is 0 in 32 bits and needs care inside. Two equal
    // draws have a chance of 1 in 2^32.
    EXPECT_NE(ZelvaneRand::randomInt(INT_MIN, INT_MAX), ZelvaneRand::randomInt(INT_MIN, INT_MAX));
}

TEST(ZelvaneRand, AppendsBytesThatDiffer) {
    DataBuffer a, b;
    a.appendChar('x');
    EXPECT_TRUE(ZelvaneRand::randomBytes(100000, a));
    EXPECT_TRUE(ZelvaneRand::randomBytes(100000, b));
    EXPECT_EQ(100001u, a.getSize());
    EXPECT_EQ('x', a.firstByte());
    EXPECT_FALSE(a.equals(b));
    EXPECT_EQ(nullptr, a.findBytes("\0\0\0\0\0\0\0\0", 8));  // no part was left out
}

std::string draw(unsigned int n) {
    DataBuffer bytes;
    EXPECT_TRUE(ZelvaneRand::randomBytes(n, bytes));
    return std::string(reinterpret_cast<const char*>(bytes.getData2()), bytes.getSize());
}

// Draws of all sizes, over the borders of the buffer behind them, in several threads.
TEST(ZelvaneRand, NeverRepeatsItself) {
    std::vector<std::vector<std::string>> drawn(8);
    std::vector<std::thread> threads;
    for (auto& mine : drawn) {
        threads.emplace_back([&mine] {
            // Sizes run from 8 to 8 + 39 * 30 = 1178 bytes. The first 8 bytes of each draw are
            // kept, enough to make a chance repeat among the 32000 negligible.
            for (unsigned int i = 0; i < 4000; i++) mine.push_back(draw(8 + i % 40 * 30).substr(0, 8));
            // Reseeds, without new entropy, while other threads may still be drawing.
            ZelvaneRand::prngReseed(DataBuffer());
        });
    }
    for (std::thread& t : threads) t.join();
    std::set<std::string> all;
    for (auto& some : drawn) all.insert(some.begin(), some.end());
    EXPECT_EQ(32000u, all.size());
}

// Returns what action wrote in a copy of this process, at most 64 bytes of it. An empty string
// means that the child sent nothing.
std::string inChild(void (*action)(std::string& result)) {
#ifdef _WIN32
    static_cast<void>(action);
    skipTest("No process is a copy of another.");
#else
    int ends[2];
    if (pipe(ends) != 0) return "no pipe";
    const pid_t child = fork();
    if (child == 0) {
        std::string result;
        action(result);
        // _exit, so that the child doesn't run the parent's exit handlers or flush its copied
        // output a second time.
        _exit(write(ends[1], result.data(), result.size()) == static_cast<ssize_t>(result.size()) ? 0 : 1);
    }
    char buffer[64];
    // As long as the parent holds a writing end, read would wait for ever on a child that died
    // without writing.
    close(ends[1]);
    const ssize_t n = read(ends[0], buffer, sizeof buffer);
    close(ends[0]);
    waitpid(child, nullptr, 0);
    return std::string(buffer, n > 0 ? static_cast<size_t>(n) : 0);
#endif
}

TEST(ZelvaneRand, ChildrenDrawOtherBytes) {
    // Seeds the parent first, so the children inherit a generator in use. Without this each could
    // seed itself afresh, and the test would prove little.
    draw(1);
    auto child = [](std::string& result) { result = draw(16); };
    const std::string first = inChild(child), second = inChild(child), own = draw(16);
    EXPECT_EQ(16u, first.size());
    EXPECT_TRUE(first != second && first != own && second != own);
}

TEST(Fortuna, DrawsOtherBytesInChildren) {
    static LogNull log;
    static _zvPrngFortuna prng;
    auto draw16 = [](std::string& result) {
        DataBuffer bytes;
        prng.prng_read(16, bytes, log);
        result.assign(reinterpret_cast<const char*>(bytes.getData2()), bytes.getSize());
    };
    std::string own;
    // Drawn before the forks for the same reason, and again after them for the comparison.
    draw16(own);
    const std::string first = inChild(draw16), second = inChild(draw16);
    draw16(own);
    EXPECT_EQ(16u, first.size());
    EXPECT_TRUE(first != second && first != own && second != own);
}

TEST(ZelvaneRand, EndsWithTheProcess) {
    // Done in a child, since cleanupMemory ends the source for the whole process and later tests
    // still need it. Afterwards randomInt gives the lower bound and the counter 0, which look like
    // ordinary values; randomBytes reports the failure.
    EXPECT_EQ("ended", inChild([](std::string& result) {
                  ZelvaneRand::cleanupMemory();
                  DataBuffer out;
                  const bool ended = !ZelvaneRand::randomBytes(1, out) && out.empty() &&
                                     ZelvaneRand::randomInt(3, 9) == 3 && ZelvaneRand::getUniqueCounter32() == 0;
                  result = ended ? "ended" : "goes on";
              }));
}

TEST(ZelvaneRand, EncodesAndCounts) {
    LogNull log;
    StringBuffer text("x");
    EXPECT_TRUE(ZelvaneRand::randomEncoded(10, "hex", text));
    EXPECT_FALSE(ZelvaneRand::randomEncoded(10, "nonsense", text));
    // The x, then 20 digits for 10 bytes. The failed call must have added nothing.
    EXPECT_EQ(21u, text.getSize());
    EXPECT_EQ(strspn(text.getString() + 1, "0123456789ABCDEF"), 20u);
    EXPECT_FALSE(ZelvaneRand::prngImportEntropy(StringBuffer("%"), log));
    const unsigned int n = ZelvaneRand::getUniqueCounter32();
    EXPECT_EQ(n + 1, ZelvaneRand::getUniqueCounter32());
}

}  // namespace
