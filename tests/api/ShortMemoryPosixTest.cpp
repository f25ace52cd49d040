// What members answer when there is no memory for their work.
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <string>
#include <utility>

#include "support/ShortMemory.h"
#include "support/TempDir.h"
#include "zelvane/ZvString.h"
#include "zelvane/ZvStringBuilderU.h"
#include "zelvane/ZvText.h"
#include "zelvane/ZvZipEntryU.h"
#include "zelvane/ZvZipU.h"

TEST(ShortMemory, ATextIsWholeOrNull) {
    const std::u16string text(100000, u'x');
    bool isWhole = false;
    for (int n = 0; !isWhole; ++n) {
        ASSERT_LT(n, 100);
        ZvStringBuilderU builder;
        ASSERT_TRUE(builder.Append(reinterpret_cast<const uint16_t*>(text.c_str())));
        const uint16_t* const result = (ShortMemory(n), builder.getAsString());
        isWhole = result && text == reinterpret_cast<const char16_t*>(result);
        EXPECT_EQ(result != nullptr, isWhole);
        EXPECT_EQ(builder.get_LastMethodSuccess(), isWhole);
    }
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // their own memory has no limit
static constexpr size_t kMost = 16 << 20;

// Leaves that many bytes, also of what the allocator has kept for later.
static void takeMemoryBut(size_t bytes) {
    constexpr size_t kPiece = 4096;
    size_t pages = 0;
    std::ifstream("/proc/self/statm") >> pages;
    const rlim_t most = pages * static_cast<size_t>(getpagesize()) + kMost;
    const rlimit limit{most, most};
    setrlimit(RLIMIT_AS, &limit);
    void** last = nullptr;
    while (auto* const piece = static_cast<void**>(malloc(kPiece))) {
        *piece = last;
        last = piece;
    }
    for (; last && bytes >= kPiece; bytes -= kPiece) free(std::exchange(last, static_cast<void**>(*last)));
}

static bool opensWithin(size_t bytes, const ZvString& path) {
    const pid_t child = fork();
    if (child == 0) {
        takeMemoryBut(bytes);
        ZvZipU zip;
        _exit(zip.OpenZip(path.getUtf16()) ? 0 : 1);
    }
    int status = 0;
    EXPECT_TRUE(waitpid(child, &status, 0) == child && WIFEXITED(status)) << bytes;
    return status == 0;
}

TEST(ShortMemory, EndsACallAndNotTheProgram) {
    constexpr int kEntries = 4000;
    const TempDir dir;
    const ZvString path(dir.path("many.zip").c_str());
    ZvZipU zip;
    ASSERT_TRUE(zip.NewZip(path.getUtf16()));
    for (int i = 0; i < kEntries; ++i) {
        const ZvString name(("a name that is longer than a short one " + std::to_string(i)).c_str());
        delete zip.AppendString(name.getUtf16(), zvText(u"x"));
    }
    ASSERT_TRUE(zip.WriteZipAndClose());
    EXPECT_FALSE(opensWithin(0, path));
    size_t bytes = 256 << 10;
    while (bytes < kMost && !opensWithin(bytes, path)) bytes += bytes / 2;
    EXPECT_LT(bytes, kMost);
}
#endif
