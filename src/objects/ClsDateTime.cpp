/*
 * Holds one moment as calendar parts in m_sysTime and translates it from and to the time formats
 * of other systems. Most setters work out seconds since 1970 and store them through setSeconds;
 * SetFromUnixTime64 is where the range of years is checked. Getters work on a converted copy from
 * GetAsDateTime or on the seconds from GetAsUnixTime64, so reading doesn't change the held form.
 * Locked methods call one another, which needs a lock that the same thread can take again.
 */
#include "objects/ClsDateTime.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <new>

#include "core/base/MethodCall.h"
#include "core/platform/Psdk.h"
#include "core/strings/XString.h"
#include "core/time/_zvDateParser.h"
#include "core/time/ZelvaneFileTime.h"
#include "objects/ClsDtObj.h"

ClsDateTime::ClsDateTime() {
    m_clsType = 6;
    m_sysTime.getCurrentGmt();
}

// Gives null instead of an exception when there is no memory for the object.
ClsDateTime* ClsDateTime::createNewCls() { return new (std::nothrow) ClsDateTime; }

bool ClsDateTime::_toString(XString& out) const {
    ZelvaneSysTime t;
    GetAsDateTime(true, t);
    StringBuffer text;
    _zvDateParser::SysTimeToRfc3339(t, true, false, text, true);
    return out.takeFromUtf8Sb(text);
}

void ClsDateTime::convert(ZelvaneSysTime& t, bool local) {
    // Put back at the end, so the fraction of the second survives whatever the two conversions do
    // with it. The function takes no lock; callers that pass m_sysTime hold it.
    const uint16_t milliseconds = t.m_milliseconds;
    // Local time, too, comes by way of UTC: the parts may be of an hour that the clocks skip.
    t.toGmtSysTime();
    if (local) t.toLocalSysTime();
    t.m_milliseconds = milliseconds;
}

int ClsDateTime::get_UtcOffset() const {
    CritSecExitor lock(this);
    return m_sysTime.getGmtOffsetInSeconds();
}

int ClsDateTime::get_IsDst() const {
    // Summer time is a matter of local clocks, so a time held as UTC is converted first.
    ZelvaneSysTime t;
    GetAsDateTime(true, t);
    return t.getIsDst();
}

// ---- The held value, for other objects ----

void ClsDateTime::setFromZelvaneSysTime(const ZelvaneSysTime& t) {
    // Takes the value in the form it has, local or UTC, while SetFromDateTime converts it.
    CritSecExitor lock(this);
    m_sysTime.copyFrom(t);
}

bool ClsDateTime::SetFromDateTime(bool local, const ZelvaneSysTime& t) {
    CritSecExitor lock(this);
    m_sysTime.copyFrom(t);
    convert(m_sysTime, local);
    return true;
}

bool ClsDateTime::GetAsDateTime(bool local, ZelvaneSysTime& out) const {
    CritSecExitor lock(this);
    out.copyFrom(m_sysTime);
    convert(out, local);
    return true;
}

void ClsDateTime::toZelvaneFileTimeUtc(ZelvaneFileTime& out) const {
    CritSecExitor lock(this);
    m_sysTime.toFileTime_gmt(out);
}

// ---- Counts of seconds and ticks ----

bool ClsDateTime::SetFromCurrentSystemTime() {
    CritSecExitor lock(this);
    m_sysTime.getCurrentGmt();
    return true;
}

bool ClsDateTime::SetFromUnixTime(bool local, int seconds) {
    // By way of unsigned, -1 is 4294967295, which is 2106-02-07T06:28:15Z, and not the second
    // before 1970.
    return SetFromUnixTime64(local, static_cast<unsigned int>(seconds));
}

void ClsDateTime::setSeconds(bool local, long long seconds) {
    CritSecExitor lock(this);
    m_sysTime.fromUnixTime(local, seconds);
}

// Whoever gives more has mostly counted milliseconds.
bool ClsDateTime::SetFromUnixTime64(bool local, long long seconds) {
    // The seconds of 2024-03-05T07:08:09Z are 1709622489. The same time in milliseconds,
    // 1709622489000, lies far beyond the year 9999 and is refused.
    if (seconds < _zvDateParser::kFirstSecond || seconds > _zvDateParser::kLastSecond) return false;
    setSeconds(local, seconds);
    return true;
}

