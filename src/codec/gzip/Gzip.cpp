/*
 * Writes and reads single gzip members: a header, bare deflate data, then the CRC-32 and length of
 * the content. Most variants for buffers and files only set up a source and an output around
 * gzipSource or unGzipSource, while unGzipData decodes straight from memory. In reading, the
 * header must be consumed first, because decoding starts where it ended. The trailer is compared
 * with what the decoder itself counted and summed.
 */
#include "codec/gzip/Gzip.h"

#include "codec/BufferToBuffer.h"
#include "codec/deflate/InflateState.h"
#include "codec/deflate/ZelvaneDeflate.h"
#include "codec/FileToFile.h"
#include "codec/gzip/GzipReader.h"
#include "codec/KnownFormat.h"
#include "codec/SourceReader.h"
#include "core/files/FileSys.h"
#include "core/log/LogContextExitor.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/ReplacingOutput.h"
#include "core/time/ZelvaneFileTime.h"
#include "crypto/ByteOrder.h"

// ---- Writing ----

void Gzip::writeGzipTrailer(DataBuffer& out, unsigned int crc, uint64_t size) {
    out.appendUint32_le(crc);
    // The format keeps the length modulo 2^32: content of 5368709120 bytes is stored as
    // 1073741824.
    out.appendUint32_le(static_cast<unsigned int>(size));
}

bool Gzip::gzipSource(_zvDataSource& source, int level, _zvOutput& output, const GzipHeader& header,
                      _zvIoParams& params, LogBase& log) {
    LogContextExitor context(log, "gzipSource");
    if (header.mtime == 0 && log.m_verboseLogging) log.LogInfo("Not including file last-mod time in Gzip");
    DataBuffer frame;
    header.write(frame);
    if (!output.writeDb(frame, params, log)) return failWith(log, "Failed to write gzip header to output");
    // This has to be on before deflateFromSource reads the first byte, or the CRC would miss data.
    source.m_computeCrc = true;
    // The source may have been read from before. If its count is 100 here and 350 after deflating,
    // the trailer gets 250.
    const uint64_t before = source.getByteCount64();
    if (!ZelvaneDeflate::deflateFromSource(false, source, output, level, params, log))
        return failWith(log, "Failed to deflate to output");
    frame.clear();
    writeGzipTrailer(frame, source.getFinalCrc(), source.getByteCount64() - before);
    return output.writeDb(frame, params, log);
}

bool Gzip::gzipSourceToDb(_zvDataSource& source, int level, DataBuffer& out, _zvIoParams& params, LogBase& log) {
    OutputDataBuffer output(&out);
    return gzipSource(source, level, output, GzipHeader(), params, log);
}

bool Gzip::gzipDb(const DataBuffer& in, int level, DataBuffer& out, LogBase& log, ProgressMonitor* monitor) {
    BufferToBuffer ends(in, out);
    ends.m_source.m_consumeProgress = false;
    _zvIoParams params(monitor);
    return gzipSource(ends.m_source, level, ends.m_output, GzipHeader(), params, log);
}

bool Gzip::gzipFile(const char* inPath, const char* outPath, ProgressMonitor* monitor, LogBase& log) {
    constexpr int kLevel = 6;
    FileToFile files;
    if (!files.open(inPath, outPath, monitor, log)) return false;
    GzipHeader header;
    FileSys::getFinalFilenamePartLinuxUtf8(inPath, header.filename);
    ZelvaneFileTime created, accessed, modified;
    // A time that can't be read is no failure; the header then keeps its default mtime.
    if (files.m_source.getFileTime(created, accessed, modified)) header.mtime = modified.toUnixTime32();
    _zvIoParams params(monitor);
    return files.close(gzipSource(files.m_source, kLevel, files.m_output, header, params, log), log);
}

// ---- Reading ----

unsigned int Gzip::consumeGzipHeader(_zvDataSource& source, unsigned int timeoutMs, _zvIoParams& params, LogBase& log) {
    LogContextExitor context(log, "consumeGzipHeader");
    GzipHeader header;
    SourceReader reader(source, timeoutMs, params, log);
    const GzipHeader::Problem problem = header.read(reader);
    // A whole header has at least its ten fixed bytes, so 0 is free to mean failure.
    if (problem == GzipHeader::kNone) return header.m_size;
    header.refuse(problem, GzipHeader::kSkipped, reader, log);
    return 0;
}

