#pragma once

#include <cstdint>
#include <ctime>

#include "core/base/ZelvaneObject.h"
#include "core/time/LocalZone.h"

class LogBase;
class StringBuffer;
class XString;
class ZelvaneFileTime;
struct _SYSTEMTIME;

// A calendar time, local or UTC. Beware: what takes a non-const object may convert it in place between the two.
class ZelvaneSysTime : public ZelvaneObject {
  public:
    ZelvaneSysTime() = default;

    void clear();
    void copyFrom(const ZelvaneSysTime& other);

    // ---- Setting
    void getCurrentGmt();
    void getCurrentLocal();
    // With local set, the caller has moved the seconds to local time already.
    void fromUnixTime(bool local, long long seconds);
    void fromTmStruct(bool local, const tm& t);
    void fromSYSTEMTIME(const _SYSTEMTIME& in, bool local);
    // YYMMDDHHMMSS; years 50 to 99 are 1950 to 1999. False for null alone.
    bool fromAsnUtcDateTime(const char* text);
    // The same with a choice of two or four digits for the year.
    bool fromX509(const char* text, bool fourDigitYear);
    void fromDosDateTime(unsigned short date, unsigned short time);
    // For what an application says: false also for a time zone that isn't known, which other readers take for UTC, and
    // for 31 February, which they take for March.
    bool setFromRfc822String(const char* text, LogBase& log);
    bool loadAnyFormat(const StringBuffer& text);
    bool addDays(int n);     // the result is local; false, and the same moment, beyond the calendar
    bool addSeconds(int n);  // the result is UTC
    void addOneSecond();
    int numDaysThisMonth();      // corrects a month outside 1 to 12
    uint16_t dayOfWeek() const;  // Sunday 0; that of the date, whatever a record or a text said

    // ---- Converting
    void toLocalSysTime();
    void toGmtSysTime();
    void toFileTime_gmt(ZelvaneFileTime& out) const;
    unsigned int toUnixTime_gmt() const { return static_cast<unsigned int>(toUnixTime_gmt64()); }
    long long toUnixTime_gmt64() const;
    void toTmStruct(tm& out) const;
    void toSYSTEMTIME(_SYSTEMTIME& out) const;
    int getIsDst();
    int getGmtOffsetInSeconds() const;  // east positive
    double toOleDate(bool local);
    bool fromOleDate(bool local, double date);
    bool isAfter(ZelvaneSysTime& other);
    int getNumDaysOld();  // -9999 when it can't be told
    void toDosDateTime(bool local, unsigned short& date, unsigned short& time);

    // ---- Texts
    void getIso8601Timestamp(StringBuffer& out) const;  // appends 20240102T030405Z
    void getRfc822String(StringBuffer& out);            // replaces
    void getRfc822StringX(XString& out);                // appends
    void logSysTime(const char* name, LogBase& log) const;

    uint16_t m_year = 0;
    uint16_t m_month = 0;  // 1 to 12
    uint16_t m_day = 0;
    uint16_t m_hour = 0;
    uint16_t m_minute = 0;
    uint16_t m_second = 0;
    uint16_t m_milliseconds = 0;
    bool m_local = false;
    bool m_timeOfDayKnown = true;  // directory listings may know less than a full time
    bool m_secondsKnown = true;
    bool m_unknownZone = false;
    bool m_isCorrected = false;  // the text that it was read from had a day or a time of day that doesn't exist
    int m_isDst = -1;            // unknown until getIsDst finds out
};