bool ClsDateTime::SetFromUnixTimeDbl(bool local, double seconds) {
    constexpr double kLimit = 9e18;  // what a number of 64 bits holds
    // The limits are compared before the cast, which is undefined for a number that doesn't fit.
    // NaN fails both comparisons and gives false. The cast cuts toward zero: -1.5 becomes -1.
    return seconds > -kLimit && seconds < kLimit && SetFromUnixTime64(local, static_cast<long long>(seconds));
}

bool ClsDateTime::SetFromNtpTime(int seconds) {
    constexpr unsigned int kFrom1900 = 2208988800;
    // The subtraction wraps at 32 bits on purpose of the format: 2208988800 gives 0, the start of
    // 1970, and 0 gives 2085978496, which is 2036-02-07T06:28:16Z. Results therefore lie between
    // 1970 and 2106, never before.
    return SetFromUnixTime64(false, static_cast<unsigned int>(seconds) - kFrom1900);
}

bool ClsDateTime::SetFromFileTime(bool local, const _FILETIME& t) {
    ZelvaneFileTime value;
    value.fromFILETIME(t);
    // Only whole seconds pass; ticks below a second are lost, here as in SetFromDateTimeTicks.
    setSeconds(local, value.toUnixTime64());
    return true;
}

bool ClsDateTime::SetFromDateTimeTicks(bool local, long long ticks) {
    ZelvaneFileTime value;
    value.fromDateTimeTicks(ticks);
    setSeconds(local, value.toUnixTime64());
    return true;
}

long long ClsDateTime::GetAsUnixTime64(bool local) const {
    CritSecExitor lock(this);
    const long long seconds = m_sysTime.toUnixTime_gmt64();
    // For local time, the offset is added to the count: where clocks are an hour ahead of UTC, 0
    // becomes 3600.
    return local ? gmtUnixToLocalUnix(seconds) : seconds;
}

// After 2038-01-19T03:14:07Z the result is negative. SetFromUnixTime takes it as unsigned and so
// gets the same second back: 3000000000 leaves as -1294967296 and returns as 3000000000.
int ClsDateTime::GetAsUnixTime(bool local) const { return static_cast<int>(GetAsUnixTime64(local)); }

double ClsDateTime::GetAsUnixTimeDbl(bool local) const { return static_cast<double>(GetAsUnixTime64(local)); }

bool ClsDateTime::GetAsUnixTimeStr(bool local, XString& out) const {
    out.clear();
    return out.appendInt64(GetAsUnixTime64(local));
}

void ClsDateTime::GetAsFileTime(bool local, _FILETIME& out) const {
    ZelvaneFileTime value;
    value.fromUnixTime64(GetAsUnixTime64(local));
    value.toFILETIME(out);
}

long long ClsDateTime::GetAsDateTimeTicks(bool local) const {
    ZelvaneFileTime value;
    value.fromUnixTime64(GetAsUnixTime64(local));
    return value.getDateTimeTicks();
}

// ---- Records ----

bool ClsDateTime::setFromParts(const char* method, const ClsDtObj& t) {
    MethodCall call(*this, method);
    // Counting from the first of the month lets a day run over: for 31 April 2024, day 19814 plus
    // 30 is 19844, the first of May. Hours, minutes and seconds are added the same way, negative
    // ones too.
    const long long days = _zvDateParser::daysSince1970(t.m_year, t.m_month, 1) + t.m_day - 1;
    const long long seconds = days * 86400 + t.m_hour * 3600LL + t.m_minute * 60LL + t.m_second;
    // A tm of zeros arrives as day 0 of January 1900. It would count as 31 December 1899, so it is
    // refused as unset.
    const bool isEmptyTm = t.m_year == 1900 && t.m_month == 1 && t.m_day == 0;
    return (!isEmptyTm && SetFromUnixTime64(!t.m_utc, seconds)) || failWith(m_log, "There is no such day.");
}

// Milliseconds and the summer time flag aren't copied. SetFromSystemTime has to set them itself
// afterwards.
static void copyParts(const ZelvaneSysTime& t, ClsDtObj& out) {
    out.m_year = t.m_year;
    out.m_month = t.m_month;
    out.m_day = t.m_day;
    out.m_hour = t.m_hour;
    out.m_minute = t.m_minute;
    out.m_second = t.m_second;
    out.m_utc = !t.m_local;
}

