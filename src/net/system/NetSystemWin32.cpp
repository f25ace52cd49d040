// clang-format off
#include <winsock2.h>
#include <ws2tcpip.h>
#include <windns.h>
// clang-format on

#include <algorithm>
#include <climits>
#include <memory>
#include <new>

#include "core/containers/ScoredStrings.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/platform/SharedLibrary.h"
#include "net/system/NetSystem.h"
#include "net/system/SocketAddress.h"

// kNoNetHandle becomes INVALID_SOCKET here, as both have all bits set.
static SOCKET socketOf(NetHandle handle) { return static_cast<SOCKET>(handle); }
// Winsock takes lengths as int, and 3000000000 would come out negative. Longer requests are cut to
// INT_MAX; for send and receive the returned count shows how far they got.
static int lengthOf(unsigned int n) { return static_cast<int>(std::min<unsigned int>(n, INT_MAX)); }

// Nothing maps to kInProgress here, because Winsock reports a started connect as WSAEWOULDBLOCK;
// NetSystem::connect translates that itself.
static NetError errorOf(int number) {
    switch (number) {
        case 0:
            return {};
        case WSAEWOULDBLOCK:
            return {NetError::kWouldBlock, number};
        case WSAECONNRESET:
            return {NetError::kReset, number};
        case WSAECONNABORTED:
            return {NetError::kAborted, number};
        case WSAEADDRINUSE:
            return {NetError::kAddressInUse, number};
        default:
            return {NetError::kOther, number};
    }
}

// The error is kept per thread and may be replaced by later calls, so this has to come straight
// after the one that failed.
static NetError lastError() { return errorOf(WSAGetLastError()); }
static NetError outcome(int result) { return result == SOCKET_ERROR ? lastError() : NetError{}; }

static NetError counted(int result, unsigned int& n) {
    n = result > 0 ? static_cast<unsigned int>(result) : 0;
    return outcome(result);
}

static void logStartupError(int error, LogBase& log) {
    static constexpr struct {
        int error;
        const char* text;
    } kTexts[] = {
        {WSASYSNOTREADY, "The underlying network subsystem is not ready for network communication."},
        {WSAVERNOTSUPPORTED,
         "The version of Windows Sockets support requested is not provided by this particular Windows Sockets "
         "implementation."},
        {WSAEINPROGRESS, "A blocking Windows Sockets 1.1 operation is in progress."},
        {WSAEPROCLIM, "Limit on the number of tasks supported by the Windows Sockets implementation has been reached."},
        {WSAEFAULT, "The lpWSAData is not a valid pointer."},
    };
    for (const auto& known : kTexts) {
        if (known.error != error) continue;
        log.LogError(known.text);
        return;
    }
    StringBuffer text("WSAStartup error: 0x");
    text.appendHex(static_cast<unsigned int>(error), true, 0);
    log.LogError(text.getString());
}

bool NetSystem::start(LogBase& log) {
    // The static makes WSAStartup run once, with other threads waiting for the first. Its outcome
    // is kept for the process: a failure isn't tried again, but it is logged at each call.
    static const int error = [] {
        WSADATA data{};
        return WSAStartup(MAKEWORD(2, 2), &data);
    }();
    if (error != 0) logStartupError(error, log);
    return error == 0;
}

// Without it the next call fails with a reason of its own.
static void ensureWinsock() {
    LogNull quiet;
    NetSystem::start(quiet);
}

void NetSystem::appendErrorText(const NetError& error, StringBuffer& out) {
    out.appendWindowsErrorText(static_cast<unsigned int>(error.number));
}

// Both new and accepted sockets pass through here. `handle` is kNoNetHandle until everything has
// worked, so after an error the caller has nothing to close.
static NetError prepare(SOCKET fresh, NetHandle& handle) {
    handle = kNoNetHandle;
    if (fresh == INVALID_SOCKET) return lastError();
    SetHandleInformation(reinterpret_cast<HANDLE>(fresh), HANDLE_FLAG_INHERIT, 0);
    u_long on = 1;
    if (const NetError error = outcome(ioctlsocket(fresh, FIONBIO, &on))) {
        closesocket(fresh);
        return error;
    }
    handle = static_cast<NetHandle>(fresh);
    return {};
}

template <typename Value>
static NetError setValue(NetHandle handle, SystemOption which, const Value& value) {
    return outcome(
        setsockopt(socketOf(handle), which.level, which.name, reinterpret_cast<const char*>(&value), sizeof value));
}

