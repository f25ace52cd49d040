// The dates that are read.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>

#include "core/log/LogBase.h"
#include "core/strings/StringBuffer.h"
#include "core/time/_zvDateParser.h"
#include "core/time/ZelvaneSysTime.h"

static bool isDigit(char c) { return c >= '0' && c <= '9'; }
static bool isBlank(char c) { return c == ' ' || c == '\t'; }
static const char* skipAny(const char* p, const char* set) { return p + strspn(p, set); }

static int readNumber(const char*& p, int maxDigits) {
    int value = 0;
    for (int i = 0; i < maxDigits && isDigit(*p); ++i) value = value * 10 + (*p++ - '0');
    return value;
}

// ---- Time zones ----

// Minutes east of UTC behind a sign: "0100", "01:00" or "1". More than a day isn't one, and -1.
static int readOffset(const char* p) {
    const int hours = readNumber(p, 2);
    if (*p == ':') ++p;
    const int minutes = readNumber(p, 2);
    return hours < 24 ? hours * 60 + minutes : -1;
}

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

// ---- Dates of XML and JSON ----

// Three numbers, apart or run together: 2024-03-05 and 20240305, 14:30:09 and 143009.
static bool readThree(const char*& p, int firstDigits, char separator, int (&values)[3]) {
    const char separators[] = {separator, ' ', 0};
    p = skipAny(p, " ");
    const char* const behindDigits = skipAny(p, "0123456789");
    const bool areApart = *behindDigits && strchr(separators, *behindDigits);
    for (int i = 0; i < 3; ++i) {
        if (areApart) p = skipAny(p, separators);
        if (!isDigit(*p)) return false;
        values[i] = readNumber(p, areApart ? 6 : i == 0 ? firstDigits : 2);
    }
    return true;
}

// What follows the seconds: a fraction, which doesn't count, and mostly Z. False for an offset that is none.
static bool readAtomZone(const char* p, int& minutes, bool& isKnown) {
    std::string name;
    p = skipAny(p, ".,0123456789 ");
    for (char c; (c = static_cast<char>(*p | 0x20)) >= 'a' && c <= 'z'; ++p) name += c;
    p = skipAny(p, " ");
    // Unknown is what else may stand there, such as the typographic minus, but for a name in brackets.
    isKnown = name != "am" && name != "pm" && (!*p || strchr("+-[(\r\n\t", *p));
    const char* const sign = *p == '[' ? "" : p + strcspn(p, "+-");
    if (!*sign) {
        minutes = zoneMinutes(name, isKnown);
        return true;
    }
    minutes = isDigit(sign[1]) ? readOffset(sign + 1) : -1;
    const bool isOffset = minutes >= 0;
    if (*sign == '-') minutes = -minutes;
    return isOffset;
}

static void setDate(int year, int month, int day, ZelvaneSysTime& t) {
    t.m_year = static_cast<uint16_t>(year);
    t.m_month = static_cast<uint16_t>(month);
    t.m_day = static_cast<uint16_t>(day);
}

bool _zvDateParser::AtomDateToSysTime(const StringBuffer& text, ZelvaneSysTime& t, int* errCode) {
    constexpr int kMinutesPerDay = 1440;
    int unasked, date[3], time[3];
    int& code = errCode ? *errCode : unasked;
    const char* p = text.getString();
    t.m_milliseconds = 0;

    code = 1;
    if (!readThree(p, 4, '-', date) || !exists(date[0], date[1], date[2], 0, 0, 0)) return false;
    setDate(date[0], date[1], date[2], t);

    code = 2;
    p = strchr(p, 'T');
    if (!p) return false;

    code = 3;
    if (!readThree(++p, 2, ':', time) || time[0] > 24 || time[1] > 59 || time[2] > 60) return false;
    t.m_second = static_cast<uint16_t>(time[2]);

    code = 4;
    int offset;
    bool isKnownZone;
    if (!readAtomZone(p, offset, isKnownZone)) return false;
    int minute = time[0] * 60 + time[1] - offset;
    if (minute < 0 || minute >= kMinutesPerDay) {
        const int shift = minute < 0 ? -1 : 1;
        dateFromDays(daysSince1970(date[0], date[1], date[2]) + shift, date[0], date[1], date[2]);
        if (date[0] < 1 || date[0] > 9999) return false;
        setDate(date[0], date[1], date[2], t);
        minute -= shift * kMinutesPerDay;
    }
    t.m_hour = static_cast<uint16_t>(minute / 60);
    t.m_minute = static_cast<uint16_t>(minute % 60);
    t.m_local = false;
    t.m_isDst = -1;
    t.m_unknownZone = !isKnownZone;
    code = 0;
    return true;
}

