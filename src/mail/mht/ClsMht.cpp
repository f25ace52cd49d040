#include "mail/mht/ClsMht.h"

#include <algorithm>
#include <memory>
#include <new>

#include "archive/zip/BasicZip.h"
#include "core/base/MethodCall.h"
#include "core/files/FileSys.h"
#include "core/log/LogNull.h"
#include "core/progress/ProgressMonitorPtr.h"
#include "core/progress/SocketParams.h"
#include "mail/mht/MhtmlUnpack.h"
#include "mail/mht/MhtText.h"
#include "objects/files/ClsCache.h"

// On every platform, so that programs behave alike.
static bool checkOutputPath(const XString& path, LogBase& log) {
    return !path.containsSubstringUtf8("?") ||
           failWith(log, "Windows does not allow filenames containing a question mark.");
}

ClsMht::ClsMht() {
    m_clsType = 43;
    ClsBase::put_UncommonOptions(XString("TlsAllowSniLocalhost"));
}

ClsMht* ClsMht::createNewCls() { return new (std::nothrow) ClsMht; }

void ClsMht::dotNetDispose() {
    CritSecExitor lock(this);
    LogNull quiet;
    m_mhtml.clearLists();
    m_mhtml.closeHttpConnections(nullptr, quiet);
}

// ---- Settings ----

void ClsMht::copyText(const XString& from, XString& to) const {
    CritSecExitor lock(this);
    to.copyFromX(from);
}

void ClsMht::put_BaseUrl(const XString& text) {
    XString trimmed(text.getUtf8());
    trimmed.trim2();
    copyText(XString(withoutQuery(trimmed.getUtf8()).getString()), m_baseUrl);
}

void ClsMht::AddExternalStyleSheet(const XString& urlOrPath) {
    CritSecExitor lock(this);
    m_mhtml.addStyleSheet(urlOrPath.getUtf8());
}

void ClsMht::ExcludeImagesMatching(const XString& pattern) {
    CritSecExitor lock(this);
    m_mhtml.addImageExclusion(pattern.getUtf8());
}

void ClsMht::RestoreDefaults() {
    CritSecExitor lock(this);
    m_mhtml.m_preferMhtScripts = m_mhtml.m_embedImages = true;
    m_mhtml.m_noScripts = m_mhtml.m_embedLocalOnly = false;
    m_mhtml.clearLists();
}

void ClsMht::put_ReadTimeout(int seconds) {
    m_mhtml.m_http.ReadTimeoutMs = static_cast<int>(std::clamp<int64_t>(int64_t{seconds} * 1000, 0, INT32_MAX));
}

void ClsMht::put_WebSiteLogin(const XString& text) {
    CritSecExitor lock(this);
    m_mhtml.m_http.Login.copyFromX(text);
    m_mhtml.m_http.loginOrigin.clear();
}

void ClsMht::get_WebSitePassword(XString& out) {
    CritSecExitor lock(this);
    LogNull quiet;
    m_mhtml.m_http.getPasswordX(out, quiet);
}

void ClsMht::put_WebSitePassword(const XString& password) {
    CritSecExitor lock(this);
    LogNull quiet;
    m_mhtml.m_http.setPasswordX(secret(password), quiet);
    m_mhtml.m_http.loginOrigin.clear();
}

bool ClsMht::get_NtlmAuth() const {
    CritSecExitor lock(this);
    return m_mhtml.m_http.AuthMethod.equals("ntlm");
}

void ClsMht::put_NtlmAuth(bool on) {
    CritSecExitor lock(this);
    m_mhtml.m_http.AuthMethod.setString(on ? "ntlm" : "");
}

void ClsMht::put_Proxy(const XString& text) {
    CritSecExitor lock(this);
    m_proxy.copyFromX(text);
    setProxyHostnameAndPort(text.getUtf8());
}

void ClsMht::AddCustomHeader(const XString& name, const XString& value) {
    MethodCall call(*this, "AddCustomHeader");
    StringBuffer field(name.getUtf8());
    field.trim2();
    if (!field.equalsIgnoreCase("Content-Length") && !field.equalsIgnoreCase("Authorization"))
        m_mhtml.addCustomHeader(field.getString(), value.getUtf8(), m_log);
}

void ClsMht::RemoveCustomHeader(const XString& name) {
    CritSecExitor lock(this);
    m_mhtml.removeCustomHeader(name.getUtf8());
}

void ClsMht::ClearCustomHeaders() {
    CritSecExitor lock(this);
    m_mhtml.clearCustomHeaders();
}

int ClsMht::get_NumCacheLevels() const { return m_mhtml.m_http.cache ? m_mhtml.m_http.cache->get_Level() : 0; }
int ClsMht::get_NumCacheRoots() const { return m_mhtml.m_http.cache ? m_mhtml.m_http.cache->get_NumRoots() : 0; }