static NetError getValue(NetHandle handle, SystemOption which, int& value) {
    value = 0;  // some options fill one byte only
    int size = sizeof value;
    return outcome(getsockopt(socketOf(handle), which.level, which.name, reinterpret_cast<char*>(&value), &size));
}

NetError NetSystem::open(NetAddress::Family family, Type type, NetHandle& handle) {
    ensureWinsock();
    // Unlike socket(), WSASocketW makes an overlapped socket only when asked. The second flag
    // applies from creation on, so a child process started by another thread at that moment can't
    // inherit the socket.
    const SOCKET fresh = WSASocketW(systemFamily(family), type == kStream ? SOCK_STREAM : SOCK_DGRAM, 0, nullptr, 0,
                                    WSA_FLAG_OVERLAPPED | WSA_FLAG_NO_HANDLE_INHERIT);
    if (const NetError error = prepare(fresh, handle)) return error;
    // IPv6 sockets of Windows are for IPv6 only by default, and this has to change before bind.
    // The literal 0 makes Value an int, the size that the option takes.
    if (family == NetAddress::kIpv6) setValue(handle, {IPPROTO_IPV6, IPV6_V6ONLY}, 0);
    return {};
}

NetError NetSystem::close(NetHandle handle) { return outcome(closesocket(socketOf(handle))); }

NetError NetSystem::shutdown(NetHandle handle, Shutdown how) {
    return outcome(::shutdown(socketOf(handle), how == kSending ? SD_SEND : SD_BOTH));
}

NetError NetSystem::bind(NetHandle handle, const NetAddress& address) {
    const SocketAddress local(address);
    return outcome(::bind(socketOf(handle), &local.any, local.size));
}

NetError NetSystem::listen(NetHandle handle, int backlog) { return outcome(::listen(socketOf(handle), backlog)); }

NetError NetSystem::accept(NetHandle listener, NetHandle& accepted) {
    const NetError error = prepare(::accept(socketOf(listener), nullptr, nullptr), accepted);
    // A reset here belongs to a client that left before it was accepted, so the listener can go on
    // waiting. `accepted` is kNoNetHandle then.
    return error.kind == NetError::kReset ? errorOf(WSAEWOULDBLOCK) : error;
}

NetError NetSystem::connect(NetHandle handle, const NetAddress& address) {
    const SocketAddress peer(address);
    NetError error = outcome(::connect(socketOf(handle), &peer.any, peer.size));
    // Only the kind changes; `number` stays WSAEWOULDBLOCK.
    if (error.kind == NetError::kWouldBlock) error.kind = NetError::kInProgress;
    return error;
}

NetError NetSystem::pendingError(NetHandle handle) {
    int number = 0;
    const NetError error = getValue(handle, {SOL_SOCKET, SO_ERROR}, number);
    return error ? error : errorOf(number);
}

NetError NetSystem::send(NetHandle handle, const void* data, unsigned int n, unsigned int& sent) {
    return counted(::send(socketOf(handle), static_cast<const char*>(data), lengthOf(n), 0), sent);
}

NetError NetSystem::receive(NetHandle handle, void* buffer, unsigned int most, unsigned int& got) {
    return counted(recv(socketOf(handle), static_cast<char*>(buffer), lengthOf(most), 0), got);
}

NetError NetSystem::peek(NetHandle handle, void* buffer, unsigned int most, unsigned int& got) {
    return counted(recv(socketOf(handle), static_cast<char*>(buffer), lengthOf(most), MSG_PEEK), got);
}

bool NetSystem::hasUnconfirmed(NetHandle) { return false; }

NetError NetSystem::sendDatagram(NetHandle handle, const void* data, unsigned int n, const NetAddress& to) {
    const SocketAddress peer(to);
    return outcome(sendto(socketOf(handle), static_cast<const char*>(data), lengthOf(n), 0, &peer.any, peer.size));
}

namespace {

// An fd_set of any size: Winsock's is a count and a list.
class SocketList {
  public:
    // Without entries it stays out of the wait.
    SocketList(const NetWaitEntry* entries, unsigned int count)
        : m_many(count > FD_SETSIZE ? new (std::nothrow) SOCKET[count + 1] : nullptr),
          m_set(count > FD_SETSIZE ? reinterpret_cast<fd_set*>(m_many.get()) : &m_few) {
        // Null only when the allocation failed, which isComplete reports. Up to FD_SETSIZE sockets
        // fit in m_few and need no memory.
        if (!m_set) return;
        m_set->fd_count = count;
        for (unsigned int i = 0; i < count; ++i) sockets()[i] = socketOf(entries[i].handle);
    }

