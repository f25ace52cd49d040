// HTML documents and character references.
#include "core/base/MethodCall.h"
#include "core/files/FileSys.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/ConvertText.h"
#include "core/strings/XString.h"
#include "core/text/CodePages.h"
#include "html/_zvHtmlHelp.h"
#include "objects/ClsCharset.h"

// ---- The declared charset ----

static bool declaredCharset(const DataBuffer& html, StringBuffer& charset) {
    // The search needs a text without nulls, so it gets a copy and the caller's bytes stay as they
    // are.
    StringBuffer text;
    text.append(html);
    text.replaceNullsWithSpaces();
    _zvHtmlHelp::getCharset(text, charset);
    return charset.getSize() != 0;
}

bool ClsCharset::GetHtmlCharset(const DataBuffer& html, XString& out) {
    MethodCall call(*this, "GetHtmlCharset");
    StringBuffer charset;
    const bool found = declaredCharset(html, charset) || failWith(m_log, "The HTML names no charset.");
    // The name is stored before found counts, so after a failed search out takes the empty one.
    return out.takeFromUtf8Sb(charset) && found;
}

bool ClsCharset::GetHtmlFileCharset(const XString& path, XString& out) {
    MethodCall call(*this, "GetHtmlFileCharset");
    DataBuffer html;
    StringBuffer charset;
    // A file that can't be loaded isn't searched, and the log doesn't blame its HTML for naming no
    // charset.
    const bool found = html.loadFileX(path, m_log) &&
                       (declaredCharset(html, charset) || failWith(m_log, "The HTML names no charset."));
    m_log.LogDataSb("charset", charset);
    return out.takeFromUtf8Sb(charset) && found;
}

// ---- Documents ----

// False only when memory is short or a charset unknown.
bool ClsCharset::convertDocument(const DataBuffer& in, DataBuffer& out) {
    // All work is done on this copy, so in and out may be the same buffer, as in ConvertHtmlFile.
    DataBuffer html(in);
    if (!knowsCharsets() || html.isIncomplete()) return false;
    // ASCII letters in UTF-16 have a null as every other byte. Without the nulls they are plain
    // one-byte text, and it is this form that keepInput gets.
    if (html.altBytesNull()) html.dropNullBytes();
    keepInput(html);
    StringBuffer fromCharset;
    _zvHtmlHelp::convertHtml(html, m_to.m_name.getString(), m_from.m_name.getString(), fromCharset, m_log);
    m_log.LogDataSb("fromCharset", fromCharset);
    keepOutput(html);
    // The last use of html, since its bytes go to out here; keepOutput has to come before.
    out.takeData(html);
    return !out.isIncomplete();
}

bool ClsCharset::ConvertHtml(const DataBuffer& in, DataBuffer& out) {
    MethodCall call(*this, "ConvertHtml");
    m_log.LogDataSb("toCharset", m_to.m_name);
    return call.ends(convertDocument(in, out));
}

bool ClsCharset::ConvertHtmlFile(const XString& inPath, const XString& outPath) {
    MethodCall call(*this, "ConvertHtmlFile");
    m_log.LogDataX("inFilename", inPath);
    m_log.LogDataX("outFilename", outPath);
    DataBuffer html;
    bool ok = html.loadFileX(inPath, m_log);
    if (!ok) {
        m_log.LogError("Failed to load input file");
    } else if (html.empty()) {
        // An empty file is a failure here and leaves the output file alone. ConvertHtml makes no
        // such check on its input.
        m_log.LogError("HTML file is empty.");
        m_log.LogDataX("html_file", inPath);
        ok = false;
    } else {
        m_log.LogDataSb("toCharset", m_to.m_name);
        ok = convertDocument(html, html) && writeOutput(outPath, html);
    }
    return call.ends(ok);
}

// ---- Character references to characters ----

// False only when memory is short or a charset unknown.
bool ClsCharset::decodeReferences(StringBuffer& utf8, DataBuffer& out) {
    // The text has to be UTF-8 and is rewritten in place, so callers pass one that they no longer
    // need. What comes out is in the target charset, without a mark.
    if (!knowsCharsets() || utf8.isIncomplete()) return false;
    utf8.decodeAllXmlSpecialUtf8();
    _zvHtmlHelp::DecodeEntities(utf8, out, m_to.m_codePage, m_log);
    keepOutput(out);
    return !out.isIncomplete();
}

