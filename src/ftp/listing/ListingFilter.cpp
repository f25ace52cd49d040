// Holding the names of a listing against a pattern, where the server doesn't.

#include <cstring>

#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "ftp/listing/ListingText.h"

// Where the name doesn't go on as the pattern does, the last '*' takes one more character, and all behind it is tried
// again. An earlier one never has to.
bool matchesListPattern(const char* name, const char* pattern) {
    const char *afterStar = nullptr, *retryAt = nullptr;
    while (*name) {
        if (*pattern == '*') {
            afterStar = ++pattern;
            retryAt = name;
        } else if (*pattern == '?') {
            ++pattern;
            ++name;
            while ((*name & 0xC0) == 0x80) ++name;  // the rest of a character in UTF-8
        } else if (*pattern == *name) {
            ++pattern;
            ++name;
        } else if (afterStar) {
            pattern = afterStar;
            name = ++retryAt;
        } else {
            return false;
        }
    }
    return pattern[strspn(pattern, "*")] == 0;
}

bool listing::isLeftOut(Text name, const ListingOptions& options, const FtpListing& listing) {
    return !isWholeListing(options.pattern) &&
           (isDotName(name) ||
            (options.patternIgnored && !matchesListPattern(listing.read(name).getString(), options.pattern)));
}

bool keepMatchingLines(bool areNames, const ListingOptions& options, StringBuffer& text) {
    LogNull quiet;
    StringBuffer kept, line;
    for (const char* rest = text.getString(); *rest; rest += line.getSize()) {
        const size_t length = strcspn(rest, "\n");
        FtpListing entries;
        line.clear();
        if (!line.appendN(rest, static_cast<unsigned int>(length + (rest[length] != 0)))) return false;
        if (areNames)
            parseNlstEntries(line, options, entries, quiet);
        else
            populateDirEntries(line, options, entries, quiet);
        const bool isKnown = areNames || entries.m_format == FtpListing::kUnix;
        if (isKnown && entries.size() > 0 && !kept.append(line)) return false;
    }
    text.takeSb(kept);
    return true;
}