void ClsMht::put_NumCacheLevels(int n) {
    if (m_mhtml.m_http.cache) m_mhtml.m_http.cache->put_Level(n);
}

void ClsMht::AddCacheRoot(const XString& dir) {
    if (m_mhtml.m_http.cache) m_mhtml.m_http.cache->AddRoot(dir);
}

bool ClsMht::GetCacheRoot(int index, XString& out) {
    out.clear();
    if (m_mhtml.m_http.cache && m_mhtml.m_http.cache->GetRoot(index, out)) return true;
    injectError("GetCacheRoot", "There is no cache directory at this index.");
    return false;
}

void ClsMht::logPropSettings() {
    LogContextExitor context(m_log, "propSettings");
    m_log.LogDataLong("EmbedLocalOnly", m_mhtml.m_embedLocalOnly);
    m_log.LogDataLong("EmbedImages", m_mhtml.m_embedImages);
    m_log.LogDataLong("UseCids", m_mhtml.m_useCids);
    m_log.LogDataLong("UseFilename", m_mhtml.m_useFilename);
    m_log.LogDataLong("UseInline", m_mhtml.m_useInline);
    m_log.LogDataLong("NoScripts", m_mhtml.m_noScripts);
    m_log.LogDataUrl("BaseUrl", m_baseUrl.getUtf8());
    if (!m_mhtml.m_http.Login.isEmpty()) m_log.LogDataX("WebSiteLogin", m_mhtml.m_http.Login);
}

// ---- Packing ----

bool ClsMht::convert(Source kind, const XString& source, Format format, StringBuffer& out, ProgressEvent* progress) {
    logPropSettings();
    ProgressMonitorPtr monitor(progress, m_heartbeatMs, m_percentDoneScale, 0);
    SocketParams params(monitor.getPm());
    const Mhtml::Call call{*this, format == kMht, params, m_log};
    StringBuffer text(source.getUtf8Sb());
    if (kind == kHtml) return m_mhtml.convertHtml(text, m_baseUrl.getUtf8(), call, out);
    text.trim2();
    m_log.LogDataUrl("url", text.getString());
    return isHttpUrl(text) ? m_mhtml.convertHttpGetUtf8(text.getString(), call, out)
                           : m_mhtml.convertFileUtf8(text.getString(), m_baseUrl.getUtf8(), call, out);
}

bool ClsMht::convertToText(const char* methodName, Source kind, const XString& source, Format format, XString& out,
                           ProgressEvent* progress) {
    MethodCall call(*this, methodName);
    StringBuffer mime;
    const bool ok = convert(kind, source, format, mime, progress);
    out.takeFromUtf8Sb(mime);
    return call.ends(ok);
}

bool ClsMht::convertToFile(const char* methodName, Source kind, const XString& source, Format format,
                           const XString& path, ProgressEvent* progress) {
    MethodCall call(*this, methodName);
    m_log.LogDataX("filename", path);
    StringBuffer mime;
    return call.ends((kind == kHtml || checkOutputPath(path, m_log)) && convert(kind, source, format, mime, progress) &&
                     FileSys::writeFileX(path, mime.getString(), mime.getSize(), &m_log));
}

// An archive that can't be read is not replaced.
bool ClsMht::convertToZip(const XString& urlOrPath, Format format, const XString& entryName, const XString& zipPath,
                          ProgressEvent* progress) {
    if (!checkOutputPath(zipPath, m_log)) return false;
    m_log.LogDataX("zipEntryFilename", entryName);
    m_log.LogDataX("zipFilename", zipPath);
    const std::unique_ptr<BasicZip> zip(BasicZip::createNewObject());
    bool unknown = false;
    const bool isThere = FileSys::fileExistsX(zipPath, unknown, nullptr) || unknown;
    if (!zip || !(isThere ? zip->openZip(zipPath, m_log) : zip->newZip(zipPath, m_log))) {
        m_log.LogError("Failed to open or create Zip file");
        m_log.LogDataX("zip_filename", zipPath);
        return false;
    }
    StringBuffer mime;
    if (!convert(kUrlOrPath, urlOrPath, format, mime, progress)) return false;
    if (!zip->appendData(entryName, mime.getString(), mime.getSize(), m_log))
        return failWith(m_log, "Failed to append data to Zip");
    return zip->writeZip(progress, m_log);
}

bool ClsMht::GetMHT(const XString& urlOrPath, XString& out, ProgressEvent* progress) {
    return convertToText("GetMHT", kUrlOrPath, urlOrPath, kMht, out, progress);
}

