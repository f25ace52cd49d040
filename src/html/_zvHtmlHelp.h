#pragma once

class DataBuffer;
class LogBase;
class ParseEngine;
class StringBuffer;

// Text operations on HTML, mostly UTF-8. Stateless. Tags and attributes are found in any case; where a log may be null,
// nothing is logged then.
class _zvHtmlHelp {
  public:
    virtual ~_zvHtmlHelp() = default;

    // ---- Charsets ----
    // The charset that the document declares; empty when there is none. UTF-16 and UTF-32 are passed over, since the
    // declaration couldn't be read in them: they are the answer only when nothing follows. sawUnicode tells of them.
    static void getCharset2(const char* html, StringBuffer& charset, bool& sawUnicode, LogBase* log);
    static void getCharset(const StringBuffer& html, StringBuffer& charset, LogBase* log);
    // Removes the declarations of the Content-Type; a meta tag with a charset attribute stays.
    static void removeCharsetMetaTag(StringBuffer& html, LogBase& log);
    // The declaration becomes the first element of the head. False when there is no place for it.
    static bool addCharsetMetaTag(StringBuffer& html, const char* charset, LogBase& log);
    // Converts the document from the charset that it declares, else from the default, and replaces the declaration.
    // fromCharset tells which it was. Always true.
    static bool convertHtml(DataBuffer& html, const char* toCharset, const char* defaultFromCharset,
                            StringBuffer& fromCharset, LogBase& log);

    // ---- Tags ----
    // Adds what is missing of html, head and body; true when something was.
    static bool ensureStructure(StringBuffer& html);
    // Writes the next tag with quoted attributes and single blanks. After 101 values it breaks off, without ">".
    static void cleanHtmlTag(const char* tagText, StringBuffer& out, LogBase* log);
    static void cleanHtmlTag2(ParseEngine& engine, StringBuffer& out, LogBase* log);
    // Replaces value by the quoted value behind name=, with slashes for backslashes. The name may be the end of a
    // longer one.
    static void getAttributeValue(const char* tagText, const char* name, StringBuffer& value);

    // ---- Character references ----
    // Replaces `out` by the text in a code page, with its numeric character references decoded; what isn't a whole
    // reference to a character stays, and so do the named ones.
    static void DecodeEntities(const StringBuffer& utf8Text, DataBuffer& out, int codePage, LogBase& log);

  private:
    static bool insertIntoHead(StringBuffer& html, const char* text);
};
