/*
 * Collects the links of a page in two passes: it copies the markup without comments and scripts,
 * then reads the base and the anchors from that copy. Each reference is decoded, checked for its
 * scheme, combined with the base and normalized, in this order, since an escaped colon or slash
 * would mislead the later steps.
 */
#include "http/spider/PageLinks.h"

#include "core/containers/ExtPtrArraySb.h"
#include "core/log/LogNull.h"
#include "core/strings/chars/CStrings.h"
#include "html/_zvHtml.h"
#include "html/_zvHtmlHelp.h"
#include "net/url/ZelvaneUrl.h"
#include "xml/XmlText.h"

namespace {

void copyMarkupThatCounts(const char* html, StringBuffer& out) {
    for (const char* p = html; p && *p;) {
        if (*p == '<' && strncmp(p, "<!--", 4) == 0) {
            // The search starts at p + 2 so that the short comment "<!-->" closes itself. Without
            // an end p becomes null, which ends the loop and drops the rest of the page.
            p = strstr(p + 2, "-->");
        } else if (*p == '<' && zvStrNICmp(p, "<script", 7) == 0 && strchr("> \t\r\n", p[7])) {
            p = stristr(p, "</script");
        } else {
            out.appendChar(isXmlSpace(*p) ? ' ' : *p);
            ++p;
        }
    }
}

// Decodes over its own input, then cuts the buffer to the length written: "a&amp;b" shrinks to the
// three characters "a&b".
void decodeReferences(StringBuffer& text) {
    char* const begin = text.pCharAt(0);
    text.rollback(static_cast<unsigned int>(xmlDecode(begin, text.getSize(), XmlReferences::kAll, begin) - begin));
    text.trim2();
}

bool staysOnTheWeb(const StringBuffer& reference) {
    const char* const text = reference.getString();
    // Only a colon before any slash, question mark or hash ends a scheme. So "mailto:x" is
    // refused, while "a/b:c" and an empty reference pass as relative ones.
    return text[strcspn(text, ":/?#")] != ':' || reference.beginsWithIgnoreCase("http://") ||
           reference.beginsWithIgnoreCase("https://");
}

}  // namespace

void findPageLinks(const char* html, const StringBuffer& pageUrl, ExtPtrArraySb& out) {
    StringBuffer markup, base(pageUrl), reference, url;
    copyMarkupThatCounts(html, markup);
    if (_zvHtmlHelp::getBase(markup, reference)) decodeReferences(reference);
    // A base with some other scheme is ignored, and the page's own URL stays the base.
    if (staysOnTheWeb(reference)) ZelvaneUrl::CombineUrl(pageUrl, reference, base);

    _zvHtml page;
    page.setHtml(markup);
    ExtPtrArraySb tags;
    tags.m_ownsObjects = true;
    page.getOpenTags("a", true, tags);
    for (int i = 0; i < tags.getSize(); ++i) {
        _zvHtmlHelp::getAttributeValue2(tags.strAt(i), "href", reference);
        decodeReferences(reference);
        if (reference.getSize() == 0 || !staysOnTheWeb(reference)) continue;
        ZelvaneUrl::CombineUrl(base, reference, url);
        ZelvaneUrl::normalizeUrl(url.getString(), url);
        out.appendString(url.getString());
    }
}
