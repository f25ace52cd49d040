#pragma once

#include <cstddef>

class LogBase;
class ProgressMonitor;
class XString;

// The CRC-32 of ZIP, gzip and PNG.
class ZipCRC {
  public:
    virtual ~ZipCRC() = default;

    void beginStream() { m_running = 0xFFFFFFFFu; }
    void moreData(const void* data, unsigned int n);
    // May be asked at any time; more data may follow.
    unsigned int endStream() const { return ~m_running; }

    static unsigned int getCRC(const void* data, unsigned int n);

    // False when the file can't be read to its end, also after an abort.
    static bool fileCRC(const XString& path, ProgressMonitor* monitor, unsigned int& crc, LogBase& log);
    // 0 in that case, which an empty file gives too.
    static unsigned int fileCRC(const XString& path, ProgressMonitor* monitor, LogBase& log);
    static unsigned int fileCRC(const XString& path);

    // Advances a running value (complemented at both ends) over any number of bytes.
    static unsigned int update(unsigned int running, const void* data, size_t n);

    // Advances a running value by one byte, for ciphers that mix it into their keys.
    static unsigned int step(unsigned int running, unsigned char byte) {
        return (running >> 8) ^ s_table[(running ^ byte) & 0xFF];
    }

  private:
    static const unsigned int* const s_table;
    unsigned int m_running = 0xFFFFFFFFu;
};
