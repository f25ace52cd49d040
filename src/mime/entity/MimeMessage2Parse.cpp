// MIME text to a tree. Parts are parsed where they stand; text is copied only to repair its line ends.
#include <algorithm>

#include "core/base/InputLimits.h"
#include "core/codings/Base64.h"
#include "core/log/LogBase.h"
#include "core/platform/Portable.h"
#include "core/platform/Psdk.h"
#include "html/_zvHtmlHelp.h"
#include "mime/entity/HeaderEnd.h"
#include "mime/entity/MessageText.h"
#include "mime/entity/MimeMessage2.h"
#include "mime/entity/PartSplitter.h"

using namespace mimetext;

static constexpr size_t kShortestPart = 5;  // shorter blank ones don't count, and callers know the others by number

// The markers are tried in turn, not by position: a CR LF pair far down is preferred to an LF pair
// before it. The result points at the marker itself, not behind it, and is null if there is none.
// The text has to end with a zero byte.
const char* MimeMessage2::findEndOfHeader(const char* text) {
    for (const char* marker : {"\r\n\r\n", "\n\n", "\r\r"}) {
        if (const char* found = text ? strstr(text, marker) : nullptr) return found;
    }
    return nullptr;
}

// Builds the tree for one message. parseEntity reads a header and then its body; parseMimeBody
// sends the body to parseParts, which calls parseEntity for each part, or to parseLeaf, which
// decodes it. One parser serves the whole message, because the part count, the charset clue and
// the waiting leaf are shared by all levels. The Text values are views into the input or into a
// repaired copy held further up the recursion.
class MimeMessage2::Parser {
  public:
    Parser(bool sourceIsUtf8, LogBase& log) : m_sourceIsUtf8(sourceIsUtf8), m_log(log) {}

    // Only the whole is ever text: once that is repaired or found sound, its parts are bytes.
    // What has no line ends but LF is repaired piece by piece, which spares a copy of its base64 bodies.
    enum Form { kBytes, kText, kLfToRepair };
    bool parseMessage(MimeMessage2& entity, Text text, Form form, int level);
    // A base64 body that is most of the input is decoded last, into the input's own block, which it then takes: fresh
    // memory of that size costs more than the decoding.
    bool parseAndReuse(MimeMessage2& entity, DataBuffer& input, Form form);

  private:
    bool parseEntity(MimeMessage2& entity, Text text, Form form, int level);
    void note(const char* text) const {
        if (m_log.m_verboseLogging) m_log.LogInfo(text);
    }
    // Leaves the body in `text`, and `form` as that is. Not inlined: the frames of the recursion stay small.
    [[gnu::noinline]] bool parseHeader(MimeMessage2& entity, Text& text, Form& form, StringBuffer& repaired);
    void takeCharsetClue(Text message);
    bool parseBodyToRepair(MimeMessage2& entity, Text body, int level);
    bool parseMimeBody(MimeMessage2& entity, Text body, int level);
    bool findParts(MimeMessage2& entity, PartSplitter& splitter);
    bool findPartsInAnsi(MimeMessage2& entity, PartSplitter& splitter);
    // Not inlined: the frames of the recursion stay small.
    [[gnu::noinline]] void keepBoundaryReadable(MimeMessage2& entity);
    bool parseParts(MimeMessage2& entity, Text body, PartSplitter& splitter, Form form, int level);
    bool keepWhole(MimeMessage2& entity, Text body);
    bool parseLeaf(MimeMessage2& entity, Text body);
    // Not inlined: the frames of the recursion stay small.
    [[gnu::noinline]] bool parseText(MimeMessage2& entity, Text body);
    void keepSource(MimeMessage2& entity, Text body, const char* encoding, const StringBuffer& label);
    bool decodeBody(MimeMessage2& entity, Text body, bool isText);
    bool relabel(MimeMessage2& entity, const char* charset);
    bool convertBody(MimeMessage2& entity, int codePage);
    bool guessCharset(MimeMessage2& entity);
    void preferWindows1252(MimeMessage2& entity);
    bool takeCharsetFromHtml(MimeMessage2& entity);
    bool isMostOfInput(Text body) const;
    void checkHtmlMarker(MimeMessage2& entity);

