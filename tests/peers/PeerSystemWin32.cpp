// Servers inside the test work here, too. A test that asks for a program of Linux is skipped at that point.
#include <winsock2.h>

#include <algorithm>
#include <cstdint>
#include <mutex>
#include <set>

#include "peers/PeerSystem.h"
#include "support/Skip.h"

namespace PeerSystem {
namespace {

constexpr size_t kMostPerCall = 1 << 20;

sockaddr_in loopback(int port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    return address;
}

int newSocket() {
    WSADATA data;
    static const int started = WSAStartup(MAKEWORD(2, 2), &data);
    return started == 0 ? static_cast<int>(socket(AF_INET, SOCK_STREAM, 0)) : -1;
}

int boundSocket(int* port) {
    sockaddr_in address = loopback(0);
    int size = sizeof address;
    const int s = newSocket();
    bind(s, reinterpret_cast<const sockaddr*>(&address), size);
    getsockname(s, reinterpret_cast<sockaddr*>(&address), &size);
    *port = ntohs(address.sin_port);
    return s;
}

int withoutDelay(int s) {
    const BOOL on = TRUE;
    setsockopt(s, IPPROTO_TCP, TCP_NODELAY, reinterpret_cast<const char*>(&on), sizeof on);
    return s;
}

// A shutdown wakes nobody here, so those who wait look into this list now and then.
std::mutex lock;
std::set<int> interrupted;

bool waitFor(int socket, short event) {
    constexpr int kSliceMs = 10;
    for (;;) {
        WSAPOLLFD wanted{static_cast<SOCKET>(socket), event, 0};
        if (socket < 0 || WSAPoll(&wanted, 1, kSliceMs) != 0) return true;
        const std::lock_guard<std::mutex> guard(lock);
        if (interrupted.count(socket)) return false;
    }
}

}  // namespace

// The port stays bound: connections to it are refused, and that is all that it can be needed for here.
int claimPort(int* claim) {
    int port = 0;
    *claim = boundSocket(&port);
    return port;
}

bool isListenedOn(int) { skipTest("Needs the tables of Linux."); }

int listenOnLoopback(int* port) {
    const int s = boundSocket(port);
    listen(s, SOMAXCONN);
    return s;
}

int connectToLoopback(int port) {
    const int s = newSocket();
    const sockaddr_in address = loopback(port);
    if (connect(s, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0) return withoutDelay(s);
    closesocket(s);
    return -1;
}

int acceptFrom(int listener) {
    return waitFor(listener, POLLRDNORM) ? withoutDelay(static_cast<int>(accept(listener, nullptr, nullptr))) : -1;
}

int sendSome(int socket, const char* bytes, size_t size) {
    constexpr size_t kWithoutWaiting = 4096;  // a larger send returns only when all is gone
    return waitFor(socket, POLLWRNORM) ? send(socket, bytes, static_cast<int>(std::min(size, kWithoutWaiting)), 0) : -1;
}

int receiveSome(int socket, char* bytes, size_t size) {
    return waitFor(socket, POLLRDNORM) ? recv(socket, bytes, static_cast<int>(std::min(size, kMostPerCall)), 0) : -1;
}

void endSending(int socket) { shutdown(socket, SD_SEND); }

void interrupt(int socket) {
    endSending(socket);
    const std::lock_guard<std::mutex> guard(lock);
    interrupted.insert(socket);
}

void resetOnClose(int socket) {
    const linger atOnce{1, 0};
    setsockopt(socket, SOL_SOCKET, SO_LINGER, reinterpret_cast<const char*>(&atOnce), sizeof atOnce);
}

void closeHandle(int handle) {
    if (handle < 0) return;
    const std::lock_guard<std::mutex> guard(lock);
    interrupted.erase(handle);
    closesocket(handle);
}

Process spawn(const std::string&, const std::string&, const std::string&, bool) {
    skipTest("Needs a server of Linux.");
}
bool hasEnded(const Process&) { return true; }
void terminate(Process*) {}

Account unprivilegedAccount() { return {}; }
bool isRoot() { return false; }

}  // namespace PeerSystem
