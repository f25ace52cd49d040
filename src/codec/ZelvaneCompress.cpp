#include "codec/ZelvaneCompress.h"

#include <memory>
#include <new>
#include <utility>

#include "codec/BufferToBuffer.h"
#include "codec/deflate/ZelvaneDeflate.h"
#include "codec/FileToFile.h"
#include "codec/gzip/Gzip.h"
#include "codec/gzip/GzipPieces.h"
#include "codec/lzw/ZelvaneLzw.h"
#include "codec/ppmd/PpmdDriver.h"
#include "codec/ZelvaneBzip2.h"
#include "core/log/LogBase.h"
#include "core/streams/_zvIoParams.h"
#include "core/strings/XString.h"

ZelvaneCompress::~ZelvaneCompress() {
    delete m_deflate;
    delete m_ppmd;
    delete m_bzip2;
    delete m_gunzip;
}

template <class Codec>
static bool makeOnce(Codec*& codec) {
    if (!codec) codec = new (std::nothrow) Codec;
    return codec != nullptr;
}

bool ZelvaneCompress::prepareCodec(LogBase& log) {
    switch (m_algorithm) {
        case kNone:
        case kLzw:
            return true;
        case kDeflate:
        case kZlib:
        case kGzip:
            return makeOnce(m_deflate);
        case kBzip2:
            return makeOnce(m_bzip2);
        default:
#ifdef _WIN32
            log.LogError("PPMD compression not available in 64-bit for this OS.");
            return false;
#else
            (void)log;
            return makeOnce(m_ppmd);
#endif
    }
}

// ---- Whole data ----

bool ZelvaneCompress::Compress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) {
    if (!prepareCodec(log)) return false;
    BufferToBuffer ends(in, out);
    switch (m_algorithm) {
        case kNone:
            return out.append(in);
        case kDeflate:
        case kZlib:
            return ZelvaneDeflate::deflateFromSource(m_algorithm == kZlib, ends.m_source, ends.m_output, m_level,
                                                     params, log);
        case kGzip:
            return Gzip::gzipSource(ends.m_source, m_level, ends.m_output, GzipHeader(), params, log);
        case kBzip2:
            return ZelvaneBzip2::bzipNoHeader(in, out, log, params.m_progressMonitor);
        case kLzw:
            return ZelvaneLzw::CompressDb(in, out, params, log);
        default:
            return m_ppmd->EncodeDb(in, out, params, log);
    }
}

// Straight from buffer to buffer is quickest, but tells nothing on the way.
static bool inflate(bool zlib, const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) {
    if (!params.m_progressMonitor) return ZelvaneDeflate::inflateDb(zlib, in, out, false, params, log);
    BufferToBuffer ends(in, out);
    return ZelvaneDeflate::inflateFromSource(zlib, ends.m_source, ends.m_output, false, params, 0, log);
}

bool ZelvaneCompress::Decompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) {
    if (!prepareCodec(log)) return false;
    switch (m_algorithm) {
        case kNone:
            return out.append(in);
        case kDeflate:
        case kZlib:
            return inflate(m_algorithm == kZlib, in, out, params, log);
        case kGzip:
            return Gzip::unGzipData(in, out, log, params.m_progressMonitor);
        case kBzip2:
            return ZelvaneBzip2::unBzipNoHeader(in, out, log, params.m_progressMonitor);
        case kLzw:
            return ZelvaneLzw::UncompressDb(in, out, params, log);
        default:
            return m_ppmd->DecodeDb(in, out, params, log);
    }
}

static bool copyFile(const char* inPath, const char* outPath, _zvIoParams& params, LogBase& log) {
    FileToFile files;
    long long copied;
    return files.open(inPath, outPath, params.m_progressMonitor, log) &&
           files.close(files.m_source.copyToOutput(files.m_output, copied, params, 0, log), log);
}

bool ZelvaneCompress::CompressFile(const XString& inPath, const XString& outPath, _zvIoParams& params, LogBase& log) {
    if (!prepareCodec(log)) return false;
    ProgressMonitor* const monitor = params.m_progressMonitor;
    const char* const from = inPath.getUtf8();
    const char* const to = outPath.getUtf8();
    switch (m_algorithm) {
        case kNone:
            return copyFile(from, to, params, log);
        case kDeflate:
        case kZlib:
            return ZelvaneDeflate::deflateFile(m_algorithm == kZlib, from, to, m_level, monitor, log);
        case kGzip:
            return Gzip::gzipFile(from, to, monitor, log);
        case kBzip2:
            return ZelvaneBzip2::CompressFileNoHeader(from, to, log, monitor);
        case kLzw:
            return ZelvaneLzw::CompressFileLzw(from, to, params, log);
        default:
            return m_ppmd->EncodeFileNoHeader(from, to, params, log);
    }
}

bool ZelvaneCompress::DecompressFile(const XString& inPath, const XString& outPath, _zvIoParams& params, LogBase& log) {
    if (!prepareCodec(log)) return false;
    ProgressMonitor* const monitor = params.m_progressMonitor;
    const char* const from = inPath.getUtf8();
    const char* const to = outPath.getUtf8();
    switch (m_algorithm) {
        case kNone:
            return copyFile(from, to, params, log);
        case kDeflate:
        case kZlib:
            return ZelvaneDeflate::inflateFile(m_algorithm == kZlib, from, to, false, monitor, log);
        case kGzip:
            return Gzip::unGzipFile2(from, to, log, monitor);
        case kBzip2:
            return ZelvaneBzip2::DecompressFileNoHeader(from, to, log, monitor);
        case kLzw:
            return ZelvaneLzw::UncompressFileLzw(from, to, params, log);
        default:
            return m_ppmd->DecodeFileNoHeader(from, to, params, log);
    }
}

