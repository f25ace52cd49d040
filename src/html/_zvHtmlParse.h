#pragma once

#include "html/HtmlTagType.h"
#include "xml/tree/TreeStream.h"

class LogBase;
class TreeNode;

// Turns HTML of any quality into an XML tree, in one pass. Below an element "root" stand:
// - the elements of the tags, with their attributes; all names are lower-case, and such as XML allows,
// - "text" elements, whose references are decoded, but for those in script and style; these and pre have CDATA,
// - "comment" and "doctype" elements.
// A tag that the text ends in ends the parse.
//
// The object holds only settings. A dropped tag makes no element; what is in it stays.
class _zvHtmlParse {
  public:
    _zvHtmlParse() { dropTextFormattingTags(); }
    virtual ~_zvHtmlParse() = default;

    // By a tag's name, or "comment". "html" and unknown names can't be dropped in this way.
    void dropTagType(const char* name) { setDropped(name, true); }
    void undropTagType(const char* name) { setDropped(name, false); }
    void dropTextFormattingTags() { setFormattingDropped(true); }  // b, i, font, br and their like; so at first
    void undropTextFormattingTags() { setFormattingDropped(false); }
    bool get_DropCustomTags() const { return isDropped(HtmlTagType::kCustom); }
    void put_DropCustomTags(bool drop) { m_isDropped[static_cast<int>(HtmlTagType::kCustom)] = drop; }

    enum Nbsp { kSpace = 0, kNoBreakSpace = 1, kRemoved = 2, kAsWritten = 3 };  // any other number is the last
    int get_Nbsp() const { return m_nbsp; }
    void put_Nbsp(int nbsp) { m_nbsp = nbsp; }

    // The root of a new document, whose owner is the caller (TreeOwner); null only when memory is short.
    TreeNode* parseHtml(const char* html, int codePage, LogBase& log) const {
        return parse(html, codePage, nullptr, log);
    }
    // Hands over each element as soon as it is finished, and keeps none. False when memory is short.
    bool streamHtml(const char* html, int codePage, TreeStream::Reader& reader, LogBase& log) const;

    bool m_decodesPre = true;  // off: the references in pre stay, for a caller that decodes them later
    char m_ampersand = '&';    // what a reference to "&" gives; see HtmlReferences

  private:
    class Run;

    TreeNode* parse(const char* html, int codePage, TreeStream::Reader* reader, LogBase& log) const;
    bool isDropped(HtmlTagType type) const { return m_isDropped[static_cast<int>(type)]; }
    void setDropped(const char* name, bool drop);
    void setFormattingDropped(bool drop);

    bool m_isDropped[kNumHtmlTagTypes] = {};
    bool m_dropsComments = false;
    int m_nbsp = kSpace;
};
