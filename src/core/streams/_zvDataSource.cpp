/*
 * Implements the reading and copying that the kinds of data source share, on top of the underscore
 * operations, whose defaults here act as an empty source that can't seek. Delivered bytes are
 * counted and, on request, checksummed as stored, then decoded in place; after that the monitor,
 * or the log without one, is asked whether to stop. The copying calls run on copyUpTo, which
 * repeats copyStep until the amount is reached or the source ends. scanForCrc and _discard64 call
 * _readSource directly and so pass by the counters and the decoder.
 */
#include "core/streams/_zvDataSource.h"

#include <algorithm>
#include <climits>
#include <memory>
#include <new>

#include "core/log/LogBase.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/_zvIoParams.h"
#include "core/streams/_zvOutput.h"
#include "core/streams/DataTransform.h"

namespace {

constexpr unsigned int kCopyBlock = 20000;  // the most that a copy moves before the application is asked again

std::unique_ptr<char[]> newCopyBlock() { return std::unique_ptr<char[]>(new (std::nothrow) char[kCopyBlock]); }

}  // namespace

bool DataTransform::_transformDecode(unsigned char*, unsigned int, LogBase&) { return true; }
bool DataTransform::_transformEncode(unsigned char*, unsigned int, LogBase&) { return true; }

bool _zvIoParams::iop_wasAborted(LogBase& log) {
    if (m_progressMonitor) return m_progressMonitor->get_Aborted(log);
    // Reading the flag also clears it, so a second call answers false unless a new request has
    // come in between.
    return log.m_abortCurrent.exchange(false);
}

_zvDataSource::~_zvDataSource() { delete m_decoder; }

bool _zvDataSource::_readSource(char*, unsigned int, unsigned int& got, bool& eof, _zvIoParams&, unsigned int,
                                LogBase&) {
    got = 0;
    eof = true;
    return true;
}

bool _zvDataSource::_readSourceDb(DataBuffer&, bool& eof, _zvIoParams&, unsigned int, unsigned int, LogBase&) {
    eof = true;
    return true;
}

bool _zvDataSource::_fseekAbsolute64(long long, LogBase&) { return false; }
bool _zvDataSource::_fseekRelative64(long long, LogBase&) { return false; }
bool _zvDataSource::_scanForLong(unsigned int, LogBase&) { return false; }

// Null sends takeSource and copyStep to the buffered read.
const char* _zvDataSource::_takeInPlace(unsigned int, unsigned int& got) {
    got = 0;
    return nullptr;
}

unsigned int _zvDataSource::_copyFile(_zvOutput&, unsigned int) { return 0; }

// Skips by reading into a scratch block. A source that ends before n bytes still counts as
// success, so a caller that needs all of them must check the position itself.
bool _zvDataSource::_discard64(long long n, _zvIoParams& params, LogBase& log) {
    auto block = newCopyBlock();
    if (!block) return false;
    while (n > 0) {
        if (_endOfStream()) return true;
        // The minimum is taken in 64 bits before narrowing, so a huge n can't be cut to a wrong
        // length.
        auto wanted = static_cast<unsigned int>(std::min<long long>(n, kCopyBlock));
        unsigned int got = 0;
        bool eof = false;
        if (!_readSource(block.get(), wanted, got, eof, params, 0, log)) return false;
        // A source that stays open and empty must not keep the call alive by itself.
        if (got == 0 && params.m_progressMonitor && params.m_progressMonitor->abortCheck(log)) return false;
        n -= got;
    }
    return true;
}

void _zvDataSource::setDecoder(DataTransform* decoder) {
    // Setting the same decoder again must not delete it.
    if (decoder == m_decoder) return;
    delete m_decoder;
    m_decoder = decoder;
}

// What every byte that is delivered goes through before the decoder.
void _zvDataSource::account(const char* data, unsigned int n) {
    m_byteCount += n;
    if (m_computeCrc) m_crc.moreData(data, n);
}

bool _zvDataSource::stopRequested(unsigned int n, _zvIoParams& params, LogBase& log) const {
    ProgressMonitor* monitor = params.m_progressMonitor;
    if (!monitor) return log.takeAbortRequest();
    // A read that brought nothing, or a source that doesn't drive the percentage, only checks for
    // an abort.
    return m_consumeProgress && n ? monitor->consumeProgress(n, log) : monitor->abortCheck(log);
}

bool _zvDataSource::mayGoOn(unsigned int n, _zvIoParams& params, LogBase& log) const {
    if (!stopRequested(n, params, log)) return true;
    return failWith(log, "Source read aborted by application callback.");
}

