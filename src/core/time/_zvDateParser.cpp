// The calendar and the dates that are written.
#include "core/time/_zvDateParser.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

#include "core/buffers/DataBuffer.h"
#include "core/platform/Psdk.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"
#include "core/time/ZelvaneFileTime.h"
#include "core/time/ZelvaneSysTime.h"

static const char* const kMonths[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                      "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
// Sunday comes first, to match DayOfWeek and tm_wday.
static const char* const kDays[] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};

// ---- The calendar ----

static bool isLeapYear(int year) { return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0); }

int _zvDateParser::daysInMonth(int year, int month) {
    static const int days[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    // With 0 days no day fits, so callers that check the day against this refuse a wrong month as
    // well.
    if (month < 1 || month > 12) return 0;
    return month == 2 && isLeapYear(year) ? 29 : days[month - 1];
}

bool _zvDateParser::exists(int year, int month, int day, int hour, int minute, int second) {
    // 24:00:00 passes, but 24:00:01 doesn't. Second 60 is let through below for leap seconds.
    const bool isMidnight = hour == 24 && minute == 0 && second == 0;  // that of the next day
    return year >= 1 && year <= 9999 && day >= 1 && day <= daysInMonth(year, month) && hour >= 0 &&
           (hour < 24 || isMidnight) && minute >= 0 && minute < 60 && second >= 0 && second <= 60;
}

// Both count in years that begin in March, so that the leap day comes last, and in eras of 400 years.
static constexpr long long kDaysPerEra = 146097;
// The first of January 1970 comes out as day 0: it lies in year 1969 of this count, so era 4 and
// year 369, and is day 306 of that year. 584388 + 134685 + 92 - 3 + 306 is 719468.
static constexpr long long kDaysBefore1970 = 719468;  // since 0000-03-01

long long _zvDateParser::daysSince1970(int year, int month, int day) {
    long long months = year * 12LL + month - 1;  // any month: 13 is January of the next year
    // Division cuts towards zero, so months below zero are shifted first to round down.
    long long y = (months >= 0 ? months : months - 11) / 12;
    int m = static_cast<int>(months - y * 12) + 1;
    if (m <= 2) --y;
    long long era = (y >= 0 ? y : y - 399) / 400;
    long long yearOfEra = y - era * 400;
    // Five months from March have 31, 30, 31, 30 and 31 days, 153 together, and so do the next
    // five. The formula gives the days before a month: April, number 1, has (153 + 2) / 5 = 31.
    long long dayOfYear = (153 * (m > 2 ? m - 3 : m + 9) + 2) / 5 + day - 1;
    return era * kDaysPerEra + yearOfEra * 365 + yearOfEra / 4 - yearOfEra / 100 + dayOfYear - kDaysBefore1970;
}

void _zvDateParser::dateFromDays(long long daysSince1970, int& year, int& month, int& day) {
    long long days = daysSince1970 + kDaysBefore1970;
    long long era = (days >= 0 ? days : days - (kDaysPerEra - 1)) / kDaysPerEra;
    long long dayOfEra = days - era * kDaysPerEra;
    // Takes the leap days off before dividing by 365; the last term keeps the final day of an era,
    // 146096, in year 399. Day 135080 gives (135080 - 92 + 3) / 365 = 369.
    long long yearOfEra = (dayOfEra - dayOfEra / 1460 + dayOfEra / 36524 - dayOfEra / 146096) / 365;
    long long dayOfYear = dayOfEra - (365 * yearOfEra + yearOfEra / 4 - yearOfEra / 100);
    int m = static_cast<int>((5 * dayOfYear + 2) / 153);
    day = static_cast<int>(dayOfYear - (153 * m + 2) / 5 + 1);
    month = m < 10 ? m + 3 : m - 9;
    // January and February belong to the year before in this count, so they get one year back.
    year = static_cast<int>(yearOfEra + era * 400 + (month <= 2));
}

int _zvDateParser::DayOfWeek(int year, int month, int day) {
    // Day 0 was a Thursday, number 4. The second step lifts negative remainders: day -1 gives 3,
    // Wednesday.
    return static_cast<int>(((daysSince1970(year, month, day) + 4) % 7 + 7) % 7);
}

// ---- OLE Automation dates ----

static constexpr double kFirstOleDate = -657434;
static constexpr double kLastOleDate = 2958465;
// OLE dates count from 1899-12-30, which is day 0.
static constexpr long long kOleDayOf1970 = 25569;
static constexpr int kSecondsPerDay = 86400;

bool _zvDateParser::TmToVariant(unsigned short year, unsigned short month, unsigned short day, unsigned short hour,
                                unsigned short minute, unsigned short second, double& out) {
    // Set before the checks, so a caller that ignores a failure, as toOleDate does, gets 1 January
    // 1900.
    out = 2.0;
    if (year > 9999 || day < 1 || day > daysInMonth(year, month)) return false;
    // A wrong time of day doesn't fail; the part in question becomes 0.
    if (hour >= 24) hour = 0;
    if (minute >= 60) minute = 0;
    if (second >= 60) second = 0;
    auto days = static_cast<double>(daysSince1970(year, month, day) + kOleDayOf1970);
    double fraction = (hour * 3600 + minute * 60 + second) / static_cast<double>(kSecondsPerDay);
    // The fraction counts away from zero even before day 0: -1.25 is 06:00 on 1899-12-29, one day
    // and not one and a quarter before the start.
    out = days < 0 ? days - fraction : days + fraction;
    return true;
}

// The range check is written as a negated condition so that NaN fails it too. On failure out stays
// untouched.
bool _zvDateParser::VariantToTm(double date, tm& out) {
    // The last day counts to its end.
    if (!(date > kFirstOleDate - 1 && date < kLastOleDate + 1)) return false;
    // A fraction in a double may fall just short of its second, and the casts below cut off. Half
    // a second more, in the direction of the sign, makes that rounding to the nearest.
    const double halfSecond = 0.5 / kSecondsPerDay;
    date += date < 0 ? -halfSecond : halfSecond;
    double days = std::trunc(date);
    // The limit keeps a product that rounds up to 86400 from showing as hour 24.
    int rest = std::min(static_cast<int>(std::fabs(date - days) * kSecondsPerDay), kSecondsPerDay - 1);

    int year, month, day;
    auto number = static_cast<long long>(days) - kOleDayOf1970;
    dateFromDays(number, year, month, day);
    out = {};
    out.tm_year = year - 1900;
    out.tm_mon = month - 1;
    out.tm_mday = day;
    out.tm_wday = DayOfWeek(year, month, day);
    out.tm_yday = static_cast<int>(number - daysSince1970(year, 1, 1));
    out.tm_hour = rest / 3600;
    out.tm_min = rest / 60 % 60;
    out.tm_sec = rest % 60;
    out.tm_isdst = -1;
    return true;
}

double _zvDateParser::SystemTimeToVariant(ZelvaneSysTime& t) { return t.toOleDate(true); }

void _zvDateParser::VariantToSystemTime(const double& date, ZelvaneSysTime& t) {
    tm fields;
    // A date out of range turns into the current time, in UTC, while a good one gives local
    // fields.
    if (!VariantToTm(date, fields)) {
        t.getCurrentGmt();
        return;
    }
    t.clear();
    t.fromTmStruct(true, fields);
}

int _zvDateParser::getNumDaysOld(ZelvaneSysTime& t) { return t.getNumDaysOld(); }

void _zvDateParser::checkFixSystemTime(ZelvaneSysTime& t) {
    ZelvaneSysTime now;
    now.getCurrentGmt();
    if (t.m_year < 1960 || t.m_year > 5000) t.m_year = now.m_year;
    if (t.m_month < 1 || t.m_month > 12) t.m_month = now.m_month;
    if (t.m_hour > 23) t.m_hour = now.m_hour;
    if (t.m_minute > 59) t.m_minute = now.m_minute;
    if (t.m_second > 59) t.m_second = now.m_second;
    if (t.m_milliseconds > 9999) t.m_milliseconds = now.m_milliseconds;
    // Comes last, since the length of the month depends on the year and month corrected above. Day
    // 1 exists in each of them.
    if (t.m_day < 1 || t.m_day > daysInMonth(t.m_year, t.m_month)) t.m_day = 1;
}

// ---- Writing ----

void _zvDateParser::secondsToTm(long long seconds, tm& out) {
    // Rounds down, so that the rest is in 0 to 86399: second -1 is day -1 with rest 86399,
    // 23:59:59 on 31 December 1969.
    const long long days = seconds / kSecondsPerDay - (seconds % kSecondsPerDay < 0);
    const int rest = static_cast<int>((seconds % kSecondsPerDay + kSecondsPerDay) % kSecondsPerDay);
    int year, month, day;
    dateFromDays(days, year, month, day);
    out = tm{};
    out.tm_year = static_cast<int>(year - 1900LL);
    out.tm_mon = month - 1;
    out.tm_mday = day;
    out.tm_wday = static_cast<int>(((days + 4) % 7 + 7) % 7);  // the first day was a Thursday
    out.tm_yday = static_cast<int>(days - daysSince1970(year, 1, 1));
    out.tm_hour = rest / 3600;
    out.tm_min = rest / 60 % 60;
    out.tm_sec = rest % 60;
}

// The format with what depends on the program's locale filled in, in English.
static std::string inEnglish(const char* format, const tm& t) {
    // What follows the three letters of the short name: "Wed" and "nesday", "Sep" and "tember".
    // May is complete already.
    static const char* const kDayEndings[] = {"day", "day", "sday", "nesday", "rsday", "day", "urday"};
    static const char* const kMonthEndings[] = {"uary", "ruary", "ch",     "il",   "",      "e",
                                                "y",    "ust",   "tember", "ober", "ember", "ember"};
    // Keeps fields out of range from reading beyond the tables.
    const int day = std::clamp(t.tm_wday, 0, 6), month = std::clamp(t.tm_mon, 0, 11);
    std::string out;
    for (const char* p = format; *p; ++p) {
        if (*p != '%' || !p[1]) {
            out += *p;
            continue;
        }
        // Letter and sign are taken as a pair, so the a in "%%a" stays plain text. Pairs not
        // handled here are copied unchanged and left to strftime, as are the numeric ones that
        // replace %x and %X.
        const char letter = *++p;
        if (letter == 'a' || letter == 'A')
            out.append(kDays[day]).append(letter == 'A' ? kDayEndings[day] : "");
        else if (letter == 'b' || letter == 'B')
            out.append(kMonths[month]).append(letter == 'B' ? kMonthEndings[month] : "");
        else if (letter == 'p')
            out += t.tm_hour < 12 ? "AM" : "PM";
        else if (letter == 'e')
            out += (t.tm_mday < 10 ? " " : "") + std::to_string(t.tm_mday);
        else if (letter == 'c')
            out += inEnglish("%a %b %e %X %Y", t);
        else if (letter == 'x')
            out += "%m/%d/%y";
        else if (letter == 'X' || letter == 'T')
            out += "%H:%M:%S";
        else
            out.append(p - 1, 2);
    }
    return out;
}

unsigned int _zvDateParser::strFtime(char* buf, unsigned int size, const char* format, const tm* t) {
    if (!buf || size == 0 || !t) return 0;
    // strftime gives 0 when the text doesn't fit, and what buf holds then is undefined. Otherwise
    // the result is the length without the terminator.
    return static_cast<unsigned int>(strftime(buf, size, inEnglish(format ? format : "%c", *t).c_str(), t));
}

// Month 0 gives "Jan" and 13 gives "Dec".
const char* _zvDateParser::monthName(int month) { return kMonths[std::clamp(month, 1, 12) - 1]; }

static void appendOffset(const char* format, int minutes, StringBuffer& out) {
    char text[24];
    // The sign is written apart from the numbers, as -30 / 60 is 0 and would lose it: -30 minutes
    // give -0030, and -210 give -0330.
    snprintf(text, sizeof text, format, minutes < 0 ? '-' : '+', std::abs(minutes) / 60, std::abs(minutes) % 60);
    out.append(text);
}

void _zvDateParser::toBiasStr(int minutes, StringBuffer& out) { appendOffset("%c%02d%02d", minutes, out); }
void _zvDateParser::toRfc3339Offset(int minutes, StringBuffer& out) { appendOffset("%c%02d:%02d", minutes, out); }

void _zvDateParser::generateDateRFC822(ZelvaneSysTime& t, StringBuffer& out) {
    if (t.m_month < 1 || t.m_month > 12) t.m_month = 1;
    int offset = 0;
    if (t.m_local) {
        // Settles m_isDst before the offset is read, so the object keeps the reading that was
        // written.
        t.getIsDst();
        offset = t.getGmtOffsetInSeconds() / 60;
    }
    char text[64];
    snprintf(text, sizeof text, "%s, %02d %s %d %02d:%02d:%02d ", kDays[t.dayOfWeek()], t.m_day, monthName(t.m_month),
             t.m_year, t.m_hour, t.m_minute, t.m_second);
    out.setString(text);
    // Local time counts as GMT too while its offset is 0.
    if (offset == 0)
        out.append("GMT");
    else
        toBiasStr(offset, out);
}

void _zvDateParser::SysTimeToAtomDate(ZelvaneSysTime& t, StringBuffer& out, bool withMs) {
    const int milliseconds = t.m_milliseconds;  // the conversion drops them
    t.toGmtSysTime();
    char text[64];
    int n = snprintf(text, sizeof text, "%04d-%02d-%02dT%02d:%02d:%02d", t.m_year, t.m_month, t.m_day, t.m_hour,
                     t.m_minute, t.m_second);
    // n is the length so far, so the fraction goes over the terminator.
    if (withMs) snprintf(text + n, sizeof text - n, ".%03d", milliseconds);
    out.setString(text);
    out.appendChar('Z');
}

void _zvDateParser::SysTimeToRfc3339(ZelvaneSysTime& t, bool local, bool withMs, StringBuffer& out, bool withSeconds) {
    if (!local) {
        SysTimeToAtomDate(t, out, withMs);
        return;
    }
    // Saved because the conversion to local time sets them to 0.
    const int milliseconds = t.m_milliseconds;
    t.toLocalSysTime();
    char text[64];
    int n = snprintf(text, sizeof text, "%04d-%02d-%02dT%02d:%02d", t.m_year, t.m_month, t.m_day, t.m_hour, t.m_minute);
    if (withSeconds) n += snprintf(text + n, sizeof text - n, ":%02d", t.m_second);
    if (withMs) snprintf(text + n, sizeof text - n, ".%03d", milliseconds);
    out.setString(text);
    // Offset 0 is written as +00:00 here, where the branch for UTC writes Z.
    toRfc3339Offset(t.getGmtOffsetInSeconds() / 60, out);
}

static void pdfDate(const char* format, ZelvaneSysTime& t, StringBuffer& out) {
    t.toLocalSysTime();
    t.getIsDst();
    char text[64];
    snprintf(text, sizeof text, format, t.m_year, t.m_month, t.m_day, t.m_hour, t.m_minute, t.m_second);
    out.setString(text);
    // PDF dates put apostrophes in the offset: 09:30 on 28 April 2026 at +2 hours becomes
    // D:20260428093000+02'00'.
    appendOffset("%c%02d'%02d'", t.getGmtOffsetInSeconds() / 60, out);
}

void _zvDateParser::generatePdfMDate(ZelvaneSysTime& t, StringBuffer& out) {
    pdfDate("D:%d%02d%02d%02d%02d%02d", t, out);
}
void _zvDateParser::generatePdfVisibleSigDate(ZelvaneSysTime& t, StringBuffer& out) {
    pdfDate("%d.%02d.%02d %02d:%02d:%02d ", t, out);
}

void _zvDateParser::generatePdfPropBuildDate(ZelvaneSysTime& t, StringBuffer& out) {
    if (t.m_month < 1 || t.m_month > 12) t.m_month = 1;
    char text[64];
    // The fields are written as they stand, without conversion or offset, such as "Jan 5 2026
    // 07:08:09".
    snprintf(text, sizeof text, "%s %d %d %02d:%02d:%02d", monthName(t.m_month), t.m_day, t.m_year, t.m_hour,
             t.m_minute, t.m_second);
    out.setString(text);
}

static void currentTime(const char* format, StringBuffer& out) {
    // Fields and offset come from this one reading, so they agree even if the clocks change
    // meanwhile.
    const int64_t now = Psdk::getCurrentUnixTime();
    tm t{};
    zv_localtime_r(&now, &t);
    char text[64];
    _zvDateParser::strFtime(text, sizeof text, format, &t);
    out.setString(text);
    _zvDateParser::toBiasStr(localOffsetAt(now).seconds / 60, out);
}

void _zvDateParser::generateCurrentDateRFC822(StringBuffer& out) { currentTime("%a, %d %b %Y %H:%M:%S ", out); }
void _zvDateParser::generateCurrentDateAtom(StringBuffer& out) { currentTime("%Y-%m-%dT%H:%M:%S", out); }

void _zvDateParser::generateCurrentGmtDateRFC822(StringBuffer& out) {
    ZelvaneSysTime now;
    now.getCurrentGmt();
    generateDateRFC822(now, out);
    // The time is UTC, so generateDateRFC822 has ended the text with GMT, which is three letters.
    out.shorten(3);  // its zone word
    out.append("+0000");
}

void _zvDateParser::FileTimeToStringGmt(const ZelvaneFileTime& ft, StringBuffer& out) {
    ZelvaneSysTime t;
    ft.toSystemTime_gmt(t);
    char text[64];
    snprintf(text, sizeof text, "%02d/%02d/%04d %02d:%02d:%02d", t.m_month, t.m_day, t.m_year, t.m_hour, t.m_minute,
             t.m_second);
    out.append(text);
}

void _zvDateParser::AppendCurrentUtcFileTime(DataBuffer& out) {
    ZelvaneFileTime now;
    now.getCurrentGmt();
    unsigned char bytes[8];
    // The low half goes first, which makes the eight bytes one little-endian 64-bit number. They
    // replace what out held.
    zvWriteLittleEndian32(true, now.getLowDateTime(), bytes);
    zvWriteLittleEndian32(true, now.getHighDateTime(), bytes + 4);
    out.clear();
    out.append(bytes, sizeof bytes);
}
