// The object, its parameters and files, and requests without files.
#include "objects/cgi/ClsCgi.h"

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <new>

#include "core/base/MethodCall.h"
#include "core/codings/_zvUrlEncode.h"
#include "core/files/_zvFilePath.h"
#include "core/files/FileSys.h"
#include "core/files/WindowsNames.h"
#include "core/log/LogNull.h"
#include "core/platform/Portable.h"
#include "core/platform/Psdk.h"
#include "objects/cgi/FormPart.h"
#include "objects/cgi/RequestBodyReader.h"
#include "objects/cgi/UploadedFile.h"

// Takes in one web request and then answers questions about its parameters and files. The
// ReadRequest and Consume calls meet in consumeAs, and consumeRequest picks the path: the query
// string for GET, nothing for HEAD, a plain or multipart body for POST. Parameters end up in two
// lists of equal order plus a map by name, and files in m_uploads, whose entries hold either the
// bytes or the path they were written to. Reading takes the object's lock just for the moments
// when it stores something, so the getters can run on another thread meanwhile. The getters find
// nothing until a read has filled these members.
ClsCgi::ClsCgi() { m_paramNames.m_ownsObjects = m_paramValues.m_ownsObjects = m_uploads.m_ownsObjects = true; }

ClsCgi::~ClsCgi() = default;

ClsCgi* ClsCgi::createNewCls() { return new (std::nothrow) ClsCgi; }

void ClsCgi::get_UploadDir(XString& out) const {
    CritSecExitor lock(this);
    out.copyFromX(m_uploadDir);
}

void ClsCgi::put_UploadDir(const XString& dir) {
    CritSecExitor lock(this);
    m_uploadDir.copyFromX(dir);
}

// ---- The request ----

uint64_t ClsCgi::getContentLength() {
    // The first character must be a digit because strtoull also takes a sign: "-1" would become
    // the largest 64-bit number. Text behind the digits is ignored, so "12abc" gives 12. A missing
    // variable, an empty one and one that isn't a number all give 0, which callers treat as no
    // body.
    StringBuffer text;
    zvGetEnv("CONTENT_LENGTH", text);
    text.trim2();
    const bool isNumber = text.charAt(0) >= '0' && text.charAt(0) <= '9';
    return isNumber ? strtoull(text.getString(), nullptr, 10) : 0;
}

bool ClsCgi::hasContentType(const char* type) {
    // Looks for a part of the text, since the header usually goes on behind the type, as in
    // "multipart/form-data; boundary=AaB".
    StringBuffer text;
    return zvGetEnv("CONTENT_TYPE", text) && text.containsSubstringNoCase(type);
}

unsigned int ClsCgi::chunkSize() const {
    // Read once into a local: another thread may set the property between the test and the use.
    // Zero and negative sizes give 1024, so the reader gets a positive size.
    const int size = m_readChunkSize;
    return size > 0 ? static_cast<unsigned int>(size) : 1024;
}

bool ClsCgi::consumeWithoutBody(const StringBuffer& method, LogBase& log) {
    // HEAD succeeds without a look at the query string, so such a request leaves no parameters.
    if (method.equalsIgnoreCase("HEAD")) {
        m_method = kHead;
        return true;
    }
    if (!method.equalsIgnoreCase("GET")) {
        log.LogError("Unsupported HTTP method");
        log.LogDataSb("method", method);
        return false;
    }
    m_method = kGet;
    StringBuffer query;
    zvGetEnv("QUERY_STRING", query);
    // Just the length is logged, as the text may hold passwords.
    log.LogDataUint32("QueryString", query.getSize());
    if (query.getSize() > 0) return processQueryString(query.getString(), query.getSize(), log);
    return failWith(log, "No query string found in GET request.");
}

bool ClsCgi::consumeRequest(const DataBuffer* aspBody, LogBase& log) {
    m_abort = false;
    StringBuffer contentType, method;
    zvGetEnv("CONTENT_TYPE", contentType);
    zvGetEnv("REQUEST_METHOD", method);
    log.LogDataLong("bAsp", aspBody != nullptr);
    log.LogDataSb("contentType", contentType);
    log.LogDataSb("requestMethod", method);
    // A missing method counts as POST, so a body handed in by the host works without
    // REQUEST_METHOD being set.
    if (method.getSize() == 0) {
        log.LogInfo("Assuming this is a POST...");
        method.append("POST");
    }
    if (!method.equalsIgnoreCase("POST")) return consumeWithoutBody(method, log);

    m_method = kPost;
    // A body from the host needs neither CONTENT_LENGTH nor a content type: it is complete already
    // and is parsed as a multipart form. From standard input, the length must be known first,
    // because it tells where the body ends; after that the content type separates forms with files
    // from all other bodies.
    if (!aspBody && getContentLength() == 0) return failWith(log, "No content length.");
    if (!aspBody && !hasContentType("multipart/form-data")) return consumePost(log);
    const bool ok = aspBody ? doConsumeAspUpload(*aspBody, log) : doConsumeUpload(log);
    log.LogInfo("Finished consuming upload.");
    return ok;
}

