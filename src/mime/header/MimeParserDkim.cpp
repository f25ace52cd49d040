// The canonical forms of DKIM (RFC 6376, 3.4) and DomainKeys (RFC 4870, 3.4).
#include <algorithm>

#include "mime/header/MimeParser.h"
#include "mime/header/MimeText.h"

using namespace mimetext;

static Text withoutEmptyLinesAtEnd(Text body, bool blanksAreNothing) {
    for (;;) {
        while (blanksAreNothing && !body.empty() && isBlank(body.back())) body.remove_suffix(1);
        if (!endsWith(body, "\r\n")) return body;
        body.remove_suffix(2);
    }
}

void MimeParser::dkimSimpleBodyCanon(const char* body, size_t length, Sink& out) {
    out.take(body, withoutEmptyLinesAtEnd(Text(body, length), false).size());
    out.take("\r\n", 2);
}

// A single space before a visible character stays as it is.
static bool mayChange(unsigned char c, unsigned char next) { return (c == '\t') | ((c == ' ') & (next <= ' ')); }

// The first place before `end` where a blank may have to change, or `end`. One byte behind `end` is read.
static size_t findChange(const char* text, size_t at, size_t end) {
    constexpr size_t kBlock = 32;  // a loop of a fixed length without branches becomes a few vector instructions
    for (; at + kBlock <= end; at += kBlock) {
        unsigned char any = 0;
        for (size_t i = 0; i < kBlock; i++) any |= mayChange(text[at + i], text[at + i + 1]);
        if (any) break;
    }
    while (at < end && !mayChange(text[at], text[at + 1])) at++;
    return at;
}

void MimeParser::dkimRelaxedBodyCanon(const char* body, size_t length, Sink& out) {
    constexpr size_t kLongestRun = 32768;  // the sink finds it in the cache
    const Text text = withoutEmptyLinesAtEnd(Text(body, length), true);
    if (text.empty()) return;
    const size_t last = text.size() - 1;  // which is no blank
    for (size_t at = 0; at < last;) {
        const size_t change = findChange(body, at, std::min(at + kLongestRun, last));
        out.take(body + at, change - at);
        for (at = change; isBlank(text[at]);) at++;
        if (at > change && text[at] != '\n' && text.substr(at, 2) != "\r\n") out.take(" ", 1);
    }
    out.take(body + last, 1);
    out.take("\r\n", 2);
}

void MimeParser::dkimNoFwsBodyCanon(const char* body, size_t length, Sink& out) {
    const Text text = withoutEmptyLinesAtEnd(Text(body, length), true);
    for (auto at = text.begin(); at != text.end();) {
        const auto blank = std::find_if(at, text.end(), isBlank);
        out.take(&*at, static_cast<size_t>(blank - at));
        at = std::find_if_not(blank, text.end(), isBlank);
    }
    if (!text.empty()) out.take("\r\n", 2);
}

bool MimeParser::dkimHasBody(const char* body, size_t length, bool noFws) {
    return !withoutEmptyLinesAtEnd(Text(body, length), noFws).empty();
}

void MimeParser::dkimRelaxedHeaderCanon2(const char* field, size_t length, StringBuffer& out) {
    const Text text(field, length);
    const size_t colon = std::min(text.find(':'), length);
    for (char c : trimmed(text.substr(0, colon))) out.appendChar(lowered(c));
    out.appendChar(':');
    char before = 0;
    for (char c : trimmed(text.substr(std::min(colon + 1, length)))) {
        if (!isSpace(c) || !isSpace(before)) out.appendChar(isSpace(c) ? ' ' : c);
        before = c;
    }
}

void MimeParser::dkimNoFws(const char* text, size_t length, StringBuffer& out) {
    for (char c : Text(text, length)) {
        if (!isSpace(c)) out.appendChar(c);
    }
}
