/*
 * Compresses and decompresses bzip2 data through libbz2, in pieces or whole, between memory, files
 * and streams. The Begin, More and End methods share one Bzip2Stream: start prepares it, run fills
 * its input buffer from the source, and compressPiece or decompressPiece pass that through the
 * library and write what comes out. Begin must come first and End last; m_kind tells which kind of
 * run is open, and a failure within run closes it. Decompression goes on across streams that
 * follow one another directly, and m_ended stops it at bytes that begin no further stream. The
 * methods for whole data use a codec of their own for each call.
 */
#include "codec/ZelvaneBzip2.h"

#include <bzlib.h>

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <new>

#include "codec/BufferToBuffer.h"
#include "codec/FileToFile.h"
#include "codec/KnownFormat.h"
#include "core/log/LogNull.h"

// The block size also appears as the digit behind "BZh", so these streams begin with "BZh3".
static constexpr int kBlockSize = 3;  // of 100,000 bytes each
static constexpr int kWorkFactor = 30;
static constexpr unsigned int kPiece = 20000;

// "BZh", a digit, and the number that begins either a block or the end of a stream.
static constexpr unsigned int kStartBytes = 10;

// The library's state points back to lib, so the object mustn't be moved or copied during a run.
// When decompressing, lib holds library memory only while `between` is false.
struct Bzip2Stream {
    bz_stream lib;
    bool between;            // a stream has ended, and the next bytes tell whether another one follows
    unsigned int startHeld;  // how many of them are known
    char start[kStartBytes + 1];
    char input[kPiece];
    char output[kPiece];
};

// Answers for a beginning of any length up to kStartBytes: true means that nothing speaks against
// a stream so far. "BZ" and "BZh9" pass, "BZh0" doesn't. With four bytes, rest is 0 and memcmp
// finds equality.
static bool beginsStream(const char* bytes, unsigned int n) {
    static const char kBlockMagic[] = "\x31\x41\x59\x26\x53\x59", kEndMagic[] = "\x17\x72\x45\x38\x50\x90";
    constexpr unsigned int kBeforeMagic = 4;
    if (memcmp(bytes, "BZh", std::min(n, 3u)) != 0) return false;
    if (n < kBeforeMagic) return true;
    if (bytes[3] < '1' || bytes[3] > '9') return false;
    const unsigned int rest = n - kBeforeMagic;
    return !memcmp(bytes + kBeforeMagic, kBlockMagic, rest) || !memcmp(bytes + kBeforeMagic, kEndMagic, rest);
}

// ---- One run over a stream ----

ZelvaneBzip2::~ZelvaneBzip2() {
    release();
    delete m_stream;
}

// Between two streams, decompressPiece has already ended the library's part, so it isn't ended
// again here. The buffers stay for the next run, and m_ended keeps its value.
void ZelvaneBzip2::release() {
    if (m_kind == kCompressing) BZ2_bzCompressEnd(&m_stream->lib);
    if (m_kind == kDecompressing && !m_stream->between) BZ2_bzDecompressEnd(&m_stream->lib);
    m_kind = kNone;
}

bool ZelvaneBzip2::start(Kind kind, LogBase& log) {
    release();
    m_ended = false;
    if (!m_stream) m_stream = new (std::nothrow) Bzip2Stream;
    if (!m_stream) return failWith(log, "Failed to allocate buffers for bzip2.");
    bz_stream& lib = m_stream->lib;
    // The object comes from new without being initialized, or holds an earlier run. Null
    // allocation functions make the library use malloc and free.
    memset(&lib, 0, sizeof lib);
    m_stream->between = false;
    const int code =
        kind == kCompressing ? BZ2_bzCompressInit(&lib, kBlockSize, 0, kWorkFactor) : BZ2_bzDecompressInit(&lib, 0, 0);
    if (code != BZ_OK) {
        log.LogError("Bzip2 initialization failed");
        log.LogDataLong("errorCode", code);
        return false;
    }
    // Set only after the library has accepted the stream, so that release never ends one that
    // wasn't begun.
    m_kind = kind;
    return true;
}

