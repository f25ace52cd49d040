// The walk over a document's tags. What it doesn't change stays byte for byte.
#include <utility>

#include "core/log/LogContextExitor.h"
#include "core/strings/names/ZelvaneUuid.h"
#include "html/_zvHtmlHelp.h"
#include "mail/mht/MhtmlConversion.h"
#include "mail/mht/MhtText.h"

namespace {

// Covers the opening of a conditional comment as well as the short forms that stand around content
// meant for other browsers. The comparison is case-sensitive and looks at the beginning only.
bool isConditionalComment(const char* p) {
    for (const char* start : {"<!--[if", "<!-->", "<!-- -->", "<!--<![endif]"}) {
        if (strncmp(p, start, strlen(start)) == 0) return true;
    }
    return false;
}

bool containsAny(const StringBuffer& text, std::initializer_list<const char*> pieces) {
    for (const char* piece : pieces) {
        if (text.containsSubstringNoCase(piece)) return true;
    }
    return false;
}

bool isImageName(const StringBuffer& text) {
    for (const char* extension : {".gif", ".jpg", ".bmp", ".png"}) {
        // The name must be longer than the extension, so ".gif" alone is not an image name.
        if (text.getSize() > strlen(extension) && text.endsWithIgnoreCase(extension)) return true;
    }
    return false;
}

void generateContentId(StringBuffer& out) {
    ZelvaneUuid::appendUuid(out);
    // Lower case is applied before the prefix is added. putBackUrls searches for "cid:CID-" with
    // capitals and would miss a prefix in lower case.
    out.toLowerCase();
    out.prepend("CID-");
}

}  // namespace

// Each member that handles a tag leaves what is to be written in m_tag: at first the tag as it was found.
class MhtmlConversion::Walk {
  public:
    Walk(MhtmlConversion& conversion, MhtmlContext& document)
        : m_conversion(conversion), m_document(document), m_log(conversion.m_log), m_forMht(conversion.m_call.forMht) {}

    // Copies the text between the tags and lets takeTag or takeOther deal with what begins at each
    // "<". The page itself must not change before the end, since p, m_keptUntil and the ends found
    // by the searches all point into it. If the output is incomplete, the page stays as it was.
    bool run() {
        const char* p = m_document.html.getString();
        while (const char* const next = strchr(p, '<')) {
            appendRange(p, next, m_out);
            p = MarkupTag::beginsAt(next) ? takeTag(MarkupTag(next)) : takeOther(next);
        }
        if (!m_out.append(p) || m_out.isIncomplete()) return false;
        m_document.html.takeSb(m_out);
        return true;
    }

  private:
    // ---- These answer where the walk goes on ----

    // What a conditional comment holds is walked like the rest: word processors put images there.
    const char* takeOther(const char* p) {
        if (p >= m_keptUntil && strncmp(p, "<!--", 4) == 0) {
            // The search begins two characters in, at the dashes, so that the short form "<!-->"
            // is found to close itself. An ordinary comment is left out of the output. For a
            // conditional one m_keptUntil is moved to its end, so that a "<!--" inside it isn't
            // taken for a comment of its own.
            const char* const end = m_commentEnd.behind(p + 2);
            if (end && !isConditionalComment(p)) return end;
            if (end) m_keptUntil = end;
        }
        m_out.appendChar('<');
        return p + 1;
    }

    const char* takeTag(const MarkupTag& tag) {
        if (tag.isWhole() && !tag.isEndTag()) {
            if (tag.is("script")) return takeScript(tag);
            if (tag.is("style")) return takeStyle(tag);
            if (tag.is("iframe") && !m_forMht) return removeIframe(tag);
        }
        // Only the tags go, not what is between them: without scripts, the content of NOSCRIPT is
        // what the reader should see.
        if (tag.is("noscript") && m_document.dropsScripts) return tag.end();
        // The extra sheets are written once, at the first closing HEAD tag and in front of it,
        // because the tag itself is appended further down. The exchange stands last in the
        // condition, so that other tags don't use up the flag.
        if (tag.isEndTag() && tag.is("head") && !std::exchange(m_hasExtraSheets, true))
            m_conversion.addExtraStyleSheets(m_document, m_out);
        load(tag);
        if (tag.isWhole() && !tag.isEndTag()) rewrite(tag);
        m_out.append(m_tag);
        return tag.end();
    }

