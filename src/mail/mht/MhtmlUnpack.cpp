#include "mail/mht/MhtmlUnpack.h"

#include <algorithm>
#include <atomic>
#include <unordered_set>

#include "core/codings/_zvUrlEncode.h"
#include "core/files/_zvFilePath.h"
#include "core/files/DirAutoCreate.h"
#include "core/files/EnclosedDir.h"
#include "core/files/FileSys.h"
#include "core/files/WindowsNames.h"
#include "core/log/LogContextExitor.h"
#include "core/platform/Portable.h"
#include "core/streams/EnclosedOutput.h"
#include "core/text/CharsetNaming.h"
#include "core/text/ExactConversion.h"
#include "html/_zvHtmlHelp.h"
#include "mail/mht/MhtText.h"
#include "mail/mht/ReferenceMap.h"
#include "mime/entity/MimeMessage2.h"
#include "net/url/ZelvaneUrl.h"

namespace {

std::atomic<unsigned int> generatedNameCounter{1};

StringBuffer locationOf(const MimeMessage2& part, LogBase& log) {
    StringBuffer location;
    part.getHeaderFieldUtf8("Content-Location", location, log);
    return location;
}

// ---- The HTML ----

struct RelatedParts {
    MimeMessage2* container;
    MimeMessage2* html;
};

RelatedParts findMpRelatedPart(MimeMessage2& root, LogBase& log) {
    LogContextExitor context(log, "findMpRelatedPart");
    MimeMessage2* start = &root;
    if (root.isMultipartMixed() || root.isMultipartAlternative()) start = root.findMultipartRelated();
    if (!start) {
        if (log.m_verboseLogging) log.LogInfo("Assuming multipart/related part is topmost MIME part.");
        start = &root;
    }
    RelatedParts found{start->findMultipartRelated(), start->getHtmlBodyObject()};
    if (found.container) log.LogInfo("Found multipart/related under higher-level multipart/related.");
    if (!found.container) found.container = start;
    if (found.html) return found;

    if (log.m_verboseLogging) log.LogInfo("Assuming HTML is the 1st part...");
    found.html = root.getNumParts() > 0 ? root.getPart(0) : &root;
    MimeMessage2* parent = nullptr;
    if (MimeMessage2* const other =
            found.html->hasType("text/html") ? nullptr : root.findContentType(&parent, "text/html"))
        found = {parent, other};
    return found;
}

// Any file can be read as a message without a header. What has no type counts as HTML when it is text with a tag.
bool isHtmlPart(const MimeMessage2& part, LogBase& log) {
    StringBuffer type;
    if (part.getHeaderFieldUtf8("Content-Type", type, log) && type.getSize() > 0) return true;
    const DataBuffer& body = part.getMimeBodyDb();
    return !body.containsChar(0) && body.containsChar('<') && body.containsChar('>');
}

// The directory of its location, with the final "/".
StringBuffer getHtmlContentLocation(const MimeMessage2& html, LogBase& log) {
    const StringBuffer location = locationOf(html, log);
    if (!location.containsChar('/')) return StringBuffer();
    log.LogDataSb("htmlContentLocation", location);
    StringBuffer base = directoryOf(withoutQuery(location.getString()).getString());
    if (base.endsWith("//")) {
        base = location;
        base.appendChar('/');
    }
    if (base.beginsWith("file://") && !base.beginsWith("file:///")) base.insertCharAt('/', strlen("file:"));
    return base;
}

// The base gets one spelling, in the HTML and by itself.
void checkFixHtmlContentLocations(StringBuffer& base, StringBuffer& html) {
    if (base.getSize() == 0) return;
    StringBuffer recoded(base);
    recoded.replaceAllOccurances("+", "%2B");
    _zvUrlEncode::urlDecodeSb(recoded);
    recoded.replaceAllOccurances(" ", "%20");
    recoded.replaceCharAnsi('\\', '/');
    const auto recode = [&] {
        if (!recoded.equals(base)) html.replaceAllOccurances(base.getString(), recoded.getString());
    };
    recode();
    if (base.replaceCharAnsi('\\', '/') > 0) recode();
    if (base.replaceAllOccurances(" ", "%20") > 0) recode();
}

bool convertExactly(const char* charset, StringBuffer& utf8) {
    StringBuffer converted;
    if (!appendExactlyIn(charset, utf8, converted)) return false;
    utf8.takeSb(converted);
    return true;
}

// Makes the bytes and the declaration agree: by the declared charset when that holds all of the text, else by UTF-8.
void convertToDeclaredCharset(StringBuffer& html, bool wasLabelled, LogBase& log) {
    LogContextExitor context(log, "convertHtmlToUtf8");
    StringBuffer name;
    _zvHtmlHelp::getCharset(html, name);
    log.LogDataSb("htmlCharset", name);
    const int codePage = name.getSize() > 0 ? CharsetNaming::GetCodePage(name) : 0;
    if (codePage == kUtf8) return;
    if (codePage >= 100 && codePage != kUtf7 && !isWideCodePage(codePage)) {
        log.LogDataLong("toCodePage", codePage);
        log.LogInfo("Converting from utf-8 to toCodePage...");
        // 8-bit text without a label was read as Latin-1, so that gives its bytes back.
        if (!html.isValidUtf8() || convertExactly(name.getString(), html) ||
            (!wasLabelled && convertExactly("iso-8859-1", html)))
            return;
    }
    _zvHtmlHelp::removeCharsetMetaTag(html);
    _zvHtmlHelp::addCharsetMetaTag(html, "utf-8", log);
}

void cutToBody(StringBuffer& html) {
    constexpr int kHeadEndSize = 7;
    const int head = html.indexOfNoCase("<head"), headEnd = html.indexOfNoCase("</head>");
    if (head > 0 && headEnd > head) html.removeChunk(head, headEnd + kHeadEndSize - head);
    const char* const body = stristr(html.getString(), "<body");
    if (const char* const close = body ? strchr(body, '>') : nullptr)
        html.removeChunk(0, static_cast<unsigned int>(close + 1 - html.getString()));
    if (const int end = html.indexOfNoCase("</body"); end >= 0) html.chopAt(end);
}

// ---- Names ----

StringBuffer plainName(const char* path) {
    StringBuffer name;
    for (const char* p = finalSegment(path); *p; ++p) {
        if (static_cast<unsigned char>(*p) >= ' ') name.appendChar(*p);
    }
    name.trim2();
    if (name.equals(".") || name.equals("..")) return StringBuffer();
    name.replaceCharAnsi(':', '_');  // browsers' style sheets are "cid:…", in a reference a scheme
    return kIsWindows ? StringBuffer(toWindowsPath(name.getString()).c_str()) : name;
}

StringBuffer getContentFilename(const MimeMessage2& part, LogBase& log) {
    const StringBuffer location = withoutQuery(locationOf(part, log).getString());
    for (const char* given : {part.m_contentType.m_name.getString(), location.getString(), part.getMimeFilename()}) {
        if (const StringBuffer name = plainName(given); name.getSize() > 0) return name;
    }
    const char* const slash = strchr(part.getContentType(), '/');
    StringBuffer name("zvContent_");
    name.append(generatedNameCounter++);
    name.append2(".", slash ? plainName(slash).getString() : "dat");
    log.LogDataSb("generated-name", name);
    return name;
}

StringBuffer withFinalSlash(const XString& directory) {
    StringBuffer path(directory.equalsUtf8(".") ? "" : directory.getUtf8());
    useForwardSlashes(path);
    if (path.getSize() > 0 && path.lastChar() != '/') path.appendChar('/');
    return path;
}

// So that a browser finds the file, and the attribute stays whole.
void appendAsReference(const StringBuffer& name, StringBuffer& out) {
    for (const char* p = name.getString(); *p; ++p) {
        if (strchr("%#?\"'<>", *p)) {
            _zvUrlEncode::urlEncodeOAuth1(p, 1, out);
        } else {
            out.appendChar(*p);
        }
    }
}

}  // namespace