// Feeds the source to the library in pieces of up to kPiece bytes. Each piece is used up before
// the next one overwrites the buffer, except when m_ended is set, and then nothing more is read.
bool ZelvaneBzip2::run(Kind kind, _zvDataSource& source, _zvOutput& output, LogBase& log, ProgressMonitor* monitor) {
    while (!m_ended && !source.endOfStream()) {
        unsigned int got = 0;
        if (!source.readSourcePM(m_stream->input, kPiece, got, monitor, log)) {
            log.LogError("Failed to read next chunk from data source");
            // Closing the run here makes a later call with more data, or the End call, report a
            // missing stream instead of going on with a broken one.
            release();
            return false;
        }
        // A source may bring nothing without having ended, so it is asked again.
        if (got == 0) continue;
        m_stream->lib.next_in = m_stream->input;
        m_stream->lib.avail_in = got;
        const bool ok =
            kind == kCompressing ? compressPiece(BZ_RUN, output, log, monitor) : decompressPiece(output, log, monitor);
        if (!ok) {
            release();
            return false;
        }
    }
    return true;
}

bool ZelvaneBzip2::writeProduced(_zvOutput& output, const char* failure, LogBase& log, ProgressMonitor* monitor) {
    // Right only because the callers set avail_out to kPiece before each library call. It can be
    // 0, since the compressor holds data back until a block is full.
    const unsigned int n = kPiece - m_stream->lib.avail_out;
    if (output.writeBytesPM(m_stream->output, n, monitor, log)) return true;
    log.LogError(failure);
    log.LogDataUint32("numBytes", n);
    return false;
}

// Uses up the input, or ends the stream.
bool ZelvaneBzip2::compressPiece(int action, _zvOutput& output, LogBase& log, ProgressMonitor* monitor) {
    bz_stream& lib = m_stream->lib;
    // Noted for the log, because the library counts avail_in down.
    const unsigned int inSize = lib.avail_in;
    int code = BZ_RUN_OK;
    // With BZ_RUN the loop ends when the input is used up. With BZ_FINISH there is no new input,
    // and BZ_FINISH_OK means that the output buffer was too small for the rest, so it goes on
    // until BZ_STREAM_END.
    while (action == BZ_FINISH ? code != BZ_STREAM_END : lib.avail_in > 0) {
        lib.next_out = m_stream->output;
        lib.avail_out = kPiece;
        code = BZ2_bzCompress(&lib, action);
        if (code != BZ_RUN_OK && code != BZ_FINISH_OK && code != BZ_STREAM_END) {
            log.LogDataLong("BzipErrorCode", code);
            log.LogError("Failed to Bzip2 compress data");
            log.LogDataUint32("inSize", inSize);
            return false;
        }
        if (!writeProduced(output, "Failed to send Bzip2 compressed bytes to output", log, monitor)) return false;
    }
    return true;
}

// Behind a stream: takes bytes from the input until they are known to begin another one, or not to.
bool ZelvaneBzip2::joinNextStream(LogBase& log) {
    Bzip2Stream& s = *m_stream;
    while (s.lib.avail_in > 0 && s.startHeld < kStartBytes) {
        // The bytes are copied because a start can be spread over pieces: if one ends in "BZ",
        // startHeld stays 2 and the next piece goes on at "h".
        s.start[s.startHeld++] = *s.lib.next_in++;
        --s.lib.avail_in;
        if (beginsStream(s.start, s.startHeld)) continue;
        m_ended = true;
        return true;
    }
    if (s.startHeld < kStartBytes) return true;

    // The input position is put aside while the library is fed the collected start, and restored
    // afterwards so that decoding goes on right behind it.
    char* const rest = s.lib.next_in;
    const unsigned int restSize = s.lib.avail_in;
    memset(&s.lib, 0, sizeof s.lib);
    if (BZ2_bzDecompressInit(&s.lib, 0, 0) != BZ_OK) return false;
    // Cleared only after the initialization has succeeded; were it cleared sooner, release would
    // end a stream that doesn't exist.
    s.between = false;
    s.lib.next_in = s.start;
    s.lib.avail_in = kStartBytes;
    s.lib.next_out = s.output;
    s.lib.avail_out = kPiece;
    // These ten bytes reach no further than the number that begins a block or the end, so they
    // yield no output and there is nothing to write.
    const int code = BZ2_bzDecompress(&s.lib);
    s.lib.next_in = rest;
    s.lib.avail_in = restSize;
    if (code == BZ_OK) return true;
    log.LogDataLong("BzipErrorCode", code);
    return false;
}

