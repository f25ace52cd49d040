// The answers to MLSD (RFC 3659) and NLST.

#include <new>

#include "core/log/LogContextExitor.h"
#include "core/strings/chars/CStrings.h"
#include "ftp/listing/ListingText.h"

using namespace listing;

namespace {

bool beginsInAnyCase(Text text, Text start) {
    // The sizes are compared first, since a view has no zero at its end that would stop the
    // comparison.
    return text.size() >= start.size() && zvStrNICmp(text.data(), start.data(), start.size()) == 0;
}

bool is(Text text, Text word) { return text.size() == word.size() && beginsInAnyCase(text, word); }

bool readTime(Text value, ZelvaneFileTime& out) {
    Time t;
    // "20210630140509" is 14:05:09 on 30 June 2021, and a fraction behind the seconds is ignored.
    // RFC 3659 has these times in UTC, so they go without the zone offset that Parse::add
    // subtracts. A value that is too short leaves the entry's time alone.
    if (!scan(value, "422222", {&t.year, &t.month, &t.day, &t.hour, &t.minute, &t.second})) return false;
    out = t.asUtc();
    return true;
}

// False for what is no file, directory or link, and for the listed directory and its parent.
bool parseMlsFacts(Text facts, FtpEntry& entry, FtpListing::Texts& texts) {
    Text type;
    bool hasCreation = false;
    while (!facts.empty()) {
        const Text fact = facts.substr(0, facts.find(';'));
        facts = from(facts, fact.size() + 1);
        // Cut at the first '=', so that "type=OS.unix=slink:/a" keeps "OS.unix=slink:/a" as its
        // value. A fact without one gets an empty value.
        const Text name = fact.substr(0, fact.find('=')), value = from(fact, name.size() + 1);
        if (is(name, "type")) type = value;
        if (is(name, "size")) entry.size = numberIn(value);
        if (is(name, "modify")) entry.hasTime = readTime(value, entry.lastModified);
        if (is(name, "create")) hasCreation = readTime(value, entry.created);
        if (is(name, "UNIX.owner")) texts.owner = value;
        if (is(name, "UNIX.group")) texts.group = value;
        if (is(name, "Perm")) {
            texts.permType = "mlsd";
            texts.permissions = value;
        }
    }
    if (!hasCreation) entry.created = entry.lastModified;
    entry.isDirectory = is(type, "dir");
    entry.isSymlink = beginsInAnyCase(type, "OS.unix=slink") || is(type, "OS.unix=symlink");
    if (entry.isDirectory) entry.size = 0;
    return entry.isDirectory || entry.isSymlink || is(type, "file");
}

template <class ParseLine>
bool parseEachLine(const StringBuffer& text, FtpListing& out, LogBase& log, ParseLine parseLine) try {
    Lines lines;
    if (!splitLines(text, lines, log)) return false;
    for (Text line : lines) {
        while (ends(line, "\r")) line.remove_suffix(1);
        if (!line.empty()) parseLine(line);
    }
    return !out.isIncomplete();
} catch (const std::bad_alloc&) {
    // This also catches what parseLine throws while it adds an entry; the entries before it stay
    // in the listing.
    return failWith(log, "Out of memory for the directory listing.");
}

}  // namespace

bool parseMlsdEntries(const StringBuffer& text, FtpListing& out, LogBase& log) {
    LogContextExitor context(log, "parseMlsdEntries");
    out.m_format = FtpListing::kMlsd;
    return parseEachLine(text, out, log, [&out](Text line) {
        // The first blank ends the facts, and later ones belong to the name: "type=file;size=12;
        // my file" gives "my file". A line without a blank has no name and is dropped.
        const Text facts = line.substr(0, line.find(' '));
        FtpEntry entry;
        FtpListing::Texts texts;
        texts.name = from(line, facts.size() + 1);
        if (!texts.name.empty() && parseMlsFacts(facts, entry, texts)) out.add(entry, texts);
    });
}

bool parseNlstEntries(const StringBuffer& text, const ListingOptions& options, FtpListing& out, LogBase& log) {
    out.m_format = FtpListing::kNlst;
    FtpEntry entry;
    entry.typeKnown = false;
    return parseEachLine(text, out, log, [&](Text line) {
        // The pattern is held against the part behind the last slash, "a.txt" of "pub/a.txt", but
        // the entry gets the whole line. Without a slash, npos + 1 wraps to 0, which is the whole
        // line again.
        if (!options.patternIgnored || !isLeftOut(line.substr(line.rfind('/') + 1), options, out))
            out.add(entry, {line, {}, {}, {}, {}});
    });
}