class MhtmlUnpack::Run {
  public:
    Run(const MhtmlUnpack& settings, LogBase& log) : m_settings(settings), m_log(log) {}

    bool openDirectories() {
        if (!DirAutoCreate::ensureDirUtf8(m_settings.unpackDir.getUtf8(), m_log))
            return failWith(m_log, "Unpack directory does not exist.");
        const bool hasOwnDir = m_settings.rewriteHtml && m_settings.hasPartsDir();
        m_partsPath = below(m_settings.unpackDir, hasOwnDir ? withFinalSlash(m_settings.partsDir) : StringBuffer());
        if (hasOwnDir) m_log.LogDataSb("creatingPartsDir", m_partsPath);
        return m_directory.open(m_partsPath.getString(), m_log);
    }

    bool unpack(MimeMessage2& message, DataBuffer* htmlOut) {
        const auto [container, htmlPart] = findMpRelatedPart(message, m_log);
        m_log.LogDataLong("numRelatedParts", container->getNumParts());
        m_log.LogDataUint32("htmlSize", htmlPart->getMimeBodyDb().getSize());
        if (container->getNumParts() == 0 && htmlPart->getMimeBodyDb().empty())
            return failWith(m_log, "Unable to find HTML MIME body.");
        if (!isHtmlPart(*htmlPart, m_log)) return failWith(m_log, "This is no MHT document: it has no HTML.");
        if (m_settings.rewriteHtml) prepareRewriting(*htmlPart);
        bool success = true;
        for (int i = 0; const MimeMessage2* const part = container->getPart(i); ++i) {
            if (part == htmlPart || part->isMultipart()) continue;
            StringBuffer name;
            name.append_d("part_%d", i);
            LogContextExitor context(m_log, name.getString());
            if (!unpackPart(*part)) success = false;
        }
        DataBuffer html;
        if (!(m_settings.rewriteHtml ? rewrite(*htmlPart, html) : htmlPart->getMimeBodyForFile(html))) return false;
        if (m_settings.writeHtmlFile) {
            m_log.LogDataSb("writingHtmlFile", htmlPath());
            if (!FileSys::writeFileUtf8(htmlPath().getString(), html, &m_log))
                return failWith(m_log, "Failed to write HTML output file.");
        }
        if (htmlOut && !htmlOut->append(html)) success = false;
        m_log.LogDataLong("success", success);
        return success;
    }

