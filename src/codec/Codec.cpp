/*
 * Puts the compression engines behind one interface, Codec, so that a caller picks an algorithm
 * once through create and then uses the same calls for buffers, files and data in pieces. The
 * classes hold little logic: they pass the calls on and even out differences between the engines.
 * Deflate is the base for zlib and gzip, which add their own beginning and end to its data. State
 * between Begin and End is kept in the codec object, so the same object must get all pieces of one
 * run, in order.
 */
#include "codec/Codec.h"

#include <memory>
#include <new>

#include "codec/BufferToBuffer.h"
#include "codec/deflate/ZelvaneDeflate.h"
#include "codec/FileToFile.h"
#include "codec/gzip/Gzip.h"
#include "codec/gzip/GzipPieces.h"
#include "codec/lzw/ZelvaneLzw.h"
#include "codec/ppmd/PpmdDriver.h"
#include "codec/ZelvaneBzip2.h"
#include "codec/ZelvaneCompress.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/ZipCRC.h"

namespace {

// Passes data through unchanged, in pieces as well as whole. Buffers are appended to, so a caller
// that wants just this result clears out first.
class NoCodec : public Codec {
  public:
    bool compress(const DataBuffer& in, DataBuffer& out, int, _zvIoParams&, LogBase&) override {
        return out.append(in);
    }
    bool decompress(const DataBuffer& in, DataBuffer& out, _zvIoParams&, LogBase&) override { return out.append(in); }
    bool compressFile(const char* from, const char* to, int, _zvIoParams& params, LogBase& log) override {
        return decompressFile(from, to, params, log);
    }
    bool decompressFile(const char* from, const char* to, _zvIoParams& params, LogBase& log) override {
        FileToFile files;
        long long copied;
        // The copy runs before close, which gets its result and so is reached after a failed copy,
        // too; if open fails, neither runs. The call requires the count in copied, which is not
        // used here.
        return files.open(from, to, params.m_progressMonitor, log) &&
               files.close(files.m_source.copyToOutput(files.m_output, copied, params, 0, log), log);
    }

    bool beginCompress(const DataBuffer& in, DataBuffer& out, _zvIoParams&, LogBase&) override {
        return out.append(in);
    }
    bool moreCompress(const DataBuffer& in, DataBuffer& out, _zvIoParams&, LogBase&) override { return out.append(in); }
    // Nothing is held back between pieces, so there is nothing left to write.
    bool endCompress(DataBuffer&, _zvIoParams&, LogBase&) override { return true; }
    bool beginDecompress(const DataBuffer& in, DataBuffer& out, _zvIoParams&, LogBase&) override {
        return out.append(in);
    }
    bool moreDecompress(const DataBuffer& in, DataBuffer& out, _zvIoParams&, LogBase&) override {
        return out.append(in);
    }
    bool endDecompress(LogBase&) override { return true; }
};

// Data in pieces, for the engines whose calls are alike but where decompression begins.
template <typename Engine>
class EngineCodec : public Codec {
  public:
    bool beginCompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) override {
        return m_engine.BeginCompress(in, out, log, params.m_progressMonitor);
    }
    bool moreCompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) override {
        return m_engine.MoreCompress(in, out, log, params.m_progressMonitor);
    }
    bool endCompress(DataBuffer& out, _zvIoParams& params, LogBase& log) override {
        return m_engine.EndCompress(out, log, params.m_progressMonitor);
    }
    // The format was settled by beginDecompress, which the derived classes supply because deflate
    // needs a flag there and bzip2 does not.
    bool moreDecompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) override {
        return m_engine.MoreDecompress(in, out, log, params.m_progressMonitor);
    }
    bool endDecompress(LogBase& log) override { return m_engine.EndDecompress(log); }

  protected:
    // Holds the state of data in pieces. The whole-data calls of the derived classes use static
    // functions and leave it untouched.
    Engine m_engine;
};

// ---- Deflate data, which zlib and gzip only wrap ----

