#include "core/time/_zvDateParser.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "core/platform/Psdk.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"
#include "core/time/ZelvaneFileTime.h"
#include "core/time/ZelvaneSysTime.h"

static const char* const kMonths[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                      "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
static const char* const kDays[] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};

// ---- The calendar ----

static bool isLeapYear(int year) { return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0); }

int _zvDateParser::daysInMonth(int year, int month) {
    static const int days[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    if (month < 1 || month > 12) return 0;
    return month == 2 && isLeapYear(year) ? 29 : days[month - 1];
}

bool _zvDateParser::exists(int year, int month, int day, int hour, int minute, int second) {
    const bool isMidnight = hour == 24 && minute == 0 && second == 0;  // that of the next day
    return year >= 1 && year <= 9999 && day >= 1 && day <= daysInMonth(year, month) && hour >= 0 &&
           (hour < 24 || isMidnight) && minute >= 0 && minute < 60 && second >= 0 && second <= 60;
}

// Both count in years that begin in March, so that the leap day comes last, and in eras of 400 years.
static constexpr long long kDaysPerEra = 146097;
static constexpr long long kDaysBefore1970 = 719468;  // since 0000-03-01

long long _zvDateParser::daysSince1970(int year, int month, int day) {
    long long months = year * 12LL + month - 1;  // any month: 13 is January of the next year
    long long y = (months >= 0 ? months : months - 11) / 12;
    int m = static_cast<int>(months - y * 12) + 1;
    if (m <= 2) --y;
    long long era = (y >= 0 ? y : y - 399) / 400;
    long long yearOfEra = y - era * 400;
    long long dayOfYear = (153 * (m > 2 ? m - 3 : m + 9) + 2) / 5 + day - 1;
    return era * kDaysPerEra + yearOfEra * 365 + yearOfEra / 4 - yearOfEra / 100 + dayOfYear - kDaysBefore1970;
}

void _zvDateParser::dateFromDays(long long daysSince1970, int& year, int& month, int& day) {
    long long days = daysSince1970 + kDaysBefore1970;
    long long era = (days >= 0 ? days : days - (kDaysPerEra - 1)) / kDaysPerEra;
    long long dayOfEra = days - era * kDaysPerEra;
    long long yearOfEra = (dayOfEra - dayOfEra / 1460 + dayOfEra / 36524 - dayOfEra / 146096) / 365;
    long long dayOfYear = dayOfEra - (365 * yearOfEra + yearOfEra / 4 - yearOfEra / 100);
    int m = static_cast<int>((5 * dayOfYear + 2) / 153);
    day = static_cast<int>(dayOfYear - (153 * m + 2) / 5 + 1);
    month = m < 10 ? m + 3 : m - 9;
    year = static_cast<int>(yearOfEra + era * 400 + (month <= 2));
}

int _zvDateParser::DayOfWeek(int year, int month, int day) {
    return static_cast<int>(((daysSince1970(year, month, day) + 4) % 7 + 7) % 7);
}

// ---- OLE Automation dates ----

static constexpr double kFirstOleDate = -657434;
static constexpr double kLastOleDate = 2958465;
static constexpr long long kOleDayOf1970 = 25569;
static constexpr int kSecondsPerDay = 86400;

bool _zvDateParser::TmToVariant(unsigned short year, unsigned short month, unsigned short day, unsigned short hour,
                                unsigned short minute, unsigned short second, double& out) {
    out = 2.0;
    if (year > 9999 || day < 1 || day > daysInMonth(year, month)) return false;
    if (hour >= 24) hour = 0;
    if (minute >= 60) minute = 0;
    if (second >= 60) second = 0;
    auto days = static_cast<double>(daysSince1970(year, month, day) + kOleDayOf1970);
    double fraction = (hour * 3600 + minute * 60 + second) / static_cast<double>(kSecondsPerDay);
    out = days < 0 ? days - fraction : days + fraction;
    return true;
}

bool _zvDateParser::VariantToTm(double date, tm& out) {
    // The last day counts to its end.
    if (!(date > kFirstOleDate - 1 && date < kLastOleDate + 1)) return false;
    const double halfSecond = 0.5 / kSecondsPerDay;
    date += date < 0 ? -halfSecond : halfSecond;
    double days = std::trunc(date);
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
    if (t.m_day < 1 || t.m_day > daysInMonth(t.m_year, t.m_month)) t.m_day = 1;
}

// ---- Writing ----

void _zvDateParser::secondsToTm(long long seconds, tm& out) {
    constexpr int kSecondsPerDay = 86400;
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
    static const char* const kDayEndings[] = {"day", "day", "sday", "nesday", "rsday", "day", "urday"};
    static const char* const kMonthEndings[] = {"uary", "ruary", "ch",     "il",   "",      "e",
                                                "y",    "ust",   "tember", "ober", "ember", "ember"};
    const int day = std::clamp(t.tm_wday, 0, 6), month = std::clamp(t.tm_mon, 0, 11);
    std::string out;
    for (const char* p = format; *p; ++p) {
        if (*p != '%' || !p[1]) {
            out += *p;
            continue;
        }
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
    return static_cast<unsigned int>(strftime(buf, size, inEnglish(format ? format : "%c", *t).c_str(), t));
}

const char* _zvDateParser::monthName(int month) { return kMonths[std::clamp(month, 1, 12) - 1]; }

static void appendOffset(const char* format, int minutes, StringBuffer& out) {
    char text[24];
    snprintf(text, sizeof text, format, minutes < 0 ? '-' : '+', std::abs(minutes) / 60, std::abs(minutes) % 60);
    out.append(text);
}

void _zvDateParser::toBiasStr(int minutes, StringBuffer& out) { appendOffset("%c%02d%02d", minutes, out); }
void _zvDateParser::toRfc3339Offset(int minutes, StringBuffer& out) { appendOffset("%c%02d:%02d", minutes, out); }

void _zvDateParser::generateDateRFC822(ZelvaneSysTime& t, StringBuffer& out) {
    if (t.m_month < 1 || t.m_month > 12) t.m_month = 1;
    int offset = 0;
    if (t.m_local) {
        t.getIsDst();
        offset = t.getGmtOffsetInSeconds() / 60;
    }
    char text[64];
    snprintf(text, sizeof text, "%s, %02d %s %d %02d:%02d:%02d ", kDays[t.dayOfWeek()], t.m_day, monthName(t.m_month),
             t.m_year, t.m_hour, t.m_minute, t.m_second);
    out.setString(text);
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
    if (withMs) snprintf(text + n, sizeof text - n, ".%03d", milliseconds);
    out.setString(text);
    out.appendChar('Z');
}

void _zvDateParser::SysTimeToRfc3339(ZelvaneSysTime& t, bool local, bool withMs, StringBuffer& out, bool withSeconds) {
    if (!local) {
        SysTimeToAtomDate(t, out, withMs);
        return;
    }
    const int milliseconds = t.m_milliseconds;
    t.toLocalSysTime();
    char text[64];
    int n = snprintf(text, sizeof text, "%04d-%02d-%02dT%02d:%02d", t.m_year, t.m_month, t.m_day, t.m_hour, t.m_minute);
    if (withSeconds) n += snprintf(text + n, sizeof text - n, ":%02d", t.m_second);
    if (withMs) snprintf(text + n, sizeof text - n, ".%03d", milliseconds);
    out.setString(text);
    toRfc3339Offset(t.getGmtOffsetInSeconds() / 60, out);
}

static void pdfDate(const char* format, ZelvaneSysTime& t, StringBuffer& out) {
    t.toLocalSysTime();
    t.getIsDst();
    char text[64];
    snprintf(text, sizeof text, format, t.m_year, t.m_month, t.m_day, t.m_hour, t.m_minute, t.m_second);
    out.setString(text);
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
    snprintf(text, sizeof text, "%s %d %d %02d:%02d:%02d", monthName(t.m_month), t.m_day, t.m_year, t.m_hour,
             t.m_minute, t.m_second);
    out.setString(text);
}

static void currentTime(const char* format, StringBuffer& out) {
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
    zvWriteLittleEndian32(true, now.getLowDateTime(), bytes);
    zvWriteLittleEndian32(true, now.getHighDateTime(), bytes + 4);
    out.clear();
    out.append(bytes, sizeof bytes);
}

// ---- Reading ----

static int readNumber(const char*& p, int maxDigits) {
    int value = 0;
    for (int i = 0; i < maxDigits && *p >= '0' && *p <= '9'; ++i) value = value * 10 + (*p++ - '0');
    return value;
}

static bool isDigit(char c) { return c >= '0' && c <= '9'; }

// A word's minutes east of UTC. Of an unknown one it says so, and 0.
static int zoneMinutes(std::string word, bool& isKnown) {
    word.erase(word.find_last_not_of("),;\r\n") + 1);
    word.erase(0, word.find_first_not_of('('));

    static const struct {
        const char* name;
        int hours;
    } zones[] = {{"est", -5}, {"edt", -4}, {"cst", -6}, {"cdt", -5}, {"mst", -7}, {"mdt", -6}, {"pst", -8}, {"pdt", -7},
                 {"a", -1},   {"m", -12},  {"n", 1},    {"y", 12},   {"", 0},     {"z", 0},    {"ut", 0},   {"utc", 0},
                 {"gmt", 0},  {"wet", 0},  {"west", 1}, {"bst", 1},  {"cet", 1},  {"cest", 2}, {"met", 1},  {"mest", 2},
                 {"mez", 1},  {"mesz", 2}, {"eet", 2},  {"eest", 3}, {"msk", 3}};
    for (const auto& zone : zones)
        if (word == zone.name) return zone.hours * 60;
    isKnown = false;
    return 0;
}

bool _zvDateParser::AtomDateToSysTime(const StringBuffer& text, ZelvaneSysTime& t, int* errCode) {
    int unasked;
    int& code = errCode ? *errCode : unasked;
    t.m_milliseconds = 0;
    const char* p = text.getString();

    // Three numbers, apart or run together (2024-03-05, 20240305; 14:30:09, 143009).
    auto readThree = [&p](int firstDigits, char separator, int(&values)[3]) {
        while (*p == ' ') ++p;
        const char* start = p;
        while (isDigit(*p)) ++p;
        const bool together = *p != separator && *p != ' ';
        p = start;
        for (int i = 0; i < 3; ++i) {
            if (!together)
                while (*p == separator || *p == ' ') ++p;
            if (!isDigit(*p)) return false;
            values[i] = readNumber(p, together ? (i == 0 ? firstDigits : 2) : 6);
        }
        return true;
    };

    int date[3], time[3];
    code = 1;
    if (!readThree(4, '-', date)) return false;
    if (date[0] < 1 || date[0] > 9999 || date[2] < 1 || date[2] > daysInMonth(date[0], date[1])) return false;
    t.m_year = static_cast<uint16_t>(date[0]);
    t.m_month = static_cast<uint16_t>(date[1]);
    t.m_day = static_cast<uint16_t>(date[2]);

    code = 2;
    p = strchr(p, 'T');
    if (!p) return false;
    ++p;
    code = 3;
    if (!readThree(2, ':', time) || time[0] > 24 || time[1] > 59 || time[2] > 60) return false;
    t.m_second = static_cast<uint16_t>(time[2]);

    code = 4;
    std::string zone;  // behind the fraction, and mostly Z
    p += strspn(p, ".,0123456789 ");
    for (char c; (c = static_cast<char>(*p | 0x20)) >= 'a' && c <= 'z'; ++p) zone += c;
    p += strspn(p, " ");
    // Such as the typographic minus. What may stand there is a name in brackets.
    bool isKnownZone = zone != "am" && zone != "pm" && (!*p || strchr("+-[(\r\n\t", *p));
    p = *p == '[' ? "" : p + strcspn(p, "+-");
    int offset = 0;
    if (!*p) {
        offset = zoneMinutes(zone, isKnownZone);
    } else {
        const bool west = *p++ == '-';
        if (!isDigit(*p)) return false;
        const int hours = readNumber(p, 2);
        if (hours > 23) return false;
        if (*p == ':') ++p;
        offset = hours * 60 + readNumber(p, 2);
        if (west) offset = -offset;
    }

    int minute = time[0] * 60 + time[1] - offset;
    if (minute < 0 || minute >= 1440) {
        int year, month, day;
        int shift = minute < 0 ? -1 : 1;
        dateFromDays(daysSince1970(t.m_year, t.m_month, t.m_day) + shift, year, month, day);
        if (year < 1 || year > 9999) return false;
        t.m_year = static_cast<uint16_t>(year);
        t.m_month = static_cast<uint16_t>(month);
        t.m_day = static_cast<uint16_t>(day);
        minute -= shift * 1440;
    }
    t.m_hour = static_cast<uint16_t>(minute / 60);
    t.m_minute = static_cast<uint16_t>(minute % 60);
    t.m_local = false;
    t.m_isDst = -1;
    t.m_unknownZone = !isKnownZone;
    code = 0;
    return true;
}

namespace {

bool isBlank(char c) { return c == ' ' || c == '\t'; }

const char* skipAny(const char* p, const char* set) { return p + strspn(p, set); }

// The index of the three letters at p in the list, or -1.
int indexOfWord(const char* p, const char* list) {
    for (int i = 0; list[3 * i]; ++i)
        if (strncmp(p, list + 3 * i, 3) == 0) return i;
    return -1;
}

// 0 to 11, or -1. The second list has what mailers in other languages write.
int monthOf(const char* word) {
    if (strlen(word) < 3) return -1;
    int month = indexOfWord(word, "janfebmaraprmayjunjulaugsepoctnovdec");
    return month >= 0 ? month : indexOfWord(word, "ianfevmaraprmaijunjulaugsetoktnovdez");
}

// "Eastern Standard Time" and its kin as their short names.
const char* shortZone(const char* text) {
    static const char* const zones[][2] = {
        {"eastern standard time", "est"},  {"central standard time", "cst"}, {"mountain standard time", "mst"},
        {"pacific standard time", "pst"},  {"eastern daylight time", "edt"}, {"central daylight time", "cdt"},
        {"mountain daylight time", "mdt"}, {"pacific daylight time", "pdt"},
    };
    for (auto& zone : zones)
        if (strcmp(text, zone[0]) == 0) return zone[1];
    return text;
}

// The next word after the rest of the current one, at p afterwards; "gmt" when the text has ended.
std::string nextZoneWord(const char*& p) {
    while (*p && !isBlank(*p)) ++p;
    p = skipAny(p, " \t");
    const bool countsFromUtc = strncmp(p, "gmt", 3) == 0 || strncmp(p, "utc", 3) == 0;
    if (countsFromUtc && (p[3] == '+' || p[3] == '-') && isDigit(p[4])) p += 3;
    if (*p == '+') ++p;
    p = skipAny(p, " \t");
    if (!*p) return "gmt";
    p = shortZone(p);
    return std::string(p, strcspn(p, " \t"));
}

const char* lastWord(const char* text) {
    const char* word = text;
    for (const char* p = text; *p; ++p) {
        if (!isBlank(*p) && (p == text || isBlank(p[-1]))) word = p;
    }
    return word;
}

enum Outcome { kRead, kNothingThere, kNoDate };

// Reads a lower-case text. A reason is logged for what is no date.
Outcome readRfc822(const char* p, ZelvaneSysTime& t, LogBase& log) {
    auto noDate = [&log](const char* reason) {
        log.LogError(reason);
        return kNoDate;
    };
    p = skipAny(p, " \t");
    if (!*p) return kNothingThere;
    if (indexOfWord(p, "sunmontuewedthufrisat") >= 0) {
        p = skipAny(p + strcspn(p, " \t,"), " \t");
        if (*p == ',') ++p;
        p = skipAny(p, " \t");
        if (!*p) return kNothingThere;
    }

    auto readDay = [&p](int& day) {
        day = readNumber(p, 3);
        return !isDigit(*p);
    };
    auto readMonth = [&p](std::string& word) {
        constexpr size_t kLongestMonth = 9;
        word.assign(p, strcspn(p, " \t\n-,."));
        p += word.size();
        return word.size() <= kLongestMonth;
    };
    const char* const badDay = "parseRfc822Date: day part contains non-numeric chars";
    const char* const badMonth = "parseRfc822Date: month string is too long";
    int day = 0;
    std::string monthWord;
    if (isDigit(*p)) {
        if (!readDay(day)) return noDate(badDay);
        if (day < 1 || day > 31) return noDate("parseRfc822Date: day out of range (1-31)");
        p = skipAny(p, " \t-.");
        if (!readMonth(monthWord)) return noDate(badMonth);
    } else {
        if (!readMonth(monthWord)) return noDate(badMonth);
        p = skipAny(p, " \t-.");
        if (!readDay(day)) return noDate(badDay);
    }

    p = skipAny(p, " \t-,.");
    // C's asctime and the programs that use it write "Nov 6 08:49:37 1994", in UTC, or with a zone before the year.
    const char* const clock = p[strspn(p, "0123456789")] == ':' ? p : nullptr;
    if (clock) p = lastWord(p);
    const char* const yearText = p;
    int year = readNumber(p, 6);
    if (isDigit(*p)) return noDate("parseRfc822Date: year string is too long");
    const bool hasYear = p != yearText && *p != ':';
    if (year <= 999) year += year > 49 ? 1900 : 2000;
    p = skipAny(p, " \t");
    int month = monthOf(monthWord.c_str());
    if (month < 0) {
        log.LogError("parseRfc822Date: invalid month abbreviation");
        log.LogData("monthAbbrev", monthWord.c_str());
        return kNoDate;
    }
    if (!hasYear) return noDate("parseRfc822Date: there is no year");

    if (clock) p = clock;
    int hour = 0, minute = 0, second = 0;
    if (*p && sscanf(p, "%6d:%6d:%6d", &hour, &minute, &second) < 2)
        return noDate("parseRfc822Date: HH:MM:SS not found");

    std::string zone = nextZoneWord(p);
    if (log.m_verboseLogging) log.LogData("zoneStr", zone.c_str());
    if (zone == "pm" || zone == "am") {
        if (zone == "pm" && hour < 12) hour += 12;
        if (zone == "am" && hour == 12) hour = 0;
        zone = nextZoneWord(p);
    }
    int offset = 0;
    bool isKnownZone = true;
    const bool isYear = clock && isDigit(zone[0]) && zone.size() == 4 && p == lastWord(p);
    if (!isYear && (isDigit(zone[0]) || zone[0] == '-')) {
        const char* digits = zone.c_str();
        const bool west = *digits == '-';
        if (west) ++digits;
        if (!isDigit(*digits)) return noDate("parseRfc822Date: invalid timezone");
        int hours = readNumber(digits, 2);
        if (*digits == ':') ++digits;
        offset = hours * 60 + readNumber(digits, 2);
        if (west) offset = -offset;
        isKnownZone = hours < 24;
        if (!isKnownZone) offset = 0;
    } else if (!isYear) {
        offset = zoneMinutes(zone, isKnownZone);
    }

    long long seconds = _zvDateParser::daysSince1970(year, month + 1, day) * kSecondsPerDay + hour * 3600LL +
                        minute * 60LL + second - offset * 60LL;
    t.fromUnixTime(false, seconds);
    t.m_unknownZone = !isKnownZone;
    t.m_isCorrected = !_zvDateParser::exists(year, month + 1, day, hour, minute, second);
    return kRead;
}

}  // namespace

bool _zvDateParser::parseRFC822Date(const char* text, ZelvaneSysTime& t, LogBase& log) {
    constexpr size_t kLookedAt = 199;
    if (text) {
        if (log.m_verboseLogging) log.LogData("parseRfc822Date", text);
        char copy[kLookedAt + 1];
        size_t n = 0;
        const bool quoted = *text == '"';
        for (const char* p = text; *p && n < kLookedAt; ++p)
            if (!quoted || *p != '"') copy[n++] = *p;
        copy[n] = 0;

        if (n > 10 && copy[4] == '-' && copy[7] == '-') {
            if (copy[10] == 'T') return AtomDateToSysTime(StringBuffer(copy), t, nullptr);
            if (copy[10] == ' ' && isDigit(copy[11])) {  // as databases write it, but with no "PM" or "Europe/Berlin"
                copy[10] = 'T';
                if (AtomDateToSysTime(StringBuffer(copy), t, nullptr) && !t.m_unknownZone) return true;
            }
        }
        for (char* p = copy; *p; ++p)
            if (*p >= 'A' && *p <= 'Z') *p += 'a' - 'A';
        const Outcome outcome = readRfc822(copy, t, log);
        if (outcome != kNoDate) return outcome == kRead;
    } else {
        log.LogError("parseRfc822Date: empty string");
    }
    log.LogError("Returning current date/time");
    t.getCurrentLocal();
    return false;
}
