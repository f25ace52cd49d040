/*
 * Compresses files and memory into gzip data and unpacks them again. A public method opens a
 * MethodCall, wraps its input and output as a source and an output, and lets gzip() or unGzip()
 * move the bytes between them. Both share m_header, so what was set as a property or read from an
 * earlier stream can end up in the next header written. The modification time is kept apart, in
 * m_lastMod, and counts only while m_lastModSet is true. Where a file is written, closing it takes
 * the result so far and gives the final one, and only then is the file's time set.
 */
#include "codec/gzip/ClsGzip.h"

#include <algorithm>
#include <new>

#include "codec/BufferToBuffer.h"
#include "codec/FileToFile.h"
#include "codec/gzip/Gzip.h"
#include "core/base/MethodCall.h"
#include "core/files/_zvFilePath.h"
#include "core/files/FileSys.h"
#include "core/progress/ProgressMonitorPtr.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/ReplacingOutput.h"
#include "core/time/_zvDateParser.h"
#include "core/time/ZelvaneSysTime.h"
#include "crypto/ByteOrder.h"
#include "objects/ClsBinData.h"
#include "objects/ClsDateTime.h"

// The constructor is private, so objects come from here. When memory is short the caller gets
// null, not an exception.
ClsGzip* ClsGzip::createNewCls() { return new (std::nothrow) ClsGzip; }

// ---- Properties ----

void ClsGzip::put_CompressionLevel(int level) { m_level = std::clamp(level, 0, 9); }

// The stored time is in GMT. It is checked and fixed before the conversion to local time, so that
// the conversion starts from the corrected fields.
void ClsGzip::get_LastMod(ZelvaneSysTime& out) const {
    m_lastMod.toSystemTime_gmt(out);
    _zvDateParser::checkFixSystemTime(out);
    out.toLocalSysTime();
}

void ClsGzip::put_LastMod(const ZelvaneSysTime& time) {
    time.toFileTime_gmt(m_lastMod);
    m_lastModSet = true;
}

void ClsGzip::get_LastModStr(XString& out) const {
    ZelvaneSysTime time;
    get_LastMod(time);
    out.clear();
    time.getRfc822StringX(out);
}

// Text that can't be parsed leaves the earlier time and m_lastModSet as they were. As a property
// setter has no result, only the log can tell.
void ClsGzip::put_LastModStr(const XString& text) {
    MethodCall call(*this, "put_LastModStr");
    ZelvaneSysTime time;
    if (time.setFromRfc822String(text.getUtf8(), m_log)) put_LastMod(time);
}

ClsDateTime* ClsGzip::GetDt() {
    MethodCall call(*this, "GetDt");
    ClsDateTime* result = ClsDateTime::createNewCls();
    if (!result) return nullptr;
    ZelvaneSysTime time;
    get_LastMod(time);
    result->setFromZelvaneSysTime(time);
    return result;
}

// Takes the UTC time directly into m_lastMod, with no detour through local time as in put_LastMod.
// The flag must be set along with it, or gzip() would write no time.
bool ClsGzip::SetDt(const ClsDateTime& time) {
    MethodCall call(*this, "SetDt");
    time.toZelvaneFileTimeUtc(m_lastMod);
    m_lastModSet = true;
    return true;
}

// ---- Compressing ----

bool ClsGzip::gzip(_zvDataSource& source, _zvOutput& output, ProgressMonitorPtr& monitor, LogBase& log) {
    _zvIoParams params(monitor.getPm());
    // Worked out anew for each stream, so a value left in m_header by an earlier one isn't written
    // again. In a gzip header 0 means that no time is available.
    m_header.mtime = m_lastModSet ? m_lastMod.toUnixTime32() : 0;
    if (!Gzip::gzipSource(source, m_level, output, m_header, params, log)) return false;
    monitor.consumeRemaining(log);
    return true;
}

// Replaces a time that was set through the properties, and on failure clears the flag as well. The
// time stays in the object: data compressed from memory after a file still get that file's time.
bool ClsGzip::takeFileTime(const XString& path) {
    m_lastModSet = FileSys::GetFileLastModTimeGmt(path, m_lastMod, &m_log);
    return m_lastModSet;
}

