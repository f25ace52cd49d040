/*
 * Turns mailbox names, dates and search criteria into text that fits an IMAP command, and takes
 * the credentials out of login commands. A search needs two steps: suggestSearchCharset picks a
 * charset that can hold the criteria, or none for plain ASCII, and appendSearchCriteria then
 * copies them token by token, with literals where needed. The pauses it records tell where the
 * bytes of a literal begin. processDate first tries to keep the zone of the date and otherwise
 * converts to GMT.
 */
#include "mail/imap/engine/ImapTexts.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "core/log/LogNull.h"
#include "core/strings/XString.h"
#include "core/text/_zvUtf.h"
#include "core/text/ExactConversion.h"
#include "core/text/UnicodeInfo.h"
#include "core/time/_zvDateParser.h"
#include "core/time/ZelvaneSysTime.h"
#include "mail/imap/parse/ImapCursor.h"
#include "mail/imap/parse/ImapResultSet.h"

static constexpr char kSpace[] = " \t\r\n";

static bool isAscii(std::string_view text) {
    return std::none_of(text.begin(), text.end(), [](char c) { return c & 0x80; });
}

std::string_view trimmedView(std::string_view text) {
    // For blank text both searches give npos: the first is cut to the size, the second becomes 0
    // through the + 1, and the result is empty.
    text.remove_prefix(std::min(text.find_first_not_of(kSpace), text.size()));
    return text.substr(0, text.find_last_not_of(kSpace) + 1);
}

std::string quotedString(std::string_view text) {
    std::string quoted = "\"";
    // Appends one backslash or none before the character itself, so a"b becomes "a\"b".
    for (const char c : text) quoted.append(c == '"' || c == '\\' ? 1 : 0, '\\').push_back(c);
    return quoted + "\"";
}

std::string encodeMailboxName(const char* utf8) {
    const std::string_view name = utf8;
    // An ampersand starts an encoded run in IMAP's form of UTF-7, so a name with one takes the
    // long way even if it is ASCII.
    if (std::all_of(name.begin(), name.end(), [](char c) { return c >= ' ' && c <= '~' && c != '&'; }))
        return quotedString(name);
    DataBuffer utf16, utf7;
    XString(utf8).getUtf16_xe(false, utf16);
    _zvUtf::ImapUtf16XEToUtf7(utf16, utf7);
    return quotedString(viewOf(utf7).substr(0, viewOf(utf7).find('\0')));
}

bool isPlainWordList(std::string_view words) { return words.find_first_of("\"(){}\r\n") == words.npos; }

std::string withoutCredentials(std::string_view command) {
    constexpr std::string_view kMarker = "[replace-nulls]";
    ImapCursor cursor(command.substr(command.substr(0, kMarker.size()) == kMarker ? kMarker.size() : 0));
    if (cursor.takeWord("LOGIN")) return "LOGIN {PasswordOrCredentials}";
    if (!cursor.takeWord("AUTHENTICATE")) return std::string(command);
    const std::string mechanism(cursor.readAtom());
    // The mechanism stays readable, what follows it doesn't: AUTHENTICATE PLAIN abc becomes
    // AUTHENTICATE PLAIN {PasswordOrCredentials}.
    return "AUTHENTICATE " + mechanism + (cursor.peek() ? " {PasswordOrCredentials}" : "");
}

// ---- Dates ----

namespace {

std::string imapDate(const char* day, int month, int year, int hour, int minute, int second, const char* zone) {
    char text[80];
    snprintf(text, sizeof text, "%2s-%s-%04d %02d:%02d:%02d %s", day, _zvDateParser::monthName(month), year, hour,
             minute, second, zone);
    return text;
}

// The usual forms keep their zone.
std::string rewrittenDate(const char* date) {
    if (const char* const comma = strchr(date, ',')) date = comma + 1;
    char day[3], monthName[10], zone[7];
    int year = 0, hour = 0, minute = 0, second = 0, month = 12;
    // All seven conversions must succeed; the skipped separators don't count. A date without
    // seconds stops at five and is left to the general parser. The widths are one less than the
    // buffers, for the final NUL.
    if (sscanf(date, " %2[0-9]%*[- ]%9[A-Za-z]%*[- ]%4d %2d:%2d:%2d %6s", day, monthName, &year, &hour, &minute,
               &second, zone) != 7)
        return {};
    while (month > 0 && !sameWord(std::string_view(monthName).substr(0, 3), _zvDateParser::monthName(month))) --month;
    std::string_view offset = zone;
    if (offset == "GMT" || offset == "UTC" || offset == "(GMT)" || offset == "(UTC)") offset = "+0000";
    if (offset == "(BST)") offset = "+0100";
    uint32_t number = 0;
    const auto within = [](int value, int least, int most) { return value >= least && value <= most; };
    // The month is 0 when no name matched. The offset still covers a whole C string, so its data()
    // can be handed on below.
    if (offset.size() != 5 || (offset[0] != '+' && offset[0] != '-') || !parseId(offset.substr(1), number) ||
        month == 0 || year < 1000 || !within(atoi(day), 1, _zvDateParser::daysInMonth(year, month)) ||
        !within(hour, 0, 23) || !within(minute, 0, 59) || !within(second, 0, 59))
        return {};
    return imapDate(day, month, year, hour, minute, second, offset.data());
}

}  // namespace

