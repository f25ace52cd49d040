#pragma once

#include <cstdint>

class LogBase;
class ZelvaneSysTime;
struct _FILETIME;

// A point in time: seconds since 1970-01-01 UTC, before that negative.
class ZelvaneFileTime {
  public:
    void clear() { *this = ZelvaneFileTime(); }
    void copyFrom(const ZelvaneFileTime& other) { *this = other; }

    void getCurrentGmt();
    void getCurrentLocal();
    // Moves the value by the local offset from UTC in force then, so that its UTC fields read as local time.
    void toLocalFileTime_careful();
    void fromLocalFileTime();  // the way back

    void fromUnixTime32(unsigned int seconds, unsigned int unused = 0);
    unsigned int toUnixTime32() const { return static_cast<unsigned int>(m_seconds); }
    void fromUnixTime64(long long seconds) { m_seconds = seconds; }
    long long toUnixTime64() const { return m_seconds; }

    void toSystemTime_gmt(ZelvaneSysTime& out) const;
    // For a value that was moved to local time already.
    void toSystemTime_local(ZelvaneSysTime& out) const;

    // Windows file times.
    void toFILETIME(_FILETIME& out) const;
    void fromFILETIME(const _FILETIME& in);
    void fromWindowsTicks(unsigned long long ticks);  // both its halves
    unsigned int getLowDateTime() const;
    unsigned int getHighDateTime() const;

    // 100-nanosecond ticks since the year 1.
    long long getDateTimeTicks() const;
    void fromDateTimeTicks(long long ticks);

    static int compareFileTimeExact(const ZelvaneFileTime& a, const ZelvaneFileTime& b);
    static int compareFileTimeNearestSec(const ZelvaneFileTime& a, const ZelvaneFileTime& b);  // low 32 bits only

    // A DOS date read as UTC; the current time when it names no day.
    static unsigned int dosDateTimeToUnixTime32(unsigned short date, unsigned short time);

    void logFileTimeAsGmt(const char* name, LogBase& log) const;

    // Directory listings may know less than a full time. These travel with the value.
    bool m_timeOfDayKnown = true;
    bool m_secondsKnown = true;
    bool m_unknownZone = false;

  private:
    long long m_seconds = 0;
};
