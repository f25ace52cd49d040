/*
 * Draws facts from what FTP servers say: where to connect for data, the current path, the size of
 * a coming download, and the quirks of a server known by its greeting or system type. A reply
 * about a connection or path that doesn't fit gives false, while an unclear size is merely left
 * unknown, as a download can go on without it. The quirks are bits that tables of known texts
 * contribute. The last part keeps passwords out of the log.
 */
#include "ftp/engine/FtpTexts.h"

#include <algorithm>
#include <cstring>

#include "core/log/LogBase.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"

namespace {

constexpr char kDigits[] = "0123456789";
constexpr int kMostPort = 65535;

// Moves behind it.
bool readNumber(const char*& p, int64_t most, int64_t& number) {
    // Eighteen digits stay below 10^18, so the sum can't overflow. With no digits or too many, p
    // stays where it was.
    constexpr size_t kMostDigits = 18;
    const size_t length = strspn(p, kDigits);
    if (length == 0 || length > kMostDigits) return false;
    for (number = 0; *p >= '0' && *p <= '9'; ++p) number = number * 10 + (*p - '0');
    return number <= most;
}

bool malformed(const char* error, const char* name, const StringBuffer& reply, LogBase& log) {
    log.LogError(error);
    log.LogDataSb(name, reply);
    return false;
}

}  // namespace

// ---- Replies ----

bool parsePasvReply(const StringBuffer& reply, StringBuffer& address, int& port, LogBase& log) {
    const char* const open = reply.findFirstChar('(');
    const char* const mode = stristr(reply.getString(), "MODE ");
    const char* p;
    // The surest form comes first: numbers right behind a parenthesis, then those behind "MODE ",
    // and last the first digit anywhere after "227 ".
    if (open) {
        p = open + 1;
    } else if (mode) {
        p = mode + strlen("MODE ");
    } else if (reply.beginsWith("227 ")) {
        p = reply.getString() + strlen("227 ");
        p += strcspn(p, kDigits);
    } else {
        return malformed("Malformed PASV reply (3)", "ReplyText", reply, log);
    }

    int64_t numbers[6] = {};  // four of the address, two of the port
    bool ok = true;
    for (int i = 0; ok && i < 6; ++i) {
        // Blanks may follow a comma but not precede it. The first misfit ends the loop, and the
        // port then becomes 0.
        const bool isSeparated = i == 0 || *p == ',';
        if (i > 0 && isSeparated) ++p;
        p += strspn(p, " ");
        ok = isSeparated && readNumber(p, 255, numbers[i]);
    }
    // The port comes as two bytes, high one first: 19,137 means 19 * 256 + 137 = 5001. A port of 0
    // is refused like a malformed reply, and the address is then left untouched.
    port = ok ? static_cast<int>(numbers[4] * 256 + numbers[5]) : 0;
    if (port == 0) return malformed("Malformed PASV reply (4)", "ReplyText", reply, log);
    address.clear();
    for (int i = 0; i < 4; ++i) {
        address.append(i ? "." : "");
        address.appendInt64(numbers[i]);
    }
    return true;
}

bool parseEpsvReply(const StringBuffer& reply, int& port, LogBase& log) {
    const auto fail = [&](const char* error) { return malformed(error, "epsv_reply", reply, log); };
    const char* const open = reply.findFirstChar('(');
    if (!open) return fail("Unrecognized EPSV reply.");
    const char* const close = strchr(open, ')');
    // In "(|||)" the parentheses are 4 apart, which leaves no room for a port.
    if (!close || close - open <= 4) return fail("Unrecognized EPSV reply..");
    const char separator = open[1];  // three of them, whichever it is, then the port
    // In "(|||50000|)" open[1] is the first separator, and the two searches find the second and
    // third, so p ends up at the 5.
    const char* p = strchr(open + 2, separator);
    if (p) p = strchr(p + 1, separator);
    if (!p) return fail("Unrecognized EPSV reply....");
    ++p;
    int64_t number = 0;
    if (!readNumber(p, kMostPort, number) || number == 0) return fail("Unrecognized EPSV reply...");
    port = static_cast<int>(number);
    return true;
}