// The library has refused the very first bytes. They may have come in an earlier piece.
void ZelvaneBzip2::reportForeignData(LogBase& log) const {
    const bz_stream& lib = m_stream->lib;
    const auto used = static_cast<unsigned int>(lib.next_in - m_stream->input);
    // total_in_lo32 counts from the start of the stream, `used` from the start of this piece. Only
    // if they agree does the buffer still hold the first bytes of the data. If "BZ" came earlier
    // and one byte was taken now, they are 3 and 1, and the buffer isn't examined.
    if (used != lib.total_in_lo32 || !logKnownFormat(m_stream->input, used + lib.avail_in, log))
        log.LogData("cause", "The data don't begin like a bzip2 file.");
}

// Uses up the input; m_ended tells when the rest of it is no bzip2 data.
bool ZelvaneBzip2::decompressPiece(_zvOutput& output, LogBase& log, ProgressMonitor* monitor) {
    Bzip2Stream& s = *m_stream;
    s.lib.avail_out = 0;
    // A full output buffer means that the library may hold more decoded bytes, even with no input
    // left. If the last input byte yields 50,000 bytes, the calls bring 20,000, 20,000 and 10,000,
    // and the space left over in the third ends the loop.
    while (!m_ended && (s.lib.avail_in > 0 || (!s.between && s.lib.avail_out == 0))) {
        if (s.between) {
            if (!joinNextStream(log)) return false;
            continue;
        }
        s.lib.next_out = s.output;
        s.lib.avail_out = kPiece;
        const int code = BZ2_bzDecompress(&s.lib);
        if (code != BZ_OK && code != BZ_STREAM_END) {
            log.LogDataLong("BzipErrorCode", code);
            log.LogError("Failed to Bzip2 decompress data");
            if (code == BZ_DATA_ERROR) log.LogData("cause", "The bzip2 data are damaged.");
            if (code == BZ_DATA_ERROR_MAGIC) reportForeignData(log);
            return false;
        }
        // Written before the code is looked at, because the last bytes of a stream can come
        // together with BZ_STREAM_END.
        if (!writeProduced(output, "Failed to send Bzip2 decompressed bytes to output", log, monitor)) return false;
        if (code != BZ_STREAM_END) continue;
        // This frees the library's state but leaves next_in and avail_in alone, so joinNextStream
        // goes on with the bytes behind the stream.
        BZ2_bzDecompressEnd(&s.lib);
        s.between = true;
        s.startHeld = 0;
    }
    return true;
}

// ---- In pieces ----

bool ZelvaneBzip2::BeginCompressStream(_zvDataSource& source, _zvOutput& output, LogBase& log,
                                       ProgressMonitor* monitor) {
    return start(kCompressing, log) && run(kCompressing, source, output, log, monitor);
}

bool ZelvaneBzip2::MoreCompressStream(_zvDataSource& source, _zvOutput& output, LogBase& log,
                                      ProgressMonitor* monitor) {
    // Without data there is nothing to do, so this succeeds even if no stream was begun.
    if (source.endOfStream()) return true;
    if (m_kind == kCompressing) return run(kCompressing, source, output, log, monitor);
    return failWith(log, "Bzip2 compression stream not initialized.");
}

bool ZelvaneBzip2::EndCompressStream(_zvOutput& output, LogBase& log, ProgressMonitor* monitor) {
    if (m_kind != kCompressing) return failWith(log, "Bzip2 compression stream not initialized.");
    // Writes what the library has held back. Without any input before, that is a complete bzip2
    // stream of no data. The run is closed either way, so a second call fails.
    const bool ok = compressPiece(BZ_FINISH, output, log, monitor);
    release();
    return ok;
}

bool ZelvaneBzip2::BeginDecompressStream(_zvDataSource& source, _zvOutput& output, LogBase& log,
                                         ProgressMonitor* monitor) {
    return start(kDecompressing, log) && run(kDecompressing, source, output, log, monitor);
}

bool ZelvaneBzip2::MoreDecompressStream(_zvDataSource& source, _zvOutput& output, LogBase& log,
                                        ProgressMonitor* monitor) {
    // Data behind the end are accepted and ignored, so a caller can pass on all its pieces without
    // asking whether the stream has ended.
    if (m_ended || source.endOfStream()) return true;
    if (m_kind == kDecompressing) return run(kDecompressing, source, output, log, monitor);
    return failWith(log, "Bzip2 decompression stream not initialized.");
}