// In a directory, the output gets the name that the input suggests.
static void resolveOutput(const XString& outPath, const XString& inPath, bool compressing, XString& out, LogBase& log) {
    bool failed = false;
    // Copied first, so that both early exits return the path unchanged. An empty path stays empty,
    // which UncompressFile takes as the sign to use the name in the header.
    out.copyFromX(outPath);
    if (outPath.isEmpty() || !FileSys::IsExistingDirectory(outPath, failed, &log)) return;
    XString name;
    _zvFilePath::GetFinalFilenamePart(inPath, name);
    // For the directory "out", compressing "logs/a.txt" gives "a.txt.gz" in it, and unpacking
    // "logs/a.tar.gz" gives "a.tar", since only the part from the last dot is cut.
    if (compressing)
        name.appendUtf8(".gz");
    else
        name.getUtf8Sb_rw().chopAtLastChar('.');
    _zvFilePath::CombineDirAndFilename(outPath, name, out);
}

bool ClsGzip::compressFile(const XString& inPath, const XString& embeddedName, const XString& outPath,
                           ProgressEvent* event) {
    // Comes before the output is opened, so an input whose time can't be read fails without
    // touching the output path.
    if (!takeFileTime(inPath)) return false;
    m_header.filename.copyFromX(embeddedName);
    XString path;
    resolveOutput(outPath, inPath, true, path, m_log);
    ProgressMonitorPtr monitor(event, m_heartbeatMs, m_percentDoneScale, 0);
    FileToFile files;
    // gzip() runs as the argument of close, so the files are closed after the compression whether
    // it worked or not, and close learns the result. If open fails, neither of them runs.
    return files.open(inPath.getUtf8(), path.getUtf8(), monitor.getPm(), m_log) &&
           files.close(gzip(files.m_source, files.m_output, monitor, m_log), m_log);
}

bool ClsGzip::CompressFile(const XString& inPath, const XString& outPath, ProgressEvent* event) {
    MethodCall call(*this, "CompressFile");
    m_log.LogDataX("inPath", inPath);
    m_log.LogDataX("outPath", outPath);
    return call.ends(compressFile(inPath, inPath, outPath, event));
}

bool ClsGzip::CompressFile2(const XString& inPath, const XString& embeddedName, const XString& outPath,
                            ProgressEvent* event) {
    MethodCall call(*this, "CompressFile2");
    return call.ends(compressFile(inPath, embeddedName, outPath, event));
}

bool ClsGzip::CompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* event) {
    MethodCall call(*this, "CompressFileToMem");
    _zvFileDataSource source;
    // The source is opened ahead of the monitor because the file's size is the monitor's total.
    // Progress is then counted in bytes of input, as the size of the output isn't known
    // beforehand.
    bool ok = takeFileTime(inPath) && source.openDataSourceFile(inPath, m_log);
    if (ok) {
        m_header.filename.copyFromX(inPath);
        ProgressMonitorPtr monitor(event, m_heartbeatMs, m_percentDoneScale, source.getFileSize64(&m_log));
        source.m_consumeProgress = true;
        OutputDataBuffer output(&out);
        ok = gzip(source, output, monitor, m_log);
    }
    return call.ends(ok);
}

bool ClsGzip::compressToMemory(const DataBuffer& in, DataBuffer& out, ProgressEvent* event) {
    ProgressMonitorPtr monitor(event, m_heartbeatMs, m_percentDoneScale, in.getSize());
    BufferToBuffer ends(in, out);
    return gzip(ends.m_source, ends.m_output, monitor, m_log);
}

bool ClsGzip::compressToFile(const DataBuffer& in, const XString& outPath, ProgressEvent* event) {
    ProgressMonitorPtr monitor(event, m_heartbeatMs, m_percentDoneScale, in.getSize());
    _zvMemoryDataSource source;
    source.initializeMemSource(reinterpret_cast<const char*>(in.getData2()), in.getSize());
    source.m_consumeProgress = true;
    ReplacingOutput output;
    if (!output.create(outPath.getUtf8(), m_log)) return false;
    // Kept in a variable so that close runs after a failure too and is told of it. The method
    // succeeds only if close does.
    const bool ok = gzip(source, output, monitor, m_log);
    return output.close(ok, m_log);
}

bool ClsGzip::CompressMemory(const DataBuffer& in, DataBuffer& out, ProgressEvent* event) {
    MethodCall call(*this, "CompressMemory");
    m_log.LogDataUint32("inSize", in.getSize());
    const bool ok = compressToMemory(in, out, event);
    // Counts the whole buffer. As output is appended, that includes whatever the caller already
    // had in it.
    m_log.LogDataUint32("outSize", out.getSize());
    return call.ends(ok);
}

bool ClsGzip::CompressMemToFile(const DataBuffer& in, const XString& outPath, ProgressEvent* event) {
    MethodCall call(*this, "CompressMemToFile");
    return call.ends(compressToFile(in, outPath, event));
}

