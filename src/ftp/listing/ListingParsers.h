#pragma once

#include <cstdint>
#include <string_view>

class FtpListing;
class LogBase;
class StringBuffer;

// From the text of a listing, in the charset that it reads, to its entries. Lines that make no sense give none. Each
// adds to the listing and sets its format; false means that there are more lines than a directory has, or that memory
// is short.

struct ListingOptions {
    const char* pattern = "";     // that was asked for
    bool patternIgnored = false;  // the server wasn't told it, so names are held against it, if the format has them
    int64_t now = 0;              // seconds since 1970; for dates without a year
    bool quiet = false;           // the name of the format isn't logged
    bool trace = false;           // lines and entries are
};

// The answer to LIST, whichever format it has. Its times are taken for local ones.
bool populateDirEntries(const StringBuffer& text, const ListingOptions& options, FtpListing& listing, LogBase& log);
bool parseMlsdEntries(const StringBuffer& text, FtpListing& listing, LogBase& log);
bool parseNlstEntries(const StringBuffer& text, const ListingOptions& options, FtpListing& listing, LogBase& log);

// '*' stands for any characters, and '?' for one. The case counts.
bool matchesListPattern(const char* name, const char* pattern);
inline bool isWholeListing(std::string_view pattern) { return pattern.empty() || pattern == "*" || pattern == "*.*"; }
// Of the text of a Unix listing, or of names, the lines that the pattern wants.
bool keepMatchingLines(bool areNames, const ListingOptions& options, StringBuffer& text);
