#pragma once

#include "mail/mht/Mhtml.h"
#include "net/options/_clsTls.h"

class ProgressEvent;

// Packs web pages, HTML files and HTML texts into MHT archives or e-mails, and unpacks MHT archives. Files and texts
// must be trusted: what they name is packed, also from the local disk.
class ClsMht : public _clsTls {
  public:
    ClsMht();
    static ClsMht* createNewCls();
    void dotNetDispose() override;

    // ---- What is packed, and how ----
    bool get_UseCids() const { return m_mhtml.m_useCids; }
    void put_UseCids(bool on) { m_mhtml.m_useCids = on; }
    bool get_UseInline() const { return m_mhtml.m_useInline; }
    void put_UseInline(bool on) { m_mhtml.m_useInline = on; }
    bool get_UseFilename() const { return m_mhtml.m_useFilename; }
    void put_UseFilename(bool on) { m_mhtml.m_useFilename = on; }
    bool get_EmbedImages() const { return m_mhtml.m_embedImages; }
    void put_EmbedImages(bool on) { m_mhtml.m_embedImages = on; }
    bool get_EmbedLocalOnly() const { return m_mhtml.m_embedLocalOnly; }
    void put_EmbedLocalOnly(bool on) { m_mhtml.m_embedLocalOnly = on; }
    bool get_NoScripts() const { return m_mhtml.m_noScripts; }
    void put_NoScripts(bool on) { m_mhtml.m_noScripts = on; }
    bool get_PreferMHTScripts() const { return m_mhtml.m_preferMhtScripts; }
    void put_PreferMHTScripts(bool on) { m_mhtml.m_preferMhtScripts = on; }
    bool get_DebugTagCleaning() const { return m_mhtml.m_debugTagCleaning; }
    void put_DebugTagCleaning(bool on) { m_mhtml.m_debugTagCleaning = on; }
    void get_DebugHtmlBefore(XString& out) const { copyText(m_mhtml.m_debugHtmlBefore, out); }
    void put_DebugHtmlBefore(const XString& text) { copyText(text, m_mhtml.m_debugHtmlBefore); }
    void get_DebugHtmlAfter(XString& out) const { copyText(m_mhtml.m_debugHtmlAfter, out); }
    void put_DebugHtmlAfter(const XString& text) { copyText(text, m_mhtml.m_debugHtmlAfter); }
    void get_BaseUrl(XString& out) const { copyText(m_baseUrl, out); }
    void put_BaseUrl(const XString& text);
    void AddExternalStyleSheet(const XString& urlOrPath);
    void ExcludeImagesMatching(const XString& pattern);
    void RestoreDefaults();

    // ---- Fetching ----
    int get_ReadTimeout() const { return m_mhtml.m_http.ReadTimeoutMs / 1000; }  // seconds
    void put_ReadTimeout(int seconds);
    void get_WebSiteLogin(XString& out) const { copyText(m_mhtml.m_http.Login, out); }
    void put_WebSiteLogin(const XString& text);
    void get_WebSiteLoginDomain(XString& out) const { copyText(m_mhtml.m_http.LoginDomain, out); }
    void put_WebSiteLoginDomain(const XString& text) { copyText(text, m_mhtml.m_http.LoginDomain); }
    void get_WebSitePassword(XString& out);
    void put_WebSitePassword(const XString& password);
    bool get_NtlmAuth() const;
    void put_NtlmAuth(bool on);
    void get_Proxy(XString& out) const { copyText(m_proxy, out); }
    void put_Proxy(const XString& text);
    void get_ProxyLogin(XString& out) const { copyText(m_httpProxyUsername, out); }
    void put_ProxyLogin(const XString& text) { copyText(text, m_httpProxyUsername); }
    void get_ProxyPassword(XString& out) const { copyText(m_httpProxyPassword, out); }
    void put_ProxyPassword(const XString& text) { copyText(text, m_httpProxyPassword); }
    void AddCustomHeader(const XString& name, const XString& value);
    void RemoveCustomHeader(const XString& name);
    void ClearCustomHeaders();

