#pragma once

#include <cstdint>

#include "net/system/NetAddress.h"

class LogBase;
class ScoredStrings;
class StringBuffer;

// A socket of the operating system.
using NetHandle = int64_t;
constexpr NetHandle kNoNetHandle = -1;

// Why a call of the system failed. True when it did.
struct NetError {
    enum Kind { kNone, kWouldBlock, kInProgress, kReset, kAborted, kAddressInUse, kOther };

    Kind kind = kNone;
    int number = 0;  // the system's own

    explicit operator bool() const { return kind != kNone; }
};

// One socket of a wait. A socket that has failed or was closed counts as ready.
struct NetWaitEntry {
    NetHandle handle = kNoNetHandle;
    int tag = 0;  // the caller's
    bool ready = false;
};

// All that the library asks of the system's network: one body for POSIX, one for Winsock. Sockets never block, aren't
// inherited by child processes and raise no signals; interrupted calls are repeated.
class NetSystem {
  public:
#ifdef _WIN32
    static constexpr unsigned int kLeastLookupMs = 0;
    static constexpr bool kLooksUpAlike = true;  // ZelvaneSocket's connects and its dnsLookup: see there
    static constexpr bool kPacesBulkSends = true;
#else
    // When a name server is dead, the resolver goes on to the next one after 5 s.
    static constexpr unsigned int kLeastLookupMs = 7000;
    static constexpr bool kLooksUpAlike = false;
    static constexpr bool kPacesBulkSends = false;
#endif

    enum Type { kStream, kDatagram };
    enum Option { kNoDelay, kKeepAlive, kReuseAddress, kSendBuffer, kReceiveBuffer, kBroadcast, kResetOnClose };
    enum Readiness { kReadable = 1, kWritable = 2, kReadableOrWritable = 3 };
    enum Shutdown { kSending, kBothWays };

    // Once for the process; the operations that need it call it themselves.
    static bool start(LogBase& log);
    static void appendErrorText(const NetError& error, StringBuffer& out);

    // ---- Sockets. One for IPv6 serves IPv4 too. ----
    static NetError open(NetAddress::Family family, Type type, NetHandle& handle);
    static NetError close(NetHandle handle);
    static NetError shutdown(NetHandle handle, Shutdown how);
    static NetError bind(NetHandle handle, const NetAddress& address);
    static NetError listen(NetHandle handle, int backlog);
    // kWouldBlock also when the client has gone again.
    static NetError accept(NetHandle listener, NetHandle& accepted);
    // After kInProgress the socket becomes writable, and pendingError tells how it went.
    static NetError connect(NetHandle handle, const NetAddress& address);
    static NetError pendingError(NetHandle handle);

    static NetError send(NetHandle handle, const void* data, unsigned int n, unsigned int& sent);
    // No bytes and no error: the peer has closed.
    static NetError receive(NetHandle handle, void* buffer, unsigned int most, unsigned int& got);
    static NetError peek(NetHandle handle, void* buffer, unsigned int most, unsigned int& got);
    // Whether the system keeps something that the peer hasn't confirmed. Windows doesn't tell: false.
    static bool hasUnconfirmed(NetHandle handle);
    static NetError sendDatagram(NetHandle handle, const void* data, unsigned int n, const NetAddress& to);

    // Marks the entries that are ready and counts them. May end early with none.
    static NetError wait(NetWaitEntry* entries, unsigned int count, Readiness what, unsigned int ms, int& numReady);

    static NetError setOption(NetHandle handle, Option option, int value);
    static NetError getOption(NetHandle handle, Option option, int& value);
    static NetError ownAddress(NetHandle handle, NetAddress& address);
    static NetError peerAddress(NetHandle handle, NetAddress& address);

    // ---- Names. These block for as long as the system's resolver likes. ----
    // The first call on a thread that only looks up names. It takes none of the program's signals.
    static void beginLookupThread();
    // 0, or the resolver's error number, which has texts of its own. The official name is replaced, when one is asked
    // for.
    static int resolve(const char* host, NetAddress::Family family, NetAddressList& addresses,
                       StringBuffer* officialName);
    static void appendResolveErrorText(int error, StringBuffer& out);
    static bool hostName(StringBuffer& out);
    // Add the exchangers with their preferences, and the strings of all text records, in the order of the answer.
    static bool queryMx(const char* domain, ScoredStrings& exchangers, LogBase& log);
    static bool queryTxt(const char* name, StringBuffer& text, LogBase& log);
};
