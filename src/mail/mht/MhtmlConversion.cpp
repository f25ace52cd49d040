// Getting the page, the steps of one document, and the message.
#include "mail/mht/MhtmlConversion.h"

#include "core/log/LogContextExitor.h"
#include "core/platform/Psdk.h"
#include "core/time/_zvDateParser.h"
#include "html/_zvHtmlHelp.h"
#include "http/client/Temporarily.h"
#include "mail/mht/ActiveContent.h"
#include "mail/mht/MhtText.h"
#include "net/url/UrlObject.h"

namespace {

bool isXml(const StringBuffer& html) {
    return strncmp(skipWhiteSpace(html.getString()), "<?xml ", 6) == 0 && !html.containsSubstring("<!DOCTYPE html");
}

// 0 for a name that is unknown, or that of an encoding such as base64.
int codePageNamed(const StringBuffer& name) {
    constexpr int kFirstCodePage = 100;
    _zvCharset charset;
    if (name.getSize() == 0 || !charset.setByName(name.getString())) return 0;
    return charset.getCodePage() < kFirstCodePage ? 0 : charset.getCodePage();
}

// One of UTF-16 can't be true of a text in which it could be read.
void getDeclaredCharset(const StringBuffer& html, _zvCharset& out) {
    StringBuffer name;
    _zvHtmlHelp::getCharset(html, name);
    const int codePage = codePageNamed(name);
    out.clear();
    if (codePage != 0 && !isWideCodePage(codePage)) out.setByCodePage(codePage);
}

void declareUtf8(MhtmlContext& document, LogBase& log) {
    _zvHtmlHelp::removeCharsetMetaTag(document.html);
    _zvHtmlHelp::addCharsetMetaTag(document.html, "utf-8", log);
    document.charset.setByCodePage(kUtf8);
}

// As the MIME entity does it, so that writing undoes it.
void convertToUtf8(DataBuffer& bytes, int codePage, LogBase& log) {
    _zvCharset charset;
    charset.setByCodePage(codePage);
    MimeMessage2 converter;
    if (converter.setMimeBody8Bit_2(bytes.getData2(), bytes.getSize(), charset, true, log))
        converter.extractMimeBody(bytes);
}

void takeAsText(DataBuffer& bytes, StringBuffer& out) {
    if (bytes.beginsWith("\xEF\xBB\xBF", 3)) bytes.removeHead(3);
    bytes.replaceChar(0, ' ');
    out.takeFromDb(bytes);
}

void normaliseTagNames(StringBuffer& html) {
    static constexpr const char* kNames[] = {
        "<BODY",    "<FRAME",  "<TABLE", "<TD",    "<IFRAME", "<NOSCRIPT", "<SCRIPT",          "</IFRAME", "</NOSCRIPT",
        "</SCRIPT", "</TITLE", "<TITLE", "<INPUT", "<IMG",    "<LINK",     "BACKGROUND-IMAGE", "<V:"};
    for (const char* name : kNames) {
        StringBuffer lower(name);
        lower.toLowerCase();
        html.replaceAllOccurances(name, lower.getString());
    }
    // Old pages have pictures like this, and browsers show them.
    for (const char* name : {"<IMAGE", "<image"}) html.replaceAllOccurances(name, "<img");
}

void prependDocType(StringBuffer& html) {
    if (!html.beginsWithIgnoreCase("<!DOCTYPE"))
        html.prepend("<!DOCTYPE HTML PUBLIC \"-//W3C//DTD HTML 4.0 Transitional//EN\">");
}

void writeDebugFile(const XString& path, const StringBuffer& html) {
    if (!path.isEmpty()) html.saveToFileUtf8(path.getUtf8(), nullptr);
}

}  // namespace

// ---- Getting a document ----