bool ClsGzip::CompressBd(ClsBinData& data, ProgressEvent* event) {
    MethodCall call(*this, "CompressBd");
    CritSecExitor dataLock(&data);
    m_log.LogDataUint32("inSize", data.m_data.getSize());
    // The source reads data.m_data while the output is written, so the result needs a buffer of
    // its own. It is handed over only on success; after a failure the object still holds its
    // uncompressed bytes. The lock on data is held until the method returns.
    DataBuffer packed;
    const bool ok = compressToMemory(data.m_data, packed, event);
    if (ok) data.m_data.takeData(packed);
    m_log.LogDataUint32("outSize", data.m_data.getSize());
    return call.ends(ok);
}

// ---- Decompressing ----

// Once the file is closed.
void ClsGzip::setOutputTime(unsigned int mtime) {
    // A header time of 0 means none was given, so the file keeps the time of its writing. The time
    // goes to the file at m_lastOutputPath, which must therefore name the file just written.
    // Failing to set it doesn't fail the unpacking.
    if (mtime == 0 || m_useCurrentDate) return;
    ZelvaneFileTime time;
    time.fromUnixTime32(mtime);
    FileSys::setFileTimeGmt(m_lastOutputPath, time, &m_log);
}

bool ClsGzip::UncompressFile(const XString& inPath, const XString& outPath, ProgressEvent* event) {
    MethodCall call(*this, "UncompressFile");
    m_log.LogDataX("inputPath", inPath);
    m_log.LogDataX("outputPath", outPath);
    m_lastInputPath.copyFromX(inPath);
    resolveOutput(outPath, inPath, false, m_lastOutputPath, m_log);

    ProgressMonitorPtr monitor(event, m_heartbeatMs, m_percentDoneScale, 0);
    FileToFile files;
    unsigned int mtime = 0;
    // Decided before unGzip runs. Without a name only the source is opened here, and the null
    // output makes unGzip create a file as the header names it.
    const bool named = !m_lastOutputPath.isEmpty();
    bool ok = named ? files.open(inPath.getUtf8(), m_lastOutputPath.getUtf8(), monitor.getPm(), m_log)
                    : files.openSource(inPath.getUtf8(), monitor.getPm(), m_log);
    if (ok) {
        _zvIoParams params(monitor.getPm());
        ok = unGzip(files.m_source, named ? &files.m_output : nullptr, mtime, false, params, m_log);
        ok = files.close(ok, m_log);
    }
    if (ok) {
        monitor.consumeRemaining(m_log);
        // Has to follow close, since writing to the file would change its time again.
        setOutputTime(mtime);
    }
    return call.ends(ok);
}

bool ClsGzip::uncompressFileToMemory(const XString& path, DataBuffer& out, ProgressEvent* event) {
    m_log.LogDataX("path", path);
    _zvFileDataSource source;
    if (!source.openDataSourceFile(path, m_log)) return false;
    ProgressMonitorPtr monitor(event, m_heartbeatMs, m_percentDoneScale, source.getFileSize64(&m_log));
    source.m_consumeProgress = true;
    OutputDataBuffer output(&out);
    _zvIoParams params(monitor.getPm());
    // Required by unGzip but not used further, as there is no file to give the time to.
    unsigned int mtime;
    if (!unGzip(source, &output, mtime, false, params, m_log)) return false;
    monitor.consumeRemaining(m_log);
    return true;
}

// The trailer tells how long the last member's data are. That may be a part of the result, or untrue.
static void reserveResult(const DataBuffer& in, DataBuffer& out) {
    constexpr uint64_t kMostTimes = 20, kBehind = 1024;  // the decoder wants some room behind the end
    // Sizes are held in 64 bits because 20 times a 32-bit size can exceed 32 bits.
    const uint64_t inSize = in.getSize();
    // Shorter input has no full trailer, and the load of the last four bytes could start before
    // the buffer.
    if (inSize < Gzip::kTrailerSize) return;
    const uint64_t told = loadLe32(in.getData2() + inSize - 4);
    // The told length is kept between the input's size and 20 times that, so that a false trailer
    // can't demand a huge buffer. For 1000 bytes of input, a told 5000 gives 6024, a told 100
    // gives 2024 and a told 1000000 gives 21024.
    const uint64_t room = std::clamp(told, inSize, kMostTimes * inSize) + kBehind;
    // A buffer that is already large enough is left alone, and a room beyond 32 bits isn't
    // reserved at all. This only spares regrowth; unGzip still decides how much is really written.
    if (room > out.getBufSize() && room <= UINT32_MAX) out.reallocate(static_cast<unsigned int>(room));
}

