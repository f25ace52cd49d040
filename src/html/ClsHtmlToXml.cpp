#include "html/ClsHtmlToXml.h"

#include <algorithm>
#include <new>

#include "core/base/MethodCall.h"
#include "core/files/FileSys.h"
#include "core/log/LogNull.h"
#include "core/strings/ConvertText.h"
#include "core/text/_zvCharset.h"
#include "core/text/_zvUtf.h"
#include "core/text/CharsetNaming.h"
#include "core/text/CodePages.h"
#include "html/_zvHtmlHelp.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"
#include "xml/tree/TreeNode.h"
#include "xml/XmlCharset.h"

static constexpr int kUtf16Le = 1200;
static constexpr int kUndeclared = 20127;  // what is UTF-8 is read so, and the rest as Windows-1252

ClsHtmlToXml* ClsHtmlToXml::createNewCls() { return new (std::nothrow) ClsHtmlToXml; }

// ---- Settings ----

bool ClsHtmlToXml::get_DropCustomTags() const {
    CritSecExitor lock(this);
    return m_parser.get_DropCustomTags();
}

void ClsHtmlToXml::put_DropCustomTags(bool drop) {
    CritSecExitor lock(this);
    m_parser.put_DropCustomTags(drop);
}

int ClsHtmlToXml::get_Nbsp() const {
    CritSecExitor lock(this);
    return m_parser.get_Nbsp();
}

void ClsHtmlToXml::put_Nbsp(int nbsp) {
    CritSecExitor lock(this);
    m_parser.put_Nbsp(nbsp);
}

void ClsHtmlToXml::get_XmlCharset(XString& out) const {
    CritSecExitor lock(this);
    out.setFromSbUtf8(m_xmlCharset);
}

void ClsHtmlToXml::put_XmlCharset(const XString& name) {
    CritSecExitor lock(this);
    m_xmlCharset.setString(name.getUtf8());
}

void ClsHtmlToXml::DropTagTypeA(const char* name) {
    CritSecExitor lock(this);
    m_parser.dropTagType(name);
}

void ClsHtmlToXml::UndropTagType(const XString& name) {
    CritSecExitor lock(this);
    m_parser.undropTagType(name.getUtf8());
}

void ClsHtmlToXml::DropTextFormattingTags() {
    CritSecExitor lock(this);
    m_parser.dropTextFormattingTags();
}

void ClsHtmlToXml::UndropTextFormattingTags() {
    CritSecExitor lock(this);
    m_parser.undropTextFormattingTags();
}

// ---- Charsets ----

// 0 for an unknown name, and for what text that could be read byte by byte is never in.
static int narrowCodePage(const StringBuffer& charset) {
    const int codePage = charset.getSize() ? CharsetNaming::GetCodePage_p(charset.getString()) : 0;
    return codePage && isAsciiBased(codePage) ? codePage : 0;
}

// The code page that the HTML declares, with a name for it that an XML declaration may have; 0 when there is none.
static int declaredCodePage(const StringBuffer& html, StringBuffer& charset) {
    static const char kLetters[] = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
    _zvHtmlHelp::getCharset(html, charset);
    const int codePage = narrowCodePage(charset);
    const auto isAllowed = [](char c) { return strchr(kLetters, c) || strchr("0123456789._-", c); };
    const char* const name = charset.getString();
    const bool isName = charset.getSize() > 2;  // shorter ones stand for the ANSI code page
    if (codePage && isName && strchr(kLetters, *name) && std::all_of(name, name + charset.getSize(), isAllowed))
        return codePage;
    charset.clear();
    if (codePage) CharsetNaming::GetCharsetName(codePage, charset);
    return codePage;
}

// Zero bytes would end the text.
static bool takeAsText(DataBuffer& bytes, StringBuffer& out) {
    if (bytes.isIncomplete() || !out.takeFromDb(bytes)) return false;
    out.replaceNullsWithSpaces();
    return true;
}

