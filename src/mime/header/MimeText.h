#pragma once

#include <string_view>

#include "core/platform/Portable.h"
#include "core/strings/CompactText.h"
#include "core/strings/StringBuffer.h"
#include "core/text/CodePages.h"

class DataBuffer;

// What the MIME code does with slices of text. All goes by length: a zero byte is a byte like any other. For the
// sources below mime/ and mail/, not for their headers.
namespace mimetext {

using Text = std::string_view;
constexpr size_t npos = Text::npos;

constexpr int kLatin2 = 28592;
constexpr int kIso2022Jp = 50220;
constexpr int kIso2022JpAnyForm = 50222;

// ASCII itself, and the pages of ISO 8859 and of Windows with one byte a character.
inline bool extendsAscii(int codePage) { return codePage == kUsAscii || isWindowsOrIso8859(codePage); }
// 0 for a name that isn't a charset's, such as "base64".
int codePageOf(Text charsetName);
int codePageByMark(Text text);  // that of its byte-order mark; 0 when it has none

inline Text textOf(const char* s) { return s ? Text(s) : Text(); }
inline Text textOf(const StringBuffer& s) { return {s.getString(), s.getSize()}; }
inline Text textOf(const CompactText& s) { return s.getString(); }
Text textOf(const DataBuffer& bytes);
inline unsigned int sizeOf(Text text) { return static_cast<unsigned int>(text.size()); }
inline bool append(StringBuffer& out, Text text) { return out.appendN(text.data(), sizeOf(text)); }
bool appendExactly(StringBuffer& out, Text bytes);  // also zero bytes at the end, which the other drops
bool append(DataBuffer& out, Text text);
// The text mustn't lie in `out`.
inline bool assign(StringBuffer& out, Text text) {
    out.weakClear();
    return append(out, text);
}

inline bool isBlank(char c) { return c == ' ' || c == '\t'; }
inline bool isLineEnd(char c) { return c == '\r' || c == '\n'; }
inline bool isSpace(char c) { return isBlank(c) || isLineEnd(c); }
inline bool isDigit(char c) { return c >= '0' && c <= '9'; }
inline char lowered(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c; }
inline bool isLetter(char c) { return lowered(c) >= 'a' && lowered(c) <= 'z'; }

inline Text trimmedLeft(Text text) {
    while (!text.empty() && isSpace(text.front())) text.remove_prefix(1);
    return text;
}
inline Text trimmedRight(Text text) {
    while (!text.empty() && isSpace(text.back())) text.remove_suffix(1);
    return text;
}
inline Text trimmed(Text text) { return trimmedRight(trimmedLeft(text)); }

// NoCase: ASCII letters only.
inline bool equalsNoCase(Text a, Text b) {
    if (a.size() != b.size()) return false;
    for (size_t i = 0; i < a.size(); i++) {
        if (lowered(a[i]) != lowered(b[i])) return false;
    }
    return true;
}
// Of a name in any case, for this process only; two names have the same once in 10^19 pairs.
uint64_t hashOfName(Text name);
inline bool isOneOf(Text text, std::initializer_list<Text> choices) {
    for (Text choice : choices) {
        if (equalsNoCase(text, choice)) return true;
    }
    return false;
}
inline bool beginsWith(Text text, Text start) { return text.substr(0, start.size()) == start; }
inline bool beginsWithNoCase(Text text, Text start) { return equalsNoCase(text.substr(0, start.size()), start); }
inline bool endsWith(Text text, Text end) {
    return text.size() >= end.size() && text.substr(text.size() - end.size()) == end;
}

// In linear time, whatever the text.
inline size_t find(Text text, Text what, size_t from = 0) {
    if (from >= text.size()) return npos;
    const void* found = findBytes(text.data() + from, text.size() - from, what.data(), what.size());
    return found ? static_cast<size_t>(static_cast<const char*>(found) - text.data()) : npos;
}
inline bool contains(Text text, Text what) { return find(text, what) != npos; }
inline bool contains(Text text, char c) { return text.find(c) != npos; }
size_t findNoCase(Text text, const char* what);
inline bool containsNoCase(Text text, const char* what) { return findNoCase(text, what) != npos; }

bool is7bit(Text text);
// The line that begins a message in an mbox file; "From : a@b.c" is a field.
inline bool isMboxLine(Text line) { return beginsWith(line, "From ") && !beginsWith(trimmedLeft(line.substr(5)), ":"); }
bool isUtf8(Text text);
bool isMostlyUtf8(Text text);
inline bool isUnicodeText(Text text) { return isUtf8(text) && !contains(text, '\0'); }
// Converts, and tells whether every character made it. Appends.
bool convertWhole(int fromCodePage, int toCodePage, Text text, DataBuffer& out);
// For text that goes out under the code page's registered name: that may promise fewer letters than the page has.
bool convertToLabelled(int codePage, Text utf8, DataBuffer& out);
// Of encoded words in the code page: in their Q form nearly every byte would be escaped.
bool prefersBase64(int codePage);
// "?Q?" or "?B?", in either case: the sign of encoded words.
bool hasQBIndicators(Text text);

// ---- Quoted strings in parameter values: \" is a quote, any other backslash is itself ----

// Of the string whose opening quote is at `open`; npos when it is never closed.
size_t closingQuote(Text text, size_t open);
// The first c outside quotes.
size_t findUnquoted(Text text, char c, size_t from = 0);
void appendUnescaped(StringBuffer& out, Text content);
// The value of name=value in a field's value, without its quotes or else with the white space behind it. A slice; null
// where there is none.
Text parameterOf(Text fieldValue, Text name);
// Appends what stands behind a "=", without white space and quotes around it. True when it had a quote at either end.
bool captureAttrValue(Text raw, StringBuffer& value);
// With quotes around it. Backslashes before a quote or at the end are dropped, since they would undo the escape.
void appendQuoted(StringBuffer& out, Text content);
// For a field's value, which will lose its line ends: one between a backslash and a quote has to go first.
void appendQuotedLine(StringBuffer& out, Text content);
// Without CR, LF and zero bytes. A line end between two words becomes a blank, unless they are no words.
void appendOneLine(StringBuffer& out, Text text, bool hasWords = true);

// For names of files, which line ends and zero bytes would cut short or disguise.
void dropControlBytes(StringBuffer& text);
void setLowerCase(StringBuffer& out, Text text);  // trimmed, too

}  // namespace mimetext