// ---- Dates of mail and HTTP ----

// The index of the three letters at p in the list, or -1.
static int indexOfWord(const char* p, const char* list) {
    for (int i = 0; list[3 * i]; ++i)
        if (strncmp(p, list + 3 * i, 3) == 0) return i;
    return -1;
}

// 1 to 12, or 0. The second list has what mailers in other languages write.
static int monthOf(const std::string& word) {
    if (word.size() < 3) return 0;
    const int month = indexOfWord(word.c_str(), "janfebmaraprmayjunjulaugsepoctnovdec");
    return 1 + (month >= 0 ? month : indexOfWord(word.c_str(), "ianfevmaraprmaijunjulaugsetoktnovdez"));
}

// "Eastern Standard Time" and its kin as their short names.
static const char* shortZone(const char* text) {
    static const char* const zones[][2] = {
        {"eastern standard time", "est"},  {"central standard time", "cst"}, {"mountain standard time", "mst"},
        {"pacific standard time", "pst"},  {"eastern daylight time", "edt"}, {"central daylight time", "cdt"},
        {"mountain daylight time", "mdt"}, {"pacific daylight time", "pdt"},
    };
    for (auto& zone : zones)
        if (strcmp(text, zone[0]) == 0) return zone[1];
    return text;
}

static bool isOffset(const char* p) { return (*p == '+' || *p == '-') && isDigit(p[1]); }

// The next word after the rest of the current one, at p afterwards; "gmt" when the text has ended. An offset may follow
// the time without a blank.
static std::string nextZoneWord(const char*& p) {
    while (*p && !isBlank(*p) && !isOffset(p)) ++p;
    p = skipAny(p, " \t");
    const bool countsFromUtc = strncmp(p, "gmt", 3) == 0 || strncmp(p, "utc", 3) == 0;
    if (countsFromUtc && isOffset(p + 3)) p += 3;
    if (*p == '+') ++p;
    p = skipAny(p, " \t");
    if (!*p) return "gmt";
    p = shortZone(p);
    return std::string(p, strcspn(p, " \t"));
}

static const char* lastWord(const char* text) {
    const char* word = text;
    for (const char* p = text; *p; ++p) {
        if (!isBlank(*p) && (p == text || isBlank(p[-1]))) word = p;
    }
    return word;
}

namespace {

// One such date, in small letters. Each step goes on where the one before has ended; one that fails has logged why.
class MailDate {
  public:
    MailDate(const char* text, LogBase& log) : m_at(skipAny(text, " \t")), m_log(log) {}

    // False when there is nothing beside a weekday.
    bool skipWeekday() {
        if (indexOfWord(m_at, "sunmontuewedthufrisat") < 0) return *m_at;
        m_at = skipAny(m_at + strcspn(m_at, " \t,"), " \t");
        if (*m_at == ',') ++m_at;
        m_at = skipAny(m_at, " \t");
        return *m_at;
    }
    bool read(ZelvaneSysTime& t) {
        if (!readDayAndMonth() || !readYear() || !readTime() || !readZone()) return false;
        const long long days = _zvDateParser::daysSince1970(m_year, m_month, m_day);
        t.fromUnixTime(false, ((days * 24 + m_hour) * 60 + m_minute - m_offset) * 60 + m_second);
        t.m_unknownZone = !m_isKnownZone;
        t.m_isCorrected = !_zvDateParser::exists(m_year, m_month, m_day, m_hour, m_minute, m_second);
        return true;
    }

  private:
    bool readDayAndMonth() {
        if (!isDigit(*m_at)) {
            if (!readMonth()) return false;
            m_at = skipAny(m_at, " \t-.");
            return readDay();
        }
        if (!readDay()) return false;
        if (m_day < 1 || m_day > 31) return failWith(m_log, "parseRfc822Date: day out of range (1-31)");
        m_at = skipAny(m_at, " \t-.");
        return readMonth();
    }
    bool readDay() {
        m_day = readNumber(m_at, 3);
        return !isDigit(*m_at) || failWith(m_log, "parseRfc822Date: day part contains non-numeric chars");
    }
    bool readMonth() {
        constexpr size_t kLongestMonth = 9;
        const std::string word(m_at, strcspn(m_at, " \t\n-,."));
        m_at += word.size();
        if (word.size() > kLongestMonth) return failWith(m_log, "parseRfc822Date: month string is too long");
        m_month = monthOf(word);
        if (m_month > 0) return true;
        m_log.LogError("parseRfc822Date: invalid month abbreviation");
        m_log.LogData("monthAbbrev", word.c_str());
        return false;
    }

