/*
 * Reads the charset that an HTML text declares for itself, and converts HTML bytes to another
 * charset so that the declaration stays in step with the bytes. convertHtml takes the declared
 * charset, else the caller's default, else utf-8. It then brings the text into a code page where
 * tags can be matched byte by byte, takes out the old http-equiv declaration, puts a new one into
 * the head and converts once more if the target needs it. The search for meta tags and the
 * insertion into the head come from other methods of the same class.
 */
#include "core/buffers/DataBuffer.h"
#include "core/log/LogContextExitor.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/ConvertText.h"
#include "core/strings/parse/ParseEngine.h"
#include "core/text/_zvCharset.h"
#include "core/text/_zvUtf.h"
#include "core/text/CharsetNaming.h"
#include "core/text/CodePages.h"
#include "html/_zvHtmlHelp.h"

// Whether no tags that are read byte by byte can be in it.
static bool isWrong(const StringBuffer& charset) {
    // A name that yields code page 0 doesn't count as wrong, so getCharset2 accepts it as it
    // stands.
    const int codePage = CharsetNaming::GetCodePage_p(charset.getString());
    return codePage && !isAsciiBased(codePage);
}

// Answers with the first meta declaration that can be true, then tries the encoding of an XML
// declaration. A charset with wide code units can't be true where the tag was found byte by byte,
// so it is passed over and only noted in sawUnicode.
void _zvHtmlHelp::getCharset2(const char* html, StringBuffer& charset, bool& sawUnicode) {
    charset.clear();
    sawUnicode = false;
    if (!html) return;
    auto isUsable = [&] {
        if (!isWrong(charset)) return true;
        sawUnicode = sawUnicode || codeUnitSize(CharsetNaming::GetCodePage_p(charset.getString())) > 1;
        return false;
    };
    ParseEngine engine(html);
    StringBuffer cleanTag, content;
    unsigned int start;
    while (nextMetaTag(engine, start, cleanTag)) {
        // Only a quoted value is found here. In content="text/html; charset=utf-8" a letter
        // follows the equals sign, so the charset stays empty and the content is taken apart
        // below.
        getAttributeValue(cleanTag.getString(), "charset", charset);
        if (charset.getSize() == 0) {
            if (!getContent(cleanTag, "HTTP-EQUIV", "content-type", content)) continue;
            getParameter(content, "CHARSET=", charset);
        }
        if (isUsable()) return;
    }

    const char* encoding = strstr(html, "<?xml ") ? strstr(html, "encoding=\"") : nullptr;
    if (!encoding) return;
    // Ten characters are the word encoding, the equals sign and the quote. Without a closing quote
    // strcspn runs to the end of the text.
    encoding += 10;
    // A charset that was passed over in the loop may still be in here.
    charset.clear();
    charset.appendN(encoding, static_cast<unsigned int>(strcspn(encoding, "\"")));
    if (!isUsable()) charset.clear();
}

void _zvHtmlHelp::getCharset(const StringBuffer& html, StringBuffer& charset) {
    bool sawUnicode;
    getCharset2(html.getString(), charset, sawUnicode);
}

// "<meta charset=…>" stays: a new declaration goes in front of it, and the first one counts.
void _zvHtmlHelp::removeCharsetMetaTag(StringBuffer& html) {
    ParseEngine engine(html.getString());
    StringBuffer kept, cleanTag, content;
    unsigned int start, copied = 0;
    while (nextMetaTag(engine, start, cleanTag)) {
        if (!getContent(cleanTag, "HTTP-EQUIV", "content-type", content)) continue;
        // This tag begins at start, and the last removed one ended at copied. A meta tag that was
        // skipped above lies between the two and is kept.
        kept.appendN(html.pCharAt(copied), start - copied);
        copied = engine.position();
    }
    if (copied == 0) return;
    kept.appendN(html.pCharAt(copied), html.getSize() - copied);
    html.takeSb(kept);
}

