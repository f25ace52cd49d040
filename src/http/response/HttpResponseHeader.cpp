#include "http/response/HttpResponseHeader.h"

#include <charconv>

#include "core/base/CritSecExitor.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/strings/chars/CStrings.h"
#include "core/text/CodePages.h"
#include "core/time/_zvDateParser.h"
#include "core/time/ZelvaneSysTime.h"
#include "http/cookies/_zvCookie.h"
#include "http/Pieces.h"
#include "net/proxy/LoginChallenges.h"

namespace {

// The items of all fields of the name, trimmed.
template <typename Visit>
void forEachItem(const MimeHeader& fields, const char* name, Visit visit) {
    for (int i = 0; i < fields.getNumFields(); ++i) {
        const MimeField& field = *fields.getMimeField(i);
        if (!field.nameEquals(name)) continue;
        if (!field.getValueSb().containsChar(',')) {
            visit(field.getValueSb());
            continue;
        }
        for (StringBuffer& item : Pieces(field.getValueSb(), ',')) {
            item.trim2();
            visit(item);
        }
    }
}

void addChallenges(const MimeHeader& fields, const char* name, LoginChallenges& out) {
    for (int i = 0; i < fields.getNumFields(); ++i) {
        const MimeField& field = *fields.getMimeField(i);
        if (field.nameEquals(name)) out.addField(field.getValue());
    }
}

}  // namespace

void HttpResponseHeader::copyFrom(const HttpResponseHeader& other) {
    if (&other == this) return;
    m_statusText = other.m_statusText;
    m_statusLine = other.m_statusLine;
    m_fields.cloneMimeHeader(other.m_fields);
    m_statusCode = other.m_statusCode;
    m_contentLength = other.m_contentLength;
    m_hasContentLength = other.m_hasContentLength;
    m_badContentLength = other.m_badContentLength;
}

void HttpResponseHeader::clearResponseHeader() {
    CritSecExitor lock(this);
    m_statusText.clear();
    m_statusLine.clear();
    m_fields.clear();
    m_statusCode = 0;
    m_contentLength = 0;
    m_hasContentLength = m_badContentLength = false;
}

// ---- Parsing ----

bool HttpResponseHeader::setRhFromStr(const char* text, LogBase& log) { return parse(text, zvStrLen(text), log); }

bool HttpResponseHeader::setRhFromDb(const DataBuffer& bytes, LogBase& log) {
    return parse(reinterpret_cast<const char*>(bytes.getDataSafe4()), bytes.getSize(), log);
}

bool HttpResponseHeader::parse(const char* text, unsigned int length, LogBase& log) {
    CritSecExitor lock(this);
    clearResponseHeader();
    if (!text) return false;
    const char* const lineEnd = static_cast<const char*>(memchr(text, '\n', length));
    m_statusLine.appendN(text, lineEnd ? static_cast<unsigned int>(lineEnd - text) : length);
    m_statusLine.chopAtFirstChar('\r');
    if (!m_statusLine.beginsWith("HTTP"))
        return failWith(log, "Expected HTTP response start line to begin with \"HTTP\"");
    const char* code = m_statusLine.findFirstChar(' ');
    if (!code) return false;
    code += strspn(code, " ");
    int status = 0;
    const auto [behind, error] = std::from_chars(code, code + strlen(code), status);
    if (error != std::errc() || status < 100)
        return failWith(log, "No valid integer status code found in HTTP response.");
    m_statusCode = status;
    m_statusText.append(strchr(behind, ' '));
    m_statusText.trim2();
    if (!lineEnd) return failWith(log, "HTTP response header invalid (2)");
    loadFields(lineEnd + 1, text + length - lineEnd - 1, log);
    return true;
}

bool HttpResponseHeader::setRhFromCachedResponseHeader(const char* fields, LogBase& log) {
    CritSecExitor lock(this);
    clearResponseHeader();
    if (!fields) return false;
    m_statusCode = 200;
    m_statusText.append("200 OK");
    loadFields(fields, strlen(fields), log);
    return true;
}

void HttpResponseHeader::loadFields(const char* text, size_t length, LogBase& log) {
    for (; length > 0 && strchr("\r\n \t", *text); --length) ++text;
    while (length > 0 && strchr("\r\n", text[length - 1])) --length;
    if (length > 0) m_fields.loadWholeText(text, static_cast<unsigned int>(length), 0, nullptr, log);
    forEachItem(m_fields, "Content-Length", [this](const StringBuffer& item) {
        const char* const end = item.getString() + item.getSize();
        int64_t value = 0;
        const auto [behind, error] = std::from_chars(item.getString(), end, value);
        if (error != std::errc() || behind != end || value < 0 || (m_hasContentLength && value != m_contentLength))
            m_badContentLength = true;
        m_contentLength = m_badContentLength ? 0 : value;
        m_hasContentLength = true;
    });
}

// ---- Reading ----

void HttpResponseHeader::getStatusText(StringBuffer& out) const {
    CritSecExitor lock(this);
    out.append(m_statusText);
}

void HttpResponseHeader::getFirstFullLine(StringBuffer& out) const {
    CritSecExitor lock(this);
    out.append(m_statusLine);
}

bool HttpResponseHeader::isHttp10() const {
    CritSecExitor lock(this);
    return m_statusLine.beginsWith("HTTP/1.0");
}

