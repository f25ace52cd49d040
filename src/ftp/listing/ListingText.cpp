/*
 * Cuts the text of a listing into lines and fields, reads numbers and dates from them, and passes
 * entries on to the listing. Lines and fields are views into the caller's text, which must outlive
 * them unchanged. Once splitLines has made the lines, a parser takes them apart with fieldsOf and
 * scan and fills a Time with local values. Parse::add turns that time into UTC before it adds the
 * entry.
 */
#include "ftp/listing/ListingText.h"

#include <algorithm>

#include "core/strings/StringBuffer.h"
#include "core/time/_zvDateParser.h"
#include "core/time/LocalZone.h"
#include "core/time/ZelvaneSysTime.h"

namespace listing {

namespace {

constexpr int kSecondsPerHour = 3600, kSecondsPerDay = 24 * kSecondsPerHour;

bool isSpace(char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; }

// The quotes stay in the field, and one without a partner lets the field run to the end of the
// line. With them, "A B" C gives "A B" and then C. An empty field means that only white space was
// left.
Text takeField(Text& rest, bool quotes) {
    size_t start = 0;
    while (start < rest.size() && isSpace(rest[start])) ++start;
    size_t end = start;
    for (bool quoted = false; end < rest.size() && (quoted || !isSpace(rest[end])); ++end)
        if (quotes && rest[end] == '"') quoted = !quoted;
    const Text field = rest.substr(start, end - start);
    rest.remove_prefix(end);
    return field;
}

Fields split(Text line, bool quotes) {
    constexpr size_t kMostFields = 100;
    Fields fields;
    for (Text field; fields.size() < kMostFields && !(field = takeField(line, quotes)).empty();)
        fields.push_back(field);
    return fields;
}

int64_t daysOf(int year, int month, int day) {
    return _zvDateParser::daysSince1970(std::clamp(year, 0, 9999), std::clamp(month, 1, 12), std::clamp(day, 0, 31));
}

// The cap comes before the cast, since eighteen digits don't fit into an int. "14:05" gives 14.
int smallNumberIn(Text text) { return static_cast<int>(std::min<int64_t>(numberIn(text), 9999)); }

}  // namespace

// ---- Texts ----

bool hasAll(Text text, std::initializer_list<Text> parts) {
    return std::all_of(parts.begin(), parts.end(), [text](Text part) { return has(text, part); });
}

bool hasAny(Text text, std::initializer_list<Text> parts) {
    return std::any_of(parts.begin(), parts.end(), [text](Text part) { return has(text, part); });
}

size_t countOf(Text text, char c) { return static_cast<size_t>(std::count(text.begin(), text.end(), c)); }

Text trimmed(Text text) {
    while (!text.empty() && isSpace(text.front())) text.remove_prefix(1);
    while (!text.empty() && isSpace(text.back())) text.remove_suffix(1);
    return text;
}

// Stops at the first character that is no digit: "1234abc" gives 1234, "-5" and an empty text give
// 0. Eighteen digits fit into 64 bits whatever they are; those behind them are ignored.
int64_t numberIn(Text text) {
    constexpr size_t kMostDigits = 18;
    int64_t number = 0;
    for (size_t i = 0; i < std::min(text.size(), kMostDigits) && isDigit(text[i]); ++i)
        number = number * 10 + (text[i] - '0');
    return number;
}

bool splitLines(const StringBuffer& text, Lines& lines, LogBase& log) {
    constexpr size_t kMostLines = 10000000;
    Text rest(text.getString(), text.getSize());
    // One more than the line feeds, so that even an empty text gives one line, an empty one.
    // Counting first lets a text with too many lines fail before any memory is taken for them.
    const size_t count = countOf(rest, '\n') + 1;
    if (count > kMostLines) return failWith(log, "The directory listing has too many lines.");
    lines.reserve(count);
    for (size_t end; (end = rest.find('\n')) != Text::npos; rest.remove_prefix(end + 1))
        lines.push_back(rest.substr(0, end));
    lines.push_back(rest);
    return true;
}

Fields fieldsOf(Text line) { return split(line, false); }
Fields quotedFieldsOf(Text line) { return split(line, true); }
Text nextField(Text& rest) { return takeField(rest, false); }

std::string joined(const Fields& fields, size_t first) {
    std::string text;
    for (size_t i = first; i < fields.size(); ++i) text.append(i > first ? " " : "").append(fields[i]);
    return text;
}

size_t findLine(const Lines& lines, bool (*isWanted)(Text)) {
    return static_cast<size_t>(std::find_if(lines.begin(), lines.end(), isWanted) - lines.begin());
}

// "2-M-2" makes 30, 6 and 21 of "30-Jun-21". Text behind the form is ignored, so "2:2" takes 14
// and 5 from "14:05:09".
bool scan(Text text, const char* form, std::initializer_list<int*> numbers) {
    // The numbers gather here first, so that a text which fails halfway leaves the caller's values
    // as they were. Parsers rely on that when they try a second form or keep a default. A form may
    // have six numbers at most.
    int read[6] = {};
    int* next = read;
    for (; *form; ++form) {
        size_t length = 0;
        if (isDigit(*form)) {
            while (length < text.size() && length < static_cast<size_t>(*form - '0') && isDigit(text[length])) ++length;
            *next++ = static_cast<int>(numberIn(text.substr(0, length)));
        } else if (*form == 'M') {
            length = text.size() >= 3 ? 3 : 0;
            *next++ = monthStrToNum(text);
        } else if (!text.empty() && text[0] == *form) {
            length = 1;
        }
        if (length == 0) return false;
        text.remove_prefix(length);
    }
    next = read;
    for (int* number : numbers) *number = *next++;
    return true;
}

bool beginsWithPermissions(Text line) {
    // The length comes first: substr throws beyond the end, and an empty piece would be found in
    // any text. The tenth character isn't checked, so "drwxrwxrwt" passes with its closing 't'.
    return line.size() >= kLongestShortLine && has(" +.@", line.substr(10, 1)) && has("-bcdlps", line.substr(0, 1)) &&
           line.substr(1, 8).find_first_not_of("-rswxARST") == Text::npos;
}

int monthStrToNum(Text month) {
    constexpr char kLowerCase = 0x20;
    const auto letter = [month](size_t i) { return i < month.size() ? month[i] | kLowerCase : 0; };
    switch (letter(0)) {
        case 'j':  // "jan", "jun", "jul"
            if (letter(1) != 'u') return 1;
            return letter(2) == 'n' ? 6 : 7;
        case 'f':
            return 2;
        case 'm':  // "mar", "may", "mai"
            if (letter(1) != 'a') return 1;
            return letter(2) == 'i' || letter(2) == 'y' ? 5 : 3;
        case 'a':
            return letter(1) == 'u' ? 8 : 4;
        case 's':
            return 9;
        case 'o':
            return 10;
        case 'n':
            return 11;
        case 'd':
            return 12;
        default:
            return 1;
    }
}

// ---- Times ----

void Time::dropTimeOfDay() {
    hour = minute = second = 0;
    timeOfDayKnown = secondsKnown = false;
}

void Time::setHourAndMinute(Text text, const char* form) {
    dropTimeOfDay();
    // "2019" fails at the colon, which leaves midnight and an unknown time of day. The seconds
    // stay unknown in either case.
    timeOfDayKnown = scan(text, form, {&hour, &minute});
}

void Time::setTimeOfDay(Text text, const char* form) {
    if (!scan(text, form, {&hour, &minute, &second})) dropTimeOfDay();
}

void Time::addCentury(int lastYearAfter2000) {
    // With 49 as the limit, 21 becomes 2021 and 50 becomes 1950; years of four digits stay.
    if (year <= lastYearAfter2000)
        year += 2000;
    else if (year <= 99)
        year += 1900;
}

ZelvaneFileTime Time::asUtc() const {
    ZelvaneFileTime time;
    time.fromUnixTime64(daysOf(year, month, day) * kSecondsPerDay + hour * kSecondsPerHour + minute * 60 + second);
    time.m_timeOfDayKnown = timeOfDayKnown;
    time.m_secondsKnown = secondsKnown;
    return time;
}

// ---- Parse ----

Parse::Parse(Lines& allLines, const ListingOptions& given, FtpListing& out, LogBase& callLog)
    : lines(allLines), options(given), log(callLog), m_out(out) {
    ZelvaneSysTime local;
    local.fromUnixTime(true, gmtUnixToLocalUnix(options.now));
    now = {local.m_year, local.m_month, local.m_day, local.m_hour, local.m_minute, local.m_second};
}

Time Parse::unixTime(Text month, Text day, Text timeOrYear) const {
    return unixTime(monthStrToNum(month), smallNumberIn(day), timeOrYear);
}

Time Parse::unixTime(int month, int day, Text timeOrYear) const {
    Time time{smallNumberIn(timeOrYear), month, day};
    time.setHourAndMinute(timeOrYear, "2:2");
    if (!has(timeOrYear, ":")) return time;
    // A server east of us may have tomorrow already.
    const int64_t tomorrow = daysOf(now.year, now.month, now.day) + 1;
    // The latest year that doesn't put the date beyond tomorrow. On 30 June 2021, "Dec 24" is
    // tried in 2022 and 2021 and ends in 2020; on 31 December 2020, "Jan 1" stays in 2021.
    time.year = now.year + 1;
    while (time.year >= now.year && daysOf(time.year, time.month, time.day) > tomorrow) --time.year;
    return time;
}

void Parse::add(FtpEntry entry, const FtpListing::Texts& texts, const Time& localTime) {
    ZelvaneFileTime time = localTime.asUtc();
    // So far the local fields are counted as if they were UTC. The zone's offset is worked out
    // once for each hour, kept, and subtracted below: 7200 seconds make 12:05 of 14:05.
    const int64_t hour = time.toUnixTime64() / kSecondsPerHour;
    const auto [known, isNew] = m_zoneOffsets.try_emplace(hour, 0);
    if (isNew) {
        ZelvaneSysTime local;
        local.fromUnixTime(true, hour * kSecondsPerHour);
        known->second = hour * kSecondsPerHour - local.toUnixTime_gmt64();
    }
    time.fromUnixTime64(time.toUnixTime64() - known->second);
    time.m_unknownZone = true;
    entry.lastModified = entry.created = time;
    entry.hasTime = true;
    m_out.add(entry, texts);
    trace("filename", texts.name);
    if (options.trace) log.LogDataInt64("fileSize", entry.size);
}

void Parse::addFile(int64_t size, const FtpListing::Texts& texts, const Time& localTime) {
    FtpEntry entry;
    entry.size = size;
    add(entry, texts, localTime);
}

bool Parse::isListed(Text name) {
    const StringBuffer text = m_out.read(name);
    const int index = m_out.dirHashLookup(text.getString());
    return index >= 0 && text.equals(m_out.name(index));
}

void Parse::trace(const char* name, Text value) {
    if (options.trace) log.LogData(name, std::string(value).c_str());
}

}  // namespace listing
