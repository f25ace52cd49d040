#undef _FORTIFY_SOURCE  // it defines some of these functions itself
#include "api/members/Fence.h"

#include <arpa/inet.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <netdb.h>
#include <resolv.h>
#include <sys/stat.h>
#include <sys/time.h>
#include <unistd.h>

#include <cstdarg>
#include <cstring>
#include <filesystem>
#include <mutex>
#include <utility>

namespace {

namespace fs = std::filesystem;

char home[4096];
std::mutex lock;
std::string trespass;

bool mayChange(const char* path, int dir = AT_FDCWD) {
    if (!*home || !path || !*path) return true;
    std::error_code ignored;
    const fs::path base =
        dir == AT_FDCWD ? fs::current_path(ignored) : fs::read_symlink("/proc/self/fd/" + std::to_string(dir), ignored);
    const std::string whole = (base / path).lexically_normal();
    if (whole.rfind(home, 0) == 0 || whole == "/dev/null") return true;
    const std::lock_guard<std::mutex> held(lock);
    trespass = whole;
    errno = EACCES;
    return false;
}

// To make what is there already changes nothing.
bool mayMake(const char* path, int dir = AT_FDCWD) {
    return faccessat(dir, path, F_OK, 0) == 0 || mayChange(path, dir);
}

bool isLoopback(const sockaddr* address) {
    if (address->sa_family == AF_INET)
        return ntohl(reinterpret_cast<const sockaddr_in*>(address)->sin_addr.s_addr) >> 24 == IN_LOOPBACKNET;
    return address->sa_family != AF_INET6 ||
           IN6_IS_ADDR_LOOPBACK(&reinterpret_cast<const sockaddr_in6*>(address)->sin6_addr);
}

bool takesMode(int flags) { return (flags & O_CREAT) || (flags & O_TMPFILE) == O_TMPFILE; }

}  // namespace

void Fence::raise(const std::string& folder) {
    fs::current_path(folder);
    setenv("TMPDIR", folder.c_str(), 1);
    snprintf(home, sizeof home, "%s", fs::current_path().c_str());
}

std::string Fence::takeTrespass() {
    const std::lock_guard<std::mutex> held(lock);
    return std::exchange(trespass, "");
}

#define REAL(name) reinterpret_cast<decltype(&name)>(dlsym(RTLD_NEXT, #name))
#pragma GCC visibility push(default)
extern "C" {

int connect(int socket, const sockaddr* address, socklen_t size) {
    if (isLoopback(address)) return REAL(connect)(socket, address, size);
    errno = ENETUNREACH;
    return -1;
}

int getaddrinfo(const char* host, const char* service, const addrinfo* hints, addrinfo** result) {
    addrinfo numeric = hints ? *hints : addrinfo{};
    numeric.ai_flags |= AI_NUMERICHOST;
    if (host && strcmp(host, "loopback.test") == 0) host = "127.0.0.1";
    return REAL(getaddrinfo)(host, service, &numeric, result);
}

int res_query(const char*, int, int, unsigned char*, int) noexcept {
    h_errno = HOST_NOT_FOUND;
    return -1;
}

int openat(int dir, const char* path, int flags, ...) {
    va_list more;
    va_start(more, flags);
    const mode_t mode = takesMode(flags) ? va_arg(more, mode_t) : 0;
    va_end(more);
    return (flags & (O_ACCMODE | O_CREAT)) == O_RDONLY || mayChange(path, dir) ? REAL(openat)(dir, path, flags, mode)
                                                                               : -1;
}

int open(const char* path, int flags, ...) {
    va_list more;
    va_start(more, flags);
    const mode_t mode = takesMode(flags) ? va_arg(more, mode_t) : 0;
    va_end(more);
    return openat(AT_FDCWD, path, flags, mode);
}

FILE* fopen(const char* path, const char* mode) {
    return !strpbrk(mode, "wa+") || mayChange(path) ? REAL(fopen)(path, mode) : nullptr;
}

int mkstemp(char* path) { return mayChange(path) ? REAL(mkstemp)(path) : -1; }
int mkdir(const char* path, mode_t mode) noexcept { return mayMake(path) ? REAL(mkdir)(path, mode) : -1; }
int mkdirat(int dir, const char* path, mode_t mode) noexcept {
    return mayMake(path, dir) ? REAL(mkdirat)(dir, path, mode) : -1;
}
int remove(const char* path) noexcept { return mayChange(path) ? REAL(remove)(path) : -1; }
int rmdir(const char* path) noexcept { return mayChange(path) ? REAL(rmdir)(path) : -1; }
int unlink(const char* path) noexcept { return mayChange(path) ? REAL(unlink)(path) : -1; }
int unlinkat(int dir, const char* path, int flags) noexcept {
    return mayChange(path, dir) ? REAL(unlinkat)(dir, path, flags) : -1;
}
int rename(const char* from, const char* to) noexcept {
    return mayChange(from) && mayChange(to) ? REAL(rename)(from, to) : -1;
}
int renameat(int fromDir, const char* from, int toDir, const char* to) noexcept {
    return mayChange(from, fromDir) && mayChange(to, toDir) ? REAL(renameat)(fromDir, from, toDir, to) : -1;
}
int symlink(const char* target, const char* path) noexcept {
    return mayChange(path) ? REAL(symlink)(target, path) : -1;
}
int chmod(const char* path, mode_t mode) noexcept { return mayChange(path) ? REAL(chmod)(path, mode) : -1; }
int utimes(const char* path, const timeval* times) noexcept { return mayChange(path) ? REAL(utimes)(path, times) : -1; }
}
#pragma GCC visibility pop
