#pragma once

#include "core/base/ClsBase.h"
#include "core/strings/XString.h"
#include "html/_zvHtmlParse.h"

class ClsBinData;
class ClsStringArray;
class ClsStringBuilder;
class ClsXml;

// HTML as well-formed XML, for applications. _zvHtmlParse describes the result.
class ClsHtmlToXml : public ClsBase {
  public:
    static ClsHtmlToXml* createNewCls();

    // ---- Settings ----
    bool get_DropCustomTags() const;
    void put_DropCustomTags(bool drop);
    int get_Nbsp() const;
    void put_Nbsp(int nbsp);
    // What the XML declares; when it is empty, what the HTML does.
    void get_XmlCharset(XString& out) const;
    void put_XmlCharset(const XString& name);
    void DropTagType(const XString& name) { DropTagTypeA(name.getUtf8()); }
    void DropTagTypeA(const char* name);
    void UndropTagType(const XString& name);
    void DropTextFormattingTags();
    void UndropTextFormattingTags();

    // ---- The HTML ----
    // Setting it as a text takes each "<a>" for a mistyped "</a>".
    void get_Html(XString& out) const;
    void put_Html(const XString& html) { put_HtmlUtf8(html.getUtf8()); }
    void put_HtmlUtf8(const char* html);
    // In the charset that the bytes show or declare, else ISO-8859-1.
    bool SetHtmlBytes(const DataBuffer& html);
    bool SetHtmlBd(const ClsBinData& html);
    bool SetHtmlFromFile(const XString& path);

    // ---- Converting. The outputs are replaced ----
    bool ToXml(XString& out) { return convert("ToXml", out); }
    bool Xml(XString& out) { return convert("Xml", out); }
    bool ToXmlSb(ClsStringBuilder& out);
    bool toXml(XString& out, LogBase& log) const;  // without the lock
    // Leaves Html alone. A file in UTF-16 sets XmlCharset to "utf-8".
    bool ConvertFile(const XString& htmlPath, const XString& xmlPath);

    // ---- Listings of converted HTML; they append ----
    // The targets of the a elements, then of the area elements, and beside each its lower-case text.
    static bool GetLinks(const ClsXml& tree, ClsStringArray& urls, ClsStringArray& texts);
    static bool GetForms(const ClsXml& tree, StringBuffer& out);

    // ---- Files ----
    bool ReadFile(const XString& path, DataBuffer& out);
    bool ReadFileToString(const XString& path, const XString& charset, XString& out);
    bool WriteFile(const XString& path, const DataBuffer& data);
    bool WriteStringToFile(const XString& text, const XString& path, const XString& charset);

  private:
    bool setHtml(const DataBuffer& bytes);
    bool convert(const char* method, XString& out);
    bool convertFile(const XString& htmlPath, const XString& xmlPath);

    _zvHtmlParse m_parser;
    StringBuffer m_xmlCharset;
    StringBuffer m_html;       // UTF-8
    bool m_lacksHtml = false;  // memory was short when it was set
};
