// The listings of services that keep business documents in mailboxes. They have no directories.

#include "ftp/listing/ListingText.h"

namespace listing {

static FtpListing::Texts batchTexts(Text name, Text flags, Text owner) {
    constexpr size_t kNumFlags = 10;
    // Shorter flags are left out altogether. Of "-C--E-----FTP" the first ten characters remain,
    // "-C--E-----".
    if (flags.size() < kNumFlags) return {name, {}, {}, owner, {}};
    return {name, "batchStatusFlags", flags.substr(0, kNumFlags), owner, {}};
}

// "000000123 ST TYPE SENDER 1234 0315/1405 NAME"
void populateFromEdi(Parse& parse) {
    for (size_t i = 1; i < parse.lines.size(); ++i) {
        const Fields f = quotedFieldsOf(parse.lines[i]);
        if (f.size() < 7) continue;
        // The form has no year, so this one is taken: "0315/1405" becomes 15 March, 14:05, of the
        // current year. If the scan fails, the entry has the present time.
        Time time = parse.now;
        if (scan(f[5], "22/22", {&time.month, &time.day, &time.hour, &time.minute})) {
            time.second = 0;
            time.secondsKnown = false;
        }
        // "NAME" and "000000123" give "NAME.000000123", which keeps documents of one name apart.
        // Texts has only a view of this string, so it must live until addFile returns.
        const std::string name = std::string(f[6]).append(".").append(f[0]);
        parse.addFile(numberIn(f[4]), {name, {}, {}, f[3], {}}, time);
    }
}

// "-C--E-----FTP B MAILBOX 18128 1234 Mar 20 14:05 name"
void populateFromConnectEnterprise(Parse& parse) {
    for (Text line : parse.lines) {
        const Fields f = fieldsOf(line);
        if (f.size() <= 8) continue;
        const std::string name = joined(f, 8).append(".").append(f[3]);
        parse.addFile(numberIn(f[4]), batchTexts(name, f[0], f[3]), parse.unixTime(f[5], f[6], f[7]));
    }
}

// "name SENDER CLASS KEY 1234 991231 140509"
void populateFromGxs(Parse& parse) {
    for (size_t i = findLine(parse.lines, isGxsHeader) + 1; i < parse.lines.size(); ++i) {
        const Fields f = fieldsOf(parse.lines[i]);
        if (f.size() != 7 || begins(f[0], "250")) continue;
        Time time = parse.now;
        // "991231" is in 1999 and "210630" in 2021. An unreadable date leaves today's, but an
        // unreadable time of day is dropped.
        if (scan(f[5], "222", {&time.year, &time.month, &time.day})) time.addCentury(49);
        time.setTimeOfDay(f[6], "222");
        parse.addFile(numberIn(f[4]), {f[0], {}, {}, f[1], f[2]}, time);
    }
}

// "THE SENDER   0001 0002 30JUN21-14:05 name", the second column standing below "ILOG".
void populateFromGlobalExchangeSvcs(Parse& parse) {
    const size_t header = findLine(parse.lines, isGlobalExchangeHeader);
    for (size_t i = header + 1; i < parse.lines.size(); ++i) {
        // Looked up inside the loop because without a header its index is the number of lines,
        // where there is nothing to read; the loop then doesn't run.
        const size_t column = parse.lines[header].find("ILOG");
        const Fields f = fieldsOf(from(parse.lines[i], column));
        if (f.size() != 4) continue;
        Time time = parse.now;
        if (f[2].size() > 12 && scan(f[2], "2M2", {&time.day, &time.month, &time.year})) {
            time.addCentury(49);
            // In "30JUN21-14:05" the time begins at index 8. It has no seconds, but they count as
            // known, and as 0, once hour and minute were read.
            time.setHourAndMinute(from(f[2], 8), "2:2");
            time.secondsKnown = time.timeOfDayKnown;
        }
        // The sender may have blanks in it, so it is cut by column and not by field. The header
        // begins with "Sender", which puts "ILOG" at 6 or later, so column - 1 can't wrap.
        parse.addFile(0, {f[3], {}, {}, trimmed(parse.lines[i].substr(0, column - 1)), {}}, time);
    }
}

// "OWNER X 1234 05.03 2021 14.05.09 name"
void populateFromCway(Parse& parse) {
    for (Text line : parse.lines) {
        const Fields f = fieldsOf(line);
        if (f.size() != 7) continue;
        Time time = parse.now;
        // The year is read only if day and month were, so that a date is never put together from
        // the line's year and today's day.
        if (scan(f[3], "2.2", {&time.day, &time.month})) scan(f[4], "4", {&time.year});
        time.setTimeOfDay(f[5], "2.2.2");
        parse.addFile(numberIn(f[2]), {f[6], {}, {}, f[0], {}}, time);
    }
}

// "FLAGS----- 1 OWNER 1234 0 Mar 20 14:05 name"
void populateFromEGateway(Parse& parse) {
    for (Text line : parse.lines) {
        const Fields f = fieldsOf(line);
        if (f.size() != 9) continue;
        Time time = parse.unixTime(f[5], f[6], f[7]);
        time.year = parse.now.year;
        parse.addFile(numberIn(f[3]), batchTexts(f[8], f[0], f[2]), time);
    }
}

}  // namespace listing
