#pragma once

// For the parsers of listings only.

#include <initializer_list>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "core/log/LogBase.h"
#include "ftp/listing/FtpListing.h"
#include "ftp/listing/ListingParsers.h"

namespace listing {

using Text = std::string_view;
using Lines = std::vector<Text>;
using Fields = std::vector<Text>;

constexpr size_t kLongestShortLine = 11;  // too short for an entry in the formats that have columns

// ---- Texts ----

inline bool begins(Text text, Text start) { return text.substr(0, start.size()) == start; }
inline bool ends(Text text, Text end) {
    return text.size() >= end.size() && text.substr(text.size() - end.size()) == end;
}
inline bool has(Text text, Text part) { return text.find(part) != Text::npos; }
inline bool isDigit(char c) { return c >= '0' && c <= '9'; }
inline Text from(Text text, size_t position) { return position < text.size() ? text.substr(position) : Text(); }
bool hasAll(Text text, std::initializer_list<Text> parts);
bool hasAny(Text text, std::initializer_list<Text> parts);
size_t countOf(Text text, char c);
Text trimmed(Text text);
int64_t numberIn(Text text);  // of the digits in front

// False when there are too many.
bool splitLines(const StringBuffer& text, Lines& lines, LogBase& log);
// What white space separates; the first hundred.
Fields fieldsOf(Text line);
Fields quotedFieldsOf(Text line);  // nothing separates between double quotes
std::string joined(const Fields& fields, size_t first);
// Passes over white space, and takes the field behind it.
Text nextField(Text& rest);

// Reads all numbers of a form, or none. In the form a digit stands for a number of at most so many digits, 'M' for the
// three letters of a month, and any other character for itself.
bool scan(Text text, const char* form, std::initializer_list<int*> numbers);
bool beginsWithPermissions(Text line);  // "-rw-r--r--", and perhaps a mark
int monthStrToNum(Text month);  // in any case, English or German; 1 for what is neither

// ---- Times ----

struct Time {
    int year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0;
    bool timeOfDayKnown = true, secondsKnown = true;

    void dropTimeOfDay();
    void setHourAndMinute(Text text, const char* form);  // drops it when the text hasn't that form
    void setTimeOfDay(Text text, const char* form);      // the same, with seconds
    void addCentury(int lastYearAfter2000);
    ZelvaneFileTime asUtc() const;
};

// What isn't part of an answer to the pattern. The name is in the listing's charset.
bool isLeftOut(Text name, const ListingOptions& options, const FtpListing& listing);

// One run of a parser.
class Parse {
  public:
    Parse(Lines& lines, const ListingOptions& options, FtpListing& out, LogBase& log);

    // As "ls" writes it: "Mar 20 2019", or "Mar 20 14:05" within the last twelve months.
    Time unixTime(int month, int day, Text timeOrYear) const;
    Time unixTime(Text month, Text day, Text timeOrYear) const;
    void add(FtpEntry entry, const FtpListing::Texts& texts, const Time& localTime);
    void addFile(int64_t size, const FtpListing::Texts& texts, const Time& localTime);
    bool isListed(Text name);
    bool isLeftOut(Text name) const { return listing::isLeftOut(name, options, m_out); }
    void trace(const char* name, Text value);

    Lines& lines;
    const ListingOptions& options;
    LogBase& log;
    Time now;  // local

  private:
    FtpListing& m_out;
    std::unordered_map<int64_t, int64_t> m_zoneOffsets;  // by the hour, since the zone's rules are slow to apply
};

// ---- The formats ----

void populateFromUnix(Parse& parse);
void populateFromType1(Parse& parse);
void populateFromNetware(Parse& parse);
void populateFromOpenVMS(Parse& parse);

void populateFromMvs(Parse& parse);
void populateFromMvs_Z_OS(Parse& parse);
void populateFromAs400(Parse& parse);
void populateFromNonStopTandem(Parse& parse);

void populateFromEdi(Parse& parse);
void populateFromConnectEnterprise(Parse& parse);
void populateFromGxs(Parse& parse);
void populateFromGlobalExchangeSvcs(Parse& parse);
void populateFromCway(Parse& parse);
void populateFromEGateway(Parse& parse);

void populateFromU1(Parse& parse);
void populateFromOneFilePathPerLine(Parse& parse);
void populateFromTypeNamePerLine(Parse& parse);

// What both a format's test and its parser look for.
bool isOpenVmsEntry(const Fields& fields);
inline bool isTandemHeader(Text line) { return begins(line, "File") && ends(line, "RWEP"); }
inline bool isGxsHeader(Text line) { return hasAll(line, {"Filename", "Sender", "Class", "Size"}); }
inline bool isGlobalExchangeHeader(Text line) { return begins(line, "Sender") && has(line, "ILOG"); }
// The index of the first line that is one, or the number of lines.
size_t findLine(const Lines& lines, bool (*isWanted)(Text));

}  // namespace listing
