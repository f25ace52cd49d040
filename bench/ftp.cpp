// A file of 1 GB beside curl, and 1,000 small ones beside lftp, against the same vsftpd. Both sides connect and log in
// each time, and have TLS 1.2 where there is TLS. TMPDIR=/dev/shm keeps the disk out of it.

#include "Beside.h"
#include "core/base/ClsRef.h"
#include "ftp/object/ClsFtp2.h"
#include "Memory.h"
#include "peers/FtpServer.h"
#include "support/Command.h"

namespace {

using std::string;

// FTP transfers are timed in both directions, with and without TLS: one large file against curl, a
// tree of small ones against lftp. Setup starts a server and keeps a local folder, and from and to
// swap the two sides by direction, so the benchmarks prepare and clean up with the same commands
// either way. Every turn on our side calls logIn for a new connection, as the command does on the
// other. ways registers the combinations in the order in which Setup reads them.
struct Setup {
    explicit Setup(const benchmark::State& state) : uploads(state.range(0)), tls(state.range(1)) {
        server.startVsftpd();
    }

    // Returned by value, so in `s.logIn(".")->PutFile(...)` the connection's object lives until
    // the transfer has returned.
    ClsRef<ClsFtp2> logIn(const char* dir) const {
        ClsRef<ClsFtp2> ftp(ClsFtp2::createNewCls());
        ftp->put_Hostname(XString("127.0.0.1"));
        ftp->put_Port(server.port());
        ftp->put_AuthTls(tls);
        // The certificate goes unchecked on both sides: curl has -k and lftp a setting for it.
        ftp->put_RequireSslCertVerify(false);
        ftp->Connect(nullptr);
        ftp->ChangeRemoteDir(XString(dir), nullptr);
        return ftp;
    }
    // On an upload from("file") is a local path, on a download a path in the server's folder. Both
    // are on this machine, so plain shell commands reach them.
    string from(const string& name) const { return uploads ? local.path(name) : server.served(name); }
    string to(const string& name) const { return uploads ? server.served(name) : local.path(name); }

    const bool uploads, tls;
    FtpServer server;
    const TempDir local;
};

void LargeFile(benchmark::State& state) {
    const Setup s(state);
    runCommand("head -c 1000000000 /dev/zero > " + s.from("file"));
    const XString file(s.from("file").c_str()), ours(s.to("ours").c_str());
    // The leading space separates the address from the argument before it.
    const string url = " ftp://" + s.server.address() + "/";
    const string curl = string("curl -s --noproxy '*'") + (s.tls ? " --ssl-reqd -k --tls-max 1.2" : "") +
                        (s.uploads ? " -T " + s.from("file") + url + "theirs" : " -o " + s.to("theirs") + url + "file");
    // Comes after the file is made, so that the peak covers the transfers. VmHWM is this process's
    // own, so curl's memory is not in it.
    resetPeak();
    beside(
        state,
        [&] {
            return s.uploads ? s.logIn(".")->PutFile(file, XString("ours"), nullptr)
                             : s.logIn(".")->GetFile(XString("file"), ours, nullptr);
        },
        [&] { return runCommand(curl) == 0; }, 0, [&] { runCommand("rm " + s.to("ours") + " " + s.to("theirs")); });
    state.counters["peak_MB"] = memoryMb("VmHWM:");
}

void SmallFiles(benchmark::State& state) {
    const Setup s(state);
    // Leaves both target folders present but empty, so each transfer has everything to send.
    // "ours" must exist, since logIn changes into it on uploads.
    const auto empty = [&] { runCommand("cd " + s.to("") + " && rm -rf ours theirs && mkdir ours theirs"); };
    // 2,000,000 bytes in pieces of 2000 make 1000 files. Three letters give 17,576 names, where
    // two would give only 676.
    runCommand("cd " + s.from("") + " && mkdir tree && head -c 2000000 /dev/zero | split -a 3 -b 2000 - tree/");
    empty();
    const XString localDir(s.local.path(s.uploads ? "tree" : "ours").c_str());
    // -R turns mirror round, from local to remote. Both endings of the command close the quote
    // opened after -c, and switching off TLS 1.3 keeps to the version that curl is limited to.
    const string lftp =
        string("lftp --norc -c 'set ssl:verify-certificate no; set ssl:priority NORMAL:-VERS-TLS1.3; ") +
        (s.tls ? "set ftp:ssl-force yes; set ftp:ssl-protect-data yes; " : "set ftp:ssl-allow no; ") +
        "open -u anonymous,x " + s.server.address() + "; mirror --no-perms " +
        (s.uploads ? "-R " + s.from("tree") + " theirs'" : "tree " + s.to("theirs") + "'");
    beside(
        state,
        [&] {
            return s.uploads ? s.logIn("ours")->PutTree(localDir, nullptr)
                             : s.logIn("tree")->DownloadTree(localDir, nullptr);
        },
        [&] { return runCommand(lftp) == 0; }, 0, empty);
}

void ways(benchmark::internal::Benchmark* b) {
    b->ArgNames({"upload", "tls"})->ArgsProduct({{0, 1}, {0, 1}});
    b->UseManualTime()->Iterations(5)->Unit(benchmark::kMillisecond);
}
BENCHMARK(LargeFile)->Apply(ways);
BENCHMARK(SmallFiles)->Apply(ways);

}  // namespace
