/*
 * Cuts text into pieces at delimiters, and finds, reads, sets, inserts and removes single fields
 * of a delimited record, numbered from 0. The splitters look for the end of a piece, copy it into
 * a new StringBuffer that the array takes over, and go on behind the delimiter; when a piece
 * cannot be added they return false, and those already added stay. The field methods share one
 * walk that starts at a place kept in a FieldPlaces, which a caller may hold on to between calls.
 * The offsets it finds are then used to copy the field out or to change the record itself.
 */
#include <string_view>

#include "core/containers/ExtPtrArraySb.h"
#include "core/strings/chars/HexDigit.h"
#include "core/strings/FieldPlaces.h"
#include "core/strings/parse/FieldQuotes.h"
#include "core/strings/StringBuffer.h"

namespace {

// Bounds n for reading, inserting and removing, which return false above it.
constexpr unsigned int kMaxField = 10000000;
// Lower than the other bound, because setting a field appends one delimiter for each field that is
// missing: field 1000000 of a record with one field takes a million of them.
constexpr unsigned int kMaxNewField = 1000000;

bool isSpace(char c) { return c == ' ' || c == '\t' || c == '\n' || c == '\r'; }

// The size of the letter that starts here, when it is one of the set; else 0.
unsigned int sizeOfOneOf(const char* set, const char& c) {
    // Bytes of the form 10xxxxxx continue a UTF-8 letter, so they cannot start a delimiter.
    const auto isWithin = [](char byte) { return (byte & 0xC0) == 0x80; };
    // A zero byte must go here, since strchr would find it at the end of the set and report a
    // delimiter.
    if (!set || c == 0 || isWithin(c)) return 0;
    if (!(c & 0x80)) return strchr(set, c) ? 1 : 0;
    // Reads on behind `c`, so `c` must refer to the byte inside a zero-terminated text and not to
    // a copy. For é, the bytes C3 A9, n becomes 2, and both bytes together are looked up in the
    // set.
    unsigned int n = 1;
    while (isWithin((&c)[n])) ++n;
    return std::string_view(set).find(std::string_view(&c, n)) != std::string_view::npos ? n : 0;
}

// Where the field that starts at `from` ends: at the next delimiter that is neither quoted nor escaped, or at the end
// of the text.
template <class IsDelimiter>
unsigned int fieldEnd(const char* text, unsigned int length, unsigned int from, bool quotes, bool escapes,
                      IsDelimiter isDelimiter) {
    // Starts anew with each field, and a quote anywhere in the field flips it. In a"b,c"d,e the
    // comma at 3 is inside quotes, so the first field ends at 7. After a quote that is not closed
    // the field runs to the end of the text.
    bool quoted = false;
    for (unsigned int i = from; i < length; ++i) {
        const char& c = text[i];
        // Tested before quotes, so an escaped quote flips nothing. A backslash as the last byte
        // moves i past the text, which just ends the loop.
        if (escapes && c == '\\') {
            ++i;
        } else if (quotes && c == '"') {
            quoted = !quoted;
        } else if (!quoted && isDelimiter(c)) {
            return i;
        }
    }
    return length;
}

// The array owns the piece once appendPtr has succeeded; until then it belongs to this function,
// which must delete it on failure.
bool addPiece(ExtPtrArray& out, const char* p, size_t n) {
    StringBuffer* piece = StringBuffer::createNewSB_exact(p, static_cast<unsigned int>(n));
    if (!piece) return false;
    if (out.appendPtr(piece)) return true;
    StringBuffer::deleteSb(piece);
    return false;
}

// `delimiterSize` answers two questions: non-zero tells fieldEnd that a delimiter starts here, and
// the same number is the step over it.
template <class DelimiterSize>
bool splitText(const StringBuffer& text, ExtPtrArraySb& out, bool quotes, bool escapes, DelimiterSize delimiterSize) {
    const char* p = text.getString();
    unsigned int length = text.getSize();
    // Empty text gives no piece at all, while a delimiter at the end gives a last empty one: a,b,
    // becomes three pieces.
    if (length == 0) return true;
    for (unsigned int start = 0;;) {
        unsigned int end = fieldEnd(p, length, start, quotes, escapes, delimiterSize);
        if (!addPiece(out, p + start, end - start)) return false;
        if (end == length) return true;
        start = end + delimiterSize(p[end]);
    }
}

// One field of a delimited record. When the record has fewer, `missing` delimiters must be added to make it.
struct Field {
    unsigned int start = 0;
    unsigned int end = 0;
    // Above 0, `start` and `end` are those of the last field there is. In a,b field 4 has 3
    // missing, as the walk stops at field 1.
    unsigned int missing = 0;
};

// From the nearest known place on.
template <class EndFrom>
Field findField(const StringBuffer& record, unsigned int n, unsigned int delimSize, FieldPlaces& places,
                EndFrom endFrom) {
    const FieldPlaces::Place from = places.before(n);
    Field field;
    field.start = from.start;
    for (unsigned int i = from.number;; ++i) {
        places.pass(i, field.start);
        field.end = endFrom(field.start);
        if (i == n) return field;
        // Tested after i == n, so the last field counts as found.
        if (field.end == record.getSize()) {
            field.missing = n - i;
            return field;
        }
        field.start = field.end + delimSize;
    }
}

// ---- Fields as tables have them ----

struct CellSyntax {
    char delim;
    bool quotes, escapes;

