/*
 * Holds one form parameter or upload part, converts a text value to the charset of the request,
 * and measures and sends the file behind an upload. A file is first measured into countedSize and
 * then sent with exactly that many bytes; forgetFile resets this for the next request. An upload's
 * file stays on disk and goes out in pieces, except where measureFile had to keep the content in
 * data, which isRead marks.
 */
#include "http/request/HttpRequestItem.h"

#include <memory>
#include <new>

#include "core/files/FileSys.h"
#include "core/platform/Psdk.h"
#include "core/streams/_zvFileDataSource.h"
#include "core/streams/_zvOutput.h"
#include "core/streams/SizedFile.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/XString.h"
#include "core/text/CharsetNaming.h"
#include "core/text/CodePages.h"
#include "core/text/EncodingConvert.h"
#include "mime/header/MimeParser.h"
#include "mime/header/MimeTypes.h"
#include "xml/ClsXml.h"

HttpRequestItem* HttpRequestItem::createNewObject() { return new (std::nothrow) HttpRequestItem; }

// Without subHeader, countedSize and isRead.
HttpRequestItem* HttpRequestItem::cloneRequestItem() const {
    HttpRequestItem* const copy = createNewObject();
    if (!copy) return nullptr;
    copy->data.copy(data);
    copy->name = name;
    copy->contentType = contentType;
    copy->filename = filename;
    copy->stream = stream;
    copy->strUtf8 = strUtf8;
    copy->noEquals = noEquals;
    copy->written = written;
    return copy;
}

int64_t HttpRequestItem::getDataSize64(bool& ok) const {
    // This can turn false only for a file, whose size is asked for at each call. A text in memory
    // is counted in UTF-8, before any conversion.
    ok = true;
    return isFile() ? FileSys::fileSizeUtf8_64(filename.getString(), nullptr, ok) : data.getSize();
}

bool HttpRequestItem::loadDataFromFileIfNecessary(LogBase& log) {
    if (isFile() && !data.loadFileUtf8(filename.getString(), &log)) return false;
    // From here on isFile() is false, so later calls use data and don't read the file again.
    stream = false;
    return true;
}

bool HttpRequestItem::getHttpItemTextBody(const char* charsetLower, DataBuffer& out, LogBase& log) {
    if (!strUtf8) return false;
    if (!loadDataFromFileIfNecessary(log)) return failWith(log, "Failed to load HTTP item data from file.");
    // A charset in the item's own content type wins over that of the request. charsetLower then
    // points into this buffer, which therefore has to live until the conversion is done.
    StringBuffer own;
    if (MimeParser::getSubField(contentType.getString(), "charset", own)) {
        own.trim2();
        own.toLowerCase();
        charsetLower = own.getString();
    }
    const bool isAnsi = zvStrLen(charsetLower) == 0 || strcmp(charsetLower, "ansi") == 0;
    const int codePage = isAnsi ? Psdk::getAnsiCodePage() : CharsetNaming::GetCodePage_p(charsetLower);
    EncodingConvert().EncConvert(kUtf8, codePage, data.getData2(), data.getSize(), out, log);
    return !out.isIncomplete();
}

bool HttpRequestItem::measureFile(LogBase& log) {
    if (isRead) return true;
    _zvFileDataSource file;
    SizedFile content;
    const bool ok = file.openDataSourceFileUtf8(filename.getString(), log) && content.measure(file, log);
    // After a failure, -1 marks the file as not measured, and a writing run then tries again.
    countedSize = ok ? content.size() : -1;
    isRead = ok && content.takeContent(data);
    return ok;
}

void HttpRequestItem::forgetFile() {
    // Only content that measureFile read is dropped; without isRead, data holds the bytes that the
    // item was given.
    if (isRead) data.clear();
    isRead = false;
    countedSize = -1;
}

bool HttpRequestItem::sendDataToOutput(_zvOutput& output, _zvIoParams& params, LogBase& log) const {
    LogContextExitor context(log, "sendDataToOutput");
    if (isFile()) return sendFile(output, 0, countedSize, params, log);
    return output.writeDb(data, params, log) || failWith(log, "Failed to write in-memory data to output.");
}

bool HttpRequestItem::sendFile(_zvOutput& output, int64_t offset, int64_t size, _zvIoParams& params,
                               LogBase& log) const {
    if (isRead)
        return output.writeBytes(reinterpret_cast<const char*>(data.getData2()) + offset,
                                 static_cast<unsigned int>(size), params, log);
    _zvFileDataSource file;
    // Offset 0 skips the seek, so that a source that can't seek can still be sent from its start.
    if (!file.openDataSourceFileUtf8(filename.getString(), log) ||
        (offset != 0 && !file.fseekAbsolute64(offset, log))) {
        log.LogError("Failed to open source file");
        log.LogDataSb("failedPath", filename);
        return false;
    }
    // This comes after the opening, so that a missing file fails even when no bytes are due.
    if (size == 0) return true;
    constexpr unsigned int kPiece = 128 * 1024;  // a large one saves a quarter of the time
    const std::unique_ptr<char[]> piece(new (std::nothrow) char[kPiece]);
    return (piece && file.copyNToOutput2(output, size, piece.get(), kPiece, params, 0, log)) ||
           failWith(log, "Failed to copy file data to output.");
}

void HttpRequestItem::addContentTypeHeader(StringBuffer& out) const {
    // A part with neither a type nor a filename gets no such line, and multipart/form-data then
    // takes it as text/plain.
    if (contentType.getSize() == 0 && filename.getSize() == 0) return;
    out.append2("Content-Type: ", contentType.getString());
    if (contentType.getSize() == 0) appendTypeOf(filename.getString(), out);
    out.append("\r\n");
}

void HttpRequestItem::appendTypeOf(const char* filename, StringBuffer& out) {
    // The last dot counts: a.tar.gz is looked up as gz.
    const char* const dot = strrchr(filename, '.');
    out.append(dot ? zvExtensionToContentType(dot + 1) : "application/octet-stream");
}

void HttpRequestItem::logRequestItem(LogBase& log) const {
    LogContextExitor context(log, "requestItem");
    log.LogDataSb("name", name);
    if (contentType.getSize() > 0) log.LogDataSb("contentType", contentType);
    if (filename.getSize() > 0) log.LogDataSb("fileOnDisk", filename);
    if (strUtf8) {
        log.LogDataSize("value", data.getSize());
    } else {
        log.LogDataUint32("numValueBytes", data.getSize());
    }
}

void HttpRequestItem::reqItemToXml(ClsXml& element) const {
    // The sub-header, noEquals and written are not stored. The element names have to match those
    // in reqItemFromXml.
    element.serializeSb("name", name);
    element.serializeSb("filename", filename);
    element.serializeSb("contentType", contentType);
    element.serializeDb("data", data);
    element.serializeBool("strUtf8", strUtf8);
    element.serializeBool("stream", stream);
}

void HttpRequestItem::reqItemFromXml(const ClsXml& element) {
    element.unserializeSb("name", name);
    element.unserializeSb("filename", filename);
    element.unserializeSb("contentType", contentType);
    element.unserializeDb("data", data);
    element.unserializeBool("strUtf8", strUtf8);
    element.unserializeBool("stream", stream);
}
