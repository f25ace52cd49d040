#pragma once

#include "core/base/ClsBase.h"

class _zvDataSource;
class _zvOutput;
class ProgressEvent;
class ProgressMonitor;

// bzip2 compression for applications, between files and memory. Bytes are appended to the caller's buffer.
//
// Nothing is kept between calls, so that several threads may use one object at a time.
class ClsBz2 : public ClsBase {
  public:
    static ClsBz2* createNewCls();

    // The event may be null.
    bool CompressFile(const XString& inPath, const XString& outPath, ProgressEvent* event);
    bool CompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* event);
    bool CompressMemory(const DataBuffer& in, DataBuffer& out, ProgressEvent* event);
    bool CompressMemToFile(const DataBuffer& in, const XString& outPath, ProgressEvent* event);
    bool UncompressFile(const XString& inPath, const XString& outPath, ProgressEvent* event);
    bool UncompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* event);
    bool UncompressMemory(const DataBuffer& in, DataBuffer& out, ProgressEvent* event);
    bool UncompressMemToFile(const DataBuffer& in, const XString& outPath, ProgressEvent* event);

  private:
    ClsBz2() { m_clsType = 52; }

    using Codec = bool(_zvDataSource& source, _zvOutput& output, LogBase& log, ProgressMonitor* monitor);
    bool fileToFile(const char* method, Codec* codec, const XString& inPath, const XString& outPath,
                    ProgressEvent* event);
    bool fileToMemory(const char* method, Codec* codec, const XString& inPath, DataBuffer& out, ProgressEvent* event);
    bool memoryToMemory(const char* method, Codec* codec, const DataBuffer& in, DataBuffer& out, ProgressEvent* event);
    bool memoryToFile(const char* method, Codec* codec, const DataBuffer& in, const XString& outPath,
                      ProgressEvent* event);
};
