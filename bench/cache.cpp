// An entry of 10 KB fetched from the cache, beside a plain read of its file: by one thread, and by 16 on one key.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "Beside.h"
#include "core/buffers/DataBuffer.h"
#include "core/strings/XString.h"
#include "objects/files/ClsCache.h"

namespace {

// Fetches by each thread in one turn, so 16 threads make 16000.
constexpr int kRounds = 1000;
constexpr unsigned int kSize = 10000;

bool readPlainly(const char* path) {
    const int fd = open(path, O_RDONLY);
    struct stat st;
    if (fd < 0 || fstat(fd, &st) != 0) return false;
    std::vector<char> bytes(st.st_size);
    const bool ok = read(fd, bytes.data(), bytes.size()) == st.st_size;
    close(fd);
    // The file must be longer than the text alone, so a file of exactly kSize bytes would count as
    // a failure.
    return ok && bytes.size() > kSize;
}

template <typename Work>
bool onThreads(int count, Work work) {
    std::atomic<int> numOk{0};
    std::vector<std::thread> threads;
    // The threads share the one callable by reference, which holds because all are joined before
    // this function returns. Each adds 1 to the atomic count if its work succeeded.
    for (int i = 0; i < count; ++i) threads.emplace_back([&] { numOk += work(); });
    for (std::thread& thread : threads) thread.join();
    return numOk == count;
}

void fetch(benchmark::State& state) {
    // The process number keeps runs at the same time out of each other's directory.
    const std::string dir = "/tmp/zelvane-cache-" + std::to_string(getpid());
    const XString key("https://example.com/"), root(dir.c_str());
    ClsCache cache;
    cache.AddRoot(root);
    XString path;
    cache.SaveTextNoExpire(key, XString("tag"), XString(std::string(kSize, 'x').c_str()));
    // Asks where the entry was stored, so that the plain read opens the very file that the cache
    // reads.
    cache.GetFilename(key, path);
    const std::string file = path.getUtf8();

    auto ours = [&] {
        // Each thread has a cache object, key and buffer of its own; what they share is the
        // directory on disk.
        ClsCache own;
        own.AddRoot(XString(dir.c_str()));
        const XString ownKey("https://example.com/");
        DataBuffer bytes;
        for (int i = 0; i < kRounds; ++i)
            if (!own.FetchFromCache(ownKey, bytes) || bytes.getSize() != kSize) return false;
        return true;
    };
    auto plain = [&] {
        for (int i = 0; i < kRounds; ++i)
            if (!readPlainly(file.c_str())) return false;
        return true;
    };
    const int numThreads = static_cast<int>(state.range(0));
    beside(
        state, [&] { return onThreads(numThreads, ours); }, [&] { return onThreads(numThreads, plain); });
    // The entries go first, because rmdir removes only an empty directory.
    cache.DeleteAll();
    rmdir(dir.c_str());
}
BENCHMARK(fetch)->Arg(1)->Arg(16)->UseManualTime()->Unit(benchmark::kMillisecond)->MinTime(1);

}  // namespace
