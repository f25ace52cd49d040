// Style sheets are written into the document, with what they import. Their pictures become parts.
#include <algorithm>
#include <optional>

#include "core/log/LogContextExitor.h"
#include "mail/mht/MhtmlConversion.h"
#include "mail/mht/MhtText.h"
#include "net/url/ZelvaneUrl.h"

namespace {

// A string, or else what stands before one of the stops. Answers what follows it; null when the text ends first.
const char* readReference(const char* p, const char* stops, StringBuffer& out) {
    const bool isQuoted = *p == '"' || *p == '\'';
    const char* const end = isQuoted ? strchr(p + 1, *p) : strpbrk(p, stops);
    if (!end) return nullptr;
    appendRange(p + isQuoted, end, out);
    out.trim2();
    if (out.charAt(0) == '\'' && out.lastChar() == '\'') out.removeCharOccurances('\'');
    return end + isQuoted;
}

// Where the text is if there is no comment; null when one never ends.
const char* skipComment(const char* p) {
    if (strncmp(p, "/*", 2) != 0) return p;
    const char* const end = strstr(p + 2, "*/");
    return end ? end + 2 : nullptr;
}

// Null when there is none outside of comments.
const char* findImport(const char* p) {
    const char* rule = stristr(p, "@import");
    while (rule) {
        const size_t comment = std::string_view(p, static_cast<size_t>(rule - p)).find("/*");
        if (comment == std::string_view::npos) return rule;
        p = skipComment(p + comment);
        if (!p) return nullptr;
        if (p > rule) rule = stristr(p, "@import");
    }
    return nullptr;
}

// Behind the ";" of the rule; null when it has none. `media` is for what the sheet is meant.
const char* readImportRule(const char* rule, StringBuffer& reference, StringBuffer& media) {
    const char* p = skipWhiteSpace(rule + strlen("@import"));
    if (beginsNoCase(p, "url(")) p = skipWhiteSpace(p + strlen("url("));
    p = readReference(p, ");", reference);
    const char* const end = p ? strchr(p, ';') : nullptr;
    if (!end) return nullptr;
    appendRange(p + strspn(p, " \t\r\n)"), end, media);
    media.trim2();
    for (const char* other : {"layer", "supports"}) {
        if (media.beginsWithIgnoreCase(other)) media.clear();
    }
    return end + 1;
}

enum class UrlUse { kNone, kPicture, kOther };

// What a declaration names by its url(), judged by the text before that, in which every comment ends.
UrlUse useOfUrl(std::string_view declaration) {
    const char* p = skipWhiteSpace(declaration.data());
    while (strncmp(p, "/*", 2) == 0) p = skipWhiteSpace(skipComment(p));
    const size_t colon = declaration.find(':', static_cast<size_t>(p - declaration.data()));
    if (colon == declaration.npos || *p == '@') return UrlUse::kNone;
    StringBuffer name;
    appendRange(p, declaration.data() + colon, name);
    name.trim2();
    for (const char* other : {"src", "behavior", "-moz-binding"}) {  // fonts and scripts
        if (name.equalsIgnoreCase(other)) return UrlUse::kOther;
    }
    return UrlUse::kPicture;
}

// Some servers send a sheet with HTML's style tags around it.
void removeStyleTags(StringBuffer& text) {
    StringBuffer out;
    const char* p = text.getString();
    for (const char* next = p; (next = strchr(next, '<'));) {
        if (!beginsNoCase(next, "<style") && !beginsNoCase(next, "</style")) {
            ++next;
            continue;
        }
        const MarkupTag tag(next);
        appendRange(p, tag.isWhole() && tag.is("style") ? next : tag.end(), out);
        p = next = tag.end();
    }
    out.append(p);
    text.takeSb(out);
}

}  // namespace

StringBuffer MhtmlConversion::resolveInSheet(const Sheet& sheet, const StringBuffer& reference) {
    const char* const text = reference.getString();
    if (sheet.address.getSize() == 0) return buildFullImageUrl(sheet.document, text);
    if (hasScheme(text) || hasDrive(text) || *text == '#') return reference;
    StringBuffer url;
    if (isHttpUrl(sheet.address)) {
        ZelvaneUrl::CombineUrl(sheet.address, reference, url);
    } else {
        url.append2(*text == '/' ? "" : directoryOf(sheet.address.getString()).getString(), text);
    }
    return url;
}

// From then on the sheet's address and trust are those of what it names.
bool MhtmlConversion::fetchSheet(Sheet& sheet, StringBuffer& text) {
    Fetched fetched;
    if (!getImage(sheet.address, sheet.trust, sheet.document.localDir, fetched)) {
        warnOfMissing(sheet.address, fetched);
        return false;
    }
    sheet.trust = sheet.trust.following(sheet.address);
    if (isHttpUrl(sheet.address)) sheet.address = fetched.location;
    if (fetched.bytes.beginsWith("\xEF\xBB\xBF", 3)) fetched.bytes.removeHead(3);
    fetched.bytes.replaceChar(0, ' ');
    text.takeFromDb(fetched.bytes);
    const int codePage = sheet.document.charset.getCodePage();
    if (codePage != 0 && !text.isValidUtf8()) text.convertEncoding(codePage == kUtf8 ? 1252 : codePage, kUtf8, m_log);
    removeStyleTags(text);
    return true;
}