class DeflateCodec : public EngineCodec<ZelvaneDeflate> {
  public:
    // False means bare deflate data, without the zlib wrapping. GzipCodec relies on this default,
    // as gzip wraps bare deflate data, too.
    explicit DeflateCodec(bool zlib = false) : m_zlib(zlib) {}

    bool compress(const DataBuffer& in, DataBuffer& out, int level, _zvIoParams& params, LogBase& log) override {
        // Presents the two buffers as a source and an output, so that the streaming function
        // serves memory as well.
        BufferToBuffer ends(in, out);
        return ZelvaneDeflate::deflateFromSource(m_zlib, ends.m_source, ends.m_output, level, params, log);
    }
    // Straight from buffer to buffer is quickest, but tells nothing on the way.
    bool decompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) override {
        if (!params.m_progressMonitor) return ZelvaneDeflate::inflateDb(m_zlib, in, out, false, params, log);
        BufferToBuffer ends(in, out);
        return ZelvaneDeflate::inflateFromSource(m_zlib, ends.m_source, ends.m_output, false, params, 0, log);
    }
    bool compressFile(const char* from, const char* to, int level, _zvIoParams& params, LogBase& log) override {
        return ZelvaneDeflate::deflateFile(m_zlib, from, to, level, params.m_progressMonitor, log);
    }
    bool decompressFile(const char* from, const char* to, _zvIoParams& params, LogBase& log) override {
        return ZelvaneDeflate::inflateFile(m_zlib, from, to, false, params.m_progressMonitor, log);
    }

    bool beginDecompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) override {
        return m_engine.BeginDecompress(m_zlib, in, out, log, params.m_progressMonitor);
    }

  protected:
    const bool m_zlib;
};

class ZlibCodec : public DeflateCodec {
  public:
    ZlibCodec() : DeflateCodec(true) {}

    bool beginCompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) override {
        // zlibStartCompress takes no input, so the first piece goes the way of all later ones,
        // once the start has succeeded.
        return m_engine.zlibStartCompress(out) && moreCompress(in, out, params, log);
    }
    bool moreCompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) override {
        return m_engine.zlibMoreCompress(in, false, out, log, params.m_progressMonitor);
    }
    bool endCompress(DataBuffer& out, _zvIoParams& params, LogBase& log) override {
        // The engine must first bring out what deflate has left; zlib's own ending goes behind it
        // and is left out if that fails.
        return DeflateCodec::endCompress(out, params, log) && m_engine.endCompressZlib(out, log);
    }
    // Meant for when the input is over: a decoder that still waits for more then means a zlib
    // stream cut short.
    bool lacksEnd() const override { return m_engine.awaitsInput(); }
};

