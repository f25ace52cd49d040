#pragma once

#include "core/strings/StringBuffer.h"

class ExtPtrArray;
class ExtPtrArraySb;
class _zvHashMap;

// One HTML document as 8-bit text, and what can be done with it without a tree. Lists are appended to, with new
// StringBuffers. Tags are found in any case.
class _zvHtml {
  public:
    virtual ~_zvHtml() = default;

    bool setHtml(const StringBuffer& html) { return m_html.setString(html); }
    bool setHtmlN(const char* html, int size);
    const StringBuffer& getHtml() const { return m_html; }
    const char* getHtml_CAREFUL() const { return m_html.getString(); }  // good until the next change

    // ---- Changing it ----
    // All from "<!" to the next ">", which needn't be the comment's end.
    void removeComments();
    // That, and decodes what hides the targets of links.
    void unSpam();
    // "%41" up to "%7F", and "&#65;" as one byte. Zero bytes are dropped.
    static void hexDecodeString(StringBuffer& text);
    // What stands between <!--name --> and <!--/name -->; deleting takes the two with it.
    void replaceCommentDelimited(const char* name, const char* replacement);
    void deleteCommentDelimited(const char* name);

    // ---- Links ----
    // Scheme and host, in lower case, of every http URL anywhere in the text, then of every https one.
    void getHyperlinkUrls2(ExtPtrArraySb& out) const;
    void addHyperlinkedDomains(_zvHashMap& hosts) const;  // as keys
    // Each href="…" from behind its first "@" to the first of ? & + % and backslash.
    void getHrefs(ExtPtrArraySb& out) const;
    // The whole targets of the a tags.
    void getHrefsNoChopping(ExtPtrArraySb& out);
    // The start tags of that name that have attributes: without their ">", or made well-formed. A name in upper case
    // becomes lower-case, also in the document.
    void getOpenTags(const char* tagName, bool clean, ExtPtrArray& out);

  private:
    void replaceDelimited(const char* name, const char* replacement, bool dropMarkers);

    StringBuffer m_html;
};
