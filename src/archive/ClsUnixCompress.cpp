#include "archive/ClsUnixCompress.h"

#include <new>

#include "archive/tar/ClsTar.h"
#include "codec/FileToFile.h"
#include "codec/gzip/ClsGzip.h"
#include "codec/lzw/ZelvaneLzw.h"
#include "codec/SourceReader.h"
#include "core/base/_clsOwner.h"
#include "core/base/MethodCall.h"
#include "core/files/_zvFilePath.h"
#include "core/files/DirAutoCreate.h"
#include "core/files/FileSys.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/_zvMemoryDataSource.h"
#include "core/streams/OutputDataBuffer.h"
#include "core/text/_zvCharset.h"
#include "core/text/CodePages.h"
#include "core/text/EncodingConvert.h"

// A step that decompresses is given its complaint about bad data, whose number tells the method; one that compresses
// has none.
static constexpr const char* kCompress = nullptr;

ClsUnixCompress* ClsUnixCompress::createNewCls() { return new (std::nothrow) ClsUnixCompress; }

// The frame of a public method: one "from" step, then one "to" step.
class ClsUnixCompress::Call : public MethodCall {
  public:
    Call(ClsUnixCompress& object, const char* name, ProgressEvent* event = nullptr)
        : MethodCall(object, name),
          m_log(object.m_log),
          m_monitor(event, object.m_heartbeatMs, object.m_percentDoneScale, 0),
          m_params(&m_monitor) {}

    bool fromFile(const XString& path);
    bool fromMemory(const DataBuffer& data);
    bool fromText(const XString& text, const XString& charsetName);
    bool toFile(const XString& path, const char* complaint);
    bool toMemory(DataBuffer& out, const char* complaint);
    bool toText(const XString& charset, XString& out, const char* complaint);
    bool untar(const XString& dir, bool noAbsolutePaths);
    bool fileToFile(const XString& inPath, const XString& outPath, const char* complaint);
    bool ends(bool ok) {
        if (ok) m_monitor.consumeRemaining(m_log);
        return MethodCall::ends(ok);
    }

  private:
    bool beginsAsLzw();
    bool code(_zvOutput& output, const char* complaint);

    LogBase& m_log;
    ProgressMonitor m_monitor;
    _zvIoParams m_params;
    FileToFile m_files;
    DataBuffer m_text;
    _zvMemoryDataSource m_memory;
    _zvDataSource* m_source = &m_files.m_source;
};

bool ClsUnixCompress::Call::fromFile(const XString& path) {
    m_log.LogDataX("inPath", path);
    return m_files.openSource(path.getUtf8(), &m_monitor, m_log);
}

bool ClsUnixCompress::Call::fromMemory(const DataBuffer& data) {
    m_memory.initializeMemSource(reinterpret_cast<const char*>(data.getData2()), data.getSize());
    m_source = &m_memory;
    return true;
}

bool ClsUnixCompress::Call::fromText(const XString& text, const XString& charsetName) {
    _zvCharset charset;
    charset.setByName(charsetName.getUtf8());
    constexpr bool kWithMark = true, kGivesHint = true, kLeavesContext = false;
    return prepInputString(charset, text, m_text, kWithMark, kGivesHint, kLeavesContext, m_log) && fromMemory(m_text);
}

bool ClsUnixCompress::Call::beginsAsLzw() {
    unsigned char magic[2];
    return SourceReader(*m_source, 0, m_params, m_log).read(magic, sizeof magic) == sizeof magic && magic[0] == 0x1F &&
           magic[1] == 0x9D;
}

bool ClsUnixCompress::Call::code(_zvOutput& output, const char* complaint) {
    if (complaint == kCompress) return ZelvaneLzw::compressLzwSource64(*m_source, output, true, m_params, m_log);
    if (ZelvaneLzw::decompressLzwSource64(*m_source, output, true, m_params, m_log)) return true;
    m_log.LogError(complaint);
    if (output.m_failed || m_monitor.get_Aborted(m_log) || (output.getByteCount64() > 0 && !output.resetOutput(m_log)))
        return false;
    m_source->rewindDataSource();
    if (beginsAsLzw()) return false;
    m_source->rewindDataSource();
    m_log.LogInfo("Checking to see if this is really GZip data..");
    ClsGzip* const gzip = ClsGzip::createNewCls();
    _clsOwner owner;
    owner.m_object = gzip;
    unsigned int mtime;
    if (!gzip || !gzip->unGzip(*m_source, &output, mtime, false, m_params, m_log)) return false;
    m_log.LogInfo("Successfully ungzipped data.");
    return true;
}

bool ClsUnixCompress::Call::toFile(const XString& path, const char* complaint) {
    m_log.LogDataX("outPath", path);
    return m_files.m_output.create(path.getUtf8(), m_log) && m_files.close(code(m_files.m_output, complaint), m_log);
}

bool ClsUnixCompress::Call::toMemory(DataBuffer& out, const char* complaint) {
    DataBuffer made;  // `out` may be the input, too
    OutputDataBuffer output(&made);
    if (!code(output, complaint)) return false;
    if (!out.empty()) return made.empty() || out.append(made);
    out.takeData(made);
    return true;
}

