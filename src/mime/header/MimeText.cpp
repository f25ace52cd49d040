#include "mime/header/MimeText.h"

#include <algorithm>
#include <string>

#include "core/buffers/DataBuffer.h"
#include "core/codings/BinaryEncoding.h"
#include "core/containers/KeyedHash.h"
#include "core/log/LogNull.h"
#include "core/strings/chars/AsciiText.h"
#include "core/strings/chars/CStrings.h"
#include "core/text/_zvUtf.h"
#include "core/text/CharsetNaming.h"
#include "core/text/EncodingConvert.h"

namespace mimetext {

static const unsigned char* bytesOf(Text text) { return reinterpret_cast<const unsigned char*>(text.data()); }

int codePageOf(Text charsetName) {
    StringBuffer name;
    append(name, charsetName);
    const int codePage = name.getSize() ? CharsetNaming::GetCodePage(name) : 0;
    return codePage > kEncodingUnicodeEscape ? codePage : 0;
}

int codePageByMark(Text text) {
    const _zvUtf::Mark* const mark = _zvUtf::markAt(text.data(), sizeOf(text));
    return mark ? mark->codePage : 0;
}

Text textOf(const DataBuffer& bytes) {
    return bytes.empty() ? Text("") : Text(reinterpret_cast<const char*>(bytes.getData2()), bytes.getSize());
}

bool append(DataBuffer& out, Text text) { return out.append(text.data(), sizeOf(text)); }

bool appendExactly(StringBuffer& out, Text bytes) {
    char* to = out.getAppendPtr(sizeOf(bytes));
    if (!to) return false;
    std::copy(bytes.begin(), bytes.end(), to);
    out.addToSize(sizeOf(bytes));
    return true;
}

uint64_t hashOfName(Text name) {
    char small[64];
    std::string large;
    char* key = small;
    if (name.size() > sizeof small) {
        large.resize(name.size());
        key = large.data();
    }
    std::transform(name.begin(), name.end(), key, lowered);
    return zvKeyedHash(key, name.size());
}

size_t findNoCase(Text text, const char* what) {
    const char* found = stristrN(text.data(), text.size(), what);
    return found ? static_cast<size_t>(found - text.data()) : npos;
}

bool is7bit(Text text) {
    constexpr size_t kBlock = 64;
    size_t i = 0;
    for (; i + kBlock <= text.size(); i += kBlock) {
        uint64_t words[kBlock / 8], all = 0;
        memcpy(words, text.data() + i, kBlock);
        for (uint64_t word : words) all |= word;
        if (all & 0x8080808080808080u) return false;
    }
    return std::none_of(text.begin() + i, text.end(), [](char c) { return c & 0x80; });
}

bool isUtf8(Text text) { return _zvUtf::isValidUtf8(bytesOf(text), sizeOf(text), sizeOf(text)); }

bool isMostlyUtf8(Text text) { return _zvUtf::isMostlyUtf8(bytesOf(text), sizeOf(text)); }

bool convertWhole(int fromCodePage, int toCodePage, Text text, DataBuffer& out) {
    if (text.empty()) return true;
    LogNull log;
    EncodingConvert converter;
    converter.m_copyPdf = false;
    return converter.EncConvert(fromCodePage, toCodePage, bytesOf(text), sizeOf(text), out, log) &&
           !converter.m_hadErrors;
}

bool convertToLabelled(int codePage, Text utf8, DataBuffer& out) {
    constexpr int kUhc = 949, kEucKr = 51949, kGbk = 936, kEucCn = 51936;
    if (codePage == kUhc) codePage = kEucKr;
    if (codePage == kGbk) codePage = kEucCn;
    return convertWhole(kUtf8, codePage, utf8, out);
}

bool prefersBase64(int codePage) {
    for (int other : {874, 932, 936, 949, 950, 1256, 1361, 20866, 21866, 28596}) {
        if (codePage == other) return true;
    }
    return isWideCodePage(codePage) || (codePage > 50000 && codePage < kUtf7);
}

bool hasQBIndicators(Text text) {
    for (size_t at = text.find('?'); at != npos && at + 2 < text.size(); at = text.find('?', at + 1)) {
        const char letter = lowered(text[at + 1]);
        if ((letter == 'q' || letter == 'b') && text[at + 2] == '?') return true;
    }
    return false;
}

size_t closingQuote(Text text, size_t open) {
    size_t at = text.find('"', open + 1);
    while (at != npos && text[at - 1] == '\\') at = text.find('"', at + 1);
    return at;
}

size_t findUnquoted(Text text, char c, size_t from) {
    for (size_t at = from; at < text.size(); at++) {
        if (text[at] == c) return at;
        if (text[at] == '"' && (at = closingQuote(text, at)) == npos) break;
    }
    return npos;
}

void appendUnescaped(StringBuffer& out, Text content) {
    for (size_t at; (at = find(content, "\\\"")) != npos; content.remove_prefix(at + 1)) {
        append(out, content.substr(0, at));
    }
    append(out, content);
}

Text parameterOf(Text rest, Text name) {
    for (size_t equals; (equals = rest.find('=')) != npos;) {
        const Text before = rest.substr(0, equals);
        const Text found = before.substr(before.find_last_of(" \t\r\n;") + 1);
        rest = trimmedLeft(rest.substr(equals + 1));
        const bool isQuoted = beginsWith(rest, "\"");
        if (isQuoted) rest.remove_prefix(1);
        const Text value = rest.substr(0, rest.find(isQuoted ? '"' : ';'));
        if (equalsNoCase(found, name)) return value;
        rest.remove_prefix(std::min(rest.find(';', value.size()), rest.size()));
    }
    return {};
}

bool captureAttrValue(Text raw, StringBuffer& value) {
    raw = trimmed(raw);
    const bool opens = beginsWith(raw, "\"");
    if (opens) raw.remove_prefix(1);
    const bool closes = endsWith(raw, "\"") && !endsWith(raw, "\\\"");
    if (closes) raw.remove_suffix(1);
    appendUnescaped(value, raw);
    return opens || closes;
}

void appendQuoted(StringBuffer& out, Text content) {
    out.appendChar('"');
    for (;;) {
        const size_t quote = content.find('"');
        Text run = content.substr(0, quote);
        while (!run.empty() && run.back() == '\\') run.remove_suffix(1);
        append(out, run);
        if (quote == npos) break;
        out.append("\\\"");
        content.remove_prefix(quote + 1);
    }
    out.appendChar('"');
}

void appendOneLine(StringBuffer& out, Text text, bool hasWords) {
    const unsigned int start = out.getSize();
    bool partsWords = false;
    for (char c : text) {
        if (c == 0) continue;
        if (isLineEnd(c)) {
            partsWords = hasWords && out.getSize() > start && !isBlank(out.lastChar());
            continue;
        }
        if (partsWords && !isBlank(c)) out.appendChar(' ');
        partsWords = false;
        out.appendChar(c);
    }
}

void appendQuotedLine(StringBuffer& out, Text content) {
    StringBuffer line;
    appendOneLine(line, content);
    appendQuoted(out, textOf(line));
}

void dropControlBytes(StringBuffer& text) {
    if (textOf(text).find_first_of("\r\n") != npos) {
        StringBuffer line;
        appendOneLine(line, textOf(text));
        text.setString(line);
    }
    char* const begin = text.pCharAt(0);
    const char* end = std::remove_if(begin, begin + text.getSize(), [](unsigned char c) { return c < 0x20; });
    text.rollback(static_cast<unsigned int>(end - begin));
}

void setLowerCase(StringBuffer& out, Text text) {
    assign(out, trimmed(text));
    asciiToLower(out.pCharAt(0), out.getSize());
}

}  // namespace mimetext
