// Forms that the host has read before it calls us.
#include <algorithm>
#include <cstring>
#include <vector>

#include "core/codings/ContentCoding.h"
#include "core/platform/Portable.h"
#include "objects/cgi/ClsCgi.h"
#include "objects/cgi/FormPart.h"

// Takes apart a multipart form that lies in memory as a whole. boundaryOf finds the separator,
// partsOf cuts the body into ranges that point into it, and splitAtEmptyLine divides each range
// into header and content. consumeAspPart then decodes the content and stores it as a parameter or
// a file, in memory or in the upload folder. Parts are handled in order, and the first that fails
// ends the work; what earlier ones stored stays. The body must outlive the ranges, since they own
// nothing.
bool ClsCgi::TestConsumeAspUpload(const XString& path) {
    LogContextExitor context(*this, "TestConsumeAspUpload");
    DataBuffer body;
    const bool ok = body.loadFileX(path, m_log) && doConsumeAspUpload(body, m_log);
    logSuccessFailure(ok);
    return ok;
}

namespace {

// Half open: end is one behind the last character, so begin == end is an empty range.
struct Range {
    const char* begin;
    const char* end;
    bool isWhole = true;  // a boundary follows
};

const char* find(const char* begin, const char* end, const StringBuffer& text) {
    // Not found is end rather than null, so that callers can take the nearer of two results with
    // std::min and loop while at < end.
    const void* at = findBytes(begin, static_cast<size_t>(end - begin), text.getString(), text.getSize());
    return at ? static_cast<const char*>(at) : end;
}

// Cuts at the first empty line, whatever the line ends. Without one, all of it is header.
void splitAtEmptyLine(Range whole, DataBuffer& header, DataBuffer& rest) {
    // For "A: 1\r\n\r\nxy" lf is the end, 10, and crlf is 4, so the header is the first 4
    // characters and the rest begins at 8. Without an empty line both are the end, and std::min
    // keeps next from going past it.
    const char* const lf = find(whole.begin, whole.end, "\n\n");
    const char* const crlf = find(whole.begin, whole.end, "\r\n\r\n");
    const char* const end = std::min(lf, crlf);
    const char* const next = std::min(whole.end, end + (crlf < lf ? 4 : 2));
    header.append(whole.begin, static_cast<unsigned int>(end - whole.begin));
    rest.append(next, static_cast<unsigned int>(whole.end - next));
}

// The body begins with its first boundary, unless the header that names the boundary was kept with it.
StringBuffer boundaryOf(Range body, LogBase& log) {
    StringBuffer boundary;
    // The first line up to CR or LF, whichever is nearer, is the boundary with its dashes:
    // "--AaB\r\n" gives "--AaB".
    if (body.end - body.begin > 2 && !memcmp(body.begin, "--", 2)) {
        boundary.appendN(
            body.begin, static_cast<unsigned int>(
                            std::min(find(body.begin, body.end, "\r"), find(body.begin, body.end, "\n")) - body.begin));
        boundary.trimRight2();
        return boundary;
    }
    DataBuffer header, rest;
    splitAtEmptyLine(body, header, rest);
    FormPart whole;
    whole.parse(header, log);
    // The header names the boundary without the two dashes that stand before it in the body. When
    // it names none, the result is empty and partsOf finds no parts.
    if (FormPart::getParameter(whole.m_contentType, "boundary", boundary)) boundary.prepend("--");
    return boundary;
}

std::vector<Range> partsOf(Range body, const StringBuffer& boundary) {
    std::vector<Range> parts;
    if (boundary.getSize() == 0) return parts;
    // The first boundary may stand at the very start, so it is searched for without a line end.
    // Later ones need the "\n" in front, or the same characters in the middle of a line would cut
    // a part in two.
    StringBuffer delimiter("\n");
    delimiter.append(boundary);
    const char* at = find(body.begin, body.end, boundary);
    while (at < body.end) {
        at += boundary.getSize();
        // Dashes behind a boundary mark the last one; whatever follows is ignored.
        if (body.end - at >= 2 && !memcmp(at, "--", 2)) break;
        const char* const begin = std::min(body.end, find(at, body.end, "\n") + 1);
        at = find(begin, body.end, delimiter);
        // With "--B\r\nX\r\n--B--" the part begins at 5 and the delimiter is found at 7. The CR at
        // 6 belongs to the line end, so the part is just "X". The test at > begin keeps at[-1]
        // inside the part.
        const char* const end = at > begin && at < body.end && at[-1] == '\r' ? at - 1 : at;
        if (end > begin) parts.push_back({begin, end, at < body.end});
        // Steps over the "\n", since the top of the loop expects at to be on the boundary itself.
        if (at < body.end) ++at;
    }
    return parts;
}

}  // namespace