    bool isComplete() const { return m_set != nullptr; }
    fd_set* set() { return m_set->fd_count > 0 ? m_set : nullptr; }
    // Has to come before `contains`, which is a binary search. select leaves only the ready
    // sockets in the set, and with many of them a linear search per entry would be slow.
    void sort() { std::sort(sockets(), sockets() + m_set->fd_count); }
    bool contains(NetHandle handle) {
        return std::binary_search(sockets(), sockets() + m_set->fd_count, socketOf(handle));
    }

  private:
    // The allocated array stands in for an fd_set: slot 0 holds fd_count with its padding, and the
    // list starts at slot 1. With FD_SETSIZE at its default of 64, 100 sockets take 101 slots.
    SOCKET* sockets() { return m_many ? m_many.get() + 1 : m_few.fd_array; }

    fd_set m_few;
    std::unique_ptr<SOCKET[]> m_many;
    // May point into this very object, so a list has to stay where it was built. It is declared
    // after m_many because its initialiser uses that.
    fd_set* m_set;
};

}  // namespace

// With select, because a failed connect shows only in its exception set; WSAPoll of older systems misses it.
NetError NetSystem::wait(NetWaitEntry* entries, unsigned int count, Readiness what, unsigned int ms, int& numReady) {
    numReady = 0;
    // select overwrites its sets, so each has a list of its own. With a count of 0 all three would
    // be left out, which select refuses with WSAEINVAL.
    SocketList readable(entries, what & kReadable ? count : 0);
    SocketList writable(entries, what & kWritable ? count : 0);
    SocketList failed(entries, what & kWritable ? count : 0);
    if (!readable.isComplete() || !writable.isComplete() || !failed.isComplete()) return errorOf(WSAENOBUFS);

    timeval limit{};
    // 2500 ms become 2 seconds and 500000 microseconds.
    limit.tv_sec = static_cast<int>(ms / 1000);
    limit.tv_usec = static_cast<int>(ms % 1000 * 1000);
    const int result = select(0, readable.set(), writable.set(), failed.set(), &limit);
    if (result == SOCKET_ERROR) return lastError();
    for (SocketList* list : {&readable, &writable, &failed}) list->sort();
    for (NetWaitEntry* entry = entries; entry < entries + count; ++entry) {
        // After a timeout no set is consulted. A socket found in two sets adds one to numReady,
        // whereas select's own result counts it twice.
        entry->ready = result > 0 && (readable.contains(entry->handle) || writable.contains(entry->handle) ||
                                      failed.contains(entry->handle));
        numReady += entry->ready;
    }
    return {};
}

NetError NetSystem::setOption(NetHandle handle, Option option, int value) {
    // Here it would let other programs take the port, and a restarted server doesn't need it.
    if (option == kReuseAddress) return {};
    // Switched on with a time of 0, linger makes closesocket drop unsent data and reset the
    // connection. The option takes this struct instead of an int, and setValue passes the size
    // that goes with it.
    if (option == kResetOnClose) return setValue(handle, systemOption(option), linger{static_cast<u_short>(value), 0});
    return setValue(handle, systemOption(option), value);
}

NetError NetSystem::getOption(NetHandle handle, Option option, int& value) {
    return getValue(handle, systemOption(option), value);
}

NetError NetSystem::ownAddress(NetHandle handle, NetAddress& address) {
    SocketAddress own;
    if (getsockname(socketOf(handle), &own.any, &own.size) != 0) return lastError();
    address = own.toNetAddress();
    return {};
}

NetError NetSystem::peerAddress(NetHandle handle, NetAddress& address) {
    SocketAddress peer;
    if (getpeername(socketOf(handle), &peer.any, &peer.size) != 0) return lastError();
    address = peer.toNetAddress();
    return {};
}

// ---- Names ----

void NetSystem::beginLookupThread() {}

int NetSystem::resolve(const char* host, NetAddress::Family family, NetAddressList& addresses,
                       StringBuffer* officialName) {
    ensureWinsock();
    return resolveWithAddrInfo(host, family, addresses, officialName);
}

