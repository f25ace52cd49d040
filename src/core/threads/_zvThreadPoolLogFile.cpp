/*
 * Appends events to a text file shared by the whole process, each line with a local timestamp and
 * a thread number. setPath stores the path and sets the flag that isOn reads without the lock; the
 * writers check that flag first, build their line on their own, and take the lock just for the
 * path and the file. The named calls run through logData to logString, which does the writing. The
 * file is opened and closed for each line, so a new path takes effect with the next one.
 */
#include "core/threads/_zvThreadPoolLogFile.h"

#include <cstdio>
#include <string>

#include "core/base/Lasting.h"
#include "core/base/ProcessLock.h"
#include "core/log/ErrnoKeeper.h"
#include "core/platform/Psdk.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"
#include "core/time/_zvDateParser.h"
#include "core/time/ZelvaneSysTime.h"

namespace {

std::atomic<bool> on{false};

struct Target {
    ProcessLock mutex;
    XString path;
};
Target& target() { return lasting<Target>(); }

void appendLocalTimestamp(StringBuffer& out) {
    // One reading of the clock gives both parts: 1700000000123 ms is second 1700000000 and the
    // fraction .123.
    const long long ms = Psdk::getCurrentTimestamp();
    ZelvaneSysTime t;
    t.fromUnixTime(true, gmtUnixToLocalUnix(ms / 1000));
    char text[64];
    snprintf(text, sizeof text, "%04d-%02d-%02dT%02d:%02d:%02d.%03d", t.m_year, t.m_month, t.m_day, t.m_hour,
             t.m_minute, t.m_second, static_cast<int>(ms % 1000));
    out.append(text);
}

}  // namespace

bool _zvThreadPoolLogFile::isOn() { return on.load(std::memory_order_relaxed); }

void _zvThreadPoolLogFile::getPath(XString& out) {
    std::lock_guard<std::mutex> lock(target().mutex);
    out.copyFromX(target().path);
}

void _zvThreadPoolLogFile::setPath(const XString& path) {
    std::lock_guard<std::mutex> lock(target().mutex);
    target().path.copyFromX(path);
    target().path.trim2();
    on = !target().path.isEmpty();
}

bool _zvThreadPoolLogFile::logString(int threadNumber, const char* message, const char* extra) {
    if (!isOn() || !message) return false;
    ErrnoKeeper errnoKeeper;
    StringBuffer line;
    appendLocalTimestamp(line);
    line.append(threadNumber ? " Thread " : " ThreadPool");
    if (threadNumber) line.append(std::to_string(threadNumber).c_str());
    line.append2(": ", message);
    if (extra) {
        line.append3(" (", extra, ")");
    }
    line.appendChar('\n');

    std::lock_guard<std::mutex> lock(target().mutex);
    FILE* file = Psdk::zv_fopen(target().path.getUtf8(), "a");
    if (!file) return false;
    const bool written = fwrite(line.getString(), 1, line.getSize(), file) == line.getSize();
    // fclose runs even after a short write, so the file doesn't stay open, and its result counts
    // because buffered text may fail to reach the disk only then.
    return fclose(file) == 0 && written;
}

bool _zvThreadPoolLogFile::logData(int threadNumber, const char* name, const char* value) {
    if (!isOn() || !name || !value) return false;
    StringBuffer message(name);
    message.append2(": ", value);
    return logString(threadNumber, message.getString());
}

void _zvThreadPoolLogFile::logDataInt(int threadNumber, const char* name, int value) {
    if (isOn()) logData(threadNumber, name, std::to_string(value).c_str());
}

bool _zvThreadPoolLogFile::LogError(const char* text) { return LogData("Error", text); }
bool _zvThreadPoolLogFile::LogInfo(const char* text) { return LogData("Info", text); }
bool _zvThreadPoolLogFile::LogXml(const char* xml) { return LogData("Xml", xml); }
bool _zvThreadPoolLogFile::LogData(const char* name, const char* value) {
    // The result of the write is dropped: callers of the LogBase methods get true even when the
    // log is off.
    logData(0, name, value);
    return true;
}