// All that could be decoded has been written already.
bool ZelvaneBzip2::EndDecompressStream(LogBase& log) {
    if (m_ended) return true;
    if (m_kind != kDecompressing) return failWith(log, "Bzip2 decompression stream not initialized.");
    constexpr unsigned int kTelling = 3;  // "BZh" behind a stream is no chance
    const bz_stream& lib = m_stream->lib;
    // Fewer than three bytes of a possible next start count as bytes that don't belong to the
    // data. Within a stream only an untouched one passes; one that joinNextStream began has
    // already taken its ten bytes. Since the answer is kept in m_ended, asking again after a
    // success gives the same result.
    if (m_stream->between)
        m_ended = m_stream->startHeld < kTelling;
    else
        m_ended = lib.total_in_lo32 == 0 && lib.total_in_hi32 == 0;  // nothing came at all
    if (!m_ended) log.LogError("The bzip2 data end early.");
    return m_ended;
}

bool ZelvaneBzip2::BeginCompress(const void* data, unsigned int n, DataBuffer& out, LogBase& log,
                                 ProgressMonitor* monitor) {
    // The ends need to last only for this call: run copies the source into its own buffer and
    // reads it to the end, so nothing refers to the caller's memory afterwards.
    BufferToBuffer ends(data, n, out);
    return BeginCompressStream(ends.m_source, ends.m_output, log, monitor);
}

bool ZelvaneBzip2::MoreCompress(const void* data, unsigned int n, DataBuffer& out, LogBase& log,
                                ProgressMonitor* monitor) {
    BufferToBuffer ends(data, n, out);
    return MoreCompressStream(ends.m_source, ends.m_output, log, monitor);
}

bool ZelvaneBzip2::BeginCompress(const DataBuffer& in, DataBuffer& out, LogBase& log, ProgressMonitor* monitor) {
    return BeginCompress(in.getData2(), in.getSize(), out, log, monitor);
}

bool ZelvaneBzip2::MoreCompress(const DataBuffer& in, DataBuffer& out, LogBase& log, ProgressMonitor* monitor) {
    return MoreCompress(in.getData2(), in.getSize(), out, log, monitor);
}

bool ZelvaneBzip2::EndCompress(DataBuffer& out, LogBase& log, ProgressMonitor* monitor) {
    OutputDataBuffer output(&out);
    return EndCompressStream(output, log, monitor);
}

bool ZelvaneBzip2::BeginDecompress(const DataBuffer& in, DataBuffer& out, LogBase& log, ProgressMonitor* monitor) {
    BufferToBuffer ends(in, out);
    return BeginDecompressStream(ends.m_source, ends.m_output, log, monitor);
}

bool ZelvaneBzip2::MoreDecompress(const DataBuffer& in, DataBuffer& out, LogBase& log, ProgressMonitor* monitor) {
    BufferToBuffer ends(in, out);
    return MoreDecompressStream(ends.m_source, ends.m_output, log, monitor);
}

bool ZelvaneBzip2::EndDecompress(LogBase& log) { return EndDecompressStream(log); }

// ---- Whole streams ----

bool ZelvaneBzip2::CompressStream(_zvDataSource& source, _zvOutput& output, LogBase& log, ProgressMonitor* monitor) {
    // If a step fails, the destructor releases what the library still holds.
    ZelvaneBzip2 codec;
    return codec.BeginCompressStream(source, output, log, monitor) && codec.EndCompressStream(output, log, monitor);
}

bool ZelvaneBzip2::DecompressStream(_zvDataSource& source, _zvOutput& output, LogBase& log, ProgressMonitor* monitor) {
    // An empty source gives an empty output and is no failure.
    if (source.endOfStream()) return true;
    ZelvaneBzip2 codec;
    return codec.BeginDecompressStream(source, output, log, monitor) && codec.EndDecompressStream(log);
}

bool ZelvaneBzip2::bzipNoHeader(const DataBuffer& in, DataBuffer& out, LogBase& log, ProgressMonitor* monitor) {
    BufferToBuffer ends(in, out);
    return CompressStream(ends.m_source, ends.m_output, log, monitor);
}

