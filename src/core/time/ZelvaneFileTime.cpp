/*
 * Keeps a moment as whole seconds since 1970 and converts it to and from local time, Windows file
 * times, ticks since the year 1 and calendar fields. Each conversion starts from or ends in
 * m_seconds, so parts of a second are lost. Nothing in the object records whether the value was
 * moved to local time: the caller has to know, and must move it once only.
 */
#include "core/time/ZelvaneFileTime.h"

#include <ctime>

#include "core/log/LogBase.h"
#include "core/platform/Psdk.h"
#include "core/time/_zvDateParser.h"
#include "core/time/ZelvaneSysTime.h"

static constexpr long long kTicksPerSecond = 10000000;  // of 100 ns
static constexpr long long kSecondsFrom1601 = 11644473600;
static constexpr long long kSecondsFromYear1 = 62135596800;

void ZelvaneFileTime::getCurrentGmt() {
    clear();
    m_seconds = Psdk::getCurrentUnixTime();
}

void ZelvaneFileTime::getCurrentLocal() {
    getCurrentGmt();
    toLocalFileTime_careful();
}

void ZelvaneFileTime::toLocalFileTime_careful() { m_seconds = gmtUnixToLocalUnix(m_seconds); }

void ZelvaneFileTime::fromLocalFileTime() {
    // The offset depends on the UTC time that is sought, so a first guess reads the local value as
    // UTC. Where clocks go from +1 to +2 hours at 01:00 UTC, local 01:30 that day first gives +2
    // and 23:30 UTC, where +1 holds, and so 00:30 UTC.
    m_seconds -= localOffsetAt(m_seconds - localOffsetAt(m_seconds).seconds).seconds;
}

void ZelvaneFileTime::fromUnixTime32(unsigned int seconds, unsigned int) { m_seconds = seconds; }

void ZelvaneFileTime::toSystemTime_gmt(ZelvaneSysTime& out) const {
    out.fromUnixTime(false, m_seconds);
    // Set after fromUnixTime, which resets these flags.
    out.m_timeOfDayKnown = m_timeOfDayKnown;
    out.m_secondsKnown = m_secondsKnown;
    out.m_unknownZone = m_unknownZone;
}

void ZelvaneFileTime::toSystemTime_local(ZelvaneSysTime& out) const {
    toSystemTime_gmt(out);
    out.m_local = true;
}

static unsigned long long windowsTicks(long long seconds) {
    return static_cast<unsigned long long>(seconds + kSecondsFrom1601) * kTicksPerSecond;
}

// Whole seconds towards 1970. In unsigned arithmetic, since senseless values don't fit.
static long long secondsFromTicks(unsigned long long ticks, long long secondsBefore1970) {
    // Ticks 15000000 short of 1970 give -1, since the division cuts off the fraction.
    return static_cast<long long>(ticks - static_cast<unsigned long long>(secondsBefore1970 * kTicksPerSecond)) /
           kTicksPerSecond;
}

void ZelvaneFileTime::fromWindowsTicks(unsigned long long ticks) {
    m_seconds = secondsFromTicks(ticks, kSecondsFrom1601);
}

unsigned int ZelvaneFileTime::getLowDateTime() const { return static_cast<unsigned int>(windowsTicks(m_seconds)); }
unsigned int ZelvaneFileTime::getHighDateTime() const {
    return static_cast<unsigned int>(windowsTicks(m_seconds) >> 32);
}

long long ZelvaneFileTime::getDateTimeTicks() const {
    // In unsigned arithmetic, since dates in a far future don't fit.
    return static_cast<long long>(static_cast<unsigned long long>(m_seconds + kSecondsFromYear1) * kTicksPerSecond);
}

void ZelvaneFileTime::fromDateTimeTicks(long long ticks) {
    m_seconds = secondsFromTicks(static_cast<unsigned long long>(ticks), kSecondsFromYear1);
}

static int order(long long a, long long b) { return a < b ? -1 : a > b; }

int ZelvaneFileTime::compareFileTimeExact(const ZelvaneFileTime& a, const ZelvaneFileTime& b) {
    return order(a.m_seconds, b.m_seconds);
}

int ZelvaneFileTime::compareFileTimeNearestSec(const ZelvaneFileTime& a, const ZelvaneFileTime& b) {
    return order(a.toUnixTime32(), b.toUnixTime32());
}

unsigned int ZelvaneFileTime::dosDateTimeToUnixTime32(unsigned short date, unsigned short time) {
    ZelvaneSysTime t;
    t.fromDosDateTime(date, time);
    // fromDosDateTime marks the fields as local; without this the zone's offset would be taken
    // off.
    t.m_local = false;
    return t.toUnixTime_gmt();
}

void ZelvaneFileTime::logFileTimeAsGmt(const char* name, LogBase& log) const {
    ZelvaneSysTime t;
    toSystemTime_gmt(t);
    t.logSysTime(name, log);
}
