// Bodies on their way in: out of their transfer encoding, and text into UTF-8.
#include <algorithm>

#include "core/codings/_zvUrlEncode.h"
#include "core/codings/ContentCoding.h"
#include "core/codings/Uu.h"
#include "core/log/LogBase.h"
#include "core/strings/ConvertText.h"
#include "core/strings/XString.h"
#include "mime/entity/MimeMessage2.h"
#include "mime/header/MimeText.h"

using namespace mimetext;

// Success is judged by the size afterwards, so a copy that fell short returns false. A null
// pointer counts as length 0 and leaves an empty body.
static bool replaceBytes(DataBuffer& buffer, const void* bytes, unsigned int n) {
    if (!bytes) n = 0;
    buffer.copyData(bytes, n);
    return buffer.getSize() == n;
}

// The kept source has to go first: getMimeBodyForFile prefers it to m_body and would still hand
// out the old bytes.
bool MimeMessage2::setMimeBodyBinary2(const void* bytes, unsigned int n) {
    m_source.reset();
    return replaceBytes(m_body, bytes, n);
}

void MimeMessage2::takeMimeBody(DataBuffer& bytes) {
    m_source.reset();
    m_body.takeData(bytes);
}

void MimeMessage2::setSource(EntitySource::Ptr source) {
    m_source = std::move(source);
    forgetChanges();
}

bool MimeMessage2::setMimeBodyString_UnencodedX(const XString& text) { return setMimeBodyString(text.getUtf8Sb()); }

// The body is stored before the header fields, because whether it is 7-bit decides them. A charset
// or encoding that is already set stays. With neither set, "abc" gets "7bit" and no charset, while
// a text with "é" gets "utf-8" and "8bit".
bool MimeMessage2::setBodyFromText(const XString& text, const char* type, LogBase& log) {
    if (!setMimeBodyString_UnencodedX(text)) return false;
    const bool isPlain = is7bit(textOf(m_body));
    setContentType(type, true, log);
    if (!isPlain && !getCharsetCodePage()) setCharset("utf-8", log);
    if (m_encoding.getSize() == 0) setContentEncoding(isPlain ? "7bit" : "8bit", log);
    return true;
}

// ---- Charsets ----

bool MimeMessage2::convertBodyToUtf8(int codePage, LogBase& log) {
    // This is a view into m_body, so the result is built in a buffer of its own and swapped in at
    // the end.
    const Text body = textOf(m_body);
    // ASCII bytes are the same in UTF-8 as in a charset that extends ASCII, so such a body needs
    // no conversion. Code page 0 means that nothing is known, and the bytes stay as they are.
    if (codePage == 0 || codePage == kUtf8 || body.empty() || (extendsAscii(codePage) && is7bit(body))) return true;
    if (isWideCodePage(codePage)) {
        // Latin text in a wide code page has zero bytes between its letters. A 7-bit body without
        // one is taken for single-byte text and kept.
        if (is7bit(body) && !contains(body, '\0')) return true;  // mislabelled
        // The mark in the body outranks the label when both are wide, for instance when the label
        // names one byte order and the mark shows the other.
        if (const int marked = codePageByMark(body); isWideCodePage(marked)) codePage = marked;
    }
    DataBuffer utf8;
    if (codePage == kLatin1) {  // which gets another label where it is Windows-1252
        convertText(codePage, kUtf8, body.data(), sizeOf(body), utf8, &log);
    } else {
        convertAsMeant(codePage, body.data(), sizeOf(body), utf8, log);
    }
    // Checked before the swap, so a conversion that ran out of room leaves m_body as it was.
    if (utf8.isIncomplete()) return false;
    m_body.takeData(utf8);
    return true;
}

// ---- Transfer encodings ----

bool MimeMessage2::setMimeBodyBase64(const char* text, unsigned int length, const _zvCharset& charset, bool isText,
                                     LogBase& log) {
    m_source.reset();
    m_body.clear();
    if (!ContentCoding::decodeBase64ToDb(text, length, m_body)) return false;
    // Bytes that aren't text stay exactly as decoded; the charset matters only for text.
    return !isText || convertBodyToUtf8(charset.getCodePage(), log);
}