bool parsePwdReply(const StringBuffer& reply, StringBuffer& path) {
    path.clear();
    const char* const open = reply.findFirstChar('"');
    for (const char* p = open ? open + 1 : ""; *p; ++p) {
        if (*p == '"') {
            // A quote ends the path only before white space or the end of the reply. Thus "/a""b"
            // gives /a"b, while any other single quote inside leads to the fallback below.
            if (p[1] == '\0' || strchr(" \t\r\n", p[1])) return true;
            if (p[1] != '"') break;
            ++p;  // a quote in the name is doubled
        }
        path.appendChar(*p);
    }
    // Some servers don't double it. Then the last one ends the name.
    const char* const close = reply.findLastChar('"');
    // What the loop has gathered is dropped. With a single quote in the reply both pointers are
    // equal, and with none both are null, so the answer is false and the path empty.
    path.clear();
    return close > open && path.appendN(open + 1, static_cast<unsigned int>(close - open - 1));
}

// The size of a file whose name has a version is one of blocks.
static bool namesAVersion(const StringBuffer& reply) {
    constexpr char kPhrase[] = "Opening data connection for";
    const char* name = stristr(reply.getString(), kPhrase);
    if (!name) return false;
    name += strlen(kPhrase);
    name += strspn(name, " \t\r\n");
    // The search ends at the first blank, so a semicolon later in the reply doesn't count.
    return memchr(name, ';', strcspn(name, " ")) != nullptr;
}

// A name such as "a (0 bytes).txt" mustn't pass for the size.
static void removeName(StringBuffer& reply, const char* path) {
    // Other paths can't be mistaken for a size, and the reply stays whole.
    if (!strpbrk(path, "()") && !stristr(path, "bytes")) return;
    const char* const slash = strrchr(path, '/');
    // Some replies name the file without its directory, so if the full path isn't found, the part
    // behind the last slash is tried.
    if (!reply.replaceFirstOccurance(path, "", false) && slash && slash[1])
        reply.replaceFirstOccurance(slash + 1, "", false);
}

// Of "(1234", at the last parenthesis.
static int64_t numberInParentheses(const StringBuffer& text) {
    const char* p = text.findLastChar('(');
    int64_t number = 0;
    // -1 stands for unknown: no parenthesis, no digit right behind it, or too many digits.
    return p && readNumber(++p, INT64_MAX, number) ? number : -1;
}

AnnouncedSize parseIntermediateRetrReply(const StringBuffer& reply, const char* remotePath) {
    // This check needs the file's name, so it comes before removeName.
    if (namesAVersion(reply)) return {};
    StringBuffer text(reply);
    removeName(text, remotePath);
    if (text.containsSubstring("_ bytes") || text.containsSubstring("( 0 : ")) return {};
    const bool isExact = !text.containsSubstring("IMAGE retrieve of");

    const char* unit = nullptr;
    // The last "bytes)" wins. From "x (1234 bytes)" the cut leaves "x (1234 ", whose last
    // parenthesis leads to 1234.
    for (const char* p = text.getString(); (p = stristr(p, "bytes)")); ++p) unit = p;
    if (unit) {
        text.chopAt(static_cast<unsigned int>(unit - text.getString()));
        return {numberInParentheses(text), isExact};
    }
    if (text.containsSubstring("kbytes to")) {
        // Up to this limit, the product with 1000 stays within int64_t.
        constexpr double kMostKilobytes = 1e15;
        text.chopAtSubstr("kbytes", false);
        text.trim2();
        const char* const space = text.findLastChar(' ');
        const double kilobytes = zv_atof(space ? space + 1 : "");
        // "12.5 kbytes to" gives 12500, which is marked as inexact because the server has rounded
        // it.
        return {kilobytes > 0 && kilobytes < kMostKilobytes ? static_cast<int64_t>(kilobytes * 1000) : -1, false};
    }
    const char* const open = text.lastChar() == ')' ? text.findLastChar('(') : nullptr;
    // Without a unit, only a closing "(1234)" is believed. A dot or comma, as in "(1.5 MB)" or
    // "(1,234)", would make readNumber stop early at 1, so the size stays unknown.
    if (!open || strpbrk(open, ".,")) return {};
    return {numberInParentheses(text), isExact};
}

