/*
 * Edits and searches the HTML in m_html as plain text, without building elements from it. Edits
 * either shrink a buffer in place, as decode and removeComments do, or build a new text that
 * replaces the document once it is whole. The link searches append what they find, duplicates
 * included. getHrefsNoChopping takes its tags from getOpenTags, which may change the document, so
 * these two aren't const as the other searches are.
 */
#include "html/_zvHtml.h"

#include <algorithm>
#include <initializer_list>

#include "core/containers/ExtPtrArraySb.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/parse/ParseEngine.h"
#include "html/_zvHtmlHelp.h"
#include "xml/XmlText.h"

// The copy is made before m_html is touched, so a failure leaves the document as it was. A
// negative size counts as 0.
bool _zvHtml::setHtmlN(const char* html, int size) {
    StringBuffer copy;
    if (!copy.appendN(html, static_cast<unsigned int>(std::max(size, 0)))) return false;
    m_html.takeSb(copy);
    return true;
}

// ---- Decoding ----

static bool isDigit(char c) { return c >= '0' && c <= '9'; }
static bool isHexDigit(char c) { return isDigit(c) || ((c | 0x20) >= 'a' && (c | 0x20) <= 'f'); }

// Answers the end of the encoded byte at p; null when there is none.
static const char* readEncodedByte(const char* p, char& byte) {
    if (p[0] == '%' && p[1] >= '0' && p[1] <= '7' && isHexDigit(p[2])) {
        byte = static_cast<char>(zv_valHexN(p + 1, 2));
        return p + 3;
    }
    // The "x" of a hexadecimal reference is no digit, so such a reference stays as it is. The
    // semicolon at the end may be missing.
    if (p[0] != '&' || p[1] != '#' || !isDigit(p[2])) return nullptr;
    unsigned int value = 0;
    for (p += 2; isDigit(*p); ++p) value = value * 10 + static_cast<unsigned int>(*p - '0');
    byte = static_cast<char>(value);
    return *p == ';' ? p + 1 : p;
}

// Works in place: an encoded byte takes at least three characters, so `to` can't overtake p. There
// is one pass only, so "%2541" becomes "%41" and isn't decoded again.
static void decode(StringBuffer& text, const char* keptEncoded) {
    char* to = text.pCharAt(0);
    for (const char* p = to; *p;) {
        char byte = 0;
        const char* const end = readEncodedByte(p, byte);
        // The test of byte comes first because strchr would find a zero byte at the end of
        // keptEncoded, and it would be kept instead of dropped.
        if (!end || (byte && strchr(keptEncoded, byte))) {
            *to++ = *p++;
            continue;
        }
        if (byte) *to++ = byte;
        p = end;
    }
    text.rollback(static_cast<unsigned int>(to - text.getString()));
}

void _zvHtml::hexDecodeString(StringBuffer& text) { decode(text, ""); }

// ---- Changing it ----

void _zvHtml::removeComments() {
    char* to = m_html.pCharAt(0);
    for (const char* p = to; p;) {
        const char* const start = strstr(p, "<!");
        const size_t n = start ? static_cast<size_t>(start - p) : strlen(p);
        memmove(to, p, n);
        to += n;
        // A comment that contains a ">" ends there, and what follows stays as text. Without a ">"
        // the whole rest of the document goes.
        p = start ? strchr(start, '>') : nullptr;
        if (p) ++p;
    }
    m_html.rollback(static_cast<unsigned int>(to - m_html.getString()));
}

void _zvHtml::unSpam() {
    removeComments();
    ParseEngine engine(m_html.getString());
    StringBuffer out, inside;
    while (engine.seekAndCopy("<a ", out)) {
        inside.weakClear();
        engine.captureToNextChar('>', inside);
        if (inside.isIncomplete()) return;
        decode(inside, "\"'<>");  // these would turn a value into markup
        out.append(inside);
    }
    if (out.getSize() > 0 && out.append(engine.current()) && !out.isIncomplete()) m_html.takeSb(out);
}

