/*
 * Runs bzip2 between files and memory in all four pairings. Each public method passes its name, a
 * codec and its arguments to one of four helpers, chosen by the kinds of input and output. A
 * helper opens a log context, sets up the monitor and the two ends, runs the codec once from
 * source to output, and completes the progress only after success. Packing uses ZelvaneBzip2
 * directly; unpacking goes through unpack, which has the same signature.
 */
#include "codec/ClsBz2.h"

#include <new>

#include "codec/BufferToBuffer.h"
#include "codec/FileToFile.h"
#include "codec/ZelvaneBzip2.h"
#include "core/progress/ProgressMonitor.h"
#include "core/progress/ProgressMonitorPtr.h"
#include "core/streams/ReplacingOutput.h"
#include "core/strings/XString.h"

// What is packed from nothing is empty, too. Other programs would call it cut off.
static bool unpack(_zvDataSource& source, _zvOutput& output, LogBase& log, ProgressMonitor* monitor) {
    const bool ok = ZelvaneBzip2::DecompressStream(source, output, log, monitor);
    // Success at position 0 means that the source gave nothing; this is logged but still counts as
    // success.
    if (ok && source._getCurIdx64() == 0) log.LogData("warning", "There were no data to decompress.");
    return ok;
}

// Null when memory runs out, as new is told not to throw.
ClsBz2* ClsBz2::createNewCls() { return new (std::nothrow) ClsBz2; }

bool ClsBz2::CompressFile(const XString& inPath, const XString& outPath, ProgressEvent* event) {
    return fileToFile("CompressFile", ZelvaneBzip2::CompressStream, inPath, outPath, event);
}
bool ClsBz2::CompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* event) {
    return fileToMemory("CompressFileToMem", ZelvaneBzip2::CompressStream, inPath, out, event);
}
bool ClsBz2::CompressMemory(const DataBuffer& in, DataBuffer& out, ProgressEvent* event) {
    return memoryToMemory("CompressMemory", ZelvaneBzip2::CompressStream, in, out, event);
}
bool ClsBz2::CompressMemToFile(const DataBuffer& in, const XString& outPath, ProgressEvent* event) {
    return memoryToFile("CompressMemToFile", ZelvaneBzip2::CompressStream, in, outPath, event);
}
bool ClsBz2::UncompressFile(const XString& inPath, const XString& outPath, ProgressEvent* event) {
    return fileToFile("UncompressFile", unpack, inPath, outPath, event);
}
bool ClsBz2::UncompressFileToMem(const XString& inPath, DataBuffer& out, ProgressEvent* event) {
    return fileToMemory("UncompressFileToMem", unpack, inPath, out, event);
}
bool ClsBz2::UncompressMemory(const DataBuffer& in, DataBuffer& out, ProgressEvent* event) {
    return memoryToMemory("UncompressMemory", unpack, in, out, event);
}
bool ClsBz2::UncompressMemToFile(const DataBuffer& in, const XString& outPath, ProgressEvent* event) {
    return memoryToFile("UncompressMemToFile", unpack, in, outPath, event);
}

// ---- What they share: the ends that a codec runs between ----

bool ClsBz2::fileToFile(const char* method, Codec* codec, const XString& inPath, const XString& outPath,
                        ProgressEvent* event) {
    LogContextExitor context(*this, method);
    m_log.LogDataX("inPath", inPath);
    ProgressMonitorPtr monitor(event, m_heartbeatMs, m_percentDoneScale, 0);
    FileToFile files;
    // close runs once the codec has returned, and also when it failed, since the codec's result is
    // only an argument. If open fails, neither is called.
    const bool ok = files.open(inPath.getUtf8(), outPath.getUtf8(), monitor.getPm(), m_log) &&
                    files.close(codec(files.m_source, files.m_output, m_log, monitor.getPm()), m_log);
    if (ok) monitor.consumeRemaining(m_log);
    return ok;
}

bool ClsBz2::fileToMemory(const char* method, Codec* codec, const XString& inPath, DataBuffer& out,
                          ProgressEvent* event) {
    LogContextExitor context(*this, method);
    m_log.LogDataX("inPath", inPath);
    ProgressMonitorPtr monitor(event, m_heartbeatMs, m_percentDoneScale, 0);
    _zvFileDataSource source;
    if (!source.openDataSourceFile(inPath, m_log)) return false;
    // The monitor starts with a total of 0, because the size is asked for only once the file is
    // open.
    monitor.progressReset(source.getFileSize64(&m_log), m_log);
    source.m_consumeProgress = true;
    // Output goes to the caller's buffer, and nothing here takes it back when the codec fails.
    OutputDataBuffer output(&out);
    const bool ok = codec(source, output, m_log, monitor.getPm());
    if (ok) monitor.consumeRemaining(m_log);
    return ok;
}

bool ClsBz2::memoryToMemory(const char* method, Codec* codec, const DataBuffer& in, DataBuffer& out,
                            ProgressEvent* event) {
    LogContextExitor context(*this, method);
    ProgressMonitorPtr monitor(event, m_heartbeatMs, m_percentDoneScale, 0);
    // in and out may be the same buffer: BufferToBuffer then reads from a copy, as appending could
    // move the bytes away from under the source.
    BufferToBuffer ends(in, out);
    const bool ok = codec(ends.m_source, ends.m_output, m_log, monitor.getPm());
    if (ok) monitor.consumeRemaining(m_log);
    return ok;
}

bool ClsBz2::memoryToFile(const char* method, Codec* codec, const DataBuffer& in, const XString& outPath,
                          ProgressEvent* event) {
    LogContextExitor context(*this, method);
    ProgressMonitorPtr monitor(event, m_heartbeatMs, m_percentDoneScale, 0);
    _zvMemoryDataSource source;
    source.initializeMemSource(reinterpret_cast<const char*>(in.getData2()), in.getSize());
    source.m_consumeProgress = true;
    ReplacingOutput output;
    // Created before the codec runs, so that a path that can't be written costs no work.
    if (!output.create(outPath.getUtf8(), m_log)) return false;
    const bool done = codec(source, output, m_log, monitor.getPm());
    // close must be told how the codec ended, and its own result decides: a failure to finish the
    // file fails the call.
    const bool ok = output.close(done, m_log);
    if (ok) monitor.consumeRemaining(m_log);
    return ok;
}
