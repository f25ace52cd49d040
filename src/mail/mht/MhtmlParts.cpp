// A document's resources become parts of the message.
#include <memory>

#include "core/log/LogContextExitor.h"
#include "core/platform/Psdk.h"
#include "mail/mht/MhtmlConversion.h"
#include "mail/mht/MhtText.h"
#include "mime/header/MimeTypes.h"

namespace {

constexpr char kUnknownType[] = "application/octet-stream";

// Null when the first bytes don't tell.
const char* sniffType(const DataBuffer& data) {
    // Five bytes are the least that is examined; anything shorter counts as unknown. "BM" alone
    // could begin an ordinary text, so a bitmap must also contain a zero byte.
    if (data.getSize() <= 4) return nullptr;
    if (data.beginsWith("GIF8", 4)) return "image/gif";
    if (data.beginsWith("\xFF\xD8\xFF", 3)) return "image/jpeg";
    if (data.beginsWith("\x89PNG", 4)) return "image/png";
    if (data.beginsWith("BM", 2) && data.containsChar(0)) return "image/bmp";
    return data.beginsWith("%PDF-", 5) ? "application/pdf" : nullptr;
}

StringBuffer getUrlFilename(const StringBuffer& url) {
    // Only an HTTP URL loses its query. In a file name a question mark may be part of the name.
    return finalSegment(isHttpUrl(url) ? withoutQuery(url.getString()).getString() : url.getString());
}

// Lower case and without the dot: "Logo.PNG" gives "png". A name without a dot gives an empty
// string.
StringBuffer extensionOf(const StringBuffer& url) {
    const StringBuffer name = getUrlFilename(url);
    const char* const dot = name.findLastChar('.');
    StringBuffer extension(dot ? dot + 1 : "");
    extension.toLowerCase();
    return extension;
}

// By the extension, else as the server says. What a document is, the server knows better. Empty when nobody knows.
StringBuffer announcedType(const StringBuffer& url, bool isDocument, const HttpResult& result) {
    StringBuffer type, served;
    zvTypeFromExtension(extensionOf(url).getString(), type);
    result.responseHeader.getHeaderFieldUtf8("Content-Type", served);
    // Parameters and case are stripped for the comparisons: "Text/HTML; charset=utf-8" becomes
    // "text/html". Multipart and message types are refused because the part built here holds a
    // single body.
    served.chopAtFirstChar(';');
    served.trim2();
    served.toLowerCase();
    const bool isUsable =
        served.containsChar('/') && !served.beginsWith("multipart/") && !served.beginsWith("message/");
    return isUsable && (type.getSize() == 0 || isDocument) ? served : type;
}

// The first bytes tell more than a name.
StringBuffer examineContentData(const DataBuffer& data, const MhtmlResource& resource, const HttpResult& result) {
    if (const char* const sniffed = sniffType(data)) return sniffed;
    const StringBuffer type = announcedType(resource.url, resource.isFrame, result);
    // A frame with no type, or only the general binary one, is taken for HTML, since a page
    // expects a document there. Anything else stays unknown.
    if (type.getSize() == 0 || type.equals(kUnknownType)) return resource.isFrame ? "text/html" : kUnknownType;
    return type;
}

StringBuffer generateMimeNameAttr(const StringBuffer& type, const StringBuffer& url) {
    static constexpr const char* kExtensions[][2] = {
        {"image/gif", ".gif"}, {"image/jpeg", ".jpg"}, {"image/png", ".png"}, {"image/bmp", ".bmp"}};
    StringBuffer name = getUrlFilename(url);
    // Semicolon and equals sign separate parameters in a MIME header, so they are kept out of the
    // name.
    name.removeCharOccurances(';');
    name.removeCharOccurances('=');
    for (const auto& [imageType, extension] : kExtensions) {
        if (!type.equals(imageType)) continue;
        // The name is cut at its first dot, not its last, and gets the extension of the real type:
        // "photo.v2.php" with a PNG inside becomes "photo.png". A JPEG is named ".jpg" if it had
        // an extension and ".jpeg" if not. Types outside the table keep their name.
        const bool hadExtension = name.chopAtFirstChar('.');
        name.append(!hadExtension && type.equals("image/jpeg") ? ".jpeg" : extension);
    }
    return name;
}

void writeFrameForDebugging(const char* prefix, int number, const StringBuffer& html) {
    StringBuffer path(prefix);
    path.append_d("%d.html", number);
    html.saveToFileUtf8(path.getString(), nullptr);
}

}  // namespace

