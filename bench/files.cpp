// Files copied through a source and a sink, beside cp: one of 1 GiB, and many small ones. Results gathered in memory.
#include <fcntl.h>
#include <spawn.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <memory>
#include <string>
#include <vector>

#include "Beside.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/streams/_zvFileDataSource.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/OutputDataBuffer.h"
#include "core/streams/OutputFile.h"

// Copying files through a source and a sink is timed against cp, and gathering small pieces in a
// DataBuffer against a vector. Files creates the sources and one target folder for each side, both
// copy methods go through the same list of names, and the destructor removes the whole tree. The
// commands run without a shell, and environ is what they get as their environment.
extern char** environ;

namespace {

// The sources lie directly in m_dir under their numbers, so they can't clash with the target
// folders "cp" and "ours".
class Files {
  public:
    Files(int count, size_t size) {
        mkdir(m_dir.c_str(), 0777);
        mkdir((m_dir + "/cp").c_str(), 0777);
        mkdir((m_dir + "/ours").c_str(), 0777);
        // At most 1 MiB: a file of 1 GiB takes 1024 writes, one of 100 bytes a single write. Only
        // whole blocks are written, so a size above 1 MiB has to be a multiple of it to come out
        // exact.
        const std::vector<char> block(std::min<size_t>(size, 1 << 20), 'x');
        for (int i = 0; i < count; ++i) {
            // The leading slash lets a name be appended to any of the folders.
            m_names.push_back("/" + std::to_string(i));
            const int fd = open((m_dir + m_names.back()).c_str(), O_WRONLY | O_CREAT, 0666);
            for (size_t done = 0; done < size; done += block.size())
                if (write(fd, block.data(), block.size()) < 0) abort();
            close(fd);
        }
    }
    ~Files() { run({"rm", "-r", m_dir}); }

    bool copyByCp() const {
        // -t names the target first, so one cp process takes all the files and its start counts
        // once, even for 10,000 of them.
        std::vector<std::string> command{"cp", "-t", m_dir + "/cp"};
        for (const auto& name : m_names) command.push_back(m_dir + name);
        return run(command);
    }

    bool copyByStreams() const {
        LogNull log;
        _zvIoParams params;
        // One source object is opened anew for each file, while every file gets its own sink.
        _zvFileDataSource source;
        for (const auto& name : m_names) {
            long long copied = 0;
            int error = 0;
            if (!source.openDataSourceFileUtf8((m_dir + name).c_str(), log)) return false;
            const std::unique_ptr<OutputFile> sink(
                OutputFile::openForWriteUtf8((m_dir + "/ours" + name).c_str(), error, log));
            // The null check has to come first. closeHandle is called explicitly because an error
            // on closing would go unnoticed if the sink were merely destroyed.
            if (!sink || !source.copyToOutput(*sink, copied, params, 0, log) || !sink->closeHandle()) return false;
        }
        return true;
    }

  private:
    // True only if the program was started and ended with status 0. The pointers refer to the
    // strings in command, which outlive the call, and the list must end with a null.
    static bool run(const std::vector<std::string>& command) {
        std::vector<char*> arguments;
        for (const auto& argument : command) arguments.push_back(const_cast<char*>(argument.c_str()));
        arguments.push_back(nullptr);
        pid_t child;
        int status = 0;
        return posix_spawnp(&child, arguments[0], nullptr, nullptr, arguments.data(), environ) == 0 &&
               waitpid(child, &status, 0) == child && status == 0;
    }

    // In memory: the disk's own speed says nothing.
    std::string m_dir =
        (access("/dev/shm", W_OK) == 0 ? "/dev/shm/" : "/tmp/") + ("zelvane-files-" + std::to_string(getpid()));
    std::vector<std::string> m_names;
};

void copy(benchmark::State& state) {
    // The sources are written here, before the measurement; the arguments are the number of files
    // and the size of each.
    const Files files(static_cast<int>(state.range(0)), static_cast<size_t>(state.range(1)));
    beside(
        state, [&] { return files.copyByStreams(); }, [&] { return files.copyByCp(); });
}
BENCHMARK(copy)
    ->Args({1, 1 << 30})
    ->Args({10000, 4096})
    ->Args({10000, 100})
    ->Iterations(9)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

// A large result that arrives in small pieces, beside a vector.
void gather(benchmark::State& state) {
    constexpr unsigned int kPiece = 16384;
    const std::vector<char> piece(kPiece, 'x');
    // 1 MiB makes 64 pieces, 500 MiB 32,000. Both sizes are multiples of kPiece, so nothing is cut
    // off.
    const long long pieces = state.range(0) / kPiece;
    LogNull log;
    _zvIoParams params;
    beside(
        state,
        [&] {
            // Starts empty in each turn, so the cost of growing is included, as for the vector.
            // The sink holds a pointer to it and is therefore declared after it.
            DataBuffer result;
            OutputDataBuffer sink(&result);
            for (long long i = 0; i < pieces; ++i)
                if (!sink.writeBytes(piece.data(), kPiece, params, log)) return false;
            return true;
        },
        [&] {
            std::vector<char> result;
            for (long long i = 0; i < pieces; ++i) result.insert(result.end(), piece.begin(), piece.end());
            return !result.empty();
        });
}
BENCHMARK(gather)->Arg(1 << 20)->Arg(500 << 20)->Iterations(9)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
