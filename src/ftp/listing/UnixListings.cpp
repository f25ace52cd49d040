// The listing of Unix, as "ls -l" writes it, and of all who imitate it:
// "-rw-r--r-- 1 owner group 1234 Mar 20 14:05 name"
//
// Any column may be missing or have blanks in it, but there is always a date, with the size before it and the name
// behind it. Names keep their blanks, also those at their ends.

#include <algorithm>

#include "ftp/listing/ListingText.h"

namespace listing {
namespace {

bool isAscii(char c) { return !(c & '\x80'); }

// Of a number as the Far East marks what it counts, "3月" in whichever charset, or as Europe does, "3.".
bool isMarkedNumber(Text text, size_t digits) {
    if (text.size() <= digits || !isDigit(text[digits - 1])) return false;
    const Text mark = text.substr(digits);
    return !isAscii(mark[0]) || (mark[0] == '.' && (mark.size() == 1 || !isAscii(mark[1])));
}

// In dates, nothing may stand between two fields but a mark or a no-break space: "12月20日", "2. led".
Fields dateFieldsOf(Text line) {
    Fields fields = fieldsOf(line);
    for (size_t i = 0; i < fields.size(); ++i) {
        const Text field = fields[i];
        size_t end = 2;
        while (end < field.size() && (isAscii(field[end - 1]) || !isAscii(field[end]))) ++end;
        if (!isDigit(field[0]) || end >= field.size()) continue;
        fields[i] = field.substr(0, end);
        fields.insert(fields.begin() + static_cast<std::ptrdiff_t>(i) + 1, field.substr(end));
    }
    return fields;
}

// The first letters of a month in lower case, with a '?' for those outside ASCII, which depend on the charset: "m?r"
// for "Mär". But 'ú' is a 'u', or Hungary's June, "jún", would be Austria's January, "jän". Its last byte is 0xFA in
// Latin-1 and 0xBA in UTF-8.
std::string lettersOf(Text word, size_t most) {
    constexpr char kLowBits = 0x1F;
    std::string letters;
    for (size_t i = 0; i < word.size() && letters.size() < most; ++i) {
        if (isAscii(word[i])) {
            letters += static_cast<char>(word[i] | 0x20);
            continue;
        }
        if (letters.empty() || letters.back() != '?') letters += '?';
        if ((word[i] & kLowBits) == ('\xFA' & kLowBits)) letters.back() = 'u';
    }
    return letters;
}

// In English, German, Dutch, Danish, Norwegian, Swedish, French, Spanish, Portuguese, Italian, Hungarian and Basque; 0
// for other words.
int monthOf(Text word) {
    static constexpr Text kMonths[] = {
        "jan j?n ene gen urt",
        "feb fev f?v ots",
        "mar mrt m?r",
        "apr avr abr ?pr api",
        "may mai maj mag mei m?j",
        "jun giu eka",
        "jul jui lug uzt",
        "aug ago ao? abu",
        "sep set ira",
        "oct okt out ott urr",
        "nov aza",
        "dec dez dic des d?c abe",
    };
    constexpr size_t kSize = 3;
    std::string start = lettersOf(word, kSize + 1);
    if (start == "juin") start = "jun";  // the July of others begins with "jui"
    start.resize(std::min(start.size(), kSize));
    for (int month = 1; month <= 12; ++month)
        if (start.size() == kSize && has(kMonths[month - 1], start)) return month;
    const bool isNumber = isMarkedNumber(word, 1) || isMarkedNumber(word, 2);
    return isNumber ? static_cast<int>(numberIn(word)) : 0;
}

bool isDay(Text text) {
    const int64_t day = numberIn(text);
    if (day < 1 || day > 31) return false;
    const size_t numDigits = day > 9 || text[0] == '0' ? 2 : 1;
    return text.size() == numDigits || isMarkedNumber(text, 1) || isMarkedNumber(text, 2);
}

bool isTimeOfDay(Text text) { return !text.empty() && isDigit(text[0]) && has(text, ":"); }

bool isTimeWithDot(Text text) { return text.size() == 5 && text[2] == '.' && isDigit(text[1]) && isDigit(text[4]); }

bool isTimeOrYear(Text text) {
    return isTimeOfDay(text) || isTimeWithDot(text) ||
           (numberIn(text) > 999 && (text.size() == 4 || isMarkedNumber(text, 4)));
}

bool isDateOf(Text text, char separator) {
    return countOf(text, separator) == 2 && text.size() >= 8 && text.size() <= 10 && isDigit(text.back()) &&
           std::all_of(text.begin(), text.end(), [separator](char c) { return isDigit(c) || c == separator; });
}

bool isNumber(Text text) { return !text.empty() && std::all_of(text.begin(), text.end(), isDigit); }

// One line, and the date in it.
class UnixLine {
  public:
    explicit UnixLine(Text line) : m_line(line), m_fields(dateFieldsOf(line)) {}