    // Unlike fieldEnd this leaves the rules for quotes to FieldQuotes: a delimiter ends the field
    // when the reader says that it may. A new reader for each field keeps its state from reaching
    // into the next.
    unsigned int endFrom(const char* text, unsigned int length, unsigned int from) const {
        FieldQuotes reader(quotes, escapes);
        while (from < length && !(text[from] == delim && reader.mayEnd())) reader.read(text[from++]);
        return from;
    }
};

Field findField(const StringBuffer& record, unsigned int n, const CellSyntax& syntax) {
    // Lives for this call, so nothing is remembered from one call to the next.
    FieldPlaces places;
    return findField(record, n, 1, places,
                     [&](unsigned int from) { return syntax.endFrom(record.getString(), record.getSize(), from); });
}

// Puts the whole field in quotes: those that it has go, and the literal ones are doubled.
bool appendQuotedField(StringBuffer& out, const char* p, unsigned int n, const CellSyntax& syntax) {
    FieldQuotes reader(syntax.quotes, syntax.escapes);
    bool ok = out.appendChar('"');
    for (const char* const end = p + n; ok && p != end; ++p) {
        const FieldQuotes::Meaning meaning = reader.read(*p);
        if (meaning == FieldQuotes::kQuote) continue;
        // A quote that the reader takes for a letter is written twice, since it now stands between
        // quotes: a"b becomes "a""b". Other bytes go out as they are, escapes included.
        ok = meaning == FieldQuotes::kLetter && *p == '"' ? out.appendChar2('"', '"') : out.appendChar(*p);
    }
    return ok && out.appendChar('"');
}

// Appends the leading bytes that fit, up to a zero byte, and returns their number, by which a
// caller can move `src` on. Zero means that nothing fitted, that `src` is null or that the append
// failed.
template <class IsMember>
unsigned int captureRun(StringBuffer& out, const char* src, IsMember isMember) {
    unsigned int n = 0;
    while (src && src[n] != 0 && isMember(src[n])) ++n;
    return out.appendN(src, n) ? n : 0;
}

bool isDigit(char c) { return c >= '0' && c <= '9'; }
bool isLetter(char c) { return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z'); }

}  // namespace

// ---- Splitting into arrays ----

bool StringBuffer::split(ExtPtrArraySb& out, char delim, bool quotes, bool escapes) const {
    // The bool turns into 1, the size of the delimiter.
    return splitText(*this, out, quotes, escapes, [delim](char c) { return c == delim; });
}

bool StringBuffer::splitAndTrim(ExtPtrArraySb& out, char delim, bool quotes, bool escapes) const {
    bool ok = split(out, delim, quotes, escapes);
    // Runs even after a failed split, and from index 0, so pieces that were in the array before
    // are trimmed as well.
    for (int i = 0; i < out.getSize(); ++i) {
        if (StringBuffer* piece = out.sbAt(i)) piece->trim2();
    }
    return ok;
}

bool StringBuffer::splitUpToN(ExtPtrArraySb& out, int maxParts, char delim, bool quotes, bool escapes) const {
    if (m_length == 0) return true;
    for (unsigned int start = 0;;) {
        unsigned int end = fieldEnd(m_text, m_length, start, quotes, escapes, [delim](char c) { return c == delim; });
        if (!addPiece(out, m_text + start, end - start)) return false;
        if (end == m_length) return true;
        start = end + 1;
        // The size also counts what the array held before the call. With an empty array and
        // maxParts 2, a,b,c gives a and then the undivided rest b,c.
        if (out.getSize() == maxParts - 1) return addPiece(out, m_text + start, m_length - start);
    }
}

bool StringBuffer::split2(ExtPtrArraySb& out, const char* delims, bool quotes, bool escapes) const {
    // The letter comes by reference, because sizeOfOneOf reads the bytes behind it.
    return splitText(*this, out, quotes, escapes, [delims](const char& c) { return sizeOfOneOf(delims, c); });
}

bool StringBuffer::splitByLineEndings(ExtPtrArraySb& out, bool quotes, bool escapes) const {
    if (m_length == 0) return true;
    for (unsigned int start = 0;;) {
        unsigned int end =
            fieldEnd(m_text, m_length, start, quotes, escapes, [](char c) { return c == '\n' || c == '\r'; });
        if (!addPiece(out, m_text + start, end - start)) return false;
        if (end == m_length) return true;
        // CR LF is one line end. At the last byte end + 1 is the terminating zero, so the look
        // ahead stays in the buffer.
        start = end + (m_text[end] == '\r' && m_text[end + 1] == '\n' ? 2 : 1);
    }
}

bool StringBuffer::splitIntoLines(ExtPtrArraySb& out) const { return splitByLineEndings(out, false, false); }

bool StringBuffer::splitUsingBoundary(const StringBuffer& boundary, ExtPtrArraySb& out, int maxCount) const {
    if (m_length == 0) return true;
    const size_t size = strlen(boundary.m_text);  // a zero byte may come before the boundary's end
    if (size == 0) return addPiece(out, m_text, m_length);
    const char* p = m_text;
    // After maxCount pieces the rest is dropped, not added as in splitUpToN. Boundaries in a row,
    // at the start or at the end give no empty pieces: with --, the text --a----b-- gives a and b.
    for (int count = 0; maxCount <= 0 || count < maxCount; ++count) {
        while (strncmp(p, boundary.m_text, size) == 0) p += size;
        if (*p == 0) return true;
        const char* end = strstr(p, boundary.m_text);
        if (!addPiece(out, p, end ? end - p : strlen(p))) return false;
        if (!end) return true;
        p = end + size;
    }
    return true;
}

bool ExtPtrArraySb::splitAndAppend(const char* text, const char* boundary) {
    // Zero sets no limit on the pieces.
    return StringBuffer(text).splitUsingBoundary(StringBuffer(boundary), *this, 0);
}

// ---- Tokens ----

// The last token is added even when it is empty.
bool StringBuffer::tokenize(ExtPtrArray& out, const char* delims) const {
    if (m_length == 0) return true;
    auto separatorSize = [delims](const char& c) { return isSpace(c) ? 1 : sizeOfOneOf(delims, c); };
    for (unsigned int start = 0;;) {
        unsigned int end = fieldEnd(m_text, m_length, start, true, true, separatorSize);
        // Empty tokens between separators are dropped. With the delimiters = and ; the text a = b;
        // gives a, =, b, ; and the empty last token.
        if ((end != start || end == m_length) && !addPiece(out, m_text + start, end - start)) return false;
        if (end == m_length) return true;
        const unsigned int size = separatorSize(m_text[end]);
        if (!isSpace(m_text[end]) && !addPiece(out, m_text + end, size)) return false;
        start = end + size;
    }
}

// Each of these letters is a token of its own, so && comes out as two.
bool StringBuffer::tokenizeCPP(ExtPtrArray& out) const { return tokenize(out, "*;(){}&+=[],!~"); }

unsigned int StringBuffer::tokenCount(const char* delims) const {
    auto separatorSize = [delims](const char& c) { return isSpace(c) ? 1 : sizeOfOneOf(delims, c); };
    unsigned int count = 0;
    for (unsigned int start = 0; start < m_length;) {
        unsigned int end = fieldEnd(m_text, m_length, start, true, true, separatorSize);
        // Counts the runs between separators but not the separators, so a = b; has 2 where
        // tokenize adds five.
        count += end != start;
        // At the end of the text this reads the terminating zero, which has size 0, so `start`
        // becomes the length and the loop stops.
        start = end + separatorSize(m_text[end]);
    }
    return count;
}

void StringBuffer::splitAttrValue(StringBuffer& name, StringBuffer& value, bool unquote) const {
    // Clearing an output would wipe the source, so the work is then done on a copy.
    if (&name == this || &value == this) return StringBuffer(*this).splitAttrValue(name, value, unquote);
    name.weakClear();
    value.weakClear();
    const char* p = m_text;
    while (isSpace(*p)) ++p;
    const char* equalsSign = strchr(p, '=');
    name.appendN(p, static_cast<unsigned int>(equalsSign ? equalsSign - p : strlen(p)));
    name.trim2();
    // Without an equals sign the whole text is the name and the value stays empty.
    if (!equalsSign) return;

    p = equalsSign + 1;
    while (isSpace(*p)) ++p;
    if (unquote && *p == '"') ++p;
    value.append(p);
    // Must come before the test for the closing quote, which white space behind it would hide.
    value.trim2();
    if (unquote && value.lastChar() == '"') value.shorten(1);
}

// ---- One field of a delimited record ----

unsigned int StringBuffer::countColumns(char delim, bool quotes, bool escapes) const {
    if (m_length == 0) return 0;
    const CellSyntax syntax{delim, quotes, escapes};
    unsigned int count = 1;
    // Steps over each delimiter found and counts the field behind it, so a,b, has 3 columns.
    for (unsigned int end = 0; (end = syntax.endFrom(m_text, m_length, end)) != m_length; ++end) ++count;
    return count;
}

bool StringBuffer::getNthDelimited(unsigned int n, char delim, bool quotes, bool escapes, StringBuffer& out) const {
    if (&out == this) return StringBuffer(*this).getNthDelimited(n, delim, quotes, escapes, out);
    out.weakClear();
    if (n > kMaxField || m_length == 0) return false;
    const Field field = findField(*this, n, {delim, quotes, escapes});
    // A missing field gives false and leaves `out` empty.
    return field.missing == 0 && out.appendFieldValue(m_text + field.start, field.end - field.start, {quotes, escapes});
}

// The starts kept in `places` hold for one record, delimiter and pair of flags; with others they
// could point into the middle of a field.
static Field findFrom(FieldPlaces& places, const StringBuffer& record, unsigned int n, const StringBuffer& delim,
                      bool quotes, bool escapes) {
    const char* const text = delim.getString();
    const unsigned int size = delim.getSize();
    const auto isDelimiter = [=](const char& c) { return c == *text && (size <= 1 || strncmp(&c, text, size) == 0); };
    // The step is at least 1, so the walk gets ahead after a match.
    const Field field = findField(record, n, size ? size : 1, places, [&](unsigned int from) {
        return fieldEnd(record.getString(), record.getSize(), from, quotes, escapes, isDelimiter);
    });
    if (field.missing == 0) places.stopAt(n, field.start);
    return field;
}

bool StringBuffer::getNthDelimited(unsigned int n, const StringBuffer& delim, bool quotes, bool escapes,
                                   FieldPlaces& places, StringBuffer& out) const {
    out.weakClear();
    if (n > kMaxField || m_length == 0) return false;
    const Field field = findFrom(places, *this, n, delim, quotes, escapes);
    return field.missing == 0 && out.appendFieldValue(m_text + field.start, field.end - field.start,
                                                      {quotes, escapes, FieldQuotes::kAnywhere});
}

bool StringBuffer::setNthDelimited(unsigned int n, const StringBuffer& delim, bool quotes, bool escapes,
                                   FieldPlaces& places, const StringBuffer& value) {
    if (n > kMaxNewField) return false;
    const Field field = findFrom(places, *this, n, delim, quotes, escapes);
    // The start of field n stays as it is, but the later ones move when the new value has another
    // length, so they must go.
    places.forgetBehind(n);
    return putField(field.start, field.end, field.missing, delim, value);
}

// Behind the last field, so many delimiters come first.
bool StringBuffer::putField(unsigned int start, unsigned int end, unsigned int missing, const StringBuffer& delim,
                            const StringBuffer& value) {
    // A record of one empty field needs its delimiter to be a record at all.
    if (m_length == 0 && missing == 0 && value.m_length == 0) return append(delim);
    if (missing == 0) return splice(start, end - start, value.m_text, value.m_length);
    const unsigned int size = value.m_length;  // read before the text grows, which may be the value itself
    // Setting field 4 of a,b to x adds 3 delimiters and gives a,b,,,x. When an append fails, those
    // already added stay.
    for (; missing > 0; --missing) {
        if (!append(delim)) return false;
    }
    return appendBytes(value.m_text, size);
}

bool StringBuffer::appendFieldValue(const char* field, unsigned int n, FieldQuotes reader) {
    // Room for n bytes is enough, because dropping quotes and escapes can only shorten the field.
    char* const value = getAppendPtr(n);
    if (!value) return false;
    char* to = value;
    // Relies on the order of the enumerators: those up to kEscapedLetter belong to the value,
    // later ones are left out.
    for (const char* const end = field + n; field != end; ++field)
        if (reader.read(*field) <= FieldQuotes::kEscapedLetter) *to++ = *field;
    addToSize(static_cast<unsigned int>(to - value));
    return true;
}

bool StringBuffer::setNthDelimited(unsigned int n, char delim, bool quotes, bool escapes, const StringBuffer& value) {
    if (n > kMaxNewField) return false;
    const Field field = findField(*this, n, {delim, quotes, escapes});
    const char delimiter[] = {delim, 0};
    return putField(field.start, field.end, field.missing, StringBuffer(delimiter), value);
}

bool StringBuffer::insertNthDelimited(unsigned int n, char delim, bool quotes, bool escapes) {
    if (n > kMaxField || m_length == 0) return false;
    if (n == 0) return insertCharAt(delim, 0);
    // The new delimiter goes right behind field n - 1: field 1 put into a,b gives a,,b. If that
    // field is missing, `end` is the end of the text and a single delimiter is appended, however
    // large n is.
    const Field before = findField(*this, n - 1, {delim, quotes, escapes});
    return insertCharAt(delim, before.end);
}

bool StringBuffer::removeNthDelimited(unsigned int n, char delim, bool quotes, bool escapes) {
    if (n > kMaxField || m_length == 0) return false;
    Field field = findField(*this, n, {delim, quotes, escapes});
    if (field.missing != 0) return false;
    // The first field goes with the delimiter after it, any other with the one before it.
    if (n != 0) {
        // Removing field 1 of a,b,c takes bytes 1 and 2 and leaves a,c.
        --field.start;
    } else if (field.end < m_length) {
        ++field.end;
    }
    removeChunk(field.start, field.end - field.start);
    return true;
}

// A field that holds the new delimiter is put in quotes.
bool StringBuffer::changeDelimiter(char from, char to, bool quotes, bool escapes) {
    if (m_length == 0) return false;
    if (from == to) return true;
    StringBuffer out;
    // The new text holds the same data, so it gets the same flag before the first byte goes in.
    out.m_secure = m_secure;
    const CellSyntax before{from, quotes, escapes}, after{to, quotes, escapes};
    for (unsigned int start = 0;;) {
        const unsigned int end = before.endFrom(m_text, m_length, start);
        // The new syntax is run over this field alone; if it stops early, it has met the new
        // delimiter. From , to ; the record x,a;b becomes x;"a;b".
        const bool wrap = after.endFrom(m_text, end, start) != end;
        bool ok = wrap ? appendQuotedField(out, m_text + start, end - start, before)
                       : out.appendBytes(m_text + start, end - start);
        if (!ok) return false;
        if (end == m_length) break;
        if (!out.appendChar(to)) return false;
        start = end + 1;
    }
    // Replaces the text at the very end, so a failed append above leaves it unchanged.
    takeSb(out);
    return true;
}

// ---- Leading runs ----

unsigned int StringBuffer::captureDecimal(const char* src) { return captureRun(*this, src, isDigit); }

unsigned int StringBuffer::captureHex(const char* src) {
    // From 1Fg this appends 1F and returns 2.
    return captureRun(*this, src, [](char c) { return hexDigitValue(c) >= 0; });
}

unsigned int StringBuffer::captureWS(const char* src) { return captureRun(*this, src, isSpace); }

unsigned int StringBuffer::captureNonWS(const char* src) {
    return captureRun(*this, src, [](char c) { return !isSpace(c); });
}

unsigned int StringBuffer::captureIdentifier(const char* src) {
    return captureRun(*this, src, [](char c) { return isLetter(c) || isDigit(c) || c == '_'; });
}

unsigned int StringBuffer::captureAlpha(const char* src) { return captureRun(*this, src, isLetter); }

unsigned int StringBuffer::captureAlphaNum(const char* src) {
    return captureRun(*this, src, [](char c) { return isLetter(c) || isDigit(c); });
}

unsigned int StringBuffer::captureLine(const char* src, bool trim, bool toLower) {
    StringBuffer line;
    line.m_secure = m_secure;
    size_t n = src ? strcspn(src, "\r\n") : 0;
    if (n != 0) line.appendBytes(src, n);
    // Replaces the text, where the other captures append. The line is built apart, since `src` may
    // point into the text that goes.
    takeSb(line);
    if (trim) trim2();
    if (toLower) toLowerCase();
    // The length before trimming and without the line end, so `src` + n is where the line stops.
    return static_cast<unsigned int>(n);
}