static bool toUtf8(int codePage, const DataBuffer& bytes, StringBuffer& out, LogBase& log) {
    DataBuffer utf8;
    if (codePage == kUtf8)
        utf8.append(bytes);
    else
        convertWebText(codePage, bytes.getData2(), bytes.getSize(), utf8, log);
    if (utf8.beginsWith("\xEF\xBB\xBF", 3)) utf8.removeHead(3);
    return takeAsText(utf8, out);
}

// ---- The HTML ----

void ClsHtmlToXml::get_Html(XString& out) const {
    CritSecExitor lock(this);
    out.setFromSbUtf8(m_html);
}

void ClsHtmlToXml::put_HtmlUtf8(const char* html) {
    CritSecExitor lock(this);
    m_lacksHtml = !m_html.setString(html);
    _zvHtmlHelp::mendBareAnchors(m_html);
}

bool ClsHtmlToXml::setHtml(const DataBuffer& bytes) {
    m_lacksHtml = true;
    int codePage = bytes.detectObviousCodePage();
    if (codePage <= 0) {
        StringBuffer charset;
        if (!toUtf8(kUtf8, bytes, m_html, m_log)) return false;  // as they are
        codePage = declaredCodePage(m_html, charset);
        if (codePage)
            m_log.LogDataSb("detectedCharset", charset);
        else
            m_log.LogInfo("No detected charset, assuming utf-8, or else windows-1252.");
    }
    m_lacksHtml = !toUtf8(codePage ? codePage : kUndeclared, bytes, m_html, m_log);
    return !m_lacksHtml;
}

bool ClsHtmlToXml::SetHtmlBytes(const DataBuffer& html) {
    MethodCall call(*this, "SetHtmlBytes");
    return setHtml(html);
}

bool ClsHtmlToXml::SetHtmlBd(const ClsBinData& html) {
    MethodCall call(*this, "SetHtmlBd");
    return setHtml(html.m_data);
}

bool ClsHtmlToXml::SetHtmlFromFile(const XString& path) {
    MethodCall call(*this, "SetHtmlFromFile");
    m_log.LogDataX("filepath", path);
    DataBuffer bytes;
    return call.ends(bytes.loadFileX(path, m_log) && setHtml(bytes));
}

// ---- Converting ----

static bool failToParse(LogBase& log) { return failWith(log, "Failed to parse HTML"); }

namespace {

// The document's text with a declaration, written as it is read.
class XmlOutput : public TreeXml {
  public:
    XmlOutput(const StringBuffer& charset, bool withCdata, StringBuffer& out)
        : TreeXml(out), m_charset(charset), m_withCdata(withCdata) {}
    bool open(TreeNode& element) override {
        if (!element.getParent())
            m_isDeclared = element.ensureDocVersion() && element.setDocEncoding(m_charset.getString());
        if (!m_withCdata) m_isDeclared = element.setCdata(false) && m_isDeclared;
        return m_isDeclared && TreeXml::open(element);
    }
    bool isWhole() const { return m_isDeclared && isComplete(); }

  private:
    const StringBuffer& m_charset;
    const bool m_withCdata;
    bool m_isDeclared = false;
};

}  // namespace

static bool writeXml(const _zvHtmlParse& parser, const StringBuffer& html, int codePage, const StringBuffer& charset,
                     bool withCdata, StringBuffer& out, LogBase& log) {
    out.clear();
    XmlOutput output(charset, withCdata, out);
    return parser.streamHtml(html.getString(), codePage, output, log) && output.isWhole() && !out.isIncomplete();
}

bool ClsHtmlToXml::toXml(XString& out, LogBase& log) const {
    out.clear();
    log.LogDataLong("HtmlCodePage", kUtf8);
    if (m_lacksHtml) return failToParse(log);
    if (!_zvCharset::isKnown(m_xmlCharset.getString(), log)) return false;
    StringBuffer charset(m_xmlCharset), xml;
    const char* const source = charset.getSize()                   ? "charset1"
                               : declaredCodePage(m_html, charset) ? "charset2"
                                                                   : "charset3";
    if (charset.getSize() == 0) charset.setString("utf-8");
    log.LogDataSb(source, charset);
    return writeXml(m_parser, m_html, kUtf8, charset, true, xml, log) ? out.takeFromUtf8Sb(xml) : failToParse(log);
}