    const bool m_sourceIsUtf8;
    LogBase& m_log;
    StringBuffer m_charsetClue;  // the first telling charset of a body, for raw bytes in later headers
    // The limit follows from the size of the message, so parseMessage has to set it before the
    // first part is counted.
    size_t m_numParts = 0, m_mostParts = 0;
    bool m_isInDigest = false;  // as a part of it, where a type that isn't named is that of a message
    // Stays empty unless parseAndReuse sets it, and then no body counts as most of the input.
    Text m_reusableInput;
    MimeMessage2* m_largeLeaf = nullptr;  // its body waits
    // Points into the input, which therefore must not be moved or changed until this is decoded.
    Text m_largeBody;
};

// Mailers that write raw letters into the header of a message name their charset only with its bodies.
void MimeMessage2::Parser::takeCharsetClue(Text message) {
    constexpr size_t kSample = 100000;
    constexpr char kName[] = "charset=";
    message = message.substr(0, kSample);
    for (size_t at; m_charsetClue.getSize() == 0 && (at = findNoCase(message, kName)) != npos;) {
        message = trimmedLeft(message.substr(at + sizeof kName - 1));
        if (beginsWith(message, "\"")) message.remove_prefix(1);
        // Ends at a quote, blank, semicolon or line end: from charset="koi8-r"; it takes koi8-r.
        const Text name = message.substr(0, message.find_first_of("\"'; \t\r\n>"));
        const int codePage = codePageOf(name);
        // ASCII and UTF-8 say nothing about raw letters that aren't UTF-8, so the search goes on
        // behind them.
        if (codePage && codePage != kUsAscii && codePage != kUtf8) append(m_charsetClue, name);
    }
}

bool MimeMessage2::Parser::parseHeader(MimeMessage2& entity, Text& text, Form& form, StringBuffer& repaired) {
    text = withoutMboxLine(text);
    // `text` is cut down and may move to the repaired copy, but the search for a charset clue has
    // to reach the bodies behind the header.
    const Text message = text;
    HeaderEnd end = findEndOfFields(text);
    const bool repairs = form == kLfToRepair || needsCrLf(text, end, form == kText);
    if (repairs && form != kLfToRepair) note("Converting all line endings to CRLF.");
    // When the line ends are just LF, only the header is copied with CR LF now. The body waits as
    // it stands, and parseBodyToRepair decides whether it needs a copy at all.
    const bool bodyWaits = repairs && end.kind == HeaderEnd::kBareLf && (form == kLfToRepair || !contains(text, '\r'));
    const Text waiting = text.substr(bodyWaits ? end.bodyAt : text.size());
    form = bodyWaits ? kLfToRepair : kBytes;
    if (repairs) {
        if (!copyWithCrLf(text.substr(0, text.size() - waiting.size()), repaired)) return false;
        text = textOf(repaired);
        // The copy has grown by the added CRs, so the old positions don't fit it.
        end = findEndOfFields(text);
    }
    if (end.at == npos && text.size() > kLongestHeader) {
        return failWith(m_log, "Header larger than 20MB?  This cannot be MIME...");
    }

    const Text header = text.substr(0, end.at);
    // Only the header of the message itself searches ahead, since no part has been counted yet.
    // Later headers use the clue as it then stands.
    if (m_numParts == 0 && !m_sourceIsUtf8 && !isUtf8(header)) takeCharsetClue(message);
    entity.m_header.loadWholeText(header.data(), sizeOf(header), m_sourceIsUtf8 ? kUtf8 : 0, m_charsetClue.getString(),
                                  m_log);
    // Has to come before the body, as boundary, encoding and charset are read from the caches.
    entity.refreshCaches(m_log);
    // A header without an end takes the whole text; the limit then leaves an empty body.
    text = bodyWaits ? waiting : text.substr(std::min(end.bodyAt, text.size()));
    if (m_isInDigest && !entity.m_header.hasField("Content-Type")) {
        entity.setContentType("message/rfc822", true, m_log);
        if (header.empty()) text = text.substr(skipEmptyLine(text, 0));  // stored digests have one line end more
    }
    return true;
}

