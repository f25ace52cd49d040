// The listings of MVS, z/OS, AS/400 and NonStop Tandem.

#include "ftp/listing/ListingText.h"

namespace listing {

// "VOL001 3390 2021/06/30 1 15 FB 80 27920 PS DATA.SET"; of a data set that is away, little more than the name.
void populateFromMvs(Parse& parse) {
    for (size_t i = 1; i < parse.lines.size(); ++i) {
        const Text line = parse.lines[i];
        parse.trace("line", line);
        if (begins(line, "Volume Unit")) return;
        const Fields f = quotedFieldsOf(line);
        Time time = parse.now;
        if (f.size() >= 9) {
            // One column may be missing in front of the name, so the size is counted back from it:
            // f[7] with ten fields, f[6] with nine.
            const size_t name = f.size() == 9 ? 8 : 9;
            // With a date from the line, the time of day in parse.now no longer belongs to it.
            if (scan(f[2], "4/2/2", {&time.year, &time.month, &time.day})) time.dropTimeOfDay();
            parse.addFile(numberIn(f[name - 2]), {f[name], {}, {}, {}, {}}, time);
        } else if (f.size() == 2 || f.size() == 4 || (f.size() == 5 && has(line, "Error determining attributes"))) {
            time.dropTimeOfDay();
            parse.addFile(0, {f.back(), {}, {}, {}, {}}, time);
        } else if (parse.options.trace) {
            parse.log.LogInfo("Skipping line...");
        }
    }
}

// "MAILBOX #0000001 CT=000000020 BID=NAME.210630140509 …"
void populateFromMvs_Z_OS(Parse& parse) {
    constexpr size_t kStampSize = 12;
    for (size_t i = 1; i < parse.lines.size(); ++i) {
        const Text line = parse.lines[i];
        if (!hasAll(line, {"BID=", "CT="})) continue;
        if (begins(line, "226 List complete")) return;
        const Fields fields = quotedFieldsOf(line);
        if (fields.size() < 4) continue;
        std::string name(fields[3]);
        if (const size_t at = name.find("BID="); at != Text::npos) name.erase(at, 4);

        // The stamp behind the last dot gives the time: "NAME.210630140509" is 14:05:09 on 30 June
        // 2021. It stays in the name. Without a full stamp, scan changes nothing and the present
        // time remains.
        Time t = parse.now;
        if (name.size() > kStampSize && has(name, ".") &&
            scan(from(name, name.rfind('.') + 1), "222222", {&t.year, &t.month, &t.day, &t.hour, &t.minute, &t.second}))
            t.year += 2000;
        if (!name.empty()) parse.addFile(0, {name, {}, {}, {}, {}}, t);
    }
}

// "OWNER 1234 06/30/21 14:05:09 *STMF name"; of a member only "OWNER *MEM name".
void populateFromAs400(Parse& parse) {
    bool passedReply = false;
    for (Text line : parse.lines) {
        // Only the first such line is taken for the server's reply; a later one is read like any
        // other, since "250" may be its first field.
        if (!passedReply && begins(line, "250 ")) {
            passedReply = true;
            continue;
        }
        const Fields f = fieldsOf(line);
        if (f.size() != 3 && f.size() < 5) continue;
        // Size, date and time stand right before the type and are counted back from it. With six
        // fields or more they are f[1], f[2] and f[3]; with five they are f[0], f[1] and f[2].
        size_t type = f.size() == 5 ? 3 : 4;  // the index of "*STMF" or "*MEM"
        if (f.size() == 3) type = 1;
        FtpEntry entry;
        Time time = parse.now;
        if (f.size() == 3) {
            time.dropTimeOfDay();
        } else {
            entry.size = numberIn(f[type - 3]);
            // Slashes mean that the month leads, dots that the day does. The year may have two
            // digits or four: 21 becomes 2021, and 2021 stays.
            if (scan(f[type - 2], "2/2/4", {&time.month, &time.day, &time.year}) ||
                scan(f[type - 2], "2.2.4", {&time.day, &time.month, &time.year}))
                time.addCentury(49);
            time.setTimeOfDay(f[type - 1], "2:2:2");
        }
        std::string name = joined(f, type + 1);
        // The name can't be empty here, as back() requires: each number of fields let through
        // above leaves at least one behind the type. A lone "/" becomes empty below and is
        // dropped.
        entry.isDirectory = has(f[type], "DIR") || name.back() == '/';
        if (name.back() == '/') name.pop_back();
        if (!name.empty()) parse.add(entry, {name, {}, {}, f[0], {}}, time);
    }
}

// "NAME 101 1234 30-Jun-21 14:05:09 255,255 "NUNU""
void populateFromNonStopTandem(Parse& parse) {
    for (size_t i = findLine(parse.lines, isTandemHeader) + 1; i < parse.lines.size(); ++i) {
        const Fields f = fieldsOf(parse.lines[i]);
        // Two dashes and two colons tell an entry, with "30-Jun-21" and "14:05:09", from other
        // lines.
        if (f.size() <= 4 || countOf(f[3], '-') != 2 || countOf(f[4], ':') != 2) continue;
        // Of lines with the same name the first one counts, as addFile has put it in the listing
        // by the time the next is looked up.
        if (isDotName(f[0]) || parse.isListed(f[0])) continue;
        Time time = parse.now;
        if (scan(f[3], "2-M-2", {&time.day, &time.month, &time.year})) time.addCentury(50);
        time.setTimeOfDay(f[4], "2:2:2");
        parse.addFile(0, {f[0], {}, {}, {}, {}}, time);
    }
}

}  // namespace listing