std::string processDate(const char* date, LogBase& log) {
    if (trimmedView(date).empty()) return {};
    if (std::string rewritten = rewrittenDate(date); !rewritten.empty()) return rewritten;
    LogNull quiet;
    // The second try, for forms that rewrittenDate leaves. The original zone is lost here, hence
    // the fixed +0000.
    if (ZelvaneSysTime t; _zvDateParser::parseRFC822Date(date, t, quiet)) {
        t.toGmtSysTime();
        if (t.m_year <= 9999 && t.m_month >= 1 && t.m_month <= 12)
            return imapDate(std::to_string(t.m_day).c_str(), t.m_month, t.m_year, t.m_hour, t.m_minute, t.m_second,
                            "+0000");
    }
    log.LogData("invalidDate", date);
    return {};
}

// ---- Search criteria ----

namespace {

const char* charsetForScript(const XString& text) {
    constexpr std::pair<UnicodeInfo::Category, const char*> kCharsets[] = {
        {UnicodeInfo::kCentralEuropean, "ISO-8859-2"},
        {UnicodeInfo::kGreek, "ISO-8859-7"},
        {UnicodeInfo::kHebrew, "ISO-8859-8"},
        {UnicodeInfo::kArabic, "ISO-8859-6"},
        {UnicodeInfo::kJapanese, "SHIFT_JIS"},
        {UnicodeInfo::kKorean, "KS_C_5601-1987"},
        {UnicodeInfo::kChinese, "BIG5"},
        {UnicodeInfo::kThai, "WINDOWS-874"},
        {UnicodeInfo::kCyrillic, "ISO-8859-5"},
        {UnicodeInfo::kLatin1, "ISO-8859-1"},
    };
    UnicodeInfo census;
    census.ExamineUnicode(text.getUtf16_xe(), static_cast<int>(text.getSizeUtf16() / 2));
    // The first script of the table that occurs wins, even with a single character. Greek mixed
    // with Cyrillic gives ISO-8859-7, which can't hold both, and suggestSearchCharset then falls
    // back to UTF-8.
    for (const auto& [script, charset] : kCharsets)
        if (census.GetCount(script) > 0) return charset;
    return "UTF-8";
}

// Up to white space or a parenthesis outside quotes.
size_t tokenLength(std::string_view text) {
    size_t end = 0;
    // A backslash takes the next character along, so an escaped quote doesn't end the string. At
    // the end of the text this may lead one past it, hence the min below.
    for (bool quoted = false; end < text.size() && (quoted || !strchr(" \t\r\n()", text[end])); ++end) {
        if (text[end] == '"') quoted = !quoted;
        if (text[end] == '\\') ++end;
    }
    return std::min(end, text.size());
}

void appendLiteral(std::string bytes, const std::string& charset, ImapCommandText& command) {
    if (StringBuffer converted; !charset.empty() && appendExactlyIn(charset.c_str(), bytes.c_str(), converted))
        bytes = converted.getString();
    // Counts the bytes after conversion: é gives {2} in UTF-8 but {1} in ISO-8859-1. The pause
    // marks where the client has to wait for the server's consent before it sends them.
    command.text += "{" + std::to_string(bytes.size()) + "}\r\n";
    command.pauses.push_back(command.text.size());
    command.text += bytes;
}

}  // namespace

std::string suggestSearchCharset(const XString& criteria, const char* setting) {
    if (criteria.is7bit()) return {};
    const char* const charset = sameWord(setting, "AUTO") ? charsetForScript(criteria) : setting;
    StringBuffer converted;
    return *charset && appendExactlyIn(charset, criteria.getUtf8Sb(), converted) ? charset : "UTF-8";
}

// With a charset, command.text must not be empty, since its last character is looked at. On false
// it may already hold some of the tokens.
bool appendSearchCriteria(std::string_view rest, const std::string& charset, ImapCommandText& command) {
    rest.remove_prefix(std::min(rest.find_first_not_of(kSpace), rest.size()));
    while (rest.find_first_not_of(kSpace) != rest.npos) {
        // At a blank or a parenthesis the length is 0; taking one character all the same keeps the
        // loop moving.
        const std::string_view token = rest.substr(0, std::max<size_t>(tokenLength(rest), 1));
        const bool isInBraces = token.rfind('{') == 0 && token.back() == '}';
        const int64_t announced = isInBraces ? announcedLiteralSize(rest.substr(0, token.size() + 2)) : -1;
        rest.remove_prefix(token.size());
        if (announced >= 0) {
            // The 2 stands for the CRLF behind the braces. A literal that announces more than is
            // left makes the criteria invalid.
            if (static_cast<uint64_t>(announced) > rest.size() - 2) return false;
            appendLiteral(std::string(rest.substr(2, static_cast<size_t>(announced))), charset, command);
            rest.remove_prefix(2 + static_cast<size_t>(announced));
        } else if (!charset.empty() && !isAscii(token)) {
            // A literal has no quotes: the server would look for them.
            std::string content(token);
            if (token[0] == '"' && !ImapCursor(token).readText(content)) return false;
            appendLiteral(content, charset, command);
        } else if (!charset.empty() && strchr(kSpace, token[0])) {
            // With a charset, a run of white space, line ends included, shrinks to one blank.
            // Without one, blanks are copied as they are and a line end gives false, as it would
            // end the command early.
            if (command.text.back() != ' ') command.text += ' ';
        } else if (token.find_first_of("\r\n") != token.npos) {
            return false;
        } else {
            command.text += token;
        }
    }
    return true;
}
