#include "mime/entity/MessageText.h"

#include <algorithm>
#include <string>
#include <vector>

#include "core/buffers/DataBuffer.h"
#include "core/strings/ConvertText.h"
#include "mime/header/MimeText.h"

using namespace mimetext;

namespace {

// ---- Bytes that are no letters ----

// In UTF-8 the first is EF B7 98 to EF B7 9F, the second EF B7 A0 to EF B7 AF.
constexpr Text kStart = "\xEF\xB7";
constexpr size_t kMarkSize = 6;
bool isMark(Text text) {
    return text.size() >= kMarkSize && (text[2] & ~7) == '\x98' && text.substr(3, 2) == kStart &&
           (text[5] & ~15) == '\xA0';
}

size_t findMark(Text text) {
    size_t at = find(text, kStart);
    while (at != npos && !isMark(text.substr(at))) at = find(text, kStart, at + 1);
    return at;
}

bool appendMarked(DataBuffer& out, Text bytes) {
    for (const char c : bytes) {
        const char mark[] = {kStart[0], kStart[1], static_cast<char>(0x90 | ((c >> 4) & 15)),
                             kStart[0], kStart[1], static_cast<char>(0xA0 | (c & 15))};
        append(out, c & 0x80 ? Text(mark, sizeof mark) : Text(&c, 1));
    }
    return !out.isIncomplete();
}

char unmarked(Text mark) { return static_cast<char>((mark[2] & 15) << 4 | (mark[5] & 15)); }

// ---- Letters ----

constexpr int kUnlabelled = 0;

// Text in these has no 8-bit letters at all.
bool isSevenBitCharset(int codePage) {
    return codePage == kUtf7 || codePage == 52936 || (codePage >= 50220 && codePage <= 50229);
}

bool decodeWhole(Text bytes, int codePage, DataBuffer& out) {
    DataBuffer utf8, back;
    if (codePage == kUtf8) return isUtf8(bytes) && findMark(bytes) == npos && append(out, bytes);
    return !isSevenBitCharset(codePage) && convertWhole(codePage, kUtf8, bytes, utf8) &&
           findMark(textOf(utf8)) == npos && convertWhole(kUtf8, codePage, textOf(utf8), back) &&
           textOf(back) == bytes && out.append(utf8);
}

bool decode(Text bytes, int codePage, DataBuffer& out) {
    if (is7bit(bytes)) return append(out, bytes);
    if (codePage == kUnlabelled && !isUtf8(bytes))
        return convertWhole(kWindows1252, kUtf8, bytes, out) || convertWhole(kLatin1, kUtf8, bytes, out);
    if (codePage == kUnlabelled) codePage = kUtf8;
    if (decodeWhole(bytes, codePage, out)) return true;
    while (!bytes.empty() && !out.isIncomplete()) {
        const Text line = bytes.substr(0, std::min(bytes.find('\n'), bytes.size() - 1) + 1);
        bytes.remove_prefix(line.size());
        is7bit(line) ? append(out, line) : decodeWhole(line, codePage, out) || appendMarked(out, line);
    }
    return !out.isIncomplete();
}

// False when a letter isn't in the charset.
bool encode(Text utf8, int codePage, DataBuffer& out) {
    while (!utf8.empty()) {
        const size_t mark = findMark(utf8), end = std::min(mark, utf8.size());
        const Text letters = utf8.substr(0, end);
        const bool fits = codePage == kUtf8 || codePage == kUnlabelled || is7bit(letters)
                              ? append(out, letters)
                              : convertWhole(kUtf8, codePage, letters, out);
        if (!fits) return false;
        utf8.remove_prefix(end);
        if (mark == npos) break;
        if (!out.appendChar(unmarked(utf8))) return false;
        utf8.remove_prefix(kMarkSize);
    }
    return true;
}

// ---- Entities ----

// One and the same walk goes over bytes and over text: it looks at ASCII only, which is the same in both.
class Walk {
  public:
    Walk(Text message, bool toText, DataBuffer& out) : m_rest(message), m_toText(toText), m_out(out) {
        m_next = findDelimiter();
    }
    // Only looks which charsets the parts name. False when the text and the bytes are the same, as of most messages.
    bool findCharsets();
    bool run(const Walk& survey);

