#pragma once

class LogBase;
class _zvDataSource;
class _zvIoParams;

// Reads the small parts of a format that stand between its compressed data.
class SourceReader {
  public:
    SourceReader(_zvDataSource& source, unsigned int timeoutMs, _zvIoParams& params, LogBase& log)
        : m_source(source), m_timeoutMs(timeoutMs), m_params(params), m_log(log) {}

    // Up to n bytes, however the source divides them: fewer only where it ends or fails.
    unsigned int read(void* to, unsigned int n);
    // Whether reading failed, or was aborted, at any time.
    bool hasFailed() const { return m_failed; }

  private:
    _zvDataSource& m_source;
    unsigned int m_timeoutMs;
    _zvIoParams& m_params;
    LogBase& m_log;
    bool m_failed = false;
};
