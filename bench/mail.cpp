// DKIM beside the openssl program's digest, and e-mails with a large attachment beside GMime. Built only where
// libgmime-3.0-dev is installed.
#include <fcntl.h>
#include <malloc.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <random>
#include <string>

#include "Beside.h"
#include "core/base/ClsRef.h"
#include "Gmime.h"
#include "mail/dkim/ClsDkim.h"
#include "mail/email/object/ClsEmail.h"
#include "Memory.h"

namespace {

constexpr size_t kSize = 50000000;

// A scratch directory with the process id in its name, so that two runs at once don't share files.
// The destructor removes it with all its contents. Commands change into it in their own shell,
// which is why they can use bare file names while this process stays where it is.
struct Folder {
    Folder() { std::filesystem::create_directory(dir); }
    ~Folder() { std::filesystem::remove_all(dir); }
    XString path(const char* name) const { return XString((dir + "/" + name).c_str()); }
    bool run(const char* command) const { return system(("cd " + dir + " && " + command).c_str()) == 0; }

    const std::string dir = std::filesystem::temp_directory_path() / ("zelvane-mail-" + std::to_string(getpid()));
};

bool saveWithAttachment(size_t size, const XString& path) {
    // The generator starts from its default seed, so each run gets the same bytes.
    std::minstd_rand random;
    std::string bytes(size, 0);
    for (char& c : bytes) c = static_cast<char>(random() >> 8);
    DataBuffer data;
    data.borrowData(bytes.data(), static_cast<unsigned int>(size));
    const ClsRef<ClsEmail> email(ClsEmail::createNewCls());
    email->put_From(XString("Ann Lee <ann@example.test>"));
    email->put_Body(XString("Here it is."));
    return email->AddDataAttachment(XString("data.bin"), data) && email->SaveEml(path);
}

void saveProse(const XString& path) {
    std::minstd_rand random;
    std::string text = "From: ann@example.test\r\n\r\n";
    while (text.size() < kSize) {
        // A word is 1 to 9 letters, then a space or, one time in 24, a period and two spaces. The
        // double spaces give relaxed canonicalization something to collapse. A line has at most 12
        // * 12 + 3 = 147 characters before its line break.
        for (int word = 0; word < 12; ++word) text.append(1 + random() % 9, 'e').append(random() % 24 ? " " : ".  ");
        text += "end\r\n";
    }
    std::ofstream(path.getUtf8(), std::ios::binary) << text;
}

enum Body { kBase64, kProse };

// Ours has the message in memory; theirs reads it from the file cache, and its start isn't counted.
void dkim(benchmark::State& state, bool signs, const char* canon, Body body) {
    const Folder folder;
    const XString selector("s"), domain("example.test"), path = folder.path("mail");
    // A base64 line of 76 characters and its line break takes 78 bytes and carries 57, so
    // 36,538,425 bytes of attachment make about 50 MB of mail, as much as the prose.
    body == kProse ? saveProse(path) : static_cast<void>(saveWithAttachment(kSize / 78 * 57, path));
    folder.run("openssl genrsa -out key 2048 && openssl pkey -in key -pubout -out public");
    ClsDkim object;
    object.put_DkimSelector(selector);
    object.put_DkimDomain(domain);
    object.put_DkimCanon(XString(canon));
    object.LoadDkimPkFile(folder.path("key"), XString());
    object.LoadPublicKeyFile(selector, domain, folder.path("public"));
    DataBuffer message, signedMessage;
    message.loadFileUtf8(path.getUtf8(), nullptr);
    // Verifying needs a signed message, so one is made before the timing starts.
    object.AddDkimSignature(message, signedMessage);

    std::vector<double> starts;
    for (int i = 0; i < 9; ++i) {
        const auto start = std::chrono::steady_clock::now();
        // The key file is tiny, so this takes about as long as starting the shell and openssl. The
        // median of nine runs keeps a single slow start from counting.
        folder.run("openssl dgst -sha256 key > digest");
        starts.push_back(seconds(std::chrono::steady_clock::now() - start));
    }
    const auto ours = [&] {
        return signs ? object.AddDkimSignature(message, signedMessage)
                     : object.VerifyDkimSignature(0, signedMessage, nullptr);
    };
    beside(
        state, ours, [&] { return folder.run("openssl dgst -sha256 mail > digest"); }, median(starts));
}
// With manual time the report uses the durations handed to the state, not that of the whole loop,
// in which the other side runs too.
#define TIMED ->Iterations(15)->UseManualTime()->Unit(benchmark::kMillisecond)
BENCHMARK_CAPTURE(dkim, verifyRelaxed, false, "relaxed", kBase64) TIMED;
BENCHMARK_CAPTURE(dkim, verifyRelaxedProse, false, "relaxed", kProse) TIMED;
BENCHMARK_CAPTURE(dkim, verifySimple, false, "simple", kBase64) TIMED;
BENCHMARK_CAPTURE(dkim, signRelaxed, true, "relaxed", kBase64) TIMED;
BENCHMARK_CAPTURE(dkim, signRelaxedProse, true, "relaxed", kProse) TIMED;

// From the file to decoded bodies. "saveMb" is the memory that writing it again takes.
void loadEml(benchmark::State& state) {
    const Folder folder;
    const XString path = folder.path("mail");
    saveWithAttachment(kSize, path);
    g_mime_init();
    // The size check makes a load count as successful only if the attachment came out at its full
    // length.
    const auto load = [&](ClsEmail& email) { return email.LoadEml(path) && email.GetAttachmentSize(0) == kSize; };
    beside(
        state, [&] { return load(*ClsRef<ClsEmail>(ClsEmail::createNewCls())); },
        [&] { return gmimeDecodes(g_mime_stream_fs_open(path.getUtf8(), O_RDONLY, 0, nullptr)); });

    const ClsRef<ClsEmail> email(ClsEmail::createNewCls());
    load(*email);
    // Freed pages go back to the system before the baseline is read, and the peak is reset after
    // it. Otherwise memory left from the timed loads would blur what saving takes.
    malloc_trim(0);
    const double before = memoryMb("VmRSS:");
    resetPeak();
    email->SaveEml(path);
    state.counters["saveMb"] = memoryMb("VmHWM:") - before;
}
BENCHMARK(loadEml) TIMED;

}  // namespace