bool MhtmlConversion::isPage(const Fetched& fetched) {
    const char* const sniffed = sniffType(fetched.bytes);
    const StringBuffer type = sniffed ? sniffed : announcedType(fetched.location, true, fetched.result);
    // Text in a wide encoding is full of zero bytes, so the byte order mark has to be looked at
    // before a zero byte may count as a sign of binary data.
    const bool isWide = isWideCodePage(codePageByMark(textOf(fetched.bytes)));
    const bool mayBeText = isWide || type.getSize() == 0 || type.beginsWith("text/") ||
                           type.containsSubstring("html") || type.containsSubstring("xml");
    // A recognized image or PDF is refused whatever the server says. Otherwise a type that may be
    // text is enough, and so is content without a zero byte, even if it was served as
    // "application/octet-stream". What is refused thus has a type to name in the message.
    if (!sniffed && (mayBeText || !fetched.bytes.containsChar(0))) return true;
    StringBuffer message("This is no web page, but ");
    message.append2(type.getString(), ".");
    return failWith(m_log, message.getString());
}

bool MhtmlConversion::isImageExcluded(const StringBuffer& url) const {
    for (int i = 0; i < m_builder.m_imageExclusions.getSize(); ++i) {
        const char* const pattern = m_builder.m_imageExclusions.sbAt(i)->getString();
        // A pattern counts as a wildcard expression or as a plain piece of the URL. addResource
        // asks for every resource, so frames and scripts can be excluded as well as images.
        if (url.matches(pattern, false) || url.containsSubstring(pattern)) return true;
    }
    return false;
}

void MhtmlConversion::describePart(const MhtmlResource& resource, const StringBuffer& type, MimeMessage2& part) {
    StringBuffer url(resource.url);
    url.replaceAllOccurances("&amp;", "&");  // as a browser reads the attribute
    if (!url.isValidUtf8()) url.cvAnsiToUtf8();
    const StringBuffer name = generateMimeNameAttr(type, url);
    part.setContentType(type.equals("application/x-javascript") ? kUnknownType : type.getString(), true, m_log);
    part.setNameUtf8(name.getString(), m_log);
    // Asking for a file name alone also brings the "inline" disposition, because the name is
    // written as part of that field.
    if (m_builder.m_useInline || m_builder.m_useFilename)
        part.setContentDisposition("inline", m_builder.m_useFilename ? name.getString() : "", m_log);
    if (m_builder.m_useCids) {
        StringBuffer id;
        id.append3("<", resource.contentId.getString(), ">");
        part.addReplaceHeaderFieldUtf8("Content-ID", id.getString(), m_log);
    }
    // Frames need their location even with content IDs in use, as updateFrame writes the URL into
    // the page and not a "cid:" reference.
    if (!m_builder.m_useCids || resource.isFrame)
        part.addReplaceHeaderFieldUtf8("Content-Location", url.getString(), m_log);
}

bool MhtmlConversion::convertSubDocument(const MhtmlContext& parent, const MhtmlResource& resource, Fetched& fetched,
                                         MimeMessage2& part) {
    LogContextExitor context(m_log, "htmlSubPart");
    MhtmlContext frame;
    frame.level = parent.level + 1;
    frame.trust = resource.trust.following(resource.url);
    frame.isLocal = !isHttpUrl(resource.url);
    if (frame.isLocal) frame.localDir = directoryOf(fetched.location.getString());
    // A web frame is based on the address it finally came from, after redirects. A local frame
    // named without a scheme keeps an empty base, and its references are found through localDir.
    if (hasScheme(resource.url.getString())) getRootAndBase(frame.isLocal ? resource.url : fetched.location, frame);
    StringBuffer servedAs;
    fetched.result.responseHeader.getCharset(servedAs);
    decodeDocument(fetched.bytes, servedAs, parent.charset, frame);

    // The number is kept in a local constant because frames inside this one raise the counter
    // during the conversion. The two debug files of a frame so bear the same number.
    const int number = ++m_frameCounter;
    const bool debugs = !m_builder.m_debugHtmlAfter.isEmpty();
    if (debugs) writeFrameForDebugging("beforeFrame_", number, frame.html);
    const bool ok = convertHtml2(frame);
    if (debugs) writeFrameForDebugging("afterFrame_", number, frame.html);
    // The part is filled even when the conversion has failed; the failure is still passed on.
    return fillHtmlPart(frame, part) && ok;
}

