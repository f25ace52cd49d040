/*
 * Escapes and decodes XML and HTML text, writes simple elements and puts links around URLs. The
 * encoders and the linking methods build their result in a second buffer and take it over at the
 * end, so a failed append leaves the text as it was. That buffer gets the secure setting of the
 * text first, since it holds the same content. The appending methods write straight into the
 * string, so a failure there can leave part of an element behind.
 */
#include "core/containers/ExtPtrArray.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/chars/HexDigit.h"
#include "core/strings/chars/HtmlEntities.h"
#include "core/strings/chars/Utf8Char.h"
#include "core/strings/chars/Windows1252.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/StringPair.h"

namespace {

// Quotes matter only inside attribute values, where a bare one would end the value; text between
// tags can keep them.
enum class Quotes { kPlain, kEscaped };

bool needsEntity(char c, Quotes quotes) {
    if (c == '<' || c == '>' || c == '&') return true;
    return quotes == Quotes::kEscaped && (c == '"' || c == '\'');
}

// The default stands for the apostrophe, so this may be called only for the five characters that
// needsEntity knows.
const char* predefinedEntity(char c) {
    switch (c) {
        case '<':
            return "&lt;";
        case '>':
            return "&gt;";
        case '&':
            return "&amp;";
        case '"':
            return "&quot;";
        default:
            return "&apos;";
    }
}

// Appends at most n bytes, up to the first zero byte, with entities for the characters that need them.
bool appendEscaped(StringBuffer& out, const char* p, size_t n, Quotes quotes) {
    // Null counts as an empty text, not as a failure.
    if (!p) return true;
    const char* end = p + strnlen(p, n);
    while (p != end) {
        // A run of ordinary characters is copied in one step, then one entity follows: "a<b" is
        // appended as "a", "&lt;" and "b".
        const char* next = p;
        while (next != end && !needsEntity(*next, quotes)) ++next;
        if (!out.appendN(p, static_cast<unsigned int>(next - p))) return false;
        if (next == end) return true;
        if (!out.append(predefinedEntity(*next))) return false;
        p = next + 1;
    }
    return true;
}

bool appendEscaped(StringBuffer& out, const char* text, Quotes quotes) {
    return appendEscaped(out, text, SIZE_MAX, quotes);
}

// "]]>" would end the section, so it goes half into one and half into the next.
bool appendCdata(StringBuffer& out, const char* text) {
    if (!out.append("<![CDATA[")) return false;
    while (const char* end = strstr(text, "]]>")) {
        // The split falls after "]]", so "a]]>b" puts "a]]" into the first section and ">b" into
        // the second, and neither contains the closing mark.
        if (!out.appendN(text, static_cast<unsigned int>(end + 2 - text)) || !out.append("]]><![CDATA[")) return false;
        text = end + 2;
    }
    return out.append2(text, "]]>");
}

// Only the values are escaped. The tag and the keys go out as they are, so the caller must pass
// valid names. A null list means no attributes.
bool appendOpenTag(StringBuffer& out, const char* tag, const ExtPtrArray* attrs) {
    if (!out.append2("<", tag)) return false;
    for (int i = 0; attrs && i < attrs->getSize(); ++i) {
        auto* attr = static_cast<const StringPair*>(attrs->elementAt(i));
        if (!attr) continue;
        if (!out.append3(" ", attr->getKey(), "=\"")) return false;
        if (!appendEscaped(out, attr->getValue(), Quotes::kEscaped) || !out.appendChar('"')) return false;
    }
    return out.appendChar('>');
}

// ---- The full decoders ----

// A Windows-1252 character, as that byte or in UTF-8.
void appendCharacter(StringBuffer& out, unsigned char byte, bool toUtf8) {
    // Below 0x80 the byte and its UTF-8 form are the same, so only the upper half needs
    // converting.
    if (toUtf8 && byte >= 0x80) {
        appendUtf8Char(out, windows1252ToUnicode(byte));
    } else {
        out.appendUChar(byte);
    }
}

// Decodes the named entities in one pass. The "&" of an "&amp;" may begin a further one, but for "&quot;", "&apos;" and
// "&amp;" itself.
bool decodeNamed(const StringBuffer& text, bool toUtf8, StringBuffer& out) {
    const char* p = text.getString();
    const char* end = p + text.getSize();
    // The room is asked for once, up front; the results of the appends inside the loop aren't
    // looked at.
    if (!out.expectNumBytes(text.getSize())) return false;  // no character is longer than its entity
    while (const char* next = static_cast<const char*>(memchr(p, '&', end - p))) {
        out.appendN(p, static_cast<unsigned int>(next - p));
        p = next + 1;
        int byte = htmlEntityByte(p);
        // No entity begins here, so the "&" is ordinary text and the search goes on right behind
        // it.
        if (byte < 0) {
            out.appendChar('&');
            continue;
        }
        // This relies on htmlEntityByte accepting only names that are closed by ";", because the
        // result of the search is used unchecked.
        p = strchr(p, ';') + 1;
        // "&amp;lt;" becomes "<" at once. "&amp;quot;" becomes "&quot;" and stays so, because only
        // the "&" is written and the reading goes on behind the first ";".
        if (byte == '&') {
            int second = htmlEntityByte(p);
            if (second >= 0 && second != '&' && second != '"' && second != '\'') {
                byte = second;
                p = strchr(p, ';') + 1;
            }
        }
        appendCharacter(out, static_cast<unsigned char>(byte), toUtf8);
    }
    return out.appendN(p, static_cast<unsigned int>(end - p));
}

// A numeric reference: its digits, and where it ends.
struct Reference {
    // Held at one above the highest code point once it gets too large.
    unsigned int value = 0;
    // Leading zeros count too, so "0041" has four digits.
    unsigned int digits = 0;
    const char* end = nullptr;
    bool closed = false;  // by a ";", which isn't required
};

Reference readReference(const char* digits, bool hex) {
    // The cap keeps a long row of digits from overflowing: even sixteen times this value plus 15
    // fits into 32 bits. A capped value passes neither test in decodeNumeric, so such a reference
    // stays as text.
    constexpr unsigned int kTooLarge = 0x10FFFF + 1;
    Reference ref;
    const char* p = digits;
    for (; *p; ++p) {
        int digit = hexDigitValue(*p);
        // Decimal digits go through the hexadecimal table as well, hence the second test. With no
        // digit at all the value stays 0, which no caller decodes.
        if (digit < 0 || (!hex && digit > 9)) break;
        ref.value = ref.value * (hex ? 16 : 10) + static_cast<unsigned int>(digit);
        if (ref.value > kTooLarge) ref.value = kTooLarge;
    }
    ref.digits = static_cast<unsigned int>(p - digits);
    ref.closed = *p == ';';
    ref.end = p + (ref.closed ? 1 : 0);
    return ref;
}

bool isSurrogate(unsigned int code) { return code >= 0xD800 && code <= 0xDFFF; }

// Decodes references to the bytes of Windows-1252, and to UTF-8 also hexadecimal ones of four digits, but for the
// halves of surrogate pairs.
bool decodeNumeric(const StringBuffer& text, bool hex, bool toUtf8, StringBuffer& out) {
    const char* p = text.getString();
    const char* end = p + text.getSize();
    if (!out.expectNumBytes(text.getSize())) return false;
    const char* prefix = hex ? "&#x" : "&#";
    const unsigned int highest = hex ? 255 : 254;
    while (const char* next = strstr(p, prefix)) {
        out.appendN(p, static_cast<unsigned int>(next - p));
        Reference ref = readReference(next + strlen(prefix), hex);
        p = ref.end;
        // Small numbers are taken as Windows-1252 bytes, not as code points: "&#128;" is the euro
        // sign, in UTF-8 the bytes E2 82 AC.
        if (ref.value >= 1 && ref.value <= highest) {
            appendCharacter(out, static_cast<unsigned char>(ref.value), toUtf8);
        } else if (toUtf8 && hex && ref.value > highest && ref.digits == 4 && ref.closed && !isSurrogate(ref.value)) {
            // "&#x20AC;" gets here. Without its ";" or with a fifth digit it would stay as text.
            appendUtf8Char(out, ref.value);
        } else {
            // Only the "&" is copied and the search resumes behind it; the rest of the reference
            // follows as ordinary text.
            out.appendChar('&');
            p = next + 1;
        }
    }
    // The search with strstr ends at a zero byte, so whatever lies behind one is copied here
    // undecoded.
    return out.appendN(p, static_cast<unsigned int>(end - p));
}

// Works in steps: named entities, the "&amp;" left over from them, then hexadecimal and decimal
// references. Each finished step is stored in the text, so if a later one fails, the text keeps
// the result of those before it.
void decodeEntities(StringBuffer& text, bool toUtf8) {
    if (!text.containsChar('&')) return;
    StringBuffer work;
    work.setSecureBuf(text.getSecureBuf());
    if (!decodeNamed(text, toUtf8, work)) return;
    text.takeSb(work);
    // Turns what decodeNamed left of "&amp;amp;", which is "&amp;", into a plain "&".
    text.replaceAllWithUchar("&amp;", '&');
    for (int pass = 0; pass < 2; ++pass) {
        // Hexadecimal comes first, so its result can complete a decimal reference: "&#x26;#65;"
        // becomes "&#65;" and then "A".
        bool hex = pass == 0;
        if (!text.containsSubstring("&#")) return;
        // decodeNumeric only appends, so this counts on takeSb having left the work buffer empty.
        if (!decodeNumeric(text, hex, toUtf8, work)) return;
        text.takeSb(work);
    }
}

// ---- Links ----

bool startsUrl(const char* p) {
    // Setting the bit 0x20 turns 'H' (0x48) into 'h' (0x68) and no other character into it, so the
    // two longer comparisons run only at that letter.
    return (*p | 0x20) == 'h' && (zvStrNICmp(p, "http://", 7) == 0 || zvStrNICmp(p, "https://", 8) == 0);
}

// A "<" before a blank or a digit, as in "a < b", is text. The next character is read in any case,
// so p must lie before the terminating zero.
bool startsTag(const char* p) {
    char c = p[1];
    return *p == '<' && ((c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '/' || c == '!');
}

bool appendLink(StringBuffer& out, const char* p, size_t n) {
    StringBuffer url;
    if (!url.appendN(p, static_cast<unsigned int>(n))) return false;
    // A quote within the URL would end the href attribute; the visible text keeps it.
    StringBuffer attribute(url);
    attribute.replaceAllOccurances("\"", "&quot;");
    return out.append3("<a href=\"", attribute.getString(), "\">") && out.append2(url.getString(), "</a>");
}

// Appends HTML with a link around each URL of its text. Tags stay as they are: the URLs in their attributes are no
// text.
bool appendLinked(StringBuffer& out, const char* p, const char* end) {
    // Everything from here to p is still unwritten. It goes out in one piece before the next link
    // or at the end.
    const char* copied = p;
    bool moreTags = true;
    while (p != end) {
        if (moreTags && startsTag(p)) {
            auto* tagEnd = static_cast<const char*>(memchr(p, '>', end - p));
            // If no ">" follows this tag, none follows a later one either. Remembering that avoids
            // a search to the end at every further "<".
            moreTags = tagEnd != nullptr;
            p = tagEnd ? tagEnd + 1 : p + 1;
        } else if (startsUrl(p)) {
            // The search doesn't know the end of the range, so that must be a "<" or the end of
            // the text, as both callers see to. A full stop right behind the URL is taken as part
            // of it.
            size_t n = strcspn(p, " \t\r\n<>()[]{}");
            if (!out.appendN(copied, static_cast<unsigned int>(p - copied)) || !appendLink(out, p, n)) return false;
            copied = p += n;
        } else {
            ++p;
        }
    }
    return out.appendN(copied, static_cast<unsigned int>(end - copied));
}

}  // namespace

// ---- Escaping in place ----

unsigned int StringBuffer::encodeXMLSpecial() {
    // The answer is the number of replacements. 0 also stands for a failure, and then the text is
    // unchanged.
    unsigned int count = 0;
    StringBuffer out;
    out.m_secure = m_secure;
    const char* copied = m_text;
    for (const char* p = m_text; (p = strpbrk(p, "<>&")); ++p) {
        // Keeps text that is already escaped from being escaped twice: in "a &lt; b & c" only the
        // second "&" is replaced.
        if (*p == '&' && isWrittenEntity(p + 1)) continue;
        if (!out.appendBytes(copied, p - copied) || !out.append(predefinedEntity(*p))) return 0;
        copied = p + 1;
        ++count;
    }
    if (count == 0 || !out.appendBytes(copied, m_text + m_length - copied)) return 0;
    takeSb(out);
    return count;
}

void StringBuffer::encodeAllXmlSpecial() {
    StringBuffer out;
    out.m_secure = m_secure;
    for (unsigned int i = 0; i < m_length; ++i) {
        // Each byte is looked up by itself, so a character of several bytes is seen as several
        // separate ones.
        const char* name = htmlEntityName(static_cast<unsigned char>(m_text[i]));
        const bool ok = name ? out.append3("&", name, ";") : out.appendChar(m_text[i]);
        if (!ok) return;
    }
    takeSb(out);
}

// Unlike encodeXMLSpecial, this escapes the "&" of entities too: "&lt;" becomes "&amp;lt;". A
// start at or behind the end is a success with nothing to do.
bool StringBuffer::encodePreDefinedXmlEntities(unsigned int start) {
    if (start >= m_length || !strpbrk(m_text + start, "<>&")) return true;
    StringBuffer out;
    out.m_secure = m_secure;
    if (!out.appendBytes(m_text, start) || !appendEscaped(out, m_text + start, Quotes::kPlain)) return false;
    // appendEscaped stops at the first zero byte, so whatever lies from there on is added
    // unchanged.
    const char* rest = m_text + start + strlen(m_text + start);
    if (!out.appendBytes(rest, m_text + m_length - rest)) return false;
    takeSb(out);
    return true;
}

unsigned int StringBuffer::replaceXMLSpecial() {
    // Counted beforehand, because the escaping turns each ">" into an entity.
    const unsigned int count = countCharOccurances('>');
    encodePreDefinedXmlEntities(0);
    return count;
}

unsigned int StringBuffer::replaceHTMLSpecial() {
    // The quotes must come second, or the "&" of their "&quot;" would be escaped in its turn.
    replaceXMLSpecial();
    return replaceAllOccurances("\"", "&quot;");
}

// ---- Decoding in place ----

unsigned int StringBuffer::decodeXMLSpecial() {
    if (!containsChar('&')) return 0;
    unsigned int count = replaceAllWithUchar("&lt;", '<');
    count += replaceAllWithUchar("&gt;", '>');
    // "&amp;" must come last: "&amp;lt;" is to become "&lt;", not "<".
    return count + replaceAllWithUchar("&amp;", '&');
}

// Works within its own storage: a character is shorter than its entity, so the writing position
// never overtakes the reading one. Each entity is decoded once, and "&amp;lt;" gives "&lt;".
unsigned int StringBuffer::decodePreDefinedXmlEntities(unsigned int start) {
    if (start >= m_length) return 0;
    auto* to = static_cast<char*>(memchr(m_text + start, '&', m_length - start));
    if (!to) return 0;
    unsigned int count = 0;
    const char* end = m_text + m_length;
    for (const char* p = to; p != end;) {
        int byte = *p == '&' ? htmlEntityByte(p + 1) : -1;
        // Other entities, such as "&eacute;", are known to the lookup but stay as they are.
        if (byte >= 0 && needsEntity(static_cast<char>(byte), Quotes::kEscaped)) {
            p = strchr(p, ';') + 1;
            *to++ = static_cast<char>(byte);
            ++count;
        } else {
            *to++ = *p++;
        }
    }
    *to = 0;
    m_length = offsetOf(to);
    return count;
}

void StringBuffer::decodeAllXmlSpecialIso() { decodeEntities(*this, false); }

void StringBuffer::decodeAllXmlSpecialUtf8() { decodeEntities(*this, true); }

// ---- Appending XML ----

bool StringBuffer::appendAndXmlEntityEncode(const char* s, unsigned int n) {
    // Here 0 means up to the zero byte, while in appendXmlNoCdataN it means nothing at all.
    return appendEscaped(*this, s, n != 0 ? n : SIZE_MAX, Quotes::kPlain);
}

void StringBuffer::appendXml(const char* text) {
    if (!text) return;
    // Text with line feeds or tabs goes into a CDATA section, other text gets entities.
    if (strpbrk(text, "\n\t")) {
        appendCdata(*this, text);
    } else {
        appendEscaped(*this, text, Quotes::kEscaped);
    }
}

bool StringBuffer::appendXmlNoCdata(const char* text) {
    // An empty or null text answers false although nothing failed.
    return text && *text && appendEscaped(*this, text, Quotes::kEscaped);
}

void StringBuffer::appendXmlNoCdataN(const char* text, unsigned int n) {
    appendEscaped(*this, text, n, Quotes::kEscaped);
}

bool StringBuffer::appendXml(const char* tag, const ExtPtrArray& attrs, const char* content) {
    if (!appendOpenTag(*this, tag, &attrs)) return false;
    appendXml(content);
    return appendXmlCloseTag(tag);
}

bool StringBuffer::appendXmlOpenTag(const char* tag, const ExtPtrArray* attrs) {
    return appendOpenTag(*this, tag, attrs) && appendChar('\n');
}

bool StringBuffer::appendXmlCloseTag(const char* tag) { return append3("</", tag, ">\n"); }

bool StringBuffer::simpleXml(const char* tag, const char* content, int n, const char** names, const char** values) {
    if (!append2("<", tag)) return false;
    for (int i = 0; i < n; ++i) {
        if (!names[i]) continue;
        // Values may come escaped already.
        StringBuffer value(values[i]);
        value.m_secure = m_secure;
        // encodeXMLSpecial leaves written entities alone, where appendEscaped would escape their
        // "&" again.
        value.encodeXMLSpecial();
        value.replaceAllOccurances("\"", "&quot;");
        if (!append3(" ", names[i], "=\"") || !append2(value.m_text, "\"")) return false;
    }
    if (!content || !*content) return append(" />");
    StringBuffer escaped(content);
    escaped.m_secure = m_secure;
    escaped.encodeXMLSpecial();
    return appendChar('>') && append(escaped) && append3("</", tag, ">");
}

// ---- Links ----

void StringBuffer::autoLinkUrls() {
    StringBuffer out;
    out.m_secure = m_secure;
    const char* end = m_text + m_length;
    // What precedes the body, such as scripts and the title, is copied untouched. Without a body
    // tag the whole text is searched.
    const char* p = stristr(m_text, "<body");
    if (!p) p = m_text;
    if (!out.appendBytes(m_text, p - m_text)) return;
    while (p != end) {
        const char* anchor = stristr(p, "<a");
        if (!appendLinked(out, p, anchor ? anchor : end)) return;
        if (!anchor) break;
        p = stristr(anchor, "</a");
        // An existing link is copied as it is, so that no link ends up inside another. If it is
        // never closed, that holds for the whole rest.
        if (!p) p = end;
        if (!out.appendBytes(anchor, p - anchor)) return;
    }
    takeSb(out);
}

// Changes the segment, not this object. It doesn't look for existing links, so a URL that is the
// text of one gets a second link.
void StringBuffer::autoLinkUrls2(StringBuffer& segment) {
    StringBuffer out;
    out.m_secure = segment.m_secure;
    if (appendLinked(out, segment.m_text, segment.m_text + segment.m_length)) segment.takeSb(out);
}
