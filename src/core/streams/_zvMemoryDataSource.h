#pragma once

#include "core/streams/_zvDataSource.h"

class StringBuffer;

// The bytes of a memory block, the caller's or its own. Seeks beyond either end stop there.
class _zvMemoryDataSource : public _zvDataSource {
  public:
    _zvMemoryDataSource() = default;
    ~_zvMemoryDataSource() override;

    // The caller's block, which must outlive the source.
    void initializeMemSource(const char* data, unsigned int n);
    // An array from zvNewChar, which the source frees.
    void initializeWithOwnership(char* data, unsigned int n);
    // These take the bytes over and leave the argument empty.
    void takeDataBuffer(DataBuffer& data);
    void takeStringBuffer(StringBuffer& text);
    void clearMemSource();

    void _disposeSrc() override { clearMemSource(); }
    bool _readSource(char* buf, unsigned int max, unsigned int& got, bool& eof, _zvIoParams& params,
                     unsigned int waitMs, LogBase& log) override;
    // A maxBytes of 0 means 1,024.
    bool _readSourceDb(DataBuffer& out, bool& eof, _zvIoParams& params, unsigned int maxBytes, unsigned int waitMs,
                       LogBase& log) override;
    bool _endOfStream() override { return m_position >= m_size; }
    bool _fseekAbsolute64(long long pos, LogBase& log) override;
    bool _fseekRelative64(long long delta, LogBase& log) override;
    long long _getCurIdx64() override { return static_cast<long long>(m_position); }
    void _rewindDataSource() override { m_position = 0; }
    bool _scanForLong(unsigned int value, LogBase& log) override;
    bool _discard64(long long n, _zvIoParams& params, LogBase& log) override;
    const char* _takeInPlace(unsigned int max, unsigned int& got) override;

  private:
    void setBlock(const char* data, uint64_t size, bool owned);

    const char* m_data = nullptr;
    uint64_t m_size = 0;
    uint64_t m_position = 0;
    bool m_owned = false;
};
