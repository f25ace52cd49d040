#pragma once

#include "core/base/ClsBase.h"

class ProgressEvent;

// The .Z format of compress(1) for applications. What isn't in that format is tried as gzip, but by UnTarZ. A .Z file
// has neither length nor checksum, so one that is cut off passes as whole.
//
// Buffers and texts are appended to, and stay as they were after a failure. Events may be null.
class ClsUnixCompress : public ClsBase {
  public:
    static ClsUnixCompress* createNewCls();

    bool CompressFile(const XString& inPath, const XString& outPath, ProgressEvent* event);
    bool CompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* event);
    bool CompressMemory(const DataBuffer& data, DataBuffer& out);
    bool CompressMemToFile(const DataBuffer& data, const XString& outPath);
    bool CompressString(const XString& text, const XString& charset, DataBuffer& out);
    bool CompressStringToFile(const XString& text, const XString& charset, const XString& outPath);
    bool UncompressFile(const XString& inPath, const XString& outPath, ProgressEvent* event);
    bool UncompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* event);
    bool UncompressFileToString(const XString& inPath, const XString& charset, XString& out, ProgressEvent* event);
    bool UncompressMemory(const DataBuffer& data, DataBuffer& out);
    bool UncompressMemToFile(const DataBuffer& data, const XString& outPath);
    bool UncompressString(const DataBuffer& data, const XString& charset, XString& out);
    bool UnTarZ(const XString& path, const XString& dirPath, bool noAbsolutePaths, ProgressEvent* event);

  private:
    class Call;
    ClsUnixCompress() { m_clsType = 32; }
};
