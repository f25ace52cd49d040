#pragma once

#include "core/base/ClsBase.h"
#include "core/containers/_zvHashMap.h"
#include "core/containers/ExtPtrArraySb.h"
#include "core/strings/XString.h"

class FormPart;
class RequestBodyReader;
class UploadedFile;

// The request that a web server has started this process for: its parameters and uploaded files.
//
// It is made for one request; a second read adds to what the first one found. Uploads are kept in memory, or written to
// UploadDir while they arrive; then memory doesn't grow with their size. Names of uploaded files have no directories,
// and those of one request that are written there differ: the second image.jpg becomes image-2.jpg.
//
// AsyncReadRequest reads on a thread of its own. What has been read is there for the application at once, and
// everything is when AsyncInProgress is false. The object may be released earlier.
class ClsCgi : public ClsBase {
  public:
    static ClsCgi* createNewCls();
    ~ClsCgi() override;

    // ---- Properties ----
    int get_ReadChunkSize() const { return m_readChunkSize; }  // 0: 1024
    void put_ReadChunkSize(int size) { m_readChunkSize = size; }
    int get_IdleTimeoutMs() const { return m_idleTimeoutMs; }  // has no effect
    void put_IdleTimeoutMs(int ms) { m_idleTimeoutMs = ms; }
    unsigned int get_SizeLimitKB() const { return m_sizeLimitKB; }  // for multipart bodies; 0: none
    void put_SizeLimitKB(unsigned int limit) { m_sizeLimitKB = limit; }
    bool get_StreamToUploadDir() const { return m_streamToUploadDir; }
    void put_StreamToUploadDir(bool stream) { m_streamToUploadDir = stream; }
    // Empty: the current directory. "<null>": files that are streamed there are read and dropped.
    void get_UploadDir(XString& out) const;
    void put_UploadDir(const XString& dir);

    // ---- Reading the request ----
    bool ReadRequest();
    bool Consume();
    bool ConsumeAsp(const DataBuffer& body);  // a form's body that the host has read
    bool TestConsumeAspUpload(const XString& path);

    bool AsyncReadRequest();
    void AbortAsync();
    bool get_AsyncInProgress() const { return m_asyncInProgress; }
    bool get_AsyncSuccess() const { return m_asyncSuccess; }
    int get_AsyncBytesRead() const { return static_cast<int>(m_asyncBytesRead); }  // of a body without files
    int get_AsyncPostSize() const { return static_cast<int>(m_asyncPostSize); }

    bool IsGet() const { return m_method == kGet; }
    bool IsPost() const { return m_method == kPost; }
    bool IsHead() const { return m_method == kHead; }

    // ---- Parameters, in the order of their arrival ----
    int get_NumParams() const;
    bool GetParamName(int index, XString& out);
    bool GetParamValue(int index, XString& out);
    bool GetParam(const XString& name, XString& out);  // the last one of that name
    bool GetRawPostData(DataBuffer& out) const;        // of a body without files

    // ---- Uploaded files ----
    int get_NumUploadFiles() const;
    bool IsUpload() const { return get_NumUploadFiles() > 0; }
    bool GetUploadFilename(int index, XString& out);
    bool GetUploadName(int index, XString& out);  // the form field's
    bool SetUploadFilename(int index, const XString& name);
    int GetUploadSize(int index);
    bool GetUploadData(int index, DataBuffer& out);
    bool SaveNthToUploadDir(int index);  // replaces a file of that name

    // ---- The process ----
    bool GetEnv(const XString& name, XString& out);
    static void SleepMs(int ms);

  private:
    ClsCgi();

    enum Method { kGet = 0, kPost = 1, kHead = 2, kNone = 3 };
    static constexpr int kMostEntries = 100000;  // each costs much more memory than its few bytes in the request

    static uint64_t getContentLength();
    static bool hasContentType(const char* type);
    unsigned int chunkSize() const;
    bool consumeAs(const char* method, const DataBuffer* aspBody);
    bool consumeRequest(const DataBuffer* aspBody, LogBase& log);  // null: the body comes on standard input
    bool consumeWithoutBody(const StringBuffer& method, LogBase& log);
    bool consumePost(LogBase& log);
    bool processQueryString(const char* text, unsigned int n, LogBase& log);
    bool addParam(const char* name, const char* value, LogBase& log);

    bool consumeBody(RequestBodyReader& body, LogBase& log);

    static bool getBoundary(StringBuffer& out);
    bool doConsumeUpload(LogBase& log);
    bool consumeMultipart(LogBase& log);
    bool consumeParts(RequestBodyReader& body, const StringBuffer& boundary, LogBase& log);
    bool consumePart(RequestBodyReader& body, const StringBuffer& delimiter, bool& isFinal, LogBase& log);
    bool streamPart(RequestBodyReader& body, const StringBuffer& delimiter, FormPart& part, bool& isFinal,
                    LogBase& log);
    bool doConsumeAspUpload(const DataBuffer& body, LogBase& log);
    bool consumeAspPart(const DataBuffer& header, DataBuffer& content, LogBase& log);

    UploadedFile* uploadAt(int index, LogBase& log) const;
    bool addUpload(const FormPart& part, const XString* savedPath, DataBuffer& data, LogBase& log);
    void makeNameUnique(StringBuffer& fileName);
    bool getUploadPath(StringBuffer& fileName, XString& out, LogBase& log) const;
    static bool removeLink(const XString& path, bool isWhole, LogBase& log);

    bool startThread(uint64_t length);
    static void* ConsumeUploadThreadProc(void* cgi);
    static void* ConsumePostThreadProc(void* cgi);
    void runInBackground(const char* name, bool (ClsCgi::*consume)(LogBase&));

    std::atomic<int> m_method{kNone};
    ExtPtrArraySb m_paramNames;
    ExtPtrArraySb m_paramValues;
    _zvHashMap m_params;
    ExtPtrArray m_uploads;  // of UploadedFile
    DataBuffer m_rawPostData;
    XString m_uploadDir;
    _zvHashMap m_writtenNames;      // of the files in UploadDir
    unsigned int m_lastNumber = 1;  // in the name of one of them

    std::atomic<int> m_readChunkSize{2048};
    std::atomic<int> m_idleTimeoutMs{0};
    std::atomic<unsigned int> m_sizeLimitKB{0};
    std::atomic<bool> m_streamToUploadDir{false};

    std::atomic<unsigned int> m_asyncPostSize{0};
    std::atomic<unsigned int> m_asyncBytesRead{0};
    std::atomic<bool> m_asyncInProgress{false};  // cleared last: then all the rest is there
    std::atomic<bool> m_asyncSuccess{false};
    std::atomic<bool> m_abort{false};
};
