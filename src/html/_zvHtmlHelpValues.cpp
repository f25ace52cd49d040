// What a document says about itself: title, meta values, base and refresh.
#include "core/buffers/DataBuffer.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/parse/ParseEngine.h"
#include "core/strings/XString.h"
#include "html/_zvHtmlHelp.h"

// ---- Title and base ----

void _zvHtmlHelp::getTitle(const StringBuffer& html, StringBuffer& title) {
    title.clear();
    const char* tag = stristr(html.getString(), "<title>");
    // Second try, for a title tag with attributes. This shorter opening also fits longer names, so
    // the exact tag goes first.
    if (!tag) tag = stristr(html.getString(), "<title");
    const char* const close = zvStrChr(tag, '>');
    const char* const end = stristr(close, "</title>");
    // The character at close isn't part of the title. With close at 6 and end at 9, two characters
    // are copied, from 7 on.
    if (end) title.appendN(close + 1, static_cast<unsigned int>(end - close - 1));
}

void _zvHtmlHelp::GetTitleX(const XString& html, XString& title) {
    StringBuffer text;
    getTitle(html.getUtf8Sb(), text);
    text.trim2();
    title.takeFromUtf8Sb(text);
}

bool _zvHtmlHelp::getBase(const StringBuffer& html, StringBuffer& href) {
    static constexpr char kStart[] = "<base";
    StringBuffer tag;
    // The index sizeof kStart - 1 is 5, as sizeof counts the zero too. That is the character
    // behind the name, an f in basefont.
    const char* start = stristr(html.getString(), kStart);
    while (start && !strchr(" \t\r\n", start[sizeof kStart - 1])) start = stristr(start + 1, kStart);  // basefont
    if (start) cleanHtmlTag(start, tag, nullptr);
    // Also runs when no base tag was found: tag is empty then, and href is cleared rather than
    // left with an old value.
    getAttributeValue(tag.getString(), "href", href);
    return href.getSize() > 0;
}

void _zvHtmlHelp::removeBaseTag(StringBuffer& html) {
    static constexpr char kStart[] = "<base";
    ParseEngine engine(html.getString());
    StringBuffer kept, tag;
    while (engine.seekAndCopy(kStart, kept)) {
        if (!strchr(" \t\r\n/>", *engine.current())) continue;  // basefont
        // seekAndCopy has copied the opening as well, so its five characters are taken back. For
        // basefont they stay.
        kept.shorten(sizeof kStart - 1);
        tag.weakClear();
        engine.captureToEndOfHtmlTag('>', tag);
        engine.consumeOneChar();
    }
    // A position of 0 means that nothing was met. Only a complete copy replaces html, so the page
    // stays whole when memory is short.
    if (engine.position() > 0 && kept.append(engine.current()) && !kept.isIncomplete()) html.takeSb(kept);
}

// ---- Meta tags ----

bool _zvHtmlHelp::nextMetaTag(ParseEngine& engine, unsigned int& start, StringBuffer& cleanTag) {
    if (!engine.seek("<meta")) return false;
    // The tag lies between start and the engine's position after the call. removeCharsetMetaTag
    // cuts it out by these two, and the next call goes on from there.
    start = engine.position();
    StringBuffer tag;
    engine.captureToEndOfHtmlTag('>', tag);
    engine.consumeOneChar();
    // The captured text lacks the end of the tag, which cleanHtmlTag looks for. A failure here
    // ends the callers' loops as if no tag were left.
    if (!tag.appendChar('>')) return false;
    cleanTag.weakClear();
    cleanHtmlTag(tag.getString(), cleanTag, nullptr);
    return true;
}

// content serves twice, first for the attribute that is compared and then for the answer. It is
// empty whenever the result is false.
bool _zvHtmlHelp::getContent(const StringBuffer& cleanTag, const char* attribute, const char* name,
                             StringBuffer& content) {
    getAttributeValue(cleanTag.getString(), attribute, content);
    if (content.equalsIgnoreCase(name))
        getAttributeValue(cleanTag.getString(), "content", content);
    else
        content.clear();
    return content.getSize() > 0;
}

// True means that start was found, even if nothing stands behind it.
bool _zvHtmlHelp::getParameter(const StringBuffer& content, const char* start, StringBuffer& value) {
    value.clear();
    const char* found = stristr(content.getString(), start);
    if (!found) return false;
    found += strlen(start);
    const char* end = nullptr;
    // The kinds of end are tried in this order over all the rest, whichever comes first in the
    // text. From URL=a b;c the value is "a b", since the semicolon goes before the blank.
    for (const char* ends = "\"; "; !end; ++ends) end = strchr(found, *ends);  // at last the zero byte
    value.appendN(found, static_cast<unsigned int>(end - found));
    return true;
}

void _zvHtmlHelp::getMeta2(const char* html, const char* name, StringBuffer& value) {
    ParseEngine engine(html);
    StringBuffer tag;
    value.clear();
    // A tag with the right name but no content doesn't end the search. If no tag fits, getContent
    // has left value empty.
    for (unsigned int start; nextMetaTag(engine, start, tag);)
        if (getContent(tag, "NAME", name, value) || getContent(tag, "HTTP-EQUIV", name, value)) return;
}

void _zvHtmlHelp::getMeta(const StringBuffer& html, const char* name, StringBuffer& value) {
    getMeta2(html.getString(), name, value);
}

static void getMetaX(const XString& html, const char* name, XString& value) {
    StringBuffer text;
    _zvHtmlHelp::getMeta2(html.getUtf8(), name, text);
    value.takeFromUtf8Sb(text);
}

void _zvHtmlHelp::GetDescriptionX(const XString& html, XString& value) { getMetaX(html, "description", value); }
void _zvHtmlHelp::GetKeywordsX(const XString& html, XString& value) { getMetaX(html, "keywords", value); }

// The first refresh tag that has content decides. If that is just 5, without a URL, the answer is
// false and later tags aren't read. Without such a tag url isn't touched.
bool _zvHtmlHelp::findRefresh(ParseEngine& engine, StringBuffer& url) {
    StringBuffer tag, content;
    for (unsigned int start; nextMetaTag(engine, start, tag);)
        if (getContent(tag, "HTTP-EQUIV", "refresh", content)) return getParameter(content, "URL=", url);
    return false;
}

bool _zvHtmlHelp::getRefresh(const DataBuffer& html, StringBuffer& url) {
    ParseEngine engine(html);
    return findRefresh(engine, url);
}

bool _zvHtmlHelp::GetMetaRefreshUrl(const XString& html, XString& url) {
    ParseEngine engine(html.getUtf8());
    StringBuffer text;
    const bool found = findRefresh(engine, text);
    // The text is handed over before found is looked at, so that url doesn't keep an old value
    // when there is no refresh.
    return url.takeFromUtf8Sb(text) && found;
}
