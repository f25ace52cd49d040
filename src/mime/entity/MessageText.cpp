#include "mime/entity/MessageText.h"

#include <algorithm>
#include <functional>

#include "core/strings/ConvertText.h"
#include "mime/entity/HeaderEnd.h"
#include "mime/entity/MimeMessage2.h"
#include "mime/entity/PartSplitter.h"
#include "mime/header/MimeParser.h"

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
    if (codePage == kUnlabelled && !isUtf8(bytes)) {
        const unsigned int before = out.getSize();
        if (convertWhole(kWindows1252, kUtf8, bytes, out)) return true;
        out.shorten(out.getSize() - before);
        return convertWhole(kLatin1, kUtf8, bytes, out);
    }
    if (codePage == kUnlabelled) codePage = kUtf8;
    if (decodeWhole(bytes, codePage, out)) return true;
    while (!bytes.empty() && !out.isIncomplete()) {
        const Text line = bytes.substr(0, std::min(bytes.find('\n'), bytes.size() - 1) + 1);
        bytes.remove_prefix(line.size());
        if (is7bit(line)) {
            append(out, line);
        } else if (!decodeWhole(line, codePage, out)) {
            appendMarked(out, line);
        }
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

// ---- Pieces ----

// What is in one charset: a header, with the body where that has no parts, or what stands between parts.
struct Piece {
    Text header, body;
    Text charset = {};  // a slice of the header, which names it
    bool isBinary = false;
    bool hasParts = false;  // which follow as pieces of their own
};
using TakePiece = std::function<void(const Piece&)>;

Text findType(Text header) {
    constexpr Text kField = "Content-Type:";
    while (!header.empty()) {
        const Text field = header.substr(0, MimeParser::fieldLength(header.data(), header.size()));
        if (beginsWithNoCase(field, kField)) return trimmed(field.substr(kField.size()));
        header.remove_prefix(field.size());
    }
    return {};
}

// One and the same walk goes over bytes and over text: it looks at ASCII only, which is the same in both.
void forEachPiece(Text entity, const TakePiece& take, int level = 0) {
    const size_t bodyAt = findBody(entity);
    const Text header = entity.substr(0, bodyAt), type = findType(header);
    const Text charset = parameterOf(type, "charset"), boundary = parameterOf(type, "boundary");
    const bool isMultipart = beginsWithNoCase(type, "multipart/"), isMessage = beginsWithNoCase(type, "message/rfc822");
    const bool isBinary = !type.empty() && !beginsWithNoCase(type, "text") && !isMultipart && !isMessage;
    Piece piece{header, entity.substr(bodyAt), charset.substr(0, charset.find_first_of(" \t\r\n")), isBinary};

    Text rest = piece.body;
    PartSplitter parts(rest);
    const bool hasParts = isMultipart && !boundary.empty() && is7bit(boundary) &&
                          parts.start(boundary, PartSplitter::Where::AtLineStarts);
    if ((!isMessage && !hasParts) || level == MimeMessage2::kMostLevels) return take(piece);
    piece.body = {};
    piece.hasParts = true;
    take(piece);
    if (isMessage) return forEachPiece(rest, take, level + 1);
    for (Text part; parts.next(part);) {
        // Where line ends were converted twice, the delimiter's is CR CR LF.
        if (part.data()[-1] == '\r' && beginsWith(part, "\r\n")) part.remove_prefix(2);
        const size_t partAt = part.data() - rest.data();
        take({{}, rest.substr(0, partAt)});
        forEachPiece(part, take, level + 1);
        rest.remove_prefix(partAt + part.size());
    }
    take({{}, rest});
}

// UTF-8 for a name that tells nothing: bytes that aren't that then stay what they are.
int codePageNamed(Text name) {
    const int codePage = name.empty() ? kUsAscii : codePageOf(name);
    return codePage && !isWideCodePage(codePage) && isAsciiBased(codePage) ? codePage : kUtf8;
}

// What headers and pieces without a label are in: the first charset that the message names. False when the text and the
// bytes are the same, as of most messages.
bool findUsualCodePage(Text message, int& usual) {
    if (is7bit(message)) return false;
    bool areAllUtf8 = true;
    int first = kUsAscii;
    forEachPiece(message, [&](const Piece& piece) {
        const int codePage = codePageNamed(piece.charset);
        areAllUtf8 = areAllUtf8 && (codePage == kUtf8 || codePage == kUsAscii);
        if (first == kUsAscii && !isSevenBitCharset(codePage)) first = codePage;
    });
    usual = first == kUsAscii || first == kUtf8 ? kUnlabelled : first;
    return !areAllUtf8 || !isUtf8(message) || findMark(message) != npos;
}

struct CodePages {
    CodePages(const Piece& piece, int usual) : body(codePageNamed(piece.charset)) {
        if (body == kUsAscii) body = piece.isBinary ? kUtf8 : usual;
        // Nobody knows what raw letters in a header are in. UTF-8 is the standard's.
        header = body == kUtf8 || isSevenBitCharset(body) ? kUnlabelled : body;
    }
    int body, header;
};

void encodePiece(const Piece& piece, CodePages codePages, DataBuffer& out) {
    const unsigned int before = out.getSize();
    if (encode(piece.header, codePages.header, out) && encode(piece.body, codePages.body, out)) return;
    out.shorten(out.getSize() - before);
    Text header = piece.header;
    if (!piece.charset.empty() && !piece.hasParts) {
        const size_t label = piece.charset.data() - header.data();
        encode(header.substr(0, label), kUtf8, out);
        out.appendStr("utf-8");
        header.remove_prefix(label + piece.charset.size());
    }
    encode(header, kUtf8, out);
    encode(piece.body, kUtf8, out);
}

}  // namespace

bool messageToText(DataBuffer& message) {
    int usual;
    if (!findUsualCodePage(textOf(message), usual)) return true;
    DataBuffer utf8;
    forEachPiece(textOf(message), [&](const Piece& piece) {
        const CodePages codePages(piece, usual);
        decode(piece.header, codePages.header, utf8);
        decode(piece.body, codePages.body, utf8);
    });
    if (utf8.isIncomplete()) return false;
    message.takeData(utf8);
    return true;
}

bool textToMessage(const char* utf8, unsigned int size, DataBuffer& message) {
    int usual;
    message.clear();
    if (!findUsualCodePage({utf8, size}, usual)) {
        message.borrowData(utf8, size);
        return true;
    }
    forEachPiece({utf8, size}, [&](const Piece& piece) { encodePiece(piece, {piece, usual}, message); });
    return !message.isIncomplete();
}