bool ClsGzip::uncompressMemory(const DataBuffer& in, DataBuffer& out, ProgressEvent* event) {
    ProgressMonitorPtr monitor(event, m_heartbeatMs, m_percentDoneScale, in.getSize());
    BufferToBuffer ends(in, out);
    _zvIoParams params(monitor.getPm());
    unsigned int mtime;
    reserveResult(in, out);
    if (!unGzip(ends.m_source, &ends.m_output, mtime, false, params, m_log)) return false;
    monitor.consumeRemaining(m_log);
    return true;
}

bool ClsGzip::UncompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* event) {
    MethodCall call(*this, "UncompressFileToMem");
    return call.ends(uncompressFileToMemory(inPath, out, event));
}

bool ClsGzip::UncompressMemory(const DataBuffer& in, DataBuffer& out, ProgressEvent* event) {
    MethodCall call(*this, "UncompressMemory");
    m_log.LogDataUint32("inSize", in.getSize());
    const bool ok = uncompressMemory(in, out, event);
    m_log.LogDataUint32("outSize", out.getSize());
    return call.ends(ok);
}

bool ClsGzip::UncompressMemToFile(const DataBuffer& in, const XString& outPath, ProgressEvent* event) {
    MethodCall call(*this, "UncompressMemToFile");
    ProgressMonitorPtr monitor(event, m_heartbeatMs, m_percentDoneScale, in.getSize());
    _zvMemoryDataSource source;
    source.initializeMemSource(reinterpret_cast<const char*>(in.getData2()), in.getSize());
    source.m_consumeProgress = true;

    ReplacingOutput output;
    unsigned int mtime = 0;
    const bool named = !outPath.isEmpty();
    // Set even when empty, since setOutputTime works on this path. Unlike in UncompressFile it
    // isn't passed through resolveOutput, so a directory gets no file name added.
    m_lastOutputPath.copyFromX(outPath);
    // An empty path skips the creation and counts as success so far, leaving it to unGzip to make
    // the file from the header's name.
    bool ok = !named || output.create(outPath.getUtf8(), m_log);
    if (ok) {
        _zvIoParams params(monitor.getPm());
        ok = unGzip(source, named ? &output : nullptr, mtime, false, params, m_log);
        ok = output.close(ok, m_log);
    }
    if (ok) {
        monitor.consumeRemaining(m_log);
        setOutputTime(mtime);
    }
    return call.ends(ok);
}

bool ClsGzip::UncompressBd(ClsBinData& data, ProgressEvent* event) {
    MethodCall call(*this, "UncompressBd");
    CritSecExitor dataLock(&data);
    m_log.LogDataUint32("inSize", data.m_data.getSize());
    DataBuffer content;
    const bool ok = uncompressMemory(data.m_data, content, event);
    if (ok) {
        // Logged before takeData, while content still holds the result. After a failure data keeps
        // its compressed bytes, as in CompressBd.
        m_log.LogDataUint32("outSize", content.getSize());
        data.m_data.takeData(content);
    }
    return call.ends(ok);
}

// The true passed to unGzip stops it after the header, so the null output doesn't lead to a file
// being made here. The result shows in the properties, whose earlier values are replaced; mtime is
// only there to satisfy the call.
bool ClsGzip::ExamineFile(const XString& path) {
    MethodCall call(*this, "ExamineFile");
    m_log.LogDataX("path", path);
    m_lastInputPath.copyFromX(path);
    _zvFileDataSource source;
    _zvIoParams params;
    unsigned int mtime;
    return source.openDataSourceFile(path, m_log) && unGzip(source, nullptr, mtime, true, params, m_log);
}

bool ClsGzip::ExamineMemory(const DataBuffer& data) {
    MethodCall call(*this, "ExamineMemory");
    _zvMemoryDataSource source;
    source.initializeMemSource(reinterpret_cast<const char*>(data.getData2()), data.getSize());
    _zvIoParams params;
    unsigned int mtime;
    return unGzip(source, nullptr, mtime, true, params, m_log);
}

// Loads the bytes as they are, with no decompression, even if the file is gzip.
bool ClsGzip::ReadFile(const XString& path, DataBuffer& out) {
    MethodCall call(*this, "ReadFile");
    return out.loadFileX(path, m_log);
}

// Likewise writes the bytes unchanged, without compressing them or using the header properties.
bool ClsGzip::WriteFile(const XString& path, const DataBuffer& bytes) {
    MethodCall call(*this, "WriteFile");
    return FileSys::writeFileUtf8(path.getUtf8(), bytes, &m_log);
}
