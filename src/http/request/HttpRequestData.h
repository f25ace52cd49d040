#pragma once

#include "core/containers/ItemIndex.h"
#include "http/request/HttpRequestItem.h"

class _zvParamSet;

// What the body of a request is made from.
enum RqdType {
    kRqdNone = 0,
    kRqdFormData = 1,   // the items as multipart/form-data
    kRqdEncoded = 2,    // encodedBody
    kRqdFile = 3,       // the body file
    kRqdAltBody = 4,    // altBody
    kRqdMultipart = 5,  // the items as another multipart type
};

// Steers and follows the sending of a body, piece by piece.
class BodyWatcher {
  public:
    virtual ~BodyWatcher() = default;
    virtual unsigned int pieceSize() = 0;
    virtual int bytesPerSecond() = 0;       // 0: no limit
    virtual void sent(uint64_t soFar) = 0;  // every pass counts from 0
};

// The parameters, upload parts and body of a request, and their encodings. Files are streamed, never loaded. Header
// generation fixes the sizes; the body that is written afterwards has exactly that many bytes, or fails. No lock.
class HttpRequestData {
  public:
    HttpRequestData() { m_items.m_ownsObjects = true; }
    virtual ~HttpRequestData() { delete m_index; }
    void copyFrom(const HttpRequestData& other);  // not the charset, the boundary and the sub-headers

    // ---- Items. Getters replace their outputs. ----
    bool addRequestItem(HttpRequestItem* item);  // takes it over, also when it fails; null is false
    void addRequestParamUtf8(const char* name, const char* value, bool noEquals = false);
    void addWrittenParam(const StringBuffer& piece);  // "name=value", as a URL has it
    void removeRequestParamUtf8(const char* name);    // the first of exactly that name
    void removeAllParams();
    int getNumParams() const { return m_index ? m_index->numItems() : m_items.getSize(); }
    HttpRequestItem* getHttpRequestItem(int i) const { return itemInSlot(m_index ? m_index->slotOf(i) : i); }
    bool getParamNameUtf8(int i, StringBuffer& out) const;   // false also for an empty one
    bool getParamValueUtf8(int i, StringBuffer& out) const;  // of a streamed item, the file's content
    bool getParamUtf8(int i, StringBuffer& nameOut, StringBuffer& valueOut) const;
    bool getParamByNameUtf8(const char* name, StringBuffer& out) const;  // in any case
    bool setSubHeaderFieldUtf8(int i, const char* name, const char* value, bool allowEmpty, LogBase& log);
    bool copyToParamSet(_zvParamSet& set, LogBase& log) const;
    bool hasUploads() const;    // which only a multipart body can hold
    bool hasLoneValue() const;  // without a name, which no query or url-encoded form has

    // ---- The items as text ----
    // The charset, or "utf-8" when it lacks a character of their texts: forms can say what they are in.
    const char* charsetThatHolds(const char* charsetName) const;
    // These append, and encodedBody becomes all of `out`. A null charset is UTF-8.
    void getEncodedData2(StringBuffer& out, const char* charsetName);
    void getNameValueData(StringBuffer& out, const char* charsetName);

    // ---- The body that is set as such, in memory or a file: the last one counts. ----
    void takeBody(DataBuffer& bytes, const char* textCharset = nullptr);
    void setBodyFile(const char* path, int64_t offset = 0, int64_t size = 0);
    void dropBody();  // and the upload parts, which only a body can hold

    // ---- Sizes and bodies ----
    // Writes the multipart body, or without an output only counts it, into multipartSize. A null charset or boundary
    // is that of the last run.
    bool genMultipartFormData(const char* charsetName, const char* boundaryText, _zvOutput* output, _zvIoParams& params,
                              LogBase& log);
    // Fixes how many bytes of the body file are sent. False when it can't be read or lacks the range.
    bool measureBodyFile(int64_t& size, LogBase& log);
    void forgetFiles();  // once the request is over, so that the next one reads them anew
    int64_t computeMultipartFormDataSize(LogBase& log);
    int64_t computeRequestDataSize(int rqdType, LogBase& log);
    bool genRequestBody(int rqdType, DataBuffer& out, _zvIoParams& params, LogBase& log);  // appends
    bool genRequestBodyOut(int rqdType, _zvOutput& output, _zvIoParams& params, LogBase& log);

    void logRequestData(LogBase& log) const;
    void reqDataToXml(ClsXml& element) const;
    void reqDataFromXml(const ClsXml& element);  // adds to the items

    DataBuffer altBody;
    StringBuffer altBodyCharset;  // empty unless it was made from a text
    HttpRequestItem bodyFile;     // without a file name: none
    bool hasNewerItems = false;   // than the body: a multipart request is made from them
    int64_t fileOffset = 0;
    int64_t fileChunkSize = 0;       // 0, with offset 0: the whole file
    BodyWatcher* watcher = nullptr;  // not owned

    // Of the last generation.
    StringBuffer charset;
    StringBuffer boundary;
    StringBuffer encodedBody;
    int64_t multipartSize = 0;

  private:
    HttpRequestItem* itemInSlot(int slot) const { return static_cast<HttpRequestItem*>(m_items.elementAt(slot)); }
    // The slot of the first item with a name, in any case or exactly so; negative when there is none.
    int findSlot(const char* name, bool anyCase) const;
    bool isIndexed() const;  // of many items, and while there is memory
    void appendPairs(StringBuffer& out, const char* charsetName, bool urlEncoded);
    bool writeBodyFile(_zvOutput& output, _zvIoParams& params, LogBase& log);

    mutable ExtPtrArray m_items;
    mutable ItemIndex* m_index = nullptr;  // from the first search on
    int64_t m_measuredFileSize = -1;
    bool m_partsNameCharset = false;  // of a multipart form that is in another charset than was asked for
};