// ---- Imports ----

// False when the rule is to stay. That of a sheet which is there already, or can't be had, goes.
bool MhtmlConversion::importSheet(const Sheet& importer, const StringBuffer& reference, StringBuffer& out) {
    Sheet sheet{importer.document, resolveInSheet(importer, reference), importer.trust, importer.level + 1};
    if (!mayFetch(sheet.trust, sheet.address)) return false;
    m_log.LogDataUrl("StyleUrlQP", sheet.address.getString());
    if (sheet.document.importedSheets.count(sheet.address.getString())) return true;
    if (!mayGoOn(sheet.level)) return false;
    sheet.document.importedSheets.insert(sheet.address.getString());
    StringBuffer text, rewritten;
    if (!fetchSheet(sheet, text)) return true;
    handleStyleImports(sheet, text, rewritten);
    rewritten.replaceAllOccurances("</", "<\\/");  // it mustn't end the element
    out.append2(rewritten.getString(), "\n");
    return true;
}

void MhtmlConversion::handleStyleImports(const Sheet& sheet, const StringBuffer& text, StringBuffer& out) {
    const char* p = text.getString();
    while (const char* const rule = findImport(p)) {
        StringBuffer before, reference, media, imported;
        const char* const end = readImportRule(rule, reference, media);
        if (!end) break;
        appendRange(p, rule, before);
        updateStyleUrls(sheet, before, out);
        if (!importSheet(sheet, reference, imported)) {
            appendRange(rule, end, out);
        } else if (media.getSize() == 0 || imported.getSize() == 0) {
            out.append(imported);
        } else {
            out.append3("@media ", media.getString(), "{\n");
            out.append2(imported.getString(), "}\n");
        }
        p = end;
    }
    updateStyleUrls(sheet, p, out);
}

// ---- What the declarations name ----

// Of what follows "url(". Answers where the text goes on; null when nothing closes it.
const char* MhtmlConversion::updateStyleUrl(const Sheet& sheet, const char* argument, bool isPicture,
                                            StringBuffer& out) {
    StringBuffer reference;
    const char* const start = skipWhiteSpace(argument);
    const char* const end = readReference(start, ")", reference);
    if (!end) return nullptr;
    StringBuffer url = resolveInSheet(sheet, reference);
    if (reference.getSize() == 0 || !mayFetch(sheet.trust, url)) {
        appendRange(argument, end, out);
        return end;
    }
    m_log.LogDataUrl("combinedBgUrl", url.getString());
    if (isPicture && toBeEmbedded(url)) url = referenceTo(addUrlToUniqueList(sheet.document, url, sheet.trust));
    const char* quote = "";
    if (*start == '\'' && !url.containsChar('\'')) {
        quote = "'";
    } else if (*start == '"' || url.containsAnyOf(" ()'")) {
        quote = "\"";
    }
    url.replaceAllOccurances("\"", "%22");
    out.append3(quote, url.getString(), quote);
    return end;
}

void MhtmlConversion::updateStyleUrls(const Sheet& sheet, const StringBuffer& text, StringBuffer& out) {
    const char* written = text.getString();
    const char* declaration = written;
    std::optional<UrlUse> use;
    for (const char* p = written; m_call.forMht && *(p += strcspn(p, ";{}(/")) != 0;) {
        if (*p == '/') {
            const char* const end = skipComment(p);
            if (!end) break;
            p = std::max(end, p + 1);
            continue;
        }
        if (*p++ != '(') {
            declaration = p;
            use.reset();
            continue;
        }
        if (p - declaration < 4 || !beginsNoCase(p - 4, "url(")) continue;
        if (!use) use = useOfUrl({declaration, static_cast<size_t>(p - 4 - declaration)});
        if (*use == UrlUse::kNone) continue;
        appendRange(written, p, out);
        written = p;
        p = updateStyleUrl(sheet, p, *use == UrlUse::kPicture, out);
        if (!p) break;
        written = p;
    }
    out.append(written);
}

// ---- Whole sheets ----

bool MhtmlConversion::downloadStyle(Sheet sheet, const StringBuffer& attributes, StringBuffer& out) {
    LogContextExitor context(m_log, "downloadStyle");
    m_log.LogDataUrl("urlOrFilepath", sheet.address.getString());
    StringBuffer text, rewritten;
    if (!mayGoOn(0) || !fetchSheet(sheet, text)) return false;
    handleStyleImports(sheet, text, rewritten);
    rewritten.replaceAllOccurances("</", "<\\/");
    return out.append3("\n<style type=\"text/css\"", attributes.getString(), ">\n<!--\n") &&
           out.append2(rewritten.getString(), "\n-->\n</style>\n");
}

// They are the caller's, so they may be files whatever the page is.
void MhtmlConversion::addExtraStyleSheets(MhtmlContext& document, StringBuffer& out) {
    const ExtPtrArraySb& addresses = m_builder.m_styleSheets;
    LogContextExitor context(m_log, "addExtraStyleSheets", addresses.getSize() > 0);
    for (int i = 0; i < addresses.getSize(); ++i) {
        if (downloadStyle({document, *addresses.sbAt(i), MhtmlTrust()}, StringBuffer(), out)) out.appendChar('\n');
    }
}
