#pragma once

#include "core/base/ZelvaneObject.h"
#include "core/buffers/DataBuffer.h"
#include "core/files/FileAccess.h"
#include "core/strings/StringBuffer.h"

// Random access to a body of bytes in memory or in a file, which is never loaded whole. In file mode a pointer that it
// hands out lasts until the next read or scan.
class MemoryData : public ZelvaneObject {
  public:
    MemoryData() = default;
    ~MemoryData() override;
    static MemoryData* createNewObject();

    // The block is freed with the store, unless setOwnership2(false) says that it is the caller's.
    void setDataFromMemory2(unsigned char* data, unsigned int n);
    void setOwnership2(bool owns) { m_ownsBlock = owns; }
    bool setDataFromFileUtf8(const char* path, LogBase& log);
    const char* getFilenameUtf8() const { return m_path.getString(); }
    long long getSize64();

    // Exactly n bytes, or null with the reason in the log.
    const unsigned char* getMemData64(long long off, unsigned int n, LogBase& log);
    const unsigned char* getMemData32(unsigned int off, unsigned int n, LogBase& log) {
        return getMemData64(off, n, log);
    }
    bool getMemUint32(long long off, unsigned int& value, LogBase& log);  // in memory order
    // What is there, up to n bytes; null when nothing is.
    const unsigned char* getMemDataZ64(long long off, unsigned int n, unsigned int& got, LogBase& log);
    // The same into the caller's block.
    bool copyMemData64(long long off, void* to, unsigned int n, unsigned int& got, LogBase& log);
    bool isInMemory() const { return !m_fileBacked; }

    // Find the next place at or after pos where a value stands in little-endian order.
    const unsigned char* scanForLong_64(long long& pos, unsigned int value);
    const unsigned char* scanFor2Longs_64(long long& pos, unsigned int value1, unsigned int value2);

    void clearMemoryData();
    void reset();

  private:
    bool isCached(long long off, unsigned int n) const { return off == m_cachedOffset && n <= m_cachedLength; }
    void freeBlock();

    bool m_fileBacked = false;
    bool m_ownsBlock = true;
    unsigned char* m_block = nullptr;
    unsigned int m_blockSize = 0;
    long long m_cachedOffset = 0;
    unsigned int m_cachedLength = 0;
    DataBuffer m_cache;
    StringBuffer m_path;
    FileAccess m_file;
};
