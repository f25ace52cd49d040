/*
 * Wraps the socket and resolver calls of a POSIX system. Failures come back as NetError: errno
 * goes through errorOf, often by way of outcome or counted, and transfers and accept are repeated
 * by uninterrupted after a signal. Sockets are non-blocking from the start, so callers pair the
 * transfers with wait, and after a pending connect they ask pendingError. The MX and TXT lookups
 * share one helper, which fetches the raw answer and has DnsResponse take it apart.
 */
#include <arpa/nameser.h>
#include <dlfcn.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <resolv.h>
#include <signal.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <memory>
#include <new>

#include "core/containers/ScoredStrings.h"
#include "core/log/LogContextExitor.h"
#include "net/dns/DnsResponse.h"
#include "net/system/NetSystem.h"
#include "net/system/SocketAddress.h"

static int descriptor(NetHandle handle) { return static_cast<int>(handle); }

static NetError errorOf(int number) {
    switch (number) {
        case 0:
            return {};
        case EAGAIN:
            return {NetError::kWouldBlock, number};
        case EINPROGRESS:
            return {NetError::kInProgress, number};
        case ECONNRESET:
            return {NetError::kReset, number};
        case ECONNABORTED:
            return {NetError::kAborted, number};
        case EADDRINUSE:
            return {NetError::kAddressInUse, number};
        default:
            return {NetError::kOther, number};
    }
}

// Reads errno, so nothing that may change it can come between the system call and this.
static NetError outcome(ssize_t result) { return result < 0 ? errorOf(errno) : NetError{}; }

template <typename Call>
static ssize_t uninterrupted(Call call) {
    ssize_t result = call();
    while (result < 0 && errno == EINTR) result = call();
    return result;
}

static NetError counted(ssize_t result, unsigned int& n) {
    n = result > 0 ? static_cast<unsigned int>(result) : 0;
    return outcome(result);
}

bool NetSystem::start(LogBase&) { return true; }

void NetSystem::appendErrorText(const NetError& error, StringBuffer& out) {
    char room[200];
    out.append(strerror_r(error.number, room, sizeof room));
}

