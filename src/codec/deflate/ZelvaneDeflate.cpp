#include "codec/deflate/ZelvaneDeflate.h"

#include <algorithm>
#include <memory>
#include <new>
#include <utility>

#include "codec/deflate/InflateState.h"
#include "codec/deflate/ZeeStream.h"
#include "codec/FileToFile.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/OutputDataBuffer.h"
#include "core/strings/StringBuffer.h"
#include "crypto/ByteOrder.h"

static const unsigned char kZlibHeader[] = {0x78, 0x9C};

ZelvaneDeflate::~ZelvaneDeflate() {
    delete m_compressor;
    delete[] m_pieces;
    delete m_decoder;
}

ZelvaneDeflate* ZelvaneDeflate::createZelvaneDeflate() { return new (std::nothrow) ZelvaneDeflate; }

// ---- Whole streams ----

static bool writeAdler(unsigned int adler, _zvOutput& output, _zvIoParams& params, LogBase& log) {
    unsigned char trailer[4];
    storeBe32(trailer, adler);
    return output.writeUBytes(trailer, sizeof trailer, params, log) || failWith(log, "Failed to write adler checksum.");
}

bool ZelvaneDeflate::deflateFromSource(bool zlib, _zvDataSource& source, _zvOutput& output, int level,
                                       _zvIoParams& params, LogBase& log) {
    return ZelvaneDeflate().deflateNext(zlib, source, output, level, params, log);
}

bool ZelvaneDeflate::deflateNext(bool zlib, _zvDataSource& source, _zvOutput& output, int level, _zvIoParams& params,
                                 LogBase& log) {
    constexpr unsigned int kPiece = 32768;
    constexpr unsigned int kReadTimeoutMs = 30000;
    LogContextExitor context(log, "deflateFromSource", log.m_verboseLogging);
    if (!m_compressor) m_compressor = new (std::nothrow) ZeeStream;
    if (!m_compressor || !m_compressor->initialize(level, zlib)) return false;
    if (!m_pieces) m_pieces = new (std::nothrow) unsigned char[2 * kPiece];
    if (!m_pieces) return failWith(log, "Failed to allocated deflate buffer");
    ZeeStream& core = *m_compressor;
    char* const input = reinterpret_cast<char*>(m_pieces);
    unsigned char* const packed = m_pieces + kPiece;

    if (zlib && !output.writeUBytes(kZlibHeader, sizeof kZlibHeader, params, log)) return false;
    bool first = true;
    bool atEnd = false;
    while (!atEnd) {
        const char* data = nullptr;
        unsigned int n = 0;
        if (!source.endOfStream() && !source.takeSource(input, kPiece, kPiece, data, n, params, kReadTimeoutMs, log))
            return failWith(
                log, first ? "Failed to read 1st chunk for deflate" : "Failed to read Nth chunk for file deflate");
        first = false;
        atEnd = source.endOfStream();
        core.start(data, n, atEnd ? ZeeStream::kEnded : ZeeStream::kAsItComes);
        while (core.isPending()) {
            unsigned int produced = 0;
            if (!core.next(packed, kPiece, produced)) return false;
            if (!output.writeUBytes(packed, produced, params, log))
                return failWith(log, atEnd ? "Failed to write compressed data to output. (2)"
                                           : "Failed to write compressed data to output file.");
        }
        if (params.iop_wasAborted(log)) {
            log.LogInfo(atEnd ? "Deflate file aborted by application (2)" : "Deflate file aborted by application");
            return false;
        }
    }
    return !zlib || writeAdler(core.adler(), output, params, log);
}

// Appends everything that is pending, of which there are about as many bytes as expected.
static bool drain(ZeeStream& compressor, unsigned int expected, DataBuffer& output, const char* abortText, LogBase& log,
                  ProgressMonitor* monitor) {
    constexpr unsigned int kMinRoom = 256;
    constexpr unsigned int kMaxRoom = 60000;
    const unsigned int room = std::clamp(expected, kMinRoom, kMaxRoom);
    while (compressor.isPending()) {
        unsigned char* const to = output.getAppendPtr(room);
        if (!to) return failWith(log, "No deflate buffer.");
        unsigned int produced = 0;
        if (!compressor.next(to, room, produced)) return failWith(log, "Zlib compression stream error (2).");
        output.addToSize(produced);
        if (monitor ? monitor->abortCheck(log) : log.takeAbortRequest()) {
            log.LogInfo(abortText);
            return false;
        }
    }
    return true;
}