bool ClsDateTime::SetFromSystemTime(bool local, const _SYSTEMTIME& t) {
    // Held over all steps, so that no other locked method sees the new time without its
    // milliseconds and flag.
    CritSecExitor lock(this);
    ZelvaneSysTime given;
    given.fromSYSTEMTIME(t, local);
    ClsDtObj parts;
    copyParts(given, parts);
    // The record's numbers have no sign: an hour before midnight is hour 65535.
    for (int* part : {&parts.m_month, &parts.m_day, &parts.m_hour, &parts.m_minute, &parts.m_second})
        *part = static_cast<int16_t>(*part);
    if (!setFromParts("SetFromSystemTime", parts)) return false;
    // Follows the parts, because storing the seconds replaces the whole held value, and is skipped
    // when they are refused.
    m_sysTime.m_milliseconds = given.m_milliseconds;
    m_sysTime.m_isDst = given.m_isDst;
    return true;
}

bool ClsDateTime::GetAsSystemTime(bool local, _SYSTEMTIME& out) const {
    ZelvaneSysTime t;
    GetAsDateTime(local, t);
    t.toSYSTEMTIME(out);
    return true;
}

bool ClsDateTime::SetFromTmStruct(bool local, const tm& t) {
    CritSecExitor lock(this);
    ClsDtObj parts;
    // The record counts years in full and months from 1; a tm counts them from 1900 and from 0.
    parts.put_StructTmYear(t.tm_year);
    parts.put_StructTmMonth(t.tm_mon);
    parts.m_day = t.tm_mday;
    parts.m_hour = t.tm_hour;
    parts.m_minute = t.tm_min;
    parts.m_second = t.tm_sec;
    parts.m_utc = !local;
    if (!setFromParts("SetFromTmStruct", parts)) return false;
    // For an hour that the clocks show twice, this flag tells which one is meant. It is set last,
    // since setFromParts stores a new value.
    m_sysTime.m_isDst = t.tm_isdst;
    return true;
}

void ClsDateTime::GetAsTmStruct(bool local, tm& out) const {
    ZelvaneSysTime t;
    GetAsDateTime(local, t);
    t.toTmStruct(out);
    if (local) return;
    // Read as local time, an hour that a change to summer time skips has become another one.
    const int isDst = out.tm_isdst;
    _zvDateParser::secondsToTm(t.toUnixTime_gmt64(), out);
    out.tm_isdst = isDst;
}

bool ClsDateTime::SetFromOleDate(bool local, double date) {
    CritSecExitor lock(this);
    return m_sysTime.fromOleDate(local, date);
}

double ClsDateTime::GetAsOleDate(bool local) const {
    ZelvaneSysTime t;
    GetAsDateTime(local, t);
    return t.toOleDate(local);
}

bool ClsDateTime::SetFromDosDate(bool local, unsigned int value) {
    // The upper 16 bits are the date and the lower ones the time: 0x58653905 splits into 0x5865, 5
    // March 2024, and 0x3905, 07:08:10.
    return SetFromDosDate2(local, static_cast<unsigned short>(value >> 16), static_cast<unsigned short>(value));
}

bool ClsDateTime::SetFromDosDate2(bool local, unsigned short date, unsigned short time) {
    CritSecExitor lock(this);
    m_sysTime.fromDosDateTime(date, time);
    // The two numbers say nothing of a zone, so the caller's word is entered here, without
    // converting the parts.
    m_sysTime.m_local = local;
    m_sysTime.m_unknownZone = false;
    return true;
}

void ClsDateTime::toDosDate(bool local, unsigned short& date, unsigned short& time) const {
    ZelvaneSysTime t;
    GetAsDateTime(local, t);
    t.toDosDateTime(local, date, time);
}

unsigned int ClsDateTime::GetAsDosDate(bool local) {
    MethodCall call(*this, "GetAsDosDate");
    unsigned short date, time;
    toDosDate(local, date, time);
    return static_cast<unsigned int>(date) << 16 | time;
}

int ClsDateTime::GetDosDateHigh(bool local) const {
    unsigned short date, time;
    toDosDate(local, date, time);
    return date;
}

int ClsDateTime::GetDosDateLow(bool local) const {
    unsigned short date, time;
    toDosDate(local, date, time);
    return time;
}

// There is no `local` here, because m_utc in the record decides.
bool ClsDateTime::SetFromDtObj(const ClsDtObj& record) { return setFromParts("SetFromDtObj", record); }

void ClsDateTime::sysTimeToDtObj(ZelvaneSysTime& t, bool local, ClsDtObj& out) {
    convert(t, local);
    copyParts(t, out);
}

void ClsDateTime::GetAsDtObj(bool local, ClsDtObj& out) const {
    ZelvaneSysTime t;
    GetAsDateTime(local, t);
    sysTimeToDtObj(t, local, out);
}

