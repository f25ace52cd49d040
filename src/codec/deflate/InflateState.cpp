#include "codec/deflate/InflateState.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogContextExitor.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/_zvDataSource.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/_zvOutput.h"
#include "core/streams/Adler32.h"

static constexpr unsigned int kChunk = 32768;
static constexpr unsigned int kRoom = 65536;    // decoded before the window has to move
static constexpr unsigned int kMinRoom = 256;   // below that it isn't worth while
static constexpr unsigned int kSlice = 262144;  // decoded in memory before the application is asked again

static bool stopRequested(_zvIoParams& params, LogBase& log) {
    if (params.m_progressMonitor) params.m_progressMonitor->abortCheck(log);
    if (!params.iop_wasAborted(log)) return false;
    log.LogError("Inflate aborted by application.");
    return true;
}

void InflateState::setInput(const void* input, unsigned int n) {
    m_decoder.run.in = static_cast<const unsigned char*>(input);
    m_decoder.run.inEnd = m_decoder.run.in + n;
}

void InflateState::finishPiece(InflateDecoder::Result result, unsigned int& bytesLeft) {
    m_finished = result == InflateDecoder::kEnded;
    if (m_finished) bytesLeft = m_decoder.bytesLeft();
}

void InflateState::account(const unsigned char* data, unsigned int n) {
    m_size += n;
    if (m_checksum == kAdler32) m_adler = Adler32::update_adler32(m_adler, data, n);
    if (m_checksum == kCrc32) m_crc.moreData(data, n);
}

bool InflateState::reportDamage(LogBase& log) {
    m_damaged = true;
    if (m_decoder.damage() == InflateDecoder::kBadHeader) log.LogHex("zlib_header", m_decoder.zlibHeader());
    log.LogDataLong("decodeErrNum", m_decoder.damage());
    log.LogError("inflate decode error.");
    log.LogData("cause", "The compressed data are damaged, or in another format.");
    return false;
}

bool InflateState::isWithinLimit(LogBase& log) const {
    return m_size <= m_maxOutput || failWith(log, "The decompressed data exceed the size limit.");
}

// ---- To an output ----

// Straight into the output where it keeps its bytes in memory, which then are the window, too.
bool InflateState::makeRoom(unsigned int inputSize, _zvOutput& output, LogBase& log) {
    if (!m_inPlace) return makeRoomInWindow();
    const unsigned int least = m_decoder.overrun() + kMinRoom;
    unsigned int room;
    unsigned char* const place = output.roomInPlace(least, least + std::min(inputSize, kRoom / 4) * 4, room, log);
    if (!place) {
        m_inPlace = false;
        return m_size == 0 && makeRoomInWindow();
    }
    m_decoder.run.outStart = place - std::min<uint64_t>(m_size, m_decoder.windowSize());
    m_decoder.run.outEnd = place + std::min(room - m_decoder.overrun(), kRoom);
    m_flushed = m_decoder.run.out = place;
    return true;
}

bool InflateState::makeRoomInWindow() {
    const unsigned int window = m_decoder.windowSize(), size = window + kRoom;
    if (!m_block) {
        m_block = new (std::nothrow) unsigned char[size + m_decoder.overrun()];
        if (!m_block) return false;
        m_flushed = m_decoder.run.out = m_block;
        m_decoder.run.outStart = m_block;
        m_decoder.run.outEnd = m_block + size;
    } else if (m_decoder.run.out >= m_decoder.run.outEnd) {
        memmove(m_block, m_decoder.run.out - window, window);
        m_flushed = m_decoder.run.out = m_block + window;
    }
    return true;
}

bool InflateState::flush(_zvOutput& output, _zvIoParams& params, LogBase& log) {
    const auto n = static_cast<unsigned int>(m_decoder.run.out - m_flushed);
    account(m_flushed, n);
    const bool ok = output.writeUBytes(m_flushed, n, params, log);
    m_flushed = m_decoder.run.out;
    return ok;
}