bool ClsMht::GetAndSaveMHT(const XString& urlOrPath, const XString& path, ProgressEvent* progress) {
    return convertToFile("GetAndSaveMHT", kUrlOrPath, urlOrPath, kMht, path, progress);
}

bool ClsMht::GetAndZipMHT(const XString& urlOrPath, const XString& entryName, const XString& zipPath,
                          ProgressEvent* progress) {
    MethodCall call(*this, "GetAndZipMHT");
    return call.ends(convertToZip(urlOrPath, kMht, entryName, zipPath, progress));
}

bool ClsMht::HtmlToMHT(const XString& html, XString& out, ProgressEvent* progress) {
    return convertToText("HtmlToMHT", kHtml, html, kMht, out, progress);
}

bool ClsMht::HtmlToMHTFile(const XString& html, const XString& path, ProgressEvent* progress) {
    return convertToFile("HtmlToMHTFile", kHtml, html, kMht, path, progress);
}

bool ClsMht::GetEML(const XString& urlOrPath, XString& out, ProgressEvent* progress) {
    return convertToText("GetEML", kUrlOrPath, urlOrPath, kEml, out, progress);
}

bool ClsMht::GetAndSaveEML(const XString& urlOrPath, const XString& path, ProgressEvent* progress) {
    return convertToFile("GetAndSaveEML", kUrlOrPath, urlOrPath, kEml, path, progress);
}

bool ClsMht::GetAndZipEML(const XString& urlOrPath, const XString& entryName, const XString& zipPath,
                          ProgressEvent* progress) {
    MethodCall call(*this, "GetAndZipEML");
    return call.ends(convertToZip(urlOrPath, kEml, entryName, zipPath, progress));
}

bool ClsMht::HtmlToEML(const XString& html, XString& out, ProgressEvent* progress) {
    return convertToText("HtmlToEML", kHtml, html, kEml, out, progress);
}

bool ClsMht::HtmlToEMLFile(const XString& html, const XString& path, ProgressEvent* progress) {
    return convertToFile("HtmlToEMLFile", kHtml, html, kEml, path, progress);
}

// ---- Unpacking ----

bool ClsMht::unpack(const XString& source, bool isPath, const XString& unpackDir, const XString& htmlFilename,
                    const XString& partsDir) {
    m_log.LogDataLong("UnpackUseRelPaths", m_unpackUseRelPaths);
    if (isPath) {
        m_log.LogDataX("MhtFilename", source);
    } else {
        m_log.LogDataUint32("MhtStringLen", source.getSizeUtf8());
    }
    m_log.LogDataX("UnpackDir", unpackDir);
    m_log.LogDataX("HtmlFilename", htmlFilename);
    m_log.LogDataX(isPath ? "PartsDir" : "PartsSubdir", partsDir);
    if (source.isEmpty()) return failWith(m_log, isPath ? "MHT path parameter is empty." : "MHT String is empty");
    if (htmlFilename.isEmpty()) return failWith(m_log, "HTML filename parameter is empty.");
    if (partsDir.isEmpty()) m_log.LogInfo("Using default html_parts subdir");
    if (unpackDir.isEmpty()) m_log.LogInfo("Unpacking to current working directory");

    MhtmlUnpack unpacker;
    unpacker.relPartPaths = unpacker.relPartUrlPaths = m_unpackUseRelPaths;
    unpacker.rewriteHtml = !m_unpackDirect;
    unpacker.partsDir.setFromUtf8(partsDir.isEmpty() ? "html_parts" : partsDir.getUtf8());
    unpacker.htmlPartsDir.copyFromX(unpacker.partsDir);
    unpacker.htmlFilename.copyFromX(htmlFilename);
    unpacker.unpackDir.setFromUtf8(unpackDir.isEmpty() ? "." : unpackDir.getUtf8());
    if (isPath) return unpacker.unpackMhtUtf8(source, m_log);
    StringBuffer text(source.getUtf8Sb());
    unpacker.sourceIsUtf8 = true;
    return unpacker.unpackMhtStrUtf8(text, nullptr, m_log);
}

bool ClsMht::UnpackMHT(const XString& pathOrText, const XString& unpackDir, const XString& htmlFilename,
                       const XString& partsDir) {
    constexpr unsigned int kLongestPath = 512;
    MethodCall call(*this, "UnpackMHT");
    return call.ends(unpack(pathOrText, pathOrText.getSizeUtf8() <= kLongestPath, unpackDir, htmlFilename, partsDir));
}

bool ClsMht::UnpackMHTString(const XString& mht, const XString& unpackDir, const XString& htmlFilename,
                             const XString& partsDir) {
    MethodCall call(*this, "UnpackMHTString");
    return call.ends(unpack(mht, false, unpackDir, htmlFilename, partsDir));
}