bool ClsHtmlToXml::convert(const char* method, XString& out) {
    MethodCall call(*this, method);
    return toXml(out, m_log);
}

bool ClsHtmlToXml::ToXmlSb(ClsStringBuilder& out) { return convert("ToXmlSb", out.m_str); }

// What the first bytes of a file show; 0 when they show nothing.
static int shownCodePage(const DataBuffer& bytes) {
    constexpr unsigned int kLookedAt = 16, kMostZeros = 4;
    if (bytes.beginsWith("\xEF\xBB\xBF", 3) || bytes.beginsWith("\xFF\xFE", 2) || bytes.beginsWith("\xFE\xFF", 2))
        return bytes.detectObviousCodePage();
    const unsigned char* const start = bytes.getData2();
    return std::count(start, start + std::min(bytes.getSize(), kLookedAt), 0) > kMostZeros ? kUtf16Le : 0;
}

bool ClsHtmlToXml::convertFile(const XString& htmlPath, const XString& xmlPath) {
    DataBuffer bytes;
    StringBuffer html, charset;
    if (!bytes.loadFileX(htmlPath, m_log)) return false;
    const int shown = shownCodePage(bytes);
    const bool isUtf8 = _zvUtf::isMostlyUtf8(bytes.getData2(), bytes.getSize());
    if (!(shown ? toUtf8(shown, bytes, html, m_log) : takeAsText(bytes, html))) return false;
    if (shown && shown != kUtf8) m_xmlCharset.setString("utf-8");

    if (!_zvCharset::isKnown(m_xmlCharset.getString(), m_log)) return false;
    const int declared = declaredCodePage(html, charset);
    int wanted = narrowCodePage(m_xmlCharset);
    if (wanted == kUtf8 && !isUtf8) wanted = 0;
    const int codePage = shown ? kUtf8 : declared ? declared : wanted ? wanted : kUndeclared;
    if (m_xmlCharset.getSize()) charset.setString(m_xmlCharset);
    if (charset.getSize() == 0) charset.setString("iso-8859-1");
    LogNull quiet;
    StringBuffer text;
    DataBuffer xml;
    const auto write = [&](bool withCdata, LogBase& log) {
        if (!writeXml(m_parser, html, codePage, charset, withCdata, text, log)) return failToParse(log);
        return xmlToCharset(text, charset.getString(), true, xml, log);
    };
    // Within CDATA there is no way to write a character that the charset lacks.
    return (write(true, quiet) || write(false, m_log)) && FileSys::writeFileUtf8(xmlPath.getUtf8(), xml, &m_log);
}

bool ClsHtmlToXml::ConvertFile(const XString& htmlPath, const XString& xmlPath) {
    MethodCall call(*this, "ConvertFile");
    m_log.LogDataX("inputFile", htmlPath);
    m_log.LogDataX("outputFile", xmlPath);
    return call.ends(convertFile(htmlPath, xmlPath));
}

// ---- Files ----

bool ClsHtmlToXml::ReadFile(const XString& path, DataBuffer& out) {
    MethodCall call(*this, "ReadFile");
    const bool ok = out.loadFileX(path, m_log);
    if (!ok) m_log.LogError("Failed to read file");
    return ok;
}

bool ClsHtmlToXml::ReadFileToString(const XString& path, const XString& charset, XString& out) {
    MethodCall call(*this, "ReadFileToString");
    out.clear();
    return call.ends(out.readFile(path.getUtf8(), charset.getUtf8(), &m_log));
}

bool ClsHtmlToXml::WriteFile(const XString& path, const DataBuffer& data) {
    MethodCall call(*this, "WriteFile");
    return FileSys::writeFileUtf8(path.getUtf8(), data, &m_log);
}

bool ClsHtmlToXml::WriteStringToFile(const XString& text, const XString& path, const XString& charset) {
    MethodCall call(*this, "WriteStringToFile");
    return text.writeToFile(path, charset, &m_log);
}