bool Gzip::checkEnd(const InflateState& decoder, const unsigned char* trailer, unsigned int n, LogBase& log) {
    const char* problem = nullptr;
    // This comes first: as long as the deflate data haven't ended, the bytes at trailer can't be
    // taken for one.
    if (!decoder.isFinished()) {
        problem = "The gzip data end early.";
    } else if (n == 0) {
        // problem stays null, so the member counts as whole although nothing could be compared.
        // With 1 to 7 bytes the trailer was begun and cut, which is a failure.
        log.LogInfo("End of stream encountered prior to CRC32 and ISIZE.");
    } else if (n < kTrailerSize) {
        log.LogDataUint32("nReceived", n);
        problem = "Failed to get CRC32 and ISIZE";
        logCutOff(log);
    } else if (loadLe32(trailer) != decoder.crc32()) {
        // Only the low 32 bits are compared, as writeGzipTrailer stores no more.
        problem = "The CRC-32 of the data isn't the one in the gzip trailer.";
    } else if (loadLe32(trailer + 4) != static_cast<unsigned int>(decoder.size())) {
        problem = "The length of the data isn't the one in the gzip trailer.";
    }
    if (problem) log.LogError(problem);
    return !problem;
}

bool Gzip::unGzipSource(_zvDataSource& source, _zvOutput& output, _zvIoParams& params, LogBase& log,
                        unsigned int timeoutMs) {
    LogContextExitor context(log, "unGzipSource");
    // The order matters: consuming the header leaves the source at the first deflate byte, where
    // readBody has to begin.
    return consumeGzipHeader(source, timeoutMs, params, log) != 0 &&
           GzipReader(source, timeoutMs, params, log).readBody(output);
}

bool Gzip::unGzipData(const DataBuffer& in, DataBuffer& out, LogBase& log, ProgressMonitor* monitor) {
    LogContextExitor context(log, "unGzipSource");
    _zvIoParams params(monitor);
    _zvMemoryDataSource source;
    source.initializeMemSource(reinterpret_cast<const char*>(in.getData2()), in.getSize());
    // The source serves only to parse the header. Its length is then the index in the buffer at
    // which decoding begins.
    const unsigned int headerSize = consumeGzipHeader(source, 0, params, log);
    DataBuffer content;  // the input and the output may be one
    bool ok = headerSize != 0;
    if (ok) {
        const unsigned char* const end = in.getData2() + in.getSize();
        unsigned int bytesLeft = 0;
        InflateState decoder(InflateDecoder::kRaw);
        decoder.m_checksum = InflateState::kCrc32;
        ok = ZelvaneDeflate::inflateMemory(decoder, in.getData2() + headerSize, in.getSize() - headerSize, bytesLeft,
                                           content, params, log);
        // With 100 bytes of input and 8 left over, the trailer begins at index 92. If more are
        // left, such as a further member, checkEnd looks at the first 8 and the rest is ignored.
        ok = ok && checkEnd(decoder, end - bytesLeft, bytesLeft, log);
    }
    // It must come after checkEnd, whose trailer points into the input, and that may be this same
    // buffer. After a failure, out gets what was decoded until then.
    out.takeData(content);
    return ok;
}

bool Gzip::unGzipFile(const char* path, DataBuffer& out, LogBase& log, ProgressMonitor* monitor) {
    _zvFileDataSource source;
    if (!source.openDataSourceFileUtf8(path, log)) return false;
    // The output appends, so old content has to go first. A file that can't be opened leaves out
    // as it was.
    out.clear();
    OutputDataBuffer output(&out);
    _zvIoParams params(monitor);
    return unGzipSource(source, output, params, log, 0);
}

bool Gzip::unGzipFile2(const char* inPath, const char* outPath, LogBase& log, ProgressMonitor* monitor) {
    FileToFile files;
    _zvIoParams params(monitor);
    return files.open(inPath, outPath, monitor, log) &&
           files.close(unGzipSource(files.m_source, files.m_output, params, log, 0), log);
}

bool Gzip::inPlaceUnGzipFile(const char* path, long long gzBeginIndex, LogBase& log, ProgressMonitor* monitor) {
    LogContextExitor context(log, "inPlaceUnGzipFile");
    _zvFileDataSource source;
    if (!source.openDataSourceFileUtf8(path, log)) return false;
    ReplacingOutput output;
    if (!output.create(path, log)) return failWith(log, "Failed to open temp file for ungzip.");
    if (gzBeginIndex != 0) log.LogDataInt64("gzBeginIndex", gzBeginIndex);

    _zvIoParams params(monitor);
    // Besides keeping the bytes in front, the copy moves the source to gzBeginIndex, where
    // unGzipSource expects the header.
    const bool copied = gzBeginIndex == 0 || source.copyNToOutput(output, gzBeginIndex, params, 0, log);
    const bool unpacked = copied && unGzipSource(source, output, params, log, 0);
    // The input is closed before the output takes its place, since Windows doesn't normally let an
    // open file be replaced.
    source.closeFileDataSource();
    return output.close(unpacked, log) || failWith(log, "Failed to unGzip output file");
}