void NetSystem::appendResolveErrorText(int error, StringBuffer& out) {
    // On Windows getaddrinfo returns ordinary Winsock error numbers, so the same system texts
    // serve; the kind plays no part.
    appendErrorText({NetError::kOther, error}, out);
}

bool NetSystem::hostName(StringBuffer& out) {
    ensureWinsock();
    char name[500] = {};
    out.clear();
    return gethostname(name, sizeof name - 1) == 0 && out.append(name);
}

namespace {

// The system's DNS library, loaded on first use and kept.
struct DnsApi {
    // These types must match the library's exports, calling convention included. The functions are
    // found by name at run time, so the compiler can't check them against the library.
    DNS_STATUS(WINAPI* query)(PCSTR, WORD, DWORD, void*, DNS_RECORDA**, void*) = nullptr;
    void(WINAPI* freeRecords)(DNS_RECORDA*, DNS_FREE_TYPE) = nullptr;
    const char* failure = nullptr;
    StringBuffer reason;

    // The chain stops at the first step that fails and names it in `failure`; null there means
    // that both functions were found. `reason` is handed only to the loading step.
    DnsApi() {
        SharedLibrary library;
        if (!library.loadFromSystem("dnsapi.dll", reason)) {
            failure = "Failed to load dnsapi.dll";
        } else if (!library.bind("DnsQuery_A", query)) {
            failure = "Failed to find DnsQuery function in dnsapi.dll";
        } else if (!library.bind("DnsRecordListFree", freeRecords)) {
            failure = "Failed to find DnsRecordListFree function in dnsapi.dll";
        }
        library.abandon();
    }
};

const DnsApi* loadDnsApi(LogBase& log) {
    // Built once, with other threads waiting. A failure is remembered and logged again at each
    // call, without another try.
    static const DnsApi api;
    if (!api.failure) return &api;
    if (api.reason.getSize() > 0) log.LogDataSb("WindowsError", api.reason);
    log.LogError(api.failure);
    return nullptr;
}

// Runs one query and hands `visit` the records of the wanted type. The list is freed before this
// returns, so a visitor has to copy what it keeps. True means that the query worked, even if no
// record matched.
template <typename Visit>
bool visitRecords(const char* name, WORD type, const char* failure, LogBase& log, Visit visit) {
    const DnsApi* const api = loadDnsApi(log);
    if (!api) return false;
    DNS_RECORDA* records = nullptr;
    if (const DNS_STATUS status = api->query(name, type, DNS_QUERY_STANDARD, nullptr, &records, nullptr)) {
        log.LogError(failure);
        log.LogData("domain", name);
        log.LogHex("dnsQueryError", static_cast<unsigned int>(status));
        if (type == DNS_TYPE_TEXT && status == DNS_INFO_NO_RECORDS) log.LogError("No records found for DNS query.");
        return false;
    }
    for (const DNS_RECORDA* record = records; record; record = record->pNext) {
        // An answer may also carry others, such as a CNAME on the way or the addresses of mail
        // hosts.
        if (record->wType == type) visit(*record);
    }
    if (records) api->freeRecords(records, DnsFreeRecordList);
    return true;
}

}  // namespace

bool NetSystem::queryMx(const char* domain, ScoredStrings& exchangers, LogBase& log) {
    return visitRecords(domain, DNS_TYPE_MX, "Failed to lookup MX record", log, [&](const DNS_RECORDA& record) {
        const char* const host = record.Data.MX.pNameExchange;
        if (host && *host) exchangers.SetScore(record.Data.MX.wPreference, host);
    });
}

bool NetSystem::queryTxt(const char* name, StringBuffer& text, LogBase& log) {
    LogContextExitor context(log, "domainKeyDnsLookup");
    log.LogData("domain", name);
    const auto appendStrings = [&](const DNS_RECORDA& record) {
        const PSTR* const strings = record.Data.TXT.pStringArray;
        // A TXT string holds at most 255 bytes, so longer values come in pieces. Joined without a
        // separator, they give the value back; several records run together in the same way.
        for (DWORD i = 0; i < record.Data.TXT.dwStringCount; ++i) text.append(strings[i]);
    };
    if (!visitRecords(name, DNS_TYPE_TEXT, "Failed to lookup DKIM record", log, appendStrings)) return false;
    if (text.getSize() > 0) log.LogDataTrimmed("DnsText", text);
    // An answer without text counts as a failure. The size includes what was in `text` before, so
    // the result tells this only if the caller passes it empty.
    return text.getSize() > 0;
}