bool ClsCharset::HtmlEntityDecode(const DataBuffer& in, DataBuffer& out) {
    MethodCall call(*this, "HtmlEntityDecode");
    DataBuffer html(in), utf8;
    narrow(html);
    keepInput(html);
    StringBuffer text;
    // Bytes that don't fit the source charset are read as ANSI text instead. With UTF-8 as the
    // source, a lone byte E9 between ASCII letters takes that way.
    if (const int codePage = pageToRead(kUtf8); conforms(codePage, html)) {
        convertText(codePage, kUtf8, html.getData2(), html.getSize(), utf8);
        text.takeFromDb(utf8);
    } else {
        text.takeFromDb(html);
        // This form works on one-byte letters, so it has to run before the text becomes UTF-8.
        text.decodeAllXmlSpecialIso();
        text.cvAnsiToUtf8();
    }
    // decodeReferences checks only the text made from html. A copy cut short by lack of memory has
    // to be noticed here.
    return call.ends(!html.isIncomplete() && decodeReferences(text, out));
}

bool ClsCharset::decodeFile(const XString& inPath, const XString& outPath) {
    bool exists = false;
    // Only whether the file exists is of interest; the size is dropped.
    FileSys::fileSizeX_64(inPath, &m_log, exists);
    if (!exists) return failWith(m_log, "Failed to get file size.");
    m_log.LogDataLong("toCodePage", m_to.m_codePage);
    DataBuffer html, utf8, decoded, out;
    if (!html.loadFileX(inPath, m_log)) return failWith(m_log, "Failed to load input file");
    keepInput(html);
    StringBuffer charset;
    int codePage = m_from.m_codePage;
    if (declaredCharset(html, charset)) {
        m_log.LogDataSb("HtmlCharset", charset);
        XString name;
        name.takeFromUtf8Sb(charset);
        // A declared name that is unknown gives 0, and the page of m_from stays in use.
        if (const int declared = CharsetToCodePage(name)) codePage = declared;
    } else {
        m_log.LogInfo("No charset META tag found in HTML. Using FromCharset");
        m_log.LogDataLong("fromCodePage", codePage);
    }
    // The mark is asked last, so it overrules the declared charset as well as m_from, within the
    // limits of takeMark.
    const unsigned int mark = takeMark(html, codePage);
    convertWebText(codePage, html.getData2() + mark, html.getSize() - mark, utf8, m_log);
    StringBuffer text;
    text.takeFromDb(utf8);
    if (!decodeReferences(text, decoded)) return false;
    // The target's mark is written whenever its charset has one; unlike for ConvertFile, there is
    // no variant without.
    appendMark(out);
    return out.append(decoded) && writeOutput(outPath, out);
}

bool ClsCharset::HtmlEntityDecodeFile(const XString& inPath, const XString& outPath) {
    MethodCall call(*this, "HtmlEntityDecodeFile");
    return call.ends(decodeFile(inPath, outPath));
}

bool ClsCharset::HtmlDecodeToStr(const XString& in, XString& out) {
    MethodCall call(*this, "HtmlDecodeToStr");
    return call.ends(out.copyFromX(in) && out.entityDecode());
}

// ---- And back ----

static bool encodeReferences(const XString& in, const char* opening, void (*write)(unsigned int, char*), XString& out) {
    StringBuffer text;
    DataBuffer characters;
    // Code page 12000 is UTF-32, little-endian, so four bytes are one whole character, also beyond
    // the 16-bit range: U+1F600 becomes the single reference &#128512; and not two halves.
    convertText(kUtf8, 12000, in.getUtf8(), in.getSizeUtf8(), characters);
    for (unsigned int i = 0; i < characters.getSize(); i += 4) {
        const unsigned int character = zvGetUnaligned32(true, characters.getDataAt2(i));
        // ASCII passes unchanged, & and < included. Markup and references already in the text stay
        // what they are.
        if (character < 0x80) {
            text.appendChar(static_cast<char>(character));
            continue;
        }
        // The largest number of 32 bits has ten decimal digits, which leaves room for the closing
        // null.
        char digits[12];
        write(character, digits);
        text.append3(opening, digits, ";");
    }
    return !characters.isIncomplete() && !text.isIncomplete() && out.takeFromUtf8Sb(text);
}

bool ClsCharset::EntityEncodeDec(const XString& in, XString& out) {
    return encodeReferences(
        in, "&#", [](unsigned int c, char* digits) { zv_uint32_to_str(c, digits); }, out);
}

bool ClsCharset::EntityEncodeHex(const XString& in, XString& out) { return encodeReferences(in, "&#x", zv_x, out); }
