// Forms with files that arrive on standard input.
#include <cstring>
#include <initializer_list>
#include <new>

#include "core/files/WindowsNames.h"
#include "core/platform/Portable.h"
#include "core/platform/Psdk.h"
#include "core/platform/SystemFiles.h"
#include "core/streams/OutputDataBuffer.h"
#include "core/streams/OutputNull.h"
#include "core/streams/ReplacingOutput.h"
#include "objects/cgi/ClsCgi.h"
#include "objects/cgi/FormPart.h"
#include "objects/cgi/RequestBodyReader.h"
#include "objects/cgi/UploadedFile.h"

// Reads a multipart form piece by piece from standard input, so that large files needn't fit in
// memory. consumeMultipart gets the boundary and checks the size, consumeParts walks from boundary
// to boundary, and consumePart reads one header and decides where the content goes: to a
// parameter, to an upload in memory, or through streamPart to a file. The input can't be rewound,
// so each step must leave the reader exactly where the next one starts. A failure ends the
// reading, but parts that were stored before stay.
static constexpr uint64_t kMostOfAHeader = 65536;
// For contents, which may be as long as the request allows; only a header is held to
// kMostOfAHeader.
static constexpr uint64_t kNoLimit = 0;

// ---- The boundary ----

static void dropTrailing(StringBuffer& s, const char* characters) {
    while (s.getSize() > 0 && strchr(characters, s.lastChar())) s.shorten(1);
}

// A ";" behind the value stays in it.
bool ClsCgi::getBoundary(StringBuffer& out) {
    out.clear();
    StringBuffer type;
    zvGetEnv("CONTENT_TYPE", type);
    // The usual spelling is tried first, so that a bare "boundary" elsewhere in the text wins only
    // when neither form with "=" is there.
    int at = -1;
    for (const char* name : {"boundary=", "boundary =", "boundary"}) {
        if (at < 0) at = type.indexOfNoCase(name);
    }
    const char* value = at < 0 ? nullptr : strchr(type.pCharAt(static_cast<unsigned int>(at)), '=');
    if (!value) return false;
    // Blanks are skipped first and the opening quotes after them, as in boundary= "AaB".
    value += 1 + strspn(value + 1, " \t");
    value += strspn(value, "\"'");

    out.append(value);
    // A blank or line end closes the value, and quotes are dropped from what stands before it. For
    // boundary=AaB; charset=utf-8 this gives "--AaB;", with the semicolon that consumeMultipart
    // removes.
    for (const char end : {' ', '\t', '\r', '\n'}) {
        if (!out.containsChar(end)) continue;
        out.chopAtFirstChar(end);
        dropTrailing(out, "\"'");
        out.prepend("--");
        return true;
    }
    dropTrailing(out, "\"");
    dropTrailing(out, "'");
    return out.prepend("--");
}

// ---- A form that arrives on standard input ----

static bool readLineEnd(RequestBodyReader& body, const char* message, LogBase& log) {
    DataBuffer lineEnd;
    StringBuffer text(message);
    // The message tells the cases apart: with a full stop two bytes came but were not CRLF,
    // without one they couldn't be read.
    if (body.readN(2, lineEnd)) {
        if (lineEnd.equals2("\r\n", 2)) return true;
        text.append(".");
    }
    return failWith(log, text.getString());
}

bool ClsCgi::doConsumeUpload(LogBase& log) {
    LogContextExitor context(log, "doConsumeUpload");
    const bool ok = consumeMultipart(log);
    m_asyncSuccess = ok;
    return ok;
}