bool ClsUnixCompress::Call::toText(const XString& charset, XString& out, const char* complaint) {
    m_log.LogDataX("charset", charset);
    DataBuffer data, text;
    if (!toMemory(data, complaint)) return false;
    if (data.empty()) return true;
    if (!EncodingConvert().ChConvert2p(charset.getUtf8(), kUtf8, data.getData2(), data.getSize(), text, m_log) &&
        text.empty())
        return failWith(m_log, "Character encoding conversion failed.");
    return text.empty() || out.appendUtf8N(reinterpret_cast<const char*>(text.getData2()), text.getSize());
}

bool ClsUnixCompress::Call::fileToFile(const XString& inPath, const XString& outPath, const char* complaint) {
    m_log.LogDataX(complaint ? "inPath" : "inputFile", inPath);
    m_log.LogDataX(complaint ? "outPath" : "outputFile", outPath);
    XString target(outPath.getUtf8());
    bool unknown;
    if (FileSys::IsExistingDirectory(outPath, unknown, nullptr)) {
        XString name(_zvFilePath::finalPart(inPath.getUtf8()));
        if (complaint == kCompress)
            name.appendUtf8(".Z");
        else
            name.chopAtLastChar('.');
        _zvFilePath::CombineDirAndFilename(outPath, name, target);
    }
    return m_files.open(inPath.getUtf8(), target.getUtf8(), &m_monitor, m_log) &&
           m_files.close(code(m_files.m_output, complaint), m_log);
}

bool ClsUnixCompress::Call::untar(const XString& dir, bool noAbsolutePaths) {
    m_log.LogDataX("untarRoot", dir);
    m_log.LogDataLong("bNoAbsolute", noAbsolutePaths);
    ClsTar* const tar = ClsTar::createNewCls();
    _clsOwner owner;
    owner.m_object = tar;
    if (!tar || (!dir.isEmpty() && !DirAutoCreate::ensureDirUtf8(dir.getUtf8(), m_log))) return false;
    tar->put_NoAbsolutePaths(noAbsolutePaths);
    tar->put_UntarFromDir(dir);
    return tar->untarLzw(*m_source, "Invalid compressed data (7)", m_params, m_log);
}

bool ClsUnixCompress::CompressFile(const XString& inPath, const XString& outPath, ProgressEvent* event) {
    Call call(*this, "CompressFile", event);
    return call.ends(call.fileToFile(inPath, outPath, kCompress));
}

bool ClsUnixCompress::CompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* event) {
    Call call(*this, "CompressFileToMem", event);
    return call.ends(call.fromFile(inPath) && call.toMemory(out, kCompress));
}

bool ClsUnixCompress::CompressMemory(const DataBuffer& data, DataBuffer& out) {
    Call call(*this, "CompressMemory");
    return call.ends(call.fromMemory(data) && call.toMemory(out, kCompress));
}

bool ClsUnixCompress::CompressMemToFile(const DataBuffer& data, const XString& outPath) {
    Call call(*this, "CompressMemToFile");
    return call.ends(call.fromMemory(data) && call.toFile(outPath, kCompress));
}

bool ClsUnixCompress::CompressString(const XString& text, const XString& charset, DataBuffer& out) {
    Call call(*this, "CompressString");
    return call.ends(call.fromText(text, charset) && call.toMemory(out, kCompress));
}

bool ClsUnixCompress::CompressStringToFile(const XString& text, const XString& charset, const XString& outPath) {
    Call call(*this, "CompressStringToFile");
    return call.ends(call.fromText(text, charset) && call.toFile(outPath, kCompress));
}

bool ClsUnixCompress::UncompressFile(const XString& inPath, const XString& outPath, ProgressEvent* event) {
    Call call(*this, "UncompressFile", event);
    return call.ends(call.fileToFile(inPath, outPath, "Invalid compressed data (6)"));
}

bool ClsUnixCompress::UncompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* event) {
    Call call(*this, "UncompressFileToMem", event);
    return call.ends(call.fromFile(inPath) && call.toMemory(out, "Invalid compressed data (2)"));
}

bool ClsUnixCompress::UncompressFileToString(const XString& inPath, const XString& charset, XString& out,
                                             ProgressEvent* event) {
    Call call(*this, "UncompressFileToString", event);
    return call.ends(call.fromFile(inPath) && call.toText(charset, out, "Invalid compressed data (1)"));
}

bool ClsUnixCompress::UncompressMemory(const DataBuffer& data, DataBuffer& out) {
    Call call(*this, "UncompressMemory");
    return call.ends(call.fromMemory(data) && call.toMemory(out, "Invalid compressed data (5)"));
}

bool ClsUnixCompress::UncompressMemToFile(const DataBuffer& data, const XString& outPath) {
    Call call(*this, "UncompressMemToFile");
    return call.ends(call.fromMemory(data) && call.toFile(outPath, "Invalid compressed data (4)"));
}

bool ClsUnixCompress::UncompressString(const DataBuffer& data, const XString& charset, XString& out) {
    Call call(*this, "UncompressString");
    return call.ends(call.fromMemory(data) && call.toText(charset, out, "Invalid compressed data (3)"));
}

bool ClsUnixCompress::UnTarZ(const XString& path, const XString& dirPath, bool noAbsolutePaths, ProgressEvent* event) {
    Call call(*this, "UnTarZ", event);
    return call.ends(call.fromFile(path) && call.untar(dirPath, noAbsolutePaths));
}