void HttpResponseHeader::getFullHeader(StringBuffer& out, int codePage, LogBase& log) const {
    CritSecExitor lock(this);
    out.setString(m_statusLine);
    out.append("\r\n");
    getHeader(out, codePage, log);
}

void HttpResponseHeader::getHeader(StringBuffer& out, int codePage, LogBase& log) const {
    CritSecExitor lock(this);
    m_fields.getMimeHeader(out, nullptr, codePage, false, log);
}

void HttpResponseHeader::getHeaderUtf8(StringBuffer& out, LogBase& log) const { getHeader(out, kUtf8, log); }

int HttpResponseHeader::get_NumHeaderFields() const {
    CritSecExitor lock(this);
    return m_fields.getNumFields();
}

bool HttpResponseHeader::GetHeaderName(int i, StringBuffer& out) const {
    CritSecExitor lock(this);
    return m_fields.getFieldNameUtf8(i, out);
}

bool HttpResponseHeader::GetHeaderValue(int i, StringBuffer& out) const {
    CritSecExitor lock(this);
    return m_fields.getFieldValueUtf8(i, out);
}

bool HttpResponseHeader::getHeaderFieldUtf8(const char* name, StringBuffer& out) const {
    CritSecExitor lock(this);
    return m_fields.getMimeFieldUtf8(name, out);
}

bool HttpResponseHeader::getHeaderSubFieldUtf8(const char* name, const char* attribute, StringBuffer& out) const {
    CritSecExitor lock(this);
    out.clear();
    return m_fields.getSubFieldUtf8(name, attribute, out);
}

void HttpResponseHeader::getCharset(StringBuffer& out) const { getHeaderSubFieldUtf8("Content-Type", "charset", out); }

bool HttpResponseHeader::hasHeaderField(const char* name) const {
    CritSecExitor lock(this);
    return m_fields.hasField(name);
}

bool HttpResponseHeader::getDate(const char* name, int64_t& unixTime) const {
    StringBuffer text;
    ZelvaneSysTime time;
    LogNull quiet;
    if (!getHeaderFieldUtf8(name, text) || text.getSize() == 0 ||
        !_zvDateParser::parseRFC822Date(text.getString(), time, quiet))
        return false;
    unixTime = time.toUnixTime_gmt64();
    return true;
}

int64_t HttpResponseHeader::getWholeSize() const {
    if (hasHeaderField("Content-Encoding")) return -1;
    StringBuffer range;  // "bytes 3-9/10", or "bytes */10"
    if (!getHeaderFieldUtf8("Content-Range", range))
        return m_statusCode == 200 && m_hasContentLength ? m_contentLength : -1;
    const char* const slash = range.findLastChar('/');
    return slash && slash[1] >= '0' && slash[1] <= '9' ? StringBuffer(slash + 1).int64Value() : -1;
}

void HttpResponseHeader::getStrongValidator(StringBuffer& out) const {
    out.clear();
    // A packed content has a tag of its own.
    if (!hasHeaderField("Content-Encoding")) getHeaderFieldUtf8("ETag", out);
    if (out.beginsWith("\"")) return;
    out.clear();
    // What was sent in the second of its change may have changed once more.
    int64_t modified = 0, sent = 0;
    if (getDate("Last-Modified", modified) && getDate("Date", sent) && modified < sent)
        getHeaderFieldUtf8("Last-Modified", out);
}

bool HttpResponseHeader::hasFieldWithValueIgnoreCaseUtf8(const char* name, const char* value) const {
    CritSecExitor lock(this);
    return m_fields.hasFieldWithValueIgnoreCaseUtf8(name, value);
}

bool HttpResponseHeader::hasHeaderMatchingUtf8(const char* name, const char* pattern) const {
    CritSecExitor lock(this);
    return m_fields.hasHeaderMatchingUtf8(name, pattern, true);
}

bool HttpResponseHeader::listsToken(const char* name, const char* token) const {
    CritSecExitor lock(this);
    bool found = false;
    forEachItem(m_fields, name, [&](const StringBuffer& item) { found |= item.equalsIgnoreCase(token); });
    return found;
}

int HttpResponseHeader::numGzipCodings() const {
    CritSecExitor lock(this);
    int n = 0;
    forEachItem(m_fields, "Content-Encoding", [&](const StringBuffer& coding) {
        if (coding.equalsIgnoreCase("gzip") || coding.equalsIgnoreCase("x-gzip")) ++n;
    });
    return n;
}

bool HttpResponseHeader::isChunked() const {
    CritSecExitor lock(this);
    bool isLast = false;
    forEachItem(m_fields, "Transfer-Encoding", [&](const StringBuffer& coding) {
        if (coding.getSize() > 0) isLast = coding.equalsIgnoreCase("chunked");
    });
    return isLast;
}

void HttpResponseHeader::getLoginChallenges(LoginChallenges& out) const {
    CritSecExitor lock(this);
    addChallenges(m_fields, "WWW-Authenticate", out);
}

void HttpResponseHeader::getProxyChallenges(LoginChallenges& out) const {
    CritSecExitor lock(this);
    addChallenges(m_fields, "Proxy-Authenticate", out);
}

void HttpResponseHeader::getCookies(ExtPtrArray& out, const char* defaultDomain, LogBase& log) const {
    CritSecExitor lock(this);
    _zvCookie::getCookies(m_fields, out, defaultDomain, log);
}
