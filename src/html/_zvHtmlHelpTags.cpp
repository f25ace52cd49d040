/*
 * Works on HTML as plain text, without a tree: it reads attribute values, strips tags, rewrites a
 * tag in a regular form and gives a page its html, head and body tags. The attribute readers want
 * name, equals sign and quote side by side. That is how cleanHtmlTag writes them, so a tag is
 * cleaned before its values are read. The skeleton methods look up their place anew for each
 * insertion, because inserting shifts what stands behind it.
 */
#include <initializer_list>

#include "core/log/LogBase.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/parse/ParseEngine.h"
#include "html/_zvHtmlHelp.h"
#include "html/HtmlTag.h"

static constexpr char kBlanks[] = " \t\r\n";

// ---- Attributes ----

static void getQuotedValue(const char* tagText, const char* before, const char* name, StringBuffer& value) {
    value.clear();
    // The kind of quote goes before the place: in x='1' x="2" the value of x is 2.
    for (char quote : {'"', '\''}) {
        StringBuffer opening(before);
        opening.append(name);
        opening.appendChar2('=', quote);
        const char* found = stristr(tagText, opening.getString());
        if (!found) continue;
        const char* start = found + opening.getSize();
        const char* end = strchr(start, quote);
        // Without a closing quote the value stays empty, and the other kind of quote isn't tried
        // any more.
        if (end) value.appendN(start, static_cast<unsigned int>(end - start));
        value.trim2();
        return;
    }
}

void _zvHtmlHelp::getAttributeValue(const char* tagText, const char* name, StringBuffer& value) {
    getQuotedValue(tagText, "", name, value);
    value.replaceCharAnsi('\\', '/');
}

// The space in front keeps out longer names that end alike, so src isn't found in data-src="a".
// cleanHtmlTag writes that space before each name. Backslashes stay as they are here.
void _zvHtmlHelp::getAttributeValue2(const char* tagText, const char* name, StringBuffer& value) {
    getQuotedValue(tagText, " ", name, value);
}

// ---- No tags ----

// Behind the ">" that isn't quoted or escaped, else the end of the text.
static const char* skipTag(const char* p) {
    for (char quote = 0; *p; ++p) {
        // Comes before the tests for quotes, so that an escaped quote neither opens nor closes a
        // value. The look at p[1] keeps p from stepping over the zero at the end.
        if (*p == '\\' && p[1])
            ++p;
        else if (quote)
            quote = *p == quote ? '\0' : quote;
        else if (*p == '"' || *p == '\'')
            quote = *p;
        else if (*p == '>')
            return p + 1;
    }
    return p;
}

void _zvHtmlHelp::StripHtml(StringBuffer& text) {
    char* to = text.pCharAt(0);
    // The text shrinks in its own buffer: no step writes more than it reads, so to can't overtake
    // p. A tag that nobody closes takes the rest of the text with it.
    for (const char* p = to; *p;) {
        if (*p == '<')
            p = skipTag(p);
        else
            *to++ = *p++;
    }
    text.rollback(static_cast<unsigned int>(to - text.getString()));
}

// ---- Well-formed tags ----

// The value behind "=", always in quotes.
static void copyValue(ParseEngine& engine, StringBuffer& out) {
    engine.skipChars(kBlanks);
    // A backslash before the opening quote would make the value look unquoted.
    if (*engine.current() == '\\') engine.consumeOneChar();
    char quote = *engine.current();
    StringBuffer value;
    if (quote == '"' || quote == '\'') {
        const char end[] = {quote, 0};
        engine.consumeOneChar();
        engine.captureToNextSkipBackslash(end, value);
    } else {
        engine.captureToNext("\r\n >", value);
        // An unquoted value that holds a double quote gets single ones around it: a"b becomes
        // 'a"b'.
        quote = value.containsChar('"') ? '\'' : '"';
    }
    engine.skipChars(kBlanks);
    if (*engine.current() == quote) engine.consumeOneChar();
    value.replaceAllOccurances("\\\"", "&quot;");
    // A backslash at the end would escape the closing quote for a reader that heeds backslashes,
    // as skipTag does.
    if (value.lastChar() == '\\') value.shorten(1);
    out.appendChar(quote);
    out.append(value);
    out.appendChar(quote);
}

