#pragma once

#include <cstdint>
#include <memory>

#include "core/streams/OutputDataBuffer.h"
#include "core/streams/OutputFile.h"

class GunzipOutput;
class HttpControl;
class HttpResponseHeader;
class HttpResult;

// Where the body of a response goes; decided when its header has arrived. One call may bring several responses.
class HttpBodyTarget {
  public:
    HttpBodyTarget();
    virtual ~HttpBodyTarget();
    HttpBodyTarget(const HttpBodyTarget&) = delete;

    // Null is a failure. The sink stays the target's.
    virtual _zvOutput* open(const HttpResult& result, const HttpControl& control, LogBase& log) = 0;
    // After each open that succeeded; `whole` tells whether all of the body has come.
    virtual bool close(bool whole, _zvIoParams& params, LogBase& log) = 0;
    // The buffer, when that is where the last body went, still packed.
    virtual DataBuffer* memory() { return nullptr; }

  protected:
    // The sink itself, or one in front of it that unpacks when the Content-Encoding is gzip.
    _zvOutput* unpackingInto(_zvOutput& sink, const HttpResult& result, const HttpControl& control);
    bool finishUnpacking(bool whole, _zvIoParams& params, LogBase& log);

  private:
    std::unique_ptr<GunzipOutput> m_gunzip;
};

// Into a buffer; or, with a path, unpacked into a file, which each complete response replaces.
class HttpMemoryTarget : public HttpBodyTarget {
  public:
    explicit HttpMemoryTarget(DataBuffer& body, const char* path = "") : m_body(body), m_path(path) {}

    _zvOutput* open(const HttpResult& result, const HttpControl& control, LogBase& log) override;
    bool close(bool whole, _zvIoParams& params, LogBase& log) override;
    DataBuffer* memory() override { return *m_path ? nullptr : &m_body; }

  private:
    DataBuffer& m_body;
    const char* m_path;
    std::unique_ptr<_zvOutput> m_sink;
};

// For downloads: only the body of a 2xx response is content, and it is unpacked on its way. Of other bodies the first
// 8,191 bytes go to errorBody. When the settings have a ResumePoint, a partial response must begin there.
class HttpDownloadTarget : public HttpBodyTarget {
  public:
    _zvOutput* open(const HttpResult& result, const HttpControl& control, LogBase& log) final;
    bool close(bool whole, _zvIoParams& params, LogBase& log) final;
    // An empty content, which no server has sent.
    bool takeNothing(bool continues, LogBase& log) { return openContent(continues, log) && closeContent(true, log); }

    StringBuffer url;  // that of the call
    DataBuffer errorBody;
    bool isOutdated = false;  // the beginning is of an earlier version, and nothing was added to it

  protected:
    // `continues`: the content goes on at the ResumePoint; otherwise it is the whole. Null is a failure.
    virtual _zvOutput* openContent(bool continues, LogBase& log) = 0;
    virtual bool closeContent(bool /*whole*/, LogBase&) { return true; }

    bool m_keepsPacked = false;

  private:
    class ErrorSink : public _zvOutput {
      public:
        explicit ErrorSink(DataBuffer& kept) : m_kept(kept) {}
        bool _writeBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) override;

      private:
        DataBuffer& m_kept;
    };

    ErrorSink m_errorSink{errorBody};
    bool m_isContent = false;
};
