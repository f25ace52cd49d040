/*
 * Codes PPMd data either as whole streams or in pieces, through one model and one pair of range
 * coders. start() resets them and records the direction in m_run; encode() and decode() then carry
 * that state from call to call. m_run falls back to kNone at the end of a stream or on failure,
 * which makes later pieces that hold data fail until a new Begin. Since whole streams use the same
 * state, coding one ends a run in pieces that is under way. The public members take the lock,
 * while the private helpers rely on it being held.
 */
#include "codec/ppmd/PpmdDriver.h"

#include "codec/BufferToBuffer.h"
#include "codec/FileToFile.h"
#include "core/base/CritSecExitor.h"
#include "core/streams/_zvIoParams.h"

static constexpr char kNotBegun[] = "Nothing has been begun that could go on: call a Begin member first.";

bool PpmdDriver::start(Run run, LogBase& log) {
    // Cleared first, so that a failed start doesn't leave an earlier run open on a model that may
    // have changed.
    m_run = kNone;
    if (!m_model.start()) return failWith(log, "Failed to prepare coding");
    m_encoder = PpmdRangeEncoder();
    m_decoder = PpmdRangeDecoder();
    m_run = run;
    return true;
}

bool PpmdDriver::encode(_zvDataSource& source, _zvOutput& output, bool last, _zvIoParams& params, LogBase& log) {
    PpmdInput in(source, params, log);
    BufferedOutput out;
    out.put_Output(&output);
    int symbol;
    while ((symbol = in.next()) >= 0 && m_model.encode(symbol, m_encoder, out, params, log)) continue;
    // Only the last piece gets the end marker and the encoder's remaining bytes. Before that the
    // encoder keeps its state in m_encoder for the next call.
    if (last) {
        m_model.encode(PpmdModel::kEndMarker, m_encoder, out, params, log);
        m_encoder.finish(out, params, log);
    }
    // The buffered output lives only for this call, so it is flushed first, even if reading has
    // failed.
    const bool ok = out.flush(params, log) && !in.hasFailed() && !m_encoder.isExhausted();
    if (last || !ok) m_run = kNone;
    return ok;
}

bool PpmdDriver::decode(_zvDataSource& source, _zvOutput& output, _zvIoParams& params, LogBase& log) {
    PpmdInput in(source, params, log);
    BufferedOutput out;
    out.put_Output(&output);
    // The 0 merely lets the loop begin and is never put out. If the decoder can't begin with this
    // input, the loop is passed over.
    int symbol = m_decoder.begin(in) ? 0 : PpmdModel::kOutOfInput;
    while (symbol >= 0) {
        symbol = m_model.decode(m_decoder, in);
        if (symbol >= 0 && !out.putChar(symbol, params, log)) break;
    }
    const bool ok = out.flush(params, log) && !in.hasFailed();
    // Running out of input leaves the run open, so that the next piece can go on; the end marker
    // closes it.
    if (symbol == PpmdModel::kEndMarker || !ok) m_run = kNone;
    return ok;
}

// ---- Whole streams ----

bool PpmdDriver::EncodeDb(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) {
    CritSecExitor lock(this);
    // Returns before start(), so empty input leaves a run in pieces untouched.
    if (in.empty()) return true;
    BufferToBuffer ends(in, out);
    return start(kEncoding, log) && encode(ends.m_source, ends.m_output, true, params, log);
}

bool PpmdDriver::DecodeDb(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) {
    CritSecExitor lock(this);
    if (in.empty()) return true;
    BufferToBuffer ends(in, out);
    // finishDecoding() turns a stream without an end marker into a failure, which decode() alone
    // doesn't report.
    return start(kDecoding, log) && decode(ends.m_source, ends.m_output, params, log) && finishDecoding(log);
}

bool PpmdDriver::EncodeFileNoHeader(const char* inPath, const char* outPath, _zvIoParams& params, LogBase& log) {
    CritSecExitor lock(this);
    FileToFile files;
    // Opening comes before start(), so a path that can't be opened doesn't disturb a run in
    // pieces.
    return files.open(inPath, outPath, params.m_progressMonitor, log) && start(kEncoding, log) &&
           files.close(encode(files.m_source, files.m_output, true, params, log), log);
}

bool PpmdDriver::DecodeFileNoHeader(const char* inPath, const char* outPath, _zvIoParams& params, LogBase& log) {
    CritSecExitor lock(this);
    FileToFile files;
    return files.open(inPath, outPath, params.m_progressMonitor, log) && start(kDecoding, log) &&
           files.close(decode(files.m_source, files.m_output, params, log) && finishDecoding(log), log);
}

// ---- In pieces ----

bool PpmdDriver::BeginCompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) {
    CritSecExitor lock(this);
    // MoreCompress() takes the lock again, so it has to be re-entrant. With empty input this only
    // opens the run.
    return start(kEncoding, log) && MoreCompress(in, out, params, log);
}

bool PpmdDriver::MoreCompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) {
    CritSecExitor lock(this);
    // Comes before the check of m_run, so an empty piece succeeds even when nothing has been
    // begun.
    if (in.empty()) return true;
    if (m_run != kEncoding) return failWith(log, kNotBegun);
    BufferToBuffer ends(in, out);
    return encode(ends.m_source, ends.m_output, false, params, log);
}

bool PpmdDriver::EndCompress(DataBuffer& out, _zvIoParams& params, LogBase& log) {
    CritSecExitor lock(this);
    if (m_run != kEncoding) return failWith(log, kNotBegun);
    // An empty source gives the loop in encode() no symbols, so just the end marker and the
    // encoder's last bytes are written.
    BufferToBuffer ends(nullptr, 0, out);
    return encode(ends.m_source, ends.m_output, true, params, log);
}

bool PpmdDriver::BeginDecompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) {
    CritSecExitor lock(this);
    return start(kDecoding, log) && MoreDecompress(in, out, params, log);
}

bool PpmdDriver::MoreDecompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) {
    CritSecExitor lock(this);
    if (in.empty()) return true;
    if (m_run != kDecoding) return failWith(log, "PPM decode stream not yet begun, or already finished.", kNotBegun);
    BufferToBuffer ends(in, out);
    const bool ok = decode(ends.m_source, ends.m_output, params, log);
    // After a successful decode(), kNone can only mean that the end marker was met.
    if (ok && m_run == kNone) log.LogInfo("Reached end of PPM compressed data.");
    return ok;
}

// All that the input held has been decoded already.
bool PpmdDriver::EndDecompress(LogBase& log) {
    CritSecExitor lock(this);
    // At the end marker decode() has already closed the run, so there is nothing left to check.
    if (m_run != kDecoding) {
        log.LogInfo("PPM stream has already ended, flushing remainder to output...");
        return true;
    }
    return finishDecoding(log);
}

bool PpmdDriver::finishDecoding(LogBase& log) {
    // A run that is still open hasn't met its end marker. If no input ever came, that is no error:
    // beginning and ending with nothing succeeds.
    const bool isCutOff = m_run == kDecoding && m_decoder.hasHadInput();
    if (isCutOff) log.LogError("The PPMd data end early.");
    m_run = kNone;
    return !isCutOff;
}