    const char* takeScript(const MarkupTag& tag) {
        const char* end = m_scriptEnd.behind(tag.end());
        if (!end) m_log.LogError("Unclosed SCRIPT tag!");
        if (m_document.dropsScripts) {
            // When an unclosed script is dropped, it is taken to reach to the end of the next
            // comment. If there is none either, only the tag goes and the text behind it stays.
            if (!end) end = m_commentEnd.behind(tag.end());
            return end ? end : tag.end();
        }
        load(tag);
        updateSrcRef(true);
        m_out.append(m_tag);
        // The body is copied without being walked, so a "<" in the code is not mistaken for a tag.
        if (end) appendRange(tag.end(), end, m_out);
        return end ? end : tag.end();
    }

    const char* takeStyle(const MarkupTag& tag) {
        appendRange(tag.begin(), tag.end(), m_out);
        const char* const end = m_styleEnd.find(tag.end());
        if (!end) {
            m_log.LogError("Unclosed STYLE tag!");
            return tag.end();
        }
        StringBuffer text;
        appendRange(tag.end(), end, text);
        // The sheet's URL is empty because the sheet stands in the document itself. The walk then
        // goes on at the closing tag, which is written like any other end tag.
        m_conversion.handleStyleImports({m_document, StringBuffer(), m_document.trust}, text, m_out);
        return end;
    }

    const char* removeIframe(const MarkupTag& tag) {
        if (const char* const end = m_iframeEnd.behind(tag.end())) return end;
        m_log.LogError("Unclosed IFRAME!");
        return tag.end();
    }

    // ---- The tag at hand ----

    void load(const MarkupTag& tag) {
        m_tag.weakClear();
        // m_cleaned always belongs to the tag in m_tag. Emptying it makes attribute() clean the
        // new tag at the first question, and tags that are never asked about cost nothing.
        m_cleaned.weakClear();
        appendRange(tag.begin(), tag.end(), m_tag);
    }

    StringBuffer attribute(const char* name) {
        if (m_cleaned.getSize() == 0) m_conversion.cleanHtmlTag(m_tag, m_cleaned);
        StringBuffer value;
        _zvHtmlHelp::getAttributeValue2(m_cleaned.getString(), name, value);
        // The entities are resolved and plain ampersands are written as entities again:
        // "a&#47;b?x=1&#38;y=2" becomes "a/b?x=1&amp;y=2".
        if (value.containsSubstring("&#")) {  // some write a URL's slashes and ampersands so
            value.decodeAllXmlSpecialUtf8();
            value.replaceAllOccurances("&", "&amp;");
        }
        return value;
    }

    // Builds m_tag anew from m_cleaned, so attribute() must have been called before. Since
    // m_cleaned itself is not updated, a second call for the same tag would undo the first; each
    // kind of tag therefore changes one attribute this way at most. A value without quotes leaves
    // the tag as it is.
    void updateAttributeValue(const char* name, StringBuffer value) {
        // The space in front keeps " src=" from matching inside "data-src=".
        StringBuffer opening(" ");
        opening.append2(name, "=");
        const char* const found = stristr(m_cleaned.getString(), opening.getString());
        const char* const quote = found ? found + opening.getSize() : "";
        const char* const end = *quote == '"' || *quote == '\'' ? strchr(quote + 1, *quote) : nullptr;
        if (!end) return;
        if (*quote == '"') {
            value.replaceAllOccurances("\"", "%22");
        } else {
            value.replaceAllOccurances("'", "%27");
        }
        m_tag.weakClear();
        appendRange(m_cleaned.getString(), quote + 1, m_tag);
        m_tag.append2(value.getString(), end);
    }

    // False for what isn't to be fetched.
    bool resolve(const StringBuffer& reference, const char* label, StringBuffer& url) {
        url = m_conversion.buildFullImageUrl(m_document, reference.getString());
        if (!m_conversion.mayFetch(m_document.trust, url)) return false;
        m_log.LogDataUrl(label, url.getString());
        return true;
    }

    MhtmlResource& collect(const StringBuffer& url) {
        return m_conversion.addUrlToUniqueList(m_document, url, m_document.trust);
    }

    // ---- By kind of tag ----

    void rewrite(const MarkupTag& tag) {
        if (tag.is("a") || tag.is("area")) {
            makeAbsoluteUrl("href");
            // This must follow the change of "href", which rebuilds the tag from its cleaned form
            // and would throw away any changes made to the mouse-over code before.
            if (!m_document.dropsScripts && m_tag.containsSubstringNoCase("onmouseover")) updateMouseOvers();
        } else if (tag.is("img") || beginsNoCase(tag.name().data(), "v:")) {
            updateImage(tag.is("img"));
        } else if (tag.is("frame") || tag.is("iframe")) {
            updateFrame();
        } else if (tag.is("body") || tag.is("table") || tag.is("td")) {
            updateTagBackgroundImage();
        } else if (tag.is("input")) {
            updateSrcRef(false);
        } else if (tag.is("link")) {
            updateLinkHref();
        } else if (tag.is("embed") || tag.is("form")) {
            makeAbsoluteUrl(tag.is("form") ? "action" : "src");
        } else if (tag.is("object")) {
            // With a codebase, the data attribute is relative to that and not to the page, so it
            // is left alone.
            if (attribute("codebase").getSize() == 0) makeAbsoluteUrl("data");
        } else if (tag.is("video") || tag.is("audio") || tag.is("source") || tag.is("track")) {
            makeAbsoluteUrl("src");
        }
    }