bool MimeMessage2::Parser::parseMessage(MimeMessage2& entity, Text text, Form form, int level) {
    // The number of parts allowed grows with the size, so a large message may have more of them
    // than a small one.
    m_mostParts = InputLimits::kMimeParts + text.size() / InputLimits::kBytesOfFurtherPart;
    if (!isConvertedTwice(text)) return parseEntity(entity, text, form, level);
    note("Every line end is CR CR LF.  Removing one CR of each.");
    StringBuffer repaired;
    return copyConvertedOnce(text, repaired) && parseEntity(entity, textOf(repaired), form, level);
}

bool MimeMessage2::Parser::parseEntity(MimeMessage2& entity, Text text, Form form, int level) {
    // Held here because after parseHeader `text` may point into it, and it has to last until the
    // body and its parts are parsed.
    StringBuffer repaired;
    if (!parseHeader(entity, text, form, repaired)) return false;
    if (text.empty()) return true;
    return form == kLfToRepair ? parseBodyToRepair(entity, text, level) : parseMimeBody(entity, text, level);
}

bool MimeMessage2::Parser::parseBodyToRepair(MimeMessage2& entity, Text body, int level) {
    // The line ends inside base64 don't matter to the decoder, so this body needs no repaired
    // copy.
    if (!entity.isMultipart() && entity.m_encoding.equalsIgnoreCase("base64")) return parseLeaf(entity, body);
    const Text boundary = textOf(entity.m_contentType.m_boundary);
    // A signed multipart is left to the path below, because parseParts keeps the bytes of its
    // first part, and they should have CR LF by then.
    if (entity.isMultipart() && !entity.hasType("multipart/signed") && !boundary.empty() && level < kMostLevels) {
        PartSplitter splitter(body);
        // Only the strict search is tried on unrepaired text. If it fails, the whole body is
        // repaired, and parseMimeBody goes through the looser searches.
        if (splitter.start(boundary, PartSplitter::Where::AtLineStarts))
            return parseParts(entity, body, splitter, kLfToRepair, level);
    }
    StringBuffer repaired;
    return copyWithCrLf(body, repaired) && parseMimeBody(entity, textOf(repaired), level);
}

// ---- Multiparts ----

bool MimeMessage2::Parser::parseMimeBody(MimeMessage2& entity, Text body, int level) {
    if (!entity.isMultipart() || entity.m_contentType.m_boundary.getSize() == 0) return parseLeaf(entity, body);
    if (level >= kMostLevels) {
        m_log.LogError("MIME is nested too deeply.  The innermost parts are kept as one body.");
        // The body is stored undecoded, with its inner boundaries still in it, and no error is
        // returned.
        return keepWhole(entity, body);
    }
    PartSplitter splitter(body);
    if (findParts(entity, splitter)) return parseParts(entity, body, splitter, kBytes, level);
    note("No boundary found -- loading the body with all that follows.");
    return decodeBody(entity, body, true);
}

// Goes from the strictest search to the loosest: at line starts, anywhere, with the spaced
// boundary, and last in another code page. If the strict search met a delimiter but no part, the
// looser ones are skipped.
bool MimeMessage2::Parser::findParts(MimeMessage2& entity, PartSplitter& splitter) {
    StringBuffer& boundary = entity.m_contentType.m_boundary;
    if (splitter.start(textOf(boundary), PartSplitter::Where::AtLineStarts)) return true;
    if (splitter.sawDelimiter()) return false;
    if (splitter.start(textOf(boundary), PartSplitter::Where::Anywhere)) return true;
    note("Still did not find boundary...");

    // One mailer puts a space into its boundaries, and no quotes around them.
    StringBuffer spaced(boundary);
    if (spaced.replaceFirstOccurance("=_alternative", "=_alternative ", false) &&
        splitter.start(textOf(spaced), PartSplitter::Where::Anywhere)) {
        // The entity takes over the boundary that was found, so its header agrees with its body.
        entity.setBoundary(spaced.getString(), m_log);
        return true;
    }
    return !boundary.is7bit(0) && findPartsInAnsi(entity, splitter);
}

// Maps bytes from 0x80 up into the range from '0' to 'z': 0xE9 becomes 0x69, 'i'. What would land
// below '0' or above 'z' becomes that limit. In UTF-8 "é" is C3 A9 and gives "C0".
static unsigned char asSevenBit(unsigned char c) {
    if (c < 0x80) return c;
    if (c < 0xB0) return '0';
    return c < 0xFB ? c - 0x80 : 'z';
}