bool ClsCgi::consumeBody(RequestBodyReader& body, LogBase& log) {
    DataBuffer chunk;
    while (!body.isAtEnd()) {
        chunk.clear();
        if (!body.readSome(chunk)) {
            log.LogError("Failed to read post data.");
            body.explain(log);
            return false;
        }
        // The lock is taken after readSome has returned, not while it waits for input.
        // GetRawPostData can therefore copy what has arrived between two chunks. The byte count
        // moves under the same lock, and just for a read on a thread of its own.
        CritSecExitor lock(this);
        if (!m_rawPostData.append(chunk)) return failWith(log, "Failed to allocate memory");
        if (m_asyncInProgress) m_asyncBytesRead += chunk.getSize();
    }
    return true;
}

bool ClsCgi::consumePost(LogBase& log) {
    // The whole body is collected before it is parsed, since a name, a value or an escape such as
    // %2B may be split between two chunks. A body of another type, JSON for example, is a success
    // too: it stays in m_rawPostData and yields no parameters.
    RequestBodyReader body(getContentLength(), chunkSize(), m_abort);
    if (!consumeBody(body, log)) return false;
    // Only this thread changes the data, so that the others may look at them meanwhile.
    return !hasContentType("x-www-form-urlencoded") ||
           processQueryString(reinterpret_cast<const char*>(m_rawPostData.getData2()), m_rawPostData.getSize(), log);
}

// Without the object's lock, so that another thread can look at what has come so far.
bool ClsCgi::consumeAs(const char* method, const DataBuffer* aspBody) {
    LogContextExitor context(*this, method);
    const bool ok = consumeRequest(aspBody, m_log);
    logSuccessFailure(ok);
    return ok;
}

bool ClsCgi::ReadRequest() { return consumeAs("ReadRequest", nullptr); }
bool ClsCgi::Consume() { return consumeAs("Consume", nullptr); }
bool ClsCgi::ConsumeAsp(const DataBuffer& body) { return consumeAs("Consume", &body); }

// ---- Parameters ----

// Values may be passwords, so the logs tell only their length.
bool ClsCgi::addParam(const char* name, const char* value, LogBase& log) {
    // Name and value are appended under one lock, so that an index means the same parameter in
    // both lists. A name without "=" comes with a null value: the map gets just the key, and the
    // list gets "" to keep the numbering in step. For "a=1&a=2" the lists have two entries, while
    // GetParam finds one.
    CritSecExitor lock(this);
    if (m_paramNames.getSize() >= kMostEntries) return failWith(log, "The request has too many parameters.");
    const bool isMapped = value ? m_params.hashInsertString(name, value) : m_params.hashAddKey(name);
    return isMapped && m_paramNames.appendString(name) && m_paramValues.appendString(value ? value : "");
}

bool ClsCgi::processQueryString(const char* text, unsigned int n, LogBase& log) {
    // With "a=1&b" the first round finds "&" at 3 and adds a with "1"; the second finds none,
    // takes "b" up to the end and adds it with a null value. Empty pieces count as well: "a&" has
    // a second parameter whose name is empty. The text needn't end in a null, because all searches
    // stop at end.
    const char* const end = text + n;
    for (const char* piece = text; piece; ++piece) {
        const auto* next = static_cast<const char*>(memchr(piece, '&', static_cast<size_t>(end - piece)));
        StringBuffer name, encoded;
        name.appendN(piece, static_cast<unsigned int>((next ? next : end) - piece));
        const bool hasValue = name.containsChar('=');
        if (hasValue) {
            // Splits at the first "=", so "a=1=2" gives the value "1=2", and "a=" gives an empty
            // value rather than a null one. The value must be copied out before chopAt cuts it off
            // the name.
            const unsigned int nameLength = static_cast<unsigned int>(name.findFirstChar('=') - name.getString());
            encoded.append(name.pCharAt(nameLength + 1));
            name.chopAt(nameLength);
        }
        DataBuffer bytes, nameBytes;
        // Escapes are decoded before the code page is chosen, since until then the bytes of the
        // text are hidden behind their percent signs. Name and value are judged separately, each
        // by its own bytes.
        _zvUrlEncode::urlDecode(encoded.getString(), bytes);
        XString nameText, value;
        _zvUrlEncode::urlDecode(name.getString(), nameBytes);
        nameText.setFromDb_cp(FormPart::codePageOf(nameBytes.getData2(), nameBytes.getSize()), nameBytes);
        value.setFromDb_cp(FormPart::codePageOf(bytes.getData2(), bytes.getSize()), bytes);
        if (hasValue) {
            log.LogDataQP("hashedParamNameQP", nameText.getUtf8());
            log.LogDataUint32("hashedParamValueQP", value.getSizeUtf8());
        }
        if (!addParam(nameText.getUtf8(), hasValue ? value.getUtf8() : nullptr, log)) return false;
        if (!next) break;
        // This leaves piece on the "&", and the loop's increment steps over it.
        piece = next;
    }
    return true;
}