    // Always by URL, so that the part is found without the page's help.
    void updateFrame() {
        const StringBuffer source = attribute("src");
        StringBuffer url;
        if (source.equals("\\") || (source.getSize() == 0 && !m_forMht)) return m_tag.weakClear();
        if (source.getSize() == 0 || !resolve(source, "frameUrl", url)) return;
        // The resource may be known already, as an image for example. The mark makes it a frame
        // for all who refer to it, and describePart then gives it the location that this tag
        // points to.
        collect(url).isFrame = true;
        updateAttributeValue("src", url);
    }

    void updateImage(bool isImg) {
        const StringBuffer source = attribute("src");
        StringBuffer url;
        if (source.equals("\\") || (source.getSize() == 0 && isImg && !m_forMht)) return m_tag.weakClear();
        if (source.getSize() == 0 || !resolve(source, "imageUrl", url)) return;
        const bool isEmbedded = m_conversion.toBeEmbedded(url);
        m_log.LogDataLong("toBeEmbedded", isEmbedded);
        // An image that is not to be embedded keeps its source exactly as the page wrote it.
        if (isEmbedded) updateAttributeValue("src", m_conversion.referenceTo(collect(url)));
    }

    void updateSrcRef(bool isScript) {
        const StringBuffer source = attribute("src");
        StringBuffer url;
        if (source.getSize() == 0 || !resolve(source, "srcUrl", url)) return;
        // The pieces may stand anywhere in the URL, so "lib.js?v=3" is packed. A script whose URL
        // has none of them is not collected, but its reference is made absolute.
        const bool isPacked = !isScript || containsAny(url, {".js", ".cfm", ".htm", ".vbs", ".asp"});
        updateAttributeValue("src", isPacked ? m_conversion.referenceTo(collect(url)) : url);
    }

    void updateMouseOvers() {
        StringBuffer out;
        const char* p = m_tag.getString();
        // Takes the quoted texts pair by pair. In swap('pic','over.gif') the first is copied
        // unchanged, and the second becomes a reference to the packed image. A last quote without
        // a partner is copied with the rest of the tag.
        for (const char *open, *close; (open = strchr(p, '\'')) && (close = strchr(open + 1, '\'')); p = close + 1) {
            StringBuffer text, url;
            appendRange(open + 1, close, text);
            if (isImageName(text) && resolve(text, "mouseOverUrl", url)) text = m_conversion.referenceTo(collect(url));
            appendRange(p, open + 1, out);
            out.append2(text.getString(), "'");
        }
        out.append(p);
        m_tag.takeSb(out);
    }

    void updateTagBackgroundImage() {
        StringBuffer url;
        // A quick look at the raw tag spares most table cells the cleaning.
        if (!m_tag.containsSubstringNoCase("background")) return;
        const StringBuffer source = attribute("background");
        if (source.getSize() == 0 || !resolve(source, "bgUrl", url)) return;
        // A background that looks like a page, or is not to be embedded, still gets its absolute
        // URL.
        const bool isEmbedded = !isHtmlUrl(url) && m_conversion.toBeEmbedded(url);
        updateAttributeValue("background", isEmbedded ? m_conversion.referenceTo(collect(url)) : url);
    }

    void makeAbsoluteUrl(const char* name) {
        const StringBuffer value = attribute(name);
        const bool isScript = value.beginsWithIgnoreCase("javascript:");
        if (value.getSize() == 0 || value.beginsWithIgnoreCase("mailto:") || (isScript && !m_document.dropsScripts))
            return;
        // A script link in a page that loses its scripts, and a bare "#", become an empty
        // reference, which buildFullUrl turns into the base URL if there is one. A named fragment
        // such as "#top" passes through unchanged.
        const char* const reference = isScript || value.equals("#") ? "" : value.getString();
        updateAttributeValue(name, m_conversion.buildFullUrl(m_document, reference));
    }