// Writes and reads gzip as header, bare deflate data and trailer. Whole data go to Gzip; in pieces
// the codec does the wrapping itself, with DeflateCodec in the middle when compressing and
// GzipPieces when decompressing. The inherited engine is therefore not used for decompression.
class GzipCodec : public DeflateCodec {
  public:
    bool compress(const DataBuffer& in, DataBuffer& out, int level, _zvIoParams& params, LogBase& log) override {
        BufferToBuffer ends(in, out);
        return Gzip::gzipSource(ends.m_source, level, ends.m_output, GzipHeader(), params, log);
    }
    bool decompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) override {
        return Gzip::unGzipData(in, out, log, params.m_progressMonitor);
    }
    bool compressFile(const char* from, const char* to, int, _zvIoParams& params, LogBase& log) override {
        return Gzip::gzipFile(from, to, params.m_progressMonitor, log);
    }
    bool decompressFile(const char* from, const char* to, _zvIoParams& params, LogBase& log) override {
        return Gzip::unGzipFile2(from, to, log, params.m_progressMonitor);
    }

    bool beginCompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) override {
        // Reset here rather than at the end, so a run that was given up leaves nothing behind in
        // the next trailer.
        m_crc.beginStream();
        m_inputCount = 0;
        count(in);
        // The header has to be in out before the first deflate bytes.
        Gzip::writeDefaultGzipHeader(out);
        return DeflateCodec::beginCompress(in, out, params, log);
    }
    bool moreCompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) override {
        count(in);
        return DeflateCodec::moreCompress(in, out, params, log);
    }
    bool endCompress(DataBuffer& out, _zvIoParams& params, LogBase& log) override {
        // The trailer must follow the last deflate bytes. It describes the data before
        // compression: pieces of 100 and 50 bytes give one CRC over both and a count of 150.
        if (!DeflateCodec::endCompress(out, params, log)) return false;
        Gzip::writeGzipTrailer(out, m_crc.endStream(), m_inputCount);
        return true;
    }

    // The decoder gets what follows the header.
    bool beginDecompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) override {
        constexpr unsigned int kTimeoutMs = 1000;
        _zvMemoryDataSource source;
        source.initializeMemSource(reinterpret_cast<const char*>(in.getData2()), in.getSize());
        // The header is looked for in this first piece alone, and 0 means that none was read. With
        // a header of 10 bytes in a piece of 100, the decoder gets the 90 from offset 10.
        const unsigned int headerSize = Gzip::consumeGzipHeader(source, kTimeoutMs, params, log);
        // Replaces a decoder left from an unfinished run. Without a header, or without memory, the
        // pointer ends up null; then this call fails, and so does moreDecompress until another
        // Begin makes a decoder.
        m_gunzip.reset(headerSize ? new (std::nothrow) GzipPieces : nullptr);
        return m_gunzip && m_gunzip->more(in.getData2() + headerSize, in.getSize() - headerSize, out, params, log);
    }
    bool moreDecompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) override {
        if (!m_gunzip) return failWith(log, "Inflator not initialized.");
        return m_gunzip->more(in.getData2(), in.getSize(), out, params, log);
    }
    bool endDecompress(LogBase& log) override {
        // Taken out of the member, so the decoder is freed on return whatever end says, and a
        // later moreDecompress is refused. With no decoder there is nothing to finish, and that
        // counts as success.
        const std::unique_ptr<GzipPieces> gunzip(std::move(m_gunzip));
        return !gunzip || gunzip->end(log);
    }

  private:
    // CRC and count must cover the same bytes, each piece once and in order, or the trailer won't
    // match the data.
    void count(const DataBuffer& in) {
        m_crc.moreData(in.getData2(), in.getSize());
        m_inputCount += in.getSize();
    }

    ZipCRC m_crc;  // of what is being compressed, as is the count
    uint64_t m_inputCount = 0;
    std::unique_ptr<GzipPieces> m_gunzip;  // from Begin to End
};

// ---- The others ----

class Bzip2Codec : public EngineCodec<ZelvaneBzip2> {
  public:
    bool compress(const DataBuffer& in, DataBuffer& out, int, _zvIoParams& params, LogBase& log) override {
        return ZelvaneBzip2::bzipNoHeader(in, out, log, params.m_progressMonitor);
    }
    bool decompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) override {
        return ZelvaneBzip2::unBzipNoHeader(in, out, log, params.m_progressMonitor);
    }
    bool compressFile(const char* from, const char* to, int, _zvIoParams& params, LogBase& log) override {
        return ZelvaneBzip2::CompressFileNoHeader(from, to, log, params.m_progressMonitor);
    }
    bool decompressFile(const char* from, const char* to, _zvIoParams& params, LogBase& log) override {
        return ZelvaneBzip2::DecompressFileNoHeader(from, to, log, params.m_progressMonitor);
    }

    bool beginDecompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) override {
        return m_engine.BeginDecompress(in, out, log, params.m_progressMonitor);
    }
};