// The decoder takes a zero byte for the end.
static bool decodeAllQuotedPrintable(Text text, bool entityEscapes, DataBuffer& out) {
    ContentCoding coding;
    coding.m_entityEscapes = entityEscapes;
    for (;;) {
        // The text is decoded in runs between zero bytes, and the zero bytes are put back by hand.
        // "A\0B" decodes "A", appends 0 and decodes "B". Without a zero byte find gives npos, the
        // run is the whole text, and the size test below ends the loop. A zero byte at the very
        // end leaves an empty last run, which is skipped.
        const Text run = text.substr(0, text.find('\0'));
        if (!run.empty() && !coding.decodeQuotedPrintable(run.data(), sizeOf(run), out)) return false;
        if (run.size() == text.size()) return true;
        if (!out.appendChar(0)) return false;
        text.remove_prefix(run.size() + 1);
    }
}

// For these code pages actualCodePage keeps the label even if the bytes would also pass as UTF-8.
static bool isAlwaysBelieved(int codePage) {
    for (int believed : {932, 936, 949, 950, 28595, 51932, 51949, 52936, 54936}) {
        if (codePage == believed) return true;
    }
    return false;
}

// What quoted-printable text is really in.
static int actualCodePage(Text body, int labelled) {
    constexpr size_t kWhereHtmlNamesItsCharset = 8000;
    if (isWideCodePage(labelled)) return labelled;
    // A marked body gives 0, for which convertBodyToUtf8 changes nothing.
    if (body.size() > 2 && codePageByMark(body)) return 0;
    if (labelled == 0 || labelled == kUtf8 || isAlwaysBelieved(labelled) || is7bit(body)) return labelled;
    // Text in another charset can pass as UTF-8 by chance. So the label is overruled only if the
    // text also names utf-8 near its start, as an HTML meta tag does.
    if (isUtf8(body)) return contains(body.substr(0, kWhereHtmlNamesItsCharset), "utf-8") ? kUtf8 : labelled;
    // Latin-1 has control characters here, where Windows-1252 has mostly quotes, dashes and
    // letters: 0x93 is an opening quote there. One such byte is enough to read the whole body as
    // Windows-1252.
    const auto isOnlyIn1252 = [](unsigned char c) { return c >= 0x82 && c <= 0x9F; };
    return labelled == kLatin1 && std::any_of(body.begin(), body.end(), isOnlyIn1252) ? kWindows1252 : labelled;
}

// Decodes first and picks the charset afterwards, because actualCodePage has to look at the
// decoded bytes. When it reads Latin-1 as Windows-1252, `relabelled` tells the caller that the
// entity's label no longer fits; the label itself isn't changed here.
bool MimeMessage2::setMimeBodyQP(const char* text, unsigned int length, const _zvCharset& charset, bool isText,
                                 bool* relabelled, LogBase& log) {
    if (relabelled) *relabelled = false;
    m_source.reset();
    m_body.clear();
    const int labelled = charset.getCodePage();
    // Null text isn't a failure: it leaves the body empty. Entity escapes are handled only in text
    // whose charset isn't wide.
    if (text && !decodeAllQuotedPrintable(Text(text, length), isText && !isWideCodePage(labelled), m_body))
        return false;
    if (!isText) return true;
    const int codePage = actualCodePage(textOf(m_body), labelled);
    if (labelled == kLatin1 && codePage == kWindows1252) {
        if (log.m_verboseLogging) log.LogInfo("Has invalid iso-8859-1 bytes..");
        if (relabelled) *relabelled = true;
    }
    return convertBodyToUtf8(codePage, log);
}

bool MimeMessage2::setMimeBody8Bit_2(const void* data, unsigned int length, const _zvCharset& charset, bool isText,
                                     LogBase& log) {
    if (!setMimeBodyBinary2(data, length)) return false;
    const int codePage = charset.getCodePage();
    if (!isText || codePage == kUtf8) return true;
    const Text body = textOf(m_body);
    // With no charset named, valid UTF-8 stays, and other bytes are read as Latin-1, which has a
    // character for each byte value.
    if (codePage == 0) return isUtf8(body) || convertBodyToUtf8(kLatin1, log);
    if (extendsAscii(codePage) && isUtf8(body)) {
        DataBuffer utf8;
        // The label wins over bytes that look like UTF-8 if the whole body converts from it. C3 A9
        // labelled windows-1252 thus becomes the two characters "Ã©". If the conversion isn't
        // whole, the body stays as the UTF-8 it already is.
        if (!is7bit(body) && convertWhole(codePage, kUtf8, body, utf8)) m_body.takeData(utf8);
        return true;
    }
    return convertBodyToUtf8(codePage, log);
}

bool MimeMessage2::setMimeBodyString_Unencoded(const StringBuffer& text, const _zvCharset& charset, LogBase& log) {
    return setMimeBodyString(text) && convertBodyToUtf8(charset.getCodePage(), log);
}