// The header was converted to UTF-8, the body wasn't. Such an entity is written with a 7-bit boundary.
bool MimeMessage2::Parser::findPartsInAnsi(MimeMessage2& entity, PartSplitter& splitter) {
    note("Still looking for the boundary: Searching using ANSI instead...");
    const Text boundary = textOf(entity.m_contentType.m_boundary);
    // Turns the UTF-8 boundary back into the bytes it would have in that code page and searches
    // for those. A boundary that the code page can't express in full counts as not found.
    const auto isFoundIn = [&](int codePage) {
        DataBuffer bytes;
        return convertWhole(kUtf8, codePage, boundary, bytes) &&
               splitter.start(textOf(bytes), PartSplitter::Where::Anywhere);
    };
    if (!isFoundIn(Psdk::getAnsiCodePage()) && !isFoundIn(entity.getHeaderDetectedCP())) return false;
    StringBuffer plain;
    for (unsigned char c : boundary) plain.appendUChar(asSevenBit(c));
    entity.setBoundary(plain.getString(), m_log);
    return true;
}

// A value with stray quotes or backslashes is written in another form, in which it would name another boundary.
void MimeMessage2::Parser::keepBoundaryReadable(MimeMessage2& entity) {
    const MimeField* field = entity.m_header.getMimeFieldByName("Content-Type");
    // Without quotes or backslashes the value is written as it was read, and the trial below can
    // be spared.
    if (!field || !field->getValueSb().containsAnyOf("\\\"")) return;
    const MimeControl& control = entity.m_header.m_control;
    StringBuffer written;
    // Writes the field as it would go out and reads it again. If another boundary comes back, the
    // entity gets a newly generated one.
    field->emitMfEncodedValue(written, kUtf8, control, m_log);
    MimeField again;
    again.setMfContents("Content-Type", written.getString(), control, m_log);
    _zvContentType type;
    _zvCharset charset;
    type.loadFromMimeHeaderValue(again.getValue(), charset, m_log);
    if (!type.m_boundary.equals(entity.m_contentType.m_boundary)) entity.setNewBoundary(m_log);
}

// The fallback when a limit is passed: parts added so far are removed, since their text is in the
// body again, and the body is kept undecoded.
bool MimeMessage2::Parser::keepWhole(MimeMessage2& entity, Text body) {
    entity.removeSubparts();
    entity.keepBodyAsBytes();
    return entity.setMimeBodyBinary2(body.data(), sizeOf(body));
}

bool MimeMessage2::Parser::parseParts(MimeMessage2& entity, Text body, PartSplitter& splitter, Form form, int level) {
    keepBoundaryReadable(entity);
    for (Text text; splitter.next(text);) {
        const Text start = text.substr(0, kShortestPart);
        const size_t missingCrs = form == kLfToRepair ? std::count(start.begin(), start.end(), '\n') : 0;
        // A blank part is skipped if it would be shorter than 5 bytes with CR LF. Two bare LFs
        // count as 2 + 2 = 4 and are skipped, just as CR LF CR LF is. Three count as 3 + 3 = 6 and
        // make a part.
        if (trimmed(text).empty() && text.size() + missingCrs < kShortestPart) continue;
        if (++m_numParts > m_mostParts) {
            m_log.LogError("There are too many MIME parts for the size.  They are kept as one body.");
            m_largeLeaf = nullptr;
            return keepWhole(entity, body);
        }
        MimeMessage2* part = createNewObject();
        // Set again for each part, because parsing the one before may have changed it for its own
        // parts.
        m_isInDigest = entity.hasType("multipart/digest");
        if (!entity.addPart(part) || !parseEntity(*part, text, form, level + 1)) return false;
        // Only the first part of a signed multipart goes on from here. The signature covers its
        // exact bytes, so they are kept beside the parsed form.
        if (entity.getNumParts() > 1 || !entity.hasType("multipart/signed")) continue;
        DataBuffer bytes;
        if (!append(bytes, text)) return false;
        part->setSource(EntitySource::create(bytes));
    }
    if (!splitter.sawDelimiter()) m_log.LogData("warning", "The last part has no end: it may be cut off.");
    return true;
}