// Only an abort and a lack of memory are failures.
bool MhtmlConversion::addResource(MhtmlContext& document, MhtmlResource& resource) {
    LogContextExitor context(m_log, "externalContent");
    m_log.goOn();
    const unsigned int startTick = Psdk::getTickCount();
    m_log.LogDataUrl("contentLocation", resource.url.getString());
    m_log.LogDataSb("contentCID", resource.contentId);
    // Set before the first check, so that every early return leaves the resource marked as left
    // out. putBackUrls relies on this to find the references that have no part.
    resource.state = MhtmlResource::kLeftOut;
    if (isImageExcluded(resource.url)) {
        m_log.LogInfo("Skipping because explicitly excluded.");
        return true;
    }
    Fetched fetched;
    // Only a frame is known to go a level deeper at this point. Other resources pass level 0, so
    // that just the number of fetches limits them.
    if (!mayGoOn(resource.isFrame ? document.level + 1 : 0) ||
        !getImage(resource.url, resource.trust, document.localDir, fetched)) {
        m_log.LogInfo("Failed to download or include external content.");
        warnOfMissing(resource.url, fetched);
        return !m_aborted;
    }
    const StringBuffer type = examineContentData(fetched.bytes, resource, fetched.result);
    if (document.dropsScripts && type.containsSubstring("javascript")) {
        m_log.LogInfo("Not including because this is a script.");
        return true;
    }
    const bool isDocument = type.equals("text/html") || (resource.isFrame && type.containsSubstring("xhtml"));
    // HTML that was not named by a frame shows itself only after the fetch, so its depth is
    // checked here. This counts as a further fetch. If it is refused, the resource is still marked
    // as left out.
    if (isDocument && !resource.isFrame && !mayGoOn(document.level + 1)) return !m_aborted;

    std::unique_ptr<MimeMessage2> part(MimeMessage2::createNewObject());
    if (!part) return false;
    // Marked before the contents are converted. A document that refers to itself, directly or
    // through its frames, then finds the entry no longer wanted and doesn't pack it again.
    resource.state = MhtmlResource::kPacked;
    // The description comes before the body, because fillPart asks the part for its content type.
    describePart(resource, type, *part);
    if (isDocument ? !convertSubDocument(document, resource, fetched, *part)
                   : !fillPart(resource, fetched.bytes, *part))
        return false;
    m_log.LogInfo("Successfully added content (2)");
    m_log.LogDataSb("content_type", type);
    m_log.LogElapsedMs("contentPartTime", startTick);
    // From here on the message owns the part.
    return m_message.addPart(part.release());
}

bool MhtmlConversion::fillPart(const MhtmlResource& resource, DataBuffer& bytes, MimeMessage2& part) {
    const StringBuffer extension = extensionOf(resource.url);
    const bool isBinary = sniffType(bytes) || bytes.containsChar(0);
    const bool isSheet = !isBinary && extension.equals("css") && part.hasType("text/css");
    // Readable scripts and style sheets stay legible as quoted-printable; all else goes as base64.
    // The extension only has to begin with "js", so ".json" is included.
    part.setContentEncoding(isSheet || (!isBinary && extension.beginsWith("js")) ? "quoted-printable" : "base64",
                            m_log);
    if (!isSheet) {
        part.takeMimeBody(bytes);
        return true;
    }
    // The label under which any bytes stay what they are.
    StringBuffer text;
    // The charset is set first, as the last step encodes the text with the one the part then has.
    // A failure ends the whole conversion, through addResource and addResources.
    return part.setCharset("iso-8859-1", m_log) && text.takeFromDb(bytes) &&
           part.setMimeBodyString_Unencoded(text, part.m_charset, m_log);
}

bool MhtmlConversion::addResources(MhtmlContext& document) {
    for (MhtmlResource* const resource : document.contentParts) {
        // The list names a resource once for each reference to it, so the state has to be checked
        // to pack it only once.
        if (resource->state == MhtmlResource::kWanted && !addResource(document, *resource)) return false;
    }
    return !m_aborted;
}

// A "cid:" without a part leads nowhere; the URL may.
void MhtmlConversion::putBackUrls(MhtmlContext& document) const {
    // The keys are views into the content IDs of the resources, which must stay unchanged while
    // the map is in use.
    std::unordered_map<std::string_view, const MhtmlResource*> leftOut;
    size_t idLength = 0;
    for (const MhtmlResource* const resource : document.contentParts) {
        // The IDs all come from generateContentId and have the same length, so that of the last
        // one serves for all.
        idLength = resource->contentId.getSize();
        if (resource->state != MhtmlResource::kPacked) leftOut.emplace(resource->contentId.getString(), resource);
    }
    if (!m_builder.m_useCids || leftOut.empty()) return;
    StringBuffer out;
    const char* written = document.html.getString();
    for (const char* p = written; (p = strstr(p, "cid:CID-"));) {
        p += strlen("cid:");
        const char* const id = p;
        // strnlen keeps the view from reaching beyond the end of the page when a "cid:" stands
        // close to it. An ID cut short this way matches no key and stays as it is.
        const auto found = leftOut.find({id, strnlen(id, idLength)});
        if (found == leftOut.end()) continue;
        StringBuffer url(found->second->url);
        // Which quotes enclose the reference isn't known here, so both kinds are encoded.
        // Otherwise one inside the URL could end the attribute early.
        url.replaceAllOccurances("\"", "%22");
        url.replaceAllOccurances("'", "%27");
        appendRange(written, id - strlen("cid:"), out);
        out.append(url);
        p = written = id + idLength;
    }
    out.append(written);
    document.html.takeSb(out);
}