// Handles whole buffers and files. The calls for pieces refuse without touching out, so a caller
// that tries them fails at Begin already.
class LzwCodec : public Codec {
  public:
    bool compress(const DataBuffer& in, DataBuffer& out, int, _zvIoParams& params, LogBase& log) override {
        return ZelvaneLzw::CompressDb(in, out, params, log);
    }
    bool decompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) override {
        return ZelvaneLzw::UncompressDb(in, out, params, log);
    }
    bool compressFile(const char* from, const char* to, int, _zvIoParams& params, LogBase& log) override {
        return ZelvaneLzw::CompressFileLzw(from, to, params, log);
    }
    bool decompressFile(const char* from, const char* to, _zvIoParams& params, LogBase& log) override {
        return ZelvaneLzw::UncompressFileLzw(from, to, params, log);
    }

    bool beginCompress(const DataBuffer&, DataBuffer&, _zvIoParams&, LogBase& log) override { return refuse(log); }
    bool moreCompress(const DataBuffer&, DataBuffer&, _zvIoParams&, LogBase& log) override { return refuse(log); }
    bool endCompress(DataBuffer&, _zvIoParams&, LogBase& log) override { return refuse(log); }
    bool beginDecompress(const DataBuffer&, DataBuffer&, _zvIoParams&, LogBase& log) override { return refuse(log); }
    bool moreDecompress(const DataBuffer&, DataBuffer&, _zvIoParams&, LogBase& log) override { return refuse(log); }
    bool endDecompress(LogBase& log) override { return refuse(log); }

  private:
    static bool refuse(LogBase& log) { return failWith(log, "LZW begin/more/end not implemented yet."); }
};

#ifndef _WIN32
// Built except on Windows; create has the matching condition, and the two must change together.
class PpmdCodec : public Codec {
  public:
    bool compress(const DataBuffer& in, DataBuffer& out, int, _zvIoParams& params, LogBase& log) override {
        return m_ppmd.EncodeDb(in, out, params, log);
    }
    bool decompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) override {
        return m_ppmd.DecodeDb(in, out, params, log);
    }
    bool compressFile(const char* from, const char* to, int, _zvIoParams& params, LogBase& log) override {
        return m_ppmd.EncodeFileNoHeader(from, to, params, log);
    }
    bool decompressFile(const char* from, const char* to, _zvIoParams& params, LogBase& log) override {
        return m_ppmd.DecodeFileNoHeader(from, to, params, log);
    }

    bool beginCompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) override {
        return m_ppmd.BeginCompress(in, out, params, log);
    }
    bool moreCompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) override {
        return m_ppmd.MoreCompress(in, out, params, log);
    }
    bool endCompress(DataBuffer& out, _zvIoParams& params, LogBase& log) override {
        return m_ppmd.EndCompress(out, params, log);
    }
    bool beginDecompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) override {
        return m_ppmd.BeginDecompress(in, out, params, log);
    }
    bool moreDecompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) override {
        return m_ppmd.MoreDecompress(in, out, params, log);
    }
    bool endDecompress(LogBase& log) override { return m_ppmd.EndDecompress(log); }

  private:
    // Unlike the static functions used above, whole-data calls here go through the same object as
    // a run in pieces, so don't put one between Begin and End without checking the driver.
    PpmdDriver m_ppmd;
};
#endif

}  // namespace

// The caller owns the codec. Null comes back when memory runs out, which isn't logged here, or for
// PPMd on Windows, which is; so check the result before use.
Codec* Codec::create(int algorithm, LogBase& log) {
    switch (algorithm) {
        case ZelvaneCompress::kNone:
            return new (std::nothrow) NoCodec;
        case ZelvaneCompress::kDeflate:
            return new (std::nothrow) DeflateCodec;
        case ZelvaneCompress::kZlib:
            return new (std::nothrow) ZlibCodec;
        case ZelvaneCompress::kGzip:
            return new (std::nothrow) GzipCodec;
        case ZelvaneCompress::kBzip2:
            return new (std::nothrow) Bzip2Codec;
        case ZelvaneCompress::kLzw:
            return new (std::nothrow) LzwCodec;
        // Every value without a case of its own ends up here, so a new algorithm needs its case
        // above or it would be treated as PPMd.
        default:
#ifdef _WIN32
            log.LogError("PPMD compression not available in 64-bit for this OS.");
            return nullptr;
#else
            (void)log;
            return new (std::nothrow) PpmdCodec;
#endif
    }
}
