/*
 * Holds a calendar time with a mark for local or UTC and converts it to and from Unix seconds, DOS
 * and OLE dates and texts. A change of zone goes through seconds since 1970: toUnixTime_gmt64
 * leads there and fromUnixTime back, with the calendar taken from _zvDateParser and the offsets
 * from localOffsetAt. For local fields zv_mktime finds the moment, and m_isDst tells it which of
 * two equal hours is meant. toLocalSysTime and toGmtSysTime rewrite the object and drop its
 * milliseconds, so a caller that needs those must save them first.
 */
#include "core/time/ZelvaneSysTime.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/platform/Psdk.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"
#include "core/time/_zvDateParser.h"
#include "core/time/ZelvaneFileTime.h"

static constexpr long long kSecondsPerDay = 86400;

// ---- Setting ----

void ZelvaneSysTime::clear() {
    m_year = m_month = m_day = m_hour = m_minute = m_second = m_milliseconds = 0;
    m_local = m_unknownZone = m_isCorrected = false;
    m_timeOfDayKnown = m_secondsKnown = true;
    m_isDst = -1;
}

// Copies field by field, so a new field has to be added here and in clear.
void ZelvaneSysTime::copyFrom(const ZelvaneSysTime& other) {
    m_year = other.m_year;
    m_month = other.m_month;
    m_day = other.m_day;
    m_hour = other.m_hour;
    m_minute = other.m_minute;
    m_second = other.m_second;
    m_milliseconds = other.m_milliseconds;
    m_local = other.m_local;
    m_timeOfDayKnown = other.m_timeOfDayKnown;
    m_secondsKnown = other.m_secondsKnown;
    m_unknownZone = other.m_unknownZone;
    m_isCorrected = other.m_isCorrected;
    m_isDst = other.m_isDst;
}

void ZelvaneSysTime::fromUnixTime(bool local, long long seconds) {
    // fromTmStruct doesn't set the flags for what is known, so those of an earlier value must go
    // first.
    clear();
    tm fields;
    _zvDateParser::secondsToTm(seconds, fields);
    fromTmStruct(local, fields);
}

void ZelvaneSysTime::getCurrentGmt() { fromUnixTime(false, Psdk::getCurrentUnixTime()); }
void ZelvaneSysTime::getCurrentLocal() { fromUnixTime(true, gmtUnixToLocalUnix(Psdk::getCurrentUnixTime())); }

void ZelvaneSysTime::fromTmStruct(bool local, const tm& t) {
    m_year = static_cast<uint16_t>(t.tm_year + 1900);
    m_month = static_cast<uint16_t>(t.tm_mon + 1);
    m_day = static_cast<uint16_t>(t.tm_mday);
    m_hour = static_cast<uint16_t>(t.tm_hour);
    m_minute = static_cast<uint16_t>(t.tm_min);
    m_second = static_cast<uint16_t>(t.tm_sec);
    m_milliseconds = 0;
    m_isDst = -1;
    m_local = local;
}

// The next number of at most n digits. A text that ends early gives zeros from there on.
static uint16_t takeNumber(const char*& p, unsigned int n) {
    unsigned int room = static_cast<unsigned int>(strnlen(p, n));
    unsigned int used = 0;
    auto value = static_cast<uint16_t>(zvUIntValueN(p, n, used));
    // Moves by the width of the field, not by the digits used, so that the next field starts in
    // its place; strnlen has kept this from passing the terminator.
    p += room;
    return value;
}

static uint16_t fullYear(unsigned int twoDigits) {
    // 49 gives 2049 and 50 gives 1950.
    return static_cast<uint16_t>(twoDigits + (twoDigits >= 50 ? 1900 : 2000));
}

bool ZelvaneSysTime::fromX509(const char* text, bool fourDigitYear) {
    // Null reads as an empty text: the year becomes 2000 with two digits or 0 with four, and the
    // other fields 0. Only the six fields are set, so callers see to the flags.
    const char* p = text ? text : "";
    m_year = fourDigitYear ? takeNumber(p, 4) : fullYear(takeNumber(p, 2));
    m_month = takeNumber(p, 2);
    m_day = takeNumber(p, 2);
    m_hour = takeNumber(p, 2);
    m_minute = takeNumber(p, 2);
    m_second = takeNumber(p, 2);
    return true;
}

bool ZelvaneSysTime::fromAsnUtcDateTime(const char* text) {
    if (!text) return false;
    fromX509(text, false);
    m_local = false;
    m_isDst = -1;
    return true;
}

