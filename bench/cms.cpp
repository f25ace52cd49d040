// Signatures and envelopes of 200 MB, from file to file, beside `openssl cms`. Each side runs as a process of its own,
// whose highest memory is reported.

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <string>

#include "Beside.h"
#include "pki/cert/ClsCert.h"
#include "pki/crypt/ClsCrypt2.h"

namespace {

// Each of six CMS operations on a 200 MB file is timed against the `openssl cms` command, with the
// peak memory of both. kRegistered turns the rows of kCases into benchmarks, and Cms runs one row:
// it hands beside two functions that go through inProcess, so each attempt gets a forked process.
// All file names are relative, because Folder makes the inputs once and moves the whole process
// into its folder, which the children inherit. Our side writes to "ours" and the command to
// "theirs", and both are deleted by the cleanup function.
bool inProcess(const std::function<bool()>& work, double& peakMb) {
    // The child leaves with _exit, which skips static destructors. A plain exit would run ~Folder
    // in the child and delete the inputs that later turns still read. Only the exit status comes
    // back, so work can't hand over results through captured variables.
    const pid_t child = fork();
    if (child == 0) _exit(work() ? 0 : 1);
    // Stays -1 if wait4 finds no child to wait for, as after a failed fork, so that case counts as
    // a failure.
    int status = -1;
    rusage usage{};
    wait4(child, &status, 0, &usage);
    // Linux gives ru_maxrss in KiB: 204800 becomes 209.7 MB. The figure is the largest of the
    // child and the descendants it waited for, not their sum, so an openssl started through a
    // shell is covered.
    peakMb = static_cast<double>(usage.ru_maxrss) * 1024 / 1e6;
    return status == 0;
}

// The leading exec redirects the shell itself, so every command in a list is silenced. The result
// is that of the last command in the list.
bool shell(const std::string& command) { return system(("exec >/dev/null 2>&1; " + command).c_str()) == 0; }

// The working folder, with the content and the messages to read.
struct Folder {
    Folder() {
        // mkdtemp writes the final name over the X's of path, which therefore has to be a writable
        // array.
        if (!mkdtemp(path) || chdir(path) != 0) abort();
        // me.pem holds the certificate and its key, so one file serves for signing and for
        // decrypting. The messages to verify and to open come from openssl, so our side is
        // measured on its peer's output.
        shell(
            "openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=me -keyout k.pem -out c.pem; cat c.pem k.pem > me.pem;"
            "head -c 200000000 /dev/urandom > data; cms='openssl cms -binary -outform DER -in data';"
            "$cms -sign -signer me.pem -out detached; $cms -sign -signer me.pem -nodetach -out opaque;"
            "$cms -encrypt -aes256 -out envelope c.pem");
    }
    ~Folder() { shell(std::string("rm -r ") + path); }
    char path[20] = "/tmp/cmsbenchXXXXXX";
};

void Cms(benchmark::State& state, bool (*ours)(ClsCrypt2&), const std::string& options) {
    // Made on the first call and shared by all rows, outside the measured functions.
    static const Folder folder;
    // Runs in the child, so loading the certificate and setting up the object are part of our time
    // and memory.
    auto withObject = [ours] {
        ClsCert cert;
        ClsCrypt2 crypt;
        crypt.put_CryptAlgorithm(XString("pki"));
        crypt.put_HashAlgorithm(XString("sha256"));
        crypt.put_KeyLength(256);
        return cert.LoadFromFile(XString("me.pem")) && crypt.SetSigningCert(cert) && crypt.SetEncryptCert(cert) &&
               crypt.SetDecryptCert(cert) && ours(crypt);
    };
    double ourMb = 0, theirMb = 0;
    beside(
        state, [&] { return inProcess(withObject, ourMb); },
        [&] { return inProcess([&] { return shell("openssl cms -binary -inform DER " + options); }, theirMb); }, 0,
        [] { shell("rm -f ours theirs"); });
    // Each turn overwrites both peaks, so the counters show the last turn.
    state.counters["peak_MB"] = ourMb;
    state.counters["peer_MB"] = theirMb;
}

// Input and output are both held whole in memory, so both count towards the peak of Envelop and
// Open.
bool transform(ClsCrypt2& crypt, bool (ClsCrypt2::*method)(const DataBuffer&, DataBuffer&), const char* path) {
    DataBuffer in, out;
    return in.loadFileUtf8(path, nullptr) && (crypt.*method)(in, out) && out.saveToFileUtf8("ours", nullptr);
}

// The lambdas capture nothing and so convert to plain function pointers. The options follow the
// common start of the command in Cms; -noverify leaves out the check of the signer's certificate,
// which is self-signed here, but not that of the signature.
const struct {
    const char* name;
    bool (*ours)(ClsCrypt2&);
    const char* options;
} kCases[] = {
    {"SignDetached", [](ClsCrypt2& c) { return c.CreateP7S(XString("data"), XString("ours"), nullptr); },
     "-sign -signer me.pem -in data -outform DER -out theirs"},
    {"VerifyDetached", [](ClsCrypt2& c) { return c.VerifyP7S(XString("data"), XString("detached")); },
     "-verify -noverify -in detached -content data -out /dev/null"},
    {"SignOpaque", [](ClsCrypt2& c) { return c.CreateP7M(XString("data"), XString("ours"), nullptr); },
     "-sign -signer me.pem -nodetach -in data -outform DER -out theirs"},
    {"VerifyOpaque", [](ClsCrypt2& c) { return c.VerifyP7M(XString("opaque"), XString("ours")); },
     "-verify -noverify -in opaque -out theirs"},
    {"Envelop", [](ClsCrypt2& c) { return transform(c, &ClsCrypt2::EncryptBytes, "data"); },
     "-encrypt -aes256 -in data -outform DER -out theirs c.pem"},
    {"Open", [](ClsCrypt2& c) { return transform(c, &ClsCrypt2::DecryptBytes, "envelope"); },
     "-decrypt -recip me.pem -in envelope -out theirs"},
};

// The initializer runs before main, so the rows exist when the benchmarks are started.
[[maybe_unused]] const bool kRegistered = [] {
    for (const auto& each : kCases) {
        benchmark::RegisterBenchmark(each.name, Cms, each.ours, each.options)
            ->UseManualTime()
            ->Iterations(5)
            ->Unit(benchmark::kMillisecond);
    }
    return true;
}();

}  // namespace