NetError NetSystem::open(NetAddress::Family family, Type type, NetHandle& handle) {
    const int kind = type == kStream ? SOCK_STREAM : SOCK_DGRAM;
    // Both flags are set as the socket is made. With a separate fcntl, another thread could start
    // a child process in between, which would inherit the socket. On failure `handle` is -1, the
    // same as kNoNetHandle.
    handle = socket(systemFamily(family), kind | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    if (handle < 0) return errorOf(errno);
    const int off = 0;
    // Has to come before bind. Whether a fresh IPv6 socket takes IPv4 as well depends on a system
    // setting.
    if (family == NetAddress::kIpv6) setsockopt(descriptor(handle), IPPROTO_IPV6, IPV6_V6ONLY, &off, sizeof off);
    return {};
}

// Not repeated after an interruption: Linux has released the descriptor by then, and a second
// close could hit one that another thread has just been given.
NetError NetSystem::close(NetHandle handle) { return outcome(::close(descriptor(handle))); }

NetError NetSystem::shutdown(NetHandle handle, Shutdown how) {
    return outcome(::shutdown(descriptor(handle), how == kSending ? SHUT_WR : SHUT_RDWR));
}

NetError NetSystem::bind(NetHandle handle, const NetAddress& address) {
    const SocketAddress local(address);
    return outcome(::bind(descriptor(handle), &local.any, local.size));
}

NetError NetSystem::listen(NetHandle handle, int backlog) { return outcome(::listen(descriptor(handle), backlog)); }

NetError NetSystem::accept(NetHandle listener, NetHandle& accepted) {
    accepted =
        uninterrupted([&] { return accept4(descriptor(listener), nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC); });
    if (accepted >= 0) return {};
    // These two concern one client that is gone, not the listener. As EAGAIN they let the caller
    // simply wait for the next one.
    return errorOf(errno == ECONNABORTED || errno == EPROTO ? EAGAIN : errno);
}

NetError NetSystem::connect(NetHandle handle, const NetAddress& address) {
    const SocketAddress peer(address);
    if (::connect(descriptor(handle), &peer.any, peer.size) == 0) return {};
    // An interrupted connect goes on in the background, and a repeated call would fail with
    // EALREADY. So it is reported as pending, like others that take time.
    return errorOf(errno == EINTR ? EINPROGRESS : errno);
}

NetError NetSystem::pendingError(NetHandle handle) {
    int number = 0;
    socklen_t size = sizeof number;
    // Reading SO_ERROR also clears it, so a second call would find no error. When getsockopt
    // itself fails, its errno is reported instead.
    return errorOf(getsockopt(descriptor(handle), SOL_SOCKET, SO_ERROR, &number, &size) == 0 ? number : errno);
}

NetError NetSystem::send(NetHandle handle, const void* data, unsigned int n, unsigned int& sent) {
    // Without MSG_NOSIGNAL, sending to a peer that has closed could raise SIGPIPE, which ends the
    // process by default. `sent` may be less than `n`, as the socket takes only what fits its
    // buffer.
    return counted(uninterrupted([&] { return ::send(descriptor(handle), data, n, MSG_NOSIGNAL); }), sent);
}

NetError NetSystem::receive(NetHandle handle, void* buffer, unsigned int most, unsigned int& got) {
    return counted(uninterrupted([&] { return recv(descriptor(handle), buffer, most, 0); }), got);
}

NetError NetSystem::peek(NetHandle handle, void* buffer, unsigned int most, unsigned int& got) {
    return counted(uninterrupted([&] { return recv(descriptor(handle), buffer, most, MSG_PEEK); }), got);
}

bool NetSystem::hasUnconfirmed(NetHandle handle) {
    int n = 0;
    // The count covers bytes of the send queue that are unsent or unacknowledged. If the system
    // can't tell, the answer is false.
    return ioctl(descriptor(handle), TIOCOUTQ, &n) == 0 && n > 0;
}

NetError NetSystem::sendDatagram(NetHandle handle, const void* data, unsigned int n, const NetAddress& to) {
    const SocketAddress peer(to);
    return outcome(
        uninterrupted([&] { return sendto(descriptor(handle), data, n, MSG_NOSIGNAL, &peer.any, peer.size); }));
}

NetError NetSystem::wait(NetWaitEntry* entries, unsigned int count, Readiness what, unsigned int ms, int& numReady) {
    numReady = 0;
    pollfd one;
    const std::unique_ptr<pollfd[]> many(count > 1 ? new (std::nothrow) pollfd[count] : nullptr);
    // A wait for one socket needs no allocation. With a count of 0, poll looks at nothing and just
    // lets the time pass.
    pollfd* const polled = count > 1 ? many.get() : &one;
    if (!polled) return errorOf(ENOMEM);
    const auto events = static_cast<short>((what & kReadable ? POLLIN : 0) | (what & kWritable ? POLLOUT : 0));
    for (unsigned int i = 0; i < count; ++i) polled[i] = {descriptor(entries[i].handle), events, 0};

    // Capped because poll takes a negative time as no limit: 4294967295 ms would turn into -1. The
    // cap is about 24 days.
    const int result = poll(polled, count, static_cast<int>(std::min<unsigned int>(ms, INT_MAX)));
    if (result < 0 && errno != EINTR) return errorOf(errno);
    // An interrupted poll gets here too, with none ready and the rest of the time not waited for.
    // Otherwise any event counts, also POLLERR, POLLHUP and POLLNVAL, which poll reports unasked.
    for (unsigned int i = 0; i < count; ++i) entries[i].ready = polled[i].revents != 0;
    numReady = std::max(result, 0);
    return {};
}

NetError NetSystem::setOption(NetHandle handle, Option option, int value) {
    const SystemOption which = systemOption(option);
    if (option != kResetOnClose)
        return outcome(setsockopt(descriptor(handle), which.level, which.name, &value, sizeof value));
    // Switched on with a time of 0, linger makes close drop unsent data and reset the connection.
    // A value of 0 brings back the ordinary close.
    const linger noTime{value, 0};
    return outcome(setsockopt(descriptor(handle), which.level, which.name, &noTime, sizeof noTime));
}

NetError NetSystem::getOption(NetHandle handle, Option option, int& value) {
    const SystemOption which = systemOption(option);
    socklen_t size = sizeof value;
    return outcome(getsockopt(descriptor(handle), which.level, which.name, &value, &size));
}

NetError NetSystem::ownAddress(NetHandle handle, NetAddress& address) {
    SocketAddress own;
    if (getsockname(descriptor(handle), &own.any, &own.size) != 0) return errorOf(errno);
    address = own.toNetAddress();
    return {};
}

NetError NetSystem::peerAddress(NetHandle handle, NetAddress& address) {
    SocketAddress peer;
    if (getpeername(descriptor(handle), &peer.any, &peer.size) != 0) return errorOf(errno);
    address = peer.toNetAddress();
    return {};
}

// ---- Names ----

void NetSystem::beginLookupThread() {
    sigset_t all;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, nullptr);
    // Zeroed, it no longer counts as initialised, so the next lookup sets the resolver up afresh.
    _res = {};  // after a fork it may be what a thread of the parent has left, with sockets that are others' now
    Dl_info unused;
    dladdr(&_res, &unused);  // waits until no library is being loaded, as the resolver may have to load its own
}