void _zvHtml::replaceDelimited(const char* name, const char* replacement, bool dropMarkers) {
    StringBuffer opening, closing, out;
    opening.append3("<!--", name, " -->");
    closing.append3("<!--/", name, " -->");
    const char* const html = m_html.getString();
    const char* begin = strstr(html, opening.getString());
    // The closing marker is searched only behind the opening one, and only the first pair is
    // replaced. When either is missing, nothing changes.
    const char* end = begin ? strstr(begin + opening.getSize(), closing.getString()) : nullptr;
    if (!end) return;
    // Markers that stay let the same part be replaced again later.
    if (dropMarkers)
        end += closing.getSize();
    else
        begin += opening.getSize();
    if (out.appendN(html, static_cast<unsigned int>(begin - html)) && out.append2(replacement, end)) m_html.takeSb(out);
}

void _zvHtml::replaceCommentDelimited(const char* name, const char* replacement) {
    replaceDelimited(name, replacement, false);
}

void _zvHtml::deleteCommentDelimited(const char* name) { replaceDelimited(name, "", true); }

// ---- Links ----

// Replaces `out` by the text up to one of `ends`, from behind an "@" if there is one, and cut at one of `cuts`.
static void takeAddress(const char* p, const char* ends, const char* cuts, StringBuffer& out) {
    out.weakClear();
    out.appendN(p, static_cast<unsigned int>(strcspn(p, ends)));
    // What stands before the "@" goes before the cut is made, or a "+" in a user name would cut
    // off the host.
    out.trimBefore('@', true);
    out.chopAt(static_cast<unsigned int>(strcspn(out.getString(), cuts)));
}

void _zvHtml::getHyperlinkUrls2(ExtPtrArraySb& out) const {
    StringBuffer lower(m_html), host;
    xmlToLower(lower.pCharAt(0), lower.getSize());
    for (const char* scheme : {"http://", "https://"}) {
        for (const char* p = lower.getString(); (p = strstr(p, scheme));) {
            const bool isQuoted = p != lower.getString() && p[-1] == '"';
            p += strlen(scheme);
            if (isQuoted) {
                takeAddress(p, "\">/\\?#", "+&%)", host);  // an "@" behind the host doesn't name a user
            } else {
                host.weakClear();
                host.appendN(p, static_cast<unsigned int>(strcspn(p, "\"'><) \t\n\r,;/+]")));
            }
            hexDecodeString(host);
            // Hosts without a dot, such as "localhost", are left out.
            if (host.containsChar('.') && host.prepend(scheme)) out.appendString(host.getString());
        }
    }
}

void _zvHtml::getHrefs(ExtPtrArraySb& out) const {
    static constexpr char kStart[] = "href=\"";
    StringBuffer value;
    // Looks for the bytes anywhere, so the href of a link tag counts, and so does the end of a
    // data-href. A value in single quotes, or a blank before the "=", isn't found.
    for (const char* p = m_html.getString(); (p = stristr(p, kStart));) {
        takeAddress(p += strlen(kStart), "\">", "?&+%\\", value);
        if (value.getSize() > 0) out.appendString(value.getString());
    }
}

void _zvHtml::getOpenTags(const char* tagName, bool clean, ExtPtrArray& out) {
    StringBuffer start;
    // The blank keeps a search for "a" from finding "abbr", and it leaves out tags without
    // attributes.
    start.append3("<", tagName, " ");
    StringBuffer upper(start);
    start.toLowerCase();
    upper.toUpperCase();
    m_html.replaceAllOccurances(upper.getString(), start.getString());

    ParseEngine engine(m_html.getString());
    StringBuffer tag, cleaned;
    while (engine.seek(start.getString())) {
        tag.weakClear();
        cleaned.weakClear();
        engine.captureToEndOfHtmlTag('>', tag);
        if (clean) _zvHtmlHelp::cleanHtmlTag(tag.getString(), cleaned, nullptr);
        StringBuffer* const item = StringBuffer::createNewSB(clean ? cleaned : tag);
        if (item && out.appendPtr(item)) continue;
        // The list didn't take the item, so it has to be deleted here. The tags found before it
        // stay in `out`.
        StringBuffer::deleteSb(item);
        return;
    }
}

void _zvHtml::getHrefsNoChopping(ExtPtrArraySb& out) {
    ExtPtrArray tags;
    tags.m_ownsObjects = true;
    // Cleaned tags have quoted values, which getAttributeValue needs, so targets written without
    // quotes are found too.
    getOpenTags("a", true, tags);
    StringBuffer href;
    for (int i = 0; i < tags.getSize(); ++i) {
        _zvHtmlHelp::getAttributeValue(static_cast<StringBuffer*>(tags.elementAt(i))->getString(), "href", href);
        if (href.getSize() > 0) out.appendString(href.getString());
    }
}