int ClsCgi::get_NumParams() const {
    CritSecExitor lock(this);
    return m_paramNames.getSize();
}

bool ClsCgi::GetParamName(int index, XString& out) {
    MethodCall call(*this, "GetParamName");
    if (!m_paramNames.getStringX(index, out)) return notFoundAt(m_log, "parameter", index);
    m_log.LogDataQP("paramNameUtf8_QP", out.getUtf8());
    return true;
}

bool ClsCgi::GetParamValue(int index, XString& out) {
    MethodCall call(*this, "GetParamValue");
    if (!m_paramValues.getStringX(index, out)) return notFoundAt(m_log, "parameter", index);
    m_log.LogDataUint32("paramValueUtf8_QP", out.getSizeUtf8());
    return true;
}

bool ClsCgi::GetParam(const XString& name, XString& out) {
    MethodCall call(*this, "GetParam");
    // Cleared first, so that a name that isn't found leaves no older text in out.
    out.clear();
    m_log.LogDataX("paramName", name);
    StringBuffer value;
    if (!m_params.hashLookupString(name.getUtf8(), value)) return failWith(m_log, "Not found.");
    m_log.LogDataUint32("paramValueQP", value.getSize());
    return out.setFromSbUtf8(value);
}

bool ClsCgi::GetRawPostData(DataBuffer& out) const {
    // The copy is made under the lock that consumeBody appends under, so it holds whole chunks
    // even while a read is going on. An empty result is a success.
    CritSecExitor lock(this);
    out.copy(m_rawPostData);
    return true;
}

// ---- Uploaded files ----

UploadedFile* ClsCgi::uploadAt(int index, LogBase& log) const {
    // The object stays m_uploads' own; callers must not delete it. Null means an index outside the
    // list, and that is logged here already.
    auto* file = static_cast<UploadedFile*>(m_uploads.elementAt(index));
    if (file) return file;
    log.LogError("No file was uploaded with that index.");
    log.LogDataLong("invalidIndex", index);
    return nullptr;
}

int ClsCgi::get_NumUploadFiles() const {
    CritSecExitor lock(this);
    return m_uploads.getSize();
}

bool ClsCgi::GetUploadFilename(int index, XString& out) {
    MethodCall call(*this, "GetUploadFilename");
    out.clear();
    const UploadedFile* file = uploadAt(index, m_log);
    // A file whose name is empty counts as a failure too, although the index is valid.
    return file && out.setFromSbUtf8(file->m_fileName) && !out.isEmpty();
}

bool ClsCgi::GetUploadName(int index, XString& out) {
    MethodCall call(*this, "GetUploadName");
    out.clear();
    const UploadedFile* file = uploadAt(index, m_log);
    return file && out.setFromSbUtf8(file->m_fieldName) && !out.isEmpty();
}

bool ClsCgi::SetUploadFilename(int index, const XString& name) {
    MethodCall call(*this, "SetUploadFilename");
    m_log.LogDataX("filename", name);
    m_log.LogDataQP("filenameUtf8QP", name.getUtf8());
    // Changes the remembered name alone. A file that was streamed stays where m_savedPath says,
    // and SaveNthToUploadDir uses the new name for one in memory.
    if (UploadedFile* file = uploadAt(index, m_log)) file->m_fileName.setString(name.getUtf8());
    return call.ends(true);
}

int ClsCgi::GetUploadSize(int index) {
    MethodCall call(*this, "GetUploadSize");
    const UploadedFile* file = uploadAt(index, m_log);
    if (!file) return 0;
    // An empty m_savedPath means that the bytes are in m_data; otherwise the file is asked for its
    // size now. Both are capped to fit an int, so a file of 3 GB reports 2147483647. One that was
    // dropped because of "<null>" has neither path nor data and gives 0.
    if (file->m_savedPath.isEmpty()) return static_cast<int>(std::min<unsigned int>(file->m_data.getSize(), INT_MAX));
    bool ok = false;
    const long long size = FileSys::fileSizeX_64(file->m_savedPath, &m_log, ok);
    return ok ? static_cast<int>(std::min<long long>(size, INT_MAX)) : 0;
}

