#pragma once

#include <cstdint>

#include "core/buffers/DataBuffer.h"
#include "mime/header/MimeHeader.h"

class _zvIoParams;
class _zvOutput;

// A form parameter or an upload part of a request. Texts are UTF-8.
class HttpRequestItem : public ZelvaneObject {
  public:
    static HttpRequestItem* createNewObject();  // null when memory is short, as for the next
    HttpRequestItem* cloneRequestItem() const;  // without the sub-header

    bool isFile() const { return stream && filename.getSize() > 0; }
    bool isUpload() const { return !strUtf8; }  // of bytes, which go out unchanged
    int64_t getDataSize64(bool& ok) const;
    bool loadDataFromFileIfNecessary(LogBase& log);
    // Appends a text parameter's value in the charset; empty or "ansi" is the ANSI code page.
    bool getHttpItemTextBody(const char* charsetLower, DataBuffer& out, LogBase& log);
    // Into countedSize. What claims to be empty, as pipes and the files of /proc do, is read now and kept until
    // forgetFile(), since a pipe gives its content only once.
    bool measureFile(LogBase& log);
    void forgetFile();
    // Exactly countedSize bytes: a file that has shrunk since is a failure.
    bool sendDataToOutput(_zvOutput& output, _zvIoParams& params, LogBase& log) const;
    bool sendFile(_zvOutput& output, int64_t offset, int64_t size, _zvIoParams& params, LogBase& log) const;
    void addContentTypeHeader(StringBuffer& out) const;
    static void appendTypeOf(const char* filename, StringBuffer& out);

    void logRequestItem(LogBase& log) const;  // the value by its length
    void reqItemToXml(ClsXml& element) const;
    void reqItemFromXml(const ClsXml& element);

    DataBuffer data;
    StringBuffer name;
    StringBuffer contentType;
    bool stream = false;  // the value is the content of the file `filename`, read when the body is sent
    StringBuffer filename;
    MimeHeader subHeader;
    bool strUtf8 = false;      // a text parameter, which is converted to the request's charset
    bool noEquals = false;     // written without "=" while its value is empty
    StringBuffer written;      // "name=value" in the URL that it came from, and goes back to as it was; mostly empty
    int64_t countedSize = -1;  // what the last counting run found
    bool isRead = false;       // the file's content is in `data`
};