ClsDtObj* ClsDateTime::GetDtObj(bool local) const {
    ClsDtObj* record = ClsDtObj::createNewCls();
    if (record) GetAsDtObj(local, *record);
    return record;
}

bool ClsDateTime::Serialize(XString& out) const {
    // Milliseconds don't get into the record, so a time that goes through Serialize and
    // DeSerialize comes back in whole seconds.
    ClsDtObj record;
    GetAsDtObj(false, record);
    return record.Serialize(out);
}

bool ClsDateTime::DeSerialize(const XString& text) {
    ClsDtObj record;
    // The text is read into a record of its own first; the held time is touched only if that
    // worked.
    return record.DeSerialize(text) && SetFromDtObj(record);
}

// ---- Texts ----

bool ClsDateTime::SetFromRfc822(const XString& text) {
    MethodCall call(*this, "SetFromRfc822");
    m_sysTime.clear();
    return m_sysTime.setFromRfc822String(text.getUtf8(), m_log);
}

// YYMMDDhhmmssZ, and with the whole year, a fraction and Z. False for anything else, also for a date that doesn't
// exist.
static bool parseCompact(const StringBuffer& timestamp, ZelvaneSysTime& t) {
    constexpr unsigned int kShort = 13, kLong = 19;
    StringBuffer text(timestamp);
    text.trim2();
    const unsigned int size = text.getSize();
    // The length alone isn't enough: 2024-03-05T07:08:09 has 19 characters as well, just like
    // 20240305070809.123Z. The separators tell them apart.
    if ((size != kShort && size != kLong) || text.containsAnyOf("-:")) return false;

    int year, month, day, hour, minute, second;
    const char* format = size == kShort ? "%2d%2d%2d%2d%2d%2d" : "%4d%2d%2d%2d%2d%2d";
    if (sscanf(text.getString(), format, &year, &month, &day, &hour, &minute, &second) != 6) return false;
    // Two digits up to 70 belong to this century: 70 is 2070, and 71 is 1971.
    if (size == kShort) year += year <= 70 ? 2000 : 1900;
    // Nothing is carried on here, unlike in setFromParts: 30 February is refused and doesn't
    // become a day in March.
    if (!_zvDateParser::exists(year, month, day, hour, minute, second)) return false;
    t.fromUnixTime(false, _zvDateParser::daysSince1970(year, month, day) * 86400 + hour * 3600 + minute * 60 + second);
    return true;
}

bool ClsDateTime::SetFromTimestamp(const XString& text) {
    MethodCall call(*this, "SetFromTimestamp");
    // parseCompact changes m_sysTime only when it succeeds. The other form is read into a cleared
    // value, so nothing of the old time mixes with it.
    if (parseCompact(text.getUtf8Sb(), m_sysTime)) return true;
    m_sysTime.clear();
    const char* year = text.getUtf8();
    year += strspn(year, " \t\r\n");
    const bool isYearWhole = strspn(year, "0123456789") >= 4;  // "24" would be in antiquity
    if (isYearWhole && _zvDateParser::AtomDateToSysTime(text.getUtf8Sb(), m_sysTime, nullptr) &&
        !m_sysTime.m_unknownZone)
        return true;
    m_log.LogDataX("timestamp", text);
    m_log.LogError("Not a timestamp such as 2024-03-05T07:08:09Z, not an existing time, or in an unknown time zone.");
    return false;
}

bool ClsDateTime::loadAnyFormat(const StringBuffer& text) {
    CritSecExitor lock(this);
    return m_sysTime.loadAnyFormat(text);
}

bool ClsDateTime::GetAsRfc822(bool local, XString& out) const {
    ZelvaneSysTime t;
    GetAsDateTime(local, t);
    StringBuffer text;
    t.getRfc822String(text);
    return out.takeFromUtf8Sb(text);
}

bool ClsDateTime::GetAsTimestamp(bool local, XString& out) const {
    ZelvaneSysTime t;
    GetAsDateTime(local, t);
    StringBuffer text;
    _zvDateParser::SysTimeToRfc3339(t, local, false, text, true);
    return out.takeFromUtf8Sb(text);
}

