#pragma once

#include <cstdint>

#include "core/base/ZelvaneCritSec.h"
#include "mime/header/MimeHeader.h"

class LoginChallenges;

// The status line and the fields of a response. Names compare without regard to case, a lookup takes the first field,
// and getters append unless they say otherwise. Each operation takes the object's lock.
class HttpResponseHeader : public ZelvaneCritSec {
  public:
    HttpResponseHeader() { m_fields.m_control.m_httpHeader = true; }
    HttpResponseHeader(const HttpResponseHeader& other) : HttpResponseHeader() { copyFrom(other); }
    void copyFrom(const HttpResponseHeader& other);
    void clearResponseHeader();

    // ---- Parsing: a header up to and with its empty line ----
    bool setRhFromStr(const char* text, LogBase& log);
    bool setRhFromDb(const DataBuffer& bytes, LogBase& log);
    bool setRhFromCachedResponseHeader(const char* fields, LogBase& log);  // the status becomes 200

    // ---- The status line ----
    int getStatusCode() const { return m_statusCode; }  // 0 without a response
    void getStatusText(StringBuffer& out) const;
    void getFirstFullLine(StringBuffer& out) const;
    bool isHttp10() const;

    // ---- All fields ----
    void getFullHeader(StringBuffer& out, int codePage, LogBase& log) const;  // replaces; with the status line
    void getHeader(StringBuffer& out, int codePage, LogBase& log) const;
    void getHeaderUtf8(StringBuffer& out, LogBase& log) const;
    int get_NumHeaderFields() const;
    bool GetHeaderName(int i, StringBuffer& out) const;
    bool GetHeaderValue(int i, StringBuffer& out) const;
    const MimeHeader& fields() const { return m_fields; }  // without the lock

    // ---- One field ----
    bool getHeaderFieldUtf8(const char* name, StringBuffer& out) const;
    bool getHeaderSubFieldUtf8(const char* name, const char* attribute, StringBuffer& out) const;  // replaces
    void getCharset(StringBuffer& out) const;                                                      // replaces
    bool hasHeaderField(const char* name) const;
    bool getDate(const char* name, int64_t& unixTime) const;  // false leaves it as it is
    // What tells this version of the content from all others: an ETag or a date. Replaces `out`, empty if nothing does.
    void getStrongValidator(StringBuffer& out) const;
    // These look at all fields of the name, and ignore case.
    bool hasFieldWithValueIgnoreCaseUtf8(const char* name, const char* value) const;
    bool hasHeaderMatchingUtf8(const char* name, const char* pattern) const;
    bool listsToken(const char* name, const char* token) const;  // among items with commas between them
    int numGzipCodings() const;                                  // how often the body was packed

    // ---- The length of the body ----
    bool hasContentLength() const { return m_hasContentLength; }
    int64_t getContentLength() const { return m_contentLength; }  // 0 without one, or with a bad one
    int64_t getWholeSize() const;  // also where a part has come, or nothing; -1 when it isn't told
    bool hasBadContentLength() const { return m_badContentLength; }  // no number, or several that differ
    bool isChunked() const;
    bool isEventStream() const { return hasHeaderMatchingUtf8("Content-Type", "text/event-stream*"); }

    // ---- Challenges and cookies ----
    void getLoginChallenges(LoginChallenges& out) const;  // of WWW-Authenticate
    void getProxyChallenges(LoginChallenges& out) const;
    void getCookies(ExtPtrArray& out, const char* defaultDomain, LogBase& log) const;

  private:
    bool parse(const char* text, unsigned int length, LogBase& log);
    void loadFields(const char* text, size_t length, LogBase& log);

    StringBuffer m_statusText;
    StringBuffer m_statusLine;
    MimeHeader m_fields;
    int m_statusCode = 0;
    int64_t m_contentLength = 0;
    bool m_hasContentLength = false;
    bool m_badContentLength = false;
};