void ZelvaneSysTime::fromDosDateTime(unsigned short date, unsigned short time) {
    // The date holds 7 bits of years from 1980, 4 of the month and 5 of the day: 0x5C9C is 46, 4
    // and 28, so 2026-04-28. The time holds 5 bits of hours, 6 of minutes and 5 of half seconds'
    // count: 0x4BAF is 9, 29 and 15, so 09:29:30.
    const int day = date & 0x1F, month = date >> 5 & 0x0F;
    if (day == 0 || month < 1 || month > 12) {
        getCurrentGmt();
        return;
    }
    clear();
    m_year = static_cast<uint16_t>((date >> 9) + 1980);
    m_month = static_cast<uint16_t>(month);
    m_day = static_cast<uint16_t>(day);
    const int hour = time >> 11, minute = time >> 5 & 0x3F, halfSeconds = time & 0x1F;
    m_hour = static_cast<uint16_t>(hour < 24 ? hour : 0);
    m_minute = static_cast<uint16_t>(minute < 60 ? minute : 0);
    m_second = static_cast<uint16_t>(halfSeconds < 30 ? 2 * halfSeconds : 0);
    // The format names no zone, so the fields count as local with a warning.
    m_local = m_unknownZone = true;
}

bool ZelvaneSysTime::setFromRfc822String(const char* text, LogBase& log) {
    if (!_zvDateParser::parseRFC822Date(text, *this, log)) {
        log.LogData("cause", "The text is no date such as \"Mon, 28 Dec 2026 09:30:00 GMT\".");
        return false;
    }
    // The parser can accept a text and still set one of these flags. With both set, the corrected
    // date is the cause that gets reported.
    if (!m_unknownZone && !m_isCorrected) return true;
    log.LogData("date", text);
    if (m_isCorrected) return failWith(log, "There is no such day or time of day.");
    return failWith(log, "The time zone's name isn't known. Write its offset, such as +0100.");
}

// /Date(1700000000000+0100)/: milliseconds since 1970 in UTC, whatever the offset says.
static long long jsonDateSeconds(const StringBuffer& text) {
    const long long ms = strtoll(strstr(text.getString(), "Date(") + 5, nullptr, 10);
    // Rounds down before 1970 too: -1500 ms gives -1 - 1 = -2. The text must contain "Date(",
    // which loadAnyFormat checks before the call.
    return ms / 1000 - (ms % 1000 < 0);
}

static unsigned int countOf(const char* s, char c) {
    return static_cast<unsigned int>(std::count(s, s + strlen(s), c));
}

bool ZelvaneSysTime::loadAnyFormat(const StringBuffer& text) {
    const char* s = text.getString();
    const size_t n = strlen(s);
    if (strstr(s, "Date(") && strchr(s, '/')) {
        fromUnixTime(false, jsonDateSeconds(text));
        return true;
    }
    const unsigned int colons = countOf(s, ':'), dashes = countOf(s, '-');
    if (strchr(s, 'T') && colons == 2 && dashes > 1 && _zvDateParser::AtomDateToSysTime(text, *this, nullptr))
        return true;

    LogNull discard;
    // Fourteen digits, a point, three more characters and Z, as in 20240102030405.000Z. The
    // fraction isn't read.
    if (n == 19 && s[18] == 'Z' && s[14] == '.' && strspn(s, "0123456789") == 14) {
        clear();
        fromX509(s, true);
        return true;
    }
    const size_t digits = strspn(s, "0123456789.");
    // Seconds since 1970, where strtoll stops at a point: 1700000000.9 gives 1700000000. An empty
    // text passes too and gives the start of 1970.
    if (digits == n && countOf(s, '.') <= 1) {
        fromUnixTime(false, strtoll(s, nullptr, 10));
        return true;
    }
    if ((n == 13 || n == 15) && s[n - 1] == 'Z' && colons == 0 && dashes == 0) {
        clear();
        return fromX509(s, n == 15);
    }
    return _zvDateParser::parseRFC822Date(s, *this, discard);
}

bool ZelvaneSysTime::addDays(int n) {
    toLocalSysTime();
    if (n == 0) return true;  // in October there are two with the same time of day
    int year, month, day;
    _zvDateParser::dateFromDays(_zvDateParser::daysSince1970(m_year, m_month, m_day) + n, year, month, day);
    // Nothing is stored before this check, so a refused result leaves the date as it was.
    if (year < 100 || year > 9999) return false;  // the range of OLE dates
    m_year = static_cast<uint16_t>(year);
    m_month = static_cast<uint16_t>(month);
    m_day = static_cast<uint16_t>(day);
    m_milliseconds = 0;
    // The time of day stays, but the new day may have another offset, so the old answer no longer
    // holds.
    m_isDst = -1;
    return true;
}

bool ZelvaneSysTime::addSeconds(int n) {
    // Zero leaves the object as it is, even if local. Otherwise the sum is made in UTC, so a
    // change of the clocks in between doesn't distort it.
    if (n != 0) fromUnixTime(false, toUnixTime_gmt64() + n);
    return true;
}