    // The first one behind a number, which is the size: the name may have another. Where there is none, or only a guess
    // or one that may belong to the name, the usual columns tell.
    bool findDate(const Parse& parse) {
        for (const size_t first : {3, 2})  // a column may be missing
            for (const bool anyYearLeads : {false, true})
                for (m_date = first; m_date < m_fields.size(); ++m_date)
                    if (isDigit(m_fields[m_date - 1][0]) && (readNumbers(parse) || readWords(parse, anyYearLeads))) {
                        if (anyYearLeads || m_date > kUsualDate) readUsualColumns(parse);
                        return true;
                    }
        return readUsualColumns(parse);
    }

    Text name() const {
        const Text last = m_fields[m_behind - 1];
        return from(m_line, positionOf(last) + last.size() + 1);
    }
    bool isYearFilledUpInFront() const {  // "Mar 20  2019"
        const Text last = m_fields[m_behind - 1];
        return isTimeOrYear(last) && ends(m_line.substr(0, positionOf(last)), "  ");
    }
    // Old servers print those from 2 GB on as negative numbers of 32 bits. -1 is one that isn't known.
    void readSize(FtpEntry& entry) const {
        constexpr int64_t kOverflow = int64_t{1} << 32;
        const Text size = m_fields[m_date - 1];
        entry.isSizeSure = !begins(size, "-");
        entry.size = entry.isSizeSure ? numberIn(size) : -numberIn(size.substr(1));
        if (entry.size < -1) entry.size = std::max<int64_t>(entry.size + kOverflow, 0);
    }
    void readOwners(Text& owner, Text& group) const {
        const size_t first = isDigit(m_fields[1][0]) || m_fields[1] == "folder" ? 2 : 1;
        size_t end = m_date - 1;                                   // the size
        if (m_date > 2 && ends(m_fields[m_date - 2], ",")) --end;  // of a device, two numbers
        if (first >= end) return;
        const size_t start = positionOf(m_fields[first]);
        owner = m_line.substr(start, positionOf(m_fields[end - 1]) + m_fields[end - 1].size() - start);
        // Columns are further apart than words, if that shows.
        const size_t gap = std::min(owner.find("  "), owner.find('\t')),
                     split = gap == Text::npos ? owner.find(' ') : gap;
        group = trimmed(from(owner, split));
        owner = owner.substr(0, split);
    }

    Time time;

  private:
    static constexpr size_t kUsualDate = 5;

    size_t positionOf(Text field) const { return static_cast<size_t>(field.data() - m_line.data()); }
    Text field(size_t index) const { return index < m_fields.size() ? m_fields[index] : Text(); }

    // For a size that is negative, and for "Jan 00 1900", "Jan 1 0000" and "Mar 20, 2019".
    bool readUsualColumns(const Parse& parse) {
        const Text month = field(kUsualDate), timeOrYear = field(kUsualDate + 2);
        Text size = field(kUsualDate - 1), day = field(kUsualDate + 1);
        if (begins(size, "-")) size.remove_prefix(1);
        if (ends(day, ",")) day.remove_suffix(1);
        const bool isYear = timeOrYear.size() == 4 && isNumber(timeOrYear);
        if (!beginsWithPermissions(m_line) || !isNumber(size) || monthOf(month) == 0 || !isNumber(day) ||
            day.size() > 2 || !(isYear || isTimeOfDay(timeOrYear)))
            return false;
        m_date = kUsualDate;
        m_behind = kUsualDate + 3;
        time = parse.unixTime(monthOf(month), static_cast<int>(numberIn(day)), timeOrYear);
        return true;
    }