// ---- Leaves ----

static bool isBinaryType(const MimeMessage2& entity) {
    // XML is the exception among the application types: it is text with a charset.
    return entity.typeBeginsWith("image/") || entity.typeBeginsWith("audio/") || entity.typeBeginsWith("video/") ||
           (entity.typeBeginsWith("application/") && !entity.typeBeginsWith("application/xml"));
}

// With a charset, the writer would take the bytes for UTF-8 and convert them.
void MimeMessage2::keepBodyAsBytes() {
    // Remembered before the charset is cleared, so that refreshContentTypeHeader can still name it
    // for a text type.
    m_labelCodePage = getCharsetCodePage();
    m_charset.clear();
}

bool MimeMessage2::Parser::relabel(MimeMessage2& entity, const char* charset) {
    // No refresh is asked for, as setting the charset writes the header.
    if (!*entity.getContentType()) entity.setContentType("text/plain", false, m_log);
    return entity.setCharset(charset, m_log);
}

// The label lets the writer give the same bytes back.
bool MimeMessage2::Parser::convertBody(MimeMessage2& entity, int codePage) {
    DataBuffer utf8;
    if (codePage <= 0 || codePage == kUtf8 || isWideCodePage(codePage) ||
        !convertWhole(codePage, kUtf8, textOf(entity.m_body), utf8))
        return false;
    _zvCharset charset;
    charset.setByCodePage(codePage);
    entity.m_body.takeData(utf8);
    return relabel(entity, charset.getName());
}

// Of 7-bit text whose escape sequences stand for nothing else; or 0.
static int escapedCodePage(Text body) {
    constexpr int kIso2022Kr = 50225;
    // ISO-2022 text is 7-bit and would pass for ASCII; only its escape sequences give it away.
    if (!contains(body, '\x1B')) return 0;
    if (contains(body, "\x1B$)C")) return kIso2022Kr;
    return contains(body, "\x1B$B") || contains(body, "\x1B$@") ? kIso2022JpAnyForm : 0;
}

// For text that names no charset, or claims to be ASCII or UTF-8 and isn't.
bool MimeMessage2::Parser::guessCharset(MimeMessage2& entity) {
    const Text body = textOf(entity.m_body);
    const int claimed = entity.getCharsetCodePage();
    if (claimed == kUtf8 && isUtf8(body)) return true;  // most mail: one look has to do
    // ASCII needs no charset, and a zero byte means that this isn't text in a single-byte or
    // multibyte charset.
    if (is7bit(body) || contains(body, '\0')) return true;
    // A body that claims UTF-8 may have some broken bytes and still keep its label. One that
    // doesn't claim it has to be valid throughout; if it claimed ASCII, it is relabelled.
    if (claimed == kUtf8 ? isMostlyUtf8(body) : isUtf8(body)) return claimed != kUsAscii || relabel(entity, "utf-8");
    if (entity.m_filename.getSize() || entity.m_contentType.m_name.getSize()) {  // a file, perhaps
        entity.keepBodyAsBytes();
        return true;
    }
    StringBuffer declared;
    if (beginsWith(body, "<?xml")) entity.m_body.getXmlCharset(declared);
    // Runs from the most telling hint to the least: the XML declaration, the header's code page,
    // the clue from a body, then Windows-1252. That has a few bytes without a character, such as
    // 0x81, so Latin-1 follows. If none fits, the bytes stay unless the body is incomplete.
    return (declared.getSize() && convertBody(entity, codePageOf(textOf(declared)))) ||
           convertBody(entity, entity.getHeaderDetectedCP()) ||
           convertBody(entity, codePageOf(textOf(m_charsetClue))) || convertBody(entity, kWindows1252) ||
           convertBody(entity, kLatin1) || !entity.m_body.isIncomplete();
}