uint16_t ZelvaneSysTime::dayOfWeek() const {
    return m_month == 0 ? 0 : static_cast<uint16_t>(_zvDateParser::DayOfWeek(m_year, m_month, m_day));
}

int ZelvaneSysTime::numDaysThisMonth() {
    m_month = std::clamp<uint16_t>(m_month, 1, 12);
    return _zvDateParser::daysInMonth(m_year, m_month);
}

void ZelvaneSysTime::addOneSecond() {
    // Carries from field to field without regard to the zone: 2026-12-31 23:59:59 becomes
    // 2027-01-01 00:00:00.
    if (++m_second < 60) return;
    m_second = 0;
    if (++m_minute < 60) return;
    m_minute = 0;
    if (++m_hour < 24) return;
    m_hour = 0;
    if (++m_day <= numDaysThisMonth()) return;
    m_day = 1;
    if (++m_month <= 12) return;
    m_month = 1;
    ++m_year;
}

// ---- Converting ----

// The C library's function answers by what it was asked before when an hour comes twice.
int64_t zv_mktime(tm* t) {
    // Rounds down to whole years, so that the month ends up in 1 to 12: tm_mon -1 gives years -1
    // and month 12, December of the year before.
    const int years = t->tm_mon / 12 - (t->tm_mon % 12 < 0);
    const int64_t days = _zvDateParser::daysSince1970(t->tm_year + 1900 + years, t->tm_mon - 12 * years + 1, 1);
    // What the clock shows, counted as if it were UTC. Fields beyond their range simply carry
    // over, so 31 February 2026 becomes 3 March.
    const int64_t wall = (days + t->tm_mday - 1) * kSecondsPerDay + t->tm_hour * 3600LL + t->tm_min * 60LL + t->tm_sec;
    // Near a change there are two offsets. In an hour that is skipped or comes twice the earlier one counts, unless the
    // fields ask for the other.
    const LocalOffset before = localOffsetAt(wall - kSecondsPerDay), after = localOffsetAt(wall + kSecondsPerDay);
    // An offset holds if the moment it leads to shows the same clock time again. In a skipped hour
    // neither does, in a repeated one both do.
    auto holds = [wall](const LocalOffset& offset) { return gmtUnixToLocalUnix(wall - offset.seconds) == wall; };
    const bool isAskedFor = t->tm_isdst >= 0 && (t->tm_isdst > 0) == after.isDst;
    // Say the offset falls from +2 to +1 hours and 02:30 comes twice. Both offsets hold, so
    // tm_isdst 0 picks the later one, 01:30 UTC, while 1 or -1 picks 00:30 UTC. If 02:30 is
    // skipped in spring, neither holds and the earlier +1 gives 01:30 UTC.
    const int64_t seconds = wall - (holds(after) && (isAskedFor || !holds(before)) ? after : before).seconds;
    // Puts the fields in order as well: the skipped 02:30 comes back as 03:30.
    zv_localtime_r(&seconds, t);
    return seconds;
}

static tm localFields(const ZelvaneSysTime& t) {
    tm fields{};
    fields.tm_year = t.m_year - 1900;
    fields.tm_mon = t.m_month - 1;
    fields.tm_mday = t.m_day;
    fields.tm_hour = t.m_hour;
    fields.tm_min = t.m_minute;
    fields.tm_sec = t.m_second;
    fields.tm_isdst = t.m_isDst;
    return fields;
}

void ZelvaneSysTime::toTmStruct(tm& out) const {
    // The fields are taken as local whatever m_local says; zv_mktime then fills in the weekday and
    // the day of the year.
    out = localFields(*this);
    zv_mktime(&out);
}

long long ZelvaneSysTime::toUnixTime_gmt64() const {
    if (m_local) {
        tm fields = localFields(*this);
        return zv_mktime(&fields);
    }
    return _zvDateParser::daysSince1970(m_year, m_month, m_day) * kSecondsPerDay + m_hour * 3600 + m_minute * 60 +
           m_second;
}

void ZelvaneSysTime::toFileTime_gmt(ZelvaneFileTime& out) const {
    out.fromUnixTime64(toUnixTime_gmt64());
    out.m_timeOfDayKnown = m_timeOfDayKnown;
    out.m_secondsKnown = m_secondsKnown;
    out.m_unknownZone = m_unknownZone;
}

void ZelvaneSysTime::toLocalSysTime() {
    if (m_local) return;
    ZelvaneFileTime t;
    toFileTime_gmt(t);
    const LocalOffset offset = localOffsetAt(t.toUnixTime64());
    t.fromUnixTime64(t.toUnixTime64() + offset.seconds);
    t.toSystemTime_local(*this);
    // Must follow the conversion, which sets it to -1. With it the second 02:30 of an autumn night
    // finds its way back to the right moment; without it zv_mktime would take the first.
    m_isDst = offset.isDst;
}