bool ClsCgi::GetUploadData(int index, DataBuffer& out) {
    MethodCall call(*this, "GetUploadData");
    out.clear();
    const UploadedFile* file = uploadAt(index, m_log);
    if (!file) return false;
    // A streamed file is loaded from disk in full here, so memory grows with its size after all.
    return file->m_savedPath.isEmpty() ? out.append(file->m_data) : out.loadFileX(file->m_savedPath, m_log);
}

// Where a file of that name belongs. One that Windows can't have becomes the name that the file gets instead. False for
// names that no file in that folder can have.
bool ClsCgi::getUploadPath(StringBuffer& fileName, XString& out, LogBase& log) const {
    // Works on a copy: fileName changes just when Windows needs another name, so that the list of
    // uploads later shows the name on disk.
    StringBuffer name(fileName);
    FormPart::removeDirectory(name);
    get_UploadDir(out);
    out.trim2();
    if (kIsWindows && !isPlainWindowsName(name.getString(), name.getSize())) {
        name.setString(toWindowsName(name.getString()).c_str());
        fileName.setString(name);
    }
    // Tested after the directories are gone and the Windows name is made, because it is the final
    // name that must stay inside the folder.
    if (name.getSize() == 0 || name.equals(".") || !_zvFilePath::staysBelow(name.getString()))
        return failWith(log, "No uploaded file can have that name.");
    // "up" and "a.txt" give "up/a.txt", whereas "up/" gets no second separator. An empty folder
    // gets none either: "/a.txt" would lie in the root instead of the current directory.
    const bool needsSeparator = !out.isEmpty() && !out.endsWithUtf8("/", false) && !out.endsWithUtf8("\\", false);
    return (!needsSeparator || out.appendUtf8("/")) && out.appendSbUtf8(name);
}

// An upload takes the place of a link of its name, which may lead out of the folder. Until it is whole, one that leads
// to a file stays: ReplacingOutput takes its place in the end.
bool ClsCgi::removeLink(const XString& path, bool isWhole, LogBase& log) {
    // That nothing has this name yet is the usual case, so the two questions don't write to the
    // caller's log. A failed deletion does.
    LogNull quiet;
    if (FileSys::filePathType(path, true, quiet) != FileSys::kSymbolicLink) return true;
    // The first question was about the link itself, this one is about what it leads to.
    const int behind = FileSys::filePathType(path, false, quiet);
    if (behind == FileSys::kDirectory || behind == FileSys::kSpecial)
        return failWith(log, "A link has that name, and leads to something other than a file.");
    // A link to a regular file is kept while isWhole is false and deleted when it is true. One
    // that leads nowhere is deleted in both cases, since there is no older file to preserve.
    return (behind == FileSys::kRegularFile && !isWhole) || FileSys::deleteFileX(path, &log);
}

bool ClsCgi::SaveNthToUploadDir(int index) {
    MethodCall call(*this, "SaveToUploadDir");
    UploadedFile* file = uploadAt(index, m_log);
    if (!file) return false;
    // A streamed entry has an empty m_data, so saving it would write an empty file.
    if (!file->m_savedPath.isEmpty()) return failWith(m_log, "Uploaded files were already streamed to files.");
    m_log.LogDataSb("path", file->m_fileName);
    XString path;
    const bool isValid = getUploadPath(file->m_fileName, path, m_log);
    m_log.LogDataX("saveToFilePath", path);
    m_log.LogDataQP("saveToFilePathQP", path.getUtf8());
    // The order matters: no link is touched for a name that was refused, and the link must be gone
    // before the write, which would otherwise follow it. The data is complete in memory, hence
    // true for isWhole.
    return call.ends(isValid && removeLink(path, true, m_log) && file->m_data.saveToFileUtf8(path.getUtf8(), &m_log));
}

// ---- The process ----

bool ClsCgi::GetEnv(const XString& name, XString& out) {
    MethodCall call(*this, "GetEnv");
    out.clear();
    StringBuffer value;
    return (zvGetEnv(name.getUtf8(), value) || notFound(m_log, "variable", name.getUtf8())) &&
           out.setFromAnsi(value.getString());
}

void ClsCgi::SleepMs(int ms) { Psdk::sleepMs(ms); }