// ---- Data in pieces ----

static bool refuseLzw(LogBase& log) {
    log.LogError("LZW begin/more/end not implemented yet.");
    return false;
}

bool ZelvaneCompress::BeginCompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) {
    if (!prepareCodec(log)) return false;
    ProgressMonitor* const monitor = params.m_progressMonitor;
    m_inputCount = in.getSize();
    switch (m_algorithm) {
        case kNone:
            return out.append(in);
        case kGzip:
            m_crc.beginStream();
            m_crc.moreData(in.getData2(), in.getSize());
            Gzip::writeDefaultGzipHeader(out);
            return m_deflate->BeginCompress(in, out, log, monitor);
        case kDeflate:
            return m_deflate->BeginCompress(in, out, log, monitor);
        case kZlib:
            return m_deflate->zlibStartCompress(out) && m_deflate->zlibMoreCompress(in, false, out, log, monitor);
        case kBzip2:
            return m_bzip2->BeginCompress(in, out, log, monitor);
        case kLzw:
            return refuseLzw(log);
        default:
            return m_ppmd->BeginCompress(in, out, params, log);
    }
}

bool ZelvaneCompress::MoreCompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) {
    if (!prepareCodec(log)) return false;
    ProgressMonitor* const monitor = params.m_progressMonitor;
    m_inputCount += in.getSize();
    switch (m_algorithm) {
        case kNone:
            return out.append(in);
        case kGzip:
            m_crc.moreData(in.getData2(), in.getSize());
            return m_deflate->MoreCompress(in, out, log, monitor);
        case kDeflate:
            return m_deflate->MoreCompress(in, out, log, monitor);
        case kZlib:
            return m_deflate->zlibMoreCompress(in, false, out, log, monitor);
        case kBzip2:
            return m_bzip2->MoreCompress(in, out, log, monitor);
        case kLzw:
            return refuseLzw(log);
        default:
            return m_ppmd->MoreCompress(in, out, params, log);
    }
}

bool ZelvaneCompress::EndCompress(DataBuffer& out, _zvIoParams& params, LogBase& log) {
    if (!prepareCodec(log)) return false;
    ProgressMonitor* const monitor = params.m_progressMonitor;
    switch (m_algorithm) {
        case kNone:
            return true;
        case kGzip:
            if (!m_deflate->EndCompress(out, log, monitor)) return false;
            Gzip::writeGzipTrailer(out, m_crc.endStream(), m_inputCount);
            return true;
        case kDeflate:
            return m_deflate->EndCompress(out, log, monitor);
        case kZlib:
            return m_deflate->EndCompress(out, log, monitor) && m_deflate->endCompressZlib(out, log);
        case kBzip2:
            return m_bzip2->EndCompress(out, log, monitor);
        case kLzw:
            return refuseLzw(log);
        default:
            return m_ppmd->EndCompress(out, params, log);
    }
}

// The decoder gets what follows the header.
bool ZelvaneCompress::beginGunzip(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) {
    constexpr unsigned int kTimeoutMs = 1000;
    _zvMemoryDataSource source;
    source.initializeMemSource(reinterpret_cast<const char*>(in.getData2()), in.getSize());
    const unsigned int headerSize = Gzip::consumeGzipHeader(source, kTimeoutMs, params, log);
    delete std::exchange(m_gunzip, nullptr);
    return headerSize != 0 && makeOnce(m_gunzip) &&
           m_gunzip->more(in.getData2() + headerSize, in.getSize() - headerSize, out, params, log);
}

bool ZelvaneCompress::BeginDecompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) {
    if (!prepareCodec(log)) return false;
    switch (m_algorithm) {
        case kNone:
            return out.append(in);
        case kGzip:
            return beginGunzip(in, out, params, log);
        case kDeflate:
        case kZlib:
            return m_deflate->BeginDecompress(m_algorithm == kZlib, in, out, log, params.m_progressMonitor);
        case kBzip2:
            return m_bzip2->BeginDecompress(in, out, log, params.m_progressMonitor);
        case kLzw:
            return refuseLzw(log);
        default:
            return m_ppmd->BeginDecompress(in, out, params, log);
    }
}

bool ZelvaneCompress::MoreDecompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) {
    if (!prepareCodec(log)) return false;
    switch (m_algorithm) {
        case kNone:
            return out.append(in);
        case kDeflate:
        case kZlib:
            return m_deflate->MoreDecompress(in, out, log, params.m_progressMonitor);
        case kGzip:
            if (m_gunzip) return m_gunzip->more(in.getData2(), in.getSize(), out, params, log);
            log.LogError("Inflator not initialized.");
            return false;
        case kBzip2:
            return m_bzip2->MoreDecompress(in, out, log, params.m_progressMonitor);
        case kLzw:
            return refuseLzw(log);
        default:
            return m_ppmd->MoreDecompress(in, out, params, log);
    }
}

bool ZelvaneCompress::lacksZlibEnd() const { return m_algorithm == kZlib && m_deflate && m_deflate->awaitsInput(); }

bool ZelvaneCompress::EndDecompress(DataBuffer& out, _zvIoParams& params, LogBase& log) {
    if (!prepareCodec(log)) return false;
    switch (m_algorithm) {
        case kNone:
            return true;
        case kDeflate:
        case kZlib:
            return m_deflate->EndDecompress(log);
        case kGzip: {
            const std::unique_ptr<GzipPieces> gunzip(std::exchange(m_gunzip, nullptr));
            return !gunzip || gunzip->end(log);
        }
        case kBzip2:
            return m_bzip2->EndDecompress(out, log, params.m_progressMonitor);
        case kLzw:
            return refuseLzw(log);
        default:
            return m_ppmd->EndDecompress(out, params, log);
    }
}