bool InflateState::decodePiece(const void* input, unsigned int n, unsigned int& bytesLeft, _zvOutput& output,
                               _zvIoParams& params, LogBase& log) {
    bytesLeft = 0;
    setInput(input, n);
    for (;;) {
        if (!makeRoom(n, output, log)) return false;
        const InflateDecoder::Result result = m_decoder.decode();
        const bool written = flush(output, params, log);
        if (!written) return failWith(log, "Failed to flush to output.");
        if (result == InflateDecoder::kDamaged) return reportDamage(log);
        if (!isWithinLimit(log)) return false;
        if (result != InflateDecoder::kNeedsRoom) {
            finishPiece(result, bytesLeft);
            return true;
        }
    }
}

bool InflateState::inflateBlock(const void* input, unsigned int n, unsigned int& bytesLeft, _zvOutput& output,
                                _zvIoParams& params, LogBase& log) {
    m_inPlace = false;  // the next piece may be for another output
    return decodePiece(input, n, bytesLeft, output, params, log);
}

bool InflateState::inflateSource(_zvDataSource& source, _zvOutput& output, _zvIoParams& params, unsigned int timeoutMs,
                                 LogBase& log) {
    LogContextExitor context(log, "inflateSource");
    std::unique_ptr<char[]> chunk(new (std::nothrow) char[kChunk]);
    if (!chunk) return false;

    output.rtPerfMonBegin(params.m_progressMonitor, log);
    m_inPlace = m_size == 0;
    const unsigned int most = source.m_consumeProgress ? kChunk : kSlice;  // who counts input wants to hear often
    bool ok = true;
    while (ok && !m_finished && !source.endOfStream()) {
        const char* data;
        unsigned int n = 0;
        unsigned int bytesLeft = 0;
        if (!source.takeSource(chunk.get(), kChunk, most, data, n, params, timeoutMs, log)) {
            log.LogError("Data source read failed.");
            ok = false;
        } else if (n && !decodePiece(data, n, bytesLeft, output, params, log)) {
            log.LogError("inflateBlock failed.");
            ok = false;
        } else if (bytesLeft) {
            source.fseekRelative64(-static_cast<long long>(bytesLeft), log);
        } else if (!m_finished) {
            ok = !stopRequested(params, log);
        }
    }
    output.rtPerfMonEnd(params.m_progressMonitor, log);
    return ok;
}

// ---- Straight into a buffer ----

// Room for the next slice. Data rarely grow to more than four times their size.
bool InflateState::reserve(DataBuffer& output, unsigned int inputSize, LogBase& log) {
    constexpr unsigned int kMaxGuess = 256 << 20;
    const unsigned int needed = m_decoder.overrun() + kMinRoom;
    if (output.getBufSize() - output.getSize() >= needed) return true;
    const bool first = m_decoder.run.out == nullptr;
    const unsigned int guess = first ? std::min(inputSize, kMaxGuess) * 4 : kSlice;
    return output.getAppendPtr(guess + needed) || output.getAppendPtr(needed) ||
           failWith(log, "Failed to allocate memory for the decompressed data.");
}

bool InflateState::inflateMemory(const void* input, unsigned int n, unsigned int& bytesLeft, DataBuffer& output,
                                 _zvIoParams& params, LogBase& log) {
    bytesLeft = 0;
    setInput(input, n);
    const unsigned int start = output.getSize();
    InflateRun& run = m_decoder.run;
    for (;;) {
        if (!reserve(output, n, log)) return false;
        const unsigned int room = output.getBufSize() - output.getSize() - m_decoder.overrun();
        run.outStart = output.getData2() + start;
        run.out = output.getData2() + output.getSize();
        run.outEnd = run.out + std::min(room, kSlice);

        const InflateDecoder::Result result = m_decoder.decode();
        const unsigned char* decoded = output.getData2() + output.getSize();
        const auto size = static_cast<unsigned int>(run.out - decoded);
        account(decoded, size);
        output.addToSize(size);
        if (result == InflateDecoder::kDamaged) return reportDamage(log);
        if (!isWithinLimit(log)) return false;
        if (result != InflateDecoder::kNeedsRoom) {
            finishPiece(result, bytesLeft);
            return true;
        }
        if (stopRequested(params, log)) return false;
    }
}