// ---- Servers ----

namespace {

enum Case { kExact, kAnyCase };
// One text may bring several quirks, joined as bits.
struct Sign {
    const char* text;
    Case comparison;
    unsigned int quirks;
};

// Blanks and parentheses belong to the texts: " TANDEM" isn't found in a greeting that begins with
// TANDEM.
constexpr Sign kGreetings[] = {
    {"SecurePortal2000", kAnyCase, kAnnouncesWrongSizes},
    {" TANDEM", kExact, kAnnouncesWrongSizes},
    {"One Communications FTP Server", kAnyCase, kAnnouncesWrongSizes},
    {"EdiBasic FTP Server", kAnyCase, kAnnouncesWrongSizes},
    {"Oracle Internet", kAnyCase, kAnnouncesWrongSizes},
    {" EC/FTP server", kAnyCase, kAnnouncesWrongSizes},
    {"IDC FTP Gateway", kExact, kAnnouncesWrongZero},
    {" ProFTPD ", kAnyCase, kAnnouncesRemainder | kWantsEscapedFF},
    {"(vsFTPd ", kExact, kEscapesFF},
    {"Pure-FTPd", kExact, kReplacesOuterBlanks},
    {"GIS FTP Server (java -1", kAnyCase, kNoTypeAfterLogin},
    {"EDI-LOB FTP", kExact, kPbszOnlyAfterLogin},
    {"Global eXchange Services Secure FTP", kExact, kNoPbszAndProt},
    {"RBCNG FTPS", kExact, kNoPbszAndProt},
    {"EAS File Service", kExact, kNoPbszAndProt},
    {"tnftpd", kExact, kListsByDot},
    {"Wasabi FTP", kExact, kSlowToCloseData},
    {"WS_FTP", kExact, kWantsRelativePaths},
    {"Microsoft", kExact, kMayFailWithTls12},
};

// Entries may overlap. A system "UNIX Type: L8 Version: BSD-44" also contains "UNIX Type: L8" and
// gets the quirks of both.
constexpr Sign kSystems[] = {
    {"UNIX TCPware", kAnyCase, kAnnouncesWrongSizes},
    {"UNIX Cway", kExact, kAnnouncesWrongZero},
    {"UNKNOWN", kExact, kAnnouncesWrongZero},
    {"MVS z/OS", kExact, kNoFeat},
    {"UNIX Type: L8 Version: BSD-44", kAnyCase, kListsWithoutArgument},
    {"tnftpd", kExact, kListsByDot},
    {"UNIX Type: L8", kAnyCase, kListsBareNames},
    {"Windows", kAnyCase, kListsBareNames},
};

template <size_t N>
unsigned int quirksOf(const StringBuffer& text, const Sign (&signs)[N]) {
    unsigned int quirks = 0;
    // There is no stop at the first match, so the order of a table doesn't matter.
    for (const Sign& sign : signs) {
        const bool isThere =
            sign.comparison == kExact ? text.containsSubstring(sign.text) : text.containsSubstringNoCase(sign.text);
        if (isThere) quirks |= sign.quirks;
    }
    return quirks;
}

}  // namespace

unsigned int quirksOfGreeting(const StringBuffer& greeting) { return quirksOf(greeting, kGreetings); }
unsigned int quirksOfSystem(const StringBuffer& systemType) { return quirksOf(systemType, kSystems); }

// ---- Commands ----

bool isSecretCommand(const char* line, StringBuffer& word) {
    constexpr char kSpace[] = " \t\r\n";
    line += strspn(line, kSpace);
    word.clear();
    // The caller gets the first word of any line, secret or not; for an empty line it is empty.
    word.appendN(line, static_cast<unsigned int>(strcspn(line, kSpace)));
    return word.equalsIgnoreCase("PASS") || word.equalsIgnoreCase("ACCT");
}

void logCommand(const char* name, const char* line, LogBase& log) {
    StringBuffer word;
    const bool isSecret = isSecretCommand(line, word);
    word.append(" *");
    // "PASS abc" is logged as "PASS *", so that the log shows which command was sent but not its
    // argument. Other lines are logged whole.
    log.LogData(name, isSecret ? word.getString() : line);
}