bool ClsCgi::consumeMultipart(LogBase& log) {
    StringBuffer boundary;
    getBoundary(boundary);
    // Quotes are dropped once more, because a semicolon may have hidden them: boundary="AaB"; x=1
    // arrives here as --AaB"; and becomes --AaB.
    if (boundary.containsChar(';')) {
        boundary.chopAtFirstChar(';');
        dropTrailing(boundary, "\"'");
    }
    constexpr unsigned int kPrefix = 2;  // "--"
    // Covers a missing boundary, which leaves the text empty, as well as an empty one, which
    // leaves just the dashes. That is why the result of getBoundary needn't be looked at.
    if (boundary.getSize() <= kPrefix) return failWith(log, "Failed to get boundary string");
    log.LogDataSb("boundary", boundary);
    const uint64_t contentLength = getContentLength();
    log.LogDataInt64("contentLength", static_cast<int64_t>(contentLength));
    if (contentLength == 0) return failWith(log, "Failed to get content length");
    // Checked against the announced length before any of the body is read. The division rounds
    // down: with a limit of 10, 11263 bytes pass and 11264 are refused.
    if (m_sizeLimitKB != 0 && m_sizeLimitKB < contentLength / 1024) {
        log.LogDataUint32("sizeLimitKb", m_sizeLimitKB);
        log.LogError("Upload size exceeds maximum allowed");
        SystemFiles::closeStandardInput();
        return false;
    }

    RequestBodyReader body(contentLength, chunkSize(), m_abort);
    if (!consumeParts(body, boundary, log)) {
        body.explain(log);
        return false;
    }
    log.LogInfo("Upload consumed successfully.");
    return true;
}

bool ClsCgi::consumeParts(RequestBodyReader& body, const StringBuffer& boundary, LogBase& log) {
    DataBuffer start;
    if (!body.readN(boundary.getSize(), start)) return failWith(log, "Failed to read input to boundary");
    if (!start.equals2(boundary.getString(), boundary.getSize()))
        return failWith(log, "Boundary string does not match");
    // The first boundary opens the body and has no line end before it. From here on the CRLF in
    // front belongs to the delimiter, so it doesn't end up in the contents.
    StringBuffer delimiter("\r\n");
    delimiter.append(boundary);
    const char* message = "Failed to read CRLF after boundary";
    // Each round starts just behind a boundary: it takes the line end, then a whole part together
    // with the boundary that closes it. The message changes after the first round, when the line
    // end is that of a later boundary.
    for (bool isFinal = false; !isFinal; message = "Failed to read final CRLF") {
        if (!readLineEnd(body, message, log) || !consumePart(body, delimiter, isFinal, log)) return false;
    }
    return true;
}

static bool readContent(RequestBodyReader& body, const StringBuffer& delimiter, _zvOutput& out, bool& isFinal,
                        LogBase& log) {
    // peekFinal makes sense only directly behind a boundary, so it is asked after the content was
    // read successfully.
    return body.readUntilBoundary(delimiter, out, kNoLimit, log) && body.peekFinal(isFinal);
}

bool ClsCgi::consumePart(RequestBodyReader& body, const StringBuffer& delimiter, bool& isFinal, LogBase& log) {
    DataBuffer header;
    OutputDataBuffer headerOut(&header);
    // The limit keeps a header without an empty line from filling the memory with the rest of the
    // request.
    if (!body.readUntilBoundary(StringBuffer("\r\n\r\n"), headerOut, kMostOfAHeader, log))
        return failWith(log, "Failed to read HTTP request header.");
    if (log.m_verboseLogging) {
        StringBuffer text;
        text.append(header);
        log.LogDataSb("header", text);
    }
    FormPart part;
    part.parse(header, log);
    const bool isFile = part.m_fileName.getSize() > 0;
    // Decided before any content is read, so that a streamed file doesn't pass through data below.
    if (isFile && m_streamToUploadDir) return streamPart(body, delimiter, part, isFinal, log);

    DataBuffer data;
    OutputDataBuffer dataOut(&data);
    if (!readContent(body, delimiter, dataOut, isFinal, log))
        return failWith(log, isFile ? "Failed to read file data." : "Failed to read query parameter data.");
    if (isFile) return addUpload(part, nullptr, data, log);
    // The nameless content had to be read all the same, to bring the reader to the next part; now
    // it is dropped.
    if (part.m_fieldName.getSize() == 0) return true;
    StringBuffer value;
    value.append(data);
    return addParam(part.m_fieldName.getString(), value.getString(), log);
}

