// 1 GiB through a stream: from file to file beside a loop of read and write, and from thread to thread beside a pipe.
#include <fcntl.h>
#include <unistd.h>

#include <cstdio>
#include <string>
#include <thread>
#include <vector>

#include "Beside.h"
#include "core/buffers/DataBuffer.h"
#include "objects/stream/ClsStream.h"

// Moves 1 GiB through the stream object and through plain system calls and times both. From file
// to file, the stream is given two paths and runs by itself; from thread to thread, a writer
// thread feeds it while the calling thread reads until the end. A copy succeeds only if exactly
// kTotal bytes came through. Between threads the writer has to close its side when done, or the
// reader would wait for more.
static constexpr size_t kTotal = size_t{1} << 30;
static constexpr unsigned int kChunk = 65536;

namespace {

struct Files {
    Files() {
        const std::vector<char> block(1 << 20, 'x');
        FILE* file = fopen(in.c_str(), "w");
        for (size_t i = 0; i < kTotal; i += block.size()) fwrite(block.data(), 1, block.size(), file);
        fclose(file);
    }
    ~Files() {
        unlink(in.c_str());
        unlink(out.c_str());
    }
    std::string folder = access("/dev/shm", W_OK) == 0 ? "/dev/shm/" : "/tmp/";  // the disk's own speed says nothing
    std::string in = folder + "zelvane-stream-in-" + std::to_string(getpid());
    std::string out = folder + "zelvane-stream-out-" + std::to_string(getpid());
};

bool copyByLoop(const Files& files) {
    const int in = open(files.in.c_str(), O_RDONLY);
    const int out = open(files.out.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0644);
    std::vector<char> block(kChunk);
    size_t total = 0;
    for (ssize_t n; (n = read(in, block.data(), block.size())) > 0;)
        total += static_cast<size_t>(write(out, block.data(), n));
    close(in);
    close(out);
    return total == kTotal;
}

bool copyByStream(const Files& files) {
    ClsStream* stream = ClsStream::createNewCls();
    stream->put_SourceFile(XString(files.in.c_str()));
    stream->put_SinkFile(XString(files.out.c_str()));
    const bool ok = stream->RunStream(nullptr) && stream->get_NumSent() == static_cast<long long>(kTotal);
    stream->deleteSelf();
    return ok;
}

void fileToFile(benchmark::State& state) {
    const Files files;
    beside(
        state, [&] { return copyByStream(files); }, [&] { return copyByLoop(files); });
}
BENCHMARK(fileToFile)->Iterations(9)->UseManualTime()->Unit(benchmark::kMillisecond);

bool throughPipe(unsigned int piece) {
    int ends[2];
    if (pipe(ends) != 0) return false;
    std::thread writer([&] {
        const std::vector<char> block(piece, 'x');
        // Every piece size in use divides 1 GiB, so the pieces add up to kTotal exactly: 16,384 of
        // 65,536 bytes.
        for (size_t i = 0; i < kTotal; i += piece) {
            if (write(ends[1], block.data(), piece) != static_cast<ssize_t>(piece)) break;
        }
        close(ends[1]);
    });
    std::vector<char> block(kChunk);
    size_t total = 0;
    for (ssize_t n; (n = read(ends[0], block.data(), block.size())) > 0;) total += static_cast<size_t>(n);
    writer.join();
    close(ends[0]);
    return total == kTotal;
}

// With a run, the bytes go through two queues.
bool throughStream(unsigned int piece, bool withRun) {
    ClsStream* to = ClsStream::createNewCls();
    // With a run one object is both ends, and RunStream carries the bytes from what is written to
    // what is read. Without it, two objects are linked, and the one written to passes the bytes on
    // to the other.
    ClsStream* from = withRun ? to : ClsStream::createNewCls();
    if (!withRun) from->SetSinkStream(*to);
    // Started in both cases so that the join below needs no condition; without a run it ends at
    // once.
    std::thread run([&] {
        if (withRun) to->RunStream(nullptr);
    });
    std::thread writer([&] {
        DataBuffer block;
        block.appendCharN('x', piece);
        // The write stands in the condition, so a failed one ends the loop, and WriteClose still
        // follows.
        for (size_t i = 0; i < kTotal && from->WriteBytes2(block); i += piece) {
        }
        from->WriteClose();
    });
    DataBuffer out;
    size_t total = 0;
    while (!to->get_EndOfStream() && to->ReadBytes(out, nullptr)) total += out.getSize();
    // Both threads use the objects, so they must end before these are deleted.
    writer.join();
    run.join();
    to->deleteSelf();
    // Without this test the one object of a run would be deleted twice.
    if (!withRun) from->deleteSelf();
    return total == kTotal;
}

void threadToThread(benchmark::State& state, bool withRun) {
    const auto piece = static_cast<unsigned int>(state.range(0));
    beside(
        state, [&] { return throughStream(piece, withRun); }, [&] { return throughPipe(piece); });
}
BENCHMARK_CAPTURE(threadToThread, connected, false)
    ->Arg(4096)
    ->Arg(65536)
    ->Arg(1 << 20)
    ->Iterations(9)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(threadToThread, run, true)->Arg(65536)->Iterations(9)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