bool _zvDataSource::readSource(char* buf, unsigned int max, unsigned int& got, bool& eof, _zvIoParams& params,
                               unsigned int waitMs, LogBase& log) {
    if (!_readSource(buf, max, got, eof, params, waitMs, log)) return false;
    // Nothing arrived, which is a success; whether it was the end is for endOfStream to say.
    if (got == 0) return true;
    account(buf, got);
    if (m_decoder) m_decoder->_transformDecode(reinterpret_cast<unsigned char*>(buf), got, log);
    // On an abort the call fails although the bytes are already counted and stand decoded in buf.
    return mayGoOn(got, params, log);
}

bool _zvDataSource::takeSource(char* buf, unsigned int max, unsigned int maxInPlace, const char*& data,
                               unsigned int& got, _zvIoParams& params, unsigned int waitMs, LogBase& log) {
    // A decoder rewrites the bytes where they lie, so with one set the source's own memory is
    // never handed out and the data goes through buf.
    data = m_decoder ? nullptr : _takeInPlace(maxInPlace, got);
    if (data && got) {
        account(data, got);
        return mayGoOn(got, params, log);
    }
    // Also reached when the source offered nothing in place; the limit is then max, the size of
    // buf, and no longer maxInPlace.
    data = buf;
    bool eof = false;
    return readSource(buf, max, got, eof, params, waitMs, log);
}

bool _zvDataSource::readSourcePM(char* buf, unsigned int max, unsigned int& got, ProgressMonitor* monitor,
                                 LogBase& log) {
    _zvIoParams params(monitor);
    bool eof = false;
    return readSource(buf, max, got, eof, params, 0, log);
}

unsigned int _zvDataSource::readBytes(char* buf, unsigned int max, _zvIoParams& params, unsigned int waitMs,
                                      LogBase& log) {
    unsigned int got = 0;
    bool eof = false;
    // Failure and end both become 0 here; readSource is the call that tells them apart.
    if (!_readSource(buf, max, got, eof, params, waitMs, log) || got == 0) return 0;
    account(buf, got);
    if (m_decoder) m_decoder->_transformDecode(reinterpret_cast<unsigned char*>(buf), got, log);
    if (stopRequested(got, params, log)) {
        log.LogError("Read source bytes aborted by application callback.");
        return 0;
    }
    return got;
}

unsigned int _zvDataSource::readBytesPM(char* buf, unsigned int max, ProgressMonitor* monitor, LogBase& log) {
    _zvIoParams params(monitor);
    return readBytes(buf, max, params, 0, log);
}

// How to copy, and what to say when it fails.
struct _zvDataSource::Copy {
    // The references and pointers are borrowed, so a Copy must not outlive the call that builds
    // it.
    _zvOutput& out;
    char* buf;
    unsigned int bufSize;
    _zvIoParams& params;
    unsigned int waitMs;
    const char* readFailure;
    const char* abortion;
};

static bool writeFailed(LogBase& log) { return failWith(log, "Failed to write data to output."); }

// Moves at most `most` bytes, by the shortest way: from file to file within the system, from memory to the sink without
// the buffer, or else through it.
bool _zvDataSource::copyStep(const Copy& copy, long long most, unsigned int& got, LogBase& log) {
    constexpr long long kFilePiece = 1 << 20;
    // Bytes that the system copies are never seen here, so this way is open only when neither a
    // decoder nor a checksum needs them. The cap of 1 MiB brings control back to copyUpTo between
    // pieces, and makes the cast fit even when `most` is LLONG_MAX.
    if (!m_decoder && !m_computeCrc) got = _copyFile(copy.out, static_cast<unsigned int>(std::min(most, kFilePiece)));
    // got must come in as 0, because this test reads the caller's value when the direct copy was
    // not tried. A 0 from _copyFile means that it moved nothing, and the ordinary way follows.
    if (got > 0) {
        m_byteCount += got;
        // These bytes did not go through writeBytes, so the sink is told their number instead.
        return copy.out.countCopied(got, copy.params, log) || writeFailed(log);
    }

    const auto max = static_cast<unsigned int>(std::min<long long>(most, copy.bufSize));
    const char* data = m_decoder ? nullptr : _takeInPlace(max, got);
    if (!data) {
        bool eof = false;
        if (!_readSource(copy.buf, max, got, eof, copy.params, copy.waitMs, log))
            return failWith(log, copy.readFailure);
        data = copy.buf;
    }
    // Not a failure: copyUpTo asks about an abort and tries again unless the source has ended.
    if (got == 0) return true;
    account(data, got);
    // With a decoder set, data is copy.buf, since nothing was taken in place above. Decoding there
    // therefore changes what writeBytes gets.
    if (m_decoder) m_decoder->_transformDecode(reinterpret_cast<unsigned char*>(copy.buf), got, log);
    return copy.out.writeBytes(data, got, copy.params, log) || writeFailed(log);
}

