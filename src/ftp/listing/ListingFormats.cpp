// Which format a listing has. The order of the tests decides, and so does what they trim: a later test, and the
// parser, see the lines as the earlier ones have left them.

#include <algorithm>
#include <new>

#include "ftp/listing/ListingText.h"

namespace listing {
namespace {

template <class Test>
bool anyOfFirst(const Lines& lines, size_t count, Test test) {
    return std::any_of(lines.begin(), lines.begin() + static_cast<ptrdiff_t>(std::min(count, lines.size())), test);
}

bool isAllDigits(Text text) { return std::all_of(text.begin(), text.end(), isDigit); }

// Logs as soon as it matches, although isType_gxs and isType_cway use it to refuse their own
// format.
bool looksLikeAs400(Text line, LogBase& log) {
    if (!hasAny(line, {"*MEM", "*FILE", "*STMF"})) return false;
    log.LogInfo("Looks like an AS/400 directory listing...");
    return true;
}

bool isTypeUnix(Lines& lines, LogBase&) {
    // The first pass looks at trimmed copies, so a Unix listing reaches its parser with the lines
    // as they came. One line with permissions is enough.
    for (const Text untrimmed : lines) {
        const Text line = trimmed(untrimmed);
        if (beginsWithPermissions(line)) return true;
    }
    // Only on refusal are the longer lines trimmed in place; isType1, which comes next, counts
    // characters from the start of a line.
    for (Text& line : lines)
        if (line.size() > kLongestShortLine) line = trimmed(line);
    return false;
}

bool isType1(Lines& lines, LogBase&) {
    return std::all_of(lines.begin(), lines.end(), [](Text line) {
        // Short lines fit too, and populateFromType1 skips them, but one longer line of another
        // shape refuses the format. Only digits and dashes are tested; whether the first number
        // can be a month is left to the parser.
        return line.size() <= kLongestShortLine ||
               (isAllDigits(line.substr(0, 2)) && line[2] == '-' && isAllDigits(line.substr(3, 2)) && line[5] == '-');
    });
}

bool isType_openVms(Lines& lines, LogBase&) {
    for (size_t i = 0; i < lines.size(); ++i) {
        if (!has(lines[i], ";")) continue;
        Fields fields = fieldsOf(lines[i]);
        // A name alone on its line is joined with the fields of the next one to reach the six of
        // isOpenVmsEntry. The ++i uses that line up.
        if (fields.size() == 1 && has(fields[0], ".") && i + 1 < lines.size())
            for (Text field : fieldsOf(lines[++i])) fields.push_back(field);
        if (isOpenVmsEntry(fields)) return true;
    }
    return false;
}

bool isType_netware(Lines& lines, LogBase&) {
    for (Text& line : lines) {
        // Short lines are trimmed here too. If the test refuses, every line is left trimmed, which
        // matters to later tests that look at the start of lines[0].
        line = trimmed(line);
        // The eight letters in "- [RWCEAFMS]" fill 3 to 10, which puts ']' at 11. This is stricter
        // than populateFromNetware, which takes it anywhere from 3 on.
        if (line.size() > kLongestShortLine && (begins(line, "d [") || begins(line, "- [")) && line[11] == ']')
            return true;
    }
    return false;
}

bool isTypeConnectEnterprise(Lines& lines, LogBase&) {
    return std::any_of(lines.end() - static_cast<ptrdiff_t>(std::min<size_t>(5, lines.size())), lines.end(),
                       [](Text line) { return has(line, "Total number of batches listed"); });
}

bool isType_EDI(Lines& lines, LogBase&) { return hasAll(lines[0], {"Control #", "Sender ID"}); }

bool isType_MVS(Lines& lines, LogBase&) {
    return begins(lines[0], "Volume Unit") && hasAll(lines[0], {"Recfm", "Lrecl", "BlkSz", "Dsorg", "Dsname"});
}

bool isType_MVS_Z_OS(Lines& lines, LogBase&) { return hasAll(lines[0], {" CT=", " BID="}); }

bool isType_gxs(Lines& lines, LogBase& log) {
    // AS/400 marks in the first 20 lines rule GXS out before its heading is looked for, which
    // leaves the listing to the later tests.
    return !anyOfFirst(lines, 20, [&log](Text line) { return looksLikeAs400(line, log); }) &&
           anyOfFirst(lines, 5, isGxsHeader);
}

bool isType_as400(Lines& lines, LogBase&) {
    for (size_t i = 0; i < std::min<size_t>(5, lines.size()); ++i) {
        const Fields fields = fieldsOf(lines[i]);
        if (fields.empty() || begins(lines[i], "250")) continue;
        // One such mark accepts the listing at once. Otherwise each examined line has to pass by
        // its number of fields; with one, two or four it can't.
        if (fields.size() >= 5 && has(lines[i], fields.size() == 5 ? "*DOC" : "*STMF")) return true;
        bool passes = fields.size() == 5 && has(fields[2], ":");  // no "No such file or directory"
        if (fields.size() == 3) passes = fields[1] == "*MEM";
        if (fields.size() > 5) passes = hasAny(fields[2], {"/", "."}) && has(fields[3], ":");
        if (!passes) return false;
    }
    return true;
}

bool isType_u1(Lines& lines, LogBase&) {
    return anyOfFirst(lines, 4, [](Text line) {
        std::string letters;
        // Joining the fields drops the blanks, so the heading matches however its columns are
        // spaced.
        for (Text field : fieldsOf(line)) letters += field;
        return letters == "sizedatetimename";
    });
}

bool isType_eGateway(Lines& lines, LogBase&) {
    for (size_t i = 0; i < std::min<size_t>(5, lines.size()); ++i) {
        const Fields f = fieldsOf(lines[i]);
        // A blank line or the closing reply ends the check; the lines before it have passed by
        // then.
        if (f.empty() || begins(joined(f, 0), "226 Transfer")) break;
        if (f.size() != 9 || isAllDigits(f[0]) || !isAllDigits(f[1]) || !isAllDigits(f[3]) || !isAllDigits(f[4]) ||
            !isAllDigits(f[6]))
            return false;
    }
    return true;
}

bool isType_cway(Lines& lines, LogBase& log) {
    const auto isForeign = [&log](Text line) {
        if (!hasAll(line, {"MSGKEY", "Sender"})) return looksLikeAs400(line, log) || has(line, "*DOC");
        log.LogInfo("Looks like a GXS directory listing...");
        return true;
    };
    if (anyOfFirst(lines, 10, isForeign)) return false;
    bool found = false;
    for (size_t i = 0; i < std::min<size_t>(5, lines.size()); ++i) {
        const Fields fields = fieldsOf(lines[i]);
        // Lines without seven fields are ignored, so at least one that fits is needed; one of
        // seven fields that doesn't fit refuses the format.
        if (fields.size() != 7) continue;
        if (!has(fields[3], ".") || countOf(fields[5], '.') != 2) return false;
        found = true;
    }
    return found;
}

bool isTypeNonStopTandem(Lines& lines, LogBase&) { return anyOfFirst(lines, 4, isTandemHeader); }

bool isTypeGlobalExchangeSvcs(Lines& lines, LogBase&) { return isGlobalExchangeHeader(lines[0]); }

bool isSimpleOneFilePathPerLine(Lines& lines, LogBase&) {
    // "Type  Name" has two fields, so it is refused here and falls to the next test. Past the
    // first 20 lines a name may hold blanks.
    return !anyOfFirst(lines, 20, [](Text line) { return fieldsOf(line).size() > 1; });
}

bool isSimpleTypeAndName(Lines& lines, LogBase&) { return lines[0] == "Type  Name"; }

struct Format {
    bool (*test)(Lines& lines, LogBase& log);  // there is at least one line
    void (*parse)(Parse&);
    FtpListing::Format code;
    const char* name;
};

// Two rows share kTandemOrGlobalExchange, so m_format doesn't tell which of their parsers ran; the
// logged name does.
constexpr Format kFormats[] = {
    {isTypeUnix, populateFromUnix, FtpListing::kUnix, "Unix/Linux directory listing"},
    {isType1, populateFromType1, FtpListing::kType1, "Type 1 directory listing"},
    {isType_openVms, populateFromOpenVMS, FtpListing::kOpenVms, "OpenVMS directory listing"},
    {isType_netware, populateFromNetware, FtpListing::kNetware, "Netware directory listing"},
    {isTypeConnectEnterprise, populateFromConnectEnterprise, FtpListing::kConnectEnterprise,
     "Connect:Enterprise EDI directory listing"},
    {isType_EDI, populateFromEdi, FtpListing::kEdi, "EDI directory listing"},
    {isType_MVS, populateFromMvs, FtpListing::kMvs, "MVS directory listing"},
    {isType_MVS_Z_OS, populateFromMvs_Z_OS, FtpListing::kMvsZos, "MVS z/OS directory listing"},
    {isType_gxs, populateFromGxs, FtpListing::kGxs, "GXS directory listing"},
    {isType_as400, populateFromAs400, FtpListing::kAs400, "AS/400 directory listing"},
    {isType_u1, populateFromU1, FtpListing::kU1, "U1 directory listing"},
    {isType_eGateway, populateFromEGateway, FtpListing::kEnterpriseGateway, "Enterprise Gateway listing"},
    {isType_cway, populateFromCway, FtpListing::kCway, "CWAY directory listing"},
    {isTypeNonStopTandem, populateFromNonStopTandem, FtpListing::kTandemOrGlobalExchange,
     "NonStop Tandem directory listing"},
    {isTypeGlobalExchangeSvcs, populateFromGlobalExchangeSvcs, FtpListing::kTandemOrGlobalExchange,
     "Global eXchange Services listing"},
    {isSimpleOneFilePathPerLine, populateFromOneFilePathPerLine, FtpListing::kOnePathPerLine,
     "Simple One FilePath per Line"},
    {isSimpleTypeAndName, populateFromTypeNamePerLine, FtpListing::kTypeAndName, "Simple Type/Name per Line"},
};

}  // namespace
}  // namespace listing

// True doesn't mean that entries were found: a listing in no known format gives true as well.
// False means that the lines couldn't be split or that memory ran out, and out may then hold some
// of the entries.
bool populateDirEntries(const StringBuffer& text, const ListingOptions& options, FtpListing& out, LogBase& log) try {
    listing::Lines lines;
    if (!listing::splitLines(text, lines, log)) return false;
    for (const listing::Format& format : listing::kFormats) {
        if (!format.test(lines, log)) continue;
        if (!options.quiet || log.m_verboseLogging) log.LogInfo(format.name);
        out.m_format = format.code;
        listing::Parse parse(lines, options, out, log);
        format.parse(parse);
        // FtpListing::add leaves an entry out without a word when memory is short, so the flag is
        // asked once after parsing.
        return !out.isIncomplete();
    }
    // Some servers say "no files" in words.
    log.LogError("Unrecognized directory listing");
    out.m_format = FtpListing::kUnix;
    return true;
} catch (const std::bad_alloc&) {
    return failWith(log, "Out of memory for the directory listing.");
}
