#pragma once

#include "core/buffers/DataBuffer.h"
#include "core/streams/_zvFileDataSource.h"

class StreamSinkFile;

// The file that a stream reads, or one of its parts of equal size. One thread may ask for the size while another reads.
class StreamSourceFile {
  public:
    // Parts count from 0; without a part size it is the whole file. An open file stays as it is.
    bool open(const XString& path, int part, int partSize, LogBase& log);
    void close();
    bool isOpen() const;

    long long getRemaining() const;  // 0 from the end on, and without a file; -1 when the file doesn't tell
    // Appends at most max bytes. A file that got shorter ends early, with success.
    bool read(unsigned int max, DataBuffer& out, _zvIoParams& params, LogBase& log);
    // Lets the system copy up to max bytes, which is faster, and answers how many; 0 where it can't.
    unsigned int copyTo(StreamSinkFile& sink, unsigned int max);

  private:
    long long seekToPart(int part, int partSize, LogBase& log);
    long long readUpToPart(int part, int partSize, LogBase& log);
    void countRead(unsigned int n);

    ZelvaneCritSec m_lock;
    _zvFileDataSource m_file;
    bool m_isOpen = false;  // stays true at the end, when the file itself is closed
    long long m_remaining = 0;
    bool m_isSizeKnown = true;  // otherwise m_remaining is only a limit
    DataBuffer m_ahead;         // was read to see whether there is anything
};