    // "2019-03-20", "2019/03/20", "03/20/2019" or "20.03.2019".
    static bool readWholeDate(Text date, Time& time) {
        if (isDateOf(date, '-')) return scan(date, "4-2-2", {&time.year, &time.month, &time.day});
        if (isDateOf(date, '/'))
            return scan(date, "4/2/2", {&time.year, &time.month, &time.day}) ||
                   scan(date, "2/2/4", {&time.month, &time.day, &time.year});
        return isDateOf(date, '.') && scan(date, "2.2.4", {&time.day, &time.month, &time.year});
    }
    // "03-20 14:05", "20.12. 14:05" or "20.12. 2019".
    static bool readMonthAndDay(Text date, Text next, Time& time) {
        if (date.size() == 5 && isTimeOfDay(next) && scan(date, "2-2", {&time.month, &time.day})) return true;
        return ends(date, ".") && isTimeOrYear(next) && scan(date, "2.2.", {&time.day, &time.month});
    }
    // Either of them; behind a whole date there may be "14:05" or "14:05:09.123 +0100".
    bool readNumbers(const Parse& parse) {
        const Text date = field(m_date), next = field(m_date + 1);
        m_behind = m_date + 1;
        time = Time();
        if (readMonthAndDay(date, next, time)) {
            ++m_behind;
            time = parse.unixTime(time.month, time.day, next);
            return true;
        }
        if (!readWholeDate(date, time)) return false;
        time.dropTimeOfDay();
        if (!isTimeOfDay(next)) return true;
        ++m_behind;
        time.setHourAndMinute(next, "2:2");
        const Text zone = field(m_behind);
        if (has(next, ".") && zone.size() == 5 && (zone[0] == '+' || zone[0] == '-') && isDigit(zone[1])) ++m_behind;
        return true;
    }
    // Whether month and day stand behind the year or time. Without a mark, "2019년", it may be a group or the size:
    // then it takes a month that we know, or a line that has no other date.
    bool isLeadingYear(bool anyYearLeads) const {
        const Text year = field(m_date);
        if (!isTimeOrYear(year)) return false;
        if (isMarkedNumber(year, 4)) return true;
        return !isTimeOrYear(field(m_date + 3)) && (anyYearLeads || isTimeOfDay(year) || monthOf(field(m_date + 1)));
    }
    // "Mar 20 14:05", "20. Mar 2019", "3月 20日 2019年", "2019 mar 20"
    bool readWords(const Parse& parse, bool anyYearLeads) {
        m_behind = m_date + 3;
        const bool yearFirst = isLeadingYear(anyYearLeads);
        const size_t words = yearFirst ? m_date + 1 : m_date;
        const Text first = field(words), second = field(words + 1);
        std::string timeOrYear(field(yearFirst ? m_date : m_date + 2));
        if (second.empty() || !isTimeOrYear(timeOrYear)) return false;
        if (isTimeWithDot(timeOrYear)) timeOrYear[2] = ':';
        const bool dayFirst = isDay(first) && (!isDay(second) || ends(first, "."));
        const Text month = dayFirst ? second : first, day = dayFirst ? first : second;
        const int known = monthOf(month);
        // A word may be a month of another language, but where the year has a mark, the month has one, too.
        if (!isDay(day) || (isDigit(month[0]) ? known == 0 : !isAscii(timeOrYear.back()))) return false;
        time = parse.unixTime(known ? known : monthStrToNum(month), static_cast<int>(numberIn(day)), timeOrYear);
        return true;
    }

    const Text m_line;
    const Fields m_fields;
    size_t m_date = 0, m_behind = 0;  // the index of its first field, and that of the one behind its last
};

struct UnixEntry {
    FtpEntry entry;
    FtpListing::Texts texts;
    Time time;
    bool mayHavePadding = false;
};

bool readEntry(Text text, const Parse& parse, UnixEntry& out) {
    if (trimmed(text).size() <= kLongestShortLine) return false;
    text.remove_prefix(text.find_first_not_of(" \t\r"));
    UnixLine line(text);
    if (!line.findDate(parse)) return false;
    auto& [entry, texts, time, mayHavePadding] = out;
    entry.isDirectory = text[0] == 'd';
    entry.isSymlink = text[0] == 'l';
    if (text[0] != 'c' && text[0] != 'b') line.readSize(entry);
    line.readOwners(texts.owner, texts.group);
    texts.name = line.name();
    if (entry.isSymlink) texts.name = texts.name.substr(0, texts.name.find(" -> "));
    texts.permType = "unix";
    if (text[0] == '-' || text[0] == 'd') texts.permissions = text.substr(0, 10);
    time = line.time;
    mayHavePadding = begins(texts.name, " ") && !line.isYearFilledUpInFront();
    return !texts.name.empty();
}

}  // namespace

void populateFromUnix(Parse& parse) {
    std::vector<UnixEntry> found;
    for (Text text : parse.lines) {
        while (ends(text, "\r")) text.remove_suffix(1);
        parse.trace("dirLine", text);
        if (UnixEntry entry; readEntry(text, parse, entry)) found.push_back(entry);
    }
    // Many fill up a date that has no time. A blank that each name behind one has isn't part of the names.
    const bool isFilledUp = std::all_of(found.begin(), found.end(),
                                        [](const UnixEntry& e) { return e.time.timeOfDayKnown || e.mayHavePadding; });
    for (auto& [entry, texts, time, mayHavePadding] : found) {
        if (isFilledUp && !time.timeOfDayKnown) texts.name.remove_prefix(1);
        if (!texts.name.empty() && !parse.isLeftOut(texts.name)) parse.add(entry, texts, time);
    }
}

}  // namespace listing