// False when the text holds no data.
static bool uuDecode(Text text, DataBuffer& out) {
    StringBuffer lines;
    return append(lines, text) && Uu().uu_decode(lines, out) && !out.empty();
}

// Stores the body decoded, by the name of its encoding; names without a branch of their own are
// stored as they come. `sourceIsUtf8` matters only on that last path: 8-bit text was converted
// before it got here, and converting it by its label again would garble it.
bool MimeMessage2::setMimeBodyByEncoding(const char* encoding, const char* data, unsigned int length,
                                         const _zvCharset& charset, bool isText, bool sourceIsUtf8, bool* relabelled,
                                         LogBase& log) {
    if (relabelled) *relabelled = false;
    const Text name = textOf(encoding), text = data ? Text(data, length) : Text();
    if (equalsNoCase(name, "base64")) return setMimeBodyBase64(data, length, charset, isText, log);
    if (equalsNoCase(name, "quoted-printable")) return setMimeBodyQP(data, length, charset, isText, relabelled, log);
    // The body now holds decoded bytes, so its encoding is renamed to one that can carry them.
    // Text without uuencoded data falls through and is kept undecoded under its old encoding.
    if (DataBuffer bytes; equalsNoCase(name, "uuencode") && uuDecode(text, bytes)) {
        setContentEncoding("base64", log);
        return setMimeBody8Bit_2(bytes.getData2(), bytes.getSize(), charset, isText, log);
    }
    if (equalsNoCase(name, "binary") && hasType("message/rfc822")) setContentEncoding("8bit", log);
    // 7-bit text may still be ISO-2022 or UTF-7.
    return setMimeBody8Bit_2(data, length, charset, isText && !(sourceIsUtf8 && !is7bit(text)), log);
}

// Decodes only base64 and quoted-printable. Under another encoding, uuencode included, the text is
// taken as the body itself and just converted from its charset.
bool MimeMessage2::setMimeBodyByEncoding_Careful(const char* encoding, const StringBuffer& text,
                                                 const _zvCharset& charset, bool isText, LogBase& log) {
    if (!isOneOf(textOf(encoding), {"base64", "quoted-printable"}))
        return setMimeBodyString_Unencoded(text, charset, log);
    return setMimeBodyByEncoding(encoding, text.getString(), text.getSize(), charset, isText, false, nullptr, log);
}

// ---- Changing bodies ----

void MimeMessage2::convert8Bit(LogBase& log) {
    for (int i = 0; i < getNumParts(); i++) getPart(i)->convert8Bit(log);
    // An entity that names no encoding counts as raw only if its disposition is that of a form
    // field or an attachment.
    const bool isRaw = m_encoding.getSize() ? isOneOf(textOf(m_encoding), {"8bit", "binary"})
                                            : isOneOf(textOf(m_disposition), {"form-data", "attachment"});
    if (getNumParts() || !isRaw) return;
    constexpr size_t kSample = 4096;  // either encoding carries any byte
    const bool readsAsText = typeBeginsWith("text/") || m_filename.endsWithIgnoreCase(".txt") ||
                             m_filename.endsWithIgnoreCase(".xml") || m_filename.containsSubstringNoCase(".htm") ||
                             is7bit(textOf(m_body).substr(0, kSample));
    // A wrong guess costs size, not content: quoted-printable stays readable for text, and base64
    // is shorter for binary data.
    setContentEncoding(readsAsText ? "quoted-printable" : "base64", log);
}

void MimeMessage2::uuDecodeAttachment(LogBase& log) {
    DataBuffer bytes;
    // setMimeBodyByEncoding knows "uuencode" but not this name, so such a body is still undecoded
    // here. A body without data is left alone, with its encoding.
    if (!m_encoding.equalsIgnoreCase("X-UUencode") || !uuDecode(textOf(m_body), bytes)) return;
    takeMimeBody(bytes);
    setContentEncoding("base64", log);
}

void MimeMessage2::urlEncodeBody(const char* charsetName, LogBase& log) {
    DataBuffer bytes;
    StringBuffer encoded;
    // The bytes are escaped in the charset asked for, so "é" gives %E9 in Latin-1 and %C3%A9 in
    // UTF-8.
    if (!getMimeBody8Bit(bytes, codePageOf(textOf(charsetName)), log)) return;
    _zvUrlEncode::urlEncode(bytes, encoded);
    // The body is replaced only by a complete result; a shortened one is dropped.
    if (!encoded.isIncomplete()) setMimeBodyString(encoded);
}