bool _zvHtmlHelp::addCharsetMetaTag(StringBuffer& html, const char* charset, LogBase& log) {
    LogContextExitor context(log, "addCharsetMetaTag");
    if (log.m_verboseLogging) log.LogData("charset", charset);
    // insertIntoHead fails without a head tag, so a missing one is added first.
    ensureStructure(html);
    StringBuffer declaration("<META http-equiv=\"Content-Type\" content=\"text/html;charset=");
    declaration.append2(charset, "\">");
    if (insertIntoHead(html, declaration.getString())) return true;
    if (log.m_verboseLogging) log.LogError("Failed to replace HTML head tag.");
    return false;
}

void _zvHtmlHelp::CheckFixIsoToUtf8(StringBuffer& text, LogBase& log) {
    constexpr int kLatin1 = 28591;
    const unsigned int size = text.getSize();
    // Valid UTF-8 stays as it is. The bytes 63 61 66 E9 aren't valid, since two more bytes would
    // have to follow E9, so they are read as Latin-1 and E9 becomes C3 A9.
    if (size == 0 || _zvUtf::isValidUtf8(reinterpret_cast<const unsigned char*>(text.getString()), size, size)) return;
    DataBuffer utf8;
    if (convertWebText(kLatin1, text.getString(), size, utf8, log)) text.takeFromDb(utf8);
}

bool _zvHtmlHelp::convertHtml(DataBuffer& html, const char* toCharset, const char* defaultFromCharset,
                              StringBuffer& fromCharset, LogBase& log) {
    LogContextExitor context(log, "convertHtml");
    StringBuffer text;
    if (!text.append(html)) return html.fail();
    // The searches below read a C string and would end at the first zero byte.
    text.replaceNullsWithSpaces();
    bool sawUnicode;
    getCharset2(text.getString(), fromCharset, sawUnicode);
    // Without an XML encoding getCharset2 leaves the last charset it passed over in place. It must
    // not win over the default.
    if (isWrong(fromCharset)) fromCharset.clear();
    if (fromCharset.getSize()) {
        log.LogDataSb("charsetIndicatedInHtml", fromCharset);
    } else if (defaultFromCharset && *defaultFromCharset) {
        fromCharset.setString(defaultFromCharset);
        log.LogData("defaultFromCharset", defaultFromCharset);
    } else {
        fromCharset.setString("utf-8");
        log.LogInfo("Assuming the from charset is utf-8");
    }
    fromCharset.trim2();
    fromCharset.toLowerCase();

    _zvCharset from, to;
    from.setByName(fromCharset.getString());
    // A bad target doesn't end the conversion: with no code page in it, UTF-8 is the target below
    // and the new tag says so too.
    if (!to.setByName(toCharset)) {
        log.LogError("ToCharset is not valid.");
        log.LogData("ToCharset", toCharset);
    }
    // The tags are edited in UTF-8 when the target can't hold them byte by byte.
    const int target = to.getCodePage() ? to.getCodePage() : kUtf8;
    const int edited = isAsciiBased(target) ? target : kUtf8;
    if (from.getCodePage() && from.getCodePage() != edited) {
        DataBuffer converted;
        // Starts again from the bytes in html, because the zero bytes in text have become spaces.
        // In little-endian UTF-16 the letter A is 41 00 and would be lost.
        const int source = webCodePage(from.getCodePage(), html.getData2(), html.getSize());
        convertHtmlText(source, edited, html.getData2(), html.getSize(), converted, &log);
        text.takeFromDb(converted);
        text.replaceNullsWithSpaces();
    }
    removeCharsetMetaTag(text);
    addCharsetMetaTag(text, to.getCodePage() ? toCharset : "utf-8", log);
    html.clear();
    if (text.isIncomplete()) html.fail();
    if (edited == target) {
        html.append(text);
    } else {
        convertHtmlText(edited, target, text.getString(), text.getSize(), html, &log);
    }
    return true;
}
