// The listings of DOS, Netware and OpenVMS, and three that say next to nothing.

#include <algorithm>

#include "ftp/listing/ListingText.h"

namespace listing {

// ---- Type 1: "01-05-24  12:15AM  <DIR>  name" ----

void populateFromType1(Parse& parse) {
    for (Text line : parse.lines) {
        Time time;
        if (line.size() <= kLongestShortLine || !scan(line, "2-2", {&time.month, &time.day})) continue;
        if (time.month < 1 || time.month > 12) continue;
        Text rest = from(line, 6);
        // "2024" has four digits, but in "20  12:15AM" the third character is a blank, so 20 is a
        // two-digit year.
        const bool hasCentury = (begins(rest, "19") || begins(rest, "20")) && isDigit(rest[2]);
        if (!scan(rest, hasCentury ? "4" : "2", {&time.year})) continue;
        time.addCentury(74);
        rest = from(rest, hasCentury ? 5 : 3);

        // Each nextField takes its field off the front of rest, so the order counts; what remains
        // is the name, with its inner blanks.
        const Text clock = nextField(rest), size = nextField(rest), name = trimmed(rest);
        time.setHourAndMinute(clock, "2:2");
        // 01:15PM becomes 13 and 12:15PM stays 12; below, 12:15AM becomes 0. Without a mark, 14:05
        // stays as it is.
        if (time.timeOfDayKnown && (ends(clock, "PM") || ends(clock, "pm")) && time.hour < 12) time.hour += 12;
        if ((ends(clock, "AM") || ends(clock, "am")) && time.hour == 12) time.hour = 0;
        FtpEntry entry;
        entry.isDirectory = has(size, "<");
        entry.size = entry.isDirectory ? 0 : numberIn(size);
        if (!name.empty()) parse.add(entry, {name, {}, {}, {}, {}}, time);
    }
}

// ---- Netware: "- [RWCEAFMS] owner 1234 Mar 20 14:05 name" ----

void populateFromNetware(Parse& parse) {
    for (Text line : parse.lines) {
        const size_t close = line.find(']');
        // The length is tested first so that substr(1, 2) starts inside the line. A close of 3 or
        // more keeps close - 3 from wrapping round: with ']' at 11, eight characters of
        // permissions are taken.
        if (line.size() <= kLongestShortLine || line.substr(1, 2) != " [" || close == Text::npos || close < 3) continue;
        Text rest = from(line, close + 1);
        const Text owner = nextField(rest), size = nextField(rest);
        const Text month = nextField(rest), day = nextField(rest), timeOrYear = nextField(rest), name = trimmed(rest);
        FtpEntry entry;
        entry.isDirectory = line[0] == 'd';
        entry.size = numberIn(size);
        if (name.empty()) continue;
        parse.add(entry, {name, "netware", line.substr(3, close - 3), owner, {}},
                  parse.unixTime(month, day, timeOrYear));
    }
}

// ---- OpenVMS: "NAME.TXT;1 2/3 5-MAR-2021 14:05:09 [GROUP,OWNER] (RWED,RWED,RE,)", perhaps over several lines ----

bool isOpenVmsEntry(const Fields& f) {
    return f.size() == 6 && hasAll(f[0], {".", ";"}) && begins(f[4], "[") && ends(f[4], "]") && begins(f[5], "(") &&
           ends(f[5], ")");
}

static bool addOpenVmsEntry(Parse& parse, Fields& fields) {
    constexpr int64_t kBlockSize = 512;
    // Needs at least six fields, which the caller sees to. Whatever follows the first ')' is cut
    // off, further fields included, so that the count of six in isOpenVmsEntry can hold.
    if (const size_t close = fields[5].find(')'); close != Text::npos) {
        fields[5] = fields[5].substr(0, close + 1);
        fields.resize(6);
    }
    Time time;
    if (!isOpenVmsEntry(fields) || !scan(fields[2], "2-M-4", {&time.day, &time.month, &time.year})) return false;
    if (countOf(fields[3], ':') == 1)
        time.setHourAndMinute(fields[3], "2:2");
    else
        time.setTimeOfDay(fields[3], "2:2:2");

    FtpEntry entry;
    // Of "2/3" the 3 counts, giving 3 * 512 = 1536 bytes. Without '/', npos + 1 wraps to 0, so the
    // whole field is read.
    const Text allocated = from(fields[1], fields[1].find('/') + 1);  // the only number, where there is no '/'
    // The cap comes before the multiplication, which could overflow otherwise.
    entry.size = std::min(numberIn(allocated), INT64_MAX / kBlockSize) * kBlockSize;
    entry.isDirectory = ends(fields[0], ".DIR") || has(fields[0], ".DIR;");
    parse.add(entry, {fields[0], "openvms", fields[5], fields[4], {}}, time);
    return true;
}

void populateFromOpenVMS(Parse& parse) {
    // Gathers fields until there are six, as a name may stand alone on its line. A line with six
    // or more of its own starts afresh and drops what was left over.
    Fields collected;
    for (Text line : parse.lines) {
        line = trimmed(line);
        // Otherwise their words would be gathered as fields of an entry.
        if (begins(line, "Directory ") || begins(line, "Total of ")) continue;
        const Fields fields = fieldsOf(line);
        if (fields.size() > 5) collected.clear();
        collected.insert(collected.end(), fields.begin(), fields.end());
        if (collected.size() <= 5) continue;
        if (!addOpenVmsEntry(parse, collected)) parse.trace("refusedLine", joined(collected, 0));
        collected.clear();
    }
}

// ---- U1: "1234 Mar-20-2019 14:05:09 name" ----

void populateFromU1(Parse& parse) {
    for (Text line : parse.lines) {
        const Fields f = fieldsOf(line);
        if (f.size() != (has(line, "<DIR>") ? 5u : 4u) || countOf(f[1], '-') != 2 || countOf(f[2], ':') != 2) continue;
        if (isDotName(f[3]) || parse.isListed(f[3])) continue;
        Time time = parse.now;
        scan(f[1], "M-2-4", {&time.month, &time.day, &time.year});
        time.setTimeOfDay(f[2], "2:2:2");
        parse.addFile(numberIn(f[0]), {f[3], {}, {}, {}, {}}, time);
    }
}

// ---- Names without sizes and times ----

void populateFromOneFilePathPerLine(Parse& parse) {
    // One entry serves for all lines, as only the name differs.
    FtpEntry entry;
    entry.typeKnown = false;
    for (Text line : parse.lines)
        if (!line.empty()) parse.add(entry, {line, {}, {}, {}, {}}, parse.now);
}

void populateFromTypeNamePerLine(Parse& parse) {
    for (size_t i = 1; i < parse.lines.size(); ++i) {
        // "dir  my files" gives "my files": cut at the first blank, then trimmed.
        const Text line = parse.lines[i], name = trimmed(from(line, line.find(' ')));
        FtpEntry entry;
        entry.isDirectory = begins(line, "dir");
        if (line.size() > 4 && !name.empty()) parse.add(entry, {name, {}, {}, {}, {}}, parse.now);
    }
}

}  // namespace listing