bool ZelvaneBzip2::unBzipNoHeader(const DataBuffer& in, DataBuffer& out, LogBase& log, ProgressMonitor* monitor) {
    BufferToBuffer ends(in, out);
    return DecompressStream(ends.m_source, ends.m_output, log, monitor);
}

bool ZelvaneBzip2::CompressFileNoHeader(const char* inPath, const char* outPath, LogBase& log,
                                        ProgressMonitor* monitor) {
    // The stream is processed before close runs, since its result is the argument. That way close
    // learns whether the output is worth keeping. If open fails, neither happens.
    FileToFile files;
    return files.open(inPath, outPath, monitor, log) &&
           files.close(CompressStream(files.m_source, files.m_output, log, monitor), log);
}

bool ZelvaneBzip2::DecompressFileNoHeader(const char* inPath, const char* outPath, LogBase& log,
                                          ProgressMonitor* monitor) {
    FileToFile files;
    return files.open(inPath, outPath, monitor, log) &&
           files.close(DecompressStream(files.m_source, files.m_output, log, monitor), log);
}

// ---- Behind a header ----

static constexpr unsigned int kHeaderMagic = 0xB394A7E1;
// The magic number and the length of the uncompressed data, each with 32 bits, low byte first.
static constexpr unsigned int kHeaderSize = 8;

namespace {

// Takes no more than the header announced.
class AnnouncedOutput : public OutputDataBuffer {
  public:
    AnnouncedOutput(DataBuffer& target, unsigned int announced) : OutputDataBuffer(&target), m_rest(announced) {}
    bool _writeBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) override {
        // A write that goes too far is refused as a whole, which makes the decoder stop. With
        // 30,000 bytes announced, 20,000 pass and leave 10,000; 12,000 more are refused. The
        // output can't outgrow the header's number, however far the data would expand.
        if (n > m_rest) return false;
        m_rest -= n;
        return OutputDataBuffer::_writeBytes(data, n, params, log);
    }

  private:
    unsigned int m_rest;
};

}  // namespace

// Empties the output. If it is the input as well, the bytes go to `aside`.
static const DataBuffer& clearBeside(const DataBuffer& in, DataBuffer& out, DataBuffer& aside) {
    if (&in != &out) {
        out.clear();
        return in;
    }
    // From here on `in` is the emptied buffer, so callers must read through the returned
    // reference, which is valid as long as `aside` is.
    aside.swapData(out);
    out.m_secure = aside.m_secure;
    return aside;
}

bool ZelvaneBzip2::bzipWithHeader(const DataBuffer& in, DataBuffer& out) {
    LogNull log;
    DataBuffer aside;
    const DataBuffer& data = clearBeside(in, out, aside);
    // Empty data get a header with length 0 and no bzip2 stream behind it.
    const bool ok = out.appendUint32_le(kHeaderMagic) && out.appendUint32_le(data.getSize()) &&
                    (data.empty() || bzipNoHeader(data, out, log, nullptr));
    if (!ok) out.clear();
    return ok;
}

bool ZelvaneBzip2::unBzipWithHeader(const DataBuffer& in, DataBuffer& out, LogBase& log) {
    unsigned int at = 0, magic = 0, length = 0;
    if (in.getSize() >= kHeaderSize) {
        in.parseUint32(at, true, magic);
        in.parseUint32(at, true, length);
        // Refused before anything is cleared, so the output keeps what it had.
        if (magic != kHeaderMagic) return false;
    }
    DataBuffer aside;
    const DataBuffer& data = clearBeside(in, out, aside);
    // bzipWithHeader writes no stream for this length. Past this line the length was read from a
    // header, so the input has at least kHeaderSize bytes and the subtraction below can't wrap
    // around.
    if (length == 0) return true;

    _zvMemoryDataSource source;
    source.initializeMemSource(reinterpret_cast<const char*>(data.getData2()) + kHeaderSize,
                               data.getSize() - kHeaderSize);
    AnnouncedOutput output(out, length);
    ZelvaneBzip2 codec;
    // EndDecompressStream would also accept a source without a single byte. Here the header has
    // announced data, so a stream must really have come to its end.
    const bool whole =
        codec.BeginDecompressStream(source, output, log, nullptr) && (codec.m_ended || codec.m_stream->between);
    if (!whole) out.clear();
    return whole;
}
