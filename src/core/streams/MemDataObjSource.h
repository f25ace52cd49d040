#pragma once

#include "core/streams/_zvDataSource.h"

class MemoryData;

// The bytes of a window into a store, which must outlive the source.
class MemDataObjSource : public _zvDataSource {
  public:
    void setSource64(MemoryData& store, long long start, long long length);

    bool _readSource(char* buf, unsigned int max, unsigned int& got, bool& eof, _zvIoParams& params,
                     unsigned int waitMs, LogBase& log) override;
    bool _readSourceDb(DataBuffer& out, bool& eof, _zvIoParams& params, unsigned int maxBytes, unsigned int waitMs,
                       LogBase& log) override;
    bool _endOfStream() override { return m_remaining <= 0; }
    bool _fseekAbsolute64(long long pos, LogBase& log) override;
    bool _fseekRelative64(long long delta, LogBase& log) override;
    long long _getCurIdx64() override { return m_length - m_remaining; }
    void _rewindDataSource() override { m_remaining = m_length; }
    bool _scanForLong(unsigned int value, LogBase& log) override;
    bool _discard64(long long n, _zvIoParams& params, LogBase& log) override;
    const char* _takeInPlace(unsigned int max, unsigned int& got) override;

  private:
    bool locate(unsigned int max, long long& offset, unsigned int& n, LogBase& log) const;
    bool moveOn(bool ok, long long offset, unsigned int got, LogBase& log);

    MemoryData* m_store = nullptr;
    long long m_start = 0;
    long long m_length = 0;
    long long m_remaining = 0;
};
