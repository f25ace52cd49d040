#pragma once

#include <cstdio>

class LogBase;
class ProgressMonitor;
class StringBuffer;
class XString;
struct FileStatus;

// The platform layer: what the rest of the library asks of the operating system.
class Psdk {
  public:
    // Every object whose validity marker is wrong is reported here before the operation returns its failure value.
    // They take no action; a debugger's breakpoint on them finds the caller.
    static void badObjectFound(const char* where);
    static void corruptObjectFound(const char* where);
    static void assertInRange(int value, int low, int high);

    // ---- Clocks and sleep
    static long long getCurrentUnixTime();
    // Milliseconds that never jump and wrap after 49.7 days; callers take differences.
    static unsigned int getTickCount();
    static long long getCurrentTimestamp();  // milliseconds since 1970
    static void sleepMs(int ms);
    static void zv_usleep(int ms) { sleepMs(ms); }
    // Ends early when the application aborts, which the monitor then knows.
    static void sleepMsPm(int ms, ProgressMonitor* monitor, LogBase& log);

    // ---- Names. Each replaces out.
    static void getComputerName(StringBuffer& out);
    static void getUsername(StringBuffer& out);  // always empty on Linux

    // ---- Code pages of 8-bit texts. On Linux the ANSI code page follows LANG until it is set; on Windows both are the
    // system's, and setting them does nothing.
    static int getAnsiCodePage();
    static void setAnsiCodePage(int codePage);
    static int getOemCodePage();
    static void setOemCodePage(int codePage);

    // ---- The system's random bytes. Early at boot it may have none yet: then the call waits, or fails.
    static bool getRandomBytes(void* out, unsigned int n, bool mayWait = true);

    // ---- Processes and threads
    static unsigned int getProcessId();
    static unsigned int numForks();  // that led to this process, since the library was loaded
    // A thread that nobody joins. Always started here, so that Windows doesn't unload the library under it.
    static bool startThread(void* (*run)(void*), void* argument);

    // For LogBase::LogLastErrorOS.
    static void logLastError(LogBase& log);

    // Reads one string of the SSH wire form (a length of four bytes, big-endian, then that many bytes) and moves the
    // cursor behind it. out is null when the range ends before the string does.
    static void getSshString(const unsigned char** cursor, unsigned int* remaining, const unsigned char** out,
                             unsigned int* outLen);

    // ---- Calls on UTF-8 paths. On Linux, a path that isn't there is tried again in the encodings that a name on disk
    // may have been written in. They fail as the system's calls do and leave errno for the caller. Streams are binary.
    static FILE* zv_fopen(const char* path, const char* mode);
    static int zv_stat(const char* path, FileStatus* status);
    // Also tells the bytes under which the path was found, and their code page.
    static int zv_lstat(const char* path, FileStatus* status, StringBuffer& foundPath, int& foundCodePage);
    static int zv_open(const char* path, int flags, int mode);  // Linux only
    static int zv_chmod(const char* path, unsigned int mode);
    // Only Windows keeps a time of creation that can be set.
    static int zv_utimes(const char* path, long long accessTime, long long modTime,
                         const long long* createTime = nullptr);
    static bool zv_realpath(const char* path, XString& out);
    static bool zv_readlink(const char* path, XString& out, LogBase& log);
    static bool zv_symlink(const char* target, const char* linkPath, LogBase& log);
};

// Appends the variable's value; false when it isn't set.
bool zvGetEnv(const char* name, StringBuffer& out);
