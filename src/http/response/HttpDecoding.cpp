#include <algorithm>

#include "core/log/LogContextExitor.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/OutputDataBuffer.h"
#include "core/strings/ConvertText.h"
#include "core/text/_zvUtf.h"
#include "core/text/CharsetNaming.h"
#include "core/text/CodePages.h"
#include "core/text/EncodingConvert.h"
#include "html/_zvHtmlHelp.h"
#include "http/connection/HttpConnectionRc.h"
#include "http/HttpControl.h"
#include "http/response/GunzipOutput.h"
#include "http/response/HttpResult.h"

namespace {

enum class BodyKind { kOther, kHtml, kXml };

BodyKind kindOf(const StringBuffer& type, const DataBuffer& body) {
    constexpr unsigned int kSniffed = 1024;
    if (type.getSize() == 0) {
        if (body.containsSubstring("<?xml", kSniffed)) return BodyKind::kXml;
        return body.containsSubstring("<!DOCTYPE HTML", kSniffed) ? BodyKind::kHtml : BodyKind::kOther;
    }
    if (type.containsSubstringNoCase("html")) return BodyKind::kHtml;
    const bool isXml = type.containsSubstringNoCase("/xml") || type.containsSubstringNoCase("+xml");
    return isXml ? BodyKind::kXml : BodyKind::kOther;
}

// XML documents are converted on the way.
void findOwnCharset(BodyKind kind, DataBuffer& body, StringBuffer& charset, LogBase& log) {
    if (body.is7bit(0)) return;
    if (kind == BodyKind::kXml) {
        if (body.convertXmlToUtf8(log)) {
            charset.setString("utf-8");
        } else {
            log.LogError("Failed to convert XML response body to utf-8");
        }
    } else if (kind == BodyKind::kHtml) {
        StringBuffer html;
        html.append(body);
        _zvHtmlHelp::getCharset(html, charset);
        log.LogDataSb("htmlCharset", charset);
    }
}

// With U+FFFD for the bytes that are none.
void repairUtf8(DataBuffer& body, LogBase& log) {
    constexpr int kUtf16le = 1200;
    constexpr unsigned char kReplacement[] = {0xFD, 0xFF};
    EncodingConvert toUnits;
    toUnits.setErrorAction(EncodingConvert::kSubstitute);
    toUnits.setDefBytes(kReplacement, sizeof kReplacement);
    DataBuffer units, repaired;
    toUnits.EncConvert(kUtf8, kUtf16le, body.getData2(), body.getSize(), units, log);
    EncodingConvert().EncConvert(kUtf16le, kUtf8, units.getData2(), units.getSize(), repaired, log);
    body.takeData(repaired);
}

void convertToUtf8(BodyKind kind, DataBuffer& body, const HttpResponseHeader& header, LogBase& log) {
    if (body.beginsWith("%PDF-1", 6)) return;  // which some fetch as a text, too
    StringBuffer charset;
    header.getCharset(charset);
    if (charset.getSize() > 0) {
        log.LogDataSb("responseHdrCharset", charset);
    } else {
        findOwnCharset(kind, body, charset, log);
    }
    int codePage = charset.getSize() > 0 ? CharsetNaming::GetCodePage(charset) : 0;
    if (const _zvUtf::Mark* const mark = _zvUtf::markAt(body.getData2(), body.getSize())) {
        log.LogInfo("Response begins with a byte-order mark.");
        codePage = mark->codePage;
    }
    if (codePage <= 0 || codePage == kUtf8 || codePage == kUsAscii) {
        if (_zvUtf::isWellFormedUtf8(body.getData2(), body.getSize())) return;
        if (codePage == kUtf8 && _zvUtf::isMostlyUtf8(body.getData2(), body.getSize())) return repairUtf8(body, log);
        log.LogInfo("The text is not valid as UTF-8, assuming Windows-1252");
        codePage = kWindows1252;
    }
    log.LogInfo("Converting to utf-8 charset.");
    log.LogDataLong("fromCodePage", codePage);
    DataBuffer converted;
    if (kind == BodyKind::kXml)  // where a charset is what its name says
        convertText(codePage, kUtf8, body.getData2(), body.getSize(), converted, &log);
    else
        convertWebText(codePage, body.getData2(), body.getSize(), converted, log);
    if (!converted.empty()) body.takeData(converted);
}

}  // namespace

bool HttpConnectionRc::checkUngzipResponse(const HttpControl& control, DataBuffer& body, const HttpResult& result,
                                           ProgressMonitor* monitor, LogBase& log) {
    const HttpResponseHeader& header = result.responseHeader;
    const int numCodings = header.numGzipCodings();
    // Callers who fetch a .gz file as bytes or text get what is in it.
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

void HttpConnectionRc::replaceZeros(DataBuffer& text, LogBase& log) {
    if (!text.containsChar(0)) return;
    text.replaceChar(0, ' ');
    log.LogInfo("HTTP response body was binary (not text)");
    log.LogData("warning", "The response is no text: blanks took the place of its zero bytes.");
}

bool HttpConnectionRc::cvRespBodyToUf8_careful(DataBuffer& body, const HttpResult& result, XString& text,
                                               LogBase& log) {
    text.clear();
    if (body.empty()) return true;
    if (!result.isUnpacked(log)) return false;
    LogContextExitor context(log, "convertResponseBodyToUtf8");
    StringBuffer type;
    result.responseHeader.getHeaderFieldUtf8("Content-Type", type);
    if (log.m_verboseLogging) {
        log.LogDataUint32("responseBodySize", body.getSize());
        log.LogInfo("Logging up to 2048 bytes of the response in quoted-printable format:");
        log.LogDataQP2("responseQP", body.getData2(), std::min(body.getSize(), 2048u));
        log.LogDataSb("responseContentType", type);
    }
    convertToUtf8(kindOf(type, body), body, result.responseHeader, log);
    replaceZeros(body, log);
    text.getUtf8Sb_rw().takeFromDb(body);
    return true;
}