// Copies the attributes and the end of the tag; answers the log's name for how it ended.
static const char* copyAttributes(ParseEngine& engine, StringBuffer& out) {
    constexpr int kMaxValues = 101;
    // Only values count towards the limit, names without one don't. If the tag isn't over right
    // behind the 101st value, the loop ends with clean_tag_5, and cleanHtmlTag2 discards the
    // cleaned copy.
    for (int values = 0; values < kMaxValues;) {
        StringBuffer name;
        engine.skipChars("\"'");
        engine.captureToNext(" \t\r\n>=", name);
        engine.skipChars(kBlanks);
        const char next = *engine.current();
        if (!next) {
            out.trim2();
            if (out.lastChar() != '>') out.appendChar('>');
            return "clean_tag_3";
        }
        out.appendChar(' ');
        out.append(name);
        // Another character means that the name has no value and the next name begins here. From
        // checked name = x the copy is checked name="x".
        if (next != '=' && next != '>') continue;
        out.appendChar(engine.consumeOneChar());
        if (next == '>') return "clean_tag_6";

        copyValue(engine, out);
        ++values;
        engine.skipChars(kBlanks);
        if (*engine.current() == '>') {
            out.appendChar(engine.consumeOneChar());
            return "clean_tag_4";
        }
    }
    return "clean_tag_5";
}

void _zvHtmlHelp::cleanHtmlTag2(ParseEngine& engine, StringBuffer& out, LogBase* log) {
    const char* ending = "clean_tag_1";
    engine.skipUntilChar('<');
    if (!engine.atEnd()) {
        const char* const tag = engine.current();
        const unsigned int sizeBefore = out.getSize();
        out.appendChar(engine.consumeOneChar());
        engine.skipChars(kBlanks);
        engine.captureToNext(kBlanks, out);
        engine.skipChars(kBlanks);
        if (*engine.current() == '>') {
            out.appendChar(engine.consumeOneChar());
            ending = "clean_tag_2";
        } else {
            ending = copyAttributes(engine, out);
            if (strcmp(ending, "clean_tag_5") == 0) {
                // With too many values the cleaned part is taken back and the tag is copied as it
                // was written. sizeBefore protects what out held before.
                out.rollback(sizeBefore);
                out.appendN(tag, static_cast<unsigned int>(engine.current() - tag));
                engine.captureToEndOfHtmlTag('>', out);
                engine.consumeOneChar();
                out.appendChar('>');
            } else if (strcmp(ending, "clean_tag_6") != 0) {
                // Both calls work on the whole of out, so they also change line breaks that stood
                // there before this tag.
                out.removeCharOccurances('\r');
                out.replaceCharAnsi('\n', ' ');
            }
        }
    }
    if (log) log->LogDataSb(ending, out);
}

void _zvHtmlHelp::cleanHtmlTag(const char* tagText, StringBuffer& out, LogBase* log) {
    if (log) log->LogData("cleaning_tag", tagText);
    ParseEngine engine(tagText);
    cleanHtmlTag2(engine, out, log);
}

// Makes an end tag of an anchor that has no attributes, which closes the link before it. An anchor
// with anything behind its letter stays.
void _zvHtmlHelp::mendBareAnchors(StringBuffer& html) {
    html.replaceAllOccurances("<a>", "</a>");
    html.replaceAllOccurances("<A>", "</a>");
}

// ---- The skeleton ----

// The tag itself, not one whose name only begins alike.
static const char* findTag(const StringBuffer& html, const char* opening) {
    const size_t n = strlen(opening);
    const char* found = html.getString();
    while ((found = stristr(found, opening))) {
        // In header, found[5] is the second e, which can't end the name head, so the search goes
        // on behind it.
        if (strchr(" \t\r\n/>", found[n])) return found;  // or the end of the text
        found += n;
    }
    return nullptr;
}

