/*
 * Writes the items of a request as a multipart body, or only counts the bytes that such a body
 * would have. Both runs go through the same MultipartRun, so the announced size and the bytes that
 * follow come from one piece of code. The counting run goes first: it leaves a file's countedSize
 * behind, and the writing run keeps to it. Charset and boundary stay in the object, so that the
 * writing run can pass null for both and repeat the same text.
 */
#include <initializer_list>

#include "core/log/LogContextExitor.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/_zvOutput.h"
#include "core/text/CharsetNaming.h"
#include "core/text/CodePages.h"
#include "http/HttpText.h"
#include "http/request/HttpRequestData.h"

namespace {

// Header lines need a charset in which ASCII stays ASCII, so a wide one such as UTF-16 gives way
// to UTF-8, as do an empty and an unknown one.
int codePageOfNames(const StringBuffer& charset) {
    const int codePage = charset.getSize() > 0 ? CharsetNaming::GetCodePage_p(charset.getString()) : 0;
    return codePage == 0 || codePage == kUsAscii || isWideCodePage(codePage) ? kUtf8 : codePage;
}

void appendParameter(const char* parameter, const char* value, int codePage, StringBuffer& out, LogBase& log) {
    StringBuffer text(value);
    // A quote or a line end in the value would close the parameter or the header line early: a"b
    // goes out as a%22b. When the conversion fails, the UTF-8 text is used.
    text.replaceAllOccurances("\"", "%22");
    text.replaceAllOccurances("\r", "%0D");
    text.replaceAllOccurances("\n", "%0A");
    StringBuffer converted(text);
    const bool isConverted = codePage != kUtf8 && converted.convertEncoding(kUtf8, codePage, log);
    out.append3("; ", parameter, "=\"");
    out.append2((isConverted ? converted : text).getString(), "\"");
}

const char* lastComponent(const char* path) {
    for (const char* p = path; *p; ++p) {
        if (*p == '/' || *p == '\\') path = p + 1;
    }
    return path;
}

// One run over the parts; without an output it counts.
struct MultipartRun {
    bool writePart(HttpRequestItem& item) {
        LogContextExitor context(log, "requestParam", log.m_verboseLogging);
        DataBuffer text;
        // Measuring has to come before makeHeader, which prints countedSize as the Content-Length.
        if (!checkFieldValue("Content-Type", item.contentType, log) || !measure(item, text)) return false;
        StringBuffer header;
        makeHeader(item, header);
        // The 2 is the line end after the content: a header of 90 bytes and a content of 10 add
        // 102.
        size += header.getSize() + item.countedSize + 2;
        if (!output) return true;

        if (ProgressMonitor* const monitor = params.m_progressMonitor) {
            if (item.filename.getSize() > 0) monitor->progressInfo("UploadFilename", item.filename.getString());
            monitor->progressInfo("SubPartHeader", header.getString());
        }
        if (!output->writeSb(header, params, log)) return failWith(log, "Failed to send HTTP sub-header to output.");
        if (item.strUtf8 && !output->writeDb(text, params, log))
            return failWith(log, "Failed to send HTTP item text body to output.");
        return (item.strUtf8 || item.sendDataToOutput(*output, params, log)) &&
               output->writeString("\r\n", params, log);
    }

    // A file keeps the size that was announced.
    bool measure(HttpRequestItem& item, DataBuffer& text) {
        // A text is converted in both runs, since its length depends on the charset: an é has two
        // bytes in UTF-8 and one in ISO-8859-1.
        if (item.strUtf8) {
            const bool ok = item.getHttpItemTextBody(charset.getString(), text, log);
            item.countedSize = text.getSize();
            return ok;
        }
        if (!item.isFile()) item.countedSize = item.data.getSize();
        // While writing, a file that already has a countedSize is not measured again, as a new
        // size would no longer fit the announced total.
        if (!item.isFile() || (output && item.countedSize >= 0) || item.measureFile(log)) return true;
        log.LogError("Failed to open source file");
        log.LogDataSb("failedPath", item.filename);
        return false;
    }