// Much of what claims to be Latin-1 has quotes and dashes where that has control characters.
void MimeMessage2::Parser::preferWindows1252(MimeMessage2& entity) {
    const Text body = textOf(entity.m_body);
    size_t at = body.find('\xC2');
    while (at != npos && at + 1 < body.size() && static_cast<unsigned char>(body[at + 1]) > 0x9F)
        at = body.find('\xC2', at + 1);
    DataBuffer bytes;
    if (at == npos || !convertWhole(kUtf8, kLatin1, body, bytes)) return;
    entity.m_body.takeData(bytes);
    // The body is now back in its original bytes and must become UTF-8 again. Byte 0x93 was C2 93
    // and now becomes an opening quote. If Windows-1252 lacks a character for one of the bytes,
    // Latin-1 restores what was there.
    if (!convertBody(entity, kWindows1252)) convertBody(entity, kLatin1);
}

// Decodes the body and settles its charset. A label that is missing, ASCII or UTF-8 is vague:
// unless the source is known to be UTF-8, the bytes are then stored without conversion and
// guessCharset judges them. Other labels are used for the conversion right away.
bool MimeMessage2::Parser::decodeBody(MimeMessage2& entity, Text body, bool isText) {
    const int codePage = entity.getCharsetCodePage();
    const bool isVague = isText && (codePage == 0 || codePage == kUsAscii || codePage == kUtf8);
    const bool guesses = isVague && !m_sourceIsUtf8;
    const bool isEncoded = isOneOf(textOf(entity.m_encoding), {"base64", "quoted-printable"});
    const _zvCharset none;
    bool relabelled = false;
    // When guessing, a body without base64 or quoted-printable is passed as not being text.
    // Otherwise setMimeBody8Bit_2 would turn bytes that aren't UTF-8 into Latin-1 text before the
    // guess.
    if (!entity.setMimeBodyByEncoding(entity.getContentEncoding(), body.data(), sizeOf(body),
                                      guesses ? none : entity.m_charset, isText && (isEncoded || !guesses),
                                      m_sourceIsUtf8, &relabelled, m_log)) {
        return false;
    }
    if (relabelled) relabel(entity, "windows-1252");
    if (isText && !m_sourceIsUtf8 && codePage == kLatin1) preferWindows1252(entity);
    // Escape sequences come first, since guessCharset accepts 7-bit text as it is.
    return (isVague && convertBody(entity, escapedCodePage(textOf(entity.m_body)))) || !guesses || guessCharset(entity);
}

// True when the HTML in the body has given the entity a charset.
bool MimeMessage2::Parser::takeCharsetFromHtml(MimeMessage2& entity) {
    constexpr size_t kSample = 1000;
    StringBuffer html, charset;
    append(html, textOf(entity.m_body));
    _zvHtmlHelp::getCharset(html, charset);
    if (charset.getSize() == 0) return false;
    if (m_log.m_verboseLogging) m_log.LogDataSb("charsetFromMetaTag", charset);
    // UTF-16 markup would have zero bytes. If the first 1000 bytes have none, the tag can't be
    // right, or it couldn't have been read as it was.
    if (isOneOf(textOf(charset), {"unicode", "utf-16"}) && !contains(textOf(html).substr(0, kSample), '\0')) {
        note("Must not really be unicode HTML, no zero bytes found...");
        charset.setString("windows-1252");
    }
    return entity.setCharset(charset.getString(), m_log);
}

bool MimeMessage2::Parser::parseLeaf(MimeMessage2& entity, Text body) {
    const int codePage = entity.getCharsetCodePage();
    // Raw letters in later headers are likely to be in the charset of this body. ASCII and UTF-8
    // are no help there.
    if (m_charsetClue.getSize() == 0 && codePage != kUsAscii && codePage != kUtf8)
        m_charsetClue.append(entity.getCharset());

    const bool claimsText = entity.isTextType() || !entity.m_header.hasField("Content-Type");
    // A zero byte shows that the body isn't text, except in a wide charset, where it is normal. An
    // entity without a Content-Type counts as text, but one that is a file doesn't.
    const bool isText = claimsText && !entity.isFile() && (isWideCodePage(codePage) || !contains(body, '\0'));
    if (!isText && (claimsText || entity.isFile() || isBinaryType(entity))) entity.keepBodyAsBytes();

    const StringBuffer encoding(entity.m_encoding);
    // Set aside and not decoded yet: its decoding overwrites the input, which the rest of the
    // parsing still reads.
    if (!isText && encoding.equalsIgnoreCase("base64") && isMostOfInput(body)) {
        m_largeLeaf = &entity;
        m_largeBody = body;
        return true;
    }
    if (isText ? !parseText(entity, body) : !decodeBody(entity, body, false)) return false;
    checkHtmlMarker(entity);
    return true;
}

