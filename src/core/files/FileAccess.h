#pragma once

#include "core/files/ZelvaneHandle.h"

class DataBuffer;

// Reads a file at given offsets.
class FileAccess {
  public:
    virtual ~FileAccess() = default;

    bool openFileUtf8(const char* path, LogBase* log);
    bool isOpen() const { return m_handle.isHandleOpen(); }
    void close();
    long long getSize64() { return m_handle.fileSize64(nullptr); }
    bool setFilePointer64(long long pos, LogBase* log);

    // What is there, up to n bytes, without a buffer of its own.
    bool readTo(long long pos, void* buf, unsigned int n, unsigned int& got, LogBase& log);
    // Each replaces out. The first wants exactly n bytes, the others take what is there.
    bool access64_1(long long pos, unsigned int n, DataBuffer& out, LogBase& log);
    bool access64_2(long long pos, unsigned int n, DataBuffer& out, bool& eof, LogBase& log);
    bool accessAMAP_64(long long pos, unsigned int n, DataBuffer& out, LogBase& log);

    // Find the next place at or after pos where a value stands in little-endian order; found receives its four bytes.
    bool scanForLong_64(long long& pos, unsigned int value, DataBuffer& found);
    bool scanFor2Longs_64(long long& pos, unsigned int value1, unsigned int value2, DataBuffer& found);

  private:
    bool readAt(long long pos, unsigned int n, DataBuffer& out, bool& eof, const char*& failure, LogBase& log);

    ZelvaneHandle m_handle;
    long long m_position = 0;  // where the next read takes place
};