// Files of one request would replace each other: phones call every picture image.jpg.
void ClsCgi::makeNameUnique(StringBuffer& fileName) {
    const StringBuffer wanted(fileName);
    const char* const dot = wanted.findLastChar('.');
    const unsigned int stem = dot ? static_cast<unsigned int>(dot - wanted.getString()) : wanted.getSize();
    const auto keyOf = [](const StringBuffer& name) {
        // On Windows image.jpg and IMAGE.JPG are one file, and different names may become the same
        // once they are made valid, so the key is the converted name without case. Elsewhere names
        // are compared as they are.
        return kIsWindows ? StringBuffer(withoutCase(toWindowsName(name.getString())).c_str()) : name;
    };
    // When image.jpg is taken, stem is 5 and the first try is image-2.jpg. It is a loop because
    // the sender may have used that name for a file too. A name without a dot gets the number at
    // its end. Only names written through this object count; an older file in the folder is not
    // looked for.
    while (m_writtenNames.hashContainsSb(keyOf(fileName))) {
        fileName.weakClear();
        fileName.appendN(wanted.getString(), stem);
        fileName.appendChar('-');
        fileName.append(++m_lastNumber);  // not from 2 again, which would take long when somebody sends many
        fileName.append(wanted.getString() + stem);
    }
    m_writtenNames.hashAddKey(keyOf(fileName).getString());
}

bool ClsCgi::streamPart(RequestBodyReader& body, const StringBuffer& delimiter, FormPart& part, bool& isFinal,
                        LogBase& log) {
    XString folder, path;
    get_UploadDir(folder);
    const bool isDropped = folder.equalsIgnoreCaseUsAscii("<null>");
    // Must come before getUploadPath, which builds the path from this name. A dropped file needs
    // no name of its own.
    if (!isDropped) makeNameUnique(part.m_fileName);
    const bool isValid = isDropped || getUploadPath(part.m_fileName, path, log);
    if (log.m_verboseLogging) {
        log.LogDataX("uploadDir", folder);
        log.LogDataX("streamingToPath", path);
    }
    ReplacingOutput file;  // whoever breaks off an upload mustn't destroy an older one
    if (!isDropped && !(isValid && removeLink(path, false, log) && file.create(path.getUtf8(), log))) {
        log.LogDataX("outputFilePath", path);
        return failWith(log, "Failed to create output file.");
    }
    if (log.m_verboseLogging) log.LogDataSb("streamingToBoundary", delimiter);
    OutputNull nowhere;
    // The cast gives both branches a common type; OutputNull and ReplacingOutput have none without
    // it.
    _zvOutput& out = isDropped ? static_cast<_zvOutput&>(nowhere) : file;
    DataBuffer nothing;
    const bool ok = readContent(body, delimiter, out, isFinal, log);
    // close is called after a failed read as well, and learns from ok that the new file must not
    // take the old one's place. A dropped file is listed with an empty path, so it has a name but
    // no content.
    if (isDropped ? ok : file.close(ok, log)) return addUpload(part, &path, nothing, log);
    return failWith(log, "Failed to stream to output file.");
}

bool ClsCgi::addUpload(const FormPart& part, const XString* savedPath, DataBuffer& data, LogBase& log) {
    // Locked for the entry alone and not while the content arrives, so other threads can use the
    // files that are complete.
    CritSecExitor lock(this);
    if (m_uploads.getSize() >= kMostEntries) return failWith(log, "The request has too many files.");
    auto* file = new (std::nothrow) UploadedFile;
    if (!file) return false;
    file->m_contentType.setString(part.m_contentType);
    file->m_fileName.setString(part.m_fileName);
    file->m_fieldName.setString(part.m_fieldName);
    // The bytes are handed over, so the caller must not count on data afterwards.
    file->m_data.takeData(data);
    if (savedPath) file->m_savedPath.copyFromX(*savedPath);
    // The entry is filled before it is appended, since others may see it from then on. The list
    // owns it if that succeeds; if not, it has to be deleted here.
    if (m_uploads.appendPtr(file)) return true;
    delete file;
    return false;
}
