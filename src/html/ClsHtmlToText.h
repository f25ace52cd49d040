#pragma once

#include <atomic>

#include "core/base/ClsBase.h"
#include "core/strings/XString.h"

// HTML as plain text, for applications: blank lines around blocks, four blanks a level for list items and quotations,
// no bullets, a line for each table cell, and the target of a link behind its text.
class ClsHtmlToText : public ClsBase {
  public:
    static ClsHtmlToText* createNewCls();

    int get_RightMargin() const { return m_rightMargin; }  // 0 or less: no wrapping
    void put_RightMargin(int column) { m_rightMargin = column; }
    bool get_SuppressLinks() const { return m_suppressLinks; }
    void put_SuppressLinks(bool suppress) { m_suppressLinks = suppress; }
    // Of the references that the parser leaves, as in pre. The five of XML are decoded in any case.
    bool get_DecodeHtmlEntities() const { return m_decodeHtmlEntities; }
    void put_DecodeHtmlEntities(bool decode) { m_decodeHtmlEntities = decode; }

    bool ToText(const XString& html, XString& out);
    bool toText(const XString& html, XString& out, LogBase& log) const;

    bool ReadFileToString(const XString& path, const XString& charset, XString& out);
    bool WriteStringToFile(const XString& text, const XString& path, const XString& charset);

  private:
    std::atomic<bool> m_suppressLinks{false};
    std::atomic<bool> m_decodeHtmlEntities{true};
    std::atomic<int> m_rightMargin{80};
};
