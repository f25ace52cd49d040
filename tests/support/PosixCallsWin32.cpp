#include <map>
#include <mutex>
#include <string>

#include "core/platform/Psdk.h"
#include "core/platform/SystemFiles.h"
#include "core/time/LocalZone.h"
#include "support/PosixCalls.h"
// The system's header comes last.
#include "core/platform/Win32.h"

template <typename Function>
static Function* ofKernel(const char* name) {
    return reinterpret_cast<Function*>(reinterpret_cast<void*>(GetProcAddress(GetModuleHandleA("kernel32"), name)));
}

// ---- The environment ----

static std::wstring chosenZone;  // by the name of its key in the registry; empty: the system's

// A process can't have a zone of its own, so a program that links this takes the zone's rules from here.
extern "C" BOOL GetTimeZoneInformationForYear(USHORT year, DYNAMIC_TIME_ZONE_INFORMATION*,
                                              TIME_ZONE_INFORMATION* rules) {
    // Wine takes its time over the registry.
    static std::mutex lock;
    static std::map<std::pair<std::wstring, USHORT>, TIME_ZONE_INFORMATION> known;
    const std::lock_guard<std::mutex> guard(lock);
    const auto [entry, isNew] = known.try_emplace({chosenZone, year});
    if (isNew) {
        DYNAMIC_TIME_ZONE_INFORMATION zone{};
        chosenZone.copy(zone.TimeZoneKeyName, chosenZone.size());
        const auto ask = ofKernel<decltype(GetTimeZoneInformationForYear)>("GetTimeZoneInformationForYear");
        ask(year, chosenZone.empty() ? nullptr : &zone, &entry->second);
    }
    *rules = entry->second;
    return TRUE;
}

static void chooseZone(const char* name) {
    static const std::map<std::string, std::wstring> keys = {
        {"", L""},
        {"UTC", L"UTC"},
        {"America/New_York", L"Eastern Standard Time"},
        {"America/St_Johns", L"Newfoundland Standard Time"},
        {"Asia/Kolkata", L"India Standard Time"},
        {"Asia/Tokyo", L"Tokyo Standard Time"},
        {"Europe/Berlin", L"W. Europe Standard Time"},
    };
    if (!keys.count(name)) skipTest("The zone's name on Windows isn't known.");
    chosenZone = keys.at(name);
    zv_tzset();
}

int setenv(const char* name, const char* value, int) {
    const std::wstring wideName = Win32::toWide(name), wideValue = Win32::toWide(value);
    if (wideName == L"TZ") chooseZone(value ? value : "");
    _wputenv((wideName + L'=' + wideValue).c_str());  // the C library has a copy, and in it no empty values
    return SetEnvironmentVariableW(wideName.c_str(), value ? wideValue.c_str() : nullptr) || !value ? 0 : -1;
}

int unsetenv(const char* name) { return setenv(name, nullptr, 1); }

// ---- Files ----

int mkdir(const char* path, int) { return SystemFiles::makeDirectory(path) ? 0 : -1; }

int link(const char* existing, const char* path) {
    return CreateHardLinkW(Win32::systemPath(path).c_str(), Win32::systemPath(existing).c_str(), nullptr) ? 0 : -1;
}

// Wine neither makes nor removes links, but a program under it can ask Linux itself.
enum LinuxCall : int64_t { kUnlink = 87, kSymlink = 88 };

static bool askLinux(int64_t call, const std::string& first, const std::string& second = "") {
    asm volatile("syscall" : "+a"(call) : "D"(first.c_str()), "S"(second.c_str()) : "rcx", "r11", "memory");
    return call == 0;
}

static std::string onLinux(const char* path) {
    const auto linuxName = ofKernel<char*(const wchar_t*)>("wine_get_unix_file_name");
    if (!linuxName) skipTest("Links need a privilege.");
    char* const found = linuxName(Win32::systemPath(path).c_str());
    const std::string copy = found ? found : "";
    HeapFree(GetProcessHeap(), 0, found);
    return copy;
}

static std::map<std::string, std::string> links;  // with their names on Linux

int symlink(const char* target, const char* path) {
    const std::string link = links[path] = onLinux(path);
    return askLinux(kSymlink, strchr(target, ':') ? onLinux(target) : target, link) ? 0 : -1;
}

void removeLinksBelow(const char* dir) {
    for (const auto& [path, link] : links)
        if (path.rfind(dir, 0) == 0) askLinux(kUnlink, link);
}

int utimensat(int, const char* path, const timespec times[2], int) {
    return Psdk::zv_utimes(path, times[0].tv_sec, times[1].tv_sec);
}