  private:
    struct Type {
        bool isMultipart = false, isMessage = false, isText = true;
        Text charset, boundary;
    };
    static Type readType(Text header);
    int codePageOf(const Type& type) const;

    // The next line with the delimiter of a multipart around, or the end.
    struct Delimiter {
        const char* at;
        size_t level;
        bool closes;
    };
    void passAll();
    void note(Text charset);
    Delimiter findDelimiter() const;
    size_t sizeToDelimiter() const { return m_next.at - m_rest.data(); }
    Text take(size_t size);
    void pass(Text piece, int codePage);
    void passLeaf(Text header, Text body, const Type& type);
    void passDelimiters();
    void passEntity();

    Text m_rest;
    const bool m_toText;
    DataBuffer& m_out;
    int m_usualCodePage = kUnlabelled;
    bool m_isSurvey = false, m_knowsUsual = false, m_isAllUtf8 = true;
    std::vector<std::string> m_delimiters;  // of the multiparts around
    Delimiter m_next;
};

// UTF-8 for a name that tells nothing: bytes that aren't that then stay what they are.
int codePageNamed(Text name) {
    const int codePage = mimetext::codePageOf(name);
    return codePage && !isWideCodePage(codePage) && isAsciiBased(codePage) ? codePage : kUtf8;
}

void Walk::note(Text charset) {
    const int codePage = charset.empty() ? kUsAscii : codePageNamed(charset);
    m_isAllUtf8 = m_isAllUtf8 && (codePage == kUtf8 || codePage == kUsAscii);
    if (m_knowsUsual || codePage == kUsAscii || isSevenBitCharset(codePage)) return;
    m_knowsUsual = true;
    if (codePage != kUtf8) m_usualCodePage = codePage;
}

void Walk::passAll() {
    while (!m_rest.empty() && !m_out.isIncomplete()) passEntity();
}

bool Walk::findCharsets() {
    const Text message = m_rest;
    m_isSurvey = true;
    passAll();
    return !m_isAllUtf8 || !isUtf8(message) || findMark(message) != npos;
}

bool Walk::run(const Walk& survey) {
    m_usualCodePage = survey.m_usualCodePage;
    passAll();
    return !m_out.isIncomplete();
}

Text parameter(Text value, const char* nameAndEquals) {
    size_t at = findNoCase(value, nameAndEquals);
    while (at != npos && at > 0 && !contains("; \t\r\n", value[at - 1])) {
        const size_t next = findNoCase(value.substr(at + 1), nameAndEquals);
        at = next == npos ? npos : at + 1 + next;
    }
    if (at == npos) return {};
    value = trimmedLeft(value.substr(at + strlen(nameAndEquals)));
    const bool isQuoted = beginsWith(value, "\"");
    if (isQuoted) value.remove_prefix(1);
    return value.substr(0, value.find_first_of(isQuoted ? "\"" : "; \t\r\n"));
}

size_t lineEnd(Text text, size_t from = 0) { return std::min(text.find('\n', from), text.size() - 1) + 1; }

// Its empty line is part of it.
size_t headerSize(Text entity) {
    for (size_t start = 0, end; start < entity.size(); start = end) {
        end = lineEnd(entity, start);
        if (trimmed(entity.substr(start, end - start)).empty()) return end;
    }
    return entity.size();
}

Walk::Type Walk::readType(Text header) {
    constexpr char kField[] = "Content-Type:";
    while (!header.empty() && !beginsWithNoCase(header, kField)) header.remove_prefix(lineEnd(header));
    if (header.empty()) return {};
    size_t end = lineEnd(header);
    while (end < header.size() && isBlank(header[end])) end = lineEnd(header, end);
    const Text value = trimmed(header.substr(strlen(kField), end - strlen(kField)));
    return {beginsWithNoCase(value, "multipart/"), beginsWithNoCase(value, "message/rfc822"),
            value.empty() || beginsWithNoCase(value, "text"), parameter(value, "charset="),
            parameter(value, "boundary=")};
}

int Walk::codePageOf(const Type& type) const {
    const int codePage = type.charset.empty() ? kUsAscii : codePageNamed(type.charset);
    if (codePage != kUsAscii) return codePage;
    return type.isText || type.isMultipart || type.isMessage ? m_usualCodePage : kUtf8;
}

Walk::Delimiter Walk::findDelimiter() const {
    for (size_t at = 0; !m_delimiters.empty() && at < m_rest.size(); at++) {
        if (at > 0 || !beginsWith(m_rest, "--")) {
            if ((at = find(m_rest, "\n--", at)) == npos) break;
            at++;
        }
        const Text line = trimmedRight(m_rest.substr(at, lineEnd(m_rest, at) - at));
        for (size_t i = m_delimiters.size(); i-- > 0;) {
            const Text ending = line.substr(std::min(m_delimiters[i].size(), line.size()));
            if (beginsWith(line, m_delimiters[i]) && (ending.empty() || ending == "--"))
                return {m_rest.data() + at, i, !ending.empty()};
        }
    }
    return {m_rest.data() + m_rest.size(), 0, false};
}

Text Walk::take(size_t size) {
    const Text piece = m_rest.substr(0, size);
    m_rest.remove_prefix(piece.size());
    return piece;
}

void Walk::pass(Text piece, int codePage) {
    if (m_isSurvey) return;
    const unsigned int before = m_out.getSize();
    if (m_toText ? decode(piece, codePage, m_out) : encode(piece, codePage, m_out)) return;
    m_out.shorten(m_out.getSize() - before);
    encode(piece, kUtf8, m_out);
}

void Walk::passLeaf(Text header, Text body, const Type& type) {
    if (m_isSurvey) return;
    const int codePage = codePageOf(type);
    // Nobody knows what raw letters in a header are in. UTF-8 is the standard's.
    const int ofHeader = codePage == kUtf8 || isSevenBitCharset(codePage) ? kUnlabelled : codePage;
    if (m_toText) {
        pass(header, ofHeader);
        pass(body, codePage);
        return;
    }
    const unsigned int before = m_out.getSize();
    if (encode(header, ofHeader, m_out) && encode(body, codePage, m_out)) return;
    m_out.shorten(m_out.getSize() - before);
    if (!type.charset.empty()) {
        const size_t label = type.charset.data() - header.data();
        encode(header.substr(0, label), kUtf8, m_out) && m_out.appendStr("utf-8");
        header.remove_prefix(label + type.charset.size());
    }
    encode(header, kUtf8, m_out) && encode(body, kUtf8, m_out);
}

// What remains is nothing, or begins with a delimiter.
void Walk::passDelimiters() {
    while (!m_rest.empty()) {
        const bool closes = m_next.closes;
        m_delimiters.resize(m_next.level + !closes);
        pass(take(lineEnd(m_rest)), m_usualCodePage);
        m_next = findDelimiter();
        if (!closes) break;
        pass(take(sizeToDelimiter()), m_usualCodePage);
    }
}

void Walk::passEntity() {
    constexpr size_t kMostLevels = 100;
    const Text header = take(headerSize(m_rest.substr(0, sizeToDelimiter())));
    const Type type = readType(header);
    if (m_isSurvey) note(type.charset);
    const bool hasParts =
        type.isMultipart && !type.boundary.empty() && is7bit(type.boundary) && m_delimiters.size() < kMostLevels;
    if (!hasParts && !type.isMessage) {
        passLeaf(header, take(sizeToDelimiter()), type);
    } else {
        pass(header, codePageOf(type));
        if (!hasParts) return;  // the header of the message inside follows
        m_delimiters.push_back("--" + std::string(trimmedRight(type.boundary)));
        m_next = findDelimiter();
        pass(take(sizeToDelimiter()), m_usualCodePage);
    }
    passDelimiters();
}

}  // namespace

bool messageToText(DataBuffer& message) {
    DataBuffer utf8;
    Walk survey(textOf(message), true, utf8);
    if (is7bit(textOf(message)) || !survey.findCharsets()) return true;
    if (!Walk(textOf(message), true, utf8).run(survey)) return false;
    message.takeData(utf8);
    return true;
}

bool textToMessage(const char* utf8, unsigned int size, DataBuffer& message) {
    const Text text(utf8, size);
    message.clear();
    Walk survey(text, false, message);
    if (!is7bit(text) && survey.findCharsets()) return Walk(text, false, message).run(survey);
    message.borrowData(utf8, size);
    return true;
}