bool ZelvaneDeflate::deflateDb(bool zlib, const DataBuffer& input, DataBuffer& output, int level,
                               ProgressMonitor* monitor, LogBase& log) {
    if (&input == &output) {
        DataBuffer copy;
        return copy.append(input) && deflateDb(zlib, copy, output, level, monitor, log);
    }
    LogContextExitor context(log, "deflateFromSource");
    ZeeStream core;
    if (!core.initialize(level, zlib)) return false;
    if (zlib && !output.append(kZlibHeader, sizeof kZlibHeader)) return false;
    core.start(input.getData2(), input.getSize(), ZeeStream::kEnded);
    return drain(core, input.getSize() / 2, output, "Deflate file aborted by application", log, monitor) &&
           (!zlib || output.appendUint32_be(core.adler()));
}

bool ZelvaneDeflate::deflateFile(bool zlib, const char* inPath, const char* outPath, int level,
                                 ProgressMonitor* monitor, LogBase& log) {
    LogContextExitor context(log, "deflateFile");
    FileToFile files;
    _zvIoParams params(monitor);
    return files.open(inPath, outPath, monitor, log) &&
           files.close(deflateFromSource(zlib, files.m_source, files.m_output, level, params, log), log);
}

static InflateDecoder::Format formatOf(bool zlib, bool deflate64) {
    if (zlib) return InflateDecoder::kZlib;
    return deflate64 ? InflateDecoder::kDeflate64 : InflateDecoder::kRaw;
}

// Raw data have nothing that tells how much is missing, and some peers never end them.
static bool concludeRaw(const InflateState& decoder, LogBase& log) {
    if (decoder.isCutOff()) log.LogData("warning", "The compressed data are cut off, and so is the result.");
    return true;
}

// How an inflate of a whole stream ends.
static bool concludeInflate(bool ok, const InflateState& decoder, LogBase& log) {
    if (!ok) return failWith(log, "Inflate from source failed.");
    if (decoder.m_checksum != InflateState::kAdler32) return concludeRaw(decoder, log);
    return decoder.isAdlerRight() ||
           failWith(log, decoder.isFinished() ? "Computed and received Adler checksums do NOT match."
                                              : "The zlib data end early.");
}

bool ZelvaneDeflate::inflateFromSource(InflateState& decoder, _zvDataSource& source, _zvOutput& output,
                                       _zvIoParams& params, unsigned int timeoutMs, LogBase& log) {
    LogContextExitor context(log, "inflateFromSource");
    return concludeInflate(decoder.inflateSource(source, output, params, timeoutMs, log), decoder, log);
}

bool ZelvaneDeflate::inflateFromSource(bool zlib, _zvDataSource& source, _zvOutput& output, bool deflate64,
                                       _zvIoParams& params, unsigned int timeoutMs, LogBase& log) {
    InflateState decoder(formatOf(zlib, deflate64));
    if (zlib) decoder.m_checksum = InflateState::kAdler32;
    return inflateFromSource(decoder, source, output, params, timeoutMs, log);
}

bool ZelvaneDeflate::inflateFromSourcePM(bool zlib, _zvDataSource& source, _zvOutput& output, bool deflate64,
                                         ProgressMonitor* monitor, LogBase& log) {
    _zvIoParams params(monitor);
    return inflateFromSource(zlib, source, output, deflate64, params, 0, log);
}

bool ZelvaneDeflate::inflateMemory(InflateState& decoder, const void* data, unsigned int n, unsigned int& bytesLeft,
                                   DataBuffer& output, _zvIoParams& params, LogBase& log) {
    LogContextExitor context(log, "inflateFromSource");
    return concludeInflate(decoder.inflateMemory(data, n, bytesLeft, output, params, log), decoder, log);
}

