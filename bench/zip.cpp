// Archives of one large text and of many small ones, written beside zip -6 and bsdtar, and extracted beside unzip.
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <random>
#include <string>

#include "archive/zip/ClsZip.h"
#include "Beside.h"

namespace {

// In memory: the disk's own speed says nothing.
class Archive {
  public:
    // Makes range(0) files of at least range(1) bytes, a hundred to a folder: number 250 becomes
    // in/2/file250. The fixed seed gives the same words in every run. The last word may pass the
    // size by up to 8 bytes.
    explicit Archive(const benchmark::State& state) {
        std::mt19937 random(1);
        for (int i = 0; i < state.range(0); ++i) {
            const std::string folder = m_dir + "/in/" + std::to_string(i / 100);
            std::filesystem::create_directories(folder);
            std::string text;
            while (text.size() < static_cast<size_t>(state.range(1)))
                text += "word" + std::to_string(random() % 5000) + " ";
            std::ofstream(folder + "/file" + std::to_string(i)) << text;
        }
    }
    ~Archive() {
        m_zip->deleteSelf();
        std::filesystem::remove_all(m_dir);
    }

    bool write() {
        return m_zip->NewZip(path("/ours.zip")) && m_zip->AppendFiles(path("/in"), true, nullptr) &&
               m_zip->WriteZipAndClose(nullptr);
    }
    // Needs the ours.zip that write() leaves behind.
    bool extract() { return m_zip->OpenZip(path("/ours.zip"), nullptr) && m_zip->Extract(path("/ours"), nullptr); }
    bool run(const char* command) const { return system(("cd " + m_dir + " && " + command).c_str()) == 0; }

  private:
    XString path(const char* name) const { return XString((m_dir + name).c_str()); }

    // The process number keeps simultaneous runs apart. The constructor's body already uses this
    // path, and the destructor deletes all that is below it.
    const std::string m_dir =
        (access("/dev/shm", W_OK) == 0 ? "/dev/shm/" : "/tmp/") + ("zelvane-zip-" + std::to_string(getpid()));
    ClsZip* const m_zip = ClsZip::createNewCls();
};

void writeBeside(benchmark::State& state, const char* peer) {
    Archive archive(state);
    // The rm matters because zip updates an archive that exists instead of starting a new one.
    beside(
        state, [&] { return archive.write(); }, [&] { return archive.run(peer); }, 0, [&] { archive.run("rm *.zip"); });
}
void write(benchmark::State& state) { writeBeside(state, "zip -6qr theirs.zip in"); }
void writeBesideBsdtar(benchmark::State& state) { writeBeside(state, "bsdtar --format zip -cf theirs.zip in"); }

void extract(benchmark::State& state) {
    Archive archive(state);
    // Both sides extract this one archive, so only the extraction differs. Their output folders
    // are removed because unzip asks before it overwrites a file.
    archive.write();
    beside(
        state, [&] { return archive.extract(); }, [&] { return archive.run("unzip -q ours.zip -d theirs"); }, 0,
        [&] { archive.run("rm -r ours theirs"); });
}

void sizes(benchmark::internal::Benchmark* b) {
    // One file of 64 MiB, then 20000 files of about 2000 bytes, 40 MB together.
    b->Args({1, 64 << 20})->Args({20000, 2000})->Iterations(5)->UseManualTime()->Unit(benchmark::kMillisecond);
}
BENCHMARK(write)->Apply(sizes);
BENCHMARK(writeBesideBsdtar)
    ->Args({2000, 2000})
    ->Args({2000, 20000})
    ->Iterations(15)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK(extract)->Apply(sizes);

}  // namespace