bool MimeMessage2::Parser::parseText(MimeMessage2& entity, Text body) {
    const int codePage = entity.getCharsetCodePage();
    const StringBuffer encoding(entity.m_encoding);
    StringBuffer label;
    // Read before decoding, which may change the label. A charset name that isn't known gives code
    // page 0, so with parameters present the header is searched for one too.
    if (codePage ? codePage != kUtf8 && codePage != kUsAscii : entity.m_contentType.m_params.getNumParams() > 0)
        entity.m_header.getSubFieldUtf8("Content-Type", "charset", label);
    if (!decodeBody(entity, body, true)) return false;
    // The body is decoded a second time, from the same raw text, now with the charset from the
    // meta tag. This is done only if the encoding is unchanged: uuencoded data is renamed to
    // base64 by the first round, and its raw text isn't base64.
    if (codePage == 0 && entity.hasType("text/html") && takeCharsetFromHtml(entity) &&
        entity.m_encoding.equals(encoding) && !decodeBody(entity, body, true)) {
        return false;
    }
    if (label.getSize() && !m_sourceIsUtf8) keepSource(entity, body, encoding.getString(), label);
    return true;
}

// Keeps the original bytes when the converted text couldn't give them back. Wide charsets, and
// 7-bit text in a charset that extends ASCII, need no such copy.
void MimeMessage2::Parser::keepSource(MimeMessage2& entity, Text body, const char* encoding,
                                      const StringBuffer& label) {
    const Text text = textOf(entity.m_body);
    const int codePage = entity.getCharsetCodePage();
    if (isWideCodePage(codePage) || (is7bit(text) && (codePage == 0 || extendsAscii(codePage)))) return;
    MimeMessage2 source;
    // Decoded once more, as bytes without a charset, to get what the converted text is compared
    // with.
    source.setMimeBodyByEncoding(encoding, body.data(), sizeOf(body), _zvCharset(), false, false, nullptr, m_log);
    DataBuffer again;
    const bool isKnown = codePageOf(textOf(label)) != 0;
    // With a known label, the text is converted back and has to match byte for byte. With an
    // unknown one, the source is kept unless it is valid UTF-8.
    if (isKnown ? convertToLabelled(codePage, text, again) && again.equals(source.m_body)
                : isUtf8(textOf(source.m_body)))
        return;
    entity.setSource(EntitySource::createText(label, source.m_body));
}

void MimeMessage2::Parser::checkHtmlMarker(MimeMessage2& entity) {
    if (beginsWithNoCase(trimmedLeft(textOf(entity.m_body)), "<x-html>"))
        entity.setContentType("text/html", true, m_log);
}

// ---- Reusing the input ----

// Not one that stands in a repaired copy.
bool MimeMessage2::Parser::isMostOfInput(Text body) const {
    constexpr size_t kLeastSize = 1 << 20;
    // The difference is unsigned, so a body that lies before the input wraps to a huge value. One
    // comparison with the size then covers both ends.
    const uintptr_t offset =
        reinterpret_cast<uintptr_t>(body.data()) - reinterpret_cast<uintptr_t>(m_reusableInput.data());
    // The decoder writes at the front of the block while it reads further on; the lead keeps the
    // writing from overtaking the reading.
    return body.size() >= kLeastSize && body.size() > m_reusableInput.size() / 2 && offset >= kBase64InPlaceLead &&
           offset < m_reusableInput.size();
}