void ZelvaneSysTime::toGmtSysTime() {
    if (!m_local) return;
    ZelvaneFileTime t;
    toFileTime_gmt(t);
    t.toSystemTime_gmt(*this);
}

int ZelvaneSysTime::getIsDst() {
    // Looked up once and kept, so code that changes the fields has to put -1 back.
    if (m_isDst == -1) m_isDst = localOffsetAt(toUnixTime_gmt64()).isDst;
    return m_isDst;
}

int ZelvaneSysTime::getGmtOffsetInSeconds() const { return localOffsetAt(toUnixTime_gmt64()).seconds; }

double ZelvaneSysTime::toOleDate(bool local) {
    if (local)
        toLocalSysTime();
    else
        toGmtSysTime();
    double date = 0;
    _zvDateParser::TmToVariant(m_year, m_month, m_day, m_hour, m_minute, m_second, date);
    return date;
}

bool ZelvaneSysTime::fromOleDate(bool local, double date) {
    tm t;
    if (!_zvDateParser::VariantToTm(date, t)) return false;
    fromTmStruct(local, t);
    return true;
}

bool ZelvaneSysTime::isAfter(ZelvaneSysTime& other) {
    toGmtSysTime();
    other.toGmtSysTime();
    return toUnixTime_gmt64() > other.toUnixTime_gmt64();
}

// The number of the local day, -1 for a time outside the range of OLE dates.
static long long oleDay(ZelvaneSysTime& t) {
    // Both calls work in local time, and t is converted in place by the first.
    tm fields;
    double date = _zvDateParser::SystemTimeToVariant(t);
    if (date < 0 || !_zvDateParser::VariantToTm(date, fields)) return -1;
    constexpr long long kOleDayOf1970 = 25569;
    return _zvDateParser::daysSince1970(fields.tm_year + 1900, fields.tm_mon + 1, fields.tm_mday) + kOleDayOf1970;
}

int ZelvaneSysTime::getNumDaysOld() {
    ZelvaneSysTime now;
    now.getCurrentGmt();
    // Counts dates, not spans of 24 hours: something from 23:59 is one day old two minutes later.
    const long long today = oleDay(now), then = oleDay(*this);
    return today < 0 || then < 0 ? -9999 : static_cast<int>(today - then);
}

void ZelvaneSysTime::toDosDateTime(bool local, unsigned short& date, unsigned short& time) {
    if (local) toLocalSysTime();
    m_year = std::clamp<uint16_t>(m_year, 1980, 2037);
    // 59 would round up to 30 steps, but the field ends at 29, which is 58 seconds. The copy has
    // second 0, so the call below doesn't come here again.
    if (m_second == 59) {
        // The format counts in steps of two seconds, so this one is written as the next minute.
        ZelvaneSysTime next;
        next.copyFrom(*this);
        next.addOneSecond();
        next.toDosDateTime(local, date, time);
        return;
    }
    date = static_cast<unsigned short>((m_day & 0x1F) | (m_month & 0x0F) << 5 | (m_year - 1980) << 9);
    // Odd seconds round up: 57 gives 29 steps, read back as 58.
    time = static_cast<unsigned short>((m_second + 1) / 2 | m_minute << 5 | m_hour << 11);
}

// ---- Texts ----

void ZelvaneSysTime::getIso8601Timestamp(StringBuffer& out) const {
    ZelvaneSysTime t;
    t.copyFrom(*this);
    // Works on the copy, since the conversion would change this object.
    t.toGmtSysTime();
    char text[40];
    snprintf(text, sizeof text, "%04d%02d%02dT%02d%02d%02dZ", t.m_year, t.m_month, t.m_day, t.m_hour, t.m_minute,
             t.m_second);
    out.append(text);
}

void ZelvaneSysTime::getRfc822String(StringBuffer& out) { _zvDateParser::generateDateRFC822(*this, out); }

void ZelvaneSysTime::getRfc822StringX(XString& out) {
    StringBuffer text;
    getRfc822String(text);
    out.appendSbUtf8(text);
}

void ZelvaneSysTime::logSysTime(const char* name, LogBase& log) const {
    if (log.isDiscarding()) return;
    LogContextExitor context(log, name);
    char text[60];
    snprintf(text, sizeof text, "%d/%d/%d %d:%02d:%02d", m_month, m_day, m_year, m_hour, m_minute, m_second);
    log.LogData(m_local ? "localDateTime" : "gmtDateTime", text);
    if (m_unknownZone) log.LogDataLong("fromUnknownTimezone", 1);
}