bool ClsDateTime::GetAsIso8601(const XString& format, bool local, XString& out) const {
    ZelvaneSysTime t;
    GetAsDateTime(local, t);
    const struct {
        const char* name;
        const char* format;
        int value;
    } parts[] = {
        {"YYYY", "%04d", t.m_year}, {"MM", "%02d", t.m_month},  {"DD", "%02d", t.m_day},
        {"hh", "%02d", t.m_hour},   {"mm", "%02d", t.m_minute}, {"ss", "%02d", t.m_second},
    };
    StringBuffer text(format.getUtf8Sb()), zone;
    for (const auto& part : parts) {
        char digits[12];
        snprintf(digits, sizeof digits, part.format, part.value);
        text.replaceAllOccurances(part.name, digits);
    }
    // In minutes: 19800 seconds are 330, written as +0530. Local time without an offset gets Z, as
    // UTC does.
    const int offset = local ? t.getGmtOffsetInSeconds() / 60 : 0;
    if (offset) {
        _zvDateParser::toBiasStr(offset, zone);
    } else {
        zone.append("Z");
    }
    text.replaceAllOccurances("TZD", zone.getString());
    return out.takeFromUtf8Sb(text);
}

// ---- Calculating ----

bool ClsDateTime::AddDays(int n) {
    CritSecExitor lock(this);
    return m_sysTime.addDays(n);
}

bool ClsDateTime::AddSeconds(int n) {
    CritSecExitor lock(this);
    // Leaves the held value wholly alone, while any other n stores it anew as UTC in whole
    // seconds.
    if (n == 0) return true;
    const long long before = GetAsUnixTime64(false);
    const long long after = before + n;
    // Going back from a time after 1970 ends there, and isn't done then.
    const bool endsEarly = before >= 0 && after < 0;
    // From second 10, going back 20 stores 0 and returns false. From -10 the same step gives -30
    // and true. A result outside the range of years also gives false, but changes nothing.
    return SetFromUnixTime64(false, endsEarly ? 0 : after) && !endsEarly;
}

int ClsDateTime::DiffSeconds(const ClsDateTime& other) const {
    // The objects are read one after the other, so their two locks are never held together. The
    // result is positive when this time is the later one.
    const long long difference = GetAsUnixTime64(false) - other.GetAsUnixTime64(false);
    const auto small = static_cast<int>(difference);
    // The cast changes a number that doesn't fit, which is about 68 years or more, and the
    // comparison notices. The 0 returned then looks the same as for equal times.
    return small == difference ? small : 0;
}

static long long monthsFromNow(long long n) {
    constexpr long long kLastYear = 9999;
    ZelvaneSysTime t;
    t.getCurrentGmt();
    // Months are numbered through from year 0, so that carrying is plain division, and clamped to
    // January of year 1 and December 9999. One month from January 2024 is 24289: year 2024,
    // remainder 1, February.
    const long long month = std::clamp(t.m_year * 12LL + t.m_month - 1 + n, 12LL, kLastYear * 12 + 11);
    t.m_year = static_cast<uint16_t>(month / 12);
    t.m_month = static_cast<uint16_t>(month % 12 + 1);
    // Needs the new year and month in place. From 31 January 2024, one month on is 29 February.
    t.m_day = static_cast<uint16_t>(std::min<int>(t.m_day, t.numDaysThisMonth()));
    return t.toUnixTime_gmt64();
}

static long long fromNow(long long n, const XString& units) {
    StringBuffer unit(units.getUtf8Sb());
    unit.trim2();
    unit.toLowerCase();
    // Singular and plural are the same after this: " Hours " is looked up as "hour".
    if (unit.lastChar() == 's') unit.shorten(1);
    if (unit.equals("month")) return monthsFromNow(n);
    if (unit.equals("year")) return monthsFromNow(n * 12);
    constexpr struct {
        const char* name;
        int seconds;
    } kUnits[] = {{"minute", 60}, {"hour", 3600}, {"day", 86400}, {"week", 7 * 86400}};
    // These units have fixed lengths, a day being 86400 seconds even when clocks change, while
    // months and years follow the calendar. Another name matches nothing and leaves n as seconds.
    for (const auto& known : kUnits)
        if (unit.equals(known.name)) n *= known.seconds;
    return Psdk::getCurrentUnixTime() + n;
}

bool ClsDateTime::ExpiresWithin(int n, const XString& units) const {
    // A time that has already passed counts as well, as it lies before the limit.
    return GetAsUnixTime64(false) <= fromNow(n, units);
}

bool ClsDateTime::OlderThan(int n, const XString& units) const {
    // Widened before the sign changes, as the smallest int has no positive counterpart. A time
    // exactly n units ago isn't older yet.
    return GetAsUnixTime64(false) < fromNow(-static_cast<long long>(n), units);
}