    // C's asctime and the programs that use it write "Nov 6 08:49:37 1994", in UTC, or with a zone before the year.
    bool readYear() {
        m_at = skipAny(m_at, " \t-,.");
        m_isYearLast = *skipAny(m_at, "0123456789") == ':';
        const char* const text = m_isYearLast ? lastWord(m_at) : m_at;
        const char* end = text;
        m_year = readNumber(end, 6);
        if (isDigit(*end)) return failWith(m_log, "parseRfc822Date: year string is too long");
        if (end == text || *end == ':') return failWith(m_log, "parseRfc822Date: there is no year");
        if (m_year <= 999) m_year += m_year > 49 ? 1900 : 2000;
        if (!m_isYearLast) m_at = skipAny(end, " \t");
        return true;
    }

    bool readTime() {
        if (*m_at && sscanf(m_at, "%6d:%6d:%6d", &m_hour, &m_minute, &m_second) < 2)
            return failWith(m_log, "parseRfc822Date: HH:MM:SS not found");
        m_zone = nextZoneWord(m_at);
        if (m_log.m_verboseLogging) m_log.LogData("zoneStr", m_zone.c_str());
        if (m_zone != "pm" && m_zone != "am") return true;
        if (m_zone == "pm" && m_hour < 12) m_hour += 12;
        if (m_zone == "am" && m_hour == 12) m_hour = 0;
        m_zone = nextZoneWord(m_at);
        return true;
    }

    bool readZone() {
        const bool isNumber = isDigit(m_zone[0]), isWest = m_zone[0] == '-';
        if (m_isYearLast && isNumber && m_zone.size() == 4 && m_at == lastWord(m_at)) return true;  // the year
        if (!isNumber && !isWest) {
            m_offset = zoneMinutes(m_zone, m_isKnownZone);
            return true;
        }
        const char* const digits = m_zone.c_str() + (isWest ? 1 : 0);
        if (!isDigit(*digits)) return failWith(m_log, "parseRfc822Date: invalid timezone");
        const int offset = readOffset(digits);
        m_isKnownZone = offset >= 0;
        if (m_isKnownZone) m_offset = isWest ? -offset : offset;
        return true;
    }

    const char* m_at;
    LogBase& m_log;
    int m_year = 0, m_month = 0, m_day = 0, m_hour = 0, m_minute = 0, m_second = 0;
    bool m_isYearLast = false;
    std::string m_zone;
    bool m_isKnownZone = true;
    int m_offset = 0;  // in minutes, east of UTC
};

}  // namespace

// An e-mail without a readable date shows this one.
static bool giveCurrentTime(ZelvaneSysTime& t, LogBase& log) {
    log.LogError("Returning current date/time");
    t.getCurrentLocal();
    return false;
}

bool _zvDateParser::parseRFC822Date(const char* text, ZelvaneSysTime& t, LogBase& log) {
    constexpr size_t kLookedAt = 199;
    if (!text) {
        log.LogError("parseRfc822Date: empty string");
        return giveCurrentTime(t, log);
    }
    if (log.m_verboseLogging) log.LogData("parseRfc822Date", text);
    std::string date(text);
    if (date[0] == '"') date.erase(std::remove(date.begin(), date.end(), '"'), date.end());
    if (date.size() > kLookedAt) date.resize(kLookedAt);

    const bool isIso = date.size() > 10 && date[4] == '-' && date[7] == '-';
    if (isIso && date[10] == 'T') return AtomDateToSysTime(StringBuffer(date.c_str()), t, nullptr);
    if (isIso && date[10] == ' ' && isDigit(date[11])) {  // as databases write it, but with no "PM" or "Europe/Berlin"
        date[10] = 'T';
        if (AtomDateToSysTime(StringBuffer(date.c_str()), t, nullptr) && !t.m_unknownZone) return true;
    }

    for (char& c : date)
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    MailDate reader(date.c_str(), log);
    return reader.skipWeekday() && (reader.read(t) || giveCurrentTime(t, log));
}