bool ZelvaneDeflate::inflateMemory(bool zlib, const void* data, unsigned int n, unsigned int& bytesLeft,
                                   DataBuffer& output, bool deflate64, _zvIoParams& params, LogBase& log) {
    if (data && data == output.getData2()) {
        DataBuffer copy;
        return copy.append(data, n) &&
               inflateMemory(zlib, copy.getData2(), n, bytesLeft, output, deflate64, params, log);
    }
    InflateState decoder(formatOf(zlib, deflate64));
    if (zlib) decoder.m_checksum = InflateState::kAdler32;
    return inflateMemory(decoder, data, n, bytesLeft, output, params, log);
}

bool ZelvaneDeflate::inflateDb(bool zlib, const DataBuffer& input, DataBuffer& output, bool deflate64,
                               _zvIoParams& params, LogBase& log) {
    unsigned int bytesLeft;
    return inflateMemory(zlib, input.getData2(), input.getSize(), bytesLeft, output, deflate64, params, log);
}

bool ZelvaneDeflate::inflateDbPM(bool zlib, const DataBuffer& input, DataBuffer& output, bool deflate64,
                                 ProgressMonitor* monitor, LogBase& log) {
    _zvIoParams params(monitor);
    return inflateDb(zlib, input, output, deflate64, params, log);
}

bool ZelvaneDeflate::inflateFile(bool zlib, const char* inPath, const char* outPath, bool deflate64,
                                 ProgressMonitor* monitor, LogBase& log) {
    FileToFile files;
    return files.open(inPath, outPath, monitor, log) &&
           files.close(inflateFromSourcePM(zlib, files.m_source, files.m_output, deflate64, monitor, log), log);
}

bool ZelvaneDeflate::createCodeBinary(const char* inPath, const char* outPath) {
    constexpr unsigned int kPerArray = 50001;
    constexpr unsigned int kPerLine = 81;
    LogNull log;
    DataBuffer content, packed;
    if (!content.loadFileUtf8(inPath, &log) || !deflateDb(false, content, packed, 6, nullptr, log)) return false;

    StringBuffer code;
    int arrays = 0;
    for (unsigned int i = 0; i < packed.getSize(); ++i) {
        const unsigned int column = i % kPerArray;
        if (column == 0) code.append_d("\tstatic unsigned char g_saPayload_%d[] = {", arrays++);
        code.append(static_cast<unsigned int>(packed.byteAt(i)));
        if (column + 1 == kPerArray || i + 1 == packed.getSize()) {
            code.append("\t };\n");
            continue;
        }
        code.appendChar(',');
        if ((column + 1) % kPerLine == 0) code.append("\n\t");
    }
    code.append_d("static int g_saCount = %d;\n", arrays);
    return code.saveToFileUtf8(outPath, &log);
}

// ---- Compression in pieces ----

static ZeeStream* newCompressor(int level, bool computeAdler) {
    auto* compressor = new (std::nothrow) ZeeStream;
    if (compressor && compressor->initialize(level, computeAdler)) return compressor;
    delete compressor;
    return nullptr;
}

static bool isStarted(const ZeeStream* compressor, LogBase& log) {
    if (!compressor) log.LogError("Deflate not initialized.");
    return compressor != nullptr;
}

bool ZelvaneDeflate::BeginCompress(const void* data, unsigned int n, DataBuffer& output, LogBase& log,
                                   ProgressMonitor* monitor) {
    delete m_compressor;
    m_compressor = newCompressor(m_level, false);
    if (!m_compressor) return false;
    m_compressor->start(data, n, ZeeStream::kAsItComes);
    return drain(*m_compressor, n / 2, output, "Deflate aborted by application (1)", log, monitor);
}

bool ZelvaneDeflate::BeginCompress(const DataBuffer& input, DataBuffer& output, LogBase& log,
                                   ProgressMonitor* monitor) {
    return BeginCompress(input.getData2(), input.getSize(), output, log, monitor);
}

bool ZelvaneDeflate::MoreCompress(const void* data, unsigned int n, DataBuffer& output, LogBase& log,
                                  ProgressMonitor* monitor) {
    if (n == 0) return true;
    if (!isStarted(m_compressor, log)) return false;
    m_compressor->start(data, n, ZeeStream::kAsItComes);
    return drain(*m_compressor, n / 2, output, "Deflate aborted by application (2)", log, monitor);
}

