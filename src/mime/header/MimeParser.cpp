#include "mime/header/MimeParser.h"

#include <algorithm>

#include "core/buffers/DataBuffer.h"
#include "core/containers/ExtPtrArraySb.h"
#include "mime/header/MimeText.h"

using namespace mimetext;

size_t MimeParser::fieldLength(const char* start, size_t length) {
    const Text text(start, length);
    size_t end = text.find('\n');
    while (end != npos && end + 1 < length && isBlank(text[end + 1])) end = text.find('\n', end + 1);
    return end == npos ? length : end + 1;
}

static Text takeField(Text& rest) {
    const Text field = rest.substr(0, MimeParser::fieldLength(rest.data(), rest.size()));
    rest.remove_prefix(field.size());
    return field;
}

// Empty when no more of that name follow.
static Text takeFieldNamed(Text& rest, const char* name) {
    const Text wanted = textOf(name);
    while (name && !rest.empty()) {
        const Text field = takeField(rest);
        if (beginsWithNoCase(field, wanted) && field.substr(wanted.size(), 1) == ":") return field;
    }
    return {};
}

static bool appendValue(Text field, StringBuffer& out) {
    const size_t colon = field.find(':');
    if (colon == npos) return false;
    return append(out, field.substr(colon + (field.substr(colon + 1, 1) == " " ? 2 : 1)));
}

// With the line end of its last field.
static Text headerOf(Text text) {
    size_t end = find(text, "\r\n\r\n");
    if (end != npos) return text.substr(0, end + 2);
    end = find(text, "\n\n");
    return end == npos ? text : text.substr(0, end + 1);
}

bool MimeParser::getHeaderField(const char* text, const char* name, StringBuffer& out) {
    Text rest = textOf(text);
    return appendValue(takeFieldNamed(rest, name), out);
}

bool MimeParser::getNthHeaderField(int n, const char* text, const char* name, StringBuffer& out) {
    Text rest = headerOf(textOf(text)), field;
    for (int i = 0; i <= n; i++) {
        if ((field = takeFieldNamed(rest, name)).empty()) break;
    }
    return appendValue(field, out);
}

int MimeParser::getHeaderFieldCount(const char* text, const char* name) {
    int count = 0;
    for (Text rest = headerOf(textOf(text)); !takeFieldNamed(rest, name).empty();) count++;
    return count;
}

bool MimeParser::getFullExactHeaderField(bool first, const char* text, const char* name, StringBuffer& out) {
    Text all = textOf(text);
    Text rest = contains(all, "\r\n\r\n") ? headerOf(all) : takeField(all);
    Text found = takeFieldNamed(rest, name);
    for (Text later; !first && !(later = takeFieldNamed(rest, name)).empty();) found = later;
    return !found.empty() && append(out, found);
}

bool MimeParser::getHeaderFieldNames(const char* text, StringBuffer& out) {
    out.clear();
    if (!contains(textOf(text), "\r\n\r\n")) return false;
    for (Text rest = headerOf(text); !rest.empty();) {
        const Text field = takeField(rest);
        const size_t end = field.find_first_of(":\r\n");
        if (end == npos || field[end] != ':') break;
        if (out.getSize()) out.appendChar(':');
        append(out, field.substr(0, end));
    }
    return true;
}

void MimeParser::getFieldValue(const char* field, StringBuffer& out) {
    Text rest = textOf(field ? strchr(field, ':') : nullptr);
    appendValue(takeField(rest), out);
}

bool MimeParser::getSubField(const char* text, const char* name, StringBuffer& out) {
    const Text value = name ? parameterOf(textOf(text), name) : Text();
    return value.data() && append(out, value);
}

bool MimeParser::getEntireAfterHeader(const void* data, unsigned int length, DataBuffer& out) {
    if (!data) return false;
    const Text text(static_cast<const char*>(data), length);
    const size_t proper = find(text, "\r\n\r\n"), bare = find(text.substr(0, proper), "\n\n");
    size_t body = npos;
    if (bare != npos) {
        body = bare + strlen("\n\n");
    } else if (proper != npos) {
        body = proper + strlen("\r\n\r\n");
    }
    return body < length && !contains(text.substr(0, body), '\0') && append(out, text.substr(body));
}

void MimeParser::unfoldMimeHeader(StringBuffer& text) {
    char* const begin = text.pCharAt(0);
    unsigned int kept = 0;
    for (const char c : textOf(text)) {
        for (int dropped = 0; isBlank(c) && dropped < 2 && kept > 1 && isLineEnd(begin[kept - 1]); dropped++) kept--;
        begin[kept++] = c;
    }
    text.rollback(kept);
}

void MimeParser::splitHeaderFields(const char* text, ExtPtrArraySb& out) {
    for (Text rest = textOf(text); !rest.empty() && !isLineEnd(rest[0]);) {
        const Text field = takeField(rest);
        StringBuffer* copy =
            field.back() == '\n' ? StringBuffer::createNewSB_exact(field.data(), sizeOf(field)) : nullptr;
        if (!copy || !out.appendSb(copy)) return StringBuffer::deleteSb(copy);
    }
}
