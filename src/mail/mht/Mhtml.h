#pragma once

#include "core/containers/ExtPtrArraySb.h"
#include "http/connection/HttpConnPool.h"
#include "http/HttpControl.h"

class _clsTls;
class SocketParams;

// Packs a web page, an HTML file or an HTML text with its images, scripts and frames into one MIME message: an MHT
// archive or an e-mail. Style sheets are written into the HTML.
//
// - A file, and a text that is given, may name any local file and any host. What came over HTTP gets nothing but http
//   and https URLs packed, and the login stays with the host that the caller has named.
// - A resource that can't be had is no failure. The conversions append the MIME text, also when they fail late.
// - The owner's lock guards it.
class Mhtml {
  public:
    Mhtml();
    virtual ~Mhtml() = default;

    // What all steps of one conversion work with.
    struct Call {
        _clsTls& tls;
        bool forMht;  // else an e-mail, which has no scripts and inline frames
        SocketParams& params;
        LogBase& log;
    };
    bool convertHttpGetUtf8(const char* url, const Call& call, StringBuffer& out);
    bool convertFileUtf8(const char* path, const char* baseUrl, const Call& call, StringBuffer& out);
    bool convertHtml(StringBuffer& utf8, const char* baseUrl, const Call& call, StringBuffer& out);  // uses it up

    void addStyleSheet(const char* urlOrPath) { m_styleSheets.appendString(urlOrPath); }
    void addImageExclusion(const char* pattern) { m_imageExclusions.appendString(pattern); }
    void clearLists();  // those two

    void addCustomHeader(const char* name, const char* value, LogBase& log);
    void removeCustomHeader(const char* name) { m_http.requestHeaders.removeMimeField(name, true); }
    void clearCustomHeaders();  // also those of a new object
    void closeHttpConnections(ProgressMonitor* monitor, LogBase& log);

    HttpControl m_http;
    bool m_preferMhtScripts = true;  // off: a page with <noscript> loses its scripts
    bool m_noScripts = false;
    bool m_embedImages = true;
    bool m_embedLocalOnly = false;
    bool m_useCids = false;  // parts are referred to by Content-ID, not by Content-Location
    bool m_useInline = true;
    bool m_useFilename = true;
    bool m_debugTagCleaning = false;
    XString m_debugHtmlBefore;  // paths of files that get the page; empty for none
    XString m_debugHtmlAfter;

  private:
    friend class MhtmlConversion;

    HttpConnPool m_connPool;
    ExtPtrArraySb m_styleSheets;
    ExtPtrArraySb m_imageExclusions;
};
