#pragma once

#include "codec/gzip/GzipHeader.h"
#include "core/base/ClsBase.h"
#include "core/time/ZelvaneFileTime.h"

class ClsBinData;
class ClsDateTime;
class ProgressEvent;
class ProgressMonitorPtr;
class ZelvaneSysTime;
class ReplacingOutput;
class _zvDataSource;
class _zvIoParams;
class _zvOutput;

// gzip files and data for applications.
//
// The header of what is compressed gets the properties Filename, Comment, ExtraData and, once it was set, LastMod; each
// header that is read replaces them all. Several members in a row are read as one content. Foreign bytes behind a good
// member end the content, with success; a member that is damaged or cut off is a failure.
//
// Outputs that are bytes are appended to, and texts that come out of compressed bytes too. Events may be null.
class ClsGzip : public ClsBase {
  public:
    static ClsGzip* createNewCls();

    int get_CompressionLevel() const { return m_level; }
    void put_CompressionLevel(int level);  // 0 to 9, the nearest of them
    void get_Filename(XString& out) const { out.copyFromX(m_header.filename); }
    void put_Filename(const XString& name) { m_header.filename.copyFromX(name); }
    void get_Comment(XString& out) const { out.copyFromX(m_header.comment); }
    void put_Comment(const XString& comment) { m_header.comment.copyFromX(comment); }
    void get_ExtraData(DataBuffer& out) const { out.copy(m_header.extra); }
    void put_ExtraData(const DataBuffer& data) { m_header.extra.copy(data); }
    void get_LastMod(ZelvaneSysTime& out) const;  // local time
    void put_LastMod(const ZelvaneSysTime& time);
    void get_LastModStr(XString& out) const;  // as in RFC 822
    void put_LastModStr(const XString& time);
    // Whether files that are unpacked keep the time of their writing, in place of the one in the header.
    bool get_UseCurrentDate() const { return m_useCurrentDate; }
    void put_UseCurrentDate(bool useCurrent) { m_useCurrentDate = useCurrent; }
    ClsDateTime* GetDt();  // LastMod; the caller's
    bool SetDt(const ClsDateTime& time);

    // ---- Compressing. The files' ones take time and path of the file for the header; an output path that is a
    // directory gets the name of the input with ".gz" behind it. ----
    bool CompressFile(const XString& inPath, const XString& outPath, ProgressEvent* event);
    bool CompressFile2(const XString& inPath, const XString& embeddedName, const XString& outPath,
                       ProgressEvent* event);
    bool CompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* event);
    bool CompressMemory(const DataBuffer& in, DataBuffer& out, ProgressEvent* event);
    bool CompressMemToFile(const DataBuffer& in, const XString& outPath, ProgressEvent* event);
    bool CompressString(const XString& text, const XString& charset, DataBuffer& out, ProgressEvent* event);
    bool CompressStringToFile(const XString& text, const XString& charset, const XString& outPath,
                              ProgressEvent* event);
    bool CompressBd(ClsBinData& data, ProgressEvent* event);  // in place

    // ---- Decompressing. An output path that is a directory gets the name of the input without its extension; an empty
    // one means the name in the header, in the current directory. ----
    bool UncompressFile(const XString& inPath, const XString& outPath, ProgressEvent* event);
    bool UncompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* event);
    bool UncompressFileToString(const XString& inPath, const XString& charset, XString& out, ProgressEvent* event);
    bool UncompressMemory(const DataBuffer& in, DataBuffer& out, ProgressEvent* event);
    bool UncompressMemToFile(const DataBuffer& in, const XString& outPath, ProgressEvent* event);
    bool UncompressString(const DataBuffer& in, const XString& charset, XString& out, ProgressEvent* event);
    bool UncompressBd(ClsBinData& data, ProgressEvent* event);  // in place
    // Unpacks an archive into a directory, which is made when it is missing.
    bool UnTarGz(const XString& path, const XString& untarDir, bool noAbsolutePaths, ProgressEvent* event);
    // Read a header into the properties and nothing more.
    bool ExamineFile(const XString& path);
    bool ExamineMemory(const DataBuffer& data);

    // ---- Between texts: the compressed side is written in an encoding such as "base64". Texts replace the
    // output, but for the one that InflateStringENC appends. Deflate is without a gzip header. ----
    bool CompressStringENC(const XString& text, const XString& charset, const XString& encoding, XString& out);
    bool UncompressStringENC(const XString& text, const XString& charset, const XString& encoding, XString& out);
    bool DeflateStringENC(const XString& text, const XString& charset, const XString& encoding, XString& out);
    bool InflateStringENC(const XString& text, const XString& charset, const XString& encoding, XString& out);
    bool Encode(const DataBuffer& bytes, const XString& encoding, XString& out);
    bool Decode(const XString& text, const XString& encoding, DataBuffer& out);
    // The XML in an XFDL form, whose body is compressed.
    bool XfdlToXml(const XString& xfdl, XString& out);

    bool ReadFile(const XString& path, DataBuffer& out);
    bool WriteFile(const XString& path, const DataBuffer& bytes);

    // For other objects, without lock and context. All members go to the output; without one, to a file that is made as
    // the header names it. mtime is that of the last header.
    bool unGzip(_zvDataSource& source, _zvOutput* output, unsigned int& mtime, bool headerOnly, _zvIoParams& params,
                LogBase& log);

  private:
    ClsGzip() { m_clsType = 47; }

    bool createNamedOutput(ReplacingOutput& output, LogBase& log);

    bool gzip(_zvDataSource& source, _zvOutput& output, ProgressMonitorPtr& monitor, LogBase& log);
    bool takeFileTime(const XString& path);
    bool compressFile(const XString& inPath, const XString& embeddedName, const XString& outPath, ProgressEvent* event);
    bool compressToMemory(const DataBuffer& in, DataBuffer& out, ProgressEvent* event);
    bool compressToFile(const DataBuffer& in, const XString& outPath, ProgressEvent* event);
    bool uncompressFileToMemory(const XString& path, DataBuffer& out, ProgressEvent* event);
    bool uncompressMemory(const DataBuffer& in, DataBuffer& out, ProgressEvent* event);
    bool unTarGz(const XString& path, const XString& untarDir, bool noAbsolutePaths, ProgressEvent* event);
    bool unAscGzip(const DataBuffer& records, DataBuffer& out, LogBase& log);
    void setOutputTime(unsigned int mtime);

    GzipHeader m_header;
    ZelvaneFileTime m_lastMod;
    bool m_lastModSet = false;
    int m_level = 6;
    bool m_useCurrentDate = false;
    XString m_lastInputPath;   // of a file that is read; names the output where the header doesn't
    XString m_lastOutputPath;  // of the file that was unpacked last
};
