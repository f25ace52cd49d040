/*
 * Splits raw bytes into header fields and a body, and tag lists into names and values, without
 * copying the text: the views point into the caller's buffer, which must outlive them. Names are
 * compared in lower case and without white space, so that lists, tags and fields meet on the same
 * key. The checks for ambiguity look at the whole header, since lines without a colon don't become
 * fields.
 */
#include "mail/dkim/DkimMessage.h"

#include <algorithm>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "mime/header/MimeParser.h"

using namespace mimetext;

static constexpr size_t kLongestHeader = 20000000;

DkimMessage::DkimMessage(const DataBuffer& bytes) {
    const Text all = textOf(bytes), start = all.substr(0, kLongestHeader);
    // An empty line at the very start means an empty header. Otherwise, in "A: b\r\n\r\nhi", `end`
    // is 4, the header is the first 6 bytes and the body starts at 8.
    const size_t end = beginsWith(all, "\r\n") ? 0 : find(start, "\r\n\r\n");
    // Without an empty line, a message that ends in CR LF still counts as a complete header with
    // an empty body, provided that all of it was searched.
    m_hasEnd = end != npos || (start.size() == all.size() && endsWith(all, "\r\n"));
    if (end != npos) {
        m_header = all.substr(0, end ? end + 2 : 0);
        m_body = all.substr(m_header.size() + 2);
    } else {
        m_header = m_hasEnd ? all : start.substr(0, find(start, "\n\n"));
        m_body = all.substr(all.size());
    }
    for (Text rest = m_header; !rest.empty();) {
        Text whole = rest.substr(0, MimeParser::fieldLength(rest.data(), rest.size()));
        rest.remove_prefix(whole.size());
        if (endsWith(whole, "\r\n")) whole.remove_suffix(2);
        const size_t colon = whole.find(':');
        if (colon != npos) m_fields.push_back({trimmed(whole.substr(0, colon)), whole});
    }
}

int DkimMessage::count(Text name) const {
    const auto isNamed = [name](const Field& field) { return equalsNoCase(field.name, name); };
    return static_cast<int>(std::count_if(m_fields.begin(), m_fields.end(), isNamed));
}

const DkimMessage::Field* DkimMessage::nth(Text name, int index) const {
    for (const Field& field : m_fields) {
        // The index goes down on matching names alone, as && stops before it otherwise. A negative
        // index finds nothing.
        if (index >= 0 && equalsNoCase(field.name, name) && index-- == 0) return &field;
    }
    return nullptr;
}

bool DkimMessage::getBody(Text& body, LogBase& log) const {
    if (!m_hasEnd) log.LogError("Failed to find end of MIME header (double-CRLF)");
    body = m_body;
    return m_hasEnd;
}

static bool hasBareLineEnd(Text text) {
    for (size_t at = 0; at < text.size(); at++) {
        // A CR steps over the character after it, so an LF that the loop itself meets has no CR
        // before it. A CR at the very end counts as bare too.
        if (text[at] == '\n' || (text[at] == '\r' && text.substr(++at, 1) != "\n")) return true;
    }
    return false;
}

// Readers skip a line that begins like those of a mailbox file, but not what continues it.
static bool hasMisplacedMboxLine(Text header) {
    const size_t firstLineEnd = header.find('\n');
    // Without any LF, npos + 1 wraps to 0 and the first character is tested; that is no blank in a
    // header that begins with "From ".
    const bool continues = firstLineEnd + 1 < header.size() && isBlank(header[firstLineEnd + 1]);
    return contains(header, "\nFrom ") || (beginsWith(header, "From ") && continues);
}

// Converting its charset could make any name of it.
static bool hasOddName(const DkimMessage::Field& field) {
    return std::any_of(field.name.begin(), field.name.end(), [](unsigned char c) { return c < ' ' || c > '~'; });
}

bool DkimMessage::isUnambiguous(LogBase& log) const {
    if (hasBareLineEnd(m_header) || hasMisplacedMboxLine(m_header) ||
        std::any_of(m_fields.begin(), m_fields.end(), hasOddName)) {
        return failWith(log, "The header has a line that mail programs read in different ways.");
    }
    if (count("From") <= 1) return true;
    return failWith(log, "The header has more than one From field.");
}

std::string DkimMessage::keyOf(Text name) {
    std::string key;
    for (char c : name) {
        if (!isSpace(c)) key += lowered(c);
    }
    return key;
}

std::vector<std::string> DkimMessage::namesIn(Text list) {
    std::vector<std::string> names;
    // Repeats are kept, because in DKIM each one takes another field; empty names are dropped.
    // "From: :To" gives "from" and "to".
    for (size_t start = 0, end = 0; end != npos; start = end + 1) {
        end = list.find(':', start);
        std::string name = keyOf(list.substr(start, end - start));
        if (!name.empty()) names.push_back(std::move(name));
    }
    return names;
}

TagList::TagList(Text text) {
    for (size_t start = 0, end = 0; end != npos; start = end + 1) {
        end = text.find(';', start);
        const Text tag = text.substr(start, end - start);
        // The first "=" splits, so the padding of a base64 value stays in it: "b=QQ==" has the
        // value "QQ==".
        const size_t equals = tag.find('=');
        if (equals == npos) continue;
        if (!m_values.emplace(DkimMessage::keyOf(tag.substr(0, equals)), tag.substr(equals + 1)).second)
            m_hasRepeats = true;
    }
}

Text TagList::raw(const char* name) const {
    const auto found = m_values.find(name);
    return found == m_values.end() ? Text("") : found->second;
}