// The bytes are read by their byte-order mark, else as the server says, else as they declare; and the document will be
// written as it declares.
void MhtmlConversion::decodeDocument(DataBuffer& bytes, const StringBuffer& servedAs, const _zvCharset& otherwise,
                                     MhtmlContext& document) {
    int source = codePageByMark(textOf(bytes));
    if (source == 0) source = codePageNamed(servedAs);
    if (isWideCodePage(source) && bytes.containsChar(0)) {
        convertToUtf8(bytes, source, m_log);
        takeAsText(bytes, document.html);
        return declareUtf8(document, m_log);
    }
    takeAsText(bytes, document.html);
    getDeclaredCharset(document.html, document.charset);
    const int declared = document.charset.getCodePage();
    if (source == 0 || isWideCodePage(source)) source = declared ? declared : otherwise.getCodePage();
    if (declared == 0 && source != 0) document.charset.setByCodePage(source);
    if (declared != 0 && declared != source) {
        m_log.LogInfo("Charset in HTML does not match charset in HTTP response.");
        m_log.LogDataLong("ConvertFromCodePage", source);
        m_log.LogDataLong("ConvertToCodePage", declared);
    }
    if (source == 0 || source == kUtf8) return;
    bytes.takeString(document.html);
    convertToUtf8(bytes, source, m_log);
    takeAsText(bytes, document.html);
}

bool MhtmlConversion::loadWebPage(const char* address, MhtmlContext& page) {
    constexpr char kRefreshAtOnce[] = "<META HTTP-EQUIV=\"Refresh\" CONTENT=\"0.1\">";
    m_log.LogDataUrl("mht_get_url", address);
    UrlObject url;
    if (!url.loadUrlUtf8(address, m_log)) return false;
    m_pageUrl = url.m_url;
    m_pageUrl.chopAtFirstChar('#');
    page.trust = {true, HttpOrigin(url)};

    const Temporarily<bool> fresh(m_builder.m_http.cacheControl.FetchFromCache, false);
    Fetched fetched;
    if (!getWebPageUtf8(url, fetched)) return false;
    if (fetched.bytes.containsSubstring(kRefreshAtOnce)) {
        Psdk::sleepMs(100);
        m_log.LogInfo("Getting web page from META refresh...");
        if (!getWebPageUtf8(url, fetched)) return false;
    }
    if (!isPage(fetched)) return false;
    getRootAndBase(fetched.location, page);
    StringBuffer servedAs;
    fetched.result.responseHeader.getCharset(servedAs);
    if (fetched.bytes.firstByte() == 0 && !isWideCodePage(codePageNamed(servedAs))) {
        const unsigned char* const first = fetched.bytes.findByte('<');
        first ? fetched.bytes.removeHead(static_cast<unsigned int>(first - fetched.bytes.getData2()))
              : fetched.bytes.clear();
    }
    decodeDocument(fetched.bytes, servedAs, _zvCharset(), page);
    return true;
}

bool MhtmlConversion::loadFile(const char* given, MhtmlContext& page) {
    LogContextExitor context(m_log, "convertFileUtf8_2");
    m_log.LogData("filename", given);
    StringBuffer path(given);
    path.trim2();
    if (path.getSize() == 0) return failWith(m_log, "Neither a URL nor a path is given.");
    path.replaceCharAnsi('\\', '/');
    Fetched fetched;
    if (!getFile(path.getString(), StringBuffer(), fetched) || !isPage(fetched)) return false;
    page.isLocal = true;
    page.localDir = directoryOf(fetched.location.getString());
    m_log.LogDataSb("baseDir", page.localDir);
    m_log.LogDataSb("baseUrl", page.baseUrl);
    // Included files are in the page's charset; those of a wide page are taken as UTF-8.
    if (isWideCodePage(codePageByMark(textOf(fetched.bytes)))) {
        decodeDocument(fetched.bytes, StringBuffer(), _zvCharset(), page);
        processIncludes(page.html, page.localDir, 1);
        return true;
    }
    StringBuffer text;
    fetched.bytes.replaceChar(0, ' ');
    text.takeFromDb(fetched.bytes);
    processIncludes(text, page.localDir, 1);
    fetched.bytes.takeString(text);
    decodeDocument(fetched.bytes, StringBuffer(), _zvCharset(), page);
    return true;
}

void MhtmlConversion::takeGivenHtml(StringBuffer& utf8, MhtmlContext& page) {
    page.html.takeSb(utf8);
    for (const char* tag : {"<META", "<meta"}) page.html.replaceAllOccurancesBetween(tag, ">", "utf-16", "utf-8");
    getDeclaredCharset(page.html, page.charset);
    if (page.charset.getCodePage() != 0) {
        m_log.LogData("HtmlCharset", page.charset.getName());
    } else {
        m_log.LogInfo("No charset specified in HTML.");
        declareUtf8(page, m_log);
    }
}