bool ZelvaneDeflate::MoreCompress(const DataBuffer& input, DataBuffer& output, LogBase& log, ProgressMonitor* monitor) {
    return MoreCompress(input.getData2(), input.getSize(), output, log, monitor);
}

bool ZelvaneDeflate::EndCompress(DataBuffer& output, LogBase& log, ProgressMonitor* monitor) {
    constexpr unsigned int kUsual = 8192;
    if (!isStarted(m_compressor, log)) return false;
    m_compressor->start(nullptr, 0, ZeeStream::kEnded);
    return drain(*m_compressor, kUsual, output, "Deflate aborted by application (3)", log, monitor);
}

bool ZelvaneDeflate::zlibStartCompress(DataBuffer& output) {
    delete m_compressor;
    m_compressor = newCompressor(m_level, true);
    return m_compressor && output.append(kZlibHeader, sizeof kZlibHeader);
}

bool ZelvaneDeflate::zlibMoreCompress(const DataBuffer& input, bool storedOnly, DataBuffer& output, LogBase& log,
                                      ProgressMonitor* monitor) {
    constexpr unsigned int kTooShortToGain = 63;
    constexpr int kStoredLevel = 0;
    constexpr int kFastLevel = 3;
    const unsigned int n = input.getSize();
    if (n == 0) return true;
    if (!isStarted(m_compressor, log)) return false;
    const bool stored = storedOnly || n <= kTooShortToGain;
    m_compressor->start(input.getData2(), n, ZeeStream::kDecodable, stored ? kStoredLevel : kFastLevel);
    return drain(*m_compressor, n + 64, output, "Deflate aborted by application (2)", log, monitor);
}

bool ZelvaneDeflate::endCompressZlib(DataBuffer& output, LogBase& log) {
    if (!isStarted(m_compressor, log)) return false;
    if (log.m_verboseLogging) {
        log.LogInfo("Adding adler checksum.");
        log.LogHex("adlerChecksum", m_compressor->adler());
    }
    return output.appendUint32_be(m_compressor->adler()) || failWith(log, "Failed to write adler checksum.");
}

// ---- Decompression in pieces ----

bool ZelvaneDeflate::beginDecompress2(bool zlib, const void* data, unsigned int n, DataBuffer& output, LogBase& log,
                                      ProgressMonitor* monitor) {
    delete m_decoder;
    m_decoder = new (std::nothrow) InflateState(formatOf(zlib, false));
    if (m_decoder && zlib) m_decoder->m_checksum = InflateState::kAdler32;
    return m_decoder && moreDecompress2(data, n, output, log, monitor);
}

bool ZelvaneDeflate::BeginDecompress(bool zlib, const DataBuffer& input, DataBuffer& output, LogBase& log,
                                     ProgressMonitor* monitor) {
    return beginDecompress2(zlib, input.getData2(), input.getSize(), output, log, monitor);
}

bool ZelvaneDeflate::moreDecompress2(const void* data, unsigned int n, DataBuffer& output, LogBase& log,
                                     ProgressMonitor* monitor) {
    if (n == 0) return true;
    if (!m_decoder) return failWith(log, "Inflator not initialized.");
    _zvIoParams params(monitor);
    OutputDataBuffer sink(&output);
    unsigned int bytesLeft;
    if (!m_decoder->inflateBlock(data, n, bytesLeft, sink, params, log)) return false;
    return !m_decoder->isFinished() || concludeInflate(true, *m_decoder, log);
}

bool ZelvaneDeflate::MoreDecompress(const DataBuffer& input, DataBuffer& output, LogBase& log,
                                    ProgressMonitor* monitor) {
    return moreDecompress2(input.getData2(), input.getSize(), output, log, monitor);
}

bool ZelvaneDeflate::awaitsInput() const { return m_decoder && !m_decoder->isFinished(); }

bool ZelvaneDeflate::EndDecompress(LogBase& log) {
    const std::unique_ptr<InflateState> decoder(std::exchange(m_decoder, nullptr));
    if (!decoder) return true;
    if (decoder->isFinished() || decoder->awaitsAdler() || decoder->isDamaged())
        return concludeInflate(!decoder->isDamaged(), *decoder, log);
    return concludeRaw(*decoder, log);
}
