#pragma once

#include <ctime>

class DataBuffer;
class LogBase;
class StringBuffer;
class ZelvaneFileTime;
class ZelvaneSysTime;

// Reads and writes the textual dates of mail, HTTP, XML, JSON and PDF, and OLE Automation dates. Writers replace out
// unless they are said to append, and may convert the time that they are given between local and UTC.
class _zvDateParser {
  public:
    // ---- Writing
    static void generateDateRFC822(ZelvaneSysTime& t, StringBuffer& out);
    static void SysTimeToRfc3339(ZelvaneSysTime& t, bool local, bool withMs, StringBuffer& out, bool withSeconds);
    static void SysTimeToAtomDate(ZelvaneSysTime& t, StringBuffer& out, bool withMs);
    static void generatePdfMDate(ZelvaneSysTime& t, StringBuffer& out);
    static void generatePdfVisibleSigDate(ZelvaneSysTime& t, StringBuffer& out);
    static void generatePdfPropBuildDate(ZelvaneSysTime& t, StringBuffer& out);
    static void generateCurrentGmtDateRFC822(StringBuffer& out);
    static void generateCurrentDateRFC822(StringBuffer& out);
    static void generateCurrentDateAtom(StringBuffer& out);
    static void FileTimeToStringGmt(const ZelvaneFileTime& t, StringBuffer& out);  // appends 03/05/2024 13:03:09
    static void AppendCurrentUtcFileTime(DataBuffer& out);                         // replaces: a Windows file time
    static void toBiasStr(int minutes, StringBuffer& out);                         // appends +0100
    static void toRfc3339Offset(int minutes, StringBuffer& out);                   // appends +01:00
    static const char* monthName(int month);                                       // Jan to Dec
    // As gmtime, for any year.
    static void secondsToTm(long long seconds, tm& out);
    // As strftime in the C locale; 0 when the text doesn't fit.
    static unsigned int strFtime(char* buf, unsigned int size, const char* format, const tm* t);

    // ---- Reading
    // A text that is no date mostly leaves the current local time in t, and false. A zone whose name isn't known counts
    // as UTC, and t.m_unknownZone says so. 31 February is 2 or 3 March, and 25:00 the next day; t.m_isCorrected says
    // so.
    static bool parseRFC822Date(const char* text, ZelvaneSysTime& t, LogBase& log);
    // errCode, which may be null: 0, or 1 to 4 for the date, the T, the time or the offset.
    static bool AtomDateToSysTime(const StringBuffer& text, ZelvaneSysTime& t, int* errCode);

    // ---- The calendar
    static int DayOfWeek(int year, int month, int day);
    static int daysInMonth(int year, int month);
    // The years are 1 to 9999. In seconds since 1970:
    static constexpr long long kFirstSecond = -62135596800, kLastSecond = 253402300799;
    // Whether there is such a day and time of day, which may be a leap second.
    static bool exists(int year, int month, int day, int hour, int minute, int second);
    static long long daysSince1970(int year, int month, int day);
    static void dateFromDays(long long daysSince1970, int& year, int& month, int& day);

    // OLE Automation dates: days since 1899-12-30 and the fraction of the day.
    static bool TmToVariant(unsigned short year, unsigned short month, unsigned short day, unsigned short hour,
                            unsigned short minute, unsigned short second, double& out);
    static bool VariantToTm(double date, tm& out);
    static double SystemTimeToVariant(ZelvaneSysTime& t);
    static void VariantToSystemTime(const double& date, ZelvaneSysTime& t);
    static int getNumDaysOld(ZelvaneSysTime& t);

    // Replaces what is out of range by the current time's.
    static void checkFixSystemTime(ZelvaneSysTime& t);
};
