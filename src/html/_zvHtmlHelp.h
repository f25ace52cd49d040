#pragma once

class DataBuffer;
class LogBase;
class ParseEngine;
class StringBuffer;
class XString;

// Text operations on HTML, mostly UTF-8. Stateless. Tags and attributes are found in any case; where a log may be null,
// nothing is logged then.
class _zvHtmlHelp {
  public:
    virtual ~_zvHtmlHelp() = default;

    // ---- Charsets ----
    // The charset that the document declares; empty when there is none. Those in which the declaration couldn't be
    // read, such as UTF-16 and EBCDIC, are the answer only when nothing follows. sawUnicode tells of UTF-16 and UTF-32.
    static void getCharset2(const char* html, StringBuffer& charset, bool& sawUnicode);
    static void getCharset(const StringBuffer& html, StringBuffer& charset);
    // Removes the declarations of the Content-Type; a meta tag with a charset attribute stays.
    static void removeCharsetMetaTag(StringBuffer& html);
    // The declaration becomes the first element of the head. False when there is no place for it.
    static bool addCharsetMetaTag(StringBuffer& html, const char* charset, LogBase& log);
    // Converts the document from the charset that it declares, else from the default, and replaces the declaration.
    // fromCharset tells which it was. Always true.
    static bool convertHtml(DataBuffer& html, const char* toCharset, const char* defaultFromCharset,
                            StringBuffer& fromCharset, LogBase& log);
    // Takes a text that isn't UTF-8 for ISO-8859-1, and converts it.
    static void CheckFixIsoToUtf8(StringBuffer& text, LogBase& log);

    // ---- Tags ----
    // Removes all tags; the text between them stays as it is.
    static void StripHtml(StringBuffer& text);
    // Takes each "<a>" for a mistyped "</a>".
    static void mendBareAnchors(StringBuffer& html);
    static void removeBaseTag(StringBuffer& html);
    // Adds what is missing of html, head and body; true when something was.
    static bool ensureStructure(StringBuffer& html);
    // Where the first thing to be seen stands, behind the head and the body's tag.
    static unsigned int findBodyStart(const StringBuffer& html);
    // Writes the next tag with quoted attributes and single blanks. One with more than 101 values stays as it is.
    static void cleanHtmlTag(const char* tagText, StringBuffer& out, LogBase* log);
    static void cleanHtmlTag2(ParseEngine& engine, StringBuffer& out, LogBase* log);
    // Replaces value by the quoted value behind name=, with slashes for backslashes. The name may be the end of a
    // longer one.
    static void getAttributeValue(const char* tagText, const char* name, StringBuffer& value);
    // The same for a whole name behind a blank; backslashes stay.
    static void getAttributeValue2(const char* tagText, const char* name, StringBuffer& value);

    // ---- What the document says about itself. The results are replaced, and empty when it doesn't ----
    static bool getBase(const StringBuffer& html, StringBuffer& href);
    static void getTitle(const StringBuffer& html, StringBuffer& title);
    static void GetTitleX(const XString& html, XString& title);  // trimmed
    // The content of the first meta tag that has this name or http-equiv.
    static void getMeta2(const char* html, const char* name, StringBuffer& value);
    static void getMeta(const StringBuffer& html, const char* name, StringBuffer& value);
    static void GetDescription(const StringBuffer& html, StringBuffer& value) { getMeta(html, "description", value); }
    static void GetKeywords(const StringBuffer& html, StringBuffer& value) { getMeta(html, "keywords", value); }
    static void GetDescriptionX(const XString& html, XString& value);
    static void GetKeywordsX(const XString& html, XString& value);
    // Where a meta tag sends the reader on to. Without such a tag the first leaves url alone.
    static bool getRefresh(const DataBuffer& html, StringBuffer& url);
    static bool GetMetaRefreshUrl(const XString& html, XString& url);

    // ---- Character references ----
    // Replaces `out` by the text in a code page, with its numeric character references decoded; what isn't a whole
    // reference to a character stays, and so do the named ones.
    static void DecodeEntities(const StringBuffer& utf8Text, DataBuffer& out, int codePage, LogBase& log);

  private:
    static bool insertIntoHead(StringBuffer& html, const char* text);
    // Replaces cleanTag by the next one, and moves behind it.
    static bool nextMetaTag(ParseEngine& engine, unsigned int& start, StringBuffer& cleanTag);
    // The content of a meta tag whose attribute has that name as its value. False when it is empty, or of another tag.
    static bool getContent(const StringBuffer& cleanTag, const char* attribute, const char* name,
                           StringBuffer& content);
    // What follows `start` in a content, such as "charset=".
    static bool getParameter(const StringBuffer& content, const char* start, StringBuffer& value);
    static bool findRefresh(ParseEngine& engine, StringBuffer& url);
};
