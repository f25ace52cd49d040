#pragma once

class LogBase;
class _zvDataSource;
class _zvIoParams;

// Hands the bytes of a source, or of a piece of memory, to a coder one by one.
class PpmdInput {
  public:
    PpmdInput(const void* data, unsigned int n)
        : m_at(static_cast<const unsigned char*>(data)), m_end(m_at + n), m_source(nullptr) {}
    PpmdInput(_zvDataSource& source, _zvIoParams& params, LogBase& log)
        : m_at(m_block), m_end(m_block), m_source(&source), m_params(&params), m_log(&log) {}

    // -1 at the end and after a failure; hasFailed tells them apart.
    int next() { return m_at < m_end || refill() ? *m_at++ : -1; }
    bool hasFailed() const { return m_failed; }

  private:
    bool refill();

    static constexpr unsigned int kBlock = 4000;
    const unsigned char *m_at, *m_end;
    _zvDataSource* m_source;  // null when all bytes are there
    _zvIoParams* m_params = nullptr;
    LogBase* m_log = nullptr;
    bool m_failed = false;
    unsigned char m_block[kBlock];
};