    void makeHeader(const HttpRequestItem& item, StringBuffer& header) {
        header.append3("--", boundary.getString(), "\r\n");
        // A Content-Disposition in the sub-header replaces the generated one, together with its
        // name and filename.
        if (!item.subHeader.hasField("Content-Disposition")) {
            header.append("Content-Disposition: form-data");
            if (item.name.getSize() > 0) appendParameter("name", item.name.getString(), nameCodePage, header, log);
            if (item.filename.getSize() > 0)
                appendParameter("filename", lastComponent(item.filename.getString()), nameCodePage, header, log);
            header.append("\r\n");
        }
        // When UTF-8 has replaced the charset that was asked for, a text with characters beyond
        // ASCII says so, unless the item has a type already.
        if (partsNameCharset && item.strUtf8 && item.contentType.getSize() == 0 && !item.data.is7bit(0))
            header.append("Content-Type: text/plain; charset=utf-8\r\n");
        else
            item.addContentTypeHeader(header);
        if (item.subHeader.getNumFields() > 0) {
            constexpr unsigned int kSkipped = MimeHeader::kSkipContentType | MimeHeader::kSkipContentLength |
                                              MimeHeader::kSkipExpect | MimeHeader::kSkipTransferEncoding;
            item.subHeader.getMimeHeaderHttp2(header, nameCodePage, kSkipped, log);
        }
        // Only the presence of the field in the sub-header counts; its value is skipped above and
        // the measured size takes its place.
        if (item.subHeader.hasField("Content-Length")) {
            header.append("Content-Length: ");
            header.appendInt64(item.countedSize);
            header.append("\r\n");
        }
        header.append("\r\n");
        if (!lowersSecondWords) return;
        header.replaceFirstOccurance("Content-Length", "Content-length", false);
        header.replaceFirstOccurance("Content-Type", "Content-type", false);
    }

    const StringBuffer& charset;
    const StringBuffer& boundary;
    int nameCodePage;
    bool partsNameCharset;
    _zvOutput* output;
    _zvIoParams& params;
    LogBase& log;
    bool lowersSecondWords = false;  // the service that takes application/x-ups-binary knows no other spelling
    int64_t size = 0;
};

}  // namespace

bool HttpRequestData::genMultipartFormData(const char* charsetName, const char* boundaryText, _zvOutput* output,
                                           _zvIoParams& params, LogBase& log) {
    LogContextExitor context(log, "genMultipartFormData");
    // Who follows the sending reads the size that was counted.
    if (!output || getNumParams() == 0) multipartSize = 0;
    if (getNumParams() == 0) return true;
    if (charsetName) {
        const char* const wanted = *charsetName ? charsetName : "ansi";
        // This compares pointers, not texts: it relies on charsetThatHolds handing back the very
        // pointer it was given when that charset will do.
        m_partsNameCharset = charsetThatHolds(wanted) != wanted;
        charset.setString(m_partsNameCharset ? "utf-8" : charsetName);
    }
    if (boundaryText) boundary.setString(boundaryText);
    StringBuffer lowerCharset(charset), last;
    lowerCharset.trim2();
    lowerCharset.toLowerCase();

    MultipartRun run{lowerCharset, boundary, codePageOfNames(lowerCharset), m_partsNameCharset, output, params, log};
    for (int i = 0; i < getNumParams(); ++i)
        run.lowersSecondWords |= getHttpRequestItem(i)->contentType.equals("application/x-ups-binary");
    for (int i = 0; i < getNumParams(); ++i) {
        if (!run.writePart(*getHttpRequestItem(i))) return false;
    }
    last.append3("--", boundary.getString(), "--\r\n");
    // A failed counting run leaves 0 here, a failed writing run the size that was counted before.
    // With the boundary abc the closing line adds 9 bytes.
    multipartSize = run.size + last.getSize();
    return !output || output->writeSb(last, params, log) ||
           failWith(log, "Failed to send final boundary string to output.");
}