  private:
    static StringBuffer below(const XString& directory, const StringBuffer& path) {
        if (path.getSize() == 0) return directory.getUtf8Sb();
        XString combined;
        _zvFilePath::CombineDirAndFilepathSkipAbs(directory, XString(path.getString()), combined);
        return combined.getUtf8Sb();
    }
    static StringBuffer fullPath(const StringBuffer& path) {
        XString full;
        _zvFilePath::GetFullPathname(XString(path.getSize() > 0 ? path.getString() : "."), full);
        return withFinalSlash(full);
    }
    StringBuffer htmlPath() const { return below(m_settings.unpackDir, m_settings.htmlFilename.getUtf8Sb()); }

    void prepareRewriting(MimeMessage2& htmlPart) {
        DataBuffer body;
        htmlPart.getMimeBodyAsUtf8(body);
        body.replaceChar(0, ' ');
        m_html.takeFromDb(body);
        m_base = getHtmlContentLocation(htmlPart, m_log);
        checkFixHtmlContentLocations(m_base, m_html);

        m_htmlPrefix = withFinalSlash(m_settings.htmlPartsDir);
        if (!m_settings.relPartUrlPaths && !isHttpUrl(m_htmlPrefix)) {
            const XString top(fullPath(m_settings.unpackDir.getUtf8Sb()).getString());
            m_htmlPrefix = withFinalSlash(XString(below(top, m_htmlPrefix).getString()));
            if (hasDrive(m_htmlPrefix.getString())) m_htmlPrefix.prepend("file:///");
        }
        const StringBuffer html = htmlPath();
        if (m_settings.writeHtmlFile && fullPath(directoryOf(html.getString())).equals(fullPath(m_partsPath)))
            claim(finalSegment(html.getString()));
    }

    bool claim(const StringBuffer& name) {
        XString key(name.getString());
        if (kIsWindows) key.toLowerCase();
        return m_names.insert(key.getUtf8()).second;
    }

    // With the prefix.
    StringBuffer uniqueName(const StringBuffer& wanted) {
        StringBuffer name;
        name.append2(m_settings.partPrefix.getUtf8(), wanted.getString());
        const auto dot =
            static_cast<unsigned int>(m_settings.partPrefix.getSizeUtf8() + strcspn(wanted.getString(), "."));
        useForwardSlashes(name);
        StringBuffer candidate(name);
        while (!claim(candidate)) {
            if (m_log.m_verboseLogging) m_log.LogInfo("Making filename unique...");
            StringBuffer suffix;
            suffix.append_d("_%d", m_duplicateCounter++);
            candidate = name;
            candidate.insertAt(suffix, std::min(dot, name.getSize()));
        }
        return candidate;
    }