// Ends with success where the source does, too.
bool _zvDataSource::copyUpTo(const Copy& copy, long long n, long long& copied, LogBase& log) {
    copied = 0;
    // With n = 50000 and a buffer of 20000, full buffered reads bring 20000, 20000 and then 10000,
    // because each step is limited to what is still missing.
    while (copied < n && !_endOfStream()) {
        unsigned int got = 0;
        if (!copyStep(copy, n - copied, got, log)) return false;
        copied += got;
        // Asked after an empty step too, so that a source that stays open without data can be
        // aborted. The bytes of this step are already in the output and in copied.
        if (stopRequested(got, copy.params, log)) return failWith(log, copy.abortion);
    }
    return true;
}

bool _zvDataSource::copyToOutput(_zvOutput& out, long long& copied, _zvIoParams& params, unsigned int waitMs,
                                 LogBase& log) {
    copied = 0;
    auto block = newCopyBlock();
    if (!block) return failWith(log, "Failed to allocate temp buffer.");
    const Copy copy{out,
                    block.get(),
                    kCopyBlock,
                    params,
                    waitMs,
                    "Failed to read more from data source.",
                    "Copy-to-output aborted in application event callback."};
    // LLONG_MAX stands for no limit, so the end of the source stops the copy.
    return copyUpTo(copy, LLONG_MAX, copied, log);
}

bool _zvDataSource::copyToOutputPM(_zvOutput& out, long long& copied, ProgressMonitor* monitor, LogBase& log) {
    _zvIoParams params(monitor);
    return copyToOutput(out, copied, params, 0, log);
}

bool _zvDataSource::copyNToOutput2(_zvOutput& out, long long n, char* buf, unsigned int bufSize, _zvIoParams& params,
                                   unsigned int waitMs, LogBase& log) {
    const char* const shortSource = "Data source did not contain the full amount expected.";
    if (n < 0) return false;
    if (bufSize == 0) return true;
    long long copied = 0;
    const Copy copy{out, buf, bufSize, params, waitMs, shortSource, "Input aborted by application callback."};
    if (!copyUpTo(copy, n, copied, log)) return false;
    // copyUpTo succeeds when the source ends early, so the shortfall is caught here. If 300 of 500
    // bytes came, the answer is false, and those 300 are already in the output.
    if (copied < n) log.LogError(shortSource);
    return copied == n;
}

bool _zvDataSource::copyNToOutput2PM(_zvOutput& out, long long n, char* buf, unsigned int bufSize,
                                     ProgressMonitor* monitor, LogBase& log) {
    _zvIoParams params(monitor);
    return copyNToOutput2(out, n, buf, bufSize, params, 0, log);
}

bool _zvDataSource::copyNToOutput(_zvOutput& out, long long n, _zvIoParams& params, unsigned int waitMs, LogBase& log) {
    auto block = newCopyBlock();
    return block && copyNToOutput2(out, n, block.get(), kCopyBlock, params, waitMs, log);
}

bool _zvDataSource::copyNToOutputPM(_zvOutput& out, long long n, ProgressMonitor* monitor, LogBase& log) {
    _zvIoParams params(monitor);
    return copyNToOutput(out, n, params, 0, log);
}

bool _zvDataSource::scanForCrc(unsigned int& crc, long long& count, ProgressMonitor* monitor, LogBase& log) {
    crc = 0;
    count = 0;
    auto block = newCopyBlock();
    if (!block) return false;
    _zvIoParams params(monitor);
    ZipCRC running;
    while (!_endOfStream()) {
        unsigned int got = 0;
        bool eof = false;
        // No decoder is applied, so the checksum is that of the stored bytes, held in a local
        // ZipCRC.
        if (!_readSource(block.get(), kCopyBlock, got, eof, params, 0, log)) return false;
        // Leaves before the block just read is added, so that crc and count cover the same bytes;
        // the call still answers true.
        if (monitor && monitor->abortCheck(log)) break;
        count += got;
        running.moreData(block.get(), got);
    }
    crc = running.endStream();
    return true;
}
