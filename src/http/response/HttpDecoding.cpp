#include <algorithm>

#include "core/log/FailWith.h"
#include "core/log/LogContextExitor.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/OutputDataBuffer.h"
#include "core/text/_zvUtf.h"
#include "core/text/CharsetNaming.h"
#include "core/text/EncodingConvert.h"
#include "html/_zvHtmlHelp.h"
#include "http/connection/HttpConnectionRc.h"
#include "http/HttpControl.h"
#include "http/response/GunzipOutput.h"
#include "http/response/HttpResult.h"
#include "mime/header/MimeTypes.h"

namespace {

constexpr int kUtf8 = 65001, kUsAscii = 20127;

enum class BodyKind { kBinary, kText, kHtml, kXml, kJson };

BodyKind kindOf(const StringBuffer& type, const DataBuffer& body) {
    constexpr unsigned int kSniffed = 1024;
    if (type.getSize() == 0) {
        if (body.containsSubstring("<?xml", kSniffed)) return BodyKind::kXml;
        return body.containsSubstring("<!DOCTYPE HTML", kSniffed) ? BodyKind::kHtml : BodyKind::kBinary;
    }
    if (!zvIsTextContentType(type.getString())) return BodyKind::kBinary;
    if (type.containsSubstringNoCase("html")) return BodyKind::kHtml;
    if (type.containsSubstringNoCase("xml")) return BodyKind::kXml;
    return type.containsSubstringNoCase("json") ? BodyKind::kJson : BodyKind::kText;
}

// An XML document is converted on the way.
void findOwnCharset(BodyKind kind, DataBuffer& body, StringBuffer& charset, LogBase& log) {
    if (kind == BodyKind::kJson) {
        charset.setString("utf-8");
    } else if (kind == BodyKind::kHtml && !body.is7bit(0)) {
        StringBuffer html;
        html.append(body);
        _zvHtmlHelp::getCharset(html, charset);
        log.LogDataSb("htmlCharset", charset);
    } else if (kind == BodyKind::kXml && !body.is7bit(0)) {
        body.convertXmlToUtf8(log) ? charset.setString("utf-8")
                                   : log.LogError("Failed to convert XML response body to utf-8");
    }
}

void convertToUtf8(BodyKind kind, DataBuffer& body, const HttpResponseHeader& header, LogBase& log) {
    StringBuffer charset;
    header.getCharset(charset);
    charset.getSize() > 0 ? log.LogDataSb("responseHdrCharset", charset) : findOwnCharset(kind, body, charset, log);
    if (body.getSize() > 3 && body.beginsWith("\xEF\xBB\xBF", 3)) {
        log.LogInfo("Response begins with utf-8 preamble.");
        return;
    }
    if (charset.getSize() == 0) {
        const bool isUtf8 = _zvUtf::isWellFormedUtf8(body.getData2(), body.getSize());
        log.LogInfo(isUtf8 ? "No charset specified, and the text is valid as UTF-8"
                           : "No charset specified, assuming Windows-1252");
        charset.setString(isUtf8 ? "utf-8" : "windows-1252");
    }
    const int codePage = CharsetNaming::GetCodePage(charset);
    if (codePage == kUtf8 || codePage == kUsAscii) return;
    log.LogInfo("Converting to utf-8 charset.");
    log.LogDataLong("fromCodePage", codePage);
    DataBuffer converted;
    EncodingConvert().EncConvert(codePage, kUtf8, body.getData2(), body.getSize(), converted, log);
    if (!converted.empty()) body.takeData(converted);
}

}  // namespace

bool HttpConnectionRc::checkUngzipResponse(const HttpControl& control, DataBuffer& body, const HttpResult& result,
                                           ProgressMonitor* monitor, LogBase& log) {
    const HttpResponseHeader& header = result.responseHeader;
    const int numCodings = header.numGzipCodings();
    const bool isArchive = !control.gunzipByEncodingOnly && body.getSize() > 10 && GunzipOutput::hasMagic(body) &&
                           header.hasHeaderMatchingUtf8("Content-Type", "*gzip*");
    if (body.empty() || (numCodings == 0 && !isArchive)) return true;

    LogContextExitor context(log, "checkUngzipResponse");
    log.LogInfo("decompressing GZIP response...");
    if (monitor) monitor->progressInfo("HttpInfo", "UnGzipping response data");
    // The last four bytes tell the size. They are the server's word, which counts up to a point.
    constexpr unsigned int kMostOnTrust = 64 << 20;
    unsigned int sizeAt = body.getSize() - 4, announced = 0;
    if (body.getSize() > 4 && GunzipOutput::hasMagic(body)) body.parseUint32(sizeAt, true, announced);
    DataBuffer plain;
    OutputDataBuffer sink(&plain);
    sink.ensureBuffer(std::min(announced, kMostOnTrust));
    GunzipOutput gunzip(sink, control.MaxResponseSize, numCodings);
    _zvIoParams params(monitor);
    if (!gunzip.writeDb(body, params, log) || !gunzip.finish(params, log))
        return failWith(log, "Failed to ungzip response data.");
    if (monitor) monitor->progressInfoInt64("UnGzippedLength", plain.getSize());
    body.takeData(plain);
    return true;
}

bool HttpConnectionRc::cvRespBodyToUf8_careful(DataBuffer& body, const HttpResult& result, XString& text,
                                               LogBase& log) {
    text.clear();
    if (body.empty()) return true;
    LogContextExitor context(log, "convertResponseBodyToUtf8");
    StringBuffer type;
    result.responseHeader.getHeaderFieldUtf8("Content-Type", type);
    if (log.m_verboseLogging) {
        log.LogDataUint32("responseBodySize", body.getSize());
        log.LogInfo("Logging up to 2048 bytes of the response in quoted-printable format:");
        log.LogDataQP2("responseQP", body.getData2(), std::min(body.getSize(), 2048u));
        log.LogDataSb("responseContentType", type);
    }
    const BodyKind kind = kindOf(type, body);
    if (kind == BodyKind::kBinary) {
        log.LogInfo("HTTP response body was binary (not text)");
    } else {
        convertToUtf8(kind, body, result.responseHeader, log);
    }
    body.replaceChar(0, ' ');
    text.getUtf8Sb_rw().takeFromDb(body);
    return true;
}