int NetSystem::resolve(const char* host, NetAddress::Family family, NetAddressList& addresses,
                       StringBuffer* officialName) {
    return resolveWithAddrInfo(host, family, addresses, officialName);
}

void NetSystem::appendResolveErrorText(int error, StringBuffer& out) { out.append(gai_strerror(error)); }

bool NetSystem::hostName(StringBuffer& out) {
    // One byte stays out of the call's reach, since a cut name may come without its NUL.
    char name[500] = {};
    out.clear();
    return gethostname(name, sizeof name - 1) == 0 && out.append(name);
}

static void logNsError(int number, const char* domain, LogBase& log) {
    LogContextExitor context(log, "DNS_error");
    log.LogData("domain", domain);
    if (number == HOST_NOT_FOUND) {
        log.LogError("Domain not found");
    } else if (number == TRY_AGAIN) {
        log.LogError("No response for NS query");
    } else if (number == NO_DATA) {
        log.LogError("No NS records");
    } else {
        log.LogError("Unexpected error");
        log.LogDataLong("h_errno", number);
    }
}

static bool query(const char* name, int type, DnsResponse& response, LogBase& log) {
    constexpr int kLargestMessage = 65535;
    const std::unique_ptr<unsigned char[]> answer(new (std::nothrow) unsigned char[kLargestMessage]);
    if (!answer) return false;
    // Asks for exactly this name: res_query doesn't go through the search domains as res_search
    // does. A negative result also stands for an answer without records, and h_errno has the
    // reason.
    const int size = res_query(name, ns_c_in, type, answer.get(), kLargestMessage);
    if (size < 0) {
        logNsError(h_errno, name, log);
        return false;
    }
    // The records before a damaged one are still good.
    response.loadResponse(answer.get(), static_cast<unsigned int>(std::min(size, kLargestMessage)), log);
    return true;
}

bool NetSystem::queryMx(const char* domain, ScoredStrings& exchangers, LogBase& log) {
    DnsResponse response;
    if (!query(domain, ns_t_mx, response, log)) return false;
    for (int i = 0; i < response.numAnswers(); ++i) {
        int preference = 0;
        StringBuffer host;
        if (response.getMxInfo(i, preference, host)) exchangers.SetScore(preference, host.getString());
    }
    // Also true when no answer gave an exchanger.
    return true;
}

bool NetSystem::queryTxt(const char* name, StringBuffer& text, LogBase& log) {
    DnsResponse response;
    if (!query(name, ns_t_txt, response, log)) return false;
    for (int i = 0; i < response.numAnswers(); ++i) response.getTxtInfo(i, text);
    return true;
}
