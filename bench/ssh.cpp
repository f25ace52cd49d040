// SFTP, SCP and the tunnel beside OpenSSH's programs, against the same server and with the same cipher. Both sides
// connect and log in each time.
#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

#include "Beside.h"
#include "core/base/ClsRef.h"
#include "core/log/LogNull.h"
#include "net/tcp/ZelvaneSocket.h"
#include "peers/ScriptedServer.h"
#include "peers/SshServer.h"
#include "ssh/client/ClsSsh.h"
#include "ssh/keys/ClsSshKey.h"
#include "ssh/scp/ClsScp.h"
#include "ssh/sftp/ClsSFtp.h"
#include "ssh/tunnel/ClsSshTunnel.h"
#include "support/Command.h"

namespace {

// Times file transfer by SFTP and SCP and a SOCKS tunnel against the OpenSSH programs, with one
// local server for both. Setup makes the key, authorizes it, writes equal files at both ends and
// then starts the server, so it has to exist before a login. SFTP runs directly or through a relay
// that delays both directions. The transfer benchmarks log in on each pass, while the tunnel is
// opened once and then serves a hundred clients at a time.
struct Setup {
    explicit Setup(size_t fileSize) {
        XString text;
        key->GenerateEd25519Key();
        key->ToOpenSshPublicKey(text);
        server.authorize(text.getUtf8());
        key->ToOpenSshPrivateKey(false, text);
        key->SaveText(text, XString(local.path("key").c_str()));
        local.write("file", std::string(fileSize, 'x'));
        server.write("file", std::string(fileSize, 'x'));
        // One fixed cipher and key exchange, so that both sides do the same cryptographic work.
        server.start("KexAlgorithms curve25519-sha256\nCiphers aes128-gcm@openssh.com\n");
    }

    template <typename Object>
    ClsRef<Object> logIn(int port) const {
        ClsRef<Object> object(Object::createNewCls());
        object->Connect(XString("127.0.0.1"), port, nullptr);
        object->AuthenticatePk(XString(SshServer::kUser), *key, nullptr);
        return object;
    }
    std::string options(int port) const {
        // The server's host key is not known beforehand, so it is accepted without a question and
        // not remembered; -F none shuts out the user's own settings. The port goes by -o because
        // ssh and scp have different letters for it.
        return " -q -F none -i " + local.path("key") +
               " -o StrictHostKeyChecking=no -o UserKnownHostsFile=/dev/null -o User=" + SshServer::kUser +
               " -o Port=" + std::to_string(port) + " ";
    }
    bool copyBy(const std::string& program, int port, bool uploads) const {
        return runCommand(
                   program + options(port) +
                   (uploads ? local.path("file") + " 127.0.0.1:copy" : "127.0.0.1:file " + local.path("copy"))) == 0;
    }
    void removeCopies() const { runCommand("rm -f " + local.path("copy") + " " + server.home("copy")); }

