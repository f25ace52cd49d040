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
    ZelvaneSysTime now;
    now.getCurrentGmt();
    char text[32];
    snprintf(text, sizeof text, "%u:%02u:%02u.%03u", now.m_hour, now.m_minute, now.m_second, now.m_milliseconds);
    LogData(name, text);
}

void LogBase::LogElapsedMs(const char* name, unsigned int startTick) {
    static constexpr unsigned int kMaxElapsed = 899999999;  // more comes from a start tick that lies ahead
    if (isDiscarding()) return;
    unsigned int elapsed = Psdk::getTickCount() - startTick;
    if (elapsed > kMaxElapsed) return;
    char text[48];
    snprintf(text, sizeof text, "Elapsed time: %u millisec", elapsed);
    LogData(name, text);
}