bool MimeMessage2::Parser::parseAndReuse(MimeMessage2& entity, DataBuffer& input, Form form) {
    // Borrowed memory belongs to someone else and must not be overwritten, so such input is not
    // reused, and neither is one marked secure.
    if (!input.isBorrowed() && !input.m_secure) m_reusableInput = textOf(input);
    if (!parseMessage(entity, textOf(input), form, 0)) return false;
    if (!m_largeLeaf) return true;
    // With secured parts the input has to stay intact, since takeMimeComplete leaves it to its
    // caller. The body is then decoded into memory of its own.
    if (entity.containsSecuredParts()) {
        if (!decodeBody(*m_largeLeaf, m_largeBody, false)) return false;
        checkHtmlMarker(*m_largeLeaf);
        return true;
    }
    // Four base64 characters give three bytes, so the result fits into the block it is read from:
    // 40 MB of text become at most 30 MB.
    const size_t size = base64Decode(reinterpret_cast<const unsigned char*>(m_largeBody.data()), m_largeBody.size(),
                                     kBase64StandardValues, input.getData2());
    // Has to come before the size is set, as getSize still gives the old length here, and with it
    // the unused tail.
    discardPages(input.getData2() + size, input.getSize() - size);
    input.setDataSize_CAUTION(static_cast<unsigned int>(size));
    m_largeLeaf->m_body.takeData(input);
    // parseLeaf returned before this check when it set the body aside.
    checkHtmlMarker(*m_largeLeaf);
    return true;
}

// ---- The entity's members ----

bool MimeMessage2::loadMimeComplete2(const char* data, unsigned int length, bool mayNormalise, LogBase& log,
                                     bool sourceIsUtf8) {
    clear();
    DataBuffer bytes;
    // The entity is cleared before this, so null data leaves it empty and not with its old
    // content.
    if (!data || (sourceIsUtf8 && !textToMessage(data, length, bytes))) return false;
    const Text given(data, length);
    const bool changes = sourceIsUtf8 && !bytes.isBorrowed();  // or else all is UTF-8, and needs no guesses
    const Parser::Form form = mayNormalise ? Parser::kText : Parser::kBytes;
    return Parser(sourceIsUtf8 && !changes, log).parseMessage(*this, changes ? textOf(bytes) : given, form, 0);
}

bool MimeMessage2::takeMimeComplete(DataBuffer& bytes, bool mayNormalise, LogBase& log, bool sourceIsUtf8) {
    clear();
    const bool ok =
        Parser(sourceIsUtf8, log).parseAndReuse(*this, bytes, mayNormalise ? Parser::kText : Parser::kBytes);
    // The input is kept only after a successful load with secured parts; otherwise the caller gets
    // an empty buffer back.
    if (!ok || !containsSecuredParts()) bytes.clearWithDeallocate();
    return ok;
}

bool MimeMessage2::loadMimeComplete(const StringBuffer& text, LogBase& log, bool sourceIsUtf8) {
    return loadMimeComplete2(text.getString(), text.getSize(), true, log, sourceIsUtf8);
}

bool MimeMessage2::loadMimeCompleteDb(const DataBuffer& bytes, LogBase& log) { return loadNested(bytes, 0, log); }

// The level carries on from the outer message, so messages inside messages count towards the same
// nesting limit.
bool MimeMessage2::loadNested(const DataBuffer& bytes, int level, LogBase& log) {
    clear();
    return Parser(false, log).parseMessage(*this, textOf(bytes), Parser::kBytes, level);
}

// Builds an entity from a header, a body and parts that were already separated. The header comes
// first, because type, disposition, encoding and charset decide how the body is read.
bool MimeMessage2::loadMime(const StringBuffer& headerText, const char* body, unsigned int length,
                            ExtPtrArray& children, bool bodyIsUtf8, LogBase& log) {
    clear();
    m_header.loadMimeHeaderText(headerText.getString(), headerText.getSize(), nullptr, 0, nullptr, log);
    refreshCaches(log);
    if (isBinaryType(*this)) clearCharset(log);
    if (isFile()) keepBodyAsBytes();

    _zvCharset charset;
    charset.copy(m_charset);
    // UTF-16 in quoted-printable shows its zero bytes as "=00". Such a body is still UTF-16 once
    // decoded, even if the text around it is UTF-8, so it keeps its own charset.
    const bool isEscapedUtf16 = getCharsetCodePage() == kUtf16 && body && contains(Text(body, length), "=00");
    if (bodyIsUtf8 && !isEscapedUtf16) charset.setByCodePage(kUtf8);
    const bool isText = isTextType() && !isFile();
    // The children are taken only after the body was set; on a failure there they aren't touched.
    return setMimeBodyByEncoding(getContentEncoding(), body, length, charset, isText, bodyIsUtf8, nullptr, log) &&
           takePartsFrom(children);
}