    // ---- The cache ----
    bool get_UpdateCache() const { return m_mhtml.m_http.cacheControl.UpdateCache; }
    void put_UpdateCache(bool on) { m_mhtml.m_http.cacheControl.UpdateCache = on; }
    bool get_FetchFromCache() const { return m_mhtml.m_http.cacheControl.FetchFromCache; }
    void put_FetchFromCache(bool on) { m_mhtml.m_http.cacheControl.FetchFromCache = on; }
    bool get_IgnoreNoCache() const { return m_mhtml.m_http.cacheControl.IgnoreNoCache; }
    void put_IgnoreNoCache(bool on) { m_mhtml.m_http.cacheControl.IgnoreNoCache = on; }
    bool get_IgnoreMustRevalidate() const { return m_mhtml.m_http.cacheControl.IgnoreMustRevalidate; }
    void put_IgnoreMustRevalidate(bool on) { m_mhtml.m_http.cacheControl.IgnoreMustRevalidate = on; }
    int get_NumCacheLevels() const;
    void put_NumCacheLevels(int n);
    int get_NumCacheRoots() const;
    void AddCacheRoot(const XString& dir);
    bool GetCacheRoot(int index, XString& out);

    // ---- Packing. A text result has what was made, also after a failure. ----
    bool GetMHT(const XString& urlOrPath, XString& out, ProgressEvent* progress);
    bool GetEML(const XString& urlOrPath, XString& out, ProgressEvent* progress);
    bool GetAndSaveMHT(const XString& urlOrPath, const XString& path, ProgressEvent* progress);
    bool GetAndSaveEML(const XString& urlOrPath, const XString& path, ProgressEvent* progress);
    bool GetAndZipMHT(const XString& urlOrPath, const XString& entryName, const XString& zipPath,
                      ProgressEvent* progress);
    bool GetAndZipEML(const XString& urlOrPath, const XString& entryName, const XString& zipPath,
                      ProgressEvent* progress);
    bool HtmlToMHT(const XString& html, XString& out, ProgressEvent* progress);
    bool HtmlToEML(const XString& html, XString& out, ProgressEvent* progress);
    bool HtmlToMHTFile(const XString& html, const XString& path, ProgressEvent* progress);
    bool HtmlToEMLFile(const XString& html, const XString& path, ProgressEvent* progress);

    // ---- Unpacking ----
    bool get_UnpackUseRelPaths() const { return m_unpackUseRelPaths; }
    void put_UnpackUseRelPaths(bool on) { m_unpackUseRelPaths = on; }
    bool get_UnpackDirect() const { return m_unpackDirect; }
    void put_UnpackDirect(bool on) { m_unpackDirect = on; }
    // An argument of more than 512 bytes is the MHT itself.
    bool UnpackMHT(const XString& pathOrText, const XString& unpackDir, const XString& htmlFilename,
                   const XString& partsDir);
    bool UnpackMHTString(const XString& mht, const XString& unpackDir, const XString& htmlFilename,
                         const XString& partsDir);

  private:
    enum Format { kMht, kEml };
    enum Source { kUrlOrPath, kHtml };

    void copyText(const XString& from, XString& to) const;
    void logPropSettings();
    bool convert(Source kind, const XString& source, Format format, StringBuffer& out, ProgressEvent* progress);
    bool convertToText(const char* methodName, Source kind, const XString& source, Format format, XString& out,
                       ProgressEvent* progress);
    bool convertToFile(const char* methodName, Source kind, const XString& source, Format format, const XString& path,
                       ProgressEvent* progress);
    bool convertToZip(const XString& urlOrPath, Format format, const XString& entryName, const XString& zipPath,
                      ProgressEvent* progress);
    bool unpack(const XString& source, bool isPath, const XString& unpackDir, const XString& htmlFilename,
                const XString& partsDir);

    Mhtml m_mhtml;
    bool m_unpackUseRelPaths = true;
    bool m_unpackDirect = false;
    XString m_baseUrl;
    XString m_proxy;
};
