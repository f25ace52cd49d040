#include "mime/entity/HeaderEnd.h"

#include <algorithm>

using namespace mimetext;

// ---- The end of the header ----

// The first empty line behind an LF, or at the very start.
static HeaderEnd findEmptyLine(Text text) {
    if (beginsWith(text, "\r\n")) return {HeaderEnd::kProper, 0};
    if (beginsWith(text, "\n")) return {HeaderEnd::kBareLf, 0};
    for (size_t at = text.find('\n'); at != npos; at = text.find('\n', at + 1)) {
        const bool hasCr = text[at - 1] == '\r';
        const Text next = text.substr(at + 1, 2);
        if (next == "\r\n") return {hasCr ? HeaderEnd::kProper : HeaderEnd::kMixed, at - hasCr};
        if (beginsWith(next, "\n")) return {HeaderEnd::kBareLf, at - hasCr};
    }
    return {};
}

size_t skipEmptyLine(Text text, size_t at) {
    int most = at ? 2 : 1;
    for (; most > 0 && (text.substr(at, 2) == "\r\n" || text.substr(at, 1) == "\n"); most--)
        at += text[at] == '\r' ? 2 : 1;
    return at;
}

// Some senders forget the empty line. Upwards from the end: where the lines begin that are no fields, behind the last
// one that is. Else npos.
static size_t findTextInHeader(Text header) {
    size_t found = npos;
    for (size_t end = header.size(), start; end > 0; end = start) {
        const size_t lineEnd = header.find_last_not_of("\r\n", end - 1);
        if (lineEnd == npos) break;
        for (start = lineEnd; start > 0 && !isLineEnd(header[start - 1]);) --start;
        const Text line = header.substr(start, lineEnd + 1 - start), name = line.substr(0, line.find(':'));
        const bool hasColon = name.size() < line.size();
        if (isMboxLine(line) || beginsWith(line, ">From ")) break;
        const bool isField = hasColon && trimmed(name).find_first_of(" \t") == npos;
        // A line that begins with a blank goes on with the one before it.
        const bool isText = isBlank(line[0]) ? start == 0 : !hasColon;
        if (isText) {
            found = start;
        } else if (isField) {
            break;
        }
    }
    return found;
}

HeaderEnd findEndOfFields(Text text) {
    HeaderEnd end = findEmptyLine(text);
    if (end.kind == HeaderEnd::kNone) end.at = find(text, "\r\n\r");
    if (end.at != npos) {
        end.bodyAt = skipEmptyLine(text, end.at);
    } else if (text.size() <= kLongestHeader) {
        end.at = end.bodyAt = findTextInHeader(text);
    }
    return end;
}

Text withoutMboxLine(Text text) {
    if (!isMboxLine(text)) return text;
    const size_t rest = text.find_first_not_of("\r\n", text.find_first_of("\r\n"));
    return rest == npos ? text : text.substr(rest);
}

size_t findBody(Text entity) {
    const Text message = withoutMboxLine(entity);
    return entity.size() - message.size() + std::min(findEndOfFields(message).bodyAt, message.size());
}

// ---- Line ends ----

// Much faster than a search for two bytes, since lines are long.
static bool hasLineFeedBefore(Text text, char c) {
    for (size_t at = text.find('\n'); at != npos && at + 1 < text.size(); at = text.find('\n', at + 1)) {
        if (text[at + 1] == c) return true;
    }
    return false;
}

// CR CR LF is one line end, which somebody has converted twice.
static bool hasEmptyLineOfCrs(Text text) {
    for (size_t at = text.find('\r'); at != npos; at = text.find('\r', at + 1)) {
        if (text.substr(at + 1, 1) == "\r" && text.substr(at + 2, 1) != "\n") return true;
    }
    return false;
}

static bool hasBinaryPart(Text text) {
    constexpr char kField[] = "content-transfer-encoding:";
    for (size_t at; (at = findNoCase(text, kField)) != npos;) {
        text = trimmedLeft(text.substr(at + sizeof kField - 1));
        if (beginsWithNoCase(text, "binary")) return true;
    }
    return false;
}

bool needsCrLf(Text text, const HeaderEnd& end, bool isText) {
    const Text header = text.substr(0, end.at);
    if (isText && hasEmptyLineOfCrs(header)) return true;
    switch (end.kind) {
        case HeaderEnd::kNone:
            return !contains(text, "\r\n\r") && (contains(text, "\r\r") || contains(text, "\n\r"));
        case HeaderEnd::kProper:  // binary and signed parts don't survive a repair
            return isText && hasLineFeedBefore(text, '\n') && !containsNoCase(header, "multipart/signed") &&
                   !hasBinaryPart(text);
        case HeaderEnd::kMixed:
            return isText && hasLineFeedBefore(text, '\n');
        case HeaderEnd::kBareLf:  // an empty line with CR LF further on shows bytes that are to stay as they are
            return isText || (!(contains(text, '\r') && hasLineFeedBefore(text, '\r')) && !hasBinaryPart(text));
    }
    return false;
}

bool copyWithCrLf(Text text, StringBuffer& out) {
    const size_t most = text.size() + std::count_if(text.begin(), text.end(), isLineEnd);
    char* const begin = most < UINT32_MAX ? out.getAppendPtr(static_cast<unsigned int>(most)) : nullptr;
    if (!begin) return false;
    char* to = begin;
    size_t cr = text.find('\r'), lf = text.find('\n');  // the next of each, which a search finds faster than a loop
    for (size_t at = 0;;) {
        const size_t end = std::min({cr, lf, text.size()});
        to = std::copy(text.begin() + at, text.begin() + end, to);
        if (end == text.size()) break;
        *to++ = '\r';
        *to++ = '\n';
        at = end + (end == cr && lf == end + 1 ? 2 : 1);
        if (cr < at) cr = text.find('\r', at);
        if (lf < at) lf = text.find('\n', at);
    }
    out.addToSize(static_cast<unsigned int>(to - begin));
    return true;
}

bool isConvertedTwice(Text text) {
    size_t at = text.find('\n');
    while (at != npos && at >= 2 && text[at - 1] == '\r' && text[at - 2] == '\r') at = text.find('\n', at + 1);
    return at == npos && contains(text, '\n');
}

bool copyConvertedOnce(Text text, StringBuffer& out) {
    bool ok = true;
    for (size_t at; ok && (at = text.find('\n')) != npos; text.remove_prefix(at + 1))
        ok = appendExactly(out, text.substr(0, at - 1)) && out.appendChar('\n');
    return ok && appendExactly(out, text);
}
