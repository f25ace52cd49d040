/*
 * Answers the same questions as the Linux side, with Windows calls. Names and variables are
 * fetched as wide text and appended as UTF-8. Time comes from two sources: the system time for
 * dates, and the performance counter for measuring, tied together once by an offset. A new thread
 * gets its function and argument in a small heap block that it frees itself.
 */
#include <algorithm>
#include <memory>
#include <new>

#include "core/log/ErrnoKeeper.h"
#include "core/log/LogBase.h"
#include "core/platform/LibraryHold.h"
#include "core/platform/Psdk.h"
#include "core/strings/StringBuffer.h"
// The system's headers come last.
#include "core/platform/Win32.h"
// clang-format off
#include <ntsecapi.h>
// clang-format on

// ---- Clocks and sleep ----

long long Psdk::getCurrentUnixTime() { return getCurrentTimestamp() / 1000; }

long long Psdk::getCurrentTimestamp() {
    constexpr DWORD kTicksPerMs = 10000;
    FILETIME now;
    GetSystemTimeAsFileTime(&now);
    // A FILETIME counts steps of 100 ns: 12,345,678 of them are 1234 ms, of which 234 are added to
    // the whole seconds. The change of epoch is a whole number of seconds and doesn't affect this
    // rest.
    const uint64_t ms = (static_cast<uint64_t>(now.dwHighDateTime) << 32 | now.dwLowDateTime) / kTicksPerMs;
    return Win32::toSeconds(now) * 1000 + static_cast<long long>(ms % 1000);
}

// The system's own tick count moves in steps of 16 ms.
static long long steadyMs() {
    // Whole seconds and the rest are converted apart, so that multiplying by 1000 can't overflow
    // on a large count. At 10,000,000 per second, a count of 25,000,000 gives 2000 + 500.
    LARGE_INTEGER count, perSecond;
    QueryPerformanceCounter(&count);
    QueryPerformanceFrequency(&perSecond);
    return count.QuadPart / perSecond.QuadPart * 1000 + count.QuadPart % perSecond.QuadPart * 1000 / perSecond.QuadPart;
}

unsigned int Psdk::getTickCount() {
    // Starts at the wall clock's value but never follows its jumps.
    static const long long offset = getCurrentTimestamp() - steadyMs();
    return static_cast<unsigned int>(steadyMs() + offset);
}

void Psdk::sleepMs(int ms) {
    // Sleep takes an unsigned number, so -1 would mean waiting forever.
    if (ms > 0) Sleep(ms);
}

// ---- Names ----

bool zvGetEnv(const char* name, StringBuffer& out) {
    const std::wstring wide = Win32::toWide(name);
    auto get = [&](wchar_t* to, DWORD room) { return GetEnvironmentVariableW(wide.c_str(), to, room); };
    // Without a buffer the call returns the room needed, closing zero included. A variable that is
    // set but empty thus gives 1, and 0 means that it isn't set.
    return get(nullptr, 0) != 0 && Win32::appendUtf8(Win32::textFrom(get), out);
}

template <typename Get>
static void getName(Get get, StringBuffer& out) {
    // Room for 256 characters and the closing zero. If the call fails, out stays empty.
    wchar_t name[257];
    DWORD room = std::size(name);
    out.clear();
    if (get(name, &room)) Win32::appendUtf8(name, out);
}

void Psdk::getComputerName(StringBuffer& out) {
    getName([](wchar_t* to, DWORD* room) { return GetComputerNameExW(ComputerNameDnsHostname, to, room); }, out);
}

void Psdk::getUsername(StringBuffer& out) { getName(GetUserNameW, out); }

// ---- Code pages ----

int Psdk::getAnsiCodePage() { return static_cast<int>(GetACP()); }
void Psdk::setAnsiCodePage(int) {}
int Psdk::getOemCodePage() { return static_cast<int>(GetOEMCP()); }
void Psdk::setOemCodePage(int) {}

// ---- Random bytes ----

bool Psdk::getRandomBytes(void* out, unsigned int n, bool) { return n == 0 || Win32::check(RtlGenRandom(out, n)); }

// ---- Processes and threads ----

unsigned int Psdk::getProcessId() { return GetCurrentProcessId(); }
// Windows processes don't fork.
unsigned int Psdk::numForks() { return 0; }

namespace {
// Belongs to startThread until the thread has been created, and to runThread from then on.
struct ThreadStart {
    void* (*run)(void*);
    void* argument;
};
}  // namespace

static DWORD WINAPI runThread(void* given) {
    // Copied and freed before the function runs, so nothing is lost if that never returns.
    const ThreadStart start = *std::unique_ptr<ThreadStart>(static_cast<ThreadStart*>(given));
    start.run(start.argument);
    return 0;
}

bool Psdk::startThread(void* (*run)(void*), void* argument) {
    constexpr SIZE_T kStackSize = 8 << 20;  // as on Linux, whatever the application's own threads have
    LibraryHold::take();
    auto* start = new (std::nothrow) ThreadStart{run, argument};
    if (!start) return false;
    // The flag makes the size a mere reservation; without it all 8 MB would be committed at once.
    if (HANDLE thread =
            CreateThread(nullptr, kStackSize, runThread, start, STACK_SIZE_PARAM_IS_A_RESERVATION, nullptr)) {
        // This gives up only the handle; the thread runs on.
        CloseHandle(thread);
        return true;
    }
    // No thread was created, so the block is still ours.
    delete start;
    return false;
}

// ---- Failures ----

void Psdk::logLastError(LogBase& log) {
    // Read before anything else, as later system calls may replace it.
    const DWORD error = GetLastError();
    ErrnoKeeper keeper;
    StringBuffer message;
    message.appendWindowsErrorText(error);
    log.LogData("WindowsError", message.getString());
    log.LogHex("WindowsErrorCode", error);
}