// Puts text in front of a tag or behind it. The tag's name becomes lower-case.
static void insertAtTag(StringBuffer& html, const char* opening, const char* text, bool behind) {
    const char* tag = findTag(html, opening);
    if (!tag) return;
    auto at = static_cast<unsigned int>(tag - html.getString());
    // The match differs from opening at most in case, so the length is the same and nothing moves.
    memcpy(html.pCharAt(at), opening, strlen(opening));
    if (behind) {
        const char* end = strchr(tag, '>');
        if (!end) return;
        at = static_cast<unsigned int>(end + 1 - html.getString());
    }
    html.insertAt(text, at);
}

// The order matters, since each tag is placed by one that an earlier step made sure of. The text
// Hi ends up as html, head, /head, body, Hi, /body, /html. True means that at least one tag was
// missing.
bool _zvHtmlHelp::ensureStructure(StringBuffer& html) {
    bool added = false;
    auto lacks = [&](const char* opening) {
        const bool missing = !findTag(html, opening);
        added = added || missing;
        return missing;
    };
    if (lacks("<html")) html.prepend("<html>");
    if (lacks("</html")) html.append("</html>");
    if (lacks("<head")) {
        insertAtTag(html, "<html", "<head>", true);
        // With a body present, all between the html tag and the body goes into the new head.
        // Without one the head stays empty, and the content ends up in the body that is added
        // below.
        if (findTag(html, "<body")) {
            insertAtTag(html, "<body", "</head>", false);
        } else {
            insertAtTag(html, "<head", "</head>", true);
        }
    }
    if (findTag(html, "<frameset")) return added;  // inside a body, browsers ignore it
    if (lacks("<body")) insertAtTag(html, "</head", "<body>", true);
    if (lacks("</body")) insertAtTag(html, "</html", "</body>", false);
    return added;
}

// Behind what shows nothing: a comment, a tag that is about the whole page, or an element of its head. Else p.
static const char* skipUnseen(const char* p) {
    HtmlTag tag;
    if (strncmp(p, "<!--", 4) == 0) {
        const char* const end = strstr(p, "-->");
        return end ? end + 3 : p;
    }
    if (!HtmlTag::beginsMarkup(p) || !tag.read(p)) return p;
    const auto isNamed = [name = tag.name()](const char* element) {
        return name.size() == strlen(element) && zvStrNICmp(name.begin, element, name.size()) == 0;
    };
    for (const char* element : {"head", "title", "style", "script"}) {
        if (!isNamed(element)) continue;
        StringBuffer closing("</");
        closing.append2(element, ">");  // not that of "header"
        // The element is passed with its content, or the text of a title would be taken for the
        // start of the body.
        const char* end = stristr(p, closing.getString());
        // A head without an end tag lasts until the body tag, which the read below then passes as
        // well.
        if (!end && strcmp(element, "head") == 0) end = stristr(p, "<body");
        return end && tag.read(end) ? tag.end() : p;
    }
    // For these only the tag itself is passed, because what html and body contain is the page to
    // be looked at.
    for (const char* single : {"html", "body", "meta", "link", "base"})
        if (isNamed(single)) return tag.end();
    return strchr("!?", p[1]) ? tag.end() : p;
}

unsigned int _zvHtmlHelp::findBodyStart(const StringBuffer& html) {
    const char* next = html.getString();
    const char* p;
    // Each round passes blanks and at most one unseen piece. skipUnseen answers with p itself when
    // there was none, and that ends the loop with p behind the blanks.
    do {
        p = next + strspn(next, kBlanks);
        next = skipUnseen(p);
    } while (next != p);
    return static_cast<unsigned int>(p - html.getString());
}

bool _zvHtmlHelp::insertIntoHead(StringBuffer& html, const char* text) {
    const char* tag = findTag(html, "<head");
    const char* end = tag ? strchr(tag, '>') : nullptr;
    if (!end) return false;
    auto at = static_cast<unsigned int>(end - html.getString());
    // A head tag that closes itself loses its slash, so that it can hold the text. If the tag
    // begins at 0, its end is at 6 and the slash at 5. After the removal the end is at 5, and the
    // text goes in at 6.
    if (end[-1] == '/') html.removeChunk(--at, 1);
    return html.insertAt(text, at + 1);
}
