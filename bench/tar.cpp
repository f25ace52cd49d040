// Archives of one file of 1 GiB and of many small ones, written and unpacked beside tar.
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include "archive/tar/ClsTar.h"
#include "Beside.h"

namespace {

// In memory: the disk's own speed says nothing.
class Archive {
  public:
    Archive(int count, size_t size) {
        const std::string block(size, 'x');
        for (int i = 0; i < count; ++i) {
            // A hundred files to a folder: file 250 goes into in/2.
            const std::string folder = m_dir + "/in/" + std::to_string(i / 100);
            std::filesystem::create_directories(folder);
            // The temporary stream closes at the end of the statement, so the file is complete
            // before it is archived.
            std::ofstream(folder + "/file" + std::to_string(i)) << block;
        }
        // tar -C needs this folder to exist, so clean empties it but does not remove it, unlike
        // ours.
        std::filesystem::create_directory(m_dir + "/tar");
        m_tar->AddDirRoot(path("/in"));
        m_tar->put_UntarFromDir(path("/ours"));
        // Leaves ours.tar behind for both sides to unpack.
        write();
    }
    ~Archive() {
        m_tar->deleteSelf();
        std::filesystem::remove_all(m_dir);
    }

    bool write() { return m_tar->WriteTar(path("/ours.tar"), nullptr); }
    bool writeByTar() const { return run("tar cf tar.tar -C in ."); }
    // Into nothing, as a first time.
    bool unpack() { return m_tar->Untar(path("/ours.tar"), nullptr) > 0; }
    bool unpackByTar() const { return run("tar xf ours.tar -C tar"); }
    void clean() const { run("rm -rf tar/* ours"); }

  private:
    XString path(const char* name) const { return XString((m_dir + name).c_str()); }
    // If cd fails, the && stops the command, which matters for the rm -rf of clean.
    bool run(const char* command) const { return system(("cd " + m_dir + " && " + command).c_str()) == 0; }

    const std::string m_dir =
        (access("/dev/shm", W_OK) == 0 ? "/dev/shm/" : "/tmp/") + ("zelvane-tar-" + std::to_string(getpid()));
    ClsTar* const m_tar = ClsTar::createNewCls();
};

void write(benchmark::State& state) {
    // The files and the first archive are made here, outside the timed calls.
    Archive archive(static_cast<int>(state.range(0)), static_cast<size_t>(state.range(1)));
    beside(
        state, [&] { return archive.write(); }, [&] { return archive.writeByTar(); });
}

void unpack(benchmark::State& state) {
    Archive archive(static_cast<int>(state.range(0)), static_cast<size_t>(state.range(1)));
    beside(
        state, [&] { return archive.unpack(); }, [&] { return archive.unpackByTar(); }, 0, [&] { archive.clean(); });
}

void sizes(benchmark::internal::Benchmark* b) {
    // From one large file to small ones, where the format's overhead counts most: 100 bytes take a
    // header of 512 and a data block of 512, so 1,024 in the archive.
    b->Args({1, 1 << 30})
        ->Args({10000, 4096})
        ->Args({10000, 100})
        ->Iterations(9)
        ->UseManualTime()
        ->Unit(benchmark::kMillisecond);
}
BENCHMARK(write)->Apply(sizes);
BENCHMARK(unpack)->Apply(sizes);

}  // namespace