    void noteReferences(const MimeMessage2& part, const StringBuffer& filename) {
        StringBuffer path(m_htmlPrefix), id(part.getContentId()), shortLocation;
        appendAsReference(filename, path);
        m_log.LogDataSb("htmlPartPath", path);
        m_references.addPart(path);
        id.removeCharOccurances('<');
        id.removeCharOccurances('>');
        id.trim2();
        m_references.addContentId(id);

        const StringBuffer location = locationOf(part, m_log);
        m_references.addReference(ReferenceMap::kLocation, location.getString());
        if (m_base.getSize() > 0 && location.beginsWith(m_base.getString()))
            m_references.addReference(ReferenceMap::kLocation, location.getString() + m_base.getSize());
        if (isHttpUrl(location)) {
            ZelvaneUrl::getHttpUrlPath(location.getString(), shortLocation);
        } else if (location.containsChar('/')) {
            shortLocation.append(finalSegment(location.getString()));
        }
        m_references.addReference(ReferenceMap::kShortLocation, shortLocation.getString());
        m_references.addReference(ReferenceMap::kName, part.m_contentType.m_name.getString());
    }

    StringBuffer directPath(const MimeMessage2& part) {
        const StringBuffer location = locationOf(part, m_log);
        if (isHttpUrl(location) || location.beginsWithIgnoreCase("file:/")) {
            m_log.LogError("Cannot unpack in this mode when Content-Location contains URLs.");
            return StringBuffer();
        }
        m_log.LogDataSb("content-location", location);
        StringBuffer path = withoutQuery(location.getString());
        path.replaceCharAnsi('\\', '/');
        path.removeCtrl();
        return path.getString() + strspn(path.getString(), "/");
    }

    bool unpackPart(const MimeMessage2& part) {
        const StringBuffer name =
            m_settings.rewriteHtml ? uniqueName(getContentFilename(part, m_log)) : directPath(part);
        if (name.getSize() == 0) return failWith(m_log, "content location is empty.");
        if (m_settings.rewriteHtml) noteReferences(part, name);
        StringBuffer shown;
        _zvFilePath::join((m_settings.relPartPaths ? m_partsPath : fullPath(m_partsPath)).getString(), name.getString(),
                          shown);
        m_log.LogDataSb("writingPartFile", shown);

        DataBuffer body;
        return (part.getMimeBodyForFile(body) && EnclosedOutput(m_directory, name.getString()).writeAll(body, m_log)) ||
               failWith(m_log, "Failed to write part file.");
    }

    bool rewrite(const MimeMessage2& htmlPart, DataBuffer& out) {
        if (!m_references.rewrite(m_html)) return false;
        bool hasFiles = false;
        for (const ReferenceMap::Part& part : m_references.parts()) {
            if (part.isReferenced) {
                hasFiles = true;
            } else {
                m_log.LogData("nothingReplacedFor", part.path.c_str());
            }
        }
        // It would lead away from the files.
        StringBuffer base;
        if (hasFiles && !hasScheme(m_htmlPrefix.getString()) && _zvHtmlHelp::getBase(m_html, base))
            _zvHtmlHelp::removeBaseTag(m_html);
        m_html.toCRLF();
        m_log.LogDataLong("htmlCodePage", htmlPart.getCharsetCodePage());
        convertToDeclaredCharset(m_html, htmlPart.getCharsetCodePage() != 0, m_log);
        if (!m_settings.keepHeadAndBody) cutToBody(m_html);
        const bool isWhole = !m_html.isIncomplete();
        out.takeString(m_html);
        return isWhole;
    }

    const MhtmlUnpack& m_settings;
    LogBase& m_log;
    StringBuffer m_partsPath;
    EnclosedDir m_directory;
    StringBuffer m_html, m_base, m_htmlPrefix;
    ReferenceMap m_references;
    std::unordered_set<std::string> m_names;
    int m_duplicateCounter = 1;
};

bool MhtmlUnpack::unpackMhtStrUtf8(StringBuffer& mht, DataBuffer* htmlOut, LogBase& log) {
    LogContextExitor context(log, "unpackMime");
    if (mht.getSize() == 0) return failWith(log, "MHT is empty.");
    Run run(*this, log);
    MimeMessage2 message;
    if (!run.openDirectories() || !message.loadMimeComplete(mht, log, sourceIsUtf8)) return false;
    mht.releaseBuffer();
    return run.unpack(message, htmlOut);
}

bool MhtmlUnpack::unpackMhtUtf8(const XString& path, LogBase& log) {
    DataBuffer bytes;
    if (!bytes.loadFileX(path, log)) return false;
    LogContextExitor context(log, "unpackMime");
    if (bytes.empty()) return failWith(log, "MHT is empty.");
    Run run(*this, log);
    MimeMessage2 message;
    if (!run.openDirectories() || !message.loadMimeCompleteDb(bytes, log)) return false;
    bytes.clearWithDeallocate();
    return run.unpack(message, nullptr);
}