bool ClsCgi::doConsumeAspUpload(const DataBuffer& body, LogBase& log) {
    LogContextExitor context(log, "doConsumeAspUpload");
    // An empty body gets a valid pointer, as the code below calculates with it.
    const char* data = body.getSize() > 0 ? reinterpret_cast<const char*>(body.getData2()) : "";
    const Range whole{data, data + body.getSize()};
    const std::vector<Range> parts = partsOf(whole, boundaryOf(whole, log));
    log.LogDataLong("numParts", static_cast<int>(parts.size()));
    for (size_t i = 0; i < parts.size(); ++i) {
        log.LogDataLong("partNum", static_cast<int>(i));
        DataBuffer header, content;
        splitAtEmptyLine(parts[i], header, content);
        // A part that no boundary follows was cut off, so it is not stored and the whole call
        // fails.
        if (!parts[i].isWhole) log.LogError("The upload ends before its last boundary.");
        if (parts[i].isWhole && consumeAspPart(header, content, log)) continue;
        m_asyncSuccess = false;
        return false;
    }
    return true;
}

static void decodeContent(const StringBuffer& encoding, DataBuffer& content) {
    // The decoders write into content, so they need a copy to read from. Other encodings, such as
    // 7bit or binary, leave content as it is.
    const DataBuffer encoded(content);
    if (encoding.equalsIgnoreCase("base64")) {
        ContentCoding::decodeBase64ToDb(encoded.getData2(), encoded.getSize(), content);
    } else if (encoding.equalsIgnoreCase("quoted-printable")) {
        content.clear();
        ContentCoding().decodeQuotedPrintable(encoded.getData2(), encoded.getSize(), content);
    }
}

static void toText(const StringBuffer& contentType, DataBuffer& content, StringBuffer& out, LogBase& log) {
    StringBuffer charset;
    if (!FormPart::getParameter(contentType, "charset", charset)) {
        // The value goes on as a C string, which a null byte would cut short. With a charset this
        // must not be done before the conversion: in UTF-16 null bytes are halves of ordinary
        // letters.
        content.replaceChar(0, ' ');
        out.append(content);
        FormPart::makeUtf8(out, log);
        return;
    }
    XString text;
    text.setFromDb(charset.getString(), content, &log);
    out.setString(text.getUtf8());
}

bool ClsCgi::consumeAspPart(const DataBuffer& header, DataBuffer& content, LogBase& log) {
    FormPart part;
    part.parse(header, log);
    StringBuffer name;  // some senders give the field's name here
    FormPart::getParameter(part.m_contentType, "name", name);
    name.trim2();
    if (name.getSize() > 0) part.m_fieldName.takeSb(name);
    part.m_fileName.trim2();
    part.m_fieldName.trim2();
    {
        LogContextExitor context(log, "part");
        log.LogDataSb("name", part.m_fieldName);
        log.LogDataSize("PartHdr", header.getSize());
    }
    decodeContent(part.m_transferEncoding, content);
    if (part.m_fileName.getSize() == 0) {
        // A part with neither file name nor field name is skipped as a success, so that the parts
        // behind it are still read.
        if (part.m_fieldName.getSize() == 0) return true;
        StringBuffer value;
        toText(part.m_contentType, content, value, log);
        log.LogDataQP("paramNameUtf8_QP", part.m_fieldName.getString());
        log.LogDataUint32("paramValueUtf8_QP", value.getSize());
        return addParam(part.m_fieldName.getString(), value.getString(), log);
    }
    log.LogDataSb("filename", part.m_fileName);
    if (!m_streamToUploadDir) {
        log.LogInfo("Uploading to memory.");
        return addUpload(part, nullptr, content, log);
    }
    XString path;
    // The name is made unique first, because the path is built from it. The file is added to the
    // list at the end, after it has been written, and with empty data: GetUploadData then loads it
    // from the path.
    makeNameUnique(part.m_fileName);
    const bool isValid = getUploadPath(part.m_fileName, path, log);
    log.LogDataX("saveToFilePath", path);
    if (!isValid || !removeLink(path, true, log) || !content.saveToFileUtf8(path.getUtf8(), &log))
        return failWith(log, "Failed to save to output file.");
    DataBuffer nothing;
    return addUpload(part, &path, nothing, log);
}
