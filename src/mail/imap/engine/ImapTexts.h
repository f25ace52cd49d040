#pragma once

#include <string>
#include <string_view>
#include <vector>

class LogBase;
class XString;

// How texts stand in commands.

std::string_view trimmedView(std::string_view text);
std::string quotedString(std::string_view text);
// In modified UTF-7 (RFC 3501, 5.1.3), and quoted.
std::string encodeMailboxName(const char* utf8);
// Whether flags or a resource can stand between parentheses without ending them or adding other arguments.
bool isPlainWordList(std::string_view words);
// A command without what would let a reader of the log log in.
std::string withoutCredentials(std::string_view command);

// An RFC 822 date, or one as IMAP writes it, in the form that APPEND wants; empty when it is neither.
std::string processDate(const char* date, LogBase& log);

// A command with literals in it: it pauses behind the announcement of each until the server wants the bytes.
struct ImapCommandText {
    std::string text;  // without tag and line end
    std::vector<size_t> pauses;
};

// The charset for search criteria that aren't ASCII: the one that the setting names, or with "AUTO" the one for their
// script; UTF-8 when that doesn't hold them. Empty for ASCII.
std::string suggestSearchCharset(const XString& criteria, const char* setting);
// Appends criteria, which are IMAP syntax. With a charset, what isn't ASCII becomes literals in it. False when a line
// break in them isn't that of a literal.
bool appendSearchCriteria(std::string_view utf8, const std::string& charset, ImapCommandText& command);
