#pragma once

// For the sources of _zvFtp2 only.

#include "core/streams/_zvOutput.h"
#include "core/streams/ZipCRC.h"
#include "ftp/engine/_zvFtp2.h"
#include "net/connection/RateMeter.h"

// Counts the bytes of one file as the application sees them: not compressed, and without what TLS adds.
class _zvFtp2::Meter {
  public:
    // `done` of the `total` were there before. Without `counts` the monitor's percentage is about something else.
    Meter(_zvFtp2& engine, FtpProgress& progress, int64_t done, int64_t total, bool counts, const FtpIo& io)
        : m_engine(engine),
          m_progress(progress),
          m_done(done),
          m_total(total),
          m_monitor(counts ? io.monitor() : nullptr),
          m_log(io.log),
          m_rate(m_bytesPerSec, &progress.events, io.monitor(), io.log) {}

    // False when the application aborts.
    bool add(const char* data, unsigned int n) {
        if (crc) crc->moreData(data, n);
        m_rate.add(n);
        m_done += n;
        m_progress.bytes += n;
        m_progress.bytesPerSec = static_cast<int>(std::min<unsigned int>(m_bytesPerSec, INT32_MAX));
        if (m_total > 0) m_engine.m_percentDone = static_cast<int>(std::min(100.0 * m_done / m_total, 100.0));
        return !m_monitor || !m_monitor->consumeProgressA(n, m_log);
    }

    ZipCRC* crc = nullptr;

  private:
    _zvFtp2& m_engine;
    FtpProgress& m_progress;
    int64_t m_done, m_total;
    ProgressMonitor* m_monitor;
    LogBase& m_log;
    unsigned int m_bytesPerSec = 0;
    RateMeter m_rate;
};

// The receiving of one data connection.
struct _zvFtp2::Reception {
    Meter* meter = nullptr;
    int64_t mostBytes = INT64_MAX;

    int64_t numBytes = 0;
    bool ended = false;        // all that the server has sent is in the output
    bool stoppedHere = false;  // by what takes the data, such as a full disk
    bool endIsSure = true;     // false where somebody on the way could have cut it off unnoticed
};

// Passes the data on, and counts them for the reception. Fails when there are too many, or the application aborts.
class _zvFtp2::CountedOutput : public _zvOutput {
  public:
    CountedOutput(_zvOutput& next, Reception& reception) : m_next(next), m_reception(reception) {}

    bool _writeBytes(const char* bytes, unsigned int n, _zvIoParams& params, LogBase& log) override {
        if (n > m_reception.mostBytes - m_reception.numBytes) return failWith(log, "The server sends too much.");
        if (!m_next.writeBytes(bytes, n, params, log)) return false;
        m_reception.numBytes += n;
        return !m_reception.meter || m_reception.meter->add(bytes, n) ||
               failWith(log, "The FTP download was aborted in an event callback.");
    }

  private:
    _zvOutput& m_next;
    Reception& m_reception;
};
