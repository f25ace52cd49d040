/*
 * Writes points in time and durations as log entries. Dates take one path: LogDateTime and
 * LogFileTime fill a ZelvaneSysTime and pass it to LogSystemTime, which writes it in the RFC 822
 * form. The timestamp and elapsed methods format milliseconds themselves.
 */
#include "core/log/LogBase.h"
#include "core/platform/Psdk.h"
#include "core/strings/StringBuffer.h"
#include "core/time/_zvDateParser.h"
#include "core/time/ZelvaneFileTime.h"
#include "core/time/ZelvaneSysTime.h"

void LogBase::LogDateTime(const char* name, bool gmt) {
    if (isDiscarding()) return;
    ZelvaneSysTime now;
    if (gmt) {
        now.getCurrentGmt();
    } else {
        now.getCurrentLocal();
    }
    LogSystemTime(name, now);
}

void LogBase::LogSystemTime(const char* name, const ZelvaneSysTime& time) {
    if (isDiscarding()) return;
    ZelvaneSysTime copy;  // writing a date may convert it
    copy.copyFrom(time);
    StringBuffer text;
    _zvDateParser::generateDateRFC822(copy, text);
    LogData(name, text.getString());
}

void LogBase::LogFileTime(const char* name, const ZelvaneFileTime& time) {
    if (isDiscarding()) return;
    ZelvaneSysTime utc;
    time.toSystemTime_gmt(utc);
    LogSystemTime(name, utc);
}

void LogBase::LogTimestamp(int n) {
    if (isDiscarding()) return;
    StringBuffer name("Timestamp-");
    name.append(n);
    LogTimestamp2(name.getString());
}

void LogBase::LogTimestamp2(const char* name) {
    if (isDiscarding()) return;
    constexpr int kMsPerDay = 86400000;
    // The remainder is taken before the cast, so the result fits an int however large the
    // timestamp is. A remainder of 45296789 is written as 12:34:56.789.
    const int ms = static_cast<int>(Psdk::getCurrentTimestamp() % kMsPerDay);
    char text[32];
    snprintf(text, sizeof text, "%d:%02d:%02d.%03d", ms / 3600000, ms / 60000 % 60, ms / 1000 % 60, ms % 1000);
    LogData(name, text);
}

void LogBase::LogElapsedMs(const char* name, unsigned int startTick) {
    static constexpr unsigned int kMaxElapsed = 899999999;  // more comes from a start tick that lies ahead
    if (isDiscarding()) return;
    // Unsigned subtraction stays right when a 32-bit tick counter wraps: from 4294967290 to 10 it
    // gives 16. A start 5 ticks ahead gives 4294967291, which the next line drops without an
    // entry.
    unsigned int elapsed = Psdk::getTickCount() - startTick;
    if (elapsed > kMaxElapsed) return;
    char text[48];
    snprintf(text, sizeof text, "Elapsed time: %u millisec", elapsed);
    LogData(name, text);
}