    SshServer server;
    const TempDir local;
    const ClsRef<ClsSshKey> key{ClsSshKey::createNewCls()};
    // Built from local, so they have to be declared after it.
    const XString file{"file"}, copy{"copy"}, localFile{local.path("file").c_str()},
        localCopy{local.path("copy").c_str()};
};

// Delays the bytes without slowing them: each piece gets its own due time when read, and a second
// thread sends it then. With 20 ms, pieces read at 0 and 1 ms leave at 20 and 21, where sleeping
// in one loop would send the second at 40. An empty piece marks the end and is queued like the
// others, so the end is passed on after all data.
void passOnLate(Conversation& from, Conversation& to, int delayMs) {
    std::mutex lock;
    std::condition_variable changed;
    std::deque<std::pair<std::chrono::steady_clock::time_point, std::string>> underWay;
    std::thread sender([&] {
        for (;;) {
            std::unique_lock<std::mutex> held(lock);
            changed.wait(held, [&] { return !underWay.empty(); });
            const auto [due, bytes] = std::move(underWay.front());
            underWay.pop_front();
            // Released before the sleep, or the reader could not queue more meanwhile.
            held.unlock();
            std::this_thread::sleep_until(due);
            if (bytes.empty()) return to.endSending();
            to.send(bytes);
        }
    });
    // Notifying in the loop's last part happens after the body has released the lock, and also
    // after the final empty piece.
    for (bool goesOn = true; goesOn; changed.notify_one()) {
        std::string bytes = from.readSome();
        goesOn = !bytes.empty();
        const std::lock_guard<std::mutex> held(lock);
        underWay.emplace_back(std::chrono::steady_clock::now() + std::chrono::milliseconds(delayMs), std::move(bytes));
    }
    sender.join();
}

// The arguments: whether it uploads, and the milliseconds of a round trip.
void sftp(benchmark::State& state) {
    const bool uploads = state.range(0);
    // A round trip of 40 ms is 20 ms each way.
    const int delayMs = static_cast<int>(state.range(1)) / 2;
    const Setup s(delayMs ? 48 << 20 : 256 << 20);
    const ScriptedServer relay([&](Conversation& client) {
        const auto server = Conversation::connectTo(s.server.port());
        std::thread back([&] { passOnLate(*server, client, delayMs); });
        passOnLate(client, *server, delayMs);
        back.join();
    });
    const int port = delayMs ? relay.port() : s.server.port();
    const auto ours = [&] {
        const auto sftp = s.logIn<ClsSFtp>(port);
        return sftp->InitializeSftp(nullptr) && (uploads ? sftp->UploadFileByName(s.copy, s.localFile, nullptr)
                                                         : sftp->DownloadFileByName(s.file, s.localCopy, nullptr));
    };
    // scp -s speaks SFTP, where the benchmark below uses -O for the old protocol.
    beside(
        state, ours, [&] { return s.copyBy("scp -s", port, uploads); }, 0, [&] { s.removeCopies(); });
}
BENCHMARK(sftp)->ArgsProduct({{0, 1}, {0, 40}})->UseManualTime()->Iterations(5)->Unit(benchmark::kMillisecond);

void scp(benchmark::State& state) {
    const bool uploads = state.range(0);
    const Setup s(256 << 20);
    const auto ours = [&] {
        const ClsRef<ClsScp> scp(ClsScp::createNewCls());
        // The temporary from logIn lives to the end of the whole return expression, so it outlasts
        // the transfer.
        return scp->UseSsh(*s.logIn<ClsSsh>(s.server.port())) &&
               (uploads ? scp->UploadFile(s.localFile, s.copy, nullptr)
                        : scp->DownloadFile(s.file, s.localCopy, nullptr));
    };
    beside(
        state, ours, [&] { return s.copyBy("scp -O", s.server.port(), uploads); }, 0, [&] { s.removeCopies(); });
}
BENCHMARK(scp)->Arg(0)->Arg(1)->UseManualTime()->Iterations(5)->Unit(benchmark::kMillisecond);

// Two megabytes, by SOCKS 4.
bool fetch(int proxyPort, int port) {
    const char request[] = {4, 1, static_cast<char>(port >> 8), static_cast<char>(port), 127, 0, 0, 1, 0};
    ZelvaneSocket socket;
    SocketParams params(nullptr);
    LogNull log;
    char buffer[65536];
    unsigned int n = 0, total = 0;
    if (!socket.connectSocket("127.0.0.1", proxyPort, _clsTcp(), params, log) ||
        !socket.sockSend(request, sizeof request, 0, false, 0, n, log, params))
        return false;
    while (socket.sockRecv_nb(buffer, n = sizeof buffer, false, 0, params, log)) total += n;
    // The proxy's reply of 8 bytes comes before the page, so a full fetch is 2,097,160 bytes and
    // the sum must exceed the page alone.
    return total > (2 << 20);
}

bool aHundredClients(int proxyPort, int port) {
    std::atomic<int> numServed{0};
    std::vector<std::thread> threads;
    for (int i = 0; i < 100; ++i) threads.emplace_back([&] { numServed += fetch(proxyPort, port); });
    for (std::thread& thread : threads) thread.join();
    return numServed == 100;
}

void tunnel(benchmark::State& state) {
    const Setup s(0);
    const std::string page(2 << 20, 'x');
    const ScriptedServer destination([&](Conversation& c) { c.send(page); });
    const auto ours = s.logIn<ClsSshTunnel>(s.server.port());
    ours->put_DynamicPortForwarding(true);
    ours->BeginAccepting(0, nullptr);
    PeerServer theirs;
    theirs.start("exec ssh -N -D 127.0.0.1:{port}" + s.options(s.server.port()) + "127.0.0.1");
    beside(
        state, [&] { return aHundredClients(ours->get_ListenPort(), destination.port()); },
        [&] { return aHundredClients(theirs.port(), destination.port()); });
}
BENCHMARK(tunnel)->UseManualTime()->Iterations(5)->Unit(benchmark::kMillisecond);

}  // namespace
