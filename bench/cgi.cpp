// A form with a file of 1 GiB, stored while it arrives, beside a loop that copies the same input with read and write.
#include <fcntl.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <random>
#include <string>
#include <vector>

#include "Beside.h"
#include "objects/cgi/ClsCgi.h"

namespace {

constexpr size_t kTotal = size_t{1} << 30;
// The header and the end below add the two leading dashes that multipart puts before a boundary;
// CONTENT_TYPE names it without them.
const std::string kBoundary = "------------------------d74496d66958873e";  // as browsers and curl make them
const std::string kHeader =
    "--" + kBoundary + "\r\nContent-Disposition: form-data; name=f; filename=zelvane-cgi-out\r\n\r\n";
const std::string kEnd = "\r\n--" + kBoundary + "--\r\n";

struct Files {
    Files() {
        // One random block of 1 MiB, with a fixed seed, is written 1024 times.
        std::vector<char> block(1 << 20);
        std::mt19937 random(1);
        for (char& c : block) c = static_cast<char>(random());
        FILE* file = fopen(in.c_str(), "w");
        fwrite(kHeader.data(), 1, kHeader.size(), file);
        for (size_t i = 0; i < kTotal; i += block.size()) fwrite(block.data(), 1, block.size(), file);
        fwrite(kEnd.data(), 1, kEnd.size(), file);
        fclose(file);
    }
    ~Files() {
        unlink(in.c_str());
        unlink(out.c_str());
    }
    // Members are initialized in the order of their declaration, before the constructor's body
    // runs. The folder must stay first, since both paths are built from it.
    std::string folder = access("/dev/shm", W_OK) == 0 ? "/dev/shm/" : "/tmp/";  // the disk's own speed says nothing
    std::string in = folder + "zelvane-cgi-in";
    // The same name as in kHeader's filename; the plain loop writes here too.
    std::string out = folder + "zelvane-cgi-out";
};

bool storeUpload(const Files& files, int chunkSize) {
    const int in = open(files.in.c_str(), O_RDONLY);
    // Puts the file in place of standard input, read from its start because it has just been
    // opened. The duplicate stays open when the first descriptor is closed.
    dup2(in, STDIN_FILENO);
    close(in);
    ClsCgi* cgi = ClsCgi::createNewCls();
    cgi->put_StreamToUploadDir(true);
    cgi->put_UploadDir(XString(files.folder.c_str()));
    cgi->put_ReadChunkSize(chunkSize);
    // 2^30 still fits an int; twice as much wouldn't.
    const bool ok = cgi->ReadRequest() && cgi->GetUploadSize(0) == static_cast<int>(kTotal);
    cgi->deleteSelf();
    return ok;
}

bool copyByLoop(const Files& files, int chunkSize) {
    const int in = open(files.in.c_str(), O_RDONLY);
    const int out = open(files.out.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0644);
    std::vector<char> block(static_cast<size_t>(chunkSize));
    size_t total = 0;
    for (ssize_t n; (n = read(in, block.data(), block.size())) > 0;)
        total += static_cast<size_t>(write(out, block.data(), static_cast<size_t>(n)));
    close(in);
    close(out);
    // The loop copies the header and the end as well, so a complete copy is longer than kTotal.
    return total > kTotal;
}

void uploadToFile(benchmark::State& state) {
    const Files files;
    setenv("REQUEST_METHOD", "POST", 1);
    setenv("CONTENT_TYPE", ("multipart/form-data; boundary=" + kBoundary).c_str(), 1);
    // The exact size of the input file: header, content and end.
    setenv("CONTENT_LENGTH", std::to_string(kHeader.size() + kTotal + kEnd.size()).c_str(), 1);
    const auto chunkSize = static_cast<int>(state.range(0));
    beside(
        state, [&] { return storeUpload(files, chunkSize); }, [&] { return copyByLoop(files, chunkSize); });
}
// With an odd number of rounds, the median is the middle one: index 9 / 2 = 4 of nine.
BENCHMARK(uploadToFile)->Arg(2048)->Arg(65536)->Iterations(9)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