    void updateLinkHref() {
        StringBuffer kind = attribute("type");
        // The rel attribute counts only where the type is missing.
        if (kind.getSize() == 0) kind = attribute("rel");
        if (!kind.equalsIgnoreCase("text/css") && !kind.equalsIgnoreCase("stylesheet")) return makeAbsoluteUrl("href");
        StringBuffer href = attribute("href");
        if (href.getSize() == 0) {
            m_log.LogError("Cannot find href in link tag");
            return m_log.LogDataSb("link_tag", m_cleaned);
        }
        const StringBuffer media = attribute("media");
        if (m_log.m_verboseLogging) m_log.LogDataSb("mediaAttribute", media);
        // A sheet meant for print alone, say, is removed along with its tag. Without a media
        // attribute the sheet applies everywhere and is kept.
        if (media.getSize() > 0 && !containsAny(media, {"screen", "all"})) {
            if (m_log.m_verboseLogging) m_log.LogInfo("Skipping this link tag..");
            return m_tag.weakClear();
        }
        if (href.charAt(0) == '\'' && href.lastChar() == '\'') href.removeCharOccurances('\'');
        inlineStyleSheet(m_conversion.buildFullImageUrl(m_document, href.getString()));
    }

    void inlineStyleSheet(const StringBuffer& url) {
        StringBuffer attributes, element;
        for (const char* name : {"media", "scoped", "title"}) {
            StringBuffer value = attribute(name);
            if (value.is7bit(0)) value.toLowerCase();
            // The values are written between double quotes below, so a quote inside one has to be
            // escaped.
            value.replaceAllOccurances("\"", "&quot;");
            if (value.getSize() == 0) continue;
            attributes.append3(" ", name, "=\"");
            attributes.append2(value.getString(), "\"");
        }
        if (!m_conversion.mayFetch(m_document.trust, url)) return;
        // The sheet's own URL goes along, as its imports and images are relative to it and not to
        // the page. If the download fails, m_tag is not touched and the link is written as it was
        // found.
        if (!m_conversion.downloadStyle({m_document, url, m_document.trust}, attributes, element)) {
            m_log.LogError("Failed to download style sheet");
            return m_log.LogDataUrl("style_sheet_url", url.getString());
        }
        LogContextExitor context(m_log, "external_content");
        m_log.LogDataUrl("contentLocation1", url.getString());
        m_log.LogInfo("Successfully added content (1)");
        m_tag.takeSb(element);
    }

    MhtmlConversion& m_conversion;
    MhtmlContext& m_document;
    LogBase& m_log;
    const bool m_forMht;
    StringBuffer m_out, m_tag, m_cleaned;
    CloserSearch m_commentEnd{"-->"}, m_scriptEnd{"</script"}, m_styleEnd{"</style"}, m_iframeEnd{"</iframe"};
    const char* m_keptUntil = m_document.html.getString();  // the end of a conditional comment
    bool m_hasExtraSheets = false;
};

bool MhtmlConversion::rewriteReferences(MhtmlContext& document) { return Walk(*this, document).run(); }

void MhtmlConversion::cleanHtmlTag(const StringBuffer& tag, StringBuffer& out) {
    _zvHtmlHelp::cleanHtmlTag(tag.getString(), out, m_builder.m_debugTagCleaning ? &m_log : nullptr);
}

bool MhtmlConversion::toBeEmbedded(const StringBuffer& url) const {
    // With m_embedLocalOnly set, images on the web stay where they are and only local ones become
    // parts.
    return m_builder.m_embedImages && !(m_builder.m_embedLocalOnly && isHttpUrl(url));
}

MhtmlResource& MhtmlConversion::addUrlToUniqueList(MhtmlContext& document, const StringBuffer& url,
                                                   const MhtmlTrust& trust) {
    // The same relative path in two directories names two files.
    std::string key = hasScheme(url.getString()) ? "" : document.localDir.getString();
    // A URL with a scheme is its own key, so all documents share one entry for it. The trust and
    // content ID of an entry are those given when it was first found.
    const auto [place, isNew] = m_resources.try_emplace(key.append(url.getString()));
    MhtmlResource& resource = place->second;
    if (isNew) {
        resource.url = url;
        resource.trust = trust;
        generateContentId(resource.contentId);
    }
    // Added even when the entry is old, because putBackUrls looks only at the document's own list.
    // The list holds pointers, so entries must keep their address while m_resources grows.
    document.contentParts.push_back(&resource);
    return resource;
}

StringBuffer MhtmlConversion::referenceTo(const MhtmlResource& resource) const {
    // Without content IDs the part is found by its Content-Location, which describePart writes
    // from this same URL.
    if (!m_builder.m_useCids) return resource.url;
    StringBuffer reference("cid:");
    reference.append(resource.contentId);
    return reference;
}
