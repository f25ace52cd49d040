/*
 * Claims loopback ports, moves bytes over TCP sockets and runs shell commands that can be killed
 * with all that they started, by Linux calls. A claim is a bound abstract socket name, so it holds
 * between test programs and lasts as long as its handle. spawn starts two shells in separate
 * process groups: the command, and a guard that kills the command's group when this program's end
 * of its input closes. hasEnded only looks; terminate reaps the whole group, then the guard, and
 * empties the Process.
 */
#include <arpa/inet.h>
#include <fcntl.h>
#include <grp.h>
#include <netinet/tcp.h>
#include <pwd.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <fstream>
#include <random>

#include "peers/PeerSystem.h"

namespace PeerSystem {
namespace {

// Keeps the count of one call within an int, to which uninterrupted casts it.
constexpr size_t kMostPerCall = 1 << 20;

sockaddr_in loopback(int port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    return address;
}

// A failed socket call needs no check: bind and close then fail on -1, and the answer is -1 as
// well.
template <class Address>
int boundSocket(int family, const Address& address) {
    const int s = socket(family, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (bind(s, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0) return s;
    close(s);
    return -1;
}

// Passes -1 through, so acceptFrom may hand on a failed accept. Without the delay, single small
// sends leave at once.
int withoutDelay(int s) {
    const int on = 1;
    setsockopt(s, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    return s;
}

template <class Call>
int uninterrupted(Call call) {
    for (;;) {
        const int result = static_cast<int>(call());
        if (result >= 0 || errno != EINTR) return result;
    }
}

// Starts a shell in a process group of its own.
int startShell(const std::string& command, const char* folder, const char* outputFile, const Account* as, int* input) {
    int ends[2];
    // Close-on-exec matters for our end: a copy in another program would keep the guard's input
    // open after we have ended.
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) return -1;
    const pid_t id = fork();
    if (id == 0) {
        setpgid(0, 0);
        dup2(ends[1], STDIN_FILENO);
        // Opened before the change of folder and user, so a relative path counts from our folder,
        // and the account needs no right to create the file.
        dup2(open(outputFile, O_WRONLY | O_CREAT | O_APPEND, 0644), STDOUT_FILENO);
        dup2(STDOUT_FILENO, STDERR_FILENO);
        closefrom(STDERR_FILENO + 1);
        signal(SIGPIPE, SIG_DFL);
        // The user goes last: once root is given up, the groups can't be changed any more.
        const bool ready =
            chdir(folder) == 0 && (!as || (setgroups(0, nullptr) == 0 && setgid(as->gid) == 0 && setuid(as->uid) == 0));
        if (ready) execl("/bin/sh", "sh", "-c", command.c_str(), nullptr);
        _exit(127);
    }
    // The child does the same. Whichever runs first, the group exists before anybody signals it.
    if (id > 0) setpgid(id, id);
    close(ends[1]);
    *input = ends[0];
    return id;
}

}  // namespace

int claimPort(int* claim) {
    // Below the ports that the system hands to outgoing connections. The claim is a name in the abstract socket
    // space, which goes with its holder.
    constexpr int kFirst = 12000, kCount = 20000;
    std::random_device random;
    for (int tries = 0; tries < kCount; ++tries) {
        // Gives 12000 to 31999: a draw of 45678 leaves 5678, hence port 17678.
        const int port = kFirst + static_cast<int>(random() % kCount);
        sockaddr_un name{};
        name.sun_family = AF_UNIX;
        // Skipping the first byte leaves it zero, which is what makes the name abstract; no file
        // appears.
        snprintf(name.sun_path + 1, sizeof name.sun_path - 1, "zvtest-port-%d", port);
        *claim = boundSocket(AF_UNIX, name);
        if (*claim < 0) continue;
        // The claim only keeps out those who claim as well. The probe finds other users of the
        // port, and is closed at once so that the server can bind.
        const int probe = boundSocket(AF_INET, loopback(port));
        closeHandle(probe);
        if (probe >= 0) return port;
        close(*claim);
    }
    *claim = -1;
    return 0;
}

bool isListenedOn(int port) {
    constexpr unsigned kListening = 0x0A;
    for (const char* path : {"/proc/net/tcp", "/proc/net/tcp6"}) {
        std::ifstream table(path);
        for (std::string line; std::getline(table, line);) {
            unsigned localPort, state;
            // A line with "0100007F:2EE0 00000000:0000 0A" gives port 0x2EE0 = 12000 and state
            // 0x0A. The address is skipped, so a listener on any address counts; the heading
            // doesn't parse and is passed over.
            if (sscanf(line.c_str(), " %*d: %*[0-9A-F]:%x %*s %x", &localPort, &state) != 2) continue;
            if (state != kListening) break;  // the listeners come first
            if (static_cast<int>(localPort) == port) return true;
        }
    }
    return false;
}

int listenOnLoopback(int* port) {
    sockaddr_in address = loopback(0);
    const int s = boundSocket(AF_INET, address);
    socklen_t size = sizeof address;
    listen(s, SOMAXCONN);
    getsockname(s, reinterpret_cast<sockaddr*>(&address), &size);
    *port = ntohs(address.sin_port);
    return s;
}

int connectToLoopback(int port) {
    const int s = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const sockaddr_in address = loopback(port);
    if (connect(s, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0) return withoutDelay(s);
    close(s);
    return -1;
}

int acceptFrom(int listener) {
    return withoutDelay(uninterrupted([=] { return accept4(listener, nullptr, nullptr, SOCK_CLOEXEC); }));
}

int sendSome(int socket, const char* bytes, size_t size) {
    // Without MSG_NOSIGNAL, sending to a closed connection would end the test program by SIGPIPE
    // instead of answering -1.
    return uninterrupted([=] { return send(socket, bytes, std::min(size, kMostPerCall), MSG_NOSIGNAL); });
}

int receiveSome(int socket, char* bytes, size_t size) {
    return uninterrupted([=] { return recv(socket, bytes, std::min(size, kMostPerCall), 0); });
}

void endSending(int socket) { shutdown(socket, SHUT_WR); }

// Leaves the handle open, so that its number can't pass to another socket while a thread still
// waits on it.
void interrupt(int socket) { shutdown(socket, SHUT_RDWR); }

void resetOnClose(int socket) {
    const linger atOnce{1, 0};
    setsockopt(socket, SOL_SOCKET, SO_LINGER, &atOnce, sizeof atOnce);
}

void closeHandle(int handle) {
    if (handle >= 0) close(handle);
}

// For process 4321 the guard runs "read never; kill -KILL -4321". Nothing is written to its input,
// so the read lasts until our end closes. If the first shell can't be started, the id stays -1,
// which hasEnded takes as ended and terminate ignores.
Process spawn(const std::string& command, const std::string& folder, const std::string& outputFile, bool unprivileged) {
    prctl(PR_SET_CHILD_SUBREAPER, 1);  // the shell's orphans become ours, so that we can wait for them
    const Account account = unprivilegedAccount();
    Process process;
    process.id = startShell(command, folder.c_str(), outputFile.c_str(), unprivileged && isRoot() ? &account : nullptr,
                            &process.input);
    if (process.id < 0) return process;
    // The guard's input ends when this program does.
    process.guardId = startShell("read never; kill -KILL -" + std::to_string(process.id), "/", "/dev/null", nullptr,
                                 &process.guardInput);
    return process;
}

bool hasEnded(const Process& process) {
    // WNOWAIT leaves the ended shell unreaped, which keeps its id, and so the group's, from being
    // given to others before terminate. A si_pid of 0 means that it still runs.
    siginfo_t info{};
    return process.id < 0 || waitid(P_PID, process.id, &info, WEXITED | WNOHANG | WNOWAIT) != 0 || info.si_pid != 0;
}

void terminate(Process* process) {
    if (process->id < 0) return;
    constexpr int kGraceMs = 300;
    kill(-process->id, SIGTERM);
    // A positive result is one reaped process, 0 means that some still run, and -1 that the group
    // has no children of ours left. From the 300th 0 on, SIGKILL is repeated each millisecond,
    // which also catches processes forked in between.
    for (int waitedMs = 0, ended; (ended = waitpid(-process->id, nullptr, WNOHANG)) >= 0;) {
        if (ended > 0) continue;
        if (++waitedMs >= kGraceMs) kill(-process->id, SIGKILL);
        usleep(1000);
    }
    // The guard dies before its input is closed. Otherwise it would wake and kill a group number
    // that is free by now and may belong to others.
    if (process->guardId > 0) {
        kill(process->guardId, SIGKILL);
        waitpid(process->guardId, nullptr, 0);
    }
    closeHandle(process->input);
    closeHandle(process->guardInput);
    *process = Process();
}

Account unprivilegedAccount() {
    // Looked up once and copied, since the library may overwrite its records at the next lookup.
    // Without an entry for the user, the names are empty and the ids are our own.
    static const Account account = [] {
        const passwd* user = isRoot() ? getpwnam("nobody") : getpwuid(geteuid());
        if (!user) return Account{"", "", static_cast<int>(geteuid()), static_cast<int>(getegid())};
        const group* itsGroup = getgrgid(user->pw_gid);
        return Account{user->pw_name, itsGroup ? itsGroup->gr_name : "", static_cast<int>(user->pw_uid),
                       static_cast<int>(user->pw_gid)};
    }();
    return account;
}

bool isRoot() { return geteuid() == 0; }

}  // namespace PeerSystem