// ---- One document ----

void MhtmlConversion::applyBaseTag(MhtmlContext& document) {
    StringBuffer href;
    if (!_zvHtmlHelp::getBase(document.html, href)) return;
    if (document.trust.cameOverHttp) href = buildFullUrl(document, href.getString());
    if (isHttpUrl(href)) {
        getRootAndBase(href, document);
        document.isLocal = false;
    } else if (!document.trust.cameOverHttp) {
        document.baseUrl = href;
    }
}

bool MhtmlConversion::convertHtml2(MhtmlContext& document) {
    LogContextExitor context(m_log, "convertHtml2");
    StringBuffer& html = document.html;
    applyBaseTag(document);
    if (!m_call.forMht) html.replaceCharAnsi('\r', ' ');
    html.trim2();
    normaliseTagNames(html);
    document.dropsScripts = !m_call.forMht || m_builder.m_noScripts ||
                            (!m_builder.m_preferMhtScripts && html.containsSubstring("<noscript>"));
    if (!m_call.forMht) {
        prependDocType(html);
        m_log.LogInfo("Removing IFRAME tags..");
        m_log.LogInfo("Removing HTML comments..");
    }
    if (document.dropsScripts) m_log.LogInfo("Removing NOSCRIPT tags..");

    const bool ok = rewriteReferences(document) && addResources(document);
    putBackUrls(document);
    if (!document.dropsScripts || removeActiveContent(html)) return ok;
    html.clear();
    return false;
}

bool MhtmlConversion::fillHtmlPart(MhtmlContext& document, MimeMessage2& part) {
    if (document.charset.getCodePage() != 0) part.setCharset(document.charset, m_log);
    part.setContentEncoding("quoted-printable", m_log);
    const bool isWhole = !document.html.isIncomplete();
    DataBuffer body;
    body.takeString(document.html);
    part.takeMimeBody(body);
    return isWhole;
}

// ---- The message ----

bool MhtmlConversion::convertHtml1(MhtmlContext& page, StringBuffer& out) {
    LogContextExitor context(m_log, "convertHtml1");
    writeDebugFile(m_builder.m_debugHtmlBefore, page.html);
    m_message.newMultipartRelated(m_log);
    MimeMessage2* const htmlPart = MimeMessage2::createNewObject();
    if (!htmlPart || !m_message.addPart(htmlPart)) return false;
    const bool converted = convertHtml2(page);

    _zvCharset declared;
    getDeclaredCharset(page.html, declared);
    m_log.LogData("htmlCharset", declared.getName());
    if (declared.getCodePage() == 0 && page.charset.getCodePage() != 0) {
        m_log.LogDataLong("CodePage1", page.charset.getCodePage());
        StringBuffer meta("</title><META http-equiv=\"Content-Type\" content=\"text/html;charset=");
        meta.append2(page.charset.getName(), "\">");
        page.html.replaceFirstOccurance("</title>", meta.getString(), false);
    }
    writeDebugFile(m_builder.m_debugHtmlAfter, page.html);
    const char* const type = isXml(page.html) ? "text/xml" : "text/html";
    htmlPart->setContentType(type, true, m_log);
    m_message.setSubType(type, m_log);
    const bool filled = fillHtmlPart(page, *htmlPart);
    return emit(out) && converted && filled;
}

// A page without resources is a message by itself.
bool MhtmlConversion::emit(StringBuffer& out) {
    MimeMessage2& htmlPart = *m_message.getPart(0);
    MimeMessage2& message = m_message.getNumParts() == 1 ? htmlPart : m_message;
    if (&message != &htmlPart) htmlPart.addReplaceHeaderFieldUtf8("Content-Location", m_pageUrl.getString(), m_log);
    message.addReplaceHeaderFieldUtf8("MIME-Version", "1.0", m_log);
    if (!m_call.forMht) {
        StringBuffer date;
        _zvDateParser::generateCurrentDateRFC822(date);
        message.addReplaceHeaderFieldUtf8("X-Unsent", "1", m_log);
        message.addReplaceHeaderFieldUtf8("Date", date.getString(), m_log);
    }
    return message.getMimeTextSb(out, false, m_log);
}
